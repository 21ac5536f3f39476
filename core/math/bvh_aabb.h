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

// Looks for a direction that separates the segment from the box: their three axes, and what is at right angles to both.
class BVHSegment {
	// Twice the centre, and the whole length.
	Vector3 _centre;
	Vector3 _length;
	Vector3 _abs_length;

public:
	BVHSegment(const Vector3 &p_from, const Vector3 &p_to) : _centre(p_from + p_to), _length(p_to - p_from), _abs_length(_length.abs()) {}

	bool meets(const BVHABB &p_box) const {
		const Vector3 size = -p_box.neg_max - p_box.min;
		const Vector3 offset = _centre - (p_box.min - p_box.neg_max);
		const Vector3 distance = offset.abs();
		// What rounding takes away must not hide a flat box.
		const Vector3 reach = size + distance * real_t(1e-6);
		return (distance.x <= size.x + _abs_length.x) & (distance.y <= size.y + _abs_length.y) & (distance.z <= size.z + _abs_length.z) &&
				(std::abs(_length.y * offset.z - _length.z * offset.y) <= reach.y * _abs_length.z + reach.z * _abs_length.y) &&
				(std::abs(_length.z * offset.x - _length.x * offset.z) <= reach.z * _abs_length.x + reach.x * _abs_length.z) &&
				(std::abs(_length.x * offset.y - _length.y * offset.x) <= reach.x * _abs_length.y + reach.y * _abs_length.x);
	}
	bool contains(const BVHABB &) const { return false; }
};
