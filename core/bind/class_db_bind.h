// The class registry, as scripts reach it under the name "ClassDB". Keeps no state: each method puts one answer of `ClassDB` into
// the arrays and dictionaries that scripts know.
#pragma once

#include "core/object/object.h"

class _ClassDB : public Object {
	OBJECT_CLASS(_ClassDB, Object);

protected:
	static void _bind_methods();

public:
	PoolStringArray get_class_list() const;
	PoolStringArray get_inheriters_from_class(const StringName &p_class) const;
	StringName get_parent_class(const StringName &p_class) const;
	bool class_exists(const StringName &p_class) const;
	bool is_parent_class(const StringName &p_class, const StringName &p_inherits) const;
	bool can_instance(const StringName &p_class) const;
	// Whoever gets an object that isn't counted has to free it.
	Variant instance(const StringName &p_class) const;

	bool has_signal(const StringName &p_class, const StringName &p_signal) const;
	// Empty when there is none.
	Dictionary get_signal(const StringName &p_class, const StringName &p_signal) const;
	Array get_signal_list(const StringName &p_class, bool p_no_inheritance) const;

	Array get_property_list(const StringName &p_class, bool p_no_inheritance) const;
	Variant get_property(Object *p_object, const StringName &p_property) const;
	// `ERR_UNAVAILABLE` when there is none, `ERR_INVALID_DATA` when it can't be set or not to that value.
	Error set_property(Object *p_object, const StringName &p_property, const Variant &p_value) const;

	bool has_method(const StringName &p_class, const StringName &p_method, bool p_no_inheritance) const;
	Array get_method_list(const StringName &p_class, bool p_no_inheritance) const;

	PoolStringArray get_integer_constant_list(const StringName &p_class, bool p_no_inheritance) const;
	bool has_integer_constant(const StringName &p_class, const StringName &p_name) const;
	int get_integer_constant(const StringName &p_class, const StringName &p_name) const;

	StringName get_category(const StringName &p_class) const;
	bool is_class_enabled(const StringName &p_class) const;
};
