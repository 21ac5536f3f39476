/*
 * Tests the registry that lets scripts create classes by name and use their methods, properties,
 * signals and constants. Shape binds one sample of each kind, Square inherits them and overrides a
 * method, and Outline counts how often it is bound. The registry is shared by the whole process
 * and the tests change it, so what one sets has to be undone or must not matter to the others.
 * Calls are tried both with Variants and with bare pointers.
 */
#include "core/object/class_db.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>

// Outside of the unnamed namespace, which would be part of its enumerations' names.
class Shape : public Object {
	OBJECT_CLASS(Shape, Object);

public:
	enum Fill {
		FILL_NONE,
		FILL_SOLID = 5,
	};

private:
	int _corners[2] = {};
	bool _is_drawn = false;

protected:
	// Binds with some details left out, which the tests look for: join() names one of its two
	// parameters, so the second becomes "arg1", and its defaults are null and 7. Both corners
	// share one pair of accessors, which get 0 or 1 as their first argument. A property without a
	// setter, as the area, can't be written.
	static void _bind_methods() {
		ClassDB::bind_method({ "set_corner", "index", "value" }, &Shape::set_corner);
		ClassDB::bind_method({ "get_corner", "index" }, &Shape::get_corner);
		ClassDB::bind_method({ "get_area" }, &Shape::get_area);
		ClassDB::bind_method({ "join", "other" }, &Shape::join, Variant(), 7);
		ClassDB::bind_vararg_method(METHOD_FLAGS_DEFAULT, "count", &Shape::count, MethodInfo("count", PropertyInfo(Variant::INT, "first")));
		BIND_PROPERTY(PropertyInfo(Variant::INT, "left"), "set_corner", "get_corner", 0);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "right"), "set_corner", "get_corner", 1);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "area"), "", "get_area");
		BIND_SIGNAL(MethodInfo("drawn", PropertyInfo(Variant::INT, "times")));
		BIND_ENUM_CONSTANT(FILL_NONE);
		BIND_ENUM_CONSTANT(FILL_SOLID);
	}

public:
	void set_corner(int p_index, int p_value) { _corners[p_index] = p_value; }
	int get_corner(int p_index) const { return _corners[p_index]; }
	virtual int get_area() const { return _corners[1] - _corners[0]; }
	// The result, the reference and the narrow integer are there for their types, which have to
	// show up in the description of the method.
	Fill join(const Ref<Reference> &p_other, uint8_t p_how) { return p_how == 7 ? FILL_SOLID : FILL_NONE; }
	Variant count(const Variant **p_args, int p_argcount, Variant::CallError &r_error) { return p_argcount; }
};

namespace {

class Square : public Shape {
	OBJECT_CLASS(Square, Shape);

public:
	int get_area() const override { return 100; }
};

class Outline : public Shape {
	OBJECT_CLASS(Outline, Shape);

protected:
	// Counts how often the class is bound, and so registered.
	static void _bind_methods() { ++bind_count; }

public:
	static inline std::atomic<int> bind_count = 0;
};

class ClassDBTest : public testing::Test {
protected:
	static void SetUpTestSuite() {
		// As a virtual class Shape is known by name but can't be created. Outline is left out
		// here, so that making the first one registers it.
		ClassDB::register_virtual_class<Shape>();
		ClassDB::register_class<Square>();
	}
};

} // namespace

TEST_F(ClassDBTest, TwoThreadsThatComeFirstRegisterAClassOnce) {
	std::atomic<int> ready = 0;
	const auto make_one = [&] {
		++ready;
		// Both threads spin until the other has come, so that they make their first object at
		// nearly the same time. If both registered the class, the count would be 2.
		while (ready < 2) {
		}
		memdelete(memnew(Outline));
	};
	std::thread other(make_one);
	make_one();
	other.join();
	EXPECT_EQ(Outline::bind_count, 1);
	EXPECT_TRUE(ClassDB::is_parent_class("Outline", "Object"));
}

