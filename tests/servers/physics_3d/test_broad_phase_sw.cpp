// Both broad phases of the 3D physics, against a search of everything.
#include "core/algorithms/random_pcg.h"
#include "servers/physics_3d/area_sw.h"
#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/broad_phase_bvh.h"
#include "servers/physics_3d/broad_phase_octree.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

using ID = BroadPhaseSW::ID;
using Key = std::pair<CollisionObjectSW *, int>;

// Remembers who was said to meet.
struct Pairs {
	// A pair is filed under its ordered keys, next to the data that on_pair handed out for it. An
	// entry stands for a meeting that has begun and not yet ended.
	std::map<std::pair<Key, Key>, void *> data;
	uintptr_t last = 0;

	// Pairs compare by pointer first and then by subindex, so both orders of the same two give one
	// key. The broad phases may name them either way round.
	static std::pair<Key, Key> order(const Key &p_a, const Key &p_b) { return { std::min(p_a, p_b), std::max(p_a, p_b) }; }
	static void *on_pair(CollisionObjectSW *p_a, int p_subindex_a, CollisionObjectSW *p_b, int p_subindex_b, void *p_self) {
		// The data is a small number dressed up as a pointer. It is only compared, never followed,
		// and every fifth one is null.
		Pairs *self = static_cast<Pairs *>(p_self);
		// Some have no data.
		void *data = reinterpret_cast<void *>(++self->last % 5);
		// The insert fails if the pair is already there, so meeting twice without parting in
		// between fails the test.
		EXPECT_TRUE(self->data.emplace(order({ p_a, p_subindex_a }, { p_b, p_subindex_b }), data).second);
		return data;
	}
	static void on_unpair(CollisionObjectSW *p_a, int p_subindex_a, CollisionObjectSW *p_b, int p_subindex_b, void *p_data, void *p_self) {
		auto &pairs = static_cast<Pairs *>(p_self)->data;
		const auto found = pairs.find(order({ p_a, p_subindex_a }, { p_b, p_subindex_b }));
		// The assertion leaves this function at once when the pair is unknown, before the end
		// iterator could be read or erased.
		ASSERT_NE(found, pairs.end());
		// The broad phase must give back just what on_pair returned for this pair, null included.
		EXPECT_EQ(found->second, p_data);
		pairs.erase(found);
	}
};

class BroadPhaseTest : public testing::TestWithParam<BroadPhaseSW::CreateFunction> {
protected:
	// The test's parameter is the function that creates the broad phase, so each test starts with
	// a new one. What it makes goes back through memdelete, not through plain delete.
	std::unique_ptr<BroadPhaseSW, void (*)(BroadPhaseSW *)> phase{ GetParam()(), [](BroadPhaseSW *p_phase) { memdelete(p_phase); } };
	Pairs pairs;
	BodySW body;
	BodySW other;
	AreaSW area;

	void SetUp() override {
		phase->set_pair_callback(Pairs::on_pair, &pairs);
		phase->set_unpair_callback(Pairs::on_unpair, &pairs);
	}
	// The last move repeats the box given to create, so each new object also goes through a move
	// that changes nothing.
	ID add(CollisionObjectSW *p_object, int p_subindex, bool p_static, const AABB &p_box) {
		const ID id = phase->create(p_object, p_subindex, p_box);
		phase->set_static(id, p_static);
		phase->move(id, p_box);
		return id;
	}
};
INSTANTIATE_TEST_SUITE_P(BVH, BroadPhaseTest, testing::Values(&BroadPhaseBVH::_create));
INSTANTIATE_TEST_SUITE_P(Octree, BroadPhaseTest, testing::Values(&BroadPhaseOctree::_create));

