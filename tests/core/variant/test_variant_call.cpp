/*
 * Calls the methods of built-in types by name and checks what they return, what they do to their
 * receiver and how they report a wrong call. It also checks the lists of methods, the constructors
 * and the constants. Tables of cases go through two helpers named call: one works on the receiver
 * it is given and hands back the error, the other works on a copy and expects success.
 */
#include "core/object/object.h"

#include <gtest/gtest.h>
#include <limits>

using Args = Vector<Variant>;

static std::string text(const Variant &p_value) {
	return (Variant::get_type_name(p_value.get_type()) + " " + String(p_value)).utf8().get_data();
}

// r_self is the caller's own value, so a method that changes its receiver leaves the change there.
// The pointers lead into p_args, which has to stay unchanged until the call returns.
static Variant call(Variant &r_self, const char *p_method, const Args &p_args, Variant::CallError &r_error) {
	Vector<const Variant *> pointers;
	for (const Variant &arg : p_args) {
		pointers.push_back(&arg);
	}
	return r_self.call(p_method, pointers.ptrw(), pointers.size(), r_error);
}

// The receiver is a copy, so changes to a plain value are lost. An array shares its elements with
// the copy, and changes to them still reach the caller.
static Variant call(Variant p_self, const char *p_method, const Args &p_args = Args()) {
	Variant::CallError error;
	const Variant result = call(p_self, p_method, p_args, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_OK) << text(p_self) << "." << p_method;
	return result;
}

// Names the element type, so that a braced list becomes a pool and not an Array.
template <typename T>
static PoolVector<T> pool(std::initializer_list<T> p_elements) {
	return p_elements;
}

