/*
 * Creates the BMP loader and adds it to `ImageLoader`'s list.
 */
#include "modules/bmp/register_types.h"

#include "modules/bmp/image_loader_bmp.h"

static ImageLoaderBMP *image_loader_bmp = nullptr;

void register_bmp_types() {
	image_loader_bmp = memnew(ImageLoaderBMP);
	ImageLoader::add_image_format_loader(image_loader_bmp);
}

void unregister_bmp_types() {
	// Has to leave the list before it is deleted.
	ImageLoader::remove_image_format_loader(image_loader_bmp);
	memdelete(image_loader_bmp);
	image_loader_bmp = nullptr;
}
