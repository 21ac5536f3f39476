/*
 * Checks the nodes that supply, change or wait for values, and those whose behaviour comes from a
 * script. Simple cases make a node from its class name and settings, compare its ports as text and
 * run it once, which yields either the outputs or the error as text. Larger cases wire nodes into
 * a Graph, attach it to an object and call its function "f", so that state can be followed over
 * several calls. Steps written as lambdas report through the fixture's log. Some tests also touch
 * process-wide state such as the main loop, the engine's singletons and the project settings, so
 * the order of setting up and clearing away matters there.
 */
#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/object/message_queue.h"
#include "modules/visual_script/nodes/constants.h"
#include "modules/visual_script/nodes/lists.h"
#include "modules/visual_script/nodes/yields.h"
#include "scene/tree/scene_tree.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/modules/visual_script_nodes.h"
#include "tests/scene/signal_counter.h"

namespace {

class VisualScriptValues : public VisualScriptNodes {
	// Members are initialised in the order they stand, so the comma expression makes the headless
	// rasterizer current before the constructor of the server below runs. The value itself is not
	// used.
	const bool made_current = (RasterizerHeadless::make_current(), true);

protected:
	// Holds deferred calls until a test flushes it, which lets a test look at the state before and
	// after.
	MessageQueue message_queue;
	VisualServerRaster server;
};

// How a node lists a property: its hint text and its usage.
std::string describe_property(const Ref<QNRVisualScriptNode> &p_node, const char *p_name) {
	// The two parts are joined by a blank, as in "age,speed 7". A property without a hint
	// therefore starts with the blank, as in " 0", and one that the node does not list gives
	// "none".
	List<PropertyInfo> properties;
	p_node->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (property.name == p_name) {
			return plain(property.hint_string) + " " + std::to_string(property.usage);
		}
	}
	return "none";
}

} // namespace

