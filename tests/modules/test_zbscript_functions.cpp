/*
 * Calls the script language's built-in functions and checks their results, errors and
 * descriptions. Two tables give functions by script name: find() turns a name into the function's
 * number, and call() runs it into a fresh Outcome. One table holds calls that must succeed, the
 * other calls that must be refused. The last two tests use the function numbers directly, to store
 * a result over an argument and to read descriptions.
 */
#include "core/object/class_db.h"
#include "modules/zbscript/runtime/zbscript_functions.h"
#include "tests/reports.h"

#include <gtest/gtest.h>

namespace {

using Functions = ZBScriptFunctions;

struct Outcome {
	// Starts as a string that no case expects, so a function that leaves the result alone fails
	// its case, even where "Null" is expected.
	Variant result = "untouched";
	Variant::CallError error;
};

// An unknown name records a test failure and gives FUNC_MAX, with which the caller carries on.
Functions::Function find(const char *p_name) {
	for (int i = 0; i < Functions::FUNC_MAX; ++i) {
		if (strcmp(Functions::get_func_name(Functions::Function(i)), p_name) == 0) {
			return Functions::Function(i);
		}
	}
	ADD_FAILURE() << "no function " << p_name;
	return Functions::FUNC_MAX;
}

Outcome call(const char *p_name, const Array &p_arguments) {
	// Holds at most eight arguments, unchecked; the longest case, range_lerp, passes five. The
	// slots point into p_arguments, which must outlive the call.
	const Variant *args[8];
	for (int i = 0; i < p_arguments.size(); ++i) {
		args[i] = &p_arguments[i];
	}
	Outcome outcome;
	Functions::call(find(p_name), args, p_arguments.size(), outcome.result, outcome.error);
	return outcome;
}

// The type's name comes first so that values which print alike but differ in type don't match.
std::string to_text(const Variant &p_value) {
	return std::string((Variant::get_type_name(p_value.get_type()) + " " + String(p_value)).utf8().get_data());
}

} // namespace

TEST(ScriptFunctions, GiveValuesOfTheRightType) {
	// Several rows sit on an edge. For wrapi, INT64_MIN is -2^63, one below a multiple of the span
	// 2^63 - 1, so it wraps to INT64_MAX - 1; an empty span, 2 to 2, gives the lower bound. For
	// char, 65601 is 65536 + 65 and comes out as "A", code 65.
	struct {
		const char *name;
		Array arguments;
		Variant expected;
	} const CASES[] = {
		{ "round", { -2.5 }, -3.0 },
		{ "fposmod", { -1.5, 1.0 }, 0.5 },
		{ "posmod", { -7, 3 }, 2 },
		{ "posmod", { 7, 0 }, 0 },
		{ "abs", { -5 }, 5 },
		{ "abs", { -5.0 }, 5.0 },
		{ "sign", { -0.5 }, -1.0 },
		{ "is_inf", { NAN }, true },
		{ "is_zero_approx", { 0.000001 }, false },
		{ "lerp", { 1, 3, 0.5 }, 2.0 },
		{ "lerp", { Vector2(0, 0), Vector2(2, 4), 0.5 }, Vector2(1, 2) },
		{ "smoothstep", { 0, 2, 1 }, 0.5 },
		{ "move_toward", { 5, 5, -1 }, 4.0 },
		{ "range_lerp", { 5, 0, 10, 0, 100 }, 50.0 },
		{ "wrapi", { -1, 0, 3 }, 2 },
		{ "wrapi", { 7, 2, 2 }, 2 },
		{ "wrapi", { INT64_MIN, 0, INT64_MAX }, INT64_MAX - 1 },
		{ "wrapf", { -0.5, 0, 2 }, 1.5 },
		{ "max", { 1, 2.5 }, 2.5 },
		{ "clamp", { 1, 3, 0 }, 3 },
		{ "nearest_po2", { 3000000000 }, 0 },
		{ "convert", { "12", int(Variant::INT) }, 12 },
		{ "char", { 65601 }, "A" },
		{ "ord", { "A" }, 65 },
		{ "str", { 1, "a", Variant() }, "1aNull" },
		{ "str2var", { "Vector2( 1, 2 )" }, Vector2(1, 2) },
		{ "str2var", { "" }, "" },
		{ "Color8", { 255, 0, 0 }, Color(1, 0, 0, 1) },
		{ "range", { 5, 2, -1 }, Array{ 5, 4, 3 } },
		{ "range", { 2.9 }, Array{ 0, 1 } },
		{ "range", { 5, 2 }, Array() },
		{ "validate_json", { "[1,\n\n}" }, "2:Expected value, got '}'." },
		{ "is_instance_valid", { 5 }, false },
		{ "instance_from_id", { 0 }, static_cast<Object *>(nullptr) },
	};
	for (const auto &[name, arguments, expected] : CASES) {
		const Outcome outcome = call(name, arguments);
		EXPECT_EQ(outcome.error.error, Variant::CallError::CALL_OK) << name;
		EXPECT_EQ(to_text(outcome.result), to_text(expected)) << name;
	}
}

