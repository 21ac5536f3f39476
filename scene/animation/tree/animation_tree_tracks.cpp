// What tracks aim at, and the passes that blend and write them.
#include "core/object/object_guard.h"
#include "scene/3d/skeletons/skeleton.h"
#include "scene/animation/animation_player.h"
#include "scene/animation/tree/animation_tree.h"
#include "scene/tree/scene_string_names.h"

// Whether a pass may go on after it ran any code.
class AnimationTree::PassGuard {
	const AnimationTree *const tree;
	const ObjectGuard _guard;
	// _clear_caches and _update_caches raise the tree's number. A difference means that pointers
	// into track_cache, or a loop over it, can't be used any more.
	const uint32_t generation;

public:
	explicit PassGuard(AnimationTree *p_tree) : tree(p_tree), _guard(p_tree), generation(p_tree->cache_generation) {}
	// The guard comes first, since the tree's number can't be read once the tree is gone.
	explicit operator bool() const { return _guard && tree->cache_generation == generation; }
};

// Targets.

int AnimationTree::get_track_index(const NodePath &p_path) const {
	// The kinds of track on one path share an index, so the first will do. _update_caches removes
	// paths without kinds, so there is a first one.
	const LocalVector<TrackCache> *kinds = track_cache.getptr(p_path);
	return kinds ? (*kinds)[0].index : -1;
}

// A path can hold one entry per track type. The pointer leads into a vector and holds until
// track_cache changes.
AnimationTree::TrackCache *AnimationTree::_find_cache(const NodePath &p_path, Animation::TrackType p_type) {
	if (LocalVector<TrackCache> *kinds = track_cache.getptr(p_path)) {
		for (TrackCache &track : *kinds) {
			if (track.type == p_type) {
				return &track;
			}
		}
	}
	return nullptr;
}

void AnimationTree::_clear_caches() {
	// Tells a running pass to stop at its next check of the guard.
	++cache_generation;
	playing_tracks.forget_all();
	// These lists point into track_cache and have to go along with it.
	animation_tracks.clear();
	track_cache.clear();
	cache_valid = false;
}

// On failure r_cache may be partly filled, and the caller drops it.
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
	// Many tracks can lead to the same node, which is to be connected once.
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
				// Remembered so that _apply_transform doesn't move the whole skeleton in place of
				// a bone that isn't there.
				r_cache.lacks_bone = r_cache.bone_idx < 0;
			}
			break;
		case Animation::TYPE_VALUE:
		// A method track needs no property path, but like the two above it can aim at a resource
		// instead of the node.
		case Animation::TYPE_BEZIER: r_cache.subpath = leftover; [[fallthrough]];
		case Animation::TYPE_METHOD:
			if (resource.is_valid()) {
				// The reference keeps the resource alive; object alone is an ID and wouldn't.
				r_cache.resource = resource;
				r_cache.object = resource->get_instance_id();
			}
			break;
		default: break;
	}
	return true;
}

// What a track leads to now; 0 for nothing.
static ObjectID find_target(const Node *p_base, const NodePath &p_path, Animation::TrackType p_type) {
	Ref<Resource> resource;
	Vector<StringName> leftover;
	const Node *node = p_base->get_node_and_resource(p_path, resource, leftover, true);
	// Has to make the same choice between node and resource as _make_cache. Otherwise
	// _update_caches would take unchanged targets for replaced ones.
	const bool takes_resource = p_type == Animation::TYPE_VALUE || p_type == Animation::TYPE_BEZIER || p_type == Animation::TYPE_METHOD;
	if (takes_resource && resource.is_valid()) {
		return resource->get_instance_id();
	}
	return node ? node->get_instance_id() : 0;
}

