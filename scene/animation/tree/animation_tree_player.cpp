/*
 * Keeps the graph of named nodes: adds, renames, joins and removes them, and turns the graph into
 * a Dictionary and back. node_map owns the nodes. A link is held on the receiving side, as the
 * name of the source in inputs, with an empty name for a free input. connect_nodes and remove_node
 * have the graph walked from the output and leave the result in connect_state, while caches_dirty
 * marks the cached tracks as out of date. _get_data and _read_node must agree on their keys.
 */
#include "scene/animation/tree/animation_tree_player.h"

#include "scene/animation/animation_player.h"

// Indexed by NodeType, so the order must follow that enum. These are also the type names in stored
// data, and _set_data gives up on one that it can't find here.
static const char *const TYPE_NAMES[] = { "output", "animation", "oneshot", "mix", "blend2", "blend3", "blend4", "timescale", "timeseek",
	"transition" };

// Makes the output node, as add_node refuses its type. Since remove_node and node_rename refuse
// its name, _test_connections can count on finding it.
AnimationTreePlayer::AnimationTreePlayer() {
	GraphNode *out = memnew(GraphNode);
	out->position = Vector2(40, 40);
	out->inputs.resize(1);
	node_map[out_name] = out;
}

AnimationTreePlayer::~AnimationTreePlayer() {
	for (const auto &[name, node] : node_map) {
		memdelete(node);
	}
}

// The graph.

void AnimationTreePlayer::add_node(NodeType p_type, const StringName &p_node) {
	FAIL_IF(p_type == NODE_OUTPUT);
	FAIL_IF(node_map.has(p_node));
	FAIL_INDEX(p_type, NODE_MAX);
	// In the order of NodeType: NODE_BLEND4, which is 6, gets 4 inputs, and NODE_ANIMATION, which
	// is 1, gets none. A transition starts with one and can be given more.
	constexpr int INPUT_COUNTS[] = { 1, 0, 2, 2, 2, 3, 4, 1, 1, 1 };
	GraphNode *node = memnew(GraphNode);
	node->type = p_type;
	node->inputs.resize(INPUT_COUNTS[p_type]);
	if (p_type == NODE_TIMESCALE) {
		node->amount = 1;
	} else if (p_type == NODE_TRANSITION) {
		node->auto_advance.push_back(false);
	}
	node_map[p_node] = node;
}

// Every input that the source feeds gets the new one.
void AnimationTreePlayer::_clear_source(const StringName &p_source, const StringName &p_new_source) {
	for (const auto &[name, node] : node_map) {
		for (int i = 0; i < node->inputs.size(); ++i) {
			if (node->inputs[i] == p_source) {
				node->inputs.write[i] = p_new_source;
			}
		}
	}
}

// Inputs refer to nodes by name, so they are rewritten along with the key. The GraphNode stays at
// its address, so its settings and pointers to it survive.
Error AnimationTreePlayer::node_rename(const StringName &p_node, const StringName &p_new_name) {
	if (p_new_name == p_node) {
		return OK;
	}
	FAIL_IF_V(!node_map.has(p_node), ERR_ALREADY_EXISTS);
	FAIL_IF_V(node_map.has(p_new_name), ERR_ALREADY_EXISTS);
	FAIL_IF_V(p_new_name == StringName(), ERR_INVALID_DATA);
	FAIL_IF_V(p_node == out_name, ERR_INVALID_DATA);
	_clear_source(p_node, p_new_name);
	GraphNode *node = node_map[p_node];
	node_map.erase(p_node);
	node_map[p_new_name] = node;
	return OK;
}

void AnimationTreePlayer::remove_node(const StringName &p_node) {
	FAIL_IF(!node_map.has(p_node));
	FAIL_IF(p_node == out_name, "Node 0 (output) can't be removed.");
	// Comes before the node goes, so that no input is left with a name that _cycle_test can't
	// find.
	_clear_source(p_node);
	GraphNode *node = node_map[p_node];
	node_map.erase(p_node);
	memdelete(node);
	_test_connections();
	caches_dirty = true;
}

AnimationTreePlayer::NodeType AnimationTreePlayer::node_get_type(const StringName &p_node) const {
	FAIL_IF_V(!node_map.has(p_node), NODE_OUTPUT);
	return node_map[p_node]->type;
}

