/*
 * These tests pin down how the built-in visual script nodes behave: what they return, which ports
 * they show, which errors they raise and how flow moves between them. Most go through tables,
 * where make() builds a node from a list of settings, run() feeds it inputs and describe_ports()
 * lists its ports, so results are compared as plain text. Nodes that depend on each other are
 * wired into a function with Graph, and attach() then gives an object on which that function can
 * be called. Engine errors are caught by a Reports object and matched by their wording.
 */
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "modules/visual_script/nodes/built_in_functions.h"
#include "modules/visual_script/nodes/flow_control.h"
#include "modules/visual_script/nodes/function_call.h"
#include "modules/visual_script/nodes/properties.h"
#include "scene/3d/spatial.h"
#include "tests/modules/visual_script_nodes.h"

// Expected texts give the type and then the value of each output, joined by commas. A text that
// starts with "f: " is a runtime failure in the function f, and a node without outputs gives an
// empty text.
TEST_F(VisualScriptNodes, BuiltInFunctions) {
	// An empty array still has the right type, so bytes2var accepts it and fails only in the
	// decoder, whose length check (0 < 4) adds its own report before the failure of the node.
	const PoolByteArray no_bytes;
	const struct {
		const char *name;
		Array inputs;
		const char *expected;
	} CASES[] = {
		{ "abs", { -5 }, "int 5" },
		{ "sin", { true }, "f: Cannot convert argument 1 to float." },
		{ "max", { 1, "2" }, "f: Cannot convert argument 2 to float." },
		{ "clamp", { 15, 0, 10.0 }, "float 10" },
		{ "posmod", { -1, 3 }, "int 2" },
		{ "rand_seed", { 12 }, "Array [-1221551075, -5747927450922496082], Nil Null" },
		{ "weakref", { Variant(static_cast<Object *>(nullptr)) }, "Nil Null" },
		{ "ord", { "A" }, "int 65" },
		{ "ord", { "AB" }, "f: Cannot convert argument 1 to String." },
		{ "color_named", { "white", 0.5 }, "Color 1,1,1,0.5" },
		{ "var2bytes", { 1, 1 }, "f: Cannot convert argument 2 to bool." },
		{ "bytes2var", { no_bytes, false },
				"decode_variant: Condition \"len < 4\" is true. Returned: ERR_INVALID_DATA\nf: Not enough bytes for decoding bytes, or "
				"invalid format. Cannot convert argument 1 to PoolByteArray." },
		{ "convert", { "12", 2 }, "int 12" },
		{ "convert", { 1, 27 }, "f: Invalid type argument to convert(), use TYPE_* constants. Cannot convert argument 1 to int." },
		{ "print_string", { "x" }, "" },
	};
	for (const auto &c : CASES) {
		// The node stores its function as a number, so the name has to be looked up first.
		const int func = QNRVisualScriptBuiltinFunc::find_func_by_name(c.name);
		EXPECT_EQ(run(make("QNRVisualScriptBuiltinFunc", { { "function", func } }), c.inputs), c.expected) << c.name;
	}

	Variant text;
	Variant::CallError error;
	String error_text;
	// The call takes an array of pointers to its arguments; the address of this single pointer
	// serves as an array of one.
	const Variant two = "AB", *input = &two;
	// Called directly, "ord" puts its explanation into the result and leaves error_text empty.
	// Through the node, the same "AB" in the table above shows only the general conversion
	// failure.
	QNRVisualScriptBuiltinFunc::call_builtin_func(QNRVisualScriptBuiltinFunc::find_func_by_name("ord"), &input, text, error, error_text);
	EXPECT_EQ(text, Variant("Expected a string of length 1 (a character)."));
	EXPECT_TRUE(error_text.empty());

	// Each does something without any other arguments than its ports take.
	for (int i = 0; i < QNRVisualScriptBuiltinFunc::FUNC_MAX; ++i) {
		const Variant nothing;
		// Functions differ in how many inputs they read, so the array has to be as long as the
		// longest list of arguments. Five Nil values are passed each time, and nothing is
		// compared: the loop only requires that every call returns.
		const Variant *inputs[5] = { &nothing, &nothing, &nothing, &nothing, &nothing };
		QNRVisualScriptBuiltinFunc::call_builtin_func(i, inputs, text, error, error_text);
	}
	Reports reports;
	Ref<QNRVisualScriptNode> node = make("QNRVisualScriptBuiltinFunc", { { "function", 65 } });
	EXPECT_EQ(describe_ports(node), "a:int b:int -> :int");
	// The number 69 is refused with a report and the node keeps 65. The check below ties the
	// highest number used here, 68, to TEXT_PRINT_STRING, so a function inserted before it would
	// show up as a changed constant.
	node->set("function", 69);
	EXPECT_TRUE(reports.has("Index p_which = 69 is out of bounds")) << reports.take();
	EXPECT_EQ(node->get("function"), Variant(65));
	EXPECT_EQ(ClassDB::get_integer_constant("QNRVisualScriptBuiltinFunc", "TEXT_PRINT_STRING"), 68);
}

