// Plays animations from its library on the nodes and resources that their tracks name, seen from a root node.
//
// Each frame is one pass: the current animation is sampled, then those that still fade out, all into the same targets; what has come
// together is written at the end. Called methods, sounds, other players and discrete values act at once, and what they run may do
// anything to the player: records are looked at again after each such call.
#pragma once

#include "core/containers/list.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "scene/animation/track_effects.h"
#include "scene/tree/node.h"

class Spatial;

class AnimationPlayer : public Node {
	OBJECT_CLASS(AnimationPlayer, Node);

public:
	enum AnimationProcessMode : int {
		ANIMATION_PROCESS_PHYSICS,
		ANIMATION_PROCESS_IDLE,
		ANIMATION_PROCESS_MANUAL,
	};
	enum AnimationMethodCallMode : int {
		ANIMATION_METHOD_CALL_DEFERRED,
		ANIMATION_METHOD_CALL_IMMEDIATE,
	};

private:
	// How many targets of one kind a pass writes at most.
	static constexpr int NODE_CACHE_UPDATE_MAX = 1024;

	struct TrackNodeCache;

	// A property that value tracks write.
	struct PropertyAnim {
		TrackNodeCache *owner = nullptr;
		ObjectID object = 0;
		Vector<StringName> subpath;
		Variant accum_value;
		uint64_t accum_pass = 0;
		// What the property had when a capturing track began.
		Variant capture;
		// Nothing was there the last time that could have the property, which is told once.
		bool is_slot_empty = false;
	};
	struct BezierAnim {
		ObjectID object = 0;
		Vector<StringName> subpath;
		float accum_value = 0;
		uint64_t accum_pass = 0;
	};

	// A node, a bone, or a resource below a node, that tracks aim at; shared by all of them.
	struct TrackNodeCache {
		// As the track names it that was looked up last.
		NodePath path;
		Ref<Resource> resource;
		ObjectID node = 0;
		// The bone of a skeleton; -1 for the node itself.
		int bone = -1;
		bool is_spatial = false;
		Vector3 accum_location;
		Quat accum_rotation;
		Vector3 accum_scale;
		uint64_t accum_pass = 0;
		Map<StringName, PropertyAnim> property_anims;
		Map<StringName, BezierAnim> bezier_anims;
	};

	struct TrackNodeCacheKey {
		ObjectID id = 0;
		int bone = -1;
		bool operator<(const TrackNodeCacheKey &p_key) const { return id == p_key.id ? bone < p_key.bone : id < p_key.id; }
	};

	// Where a track writes; all null when its target wasn't found.
	struct TrackTarget {
		TrackNodeCache *cache = nullptr;
		PropertyAnim *property = nullptr;
		BezierAnim *bezier = nullptr;
	};

	struct AnimationData {
		String name;
		// Queued when this one starts.
		StringName next;
		// One for each track, once they were looked up.
		LocalVector<TrackTarget> targets;
		// Those whose node wasn't there. They look for it again in each pass.
		LocalVector<int> absent_tracks;
		Ref<Animation> animation;
	};

	struct PlayState {
		AnimationData *from = nullptr;
		// In seconds.
		float position = 0;
		float custom_speed = 1;
	};
	// An animation that fades out.
	struct Blend {
		PlayState state;
		float blend_length = 0;
		float blend_left = 0;
	};
	// What a target had once the player had written it: the transform of a node or bone when there is no property. Outlives the records.
	struct WrittenValue {
		ObjectID object = 0;
		int bone = -1;
		Vector<StringName> subpath;
		Variant value;

		Variant read() const;
	};
	struct BlendKey {
		StringName from;
		StringName to;
		bool operator<(const BlendKey &p_key) const {
			return from == p_key.from ? String(to) < String(p_key.to) : String(from) < String(p_key.from);
		}
	};

	// A pass that is under way. Its tracks may have this or another player show an animation, which is a pass within it.
	struct Pass {
		const AnimationData *animation;
		const Pass *outer;
	};

	// Tells whether the player and its records have lived through a call.
	class PassGuard;

