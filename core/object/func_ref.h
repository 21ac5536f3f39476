// A method of another object, to be called later. It names the object without keeping it alive; calls after its death fail.
#pragma once

#include "core/object/reference.h"

class FuncRef : public Reference {
	OBJECT_CLASS(FuncRef, Reference);

	// 0 until a target is set.
	ObjectID id = 0;
	StringName function;

protected:
	static void _bind_methods();

public:
	Variant call_func(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant call_funcv(const Array &p_args);

	void set_instance(Object *p_obj);
	void set_function(const StringName &p_func) { function = p_func; }
	StringName get_function() const { return function; }
	// Whether the target lives and has the method.
	bool is_valid() const;
};
