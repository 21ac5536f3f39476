// Arrays, lists and the sort.
#include "core/containers/list.h"
#include "core/containers/local_vector.h"
#include "core/containers/ring_buffer.h"
#include "core/containers/self_list.h"
#include "core/containers/vector.h"
#include "tests/core/containers/tracked.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <numeric>
#include <thread>

// Copies the plain numbers out, so that the result keeps no Tracked alive and doesn't disturb the
// count of living ones.
static std::vector<int> _values(const auto &p_container) {
	std::vector<int> values;
	for (const Tracked &element : p_container) {
		values.push_back(element.value);
	}
	return values;
}

using Values = std::vector<int>;

// Runs each change on a buffer shared with the original and on one the copy holds alone. Many
// changes take their argument from the vector itself, such as v.push_back(v[0]), so the element
// must outlive the move or detachment of its buffer.
TEST(Vector, WritingThroughACopyLeavesTheOriginalAlone) {
	// Each change starts from { 1, 2, 3 }. An element made by resize shows as -1, and negative
	// bounds of subarray count from the end, both included: -2 to -1 gives { 2, 3 }.
	const struct {
		void (*change)(Vector<Tracked> &);
		Values expected;
	} cases[] = {
		{ [](auto &v) { v.write[1] = 9; }, { 1, 9, 3 } },
		{ [](auto &v) { v.set(0, v[2]); }, { 3, 2, 3 } },
		{ [](auto &v) { v.push_back(v[0]); }, { 1, 2, 3, 1 } },
		{ [](auto &v) { v.insert(0, v[2]); }, { 3, 1, 2, 3 } },
		{ [](auto &v) { v.insert(3, 4); }, { 1, 2, 3, 4 } },
		{ [](auto &v) { v.remove(0); }, { 2, 3 } },
		{ [](auto &v) { v.erase(v[1]); }, { 1, 3 } },
		{ [](auto &v) { v.resize(1); }, { 1 } },
		{ [](auto &v) { v.resize(5); }, { 1, 2, 3, -1, -1 } },
		{ [](auto &v) { v.clear(); }, {} },
		{ [](auto &v) { v.append_array(v); }, { 1, 2, 3, 1, 2, 3 } },
		{ [](auto &v) { v.fill(v[1]); }, { 2, 2, 2 } },
		{ [](auto &v) { v.invert(); }, { 3, 2, 1 } },
		{ [](auto &v) { v = v.subarray(-2, -1); }, { 2, 3 } },
		{ [](auto &v) { v = v; }, { 1, 2, 3 } },
	};
	for (const bool shared : { true, false }) {
		for (const auto &test : cases) {
			{
				Vector<Tracked> original = { 1, 2, 3 };
				Vector<Tracked> copy = original;
				if (!shared) {
					// Leaves the copy as the only holder, so that the change may work in place.
					original.clear();
				}
				test.change(copy);
				// The pointer difference is the number of the case, for the message.
				EXPECT_EQ(_values(copy), test.expected) << &test - cases;
				EXPECT_EQ(_values(original), shared ? Values({ 1, 2, 3 }) : Values()) << &test - cases;
			}
			// Stands outside the block, as both vectors must be gone before nothing may be alive.
			EXPECT_EQ(Tracked::alive, 0) << &test - cases;
		}
	}
}

TEST(Vector, MovesOnlyWhenItsBytesPassAPowerOfTwo) {
	struct Triple {
		float x, y, z;
	};
	const auto bytes = [](auto p_element, int p_size) {
		Vector<decltype(p_element)> vector;
		const uint64_t before = Memory::get_mem_usage();
		for (int i = 0; i < p_size; ++i) {
			vector.push_back(p_element);
		}
		// Worked out while the vector still lives; its destructor runs after the result is known.
		return Memory::get_mem_usage() - before;
	};
	EXPECT_EQ(bytes(uint8_t(1), 1), 1u);
	EXPECT_EQ(bytes(uint8_t(1), 3), 4u);
	EXPECT_EQ(bytes(uint8_t(1), 5), 8u);
	// Five triples of 12 bytes are 60 and fit into 64; the sixth makes 72 and doubles the buffer.
	EXPECT_EQ(bytes(Triple(), 5), 64u);
	EXPECT_EQ(bytes(Triple(), 6), 128u);
}

