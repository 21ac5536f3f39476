// Knows the box of every shape slot in a space: tells the space which boxes begin and end to overlap, and finds the boxes that a
// point, a segment or a box meets. Each space owns one, made by `create_func`.
//
// The callbacks make no calls into the broad phase, and no two culls run at the same time.
#pragma once

#include "core/math/aabb.h"

class CollisionObjectSW;

class BroadPhaseSW {
public:
	// Never 0, which stands for no entry.
	using ID = uint32_t;

	// Which of the two comes first is left to the implementation. What it returns, null included, is kept and handed to the unpair
	// callback.
	using PairCallback = void *(*)(CollisionObjectSW *p_object_a, int p_subindex_a, CollisionObjectSW *p_object_b, int p_subindex_b,
			void *p_userdata);
	// Not called by the destructor.
	using UnpairCallback = void (*)(CollisionObjectSW *p_object_a, int p_subindex_a, CollisionObjectSW *p_object_b, int p_subindex_b,
			void *p_data, void *p_userdata);

	using CreateFunction = BroadPhaseSW *(*)();
	// Set once by the server's constructor, so that all spaces of a run use the same kind.
	static inline CreateFunction create_func = nullptr;

	virtual ~BroadPhaseSW() = default;

	// The entry starts static. The owner gives it its true state with `set_static` and its box with `move` right after.
	virtual ID create(CollisionObjectSW *p_object, int p_subindex, const AABB &p_aabb) = 0;
	virtual void move(ID p_id, const AABB &p_aabb) = 0;
	// Two static entries never pair, nor do two of the same object.
	virtual void set_static(ID p_id, bool p_static) = 0;
	// Ends all pairs of the entry before it returns.
	virtual void remove(ID p_id) = 0;
	// Calls the pair callback again for those that overlap the entry and for whom it gave null.
	virtual void retry_pairs(ID p_id) = 0;

	virtual CollisionObjectSW *get_object(ID p_id) const = 0;
	virtual bool is_static(ID p_id) const = 0;
	virtual int get_subindex(ID p_id) const = 0;

	// Queries write at most `p_max_results` entries, none twice, and return how many. A box that only touches counts. The array of
	// subindices may be null.
	virtual int cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) = 0;
	virtual int cull_segment(
			const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) = 0;
	virtual int cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) = 0;

	virtual void set_pair_callback(PairCallback p_callback, void *p_userdata) = 0;
	virtual void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) = 0;

	// After each step of the space.
	virtual void update() = 0;
};
