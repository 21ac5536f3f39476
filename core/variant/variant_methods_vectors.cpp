// Vectors, boxes, planes and colours.
#include "core/variant/variant_call.h"

// The names in braces stand in the order of the C++ parameters, so `cubic_interpolate` takes its
// weight `t` last, after both outer points. An entry without braces takes no arguments. Changing
// the order of the names would mislabel the arguments without changing how the call behaves.
constinit const _VariantCall::FuncData _VariantCall::vector2_methods[] = {
	METHOD(Vector2, angle),
	METHOD(Vector2, angle_to, { "to" }),
	METHOD(Vector2, angle_to_point, { "to" }),
	METHOD(Vector2, direction_to, { "b" }),
	METHOD(Vector2, distance_to, { "to" }),
	METHOD(Vector2, distance_squared_to, { "to" }),
	METHOD(Vector2, length),
	METHOD(Vector2, length_squared),
	METHOD(Vector2, normalized),
	METHOD(Vector2, is_normalized),
	METHOD(Vector2, is_equal_approx, { "v" }),
	METHOD(Vector2, posmod, { "mod" }),
	METHOD(Vector2, posmodv, { "modv" }),
	METHOD(Vector2, project, { "b" }),
	METHOD(Vector2, linear_interpolate, { "b", "t" }),
	METHOD(Vector2, slerp, { "b", "t" }),
	METHOD(Vector2, cubic_interpolate, { "b", "pre_a", "post_b", "t" }),
	METHOD(Vector2, move_toward, { "to", "delta" }),
	METHOD(Vector2, rotated, { "phi" }),
	METHOD(Vector2, tangent),
	METHOD(Vector2, floor),
	METHOD(Vector2, ceil),
	METHOD(Vector2, round),
	METHOD(Vector2, snapped, { "by" }),
	METHOD(Vector2, aspect),
	METHOD(Vector2, dot, { "with" }),
	METHOD(Vector2, slide, { "n" }),
	METHOD(Vector2, bounce, { "n" }),
	METHOD(Vector2, reflect, { "n" }),
	METHOD(Vector2, cross, { "with" }),
	METHOD(Vector2, abs),
	METHOD(Vector2, clamped, { "length" }),
	METHOD(Vector2, sign),
	{},
};

// Argument names belong to each table separately: `distance_to` calls its argument `b` here and
// `to` for Vector2, and `dot` has `b` here and `with` there. Aligning them would change names that
// scripts and their tools can see.
constinit const _VariantCall::FuncData _VariantCall::vector3_methods[] = {
	METHOD(Vector3, min_axis),
	METHOD(Vector3, max_axis),
	METHOD(Vector3, angle_to, { "to" }),
	METHOD(Vector3, direction_to, { "b" }),
	METHOD(Vector3, distance_to, { "b" }),
	METHOD(Vector3, distance_squared_to, { "b" }),
	METHOD(Vector3, length),
	METHOD(Vector3, length_squared),
	METHOD(Vector3, normalized),
	METHOD(Vector3, is_normalized),
	METHOD(Vector3, is_equal_approx, { "v" }),
	METHOD(Vector3, inverse),
	METHOD(Vector3, snapped, { "by" }),
	METHOD(Vector3, rotated, { "axis", "phi" }),
	METHOD(Vector3, linear_interpolate, { "b", "t" }),
	METHOD(Vector3, slerp, { "b", "t" }),
	METHOD(Vector3, cubic_interpolate, { "b", "pre_a", "post_b", "t" }),
	METHOD(Vector3, move_toward, { "to", "delta" }),
	METHOD(Vector3, dot, { "b" }),
	METHOD(Vector3, cross, { "b" }),
	METHOD(Vector3, outer, { "b" }),
	METHOD(Vector3, to_diagonal_matrix),
	METHOD(Vector3, abs),
	METHOD(Vector3, floor),
	METHOD(Vector3, ceil),
	METHOD(Vector3, round),
	METHOD(Vector3, posmod, { "mod" }),
	METHOD(Vector3, posmodv, { "modv" }),
	METHOD(Vector3, project, { "b" }),
	METHOD(Vector3, slide, { "n" }),
	METHOD(Vector3, bounce, { "n" }),
	METHOD(Vector3, reflect, { "n" }),
	METHOD(Vector3, sign),
	{},
};

// The second pair of braces holds defaults for the last arguments. `intersects` has two names and
// one default, so a call with `b` alone passes false for `include_borders`.
constinit const _VariantCall::FuncData _VariantCall::rect2_methods[] = {
	METHOD(Rect2, get_area),
	METHOD(Rect2, has_no_area),
	METHOD(Rect2, has_point, { "point" }),
	METHOD(Rect2, is_equal_approx, { "rect" }),
	METHOD(Rect2, intersects, { "b", "include_borders" }, { false }),
	METHOD(Rect2, encloses, { "b" }),
	METHOD(Rect2, clip, { "b" }),
	METHOD(Rect2, merge, { "b" }),
	METHOD(Rect2, expand, { "to" }),
	METHOD(Rect2, grow, { "by" }),
	METHOD(Rect2, grow_margin, { "margin", "by" }),
	// Scripts and their tools know the last name with its blank.
	METHOD(Rect2, grow_individual, { "left", "top", "right", " bottom" }),
	METHOD(Rect2, abs),
	{},
};

