/*
 * Meets segments with solids, finds the closest points of two segments, sorts normals into
 * directions and cuts polygons by a plane. The segment tests turn down segments that are nearly
 * points, find how far along the line the solid is entered, and write the hit and its normal only
 * on success, where the caller gave a pointer. Planes face outwards: a positive distance is
 * outside. No state is shared between calls.
 */
#include "core/geometry/geometry.h"
#include "core/math/truncation.h"

void Geometry::get_closest_points_between_segments(
		const Vector3 &p_p1, const Vector3 &p_p2, const Vector3 &p_q1, const Vector3 &p_q2, Vector3 &r_on_p, Vector3 &r_on_q) {
	const Vector3 p = p_p2 - p_p1, q = p_q2 - p_q1, w = p_p1 - p_q1;
	const real_t pp = p.dot(p), qq = q.dot(q), pq = p.dot(q), pw = p.dot(w), qw = q.dot(w);
	const auto clamp = [](real_t p_value) { return CLAMP(p_value, real_t(0), real_t(1)); };
	const real_t denominator = pp * qq - pq * pq;
	// The best place between endless lines, clamped to the first segment. Parallel segments, and
	// those without length, start from 0.
	real_t s = denominator != 0 ? clamp((pq * qw - pw * qq) / denominator) : 0, t = 0;
	if (qq != 0) {
		t = (pq * s + qw) / qq;
	}
	// Where the second one ends too early, the place on the first one moves, too.
	if (pp != 0 && (qq == 0 || t < 0 || t > 1)) {
		t = clamp(t);
		s = clamp((pq * t - pw) / pp);
	}
	r_on_p = p_p1 + p * s;
	// The clamp still matters when the first segment has no length: the correction above is
	// skipped then, and t may lie outside its range.
	r_on_q = p_q1 + q * clamp(t);
}

bool Geometry::segment_intersects_sphere(const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_sphere_position,
		real_t p_sphere_radius, Vector3 *r_result, Vector3 *r_normal) {
	const Vector3 line = p_to - p_from;
	const real_t length = line.length();
	if (length < CMP_EPSILON) {
		return false;
	}
	const Vector3 dir = line / length, to_center = p_sphere_position - p_from;
	// First the distance along the segment to where it passes closest to the center, then back by
	// half the chord. From the origin to (10,0,0), with radius 5 around (5,3,0), that is 5 - 4 =
	// 1, and the normal is (-0.8,-0.6,0).
	real_t t = dir.dot(to_center);
	const real_t distance = (dir * t - to_center).length();
	if (distance >= p_sphere_radius) {
		return false;
	}
	// A line that hardly touches the sphere hits where it comes closest.
	const real_t half_chord_squared = p_sphere_radius * p_sphere_radius - distance * distance;
	if (half_chord_squared >= CMP_EPSILON) {
		t -= std::sqrt(half_chord_squared);
	}
	// A segment that starts inside has its entry behind it, so it counts as a miss.
	if (t < 0 || t > length) {
		return false;
	}
	const Vector3 point = p_from + dir * t;
	if (r_result) {
		*r_result = point;
	}
	if (r_normal) {
		*r_normal = (point - p_sphere_position).normalized();
	}
	return true;
}

// In the plane that holds the segment and runs along the axis, the cylinder is a rectangle.
bool Geometry::segment_intersects_cylinder(const Vector3 &p_from, const Vector3 &p_to, real_t p_height, real_t p_radius, Vector3 *r_result,
		Vector3 *r_normal, int p_cylinder_axis) {
	const Vector3 line = p_to - p_from;
	const real_t length = line.length();
	if (length < CMP_EPSILON) {
		return false;
	}
	FAIL_IF_V(p_cylinder_axis < 0, false);
	FAIL_IF_V(p_cylinder_axis > 2, false);
	Vector3 axis;
	axis[p_cylinder_axis] = 1;

	// Across the plane; any direction will do for a segment along the axis.
	Vector3 across = (line / length).cross(axis);
	const real_t across_length = across.length();
	if (across_length < CMP_EPSILON) {
		across = Vector3();
		across[(p_cylinder_axis + 1) % 3] = 1;
	} else {
		across /= across_length;
	}
	// The same for both ends, since this direction is at right angles to the segment. The cylinder
	// is centered on the origin.
	const real_t distance = across.dot(p_from);
	if (distance >= p_radius) {
		return false;
	}
	const real_t half_width_squared = p_radius * p_radius - distance * distance;
	// The distance has a sign, so a plane that misses on the negative side is caught here: radius
	// 1 and distance -3 give -8, which has no root.
	if (half_width_squared < CMP_EPSILON) {
		return false;
	}

	const Vector3 side = across.cross(axis).normalized();
	const Vector2 from(side.dot(p_from), p_from[p_cylinder_axis]), to(side.dot(p_to), p_to[p_cylinder_axis]);
	const Vector2 half_size(std::sqrt(half_width_squared), p_height * 0.5);
	// The part of the segment inside the rectangle, in fractions of its length, narrowed first
	// across the axis and then along it. With radius 1, a segment from x = -3 to 3 through the
	// axis enters at 1/3, which is x = -1.
	real_t min = 0, max = 1;
	// 0 for the round side, 1 for a flat end. It stays -1 when the segment starts inside; the hit
	// is then the start itself, with a normal away from the axis.
	int entered = -1;
	for (int i = 0; i < 2; ++i) {
		const real_t half = half_size[i], extent = to[i] - from[i];
		// Where the segment comes from and goes to, seen along its own direction.
		const real_t near = from[i] < to[i] ? -half : half, far = -near;
		const real_t begin = from[i] < to[i] ? from[i] : -from[i], end = from[i] < to[i] ? to[i] : -to[i];
		if (begin > half || end < -half) {
			return false;
		}
		// The extent can't be zero in either division, because the segment begins on one side of
		// the limit and doesn't end there.
		const real_t enters = begin < -half ? (near - from[i]) / extent : 0;
		const real_t leaves = end > half ? (far - from[i]) / extent : 1;
		if (enters > min) {
			min = enters;
			entered = i;
		}
		max = MIN(max, leaves);
		if (max < min) {
			return false;
		}
	}

	const Vector3 point = p_from + line * min;
	if (r_result) {
		*r_result = point;
	}
	if (r_normal) {
		Vector3 along;
		along[p_cylinder_axis] = point[p_cylinder_axis];
		*r_normal = (entered == 1 ? along : point - along).normalized();
	}
	return true;
}

