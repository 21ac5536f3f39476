// What happens in each frame: the graph hands time and weights down to its animations, these add up at their targets, and what came
// together is written.
#include "core/object/call_up_to_null.h"
#include "core/object/object_guard.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/tree/animation_tree_player.h"

// A step of the player starts in _process_graph, which finds the targets anew if caches_dirty is
// set and then walks the nodes from out_name by recursion. The walk moves the clocks and leaves in
// the animation nodes a stretch of time and a weight per track; nodes with enough weight land in
// active_list. _prepare_tracks, _sample and _write_tracks then work on track_map, into which the
// nodes' track_refs point, so that both have to be rebuilt together. These three can run foreign
// code and stop once the player is gone or caches_dirty has been set again.
constexpr double LEAST_WEIGHT = 0.00001;

void AnimationTreePlayer::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: {
			// Static, so the warning comes once per run, however many players enter a tree.
			static bool is_told = false;
			if (!std::exchange(is_told, true)) {
				err_print_error("AnimationTreePlayer::_notification", __FILE__, __LINE__,
						"This method has been deprecated and will be removed in the future.",
						"AnimationTreePlayer has been deprecated. Use AnimationTree instead.", ERROR_TYPE_WARNING);
			}
			if (!processing) {
				set_physics_process_internal(false);
				set_process_internal(false);
			}
			break;
		}
		case NOTIFICATION_READY:
			caches_dirty = true;
			_update_sources();
			break;
		case NOTIFICATION_INTERNAL_PROCESS:
			// The mode is tested here as well as in _set_process, so a callback that doesn't fit
			// it can't move the graph a second time.
			if (animation_process_mode == ANIMATION_PROCESS_IDLE && processing) {
				_process_graph(get_process_delta_time());
			}
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS:
			if (animation_process_mode != ANIMATION_PROCESS_IDLE && processing) {
				_process_graph(get_physics_process_delta_time());
			}
			break;
	}
}

// p_force applies the callback switch again although processing stays the same. That is needed
// after a change of active or of the mode, since both enter into the switch but not into the early
// return.
void AnimationTreePlayer::_set_process(bool p_process, bool p_force) {
	if (processing == p_process && !p_force) {
		return;
	}
	if (animation_process_mode == ANIMATION_PROCESS_PHYSICS) {
		set_physics_process_internal(p_process && active);
	} else if (animation_process_mode == ANIMATION_PROCESS_IDLE) {
		set_process_internal(p_process && active);
	}
	processing = p_process;
}

// Targets.

void AnimationTreePlayer::_recompute_caches(const StringName &p_node) {
	// The recursion keeps no record of visited nodes, so it needs a graph without cycles.
	FAIL_IF(!node_map.has(p_node));
	GraphNode &node = *node_map[p_node];
	if (node.type == NODE_ANIMATION) {
		// Cleared first, so a node reached by two ways doesn't hold its tracks twice.
		node.track_refs.clear();
		for (int i = 0; node.animation.is_valid() && i < node.animation->get_track_count(); ++i) {
			// A track without a target is left out. The list can thus be shorter than the
			// animation's, which is why the entry keeps the track's own number.
			if (Track *track = _find_track(node.animation->track_get_path(i))) {
				// Several animations can share a target; one transform track among them is enough
				// to mark it.
				track->is_transform = track->is_transform || node.animation->track_get_type(i) == Animation::TYPE_TRANSFORM;
				node.track_refs.push_back({ i, track, 0 });
			}
		}
	}
	for (const StringName &input : node.inputs) {
		_recompute_caches(input);
	}
}

