// PNG files as bytes in memory, read into images and written from them. Any thread.
#pragma once

#include "core/image/image.h"

namespace PNGDriverCommon {

// 16-bit files that don't say how their colours are meant count as sRGB, or as linear with `p_force_linear`. A negative size stands
// for a whole file of unknown length that can be trusted.
Error png_to_image(const uint8_t *p_source, int64_t p_size, bool p_force_linear, const Ref<Image> &p_image);
// Appends to the buffer. Writes the largest level, as grey or colour with or without alpha, whichever holds the image.
Error image_to_png(const Ref<Image> &p_image, PoolVector<uint8_t> &p_buffer);

} // namespace PNGDriverCommon