	Map<TrackNodeCacheKey, TrackNodeCache> track_cache_map;
	LocalVector<TrackNodeCache *> cache_update;
	LocalVector<PropertyAnim *> cache_update_prop;
	LocalVector<BezierAnim *> cache_update_bezier;
	// By the last step, when the next one settles.
	LocalVector<WrittenValue> written_values;
	// Whose value others have changed since the animation is over. It stays theirs.
	LocalVector<WrittenValue> released_targets;
	StartedByTracks playing_tracks{ this };
	uint64_t accum_pass = 1;
	// The innermost one, on the stack.
	const Pass *pass = nullptr;
	// Counts up when the records above are dropped.
	uint32_t cache_generation = 0;
	// Counts up when an animation is started, stopped or removed.
	uint32_t playback_generation = 0;

	float speed_scale = 1;
	float default_blend_time = 0;
	Map<StringName, AnimationData> animation_set;
	// How many were ever added or put in another's place.
	uint32_t added_animation_count = 0;
	Map<BlendKey, float> blend_times;
	struct {
		// The one that began to fade last is at the back.
		List<Blend> blends;
		PlayState current;
		StringName assigned;
		bool seek_pending = false;
		bool start_pending = false;
	} playback;
	List<StringName> queue_list;
	// The current animation is at its end. Only set during a step.
	bool reached_end = false;
	// This very step has brought it there, which a signal will tell.
	bool notify_end = false;

	String autoplay;
	AnimationProcessMode animation_process_mode = ANIMATION_PROCESS_IDLE;
	AnimationMethodCallMode method_call_mode = ANIMATION_METHOD_CALL_DEFERRED;
	bool processing = false;
	bool active = true;
	NodePath root = NodePath("..");
	bool playing = false;
	bool anim_pause_flag = false;
	int flow_owner = -1;
	bool flow_flag_a = false;
	bool flow_flag_b = false;
	// Imported scenes of format 1 move entries of these skeletons in place of nodes. The names are looked up once, in the current scene.
	int import_file_format = 0;
	Vector<String> special_skeleton_vec;
	LocalVector<ObjectID> special_skeletons;
	bool special_skeletons_searched = false;
	bool edit_tracks = true;

	void _ensure_node_caches(AnimationData &r_data);
	void _find_absent_targets(AnimationData &r_data);
	Node *_find_target(const Node &p_root, const Animation &p_animation, int p_track, TrackTarget &r_target);
	void _collect_special_skeletons(Node *p_node);
	void _write_transform(const TrackNodeCache &p_cache, Spatial *p_spatial);
	void _node_removed(Node *) { _drop_targets(); }
	void _drop_targets();
	void _animation_changed();
	void _watch_animation(const Ref<Animation> &p_animation);
	void _unwatch_animation(const Ref<Animation> &p_animation);

