/*
 * Takes a space through one step in fixed phases: integrate forces, gather islands, set up and
 * solve constraints, integrate velocities, then let each island sleep or wake as a whole. Bodies
 * and constraints that were gathered carry the number in `_step`, so raising it at the end
 * outdates all marks at once. `_gather_island` builds the chains, `_solve_island` takes the
 * constraint chains apart as it goes, and `_check_suspend` walks the body chains, which stay whole
 * until then.
 */
#include "servers/physics/stepper_sw.h"

#include "core/os/os.h"

// A constraint of priority p takes part in p rounds. More than these would only hold up the program.
static constexpr int MAX_ROUNDS = 256;

// Walks depth first from `p_body` with a stack of its own instead of recursion, so a long chain of
// bodies can't exhaust the call stack. Both chains grow at the head, so the last one found comes
// first.
void StepperSW::_gather_island(BodySW *p_body, BodySW *&r_island, ConstraintSW *&r_constraint_island) {
	// The mark is set on entering, not on leaving, so that a ring of bodies can't enter one of
	// them twice.
	const auto enter = [&](BodySW *p_entered) {
		p_entered->island_step = _step;
		p_entered->island_next = r_island;
		r_island = p_entered;
		_gather_stack.push_back({ p_entered, 0 });
	};
	enter(p_body);
	while (!_gather_stack.empty()) {
		GatherFrame &frame = _gather_stack[_gather_stack.size() - 1];
		const ConstraintMap &constraints = frame.body->constraint_map;
		if (frame.next_constraint == constraints.size()) {
			_gather_stack.remove(_gather_stack.size() - 1);
			continue;
		}
		// The counter goes up before `enter` can push: a push may move the frames in memory, and
		// `frame` must not be used after it.
		const auto [constraint, index] = constraints[frame.next_constraint++];
		if (constraint->island_step == _step) {
			continue;
		}
		BodySW *other = nullptr;
		// With two bodies, `1 - index` is the far end: index 0 gives 1, index 1 gives 0.
		if (constraint->body_count == 2) {
			other = constraint->bodies[1 - index];
			// A joint outlives its bodies, and they may be in different spaces.
			if (!other || other->get_space() != p_body->get_space()) {
				continue;
			}
		}
		constraint->island_step = _step;
		constraint->island_next = r_constraint_island;
		r_constraint_island = constraint;
		// A body that isn't dynamic is not entered from here, so it can't join what touches it on
		// different sides into one island.
		if (constraint->is_link && other->island_step != _step && other->is_dynamic()) {
			enter(other);
		}
	}
}

// A constraint of priority 3 is solved in rounds 1, 2 and 3 and then unlinked; one of priority 1
// or less gets a single round. The rounds end early once the chain is empty.
void StepperSW::_solve_island(ConstraintSW *p_island, int p_iterations, real_t p_delta) {
	for (int round = 1; p_island && round <= MAX_ROUNDS; ++round) {
		for (int i = 0; i < p_iterations; ++i) {
			for (ConstraintSW *constraint = p_island; constraint; constraint = constraint->island_next) {
				constraint->solve(p_delta);
			}
		}
		// `link` points at the pointer that leads to the current constraint, so the head is
		// unlinked like any other. Only the local head changes; the caller's list of islands stays
		// as it is.
		ConstraintSW **link = &p_island;
		while (ConstraintSW *constraint = *link) {
			if (constraint->priority <= round) {
				*link = constraint->island_next;
			} else {
				link = &constraint->island_next;
			}
		}
	}
}

void StepperSW::_check_suspend(BodySW *p_island, real_t p_delta) {
	bool can_sleep = true;
	for (BodySW *body = p_island; body; body = body->island_next) {
		// Every body counts how long it has been still.
		can_sleep = body->sleep_test(p_delta) && can_sleep;
	}
	for (BodySW *body = p_island; body; body = body->island_next) {
		// Acts only where the state differs from the verdict: awake in an island that may sleep,
		// or asleep in one that may not.
		if (body->is_dynamic() && body->is_active() == can_sleep) {
			body->set_active(!can_sleep);
		}
	}
}

