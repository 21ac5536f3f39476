// What tracks aim at, and what they do there in a pass.
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/animation_player_guard.h"
#include "scene/tree/scene_string_names.h"
#include "scene/tree/scene_tree.h"

// Targets.

void AnimationPlayer::_ensure_node_caches(AnimationData &r_data) {
	const Animation &animation = *r_data.animation.ptr();
	// Equal counts mean that the tracks have been resolved. An animation with 5 tracks and no
	// targets is resolved in full. One with 5 targets, of which track 3 is absent, only has that
	// track tried again. Without tracks there is nothing to do from the start.
	if (int(r_data.targets.size()) == animation.get_track_count()) {
		if (!r_data.absent_tracks.empty()) {
			_find_absent_targets(r_data);
		}
		return;
	}
	const Node *parent = get_node(root);
	// The targets stay too few then, which is how `_animation_process_animation` notices that it
	// can't go on.
	FAIL_IF(!parent);
	r_data.targets.clear();
	r_data.absent_tracks.clear();
	for (int i = 0; i < animation.get_track_count(); ++i) {
		TrackTarget target;
		const NodePath path = animation.track_get_path(i);
		const Node *child = _find_target(*parent, animation, i, target);
		// Pushed even when nothing was found, because targets are looked up by the index of the
		// track. A gap would shift all that follow.
		r_data.targets.push_back(target);
		// Only a missing node is worth waiting for. A node that is there but lacks the bone the
		// path names is not tried again.
		if (!child && !parent->has_node(path)) {
			r_data.absent_tracks.push_back(i);
		}
		CONTINUE_IF(!child, "On Animation: '" + r_data.name + "', couldn't resolve track:  '" + String(path) + "'.");
	}
}

// What is taken out of a character and put back, or added late, is animated from then on.
void AnimationPlayer::_find_absent_targets(AnimationData &r_data) {
	const PassGuard guard(this);
	// Asks quietly, unlike `_ensure_node_caches`, since this runs in every pass for as long as a
	// track is absent.
	const Node *parent = get_node_or_null(root);
	// Goes backwards because `remove_unordered` puts the last entry into the gap. With tracks 2, 5
	// and 7, removing 5 moves 7 into its place, and 7 has been looked at already.
	for (uint32_t i = r_data.absent_tracks.size(); parent && i-- > 0;) {
		const int track = r_data.absent_tracks[i];
		if (!parent->has_node(r_data.animation->track_get_path(track))) {
			continue;
		}
		r_data.absent_tracks.remove_unordered(i);
		TrackTarget target;
		_find_target(*parent, *r_data.animation.ptr(), track, target);
		// Looking up a path can run code of the objects on it. If that dropped the records,
		// `target` points to a freed one and `targets` is empty, so the assignment below would be
		// out of range.
		if (!guard.are_caches_kept()) {
			return;
		}
		r_data.targets[track] = target;
	}
}

