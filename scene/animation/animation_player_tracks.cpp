// What tracks aim at, and what they do there in a pass.
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/animation_player_guard.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"
#include "servers/audio/streams/audio_stream.h"

// Targets.

void AnimationPlayer::_ensure_node_caches(AnimationData &r_data) {
	const Animation &animation = *r_data.animation.ptr();
	if (int(r_data.targets.size()) == animation.get_track_count()) {
		return;
	}
	Node *parent = get_node(root);
	FAIL_IF(!parent);
	r_data.targets.clear();
	for (int i = 0; i < animation.get_track_count(); ++i) {
		r_data.targets.push_back(TrackTarget());
		const NodePath path = animation.track_get_path(i);
		Ref<Resource> resource;
		Vector<StringName> leftover;
		Node *child = parent->get_node_and_resource(path, resource, leftover, true);
		CONTINUE_IF(!child, "On Animation: '" + r_data.name + "', couldn't resolve track:  '" + String(path) + "'.");

		int bone = -1;
		if (const Skeleton *skeleton = cast_to<Skeleton>(child); skeleton && path.get_subname_count() == 1) {
			bone = skeleton->find_bone(path.get_subname(0));
			if (bone < 0) {
				continue;
			}
		}
		Object *object = resource.is_valid() ? static_cast<Object *>(resource.ptr()) : child;
		if (!child->is_connected(SceneStringNames::get_singleton()->tree_exiting, this, "_node_removed")) {
			child->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_node_removed", { child }, CONNECT_ONESHOT);
		}
		TrackNodeCache &cache = track_cache_map[{ object->get_instance_id(), bone }];
		cache.path = path;
		cache.node = child->get_instance_id();
		cache.bone = bone;
		cache.resource = resource;
		TrackTarget &target = r_data.targets[i];
		target.cache = &cache;
		const StringName subnames = path.get_concatenated_subnames();
		switch (animation.track_get_type(i)) {
			case Animation::TYPE_TRANSFORM:
				cache.is_spatial = Object::cast_to<Spatial>(child) != nullptr;
				if (import_file_format == 1 && cache.is_spatial) {
					_collect_special_skeletons(child);
				}
				break;
			case Animation::TYPE_VALUE: {
				target.property = &cache.property_anims[subnames];
				if (!target.property->owner) {
					target.property->owner = &cache;
					target.property->object = object->get_instance_id();
					target.property->subpath = leftover;
				}
				break;
			}
			case Animation::TYPE_BEZIER: {
				if (!leftover.empty()) {
					target.bezier = &cache.bezier_anims[subnames];
					target.bezier->object = object->get_instance_id();
					target.bezier->subpath = leftover;
				}
				break;
			}
			default: break;
		}
	}
}

void AnimationPlayer::_collect_special_skeletons(Node *p_node) {
	const auto add = [&](Node *p_found) {
		if (cast_to<Skeleton>(p_found) && special_skeletons.find(p_found->get_instance_id()) < 0) {
			special_skeletons.push_back(p_found->get_instance_id());
		}
	};
	Node *scene = !special_skeletons_searched && p_node->is_inside_tree() ? p_node->get_tree()->get_current_scene() : nullptr;
	if (scene) {
		special_skeletons_searched = true;
		for (const String &name : special_skeleton_vec) {
			add(scene->find_node(name));
		}
	}
	add(p_node);
}

void AnimationPlayer::clear_caches() {
	const ObjectGuard guard(this);
	_stop_playing_tracks();
	if (!guard) {
		return;
	}
	++cache_generation;
	track_cache_map.clear();
	for (auto &[name, data] : animation_set) {
		data.targets.clear();
	}
	cache_update.clear();
	cache_update_prop.clear();
	cache_update_bezier.clear();
}

void AnimationPlayer::_animation_changed() {
	const ObjectGuard guard(this);
	clear_caches();
	if (guard) {
		emit_signal("caches_cleared");
	}
	if (guard && playing) {
		playback.seek_pending = true;
	}
}

