// FastLZ: a byte-oriented compressor that trades size for speed.
//
// A stream is a row of instructions. A control byte below 32 starts that many literals plus one. Any other copies from what was
// already written: its upper three bits are the length less 2, where 7 means 9 plus the byte that follows; its lower five bits
// and the next byte are the distance less 1. The first instruction's upper bits hold the level instead, less 1. Level 2, which is
// made for 64 KiB and more, goes on adding length bytes after each 255, and after the greatest distance takes two more bytes.
#pragma once

#include <cstdint>

// Returns the compressed size: at worst a byte more for every 32, and one.
int fastlz_compress(const uint8_t *p_src, int p_size, uint8_t *r_dst);

// Returns the number of bytes written, at most `p_max_size`; 0 for damaged data or a lack of room. Reads and writes nothing out of
// bounds, whatever the data.
int fastlz_decompress(const uint8_t *p_src, int p_size, uint8_t *r_dst, int p_max_size);
