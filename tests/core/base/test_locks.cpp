#include "core/base/main_first_mutex.h"
#include "core/base/rw_lock.h"

#include <gtest/gtest.h>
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
	work();
	for (std::thread &thread : threads) {
		thread.join();
	}
	EXPECT_EQ(count, (THREADS + 1) * ROUNDS);
}
