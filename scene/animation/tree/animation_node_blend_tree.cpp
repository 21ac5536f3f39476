/*
 * Keeps a graph of named nodes, where each node lists for every input the name of the node that
 * feeds it, or an empty name. Edits clear or rewrite the names of nodes that go or are renamed,
 * and connect_node refuses loops and a second use of the same source. process starts at the
 * built-in output node, which cannot be added, renamed or removed. Loading through _set uses
 * add_node and connect_node as well, so the nodes have to come before the connections.
 */
#include "scene/animation/tree/animation_node_blend_tree.h"

#include "core/object/class_db.h"

// The output exists from the start with a single input, and process looks it up without a check.
AnimationNodeBlendTree::AnimationNodeBlendTree() {
	Node node;
	node.node = Ref<AnimationNode>(memnew(AnimationNodeOutput));
	node.position = Vector2(300, 150);
	node.connections.resize(1);
	nodes[output] = node;
}

// Sorting gives the children and the listed properties the same order, whatever order the map has.
Vector<StringName> AnimationNodeBlendTree::_get_sorted_names() const {
	Vector<StringName> names;
	for (const auto &[name, node] : nodes) {
		names.push_back(name);
	}
	names.sort_custom<StringName::AlphCompare>();
	return names;
}

void AnimationNodeBlendTree::add_node(const StringName &p_name, const Ref<AnimationNode> &p_node, const Vector2 &p_position) {
	FAIL_IF(nodes.has(p_name));
	FAIL_IF(p_node.is_null());
	FAIL_IF(p_name == output);
	// A slash would break property paths such as "nodes/walk/node", which _set and _get split at
	// slashes.
	FAIL_IF(String(p_name).find("/") != -1);
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	Node node;
	node.node = p_node;
	node.position = p_position;
	// One empty name for each input, meaning that nothing feeds it yet.
	node.connections.resize(p_node->get_input_count());
	nodes[p_name] = node;
	emit_changed();
	_tree_changed();
	p_node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	// The name is bound to the signal so that _node_changed knows whose inputs to resize.
	p_node->connect("changed", this, "_node_changed", { p_name }, CONNECT_REFERENCE_COUNTED);
}

Ref<AnimationNode> AnimationNodeBlendTree::get_node(const StringName &p_name) const {
	FAIL_IF_V(!nodes.has(p_name), Ref<AnimationNode>());
	return nodes[p_name].node;
}

void AnimationNodeBlendTree::remove_node(const StringName &p_name) {
	FAIL_IF(!nodes.has(p_name));
	FAIL_IF(p_name == output);
	const Ref<AnimationNode> removed = nodes[p_name].node;
	removed->disconnect("tree_changed", this, "_tree_changed");
	removed->disconnect("changed", this, "_node_changed");
	nodes.erase(p_name);
	// Inputs fed by the removed node become empty, so that no connection names a node that is
	// gone.
	for (auto &[name, node] : nodes) {
		for (int i = 0; i < node.connections.size(); ++i) {
			if (node.connections[i] == p_name) {
				node.connections.write[i] = StringName();
			}
		}
	}
	emit_changed();
	_tree_changed();
}

// Moves the entry to a new key with its position and inputs, then rewrites the name wherever the
// node feeds another.
void AnimationNodeBlendTree::rename_node(const StringName &p_name, const StringName &p_new_name) {
	FAIL_IF(!nodes.has(p_name));
	FAIL_IF(nodes.has(p_new_name));
	FAIL_IF(p_name == output);
	FAIL_IF(p_new_name == output);
	FAIL_IF(String(p_new_name).find("/") != -1);
	const Node renamed = nodes[p_name];
	// This connection carries the old name, so it is made anew below with the new one.
	// "tree_changed" carries no name and can stay.
	renamed.node->disconnect("changed", this, "_node_changed");
	nodes.erase(p_name);
	nodes[p_new_name] = renamed;
	for (auto &[name, node] : nodes) {
		for (int i = 0; i < node.connections.size(); ++i) {
			if (node.connections[i] == p_name) {
				node.connections.write[i] = p_new_name;
			}
		}
	}
	renamed.node->connect("changed", this, "_node_changed", { p_new_name }, CONNECT_REFERENCE_COUNTED);
	_tree_changed();
}

// Searches the whole map for the same reference; a node that is not in it is an error and gives an
// empty name.
StringName AnimationNodeBlendTree::get_node_name(const Ref<AnimationNode> &p_node) const {
	for (const auto &[name, node] : nodes) {
		if (node.node == p_node) {
			return name;
		}
	}
	FAIL_NOW_V(StringName());
}

