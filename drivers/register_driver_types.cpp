/*
 * Creates the PNG loader and saver and registers them with the engine, and takes them back in the
 * same order. Constructing them also fills the PNG hooks of `Image`.
 */
#include "drivers/register_driver_types.h"

#include "drivers/png/image_loader_png.h"
#include "drivers/png/resource_saver_png.h"

static ImageLoaderPNG *image_loader_png = nullptr;
static Ref<ResourceSaverPNG> resource_saver_png;

void register_core_driver_types() {
	image_loader_png = memnew(ImageLoaderPNG);
	ImageLoader::add_image_format_loader(image_loader_png);
	resource_saver_png.instance();
	ResourceSaver::add_resource_format_saver(resource_saver_png);
}

void unregister_core_driver_types() {
	// Removed before it is deleted, so that the list of loaders doesn't keep a pointer to freed
	// memory.
	ImageLoader::remove_image_format_loader(image_loader_png);
	memdelete(image_loader_png);
	image_loader_png = nullptr;
	ResourceSaver::remove_resource_format_saver(resource_saver_png);
	resource_saver_png.unref();
}
