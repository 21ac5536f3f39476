/*
 * Checks what a class gets from OBJECT_CLASS and its bindings: creation by name, properties, calls
 * by name with their errors, hooks at each level of inheritance, metadata and reference counting.
 * Lamp and Meter are reached through their bound names. The two witnesses write into the shared
 * list heard, which has to be cleared before a test compares it. Counted keeps the number of its
 * living instances, so that a test sees when the last holder has let go.
 */
#include "core/object/class_db.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

class Lamp : public Object {
	OBJECT_CLASS(Lamp, Object);
	float _energy = 1;

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "set_energy", "energy" }, &Lamp::set_energy);
		ClassDB::bind_method({ "get_energy" }, &Lamp::get_energy);
		// The defaults belong to the last parameters: without arguments flash gives "whitewhite",
		// and with only 3 it gives "whitewhitewhite".
		ClassDB::bind_method({ "flash", "times", "color" }, &Lamp::flash, 2, "white");
		ClassDB::bind_method({ "free_while_running" }, &Lamp::free_while_running);
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "energy"), "set_energy", "get_energy");
	}

public:
	void set_energy(float p_energy) { _energy = p_energy; }
	float get_energy() const { return _energy; }
	String flash(int p_times, const String &p_color) { return String(p_color).repeat(p_times); }
	// An object is locked while one of its methods runs through call(), so this inner "free" is
	// refused with a report and the object lives on.
	void free_while_running() { call("free"); }
};

Vector<String> heard;

// Says what it hears, and may refuse to die.
class Witness : public Object {
	OBJECT_CLASS(Witness, Object);

protected:
	void _notification(int p_what) { heard.push_back("witness " + itos(p_what)); }

	// False says that the property wasn't taken, so the next level, LateWitness, is asked as well.
	bool _set(const StringName &p_name, const Variant &p_value) {
		heard.push_back("witness set " + p_name);
		return false;
	}

public:
	bool is_immortal = false;
	void refuse_to_die() { cancel_delete(); }
};

class LateWitness : public Witness {
	OBJECT_CLASS(LateWitness, Witness);

protected:
	// On deletion this level hears first and can cancel it. Witness is still notified afterwards,
	// though the object stays alive.
	void _notification(int p_what) {
		heard.push_back("late " + itos(p_what));
		if (p_what == NOTIFICATION_PREDELETE && is_immortal) {
			refuse_to_die();
		}
	}

	bool _set(const StringName &p_name, const Variant &p_value) {
		heard.push_back("late set " + p_name);
		return true;
	}
};

class Counted : public Reference {
	OBJECT_CLASS(Counted, Reference);

public:
	// Atomic because the last holder may let go on another thread than the one that looks at the
	// number.
	static inline std::atomic<int> alive = 0;
	Counted() { ++alive; }
	~Counted() override { --alive; }
};

class OtherCounted : public Reference {
	OBJECT_CLASS(OtherCounted, Reference);
};

} // namespace

