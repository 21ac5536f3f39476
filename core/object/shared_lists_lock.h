// Scenes that several threads put together at once share their resources, and with these the lists of who listens to them. Whoever reads or
// changes such a list holds this meanwhile, and runs nothing that may want it, too: no reports, no destructors of values. Anything else
// risks a deadlock.
//
//	const SharedListsLock lock(is_reference);
//
// Objects that aren't references belong to one thread at a time and do without, until the project has threads: references that listen
// to them may go on any of these.
#pragma once

#include "core/base/spin_lock.h"

#include <atomic>

class SharedListsLock {
	static inline SpinLock spin_lock;
	static inline std::atomic<bool> has_threads = false;
	const bool is_held;

public:
	// Before the project starts one.
	static void expect_threads() { has_threads = true; }
	static bool are_threads_expected() { return has_threads.load(std::memory_order_relaxed); }

	explicit SharedListsLock(bool p_is_reference = true) : is_held(p_is_reference || has_threads.load(std::memory_order_relaxed)) {
		if (is_held) {
			spin_lock.lock();
		}
	}
	~SharedListsLock() {
		if (is_held) {
			spin_lock.unlock();
		}
	}
	SharedListsLock(const SharedListsLock &) = delete;
	SharedListsLock &operator=(const SharedListsLock &) = delete;
};