// Every row runs with a = 7 and b = Vector2(1, 2). For example "a * 2 + sqrt(4)" is 14 + 2.0,
// which makes a float 16. A repeated dictionary key takes the later value, and text after a
// complete expression is ignored, so "1 2" gives 1 and "a(1)" gives 7.
TEST_F(VisualScriptNodes, Expressions) {
	const struct {
		const char *text;
		const char *expected;
	} CASES[] = {
		{ "a * 2 + sqrt(4)", "float 16" },
		{ "not a == 7 or b.x > 0.5", "bool True" },
		{ "{1: 2, 1: a}[1]", "int 7" },
		{ "1 2", "int 1" },
		{ "a(1)", "int 7" },
		{ "~a", "int -8" },
		{ "self.is_class(\"Reference\")", "bool True" },
		{ "color_named(\"white\", 0)", "Color 1,1,1,0" },
		{ "", "f: Expected expression." },
		{ "'a'", "f: Unexpected character." },
		{ "$0", "f: Unexpected character." },
		{ ".5", "f: Expected expression." },
		{ "step_decimals(1)",
				"f: Invalid input identifier 'step_decimals'. For script variables, use self (locals are for inputs).step_decimals" },
		{ "sin(1, 2)", "f: Builtin func 'sin' expects 1 arguments." },
		{ "a / \"x\"", "f: Invalid operands to operator /: int and String." },
		{ "[1, 2][5]", "f: Invalid index of type int for base of type Array." },
		{ "self.nonexistent", "f: Invalid index 'nonexistent' for base of type Object." },
		{ "Vector2(1, 2, 3)", "f: Invalid arguments to construct 'Vector2'." },
		{ "ord(1)", "f: Builtin Call Failed.  Cannot convert argument 1 to String." },
		{ "self.nothing()", "f: On call to 'nothing': Invalid Call." },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptExpression", { { "input_count", 2 }, { "expression", c.text } });
		EXPECT_EQ(run(node, { 7, Vector2(1, 2) }), c.expected) << c.text;
	}
	// The output type is a check and not a conversion: 1.5 could become an int, so it passes and
	// stays a float, while a String cannot and fails.
	const Ref<QNRVisualScriptNode> typed =
			make("QNRVisualScriptExpression", { { "out_type", Variant::INT }, { "input_count", 1 }, { "expression", "a" } });
	EXPECT_EQ(describe_ports(typed), "a:int -> result:int");
	EXPECT_EQ(run(typed, { 1.5 }), "float 1.5");
	EXPECT_EQ(run(typed, { "x" }), "f: Can't convert expression result from String to int.");

	// Objects keep the text that they were made with.
	typed->set("expression", "10");
	Graph graph("f", 1);
	const int id = graph.add(typed);
	// Node 0 is the entry of the function, and give() adds a return node that is fed from the
	// given output.
	graph.chain({ 0, graph.give({ id, 0 }) });
	const Ref<Reference> first = graph.attach();
	// The unfinished text stands only for a moment. It must neither disturb the object that
	// already exists nor stop the next valid text from taking effect.
	typed->set("expression", "20 +");
	typed->set("expression", "20");
	EXPECT_EQ(first->call("f", 0), Variant(10));
	EXPECT_EQ(graph.attach()->call("f", 0), Variant(20));
}

