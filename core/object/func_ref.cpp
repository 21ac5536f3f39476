/*
 * Looks the target up by its id afresh in every call, so a target that has died shows up as an
 * empty holder instead of a dangling pointer. `call_func` tells the caller through `r_error`,
 * while `call_funcv` has no such parameter and returns nil.
 */
#include "core/object/func_ref.h"

#include "core/object/class_db.h"

Variant FuncRef::call_func(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	const ObjectHolder target(id);
	if (!target) {
		r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
		return Variant();
	}
	return target->call(function, p_args, p_argcount, r_error);
}

Variant FuncRef::call_funcv(const Array &p_args) {
	FAIL_IF_V(id == 0, Variant());
	const ObjectHolder target(id);
	FAIL_IF_V(!target, Variant());
	return target->callv(function, p_args);
}

// A null object leaves the former target in place.
void FuncRef::set_instance(Object *p_obj) {
	FAIL_NULL(p_obj);
	id = p_obj->get_instance_id();
}

bool FuncRef::is_valid() const {
	const ObjectHolder target(id);
	// Looks at the name only; a call can still fail over its arguments.
	return target && target->has_method(function);
}

void FuncRef::_bind_methods() {
	ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "call_func", &FuncRef::call_func, MethodInfo("call_func"));
	ClassDB::bind_method({ "call_funcv", "arg_array" }, &FuncRef::call_funcv);
	ClassDB::bind_method({ "set_instance", "instance" }, &FuncRef::set_instance);
	ClassDB::bind_method({ "is_valid" }, &FuncRef::is_valid);
	ClassDB::bind_method({ "set_function", "name" }, &FuncRef::set_function);
	ClassDB::bind_method({ "get_function" }, &FuncRef::get_function);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "function"), "set_function", "get_function");
}
