/*
 * Runs the built-in functions of visual scripts from one table, in which the number of a function
 * is its row. A row holds the names, the ports and, for some, a function to call; the others go to
 * `Expression` under the number that it has for them. A node keeps just its number and reads its
 * ports from the row, and the instance made from it goes through `call_builtin_func()` at each
 * step. Binding and registration walk the same table, so constants, the names in the editor and
 * the kinds of node all follow from it.
 */
#include "modules/visual_script/nodes/built_in_functions.h"

#include "core/algorithms/expression.h"
#include "modules/visual_script/visual_script_language.h"
#include "modules/visual_script/visual_script_node_helpers.h"

#include <array>

using BuiltinFunc = QNRVisualScriptBuiltinFunc::BuiltinFunc;

namespace {

// The name decides whether a port exists: an empty one is a port without a caption, null is no
// port.
struct Port {
	// Null for none.
	const char *name = nullptr;
	// NIL where the type isn't fixed, as for the input of `str`.
	Variant::Type type = Variant::NIL;
};

using Call = void (*)(const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str);

// A row of the table. Ports that a row leaves out keep their null names and end the count, so they
// have to be filled from the front without gaps.
struct Function {
	const char *constant;
	// Also what `Expression` is asked for, unless the row has a `call`.
	const char *name;
	Port inputs[5];
	Port outputs[2];
	// What it is called as a kind of node, when that is another name.
	const char *kind = nullptr;
	// Whether the node has an input for the flow of control. `print` and `randomize` do, `sin`
	// doesn't.
	bool is_sequenced = false;
	// Null for functions that are the same in all expressions.
	Call call = nullptr;
};

// Only notes the failure, so the caller has to return by itself. Arguments are counted from 0.
void fail_argument(Variant::CallError &r_error, int p_argument, Variant::Type p_expected) {
	r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, p_argument, p_expected };
}

// Looks the name up at each call, while `get_expression_funcs()` keeps the numbers. It serves the
// functions with a `call`, which may run one of another name: `print_string` runs `print`.
void call_expression_func(
		const char *p_name, const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str) {
	Expression::call_builtin(Expression::find_func(p_name), p_inputs, r_return, r_error, r_error_str, true);
}

void call_var2bytes(const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str) {
	// The flag must be a real bool. A number such as 1 fails as argument 1, and nothing is
	// converted.
	if (p_inputs[1]->get_type() != Variant::BOOL) {
		fail_argument(r_error, 1, Variant::BOOL);
		return;
	}
	call_expression_func("var2bytes", p_inputs, r_return, r_error, r_error_str);
}

void call_bytes2var(const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str) {
	// The flag is judged only when the first argument holds bytes. Otherwise the call goes on,
	// which leaves the verdict on argument 0 to the function itself.
	if (p_inputs[0]->get_type() == Variant::POOL_BYTE_ARRAY && p_inputs[1]->get_type() != Variant::BOOL) {
		fail_argument(r_error, 1, Variant::BOOL);
		return;
	}
	// A value that can't be read leaves the result alone.
	Variant value;
	call_expression_func("bytes2var", p_inputs, value, r_error, r_error_str);
	if (r_error.error == Variant::CallError::CALL_OK) {
		r_return = value;
	}
}

void call_color_named(const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &) {
	if (!p_inputs[1]->is_num()) {
		fail_argument(r_error, 1, Variant::REAL);
		return;
	}
	Color color = Color::named(*p_inputs[0]);
	// The alpha that was passed replaces the one that came with the name.
	color.a = *p_inputs[1];
	r_return = color;
}

void call_ord(const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &) {
	const String text = *p_inputs[0];
	// Exactly one character passes: "A" gives 65, while "" and "AB" go on to the failure below.
	if (p_inputs[0]->get_type() == Variant::STRING && text.length() == 1) {
		r_return = text.ord_at(0);
		return;
	}
	if (p_inputs[0]->get_type() == Variant::STRING) {
		// The explanation travels in the result, and the call still fails on argument 0. A value
		// that is no string fails without this text.
		r_return = "Expected a string of length 1 (a character).";
	}
	fail_argument(r_error, 0, Variant::STRING);
}