TEST_P(BroadPhaseTest, agrees_with_a_search_of_everything) {
	struct Entry {
		ID id;
		Key key;
		AABB box;
		bool is_static;
	};
	// The fixed seed makes each run the same, so a failure can be repeated.
	PcgGenerator random(77);
	// Heights reach only a quarter as far as the other two directions: with a reach of 25, y stays
	// within 6.25.
	const auto vector = [&](real_t p_reach) {
		return Vector3(random.random(-p_reach, p_reach), random.random(-p_reach, p_reach) / 4, random.random(-p_reach, p_reach));
	};
	// Mostly small, now and then flat or very large.
	const auto random_box = [&] {
		// Sides are 0.1 to 1.1 long, and up to 0.35 in height. About one box in a hundred is 40
		// times larger, so its longest side can reach 44.
		Vector3 size = (vector(1).abs() + Vector3(0.1, 0.1, 0.1)) * (random.rand() % 100 ? 1.0f : 40.0f);
		if (random.rand() % 10 == 0) {
			size[random.rand() % 3] = 0;
		}
		return AABB(vector(25), size);
	};
	std::vector<std::unique_ptr<BodySW>> owners;
	std::vector<Entry> entries;
	const auto add_entry = [&] {
		// About one time in three the newest body gets another entry instead of a new body being
		// made. That gives bodies with several subindices, which must not meet each other. Bodies
		// stay in owners to the end, so their pointers outlive the entries.
		if (owners.empty() || random.rand() % 3) {
			owners.push_back(std::make_unique<BodySW>());
		}
		Entry entry{ 0, { owners.back().get(), int(entries.size()) }, random_box(), random.rand() % 3 == 0 };
		// The running number from above is replaced by a random one without its top bit, so
		// subindices are not negative but large and full of gaps.
		entry.key.second = int(random.rand() >> 1);
		entry.id = add(entry.key.first, entry.key.second, entry.is_static, entry.box);
		entries.push_back(entry);
	};
	for (int i = 0; i < 800; ++i) {
		add_entry();
	}

	for (int round = 0; round < 6; ++round) {
		const Vector3 wind = vector(0.08);
		for (size_t i = 0; i < entries.size(); ++i) {
			Entry &entry = entries[i];
			switch (random.rand() % 40) {
				case 0: entry.box = random_box(); break;
				case 1: phase->set_static(entry.id, entry.is_static = !entry.is_static); break;
				// The last entry takes the place of the removed one, and a new one is added at the
				// end, so the count stays at 800. The reference must not be used after add_entry,
				// as the vector may have moved. The new entry has been placed by add already, so
				// the move below is skipped.
				case 2:
					phase->remove(entry.id);
					entry = entries.back();
					entries.pop_back();
					add_entry();
					continue;
				case 3: entry.box.size *= random.random(0.2f, 2.0f); break;
				// Creeps, each entry its own way.
				default: entry.box.position += i % 3 ? wind : -wind;
			}
			phase->move(entry.id, entry.box);
		}
		phase->update();

		// Parts of one object never meet, nor do two static entries, wherever their boxes are.
		const auto can_meet = [](const Entry &p_a, const Entry &p_b) {
			return p_a.key.first != p_b.key.first && !(p_a.is_static && p_b.is_static);
		};
		std::map<Key, const Entry *> by_key;
		for (const Entry &a : entries) {
			by_key[a.key] = &a;
			const BVHABB box = a.box;
			// Looking only at earlier entries takes each pair once, about 320,000 in a round.
			for (const Entry *b = entries.data(); b != &a; ++b) {
				if (can_meet(a, *b) && box.meets(b->box)) {
					ASSERT_TRUE(pairs.data.count(Pairs::order(a.key, b->key))) << round;
				}
			}
		}
		// The others are near each other at least.
		for (const auto &[keys, data] : pairs.data) {
			// A pair whose entry was removed is no longer in by_key, so at() throws and the test
			// fails. A pair may otherwise remain while the gap is no wider than 0.41 along each
			// axis.
			const Entry &a = *by_key.at(keys.first), &b = *by_key.at(keys.second);
			ASSERT_TRUE(can_meet(a, b) && BVHABB(a.box.grow(0.41)).meets(b.box)) << round;
		}

		// There is room for far more than the 800 entries, so no full answer is cut short.
		CollisionObjectSW *objects[4000];
		int subindices[4000];
		for (int i = 0; i < 30; ++i) {
			// Every fifth segment runs along z alone, with two parts of its direction being zero.
			const Vector3 from = vector(35), to = i % 5 ? vector(35) : Vector3(from.x, from.y, 35);
			const AABB box(from, (to - from).abs() / 2);
			const auto check = [&](int p_count, auto p_test) {
				std::set<Key> found;
				for (int j = 0; j < p_count; ++j) {
					// An entry found twice in one answer fails. The assertion leaves only this
					// lambda, and the test goes on with the next query.
					ASSERT_TRUE(found.insert({ objects[j], subindices[j] }).second);
				}
				// A point 0.0005 outside a side is in the box grown by 0.001 but not in the
				// shrunken one, so that entry isn't judged. At 0.01 outside it is in neither, and
				// must not be found.
				for (const Entry &entry : entries) {
					// Either is right for what nearly touches.
					if (p_test(entry.box.grow(-0.001)) || !p_test(entry.box.grow(0.001))) {
						ASSERT_EQ(found.count(entry.key), p_test(entry.box)) << String(entry.box).utf8().get_data();
					}
				}
			};
			check(phase->cull_point(from, objects, 4000, subindices), [&](const AABB &p_box) { return p_box.has_point(from); });
			check(phase->cull_segment(from, to, objects, 4000, subindices),
					[&](const AABB &p_box) { return p_box.intersects_segment(from, to); });
			const int count = phase->cull_aabb(box, objects, 4000, subindices);
			check(count, [&](const AABB &p_box) { return BVHABB(box).meets(p_box); });
			// With less room than there are hits, the answer is the number that fits, even for
			// none at all. The subindices may be left out.
			for (const int limit : { 0, 1, count / 2 }) {
				EXPECT_EQ(phase->cull_aabb(box, objects, limit, nullptr), MIN(limit, count));
			}
		}
	}

	// Removing an entry must end its pairs at once, with no update, so none is left after the
	// last.
	for (const Entry &entry : entries) {
		phase->remove(entry.id);
	}
	EXPECT_TRUE(pairs.data.empty());
	phase->update();
}