// The calls leave some room for native code, but not for any expression.
TEST_F(VisualScriptNodes, ALongExpressionAtTheEndOfTheStackFails) {
	Graph graph;
	// This makes 2000 additions in one expression, far more than an ordinary node evaluates.
	const Ref<QNRVisualScriptNode> sum = make("QNRVisualScriptExpression", { { "expression", String("1+").repeat(2000) + "1" } });
	const int text = graph.add(sum), condition = graph.add(make("QNRVisualScriptCondition"));
	const int call = graph.add(make("QNRVisualScriptFunctionCall", { { "function", "f" } }));
	// The sum is 2001, which counts as true, so the condition goes on to a call of f itself. Each
	// level evaluates the long expression before it recurses, so the evaluation is sooner or later
	// started with little stack left and has to fail with an error instead of crashing.
	graph.feed({ text, 0 }, { condition, 0 }).chain({ 0, condition, call });
	Reports reports;
	graph.attach()->call("f");
	// Only the start of the message is compared, because the stack size that follows is not fixed.
	EXPECT_TRUE(reports.has("f: Stack Overflow (Stack Size: ")) << reports.take();
}

TEST_F(VisualScriptNodes, FlowControl) {
	// Builds a step that appends its letter and, if it has an input, the text of that input to the
	// log. The returned 0 is the output at which the flow goes on.
	const auto note = [this](char p_letter) {
		return [this, p_letter](Step &s) {
			log += p_letter;
			if (s.inputs) {
				log += plain(String(s.in(0)));
			}
			return 0;
		};
	};
	Graph graph("f", 1);
	const int loop = graph.add(make("QNRVisualScriptIterator"));
	const int each = graph.add(make("QNRVisualScriptSwitch", { { "case_count", 2 } }));
	const int one = graph.flow(1, 1, note('a')), two = graph.flow(1, 1, note('b')), after = graph.flow(1, 1, note('d'));
	const int steps = graph.add(make("QNRVisualScriptSequence", { { "steps", 3 } }));
	const int step = graph.flow(1, 1, note('s')), end = graph.flow(1, 1, note('e'));
	const int condition = graph.add(make("QNRVisualScriptCondition"));
	const int back = graph.add(make("QNRVisualScriptReturn"));
	const Ref<QNRVisualScriptNode> give = make("QNRVisualScriptReturn", { { "return_enabled", true } });
	const int result = graph.add(give);
	// A switch has its case values as the first inputs and the tested value as the last, so with
	// two cases the loop element goes to input 2.
	graph.feed({ 0, 0 }, { loop, 0 }).feed({ loop, 0 }, { each, 2 }).chain({ 0, loop, each });
	graph.script->get_node("f", each)->set_default_input_value(0, 1);
	graph.script->get_node("f", each)->set_default_input_value(1, 2);
	graph.feed({ loop, 0 }, { one, 0 }).feed({ loop, 0 }, { two, 0 }).feed({ loop, 0 }, { after, 0 });
	// Output 2 of the switch is taken after the branch of a matching case and also when no case
	// matches. Output 1 of the loop is taken once the elements have run out.
	graph.then({ each, 0 }, one).then({ each, 1 }, two).then({ each, 2 }, after).then({ loop, 1 }, steps);
	// The first step ends by itself, the second with a return from its branch, the third ends the function.
	graph.feed({ steps, 0 }, { step, 0 }).feed({ steps, 0 }, { condition, 0 }).feed({ steps, 0 }, { end, 0 });
	graph.then({ steps, 0 }, step).then({ steps, 1 }, condition).then({ steps, 2 }, end);
	// Output 0 of the condition is the branch for a true value, and output 2 is where the flow
	// goes on after that branch has ended.
	graph.then({ condition, 0 }, back).then({ condition, 2 }, step).chain({ end, result });
	give->set_default_input_value(0, "done");
	EXPECT_EQ(graph.attach()->call("f", Array{ 1, 2, 1.0 }), Variant("done"));
	// Element 1 takes the first case and then the last output (a1 d1), and 2 does the same with
	// the second case (b2 d2). The float 1.0 matches no case, since the int 1 differs in type, so
	// it logs only d1. The sequence then logs s0. Its step 1 is true, so the bare return ends just
	// that branch and the condition goes on to s1. Step 2 logs e2 and returns "done".
	EXPECT_EQ(take_log(), "a1d1b2d2d1s0s1e2");

	// The last output and input stay the last, whatever the number of cases.
	const Ref<QNRVisualScriptNode> node = graph.script->get_node("f", each);
	// Going from two to four cases moves the last input and the last output from index 2 to 4.
	// Their connections have to move along, while those of the existing cases keep their index.
	node->set("case_count", 4);
	node->set("case/0", Variant::INT);
	EXPECT_TRUE(graph.script->has_sequence_connection("f", each, 4, after));
	EXPECT_TRUE(graph.script->has_sequence_connection("f", each, 0, one));
	EXPECT_TRUE(graph.script->has_data_connection("f", loop, 0, each, 4));
	EXPECT_EQ(describe_ports(node), " =:int  =:Nil  =:Nil  =:Nil input:Nil =>");

	Graph repeated("f", 1);
	const int wait = repeated.add(make("QNRVisualScriptWhile"));
	int rounds = 3;
	// The condition is a data node and has to be evaluated anew in each round. If its first value
	// were kept, the loop would never end.
	const int left = repeated.data(0, [&](Step &s) { s.out(0) = rounds > 0; });
	// The comma expression counts down and then returns 0, the output to go on at. Three rounds
	// take the counter from 3 to 0.
	const int body = repeated.flow(0, 1, [&](Step &) { return --rounds, 0; });
	repeated.feed({ left, 0 }, { wait, 0 }).chain({ 0, wait, body });
	repeated.attach()->call("f", 0);
	EXPECT_EQ(rounds, 0);

	// A float works as a number of rounds, but the element that comes out is an int: 1.0 gives one
	// round with 0.
	EXPECT_EQ(run(make("QNRVisualScriptIterator"), { 1.0 }), "int 0");
	EXPECT_EQ(run(make("QNRVisualScriptIterator"), { Plane() }), "f: Input type not iterable: Plane");
	Reports reports;
	const Ref<QNRVisualScriptNode> sequence = make("QNRVisualScriptSequence");
	// Counts outside the allowed range are refused with a report, both below the minimum here and
	// far above the maximum for the switch.
	sequence->set("steps", 0);
	EXPECT_EQ(reports.take(), "QNRVisualScriptSequence::set_steps: Condition \"p_steps < 1\" is true.");
	make("QNRVisualScriptSwitch")->set("case_count", 2000000000);
	EXPECT_TRUE(reports.has("A switch has at most 255 cases."));
}

