/*
 * Answers the geometric questions of collision tests for planes, rays, spheres, boxes, capsules
 * and cylinders, in the shape's own axes. `set_data` stores the dimensions and hands the box
 * around them to `configure`; the other methods compute from these dimensions on each call.
 * `get_supports` goes further than `get_support`: where a direction is nearly square to a face or
 * an edge, it gives the whole feature instead of one point. Directions must have unit length,
 * since they are compared with fixed cosines and scaled by radii. The ray and the capsule lie
 * along z, the cylinder along y.
 */
#include "core/geometry/geometry.h"
#include "core/variant/dictionary.h"
#include "core/variant/variant.h"
#include "servers/physics_3d/collision/shape_sw.h"

// How near to 1 or 0 the cosine between a direction and a face or edge must come for the whole feature to count.
static constexpr double FACE_MIN_DOT = 0.9998;
// With unit directions, a face counts within about 1.15 degrees of its normal, as acos(0.9998) is
// 0.02 radians. An edge counts only within about 0.011 degrees of square, as asin(0.0002) is
// 0.0002 radians.
static constexpr double EDGE_MAX_DOT = 0.0002;
// The cylinder's, which is rounder.
static constexpr double CAP_MIN_DOT = 0.999;
// These widen the ranges to about 2.6 degrees for a cap and 0.11 degrees for the side.
static constexpr double SIDE_MAX_DOT = 0.002;

// The volume of a sphere of radius 1, about 4.19. Multiply by the cube of the radius.
static constexpr double SPHERE_VOLUME = Math_PI * 4 / 3;

// The closest point of a sphere swept along a segment that runs from `-p_axis_end` to
// `p_axis_end`. It finds the nearest center on the segment, then goes from there towards the point
// by at most the radius. A point inside comes back unchanged.
static Vector3 closest_to_swept_sphere(const Vector3 &p_point, const Vector3 &p_axis_end, real_t p_radius) {
	const Vector3 center = Geometry::get_closest_point_to_segment(p_point, -p_axis_end, p_axis_end);
	const Vector3 offset = p_point - center;
	return offset.length() < p_radius ? p_point : center + offset.normalized() * p_radius;
}

// Plane

void PlaneShapeSW::project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const {
	// A plane has no end, so it covers a fixed range on every axis, the same reach that `set_data`
	// gives its box.
	r_min = -1e7;
	r_max = 1e7;
}

Vector3 PlaneShapeSW::get_support(const Vector3 &p_direction) const { return p_direction * real_t(1e15); }

void PlaneShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	// No feature is offered, and `r_type` stays unset: callers must look at the amount first.
	r_amount = 0;
}

Vector3 PlaneShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	// The side below the plane is solid, so a point there is its own closest point.
	return plane.is_point_over(p_point) ? plane.project(p_point) : p_point;
}

bool PlaneShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	if (!plane.intersects_segment(p_begin, p_end, &r_point)) {
		return false;
	}
	r_normal = plane.normal;
	return true;
}

bool PlaneShapeSW::intersect_point(const Vector3 &p_point) const { return plane.distance_to(p_point) < 0; }

Vector3 PlaneShapeSW::get_moment_of_inertia(real_t p_mass) const { return Vector3(); }

void PlaneShapeSW::set_data(const Variant &p_data) {
	plane = p_data;
	// The second vector is a size, not a corner: from -1e7 it reaches to 1e7.
	configure(AABB(Vector3(-1e7, -1e7, -1e7), Vector3(2e7, 2e7, 2e7)));
}

Variant PlaneShapeSW::get_data() const { return plane; }

// Ray

void RayShapeSW::project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const {
	// No test along axes serves a ray.
	r_min = 0;
	// A fixed range that says nothing about the ray's place or length.
	r_max = 1;
}

// The ray runs from the origin to `length` on z, so only the sign of z decides which end is the
// farther one.
Vector3 RayShapeSW::get_support(const Vector3 &p_direction) const { return Vector3(0, 0, p_direction.z > 0 ? length : 0); }

void RayShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	// Seen from the side, both ends are equally far, and the whole ray is the feature.
	if (std::abs(p_direction.z) < EDGE_MAX_DOT) {
		r_amount = 2;
		r_type = FEATURE_EDGE;
		r_points[0] = Vector3();
		r_points[1] = Vector3(0, 0, length);
		return;
	}
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = get_support(p_direction);
}

Vector3 RayShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	return Geometry::get_closest_point_to_segment(p_point, Vector3(), Vector3(0, 0, length));
}

bool RayShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	// Other queries can't hit a ray: it has no surface or inside.
	return false;
}

bool RayShapeSW::intersect_point(const Vector3 &p_point) const { return false; }

Vector3 RayShapeSW::get_moment_of_inertia(real_t p_mass) const { return Vector3(); }

void RayShapeSW::set_data(const Variant &p_data) {
	const Dictionary d = p_data;
	// Missing keys don't stop the call here, unlike with the capsule and the cylinder.
	slips_on_slope = d.get("slips_on_slope", Variant());
	length = d.get("length", Variant());
	// The box gets a little width in x and y, as the ray itself has none.
	configure(AABB(Vector3(), Vector3(0.1, 0.1, length)));
}

Variant RayShapeSW::get_data() const {
	Dictionary d;
	d["length"] = length;
	d["slips_on_slope"] = slips_on_slope;
	return d;
}

// Sphere

real_t SphereShapeSW::get_area() const { return SPHERE_VOLUME * radius * radius * radius; }

void SphereShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = p_direction * radius;
}

Vector3 SphereShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	const real_t distance = p_point.length();
	// A point inside is returned as it is. This also keeps the center, which has no direction to
	// normalize, out of the second branch.
	return distance < radius ? p_point : p_point.normalized() * radius;
}

bool SphereShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	return Geometry::segment_intersects_sphere(p_begin, p_end, Vector3(), radius, &r_point, &r_normal);
}

bool SphereShapeSW::intersect_point(const Vector3 &p_point) const { return p_point.length() < radius; }

Vector3 SphereShapeSW::get_moment_of_inertia(real_t p_mass) const {
	// The moment of a solid ball, 2/5 of mass times radius squared: 10 for the mass and 0.5 for
	// the radius give 1. It is the same about each axis.
	const real_t moment = 0.4 * p_mass * radius * radius;
	return Vector3(moment, moment, moment);
}

void SphereShapeSW::set_data(const Variant &p_data) {
	radius = p_data;
	configure(AABB(Vector3(-radius, -radius, -radius), Vector3(radius, radius, radius) * 2));
}

Variant SphereShapeSW::get_data() const { return radius; }

// Box

void BoxShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	const Vector3 &h = half_extents;
	for (int i = 0; i < 3; ++i) {
		// At most one component of a unit vector can pass this, so the first face found is the
		// only one.
		if (std::abs(p_direction[i]) <= FACE_MIN_DOT) {
			continue;
		}
		const int j = (i + 1) % 3, k = (i + 2) % 3;
		// Corners in order around the face, each differing from the last in one sign. `r_points`
		// needs room for four.
		static constexpr int8_t signs[4][2] = { { -1, 1 }, { 1, 1 }, { 1, -1 }, { -1, -1 } };
		const bool is_behind = p_direction[i] < 0;
		for (int n = 0; n < 4; ++n) {
			// The far face is the near one seen through the center, turned to run the same way round from outside.
			Vector3 &point = r_points[is_behind ? 3 - n : n];
			const real_t side = is_behind ? -1 : 1;
			point[i] = side * h[i];
			point[j] = side * signs[n][0] * h[j];
			point[k] = side * signs[n][1] * h[k];
		}
		r_amount = 4;
		r_type = FEATURE_FACE;
		return;
	}
	// One corner is the answer unless the direction is square to an axis, in which case the loop
	// below stretches it to an edge.
	r_points[0] = get_support(p_direction);
	r_amount = 1;
	r_type = FEATURE_POINT;
	for (int i = 0; i < 3; ++i) {
		if (std::abs(p_direction[i]) < EDGE_MAX_DOT) {
			// Along this axis the support's sign is arbitrary, so both ends are written: with h.x
			// = 2 the edge runs from x = 2 to x = -2 and keeps the corner's y and z. Two such axes
			// can't occur, since the third component would then have passed the face test.
			r_points[0][i] = h[i];
			r_points[1] = r_points[0];
			r_points[1][i] = -h[i];
			r_amount = 2;
			r_type = FEATURE_EDGE;
			return;
		}
	}
}

