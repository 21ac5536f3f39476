/*
 * Builds the class registry, fills it and empties it at the end. `_register_class_once` brings in
 * the ancestors first, then adds the class's record, then runs its binding function. `_register`
 * runs a class's initializer, expects the record to be there afterwards, and adds the creation
 * function to it. Binding calls look the record up by name, so the class has to be added before
 * its members, and a property's accessors have to be bound before the property. Lookups and error
 * messages stay outside the `registry_lock` sections, which cover only the change.
 */
#include "core/object/class_db.h"

#include "core/base/mutex.h"
#include "core/object/class_record.h"

HashMap<StringName, ClassDB::ClassInfo> ClassDB::classes;
HashMap<StringName, StringName> ClassDB::resource_extension_map;
HashMap<StringName, StringName> ClassDB::class_fallbacks;
// `_add_class2` copies this into each new record, so it has to be set before the classes it is
// meant for are added; changing it later leaves existing records as they are.
ClassDB::ApiKind ClassDB::current_api_kind = API_KIND_CORE;
RWLock ClassDB::registry_lock;
// Both caches hold plain pointers to binds and accessors that the records own, so they must be
// emptied together with `classes`.
ClassMemberCache<MethodBind> ClassDB::found_methods;
ClassMemberCache<const ClassDB::PropertySetGet> ClassDB::found_properties;

static BinaryMutex named_markers_mutex;
// Head of a list, linked through `next_named`, of the markers that hold an interned name.
// `cleanup` needs it to find and free those names.
static ClassMarker *named_markers = nullptr;

// Makes the marker's name on first use. Threads may race to get here, so the pointer is looked at
// again under the mutex and only one of them allocates.
const StringName &ClassMarker::_intern() {
	const MutexLock lock(named_markers_mutex);
	const StringName *interned = _interned.load();
	if (!interned) {
		interned = memnew(StringName(StaticCString::create(name)));
		next_named = std::exchange(named_markers, this);
		// Stored last and with release order, so a thread that loads the pointer with acquire
		// order also sees the finished name behind it.
		_interned.store(interned, std::memory_order_release);
	}
	return *interned;
}

void Object::_register_class_once(ClassMarker &p_class, void (*p_initialize_parent)(), void (*p_bind_methods)()) {
	// The functions called below take the global lock again on the same thread, so it has to be
	// re-entrant.
	const GlobalLockGuard global;
	// A binding function may make an object of its own class.
	if (p_class.initialized.load() || p_class.is_registering) {
		return;
	}
	// Set before any other step, so that a nested call for this class returns at once instead of
	// adding the class twice.
	p_class.is_registering = true;
	if (p_initialize_parent) {
		p_initialize_parent();
	}
	// The parent's record has to exist by now, because `_add_class2` stores a pointer to it.
	ClassDB::_add_class2(p_class.get_name(), p_class.parent ? p_class.parent->get_name() : StringName());
	if (p_bind_methods) {
		p_bind_methods();
	}
	p_class.is_registering = false;
	// The flag goes up only after the binding function has run: whoever reads true with acquire
	// order finds the members in place.
	p_class.initialized.store(true, std::memory_order_release);
}

// The first name is the method's, the rest are its arguments'. { "flash", "color", "times" } comes
// with a count of 3 and leaves two argument names; a lone method name leaves none.
void MethodDefinition::_set_names(const char *const *p_names, int p_count) {
	name = StaticCString::create(p_names[0]);
	arg_names.resize(p_count - 1);
	for (int i = 1; i < p_count; ++i) {
		arg_names.write[i - 1] = StaticCString::create(p_names[i]);
	}
}

// Registration.

void ClassDB::_add_class2(const StringName &p_class, const StringName &p_inherits) {
	const GlobalLockGuard global;
	FAIL_IF(classes.has(p_class), "Class '" + p_class + "' already exists.");
	// Null for a root class. The pointer is held across the insertion below and then kept in
	// `parent_info`, so records must not move when the map grows.
	ClassInfo *parent = classes.getptr(p_inherits);
	{
		const RWLockWrite write(registry_lock);
		ClassInfo &info = classes[p_class];
		info.name = p_class;
		info.inherits = p_inherits;
		info.parent_info = parent;
		info.api_kind = current_api_kind;
	}
	// Reported after the lock is released. The record stays, with the parent's name but no
	// `parent_info`, so walks along the ancestors end at this class.
	FAIL_IF(!parent && !p_inherits.empty(), "Class '" + p_class + "' is derived from '" + p_inherits + "', which is not registered.");
}

