// Point, direction, scale or set of Euler angles in space.
#pragma once

#include "core/math/math_funcs.h"

class String;
// The declaration is enough for the return types below; whoever calls `outer` or
// `to_diagonal_matrix` needs the full type.
struct Basis;

// `operator[]` steps from `x` through `y` to `z`, so the three fields must stay in this order with
// nothing between them.
struct Vector3 {
	enum Axis : int {
		AXIS_X,
		AXIS_Y,
		AXIS_Z,
	};

	real_t x = 0;
	real_t y = 0;
	real_t z = 0;

	constexpr Vector3() = default;
	constexpr Vector3(real_t p_x, real_t p_y, real_t p_z) : x(p_x), y(p_y), z(p_z) {}

	// Unchecked, for an axis known to be 0, 1 or 2; `get_axis` and `set_axis` take an uncertain
	// one.
	real_t &operator[](int p_axis) { return reinterpret_cast<real_t *>(this)[p_axis]; }
	const real_t &operator[](int p_axis) const { return reinterpret_cast<const real_t *>(this)[p_axis]; }
	// The same with a check of the axis.
	void set_axis(int p_axis, real_t p_value);
	real_t get_axis(int p_axis) const;

	constexpr Vector3 operator+(const Vector3 &p_v) const { return Vector3(x + p_v.x, y + p_v.y, z + p_v.z); }
	constexpr Vector3 operator-(const Vector3 &p_v) const { return Vector3(x - p_v.x, y - p_v.y, z - p_v.z); }
	constexpr Vector3 operator*(const Vector3 &p_v) const { return Vector3(x * p_v.x, y * p_v.y, z * p_v.z); }
	// A zero component in the divisor gives infinity or NaN, without a report.
	constexpr Vector3 operator/(const Vector3 &p_v) const { return Vector3(x / p_v.x, y / p_v.y, z / p_v.z); }
	constexpr Vector3 operator*(real_t p_scalar) const { return Vector3(x * p_scalar, y * p_scalar, z * p_scalar); }
	constexpr Vector3 operator/(real_t p_scalar) const { return Vector3(x / p_scalar, y / p_scalar, z / p_scalar); }
	constexpr Vector3 operator-() const { return Vector3(-x, -y, -z); }

	constexpr Vector3 &operator+=(const Vector3 &p_v) { return *this = *this + p_v; }
	constexpr Vector3 &operator-=(const Vector3 &p_v) { return *this = *this - p_v; }
	constexpr Vector3 &operator*=(const Vector3 &p_v) { return *this = *this * p_v; }
	constexpr Vector3 &operator/=(const Vector3 &p_v) { return *this = *this / p_v; }
	constexpr Vector3 &operator*=(real_t p_scalar) { return *this = *this * p_scalar; }
	constexpr Vector3 &operator/=(real_t p_scalar) { return *this = *this / p_scalar; }

	// Exact, so two ways of computing one point may differ; `is_equal_approx` leaves room for
	// rounding.
	constexpr bool operator==(const Vector3 &p_v) const { return x == p_v.x && y == p_v.y && z == p_v.z; }
	constexpr bool operator!=(const Vector3 &p_v) const { return !(*this == p_v); }
	// By x, then y, then z: the order of keys.
	constexpr bool operator<(const Vector3 &p_v) const { return x != p_v.x ? x < p_v.x : (y != p_v.y ? y < p_v.y : z < p_v.z); }
	constexpr bool operator>(const Vector3 &p_v) const { return p_v < *this; }
	// Differs from `<` only in the last component, which decides for equal vectors.
	constexpr bool operator<=(const Vector3 &p_v) const { return x != p_v.x ? x < p_v.x : (y != p_v.y ? y < p_v.y : z <= p_v.z); }
	constexpr bool operator>=(const Vector3 &p_v) const { return p_v <= *this; }

	// Positive for less than a quarter turn between the vectors, 0 at a right angle, negative
	// beyond.
	constexpr real_t dot(const Vector3 &p_v) const { return x * p_v.x + y * p_v.y + z * p_v.z; }
	// Perpendicular to both, and the order sets the sign: (1, 0, 0) with (0, 1, 0) gives (0, 0,
	// 1), the reverse (0, 0, -1). Parallel vectors give zero, up to rounding.
	constexpr Vector3 cross(const Vector3 &p_v) const {
		return Vector3(y * p_v.z - z * p_v.y, z * p_v.x - x * p_v.z, x * p_v.y - y * p_v.x);
	}
	constexpr real_t length_squared() const { return x * x + y * y + z * z; }
	real_t length() const { return std::sqrt(length_squared()); }
	constexpr real_t distance_squared_to(const Vector3 &p_v) const { return (p_v - *this).length_squared(); }
	real_t distance_to(const Vector3 &p_v) const { return (p_v - *this).length(); }

