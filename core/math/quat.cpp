/*
 * Builds quaternions from axis and angle or from Euler angles, turns vectors, and interpolates.
 * The functions that need unit length check it first and, on failure, report it and return a
 * fallback such as the identity or the unchanged vector. cubic_slerp is composed of the other two
 * interpolations.
 */
#include "core/math/quat.h"

#include "core/base/error_macros.h"
#include "core/math/basis.h"
#include "core/text/ustring.h"

// Operands that a report quotes go by the short names that its reader knows.

Quat Quat::inverse() const {
	FAIL_IF_V(!is_normalized(), Quat(), "The quaternion must be normalized.");
	// Negating the vector part inverts only at length 1; otherwise a division by the squared
	// length would be needed.
	return Quat(-x, -y, -z, w);
}

Vector3 Quat::xform(const Vector3 &v) const {
	FAIL_IF_V(!is_normalized(), v, "The quaternion must be normalized.");
	const Vector3 u(x, y, z);
	const Vector3 uv = u.cross(v);
	// The product q * v * q^-1, shortened to two cross products. For 90 degrees about z and v =
	// (1, 0, 0), the bracket is (-0.5, 0.5, 0) and the result (0, 1, 0).
	return v + 2 * (uv * w + u.cross(uv));
}

void Quat::set_axis_angle(const Vector3 &axis, real_t p_angle) {
	// Returns before the write, so the old value stays.
	FAIL_IF(!axis.is_normalized(), "The axis Vector3 must be normalized.");
	const real_t half = p_angle / 2;
	// The division removes the small length error that is_normalized lets through.
	const real_t s = std::sin(half) / axis.length();
	*this = Quat(axis.x * s, axis.y * s, axis.z * s, std::cos(half));
}

void Quat::set_euler_yxz(const Vector3 &p_euler) {
	const Vector3 half = p_euler / 2;
	const real_t c1 = std::cos(half.y), s1 = std::sin(half.y);
	const real_t c2 = std::cos(half.x), s2 = std::sin(half.x);
	const real_t c3 = std::cos(half.z), s3 = std::sin(half.z);
	*this = Quat(s2 * c1 * c3 + c2 * s1 * s3, c2 * s1 * c3 - s2 * c1 * s3, c2 * c1 * s3 - s2 * s1 * c3, s2 * s1 * s3 + c2 * c1 * c3);
}

Vector3 Quat::get_euler_yxz() const {
	FAIL_IF_V(!is_normalized(), Vector3(0, 0, 0), "The quaternion must be normalized.");
	return Basis(*this).get_euler_yxz();
}

Quat Quat::slerp(const Quat &q, real_t p_t) const {
	FAIL_IF_V(!is_normalized(), Quat(), "The start quaternion must be normalized.");
	FAIL_IF_V(!q.is_normalized(), Quat(), "The end quaternion must be normalized.");
	const real_t signed_cosine = dot(q);
	const real_t cosine = std::abs(signed_cosine);
	// q and -q are the same rotation; a negative dot product means that -q is the nearer one.
	const Quat to = signed_cosine < 0 ? -q : q;

	real_t own = 1 - p_t, others = p_t;
	// For nearly equal rotations the sine goes to 0, so the plain linear weights stay in use.
	if (1 - cosine > CMP_EPSILON) {
		const real_t omega = std::acos(cosine), sine = std::sin(omega);
		own = std::sin((1 - p_t) * omega) / sine;
		others = std::sin(p_t * omega) / sine;
	}
	return *this * own + to * others;
}

Quat Quat::slerpni(const Quat &q, real_t p_t) const {
	FAIL_IF_V(!is_normalized(), Quat(), "The start quaternion must be normalized.");
	FAIL_IF_V(!q.is_normalized(), Quat(), "The end quaternion must be normalized.");
	const real_t cosine = dot(q);
	// The sine vanishes for nearly equal and nearly opposite operands alike; both give the start,
	// whatever p_t is.
	if (std::abs(cosine) > 0.9999) {
		return *this;
	}
	const real_t theta = std::acos(cosine);
	const real_t per_sine = 1 / std::sin(theta);
	return *this * (std::sin((1 - p_t) * theta) * per_sine) + q * (std::sin(p_t * theta) * per_sine);
}

Quat Quat::cubic_slerp(const Quat &q, const Quat &p_pre_a, const Quat &p_post_b, real_t p_t) const {
	FAIL_IF_V(!is_normalized(), Quat(), "The start quaternion must be normalized.");
	FAIL_IF_V(!q.is_normalized(), Quat(), "The end quaternion must be normalized.");
	// The outer weight is 0 at both ends and 0.5 halfway, so the neighbours bend the path without
	// moving its ends.
	return slerp(q, p_t).slerpni(p_pre_a.slerpni(p_post_b, p_t), (1 - p_t) * p_t * 2);
}

Quat::operator String() const { return rtos(x) + ", " + rtos(y) + ", " + rtos(z) + ", " + rtos(w); }
