/*
 * Runs small visual scripts and checks in which order their nodes run, what they report and when
 * they are let go. The fixture registers the classes and owns the language; each test builds a
 * graph from nodes whose steps are lambdas, attaches the script to an object and calls a function
 * on it. Steps write letters into a shared log, and the string taken from it shows the path
 * through the graph. The later tests turn to editing and saving the graph itself and to the
 * debugger. A graph is built before it is attached, since a script with living objects refuses
 * most changes.
 */
#include "core/engine/project_settings.h"
#include "core/script/script_debugger.h"
#include "tests/modules/visual_script_graph.h"
#include "tests/reports.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

// A step answers with the number of the output to follow, and these bits may be laid over it: 0 |
// PUSH follows the first output and asks to be run again when that branch has ended.
constexpr int PUSH = VisualScriptNodeInstance::STEP_PUSH_STACK_BIT;
constexpr int BACK = VisualScriptNodeInstance::STEP_GO_BACK_BIT;
constexpr int END = VisualScriptNodeInstance::STEP_NO_ADVANCE_BIT;
constexpr int EXIT = VisualScriptNodeInstance::STEP_EXIT_FUNCTION_BIT;
constexpr int YIELD = VisualScriptNodeInstance::STEP_YIELD_BIT;

class VisualScript : public testing::Test {
protected:
	// Made in SetUp and deleted in TearDown. A test that replaces it has to leave a living one
	// behind.
	VisualScriptLanguage *language = nullptr;
	std::string log;

	void SetUp() override {
		ClassDB::register_class<Object>();
		ClassDB::register_class<Reference>();
		ClassDB::register_class<Resource>();
		ClassDB::register_class<QNRVisualScript>();
		ClassDB::register_virtual_class<QNRVisualScriptNode>();
		ClassDB::register_class<VisualScriptFunctionState>();
		ClassDB::register_class<QNRVisualScriptFunction>();
		ClassDB::register_class<StepNode>();
		language = memnew(VisualScriptLanguage);
	}
	void TearDown() override { memdelete(language); }

	// Empties the log too, so that the next check sees what was written since.
	std::string take_log() { return std::exchange(log, std::string()); }
	// Writes a letter, with the start mode when that is not the first.
	std::function<int(Step &)> note(char p_letter, int p_result = 0) {
		// 'a' started in mode 0 writes "a", in mode 4 "a4".
		return [this, p_letter, p_result](Step &s) {
			log += p_letter;
			log += s.mode == 0 ? "" : std::to_string(s.mode);
			return p_result;
		};
	}
	std::function<void(Step &)> note_data(char p_letter) {
		// Data nodes have no output to choose, so this one takes no result and returns nothing.
		return [this, p_letter](Step &) { log += p_letter; };
	}
	// Runs its first output that many times, then the second.
	std::function<int(Step &)> loop(int p_count) {
		// Needs one slot of memory, which holds the rounds left over. With a count of 2 it runs
		// three times: 2 left and 1 left lead into the body, 0 left leads to output 1. A start in
		// mode 0 begins the count anew, which lets an inner loop run again in the next outer
		// round.
		return [this, p_count](Step &s) {
			const int left = s.mode == VisualScriptNodeInstance::START_MODE_BEGIN_SEQUENCE ? p_count : int(*s.memory);
			*s.memory = left - 1;
			log += "L";
			return left > 0 ? 0 | PUSH : 1;
		};
	}
};

} // namespace

TEST_F(VisualScript, DataNodesRunOnceBeforeWhatReadsThem) {
	Graph graph("f", 1);
	// For an argument of 5 this gives 10; `sum` adds it twice, and the default 100 of its
	// unconnected third input makes 120.
	const int twice = graph.data(1, [this](Step &s) {
		log += "t";
		s.out(0) = int(s.in(0)) * 2;
	});
	const int sum = graph.data(3, [this](Step &s) {
		log += "s";
		s.out(0) = int(s.in(0)) + int(s.in(1)) + int(s.in(2));
	});
	const int first = graph.flow(1, 1, note('a'));
	graph.feed({ 0, 0 }, { twice, 0 }).feed({ twice, 0 }, { sum, 0 }).feed({ twice, 0 }, { sum, 1 }).feed({ twice, 0 }, { first, 0 });
	graph.script->get_node("f", sum)->set_default_input_value(2, 100);
	graph.chain({ 0, first, graph.give({ sum, 0 }) });
	// What two read in a ring ends, too.
	const int ring = graph.data(1, note_data('r')), other = graph.data(1, note_data('o'));
	graph.feed({ ring, 0 }, { other, 0 }).feed({ other, 0 }, { ring, 0 });
	graph.add_function("g");
	EXPECT_EQ(graph.attach()->call("f", 5), Variant(120));
	// "t" comes once before each node in the flow that needs it, though `sum` reads it through two
	// inputs: first for `first`, then again with "s" for the returning node. The ring isn't read
	// by anything in the flow, so neither "r" nor "o" shows up.
	EXPECT_EQ(take_log(), "tats");

	Graph rings;
	const int a = rings.data(1, note_data('a')), b = rings.data(1, note_data('b'));
	// `reader` needs `a`, which needs `b`, which needs `a` again. The search stops there, and both
	// run once, the farther one first.
	const int reader = rings.flow(1, 1, note('F'));
	rings.feed({ a, 0 }, { b, 0 }).feed({ b, 0 }, { a, 0 }).feed({ a, 0 }, { reader, 0 }).chain({ 0, reader });
	rings.attach()->call("f");
	EXPECT_EQ(take_log(), "baF");
}

