/*
 * Checks names that are shared through one table, and the paths built from names. The StringName
 * tests compare entries by pointer, by text and across threads; since the table belongs to the
 * whole process, the test that empties it runs in a child process. The NodePath tests go through
 * tables of text: each row is parsed, changed or combined, and then compared in its written form.
 */
#include "core/text/node_path.h"

#include <gtest/gtest.h>
#include <thread>

TEST(StringName, EqualTextIsOneEntryHoweverItIsMade) {
	const StringName from_static = StringName::create_static("shared name");
	const StringName from_literal = "shared name";
	const StringName from_string = String("shared name");
	EXPECT_EQ(from_static.data_unique_pointer(), from_literal.data_unique_pointer());
	EXPECT_EQ(from_static.data_unique_pointer(), from_string.data_unique_pointer());
	// A name hashes like the String with the same text. Only the empty name differs: it gives 0
	// below, while an empty String gives 5381.
	EXPECT_EQ(from_static.hash(), String("shared name").hash());
	EXPECT_TRUE(String(from_static) == "shared name");

	for (const StringName &empty : { StringName(), StringName(""), StringName(String()), StringName::create_static(""),
				 StringName(static_cast<const char *>(nullptr)) }) {
		EXPECT_TRUE(!empty && empty == "" && empty == String() && empty.hash() == 0);
	}
}

TEST(StringName, SortsByTextOnRequest) {
	const StringName::AlphCompare less;
	// Already sorted, so less must agree with i < j for each pair, which includes saying no to an
	// entry compared with itself.
	const StringName order[] = { StringName(), StringName::create_static("a"), "ab", String("b") };
	for (int i = 0; i < 4; ++i) {
		for (int j = 0; j < 4; ++j) {
			EXPECT_EQ(less(order[i], order[j]), i < j) << i << " " << j;
		}
	}
}

// Threads meet in the moment where one lets go of a name for the last time and another makes it again.
TEST(StringName, ThreadsMakeAndReleaseTheSameNames) {
	std::vector<std::thread> threads;
	std::atomic<int> failures = 0;
	for (int t = 0; t < 4; ++t) {
		threads.emplace_back([&failures, t] {
			for (int i = 0; i < 20000; ++i) {
				static const char *const literals[] = { "contended", "disputed", "fought over" };
				const char *literal = literals[i % 3];
				const String text = literal;
				// For the same i, threads with even and odd t take different constructors, so both
				// ways of making a name compete for one entry. The three names die at the end of
				// each round, which lets the count of holders fall to zero again and again.
				const StringName name = (i + t) % 2 ? StringName(text) : StringName(literal);
				const StringName copy = name;
				const StringName again = text;
				failures += !(copy == again) || !(again == text);
			}
		});
	}
	for (std::thread &thread : threads) {
		thread.join();
	}
	// Read only after the joins, when no thread can add to the count any more.
	EXPECT_EQ(failures, 0);
}

TEST(StringName, HeldNamesOutliveTheTable) {
	// In a process of its own: every other name loses its entry too.
	const auto go_through_an_end = [] {
		// The name is held while the table is emptied, so its text must stay readable without an
		// entry. After setup() the same text gets a new entry, and held and fresh differ although
		// they read alike. Letting go of the old data must not disturb the new entry, which the
		// last lookup confirms.
		StringName held = "held across the end";
		StringName::cleanup();
		const StringName copy = held;
		bool ok = copy == "held across the end";
		StringName::setup();
		const StringName fresh = "held across the end";
		ok = ok && !(held == fresh);
		held = fresh;
		// _exit leaves at once without running static destructors, which would otherwise release
		// names made before the table was emptied.
		_exit(ok && StringName("held across the end") == fresh ? 0 : 1);
	};
	EXPECT_EXIT(go_through_an_end(), testing::ExitedWithCode(0), "");
}