Vector<StringName> AnimationNodeBlendTree::get_node_connection_array(const StringName &p_name) const {
	FAIL_IF_V(!nodes.has(p_name), Vector<StringName>());
	return nodes[p_name].connections;
}

// Follows the inputs upwards from p_node until it meets p_source; a node counts as fed by itself.
// It comes to an end because connect_node lets no loop in. Unused inputs drop out through has().
bool AnimationNodeBlendTree::_is_fed_by(const StringName &p_node, const StringName &p_source) const {
	if (p_node == p_source) {
		return true;
	}
	for (const StringName &name : nodes[p_node].connections) {
		if (nodes.has(name) && _is_fed_by(name, p_source)) {
			return true;
		}
	}
	return false;
}

// p_output_node is the source and p_input_node the receiver. A source already at that input is
// replaced.
void AnimationNodeBlendTree::connect_node(const StringName &p_input_node, int p_input_index, const StringName &p_output_node) {
	FAIL_IF(!nodes.has(p_output_node));
	FAIL_IF(!nodes.has(p_input_node));
	FAIL_IF(p_output_node == output);
	FAIL_IF(p_input_node == p_output_node);
	FAIL_INDEX(p_input_index, nodes[p_input_node].connections.size());
	// A node that feeds any input already is refused, even if it is this same input, and has to be
	// disconnected first.
	for (const auto &[name, node] : nodes) {
		for (const StringName &output : node.connections) {
			FAIL_IF(output == p_output_node);
		}
	}
	// If "walk" feeds "blend", feeding "walk" from "blend" is refused, because the search up from
	// "blend" reaches "walk".
	FAIL_IF(_is_fed_by(p_output_node, p_input_node), "The nodes would feed each other.");
	nodes[p_input_node].connections.write[p_input_index] = p_output_node;
	emit_changed();
}

void AnimationNodeBlendTree::disconnect_node(const StringName &p_node, int p_input_index) {
	FAIL_IF(!nodes.has(p_node));
	FAIL_INDEX(p_input_index, nodes[p_node].connections.size());
	nodes[p_node].connections.write[p_input_index] = StringName();
}

void AnimationNodeBlendTree::set_node_position(const StringName &p_node, const Vector2 &p_position) {
	FAIL_IF(!nodes.has(p_node));
	nodes[p_node].position = p_position;
}

Vector2 AnimationNodeBlendTree::get_node_position(const StringName &p_node) const {
	FAIL_IF_V(!nodes.has(p_node), Vector2());
	return nodes[p_node].position;
}

// Runs when a node reports a change, with the name bound to the signal. Fewer inputs drop the last
// connections; more inputs add empty ones.
void AnimationNodeBlendTree::_node_changed(const StringName &p_node) {
	FAIL_IF(!nodes.has(p_node));
	nodes[p_node].connections.resize(nodes[p_node].node->get_input_count());
}

float AnimationNodeBlendTree::process(float p_time, bool p_seek) {
	// A copy, so the connections passed on stay as they are even if the graph is edited during the
	// call.
	const Node node = nodes[output];
	return _blend_node(output, node.connections, this, node.node, p_time, p_seek, 1);
}

void AnimationNodeBlendTree::get_child_nodes(List<ChildNode> *r_child_nodes) const {
	for (const StringName &name : _get_sorted_names()) {
		r_child_nodes->push_back({ name, nodes[name].node });
	}
}

// Stored form: the nodes, then triples of an input's node, its index, and what feeds it.

bool AnimationNodeBlendTree::_set(const StringName &p_name, const Variant &p_value) {
	const String path = p_name;
	if (path.begins_with("nodes/")) {
		// In "nodes/walk/position" part 1 is "walk" and part 2 is "position".
		const String name = path.get_slicec('/', 1);
		const String what = path.get_slicec('/', 2);
		if (what == "node") {
			const Ref<AnimationNode> node = p_value;
			// A null node is skipped, yet the property counts as handled.
			if (node.is_valid()) {
				add_node(name, node);
			}
		} else if (what == "position") {
			// The position of an unknown name is dropped, so a node has to be set before its
			// position. The output is there from the constructor.
			if (nodes.has(name)) {
				nodes[name].position = p_value;
			}
		} else {
			return false;
		}
		return true;
	}
	if (path != "node_connections") {
		return false;
	}
	const Array conns = p_value;
	FAIL_IF_V(conns.size() % 3 != 0, false);
	for (int i = 0; i < conns.size(); i += 3) {
		// The triple "blend", 1, "walk" makes "walk" feed input 1 of "blend".
		connect_node(conns[i], conns[i + 1], conns[i + 2]);
	}
	return true;
}

