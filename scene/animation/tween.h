// Moves properties of other objects, or calls their methods, along a curve over time.
//
//	tween->interpolate_property(sprite, "position", from, to, 0.5, Tween::TRANS_SINE, Tween::EASE_OUT);
//	tween->start();
//
// Objects are remembered by their ids: the records of freed ones end. While the tween walks over its records, which runs code of
// scripts, commands wait for its next step, and what takes records away waits for the end of the frame.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/list.h"
#include "core/containers/local_vector.h"
#include "scene/tree/node.h"

class Tween : public Node {
	OBJECT_CLASS(Tween, Node);

public:
	enum TweenProcessMode : int {
		TWEEN_PROCESS_PHYSICS,
		TWEEN_PROCESS_IDLE,
	};
	enum TransitionType : int {
		TRANS_LINEAR,
		TRANS_SINE,
		TRANS_QUINT,
		TRANS_QUART,
		TRANS_QUAD,
		TRANS_EXPO,
		TRANS_ELASTIC,
		TRANS_CUBIC,
		TRANS_CIRC,
		TRANS_BOUNCE,
		TRANS_BACK,
		TRANS_COUNT,
	};
	enum EaseType : int {
		EASE_IN,
		EASE_OUT,
		EASE_IN_OUT,
		EASE_OUT_IN,
		EASE_COUNT,
	};

private:
	enum InterpolationKind {
		INTERPOLATE_PROPERTY,
		INTERPOLATE_METHOD,
		// To what another object has or answers at each step.
		FOLLOW_PROPERTY,
		FOLLOW_METHOD,
		// From what another object has or answers at each step.
		TARGETING_PROPERTY,
		TARGETING_METHOD,
		INTERPOLATE_CALLBACK,
	};

	struct InterpolateData {
		bool active = true;
		InterpolationKind kind = INTERPOLATE_PROPERTY;
		// The delay is over, and "tween_started" was emitted.
		bool started = false;
		bool finished = false;
		// For callbacks: the message queue calls them.
		bool deferred = false;
		// In seconds. The delay counts.
		float elapsed = 0;
		ObjectID object_id = 0;
		// The names that lead to the property, or the method's name alone.
		Vector<StringName> key;
		StringName key_name;
		// The key as signals pass it.
		NodePath path;
		Variant initial_val;
		// From the initial to the final value, as a value of the same type.
		Variant delta_val;
		Variant final_val;
		ObjectID target_id = 0;
		Vector<StringName> target_key;
		float duration = 0;
		TransitionType trans_type = TRANS_LINEAR;
		EaseType ease_type = EASE_IN_OUT;
		float delay = 0;
		int arg_count = 0;
		Variant args[5];
		int uid = 0;

		bool is_method() const { return kind == INTERPOLATE_METHOD || kind == FOLLOW_METHOD || kind == TARGETING_METHOD; }
		bool is_following() const { return kind == FOLLOW_PROPERTY || kind == FOLLOW_METHOD; }
		bool is_targeting() const { return kind == TARGETING_PROPERTY || kind == TARGETING_METHOD; }
		void rewind();
	};

	struct PendingCommand {
		StringName method;
		LocalVector<Variant> args;
	};

	// Marks a walk over the records, during which none may be added or removed.
	class Busy;

	TweenProcessMode tween_process_mode = TWEEN_PROCESS_IDLE;
	bool repeat = false;
	float speed_scale = 1;
	int update_depth = 0;
	// Never begins anew: removals that wait for the end of the frame name records by it.
	int last_uid = 0;
	using Record = List<InterpolateData>::Element;
	List<InterpolateData> interpolations;
	// Those of each object, in the same order.
	HashMap<ObjectID, LocalVector<Record *>> records_by_object;
	List<PendingCommand> pending_commands;

	static void _make_real(Variant &r_value);
	static bool _calc_delta_val(const Variant &p_initial_val, const Variant &p_final_val, Variant &r_delta_val);
	static Variant _interpolate_value(InterpolateData &r_data);
	static Variant _get_initial_val(const InterpolateData &p_data);
	static Variant _get_delta_val(InterpolateData &r_data);
	static Variant _get_final_val(const InterpolateData &p_data);
	static bool _read_target(const InterpolateData &p_data, Variant &r_value);
	static bool _apply_tween_value(const InterpolateData &p_data, const Variant &p_value);

