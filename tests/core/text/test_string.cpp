// Text: storage, comparison, joining, and the way to and from UTF-8.
#include "core/text/ustring.h"

#include <gtest/gtest.h>
#include <vector>

// Builds text from 16-bit units, which plain char literals cannot express.
static String units(std::initializer_list<CharType> p_units) {
	String text;
	for (CharType unit : p_units) {
		text += unit;
	}
	return text;
}

TEST(String, NothingMakesAnEmptyText) {
	const String empties[] = { String(), String((const char *)nullptr), String(""), String((const CharType *)nullptr), String(u""),
		String(u"abc", 0), String::chr(0), String::utf8("") };
	for (const String &text : empties) {
		// Empty text has no buffer, yet c_str() must still point at a zero.
		EXPECT_EQ(text.ptr(), nullptr);
		EXPECT_TRUE(text == String() && text == "" && text == u"");
		EXPECT_EQ(text.length(), 0);
		EXPECT_EQ(*text.c_str(), 0);
		EXPECT_EQ(text.hash(), 5381u);
		EXPECT_STREQ(text.utf8().get_data(), "");
	}
}

TEST(String, LimitsAndRanges) {
	EXPECT_TRUE(String(u"abc", 2) == "ab");
	EXPECT_TRUE(String(u"abc", 9) == "abc");
	// A length of -1 means up to the terminator. The next array has none, so a fourth unit must
	// not be read.
	EXPECT_TRUE(String(String::CharRange{ u"abc", -1 }) == "abc");
	const CharType unterminated[] = { u'a', u'b', u'c' };
	EXPECT_TRUE(String(String::CharRange{ unterminated, 3 }) == "abc");
}

TEST(String, SharedUntilWritten) {
	String a;
	String b = "ab";
	a += b;
	// Appending to an empty text takes over the other's buffer. The next append must therefore
	// copy first, or b would change too.
	EXPECT_EQ(a.ptr(), b.ptr());
	a += u'c';
	EXPECT_TRUE(a == "abc");
	EXPECT_TRUE(b == "ab");

	String c = a;
	c.set(0, u'x');
	EXPECT_TRUE(a == "abc");
	EXPECT_TRUE(c == "xbc");
}

TEST(String, AppendsItself) {
	String text = "ab";
	for (int i = 0; i < 6; ++i) {
		// The source is the buffer that grows, and it may move while being appended. Six doublings
		// turn 2 units into 128.
		text += text;
	}
	EXPECT_EQ(text.length(), 128);
	String tail = "abcdefg";
	// Points into the text's own buffer at "efg", which must survive the growth; the assignment
	// below reads from its own buffer in the same way.
	tail += tail.c_str() + 4;
	EXPECT_TRUE(tail == "abcdefgefg");
	tail = tail.c_str() + 7;
	EXPECT_TRUE(tail == "efg");
	EXPECT_TRUE("x" + tail + "y" + u"z" + (u'<' + tail) == "xefgyz<efg");
}

TEST(String, ZeroUnitsCountForLengthButEndOrderAndHash) {
	const String plain = "ab";
	String with_zero = plain;
	with_zero += CharType(0);
	EXPECT_EQ(with_zero.length(), 3);
	EXPECT_FALSE(with_zero == plain || with_zero == "ab");
	// Order and hash stop at the zero, equality does not. Two texts can thus be unequal with
	// neither before the other.
	EXPECT_FALSE(with_zero < plain || plain < with_zero);
	EXPECT_EQ(with_zero.hash(), plain.hash());
	EXPECT_EQ((with_zero + "c").length(), 4);
	EXPECT_EQ(with_zero.utf8().length(), 3);
}

TEST(String, HighBytesOfPlainTextStandForNothing) {
	const String text = "\xE9";
	// As a signed char this byte is -23, which widens to 0xFFE9.
	EXPECT_EQ(text[0], 0xFFE9);
	EXPECT_FALSE(text == "\xE9");
	EXPECT_EQ(String::hash("Node2D"), String("Node2D").hash());
	EXPECT_EQ(String::hash("Node2D", 4), String::hash(u"Node2D", 4));
}

