// The broad phase for large spaces: trees of boxes. Entries that move are looked at in `update`, once a step.
#pragma once

#include "core/geometry/bvh_manager.h"
#include "servers/physics_3d/broad_phase_sw.h"

// Fits the tree manager to the interface of the broad phase. Most methods only turn the ID back
// into a handle and pass the call on. The pair functions are held here and not in the manager, so
// they can be set or changed after the manager's own callbacks are in place.
class BroadPhaseBVH final : public BroadPhaseSW {
	// An ID is the entry's handle plus 1.
	BVH_Manager<CollisionObjectSW, 128> manager;
	// May be null: then overlaps still form pairs in the manager, but nobody is told and they
	// carry no data.
	PairCallback pair_function = nullptr;
	void *pair_userdata = nullptr;
	UnpairCallback unpair_function = nullptr;
	void *unpair_userdata = nullptr;

	// Static, since the manager takes plain function pointers; `p_self` leads back to the object.
	static void *_pair_callback(void *p_self, BVHHandle p_a, CollisionObjectSW *p_object_a, int p_subindex_a, BVHHandle p_b,
			CollisionObjectSW *p_object_b, int p_subindex_b);
	static void _unpair_callback(void *p_self, BVHHandle p_a, CollisionObjectSW *p_object_a, int p_subindex_a, BVHHandle p_b,
			CollisionObjectSW *p_object_b, int p_subindex_b, void *p_pair_data);

public:
	// Allocated with `memnew`, so it has to be freed with `memdelete`.
	static BroadPhaseSW *_create() { return memnew(BroadPhaseBVH); }

	BroadPhaseBVH();

	ID create(CollisionObjectSW *p_object, int p_subindex, const AABB &p_aabb) override;
	void move(ID p_id, const AABB &p_aabb) override;
	void set_static(ID p_id, bool p_static) override;
	void remove(ID p_id) override;
	void retry_pairs(ID p_id) override { manager.retry_pairs(p_id - 1); }

	CollisionObjectSW *get_object(ID p_id) const override;
	// Static means not pairable here, so a new entry counts as static until `set_static` says
	// otherwise.
	bool is_static(ID p_id) const override { return !manager.is_pairable(p_id - 1); }
	int get_subindex(ID p_id) const override { return manager.get_subindex(p_id - 1); }

	int cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;
	int cull_segment(
			const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;
	int cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;

	void set_pair_callback(PairCallback p_callback, void *p_userdata) override;
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) override;
	void update() override { manager.update(); }
};
