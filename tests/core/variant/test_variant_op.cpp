// Operators and blends of values.
#include "core/object/object.h"
#include "tests/core/variant/value_text.h"

// Folds the two outputs of an operator, the value and the valid flag, into one string that a table
// row can hold, with "invalid: " in front when the flag is false.
static std::string evaluate(Variant::Operator p_op, const Variant &p_a, const Variant &p_b) {
	// The seed shows whether a failed operator wrote anything: 1 == "1" leaves it and gives
	// "invalid: String untouched", while 7 / 0 replaces it with a message.
	Variant result = "untouched";
	bool valid;
	Variant::evaluate(p_op, p_a, p_b, result, valid);
	return (valid ? "" : "invalid: ") + describe(result);
}

struct OperatorCase {
	Variant a;
	Variant::Operator op;
	Variant b;
	const char *result;
};

static void expect_results(std::initializer_list<OperatorCase> p_cases) {
	for (const OperatorCase &c : p_cases) {
		// Rows of a table all fail at this one line, so the message spells out the operands and
		// the operator to tell which row it was.
		EXPECT_EQ(evaluate(c.op, c.a, c.b), c.result)
				<< describe(c.a) << " " << Variant::get_operator_name(c.op).utf8().get_data() << " " << describe(c.b);
	}
}

// Has to match the seed in evaluate(): the operator was refused and the result left alone.
static constexpr const char *INVALID = "invalid: String untouched";
static constexpr const char *BY_ZERO = "invalid: String Division By Zero";
static constexpr const char *YES = "bool True";
static constexpr const char *NO = "bool False";

TEST(VariantOperators, Comparison) {
	// Dictionaries are equal by identity here, not by content: this one equals itself, but not
	// another empty one.
	const Dictionary dictionary;
	// An Object value that holds null, which is a different type from Nil. It equals Nil, yet
	// comparing it with 1 is invalid, where Nil against 1 is a valid False.
	const Variant none = static_cast<Object *>(nullptr);
	// Numbers compare by value across types, but array elements also need the same type: 1 equals
	// 1.0, while [1] does not equal [1.0]. A type can have some orderings without the others: bool
	// and Array know less and greater, but reject less-or-equal.
	expect_results({
			{ 1, Variant::OP_EQUAL, 1.0, YES },
			{ 1, Variant::OP_EQUAL, "1", INVALID },
			{ 1, Variant::OP_EQUAL, Variant(), NO },
			{ 1, Variant::OP_NOT_EQUAL, Variant(), YES },
			{ Variant(), Variant::OP_EQUAL, 1, NO },
			{ Variant(), Variant::OP_EQUAL, Variant(), YES },
			{ Variant(), Variant::OP_EQUAL, none, YES },
			{ none, Variant::OP_NOT_EQUAL, Variant(), NO },
			{ none, Variant::OP_EQUAL, 1, INVALID },
			{ true, Variant::OP_EQUAL, 1, INVALID },
			{ NAN, Variant::OP_EQUAL, NAN, NO },
			{ NAN, Variant::OP_NOT_EQUAL, NAN, YES },
			{ Array({ 1 }), Variant::OP_EQUAL, Array({ 1.0 }), NO },
			{ Array({ 1, "a" }), Variant::OP_EQUAL, Array({ 1, "a" }), YES },
			{ dictionary, Variant::OP_EQUAL, dictionary, YES },
			{ dictionary, Variant::OP_EQUAL, Dictionary(), NO },
			{ "a/b", Variant::OP_EQUAL, NodePath("a/b"), YES },
			{ NodePath("a/b"), Variant::OP_EQUAL, "a/b", YES },
			{ PoolIntArray({ 1, 2 }), Variant::OP_EQUAL, PoolIntArray({ 1, 2 }), YES },
			{ PoolIntArray({ 1, 2 }), Variant::OP_EQUAL, PoolIntArray({ 1 }), NO },
			{ PoolIntArray(), Variant::OP_EQUAL, PoolRealArray(), INVALID },

			{ 1, Variant::OP_LESS, 1.5, YES },
			{ 1, Variant::OP_LESS, Variant(), INVALID },
			{ true, Variant::OP_LESS, false, NO },
			{ true, Variant::OP_GREATER, false, YES },
			{ true, Variant::OP_LESS_EQUAL, true, INVALID },
			{ 2.0, Variant::OP_GREATER_EQUAL, 2, YES },
			{ NAN, Variant::OP_GREATER_EQUAL, 1, NO },
			{ "b", Variant::OP_GREATER, NodePath("a"), YES },
			{ "b", Variant::OP_GREATER_EQUAL, NodePath("b"), YES },
			{ "ab", Variant::OP_LESS, "b", YES },
			{ Vector2(1, 5), Variant::OP_LESS, Vector2(2, 0), YES },
			{ Vector3(1, 2, 3), Variant::OP_LESS_EQUAL, Vector3(1, 2, 3), YES },
			{ Color(), Variant::OP_LESS, Color(), INVALID },
			{ Array({ 1, 2 }), Variant::OP_LESS, Array({ 1, 3 }), YES },
			{ Array({ 1 }), Variant::OP_GREATER, Array(), YES },
			{ Array(), Variant::OP_LESS_EQUAL, Array(), INVALID },
			{ PoolColorArray({ Color() }), Variant::OP_GREATER, PoolColorArray(), YES },
	});
}

