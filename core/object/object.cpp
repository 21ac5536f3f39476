/*
 * Implements the common base of engine objects: creation and destruction, properties, method
 * calls, metadata and the attached script. Property reads and writes and method calls try the
 * script first and then the class registry; properties go on to special names, class hooks and
 * keyed access. Script code may free the object in the middle of such a call, so guards on the
 * stack are cleared by the destructor and tested before members are used again. State that many
 * objects lack lives in `Extras`, created at first need without a lock.
 */
#include "core/object/object.h"

#include "core/base/mutex.h"
#include "core/base/spin_lock.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "core/object/shared_lists_lock.h"
#include "core/script/script.h"
#include "core/script/script_language.h"
#include "core/translation/translation.h"
#include "core/variant/argument_pointers.h"

// The head of this thread's chain of guards, linked through `outer` from the newest to the oldest.
constinit thread_local ObjectGuard *ObjectGuard::innermost = nullptr;

// Called by the destructor. Nested calls may each hold a guard on the same object, so the walk
// goes on to the end of the chain after a match. The result tells whether one of them belonged to
// a signal emission.
bool ObjectGuard::forget(const Object *p_object) {
	bool is_emitting = false;
	for (ObjectGuard *guard = innermost; guard; guard = guard->outer) {
		if (guard->_object == p_object) {
			guard->_object = nullptr;
			is_emitting |= guard->is_emission;
		}
	}
	return is_emitting;
}

// Protects the list head and the `next_unused` links.
static SpinLock watches_lock;
static ObjectWatch *unused_watches = nullptr;

ObjectWatch *ObjectWatch::take(Object *p_object, ObjectID p_instance_id) {
	ObjectWatch *watch;
	{
		// The lock covers just the list. Once unlinked, the record belongs to this thread and can
		// be filled without it.
		const MutexLock lock(watches_lock);
		if (unlikely(!unused_watches)) {
			// For as long as the program runs.
			constexpr int COUNT = 256;
			// Records go back to the list and not to the heap, so a pointer kept to one still
			// leads to readable memory after its object has died.
			ObjectWatch *created = new ObjectWatch[COUNT];
			for (int i = 0; i < COUNT; ++i) {
				// `exchange` makes the record the new head and returns the old one, which becomes
				// its successor.
				created[i].next_unused = std::exchange(unused_watches, &created[i]);
			}
		}
		watch = std::exchange(unused_watches, unused_watches->next_unused);
	}
	// The pointer is stored before the id, so a thread that reads the new id with acquire order
	// also sees the new pointer.
	watch->object.store(p_object, std::memory_order_release);
	watch->instance_id.store(p_instance_id, std::memory_order_release);
	return watch;
}

// The fields are cleared before the record is listed, because another thread may take it as soon
// as the lock is released.
void ObjectWatch::give_back() {
	object.store(nullptr, std::memory_order_relaxed);
	// Before another object can be there.
	instance_id.store(0, std::memory_order_relaxed);
	const MutexLock lock(watches_lock);
	next_unused = std::exchange(unused_watches, this);
}

void postinitialize_handler(Object *p_object) { p_object->_postinitialize(); }
bool predelete_handler(Object *p_object) { return p_object->_predelete(); }

// Registration happens before any derived constructor has run. Work that depends on the final
// class waits for `_postinitialize`.
Object::Object() { ObjectDB::add_instance(this); }