int AnimationTreePlayer::node_get_input_count(const StringName &p_node) const {
	FAIL_IF_V(!node_map.has(p_node), -1);
	return node_map[p_node]->inputs.size();
}

// An empty name means a free input, but also an unknown node or an input out of range.
StringName AnimationTreePlayer::node_get_input_source(const StringName &p_node, int p_input) const {
	FAIL_IF_V(!node_map.has(p_node), StringName());
	FAIL_INDEX_V(p_input, node_map[p_node]->inputs.size(), StringName());
	return node_map[p_node]->inputs[p_input];
}

void AnimationTreePlayer::node_set_position(const StringName &p_node, const Vector2 &p_position) {
	FAIL_IF(!node_map.has(p_node));
	node_map[p_node]->position = p_position;
}

Vector2 AnimationTreePlayer::node_get_position(const StringName &p_node) const {
	FAIL_IF_V(!node_map.has(p_node), Vector2());
	return node_map[p_node]->position;
}

PoolStringArray AnimationTreePlayer::get_node_list() const {
	PoolStringArray names;
	for (const auto &[name, node] : node_map) {
		names.push_back(name);
	}
	return names;
}

// Walks from a node through its inputs, depth first. The first input that isn't OK settles the
// result, so a free input 0 hides a loop behind input 1. The marks must be cleared beforehand, as
// _test_connections does.
AnimationTreePlayer::ConnectState AnimationTreePlayer::_cycle_test(const StringName &p_at_node) {
	FAIL_IF_V(!node_map.has(p_at_node), CONNECT_INCOMPLETE);
	GraphNode &node = *node_map[p_at_node];
	// Marks are not taken back on the way up. This works because connect_nodes lets a source feed
	// one input at most, so a marked node can only be met again through a loop.
	if (std::exchange(node.cycle_mark, true)) {
		return CONNECT_CYCLE;
	}
	for (const StringName &input : node.inputs) {
		const ConnectState state = input == StringName() ? CONNECT_INCOMPLETE : _cycle_test(input);
		if (state != CONNECT_OK) {
			return state;
		}
	}
	return CONNECT_OK;
}

void AnimationTreePlayer::_test_connections() {
	for (const auto &[name, node] : node_map) {
		node->cycle_mark = false;
	}
	connect_state = _cycle_test(out_name);
}

// Past the parameter checks, an error speaks of the whole graph and not of this link, which stays
// in place. ERR_UNCONFIGURED is the usual answer while a graph is still being built.
Error AnimationTreePlayer::connect_nodes(const StringName &p_src_node, const StringName &p_dst_node, int p_dst_input) {
	FAIL_IF_V(!node_map.has(p_src_node), ERR_INVALID_PARAMETER);
	FAIL_IF_V(!node_map.has(p_dst_node), ERR_INVALID_PARAMETER);
	FAIL_IF_V(p_src_node == p_dst_node, ERR_INVALID_PARAMETER);
	GraphNode *dst = node_map[p_dst_node];
	FAIL_INDEX_V(p_dst_input, dst->inputs.size(), ERR_INVALID_PARAMETER);
	// Takes the source away from the input that it fed before. If it moves from input 0 of a mix
	// to input 1, input 0 becomes free.
	_clear_source(p_src_node);
	dst->inputs.write[p_dst_input] = p_src_node;
	_test_connections();
	if (connect_state != CONNECT_OK) {
		return connect_state == CONNECT_CYCLE ? ERR_CYCLIC_LINK : ERR_UNCONFIGURED;
	}
	caches_dirty = true;
	return OK;
}

bool AnimationTreePlayer::are_nodes_connected(const StringName &p_src_node, const StringName &p_dst_node, int p_dst_input) const {
	FAIL_IF_V(!node_map.has(p_src_node), false);
	FAIL_IF_V(!node_map.has(p_dst_node), false);
	FAIL_IF_V(p_src_node == p_dst_node, false);
	FAIL_INDEX_V(p_dst_input, node_map[p_dst_node]->inputs.size(), false);
	return node_map[p_dst_node]->inputs[p_dst_input] == p_src_node;
}

void AnimationTreePlayer::disconnect_nodes(const StringName &p_node, int p_input) {
	FAIL_IF(!node_map.has(p_node));
	GraphNode *dst = node_map[p_node];
	FAIL_INDEX(p_input, dst->inputs.size());
	dst->inputs.write[p_input] = StringName();
	connect_state = CONNECT_INCOMPLETE;
	caches_dirty = true;
}