// Moving on.

void AnimationPlayer::_advance_state(PlayState &r_state, float p_delta, float p_weight, bool p_seeked, bool p_started) {
	AnimationData &data = *r_state.from;
	const bool is_current = &r_state == &playback.current;
	float delta = p_delta * speed_scale * r_state.custom_speed;
	float next = r_state.position + delta;
	const float length = data.animation->get_length();
	if (data.animation->has_loop()) {
		const float wrapped = Math::fposmod(next, length);
		// Exactly at the end the last frame shows, not the first.
		next = wrapped == 0 && next != 0 ? length : wrapped;
	} else {
		const bool is_backwards = std::signbit(delta);
		next = CLAMP(next, 0.0f, length);
		delta = next - r_state.position;
		if (is_current && next == (is_backwards ? 0 : length)) {
			reached_end = true;
			notify_end = is_backwards ? r_state.position > 0 : r_state.position < length;
		}
	}
	r_state.position = next;
	_animation_process_animation(data, next, delta, p_weight, is_current, p_seeked, p_started);
}

void AnimationPlayer::_animation_process_animation(
		AnimationData &r_data, float p_time, float p_delta, float p_weight, bool p_is_current, bool p_seeked, bool p_started) {
	const PassGuard playback_guard(this);
	// The library may let go of it meanwhile.
	const Ref<Animation> animation = r_data.animation;
	const auto are_targets_there = [&]() {
		_ensure_node_caches(r_data);
		FAIL_IF_V(int(r_data.targets.size()) != animation->get_track_count(), false);
		return true;
	};
	if (!are_targets_there()) {
		return;
	}
	for (int i = 0; i < animation->get_track_count(); ++i) {
		// A track may have changed the animation or dropped the records; `r_data` lives as long as nobody stopped the player.
		if (int(r_data.targets.size()) != animation->get_track_count() && !are_targets_there()) {
			return;
		}
		const TrackTarget target = r_data.targets[i];
		if (!target.cache || !animation->track_is_enabled(i) || animation->track_get_key_count(i) == 0) {
			continue;
		}
		const PassGuard guard(this);
		switch (animation->track_get_type(i)) {
			case Animation::TYPE_TRANSFORM: {
				Vector3 location;
				Quat rotation;
				Vector3 scale;
				TrackNodeCache &cache = *target.cache;
				if (!cache.is_spatial || animation->transform_track_interpolate(i, p_time, &location, &rotation, &scale) != OK) {
					break;
				}
				if (cache.accum_pass == accum_pass) {
					cache.accum_location = cache.accum_location.linear_interpolate(location, p_weight);
					cache.accum_rotation = cache.accum_rotation.slerp(rotation, p_weight);
					cache.accum_scale = cache.accum_scale.linear_interpolate(scale, p_weight);
					break;
				}
				const int cache_update_size = cache_update.size();
				CONTINUE_IF(cache_update_size >= NODE_CACHE_UPDATE_MAX);
				cache_update.push_back(&cache);
				cache.accum_pass = accum_pass;
				cache.accum_location = location;
				cache.accum_rotation = rotation;
				cache.accum_scale = scale;
				break;
			}
			case Animation::TYPE_VALUE: {
				const PropertyAnim *E = target.property;
				CONTINUE_IF(!E);
				_process_value_track(guard, animation, i, target.property, p_time, p_delta, p_weight, p_is_current, p_started);
				break;
			}
			case Animation::TYPE_METHOD:
				if (p_delta != 0 && p_is_current) {
					_process_method_track(guard, animation, i, target.cache->node, p_time, p_delta);
				}
				break;
			case Animation::TYPE_BEZIER: {
				BezierAnim *E = target.bezier;
				CONTINUE_IF(!E);
				const float value = animation->bezier_track_interpolate(i, p_time);
				if (E->accum_pass == accum_pass) {
					E->accum_value = Math::lerp(E->accum_value, value, p_weight);
					break;
				}
				const int cache_update_bezier_size = cache_update_bezier.size();
				CONTINUE_IF(cache_update_bezier_size >= NODE_CACHE_UPDATE_MAX);
				cache_update_bezier.push_back(E);
				E->accum_pass = accum_pass;
				E->accum_value = value;
				break;
			}
			case Animation::TYPE_AUDIO:
				if (p_delta != 0) {
					_process_audio_track(guard, animation, i, target.cache, p_time, p_delta, p_seeked);
				}
				break;
			case Animation::TYPE_ANIMATION: _process_animation_track(guard, animation, i, target.cache, p_time, p_delta, p_seeked); break;
		}
		if (!playback_guard.is_playback_kept() || r_data.animation != animation) {
			return;
		}
	}
}

