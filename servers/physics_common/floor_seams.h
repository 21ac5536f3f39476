// Seams between the pieces of a floor. A body stands a little inside what bears it, so that the side of the next piece seems to be in its
// way: it would stumble over a floor that is flat.
#pragma once

#include "core/base/typedefs.h"

// Of two normals, about a degree apart at most.
template <typename V>
bool is_same_surface(const V &p_a, const V &p_b) {
	return p_a.dot(p_b) > real_t(0.9998);
}

// The ways out of what a body overlaps most, of all that doesn't move: a floor, and a wall that it slides along.
template <typename V>
class WaysOut {
	static constexpr int COUNT = 2;

	V last[COUNT];
	V current[COUNT];

public:
	void begin_step() {
		for (int i = 0; i < COUNT; ++i) {
			last[i] = current[i];
			current[i] = V();
		}
	}
	void add(const V &p_way) {
		const real_t length = p_way.length_squared(), first = current[0].length_squared(), dot = p_way.dot(current[0]);
		// Within some 25 degrees it is the same floor.
		const bool is_first = first == 0 || (dot > 0 && dot * dot > real_t(0.8) * length * first);
		V &known = current[is_first ? 0 : 1];
		if (length > known.length_squared()) {
			known = p_way;
		}
		if (current[1].length_squared() > current[0].length_squared()) {
			SWAP(current[0], current[1]);
		}
	}
	// Of the whole last step, the longest first.
	const V &get(int p_index) const { return last[p_index]; }
	// Whether nothing bore the body in the last step.
	bool is_arriving() const { return last[0] == V(); }

	// A body that falls on a floor is so deep in it at first that the shortest way out of the next piece may lead aside. Once all contacts
	// of the step are known, takes those away that such a piece has. `project(axis, min, max)` tells the ranges of the body's shape and of
	// the piece, `get_way(contact)` the direction of the way out.
	template <typename Contact, typename Project, typename GetWay>
	void leave_out_seams_of_arrival(Contact *r_contacts, int &r_count, real_t p_clearance, Project p_project, GetWay p_get_way) {
		const real_t depth = current[0].length();
		const V up = current[0] / depth;
		real_t min[2], max[2];
		p_project(up, min, max);
		// What is in by more than a quarter needs everything that may still hold it.
		if (max[1] > min[0] + depth + p_clearance || depth > (max[0] - min[0]) * real_t(0.25)) {
			return;
		}
		for (int i = r_count; i-- > 0;) {
			const V way = p_get_way(r_contacts[i]);
			if (!is_same_surface(way, up)) {
				r_contacts[i] = r_contacts[--r_count];
				if (is_same_surface(way, current[1].normalized())) {
					current[1] = V();
				}
			}
		}
	}
};

// Tells which contacts of two shapes wouldn't exist if the body stood exactly on the surface of what bears it. Lives for one search.
template <typename V>
class FloorSeams {
	static constexpr int MAX_OBSTACLES = 8;

	V directions[2];
	V way;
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
	// For a narrow phase that tells the way out, too.
	static void _add_obstacle(const V &p_point_a, const V &p_point_b, const V &, void *p_self) {
		_add_obstacle(p_point_a, p_point_b, p_self);
	}

public:
	// One of the bodies can move; with two or none that can, nothing is a seam. That far over a surface a body certainly doesn't touch it.
	template <typename Body>
	FloorSeams(const Body &p_first, const Body &p_second, real_t p_clearance) {
		if (p_first.is_dynamic() == p_second.is_dynamic()) {
			return;
		}
		const bool is_first = p_first.is_dynamic();
		const WaysOut<V> &ways = is_first ? p_first.ways_out : p_second.ways_out;
		for (int i = 0; i < 2; ++i) {
			// As the first shape would have to go.
			const V way_i = is_first ? ways.get(i) : -ways.get(i);
			directions[i] = way_i.normalized();
			const V whole = way_i + directions[i] * p_clearance;
			const real_t missing = whole.length() - way.dot(directions[i]);
			way += directions[i] * MAX(missing, real_t(0));
		}
	}

	const V &get_way() const { return way; }

	// The normal leads from the second shape's point to the first one's. `collide(way, callback, userdata)` looks for contacts with the
	// first shape moved.
	template <typename Collide>
	bool has(const V &p_normal, Collide p_collide) {
		if (way == V() || is_same_surface(-p_normal, directions[0]) || is_same_surface(-p_normal, directions[1])) {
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
