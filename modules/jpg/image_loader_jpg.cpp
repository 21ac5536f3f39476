/*
 * Decodes JPEG data in memory into an `Image`, line by line. Files and the hook of `Image` both
 * end in `jpeg_load_image_from_buffer`, which touches the image only after the last line, so a
 * failed load leaves it as it was.
 */
#include "modules/jpg/image_loader_jpg.h"

#include "libraries/jpeg/jpeg_decoder.h"

Error ImageLoaderJPG::jpeg_load_image_from_buffer(Image *p_image, const uint8_t *p_buffer, int p_buffer_len) {
	jpgd::jpeg_decoder_mem_stream stream(p_buffer, uint32_t(p_buffer_len));
	jpgd::jpeg_decoder decoder(&stream, 0);
	if (decoder.get_error_code() != 0) {
		return ERR_CANT_OPEN;
	}
	// The size is checked before memory is taken for it. Partial blocks count as whole ones: 17 x
	// 8 pixels are 3 x 1 blocks, so 3 bits at least.
	const int width = decoder.get_width(), height = decoder.get_height(), components = decoder.get_num_components();
	if ((components != 1 && components != 3 && components != 4) || width > Image::MAX_WIDTH || height > Image::MAX_HEIGHT) {
		return ERR_FILE_CORRUPT;
	}
	// Each block of 8 x 8 pixels takes a bit at the very least.
	if (int64_t((width + 7) / 8) * ((height + 7) / 8) > int64_t(p_buffer_len) * 8 || decoder.begin_decoding() != 0) {
		return ERR_FILE_CORRUPT;
	}

	const int channels = components == 1 ? 1 : 3;
	PoolVector<uint8_t> data;
	const Error err = data.resize(width * channels * height);
	if (err != OK) {
		return err;
	}
	{
		// The block around this ends the write access before `create` gets the data.
		const PoolVector<uint8_t>::Write w = data.write();
		uint8_t *pixel = w.ptr();
		for (int y = 0; y < height; y++) {
			const uint8_t *line = nullptr;
			uint32_t length = 0;
			if (decoder.decode(&line, &length) != 0) {
				return ERR_FILE_CORRUPT;
			}
			if (channels == 1) {
				memcpy(pixel, line, width);
				pixel += width;
				continue;
			}
			// Coloured lines come with four bytes per pixel, of which the fourth is dropped: two
			// pixels are 8 bytes in and 6 out.
			for (int x = 0; x < width; x++, pixel += 3, line += 4) {
				memcpy(pixel, line, 3);
			}
		}
	}
	p_image->create(width, height, false, channels == 1 ? Image::FORMAT_L8 : Image::FORMAT_RGB8, data);
	return OK;
}

Ref<Image> ImageLoaderJPG::_jpegd_mem_loader_func(const uint8_t *p_jpg, int p_size) {
	const Ref<Image> image(memnew(Image));
	const Error err = jpeg_load_image_from_buffer(image.ptr(), p_jpg, p_size);
	FAIL_IF_V(err, Ref<Image>());
	return image;
}

Error ImageLoaderJPG::load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) {
	PoolVector<uint8_t> src_image;
	const Error err = read_rest(p_file, src_image);
	if (err != OK) {
		return err;
	}
	const int src_image_len = src_image.size();
	// An empty file never reaches the decoder.
	FAIL_IF_V(src_image_len == 0, ERR_FILE_CORRUPT);
	return jpeg_load_image_from_buffer(p_image.ptr(), src_image.read().ptr(), src_image_len);
}

void ImageLoaderJPG::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back("jpg");
	p_extensions->push_back("jpeg");
}