TEST(BuiltinCalls, GiveResults) {
	const real_t inf = std::numeric_limits<real_t>::infinity();
	const PoolByteArray bytes = pool<uint8_t>({ 0x00, 0x0f, 0xa0, 0xff });
	// The x axis turns to (0, 1), the y axis to (-1, 0), and the origin moves to (10, 0). So (1,
	// 2) becomes (0, 1) + (-2, 0) + (10, 0), which is (8, 1).
	const Transform2D quarter(Vector2(0, 1), Vector2(-1, 0), Vector2(10, 0));
	const Transform moved(Basis(), Vector3(1, 2, 3));
	// Arguments left out take their defaults, and those given are converted: substr with 1.9 and
	// "2" starts at 1 and takes two characters. Endpoint 5 is 101 in bits, which picks the far
	// side in x and z and the near one in y. to_ascii keeps the low byte of a character, so U+4E2D
	// gives 0x2d. Reading ASCII stops at the zero byte and widens 0xe9 with its sign to U+FFE9.
	const struct {
		Variant self;
		const char *method;
		Args args;
		// The helper expects each call to succeed, so a nil here is a real answer: a ray that
		// misses the plane, a key that is missing, or a type that xform does not transform.
		Variant result;
	} cases[] = {
		{ "hello", "length", {}, 5 },
		{ "hello", "substr", { 1 }, "ello" },
		{ "hello", "substr", { 1.9, "2" }, "el" },
		{ "hello", "find", { "l" }, 2 },
		{ "hello", "find", { "l", 3 }, 3 },
		{ "b", "casecmp_to", { "a" }, 1 },
		{ "{x} and {y}", "format", { Array{ Array{ "x", 1 }, Array{ "y", 2 } } }, "1 and 2" },
		{ "a,,b", "split", { "," }, pool<String>({ "a", "", "b" }) },
		{ "a,,b", "split", { ",", false }, pool<String>({ "a", "b" }) },
		{ "1.5;2", "split_floats", { ";" }, pool<real_t>({ 1.5f, 2 }) },
		{ "\"a\" < b", "xml_escape", {}, "\"a\" &lt; b" },
		{ "0x1f", "hex_to_int", {}, 31 },
		{ "1f", "hex_to_int", {}, 0 },
		{ "0.1", "to_float", {}, double(0.1f) },
		{ u"é中", "to_ascii", {}, pool<uint8_t>({ 0xe9, 0x2d }) },
		{ u"é", "to_utf8", {}, pool<uint8_t>({ 0xc3, 0xa9 }) },
		{ u"é", "to_wchar", {}, pool<uint8_t>({ 0xe9, 0 }) },
		{ "", "to_wchar", {}, PoolByteArray() },

		{ Vector2(1, 1), "length", {}, double(std::sqrt(2.0f)) },
		{ Vector3(-1, 5, 0), "posmod", { 3 }, Vector3(2, 2, 0) },
		{ Vector3(0, 1, 0), "inverse", {}, Vector3(inf, 1, inf) },
		{ Vector3(1, 2, 3), "to_diagonal_matrix", {}, Basis(1, 0, 0, 0, 2, 0, 0, 0, 3) },
		{ Rect2(0, 0, 2, 2), "intersects", { Rect2(2, 0, 1, 1) }, false },
		{ Rect2(0, 0, 2, 2), "intersects", { Rect2(2, 0, 1, 1), true }, true },
		{ Rect2(0, 0, 2, 2), "grow_margin", { MARGIN_RIGHT, 1 }, Rect2(0, 0, 3, 2) },
		{ AABB(Vector3(), Vector3(1, 2, 3)), "get_endpoint", { 5 }, Vector3(1, 0, 3) },
		{ Plane(0, 1, 0, 1), "intersects_ray", { Vector3(2, 3, 0), Vector3(0, -1, 0) }, Vector3(2, 1, 0) },
		{ Plane(0, 1, 0, 1), "intersects_ray", { Vector3(2, 3, 0), Vector3(0, 1, 0) }, Variant() },
		{ Plane(0, 1, 0, 0), "has_point", { Vector3(5, 0.5f, 5) }, false },
		{ Plane(0, 1, 0, 0), "has_point", { Vector3(5, 0.5f, 5), 1 }, true },
		{ Color(1, 0, 0, 1), "to_argb32", {}, 0xffff0000 },
		{ Color(), "from_hsv", { 0, 1, 1 }, Color(1, 0, 0, 1) },
		{ Basis(), "is_equal_approx", { Basis(1.01f, 0, 0, 0, 1, 0, 0, 0, 1) }, false },
		{ Basis(), "is_equal_approx", { Basis(1.01f, 0, 0, 0, 1, 0, 0, 0, 1), 0.1 }, true },
		{ quarter, "xform", { Vector2(1, 2) }, Vector2(8, 1) },
		{ quarter, "xform", { Rect2(0, 0, 2, 1) }, Rect2(9, 0, 1, 2) },
		{ quarter, "xform_inv", { pool<Vector2>({ Vector2(8, 1), Vector2(10, 0) }) }, pool<Vector2>({ Vector2(1, 2), Vector2() }) },
		{ quarter, "xform", { PoolVector2Array() }, PoolVector2Array() },
		{ quarter, "xform", { Vector3() }, Variant() },
		{ moved, "xform", { Plane(0, 1, 0, 0) }, Plane(0, 1, 0, 2) },
		{ moved, "xform", { AABB(Vector3(), Vector3(1, 1, 1)) }, AABB(Vector3(1, 2, 3), Vector3(1, 1, 1)) },
		{ moved, "xform_inv", { pool<Vector3>({ Vector3(1, 2, 3) }) }, pool<Vector3>({ Vector3() }) },

		{ NodePath("/root/Hero:position:x"), "get_name", { 1 }, "Hero" },
		{ NodePath("/root/Hero:position:x"), "get_concatenated_subnames", {}, "position:x" },
		{ RID(), "get_id", {}, 0 },
		{ Dictionary(), "get", { "missing" }, Variant() },
		{ Dictionary(), "get", { "missing", 3 }, 3 },
		{ Dictionary(), "erase", { "missing" }, false },
		{ Array{ 1, 2, 3, 4 }, "slice", { 0, -1, 2 }, Array{ 1, 3 } },
		{ Array{ 1, 2, 1 }, "rfind", { 1 }, 2 },

		{ bytes, "hex_encode", {}, "000fa0ff" },
		{ bytes, "subarray", { -2, -1 }, pool<uint8_t>({ 0xa0, 0xff }) },
		{ pool<uint8_t>({ 0x41, 0xe9, 0, 0x42 }), "get_string_from_ascii", {}, u"A\uffe9" },
		{ pool<uint8_t>({ 0xef, 0xbb, 0xbf, 0x41 }), "get_string_from_utf8", {}, "A" },
		{ PoolByteArray(), "get_string_from_utf8", {}, "" },
		{ PoolByteArray(), "hex_encode", {}, "" },
		{ PoolByteArray(), "compress", {}, PoolByteArray() },
		{ PoolByteArray(), "decompress", { 5 }, PoolByteArray() },
		{ pool<String>({ "a", "b" }), "join", { ", " }, "a, b" },
	};
	for (const auto &[self, method, args, result] : cases) {
		const Variant got = call(self, method, args);
		EXPECT_TRUE(got == result) << text(self) << "." << method << " gave " << text(got) << ", not " << text(result);
	}
}

