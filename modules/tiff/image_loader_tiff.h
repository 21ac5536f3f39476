// Loads the first picture of a TIFF file as RGBA8, whatever it is stored as.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderTIFF : public ImageFormatLoader {
	static Error read_tiff(const Ref<Image> &p_image, const PoolVector<uint8_t> &p_file);

public:
	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
};
