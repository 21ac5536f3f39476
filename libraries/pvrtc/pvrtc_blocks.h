// How blocks lie in memory: along a curve that keeps neighbours together.
#pragma once

#include <algorithm>
#include <cstdint>

// Both counts are powers of two, and the block is inside of them. The bits of row and column alternate, the row's first, as far as
// both have any; the rest of the longer one follows above.
inline uint32_t twiddle_uv(uint32_t p_rows, uint32_t p_columns, uint32_t p_row, uint32_t p_column) {
	const uint32_t shorter = std::min(p_rows, p_columns);
	uint32_t index = 0;
	int bits = 0;
	for (uint32_t bit = 1; bit < shorter; bit <<= 1, ++bits) {
		index |= (p_row & bit) << bits | (p_column & bit) << (bits + 1);
	}
	return index | ((p_rows < p_columns ? p_column : p_row) >> bits) << (2 * bits);
}