// Set by the first registration, which may look into the registry.
static const ClassDB::ClassInfo *(*find_record)(const StringName &p_class) = nullptr;

const ClassDB::ClassInfo *get_class_record(const StringName &p_class) { return find_record ? find_record(p_class) : nullptr; }

void ClassDB::_register(void (*p_initialize)(), ClassMarker &p_class, Object *(*p_creation_func)(), void (*p_on_registered)()) {
	const GlobalLockGuard global;
	if (!find_record) {
		// The lambda sits inside a member function because the registry is private and
		// `get_class_record` is a free function.
		find_record = [](const StringName &p_name) -> const ClassInfo * {
			const RWLockRead read(registry_lock);
			return classes.getptr(p_name);
		};
	}
	p_initialize();
	// The record can be looked up only now, since the initializer is what adds it. If the class
	// was initialized earlier, the record is already there.
	ClassInfo *info = classes.getptr(p_class.get_name());
	FAIL_NULL(info);
	{
		const RWLockWrite write(registry_lock);
		// Virtual classes pass null and keep an empty creation function, which is how `instance`
		// knows to refuse them.
		if (p_creation_func) {
			info->creation_func = p_creation_func;
		}
		// An ancestor that was added only on behalf of a derived class stays unexposed, and so out
		// of the API hash, until it is registered itself.
		info->exposed = true;
		info->class_marker = &p_class;
	}
	// Runs without `registry_lock`, so the callback may query or change the registry.
	if (p_on_registered) {
		p_on_registered();
	}
}

void ClassDB::add_class_fallback(const StringName &p_class, const StringName &p_fallback) {
	const GlobalLockGuard global;
	const RWLockWrite write(registry_lock);
	// A later call for the same class replaces the fallback. Neither name is checked here;
	// `instance` reports a fallback that isn't registered.
	class_fallbacks[p_class] = p_fallback;
}

// Binding.

MethodBind *ClassDB::bind_methodfi(
		uint32_t p_flags, MethodBind *p_bind, const MethodDefinition &p_definition, const Variant *p_defaults, int p_default_count) {
	// Owns `p_bind` from here on: it ends up in the class's method map or is deleted, in which
	// case null is returned.
	const GlobalLockGuard global;
	FAIL_NULL_V(p_bind, nullptr);
	const StringName &name = p_definition.name;
	// The class is taken from the bind itself, not from the binding function that is running.
	const StringName &instance_class = p_bind->get_instance_class_marker()->get_name();
	ClassInfo *type = classes.getptr(instance_class);

	// One message is collected from all the checks, so that the bind is freed in a single place.
	// `has_method` looks at the ancestors too, so a name that one of them has is refused; it also
	// takes `registry_lock`, which must not be held yet.
	String error;
	if (!type) {
		error = "Couldn't bind method '" + name + "' for instance '" + instance_class + "'.";
	} else if (has_method(instance_class, name)) {
		error = "Class " + instance_class + " already has a method " + name + ".";
	} else if (p_definition.arg_names.size() > p_bind->get_argument_count()) {
		error = "Method definition provides more arguments than the method actually has '" + instance_class + "::" + name + "'.";
	} else if (p_default_count > p_bind->get_argument_count()) {
		error = "More default values than arguments for '" + instance_class + "::" + name + "'.";
	}
	if (!error.empty()) {
		memdelete(p_bind);
		FAIL_NOW_V(nullptr, error);
	}

	Vector<Variant> defaults;
	defaults.resize(p_default_count);
	// Defaults are stored from the last argument backwards: 5 and 7 for the last two arguments
	// become 7, 5, so index 0 belongs to the last argument.
	std::reverse_copy(p_defaults, p_defaults + p_default_count, defaults.ptrw());
	p_bind->set_name(name);
	p_bind->set_argument_names(p_definition.arg_names);
	p_bind->set_default_arguments(defaults);
	p_bind->set_hint_flags(p_flags);

	// The bind is complete before it enters the map, as another thread may call it as soon as the
	// lock is free.
	const RWLockWrite write(registry_lock);
	type->method_map[name] = p_bind;
	type->method_order.push_back(name);
	return p_bind;
}

