/*
 * Checks the JSON reader and printer against each other and against exact text. reprint() parses a
 * text and prints the result, so one table covers both directions and the error messages. Other
 * tests print values that JSON has no form for, compare numbers after reading them back, and go
 * through nesting without end.
 */
#include "core/formats/json.h"
#include "tests/reports.h"

#include <bit>
#include <cfloat>
#include <gtest/gtest.h>

// What was read, printed again, or the line and text of the error.
static std::string reprint(const String &p_text) {
	// Starts with a value that a failed parse must leave as it was.
	Variant value = "before";
	String error_text;
	int error_line;
	if (JSON::parse(p_text, value, error_text, error_line) != OK) {
		EXPECT_TRUE(value == Variant("before"));
		return std::to_string(error_line) + ": " + error_text.utf8().get_data();
	}
	return JSON::print(value).utf8().get_data();
}

TEST(JSON, ReadsAndPrints) {
	const struct {
		const char *text;
		const char *printed;
	} cases[] = {
		{ "{\"b\": [1, 2.5, true, null, -1e3], \"a\": \"x\"}", "{\"b\":[1,2.5,true,null,-1000],\"a\":\"x\"}" },
		{ "[1,2,] x", "[1,2]" },
		{ "{\"a\":1,\"b\":2,\"a\":{},}", "{\"a\":{},\"b\":2}" },
		{ "\"\\u0041\\n\\/\\x\\v\\u00e9\n\t\"", "\"A\\n/x\\u000b\u00e9\\n\\t\"" },
		{ "[0.1234567, 1e-7, 100.0, 1e20]", "[0.1234567,1e-07,100,1e+20]" },
		{ "-", "-0" },
		{ "", "0: " },
		{ " \n ", "1: Expected value, got EOF." },
		{ "[,1]", "0: Expected value, got ','." },
		{ "[1 2]", "0: Expected ','" },
		{ "[1", "0: Expected ']'" },
		{ "{", "0: Expected '}'" },
		{ "{1:2}", "0: Expected key" },
		{ "{\"a\" 1}", "0: Expected ':'" },
		{ "{\"a\":1 \"b\"", "0: Expected '}' or ','" },
		{ "[\n\n foo]", "2: Expected 'true','false' or 'null', got 'foo'." },
		{ "\"\n", "1: Unterminated String" },
		{ "\"\\", "0: Unterminated String" },
		{ "\"\\u00", "0: Unterminated String" },
		{ "\"\\u00g0\"", "0: Malformed hex constant in string" },
		{ "+1", "0: Unexpected character." },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(reprint(String::utf8(c.text)), c.printed) << c.text;
	}
}

TEST(JSON, PrintsEveryKindOfValue) {
	Dictionary dictionary;
	dictionary["b"] = 1;
	dictionary["a"] = Array{ 1, "\"\\" };
	dictionary[2] = Vector2(1, 2);
	PoolRealArray numbers;
	numbers.push_back(0.5);
	numbers.push_back(-INFINITY);
	numbers.push_back(NAN);
	dictionary[true] = numbers;
	// JSON has no infinity or NaN: -1e400 overflows to minus infinity when read, and NaN becomes
	// null. Keys that are not strings turn into text.
	EXPECT_TRUE(JSON::print(dictionary) == "{\"b\":1,\"a\":[1,\"\\\"\\\\\"],\"2\":\"(1, 2)\",\"True\":[0.5,-1e400,null]}");
	dictionary.erase(true);
	EXPECT_TRUE(
			JSON::print(dictionary, "\t", true) == "{\n\t\"2\": \"(1, 2)\",\n\t\"a\": [\n\t\t1,\n\t\t\"\\\"\\\\\"\n\t],\n\t\"b\": 1\n}");
	EXPECT_TRUE(JSON::print(Array(), " ") == "[\n\n]");
	EXPECT_TRUE(JSON::print(Dictionary()) == "{}");
	EXPECT_TRUE(JSON::print(PoolByteArray{ 1, 255 }) == "[1,255]");
	EXPECT_TRUE(JSON::print(PoolColorArray{ Color(1, 0, 0.5) }) == "[\"1,0,0.5,1\"]");
}

TEST(JSON, PrintsNumbersThatReadBackTheSame) {
	uint64_t random = 1;
	for (int i = 0; i < 20000; ++i) {
		random = random * 6364136223846793005 + 1442695040888963407;
		// Divides by 1 up to 2^63 to spread the sizes. The bit pattern below also yields tiny
		// numbers, infinities and NaN, of which the last two are skipped.
		const double common = double(int64_t(random)) / double(uint64_t(1) << (i % 64));
		const double any = std::bit_cast<double>(random);
		for (double number : { common, any }) {
			ASSERT_TRUE(!std::isfinite(number) || JSON::print(number).to_double() == number) << number;
		}
	}
	for (double number : { 0.0, 5e-324, 0.1 + 0.2, 1e15, 1e23, DBL_MAX, double(INFINITY) }) {
		EXPECT_EQ(JSON::print(number).to_double(), number);
	}
}

TEST(JSON, EndsInsideValuesWithoutEnd) {
	const Silence silence;
	EXPECT_EQ(reprint(String("[").repeat(100000)), "0: Values are nested too deeply");
	EXPECT_EQ(reprint(String("{\"\":").repeat(100000)), "0: Values are nested too deeply");
	Array array;
	array.push_back(array);
	EXPECT_LT(JSON::print(array).length(), 2000);
	// Breaks the cycle, or the array would keep itself alive.
	array.clear();
}
