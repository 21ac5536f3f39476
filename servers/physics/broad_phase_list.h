// A broad phase without any order: every box is compared with every other. Good for small spaces, and to check better ones against.
#pragma once

#include "core/local_vector.h"
#include "servers/physics/broad_phase_sw.h"

class BroadPhaseList final : public BroadPhaseSW {
	struct Pair {
		ID other;
		void *data;
	};
	struct Entry {
		// Null in a place that is free.
		CollisionObjectSW *object = nullptr;
		int subindex = 0;
		bool is_static = true;
		AABB aabb;
		// Each pair is listed on both sides.
		LocalVector<Pair> pairs;
	};

	LocalVector<Entry> _entries;
	LocalVector<ID> _free_ids;
	PairCallback _pair_callback = nullptr;
	void *_pair_userdata = nullptr;
	UnpairCallback _unpair_callback = nullptr;
	void *_unpair_userdata = nullptr;

	Entry &_get(ID p_id) { return _entries[p_id - 1]; }
	const Entry &_get(ID p_id) const { return _entries[p_id - 1]; }

	// Takes the pair out of one side's list and returns its data.
	void *_forget_pair(ID p_id, ID p_other);
	void _update_pair(ID p_a, ID p_b);
	void _update_pairs(ID p_id);

	template <typename Test>
	int _cull(Test p_test, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) const;

public:
	static BroadPhaseSW *_create();

	ID create(CollisionObjectSW *p_object, int p_subindex, const AABB &p_aabb) override;
	void move(ID p_id, const AABB &p_aabb) override;
	void set_static(ID p_id, bool p_static) override;
	void remove(ID p_id) override;

	CollisionObjectSW *get_object(ID p_id) const override { return _get(p_id).object; }
	bool is_static(ID p_id) const override { return _get(p_id).is_static; }
	int get_subindex(ID p_id) const override { return _get(p_id).subindex; }

	int cull_point(const Vector3 &p_point, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;
	int cull_segment(
			const Vector3 &p_from, const Vector3 &p_to, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;
	int cull_aabb(const AABB &p_aabb, CollisionObjectSW **r_results, int p_max_results, int *r_subindices) override;

	void set_pair_callback(PairCallback p_callback, void *p_userdata) override;
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) override;
	void update() override {}
};
