/*
 * Answers questions about points, segments and polygons in the plane, without keeping any state. A
 * polygon is a list of corners whose last one joins the first, so loops over edges take the next
 * index modulo the count. The point-in-polygon test is built on the segment crossing test and
 * depends on passing the polygon's edge as segment A. Triangulating and cutting into convex pieces
 * are handed on to other code, and a failure there comes back as an empty list.
 */
#include "core/geometry/geometry.h"
#include "core/geometry/triangulate.h"
#include "libraries/misc/triangulator/triangulator.h"

// Finds s along the first segment and t along the second, both from 0 to 1. For (0,0)-(2,0) and
// (3,1)-(3,5), s is 96 / 64, clamped to 1, and t is -0.25, raised to 0: the points are (2,0) and
// (3,1).
real_t Geometry::get_closest_points_between_segments_2d(
		const Vector2 &p_p1, const Vector2 &p_q1, const Vector2 &p_p2, const Vector2 &p_q2, Vector2 &r_c1, Vector2 &r_c2) {
	const auto clamp = [](real_t p_value) { return CLAMP(p_value, real_t(0), real_t(1)); };
	const Vector2 d1 = p_q1 - p_p1, d2 = p_q2 - p_p2, r = p_p1 - p_p2;
	const real_t a = d1.dot(d1), e = d2.dot(d2), f = d2.dot(r), c = d1.dot(r);
	real_t s = 0, t = 0;
	if (a <= CMP_EPSILON) {
		t = e <= CMP_EPSILON ? 0 : clamp(f / e);
	} else if (e <= CMP_EPSILON) {
		s = clamp(-c / a);
	} else {
		const real_t b = d1.dot(d2);
		const real_t denominator = a * e - b * b;
		// Zero means parallel: s may then start anywhere, as t follows from it and corrects it
		// where it leaves its range.
		s = denominator != 0 ? clamp((b * f - c * e) / denominator) : 0;
		t = (b * s + f) / e;
		if (t < 0) {
			// The old s belonged to a t beyond the end, so it is worked out anew for the end
			// itself.
			t = 0;
			s = clamp(-c / a);
		} else if (t > 1) {
			t = 1;
			s = clamp((b - c) / a);
		}
	}
	r_c1 = p_p1 + d1 * s;
	r_c2 = p_p2 + d2 * t;
	return r_c1.distance_to(r_c2);
}

// The point must lie on the same side of all three edges, whichever way the corners run. A cross
// product of zero counts with the negative ones.
bool Geometry::point_is_inside_triangle(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c) {
	const Vector2 an = p_a - p_point, bn = p_b - p_point, cn = p_c - p_point;
	const bool side = an.cross(bn) > 0;
	return (bn.cross(cn) > 0) == side && (cn.cross(an) > 0) == side;
}

bool Geometry::is_polygon_clockwise(const Vector<Vector2> &p_polygon) {
	const int count = p_polygon.size();
	if (count < 3) {
		return false;
	}
	real_t sum = 0;
	for (int i = 0; i < count; ++i) {
		const Vector2 &from = p_polygon[i], &to = p_polygon[(i + 1) % count];
		// Adds up to twice the area, positive for clockwise where y points up: (0,0), (0,1),
		// (1,1), (1,0) gives 2.
		sum += (to.x - from.x) * (to.y + from.y);
	}
	return sum > 0;
}

// Counts the edges between the point and one that is surely outside.
bool Geometry::is_point_in_polygon(const Vector2 &p_point, const Vector<Vector2> &p_polygon) {
	const int count = p_polygon.size();
	if (count < 3) {
		return false;
	}
	Vector2 low(1e20, 1e20), high(-1e20, -1e20);
	for (const Vector2 &point : p_polygon) {
		low = Vector2(MIN(point.x, low.x), MIN(point.y, low.y));
		high = Vector2(MAX(point.x, high.x), MAX(point.y, high.y));
	}
	// An odd direction, unlikely to run through a corner.
	const Vector2 outside = high + (high - low) * Vector2(1.221313, 1.512312);
	bool is_inside = false;
	for (int i = 0; i < count; ++i) {
		// Each crossing flips the answer, so an odd number means inside. Both ends of an edge
		// count as part of it, which is why the line should miss the corners.
		is_inside ^= segment_intersects_segment_2d(p_polygon[i], p_polygon[(i + 1) % count], p_point, outside);
	}
	return is_inside;
}

