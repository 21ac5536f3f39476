/*
 * Translates between property paths and the state of a visual shader. The property list names what
 * exists for the current mode and graphs, while `_get` and `_set` take a path apart and reach the
 * same data. Render modes live in two maps of their own, and paths below "nodes/" go through
 * `NodeProperty`, which both directions share. A new kind of property therefore needs a place in
 * all three methods.
 */
#include "scene/shader_graph/visual_shader_node_expression.h"
#include "servers/visual/shader_language/shader_types.h"

// A shader is stored as properties: "mode", the render modes, and "nodes/fragment/5/position" or "nodes/fragment/connections". They are
// set in the order in which they are listed, so that everything finds what it needs.

// What nodes with ports of their own keep outside of their own properties.
enum NodeField : int {
	// The values are indices into `FIELDS` in `NodeProperty`, so both have to keep the same order.
	FIELD_NONE,
	FIELD_NODE,
	FIELD_POSITION,
	FIELD_SIZE,
	FIELD_INPUT_PORTS,
	FIELD_OUTPUT_PORTS,
	FIELD_EXPRESSION,
};

// A path below "nodes/", taken apart. "nodes/fragment/5/position" gives the fragment type, id 5
// and `FIELD_POSITION`.
struct NodeProperty {
	VisualShader::Type type = VisualShader::TYPE_VERTEX;
	int id = 0;
	// To be tested before the other members, since a path to connections has neither an id nor a
	// field.
	bool is_connections = false;
	// Stays `FIELD_NONE` for an unknown field, which `_get` and `_set` answer with false.
	NodeField field = FIELD_NONE;

	explicit NodeProperty(const String &p_path) {
		static constexpr const char *FIELDS[] = { "", "node", "position", "size", "input_ports", "output_ports", "expression" };
		const String type_name = p_path.get_slicec('/', 1), key = p_path.get_slicec('/', 2), field_name = p_path.get_slicec('/', 3);
		// A name that matches no function leaves the type at vertex.
		for (int i = 0; i < VisualShader::TYPE_MAX; ++i) {
			if (type_name == VisualShader::type_names[i]) {
				type = VisualShader::Type(i);
			}
		}
		is_connections = key == "connections";
		id = key.to_int();
		for (int i = FIELD_NODE; i <= FIELD_EXPRESSION; ++i) {
			if (field_name == FIELDS[i]) {
				field = NodeField(i);
			}
		}
	}
};

// The rest of "modes/blend" and the like.
static String get_render_mode_name(const String &p_path) { return p_path.get_slicec('/', 1); }

