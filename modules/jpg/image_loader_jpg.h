// Loads JPEG files: grey ones as L8, coloured ones as RGB8. Its constructor fills the hook of `Image`.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderJPG : public ImageFormatLoader {
	static Error jpeg_load_image_from_buffer(Image *p_image, const uint8_t *p_buffer, int p_buffer_len);
	static Ref<Image> _jpegd_mem_loader_func(const uint8_t *p_jpg, int p_size);

public:
	ImageLoaderJPG() { Image::_jpg_mem_loader_func = _jpegd_mem_loader_func; }

	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
};