MethodBind *ClassDB::_bind_vararg(const StringName &p_name, MethodBind *p_bind, const Vector<Variant> &p_default_args) {
	const GlobalLockGuard global;
	const StringName &instance_class = p_bind->get_instance_class_marker()->get_name();
	ClassInfo *type = classes.getptr(instance_class);
	// Only the class's own methods count here, so an ancestor's method of the same name may be
	// covered.
	if (!type || type->method_map.has(p_name)) {
		memdelete(p_bind);
		FAIL_NULL_V(type, nullptr);
		FAIL_NOW_V(nullptr, "Method already bound: " + instance_class + "::" + p_name + ".");
	}
	p_bind->set_name(p_name);
	p_bind->set_default_arguments(p_default_args);
	const RWLockWrite write(registry_lock);
	type->method_map[p_name] = p_bind;
	type->method_order.push_back(p_name);
	// An earlier lookup may have cached the ancestor's bind under this class.
	found_methods.replace(instance_class, p_name, p_bind);
	return p_bind;
}

void ClassDB::bind_integer_constant(const StringName &p_class, const StringName &p_enum, const StringName &p_name, int p_constant) {
	const GlobalLockGuard global;
	ClassInfo *type = classes.getptr(p_class);
	FAIL_NULL(type);
	FAIL_IF(type->constant_map.has(p_name), "Class '" + p_class + "' already has constant '" + p_name + "'.");

	// "Image.Format" is listed under "Format".
	String enum_name = p_enum;
	if (enum_name.find(".") >= 0) {
		enum_name = enum_name.get_slice(".", 1);
	}
	const RWLockWrite write(registry_lock);
	type->constant_map[p_name] = p_constant;
	type->constant_order.push_back(p_name);
	// BIND_CONSTANT passes an empty enum name; such a constant goes into the map and the order
	// list only.
	if (!enum_name.empty()) {
		type->enum_map[enum_name].push_back(p_name);
	}
}

void ClassDB::add_signal(const StringName &p_class, const MethodInfo &p_signal) {
	const GlobalLockGuard global;
	ClassInfo *type = classes.getptr(p_class);
	FAIL_NULL(type);
	const StringName name = p_signal.name;
	// Ancestors are searched as well, so a derived class can't declare a signal again.
	FAIL_IF(has_signal(p_class, name), "Class '" + p_class + "' already has signal '" + name + "'.");
	const RWLockWrite write(registry_lock);
	type->signal_map[name] = p_signal;
}

void ClassDB::add_property(
		const StringName &p_class, const PropertyInfo &p_pinfo, const StringName &p_setter, const StringName &p_getter, int p_index) {
	const GlobalLockGuard global;
	ClassInfo *type = classes.getptr(p_class);
	FAIL_NULL(type);

	// Indexed accessors take the index first. With index 2 the setter must have two arguments and
	// the getter one; with -1 it is one and none.
	const int index_count = p_index >= 0 ? 1 : 0;
	MethodBind *mb_set = nullptr;
	if (!p_setter.empty()) {
		// Finds inherited methods too, so a property may use accessors that an ancestor bound. An
		// empty name skips this and leaves the bind null.
		mb_set = get_method(p_class, p_setter);
		FAIL_IF(!mb_set, "Invalid setter '" + p_class + "::" + p_setter + "' for property '" + p_pinfo.name + "'.");
		FAIL_IF(mb_set->get_argument_count() != index_count + 1,
				"Invalid function for setter '" + p_class + "::" + p_setter + " for property '" + p_pinfo.name + "'.");
	}
	MethodBind *mb_get = nullptr;
	if (!p_getter.empty()) {
		mb_get = get_method(p_class, p_getter);
		FAIL_IF(!mb_get, "Invalid getter '" + p_class + "::" + p_getter + "' for property '" + p_pinfo.name + "'.");
		FAIL_IF(mb_get->get_argument_count() != index_count,
				"Invalid function for getter '" + p_class + "::" + p_getter + "' for property: '" + p_pinfo.name + "'.");
	}
	const StringName name = p_pinfo.name;
	FAIL_IF(type->property_setget.has(name), "Object '" + p_class + "' already has property '" + name + "'.");

	const RWLockWrite write(registry_lock);
	// `PropertySetGet::info` keeps pointing at this list element, so entries must not be moved or
	// erased while the record lives.
	const PropertyInfo &info = type->property_list.push_back(p_pinfo)->get();
	if (mb_get) {
		type->property_accessors.insert(p_getter);
	}
	if (mb_set) {
		type->property_accessors.insert(p_setter);
	}
	PropertySetGet &accessors = type->property_setget[name];
	accessors = PropertySetGet{ p_index, p_setter, p_getter, mb_set, mb_get, p_pinfo.type, &info };
	// A lookup before this may have cached an ancestor's property of the same name for this class.
	found_properties.replace(p_class, name, &accessors);
}