TEST(Object, ClassWrittenInTenLinesIsKnownByName) {
	ClassDB::register_class<Lamp>();
	// Taken before the lamp exists, so that the comparison at the end shows that "free" took it
	// out of the ObjectDB.
	const int object_count = ObjectDB::get_object_count();
	Object *lamp = ClassDB::instance("Lamp");
	ASSERT_TRUE(Object::cast_to<Lamp>(lamp));
	EXPECT_EQ(ObjectDB::get_instance(lamp->get_instance_id()), lamp);
	EXPECT_TRUE(ObjectDB::is_valid_instance(lamp));

	List<PropertyInfo> properties;
	lamp->get_property_list(&properties);
	String names;
	for (const PropertyInfo &property : properties) {
		names += property.name + " ";
	}
	EXPECT_EQ(names, "Lamp energy script ");

	bool is_valid = false;
	lamp->set("energy", 2.5, &is_valid);
	EXPECT_TRUE(is_valid);
	// 2.5 has an exact float form, so it comes back unchanged from _energy. A value like 0.1 would
	// not.
	EXPECT_EQ(lamp->get("energy"), Variant(2.5));
	lamp->set("energy", "much", &is_valid);
	EXPECT_FALSE(is_valid);
	lamp->set("weight", 1, &is_valid);
	EXPECT_FALSE(is_valid);

	const Variant three = 3, red = "red", nothing;
	struct Case {
		const char *method;
		Vector<const Variant *> args;
		Variant::CallError error;
		Variant result;
	};
	// What the argument field of an error means depends on its kind. With too many or too few
	// arguments it is the number that the method takes at most or at least: 2 for flash, 1 for
	// set_energy. With an invalid argument it is the index of the wrong one, here 1, and expected
	// names the type wanted there.
	const Case cases[] = {
		{ "flash", { &three, &red }, {}, "redredred" },
		{ "flash", { &three }, {}, "whitewhitewhite" },
		{ "flash", {}, {}, "whitewhite" },
		{ "flash", { &three, &red, &red }, { Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS, 2 }, Variant() },
		{ "flash", { &three, &three }, { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, 1, Variant::STRING }, Variant() },
		{ "set_energy", {}, { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, 1 }, Variant() },
		{ "shine", {}, { Variant::CallError::CALL_ERROR_INVALID_METHOD }, Variant() },
		{ "free", { &nothing }, { Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS, 0 }, Variant() },
	};
	for (const Case &c : cases) {
		Variant::CallError error;
		// Copied because call() wants a writable array of pointers and the case is const.
		Vector<const Variant *> args = c.args;
		EXPECT_EQ(lamp->call(c.method, args.ptrw(), args.size(), error), c.result) << c.method;
		EXPECT_EQ(error.error, c.error.error) << c.method << " " << c.args.size();
		EXPECT_EQ(error.argument, c.error.argument);
		EXPECT_EQ(error.expected, c.error.expected);
	}

	{
		const Reports reports;
		lamp->call("free_while_running");
		EXPECT_TRUE(reports.has("Object is locked"));
	}
	// Has to be read before the lamp is freed. Afterwards only the id can be used to ask for it.
	const ObjectID id = lamp->get_instance_id();
	lamp->call("free");
	EXPECT_EQ(ObjectDB::get_instance(id), nullptr);
	EXPECT_EQ(ObjectDB::get_object_count(), object_count);
}

// The called method sees how much memory is in use: whatever a call allocates is still there then.
class Meter : public Object {
	OBJECT_CLASS(Meter, Object);

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "measure", "a", "b" }, &Meter::measure);
		ClassDB::bind_method({ "set_value", "value" }, &Meter::set_value);
		ClassDB::bind_method({ "get_value" }, &Meter::get_value);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "value"), "set_value", "get_value");
		BIND_SIGNAL(MethodInfo("ticked"));
	}

public:
	uint64_t used = 0;
	void measure(int p_a, int p_b) { used = Memory::get_mem_usage(); }
	void set_value(int p_value) { used = Memory::get_mem_usage(); }
	// Compares with what set_value saw just before, so 0 means that the get allocated nothing on
	// top of it.
	int get_value() const { return int(Memory::get_mem_usage() - used); }
};

TEST(Object, CallingAccessingAndEmittingAllocateNothing) {
	Meter *meter = memnew(Meter);
	// Names, arguments and the connection are made before the measuring starts, so their own
	// memory is already part of the amount that each round begins with.
	const StringName measure = "measure", value = "value", ticked = "ticked";
	meter->connect(ticked, meter, measure);
	const Variant one = 1, two = 2;
	const Variant *args[] = { &one, &two };
	// The first time, the registry remembers where the names lead.
	for (int i = 0; i < 2; ++i) {
		const uint64_t used = Memory::get_mem_usage();
		// Compares only in the second round, when used holds what was in use at its start and the
		// called method must have seen the same amount.
		const auto expect_none = [&](const char *p_what) {
			if (i == 1) {
				EXPECT_EQ(meter->used, used) << p_what;
			}
		};
		Variant::CallError error;
		meter->call(measure, args, 2, error);
		expect_none("call");
		meter->emit_signal(ticked, args, 2);
		expect_none("emission");
		meter->set(value, one);
		expect_none("set");
		const Variant difference = meter->get(value);
		EXPECT_TRUE(i == 0 || difference == Variant(0));
	}
	memdelete(meter);
}

