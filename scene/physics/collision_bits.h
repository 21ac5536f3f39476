// Single bits of collision layers and masks. Only the low five bits of a bit's number count.
#pragma once

#include <cstdint>

inline bool has_bit(uint32_t p_bits, int p_bit) { return p_bits >> (uint32_t(p_bit) & 31) & 1; }

inline uint32_t with_bit(uint32_t p_bits, int p_bit, bool p_value) {
	const uint32_t bit = uint32_t(1) << (uint32_t(p_bit) & 31);
	return p_value ? p_bits | bit : p_bits & ~bit;
}
