// What a value says of itself.
#include "core/object/object.h"
#include "tests/core/variant/value_text.h"

TEST(VariantText, Forms) {
	// PoolByteArray and PoolColorArray give only their own name as text, while the other arrays
	// list their elements, strings without quotes.
	struct {
		Variant value;
		const char *text;
	} cases[] = {
		{ Variant(), "Nil Null" },
		{ true, "bool True" },
		{ -5, "int -5" },
		{ 0.1, "float 0.1" },
		{ "a \"b\"", "String a \"b\"" },
		{ Vector2(1, 2.5), "Vector2 (1, 2.5)" },
		{ Rect2(1, 2, 3, 4), "Rect2 (1, 2, 3, 4)" },
		{ Vector3(1, 2, 3), "Vector3 (1, 2, 3)" },
		{ Transform2D(1, 2, 3, 4, 5, 6), "Transform2D ((1, 2), (3, 4), (5, 6))" },
		{ Plane(1, 2, 3, 4), "Plane 1, 2, 3, 4" },
		{ Quat(1, 2, 3, 4), "Quat (1, 2, 3, 4)" },
		{ AABB(Vector3(1, 2, 3), Vector3(4, 5, 6)), "AABB 1, 2, 3 - 4, 5, 6" },
		{ Basis(1, 2, 3, 4, 5, 6, 7, 8, 9), "Basis ((1, 2, 3), (4, 5, 6), (7, 8, 9))" },
		{ Transform(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12), "Transform 1, 2, 3, 4, 5, 6, 7, 8, 9 - 10, 11, 12" },
		{ Color(1, 0.5, 0, 1), "Color 1,0.5,0,1" },
		{ NodePath("/a/b:c"), "NodePath /a/b:c" },
		{ RID(), "RID [RID]" },
		{ static_cast<Object *>(nullptr), "Object [Object:null]" },
		{ PoolByteArray({ 1 }), "PoolByteArray [PoolByteArray]" },
		{ PoolIntArray({ 1, -2 }), "PoolIntArray [1, -2]" },
		{ PoolRealArray({ 1.5, 2 }), "PoolRealArray [1.5, 2]" },
		{ PoolStringArray({ "a", "b" }), "PoolStringArray [a, b]" },
		{ PoolVector2Array({ Vector2(1, 2), Vector2(3, 4) }), "PoolVector2Array [(1, 2), (3, 4)]" },
		{ PoolVector3Array({ Vector3(1, 2, 3) }), "PoolVector3Array [(1, 2, 3)]" },
		{ PoolColorArray({ Color() }), "PoolColorArray [PoolColorArray]" },
		{ Array({ 1, "a", Array({ 2 }) }), "Array [1, a, [2]]" },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(describe(c.value), c.text);
	}
	// VARIANT_MAX is not the type of a value, and asking for its name has to give an empty string.
	EXPECT_TRUE(Variant::get_type_name(Variant::VARIANT_MAX).empty());
}

TEST(VariantText, Containers) {
	Dictionary dictionary;
	dictionary["b"] = 2;
	dictionary["a"] = Array({ Dictionary(), Array(), Array() });
	dictionary[1] = Variant();
	// Keys come out sorted, not in the order of insertion: b, a, 1 went in, and 1, a, b comes out.
	EXPECT_EQ(describe(dictionary), "Dictionary {1:Null, a:[{}, [], []], b:2}");

	// The same array twice side by side is no loop, so it is written out both times.
	const Array shared({ 7 });
	EXPECT_EQ(describe(Array({ shared, shared })), "Array [[7], [7]]");

	Array loop({ 1 });
	// Arrays are shared, not copied, so the array now contains itself. The dictionary below closes
	// a second loop through another container, and both are cut at [...].
	loop.push_back(loop);
	dictionary.clear();
	dictionary["loop"] = loop;
	loop.push_back(dictionary);
	EXPECT_EQ(describe(loop), "Array [1, [...], {loop:[...]}]");
	// Containers that hold each other keep their reference counts above zero, so the loop is
	// broken by hand to let them be freed.
	loop.clear();
}

TEST(VariantText, CallErrors) {
	using CallError = Variant::CallError;
	Object *object = memnew(Object);
	const Variant argument = "text";
	const Variant *args[] = { &argument };
	// The number in an error depends on its kind. For an invalid argument it is an index from
	// zero, so 0 reads as argument 1; for too few arguments it is the count expected, 2, against
	// the 1 that was passed.
	struct {
		CallError error;
		const char *text;
	} cases[] = {
		{ { CallError::CALL_OK }, "Call OK" },
		{ { CallError::CALL_ERROR_INVALID_METHOD }, "'Object::go': Method not found." },
		{ { CallError::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::INT }, "'Object::go': Cannot convert argument 1 from String to int." },
		{ { CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, 2 }, "'Object::go': Method expected 2 arguments, but called with 1." },
		{ { CallError::CALL_ERROR_INSTANCE_IS_NULL }, "'Object::go': Instance is null" },
	};
	for (const auto &c : cases) {
		EXPECT_STREQ(Variant::get_call_error_text(object, "go", args, 1, c.error).utf8().get_data(), c.text);
	}
	memdelete(object);
}
