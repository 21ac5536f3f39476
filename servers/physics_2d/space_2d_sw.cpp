/*
 * Keeps the record of one world and turns what the broad phase finds into work for the simulation.
 * When two shapes come near each other, the pair callback makes the constraint that fits their
 * kinds, and the unpair callback frees it. `begin_step` and `run_queries` empty the lists on which
 * bodies and areas have put themselves, and `cull_body_candidates` narrows a rectangle query down
 * to what can stop a body.
 */
#include "servers/physics_2d/space_2d_sw.h"

#include "core/engine/project_settings.h"
#include "servers/physics_2d/area_pair_2d_sw.h"
#include "servers/physics_2d/body_pair_2d_sw.h"

// The sleep settings start from the project's values and can then be changed for each space with
// `set_param`. The angular default is 8 degrees in radians, about 0.14.
Space2DSW::Space2DSW() :
		broadphase(BroadPhase2DSW::factory()), direct_state(memnew(Physics2DDirectSpaceStateSW)),
		body_linear_velocity_sleep_threshold(global_def_hidden("physics/2d/sleep_threshold_linear", 2, 2.0)),
		body_angular_velocity_sleep_threshold(global_def_hidden("physics/2d/sleep_threshold_angular", 2, 8.0 / 180.0 * Math_PI)),
		body_time_to_sleep(global_def_hidden("physics/2d/time_before_sleep", 2, 0.5)) {
	ProjectSettings::get_singleton()->set_custom_property_info("physics/2d/time_before_sleep",
			PropertyInfo(Variant::REAL, "physics/2d/time_before_sleep", PROPERTY_HINT_RANGE, "0,5,0.01,or_greater"));
	broadphase->set_pair_callback(_pair_callback, this);
	broadphase->set_unpair_callback(_unpair_callback, this);
	direct_state->space = this;
}

Space2DSW::~Space2DSW() {
	memdelete(broadphase);
	memdelete(direct_state);
}

// What this returns comes back to `_unpair_callback` as `p_data`, so the constraint lives as long
// as the pair. Null means that the masks rule the pair out; it is then not counted either.
void *Space2DSW::_pair_callback(CollisionObject2DSW *p_a, int p_subindex_a, CollisionObject2DSW *p_b, int p_subindex_b, void *p_self) {
	if (!p_a->test_collision_mask(p_b)) {
		return nullptr;
	}
	++static_cast<Space2DSW *>(p_self)->collision_pairs;

	// The broad phase hands the pointer back as it is: it must be that of the base.
	Constraint2DSW *constraint;
	const bool is_a_body = p_a->get_kind() == CollisionObject2DSW::KIND_BODY, is_b_body = p_b->get_kind() == CollisionObject2DSW::KIND_BODY;
	if (is_a_body && is_b_body) {
		constraint = memnew(BodyPair2DSW(static_cast<Body2DSW *>(p_a), p_subindex_a, static_cast<Body2DSW *>(p_b), p_subindex_b));
	} else if (is_a_body) {
		constraint = memnew(AreaPair2DSW(static_cast<Body2DSW *>(p_a), p_subindex_a, static_cast<Area2DSW *>(p_b), p_subindex_b));
	} else if (is_b_body) {
		// The pair takes its body first, so objects and shape indices both change places.
		constraint = memnew(AreaPair2DSW(static_cast<Body2DSW *>(p_b), p_subindex_b, static_cast<Area2DSW *>(p_a), p_subindex_a));
	} else {
		constraint = memnew(Area2Pair2DSW(static_cast<Area2DSW *>(p_b), p_subindex_b, static_cast<Area2DSW *>(p_a), p_subindex_a));
	}
	return constraint;
}

void Space2DSW::_unpair_callback(CollisionObject2DSW *, int, CollisionObject2DSW *, int, void *p_data, void *p_self) {
	// Goes by the pointer and not by the masks, so that a mask changed in the meantime can't upset
	// the count or leak a constraint.
	if (p_data) {
		--static_cast<Space2DSW *>(p_self)->collision_pairs;
		memdelete(static_cast<Constraint2DSW *>(p_data));
	}
}

void Space2DSW::add_object(CollisionObject2DSW *p_object) {
	FAIL_IF(objects.has(p_object));
	// The set is sorted by RID, so the object must have its own before it is added and keep it
	// until it is removed.
	objects.insert(p_object);
}

void Space2DSW::remove_object(CollisionObject2DSW *p_object) {
	FAIL_IF(!objects.has(p_object));
	objects.erase(p_object);
}

