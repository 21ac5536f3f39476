// The trees of boxes by themselves; tests/servers/physics_3d/test_broad_phase_sw.cpp compares them with a search of everything.
#include "core/algorithms/random_pcg.h"
#include "core/geometry/bvh_manager.h"
#include "core/geometry/octree_definition.h"

#include <gtest/gtest.h>

static AABB box_at(real_t p_x) { return AABB(Vector3(p_x, 0, 0), Vector3(1, 1, 1)); }

// Pairs form when one item's mask meets the other's type. The first item's mask 2 matches the
// hidden item's type 2, but not type 4 of the third, which therefore stays unpaired although it
// overlaps.
TEST(BVH, inactive_items_and_masks) {
	int items[3];
	int pair_count = 0;
	BVH_Manager<int, 4> bvh;
	bvh.set_pair_callback(
			[](void *p_count, BVHHandle, int *, int, BVHHandle, int *, int) -> void * { return ++*static_cast<int *>(p_count), nullptr; },
			&pair_count);
	bvh.set_unpair_callback(
			[](void *p_count, BVHHandle, int *, int, BVHHandle, int *, int, void *) { --*static_cast<int *>(p_count); }, &pair_count);
	bvh.create(&items[0], true, box_at(0), 0, true, 1, 2);
	const BVHHandle hidden = bvh.create(&items[1], false, box_at(0), 0, false, 2, 0);
	bvh.create(&items[2], true, box_at(0.5), 0, false, 4, 0);
	int *found[4];
	const BVHABB everything = AABB(Vector3(-9, -9, -9), Vector3(18, 18, 18));
	EXPECT_EQ(bvh.cull(everything, found, 4, nullptr), 2);
	EXPECT_EQ(bvh.cull(everything, found, 4, nullptr, 4), 1);
	EXPECT_EQ(found[0], &items[2]);
	EXPECT_EQ(pair_count, 0);

	// Moving an inactive item must leave it out of the tree. The box that counts is the one handed
	// to activate(), which reaches from 0.5 to 1.5 and so overlaps the first item.
	bvh.move(hidden, box_at(5));
	bvh.activate(hidden, box_at(0.5));
	EXPECT_EQ(bvh.cull(everything, found, 4, nullptr, 2), 1);
	bvh.force_pair_check(hidden);
	EXPECT_EQ(pair_count, 1);
	bvh.move(hidden, box_at(9));
	// Deactivating has to end the pair by itself, because the count is read before update() runs.
	bvh.deactivate(hidden);
	EXPECT_EQ(pair_count, 0);
	EXPECT_EQ(bvh.cull(everything, found, 4, nullptr), 2);
	bvh.update();
	bvh.remove(hidden);
}

TEST(Octree, finds_the_same_however_it_is_balanced) {
	constexpr int COUNT = 600;
	int items[COUNT];
	Octree<int, false> octree, balanced;
	balanced.set_balance(0.2);
	std::vector<AABB> boxes(COUNT);
	PcgGenerator random(5);
	for (int i = 0; i < COUNT; ++i) {
		octree.create(&items[i]);
		balanced.create(&items[i]);
	}
	for (int round = 0; round < 30; ++round) {
		for (int i = 0; i < COUNT; ++i) {
			// Boxes that are not drawn anew still drift by 0.2 along x, so the trees meet both
			// small steps and long jumps.
			if (round == 0 || random.rand() % 5 == 0) {
				boxes[i] = AABB(Vector3(random.random(-20.f, 20.f), random.random(-20.f, 20.f), random.random(-20.f, 20.f)),
						Vector3(1, 1, 1) * random.random(0.1f, 3.f));
			}
			boxes[i].position.x += real_t(0.2);
			// The trees number their items from 1 in the order of creation, hence i + 1.
			octree.move(i + 1, boxes[i]);
			balanced.move(i + 1, boxes[i]);
		}
		const BVHABB volume = AABB(Vector3(random.random(-20.f, 10.f), -5, random.random(-20.f, 10.f)), Vector3(8, 8, 8));
		const int expected = int(std::count_if(boxes.begin(), boxes.end(), [&](const AABB &p_box) { return volume.meets(p_box); }));
		int *found[COUNT];
		// Guards the comparison below: a volume that met nothing would let two empty results pass.
		EXPECT_GT(expected, 0);
		EXPECT_EQ(octree.cull(volume, found, COUNT, nullptr), expected);
		EXPECT_EQ(balanced.cull(volume, found, COUNT, nullptr), expected);
	}
}
