/*
 * Keeps one graph of nodes and connections for each shader type, and marks the generated code as
 * stale when a graph changes. Edits go through _connect and _disconnect_if, which also keep the
 * marks that nodes carry about their used ports in step with the connection lists. Both end in
 * _queue_update, which gathers many edits into one call of _update_shader. Nodes report their own
 * changes by signals that add_node connects and remove_node takes away again. Moving a node
 * changes only its position and causes no update.
 */
#include "scene/shader_graph/visual_shader.h"

#include "core/object/class_db.h"
#include "scene/shader_graph/visual_shader_node_builtins.h"
#include "scene/shader_graph/visual_shader_node_custom.h"
#include "scene/shader_graph/visual_shader_node_uniform.h"

VisualShader::VisualShader() {
	// Every graph has its output node from the start, so get_valid_node_id can count on a last
	// node.
	for (int i = 0; i < TYPE_MAX; ++i) {
		const Ref<VisualShaderNodeOutput> output(memnew(VisualShaderNodeOutput));
		output->shader_type = Type(i);
		output->shader_mode = shader_mode;
		graphs[i].nodes[NODE_ID_OUTPUT] = { output, Vector2(400, 150) };
	}
}

VisualShader::~VisualShader() = default;

void VisualShader::_queue_update() {
	// Reads the old state and marks the code in one step. Of three edits in a row, the first finds
	// CODE_CURRENT and goes on; the other two find CODE_STALE and return, because an update is
	// already on its way.
	const CodeState old_state = code_state.exchange(CODE_STALE);
	if (old_state == CODE_STALE) {
		return;
	}
	if (Thread::is_main_thread()) {
		// Runs later from the message queue, when the edits of the present call are done.
		call_deferred("_update_shader");
	} else if (old_state == CODE_CURRENT) {
		// The main thread would read the graph while this one still changes it.
		_update_shader();
	}
}

void VisualShader::set_mode(Mode p_mode) {
	FAIL_INDEX(p_mode, Mode::MODE_MAX, vformat("Invalid shader mode: %d.", p_mode));
	if (shader_mode == p_mode) {
		return;
	}
	// One update for all that follows.
	const CodeState old_state = code_state.exchange(CODE_STALE);
	// What was gathered here belongs to the former mode.
	mode_choices.clear();
	mode_flags.clear();
	shader_mode = p_mode;
	for (TypeGraph &graph : graphs) {
		Set<int> bound_to_mode;
		for (auto &[id, node] : graph.nodes) {
			if (VisualShaderNodeInput *input = Object::cast_to<VisualShaderNodeInput>(node.node.ptr())) {
				input->shader_mode = p_mode;
				bound_to_mode.insert(id);
			} else if (VisualShaderNodeOutput *output = Object::cast_to<VisualShaderNodeOutput>(node.node.ptr())) {
				output->shader_mode = p_mode;
				bound_to_mode.insert(id);
			}
		}
		// Input and output nodes are bound to the mode, so connections at either end of them are
		// dropped. Those between other nodes stay.
		_disconnect_if(graph, [&](const Connection &p_connection) {
			return bound_to_mode.has(p_connection.from_node) || bound_to_mode.has(p_connection.to_node);
		});
	}
	// Puts back the state from before, or else _queue_update would find CODE_STALE, take an update
	// for pending and do nothing. If the code was stale before this call, an update really is
	// pending and nothing more is needed.
	code_state = old_state;
	_queue_update();
}

// Nodes

void VisualShader::add_node(Type p_type, const Ref<VisualShaderNode> &p_node, const Vector2 &p_position, int p_id) {
	FAIL_IF(p_node.is_null());
	// Ids below 2 are reserved; remove_node refuses them too, and get_valid_node_id never hands
	// them out.
	FAIL_IF(p_id < 2);
	FAIL_INDEX(p_type, TYPE_MAX);
	TypeGraph *g = &graphs[p_type];
	FAIL_IF(g->nodes.has(p_id));

	const Ref<VisualShaderNodeUniform> uniform = p_node;
	if (uniform.is_valid()) {
		// The name has to be unique across the graphs of all shader types, not only this one.
		uniform->set_uniform_name(validate_uniform_name(uniform->get_uniform_name(), uniform));
	}
	if (VisualShaderNodeInput *input = Object::cast_to<VisualShaderNodeInput>(p_node.ptr())) {
		input->shader_mode = shader_mode;
		input->shader_type = p_type;
		// Type and id are bound to the signal, so that _input_type_changed knows which node of
		// which graph it came from.
		input->connect("input_type_changed", this, "_input_type_changed", { p_type, p_id });
	}
	p_node->connect("changed", this, "_queue_update");
	if (VisualShaderNodeCustom *custom = Object::cast_to<VisualShaderNodeCustom>(p_node.ptr())) {
		custom->update_ports();
	}
	g->nodes[p_id] = { p_node, p_position };
	_queue_update();
}

