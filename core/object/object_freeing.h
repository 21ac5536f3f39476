// How plain objects die in a project with threads. (A `Reference` dies with its last holder, on any thread.)
//
// One that another thread than the main one frees dies at once, and the main thread, which may have calls waiting for it, finds neither
// it nor what dies with it by their ids any more. Unless it uses one of them just then, or they are in its tree: then it is the one
// that frees them, between its calls. What it frees itself while another thread runs a method of it, hears of its end but stays until
// that method has returned.
#pragma once

#include "core/base/thread.h"
#include "core/containers/local_vector.h"
#include "core/object/object.h"
#include "core/object/shared_lists_lock.h"

class ObjectFreeing {
	friend class CallTarget;

	// Return the id.
	static ObjectID _begin_use(ObjectID p_id);
	static void _end_use(ObjectID p_id);

public:
	// These stand in `Object::freeing`.
	enum Mark : uint8_t {
		// Another thread is at it, and the main one doesn't find the object.
		ELSEWHERE = 1,
		// The other way round.
		ON_MAIN_THREAD = 2,
		// The object has heard of its end.
		POSTPONED = 4,
	};

	// Adds what dies with the object. False when only the main thread may free it.
	using ListDependents = bool (*)(const Object *p_object, LocalVector<Object *> &r_dependents);
	// Of nodes, which alone have any.
	static inline std::atomic<ListDependents> list_dependents = nullptr;

	// Whether the main thread has found one of these by its id and may be calling it.
	static bool is_any_in_use(const LocalVector<ObjectID> &p_ids);
	// The same for other threads and an object that the main one frees.
	static bool is_in_use_elsewhere(ObjectID p_id);
	// Leaves the object to the next `free_postponed`.
	static void postpone(ObjectID p_id);
	// By the main thread, while no call runs on its objects.
	static void free_postponed();
};

// Finds an object by its id, to call it, as `ObjectHolder` does. While this exists a plain object can't be freed by another thread, either,
// when that or this one is the main thread.
class CallTarget {
	// Before the object is looked for: whoever frees it asks for this after having hidden it.
	const ObjectID noted;
	const ObjectHolder holder;

public:
	explicit CallTarget(ObjectID p_id) :
			noted(p_id && SharedListsLock::are_threads_expected() ? ObjectFreeing::_begin_use(p_id) : 0), holder(p_id) {}
	~CallTarget() {
		if (noted) {
			ObjectFreeing::_end_use(noted);
		}
	}
	CallTarget(const CallTarget &) = delete;
	CallTarget &operator=(const CallTarget &) = delete;

	explicit operator bool() const { return bool(holder); }
	Object *get() const { return holder.get(); }
	Object *operator->() const { return holder.get(); }
};
