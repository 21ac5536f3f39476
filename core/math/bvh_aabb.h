// The boxes of `BVH_Tree`, and the volumes that it is searched with.
#pragma once

#include "core/math/aabb.h"

#include <cfloat>

// With the far corner negated, a union is six times the smaller number.
struct BVHABB {
	// An empty box, which meets nothing and adds nothing to a union.
	Vector3 min = Vector3(FLT_MAX, FLT_MAX, FLT_MAX);
	Vector3 neg_max = min;

	BVHABB() = default;
	BVHABB(const AABB &p_box) : min(p_box.position), neg_max(-p_box.get_end()) {}
	BVHABB(const Vector3 &p_min, const Vector3 &p_neg_max) : min(p_min), neg_max(p_neg_max) {}
	operator AABB() const { return AABB(min, -neg_max - min); }

	bool operator==(const BVHABB &p_box) const { return min == p_box.min && neg_max == p_box.neg_max; }

	void merge(const BVHABB &p_box) {
		min = Vector3(MIN(min.x, p_box.min.x), MIN(min.y, p_box.min.y), MIN(min.z, p_box.min.z));
		neg_max = Vector3(MIN(neg_max.x, p_box.neg_max.x), MIN(neg_max.y, p_box.neg_max.y), MIN(neg_max.z, p_box.neg_max.z));
	}
	BVHABB grown(real_t p_by) const {
		const Vector3 by(p_by, p_by, p_by);
		return BVHABB(min - by, neg_max - by);
	}

	// Touching counts. Without branches: leaves ask it of all their items in a row.
	bool meets(const BVHABB &p_box) const {
		return (min.x <= -p_box.neg_max.x) & (min.y <= -p_box.neg_max.y) & (min.z <= -p_box.neg_max.z) & (p_box.min.x <= -neg_max.x) &
				(p_box.min.y <= -neg_max.y) & (p_box.min.z <= -neg_max.z);
	}
	bool contains(const BVHABB &p_box) const {
		return (min.x <= p_box.min.x) & (min.y <= p_box.min.y) & (min.z <= p_box.min.z) & (neg_max.x <= p_box.neg_max.x) &
				(neg_max.y <= p_box.neg_max.y) & (neg_max.z <= p_box.neg_max.z);
	}
};

struct BVHSegment {
	Vector3 from;
	Vector3 to;

	bool meets(const BVHABB &p_box) const { return AABB(p_box).intersects_segment(from, to); }
	bool contains(const BVHABB &) const { return false; }
};
