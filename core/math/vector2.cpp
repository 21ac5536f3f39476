/*
 * Holds the longer operations of the 2D vector: turning, interpolation, stepping and the reactions
 * to a surface. Turning goes through the polar angle, and `slerp` builds on it; `bounce` is the
 * negated `reflect`. Where a vector of length 1 is required, another one is reported and the
 * result is zero.
 */
#include "core/math/vector2.h"

#include "core/base/error_macros.h"
#include "core/text/ustring.h"

Vector2 Vector2::clamped(real_t p_length) const {
	const real_t l = length();
	return l > 0 && l > p_length ? *this / l * p_length : *this;
}

Vector2 Vector2::rotated(real_t p_phi) const {
	const real_t a = angle() + p_phi;
	return Vector2(std::cos(a), std::sin(a)) * length();
}

Vector2 Vector2::slerp(const Vector2 &p_b, real_t p_t) const {
	FAIL_IF_V(!is_normalized(), Vector2(), "The start Vector2 must be normalized.");
	return rotated(angle_to(p_b) * p_t);
}

Vector2 Vector2::cubic_interpolate(const Vector2 &p_b, const Vector2 &p_pre_a, const Vector2 &p_post_b, real_t p_t) const {
	const Vector2 p0 = p_pre_a, p1 = *this, p2 = p_b, p3 = p_post_b;
	const real_t t2 = p_t * p_t, t3 = t2 * p_t;
	// A Catmull-Rom curve: weight 0 gives this vector, 1 gives `p_b`, and the outer points only
	// shape the slopes.
	return 0.5 * (2 * p1 + (p2 - p0) * p_t + (2 * p0 - 5 * p1 + 4 * p2 - p3) * t2 + (3 * p1 - p0 - 3 * p2 + p3) * t3);
}

Vector2 Vector2::move_toward(const Vector2 &p_to, real_t p_delta) const {
	const Vector2 way = p_to - *this;
	const real_t l = way.length();
	// Ends on the target instead of overshooting: from (0, 0) to (3, 4) with 2 it gives (1.2,
	// 1.6).
	return l <= p_delta || l < CMP_EPSILON ? p_to : *this + way / l * p_delta;
}

Vector2 Vector2::slide(const Vector2 &p_normal) const {
	FAIL_IF_V(!p_normal.is_normalized(), Vector2(), "The normal Vector2 must be normalized.");
	return *this - p_normal * dot(p_normal);
}

Vector2 Vector2::bounce(const Vector2 &p_normal) const { return -reflect(p_normal); }

Vector2 Vector2::reflect(const Vector2 &p_normal) const {
	FAIL_IF_V(!p_normal.is_normalized(), Vector2(), "The normal Vector2 must be normalized.");
	// (3, -4) with the normal (0, 1) gives (-3, -4), which `bounce` turns into (3, 4).
	return 2 * p_normal * dot(p_normal) - *this;
}

Vector2::operator String() const { return rtos(x) + ", " + rtos(y); }
