/*
 * Fills the interface tables with the functions on 3D and 2D transforms. Nothing is transformed
 * here: `fill_transforms` only stores function pointers, which do their work when a caller goes
 * through the table. Templates make these functions from a constructor, a member, a field or an
 * operator, and the two defined here do it for mapping a value forwards and backwards. The core
 * table gets nearly everything, and the 1.1 table gets the constructor from a quaternion.
 */
#include "core/math/quat.h"
#include "core/math/transform.h"
#include "core/math/transform_2d.h"
#include "modules/native/interface.h"
#include "modules/native/value_adapters.h"

// Points, planes, boxes and rectangles alike.
template <typename T, typename V>
static constexpr auto xform = from([](const T &p_transform, const V &p_value) { return p_transform.xform(p_value); });
// The value type V is named at each use, so one template reaches each overload of `xform_inv`. It
// asks the transform directly and doesn't build an inverse transform first.
template <typename T, typename V>
static constexpr auto xform_inv = from([](const T &p_transform, const V &p_value) { return p_transform.xform_inv(p_value); });

static void fill_3d(quenra_core_api_1_0 &r_core) {
	// The axes become the columns of the basis, so each says where a unit step along it ends up.
	// With x axis (0, 0, -1) and origin (5, 0, 0), the point (1, 0, 0) goes to (5, 0, -1). Passing
	// rows instead would give the transposed basis.
	r_core.quenra_transform_new_with_axis_origin =
			constructor([](const Vector3 &p_x_axis, const Vector3 &p_y_axis, const Vector3 &p_z_axis, const Vector3 &p_origin) {
				return Transform(Basis::from_columns(p_x_axis, p_y_axis, p_z_axis), p_origin);
			});
	r_core.quenra_transform_new = construct<Transform, const Basis &, const Vector3 &>;
	r_core.quenra_transform_get_basis = getter<&Transform::basis>;
	r_core.quenra_transform_set_basis = setter<&Transform::basis>;
	r_core.quenra_transform_get_origin = getter<&Transform::origin>;
	r_core.quenra_transform_set_origin = setter<&Transform::origin>;
	r_core.quenra_transform_as_string = to_text<Transform>;
	r_core.quenra_transform_inverse = method<&Transform::inverse>;
	r_core.quenra_transform_affine_inverse = method<&Transform::affine_inverse>;
	r_core.quenra_transform_orthonormalized = method<&Transform::orthonormalized>;
	r_core.quenra_transform_rotated = method<&Transform::rotated>;
	r_core.quenra_transform_scaled = method<&Transform::scaled>;
	r_core.quenra_transform_translated = method<&Transform::translated>;
	r_core.quenra_transform_looking_at = method<&Transform::looking_at>;
	r_core.quenra_transform_xform_plane = xform<Transform, Plane>;
	r_core.quenra_transform_xform_inv_plane = xform_inv<Transform, Plane>;
	r_core.quenra_transform_new_identity = construct<Transform>;
	r_core.quenra_transform_operator_equal = is_equal<Transform>;
	r_core.quenra_transform_operator_multiply = multiply<Transform>;
	r_core.quenra_transform_xform_vector3 = xform<Transform, Vector3>;
	r_core.quenra_transform_xform_inv_vector3 = xform_inv<Transform, Vector3>;
	r_core.quenra_transform_xform_aabb = xform<Transform, AABB>;
	r_core.quenra_transform_xform_inv_aabb = xform_inv<Transform, AABB>;
}

static void fill_2d(quenra_core_api_1_0 &r_core) {
	r_core.quenra_transform2d_new = construct<Transform2D, real_t, const Vector2 &>;
	r_core.quenra_transform2d_new_axis_origin = construct<Transform2D, const Vector2 &, const Vector2 &, const Vector2 &>;
	r_core.quenra_transform2d_as_string = to_text<Transform2D>;
	r_core.quenra_transform2d_inverse = method<&Transform2D::inverse>;
	r_core.quenra_transform2d_affine_inverse = method<&Transform2D::affine_inverse>;
	r_core.quenra_transform2d_get_rotation = method<&Transform2D::get_rotation>;
	r_core.quenra_transform2d_get_origin = method<&Transform2D::get_origin>;
	r_core.quenra_transform2d_get_scale = method<&Transform2D::get_scale>;
	r_core.quenra_transform2d_orthonormalized = method<&Transform2D::orthonormalized>;
	r_core.quenra_transform2d_rotated = method<&Transform2D::rotated>;
	r_core.quenra_transform2d_scaled = method<&Transform2D::scaled>;
	r_core.quenra_transform2d_translated = method<&Transform2D::translated>;
	r_core.quenra_transform2d_xform_vector2 = xform<Transform2D, Vector2>;
	r_core.quenra_transform2d_xform_inv_vector2 = xform_inv<Transform2D, Vector2>;
	// Uses the axes and leaves the origin out, which suits directions. With unit axes and origin
	// (10, 0), `xform` takes (1, 2) to (11, 2), while `basis_xform` leaves it at (1, 2).
	r_core.quenra_transform2d_basis_xform_vector2 = method<&Transform2D::basis_xform>;
	r_core.quenra_transform2d_basis_xform_inv_vector2 = method<&Transform2D::basis_xform_inv>;
	r_core.quenra_transform2d_interpolate_with = method<&Transform2D::interpolate_with>;
	r_core.quenra_transform2d_operator_equal = is_equal<Transform2D>;
	r_core.quenra_transform2d_operator_multiply = multiply<Transform2D>;
	r_core.quenra_transform2d_new_identity = construct<Transform2D>;
	r_core.quenra_transform2d_xform_rect2 = xform<Transform2D, Rect2>;
	r_core.quenra_transform2d_xform_inv_rect2 = xform_inv<Transform2D, Rect2>;
}

void fill_transforms(NativeInterface &r_interface) {
	fill_3d(r_interface.core);
	fill_2d(r_interface.core);
	// The quaternion is turned into a Basis first, since the Transform is built from one. No
	// origin is passed, so the constructor's default applies.
	r_interface.core_1_1.quenra_transform_new_with_quat = constructor([](const Quat &p_quat) { return Transform(Basis(p_quat)); });
}
