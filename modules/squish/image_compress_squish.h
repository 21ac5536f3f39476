// Compression of images into the blocks of the DXT and RGTC formats, and back. Both change the image in place; what they can't
// compress they leave as it is.
#pragma once

#include "core/image/image.h"

// A quality above 0.75 takes much more time, above 0.85 more again.
void image_compress_squish(Image *p_image, float p_lossy_quality, Image::CompressSource p_source);
void image_decompress_squish(Image *p_image);
