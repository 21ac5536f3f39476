// Between the numbers of light, in which documents give their factors, and those of pictures and settings.
#pragma once

#include "core/math/color.h"

// Both ways leave alpha alone.
inline Color to_srgb(const Color &p_linear) {
	const auto encode = [](float p_c) { return float(p_c < 0.0031308f ? 12.92 * p_c : 1.055 * std::pow(p_c, 1 / 2.4f) - 0.055); };
	return Color(encode(p_linear.r), encode(p_linear.g), encode(p_linear.b), p_linear.a);
}

inline Color to_linear(const Color &p_srgb) {
	const auto decode = [](float p_c) { return float(p_c < 0.04045f ? p_c * (1 / 12.92) : std::pow((p_c + 0.055) * (1 / 1.055), 2.4)); };
	return Color(decode(p_srgb.r), decode(p_srgb.g), decode(p_srgb.b), p_srgb.a);
}
