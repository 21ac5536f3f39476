/*
 * Finds the loader for an extension by asking the registered ones in turn; the first that lists it
 * wins. The list holds bare pointers, so a loader must be removed before it is deleted.
 */
#include "modules/gif/image_frames_loader.h"

Vector<ImageFramesFormatLoader *> ImageFramesLoader::loaders;

bool ImageFramesFormatLoader::recognize(const String &p_extension) const {
	List<String> extensions;
	get_recognized_extensions(&extensions);
	for (const String &extension : extensions) {
		if (extension.nocasecmp_to(p_extension) == 0) {
			return true;
		}
	}
	return false;
}

ImageFramesFormatLoader *ImageFramesLoader::find(const String &p_extension) {
	for (ImageFramesFormatLoader *loader : loaders) {
		if (loader->recognize(p_extension)) {
			return loader;
		}
	}
	return nullptr;
}
