// For functions that call scripts, which may delete the very object that the function belongs to.
//
//	DeletionWatch::Guard guard(deletion_watch);    a member of the object
//	receiver->call(...);
//	if (guard.is_deleted()) { return; }
#pragma once

#include "core/base/typedefs.h"

class DeletionWatch {
public:
	class Guard {
		friend class DeletionWatch;

		DeletionWatch *watch;
		Guard *outer;

	public:
		// Inline it would make gcc warn of a pointer that outlives the guard.
		NEVER_INLINE explicit Guard(DeletionWatch &p_watch) : watch(&p_watch), outer(p_watch.innermost) { p_watch.innermost = this; }
		Guard(const Guard &) = delete;
		Guard &operator=(const Guard &) = delete;
		~Guard() {
			if (watch) {
				watch->innermost = outer;
			}
		}
		bool is_deleted() const { return !watch; }
	};

private:
	Guard *innermost = nullptr;

public:
	DeletionWatch() = default;
	DeletionWatch(const DeletionWatch &) = delete;
	DeletionWatch &operator=(const DeletionWatch &) = delete;
	~DeletionWatch() {
		for (Guard *guard = innermost; guard; guard = guard->outer) {
			guard->watch = nullptr;
		}
	}
};
