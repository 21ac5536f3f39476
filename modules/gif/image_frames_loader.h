// The formats of animated images. Each codec adds its loader at start-up and deletes it after removing it.
#pragma once

#include "modules/gif/image_frames.h"

class FileAccess;

class ImageFramesFormatLoader {
public:
	// Appends the frames of what begins where the file stands, which it leaves open; all of them if `p_max_frames` is 0.
	virtual Error load_image_frames(const Ref<ImageFrames> &p_frames, FileAccess *p_file, int p_max_frames) = 0;
	// Without the dot; case does not matter.
	virtual void get_recognized_extensions(List<String> *p_extensions) const = 0;
	virtual ~ImageFramesFormatLoader() = default;

	bool recognize(const String &p_extension) const;
};

class ImageFramesLoader {
	// Asked in this order.
	static Vector<ImageFramesFormatLoader *> loaders;

public:
	// While no other thread loads images.
	static void add_image_frames_format_loader(ImageFramesFormatLoader *p_loader) { loaders.push_back(p_loader); }
	static void remove_image_frames_format_loader(ImageFramesFormatLoader *p_loader) { loaders.erase(p_loader); }
	// Null for an extension that nobody knows.
	static ImageFramesFormatLoader *find(const String &p_extension);
};
