/*
 * Encodes images in memory with `PNGDriverCommon` and writes the bytes to a file or returns them.
 * The constructor gives both functions to `Image` as hooks. Saving a texture resource ends in the
 * same path, once its image has been fetched by a call by name.
 */
#include "drivers/png/resource_saver_png.h"

#include "core/files/file_access.h"
#include "drivers/png/png_driver_common.h"

ResourceSaverPNG::ResourceSaverPNG() {
	Image::save_png_func = save_image;
	Image::save_png_to_buffer_func = save_image_to_buffer;
}

// Textures belong to the scene, of which drivers know nothing but names.
Error ResourceSaverPNG::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	// Has to come first: it also rules out a null resource, on which the calls by name below would
	// fail.
	FAIL_IF_V(!recognize(p_resource), ERR_INVALID_PARAMETER, "Can't save invalid texture as PNG.");
	FAIL_IF_V(int(p_resource->call("get_width")) == 0, ERR_INVALID_PARAMETER, "Can't save empty texture as PNG.");
	return save_image(p_path, Ref<Image>(p_resource->call("get_data")));
}

bool ResourceSaverPNG::recognize(const Ref<Resource> &p_resource) const {
	return p_resource.is_valid() && p_resource->is_class("ImageTexture");
}

void ResourceSaverPNG::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (recognize(p_resource)) {
		p_extensions->push_back("png");
	}
}

// Encodes before it opens the file, so an image that can't be converted doesn't touch what is at
// the path.
Error ResourceSaverPNG::save_image(const String &p_path, const Ref<Image> &p_image) {
	PoolVector<uint8_t> buffer;
	Error err = PNGDriverCommon::image_to_png(p_image, buffer);
	FAIL_IF_V(err, err, "Can't convert image to PNG.");
	const FileAccessRef file(FileAccess::open_to_replace(p_path, &err));
	FAIL_IF_V(err, err, vformat("Can't save PNG at path: '%s'.", p_path));
	file->store_buffer(buffer.read().ptr(), buffer.size());
	file->close();
	// Asked only after `close`, so that an error noted while closing counts as well.
	return file->get_error() == OK ? OK : ERR_CANT_CREATE;
}

PoolVector<uint8_t> ResourceSaverPNG::save_image_to_buffer(const Ref<Image> &p_image) {
	PoolVector<uint8_t> buffer;
	const Error err = PNGDriverCommon::image_to_png(p_image, buffer);
	FAIL_IF_V(err, PoolVector<uint8_t>(), "Can't convert image to PNG.");
	return buffer;
}
