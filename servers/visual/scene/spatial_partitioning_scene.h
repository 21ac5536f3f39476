// Where the instances of a scenario are: finds those that a volume meets, and tells when two begin and cease to be near each other.
//
// An entry of an instance has a type, one bit, and looks for others by a mask of types; two meet when one of them is pairable and
// looks for the other. The callbacks make no calls into the index.
#pragma once

#include "core/geometry/bvh_convex.h"
#include "core/geometry/bvh_manager.h"
#include "core/geometry/octree_definition.h"
#include "servers/visual/scene/visual_server_scene.h"

class VisualServerScene::SpatialPartitioningScene {
public:
	// What it returns is kept with the pair.
	using PairCallback = void *(*)(void *p_userdata, uint32_t p_id_a, Instance *p_a, int p_subindex_a, uint32_t p_id_b, Instance *p_b,
			int p_subindex_b);
	using UnpairCallback = void (*)(void *p_userdata, uint32_t p_id_a, Instance *p_a, int p_subindex_a, uint32_t p_id_b, Instance *p_b,
			int p_subindex_b, void *p_pair_data);

	// The handle, or 0 when the box is refused. Handles may be given again after `erase`.
	virtual uint32_t create(Instance *p_instance, const AABB &p_aabb, int p_subindex, bool p_pairable, uint32_t p_pairable_type,
			uint32_t p_pairable_mask) = 0;
	virtual void erase(uint32_t p_id) = 0;
	// Who is near is seen in the next `update`.
	virtual void move(uint32_t p_id, const AABB &p_aabb) = 0;
	virtual void set_pairable(uint32_t p_id, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) = 0;

	// An inactive entry is never found and meets nobody. Who is near one that becomes active is seen in `force_pair_check`.
	virtual void activate(uint32_t p_id, const AABB &p_aabb) {}
	virtual void deactivate(uint32_t p_id) {}
	// Of an active entry.
	virtual void force_pair_check(uint32_t p_id) {}

	// Once a frame, after everything has moved.
	virtual void update() {}
	virtual void update_pairs() {}

	// At most so many of the instances whose type is in the mask; how many is the result. The subindices may be null. The normals of the
	// planes point out of the volume.
	virtual int cull_convex(const Vector<Plane> &p_planes, Instance **r_result, int p_result_max, uint32_t p_mask) = 0;
	virtual int cull_aabb(const AABB &p_aabb, Instance **r_result, int p_result_max, int *r_subindices, uint32_t p_mask) = 0;
	virtual int cull_segment(
			const Vector3 &p_from, const Vector3 &p_to, Instance **r_result, int p_result_max, int *r_subindices, uint32_t p_mask) = 0;

	virtual void set_pair_callback(PairCallback p_callback, void *p_userdata) = 0;
	virtual void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) = 0;

	// How far boxes may move before the index changes, and before pairs are looked at. What is below 0 is ignored.
	virtual void set_node_expansion(real_t p_expansion) {}
	virtual void set_pairing_expansion(real_t p_expansion) {}
	// From 0 to 1: how late the space is divided.
	virtual void set_balance(real_t p_balance) {}

	virtual ~SpatialPartitioningScene() = default;
};

// What both kinds do alike, each with an index of its own.
template <typename Index>
class SpatialPartitioningSceneOf : public VisualServerScene::SpatialPartitioningScene {
protected:
	using Instance = VisualServerScene::Instance;

	Index index;

public:
	int cull_convex(const Vector<Plane> &p_planes, Instance **r_result, int p_result_max, uint32_t p_mask) override {
		return index.cull(BVHConvex(p_planes.ptr(), p_planes.size()), r_result, p_result_max, nullptr, p_mask);
	}
	int cull_aabb(const AABB &p_aabb, Instance **r_result, int p_result_max, int *r_subindices, uint32_t p_mask) override {
		return index.cull(BVHABB(p_aabb), r_result, p_result_max, r_subindices, p_mask);
	}
	int cull_segment(const Vector3 &p_from, const Vector3 &p_to, Instance **r_result, int p_result_max, int *r_subindices,
			uint32_t p_mask) override {
		return index.cull(BVHSegment(p_from, p_to), r_result, p_result_max, r_subindices, p_mask);
	}
	void set_pair_callback(PairCallback p_callback, void *p_userdata) override { index.set_pair_callback(p_callback, p_userdata); }
	void set_unpair_callback(UnpairCallback p_callback, void *p_userdata) override { index.set_unpair_callback(p_callback, p_userdata); }
};

// Trees of boxes. Hidden instances are inactive.
class SpatialPartitioningScene_BVH final : public SpatialPartitioningSceneOf<BVH_Manager<VisualServerScene::Instance, 256>> {
public:
	// A handle is the index's own and 1.
	uint32_t create(Instance *p_instance, const AABB &p_aabb, int p_subindex, bool p_pairable, uint32_t p_pairable_type,
			uint32_t p_pairable_mask) override {
		return index.create(p_instance, p_instance->visible, p_aabb, p_subindex, p_pairable, p_pairable_type, p_pairable_mask) + 1;
	}
	void erase(uint32_t p_id) override { index.remove(p_id - 1); }
	void move(uint32_t p_id, const AABB &p_aabb) override { index.move(p_id - 1, p_aabb); }
	void set_pairable(uint32_t p_id, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) override {
		index.set_pairable(p_id - 1, p_pairable, p_pairable_type, p_pairable_mask);
	}
	void activate(uint32_t p_id, const AABB &p_aabb) override { index.activate(p_id - 1, p_aabb); }
	void deactivate(uint32_t p_id) override { index.deactivate(p_id - 1); }
	void force_pair_check(uint32_t p_id) override { index.force_pair_check(p_id - 1); }
	void update() override { index.update(); }
	void update_pairs() override { index.update_pairs(); }
	void set_node_expansion(real_t p_expansion) override { index.set_node_expansion(p_expansion); }
	void set_pairing_expansion(real_t p_expansion) override { index.set_pairing_expansion(p_expansion); }
};

// Cubes in cubes. Knows all pairs at any time, and finds hidden instances too.
class SpatialPartitioningScene_Octree final : public SpatialPartitioningSceneOf<Octree<VisualServerScene::Instance, true>> {
public:
	uint32_t create(Instance *p_instance, const AABB &p_aabb, int p_subindex, bool p_pairable, uint32_t p_pairable_type,
			uint32_t p_pairable_mask) override {
		return index.create(p_instance, p_aabb, p_subindex, p_pairable, p_pairable_type, p_pairable_mask);
	}
	void erase(uint32_t p_id) override { index.erase(p_id); }
	void move(uint32_t p_id, const AABB &p_aabb) override { index.move(p_id, p_aabb); }
	void set_pairable(uint32_t p_id, bool p_pairable, uint32_t p_pairable_type, uint32_t p_pairable_mask) override {
		index.set_pairable(p_id, p_pairable, p_pairable_type, p_pairable_mask);
	}
	void set_balance(real_t p_balance) override { index.set_balance(p_balance); }
};
