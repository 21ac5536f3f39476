// Rotation as a quaternion. Nearly everything wants a length of 1 and reports anything else.
#pragma once

#include "core/math/vector3.h"

// Four numbers that stand for a rotation, with arithmetic, the rotation product and interpolation.
// The default is the identity. Constructors from components and the operators do not normalize, so
// long chains of products drift and need normalize before calls that check the length, such as
// inverse, xform and the slerps.
struct Basis;

struct Quat {
	// The order x, y, z, w without gaps matters, because operator[] indexes from the first member.
	real_t x = 0;
	real_t y = 0;
	real_t z = 0;
	real_t w = 1;

	constexpr Quat() = default;
	constexpr Quat(real_t p_x, real_t p_y, real_t p_z, real_t p_w) : x(p_x), y(p_y), z(p_z), w(p_w) {}
	Quat(const Vector3 &p_axis, real_t p_angle) { set_axis_angle(p_axis, p_angle); }
	// Explicit, so that a vector of angles never turns into a rotation unnoticed.
	explicit Quat(const Vector3 &p_euler) { set_euler_yxz(p_euler); }

	// The index is not checked and must be 0 to 3.
	real_t &operator[](int p_index) { return reinterpret_cast<real_t *>(this)[p_index]; }
	const real_t &operator[](int p_index) const { return reinterpret_cast<const real_t *>(this)[p_index]; }

	constexpr Quat operator+(const Quat &p_q) const { return Quat(x + p_q.x, y + p_q.y, z + p_q.z, w + p_q.w); }
	constexpr Quat operator-(const Quat &p_q) const { return Quat(x - p_q.x, y - p_q.y, z - p_q.z, w - p_q.w); }
	constexpr Quat operator*(real_t p_scalar) const { return Quat(x * p_scalar, y * p_scalar, z * p_scalar, w * p_scalar); }
	// The reciprocal is taken once in double, then narrowed; p_scalar must not be 0.
	constexpr Quat operator/(real_t p_scalar) const { return *this * real_t(1.0 / p_scalar); }
	// The other sign of the same rotation.
	constexpr Quat operator-() const { return Quat(-x, -y, -z, -w); }
	// Turns by p_q first.
	constexpr Quat operator*(const Quat &p_q) const {
		// The order of operands matters. Two turns of 90 degrees about z, each with z = w =
		// 0.7071, give z = 0.5 + 0.5 = 1 and w = 0.5 - 0.5 = 0, a turn of 180 degrees.
		return Quat(w * p_q.x + x * p_q.w + y * p_q.z - z * p_q.y, w * p_q.y + y * p_q.w + z * p_q.x - x * p_q.z,
				w * p_q.z + z * p_q.w + x * p_q.y - y * p_q.x, w * p_q.w - x * p_q.x - y * p_q.y - z * p_q.z);
	}

	constexpr Quat &operator+=(const Quat &p_q) { return *this = *this + p_q; }
	constexpr Quat &operator-=(const Quat &p_q) { return *this = *this - p_q; }
	// The product is complete before it is assigned, so multiplying a quaternion by itself works.
	constexpr Quat &operator*=(const Quat &p_q) { return *this = *this * p_q; }
	constexpr Quat &operator*=(real_t p_scalar) { return *this = *this * p_scalar; }
	constexpr Quat &operator/=(real_t p_scalar) { return *this = *this / p_scalar; }

	// By component: q and -q compare unequal, although they turn alike.
	constexpr bool operator==(const Quat &p_q) const { return x == p_q.x && y == p_q.y && z == p_q.z && w == p_q.w; }
	constexpr bool operator!=(const Quat &p_q) const { return !(*this == p_q); }
	bool is_equal_approx(const Quat &p_q) const {
		return Math::is_equal_approx(x, p_q.x) && Math::is_equal_approx(y, p_q.y) && Math::is_equal_approx(z, p_q.z) &&
				Math::is_equal_approx(w, p_q.w);
	}

	// For unit quaternions this is the cosine of half the angle between the two rotations, up to
	// sign; the slerps build on it.
	constexpr real_t dot(const Quat &p_q) const { return x * p_q.x + y * p_q.y + z * p_q.z + w * p_q.w; }
	constexpr real_t length_squared() const { return dot(*this); }
	real_t length() const { return std::sqrt(length_squared()); }
	// The length must not be 0, as it is the divisor.
	void normalize() { *this /= length(); }
	Quat normalized() const { return *this / length(); }
	// The tolerance applies to the squared length, so the length itself may be off by about
	// 0.0005.
	bool is_normalized() const { return Math::is_unit_squared_length(length_squared()); }
	Quat inverse() const;

	Vector3 xform(const Vector3 &p_v) const;

	void set_axis_angle(const Vector3 &p_axis, real_t p_angle);
	// In radians, meaning Y * X * Z.
	void set_euler_yxz(const Vector3 &p_euler);
	Vector3 get_euler_yxz() const;

	// Along the shorter arc.
	Quat slerp(const Quat &p_q, real_t p_t) const;
	// Along the arc that the signs give, be it the longer one.
	Quat slerpni(const Quat &p_q, real_t p_t) const;
	// Runs from this to p_b; p_pre_a and p_post_b are the keys before and after, and need unit
	// length too.
	Quat cubic_slerp(const Quat &p_b, const Quat &p_pre_a, const Quat &p_post_b, real_t p_t) const;

	operator String() const;
};

constexpr Quat operator*(real_t p_scalar, const Quat &p_q) { return p_q * p_scalar; }