TEST_F(VisualScriptNodes, TypeCasts) {
	Ref<Resource> resource;
	resource.instance();
	// An object of the wanted type leaves as a value at the first output. One of another type
	// takes the other output without a value, hence the empty text, whereas null is a failure.
	const Ref<QNRVisualScriptNode> to_resource = make("QNRVisualScriptTypeCast", { { "base_type", "Resource" } });
	// The rest of the text depends on the particular object, so only the type is compared.
	EXPECT_EQ(run(to_resource, { resource }).substr(0, 7), "Object ");
	EXPECT_EQ(run(to_resource, { Variant() }), "f: Instance is null");
	EXPECT_EQ(plain(to_resource->get_text()), "Is Resource?");
	EXPECT_EQ(run(make("QNRVisualScriptTypeCast", { { "base_type", "Node" } }), { resource }), "") << "goes on at the other output";

	Ref<QNRVisualScript> script;
	script.instance();
	// Setting the path registers the script in the engine's resource cache, so it can be found
	// under that path with no file on disk. The cache does not own it, so the reference must live
	// as long as the checks below.
	script->set_path("res://dir/door.qvs");
	const Ref<QNRVisualScriptNode> to_script = make("QNRVisualScriptTypeCast", { { "base_script", "res://dir/door.qvs" } });
	EXPECT_EQ(run(to_script, { resource }), "");
	// The same resource fails the check before it has the script and passes it afterwards, so the
	// order of these lines matters.
	resource->set_script(script);
	EXPECT_EQ(run(to_script, { resource }).substr(0, 7), "Object ");
	EXPECT_EQ(plain(to_script->get_text()), "Is door.qvs?");
	Ref<Resource> other;
	other.instance();
	// The path leads to a resource that exists but is no script, which is an error and not merely
	// a failed match.
	other->set_path("res://dir/other.res");
	EXPECT_EQ(run(make("QNRVisualScriptTypeCast", { { "base_script", "res://dir/other.res" } }), { resource }),
			"f: Script path is not a script: res://dir/other.res");
}