TEST_P(BroadPhaseTest, who_meets_whom) {
	const AABB box(Vector3(), Vector3(1, 1, 1));
	// The two static boxes share the side at x = 1. The third ends at x = 0.5, short of the
	// second, and overlaps only the first, which is the same body.
	const ID a = add(&body, 0, true, box);
	const ID b = add(&other, 5, true, AABB(Vector3(1, 0, 0), Vector3(1, 1, 1)));
	add(&body, 1, false, AABB(Vector3(-0.5, 0, 0), Vector3(1, 1, 1)));
	EXPECT_NE(a, 0u);
	EXPECT_EQ(phase->get_object(b), &other);
	EXPECT_EQ(phase->get_subindex(b), 5);
	EXPECT_TRUE(phase->is_static(b));
	phase->update();
	EXPECT_EQ(pairs.data.size(), 0u);

	// They only touch.
	phase->set_static(b, false);
	EXPECT_FALSE(phase->is_static(b));
	ASSERT_EQ(pairs.data.size(), 1u);
	EXPECT_TRUE(pairs.data.count(Pairs::order({ &body, 0 }, { &other, 5 })));
	// The order matters: one of the two can move at each moment, so the pair lasts. Only when the
	// first is static again does it end.
	phase->set_static(a, false);
	phase->set_static(b, true);
	EXPECT_EQ(pairs.data.size(), 1u);
	phase->set_static(a, true);
	EXPECT_EQ(pairs.data.size(), 0u);

	// The zone reaches from -5 to 6 and covers all three boxes. It isn't static, so it meets the
	// static ones as well.
	const ID zone = add(&area, 0, false, box.grow(5));
	phase->update();
	EXPECT_EQ(pairs.data.size(), 3u);
	phase->remove(zone);
	EXPECT_EQ(pairs.data.size(), 0u);

	// The last one freed comes back, or none ever.
	const ID next = add(&area, 0, false, box);
	EXPECT_EQ(next, GetParam() == &BroadPhaseBVH::_create ? zone : zone + 1);

	// Without callbacks everything else goes on.
	pairs.data.clear();
	phase->set_pair_callback(nullptr, nullptr);
	phase->set_unpair_callback(nullptr, nullptr);
	// This starts pairs and the removal ends them, with nobody there to be told.
	phase->set_static(b, false);
	phase->remove(b);
}

