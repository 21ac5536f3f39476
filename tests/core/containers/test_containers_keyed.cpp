// Maps, sets and handles.
#include "core/containers/map.h"
#include "core/containers/oa_hash_map.h"
#include "core/containers/ordered_hash_map.h"
#include "core/containers/rid.h"
#include "core/containers/set.h"
#include "core/containers/vmap.h"
#include "core/containers/vset.h"
#include "tests/core/containers/tracked.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <thread>

static void _insert(auto &r_map, int p_key, int p_value) {
	// Chooses at compile time whether the map has insert(). OAHashMap has its own overload below,
	// which goes through set().
	if constexpr (requires { r_map.insert(p_key, p_value); }) {
		r_map.insert(p_key, p_value);
	}
}
static void _insert(OAHashMap<Tracked, Tracked> &r_map, int p_key, int p_value) { r_map.set(p_key, p_value); }

// Every map does what std::map does, whatever comes, and gives back all it took.
template <typename M>
class AnyMap : public testing::Test {};
using Maps = testing::Types<Map<Tracked, Tracked>, HashMap<Tracked, Tracked>, OrderedHashMap<Tracked, Tracked>, OAHashMap<Tracked, Tracked>,
		VMap<Tracked, Tracked>>;
TYPED_TEST_SUITE(AnyMap, Maps);

// Does the same random steps on the map and on a std::map. The fixed seed repeats them exactly in
// each run.
TYPED_TEST(AnyMap, AgreesWithAModel) {
	{
		TypeParam map;
		std::map<int, int> model;
		std::mt19937 random(7);
		for (int i = 0; i < 20000; ++i) {
			// Grows and shrinks by turns; keys share factors.
			const int range = (i / 4000) % 2 ? 20 : 500;
			const int key = int(random() % range) * 64;
			if (random() % 2) {
				_insert(map, key, i);
				model[key] = i;
			} else {
				// Often meets a key that isn't there, which must change nothing, just as in the
				// model.
				map.erase(key);
				model.erase(key);
			}
			ASSERT_EQ(map.size(), int(model.size()));
			// Drawn anew, so that both present and missing keys are looked up.
			const int wanted = int(random() % range) * 64;
			ASSERT_EQ(map.has(wanted), model.count(wanted) == 1);
		}
		// Has to survive the clearing of the map it came from.
		const TypeParam copy = map;
		map = map;
		map.clear();
		EXPECT_TRUE(map.empty());
		// Sorts the entries by key, since the hash maps walk in an order of their own.
		std::map<int, int> seen;
		for (const auto &[key, value] : copy) {
			seen[key.value] = value.value;
		}
		EXPECT_EQ(seen, model);
		// A cleared map must still be usable, and moving it must carry the entry over.
		_insert(map, 1, 1);
		TypeParam moved = std::move(map);
		EXPECT_TRUE(moved.has(1));
	}
	EXPECT_EQ(Tracked::alive, 0);
}

TEST(Map, WalksInOrderAndStaysBalanced) {
	Map<int, int> map;
	// Checks that keys rise and counts the steps from each node up to the root. A red-black tree
	// of n nodes is at most 2 * log2(n + 1) deep.
	const auto check_depth = [&map](int p_limit) {
		int previous = -1;
		for (const Map<int, int>::Element *E = map.front(); E; E = E->next()) {
			EXPECT_GT(E->key(), previous);
			previous = E->key();
			int depth = 0;
			for (const RBNode *node = E; node; node = node->parent) {
				++depth;
			}
			ASSERT_LE(depth, p_limit);
		}
		EXPECT_EQ(map.back()->key(), previous);
	};
	for (int i = 0; i < 1023; ++i) {
		map[i] = i;
	}
	// 1023 nodes allow 2 * log2(1024) = 20.
	check_depth(20);
	for (int i = 0; i < 1023; ++i) {
		if (i % 16) {
			map.erase(i);
		}
	}
	// The multiples of 16 up to 1008 are left, 64 keys, and 2 * log2(65) is just above 12.
	check_depth(12);
	// 17 to 31 were erased, so 32 is the next key; beyond 1008 there is none.
	EXPECT_EQ(map.lower_bound(17)->key(), 32);
	EXPECT_EQ(map.lower_bound(1009), nullptr);
	const Map<int, int> &read_only = map;
	// A read-only map can't add the missing key, so it ends the program.
	EXPECT_DEATH(read_only[1], "");
}