TEST_F(VisualScriptNodes, Calls) {
	constexpr int NODE_PATH = QNRVisualScriptFunctionCall::CALL_MODE_NODE_PATH;
	constexpr int INSTANCE = QNRVisualScriptFunctionCall::CALL_MODE_INSTANCE;
	constexpr int BASIC_TYPE = QNRVisualScriptFunctionCall::CALL_MODE_BASIC_TYPE;
	constexpr int SINGLETON = QNRVisualScriptFunctionCall::CALL_MODE_SINGLETON;
	// The parent owns the child, so deleting the parent at the end frees both.
	Node *parent = memnew(Node), *child = memnew(Node);
	parent->add_child(child);
	child->set_name("child");
	Ref<Resource> resource;
	resource.instance();
	resource->set_name("stone");
	// The ports of a singleton call are built from the class of the singleton, so the class has to
	// be registered and the object has to be known to the engine before the table runs.
	ClassDB::register_class<ProjectSettings>();
	Engine::get_singleton()->add_singleton(Engine::Singleton("Settings", ProjectSettings::get_singleton()));
	// Some rows hold settings that do not fit. A missing function fails unless "validate" is off,
	// and then gives Nil. The basic type 99 shows a Nil port, but the call still goes by the value
	// passed in, an int. An rpc_call_mode of 3 adds a peer_id input after the instance.
	const struct {
		Settings settings;
		Array inputs;
		// The object that the function runs on; null where the row needs no particular one.
		Object *object;
		const char *ports;
		// Null where the text can't be given in full, mostly because it describes an object.
		const char *expected;
	} CASES[] = {
		{ { { "function", "get_child_count" } }, {}, parent, "=> :Nil", "int 1" },
		{ { { "function", "nothing" } }, {}, parent, "=> :Nil", "f: On call to 'nothing': Invalid Call." },
		{ { { "function", "nothing" }, { "validate", false } }, {}, parent, "=> :Nil", "Nil Null" },
		{ { { "call_mode", NODE_PATH }, { "node_path", NodePath("child") }, { "base_type", "Node" }, { "function", "get_name" } }, {},
				parent, "=> :Nil", "String child" },
		{ { { "call_mode", NODE_PATH }, { "function", "get_name" } }, {}, nullptr, "=> :Nil", "f: Base object is not a Node!" },
		{ { { "call_mode", INSTANCE }, { "base_type", "Resource" }, { "function", "set_name" } }, { resource, "stone" }, nullptr,
				"instance:Object name:String => pass:Object", nullptr },
		{ { { "call_mode", INSTANCE }, { "base_type", "Node" }, { "function", "find_node" } }, { Variant(parent), "c*" }, nullptr,
				"instance:Object mask:String => pass:Object return:Object", nullptr },
		{ { { "call_mode", BASIC_TYPE }, { "basic_type", Variant::VECTOR2 }, { "function", "length" } }, { Vector2(3, 4) }, nullptr,
				"vector2:Vector2 -> :float", "float 5" },
		{ { { "call_mode", BASIC_TYPE }, { "basic_type", Variant::STRING }, { "function", "substr" } }, { "abc", 1, 1 }, nullptr,
				"string:String from:int len:int -> :String", "String b" },
		{ { { "call_mode", BASIC_TYPE }, { "basic_type", 99 }, { "function", "length" } }, { 1 }, nullptr, "nil:Nil =>",
				"f: On call to 'length' in base 'int': Invalid Call." },
		{ { { "call_mode", SINGLETON }, { "singleton", "Settings" }, { "function", "has_setting" } }, { "x" }, nullptr,
				"name:String -> :bool", "bool False" },
		{ { { "call_mode", SINGLETON }, { "function", "x" } }, {}, nullptr, "=> :Nil", nullptr },
		{ { { "call_mode", 77 }, { "function", "free" } }, {}, nullptr, "=> :Nil", "Nil Null" },
		{ { { "call_mode", INSTANCE }, { "rpc_call_mode", 3 }, { "function", "set_name" }, { "base_type", "Resource" } },
				{ resource, 1, "x" }, nullptr, "instance:Object peer_id:int name:String => pass:Object", nullptr },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptFunctionCall", c.settings);
		EXPECT_EQ(describe_ports(node), c.ports);
		const std::string outputs = run(node, c.inputs, c.object);
		// Rows without an expected text must give an object first. The exception is the call with
		// an empty singleton name, which is recognized by its error.
		if (c.expected) {
			EXPECT_EQ(outputs, c.expected) << plain(node->get_caption());
		} else if (outputs.find("f: Invalid singleton name: ''") == std::string::npos) {
			EXPECT_EQ(outputs.substr(0, 7), "Object ") << outputs;
		}
	}
	// The remote call in the last row was given the name "x". That the name is still "stone" shows
	// that it did not run on the local object.
	EXPECT_EQ(plain(resource->get_name()), "stone");
	{
		const Ref<QNRVisualScriptNode> lost =
				make("QNRVisualScriptFunctionCall", { { "call_mode", NODE_PATH }, { "node_path", NodePath("x") } });
		// Other text may come before or after this message, so it is only searched for.
		EXPECT_NE(run(lost, {}, parent).find("f: Path does not lead Node!"), std::string::npos);
		EXPECT_EQ(plain(lost->get_caption()), " [x].()");
	}

	// What the class tells wins over the number that was stored; it hides the last inputs.
	const Ref<QNRVisualScriptNode> node =
			make("QNRVisualScriptFunctionCall", { { "call_mode", INSTANCE }, { "base_type", "Node" }, { "function", "add_child" } });
	// One of the two arguments of add_child has a default value, so the node starts with 1.
	EXPECT_EQ(node->get("use_default_args"), Variant(1));
	node->set("use_default_args", 100);
	// With the instance there are three inputs in all. A count of 100 hides both arguments but
	// never the instance, and -100 hides nothing, so the number of ports stays between 1 and 3.
	EXPECT_EQ(node->get_input_value_port_count(), 1);
	node->set("use_default_args", -100);
	EXPECT_EQ(node->get_input_value_port_count(), 3);
	memdelete(parent);
}