void VisualShader::_get_property_list(List<PropertyInfo> *p_list) const {
	p_list->push_back(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Spatial,CanvasItem,Particles"));

	// Options and flags are listed in the order of their names.
	Map<String, String> options;
	Set<String> flags;
	for (const String name : ShaderTypes::get_singleton()->get_modes(VisualServer::ShaderMode(shader_mode))) {
		// A mode that starts with the prefix of a group is one choice among several. One without a
		// group can be switched on by itself and becomes a flag.
		const RenderModeGroup *group = std::find_if(std::begin(render_mode_groups), std::end(render_mode_groups),
				[&](const RenderModeGroup &p_group) { return name.begins_with(p_group.prefix); });
		if (group == std::end(render_mode_groups)) {
			flags.insert(name);
			continue;
		}
		String &list = options[group->prefix];
		// "blend_mix" followed by "blend_add" gives the list "mix,add" under "blend", so the
		// stored number 1 means "add". The order in which the modes arrive thus decides what a
		// number means.
		list += (list.empty() ? "" : ",") + name.replace_first(String(group->prefix) + "_", "");
	}
	for (const auto &[prefix, list] : options) {
		p_list->push_back(PropertyInfo(Variant::INT, "modes/" + prefix, PROPERTY_HINT_ENUM, list));
	}
	for (const String &flag : flags) {
		p_list->push_back(PropertyInfo(Variant::BOOL, "flags/" + flag));
	}

	for (int i = 0; i < TYPE_MAX; ++i) {
		const String graph_path = "nodes/" + String(type_names[i]) + "/";
		for (const auto &[id, node] : graphs[i].nodes) {
			const String path = graph_path + itos(id) + "/";
			const auto add = [&](Variant::Type p_type, const char *p_field) {
				p_list->push_back(PropertyInfo(p_type, path + p_field, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
			};
			// The output node gets no "node" entry, only a position. For the others, the usage
			// flag gives a duplicated shader nodes of its own instead of shared ones.
			if (id != NODE_ID_OUTPUT) {
				p_list->push_back(PropertyInfo(Variant::OBJECT, path + "node", PROPERTY_HINT_RESOURCE_TYPE, "VisualShaderNode",
						PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE));
			}
			add(Variant::VECTOR2, "position");
			// These come after "node" because `_set` looks the node up by its id and can fill in
			// the fields only once it is there.
			if (Object::cast_to<VisualShaderNodeGroupBase>(node.node.ptr())) {
				add(Variant::VECTOR2, "size");
				add(Variant::STRING, "input_ports");
				add(Variant::STRING, "output_ports");
			}
			if (Object::cast_to<VisualShaderNodeExpression>(node.node.ptr())) {
				add(Variant::STRING, "expression");
			}
		}
		// Follows all nodes of the graph, since each connection names two of them by id.
		p_list->push_back(
				PropertyInfo(Variant::POOL_INT_ARRAY, graph_path + "connections", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
	}
}

bool VisualShader::_get(const StringName &p_name, Variant &r_value) const {
	const String path = p_name;
	if (path == "mode") {
		r_value = get_mode();
		return true;
	}
	if (path.begins_with("flags/")) {
		r_value = mode_flags.has(get_render_mode_name(path));
		return true;
	}
	if (path.begins_with("modes/")) {
		// A group without an entry counts as 0, its first option. `_set` relies on this when it
		// drops zeros.
		const int *choice = mode_choices.getptr(get_render_mode_name(path));
		r_value = choice ? *choice : 0;
		return true;
	}
	if (!path.begins_with("nodes/")) {
		return false;
	}

	const NodeProperty property(path);
	const TypeGraph &graph = graphs[property.type];
	if (property.is_connections) {
		// Four numbers per connection, in the order that `_set` reads back. A link from port 0 of
		// node 2 to port 1 of node 0 is stored as 2, 0, 0, 1.
		Vector<int> values;
		for (const Connection &connection : graph.connections) {
			for (const int value : { connection.from_node, connection.from_port, connection.to_node, connection.to_port }) {
				values.push_back(value);
			}
		}
		r_value = values;
		return true;
	}
	if (property.field == FIELD_NODE) {
		r_value = get_node(property.type, property.id);
		return true;
	}
	if (property.field == FIELD_POSITION) {
		r_value = get_node_position(property.type, property.id);
		return true;
	}
	const auto *node = graph.nodes.find(property.id);
	// Null for an unknown id and for a node whose ports are fixed. None of the group fields then
	// applies, and the property counts as not found.
	const VisualShaderNodeGroupBase *group = node ? Object::cast_to<VisualShaderNodeGroupBase>(node->value().node.ptr()) : nullptr;
	const VisualShaderNodeExpression *expression = Object::cast_to<VisualShaderNodeExpression>(group);
	if (group && property.field == FIELD_SIZE) {
		r_value = group->get_size();
	} else if (group && property.field == FIELD_INPUT_PORTS) {
		r_value = group->get_inputs();
	} else if (group && property.field == FIELD_OUTPUT_PORTS) {
		r_value = group->get_outputs();
	} else if (expression && property.field == FIELD_EXPRESSION) {
		r_value = expression->get_expression();
	} else {
		return false;
	}
	return true;
}

bool VisualShader::_set(const StringName &p_name, const Variant &p_value) {
	const String path = p_name;
	if (path == "mode") {
		set_mode(Mode(int(p_value)));
		return true;
	}
	if (path.begins_with("flags/")) {
		if (p_value) {
			mode_flags.insert(get_render_mode_name(path));
		} else {
			mode_flags.erase(get_render_mode_name(path));
		}
		// The maps are changed directly here, so the update has to be requested by hand. The same
		// goes for the choices below.
		_queue_update();
		return true;
	}
	if (path.begins_with("modes/")) {
		const int choice = p_value;
		// Zero is what `_get` reports for a missing entry, so it is erased instead of stored.
		if (choice != 0) {
			mode_choices[get_render_mode_name(path)] = choice;
		} else {
			mode_choices.erase(get_render_mode_name(path));
		}
		_queue_update();
		return true;
	}
	if (!path.begins_with("nodes/")) {
		return false;
	}

	const NodeProperty property(path);
	if (property.is_connections) {
		const Vector<int> values = p_value;
		// Takes whole groups of four only, so 8 values make two connections. An array of any other
		// length adds nothing, but the property still counts as handled.
		if (values.size() % 4 == 0) {
			for (int i = 0; i < values.size(); i += 4) {
				connect_nodes_forced(property.type, values[i], values[i + 1], values[i + 2], values[i + 3]);
			}
		}
		return true;
	}
	if (property.field == FIELD_NODE) {
		// The node starts at the origin, and the "position" that is listed after it moves it to
		// its place. The id from the path is kept, because connections refer to it.
		add_node(property.type, p_value, Vector2(), property.id);
		return true;
	}
	if (property.field == FIELD_POSITION) {
		set_node_position(property.type, property.id, p_value);
		return true;
	}
	// Finds only nodes that have been added already, so a size or port list that arrives before
	// its node is refused with false.
	auto *node = graphs[property.type].nodes.find(property.id);
	VisualShaderNodeGroupBase *group = node ? Object::cast_to<VisualShaderNodeGroupBase>(node->value().node.ptr()) : nullptr;
	VisualShaderNodeExpression *expression = Object::cast_to<VisualShaderNodeExpression>(group);
	if (group && property.field == FIELD_SIZE) {
		group->set_size(p_value);
	} else if (group && property.field == FIELD_INPUT_PORTS) {
		group->set_inputs(p_value);
	} else if (group && property.field == FIELD_OUTPUT_PORTS) {
		group->set_outputs(p_value);
	} else if (expression && property.field == FIELD_EXPRESSION) {
		expression->set_expression(p_value);
	} else {
		return false;
	}
	return true;
}
