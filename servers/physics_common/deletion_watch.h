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

		DeletionWatch *_watch;
		Guard *_outer;

	public:
		// Inline it would make gcc warn of a pointer that outlives the guard.
		_NO_INLINE_ explicit Guard(DeletionWatch &p_watch) : _watch(&p_watch), _outer(p_watch._innermost) { p_watch._innermost = this; }
		Guard(const Guard &) = delete;
		Guard &operator=(const Guard &) = delete;
		~Guard() {
			if (_watch) {
				_watch->_innermost = _outer;
			}
		}
		bool is_deleted() const { return !_watch; }
	};

private:
	Guard *_innermost = nullptr;

public:
	DeletionWatch() = default;
	DeletionWatch(const DeletionWatch &) = delete;
	DeletionWatch &operator=(const DeletionWatch &) = delete;
	~DeletionWatch() {
		for (Guard *guard = _innermost; guard; guard = guard->_outer) {
			guard->_watch = nullptr;
		}
	}
};
