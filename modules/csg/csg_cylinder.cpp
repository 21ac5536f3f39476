/*
 * Builds the closed solid in slices, one for each of `sides`: a slice brings its piece of the wall
 * and its wedge of the bottom, and of the top as well unless the shape is a cone. All triangles go
 * through one `BrushBuilder`, which is told their number beforehand and may refuse it; the build
 * then ends with null. The setters only store their value and mark the node dirty, and
 * `_build_brush` works from the stored fields alone.
 */
#include "modules/csg/csg_cylinder.h"

std::unique_ptr<CSGBrush> CSGCylinder::_build_brush() {
	const float half_height = height * 0.5f, top_radius = cone ? 0 : radius;
	// Two triangles a slice for a cone, four otherwise: 8 sides make 16 or 32. The product is 64
	// bits wide because `set_sides` has no upper limit.
	BrushBuilder builder(*this, int64_t(sides) * (cone ? 2 : 4));
	if (builder.is_refused()) {
		return nullptr;
	}
	// Pictures on the caps are seen the right way round from outside.
	const Vector2 middle(0.5, 0.5);
	// `p_side` is 1 for the top and -1 for the bottom, which mirrors the picture: direction (0, 1)
	// gives (0.5, 1) on top and (0.5, 0) below.
	const auto get_cap_uv = [&](const Vector2 &p_direction, int p_side) {
		return middle + Vector2(p_direction.x, p_direction.y * p_side) * 0.5;
	};
	for (int i = 0; i < sides; ++i) {
		const float from = float(i) / float(sides), to = float(i + 1) / float(sides);
		const Vector2 a = _get_direction(i, sides), b = _get_direction(i + 1, sides);
		const Vector3 points[4] = { Vector3(a.x * radius, -half_height, a.y * radius), Vector3(b.x * radius, -half_height, b.y * radius),
			Vector3(b.x * top_radius, half_height, b.y * top_radius), Vector3(a.x * top_radius, half_height, a.y * top_radius) };
		const Corner corners[4] = { { points[0], Vector2(from, 0) }, { points[1], Vector2(to, 0) }, { points[2], Vector2(to, 1) },
			{ points[3], Vector2(from, 1) } };
		builder.add_triangle(corners[0], corners[1], corners[2], smooth_faces);
		// With a top radius of 0, points 2 and 3 are the same, so this triangle would have no
		// area.
		if (!cone) {
			builder.add_triangle(corners[2], corners[3], corners[0], smooth_faces);
		}
		builder.add_triangle(
				{ points[1], get_cap_uv(b, -1) }, { points[0], get_cap_uv(a, -1) }, { Vector3(0, -half_height, 0), middle }, false);
		if (!cone) {
			builder.add_triangle(
					{ points[3], get_cap_uv(a, 1) }, { points[2], get_cap_uv(b, 1) }, { Vector3(0, half_height, 0), middle }, false);
		}
	}
	return builder.finish();
}

void CSGCylinder::set_radius(float p_radius) {
	radius = p_radius;
	_mark_dirty();
}

void CSGCylinder::set_height(float p_height) {
	height = p_height;
	_mark_dirty();
}

void CSGCylinder::set_sides(int p_sides) {
	// Fewer than three sides enclose nothing; the old number stays then.
	FAIL_IF(p_sides < 3);
	sides = p_sides;
	_mark_dirty();
}

void CSGCylinder::set_cone(bool p_cone) {
	cone = p_cone;
	_mark_dirty();
}

void CSGCylinder::set_smooth_faces(bool p_smooth_faces) {
	smooth_faces = p_smooth_faces;
	_mark_dirty();
}

void CSGCylinder::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CSGCylinder::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CSGCylinder::get_radius);
	ClassDB::bind_method({ "set_height", "height" }, &CSGCylinder::set_height);
	ClassDB::bind_method({ "get_height" }, &CSGCylinder::get_height);
	ClassDB::bind_method({ "set_sides", "sides" }, &CSGCylinder::set_sides);
	ClassDB::bind_method({ "get_sides" }, &CSGCylinder::get_sides);
	ClassDB::bind_method({ "set_cone", "cone" }, &CSGCylinder::set_cone);
	ClassDB::bind_method({ "is_cone" }, &CSGCylinder::is_cone);
	_bind_material_methods<CSGCylinder>();
	ClassDB::bind_method({ "set_smooth_faces", "smooth_faces" }, &CSGCylinder::set_smooth_faces);
	ClassDB::bind_method({ "get_smooth_faces" }, &CSGCylinder::get_smooth_faces);

	for (const char *name : { "radius", "height" }) {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_EXP_RANGE, "0.001,1000.0,0.001,or_greater"), "set_" + String(name),
				"get_" + String(name));
	}
	BIND_PROPERTY(PropertyInfo(Variant::INT, "sides", PROPERTY_HINT_RANGE, "3,64,1"), "set_sides", "get_sides");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "cone"), "set_cone", "is_cone");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "smooth_faces"), "set_smooth_faces", "get_smooth_faces");
	BIND_PROPERTY(_get_material_info(), "set_material", "get_material");
}
