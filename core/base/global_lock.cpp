#include "core/base/global_lock.h"

#include "core/base/mutex.h"

// Never destroyed: static objects of other files may still take it while the process ends.
static Mutex &_global_mutex() {
	static Mutex &mutex = *new Mutex;
	return mutex;
}

void _global_lock() { _global_mutex().lock(); }

void _global_unlock() { _global_mutex().unlock(); }