// Settings.

void AnimationTreePlayer::set_active(bool p_active) {
	if (active != p_active) {
		// Turning on asks for a reset, and turning off drops one that is waiting. processing
		// already has its new value when _set_process is called, and the call passes true for
		// p_force.
		active = processing = reset_requested = p_active;
		_set_process(p_active, true);
	}
}

void AnimationTreePlayer::set_base_path(const NodePath &p_path) {
	base_path = p_path;
	caches_dirty = true;
}

void AnimationTreePlayer::set_master_player(const NodePath &p_path) {
	if (master_player != p_path) {
		master_player = p_path;
		// Empties master_player again if the path doesn't lead to an AnimationPlayer. Outside the
		// tree the path is kept untested.
		_update_sources();
		caches_dirty = true;
	}
}

void AnimationTreePlayer::set_animation_process_mode(AnimationProcessMode p_mode) {
	if (animation_process_mode == p_mode) {
		return;
	}
	const bool was_processing = processing;
	if (was_processing) {
		_set_process(false);
	}
	animation_process_mode = p_mode;
	if (was_processing) {
		_set_process(true);
	}
}

// Fetches the animations of nodes that name one in the master player; nodes with an empty from
// keep what they have. It doesn't mark the caches: set_master_player and
// animation_node_set_master_animation do that themselves.
void AnimationTreePlayer::_update_sources() {
	if (master_player.is_empty() || !is_inside_tree()) {
		return;
	}
	const Node *m = get_node(master_player);
	if (!m) {
		master_player = NodePath();
		// The condition still holds in this branch, so this leaves the method, after the path has
		// been dropped.
		FAIL_IF(!m);
	}
	const AnimationPlayer *ap = cast_to<AnimationPlayer>(m);
	if (!ap) {
		master_player = NodePath();
		FAIL_IF(!ap);
	}
	for (const auto &[name, node] : node_map) {
		if (node->type == NODE_ANIMATION && !node->from.empty()) {
			node->animation = ap->get_animation(node->from);
		}
	}
}

// Stored form.

Dictionary AnimationTreePlayer::_get_data() const {
	// The paths are enough, since _set_filter erases one that is turned off and doesn't keep it as
	// false.
	const auto get_paths = [](const Filter &p_filter) {
		Array paths;
		for (const auto &[path, is_filtered] : p_filter) {
			paths.push_back(path);
		}
		return paths;
	};
	Array nodes;
	Array connections;
	for (const auto &[name, node] : node_map) {
		Dictionary d;
		d["id"] = String(name);
		d["position"] = node->position;
		d["type"] = TYPE_NAMES[node->type];
		switch (node->type) {
			case NODE_ANIMATION:
				// Stored by name if it can be fetched again from the master player, or else as the
				// animation itself.
				if (!master_player.is_empty() && !node->from.empty()) {
					d["from"] = node->from;
				} else {
					d["animation"] = node->animation;
				}
				break;
			case NODE_ONESHOT:
				d["fade_in"] = node->fade_in;
				d["fade_out"] = node->fade_out;
				d["mix"] = node->mix;
				d["autorestart"] = node->autorestart;
				d["autorestart_delay"] = node->autorestart_delay;
				d["autorestart_random_delay"] = node->autorestart_random_delay;
				break;
			case NODE_MIX: d["mix"] = node->amount; break;
			case NODE_BLEND2:
			case NODE_BLEND3: d["blend"] = node->amount; break;
			case NODE_BLEND4: d["blend"] = node->blend4; break;
			case NODE_TIMESCALE: d["scale"] = node->amount; break;
			case NODE_TRANSITION: {
				d["xfade"] = node->xfade;
				Array transitions;
				// The length of this array is also the input count that _read_node restores.
				for (bool auto_advance : node->auto_advance) {
					Dictionary transition;
					transition["auto_advance"] = auto_advance;
					transitions.push_back(transition);
				}
				d["transitions"] = transitions;
				break;
			}
			default: break;
		}
		if (node->type == NODE_ANIMATION || node->type == NODE_ONESHOT || node->type == NODE_BLEND2) {
			d["filter"] = get_paths(node->filter);
		}
		nodes.push_back(d);
		for (int i = 0; i < node->inputs.size(); ++i) {
			if (node->inputs[i] != StringName()) {
				// Three entries for each link: "walk" feeding input 1 of "mix" gives "walk",
				// "mix", 1.
				connections.push_back(String(node->inputs[i]));
				connections.push_back(String(name));
				connections.push_back(i);
			}
		}
	}
	Dictionary data;
	data["nodes"] = nodes;
	data["connections"] = connections;
	data["active"] = active;
	data["master"] = master_player;
	return data;
}

