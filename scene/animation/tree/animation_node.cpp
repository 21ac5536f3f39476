/*
 * Runs one pass over a graph of nodes. _process_in_context gives a node its place, parent,
 * connections and pass, then calls process. From there the node weighs and runs others through
 * blend_node or blend_input, or asks for an animation through blend_animation. Track weights are
 * handed down from the node above, scaled by the blend and chosen by filters. The animations asked
 * for are only gathered in the pass state, not applied here. A script may answer in place of the
 * defaults of the virtual methods.
 */
#include "scene/animation/tree/animation_node.h"

#include "core/object/class_db.h"
#include "core/script/script_language.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_node_blend_tree.h"
#include "scene/animation/tree/animation_tree.h"

// What scripts may answer.

void AnimationNode::get_parameter_list(List<PropertyInfo> *r_list) const {
	if (!get_script_instance()) {
		return;
	}
	const Array parameters = get_script_instance()->call("get_parameter_list");
	for (int i = 0; i < parameters.size(); ++i) {
		const Dictionary d = parameters[i];
		CONTINUE_IF(d.empty());
		r_list->push_back(PropertyInfo::from_dict(d));
	}
}

Variant AnimationNode::get_parameter_default_value(const StringName &p_name) const {
	return get_script_instance() ? get_script_instance()->call("get_parameter_default_value", p_name) : Variant();
}

void AnimationNode::get_child_nodes(List<ChildNode> *r_child_nodes) const {
	if (!get_script_instance()) {
		return;
	}
	Dictionary children = get_script_instance()->call("get_child_nodes");
	const Array names = children.keys();
	for (int i = 0; i < names.size(); ++i) {
		r_child_nodes->push_back({ names[i], children[names[i]] });
	}
}

float AnimationNode::process(float p_time, bool p_seek) {
	return get_script_instance() ? float(get_script_instance()->call("process", p_time, p_seek)) : 0;
}

String AnimationNode::get_caption() const {
	return get_script_instance() ? String(get_script_instance()->call("get_caption")) : String("Node");
}

Ref<AnimationNode> AnimationNode::get_child_by_name(const StringName &p_name) const {
	return get_script_instance() ? Ref<AnimationNode>(get_script_instance()->call("get_child_by_name", p_name)) : Ref<AnimationNode>();
}

// Inputs and filters.

void AnimationNode::add_input(const String &p_name) {
	// A root node stands alone, so it takes no inputs.
	FAIL_IF(cast_to<AnimationRootNode>(this) != nullptr);
	FAIL_IF(p_name.find(".") != -1 || p_name.find("/") != -1);
	inputs.push_back({ p_name });
	emit_changed();
}

void AnimationNode::remove_input(int p_index) {
	FAIL_INDEX(p_index, inputs.size());
	inputs.remove(p_index);
	emit_changed();
}

void AnimationNode::set_input_name(int p_input, const String &p_name) {
	FAIL_INDEX(p_input, inputs.size());
	FAIL_IF(p_name.find(".") != -1 || p_name.find("/") != -1);
	inputs.write[p_input].name = p_name;
	emit_changed();
}

String AnimationNode::get_input_name(int p_input) {
	FAIL_INDEX_V(p_input, inputs.size(), String());
	return inputs[p_input].name;
}

void AnimationNode::set_filter_path(const NodePath &p_path, bool p_enable) {
	if (p_enable) {
		filter_paths[p_path] = true;
	} else {
		// Erased, not set to false: readers of the set only ask whether a path is in it.
		filter_paths.erase(p_path);
	}
}

void AnimationNode::_set_filters(const Array &p_filters) {
	filter_paths.clear();
	for (int i = 0; i < p_filters.size(); ++i) {
		filter_paths[p_filters[i]] = true;
	}
}

Array AnimationNode::_get_filters() const {
	Array paths;
	for (const auto &[path, is_filtered] : filter_paths) {
		paths.push_back(String(path));
	}
	// Makes the result independent of the order in the hash map.
	paths.sort();
	return paths;
}

