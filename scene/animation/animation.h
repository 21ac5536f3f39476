// Keys over time: tracks, each aimed at a node or one of its properties, with values, places, calls, sounds or other animations.
// Players ask for what a track says at a time, or which keys the time has passed.
//
// Keys are always in the order of their times, an invariant that players search by. Change an animation on one thread at a time, and don't
// read it meanwhile.
#pragma once

#include "core/containers/list.h"
#include "core/math/quat.h"
#include "core/math/vector2.h"
#include "core/math/vector3.h"
#include "core/object/resource.h"
#include "core/text/node_path.h"

class Animation : public Resource {
	OBJECT_CLASS(Animation, Resource);
	RESOURCE_EXTENSION("anim");

public:
	enum TrackType : int {
		TYPE_VALUE,
		TYPE_TRANSFORM,
		TYPE_METHOD,
		TYPE_BEZIER,
		TYPE_AUDIO,
		TYPE_ANIMATION,
	};
	enum InterpolationType : int {
		INTERPOLATION_NEAREST,
		INTERPOLATION_LINEAR,
		INTERPOLATION_CUBIC,
	};
	enum UpdateMode : int {
		UPDATE_CONTINUOUS,
		// Sets the property only when a key is passed.
		UPDATE_DISCRETE,
		UPDATE_TRIGGER,
		// Continuous, but goes to the first key from the value that the property had before.
		UPDATE_CAPTURE,
	};

	// The transform of a node or a bone.
	struct TransformKey {
		Vector3 location;
		Quat rotation;
		Vector3 scale;
	};

private:
	struct Key {
		// How the value eases towards the next key: 1 is a straight line, 0 holds it.
		float transition = 1;
		// In seconds from the start.
		float time = 0;
	};
	template <typename T>
	struct TKey : Key {
		T value;
	};
	struct MethodKey : Key {
		StringName method;
		Vector<Variant> params;
	};
	// Handles lie relative to the key: seconds and value.
	struct BezierKey {
		Vector2 in_handle;
		Vector2 out_handle;
		float value = 0;
	};
	// Offsets are what is left out of the sound at its beginning and end, in seconds.
	struct AudioKey {
		Ref<Resource> stream;
		float start_offset = 0;
		float end_offset = 0;
	};

	struct Track {
		const TrackType type;
		InterpolationType interpolation = INTERPOLATION_LINEAR;
		// In a looping animation: blends from the last key to the first.
		bool loop_wrap = false;
		NodePath path;
		bool imported = false;
		bool enabled = true;

		explicit Track(TrackType p_type) : type(p_type) {}
		virtual ~Track() = default;
	};
	struct ValueTrack : Track {
		UpdateMode update_mode = UPDATE_CONTINUOUS;
		Vector<TKey<Variant>> values;
		ValueTrack() : Track(TYPE_VALUE) {}
	};
	struct TransformTrack : Track {
		Vector<TKey<TransformKey>> transforms;
		TransformTrack() : Track(TYPE_TRANSFORM) {}
	};
	struct MethodTrack : Track {
		Vector<MethodKey> methods;
		MethodTrack() : Track(TYPE_METHOD) {}
	};
	struct BezierTrack : Track {
		Vector<TKey<BezierKey>> values;
		BezierTrack() : Track(TYPE_BEZIER) {}
	};
	struct AudioTrack : Track {
		Vector<TKey<AudioKey>> values;
		AudioTrack() : Track(TYPE_AUDIO) {}
	};
	struct AnimationTrack : Track {
		Vector<TKey<StringName>> values;
		AnimationTrack() : Track(TYPE_ANIMATION) {}
	};

	// The animation owns them.
	Vector<Track *> tracks;
	float length = 1;
	float step = 0.1f;
	bool loop = false;
	// Of the file that the animation comes from. In format 1 a key behind the end still counts as the next one.
	int import_file_format = 0;

	// Calls the function with the track's list of keys, whatever they are.
	template <typename F>
	static auto _with_keys(Track *p_track, F p_function) {
		switch (p_track->type) {
			case TYPE_VALUE: return p_function(static_cast<ValueTrack *>(p_track)->values);
			case TYPE_TRANSFORM: return p_function(static_cast<TransformTrack *>(p_track)->transforms);
			case TYPE_METHOD: return p_function(static_cast<MethodTrack *>(p_track)->methods);
			case TYPE_BEZIER: return p_function(static_cast<BezierTrack *>(p_track)->values);
			case TYPE_AUDIO: return p_function(static_cast<AudioTrack *>(p_track)->values);
			default: return p_function(static_cast<AnimationTrack *>(p_track)->values);
		}
	}

