/*
 * Follows the counters of memory in use and of its peak through allocations, resizes and frees on
 * two threads, then asks for sizes that can't be had. Usage is compared with its value at the
 * start, so each block taken here must be freed before the last check.
 */
#include "core/base/memory.h"
#include "core/base/small_blocks.h"
#include "core/containers/pool_vector.h"
#include "core/variant/variant.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

TEST(Memory, CountsWhatIsInUseOnEveryThread) {
	const uint64_t before = Memory::get_mem_usage();
	const uint64_t peak = Memory::get_mem_max_usage();
	void *block = Memory::alloc_static(100);
	void *small = Memory::realloc_static(nullptr, 50);
	// Exactly the 100 + 50 bytes asked for, without any bookkeeping.
	EXPECT_EQ(Memory::get_mem_usage(), before + 150);
	EXPECT_GE(Memory::get_mem_max_usage(), before + 150);
	block = Memory::realloc_static(block, 40);
	EXPECT_EQ(Memory::realloc_static(small, 0), nullptr);
	// The block shrank to 40, and resizing the small one to 0 freed it.
	EXPECT_EQ(Memory::get_mem_usage(), before + 40);

	// Freed by another thread than the one that took it, and a peak that was over before anyone looked.
	std::thread([block, peak] {
		Memory::free_static(block);
		Memory::free_static(Memory::alloc_static(peak + 1000));
	}).join();
	EXPECT_EQ(Memory::get_mem_usage(), before);
	EXPECT_GE(Memory::get_mem_max_usage(), peak + 1000);

	// A thread that only frees leaves the memory to others.
	constexpr int SIZE = 900;
	block = Memory::alloc_static(SIZE);
	std::thread([block] { Memory::free_static(block); }).join();
	std::vector<void *> taken;
	// Ends when the freed block comes back. If small blocks don't reach 900 bytes, the loop is
	// skipped and the check below passes with none taken.
	while (SmallBlocks::MAX_SIZE > SIZE && taken.size() < 1000 && (taken.empty() || taken.back() != block)) {
		taken.push_back(Memory::alloc_static(SIZE));
	}
	EXPECT_LT(taken.size(), 1000u);
	for (void *each : taken) {
		Memory::free_static(each);
	}

	Reports reports;
	Memory::free_static(nullptr);
	EXPECT_NE(reports.take().find("Condition \"p_ptr == 0\" is true."), std::string::npos);
	EXPECT_EQ(Memory::alloc_static(SIZE_MAX), nullptr);
	EXPECT_NE(reports.take().find("Condition \"!mem\" is true. Returned: 0"), std::string::npos);
	if (sizeof(void *) == 4) {
		// Would be no bytes at all in the machine's own numbers.
		EXPECT_EQ(Memory::alloc_static(uint64_t(1) << 32), nullptr);
		EXPECT_EQ(Vector<Variant>().resize(1 << 28), ERR_OUT_OF_MEMORY);
		EXPECT_EQ(PoolVector<Vector3>().resize(INT32_MAX), ERR_OUT_OF_MEMORY);
		reports.take();
	}
	// Zero elements give null without a report; the next line's size in bytes overflows and is
	// reported.
	EXPECT_EQ(memnew_arr(int, 0), nullptr);
	EXPECT_EQ(memnew_arr(int, SIZE_MAX / 2), nullptr);
	EXPECT_NE(reports.take().find("Condition \"!mem\" is true. Returned: failptr"), std::string::npos);
	// Refused requests must not have been counted either.
	EXPECT_EQ(Memory::get_mem_usage(), before);
}
