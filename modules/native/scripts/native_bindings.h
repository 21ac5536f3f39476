// What libraries attach to the engine's objects: a language binding keeps its wrapper of an object there. A library registers its
// functions and gets an index; from then on it can ask for the binding of any object, which its functions make, and free when the
// object dies.
//
// Any thread may use it. No lock is held while a library's code runs.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/set.h"
#include "core/text/string_name.h"
#include "modules/native/interface.h"

#include <atomic>

class Object;

class NativeBindings {
	// A list that grows without moving.
	template <typename T>
	class Slots {
		static constexpr int COUNT = 4;

		T _slots[COUNT] = {};
		std::atomic<Slots *> _more = nullptr;

	public:
		Slots() = default;
		~Slots();
		Slots(const Slots &) = delete;
		Slots &operator=(const Slots &) = delete;

		// Null beyond the end.
		T *find(int p_idx);
		// Makes it when it isn't there.
		T &get(int p_idx);
	};

	struct Functions {
		std::atomic<bool> is_used = false;
		quenra_instance_binding_functions set = {};
		// Of the file whose code registered them.
		const void *library_handle = nullptr;
	};

	// An object's bindings by their indices.
	using ObjectData = Slots<std::atomic<void *>>;

	const NativeTwin twin;
	// Guards changes of all that follows.
	Mutex _lock;
	Slots<Functions> binding_functions;
	std::atomic<int> count = 0;
	Set<ObjectData *> live_binding_data;
	HashMap<int, HashMap<StringName, const void *>> global_type_tags;

	bool _check_index(const char *p_function, int p_idx) const;
	ObjectData *_get_data(Object *p_object) const;
	// Takes the bindings with this index from all objects, under the lock.
	LocalVector<void *> _take_bindings(int p_idx);

public:
	// The place of the language among the engine's, which is the object's place for its data.
	int language_index = -1;

	explicit NativeBindings(NativeTwin p_twin) : twin(p_twin) {}
	~NativeBindings();

	// Returns the index: the first that is free.
	int register_binding_functions(const quenra_instance_binding_functions &p_functions);
	// Frees the bindings of all objects.
	void unregister_binding_functions(int p_idx);
	// A file is about to close, and may have left some: nobody calls it any more.
	void forget_functions(const void *p_library_handle);
	// Null when there is none, and can't be.
	void *get_instance_binding_data(int p_idx, Object *p_object);

	// A library's own mark of an engine class, which its function for new bindings gets.
	void set_global_type_tag(int p_idx, const StringName &p_class_name, const void *p_type_tag);
	const void *get_global_type_tag(int p_idx, const StringName &p_class_name);

	// For objects.
	void *alloc_object_data();
	void free_object_data(void *p_data);
	void refcount_incremented(Object *p_object);
	bool refcount_decremented(Object *p_object);
};
