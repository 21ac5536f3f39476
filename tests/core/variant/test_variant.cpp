// The dynamic value: how it holds, shares and gives up what it holds, what it converts to, and how it hashes.
#include "core/object/reference.h"
#include "core/script/script_debugger_local.h"
#include "core/variant/variant.h"
#include "tests/core/variant/value_text.h"
#include "tests/reports.h"

#include <functional>

// One value of every type but nil, none of them zero.
static Vector<Variant> one_of_each() {
	// The values stand in the order of Variant::Type, as the next test expects element i to have
	// type i + 1. A new type belongs here at its own place.
	return { true, 7, 2.5, "text", Vector2(1, 2), Rect2(1, 2, 3, 4), Vector3(1, 2, 3), Transform2D(1, 2, 3, 4, 5, 6), Plane(1, 2, 3, 4),
		Quat(1, 2, 3, 4), AABB(Vector3(1, 2, 3), Vector3(4, 5, 6)), Basis(1, 2, 3, 4, 5, 6, 7, 8, 9),
		Transform(1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12), Color(1, 2, 3, 4), NodePath("a/b"), RID(), RefPtr(memnew(Reference)),
		Dictionary(), Array({ 1 }), PoolByteArray({ 1 }), PoolIntArray({ 1 }), PoolRealArray({ 1 }), PoolStringArray({ "a" }),
		PoolVector2Array({ Vector2(1, 2) }), PoolVector3Array({ Vector3(1, 2, 3) }), PoolColorArray({ Color(1, 2, 3, 4) }) };
}

TEST(Variant, EveryTypeIsCopiedAssignedAndCleared) {
	const Vector<Variant> values = one_of_each();
	ASSERT_EQ(values.size(), Variant::VARIANT_MAX - 1);
	for (int i = 0; i < values.size(); ++i) {
		const Variant &value = values[i];
		EXPECT_EQ(value.get_type(), i + 1);
		Variant copy = value;
		EXPECT_EQ(copy, value);
		// The value is assigned to itself, so it must not release what it holds before taking it
		// over again.
		copy = *&copy;
		EXPECT_EQ(copy, value);
		EXPECT_EQ(copy.hash(), value.hash());
		EXPECT_TRUE(copy.hash_compare(value));
		// From and to every other type, and to its own.
		for (const Variant &other : values) {
			copy = other;
			EXPECT_EQ(copy, other);
			copy = value;
			EXPECT_EQ(copy, value);
		}
		copy.clear();
		EXPECT_EQ(copy.get_type(), Variant::NIL);
	}
}

TEST(Variant, BlocksAreNotShared) {
	Variant a = Transform2D();
	Variant b = a;
	// set writes into b in place; if the copy shared its matrix with a, the origin of a would move
	// to (3, 4) too.
	b.set("origin", Vector2(3, 4));
	EXPECT_EQ(a, Variant(Transform2D()));
	EXPECT_EQ(b.get("origin"), Variant(Vector2(3, 4)));
}

TEST(Variant, TakesOverAPartOfItself) {
	Variant value = Array({ "inner", 1 });
	// What is assigned lies inside the array that value gives up in the same step. The temporary
	// Array holds the elements until the end of the statement.
	value = Array(value)[0];
	EXPECT_EQ(value, Variant("inner"));

	Variant nested = Array({ Array({ 1, 2 }), 3 });
	nested = nested.get(0);
	EXPECT_EQ(describe(nested), "Array [1, 2]");

	Dictionary dictionary;
	dictionary["key"] = Dictionary();
	Variant held = dictionary;
	// Without this second holder, held gives up the outer dictionary in the very assignment that
	// reads the inner one from it.
	dictionary = Dictionary();
	held = *Dictionary(held).getptr("key");
	EXPECT_EQ(describe(held), "Dictionary {}");
}

