// What the step of a space solves between bodies: joints, contact pairs and area pairs.
//
// The server makes and deletes joints, the space makes and deletes pairs as the broad phase reports them. Each registers itself
// with its bodies (`BodySW::add_constraint`) when it is made.
#pragma once

#include "core/containers/rid.h"
#include "servers/physics_common/constraint_map.h"

class BodySW;

class ConstraintSW : public RID_Data, public CreationOrdered {
	friend class StepperSW;
	template <typename, typename, auto, auto, auto>
	friend class IslandGatherer;

	int body_count;
	int priority = 1;
	// The step that gathered it last.
	uint64_t island_step = 0;

	bool disabled_collisions_between_bodies = true;
	bool was_told_to_disable = false;
	RID self;

protected:
	// The bodies that the constraint links; null where there is none. A body that is freed takes itself out, and from then on the step
	// leaves the constraint alone: `setup` and `solve` only run while all bodies are in the space that steps.
	BodySW *bodies[2];
	// Whether the bodies share an island. A contact pair whose bodies ignore each other clears it.
	bool is_link;

	// Area pairs link no bodies, and leave both out.
	explicit ConstraintSW(BodySW *p_body_a = nullptr, BodySW *p_body_b = nullptr) :
			body_count(p_body_a ? 2 : 0), bodies{ p_body_a, p_body_b }, is_link(p_body_a) {}

public:
	// Once a step. Returns whether there is anything to solve; `solve` only runs then.
	virtual bool setup(real_t p_step) = 0;
	// Once an iteration.
	virtual void solve(real_t p_step) = 0;
	// One of the bodies was moved, changed or taken away between two steps, though it may be asleep.
	virtual void body_changed() {}
	// A body was mirrored, or mirrored back. The turn leads from its old axes to the new ones.
	virtual void body_mirrored(int p_index, const Basis &p_turn) {}
	// Between two steps: an area that it belongs to pulls differently now.
	virtual void area_forces_changed() {}

	BodySW **get_body_ptr() { return bodies; }
	int get_body_count() const { return body_count; }
	void detach_body(int p_index) { bodies[p_index] = nullptr; }

	// The number of successive rounds of iterations in which the constraint takes part; 1 or less means 1.
	void set_priority(int p_priority) { priority = p_priority; }
	int get_priority() const { return priority; }
	// Only remembers the setting: the server keeps the exceptions of the bodies.
	void disable_collisions_between_bodies(bool p_disabled) { disabled_collisions_between_bodies = was_told_to_disable = p_disabled; }
	bool is_disabled_collisions_between_bodies() const { return disabled_collisions_between_bodies; }
	// Whether its bodies ignore each other because of it. A new joint says that they do before anybody has seen to it.
	bool keeps_exceptions() const { return was_told_to_disable; }

	void set_self(const RID &p_self) { self = p_self; }
	RID get_self() const { return self; }
};
