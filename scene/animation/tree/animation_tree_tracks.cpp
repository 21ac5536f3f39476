// What tracks aim at, and the passes that blend and write them.
#include "core/object/message_queue.h"
#include "core/object/object_guard.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_tree.h"
#include "scene/tree/scene_string_names.h"
#include "servers/audio/streams/audio_stream.h"

// Whether a pass may go on after it ran any code.
class AnimationTree::PassGuard {
	const AnimationTree *const tree;
	const ObjectGuard _guard;
	const uint32_t generation;

public:
	explicit PassGuard(AnimationTree *p_tree) : tree(p_tree), _guard(p_tree), generation(p_tree->cache_generation) {}
	explicit operator bool() const { return _guard && tree->cache_generation == generation; }
};

// Targets.

int AnimationTree::get_track_index(const NodePath &p_path) const {
	const TrackCache *track = track_cache.getptr(p_path);
	return track ? track->index : -1;
}

void AnimationTree::_clear_caches() {
	++cache_generation;
	playing_caches.clear();
	animation_tracks.clear();
	track_cache.clear();
	cache_valid = false;
}

bool AnimationTree::_make_cache(
		Node *p_base, const StringName &p_name, const Ref<Animation> &p_animation, int p_track, TrackCache &r_cache) {
	const NodePath path = p_animation->track_get_path(p_track);
	Ref<Resource> resource;
	Vector<StringName> leftover;
	Node *child = p_base->get_node_and_resource(path, resource, leftover, true);
	if (!child) {
		PRINT_ERROR("AnimationTree: '" + String(p_name) + "', couldn't resolve track:  '" + String(path) + "'");
		return false;
	}
	const StringName tree_exited = SceneStringNames::get_singleton()->tree_exited;
	if (!child->is_connected(tree_exited, this, "_node_removed")) {
		child->connect(tree_exited, this, "_node_removed", { child });
	}
	r_cache.type = p_animation->track_get_type(p_track);
	r_cache.object = child->get_instance_id();
	switch (r_cache.type) {
		case Animation::TYPE_TRANSFORM:
			if (!cast_to<Spatial>(child)) {
				PRINT_ERROR("AnimationTree: '" + String(p_name) + "', transform track does not point to spatial:  '" + String(path) + "'");
				return false;
			}
			if (const Skeleton *skeleton = cast_to<Skeleton>(child); skeleton && path.get_subname_count() == 1) {
				r_cache.bone_idx = skeleton->find_bone(path.get_subname(0));
			}
			break;
		case Animation::TYPE_VALUE:
		case Animation::TYPE_BEZIER: r_cache.subpath = leftover; [[fallthrough]];
		case Animation::TYPE_METHOD:
			if (resource.is_valid()) {
				r_cache.resource = resource;
				r_cache.object = resource->get_instance_id();
			}
			break;
		default: break;
	}
	return true;
}

bool AnimationTree::_update_caches(AnimationPlayer *p_player) {
	++setup_pass;
	++cache_generation;
	animation_tracks.clear();
	Node *base = p_player->get_node_or_null(p_player->get_root());
	if (!base) {
		PRINT_ERROR("AnimationTree: AnimationPlayer root is invalid.");
		set_active(false);
		return false;
	}
	List<StringName> names;
	p_player->get_animation_list(&names);
	for (const StringName &name : names) {
		const Ref<Animation> animation = p_player->get_animation(name);
		for (int i = 0; i < animation->get_track_count(); ++i) {
			const NodePath path = animation->track_get_path(i);
			if (TrackCache *track = track_cache.getptr(path)) {
				if (track->type == animation->track_get_type(i) && ObjectDB::get_instance(track->object)) {
					track->setup_pass = setup_pass;
					continue;
				}
				playing_caches.erase(track);
				track_cache.erase(path);
			}
			TrackCache track;
			if (_make_cache(base, name, animation, i, track)) {
				track.setup_pass = setup_pass;
				track_cache[path] = track;
			}
		}
	}
	int count = 0;
	LocalVector<NodePath> unused;
	for (auto &[path, track] : track_cache) {
		if (track.setup_pass == setup_pass) {
			track.index = count++;
		} else {
			playing_caches.erase(&track);
			unused.push_back(path);
		}
	}
	for (const NodePath &path : unused) {
		track_cache.erase(path);
	}
	cache_valid = true;
	return true;
}

const LocalVector<AnimationTree::TrackCache *> &AnimationTree::_get_animation_tracks(const Ref<Animation> &p_animation) {
	LocalVector<TrackCache *> &tracks = animation_tracks[p_animation->get_instance_id()];
	if (int(tracks.size()) != p_animation->get_track_count()) {
		tracks.clear();
		for (int i = 0; i < p_animation->get_track_count(); ++i) {
			tracks.push_back(track_cache.getptr(p_animation->track_get_path(i)));
		}
	}
	return tracks;
}

