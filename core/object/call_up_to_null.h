// How callers that hand on a fixed number of values, null where they have none, call a method: with those before the first null. A method
// that needs more gets them all, as far as one isn't null or the method asks for it.
#pragma once

#include "core/object/object.h"
#include "core/variant/argument_pointers.h"

// Returns how many it has got.
inline int call_up_to_null(
		Object *p_object, const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	const int count = count_arguments(p_args, p_argcount);
	p_object->call(p_method, p_args, count, r_error);
	if (r_error.error != Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS || r_error.argument > p_argcount || count == p_argcount) {
		return count;
	}
	while (p_argcount > r_error.argument && p_args[p_argcount - 1]->get_type() == Variant::NIL) {
		--p_argcount;
	}
	p_object->call(p_method, p_args, p_argcount, r_error);
	return p_argcount;
}