Object::~Object() {
	// Detached before the script and the connections are torn down, so code that runs meanwhile no
	// longer finds the dying object through its old record.
	if (ObjectWatch *record = _watch.exchange(nullptr)) {
		record->give_back();
	}
	if (script_instance) {
		// The pointer is cleared before the release, so whatever the release runs finds no script
		// instance, and `to_string` below doesn't ask a released one.
		std::exchange(script_instance, nullptr)->release();
	}
	// `forget` does more than answer: it clears the guards, so callers further up the stack learn
	// that the object is gone. The error is printed just for an emission.
	if (is_guarded.load(std::memory_order_relaxed) && ObjectGuard::forget(this)) {
		PRINT_ERROR("Object " + to_string() +
				" was freed or unreferenced while a signal is being emitted from it. Try connecting to the signal using "
				"'CONNECT_DEFERRED' flag, or use queue_free() to free the object (if this object is a Node) to avoid this error and "
				"potential crashes.");
	}
	if (extras.load(std::memory_order_relaxed)) {
		_disconnect_all();
	}
	ObjectDB::remove_instance(this);
	if (ObjectWatch *record = _watch.exchange(nullptr)) {
		// Somebody has made a value of the object while it was dying.
		record->give_back();
	}
	// The message above still prints the id, so it can't be cleared earlier.
	instance_id = 0;
	// Extras go last, since disconnecting and the freeing of bindings still use them.
	if (const Extras *made = extras.load(std::memory_order_relaxed)) {
		for (int i = 0; i < MAX_SCRIPT_INSTANCE_BINDINGS; ++i) {
			void *binding = made->script_instance_bindings[i];
			// Once the languages have finished, none of them is asked to free its data.
			if (binding && !ScriptServer::are_languages_finished()) {
				ScriptServer::get_language(i)->free_instance_binding_data(binding);
			}
		}
		memdelete(extras.exchange(nullptr));
	}
}

// Threads may race to create the extras. The loser's exchange fails and puts the winner's pointer
// into `made`; it then deletes its own copy, so all get the same one. Being const, it also serves
// getters.
Object::Extras &Object::_make_extras() const {
	Extras *made = nullptr, *created = memnew(Extras);
	if (extras.compare_exchange_strong(made, created, std::memory_order_acq_rel)) {
		return *created;
	}
	memdelete(created);
	return *made;
}

// The class is initialized before the notification goes out, so handlers already find it set up.
void Object::_postinitialize() {
	class_name_ptr = get_class_name_ref();
	initialize_class_virtual();
	notification(NOTIFICATION_POSTINITIALIZE);
}

// Creates the record at first use. If another thread was faster, the failed exchange loads that
// thread's record and the one taken here goes back to the list.
ObjectWatch *Object::watch() {
	ObjectWatch *record = _watch.load(std::memory_order_acquire);
	if (!record) {
		ObjectWatch *taken = ObjectWatch::take(this, instance_id);
		if (_watch.compare_exchange_strong(record, taken, std::memory_order_acq_rel)) {
			return taken;
		}
		taken->give_back();
	}
	return record;
}

String Object::to_string() {
	if (script_instance) {
		bool is_valid = false;
		const String text = script_instance->to_string(&is_valid);
		if (is_valid) {
			return text;
		}
	}
	// Used without a script, or when the script gives no valid text. Class Node with id 1207
	// prints as "[Node:1207]".
	return "[" + get_class() + ":" + uitos(instance_id) + "]";
}

// Looks at the newest guard of this thread, so the caller must hold one for this object and have
// no newer one alive.
bool Object::_is_notified_gone() { return !*ObjectGuard::innermost; }

// The class is notified first, then the script. A handler of the class may free the object, so the
// guard is tested before `script_instance` is read.
void Object::notification(int p_what, bool p_reversed) {
	const ObjectGuard guard(this);
	notification_by_class(p_what, p_reversed);
	if (guard && script_instance) {
		script_instance->notification(p_what);
	}
}

// Properties.

static void set_valid(bool *r_valid, bool p_valid) {
	if (r_valid) {
		*r_valid = p_valid;
	}
}

// Tries the script, the class registry, the two special names, the class hook and at last keyed
// access; the first to accept the value ends the search.
void Object::set(const StringName &p_name, const Variant &p_value, bool *r_valid) {
	if (script_instance) {
		const ObjectGuard guard(this);
		// If the script has freed the object, going on would touch freed memory, so that counts as
		// handled as well.
		if (script_instance->set(p_name, p_value) || !guard) {
			set_valid(r_valid, true);
			return;
		}
	}
	if (ClassDB::set_property(this, p_name, p_value, r_valid)) {
		return;
	}
	const CoreNames *names = CoreNames::get_singleton();
	bool is_valid = true;
	if (p_name == names->script) {
		set_script(p_value);
	} else if (p_name == names->meta) {
		// Stores a copy, so later changes to the caller's dictionary don't reach the object.
		// Reading it through `get` shares it instead.
		_use_extras().metadata = p_value.duplicate();
	} else if (!set_by_class(p_name, p_value)) {
		set_keyed(p_name, p_value, &is_valid);
	}
	set_valid(r_valid, is_valid);
}

