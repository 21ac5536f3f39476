/*
 * Evaluates script operators on pairs of Variants and computes blends and weighted sums of two
 * values. `make_rules` fills a constant table at compile time, in which operator, left type and
 * right type select a small index into a list of function pointers. `Variant::evaluate` looks up
 * that function and calls it; the function unpacks both operands, passes them to an operation such
 * as `Add` and stores the outcome. The comparison operators of Variant use the same table, but
 * only for operands of one type. `interpolate` and `add_weighted` do without the table and branch
 * on the type themselves.
 */
#include "core/variant/value_depth.h"
#include "core/variant/variant_internal.h"

#include <algorithm>
#include <functional>

// Operators.
//
// Each operator on a pair of types is one function, found through `RULES`. They read the operands in place and may write the
// result over either of them.

namespace {

using Evaluator = bool (*)(const Variant &p_a, const Variant &p_b, Variant &r_ret);

// Selects the branches that compute in `uint64_t`, where overflow wraps instead of being
// undefined.
template <typename L, typename R>
constexpr bool ARE_INTEGERS = std::is_same_v<L, int64_t> &&std::is_same_v<R, int64_t>;
// Booleans are not numbers here, so they get no arithmetic rules.
template <typename T>
constexpr bool IS_NUMBER = std::is_same_v<T, int64_t> || std::is_same_v<T, double>;

// Paths are compared and joined as text.
const String &as_text(const String &p_text) { return p_text; }
// Returns a new String by value, which as a temporary lasts until the end of the expression that
// uses it.
String as_text(const NodePath &p_path) { return p_path; }
template <typename T>
constexpr bool IS_TEXT = std::is_same_v<T, String> || std::is_same_v<T, NodePath>;

struct Equal {
	template <typename L, typename R>
	static bool apply(const L &p_a, const R &p_b) {
		// The left operand decides the form compared: a path on the left turns the string into a
		// path, while a string on the left is compared with the path's text.
		if constexpr (std::is_same_v<L, NodePath> && std::is_same_v<R, String>) {
			return p_a == NodePath(p_b);
		} else if constexpr (std::is_same_v<L, String> && std::is_same_v<R, NodePath>) {
			return p_a == as_text(p_b);
		} else if constexpr (VariantOp::IS_POOL_ARRAY<L>) {
			const auto a = p_a.read(), b = p_b.read();
			// Passing both ends makes arrays of different length unequal without reading past the
			// shorter one.
			return std::equal(a.begin(), a.end(), b.begin(), b.end());
		} else {
			return p_a == p_b;
		}
	}
};

// Being the negation of `Equal`, it is true for NaN against itself, as floating-point rules
// require.
struct NotEqual {
	template <typename L, typename R>
	static bool apply(const L &p_a, const R &p_b) {
		return !Equal::apply(p_a, p_b);
	}
};

// The text branch must also accept a path on the left: `Greater` on a String and a NodePath swaps
// them before calling this.
struct Less {
	template <typename L, typename R>
	static bool apply(const L &p_a, const R &p_b) {
		if constexpr (IS_TEXT<L>) {
			return as_text(p_a) < as_text(p_b);
		} else if constexpr (std::is_same_v<L, Color>) {
			// Compares r, g, b and a as four adjacent floats, the first difference deciding. It is
			// reached through the elements of a PoolColorArray, as single colours have no order
			// rule.
			return std::lexicographical_compare(&p_a.r, &p_a.r + 4, &p_b.r, &p_b.r + 4);
		} else if constexpr (std::is_same_v<L, Array>) {
			// Nested arrays come back here through `Variant::operator<`, and an array can contain
			// itself. The guard lives as long as the comparison and makes it false once the
			// nesting is too deep.
			const ValueDepth depth;
			return !depth.is_exceeded() && std::lexicographical_compare(p_a.begin(), p_a.end(), p_b.begin(), p_b.end());
		} else if constexpr (VariantOp::IS_POOL_ARRAY<L>) {
			const auto a = p_a.read(), b = p_b.read();
			// The first differing element decides, and a prefix is smaller: [1, 2] < [1, 3] and
			// [1] < [1, 0]. Elements go through `apply` again so that colours find their branch
			// above.
			return std::lexicographical_compare(
					a.begin(), a.end(), b.begin(), b.end(), [](const auto &p_x, const auto &p_y) { return apply(p_x, p_y); });
		} else {
			return p_a < p_b;
		}
	}
};

// Has its own comparison instead of negating `Greater`, because 1 <= NaN must be false while !(1 >
// NaN) would be true.
struct LessEqual {
	template <typename L, typename R>
	static bool apply(const L &p_a, const R &p_b) {
		if constexpr (IS_TEXT<L>) {
			return as_text(p_a) <= as_text(p_b);
		} else {
			return p_a <= p_b;
		}
	}
};

// Swaps the operands, so every type given to `Greater` needs a working `Less` with the sides
// exchanged.
struct Greater {
	template <typename L, typename R>
	static bool apply(const L &p_a, const R &p_b) {
		return Less::apply(p_b, p_a);
	}
};

struct GreaterEqual {
	template <typename L, typename R>
	static bool apply(const L &p_a, const R &p_b) {
		return LessEqual::apply(p_b, p_a);
	}
};

struct Add {
	template <typename L, typename R>
	static auto apply(const L &p_a, const R &p_b) {
		if constexpr (ARE_INTEGERS<L, R>) {
			// The unsigned sum wraps: the highest integer plus 1 gives the lowest.
			return int64_t(uint64_t(p_a) + uint64_t(p_b));
		} else if constexpr (IS_TEXT<L>) {
			return p_a + as_text(p_b);
		} else if constexpr (std::is_same_v<L, Array>) {
			// Appends to a separate vector and wraps it in a new Array, so neither operand grows.
			Vector<Variant> sum = p_a.get_elements();
			sum.append_array(p_b.get_elements());
			return Array(sum);
		} else if constexpr (VariantOp::IS_POOL_ARRAY<L>) {
			L sum = p_a;
			sum.append_array(p_b);
			return sum;
		} else {
			return p_a + p_b;
		}
	}
};

struct Subtract {
	template <typename L, typename R>
	static auto apply(const L &p_a, const R &p_b) {
		if constexpr (ARE_INTEGERS<L, R>) {
			return int64_t(uint64_t(p_a) - uint64_t(p_b));
		} else {
			return p_a - p_b;
		}
	}
};

// The branch order matters. Number pairs are settled first, so the next two branches see exactly
// one number, and what then remains with differing types is a transform, basis or quaternion
// applied to a vector.
struct Multiply {
	template <typename L, typename R>
	static auto apply(const L &p_a, const R &p_b) {
		if constexpr (ARE_INTEGERS<L, R>) {
			return int64_t(uint64_t(p_a) * uint64_t(p_b));
		} else if constexpr (IS_NUMBER<L> && IS_NUMBER<R>) {
			return p_a * p_b;
		} else if constexpr (IS_NUMBER<L>) {
			// The sides are exchanged so that the type's own scaling operator serves both orders:
			// 2 * v is computed as v * 2.
			return p_b * real_t(p_a);
		} else if constexpr (IS_NUMBER<R>) {
			return p_a * real_t(p_b);
		} else if constexpr (!std::is_same_v<L, R>) {
			return p_a.xform(p_b);
		} else {
			return p_a * p_b;
		}
	}
};

struct Divide {
	template <typename L, typename R>
	static auto apply(const L &p_a, const R &p_b) {
		if constexpr (ARE_INTEGERS<L, R>) {
			// The processor stops at the lowest integer divided by -1.
			return p_b == -1 ? int64_t(-uint64_t(p_a)) : p_a / p_b;
		} else if constexpr (!IS_NUMBER<L> && IS_NUMBER<R>) {
			return p_a / real_t(p_b);
		} else {
			// Two integers never get here, so 7 / 2.0 is 3.5, whereas 7 / 2 took the integer
			// branch and gave 3.
			return p_a / p_b;
		}
	}
};

struct Module {
	// Any remainder by -1 is 0, and answering directly avoids the overflow of the lowest integer.
	// The sign follows the left side, so -7 % 3 is -1. Zero is refused earlier by `dividing`.
	static int64_t apply(int64_t p_a, int64_t p_b) { return p_b == -1 ? 0 : p_a % p_b; }
};

struct BitAnd {
	static int64_t apply(int64_t p_a, int64_t p_b) { return p_a & p_b; }
};
struct BitOr {
	static int64_t apply(int64_t p_a, int64_t p_b) { return p_a | p_b; }
};
struct BitXor {
	static int64_t apply(int64_t p_a, int64_t p_b) { return p_a ^ p_b; }
};

// Both operands arrive already evaluated and converted to bool, so `&&` skips no script code here.
struct And {
	static bool apply(bool p_a, bool p_b) { return p_a && p_b; }
};
struct Or {
	static bool apply(bool p_a, bool p_b) { return p_a || p_b; }
};
struct Xor {
	static bool apply(bool p_a, bool p_b) { return p_a != p_b; }
};

// Adapts an operation to the `Evaluator` signature. `L` and `R` must match the operands' actual
// types, which holds because the table files each instance under exactly those types. The result
// is complete before `store` runs, so `r_ret` may be an operand.
template <typename Op, typename L, typename R>
bool binary(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	VariantOp::store(r_ret, Op::apply(VariantOp::get<L>(p_a), VariantOp::get<R>(p_b)));
	return true;
}

// The same where a zero on the right is an error.
template <typename Op, typename L, typename R>
bool dividing(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	// Also catches a real zero of either sign. The message replaces the result, and false marks
	// the operation as invalid.
	if (unlikely(VariantOp::get<R>(p_b) == 0)) {
		r_ret = "Division By Zero";
		return false;
	}
	return binary<Op, L, R>(p_a, p_b, r_ret);
}

template <typename Op>
bool logical(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	VariantOp::store(r_ret, Op::apply(p_a, p_b));
	return true;
}

bool logical_not(const Variant &p_a, const Variant &, Variant &r_ret) {
	VariantOp::store(r_ret, p_a.is_zero());
	return true;
}

template <typename T>
bool negate(const Variant &p_a, const Variant &, Variant &r_ret) {
	if constexpr (std::is_same_v<T, int64_t>) {
		// Negating the lowest integer wraps back to itself instead of overflowing.
		VariantOp::store(r_ret, int64_t(-uint64_t(VariantOp::get<T>(p_a))));
	} else {
		VariantOp::store(r_ret, -VariantOp::get<T>(p_a));
	}
	return true;
}

bool bit_negate(const Variant &p_a, const Variant &, Variant &r_ret) {
	VariantOp::store(r_ret, ~VariantOp::get<int64_t>(p_a));
	return true;
}

bool unchanged(const Variant &p_a, const Variant &, Variant &r_ret) {
	r_ret = p_a;
	return true;
}

template <bool LEFT>
bool shift(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	const int64_t value = VariantOp::get<int64_t>(p_a);
	// As unsigned, a negative count becomes huge: -1 turns into 2^64 - 1. The single test below
	// therefore rejects both negative counts and those above 63, for which C++ defines no shift.
	const uint64_t places = uint64_t(VariantOp::get<int64_t>(p_b));
	if (places > 63) {
		return false;
	}
	// The left shift runs on unsigned bits and drops those pushed out. The right shift stays
	// signed and keeps the sign, so -8 >> 1 is -4.
	VariantOp::store(r_ret, LEFT ? int64_t(uint64_t(value) << places) : value >> places);
	return true;
}

// Stands at index 0, where unset rules lead, and leaves `r_ret` untouched.
bool invalid(const Variant &, const Variant &, Variant &) { return false; }

template <bool RESULT>
bool constant(const Variant &, const Variant &, Variant &r_ret) {
	VariantOp::store(r_ret, RESULT);
	return true;
}

// Only an object value that never held anything equals nil.
template <bool EQUAL>
bool compare_with_nil(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	// The rules call this with the object on either side, so it is looked up first.
	const Variant &object = p_a.get_type() == Variant::OBJECT ? p_a : p_b;
	VariantOp::store(r_ret, (VariantOp::get_object_key(object) == 0) == EQUAL);
	return true;
}

// By identity, which outlives the object.
template <typename Op>
bool compare_objects(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	// With `Less` and its relatives, objects are ordered by key, not by their content.
	VariantOp::store(r_ret, Op::apply(VariantOp::get_object_key(p_a), VariantOp::get_object_key(p_b)));
	return true;
}

bool concatenate(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	r_ret = String(p_a) + String(p_b);
	return true;
}

bool format(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	Array values;
	// An array supplies one value per placeholder, and anything else counts as a single value. To
	// print an array through one placeholder, a script has to wrap it in another array.
	if (p_b.get_type() == Variant::ARRAY) {
		values = p_b;
	} else {
		values.push_back(p_b);
	}
	// Held, because an object's text form is script code, which may change the operand.
	const String text = VariantOp::get<String>(p_a);
	bool error = false;
	r_ret = text.sprintf(values, &error);
	return !error;
}

bool contains(const Variant &p_a, const Variant &p_b, Variant &r_ret) {
	bool valid;
	// The container is the right operand, so the call is made on `p_b`.
	const bool is_in = p_b.in(p_a, &valid);
	VariantOp::store(r_ret, is_in);
	return valid;
}

// Which function serves an operator on a pair of types: an index for each of them, 0 for what has no meaning.
struct RuleTable {
	// Zero-filled, so a combination that nobody registers ends at `invalid`.
	uint8_t rules[Variant::OP_MAX][Variant::VARIANT_MAX][Variant::VARIANT_MAX] = {};
	// The size matches the range of a byte index. Slot 0 is taken, which leaves 255 for
	// `add_evaluator`.
	Evaluator evaluators[256] = { invalid };
	int count = 1;

