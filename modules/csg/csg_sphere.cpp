/*
 * Builds a sphere as a grid of rings from the lower pole to the upper one and segments around the
 * y axis. _build_brush computes each corner from its ring and segment number and feeds a
 * BrushBuilder whose size it has worked out before. Setters that accept a value mark the shape, so
 * that the next update uses it.
 */
#include "modules/csg/csg_sphere.h"

std::unique_ptr<CSGBrush> CSGSphere::_build_brush() {
	// An empty brush instead of null, so that a root without children reports no error.
	if (rings == 1) {
		return std::make_unique<CSGBrush>();
	}
	// The first and last ring have one triangle for each segment, the others two: 6 rings of 12
	// segments make 120.
	BrushBuilder builder(*this, (int64_t(rings) * 2 - 2) * radial_segments);
	if (builder.is_refused()) {
		return nullptr;
	}
	// Both poles and both ends of a ring are the same points to the last digit, or smooth shading would see an edge there.
	const auto get_corner = [&](int p_ring, int p_segment) {
		const double latitude = Math_PI * (double(p_ring) / rings - 0.5);
		const double longitude = Math_TAU * (p_segment % radial_segments) / radial_segments;
		const double ring_radius = p_ring == 0 || p_ring == rings ? 0 : std::cos(latitude);
		const Vector3 point(std::cos(longitude) * ring_radius, std::sin(latitude), std::sin(longitude) * ring_radius);
		// The segment isn't wrapped here, so that u reaches 1 at the seam and doesn't jump back to
		// 0.
		return Corner{ point * radius, Vector2(double(p_segment) / radial_segments, double(p_ring) / rings) };
	};
	for (int ring = 1; ring <= rings; ++ring) {
		for (int segment = radial_segments; segment >= 1; --segment) {
			const Corner corners[4] = { get_corner(ring - 1, segment), get_corner(ring, segment), get_corner(ring, segment - 1),
				get_corner(ring - 1, segment - 1) };
			// On the last ring corners 1 and 2 are both the pole, on the first one corners 0 and
			// 3, so one of the two triangles would have no area there.
			if (ring < rings) {
				builder.add_triangle(corners[0], corners[1], corners[2], smooth_faces);
			}
			if (ring > 1) {
				builder.add_triangle(corners[2], corners[3], corners[0], smooth_faces);
			}
		}
	}
	return builder.finish();
}

void CSGSphere::set_radius(float p_radius) {
	FAIL_IF(p_radius <= 0);
	radius = p_radius;
	_mark_dirty();
}

void CSGSphere::set_radial_segments(int p_radial_segments) {
	// Raised to the minimum in silence, whereas set_radius refuses a bad value and keeps the old
	// one.
	radial_segments = MAX(p_radial_segments, 4);
	_mark_dirty();
}

void CSGSphere::set_rings(int p_rings) {
	rings = MAX(p_rings, 1);
	_mark_dirty();
}

void CSGSphere::set_smooth_faces(bool p_smooth_faces) {
	smooth_faces = p_smooth_faces;
	_mark_dirty();
}

void CSGSphere::_bind_methods() {
	ClassDB::bind_method({ "set_radius", "radius" }, &CSGSphere::set_radius);
	ClassDB::bind_method({ "get_radius" }, &CSGSphere::get_radius);
	ClassDB::bind_method({ "set_radial_segments", "radial_segments" }, &CSGSphere::set_radial_segments);
	ClassDB::bind_method({ "get_radial_segments" }, &CSGSphere::get_radial_segments);
	ClassDB::bind_method({ "set_rings", "rings" }, &CSGSphere::set_rings);
	ClassDB::bind_method({ "get_rings" }, &CSGSphere::get_rings);
	ClassDB::bind_method({ "set_smooth_faces", "smooth_faces" }, &CSGSphere::set_smooth_faces);
	ClassDB::bind_method({ "get_smooth_faces" }, &CSGSphere::get_smooth_faces);
	_bind_material_methods<CSGSphere>();

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "radius", PROPERTY_HINT_RANGE, "0.001,100.0,0.001"), "set_radius", "get_radius");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "radial_segments", PROPERTY_HINT_RANGE, "1,100,1"), "set_radial_segments", "get_radial_segments");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "rings", PROPERTY_HINT_RANGE, "1,100,1"), "set_rings", "get_rings");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "smooth_faces"), "set_smooth_faces", "get_smooth_faces");
	BIND_PROPERTY(_get_material_info(), "set_material", "get_material");
}