AnimationTreePlayer::Track *AnimationTreePlayer::_find_track(const NodePath &p_path) {
	Node *parent = get_node(base_path);
	FAIL_IF_V(!parent, nullptr);
	Ref<Resource> resource;
	Vector<StringName> leftover;
	Node *child = parent->get_node_and_resource(p_path, resource, leftover, true);
	if (!child) {
		PRINT_WARNING("Animation track references unknown Node: '" + String(p_path) + "'.");
		return nullptr;
	}
	const Skeleton *skeleton = cast_to<Skeleton>(child);
	const int bone = skeleton && p_path.get_subname_count() > 0 ? skeleton->find_bone(p_path.get_subname(0)) : -1;
	// The key is made of what the path leads to, not of the path itself. Two spellings of a way to
	// the same node and property share one entry, and their animations blend there.
	Track &track = track_map[{ child->get_instance_id(), p_path.get_concatenated_subnames(), bone }];
	track.object = resource.is_valid() ? resource->get_instance_id() : child->get_instance_id();
	track.resource = resource;
	track.bone_idx = bone;
	// A bone gets an empty subpath, because the later stages take a target with a subpath for a
	// property.
	track.subpath = bone < 0 ? leftover : Vector<StringName>();
	return &track;
}

// The graph.

void AnimationTreePlayer::Weights::scale(float p_factor, const Filter *p_filter, float p_filtered_factor) {
	// A filtered path first gets its own entry with the weight it had through fallback, as it is
	// about to part from the rest. With fallback 0.8, p_factor 0.25 and p_filtered_factor 1, the
	// path stays at 0.8 while fallback drops to 0.2.
	if (p_filter) {
		for (const auto &[path, is_filtered] : *p_filter) {
			if (!paths.has(path)) {
				paths[path] = fallback;
			}
		}
	}
	for (auto &[path, weight] : paths) {
		weight *= p_filter && p_filter->has(path) ? p_filtered_factor : p_factor;
	}
	// Scaled last: the entries made above start from the unscaled fallback and would otherwise be
	// scaled twice.
	fallback *= p_factor;
}

float AnimationTreePlayer::Weights::get(const NodePath &p_path) const {
	const float *weight = paths.getptr(p_path);
	return weight ? *weight : fallback;
}

// p_time is a position when p_seek is set and a difference otherwise. The result is the time left
// to the end, by which the nodes above time their fades and switches; without an animation it is
// 0.
float AnimationTreePlayer::_process_animation(GraphNode &r_node, float p_time, bool p_seek, const Weights &p_weights) {
	if (r_node.animation.is_null()) {
		return 0;
	}
	r_node.step_from = r_node.time;
	r_node.time = p_seek ? p_time : MAX(0.0f, r_node.time + p_time);
	const float length = r_node.animation->get_length();
	// Cut off before the step is measured, so the step holds just the way really gone: from 0.9 by
	// 0.3 with length 1 gives a step of 0.1. A loop wraps afterwards: the same numbers give a step
	// of 0.3 and a time of 0.2.
	if (!r_node.animation->has_loop()) {
		r_node.time = MIN(r_node.time, length);
	}
	r_node.step = r_node.time - r_node.step_from;
	if (r_node.animation->has_loop() && length != 0) {
		r_node.time = Math::fposmod(r_node.time, length);
	}
	// A jump covers no way, so the stretch starts and ends where it lands.
	if (p_seek) {
		r_node.step_from = r_node.time;
		r_node.step = 0;
	}
	bool has_weight = false;
	for (TrackRef &track : r_node.track_refs) {
		const NodePath path = r_node.animation->track_get_path(track.local_track);
		track.weight = r_node.filter.has(path) ? 0 : p_weights.get(path);
		has_weight = has_weight || track.weight > LEAST_WEIGHT;
	}
	// The clock has moved on even without weight; such a node is merely not sampled.
	if (has_weight) {
		active_list.push_back(&r_node);
	}
	return length - r_node.time;
}

