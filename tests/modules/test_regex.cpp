#include "core/variant/array.h"
#include "core/variant/dictionary.h"
#include "modules/regex/regex.h"

#include <gtest/gtest.h>

static Ref<RegEx> make(const char *p_pattern) { return Ref<RegEx>(memnew(RegEx(p_pattern))); }

TEST(RegEx, FindsGroupsByNumberAndName) {
	const Ref<RegEx> date = make("(?<day>\\d+)\\.(?<month>\\d+)\\.(?<year>\\d+)?");
	EXPECT_EQ(date->get_group_count(), 3);
	const Ref<RegExMatch> match = date->search("on 24.12. at noon");
	ASSERT_TRUE(match.is_valid());
	EXPECT_TRUE(match->get_string(0) == "24.12.");
	EXPECT_TRUE(match->get_string("month") == "12" && match->get_string(2.9) == "12");
	EXPECT_EQ(match->get_start("day"), 3);
	EXPECT_EQ(match->get_end("day"), 5);

	// The year took no part; the others do not exist.
	EXPECT_EQ(match->get_names().size(), 2);
	for (const Variant &name : { Variant(3), Variant(4), Variant(-1), Variant("hour"), Variant() }) {
		EXPECT_TRUE(match->get_string(name) == "" && match->get_start(name) == -1 && match->get_end(name) == -1);
	}
	EXPECT_EQ(match->get_strings().size(), 4);
}

TEST(RegEx, ADuplicateNameMeansTheGroupThatMatched) {
	const Ref<RegEx> either = make("a(?<x>1)|b(?<x>2)");
	EXPECT_EQ(either->get_names().size(), 1);
	const Ref<RegExMatch> match = either->search("b2");
	ASSERT_TRUE(match.is_valid());
	EXPECT_TRUE(match->get_string("x") == "2");
	EXPECT_EQ(int(match->get_names()["x"]), 2);
}

TEST(RegEx, KeepsToTheGivenRange) {
	const Ref<RegEx> word = make("\\w+");
	const struct {
		int offset;
		int end;
		const char *found;
	} cases[] = { { 0, -1, "hello" }, { 2, 4, "ll" }, { 0, 99, "hello" }, { 5, -1, "" }, { 6, -1, "" }, { -1, -1, "" } };
	for (const auto &c : cases) {
		const Ref<RegExMatch> match = word->search("hello", c.offset, c.end);
		EXPECT_TRUE((match.is_valid() ? match->get_string(0) : String()) == c.found) << c.offset << " " << c.end;
	}
	EXPECT_EQ(word->search_all("three small words").size(), 3);
	// The empty match behind the letters ends the list.
	EXPECT_EQ(make("x*")->search_all("xxa").size(), 1);
}

TEST(RegEx, Substitutes) {
	const struct {
		const char *pattern;
		const char *replacement;
		bool all;
		const char *result;
	} cases[] = {
		{ "o", "0", false, "f0o boo" },
		{ "o", "0", true, "f00 b00" },
		{ "(\\w)(o+)", "$2$1", true, "oof oob" },
		{ "o", "<a much longer text than there was>", false, "f<a much longer text than there was>o boo" },
		{ "o", "$3", false, "" },
		{ "x", "y", true, "foo boo" },
	};
	for (const auto &c : cases) {
		EXPECT_TRUE(make(c.pattern)->sub("foo boo", c.replacement, c.all) == c.result) << c.pattern << " " << c.replacement;
	}
	// Longer than the first guess by just the final zero.
	EXPECT_TRUE(make("b")->sub("ab", "bc") == "abc");
	EXPECT_TRUE(make("a")->sub("aaaaa", "b", true, 1, 3) == "abbaa");
}

TEST(RegEx, RefusesABrokenPattern) {
	const Ref<RegEx> broken = make("(open");
	EXPECT_FALSE(broken->is_valid());
	EXPECT_TRUE(broken->get_pattern() == "(open");
	EXPECT_TRUE(broken->search("open").is_null());
	EXPECT_TRUE(broken->sub("open", "") == "");
	EXPECT_TRUE(broken->search_all("open").empty());
	EXPECT_EQ(broken->compile("(open)"), OK);
	EXPECT_TRUE(broken->search("open").is_valid());
}
