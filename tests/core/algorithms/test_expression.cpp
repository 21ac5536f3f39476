/*
 * Runs expressions given as text and compares the type and value of the result, or the message of
 * the error, with tables of cases. A shared helper parses and executes each text and marks whether
 * it failed in parsing or in running. Later tests use an Expression directly, for what one text
 * alone can't show: errors that stay after a success, parsing anew during a run, and the limits on
 * depth and length.
 */
#include "core/algorithms/a_star.h"
#include "core/algorithms/expression.h"
#include "core/object/class_db.h"
#include "tests/core/text/text_cases.h"
#include "tests/core/variant/value_text.h"
#include "tests/reports.h"

// The value, or the error in brackets.
static std::string run(const String &p_text, const Array &p_inputs = Array(), Object *p_base = nullptr) {
	Ref<Expression> expression;
	expression.instance();
	// Each text may use the names `x` and `y`. A test may pass fewer inputs as long as its text
	// doesn't ask for the others.
	if (expression->parse(p_text, { "x", "y" }) != OK) {
		return "parse: " + plain(expression->get_error_text());
	}
	const Variant value = expression->execute(p_inputs, p_base, false);
	// The failure has to be asked for, since the value alone doesn't tell: a failed run that
	// doesn't show its errors may still return something, such as the text "Division By Zero".
	return expression->has_execute_failed() ? "run: " + plain(expression->get_error_text()) : describe(value);
}

static void expect_values(std::initializer_list<TextCase> p_cases) {
	for (const TextCase &c : p_cases) {
		// So `x` is 7 and `y` is Vector2(1, 2) in all the tables below.
		EXPECT_EQ(run(String::utf8(c.text), { 7, Vector2(1, 2) }), c.expected) << "for " << c.text;
	}
}

