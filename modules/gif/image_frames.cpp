/*
 * Holds a list of images with delays and leaves the decoding of GIF data to whatever function
 * `load_gif_func` points to, so this class depends on no decoder. Both ways of loading clear the
 * list, make a quick check of the input and call the hook, which appends its frames to this
 * object. The methods that take an index check it against the list first.
 */
#include "modules/gif/image_frames.h"

#include "core/object/class_db.h"

// Filled by the constructor of `ImageFramesLoaderGIF`; until then both ways of loading end with
// ERR_UNAVAILABLE.
Error (*ImageFrames::load_gif_func)(const Ref<ImageFrames> &p_frames, const Variant &p_source, int p_max_frames) = nullptr;

Error ImageFrames::load(const String &p_path, int p_max_frames) {
	// Comes before the check of the extension, so a refused path also leaves the list empty.
	clear();
	if (p_path.get_extension().to_lower() != "gif") {
		PRINT_ERROR("Unrecognized image: " + p_path);
		return ERR_FILE_UNRECOGNIZED;
	}
	FAIL_NULL_V(load_gif_func, ERR_UNAVAILABLE);
	return load_gif_func(Ref<ImageFrames>(this), p_path, p_max_frames);
}

Error ImageFrames::load_gif_from_buffer(const PoolVector<uint8_t> &p_data, int p_max_frames) {
	// Refused before `clear`, so empty data leaves the old frames in place. The look at the first
	// byte below also needs this check.
	FAIL_IF_V(p_data.empty(), ERR_INVALID_DATA, "Invalid GIF data");
	clear();
	if (p_data[0] != 'G') {
		PRINT_ERROR("Unrecognized image.");
		return ERR_FILE_UNRECOGNIZED;
	}
	FAIL_NULL_V(load_gif_func, ERR_UNAVAILABLE);
	return load_gif_func(Ref<ImageFrames>(this), p_data, p_max_frames);
}

void ImageFrames::add_frame(const Ref<Image> &p_image, float p_delay) {
	FAIL_IF(p_image.is_null());
	frames.push_back({ p_image, p_delay });
}

void ImageFrames::remove_frame(int p_idx) {
	FAIL_INDEX(p_idx, frames.size());
	frames.remove(p_idx);
}

void ImageFrames::set_frame_image(int p_idx, const Ref<Image> &p_image) {
	FAIL_INDEX(p_idx, frames.size());
	// `Vector` shares its storage between copies, and `ptrw` makes it this object's own before the
	// write.
	frames.ptrw()[p_idx].image = p_image;
}

Ref<Image> ImageFrames::get_frame_image(int p_idx) const {
	FAIL_INDEX_V(p_idx, frames.size(), Ref<Image>());
	return frames[p_idx].image;
}

void ImageFrames::set_frame_delay(int p_idx, float p_delay) {
	FAIL_INDEX(p_idx, frames.size());
	frames.ptrw()[p_idx].delay = p_delay;
}

float ImageFrames::get_frame_delay(int p_idx) const {
	FAIL_INDEX_V(p_idx, frames.size(), 0);
	return frames[p_idx].delay;
}

Rect2 ImageFrames::get_bounding_rect() const {
	Rect2 rect;
	for (const Frame &frame : frames) {
		// `set_frame_image` accepts null, unlike `add_frame`, so a frame may have no picture.
		if (frame.image.is_valid()) {
			// The size is taken as a point: pictures of 10 x 20 and 30 x 5 give a rectangle of 30
			// x 20.
			rect.expand_to(frame.image->get_size());
		}
	}
	return rect;
}

void ImageFrames::_bind_methods() {
	// The number at the end is the default of the last parameter for scripts. It repeats the one
	// in the header, so both must change together.
	ClassDB::bind_method({ "load", "path", "max_frames" }, &ImageFrames::load, 0);
	ClassDB::bind_method({ "load_gif_from_buffer", "data", "max_frames" }, &ImageFrames::load_gif_from_buffer, 0);
	ClassDB::bind_method({ "add_frame", "image", "delay" }, &ImageFrames::add_frame, -1);
	ClassDB::bind_method({ "remove_frame", "index" }, &ImageFrames::remove_frame);
	ClassDB::bind_method({ "set_frame_image", "index", "image" }, &ImageFrames::set_frame_image);
	ClassDB::bind_method({ "get_frame_image", "index" }, &ImageFrames::get_frame_image);
	ClassDB::bind_method({ "set_frame_delay", "index", "delay" }, &ImageFrames::set_frame_delay);
	ClassDB::bind_method({ "get_frame_delay", "index" }, &ImageFrames::get_frame_delay);
	ClassDB::bind_method({ "get_bounding_rect" }, &ImageFrames::get_bounding_rect);
	ClassDB::bind_method({ "get_frame_count" }, &ImageFrames::get_frame_count);
	ClassDB::bind_method({ "clear" }, &ImageFrames::clear);
}