	// Times so near to each other count as one; nearer for small ones.
	static bool _is_same_time(float p_time, float p_other) {
		const float tolerance = MAX(std::abs(p_time) * 0.00001, 0.00001);
		return p_time == p_other || std::abs(p_time - p_other) < tolerance;
	}

	// The last key at or before the time; -1 before the first one, -2 when there is none.
	template <typename K>
	static int _find(const Vector<K> &p_keys, float p_time) {
		const K *keys = p_keys.ptr();
		int low = 0;
		int high = p_keys.size() - 1;
		int middle = 0;
		if (high < 0) {
			return -2;
		}
		while (low <= high) {
			middle = (low + high) / 2;
			if (_is_same_time(p_time, keys[middle].time)) {
				return middle;
			}
			if (p_time < keys[middle].time) {
				high = middle - 1;
			} else {
				low = middle + 1;
			}
		}
		return keys[middle].time > p_time ? middle - 1 : middle;
	}

	template <typename K>
	static int _insert_key(float p_time, Vector<K> &r_keys, const K &p_key) {
		int index = r_keys.size();
		while (index > 0) {
			const K &before = std::as_const(r_keys)[index - 1];
			if (_is_same_time(before.time, p_time)) {
				K key = p_key;
				key.transition = before.transition;
				r_keys.set(index - 1, key);
				return index - 1;
			}
			if (before.time < p_time) {
				break;
			}
			--index;
		}
		r_keys.insert(index, p_key);
		return index;
	}
	template <typename K>
	int _count_keys_in_range(const Vector<K> &p_keys) const;

	static TransformKey _interpolate_linear(const TransformKey &p_a, const TransformKey &p_b, float p_c);
	static Variant _interpolate_linear(const Variant &p_a, const Variant &p_b, float p_c);
	static TransformKey _interpolate_cubic(
			const TransformKey &p_pre, const TransformKey &p_a, const TransformKey &p_b, const TransformKey &p_post, float p_c);
	static Variant _interpolate_cubic(const Variant &p_pre, const Variant &p_a, const Variant &p_b, const Variant &p_post, float p_c);
	template <typename T>
	T _interpolate(const Vector<TKey<T>> &p_keys, float p_time, InterpolationType p_interpolation, bool p_loop_wrap, bool &r_ok) const;
	template <typename K>
	void _track_get_key_indices_in_range(
			const Vector<K> &p_keys, float p_from, float p_to, bool p_is_value_track, List<int> *r_indices) const;
	void _collect_key_indices(int p_track, float p_time, float p_delta, bool p_is_value_track, List<int> *r_indices) const;

	void _changed_tracks();
	Variant _get_keys(int p_track) const;
	bool _set_keys(int p_track, const Variant &p_value);
	Array _transform_track_interpolate(int p_track, float p_time) const;
	PoolIntArray _value_track_get_key_indices(int p_track, float p_time, float p_delta) const;
	PoolIntArray _method_track_get_key_indices(int p_track, float p_time, float p_delta) const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	~Animation() override;

	// Tracks, addressed by their place in the list.
	int add_track(TrackType p_type, int p_at_position = -1);
	void remove_track(int p_track);
	int get_track_count() const { return tracks.size(); }
	TrackType track_get_type(int p_track) const;
	void track_set_path(int p_track, const NodePath &p_path);
	NodePath track_get_path(int p_track) const;
	// The first one with this path, or -1.
	int find_track(const NodePath &p_path) const;
	// "Up" is towards the end of the list.
	void track_move_up(int p_track);
	void track_move_down(int p_track);
	void track_move_to(int p_track, int p_to_index);
	void track_swap(int p_track, int p_with_track);
	void track_set_imported(int p_track, bool p_imported);
	bool track_is_imported(int p_track) const;
	void track_set_enabled(int p_track, bool p_enabled);
	bool track_is_enabled(int p_track) const;
	void track_set_interpolation_type(int p_track, InterpolationType p_interp);
	InterpolationType track_get_interpolation_type(int p_track) const;
	void track_set_interpolation_loop_wrap(int p_track, bool p_enable);
	bool track_get_interpolation_loop_wrap(int p_track) const;
	// Appends a copy to the other animation, which may be this one.
	void copy_track(int p_track, Ref<Animation> p_to_animation);
	void clear();

