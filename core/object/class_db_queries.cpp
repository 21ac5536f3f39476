/*
 * Answers questions about registered classes, makes instances and reads and writes properties of
 * objects. Most lookups go through `_walk`, which holds the read lock while it climbs from a class
 * to its ancestors, so the nearest definition wins. Methods and properties are looked for in a
 * cache first. What could call back into the registry, such as creation functions, accessors and
 * error reports, runs after the lock is released. Default values live in tables of their own,
 * filled on first request from a sample object.
 */
#include "core/engine/engine.h"
#include "core/object/class_db.h"

HashMap<StringName, HashMap<StringName, Variant>> ClassDB::property_defaults;
// Kept apart from the tables, since `set_property_default_value` may create a class's table before
// its other defaults are collected.
Set<StringName> ClassDB::defaults_collected;

// Guards the tables of default values, which loader threads fill too. Free while a sample object is made.
static BinaryMutex defaults_mutex;

static void set_valid(bool *r_valid, bool p_valid) {
	if (r_valid) {
		*r_valid = p_valid;
	}
}

// Visits a class and its ancestors until `p_visit` returns true.
template <typename Visit>
bool ClassDB::_walk(const StringName &p_class, bool p_no_inheritance, Visit p_visit) {
	// Held during each visit, so `p_visit` may only read the record and copy from it. A class that
	// isn't registered gets no visit, and the result is false.
	const RWLockRead read(registry_lock);
	const ClassInfo *info = classes.getptr(p_class);
	while (info) {
		if (p_visit(*info)) {
			return true;
		}
		info = p_no_inheritance ? nullptr : info->parent_info;
	}
	return false;
}

// Classes.

bool ClassDB::class_exists(const StringName &p_class) {
	const RWLockRead read(registry_lock);
	return classes.has(p_class);
}

void ClassDB::get_class_list(List<StringName> *p_classes) {
	const RWLockRead read(registry_lock);
	classes.get_key_list(p_classes);
	// Sorts the whole list, including what the caller already had in it.
	p_classes->sort();
}

// The caller holds `registry_lock`. A class counts as its own ancestor. The climb goes by the
// names in `inherits` rather than by `parent_info`, so a parent that was never registered can be
// named in `r_missing`.
bool ClassDB::_is_parent_class(const StringName &p_class, const StringName &p_ancestor, StringName *r_missing) {
	const StringName *current = &p_class;
	while (!current->empty()) {
		if (*current == p_ancestor) {
			return true;
		}
		const ClassInfo *info = classes.getptr(*current);
		if (!info) {
			if (r_missing) {
				*r_missing = *current;
			}
			return false;
		}
		current = &info->inherits;
	}
	return false;
}

void ClassDB::get_inheriters_from_class(const StringName &p_class, List<StringName> *p_classes) {
	const RWLockRead read(registry_lock);
	for (const auto &[name, info] : classes) {
		// `_is_parent_class` is true for the class itself, which is therefore left out. Indirect
		// descendants are included.
		if (!(name == p_class) && _is_parent_class(name, p_class)) {
			p_classes->push_back(name);
		}
	}
}

StringName ClassDB::get_parent_class(const StringName &p_class) {
	FAIL_IF_V(!class_exists(p_class), StringName(), "Cannot get class '" + p_class + "'.");
	return get_parent_class_unchecked(p_class);
}

StringName ClassDB::get_parent_class_unchecked(const StringName &p_class) {
	const RWLockRead read(registry_lock);
	const ClassInfo *info = classes.getptr(p_class);
	return info ? info->inherits : StringName();
}

bool ClassDB::is_parent_class(const StringName &p_class, const StringName &p_ancestor) {
	StringName missing;
	bool is_parent;
	{
		// The missing name is copied out, so that the error can be reported once this scope has
		// released the lock.
		const RWLockRead read(registry_lock);
		is_parent = _is_parent_class(p_class, p_ancestor, &missing);
	}
	FAIL_IF_V(!missing.empty(), false, "Cannot get class '" + missing + "'.");
	return is_parent;
}

