// A count that threads wait on until it is above 0.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

// Each post adds one under the mutex and wakes one sleeper; each successful wait takes one off.
class Semaphore {
	mutable std::mutex _mutex;
	mutable std::condition_variable condition;
	mutable uint32_t count = 0;

public:
	void post() const {
		std::lock_guard lock(_mutex);
		++count;
		condition.notify_one();
	}
	void wait() const {
		std::unique_lock lock(_mutex);
		// Checked again after every wakeup, as `try_wait` or another waiter may have taken the
		// count first.
		condition.wait(lock, [this] { return count > 0; });
		--count;
	}
	bool try_wait() const {
		std::lock_guard lock(_mutex);
		if (count == 0) {
			return false;
		}
		--count;
		return true;
	}
	int get() const {
		std::lock_guard lock(_mutex);
		return int(count);
	}
};