Variant Object::get(const StringName &p_name, bool *r_valid) const {
	Variant value;
	bool is_valid = true;
	if (script_instance) {
		// The guard takes a pointer to a mutable object, hence the cast; a script getter can free
		// the object just as a setter can.
		const ObjectGuard guard(const_cast<Object *>(this));
		if (script_instance->get(p_name, value) || !guard) {
			set_valid(r_valid, true);
			return value;
		}
	}
	if (ClassDB::get_property(const_cast<Object *>(this), p_name, value)) {
		set_valid(r_valid, true);
		return value;
	}
	const CoreNames *names = CoreNames::get_singleton();
	if (p_name == names->script) {
		value = get_script();
	} else if (p_name == names->meta) {
		// Whoever changes it changes the object's.
		value = _use_extras().metadata;
	} else if (!get_by_class(p_name, value)) {
		value = get_keyed(p_name, &is_valid);
	}
	set_valid(r_valid, is_valid);
	// A failed lookup may have left something in `value`; the caller gets nil instead.
	return is_valid ? value : Variant();
}

Variant Object::get_keyed(const Variant &p_key, bool *r_valid) const {
	set_valid(r_valid, false);
	return Variant();
}

// The last resort of `set`: a name that gets this far is unknown, and the value is dropped.
void Object::set_keyed(const Variant &p_key, const Variant &p_value, bool *r_valid) { set_valid(r_valid, false); }

// Values such as vectors are copies, so changing a part means writing each level back. For
// transform, origin, x: level 0 is the transform and level 1 its origin; x is set in level 1,
// level 1 goes into level 0, and level 0 is set on the object.
void Object::set_indexed(const Vector<StringName> &p_names, const Variant &p_value, bool *r_valid) {
	bool is_valid = false;
	// A single name is a plain `set`; an empty list is invalid.
	if (p_names.size() < 2) {
		if (!p_names.empty()) {
			set(p_names[0], p_value, &is_valid);
		}
		set_valid(r_valid, is_valid);
		return;
	}
	// The value at each level above the one to change; then each goes back into the one above it.
	Vector<Variant> values;
	// One fewer than the names: the value at the last name is about to be replaced, so it isn't
	// read.
	values.resize(p_names.size() - 1);
	Variant *levels = values.ptrw();
	const int last = values.size();
	levels[0] = get(p_names[0], &is_valid);
	for (int i = 1; i < last && is_valid; ++i) {
		levels[i] = levels[i - 1].get_named(p_names[i], &is_valid);
	}
	for (int i = last; i > 0 && is_valid; --i) {
		levels[i - 1].set_named(p_names[i], i == last ? p_value : levels[i], &is_valid);
	}
	// If any level failed, this final `set` is skipped.
	if (is_valid) {
		set(p_names[0], levels[0], &is_valid);
	}
	set_valid(r_valid, is_valid);
}

// Each name is looked up in the value found before it, and the first failure ends the walk. An
// empty list gives nil and invalid.
Variant Object::get_indexed(const Vector<StringName> &p_names, bool *r_valid) const {
	bool is_valid = false;
	Variant value;
	if (!p_names.empty()) {
		value = get(p_names[0], &is_valid);
	}
	for (int i = 1; i < p_names.size() && is_valid; ++i) {
		value = value.get_named(p_names[i], &is_valid);
	}
	set_valid(r_valid, is_valid);
	return value;
}

void Object::_list_class_properties(const ClassMarker &p_class, List<PropertyInfo> *p_list) const {
	p_list->push_back(PropertyInfo(Variant::NIL, p_class.name, PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_CATEGORY));
	ClassDB::get_property_list(p_class.name, p_list, true, this);
}