TEST(Object, HooksOfEachLevelAreAskedInOrder) {
	heard.clear();
	LateWitness *witness = memnew(LateWitness);
	witness->set("colour", 1);
	witness->is_immortal = true;
	memdelete(witness);
	// Creation and setting go from the base to the derived class, deletion goes the other way. The
	// 1 is heard by both levels, although LateWitness has cancelled the deletion by then.
	EXPECT_EQ(String(",").join(heard), "witness 0,late 0,witness set colour,late set colour,late 1,witness 1");
	ASSERT_TRUE(ObjectDB::is_valid_instance(witness));
	witness->is_immortal = false;
	// Now nothing cancels the deletion, so the object really goes.
	memdelete(witness);
	EXPECT_FALSE(ObjectDB::is_valid_instance(witness));
}

TEST(Object, MetadataAndIndexedProperties) {
	Object *object = memnew(Object);
	object->set_meta("place", Vector2(1, 2));
	object->set_meta("gone", 1);
	// Setting a null value removes the entry, so only "place" is left in the list.
	object->set_meta("gone", Variant());
	EXPECT_FALSE(object->has_meta("gone"));
	EXPECT_EQ(object->get_meta_list().size(), 1);

	bool is_valid = false;
	// The path leads through the metadata into one component of a vector. The changed vector has
	// to be written back into its entry: (1, 2) becomes (5, 2).
	object->set_indexed({ "__meta__", "place", "x" }, 5, &is_valid);
	EXPECT_TRUE(is_valid);
	EXPECT_EQ(object->get_meta("place"), Variant(Vector2(5, 2)));
	EXPECT_EQ(object->get_indexed({ "__meta__", "place", "y" }, &is_valid), Variant(2.0));
	// An empty path names no property, which is_valid has to tell.
	object->get_indexed({}, &is_valid);
	EXPECT_FALSE(is_valid);
	object->set_indexed({ "nowhere", "x" }, 5, &is_valid);
	EXPECT_FALSE(is_valid);
	memdelete(object);
}

TEST(Reference, LivesAsLongAsItsHolders) {
	Ref<Counted> first(memnew(Counted));
	EXPECT_EQ(first->get_reference_count(), 1);
	{
		const Ref<Reference> second = first;
		// Made from the bare pointer, it still shares the count, because the count belongs to the
		// object. With first, second and fourth that makes 4.
		const Ref<Counted> third(first.ptr());
		const Variant fourth = first;
		EXPECT_EQ(first->get_reference_count(), 4);
		// The object isn't an OtherCounted, so the reference stays null instead of pointing to the
		// wrong class.
		const Ref<OtherCounted> stranger = fourth;
		EXPECT_TRUE(stranger.is_null());
	}
	EXPECT_EQ(first->get_reference_count(), 1);

	Ref<WeakRef> weak;
	weak.instance();
	// Doesn't keep the object alive: after the only strong reference lets go below, alive is 0 and
	// get_ref() gives null.
	weak->set_target_ref(first);
	EXPECT_EQ(Ref<Counted>(weak->get_ref()), first);
	{
		const Reports reports;
		first->call("free");
		EXPECT_TRUE(reports.has("Can't 'free' a reference"));
	}
	first.unref();
	EXPECT_EQ(Counted::alive, 0);
	EXPECT_EQ(weak->get_ref(), Variant());
}

// Ids are looked up on one thread while the last holder lets go on another.
TEST(Reference, CanNotDieWhileItIsHeldById) {
	// The moment in which both threads meet is short, so it is tried many times.
	for (int round = 0; round < 300; ++round) {
		Ref<Counted> counted(memnew(Counted));
		const ObjectID id = counted->get_instance_id();
		std::atomic<bool> is_started = false;
		std::thread reader([&] {
			is_started = true;
			// Each turn looks the id up anew. As long as the holder is valid, the object must have
			// a count above 0 and answer to its id. Once it is gone, the holder is empty and the
			// loop ends.
			while (const ObjectHolder holder{ id }) {
				EXPECT_GT(static_cast<Counted *>(holder.get())->get_reference_count(), 0);
				EXPECT_EQ(holder->get_instance_id(), id);
			}
		});
		// Without this wait the object could be gone before the reader has begun, and the two
		// would hardly ever meet.
		while (!is_started) {
			std::this_thread::yield();
		}
		counted.unref();
		reader.join();
	}
	EXPECT_EQ(Counted::alive, 0);
}
