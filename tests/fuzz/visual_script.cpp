// Visual scripts as files hold them: any nodes with any settings, connected anyhow. Graphs whose flow only goes forward are run, on a
// node of a small scene.
#include "core/input/input_default.h"
#include "core/input/input_map.h"
#include "core/object/message_queue.h"
#include "modules/visual_script/register_types.h"
#include "modules/visual_script/visual_script_function_state.h"
#include "modules/visual_script/visual_script_instance.h"
#include "scene/3d/camera.h"
#include "scene/3d/drawing/mesh_instance.h"
#include "scene/3d/physics/area.h"
#include "scene/animation/animation_player.h"
#include "scene/meshes/flat_meshes.h"
#include "scene/register_scene_types.h"
#include "scene/tree/scene_tree.h"
#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_3d/physics_server_sw.h"
#include "servers/register_server_types.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "tests/fuzz/fuzz.h"

// Node classes that an input can choose from, by index. Filled once by start_language.
static LocalVector<StringName> classes;

namespace {

// What a player has around its scene.
struct Surroundings {
	// As the first member, this is built before the message queue and servers and destroyed after
	// them, so the types stay registered for as long as anything uses them.
	struct Types {
		Types() {
			register_server_types();
			register_scene_types();
			register_visual_script_types();
			RasterizerHeadless::make_current();
		}
		~Types() {
			unregister_visual_script_types();
			unregister_scene_types();
			unregister_server_types();
		}
	} types;
	MessageQueue message_queue;
	VisualServerRaster visual_server;
	Physics2DServer *physics_2d = memnew(Physics2DServerSW);
	PhysicsServer *physics = memnew(PhysicsServerSW);
	InputMap *input_map = memnew(InputMap);
	InputDefault *input = memnew(InputDefault);
	// Made in the constructor's body, because both physics servers have to be initialised before
	// it.
	SceneTree *tree = nullptr;

	Surroundings() {
		physics_2d->init();
		physics->init();
		tree = memnew(SceneTree);
		tree->init();
	}
	// Takes everything down in reverse order. The visual server and the message queue go after
	// this body, as they are members by value.
	~Surroundings() {
		tree->finish();
		memdelete(tree);
		memdelete(input);
		memdelete(input_map);
		physics->finish();
		memdelete(physics);
		physics_2d->finish();
		memdelete(physics_2d);
	}
};
Surroundings *surroundings = nullptr;

} // namespace

static void start_language() {
	if (surroundings) {
		return;
	}
	surroundings = new Surroundings;
	List<StringName> names;
	ClassDB::get_inheriters_from_class("QNRVisualScriptNode", &names);
	// Sorted by their text so that a byte stands for the same class in every run; otherwise a
	// saved input could build another graph when it is tried again.
	names.sort_custom<StringName::AlphCompare>();
	for (const StringName &name : names) {
		// A loop that waits for something else may wait for ever, and nobody out there wants to be called.
		if (ClassDB::can_instance(name) && name != "QNRVisualScriptWhile" && name != "QNRVisualScriptCustomNodeMultiPlayer") {
			classes.push_back(name);
		}
	}
	// Runs before tear_down in main.cpp, which was registered earlier, so names and servers are
	// released while the core is still there.
	std::atexit([] {
		classes.reset();
		delete surroundings;
	});
}

void make_seeds() {
	for (int seed = 1; seed <= 20; ++seed) {
		Vector<uint8_t> bytes;
		for (int i = 0; i < 400; ++i) {
			// Scatters bits so that the seeds look random but are the same each time. The product
			// wraps at 32 bits, and bits 13 to 20 are kept: for seed 1 and i 0, 7 * 3 * 2654435761
			// wraps to 4203543429, which gives 103.
			bytes.push_back(uint8_t((i + 7) * (seed * 2 + 1) * 2654435761u >> 13));
		}
		add_seed(bytes);
	}
}

namespace {

// Turns the input into a series of small choices, one byte each.
struct Reader {
	const uint8_t *data;
	int size;

