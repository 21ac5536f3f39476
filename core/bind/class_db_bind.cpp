/*
 * Puts script questions about classes to the static `ClassDB` and reshapes its answers into types
 * that scripts can hold. Where there are many results, the registry fills a local `List`, which
 * one of the two templates below copies into a string array or an array of dictionaries. Single
 * answers pass straight through, or have a "not found" flag turned into an empty value or an error
 * code. `_bind_methods` then publishes the methods, many of them under a script name that differs
 * from the C++ one.
 */
#include "core/bind/class_db_bind.h"

#include "core/object/class_db.h"

// Works for lists whose items convert to `String`; here these are `StringName` and `String`. The
// order of the list is kept, and an empty list gives an empty array.
template <typename T>
static PoolStringArray to_strings(const List<T> &p_names) {
	PoolStringArray strings;
	strings.resize(p_names.size());
	// Taken after the resize, so that it covers the final memory. Three names give a size of 3 and
	// fill indexes 0 to 2; the loop writes exactly as many items as the array was sized for.
	PoolStringArray::Write write = strings.write();
	int i = 0;
	for (const T &name : p_names) {
		write[i++] = name;
	}
	return strings;
}

// Relies on the conversion of `MethodInfo` and `PropertyInfo` to `Dictionary`, so whatever keys
// that conversion writes are what scripts see.
template <typename T>
static Array to_dictionaries(const List<T> &p_infos) {
	Array dictionaries;
	for (const T &info : p_infos) {
		dictionaries.push_back(Dictionary(info));
	}
	return dictionaries;
}

PoolStringArray _ClassDB::get_class_list() const {
	List<StringName> classes;
	ClassDB::get_class_list(&classes);
	return to_strings(classes);
}

PoolStringArray _ClassDB::get_inheriters_from_class(const StringName &p_class) const {
	List<StringName> classes;
	ClassDB::get_inheriters_from_class(p_class, &classes);
	return to_strings(classes);
}

StringName _ClassDB::get_parent_class(const StringName &p_class) const { return ClassDB::get_parent_class(p_class); }

bool _ClassDB::class_exists(const StringName &p_class) const { return ClassDB::class_exists(p_class); }

bool _ClassDB::is_parent_class(const StringName &p_class, const StringName &p_inherits) const {
	return ClassDB::is_parent_class(p_class, p_inherits);
}

bool _ClassDB::can_instance(const StringName &p_class) const { return ClassDB::can_instance(p_class); }

// A class that yields no object gives a nil `Variant` instead of one built from a null pointer.
Variant _ClassDB::instance(const StringName &p_class) const {
	Object *object = ClassDB::instance(p_class);
	return object ? Variant(object) : Variant();
}

bool _ClassDB::has_signal(const StringName &p_class, const StringName &p_signal) const { return ClassDB::has_signal(p_class, p_signal); }

// The condition runs first and fills `signal`, so the conversion reads it only after the registry
// has reported success.
Dictionary _ClassDB::get_signal(const StringName &p_class, const StringName &p_signal) const {
	MethodInfo signal;
	return ClassDB::get_signal(p_class, p_signal, &signal) ? Dictionary(signal) : Dictionary();
}

Array _ClassDB::get_signal_list(const StringName &p_class, bool p_no_inheritance) const {
	List<MethodInfo> signals;
	ClassDB::get_signal_list(p_class, &signals, p_no_inheritance);
	return to_dictionaries(signals);
}

Array _ClassDB::get_property_list(const StringName &p_class, bool p_no_inheritance) const {
	List<PropertyInfo> properties;
	ClassDB::get_property_list(p_class, &properties, p_no_inheritance);
	return to_dictionaries(properties);
}

// `value` starts as nil, and nil is what the script gets if the registry writes nothing into it.
Variant _ClassDB::get_property(Object *p_object, const StringName &p_property) const {
	Variant value;
	ClassDB::get_property(p_object, p_property, value);
	return value;
}

// Two answers are combined: the return value tells whether the property was found, `is_valid`
// whether the value was accepted. The flag starts as false, so a set that doesn't confirm itself
// counts as `ERR_INVALID_DATA`.
Error _ClassDB::set_property(Object *p_object, const StringName &p_property, const Variant &p_value) const {
	bool is_valid = false;
	if (!ClassDB::set_property(p_object, p_property, p_value, &is_valid)) {
		return ERR_UNAVAILABLE;
	}
	return is_valid ? OK : ERR_INVALID_DATA;
}

