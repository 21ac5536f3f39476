// Slicing, splitting, replacing and reflowing.
#include "core/text/string_builder.h"
#include "tests/core/text/text_cases.h"

#include <climits>

TEST(StringSlice, Substrings) {
	const String text = "hello";
	struct {
		int from, length;
		const char *expected;
	} const cases[] = { { 1, -1, "ello" }, { 1, INT_MAX, "ello" }, { 4, 1, "o" }, { 5, 1, "" }, { -1, 2, "" }, { 0, 0, "" }, { 1, -2, "" },
		{ 0, 5, "hello" } };
	for (const auto &c : cases) {
		// Length -1 means the rest, other negative lengths give nothing, and a length past the end
		// is cut. With from 1 and INT_MAX, adding the two would overflow.
		EXPECT_EQ(plain(text.substr(c.from, c.length)), c.expected) << c.from << " " << c.length;
	}
	// The whole text comes back as the same buffer, not as a copy.
	EXPECT_EQ(text.substr(0).ptr(), text.ptr());
	// right() takes a start position and not a count: right(2) is "llo", right(0) the whole text
	// and right(5) nothing.
	EXPECT_EQ(plain(text.left(2) + text.left(9) + text.left(-1) + text.right(2) + text.right(0) + text.right(5)), "hehellollohello");
}

TEST(StringSlice, Pieces) {
	const String text = "a,b,,c,";
	// Index 4 is the empty piece after the last comma; index 5 is out of range and looks the same.
	const char *pieces[] = { "a", "b", "", "c", "", "" };
	for (int i = 0; i < 6; ++i) {
		EXPECT_EQ(plain(text.get_slice(",", i)), pieces[i]);
		EXPECT_EQ(plain(text.get_slicec(',', i)), pieces[i]);
	}
	EXPECT_EQ(text.get_slice_count(","), 5);
	// Without the delimiter in it, the whole text is returned whatever the index.
	EXPECT_EQ(plain(text.get_slice("x", 3)), "a,b,,c,");
	EXPECT_EQ(plain(text.get_slice(",", -1) + text.get_slice("", 0)), "");
}

TEST(StringSlice, Splits) {
	struct {
		const char *text, *delimiter;
		bool allow_empty;
		int maxsplit;
		const char *split, *rsplit;
	} const cases[] = {
		{ "a,,b", ",", true, 0, "a||b", "a||b" },
		{ "a,,b", ",", false, 0, "a|b", "a|b" },
		{ "", ",", true, 0, "", "" },
		{ "", ",", false, 0, "(none)", "(none)" },
		{ "a,b,c", ",", true, 1, "a|b,c", "a,b|c" },
		{ ",a,,b,c", ",", false, 2, "a|b|c", ",a,|b|c" },
		{ "abc", "", true, 0, "abc", "abc" },
		{ "abbba", "bb", true, 0, "a|ba", "ab|a" },
		{ "ab", "ab", true, 0, "|", "|" },
	};
	// A maxsplit of 0 sets no limit. Otherwise the unsplit rest is the last piece of split() and
	// the first of rsplit(). Skipped empty pieces do not count: ",a,,b,c" with 2 gives a, b and
	// the rest "c", or from the end c, b and the rest ",a,". Direction matters for overlaps too:
	// "abbba" by "bb" is "a|ba" or "ab|a".
	for (const auto &c : cases) {
		EXPECT_EQ(plain(String(c.text).split(c.delimiter, c.allow_empty, c.maxsplit)), c.split) << c.text;
		EXPECT_EQ(plain(String(c.text).rsplit(c.delimiter, c.allow_empty, c.maxsplit)), c.rsplit) << c.text;
	}
	EXPECT_EQ(plain(String(" a \t b\n").split_spaces()), "a|b");
	EXPECT_EQ(plain(String(", ").join({ "a", "", "c" })), "a, , c");
	EXPECT_EQ(plain(String(", ").join({ "a" }) + String(", ").join({})), "a");
}

TEST(StringSlice, SplitsNumbers) {
	// An empty piece counts as 0 unless empty pieces are left out.
	EXPECT_TRUE(String("1.5,,2").split_floats(",") == (Vector<float>{ 1.5f, 0, 2 }));
	EXPECT_TRUE(String("1.5,,2").split_floats(",", false) == (Vector<float>{ 1.5f, 2 }));
	// The number is read from where the piece starts and is not cut off at the delimiter, so the
	// first one is 1e5 and not 1.
	EXPECT_TRUE(String("1e5").split_floats("e") == (Vector<float>{ 100000, 5 }));
	EXPECT_TRUE(String("1-2").split_ints("-") == (Vector<int>{ 1, 2 }));
	// Empty delimiters in the list are passed over.
	EXPECT_TRUE(String("1, 2;3").split_ints_any({ "", ";", ", " }) == (Vector<int>{ 1, 2, 3 }));
	EXPECT_TRUE(String("7").split_floats_any({ "" }) == (Vector<float>{ 7 }));
}