TEST(Vector, RefusesSizesAndPositionsOutOfRange) {
	Reports reports;
	Vector<int> vector = { 1, 2 };
	EXPECT_EQ(vector.resize(-1), ERR_INVALID_PARAMETER);
	EXPECT_NE(reports.take().find("Condition \"p_size < 0\" is true. Returned: ERR_INVALID_PARAMETER"), std::string::npos);
	// Inserting at size() is allowed, so 3 is the first position refused in a vector of two.
	EXPECT_EQ(vector.insert(3, 0), ERR_INVALID_PARAMETER);
	EXPECT_NE(reports.take().find("Index p_pos = 3 is out of bounds (size() + 1 = 3)"), std::string::npos);
	vector.remove(2);
	EXPECT_NE(reports.take().find("Index p_index = 2 is out of bounds (size() = 2)"), std::string::npos);
	EXPECT_EQ(vector, Vector<int>({ 1, 2 }));
	// Access through an index ends the program instead of reporting. EXPECT_DEATH runs it in a
	// child process, so this vector stays as it is.
	EXPECT_DEATH(vector.write[2] = 1, "");
	EXPECT_DEATH(vector[-1], "");
}

TEST(Vector, ThreadsWriteToTheirOwnCopiesOfOneBuffer) {
	Vector<int> original = { 1, 2, 3 };
	std::vector<std::thread> threads;
	for (int t = 0; t < 4; ++t) {
		// Each thread captures a copy that shares the one buffer. Every write must detach first,
		// or another thread would find a 0 in its own.
		threads.emplace_back([mine = original] {
			for (int i = 0; i < 5000; ++i) {
				Vector<int> copy = mine;
				copy.write[i % 3] = 0;
				ASSERT_EQ(mine, Vector<int>({ 1, 2, 3 }));
			}
		});
	}
	// Whichever thread ends last frees the buffer.
	original.clear();
	for (std::thread &thread : threads) {
		thread.join();
	}
}

// How equal elements end up is part of what callers see, so the steps of the sort are pinned down.
TEST(SortArray, KeepsItsOrderOfEqualElements) {
	struct Item {
		int key;
		uint32_t index;
		// Compares keys alone. The index is invisible to the sort and tells afterwards where each
		// of several equal items went.
		bool operator<(const Item &p_other) const { return key < p_other.key; }
	};
	const auto random_keys = [](int p_count, int p_range) {
		std::vector<Item> items;
		uint32_t x = 1;
		for (int i = 0; i < p_count; ++i) {
			// Gives the same keys on every machine: unsigned overflow wraps, and the mask keeps 31
			// bits. The first x is 1103527590, whose upper part is 16838, so the key is 2 in a
			// range of 4.
			x = (x * 1103515245 + 12345) & 0x7fffffff;
			items.push_back({ int(x >> 16) % p_range, uint32_t(i) });
		}
		return items;
	};
	std::vector<Item> mountain;
	for (int i = 0; i < 2000; ++i) {
		// Keys climb from 0 to 333 in the middle and fall back to 0, with each step held for about
		// three items.
		mountain.push_back({ MIN(i, 2000 - i) / 3, uint32_t(i) });
	}
	const struct {
		std::vector<Item> items;
		uint32_t digest;
	} cases[] = {
		{ random_keys(40, 4), 3492227345 },
		{ random_keys(5000, 100), 3344490497 },
		// Defeats the choice of pivots, so that heap sort takes over.
		{ mountain, 1629428317 },
	};
	for (const auto &test : cases) {
		std::vector<Item> items = test.items;
		SortArray<Item>().sort(items.data(), int64_t(items.size()));
		EXPECT_TRUE(std::is_sorted(items.begin(), items.end()));
		uint32_t digest = 5381;
		for (const Item &item : items) {
			// Depends on the order: indices 2, 5 give 5859980 from the start value 5381, but 5, 2
			// give 5860076. Two equal items that change places thus show, although the array still
			// counts as sorted.
			digest = digest * 33 + item.index;
		}
		EXPECT_EQ(digest, test.digest) << items.size();
	}
}

TEST(SortArray, SurvivesAContradictoryComparator) {
	struct AlwaysTrue {
		// Claims both a < b and b < a, so a scan that trusts the comparison to stop it would run
		// out of the array.
		bool operator()(int, int) const { return true; }
	};
	for (const int count : { 2, 16, 17, 40 }) {
		// One extra number on each side guards the range; only the count between them are sorted.
		std::vector<int> numbers(count + 2);
		std::iota(numbers.begin(), numbers.end(), 0);
		Reports reports;
		SortArray<int, AlwaysTrue>().sort(numbers.data() + 1, count);
		// Up to 16 elements are sorted without a complaint; 17 and more must report the
		// comparator.
		EXPECT_EQ(reports.take().empty(), count < 17) << count;
		EXPECT_EQ(numbers.front(), 0);
		EXPECT_EQ(numbers.back(), count + 1);
		// Back in order, the numbers must be 0 to count + 1 again, which shows that none was lost
		// or doubled.
		std::sort(numbers.begin(), numbers.end());
		for (int i = 0; i < count + 2; ++i) {
			ASSERT_EQ(numbers[i], i) << count;
		}
	}
}

