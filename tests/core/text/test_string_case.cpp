/*
 * Tests the case tables over all 16-bit units, then three ways to order text. Each pair is
 * compared in one table of expected signs, so the differences between the orders can be read along
 * a row.
 */
#include "tests/core/text/text_cases.h"

TEST(StringCase, MapsOneToOneByATable) {
	int upper_pairs = 0, lower_pairs = 0;
	for (int c = 0; c < 0x10000; ++c) {
		const CharType upper = String::find_upper(CharType(c)), lower = String::find_lower(CharType(c));
		upper_pairs += upper != c;
		lower_pairs += lower != c;
		// The dotless i maps up to 'I', which maps down to 'i'. This one-way pair is why there are
		// 666 upper pairs but 665 lower ones.
		if (upper != c && c != 0x0131) {
			EXPECT_EQ(String::find_lower(upper), c);
		}
	}
	EXPECT_EQ(upper_pairs, 666);
	EXPECT_EQ(lower_pairs, 665);
	EXPECT_EQ(String::find_upper(0x00FF), 0x0178);
	EXPECT_EQ(String::find_upper(0x0131), 'I');
	EXPECT_EQ(String::find_lower('I'), 'i');

	expect_texts({ { "aBc ß é", "ABC ß É" }, { "жук", "ЖУК" } }, [](const String &t) { return t.to_upper(); });
	expect_texts({ { "aBc ß É", "abc ß é" } }, [](const String &t) { return t.to_lower(); });
	const String already = "ABC";
	EXPECT_EQ(already.to_upper().ptr(), already.ptr());
}

TEST(StringCase, Orders) {
	struct {
		const char *a, *b;
		int plain, no_case, natural;
	} const cases[] = {
		{ "", "", 0, 0, 0 },
		{ "", "a", -1, -1, -1 },
		{ "a", "B", 1, -1, -1 },
		{ "ab", "abc", -1, -1, -1 },
		{ "abc", "ABC", 1, 0, 0 },
		{ "_", "a", -1, 1, 1 },
		{ "2", "10", 1, 1, -1 },
		{ "a010b", "a10b", -1, -1, 0 },
		{ "a12", "a13", -1, -1, -1 },
		{ "a99999999999999999999999", "a100000000000000000000000", 1, 1, -1 },
		{ ".png", "a", -1, -1, -1 },
		{ "a1", "ab", -1, -1, -1 },
		{ "abc", "ABD", 1, -1, -1 },
	};
	for (const auto &c : cases) {
		const String a = c.a, b = c.b;
		// Ignoring case compares upper-case forms, so "_" (0x5F) comes before "a" but after "A"
		// (0x41). Natural order compares runs of digits as numbers without leading zeros, even
		// when they are too long for an integer.
		EXPECT_EQ(a.casecmp_to(b), c.plain) << c.a << " " << c.b;
		EXPECT_EQ(b.casecmp_to(a), -c.plain) << c.a << " " << c.b;
		EXPECT_EQ(a.nocasecmp_to(b), c.no_case) << c.a << " " << c.b;
		EXPECT_EQ(a.naturalnocasecmp_to(b), c.natural) << c.a << " " << c.b;
		EXPECT_EQ(b.naturalnocasecmp_to(a), -c.natural) << c.a << " " << c.b;
	}
}
