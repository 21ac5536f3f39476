// Any number of readers or one writer. A waiting writer keeps new readers out, so it can't be starved; neither side may be
// taken again by a thread that holds it. An uncontended reader costs two atomic operations.
#pragma once

#include <atomic>
#include <cstdint>

class RWLock {
	static constexpr uint32_t WRITER = 1u << 31;
	// The writer's mark and the number of readers.
	mutable std::atomic<uint32_t> _state = 0;

public:
	void read_lock() const {
		uint32_t state = _state.load(std::memory_order_relaxed);
		while (true) {
			if (state & WRITER) {
				_state.wait(state, std::memory_order_relaxed);
				state = _state.load(std::memory_order_relaxed);
			} else if (_state.compare_exchange_weak(state, state + 1, std::memory_order_acquire, std::memory_order_relaxed)) {
				return;
			}
		}
	}
	void read_unlock() const {
		if (_state.fetch_sub(1, std::memory_order_release) == (WRITER | 1)) {
			_state.notify_all();
		}
	}

	void write_lock() {
		uint32_t state = _state.load(std::memory_order_relaxed);
		while (true) {
			if (state & WRITER) {
				_state.wait(state, std::memory_order_relaxed);
				state = _state.load(std::memory_order_relaxed);
			} else if (_state.compare_exchange_weak(state, state | WRITER, std::memory_order_acquire, std::memory_order_relaxed)) {
				break;
			}
		}
		while ((state = _state.load(std::memory_order_acquire)) != WRITER) {
			_state.wait(state, std::memory_order_relaxed);
		}
	}
	void write_unlock() {
		// An exchange, as the look for sleepers below may overtake a mere store, and miss one.
		_state.exchange(0, std::memory_order_seq_cst);
		_state.notify_all();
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
