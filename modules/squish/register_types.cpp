/*
 * Hands Image the functions with which it compresses and decompresses BC formats.
 */
#include "modules/squish/register_types.h"

#include "modules/squish/image_compress_squish.h"

void register_squish_types() {
	Image::set_image_compress_bc_func(image_compress_squish);
	Image::_image_decompress_bc_func = image_decompress_squish;
}

void unregister_squish_types() {}