	// Each call uses up a slot, even for a function already listed. Running past the end would be
	// an invalid write during constant evaluation, so the build fails instead of the index
	// wrapping.
	constexpr uint8_t add_evaluator(Evaluator p_evaluator) {
		evaluators[count] = p_evaluator;
		return uint8_t(count++);
	}

	// L with each of R.
	template <typename Op, typename L, typename... R>
	constexpr void pairs(Variant::Operator p_op) {
		((rules[p_op][variant_type_of<L>()][variant_type_of<R>()] = add_evaluator(binary<Op, L, R>)), ...);
	}
	// Like `pairs`, but with the zero check in front, so each `R` must be comparable with 0.
	template <typename Op, typename L, typename... R>
	constexpr void dividing_pairs(Variant::Operator p_op) {
		((rules[p_op][variant_type_of<L>()][variant_type_of<R>()] = add_evaluator(dividing<Op, L, R>)), ...);
	}
	// Each type with itself.
	template <typename Op, typename... T>
	constexpr void same(Variant::Operator p_op) {
		(pairs<Op, T, T>(p_op), ...);
	}

	constexpr void single(Variant::Operator p_op, Variant::Type p_left, Variant::Type p_right, Evaluator p_evaluator) {
		rules[p_op][p_left][p_right] = add_evaluator(p_evaluator);
	}
	// Whatever stands on the right.
	constexpr void any_right(Variant::Operator p_op, Variant::Type p_left, Evaluator p_evaluator) {
		// One slot serves the entire row. Unary operators use this because they ignore the right
		// operand, whatever its type.
		std::fill_n(rules[p_op][p_left], int(Variant::VARIANT_MAX), add_evaluator(p_evaluator));
	}
	constexpr void any(Variant::Operator p_op, Evaluator p_evaluator) {
		const uint8_t rule = add_evaluator(p_evaluator);
		for (auto &left : rules[p_op]) {
			std::fill_n(left, int(Variant::VARIANT_MAX), rule);
		}
	}
	template <typename... T>
	constexpr void unary(Variant::Operator p_op) {
		(any_right(p_op, variant_type_of<T>(), negate<T>), ...);
	}

