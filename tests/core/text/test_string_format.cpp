/*
 * Checks the two ways text takes values: printf-like directives through sprintf and vformat, and
 * keyed placeholders through format. Each table pairs a text and its values with the expected
 * result. A failing sprintf returns its message as the text, so one column serves success and
 * failure.
 */
#include "core/variant/variant.h"
#include "tests/core/text/text_cases.h"

#include <cmath>

TEST(StringFormat, Directives) {
	struct {
		const char *format;
		Array values;
		const char *expected;
		bool error = false;
	} const cases[] = {
		{ "", {}, "" },
		{ "%%", {}, "%" },
		{ "%5d", { -5 }, "   -5" },
		{ "%05d|", { -5 }, "-0005|" },
		{ "%+d", { 5 }, "+5" },
		{ "%-5d", { -5 }, "-5   " },
		{ "%5-d", { -5 }, "-5   " },
		{ "%x %X %o %d", { 255, 255, 8, 3.9 }, "ff FF 10 3" },
		{ "%d", { INT64_MIN }, "-9223372036854775808" },
		{ "%f %.2f %08.3f %+.1f %.0f", { 1.5, -0.5, -3.14159, 2, 7 }, "1.500000 -0.50 -003.142 +2.0 7" },
		{ "%f %.20f", { -INFINITY, 0.5 }, "-inf 0.50000000000000000000" },
		{ "%*d %.*f", { 5, 42, 2, 3.14159 }, "   42 3.14" },
		{ "%-4s|%05s|%s", { "ab", "ab", true }, "ab  |   ab|True" },
		{ "%c%3c", { 65, "x" }, "A  x" },
		{ "", { 1 }, "not all arguments converted during string formatting", true },
		{ "%d %d", { 1 }, "not enough arguments for format string", true },
		{ "%*d", { "5", 42 }, "* wants number", true },
		{ "%d", { "5" }, "a number is required", true },
		{ "%1.2.3f", { 1 }, "too many decimal points in format", true },
		{ "%i", { 1 }, "unsupported format character", true },
		{ "%-05d", { 5 }, "left justification cannot be used with zeros as the padding", true },
		{ "%c", { -1 }, "unsigned byte integer is lower than maximum", true },
		{ "%c", { 256 }, "unsigned byte integer is greater than maximum", true },
		{ "%c", { "xy" }, "%c requires number or single-character string", true },
		{ "100%", {}, "incomplete format", true },
	};
	for (const auto &c : cases) {
		// The flag starts as the opposite of what is expected, so a call that leaves it alone
		// fails for good and bad formats alike.
		bool error = !c.error;
		EXPECT_EQ(plain(String(c.format).sprintf(c.values, &error)), c.expected) << c.format;
		EXPECT_EQ(error, c.error) << c.format;
	}
	bool error = false;
	// The width is far beyond an int, and the number comes back without padding.
	EXPECT_EQ(plain(String("%99999999999d").sprintf({ 1 }, &error)), "1");
	EXPECT_EQ(plain(vformat("%d-%s", 1, "a")), "1-a");
	// There is no flag to set here: this failing call gives an empty text, where sprintf hands
	// back a message.
	EXPECT_EQ(plain(vformat("%d-%s", 1, Variant(), "a")), "");
}

TEST(StringFormat, Placeholders) {
	Dictionary person;
	person["name"] = "Ann";
	person["age"] = 7;
	struct {
		const char *text;
		Variant values;
		// The key takes the place of "_": key 0 with "{_}" replaces "{0}". Values go in one after
		// another, so in one case "{0}" becomes "{1}" and then "x".
		const char *placeholder, *expected;
	} const cases[] = {
		{ "{0} and {1}", Array{ "a", "b" }, "{_}", "a and b" },
		{ "{1}{0}{1}{2}", Array{ 1, 2 }, "{_}", "212{2}" },
		{ "{name} is {age}", person, "{_}", "Ann is 7" },
		{ "% + % = %", Array{ 1, 2, 3 }, "%", "1 + 2 = 3" },
		{ "{name} {name}", Array{ Array{ "name", "Bob" }, Array{ "x" } }, "{_}", "Bob Bob" },
		{ "{0}{1}", Array{ "\"hi\"", "\"" }, "{_}", "hi" },
		{ "{0}", Array{ "{1}", "x" }, "{_}", "x" },
		{ "{0}", 5, "{_}", "{0}" },
		{ "{0}", Array(), "{_}", "{0}" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(plain(String(c.text).format(c.values, c.placeholder)), c.expected) << c.text;
	}
}
