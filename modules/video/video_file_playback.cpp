/*
 * Keeps the picture of a film and its texture. The size has to be set first, because both the room
 * for the pixels and the image made of them are measured by it.
 */
#include "modules/video/video_file_playback.h"

VideoFilePlayback::VideoFilePlayback() : texture(memnew(ImageTexture)) {}

bool VideoFilePlayback::_set_size(int p_width, int p_height) {
	// Checked before anything is stored, so a refused size leaves the former one in force.
	if (p_width <= 0 || p_height <= 0 || p_width > Image::MAX_WIDTH || p_height > Image::MAX_HEIGHT) {
		return false;
	}
	width = p_width;
	height = p_height;
	if (texture->get_width() != width || texture->get_height() != height) {
		texture->create(width, height, Image::FORMAT_RGBA8, Texture::FLAG_FILTER | Texture::FLAG_VIDEO_SURFACE);
	}
	return true;
}

uint8_t *VideoFilePlayback::_get_pixels() {
	// Whoever still has the last picture keeps it.
	if (frame_data.is_shared()) {
		frame_data = PoolVector<uint8_t>();
	}
	// In 64 bits, as the product may not fit an int. 1920 by 1080 needs 8294400 bytes.
	const int64_t size = int64_t(width) * height * 4;
	return size <= INT32_MAX && frame_data.resize(int(size)) == OK ? frame_data.write().ptr() : nullptr;
}

void VideoFilePlayback::_show_pixels(const PoolVector<uint8_t> &p_pixels) {
	texture->set_data(Ref<Image>(memnew(Image(width, height, false, Image::FORMAT_RGBA8, p_pixels))));
}

void VideoFilePlayback::set_mix_callback(AudioMixCallback p_callback, void *p_udata) {
	mix_callback = p_callback;
	mix_udata = p_udata;
}