	// Different types have no rule unless listed here, so Vector2 == Vector3 is invalid rather
	// than false. Nil is the exception and can be compared with everything.
	template <typename Op>
	constexpr void equality(Variant::Operator p_op) {
		constexpr bool EQUAL = std::is_same_v<Op, Equal>;
		// Nil against a value is false for `==` and true for `!=`, whatever the value.
		const uint8_t differs = add_evaluator(constant<!EQUAL>);
		for (int type = 0; type < Variant::VARIANT_MAX; ++type) {
			rules[p_op][type][Variant::NIL] = differs;
			rules[p_op][Variant::NIL][type] = differs;
		}
		// This and the next three calls must follow the loop and overwrite its entries. Done
		// earlier, nil == nil would end up false.
		single(p_op, Variant::NIL, Variant::NIL, constant<EQUAL>);
		single(p_op, Variant::NIL, Variant::OBJECT, compare_with_nil<EQUAL>);
		single(p_op, Variant::OBJECT, Variant::NIL, compare_with_nil<EQUAL>);
		single(p_op, Variant::OBJECT, Variant::OBJECT, compare_objects<Op>);
		same<Op, bool, Vector2, Rect2, Vector3, Transform2D, Plane, Quat, AABB, Basis, Transform, Color, RID, Dictionary, Array,
				PoolByteArray, PoolIntArray, PoolRealArray, PoolStringArray, PoolVector2Array, PoolVector3Array, PoolColorArray>(p_op);
		number_pairs<Op>(p_op);
		pairs<Op, String, String, NodePath>(p_op);
		pairs<Op, NodePath, NodePath, String>(p_op);
	}

