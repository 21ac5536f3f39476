/*
 * Checks and runs calls to script-visible native methods, and answers questions about their types
 * and defaults. A call is tested against the object's class, the argument count and the argument
 * types, filled up from stored defaults, and then handed to a function pointer that unpacks the
 * values. Checks and queries read one table, where entry 0 is the result and entry i + 1 is
 * parameter i. Variadic methods have no table and describe themselves from a `MethodInfo`.
 */
#include "core/object/method_bind.h"

StringName enum_class_name(std::string_view p_function_signature) {
	// The compilers end it with "[with E = Image::Format]" or "[E = Image::Format]".
	const size_t begin = p_function_signature.find("E = ") + 4;
	// A semicolon ends the name where the compiler lists further substitutions behind it,
	// otherwise the bracket does. The example above yields "Image::Format", returned as
	// "Image.Format".
	const size_t end = p_function_signature.find_first_of(";]", begin);
	const std::string_view name = p_function_signature.substr(begin, end - begin);
	return String::utf8(name.data(), int(name.size())).replace("::", ".");
}

// The atomic increment keeps ids distinct even when two threads construct bindings at once.
static std::atomic<int> next_method_id = 0;

MethodBind::MethodBind(ClassMarker *p_instance_class, const TypeDescription *p_types, int p_argument_count, bool p_const, bool p_returns,
		Invoke p_invoke, InvokePtr p_invoke_ptr) :
		method_id(next_method_id++),
		argument_count(p_argument_count), is_const_method(p_const), has_return_value(p_returns), types(p_types),
		instance_class(p_instance_class), invoke(p_invoke), invoke_ptr(p_invoke_ptr) {}

Variant MethodBind::call(Object *p_object, const Variant **p_args, int p_arg_count, Variant::CallError &r_error) const {
	// The typed invoke functions cast the object to their class without a test, so a mismatch has
	// to be stopped here.
	if (unlikely(!p_object || !p_object->is_class_token(instance_class))) {
		r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
		FAIL_AS_V("Condition \"!instance\" is true. Returned: Variant()", true, Variant(),
				"The object is null or of another class than '" + get_instance_class() + "'.");
	}
	if (unlikely(p_arg_count > argument_count)) {
		r_error = { Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS, argument_count };
		return Variant();
	}
	// Defaults cover the last parameters. With 3 parameters and 1 default, 2 arguments are
	// required: passing 1 reports 2 as expected, passing 4 reports 3.
	const int required_count = argument_count - default_argument_count;
	if (unlikely(p_arg_count < required_count)) {
		r_error = { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, required_count };
		return Variant();
	}
	for (int i = 0; i < p_arg_count; ++i) {
		const Variant::Type given = p_args[i]->get_type();
		const Variant::Type expected = types[i + 1].type;
		// A parameter of type nil takes any value.
		if (given != expected && expected != Variant::NIL && !Variant::can_convert_strict(given, expected)) {
			r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, i, expected };
			return Variant();
		}
	}

	// Set before the method runs, because the invoke functions have no access to `r_error`.
	r_error.error = Variant::CallError::CALL_OK;
	Variant result;
	if (likely(p_arg_count == argument_count)) {
		invoke(this, p_object, p_args, &result);
		return result;
	}
	const Variant *args[MAX_ARGUMENTS];
	std::copy(p_args, p_args + p_arg_count, args);
	for (int i = p_arg_count; i < argument_count; ++i) {
		// With 4 parameters, 2 defaults and 2 given arguments, parameter 2 takes default 1 and
		// parameter 3 takes default 0.
		args[i] = &default_arguments[argument_count - 1 - i];
	}
	invoke(this, p_object, args, &result);
	return result;
}

void MethodBind::ptrcall(Object *p_object, const void **p_args, void *r_ret) const { invoke_ptr(this, p_object, p_args, r_ret); }

PropertyInfo MethodBind::gen_argument_type_info(int p_argument) const {
	return p_argument >= -1 && p_argument < argument_count ? types[p_argument + 1].property_info() : PropertyInfo();
}

Variant::Type MethodBind::gen_argument_type(int p_argument) const {
	return p_argument >= -1 && p_argument < argument_count ? types[p_argument + 1].type : Variant::NIL;
}

int MethodBind::get_argument_metadata(int p_argument) const {
	// This query isn't virtual, so it meets the null table of variadic methods itself and answers
	// 0.
	return types && p_argument >= -1 && p_argument < argument_count ? types[p_argument + 1].metadata : 0;
}

Variant::Type MethodBind::get_argument_type(int p_argument) const {
	FAIL_IF_V(p_argument < -1 || p_argument >= argument_count, Variant::NIL);
	return gen_argument_type(p_argument);
}

PropertyInfo MethodBind::get_argument_info(int p_argument) const {
	FAIL_INDEX_V(p_argument, get_argument_count(), PropertyInfo());
	PropertyInfo info = gen_argument_type_info(p_argument);
	// Fewer names than parameters may have been set; an unnamed parameter 2 becomes "arg2".
	info.name = p_argument < argument_names.size() ? String(argument_names[p_argument]) : "arg" + itos(p_argument);
	return info;
}

void MethodBind::set_default_arguments(const Vector<Variant> &p_defaults) {
	default_arguments = p_defaults;
	default_argument_count = default_arguments.size();
}

bool MethodBind::has_default_argument(int p_argument) const {
	// With 4 parameters and 2 defaults, parameter 3 gives index 0 and parameter 2 gives 1;
	// parameter 1 gives 2, which is out of range. A parameter past the end gives a negative index.
	const int index = argument_count - 1 - p_argument;
	return index >= 0 && index < default_arguments.size();
}

Variant MethodBind::get_default_argument(int p_argument) const {
	return has_default_argument(p_argument) ? default_arguments[argument_count - 1 - p_argument] : Variant();
}

uint32_t MethodBind::get_hint_flags() const {
	return hint_flags | (is_const() ? METHOD_FLAG_CONST : 0) | (is_vararg() ? METHOD_FLAG_VARIADIC : 0);
}

// The table and both invoke pointers are null, so a derived class has to override `call`; the one
// in the base would use them.
MethodBindVarArg::MethodBindVarArg(ClassMarker *p_instance_class, const MethodInfo &p_info, bool p_return_nil_is_variant) :
		MethodBind(p_instance_class, nullptr, p_info.args.size(), false, true, nullptr, nullptr), arguments(p_info) {
	Vector<StringName> names;
	for (const PropertyInfo &argument : arguments.args) {
		names.push_back(argument.name);
	}
	set_argument_names(names);
	if (p_return_nil_is_variant) {
		arguments.return_value.usage |= PROPERTY_USAGE_ANY_TYPE;
	}
}

void MethodBindVarArg::ptrcall(Object *p_object, const void **p_args, void *r_ret) const { FAIL_NOW(); }

PropertyInfo MethodBindVarArg::gen_argument_type_info(int p_argument) const {
	if (p_argument < 0) {
		return arguments.return_value;
	}
	if (p_argument < arguments.args.size()) {
		return arguments.args[p_argument];
	}
	// Arguments past the declared ones are described too, since callers may pass more: the fourth
	// becomes "arg_3" and takes any type.
	return PropertyInfo(
			Variant::NIL, "arg_" + itos(p_argument), PROPERTY_HINT_NONE, String(), PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE);
}
