// Point, direction or size in the plane. `Vector2i` is its twin for pixels and cells.
#pragma once

#include "core/math/math_funcs.h"

class String;

// The two components must stay the only data and lie next to each other, because `operator[]`
// reaches `y` by stepping on from `x`.
struct Vector2 {
	enum Axis : int {
		AXIS_X,
		AXIS_Y,
	};

	// Two names for one number, so that sizes read well. The constructors set `x`, and constant
	// expressions have to read it by that name.
	union {
		real_t x;
		real_t width;
	};
	union {
		real_t y;
		real_t height;
	};

	constexpr Vector2() : x(0), y(0) {}
	constexpr Vector2(real_t p_x, real_t p_y) : x(p_x), y(p_y) {}

	// No check of the axis: 0 is `x`, 1 is `y`, and anything else reaches outside the vector.
	real_t &operator[](int p_axis) { return reinterpret_cast<real_t *>(this)[p_axis]; }
	const real_t &operator[](int p_axis) const { return reinterpret_cast<const real_t *>(this)[p_axis]; }

	constexpr Vector2 operator+(const Vector2 &p_v) const { return Vector2(x + p_v.x, y + p_v.y); }
	constexpr Vector2 operator-(const Vector2 &p_v) const { return Vector2(x - p_v.x, y - p_v.y); }
	constexpr Vector2 operator*(const Vector2 &p_v) const { return Vector2(x * p_v.x, y * p_v.y); }
	// Component by component. A zero divisor is not caught here and gives infinity or NaN.
	constexpr Vector2 operator/(const Vector2 &p_v) const { return Vector2(x / p_v.x, y / p_v.y); }
	constexpr Vector2 operator*(real_t p_scalar) const { return Vector2(x * p_scalar, y * p_scalar); }
	constexpr Vector2 operator/(real_t p_scalar) const { return Vector2(x / p_scalar, y / p_scalar); }
	constexpr Vector2 operator-() const { return Vector2(-x, -y); }

	constexpr Vector2 &operator+=(const Vector2 &p_v) { return *this = *this + p_v; }
	constexpr Vector2 &operator-=(const Vector2 &p_v) { return *this = *this - p_v; }
	// The product is complete before it is assigned, so `v *= v` squares both components.
	constexpr Vector2 &operator*=(const Vector2 &p_v) { return *this = *this * p_v; }
	constexpr Vector2 &operator/=(const Vector2 &p_v) { return *this = *this / p_v; }
	constexpr Vector2 &operator*=(real_t p_scalar) { return *this = *this * p_scalar; }
	// The scalar comes by value: `v /= v.x` divides both components by the old `x`.
	constexpr Vector2 &operator/=(real_t p_scalar) { return *this = *this / p_scalar; }

	// Exact comparison: a rounding difference makes vectors unequal, and NaN is unequal to itself.
	// `is_equal_approx` allows for rounding.
	constexpr bool operator==(const Vector2 &p_v) const { return x == p_v.x && y == p_v.y; }
	constexpr bool operator!=(const Vector2 &p_v) const { return !(*this == p_v); }
	// By x, then by y: the order of keys.
	constexpr bool operator<(const Vector2 &p_v) const { return x == p_v.x ? y < p_v.y : x < p_v.x; }
	constexpr bool operator>(const Vector2 &p_v) const { return p_v < *this; }
	// Not the negation of `>`: with a NaN in `x` both are false.
	constexpr bool operator<=(const Vector2 &p_v) const { return x == p_v.x ? y <= p_v.y : x < p_v.x; }
	constexpr bool operator>=(const Vector2 &p_v) const { return p_v <= *this; }

	constexpr real_t dot(const Vector2 &p_v) const { return x * p_v.x + y * p_v.y; }
	// Positive when the other vector lies at a positive angle from this one, as (1, 0) with (0, 1)
	// gives 1; negative on the other side.
	constexpr real_t cross(const Vector2 &p_v) const { return x * p_v.y - y * p_v.x; }
	constexpr real_t length_squared() const { return x * x + y * y; }
	real_t length() const { return std::sqrt(length_squared()); }
	constexpr real_t distance_squared_to(const Vector2 &p_v) const { return (p_v - *this).length_squared(); }
	real_t distance_to(const Vector2 &p_v) const { return (p_v - *this).length(); }
	// Width over height: (1920, 1080) gives about 1.78.
	constexpr real_t aspect() const { return x / y; }

	// A zero vector stays as it is.
	void normalize() {
		// The square decides, not the components: a vector so short that its square underflows to
		// 0 isn't divided either.
		const real_t squared = length_squared();
		if (squared != 0) {
			*this /= std::sqrt(squared);
		}
	}
	Vector2 normalized() const {
		Vector2 v = *this;
		v.normalize();
		return v;
	}
	// Does without the square root: the squared length is near 1 when the length is.
	bool is_normalized() const { return Math::is_unit_squared_length(length_squared()); }
	bool is_equal_approx(const Vector2 &p_v) const { return Math::is_equal_approx(x, p_v.x) && Math::is_equal_approx(y, p_v.y); }
	// Equal points give (0, 0).
	Vector2 direction_to(const Vector2 &p_v) const { return (p_v - *this).normalized(); }

	// Between -pi and pi, measured from the x axis towards the y axis; `Vector2()` gives 0.
	real_t angle() const { return std::atan2(y, x); }
	// The signed turn from this vector to the other.
	real_t angle_to(const Vector2 &p_v) const { return std::atan2(cross(p_v), dot(p_v)); }
	// The angle of the line that comes from the other point to this one.
	real_t angle_to_point(const Vector2 &p_point) const { return std::atan2(y - p_point.y, x - p_point.x); }