// Hides the filters, and keeps them out of files, for nodes that don't use any.
void AnimationNode::validate_property_info(PropertyInfo &r_property) const {
	if (!uses_filters() && (r_property.name == "filter_enabled" || r_property.name == "filters")) {
		r_property.usage = 0;
	}
}

// Running.

AnimationNode::PassState::PassState(AnimationTree *p_tree, AnimationPlayer *p_player) :
		tree(p_tree), player(p_player), tree_guard(p_tree), player_guard(p_player) {}

// Searches depth first, and ends only because a graph never holds itself. So it has to be asked
// before a node is added, not after.
bool AnimationNode::holds(const AnimationNode *p_node) const {
	if (p_node == this) {
		return true;
	}
	List<ChildNode> children;
	get_child_nodes(&children);
	for (const ChildNode &child : children) {
		if (child.node.is_valid() && child.node->holds(p_node)) {
			return true;
		}
	}
	return false;
}

// The starting point for the weights: full weight on each track. A node run by another gets its
// weights, and their number, from that one instead.
void AnimationNode::reset_track_weights(int p_track_count) {
	track_weights.resize(p_track_count);
	for (float &weight : track_weights) {
		weight = 1;
	}
}

// The four fields hold only while process runs and are cleared afterwards, so that blend_animation
// and the like fail outside of it. A node that already runs is refused, since a second run would
// overwrite the fields that the first still needs.
float AnimationNode::_process_in_context(
		Place *p_place, AnimationNode *p_parent, PassState *p_state, float p_time, bool p_seek, const Vector<StringName> &p_connections) {
	FAIL_IF_V(state, 0, "The node runs already: the animation graph holds itself.");
	// The run may drop the last other reference to this node, and its fields are still written
	// afterwards.
	const Ref<AnimationNode> self(this);
	place = p_place;
	parent = p_parent;
	input_connections = p_connections;
	state = p_state;
	const float left = process(p_time, p_seek);
	state = nullptr;
	parent = nullptr;
	place = nullptr;
	input_connections.clear();
	return left;
}

// Fills the child's track weights from this node's and returns whether a weight it set is above
// LEAST. With a track weight of 0.5 and a blend of 0.4, the child gets 0.2. With FILTER_PASS only
// filtered tracks get that and the others 0; with FILTER_BLEND filtered tracks get 0.2 and the
// others keep 0.5.
bool AnimationNode::_weigh_child(AnimationNode *p_child, float p_blend, FilterAction p_filter) const {
	constexpr double LEAST = 0.00001;
	const uint32_t count = track_weights.size();
	LocalVector<float> &weights = p_child->track_weights;
	weights.resize(count);
	bool has_weight = false;
	const auto set_weight = [&](uint32_t p_index, float p_weight) {
		weights[p_index] = p_weight;
		has_weight = has_weight || p_weight > LEAST;
	};
	if (p_filter == FILTER_IGNORE || !filter_enabled || !uses_filters()) {
		for (uint32_t i = 0; i < count; ++i) {
			set_weight(i, track_weights[i] * p_blend);
		}
		return has_weight;
	}

	// Until the last loop the child's weights serve as marks: 1 for a filtered track, 0 for
	// another. That loop reads a mark before it writes the weight over it.
	for (float &weight : weights) {
		weight = 0;
	}
	if (const AnimationTree *tree = state->get_tree()) {
		for (const auto &[path, is_filtered] : filter_paths) {
			const int index = tree->get_track_index(path);
			// A path without a track is left out, and so is a track beyond the weights, whose
			// number was set earlier.
			if (index >= 0 && uint32_t(index) < count) {
				weights[index] = 1;
			}
		}
	}
	for (uint32_t i = 0; i < count; ++i) {
		const bool is_filtered = weights[i] == 1;
		if (p_filter == FILTER_BLEND) {
			set_weight(i, is_filtered ? track_weights[i] * p_blend : track_weights[i]);
		} else if (is_filtered == (p_filter == FILTER_PASS)) {
			set_weight(i, track_weights[i] * p_blend);
		}
	}
	return has_weight;
}