TEST(Set, HoldsEachValueOnce) {
	Set<int> set = { 3, 1, 3, 2 };
	// Inserting a value that is present gives back its existing element.
	EXPECT_EQ(set.insert(2), set.find(2));
	EXPECT_EQ(std::vector<int>(set.begin(), set.end()), std::vector<int>({ 1, 2, 3 }));
	VSet<int> sorted;
	for (const int value : { 3, 1, 3, 2 }) {
		sorted.insert(value);
	}
	sorted.erase(4);
	sorted.erase(1);
	EXPECT_EQ(std::vector<int>(sorted.begin(), sorted.end()), std::vector<int>({ 2, 3 }));
	// This find() returns a position in the sorted array, or -1.
	EXPECT_EQ(sorted.find(3), 1);
	EXPECT_EQ(sorted.find(1), -1);
}

TEST(HashMap, KeepsItsOrderAndItsEntriesInPlace) {
	OrderedHashMap<int, int> map;
	map[5] = 50;
	// Must stay valid while a thousand insertions make the table grow.
	const int *value = map.getptr(5);
	for (int i = 1000; i > 0; --i) {
		// Meets 5 again on its way down. That sets its value but leaves it first in order.
		map.insert(i, i * 10);
	}
	EXPECT_EQ(map.getptr(5), value);
	EXPECT_EQ(map.front().key(), 5);
	EXPECT_EQ(map.front().next().key(), 1000);

	// A handle walks on although its entry is gone.
	for (auto E = map.front(); E; E = E.next()) {
		if (E.key() % 100) {
			// The loop takes the next entry from E after this, so the handle has to remember its
			// way.
			map.erase(E);
		}
	}
	std::vector<int> keys;
	for (const auto &[key, ignored] : map) {
		keys.push_back(key);
	}
	EXPECT_EQ(keys, std::vector<int>({ 1000, 900, 800, 700, 600, 500, 400, 300, 200, 100 }));
	// The inner parentheses keep the comma of the template from splitting the macro's argument.
	EXPECT_DEATH((OrderedHashMap<int, int>::Element().key()), "");
}

TEST(HashMap, StepsFromKeyToKey) {
	HashMap<int, int> map;
	EXPECT_EQ(map.next(nullptr), nullptr);
	map.set(2, 0);
	map.set(1, 0);
	// Steps follow insertion, so 1 comes after 2.
	EXPECT_EQ(*map.next(map.next(nullptr)), 1);
	EXPECT_EQ(map.next(map.next(map.next(nullptr))), nullptr);
	Reports reports;
	const int missing = 3;
	EXPECT_EQ(map.next(&missing), nullptr);
	EXPECT_NE(reports.take().find("Invalid key supplied."), std::string::npos);
	EXPECT_DEATH(map.get(3), "Map key not found.");
}

TEST(HashMap, HashesKeysOfEveryKind) {
	enum class Kind : uint8_t { ONE = 1 };
	using Hasher = HashMapHasherDefault;
	// An integer is its own hash, bit for bit.
	EXPECT_EQ(Hasher::hash(-1), 0xFFFFFFFF);
	EXPECT_EQ(Hasher::hash(Kind::ONE), 1u);
	EXPECT_EQ(Hasher::hash(0.0), 720197712u);
	// 0.0 and -0.0 compare equal, so they must share a hash.
	EXPECT_EQ(Hasher::hash(-0.0f), 720197712u);
	EXPECT_EQ(Hasher::hash(1.0), 3895462170u);
	EXPECT_EQ(Hasher::hash(Tracked(5)), 5u);

	// The remainder is worked out by HashDivisor and must equal % everywhere, also at the edges:
	// size 1, a power of two, hashes just below and at a multiple, and the largest 32-bit hash.
	for (const uint32_t size : { 1u, 7u, 64u, 1000u, 65521u, 2147483647u }) {
		for (const uint32_t hash : { 0u, 1u, 6u, 7u, 65520u, 65521u, 2147483647u, 4294967295u }) {
			EXPECT_EQ(HashDivisor(size).remainder(hash), hash % size) << hash << " % " << size;
		}
	}
}

