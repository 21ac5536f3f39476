/*
 * Checks that arrays share their elements until duplicated, and how they search, slice, sort and
 * serve as queues. Much of it is about calls that upset the array they work on: arguments from
 * inside it, a comparison that replaces it, arrays that hold themselves. Results are compared as
 * text from describe, and Reports collects error messages, so that a test can also demand silence.
 */
#include "core/object/object.h"
#include "core/variant/array.h"
#include "tests/core/variant/value_text.h"
#include "tests/reports.h"

#include <functional>

TEST(Array, SharedUntilDuplicated) {
	Array a({ 1, Array({ 2 }) });
	const Array shared = a, copy = a.duplicate(), deep = a.duplicate(true);
	a.push_back(3);
	// The temporary is another handle to the same inner array, so the 4 shows up in the shallow
	// copy too; only the deep copy has an inner array of its own.
	Array(a[1]).push_back(4);
	EXPECT_EQ(describe(shared), "Array [1, [2, 4], 3]");
	EXPECT_EQ(describe(copy), "Array [1, [2, 4]]");
	EXPECT_EQ(describe(deep), "Array [1, [2]]");

	// A vector taken from it keeps its elements.
	const Vector<Variant> elements = a.get_elements();
	a[0] = "changed";
	EXPECT_EQ(elements[0], Variant(1));
}

TEST(Array, ElementsOfItselfAsArguments) {
	Array a({ "first", "second" });
	for (int i = 0; i < 20; ++i) {
		// The argument lies in the array's own storage, which growing may move, so its value must
		// be secured first.
		a.push_back(a[0]);
		a.insert(0, a[a.size() - 1]);
		a.push_front(a[1]);
	}
	// One at the start and three from each of 20 rounds; "second" is the 62nd element.
	EXPECT_EQ(a.count("first"), 61);
	a.append_array(a);
	EXPECT_EQ(a.size(), 124);
	a.erase(a[0]);
	// Doubling gave 122, and erase removes only the first match.
	EXPECT_EQ(a.count("first"), 121);
	const Array shared = a;
	a.set(0, a[1]);
	EXPECT_EQ(a[0], Variant("first"));
}

TEST(Array, Search) {
	const Array a({ 1, 2, 2, 3 });
	EXPECT_EQ(a.find(2), 1);
	EXPECT_EQ(a.find(2, 2), 2);
	EXPECT_EQ(a.find(2, -1), -1);
	// The search tells 1.0 from 1, while max and min below compare integers with reals.
	EXPECT_EQ(a.find(1.0), -1);
	EXPECT_EQ(a.find_last(2), 2);
	// A negative start counts from the end: 4 - 3 is index 1, where a 2 stands.
	EXPECT_EQ(a.rfind(2, -3), 1);
	EXPECT_EQ(a.rfind(3, 100), 3);
	EXPECT_EQ(a.rfind(2, 0), -1);
	// Gives the place to insert at: before equal elements, or behind them with false. A value
	// above all others gives the size.
	EXPECT_EQ(a.bsearch(2), 1);
	EXPECT_EQ(a.bsearch(2, false), 3);
	EXPECT_EQ(a.bsearch(9), 4);
	EXPECT_EQ(Array().bsearch(1), 0);
	EXPECT_EQ(describe(Array({ 1, 2.5, 2 }).max()), "float 2.5");
	EXPECT_EQ(describe(Array({ 2, 1, 3 }).min()), "int 1");
	EXPECT_EQ(describe(Array({ 1, "a" }).max()), "Nil Null");
	EXPECT_EQ(describe(Array().min()), "Nil Null");
}