TEST(VariantOperators, Arithmetic) {
	// Integers wrap round, and division cuts toward zero: -7 / 2 is -3 with remainder -1, as -3 *
	// 2 - 1 = -7. A zero divisor is an error for numbers and Quat, but gives inf for Vector2.
	// Order and type of the operands count: Quat times 2.0 works, Quat times 2 and 2.0 times Quat
	// do not.
	expect_results({
			{ INT64_MAX, Variant::OP_ADD, 1, "int -9223372036854775808" },
			{ 1, Variant::OP_ADD, 0.5, "float 1.5" },
			{ true, Variant::OP_ADD, 1, INVALID },
			{ "a", Variant::OP_ADD, "b", "String ab" },
			{ "a", Variant::OP_ADD, 1, INVALID },
			{ "a", Variant::OP_ADD, NodePath("b"), "String ab" },
			{ Array({ 1 }), Variant::OP_ADD, Array({ 2 }), "Array [1, 2]" },
			{ PoolIntArray({ 1 }), Variant::OP_ADD, PoolIntArray(), "PoolIntArray [1]" },
			{ PoolStringArray({ "a" }), Variant::OP_ADD, PoolStringArray({ "b" }), "PoolStringArray [a, b]" },
			{ Color(1, 1, 1, 1), Variant::OP_ADD, Color(1, 0, 0, 1), "Color 2,1,1,2" },
			{ Vector3(3, 2, 1), Variant::OP_SUBTRACT, Vector3(1, 1, 1), "Vector3 (2, 1, 0)" },
			{ Rect2(), Variant::OP_SUBTRACT, Rect2(), INVALID },

			{ 2, Variant::OP_MULTIPLY, Vector2(1, 2), "Vector2 (2, 4)" },
			{ Vector2(1, 2), Variant::OP_MULTIPLY, Vector2(3, 4), "Vector2 (3, 8)" },
			{ Quat(1, 2, 3, 4), Variant::OP_MULTIPLY, 2, INVALID },
			{ Quat(1, 2, 3, 4), Variant::OP_MULTIPLY, 2.0, "Quat (2, 4, 6, 8)" },
			{ 2.0, Variant::OP_MULTIPLY, Quat(1, 2, 3, 4), INVALID },
			{ Transform2D(1, 0, 0, 1, 5, 6), Variant::OP_MULTIPLY, Vector2(1, 1), "Vector2 (6, 7)" },
			{ Vector2(1, 1), Variant::OP_MULTIPLY, Transform2D(), INVALID },
			{ Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), Variant::OP_MULTIPLY, Vector3(1, 0, 0), "Vector3 (1, 4, 7)" },
			{ Basis(), Variant::OP_MULTIPLY, 2.0, INVALID },

			{ 7, Variant::OP_DIVIDE, 2, "int 3" },
			{ -7, Variant::OP_DIVIDE, 2, "int -3" },
			{ INT64_MIN, Variant::OP_DIVIDE, -1, "int -9223372036854775808" },
			{ 7, Variant::OP_DIVIDE, 0, BY_ZERO },
			{ 7, Variant::OP_DIVIDE, -0.0, BY_ZERO },
			{ 7.0, Variant::OP_DIVIDE, 0, BY_ZERO },
			{ Quat(), Variant::OP_DIVIDE, 0.0, BY_ZERO },
			{ Vector2(1, 1), Variant::OP_DIVIDE, 0, "Vector2 (inf, inf)" },
			{ -7, Variant::OP_MODULE, 2, "int -1" },
			{ INT64_MIN, Variant::OP_MODULE, -1, "int 0" },
			{ 7, Variant::OP_MODULE, 0, BY_ZERO },
			{ 7.5, Variant::OP_MODULE, 2, INVALID },
			{ "%d", Variant::OP_MODULE, 5, "String 5" },
			{ "%d", Variant::OP_MODULE, Array({ 1, 2 }), "invalid: String not all arguments converted during string formatting" },
	});
}

