/*
 * Checks searching, counting, wildcard matching, likeness and word selection in strings. Several
 * operations have one overload for String and one for C strings, and these differ for empty text,
 * so the tables and checks call both. Positions count from 0, and -1 stands for nothing found.
 */
#include "tests/core/text/text_cases.h"

#include <climits>

TEST(StringSearch, Finds) {
	struct {
		const char *text, *what;
		int from;
		// An empty String is never found, but an empty C string is found at any start from 0 to
		// the length. For rfind the start is the highest position a match may begin at; -1 or a
		// start past the end means the whole text.
		int find, find_bytes, findn, rfind;
	} const cases[] = {
		{ "abc", "", 0, -1, 0, -1, -1 },
		{ "abc", "", 3, -1, 3, -1, -1 },
		{ "abc", "", 4, -1, -1, -1, -1 },
		{ "", "a", 0, -1, -1, -1, -1 },
		{ "abc", "c", 3, -1, -1, -1, 2 },
		{ "aba", "a", 10, -1, -1, -1, 2 },
		{ "aba", "a", -1, -1, -1, -1, 2 },
		{ "abc", "abcd", 0, -1, -1, -1, -1 },
		{ "xaBcabc", "abc", 0, 4, 4, 1, -1 },
		{ "xaBcabc", "abc", INT_MAX, -1, -1, -1, 4 },
		{ "aaab", "aab", 0, 1, 1, 1, -1 },
	};
	for (const auto &c : cases) {
		const String text = c.text;
		EXPECT_EQ(text.find(String(c.what), c.from), c.find) << c.text << " " << c.what;
		EXPECT_EQ(text.find(c.what, c.from), c.find_bytes) << c.text << " " << c.what;
		EXPECT_EQ(text.findn(c.what, c.from), c.findn) << c.text << " " << c.what;
		EXPECT_EQ(text.rfind(c.what, c.from), c.rfind) << c.text << " " << c.what;
	}
	EXPECT_EQ(String("aAa").rfindn("AA"), 1);
	EXPECT_EQ(String("aaa").find_last("aa"), 1);
	// The search reaches the terminating zero, which sits at the index equal to the length.
	EXPECT_EQ(String("abc").find_char(0), 3);
	// The text holds the single character U+00E9; a lone byte of the same value must not match it.
	EXPECT_EQ(String::utf8("é").find("\xE9"), -1);

	int key = -1;
	// Both "--" and "-" fit at position 1. The one earlier in the list wins, and key receives its
	// index there.
	EXPECT_EQ(String("a--b").find_any({ "+", "--", "-" }, 0, &key), 1);
	EXPECT_EQ(key, 1);
	EXPECT_EQ(String("ab").find_any({ "bc" }), -1);
}

TEST(StringSearch, Counts) {
	// Matches do not overlap: the search goes on behind the last one.
	EXPECT_EQ(String("aaaa").count("aa"), 2);
	EXPECT_EQ(String("abcabc").count("b", 1, 4), 1);
	// A match must lie wholly before the end: the second "bc" covers 4 and 5, and 5 is already
	// outside.
	EXPECT_EQ(String("abcabc").count("bc", 0, 5), 1);
	EXPECT_EQ(String("abcabc").count("b", 2, 1), 0);
	EXPECT_EQ(String("abcabc").count("b", -1), 0);
	EXPECT_EQ(String("abcABC").countn("B", 0, INT_MAX), 2);
	EXPECT_EQ(String("abc").count(""), 0);
}

TEST(StringSearch, BeginsAndEnds) {
	const String text = "abc", empty;
	EXPECT_TRUE(text.begins_with(String("ab")) && text.begins_with("ab") && text.ends_with("bc"));
	EXPECT_FALSE(text.begins_with("abcd") || text.begins_with("b") || text.ends_with("abcd") || text.ends_with("b"));
	EXPECT_TRUE(text.begins_with("") && text.begins_with(String()) && text.ends_with("") && empty.begins_with(String()));
	// Unlike the String overload above, the one for C strings finds no empty beginning in an empty
	// text.
	EXPECT_FALSE(empty.begins_with(""));
}

TEST(StringSearch, Matches) {
	const auto matches = [](const char *p_pattern) { return [=](const String &t) { return t.match(p_pattern); }; };
	expect_told_apart({ "abc" }, { "a.c", "abcd", "ab", "" }, matches("a?c"));
	expect_told_apart({ "icon.png", ".png", "a.png.png" }, { "icon.PNG", "png", "a.pngx" }, matches("*.png"));
	expect_told_apart({ "ab", "axbyb", "a*b" }, { "a", "axbc" }, matches("a*b"));
	expect_told_apart({ "aXbYc", "abbc" }, { "ac", "ab" }, matches("a*b*c"));
	// An empty pattern matches nothing, not even the empty text.
	expect_told_apart({}, { "a", "" }, matches(""));
	EXPECT_TRUE(String("icon.png").matchn("*.PNG"));
	// A long text must cost neither depth nor exponential time.
	const String much = String("a").repeat(100000);
	EXPECT_FALSE(much.match("*a*a*a*a*a*a*a*b"));
	EXPECT_TRUE(much.match(much));
}

TEST(StringSearch, WordsInOrder) {
	// Each word must be found behind the one before it. The long text holds "foo" once, so "foo
	// foo" fails.
	expect_told_apart({ "foo bar", "foo,bar", "", "oo ob" }, { "bar foo", ",,", "foo foo", "FOO" },
			[](const String &t) { return t.is_subsequence_of("xfooybarzoob"); });
	EXPECT_TRUE(String("FOO bar").is_subsequence_ofi("foobar"));
}

TEST(StringSearch, Similarity) {
	EXPECT_EQ(plain(String("abc").bigrams()), "ab|bc");
	EXPECT_EQ(String("a").bigrams().size(), 0);
	// One letter has no pairs, and the ratio would be 0 / 0, so equal and unequal texts must be
	// settled before it.
	EXPECT_EQ(String("a").similarity("a"), 1.0f);
	EXPECT_EQ(String("a").similarity("b"), 0.0f);
	// Four pairs each, with only "ht" in common: 2 * 1 / (4 + 4).
	EXPECT_EQ(String("night").similarity("nacht"), 0.25f);
	// The single "aa" may be matched with only one of the two in "aaa": 2 * 1 / (1 + 2).
	EXPECT_FLOAT_EQ(String("aa").similarity("aaa"), 2.0f / 3.0f);
}

TEST(StringSearch, SelectsWords) {
	struct {
		const char *text;
		// The end is exclusive, and a begin of -1 means that nothing is selected. A cursor behind
		// the last letter, however far, takes the last word; a run of symbols such as "+=" counts
		// as a word too.
		int cursor, begin, end;
	} const cases[] = { { "hello world", 3, 0, 5 }, { "a+=b", 2, 1, 3 }, { "hello world", 5, -1, -1 }, { "hello", 5, 0, 5 },
		{ "hello", 99, 0, 5 }, { "x)", 2, 2, 2 }, { "", 0, 0, 0 } };
	for (const auto &c : cases) {
		// Stays -1 if the call leaves it alone, which is what the table expects for a cursor on a
		// space.
		int begin = -1, end = -1;
		EXPECT_EQ(String(c.text).select_word(c.cursor, &begin, &end), c.begin >= 0) << c.text;
		EXPECT_EQ(begin, c.begin) << c.text << " " << c.cursor;
		EXPECT_EQ(end, c.end) << c.text << " " << c.cursor;
	}
}
