/*
 * Finds the codec for an image by its extension, either straight from an image file or from a
 * resource that wraps one. Both ways walk the same list of loaders, which take the file from its
 * current position.
 */
#include "core/resources/image_loader.h"

#include "core/files/file_access.h"

Vector<ImageFormatLoader *> ImageLoader::loaders;

bool ImageFormatLoader::recognize(const String &p_extension) const {
	List<String> extensions;
	get_recognized_extensions(&extensions);
	for (const String &extension : extensions) {
		if (extension.nocasecmp_to(p_extension) == 0) {
			return true;
		}
	}
	return false;
}

Error ImageFormatLoader::read_rest(FileAccess *p_file, PoolVector<uint8_t> &r_bytes) {
	// A position beyond the end counts as the end: with length 100 and position 120 the size is 0,
	// where plain unsigned subtraction would wrap round.
	const uint64_t size = p_file->get_len() - MIN(p_file->get_position(), p_file->get_len());
	FAIL_IF_V(size > INT32_MAX, ERR_OUT_OF_MEMORY);
	const Error err = r_bytes.resize(int(size));
	if (err != OK || size == 0) {
		return err;
	}
	const int count = p_file->get_buffer(r_bytes.write().ptr(), int(size));
	// Cuts the array down to what was really read, so a short read leaves no unread bytes at its
	// end.
	return r_bytes.resize(MAX(count, 0));
}

Error ImageLoader::load_image(const String &p_file, const Ref<Image> &p_image, FileAccess *p_custom, bool p_force_linear, float p_scale) {
	FAIL_IF_V(p_image.is_null(), ERR_INVALID_PARAMETER, "It's not a reference to a valid Image object.");

	FileAccessRef opened;
	FileAccess *f = p_custom;
	if (!f) {
		Error err;
		opened.reset(FileAccess::open(p_file, FileAccess::READ, &err));
		FAIL_IF_V(!opened, err, "Error opening file '" + p_file + "'.");
		f = opened.ptr();
	}

	const String extension = p_file.get_extension();
	// A file from the caller need not stand at 0, so each further codec starts again from here.
	const uint64_t start = f->get_position();
	for (int i = 0; i < loaders.size(); ++i) {
		if (!loaders[i]->recognize(extension)) {
			continue;
		}
		const Error err = loaders[i]->load_image(p_image, f, p_force_linear, p_scale);
		if (err != OK) {
			PRINT_ERROR("Error loading image: " + p_file);
		}
		// Any other error is final: the codec knew the format but couldn't read the image.
		if (err != ERR_FILE_UNRECOGNIZED) {
			return err;
		}
		f->seek(start);
	}
	return ERR_FILE_UNRECOGNIZED;
}

void ImageLoader::add_image_format_loader(ImageFormatLoader *p_loader) { loaders.push_back(p_loader); }

void ImageLoader::remove_image_format_loader(ImageFormatLoader *p_loader) { loaders.erase(p_loader); }

void ImageLoader::cleanup() { loaders.clear(); }

Ref<Resource> ResourceFormatLoaderImage::load(const String &p_path, const String &p_original_path, Error *r_error) {
	Error unused;
	Error &err = r_error ? *r_error : unused;

	const FileAccessRef f(FileAccess::open(p_path, FileAccess::READ));
	if (!f) {
		err = ERR_CANT_OPEN;
		return Ref<Resource>();
	}
	// Stands for both failures below, a wrong header and an extension that no codec knows.
	err = ERR_FILE_UNRECOGNIZED;
	// Zeroed, so that a file shorter than the header fails the comparison.
	uint8_t magic[4] = {};
	f->get_buffer(magic, sizeof(magic));
	if (memcmp(magic, "ZBIM", sizeof(magic)) != 0) {
		FAIL_NOW_V(Ref<Resource>());
	}
	const String extension = f->get_pascal_string();
	for (int i = 0; i < ImageLoader::loaders.size(); ++i) {
		if (ImageLoader::loaders[i]->recognize(extension)) {
			const Ref<Image> image(memnew(Image));
			// The file now stands right behind the header. Unlike in ImageLoader::load_image(),
			// the first codec that matches has the last word.
			err = ImageLoader::loaders[i]->load_image(image, f.ptr(), false, 1);
			return err == OK ? Ref<Resource>(image) : Ref<Resource>();
		}
	}
	FAIL_NOW_V(Ref<Resource>());
}

void ResourceFormatLoaderImage::get_recognized_extensions(List<String> *p_extensions) const { p_extensions->push_back("image"); }

bool ResourceFormatLoaderImage::handles_type(const String &p_type) const { return p_type == "Image"; }

String ResourceFormatLoaderImage::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == "image" ? "Image" : "";
}
