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

// Cuts the segment off at the faces of the box and looks whether anything is left. Without branches, for the same reason. An empty box
// seems endless to it, but holds nothing to be found.
class BVHSegment {
	Vector3 from;
	Vector3 inverse_length;

public:
	BVHSegment(const Vector3 &p_from, const Vector3 &p_to) : from(p_from) {
		for (int i = 0; i < 3; ++i) {
			const real_t length = p_to[i] - p_from[i];
			// Large enough to leave the box at once, and no infinity, which would make 0 * inverse undefined.
			inverse_length[i] = std::abs(length) < real_t(1e-30) ? real_t(1e30) : 1 / length;
		}
	}

	bool meets(const BVHABB &p_box) const {
		const Vector3 a = (p_box.min - from) * inverse_length, b = (-p_box.neg_max - from) * inverse_length;
		const real_t enters = MAX(MAX(MIN(a.x, b.x), MIN(a.y, b.y)), MAX(MIN(a.z, b.z), real_t(0)));
		const real_t leaves = MIN(MIN(MAX(a.x, b.x), MAX(a.y, b.y)), MIN(MAX(a.z, b.z), real_t(1)));
		// What rounding takes away must not hide a flat box.
		return enters <= leaves * real_t(1.000001) + real_t(1e-7);
	}
	bool contains(const BVHABB &) const { return false; }
};
