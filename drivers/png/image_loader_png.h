// Loads PNG files, and packs images into PNG bytes without loss for textures and resources. Its constructor fills the hooks of
// `Image`.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderPNG : public ImageFormatLoader {
	static Ref<Image> load_mem_png(const uint8_t *p_png, int p_size);
	static PoolVector<uint8_t> lossless_pack_png(const Ref<Image> &p_image);
	static Ref<Image> lossless_unpack_png(const PoolVector<uint8_t> &p_data);

public:
	ImageLoaderPNG();

	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
};
