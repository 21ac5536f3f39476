/*
 * Fills the method tables of the built-in types from constant rows and serves calls and queries
 * from them. `register_builtin_methods` has to run before the first call or query, since the
 * lookups only read the tables; `unregister_builtin_methods` empties them again. A call on a plain
 * value finds its row by type and name, adds missing defaults, checks the arguments and runs the
 * row's function. A call on an object goes to the object's own `call` instead.
 */
#include "core/variant/variant_call.h"

HashMap<StringName, _VariantCall::Method> _VariantCall::method_tables[Variant::VARIANT_MAX];
HashMap<StringName, Variant> _VariantCall::constant_tables[Variant::VARIANT_MAX];

// Bools, integers and reals all travel in the one `double`, which holds every `int` exactly, so a
// default of -1 comes back as the integer -1.
_VariantCall::DefaultValue::operator Variant() const {
	switch (type) {
		case Variant::BOOL: return number != 0;
		// Without the cast this would give a REAL, as `number` is a double.
		case Variant::INT: return int64_t(number);
		case Variant::REAL: return number;
		case Variant::STRING: return text;
		default: return Variant();
	}
}

// The table keeps a pointer to each row, so the list must outlive the table. A name that comes
// twice for a type ends up with the later row.
void _VariantCall::register_methods(Variant::Type p_type, const FuncData *p_methods) {
	for (const FuncData *data = p_methods; data->name; ++data) {
		Method &method = method_tables[p_type][StringName::create_static(data->name)];
		method.data = data;
		method.default_args.resize(data->default_count);
		// The copy turns each `DefaultValue` into a `Variant` through its operator; the vector
		// needs its full size before that.
		std::copy_n(data->defaults, data->default_count, method.default_args.ptrw());
	}
}

// A list becomes callable only through its entry here; without one, `call_ptr` answers its methods
// with CALL_ERROR_INVALID_METHOD.
void register_builtin_methods() {
	static constexpr struct {
		Variant::Type type;
		const _VariantCall::FuncData *methods;
	} LISTS[] = {
		{ Variant::STRING, _VariantCall::string_methods },
		{ Variant::VECTOR2, _VariantCall::vector2_methods },
		{ Variant::RECT2, _VariantCall::rect2_methods },
		{ Variant::VECTOR3, _VariantCall::vector3_methods },
		{ Variant::PLANE, _VariantCall::plane_methods },
		{ Variant::QUAT, _VariantCall::quat_methods },
		{ Variant::COLOR, _VariantCall::color_methods },
		{ Variant::_RID, _VariantCall::rid_methods },
		{ Variant::NODE_PATH, _VariantCall::node_path_methods },
		{ Variant::DICTIONARY, _VariantCall::dictionary_methods },
		{ Variant::ARRAY, _VariantCall::array_methods },
		{ Variant::AABB, _VariantCall::aabb_methods },
		{ Variant::TRANSFORM2D, _VariantCall::transform2d_methods },
		{ Variant::BASIS, _VariantCall::basis_methods },
		{ Variant::TRANSFORM, _VariantCall::transform_methods },
	};
	for (const auto &[type, methods] : LISTS) {
		_VariantCall::register_methods(type, methods);
	}
	_VariantCall::register_pool_array_methods();
	_VariantCall::register_constants();
}

// The tables are static, so without this their names and values would live on until static
// destruction.
void unregister_builtin_methods() {
	for (int type = 0; type < Variant::VARIANT_MAX; ++type) {
		_VariantCall::method_tables[type].clear();
		_VariantCall::constant_tables[type].clear();
	}
}

// Gives nil when the call fails, as `call_ptr` then leaves `ret` alone; only `r_error` tells this
// from a method that returned nil.
Variant Variant::call(const StringName &p_method, const Variant **p_args, int p_argcount, CallError &r_error) {
	Variant ret;
	call_ptr(p_method, p_args, p_argcount, &ret, r_error);
	return ret;
}