// A method that only the script has keeps its inputs in the file.
TEST_F(VisualScriptNodes, CallsOfTheScriptsOwnFunctions) {
	Graph graph("twice", 1);
	const int sum = graph.add(make("QNRVisualScriptExpression", { { "input_count", 1 }, { "expression", "a * 2" } }));
	graph.feed({ 0, 0 }, { sum, 0 }).chain({ 0, graph.give({ sum, 0 }) });
	graph.add_function("f");
	const Ref<QNRVisualScriptNode> call = make("QNRVisualScriptFunctionCall");
	const int id = graph.add(call);
	// The function is set only after the node has joined the script, because "twice" exists
	// nowhere else and its argument is found there.
	call->set("function", "twice");
	EXPECT_EQ(describe_ports(call), "arg1:Nil => :Nil");
	call->set_default_input_value(0, 21);
	// Node ids run on from one function to the next. The entry of f was added just before the
	// call, so it is id - 1.
	graph.chain({ id - 1, id, graph.give({ id, 0 }) });
	EXPECT_EQ(graph.attach()->call("f"), Variant(42));

	// The copy belongs to no script and so can't look up "twice". Its ports can only come from
	// what the properties have stored.
	const Ref<Resource> copy = call->duplicate();
	EXPECT_EQ(describe_ports(Ref<QNRVisualScriptNode>(copy)), "arg1:Nil => :Nil");
}

