/*
 * Makes the one WebP loader and lists it with `ImageLoader`; teardown takes it off the list before
 * deleting it.
 */
#include "modules/webp/register_types.h"

#include "modules/webp/image_loader_webp.h"

static ImageLoaderWEBP *image_loader_webp = nullptr;

void register_webp_types() {
	image_loader_webp = memnew(ImageLoaderWEBP);
	ImageLoader::add_image_format_loader(image_loader_webp);
}

void unregister_webp_types() {
	ImageLoader::remove_image_format_loader(image_loader_webp);
	memdelete(image_loader_webp);
	image_loader_webp = nullptr;
}