StringName ClassDB::get_category(const StringName &p_class) {
	StringName category;
	const bool is_found = _walk(p_class, true, [&](const ClassInfo &p_info) {
		category = p_info.category;
		// Returning true makes the result of `_walk` tell whether the class exists.
		return true;
	});
	FAIL_IF_V(!is_found, StringName());
	return category;
}

// The caller holds `registry_lock`. Only one step is taken: the fallback may itself be disabled or
// lack a creation function, so the caller has to check what it gets. Without a fallback the
// unusable record is returned, which lets `instance` say why it failed.
const ClassDB::ClassInfo *ClassDB::_get_creatable_class(const StringName &p_class) {
	const ClassInfo *info = classes.getptr(p_class);
	if (!info || info->disabled || !info->creation_func) {
		if (const StringName *fallback = class_fallbacks.getptr(p_class)) {
			return classes.getptr(*fallback);
		}
	}
	return info;
}

bool ClassDB::can_instance(const StringName &p_class) {
	bool can_create = false;
	const bool is_found = _walk(p_class, true, [&](const ClassInfo &p_info) {
		// Looks at the class alone. `instance` may still succeed through a fallback when this is
		// false.
		can_create = !p_info.disabled && p_info.creation_func;
		return true;
	});
	FAIL_IF_V(!is_found, false, "Cannot get class '" + p_class + "'.");
	return can_create;
}

Object *ClassDB::instance(const StringName &p_class) {
	bool is_disabled = false;
	Object *(*creation_func)() = nullptr;
	const ClassInfo *ti;
	{
		// The function pointer is copied out and called without the lock, because a constructor
		// may register its class or query the registry.
		const RWLockRead read(registry_lock);
		ti = _get_creatable_class(p_class);
		if (ti) {
			is_disabled = ti->disabled;
			creation_func = ti->creation_func;
		}
	}
	FAIL_IF_V(!ti, nullptr, "Cannot get class '" + p_class + "'.");
	FAIL_IF_V(is_disabled, nullptr, "Class '" + p_class + "' is disabled.");
	FAIL_IF_V(!creation_func, nullptr, "Class '" + p_class + "' can't be created by name.");
	return creation_func();
}

bool ClassDB::is_class_enabled(const StringName &p_class) {
	bool is_disabled = false;
	const ClassInfo *ti;
	{
		const RWLockRead read(registry_lock);
		ti = classes.getptr(p_class);
		// Unlike in `_get_creatable_class`, being disabled doesn't lead to the fallback: a
		// disabled class that has a creation function is reported as disabled, even where
		// `instance` would make its fallback.
		if (!ti || !ti->creation_func) {
			if (const StringName *fallback = class_fallbacks.getptr(p_class)) {
				ti = classes.getptr(*fallback);
			}
		}
		is_disabled = ti && ti->disabled;
	}
	FAIL_IF_V(!ti, false, "Cannot get class '" + p_class + "'.");
	return !is_disabled;
}

// Methods.

MethodBind *ClassDB::get_method(const StringName &p_class, const StringName &p_name) {
	// A hit skips both the lock and the climb.
	if (MethodBind *known = found_methods.find(p_class, p_name)) {
		return known;
	}
	MethodBind *found = nullptr;
	_walk(p_class, false, [&](const ClassInfo &p_info) {
		MethodBind *const *method = p_info.method_map.getptr(p_name);
		found = method ? *method : nullptr;
		return found != nullptr;
	});
	// Misses aren't cached, so a method that is bound later is still found.
	if (found) {
		found_methods.add(p_class, p_name, found);
	}
	return found;
}

bool ClassDB::has_method(const StringName &p_class, const StringName &p_method, bool p_no_inheritance) {
	return _walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) { return p_info.method_map.has(p_method); });
}