TEST_F(VisualScript, BranchesComeBackToWhoeverPushed) {
	Graph graph;
	Ref<StepNode> outer = graph.make(0, 0, 2, loop(2)), inner = graph.make(0, 0, 2, loop(1));
	// loop() keeps its count in this slot.
	outer->memory_size = inner->memory_size = 1;
	const int a = graph.add(outer), b = graph.add(inner), body = graph.flow(0, 1, note('b')), end = graph.flow(0, 1, note('e'));
	graph.chain({ 0, a, b, body }).then({ a, 1 }, end);
	graph.attach()->call("f");
	// The outer loop begins, the inner one begins and runs the body, then finds nothing left; its
	// open output 1 leads back to the outer loop. After the same again the outer loop has nothing
	// left either and goes on to "e".
	EXPECT_EQ(take_log(), "LLbLLLbLLe");

	// Going on with the outer loop from within the inner one, as often as it likes.
	Graph leaving;
	int rounds = 0;
	const int around = leaving.flow(0, 2, [&](Step &s) {
		log += "o" + std::to_string(s.mode);
		return ++rounds < 4 ? 0 | PUSH : 1;
	});
	const int condition = leaving.flow(0, 1, [&](Step &s) {
		log += "c" + std::to_string(s.mode);
		return 0 | PUSH;
	});
	leaving.chain({ 0, around, condition, around });
	leaving.attach()->call("f");
	// No mode but 0 is seen: reaching `around` again starts it anew instead of resuming it. In the
	// fourth round it takes its open output 1, and the pushes made on the way no longer lead back
	// into `condition`.
	EXPECT_EQ(take_log(), "o0c0o0c0o0c0o0");

	Graph back;
	int visits = 0;
	const int left = back.flow(0, 1, note('l'));
	// Goes back twice, then ends without looking for what comes next, so `left` runs three times.
	const int right = back.flow(0, 1, [&](Step &) { return ++visits < 3 ? BACK : END; });
	back.chain({ 0, left, right });
	back.attach()->call("f");
	EXPECT_EQ(take_log(), "lll");
}

TEST_F(VisualScript, WithoutAFlowStackNothingComesBack) {
	Graph graph;
	const int a = graph.flow(0, 1, note('a', PUSH)), b = graph.flow(0, 1, note('b')), c = graph.flow(0, 1, note('c'));
	graph.chain({ 0, a, b, c });
	// The entry, `a` and `b` fill the three places, so `c` is no longer reached.
	graph.entry->set("stack/size", 3);
	{
		const Silence silence;
		Reports reports;
		graph.attach()->call("f");
		EXPECT_EQ(take_log(), "ab");
		EXPECT_EQ(reports.take(), "f: Stack overflow with stack depth: 3");
	}
	// The setting counts for objects that come after it.
	graph.entry->set("stack/stackless", true);
	graph.attach()->call("f");
	// Without the stack the push of `a` has no effect: the flow runs through to `c`, and `a` isn't
	// run a second time.
	EXPECT_EQ(take_log(), "abc");
}

TEST_F(VisualScript, FailuresNameTheNode) {
	const Silence silence;
	const struct {
		std::function<int(Step &)> run;
		int memory_size;
		const char *report;
	} CASES[] = {
		{ [](Step &s) { return fail_step(s.error, s.error_text, "No."); }, 0, "f: No." },
		{ [](Step &s) {
			 // The argument counts from 0 here and from 1 in the report, so 1 becomes "argument
			 // 2".
			 s.error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, 1, Variant::INT };
			 s.error_text = "Call failed.";
			 return 0;
		 },
				0, "f: Call failed. Cannot convert argument 2 to int." },
		{ [](Step &s) {
			 s.error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
			 return 0;
		 },
				0, "f: Base Instance is null" },
		{ [](Step &) { return 7; }, 0, "f: Node returned an invalid sequence output: 7" },
		{ [](Step &) { return EXIT; }, 0,
				"f: Return value must be assigned to first element of node working memory! Fix your node please." },
		{ [](Step &) { return YIELD; }, 0, "f: A node yielded without working memory, please read the docs on how to yield properly!" },
		{ [](Step &) { return YIELD; }, 1, "f: Node yielded, but did not return a function state in the first working memory." },
	};
	for (const auto &c : CASES) {
		Graph graph;
		Ref<StepNode> node = graph.make(0, 0, 1, c.run);
		// The last two cases differ in this alone: a yield without memory has nowhere to put its
		// state, while one with memory has left it empty.
		node->memory_size = c.memory_size;
		graph.chain({ 0, graph.add(node) });
		Reports reports;
		Variant::CallError error;
		// Called on the instance, since Object::call would not hand out the error that is checked
		// below.
		graph.attach()->get_script_instance()->call("f", nullptr, 0, error);
		EXPECT_EQ(reports.take(), c.report);
		// That says nothing of what the caller has passed.
		EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_INVALID_METHOD) << c.report;
	}
}

