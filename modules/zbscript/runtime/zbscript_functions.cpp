/*
 * Runs and describes the language's built-in functions from one table, in which a function's
 * number is the index of its row. `call` checks the number of arguments and hands them to the
 * row's implementation. Whether the parser may compute a call, and the signature that `get_info`
 * builds, come from the same row. Argument types are described but not checked here, so they are
 * left to the implementations.
 */
#include "modules/zbscript/runtime/zbscript_functions.h"

#include "core/variant/property_info.h"
#include "modules/zbscript/runtime/zbscript_functions_internal.h"

#include <iterator>

namespace {

using namespace ScriptFunctions;

constexpr Variant::Type NIL = Variant::NIL, BOOL = Variant::BOOL, INT = Variant::INT, REAL = Variant::REAL, STRING = Variant::STRING,
						VECTOR2 = Variant::VECTOR2, OBJECT = Variant::OBJECT, COLOR = Variant::COLOR, DICTIONARY = Variant::DICTIONARY,
						ARRAY = Variant::ARRAY, BYTES = Variant::POOL_BYTE_ARRAY;

enum : uint8_t {
	// Calls with constant arguments are computed by the parser.
	FOLDS = 1,
	// The signature is then reported without arguments. The limits still hold in `call`: `range`
	// is variadic here and yet takes only one to three.
	VARIADIC = 2,
	// Nil as the return type alone would read as no result. `str2var` has this flag, `print` does
	// not.
	RETURNS_ANY = 4,
	// The arguments of type nil are marked as taking any value.
	TAKES_ANY = 8,
};

// Serves `get_info` only; `call` never compares a value with it.
struct Argument {
	const char *name = nullptr;
	Variant::Type type = NIL;
};

// In the order of `ZBScriptFunctions::Function`.
struct Entry {
	const char *name;
	// Runs only after the count was checked, so it can rely on `min_args` arguments being there,
	// but not on their types.
	Implementation implementation;
	int8_t min_args;
	// -1 for any number.
	int8_t max_args;
	uint8_t flags;
	Variant::Type returns;
	// Room for the longest signature, that of `range_lerp`. `get_info` reads the first `max_args`
	// of them, so a row that is not variadic cannot have a maximum above five.
	Argument arguments[5];
	// Stays empty when the result is no object, or when no particular class is named for it, as
	// with `instance_from_id`.
	const char *return_class = "";
};

// Rows are found by position alone, so a new function needs its row at the place of its
// enumerator. The name is what scripts write and can differ from the implementation's: `typeof`
// runs `type_of`, `char` runs `character`. Functions such as `print` and `randi` must not have
// `FOLDS`, because the parser would then run them once in place of each call.
constexpr Entry ENTRIES[] = {
	{ "sin", sin, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "cos", cos, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "tan", tan, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "sinh", sinh, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "cosh", cosh, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "tanh", tanh, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "asin", asin, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "acos", acos, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "atan", atan, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "atan2", atan2, 2, 2, FOLDS, REAL, { { "y", REAL }, { "x", REAL } } },
	{ "sqrt", sqrt, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "fmod", fmod, 2, 2, FOLDS, REAL, { { "a", REAL }, { "b", REAL } } },
	{ "fposmod", fposmod, 2, 2, FOLDS, REAL, { { "a", REAL }, { "b", REAL } } },
	{ "posmod", posmod, 2, 2, FOLDS, INT, { { "a", INT }, { "b", INT } } },
	{ "floor", floor, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "ceil", ceil, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "round", round, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "abs", abs, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "sign", sign, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "pow", pow, 2, 2, FOLDS, REAL, { { "base", REAL }, { "exp", REAL } } },
	{ "log", log, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "exp", exp, 1, 1, FOLDS, REAL, { { "s", REAL } } },
	{ "is_nan", is_nan, 1, 1, FOLDS, BOOL, { { "s", REAL } } },
	{ "is_inf", is_inf, 1, 1, FOLDS, BOOL, { { "s", REAL } } },
	{ "is_equal_approx", is_equal_approx, 2, 2, 0, BOOL, { { "a", REAL }, { "b", REAL } } },
	{ "is_zero_approx", is_zero_approx, 1, 1, 0, BOOL, { { "s", REAL } } },
	{ "ease", ease, 2, 2, FOLDS, REAL, { { "s", REAL }, { "curve", REAL } } },
	{ "decimals", decimals, 1, 1, FOLDS, INT, { { "step", REAL } } },
	{ "step_decimals", step_decimals, 1, 1, FOLDS, INT, { { "step", REAL } } },
	{ "stepify", stepify, 2, 2, FOLDS, REAL, { { "s", REAL }, { "step", REAL } } },
	{ "lerp", lerp, 3, 3, FOLDS | RETURNS_ANY, NIL, { { "from", NIL }, { "to", NIL }, { "weight", REAL } } },
	{ "lerp_angle", lerp_angle, 3, 3, 0, REAL, { { "from", REAL }, { "to", REAL }, { "weight", REAL } } },
	{ "inverse_lerp", inverse_lerp, 3, 3, FOLDS, REAL, { { "from", REAL }, { "to", REAL }, { "weight", REAL } } },
	{ "range_lerp", range_lerp, 5, 5, FOLDS, REAL,
			{ { "value", REAL }, { "istart", REAL }, { "istop", REAL }, { "ostart", REAL }, { "ostop", REAL } } },
	{ "smoothstep", smoothstep, 3, 3, FOLDS, REAL, { { "from", REAL }, { "to", REAL }, { "s", REAL } } },
	{ "move_toward", move_toward, 3, 3, FOLDS, REAL, { { "from", REAL }, { "to", REAL }, { "delta", REAL } } },
	{ "dectime", dectime, 3, 3, FOLDS, REAL, { { "value", REAL }, { "amount", REAL }, { "step", REAL } } },
	{ "randomize", randomize, 0, 0, 0, NIL, {} },
	{ "randi", randi, 0, 0, 0, INT, {} },
	{ "randf", randf, 0, 0, 0, REAL, {} },
	{ "rand_range", rand_range, 2, 2, 0, REAL, { { "from", REAL }, { "to", REAL } } },
	{ "seed", seed, 1, 1, 0, NIL, { { "seed", INT } } },
	{ "rand_seed", rand_seed, 1, 1, 0, ARRAY, { { "seed", INT } } },
	{ "deg2rad", deg2rad, 1, 1, FOLDS, REAL, { { "deg", REAL } } },
	{ "rad2deg", rad2deg, 1, 1, FOLDS, REAL, { { "rad", REAL } } },
	{ "linear2db", linear2db, 1, 1, FOLDS, REAL, { { "nrg", REAL } } },
	{ "db2linear", db2linear, 1, 1, FOLDS, REAL, { { "db", REAL } } },
	{ "polar2cartesian", polar2cartesian, 2, 2, FOLDS, VECTOR2, { { "r", REAL }, { "th", REAL } } },
	{ "cartesian2polar", cartesian2polar, 2, 2, FOLDS, VECTOR2, { { "x", REAL }, { "y", REAL } } },
	{ "wrapi", wrapi, 3, 3, FOLDS, INT, { { "value", INT }, { "min", INT }, { "max", INT } } },
	{ "wrapf", wrapf, 3, 3, FOLDS, REAL, { { "value", REAL }, { "min", REAL }, { "max", REAL } } },
	{ "max", max, 2, 2, FOLDS, REAL, { { "a", REAL }, { "b", REAL } } },
	{ "min", min, 2, 2, FOLDS, REAL, { { "a", REAL }, { "b", REAL } } },
	{ "clamp", clamp, 3, 3, FOLDS, REAL, { { "value", REAL }, { "min", REAL }, { "max", REAL } } },
	{ "nearest_po2", nearest_po2, 1, 1, FOLDS, INT, { { "value", INT } } },
	{ "weakref", weakref, 1, 1, 0, OBJECT, { { "obj", OBJECT } }, "WeakRef" },
	{ "funcref", funcref, 2, 2, 0, OBJECT, { { "instance", OBJECT }, { "funcname", STRING } }, "FuncRef" },
	{ "convert", convert, 2, 2, FOLDS | RETURNS_ANY | TAKES_ANY, NIL, { { "what", NIL }, { "type", INT } } },
	{ "typeof", type_of, 1, 1, FOLDS | TAKES_ANY, INT, { { "what", NIL } } },
	{ "type_exists", type_exists, 1, 1, FOLDS, BOOL, { { "type", STRING } } },
	{ "char", character, 1, 1, FOLDS, STRING, { { "code", INT } } },
	{ "ord", ord, 1, 1, FOLDS, INT, { { "char", STRING } } },
	{ "str", str, 1, -1, FOLDS | VARIADIC, STRING, {} },
	{ "print", print, 0, -1, VARIADIC, NIL, {} },
	{ "printt", printt, 0, -1, VARIADIC, NIL, {} },
	{ "prints", prints, 0, -1, VARIADIC, NIL, {} },
	{ "printerr", printerr, 0, -1, VARIADIC, NIL, {} },
	{ "printraw", printraw, 0, -1, VARIADIC, NIL, {} },
	{ "print_debug", print_debug, 0, -1, VARIADIC, NIL, {} },
	{ "push_error", push_error, 1, 1, 0, NIL, { { "message", STRING } } },
	{ "push_warning", push_warning, 1, 1, 0, NIL, { { "message", STRING } } },
	{ "var2str", var2str, 1, 1, TAKES_ANY, STRING, { { "var", NIL } } },
	{ "str2var", str2var, 1, 1, RETURNS_ANY, NIL, { { "string", STRING } } },
	{ "var2bytes", var2bytes, 1, 2, TAKES_ANY, BYTES, { { "var", NIL }, { "full_objects", BOOL } } },
	{ "bytes2var", bytes2var, 1, 2, RETURNS_ANY, NIL, { { "bytes", BYTES }, { "allow_objects", BOOL } } },
	{ "range", range, 1, 3, VARIADIC, ARRAY, {} },
	{ "load", load, 1, 1, 0, OBJECT, { { "path", STRING } }, "Resource" },
	{ "inst2dict", inst2dict, 1, 1, 0, DICTIONARY, { { "inst", OBJECT } } },
	{ "dict2inst", dict2inst, 1, 1, 0, OBJECT, { { "dict", DICTIONARY } } },
	{ "validate_json", validate_json, 1, 1, 0, STRING, { { "json", STRING } } },
	{ "parse_json", parse_json, 1, 1, RETURNS_ANY, NIL, { { "json", STRING } } },
	{ "to_json", to_json, 1, 1, TAKES_ANY, STRING, { { "var", NIL } } },
	{ "hash", hash, 1, 1, TAKES_ANY, INT, { { "var", NIL } } },
	{ "Color8", color8, 3, 4, FOLDS, COLOR, { { "r8", INT }, { "g8", INT }, { "b8", INT }, { "a8", INT } } },
	{ "ColorN", color_named, 1, 2, 0, COLOR, { { "name", STRING }, { "alpha", REAL } } },
	{ "print_stack", print_stack, 0, 0, 0, NIL, {} },
	{ "get_stack", get_stack, 0, 0, 0, ARRAY, {} },
	{ "instance_from_id", instance_from_id, 1, 1, 0, OBJECT, { { "instance_id", INT } } },
	{ "len", len, 1, 1, FOLDS | TAKES_ANY, INT, { { "var", NIL } } },
	{ "is_instance_valid", is_instance_valid, 1, 1, 0, BOOL, { { "instance", OBJECT } } },
};
// Catches a missing or surplus row, but not two rows that changed places.
static_assert(std::size(ENTRIES) == ZBScriptFunctions::FUNC_MAX);

// The value of an optional last argument.
Variant get_default_argument(ZBScriptFunctions::Function p_func) {
	switch (p_func) {
		// Opaque in both cases: `Color8` counts alpha as an integer up to 255, `ColorN` as a real
		// up to 1.
		case ZBScriptFunctions::FUNC_COLOR8: return 255;
		case ZBScriptFunctions::FUNC_COLORN: return 1.0;
		// Fits `var2bytes` and `bytes2var`, whose optional argument is a boolean. A new function
		// with another kind of optional argument needs its own case.
		default: return false;
	}
}

bool fail_count(Variant::CallError::Error p_error, int p_count, Variant &r_ret, Variant::CallError &r_error) {
	r_error.error = p_error;
	// Here the field carries the expected count, which `get_call_error_text` prints as "Expected 2
	// arguments." for `atan2` called with one.
	r_error.argument = p_count;
	// Clears the result, so that the caller does not take an older value for that of the failed
	// call.
	r_ret = Variant();
	return false;
}

} // namespace

