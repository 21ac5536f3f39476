// Scenes that several threads put together at once share their resources, and with these the lists of who listens to them. Whoever
// reads or changes such a list holds this meanwhile, and runs nothing that may want it, too: no reports, no destructors of values.
//
//	const SharedListsLock lock(is_reference);
//
// Objects that aren't references belong to one thread at a time and do without.
#pragma once

#include "core/base/spin_lock.h"

class SharedListsLock {
	static inline SpinLock spin_lock;
	const bool is_held;

public:
	explicit SharedListsLock(bool p_is_needed = true) : is_held(p_is_needed) {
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