// The pass.

void AnimationTree::_disable(const char *p_reason) {
	PRINT_ERROR(p_reason);
	cache_valid = false;
	set_active(false);
}

AnimationPlayer *AnimationTree::_find_player() {
	if (tree_root.is_null()) {
		_disable("AnimationTree: root AnimationNode is not set, disabling playback.");
		return nullptr;
	}
	Node *node = get_node_or_null(anim_player);
	if (!node) {
		_disable("AnimationTree: no valid AnimationPlayer path set, disabling playback");
		return nullptr;
	}
	AnimationPlayer *player = cast_to<AnimationPlayer>(node);
	const ObjectID id = player ? player->get_instance_id() : 0;
	if (id != last_animation_player) {
		_connect_player(false);
		last_animation_player = id;
		_connect_player(true);
		// Its animations may aim elsewhere.
		_clear_caches();
	}
	if (!player) {
		_disable("AnimationTree: path points to a node not an AnimationPlayer, disabling playback");
	}
	return player;
}

void AnimationTree::_process_graph(float p_delta) {
	_update_properties();
	root_motion_transform = Transform();
	AnimationPlayer *player = _find_player();
	if (!player || (!cache_valid && !_update_caches(player))) {
		return;
	}

	const PassGuard guard(this);
	const Ref<AnimationNode> root = tree_root;
	AnimationNode::PassState state;
	state.player = player->get_instance_id();
	state.tree = get_instance_id();
	state.track_count = track_cache.size();
	++process_pass;
	root->reset_track_weights(state.track_count);
	if (std::exchange(started, false)) {
		root->_process_in_context("parameters/", nullptr, &state, 0, true, Vector<StringName>());
	}
	if (guard) {
		root->_process_in_context("parameters/", nullptr, &state, p_delta, false, Vector<StringName>());
	}
	if (!guard || !state.valid) {
		return;
	}
	for (const AnimationNode::AnimationState &animation_state : state.animation_states) {
		_blend_animation(guard, animation_state);
		if (!guard) {
			return;
		}
	}
	_apply(guard);
}

void AnimationTree::_blend_animation(const PassGuard &p_guard, const AnimationNode::AnimationState &p_state) {
	const Ref<Animation> &animation = p_state.animation;
	const int count = animation->get_track_count();
	for (int i = 0; i < count && i < animation->get_track_count(); ++i) {
		TrackCache *track = _get_animation_tracks(animation)[i];
		CONTINUE_IF(!track, "The animation player didn't have this track when its animations were looked through.");
		if (track->type != animation->track_get_type(i)) {
			continue;
		}
		const float weight = p_state.node->get_track_weight(track->index) * p_state.blend;
		if (weight < 0.00001) {
			continue;
		}
		track->root_motion = animation->track_get_path(i) == root_motion_track;
		switch (track->type) {
			case Animation::TYPE_TRANSFORM:
				if (track->root_motion) {
					_blend_root_motion(*track, p_state, i, weight);
				} else {
					_blend_transform(*track, p_state, i, weight);
				}
				break;
			case Animation::TYPE_VALUE: _blend_value(p_guard, *track, p_state, i, weight); break;
			case Animation::TYPE_METHOD:
				if (p_state.delta != 0 && is_inside_tree()) {
					_call_methods(*track, p_state, i);
				}
				break;
			case Animation::TYPE_BEZIER: {
				const float value = animation->bezier_track_interpolate(i, p_state.time);
				if (std::exchange(track->process_pass, process_pass) != process_pass) {
					track->bezier_value = value;
				}
				track->bezier_value += (value - track->bezier_value) * weight;
				break;
			}
			case Animation::TYPE_AUDIO: _play_sound(p_guard, *track, p_state, i, weight); break;
			case Animation::TYPE_ANIMATION: _play_animation(*track, p_state, i); break;
		}
		if (!p_guard) {
			return;
		}
	}
}

void AnimationTree::_blend_transform(TrackCache &r_track, const AnimationNode::AnimationState &p_state, int p_index, float p_weight) {
	Vector3 loc;
	Quat rot;
	Vector3 scale;
	const bool is_sampled = p_state.animation->transform_track_interpolate(p_index, p_state.time, &loc, &rot, &scale) == OK;
	if (std::exchange(r_track.process_pass, process_pass) != process_pass) {
		r_track.loc = loc;
		r_track.rot = rot;
		r_track.rot_blend_sum = 0;
		r_track.scale = scale;
	}
	if (!is_sampled) {
		return;
	}
	r_track.loc = r_track.loc.linear_interpolate(loc, p_weight);
	r_track.scale = r_track.scale.linear_interpolate(scale, p_weight);
	// Each rotation counts by its weight, whatever their order.
	const float sum = r_track.rot_blend_sum + p_weight;
	r_track.rot = r_track.rot_blend_sum == 0 ? rot : rot.slerp(r_track.rot, r_track.rot_blend_sum / sum).normalized();
	r_track.rot_blend_sum = sum;
}