TEST(BuiltinCalls, ChangeTheValueTheyAreCalledOn) {
	// Rows without a result expect nil, so they also check that the method returns nothing.
	// Numbers wrap to the element type: 257 becomes the byte 1, and 2^32 + 1 the int 1. Inserting
	// at the size of the pool appends; one place further is refused, and the pool stays as it was.
	const struct {
		Variant self;
		const char *method;
		Args args;
		Variant after;
		Variant result;
	} cases[] = {
		{ "hello", "erase", { 1, 2 }, "hlo" },
		{ Quat(), "set_euler", { Vector3(0, Math_PI, 0) }, Quat(Vector3(0, Math_PI, 0)) },
		{ pool<uint8_t>({ 1 }), "push_back", { 257 }, pool<uint8_t>({ 1, 1 }) },
		{ pool<int>({ 1 }), "append", { 4294967297 }, pool<int>({ 1, 1 }) },
		{ pool<real_t>({ 1 }), "insert", { 1, 2 }, pool<real_t>({ 1, 2 }), OK },
		{ pool<real_t>({ 1 }), "insert", { 2, 2 }, pool<real_t>({ 1 }), ERR_INVALID_PARAMETER },
		{ pool<int>({ 1, 2, 3 }), "invert", {}, pool<int>({ 3, 2, 1 }) },
		{ pool<int>({ 1 }), "resize", { 100 },
				[] {
					// Growing from 1 to 100 elements has to fill the other 99 with zeros.
					PoolIntArray zeros;
					zeros.push_back(1);
					for (int i = 1; i < 100; ++i) {
						zeros.push_back(0);
					}
					return zeros;
				}() },
	};
	for (const auto &[self, method, args, after, result] : cases) {
		Variant changed = self;
		Variant::CallError error;
		const Variant got = call(changed, method, args, error);
		EXPECT_EQ(error.error, Variant::CallError::CALL_OK) << method;
		EXPECT_TRUE(changed == after) << text(self) << "." << method << " left " << text(changed);
		EXPECT_TRUE(got == result) << text(self) << "." << method << " gave " << text(got);
	}

	const Array array = { 1 };
	const Dictionary dictionary;
	// The array is appended to itself, so the count has to be fixed before it grows: [1] becomes
	// [1, 1], and pushing 2 gives [1, 1, 2].
	call(array, "append_array", { array });
	call(array, "push_back", { 2 });
	EXPECT_TRUE(array == (Array{ 1, 1, 2 }));
	call(array, "sort");
	call(array, "invert");
	EXPECT_TRUE(array == (Array{ 2, 1, 1 }));
}

// Compares by replacing the variable that holds the array.
class Forgetful : public Object {
public:
	Variant variable = Array{ 3, 1, 2 };

	Variant call(const StringName &, const Variant **p_args, int, Variant::CallError &r_error) override {
		r_error.error = Variant::CallError::CALL_OK;
		// This destroys the Array inside the very Variant whose method is running. The elements
		// live on through held in the test, but the method must not go back to its receiver for
		// them, and must not write over the 5 afterwards.
		variable = 5;
		return *p_args[0] < *p_args[1];
	}
};