// Kinds of tracks.

void AnimationPlayer::_accumulate(PropertyAnim *p_property, const Variant &p_value, float p_weight) {
	if (p_property->accum_pass == accum_pass) {
		const Variant earlier = p_property->accum_value;
		Variant::interpolate(earlier, p_value, p_weight, p_property->accum_value);
		return;
	}
	const int cache_update_prop_size = cache_update_prop.size();
	FAIL_IF(cache_update_prop_size >= NODE_CACHE_UPDATE_MAX);
	cache_update_prop.push_back(p_property);
	p_property->accum_pass = accum_pass;
	p_property->accum_value = p_value;
}

void AnimationPlayer::_process_value_track(const PassGuard &p_guard, const Ref<Animation> &p_animation, int p_track,
		PropertyAnim *p_property, float p_time, float p_delta, float p_weight, bool p_is_current, bool p_started) {
	const Animation::UpdateMode mode = p_animation->value_track_get_update_mode(p_track);
	if (mode == Animation::UPDATE_TRIGGER || (mode == Animation::UPDATE_DISCRETE && p_delta != 0)) {
		if (!p_is_current || p_delta == 0) {
			return;
		}
		List<int> indices;
		p_animation->value_track_get_key_indices(p_track, p_time, p_delta, &indices);
		const ObjectID id = p_property->object;
		const Vector<StringName> subpath = p_property->subpath;
		const String path = p_property->owner->path;
		for (int index : indices) {
			Object *object = ObjectDB::get_instance(id);
			if (!object) {
				return;
			}
			bool valid = false;
			object->set_indexed(subpath, p_animation->track_get_key_value(p_track, index), &valid);
			if (!p_guard.are_caches_kept()) {
				return;
			}
			if (!valid) {
				PRINT_ERROR("Failed setting track value '" + path + "'. Check if property exists or the type of key is valid. Animation '" +
						p_animation->get_name() + "' at node '" + String(get_path()) + "'.");
			}
		}
		return;
	}

	if (mode == Animation::UPDATE_CAPTURE) {
		if (p_started || p_property->capture.get_type() == Variant::NIL) {
			const ObjectHolder object(p_property->object);
			const Variant capture = object ? object->get_indexed(p_property->subpath) : Variant();
			if (!p_guard.are_caches_kept()) {
				return;
			}
			p_property->capture = capture;
		}
		int key = 0;
		float first = p_animation->track_get_key_time(p_track, 0);
		float curve = 1;
		if (first == 0) {
			if (p_animation->track_get_key_count(p_track) == 1) {
				return;
			}
			curve = p_animation->track_get_key_transition(p_track, 0);
			key = 1;
			first = p_animation->track_get_key_time(p_track, 1);
		}
		if (p_time < first) {
			Variant value;
			Variant::interpolate(
					p_property->capture, p_animation->track_get_key_value(p_track, key), Math::ease(p_time / first, curve), value);
			_accumulate(p_property, value, p_weight);
			return;
		}
	}
	const Variant value = p_animation->value_track_interpolate(p_track, p_time);
	if (value.get_type() != Variant::NIL) {
		_accumulate(p_property, value, p_weight);
	}
}

