// Runs a graph of animation nodes over the animations of a player, each frame while it is active.
//
// A pass first runs the graph, whose nodes say which animations play where and how much they weigh. Then the tracks of these animations
// are sampled and blended, one record for each path and kind that any of the player's animations has, and what came together is written.
// Methods, sounds, other players and discrete values act at once.
//
// Sources: animation_tree.cpp (parameters and how it lives), animation_tree_tracks.cpp (the pass).
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/map.h"
#include "scene/animation/track_effects.h"
#include "scene/animation/tree/animation_node.h"
#include "scene/tree/node.h"

class AnimationTree : public Node {
	OBJECT_CLASS(AnimationTree, Node);

public:
	enum AnimationProcessMode : int {
		ANIMATION_PROCESS_PHYSICS,
		ANIMATION_PROCESS_IDLE,
		ANIMATION_PROCESS_MANUAL,
	};

private:
	// What all tracks of one path and kind share.
	struct TrackCache {
		Animation::TrackType type = Animation::TYPE_VALUE;
		// In `AnimationNode::track_weights`; the same for all kinds.
		int index = 0;
		ObjectID object = 0;
		// Keeps the target alive when it is a resource.
		Ref<Resource> resource;
		Vector<StringName> subpath;
		// The bone of a skeleton; -1 for the node itself.
		int bone_idx = -1;
		// The track is for a bone that the skeleton doesn't have. Figures of several kinds may share animations.
		bool lacks_bone = false;
		uint64_t setup_pass = 0;

		// What came together in the pass.
		uint64_t process_pass = 0;
		float weight_sum = 0;
		bool root_motion = false;
		Vector3 loc;
		Quat rot;
		Vector3 scale;
		Variant value;
		float bezier_value = 0;

		// How far to go from what is there towards a value of this weight. Up to a whole each value counts by its weight, whatever their
		// order; what comes beyond is added.
		float add_weight(float p_weight) {
			weight_sum += p_weight;
			return p_weight / MIN(weight_sum, 1.0f);
		}
	};
	class PassGuard;

	// Of each path one for each kind, and at least one.
	HashMap<NodePath, LocalVector<TrackCache>> track_cache;
	// Where tracks lead to no node. Once there is one, all are looked through again.
	HashMap<NodePath, bool> absent_paths;
	// For each track of an animation its record, once it was looked up.
	Map<ObjectID, LocalVector<TrackCache *>> animation_tracks;
	StartedByTracks playing_tracks{ this };
	bool cache_valid = false;
	// The player's count when its animations were looked through.
	uint32_t known_animation_count = 0;
	// Counts up when records may have died.
	uint32_t cache_generation = 0;
	uint64_t setup_pass = 1;
	uint64_t process_pass = 1;

	Ref<AnimationNode> tree_root;
	AnimationProcessMode process_mode = ANIMATION_PROCESS_IDLE;
	bool active = false;
	// The next pass first takes the graph to its start.
	bool started = true;
	NodePath anim_player;
	ObjectID last_animation_player = 0;
	NodePath root_motion_track;
	Transform root_motion_transform;

	bool properties_dirty = true;
	List<PropertyInfo> properties;
	// The places of the graph under their base paths, and the values of all parameters under their full names. Both outlive the nodes.
	HashMap<StringName, AnimationNode::Place> property_parent_map;
	HashMap<StringName, Variant> property_map;

	void _tree_changed();
	void _update_properties();
	void _update_properties_for_node(
			AnimationNode::Place &r_place, const Ref<AnimationNode> &p_node, LocalVector<const AnimationNode *> &r_above);
	AnimationNode::Place &_get_place(const StringName &p_base_path);
	void _connect_player(bool p_connect);

	void _node_removed(Node *) { cache_valid = false; }
	void _clear_caches();
	bool _update_caches(AnimationPlayer *p_player);
	bool _has_absent_node_come(const AnimationPlayer &p_player) const;
	TrackCache *_find_cache(const NodePath &p_path, Animation::TrackType p_type);
	bool _make_cache(Node *p_base, const StringName &p_name, const Ref<Animation> &p_animation, int p_track, TrackCache &r_cache);
	const LocalVector<TrackCache *> &_get_animation_tracks(const Ref<Animation> &p_animation);
	AnimationPlayer *_find_player();
	void _disable(const char *p_reason);
	void _process_graph(float p_delta);

	// What these run may change the tree; they return early where the guard tells that.
	void _blend_animation(const PassGuard &p_guard, const AnimationNode::AnimationState &p_state);
	void _blend_transform(TrackCache &r_track, const TrackStep &p_step, float p_weight);
	void _blend_root_motion(TrackCache &r_track, const TrackStep &p_step, float p_weight);
	void _blend_value(const PassGuard &p_guard, TrackCache &r_track, const TrackStep &p_step, float p_weight);
	// What was blended since that pass.
	void _apply(const PassGuard &p_guard, uint64_t p_first_pass);
	void _apply_transform(const TrackCache &p_track, Object *p_object);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	void set_active(bool p_active);
	bool is_active() const { return active; }
	void set_tree_root(const Ref<AnimationNode> &p_root);
	Ref<AnimationNode> get_tree_root() const { return tree_root; }
	void set_process_mode(AnimationProcessMode p_mode);
	AnimationProcessMode get_process_mode() const { return process_mode; }
	void set_animation_player(const NodePath &p_player) { anim_player = p_player; }
	NodePath get_animation_player() const { return anim_player; }
	// The motion of this track isn't applied to its node: `get_root_motion_transform` hands it out.
	void set_root_motion_track(const NodePath &p_track) { root_motion_track = p_track; }
	NodePath get_root_motion_track() const { return root_motion_track; }
	Transform get_root_motion_transform() const { return root_motion_transform; }

	void rename_parameter(const String &p_old_name, const String &p_new_name);
	void advance(float p_delta) { _process_graph(p_delta); }

	// For the nodes of the graph: where the node of this name stands that the one at `r_place` runs.
	AnimationNode::Place &get_place_below(AnimationNode::Place &r_place, const StringName &p_name);
	// -1 where no track has this path.
	int get_track_index(const NodePath &p_path) const;

	~AnimationTree() override = default;
};
