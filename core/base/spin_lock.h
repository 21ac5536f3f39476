// Guards a few instructions, such as putting something into a list: taking it costs a single atomic step. Whoever waits gives up
// its turn, so nothing that takes long or that may wait itself belongs under it. Use it with `MutexLock`.
#pragma once

#include <atomic>
#include <thread>

class SpinLock {
	mutable std::atomic<bool> is_taken = false;

public:
	void lock() const {
		while (is_taken.exchange(true, std::memory_order_acquire)) {
			while (is_taken.load(std::memory_order_relaxed)) {
				std::this_thread::yield();
			}
		}
	}
	void unlock() const { is_taken.store(false, std::memory_order_release); }
};