TEST(Variant, Integers) {
	EXPECT_EQ(describe(4294967295u), "int 4294967295");
	EXPECT_EQ(describe(UINT64_MAX), "int -1");
	EXPECT_EQ(describe(StringName()), "String ");

	// An integer keeps its low bits when narrowed: 300 as a byte is 44, and 2^32 + 5 as an int is
	// 5. A real is cut towards zero, so -3.7 gives -3 and the byte 253. A real beyond the range of
	// int gives INT_MIN, whose low byte is 0, as 3e9 shows, though 64 bits still hold it. Nil,
	// vectors and arrays give 0.
	struct {
		Variant value;
		int64_t as_int64;
		int as_int;
		uint8_t as_byte;
		uint64_t as_uint64;
	} cases[] = {
		{ Variant(), 0, 0, 0, 0 },
		{ true, 1, 1, 1, 1 },
		{ 300, 300, 300, 44, 300 },
		{ (int64_t(1) << 32) + 5, (int64_t(1) << 32) + 5, 5, 5, (uint64_t(1) << 32) + 5 },
		{ 3.7, 3, 3, 3, 3 },
		{ -3.7, -3, -3, 253, uint64_t(-3) },
		{ 0x1p63, INT64_MIN, INT_MIN, 0, uint64_t(1) << 63 },
		{ -2147483648.9, -2147483648, INT_MIN, 0, uint64_t(-2147483648) },
		{ 3e9, 3000000000, INT_MIN, 0, 3000000000 },
		{ "12", 12, 12, 12, 12 },
		{ "-1", -1, -1, 255, UINT64_MAX },
		{ Vector2(1, 2), 0, 0, 0, 0 },
		{ Array({ 1 }), 0, 0, 0, 0 },
	};
	for (const auto &c : cases) {
		SCOPED_TRACE(describe(c.value));
		EXPECT_EQ(int64_t(c.value), c.as_int64);
		EXPECT_EQ(int(c.value), c.as_int);
		EXPECT_EQ(uint8_t(c.value), c.as_byte);
		EXPECT_EQ(uint64_t(c.value), c.as_uint64);
	}
	// 4000000000 is above INT_MAX and 5000000000 above UINT32_MAX, so reading the text through a
	// narrower integer would lose them.
	EXPECT_EQ(uint32_t(Variant("4000000000")), 4000000000u);
	EXPECT_EQ(uint64_t(Variant("5000000000")), 5000000000u);
	EXPECT_EQ(int(Variant(NAN)), INT_MIN);
}

TEST(Variant, Conversions) {
	const Transform2D flat(1, 2, 3, 4, 5, 6);
	const Variant space = Transform(Variant(flat));
	// The flat axes (1, 2) and (3, 4) become columns of the basis, which is printed by rows: 1, 3,
	// 0, then 2, 4, 0. The third axis stays a unit one, so the way back loses nothing.
	EXPECT_EQ(Variant(Transform2D(space)), Variant(flat));
	EXPECT_EQ(describe(space), "Transform 1, 3, 0, 2, 4, 0, 0, 0, 1 - 5, 6, 0");

	EXPECT_EQ(describe(Vector3(Variant(Vector2(1, 2)))), "Vector3 (1, 2, 0)");
	EXPECT_EQ(describe(Vector2(Variant(Vector3(1, 2, 3)))), "Vector2 (1, 2)");
	EXPECT_EQ(describe(Color(Variant(0xFF0000FF))), "Color 1,0,0,1");
	EXPECT_EQ(describe(Color(Variant(1.5))), "Color 0,0,0,1");
	EXPECT_EQ(describe(Variant(NodePath("name")).operator StringName()), "String name");
	EXPECT_EQ(describe(Variant(5).operator NodePath()), "NodePath ");

	// Arrays, element by element.
	const Variant mixed = Array({ "3", 2.5, Vector3(1, 2, 3) });
	// Each element converts on its own: "3" is parsed, 2.5 is cut to 2, and a vector is no number
	// and gives 0. In the next line the two that are no vectors become (0, 0).
	EXPECT_EQ(describe(mixed.operator PoolIntArray()), "PoolIntArray [3, 2, 0]");
	EXPECT_EQ(describe(mixed.operator PoolVector2Array()), "PoolVector2Array [(0, 0), (0, 0), (1, 2)]");
	EXPECT_EQ(describe(Variant(PoolIntArray({ 1, 2 })).operator PoolStringArray()), "PoolStringArray [1, 2]");
	EXPECT_EQ(describe(Variant(PoolByteArray({ 1, 255 })).operator Array()), "Array [1, 255]");
	EXPECT_EQ(describe(Variant(5).operator Array()), "Array []");
	EXPECT_EQ(describe(Variant(Vector<int>({ 1, 2 }))), "PoolIntArray [1, 2]");
	EXPECT_EQ(Variant(PoolIntArray({ 1, 2 })).operator Vector<int>()[1], 2);
	EXPECT_EQ(Variant(Array({ 1, Plane(1, 2, 3, 4) })).operator Vector<Plane>()[1], Plane(1, 2, 3, 4));
	PoolVector<Face3> faces;
	// A face gives its three corners in a row, so a pool of one face becomes a vector pool of
	// three elements.
	faces.push_back(Face3(Vector3(1, 0, 0), Vector3(2, 0, 0), Vector3(3, 0, 0)));
	EXPECT_EQ(describe(faces), "PoolVector3Array [(1, 0, 0), (2, 0, 0), (3, 0, 0)]");
}

