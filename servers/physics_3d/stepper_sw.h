// Advances one space by one step. The server owns one stepper for all spaces.
//
// Bodies that constraints link form islands, which are solved and put to sleep as a whole. Static and kinematic bodies link nothing:
// two boxes on one floor are two islands. The arrays keep their room from step to step, so that a step seldom takes memory.
#pragma once

#include "core/containers/local_vector.h"
#include "servers/physics_3d/space_sw.h"
#include "servers/physics_common/island_gatherer.h"

class StepperSW {
	IslandGatherer<BodySW, ConstraintSW, &BodySW::island_step, &ConstraintSW::island_step, &BodySW::island_next> gatherer;

	// Constraints of the current step, island after island; each island is solved from its end to its beginning.
	struct Island {
		uint32_t begin;
		uint32_t end;
	};
	LocalVector<ConstraintSW *> constraints;
	LocalVector<Island> islands;

	// Both keep only the constraints that are still to be solved.
	void _setup_island(Island &r_island, real_t p_delta);
	void _solve_island(Island p_island, int p_iterations, real_t p_delta);

public:
	// A step that is not above 0 moves nothing.
	void step(SpaceSW *p_space, real_t p_delta, int p_iterations);
};