void ClassDB::get_method_list(const StringName &p_class, List<MethodInfo> *p_methods, bool p_no_inheritance, bool p_skip_accessors) {
	_walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) {
		// Leaves out the methods of a disabled class but goes on to its ancestors.
		if (p_info.disabled) {
			return false;
		}
		for (const MethodInfo &method : p_info.virtual_methods) {
			p_methods->push_back(method);
		}
		for (const StringName &name : p_info.method_order) {
			// Covers the accessors of properties that this same class declares; an accessor bound
			// by an ancestor is still listed there, unless that ancestor has a property using it.
			if (p_skip_accessors && p_info.property_accessors.has(name)) {
				continue;
			}
			const MethodBind *method = p_info.method_map[name];
			MethodInfo &info = p_methods->push_back(MethodInfo(name))->get();
			info.id = method->get_method_id();
			info.return_value = method->get_return_info();
			info.flags = method->get_hint_flags();
			for (int i = 0; i < method->get_argument_count(); ++i) {
				info.args.push_back(method->get_argument_info(i));
				// Defaults are added in argument order and belong to the last arguments: for
				// "flash" with "color" and "times", a single default 1 is that of "times".
				if (method->has_default_argument(i)) {
					info.default_args.push_back(method->get_default_argument(i));
				}
			}
		}
		return false;
	});
}

void ClassDB::get_virtual_methods(const StringName &p_class, List<MethodInfo> *p_methods, bool p_no_inheritance) {
	// Checked beforehand, since `_walk` gives the same false for an unknown class as for a
	// finished climb.
	FAIL_IF(!class_exists(p_class), "Request for nonexistent class '" + p_class + "'.");
	_walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) {
		for (const MethodInfo &method : p_info.virtual_methods) {
			p_methods->push_back(method);
		}
		return false;
	});
}

// Properties.

void ClassDB::get_property_list(const StringName &p_class, List<PropertyInfo> *p_list, bool p_no_inheritance, const Object *p_validator) {
	// Remembers where the caller's own entries end, so that only those added here are validated.
	// Null means that the list was empty.
	List<PropertyInfo>::Element *last = p_list->back();
	_walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) {
		for (const PropertyInfo &property : p_info.property_list) {
			p_list->push_back(property);
		}
		return false;
	});
	// Waits until the climb is over, as the validator is an object's method and may use the
	// registry itself.
	if (p_validator) {
		for (List<PropertyInfo>::Element *E = last ? last->next() : p_list->front(); E; E = E->next()) {
			p_validator->validate_property_info(E->get());
		}
	}
}

// On a cache hit `r_constant` isn't written, so callers set it to null first. That is correct,
// because an entry is cached only when no constant came before it.
const ClassDB::PropertySetGet *ClassDB::_find_property(const StringName &p_class, const StringName &p_property, const int **r_constant) {
	if (const PropertySetGet *known = found_properties.find(p_class, p_property)) {
		return known;
	}
	const PropertySetGet *found = nullptr;
	const int *constant = nullptr;
	_walk(p_class, false, [&](const ClassInfo &p_info) {
		found = p_info.property_setget.getptr(p_property);
		// Within one class the property wins over a constant of the same name; across classes the
		// nearest constant is kept while the search for the property goes on.
		if (!found && !constant) {
			constant = p_info.constant_map.getptr(p_property);
		}
		return found != nullptr;
	});
	// With a constant in front of it, reading and writing find different things.
	if (found && !constant) {
		found_properties.add(p_class, p_property, found);
	}
	if (r_constant) {
		*r_constant = constant;
	}
	return found;
}

// Returns whether the name is known, not whether the getter succeeded.
bool ClassDB::get_property(Object *p_object, const StringName &p_property, Variant &r_value) {
	FAIL_NULL_V(p_object, false);
	const int *constant = nullptr;
	const PropertySetGet *psg = _find_property(p_object->get_class_name(), p_property, &constant);
	// Also taken when there is a constant and no property at all.
	if (constant) {
		r_value = *constant;
		return true;
	}
	if (!psg) {
		return false;
	}
	// A property without a getter exists but can't be read: the result is true and `r_value` stays
	// as it was.
	if (psg->getter.empty()) {
		return true;
	}
	Variant::CallError error;
	if (psg->index >= 0) {
		const Variant index = psg->index;
		const Variant *arg = &index;
		r_value = p_object->call(psg->getter, &arg, 1, error);
	} else {
		// The bind can't be null here, because `add_property` refuses a getter name that it can't
		// resolve.
		r_value = psg->getter_bind->call(p_object, nullptr, 0, error);
	}
	return true;
}