TEST(BuiltinCalls, SurviveScriptsThatDropTheArray) {
	for (const char *method : { "sort_custom", "bsearch_custom" }) {
		Forgetful *object = memnew(Forgetful);
		const Array held = object->variable;
		Args args = { object, "compare" };
		if (String(method) == "bsearch_custom") {
			// bsearch_custom takes the value to look for in front of the object and the method
			// name.
			args.insert(0, 2);
		}
		Variant::CallError error;
		call(object->variable, method, args, error);
		EXPECT_EQ(error.error, Variant::CallError::CALL_OK);
		EXPECT_TRUE(object->variable == Variant(5));
		memdelete(object);
	}
}

TEST(BuiltinCalls, TellWhyTheyFail) {
	using E = Variant::CallError;
	// What argument means depends on the error. With too few arguments it is the number needed,
	// with too many the number allowed, and with a wrong type the index from 0 of the bad one, so
	// the Dictionary passed second to substr gives 1. expected is set for a wrong type alone. A
	// null object is reported as such and not as a missing method.
	const struct {
		Variant self;
		const char *method;
		Args args;
		E::Error error;
		int argument = 0;
		Variant::Type expected = Variant::NIL;
	} cases[] = {
		{ "", "no_such_method", {}, E::CALL_ERROR_INVALID_METHOD },
		{ Variant(), "length", {}, E::CALL_ERROR_INVALID_METHOD },
		{ 1, "length", {}, E::CALL_ERROR_INVALID_METHOD },
		{ static_cast<const Object *>(nullptr), "length", {}, E::CALL_ERROR_INSTANCE_IS_NULL },
		{ "", "substr", {}, E::CALL_ERROR_TOO_FEW_ARGUMENTS, 1 },
		{ "", "substr", { 1, 2, 3 }, E::CALL_ERROR_TOO_MANY_ARGUMENTS, 2 },
		{ "", "substr", { 1, Dictionary() }, E::CALL_ERROR_INVALID_ARGUMENT, 1, Variant::INT },
		{ Vector2(), "dot", { Vector3() }, E::CALL_ERROR_INVALID_ARGUMENT, 0, Variant::VECTOR2 },
	};
	for (const auto &[self, method, args, code, argument, expected] : cases) {
		Variant::CallError error;
		Variant receiver = self;
		EXPECT_EQ(call(receiver, method, args, error).get_type(), Variant::NIL);
		EXPECT_EQ(error.error, code) << text(self) << "." << method;
		EXPECT_EQ(error.argument, argument) << text(self) << "." << method;
		EXPECT_EQ(error.expected, expected) << text(self) << "." << method;
	}
}

TEST(BuiltinCalls, AreListedInOrderWithTheirArguments) {
	const struct {
		Variant::Type type;
		int count;
		const char *first;
		const char *last;
	} lists[] = {
		{ Variant::NIL, 0 },
		{ Variant::INT, 0 },
		{ Variant::OBJECT, 0 },
		{ Variant::STRING, 83, "casecmp_to", "to_wchar" },
		{ Variant::VECTOR3, 33, "min_axis", "sign" },
		{ Variant::ARRAY, 31, "size", "min" },
		{ Variant::POOL_BYTE_ARRAY, 16, "size", "decompress" },
		{ Variant::POOL_COLOR_ARRAY, 10, "size", "invert" },
		{ Variant::TRANSFORM, 12, "inverse", "xform_inv" },
	};
	for (const auto &[type, count, first, last] : lists) {
		Variant::CallError error;
		List<MethodInfo> methods;
		// A value without arguments is made just to have something of the type to ask for its
		// methods.
		Variant::construct(type, nullptr, 0, error).get_method_list(&methods);
		ASSERT_EQ(methods.size(), count);
		// Types without methods leave first and last null, which must not be compared with a name.
		if (count) {
			EXPECT_TRUE(methods.front()->get().name == first && methods.back()->get().name == last);
		}
		for (const MethodInfo &method : methods) {
			for (const PropertyInfo &arg : method.args) {
				EXPECT_FALSE(arg.name.empty()) << text(method.name);
			}
		}
	}

	EXPECT_TRUE(Variant::get_method_argument_types(Variant::ARRAY, "sort_custom") ==
			(Vector<Variant::Type>{ Variant::OBJECT, Variant::STRING }));
	EXPECT_TRUE(Variant::get_method_argument_names(Variant::ARRAY, "sort_custom") == (Vector<StringName>{ "obj", "func" }));
	// Defaults belong to the last arguments, so these two are for the third and fourth of slice.
	EXPECT_TRUE(Variant::get_method_default_arguments(Variant::ARRAY, "slice") == (Vector<Variant>{ 1, false }));
	// Starts as true so that the false below proves the call has written it.
	bool has_return = true;
	EXPECT_EQ(Variant::get_method_return_type(Variant::ARRAY, "sort", &has_return), Variant::NIL);
	EXPECT_FALSE(has_return);
	EXPECT_EQ(Variant::get_method_return_type(Variant::PLANE, "intersect_3", &has_return), Variant::VECTOR3);
	EXPECT_TRUE(has_return);
	EXPECT_TRUE(Variant::is_method_const(Variant::STRING, "erase"));
	EXPECT_FALSE(Variant::is_method_const(Variant::ARRAY, "erase"));
}