TEST_F(VisualScript, ArgumentsMustFit) {
	const Silence silence;
	Graph graph("f", 2);
	// The names of the properties count from 1, so this is the first argument; the second stays
	// without a type.
	graph.entry->set("argument_1/type", Variant::REAL);
	graph.chain({ 0, graph.give({ 0, 0 }) });
	const Ref<Reference> object = graph.attach();
	const Variant number = 3, text = "3";
	const Variant *good[] = { &number, &text, &text }, *bad[] = { &text, &text };
	Variant::CallError error;
	ScriptInstance *instance = object->get_script_instance();
	// Handed on as it came.
	EXPECT_EQ(instance->call("f", good, 2, error).get_type(), Variant::INT);
	instance->call("f", good, 1, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS);
	// For a wrong count, `argument` holds the number that was expected.
	EXPECT_EQ(error.argument, 2);
	instance->call("f", good, 3, error);
	EXPECT_EQ(error.error, Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS);
	Reports reports;
	instance->call("f", bad, 2, error);
	EXPECT_EQ(reports.take(), "f: Cannot convert argument 1 to float.");
	// A running graph keeps the signature that it was made with.
	graph.entry->set("argument_count", 200);
	// With the new count taken over at once, two arguments would be too few for 200.
	EXPECT_EQ(instance->call("f", good, 2, error), number);
}

TEST_F(VisualScript, AnglesAreStoredInDegrees) {
	Graph graph;
	Ref<StepNode> node = graph.make(1, 1, 1, [](Step &s) {
		s.out(0) = s.in(0);
		return 0;
	});
	// The name is what makes the input count as an angle.
	node->input_name = "angle";
	const int id = graph.add(node);
	node->set_default_input_value(0, 90);
	graph.chain({ 0, id, graph.give({ id, 0 }) });
	const Ref<Reference> object = graph.attach();
	EXPECT_EQ(object->call("f"), Variant(float(Math_PI / 2)));
	// The second call shows that the conversion isn't applied to a value already converted.
	EXPECT_EQ(object->call("f"), Variant(float(Math_PI / 2)));
	// The node itself keeps the 90 that was set.
	EXPECT_EQ(node->get_default_input_value(0), Variant(90));
}

TEST_F(VisualScript, LocalVariablesAreSharedByNameWithinAFunction) {
	Graph graph("f", 1);
	const auto local = [&graph](const char *p_name, bool p_sets) {
		// Both kinds use their first memory slot, and the name decides which nodes share it. The
		// getter writes nothing, so a value can reach it through the setter alone.
		Ref<StepNode> node = graph.make(1, 1, p_sets ? 1 : 0, [p_sets](Step &s) {
			if (p_sets) {
				*s.memory = s.in(0);
			}
			s.out(0) = *s.memory;
			return 0;
		});
		node->memory_size = 1;
		node->local_variable = p_name;
		return graph.add(node);
	};
	// Blanks around a name don't make it another variable.
	const int setter = local(" n ", true), getter = local("n", false);
	graph.feed({ 0, 0 }, { setter, 0 }).chain({ 0, setter, graph.give({ getter, 0 }) });
	const int other = graph.add_function("g");
	graph.chain({ other, graph.give({ local("n", false), 0 }) });
	const Ref<Reference> object = graph.attach();
	EXPECT_EQ(object->call("f", 4), Variant(4));
	// "g" has an "n" of its own, to which nothing was assigned.
	EXPECT_EQ(object->call("g"), Variant());
}

// A yield.

namespace {

// Gives a state, and once resumed the array that it was resumed with.
int yield_once(Step &s) {
	// The same slot serves both ways: the first run leaves the state there for the caller, and on
	// resuming it holds the array of arguments.
	if (s.mode == VisualScriptNodeInstance::START_MODE_RESUME_YIELD) {
		s.out(0) = *s.memory;
		return 0;
	}
	*s.memory = Ref<VisualScriptFunctionState>(memnew(VisualScriptFunctionState));
	return YIELD;
}

// A function "f" that takes a value, yields, and gives what it was resumed with.
Graph make_yielding_graph() {
	// The argument isn't read by any node. It is there because a suspended call holds on to it, so
	// its lifetime shows whether the call has been let go.
	Graph graph("f", 1);
	Ref<StepNode> node = graph.make(0, 1, 1, yield_once);
	node->memory_size = 1;
	const int id = graph.add(node);
	graph.chain({ 0, id, graph.give({ id, 0 }) });
	return graph;
}

} // namespace