void AnimationPlayer::_process_method_track(
		const PassGuard &p_guard, const Ref<Animation> &p_animation, int p_track, ObjectID p_node, float p_time, float p_delta) {
	const bool can_call = is_inside_tree();
	List<int> indices;
	p_animation->method_track_get_key_indices(p_track, p_time, p_delta, &indices);
	for (int index : indices) {
		const StringName method = p_animation->method_track_get_name(p_track, index);
		const Vector<Variant> params = p_animation->method_track_get_params(p_track, index);
		const int s = params.size();
		CONTINUE_IF(s > 5);
		Object *node = ObjectDB::get_instance(p_node);
		if (!node) {
			return;
		}
		if (!node->has_method(method)) {
			PRINT_ERROR("Invalid method call '" + method + "'. '" + p_animation->get_name() + "' at node '" + String(get_path()) + "'.");
		}
		if (!can_call) {
			continue;
		}
		Variant arguments[5];
		for (int i = 0; i < s; ++i) {
			arguments[i] = params[i];
		}
		if (method_call_mode == ANIMATION_METHOD_CALL_DEFERRED) {
			MessageQueue::get_singleton()->push_call(node, method, arguments[0], arguments[1], arguments[2], arguments[3], arguments[4]);
			continue;
		}
		node->call(method, arguments[0], arguments[1], arguments[2], arguments[3], arguments[4]);
		if (!p_guard.is_playback_kept()) {
			return;
		}
	}
}

void AnimationPlayer::_process_audio_track(const PassGuard &p_guard, const Ref<Animation> &p_animation, int p_track,
		TrackNodeCache *p_cache, float p_time, float p_delta, bool p_seeked) {
	Object *node = ObjectDB::get_instance(p_cache->node);
	if (!node) {
		return;
	}
	const auto stop_sound = [&]() {
		p_cache->audio_playing = false;
		playing_tracks.erase(p_cache);
		node->call("stop");
	};

	int key = -1;
	if (p_seeked) {
		key = p_animation->track_find_key(p_track, p_time);
		if (key < 0) {
			return;
		}
	} else {
		List<int> indices;
		p_animation->track_get_key_indices_in_range(p_track, p_time, p_delta, &indices);
		if (indices.empty()) {
			if (p_cache->audio_playing) {
				const bool is_past_end = p_time < p_cache->audio_start;
				const float elapsed =
						is_past_end ? p_animation->get_length() - p_cache->audio_start + p_time : p_time - p_cache->audio_start;
				if ((is_past_end && !p_animation->has_loop()) || (p_cache->audio_length > 0 && elapsed > p_cache->audio_length)) {
					stop_sound();
				}
			}
			return;
		}
		key = indices.back()->get();
	}

	const Ref<AudioStream> stream = p_animation->audio_track_get_key_stream(p_track, key);
	if (stream.is_null()) {
		stop_sound();
		return;
	}
	float start = p_animation->audio_track_get_key_start_offset(p_track, key);
	const float end = p_animation->audio_track_get_key_end_offset(p_track, key);
	const float length = stream->get_length();
	if (p_seeked) {
		start += p_time - p_animation->track_get_key_time(p_track, key);
		if (start > length - end) {
			stop_sound();
			return;
		}
	}
	p_cache->audio_playing = true;
	p_cache->audio_length = length != 0 && end > 0 ? length - start - end : 0;
	p_cache->audio_start = p_time;
	playing_tracks.insert(p_cache);
	const ObjectID id = p_cache->node;
	node->call("set_stream", stream);
	node = p_guard.is_player_alive() ? ObjectDB::get_instance(id) : nullptr;
	if (node) {
		node->call("play", start);
	}
}

