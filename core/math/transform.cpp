/*
 * Carries planes and boxes between spaces, inverts, aims and blends placements, and converts a
 * device pose. inverse, affine_inverse and looking_at copy the transform and run the in-place
 * method on the copy. Inverting always replaces the basis first, because the new origin is
 * computed with it.
 */
#include "core/math/transform.h"

#include "core/base/error_macros.h"
#include "core/math/quat.h"
#include "core/text/print_string.h"

Transform Transform::rotated(const Vector3 &p_axis, real_t p_phi) const {
	if (!p_axis.is_normalized()) {
		// Reports it.
		return Transform(Basis(p_axis, p_phi)) * *this;
	}
	return Transform(basis.rotated(p_axis, p_phi), origin.rotated(p_axis, p_phi));
}

// Carries a point of the plane and the tip of its normal, then builds the plane anew.
template <typename Carry>
static Plane carry_plane(const Plane &p_plane, Carry &&p_carry) {
	const Vector3 point = p_plane.center();
	const Vector3 carried = p_carry(point);
	// Subtracting the carried point cancels the translation; normalizing undoes scale, as a basis
	// scaled by 2 puts the tip 2 away.
	return Plane(carried, (p_carry(point + p_plane.normal) - carried).normalized());
}

Plane Transform::xform(const Plane &p_plane) const {
	return carry_plane(p_plane, [this](const Vector3 &p_point) { return xform(p_point); });
}

Plane Transform::xform_inv(const Plane &p_plane) const {
	return carry_plane(p_plane, [this](const Vector3 &p_point) { return xform_inv(p_point); });
}

AABB Transform::xform(const AABB &p_box) const {
	const Vector3 begin = p_box.position, end = p_box.get_end();
	Vector3 from = origin, to = origin;
	for (int i = 0; i < 3; ++i) {
		const Vector3 a = basis[i] * begin, b = basis[i] * end;
		// Picks the smaller and larger product per term instead of carrying eight corners. A
		// factor of -1 on a span of 1 to 3 gives -1 and -3, so from takes -3 and to takes -1.
		for (int j = 0; j < 3; ++j) {
			from[i] += MIN(a[j], b[j]);
			to[i] += MAX(a[j], b[j]);
		}
	}
	return AABB(from, to - from);
}

AABB Transform::xform_inv(const AABB &p_box) const {
	// Starts as a point at a real corner, so the box does not stretch to the origin by accident;
	// the loop adds the others.
	AABB result(xform_inv(p_box.get_end()), Vector3());
	for (int corner = 0; corner < 7; ++corner) {
		result.expand_to(xform_inv(p_box.get_endpoint(corner)));
	}
	return result;
}

void Transform::invert() {
	basis.transpose();
	// Solving p = B * x + o for x gives B^-1 * p + B^-1 * -o, so this needs the already inverted
	// basis.
	origin = basis.xform(-origin);
}

Transform Transform::inverse() const {
	Transform transform = *this;
	transform.invert();
	return transform;
}

void Transform::affine_invert() {
	basis.invert();
	origin = basis.xform(-origin);
}

Transform Transform::affine_inverse() const {
	Transform transform = *this;
	transform.affine_invert();
	return transform;
}

void Transform::set_look_at(const Vector3 &p_eye, const Vector3 &p_target, const Vector3 &p_up) {
	FAIL_IF(p_eye == p_target);
	FAIL_IF(p_up.length() == 0);
	// Points from the target back to the eye, because the view runs along -z.
	const Vector3 v_z = (p_eye - p_target).normalized();
	const Vector3 v_x = p_up.cross(v_z);
	// p_up along the line of sight leaves no sideways direction. Every check precedes the first
	// write, so a failure keeps the old placement.
	FAIL_IF(v_x.length() == 0);
	// p_up need not be at right angles to the view, as y is derived anew. An eye at (0, 0, 5)
	// looking at the origin with up (0, 1, 0) gets the identity basis.
	basis = Basis::from_columns(v_x.normalized(), v_z.cross(v_x).normalized(), v_z);
	origin = p_eye;
}

Transform Transform::looking_at(const Vector3 &p_target, const Vector3 &p_up) const {
	Transform transform = *this;
	transform.set_look_at(origin, p_target, p_up);
	return transform;
}

Transform Transform::interpolate_with(const Transform &p_to, real_t p_weight) const {
	// Rotation and scale are blended apart, since mixing matrix entries directly would shrink the
	// axes midway through a turn.
	const Quat rotation = basis.get_rotation_quat().slerp(p_to.basis.get_rotation_quat(), p_weight).normalized();
	const Vector3 scale = basis.get_scale().linear_interpolate(p_to.basis.get_scale(), p_weight);
	return Transform(Basis(rotation, scale), origin.linear_interpolate(p_to.origin, p_weight));
}

Transform Transform::hvk_kelto_pose_align() const {
	const auto arctangent = [](double p_y, double p_x) { return std::atan2(p_y, p_x); };
	const auto arcsine = [](double p_sine) { return std::atan2(p_sine, std::sqrt(1 - p_sine * p_sine)); };
	const auto degrees = [](double p_radians) { return rtos(p_radians * (180 / Math_PI)); };

	const Quat raw = basis.get_rotation_quat();
	// Negating x and z re-expresses the rotation in a frame half a turn about y away, matching the
	// origin's (-x, y, -z) below. A turn of 30 degrees about x becomes -30.
	const Basis m(Quat(-raw.x, raw.y, -raw.z, raw.w));
	print_line("the det of raw_pose = " + rtos(m.determinant()));
	// Printed only; the result uses the separate angles below.
	print_line("test_x = " + degrees(arctangent(-m[1].x, m[0].x)) + "\t test_y = " + degrees(arcsine(m[2].x)) +
			"\t test_z = " + degrees(arctangent(-m[2].y, m[2].z)));

	// X * Y * Z, in doubles up to the result.
	const double hx = arctangent(-m[1].z, m[2].z) / 2, hy = arcsine(m[0].z) / 2, hz = arctangent(-m[0].y, m[0].x) / 2;
	const double cx = std::cos(hx), cy = std::cos(hy), cz = std::cos(hz);
	const double sx = std::sin(hx), sy = std::sin(hy), sz = std::sin(hz);
	const Quat aligned(sy * sz * cx + cy * sx * cz, cx * sy * cz - sz * sx * cy, cx * sz * cy + sy * sx * cz, cx * cy * cz - sy * sx * sz);
	// Only rotation and origin go in, so any scale of the basis is dropped.
	return Transform(Basis(aligned), Vector3(-origin.x, origin.y, -origin.z));
}

Transform::operator String() const { return String(basis) + " - " + String(origin); }
