/*
 * Decides by the class tree what a restricted thread may make, and silently skips setting
 * `resource_path` on resources.
 */
#include "core/resources/foreign_load.h"

#include "core/object/class_db.h"
#include "core/object/resource.h"

bool ForeignLoad::may_make(const StringName &p_class) {
	if (!_is_restricted || !ClassDB::class_exists(p_class)) {
		return true;
	}
	const auto is_a = [&](const char *p_ancestor) { return ClassDB::is_parent_class(p_class, p_ancestor); };
	// Object passes only as itself; a Script is refused although it is a Reference.
	return p_class == "Object" || (is_a("Reference") && !is_a("Script")) || is_a("Node");
}

void ForeignLoad::set_property(Object *p_object, const StringName &p_name, const Variant &p_value) {
	if (!_is_restricted || !(p_name == "resource_path") || !Object::cast_to<Resource>(p_object)) {
		p_object->set(p_name, p_value);
	}
}