// The table works on a Vector2 passed as the first input, which leaves the node as a changed copy:
// subtracting 5 from y turns (4, 7) into (4, 2). The later checks change properties of a real
// object instead.
TEST_F(VisualScriptNodes, Properties) {
	constexpr int NODE_PATH = QNRVisualScriptPropertySet::CALL_MODE_NODE_PATH;
	constexpr int BASIC_TYPE = QNRVisualScriptPropertySet::CALL_MODE_BASIC_TYPE;
	using Set = QNRVisualScriptPropertySet;
	const struct {
		Set::AssignOp op;
		const char *property;
		const char *index;
		Variant value;
		const char *expected;
	} CASES[] = {
		{ Set::ASSIGN_OP_NONE, "x", "", 5, "Vector2 (5, 7)" },
		{ Set::ASSIGN_OP_SUB, "y", "", 5, "Vector2 (4, 2)" },
		{ Set::ASSIGN_OP_NONE, "length", "", 5, "f: Invalid set value '5' (int) on property 'length' of type Vector2" },
		// The value stays as it was.
		{ Set::ASSIGN_OP_ADD, "x", "", "a",
				"VisualScriptNodeInstancePropertySet::apply_property_set: Invalid operands 'float' and 'String' in operator '+' on "
				"property "
				"'x' in ''." },
		{ Set::ASSIGN_OP_NONE, "x", "", "a", "f: Invalid set value 'a' (String) on property 'x' of type Vector2" },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptPropertySet",
				{ { "set_mode", BASIC_TYPE }, { "basic_type", Variant::VECTOR2 }, { "property", c.property }, { "assign_op", c.op } });
		EXPECT_EQ(run(node, { Vector2(4, 7), c.value }), c.expected);
	}

	Spatial *object = memnew(Spatial);
	Node *child = memnew(Node);
	object->add_child(child);
	child->set_name("child");
	// Sets a property on the object itself, so the value is the only input. Changes last from one
	// call to the next, and the checks below build on that order.
	const auto set_own = [&](const Settings &p_settings, const Variant &p_value) {
		return run(make("QNRVisualScriptPropertySet", p_settings), { p_value }, object);
	};
	const auto get_own = [&](const Settings &p_settings) { return run(make("QNRVisualScriptPropertyGet", p_settings), {}, object); };
	set_own({ { "property", "translation" } }, Vector3(1, 2, 3));
	// With an index only that component is changed: y goes from 2 to 2 * 4 = 8, while x and z
	// stay.
	set_own({ { "property", "translation" }, { "index", "y" }, { "assign_op", Set::ASSIGN_OP_MUL } }, 4);
	EXPECT_EQ(get_own({ { "property", "translation" } }), "Vector3 (1, 8, 3)");
	EXPECT_EQ(get_own({ { "property", "translation" }, { "index", "y" } }), "float 8");
	EXPECT_EQ(set_own({ { "property", "translation" }, { "assign_op", Set::ASSIGN_OP_ADD } }, "x"),
			"VisualScriptNodeInstancePropertySet::apply_property_set: Invalid operands 'Vector3' and 'String' in operator '+' on property "
			"'translation' in ''.");
	// The failed addition above must leave the property untouched.
	EXPECT_EQ(get_own({ { "property", "translation" } }), "Vector3 (1, 8, 3)");
	EXPECT_EQ(get_own({ { "property", "colour" } }), "f: Invalid index property name.");
	// Getter and setter nodes share the names of these settings, so one list serves both.
	const Settings of_child = { { "set_mode", NODE_PATH }, { "node_path", NodePath("child") }, { "property", "colour" } };
	EXPECT_EQ(get_own(of_child), "f: Invalid index property name 'colour' in node child.");
	EXPECT_EQ(set_own(of_child, 1), "f: Invalid set value '1' on property 'colour' of type Node");
	// A removed property name is answered with a report of its own instead of the usual invalid
	// index failure.
	EXPECT_EQ(get_own({ { "property", "function_switch" } }),
			"hvk_is_legacy_properties: This property('function_switch')has been removed since V6.7 .");

	// Frees the child as well.
	memdelete(object);
}