void VisualShader::remove_node(Type p_type, int p_id) {
	FAIL_INDEX(p_type, TYPE_MAX);
	FAIL_IF(p_id < 2);
	TypeGraph *g = &graphs[p_type];
	FAIL_IF(!g->nodes.has(p_id));

	// This reference keeps the node alive after it is erased from the map below.
	const Ref<VisualShaderNode> node = g->nodes[p_id].node;
	const auto disconnect_signal = [&](const char *p_signal, const char *p_method) {
		// A node that was added twice has one connection for both.
		if (node->is_connected(p_signal, this, p_method)) {
			node->disconnect(p_signal, this, p_method);
		}
	};
	if (Object::cast_to<VisualShaderNodeInput>(node.ptr())) {
		disconnect_signal("input_type_changed", "_input_type_changed");
	}
	disconnect_signal("changed", "_queue_update");
	g->nodes.erase(p_id);
	// Cleared by hand, because _refresh_connection_marks only visits nodes that are still in a
	// graph.
	node->connected_inputs.clear();
	node->output_connection_counts.clear();
	_disconnect_if(*g, [p_id](const Connection &p_connection) { return p_connection.from_node == p_id || p_connection.to_node == p_id; });
	_queue_update();
}

Ref<VisualShaderNode> VisualShader::get_node(Type p_type, int p_id) const {
	FAIL_INDEX_V(p_type, TYPE_MAX, Ref<VisualShaderNode>());
	const TypeGraph *g = &graphs[p_type];
	FAIL_IF_V(!g->nodes.has(p_id), Ref<VisualShaderNode>());
	return g->nodes[p_id].node;
}

void VisualShader::set_node_position(Type p_type, int p_id, const Vector2 &p_position) {
	FAIL_INDEX(p_type, TYPE_MAX);
	TypeGraph *g = &graphs[p_type];
	FAIL_IF(!g->nodes.has(p_id));
	g->nodes[p_id].position = p_position;
}

Vector2 VisualShader::get_node_position(Type p_type, int p_id) const {
	FAIL_INDEX_V(p_type, TYPE_MAX, Vector2());
	const TypeGraph *g = &graphs[p_type];
	FAIL_IF_V(!g->nodes.has(p_id), Vector2());
	return g->nodes[p_id].position;
}

Vector<int> VisualShader::get_node_list(Type p_type) const {
	FAIL_INDEX_V(p_type, TYPE_MAX, Vector<int>());
	Vector<int> ids;
	for (const auto &[id, node] : graphs[p_type].nodes) {
		ids.push_back(id);
	}
	return ids;
}

int VisualShader::get_valid_node_id(Type p_type) const {
	FAIL_INDEX_V(p_type, TYPE_MAX, NODE_ID_INVALID);
	// The map is ordered by id, so the last key is the highest: 7 gives 8, even if 3 is free. The
	// highest possible int has no successor, and the result is then NODE_ID_INVALID.
	const int last = graphs[p_type].nodes.back()->key();
	return last == INT32_MAX ? NODE_ID_INVALID : MAX(2, last + 1);
}

String VisualShader::validate_uniform_name(const String &p_name, const Ref<VisualShaderNodeUniform> &p_uniform) const {
	const auto is_letter = [](CharType p_char) { return (p_char >= 'A' && p_char <= 'Z') || (p_char >= 'a' && p_char <= 'z'); };
	const auto is_digit = [](CharType p_char) { return p_char >= '0' && p_char <= '9'; };
	String name;
	for (int i = 0; i < p_name.length(); ++i) {
		const CharType character = p_name[i];
		// A name has to begin with an ASCII letter. Digits, underscores and spaces before the
		// first letter are dropped, later spaces become underscores, and other characters vanish:
		// "2 my tex!" becomes "my_tex".
		if (is_letter(character) || (!name.empty() && (is_digit(character) || character == '_'))) {
			name += character;
		} else if (!name.empty() && character == ' ') {
			name += '_';
		}
	}
	// Nothing usable was left, so the caption of the node serves as the name.
	if (name.empty()) {
		name = p_uniform->get_caption();
	}

	Set<String> taken;
	for (const TypeGraph &graph : graphs) {
		for (const auto &[id, node] : graph.nodes) {
			const VisualShaderNodeUniform *other = Object::cast_to<VisualShaderNodeUniform>(node.node.ptr());
			// The node itself is skipped, so that checking its present name again doesn't count as
			// a clash.
			if (other && other != p_uniform.ptr()) {
				taken.insert(other->get_uniform_name());
			}
		}
	}
	// The old number is stripped before a new one is added: if "color" and "color2" are taken, the
	// tries are "color2" and then "color3". Counting starts at 2 whatever number the name had, so
	// a taken "tex10" is tried as "tex2".
	for (int attempt = 2; taken.has(name); ++attempt) {
		name = name.rstrip("0123456789");
		FAIL_IF_V(name == String(), String());
		name += itos(attempt);
	}
	return name;
}

