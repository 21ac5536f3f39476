// Members and elements of values by key, by index and by name, and loops over values.
#include "core/object/object.h"
#include "tests/core/variant/value_text.h"

TEST(VariantAccess, Get) {
	// The first nine numbers are the basis by rows, so its x axis is the column 1, 4, 7. The last
	// three are the origin, which is also the last index of the transform.
	const Transform space(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12);
	Dictionary dictionary;
	dictionary["k"] = 5;
	// result is the text of what was found, or "invalid" when get reports failure. A negative
	// index counts from the end: -1 in "abc" is c, and -4 is out of range. A string cuts a real
	// index, 1.9 to 1, while a color refuses 0.0 and takes 0. The r8 of 0.5 is rounded from 127.5
	// to 128.
	struct {
		Variant value, key;
		const char *result;
	} cases[] = {
		{ "abc", -1, "String c" },
		{ "abc", 1.9, "String b" },
		{ "abc", 3, "invalid" },
		{ "abc", -4, "invalid" },
		{ "abc", "length", "invalid" },
		{ Vector2(1, 2), "y", "float 2" },
		{ Vector2(1, 2), "z", "invalid" },
		{ Vector2(1, 2), -1, "float 2" },
		{ Rect2(1, 2, 3, 4), "end", "Vector2 (4, 6)" },
		{ Rect2(1, 2, 3, 4), 0, "invalid" },
		{ Transform2D(1, 2, 3, 4, 5, 6), 2, "Vector2 (5, 6)" },
		{ Transform2D(1, 2, 3, 4, 5, 6), "y", "Vector2 (3, 4)" },
		{ Plane(1, 2, 3, 4), "normal", "Vector3 (1, 2, 3)" },
		{ Plane(1, 2, 3, 4), "d", "float 4" },
		{ space.basis, "x", "Vector3 (1, 4, 7)" },
		{ space, 0, "Vector3 (1, 4, 7)" },
		{ space, -1, "Vector3 (10, 11, 12)" },
		{ space, "origin", "Vector3 (10, 11, 12)" },
		{ space, "basis", "Basis ((1, 2, 3), (4, 5, 6), (7, 8, 9))" },
		{ Color(0.5, 1, 0, 1), 0, "float 0.5" },
		{ Color(0.5, 1, 0, 1), 0.0, "invalid" },
		{ Color(0.5, 1, 0, 1), "r8", "int 128" },
		{ Color(0.5, 1, 0, 1), "v", "float 1" },
		{ dictionary, "k", "int 5" },
		{ dictionary, "other", "invalid" },
		{ Array({ 1, 2 }), -2, "int 1" },
		{ Array({ 1, 2 }), "0", "invalid" },
		{ PoolByteArray({ 200 }), 0, "int 200" },
		{ PoolStringArray({ "a" }), 0, "String a" },
		{ 5, 0, "invalid" },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(describe(c.value) + " at " + describe(c.key));
		bool valid;
		const Variant result = c.value.get(c.key, &valid);
		EXPECT_EQ(valid ? describe(result) : "invalid", c.result);
		// A text key can also go through get_named, which has to agree with get.
		if (c.key.get_type() == Variant::STRING) {
			const Variant named = c.value.get_named(c.key, &valid);
			EXPECT_EQ(valid ? describe(named) : "invalid", c.result);
		}
	}
}

