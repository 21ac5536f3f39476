// Floats of 16 bits, as images and meshes keep them: a sign, 5 bits of exponent, 10 of mantissa.
#pragma once

#include "core/base/typedefs.h"

#include <bit>

// Exact.
constexpr float half_to_float(uint16_t p_half) {
	const uint32_t sign = uint32_t(p_half & 0x8000) << 16;
	uint32_t exponent = p_half >> 10 & 0x1f;
	uint32_t mantissa = p_half & 0x3ff;
	if (exponent == 0x1f) {
		return std::bit_cast<float>(sign | 0x7f800000 | mantissa << 13);
	}
	if (exponent == 0) {
		if (mantissa == 0) {
			return std::bit_cast<float>(sign);
		}
		const int shift = std::countl_zero(mantissa) - 21;
		mantissa = mantissa << shift & 0x3ff;
		exponent = 1 - shift;
	}
	return std::bit_cast<float>(sign | (exponent + 112) << 23 | mantissa << 13);
}

// Cuts the mantissa off instead of rounding. What is too small becomes 0, what is too large infinite.
constexpr uint16_t float_to_half(float p_value) {
	const uint32_t bits = std::bit_cast<uint32_t>(p_value);
	const uint16_t sign = bits >> 16 & 0x8000;
	const uint32_t exponent = bits >> 23 & 0xff;
	const uint32_t mantissa = bits & 0x7fffff;
	if (exponent >= 143) {
		return sign | (exponent == 255 && mantissa != 0 ? 0x7fff : 0x7c00);
	}
	if (exponent <= 112) {
		return 0;
	}
	return sign | (exponent - 112) << 10 | mantissa >> 13;
}