	// Covers all four mixes of integer and real. In a mixed pair C++ converts the integer to
	// double.
	template <typename Op>
	constexpr void number_pairs(Variant::Operator p_op) {
		pairs<Op, int64_t, int64_t, double>(p_op);
		pairs<Op, double, int64_t, double>(p_op);
	}

	template <typename Op>
	constexpr void order(Variant::Operator p_op) {
		number_pairs<Op>(p_op);
		pairs<Op, String, String, NodePath>(p_op);
		same<Op, Vector2, Vector3, RID>(p_op);
		single(p_op, Variant::OBJECT, Variant::OBJECT, compare_objects<Op>);
	}
	// Some types have an order, but no "or equal".
	template <typename Op>
	constexpr void strict_order(Variant::Operator p_op) {
		order<Op>(p_op);
		same<Op, bool, Array, PoolByteArray, PoolIntArray, PoolRealArray, PoolStringArray, PoolVector2Array, PoolVector3Array,
				PoolColorArray>(p_op);
	}
};

// Later entries for the same combination replace earlier ones; otherwise the order of these calls
// affects only the slot numbers.
constexpr RuleTable make_rules() {
	RuleTable table;
	table.equality<Equal>(Variant::OP_EQUAL);
	table.equality<NotEqual>(Variant::OP_NOT_EQUAL);
	table.strict_order<Less>(Variant::OP_LESS);
	table.strict_order<Greater>(Variant::OP_GREATER);
	table.order<LessEqual>(Variant::OP_LESS_EQUAL);
	table.order<GreaterEqual>(Variant::OP_GREATER_EQUAL);

	table.number_pairs<Add>(Variant::OP_ADD);
	table.pairs<Add, String, String, NodePath>(Variant::OP_ADD);
	table.same<Add, Vector2, Vector3, Quat, Color, Array, PoolByteArray, PoolIntArray, PoolRealArray, PoolStringArray, PoolVector2Array,
			PoolVector3Array, PoolColorArray>(Variant::OP_ADD);

	table.number_pairs<Subtract>(Variant::OP_SUBTRACT);
	table.same<Subtract, Vector2, Vector3, Quat, Color>(Variant::OP_SUBTRACT);

	table.pairs<Multiply, int64_t, int64_t, double, Vector2, Vector3>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, double, int64_t, double, Vector2, Vector3>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, Vector2, Vector2, int64_t, double>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, Vector3, Vector3, int64_t, double>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, Transform2D, Vector2, Transform2D>(Variant::OP_MULTIPLY);
	// A Quat scales by a real only. With an integer it has no rule, and the same holds for its
	// division.
	table.pairs<Multiply, Quat, Quat, Vector3, double>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, Basis, Vector3, Basis>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, Transform, Vector3, Transform>(Variant::OP_MULTIPLY);
	table.pairs<Multiply, Color, Color, int64_t, double>(Variant::OP_MULTIPLY);

	table.dividing_pairs<Divide, int64_t, int64_t, double>(Variant::OP_DIVIDE);
	table.dividing_pairs<Divide, double, int64_t, double>(Variant::OP_DIVIDE);
	table.dividing_pairs<Divide, Quat, double>(Variant::OP_DIVIDE);
	// Vectors and colours are registered through `pairs`, so a zero divisor is not reported as an
	// error as it is for numbers.
	table.pairs<Divide, Vector2, Vector2, int64_t, double>(Variant::OP_DIVIDE);
	table.pairs<Divide, Vector3, Vector3, int64_t, double>(Variant::OP_DIVIDE);
	table.pairs<Divide, Color, Color, int64_t, double>(Variant::OP_DIVIDE);

	table.dividing_pairs<Module, int64_t, int64_t>(Variant::OP_MODULE);
	// With a string on the left `%` means formatting, so a right side of 0 is a value to print and
	// not a divisor.
	table.any_right(Variant::OP_MODULE, Variant::STRING, format);

	table.unary<int64_t, double, Vector2, Vector3, Plane, Quat, Color>(Variant::OP_NEGATE);
	for (Variant::Type type : { Variant::INT, Variant::REAL, Variant::VECTOR2, Variant::VECTOR3, Variant::PLANE, Variant::QUAT }) {
		table.any_right(Variant::OP_POSITIVE, type, unchanged);
	}

	table.single(Variant::OP_SHIFT_LEFT, Variant::INT, Variant::INT, shift<true>);
	table.single(Variant::OP_SHIFT_RIGHT, Variant::INT, Variant::INT, shift<false>);
	table.same<BitAnd, int64_t>(Variant::OP_BIT_AND);
	table.same<BitOr, int64_t>(Variant::OP_BIT_OR);
	table.same<BitXor, int64_t>(Variant::OP_BIT_XOR);
	table.any_right(Variant::OP_BIT_NEGATE, Variant::INT, bit_negate);

	// These operators accept every pair of types. Of them only `contains` can still report
	// failure.
	table.any(Variant::OP_STRING_CONCAT, concatenate);
	table.any(Variant::OP_AND, logical<And>);
	table.any(Variant::OP_OR, logical<Or>);
	table.any(Variant::OP_XOR, logical<Xor>);
	table.any(Variant::OP_NOT, logical_not);
	table.any(Variant::OP_IN, contains);
	return table;
}

constexpr RuleTable RULES = make_rules();

}