// Connections

// Scalars, vectors and booleans turn into each other.
static bool is_port_types_compatible(VisualShaderNode::PortType p_a, VisualShaderNode::PortType p_b) {
	// Port types 0, 1 and 2 all become 0, while 3 becomes 1 and 4 becomes 2. So the first three
	// fit each other, and a later type fits only itself. This depends on the order of the enum.
	return MAX(0, p_a - 2) == MAX(0, p_b - 2);
}

// Does no checks of its own: both nodes must be in the graph, and the ports must exist.
void VisualShader::_connect(TypeGraph &p_graph, const Connection &p_connection) {
	p_graph.connections.push_back(p_connection);
	// Outputs are counted because one of them may feed several inputs; for an input it is enough
	// to know that it is connected.
	++p_graph.nodes[p_connection.from_node].node->output_connection_counts[p_connection.from_port];
	p_graph.nodes[p_connection.to_node].node->set_input_connected(p_connection.to_port, true);
	_queue_update();
}

template <typename Condition>
void VisualShader::_disconnect_if(TypeGraph &p_graph, Condition p_condition) {
	bool is_changed = false;
	for (auto *connection = p_graph.connections.front(); connection;) {
		// Fetched before the erase, which destroys the element and its link to the next.
		auto *next = connection->next();
		if (p_condition(connection->get())) {
			connection->erase();
			is_changed = true;
		}
		connection = next;
	}
	if (is_changed) {
		// Computed anew once after the loop, when the list holds only what remains.
		_refresh_connection_marks();
		_queue_update();
	}
}

// From all connections: several may end in one port, and a node may stand in several places.
void VisualShader::_refresh_connection_marks() {
	for (TypeGraph &graph : graphs) {
		for (auto &[id, node] : graph.nodes) {
			node.node->connected_inputs.clear();
			node.node->output_connection_counts.clear();
		}
	}
	// A second pass, after the marks in all graphs are cleared. If both were done graph by graph,
	// a node standing in two graphs would lose the marks of the first when the second is cleared.
	for (TypeGraph &graph : graphs) {
		for (const Connection &connection : graph.connections) {
			++graph.nodes[connection.from_node].node->output_connection_counts[connection.from_port];
			graph.nodes[connection.to_node].node->set_input_connected(connection.to_port, true);
		}
	}
}

bool VisualShader::is_node_connection(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port) const {
	FAIL_INDEX_V(p_type, TYPE_MAX, false);
	return graphs[p_type].connections.has(Connection{ p_from_node, p_from_port, p_to_node, p_to_port });
}

// Checks everything before it changes anything. Each node is looked up before its port, since the
// port count comes from the node.
Error VisualShader::connect_nodes(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port) {
	FAIL_INDEX_V(p_type, TYPE_MAX, ERR_CANT_CONNECT);
	TypeGraph *g = &graphs[p_type];
	FAIL_IF_V(!g->nodes.has(p_from_node), ERR_INVALID_PARAMETER);
	FAIL_INDEX_V(p_from_port, g->nodes[p_from_node].node->get_output_port_count(), ERR_INVALID_PARAMETER);
	FAIL_IF_V(!g->nodes.has(p_to_node), ERR_INVALID_PARAMETER);
	FAIL_INDEX_V(p_to_port, g->nodes[p_to_node].node->get_input_port_count(), ERR_INVALID_PARAMETER);
	const VisualShaderNode::PortType from_port_type = g->nodes[p_from_node].node->get_output_port_type(p_from_port);
	const VisualShaderNode::PortType to_port_type = g->nodes[p_to_node].node->get_input_port_type(p_to_port);
	FAIL_IF_V(!is_port_types_compatible(from_port_type, to_port_type), ERR_INVALID_PARAMETER,
			"Incompatible port types (scalar/vec/bool) with transform.");
	const Connection connection = { p_from_node, p_from_port, p_to_node, p_to_port };
	if (g->connections.has(connection)) {
		FAIL_NOW_V(ERR_ALREADY_EXISTS);
	}
	_connect(*g, connection);
	return OK;
}

// Leaves out two checks of connect_nodes: port types needn't fit, and the same connection may be
// added again. Nodes and ports must still exist.
void VisualShader::connect_nodes_forced(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port) {
	FAIL_INDEX(p_type, TYPE_MAX);
	TypeGraph *g = &graphs[p_type];
	FAIL_IF(!g->nodes.has(p_from_node));
	FAIL_INDEX(p_from_port, g->nodes[p_from_node].node->get_output_port_count());
	FAIL_IF(!g->nodes.has(p_to_node));
	FAIL_INDEX(p_to_port, g->nodes[p_to_node].node->get_input_port_count());
	_connect(*g, { p_from_node, p_from_port, p_to_node, p_to_port });
}