void ClassDB::add_property_group(const StringName &p_class, const String &p_name, const String &p_prefix, uint32_t p_usage) {
	const GlobalLockGuard global;
	ClassInfo *type = classes.getptr(p_class);
	FAIL_NULL(type);
	const RWLockWrite write(registry_lock);
	// A group is an entry without a type among the properties, so its place in the list depends on
	// when it is added. It gets no accessors, and lookups by name don't find it.
	type->property_list.push_back(PropertyInfo(Variant::NIL, p_name, PROPERTY_HINT_NONE, p_prefix, p_usage));
}

void ClassDB::add_virtual_method(const StringName &p_class, const MethodInfo &p_method, bool p_virtual) {
	const GlobalLockGuard global;
	ClassInfo *type = classes.getptr(p_class);
	FAIL_IF(!type, "Request for nonexistent class '" + p_class + "'.");
	MethodInfo method = p_method;
	if (p_virtual) {
		method.flags |= METHOD_FLAG_VIRTUAL;
	}
	const RWLockWrite write(registry_lock);
	type->virtual_methods.push_back(method);
}

void ClassDB::add_resource_base_extension(const StringName &p_extension, const StringName &p_class) {
	const GlobalLockGuard global;
	const RWLockWrite write(registry_lock);
	// The first class to claim an extension keeps it; later claims are ignored without an error.
	if (!resource_extension_map.has(p_extension)) {
		resource_extension_map[p_extension] = p_class;
	}
}

void ClassDB::set_class_enabled(const StringName &p_class, bool p_enable) {
	const GlobalLockGuard global;
	ClassInfo *type = classes.getptr(p_class);
	FAIL_IF(!type, "Request for nonexistent class '" + p_class + "'.");
	const RWLockWrite write(registry_lock);
	type->disabled = !p_enable;
}

void ClassDB::set_method_flags(const StringName &p_class, const StringName &p_method, uint32_t p_flags) {
	const GlobalLockGuard global;
	ClassInfo *check = classes.getptr(p_class);
	FAIL_NULL(check);
	FAIL_IF(!check->method_map.has(p_method));
	const RWLockWrite write(registry_lock);
	// Replaces all the flags, those from binding included. An inherited method has to be changed
	// through the class that bound it.
	check->method_map[p_method]->set_hint_flags(p_flags);
}

void ClassDB::cleanup() {
	const GlobalLockGuard global;
	// The records are swapped out so that the binds can be deleted without holding
	// `registry_lock`.
	HashMap<StringName, ClassInfo> removed;
	{
		const RWLockWrite write(registry_lock);
		removed.swap(classes);
		found_methods.clear();
		found_properties.clear();
		resource_extension_map.clear();
		class_fallbacks.clear();
	}
	for (auto &[name, info] : removed) {
		for (auto &[method_name, method] : info.method_map) {
			// Each bind sits in one method map, which owns it; the pointers in `property_setget`
			// only borrow it.
			memdelete(method);
		}
	}

	// A class whose objects are made after this registers again.
	const MutexLock lock(named_markers_mutex);
	while (ClassMarker *marker = named_markers) {
		// Takes the marker off the list and clears its link, name and flag, so that it can be
		// interned and registered afresh.
		named_markers = std::exchange(marker->next_named, nullptr);
		memdelete(const_cast<StringName *>(marker->_interned.exchange(nullptr)));
		marker->initialized = false;
	}
}
