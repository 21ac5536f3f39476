/*
 * Advances a space by one time step while holding it locked. Forces change the velocities first;
 * then bodies linked by constraints are gathered into islands, the constraints are set up and
 * solved, and the resulting velocities move the bodies. Islands are linked lists threaded through
 * the constraints and bodies themselves: next_in_island joins the constraints of one, and
 * next_island, on the first member, leads to the next.
 */
#include "servers/physics_2d/step_2d_sw.h"

#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

// Fetches what a constraint is made of while the one before it is at work: in a large pile they don't all fit into the cache.
static ALWAYS_INLINE void _prefetch(const Constraint2DSW *p_constraint) {
	if (const char *memory = reinterpret_cast<const char *>(p_constraint)) {
		// Touches offsets 0, 64, 128 and 192. The null check above covers the end of an island,
		// where no constraint follows.
		for (int offset = 0; offset < 256; offset += 64) {
			__builtin_prefetch(memory + offset);
		}
	}
}

// Leaves out the constraints that have nothing to solve, and the islands that have none left.
Constraint2DSW *StepSolver2DSW::_setup_islands(Constraint2DSW *p_islands, real_t p_step) const {
	Constraint2DSW *first_island = nullptr;
	Constraint2DSW **island_end = &first_island;
	for (Constraint2DSW *island = p_islands; island;) {
		Constraint2DSW *next_island = island->next_island;
		Constraint2DSW *head = nullptr;
		Constraint2DSW **end = &head;
		for (Constraint2DSW *constraint = island; constraint;) {
			Constraint2DSW *next = constraint->next_in_island;
			_prefetch(next);
			if (constraint->setup(p_step)) {
				*end = constraint;
				// Relinks in place: if B of A, B, C has nothing to solve, A comes to point at C.
				// If A drops out, B becomes the head and the island's link moves to it.
				end = &constraint->next_in_island;
			}
			constraint = next;
		}
		*end = nullptr;
		if (head) {
			*island_end = head;
			island_end = &head->next_island;
		}
		island = next_island;
	}
	*island_end = nullptr;
	return first_island;
}

void StepSolver2DSW::step(Space2DSW *p_space, real_t p_step, int p_iterations) {
	p_space->lock();
	p_space->begin_step();

	StepClock &clock = p_space->clock;
	clock.begin_step();

	p_space->active_objects = 0;
	for (SelfList<Body2DSW> *link = p_space->active_bodies.first(); link; link = link->next()) {
		link->self()->integrate_forces(p_step);
		++p_space->active_objects;
	}
	clock.end_stage(StepClock::STAGE_INTEGRATE_FORCES);

	Body2DSW *body_islands = nullptr;
	Constraint2DSW *constraint_islands = nullptr;
	p_space->island_count = 0;
	for (SelfList<Body2DSW> *link = p_space->active_bodies.first(); link; link = link->next()) {
		if (gatherer.has(link->self())) {
			continue;
		}
		Constraint2DSW *constraints = nullptr;
		Body2DSW *bodies = gatherer.gather(link->self(), [&](Constraint2DSW *p_constraint) {
			p_constraint->next_in_island = constraints;
			constraints = p_constraint;
		});
		bodies->next_island = body_islands;
		body_islands = bodies;
		// Bodies without constraints stay in body_islands for the sleep test below, but don't add
		// to island_count.
		if (constraints) {
			constraints->next_island = constraint_islands;
			constraint_islands = constraints;
			++p_space->island_count;
		}
	}
	while (SelfList<Area2DSW> *first = p_space->moved_areas.first()) {
		for (const auto &[constraint, index] : first->self()->constraints) {
			// Linking a constraint twice would overwrite next_in_island and cut short the island
			// it is already in. Each one taken here forms an island of its own.
			if (gatherer.take(constraint)) {
				constraint->next_in_island = nullptr;
				constraint->next_island = constraint_islands;
				constraint_islands = constraint;
			}
		}
		p_space->moved_areas.remove(first);
	}
	clock.end_stage(StepClock::STAGE_GENERATE_ISLANDS);

	constraint_islands = _setup_islands(constraint_islands, p_step);
	clock.end_stage(StepClock::STAGE_SETUP_CONSTRAINTS);

	for (Constraint2DSW *island = constraint_islands; island; island = island->next_island) {
		// Solving one constraint disturbs its neighbours, so the whole island is gone over
		// repeatedly before the next one begins.
		for (int i = 0; i < p_iterations; ++i) {
			for (Constraint2DSW *constraint = island; constraint; constraint = constraint->next_in_island) {
				_prefetch(constraint->next_in_island);
				constraint->solve(p_step);
			}
		}
	}
	clock.end_stage(StepClock::STAGE_SOLVE_CONSTRAINTS);

	for (SelfList<Body2DSW> *link = p_space->active_bodies.first(); link;) {
		// The body may leave the list.
		SelfList<Body2DSW> *next = link->next();
		link->self()->integrate_velocities(p_step);
		link = next;
	}
	for (Body2DSW *island = body_islands; island; island = island->next_island) {
		gatherer.put_to_sleep(island, [&](Body2DSW *p_body) { return p_body->test_sleep(p_step); });
	}
	clock.end_stage(StepClock::STAGE_INTEGRATE_VELOCITIES);

	// Comes after the bodies have moved and before unlocking, so that later queries look up the
	// new places.
	p_space->get_broadphase()->update();
	p_space->unlock();
	gatherer.end_step();
}