TEST_F(VisualScriptValues, NodesThatGiveOneValue) {
	// The node stores its chosen constructor as a dictionary made from a MethodInfo. The argument
	// names and types in it become the input ports, here x:float and y:float.
	Dictionary constructor = MethodInfo("Vector2", PropertyInfo(Variant::REAL, "x"), PropertyInfo(Variant::REAL, "y"));
	const struct {
		const char *type;
		Settings settings;
		// Given by position. Select gets 0 as its condition, which counts as false, so it hands on
		// the second choice, "b".
		Array inputs;
		// Inputs stand left of the arrow and outputs right of it, each as name:type. "=>" marks a
		// node that takes part in the flow, "->" one that is only asked for its value.
		const char *ports;
		// Each output as type and value, several joined by commas, or the error, led by the
		// function's name "f". The type of a port does not convert what passes through: an int
		// Constant holding 1.0 gives "float 1", and an int LocalVarSet hands on "String text".
		const char *expected;
	} CASES[] = {
		{ "Operator", {}, { 1, 2.5 }, "A:Nil B:Nil -> :Nil", "float 3.5" },
		{ "Operator", { { "operator", Variant::OP_EQUAL }, { "type", Variant::INT } }, { 2, 2 }, "A:int B:int -> :bool", "bool True" },
		{ "Operator", { { "operator", Variant::OP_NOT } }, { 0 }, "A:bool -> :bool", "bool True" },
		{ "Operator", { { "operator", Variant::OP_DIVIDE } }, { 1, 0 }, "A:Nil B:Nil -> :Nil", "f: Division By Zero" },
		{ "Operator", {}, { 1, Array() }, "A:Nil B:Nil -> :Nil", "f: Add: Invalid arguments: A: int  B: Array" },
		{ "Operator", { { "operator", Variant::OP_NEGATE } }, { "a" }, "A:Nil -> :Nil", "f: Negate: Invalid argument of type: String" },
		{ "Operator", { { "operator", 99 }, { "type", 99 } }, { 1, 2 }, "A:Nil B:Nil -> :Nil", "f: : Invalid arguments: A: int  B: int" },
		{ "Select", { { "type", Variant::INT } }, { 0, "a", "b" }, "cond:bool a:int b:int -> out:int", "String b" },
		{ "IndexGet", {}, { Array{ 4, 5, 6 }, 1 }, "base:Nil index:Nil -> :Nil", "int 5" },
		{ "IndexGet", {}, { Array{ 4 }, 5 }, "base:Nil index:Nil -> :Nil", "f: Invalid get: [ 4 ]" },
		{ "IndexSet", {}, { Vector2(), "z", 1 }, "base:Nil index:Nil value:Nil =>", "f: Invalid set: \"z\"" },
		{ "Constant", { { "type", Variant::INT }, { "value", 1.0 } }, {}, "-> 1:int", "float 1" },
		{ "Constant", { { "type", Variant::VECTOR2 } }, {}, "-> (0, 0):Vector2", "Vector2 (0, 0)" },
		{ "GlobalConstant", { { "constant", 1 } }, {}, "-> MARGIN_TOP:int", "int 1" },
		{ "GlobalConstant", { { "constant", -1 } }, {}, "-> :int", "f: Invalid constant index, pick a valid global constant." },
		{ "ClassConstant", {}, {}, "-> Object:int", "f: Invalid constant name, pick a valid class constant." },
		// Offered by the class itself only, but found in its ancestors, too.
		{ "ClassConstant", { { "base_type", "Node" }, { "constant", "CONNECT_ONESHOT" } }, {}, "-> Node.CONNECT_ONESHOT:int", "int 4" },
		{ "BasicTypeConstant", {}, {}, "-> value:Nil", "f: Invalid constant name, pick a valid basic type constant." },
		{ "BasicTypeConstant", { { "basic_type", Variant::VECTOR2 }, { "constant", "RIGHT" } }, {}, "-> value:Vector2", "Vector2 (1, 0)" },
		{ "MathConstant", { { "constant", QNRVisualScriptMathConstant::MATH_CONSTANT_SQRT2 } }, {}, "-> Sqrt2:float", "float 1.414214" },
		{ "MathConstant", { { "constant", 8 } }, {}, "-> :float", "f: Invalid constant index, pick a valid math constant." },
		{ "ResourcePath", { { "path", "res://none" } }, {}, "-> res://none:String", "String res://none" },
		{ "Preload", {}, {}, "-> <empty>:Object", "Object [Object:null]" },
		{ "Constructor", {}, {}, "-> value:Nil", "Nil Null" },
		{ "Constructor", { { "type", Variant::VECTOR2 }, { "constructor", constructor } }, { 1, 2 }, "x:float y:float -> value:Vector2",
				"Vector2 (1, 2)" },
		{ "Constructor", { { "type", Variant::VECTOR2 }, { "constructor", constructor } }, { 1, Array() },
				"x:float y:float -> value:Vector2", "f: Invalid arguments for constructor" },
		{ "Deconstruct", { { "type", Variant::RECT2 } }, { Rect2(1, 2, 3, 4) }, "value:Rect2 -> position:Vector2 size:Vector2 end:Vector2",
				"Vector2 (1, 2), Vector2 (3, 4), Vector2 (4, 6)" },
		{ "Deconstruct", { { "type", Variant::VECTOR3 } }, { Vector2() }, "value:Vector3 -> x:float y:float z:float",
				"f: Can't obtain element 'z' from Vector2" },
		{ "Deconstruct", { { "type", Variant::VECTOR2 }, { "elem_cache", Array{ "name", Variant::STRING } } }, { Vector2() },
				"value:Vector2 -> name:String", "f: Can't obtain element 'name' from Vector2" },
		{ "Comment", { { "title", "Ways" } }, {}, "->", "" },
		{ "SceneNode", {}, {}, "-> :Object", "f: Base object is not a Node!" },
		{ "SceneTree", {}, {}, "-> Scene Tree:Object", "f: Base object is not a Node!" },
		{ "VariableGet", { { "var_name", "speed" } }, {}, "-> value:Nil", "f: VariableGet not found in script: 'speed'" },
		{ "VariableSet", { { "var_name", "speed" } }, { 1 }, "set:Nil =>", "f: VariableSet not found in script: 'speed'" },
		{ "LocalVarSet", { { "type", Variant::INT } }, { "text" }, "set:int => get:int", "String text" },
		{ "CustomNode", {}, {}, "->", "" },
		{ "SubCall", {}, {}, "=> :Nil", "f: Node requires a script with a _subcall(<args>) method to work." },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = make(("QNRVisualScript" + std::string(c.type)).c_str(), c.settings);
		EXPECT_EQ(describe_ports(node), c.ports);
		EXPECT_EQ(run(node, c.inputs), c.expected) << c.type;
		// What is stored makes the same node.
		const Ref<QNRVisualScriptNode> copy = node->duplicate();
		EXPECT_EQ(describe_ports(copy), c.ports);
		EXPECT_EQ(run(copy, c.inputs), c.expected) << c.type;
	}

	// Arrays change for everybody, vectors for nobody.
	const Array shared = { 1 };
	// An Array is a handle to shared storage, so the 7 written inside the node comes back through
	// this one, although it is declared const.
	run(make("QNRVisualScriptIndexSet"), { shared, 0, 7 });
	EXPECT_EQ(shared[0], Variant(7));
}