void Variant::evaluate(const Operator &p_op, const Variant &p_a, const Variant &p_b, Variant &r_ret, bool &r_valid) {
	// The cast turns a negative operator into a large number, so one test covers both ends. It
	// stands before the lookup because `p_op` indexes the table; when it fails, `r_ret` is left
	// alone.
	r_valid = uint32_t(p_op) < OP_MAX && RULES.evaluators[RULES.rules[p_op][p_a._type][p_b._type]](p_a, p_b, r_ret);
}

bool Variant::operator==(const Variant &p_other) const {
	Variant result;
	// Differing types are unequal without conversion: integer 1 and real 1.0 differ here, though
	// `evaluate` with `OP_EQUAL` finds them equal. Equality functions store a bool, so `boolean`
	// is the field to read.
	return _type == p_other._type && RULES.evaluators[RULES.rules[OP_EQUAL][_type][_type]](*this, p_other, result) && result._data.boolean;
}

bool Variant::operator!=(const Variant &p_other) const { return !(*this == p_other); }

bool Variant::operator<(const Variant &p_other) const {
	if (_type != p_other._type) {
		// Mixed values sort by type first, so even an integer 5 and a real 1.0 are ordered by
		// their types and not by amount.
		return _type < p_other._type;
	}
	Variant result;
	// A type without an order, such as Dictionary, gives false both ways, so a sort treats its
	// values as equivalent.
	return RULES.evaluators[RULES.rules[OP_LESS][_type][_type]](*this, p_other, result) && result._data.boolean;
}

