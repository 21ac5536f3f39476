// Settings of single nodes, and the script interface.
#include "core/object/class_db.h"
#include "scene/animation/tree/animation_tree_player.h"

// The way in for the settings below. It gives null for an unknown name as well as for a node of
// another type, whereupon setters do nothing and getters return a fallback. The node still belongs
// to node_map, so the pointer is good only until remove_node deletes it.
AnimationTreePlayer::GraphNode *AnimationTreePlayer::_find_node(const StringName &p_node, NodeType p_type) const {
	FAIL_IF_V(!node_map.has(p_node), nullptr);
	// One struct holds the fields of all types, and some share a field. Without this test, setting
	// the amount of a mix by the name of a three-way blend would change that blend.
	FAIL_IF_V(node_map[p_node]->type != p_type, nullptr, "Invalid parameter for node type.");
	return node_map[p_node];
}

// Taken as given, without a range check. The caches stay valid, since they don't have to follow a
// change of times or amounts, only one of animations, paths or links.
void AnimationTreePlayer::oneshot_node_set_fadein_time(const StringName &p_node, float p_time) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->fade_in = p_time;
	}
}

void AnimationTreePlayer::oneshot_node_set_fadeout_time(const StringName &p_node, float p_time) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->fade_out = p_time;
	}
}

// The three autorestart settings are held here and travel through _get_data and _read_node.
// oneshot_node_start and oneshot_node_stop don't look at them.
void AnimationTreePlayer::oneshot_node_set_autorestart(const StringName &p_node, bool p_enable) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->autorestart = p_enable;
	}
}

void AnimationTreePlayer::oneshot_node_set_autorestart_delay(const StringName &p_node, float p_delay) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->autorestart_delay = p_delay;
	}
}

void AnimationTreePlayer::oneshot_node_set_autorestart_random_delay(const StringName &p_node, float p_delay) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->autorestart_random_delay = p_delay;
	}
}

// Mixes, two-way and three-way blends and time scales all keep their number in amount. It is not
// clamped, so values outside 0 to 1 are stored too.
void AnimationTreePlayer::mix_node_set_amount(const StringName &p_node, float p_amount) {
	if (GraphNode *node = _find_node(p_node, NODE_MIX)) {
		node->amount = p_amount;
	}
}

void AnimationTreePlayer::blend2_node_set_amount(const StringName &p_node, float p_amount) {
	if (GraphNode *node = _find_node(p_node, NODE_BLEND2)) {
		node->amount = p_amount;
	}
}

void AnimationTreePlayer::blend3_node_set_amount(const StringName &p_node, float p_amount) {
	if (GraphNode *node = _find_node(p_node, NODE_BLEND3)) {
		node->amount = p_amount;
	}
}

// Has a field of its own, as it takes two numbers where the other blends take one. Both kinds are
// stored under the key "blend".
void AnimationTreePlayer::blend4_node_set_amount(const StringName &p_node, const Vector2 &p_amount) {
	if (GraphNode *node = _find_node(p_node, NODE_BLEND4)) {
		node->blend4 = p_amount;
	}
}

void AnimationTreePlayer::timescale_node_set_scale(const StringName &p_node, float p_scale) {
	if (GraphNode *node = _find_node(p_node, NODE_TIMESCALE)) {
		node->amount = p_scale;
	}
}

// Only leaves the position for a later pass to pick up. A second call before that replaces the
// first, and a negative value calls off a seek that is waiting, since negative means none. The
// position is not part of the stored form.
void AnimationTreePlayer::timeseek_node_seek(const StringName &p_node, float p_seconds) {
	if (GraphNode *node = _find_node(p_node, NODE_TIMESEEK)) {
		node->seek_position = p_seconds;
	}
}

// _set_current copies this into xfade_remaining when the input changes. A fade that is under way
// therefore keeps the time it has left: set 2 here during a fade begun with 0.5, and the 2 is
// first counted down after the next switch.
void AnimationTreePlayer::transition_node_set_xfade_time(const StringName &p_node, float p_time) {
	if (GraphNode *node = _find_node(p_node, NODE_TRANSITION)) {
		node->xfade = p_time;
	}
}