TEST(OAHashMap, GrowsWhenNineTenthsAreTaken) {
	OAHashMap<int, int> map(64);
	// Nine tenths of 64 are 57.6: 57 entries still fit, and the 58th doubles the table.
	for (int i = 0; i < 57; ++i) {
		map.set(i, i);
	}
	EXPECT_EQ(map.get_capacity(), 64u);
	map.set(57, 57);
	EXPECT_EQ(map.get_capacity(), 128u);
	int value = 0;
	EXPECT_TRUE(map.lookup(57, value) && value == 57);
	EXPECT_TRUE(map.has(0));
	Reports reports;
	// Asks for less than the 128 places there are, which is refused rather than shrinking the
	// table.
	map.reserve(100);
	EXPECT_NE(reports.take().find("Condition \"p_new_capacity < capacity\" is true."), std::string::npos);
}

struct Record : RID_Data {
	int value = 0;
};

TEST(RID, IsRefusedOnceItsRecordIsGone) {
	Reports reports;
	RID_Owner<Record> owner, other;
	Record *record = new Record;
	const RID rid = owner.make_rid(record);
	EXPECT_TRUE(rid.is_valid() && owner.owns(rid) && !other.owns(rid));
	EXPECT_EQ(owner.get(rid), record);
	EXPECT_EQ(rid.get_id(), record->get_id());
	// Only takes the record out of the table. Deleting it remains the caller's task.
	owner.free(rid);
	delete record;

	// The new record takes the old one's place in the table, perhaps in memory too.
	Record next;
	const RID next_rid = owner.make_rid(&next);
	// Ids grow, so the old handle stays different from the new one even if place and address are
	// the same.
	EXPECT_TRUE(rid < next_rid);
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(owner.getornull(rid), nullptr);
	EXPECT_NE(reports.take().find("Condition \"!id_map.has(p_rid.get_data())\" is true. Returned: 0"), std::string::npos);
	// Must neither report nor take away the new record that now has the old one's place.
	owner.free(rid);
	EXPECT_EQ(owner.get(next_rid), &next);

	// An empty handle is a normal answer for getornull() but an error for get().
	EXPECT_EQ(owner.getornull(RID()), nullptr);
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(owner.get(RID()), nullptr);
	EXPECT_NE(reports.take().find("Condition \"!p_rid.is_valid()\" is true. Returned: 0"), std::string::npos);
}

TEST(RID, IsLookedUpWhileTheTableGrows) {
	RID_Owner<Record> owner;
	// Sized in advance, so that the addresses given to the owner don't change.
	std::vector<Record> records(5000);
	const RID first = owner.make_rid(&records[0]);
	std::atomic<bool> done = false;
	std::thread reader([&] {
		while (!done) {
			// Must find the first record at each moment, also while the other thread is moving to
			// a larger table.
			ASSERT_EQ(owner.getornull(first), &records[0]);
		}
	});
	for (size_t i = 1; i < records.size(); ++i) {
		owner.make_rid(&records[i]);
	}
	// Ends the reader before owner and records go out of scope.
	done = true;
	reader.join();
	List<RID> owned;
	owner.get_owned_list(&owned);
	EXPECT_EQ(owned.size(), 5000);
	for (const RID &rid : owned) {
		EXPECT_EQ(owner.get(rid)->get_id(), rid.get_id());
	}
}
