// The broad phase for spaces where little moves: an octree that knows all pairs at any time.
#pragma once

#include "core/geometry/octree_definition.h"
#include "servers/physics_3d/broad_phase_sw.h"

// Serves the broad phase interface from one octree, which holds the entries and takes their IDs as
// they are. Pair events come in through two static functions, with the object as `p_self`; the
// stored functions and userdata are what a space has set to hear of them.
class BroadPhaseOctree final : public BroadPhaseSW {
	Octree<CollisionObjectSW, true> octree;
	// Null until `set_pair_callback`.
	PairCallback pair_function = nullptr;
	void *pair_userdata = nullptr;
	UnpairCallback unpair_function = nullptr;
	void *unpair_userdata = nullptr;

	static void *_pair_callback(
			void *p_self, ID p_a, CollisionObjectSW *p_object_a, int p_subindex_a, ID p_b, CollisionObjectSW *p_object_b, int p_subindex_b);
	static void _unpair_callback(void *p_self, ID p_a, CollisionObjectSW *p_object_a, int p_subindex_a, ID p_b,
			CollisionObjectSW *p_object_b, int p_subindex_b, void *p_pair_data);

public:
	// Has the signature of `CreateFunction`, so it can serve as `create_func`. Memory comes from
	// `memnew`, so the owner must free it with `memdelete`.
	static BroadPhaseSW *_create() { return memnew(BroadPhaseOctree); }

	BroadPhaseOctree();

	// The entry is nowhere until its first `move`.
	ID create(CollisionObjectSW *p_object, int p_subindex, const AABB &p_aabb) override;
	void move(ID p_id, const AABB &p_aabb) override { octree.move(p_id, p_aabb); }
	void set_static(ID p_id, bool p_static) override;
	// All pairs must end before this returns, so that is up to `erase`: no later step here would
	// do it.
	void remove(ID p_id) override { octree.erase(p_id); }
	void retry_pairs(ID p_id) override { octree.retry_pairs(p_id); }

	CollisionObjectSW *get_object(ID p_id) const override;
	// The octree keeps the opposite flag: pairable means not static.
	bool is_static(ID p_id) const override { return !octree.is_pairable(p_id); }
	int get_subindex(ID p_id) const override { return octree.get_subindex(p_id); }

	int cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;
	int cull_segment(
			const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;
	int cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;

	void set_pair_callback(PairCallback p_callback, void *p_userdata) override;
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) override;
	// Empty, as no pair waits for the end of a step.
	void update() override {}
};
