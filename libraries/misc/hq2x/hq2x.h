// Doubles the size of pixel art: hard edges stay crisp, staircases become smooth.
#pragma once

#include <cstdint>

// Pixels have red in bits 0 to 7, then green, blue and alpha. The destination has room for twice the width and height and lies apart
// from the source. Colours differ when luma, one of the two chromas or alpha differs by more than its threshold. Borders that wrap
// see the pixels of the other side, others repeat themselves. Returns the end of what was written.
uint32_t *hq2x_scale(const uint32_t *p_source, uint32_t p_width, uint32_t p_height, uint32_t *p_destination, uint32_t p_threshold_y,
		uint32_t p_threshold_u, uint32_t p_threshold_v, uint32_t p_threshold_a, bool p_wrap_x, bool p_wrap_y);