void AnimationTree::_blend_root_motion(TrackCache &r_track, const AnimationNode::AnimationState &p_state, int p_index, float p_weight) {
	struct Sample {
		Vector3 loc;
		Quat rot;
		Vector3 scale;
	};
	const Animation &animation = *p_state.animation.ptr();
	const auto sample = [&](float p_time, Sample &r_sample) {
		return animation.transform_track_interpolate(p_index, p_time, &r_sample.loc, &r_sample.rot, &r_sample.scale) == OK;
	};
	if (std::exchange(r_track.process_pass, process_pass) != process_pass) {
		r_track.loc = Vector3();
		r_track.rot = Quat();
		r_track.rot_blend_sum = 0;
		r_track.scale = Vector3(1, 1, 1);
	}
	const auto add_way = [&](float p_from, float p_to) {
		Sample from, to;
		if (!sample(p_from, from)) {
			return false;
		}
		sample(p_to, to);
		r_track.loc += (to.loc - from.loc) * p_weight;
		r_track.scale += (to.scale - from.scale) * p_weight;
		const Quat turn = Quat().slerp(from.rot.normalized().inverse() * to.rot.normalized(), p_weight).normalized();
		r_track.rot = (r_track.rot * turn).normalized();
		return true;
	};

	float previous = p_state.time - p_state.delta;
	if (previous < 0) {
		previous = animation.has_loop() ? animation.get_length() + previous : 0;
	}
	if (previous > p_state.time) {
		if (!add_way(previous, animation.get_length())) {
			return;
		}
		previous = 0;
	}
	add_way(previous, p_state.time);
}

void AnimationTree::_blend_value(
		const PassGuard &p_guard, TrackCache &r_track, const AnimationNode::AnimationState &p_state, int p_index, float p_weight) {
	const Animation &animation = *p_state.animation.ptr();
	const Animation::UpdateMode mode = animation.value_track_get_update_mode(p_index);
	if (mode == Animation::UPDATE_CONTINUOUS || mode == Animation::UPDATE_CAPTURE) {
		const Variant value = animation.value_track_interpolate(p_index, p_state.time);
		if (value.get_type() == Variant::NIL) {
			return;
		}
		if (std::exchange(r_track.process_pass, process_pass) != process_pass) {
			r_track.value = value;
		}
		const Variant earlier = r_track.value;
		Variant::interpolate(earlier, value, p_weight, r_track.value);
		return;
	}
	if (p_state.delta == 0) {
		return;
	}
	List<int> indices;
	animation.value_track_get_key_indices(p_index, p_state.time, p_state.delta, &indices);
	for (int index : indices) {
		Object *object = ObjectDB::get_instance(r_track.object);
		if (!object) {
			return;
		}
		object->set_indexed(r_track.subpath, animation.track_get_key_value(p_index, index));
		if (!p_guard) {
			return;
		}
	}
}

void AnimationTree::_call_methods(const TrackCache &p_track, const AnimationNode::AnimationState &p_state, int p_index) {
	const Animation &animation = *p_state.animation.ptr();
	List<int> indices;
	animation.method_track_get_key_indices(p_index, p_state.time, p_state.delta, &indices);
	for (int index : indices) {
		const Vector<Variant> params = animation.method_track_get_params(p_index, index);
		const int s = params.size();
		CONTINUE_IF(s > 5);
		const Variant *arguments[5];
		for (int i = 0; i < s; ++i) {
			arguments[i] = &params[i];
		}
		MessageQueue::get_singleton()->push_call(p_track.object, animation.method_track_get_name(p_index, index), arguments, s);
	}
}