	// A turn by -pi / 2: (1, 0) becomes (0, -1).
	constexpr Vector2 tangent() const { return Vector2(y, -x); }
	Vector2 abs() const { return Vector2(std::abs(x), std::abs(y)); }
	Vector2 floor() const { return Vector2(std::floor(x), std::floor(y)); }
	Vector2 ceil() const { return Vector2(std::ceil(x), std::ceil(y)); }
	Vector2 round() const { return Vector2(Math::round(x), Math::round(y)); }
	constexpr Vector2 sign() const { return Vector2(SIGN(x), SIGN(y)); }
	// The weight is not limited: 0.5 gives the middle, and 2 goes as far again beyond `p_b`.
	constexpr Vector2 linear_interpolate(const Vector2 &p_b, real_t p_t) const { return *this + (p_b - *this) * p_t; }
	// Dividing by the squared length means that `p_b` needn't have length 1: (3, 4) onto (2, 0) is
	// (2, 0) * 6 / 4 = (3, 0). A zero `p_b` gives NaN.
	constexpr Vector2 project(const Vector2 &p_b) const { return p_b * (dot(p_b) / p_b.length_squared()); }

	Vector2 posmod(real_t p_mod) const { return Vector2(Math::fposmod(x, p_mod), Math::fposmod(y, p_mod)); }
	Vector2 posmodv(const Vector2 &p_mod) const { return Vector2(Math::fposmod(x, p_mod.x), Math::fposmod(y, p_mod.y)); }
	Vector2 snapped(const Vector2 &p_step) const { return Vector2(Math::stepify(x, p_step.x), Math::stepify(y, p_step.y)); }

	// Shortened to the length when it is longer.
	Vector2 clamped(real_t p_length) const;
	Vector2 rotated(real_t p_phi) const;
	// Turns a vector of length 1 part of the way to the other's direction.
	Vector2 slerp(const Vector2 &p_b, real_t p_t) const;
	Vector2 cubic_interpolate(const Vector2 &p_b, const Vector2 &p_pre_a, const Vector2 &p_post_b, real_t p_t) const;
	Vector2 move_toward(const Vector2 &p_to, real_t p_delta) const;

	// These three want a normal of length 1. `reflect` mirrors about the line along the normal, `bounce` about the wall
	// that the normal stands on.
	Vector2 slide(const Vector2 &p_normal) const;
	Vector2 bounce(const Vector2 &p_normal) const;
	Vector2 reflect(const Vector2 &p_normal) const;

	operator String() const;
};

// Lets the number stand first. A `Vector2i` on the right is converted, so the result is a
// `Vector2` even for whole numbers.
constexpr Vector2 operator*(real_t p_scalar, const Vector2 &p_v) { return p_v * p_scalar; }

using Size2 = Vector2;
using Point2 = Vector2;

struct Vector2i {
	union {
		int32_t x;
		int32_t width;
	};
	union {
		int32_t y;
		int32_t height;
	};

	constexpr Vector2i() : x(0), y(0) {}
	constexpr Vector2i(int32_t p_x, int32_t p_y) : x(p_x), y(p_y) {}
	// Cuts the fractions off.
	constexpr explicit Vector2i(const Vector2 &p_v) : x(int32_t(p_v.x)), y(int32_t(p_v.y)) {}
	// Implicit, while the way back is explicit because it loses the fractions. With a float
	// `real_t`, whole numbers above 2^24 may be rounded.
	constexpr operator Vector2() const { return Vector2(x, y); }

	int32_t &operator[](int p_axis) { return reinterpret_cast<int32_t *>(this)[p_axis]; }
	const int32_t &operator[](int p_axis) const { return reinterpret_cast<const int32_t *>(this)[p_axis]; }

	constexpr Vector2i operator+(const Vector2i &p_v) const { return Vector2i(x + p_v.x, y + p_v.y); }
	constexpr Vector2i operator-(const Vector2i &p_v) const { return Vector2i(x - p_v.x, y - p_v.y); }
	constexpr Vector2i operator*(const Vector2i &p_v) const { return Vector2i(x * p_v.x, y * p_v.y); }
	// Integer division cuts towards zero, so -7 / 2 is -3. A zero divisor is undefined behavior
	// here, not infinity.
	constexpr Vector2i operator/(const Vector2i &p_v) const { return Vector2i(x / p_v.x, y / p_v.y); }
	// The factor is an int: `v * 0.5` multiplies by 0.
	constexpr Vector2i operator*(int p_scalar) const { return Vector2i(x * p_scalar, y * p_scalar); }
	constexpr Vector2i operator/(int p_scalar) const { return Vector2i(x / p_scalar, y / p_scalar); }
	constexpr Vector2i operator-() const { return Vector2i(-x, -y); }

	constexpr Vector2i &operator+=(const Vector2i &p_v) { return *this = *this + p_v; }
	constexpr Vector2i &operator-=(const Vector2i &p_v) { return *this = *this - p_v; }
	constexpr Vector2i &operator*=(int p_scalar) { return *this = *this * p_scalar; }
	constexpr Vector2i &operator/=(int p_scalar) { return *this = *this / p_scalar; }

	constexpr bool operator==(const Vector2i &p_v) const { return x == p_v.x && y == p_v.y; }
	constexpr bool operator!=(const Vector2i &p_v) const { return !(*this == p_v); }
	constexpr bool operator<(const Vector2i &p_v) const { return x == p_v.x ? y < p_v.y : x < p_v.x; }
};

using Size2i = Vector2i;
using Point2i = Vector2i;
