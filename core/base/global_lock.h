// The engine-wide lock: a recursive mutex for sections that change process-wide tables (class registration, lists of
// handlers). It exists before any other static object and outlives them.
#pragma once

void _global_lock();
void _global_unlock();

class GlobalLockGuard {
public:
	GlobalLockGuard() { _global_lock(); }
	~GlobalLockGuard() { _global_unlock(); }
	GlobalLockGuard(const GlobalLockGuard &) = delete;
	GlobalLockGuard &operator=(const GlobalLockGuard &) = delete;
};