	float _get_frame_time() const;
	void _process_step(float p_delta);
	void _finish_current(const PassGuard &p_guard, bool p_is_fading);
	// The animation is over, but those before it still fade out: steps go on until its last frame shows in full. Who puts the player
	// elsewhere meanwhile ends that.
	bool _is_settling() const { return processing && !playing; }
	void _end_settling();
	void _fade_out_current(float p_time);
	void _advance_state(PlayState &r_state, float p_delta, float p_weight, bool p_seeked, bool p_started);
	void _animation_process_animation(AnimationData &r_data, TrackStep p_step, float p_weight, bool p_is_current, bool p_started);
	// What these run may change the player; they return early where the guard tells that.
	void _process_value_track(
			const PassGuard &p_guard, const TrackStep &p_step, PropertyAnim *p_property, float p_weight, bool p_is_current, bool p_started);
	void _set_passed_values(const PassGuard &p_guard, const TrackStep &p_step, const PropertyAnim &p_property);
	void _call_passed_methods(const PassGuard &p_guard, const TrackStep &p_step, ObjectID p_node);
	void _accumulate(PropertyAnim *p_property, const Variant &p_value, float p_weight);
	void _release_changed_targets();
	void _animation_update_transforms(bool p_is_next_settling);
	void _set_processing(bool p_on, bool p_force = false);
	void _pause();
	Vector<String> _get_sorted_names() const;
	PoolStringArray _get_animation_list() const;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	// The library.
	Error add_animation(const StringName &p_name, const Ref<Animation> &p_animation);
	void remove_animation(const StringName &p_name);
	void rename_animation(const StringName &p_name, const StringName &p_new_name);
	bool has_animation(const StringName &p_name) const { return animation_set.has(p_name); }
	// Differs from an earlier answer when there are new ones.
	uint32_t get_added_animation_count() const { return added_animation_count; }
	Ref<Animation> get_animation(const StringName &p_name) const;
	// In alphabetical order.
	void get_animation_list(List<StringName> *r_animations) const;
	StringName find_animation(const Ref<Animation> &p_animation) const;
	void animation_set_next(const StringName &p_animation, const StringName &p_next);
	StringName animation_get_next(const StringName &p_animation) const;
	// In seconds; "*" stands for any animation.
	void set_blend_time(const StringName &p_animation1, const StringName &p_animation2, float p_time);
	float get_blend_time(const StringName &p_animation1, const StringName &p_animation2) const;
	void set_default_blend_time(float p_time) { default_blend_time = p_time; }
	float get_default_blend_time() const { return default_blend_time; }

	// Without a name the assigned animation goes on. A negative blend time is looked up.
	void play(const StringName &p_name = StringName(), float p_custom_blend = -1, float p_custom_speed = 1, bool p_from_end = false);
	void play_backwards(const StringName &p_name = StringName(), float p_custom_blend = -1) { play(p_name, p_custom_blend, -1, true); }
	// Without reset a later `play` goes on from there.
	void stop(bool p_reset = true);
	bool is_playing() const { return playing; }
	void seek(float p_time, bool p_update = false);
	// For a player that stands still: how it looks at a place of an animation. Players may show each other's, so one that a pass is being
	// made of isn't shown again.
	void show(const StringName &p_name, float p_time);
	void advance(float p_time) { _process_step(p_time); }
	void queue(const StringName &p_name);
	PoolStringArray get_queue() const;
	void clear_queue() { queue_list.clear(); }

	void set_current_animation(const String &p_anim);
	String get_current_animation() const { return playing ? String(playback.assigned) : String(); }
	void set_current_assigned(const String &p_anim) { set_current_animation(p_anim); }
	String get_current_assigned() const { return playback.assigned; }
	void set_assigned_animation(const String &p_anim);
	String get_assigned_animation() const { return playback.assigned; }
	void set_autoplay(const String &p_name);
	String get_autoplay() const { return autoplay; }
	float get_current_animation_length() const;
	float get_current_animation_position() const;

	void set_active(bool p_active);
	bool is_active() const { return active; }
	void set_speed_scale(float p_speed) { speed_scale = p_speed; }
	float get_speed_scale() const { return speed_scale; }
	float get_playing_speed() const { return playing ? speed_scale * playback.current.custom_speed : 0; }
	void set_animation_process_mode(AnimationProcessMode p_mode);
	AnimationProcessMode get_animation_process_mode() const { return animation_process_mode; }
	void set_method_call_mode(AnimationMethodCallMode p_mode) { method_call_mode = p_mode; }
	AnimationMethodCallMode get_method_call_mode() const { return method_call_mode; }
	void hvk_set_anim_pause_flag(bool p_flag);
	bool hvk_get_anim_pause_flag() const { return anim_pause_flag; }
	// Kept for the task node of visual scripts that drives this player.
	void set_flow_state(int p_owner, bool p_flag_a, bool p_flag_b);
	void get_flow_state(int &r_owner, bool &r_flag_a, bool &r_flag_b) const;

	void set_root(const NodePath &p_root);
	NodePath get_root() const { return root; }
	// Targets are looked up anew at the next step.
	void clear_caches();

	void get_argument_hints(const StringName &p_function, int p_index, List<String> *r_hints) const override;
};