void VisualShader::disconnect_nodes(Type p_type, int p_from_node, int p_from_port, int p_to_node, int p_to_port) {
	FAIL_INDEX(p_type, TYPE_MAX);
	const Connection connection = { p_from_node, p_from_port, p_to_node, p_to_port };
	// The first, when it was forced in twice.
	bool is_found = false;
	// The assignment at the end runs only for a match and makes the condition true; from then on
	// `is_found` stops further matches, so a second copy stays.
	_disconnect_if(graphs[p_type], [&](const Connection &p_other) { return !is_found && p_other == connection && (is_found = true); });
}

void VisualShader::_input_type_changed(Type p_type, int p_id) {
	FAIL_INDEX(p_type, TYPE_MAX);
	// Only what leaves the node is dropped, because the type of its output is what has changed.
	_disconnect_if(graphs[p_type], [p_id](const Connection &p_connection) { return p_connection.from_node == p_id; });
}

Array VisualShader::_get_node_connections(Type p_type) const {
	FAIL_INDEX_V(p_type, TYPE_MAX, Array());
	Array connections;
	for (const Connection &connection : graphs[p_type].connections) {
		// Scripts get plain dictionaries, so these keys are part of what they rely on.
		Dictionary dictionary;
		dictionary["from_node"] = connection.from_node;
		dictionary["from_port"] = connection.from_port;
		dictionary["to_node"] = connection.to_node;
		dictionary["to_port"] = connection.to_port;
		connections.push_back(dictionary);
	}
	return connections;
}

void VisualShader::_bind_methods() {
	ClassDB::bind_method({ "set_mode", "mode" }, &VisualShader::set_mode);
	ClassDB::bind_method({ "add_node", "type", "node", "position", "id" }, &VisualShader::add_node);
	ClassDB::bind_method({ "get_node", "type", "id" }, &VisualShader::get_node);
	ClassDB::bind_method({ "set_node_position", "type", "id", "position" }, &VisualShader::set_node_position);
	ClassDB::bind_method({ "get_node_position", "type", "id" }, &VisualShader::get_node_position);
	ClassDB::bind_method({ "get_node_list", "type" }, &VisualShader::get_node_list);
	ClassDB::bind_method({ "get_valid_node_id", "type" }, &VisualShader::get_valid_node_id);
	ClassDB::bind_method({ "remove_node", "type", "id" }, &VisualShader::remove_node);
	ClassDB::bind_method(
			{ "is_node_connection", "type", "from_node", "from_port", "to_node", "to_port" }, &VisualShader::is_node_connection);
	ClassDB::bind_method(
			{ "can_connect_nodes", "type", "from_node", "from_port", "to_node", "to_port" }, &VisualShader::is_node_connection);
	ClassDB::bind_method({ "connect_nodes", "type", "from_node", "from_port", "to_node", "to_port" }, &VisualShader::connect_nodes);
	ClassDB::bind_method({ "disconnect_nodes", "type", "from_node", "from_port", "to_node", "to_port" }, &VisualShader::disconnect_nodes);
	ClassDB::bind_method(
			{ "connect_nodes_forced", "type", "from_node", "from_port", "to_node", "to_port" }, &VisualShader::connect_nodes_forced);
	ClassDB::bind_method({ "get_node_connections", "type" }, &VisualShader::_get_node_connections);
	ClassDB::bind_method({ "set_graph_offset", "offset" }, &VisualShader::set_graph_offset);
	ClassDB::bind_method({ "get_graph_offset" }, &VisualShader::get_graph_offset);
	// This one and the next two are bound because signals and call_deferred reach them by name;
	// the strings used there have to match.
	ClassDB::bind_method({ "_queue_update" }, &VisualShader::_queue_update);
	ClassDB::bind_method({ "_update_shader" }, &VisualShader::_update_shader);
	ClassDB::bind_method({ "_input_type_changed", "type", "id" }, &VisualShader::_input_type_changed);

	// Stored with the resource but not shown in the inspector.
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "graph_offset", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_graph_offset",
			"get_graph_offset");
	ClassDB::set_property_default_value(get_class_static(), "code", "");

	BIND_ENUM_CONSTANT(TYPE_VERTEX);
	BIND_ENUM_CONSTANT(TYPE_FRAGMENT);
	BIND_ENUM_CONSTANT(TYPE_LIGHT);
	BIND_ENUM_CONSTANT(TYPE_MAX);
	BIND_CONSTANT(NODE_ID_INVALID);
	BIND_CONSTANT(NODE_ID_OUTPUT);
}