TEST(ScriptFunctions, RefuseWrongArguments) {
	using E = Variant::CallError;
	struct {
		const char *name;
		Array arguments;
		E::Error error;
		// For a wrong type this is an index from zero, so 2 is lerp's third argument. For a wrong
		// count it is the number of arguments sin takes, 1.
		int argument;
		Variant::Type expected;
		const char *text;
	} const CASES[] = {
		{ "sin", {}, E::CALL_ERROR_TOO_FEW_ARGUMENTS, 1, Variant::NIL, "Null" },
		{ "sin", { 1, 2 }, E::CALL_ERROR_TOO_MANY_ARGUMENTS, 1, Variant::NIL, "Null" },
		{ "atan2", { 1, "x" }, E::CALL_ERROR_INVALID_ARGUMENT, 1, Variant::REAL, "Null" },
		{ "lerp", { 1, 2, "x" }, E::CALL_ERROR_INVALID_ARGUMENT, 2, Variant::REAL, "Null" },
		{ "convert", { 1, 27 }, E::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::INT,
				"Invalid type argument to convert(), use TYPE_* constants." },
		{ "len", { 5 }, E::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::OBJECT, "Object can't provide a length." },
		{ "range", { 1, 2, 0 }, E::CALL_ERROR_INVALID_METHOD, 0, Variant::NIL, "Step argument is zero!" },
		{ "bytes2var", { "x", 5 }, E::CALL_ERROR_INVALID_ARGUMENT, 1, Variant::BOOL, "Null" },
		{ "weakref", { 5 }, E::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::OBJECT, "Null" },
		{ "dict2inst", { Dictionary() }, E::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::OBJECT,
				"Invalid instance dictionary format (missing @path)" },
	};
	for (const auto &[name, arguments, error, argument, expected, text] : CASES) {
		const Outcome outcome = call(name, arguments);
		EXPECT_EQ(outcome.error.error, error) << name;
		EXPECT_EQ(outcome.error.argument, argument) << name;
		EXPECT_EQ(outcome.error.expected, expected) << name;
		EXPECT_EQ(std::string(String(outcome.result).utf8().get_data()), text) << name;
	}
}

// The result is the same Variant as an argument, so a function must finish reading its arguments
// before it writes. With number passed three times, str must still join three copies of 2.5.
TEST(ScriptFunctions, MayWriteOverTheirArguments) {
	Variant text = "[1]";
	const Variant *args[] = { &text };
	Variant::CallError error;
	Functions::call(Functions::FUNC_VALIDATE_JSON, args, 1, text, error);
	EXPECT_EQ(text, Variant(""));
	Variant number = 2.5;
	const Variant *numbers[] = { &number, &number, &number };
	Functions::call(Functions::FUNC_STR, numbers, 3, number, error);
	EXPECT_EQ(number, Variant("2.52.52.5"));
}

TEST(ScriptFunctions, DescribeThemselves) {
	const MethodInfo color = Functions::get_info(Functions::FUNC_COLORN);
	EXPECT_EQ(color.args.size(), 2);
	EXPECT_EQ(color.default_args[0], Variant(1.0));
	const MethodInfo print = Functions::get_info(Functions::FUNC_PRINT);
	EXPECT_TRUE(print.args.empty() && print.flags & METHOD_FLAG_VARIADIC);
	EXPECT_TRUE(Functions::get_info(Functions::FUNC_LERP).return_value.usage & PROPERTY_USAGE_ANY_TYPE);
	EXPECT_EQ(Functions::get_info(Functions::FUNC_LOAD).return_value.class_name, "Resource");
	EXPECT_TRUE(Functions::is_constant_foldable(Functions::FUNC_LEN));
	EXPECT_FALSE(Functions::is_constant_foldable(Functions::FUNC_LERP_ANGLE));

	const Silence silence;
	Reports reports;
	// FUNC_MAX is one past the last function, so it has no name: the answer is an empty string and
	// a report.
	EXPECT_STREQ(Functions::get_func_name(Functions::FUNC_MAX), "");
	EXPECT_TRUE(reports.has("get_func_name"));
}