// Also gives an animation that came from the master player, as _update_sources puts it into the
// same field.
Ref<Animation> AnimationTreePlayer::animation_node_get_animation(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ANIMATION);
	return node ? node->animation : Ref<Animation>();
}

// The name as it was set, even if no animation has been fetched for it yet.
String AnimationTreePlayer::animation_node_get_master_animation(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ANIMATION);
	return node ? node->from : String();
}

float AnimationTreePlayer::animation_node_get_position(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ANIMATION);
	return node ? node->time : 0;
}

// A result of 0 can be a real setting or mean that there is no such one-shot. The same goes for
// the other getters that fall back to 0; node_exists and node_get_type can tell which it is.
float AnimationTreePlayer::oneshot_node_get_fadein_time(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ONESHOT);
	return node ? node->fade_in : 0;
}

float AnimationTreePlayer::oneshot_node_get_fadeout_time(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ONESHOT);
	return node ? node->fade_out : 0;
}

bool AnimationTreePlayer::oneshot_node_has_autorestart(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ONESHOT);
	return node ? node->autorestart : false;
}

// The fallback differs from the default here: a new one-shot has a delay of 1, while an unknown
// one gives 0.
float AnimationTreePlayer::oneshot_node_get_autorestart_delay(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ONESHOT);
	return node ? node->autorestart_delay : 0;
}

float AnimationTreePlayer::oneshot_node_get_autorestart_random_delay(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ONESHOT);
	return node ? node->autorestart_random_delay : 0;
}

// True as soon as oneshot_node_start has been called, without waiting for a pass.
bool AnimationTreePlayer::oneshot_node_is_active(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_ONESHOT);
	return node ? node->active : false;
}

float AnimationTreePlayer::mix_node_get_amount(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_MIX);
	return node ? node->amount : 0;
}

float AnimationTreePlayer::blend2_node_get_amount(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_BLEND2);
	return node ? node->amount : 0;
}

float AnimationTreePlayer::blend3_node_get_amount(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_BLEND3);
	return node ? node->amount : 0;
}

Vector2 AnimationTreePlayer::blend4_node_get_amount(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_BLEND4);
	return node ? node->blend4 : Vector2();
}

// An unknown node gives 0, not the 1 that add_node gives to a new time scale.
float AnimationTreePlayer::timescale_node_get_scale(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_TIMESCALE);
	return node ? node->amount : 0;
}

float AnimationTreePlayer::transition_node_get_xfade_time(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_TRANSITION);
	return node ? node->xfade : 0;
}

// The fallback is -1 because 0 is a real input.
int AnimationTreePlayer::transition_node_get_current(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_TRANSITION);
	return node ? node->current : -1;
}

// Accepts null, so that callers can hand over what _find_node returns without a test of their own.
void AnimationTreePlayer::_set_filter(GraphNode *r_node, const NodePath &p_path, bool p_enable) {
	if (r_node && p_enable) {
		r_node->filter[p_path] = true;
	} else if (r_node) {
		// Erased and not set to false, so that a path counts as filtered by being there at all.
		// _get_data relies on this when it stores nothing but the paths.
		r_node->filter.erase(p_path);
	}
}

// Filters can be set for animations, one-shots and two-way blends, the same three types for which
// _get_data writes them.
void AnimationTreePlayer::animation_node_set_filter_path(const StringName &p_node, const NodePath &p_path, bool p_enable) {
	_set_filter(_find_node(p_node, NODE_ANIMATION), p_path, p_enable);
}

void AnimationTreePlayer::oneshot_node_set_filter_path(const StringName &p_node, const NodePath &p_path, bool p_enable) {
	_set_filter(_find_node(p_node, NODE_ONESHOT), p_path, p_enable);
}