TEST(BuiltinCalls, PoolBytesSurviveEveryCompression) {
	PoolByteArray bytes;
	for (int i = 0; i < 1000; ++i) {
		// The pattern repeats after 7 bytes, so each mode can bring 1000 bytes below 200.
		bytes.push_back(i % 7 * 30);
	}
	for (int mode = 0; mode < 4; ++mode) {
		const Variant compressed = call(bytes, "compress", { mode });
		EXPECT_LT(int(call(compressed, "size")), 200) << mode;
		EXPECT_TRUE(call(compressed, "decompress", { 1000, mode }) == Variant(bytes)) << mode;
		// The caller has to name a size that is large enough: with 999 for 1000 bytes the result
		// is empty, not cut short.
		EXPECT_EQ(int(call(call(compressed, "decompress", { 999, mode }), "size")), 0) << mode;
	}
	// Padded before it was compressed, and cut again.
	const PoolByteArray few = pool<uint8_t>({ 1, 2, 3 });
	EXPECT_TRUE(call(call(few, "compress"), "decompress", { 3 }) == Variant(few));
	// 4 is past the last mode, and the 0 below is no usable size; both give an empty pool.
	EXPECT_EQ(int(call(call(few, "compress", { 4 }), "size")), 0);
	EXPECT_EQ(int(call(call(few, "decompress", { 0 }), "size")), 0);
}