TEST_F(VisualScript, ASuspendedCallGoesOnOnce) {
	const Graph graph = make_yielding_graph();
	const Ref<Reference> object = graph.attach();
	const Ref<VisualScriptFunctionState> state = object->call("f", 1);
	ASSERT_TRUE(state.is_valid() && state->is_valid());
	EXPECT_EQ(state->resume({ 1, "b" }), Variant(Array{ 1, "b" }));
	// A state is used up by resuming, so the next resume() gives nothing and reports.
	EXPECT_FALSE(state->is_valid());
	EXPECT_EQ(Ref<VisualScriptFunctionState>(object->call("f", 1))->call("resume"), Variant(Array()));
	{
		const Silence silence;
		Reports reports;
		EXPECT_EQ(state->resume(), Variant());
		EXPECT_TRUE(reports.has("Condition \"function == StringName()\" is true. Returned: Variant()"));
	}
	// By a signal, with its arguments and the bound ones.
	Object emitter;
	emitter.add_user_signal(MethodInfo("done", PropertyInfo(Variant::NIL, "a")));
	Variant waiting = object->call("f", 1);
	Ref<VisualScriptFunctionState>(waiting)->connect_to_signal(&emitter, "done", { 1, 2 });
	// The id allows a look at the state without keeping it alive. Once `waiting` is cleared, the
	// connection to the signal is what still holds it, and the signal's single use lets it go.
	const ObjectID id = waiting.operator Object *()->get_instance_id();
	waiting = Variant();
	ASSERT_TRUE(ObjectDB::get_instance(id));
	emitter.emit_signal("done", "x");
	EXPECT_FALSE(ObjectDB::get_instance(id));
}

TEST_F(VisualScript, SuspendedCallsGoWithWhatTheyWaitFor) {
	const Silence silence;
	const Graph graph = make_yielding_graph();
	// `held` loses its own reference when the lambda returns, so that the suspended call is left
	// as its keeper. If the id can no longer be found, the call's stack has been released.
	const auto suspend = [](const Ref<Reference> &p_object, ObjectID &r_held) {
		Ref<Reference> held;
		held.instance();
		r_held = held->get_instance_id();
		return Ref<VisualScriptFunctionState>(p_object->call("f", held));
	};
	Ref<Reference> object = graph.attach();
	ObjectID held;
	// Nobody keeps the state.
	suspend(object, held).unref();
	EXPECT_FALSE(ObjectDB::get_instance(held));
	// The object has the script anew.
	Reports reports;
	Ref<VisualScriptFunctionState> state = suspend(object, held);
	object->set_script(RefPtr());
	// The same script again, but with a new instance. The state belongs to the old one and must
	// not go on in the new.
	object->set_script(graph.script);
	EXPECT_FALSE(ObjectDB::get_instance(held));
	EXPECT_EQ(state->resume(), Variant());
	EXPECT_TRUE(reports.has("Resumed after yield, but class instance is gone."));
	// The object dies.
	state = suspend(object, held);
	object.unref();
	EXPECT_FALSE(ObjectDB::get_instance(held));
	// The state outlives the object and has to notice that without touching it.
	EXPECT_EQ(state->resume(), Variant());
	// What emits dies.
	object = graph.attach();
	{
		Object emitter;
		emitter.add_user_signal(MethodInfo("done"));
		state = suspend(object, held);
		state->connect_to_signal(&emitter, "done", Array());
		// From here the emitter's connection keeps the state, and so the argument, alive until the
		// emitter is destroyed at the end of the block.
		state.unref();
		EXPECT_TRUE(ObjectDB::get_instance(held));
	}
	EXPECT_FALSE(ObjectDB::get_instance(held));
}

TEST_F(VisualScript, AGraphMayTakeItsOwnScriptAway) {
	const Silence silence;
	for (const bool is_freed : { false, true }) {
		Graph graph;
		Ref<Reference> object;
		// `object` is captured by reference because it is attached after the graph is complete.
		// Dropping it here frees the object in the middle of its own call, while set_script()
		// takes the instance away and leaves the object standing.
		const int breaker = graph.flow(0, 1, [&](Step &s) {
			if (is_freed) {
				object.unref();
			} else {
				s.instance->get_owner()->set_script(RefPtr());
			}
			EXPECT_EQ(s.instance->get_owner() == nullptr, is_freed);
			return 0;
		});
		const int fails = graph.flow(0, 1, [](Step &s) { return fail_step(s.error, s.error_text, "No."); });
		// The flow goes on behind the breaker: `a` still runs, and the failure after it shows how
		// an error is passed on in both cases.
		graph.chain({ 0, breaker, graph.flow(0, 1, note('a')), fails });
		object = graph.attach();
		// Fetched beforehand, because `object` is empty after the call in the second round. The
		// instance may be gone by then and isn't used again.
		ScriptInstance *instance = object->get_script_instance();
		Variant::CallError error;
		instance->call("f", nullptr, 0, error);
		EXPECT_EQ(take_log(), "a");
		EXPECT_EQ(error.error == Variant::CallError::CALL_OK, is_freed) << "Whoever gets an error looks at the object.";
		// Nothing is left that would keep the graph from being changed.
		graph.script->remove_function("f");
		// A script refuses to lose a function while it has instances, so this shows that the
		// instance has signed off.
		EXPECT_FALSE(graph.script->has_function("f"));
	}
}