TEST(VariantOperators, UnaryBitwiseLogical) {
	// The unary operators ignore the second operand. Negating a Color inverts it, alpha included:
	// 1 - 0.25 = 0.75 and 1 - 1 = 0. A shift by 63 works, one by 64 or -1 is refused. The logical
	// operators reduce their operands to truth values first, so 1 XOR (1, 0) is true against true
	// and gives False.
	expect_results({
			{ INT64_MIN, Variant::OP_NEGATE, Variant(), "int -9223372036854775808" },
			{ Plane(1, 2, 3, 4), Variant::OP_NEGATE, 5, "Plane -1, -2, -3, -4" },
			{ Color(0.25, 0.5, 0.75, 1), Variant::OP_NEGATE, 5, "Color 0.75,0.5,0.25,0" },
			{ Color(), Variant::OP_POSITIVE, 5, INVALID },
			{ "a", Variant::OP_NEGATE, 5, INVALID },
			{ 5, Variant::OP_BIT_NEGATE, "ignored", "int -6" },
			{ 1, Variant::OP_SHIFT_LEFT, 63, "int -9223372036854775808" },
			{ 1, Variant::OP_SHIFT_LEFT, 64, INVALID },
			{ 1, Variant::OP_SHIFT_LEFT, -1, INVALID },
			{ -8, Variant::OP_SHIFT_RIGHT, 1, "int -4" },
			{ 6, Variant::OP_BIT_XOR, 3, "int 5" },
			{ 6, Variant::OP_BIT_AND, 3.0, INVALID },
			{ 1, Variant::OP_AND, "text", YES },
			{ 0, Variant::OP_OR, "", NO },
			{ 1, Variant::OP_XOR, Vector2(1, 0), NO },
			{ Vector2(), Variant::OP_NOT, 5, YES },
			{ Variant(), Variant::OP_STRING_CONCAT, 1, "String Null1" },
			{ 2, Variant::OP_IN, Array({ 1, 2.0 }), YES },
			{ 1, Variant::OP_IN, Vector2(1, 1), "invalid: bool False" },
			{ 1, Variant::OP_MAX, 1, INVALID },
	});
}

TEST(VariantOperators, ResultMayReplaceAnOperand) {
	Variant text = "ab";
	bool valid;
	// One variable is both operands and the result, so the operands have to be read before the
	// result is written. The second call even turns the variable from a String into a bool.
	Variant::evaluate(Variant::OP_ADD, text, text, text, valid);
	EXPECT_EQ(describe(text), "String abab");
	Variant::evaluate(Variant::OP_EQUAL, text, text, text, valid);
	EXPECT_EQ(describe(text), YES);
}

TEST(VariantOperators, OrderOfTypes) {
	// The C++ operators, unlike evaluate(), go by type before value: 1 differs from 1.0, and 5
	// sorts before 1.0 because int comes before float.
	EXPECT_FALSE(Variant(1) == Variant(1.0));
	EXPECT_TRUE(Variant(5) < Variant(1.0));
	EXPECT_TRUE(Variant(2) < Variant(3));
}

TEST(VariantBlends, Interpolate) {
	// Ints are cut, not rounded: 0 to 10 at 0.25 is 2.5 and gives 2. Strings blend in length too,
	// so "" to "hello" at 0.5 has two characters. Where there is no blend, as for bool or for
	// arrays of different length, the first value comes back, for bool even at weight 1.
	struct {
		Variant a, b;
		float weight;
		const char *result;
	} cases[] = {
		{ 0, 10, 0.25, "int 2" },
		{ 0, 10, -0.25, "int -2" },
		{ 0, 10.0, 0.25, "float 2.5" },
		{ "a", 1, 0.5, "String a" },
		{ "", "hello", 0.5, "String he" },
		{ "", "hello", 0, "String " },
		{ "", "hello", 1, "String hello" },
		{ "", "hello", -1, "String " },
		{ "abcd", "wxyz", 0.5, "String abyz" },
		{ Vector2(0, 10), Vector2(10, 0), 0.5, "Vector2 (5, 5)" },
		{ Rect2(0, 0, 0, 0), Rect2(4, 4, 8, 8), 0.5, "Rect2 (2, 2, 4, 4)" },
		{ PoolRealArray({ 0, 2 }), PoolRealArray({ 4, 4 }), 0.5, "PoolRealArray [2, 3]" },
		{ PoolIntArray({ 0, 2 }), PoolIntArray({ 3, 4 }), 0.5, "PoolIntArray [1, 3]" },
		{ PoolIntArray({ 0, 2 }), PoolIntArray({ 3 }), 0.5, "PoolIntArray [0, 2]" },
		{ true, false, 1, "bool True" },
		{ Dictionary(), Dictionary(), 1, "Dictionary {}" },
	};
	for (const auto &c : cases) {
		// A case that keeps the first value still has to write it, or "stale" would show up.
		Variant result = "stale";
		Variant::interpolate(c.a, c.b, c.weight, result);
		EXPECT_EQ(describe(result), c.result);
	}
}

TEST(VariantBlends, AddWeighted) {
	// The result is a + b * weight: 10 + 3 * 0.5 = 11.5, which becomes 12 for ints, where
	// interpolate() would cut. Colours stop at 1, as 0.8 + 0.5 does. A bool switches to the second
	// value from weight 0.5 on.
	struct {
		Variant a, b;
		float weight;
		const char *result;
	} cases[] = {
		{ 10, 3, 0.5, "int 12" },
		{ -3, 1.6, 0.5, "float -2.2" },
		{ 10, 3.0, 0.5, "float 11.5" },
		{ 1, "text", 0.5, "int 1" },
		{ Color(0.8, 0.8, 0.8, 1), Color(0.5, 0.5, 0.5, 0.5), 1, "Color 1,1,1,1" },
		{ true, false, 0.49, "bool True" },
		{ true, false, 0.5, "bool False" },
	};
	for (const auto &c : cases) {
		Variant result;
		Variant::add_weighted(c.a, c.b, c.weight, result);
		EXPECT_EQ(describe(result), c.result);
	}
}