TEST(List, ElementsStayWhileTheirOrderChanges) {
	{
		List<Tracked> list = { 3, 1, 2 };
		// Kept through all that follows: sorting and moving may change links, but not where an
		// element lives.
		List<Tracked>::Element *three = list.front();
		list.sort();
		EXPECT_EQ(_values(list), Values({ 1, 2, 3 }));
		EXPECT_EQ(list.back(), three);
		list.insert_after(three, 4);
		list.push_front(0);
		list.move_to_front(three);
		EXPECT_EQ(_values(list), Values({ 3, 0, 1, 2, 4 }));
		// Moving 3 to the back gives { 0, 1, 2, 4, 3 }, which is then turned round.
		list.move_to_back(list.front());
		list.invert();
		EXPECT_EQ(_values(list), Values({ 3, 4, 2, 1, 0 }));
		EXPECT_EQ(three->next()->get(), 4);
		EXPECT_EQ(list[2], 2);

		const List<Tracked> copy = list;
		// Assigning a list to itself must not clear it first.
		list = list;
		EXPECT_TRUE(list.erase(three));
		EXPECT_TRUE(list.erase(Tracked(4)));
		EXPECT_FALSE(list.erase(Tracked(4)));
		list.pop_front();
		list.pop_back();
		// Without 3 and 4 there were { 2, 1, 0 }, and both ends were popped.
		EXPECT_EQ(_values(list), Values({ 1 }));
		// The last element takes the list's own record along.
		list.front()->erase();
		EXPECT_TRUE(list.empty() && !list.front() && !list.back());
		list.push_back(5);
		EXPECT_EQ(_values(list), Values({ 5 }));
		// The copy has elements of its own, untouched by the erasing above.
		list = copy;
		EXPECT_EQ(_values(list), Values({ 3, 4, 2, 1, 0 }));
	}
	EXPECT_EQ(Tracked::alive, 0);
}

TEST(List, RefusesElementsOfOtherLists) {
	List<int> list = { 1 };
	List<int> other = { 2 };
	Reports reports;
	EXPECT_FALSE(list.erase(other.front()));
	// An element knows the record of its list, which is how a foreign one is recognised.
	EXPECT_NE(reports.take().find("Condition \"p_I->data != this\" is true. Returned: false"), std::string::npos);
	EXPECT_FALSE(List<int>().erase(other.front()));
	EXPECT_FALSE(list.erase(static_cast<List<int>::Element *>(nullptr)));
	list.move_to_back(other.front());
	EXPECT_FALSE(reports.take().empty());
	// The refused calls moved nothing from one list to the other.
	EXPECT_EQ(list.size() + other.size(), 2);
	EXPECT_DEATH(list.insert_after(other.front(), 3), "");
}

TEST(LocalVector, BehavesWithElementsOfItsOwn) {
	{
		LocalVector<Tracked> vector = { 1, 2, 3, 4 };
		// The argument lies in the buffer that may have to grow for it, so its value must be saved
		// before the old memory goes.
		vector.push_back(vector[0]);
		vector.insert(1, vector[3]);
		EXPECT_EQ(_values(vector), Values({ 1, 4, 2, 3, 4, 1 }));
		vector.remove(0);
		// Fills the gap with the last element: { 4, 2, 3, 4, 1 } becomes { 1, 2, 3, 4 }.
		vector.remove_unordered(0);
		EXPECT_EQ(_values(vector), Values({ 1, 2, 3, 4 }));
		// Here the last element is itself the one removed, so nothing may be moved into its place.
		vector.remove_unordered(3);
		EXPECT_TRUE(vector.erase(2));
		LocalVector<Tracked> copy = vector;
		copy.resize(4);
		EXPECT_EQ(_values(copy), Values({ 1, 3, -1, -1 }));
		vector = std::move(copy);
		vector.sort();
		EXPECT_EQ(_values(vector), Values({ -1, -1, 1, 3 }));
		const Tracked *buffer = vector.ptr();
		vector.clear();
		vector.resize(4);
		// Clearing keeps the memory, so growing back to the same size needs no new buffer.
		EXPECT_EQ(vector.ptr(), buffer);
	}
	EXPECT_EQ(Tracked::alive, 0);
	// The place of a character is no text.
	LocalVector<char> text = { 'a', 'b' };
	// The added character has to be zero, as it ends the text for the comparison below.
	text.resize(3);
	EXPECT_STREQ(text.ptr(), "ab");
}

