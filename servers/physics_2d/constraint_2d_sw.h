// What the step sets up and solves between bodies: contacts, joints, and the pairs that tell areas who is inside.
//
// The broad phase owns contacts and area pairs, the server owns joints. Each registers with its bodies or areas and takes itself
// out again when it is deleted.
#pragma once

#include "core/containers/rid.h"
#include "servers/physics_common/constraint_map.h"

class Body2DSW;

class Constraint2DSW : public RID_Data, public CreationOrdered {
public:
	// Null and 0 for one that joins no bodies. The array belongs to the derived object; a body that is gone is null.
	Body2DSW **const bodies;
	const int body_count;
	// Whether the constrained bodies share an island.
	static constexpr bool is_link = true;

	// The step's: its number when it last gathered the constraint, and the lists that it made then.
	uint64_t island_tag = 0;
	Constraint2DSW *next_in_island = nullptr;
	Constraint2DSW *next_island = nullptr;

	// Whether the joint keeps its bodies from colliding with each other.
	bool collisions_disabled = true;
	// Whether they ignore each other because of it. A new joint says that they do before anybody has seen to it.
	bool keeps_exceptions = false;
	RID self;

	explicit Constraint2DSW(Body2DSW **p_bodies = nullptr, int p_body_count = 0) : bodies(p_bodies), body_count(p_body_count) {}
	Constraint2DSW(const Constraint2DSW &) = delete;
	Constraint2DSW &operator=(const Constraint2DSW &) = delete;

	// A body says this to everything in its constraint map when it is deleted.
	void detach_body(const Body2DSW *p_body) {
		for (int i = 0; i < body_count; ++i) {
			if (bodies[i] == p_body) {
				bodies[i] = nullptr;
			}
		}
	}

	// Once a step. False when there is nothing to solve in this one.
	virtual bool setup(real_t p_step) = 0;
	// One round of impulses.
	virtual void solve(real_t p_step) = 0;
	// Between two steps: a body that it belongs to, and that the step doesn't come to, was moved or changed; an area pulls differently now.
	virtual void body_changed() {}
	virtual void area_forces_changed() {}
};