float AnimationTreePlayer::_process_one_shot(GraphNode &r_node, float p_time, bool p_seek, Weights &r_weights) {
	if (!r_node.active) {
		return _process_node(r_node.inputs[0], p_time, p_seek, r_weights);
	}
	if (p_seek) {
		r_node.time = p_time;
	}
	// A fresh start outranks a seek: the fades count from 0.
	if (r_node.start) {
		r_node.time = 0;
	}
	// The share of the shot. With fade_in 0.5 and time 0.1 it is 0.2. On a start, remaining still
	// belongs to the shot before, so fading out isn't considered.
	float blend = 1;
	if (r_node.fade_in > r_node.time) {
		blend = r_node.time / r_node.fade_in;
	} else if (!r_node.start && r_node.fade_out > r_node.remaining) {
		blend = r_node.remaining / r_node.fade_out;
	}
	// Copied before r_weights is scaled in place. Filtered paths stay whole with the main input
	// and get 0 from the shot; with mix the main input isn't lowered at all.
	Weights shot_weights = r_weights;
	r_weights.scale(r_node.mix ? 1 : 1 - blend, &r_node.filter, 1);
	shot_weights.scale(blend, &r_node.filter, 0);
	const float main_left = _process_node(r_node.inputs[0], p_time, p_seek, r_weights);
	// On a start the shot is sought to p_time, which is where its first step ends, matching the
	// node's own clock that goes from 0 to p_time.
	const float shot_left = _process_node(r_node.inputs[1], p_time, p_seek || r_node.start, shot_weights);
	if (std::exchange(r_node.start, false)) {
		r_node.remaining = shot_left;
	}
	if (!p_seek) {
		r_node.time += p_time;
		r_node.remaining = shot_left;
		r_node.active = shot_left > 0;
	}
	return MAX(main_left, r_node.remaining);
}

float AnimationTreePlayer::_process_transition(GraphNode &r_node, float p_time, bool p_seek, Weights &r_weights) {
	if (r_node.previous < 0) {
		const float left = _process_node(r_node.inputs[r_node.current], p_time, p_seek, r_weights);
		// The switch begins while there is still enough left to fade: with xfade 0.5 it comes once
		// 0.5 or less remains. After the last input the first follows.
		if (r_node.auto_advance[r_node.current] && r_node.xfade >= left) {
			_set_current(r_node, (r_node.current + 1) % r_node.inputs.size());
		}
		return left;
	}
	// The share of the previous input: 0.2 remaining of 0.8 gives 0.25. Without a fade it keeps
	// the whole weight for this step, and nothing is divided by 0.
	const float blend = r_node.xfade == 0 ? 1 : r_node.xfade_remaining / r_node.xfade;
	Weights previous_weights = r_weights;
	r_weights.scale(1 - blend);
	previous_weights.scale(blend);
	// The new input is sought to its beginning in the first step after a switch, unless a seek
	// from above sets its position.
	const bool begins = std::exchange(r_node.switched, false) && !p_seek;
	const float left = _process_node(r_node.inputs[r_node.current], begins ? 0 : p_time, begins || p_seek, r_weights);
	// A seek is meant for the current input; the previous one stands still meanwhile.
	_process_node(r_node.inputs[r_node.previous], p_seek ? 0 : p_time, false, previous_weights);
	if (!p_seek) {
		r_node.xfade_remaining -= p_time;
		if (r_node.xfade_remaining < 0) {
			r_node.previous = -1;
		}
	}
	return left;
}