// Script variables come last, or first when reversed.
void Object::get_property_list(List<PropertyInfo> *p_list, bool p_reversed) const {
	const auto list_script = [&] {
		if (script_instance) {
			p_list->push_back(PropertyInfo(Variant::NIL, "Script Variables", PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_CATEGORY));
			script_instance->get_property_list(p_list);
		}
	};
	if (p_reversed) {
		// Listing runs the script instance, which may free the object. In the other order it comes
		// last and no member is used after it.
		const ObjectGuard guard(const_cast<Object *>(this));
		list_script();
		if (!guard) {
			return;
		}
	}
	get_property_listv(p_list, p_reversed);
	if (!is_class("Script")) {
		p_list->push_back(PropertyInfo(Variant::OBJECT, "script", PROPERTY_HINT_RESOURCE_TYPE, "Script"));
	}
	// Reads the pointer without creating extras, so listing an object that has no metadata
	// allocates nothing.
	const Extras *made = extras.load(std::memory_order_acquire);
	if (made && !made->metadata.empty()) {
		p_list->push_back(PropertyInfo(
				Variant::DICTIONARY, "__meta__", PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL));
	}
	if (!p_reversed) {
		list_script();
	}
}

// Unlike `get`, this asks the class before the script, so a class property's type wins over a
// script variable of the same name.
Variant::Type Object::get_declared_property_type(const StringName &p_name, bool *r_valid) const {
	bool is_valid = false;
	Variant::Type type = ClassDB::get_property_type(get_class_name(), p_name, &is_valid);
	if (!is_valid && script_instance) {
		type = script_instance->get_property_type(p_name, &is_valid);
	}
	set_valid(r_valid, is_valid);
	return is_valid ? type : Variant::NIL;
}

Array Object::convert_property_list(const List<PropertyInfo> *p_list) {
	Array list;
	for (const PropertyInfo &property : *p_list) {
		list.push_back(Dictionary(property));
	}
	return list;
}

// Methods.

const char *Object::_get_free_refusal() const {
	// A null result means that the object may be freed; otherwise the text goes into the caller's
	// error.
	if (is_reference) {
		return "Can't 'free' a reference.";
	}
	if (is_engine_owned) {
		return "The object belongs to the engine and can't be freed.";
	}
	// Another thread would leave it to the main one.
	const bool is_locked = (main_thread_calls && Thread::is_main_thread()) || other_thread_calls;
	// A call running on the main thread blocks a free made on that thread, while one running on
	// another thread blocks it everywhere.
	return is_locked ? "Object is locked and can't be freed." : nullptr;
}

Variant Object::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	r_error.error = Variant::CallError::CALL_OK;
	// Handled ahead of the `CallLock`, which would otherwise still be held on the object while it
	// is deleted.
	if (p_method == CoreNames::get_singleton()->free) {
		if (p_argcount != 0) {
			r_error = { Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS, 0 };
			return Variant();
		}
		if (const char *refusal = _get_free_refusal()) {
			r_error = { Variant::CallError::CALL_ERROR_INVALID_METHOD, 0 };
			FAIL_NOW_V(Variant(), refusal);
		}
		// The object is gone after this, so the return uses none of its members.
		memdelete(this);
		return Variant();
	}

	const CallLock lock(this);
	if (script_instance) {
		Variant result = script_instance->call(p_method, p_args, p_argcount, r_error);
		// Success and argument errors mean that the script has the method, so its answer is final.
		// After other errors, such as an unknown method, the class gets its turn and `r_error` is
		// written anew.
		switch (r_error.error) {
			case Variant::CallError::CALL_OK:
			case Variant::CallError::CALL_ERROR_INVALID_ARGUMENT:
			case Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS:
			case Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS: return result;
			default: break;
		}
	}
	if (const MethodBind *method = ClassDB::get_method(get_class_name(), p_method)) {
		return method->call(this, p_args, p_argcount, r_error);
	}
	r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
	return Variant();
}

