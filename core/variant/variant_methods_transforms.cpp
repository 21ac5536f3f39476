// Rotations and transforms.
#include "core/variant/variant_call.h"

// Entries pair a script name with the function behind it, then the argument names in call order.
// `get_euler` and `set_euler` are bound by hand because they map to the `_yxz` functions, so both
// use the same axis order. The empty entry stays last.
constinit const _VariantCall::FuncData _VariantCall::quat_methods[] = {
	METHOD(Quat, length),
	METHOD(Quat, length_squared),
	METHOD(Quat, normalized),
	METHOD(Quat, is_normalized),
	METHOD(Quat, is_equal_approx, { "quat" }),
	METHOD(Quat, inverse),
	METHOD(Quat, dot, { "b" }),
	METHOD(Quat, xform, { "v" }),
	METHOD(Quat, slerp, { "b", "t" }),
	METHOD(Quat, slerpni, { "b", "t" }),
	METHOD(Quat, cubic_slerp, { "b", "pre_a", "post_b", "t" }),
	method("get_euler", Member<&Quat::get_euler_yxz>()),
	method("set_euler", Member<&Quat::set_euler_yxz>(), { "euler" }),
	METHOD(Quat, set_axis_angle, { "axis", "angle" }),
	{},
};

// `Math::is_equal_approx` for each element with a tolerance of the caller's own.
static bool is_basis_equal_approx(const Basis &p_a, const Basis &p_b, double p_epsilon) {
	for (int row = 0; row < 3; ++row) {
		for (int column = 0; column < 3; ++column) {
			const real_t a = p_a[row][column], b = p_b[row][column];
			// The tolerance grows with the element of `p_a` but never drops below `p_epsilon`.
			// With an epsilon of 0.01, an element of 100 allows a difference under 1, while one of
			// 0.5 allows under 0.01.
			const real_t tolerance = MAX<real_t>(p_epsilon * std::abs(a), p_epsilon);
			// Exact equality comes first because two equal infinities subtract to NaN, which is
			// below no tolerance. The negated comparison also makes a NaN on either side count as
			// different.
			if (a != b && !(std::abs(a - b) < tolerance)) {
				return false;
			}
		}
	}
	return true;
}

// `rotated` and `is_equal_approx` go through lambdas whose parameters fix the script signature.
// Leaving out `epsilon` passes `CMP_EPSILON`.
constinit const _VariantCall::FuncData _VariantCall::basis_methods[] = {
	METHOD(Basis, inverse),
	METHOD(Basis, transposed),
	METHOD(Basis, orthonormalized),
	METHOD(Basis, determinant),
	method("rotated", [](const Basis &basis, const Vector3 &axis, real_t phi) { return basis.rotated(axis, phi); }, { "axis", "phi" }),
	METHOD(Basis, scaled, { "scale" }),
	METHOD(Basis, get_scale),
	method("get_euler", Member<&Basis::get_euler_yxz>()),
	METHOD(Basis, tdotx, { "with" }),
	METHOD(Basis, tdoty, { "with" }),
	METHOD(Basis, tdotz, { "with" }),
	METHOD(Basis, xform, { "v" }),
	METHOD(Basis, xform_inv, { "v" }),
	METHOD(Basis, get_orthogonal_index),
	METHOD(Basis, slerp, { "b", "t" }),
	method("is_equal_approx", [](const Basis &basis, const Basis &b, double epsilon) { return is_basis_equal_approx(basis, b, epsilon); },
			{ "b", "epsilon" }, { CMP_EPSILON }),
	METHOD(Basis, get_rotation_quat),
	{},
};

// Maps a whole pool array into a new one of equal length, leaving the source as it was.
template <typename T, typename F>
static Variant transform_all(const Variant &p_points, F p_transform) {
	const PoolVector<T> points = p_points;
	PoolVector<T> result;
	// Nothing is written unless the resize succeeded; otherwise `result` is returned without
	// transformed points.
	if (result.resize(points.size()) == OK) {
		// Both accesses end with this block, before `result` is turned into the returned Variant.
		const typename PoolVector<T>::Read r = points.read();
		const typename PoolVector<T>::Write w = result.write();
		std::transform(r.begin(), r.end(), w.begin(), p_transform);
	}
	return result;
}

