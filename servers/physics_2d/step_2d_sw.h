// Advances a space by one fixed step: forces, islands, constraints, velocities, sleep. The server has one of these for all spaces.
//
// An island is what awake bodies reach over contacts and joints; static and kinematic bodies end it. Islands are solved one after
// the other and sleep or wake as a whole. They are chains through the bodies and constraints themselves, so a step allocates nothing
// for them, and marks on those that this step has gathered need no clearing, since its number never comes again.
#pragma once

#include "servers/physics_2d/body_2d_sw.h"

class Constraint2DSW;
class Space2DSW;

class StepSolver2DSW {
	// What is left to walk of a body's constraints.
	struct GatherFrame {
		const ConstraintMap<Constraint2DSW>::Entry *next;
		const ConstraintMap<Constraint2DSW>::Entry *end;
	};

	uint64_t step_counter = 1;
	// Grows with the deepest chain met so far.
	LocalVector<GatherFrame> gather_stack;

	void _gather_island(const Space2DSW *p_space, Body2DSW *p_body, Body2DSW *&r_bodies, Constraint2DSW *&r_constraints);
	Constraint2DSW *_setup_islands(Constraint2DSW *p_islands, real_t p_step) const;

public:
	// Iterations are rounds over the constraints of each island.
	void step(Space2DSW *p_space, real_t p_step, int p_iterations);
};