TEST_P(BroadPhaseTest, asks_again_for_those_who_got_no_data) {
	struct {
		int asked = 0;
		void *answer = nullptr;
		std::vector<void *> ended;
	} log;
	phase->set_pair_callback(
			[](CollisionObjectSW *, int, CollisionObjectSW *, int, void *p_log) {
				++static_cast<decltype(log) *>(p_log)->asked;
				return static_cast<decltype(log) *>(p_log)->answer;
			},
			&log);
	phase->set_unpair_callback([](CollisionObjectSW *, int, CollisionObjectSW *, int, void *p_data,
									   void *p_log) { static_cast<decltype(log) *>(p_log)->ended.push_back(p_data); },
			&log);
	const AABB box(Vector3(), Vector3(1, 1, 1));
	const ID a = add(&body, 0, false, box), b = add(&other, 0, false, box);
	// The first answer was null, so the pair exists but stays without data.
	ASSERT_EQ(log.asked, 1);
	log.answer = &log;
	phase->retry_pairs(b);
	// The pair got its data through the other object just before, so this must not ask once more.
	phase->retry_pairs(a);
	EXPECT_EQ(log.asked, 2);
	phase->remove(a);
	// The pair ends once, with the data from the second answer.
	EXPECT_EQ(log.ended, std::vector<void *>{ &log });
}

TEST_P(BroadPhaseTest, bad_and_far_boxes) {
	const Vector3 one(1, 1, 1);
	const ID a = add(&body, 0, false, AABB(Vector3(), one));
	CollisionObjectSW *found[4];
	Reports reports;
	const Silence silence;
	// In single precision the last box has finite numbers, but its far corner would be at 6e38,
	// which is beyond the range and becomes infinite.
	for (const AABB &bad : { AABB(Vector3(NAN, 0, 0), one), AABB(Vector3(), Vector3(1, NAN, 1)), AABB(Vector3(), one * real_t(INFINITY)),
				 AABB(Vector3(0, 0, -INFINITY), one), AABB(one * real_t(3e38), one * real_t(3e38)) }) {
		phase->move(a, bad);
		EXPECT_TRUE(reports.has("::move: Condition")) << String(bad).utf8().get_data();
		reports.take();
		// The refused move must leave the object at its old place, where the point still finds it.
		EXPECT_EQ(phase->cull_point(Vector3(0.5, 0.5, 0.5), found, 4, nullptr), 1);
	}

	// Where numbers are so coarse that the box has no size left.
	for (const real_t distance : { 1e5, 1e8, 1e11, 1e14 }) {
		const Vector3 far(distance, -distance, distance / 3);
		phase->move(a, AABB(far, one));
		const ID b = add(&other, 0, true, AABB(far, one * real_t(0.1)));
		phase->update();
		EXPECT_EQ(pairs.data.size(), 1u) << distance;
		EXPECT_EQ(phase->cull_point(far, found, 4, nullptr), 2) << distance;
		EXPECT_EQ(phase->cull_point(Vector3(), found, 4, nullptr), 0) << distance;
		phase->remove(b);
	}
	EXPECT_EQ(reports.take(), "");
}