String Variant::get_operator_name(Operator p_op) {
	static constexpr const char *NAMES[] = { "==", "!=", "<", "<=", ">", ">=", "+", "-", "*", "/", "- (negation)", "+ (positive)", "%",
		"+ (concatenation)", "<<", ">>", "&", "|", "^", "~", "and", "or", "xor", "not", "in" };
	// Catches a missing or extra name, but not two in the wrong place: the list must follow the
	// order of the enum.
	static_assert(std::size(NAMES) == OP_MAX);
	FAIL_INDEX_V(p_op, OP_MAX, String());
	return NAMES[p_op];
}

// Blends.

namespace {

int64_t interpolate_integers(int64_t p_a, int64_t p_b, float p_c) {
	// The unsigned difference can't overflow. For 10 and 20 at 0.25 the sum is 10 * 0.25 + 10 =
	// 12.5 before truncation. The result is narrowed to 32 bits.
	return int32_t(VariantOp::truncate(float(int64_t(uint64_t(p_b) - uint64_t(p_a))) * p_c + float(p_a)));
}

// Half of the one text, then half of the other, in a length between both.
String interpolate_texts(const String &p_a, const String &p_b, float p_c) {
	const int a_length = p_a.length(), b_length = p_b.length();
	const int64_t length = VariantOp::truncate(a_length + float(b_length - a_length) * p_c);
	String text;
	// A weight outside 0 to 1 can push the length to zero or below, which gives an empty text. The
	// upper limit keeps `length + 1` within an int; the extra place is for the terminator.
	if (length <= 0 || length >= INT32_MAX || text.resize(int(length) + 1) != OK) {
		return String();
	}
	CharType *chars = text.ptrw();
	// "ab" and "wxyz" at 0.5 give length 3. Index 0 is below 3 / 2 = 1 and takes "a", while 1 and
	// 2 take "x" and "y", making "axy".
	for (int i = 0; i < length; ++i) {
		const String &wanted = i < length / 2 ? p_a : p_b, &other = i < length / 2 ? p_b : p_a;
		// Where the wanted text is too short the other fills in. A blank appears only beyond the
		// end of both, which takes a weight outside 0 to 1.
		chars[i] = i < wanted.length() ? wanted[i] : (i < other.length() ? other[i] : CharType(' '));
	}
	chars[length] = 0;
	return text;
}

// True for types with a `linear_interpolate` member, so such a type blends without a branch of its
// own.
template <typename T>
constexpr bool HAS_LINEAR_BLEND = requires(const T &p_value) {
	p_value.linear_interpolate(p_value, 0.5f);
};

template <typename T>
void interpolate_pool(const PoolVector<T> &p_a, const PoolVector<T> &p_b, float p_c, Variant &r_dst) {
	PoolVector<T> blend;
	// Arrays of different sizes have no matching elements, so the first is returned whole, as it
	// is when memory can't be had.
	if (p_a.size() != p_b.size() || blend.resize(p_a.size()) != OK) {
		r_dst = p_a;
		return;
	}
	const auto a = p_a.read(), b = p_b.read();
	const auto w = blend.write();
	for (int i = 0; i < a.size(); ++i) {
		if constexpr (std::is_same_v<T, int>) {
			w[i] = int(interpolate_integers(a[i], b[i], p_c));
		} else if constexpr (std::is_same_v<T, real_t>) {
			w[i] = Math::lerp(a[i], b[i], p_c);
		} else {
			w[i] = a[i].linear_interpolate(b[i], p_c);
		}
	}
	r_dst = blend;
}

}

