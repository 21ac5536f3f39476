/*
 * Checks PoolVector where its sharing matters: copies that must part when one is written to, calls
 * that are refused with a report, and a pool that has no allocation left. Elements are counted by
 * Tracked and allocations by the counters of MemoryPool, so a leak shows even if the values are
 * right. These counters belong to the whole program, so the tests compare them with a starting
 * value, or put back what they changed.
 */
#include "core/containers/pool_vector.h"
#include "core/math/vector3.h"
#include "core/text/ustring.h"
#include "tests/core/containers/tracked.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

using Values = std::vector<int>;

// The object that read() returns lives until the loop ends, so the elements stay locked while they
// are copied out.
static Values _values(const PoolVector<Tracked> &p_array) {
	Values values;
	for (const Tracked &element : p_array.read()) {
		values.push_back(element.value);
	}
	return values;
}

TEST(PoolVector, WritingThroughACopyLeavesTheOriginalAlone) {
	const struct {
		// The lambdas capture nothing, so they convert to this pointer, which also settles what
		// their auto stands for.
		void (*change)(PoolVector<Tracked> &);
		// What the changed copy holds afterwards. Elements added by resize() show -1, the value of
		// a default Tracked.
		Values expected;
	} cases[] = {
		{ [](auto &v) { v.write()[1] = 9; }, { 1, 9, 3 } },
		{ [](auto &v) { v.set(0, v.read()[2]); }, { 3, 2, 3 } },
		{ [](auto &v) { v.push_back(v[0]); }, { 1, 2, 3, 1 } },
		{ [](auto &v) { v.insert(0, v[2]); }, { 3, 1, 2, 3 } },
		{ [](auto &v) { v.remove(0); }, { 2, 3 } },
		{ [](auto &v) { v.resize(1); }, { 1 } },
		{ [](auto &v) { v.resize(5); }, { 1, 2, 3, -1, -1 } },
		{ [](auto &v) { v.resize(0); }, {} },
		{ [](auto &v) { v.append_array(v); }, { 1, 2, 3, 1, 2, 3 } },
		{ [](auto &v) { v.invert(); }, { 3, 2, 1 } },
		{ [](auto &v) { v = v.subarray(-1, -1); }, { 3 } },
		{ [](auto &v) { v = v.subarray(2, 1); }, {} },
	};
	const uint32_t allocs_used = MemoryPool::allocs_used;
	const uint64_t total_memory = MemoryPool::total_memory;
	for (const bool shared : { true, false }) {
		for (const auto &test : cases) {
			{
				PoolVector<Tracked> original = { 1, 2, 3 };
				PoolVector<Tracked> copy = original;
				// Two vectors of three elements count as one allocation and three elements, not
				// six: copying only shares.
				EXPECT_EQ(MemoryPool::allocs_used, allocs_used + 1);
				EXPECT_EQ(MemoryPool::total_memory, total_memory + 3 * sizeof(Tracked));
				if (!shared) {
					// Now the copy is the only owner, and the same change must give the same
					// result without anyone to part from.
					original = PoolVector<Tracked>();
				}
				// Held during the change: a lock on the shared elements must not keep the copy
				// from resizing its own.
				const PoolVector<Tracked>::Read others = original.read();
				test.change(copy);
				EXPECT_EQ(_values(copy), test.expected) << &test - cases;
				EXPECT_EQ(_values(original), shared ? Values({ 1, 2, 3 }) : Values()) << &test - cases;
			}
			// The block above has ended, so its vectors are gone. A count above 0 is an element
			// never destroyed, one below 0 an element destroyed twice.
			EXPECT_EQ(Tracked::alive, 0) << &test - cases;
			EXPECT_EQ(MemoryPool::total_memory, total_memory) << &test - cases;
		}
	}
	EXPECT_EQ(MemoryPool::allocs_used, allocs_used);
}