// The multilevel calls return no error, so a failed check is printed here. A class without the
// method is passed over silently.
void Object::_call_native_level(const StringName &p_method, const Variant **p_args, int p_argcount) {
	if (const MethodBind *method = ClassDB::get_method(get_class_name(), p_method)) {
		Variant::CallError error;
		method->call(this, p_args, p_argcount, error);
		_test_call_error(p_method, error);
	}
}

void Object::call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) {
	if (p_method == CoreNames::get_singleton()->free) {
		const char *refusal = _get_free_refusal();
		FAIL_IF(refusal, refusal);
		memdelete(this);
		return;
	}
	const CallLock lock(this);
	if (script_instance) {
		script_instance->call_multilevel(p_method, p_args, p_argcount);
	}
	// The script may have freed the object; the lock then tests false and the class level is
	// skipped.
	if (lock) {
		_call_native_level(p_method, p_args, p_argcount);
	}
}

// The opposite order: the class level first, then the script's levels.
void Object::call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) {
	const CallLock lock(this);
	_call_native_level(p_method, p_args, p_argcount);
	if (lock && script_instance) {
		script_instance->call_multilevel_reversed(p_method, p_args, p_argcount);
	}
}

// Prints argument errors; other errors pass without a message. `FAIL_NOW` leaves the function, so
// the cases need no break.
void Object::_test_call_error(const StringName &p_method, const Variant::CallError &p_error) {
	const String intro = "Error calling function: " + String(p_method) + " - ";
	switch (p_error.error) {
		case Variant::CallError::CALL_ERROR_INVALID_ARGUMENT:
			FAIL_NOW(intro + "Invalid type for argument " + itos(p_error.argument) + ", expected " +
					Variant::get_type_name(p_error.expected) + ".");
		case Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS:
			FAIL_NOW(intro + "Too many arguments, expected " + itos(p_error.argument) + ".");
		case Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS:
			FAIL_NOW(intro + "Too few arguments, expected " + itos(p_error.argument) + ".");
		default: break;
	}
}

// The error stays local. A caller that must know whether the call worked uses the overload with
// `r_error`.
Variant Object::call(
		const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	Variant::CallError error;
	return call(p_method, args, count_arguments(args, 5), error);
}

void Object::call_multilevel(
		const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	const Variant *args[] = { &p1, &p2, &p3, &p4, &p5 };
	call_multilevel(p_method, args, count_arguments(args, 5));
}

void Object::call_deferred(
		const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4, const Variant &p5) {
	MessageQueue::get_singleton()->push_call(this, p_method, p1, p2, p3, p4, p5);
}

void Object::set_deferred(const StringName &p_property, const Variant &p_value) {
	// The queue gets the id instead of a pointer, so the entry itself holds nothing that dangles
	// if the object is freed first.
	MessageQueue::get_singleton()->push_set(instance_id, p_property, p_value);
}

Variant Object::callv(const StringName &p_method, const Array &p_args) {
	// The method may change the array that it is called with.
	const Array values = p_args.duplicate();
	const int count = values.size();
	// These pointers lead into `values`, which therefore has to outlive the call and stay
	// unchanged during it.
	ArgumentPointers args(count);
	for (int i = 0; i < count; ++i) {
		args[i] = &values[i];
	}
	Variant::CallError error;
	Variant result = call(p_method, args, count, error);
	FAIL_IF_V(error.error != Variant::CallError::CALL_OK, Variant(),
			"Error calling method from 'callv': " + Variant::get_call_error_text(this, p_method, args, count, error) + ".");
	return result;
}

bool Object::has_method(const StringName &p_method) const {
	// "free" counts although it is no bound method, because `call` handles it by name.
	return p_method == CoreNames::get_singleton()->free || (script_instance && script_instance->has_method(p_method)) ||
			ClassDB::get_method(get_class_name(), p_method);
}

void Object::get_method_list(List<MethodInfo> *p_list) const {
	ClassDB::get_method_list(get_class_name(), p_list);
	if (script_instance) {
		script_instance->get_method_list(p_list);
	}
}

// Metadata.

void Object::set_meta(const String &p_name, const Variant &p_value) {
	// Storing nil removes the entry, so `has_meta` is false afterwards.
	if (p_value.get_type() == Variant::NIL) {
		remove_meta(p_name);
	} else {
		_use_extras().metadata[p_name] = p_value;
	}
}

