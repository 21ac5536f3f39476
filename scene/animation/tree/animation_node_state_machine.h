// States that each hold a node, and transitions that lead from one to the next. One of them plays; the playback, which each tree has
// for itself, moves on by itself, by conditions, or on its way to where a script sent it.
//
// Sources: animation_node_state_machine.cpp, animation_node_state_machine_playback.cpp.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/map.h"
#include "scene/animation/tree/animation_node.h"

class AnimationNodeStateMachine;

class AnimationNodeStateMachineTransition : public Resource {
	OBJECT_CLASS(AnimationNodeStateMachineTransition, Resource);

public:
	enum SwitchMode : int {
		SWITCH_MODE_IMMEDIATE,
		// At once, and the next state starts at the position where the last one is.
		SWITCH_MODE_SYNC,
		SWITCH_MODE_AT_END,
	};

private:
	SwitchMode switch_mode = SWITCH_MODE_IMMEDIATE;
	bool auto_advance = false;
	StringName advance_condition;
	// The parameter of the tree that is true when the condition holds.
	StringName condition_parameter;
	float xfade_time = 0;
	bool disabled = false;
	int priority = 1;

protected:
	static void _bind_methods();

public:
	void set_switch_mode(SwitchMode p_mode) { switch_mode = p_mode; }
	SwitchMode get_switch_mode() const { return switch_mode; }
	void set_auto_advance(bool p_enable) { auto_advance = p_enable; }
	bool has_auto_advance() const { return auto_advance; }
	void set_advance_condition(const StringName &p_condition);
	StringName get_advance_condition() const { return advance_condition; }
	StringName get_condition_parameter() const { return condition_parameter; }
	void set_xfade_time(float p_xfade);
	float get_xfade_time() const { return xfade_time; }
	// Kept for files.
	void set_disabled(bool p_disabled);
	bool is_disabled() const { return disabled; }
	// Among several transitions the one with the lowest number is taken.
	void set_priority(int p_priority);
	int get_priority() const { return priority; }
};

class AnimationNodeStateMachinePlayback : public Resource {
	OBJECT_CLASS(AnimationNodeStateMachinePlayback, Resource);

	using SwitchMode = AnimationNodeStateMachineTransition::SwitchMode;

	// Of the state that plays.
	float current_length = 0;
	float current_play_position = 0;
	int current_loop_count = 0;
	StringName current;

	// The state that fades out, if any.
	StringName fade_source;
	float fade_source_length = 0;
	float fade_duration = 0;
	float fade_elapsed = 0;

	// The states that are still ahead, the next one first.
	Vector<StringName> travel_path;
	bool playing = false;
	// What scripts asked for since the last pass.
	StringName requested_node;
	bool request_is_travel = false;
	bool stop_requested = false;

	bool _travel(const AnimationNodeStateMachine &p_machine, const StringName &p_target);
	// Whether there is anything to play. `r_starts` tells that it begins.
	bool _serve_requests(const AnimationNodeStateMachine &p_machine, bool &r_starts);
	// Null where the current state stays.
	Ref<AnimationNodeStateMachineTransition> _choose_transition(const AnimationNodeStateMachine &p_machine, StringName &r_next) const;
	float _blend_state(AnimationNodeStateMachine &r_machine, const StringName &p_state, float p_time, bool p_seek, float p_weight) const;
	bool _switch(AnimationNodeStateMachine &r_machine, const AnimationNodeStateMachineTransition &p_transition, const StringName &p_next);

protected:
	static void _bind_methods();

public:
	void travel(const StringName &p_to_node);
	void start(const StringName &p_node);
	void stop() { stop_requested = true; }
	bool is_playing() const { return playing; }
	StringName get_current_node() const { return current; }
	float get_current_play_position() const { return current_play_position; }
	float get_current_length() const { return current_length; }
	PoolStringArray get_travel_path() const;

	float process(AnimationNodeStateMachine &r_machine, float p_time, bool p_seek);

	AnimationNodeStateMachinePlayback() { set_local_to_scene(true); }
};

class AnimationNodeStateMachine : public AnimationRootNode {
	OBJECT_CLASS(AnimationNodeStateMachine, AnimationRootNode);

	friend class AnimationNodeStateMachinePlayback;

	struct State {
		Ref<AnimationRootNode> node;
		Vector2 position;
	};
	struct Transition {
		StringName from;
		StringName to;
		Ref<AnimationNodeStateMachineTransition> transition;
	};
	Map<StringName, State> states;
	Vector<Transition> transitions;
	const StringName playback = "playback";
	StringName start_node;
	StringName end_node;
	Vector2 graph_offset;

	Vector<StringName> _get_sorted_names() const;
	int _find_transition(const StringName &p_from, const StringName &p_to) const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	void add_node(const StringName &p_name, const Ref<AnimationNode> &p_node, const Vector2 &p_position = Vector2());
	void replace_node(const StringName &p_name, const Ref<AnimationNode> &p_node);
	Ref<AnimationNode> get_node(const StringName &p_name) const;
	void remove_node(const StringName &p_name);
	void rename_node(const StringName &p_name, const StringName &p_new_name);
	bool has_node(const StringName &p_name) const { return states.has(p_name); }
	StringName get_node_name(const Ref<AnimationNode> &p_node) const;
	// How far states are apart counts when a way is looked for.
	void set_node_position(const StringName &p_name, const Vector2 &p_position);
	Vector2 get_node_position(const StringName &p_name) const;

	bool has_transition(const StringName &p_from, const StringName &p_to) const { return _find_transition(p_from, p_to) >= 0; }
	void add_transition(const StringName &p_from, const StringName &p_to, const Ref<AnimationNodeStateMachineTransition> &p_transition);
	Ref<AnimationNodeStateMachineTransition> get_transition(int p_transition) const;
	StringName get_transition_from(int p_transition) const;
	StringName get_transition_to(int p_transition) const;
	int get_transition_count() const { return transitions.size(); }
	void remove_transition_by_index(int p_transition);
	void remove_transition(const StringName &p_from, const StringName &p_to);

	// Where the machine begins. Without a start node a script has to start the playback.
	void set_start_node(const StringName &p_node);
	String get_start_node() const { return start_node; }
	// The machine takes as long as this state.
	void set_end_node(const StringName &p_node);
	String get_end_node() const { return end_node; }
	void set_graph_offset(const Vector2 &p_offset) { graph_offset = p_offset; }
	Vector2 get_graph_offset() const { return graph_offset; }

	void get_parameter_list(List<PropertyInfo> *r_list) const override;
	Variant get_parameter_default_value(const StringName &p_name) const override;
	void get_child_nodes(List<ChildNode> *r_child_nodes) const override;
	float process(float p_time, bool p_seek) override;
	String get_caption() const override { return "StateMachine"; }
	Ref<AnimationNode> get_child_by_name(const StringName &p_name) const override { return get_node(p_name); }
};