	void _process_tweens(float p_delta);
	// These return false when a handler has freed the tween.
	bool _advance(InterpolateData &r_data, float p_delta, bool &r_all_finished);
	bool _begin(InterpolateData &r_data);
	bool _move(InterpolateData &r_data);
	bool _call_back(const InterpolateData &p_data);
	bool _end(InterpolateData &r_data);
	bool _rewind(InterpolateData &r_data);
	template <typename F>
	void _for_each(const Object *p_object, const StringName &p_key, F p_function);

	void _insert(InterpolateData &r_data);
	void _erase(Record *p_record);
	bool _insert_moving(InterpolateData &r_data, float p_duration, TransitionType p_trans_type, EaseType p_ease_type, float p_delay);
	bool _queue_pending_command(const StringName &p_method, std::initializer_list<Variant> p_args);
	bool _build_interpolation(InterpolationKind p_kind, Object *p_object, const NodePath *p_property, const StringName *p_method,
			const Variant &p_initial_val, const Variant &p_final_val, float p_duration, TransitionType p_trans_type, EaseType p_ease_type,
			float p_delay);
	void _remove_by_uid(int p_uid);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	bool is_active() const { return is_processing_internal() || is_physics_processing_internal(); }
	void set_active(bool p_active);
	bool is_repeat() const { return repeat; }
	void set_repeat(bool p_repeat) { repeat = p_repeat; }
	void set_speed_scale(float p_speed) { speed_scale = p_speed; }
	float get_speed_scale() const { return speed_scale; }
	void set_tween_process_mode(TweenProcessMode p_mode) { tween_process_mode = p_mode; }
	TweenProcessMode get_tween_process_mode() const { return tween_process_mode; }

	// Each of these returns true, except `start` outside of the tree. With an empty key all records of the object are meant.
	bool start();
	bool reset(Object *p_object, StringName p_key);
	bool reset_all();
	bool stop(Object *p_object, StringName p_key);
	bool stop_all();
	bool resume(Object *p_object, StringName p_key);
	bool resume_all();
	bool remove(Object *p_object, StringName p_key);
	bool remove_all();
	bool seek(float p_time);
	float tell() const;
	float get_runtime() const;

	// False with a report when something can't be moved. An initial value of null is the property's own.
	bool interpolate_property(Object *p_object, NodePath p_property, Variant p_initial_val, Variant p_final_val, float p_duration,
			TransitionType p_trans_type = TRANS_LINEAR, EaseType p_ease_type = EASE_IN_OUT, float p_delay = 0);
	bool interpolate_method(Object *p_object, StringName p_method, Variant p_initial_val, Variant p_final_val, float p_duration,
			TransitionType p_trans_type = TRANS_LINEAR, EaseType p_ease_type = EASE_IN_OUT, float p_delay = 0);
	bool interpolate_callback(Object *p_object, float p_duration, String p_callback, const Variant &p_arg1 = Variant(),
			const Variant &p_arg2 = Variant(), const Variant &p_arg3 = Variant(), const Variant &p_arg4 = Variant(),
			const Variant &p_arg5 = Variant());
	bool interpolate_deferred_callback(Object *p_object, float p_duration, String p_callback, const Variant &p_arg1 = Variant(),
			const Variant &p_arg2 = Variant(), const Variant &p_arg3 = Variant(), const Variant &p_arg4 = Variant(),
			const Variant &p_arg5 = Variant());
	bool follow_property(Object *p_object, NodePath p_property, Variant p_initial_val, Object *p_target, NodePath p_target_property,
			float p_duration, TransitionType p_trans_type = TRANS_LINEAR, EaseType p_ease_type = EASE_IN_OUT, float p_delay = 0);
	bool follow_method(Object *p_object, StringName p_method, Variant p_initial_val, Object *p_target, StringName p_target_method,
			float p_duration, TransitionType p_trans_type = TRANS_LINEAR, EaseType p_ease_type = EASE_IN_OUT, float p_delay = 0);
	bool targeting_property(Object *p_object, NodePath p_property, Object *p_initial, NodePath p_initial_property, Variant p_final_val,
			float p_duration, TransitionType p_trans_type = TRANS_LINEAR, EaseType p_ease_type = EASE_IN_OUT, float p_delay = 0);
	bool targeting_method(Object *p_object, StringName p_method, Object *p_initial, StringName p_initial_method, Variant p_final_val,
			float p_duration, TransitionType p_trans_type = TRANS_LINEAR, EaseType p_ease_type = EASE_IN_OUT, float p_delay = 0);
};