TEST(Expression, Literals) {
	// A point or a negative exponent makes a number a float, so 1e+3 stays an int and 1.5e3
	// doesn't. 9223372036854775808 is one more than the largest int of 64 bits, yet keeps its
	// value. An unknown escape such as \q gives the character itself, a list may end with a comma,
	// and the later of two equal keys wins but stays at the place of the first.
	expect_values({
			{ "5", "int 5" },
			{ " \t5\n", "int 5" },
			{ "5.", "float 5" },
			{ ".5", "float 0.5" },
			{ "1.5e3", "float 1500" },
			{ "1e-3", "float 0.001" },
			{ "1e+3", "int 1000" },
			{ "0e999999999", "int 0" },
			{ "1e999999999", "float inf" },
			{ "[9223372036854775807, 9223372036854775808, 1e20]",
					"Array [9223372036854775807, 9223372036854775808, 100000000000000000000]" },
			{ "0x1F", "int 0" },
			{ "null", "Nil Null" },
			{ "true", "bool True" },
			{ "INF", "float inf" },
			{ "TAU - 2 * PI", "float 0" },
			{ R"("it's")", "String it's" },
			{ R"('a\'\\\q\t\u00e9')", "String a'\\q\t\u00e9" },
			{ "[1, [2,], {}]", "Array [1, [2], {}]" },
			{ "{1: 2, 'a': 3, 1: 4}", "Dictionary {1:4, a:3}" },
			{ "Vector2(1, 2)", "Vector2 (1, 2)" },
	});
}

TEST(Expression, Operators) {
	// The bits show the order of precedence: ~5 is -6, 3 << 1 is 6, -6 & 6 is 2, 2 ^ 1 is 3, and 3
	// | 8 is 11. Subtraction goes from left to right, so 8 - 3 - 2 is 3 and not 7. `not` binds
	// more weakly than == and `in`, but more strongly than `and`. $0 is the first input by its
	// number, here the same 7 as `x`.
	expect_values({
			{ "2 + 3 * 4", "int 14" },
			{ "8 - 3 - 2", "int 3" },
			{ "- - 5", "int 5" },
			{ "2 + -3", "int -1" },
			{ "-x % 4", "int -3" },
			{ "~5 & 3 << 1 ^ 1 | 8", "int 11" },
			{ "1 < 2 == true", "bool True" },
			{ "not 1 == 2", "bool True" },
			{ "!true || 2 >= 2 && 1 != 1", "bool False" },
			{ "not 3 in [1, 2] and x > 6", "bool True" },
			{ "(1 + 2) * 3", "int 9" },
			{ "-y.x", "float -1" },
			{ "[1, 2, 3][1 + 1]", "int 3" },
			{ "'abc'.length() + 'abc'.substr(1).length()", "int 5" },
			{ "$0 + x", "int 14" },
			// Only the first expression counts.
			{ "1 2", "int 1" },
			{ "1)", "int 1" },
	});
}

TEST(Expression, ParseErrors) {
	const char *const expected_expression = "parse: Expected expression.";
	// The first error met is the one reported: sin(1, 2) ? complains about the arguments and never
	// gets to the question mark.
	expect_values({
			{ "", expected_expression },
			{ "1 +", expected_expression },
			{ "not", expected_expression },
			{ "* 2", expected_expression },
			{ "1 = 2", "parse: Expected '='" },
			{ "1 ?", "parse: Unexpected character." },
			{ "\u00e9", "parse: Unexpected character." },
			{ "$x", "parse: Expected number after '$'" },
			{ "'abc", "parse: Unterminated String" },
			{ "'\\", "parse: Unterminated String" },
			{ "'\\u12", "parse: Unterminated String" },
			{ "'\\u12x4'", "parse: Malformed hex constant in string" },
			{ "(1", "parse: Expected ')'" },
			{ "[1 2]", "parse: Expected ',' or ']'" },
			{ "{1: 2 3: 4}", "parse: Expected ',' or '}'" },
			{ "f(1 2)", "parse: Expected ',' or ')'" },
			{ "{1}", "parse: Expected ':'" },
			{ "x[1", "parse: Expected ']' at end of index." },
			{ "x.abs", "parse: Expected identifier after '.'" },
			{ "sin", "parse: Expected '('" },
			{ "Vector2", "parse: Expected '('" },
			{ "sin(1, 2) ?", "parse: Builtin func 'sin' expects 1 arguments." },
			{ "2 * not 3", "parse: Unexpected two consecutive operators." },
	});
	Reports reports;
	// Besides its error text this case raises a report, which the table has no way to check.
	EXPECT_EQ(run("1 not 2"), "parse: Yet another parser bug....");
	EXPECT_TRUE(reports.has("Method failed."));
}

TEST(Expression, ExecutionErrors) {
	// All of these parse, and fail only once they are executed. An input number too large for 32
	// bits is held at 2147483647 instead of wrapping round to one that might exist. Negation is
	// run as an operator whose second operand is Nil, hence the message for -'a'.
	expect_values({
			{ "$5", "run: Invalid input 5 (not passed) in expression" },
			{ "$99999999999", "run: Invalid input 2147483647 (not passed) in expression" },
			{ "z", "run: self can't be used because instance is null (not passed)" },
			{ "z()", "run: self can't be used because instance is null (not passed)" },
			{ "1 / 0", "run: Invalid operands to operator /, int and int." },
			{ "-'a'", "run: Invalid operands to operator - (negation), String and Nil." },
			{ "[1][1]", "run: Invalid index of type int for base type Array" },
			{ "y.z", "run: Invalid named index 'z' for base type Vector2" },
			{ "Vector2(1, 2, 3)", "run: Invalid arguments to construct 'Vector2'" },
			{ "sqrt('a')", "run: Builtin Call Failed. " },
			{ "ord('ab')", "run: Builtin Call Failed. Expected a string of length 1 (a character)." },
			{ "'a'.nothing()", "run: On call to 'nothing':" },
			// Both sides are always looked at.
			{ "false and 1 / 0", "run: Invalid operands to operator /, int and int." },
	});
}

TEST(Expression, Functions) {
	// For `max` and `clamp`, one float among the arguments makes the result a float. The lowest
	// int has no positive counterpart, so `abs` returns it unchanged. `posmod` refuses 0, and also
	// -2147483648 by -1, whose quotient doesn't fit into 32 bits. Wrapping into an empty range
	// gives its start: wrapi(4, 2, 2) is 2. `move_toward` stops at its goal, so 0 to 10 by 30
	// gives 10. `lerp_angle` takes the short way round, to -PI / 2 instead of 3 * PI / 2.
	expect_values({
			{ "abs(-3)", "int 3" },
			{ "abs(-9223372036854775807 - 1)", "int -9223372036854775808" },
			{ "abs(-2.5)", "float 2.5" },
			{ "[sign(0), sign(-0.5)]", "Array [0, -1]" },
			{ "max(1, 2)", "int 2" },
			{ "max(1, 2.5)", "float 2.5" },
			{ "max(0.1, 0.2) == 0.2", "bool False" },
			{ "clamp(5, 0, 3)", "int 3" },
			{ "clamp(5, 0, 3.0)", "float 3" },
			{ "[posmod(-7, 3), fposmod(-7.0, 3.0), fmod(-7.0, 3.0)]", "Array [2, 2, -1]" },
			{ "posmod(1, 0)", "run: Builtin Call Failed. " },
			{ "posmod(-2147483648, -1)", "run: Builtin Call Failed. " },
			{ "[wrapi(5, 0, 3), wrapi(-1, 0, 3), wrapi(4, 2, 2), wrapi(5, 3, 0), wrapi(-9223372036854775807, 1, 0)]",
					"Array [2, 2, 2, 2, 1]" },
			{ "[wrapf(1.0, 2.0, 2.0), wrapf(-0.5, 0, 2)]", "Array [2, 1.5]" },
			{ "[round(-2.5), round(2.5)]", "Array [-3, 3]" },
			{ "[nearest_po2(0), nearest_po2(1), nearest_po2(5), nearest_po2(-5), nearest_po2(-2147483648)]",
					"Array [0, 1, 8, 0, 2147483648]" },
			{ "[is_inf(NAN), is_nan(INF)]", "Array [True, False]" },
			{ "[smoothstep(1.0, 1.0, 5), smoothstep(0, 2, 1)]", "Array [1, 0.5]" },
			{ "[move_toward(0, 10, 3), move_toward(0, 10, 30), move_toward(5, -5, 3)]", "Array [3, 10, 2]" },
			{ "lerp_angle(0, 3 * PI / 2, 1) + PI / 2 < 0.000001", "bool True" },
			{ "range_lerp(5, 0, 10, 100, 200)", "float 150" },
			{ "polar2cartesian(2, 0)", "Vector2 (2, 0)" },
			{ "rand_seed(12) == rand_seed(12)", "bool True" },
			{ "convert('12', 2)", "int 12" },
			{ "convert(1, 27)", "run: Builtin Call Failed. Invalid type argument to convert(), use TYPE_* constants." },
			{ "[typeof(1.0), typeof(null), type_exists('Reference')]", "Array [3, 0, True]" },
			{ "char(65) + char(0)", "String A" },
			{ "ord('A')", "int 65" },
			{ "str2var(var2str([1, {'a': 2.5}]))", "Array [1, {a:2.5}]" },
			{ "bytes2var(var2bytes([1, 'a'], false), false)", "Array [1, a]" },
			{ "color_named('red', 0.5)", "String 1, 0, 0, 0.5" },
			{ "weakref(null)", "run: Builtin Call Failed. " },
	});
	// Each function needs a name, so one added without it fails here.
	for (int i = 0; i < Expression::FUNC_MAX; ++i) {
		EXPECT_FALSE(Expression::get_func_name(i).empty());
	}
	// Pins a function to its number, so putting another one in front of it shows up.
	EXPECT_EQ(plain(Expression::get_func_name(68)), "color_named");
}

TEST(Expression, BaseObject) {
	Ref<AStar> graph;
	graph.instance();
	graph->add_point(4, Vector3(1, 2, 3));
	// With `x` as 7 the point asked for is 4, whose z of 3 and the count of 1 make 4. A method may
	// be called with or without `self`.
	EXPECT_EQ(run("get_point_position(x - 3).z + self.get_point_count()", { 7 }, graph.ptr()), "float 4");
	EXPECT_EQ(run("weakref(self).get_ref() == self", Array(), graph.ptr()), "bool True");
	EXPECT_EQ(run("funcref(self, 'has_point').call_func(4)", Array(), graph.ptr()), "bool True");
	// An input's name that is called belongs to the object.
	EXPECT_EQ(run("x(1)", { 7 }, graph.ptr()), "run: On call to 'x':");
}

TEST(Expression, ErrorsOutliveSuccess) {
	Ref<Expression> expression;
	expression.instance();
	Reports reports;
	// An expression that was never parsed counts as one with an error, whose text is still empty.
	EXPECT_EQ(expression->execute(), Variant());
	EXPECT_TRUE(reports.has("\"error_set\"") && reports.has("There was previously a parse error: .")) << reports.take();
	reports.take();

	EXPECT_EQ(expression->parse("1 / x", { "x" }), OK);
	EXPECT_EQ(expression->execute({ 0 }), Variant());
	EXPECT_TRUE(reports.has("\"p_show_error\"")) << reports.take();
	reports.take();
	// With errors not shown, the operator's own message comes back as the value, where the same
	// failure gave Nil above.
	EXPECT_EQ(expression->execute({ 0 }, nullptr, false), Variant("Division By Zero"));
	EXPECT_EQ(expression->execute({ 1 }), Variant(1));
	EXPECT_FALSE(expression->has_execute_failed());
	// A success resets the failed state but not the text, so the text means something only after
	// `has_execute_failed` has said yes.
	EXPECT_EQ(plain(expression->get_error_text()), "Invalid operands to operator /, int and int.");
	EXPECT_EQ(expression->parse("1 +"), ERR_INVALID_PARAMETER);
	// The failed parse also ends the use of the expression that worked before it.
	EXPECT_EQ(expression->execute(), Variant());
	EXPECT_TRUE(reports.has("There was previously a parse error: Expected expression.."));
}

// A method that the expression calls parses the same expression anew.
TEST(Expression, ParseWhileRunning) {
	// The expression calls `parse` on itself by name, which needs the class to be registered.
	ClassDB::register_class<Expression>();
	Ref<Expression> expression;
	expression.instance();
	ASSERT_EQ(expression->parse("[parse('1 + 1'), 'still', [here]]", { "here" }), OK);
	// The run under way must keep the old expression and its inputs alive until it ends. The 0 is
	// OK, as returned by the inner `parse`, and the elements after it are still evaluated with
	// `here` as 5.
	EXPECT_EQ(describe(expression->execute({ 5 }, expression.ptr())), "Array [0, still, [5]]");
	// Only the next run uses what was parsed in between.
	EXPECT_EQ(expression->execute(), Variant(2));
}

TEST(Expression, DeepAndLong) {
	const auto repeated = [](const char *p_text, int p_count) { return String(p_text).repeat(p_count); };
	// 500 levels must work and 5000 must be refused with an error instead of using up the stack.
	EXPECT_EQ(run(repeated("(", 500) + "1" + repeated(")", 500)), "int 1");
	EXPECT_EQ(run(repeated("(", 5000)), "parse: The expression is nested too deeply.");
	EXPECT_EQ(run(repeated("[", 5000)), "parse: The expression is nested too deeply.");
	// A chain of operators has a limit of its own, somewhere between 2000 and 5000, which signs
	// and named indices run into as well.
	EXPECT_EQ(run(repeated("1+", 2000) + "1"), "int 2001");
	EXPECT_EQ(run(repeated("1+", 5000) + "1"), "parse: The expression is too long.");
	EXPECT_EQ(run(repeated("-", 5000) + "1"), "parse: The expression is too long.");
	EXPECT_EQ(run("x" + repeated(".x", 5000)), "parse: The expression is too long.");
	// The limit is on one chain and not on the whole text: 5000 short products side by side are
	// fine.
	EXPECT_EQ(run("[" + repeated("1*1,", 5000) + "].size()"), "int 5000");
}