TEST(Array, Slice) {
	const Array a({ 1, 2, 3 });
	struct {
		// The end is inclusive, and negative indices count from the back: -2 to -1 of three
		// elements is 1 to 2. Indices outside are drawn in, and a huge step must not overflow when
		// added.
		int begin, end, step;
		const char *result;
	} cases[] = {
		{ 1, 2, 1, "Array [2, 3]" },
		{ -2, -1, 1, "Array [2, 3]" },
		{ 2, 0, -1, "Array [3, 2, 1]" },
		{ 0, 2, 2, "Array [1, 3]" },
		{ 0, 2, -1, "Array []" },
		{ 5, 9, 1, "Array []" },
		{ -10, 0, 1, "Array [1]" },
		{ 0, 2, INT32_MAX, "Array [1]" },
		{ 2, 0, INT32_MIN, "Array [3]" },
		{ INT32_MIN, INT32_MAX, 1, "Array [1, 2, 3]" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(describe(a.slice(c.begin, c.end, c.step)), c.result) << c.begin << " " << c.end << " " << c.step;
	}
	Reports reports;
	EXPECT_TRUE(a.slice(0, 1, 0).empty());
	EXPECT_EQ(reports.take(), "Array::slice: Condition \"p_step == 0\" is true. Returned: new_arr: Array slice step size cannot be zero.");
}

TEST(Array, Ends) {
	Array a({ 1, 2, 3 });
	EXPECT_EQ(a.pop_front(), Variant(1));
	EXPECT_EQ(a.pop_back(), Variant(3));
	EXPECT_EQ(a.front(), a.back());
	a.clear();
	EXPECT_EQ(a.id(), nullptr);

	Reports reports;
	// Taking from an empty array is silent, but looking at its front is reported.
	EXPECT_EQ(a.pop_front(), Variant());
	EXPECT_EQ(a.pop_back(), Variant());
	EXPECT_EQ(reports.take(), "");
	EXPECT_EQ(a.front(), Variant());
	EXPECT_NE(reports.take().find("Can't take value from empty array."), std::string::npos);
	// Neither the gap in front of index 1 nor a missing element is accepted; the array stays
	// empty.
	a.insert(1, 5);
	a.remove(0);
	EXPECT_EQ(a.resize(-1), ERR_INVALID_PARAMETER);
	EXPECT_NE(reports.take(), "");
	EXPECT_TRUE(a.empty());
}

// What was taken from the front must not show, whatever comes next.
TEST(Array, ServesAsAQueue) {
	const std::function<void(Array &)> steps[] = {
		[](Array &a) { a.push_back(7); },
		[](Array &a) { a.push_front(7); },
		[](Array &a) { a.insert(1, 7); },
		[](Array &a) { a.remove(1); },
		[](Array &a) { a[1] = 7; },
		[](Array &a) { a.set(1, 7); },
		[](Array &a) { a.resize(2); },
		[](Array &a) { a.resize(9); },
		[](Array &a) { a.clear(); },
		[](Array &a) { a.append_array(a); },
		[](Array &a) { a.sort(); },
		[](Array &a) { a.invert(); },
		[](Array &a) { a = a.slice(1, 2); },
		[](Array &a) { a = Array(a.get_elements()); },
		[](Array &a) {
			// The queue lost two zeros at the front, so finding 0, a shifted index or another hash
			// would betray them.
			a = Array{ a.find(5), a.rfind(5), a.bsearch(5), a.has(0), a.front(), a.back(), a.get(1), int(a.hash()) };
		},
		[](Array &a) {
			a = Array{ a.pop_back(), a.pop_back(), a.pop_back(), a.size(), a.pop_front(), a.pop_front(), a.size() };
		},
	};
	for (const auto &step : steps) {
		// After two removals both hold 3, 4, 5, 6, and each step must leave them alike.
		Array queue{ 0, 0, 3, 4, 5, 6 }, plain{ 3, 4, 5, 6 };
		queue.pop_front();
		queue.pop_front();
		step(queue);
		step(plain);
		EXPECT_EQ(describe(queue), describe(plain)) << &step - steps;
		EXPECT_TRUE(queue == plain) << &step - steps;
	}
}

TEST(Array, SortAndShuffle) {
	EXPECT_EQ(describe(Array({ 3, 1, 2.5 }).sort()), "Array [1, 2.5, 3]");
	EXPECT_EQ(describe(Array({ 1, 2, 3 }).invert()), "Array [3, 2, 1]");
	Reports reports;
	Array mixed({ "b", 3, "a", 1 });
	// Texts and numbers have no common order, so only that nothing is lost or reported is checked.
	mixed.sort();
	EXPECT_EQ(mixed.size(), 4);
	EXPECT_EQ(reports.take(), "");

	Array a, b;
	for (int i = 0; i < 100; ++i) {
		a.push_back(i);
		b.push_back(i);
	}
	Math::seed(5);
	a.shuffle();
	// Shuffling draws from the global generator; the same seed must give the same order.
	Math::seed(5);
	b.shuffle();
	EXPECT_TRUE(a == b);
	EXPECT_NE(a[0], Variant(0));
	a.sort();
	EXPECT_EQ(a[99], Variant(99));
}

// Compares downwards, and meddles with the array that is being sorted.
class Meddler : public Object {
	OBJECT_CLASS(Meddler, Object);

public:
	Array *array = nullptr;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		*array = Array();
		// True when the first is greater, which makes the order descending.
		return int(*p_args[0]) > int(*p_args[1]);
	}
};

