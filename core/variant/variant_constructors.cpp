/*
 * Makes a value of a given type from a list of arguments and lists the ways to do so. Constructors
 * are functions without captures, turned at compile time into rows with a type, argument types and
 * a plain function pointer. `construct` handles no argument and a single convertible one by itself
 * and goes to the rows for the rest, choosing by argument count. The rows must stay sorted by
 * type, since `FIRST_CONSTRUCTORS` marks off each type's share only by where it begins.
 */
#include "core/variant/variant_call.h"

#include <array>
#include <span>

using ConstructFunc = void (*)(Variant &r_ret, const Variant **p_args);

// `args` has room for four, which the longest constructors fill; one with more needs a larger
// array.
struct ConstructData {
	Variant::Type type = Variant::NIL;
	ConstructFunc func = nullptr;
	int arg_count = 0;
	_VariantCall::ArgData args[4];
};

// `F()` makes the function anew from its type, which works only because it captures nothing.
// Argument `I` is converted to the parameter at the same place.
template <typename F, typename... Args, size_t... I>
static void construct_from(Variant &r_ret, const Variant **p_args, std::index_sequence<I...>) {
	r_ret = Variant(F()(_VariantCall::argument<Args>(*p_args[I])...));
}

// The parameters are handled from left to right, with `arg_count` as the index of the current one
// and in the end their number. There must be a name for each parameter, as one is read for each.
template <typename F, typename R, typename... Args>
static constexpr ConstructData describe(R (F::*)(Args...) const, const char *const *p_arg_names) {
	ConstructData data;
	data.type = variant_type_of<R>();
	data.func = [](Variant &r_ret, const Variant **p_args) {
		construct_from<F, Args...>(r_ret, p_args, std::index_sequence_for<Args...>());
	};
	((data.args[data.arg_count] = { p_arg_names[data.arg_count], variant_type_of<std::remove_cvref_t<Args>>() }, ++data.arg_count), ...);
	return data;
}

template <typename F>
static constexpr ConstructData constructor(std::initializer_list<const char *> p_arg_names, F p_function) {
	return describe(&F::operator(), p_arg_names.begin());
}

// In the order of their types. Among those of one type the first with the right number of arguments is the one that is called.
static constexpr ConstructData CONSTRUCTORS[] = {
	constructor({ "x", "y" }, [](real_t x, real_t y) { return Vector2(x, y); }),
	constructor({ "position", "size" }, [](const Vector2 &position, const Vector2 &size) { return Rect2(position, size); }),
	constructor(
			{ "x", "y", "width", "height" }, [](real_t x, real_t y, real_t width, real_t height) { return Rect2(x, y, width, height); }),
	constructor({ "x", "y", "z" }, [](real_t x, real_t y, real_t z) { return Vector3(x, y, z); }),
	constructor({ "rotation", "position" }, [](real_t rotation, const Vector2 &position) { return Transform2D(rotation, position); }),
	constructor({ "x_axis", "y_axis", "origin" },
			[](const Vector2 &x_axis, const Vector2 &y_axis, const Vector2 &origin) { return Transform2D(x_axis, y_axis, origin); }),
	constructor({ "a", "b", "c", "d" }, [](real_t a, real_t b, real_t c, real_t d) { return Plane(a, b, c, d); }),
	constructor({ "v1", "v2", "v3" }, [](const Vector3 &v1, const Vector3 &v2, const Vector3 &v3) { return Plane(v1, v2, v3); }),
	constructor({ "normal", "d" }, [](const Vector3 &normal, real_t d) { return Plane(normal, d); }),
	constructor({ "x", "y", "z", "w" }, [](real_t x, real_t y, real_t z, real_t w) { return Quat(x, y, z, w); }),
	constructor({ "axis", "angle" }, [](const Vector3 &axis, real_t angle) { return Quat(axis, angle); }),
	constructor({ "euler" }, [](const Vector3 &euler) { return Quat(euler); }),
	constructor({ "position", "size" }, [](const Vector3 &position, const Vector3 &size) { return AABB(position, size); }),
	constructor({ "x_axis", "y_axis", "z_axis" },
			[](const Vector3 &x_axis, const Vector3 &y_axis, const Vector3 &z_axis) {
				// The axes are columns, whereas the nine numbers of a `Basis` run row by row.
				return Basis::from_columns(x_axis, y_axis, z_axis);
			}),
	constructor({ "axis", "phi" }, [](const Vector3 &axis, real_t phi) { return Basis(axis, phi); }),
	constructor({ "x_axis", "y_axis", "z_axis", "origin" },
			[](const Vector3 &x_axis, const Vector3 &y_axis, const Vector3 &z_axis, const Vector3 &origin) {
				return Transform(Basis::from_columns(x_axis, y_axis, z_axis), origin);
			}),
	constructor({ "basis", "origin" }, [](const Basis &basis, const Vector3 &origin) { return Transform(basis, origin); }),
	constructor({ "r", "g", "b", "a" }, [](real_t r, real_t g, real_t b, real_t a) { return Color(r, g, b, a); }),
	constructor({ "r", "g", "b" }, [](real_t r, real_t g, real_t b) { return Color(r, g, b); }),
};