// The result is built in a local and moved out last, so `r_ret` is untouched on every failure. It
// may be null when the result isn't wanted.
void Variant::call_ptr(const StringName &p_method, const Variant **p_args, int p_argcount, Variant *r_ret, CallError &r_error) {
	Variant ret;
	if (_type == OBJECT) {
		Object *object = *this;
		if (!object) {
			if (VariantOp::is_freed_object_reported(*this)) {
				PRINT_ERROR("Attempted method call on a deleted object.");
			}
			r_error.error = CallError::CALL_ERROR_INSTANCE_IS_NULL;
			return;
		}
		ret = object->call(p_method, p_args, p_argcount, r_error);
		// The object has set the error itself; whatever it returned along with it is dropped.
		if (r_error.error != CallError::CALL_OK) {
			return;
		}
	} else {
		const _VariantCall::Method *method = _VariantCall::method_tables[_type].getptr(p_method);
		if (!method) {
			r_error.error = CallError::CALL_ERROR_INVALID_METHOD;
			return;
		}
		const _VariantCall::FuncData &data = *method->data;
		const Variant *filled[_VariantCall::MAX_ARGS];
		if (p_argcount != data.arg_count) {
			// With two declared arguments and one default, `required` is 1: no argument is too few
			// and three are too many. The error then carries the limit that was broken, here 1 or
			// 2, instead of an argument's index.
			const int required = data.arg_count - data.default_count;
			if (p_argcount > data.arg_count || p_argcount < required) {
				const bool too_many = p_argcount > data.arg_count;
				r_error.error = too_many ? CallError::CALL_ERROR_TOO_MANY_ARGUMENTS : CallError::CALL_ERROR_TOO_FEW_ARGUMENTS;
				r_error.argument = too_many ? data.arg_count : required;
				return;
			}
			for (int i = 0; i < data.arg_count; ++i) {
				// Defaults belong to the last arguments. For `substr(3)`, `required` is 1, so
				// `filled[1]` points at default 0, the -1 for `len`. The index can't be negative,
				// because `i` is at least `p_argcount` here.
				filled[i] = i < p_argcount ? p_args[i] : method->default_args.ptr() + (i - required);
			}
			p_args = filled;
		}
		if (!_VariantCall::check_args(data.args, p_args, data.arg_count, r_error)) {
			return;
		}
		// `check_args` writes the error only when it fails, so success has to be set here.
		r_error.error = CallError::CALL_OK;
		data.func(ret, *this, p_args);
	}
	if (r_ret) {
		*r_ret = std::move(ret);
	}
}

bool Variant::has_method(const StringName &p_method) const {
	if (_type != OBJECT) {
		return _VariantCall::method_tables[_type].has(p_method);
	}
	const Object *object = *this;
	if (!object && VariantOp::is_freed_object_reported(*this)) {
		PRINT_ERROR("Attempted method check on a deleted object.");
	}
	return object && object->has_method(p_method);
}

// Methods are appended to `p_list`, which keeps what it held before.
void Variant::get_method_list(List<MethodInfo> *p_list) const {
	for (const auto &[name, method] : _VariantCall::method_tables[_type]) {
		const _VariantCall::FuncData &data = *method.data;
		MethodInfo info(data.return_type, name);
		// A nil return type can also stand for a value of any type, so the name tells that there
		// is a result.
		info.return_value.name = data.has_return ? "ret" : "";
		if (data.is_const) {
			info.flags |= METHOD_FLAG_CONST;
		}
		for (int i = 0; i < data.arg_count; ++i) {
			info.args.push_back(PropertyInfo(data.args[i].type, data.args[i].name));
		}
		info.default_args = method.default_args;
		p_list->push_back(info);
	}
}

Vector<Variant::Type> Variant::get_method_argument_types(Type p_type, const StringName &p_method) {
	Vector<Type> types;
	if (const _VariantCall::Method *method = _VariantCall::method_tables[p_type].getptr(p_method)) {
		for (int i = 0; i < method->data->arg_count; ++i) {
			types.push_back(method->data->args[i].type);
		}
	}
	return types;
}

Vector<StringName> Variant::get_method_argument_names(Type p_type, const StringName &p_method) {
	Vector<StringName> names;
	if (const _VariantCall::Method *method = _VariantCall::method_tables[p_type].getptr(p_method)) {
		for (int i = 0; i < method->data->arg_count; ++i) {
			names.push_back(StringName::create_static(method->data->args[i].name));
		}
	}
	return names;
}

// The first element belongs to the first argument that has a default, not to argument 0. The
// result is empty for an unknown method as well.
Vector<Variant> Variant::get_method_default_arguments(Type p_type, const StringName &p_method) {
	const _VariantCall::Method *method = _VariantCall::method_tables[p_type].getptr(p_method);
	return method ? method->default_args : Vector<Variant>();
}

// `r_has_return` is written only if the method is found, so a caller sets it beforehand.
Variant::Type Variant::get_method_return_type(Type p_type, const StringName &p_method, bool *r_has_return) {
	const _VariantCall::Method *method = _VariantCall::method_tables[p_type].getptr(p_method);
	if (method && r_has_return) {
		*r_has_return = method->data->has_return;
	}
	return method ? method->data->return_type : NIL;
}

bool Variant::is_method_const(Type p_type, const StringName &p_method) {
	const _VariantCall::Method *method = _VariantCall::method_tables[p_type].getptr(p_method);
	return method && method->data->is_const;
}
