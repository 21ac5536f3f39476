// Decodes GIF files. Its constructor fills the hook of `ImageFrames`.
#pragma once

#include "modules/gif/image_frames_loader.h"

class ImageFramesLoaderGIF : public ImageFramesFormatLoader {
	static Error _load_gif(const Ref<ImageFrames> &p_frames, const Variant &p_source, int p_max_frames);

public:
	// The function is static, so the hook needs no living loader. The temporary loaders in
	// `_load_gif` run this again and only store the same pointer.
	ImageFramesLoaderGIF() { ImageFrames::load_gif_func = _load_gif; }

	Error load_image_frames(const Ref<ImageFrames> &p_frames, FileAccess *p_file, int p_max_frames) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("gif"); }
};
