/*
 * Creates the SVG loader and lends it to ImageLoader. Unregistering takes it back before deleting
 * it, so no dangling pointer stays there.
 */
#include "modules/svg/register_types.h"

#include "modules/svg/image_loader_svg.h"

static ImageLoaderSVG *image_loader_svg = nullptr;

void register_svg_types() {
	image_loader_svg = memnew(ImageLoaderSVG);
	ImageLoader::add_image_format_loader(image_loader_svg);
}

void unregister_svg_types() {
	ImageLoader::remove_image_format_loader(image_loader_svg);
	memdelete(image_loader_svg);
	image_loader_svg = nullptr;
}