void Object::remove_meta(const String &p_name) {
	// Without extras there is nothing to erase, and none are created for it.
	if (Extras *made = extras.load(std::memory_order_acquire)) {
		made->metadata.erase(p_name);
	}
}

Variant Object::get_meta(const String &p_name) const {
	const Dictionary &metadata = _use_extras().metadata;
	// A missing name is an error and gives nil; ask `has_meta` first when it may be absent.
	FAIL_IF_V(!metadata.has(p_name), Variant());
	return *metadata.getptr(p_name);
}

bool Object::has_meta(const String &p_name) const {
	const Extras *made = extras.load(std::memory_order_acquire);
	return made && made->metadata.has(p_name);
}

PoolStringArray Object::get_meta_list() const {
	PoolStringArray names;
	if (const Extras *made = extras.load(std::memory_order_acquire)) {
		for (Dictionary::Entry entry; made->metadata.next_entry(entry);) {
			names.push_back(*entry.key);
		}
	}
	return names;
}

// The script.

RefPtr Object::get_script() const { return script.is_null() && script_instance ? RefPtr(script_instance->get_script()) : script; }

void Object::set_script(const RefPtr &p_script) {
	// Compared through `get_script`, because `script` itself is null after `set_script_instance`
	// and the instance knows the answer.
	const RefPtr old_script = get_script();
	if (old_script == p_script) {
		return;
	}
	if (script_instance) {
		// Keeps `get_script` answering with the old script while its instance is being released.
		script = old_script;
		std::exchange(script_instance, nullptr)->release();
	}
	script = p_script;
	// This reference keeps the script alive while its code runs, even if that code replaces
	// `script`.
	const Ref<Script> attached(script);
	if (attached.is_valid() && attached->can_instance()) {
		// Creating the instance may run script code that frees the object; the lock then tests
		// false and no member may be touched.
		const CallLock lock(this);
		ScriptInstance *instance = attached->instance_create(this);
		if (!lock) {
			return;
		}
		// Some languages have attached it already. What it has run may have chosen another script.
		if (instance && instance != script_instance) {
			// Attached only if no other instance has arrived meanwhile and the script is still the
			// one that this call began with. Otherwise the new instance is superseded and
			// released.
			if (!script_instance && script == attached) {
				script_instance = instance;
				++ScriptInstance::attached_count;
				_hear_count(instance->hears_reference_count());
			} else {
				instance->release();
			}
		}
	}
	// Also sent when the script was cleared or can't be instanced.
	emit_signal(CoreNames::get_singleton()->script_changed);
}

// The object takes over the instance and releases it when it is replaced or the object dies.
// Passing the current one again does nothing.
void Object::set_script_instance(ScriptInstance *p_instance) {
	if (script_instance == p_instance) {
		return;
	}
	if (script_instance) {
		script_instance->release();
	}
	script_instance = p_instance;
	++ScriptInstance::attached_count;
	// Cleared so that `get_script` asks the new instance instead of returning the previous script.
	script = RefPtr();
	_hear_count(p_instance && p_instance->hears_reference_count());
}

void *Object::get_script_instance_binding(int p_script_language_index) {
	FAIL_INDEX_V(p_script_language_index, MAX_SCRIPT_INSTANCE_BINDINGS, nullptr);
	std::atomic<void *> &binding = _use_extras().script_instance_bindings[p_script_language_index];
	// Made at the first request and kept for later ones. Once the languages have finished, a
	// missing binding stays null.
	if (!binding && !ScriptServer::are_languages_finished()) {
		// Two threads may ask at once; the language gives both the same data.
		binding = ScriptServer::get_language(p_script_language_index)->alloc_instance_binding_data(this);
		_hear_count(binding);
	}
	return binding;
}

void Object::add_change_receptor(Object *p_receptor) {
	// `remove_change_receptor` takes the same lock, so the two can't alter the receptors at once.
	const SharedListsLock lock;
	_use_extras().change_receptors.insert(p_receptor);
}

