// The registry's record of one script-visible native method. `call` takes `Variant`s, checks and converts them; `ptrcall`
// takes native values and checks nothing.
//
// Only what depends on a signature is a template: a table that describes the types and two small functions that unpack the
// arguments. Checks, defaults and queries are compiled once. Built during class registration, immutable afterwards, owned by
// `ClassDB`; any thread may call through it.
#pragma once

#include "core/object/type_info.h"

// The typed subclasses pass their table and unpacking functions to the protected constructor, and
// the base reaches typed code through those pointers alone. Variadic methods override the virtual
// functions instead.
class MethodBind {
public:
	// The property info is a function, so the table can be a compile-time constant and the strings
	// are built when somebody asks.
	struct TypeDescription {
		Variant::Type type;
		uint8_t metadata;
		PropertyInfo (*property_info)();
	};

protected:
	// `p_args` holds every argument. `r_ret` is never null and starts nil.
	using Invoke = void (*)(const MethodBind *p_bind, Object *p_object, const Variant *const *p_args, Variant *r_ret);
	using InvokePtr = void (*)(const MethodBind *p_bind, Object *p_object, const void *const *p_args, void *r_ret);

	// Sizes the local pointer array that `call` fills with defaults. `MethodBindTyped` refuses
	// longer signatures at compile time, so that array can't overflow.
	static constexpr int MAX_ARGUMENTS = 16;

	int method_id;
	// The const and variadic bits needn't be stored here; `get_hint_flags` adds them from the
	// method's own properties.
	uint32_t hint_flags = METHOD_FLAGS_DEFAULT;
	StringName name;
	// The last parameter's default comes first.
	Vector<Variant> default_arguments;
	// Kept equal to the size of `default_arguments` by `set_default_arguments`. `call` subtracts
	// it from `argument_count` to find how many arguments are required.
	int default_argument_count = 0;
	// For variadic methods this counts the declared leading parameters, not what a caller may
	// pass.
	int argument_count = 0;
	bool is_const_method = false;
	bool has_return_value = false;
	// The result's, then each parameter's; null for variadic methods.
	const TypeDescription *types = nullptr;
	Vector<StringName> argument_names;
	// Names the class in messages, and is the token that an object must match before `call` casts
	// it.
	ClassMarker *instance_class;
	Invoke invoke = nullptr;
	InvokePtr invoke_ptr = nullptr;

	MethodBind(ClassMarker *p_instance_class, const TypeDescription *p_types, int p_argument_count, bool p_const, bool p_returns,
			Invoke p_invoke, InvokePtr p_invoke_ptr);

public:
	virtual ~MethodBind() = default;
	MethodBind(const MethodBind &) = delete;
	MethodBind &operator=(const MethodBind &) = delete;

	// `p_args` must hold at least `p_arg_count` valid pointers. On a failed check the result is
	// nil and `r_error` tells why; the native method hasn't run.
	virtual Variant call(Object *p_object, const Variant **p_args, int p_arg_count, Variant::CallError &r_error) const;
	// Defaults aren't filled in here, so `p_args` needs a pointer for each parameter.
	virtual void ptrcall(Object *p_object, const void **p_args, void *r_ret) const;
	virtual bool is_vararg() const { return false; }
	// -1 is the result.
	virtual PropertyInfo gen_argument_type_info(int p_argument) const;
	virtual Variant::Type gen_argument_type(int p_argument) const;
	int get_argument_metadata(int p_argument) const;

	int get_method_id() const { return method_id; }
	const StringName &get_name() const { return name; }
	void set_name(const StringName &p_name) { name = p_name; }
	String get_instance_class() const { return instance_class->name; }
	ClassMarker *get_instance_class_marker() const { return instance_class; }
	bool is_const() const { return is_const_method; }
	bool has_return() const { return has_return_value; }
	int get_argument_count() const { return argument_count; }
	Variant::Type get_argument_type(int p_argument) const;
	PropertyInfo get_argument_info(int p_argument) const;
	PropertyInfo get_return_info() const { return gen_argument_type_info(-1); }
	void set_argument_names(const Vector<StringName> &p_names) { argument_names = p_names; }
	// The list has to come in the stored order, last parameter first; it isn't reversed here.
	void set_default_arguments(const Vector<Variant> &p_defaults);
	int get_default_argument_count() const { return default_argument_count; }
	bool has_default_argument(int p_argument) const;
	Variant get_default_argument(int p_argument) const;
	void set_hint_flags(uint32_t p_flags) { hint_flags = p_flags; }
	uint32_t get_hint_flags() const;
};

// One instance exists per signature: `T` is the class, `R` the result and `P` the parameters.
// `IsConst` picks the matching member pointer type.
template <typename T, typename R, bool IsConst, typename... P>
class MethodBindTyped final : public MethodBind {
	static_assert(
			std::is_same_v<typename T::self_type, T>, "The method would be registered for a parent class: this one lacks its class macro.");

public:
	using Method = std::conditional_t<IsConst, R (T::*)(P...) const, R (T::*)(P...)>;

private:
	Method _method;

