// Advances one space by one step. The server owns one stepper for all spaces.
//
// Bodies that constraints link form islands, which are solved and put to sleep as a whole. Static and kinematic bodies link nothing:
// two boxes on one floor are two islands. The islands are chains through the bodies and constraints themselves, so a step takes no
// memory.
#pragma once

#include "core/local_vector.h"
#include "servers/physics/space_sw.h"

class StepperSW {
	// Marks what was gathered in this step. New objects carry 0.
	uint64_t _step = 1;

	struct GatherFrame {
		BodySW *body;
		uint32_t next_constraint;
	};
	// Empty between steps; an island can be as long as a chain has links.
	LocalVector<GatherFrame> _gather_stack;

	void _gather_island(BodySW *p_body, BodySW *&r_island, ConstraintSW *&r_constraint_island);
	void _solve_island(ConstraintSW *p_island, int p_iterations, real_t p_delta);
	void _check_suspend(BodySW *p_island, real_t p_delta);

public:
	// A step that is not above 0 moves nothing.
	void step(SpaceSW *p_space, real_t p_delta, int p_iterations);
};