// Returns whether the property exists; `r_valid` tells whether the write worked, and isn't touched
// when there is no such property. Constants are passed over.
bool ClassDB::set_property(Object *p_object, const StringName &p_property, const Variant &p_value, bool *r_valid) {
	FAIL_NULL_V(p_object, false);
	const PropertySetGet *psg = _find_property(p_object->get_class_name(), p_property);
	if (!psg) {
		return false;
	}
	if (psg->setter.empty()) {
		set_valid(r_valid, false);
		return true;
	}
	const Variant index = psg->index;
	const Variant *args[] = { &index, &p_value };
	// With index 3 the setter gets both entries, 3 and the value. With -1 the first is skipped and
	// it gets one argument, the value.
	const int skipped = psg->index >= 0 ? 0 : 1;
	Variant::CallError error;
	psg->setter_bind->call(p_object, args + skipped, 2 - skipped, error);
	set_valid(r_valid, error.error == Variant::CallError::CALL_OK);
	return true;
}

bool ClassDB::has_property(const StringName &p_class, const StringName &p_property, bool p_no_inheritance) {
	return _walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) { return p_info.property_setget.has(p_property); });
}

StringName ClassDB::get_property_getter(const StringName &p_class, const StringName &p_property) {
	const PropertySetGet *psg = _find_property(p_class, p_property);
	// Empty for an unknown property and for one without a getter alike.
	return psg ? psg->getter : StringName();
}

bool ClassDB::get_property_info(const StringName &p_class, const StringName &p_property, PropertyInfo *r_info) {
	const PropertySetGet *psg = _find_property(p_class, p_property);
	// `r_info` must not be null when the property exists, and is left alone when it doesn't.
	if (psg) {
		*r_info = *psg->info;
	}
	return psg != nullptr;
}

Variant::Type ClassDB::get_property_type(const StringName &p_class, const StringName &p_property, bool *r_valid) {
	const PropertySetGet *psg = _find_property(p_class, p_property);
	// Needed to tell an unknown property from one whose type is NIL.
	set_valid(r_valid, psg != nullptr);
	return psg ? psg->type : Variant::NIL;
}

void ClassDB::set_property_default_value(const StringName &p_class, const StringName &p_name, const Variant &p_default) {
	const MutexLock lock(defaults_mutex);
	// Wins over the sample's value whether it is set before or after collecting, since collecting
	// keeps entries that exist.
	property_defaults[p_class][p_name] = p_default;
}

void ClassDB::_collect_property_defaults(const StringName &p_class) {
	Engine *engine = Engine::get_singleton();
	// An existing singleton serves as the sample, so no second one is made; the values are those
	// it has at this moment.
	Object *sample = engine && engine->has_singleton(p_class) ? engine->get_singleton_object(p_class) : nullptr;
	Object *created = nullptr;
	// `class_exists` comes first because `can_instance` reports an error for an unknown class.
	if (!sample && class_exists(p_class) && can_instance(p_class)) {
		sample = created = instance(p_class);
	}

	// Gathered in a local table without `defaults_mutex`: making the sample and reading its
	// properties runs the class's own code, which may ask for defaults too.
	HashMap<StringName, Variant> values;
	if (sample) {
		List<PropertyInfo> properties;
		sample->get_property_list(&properties);
		for (const PropertyInfo &property : properties) {
			if (property.usage & (PROPERTY_USAGE_STORAGE | PROPERTY_USAGE_EDITOR)) {
				values[property.name] = sample->get(property.name);
			}
		}
	}
	memdelete(created);

	const MutexLock lock(defaults_mutex);
	HashMap<StringName, Variant> &defaults = property_defaults[p_class];
	for (const auto &[name, value] : values) {
		// Another thread may have collected the same class meanwhile, or a default may have been
		// set by hand; what is there stays.
		if (!defaults.has(name)) {
			defaults[name] = value;
		}
	}
	// Marked even when no sample could be made, so that the attempt isn't repeated on each
	// request.
	defaults_collected.insert(p_class);
}