const char *ZBScriptFunctions::get_func_name(Function p_func) {
	FAIL_INDEX_V(p_func, FUNC_MAX, "");
	return ENTRIES[p_func].name;
}

void ZBScriptFunctions::call(Function p_func, const Variant **p_args, int p_arg_count, Variant &r_ret, Variant::CallError &r_error) {
	// Success is the starting point; the implementation receives the same record and can replace
	// it.
	r_error.error = Variant::CallError::CALL_OK;
	// As an unsigned number a negative value becomes very large, so one comparison covers both
	// ends of the table.
	if (unlikely(uint32_t(p_func) >= FUNC_MAX)) {
		FAIL_IF(p_func == FUNC_MAX);
		return;
	}
	const Entry &entry = ENTRIES[p_func];
	if (unlikely(p_arg_count < entry.min_args)) {
		fail_count(Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, entry.min_args, r_ret, r_error);
	} else if (unlikely(entry.max_args >= 0 && p_arg_count > entry.max_args)) {
		// A negative maximum means no limit, so `print` never comes here, while `Color8` with five
		// arguments fails with 4 as the expected count.
		fail_count(Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS, entry.max_args, r_ret, r_error);
	} else {
		entry.implementation({ p_args, p_arg_count, r_ret, r_error });
	}
}

// The range check has to come first, as it guards the read of the table. `&` binds tighter than
// `&&`, so the flag is tested on its own.
bool ZBScriptFunctions::is_constant_foldable(Function p_func) { return uint32_t(p_func) < FUNC_MAX && ENTRIES[p_func].flags & FOLDS; }

