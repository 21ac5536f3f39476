#include "servers/physics_3d/stepper_sw.h"

#include "servers/physics_3d/body_pair_sw.h"

// A constraint of priority p takes part in p rounds. More than these would only hold up the program.
static constexpr int MAX_ROUNDS = 256;

// An island may be larger than the caches, so the memory of constraints is asked for a little before their turn. Most are body pairs;
// asking beyond the end of smaller ones does no harm.
static _FORCE_INLINE_ void prefetch(const ConstraintSW *p_constraint) {
	const char *memory = reinterpret_cast<const char *>(p_constraint);
	for (size_t offset = 0; offset < sizeof(BodyPairSW); offset += 64) {
		__builtin_prefetch(memory + offset);
	}
}
static constexpr int PREFETCH_DISTANCE = 2;

void StepperSW::_gather_constraint(ConstraintSW *p_constraint) {
	p_constraint->island_step = step_counter;
	constraints.push_back(p_constraint);
}

void StepperSW::_gather_island(BodySW *p_body, BodySW *&r_island) {
	const auto enter = [&](BodySW *p_entered) {
		p_entered->island_step = step_counter;
		p_entered->island_next = r_island;
		r_island = p_entered;
		gather_stack.push_back({ p_entered, 0 });
	};
	enter(p_body);
	while (!gather_stack.empty()) {
		GatherFrame &frame = gather_stack[gather_stack.size() - 1];
		const ConstraintMap<ConstraintSW> &held = frame.body->constraint_map;
		if (frame.next_constraint == held.size()) {
			gather_stack.remove(gather_stack.size() - 1);
			continue;
		}
		const auto [constraint, index] = held[frame.next_constraint++];
		if (constraint->island_step == step_counter) {
			continue;
		}
		BodySW *other = nullptr;
		if (constraint->body_count == 2) {
			other = constraint->bodies[1 - index];
			// A joint outlives its bodies, and they may be in different spaces.
			if (!other || other->get_space() != p_body->get_space()) {
				continue;
			}
		}
		_gather_constraint(constraint);
		if (constraint->is_link && other->island_step != step_counter && other->is_dynamic()) {
			enter(other);
		}
	}
}

void StepperSW::_setup_island(Island &r_island, real_t p_delta) {
	uint32_t kept = r_island.end;
	for (uint32_t i = r_island.end; i > r_island.begin; --i) {
		ConstraintSW *constraint = constraints[i - 1];
		if (i > r_island.begin + PREFETCH_DISTANCE) {
			prefetch(constraints[i - 1 - PREFETCH_DISTANCE]);
		}
		if (constraint->setup(p_delta)) {
			constraints[--kept] = constraint;
		}
	}
	r_island.begin = kept;
}

void StepperSW::_solve_island(Island p_island, int p_iterations, real_t p_delta) {
	for (int round = 1; p_island.begin < p_island.end && round <= MAX_ROUNDS; ++round) {
		ConstraintSW **begin = &constraints[p_island.begin], **end = begin + (p_island.end - p_island.begin);
		for (int i = 0; i < p_iterations; ++i) {
			for (ConstraintSW **constraint = end; constraint != begin;) {
				--constraint;
				if (constraint - begin >= PREFETCH_DISTANCE) {
					prefetch(constraint[-PREFETCH_DISTANCE]);
				}
				(*constraint)->solve(p_delta);
			}
		}
		uint32_t kept = p_island.end;
		for (uint32_t i = p_island.end; i > p_island.begin; --i) {
			if (constraints[i - 1]->priority > round) {
				constraints[--kept] = constraints[i - 1];
			}
		}
		p_island.begin = kept;
	}
}

void StepperSW::_check_suspend(BodySW *p_island, real_t p_delta) {
	bool can_sleep = true;
	for (BodySW *body = p_island; body; body = body->island_next) {
		// Every body counts how long it has been still.
		can_sleep = body->sleep_test(p_delta) && can_sleep;
	}
	for (BodySW *body = p_island; body; body = body->island_next) {
		if (body->is_dynamic() && body->is_active() == can_sleep) {
			body->set_active(!can_sleep);
		}
	}
}

void StepperSW::step(SpaceSW *p_space, real_t p_delta, int p_iterations) {
	if (!(p_delta > 0)) {
		return;
	}
	p_space->lock();
	p_space->prepare_step();
	StepClock &clock = p_space->clock;
	clock.begin_step();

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
	clock.end_stage(StepClock::STAGE_INTEGRATE_FORCES);

	BodySW *body_islands = nullptr;
	constraints.clear();
	islands.clear();
	for (const SelfList<BodySW> *item = p_space->get_active_body_list().first(); item; item = item->next()) {
		if (item->self()->island_step == step_counter) {
			continue;
		}
		const uint32_t begin = constraints.size();
		BodySW *island = nullptr;
		_gather_island(item->self(), island);
		island->island_list_next = body_islands;
		body_islands = island;
		if (constraints.size() > begin) {
			islands.push_back({ begin, constraints.size() });
		}
	}
	p_space->set_island_count(int(islands.size()));

	// Areas that moved look at all they touch, awake or not.
	while (SelfList<AreaSW> *item = p_space->get_moved_area_list().first()) {
		for (const ConstraintMap<ConstraintSW>::Entry &entry : item->self()->get_constraints()) {
			if (entry.constraint->island_step != step_counter) {
				islands.push_back({ constraints.size(), constraints.size() + 1 });
				_gather_constraint(entry.constraint);
			}
		}
		p_space->remove_from_moved_area_list(item);
	}
	clock.end_stage(StepClock::STAGE_GENERATE_ISLANDS);

	// The island found last comes first.
	for (uint32_t i = islands.size(); i > 0; --i) {
		_setup_island(islands[i - 1], p_delta);
	}
	clock.end_stage(StepClock::STAGE_SETUP_CONSTRAINTS);

	for (uint32_t i = islands.size(); i > 0; --i) {
		_solve_island(islands[i - 1], p_iterations, p_delta);
	}
	clock.end_stage(StepClock::STAGE_SOLVE_CONSTRAINTS);

	for (const SelfList<BodySW> *item = p_space->get_active_body_list().first(); item;) {
		// A kinematic body that came to rest leaves the list.
		BodySW *body = item->self();
		item = item->next();
		body->integrate_velocities(p_delta);
	}
	for (BodySW *island = body_islands; island; island = island->island_list_next) {
		_check_suspend(island, p_delta);
	}
	clock.end_stage(StepClock::STAGE_INTEGRATE_VELOCITIES);

	p_space->update_broad_phase();
	p_space->unlock();
	++step_counter;
}
