// Seams between the pieces of a floor. A body stands a little inside what bears it, so that the side of the next piece seems to be in its
// way: it would stumble over a floor that is flat.
#pragma once

#include "core/base/typedefs.h"

// The way out of what a body overlaps most, of all that doesn't move.
template <typename V>
class WayOut {
	V last;
	V current;

public:
	void begin_step() {
		last = current;
		current = V();
	}
	void add(const V &p_way) {
		if (p_way.length_squared() > current.length_squared()) {
			current = p_way;
		}
	}
	// Of the whole last step.
	const V &get() const { return last; }
};

// Of two normals, about a degree apart at most.
template <typename V>
bool is_same_surface(const V &p_a, const V &p_b) {
	return p_a.dot(p_b) > real_t(0.9998);
}

// Tells which contacts of two shapes wouldn't exist if the body stood exactly on the surface of what bears it. Lives for one search.
template <typename V>
class FloorSeams {
	static constexpr int MAX_OBSTACLES = 8;
	const V direction;
	const V way;
	bool is_searched = false;
	int obstacle_count = 0;
	// The normals of contacts that there are even then.
	V obstacles[MAX_OBSTACLES];

	static void _add_obstacle(const V &p_point_a, const V &p_point_b, void *p_self) {
		FloorSeams *self = static_cast<FloorSeams *>(p_self);
		if (self->obstacle_count < MAX_OBSTACLES) {
			self->obstacles[self->obstacle_count++] = (p_point_a - p_point_b).normalized();
		}
	}

public:
	// The body's way out, turned to move the first shape; zero when nothing is a seam. That far over a surface the body certainly doesn't
	// touch it.
	FloorSeams(const V &p_way_out, real_t p_clearance) : direction(p_way_out.normalized()), way(p_way_out + direction * p_clearance) {}

	// The normal leads from the second shape's point to the first one's. `collide(way, callback, userdata)` looks for contacts with the
	// first shape moved.
	template <typename Collide>
	bool has(const V &p_normal, Collide p_collide) {
		if (direction == V() || is_same_surface(-p_normal, direction)) {
			return false;
		}
		if (!is_searched) {
			is_searched = true;
			p_collide(way, _add_obstacle, this);
		}
		for (int i = 0; i < obstacle_count; ++i) {
			if (is_same_surface(obstacles[i], p_normal)) {
				return false;
			}
		}
		return obstacle_count < MAX_OBSTACLES;
	}
};