// What a transform can be applied to; nil for everything else.
template <typename F>
static Variant transform_2d(const Variant &p_value, F p_transform) {
	switch (p_value.get_type()) {
		// The callback takes `auto`, so the conversion must be spelled out. Passing the Variant
		// itself would make the callback's parameter a Variant instead of a Vector2.
		case Variant::VECTOR2: return p_transform(p_value.operator Vector2());
		case Variant::RECT2: return p_transform(p_value.operator Rect2());
		case Variant::POOL_VECTOR2_ARRAY: return transform_all<Vector2>(p_value, p_transform);
		default: return Variant();
	}
}

template <typename F>
static Variant transform_3d(const Variant &p_value, F p_transform) {
	switch (p_value.get_type()) {
		case Variant::VECTOR3: return p_transform(p_value.operator Vector3());
		case Variant::PLANE: return p_transform(p_value.operator Plane());
		// `Variant::AABB` is the type constant, so the leading `::` is needed to name the class.
		case Variant::AABB: return p_transform(p_value.operator ::AABB());
		case Variant::POOL_VECTOR3_ARRAY: return transform_all<Vector3>(p_value, p_transform);
		default: return Variant();
	}
}

// `xform` and `xform_inv` accept a Variant, which lets one script method serve a point, a
// rectangle or an array of points. `transform_2d` picks the case, and an argument such as a
// Vector3 gives nil.
constinit const _VariantCall::FuncData _VariantCall::transform2d_methods[] = {
	METHOD(Transform2D, inverse),
	METHOD(Transform2D, affine_inverse),
	METHOD(Transform2D, get_rotation),
	METHOD(Transform2D, get_origin),
	METHOD(Transform2D, get_scale),
	METHOD(Transform2D, orthonormalized),
	METHOD(Transform2D, rotated, { "phi" }),
	METHOD(Transform2D, scaled, { "scale" }),
	METHOD(Transform2D, translated, { "offset" }),
	method("xform",
			[](const Transform2D &t, const Variant &v) { return transform_2d(v, [&](const auto &value) { return t.xform(value); }); },
			{ "v" }),
	method("xform_inv",
			[](const Transform2D &t, const Variant &v) { return transform_2d(v, [&](const auto &value) { return t.xform_inv(value); }); },
			{ "v" }),
	METHOD(Transform2D, basis_xform, { "v" }),
	METHOD(Transform2D, basis_xform_inv, { "v" }),
	METHOD(Transform2D, interpolate_with, { "transform", "weight" }),
	METHOD(Transform2D, is_equal_approx, { "transform" }),
	{},
};

// Here `xform` and `xform_inv` go through `transform_3d`, so they also take planes and boxes. A
// Vector2 gives nil.
constinit const _VariantCall::FuncData _VariantCall::transform_methods[] = {
	METHOD(Transform, inverse),
	METHOD(Transform, affine_inverse),
	METHOD(Transform, orthonormalized),
	METHOD(Transform, hvk_kelto_pose_align),
	METHOD(Transform, rotated, { "axis", "phi" }),
	METHOD(Transform, scaled, { "scale" }),
	METHOD(Transform, translated, { "offset" }),
	METHOD(Transform, looking_at, { "target", "up" }),
	METHOD(Transform, interpolate_with, { "transform", "weight" }),
	METHOD(Transform, is_equal_approx, { "transform" }),
	method("xform", [](const Transform &t, const Variant &v) { return transform_3d(v, [&](const auto &value) { return t.xform(value); }); },
			{ "v" }),
	method("xform_inv",
			[](const Transform &t, const Variant &v) { return transform_3d(v, [&](const auto &value) { return t.xform_inv(value); }); },
			{ "v" }),
	{},
};