TEST(VariantAccess, Set) {
	// A place in a string takes a text of any length or a character code: 66 puts in B, and 0
	// takes the character out. Numbers may be int or real, but "5" is not parsed. Setting the end
	// changes the size and keeps the position: (10, 10) less (2, 3) gives (8, 7). Setting an axis
	// of a basis writes a column.
	struct {
		Variant value, key, part;
		const char *result;
	} cases[] = {
		{ "abc", 1, "XYZ", "String aXYZc" },
		{ "abc", 1, 0, "String ac" },
		{ "abc", 1, 66, "String aBc" },
		{ "abc", 1, Vector2(), "invalid" },
		{ Vector3(1, 2, 3), "z", 5, "Vector3 (1, 2, 5)" },
		{ Vector3(1, 2, 3), "z", "5", "invalid" },
		{ Vector3(1, 2, 3), -3, 5.5, "Vector3 (5.5, 2, 3)" },
		{ Rect2(2, 3, 0, 0), "end", Vector2(10, 10), "Rect2 (2, 3, 8, 7)" },
		{ AABB(Vector3(1, 1, 1), Vector3()), "end", Vector3(2, 3, 4), "AABB 1, 1, 1 - 1, 2, 3" },
		{ Transform2D(), 0, Vector2(5, 6), "Transform2D ((5, 6), (0, 1), (0, 0))" },
		{ Basis(), "y", Vector3(4, 5, 6), "Basis ((1, 4, 0), (0, 5, 0), (0, 6, 1))" },
		{ Transform(), 3, Vector3(4, 5, 6), "Transform 1, 0, 0, 0, 1, 0, 0, 0, 1 - 4, 5, 6" },
		{ Transform(), "basis", Vector3(), "invalid" },
		{ Quat(), "w", 3, "Quat (0, 0, 0, 3)" },
		{ Color(0, 0, 0, 0.5), "g8", 255, "Color 0,1,0,0.5" },
		{ Color(1, 0, 0, 0.5), "h", 0.5, "Color 0,1,1,0.5" },
		{ Color(), 1.0, 1, "invalid" },
		{ Array({ 1, 2 }), -1, "b", "Array [1, b]" },
		{ Array({ 1, 2 }), 2, "b", "invalid" },
		{ PoolIntArray({ 1 }), 0, 2.9, "PoolIntArray [2]" },
		{ PoolIntArray({ 1 }), 0, "2", "invalid" },
		{ PoolStringArray({ "a" }), 0, "b", "PoolStringArray [b]" },
		{ PoolVector2Array({ Vector2() }), 0, Vector3(), "invalid" },
		{ true, 0, 0, "invalid" },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(describe(c.value) + " at " + describe(c.key));
		Variant value = c.value, named = c.value;
		// Taken as text, because a copied array shares its elements: a set through value would
		// change c.value along with it.
		const std::string before = describe(value);
		bool valid;
		value.set(c.key, c.part, &valid);
		EXPECT_EQ(valid ? describe(value) : "invalid", c.result);
		if (!valid) {
			EXPECT_EQ(describe(value), before);
		}
		if (c.key.get_type() == Variant::STRING) {
			named.set_named(c.key, c.part, &valid);
			EXPECT_EQ(valid ? describe(named) : "invalid", c.result);
		}
	}

	// The two roads differ for the distance of a plane.
	Variant plane = Plane();
	bool valid;
	plane.set_named("d", "2.5", &valid);
	EXPECT_FALSE(valid);
	plane.set("d", "2.5", &valid);
	EXPECT_TRUE(valid);
	EXPECT_EQ(describe(plane), "Plane 0, 0, 0, 2.5");

	Variant dictionary = Dictionary();
	dictionary.set_named("k", 1, &valid);
	EXPECT_TRUE(valid);
	dictionary.set(2, 2);
	// k went in first but is printed last, so this text does not show the order of insertion.
	EXPECT_EQ(describe(dictionary), "Dictionary {2:2, k:1}");
}

TEST(VariantAccess, In) {
	Dictionary dictionary;
	dictionary[1] = Variant();
	// "no" is a proper question with a negative answer, "invalid" one that makes no sense for the
	// types. A dictionary tells 1.0 from 1, while an array compares by value and finds 3 for 3.0.
	// A key is there even if its value is nil. 256 must not wrap around to the byte 0.
	struct {
		Variant key, value;
		const char *result;
	} cases[] = {
		{ "b", "abc", "yes" },
		{ "", "abc", "no" },
		{ 1, "abc", "invalid" },
		{ 1, dictionary, "yes" },
		{ 1.0, dictionary, "no" },
		{ 3.0, Array({ "x", 3 }), "yes" },
		{ 256, PoolByteArray({ 0 }), "no" },
		{ 1, PoolRealArray(), "no" },
		{ "1", PoolRealArray(), "invalid" },
		{ Vector2(1, 2), PoolVector2Array({ Vector2(1, 2) }), "yes" },
		{ 1, Vector2(), "invalid" },
	};
	for (const auto &c : cases) {
		bool valid;
		const bool found = c.value.in(c.key, &valid);
		EXPECT_STREQ(!valid ? "invalid" : (found ? "yes" : "no"), c.result) << describe(c.key) << " in " << describe(c.value);
	}
}