TEST_F(VisualScript, AnInstanceGoesWithItsLastCallOnAnyThread) {
	Graph graph;
	graph.chain({ 0, graph.flow(0, 1, [](Step &) { return 0; }) });
	// Counted before the object is attached, so that the same number at the end means that the
	// instance has given its reference back.
	const int holders = graph.script->get_reference_count();
	Ref<Reference> object = graph.attach();
	std::vector<std::thread> threads;
	for (int i = 0; i < 4; ++i) {
		// The bare pointer stays good because `object` is released after the threads have been
		// joined.
		threads.emplace_back([instance = object->get_script_instance()] {
			for (int j = 0; j < 20000; ++j) {
				Variant::CallError error;
				instance->call("f", nullptr, 0, error);
			}
		});
	}
	for (std::thread &thread : threads) {
		thread.join();
	}
	object.unref();
	EXPECT_EQ(graph.script->get_reference_count(), holders);
}

TEST_F(VisualScript, EndlessRecursionEndsWithAnError) {
	const Silence silence;
	Graph graph;
	int depth = 0;
	graph.chain({ 0, graph.flow(0, 1, [&](Step &s) {
					 ++depth;
					 // The inner call writes its error into this step's own, so the failure climbs
					 // up through all levels, yet it may be reported once.
					 s.instance->get_owner()->call("f", nullptr, 0, s.error);
					 return 0;
				 }) });
	Reports reports;
	graph.attach()->call("f");
	EXPECT_TRUE(reports.has("f: Stack Overflow (Stack Size: "));
	EXPECT_FALSE(reports.has("\n")) << "Each level has reported it.";
	EXPECT_GT(depth, 100);
}

TEST_F(VisualScript, TasksGoOnAfterACallAndInEachFrame) {
	Graph graph;
	const auto task = [&](VisualScriptNodeInstance::TaskKind p_kind, char p_letter, int p_result) {
		Ref<StepNode> node = graph.make(0, 0, 1, note(p_letter, p_result));
		node->task_kind = p_kind;
		// Writes "!" when the task is begun from the flow.
		node->on_restart = [this] { log += "!"; };
		return graph.add(node);
	};
	const int animation = task(VisualScriptNodeInstance::TASK_KIND_ANIMATION, 'a', END);
	const int timer = task(VisualScriptNodeInstance::TASK_KIND_TIMER, 't', 0);
	const int last = graph.flow(0, 1, note('x'));
	// The sweep must not go round for ever.
	graph.chain({ 0, animation, timer, last, animation });
	const int other = graph.add_function("g");
	graph.chain({ other, graph.flow(0, 1, note('g')) });
	const Ref<Reference> object = graph.attach();
	object->call("f");
	// The call gives "!a" and ends there. The sweep after it continues the animation, "a4", then
	// the timer, "t5", whose output leads to "x" and round to the animation, which is begun anew
	// and ends the path.
	EXPECT_EQ(take_log(), "!aa4t5x!a");
	object->call("g");
	// Tasks begun by "f" go on after a call of "g" as well.
	EXPECT_EQ(take_log(), "ga4t5x!a");
	ScriptInstance *instance = object->get_script_instance();
	EXPECT_TRUE(instance->needs_frame_sweep());
	instance->run_frame_sweep();
	// In the frame's sweep the path comes to the animation again, but without a restart.
	EXPECT_EQ(take_log(), "a4t5xa");
	// A graph without tasks needs no sweep, even if it can yield.
	EXPECT_FALSE(make_yielding_graph().attach()->get_script_instance()->needs_frame_sweep());

	// Behind the timer, and the timer itself.
	for (const bool is_own_failure : { false, true }) {
		const auto fail = [](Step &s) { return fail_step(s.error, s.error_text, "No."); };
		Graph failing;
		const Ref<StepNode> node = is_own_failure ? failing.make(0, 0, 1, fail) : failing.make(0, 0, 1, note('t'));
		node->task_kind = VisualScriptNodeInstance::TASK_KIND_TIMER;
		failing.chain({ 0, failing.add(node), failing.flow(0, 1, fail) });
		const Silence silence;
		Reports reports;
		failing.attach()->get_script_instance()->run_frame_sweep();
		// A failure behind the timer is reported under the function's name, one in the timer's own
		// step is not.
		EXPECT_EQ(reports.take(), is_own_failure ? "" : "f: No.");
	}
}

// The graph.

TEST_F(VisualScript, TheGraphStandsStillWhileItRuns) {
	const Silence silence;
	Graph graph;
	Reports reports;
	graph.script->add_function("2x");
	EXPECT_EQ(reports.take(), "QNRVisualScript::add_function: Condition \"!String(p_name).is_valid_identifier()\" is true.");
	// Id 0 is taken by the entry that the graph was made with.
	graph.script->add_node("f", 0, Ref<QNRVisualScriptNode>(memnew(StepNode)));
	EXPECT_TRUE(reports.has("Condition \"E->get().nodes.has(p_id)\" is true."));
	graph.script->add_node("f", 1, Ref<QNRVisualScriptNode>(memnew(QNRVisualScriptFunction)));
	EXPECT_TRUE(reports.has("A function node has already been set here."));
	reports.take();
	{
		// As long as this object lives, connecting, removing and loading are refused. After the
		// block the same removal succeeds.
		const Ref<Reference> object = graph.attach();
		graph.script->sequence_connect("f", 0, 0, 1);
		graph.script->remove_node("f", 0);
		graph.script->set("data", Dictionary());
		EXPECT_TRUE(reports.has("Condition \"instances.size()\" is true."));
		EXPECT_TRUE(graph.script->has_node("f", 0));
	}
	graph.script->remove_node("f", 0);
	EXPECT_EQ(graph.script->get_function_node_id("f"), -1);
	EXPECT_TRUE(graph.entry->get_visual_script().is_null());
	reports.take();
	// Without its entry the function can't be run, but attaching merely reports it and goes on.
	Ref<Reference> object = graph.attach();
	EXPECT_TRUE(reports.has("Condition \"function.node < 0\" is true. Continuing.: No start node in function: f"));

	// What is wired wrongly is named.
	Graph loose("g");
	// Connections are taken in as they are and checked when an object is attached, which is why
	// the reports are emptied just before that.
	loose.then({ 0, 3 }, loose.data(0, note_data('a'))).feed({ 1, 0 }, { 7, 0 });
	reports.take();
	object = loose.attach();
	EXPECT_TRUE(reports.has("In function 'g' nodes 0 and 1 are connected, but node 0 has no sequence output 3."));
	EXPECT_TRUE(reports.has("In function 'g' nodes 1 and 7 are connected, but there is no node 7."));
}

