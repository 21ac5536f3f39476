#include "servers/physics_3d/stepper_sw.h"

#include "servers/physics_3d/body_pair_sw.h"

// A constraint of priority p takes part in p rounds. More than these would only hold up the program.
static constexpr int MAX_ROUNDS = 256;

// An island may be larger than the caches, so the memory of constraints is asked for a little before their turn. Most are body pairs;
// asking beyond the end of smaller ones does no harm.
static ALWAYS_INLINE void prefetch(const ConstraintSW *p_constraint) {
	const char *memory = reinterpret_cast<const char *>(p_constraint);
	for (size_t offset = 0; offset < sizeof(BodyPairSW); offset += 64) {
		__builtin_prefetch(memory + offset);
	}
}
static constexpr int PREFETCH_DISTANCE = 2;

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
		if (gatherer.has(item->self())) {
			continue;
		}
		const uint32_t begin = constraints.size();
		BodySW *island = gatherer.gather(item->self(), [&](ConstraintSW *p_constraint) { constraints.push_back(p_constraint); });
		island->island_list_next = body_islands;
		body_islands = island;
		if (constraints.size() > begin) {
			islands.push_back({ begin, constraints.size() });
		}
	}
	p_space->set_island_count(int(islands.size()));

	// Areas that moved look at all they touch, awake or not.
	while (SelfList<AreaSW> *item = p_space->get_moved_area_list().first()) {
		for (const auto &[constraint, index] : item->self()->get_constraints()) {
			if (gatherer.take(constraint)) {
				islands.push_back({ constraints.size(), constraints.size() + 1 });
				constraints.push_back(constraint);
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
		gatherer.put_to_sleep(island, [&](BodySW *p_body) { return p_body->sleep_test(p_delta); });
	}
	clock.end_stage(StepClock::STAGE_INTEGRATE_VELOCITIES);

	p_space->update_broad_phase();
	p_space->unlock();
	gatherer.end_step();
}
