/*
 * Does the work of a broad phase with an octree, which finds the overlaps between the boxes of
 * collision objects. The octree calls back into two static functions, which forward to whatever
 * pair functions are set at that time. IDs are the octree's own and are passed on unchanged.
 */
#include "servers/physics_3d/broad_phase_octree.h"

#include "servers/physics_3d/collision_object_sw.h"

// One bit for each object type, so that a mask can select several: types 0 and 2 together are 1 +
// 4 = 5.
static uint32_t get_pairable_type(const CollisionObjectSW *p_object) { return 1u << p_object->get_type(); }

BroadPhaseOctree::BroadPhaseOctree() {
	octree.set_pair_callback(_pair_callback, this);
	octree.set_unpair_callback(_unpair_callback, this);
}

void *BroadPhaseOctree::_pair_callback(
		void *p_self, ID p_a, CollisionObjectSW *p_object_a, int p_subindex_a, ID p_b, CollisionObjectSW *p_object_b, int p_subindex_b) {
	const BroadPhaseOctree *self = static_cast<BroadPhaseOctree *>(p_self);
	// What the function returns is kept with the pair and handed to `_unpair_callback` at its end.
	return self->pair_function ? self->pair_function(p_object_a, p_subindex_a, p_object_b, p_subindex_b, self->pair_userdata) : nullptr;
}

void BroadPhaseOctree::_unpair_callback(void *p_self, ID p_a, CollisionObjectSW *p_object_a, int p_subindex_a, ID p_b,
		CollisionObjectSW *p_object_b, int p_subindex_b, void *p_pair_data) {
	const BroadPhaseOctree *self = static_cast<BroadPhaseOctree *>(p_self);
	if (self->unpair_function) {
		self->unpair_function(p_object_a, p_subindex_a, p_object_b, p_subindex_b, p_pair_data, self->unpair_userdata);
	}
}

// The box given is not used: the entry starts with an empty one and has to be moved to its place
// afterwards. It also starts as not pairable, with an empty mask.
BroadPhaseSW::ID BroadPhaseOctree::create(CollisionObjectSW *p_object, int p_subindex, const AABB &) {
	return octree.create(p_object, AABB(), p_subindex, false, get_pairable_type(p_object), 0);
}

void BroadPhaseOctree::set_static(ID p_id, bool p_static) {
	// An ID without an object is passed over silently here, while `get_object` reports it.
	if (const CollisionObjectSW *object = octree.get(p_id)) {
		// The type bit stays the same either way; only the mask changes, from no types for a
		// static entry to the lowest 20 bits for another.
		octree.set_pairable(p_id, !p_static, get_pairable_type(object), p_static ? 0 : 0xFFFFF);
	}
}

CollisionObjectSW *BroadPhaseOctree::get_object(ID p_id) const {
	CollisionObjectSW *it = octree.get(p_id);
	FAIL_IF_V(!it, 0);
	return it;
}

int BroadPhaseOctree::cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	// A box without size, since its second corner is given negated.
	return octree.cull(BVHABB(p_point, -p_point), r_results, p_max_results, r_subindices);
}

int BroadPhaseOctree::cull_segment(
		const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return octree.cull(BVHSegment(p_from, p_to), r_results, p_max_results, r_subindices);
}

int BroadPhaseOctree::cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) {
	return octree.cull(BVHABB(p_aabb), r_results, p_max_results, r_subindices);
}

void BroadPhaseOctree::set_pair_callback(PairCallback p_callback, void *p_userdata) {
	pair_function = p_callback;
	pair_userdata = p_userdata;
}

void BroadPhaseOctree::set_unpair_callback(UnpairCallback p_callback, void *p_userdata) {
	// Replaces the function for pairs that exist already too, as it is looked up only when a pair
	// ends.
	unpair_function = p_callback;
	unpair_userdata = p_userdata;
}