TEST_F(VisualScript, ConnectionsFollowThePorts) {
	Graph graph;
	// The last sequence output and the last input are both wired, as these are the ports that
	// move. In the form of list() the start is "02 1 2".
	Ref<StepNode> node = graph.make(3, 1, 3, note('s'));
	const int id = graph.add(node), target = graph.flow(1, 1, note('t'));
	graph.then({ id, 0 }, target).then({ id, 2 }, target).then({ 0, 0 }, id).feed({ 0, 0 }, { id, 1 }).feed({ 0, 0 }, { id, 2 });
	const auto list = [&] {
		std::string text;
		for (const auto &sc : graph.script->get_functions()["f"].sequence_connections) {
			text += sc.get_from_node() == id ? std::to_string(sc.get_from_output()) : "";
		}
		for (const auto &dc : graph.script->get_functions()["f"].data_connections) {
			text += " " + std::to_string(dc.get_to_port());
		}
		return text;
	};
	const auto resize = [&](int p_count) {
		// Must come before the count is changed, since it takes the old last port from `inputs`:
		// from 3 to 5 ports it says 2 to 4.
		node->moved_port = { node->inputs - 1, p_count - 1 };
		node->inputs = node->sequence_outputs = p_count;
		node->ports_changed_notify();
		node->moved_port = {};
	};
	// The last port moves with the count, what it runs over is gone.
	resize(5);
	EXPECT_EQ(list(), "04 1 4");
	// The last port moves from 4 to 1. Input 1 was wired already, so one of the two connections is
	// gone; output 1 was free.
	resize(2);
	EXPECT_EQ(list(), "01 1");
	// Without its sequence input the connection from the entry goes, and with one input left port
	// 1 goes as well. The outputs stay wired.
	node->is_sequenced = false;
	node->inputs = 1;
	node->ports_changed_notify();
	EXPECT_EQ(list(), "01");
	EXPECT_FALSE(graph.script->has_sequence_connection("f", 0, 0, id));
	// Fields that are too large are cut.
	graph.then({ id, 65536 + 7 }, target).feed({ id, 256 }, { target, 0 });
	// An output keeps 16 bits, so 65543 becomes 7; a data port keeps 8, so 256 becomes 0.
	EXPECT_TRUE(graph.script->has_sequence_connection("f", id, 7, target));
	EXPECT_TRUE(graph.script->has_data_connection("f", id, 0, target, 0));
}

TEST_F(VisualScript, DefaultValuesFollowThePorts) {
	Ref<StepNode> node;
	node.instance();
	node->inputs = 3;
	node->conform_input_defaults();
	node->set_default_input_value(0, 5);
	node->set_default_input_value(1, Array());
	node->input_type = Variant::REAL;
	node->conform_input_defaults();
	EXPECT_EQ(node->get_default_input_value(0).get_type(), Variant::REAL);
	// 5 can become a float, an array can't and gives way to the type's zero.
	EXPECT_EQ(node->get_default_input_value(1), Variant(0.0));
	node->inputs = 1;
	node->conform_input_defaults();
	// The input that is gone still answers with its value, but it isn't saved any more.
	EXPECT_EQ(node->get_default_input_value(1), Variant(0.0));
	EXPECT_EQ(Array(node->get("_default_input_values")).size(), 1);
	node->input_type = Variant::STRING;
	node->inputs = 2;
	node->conform_input_defaults();
	// Back again with another type, the input has that type's empty value.
	EXPECT_EQ(node->get_default_input_value(1), Variant(""));
}