	// Returns 0 to p_count - 1, so p_count must be above zero. Once the input is used up every
	// choice is 0, which ends the loops that count by it and still leaves a complete script.
	int take(int p_count) {
		if (size == 0) {
			return 0;
		}
		--size;
		return *data++ % p_count;
	}
};

Variant take_value(Reader &r_reader, Variant::Type p_type) {
	// Names that do nothing outside when a graph calls them.
	static const char *const NAMES[] = { "", "f", "g", "n", "name", "get_class", "get_name", "set_name", "Node", "Reference", "a + b", "1",
		"input_0", "changed", "x", "size" };
	const int number = r_reader.take(256);
	switch (p_type) {
		case Variant::BOOL: return (number & 1) != 0;
		// Bytes below 200 give 0 to 29, which suits indices and counts; the rest give -30 to 25.
		// So 45 becomes 15, and 200 becomes -30.
		case Variant::INT: return number < 200 ? number % 30 : number - 230;
		case Variant::REAL: return number / 16.0;
		case Variant::STRING: return NAMES[number % std::size(NAMES)];
		case Variant::NODE_PATH: return NodePath(NAMES[number % std::size(NAMES)]);
		case Variant::ARRAY: return Array{ number, "x" };
		// Nil means that any type will do: this byte picks one of five and the next gives the
		// value. The 1 + steps over nil, so it goes only one level down.
		case Variant::NIL: return take_value(r_reader, Variant::Type(1 + number % 5));
		default: return Variant();
	}
}

Ref<QNRVisualScriptNode> take_node(Reader &r_reader) {
	const Ref<QNRVisualScriptNode> node = Object::cast_to<QNRVisualScriptNode>(ClassDB::instance(classes[r_reader.take(classes.size())]));
	for (int i = r_reader.take(5); i > 0; --i) {
		// Fetched again for each setting, because one setting may change which properties the node
		// has.
		List<PropertyInfo> properties;
		node->get_property_list(&properties);
		int skipped = r_reader.take(properties.size());
		for (const PropertyInfo &property : properties) {
			// Counts down to the chosen property. If that is "script" nothing is set and no byte
			// is used, so the node keeps its own behaviour.
			if (skipped-- == 0 && property.name != "script") {
				node->set(property.name, take_value(r_reader, property.type));
			}
		}
	}
	return node;
}

void run(Reader &r_reader, const Ref<QNRVisualScript> &p_script) {
	SceneTree *tree = surroundings->tree;
	Spatial *object = memnew(Spatial);
	tree->get_root()->add_child(object);
	tree->set_current_scene(object);
	// Under names that settings may have.
	Node *const children[] = { memnew(Area), memnew(MeshInstance), memnew(AnimationPlayer), memnew(Camera) };
	const char *const names[] = { "f", "g", "n", "x" };
	for (size_t i = 0; i < std::size(children); ++i) {
		children[i]->set_name(names[i]);
		object->add_child(children[i]);
	}
	Object::cast_to<MeshInstance>(children[1])->set_mesh(Ref<Mesh>(memnew(CubeMesh)));
	// Attached only when the children are in place, so the script finds them from the start.
	object->set_script(p_script);
	List<MethodInfo> methods;
	p_script->get_script_method_list(&methods);
	for (const MethodInfo &method : methods) {
		Vector<Variant> values;
		for (int i = 0; i < method.args.size(); ++i) {
			values.push_back(take_value(r_reader, Variant::NIL));
		}
		// Filled in a second loop, since `values` may move its elements while it grows and
		// pointers taken earlier would dangle.
		Vector<const Variant *> args;
		for (const Variant &value : values) {
			args.push_back(&value);
		}
		Variant::CallError error;
		Variant result = object->call(method.name, args.ptrw(), args.size(), error);
		// A function that waits returns a state instead of a result. It is resumed four times at
		// most, or one that waits again and again would never end.
		for (int i = 0; i < 4 && Ref<VisualScriptFunctionState>(result).is_valid(); ++i) {
			result = Ref<VisualScriptFunctionState>(result)->resume(Array{ 1 });
		}
	}
	// Gives a frame of a sixtieth of a second to whatever the calls have put off.
	tree->idle(1 / 60.0f);
	memdelete(object);
	// A second frame, for what the deletion has queued, so that the shared tree is clear for the
	// next input.
	tree->idle(1 / 60.0f);
}

} // namespace

void read_input(const uint8_t *p_data, int p_size) {
	start_language();
	Reader reader{ p_data, p_size };
	// Three byte values in four lead to a run. This is settled first because it decides how the
	// nodes are connected below.
	const bool is_run = reader.take(4) != 0;
	Array functions;
	int next_id = 0;
	for (int i = 1 + reader.take(2); i > 0; --i) {
		// Ids go on from one function to the next, so no two nodes of a script share one.
		const int first = next_id;
		Array nodes, sequence_connections, data_connections;
		nodes.append_array(Array{ next_id++, Vector2(),
				Ref<QNRVisualScriptNode>(Object::cast_to<QNRVisualScriptNode>(ClassDB::instance("QNRVisualScriptFunction"))) });
		for (int j = reader.take(8); j > 0; --j) {
			nodes.append_array(Array{ next_id++, Vector2(), take_node(reader) });
		}
		// One more than the number of nodes, so that a connection can also name an id without a
		// node. With first 0 and two nodes besides the function node, the ids are 0 to 2 and count
		// is 4.
		const int count = next_id - first + 1;
		for (int j = 0; j + 1 < count; ++j) {
			// A graph that will run goes from each node to the next, and from the last to the
			// missing id, so its flow can't loop. Others may point anywhere, themselves included.
			const int to = is_run ? first + j + 1 : first + reader.take(count);
			sequence_connections.append_array(Array{ first + j, reader.take(3), to });
		}
		for (int j = reader.take(16); j > 0; --j) {
			// Braces evaluate from left to right, so the bytes are used in a fixed order; as
			// arguments of a plain call they might not be. These may form circles even in a graph
			// that runs.
			data_connections.append_array(Array{ first + reader.take(count), reader.take(3), first + reader.take(count), reader.take(4) });
		}
		Dictionary function;
		// The last function is "f", so that one exists in every script, and "g" comes before it
		// when there are two.
		function["name"] = i == 1 ? "f" : "g";
		function["nodes"] = nodes;
		function["sequence_connections"] = sequence_connections;
		function["data_connections"] = data_connections;
		functions.push_back(function);
	}
	Dictionary variable;
	variable["name"] = "n";
	variable["default_value"] = 1;
	Dictionary data;
	data["functions"] = functions;
	data["variables"] = Array{ variable };
	Ref<QNRVisualScript> script;
	script.instance();
	script->set("data", data);
	if (is_run) {
		run(reader, script);
	} else {
		// Attaching the script is all that is done with these graphs; none of their functions is
		// called from here.
		Ref<Reference> object;
		object.instance();
		object->set_script(script);
	}
	// What is stored is read the same.
	const Variant stored = script->get("data");
	// The comparison starts from what the script gave back, not from `data`, so it may drop or
	// change settings the first time, but not the second.
	script->set("data", stored);
	expect(String(script->get("data")) == String(stored));
}
