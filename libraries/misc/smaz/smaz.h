// Decompression of short texts that were packed with a fixed table of 254 common letter groups.
#pragma once

#include <cstdint>

// The most bytes that one byte of input can stand for.
constexpr int SMAZ_MAX_EXPANSION = 7;

// Returns the number of bytes written, or `p_out_size` + 1 when the text does not fit. Writes no final zero. Input that ends
// in the middle of a code ends the text there.
int decompress_smaz(const char *p_in, int p_in_size, char *r_out, int p_out_size);