TEST_F(VisualScriptValues, Surroundings) {
	// The nodes below are never added to this tree. That is why the SceneTree node fails for them,
	// while looking up a child by its path still works.
	SceneTree *tree = memnew(SceneTree);
	Node *parent = memnew(Node), *child = memnew(Node);
	parent->add_child(child);
	child->set_name("child");
	const auto run_on_parent = [&](const char *p_class, const Settings &p_settings = {}) {
		return run(make(p_class, p_settings), {}, parent);
	};
	EXPECT_EQ(run_on_parent("QNRVisualScriptSelf"), describe(parent));
	EXPECT_EQ(run_on_parent("QNRVisualScriptSceneNode"), describe(parent));
	EXPECT_EQ(run_on_parent("QNRVisualScriptSceneNode", { { "node_path", NodePath("child") } }), describe(child));
	// Only part of the text is compared, so other reports may stand beside the one that matters.
	const std::string lost = run_on_parent("QNRVisualScriptSceneNode", { { "node_path", NodePath("x") } });
	EXPECT_NE(lost.find("f: Path does not lead Node!"), std::string::npos) << lost;
	const std::string outside = run_on_parent("QNRVisualScriptSceneTree");
	EXPECT_NE(outside.find("f: Attempt to get SceneTree while node is not in the active tree."), std::string::npos) << outside;

	// Nobody takes singletons back, so it must outlive the tests.
	ProjectSettings *settings = ProjectSettings::get_singleton();
	// The same object goes in under both names, so the name alone decides that "Project" is
	// offered and "VS" is not.
	Engine::get_singleton()->add_singleton(Engine::Singleton("VS", settings));
	Engine::get_singleton()->add_singleton(Engine::Singleton("Project", settings));
	const Ref<QNRVisualScriptNode> singleton = make("QNRVisualScriptEngineSingleton", { { "constant", "Project" } });
	EXPECT_EQ(run(singleton, {}), describe(settings));
	EXPECT_EQ(singleton->estimate_output_type(nullptr, 0).class_name, "ProjectSettings");
	// With a comma in front, the first name in the hint can be found by ",name" just like the
	// later ones. Without it, ",VS" would be missed at the very start.
	const std::string offered = "," + describe_property(singleton, "constant");
	EXPECT_NE(offered.find(",Project"), std::string::npos) << offered;
	EXPECT_EQ(offered.find(",VS"), std::string::npos) << offered;
	// An unknown name is no error: the node gives a null object.
	EXPECT_EQ(run(make("QNRVisualScriptEngineSingleton", { { "constant", "x" } }), {}), "Object [Object:null]");
	Graph graph;
	graph.script->set_instance_base_type("Node");
	const Ref<QNRVisualScriptNode> self = make("QNRVisualScriptSelf");
	EXPECT_EQ(describe_ports(self), "-> instance:Object");
	// Inside a script the node knows what it will stand for, so the port takes the script's base
	// type as its name, and the estimate below carries the script as well.
	graph.add(self);
	EXPECT_EQ(describe_ports(self), "-> Node:Object");
	EXPECT_EQ(self->estimate_output_type(nullptr, 0).script, graph.script);
	memdelete(parent);
	memdelete(tree);
}

TEST_F(VisualScriptValues, Variables) {
	Graph graph("f", 1);
	graph.script->add_variable("speed", 1.5, true);
	// The type and the hint set here show up on the output port of the getter.
	graph.script->set_variable_info("speed", PropertyInfo(Variant::REAL, "speed", PROPERTY_HINT_RANGE, "0,9"));
	graph.script->add_variable("age");
	const Ref<QNRVisualScriptNode> getter = make("QNRVisualScriptVariableGet", { { "var_name", "speed" } });
	const int get = graph.add(getter), set = graph.add(make("QNRVisualScriptVariableSet", { { "var_name", "speed" } }));
	// Blanks around the name are dropped, so this writes the same local variable that "old" reads
	// below. Otherwise f could not return the former value.
	const int keep = graph.add(make("QNRVisualScriptLocalVarSet", { { "var_name", " old " } }));
	const int kept = graph.add(make("QNRVisualScriptLocalVar", { { "var_name", "old" } }));
	EXPECT_EQ(describe_ports(getter), "-> value:float");
	EXPECT_EQ(plain(getter->get_output_value_port_info(0).hint_string), "0,9");
	// The names are offered in sorted order, although "speed" was added first.
	EXPECT_EQ(describe_property(getter, "var_name"), "age,speed 7");
	// Gives what the variable was before.
	graph.feed({ get, 0 }, { keep, 0 }).feed({ 0, 0 }, { set, 0 }).chain({ 0, keep, set, graph.give({ kept, 0 }) });
	// Each object has its own variables. The first call keeps 1.5 and writes "fast", the second
	// keeps "fast" and writes 2, and the other object still has 1.5. The old value must be kept
	// before the new one is set, or f would return its own argument.
	const Ref<Reference> object = graph.attach(), other = graph.attach();
	EXPECT_EQ(object->call("f", "fast"), Variant(1.5));
	EXPECT_EQ(object->call("f", 2), Variant("fast"));
	EXPECT_EQ(object->get("speed"), Variant(2));
	EXPECT_EQ(other->get("speed"), Variant(1.5));
}