TEST(SelfList, LinksLeaveTheirListAndRefuseASecond) {
	struct Thing {
		SelfList<Thing> link{ this };
	};
	// Declared before the things, so that they are destroyed after them and a link can still leave
	// its list.
	SelfList<Thing>::List list, other;
	Thing first, last;
	{
		// Leaves the list by itself at the end of the block, when its link is destroyed.
		Thing middle;
		list.add(&middle.link);
		list.add(&first.link);
		list.add_last(&last.link);
		// add() puts a link in front, so first comes before middle although it was added later.
		EXPECT_EQ(list.first()->next()->self(), &middle);
	}
	EXPECT_EQ(list.first()->next(), list.last());
	Reports reports;
	// A link belongs to one list at a time. The refused calls must leave it in the list it is in.
	other.add(&first.link);
	EXPECT_NE(reports.take().find("Condition \"p_elem->_root\" is true."), std::string::npos);
	other.remove(&first.link);
	EXPECT_NE(reports.take().find("Condition \"p_elem->_root != this\" is true."), std::string::npos);
	EXPECT_TRUE(first.link.in_list());
	list.clear();
	EXPECT_FALSE(first.link.in_list() || list.first() || list.last());
}

TEST(RingBuffer, WrapsGrowsAndShrinksInOrder) {
	// The size is a power of two: 3 means 8 places, of which one stays free, so 7 numbers fit.
	RingBuffer<int> ring(3);
	const int numbers[] = { 1, 2, 3, 4, 5, 6, 7, 8, 9 };
	int out[16] = {};
	EXPECT_EQ(ring.write(numbers, 5), 5);
	EXPECT_EQ(ring.read(out, 4), 4);
	// One number is still unread, so 6 of the 9 fit.
	EXPECT_EQ(ring.write(numbers, 9), 6);
	Reports reports;
	EXPECT_EQ(ring.write(0), FAILED);
	EXPECT_NE(reports.take().find("Condition \"space_left() < 1\" is true. Returned: FAILED"), std::string::npos);

	// With false the numbers are only looked at and stay for the calls below.
	EXPECT_EQ(ring.read(out, 16, false), 7);
	EXPECT_EQ(Values(out, out + 7), Values({ 5, 1, 2, 3, 4, 5, 6 }));
	// Positions count from the oldest unread number, wherever it lies in memory: 4 follows 5, 1,
	// 2, 3.
	EXPECT_EQ(ring.find(4, 0, 16), 4);
	EXPECT_EQ(ring.copy(out, 5, 16), 2);
	ring.resize(4);
	EXPECT_EQ(ring.data_left(), 7);
	// 16 places hold 15, of which 7 are taken.
	EXPECT_EQ(ring.space_left(), 8);
	ring.resize(2);
	// 4 places hold 3, so shrinking keeps the oldest three and lets the rest go.
	EXPECT_EQ(ring.read(out, 16), 3);
	EXPECT_EQ(Values(out, out + 3), Values({ 5, 1, 2 }));
	ring.resize(0);
	EXPECT_EQ(ring.space_left(), 0);
}

TEST(RingBuffer, CarriesAStreamBetweenTwoThreads) {
	constexpr int count = 100000;
	RingBuffer<int> ring(5);
	std::thread writer([&] {
		for (int next = 0; next < count;) {
			const int numbers[3] = { next, next + 1, next + 2 };
			// May take fewer than offered when the ring is nearly full, so next moves on by what
			// was really written and the rest is offered again.
			const int written = ring.write(numbers, MIN(3, count - next));
			next += written;
			if (written == 0) {
				std::this_thread::yield();
			}
		}
	});
	int expected = 0;
	while (expected < count) {
		// Reads up to 7 where the writer offers 3, so that the two meet the end of the ring at
		// different points.
		int numbers[7];
		const int got = ring.read(numbers, 7);
		for (int i = 0; i < got; ++i) {
			ASSERT_EQ(numbers[i], expected++);
		}
		if (got == 0) {
			std::this_thread::yield();
		}
	}
	writer.join();
}