TEST(Variant, WhichTypesStandForWhich) {
	// loose is the answer of can_convert, strict that of can_convert_strict, which refuses to
	// parse a number from a string or to print a vector. A false does not mean that the conversion
	// operators fail: Vector3 to Vector2 is denied here, yet the test above converts it by
	// dropping z.
	struct {
		Variant::Type from, to;
		bool loose, strict;
	} cases[] = {
		{ Variant::INT, Variant::INT, true, true },
		{ Variant::INT, Variant::NIL, true, true },
		{ Variant::NIL, Variant::OBJECT, true, true },
		{ Variant::NIL, Variant::INT, false, false },
		{ Variant::NIL, Variant::STRING, false, false },
		{ Variant::STRING, Variant::INT, true, false },
		{ Variant::VECTOR2, Variant::STRING, true, false },
		{ Variant::NODE_PATH, Variant::STRING, true, true },
		{ Variant::OBJECT, Variant::STRING, false, false },
		{ Variant::VECTOR3, Variant::VECTOR2, false, false },
		{ Variant::POOL_INT_ARRAY, Variant::ARRAY, true, true },
		{ Variant::ARRAY, Variant::POOL_INT_ARRAY, true, true },
		{ Variant::POOL_INT_ARRAY, Variant::POOL_REAL_ARRAY, false, false },
		{ Variant::OBJECT, Variant::_RID, true, true },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(Variant::can_convert(c.from, c.to), c.loose) << c.from << " to " << c.to;
		EXPECT_EQ(Variant::can_convert_strict(c.from, c.to), c.strict) << c.from << " to " << c.to;
	}
}

TEST(Variant, Truth) {
	// Zero means equal to the default of the type, not that all components are 0. Quat() has w 1
	// and Color() has alpha 1, and both are false, while their forms with four zeros, in the loop
	// below, are true.
	const Variant zeros[] = { Variant(), false, 0, 0.0, -0.0, "", Vector2(0, -0.0), Rect2(), Vector3(), Transform2D(), Plane(), Quat(),
		AABB(), Basis(), Transform(), Color(), NodePath(), RID(), static_cast<Object *>(nullptr), Dictionary(), Array(), PoolByteArray(),
		PoolStringArray() };
	for (const Variant &value : zeros) {
		EXPECT_FALSE(bool(value)) << describe(value);
	}
	for (const Variant &value : { Variant(NAN), Variant(Color(0, 0, 0, 0)), Variant(Quat(0, 0, 0, 0)), Variant(Plane(0, 1, 0, 0)) }) {
		EXPECT_TRUE(bool(value)) << describe(value);
	}
	for (Variant value : one_of_each()) {
		const Variant::Type type = value.get_type();
		value.zero();
		EXPECT_TRUE(value.is_zero());
		// These types keep their type when zeroed; the others turn into nil. The range up to REAL
		// takes in bool, int and real.
		const bool is_plain = type <= Variant::REAL || type == Variant::VECTOR2 || type == Variant::RECT2 || type == Variant::VECTOR3 ||
				type == Variant::PLANE || type == Variant::QUAT || type == Variant::COLOR;
		EXPECT_EQ(value.get_type(), is_plain ? type : Variant::NIL);
	}
}

