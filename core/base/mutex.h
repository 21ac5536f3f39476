// Locks for short sections. `Mutex` may be taken again by the thread that holds it, `BinaryMutex` may not.
#pragma once

#include <mutex>

class Mutex {
	mutable std::recursive_mutex _mutex;

public:
	void lock() const { _mutex.lock(); }
	void unlock() const { _mutex.unlock(); }
	bool try_lock() const { return _mutex.try_lock(); }
};

class BinaryMutex {
	mutable std::mutex _mutex;

public:
	void lock() const { _mutex.lock(); }
	void unlock() const { _mutex.unlock(); }
	bool try_lock() const { return _mutex.try_lock(); }
};

// Holds a lock for the length of a scope: `MutexLock lock(mutex);`
template <typename M>
class MutexLock {
	const M &_mutex;

public:
	explicit MutexLock(const M &p_mutex) : _mutex(p_mutex) { _mutex.lock(); }
	~MutexLock() { _mutex.unlock(); }
	MutexLock(const MutexLock &) = delete;
	MutexLock &operator=(const MutexLock &) = delete;
};