void AnimationTreePlayer::blend2_node_set_filter_path(const StringName &p_node, const NodePath &p_path, bool p_enable) {
	_set_filter(_find_node(p_node, NODE_BLEND2), p_path, p_enable);
}

// Leaves from as it is. While that names an animation, the next _update_sources that reaches the
// master player puts the named one in place of this, so from must be empty for a directly set
// animation to last.
void AnimationTreePlayer::animation_node_set_animation(const StringName &p_node, const Ref<Animation> &p_animation) {
	if (GraphNode *node = _find_node(p_node, NODE_ANIMATION)) {
		node->animation = p_animation;
		caches_dirty = true;
	}
}

// Without a master player, or outside the tree, the name just waits until _update_sources can use
// it. An empty name ends the tie to the master player, but the node keeps the animation that it
// has.
void AnimationTreePlayer::animation_node_set_master_animation(const StringName &p_node, const String &p_source) {
	if (GraphNode *node = _find_node(p_node, NODE_ANIMATION)) {
		node->from = p_source;
		caches_dirty = true;
		// Goes over all animation nodes, not only this one, so others that name an animation are
		// fetched again too.
		_update_sources();
	}
}

// Two flags, as they serve different ends: active answers oneshot_node_is_active at once, and
// start tells a new start from mere playing on. Calling this on a one-shot that is already active
// sets start again.
void AnimationTreePlayer::oneshot_node_start(const StringName &p_node) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->active = true;
		node->start = true;
	}
}

// Sets up no fade-out: fade_out and remaining are not touched here.
void AnimationTreePlayer::oneshot_node_stop(const StringName &p_node) {
	if (GraphNode *node = _find_node(p_node, NODE_ONESHOT)) {
		node->active = false;
	}
}

void AnimationTreePlayer::transition_node_set_input_count(const StringName &p_node, int p_inputs) {
	GraphNode *node = _find_node(p_node, NODE_TRANSITION);
	if (!node) {
		return;
	}
	// At least one input must be left, or current would have nothing to point to.
	FAIL_IF(p_inputs < 1);
	// Leaves before the flags are touched if the resize fails, so that inputs and auto_advance
	// keep the same length.
	FAIL_IF(node->inputs.resize(p_inputs) != OK);
	// New flags are pushed as false, so the resize below never has to grow the list and only cuts
	// it. From 2 to 4 inputs this adds two flags; from 4 to 2 it adds none and the resize drops
	// two.
	while (node->auto_advance.size() < p_inputs) {
		node->auto_advance.push_back(false);
	}
	node->auto_advance.resize(p_inputs);
	// With current at 3 and a new count of 2, this gives 1, the last input. It is set directly and
	// not through _set_current, so no crossfade begins.
	node->current = MIN(node->current, p_inputs - 1);
	// An input that was fading out and has been cut off can't be played any more, so nothing fades
	// out then.
	node->previous = node->previous < p_inputs ? node->previous : -1;
	// Added inputs are free, so a transition that the output reaches makes the graph incomplete
	// until they are connected.
	_test_connections();
}

// A real transition has at least one input, so 0 can only mean that there is none of this name.
// node_get_input_count gives -1 for an unknown node.
int AnimationTreePlayer::transition_node_get_input_count(const StringName &p_node) const {
	const GraphNode *node = _find_node(p_node, NODE_TRANSITION);
	return node ? node->inputs.size() : 0;
}

void AnimationTreePlayer::transition_node_delete_input(const StringName &p_node, int p_input) {
	GraphNode *node = _find_node(p_node, NODE_TRANSITION);
	if (!node) {
		return;
	}
	FAIL_INDEX(p_input, node->inputs.size());
	// The last input is kept, without an error.
	if (node->inputs.size() == 1) {
		return;
	}
	// Both lists lose the same index, so each flag stays with its input. The node that fed the
	// input stays in the graph, unconnected.
	node->inputs.remove(p_input);
	node->auto_advance.remove(p_input);
	// What played goes on, unless it is gone.
	if (node->previous == p_input) {
		node->previous = -1;
	}
	// The comparison counts as 1 or 0: deleting input 1 turns a previous of 3 into 2. A previous
	// of -1 is never above p_input and stays.
	node->previous -= node->previous > p_input;
	// The size is already the new one. Of four inputs with current at 3, deleting input 1 gives 2,
	// the same input in its new place. Deleting input 3 itself also gives 2, now the last one. If
	// a current of 1 is deleted, it stays 1 and means the input that has moved down.
	node->current = MIN(node->current - (node->current > p_input), node->inputs.size() - 1);
	// Taking away a free input can make the graph complete, so the state is worked out again.
	_test_connections();
}

