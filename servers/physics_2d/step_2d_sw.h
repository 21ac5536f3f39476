// Advances a space by one fixed step: forces, islands, constraints, velocities, sleep. The server has one of these for all spaces.
//
// Islands are solved one after the other. They are chains through the bodies and constraints themselves, so a step allocates nothing for
// them.
#pragma once

#include "servers/physics_2d/body_2d_sw.h"
#include "servers/physics_common/island_gatherer.h"

class Space2DSW;

class StepSolver2DSW {
	IslandGatherer<Body2DSW, Constraint2DSW, &Body2DSW::island_tag, &Constraint2DSW::island_tag, &Body2DSW::next_in_island> gatherer;

	Constraint2DSW *_setup_islands(Constraint2DSW *p_islands, real_t p_step) const;

public:
	// Iterations are rounds over the constraints of each island.
	void step(Space2DSW *p_space, real_t p_step, int p_iterations);
};
