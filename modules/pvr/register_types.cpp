/*
 * Adds the PVR loader, whose constructor also sets the PVRTC decompressor, and gives `Image` one
 * compressor for both depths: PVRTC2 requests yield PVRTC4 too.
 */
#include "modules/pvr/register_types.h"

#include "modules/pvr/texture_loader_pvr.h"

static Ref<ResourceFormatPVR> resource_loader_pvr;

void register_pvr_types() {
	resource_loader_pvr.instance();
	ResourceLoader::add_resource_format_loader(resource_loader_pvr);
	Image::_image_compress_pvrtc2_func = _pvrtc4_compress;
	Image::_image_compress_pvrtc4_func = _pvrtc4_compress;
}

void unregister_pvr_types() {
	ResourceLoader::remove_resource_format_loader(resource_loader_pvr);
	resource_loader_pvr.unref();
}
