/*
 * Walks a state machine from state to state and blends the states on its way. Requests to travel
 * or start are only noted; `process` serves them at the beginning of the next pass, then blends
 * the current state with the one that fades out, and after that looks for a transition to take. A
 * travel becomes a list of states by an A* search over the transitions, and each switch takes the
 * first one off. An empty name stands for no state.
 */
#include "core/object/class_db.h"
#include "scene/animation/tree/animation_node_state_machine.h"

void AnimationNodeStateMachinePlayback::travel(const StringName &p_to_node) {
	request_is_travel = true;
	requested_node = p_to_node;
	stop_requested = false;
}

void AnimationNodeStateMachinePlayback::start(const StringName &p_node) {
	request_is_travel = false;
	requested_node = p_node;
	stop_requested = false;
}

PoolStringArray AnimationNodeStateMachinePlayback::get_travel_path() const {
	PoolStringArray path;
	for (const StringName &name : travel_path) {
		path.push_back(name);
	}
	return path;
}

// Fills `travel_path` with the states behind `current` up to and including the target. False
// leaves no way to follow; being at the target already is a success with an empty path.
bool AnimationNodeStateMachinePlayback::_travel(const AnimationNodeStateMachine &p_machine, const StringName &p_target) {
	const auto &states = p_machine.states;
	FAIL_IF_V(!playing, false);
	FAIL_IF_V(!states.has(p_target), false);
	FAIL_IF_V(!states.has(current), false);
	travel_path.clear();
	if (current == p_target) {
		return true;
	}
	current_loop_count = 0;

	struct AStarCost {
		float cost = 0;
		StringName reached_from;
	};
	HashMap<StringName, AStarCost> costs;
	// Transitions whose end was reached, but not what lies behind it.
	LocalVector<int> open;
	const Vector<AnimationNodeStateMachine::Transition> &transitions = p_machine.transitions;
	const Vector2 target_position = states[p_target].position;
	// The distance between the two states times the priority: 100 apart with priority 2 makes 200,
	// so low priorities attract the route.
	const auto get_length = [&](int p_transition) {
		const AnimationNodeStateMachine::Transition &transition = transitions[p_transition];
		return states[transition.from].position.distance_to(states[transition.to].position) * transition.transition->get_priority();
	};

	for (int i = 0; i < transitions.size(); ++i) {
		if (transitions[i].from != current) {
			continue;
		}
		open.push_back(i);
		costs[transitions[i].to] = { get_length(i), current };
		// A direct transition ends the search at once, even where a detour would cost less.
		if (transitions[i].to == p_target) {
			travel_path.push_back(p_target);
			return true;
		}
	}
	bool is_found = false;
	while (!is_found) {
		int selected = -1;
		float best = 1e20f;
		for (uint32_t i = 0; i < open.size(); ++i) {
			const StringName &to = transitions[open[i]].to;
			// The cost so far plus the straight distance to the target: reached at 150 and 50 away
			// makes 200, which goes before 210.
			const float estimate = costs[to].cost + states[to].position.distance_to(target_position);
			if (estimate < best) {
				selected = i;
				best = estimate;
			}
		}
		if (selected < 0) {
			return false;
		}
		const StringName from = transitions[open[selected]].to;
		const StringName back = transitions[open[selected]].from;
		for (int i = 0; i < transitions.size() && !is_found; ++i) {
			const StringName &to = transitions[i].to;
			if (transitions[i].from != from || to == back) {
				continue;
			}
			const float cost = get_length(i) + costs[from].cost;
			// A state that was reached before only takes over the cheaper cost and origin; it
			// isn't opened again.
			if (AStarCost *known = costs.getptr(to)) {
				if (cost < known->cost) {
					*known = { cost, from };
				}
				continue;
			}
			costs[to] = { cost, from };
			open.push_back(i);
			is_found = to == p_target;
		}
		// New entries were appended behind this one, so `selected` still points at the right one.
		open.remove(selected);
	}
	// Negative priorities may have closed a ring.
	for (StringName name = p_target; name != current; name = costs[name].reached_from) {
		if (travel_path.size() > states.size()) {
			travel_path.clear();
			return false;
		}
		travel_path.push_back(name);
	}
	// The path was gathered backwards from the target, but `_choose_transition` and `_switch`
	// expect the next state at index 0.
	travel_path.invert();
	return true;
}

