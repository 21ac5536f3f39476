// Triangle in space. Seen from the side of its normal, the corners run clockwise unless said otherwise.
#pragma once

#include "core/math/plane.h"

struct Face3 {
	Vector3 vertex[3];

	constexpr Face3() = default;
	constexpr Face3(const Vector3 &p_v0, const Vector3 &p_v1, const Vector3 &p_v2) : vertex{ p_v0, p_v1, p_v2 } {}

	Plane get_plane(ClockDirection p_winding = CLOCKWISE) const { return Plane(vertex[0], vertex[1], vertex[2], p_winding); }
	Vector3 get_closest_point_to(const Vector3 &p_point) const;

	// Both sides are hit.
	bool intersects_ray(const Vector3 &p_from, const Vector3 &p_dir, Vector3 *r_point = nullptr) const;
	bool intersects_segment(const Vector3 &p_from, const Vector3 &p_to, Vector3 *r_point = nullptr) const;
};