TEST_F(VisualScriptValues, SettingsTellWhenPortsChange) {
	ClassDB::register_class<SignalCounter>();
	const struct {
		const char *type;
		const char *name;
		Variant value;
		// How often ports_changed is sent when a fresh node gets the value. Setting OP_ADD sends
		// nothing, since the operator has that value from the start.
		int first;
		// The same for setting the equal value once more. Most settings compare first and stay
		// silent, but a few, such as the type of LocalVar or the path of SceneNode, tell it each
		// time.
		int again;
	} CASES[] = {
		{ "Operator", "operator", Variant::OP_EQUAL, 1, 0 },
		{ "Operator", "operator", Variant::OP_ADD, 0, 0 },
		{ "Constant", "type", Variant::INT, 1, 0 },
		{ "Constant", "value", 3, 1, 0 },
		{ "LocalVar", "type", Variant::NIL, 1, 1 },
		{ "LocalVar", "var_name", "new_local", 0, 0 },
		{ "VariableGet", "hvk_unknown", true, 0, 0 },
		{ "SceneNode", "node_path", NodePath("."), 1, 1 },
		{ "ClassConstant", "base_type", "Object", 1, 1 },
		{ "InputAction", "mode", 1, 1, 0 },
		{ "Yield", "mode", 1, 0, 0 },
		{ "YieldSignal", "call_mode", 2, 1, 0 },
		{ "Constructor", "constructor", Dictionary(), 1, 1 },
		{ "Deconstruct", "elem_cache", Array{ "x", 3 }, 0, 0 },
	};
	SignalCounter counter;
	for (const auto &c : CASES) {
		// Every row needs a new node, because the first count depends on the defaults. The counter
		// is shared, and take() sets it back to zero.
		const Ref<QNRVisualScriptNode> node = make(("QNRVisualScript" + std::string(c.type)).c_str());
		node->connect("ports_changed", &counter, "count");
		node->set(c.name, c.value);
		EXPECT_EQ(counter.take(), c.first) << c.type << "." << c.name;
		node->set(c.name, c.value);
		EXPECT_EQ(counter.take(), c.again) << c.type << "." << c.name;
	}

	// What has no meaning with the other settings is not stored.
	EXPECT_EQ(describe_property(make("QNRVisualScriptConstant"), "value"), " 0");
	EXPECT_EQ(describe_property(make("QNRVisualScriptConstant", { { "type", Variant::STRING } }), "value"), " 524295");
	EXPECT_EQ(describe_property(make("QNRVisualScriptBasicTypeConstant"), "constant"), " 0");
	EXPECT_EQ(describe_property(make("QNRVisualScriptYield"), "wait_time"), " 0");
	EXPECT_EQ(describe_property(make("QNRVisualScriptYieldSignal"), "node_path"), " 0");
	EXPECT_EQ(describe_property(make("QNRVisualScriptYieldSignal"), "base_type"), "Object 5");
	EXPECT_EQ(describe_property(make("QNRVisualScriptYieldSignal"), "signal"), "script_changed 7");
	// Actions are the settings below "input/", listed without that prefix and in sorted order.
	// "climb/up" keeps its own slash, so only the first part of the name may be cut off.
	ProjectSettings::get_singleton()->set_setting("input/jump", 1);
	ProjectSettings::get_singleton()->set_setting("input/climb/up", 1);
	const std::string actions = describe_property(make("QNRVisualScriptInputAction"), "action");
	EXPECT_NE(actions.find("climb/up,jump"), std::string::npos) << actions;

	// A class constant goes on to the new class when that has it, too.
	const Ref<QNRVisualScriptNode> constant = make("QNRVisualScriptClassConstant", { { "base_type", "Node" } });
	// Nobody has set a constant here: choosing the class has already picked one.
	const Variant first = constant->get("constant");
	EXPECT_NE(first, Variant(""));
	// A class that does not exist has no constants to go on with, so the name is cleared.
	constant->set("base_type", "nothing");
	EXPECT_EQ(constant->get("constant"), Variant(""));
}

