// Draws SVG files as RGBA8 pictures, at 96 dots per inch and the scale that is asked for.
#pragma once

#include "core/resources/image_loader.h"

class ImageLoaderSVG : public ImageFormatLoader {
	static Error _create_image(const Ref<Image> &p_image, const PoolVector<uint8_t> &p_text, float p_scale);

public:
	Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
};