// Nodes scale r_weights in place and hand it on. A node with several inputs must therefore copy it
// for the others before it scales or descends.
float AnimationTreePlayer::_process_node(const StringName &p_node, float p_time, bool p_seek, Weights &r_weights) {
	FAIL_IF_V(!node_map.has(p_node), 0);
	GraphNode &node = *node_map[p_node];
	const auto process_input = [&](int p_input, Weights &r_input_weights) {
		return _process_node(node.inputs[p_input], p_time, p_seek, r_input_weights);
	};
	switch (node.type) {
		case NODE_ANIMATION: return _process_animation(node, p_time, p_seek, r_weights);
		case NODE_ONESHOT: return _process_one_shot(node, p_time, p_seek, r_weights);
		case NODE_TRANSITION: return _process_transition(node, p_time, p_seek, r_weights);
		case NODE_MIX: {
			Weights mixed = r_weights;
			mixed.scale(node.amount);
			const float left = process_input(0, r_weights);
			process_input(1, mixed);
			return left;
		}
		case NODE_BLEND2: {
			Weights blended = r_weights;
			r_weights.scale(1 - node.amount, &node.filter, 1);
			blended.scale(node.amount, &node.filter, 0);
			const float left = process_input(0, r_weights);
			process_input(1, blended);
			return left;
		}
		// Input 1 is the middle. An amount of -0.3 gives input 0 a weight of 0.3, the middle 0.7
		// and input 2 nothing.
		case NODE_BLEND3: {
			Weights plus = r_weights, minus = r_weights;
			plus.scale(MAX(node.amount, 0.0f));
			minus.scale(MAX(-node.amount, 0.0f));
			r_weights.scale(1 - std::abs(node.amount));
			const float left = process_input(1, r_weights);
			process_input(0, minus);
			process_input(2, plus);
			return left;
		}
		// Two pairs, blended by x and y. The pairs add up rather than share a whole.
		case NODE_BLEND4: {
			Weights second = r_weights, third = r_weights, fourth = r_weights;
			r_weights.scale(1 - node.blend4.x);
			second.scale(node.blend4.x);
			third.scale(1 - node.blend4.y);
			fourth.scale(node.blend4.y);
			const float first_left = process_input(0, r_weights);
			process_input(1, second);
			const float third_left = process_input(2, third);
			process_input(3, fourth);
			return MAX(first_left, third_left);
		}
		// A position passes unscaled, a difference is scaled. The time left is turned back into
		// outer time: 2 seconds at amount 2 last 1 second, and at amount 0 they don't end.
		case NODE_TIMESCALE: {
			const float left = _process_node(node.inputs[0], p_seek ? p_time : p_time * node.amount, p_seek, r_weights);
			return node.amount == 0 ? INFINITY : left / node.amount;
		}
		case NODE_TIMESEEK: {
			// The request is used up even when a seek from above takes its place.
			const float position = std::exchange(node.seek_position, -1.0f);
			const bool seeks = position >= 0 && !p_seek;
			return _process_node(node.inputs[0], seeks ? position : p_time, seeks || p_seek, r_weights);
		}
		default: return process_input(0, r_weights);
	}
}

void AnimationTreePlayer::_process_graph(float p_delta) {
	// in_pass keeps code run by this pass from starting another one inside it.
	if (connect_state != CONNECT_OK || in_pass) {
		return;
	}
	// Has to come before the walk, which writes weights into track_refs. From here on, a set
	// caches_dirty means that the graph changed during the pass.
	if (caches_dirty) {
		track_map.clear();
		_recompute_caches(out_name);
		caches_dirty = false;
	}
	active_list.clear();
	Weights weights;
	const bool resets = std::exchange(reset_requested, false);
	_process_node(out_name, resets ? 0 : p_delta, resets, weights);

	// Properties and methods run any code. The pass ends where that has changed the graph or the player is gone.
	const ObjectGuard guard(this);
	in_pass = true;
	bool goes_on = _prepare_tracks();
	for (uint32_t i = 0; goes_on && i < active_list.size(); ++i) {
		goes_on = _sample(*active_list[i]);
	}
	if (goes_on) {
		_write_tracks();
	}
	// A deleted player must not be written to.
	if (guard) {
		in_pass = false;
	}
}