TEST(String, OrdersByUnit) {
	// Units compare as unsigned values; as signed ones 0xFF00 would come first.
	const String ordered[] = { "", "B", "a", "ab", "abc", "b", units({ 0x4E00 }), units({ 0xFF00 }) };
	for (int i = 0; i < 8; ++i) {
		for (int j = 0; j < 8; ++j) {
			EXPECT_EQ(ordered[i] < ordered[j], i < j) << i << " " << j;
			EXPECT_EQ(ordered[i] >= ordered[j], i >= j) << i << " " << j;
		}
	}
}

TEST(String, DecodesUtf8) {
	struct {
		const char *bytes;
		int length;
		String text;
	} const cases[] = {
		{ "h\xC3\xA9", -1, units({ 'h', 0xE9 }) },
		{ "\xEF\xBB\xBF", 3, "" },
		{ "\xEF\xBB\xBFz", -1, "z" },
		{ "abc", 2, "ab" },
		{ "a\0bc", 4, "a" },
		{ "\xF0\x9F\x98\x80", -1, " " },
		{ "\xE2\x82\xAC\xED\xA0\xBD", -1, units({ 0x20AC, 0xD83D }) },
		{ "\xE0\x9F\xBF", -1, units({ 0x07FF }) },
	};
	for (const auto &c : cases) {
		String text = "old";
		// False means success, and the old text must be gone. A leading byte order mark is
		// dropped, a zero byte ends the text even within the given length, and a four-byte
		// sequence, too large for one unit, becomes a space.
		EXPECT_FALSE(text.parse_utf8(c.bytes, c.length));
		EXPECT_TRUE(text == c.text) << c.bytes;
	}
	const String all = units({ 0x41, 0xE9, 0x20AC, 0xD83D });
	EXPECT_STREQ(all.utf8().get_data(), "A\xC3\xA9\xE2\x82\xAC\xED\xA0\xBD");
	EXPECT_TRUE(String::utf8(all.utf8().get_data()) == all);
	// ascii() keeps the low byte of a unit: 0x20AC becomes 0xAC.
	EXPECT_STREQ(units({ 'a', 0x20AC }).ascii().get_data(), "a\xAC");
}

TEST(String, RefusesBrokenUtf8) {
	// Stray continuation bytes, sequences cut short, overlong forms and lead bytes that UTF-8 does
	// not use.
	const char *broken[] = { "\x80", "a\xC3", "\xC0\x80", "\xC1\xBF", "\xE2\x82", "\xC3Z", "\xE0\x80\x80", "\xF0\x80\x80\x80", "\xFE",
		"\xFF", "ab\xFD\x80\x80" };
	for (const char *bytes : broken) {
		// An exact copy, so that the sanitizer sees a read past its end.
		const std::vector<char> exact(bytes, bytes + strlen(bytes));
		String text;
		EXPECT_TRUE(text.parse_utf8(exact.data(), int(exact.size()))) << bytes;
		EXPECT_TRUE(String::utf8(exact.data(), int(exact.size())) == String());
	}
	// Null is an error here, although the constructor takes it as empty text.
	EXPECT_TRUE(String().parse_utf8(nullptr));
}

TEST(CharString, GrowsAndCompares) {
	CharString text = "ab";
	text += 'c';
	EXPECT_TRUE(text == CharString("abc"));
	EXPECT_TRUE(CharString("ab") < text);
	EXPECT_EQ(text.length(), 3);
	CharString empty;
	// With no buffer yet, the append must also supply the terminator that the next check relies
	// on.
	empty += 'x';
	EXPECT_STREQ(empty.get_data(), "x");
	empty = nullptr;
	EXPECT_EQ(empty.size(), 0);
}
