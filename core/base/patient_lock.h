// Holds a mutex under which other threads may ask something of the main thread: while that one waits for the mutex, it answers them, or
// both would wait for each other, a deadlock.
//
//	static const Mutex first_use;
//	const PatientLock lock(first_use);
#pragma once

#include "core/base/main_thread.h"
#include "core/base/mutex.h"

class PatientLock {
	const Mutex &mutex;

public:
	explicit PatientLock(const Mutex &p_mutex) : mutex(p_mutex) {
		if (!Thread::is_main_thread()) {
			mutex.lock();
		} else if (!mutex.try_lock()) {
			MainThread::wait_until([this] { return mutex.try_lock(); });
		}
	}
	~PatientLock() {
		mutex.unlock();
		MainThread::wake();
	}
	PatientLock(const PatientLock &) = delete;
	PatientLock &operator=(const PatientLock &) = delete;
};
