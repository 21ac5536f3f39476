#include "scene/animation/tree/animation_node_state_machine.h"

#include "core/object/class_db.h"

// The transition.

void AnimationNodeStateMachineTransition::set_advance_condition(const StringName &p_condition) {
	const String cs = p_condition;
	FAIL_IF(cs.find("/") != -1 || cs.find(":") != -1);
	advance_condition = p_condition;
	condition_parameter = cs.empty() ? StringName() : StringName("conditions/" + cs);
	emit_signal("advance_condition_changed");
}

void AnimationNodeStateMachineTransition::set_xfade_time(float p_xfade) {
	FAIL_IF(p_xfade < 0);
	xfade_time = p_xfade;
	emit_changed();
}

void AnimationNodeStateMachineTransition::set_disabled(bool p_disabled) {
	disabled = p_disabled;
	emit_changed();
}

void AnimationNodeStateMachineTransition::set_priority(int p_priority) {
	priority = p_priority;
	emit_changed();
}

void AnimationNodeStateMachineTransition::_bind_methods() {
	using Self = AnimationNodeStateMachineTransition;
	ClassDB::bind_method({ "set_switch_mode", "mode" }, &Self::set_switch_mode);
	ClassDB::bind_method({ "get_switch_mode" }, &Self::get_switch_mode);
	ClassDB::bind_method({ "set_auto_advance", "auto_advance" }, &Self::set_auto_advance);
	ClassDB::bind_method({ "has_auto_advance" }, &Self::has_auto_advance);
	ClassDB::bind_method({ "set_advance_condition", "name" }, &Self::set_advance_condition);
	ClassDB::bind_method({ "get_advance_condition" }, &Self::get_advance_condition);
	ClassDB::bind_method({ "set_xfade_time", "secs" }, &Self::set_xfade_time);
	ClassDB::bind_method({ "get_xfade_time" }, &Self::get_xfade_time);
	ClassDB::bind_method({ "set_disabled", "disabled" }, &Self::set_disabled);
	ClassDB::bind_method({ "is_disabled" }, &Self::is_disabled);
	ClassDB::bind_method({ "set_priority", "priority" }, &Self::set_priority);
	ClassDB::bind_method({ "get_priority" }, &Self::get_priority);

	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "switch_mode", PROPERTY_HINT_ENUM, "Immediate,Sync,AtEnd"), "set_switch_mode", "get_switch_mode");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "auto_advance"), "set_auto_advance", "has_auto_advance");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "advance_condition"), "set_advance_condition", "get_advance_condition");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "xfade_time", PROPERTY_HINT_RANGE, "0,240,0.01"), "set_xfade_time", "get_xfade_time");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "priority", PROPERTY_HINT_RANGE, "0,32,1"), "set_priority", "get_priority");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "disabled"), "set_disabled", "is_disabled");

	BIND_ENUM_CONSTANT(SWITCH_MODE_IMMEDIATE);
	BIND_ENUM_CONSTANT(SWITCH_MODE_SYNC);
	BIND_ENUM_CONSTANT(SWITCH_MODE_AT_END);
	BIND_SIGNAL(MethodInfo("advance_condition_changed"));
}

// States.

Vector<StringName> AnimationNodeStateMachine::_get_sorted_names() const {
	Vector<StringName> names;
	for (const auto &[name, state] : states) {
		names.push_back(name);
	}
	names.sort_custom<StringName::AlphCompare>();
	return names;
}

void AnimationNodeStateMachine::add_node(const StringName &p_name, const Ref<AnimationNode> &p_node, const Vector2 &p_position) {
	FAIL_IF(states.has(p_name));
	FAIL_IF(p_node.is_null());
	FAIL_IF(String(p_name).find("/") != -1);
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	states[p_name] = { p_node, p_position };
	emit_changed();
	_tree_changed();
	if (states.has(p_name) && states[p_name].node.is_valid()) {
		p_node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	}
}

