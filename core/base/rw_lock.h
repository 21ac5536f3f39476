// Any number of readers or one writer. A waiting writer keeps new readers out, so it can't be starved; neither side may be taken again by a
// thread that holds it, which would be a deadlock. Uncontended, both cost two atomic operations.
#pragma once

#include "core/base/typedefs.h"

#include <atomic>

class RWLock {
	static constexpr uint32_t WRITER = 1u << 31;
	// Set by whoever sleeps until the writer leaves.
	static constexpr uint32_t SLEEPERS = 1u << 30;

	// The marks and the number of readers.
	mutable std::atomic<uint32_t> state = 0;

	// Sleeps while the writer is there. Returns the state after that.
	NEVER_INLINE uint32_t _wait_for_writer(uint32_t p_state) const {
		if (p_state & SLEEPERS || state.compare_exchange_strong(p_state, p_state | SLEEPERS, std::memory_order_relaxed)) {
			state.wait(p_state | SLEEPERS, std::memory_order_relaxed);
		}
		return state.load(std::memory_order_relaxed);
	}

	// Returns once the state's marks have been added to, and no writer was there before.
	void _enter(uint32_t p_added) const {
		uint32_t current = state.load(std::memory_order_relaxed);
		while (true) {
			if (unlikely(current & WRITER)) {
				current = _wait_for_writer(current);
			} else if (state.compare_exchange_weak(current, current + p_added, std::memory_order_acquire, std::memory_order_relaxed)) {
				return;
			}
		}
	}

public:
	void read_lock() const { _enter(1); }
	void read_unlock() const {
		if (unlikely((state.fetch_sub(1, std::memory_order_release) & ~SLEEPERS) == (WRITER | 1))) {
			state.notify_all();
		}
	}

	void write_lock() {
		_enter(WRITER);
		uint32_t current;
		while (unlikely(((current = state.load(std::memory_order_acquire)) & ~SLEEPERS) != WRITER)) {
			state.wait(current, std::memory_order_relaxed);
		}
	}
	void write_unlock() {
		if (unlikely(state.exchange(0, std::memory_order_release) & SLEEPERS)) {
			state.notify_all();
		}
	}
};

class RWLockRead {
	const RWLock &lock;

public:
	explicit RWLockRead(const RWLock &p_lock) : lock(p_lock) { lock.read_lock(); }
	~RWLockRead() { lock.read_unlock(); }
	RWLockRead(const RWLockRead &) = delete;
	RWLockRead &operator=(const RWLockRead &) = delete;
};

class RWLockWrite {
	RWLock &lock;

public:
	explicit RWLockWrite(RWLock &p_lock) : lock(p_lock) { lock.write_lock(); }
	~RWLockWrite() { lock.write_unlock(); }
	RWLockWrite(const RWLockWrite &) = delete;
	RWLockWrite &operator=(const RWLockWrite &) = delete;
};