TEST_F(VisualScriptNodes, PropertyPorts) {
	const Ref<QNRVisualScriptNode> set = make("QNRVisualScriptPropertySet"), get = make("QNRVisualScriptPropertyGet");
	EXPECT_EQ(describe_ports(set), ":Nil =>");
	EXPECT_EQ(describe_ports(get), "-> value:Nil");
	// The index comes last because a change of the property clears it, as the check after
	// "rotation" shows for the setter.
	for (const Ref<QNRVisualScriptNode> &node : { set, get }) {
		node->set("set_mode", 2);
		node->set("base_type", "Spatial");
		node->set("property", "translation");
		node->set("index", "x");
	}
	// The setter types its input by the indexed component, a float, while the getter shows the
	// type of the whole property and joins both names without a dot.
	EXPECT_EQ(describe_ports(set), "instance:Nil translation.x:float => pass:Object");
	EXPECT_EQ(describe_ports(get), "instance:Object -> translationx:Vector3");
	EXPECT_EQ(plain(set->get_caption()), "Set translation.x");
	set->set("property", "rotation");
	EXPECT_EQ(set->get("index"), Variant(""));
	// Numbers beyond the known modes and types must be harmless to everything that turns them into
	// names. The text then lacks a type, and the property list is built just to run through that
	// code.
	for (const Ref<QNRVisualScriptNode> &node : { set, get }) {
		node->set("set_mode", 9);
		node->set("basic_type", 99);
		node->set("type_cache", 99);
		EXPECT_EQ(plain(node->get_text()), "On ");
		List<PropertyInfo> properties;
		node->get_property_list(&properties);
	}

	// A node whose material is meant follows the path.
	const Ref<QNRVisualScriptNode> of_material = make("QNRVisualScriptPropertySet",
			{ { "hvk_from_node", NodePath("a") }, { "hvk_from_node_property_type", 1 }, { "set_mode", 1 },
					{ "node_path", NodePath("b") } });
	EXPECT_EQ(of_material->get("hvk_from_node"), Variant(NodePath("b")));
	EXPECT_EQ(of_material->get("base_type"), Variant("SpatialMaterial"));
}

TEST_F(VisualScriptNodes, Signals) {
	Graph graph;
	graph.script->add_custom_signal("hit");
	graph.script->custom_signal_add_argument("hit", Variant::STRING, "by");
	const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptEmitSignal", { { "signal", "hit" } });
	const int id = graph.add(node);
	EXPECT_EQ(describe_ports(node), "by:String =>");
	// The argument is added after the node was set up, so the ports have to be read from the
	// script's signal each time and not kept from before.
	graph.script->custom_signal_add_argument("hit", Variant::INT, "damage");
	EXPECT_EQ(describe_ports(node), "by:String damage:int =>");
	node->set_default_input_value(0, "wolf");
	node->set_default_input_value(1, 3);
	graph.chain({ 0, id });
	const Ref<Reference> object = graph.attach();
	Ref<Resource> listener;
	listener.instance();
	// The two arguments of the signal become the name and the value for set_meta, so a correct
	// emission leaves the meta entry "wolf" with the value 3.
	object->connect("hit", listener.ptr(), "set_meta");
	object->call("f");
	EXPECT_EQ(listener->get_meta("wolf"), Variant(3));
}

// The kind is a path of names that need not match the node's caption, as "random" and rand_range
// show. A path may also carry settings, such as the type and function in
// "functions/by_type/Vector3/cross".
TEST_F(VisualScriptNodes, KindsByName) {
	const struct {
		const char *kind;
		const char *caption;
		const char *ports;
	} CASES[] = {
		{ "functions/call", "  ()", "=> :Nil" },
		{ "functions/by_type/Vector3/cross", "Vector3.cross()", "vector3:Vector3 b:Vector3 -> :Vector3" },
		{ "functions/built_in/random", "rand_range", "from:float to:float -> :float" },
		{ "flow_control/return_with_value", "Return", "result:Nil =>" },
		{ "operators/expression", "Expression", "-> result:Nil" },
	};
	const VisualScriptLanguage *language = VisualScriptLanguage::singleton;
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = language->create_node(c.kind);
		// Stops the test here, since the lines below use the node.
		ASSERT_TRUE(node.is_valid()) << c.kind;
		EXPECT_EQ(plain(node->get_caption()), c.caption);
		EXPECT_EQ(describe_ports(node), c.ports);
	}
	Reports reports;
	// A mere group name gives null silently. This is checked before the next call, which does
	// leave a report in the same object.
	EXPECT_TRUE(language->create_node("functions").is_null());
	EXPECT_TRUE(reports.empty());
	// Type names are case sensitive: "vector3" matches no type, so the search ends at VARIANT_MAX
	// and is reported.
	EXPECT_TRUE(language->create_node("functions/by_type/vector3/cross").is_null());
	EXPECT_TRUE(reports.has("Condition \"type == Variant::VARIANT_MAX\" is true."));
}