void AnimationPlayer::_process_animation_track(const PassGuard &p_guard, const Ref<Animation> &p_animation, int p_track,
		TrackNodeCache *p_cache, float p_time, float p_delta, bool p_seeked) {
	AnimationPlayer *player = Object::cast_to<AnimationPlayer>(ObjectDB::get_instance(p_cache->node));
	if (!player) {
		return;
	}
	const PassGuard player_guard(player);
	const auto note_start = [&]() {
		p_cache->animation_playing = true;
		playing_tracks.insert(p_cache);
	};

	if (p_delta == 0 || p_seeked) {
		const int key = p_animation->track_find_key(p_track, p_time);
		const StringName name = key < 0 ? StringName("[stop]") : p_animation->animation_track_get_key_animation(p_track, key);
		if (name == "[stop]" || !player->has_animation(name)) {
			return;
		}
		const Ref<Animation> shown = player->get_animation(name);
		const float elapsed = p_time - p_animation->track_get_key_time(p_track, key);
		const float position = shown->has_loop() ? Math::fposmod(elapsed, shown->get_length()) : MIN(elapsed, shown->get_length());
		if (player->is_playing() || p_seeked) {
			note_start();
			player->play(name);
			if (player_guard.is_player_alive()) {
				player->seek(position);
			}
		} else {
			player->set_assigned_animation(name);
			player->seek(position, true);
		}
		return;
	}

	List<int> indices;
	p_animation->track_get_key_indices_in_range(p_track, p_time, p_delta, &indices);
	if (indices.empty()) {
		return;
	}
	const StringName name = p_animation->animation_track_get_key_animation(p_track, indices.back()->get());
	if (name != "[stop]" && player->has_animation(name)) {
		note_start();
		player->play(name);
	} else if (playing_tracks.has(p_cache)) {
		playing_tracks.erase(p_cache);
		p_cache->animation_playing = false;
		player->stop();
	}
}

// Writing what has come together.

void AnimationPlayer::_write_transform(const TrackNodeCache &p_cache, Spatial *p_spatial) {
	const Transform transform(Basis(p_cache.accum_rotation, p_cache.accum_scale), p_cache.accum_location);
	if (p_cache.bone >= 0) {
		cast_to<Skeleton>(p_spatial)->set_bone_pose(p_cache.bone, transform);
	} else if (import_file_format == 0 || (import_file_format == 1 && special_skeletons.size() == 0)) {
		p_spatial->set_transform(transform);
	} else if (import_file_format == 1) {
		for (ObjectID id : special_skeletons) {
			if (Skeleton *skeleton = cast_to<Skeleton>(ObjectDB::get_instance(id))) {
				skeleton->set_node_anim_transform(p_spatial->get_name(), transform);
			}
		}
	}
}

void AnimationPlayer::_animation_update_transforms() {
	const PassGuard guard(this);
	for (uint32_t i = 0; i < cache_update.size(); ++i) {
		const TrackNodeCache &cache = *cache_update[i];
		if (Spatial *spatial = Object::cast_to<Spatial>(ObjectDB::get_instance(cache.node))) {
			_write_transform(cache, spatial);
			if (!guard.are_caches_kept()) {
				return;
			}
		}
	}
	cache_update.clear();

	for (uint32_t i = 0; i < cache_update_prop.size(); ++i) {
		const PropertyAnim &property = *cache_update_prop[i];
		Object *object = ObjectDB::get_instance(property.object);
		if (!object) {
			continue;
		}
		bool valid = false;
		object->set_indexed(property.subpath, property.accum_value, &valid);
		if (!guard.are_caches_kept()) {
			return;
		}
		if (!valid) {
			PRINT_ERROR("Failed setting key at time " + rtos(playback.current.position) + " in Animation '" + get_current_animation() +
					"' at Node '" + String(get_path()) + "', Track '" + String(property.owner->path) +
					"'. Check if property exists or the type of key is right for the property");
		}
	}
	cache_update_prop.clear();

	for (uint32_t i = 0; i < cache_update_bezier.size(); ++i) {
		const BezierAnim &bezier = *cache_update_bezier[i];
		if (Object *object = ObjectDB::get_instance(bezier.object)) {
			object->set_indexed(bezier.subpath, bezier.accum_value);
			if (!guard.are_caches_kept()) {
				return;
			}
		}
	}
	cache_update_bezier.clear();
}
