/*
 * Checks reading numbers from text and writing them back, mostly at the edges: the ends of the
 * integer ranges, broken exponents, infinities and rounding. The integer readers are overloads
 * that treat stray characters differently, so the same text runs through all three side by side.
 * Doubles are compared exactly, not within a tolerance.
 */
#include "tests/core/text/text_cases.h"

#include <cfloat>
#include <climits>
#include <cmath>

TEST(StringNumbers, ReadsIntegers) {
	struct {
		const char *text;
		// The member reader passes over letters and signs between digits, so "12abc34" is 1234.
		// The byte reader stops at the letter but passes over a space: "12 34" is 1234.
		int from_string, from_bytes;
		// The reader of wide characters ends at the space, giving 12, and returns 64 bits, so
		// 2147483648 stays whole where the other two stop at INT_MAX.
		int64_t from_units;
	} const cases[] = {
		{ "", 0, 0, 0 },
		{ "12abc34", 1234, 12, 12 },
		{ "  -7", -7, -7, -7 },
		{ "--5", 5, 5, 0 },
		{ "3-4", 34, 3, 3 },
		{ "12 34", 1234, 1234, 12 },
		{ "1.9", 1, 1, 1 },
		{ ".5", 0, 0, 5 },
		{ "+8", 8, 0, 8 },
		{ "abc-12x", -12, 0, -12 },
		{ "2147483648", INT_MAX, INT_MAX, 2147483648 },
		{ "-2147483648", INT_MIN, INT_MIN, INT_MIN },
		{ "-2147483649", INT_MIN, INT_MIN, -2147483649 },
		{ "9223372036854775808", INT_MAX, INT_MAX, INT64_MAX },
		{ "-9223372036854775808", INT_MIN, INT_MIN, INT64_MIN },
	};
	for (const auto &c : cases) {
		const String text = c.text;
		EXPECT_EQ(text.to_int(), c.from_string) << c.text;
		EXPECT_EQ(String::to_int(c.text), c.from_bytes) << c.text;
		EXPECT_EQ(String::to_int(text.c_str()), c.from_units) << c.text;
	}
	// One below the smallest value stays at the smallest and must not wrap round to a positive
	// number.
	EXPECT_EQ(String("-9223372036854775809").to_int64(), INT64_MIN);
	EXPECT_EQ(String("9223372036854775807").to_int64(), INT64_MAX);
	// The second argument limits how many characters are read: 3 of the 6.
	EXPECT_EQ(String::to_int("123456", 3), 123);
	EXPECT_EQ(String::to_int(u"123456", 3), 123);
}

TEST(StringNumbers, ReadsOtherBases) {
	struct {
		const char *text;
		// When set, the text needs a lower-case "0x" or "0b" after the sign; when not, a prefix
		// makes the text invalid and the result 0.
		bool prefix;
		// One wrong digit voids the whole text: "fg" is 0, not 15. "-101" suits both bases, as
		// -257 and -5.
		int64_t hex, bin;
	} const cases[] = {
		{ "ff", false, 255, 0 },
		{ "-1A", false, -26, 0 },
		{ "0x1f", true, 31, 0 },
		{ "0x1f", false, 0, 0 },
		{ "0X1f", true, 0, 0 },
		{ "-0b101", true, 0, -5 },
		{ "fg", false, 0, 0 },
		{ "-101", false, -257, -5 },
		{ "-8000000000000000", false, INT64_MIN, 0 },
		{ "8000000000000000", false, INT64_MAX, 0 },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(String(c.text).hex_to_int64(c.prefix), c.hex) << c.text;
		EXPECT_EQ(String(c.text).bin_to_int64(c.prefix), c.bin) << c.text;
	}
	// Hexadecimal 80000000 is 2147483648, one too many for an int, so it is held at INT_MAX; with
	// a minus sign it fits exactly.
	EXPECT_EQ(String("80000000").hex_to_int(false), INT_MAX);
	EXPECT_EQ(String("-80000000").hex_to_int(false), INT_MIN);
}