TEST(StringEdit, Replaces) {
	const String text = "aXa";
	// Inserted text is not searched again; otherwise this would not end.
	EXPECT_EQ(plain(text.replace(String("a"), String("aa"))), "aaXaa");
	EXPECT_EQ(plain(text.replace("a", nullptr)), "X");
	EXPECT_EQ(plain(text.replacen("x", "aX")), "aaXa");
	EXPECT_EQ(plain(text.replace_first("a", "b")), "bXa");
	// With nothing to replace, the same buffer is returned.
	EXPECT_EQ(text.replace("", "b").ptr(), text.ptr());
	EXPECT_EQ(text.replace(String("x"), String("b")).ptr(), text.ptr());
}

TEST(StringEdit, InsertsErasesRepeats) {
	const String text = "abcd";
	// A negative position leaves the text alone, and one past the end appends.
	EXPECT_EQ(plain(text.insert(-1, "X") + text.insert(99, "X") + text.insert(1, "X")), "abcdabcdXaXbcd");
	struct {
		int position, chars;
		const char *expected;
	} const cases[] = { { 1, 2, "ad" }, { 10, 2, "abcd" }, { 1, INT_MAX, "a" }, { INT_MAX, INT_MAX, "abcd" }, { 0, 4, "" } };
	for (const auto &c : cases) {
		String erased = text;
		// Position 1 with INT_MAX characters must clear the rest without overflowing their sum; a
		// position past the end changes nothing.
		erased.erase(c.position, c.chars);
		EXPECT_EQ(plain(erased), c.expected) << c.position << " " << c.chars;
	}
	// Four units times INT_MAX do not fit an int length, so that call yields nothing, like 0 and
	// -1.
	EXPECT_EQ(plain(text.repeat(2) + text.repeat(0) + text.repeat(-1) + text.repeat(INT_MAX)), "abcdabcd");
}

TEST(StringEdit, TrimsAndPads) {
	expect_texts({ { " \t a b \n", "a b" }, { " \n", "" }, { "", "" } }, [](const String &t) { return t.strip_edges(); });
	expect_texts({ { " a ", " a" } }, [](const String &t) { return t.strip_edges(false, true); });
	// The argument is a set of characters, not a prefix: "abcab" loses a and b until c stops it.
	// trim_prefix() below takes its argument as a whole.
	expect_texts({ { "abcab", "cab" }, { "ab", "" }, { "c", "c" } }, [](const String &t) { return t.lstrip("ab"); });
	expect_texts({ { "abcab", "abc" } }, [](const String &t) { return t.rstrip("ab"); });
	expect_texts({ { "resource", "ource" }, { "are", "are" } }, [](const String &t) { return t.trim_prefix("res"); });
	expect_texts({ { "a.tscn", "a" } }, [](const String &t) { return t.trim_suffix(".tscn"); });
	expect_texts({ { "42", "00042" }, { "123456", "123456" } }, [](const String &t) { return t.lpad(5, "0"); });
	// The padding is repeated once per missing unit, so a longer padding overshoots: three times
	// "ab" makes 7 units instead of 4.
	expect_texts({ { "x", "xababab" } }, [](const String &t) { return t.rpad(4, "ab"); });
	// Subtracting the length from INT_MIN would overflow; the text must come back unchanged.
	EXPECT_EQ(plain(String("a").lpad(INT_MIN)), "a");
}

TEST(StringEdit, RestylesNames) {
	// A run of capitals stays together up to the one that starts a word. A digit opens a new word,
	// but a small letter after it does not.
	expect_texts({ { "HTTPServer", "HTTP_Server" }, { "myVar2Name", "my_Var_2_Name" }, { "x1y", "x_1y" }, { "", "" } },
			[](const String &t) { return t.camelcase_to_underscore(false); });
	expect_texts({ { "camelCaseText", "Camel Case Text" }, { "some_name  x", "Some Name X" }, { "", "" }, { "éa", "Éa" } },
			[](const String &t) { return t.capitalize(); });
}

TEST(StringEdit, Reflows) {
	// The first line with text sets the indentation to remove, so b keeps two of its six spaces.
	// Blank lines become empty, and a line without that indentation keeps its text.
	expect_texts({ { "    a\n      b\n    c", "a\n  b\nc" }, { "\n\ta\n   \n\tb\nc\n", "\na\n\nb\nc\n" }, { "", "" } },
			[](const String &t) { return t.dedent(); });
	expect_texts({ { "ab cd ef", "ab\ncd\nef" }, { "a\nb", "a\nb" } }, [](const String &t) { return t.word_wrap(4); });
	expect_texts({ { "abcdefgh", "\nabcd\nefgh\n" } }, [](const String &t) { return t.word_wrap(3); });
}

TEST(StringBuilder, BuildsInOrder) {
	StringBuilder builder;
	EXPECT_TRUE(builder.append_string("").append_cstring("").build().empty());
	builder.append_cstring("a").append_string("bc").append_cstring("\xE9").append_string("d");
	const String text = builder.build();
	// append_cstring() must widen high bytes just as the String constructor does.
	EXPECT_TRUE(text == String("abc\xE9") + "d");
	// Building does not use up the pieces: a second build gives the same text, and appending can
	// go on.
	EXPECT_TRUE(builder.build() == text);
	EXPECT_TRUE(builder.append_cstring("!").build() == text + "!");
}