Vector3 BoxShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	const Vector3 &h = half_extents;
	// Clamping each axis on its own gives the nearest point of the box, and leaves points inside
	// where they are.
	return Vector3(CLAMP(p_point.x, -h.x, h.x), CLAMP(p_point.y, -h.y, h.y), CLAMP(p_point.z, -h.z, h.z));
}

bool BoxShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	return AABB(-half_extents, half_extents * 2).intersects_segment(p_begin, p_end, &r_point, &r_normal);
}

bool BoxShapeSW::intersect_point(const Vector3 &p_point) const {
	const Vector3 distance = p_point.abs();
	return distance.x < half_extents.x && distance.y < half_extents.y && distance.z < half_extents.z;
}

Vector3 BoxShapeSW::get_moment_of_inertia(real_t p_mass) const { return _get_box_moment_of_inertia(p_mass); }

void BoxShapeSW::set_data(const Variant &p_data) {
	// Negative extents are mirrored, as the clamps and comparisons above need them to be at least
	// 0.
	half_extents = Vector3(p_data).abs();
	configure(AABB(-half_extents, half_extents * 2));
}

Variant BoxShapeSW::get_data() const { return half_extents; }

// Capsule

real_t CapsuleShapeSW::get_area() const { return (Math_PI * height + SPHERE_VOLUME * radius) * radius * radius; }

void CapsuleShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	// Nearly square to the axis, the straight line along the side touches as a whole. The z part
	// is dropped first, so both ends lie exactly on the side.
	if (std::abs(p_direction.z) < EDGE_MAX_DOT) {
		const Vector3 side = Vector3(p_direction.x, p_direction.y, 0).normalized() * radius;
		const Vector3 end(0, 0, height * real_t(0.5));
		r_amount = 2;
		r_type = FEATURE_EDGE;
		r_points[0] = side + end;
		r_points[1] = side - end;
		return;
	}
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = get_support(p_direction);
}

Vector3 CapsuleShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	return closest_to_swept_sphere(p_point, Vector3(0, 0, height * real_t(0.5)), radius);
}

// Tests the cylinder and both end spheres, and keeps the hit that comes first on the way. The dot
// product with the direction grows along the segment, so the lowest one is nearest to the start.
// With height 2 and radius 1, going down the axis from z = 5, the upper sphere is hit at z = 2
// (-2), the cylinder at z = 1 (-1) and the lower sphere at z = 0 (0): the upper sphere wins.
bool CapsuleShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	const Vector3 dir = (p_end - p_begin).normalized(), end(0, 0, height * real_t(0.5));
	real_t best = 1e20;
	bool is_hit = false;
	const auto take_nearest = [&](bool p_is_candidate, const Vector3 &p_point, const Vector3 &p_normal) {
		if (p_is_candidate && dir.dot(p_point) < best) {
			best = dir.dot(p_point);
			r_point = p_point;
			r_normal = p_normal;
			is_hit = true;
		}
	};
	Vector3 point, normal;
	bool is_candidate = Geometry::segment_intersects_cylinder(p_begin, p_end, height, radius, &point, &normal, Vector3::AXIS_Z);
	take_nearest(is_candidate, point, normal);
	for (const Vector3 &center : { end, -end }) {
		is_candidate = Geometry::segment_intersects_sphere(p_begin, p_end, center, radius, &point, &normal);
		take_nearest(is_candidate, point, normal);
	}
	return is_hit;
}

bool CapsuleShapeSW::intersect_point(const Vector3 &p_point) const {
	// How far the point lies past the straight part, or 0 beside it, so that the length below is
	// the distance to the axis segment. With height 2 and radius 0.5, the point (0.3, 0, 1.3)
	// gives 0.3 and a length of about 0.42: inside.
	const real_t beyond = MAX(std::abs(p_point.z) - height * real_t(0.5), real_t(0));
	return Vector3(p_point.x, p_point.y, beyond).length() < radius;
}

