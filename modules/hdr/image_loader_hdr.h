// Loads Radiance pictures, whose colours may be brighter than white, as RGBE9995.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderHDR : public ImageFormatLoader {
public:
	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("hdr"); }
};