TEST(Variant, PlainObjectsMayDie) {
	Object *object = memnew(Object);
	const ObjectID id = object->get_instance_id();
	const Variant value = object;
	const Variant copy = value;
	EXPECT_EQ(value.operator Object *(), object);
	EXPECT_FALSE(value.is_ref());
	// A value does not own a plain object, so both values outlive it here. They keep the type and
	// the id, but have to give null instead of the old address.
	memdelete(object);

	EXPECT_EQ(value.operator Object *(), nullptr);
	EXPECT_EQ(value.get_type(), Variant::OBJECT);
	EXPECT_EQ(value.get_object_instance_id(), id);
	EXPECT_EQ(describe(value), "Object [Object:null]");
	EXPECT_EQ(value, copy);
	EXPECT_TRUE(value.hash_compare(copy));
	EXPECT_TRUE(bool(value));
	EXPECT_TRUE(RID(value).is_null());

	Variant result;
	bool valid;
	Variant::evaluate(Variant::OP_EQUAL, Variant(), value, result, valid);
	EXPECT_EQ(result, Variant(false));
	value.get("name", &valid);
	EXPECT_FALSE(valid);
	value.iter_init(result, valid);
	EXPECT_FALSE(valid);
}

// What watches an object serves the next one when that has died.
TEST(Variant, DeadObjectsAreNotTakenForLaterOnes) {
	Object *first = memnew(Object);
	const Variant dead = first;
	const ObjectID id = first->get_instance_id();
	memdelete(first);
	// The new object may take over what the first one left behind, so a value has to compare more
	// than that to know its own object. Otherwise the dead value would equal a stranger.
	Object *second = memnew(Object);
	const Variant alive = second;
	EXPECT_EQ(static_cast<Object *>(alive), second);
	EXPECT_EQ(static_cast<Object *>(dead), nullptr);
	EXPECT_EQ(dead.get_object_instance_id(), id);
	EXPECT_FALSE(dead == alive || dead.hash_compare(alive) || dead.is_ref());
	memdelete(second);
}

TEST(Variant, UsesOfDeadObjectsAreReportedToADebugger) {
	Object *object = memnew(Object);
	Variant value = object;
	memdelete(object);
	Variant iterator;
	bool valid;
	List<PropertyInfo> properties;
	struct {
		std::function<void()> use;
		const char *report;
	} cases[] = {
		{ [&] { value.get("a"); }, "Variant::get: Attempted get on a deleted object." },
		{ [&] { value.get_named("a"); }, "Variant::get_named: Attempted get on a deleted object." },
		{ [&] { value.set("a", 1); }, "Variant::set: Attempted set on a deleted object." },
		{ [&] { value.set_named("a", 1); }, "Variant::set_named: Attempted set on a deleted object." },
		{ [&] { value.in("a"); }, "Variant::in: Attempted 'in' on a deleted object." },
		{ [&] { value.iter_init(iterator, valid); }, "Variant::iter_init: Attempted iteration start on a deleted object." },
		{ [&] { value.iter_next(iterator, valid); }, "Variant::iter_next: Attempted iteration check next on a deleted object." },
		{ [&] { value.iter_get(iterator, valid); }, "Variant::iter_get: Attempted iteration get next on a deleted object." },
		{ [&] { value.get_property_list(&properties); }, "Variant::get_property_list: Attempted get property list on a deleted object." },
		{ [&] { (void)RID(value); }, "Variant::operator RID: Attempted get RID on a deleted object." },
	};
	Reports reports;
	// Each use runs twice: first without a debugger, when it has to stay silent, then with one
	// alive, when it has to report. The debugger goes at the end of the loop body, so the next
	// case starts without one again. take also empties the reports, or the second case would find
	// the first one's text.
	for (const auto &c : cases) {
		c.use();
		EXPECT_EQ(reports.take(), "");
		ScriptDebuggerLocal debugger;
		c.use();
		EXPECT_EQ(reports.take(), c.report);
		EXPECT_EQ(describe(value), "Object [Deleted Object]");
	}
}

TEST(Variant, ReferencesLiveWhileHeld) {
	Reference *reference = memnew(Reference);
	const ObjectID id = reference->get_instance_id();
	Variant value = reference;
	EXPECT_TRUE(value.is_ref());
	Variant copy = value;
	value.clear();
	EXPECT_EQ(ObjectDB::get_instance(id), reference);
	// The copy is the one holder left. Overwriting it below deletes the object, which is then
	// looked up by its id because the pointer no longer leads anywhere.
	EXPECT_EQ(reference->get_reference_count(), 1);
	copy = 1;
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
}