// Returns the fraction of the segment at which it first meets the circle, or -1. From (0,0) to
// (10,0) with radius 2 around (5,0), a is 100, b -100 and c 21, which gives 0.3. A segment that
// starts inside gets the place where it leaves.
real_t Geometry::segment_intersects_circle(
		const Vector2 &p_from, const Vector2 &p_to, const Vector2 &p_circle_position, real_t p_circle_radius) {
	const Vector2 line = p_to - p_from, offset = p_from - p_circle_position;
	const real_t a = line.dot(line), b = 2 * offset.dot(line), c = offset.dot(offset) - p_circle_radius * p_circle_radius;
	const real_t squared = b * b - 4 * a * c;
	if (squared < 0) {
		return -1;
	}
	const real_t root = std::sqrt(squared);
	for (const real_t t : { (-b - root) / (2 * a), (root - b) / (2 * a) }) {
		if (t >= 0 && t <= 1) {
			return t;
		}
	}
	return -1;
}

bool Geometry::segment_intersects_segment_2d(
		const Vector2 &p_from_a, const Vector2 &p_to_a, const Vector2 &p_from_b, const Vector2 &p_to_b, Vector2 *r_result) {
	const Vector2 line = p_to_a - p_from_a;
	const real_t squared = line.dot(line);
	if (squared <= 0) {
		return false;
	}
	// Segment B as seen from A: x runs along A, from 0 to 1, and y across it.
	const Vector2 n = line / squared;
	const auto turned = [&](const Vector2 &p_v) { return Vector2(p_v.x * n.x + p_v.y * n.y, p_v.y * n.x - p_v.x * n.y); };
	const Vector2 c = turned(p_from_b - p_from_a), d = turned(p_to_b - p_from_a);
	// Zero belongs to the upper side, so past this test the two heights differ and the division
	// below can't be by zero. Parallel segments end here, even when they overlap.
	if ((c.y < 0 && d.y < 0) || (c.y >= 0 && d.y >= 0)) {
		return false;
	}
	const real_t t = d.x + (c.x - d.x) * d.y / (d.y - c.y);
	if (t < 0 || t > 1) {
		return false;
	}
	if (r_result) {
		*r_result = p_from_a + line * t;
	}
	return true;
}

// Both lines are endless, so t has no range. Parallel ones give false, even if they coincide.
bool Geometry::line_intersects_line_2d(
		const Vector2 &p_from_a, const Vector2 &p_dir_a, const Vector2 &p_from_b, const Vector2 &p_dir_b, Vector2 *r_result) {
	const real_t denominator = p_dir_a.x * p_dir_b.y - p_dir_b.x * p_dir_a.y;
	if (std::abs(denominator) < CMP_EPSILON2) {
		return false;
	}
	const Vector2 offset = p_from_a - p_from_b;
	const real_t t = (offset.y * p_dir_b.x - offset.x * p_dir_b.y) / denominator;
	if (r_result) {
		*r_result = p_from_a + p_dir_a * t;
	}
	return true;
}

Vector<int> Geometry::triangulate_polygon(const Vector<Vector2> &p_polygon) {
	Vector<int> triangles;
	return triangulate_by_ear_clipping(p_polygon, triangles) ? triangles : Vector<int>();
}

Vector<Vector<Vector2>> Geometry::decompose_polygon_in_convex(const Vector<Vector2> &p_polygon) {
	TriangulatorPoly outline;
	outline.points.reserve(p_polygon.size());
	for (const Vector2 &point : p_polygon) {
		outline.points.push_back({ point.x, point.y });
	}
	outline.set_orientation(TriangulatorPoly::ORIENTATION_CCW);

	Vector<Vector<Vector2>> pieces;
	std::vector<TriangulatorPoly> parts;
	if (!TriangulatorPartition::partition_convex({ outline }, parts)) {
		PRINT_ERROR("Convex decomposing failed!");
		return pieces;
	}
	for (const TriangulatorPoly &part : parts) {
		Vector<Vector2> piece;
		for (const TriangulatorPoint &point : part.points) {
			piece.push_back(Vector2(point.x, point.y));
		}
		pieces.push_back(piece);
	}
	return pieces;
}

// Two chains along the sorted points, below and above, from which every point goes that the next one makes bend inwards.
Vector<Vector2> Geometry::convex_hull_2d(Vector<Vector2> p_points) {
	p_points.sort();
	const int count = p_points.size();
	Vector<Vector2> hull;
	hull.resize(2 * count);
	Vector2 *h = hull.ptrw();
	int k = 0;
	const auto append = [&](const Vector2 &p_point, int p_chain_begin) {
		// Zero is dropped too, which removes points in the middle of a straight side and repeated
		// ones.
		while (k >= p_chain_begin + 2 && (h[k - 1] - h[k - 2]).cross(p_point - h[k - 2]) <= 0) {
			--k;
		}
		h[k++] = p_point;
	};
	for (const Vector2 &point : p_points) {
		append(point, 0);
	}
	// The last point of the lower chain also begins the upper one, and must not be removed by it.
	// The upper chain ends on the very first point, so a square gives five points, the first one
	// twice.
	const int upper_begin = k - 1;
	for (int i = count - 2; i >= 0; --i) {
		append(p_points[i], upper_begin);
	}
	hull.resize(k);
	return hull;
}