void call_print_string(const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str) {
	call_expression_func("print", p_inputs, r_return, r_error, r_error_str);
}

constexpr Variant::Type NIL = Variant::NIL, BOOL = Variant::BOOL, INT = Variant::INT, REAL = Variant::REAL, STRING = Variant::STRING,
						VECTOR2 = Variant::VECTOR2, COLOR = Variant::COLOR, OBJECT = Variant::OBJECT, BYTES = Variant::POOL_BYTE_ARRAY;

// By number.
constexpr Function FUNCTIONS[] = {
	{ "MATH_SIN", "sin", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_COS", "cos", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_TAN", "tan", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_SINH", "sinh", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_COSH", "cosh", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_TANH", "tanh", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ASIN", "asin", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ACOS", "acos", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ATAN", "atan", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ATAN2", "atan2", { { "y", REAL }, { "x", REAL } }, { { "", REAL } } },
	{ "MATH_SQRT", "sqrt", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_FMOD", "fmod", { { "a", REAL }, { "b", REAL } }, { { "", REAL } } },
	{ "MATH_FPOSMOD", "fposmod", { { "a", REAL }, { "b", REAL } }, { { "", REAL } } },
	{ "MATH_FLOOR", "floor", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_CEIL", "ceil", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ROUND", "round", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ABS", "abs", { { "s", REAL } }, { { "", NIL } } },
	{ "MATH_SIGN", "sign", { { "s", REAL } }, { { "", NIL } } },
	{ "MATH_POW", "pow", { { "base", REAL }, { "exp", REAL } }, { { "", REAL } } },
	{ "MATH_LOG", "log", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_EXP", "exp", { { "s", REAL } }, { { "", REAL } } },
	{ "MATH_ISNAN", "is_nan", { { "s", REAL } }, { { "", BOOL } }, "isnan" },
	{ "MATH_ISINF", "is_inf", { { "s", REAL } }, { { "", BOOL } }, "isinf" },
	{ "MATH_EASE", "ease", { { "s", REAL }, { "curve", REAL } }, { { "", REAL } } },
	{ "MATH_DECIMALS", "decimals", { { "step", REAL } }, { { "", INT } } },
	{ "MATH_STEPIFY", "stepify", { { "s", REAL }, { "steps", REAL } }, { { "", REAL } } },
	{ "MATH_LERP", "lerp", { { "from", REAL }, { "to", REAL }, { "weight", REAL } }, { { "", REAL } } },
	{ "MATH_INVERSE_LERP", "inverse_lerp", { { "from", REAL }, { "to", REAL }, { "weight", REAL } }, { { "", REAL } } },
	{ "MATH_RANGE_LERP", "range_lerp", { { "value", REAL }, { "istart", REAL }, { "istop", REAL }, { "ostart", REAL }, { "ostop", REAL } },
			{ { "", REAL } } },
	{ "MATH_MOVE_TOWARD", "move_toward", { { "from", REAL }, { "to", REAL }, { "delta", REAL } }, { { "", REAL } } },
	{ "MATH_DECTIME", "dectime", { { "value", REAL }, { "amount", REAL }, { "step", REAL } }, { { "", REAL } } },
	{ "MATH_RANDOMIZE", "randomize", {}, {}, nullptr, true },
	{ "MATH_RAND", "randi", {}, { { "", INT } }, "rand" },
	{ "MATH_RANDF", "randf", {}, { { "", REAL } } },
	{ "MATH_RANDOM", "rand_range", { { "from", REAL }, { "to", REAL } }, { { "", REAL } }, "random" },
	{ "MATH_SEED", "seed", { { "seed", INT } }, {} },
	{ "MATH_RANDSEED", "rand_seed", { { "seed", INT } }, { { "rnd", INT }, { "seed", INT } }, "randseed" },
	{ "MATH_DEG2RAD", "deg2rad", { { "deg", REAL } }, { { "", REAL } } },
	{ "MATH_RAD2DEG", "rad2deg", { { "rad", REAL } }, { { "", REAL } } },
	{ "MATH_LINEAR2DB", "linear2db", { { "nrg", REAL } }, { { "", REAL } } },
	{ "MATH_DB2LINEAR", "db2linear", { { "db", REAL } }, { { "", REAL } } },
	{ "MATH_POLAR2CARTESIAN", "polar2cartesian", { { "r", REAL }, { "th", REAL } }, { { "", VECTOR2 } } },
	{ "MATH_CARTESIAN2POLAR", "cartesian2polar", { { "x", REAL }, { "y", REAL } }, { { "", VECTOR2 } } },
	{ "MATH_WRAP", "wrapi", { { "value", INT }, { "min", INT }, { "max", INT } }, { { "", INT } } },
	{ "MATH_WRAPF", "wrapf", { { "value", REAL }, { "min", REAL }, { "max", REAL } }, { { "", REAL } } },
	{ "LOGIC_MAX", "max", { { "a", REAL }, { "b", REAL } }, { { "", NIL } } },
	{ "LOGIC_MIN", "min", { { "a", REAL }, { "b", REAL } }, { { "", NIL } } },
	{ "LOGIC_CLAMP", "clamp", { { "value", REAL }, { "min", REAL }, { "max", REAL } }, { { "", NIL } } },
	{ "LOGIC_NEAREST_PO2", "nearest_po2", { { "value", INT } }, { { "", NIL } } },
	{ "OBJ_WEAKREF", "weakref", { { "source", OBJECT } }, { { "", OBJECT } } },
	{ "FUNC_FUNCREF", "funcref", { { "instance", OBJECT }, { "funcname", STRING } }, { { "", OBJECT } } },
	{ "TYPE_CONVERT", "convert", { { "what", NIL }, { "type", STRING } }, { { "", NIL } } },
	{ "TYPE_OF", "typeof", { { "what", NIL } }, { { "", INT } } },
	{ "TYPE_EXISTS", "type_exists", { { "type", STRING } }, { { "", BOOL } } },
	{ "TEXT_CHAR", "char", { { "ascii", INT } }, { { "", STRING } } },
	{ "TEXT_STR", "str", { { "value", NIL } }, { { "", STRING } } },
	{ "TEXT_PRINT", "print", { { "value", NIL } }, {}, nullptr, true },
	{ "TEXT_PRINTERR", "printerr", { { "value", NIL } }, {}, nullptr, true },
	{ "TEXT_PRINTRAW", "printraw", { { "value", NIL } }, {}, nullptr, true },
	{ "VAR_TO_STR", "var2str", { { "var", NIL } }, { { "", STRING } } },
	{ "STR_TO_VAR", "str2var", { { "string", STRING } }, { { "", NIL } } },
	{ "VAR_TO_BYTES", "var2bytes", { { "var", NIL }, { "full_objects", BOOL } }, { { "", BYTES } }, nullptr, false, call_var2bytes },
	{ "BYTES_TO_VAR", "bytes2var", { { "bytes", BYTES }, { "allow_objects", BOOL } }, { { "", NIL } }, nullptr, false, call_bytes2var },
	{ "COLORN", "color_named", { { "name", STRING }, { "alpha", REAL } }, { { "", COLOR } }, nullptr, false, call_color_named },
	{ "MATH_SMOOTHSTEP", "smoothstep", { { "from", REAL }, { "to", REAL }, { "weight", REAL } }, { { "", REAL } } },
	{ "MATH_POSMOD", "posmod", { { "a", INT }, { "b", INT } }, { { "", INT } } },
	{ "MATH_LERP_ANGLE", "lerp_angle", { { "from", REAL }, { "to", REAL }, { "weight", REAL } }, { { "", REAL } } },
	{ "TEXT_ORD", "ord", { { "character", STRING } }, { { "", INT } }, nullptr, false, call_ord },
	{ "TEXT_PRINT_STRING", "print_string", { { "string", STRING } }, {}, nullptr, true, call_print_string },
};
constexpr int FUNC_MAX = QNRVisualScriptBuiltinFunc::FUNC_MAX;
// Catches a row or an enum value that was added without the other, but not a different order. Rows
// are found by index, so both lists have to agree place by place.
static_assert(std::size(FUNCTIONS) == FUNC_MAX);

// Counts up to the first null name. `atan2` names two of its five inputs, which gives 2;
// `range_lerp` fills all five, and there the bound N ends the loop.
template <size_t N>
constexpr int count_ports(const Port (&p_ports)[N]) {
	size_t count = 0;
	while (count < N && p_ports[count].name) {
		++count;
	}
	return int(count);
}

// The index is held against the ports in use, not against the length of the array. `sin` has one
// input, so index 1 fails and gives an empty `PropertyInfo`.
template <size_t N>
PropertyInfo get_port_info(const Port (&p_ports)[N], int p_idx) {
	FAIL_INDEX_V(p_idx, count_ports(p_ports), PropertyInfo());
	return PropertyInfo(p_ports[p_idx].type, p_ports[p_idx].name);
}

// The numbers that the functions have in other expressions.
const std::array<int, FUNC_MAX> &get_expression_funcs() {
	// Filled at the first call and then kept, so a step costs no search by name. Rows with a
	// `call` get an entry too, which `call_builtin_func()` doesn't read.
	static const std::array<int, FUNC_MAX> numbers = [] {
		std::array<int, FUNC_MAX> found;
		for (int i = 0; i < FUNC_MAX; ++i) {
			found[i] = Expression::find_func(FUNCTIONS[i].name);
		}
		return found;
	}();
	return numbers;
}

class VisualScriptNodeInstanceBuiltinFunc : public VisualScriptNodeInstance {
public:
	BuiltinFunc func;

	// The function is done in a single step, so neither the start mode nor the working memory is
	// needed.
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		// Takes the result of functions without an output, such as `print`. For them
		// `p_outputs[0]` must not be read, as there is no first output.
		Variant nothing;
		QNRVisualScriptBuiltinFunc::call_builtin_func(
				func, p_inputs, get_output_port_count() > 0 ? *p_outputs[0] : nothing, r_error, r_error_text);
		return 0;
	}
};

} // namespace

String QNRVisualScriptBuiltinFunc::get_func_name(int p_func) {
	FAIL_INDEX_V(p_func, FUNC_MAX, String());
	return FUNCTIONS[p_func].name;
}

// An unknown name gives FUNC_MAX, one past the last row, so test for it before using the result as
// an index. The comparison is with `name` and not with `kind`: "is_nan" is found, "isnan" is not.
int QNRVisualScriptBuiltinFunc::find_func_by_name(const String &p_name) {
	int i = 0;
	while (i < FUNC_MAX && p_name != FUNCTIONS[i].name) {
		++i;
	}
	return i;
}

// A number outside the table gives 0, without the failure that `get_func_name()` makes of it.
int QNRVisualScriptBuiltinFunc::get_func_input_count(int p_func) {
	return p_func >= 0 && p_func < FUNC_MAX ? count_ports(FUNCTIONS[p_func].inputs) : 0;
}

void QNRVisualScriptBuiltinFunc::call_builtin_func(
		int p_func, const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str) {
	// Leaves both the result and the error as the caller had set them.
	if (p_func < 0 || p_func >= FUNC_MAX) {
		return;
	}
	// A function of the row's own takes precedence. `ord` goes to `call_ord`; `sin` has none, so
	// its stored number is passed to `Expression`.
	if (const Call call = FUNCTIONS[p_func].call) {
		call(p_inputs, r_return, r_error, r_error_str);
	} else {
		Expression::call_builtin(get_expression_funcs()[p_func], p_inputs, r_return, r_error, r_error_str, true);
	}
}

// `func` can index the table directly here and in the port methods below, because `set_func()`
// turns away numbers outside it.
bool QNRVisualScriptBuiltinFunc::has_input_sequence_port() const { return FUNCTIONS[func].is_sequenced; }

int QNRVisualScriptBuiltinFunc::get_output_value_port_count() const { return count_ports(FUNCTIONS[func].outputs); }

PropertyInfo QNRVisualScriptBuiltinFunc::get_input_value_port_info(int p_idx) const { return get_port_info(FUNCTIONS[func].inputs, p_idx); }

PropertyInfo QNRVisualScriptBuiltinFunc::get_output_value_port_info(int p_idx) const {
	return get_port_info(FUNCTIONS[func].outputs, p_idx);
}

// The instance gets a copy of the number, so a later `set_func()` on the node doesn't reach
// instances that were made before.
VisualScriptNodeInstance *QNRVisualScriptBuiltinFunc::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceBuiltinFunc *instance = memnew(VisualScriptNodeInstanceBuiltinFunc);
	instance->func = func;
	return instance;
}

void QNRVisualScriptBuiltinFunc::set_func(BuiltinFunc p_which) {
	FAIL_INDEX(p_which, FUNC_MAX);
	func = p_which;
	// The ports follow from `func`, so this has to come after the new value is stored. Whoever
	// reads the ports on hearing of the change then gets the new ones.
	ports_changed_notify();
}

void QNRVisualScriptBuiltinFunc::_bind_methods() {
	ClassDB::bind_method({ "set_func", "which" }, &QNRVisualScriptBuiltinFunc::set_func);
	ClassDB::bind_method({ "get_func" }, &QNRVisualScriptBuiltinFunc::get_func);
	// The place in this list is the value of the property: "sin,cos,tan" stand for 0, 1 and 2. The
	// names must therefore come in the order of the table, with none left out.
	String names;
	for (const Function &function : FUNCTIONS) {
		names += (names.empty() ? "" : ",") + String(function.name);
	}
	BIND_PROPERTY(PropertyInfo(Variant::INT, "function", PROPERTY_HINT_ENUM, names), "set_func", "get_func");

	// Binds a value under the name of the enum, so that it counts as one of `BuiltinFunc` although
	// its own name is text from the table.
	const auto bind_constant = [](const char *p_name, int p_value) {
		ClassDB::bind_integer_constant(get_class_static(), enum_class_name<BuiltinFunc>(), p_name, p_value);
	};
	// The last row is left out of the loop's own count and bound right after `TEXT_PRINT`. Only
	// the order of binding differs; its value stays FUNC_MAX - 1. A row added at the end would
	// take over this place, so the special case would have to change with it.
	constexpr int LAST = FUNC_MAX - 1;
	for (int i = 0; i < LAST; ++i) {
		bind_constant(FUNCTIONS[i].constant, i);
		// The newer of the two stands beside the other.
		if (FUNCTIONS[i].name == std::string_view("print")) {
			bind_constant(FUNCTIONS[LAST].constant, LAST);
		}
	}
	bind_constant("FUNC_MAX", FUNC_MAX);
}

// Slice 2 of "functions/built_in/isnan" is "isnan", which leads to the row of `is_nan` through its
// `kind`. If no row matches, the node keeps the function that it was created with.
static Ref<QNRVisualScriptNode> make_builtin_func_node(const String &p_kind) {
	const String name = p_kind.get_slice("/", 2);
	Ref<QNRVisualScriptBuiltinFunc> node;
	node.instance();
	for (int i = 0; i < FUNC_MAX; ++i) {
		if (name == (FUNCTIONS[i].kind ? FUNCTIONS[i].kind : FUNCTIONS[i].name)) {
			node->set_func(BuiltinFunc(i));
		}
	}
	return node;
}

// One maker is enough for all rows, since it finds the row from the path. The last part of the
// path has to be chosen here just as it is compared there, or the maker would find no row.
void register_builtin_func_nodes() {
	for (const Function &function : FUNCTIONS) {
		VisualScriptLanguage::singleton->add_register_func(
				"functions/built_in/" + String(function.kind ? function.kind : function.name), make_builtin_func_node);
	}
}