TEST(Array, ComparingMethodMayChangeTheArray) {
	Array a;
	for (int i = 0; i < 40; ++i) {
		// 7 and 40 have no common factor, so each number from 0 to 39 occurs once.
		a.push_back(i * 7 % 40);
	}
	// Keeps the elements within reach: the first comparison leaves a with an empty array, while
	// the sorting goes on in this one.
	const Array same = a;
	Meddler *meddler = memnew(Meddler);
	meddler->array = &a;
	a.sort_custom(meddler, "compare");
	EXPECT_EQ(same[0], Variant(39));
	EXPECT_EQ(same[39], Variant(0));
	a = same;
	// From 39 downwards, 30 stands at 39 - 30 = 9.
	EXPECT_EQ(a.bsearch_custom(30, meddler, "compare"), 9);
	memdelete(meddler);
}

TEST(Array, HoldsItself) {
	Array a({ 1 }), b({ 1 });
	a.push_back(a);
	// Held twice, the array doubles the work with each level, so reaching the depth limit must end
	// the whole walk, not just one branch. The single report after the comparison shows that it
	// does.
	a.push_back(a);
	b.push_back(b);
	b.push_back(b);
	constexpr const char *TOO_DEEP = "ValueDepth::_exceed: Values are nested too deeply, or a container holds itself.";
	Reports reports;
	EXPECT_FALSE(a == b);
	EXPECT_EQ(reports.take(), TOO_DEEP);
	EXPECT_EQ(a.hash(), b.hash());
	EXPECT_EQ(reports.take(), std::string(TOO_DEEP) + "\n" + TOO_DEEP);
	EXPECT_FALSE(Variant(a).hash_compare(b));
	// Compared with itself it is equal at once, without going down.
	EXPECT_TRUE(Variant(a).hash_compare(a));
	EXPECT_FALSE(Variant(a) < Variant(b));
	Array copy = a.duplicate(true);
	EXPECT_EQ(copy.size(), 3);
	EXPECT_NE(reports.take(), "");

	Dictionary dictionary;
	dictionary["self"] = dictionary;
	dictionary.hash();
	Dictionary deep = dictionary.duplicate(true);
	EXPECT_EQ(reports.take(), std::string(TOO_DEEP) + "\n" + TOO_DEEP);

	// What holds itself never dies by itself.
	dictionary.clear();
	// Emptying breaks the circle of references that would otherwise keep the elements alive.
	a.clear();
	b.clear();
}

TEST(Array, LongChainsAreReleasedOnASmallStack) {
	Array chain;
	Dictionary node;
	for (int i = 0; i < 60000; ++i) {
		// Each round wraps the chain so far, so the last array is the only holder of all the
		// others.
		chain = Array({ chain, i });
		Dictionary next;
		next["next"] = node;
		node = next;
	}
	// Drops the only reference to 60000 nested arrays. Releasing them by one call inside another
	// would use up the stack.
	chain = Array();
	node = Dictionary();
	EXPECT_TRUE(chain.empty() && node.empty());
}