void AnimationTreePlayer::_read_node(const StringName &p_id, NodeType p_type, const Dictionary &p_node) {
	GraphNode *node = _find_node(p_id, p_type);
	if (!node) {
		return;
	}
	const auto get = [&](const char *p_key) { return p_node.get_valid(p_key); };
	switch (p_type) {
		case NODE_ANIMATION:
			// The name may find no animation yet, as _set_data sets the master player last.
			if (p_node.has("from")) {
				animation_node_set_master_animation(p_id, get("from"));
			} else {
				animation_node_set_animation(p_id, get("animation"));
			}
			break;
		case NODE_ONESHOT:
			node->fade_in = get("fade_in");
			node->fade_out = get("fade_out");
			node->mix = get("mix");
			node->autorestart = get("autorestart");
			node->autorestart_delay = get("autorestart_delay");
			node->autorestart_random_delay = get("autorestart_random_delay");
			break;
		case NODE_MIX: node->amount = get("mix"); break;
		case NODE_BLEND2:
		case NODE_BLEND3: node->amount = get("blend"); break;
		case NODE_BLEND4: node->blend4 = get("blend"); break;
		case NODE_TIMESCALE: node->amount = get("scale"); break;
		case NODE_TRANSITION: {
			node->xfade = get("xfade");
			const Array transitions = get("transitions");
			// The count comes first: a new transition has one input, and flags for inputs past the
			// end would be refused.
			transition_node_set_input_count(p_id, transitions.size());
			for (int i = 0; i < transitions.size(); ++i) {
				const Dictionary transition = transitions[i];
				transition_node_set_input_auto_advance(p_id, i, transition.get_valid("auto_advance"));
			}
			break;
		}
		default: break;
	}
	const Array filter = get("filter");
	for (int i = 0; i < filter.size(); ++i) {
		_set_filter(node, filter[i], true);
	}
}

bool AnimationTreePlayer::_set_data(const Dictionary &p_data) {
	const Array nodes = p_data.get_valid("nodes");
	for (int i = 0; i < nodes.size(); ++i) {
		const Dictionary node = nodes[i];
		const StringName id = node.get_valid("id");
		const String type = node.get_valid("type");
		int nt = 0;
		while (nt < NODE_MAX && type != TYPE_NAMES[nt]) {
			++nt;
		}
		// Nodes read before an unknown type stay in the graph.
		FAIL_IF_V(nt == NODE_MAX, false);
		if (nt != NODE_OUTPUT) {
			add_node(NodeType(nt), id);
		}
		node_set_position(id, node.get_valid("position"));
		_read_node(id, NodeType(nt), node);
	}
	const Array connections = p_data.get_valid("connections");
	FAIL_IF_V(connections.size() % 3, false);
	for (int i = 0; i < connections.size(); i += 3) {
		// Links come after all nodes, as both ends and the input must exist. The result is not
		// looked at, since the graph counts as incomplete until the last link that it needs.
		connect_nodes(connections[i], connections[i + 1], connections[i + 2]);
	}
	set_active(p_data.get_valid("active"));
	// Comes after the nodes, so that _update_sources finds those that name an animation.
	set_master_player(p_data.get_valid("master"));
	return true;
}

bool AnimationTreePlayer::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "playback/active") {
		set_active(p_value);
		return true;
	}
	return p_name == "data" && _set_data(p_value);
}

bool AnimationTreePlayer::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "playback/active") {
		r_value = active;
	} else if (p_name == "data") {
		r_value = _get_data();
	} else {
		return false;
	}
	return true;
}

void AnimationTreePlayer::_get_property_list(List<PropertyInfo> *p_list) const {
	// Stored with the scene but not shown in the inspector. _set and _get also answer to
	// playback/active, which is not listed here.
	p_list->push_back(PropertyInfo(Variant::DICTIONARY, "data", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
}