// False means that nothing plays in this pass. `r_starts` is set where the current state has to
// play from its beginning. An idle machine without a request starts itself at its start node,
// unless a stop is pending.
bool AnimationNodeStateMachinePlayback::_serve_requests(const AnimationNodeStateMachine &p_machine, bool &r_starts) {
	const StringName start_node = p_machine.start_node;
	if (!playing && requested_node == StringName()) {
		if (stop_requested || start_node == StringName()) {
			return false;
		}
		start(start_node);
	}
	if (playing && stop_requested) {
		playing = false;
		stop_requested = false;
		return false;
	}
	if (requested_node == StringName()) {
		return true;
	}
	if (!request_is_travel) {
		travel_path.clear();
		current = std::exchange(requested_node, StringName());
		playing = true;
		r_starts = true;
	} else if (playing) {
		const StringName target = std::exchange(requested_node, StringName());
		// Without a way the machine jumps straight to the target.
		if (!_travel(p_machine, target)) {
			travel_path.clear();
			current = target;
		}
	} else if (!stop_requested && start_node != StringName()) {
		// The way to the requested state begins in the next pass.
		travel_path.clear();
		current = start_node;
		playing = true;
		r_starts = true;
	} else {
		// The request is dropped before the error, so that it is reported once and not in each
		// pass.
		const String target = std::exchange(requested_node, StringName());
		FAIL_NOW_V(false,
				"Can't travel to '" + target +
						"' if state machine is not playing. Maybe you need to enable Autoplay on Load for one of the nodes in your state "
						"machine or call .start() first?");
	}
	return true;
}

// Picks the transition by which to leave the current state, or null. On a travel it only has to
// lead to the next state of the path, whatever its condition; otherwise it must advance by itself
// or have a true condition, and the lowest priority wins: 1 before 3.
Ref<AnimationNodeStateMachineTransition> AnimationNodeStateMachinePlayback::_choose_transition(
		const AnimationNodeStateMachine &p_machine, StringName &r_next) const {
	Ref<AnimationNodeStateMachineTransition> chosen;
	for (const AnimationNodeStateMachine::Transition &transition : p_machine.transitions) {
		if (transition.from != current) {
			continue;
		}
		if (!travel_path.empty()) {
			if (transition.to != travel_path[0]) {
				continue;
			}
		} else {
			const StringName condition = transition.transition->get_condition_parameter();
			const bool advances =
					transition.transition->has_auto_advance() || (condition != StringName() && bool(p_machine.get_parameter(condition)));
			// Among equals the last one.
			if (!advances || (chosen.is_valid() && transition.transition->get_priority() > chosen->get_priority())) {
				continue;
			}
		}
		chosen = transition.transition;
		r_next = transition.to;
	}
	return chosen;
}

float AnimationNodeStateMachinePlayback::_blend_state(
		AnimationNodeStateMachine &r_machine, const StringName &p_state, float p_time, bool p_seek, float p_weight) const {
	const auto *state = r_machine.states.find(p_state);
	const Ref<AnimationNode> node = state ? state->value().node : Ref<AnimationRootNode>();
	return r_machine.blend_node(p_state, node, p_time, p_seek, p_weight, AnimationNode::FILTER_IGNORE, false);
}