void StepperSW::step(SpaceSW *p_space, real_t p_delta, int p_iterations) {
	// Written as a negation so that NaN is turned away as well.
	if (!(p_delta > 0)) {
		return;
	}
	p_space->lock();
	p_space->prepare_step();
	uint64_t phase_begin = OS::get_singleton()->get_ticks_usec();
	const auto end_phase = [&](SpaceSW::ElapsedTime p_phase) {
		const uint64_t now = OS::get_singleton()->get_ticks_usec();
		p_space->set_elapsed_time(p_phase, now - phase_begin);
		phase_begin = now;
	};

	int active_objects = 0;
	bool has_continuous_cd = false;
	for (const SelfList<BodySW> *item = p_space->get_active_body_list().first(); item; item = item->next()) {
		item->self()->integrate_forces(p_delta);
		has_continuous_cd |= item->self()->is_continuous_collision_detection_enabled();
		++active_objects;
	}
	p_space->set_active_objects(active_objects);
	if (has_continuous_cd) {
		// What lies on the way must be known before the body is past it.
		p_space->update_broad_phase();
	}
	end_phase(SpaceSW::ELAPSED_TIME_INTEGRATE_FORCES);

	BodySW *body_islands = nullptr;
	ConstraintSW *constraint_islands = nullptr;
	int island_count = 0;
	// A body that an earlier one reached already belongs to an island. Sleeping bodies start none
	// but are drawn in through links.
	for (const SelfList<BodySW> *item = p_space->get_active_body_list().first(); item; item = item->next()) {
		if (item->self()->island_step == _step) {
			continue;
		}
		BodySW *island = nullptr;
		ConstraintSW *constraint_island = nullptr;
		_gather_island(item->self(), island, constraint_island);
		island->island_list_next = body_islands;
		body_islands = island;
		// A body without constraints still needs its sleep test, but gives the solver nothing and
		// isn't counted as an island.
		if (constraint_island) {
			constraint_island->island_list_next = constraint_islands;
			constraint_islands = constraint_island;
			++island_count;
		}
	}
	p_space->set_island_count(island_count);

	// Areas that moved look at all they touch, awake or not.
	while (SelfList<AreaSW> *item = p_space->get_moved_area_list().first()) {
		for (const ConstraintMap::Entry &entry : item->self()->get_constraints()) {
			ConstraintSW *constraint = entry.constraint;
			// What an island holds already is set up there. The rest become chains of one, so the
			// old `island_next` must be cleared.
			if (constraint->island_step != _step) {
				constraint->island_step = _step;
				constraint->island_next = nullptr;
				constraint->island_list_next = constraint_islands;
				constraint_islands = constraint;
			}
		}
		p_space->remove_from_moved_area_list(item);
	}
	end_phase(SpaceSW::ELAPSED_TIME_GENERATE_ISLANDS);

	for (ConstraintSW *island = constraint_islands; island; island = island->island_list_next) {
		for (ConstraintSW *constraint = island; constraint; constraint = constraint->island_next) {
			constraint->setup(p_delta);
		}
	}
	end_phase(SpaceSW::ELAPSED_TIME_SETUP_CONSTRAINTS);

	for (ConstraintSW *island = constraint_islands; island; island = island->island_list_next) {
		_solve_island(island, p_iterations, p_delta);
	}
	end_phase(SpaceSW::ELAPSED_TIME_SOLVE_CONSTRAINTS);

	for (const SelfList<BodySW> *item = p_space->get_active_body_list().first(); item;) {
		// A kinematic body that came to rest leaves the list.
		BodySW *body = item->self();
		item = item->next();
		body->integrate_velocities(p_delta);
	}
	// Goes through the islands, not the active list, because putting bodies to sleep or waking
	// them can change that list.
	for (BodySW *island = body_islands; island; island = island->island_list_next) {
		_check_suspend(island, p_delta);
	}
	end_phase(SpaceSW::ELAPSED_TIME_INTEGRATE_VELOCITIES);

	p_space->update_broad_phase();
	p_space->unlock();
	++_step;
}
