// Image files. Each format's codec adds a loader of its own at start-up; a file goes to the first one that knows its extension, and
// on to the next when that one says ERR_FILE_UNRECOGNIZED.
#pragma once

#include "core/image/image.h"
#include "core/resources/resource_loader.h"

class FileAccess;

class ImageFormatLoader {
public:
	// From where the file stands to its end.
	static Error read_rest(FileAccess *p_file, PoolVector<uint8_t> &r_bytes);

	// Reads from where the file stands and leaves it open. With `p_force_linear` the stored colours are taken for linear ones;
	// `p_scale` is for formats without a size of their own.
	virtual Error load_image(const Ref<Image> &p_image, FileAccess *p_file, bool p_force_linear, float p_scale) = 0;
	// Without the dot; case does not matter.
	virtual void get_recognized_extensions(List<String> *p_extensions) const = 0;
	virtual ~ImageFormatLoader() = default;

	bool recognize(const String &p_extension) const;
};

class ImageLoader {
	friend class ResourceFormatLoaderImage;

	// Asked in this order; whoever added a loader deletes it.
	static Vector<ImageFormatLoader *> loaders;

public:
	// From an open file, if there is one, which stays open; the path then only tells the format.
	static Error load_image(const String &p_file, const Ref<Image> &p_image, FileAccess *p_custom = nullptr, bool p_force_linear = false,
			float p_scale = 1);

	// While no other thread loads images.
	static void add_image_format_loader(ImageFormatLoader *p_loader);
	static void remove_image_format_loader(ImageFormatLoader *p_loader);
	static void cleanup();
};

// Loads ".image" files as resources: any image file behind a header that names its extension.
class ResourceFormatLoaderImage : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderImage, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
};
