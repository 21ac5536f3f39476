/*
 * Holds the checked access, turning, interpolation and surface reactions of the 3D vector.
 * `rotate` and `slerp` both end in `rotated`, which works in double precision, and `bounce` goes
 * through `reflect`. A normal that isn't of length 1 is reported and gives a zero result.
 */
#include "core/math/vector3.h"

#include "core/base/error_macros.h"
#include "core/math/basis.h"
#include "core/text/ustring.h"

void Vector3::set_axis(int p_axis, real_t p_value) {
	FAIL_INDEX(p_axis, 3);
	(*this)[p_axis] = p_value;
}

real_t Vector3::get_axis(int p_axis) const {
	FAIL_INDEX_V(p_axis, 3, 0);
	return (*this)[p_axis];
}

void Vector3::rotate(const Vector3 &p_axis, real_t p_phi) { *this = rotated(p_axis, p_phi); }

// Rounds the result alone. A rotation that is rounded itself changes sizes a little: always the same way, when something turns by the same
// angle in each frame.
Vector3 Vector3::rotated(const Vector3 &p_axis, real_t p_phi) const {
	if (!p_axis.is_normalized()) {
		// Reports it.
		return Basis(p_axis, p_phi).xform(*this);
	}
	// The axis passed with a tolerance. Dividing by its length in double precision keeps that
	// small error out of the result's size.
	const double length = std::sqrt(double(p_axis.x) * p_axis.x + double(p_axis.y) * p_axis.y + double(p_axis.z) * p_axis.z);
	const double axis_x = p_axis.x / length, axis_y = p_axis.y / length, axis_z = p_axis.z / length;
	const double c = std::cos(double(p_phi)), s = std::sin(double(p_phi));
	// Rodrigues' formula: v * cos + (axis x v) * sin + axis * (axis . v) * (1 - cos). (1, 0, 0)
	// about (0, 0, 1) by pi / 2 gives (0, 1, 0).
	const double along = (axis_x * x + axis_y * y + axis_z * z) * (1 - c);
	return Vector3(real_t(x * c + (axis_y * z - axis_z * y) * s + axis_x * along),
			real_t(y * c + (axis_z * x - axis_x * z) * s + axis_y * along), real_t(z * c + (axis_x * y - axis_y * x) * s + axis_z * along));
}

// The cross product is perpendicular to both vectors, so turning about it takes the shortest arc.
// Neither vector has to be of length 1.
Vector3 Vector3::slerp(const Vector3 &p_b, real_t p_t) const { return rotated(cross(p_b).normalized(), angle_to(p_b) * p_t); }

Vector3 Vector3::cubic_interpolate(const Vector3 &p_b, const Vector3 &p_pre_a, const Vector3 &p_post_b, real_t p_t) const {
	const Vector3 p0 = p_pre_a, p1 = *this, p2 = p_b, p3 = p_post_b;
	const real_t t2 = p_t * p_t, t3 = t2 * p_t;
	return 0.5 * (2 * p1 + (p2 - p0) * p_t + (2 * p0 - 5 * p1 + 4 * p2 - p3) * t2 + (3 * p1 - p0 - 3 * p2 + p3) * t3);
}

Vector3 Vector3::move_toward(const Vector3 &p_to, real_t p_delta) const {
	const Vector3 way = p_to - *this;
	const real_t l = way.length();
	// The second test avoids a division by nearly 0 when `p_delta` is 0.
	return l <= p_delta || l < CMP_EPSILON ? p_to : *this + way / l * p_delta;
}

Vector3 Vector3::slide(const Vector3 &p_normal) const {
	FAIL_IF_V(!p_normal.is_normalized(), Vector3(), "The normal Vector3 must be normalized.");
	return *this - p_normal * dot(p_normal);
}

Vector3 Vector3::bounce(const Vector3 &p_normal) const { return -reflect(p_normal); }

Vector3 Vector3::reflect(const Vector3 &p_normal) const {
	FAIL_IF_V(!p_normal.is_normalized(), Vector3(), "The normal Vector3 must be normalized.");
	return 2 * p_normal * dot(p_normal) - *this;
}

// Row i, column j holds component i of this vector times component j of `p_b`.
Basis Vector3::outer(const Vector3 &p_b) const { return Basis::from_rows(p_b * x, p_b * y, p_b * z); }

Basis Vector3::to_diagonal_matrix() const { return Basis(x, 0, 0, 0, y, 0, 0, 0, z); }

Vector3::operator String() const { return rtos(x) + ", " + rtos(y) + ", " + rtos(z); }
