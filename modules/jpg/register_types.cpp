/*
 * Creates the JPEG loader and adds it to `ImageLoader`; at the end it is removed there before it
 * is deleted.
 */
#include "modules/jpg/register_types.h"

#include "modules/jpg/image_loader_jpg.h"

static ImageLoaderJPG *image_loader_jpg = nullptr;

void register_jpg_types() {
	image_loader_jpg = memnew(ImageLoaderJPG);
	ImageLoader::add_image_format_loader(image_loader_jpg);
}

void unregister_jpg_types() {
	ImageLoader::remove_image_format_loader(image_loader_jpg);
	memdelete(image_loader_jpg);
	image_loader_jpg = nullptr;
}