void AnimationNodeStateMachine::replace_node(const StringName &p_name, const Ref<AnimationNode> &p_node) {
	FAIL_IF(states.has(p_name) == false);
	FAIL_IF(p_node.is_null());
	FAIL_IF(String(p_name).find("/") != -1);
	FAIL_IF(p_node->holds(this), "The graph would hold itself.");
	Ref<AnimationRootNode> &node = states[p_name].node;
	if (node.is_valid()) {
		node->disconnect("tree_changed", this, "_tree_changed");
	}
	node = p_node;
	if (node.is_valid()) {
		node->connect("tree_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	}
	emit_changed();
	_tree_changed();
}

Ref<AnimationNode> AnimationNodeStateMachine::get_node(const StringName &p_name) const {
	FAIL_IF_V(!states.has(p_name), Ref<AnimationNode>());
	return states[p_name].node;
}

void AnimationNodeStateMachine::remove_node(const StringName &p_name) {
	FAIL_IF(!states.has(p_name));
	const Ref<AnimationRootNode> node = states[p_name].node;
	FAIL_IF(node.is_null());
	node->disconnect("tree_changed", this, "_tree_changed");
	states.erase(p_name);
	for (int i = transitions.size() - 1; i >= 0; --i) {
		if (transitions[i].from == p_name || transitions[i].to == p_name) {
			remove_transition_by_index(i);
		}
	}
	if (start_node == p_name) {
		start_node = StringName();
	}
	if (end_node == p_name) {
		end_node = StringName();
	}
	emit_changed();
	_tree_changed();
}

void AnimationNodeStateMachine::rename_node(const StringName &p_name, const StringName &p_new_name) {
	FAIL_IF(!states.has(p_name));
	FAIL_IF(states.has(p_new_name));
	FAIL_IF(String(p_new_name).find("/") != -1);
	const State state = states[p_name];
	states.erase(p_name);
	states[p_new_name] = state;
	const auto rename = [&](StringName &r_name) {
		if (r_name == p_name) {
			r_name = p_new_name;
		}
	};
	for (int i = 0; i < transitions.size(); ++i) {
		rename(transitions.write[i].from);
		rename(transitions.write[i].to);
	}
	rename(start_node);
	rename(end_node);
	_tree_changed();
}

StringName AnimationNodeStateMachine::get_node_name(const Ref<AnimationNode> &p_node) const {
	const Ref<AnimationRootNode> node = p_node;
	for (const auto &[name, state] : states) {
		if (state.node == node) {
			return name;
		}
	}
	FAIL_NOW_V(StringName());
}

void AnimationNodeStateMachine::set_node_position(const StringName &p_name, const Vector2 &p_position) {
	FAIL_IF(!states.has(p_name));
	states[p_name].position = p_position;
}

Vector2 AnimationNodeStateMachine::get_node_position(const StringName &p_name) const {
	FAIL_IF_V(!states.has(p_name), Vector2());
	return states[p_name].position;
}

void AnimationNodeStateMachine::set_start_node(const StringName &p_node) {
	FAIL_IF(p_node != StringName() && !states.has(p_node));
	start_node = p_node;
}

void AnimationNodeStateMachine::set_end_node(const StringName &p_node) {
	FAIL_IF(p_node != StringName() && !states.has(p_node));
	end_node = p_node;
}

// Transitions.

int AnimationNodeStateMachine::_find_transition(const StringName &p_from, const StringName &p_to) const {
	for (int i = 0; i < transitions.size(); ++i) {
		if (transitions[i].from == p_from && transitions[i].to == p_to) {
			return i;
		}
	}
	return -1;
}

void AnimationNodeStateMachine::add_transition(
		const StringName &p_from, const StringName &p_to, const Ref<AnimationNodeStateMachineTransition> &p_transition) {
	FAIL_IF(p_from == p_to);
	FAIL_IF(!states.has(p_from));
	FAIL_IF(!states.has(p_to));
	FAIL_IF(p_transition.is_null());
	const int i = _find_transition(p_from, p_to);
	if (i >= 0) {
		FAIL_IF(transitions[i].from == p_from && transitions[i].to == p_to);
	}
	p_transition->connect("advance_condition_changed", this, "_tree_changed", Vector<Variant>(), CONNECT_REFERENCE_COUNTED);
	transitions.push_back({ p_from, p_to, p_transition });
}

Ref<AnimationNodeStateMachineTransition> AnimationNodeStateMachine::get_transition(int p_transition) const {
	FAIL_INDEX_V(p_transition, transitions.size(), Ref<AnimationNodeStateMachineTransition>());
	return transitions[p_transition].transition;
}

StringName AnimationNodeStateMachine::get_transition_from(int p_transition) const {
	FAIL_INDEX_V(p_transition, transitions.size(), StringName());
	return transitions[p_transition].from;
}

StringName AnimationNodeStateMachine::get_transition_to(int p_transition) const {
	FAIL_INDEX_V(p_transition, transitions.size(), StringName());
	return transitions[p_transition].to;
}

void AnimationNodeStateMachine::remove_transition_by_index(int p_transition) {
	FAIL_INDEX(p_transition, transitions.size());
	Ref<AnimationNodeStateMachineTransition> transition = transitions[p_transition].transition;
	transition->disconnect("advance_condition_changed", this, "_tree_changed");
	transitions.remove(p_transition);
}

void AnimationNodeStateMachine::remove_transition(const StringName &p_from, const StringName &p_to) {
	const int index = _find_transition(p_from, p_to);
	if (index >= 0) {
		remove_transition_by_index(index);
	}
}

// The node.

void AnimationNodeStateMachine::get_parameter_list(List<PropertyInfo> *r_list) const {
	r_list->push_back(PropertyInfo(Variant::OBJECT, playback, PROPERTY_HINT_RESOURCE_TYPE, "AnimationNodeStateMachinePlayback",
			PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE));
	Vector<StringName> conditions;
	for (const Transition &transition : transitions) {
		const StringName condition = transition.transition->get_condition_parameter();
		if (condition != StringName() && conditions.find(condition) < 0) {
			conditions.push_back(condition);
		}
	}
	conditions.sort_custom<StringName::AlphCompare>();
	for (const StringName &condition : conditions) {
		r_list->push_back(PropertyInfo(Variant::BOOL, condition));
	}
}

Variant AnimationNodeStateMachine::get_parameter_default_value(const StringName &p_name) const {
	return p_name == playback ? Variant(Ref<AnimationNodeStateMachinePlayback>(memnew(AnimationNodeStateMachinePlayback))) : Variant(false);
}

void AnimationNodeStateMachine::get_child_nodes(List<ChildNode> *r_child_nodes) const {
	for (const StringName &name : _get_sorted_names()) {
		r_child_nodes->push_back({ name, states[name].node });
	}
}

float AnimationNodeStateMachine::process(float p_time, bool p_seek) {
	const Ref<AnimationNodeStateMachinePlayback> playback = get_parameter(this->playback);
	FAIL_IF_V(playback.is_null(), 0.0);
	return playback->process(*this, p_time, p_seek);
}

// Stored form: the states, then triples of where a transition leads from and to, and the transition.

bool AnimationNodeStateMachine::_set(const StringName &p_name, const Variant &p_value) {
	const String path = p_name;
	if (path.begins_with("states/")) {
		const String name = path.get_slicec('/', 1);
		const String what = path.get_slicec('/', 2);
		if (what == "node") {
			const Ref<AnimationNode> node = p_value;
			if (node.is_valid()) {
				add_node(name, node);
			}
		} else if (what == "position") {
			if (states.has(name)) {
				states[name].position = p_value;
			}
		} else {
			return false;
		}
	} else if (path == "transitions") {
		const Array trans = p_value;
		FAIL_IF_V(trans.size() % 3 != 0, false);
		for (int i = 0; i < trans.size(); i += 3) {
			add_transition(trans[i], trans[i + 1], trans[i + 2]);
		}
	} else if (path == "start_node") {
		set_start_node(p_value);
	} else if (path == "end_node") {
		set_end_node(p_value);
	} else if (path == "graph_offset") {
		graph_offset = p_value;
	} else {
		return false;
	}
	return true;
}

bool AnimationNodeStateMachine::_get(const StringName &p_name, Variant &r_value) const {
	const String path = p_name;
	if (path.begins_with("states/")) {
		const Map<StringName, State>::Element *state = states.find(path.get_slicec('/', 1));
		const String what = path.get_slicec('/', 2);
		if (!state || (what != "node" && what != "position")) {
			return false;
		}
		r_value = what == "node" ? Variant(state->value().node) : Variant(state->value().position);
	} else if (path == "transitions") {
		Array trans;
		for (const Transition &transition : transitions) {
			trans.push_back(String(transition.from));
			trans.push_back(String(transition.to));
			trans.push_back(transition.transition);
		}
		r_value = trans;
	} else if (path == "start_node") {
		r_value = String(start_node);
	} else if (path == "end_node") {
		r_value = String(end_node);
	} else if (path == "graph_offset") {
		r_value = graph_offset;
	} else {
		return false;
	}
	return true;
}

void AnimationNodeStateMachine::_get_property_list(List<PropertyInfo> *p_list) const {
	const auto add = [&](Variant::Type p_type, const String &p_name) {
		p_list->push_back(PropertyInfo(p_type, p_name, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
	};
	for (const StringName &name : _get_sorted_names()) {
		const String prefix = "states/" + String(name) + "/";
		p_list->push_back(
				PropertyInfo(Variant::OBJECT, prefix + "node", PROPERTY_HINT_RESOURCE_TYPE, "AnimationNode", PROPERTY_USAGE_NOEDITOR));
		add(Variant::VECTOR2, prefix + "position");
	}
	add(Variant::ARRAY, "transitions");
	add(Variant::STRING, "start_node");
	add(Variant::STRING, "end_node");
	add(Variant::VECTOR2, "graph_offset");
}

void AnimationNodeStateMachine::_bind_methods() {
	using Self = AnimationNodeStateMachine;
	ClassDB::bind_method({ "add_node", "name", "node", "position" }, &Self::add_node, Vector2());
	ClassDB::bind_method({ "replace_node", "name", "node" }, &Self::replace_node);
	ClassDB::bind_method({ "get_node", "name" }, &Self::get_node);
	ClassDB::bind_method({ "remove_node", "name" }, &Self::remove_node);
	ClassDB::bind_method({ "rename_node", "name", "new_name" }, &Self::rename_node);
	ClassDB::bind_method({ "has_node", "name" }, &Self::has_node);
	ClassDB::bind_method({ "get_node_name", "node" }, &Self::get_node_name);
	ClassDB::bind_method({ "set_node_position", "name", "position" }, &Self::set_node_position);
	ClassDB::bind_method({ "get_node_position", "name" }, &Self::get_node_position);
	ClassDB::bind_method({ "has_transition", "from", "to" }, &Self::has_transition);
	ClassDB::bind_method({ "add_transition", "from", "to", "transition" }, &Self::add_transition);
	ClassDB::bind_method({ "get_transition", "idx" }, &Self::get_transition);
	ClassDB::bind_method({ "get_transition_from", "idx" }, &Self::get_transition_from);
	ClassDB::bind_method({ "get_transition_to", "idx" }, &Self::get_transition_to);
	ClassDB::bind_method({ "get_transition_count" }, &Self::get_transition_count);
	ClassDB::bind_method({ "remove_transition_by_index", "idx" }, &Self::remove_transition_by_index);
	ClassDB::bind_method({ "remove_transition", "from", "to" }, &Self::remove_transition);
	ClassDB::bind_method({ "set_start_node", "name" }, &Self::set_start_node);
	ClassDB::bind_method({ "get_start_node" }, &Self::get_start_node);
	ClassDB::bind_method({ "set_end_node", "name" }, &Self::set_end_node);
	ClassDB::bind_method({ "get_end_node" }, &Self::get_end_node);
	ClassDB::bind_method({ "set_graph_offset", "offset" }, &Self::set_graph_offset);
	ClassDB::bind_method({ "get_graph_offset" }, &Self::get_graph_offset);
	ClassDB::bind_method({ "_tree_changed" }, static_cast<void (Self::*)()>(&Self::_tree_changed));
}
