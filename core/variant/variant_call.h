// The tables behind the built-in methods, constructors and constants of `Variant`. Only its own sources, tests and
// the script language include this.
//
// Methods are rows of constant data, one list a type, ended by an empty row:
//
//	METHOD(String, substr, { "from", "len" }, { -1 }),
//	method("find", [](const String &s, const String &what, int from) { return s.find(what, from); }, { "what", "from" }, { 0 }),
//
// The first form names a member function. The second serves overloaded members and methods that are more than one; its function
// gets the value first. Argument and result types follow from the signature, defaults belong to the last arguments.
#pragma once

#include "core/object/type_info.h"
#include "core/variant/variant_internal.h"

#include <initializer_list>

#define METHOD(m_type, m_name, ...) method(#m_name, Member<&m_type::m_name>() __VA_OPT__(, ) __VA_ARGS__)

struct _VariantCall {
	// A declared argument; type nil takes any value.
	struct ArgData {
		const char *name = nullptr;
		Variant::Type type = Variant::NIL;
	};

	// What constant data can hold of a `Variant`.
	struct DefaultValue {
		Variant::Type type = Variant::NIL;
		double number = 0;
		const char *text = nullptr;

		constexpr DefaultValue() = default;
		constexpr DefaultValue(std::nullptr_t) {}
		constexpr DefaultValue(bool p_value) : type(Variant::BOOL), number(p_value) {}
		constexpr DefaultValue(int p_value) : type(Variant::INT), number(p_value) {}
		constexpr DefaultValue(double p_value) : type(Variant::REAL), number(p_value) {}
		constexpr DefaultValue(const char *p_value) : type(Variant::STRING), text(p_value) {}

		operator Variant() const;
	};

	static constexpr int MAX_ARGS = 5;
	static constexpr int MAX_DEFAULTS = 2;

	// Gets as many arguments as are declared, each of the declared type or convertible to it.
	using MethodFunc = void (*)(Variant &r_ret, Variant &r_self, const Variant **p_args);

	struct FuncData {
		const char *name = nullptr;
		MethodFunc func = nullptr;
		Variant::Type return_type = Variant::NIL;
		bool has_return = false;
		// Only tells callers what to expect.
		bool is_const = true;
		int8_t arg_count = 0;
		int8_t default_count = 0;
		ArgData args[MAX_ARGS];
		DefaultValue defaults[MAX_DEFAULTS];

		// For methods that give this type or nil.
		constexpr FuncData returning(Variant::Type p_type) const {
			FuncData data = *this;
			data.return_type = p_type;
			return data;
		}
	};

	struct Method {
		const FuncData *data = nullptr;
		// Kept as values, so that a call points at them instead of making them.
		Vector<Variant> default_args;
	};

	// Filled by `register_builtin_methods`, only read afterwards. Both keep the order of registration.
	static HashMap<StringName, Method> method_tables[Variant::VARIANT_MAX];
	static HashMap<StringName, Variant> constant_tables[Variant::VARIANT_MAX];

	static const FuncData string_methods[], vector2_methods[], rect2_methods[], vector3_methods[], plane_methods[], quat_methods[],
			color_methods[], rid_methods[], node_path_methods[], dictionary_methods[], array_methods[], aabb_methods[],
			transform2d_methods[], basis_methods[], transform_methods[];

	static void register_methods(Variant::Type p_type, const FuncData *p_methods);
	static void register_pool_array_methods();
	static void register_constants();

	// Sets the error when an argument can't become what is declared.
	static bool check_args(const ArgData *p_declared, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
		for (int i = 0; i < p_argcount; ++i) {
			const Variant::Type type = p_args[i]->get_type(), declared = p_declared[i].type;
			if (type != declared && declared != Variant::NIL && !Variant::can_convert(type, declared)) {
				r_error.error = Variant::CallError::CALL_ERROR_INVALID_ARGUMENT;
				r_error.argument = i;
				r_error.expected = declared;
				return false;
			}
		}
		return true;
	}

	// A `Variant` parameter is the caller's own value; everything else is converted.
	template <typename T>
	static decltype(auto) argument(const Variant &p_value) {
		if constexpr (std::is_same_v<std::remove_cvref_t<T>, Variant>) {
			return (p_value);
		} else {
			return VariantCast<T>::from(p_value);
		}
	}

	template <auto F>
	struct Member;
	template <typename R, typename T, typename... Args, R (T::*F)(Args...)>
	struct Member<F> {
		R operator()(T &p_self, Args... p_args) const { return (p_self.*F)(p_args...); }
	};
	template <typename R, typename T, typename... Args, R (T::*F)(Args...) const>
	struct Member<F> {
		R operator()(const T &p_self, Args... p_args) const { return (p_self.*F)(p_args...); }
	};

	// The functions of rows hold no state: their type alone is enough to call them.
	template <typename F, typename R, typename Self, typename... Args, size_t... I>
	static void call_function(Variant &r_ret, Variant &r_self, const Variant **p_args, std::index_sequence<I...>) {
		Self &self = VariantOp::get<std::remove_const_t<Self>>(r_self);
		if constexpr (std::is_void_v<R>) {
			F()(self, argument<Args>(*p_args[I])...);
		} else {
			r_ret = Variant(F()(self, argument<Args>(*p_args[I])...));
		}
	}

	template <typename F, typename R, typename Self, typename... Args>
	static constexpr FuncData describe(R (F::*)(Self &, Args...) const) {
		FuncData data;
		data.func = [](Variant &r_ret, Variant &r_self, const Variant **p_args) {
			call_function<F, R, Self, Args...>(r_ret, r_self, p_args, std::index_sequence_for<Args...>());
		};
		data.return_type = variant_type_of<std::remove_cvref_t<R>>();
		data.has_return = !std::is_void_v<R>;
		// A change to one of these reaches everyone who holds it; other values change only in place.
		data.is_const = !std::is_same_v<Self, Array> && !std::is_same_v<Self, Dictionary>;
		((data.args[data.arg_count++].type = variant_type_of<std::remove_cvref_t<Args>>()), ...);
		return data;
	}

	template <typename F>
	static constexpr FuncData method(const char *p_name, F p_function, std::initializer_list<const char *> p_arg_names = {},
			std::initializer_list<DefaultValue> p_defaults = {}) {
		FuncData data = describe(&F::operator());
		data.name = p_name;
		ArgData *arg = data.args;
		for (const char *name : p_arg_names) {
			(arg++)->name = name;
		}
		for (const DefaultValue &value : p_defaults) {
			data.defaults[data.default_count++] = value;
		}
		return data;
	}
};
