// Colours as scripts give them, which are sRGB, for programs that add up light. Alpha stays.
#pragma once

#include "core/math/color.h"

#include <cmath>

inline float srgb_to_linear(float p_srgb) {
	const double c = p_srgb;
	return float(c < 0.04045 ? c * (1.0 / 12.92) : std::pow((c + 0.055) * (1.0 / 1.055), 2.4));
}

inline Color srgb_to_linear(const Color &p_color) {
	return Color(srgb_to_linear(p_color.r), srgb_to_linear(p_color.g), srgb_to_linear(p_color.b), p_color.a);
}