TEST(VariantAccess, PropertyList) {
	Dictionary dictionary;
	dictionary[1] = 1;
	dictionary["a"] = 1;
	struct {
		Variant value;
		const char *list;
	} cases[] = {
		{ Plane(), "normal:Vector3 x:float y:float z:float d:float " },
		{ Rect2(), "position:Vector2 size:Vector2 end:Vector2 " },
		{ Transform(), "basis:Basis origin:Vector3 " },
		{ Color(), "r:float g:float b:float a:float h:float s:float v:float r8:int g8:int b8:int a8:int " },
		{ dictionary, "a:String " },
		{ 5, "" },
	};
	// For the dictionary only the text key is expected; the key 1 cannot name a property.
	for (const auto &c : cases) {
		List<PropertyInfo> list;
		c.value.get_property_list(&list);
		String text;
		for (const PropertyInfo &info : list) {
			text += info.name + ":" + Variant::get_type_name(info.type) + " ";
		}
		EXPECT_STREQ(text.utf8().get_data(), c.list);
	}
}

TEST(VariantIteration, Values) {
	Dictionary dictionary;
	dictionary["b"] = 1;
	dictionary["a"] = 2;
	// A number runs from 0 and stops before itself, so 2.5 still gives 2. A Vector2 holds start
	// and end, cut to integers: (2.9, 5.2) runs from 2 to 4. A Vector3 adds a step: 10, 6, 2 ends
	// because -2 lies below 0. A step of 0, or one away from the end, gives nothing.
	struct {
		Variant value;
		const char *elements;
	} cases[] = {
		{ 3, "0 1 2 " },
		{ -1, "" },
		{ 2.5, "0 1 2 " },
		{ 0.0, "" },
		{ Vector2(2.9, 5.2), "2 3 4 " },
		{ Vector2(5, 5), "" },
		{ Vector3(0, 10, 3), "0 3 6 9 " },
		{ Vector3(10, 0, -4), "10 6 2 " },
		{ Vector3(0, 10, -1), "" },
		{ Vector3(0, 10, 0), "" },
		{ Vector3(-0.5, 2, 1), "0 1 " },
		{ "abc", "a b c " },
		{ "", "" },
		{ dictionary, "b a " },
		{ Dictionary(), "" },
		{ Array({ 1, "x" }), "1 x " },
		{ PoolRealArray({ 1.5, 2 }), "1.5 2 " },
		{ Color(), "invalid" },
		{ Variant(), "invalid" },
	};
	for (const auto &c : cases) {
		String elements;
		Variant iterator;
		bool valid;
		// iter_get may follow only when iter_init or iter_next has returned true. The place in the
		// loop lies in iterator, which the caller keeps, and each call writes valid anew.
		for (bool more = c.value.iter_init(iterator, valid); more; more = c.value.iter_next(iterator, valid)) {
			elements += String(c.value.iter_get(iterator, valid)) + " ";
			ASSERT_TRUE(valid);
		}
		EXPECT_STREQ(valid ? elements.utf8().get_data() : "invalid", c.elements) << describe(c.value);
	}
	bool valid;
	Variant(Array({ 1 })).iter_get(5, valid);
	EXPECT_FALSE(valid);
	Variant step = 0;
	// A step of 0 would stay in place for good, so iter_next has to end the loop as iter_init
	// does.
	EXPECT_FALSE(Variant(Vector3(0, 5, 0)).iter_next(step, valid));
}

// Counts down from 3, keeping its place in the loop's iterator.
class Countdown : public Object {
	OBJECT_CLASS(Countdown, Object);

public:
	bool is_broken = false;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override {
		if (p_method == "_iter_get") {
			return int(*p_args[0]) * 10;
		}
		// Starting and advancing get an array of one element, and the handle shares its content
		// with the caller, so writing state[0] hands the new place back. The result also says
		// whether to go on: 3, 2 and 1 do, 0 ends the loop. _iter_get receives the place itself.
		Array state = *p_args[0];
		state[0] = p_method == "_iter_init" ? 3 : int(state[0]) - 1;
		if (is_broken) {
			state.push_back(1);
		}
		return state[0];
	}
};

TEST(VariantIteration, Objects) {
	Countdown *object = memnew(Countdown);
	const Variant value = object;
	Variant iterator;
	bool valid;
	String elements;
	for (bool more = value.iter_init(iterator, valid); more; more = value.iter_next(iterator, valid)) {
		elements += String(value.iter_get(iterator, valid)) + " ";
	}
	EXPECT_TRUE(valid && elements == "30 20 10 ");
	object->is_broken = true;
	EXPECT_FALSE(value.iter_init(iterator, valid));
	EXPECT_FALSE(valid);
	// The second element makes the state unusable, and the 3 written beside it is not taken over:
	// iterator is 0, as the finished loop left it.
	EXPECT_EQ(iterator, Variant(0));
	memdelete(object);
}
