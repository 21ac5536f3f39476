// Counters shared between threads.
#pragma once

#include "core/base/typedefs.h"

#include <atomic>

// Count of the holders of a shared record. Whoever drops the last one frees the record; a count of 0 is never raised
// again, so a record that is being freed can't be revived.
class SafeRefCount {
	std::atomic<uint32_t> _count = 0;

public:
	void init(uint32_t p_count = 1) { _count.store(p_count, std::memory_order_relaxed); }
	uint32_t get() const { return _count.load(std::memory_order_acquire); }

	// Adds a holder; returns the new count, or 0 when the record is being freed.
	uint32_t refval() {
		uint32_t count = _count.load(std::memory_order_relaxed);
		while (count != 0) {
			if (_count.compare_exchange_weak(count, count + 1, std::memory_order_acquire, std::memory_order_relaxed)) {
				return count + 1;
			}
		}
		return 0;
	}
	bool ref() { return refval() != 0; }

	// Drops a holder and returns the new count.
	uint32_t unrefval() { return _count.fetch_sub(1, std::memory_order_acq_rel) - 1; }
	// True for the caller who dropped the last one.
	bool unref() { return unrefval() == 0; }
};