void Space2DSW::set_param(Physics2DServer::SpaceParameter p_param, real_t p_value) {
	switch (p_param) {
		case Physics2DServer::SPACE_PARAM_CONTACT_RECYCLE_RADIUS: contact_recycle_radius = p_value; break;
		case Physics2DServer::SPACE_PARAM_CONTACT_MAX_SEPARATION: contact_max_separation = p_value; break;
		case Physics2DServer::SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION: body_max_allowed_penetration = p_value; break;
		case Physics2DServer::SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD: body_linear_velocity_sleep_threshold = p_value; break;
		case Physics2DServer::SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD: body_angular_velocity_sleep_threshold = p_value; break;
		case Physics2DServer::SPACE_PARAM_BODY_TIME_TO_SLEEP: body_time_to_sleep = p_value; break;
		case Physics2DServer::SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS: constraint_default_bias = p_value; break;
		case Physics2DServer::SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH: test_motion_min_contact_depth = p_value; break;
	}
}

// A parameter without a case gives 0.
real_t Space2DSW::get_param(Physics2DServer::SpaceParameter p_param) const {
	switch (p_param) {
		case Physics2DServer::SPACE_PARAM_CONTACT_RECYCLE_RADIUS: return contact_recycle_radius;
		case Physics2DServer::SPACE_PARAM_CONTACT_MAX_SEPARATION: return contact_max_separation;
		case Physics2DServer::SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION: return body_max_allowed_penetration;
		case Physics2DServer::SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD: return body_linear_velocity_sleep_threshold;
		case Physics2DServer::SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD: return body_angular_velocity_sleep_threshold;
		case Physics2DServer::SPACE_PARAM_BODY_TIME_TO_SLEEP: return body_time_to_sleep;
		case Physics2DServer::SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS: return constraint_default_bias;
		case Physics2DServer::SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH: return test_motion_min_contact_depth;
	}
	return 0;
}

void Space2DSW::begin_step() {
	// New debug contacts overwrite the old ones from the front; the room for them stays.
	debug_contact_count = 0;
	while (SelfList<Body2DSW> *first = inertia_pending_bodies.first()) {
		first->self()->update_mass_properties();
		// The loop always takes the first body, so it ends only because each one is removed.
		inertia_pending_bodies.remove(first);
	}
}

void Space2DSW::run_queries(const MainFirstMutex &p_lock) {
	// Each leaves its list first, so that its receiver can have it listed again.
	while (SelfList<Body2DSW> *first = state_query_bodies.first()) {
		state_query_bodies.remove(first);
		first->self()->run_state_query(p_lock);
	}
	// A body that an area's receiver lists again waits for the next call, since the loop over
	// bodies is done. One listed by a body's receiver is still called in this one.
	while (SelfList<Area2DSW> *first = monitor_query_areas.first()) {
		monitor_query_areas.remove(first);
		first->self()->run_monitor_queries(p_lock);
	}
}

// Sorts the results in place: candidates gather at the front, and the return value is their
// number. The entries hold only until the next query, which writes to the same arrays. A body can
// appear several times, once for each of its shapes in the rectangle.
int Space2DSW::cull_body_candidates(Body2DSW *p_body, const Rect2 &p_rect) {
	int amount = broadphase->query_rect(p_rect, query_results, QUERY_RESULT_MAX, query_subindices);
	for (int i = 0; i < amount;) {
		const CollisionObject2DSW *object = query_results[i];
		// The kind is tested before the cast to a body, which would be wrong for an area. An
		// exception on either side is enough to drop the pair.
		const bool is_candidate = object != p_body && object->get_kind() == CollisionObject2DSW::KIND_BODY &&
				object->test_collision_mask(p_body) && !static_cast<const Body2DSW *>(object)->has_exception(p_body->get_self()) &&
				!p_body->has_exception(object->get_self()) && !object->is_shape_set_as_disabled(query_subindices[i]);
		if (is_candidate) {
			++i;
		} else {
			// The last entry takes the place of the rejected one, and `i` stays so that it is
			// tested too. With [self, B, C], self is swapped with C and the amount falls to 2;
			// then C and B are tested at 0 and 1.
			--amount;
			SWAP(query_results[i], query_results[amount]);
			// Moves along with its object, or the index would name a shape of another one.
			SWAP(query_subindices[i], query_subindices[amount]);
		}
	}
	return amount;
}
