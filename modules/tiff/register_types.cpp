/*
 * Creates the one TIFF loader and adds it to `ImageLoader`; on shutdown it is removed there before
 * being deleted.
 */
#include "modules/tiff/register_types.h"

#include "modules/tiff/image_loader_tiff.h"

static ImageLoaderTIFF *image_loader_tiff = nullptr;

void register_tiff_types() {
	image_loader_tiff = memnew(ImageLoaderTIFF);
	ImageLoader::add_image_format_loader(image_loader_tiff);
}

void unregister_tiff_types() {
	ImageLoader::remove_image_format_loader(image_loader_tiff);
	memdelete(image_loader_tiff);
	image_loader_tiff = nullptr;
}
