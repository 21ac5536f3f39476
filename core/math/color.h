// Red, green, blue and alpha, nominally 0 to 1. Nothing is clamped on the way in: brighter colours are wanted.
#pragma once

#include "core/math/math_funcs.h"

class String;

struct Color {
	real_t r = 0;
	real_t g = 0;
	real_t b = 0;
	real_t a = 1;

	constexpr Color() = default;
	constexpr Color(real_t p_r, real_t p_g, real_t p_b, real_t p_a = 1) : r(p_r), g(p_g), b(p_b), a(p_a) {}

	// 0xRRGGBBAA.
	static Color hex(uint32_t p_value);
	// Three mantissas of 9 bits, red lowest, under a shared exponent of 5 bits.
	static Color from_rgbe9995(uint32_t p_value);
	// "rrggbb" or "aarrggbb", or one digit for each pair, with or without "#". Anything else is reported.
	static Color html(const String &p_text);
	// Whether the text has 6 or 8 digits; the short forms do not count.
	static bool html_is_valid(const String &p_text);
	// See core/math/color_names.h. Case, blanks and punctuation do not matter.
	static Color named(const String &p_name);
	static Color from_hsv(float p_h, float p_s, float p_v, float p_a = 1);

	real_t &operator[](int p_index) { return reinterpret_cast<real_t *>(this)[p_index]; }
	const real_t &operator[](int p_index) const { return reinterpret_cast<const real_t *>(this)[p_index]; }

	constexpr Color operator+(const Color &p_color) const { return Color(r + p_color.r, g + p_color.g, b + p_color.b, a + p_color.a); }
	constexpr Color operator-(const Color &p_color) const { return Color(r - p_color.r, g - p_color.g, b - p_color.b, a - p_color.a); }
	constexpr Color operator*(const Color &p_color) const { return Color(r * p_color.r, g * p_color.g, b * p_color.b, a * p_color.a); }
	constexpr Color operator/(const Color &p_color) const { return Color(r / p_color.r, g / p_color.g, b / p_color.b, a / p_color.a); }
	constexpr Color operator*(float p_scalar) const { return Color(r * p_scalar, g * p_scalar, b * p_scalar, a * p_scalar); }
	constexpr Color operator/(float p_scalar) const { return Color(r / p_scalar, g / p_scalar, b / p_scalar, a / p_scalar); }
	// Inverts alpha too, unlike `inverted`.
	constexpr Color operator-() const { return Color(1.0 - r, 1.0 - g, 1.0 - b, 1.0 - a); }

	constexpr Color &operator+=(const Color &p_color) { return *this = *this + p_color; }
	constexpr Color &operator-=(const Color &p_color) { return *this = *this - p_color; }
	constexpr Color &operator*=(const Color &p_color) { return *this = *this * p_color; }
	constexpr Color &operator/=(const Color &p_color) { return *this = *this / p_color; }
	constexpr Color &operator*=(float p_scalar) { return *this = *this * p_scalar; }
	constexpr Color &operator/=(float p_scalar) { return *this = *this / p_scalar; }

	constexpr bool operator==(const Color &p_color) const { return r == p_color.r && g == p_color.g && b == p_color.b && a == p_color.a; }
	constexpr bool operator!=(const Color &p_color) const { return !(*this == p_color); }
	bool is_equal_approx(const Color &p_color) const {
		return Math::is_equal_approx(r, p_color.r) && Math::is_equal_approx(g, p_color.g) && Math::is_equal_approx(b, p_color.b) &&
				Math::is_equal_approx(a, p_color.a);
	}

	// Hue in turns, 0 up to 1.
	float get_h() const;
	float get_s() const;
	constexpr float get_v() const { return MAX(r, MAX(g, b)); }
	void set_hsv(float p_h, float p_s, float p_v, float p_a = 1) { *this = from_hsv(p_h, p_s, p_v, p_a); }
	// Deprecated: warns at its first call.
	float gray() const;

	// Letters from the highest bits down, 8 or 16 bits a channel. A channel above 1 wraps round.
	uint32_t to_argb32() const;
	uint32_t to_abgr32() const;
	uint32_t to_rgba32() const;
	uint64_t to_argb64() const;
	uint64_t to_abgr64() const;
	uint64_t to_rgba64() const;
	// Clamped; "aarrggbb" or "rrggbb".
	String to_html(bool p_with_alpha = true) const;

	constexpr Color inverted() const { return Color(1.0 - r, 1.0 - g, 1.0 - b, a); }
	Color contrasted() const;
	constexpr Color lightened(float p_amount) const {
		return Color(r + (1 - r) * p_amount, g + (1 - g) * p_amount, b + (1 - b) * p_amount, a);
	}
	constexpr Color darkened(float p_amount) const { return Color(r * (1 - p_amount), g * (1 - p_amount), b * (1 - p_amount), a); }
	constexpr Color linear_interpolate(const Color &p_b, float p_t) const {
		return Color(r + (p_b.r - r) * p_t, g + (p_b.g - g) * p_t, b + (p_b.b - b) * p_t, a + (p_b.a - a) * p_t);
	}
	// p_over painted on top of this colour.
	constexpr Color blend(const Color &p_over) const {
		const float through = 1 - p_over.a;
		const float alpha = a * through + p_over.a;
		if (alpha == 0) {
			return Color(0, 0, 0, 0);
		}
		return Color((r * a * through + p_over.r * p_over.a) / alpha, (g * a * through + p_over.g * p_over.a) / alpha,
				(b * a * through + p_over.b * p_over.a) / alpha, alpha);
	}

	operator String() const;
};