TEST_F(VisualScript, KeepsItsFormInFiles) {
	Graph graph("f", 1);
	graph.chain({ 0, graph.flow(1, 1, note('a')) }).feed({ 0, 0 }, { 1, 0 });
	graph.script->add_variable("speed", 2.5, true);
	graph.script->add_custom_signal("hit");
	graph.script->custom_signal_add_argument("hit", Variant::INT, "amount");
	graph.script->custom_signal_add_argument("hit", Variant::STRING, "by", 7);
	for (const char *name : { "q", "a", "m", "z", "c" }) {
		// Added out of order on purpose; the data must list them sorted.
		graph.script->add_function(name);
	}
	const Dictionary data = graph.script->get("data");
	std::string names;
	const Array functions = data.get_valid("functions");
	for (int i = 0; i < functions.size(); ++i) {
		names += String(Dictionary(functions[i]).get_valid("name")).utf8().get_data();
	}
	EXPECT_EQ(names, "acfmqz") << "The same script gives another file in another run.";
	graph.script->remove_function("f");
	Ref<QNRVisualScript> copy;
	copy.instance();
	copy->set("data", data);
	EXPECT_EQ(String(copy->get("data")), String(Variant(data)));
	EXPECT_EQ(copy->custom_signal_get_argument_name("hit", 0), "by");
	// Loading replaces what is there. If it added to it, the text would differ the second time.
	copy->set("data", data);
	EXPECT_EQ(String(copy->get("data")), String(Variant(data)));

	// Older files have their functions one above the other.
	const auto function = [](const char *p_name, int p_first_id, std::initializer_list<Vector2> p_positions) {
		// Nodes lie in a flat list, three entries each: id, position, node.
		Array nodes;
		for (const Vector2 &position : p_positions) {
			nodes.push_back(p_first_id++);
			nodes.push_back(position);
			nodes.push_back(Ref<StepNode>(memnew(StepNode)));
		}
		Dictionary d;
		d["name"] = p_name;
		d["nodes"] = nodes;
		return d;
	};
	Dictionary old;
	old["functions"] = Array{ function("a", 0, { Vector2(), Vector2(100, 50) }), function("b", 2, { Vector2() }) };
	copy->set("data", old);
	// The numbers fit a shift by the middle of the function's nodes and a further (100, 150): in
	// "a" the middle is (50, 25), so (100, 50) becomes (-50, -125). In "b" the middle is (0, 0).
	EXPECT_EQ(copy->get_node_position("a", 1), Vector2(-50, -125));
	EXPECT_EQ(copy->get_node_position("b", 2), Vector2(-100, -150));
}

TEST_F(VisualScript, ChainsMoveBetweenFunctions) {
	Graph graph(QNRVisualScript::HOLDING_FUNCTION);
	const int a = graph.flow(0, 1, note('a')), b = graph.flow(1, 1, note('b')), data = graph.data(0, note_data('d'));
	const int stays = graph.flow(0, 1, note('e'));
	// `a` and `b` form a ring, so that following the chain has to end by itself. `stays` is tied
	// to `b` by data alone and must be left behind.
	graph.chain({ a, b, a }).chain({ stays, stays }).feed({ data, 0 }, { b, 0 }).feed({ stays, 0 }, { b, 0 });
	graph.script->hvk_add_visual_fun("g", a);
	EXPECT_TRUE(graph.script->has_node("g", a) && graph.script->has_node("g", b));
	EXPECT_TRUE(graph.script->has_node(graph.function, stays));
	EXPECT_TRUE(graph.script->has_sequence_connection("g", b, 0, a));

	// The helpers add to the function named here, so the entry and its connection go to "g".
	graph.function = "g";
	const int entry = graph.add(Ref<QNRVisualScriptNode>(memnew(QNRVisualScriptFunction)));
	graph.script->get_node("g", entry)->set_name("g");
	graph.chain({ entry, a });
	graph.script->hvk_remove_visual_fun("g");
	EXPECT_FALSE(graph.script->has_function("g"));
	// The chain comes back with its inner connections, while the entry and what hung on it are
	// dropped.
	EXPECT_TRUE(graph.script->has_sequence_connection(QNRVisualScript::HOLDING_FUNCTION, a, 0, b));
	EXPECT_FALSE(graph.script->has_node(QNRVisualScript::HOLDING_FUNCTION, entry));
	EXPECT_FALSE(graph.script->has_sequence_connection(QNRVisualScript::HOLDING_FUNCTION, entry, 0, a));
}

TEST_F(VisualScript, DescribesWhatItDeclares) {
	Graph graph("f", 1);
	// A function outside the sequence is described as const by get_method_info().
	graph.entry->set("sequenced/sequenced", false);
	for (const char *name : { "speed", "Alpha", "beta" }) {
		graph.script->add_variable(name, 3, String(name) == "speed");
	}
	List<PropertyInfo> properties, own;
	graph.script->get_script_property_list(&properties);
	EXPECT_EQ(properties.front()->get().name, "Alpha");
	EXPECT_EQ(properties.front()->get().usage, PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_SCRIPT_VARIABLE);
	const Ref<Reference> object = graph.attach();
	object->get_script_instance()->get_property_list(&own);
	// The script lists its variables sorted, whereas an object shows just the exported "speed".
	EXPECT_EQ(own.size(), 1);
	EXPECT_EQ(graph.script->get_method_info("f").flags, METHOD_FLAG_NORMAL | METHOD_FLAG_CONST);
	List<MethodInfo> methods;
	graph.script->get_script_method_list(&methods);
	EXPECT_EQ(methods.front()->get().flags, METHOD_FLAG_NORMAL);
	EXPECT_EQ(methods.front()->get().args.front()->get().name, "arg1");
	// Each object has its own value.
	object->set("speed", 9);
	EXPECT_EQ(graph.attach()->get("speed"), Variant(3));
	EXPECT_EQ(object->get("speed"), Variant(9));
	graph.script->set_variable_default_value("beta", Array{ 1 });
	// Arrays in a Variant are shared, not copied. A value handed out without a copy would let this
	// push_back() change the default for later objects.
	Array(graph.attach()->get("beta")).push_back(2);
	EXPECT_EQ(Array(graph.attach()->get("beta")).size(), 1);

	const Silence silence;
	graph.script->remove_variable("beta");
	graph.script->add_variable("late");
	// While `object` lives, "beta" can be taken away but "late" isn't added.
	EXPECT_FALSE(graph.script->has_variable("late") || graph.script->has_variable("beta"));
}