bool Geometry::segment_intersects_convex(
		const Vector3 &p_from, const Vector3 &p_to, const Plane *p_planes, int p_plane_count, Vector3 *r_result, Vector3 *r_normal) {
	const Vector3 line = p_to - p_from;
	const real_t length = line.length();
	if (length < CMP_EPSILON) {
		return false;
	}
	const Vector3 dir = line / length;
	real_t min = -1e20, max = 1e20;
	int entered = -1;
	for (int i = 0; i < p_plane_count; ++i) {
		const real_t denominator = p_planes[i].normal.dot(dir);
		if (std::abs(denominator) <= CMP_EPSILON) {
			continue;
		}
		const real_t distance = -p_planes[i].distance_to(p_from) / denominator;
		// Going along the normal leaves the body, going against it enters. The segment is inside
		// between the last entry and the first exit, and the plane of that entry gives the normal.
		if (denominator > 0) {
			max = MIN(distance, max);
		} else if (distance > min) {
			min = distance;
			entered = i;
		}
	}
	// A negative entry means that the segment starts beyond it, which is no hit.
	if (max <= min || min < 0 || min > length || entered == -1) {
		return false;
	}
	if (r_result) {
		*r_result = p_from + dir * min;
	}
	if (r_normal) {
		*r_normal = p_planes[entered].normal;
	}
	return true;
}

// Sorts a normal into one of 26 directions, 45 degrees apart: 24 is up, 25 is down, and three
// rings of eight lie between. (0,0,1) has latitude 2 and longitude 4, so it gets 12.
int Geometry::get_uv84_normal_bit(const Vector3 &p_normal) {
	const int latitude = truncate_to_int(std::acos(CLAMP(p_normal.y, real_t(-1), real_t(1))) * 4 / Math_PI + 0.5);
	if (latitude == 0) {
		return 24;
	}
	if (latitude == 4) {
		return 25;
	}
	// A full turn rounds to 8, which is the same direction as 0.
	const int longitude = truncate_to_int((std::atan2(p_normal.x, p_normal.z) + Math_PI) * 8 / Math_TAU + 0.5) % 8;
	return longitude + (latitude - 1) * 8;
}

Vector<Vector3> Geometry::clip_polygon(const Vector<Vector3> &p_polygon, const Plane &p_plane) {
	enum Side {
		INSIDE,
		ON_PLANE,
		OUTSIDE,
	};
	const auto side_of = [&](const Vector3 &p_point) {
		const real_t distance = p_plane.distance_to(p_point);
		return distance < -CMP_EPSILON ? INSIDE : (distance > CMP_EPSILON ? OUTSIDE : ON_PLANE);
	};
	int counts[3] = {};
	for (const Vector3 &point : p_polygon) {
		++counts[side_of(point)];
	}
	// Covers the empty polygon too, so there is a last point to start from further down. A polygon
	// that lies in the plane stays whole, while one that only touches it from outside goes.
	if (counts[OUTSIDE] == 0) {
		return p_polygon;
	}
	Vector<Vector3> clipped;
	if (counts[INSIDE] == 0) {
		return clipped;
	}

	// Always from the inner point, so that neighbours which share an edge get the same crossing.
	const auto crossing = [&](const Vector3 &p_inside, const Vector3 &p_outside) {
		const Vector3 edge = p_inside - p_outside;
		// With the inner point 1 below the plane and the outer 3 above, the factor is 1 / -4, and
		// the result lies a quarter of the way out.
		return p_inside + edge * (-p_plane.distance_to(p_inside) / p_plane.normal.dot(edge));
	};
	Vector3 previous = p_polygon[p_polygon.size() - 1];
	Side previous_side = side_of(previous);
	for (const Vector3 &point : p_polygon) {
		const Side side = side_of(point);
		if (side == OUTSIDE && previous_side == INSIDE) {
			clipped.push_back(crossing(previous, point));
		} else if (side == INSIDE && previous_side == OUTSIDE) {
			clipped.push_back(crossing(point, previous));
		}
		// Points on the plane are kept as they are, so an edge from one of them to the outside
		// needs no crossing.
		if (side != OUTSIDE) {
			clipped.push_back(point);
		}
		previous = point;
		previous_side = side;
	}
	return clipped;
}
