/*
 * Checks that a dictionary keeps its keys in the order they came, that looking up without brackets
 * leaves it as it was, how keys are told apart, and that copies share one content until duplicate
 * parts them. Each test fills a dictionary of its own and reads it back by key, by position or,
 * through describe, as text.
 */
#include "core/object/object.h"
#include "core/variant/dictionary.h"
#include "core/variant/variant_internal.h"
#include "tests/core/variant/value_text.h"

#include <set>

TEST(Dictionary, KeepsTheOrderOfKeys) {
	Dictionary d;
	d["b"] = 1;
	d["a"] = 2;
	d["c"] = 3;
	// Assigning to a key that is already there keeps its place, so b stays first; erased and put
	// in again, it goes to the end, index 2.
	d["b"] = 4;
	EXPECT_EQ(describe(d.keys()), "Array [b, a, c]");
	EXPECT_EQ(describe(d.values()), "Array [4, 2, 3]");
	d.erase("b");
	d["b"] = 5;
	EXPECT_EQ(describe(d.keys()), "Array [a, c, b]");
	EXPECT_EQ(d.get_value_at_index(2), Variant(5));
	EXPECT_EQ(d.get_value_at_index(3), Variant());
	EXPECT_EQ(d.get_value_at_index(-1), Variant());
	EXPECT_EQ(*d.next(), Variant("a"));
	EXPECT_EQ(d.next(d.next(d.next(d.next()))), nullptr);
	const Variant missing = "missing";
	EXPECT_EQ(d.next(&missing), nullptr);
}

TEST(Dictionary, OnlyBracketsInsert) {
	Dictionary d;
	EXPECT_EQ(d.get("a", 5), Variant(5));
	EXPECT_EQ(d.get_valid("a"), Variant());
	EXPECT_EQ(d.getptr("a"), nullptr);
	EXPECT_FALSE(d.has("a"));
	EXPECT_EQ(d.id(), nullptr);
	EXPECT_EQ(d["a"], Variant());
	EXPECT_TRUE(d.has("a"));
	EXPECT_TRUE(d.erase("a"));
	EXPECT_FALSE(d.erase("a"));
	EXPECT_EQ(d.id(), nullptr);
	EXPECT_TRUE(d.has_all(Array()));
	EXPECT_FALSE(d.has_all(Array({ "a" })));
}

TEST(Dictionary, KeysAreToldApartByTypeAndFoundAgain) {
	Dictionary d;
	const Variant keys[] = { 1, 1.0, "1", true, NAN, Vector2(NAN, 1), Array({ 1, NAN }), NodePath("1"), Variant() };
	for (const Variant &key : keys) {
		// The right side is evaluated before the brackets insert, so the first key gets 0 and key
		// i gets i.
		d[key] = d.size();
	}
	ASSERT_EQ(d.size(), std::size(keys));
	for (int i = 0; i < int(std::size(keys)); ++i) {
		EXPECT_EQ(d.get_valid(keys[i]), Variant(i)) << describe(keys[i]);
	}
}

TEST(Dictionary, KeysOfTheSameScriptHashAreFoundQuickly) {
	// Names are told apart by where they lie, so they have to live.
	Array keys;
	std::set<uint32_t> hashes;
	for (int i = 0; i < 1024; ++i) {
		String text;
		for (int bit = 0; bit < 10; ++bit) {
			// Both pairs weigh the same in a hash that multiplies by 33: 97 * 33 + 66 and 98 * 33
			// + 33 are both 3267.
			text += i >> bit & 1 ? "aB" : "b!";
		}
		for (const Variant &key : { Variant(text), Variant(int64_t(i) << 32), Variant(Array({ text })), Variant(NodePath(text)) }) {
			keys.push_back(key);
			hashes.insert(KeyHash::of(key));
		}
	}
	// Each start draws another secret, and with one in some hundred a few texts share their hash with another one.
	EXPECT_GT(hashes.size(), 2048u);
	EXPECT_EQ(KeyHash::of(Vector2(-0.0f, 1)), KeyHash::of(Vector2(0, 1)));
}

TEST(Dictionary, ReferencesStayGoodWhileItGrows) {
	Dictionary d;
	Variant &first = d[0];
	const Variant *first_key = d.next();
	for (int i = 1; i < 1000; ++i) {
		d[i] = i;
	}
	for (int i = 1; i < 1000; i += 2) {
		d.erase(i);
	}
	first = "first";
	EXPECT_EQ(d.get_valid(*first_key), Variant("first"));
	for (int i = 0; i < 1000; ++i) {
		ASSERT_EQ(d.has(i), i % 2 == 0);
	}
	// The key lies in the entry that goes.
	d.erase(*first_key);
	// Of 1000 keys the 500 odd ones went, then key 0.
	EXPECT_EQ(d.size(), 499);
}

TEST(Dictionary, SharedUntilDuplicated) {
	Dictionary d;
	d["list"] = Array({ 1 });
	const Dictionary shared = d, copy = d.duplicate(), deep = d.duplicate(true);
	// The temporary Array shares its elements with the one in d, so the shallow copy sees the 2 as
	// well and the deep one does not.
	Array(d["list"]).push_back(2);
	d["more"] = 1;
	EXPECT_EQ(describe(shared), "Dictionary {list:[1, 2], more:1}");
	EXPECT_EQ(describe(copy), "Dictionary {list:[1, 2]}");
	EXPECT_EQ(describe(deep), "Dictionary {list:[1]}");
	EXPECT_TRUE(d == shared);
	EXPECT_FALSE(d == d.duplicate());
	d.clear();
	EXPECT_TRUE(shared.empty());
}