// The debugger.

namespace {

// Doesn't stop at a break but writes one line for it: the error, the node's id in place of a line
// number, the depth of the stack and the values.
class GraphDebugger : public ScriptDebugger {
public:
	std::string notes;
	// Called at each node.
	std::function<void()> on_poll;

	void debug(ScriptLanguage *p_language, bool, bool) override {
		List<String> names;
		List<Variant> values;
		notes += std::string(p_language->debug_get_error().utf8().get_data()) + " at " +
				std::to_string(p_language->debug_get_stack_level_line(0)) + " of " +
				std::to_string(p_language->debug_get_stack_level_count());
		// Both calls append to the same lists, so the variables of the script follow the node's
		// ports.
		p_language->debug_get_stack_level_locals(0, &names, &values);
		p_language->debug_get_stack_level_members(0, &names, &values);
		for (int i = 0; i < names.size(); ++i) {
			notes += " " + std::string((names[i] + "=" + String(values[i])).utf8().get_data());
		}
		notes += "\n";
	}
	void line_poll() override {
		if (on_poll) {
			on_poll();
		}
	}
	void send_message(const String &, const Array &) override {}
	void send_error(const String &, const String &, int, const String &, const String &, ErrorType,
			const Vector<ScriptLanguage::StackInfo> &) override {}
	bool is_profiling() const override { return false; }
	void add_profiling_frame_data(const StringName &, const Array &) override {}
	void profiling_start() override {}
	void profiling_end() override {}
	void profiling_set_frame_times(float, float, float, float) override {}
};

} // namespace

TEST_F(VisualScript, TheDebuggerSeesNodes) {
	// The language must be made anew once the limit is set and the debugger exists, to start with
	// both in place.
	memdelete(language);
	const char *const limit_setting = "debug/settings/visual_script/max_call_stack";
	ProjectSettings::get_singleton()->set_setting(limit_setting, 10);
	{
		GraphDebugger debugger;
		language = memnew(VisualScriptLanguage);
		Graph graph("f", 1);
		const int node = graph.flow(1, 1, [](Step &s) {
			s.out(0) = 8;
			return 0;
		});
		const int failing = graph.flow(0, 1, [](Step &s) { return fail_step(s.error, s.error_text, "No."); });
		graph.feed({ 0, 0 }, { node, 0 }).chain({ 0, node, failing });
		graph.script->add_variable("v", 1);
		// A node's id serves as the line. The break comes after the step has run, so out_0 is
		// already 8.
		debugger.insert_breakpoint(node, "");
		graph.attach()->call("f", 6);
		EXPECT_EQ(debugger.notes,
				"Breakpoint at 1 of 1 node_name= input/in_0=6 output/out_0=8 variables/v=1\n"
				"No. at 2 of 1 node_name= output/out_0=8 variables/v=1\n");

		// A graph that never ends is stopped from there.
		debugger.notes.clear();
		debugger.clear_breakpoints();
		Graph endless;
		int rounds = 0;
		bool is_stopped = false;
		// The pushed output is open, so the node comes back to itself for ever unless a poll
		// raises the flag.
		endless.chain({ 0, endless.flow(0, 1, [&](Step &) { return is_stopped ? END : 0 | PUSH; }) });
		debugger.on_poll = [&] { is_stopped = ++rounds == 1000; };
		endless.attach()->call("f");
		// The poll that counts 1000 raises the flag, the node then answers END, and the poll after
		// that step is number 1001.
		EXPECT_EQ(rounds, 1001);

		// Levels that are too deep are left out, and those above them stay whole.
		debugger.on_poll = nullptr;
		Graph deep("f", 1);
		deep.chain({ 0, deep.flow(1, 1, [&](Step &s) {
						if (int(s.in(0)) > 0) {
							s.instance->get_owner()->call("f", int(s.in(0)) - 1);
						}
						return 0;
					}) });
		deep.feed({ 0, 0 }, { 1, 0 });
		deep.attach()->call("f", 12);
		// Calls from 12 down to 0 make 13 levels. The limit is 10, so three are too deep and leave
		// one line each.
		EXPECT_EQ(std::count(debugger.notes.begin(), debugger.notes.end(), '\n'), 3);
		EXPECT_EQ(debugger.notes.find("Underflow"), std::string::npos);
		// Deleted while the debugger is still there, since that ends with the block.
		memdelete(language);
	}
	// The limit is put back before the language that TearDown will delete is made.
	ProjectSettings::get_singleton()->set_setting(limit_setting, 1024);
	language = memnew(VisualScriptLanguage);
}
