// A convex volume to search `BVH_Tree` and `Octree` with: the frustum of a camera, or the reach of a shadow.
#pragma once

#include "core/geometry/bvh_aabb.h"
#include "core/geometry/geometry.h"

class BVHConvex {
	// Four planes side by side. A normal is split in its positive and its negative part, so that a box needs no choice of corners.
	struct Planes {
		real_t up[3][4] = {};
		real_t down[3][4] = {};
		// Unused places are behind everything.
		real_t d[4] = { FLT_MAX, FLT_MAX, FLT_MAX, FLT_MAX };
	};

	LocalVector<Planes> _planes;
	// Around the corners of the volume: without it, boxes beyond its edges would seem to be inside.
	BVHABB bounds;

	// Whether some plane has the box's nearest corner in front of it, or, when it is turned round, the farthest one.
	bool _is_any_in_front(const BVHABB &p_box) const {
		const Vector3 &near = p_box.min, &far = p_box.neg_max;
		int is_in_front = 0;
		for (const Planes &planes : _planes) {
			for (int i = 0; i < 4; ++i) {
				const real_t distance = planes.up[0][i] * near.x + planes.up[1][i] * near.y + planes.up[2][i] * near.z +
						planes.down[0][i] * far.x + planes.down[1][i] * far.y + planes.down[2][i] * far.z;
				is_in_front |= distance > planes.d[i];
			}
		}
		return is_in_front;
	}

public:
	// The normals point out of the volume. One that isn't closed, or has no room, meets nothing.
	BVHConvex(const Plane *p_planes, int p_plane_count) {
		LocalVector<Vector3> points;
		Geometry::convex_points_from_planes(p_planes, p_plane_count, points);
		for (const Vector3 &point : points) {
			bounds.merge(BVHABB(point, -point));
		}
		_planes.resize((p_plane_count + 3) / 4);
		for (int i = 0; i < p_plane_count; ++i) {
			Planes &planes = _planes[i / 4];
			for (int axis = 0; axis < 3; ++axis) {
				planes.up[axis][i % 4] = MAX(p_planes[i].normal[axis], real_t(0));
				planes.down[axis][i % 4] = MAX(-p_planes[i].normal[axis], real_t(0));
			}
			planes.d[i % 4] = p_planes[i].d;
		}
	}

	// Touching counts.
	bool meets(const BVHABB &p_box) const { return bounds.meets(p_box) && !_is_any_in_front(p_box); }
	bool contains(const BVHABB &p_box) const { return !_is_any_in_front(BVHABB(-p_box.neg_max, -p_box.min)); }
};
