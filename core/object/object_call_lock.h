// Marks an object as running a call: it can't be freed by name meanwhile. For the object's own sources and for
// script languages.
#pragma once

#include "core/base/thread.h"
#include "core/object/object.h"

inline void Object::begin_call() {
	if (Thread::is_main_thread()) {
		_main_thread_calls.store(_main_thread_calls.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
	} else {
		++_other_thread_calls;
	}
}

inline void Object::end_call() {
	if (Thread::is_main_thread()) {
		_main_thread_calls.store(_main_thread_calls.load(std::memory_order_relaxed) - 1, std::memory_order_relaxed);
	} else {
		--_other_thread_calls;
	}
}

class Object::CallLock {
	Object *_object;

public:
	explicit CallLock(Object *p_object) : _object(p_object) { _object->begin_call(); }
	~CallLock() { _object->end_call(); }
	CallLock(const CallLock &) = delete;
	CallLock &operator=(const CallLock &) = delete;
};