	// What is too short for its squared length to be above 0 becomes (0, 0, 0).
	void normalize() { *this = normalized(); }
	Vector3 normalized() const {
		const real_t squared = length_squared();
		// With a float `real_t`, a lone component of 1e-30 has the square 0, and dividing by its
		// root would give infinity and NaN.
		return squared == 0 ? Vector3() : *this / std::sqrt(squared);
	}
	bool is_normalized() const { return Math::is_unit_squared_length(length_squared()); }
	bool is_equal_approx(const Vector3 &p_v) const {
		return Math::is_equal_approx(x, p_v.x) && Math::is_equal_approx(y, p_v.y) && Math::is_equal_approx(z, p_v.z);
	}
	Vector3 direction_to(const Vector3 &p_v) const { return (p_v - *this).normalized(); }
	// From 0 to pi, without a sign. Both arguments of `atan2` grow alike with the two lengths, so
	// neither vector has to be normalized.
	real_t angle_to(const Vector3 &p_v) const { return std::atan2(cross(p_v).length(), dot(p_v)); }

	// Among equal components the later axis is the smallest and the earlier one the largest.
	constexpr int min_axis() const { return x < y ? (x < z ? 0 : 2) : (y < z ? 1 : 2); }
	// (5, 5, 1) fails both `x < y` and `x < z`, so the answer is 0.
	constexpr int max_axis() const { return x < y ? (y < z ? 2 : 1) : (x < z ? 2 : 0); }

	// One over each component, so a 0 becomes infinite. As a scale it undoes this one.
	constexpr Vector3 inverse() const { return Vector3(1 / x, 1 / y, 1 / z); }
	Vector3 abs() const { return Vector3(std::abs(x), std::abs(y), std::abs(z)); }
	Vector3 floor() const { return Vector3(std::floor(x), std::floor(y), std::floor(z)); }
	Vector3 ceil() const { return Vector3(std::ceil(x), std::ceil(y), std::ceil(z)); }
	Vector3 round() const { return Vector3(Math::round(x), Math::round(y), Math::round(z)); }
	constexpr Vector3 sign() const { return Vector3(SIGN(x), SIGN(y), SIGN(z)); }
	// The weight is not held between 0 and 1; outside that range the result leaves the segment.
	constexpr Vector3 linear_interpolate(const Vector3 &p_b, real_t p_t) const { return *this + (p_b - *this) * p_t; }
	// (3, 4, 0) onto (2, 0, 0): 6 / 4 times (2, 0, 0) is (3, 0, 0). A zero `p_b` divides 0 by 0.
	constexpr Vector3 project(const Vector3 &p_b) const { return p_b * (dot(p_b) / p_b.length_squared()); }

	Vector3 posmod(real_t p_mod) const { return posmodv(Vector3(p_mod, p_mod, p_mod)); }
	Vector3 posmodv(const Vector3 &p_mod) const {
		return Vector3(Math::fposmod(x, p_mod.x), Math::fposmod(y, p_mod.y), Math::fposmod(z, p_mod.z));
	}
	Vector3 snapped(const Vector3 &p_step) const {
		return Vector3(Math::stepify(x, p_step.x), Math::stepify(y, p_step.y), Math::stepify(z, p_step.z));
	}

	// About an axis of length 1; any other one is reported and turns nothing.
	void rotate(const Vector3 &p_axis, real_t p_phi);
	Vector3 rotated(const Vector3 &p_axis, real_t p_phi) const;
	// Turns the vector part of the way to the other's direction and keeps its length.
	Vector3 slerp(const Vector3 &p_b, real_t p_t) const;
	// `p_pre_a` and `p_post_b` are the neighbors before and after; the curve passes through this
	// vector at 0 and through `p_b` at 1.
	Vector3 cubic_interpolate(const Vector3 &p_b, const Vector3 &p_pre_a, const Vector3 &p_post_b, real_t p_t) const;
	Vector3 move_toward(const Vector3 &p_to, real_t p_delta) const;

	// These three want a normal of length 1. `reflect` mirrors about the line along the normal, `bounce` about the wall
	// that the normal stands on.
	Vector3 slide(const Vector3 &p_normal) const;
	Vector3 bounce(const Vector3 &p_normal) const;
	Vector3 reflect(const Vector3 &p_normal) const;

	Basis outer(const Vector3 &p_b) const;
	// Multiplying by this matrix scales each axis by the matching component.
	Basis to_diagonal_matrix() const;

	operator String() const;
};

constexpr Vector3 operator*(real_t p_scalar, const Vector3 &p_v) { return p_v * p_scalar; }