// Returns false while the mode has to wait, and `process` asks again in the next pass. The new
// state is only rewound and measured here, at weight 0; it shows from the next pass on.
bool AnimationNodeStateMachinePlayback::_switch(
		AnimationNodeStateMachine &r_machine, const AnimationNodeStateMachineTransition &p_transition, const StringName &p_next) {
	const SwitchMode mode = p_transition.get_switch_mode();
	float fade = p_transition.get_xfade_time();
	// At the end means once no more is left than the fade takes: with length 2 and fade 0.4 it
	// waits at position 1.5 and switches at 1.7. After a loop the end has already passed, so it
	// cuts without a fade. Other modes wait until a running fade is over.
	if (mode == AnimationNodeStateMachineTransition::SWITCH_MODE_AT_END) {
		if (current_loop_count > 0) {
			fade = 0;
		} else if (fade < current_length - current_play_position) {
			return false;
		}
	} else if (fade_source != StringName()) {
		return false;
	}

	fade_source = fade != 0 ? current : StringName();
	// Has to be taken before `current_length` is overwritten with that of the new state.
	fade_source_length = current_length;
	fade_duration = fade != 0 ? fade : fade_duration;
	fade_elapsed = 0;
	if (!travel_path.empty()) {
		travel_path.remove(0);
	}
	current = p_next;
	current_length = _blend_state(r_machine, current, 0, true, 0);
	// Measuring has rewound the new state, so it is sought to the old position, limited to its
	// length: 1.5 becomes 1 in a state of length 1.
	if (mode == AnimationNodeStateMachineTransition::SWITCH_MODE_SYNC) {
		current_play_position = MIN(current_play_position, current_length);
		_blend_state(r_machine, current, current_play_position, true, 0);
	} else {
		current_play_position = 0;
	}
	current_loop_count = 0;
	return true;
}

float AnimationNodeStateMachinePlayback::process(AnimationNodeStateMachine &r_machine, float p_time, bool p_seek) {
	bool starts = false;
	if (!_serve_requests(r_machine, starts)) {
		return 0;
	}
	const bool rewinds = p_seek && p_time == 0;
	if (rewinds || starts || current == StringName()) {
		if (rewinds && r_machine.start_node != StringName()) {
			current = r_machine.start_node;
		}
		current_length = _blend_state(r_machine, current, 0, true, 1);
		current_play_position = 0;
		current_loop_count = 0;
	}
	if (!r_machine.states.has(current)) {
		playing = false;
		current = StringName();
		return 0;
	}

	float weight = 1;
	if (fade_source != StringName()) {
		// The current state weighs as much as has passed of the fade, the leaving one the rest:
		// 0.1 of 0.4 seconds make 0.25 and 0.75. A seek doesn't move the fade on, and a leaving
		// state that is gone ends it.
		if (r_machine.states.has(fade_source)) {
			fade_elapsed += p_seek ? 0 : p_time;
			weight = MIN(1.0f, fade_elapsed / fade_duration);
		}
		if (weight >= 1) {
			fade_source = StringName();
		}
	}
	float left = _blend_state(r_machine, current, p_time, p_seek, weight);
	if (fade_source != StringName()) {
		_blend_state(r_machine, fade_source, p_time, p_seek, 1 - weight);
	}
	current_length = MAX(current_length, left);
	// Length 2 with 0.5 left is position 1.5. A position smaller than the last one, such as 0.1
	// after 1.9, counts as a loop.
	const float position = current_length - left;
	current_loop_count += current_play_position > position;
	current_play_position = position;

	StringName next;
	const Ref<AnimationNodeStateMachineTransition> transition = _choose_transition(r_machine, next);
	if (transition.is_valid() && _switch(r_machine, *transition.ptr(), next)) {
		left = current_length;
	}
	// Until the end node is current its length is returned as the time left, so that a state in
	// between that runs out doesn't look like the end of the whole machine.
	if (r_machine.end_node != StringName() && r_machine.end_node != current) {
		// To ask a state for its length rewinds it, which one that still fades out would show.
		left = r_machine.end_node == fade_source ? fade_source_length : _blend_state(r_machine, r_machine.end_node, 0, true, 0);
	}
	return left;
}

void AnimationNodeStateMachinePlayback::_bind_methods() {
	using Self = AnimationNodeStateMachinePlayback;
	ClassDB::bind_method({ "travel", "to_node" }, &Self::travel);
	ClassDB::bind_method({ "start", "node" }, &Self::start);
	ClassDB::bind_method({ "stop" }, &Self::stop);
	ClassDB::bind_method({ "is_playing" }, &Self::is_playing);
	ClassDB::bind_method({ "get_current_node" }, &Self::get_current_node);
	ClassDB::bind_method({ "get_current_play_position" }, &Self::get_current_play_position);
	ClassDB::bind_method({ "get_current_length" }, &Self::get_current_length);
	ClassDB::bind_method({ "get_travel_path" }, &Self::get_travel_path);
}