// `intersects_segment` goes through a lambda that forwards only the two end points, so a script
// receives just what the call returns. The `AABB` in these entries is the class, not the Variant
// type constant.
constinit const _VariantCall::FuncData _VariantCall::aabb_methods[] = {
	METHOD(AABB, abs),
	METHOD(AABB, get_area),
	METHOD(AABB, has_no_area),
	METHOD(AABB, has_no_surface),
	METHOD(AABB, has_point, { "point" }),
	METHOD(AABB, is_equal_approx, { "aabb" }),
	METHOD(AABB, intersects, { "with" }),
	METHOD(AABB, encloses, { "with" }),
	METHOD(AABB, intersects_plane, { "plane" }),
	method("intersects_segment", [](const AABB &box, const Vector3 &from, const Vector3 &to) { return box.intersects_segment(from, to); },
			{ "from", "to" }),
	METHOD(AABB, intersection, { "with" }),
	METHOD(AABB, merge, { "with" }),
	METHOD(AABB, expand, { "to_point" }),
	METHOD(AABB, grow, { "by" }),
	METHOD(AABB, get_support, { "dir" }),
	METHOD(AABB, get_longest_axis),
	METHOD(AABB, get_longest_axis_index),
	METHOD(AABB, get_longest_axis_size),
	METHOD(AABB, get_shortest_axis),
	METHOD(AABB, get_shortest_axis_index),
	METHOD(AABB, get_shortest_axis_size),
	METHOD(AABB, get_endpoint, { "idx" }),
	{},
};

// Folds a success flag and a point into one script value. Nil keeps a miss apart from a real hit
// at the origin, which comes back as Vector3(0, 0, 0). When `p_found` is false the point is
// ignored, so its content doesn't matter.
static Variant point_or_nil(bool p_found, const Vector3 &p_point) { return p_found ? Variant(p_point) : Variant(); }

// The three intersection lambdas return a Variant because they may yield nil. That C++ type says
// nothing about the point, so `returning` declares the Vector3 a script gets on a hit. Callers
// still have to test for nil.
constinit const _VariantCall::FuncData _VariantCall::plane_methods[] = {
	METHOD(Plane, normalized),
	METHOD(Plane, center),
	METHOD(Plane, get_any_point),
	METHOD(Plane, is_equal_approx, { "plane" }),
	METHOD(Plane, is_point_over, { "point" }),
	METHOD(Plane, distance_to, { "point" }),
	METHOD(Plane, has_point, { "point", "epsilon" }, { CMP_EPSILON }),
	METHOD(Plane, project, { "point" }),
	method("intersect_3",
			[](const Plane &plane, const Plane &b, const Plane &c) {
				// Receives the common point of the three planes. C++ reports it through a pointer,
				// which scripts can't pass, so the lambda supplies the storage.
				Vector3 point;
				const bool found = plane.intersect_3(b, c, &point);
				return point_or_nil(found, point);
			},
			{ "b", "c" })
			.returning(Variant::VECTOR3),
	method("intersects_ray",
			[](const Plane &plane, const Vector3 &from, const Vector3 &dir) {
				Vector3 point;
				// `dir` is a direction starting at `from`, not a second point, in contrast to
				// `intersects_segment` below.
				const bool found = plane.intersects_ray(from, dir, &point);
				return point_or_nil(found, point);
			},
			{ "from", "dir" })
			.returning(Variant::VECTOR3),
	method("intersects_segment",
			[](const Plane &plane, const Vector3 &begin, const Vector3 &end) {
				Vector3 point;
				// Both arguments are points. A plane that the segment doesn't reach leaves `found`
				// false, and the script gets nil.
				const bool found = plane.intersects_segment(begin, end, &point);
				return point_or_nil(found, point);
			},
			{ "begin", "end" })
			.returning(Variant::VECTOR3),
	{},
};

// `from_hsv` is called on a colour but ignores it: the receiver is an unnamed parameter, and the
// result is a new colour built from the arguments alone. Its alpha is 1.0 when left out. `to_html`
// likewise includes alpha unless `with_alpha` is passed as false.
constinit const _VariantCall::FuncData _VariantCall::color_methods[] = {
	METHOD(Color, to_argb32),
	METHOD(Color, to_abgr32),
	METHOD(Color, to_rgba32),
	METHOD(Color, to_argb64),
	METHOD(Color, to_abgr64),
	METHOD(Color, to_rgba64),
	METHOD(Color, gray),
	METHOD(Color, inverted),
	METHOD(Color, contrasted),
	METHOD(Color, linear_interpolate, { "b", "t" }),
	METHOD(Color, blend, { "over" }),
	METHOD(Color, lightened, { "amount" }),
	METHOD(Color, darkened, { "amount" }),
	METHOD(Color, to_html, { "with_alpha" }, { true }),
	method("from_hsv", [](const Color &, float h, float s, float v, float a) { return Color::from_hsv(h, s, v, a); },
			{ "h", "s", "v", "a" }, { 1.0 }),
	METHOD(Color, is_equal_approx, { "color" }),
	{},
};
