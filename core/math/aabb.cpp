/*
 * Works out a box's corners, edges and main axes, the part it shares with another box, and whether
 * a plane, ray or segment meets it. The code for overlaps, rays and segments reads `position` as
 * the near corner and `get_end()` as the far one, so a box with a negative size has to go through
 * `abs` first. Rays and segments are cut axis by axis to the stretch inside the box, and miss once
 * nothing is left.
 */
#include "core/math/aabb.h"

#include "core/base/error_macros.h"
#include "core/text/ustring.h"

AABB AABB::intersection(const AABB &p_box) const {
	const Vector3 end = get_end(), other_end = p_box.get_end();
	if (position.x > other_end.x || p_box.position.x > end.x || position.y > other_end.y || p_box.position.y > end.y ||
			position.z > other_end.z || p_box.position.z > end.z) {
		return AABB();
	}
	// Spans of 0 to 2 and 1 to 3 share 1 to 2: position 1, size 1.
	const Vector3 from(MAX(position.x, p_box.position.x), MAX(position.y, p_box.position.y), MAX(position.z, p_box.position.z));
	return AABB(from, Vector3(MIN(end.x, other_end.x), MIN(end.y, other_end.y), MIN(end.z, other_end.z)) - from);
}

Vector3 AABB::get_longest_axis() const {
	Vector3 axis;
	axis[get_longest_axis_index()] = 1;
	return axis;
}

Vector3 AABB::get_shortest_axis() const {
	Vector3 axis;
	axis[get_shortest_axis_index()] = 1;
	return axis;
}

Vector3 AABB::get_endpoint(int p_corner) const {
	if (p_corner < 0 || p_corner > 7) {
		FAIL_NOW_V(Vector3());
	}
	const Vector3 end = get_end();
	return Vector3(p_corner & 4 ? end.x : position.x, p_corner & 2 ? end.y : position.y, p_corner & 1 ? end.z : position.z);
}

void AABB::get_edge(int p_edge, Vector3 &r_from, Vector3 &r_to) const {
	// Corners as `get_endpoint` counts them: the bottom ring, the top ring, the uprights.
	static constexpr uint8_t edges[12][2] = { { 4, 0 }, { 5, 4 }, { 1, 5 }, { 0, 1 }, { 2, 6 }, { 6, 7 }, { 7, 3 }, { 3, 2 }, { 1, 3 },
		{ 0, 2 }, { 4, 6 }, { 5, 7 } };
	FAIL_INDEX(p_edge, 12);
	r_from = get_endpoint(edges[p_edge][0]);
	r_to = get_endpoint(edges[p_edge][1]);
}

bool AABB::intersects_plane(const Plane &p_plane) const {
	// The corners farthest along and against the normal decide.
	const Vector3 a = p_plane.normal * position, b = p_plane.normal * get_end();
	const real_t highest = MAX(a.x, b.x) + MAX(a.y, b.y) + MAX(a.z, b.z);
	const real_t lowest = MIN(a.x, b.x) + MIN(a.y, b.y) + MIN(a.z, b.z);
	// A corner exactly on the plane counts as below it: a box from x = 0 to 1 meets normal (1, 0,
	// 0) at d = 0 but not at d = 1.
	return highest > p_plane.d && !(lowest > p_plane.d);
}

bool AABB::intersects_ray(const Vector3 &p_from, const Vector3 &p_dir) const {
	const Vector3 end = get_end();
	real_t near = -1e20, far = 1e20;
	for (int i = 0; i < 3; ++i) {
		// Parallel to these two faces: dividing by 0 is avoided, and the start alone decides.
		if (p_dir[i] == 0) {
			if (p_from[i] < position[i] || p_from[i] > end[i]) {
				return false;
			}
			continue;
		}
		const real_t c1 = (position[i] - p_from[i]) / p_dir[i], c2 = (end[i] - p_from[i]) / p_dir[i];
		near = MAX(MIN(c1, c2), near);
		far = MIN(MAX(c1, c2), far);
		// Either the ray leaves one pair of faces before it enters another, or the box lies wholly
		// behind the start.
		if (near > far || far < 0) {
			return false;
		}
	}
	return true;
}

bool AABB::intersects_segment(const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_clip, Vector3 *r_normal) const {
	const Vector3 end = get_end();
	real_t min = 0, max = 1;
	Vector3 normal;
	for (int i = 0; i < 3; ++i) {
		const real_t from = p_from[i], to = p_to[i], near = position[i], far = end[i], length = to - from;
		const bool is_forward = from < to;
		if (is_forward ? from > far || to < near : to > far || from < near) {
			return false;
		}
		// Fractions of the segment: from -1 to 3 through a box of 0 to 2 gives entry 1/4 and exit
		// 3/4. A length of 0 that passed the test above gets 0 and 1 without a division.
		const real_t entry = is_forward ? (from < near ? (near - from) / length : 0) : (from > far ? (far - from) / length : 0);
		const real_t exit = is_forward ? (to > far ? (far - from) / length : 1) : (to < near ? (near - from) / length : 1);
		// The face entered last gives the normal; on a tie the earlier axis keeps it.
		if (entry > min) {
			min = entry;
			normal = Vector3();
			normal[i] = is_forward ? -1 : 1;
		}
		max = MIN(exit, max);
		if (max < min) {
			return false;
		}
	}
	if (r_normal) {
		*r_normal = normal;
	}
	if (r_clip) {
		*r_clip = p_from + (p_to - p_from) * min;
	}
	return true;
}

AABB::operator String() const { return String(position) + " - " + String(size); }
