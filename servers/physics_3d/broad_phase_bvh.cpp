/*
 * Stores the shapes of collision objects as boxes in a tree manager and passes on the overlaps it
 * finds. The manager calls the two static functions here with this object as user data, and they
 * forward to the functions set by the user of the broad phase. IDs are handles plus 1, so each
 * call that takes an ID subtracts 1 before it reaches the manager.
 */
#include "servers/physics_3d/broad_phase_bvh.h"

#include "servers/physics_3d/collision_object_sw.h"

// What is not finite would spread through the tree.
static bool is_finite(const AABB &p_aabb) {
	// The end is position plus size, so a part of either that is infinite or NaN shows up here,
	// and one test covers both.
	const Vector3 end = p_aabb.get_end();
	return std::isfinite(end.x) && std::isfinite(end.y) && std::isfinite(end.z);
}

// Gives each object type its own bit, to be tested against a mask: type 2 becomes 4.
static uint32_t get_pairable_type(const CollisionObjectSW *p_object) { return 1u << p_object->get_type(); }

BroadPhaseBVH::BroadPhaseBVH() {
	manager.set_pair_callback(_pair_callback, this);
	manager.set_unpair_callback(_unpair_callback, this);
}

void *BroadPhaseBVH::_pair_callback(void *p_self, BVHHandle p_a, CollisionObjectSW *p_object_a, int p_subindex_a, BVHHandle p_b,
		CollisionObjectSW *p_object_b, int p_subindex_b) {
	const BroadPhaseBVH *self = static_cast<BroadPhaseBVH *>(p_self);
	// The result belongs to the pair and comes back as `p_pair_data` when the pair ends; without a
	// function it is null.
	return self->pair_function ? self->pair_function(p_object_a, p_subindex_a, p_object_b, p_subindex_b, self->pair_userdata) : nullptr;
}

void BroadPhaseBVH::_unpair_callback(void *p_self, BVHHandle p_a, CollisionObjectSW *p_object_a, int p_subindex_a, BVHHandle p_b,
		CollisionObjectSW *p_object_b, int p_subindex_b, void *p_pair_data) {
	const BroadPhaseBVH *self = static_cast<BroadPhaseBVH *>(p_self);
	if (self->unpair_function) {
		self->unpair_function(p_object_a, p_subindex_a, p_object_b, p_subindex_b, p_pair_data, self->unpair_userdata);
	}
}

BroadPhaseSW::ID BroadPhaseBVH::create(CollisionObjectSW *p_object, int p_subindex, const AABB &p_aabb) {
	// A box that is not finite is replaced by an empty one, as the caller needs an ID in any case.
	// The entry begins as not pairable and with an empty mask, just as `set_static` leaves a
	// static one.
	return manager.create(p_object, true, is_finite(p_aabb) ? p_aabb : AABB(), p_subindex, false, get_pairable_type(p_object), 0) + 1;
}

void BroadPhaseBVH::move(ID p_id, const AABB &p_aabb) {
	// The entry keeps its last box.
	FAIL_IF(!is_finite(p_aabb));
	manager.move(p_id - 1, p_aabb);
}

void BroadPhaseBVH::set_static(ID p_id, bool p_static) {
	// A static entry looks for no types itself, while the others look for all types within the
	// lowest 20 bits.
	manager.set_pairable(p_id - 1, !p_static, get_pairable_type(manager.get_userdata(p_id - 1)), p_static ? 0 : 0xFFFFF);
}

void BroadPhaseBVH::remove(ID p_id) { manager.remove(p_id - 1); }

CollisionObjectSW *BroadPhaseBVH::get_object(ID p_id) const {
	CollisionObjectSW *it = manager.get_userdata(p_id - 1);
	FAIL_IF_V(!it, 0);
	return it;
}

int BroadPhaseBVH::cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	// The box takes its upper corner negated, so a point is given as itself and its negative: 3
	// becomes 3 and -3.
	return manager.cull(BVHABB(p_point, -p_point), r_results, p_max_results, r_subindices);
}

int BroadPhaseBVH::cull_segment(
		const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return manager.cull(BVHSegment(p_from, p_to), r_results, p_max_results, r_subindices);
}

int BroadPhaseBVH::cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return manager.cull(BVHABB(p_aabb), r_results, p_max_results, r_subindices);
}

void BroadPhaseBVH::set_pair_callback(PairCallback p_callback, void *p_userdata) {
	pair_function = p_callback;
	pair_userdata = p_userdata;
}

void BroadPhaseBVH::set_unpair_callback(UnpairCallback p_callback, void *p_userdata) {
	unpair_function = p_callback;
	unpair_userdata = p_userdata;
}