// Weighs a node, then runs it at its place below the parent. blend_node passes itself as the new
// parent. blend_input passes none, so the node gets the same parent as this one, because nodes
// joined by connections are siblings in a blend tree.
float AnimationNode::_blend_node(const StringName &p_subpath, const Vector<StringName> &p_connections, AnimationNode *p_new_parent,
		const Ref<AnimationNode> &p_node, float p_time, bool p_seek, float p_blend, FilterAction p_filter, bool p_optimize) {
	FAIL_IF_V(!p_node.is_valid(), 0);
	FAIL_IF_V(!state, 0);
	// The weights of a node that runs are in use.
	FAIL_IF_V(p_node->state, 0, "The node runs already: the animation graph holds itself.");
	const bool has_weight = _weigh_child(p_node.ptr(), p_blend, p_filter);
	// A jump runs even a node without weight, so that its time is right once it has weight again.
	// Otherwise such a node stands still, unless the caller turns p_optimize off.
	if (!p_seek && p_optimize && !has_weight) {
		return 0;
	}
	AnimationNode *new_parent = p_new_parent ? p_new_parent : parent;
	AnimationTree *tree = state->get_tree();
	FAIL_IF_V(!new_parent || !tree, 0);
	// The run may replace the node where the caller's reference comes from; this one keeps it
	// alive until the end.
	const Ref<AnimationNode> node = p_node;
	Place &place_below = tree->get_place_below(*new_parent->place, p_subpath);
	return node->_process_in_context(&place_below, new_parent, state, p_time, p_seek, p_connections);
}

float AnimationNode::blend_node(const StringName &p_name, const Ref<AnimationNode> &p_node, float p_time, bool p_seek, float p_blend,
		FilterAction p_filter, bool p_optimize) {
	return _blend_node(p_name, Vector<StringName>(), this, p_node, p_time, p_seek, p_blend, p_filter, p_optimize);
}

// Needs a blend tree as the parent, since that holds the connected nodes by name.
float AnimationNode::blend_input(int p_input, float p_time, bool p_seek, float p_blend, FilterAction p_filter, bool p_optimize) {
	FAIL_INDEX_V(p_input, inputs.size(), 0);
	FAIL_IF_V(!state, 0);
	AnimationNodeBlendTree *blend_tree = cast_to<AnimationNodeBlendTree>(parent);
	FAIL_IF_V(!blend_tree, 0);
	// An input without an entry counts as not connected, which makes the whole pass invalid.
	const StringName connected = p_input < input_connections.size() ? input_connections[p_input] : StringName();
	if (!blend_tree->has_node(connected)) {
		make_invalid(vformat(tr("Nothing connected to input '%s' of node '%s'."), get_input_name(p_input),
				blend_tree->get_node_name(Ref<AnimationNode>(this))));
		return 0;
	}
	return _blend_node(connected, blend_tree->get_node_connection_array(connected), nullptr, blend_tree->get_node(connected), p_time,
			p_seek, p_blend, p_filter, p_optimize);
}

void AnimationNode::_blend_step(const StringName &p_animation, float p_from, float p_time, float p_delta, bool p_seeked, float p_blend) {
	FAIL_IF(!state);
	const AnimationPlayer *player = state->get_player();
	// The player is null once a node has freed it. Then, as for an unknown animation, nothing is
	// added to the pass.
	FAIL_IF(!player || !player->has_animation(p_animation));
	state->animation_states.push_back(
			{ player->get_animation(p_animation), Ref<AnimationNode>(this), p_from, p_time, p_delta, p_blend, p_seeked });
}

void AnimationNode::blend_animation(const StringName &p_animation, float p_time, float p_delta, bool p_seeked, float p_blend) {
	// Takes the step as unbroken: at 0.3 after a step of 0.5 it began at -0.2, even if a loop
	// ended in between. _blend_step takes the start from the caller instead.
	_blend_step(p_animation, p_time - p_delta, p_time, p_delta, p_seeked, p_blend);
}

