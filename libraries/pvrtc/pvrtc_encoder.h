// Compresses pictures to PVRTC with 4 bits a pixel.
#pragma once

#include <cstdint>

class PvrTcEncoder {
	struct Colors;

	static Colors BlockMinMax(const uint8_t *p_pixels, int p_size, int p_x, int p_y);

public:
	// The sides are equal and a power of two. Rows of 4 bytes a pixel from red to alpha become 8 bytes for each 4 x 4 pixels;
	// a smaller picture writes nothing.
	static void Encode4Bpp(uint8_t *r_blocks, const uint8_t *p_pixels, int p_size);
};
