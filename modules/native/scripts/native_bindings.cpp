/*
 * Keeps a pointer for each pair of library and engine object, and calls the library's functions to
 * make it, free it and tell it of reference counts. An index from register_binding_functions picks
 * the place in two lists: the function table here and the ObjectData that the object holds under
 * language_index, which must be set first. Both lists grow by linked blocks, so readers need only
 * atomics, while _lock covers registration, the set of live data and the type tags. A function set
 * counts only while is_used is true.
 */
#include "modules/native/scripts/native_bindings.h"

#include "core/object/object.h"
#include "modules/native/adapters.h"
#include "modules/native/native_module.h"
#include "modules/native/native_object.h"

template <typename T>
NativeBindings::Slots<T>::~Slots() {
	// The next block's destructor deletes the one after it, so the whole chain goes with its first
	// block.
	memdelete(_more.load());
}

template <typename T>
T *NativeBindings::Slots<T>::find(int p_idx) {
	Slots *slots = this;
	// Each hop takes one block off the index: 9 goes to 5, then to 1, which is the second slot of
	// the third block.
	while (slots && p_idx >= COUNT) {
		slots = slots->_more.load(std::memory_order_acquire);
		p_idx -= COUNT;
	}
	return slots ? &slots->_slots[p_idx] : nullptr;
}

template <typename T>
T &NativeBindings::Slots<T>::get(int p_idx) {
	// The index must not be negative: it would pass the loop and reach in front of the first
	// block.
	Slots *slots = this;
	while (p_idx >= COUNT) {
		Slots *more = slots->_more.load(std::memory_order_acquire);
		if (!more) {
			Slots *added = memnew(Slots);
			// Two threads may both find the end of the chain. Only one can hang its block there;
			// for the other the failed exchange puts the winner's block into more, and its own is
			// deleted unused.
			if (slots->_more.compare_exchange_strong(more, added, std::memory_order_acq_rel)) {
				more = added;
			} else {
				memdelete(added);
			}
		}
		slots = more;
		p_idx -= COUNT;
	}
	return slots->_slots[p_idx];
}

NativeBindings::~NativeBindings() {
	// Objects that outlive the languages don't come back for their data.
	for (ObjectData *data : live_binding_data) {
		// Only the memory goes. The libraries' free functions aren't called for the bindings still
		// in it.
		memdelete(data);
	}
}

bool NativeBindings::_check_index(const char *p_function, int p_idx) const {
	// count never shrinks, so a slot that was unregistered passes here. Callers have to look at
	// is_used as well.
	if (likely(p_idx >= 0 && p_idx < count.load(std::memory_order_acquire))) {
		return true;
	}
	const String function = String(get_native_names(twin).script_class) + "Language::" + p_function;
	err_print_index_error(function.utf8().get_data(), __FILE__, __LINE__, p_idx, count, "p_idx", "binding_functions.size()");
	return false;
}

int NativeBindings::register_binding_functions(const quenra_instance_binding_functions &p_functions) {
	const MutexLock lock(_lock);
	int idx = 0;
	// With slots 0 and 2 in use and count 3 this stops at 1, and count stays 3. With all three in
	// use it stops at 3, get() makes the slot if needed and count becomes 4.
	while (idx < count && binding_functions.get(idx).is_used) {
		++idx;
	}
	Functions &functions = binding_functions.get(idx);
	functions.set = p_functions;
	// The address of one of the library's functions tells which open file it came from;
	// forget_functions compares the handle later.
	const void *const function = reinterpret_cast<const void *>(p_functions.alloc_instance_binding_data);
	const std::shared_ptr<OpenNativeLibrary> library = OpenNativeLibrary::find_owner(&function, 1);
	functions.library_handle = library ? library->handle : nullptr;
	// Goes after the set and the handle: a thread that reads true with acquire order also sees the
	// functions.
	functions.is_used.store(true, std::memory_order_release);
	count.store(MAX(int(count), idx + 1), std::memory_order_release);
	return idx;
}

LocalVector<void *> NativeBindings::_take_bindings(int p_idx) {
	LocalVector<void *> bindings;
	for (ObjectData *data : live_binding_data) {
		std::atomic<void *> *binding = data->find(p_idx);
		// The exchange leaves null behind, so a binding can be taken once only. An object whose
		// list never grew this far has no slot and is passed over.
		if (void *value = binding ? binding->exchange(nullptr) : nullptr) {
			bindings.push_back(value);
		}
	}
	return bindings;
}

void NativeBindings::forget_functions(const void *p_library_handle) {
	const MutexLock lock(_lock);
	for (int i = 0; i < count; ++i) {
		Functions &functions = binding_functions.get(i);
		// The handle is compared first, so sets of other files keep their flag. The bindings taken
		// are dropped, not freed, as that would call into the file.
		if (functions.library_handle == p_library_handle && functions.is_used.exchange(false)) {
			_take_bindings(i);
		}
	}
}

void NativeBindings::unregister_binding_functions(int p_idx) {
	if (!_check_index("unregister_binding_functions", p_idx)) {
		return;
	}
	quenra_instance_binding_functions functions;
	LocalVector<void *> bindings;
	{
		const MutexLock lock(_lock);
		Functions &slot = binding_functions.get(p_idx);
		// Of two calls for the same index only the first goes on, so free_func runs once for a
		// registration.
		if (!slot.is_used.exchange(false)) {
			return;
		}
		// A copy, because the slot can be registered anew as soon as the lock is gone, while the
		// old functions are still being called below.
		functions = slot.set;
		bindings = _take_bindings(p_idx);
	}
	if (functions.free_instance_binding_data) {
		for (void *binding : bindings) {
			functions.free_instance_binding_data(functions.data, binding);
		}
	}
	// Comes last: the calls above still pass functions.data, which this function may free.
	if (functions.free_func) {
		functions.free_func(functions.data);
	}
}