void AnimationTreePlayer::transition_node_set_input_auto_advance(const StringName &p_node, int p_input, bool p_enable) {
	if (GraphNode *node = _find_node(p_node, NODE_TRANSITION)) {
		FAIL_INDEX(p_input, node->auto_advance.size());
		node->auto_advance.write[p_input] = p_enable;
	}
}

bool AnimationTreePlayer::transition_node_has_input_auto_advance(const StringName &p_node, int p_input) const {
	const GraphNode *node = _find_node(p_node, NODE_TRANSITION);
	if (!node) {
		return false;
	}
	// Checked against inputs though a flag is read, which holds because the two lists have the
	// same length.
	FAIL_INDEX_V(p_input, node->inputs.size(), false);
	return node->auto_advance[p_input];
}

// Begins a switch to another input. An index out of range changes nothing, and neither does the
// current input, so asking for it again doesn't restart a fade.
void AnimationTreePlayer::_set_current(GraphNode &r_node, int p_current) {
	FAIL_INDEX(p_current, r_node.inputs.size());
	if (p_current != r_node.current) {
		// Must be read before current is overwritten. With xfade at 0.5, going from input 0 to 2
		// leaves previous at 0, xfade_remaining at 0.5 and current at 2. A switch during a fade
		// replaces previous, so the input that was fading out until then is dropped.
		r_node.previous = r_node.current;
		r_node.xfade_remaining = r_node.xfade;
		r_node.current = p_current;
		r_node.switched = true;
	}
}

void AnimationTreePlayer::transition_node_set_current(const StringName &p_node, int p_current) {
	if (GraphNode *node = _find_node(p_node, NODE_TRANSITION)) {
		_set_current(*node, p_current);
	}
}

