// What a call to a built-in engine works on. The engine's lock is held as long as this exists, so that other threads may look around in the
// spaces meanwhile.
#pragma once

#include "core/base/main_first_mutex.h"

template <typename T>
class GuardedRecord {
	T *const record;
	const MainFirstMutex *const mutex;

public:
	// The mutex is null for what no other thread can meet.
	GuardedRecord(T *p_record, const MainFirstMutex *p_mutex) : record(p_record), mutex(p_mutex) {
		if (mutex) {
			mutex->lock();
		}
	}
	~GuardedRecord() {
		if (mutex) {
			mutex->unlock();
		}
	}
	GuardedRecord(const GuardedRecord &) = delete;
	GuardedRecord &operator=(const GuardedRecord &) = delete;

	T *operator->() const { return record; }
	operator T *() const { return record; }
};