// Null when there is nothing at the end of the track's path.
Node *AnimationPlayer::_find_target(const Node &p_root, const Animation &p_animation, int p_track, TrackTarget &r_target) {
	const NodePath path = p_animation.track_get_path(p_track);
	Ref<Resource> resource;
	Vector<StringName> leftover;
	// `leftover` receives the property names that remain after the node and any resource on the
	// path.
	Node *child = p_root.get_node_and_resource(path, resource, leftover, true);
	if (!child) {
		return nullptr;
	}
	int bone = -1;
	// A single name after a skeleton is taken for a bone. If there is no such bone, the node is
	// returned but the target stays empty, so the track is skipped without counting as absent.
	if (const Skeleton *skeleton = cast_to<Skeleton>(child); skeleton && path.get_subname_count() == 1) {
		bone = skeleton->find_bone(path.get_subname(0));
		if (bone < 0) {
			return child;
		}
	}
	// When the path leads through a resource, the property belongs to that resource and not to the
	// node.
	Object *object = resource.is_valid() ? static_cast<Object *>(resource.ptr()) : child;
	// Several tracks may aim at one node, but it is to be connected only once. The signal is
	// watched on the node even if a resource is animated.
	if (!child->is_connected(SceneStringNames::get_singleton()->tree_exiting, this, "_node_removed")) {
		child->connect(SceneStringNames::get_singleton()->tree_exiting, this, "_node_removed", { child }, CONNECT_ONESHOT);
	}
	// Keyed by object and bone, so tracks of different animations with the same aim share one
	// record. That is what lets their values be mixed. Targets keep the address of the record, so
	// the map must not move its records when it grows.
	TrackNodeCache &cache = track_cache_map[{ object->get_instance_id(), bone }];
	cache.path = path;
	cache.node = child->get_instance_id();
	cache.bone = bone;
	cache.resource = resource;
	r_target.cache = &cache;
	const StringName subnames = path.get_concatenated_subnames();
	switch (p_animation.track_get_type(p_track)) {
		case Animation::TYPE_TRANSFORM:
			cache.is_spatial = Object::cast_to<Spatial>(child) != nullptr;
			if (import_file_format == 1 && cache.is_spatial) {
				_collect_special_skeletons(child);
			}
			break;
		case Animation::TYPE_VALUE: {
			r_target.property = &cache.property_anims[subnames];
			// A property without an owner is new. Later tracks with the same aim find it filled
			// and share its accumulated value.
			if (!r_target.property->owner) {
				r_target.property->owner = &cache;
				r_target.property->object = object->get_instance_id();
				r_target.property->subpath = leftover;
			}
			break;
		}
		case Animation::TYPE_BEZIER: {
			// A curve needs a property to write to. Without one `bezier` stays null and the track
			// is passed over.
			if (!leftover.empty()) {
				r_target.bezier = &cache.bezier_anims[subnames];
				r_target.bezier->object = object->get_instance_id();
				r_target.bezier->subpath = leftover;
			}
			break;
		}
		default: break;
	}
	return child;
}

void AnimationPlayer::_collect_special_skeletons(Node *p_node) {
	const auto add = [&](Node *p_found) {
		// Accepts null and nodes of other kinds, and ignores them, so results of a search can be
		// passed in unchecked. IDs are kept instead of pointers, because a skeleton may be freed
		// later.
		if (cast_to<Skeleton>(p_found) && special_skeletons.find(p_found->get_instance_id()) < 0) {
			special_skeletons.push_back(p_found->get_instance_id());
		}
	};
	// The names are searched for once. While the node is outside the tree or there is no current
	// scene, the search is put off until the next call.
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
	// Stopping sounds and other players can run outside code that frees this player, so the
	// records are dropped only if it is still there.
	playing_tracks.stop_all();
	if (guard) {
		_drop_targets();
	}
}

void AnimationPlayer::_drop_targets() {
	// A `PassGuard` remembers this number. One made at 7 finds 8 here and tells its pass to leave
	// its pointers alone. The targets and the three update lists all point into `track_cache_map`,
	// so they have to be emptied together with it.
	++cache_generation;
	track_cache_map.clear();
	for (auto &[name, data] : animation_set) {
		data.targets.clear();
		data.absent_tracks.clear();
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
		// While this is set, tracks that drive other players are processed even if no time passes,
		// so a changed animation can show up in a standing one.
		playback.seek_pending = true;
	}
}

// Moving on.

void AnimationPlayer::_advance_state(PlayState &r_state, float p_delta, float p_weight, bool p_seeked, bool p_started) {
	AnimationData &data = *r_state.from;
	// Told by address: every other state is one being mixed in and may neither end playback nor
	// call methods.
	const bool is_current = &r_state == &playback.current;
	// The factors multiply with their signs. A delta of 0.5 at scale 2 and custom speed -1 gives
	// -1, one second backwards.
	float delta = p_delta * speed_scale * r_state.custom_speed;
	const float from = r_state.position;
	float next = from + delta;
	const float length = data.animation->get_length();
	if (data.animation->has_loop()) {
		// With a length of 2, going from 1.5 by 1 gives 2.5 and wraps to 0.5; going from 0.5 by -1
		// wraps to 1.5. `delta` keeps its full size and sign, so the step can still be told from a
		// jump.
		const float wrapped = Math::fposmod(next, length);
		// Exactly at the end the last frame shows, not the first.
		next = wrapped == 0 && next != 0 ? length : wrapped;
	} else {
		// A zero step at negative speed is -0.0. `signbit` still takes it for backwards, which a
		// comparison with 0 would not.
		const bool is_backwards = std::signbit(delta);
		next = CLAMP(next, 0.0f, length);
		// Cut to the way really gone. At 1.8 of 2, a step of 0.5 ends at 2 with a delta of 0.2. In
		// the next pass it is 0, so no key counts as passed again and a state that is only mixed
		// in counts as held.
		delta = next - r_state.position;
		// From beyond an end it first comes back to it.
		const bool is_beyond = is_backwards ? r_state.position < 0 : r_state.position > length;
		if (is_current && !is_beyond && next == (is_backwards ? 0 : length)) {
			reached_end = true;
			// Resting at the end reaches it in every pass, but only the step that arrives there is
			// to be announced. From 1.8 to 2 sets both flags; from 2 to 2 sets only `reached_end`.
			notify_end = is_backwards ? r_state.position > 0 : r_state.position < length;
		}
	}
	// Stored before the tracks are processed, because a method called by a track may seek, and its
	// position must not be overwritten afterwards.
	r_state.position = next;
	_animation_process_animation(data, { *data.animation.ptr(), 0, from, next, delta, p_seeked }, p_weight, is_current, p_started);
}

