// Guards what the main thread changes and other threads only ask, often without a pause. It goes to the main thread before all others, so
// that they can't hold up a frame for longer than each of them needs for one question. The thread that holds it may take it again. Under it
// nothing may wait for the main thread, or there is a deadlock. Use it with `MutexLock`.
#pragma once

#include "core/base/mutex.h"
#include "core/base/thread.h"

#include <atomic>
#include <mutex>
#include <utility>

class MainFirstMutex {
	mutable std::mutex mutex;
	mutable std::atomic<int> is_main_thread_waiting = 0;
	// Something that only this thread has the address of.
	mutable std::atomic<const void *> holder = nullptr;
	mutable int depth = 0;

	static const void *_get_caller() {
		static constinit thread_local char mark = 0;
		return &mark;
	}

	NEVER_INLINE void _wait() const {
		if (Thread::is_main_thread()) {
			is_main_thread_waiting.store(1, std::memory_order_relaxed);
			// Most questions are answered sooner than a thread falls asleep and wakes.
			int tries = 1000;
			while (!mutex.try_lock()) {
				if (--tries == 0) {
					mutex.lock();
					break;
				}
			}
			is_main_thread_waiting.store(0, std::memory_order_relaxed);
			is_main_thread_waiting.notify_all();
		} else {
			is_main_thread_waiting.wait(1, std::memory_order_relaxed);
			mutex.lock();
		}
	}

public:
	void lock() const {
		const void *caller = _get_caller();
		if (holder.load(std::memory_order_relaxed) != caller) {
			if (unlikely(is_main_thread_waiting.load(std::memory_order_relaxed) || !mutex.try_lock())) {
				_wait();
			}
			holder.store(caller, std::memory_order_relaxed);
		}
		++depth;
	}
	void unlock() const {
		if (--depth == 0) {
			holder.store(nullptr, std::memory_order_relaxed);
			mutex.unlock();
		}
	}

	// Lets others in while the holder runs something that may wait for them, however often it has taken the lock.
	class Pause {
		const MainFirstMutex &mutex;
		const int depth;

	public:
		explicit Pause(const MainFirstMutex &p_mutex) : mutex(p_mutex), depth(std::exchange(p_mutex.depth, 1)) { mutex.unlock(); }
		~Pause() {
			mutex.lock();
			mutex.depth = depth;
		}
		Pause(const Pause &) = delete;
		Pause &operator=(const Pause &) = delete;
	};
};