MethodInfo ZBScriptFunctions::get_info(Function p_func) {
	FAIL_IF_V(uint32_t(p_func) >= FUNC_MAX, MethodInfo());
	const Entry &entry = ENTRIES[p_func];
	MethodInfo info(entry.returns, entry.name);
	info.return_value.class_name = entry.return_class;
	if (entry.flags & RETURNS_ANY) {
		info.return_value.usage |= PROPERTY_USAGE_ANY_TYPE;
	}
	if (entry.flags & VARIADIC) {
		info.flags |= METHOD_FLAG_VARIADIC;
		// Leaving here keeps the limits of a variadic row from being read as a signature. `range`,
		// with 1 and 3, would otherwise get three nameless arguments and a default.
		return info;
	}
	for (int i = 0; i < entry.max_args; ++i) {
		PropertyInfo argument(entry.arguments[i].type, entry.arguments[i].name);
		// Only nil arguments are marked: `convert` marks `what` but not `type`, which is an
		// integer. `lerp` lacks the flag, so its nil arguments stay unmarked.
		if (argument.type == NIL && entry.flags & TAKES_ANY) {
			argument.usage |= PROPERTY_USAGE_ANY_TYPE;
		}
		info.args.push_back(argument);
	}
	if (entry.max_args > entry.min_args) {
		// A single default is added, so a row may have at most one optional argument, its last.
		// This only describes the value: `call` passes on just the arguments it was given, and the
		// implementation has to deal with a missing one.
		info.default_args.push_back(get_default_argument(p_func));
	}
	return info;
}