// Entries still in use are stamped with the new setup_pass, and those left without the stamp are
// removed at the end. Entries that still fit are kept, along with what their tracks have started.
bool AnimationTree::_update_caches(AnimationPlayer *p_player) {
	++setup_pass;
	++cache_generation;
	known_animation_count = p_player->get_added_animation_count();
	animation_tracks.clear();
	absent_paths.clear();
	Node *base = p_player->get_node_or_null(p_player->get_root());
	if (!base) {
		PRINT_ERROR("AnimationTree: AnimationPlayer root is invalid.");
		set_active(false);
		return false;
	}
	const auto forget_started = [&](const TrackCache &p_track) {
		// Other tracks may aim at the same node.
		if (p_track.type == Animation::TYPE_AUDIO || p_track.type == Animation::TYPE_ANIMATION) {
			playing_tracks.forget(p_track.object);
		}
	};
	List<StringName> names;
	p_player->get_animation_list(&names);
	for (const StringName &name : names) {
		const Ref<Animation> animation = p_player->get_animation(name);
		// The empty entry marks the animation as known to this setup; _get_animation_tracks fills
		// it at first use.
		animation_tracks.insert(animation->get_instance_id(), {});
		for (int i = 0; i < animation->get_track_count(); ++i) {
			const NodePath path = animation->track_get_path(i);
			const Animation::TrackType type = animation->track_get_type(i);
			// Kept so that _has_absent_node_come can ask for a new setup when a node turns up
			// there.
			if (!base->has_node(path)) {
				absent_paths[path] = true;
			}
			if (TrackCache *known = _find_cache(path, type)) {
				const ObjectID target = find_target(base, path, type);
				// Another node may have taken its place.
				const bool is_replaced = target != 0 && target != known->object;
				if (ObjectDB::get_instance(known->object) && !is_replaced) {
					known->setup_pass = setup_pass;
					continue;
				}
				forget_started(*known);
				// Leaves the entry to the removal below, unless _make_cache succeeds and
				// overwrites it.
				known->setup_pass = 0;
			}
			TrackCache track;
			if (_make_cache(base, name, animation, i, track)) {
				track.setup_pass = setup_pass;
				// Looked up anew, as the way to a resource may run scripts.
				if (TrackCache *replaced = _find_cache(path, type)) {
					*replaced = track;
				} else {
					track_cache[path].push_back(track);
				}
			}
		}
	}
	int count = 0;
	LocalVector<NodePath> unused;
	for (auto &[path, kinds] : track_cache) {
		// Backwards, as removing an entry moves the ones behind it.
		for (uint32_t i = kinds.size(); i-- > 0;) {
			if (kinds[i].setup_pass == setup_pass) {
				// One number per path, not per kind: a value and a bezier track on the same path
				// may both get 3. The numbers run without gaps up to the size of track_cache, for
				// which _process_graph has the node weights laid out.
				kinds[i].index = count;
			} else {
				forget_started(kinds[i]);
				kinds.remove(i);
			}
		}
		if (kinds.empty()) {
			unused.push_back(path);
		} else {
			++count;
		}
	}
	// Erased after the loop, which would otherwise lose its place in the map.
	for (const NodePath &path : unused) {
		track_cache.erase(path);
	}
	cache_valid = true;
	return true;
}

bool AnimationTree::_has_absent_node_come(const AnimationPlayer &p_player) const {
	// Without missing paths the player's root isn't even looked up, which keeps this cheap enough
	// for every pass.
	const Node *base = absent_paths.empty() ? nullptr : p_player.get_node_or_null(p_player.get_root());
	for (const auto &[path, is_absent] : absent_paths) {
		if (base && base->has_node(path)) {
			return true;
		}
	}
	return false;
}

const LocalVector<AnimationTree::TrackCache *> &AnimationTree::_get_animation_tracks(const Ref<Animation> &p_animation) {
	LocalVector<TrackCache *> &tracks = animation_tracks[p_animation->get_instance_id()];
	// A differing size means that the list hasn't been filled yet or that tracks were added or
	// removed. Tracks without a target get a null entry, so positions match the animation's track
	// numbers.
	if (int(tracks.size()) != p_animation->get_track_count()) {
		tracks.clear();
		for (int i = 0; i < p_animation->get_track_count(); ++i) {
			tracks.push_back(_find_cache(p_animation->track_get_path(i), p_animation->track_get_type(i)));
		}
	}
	return tracks;
}

// The pass.