// Where the constructors of each type begin; those of the next type end them.
static constexpr auto FIRST_CONSTRUCTORS = [] {
	// The extra element gives the last type an end as well.
	std::array<uint8_t, Variant::VARIANT_MAX + 1> first = {};
	for (const ConstructData &data : CONSTRUCTORS) {
		// Each constructor moves the start of all later types by one. With one for Vector2 and two
		// for Rect2, those of Rect2 start at 1 and end at 3. A type without any starts where the
		// next one does, so its span is empty.
		for (int type = data.type + 1; type <= Variant::VARIANT_MAX; ++type) {
			++first[type];
		}
	}
	return first;
}();

// `p_type` must be below VARIANT_MAX; both callers check it first.
static std::span<const ConstructData> constructors_of(Variant::Type p_type) {
	return { CONSTRUCTORS + FIRST_CONSTRUCTORS[p_type], CONSTRUCTORS + FIRST_CONSTRUCTORS[p_type + 1] };
}

// This and `convert` are for every type but nil.
static Variant make_default(Variant::Type p_type) {
	return VariantOp::dispatch(p_type, []<typename T>() -> Variant {
		if constexpr (std::is_same_v<T, VariantOp::ObjectSlot>) {
			return static_cast<const Object *>(nullptr);
		} else {
			return T();
		}
	});
}

static Variant convert(const Variant &p_value, Variant::Type p_type) {
	// Anything but text is read as a number, so the real 255.0 gives the same color as the integer
	// 255, where `operator Color` would give the default color.
	if (p_type == Variant::COLOR && p_value.get_type() != Variant::STRING) {
		return Color::hex(p_value);
	}
	return VariantOp::dispatch(p_type, [&]<typename T>() -> Variant {
		if constexpr (std::is_same_v<T, VariantOp::ObjectSlot>) {
			return static_cast<const Object *>(p_value.operator Object *());
		} else {
			// The operator is called by name, since a cast to `T` could also go through one of its
			// constructors and another conversion of `Variant`.
			return p_value.operator T();
		}
	});
}

Variant Variant::construct(Type p_type, const Variant **p_args, int p_argcount, CallError &r_error, bool p_strict) {
	// Set ahead of the range check, which returns at once for a bad type.
	r_error.error = CallError::CALL_ERROR_INVALID_METHOD;
	FAIL_INDEX_V(p_type, VARIANT_MAX, Variant());

	r_error.error = CallError::CALL_OK;
	if (p_argcount == 0) {
		return p_type == NIL ? Variant() : make_default(p_type);
	}
	if (p_argcount == 1) {
		const Variant &from = *p_args[0];
		if (from._type == p_type) {
			return from;
		}
		// With `p_strict`, a pair that `can_convert` refuses falls through to the constructors: a
		// Quat from a VECTOR3 reaches the one that takes `euler`. Otherwise every single argument
		// ends here.
		if (!p_strict || can_convert(from._type, p_type)) {
			return p_type == NIL ? Variant() : convert(from, p_type);
		}
	}

	Variant ret;
	for (const ConstructData &data : constructors_of(p_type)) {
		if (data.arg_count == p_argcount) {
			if (_VariantCall::check_args(data.args, p_args, p_argcount, r_error)) {
				data.func(ret, p_args);
			}
			// Wrong argument types end the search too; `check_args` has then set the error and
			// `ret` is still nil.
			return ret;
		}
	}
	// The error was set to CALL_OK above, so finding no constructor has to be reported here.
	r_error.error = CallError::CALL_ERROR_INVALID_METHOD;
	return ret;
}

// Lists the rows first, then a constructor with one argument for each other type that
// `can_convert` accepts, the same test a strict `construct` makes. For Quat the row with `euler`
// comes first and the one from BASIS after it. The forms without arguments and from the same type
// are left out.
void Variant::get_constructor_list(Type p_type, List<MethodInfo> *p_list) {
	FAIL_INDEX(p_type, VARIANT_MAX);
	const String type_name = get_type_name(p_type);
	for (const ConstructData &data : constructors_of(p_type)) {
		MethodInfo info(p_type, type_name);
		for (int i = 0; i < data.arg_count; ++i) {
			info.args.push_back(PropertyInfo(data.args[i].type, data.args[i].name));
		}
		p_list->push_back(info);
	}
	for (int from = 0; from < VARIANT_MAX; ++from) {
		if (from != p_type && can_convert(Type(from), p_type)) {
			p_list->push_back(MethodInfo(p_type, type_name, PropertyInfo(Type(from), "from")));
		}
	}
}
