// What the queries of a space and the motion tests of a body share: a shape slot found by the broad phase, the search for the deepest
// contact, and the sweep of a shape along a motion.
#pragma once

#include "servers/physics_3d/collision_object_sw.h"

class BodySW;

// One shape of an object, where it stands in the world.
struct PlacedShapeSW {
	const CollisionObjectSW *object;
	int index;
	const ShapeSW *shape;
	Transform transform;

	PlacedShapeSW(const CollisionObjectSW *p_object, int p_index) :
			object(p_object), index(p_index), shape(p_object->get_shape(p_index)),
			transform(p_object->get_transform() * p_object->get_shape_transform(p_index)) {}

	// Of the object, at a point in the world; zero for an area.
	Vector3 get_velocity_at(const Vector3 &p_point) const;
};

// Keeps the deepest of the contacts that `add_contact` gets from the narrow phase.
struct RestContactSW {
	// What is tested now, set before each call.
	const PlacedShapeSW *candidate = nullptr;
	int local_shape = 0;
	real_t min_allowed_depth = 0;

	// The deepest so far; without an object there is none.
	real_t depth = 0;
	// On the object that was found, and away from it.
	Vector3 point;
	Vector3 normal;
	const CollisionObjectSW *object = nullptr;
	int shape = 0;
	int best_local_shape = 0;
	Vector3 velocity;

	// Takes a `RestContactSW` as user data.
	static void add_contact(const Vector3 &p_point_a, const Vector3 &p_point_b, const Vector3 &p_way_out, void *p_userdata);
};

struct SweepSW {
	enum Result : int {
		MISSES,
		// The shapes touch before anything moves.
		TOUCHES_AT_START,
		HITS,
	};

	// When it hits: the fractions of the motion between which the contact begins, and, if they are wanted, the closest points of both
	// shapes at the first: the moving one's, then the other's.
	real_t safe = 0;
	real_t unsafe = 1;
	bool wants_points = false;
	Vector3 points[2];

	// The shape moves from its transform. What it meets beyond a fraction of the motion may be left out: `unsafe` of an earlier hit.
	Result run(const ShapeSW *p_shape, const Transform &p_transform, const Vector3 &p_motion, const PlacedShapeSW &p_other,
			real_t p_limit = 1);
};
