/*
 * Builds a ring by sweeping a polygon of ring_sides corners around the y axis in as many steps as
 * there are sides. _build_brush derives the tube from the two radii, computes each corner from its
 * two step numbers and gives a BrushBuilder two triangles for each quad. Setters mark the shape
 * dirty when they take a value, and a refused one changes nothing.
 */
#include "modules/csg/csg_torus.h"

std::unique_ptr<CSGBrush> CSGTorus::_build_brush() {
	// A tube without thickness has no faces. The empty brush differs from the null below, for
	// which a root without children reports an error.
	if (inner_radius == outer_radius) {
		return std::make_unique<CSGBrush>();
	}
	BrushBuilder builder(*this, int64_t(sides) * ring_sides * 2);
	if (builder.is_refused()) {
		return nullptr;
	}
	// Radii 2 and 3 in either order give a tube radius of 0.5 around a circle of 2.5, so distances
	// run from 2 to 3.
	const float tube_radius = std::abs(outer_radius - inner_radius) * 0.5f;
	const float center_radius = MIN(inner_radius, outer_radius) + tube_radius;
	const auto get_corner = [&](int p_side, int p_ring_side) {
		// At the last step the direction is that of step 0 again, which closes the ring, while the
		// texture coordinates go on to 1.
		const Vector2 direction = _get_direction(p_side, sides), profile = _get_direction(p_ring_side, ring_sides) * tube_radius;
		const float distance = center_radius + profile.x;
		return Corner{ Vector3(direction.x * distance, profile.y, direction.y * distance),
			Vector2(float(p_side) / float(sides), float(p_ring_side) / float(ring_sides)) };
	};
	for (int i = 0; i < sides; ++i) {
		for (int j = 0; j < ring_sides; ++j) {
			const Corner corners[4] = { get_corner(i, j), get_corner(i, j + 1), get_corner(i + 1, j + 1), get_corner(i + 1, j) };
			// Both triangles share the diagonal from 0 to 2 and go around the quad in the same
			// direction.
			builder.add_triangle(corners[0], corners[2], corners[1], smooth_faces);
			builder.add_triangle(corners[3], corners[2], corners[0], smooth_faces);
		}
	}
	return builder.finish();
}

void CSGTorus::set_inner_radius(float p_inner_radius) {
	inner_radius = p_inner_radius;
	_mark_dirty();
}

void CSGTorus::set_outer_radius(float p_outer_radius) {
	outer_radius = p_outer_radius;
	_mark_dirty();
}

void CSGTorus::set_sides(int p_sides) {
	FAIL_IF(p_sides < 3);
	sides = p_sides;
	_mark_dirty();
}

void CSGTorus::set_ring_sides(int p_ring_sides) {
	FAIL_IF(p_ring_sides < 3);
	ring_sides = p_ring_sides;
	_mark_dirty();
}

void CSGTorus::set_smooth_faces(bool p_smooth_faces) {
	smooth_faces = p_smooth_faces;
	_mark_dirty();
}

void CSGTorus::_bind_methods() {
	ClassDB::bind_method({ "set_inner_radius", "radius" }, &CSGTorus::set_inner_radius);
	ClassDB::bind_method({ "get_inner_radius" }, &CSGTorus::get_inner_radius);
	ClassDB::bind_method({ "set_outer_radius", "radius" }, &CSGTorus::set_outer_radius);
	ClassDB::bind_method({ "get_outer_radius" }, &CSGTorus::get_outer_radius);
	ClassDB::bind_method({ "set_sides", "sides" }, &CSGTorus::set_sides);
	ClassDB::bind_method({ "get_sides" }, &CSGTorus::get_sides);
	ClassDB::bind_method({ "set_ring_sides", "sides" }, &CSGTorus::set_ring_sides);
	ClassDB::bind_method({ "get_ring_sides" }, &CSGTorus::get_ring_sides);
	_bind_material_methods<CSGTorus>();
	ClassDB::bind_method({ "set_smooth_faces", "smooth_faces" }, &CSGTorus::set_smooth_faces);
	ClassDB::bind_method({ "get_smooth_faces" }, &CSGTorus::get_smooth_faces);

	// The setter and getter names are put together from the property's name, so they must match
	// the methods bound above.
	for (const char *name : { "inner_radius", "outer_radius" }) {
		BIND_PROPERTY(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_EXP_RANGE, "0.001,1000.0,0.001,or_greater"), "set_" + String(name),
				"get_" + String(name));
	}
	for (const char *name : { "sides", "ring_sides" }) {
		BIND_PROPERTY(PropertyInfo(Variant::INT, name, PROPERTY_HINT_RANGE, "3,64,1"), "set_" + String(name), "get_" + String(name));
	}
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "smooth_faces"), "set_smooth_faces", "get_smooth_faces");
	BIND_PROPERTY(_get_material_info(), "set_material", "get_material");
}