TEST_F(VisualScriptValues, ArraysOfAnyNumberOfInputs) {
	// Ports are numbered from 1 in property names. A port that gets no name is called after its
	// number, so the second one is "arg2".
	const Ref<VisualScriptComposeArray> node = make("VisualScriptComposeArray", { { "input_count", 2 }, { "input_1/name", "first" } });
	EXPECT_EQ(describe_ports(node), "first:Nil arg2:Nil -> out:Array");
	EXPECT_EQ(run(node, { 1, "b" }), "Array [1, b]");
	// The one output is fixed, so no count is listed for it.
	EXPECT_EQ(describe_property(node, "output_count"), "none");
	// Position 0 puts the port in front of the others, and -1 in the next call puts one at the
	// end. Names are not renumbered: "arg2" is the third input afterwards and still has its name.
	node->add_input_data_port(Variant::INT, "zeroth", 0);
	node->add_input_data_port(Variant::NIL, "last", -1);
	// Not through these.
	node->set_input_data_port_name(0, "x");
	node->set_input_data_port_type(0, Variant::STRING);
	node->add_output_data_port(Variant::NIL, "x", 0);
	EXPECT_EQ(describe_ports(node), "zeroth:int first:Nil arg2:Nil last:Nil -> out:Array");
	node->remove_input_data_port(1);
	Reports reports;
	// After the removal above three ports are left, with indices 0 to 2, so 3 is just past the
	// end. It is reported and nothing is removed.
	node->remove_input_data_port(3);
	EXPECT_EQ(reports.take(), "VisualScriptLists::remove_input_data_port: Index p_argidx = 3 is out of bounds (inputports.size() = 3).");
	// A count above the limit of 256 is refused as a whole, not cut down to it. The three ports
	// stay, and so the name for a fourth in the next line has no effect.
	node->set("input_count", 2000000000);
	node->set("input_4/name", "x");
	EXPECT_TRUE(reports.has("A node has at most 256 ports."));
	EXPECT_EQ(describe_ports(node), "zeroth:int arg2:Nil last:Nil -> out:Array");
	node->set("sequenced/sequenced", true);
	const Ref<QNRVisualScriptNode> copy = node->duplicate();
	EXPECT_EQ(describe_ports(copy), "zeroth:int arg2:Nil last:Nil => out:Array");
}

TEST_F(VisualScriptValues, PreloadedResourcesFollowTheirPath) {
	ClassDB::register_class<SignalCounter>();
	SignalCounter counter;
	Ref<Resource> resource;
	resource.instance();
	// The number is kept because the pointer may not be used once the resource is gone. ObjectDB
	// can still be asked about the number then.
	const ObjectID id = resource->get_instance_id();
	const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptPreload", { { "resource", resource } });
	EXPECT_EQ(describe_ports(node), "-> Resource:Object");
	EXPECT_EQ(run(node, {}), describe(resource));
	node->connect("ports_changed", &counter, "count");
	// The node listens to its resource and passes the change on as ports_changed. The port shows
	// the path once there is one, and the class name before that.
	resource->set_path("res://stone.res");
	EXPECT_EQ(counter.take(), 1);
	EXPECT_EQ(describe_ports(node), "-> res://stone.res:Object");
	// The last holder lets go while the resource tells that its path has changed.
	Resource *last = resource.ptr();
	// From here on the node holds the only reference, which keeps the bare pointer valid for the
	// next call.
	resource.unref();
	// The node drops its reference inside this very call, so the resource must survive until it
	// has finished telling its listeners. Afterwards the pointer dangles and is not touched again.
	last->set_path("");
	EXPECT_EQ(counter.take(), 2);
	EXPECT_EQ(describe_ports(node), "-> <empty>:Object");
	EXPECT_FALSE(ObjectDB::get_instance(id));
}

