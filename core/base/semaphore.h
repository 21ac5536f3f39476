// A count that threads wait on until it is above 0.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

class Semaphore {
	mutable std::mutex _mutex;
	mutable std::condition_variable _condition;
	mutable uint32_t _count = 0;

public:
	void post() const {
		std::lock_guard lock(_mutex);
		++_count;
		_condition.notify_one();
	}
	void wait() const {
		std::unique_lock lock(_mutex);
		_condition.wait(lock, [this] { return _count > 0; });
		--_count;
	}
	bool try_wait() const {
		std::lock_guard lock(_mutex);
		if (_count == 0) {
			return false;
		}
		--_count;
		return true;
	}
	int get() const {
		std::lock_guard lock(_mutex);
		return int(_count);
	}
};