TEST_F(ClassDBTest, CreatesOnlyWhatCanBeCreated) {
	const Reports reports;
	EXPECT_EQ(ClassDB::instance("Shape"), nullptr);
	EXPECT_EQ(ClassDB::instance("Circle"), nullptr);
	EXPECT_TRUE(reports.has("Cannot get class 'Circle'"));
	ClassDB::set_class_enabled("Square", false);
	EXPECT_EQ(ClassDB::instance("Square"), nullptr);
	EXPECT_TRUE(reports.has("Class 'Square' is disabled."));
	// Has to be enabled again, as the fallback below creates a Square.
	ClassDB::set_class_enabled("Square", true);

	// A fallback lets instance() make another class in place of one that can't be created.
	// can_instance() still answers for Shape itself, so it stays false.
	ClassDB::add_class_fallback("Shape", "Square");
	Object *square = ClassDB::instance("Shape");
	EXPECT_TRUE(Object::cast_to<Square>(square));
	EXPECT_FALSE(ClassDB::can_instance("Shape"));
	memdelete(square);
}

TEST_F(ClassDBTest, PropertiesGoThroughTheirAccessors) {
	Square *square = memnew(Square);
	bool is_valid = false;
	square->set("left", 3, &is_valid);
	square->set("right", 8, &is_valid);
	EXPECT_TRUE(is_valid);
	EXPECT_EQ(square->get_corner(0), 3);
	EXPECT_EQ(square->get("right"), Variant(8));
	// The getter was bound for Shape, but the call is virtual and reaches the override in Square,
	// whatever the corners are.
	EXPECT_EQ(square->get("area"), Variant(100));
	square->set("area", 5, &is_valid);
	EXPECT_FALSE(is_valid);
	// Constants can be read like properties but not set.
	EXPECT_EQ(square->get("FILL_SOLID"), Variant(5));
	square->set("FILL_SOLID", 6, &is_valid);
	EXPECT_FALSE(is_valid);
	memdelete(square);

	// The default is kept for Square though Shape declares the property, and it doesn't affect the
	// other corner. It is cleared below so that later tests don't find the 9.
	ClassDB::set_property_default_value("Square", "left", 9);
	EXPECT_EQ(ClassDB::get_property_default_value("Square", "left"), Variant(9));
	EXPECT_EQ(ClassDB::get_property_default_value("Square", "right"), Variant(0));
	ClassDB::get_property_default_value("Square", "none", &is_valid);
	EXPECT_FALSE(is_valid);
	ClassDB::clear_property_defaults();
}

TEST_F(ClassDBTest, DescribesMethods) {
	// Asking Square finds the method that it inherits, which still names Shape as its class.
	const MethodBind *join = ClassDB::get_method("Square", "join");
	ASSERT_TRUE(join);
	EXPECT_EQ(join->get_instance_class(), "Shape");
	EXPECT_EQ(join->get_argument_count(), 2);
	EXPECT_EQ(join->get_default_argument(1), Variant(7));
	EXPECT_EQ(join->get_argument_info(0).name, "other");
	EXPECT_EQ(join->get_argument_info(0).class_name, StringName("Reference"));
	EXPECT_EQ(join->get_argument_info(1).name, "arg1");
	EXPECT_EQ(join->get_argument_metadata(1), ARGUMENT_UINT8);
	const PropertyInfo result = join->get_return_info();
	EXPECT_EQ(result.class_name, StringName("Shape.Fill"));
	EXPECT_EQ(result.usage, uint32_t(PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ENUM_TYPE));

	EXPECT_EQ(ClassDB::get_method("Shape", "get_area")->get_hint_flags(), uint32_t(METHOD_FLAG_NORMAL | METHOD_FLAG_CONST));
	const MethodBind *count = ClassDB::get_method("Shape", "count");
	EXPECT_EQ(count->get_hint_flags(), uint32_t(METHOD_FLAG_NORMAL | METHOD_FLAG_VARIADIC));
	EXPECT_EQ(count->get_argument_info(0).name, "first");

	Square *square = memnew(Square);
	const int index = 1, value = 44;
	// A pointer call takes the address of each argument and no Variants. get_corner() reads just
	// the first, so the same array serves both calls.
	const void *args[] = { &index, &value };
	ClassDB::get_method("Square", "set_corner")->ptrcall(square, args, nullptr);
	// An int comes back as 64 bits, so the place for it must be that wide. In the same way a float
	// travels as a double below.
	int64_t corner = -1;
	ClassDB::get_method("Square", "get_corner")->ptrcall(square, args, &corner);
	EXPECT_EQ(corner, 44);
	double real = 0;
	PtrSlot<float>::write(0.5f, &real);
	EXPECT_EQ(real, 0.5);
	EXPECT_EQ(PtrSlot<float>::read(&real), 0.5f);
	// Lists travel as the arrays that scripts have.
	PoolVector<int> numbers{ 1, 2 };
	EXPECT_EQ(PtrSlot<Vector<int>>::read(&numbers)[1], 2);
	PtrSlot<Vector<int>>::write(Vector<int>{ 7 }, &numbers);
	EXPECT_EQ(numbers.size(), 1);
	EXPECT_EQ(numbers[0], 7);

	Variant::CallError error;
	Object *stranger = memnew(Object);
	const Reports reports;
	// A plain Object is no Shape, so the call must fail before the method runs on it.
	ClassDB::get_method("Square", "get_area")->call(stranger, nullptr, 0, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL);
	memdelete(stranger);
	memdelete(square);
}