TEST(BuiltinCalls, ConstructValues) {
	using E = Variant::CallError;
	// A number of arguments that no constructor takes is an invalid method, as with three for
	// Vector2, while a fitting number with a wrong type is an invalid argument. 16777217 is 2^24 +
	// 1, which a float cannot hold, so REAL has to keep double precision. The three vectors for a
	// Basis are its axes and become columns. Three points on one line span no plane and give the
	// default one.
	const struct {
		Variant::Type type;
		Args args;
		Variant result;
		E::Error error = E::CALL_OK;
		bool strict = true;
	} cases[] = {
		{ Variant::NIL, {}, Variant() },
		{ Variant::NIL, { 5 }, Variant() },
		{ Variant::REAL, {}, 0.0 },
		{ Variant::REAL, { 16777217 }, 16777217.0 },
		{ Variant::QUAT, {}, Quat(0, 0, 0, 1) },
		{ Variant::COLOR, {}, Color(0, 0, 0, 1) },
		{ Variant::INT, { "12" }, 12 },
		{ Variant::VECTOR2, { 1, 2 }, Vector2(1, 2) },
		{ Variant::VECTOR2, { 1, 2, 3 }, Variant(), E::CALL_ERROR_INVALID_METHOD },
		{ Variant::VECTOR2, { 1, Dictionary() }, Variant(), E::CALL_ERROR_INVALID_ARGUMENT },
		{ Variant::COLOR, { 0xff0000ff }, Color(1, 0, 0, 1) },
		{ Variant::COLOR, { "00ff00" }, Color(0, 1, 0, 1) },
		{ Variant::COLOR, { 1.5 }, Variant(), E::CALL_ERROR_INVALID_METHOD },
		// One number of arguments, two ways: euler angles, or, when anything goes, a conversion.
		{ Variant::QUAT, { Vector3(1, 2, 3) }, Quat(Vector3(1, 2, 3)) },
		{ Variant::QUAT, { Vector3(1, 2, 3) }, Quat(), E::CALL_OK, false },
		{ Variant::BASIS, { Vector3(1, 2, 3), Vector3(4, 5, 6), Vector3(7, 8, 9) }, Basis(1, 4, 7, 2, 5, 8, 3, 6, 9) },
		{ Variant::PLANE, { Vector3(0, 1, 0), 2 }, Plane(0, 1, 0, 2) },
		{ Variant::PLANE, { Vector3(0, 0, 0), Vector3(1, 1, 1), Vector3(2, 2, 2) }, Plane() },
		{ Variant::POOL_INT_ARRAY, { Array{ 1, 2 } }, pool<int>({ 1, 2 }) },
	};
	for (const auto &[type, args, result, code, strict] : cases) {
		Vector<const Variant *> pointers;
		for (const Variant &arg : args) {
			pointers.push_back(&arg);
		}
		Variant::CallError error;
		const Variant got = Variant::construct(type, pointers.ptrw(), pointers.size(), error, strict);
		EXPECT_EQ(error.error, code) << Variant::get_type_name(type).utf8().get_data() << text(Array(args));
		EXPECT_TRUE(got == result) << text(got) << ", not " << text(result);
	}

	// Each type but nil has to be constructible without arguments and give a value of its own
	// type, objects included.
	for (int type = 1; type < Variant::VARIANT_MAX; ++type) {
		Variant::CallError error;
		EXPECT_EQ(Variant::construct(Variant::Type(type), nullptr, 0, error).get_type(), type);
	}

	List<MethodInfo> constructors;
	Variant::get_constructor_list(Variant::QUAT, &constructors);
	ASSERT_EQ(constructors.size(), 4);
	// The order of the list counts: four numbers come first, the euler angles third and the
	// conversion from a basis last.
	EXPECT_EQ(constructors[0].args.size(), 4);
	EXPECT_TRUE(constructors[2].args[0].name == "euler");
	EXPECT_TRUE(constructors[3].args[0].name == "from" && constructors[3].args[0].type == Variant::BASIS);
}

TEST(BuiltinCalls, NameConstants) {
	List<StringName> names;
	Variant::get_constants_for_type(Variant::VECTOR3, &names);
	static const char *const expected[] = { "AXIS_X", "AXIS_Y", "AXIS_Z", "ZERO", "ONE", "INF", "LEFT", "RIGHT", "UP", "DOWN", "FORWARD",
		"BACK" };
	// This has to stop the test when the sizes differ, because the loop below would read past the
	// end of expected.
	ASSERT_EQ(names.size(), int(std::size(expected)));
	int i = 0;
	for (const StringName &name : names) {
		EXPECT_TRUE(name == expected[i++]);
	}

	List<StringName> colors;
	Variant::get_constants_for_type(Variant::COLOR, &colors);
	EXPECT_EQ(colors.size(), 146);
	EXPECT_TRUE(colors.front()->get() == "aliceblue" && colors.back()->get() == "yellowgreen");

	bool valid = false;
	// valid starts as false, so the check below proves it was written. Names are matched by case:
	// "up" is unknown and gives -1 with valid false.
	EXPECT_TRUE(Variant::get_constant_value(Variant::VECTOR2, "UP", &valid) == Variant(Vector2(0, -1)));
	EXPECT_TRUE(valid);
	EXPECT_TRUE(Variant::get_constant_value(Variant::VECTOR2, "up", &valid) == Variant(-1));
	EXPECT_FALSE(valid);
	EXPECT_TRUE(Variant::has_constant(Variant::TRANSFORM, "FLIP_Z"));
	EXPECT_FALSE(Variant::has_constant(Variant::TRANSFORM2D, "FLIP_Z"));
}
