// Threads and what keeps them apart, for scripts: "Thread", "Mutex" and "Semaphore".
#pragma once

#include "core/base/mutex.h"
#include "core/base/semaphore.h"
#include "core/base/thread.h"
#include "core/object/reference.h"

#include <atomic>

// Runs one method of an object with one argument. The run holds references to this and, if it can, to the object; an object that
// isn't counted must outlive it.
class _Thread : public Reference {
	OBJECT_CLASS(_Thread, Reference);

public:
	enum Priority : int {
		PRIORITY_LOW,
		PRIORITY_NORMAL,
		PRIORITY_HIGH,
		PRIORITY_MAX,
	};

private:
	struct Run;
	// Of all objects.
	static std::atomic<int> run_count;

	// Written by the thread alone while it runs, and read after it has been waited for.
	Variant result;
	// From the start until somebody has waited for the end.
	std::atomic<bool> active = false;
	Thread native_thread;

	static void _start_func(void *p_run);

protected:
	static void _bind_methods();

public:
	~_Thread();

	Error start(Object *p_instance, const StringName &p_method, const Variant &p_userdata, Priority p_priority);
	String get_id() const;
	bool is_active() const { return active; }
	// What the method returned.
	Variant wait_to_finish();
	// Of all that the project has started.
	static bool is_any_running() { return run_count != 0; }
	// Whether no thread runs any more. By the main thread.
	static bool wait_for_all(uint64_t p_msec);
};

// The thread that holds it may lock it again.
class _Mutex : public Reference {
	OBJECT_CLASS(_Mutex, Reference);

	Mutex mutex;

protected:
	static void _bind_methods();

public:
	void lock();
	Error try_lock() { return mutex.try_lock() ? OK : ERR_BUSY; }
	void unlock();
};

class _Semaphore : public Reference {
	OBJECT_CLASS(_Semaphore, Reference);

	Semaphore semaphore;

protected:
	static void _bind_methods();

public:
	Error wait();
	Error post();
};
