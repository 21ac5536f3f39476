// How code survives what it calls. A handler may free anything: the object that calls it, its parent, the scene.
//
//	const ObjectGuard guard(this);
//	emit_signal(SceneStringNames::get_singleton()->pressed);
//	if (!guard) {
//		return; // nothing of this object may be touched any more
//	}
//
// Lives on the stack and costs a few writes. It sees what its own thread deletes; an object of another thread needs an `ObjectHolder`.
#pragma once

#include "core/base/thread.h"
#include "core/object/object.h"

class ObjectGuard {
	friend class Object;

	static constinit thread_local ObjectGuard *innermost;

	Object *_object;
	ObjectGuard *const outer;
	const bool is_emission;

protected:
	ObjectGuard(Object *p_object, bool p_is_emission) : _object(p_object), outer(innermost), is_emission(p_is_emission) {
		p_object->is_guarded.store(true, std::memory_order_relaxed);
		innermost = this;
	}

	// Null once the object is gone.
	Object *get() const { return _object; }

	// Tells the guards of this thread that the object dies. Returns whether it emits a signal just now.
	static bool forget(const Object *p_object);

public:
	explicit ObjectGuard(Object *p_object) : ObjectGuard(p_object, false) {}
	~ObjectGuard() { innermost = outer; }
	ObjectGuard(const ObjectGuard &) = delete;
	ObjectGuard &operator=(const ObjectGuard &) = delete;

	explicit operator bool() const { return _object != nullptr; }
};

inline void Object::begin_call() {
	if (Thread::is_main_thread()) {
		main_thread_calls.store(main_thread_calls.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
	} else {
		++other_thread_calls;
	}
}

inline void Object::end_call() {
	if (Thread::is_main_thread()) {
		main_thread_calls.store(main_thread_calls.load(std::memory_order_relaxed) - 1, std::memory_order_relaxed);
	} else {
		--other_thread_calls;
	}
}

// A guard that also marks the object as running a call: it can't be freed by name meanwhile. For the object's own sources and for script
// languages.
class Object::CallLock : public ObjectGuard {
public:
	explicit CallLock(Object *p_object, bool p_is_emission = false) : ObjectGuard(p_object, p_is_emission) { p_object->begin_call(); }
	~CallLock() {
		if (Object *object = get()) {
			object->end_call();
		}
	}
};