void Variant::interpolate(const Variant &p_a, const Variant &p_b, float p_c, Variant &r_dst) {
	if (p_a._type != p_b._type) {
		if (p_a.is_num() && p_b.is_num()) {
			// An integer with a real blends to a real: 1 and 2.0 at 0.5 give 1.5.
			r_dst = Math::lerp(float(p_a), float(p_b), p_c);
		} else {
			r_dst = p_a;
		}
		return;
	}
	if (p_a._type == NIL) {
		r_dst = Variant();
		return;
	}
	VariantOp::dispatch(p_a._type, [&]<typename T>() {
		// These refer to the operands themselves, so each branch computes its whole value before
		// assigning `r_dst`.
		const T &a = VariantOp::get<T>(p_a), &b = VariantOp::get<T>(p_b);
		if constexpr (std::is_same_v<T, int64_t>) {
			r_dst = interpolate_integers(a, b, p_c);
		} else if constexpr (std::is_same_v<T, double>) {
			r_dst = Math::lerp(float(a), float(b), p_c);
		} else if constexpr (std::is_same_v<T, String>) {
			r_dst = interpolate_texts(a, b, p_c);
		} else if constexpr (std::is_same_v<T, Rect2> || std::is_same_v<T, ::AABB>) {
			r_dst = T(a.position.linear_interpolate(b.position, p_c), a.size.linear_interpolate(b.size, p_c));
		} else if constexpr (std::is_same_v<T, Transform2D> || std::is_same_v<T, Transform>) {
			r_dst = a.interpolate_with(b, p_c);
		} else if constexpr (std::is_same_v<T, Basis>) {
			// Borrows the blend of Transform by wrapping both bases, then keeps only the basis of
			// the result.
			r_dst = Transform(a).interpolate_with(Transform(b), p_c).basis;
		} else if constexpr (std::is_same_v<T, Quat>) {
			r_dst = a.slerp(b, p_c);
		} else if constexpr (HAS_LINEAR_BLEND<T>) {
			r_dst = a.linear_interpolate(b, p_c);
		} else if constexpr (VariantOp::IS_POOL_ARRAY<T> && !std::is_same_v<T, PoolByteArray> && !std::is_same_v<T, PoolStringArray>) {
			interpolate_pool(a, b, p_c, r_dst);
		} else {
			// Values with no blend, such as booleans, byte arrays and string arrays, stay at `p_a`
			// for every weight.
			r_dst = p_a;
		}
	});
}

