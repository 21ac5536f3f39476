/*
 * Creates the HDR loader and hands it to `ImageLoader`. The pointer is kept so that unregistering
 * can take back the same object.
 */
#include "modules/hdr/register_types.h"

#include "modules/hdr/image_loader_hdr.h"

static ImageLoaderHDR *image_loader_hdr = nullptr;

void register_hdr_types() {
	image_loader_hdr = memnew(ImageLoaderHDR);
	ImageLoader::add_image_format_loader(image_loader_hdr);
}

void unregister_hdr_types() {
	// Taken off the list before it is deleted, or `ImageLoader` would be left with a dangling
	// pointer.
	ImageLoader::remove_image_format_loader(image_loader_hdr);
	memdelete(image_loader_hdr);
	image_loader_hdr = nullptr;
}