void AnimationTreePlayer::_bind_methods() {
	using Self = AnimationTreePlayer;
	// The first string is the name that scripts call, and the rest name the arguments in order.
	// Changing a method name here breaks scripts that use it, even if the C++ method stays as it
	// is.
	ClassDB::bind_method({ "add_node", "type", "id" }, &Self::add_node);
	ClassDB::bind_method({ "node_exists", "node" }, &Self::node_exists);
	ClassDB::bind_method({ "node_rename", "node", "new_name" }, &Self::node_rename);
	ClassDB::bind_method({ "node_get_type", "id" }, &Self::node_get_type);
	ClassDB::bind_method({ "node_get_input_count", "id" }, &Self::node_get_input_count);
	ClassDB::bind_method({ "node_get_input_source", "id", "idx" }, &Self::node_get_input_source);
	ClassDB::bind_method({ "animation_node_set_animation", "id", "animation" }, &Self::animation_node_set_animation);
	ClassDB::bind_method({ "animation_node_get_animation", "id" }, &Self::animation_node_get_animation);
	ClassDB::bind_method({ "animation_node_set_master_animation", "id", "source" }, &Self::animation_node_set_master_animation);
	ClassDB::bind_method({ "animation_node_get_master_animation", "id" }, &Self::animation_node_get_master_animation);
	ClassDB::bind_method({ "animation_node_get_position", "id" }, &Self::animation_node_get_position);
	ClassDB::bind_method({ "animation_node_set_filter_path", "id", "path", "enable" }, &Self::animation_node_set_filter_path);
	ClassDB::bind_method({ "oneshot_node_set_fadein_time", "id", "time_sec" }, &Self::oneshot_node_set_fadein_time);
	ClassDB::bind_method({ "oneshot_node_get_fadein_time", "id" }, &Self::oneshot_node_get_fadein_time);
	ClassDB::bind_method({ "oneshot_node_set_fadeout_time", "id", "time_sec" }, &Self::oneshot_node_set_fadeout_time);
	ClassDB::bind_method({ "oneshot_node_get_fadeout_time", "id" }, &Self::oneshot_node_get_fadeout_time);
	ClassDB::bind_method({ "oneshot_node_set_autorestart", "id", "enable" }, &Self::oneshot_node_set_autorestart);
	ClassDB::bind_method({ "oneshot_node_set_autorestart_delay", "id", "delay_sec" }, &Self::oneshot_node_set_autorestart_delay);
	ClassDB::bind_method(
			{ "oneshot_node_set_autorestart_random_delay", "id", "rand_sec" }, &Self::oneshot_node_set_autorestart_random_delay);
	ClassDB::bind_method({ "oneshot_node_has_autorestart", "id" }, &Self::oneshot_node_has_autorestart);
	ClassDB::bind_method({ "oneshot_node_get_autorestart_delay", "id" }, &Self::oneshot_node_get_autorestart_delay);
	ClassDB::bind_method({ "oneshot_node_get_autorestart_random_delay", "id" }, &Self::oneshot_node_get_autorestart_random_delay);
	ClassDB::bind_method({ "oneshot_node_start", "id" }, &Self::oneshot_node_start);
	ClassDB::bind_method({ "oneshot_node_stop", "id" }, &Self::oneshot_node_stop);
	ClassDB::bind_method({ "oneshot_node_is_active", "id" }, &Self::oneshot_node_is_active);
	ClassDB::bind_method({ "oneshot_node_set_filter_path", "id", "path", "enable" }, &Self::oneshot_node_set_filter_path);
	ClassDB::bind_method({ "mix_node_set_amount", "id", "ratio" }, &Self::mix_node_set_amount);
	ClassDB::bind_method({ "mix_node_get_amount", "id" }, &Self::mix_node_get_amount);
	ClassDB::bind_method({ "blend2_node_set_amount", "id", "blend" }, &Self::blend2_node_set_amount);
	ClassDB::bind_method({ "blend2_node_get_amount", "id" }, &Self::blend2_node_get_amount);
	ClassDB::bind_method({ "blend2_node_set_filter_path", "id", "path", "enable" }, &Self::blend2_node_set_filter_path);
	ClassDB::bind_method({ "blend3_node_set_amount", "id", "blend" }, &Self::blend3_node_set_amount);
	ClassDB::bind_method({ "blend3_node_get_amount", "id" }, &Self::blend3_node_get_amount);
	ClassDB::bind_method({ "blend4_node_set_amount", "id", "blend" }, &Self::blend4_node_set_amount);
	ClassDB::bind_method({ "blend4_node_get_amount", "id" }, &Self::blend4_node_get_amount);
	ClassDB::bind_method({ "timescale_node_set_scale", "id", "scale" }, &Self::timescale_node_set_scale);
	ClassDB::bind_method({ "timescale_node_get_scale", "id" }, &Self::timescale_node_get_scale);
	ClassDB::bind_method({ "timeseek_node_seek", "id", "seconds" }, &Self::timeseek_node_seek);
	ClassDB::bind_method({ "transition_node_set_input_count", "id", "count" }, &Self::transition_node_set_input_count);
	ClassDB::bind_method({ "transition_node_get_input_count", "id" }, &Self::transition_node_get_input_count);
	ClassDB::bind_method({ "transition_node_delete_input", "id", "input_idx" }, &Self::transition_node_delete_input);
	ClassDB::bind_method(
			{ "transition_node_set_input_auto_advance", "id", "input_idx", "enable" }, &Self::transition_node_set_input_auto_advance);
	ClassDB::bind_method({ "transition_node_has_input_auto_advance", "id", "input_idx" }, &Self::transition_node_has_input_auto_advance);
	ClassDB::bind_method({ "transition_node_set_xfade_time", "id", "time_sec" }, &Self::transition_node_set_xfade_time);
	ClassDB::bind_method({ "transition_node_get_xfade_time", "id" }, &Self::transition_node_get_xfade_time);
	ClassDB::bind_method({ "transition_node_set_current", "id", "input_idx" }, &Self::transition_node_set_current);
	ClassDB::bind_method({ "transition_node_get_current", "id" }, &Self::transition_node_get_current);
	ClassDB::bind_method({ "node_set_position", "id", "screen_position" }, &Self::node_set_position);
	ClassDB::bind_method({ "node_get_position", "id" }, &Self::node_get_position);
	ClassDB::bind_method({ "remove_node", "id" }, &Self::remove_node);
	// Here id is the source and dst_id the node that takes from it.
	ClassDB::bind_method({ "connect_nodes", "id", "dst_id", "dst_input_idx" }, &Self::connect_nodes);
	ClassDB::bind_method({ "are_nodes_connected", "id", "dst_id", "dst_input_idx" }, &Self::are_nodes_connected);
	ClassDB::bind_method({ "disconnect_nodes", "id", "dst_input_idx" }, &Self::disconnect_nodes);
	ClassDB::bind_method({ "set_active", "enabled" }, &Self::set_active);
	ClassDB::bind_method({ "is_active" }, &Self::is_active);
	ClassDB::bind_method({ "set_base_path", "path" }, &Self::set_base_path);
	ClassDB::bind_method({ "get_base_path" }, &Self::get_base_path);
	ClassDB::bind_method({ "set_master_player", "nodepath" }, &Self::set_master_player);
	ClassDB::bind_method({ "get_master_player" }, &Self::get_master_player);
	ClassDB::bind_method({ "get_node_list" }, &Self::get_node_list);
	ClassDB::bind_method({ "set_animation_process_mode", "mode" }, &Self::set_animation_process_mode);
	ClassDB::bind_method({ "get_animation_process_mode" }, &Self::get_animation_process_mode);
	// Goes straight to _process_graph without a look at active, so a script can step the graph by
	// hand.
	ClassDB::bind_method({ "advance", "delta" }, &Self::advance);
	ClassDB::bind_method({ "reset" }, &Self::reset);
	ClassDB::bind_method({ "recompute_caches" }, &Self::recompute_caches);

	BIND_GROUP("Playback", "playback_");
	// The words of the hint stand for the values 0 and 1, so they must keep the order of
	// AnimationProcessMode. Setter and getter are given by name and have to be bound above.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "playback_process_mode", PROPERTY_HINT_ENUM, "Physics,Idle"), "set_animation_process_mode",
			"get_animation_process_mode");
	// The hint narrows the choice in the editor. A path set from a script can still lead
	// elsewhere, and _update_sources then drops it.
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "master_player", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "AnimationPlayer"),
			"set_master_player", "get_master_player");
	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "base_path"), "set_base_path", "get_base_path");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "active"), "set_active", "is_active");

	// NODE_MAX is not bound, as it is the number of types and not a type; add_node refuses it.
	BIND_ENUM_CONSTANT(NODE_OUTPUT);
	BIND_ENUM_CONSTANT(NODE_ANIMATION);
	BIND_ENUM_CONSTANT(NODE_ONESHOT);
	BIND_ENUM_CONSTANT(NODE_MIX);
	BIND_ENUM_CONSTANT(NODE_BLEND2);
	BIND_ENUM_CONSTANT(NODE_BLEND3);
	BIND_ENUM_CONSTANT(NODE_BLEND4);
	BIND_ENUM_CONSTANT(NODE_TIMESCALE);
	BIND_ENUM_CONSTANT(NODE_TIMESEEK);
	BIND_ENUM_CONSTANT(NODE_TRANSITION);
	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(ANIMATION_PROCESS_IDLE);
}