// The scripts of these nodes are graphs, too.
TEST_F(VisualScriptValues, NodesThatScriptsDefine) {
	Graph definition("_step", 4);
	Variant answer;
	// Stands in for the body of _step. Its arguments are the input values, the array for the
	// outputs, a number logged as 0 below, and the working memory. It captures the answer by
	// reference, so each row further down can change what the next call returns.
	const int step = definition.flow(4, 1, [&](Step &s) {
		log += plain(String(s.in(0))) + plain(String(s.in(2))) + plain(String(s.in(3)));
		// Both arrays are handles to storage shared with the node, so writing to them is enough
		// and nothing has to be returned. Only one of the two outputs is filled, and the second
		// then reads as Null.
		Array outputs = s.in(1), memory = s.in(3);
		outputs.resize(1);
		outputs[0] = "out";
		// The memory starts afresh with each call: the log shows [Null] every time, although this
		// line has counted it up.
		memory[0] = int(memory[0]) + 1;
		s.out(0) = answer;
		return 0;
	});
	for (int i = 0; i < 4; ++i) {
		definition.feed({ 0, i }, { step, i });
	}
	definition.chain({ 0, step, definition.give({ step, 0 }) });
	// Adds a callback that returns one constant. Callbacks about a single port are given its index
	// and need one argument. They ignore it here, which is why both outputs are named "o".
	const auto answers = [&](const char *p_callback, const Variant &p_value, int p_arguments = 0) {
		const int entry = definition.add_function(p_callback, p_arguments);
		definition.chain({ entry, definition.give({ definition.add(make("QNRVisualScriptConstant", { { "value", p_value } })), 0 }) });
	};
	answers("_has_input_sequence_port", true);
	answers("_get_output_sequence_port_count", 2);
	answers("_get_input_value_port_count", 1);
	answers("_get_output_value_port_count", 2);
	answers("_get_output_value_port_name", "o", 1);
	answers("_get_input_value_port_type", Variant::INT, 1);
	// Not a valid hint, so the port reports PROPERTY_HINT_NONE instead.
	answers("_get_input_value_port_hint", 43, 1);
	// Fractions are cut off: 1.9 gives one slot, seen as the single Null in the logged memory.
	answers("_get_working_memory_size", 1.9);
	const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptCustomNode");
	SignalCounter counter;
	node->connect("ports_changed", &counter, "count");
	node->set_script(definition.script);
	EXPECT_EQ(counter.take(), 0);
	// The change of script is announced by a deferred call, so the count is still 0 before the
	// flush and 1 after it.
	message_queue.flush();
	EXPECT_EQ(counter.take(), 1);
	EXPECT_EQ(describe_ports(node), ":int => o:Nil o:Nil");
	EXPECT_EQ(node->get_input_value_port_info(0).hint, PROPERTY_HINT_NONE);
	EXPECT_EQ(plain(node->get_caption() + node->get_category()), "CustomNodeCustom");

	Graph graph;
	const int custom = graph.add(node);
	// Input 0 is left unwired, so each call takes this default, logged as [5].
	node->set_default_input_value(0, 5);
	// The letter is captured by value, because the returned step outlives the call that makes it.
	const auto note = [this](char p_letter) {
		return [this, p_letter](Step &s) {
			log += p_letter + describe(s.in(0)) + "," + describe(s.in(1));
			return 0;
		};
	};
	const int first = graph.flow(2, 1, note('a')), second = graph.flow(2, 1, note('b'));
	graph.chain({ 0, custom, first }).then({ custom, 1 }, second);
	for (const int reader : { first, second }) {
		graph.feed({ custom, 0 }, { reader, 0 }).feed({ custom, 1 }, { reader, 1 });
	}
	const struct {
		// What _step returns. A number picks the sequence output after its fraction is cut off, so
		// 0 leads to 'a' and 1.9 to 'b'. A string ends the call as its error, and true is refused,
		// because a bool does not count as a number.
		Variant answer;
		const char *log;
		const char *report;
	} CASES[] = {
		{ 0, "[5]0[Null]aString out,Nil Null", "" },
		{ 1.9, "[5]0[Null]bString out,Nil Null", "" },
		{ "No way.", "[5]0[Null]", "f: No way." },
		{ true, "[5]0[Null]", "f: Invalid return value from _step(), must be integer (seq out), or string (error)." },
	};
	const Ref<Reference> object = graph.attach();
	for (const auto &c : CASES) {
		answer = c.answer;
		Reports reports;
		object->call("f");
		EXPECT_EQ(take_log(), c.log);
		EXPECT_EQ(reports.take(), c.report);
	}
	// Its script is gone when its turn comes: there is nothing to do, and the flow goes on.
	node->set_script(RefPtr());
	object->call("f");
	EXPECT_EQ(take_log(), "aNil Null,Nil Null");

	Graph method("_subcall", 2);
	// The first argument becomes an int, and the ports of the calling node follow the signature of
	// _subcall. The second stays untyped and is the one returned.
	method.entry->set("argument_1/type", Variant::INT);
	method.chain({ 0, method.give({ 0, 1 }) });
	const Ref<QNRVisualScriptNode> call = make("QNRVisualScriptSubCall");
	const std::string failure = run(call, {});
	call->set_script(method.script);
	EXPECT_EQ(describe_ports(call), "arg1:int arg2:Nil => :Nil");
	EXPECT_EQ(run(call, { 1, "b" }), "String b");
	// The reason is told once, where it is.
	EXPECT_EQ(run(call, { "a", "b" }), "_subcall: Cannot convert argument 1 to int.");
	EXPECT_EQ(plain(call->get_text()), "QNRVisualScript");
	// The text of the node is the file name of its script without the directories, or the name of
	// the script's class while it has no path.
	method.script->set_path("res://dir/way.qvs");
	EXPECT_EQ(plain(call->get_text()), "way.qvs");
}