TEST(NodePath, ReadsAndWritesText) {
	const struct {
		const char *text;
		const char *written;
		int names;
		int subnames;
	} cases[] = {
		{ "", "", 0, 0 },
		{ "/", "/", 0, 0 },
		{ "//root//a/", "/root/a", 2, 0 },
		{ "../a/.", "../a/.", 3, 0 },
		{ "a:b/c:d", "a:b/c:d", 1, 2 },
		{ "a:", "a", 1, 0 },
		{ ":b", ":b", 0, 1 },
		{ "a::b", "", 0, 0 },
		{ "::", "", 0, 0 },
	};
	// Doubled and trailing slashes add no names, while "." and ".." count as names. After the
	// first colon a slash is ordinary text: "a:b/c:d" has the name "a" and the subnames "b/c" and
	// "d". A single colon at the end is dropped, but an empty subname before another colon makes
	// the whole path empty.
	for (const auto &c : cases) {
		const NodePath path = c.text;
		EXPECT_TRUE(String(path) == c.written) << c.text;
		EXPECT_EQ(path.get_name_count(), c.names) << c.text;
		EXPECT_EQ(path.get_subname_count(), c.subnames) << c.text;
		const NodePath again = String(path);
		EXPECT_TRUE(again == path && again.hash() == path.hash()) << c.text;
	}
	// Neither has names, but "/" is absolute and so is not the empty path.
	EXPECT_FALSE(NodePath("/") == NodePath());
	EXPECT_TRUE(NodePath("a").get_name(1) == "" && NodePath().get_subname(0) == "");
}

TEST(NodePath, LeadsFromOnePathToAnother) {
	const struct {
		const char *from;
		const char *to;
		const char *relative;
	} cases[] = {
		{ "/root/a/b", "/root/c:x", "../../c:x" },
		{ "/root/a", "/root/a", "." },
		{ "/root", "/root/a/b", "a/b" },
		{ "/", "/a", "a" },
		{ "a", "/a", "" },
		{ "/a", "a", "" },
	};
	// Names after the common start become "..": from /root/a/b to /root/c:x they are a and b,
	// giving "../../c:x". An absolute and a relative path have no common start, and the result is
	// empty.
	for (const auto &c : cases) {
		EXPECT_TRUE(String(NodePath(c.from).rel_path_to(c.to)) == c.relative) << c.from << " " << c.to;
	}
	EXPECT_TRUE(String(NodePath("/a/b").hvk_abs_path_from("../c:x")) == "/a/c:x");
	// Only ".." is resolved here; "." stays in the result. Climbing above the root gives an empty
	// path.
	EXPECT_TRUE(String(NodePath("/a").hvk_abs_path_from("./b")) == "/a/./b");
	EXPECT_TRUE(NodePath("/a").hvk_abs_path_from("../..").is_empty());
}

TEST(NodePath, SimplifiesWithoutTouchingWhatIsShared) {
	const struct {
		const char *text;
		const char *simple;
	} cases[] = {
		{ "a/./b/../c:x", "a/c:x" },
		{ "a/..", "." },
		{ "./a", "a" },
		{ "../a", "../a" },
		{ "a/../..", ".." },
		{ "./.", "." },
		{ "a/b/../../c", "c" },
		{ "", "" },
	};
	for (const auto &c : cases) {
		NodePath path = c.text;
		const NodePath shared = path;
		// Read before the change, so a hash kept from the old text would be noticed: path must get
		// the hash of its new names, and shared must keep its own.
		const uint32_t hash = shared.hash();
		// A ".." cancels the name before it and stays when there is none: "a/../.." becomes "..".
		// If nothing remains of a path that had names, the result is ".".
		path.simplify();
		EXPECT_TRUE(String(path) == c.simple) << c.text;
		EXPECT_TRUE(path.hash() == NodePath(c.simple).hash()) << c.text;
		EXPECT_TRUE(String(shared) == c.text && shared.hash() == hash) << c.text;
	}
	NodePath path = "a:x";
	const NodePath shared = path;
	path.prepend_dot();
	// The second call changes nothing, because the path already starts with ".".
	path.prepend_dot();
	EXPECT_TRUE(String(path) == "./a:x" && String(shared) == "a:x");
	// The names are joined by slashes into the first subname, in front of the existing ones.
	EXPECT_TRUE(String(NodePath("/a/b:c").get_as_property_path()) == ":a/b:c");
	EXPECT_TRUE(NodePath("a:b:c").get_concatenated_subnames() == "b:c");
}