// Runs something when the last value lets go of it.
class LastWords : public Reference {
	OBJECT_CLASS(LastWords, Reference);

public:
	std::function<void()> say;
	// say has to be set before the last holder lets go: calling an empty std::function throws, and
	// an exception leaving a destructor ends the program.
	~LastWords() override { say(); }
};

TEST(Variant, ReleasingAnElementMayChangeItsContainer) {
	Array array;
	Dictionary dictionary;
	auto make_meddler = [&] {
		LastWords *words = memnew(LastWords);
		words->say = [&] {
			// This runs in the middle of a change to one of the containers. Clearing releases
			// further meddlers, whose words run nested in this call, and then both containers are
			// filled anew. A container therefore has to be in order before it releases an element,
			// and must not rely on its old size or storage afterwards.
			array.clear();
			array.push_back(dictionary.size());
			dictionary.clear();
			dictionary["last"] = array;
		};
		return words;
	};
	const std::function<void()> changes[] = {
		[&] { array[0] = 1; },
		[&] { array.remove(1); },
		[&] { array.resize(1); },
		[&] { array.pop_back(); },
		[&] { array.clear(); },
		[&] { dictionary.erase(2); },
		[&] { dictionary[1] = 5; },
		[&] { dictionary.clear(); },
	};
	for (const auto &change : changes) {
		for (int i = 0; i < 4; ++i) {
			array.push_back(make_meddler());
			dictionary[i] = make_meddler();
		}
		change();
		EXPECT_TRUE(dictionary.has("last"));
	}
	// A meddler still held has to speak while both containers are alive, not while they are being
	// destroyed.
	dictionary.clear();
}

// The numbers are fixed results, so a change to the hashing shows here. An integer gives its low
// 32 bits: 4294967297 is 2^32 + 1 and hashes to 1. Both zeros hash alike because they are equal.
// 177573 is 5381 * 33, to which the row with one byte adds 200.
TEST(Variant, Hashes) {
	struct {
		Variant value;
		uint32_t hash;
	} cases[] = {
		{ Variant(), 0 },
		{ 4294967297, 1 },
		{ 0.0, 720197712 },
		{ -0.0, 720197712 },
		{ 1.0, 3895462170 },
		{ PoolRealArray(), 720197712 },
		{ RID(), 177573 },
		{ Array(), 177573 },
		{ Dictionary(), 177591 },
		{ PoolByteArray(), 177573 },
		{ PoolByteArray({ 200 }), 5381 * 33 + 200 },
		{ PoolIntArray(), 177573 },
		{ PoolStringArray(), 5831 },
		{ PoolVector2Array(), 5831 },
	};
	for (const auto &c : cases) {
		EXPECT_EQ(c.value.hash(), c.hash) << describe(c.value);
	}

	const double other_nan = std::bit_cast<double>(0x7FF8000000000123);
	EXPECT_EQ(Variant(NAN).hash(), Variant(other_nan).hash());
	// hash_compare is the equality that fits the hashes: NaN equals NaN whatever its bits, also
	// inside vectors, arrays and pools, and -0.0 equals 0. Types still count, so 1 and 1.0 differ,
	// alone or as elements.
	EXPECT_TRUE(Variant(NAN).hash_compare(other_nan));
	EXPECT_TRUE(Variant(Vector2(NAN, 1)).hash_compare(Vector2(NAN, 1)));
	EXPECT_TRUE(Variant(Array({ NAN })).hash_compare(Array({ NAN })));
	EXPECT_TRUE(Variant(PoolRealArray({ NAN, 0 })).hash_compare(PoolRealArray({ NAN, -0.0f })));
	EXPECT_FALSE(Variant(1).hash_compare(1.0));
	EXPECT_FALSE(Variant(Array({ 1 })).hash_compare(Array({ 1.0 })));
	EXPECT_FALSE(Variant(PoolVector2Array({ Vector2() })).hash_compare(PoolVector2Array()));
}
