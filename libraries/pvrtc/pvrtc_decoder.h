// Takes pictures out of PVRTC.
#pragma once

#include <cstdint>

// What `decompress_pvrtc` reads, in bytes; 0 for a picture whose blocks don't make a grid with sides of a power of two.
int64_t get_pvrtc_size(bool p_is_2bit, int p_width, int p_height);

// Fills rows of 4 bytes a pixel, red to alpha. Colours beyond the edges are those at the edges.
void decompress_pvrtc(const uint8_t *p_blocks, bool p_is_2bit, int p_width, int p_height, uint8_t *r_pixels);