void CapsuleShapeSW::set_data(const Variant &p_data) {
	const Dictionary d = p_data;
	// Both keys are checked before anything is written, so incomplete data leaves the old
	// dimensions and box in place.
	FAIL_IF(!d.has("radius"));
	FAIL_IF(!d.has("height"));
	radius = d.get_valid("radius");
	height = d.get_valid("height");
	// The round ends add a radius on each side: height 2 and radius 0.5 give z from -1.5 with a
	// size of 3.
	configure(AABB(Vector3(-radius, -radius, height * -0.5 - radius), Vector3(radius * 2, radius * 2, height + radius * 2.0)));
}

Variant CapsuleShapeSW::get_data() const {
	Dictionary d;
	d["radius"] = radius;
	d["height"] = height;
	return d;
}

// Cylinder

real_t CylinderShapeSW::get_area() const { return (Math_PI * height + SPHERE_VOLUME * radius) * radius * radius; }

Vector3 CylinderShapeSW::get_support(const Vector3 &p_direction) const {
	const real_t y = (p_direction.y > 0 ? height : -height) * real_t(0.5);
	const real_t across = std::sqrt(p_direction.x * p_direction.x + p_direction.z * p_direction.z);
	// Straight along the axis, each point of the rim is equally far. One is picked, as the
	// division below would have no direction to scale.
	if (across < CMP_EPSILON2) {
		return Vector3(radius, y, 0);
	}
	return Vector3(p_direction.x * radius / across, y, p_direction.z * radius / across);
}

void CylinderShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	const real_t along = std::abs(p_direction.y);
	if (along > CAP_MIN_DOT) {
		const Vector3 center(0, (p_direction.y > 0 ? height : -height) * real_t(0.5), 0);
		// A circle is given by its center, then two points of the rim a quarter turn apart, in
		// this order.
		r_amount = 3;
		r_type = FEATURE_CIRCLE;
		r_points[0] = center;
		r_points[1] = center + Vector3(radius, 0, 0);
		r_points[2] = center + Vector3(0, 0, radius);
		return;
	}
	if (along < SIDE_MAX_DOT) {
		const Vector3 side = Vector3(p_direction.x, 0, p_direction.z).normalized() * radius;
		const Vector3 end(0, height * real_t(0.5), 0);
		r_amount = 2;
		r_type = FEATURE_EDGE;
		r_points[0] = side + end;
		r_points[1] = side - end;
		return;
	}
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = get_support(p_direction);
}

Vector3 CylinderShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	const real_t half = height * real_t(0.5);
	// Beside the cylinder the nearest point of the axis is at the same height, so the swept sphere
	// moves the point only sideways. Past the caps it would give round ends, so they are handled
	// below.
	if (std::abs(p_point.y) <= half) {
		return closest_to_swept_sphere(p_point, Vector3(0, half, 0), radius);
	}
	const real_t y = p_point.y > 0 ? half : -half;
	const Vector3 across(p_point.x, 0, p_point.z);
	const real_t distance = across.length();
	// Over a cap the point drops straight onto it; farther out it goes to the rim.
	return distance <= radius || distance < CMP_EPSILON ? Vector3(p_point.x, y, p_point.z)
														: across * (radius / distance) + Vector3(0, y, 0);
}

bool CylinderShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	return Geometry::segment_intersects_cylinder(p_begin, p_end, height, radius, &r_point, &r_normal, Vector3::AXIS_Y);
}

bool CylinderShapeSW::intersect_point(const Vector3 &p_point) const {
	return std::abs(p_point.y) < height * real_t(0.5) && Vector2(p_point.x, p_point.z).length() < radius;
}

void CylinderShapeSW::set_data(const Variant &p_data) {
	const Dictionary d = p_data;
	FAIL_IF(!d.has("radius"));
	FAIL_IF(!d.has("height"));
	radius = d.get_valid("radius");
	height = d.get_valid("height");
	// The height counts in full here, without the radius that the capsule adds at both ends.
	configure(AABB(Vector3(-radius, height * -0.5, -radius), Vector3(radius * 2, height, radius * 2)));
}

Variant CylinderShapeSW::get_data() const {
	Dictionary d;
	d["radius"] = radius;
	d["height"] = height;
	return d;
}
