// The functions that expressions can call: a table in the order of their numbers.
#include "core/algorithms/expression.h"
#include "core/engine/os.h"
#include "core/formats/marshalls.h"
#include "core/formats/variant_parser.h"
#include "core/object/class_db.h"
#include "core/object/func_ref.h"
#include "core/text/print_string.h"
#include "core/translation/translation.h"

namespace {

// What one call works with. The arguments are borrowed, and result and error go straight to the
// places of whoever calls. Functions return nothing: they call `fail` and leave, and the caller
// finds out from `error`.
struct Call {
	const Variant **args;
	Variant &ret;
	Variant::CallError &error;
	String &error_text;
	// Looked at only by `str2var` and `bytes2var`.
	bool is_for_script;

	// Returns false so that the checks below can end in it. Without a text, `error_text` keeps
	// what it had, and the caller has only the argument and the expected type to go by.
	bool fail(int p_argument, Variant::Type p_expected, const String &p_text = String()) {
		error.error = Variant::CallError::CALL_ERROR_INVALID_ARGUMENT;
		error.argument = p_argument;
		error.expected = p_expected;
		if (!p_text.empty()) {
			error_text = p_text;
		}
		return false;
	}
	// Takes integers and reals alike, but the error names REAL as the expected type, even for
	// functions that work on integers.
	bool check_number(int p_argument) { return args[p_argument]->is_num() || fail(p_argument, Variant::REAL); }
	// The type must match exactly; nothing is converted.
	bool check_type(int p_argument, Variant::Type p_type) { return args[p_argument]->get_type() == p_type || fail(p_argument, p_type); }
};

// `call` is a plain function pointer and carries no state, so whatever an entry needs must be in
// its types or in the Call.
struct BuiltinFunc {
	const char *name;
	int argument_count;
	// Gets as many arguments as it takes. Leaves the result nil when there is none.
	void (*call)(Call &r_call);
};

// Arguments that arrive as numbers must be numbers; all others are taken as they come.
template <typename F, typename R, typename... Args, size_t... I>
void call_function(Call &r_call, std::index_sequence<I...>) {
	// Checks from left to right and stops at the first wrong argument, so that is the one the
	// error names. Parameters such as `const String &` aren't arithmetic and pass unchecked. With
	// no parameters the condition is true, so `randi` just runs.
	if ((... && (!std::is_arithmetic_v<Args> || r_call.check_number(I)))) {
		if constexpr (std::is_void_v<R>) {
			F()(VariantCast<Args>::from(*r_call.args[I])...);
		} else {
			r_call.ret = F()(VariantCast<Args>::from(*r_call.args[I])...);
		}
	}
}

// Result and parameter types are read off the call operator, so the count can't differ from the
// lambda: `pow` takes two doubles and gets an `argument_count` of 2.
template <typename F, typename R, typename... Args>
constexpr BuiltinFunc describe(const char *p_name, R (F::*)(Args...) const) {
	return { p_name, sizeof...(Args), [](Call &r_call) { call_function<F, R, Args...>(r_call, std::index_sequence_for<Args...>()); } };
}

// Only the type of the lambda is used; `call_function` makes a new one with `F()`, which works
// only without captures. A lambda with `auto` parameters has no single call operator to point at
// and needs `number_func`.
template <typename F>
constexpr BuiltinFunc func(const char *p_name, F) {
	return describe(p_name, &F::operator());
}

template <typename F, size_t... I>
void call_number_function(Call &r_call, std::index_sequence<I...>) {
	if (!(... && r_call.check_number(I))) {
		return;
	}
	// One real among the arguments turns all of them into floats. `max(2, 3)` gives the integer 3,
	// but `max(16777217, 0.5)` gives 16777216.0, since a float can't hold the odd number.
	if ((... && (r_call.args[I]->get_type() == Variant::INT))) {
		r_call.ret = F()(VariantCast<int64_t>::from(*r_call.args[I])...);
	} else {
		r_call.ret = F()(VariantCast<float>::from(*r_call.args[I])...);
	}
}

// Works on integers when all arguments are, otherwise in single precision.
template <int N, typename F>
constexpr BuiltinFunc number_func(const char *p_name, F) {
	// The count has to be spelled out as N, because it can't be read off a lambda with `auto`
	// parameters.
	return { p_name, N, [](Call &r_call) { call_number_function<F>(r_call, std::make_index_sequence<N>()); } };
}

// The remainder with the sign of the divisor: `posmod(-7, 3)` has the rest -1 and gives -1 + 3 =
// 2, while `posmod(7, -3)` has the rest 1 and gives 1 - 3 = -2.
void call_posmod(Call &r_call) {
	if (!r_call.check_number(0) || !r_call.check_number(1)) {
		return;
	}
	const int a = *r_call.args[0], b = *r_call.args[1];
	// Both cases are undefined for `%` and can end the program: a division by zero, and the lowest
	// integer by -1, whose quotient doesn't fit into an int.
	if (b == 0 || (a == INT32_MIN && b == -1)) {
		r_call.fail(1, Variant::INT);
		return;
	}
	const int rest = a % b;
	r_call.ret = (rest < 0 && b > 0) || (rest > 0 && b < 0) ? rest + b : rest;
}

// `abs` in the table chooses between these two by the type that `call_number_function` passes,
// float or int64_t.
float absolute(float p_value) { return std::abs(p_value); }
// The lowest integer has no counterpart and stays.
int64_t absolute(int64_t p_value) { return p_value < 0 ? int64_t(-uint64_t(p_value)) : p_value; }

// Sums may wrap around, hence the unsigned numbers.
int64_t wrap_int(int64_t p_value, int64_t p_min, int64_t p_max) {
	const int64_t range = int64_t(uint64_t(p_max) - uint64_t(p_min));
	// With a range of 0 the remainder below would divide by zero, and with -1 it could overflow. A
	// range of 1 or -1 holds only `p_min` anyway.
	if (range >= -1 && range <= 1) {
		return p_min;
	}
	int64_t offset = int64_t(uint64_t(p_value) - uint64_t(p_min)) % range;
	// The remainder has the sign of the offset, so a value on the wrong side of `p_min` is moved
	// by one range. `wrapi(-1, 0, 5)` has the offset -1, which becomes 4. Swapped bounds work as
	// well: `wrapi(6, 5, 0)` has the range -5 and the offset 1, which becomes -4 and gives 1.
	// `p_max` itself wraps to `p_min`.
	if (offset != 0 && (offset < 0) != (range < 0)) {
		offset += range;
	}
	return int64_t(uint64_t(p_min) + uint64_t(offset));
}

double wrap_real(double p_value, double p_min, double p_max) {
	const double range = p_max - p_min;
	// Takes away as many whole ranges as fit: `wrapf(370, 0, 360)` takes one and gives 10, and
	// `wrapf(-90, 0, 360)` takes -1 and gives 270. A range of almost nothing would divide by zero,
	// so `p_min` is returned.
	return std::abs(float(range)) < CMP_EPSILON2 ? p_min : p_value - range * std::floor((p_value - p_min) / range);
}

// The short way round.
double lerp_angle(double p_from, double p_to, double p_weight) {
	// In degrees, from 350 to 10: the difference is -340, twice that leaves -320 after whole
	// turns, and -320 + 340 = 20, the short way forwards. Half the weight gives 360; the result
	// isn't brought back into one turn.
	const double difference = std::fmod(p_to - p_from, Math_TAU);
	return p_from + (std::fmod(2 * difference, Math_TAU) - difference) * p_weight;
}

double smoothstep(double p_from, double p_to, double p_weight) {
	// Equal edges would divide by zero below, so the edge itself is returned.
	if (Math::is_equal_approx(real_t(p_from), real_t(p_to))) {
		return p_from;
	}
	// `p_weight` is a position between the two edges, not a share. `smoothstep(0, 10, 2.5)` has t
	// = 0.25 and gives 0.0625 * 2.5 = 0.15625. Positions outside the edges give 0 or 1.
	const double t = CLAMP((p_weight - p_from) / (p_to - p_from), 0.0, 1.0);
	return t * t * (3 - 2 * t);
}

void call_weakref(Call &r_call) {
	if (!r_call.check_type(0, Variant::OBJECT)) {
		return;
	}
	// A null object is no error: the result just stays nil.
	if (const Object *object = VariantCast<Object *>::from(*r_call.args[0])) {
		Ref<WeakRef> ref;
		ref.instance();
		ref->set_target_object(object);
		// Passed on as a reference, so that the result keeps the WeakRef alive when `ref` goes at
		// the end of the block.
		r_call.ret = ref.get_ref_ptr();
	}
}

void call_funcref(Call &r_call) {
	if (!r_call.check_type(0, Variant::OBJECT)) {
		return;
	}
	// The name may be a string or a node path. For anything else the error asks for a string.
	if (r_call.args[1]->get_type() != Variant::STRING && r_call.args[1]->get_type() != Variant::NODE_PATH) {
		r_call.fail(1, Variant::STRING);
		return;
	}
	Ref<FuncRef> ref;
	ref.instance();
	ref->set_instance(VariantCast<Object *>::from(*r_call.args[0]));
	ref->set_function(VariantCast<StringName>::from(*r_call.args[1]));
	r_call.ret = ref.get_ref_ptr();
}

void call_convert(Call &r_call) {
	if (!r_call.check_number(1)) {
		return;
	}
	const int type = *r_call.args[1];
	// The number comes from the formula, so it must be in range before it is cast to a type.
	if (type < 0 || type >= Variant::VARIANT_MAX) {
		r_call.fail(0, Variant::INT, tr("Invalid type argument to convert(), use TYPE_* constants."));
		return;
	}
	// `construct` writes to the error of the call itself, so a value that can't become this type
	// fails the call without a further check here.
	r_call.ret = Variant::construct(Variant::Type(type), r_call.args, 1, r_call.error);
}

void call_ord(Call &r_call) {
	if (!r_call.check_type(0, Variant::STRING)) {
		return;
	}
	const String text = *r_call.args[0];
	// Refuses empty text as well as longer text, so that the access below has its one character.
	// `ord("A")` gives 65.
	if (text.length() != 1) {
		r_call.fail(0, Variant::STRING, tr("Expected a string of length 1 (a character)."));
		return;
	}
	r_call.ret = text.ord_at(0);
}

void call_str2var(Call &r_call) {
	if (!r_call.check_type(0, Variant::STRING)) {
		return;
	}
	VariantParser::StreamString stream;
	stream.text = *r_call.args[0];
	stream.origin = r_call.is_for_script ? VariantParser::FROM_ANYBODY : VariantParser::FROM_FORMULA;
	String message;
	int line = 0;
	if (VariantParser::parse(&stream, r_call.ret, message, line) != OK) {
		// Replaces whatever the parser has left by the message. The message goes into the result,
		// not into `error_text`, so a caller who wants it has to read the result of the failed
		// call.
		r_call.ret = "Parse error at line " + String::num_int64(line) + ": " + message;
		r_call.fail(0, Variant::STRING);
	}
}

void call_var2bytes(Call &r_call) {
	Vector<uint8_t> bytes;
	if (encode_variant(*r_call.args[0], bytes, *r_call.args[1]) != OK) {
		r_call.fail(0, Variant::NIL, "Unexpected error encoding variable to bytes, likely unserializable type found (Object or RID).");
		return;
	}
	r_call.ret = bytes;
}

// Looks through arrays and through both keys and values of dictionaries, at any depth, so an
// object in `[1, {"a": object}]` is found. A null object doesn't count. A container that holds
// itself would never come to an end, so this is for values that have just been decoded.
bool holds_object(const Variant &p_value) {
	switch (p_value.get_type()) {
		case Variant::OBJECT: return bool(p_value);
		case Variant::ARRAY: {
			const Array elements = p_value;
			return std::any_of(elements.begin(), elements.end(), holds_object);
		}
		case Variant::DICTIONARY: {
			const Dictionary entries = p_value;
			// Both lists are arrays and go through the case above.
			return holds_object(entries.keys()) || holds_object(entries.values());
		}
		default: return false;
	}
}

void call_bytes2var(Call &r_call) {
	if (!r_call.check_type(0, Variant::POOL_BYTE_ARRAY)) {
		return;
	}
	const PoolByteArray bytes = *r_call.args[0];
	// The second argument counts only for scripts. A formula can pass true and still gets no
	// objects.
	const bool may_hold_objects = r_call.is_for_script && *r_call.args[1];
	// The access that `read()` gives lasts until the end of this statement, so the pointer is good
	// for the whole decoding but not beyond it.
	Error err = decode_variant(r_call.ret, bytes.read().ptr(), bytes.size(), nullptr, may_hold_objects);
	// Ids of objects come as objects, too.
	if (!r_call.is_for_script && holds_object(r_call.ret)) {
		// Cleared as well as refused, since the result place belongs to the caller and would
		// otherwise still hold the object after the error.
		r_call.ret = Variant();
		err = ERR_UNAUTHORIZED;
	}
	if (err != OK) {
		r_call.fail(0, Variant::POOL_BYTE_ARRAY, tr("Not enough bytes for decoding bytes, or invalid format."));
	}
}

// The result is the color written as a string, not a Color. The second argument replaces the alpha
// of the named color.
void call_color_named(Call &r_call) {
	if (r_call.check_number(1)) {
		Color color = Color::named(*r_call.args[0]);
		color.a = *r_call.args[1];
		r_call.ret = String(color);
	}
}

// The place of an entry is the number that `find_func` returns, so moving entries changes the
// numbers. Entries made with `func` and `number_func` get their checks from the templates; those
// that name a function directly must check their arguments themselves.
constexpr BuiltinFunc FUNCTIONS[] = {
	func("sin", [](double p_x) { return std::sin(p_x); }),
	func("cos", [](double p_x) { return std::cos(p_x); }),
	func("tan", [](double p_x) { return std::tan(p_x); }),
	func("sinh", [](double p_x) { return std::sinh(p_x); }),
	func("cosh", [](double p_x) { return std::cosh(p_x); }),
	func("tanh", [](double p_x) { return std::tanh(p_x); }),
	func("asin", [](double p_x) { return std::asin(p_x); }),
	func("acos", [](double p_x) { return std::acos(p_x); }),
	func("atan", [](double p_x) { return std::atan(p_x); }),
	func("atan2", [](double p_y, double p_x) { return std::atan2(p_y, p_x); }),
	func("sqrt", [](double p_x) { return std::sqrt(p_x); }),
	func("fmod", [](double p_a, double p_b) { return std::fmod(p_a, p_b); }),
	func("fposmod", [](double p_a, double p_b) { return Math::fposmod(p_a, p_b); }),
	{ "posmod", 2, call_posmod },
	func("floor", [](double p_x) { return std::floor(p_x); }),
	func("ceil", [](double p_x) { return std::ceil(p_x); }),
	func("round", [](double p_x) { return Math::round(p_x); }),
	number_func<1>("abs", [](auto p_x) { return absolute(p_x); }),
	number_func<1>("sign", [](auto p_x) { return decltype(p_x)((p_x > 0) - (p_x < 0)); }),
	func("pow", [](double p_base, double p_exponent) { return std::pow(p_base, p_exponent); }),
	func("log", [](double p_x) { return std::log(p_x); }),
	func("exp", [](double p_x) { return std::exp(p_x); }),
	func("is_nan", [](double p_x) { return Math::is_nan(p_x); }),
	func("is_inf", [](double p_x) { return Math::is_inf(p_x); }),
	func("ease", [](double p_x, double p_curve) { return Math::ease(p_x, p_curve); }),
	func("decimals", [](double p_step) { return Math::step_decimals(p_step); }),
	func("step_decimals", [](double p_step) { return Math::step_decimals(p_step); }),
	func("stepify", [](double p_value, double p_step) { return Math::stepify(p_value, p_step); }),
	func("lerp", [](double p_from, double p_to, double p_weight) { return Math::lerp(p_from, p_to, p_weight); }),
	func("lerp_angle", [](double p_from, double p_to, double p_weight) { return lerp_angle(p_from, p_to, p_weight); }),
	func("inverse_lerp", [](double p_from, double p_to, double p_value) { return (p_value - p_from) / (p_to - p_from); }),
	func("range_lerp",
			[](double p_value, double p_istart, double p_istop, double p_ostart, double p_ostop) {
				// `range_lerp(5, 0, 10, 100, 200)` is 100 * 0.5 + 100 = 150. Values outside the
				// input range aren't held back and go past the output range in the same
				// proportion.
				return (p_ostop - p_ostart) * ((p_value - p_istart) / (p_istop - p_istart)) + p_ostart;
			}),
	func("smoothstep", [](double p_from, double p_to, double p_weight) { return smoothstep(p_from, p_to, p_weight); }),
	func("move_toward",
			[](double p_from, double p_to, double p_delta) {
				// Never steps past the target: `move_toward(8, 10, 3)` gives 10, not 11. A
				// negative delta leads away from it: with -3 the result is 5.
				return p_delta >= std::abs(p_to - p_from) ? p_to : p_from + SIGN(p_to - p_from) * p_delta;
			}),
	func("dectime", [](double p_value, double p_amount, double p_step) { return Math::dectime(p_value, p_amount, p_step); }),
	func("randomize", []() { Math::randomize(); }),
	func("randi", []() { return Math::rand(); }),
	func("randf", []() { return float(Math::rand()) * 0x1p-32f; }),
	func("rand_range", [](double p_from, double p_to) { return Math::random(p_from, p_to); }),
	func("seed", [](uint64_t p_seed) { Math::seed(p_seed); }),
	func("rand_seed",
			[](uint64_t p_seed) {
				// Advances the seed in the parameter, not the shared generator. The new seed is
				// returned along with the number, so that a formula can pass it to the next call.
				// Numbers from the upper half come out negative because of the cast to int32_t.
				const uint32_t number = Math::rand_from_seed(&p_seed);
				return Array{ int32_t(number), int64_t(p_seed) };
			}),
	func("deg2rad", [](double p_degrees) { return Math::deg2rad(p_degrees); }),
	func("rad2deg", [](double p_radians) { return Math::rad2deg(p_radians); }),
	func("linear2db", [](double p_linear) { return Math::linear2db(p_linear); }),
	func("db2linear", [](double p_db) { return Math::db2linear(p_db); }),
	func("polar2cartesian", [](double p_r, double p_th) { return Vector2(p_r * std::cos(p_th), p_r * std::sin(p_th)); }),
	func("cartesian2polar", [](double p_x, double p_y) { return Vector2(std::sqrt(p_x * p_x + p_y * p_y), std::atan2(p_y, p_x)); }),
	func("wrapi", [](int64_t p_value, int64_t p_min, int64_t p_max) { return wrap_int(p_value, p_min, p_max); }),
	func("wrapf", [](double p_value, double p_min, double p_max) { return wrap_real(p_value, p_min, p_max); }),
	number_func<2>("max", [](auto p_a, auto p_b) { return MAX(p_a, p_b); }),
	number_func<2>("min", [](auto p_a, auto p_b) { return MIN(p_a, p_b); }),
	number_func<3>("clamp", [](auto p_value, auto p_min, auto p_max) { return CLAMP(p_value, p_min, p_max); }),
	func("nearest_po2", [](int64_t p_value) { return next_power_of_2(uint32_t(p_value)); }),
	{ "weakref", 1, call_weakref },
	{ "funcref", 2, call_funcref },
	{ "convert", 2, call_convert },
	func("typeof", [](const Variant &p_value) { return int(p_value.get_type()); }),
	func("type_exists", [](const StringName &p_type) { return ClassDB::class_exists(p_type); }),
	func("char",
			[](const Variant &p_code) {
				// Code 0 gives an empty string, as a zero would only end the text.
				const CharType code = p_code;
				return code ? String::chr(code) : String();
			}),
	{ "ord", 1, call_ord },
	func("str", [](const String &p_text) { return p_text; }),
	func("print", [](const String &p_text) { print_line(p_text); }),
	func("printerr", [](const String &p_text) { print_error(p_text); }),
	func("printraw", [](const String &p_text) { OS::get_singleton()->print("%s", p_text.utf8().get_data()); }),
	func("var2str",
			[](const Variant &p_value) {
				String text;
				VariantWriter::write_to_string(p_value, text);
				return text;
			}),
	{ "str2var", 1, call_str2var },
	{ "var2bytes", 2, call_var2bytes },
	{ "bytes2var", 2, call_bytes2var },
	{ "color_named", 2, call_color_named },
};
// `find_func` and `get_func_name` go by FUNC_MAX, so a new function needs both the entry here and
// the higher number in the header.
static_assert(std::size(FUNCTIONS) == Expression::FUNC_MAX);

} // namespace

int Expression::find_func(const String &p_name) {
	int i = 0;
	// The bound is checked first, so the entry behind the last one is never read. Names must match
	// exactly, including case.
	while (i < FUNC_MAX && p_name != FUNCTIONS[i].name) {
		++i;
	}
	return i;
}

String Expression::get_func_name(int p_func) {
	FAIL_INDEX_V(p_func, FUNC_MAX, String());
	return FUNCTIONS[p_func].name;
}

// Unlike `get_func_name`, this doesn't check the number. FUNC_MAX, the answer for an unknown name,
// must be sorted out before.
int Expression::_get_func_argument_count(int p_func) { return FUNCTIONS[p_func].argument_count; }

// Clears neither `r_ret` nor `r_error` beforehand, so both must arrive fresh: `print`, for one,
// touches neither. The number isn't checked, and `p_args` must hold as many arguments as the entry
// takes.
void Expression::call_builtin(
		int p_func, const Variant **p_args, Variant &r_ret, Variant::CallError &r_error, String &r_error_text, bool p_is_for_script) {
	Call call = { p_args, r_ret, r_error, r_error_text, p_is_for_script };
	FUNCTIONS[p_func].call(call);
}
