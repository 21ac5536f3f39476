/*
 * Keeps the objects and settings of one physics space, and turns overlaps that the broad phase
 * reports into constraints. The constructor registers the pair callbacks; from then on, each
 * overlap whose masks meet gets a pair from one of three pools, and the broad phase keeps its
 * pointer until it hands it back for removal. `run_queries` delivers the pending callbacks of
 * bodies and areas. Motion tests get their candidates from `collect_candidates_for_body`, which
 * works in buffers shared by the whole space.
 */
#include "servers/physics_3d/space_sw.h"

#include "core/containers/element_pool.h"
#include "core/engine/project_settings.h"
#include "servers/physics_3d/area_pair_sw.h"
#include "servers/physics_3d/body_pair_sw.h"

// One pool for each kind of pair. A pair must go back to the pool it came from, so both broad
// phase callbacks have to choose alike.
struct SpaceSW::PairPools {
	ElementPool<BodyPairSW> body_pairs;
	ElementPool<AreaPairSW> area_pairs;
	ElementPool<Area2PairSW> area_2_pairs;
};

SpaceSW::SpaceSW() : pair_pools(memnew(PairPools)) {
	const String time_setting = "physics/3d/time_before_sleep";
	body_linear_velocity_sleep_threshold = global_def("physics/3d/sleep_threshold_linear", 0.1);
	// 8 degrees per second, in radians.
	body_angular_velocity_sleep_threshold = global_def("physics/3d/sleep_threshold_angular", 8.0 / 180.0 * Math_PI);
	body_time_to_sleep = global_def(time_setting, 0.5);
	ProjectSettings::get_singleton()->set_custom_property_info(
			time_setting, PropertyInfo(Variant::REAL, time_setting, PROPERTY_HINT_RANGE, "0,5,0.01,or_greater"));

	broadphase = BroadPhaseSW::create_func();
	broadphase->set_pair_callback(on_broad_phase_pair, this);
	broadphase->set_unpair_callback(on_broad_phase_unpair, this);

	direct_access = memnew(PhysicsDirectSpaceStateSW);
	direct_access->space = this;
}

SpaceSW::~SpaceSW() {
	memdelete(broadphase);
	memdelete(direct_access);
	// The pools go last, because `on_broad_phase_unpair` uses them for as long as the broad phase
	// exists.
	memdelete(pair_pools);
}

void SpaceSW::add_object(CollisionObjectSW *p_object) {
	FAIL_IF(objects.has(p_object));
	objects.insert(p_object);
}

void SpaceSW::remove_object(CollisionObjectSW *p_object) {
	FAIL_IF(!objects.has(p_object));
	objects.erase(p_object);
}

// The one table from parameter to member, for the setter and the getter alike. A null result means
// an unknown parameter: setting it does nothing, and reading it gives 0.
real_t *SpaceSW::_get_param_member(PhysicsServer::SpaceParameter p_param) {
	switch (p_param) {
		case PhysicsServer::SPACE_PARAM_CONTACT_RECYCLE_RADIUS: return &contact_recycle_radius;
		case PhysicsServer::SPACE_PARAM_CONTACT_MAX_SEPARATION: return &contact_max_separation;
		case PhysicsServer::SPACE_PARAM_BODY_MAX_ALLOWED_PENETRATION: return &contact_max_allowed_penetration;
		case PhysicsServer::SPACE_PARAM_BODY_LINEAR_VELOCITY_SLEEP_THRESHOLD: return &body_linear_velocity_sleep_threshold;
		case PhysicsServer::SPACE_PARAM_BODY_ANGULAR_VELOCITY_SLEEP_THRESHOLD: return &body_angular_velocity_sleep_threshold;
		case PhysicsServer::SPACE_PARAM_BODY_TIME_TO_SLEEP: return &body_time_to_sleep;
		case PhysicsServer::SPACE_PARAM_BODY_ANGULAR_VELOCITY_DAMP_RATIO: return &body_angular_velocity_damp_ratio;
		case PhysicsServer::SPACE_PARAM_CONSTRAINT_DEFAULT_BIAS: return &constraint_default_bias;
		case PhysicsServer::SPACE_PARAM_TEST_MOTION_MIN_CONTACT_DEPTH: return &test_motion_min_contact_depth;
		default: return nullptr;
	}
}

void SpaceSW::set_param(PhysicsServer::SpaceParameter p_param, real_t p_value) {
	if (real_t *member = _get_param_member(p_param)) {
		*member = p_value;
	}
}

real_t SpaceSW::get_param(PhysicsServer::SpaceParameter p_param) const {
	// The cast only lets a const method share the table; nothing is written through the pointer.
	const real_t *member = const_cast<SpaceSW *>(this)->_get_param_member(p_param);
	return member ? *member : 0;
}

void SpaceSW::run_queries() {
	const MutexLock lock(CollisionObjectSW::lock);
	const DeletionWatch::Guard guard(deletion_watch);
	while (SelfList<BodySW> *item = state_query_bodies.first()) {
		// Taken off the list before its callback runs, so that the callback can queue it again. It
		// is then visited once more in this same run.
		state_query_bodies.remove(item);
		item->self()->call_queries();
		// A callback may delete this space. No member, not even the list in the loop's condition,
		// may be touched after that.
		if (guard.is_deleted()) {
			return;
		}
	}
	while (SelfList<AreaSW> *item = monitor_query_list.first()) {
		monitor_query_list.remove(item);
		item->self()->call_queries();
		if (guard.is_deleted()) {
			return;
		}
	}
}