void Object::remove_change_receptor(Object *p_receptor) {
	const SharedListsLock lock;
	_use_extras().change_receptors.erase(p_receptor);
}

// With translation turned off, or no server present, the message comes back unchanged.
StringName Object::tr(const StringName &p_message) const {
	const TranslationServer *translations = message_translation ? TranslationServer::get_singleton() : nullptr;
	return translations ? translations->translate(p_message) : p_message;
}

// Goes through the full property list, so script variables with the flag are collected too. Empty
// texts are left out.
void Object::collect_translatable_strings(List<String> *p_strings) const {
	List<PropertyInfo> properties;
	get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (property.usage & PROPERTY_USAGE_INTERNATIONALIZED) {
			const String text = get(property.name);
			if (!text.empty()) {
				p_strings->push_back(text);
			}
		}
	}
}

// What scripts see.

Variant Object::_call_bind(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	// The first argument is the method's name and the rest are shifted down: three arguments
	// starting with "move" call `move` with two.
	return _take_name(p_args, p_argcount, r_error) ? call(*p_args[0], p_args + 1, p_argcount - 1, r_error) : Variant();
}

Variant Object::_call_deferred_bind(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	if (_take_name(p_args, p_argcount, r_error)) {
		// Runs later, so the script gets nil here and can't see the method's result.
		MessageQueue::get_singleton()->push_call(instance_id, *p_args[0], p_args + 1, p_argcount - 1, true);
	}
	return Variant();
}

// On false `r_error` is filled, and the caller neither calls nor queues anything.
bool Object::_take_name(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	if (p_argcount < 1) {
		r_error = { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, 0 };
		return false;
	}
	if (p_args[0]->get_type() != Variant::STRING) {
		r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::STRING };
		return false;
	}
	r_error.error = Variant::CallError::CALL_OK;
	return true;
}

// The wrappers for scripts leave out `r_valid`, so a failed write returns no sign and a failed
// read looks like nil.
void Object::_set_bind(const String &p_property, const Variant &p_value) { set(p_property, p_value); }
Variant Object::_get_bind(const String &p_property) const { return get(p_property); }

void Object::_set_indexed_bind(const NodePath &p_property, const Variant &p_value) {
	set_indexed(p_property.get_as_property_path().get_subnames(), p_value);
}

Variant Object::_get_indexed_bind(const NodePath &p_property) const {
	return get_indexed(p_property.get_as_property_path().get_subnames());
}

Array Object::_get_property_list_bind() const {
	List<PropertyInfo> properties;
	get_property_list(&properties);
	return convert_property_list(&properties);
}

Array Object::_get_method_list_bind() const {
	List<MethodInfo> methods;
	get_method_list(&methods);
	Array list;
	for (const MethodInfo &method : methods) {
		list.push_back(Dictionary(method));
	}
	return list;
}

// The acquire load makes repeated calls cheap and shows a finished registration to other threads.
// The null stands where a parent class would go: `Object` is the root.
void Object::initialize_class() {
	if (!_class_marker.initialized.load(std::memory_order_acquire)) {
		_register_class_once(_class_marker, nullptr, &Object::_bind_methods);
	}
}