void AnimationPlayer::_animation_process_animation(
		AnimationData &r_data, TrackStep p_step, float p_weight, bool p_is_current, bool p_started) {
	// Lasts for the whole run over the tracks, while the guard inside the loop is made anew for
	// each track.
	const PassGuard playback_guard(this);
	// A handler may take it out of the library.
	const Ref<Animation> animation = r_data.animation;
	const auto are_targets_there = [&]() {
		_ensure_node_caches(r_data);
		FAIL_IF_V(int(r_data.targets.size()) != animation->get_track_count(), false);
		return true;
	};
	if (!are_targets_there()) {
		return;
	}
	// What has ended and is only mixed in sets nothing anew and shows nothing in other players.
	const bool is_held = !p_is_current && p_step.delta == 0;
	// Other players stay as they are then, or as the game has changed them since.
	const bool does_time_stand_still =
			p_step.delta == 0 && !p_started && !p_step.seeked && !playback.seek_pending && _get_frame_time() == 0;
	for (int i = 0; i < animation->get_track_count(); ++i) {
		// A track may have changed the animation or dropped the records; `r_data` lives as long as nobody stopped the player.
		if (int(r_data.targets.size()) != animation->get_track_count() && !are_targets_there()) {
			return;
		}
		// A copy, since the track may cause `targets` to be cleared while it is being processed.
		const TrackTarget target = r_data.targets[i];
		// Tracks without keys have to be left out here: the capture mode reads the time of key 0
		// without asking.
		if (!target.cache || !animation->track_is_enabled(i) || animation->track_get_key_count(i) == 0) {
			continue;
		}
		const Animation::TrackType type = animation->track_get_type(i);
		if (is_held &&
				(type == Animation::TYPE_ANIMATION ||
						(type == Animation::TYPE_VALUE && animation->value_track_get_update_mode(i) == Animation::UPDATE_DISCRETE))) {
			continue;
		}
		// Made anew because records dropped by an earlier track have been rebuilt by now. An older
		// guard would report them as lost for all remaining tracks.
		const PassGuard guard(this);
		p_step.track = i;
		switch (type) {
			case Animation::TYPE_TRANSFORM: {
				Vector3 location;
				Quat rotation;
				Vector3 scale;
				TrackNodeCache &cache = *target.cache;
				if (!cache.is_spatial || animation->transform_track_interpolate(i, p_step.time, &location, &rotation, &scale) != OK) {
					break;
				}
				// The record has a value from this pass already, so the new one is mixed in by its
				// weight. The first value is taken whole, whatever its weight: 10 followed by 20
				// at 0.25 gives 12.5. The result therefore depends on the order in which states
				// are processed.
				if (cache.accum_pass == accum_pass) {
					cache.accum_location = cache.accum_location.linear_interpolate(location, p_weight);
					cache.accum_rotation = cache.accum_rotation.slerp(rotation, p_weight);
					cache.accum_scale = cache.accum_scale.linear_interpolate(scale, p_weight);
					break;
				}
				const int cache_update_size = cache_update.size();
				CONTINUE_IF(cache_update_size >= NODE_CACHE_UPDATE_MAX);
				cache_update.push_back(&cache);
				// Marked only once it is in the list. Otherwise later values would be mixed into a
				// record that is never written.
				cache.accum_pass = accum_pass;
				cache.accum_location = location;
				cache.accum_rotation = rotation;
				cache.accum_scale = scale;
				break;
			}
			case Animation::TYPE_VALUE: {
				const PropertyAnim *E = target.property;
				CONTINUE_IF(!E);
				_process_value_track(guard, p_step, target.property, p_weight, p_is_current, p_started);
				break;
			}
			case Animation::TYPE_METHOD:
				// A method is called when time moves over its key, and only for the current
				// animation. One that is fading out calls nothing.
				if (p_step.delta != 0 && p_is_current) {
					_call_passed_methods(guard, p_step, target.cache->node);
				}
				break;
			case Animation::TYPE_BEZIER: {
				BezierAnim *E = target.bezier;
				CONTINUE_IF(!E);
				const float value = animation->bezier_track_interpolate(i, p_step.time);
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
				if (p_step.delta != 0) {
					playing_tracks.update_sound(target.cache->node, p_step);
				}
				break;
			case Animation::TYPE_ANIMATION:
				if (!does_time_stand_still) {
					playing_tracks.update_player(target.cache->node, p_step);
				}
				break;
		}
		// The first check has to come first, because `r_data` may be gone once playback has
		// changed. The second catches an animation replaced under the same name, which doesn't
		// count as a change of playback. Dropped records alone don't end the loop, as they are
		// resolved again at its top.
		if (!playback_guard.is_playback_kept() || r_data.animation != animation) {
			return;
		}
	}
}

// Kinds of tracks.

void AnimationPlayer::_accumulate(PropertyAnim *p_property, const Variant &p_value, float p_weight) {
	if (p_property->accum_pass == accum_pass) {
		// Copied because the result is written over the value it is computed from.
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

void AnimationPlayer::_process_value_track(
		const PassGuard &p_guard, const TrackStep &p_step, PropertyAnim *p_property, float p_weight, bool p_is_current, bool p_started) {
	const Animation &animation = p_step.animation;
	const int track = p_step.track;
	const Animation::UpdateMode mode = animation.value_track_get_update_mode(track);
	// These values are set at once when their key is passed and are never mixed. A discrete track
	// without movement, as after seeking, goes on below and contributes the value that holds at
	// that time.
	if (mode == Animation::UPDATE_TRIGGER || (mode == Animation::UPDATE_DISCRETE && p_step.delta != 0)) {
		if (p_is_current && p_step.delta != 0) {
			_set_passed_values(p_guard, p_step, *p_property);
		}
		return;
	}

	if (mode == Animation::UPDATE_CAPTURE) {
		if (p_started || p_property->capture.get_type() == Variant::NIL) {
			const ObjectHolder object(p_property->object);
			const Variant capture = object ? object->get_indexed(p_property->subpath) : Variant();
			// Reading the property may run a script that drops the records, and `p_property` with
			// them. Hence the value waits in a local until this is known.
			if (!p_guard.are_caches_kept()) {
				return;
			}
			p_property->capture = capture;
		}
		// From what was captured to the first key that comes after the start.
		int key = 0;
		float first = animation.track_get_key_time(track, 0);
		float curve = 1;
		// A key at 0 would leave no time to get there from the captured value. The way leads to
		// the second key instead, with the transition of the first. If there is no second key, the
		// track sets nothing.
		if (first == 0) {
			if (animation.track_get_key_count(track) == 1) {
				return;
			}
			curve = animation.track_get_key_transition(track, 0);
			key = 1;
			first = animation.track_get_key_time(track, 1);
		}
		// With the first key at 0.5 and a curve of 1, time 0.2 is 0.4 of the way: from a captured
		// 10 to a key of 20 that gives 14. From the key onwards the track is interpolated as
		// usual.
		if (p_step.time < first) {
			Variant value;
			Variant::interpolate(
					p_property->capture, animation.track_get_key_value(track, key), Math::ease(p_step.time / first, curve), value);
			_accumulate(p_property, value, p_weight);
			return;
		}
	}
	const Variant value = animation.value_track_interpolate(track, p_step.time);
	if (value.get_type() != Variant::NIL) {
		_accumulate(p_property, value, p_weight);
	}
}

void AnimationPlayer::_set_passed_values(const PassGuard &p_guard, const TrackStep &p_step, const PropertyAnim &p_property) {
	// The record may die by what the first of these does.
	const ObjectID id = p_property.object;
	const Vector<StringName> subpath = p_property.subpath;
	const String path = p_property.owner->path;
	for (int index : p_step.list_passed_keys()) {
		// Looked up again for each key, since setting the previous one may have freed the object.
		Object *object = ObjectDB::get_instance(id);
		if (!object) {
			return;
		}
		bool valid = false;
		object->set_indexed(subpath, p_step.animation.track_get_key_value(p_step.track, index), &valid);
		// Comes before the error message, which asks the player for its path and so needs it
		// alive.
		if (!p_guard.are_caches_kept()) {
			return;
		}
		if (!valid) {
			PRINT_ERROR("Failed setting track value '" + path + "'. Check if property exists or the type of key is valid. Animation '" +
					p_step.animation.get_name() + "' at node '" + String(get_path()) + "'.");
		}
	}
}

void AnimationPlayer::_call_passed_methods(const PassGuard &p_guard, const TrackStep &p_step, ObjectID p_node) {
	// Outside the tree the keys are still gone through and missing methods reported, but nothing
	// is called.
	const bool can_call = is_inside_tree();
	for (const TrackMethodCall &call : TrackMethodCall::list_passed(p_step)) {
		Object *node = ObjectDB::get_instance(p_node);
		if (!node) {
			return;
		}
		if (!node->has_method(call.method)) {
			PRINT_ERROR("Invalid method call '" + call.method + "'. '" + p_step.animation.get_name() + "' at node '" + String(get_path()) +
					"'.");
		}
		if (!can_call) {
			continue;
		}
		if (method_call_mode == ANIMATION_METHOD_CALL_DEFERRED) {
			call.push(node);
			continue;
		}
		call.call(node);
		// Only an immediate call can change playback during this loop; a deferred one runs later.
		// Dropped records are no reason to stop, as the loop works from the node's ID and not from
		// a record.
		if (!p_guard.is_playback_kept()) {
			return;
		}
	}
}

// Writing what has come together.

void AnimationPlayer::_write_transform(const TrackNodeCache &p_cache, Spatial *p_spatial) {
	const Transform transform(Basis(p_cache.accum_rotation, p_cache.accum_scale), p_cache.accum_location);
	if (p_cache.bone >= 0) {
		// The cast can't fail: `_find_target` gives a bone only to records whose node is a
		// skeleton.
		cast_to<Skeleton>(p_spatial)->set_bone_pose(p_cache.bone, transform);
	} else if (import_file_format == 0 || (import_file_format == 1 && special_skeletons.size() == 0)) {
		p_spatial->set_transform(transform);
	} else if (import_file_format == 1) {
		// The node itself isn't moved in this case. Each collected skeleton gets the transform
		// under the node's name, and those freed since are passed over.
		for (ObjectID id : special_skeletons) {
			if (Skeleton *skeleton = cast_to<Skeleton>(ObjectDB::get_instance(id))) {
				skeleton->set_node_anim_transform(p_spatial->get_name(), transform);
			}
		}
	}
}

Variant AnimationPlayer::WrittenValue::read() const {
	const ObjectHolder holder(object);
	if (!holder) {
		return Variant();
	}
	// An empty subpath stands for a transform, which is then read from the bone or from the node,
	// the counterpart of what `_write_transform` sets. A freed object reads as an empty value.
	if (!subpath.empty()) {
		return holder->get_indexed(subpath);
	}
	return bone < 0 ? cast_to<Spatial>(holder.get())->get_transform() : cast_to<Skeleton>(holder.get())->get_bone_pose(bone);
}

void AnimationPlayer::_release_changed_targets() {
	const ObjectGuard guard(this);
	// Taken out of the player first, so the list survives whatever reading the values sets off,
	// and no value is compared twice.
	const LocalVector<WrittenValue> written = std::move(written_values);
	for (const WrittenValue &target : written) {
		// Something else has written to the target since. If the animation left 3 there and the
		// game made it 7, the target is released, and `_animation_update_transforms` leaves it
		// alone while it is on that list.
		const bool is_changed = target.read() != target.value;
		if (!guard) {
			return;
		}
		if (is_changed) {
			released_targets.push_back(target);
		}
	}
}

// Whether a property can only be reached through a place for a resource that has none.
static bool is_slot_empty(ObjectID p_object, Vector<StringName> p_subpath) {
	const ObjectHolder object(p_object);
	// A property directly on the object, with a single name, has no place in between that could be
	// empty.
	if (!object || p_subpath.size() < 2) {
		return false;
	}
	// Drops the last name to get at the holder: for "material_override:albedo_color" it asks
	// whether `material_override` holds anything. The path was passed by value, so the caller's
	// stays whole.
	p_subpath.resize(p_subpath.size() - 1);
	const Variant holder = object->get_indexed(p_subpath);
	return holder.get_type() == Variant::NIL || (holder.get_type() == Variant::OBJECT && !static_cast<Object *>(holder));
}

void AnimationPlayer::_animation_update_transforms(bool p_is_next_settling) {
	const PassGuard guard(this);
	LocalVector<WrittenValue> written;
	// Answers whether a target may be written and, before a settling, also notes it down. It
	// should therefore be asked last, right before the write.
	const auto may_write = [&](ObjectID p_object, int p_bone, const Vector<StringName> &p_subpath) {
		for (const WrittenValue &target : released_targets) {
			if (target.object == p_object && target.bone == p_bone && target.subpath == p_subpath) {
				return false;
			}
		}
		if (p_is_next_settling) {
			written.push_back({ p_object, p_bone, p_subpath, Variant() });
		}
		return true;
	};

	for (uint32_t i = 0; i < cache_update.size(); ++i) {
		const TrackNodeCache &cache = *cache_update[i];
		Spatial *spatial = Object::cast_to<Spatial>(ObjectDB::get_instance(cache.node));
		if (spatial && may_write(cache.node, cache.bone, {})) {
			_write_transform(cache, spatial);
			// Setting a transform can run outside code. If the records were dropped, the lists are
			// empty already and `cache` is gone, so there is nothing left to do here.
			if (!guard.are_caches_kept()) {
				return;
			}
		}
	}
	cache_update.clear();

	for (uint32_t i = 0; i < cache_update_prop.size(); ++i) {
		PropertyAnim &property = *cache_update_prop[i];
		Object *object = ObjectDB::get_instance(property.object);
		// The -1 says that no bone is meant, so a released bone pose doesn't hold back a property.
		if (!object || !may_write(property.object, -1, property.subpath)) {
			continue;
		}
		bool valid = false;
		object->set_indexed(property.subpath, property.accum_value, &valid);
		if (!guard.are_caches_kept()) {
			return;
		}
		if (valid) {
			// A write that succeeds arms the message again, in case the place is emptied later.
			property.is_slot_empty = false;
		} else if (!property.is_slot_empty) {
			PRINT_ERROR("Failed setting key at time " + rtos(playback.current.position) + " in Animation '" + get_current_animation() +
					"' at Node '" + String(get_path()) + "', Track '" + String(property.owner->path) +
					"'. Check if property exists or the type of key is right for the property");
			// An empty place for a resource is reported once and then kept quiet until a write
			// succeeds. Other failures are reported in every pass. The answer is held in a local
			// because finding it reads properties, which may drop the record.
			const bool is_empty = is_slot_empty(property.object, property.subpath);
			if (!guard.are_caches_kept()) {
				return;
			}
			property.is_slot_empty = is_empty;
		}
	}
	cache_update_prop.clear();

	for (uint32_t i = 0; i < cache_update_bezier.size(); ++i) {
		const BezierAnim &bezier = *cache_update_bezier[i];
		Object *object = ObjectDB::get_instance(bezier.object);
		if (object && may_write(bezier.object, -1, bezier.subpath)) {
			object->set_indexed(bezier.subpath, bezier.accum_value);
			if (!guard.are_caches_kept()) {
				return;
			}
		}
	}
	cache_update_bezier.clear();

	for (WrittenValue &target : written) {
		// Read back after all writes instead of taking the accumulated value, because a setter may
		// store something else. If it limits 1.2 to 1, then 1 is noted, and the difference isn't
		// mistaken for a change by the game.
		target.value = target.read();
		// It is enough that the player lives: `written` is local and holds IDs, so dropped records
		// don't matter.
		if (!guard.is_player_alive()) {
			return;
		}
	}
	// Without a settling ahead the list is empty, which also clears what an earlier pass noted.
	written_values = std::move(written);
}