void AnimationNode::make_invalid(const String &p_reason) {
	FAIL_IF(!state);
	// Nothing here sets it back, so one bad node is enough. Others can still run and add their
	// reasons.
	state->valid = false;
	if (!state->invalid_reasons.empty()) {
		state->invalid_reasons += "\n";
	}
	state->invalid_reasons += "- " + p_reason;
}

// The caller has to check state first. Values are kept per place, so a node at two places finds
// two different ones by the same name.
Variant *AnimationNode::_find_parameter(const StringName &p_name) const {
	// The place goes with the tree.
	FAIL_IF_V(!state->get_tree(), nullptr);
	Variant *const *value = place->parameters.getptr(p_name);
	FAIL_IF_V(!value, nullptr, "There is no such parameter: " + String(place->base_path) + String(p_name));
	return *value;
}

Variant AnimationNode::get_parameter(const StringName &p_name) const {
	FAIL_IF_V(!state, Variant());
	const Variant *value = _find_parameter(p_name);
	return value ? *value : Variant();
}

// Writes into the tree's value, so the next pass finds it at the same place.
void AnimationNode::set_parameter(const StringName &p_name, const Variant &p_value) {
	FAIL_IF(!state);
	if (Variant *value = _find_parameter(p_name)) {
		*value = p_value;
	}
}

void AnimationNode::_bind_methods() {
	ClassDB::bind_method({ "get_input_count" }, &AnimationNode::get_input_count);
	ClassDB::bind_method({ "get_input_name", "input" }, &AnimationNode::get_input_name);
	ClassDB::bind_method({ "add_input", "name" }, &AnimationNode::add_input);
	ClassDB::bind_method({ "remove_input", "index" }, &AnimationNode::remove_input);
	ClassDB::bind_method({ "set_filter_path", "path", "enable" }, &AnimationNode::set_filter_path);
	ClassDB::bind_method({ "is_path_filtered", "path" }, &AnimationNode::is_path_filtered);
	ClassDB::bind_method({ "set_filter_enabled", "enable" }, &AnimationNode::set_filter_enabled);
	ClassDB::bind_method({ "is_filter_enabled" }, &AnimationNode::is_filter_enabled);
	ClassDB::bind_method({ "_set_filters", "filters" }, &AnimationNode::_set_filters);
	ClassDB::bind_method({ "_get_filters" }, &AnimationNode::_get_filters);
	ClassDB::bind_method({ "blend_animation", "animation", "time", "delta", "seeked", "blend" }, &AnimationNode::blend_animation);
	// The two defaults are for the last parameters, filter and optimize.
	ClassDB::bind_method({ "blend_node", "name", "node", "time", "seek", "blend", "filter", "optimize" }, &AnimationNode::blend_node,
			FILTER_IGNORE, true);
	ClassDB::bind_method({ "blend_input", "input_index", "time", "seek", "blend", "filter", "optimize" }, &AnimationNode::blend_input,
			FILTER_IGNORE, true);
	ClassDB::bind_method({ "set_parameter", "name", "value" }, &AnimationNode::set_parameter);
	ClassDB::bind_method({ "get_parameter", "name" }, &AnimationNode::get_parameter);

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "filter_enabled", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR), "set_filter_enabled",
			"is_filter_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "filters", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_filters", "_get_filters");
	BIND_SIGNAL(MethodInfo("removed_from_graph"));
	BIND_SIGNAL(MethodInfo("tree_changed"));
	BIND_ENUM_CONSTANT(FILTER_IGNORE);
	BIND_ENUM_CONSTANT(FILTER_PASS);
	BIND_ENUM_CONSTANT(FILTER_STOP);
	BIND_ENUM_CONSTANT(FILTER_BLEND);
	BIND_SIGNAL(MethodInfo("node_property_changed"));
}