bool AnimationNodeBlendTree::_get(const StringName &p_name, Variant &r_value) const {
	const String path = p_name;
	if (path.begins_with("nodes/")) {
		const Map<StringName, Node>::Element *node = nodes.find(path.get_slicec('/', 1));
		const String what = path.get_slicec('/', 2);
		if (!node || (what != "node" && what != "position")) {
			return false;
		}
		r_value = what == "node" ? Variant(node->value().node) : Variant(node->value().position);
		return true;
	}
	if (path != "node_connections") {
		return false;
	}
	Array conns;
	for (const auto &[name, node] : nodes) {
		for (int i = 0; i < node.connections.size(); ++i) {
			// Only inputs in use are stored; the index in each triple keeps the gaps between them.
			if (node.connections[i] != StringName()) {
				conns.push_back(String(name));
				conns.push_back(i);
				conns.push_back(String(node.connections[i]));
			}
		}
	}
	r_value = conns;
	return true;
}

void AnimationNodeBlendTree::_get_property_list(List<PropertyInfo> *p_list) const {
	for (const StringName &name : _get_sorted_names()) {
		const String prefix = "nodes/" + String(name) + "/";
		// The constructor makes the output's node and add_node refuses its name, so only its
		// position is listed.
		if (name != output) {
			p_list->push_back(
					PropertyInfo(Variant::OBJECT, prefix + "node", PROPERTY_HINT_RESOURCE_TYPE, "AnimationNode", PROPERTY_USAGE_NOEDITOR));
		}
		p_list->push_back(PropertyInfo(Variant::VECTOR2, prefix + "position", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
	}
	// Listed last, so that properties set in this order find all nodes in place when connect_node
	// looks them up.
	p_list->push_back(PropertyInfo(Variant::ARRAY, "node_connections", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
}

void AnimationNodeBlendTree::_bind_methods() {
	ClassDB::bind_method({ "add_node", "name", "node", "position" }, &AnimationNodeBlendTree::add_node, Vector2());
	ClassDB::bind_method({ "get_node", "name" }, &AnimationNodeBlendTree::get_node);
	ClassDB::bind_method({ "remove_node", "name" }, &AnimationNodeBlendTree::remove_node);
	ClassDB::bind_method({ "rename_node", "name", "new_name" }, &AnimationNodeBlendTree::rename_node);
	ClassDB::bind_method({ "has_node", "name" }, &AnimationNodeBlendTree::has_node);
	ClassDB::bind_method({ "connect_node", "input_node", "input_index", "output_node" }, &AnimationNodeBlendTree::connect_node);
	ClassDB::bind_method({ "disconnect_node", "input_node", "input_index" }, &AnimationNodeBlendTree::disconnect_node);
	ClassDB::bind_method({ "set_node_position", "name", "position" }, &AnimationNodeBlendTree::set_node_position);
	ClassDB::bind_method({ "get_node_position", "name" }, &AnimationNodeBlendTree::get_node_position);
	ClassDB::bind_method({ "set_graph_offset", "offset" }, &AnimationNodeBlendTree::set_graph_offset);
	ClassDB::bind_method({ "get_graph_offset" }, &AnimationNodeBlendTree::get_graph_offset);
	// The signals call this and _node_changed by name, so both must be bound. The cast picks the
	// overload without arguments.
	ClassDB::bind_method({ "_tree_changed" }, static_cast<void (AnimationNodeBlendTree::*)()>(&AnimationNodeBlendTree::_tree_changed));
	ClassDB::bind_method({ "_node_changed", "node" }, &AnimationNodeBlendTree::_node_changed);

	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "graph_offset", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_graph_offset",
			"get_graph_offset");

	BIND_CONSTANT(CONNECTION_OK);
	BIND_CONSTANT(CONNECTION_ERROR_NO_INPUT);
	BIND_CONSTANT(CONNECTION_ERROR_NO_INPUT_INDEX);
	BIND_CONSTANT(CONNECTION_ERROR_NO_OUTPUT);
	BIND_CONSTANT(CONNECTION_ERROR_SAME_NODE);
	BIND_CONSTANT(CONNECTION_ERROR_CONNECTION_EXISTS);
}
