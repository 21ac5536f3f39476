/*
 * Gives scripts access to an engine class through ClassDB: a property read is answered with an
 * integer constant, and `new` creates an object, or returns null when the class can't be
 * instantiated.
 */
#include "modules/zbscript/zbscript_native_class.h"

#include "core/object/class_db.h"

ZBScriptNativeClass::ZBScriptNativeClass(const StringName &p_name) : name(p_name) {}

bool ZBScriptNativeClass::_get(const StringName &p_name, Variant &r_ret) const {
	bool is_found = false;
	const int value = ClassDB::get_integer_constant(name, p_name, &is_found);
	if (is_found) {
		r_ret = value;
	}
	return is_found;
}

Variant ZBScriptNativeClass::_new() {
	Object *o = ClassDB::instance(name);
	FAIL_IF_V(!o, Variant(), "Class type: '" + name + "' is not instantiable.");
	return o;
}

void ZBScriptNativeClass::_bind_methods() { ClassDB::bind_method({ "new" }, &ZBScriptNativeClass::_new); }
