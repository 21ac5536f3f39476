// Loads WebP files, with alpha as RGBA8 and without as RGB8, and packs images with loss for textures and resources. Its constructor
// fills the hooks of `Image`.
//
// A packed image is "WEBP" and then a whole WebP file.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderWEBP : public ImageFormatLoader {
	static Error webp_load_image_from_buffer(Image *p_image, const uint8_t *p_buffer, int p_buffer_len);
	static Ref<Image> _webp_mem_loader_func(const uint8_t *p_webp, int p_size);
	// The quality goes from 0 to 1.
	static PoolVector<uint8_t> _webp_lossy_pack(const Ref<Image> &p_image, float p_quality);
	static Ref<Image> _webp_lossy_unpack(const PoolVector<uint8_t> &p_buffer);

public:
	ImageLoaderWEBP();

	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("webp"); }
};
