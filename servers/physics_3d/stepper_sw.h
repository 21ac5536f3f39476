// Advances one space by one step. The server owns one stepper for all spaces.
//
// Bodies that constraints link form islands, which are solved and put to sleep as a whole. Static and kinematic bodies link nothing:
// two boxes on one floor are two islands. The arrays keep their room from step to step, so that a step seldom takes memory.
#pragma once

#include "core/containers/local_vector.h"
#include "servers/physics_3d/space_sw.h"

class StepperSW {
	// Marks what was gathered in this step. New objects carry 0.
	uint64_t step_counter = 1;

	// Constraints of the current step, island after island; each island is solved from its end to its beginning.
	struct Island {
		uint32_t begin;
		uint32_t end;
	};
	LocalVector<ConstraintSW *> constraints;
	LocalVector<Island> islands;

	// Bodies whose constraints are being looked at: as many as a chain has links.
	struct GatherFrame {
		BodySW *body;
		uint32_t next_constraint;
	};
	LocalVector<GatherFrame> gather_stack;

	void _gather_constraint(ConstraintSW *p_constraint);
	void _gather_island(BodySW *p_body, BodySW *&r_island);
	// Both keep only the constraints that are still to be solved.
	void _setup_island(Island &r_island, real_t p_delta);
	void _solve_island(Island p_island, int p_iterations, real_t p_delta);
	void _check_suspend(BodySW *p_island, real_t p_delta);

public:
	// A step that is not above 0 moves nothing.
	void step(SpaceSW *p_space, real_t p_delta, int p_iterations);
};