void AnimationTree::_disable(const char *p_reason) {
	PRINT_ERROR(p_reason);
	// Makes the next pass after a reactivation look up the targets again.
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
	// Compared by ID, since a new player could lie at the address of a freed one. A node that
	// isn't a player counts as 0.
	const ObjectID id = player ? player->get_instance_id() : 0;
	if (id != last_animation_player) {
		// The old player is disconnected while last_animation_player still names it.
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
	// Reset before the early returns, so that a pass that ends there reports no motion.
	root_motion_transform = Transform();
	AnimationPlayer *player = _find_player();
	if (!player) {
		return;
	}
	const bool is_up_to_date =
			cache_valid && known_animation_count == player->get_added_animation_count() && !_has_absent_node_come(*player);
	if (!is_up_to_date && !_update_caches(player)) {
		return;
	}

	// Made after _update_caches, which raises the generation and would make an earlier guard fail
	// at once.
	const PassGuard guard(this);
	// Keeps the root alive even if a script replaces tree_root during the pass.
	const Ref<AnimationNode> root = tree_root;
	AnimationNode::PassState state(this, player);
	AnimationNode::Place &place = _get_place(SceneStringNames::get_singleton()->parameters_base_path);
	++process_pass;
	root->reset_track_weights(track_cache.size());
	// The first pass runs the graph twice: a seek to 0 and then the real step. Both leave their
	// animations in the same state, the seek's first.
	if (std::exchange(started, false)) {
		root->_process_in_context(&place, nullptr, &state, 0, true, Vector<StringName>());
	}
	const uint32_t start_count = state.animation_states.size();
	if (guard) {
		root->_process_in_context(&place, nullptr, &state, p_delta, false, Vector<StringName>());
	}
	if (!guard || !state.valid) {
		return;
	}
	// If the start is blended in pass 7 and the step in pass 8, _apply takes both. A target
	// touched just at the start is thus still written, while one touched again begins anew in 8.
	const uint64_t first_pass = process_pass;
	for (uint32_t i = 0; i < state.animation_states.size(); ++i) {
		if (i == start_count) {
			// What weighs in at the start doesn't count any more where the graph goes on from there.
			++process_pass;
		}
		_blend_animation(guard, state.animation_states[i]);
		if (!guard) {
			return;
		}
	}
	_apply(guard, first_pass);
}

static void set_sound_volume(ObjectID p_player, float p_weight) {
	if (Object *player = ObjectDB::get_instance(p_player)) {
		// The lower bound keeps the logarithm finite: silence becomes -100 dB.
		const double db = Math::linear2db(MAX(double(p_weight), 0.00001));
		// Players of sound in space name their volume differently from the others.
		player->call(player->has_method("set_unit_db") ? "set_unit_db" : "set_volume_db", float(db));
	}
}

void AnimationTree::_blend_animation(const PassGuard &p_guard, const AnimationNode::AnimationState &p_state) {
	const Ref<Animation> &animation = p_state.animation;
	if (!animation_tracks.has(animation->get_instance_id())) {
		// A node has just given it to the player. The next pass looks through the player's animations again.
		return;
	}
	const TrackCache *root_motion = _find_cache(root_motion_track, Animation::TYPE_TRANSFORM);
	const int count = animation->get_track_count();
	// Setters run in this loop can change the animation, so the count is asked again in each
	// round, and tracks added meanwhile wait for the next pass.
	for (int i = 0; i < count && i < animation->get_track_count(); ++i) {
		if (!animation->track_is_enabled(i)) {
			continue;
		}
		TrackCache *track = _get_animation_tracks(animation)[i];
		CONTINUE_IF(!track, "The track was aimed at nothing when the player's animations were looked through.");
		// The track's type may have changed since its list was filled.
		if (track->type != animation->track_get_type(i)) {
			continue;
		}
		// The node's weight for the path times the weight of the whole animation.
		const float weight = p_state.node->get_track_weight(track->index) * p_state.blend;
		if (weight < 0.00001) {
			continue;
		}
		// Set anew here, as root_motion_track may have changed since the last pass;
		// _apply_transform goes by it.
		track->root_motion = track == root_motion;
		const TrackStep step{ *animation.ptr(), i, p_state.from, p_state.time, p_state.delta, p_state.seeked };
		switch (track->type) {
			case Animation::TYPE_TRANSFORM:
				if (track->root_motion) {
					_blend_root_motion(*track, step, weight);
				} else {
					_blend_transform(*track, step, weight);
				}
				break;
			case Animation::TYPE_VALUE: _blend_value(p_guard, *track, step, weight); break;
			case Animation::TYPE_METHOD:
				// Methods are called for time that passes, not where the animation stands still.
				if (Object *target = step.delta != 0 && is_inside_tree() ? ObjectDB::get_instance(track->object) : nullptr) {
					for (const TrackMethodCall &call : TrackMethodCall::list_passed(step)) {
						call.push(target);
					}
				}
				break;
			case Animation::TYPE_BEZIER: {
				const float value = animation->bezier_track_interpolate(i, p_state.time);
				// The first animation to reach a target in a pass stamps it and starts from its
				// own value, so nothing of the last pass blends in.
				if (std::exchange(track->process_pass, process_pass) != process_pass) {
					track->bezier_value = value;
					track->weight_sum = 0;
				}
				track->bezier_value += (value - track->bezier_value) * track->add_weight(weight);
				break;
			}
			case Animation::TYPE_AUDIO: {
				const ObjectID id = track->object;
				// The guard is asked after the update, before the volume is touched.
				if (playing_tracks.update_sound(id, step) && p_guard) {
					set_sound_volume(id, weight);
				}
				break;
			}
			case Animation::TYPE_ANIMATION:
				// One that stands still shows nothing, so that what it has started goes on.
				if (step.delta != 0 || step.seeked) {
					playing_tracks.update_player(track->object, step);
				}
				break;
		}
		if (!p_guard) {
			return;
		}
	}
}

void AnimationTree::_blend_transform(TrackCache &r_track, const TrackStep &p_step, float p_weight) {
	Vector3 loc;
	Quat rot;
	Vector3 scale;
	// Without a sample the entry isn't stamped, so if no other animation reaches it, _apply leaves
	// the target as it is.
	if (p_step.animation.transform_track_interpolate(p_step.track, p_step.time, &loc, &rot, &scale) != OK) {
		return;
	}
	if (std::exchange(r_track.process_pass, process_pass) != process_pass) {
		r_track.loc = loc;
		r_track.rot = rot;
		r_track.weight_sum = 0;
		r_track.scale = scale;
	}
	// Read before add_weight changes the sum: the rotation is blended by the share of what was
	// there before. The first one is taken as it is, which also avoids dividing by 0.
	const float earlier_sum = r_track.weight_sum;
	const float share = r_track.add_weight(p_weight);
	r_track.loc = r_track.loc.linear_interpolate(loc, share);
	r_track.scale = r_track.scale.linear_interpolate(scale, share);
	// Rotations aren't added: beyond a whole they share it.
	r_track.rot = earlier_sum == 0 ? rot : rot.slerp(r_track.rot, earlier_sum / r_track.weight_sum).normalized();
}

// Adds up the way from the start of the step to its end instead of blending positions, so an
// animation that stands still adds nothing.
void AnimationTree::_blend_root_motion(TrackCache &r_track, const TrackStep &p_step, float p_weight) {
	struct Sample {
		Vector3 loc;
		Quat rot;
		Vector3 scale;
	};
	const Animation &animation = p_step.animation;
	const auto sample = [&](float p_time, Sample &r_sample) {
		return animation.transform_track_interpolate(p_step.track, p_time, &r_sample.loc, &r_sample.rot, &r_sample.scale) == OK;
	};
	if (std::exchange(r_track.process_pass, process_pass) != process_pass) {
		r_track.loc = Vector3();
		r_track.rot = Quat();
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
		// The turn is taken relative to the rotation at the start of the stretch, and then
		// weighted.
		const Quat turn = Quat().slerp(from.rot.normalized().inverse() * to.rot.normalized(), p_weight).normalized();
		r_track.rot = (r_track.rot * turn).normalized();
		return true;
	};

	float from = p_step.from;
	// A start before 0 lies in the round before. With length 2, from -0.1 becomes 1.9.
	if (from < 0) {
		from = animation.has_loop() ? animation.get_length() + from : 0;
	}
	// The step has passed the end, so its way is split there. From 1.9 to 0.2 with length 2 goes
	// 1.9 to 2 and then 0 to 0.2; backwards it goes down to 0 and on from the length.
	if (p_step.delta < 0 ? from < p_step.time : from > p_step.time) {
		const float end = p_step.delta < 0 ? 0 : animation.get_length();
		if (!add_way(from, end)) {
			return;
		}
		from = animation.get_length() - end;
	}
	add_way(from, p_step.time);
}

void AnimationTree::_blend_value(const PassGuard &p_guard, TrackCache &r_track, const TrackStep &p_step, float p_weight) {
	const Animation &animation = p_step.animation;
	const Animation::UpdateMode mode = animation.value_track_get_update_mode(p_step.track);
	// These modes are blended and wait for _apply. In the others the passed keys are set right
	// here, where the weight has decided whether but not how strongly.
	if (mode == Animation::UPDATE_CONTINUOUS || mode == Animation::UPDATE_CAPTURE) {
		const Variant value = animation.value_track_interpolate(p_step.track, p_step.time);
		if (value.get_type() == Variant::NIL) {
			return;
		}
		if (std::exchange(r_track.process_pass, process_pass) != process_pass) {
			r_track.value = value;
			r_track.weight_sum = 0;
		}
		// A copy, as the result is written over the value it is computed from.
		const Variant earlier = r_track.value;
		Variant::interpolate(earlier, value, r_track.add_weight(p_weight), r_track.value);
		return;
	}
	if (p_step.delta == 0) {
		return;
	}
	for (int index : p_step.list_passed_keys()) {
		// Looked up for each key, since the setter of the one before may have freed the object.
		Object *object = ObjectDB::get_instance(r_track.object);
		if (!object) {
			return;
		}
		object->set_indexed(r_track.subpath, animation.track_get_key_value(p_step.track, index));
		if (!p_guard) {
			return;
		}
	}
}

// Writing what has come together.

void AnimationTree::_apply_transform(const TrackCache &p_track, Object *p_object) {
	const Transform transform(Basis(p_track.rot, p_track.scale), p_track.loc);
	Skeleton *skeleton = p_track.bone_idx >= 0 ? cast_to<Skeleton>(p_object) : nullptr;
	if (p_track.root_motion) {
		// Root motion is kept for whoever asks for it and isn't written to the target.
		root_motion_transform = transform;
		if (skeleton) {
			const Transform rest = skeleton->get_bone_rest(p_track.bone_idx);
			// Turns the motion from the bone's rest space into the space the rest is given in. If
			// the rest turns by 90 degrees around Z, a way along the bone's X comes out along Y.
			root_motion_transform = rest * transform * rest.affine_inverse();
		}
	} else if (skeleton) {
		skeleton->set_bone_pose(p_track.bone_idx, transform);
	} else if (Spatial *spatial = p_track.lacks_bone ? nullptr : cast_to<Spatial>(p_object)) {
		spatial->set_transform(transform);
	}
}

void AnimationTree::_apply(const PassGuard &p_guard, uint64_t p_first_pass) {
	for (auto &[path, kinds] : track_cache) {
		for (TrackCache &track : kinds) {
			// Targets that no animation reached in this pass keep what they have.
			Object *object = track.process_pass >= p_first_pass ? ObjectDB::get_instance(track.object) : nullptr;
			if (!object) {
				continue;
			}
			switch (track.type) {
				case Animation::TYPE_TRANSFORM: _apply_transform(track, object); break;
				case Animation::TYPE_VALUE: object->set_indexed(track.subpath, track.value); break;
				case Animation::TYPE_BEZIER: object->set_indexed(track.subpath, track.bezier_value); break;
				// Method, audio and animation tracks have already acted in _blend_animation.
				default: break;
			}
			// A setter can have changed track_cache, over which both loops run.
			if (!p_guard) {
				return;
			}
		}
	}
}
