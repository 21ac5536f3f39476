/*
 * Creates the one TGA loader and adds it to `ImageLoader`; on shutdown it is removed there before
 * being deleted.
 */
#include "modules/tga/register_types.h"

#include "modules/tga/image_loader_tga.h"

static ImageLoaderTGA *image_loader_tga = nullptr;

void register_tga_types() {
	image_loader_tga = memnew(ImageLoaderTGA);
	ImageLoader::add_image_format_loader(image_loader_tga);
}

void unregister_tga_types() {
	ImageLoader::remove_image_format_loader(image_loader_tga);
	memdelete(image_loader_tga);
	image_loader_tga = nullptr;
}