void SpaceSW::set_debug_contacts(int p_max_contacts) {
	FAIL_IF(p_max_contacts < 0);
	// A maximum of 0 turns the collection off, as no contact then fits.
	debug_contacts.resize(p_max_contacts);
	debug_contact_count = 0;
}

void SpaceSW::add_debug_contact(const Vector3 &p_point) {
	// Contacts beyond the maximum are dropped.
	if (debug_contact_count < debug_contacts.size()) {
		debug_contacts.ptrw()[debug_contact_count++] = p_point;
	}
}

// Moves the shapes that `p_body` may collide with to the front of `query_results` and
// `query_subindices`, and returns how many there are. The next query that uses these buffers
// overwrites them, and overlaps beyond `INTERSECTION_QUERY_MAX` are left out.
int SpaceSW::collect_candidates_for_body(const BodySW *p_body, const AABB &p_aabb) {
	int amount = broadphase->cull_aabb(p_aabb, query_results, INTERSECTION_QUERY_MAX, query_subindices);
	for (int i = 0; i < amount;) {
		const CollisionObjectSW *object = query_results[i];
		const auto is_candidate = [&] {
			// Areas have to be ruled out here, before the cast to a body below.
			if (object == p_body || object->get_type() == CollisionObjectSW::TYPE_AREA || !object->test_collision_mask(p_body)) {
				return false;
			}
			const BodySW *other = static_cast<const BodySW *>(object);
			// An exception on either body is enough to leave the other out.
			return !other->has_exception(p_body->get_self()) && !p_body->has_exception(other->get_self()) &&
					!other->is_shape_set_as_disabled(query_subindices[i]);
		};
		if (is_candidate()) {
			++i;
		} else {
			// A rejected entry trades places with the last one, and `i` stays, because the entry
			// that came in is still untested. From A, X, B, C with X rejected comes A, C, B, X
			// with an amount of 3, and C is next. Both arrays must swap together to keep each
			// object with its shape.
			--amount;
			SWAP(query_results[i], query_results[amount]);
			SWAP(query_subindices[i], query_subindices[amount]);
		}
	}
	return amount;
}

// Whose layers and masks don't meet has no pair: the broad phase asks again when they change. Pairs look at them, too, as they may also
// cease to meet.
void *SpaceSW::on_broad_phase_pair(
		CollisionObjectSW *p_object_a, int p_subindex_a, CollisionObjectSW *p_object_b, int p_subindex_b, void *p_userdata) {
	if (!p_object_a->test_collision_mask(p_object_b)) {
		return nullptr;
	}
	SpaceSW *space = static_cast<SpaceSW *>(p_userdata);
	// Puts the lower type first. The branches below rely on areas coming before bodies: a body in
	// first place then means two bodies, and a mixed pair has its area first.
	if (p_object_a->get_type() > p_object_b->get_type()) {
		SWAP(p_object_a, p_object_b);
		SWAP(p_subindex_a, p_subindex_b);
	}

	PairPools &pools = *space->pair_pools;
	ConstraintSW *pair;
	if (p_object_a->get_type() == CollisionObjectSW::TYPE_BODY) {
		pair = pools.body_pairs.create(static_cast<BodySW *>(p_object_a), p_subindex_a, static_cast<BodySW *>(p_object_b), p_subindex_b);
	} else if (p_object_b->get_type() == CollisionObjectSW::TYPE_BODY) {
		pair = pools.area_pairs.create(static_cast<BodySW *>(p_object_b), p_subindex_b, static_cast<AreaSW *>(p_object_a), p_subindex_a);
	} else {
		pair = pools.area_2_pairs.create(static_cast<AreaSW *>(p_object_b), p_subindex_b, static_cast<AreaSW *>(p_object_a), p_subindex_a);
	}
	// A null result isn't counted, and `on_broad_phase_unpair` skips null data, so the number of
	// pairs stays right.
	FAIL_IF_V(!pair, nullptr, "Out of memory");
	++space->collision_pairs;
	return pair;
}

void SpaceSW::on_broad_phase_unpair(
		CollisionObjectSW *p_object_a, int p_subindex_a, CollisionObjectSW *p_object_b, int p_subindex_b, void *p_data, void *p_userdata) {
	if (!p_data) {
		return;
	}
	SpaceSW *space = static_cast<SpaceSW *>(p_userdata);
	--space->collision_pairs;

	PairPools &pools = *space->pair_pools;
	// The pointer was stored as a `ConstraintSW`, so it has to become one again before the cast to
	// its real type.
	ConstraintSW *pair = static_cast<ConstraintSW *>(p_data);
	// The objects may come in either order here, so the bodies are counted instead of sorted: two,
	// one or none lead to the same pool as at creation.
	const int body_count =
			(p_object_a->get_type() == CollisionObjectSW::TYPE_BODY) + (p_object_b->get_type() == CollisionObjectSW::TYPE_BODY);
	if (body_count == 2) {
		pools.body_pairs.destroy(static_cast<BodyPairSW *>(pair));
	} else if (body_count == 1) {
		pools.area_pairs.destroy(static_cast<AreaPairSW *>(pair));
	} else {
		pools.area_2_pairs.destroy(static_cast<Area2PairSW *>(pair));
	}
}
