/*
 * Lets several threads compete for a lock or a shared value and checks what would differ if one
 * got in at the wrong time. Each critical section is stretched by yields, so that a faulty lock is
 * likely to show. The expected totals follow from THREADS and ROUNDS.
 */
#include "core/base/first_use.h"
#include "core/base/main_first_mutex.h"
#include "core/base/rw_lock.h"

#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <vector>

TEST(RWLock, KeepsWritersAloneAndWakesWhoWaits) {
	constexpr int THREADS = 4, ROUNDS = 3000;
	RWLock lock;
	// Equal whenever nobody writes.
	int64_t first = 0, second = 0;
	std::vector<std::thread> threads;
	for (int i = 0; i < THREADS; ++i) {
		threads.emplace_back([&, i] {
			for (int round = 0; round < ROUNDS; ++round) {
				// Each thread writes every third round, shifted by its number, so that readers and
				// writers mix. That is 1000 writes per thread and 4000 in all.
				if ((round + i) % 3 == 0) {
					const RWLockWrite write(lock);
					++first;
					// Others arrive and fall asleep.
					std::this_thread::yield();
					++second;
				} else {
					const RWLockRead read(lock);
					EXPECT_EQ(first, second);
				}
			}
		});
	}
	for (std::thread &thread : threads) {
		thread.join();
	}
	EXPECT_EQ(first, THREADS * ROUNDS / 3);
}

TEST(MainFirstMutex, KeepsOthersOutUntilTheLastLockIsLeft) {
	constexpr int THREADS = 4, ROUNDS = 3000;
	const MainFirstMutex mutex{};
	int count = 0;
	const auto work = [&] {
		for (int round = 0; round < ROUNDS; ++round) {
			const MutexLock lock(mutex);
			// Read here and written back at the end: a thread that got in between would have its
			// count lost.
			const int before = count;
			{ const MutexLock again(mutex); }
			if (round % 100 == 0) {
				std::this_thread::yield();
			}
			count = before + 1;
		}
	};
	std::vector<std::thread> threads;
	for (int i = 0; i < THREADS; ++i) {
		threads.emplace_back(work);
	}
	// The test's own thread competes too, hence THREADS + 1 below.
	work();
	for (std::thread &thread : threads) {
		thread.join();
	}
	EXPECT_EQ(count, (THREADS + 1) * ROUNDS);
}

TEST(FirstUse, MakesAValueOnceAfterEachChange) {
	constexpr int THREADS = 4, ROUNDS = 500;
	// Two equal numbers.
	using Value = std::shared_ptr<const std::pair<int, int>>;
	FirstUse<Value> value;
	std::atomic<int> change_count = 0, made_count = 0;
	const auto make = [&] {
		++made_count;
		const auto made = std::make_shared<std::pair<int, int>>();
		made->first = change_count;
		std::this_thread::yield();
		// The halves differ in a value that is seen before it is finished.
		made->second = made->first;
		return made;
	};
	std::vector<std::thread> threads;
	for (int i = 0; i < THREADS; ++i) {
		threads.emplace_back([&, i] {
			for (int round = 0; round < ROUNDS; ++round) {
				const Value before = value.get(make);
				int oldest = before->first;
				if ((round + i) % 50 == 0) {
					// Counted before the old value is dropped, so that whatever is made afterwards
					// includes this change.
					oldest = ++change_count;
					i % 2 ? value.drop() : value.expire();
				}
				const Value after = value.get(make);
				EXPECT_EQ(before->first, before->second);
				EXPECT_EQ(after->first, after->second);
				// A thread may never get a value older than the one it had or than its own change.
				EXPECT_GE(after->first, oldest);
			}
		});
	}
	for (std::thread &thread : threads) {
		thread.join();
	}
	// Each thread makes 10 changes, so at most 40 + 1 values: threads that ask together must share
	// one.
	EXPECT_LE(made_count, change_count + 1);

	// A maker that fails. The old value survives a failed renewal, but after a drop there is only
	// an empty one, which doesn't count as made.
	const auto make_none = []() -> std::optional<Value> { return std::nullopt; };
	const Value last = value.get(make);
	EXPECT_FALSE(value.renew(make_none));
	EXPECT_EQ(value.get(make_none), last);
	value.drop();
	EXPECT_EQ(value.get(make_none), nullptr);
	EXPECT_FALSE(value.is_made());
}