bool _ClassDB::has_method(const StringName &p_class, const StringName &p_method, bool p_no_inheritance) const {
	return ClassDB::has_method(p_class, p_method, p_no_inheritance);
}

Array _ClassDB::get_method_list(const StringName &p_class, bool p_no_inheritance) const {
	List<MethodInfo> methods;
	ClassDB::get_method_list(p_class, &methods, p_no_inheritance);
	return to_dictionaries(methods);
}

PoolStringArray _ClassDB::get_integer_constant_list(const StringName &p_class, bool p_no_inheritance) const {
	List<String> constants;
	ClassDB::get_integer_constant_list(p_class, &constants, p_no_inheritance);
	return to_strings(constants);
}

// Goes by the flag and drops the value, because a constant may well be 0.
bool _ClassDB::has_integer_constant(const StringName &p_class, const StringName &p_name) const {
	bool is_found = false;
	ClassDB::get_integer_constant(p_class, p_name, &is_found);
	return is_found;
}

int _ClassDB::get_integer_constant(const StringName &p_class, const StringName &p_name) const {
	bool is_found = false;
	const int value = ClassDB::get_integer_constant(p_class, p_name, &is_found);
	// An unknown name is reported and gives 0, which a real constant can also be. Callers that
	// must tell the two apart ask `has_integer_constant` first.
	FAIL_IF_V(!is_found, 0);
	return value;
}

StringName _ClassDB::get_category(const StringName &p_class) const { return ClassDB::get_category(p_class); }

bool _ClassDB::is_class_enabled(const StringName &p_class) const { return ClassDB::is_class_enabled(p_class); }

// In each braced list the first string is the script name and the others name the arguments in
// order. Values after the method pointer are defaults for the last arguments. Scripts depend on
// these strings, so changing one breaks the scripts that call it.
void _ClassDB::_bind_methods() {
	ClassDB::bind_method({ "get_class_list" }, &_ClassDB::get_class_list);
	ClassDB::bind_method({ "get_inheriters_from_class", "class" }, &_ClassDB::get_inheriters_from_class);
	ClassDB::bind_method({ "get_parent_class", "class" }, &_ClassDB::get_parent_class);
	ClassDB::bind_method({ "class_exists", "class" }, &_ClassDB::class_exists);
	ClassDB::bind_method({ "is_parent_class", "class", "inherits" }, &_ClassDB::is_parent_class);
	ClassDB::bind_method({ "can_instance", "class" }, &_ClassDB::can_instance);
	ClassDB::bind_method({ "instance", "class" }, &_ClassDB::instance);
	// From here on most script names carry a "class_" prefix that the C++ names lack, so a search
	// for a script name has to drop it.
	ClassDB::bind_method({ "class_has_signal", "class", "signal" }, &_ClassDB::has_signal);
	ClassDB::bind_method({ "class_get_signal", "class", "signal" }, &_ClassDB::get_signal);
	// With the default of false, a script that names just the class asks for inherited signals
	// too.
	ClassDB::bind_method({ "class_get_signal_list", "class", "no_inheritance" }, &_ClassDB::get_signal_list, false);
	ClassDB::bind_method({ "class_get_property_list", "class", "no_inheritance" }, &_ClassDB::get_property_list, false);
	ClassDB::bind_method({ "class_get_property", "object", "property" }, &_ClassDB::get_property);
	ClassDB::bind_method({ "class_set_property", "object", "property", "value" }, &_ClassDB::set_property);
	ClassDB::bind_method({ "class_has_method", "class", "method", "no_inheritance" }, &_ClassDB::has_method, false);
	ClassDB::bind_method({ "class_get_method_list", "class", "no_inheritance" }, &_ClassDB::get_method_list, false);
	ClassDB::bind_method({ "class_get_integer_constant_list", "class", "no_inheritance" }, &_ClassDB::get_integer_constant_list, false);
	ClassDB::bind_method({ "class_has_integer_constant", "class", "name" }, &_ClassDB::has_integer_constant);
	ClassDB::bind_method({ "class_get_integer_constant", "class", "name" }, &_ClassDB::get_integer_constant);
	ClassDB::bind_method({ "class_get_category", "class" }, &_ClassDB::get_category);
	ClassDB::bind_method({ "is_class_enabled", "class" }, &_ClassDB::is_class_enabled);
}
