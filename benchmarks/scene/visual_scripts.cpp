/*
 * Times one function that exists both as a node graph and as text source, and then calls to an
 * empty function in both. Each script hangs on a plain Reference, so the two sides of a comparison
 * make the same call and differ only in the script behind it. The languages are registered and
 * initialised inside the headless scene before a script is made. They are torn down in reverse
 * order once measure() has returned and let go of its references.
 */
#include "benchmarks/benchmark.h"
#include "benchmarks/scene/headless_scene.h"
#include "core/object/class_db.h"
#include "modules/visual_script/register_types.h"
#include "modules/visual_script/visual_script.h"
#include "modules/zbscript/register_types.h"

namespace {

constexpr int ROUNDS = 100000;

// The same function as a graph and as text.
constexpr const char *TEXT = R"(func add(count):
	var sum = 0
	for i in count:
		sum = sum + i
	return sum
func nothing():
	pass
)";

Ref<Reference> make_object(const RefPtr &p_script) {
	Ref<Reference> object;
	object.instance();
	object->set_script(p_script);
	return object;
}

Ref<Reference> make_drawn() {
	Ref<QNRVisualScript> script;
	script.instance();
	StringName function;
	int count = 0;
	// Makes a node by class name, sets one property if given, and stores it in the function that
	// the captured name holds at that moment. Ids come from one counter that runs on across both
	// functions: the only node of "nothing" gets 0, the entry of "add" gets 1.
	const auto add = [&](const char *p_class, const char *p_setting = nullptr, const Variant &p_value = Variant()) {
		const Ref<QNRVisualScriptNode> node(Object::cast_to<QNRVisualScriptNode>(ClassDB::instance(p_class)));
		if (p_setting) {
			node->set(p_setting, p_value);
		}
		script->add_node(function, count, node);
		return count++;
	};

	function = "nothing";
	script->add_function(function);
	add("QNRVisualScriptFunction");

	function = "add";
	script->add_function(function);
	const int entry = add("QNRVisualScriptFunction", "argument_count", 1);
	const int start = add("QNRVisualScriptLocalVarSet", "var_name", "sum"), loop = add("QNRVisualScriptIterator");
	const int assign = add("QNRVisualScriptLocalVarSet", "var_name", "sum"), read = add("QNRVisualScriptLocalVar", "var_name", "sum");
	const int plus = add("QNRVisualScriptOperator", "operator", Variant::OP_ADD);
	const int end = add("QNRVisualScriptReturn", "return_enabled", true);
	// No data wire leads to this node, so its value comes from here: the "var sum = 0" of the
	// text.
	script->get_node(function, start)->set_default_input_value(0, 0);
	// From, output, to. The iterator has two ways on: output 0 enters the body, output 1 goes to
	// the return when the elements are used up. Nothing follows assign, which ends one round of
	// the body.
	const int sequence[][3] = { { entry, 0, start }, { start, 0, loop }, { loop, 0, assign }, { loop, 1, end } };
	for (const auto &[from, output, to] : sequence) {
		script->sequence_connect(function, from, output, to);
	}
	// From, port, to, port. The node read feeds both plus and end, so one reading of sum serves
	// the body and the result.
	const int data[][4] = { { entry, 0, loop, 0 }, { read, 0, plus, 0 }, { loop, 0, plus, 1 }, { plus, 0, assign, 0 },
		{ read, 0, end, 0 } };
	for (const auto &[from, port, to, to_port] : data) {
		script->data_connect(function, from, port, to, to_port);
	}
	return make_object(script);
}

void measure() {
	const Ref<Script> text(Object::cast_to<Script>(ClassDB::instance("QNRScript")));
	text->set_source_code(TEXT);
	text->reload();
	const Ref<Reference> written = make_object(text), drawn = make_drawn();
	// A differing result is only printed; the timing goes on all the same.
	if (written->call("add", ROUNDS) != drawn->call("add", ROUNDS)) {
		printf("  The graph adds up to something else.\n");
	}
	// The name is made once, outside the loop, so that no conversion from a plain string is timed
	// with each call.
	const auto repeat = [](const Ref<Reference> &p_object) {
		const StringName method = "nothing";
		for (int i = 0; i < ROUNDS; ++i) {
			p_object->call(method);
		}
	};
	// The four nodes of a round are loop, read, plus and assign; the others lie outside the loop.
	compare(
			"100,000 rounds of 4 nodes, to 3 instructions", 0, [&] { drawn->call("add", ROUNDS); }, [&] { written->call("add", ROUNDS); });
	compare(
			"100,000 calls, to those of text", 0, [&] { repeat(drawn); }, [&] { repeat(written); });
}

} // namespace

// Graphs against the text language.
BENCHMARK(visual_scripts) {
	in_headless_scene([](SceneTree *) {
		register_zbscript_types();
		register_visual_script_types();
		ScriptServer::init_languages();
		measure();
		ScriptServer::finish_languages();
		unregister_visual_script_types();
		unregister_zbscript_types();
	});
}
