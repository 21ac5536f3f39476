/*
 * Times three ways of reaching a method through the engine's object system, namely a call by name,
 * a property and a signal, against a virtual call and a std::function. Adder is the receiver whose
 * members are bound by name, and Doubler sends the signal. The string names and the tables of
 * built-in methods are set up before the first object and torn down in reverse after the last.
 */
#include "benchmarks/benchmark.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"

#include <functional>

namespace {

class Adder : public Object {
	OBJECT_CLASS(Adder, Object);

protected:
	static void _bind_methods() {
		ClassDB::bind_method({ "add", "a", "b" }, &Adder::add);
		ClassDB::bind_method({ "set_total", "total" }, &Adder::set_total);
		ClassDB::bind_method({ "get_total" }, &Adder::get_total);
		BIND_PROPERTY(PropertyInfo(Variant::INT, "total"), "set_total", "get_total");
		BIND_SIGNAL(MethodInfo("counted"));
	}

public:
	int64_t total = 0;

	virtual void add(int p_a, int p_b) { total += p_a + p_b; }
	void set_total(int64_t p_total) { total = p_total; }
	int64_t get_total() const { return total; }
};

// Keeps the yardstick a call through the table.
class Doubler : public Adder {
	OBJECT_CLASS(Doubler, Adder);

public:
	void add(int p_a, int p_b) override { total += 2 * (p_a + p_b); }
};

constexpr int COUNT = 10000;

// Does the work COUNT times in each timed run, as one call is too short for the clock. The work is
// copied, but what it captured by reference must outlive the result.
template <typename F>
auto repeat(F p_work) {
	return [=] {
		for (int i = 0; i < COUNT; ++i) {
			p_work(i);
		}
	};
}

} // namespace

BENCHMARK(object_calls) {
	StringName::setup();
	CoreNames::create();
	register_builtin_methods();

	Adder *adder = memnew(Adder);
	Adder *counter = memnew(Doubler);
	const StringName add = "add", total = "total", counted = "counted";
	const Variant one = 1, two = 2;
	// Holds pointers to the two values above, which must live as long as the calls that use them.
	const Variant *args[] = { &one, &two };
	counter->connect(counted, adder, add);

	const auto call_by_name = repeat([&](int) {
		Variant::CallError error;
		adder->call(add, args, 2, error);
	});
	const auto set_and_get = repeat([&](int) {
		adder->set(total, one);
		keep(adder->get(total));
	});
	const auto emit = repeat([&](int) { counter->emit_signal(counted, args, 2); });

	// Captures the pointer by value, so the function stays usable only until the adder is deleted.
	std::function<void(int, int)> function = [=](int p_a, int p_b) { adder->add(p_a, p_b); };
	const auto call_virtual = repeat([&](int p_i) {
		Adder *target = adder;
		// Makes the compiler assume that the pointer may have changed, so it can't work out the
		// object's class and turn the call into a direct one.
		asm volatile("" : "+r"(target) : : "memory");
		target->add(p_i, 2);
	});
	const auto call_function = repeat([&](int p_i) {
		// Exposes the function object to a possible change, so the compiler can't inline the
		// target it saw assigned.
		asm volatile("" : : "r"(&function) : "memory");
		function(p_i, 2);
	});

	compare("call by name / virtual call", 15, call_by_name, call_virtual);
	compare("call by name / std::function", 12, call_by_name, call_function);
	compare("property set and get / virtual call", 30, set_and_get, call_virtual);
	compare("property set and get / std::function", 25, set_and_get, call_function);
	compare("emission to one target / virtual call", 30, emit, call_virtual);
	compare("emission to one target / std::function", 30, emit, call_function);

	memdelete(counter);
	memdelete(adder);
	ClassDB::cleanup();
	unregister_builtin_methods();
	CoreNames::release();
	StringName::cleanup();
}