TEST_F(VisualScriptValues, Waiting) {
	SceneTree *tree = memnew(SceneTree);
	// Builds a function that waits at the given node and then logs "go ". A node with an input
	// gets it from the argument of the function. Only the object is returned, so the script has to
	// live on through it after the local graph is gone.
	const auto make_waiting = [&](const Ref<QNRVisualScriptNode> &p_node) {
		Graph graph("f", p_node->get_input_value_port_count());
		const int wait = graph.add(p_node);
		if (p_node->get_input_value_port_count()) {
			graph.feed({ 0, 0 }, { wait, 0 });
		}
		graph.chain({ 0, wait, graph.flow(0, 1, [this](Step &) { return log += "go ", 0; }) });
		return graph.attach();
	};
	EXPECT_EQ(run(make("QNRVisualScriptYield"), {}), "f: Main Loop is not SceneTree");
	// The run above fails because there is no main loop yet. From here on the yields find the tree
	// and connect to its signals.
	OS::get_singleton()->set_main_loop(tree);
	const struct {
		int mode;
		// Null for the timed wait: no time passes here, so only its text is checked and that the
		// call stops at the node.
		const char *signal;
		const char *text;
	} CASES[] = {
		{ QNRVisualScriptYield::YIELD_FRAME, "idle_frame", "Next Frame" },
		{ QNRVisualScriptYield::YIELD_PHYSICS_FRAME, "physics_frame", "Next Physics Frame" },
		{ QNRVisualScriptYield::YIELD_WAIT, nullptr, "1 sec(s)" },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = make("QNRVisualScriptYield", { { "mode", c.mode } });
		EXPECT_EQ(plain(node->get_text()), c.text);
		Ref<Reference> object = make_waiting(node);
		object->call("f");
		EXPECT_EQ(take_log(), "");
		if (!c.signal) {
			continue;
		}
		tree->emit_signal(c.signal);
		// The second signal must change nothing, since a wait resumes once. The log has a single
		// "go ".
		tree->emit_signal(c.signal);
		EXPECT_EQ(take_log(), "go ");
		// The object dies first.
		object->call("f");
		// The tree may still signal to a call whose object is gone. This is reported, and the rest
		// of the function does not run.
		object.unref();
		Reports reports;
		tree->emit_signal(c.signal);
		EXPECT_TRUE(reports.has("Resumed after yield, but class instance is gone."));
		EXPECT_EQ(take_log(), "");
	}
	// The object is a temporary and dies at the end of this statement. The state it returned still
	// exists, so the reference is valid, but the call inside it can no longer be resumed.
	const Ref<VisualScriptFunctionState> ended = make_waiting(make("QNRVisualScriptYield", { { "mode", 0 } }))->call("f");
	EXPECT_TRUE(ended.is_valid() && !ended->is_valid());
	EXPECT_EQ(take_log(), "");
	// The main loop is unset before the tree is deleted, so that the OS is not left with a
	// dangling pointer.
	OS::get_singleton()->set_main_loop(nullptr);
	memdelete(tree);

	// A signal, with its arguments.
	const Settings of_input = { { "call_mode", QNRVisualScriptYieldSignal::CALL_MODE_INSTANCE }, { "base_type", "QNRVisualScriptNode" },
		{ "signal", "_update_caption" } };
	const Ref<QNRVisualScriptNode> wait = make("QNRVisualScriptYieldSignal", of_input);
	// The arguments of the signal become the output ports, here the one named caption.
	EXPECT_EQ(describe_ports(wait), "instance:Object => caption:String");
	EXPECT_EQ(plain(wait->get_text()), "  QNRVisualScriptNode._update_caption()");
	Graph graph("f", 1);
	const int id = graph.add(wait);
	const int reader = graph.flow(1, 1, [&](Step &s) { return log += describe(s.in(0)), 0; });
	graph.feed({ 0, 0 }, { id, 0 }).feed({ id, 0 }, { reader, 0 }).chain({ 0, id, reader });
	Ref<Reference> object = graph.attach();
	Ref<QNRVisualScriptNode> emitter = make("QNRVisualScriptComment");
	// The call stops at the wait and returns. The notification in the next line sends the signal,
	// and its argument reaches the reader as "String news".
	object->call("f", emitter);
	emitter->notify_caption_changed("news");
	EXPECT_EQ(take_log(), "String news");
	// The call holds what it waits for, until its object dies.
	object->call("f", emitter);
	// The number outlives the reference given up in the next line and shows whether the waiting
	// call still holds the emitter.
	const ObjectID emitter_id = emitter->get_instance_id();
	emitter.unref();
	EXPECT_TRUE(ObjectDB::get_instance(emitter_id));
	object.unref();
	EXPECT_FALSE(ObjectDB::get_instance(emitter_id));

	const auto run_signal = [&](const Settings &p_settings, const Array &p_inputs = {}) {
		return run(make("QNRVisualScriptYieldSignal", p_settings), p_inputs);
	};
	EXPECT_EQ(run_signal(of_input, { Variant() }), "f: Supplied instance input is null.");
	EXPECT_EQ(run_signal({ { "call_mode", 1 } }), "f: Base object is not a Node!");
	// A mode that does not exist leads to no object, so it ends in an error instead of falling
	// back to another mode.
	EXPECT_EQ(run_signal({ { "call_mode", 7 } }), "f: Base Instance is null");
	EXPECT_NE(run_signal({ { "signal", "none" } }).find("none"), std::string::npos);
}