TEST_F(ClassDBTest, RefusesWhatWouldHideOrContradict) {
	const Reports reports;
	EXPECT_EQ(ClassDB::bind_method({ "get_class" }, &Square::get_area), nullptr);
	// Either name may be in the message, as the class is deduced from the method's pointer.
	EXPECT_TRUE(reports.has("Class Shape already has a method get_class.") || reports.has("Class Square already has a method get_class."));
	EXPECT_EQ(ClassDB::bind_method({ "get_size", "too", "many" }, &Square::get_area), nullptr);
	EXPECT_TRUE(reports.has("provides more arguments"));
	ClassDB::add_signal("Square", MethodInfo("drawn"));
	EXPECT_TRUE(reports.has("Class 'Square' already has signal 'drawn'."));
	ClassDB::add_property("Square", PropertyInfo(Variant::INT, "size"), "set_size", "");
	EXPECT_TRUE(reports.has("Invalid setter 'Square::set_size' for property 'size'."));
	// Without an index a setter gets the value alone, but set_corner() takes two arguments.
	ClassDB::add_property("Square", PropertyInfo(Variant::INT, "size"), "set_corner", "");
	EXPECT_TRUE(reports.has("Invalid function for setter"));
	EXPECT_FALSE(ClassDB::has_property("Square", "size"));
	// A constant that exists keeps its value: still 5, not 9.
	ClassDB::bind_integer_constant("Shape", "", "FILL_SOLID", 9);
	EXPECT_EQ(ClassDB::get_integer_constant("Square", "FILL_SOLID"), 5);
	EXPECT_EQ(ClassDB::get_integer_constant_enum("Square", "FILL_SOLID"), StringName("Fill"));
}

TEST_F(ClassDBTest, ApiHashKnowsWhatScriptsSee) {
	const uint64_t editor = ClassDB::get_api_hash(ClassDB::API_KIND_EDITOR);
	const uint64_t core = ClassDB::get_api_hash(ClassDB::API_KIND_CORE);
	// Nothing is registered for the editor here, so its hash is the bare start: the seed 5381
	// times 33 plus the hash of the version.
	EXPECT_EQ(editor, 5381ull * 33 + String("3.3.stable").hash());
	EXPECT_NE(core, editor);
	// Names that begin with an underscore don't count, so the hash stays until a visible property
	// is added.
	ClassDB::bind_method({ "_hidden" }, &Square::get_area);
	EXPECT_EQ(ClassDB::get_api_hash(ClassDB::API_KIND_CORE), core);
	ClassDB::add_property("Square", PropertyInfo(Variant::INT, "shown"), "", "get_area");
	EXPECT_NE(ClassDB::get_api_hash(ClassDB::API_KIND_CORE), core);
}