NativeBindings::ObjectData *NativeBindings::_get_data(Object *p_object) const {
	return static_cast<ObjectData *>(p_object->get_script_instance_binding(language_index));
}

void *NativeBindings::get_instance_binding_data(int p_idx, Object *p_object) {
	if (!_check_index("get_instance_binding_data", p_idx)) {
		return nullptr;
	}
	// Can't be null: count passed the index only after get() had made its slot.
	const Functions &functions = *binding_functions.find(p_idx);
	if (!functions.is_used.load(std::memory_order_acquire)) {
		const char *language = twin == NativeTwin::ZBNATIVE ? "nativescript" : get_native_names(twin).script_class;
		report_native(String(get_native_names(twin).script_class) + "Language::get_instance_binding_data",
				"Condition \"!binding_functions[p_idx].first\" is true. Returned: nullptr",
				vformat("Tried to get binding data for a %s binding that does not exist.", language));
		return nullptr;
	}
	ObjectData *const data = p_object ? _get_data(p_object) : nullptr;
	if (!data) {
		return nullptr;
	}
	std::atomic<void *> &binding = data->get(p_idx);
	void *value = binding.load(std::memory_order_acquire);
	// Without a function to make one, value is null here, and so is the result.
	if (value || !functions.set.alloc_instance_binding_data) {
		return value;
	}
	const quenra_instance_binding_functions &set = functions.set;
	void *const made =
			set.alloc_instance_binding_data(set.data, get_global_type_tag(p_idx, p_object->get_class_name()), as_block(p_object));
	// If the library made null, this swaps null for null and succeeds, so the next call asks the
	// library again. If it fails, value receives the binding that is already there.
	if (binding.compare_exchange_strong(value, made, std::memory_order_acq_rel)) {
		return made;
	}
	// Another thread was faster, or the function itself asked for the same.
	if (made && made != value && set.free_instance_binding_data) {
		set.free_instance_binding_data(set.data, made);
	}
	return value;
}

void NativeBindings::set_global_type_tag(int p_idx, const StringName &p_class_name, const void *p_type_tag) {
	const MutexLock lock(_lock);
	global_type_tags[p_idx][p_class_name] = p_type_tag;
}

const void *NativeBindings::get_global_type_tag(int p_idx, const StringName &p_class_name) {
	const MutexLock lock(_lock);
	const HashMap<StringName, const void *> *tags = global_type_tags.getptr(p_idx);
	// getptr adds nothing for an unknown index or class, so asking leaves the maps as they were.
	const void *const *tag = tags ? tags->getptr(p_class_name) : nullptr;
	return tag ? *tag : nullptr;
}

void *NativeBindings::alloc_object_data() {
	ObjectData *data = memnew(ObjectData);
	const MutexLock lock(_lock);
	// From here on _take_bindings finds the data when a library unregisters.
	live_binding_data.insert(data);
	return data;
}

void NativeBindings::free_object_data(void *p_data) {
	ObjectData *data = static_cast<ObjectData *>(p_data);
	if (!data) {
		return;
	}
	{
		const MutexLock lock(_lock);
		// Leaves the set before it is deleted, or a later _take_bindings would walk over freed
		// memory.
		live_binding_data.erase(data);
	}
	std::atomic<void *> *binding;
	// Goes to the end of the last block, not to count. Slots that were never filled hold null and
	// are skipped.
	for (int i = 0; (binding = data->find(i)); ++i) {
		void *const value = binding->load(std::memory_order_acquire);
		const Functions *functions = value ? binding_functions.find(i) : nullptr;
		if (functions && functions->is_used && functions->set.free_instance_binding_data) {
			functions->set.free_instance_binding_data(functions->set.data, value);
		}
	}
	memdelete(data);
}

void NativeBindings::refcount_incremented(Object *p_object) {
	ObjectData *const data = _get_data(p_object);
	std::atomic<void *> *binding;
	// An object without data ends the loop at once, before data is used.
	for (int i = 0; data && (binding = data->find(i)); ++i) {
		void *const value = binding->load(std::memory_order_acquire);
		const Functions *functions = value ? binding_functions.find(i) : nullptr;
		if (functions && functions->is_used && functions->set.refcount_incremented_instance_binding) {
			functions->set.refcount_incremented_instance_binding(value, as_block(p_object));
		}
	}
}

bool NativeBindings::refcount_decremented(Object *p_object) {
	ObjectData *const data = _get_data(p_object);
	std::atomic<void *> *binding;
	for (int i = 0; data && (binding = data->find(i)); ++i) {
		void *const value = binding->load(std::memory_order_acquire);
		const Functions *functions = value ? binding_functions.find(i) : nullptr;
		if (functions && functions->is_used && functions->set.refcount_decremented_instance_binding &&
				!functions->set.refcount_decremented_instance_binding(value, as_block(p_object))) {
			// The first function to answer false decides, and bindings with higher indices aren't
			// asked. Bindings without such a function count as agreeing.
			return false;
		}
	}
	return true;
}