void AnimationTree::_play_sound(
		const PassGuard &p_guard, TrackCache &r_track, const AnimationNode::AnimationState &p_state, int p_index, float p_weight) {
	const Animation &animation = *p_state.animation.ptr();
	const float time = p_state.time;
	const ObjectID id = r_track.object;
	const auto call = [&](const StringName &p_method, const Variant &p_argument = Variant()) {
		if (Object *object = ObjectDB::get_instance(id)) {
			if (p_argument.get_type() == Variant::NIL) {
				object->call(p_method);
			} else {
				object->call(p_method, p_argument);
			}
		}
		return bool(p_guard);
	};
	const auto stop = [&]() {
		r_track.playing = false;
		playing_caches.erase(&r_track);
		return call("stop");
	};

	int key = -1;
	if (p_state.seeked) {
		key = animation.track_find_key(p_index, time);
		if (key < 0) {
			return;
		}
	} else {
		List<int> indices;
		animation.track_get_key_indices_in_range(p_index, time, p_state.delta, &indices);
		if (!indices.empty()) {
			key = indices.back()->get();
		} else if (r_track.playing) {
			const float elapsed = r_track.start > time ? animation.get_length() - r_track.start + time : time - r_track.start;
			if (((!animation.has_loop() && time < r_track.start) || (r_track.len > 0 && elapsed > r_track.len)) && !stop()) {
				return;
			}
		}
	}
	if (key >= 0) {
		const Ref<AudioStream> stream = animation.audio_track_get_key_stream(p_index, key);
		if (stream.is_null()) {
			if (!stop()) {
				return;
			}
		} else {
			const float elapsed = p_state.seeked ? time - animation.track_get_key_time(p_index, key) : 0;
			const float offset = animation.audio_track_get_key_start_offset(p_index, key) + elapsed;
			const float end = animation.audio_track_get_key_end_offset(p_index, key);
			const float length = stream->get_length();
			if (p_state.seeked && offset > length - end) {
				stop();
				return;
			}
			r_track.playing = true;
			r_track.start = time;
			r_track.len = length != 0 && end > 0 ? length - offset - end : 0;
			playing_caches.insert(&r_track);
			if (!call("set_stream", stream) || !call("play", offset)) {
				return;
			}
		}
	}
	const float db = std::log(MAX(double(p_weight), 0.00001)) * 8.685889638065037;
	const Object *object = ObjectDB::get_instance(id);
	if (object) {
		call(object->has_method("set_unit_db") ? "set_unit_db" : "set_volume_db", db);
	}
}

void AnimationTree::_play_animation(TrackCache &r_track, const AnimationNode::AnimationState &p_state, int p_index) {
	AnimationPlayer *player = cast_to<AnimationPlayer>(ObjectDB::get_instance(r_track.object));
	if (!player) {
		return;
	}
	const Animation &animation = *p_state.animation.ptr();
	const ObjectGuard player_guard(player);
	const auto note_start = [&]() {
		r_track.playing = true;
		playing_caches.insert(&r_track);
	};

	if (p_state.delta != 0 && !p_state.seeked) {
		List<int> indices;
		animation.track_get_key_indices_in_range(p_index, p_state.time, p_state.delta, &indices);
		if (indices.empty()) {
			return;
		}
		const StringName name = animation.animation_track_get_key_animation(p_index, indices.back()->get());
		if (name != "[stop]" && player->has_animation(name)) {
			note_start();
			player->play(name);
		} else if (playing_caches.has(&r_track)) {
			playing_caches.erase(&r_track);
			r_track.playing = false;
			player->stop();
		}
		return;
	}

	const int key = animation.track_find_key(p_index, p_state.time);
	const StringName name = key < 0 ? StringName("[stop]") : animation.animation_track_get_key_animation(p_index, key);
	if (name == "[stop]" || !player->has_animation(name)) {
		return;
	}
	const Ref<Animation> shown = player->get_animation(name);
	const float elapsed = p_state.time - animation.track_get_key_time(p_index, key);
	const float position = shown->has_loop() ? Math::fposmod(elapsed, shown->get_length()) : MAX(elapsed, shown->get_length());
	if (player->is_playing() || p_state.seeked) {
		note_start();
		player->play(name);
		if (player_guard) {
			player->seek(position);
		}
	} else {
		player->set_assigned_animation(name);
		player->seek(position, true);
	}
}

// Writing what has come together.

void AnimationTree::_apply_transform(const TrackCache &p_track, Object *p_object) {
	const Transform transform(Basis(p_track.rot, p_track.scale), p_track.loc);
	Skeleton *skeleton = p_track.bone_idx >= 0 ? cast_to<Skeleton>(p_object) : nullptr;
	if (p_track.root_motion) {
		root_motion_transform = transform;
		if (skeleton) {
			const Transform rest = skeleton->get_bone_rest(p_track.bone_idx);
			root_motion_transform = rest * transform * rest.affine_inverse();
		}
	} else if (skeleton) {
		skeleton->set_bone_pose(p_track.bone_idx, transform);
	} else if (Spatial *spatial = cast_to<Spatial>(p_object)) {
		spatial->set_transform(transform);
	}
}

void AnimationTree::_apply(const PassGuard &p_guard) {
	const uint64_t pass = process_pass;
	for (auto &[path, track] : track_cache) {
		Object *object = track.process_pass == pass ? ObjectDB::get_instance(track.object) : nullptr;
		if (!object) {
			continue;
		}
		switch (track.type) {
			case Animation::TYPE_TRANSFORM: _apply_transform(track, object); break;
			case Animation::TYPE_VALUE: object->set_indexed(track.subpath, track.value); break;
			case Animation::TYPE_BEZIER: object->set_indexed(track.subpath, track.bezier_value); break;
			default: break;
		}
		if (!p_guard) {
			return;
		}
	}
}