TEST(StringNumbers, ReadsReals) {
	struct {
		const char *text;
		double expected;
		// Characters used up. An exponent without digits is given back, so "1.5e+" ends at 3, and
		// where no number is found, as in " e5", the end is the start of the text, before the
		// space.
		int end;
	} const cases[] = {
		{ "1.5e3", 1500, 5 },
		{ "  -0.25x", -0.25, 7 },
		{ "1.5e", 1.5, 3 },
		{ "1.5e+", 1.5, 3 },
		{ ".5.5", 0.5, 2 },
		{ " e5", 0, 0 },
		{ "1e600", INFINITY, 5 },
		{ "1e-600", 0, 6 },
		{ "0e999999999999", 0, 14 },
		{ "12345678901234567890", 12345678901234567890.0, 20 },
		{ "0.000000000000000000001234567890123456789", 1.234567890123456789e-21, 41 },
		{ "2.2250738585072014e-308", DBL_MIN, 23 },
	};
	for (const auto &c : cases) {
		const char *end = nullptr;
		EXPECT_EQ(String::to_double(c.text, &end), c.expected) << c.text;
		EXPECT_EQ(end - c.text, c.end) << c.text;
		EXPECT_EQ(String(c.text).to_double(), c.expected) << c.text;
	}
}

TEST(StringNumbers, WritesReals) {
	struct {
		double number;
		// All three round 0.1234567 to six digits. Only num_real marks whole numbers with ".0",
		// and it keeps the zeros of 1e-7 where num shortens them to "0".
		const char *plain, *real, *scientific;
	} const cases[] = {
		{ 0, "0", "0.0", "0" },
		{ 100, "100", "100.0", "100" },
		{ -1.5, "-1.5", "-1.5", "-1.5" },
		{ 1e-7, "0", "0.000000", "1e-07" },
		{ 0.1234567, "0.123457", "0.123457", "0.123457" },
		{ 1.9999999, "2", "2.000000", "2" },
		{ 3000000000.5, "3000000000.5", "3000000000.5", "3e+09" },
		{ 1e20, "100000000000000000000", "100000000000000000000.0", "1e+20" },
		{ -INFINITY, "-inf", "-inf", "-inf" },
		{ -NAN, "nan", "nan", "nan" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(plain(String::num(c.number)), c.plain);
		EXPECT_EQ(plain(String::num_real(c.number)), c.real);
		EXPECT_EQ(plain(String::num_scientific(c.number)), c.scientific);
	}
	// 309 digits and the minus sign; the 16 decimals asked for are all zero and leave no trace.
	EXPECT_EQ(String::num(-DBL_MAX, 16).length(), 310);
	// 2.25 is exact in binary, so this is a true tie, and it goes to the even digit.
	EXPECT_EQ(plain(String::num(2.25, 1)), "2.2");
	// Dropping trailing zeros must not touch the zero of 10, which is no decimal.
	EXPECT_EQ(plain(String::num(10, 0)), "10");
}

TEST(StringNumbers, WritesIntegers) {
	EXPECT_EQ(plain(itos(INT64_MIN)), "-9223372036854775808");
	EXPECT_EQ(plain(uitos(UINT64_MAX)), "18446744073709551615");
	// The magnitude is 2 to the power of 63, which no int64_t can hold as a positive number.
	EXPECT_EQ(plain(String::num_int64(INT64_MIN, 2)), "-1" + std::string(63, '0'));
	EXPECT_EQ(plain(String::num_int64(255, 16)), "ff");
	EXPECT_EQ(plain(String::num_int64(255, 16, true)), "FF");
	EXPECT_EQ(plain(String::num_int64(1, 1)), "");
}

TEST(StringNumbers, Pads) {
	expect_texts({ { "3", "3.00" }, { "3.14159", "3.14" }, { "3.1", "3.10" } }, [](const String &t) { return t.pad_decimals(2); });
	expect_texts({ { "3.1", "3" }, { "3", "3" } }, [](const String &t) { return t.pad_decimals(0); });
	// Only digits before the point count, and the zeros go after the sign: "-7.5" becomes
	// "-007.5". Text without a leading digit stays as it is.
	expect_texts({ { "7", "007" }, { "-7.5", "-007.5" }, { "abc", "abc" }, { ".5", ".5" }, { "1234", "1234" } },
			[](const String &t) { return t.pad_zeros(3); });
}

TEST(StringNumbers, WritesSizes) {
	// The unit changes only above 1024 of the smaller one: 1048576 is still 1024 KiB, and one byte
	// more is 1.00 MiB.
	const std::pair<uint64_t, const char *> sizes[] = { { 0, "0 B" }, { 1024, "1024 B" }, { 1536, "1.50 KiB" }, { 1048576, "1024 KiB" },
		{ 1048577, "1.00 MiB" }, { 150 * 1048576ull, "150.0 MiB" }, { UINT64_MAX, "16.00 EiB" } };
	for (const auto &[size, expected] : sizes) {
		EXPECT_EQ(plain(String::humanize_size(size)), expected);
	}
}