TEST(PoolVector, ReportsWhatItRefuses) {
	PoolVector<int> array = { 1, 2, 3 };
	Reports reports;
	const auto expect = [&reports](const char *p_text) {
		// Taking the text also empties it, so each check sees only what was reported since the one
		// before.
		const std::string text = reports.take();
		EXPECT_NE(text.find(p_text), std::string::npos) << text;
	};
	EXPECT_EQ(array.resize(-1), ERR_INVALID_PARAMETER);
	expect("Size of PoolVector cannot be negative.");
	// Position 3 would append; 4 is the first one refused.
	EXPECT_EQ(array.insert(4, 0), ERR_INVALID_PARAMETER);
	expect("Index p_pos = 4 is out of bounds (s + 1 = 4)");
	array.set(3, 0);
	expect("Index p_index = 3 is out of bounds (size() = 3)");
	array.remove(3);
	expect("Index p_index = 3 is out of bounds (s = 3)");
	EXPECT_TRUE(array.subarray(3, 3).empty());
	expect("Index p_from = 3");
	// The size is last - first + 1: from 2 to 0 gives -1 and is refused, while from 2 to 1 gives
	// 0, an empty array without a report.
	EXPECT_TRUE(array.subarray(2, 0).empty());
	expect("Size of PoolVector cannot be negative.");
	{
		const PoolVector<int>::Read read = array.read();
		// Refused under a lock even though 3 is already the size.
		EXPECT_EQ(array.resize(3), ERR_LOCKED);
		expect("Condition \"alloc->lock.get() > 0\" is true. Returned: ERR_LOCKED: Can't resize PoolVector if "
			   "locked.");
		array.remove(0);
		expect("Can't resize PoolVector if locked.");
	}
	EXPECT_EQ(array.size(), 3);
	EXPECT_EQ(array[0], 1);
	EXPECT_EQ(array.resize(4), OK);
	EXPECT_EQ(reports.take(), "");
}

// A write that finds no room for a private copy must not reach the elements that others still see.
TEST(PoolVector, WritesNothingWhenThePoolIsUsedUp) {
	const PoolVector<int> original = { 1, 2 };
	PoolVector<int> copy = original;
	// With the limit lowered to what is in use, no further allocation can be had. The two vectors
	// share one that is already counted.
	const uint32_t alloc_count = std::exchange(MemoryPool::alloc_count, MemoryPool::allocs_used);
	Reports reports;
	EXPECT_EQ(copy.write().ptr(), nullptr);
	EXPECT_NE(reports.take().find("All memory pool allocations are in use, can't COW."), std::string::npos);
	copy.set(0, 9);
	copy.remove(0);
	copy.invert();
	copy.push_back(3);
	// A remove() that went through would leave 1 element, a push_back() 3.
	EXPECT_EQ(copy.size(), 2);
	EXPECT_EQ(original[0], 1);
	reports.take();
	PoolVector<int> fresh;
	EXPECT_EQ(fresh.resize(1), ERR_OUT_OF_MEMORY);
	EXPECT_NE(reports.take().find("Returning: ERR_OUT_OF_MEMORY: All memory pool allocations are in use."), std::string::npos);
	EXPECT_TRUE(fresh.empty());
	// Must come before the next write, which needs an allocation for its private copy, and before
	// other tests use the pool.
	MemoryPool::alloc_count = alloc_count;
	copy.set(0, 9);
	EXPECT_EQ(copy[0], 9);
}

TEST(PoolVector, ConstructsElementsAndJoinsStrings) {
	PoolVector<Vector3> points;
	points.resize(100);
	EXPECT_TRUE(points[99] == Vector3());
	PoolVector<String> parts;
	EXPECT_TRUE(parts.join(",").empty());
	parts.push_back("a");
	parts.push_back("");
	parts.push_back("b");
	// An empty part still gets its separators.
	EXPECT_TRUE(parts.join(", ") == "a, , b");
}