	// For a method that returns void and takes two parameters this has three entries: the void
	// result keeps its place at 0, so the parameter offset is the same for all signatures.
	static constexpr TypeDescription TYPES[] = {
		{ TypeInfoOf<R>::type(), uint8_t(TypeInfoOf<R>::metadata()), &TypeInfoOf<R>::property_info },
		{ TypeInfoOf<P>::type(), uint8_t(TypeInfoOf<P>::metadata()), &TypeInfoOf<P>::property_info }...,
	};

	// The index sequence pairs each parameter type with its position. For two parameters the pack
	// expands to conversions of `*p_args[0]` and `*p_args[1]`.
	template <size_t... I>
	static ALWAYS_INLINE void _invoke(
			const MethodBind *p_bind, Object *p_object, const Variant *const *p_args, Variant *r_ret, std::index_sequence<I...>) {
		// The cast holds because this function is passed to the base by this class's own
		// constructor, so `p_bind` has exactly this type.
		const Method method = static_cast<const MethodBindTyped *>(p_bind)->_method;
		if constexpr (std::is_void_v<R>) {
			(static_cast<T *>(p_object)->*method)(VariantCast<P>::from(*p_args[I])...);
		} else {
			// Constructs over the existing value without destroying it. That loses nothing because
			// the result starts nil; passing a filled `Variant` would leak what it held.
			new (r_ret) Variant(VariantCast<R>::to((static_cast<T *>(p_object)->*method)(VariantCast<P>::from(*p_args[I])...)));
		}
	}
	// The same expansion for native values. Each slot is read as its parameter's type unchecked,
	// and a void method leaves `r_ret` untouched.
	template <size_t... I>
	static ALWAYS_INLINE void _invoke_ptr(
			const MethodBind *p_bind, Object *p_object, const void *const *p_args, void *r_ret, std::index_sequence<I...>) {
		const Method method = static_cast<const MethodBindTyped *>(p_bind)->_method;
		if constexpr (std::is_void_v<R>) {
			(static_cast<T *>(p_object)->*method)(PtrSlot<P>::read(p_args[I])...);
		} else {
			PtrSlot<R>::write((static_cast<T *>(p_object)->*method)(PtrSlot<P>::read(p_args[I])...), r_ret);
		}
	}
	// These two wrappers have the plain signatures that fit `Invoke` and `InvokePtr`, and supply
	// the index sequence that the templates need.
	static void _invoke_variants(const MethodBind *p_bind, Object *p_object, const Variant *const *p_args, Variant *r_ret) {
		_invoke(p_bind, p_object, p_args, r_ret, std::index_sequence_for<P...>());
	}
	static void _invoke_pointers(const MethodBind *p_bind, Object *p_object, const void *const *p_args, void *r_ret) {
		_invoke_ptr(p_bind, p_object, p_args, r_ret, std::index_sequence_for<P...>());
	}

public:
	explicit MethodBindTyped(Method p_method) :
			MethodBind(&T::_class_marker, TYPES, sizeof...(P), IsConst, !std::is_void_v<R>, &_invoke_variants, &_invoke_pointers),
			_method(p_method) {
		static_assert(sizeof...(P) <= MAX_ARGUMENTS);
	}
};

// The signature is deduced from the member pointer. The caller owns the new binding.
template <typename T, typename R, typename... P>
MethodBind *create_method_bind(R (T::*p_method)(P...)) {
	return memnew((MethodBindTyped<T, R, false, P...>)(p_method));
}
// A const member function has a different pointer type, so it needs its own overload; this is
// where constness gets recorded.
template <typename T, typename R, typename... P>
MethodBind *create_method_bind(R (T::*p_method)(P...) const) {
	return memnew((MethodBindTyped<T, R, true, P...>)(p_method));
}

// A method that takes any number of arguments and looks at them itself.
class MethodBindVarArg : public MethodBind {
protected:
	// Stands in for the type table: the queries for the result and the declared parameters read
	// it.
	MethodInfo arguments;

	MethodBindVarArg(ClassMarker *p_instance_class, const MethodInfo &p_info, bool p_return_nil_is_variant);

public:
	void ptrcall(Object *p_object, const void **p_args, void *r_ret) const override;
	bool is_vararg() const override { return true; }
	PropertyInfo gen_argument_type_info(int p_argument) const override;
	Variant::Type gen_argument_type(int p_argument) const override { return gen_argument_type_info(p_argument).type; }
};

template <typename T>
class MethodBindVarArgTyped final : public MethodBindVarArg {
public:
	using Method = Variant (T::*)(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

private:
	Method _method;

public:
	MethodBindVarArgTyped(Method p_method, const MethodInfo &p_info, bool p_return_nil_is_variant) :
			MethodBindVarArg(&T::_class_marker, p_info, p_return_nil_is_variant), _method(p_method) {}

	// Success is set first, so the method has to write `r_error` only when it rejects its
	// arguments.
	Variant call(Object *p_object, const Variant **p_args, int p_arg_count, Variant::CallError &r_error) const override {
		r_error.error = Variant::CallError::CALL_OK;
		return (static_cast<T *>(p_object)->*_method)(p_args, p_arg_count, r_error);
	}
};
