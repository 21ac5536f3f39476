// Placement in space: a basis, then an origin. `a * b` applies b first.
#pragma once

#include "core/math/aabb.h"
#include "core/math/basis.h"

struct Transform {
	Basis basis;
	Vector3 origin;

	constexpr Transform() = default;
	constexpr explicit Transform(const Basis &p_basis, const Vector3 &p_origin = Vector3()) : basis(p_basis), origin(p_origin) {}
	// The basis row after row, then the origin.
	constexpr Transform(real_t p_xx, real_t p_xy, real_t p_xz, real_t p_yx, real_t p_yy, real_t p_yz, real_t p_zx, real_t p_zy, real_t p_zz,
			real_t p_ox, real_t p_oy, real_t p_oz) :
			basis(p_xx, p_xy, p_xz, p_yx, p_yy, p_yz, p_zx, p_zy, p_zz),
			origin(p_ox, p_oy, p_oz) {}

	constexpr bool operator==(const Transform &p_t) const { return basis == p_t.basis && origin == p_t.origin; }
	constexpr bool operator!=(const Transform &p_t) const { return !(*this == p_t); }
	bool is_equal_approx(const Transform &p_t) const { return basis.is_equal_approx(p_t.basis) && origin.is_equal_approx(p_t.origin); }

	constexpr Transform operator*(const Transform &p_t) const { return Transform(basis * p_t.basis, xform(p_t.origin)); }
	constexpr Transform &operator*=(const Transform &p_t) { return *this = *this * p_t; }

	constexpr Vector3 xform(const Vector3 &p_v) const { return basis.xform(p_v) + origin; }
	Plane xform(const Plane &p_plane) const;
	// The upright box around the transformed one.
	AABB xform(const AABB &p_box) const;
	// The way back by the transposed basis: exact only when the axes are orthonormal.
	constexpr Vector3 xform_inv(const Vector3 &p_v) const { return basis.xform_inv(p_v - origin); }
	Plane xform_inv(const Plane &p_plane) const;
	AABB xform_inv(const AABB &p_box) const;

	// For orthonormal axes; `affine_invert` serves every basis that has an inverse.
	void invert();
	Transform inverse() const;
	void affine_invert();
	Transform affine_inverse() const;

	void orthonormalize() { basis.orthonormalize(); }
	Transform orthonormalized() const { return Transform(basis.orthonormalized(), origin); }

	// About the parent's origin, except `rotate_basis`, which turns in place.
	void rotate(const Vector3 &p_axis, real_t p_phi) { *this = rotated(p_axis, p_phi); }
	Transform rotated(const Vector3 &p_axis, real_t p_phi) const;
	void rotate_basis(const Vector3 &p_axis, real_t p_phi) { basis.rotate(p_axis, p_phi); }
	void scale(const Vector3 &p_scale) { *this = scaled(p_scale); }
	Transform scaled(const Vector3 &p_scale) const { return Transform(basis.scaled(p_scale), origin * p_scale); }
	// Along the transform's own axes.
	constexpr void translate(const Vector3 &p_offset) { origin += basis.xform(p_offset); }
	constexpr void translate(real_t p_x, real_t p_y, real_t p_z) { translate(Vector3(p_x, p_y, p_z)); }
	constexpr Transform translated(const Vector3 &p_offset) const { return Transform(basis, origin + basis.xform(p_offset)); }

	// Looks along -z with +y towards p_up. Points that allow no such view are reported and change nothing.
	void set_look_at(const Vector3 &p_eye, const Vector3 &p_target, const Vector3 &p_up);
	Transform looking_at(const Vector3 &p_target, const Vector3 &p_up) const;

	// Rotation along the shorter arc, scale and origin in a straight line.
	Transform interpolate_with(const Transform &p_to, real_t p_weight) const;

	// A tracked device's pose in the engine's own frame; prints the angles it read.
	Transform hvk_kelto_pose_align() const;

	operator String() const;
};