// The names in braces are the method's and then its parameters'. Values behind the method pointer
// are defaults for the last parameters.
void Object::_bind_methods() {
	ClassDB::bind_method({ "get_class" }, &Object::get_class);
	ClassDB::bind_method({ "is_class", "class" }, &Object::is_class);
	ClassDB::bind_method({ "set", "property", "value" }, &Object::_set_bind);
	ClassDB::bind_method({ "get", "property" }, &Object::_get_bind);
	ClassDB::bind_method({ "set_indexed", "property", "value" }, &Object::_set_indexed_bind);
	ClassDB::bind_method({ "get_indexed", "property" }, &Object::_get_indexed_bind);
	ClassDB::bind_method({ "get_property_list" }, &Object::_get_property_list_bind);
	ClassDB::bind_method({ "get_method_list" }, &Object::_get_method_list_bind);
	ClassDB::bind_method({ "notification", "what", "reversed" }, &Object::notification, false);
	ClassDB::bind_method({ "to_string" }, &Object::to_string);
	ClassDB::bind_method({ "get_instance_id" }, &Object::get_instance_id);
	ClassDB::bind_method({ "set_script", "script" }, &Object::set_script);
	ClassDB::bind_method({ "get_script" }, &Object::get_script);
	ClassDB::bind_method({ "set_meta", "name", "value" }, &Object::set_meta);
	ClassDB::bind_method({ "remove_meta", "name" }, &Object::remove_meta);
	ClassDB::bind_method({ "get_meta", "name" }, &Object::get_meta);
	ClassDB::bind_method({ "has_meta", "name" }, &Object::has_meta);
	ClassDB::bind_method({ "get_meta_list" }, &Object::get_meta_list);
	ClassDB::bind_method({ "add_user_signal", "signal", "arguments" }, &Object::_add_user_signal, Array());
	ClassDB::bind_method({ "has_user_signal", "signal" }, &Object::has_user_signal);
	// Variadic methods declare just their leading string; what follows it is passed to the method
	// unchecked.
	const auto bind_vararg = [](const char *p_name, const char *p_argument, auto p_method) {
		ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, p_name, p_method, MethodInfo(p_name, PropertyInfo(Variant::STRING, p_argument)));
	};
	bind_vararg("emit_signal", "signal", &Object::_emit_signal);
	bind_vararg("call", "method", &Object::_call_bind);
	bind_vararg("call_deferred", "method", &Object::_call_deferred_bind);
	ClassDB::bind_method({ "set_deferred", "property", "value" }, &Object::set_deferred);
	ClassDB::bind_method({ "callv", "method", "arg_array" }, &Object::callv);
	ClassDB::bind_method({ "has_method", "method" }, &Object::has_method);
	ClassDB::bind_method({ "has_signal", "signal" }, &Object::has_signal);
	ClassDB::bind_method({ "get_signal_list" }, &Object::_get_signal_list);
	ClassDB::bind_method({ "get_signal_connection_list", "signal" }, &Object::_get_signal_connection_list);
	ClassDB::bind_method({ "get_incoming_connections" }, &Object::_get_incoming_connections);
	// The two defaults cover "binds" and "flags", so of the five parameters a script has to give
	// three.
	ClassDB::bind_method({ "connect", "signal", "target", "method", "binds", "flags" }, &Object::connect, Array(), 0);
	ClassDB::bind_method({ "disconnect", "signal", "target", "method" }, &Object::disconnect);
	ClassDB::bind_method({ "is_connected", "signal", "target", "method" }, &Object::is_connected);
	ClassDB::bind_method({ "set_block_signals", "enable" }, &Object::set_block_signals);
	ClassDB::bind_method({ "is_blocking_signals" }, &Object::is_blocking_signals);
	ClassDB::bind_method({ "property_list_changed_notify" }, &Object::property_list_changed_notify);
	ClassDB::bind_method({ "change_notify", "property_name" }, &Object::change_notify);
	ClassDB::bind_method({ "set_message_translation", "enable" }, &Object::set_message_translation);
	ClassDB::bind_method({ "can_translate_messages" }, &Object::can_translate_messages);
	ClassDB::bind_method({ "tr", "message" }, &Object::tr);
	ClassDB::bind_method({ "is_queued_for_deletion" }, &Object::is_queued_for_deletion);

	// Registered as a description, so that it shows up among the methods; `call` runs it by name
	// before any lookup.
	ClassDB::add_virtual_method("Object", MethodInfo("free"), false);
	// Emitted at the end of `set_script`.
	BIND_SIGNAL(MethodInfo("script_changed"));

	BIND_CONSTANT(NOTIFICATION_POSTINITIALIZE);
	BIND_CONSTANT(NOTIFICATION_PREDELETE);
	BIND_ENUM_CONSTANT(CONNECT_DEFERRED);
	BIND_ENUM_CONSTANT(CONNECT_PERSIST);
	BIND_ENUM_CONSTANT(CONNECT_ONESHOT);
	BIND_ENUM_CONSTANT(CONNECT_REFERENCE_COUNTED);
}