TEST_F(VisualScriptValues, KindsByName) {
	const struct {
		// A path can preset more than the class: "remainder" comes with both operands as int. The
		// part in parentheses picks one constructor among several by its argument names or types.
		const char *kind;
		const char *caption;
		const char *ports;
	} CASES[] = {
		{ "data/get_variable", "Get ", "-> value:Nil" },
		{ "operators/math/remainder", "A mod B", "A:int B:int -> :int" },
		{ "operators/logic/in", "A in B", "A:Nil B:Nil -> :bool" },
		{ "functions/deconstruct/Quat", "Deconstruct Quat", "value:Quat -> x:float y:float z:float w:float" },
		{ "functions/constructors/Color(r, g, b)", "Construct Color", "r:float g:float b:float -> value:Color" },
		{ "functions/constructors/int(String)", "Construct int", "from:String -> value:int" },
		{ "functions/yield", "Yield", "=>" },
		{ "functions/wait/wait_time", "Wait", "=>" },
	};
	for (const auto &c : CASES) {
		const Ref<QNRVisualScriptNode> node = VisualScriptLanguage::singleton->create_node(c.kind);
		// Must be an ASSERT, because the lines below use the node and it is null for an unknown
		// kind.
		ASSERT_TRUE(node.is_valid()) << c.kind;
		EXPECT_EQ(plain(node->get_caption()), c.caption);
		EXPECT_EQ(describe_ports(node), c.ports);
	}
	// The type is known, but it has no constructor without arguments, so there is no node.
	EXPECT_TRUE(VisualScriptLanguage::singleton->create_node("functions/constructors/int()").is_null());
}

// Files may hold anything.
TEST_F(VisualScriptValues, NodesBearAnySetting) {
	// Nothing is compared in this test: it passes when the nodes get through all of it. The values
	// cover negative and huge numbers, empty containers, a null object and types that fit hardly
	// any property.
	const Variant values[] = { -1, 300, 2000000000, -2e30, "x", "", Array{ 1, "a", Variant() }, Array(), Dictionary(), NodePath("/a/..:b"),
		Variant(static_cast<Object *>(nullptr)), Vector2() };
	List<StringName> classes;
	ClassDB::get_inheriters_from_class("QNRVisualScriptNode", &classes);
	for (const StringName &name : classes) {
		if (!ClassDB::can_instance(name) || name == "StepNode") {
			continue;
		}
		// One fresh node for each starting value. The inner loop then applies all values to the
		// same node, so later ones meet the settings that earlier ones have left behind.
		for (const Variant &first : values) {
			const Ref<QNRVisualScriptNode> node = make(plain(name).c_str());
			// Each makes others appear.
			for (const Variant &value : values) {
				// Fetched anew for each value, since the set of properties changes. The list is a
				// copy, so setting a property cannot disturb the loop over it.
				List<PropertyInfo> properties;
				node->get_property_list(&properties);
				for (const PropertyInfo &property : properties) {
					if (property.name != "script") {
						// An int property gets the outer value whenever the inner one is not an
						// int. With 300 outside and "x" inside, a mode becomes 300 while a name
						// becomes "x", so such pairs are tried together.
						node->set(property.name, property.type == Variant::INT && value.get_type() != Variant::INT ? first : value);
					}
				}
				describe_ports(node);
				node->get_caption();
				node->get_text();
				// The bound keeps the loop short when a setting has made the count very large.
				for (int i = 0; i < node->get_output_sequence_port_count() && i < 300; ++i) {
					node->get_output_sequence_port_text(i);
				}
			}
			// Last of all the node goes into a script that is attached to an object, unwired and
			// with whatever settings it has ended up with.
			Graph graph;
			graph.add(node);
			graph.attach();
		}
	}
}