// Computes a + b * weight, so a weight of 1 adds all of `p_b` instead of replacing `p_a` as
// `interpolate` would.
void Variant::add_weighted(const Variant &p_a, const Variant &p_b, float p_c, Variant &r_dst) {
	if (p_a._type != p_b._type) {
		if (p_a.is_num() && p_b.is_num()) {
			r_dst = float(p_a) + p_c * float(p_b);
		} else {
			r_dst = p_a;
		}
		return;
	}
	switch (p_a._type) {
		// Adding 0.5 before truncation rounds positive sums to the nearest integer: 10 and 3 at
		// 0.5 give 11.5, then 12.
		case INT: r_dst = int32_t(VariantOp::truncate(double(float(p_a) + float(p_b) * p_c) + 0.5)); break;
		case REAL: r_dst = p_a._data.real + double(p_c) * p_b._data.real; break;
		case VECTOR2: r_dst = p_a._as<Vector2>() + p_b._as<Vector2>() * p_c; break;
		case VECTOR3: r_dst = p_a._as<Vector3>() + p_b._as<Vector3>() * p_c; break;
		case RECT2: {
			const Rect2 &a = p_a._as<Rect2>(), &b = p_b._as<Rect2>();
			r_dst = Rect2(a.position + b.position * p_c, a.size + b.size * p_c);
			break;
		}
		case AABB: {
			const ::AABB &a = *p_a._data.aabb, &b = *p_b._data.aabb;
			r_dst = ::AABB(a.position + b.position * p_c, a.size + b.size * p_c);
			break;
		}
		// Rotations can't be scaled by a factor, so the identity is turned towards `p_b` by the
		// weight and that part is multiplied onto `p_a`.
		case QUAT: r_dst = p_a._as<Quat>() * Quat().slerp(p_b._as<Quat>(), p_c); break;
		case COLOR: {
			const Color sum = p_a._as<Color>() + p_b._as<Color>() * p_c;
			// Caps each channel at 1 but sets no lower bound, so a negative weight can go below 0.
			r_dst = Color(MIN(sum.r, 1.0f), MIN(sum.g, 1.0f), MIN(sum.b, 1.0f), MIN(sum.a, 1.0f));
			break;
		}
		// Types without a sum switch from `p_a` to `p_b` at a weight of 0.5.
		default: r_dst = p_c < 0.5f ? p_a : p_b; break;
	}
}