	// Keys of any kind; scripts hand them over as arrays and dictionaries.
	void track_insert_key(int p_track, float p_time, const Variant &p_key, float p_transition = 1);
	void track_remove_key(int p_track, int p_idx);
	void track_remove_key_at_position(int p_track, float p_pos);
	void track_set_key_value(int p_track, int p_key_idx, const Variant &p_value);
	Variant track_get_key_value(int p_track, int p_key_idx) const;
	// Moves the key; another one at that time gives way.
	void track_set_key_time(int p_track, int p_key_idx, float p_time);
	float track_get_key_time(int p_track, int p_key_idx) const;
	void track_set_key_transition(int p_track, int p_key_idx, float p_transition);
	float track_get_key_transition(int p_track, int p_key_idx) const;
	int track_get_key_count(int p_track) const;
	// The last key at or before the time, or -1.
	int track_find_key(int p_track, float p_time, bool p_exact = false) const;

	int transform_track_insert_key(
			int p_track, float p_time, const Vector3 &p_location, const Quat &p_rotation = Quat(), const Vector3 &p_scale = Vector3());
	Error transform_track_get_key(int p_track, int p_key, Vector3 *r_location, Quat *r_rotation, Vector3 *r_scale) const;
	void value_track_set_update_mode(int p_track, UpdateMode p_mode);
	UpdateMode value_track_get_update_mode(int p_track) const;
	StringName method_track_get_name(int p_track, int p_key_idx) const;
	Vector<Variant> method_track_get_params(int p_track, int p_key_idx) const;
	int bezier_track_insert_key(
			int p_track, float p_time, float p_value, const Vector2 &p_in_handle = Vector2(), const Vector2 &p_out_handle = Vector2());
	void bezier_track_set_key_value(int p_track, int p_index, float p_value);
	void bezier_track_set_key_in_handle(int p_track, int p_index, const Vector2 &p_handle);
	void bezier_track_set_key_out_handle(int p_track, int p_index, const Vector2 &p_handle);
	float bezier_track_get_key_value(int p_track, int p_index) const;
	Vector2 bezier_track_get_key_in_handle(int p_track, int p_index) const;
	Vector2 bezier_track_get_key_out_handle(int p_track, int p_index) const;
	int audio_track_insert_key(int p_track, float p_time, const Ref<Resource> &p_stream, float p_start_offset = 0, float p_end_offset = 0);
	void audio_track_set_key_stream(int p_track, int p_key, const Ref<Resource> &p_stream);
	void audio_track_set_key_start_offset(int p_track, int p_key, float p_offset);
	void audio_track_set_key_end_offset(int p_track, int p_key, float p_offset);
	Ref<Resource> audio_track_get_key_stream(int p_track, int p_key) const;
	float audio_track_get_key_start_offset(int p_track, int p_key) const;
	float audio_track_get_key_end_offset(int p_track, int p_key) const;
	int animation_track_insert_key(int p_track, float p_time, const StringName &p_animation);
	void animation_track_set_key_animation(int p_track, int p_key, const StringName &p_animation);
	StringName animation_track_get_key_animation(int p_track, int p_key) const;

	// What a track says at a time. ERR_UNAVAILABLE when it says nothing.
	Error transform_track_interpolate(int p_track, float p_time, Vector3 *r_location, Quat *r_rotation, Vector3 *r_scale) const;
	Variant value_track_interpolate(int p_track, float p_time) const;
	float bezier_track_interpolate(int p_track, float p_time) const;
	// Appends the keys that a step has passed. Steps that each begin where the one before ended pass each key once in each round; one that
	// is longer than a round passes each key once.
	void track_get_passed_keys(int p_track, float p_from, float p_to, float p_delta, List<int> *r_indices) const;
	// These append the keys in the last `p_delta` seconds before the time, ascending.
	void value_track_get_key_indices(int p_track, float p_time, float p_delta, List<int> *r_indices) const;
	void method_track_get_key_indices(int p_track, float p_time, float p_delta, List<int> *r_indices) const;

	void set_length(float p_length);
	float get_length() const { return length; }
	void set_loop(bool p_enabled);
	bool has_loop() const { return loop; }
	// What editors snap to.
	void set_step(float p_step);
	float get_step() const { return step; }
};