Variant ClassDB::get_property_default_value(const StringName &p_class, const StringName &p_property, bool *r_valid) {
	// Held only for the look at the set, because `_collect_property_defaults` locks the mutex
	// itself.
	defaults_mutex.lock();
	const bool is_collected = defaults_collected.has(p_class);
	defaults_mutex.unlock();
	if (!is_collected) {
		_collect_property_defaults(p_class);
	}
	const MutexLock lock(defaults_mutex);
	const HashMap<StringName, Variant> *defaults = property_defaults.getptr(p_class);
	const Variant *value = defaults ? defaults->getptr(p_property) : nullptr;
	set_valid(r_valid, value != nullptr);
	// The value is copied while the lock is still held, so the table may change right after.
	return value ? *value : Variant();
}

void ClassDB::clear_property_defaults() {
	// Values may be the last holders of resources, which ask for defaults of their own while they die.
	HashMap<StringName, HashMap<StringName, Variant>> removed;
	// Declared after `removed`, so it is released first and the values die with the mutex free.
	const MutexLock lock(defaults_mutex);
	removed.swap(property_defaults);
	defaults_collected.clear();
}

// Constants and signals.

int ClassDB::get_integer_constant(const StringName &p_class, const StringName &p_name, bool *r_success) {
	int value = 0;
	const bool is_found = _walk(p_class, false, [&](const ClassInfo &p_info) {
		const int *constant = p_info.constant_map.getptr(p_name);
		// The nearest class that has the name decides. A missing constant gives 0, which
		// `r_success` tells from a real 0.
		value = constant ? *constant : 0;
		return constant != nullptr;
	});
	set_valid(r_success, is_found);
	return value;
}

void ClassDB::get_integer_constant_list(const StringName &p_class, List<String> *p_constants, bool p_no_inheritance) {
	_walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) {
		// Binding order within a class, the class itself before its ancestors.
		for (const StringName &name : p_info.constant_order) {
			p_constants->push_back(name);
		}
		return false;
	});
}

StringName ClassDB::get_integer_constant_enum(const StringName &p_class, const StringName &p_name, bool p_no_inheritance) {
	StringName found;
	_walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) {
		for (const auto &[enum_name, constants] : p_info.enum_map) {
			if (constants.find(p_name)) {
				// This is the name without its class, "Format" rather than "Image.Format". A
				// constant bound without an enum gives an empty name.
				found = enum_name;
				return true;
			}
		}
		return false;
	});
	return found;
}

bool ClassDB::has_signal(const StringName &p_class, const StringName &p_signal) {
	return _walk(p_class, false, [&](const ClassInfo &p_info) { return p_info.signal_map.has(p_signal); });
}

bool ClassDB::get_signal(const StringName &p_class, const StringName &p_signal, MethodInfo *r_signal) {
	return _walk(p_class, false, [&](const ClassInfo &p_info) {
		const MethodInfo *signal = p_info.signal_map.getptr(p_signal);
		// `r_signal` may be null when only the existence matters.
		if (signal && r_signal) {
			*r_signal = *signal;
		}
		return signal != nullptr;
	});
}

void ClassDB::get_signal_list(const StringName &p_class, List<MethodInfo> *p_signals, bool p_no_inheritance) {
	FAIL_IF(!class_exists(p_class));
	_walk(p_class, p_no_inheritance, [&](const ClassInfo &p_info) {
		for (const auto &[name, signal] : p_info.signal_map) {
			p_signals->push_back(signal);
		}
		return false;
	});
}

// Resources.

void ClassDB::get_extensions_for_class(const StringName &p_class, List<String> *p_extensions) {
	const RWLockRead read(registry_lock);
	for (const auto &[extension, owner] : resource_extension_map) {
		// Goes both ways. If an extension belongs to Lamp, derived from Light, asking for Light,
		// Lamp or a class derived from Lamp yields it, but asking for another child of Light
		// doesn't. The variant without a lock is needed, as this function already holds it.
		if (_is_parent_class(p_class, owner) || _is_parent_class(owner, p_class)) {
			p_extensions->push_back(extension);
		}
	}
}

void ClassDB::get_resource_extensions(List<String> *p_extensions) {
	const RWLockRead read(registry_lock);
	for (const auto &[extension, owner] : resource_extension_map) {
		p_extensions->push_back(extension);
	}
}