bool AnimationTreePlayer::_prepare_tracks() {
	const ObjectGuard guard(this);
	for (auto &[key, track] : track_map) {
		track.loc = Vector3();
		track.rot = Quat();
		// Holds the difference from a scale of 1, so that weighted parts can be summed from 0;
		// _write_tracks adds the 1 again.
		track.scale = Vector3();
		track.value = Variant();
		track.is_waiting = false;
		track.is_sampled = false;
		Object *object = track.subpath.empty() ? nullptr : ObjectDB::get_instance(track.object);
		if (object) {
			// The present value serves for its type alone: zeroed, it is what the weighted sum
			// starts from.
			Variant value = object->get_indexed(track.subpath);
			// The guard is asked first, as caches_dirty can't be read once the player is gone.
			if (!guard || caches_dirty) {
				return false;
			}
			value.zero();
			track.value = value;
		}
	}
	return true;
}

bool AnimationTreePlayer::_sample(const GraphNode &p_node) {
	const ObjectGuard guard(this);
	// Holds the animation while the methods it calls run.
	const Ref<Animation> animation = p_node.animation;
	for (const TrackRef &ref : p_node.track_refs) {
		const int index = ref.local_track;
		if (ref.weight < LEAST_WEIGHT || index >= animation->get_track_count() || !animation->track_is_enabled(index)) {
			continue;
		}
		Track &track = *ref.track;
		switch (animation->track_get_type(index)) {
			case Animation::TYPE_VALUE:
				if (animation->value_track_get_update_mode(index) == Animation::UPDATE_CONTINUOUS) {
					const Variant sum = track.value;
					Variant::add_weighted(sum, animation->value_track_interpolate(index, p_node.time), ref.weight, track.value);
				} else if (const int key = animation->track_find_key(index, p_node.time); key >= 0) {
					track.value = animation->track_get_key_value(index, key);
				}
				break;
			case Animation::TYPE_TRANSFORM: {
				Vector3 loc;
				Quat rot;
				Vector3 scale;
				if (animation->transform_track_interpolate(index, p_node.time, &loc, &rot, &scale) != OK) {
					track.is_waiting = true;
					break;
				}
				track.is_sampled = true;
				track.loc += loc * ref.weight;
				// A scale of 1.5 at weight 0.5 adds 0.25 and is written as 1.25.
				track.scale += (scale - Vector3(1, 1, 1)) * ref.weight;
				track.rot = track.rot * Quat().slerp(rot, ref.weight);
				break;
			}
			case Animation::TYPE_METHOD: {
				List<int> indices;
				animation->track_get_passed_keys(index, p_node.step_from, p_node.time, p_node.step, &indices);
				const ObjectID id = track.object;
				for (int key : indices) {
					// Looked up before each call, as the one before may have freed the object.
					Object *object = ObjectDB::get_instance(id);
					if (!object) {
						break;
					}
					const Vector<Variant> params = animation->method_track_get_params(index, key);
					// Parameters beyond the fifth are dropped.
					const int count = MIN(params.size(), 5);
					ArgumentPointers pointers(count);
					for (int j = 0; j < count; ++j) {
						pointers[j] = &params[j];
					}
					Variant::CallError error;
					call_up_to_null(object, animation->method_track_get_name(index, key), pointers, count, error);
					if (!guard || caches_dirty) {
						return false;
					}
				}
				break;
			}
			default: break;
		}
	}
	return true;
}

void AnimationTreePlayer::_write_tracks() {
	const ObjectGuard guard(this);
	for (const auto &[key, track] : track_map) {
		Object *object = ObjectDB::get_instance(track.object);
		if (!object) {
			continue;
		}
		if (!track.subpath.empty()) {
			object->set_indexed(track.subpath, track.value);
		} else if (track.is_transform && (track.is_sampled || !track.is_waiting)) {
			const Transform transform(Basis(track.rot, track.scale + Vector3(1, 1, 1)), track.loc);
			if (Skeleton *skeleton = track.bone_idx >= 0 ? cast_to<Skeleton>(object) : nullptr) {
				skeleton->set_bone_pose(track.bone_idx, transform);
			} else if (Spatial *spatial = cast_to<Spatial>(object)) {
				spatial->set_transform(transform);
			}
		}
		if (!guard || caches_dirty) {
			return;
		}
	}
}
