// What adds records to a tween. Each command checks all it is given, in an order that reports depend on.
#include "core/object/class_db.h"
#include "scene/animation/tween.h"

// A macro because FAIL_IF_V has to return from the command itself. It reads the parameters by
// name, so a command that uses it must call them p_duration, p_trans_type, p_ease_type and
// p_delay. The counts are the first values not allowed: with four ease types, 0 to 3 pass and 4
// fails. A duration or delay of zero passes.
#define CHECK_TIMING                                                                                                                       \
	FAIL_IF_V(p_duration < 0, false);                                                                                                      \
	FAIL_IF_V(p_trans_type < 0 || p_trans_type >= TRANS_COUNT, false);                                                                     \
	FAIL_IF_V(p_ease_type < 0 || p_ease_type >= EASE_COUNT, false);                                                                        \
	FAIL_IF_V(p_delay < 0, false)

// The last step of every command that adds a record. It must not run during a walk over the
// records, which is why the public commands test update_depth before anything else.
void Tween::_insert(InterpolateData &r_data) {
	// Incremented before use, so the first record gets 1. The uid and the path have to be set
	// before the record goes into the list, because the list keeps a copy and later changes to
	// r_data wouldn't reach it.
	r_data.uid = ++last_uid;
	// The path has no node names, only the key as subnames, and is not absolute: the keys position
	// and x give ":position:x".
	r_data.path = NodePath(Vector<StringName>(), r_data.key, false);
	// The list owns the record, and the object's entry only points to its element. Both get it at
	// the end, which keeps the two orders alike. Whatever takes a record from the list must take
	// it from here too, or a dangling pointer stays behind.
	records_by_object[r_data.object_id].push_back(interpolations.push_back(r_data));
}

// A record that goes from its initial to its final value; false when that type of value can't.
bool Tween::_insert_moving(InterpolateData &r_data, float p_duration, TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	r_data.duration = p_duration;
	r_data.trans_type = p_trans_type;
	r_data.ease_type = p_ease_type;
	r_data.delay = p_delay;
	// Worked out before the record is inserted, so a failure leaves the tween as it was, with no
	// record added and no uid used up. The caller must have set both values by now.
	if (!_calc_delta_val(r_data.initial_val, r_data.final_val, r_data.delta_val)) {
		return false;
	}
	_insert(r_data);
	return true;
}

// Keeps the command for the beginning of the next step.
bool Tween::_queue_pending_command(const StringName &p_method, std::initializer_list<Variant> p_args) {
	// The name must be one that _bind_methods registers, and the arguments must stand in the order
	// of that method's parameters, because the command is called again by name.
	PendingCommand command;
	command.method = p_method;
	for (const Variant &argument : p_args) {
		command.args.push_back(argument);
	}
	// Nulls at the end are dropped, since the bound defaults supply them again. A callback with
	// the single argument 7 arrives here as eight values and keeps four: object, duration, name
	// and 7. With the arguments null and 3 it keeps five, as a null before a value holds its
	// place. The other commands in this file end with the delay, a number, and lose nothing. The
	// size is tested first so that a list of nothing but nulls ends empty instead of being read at
	// index -1.
	while (command.args.size() && command.args[command.args.size() - 1].get_type() == Variant::NIL) {
		command.args.resize(command.args.size() - 1);
	}
	pending_commands.push_back(command);
	// True means only that the command was kept. Its checks run when it is called again, so a bad
	// argument is reported then, after the caller has been told true.
	return true;
}

// The common part of interpolate_property and interpolate_method, which pass either p_property or
// p_method and null for the other. The property has to be in the form that get_as_property_path
// gives, and both values must have gone through _make_real.
bool Tween::_build_interpolation(InterpolationKind p_kind, Object *p_object, const NodePath *p_property, const StringName *p_method,
		const Variant &p_initial_val, const Variant &p_final_val, float p_duration, TransitionType p_trans_type, EaseType p_ease_type,
		float p_delay) {
	// Both tests of the object come before the first use of the pointer, and before the types are
	// compared. A freed object is therefore reported as such even if the initial value couldn't be
	// read from it and is still null.
	FAIL_IF_V(p_object == 0, false, "Invalid object provided to Tween.");
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_object), false, "Invalid object provided to Tween.");
	FAIL_IF_V(p_initial_val.get_type() != p_final_val.get_type(), false,
			"Initial value type '" + Variant::get_type_name(p_initial_val.get_type()) + "' does not match final value type '" +
					Variant::get_type_name(p_final_val.get_type()) + "'.");
	FAIL_IF_V(p_duration < 0, false, "Only non-negative duration values allowed in Tweens.");
	FAIL_IF_V(p_delay < 0, false, "Only non-negative delay values allowed in Tweens.");
	FAIL_IF_V(p_trans_type < 0 || p_trans_type >= TRANS_COUNT, false, "Invalid transition type provided to Tween.");
	FAIL_IF_V(p_ease_type < 0 || p_ease_type >= EASE_COUNT, false, "Invalid easing type provided to Tween.");

	InterpolateData data;
	data.kind = p_kind;
	data.object_id = p_object->get_instance_id();
	data.initial_val = p_initial_val;
	data.final_val = p_final_val;
	if (p_property) {
		// The key keeps the names apart, as get_indexed needs them, while key_name is the same key
		// as a single name.
		data.key = p_property->get_subnames();
		data.key_name = p_property->get_concatenated_subnames();
		bool prop_valid = false;
		// Called for the flag alone; the value it returns is not used.
		p_object->get_indexed(data.key, &prop_valid);
		FAIL_IF_V(!prop_valid, false, "Tween target object has no property named: " + data.key_name + ".");
	}
	if (p_method) {
		// A method's key is a single name, so that properties and methods can be stored and turned
		// into a path alike.
		data.key.push_back(*p_method);
		data.key_name = *p_method;
		FAIL_IF_V(!p_object->has_method(*p_method), false, "Tween target object has no method named: " + *p_method + ".");
	}
	return _insert_moving(data, p_duration, p_trans_type, p_ease_type, p_delay);
}

bool Tween::interpolate_property(Object *p_object, NodePath p_property, Variant p_initial_val, Variant p_final_val, float p_duration,
		TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	// Comes before the initial value is read. If null was passed, the property's value is
	// therefore the one it has when the waiting command runs, not the one it had when the script
	// called.
	if (update_depth != 0) {
		return _queue_pending_command("interpolate_property",
				{ p_object, p_property, p_initial_val, p_final_val, p_duration, int(p_trans_type), int(p_ease_type), p_delay });
	}
	FAIL_IF_V(p_object == nullptr, false, vformat("The Tween \"%s\"'s target node is `null`. Is the node reference correct?", get_name()));
	// Turns the leading node name into a subname. For "position:x" the subnames alone would be
	// just x; after this they are position and x.
	p_property = p_property.get_as_property_path();
	// The object is tested here only to avoid reading from a freed one. Nothing is reported at
	// this point, as _build_interpolation does that.
	if (p_initial_val.get_type() == Variant::NIL && ObjectDB::is_valid_instance(p_object)) {
		p_initial_val = p_object->get_indexed(p_property.get_subnames());
	}
	_make_real(p_initial_val);
	_make_real(p_final_val);
	return _build_interpolation(INTERPOLATE_PROPERTY, p_object, &p_property, nullptr, p_initial_val, p_final_val, p_duration, p_trans_type,
			p_ease_type, p_delay);
}

bool Tween::interpolate_method(Object *p_object, StringName p_method, Variant p_initial_val, Variant p_final_val, float p_duration,
		TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	if (update_depth != 0) {
		return _queue_pending_command("interpolate_method",
				{ p_object, p_method, p_initial_val, p_final_val, p_duration, int(p_trans_type), int(p_ease_type), p_delay });
	}
	FAIL_IF_V(p_object == nullptr, false, vformat("The Tween \"%s\"'s target node is `null`. Is the node reference correct?", get_name()));
	// A method has no current value to read, so a null initial value is not replaced here and has
	// to match the type of the final value like any other.
	_make_real(p_initial_val);
	_make_real(p_final_val);
	return _build_interpolation(
			INTERPOLATE_METHOD, p_object, nullptr, &p_method, p_initial_val, p_final_val, p_duration, p_trans_type, p_ease_type, p_delay);
}

bool Tween::follow_property(Object *p_object, NodePath p_property, Variant p_initial_val, Object *p_target, NodePath p_target_property,
		float p_duration, TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	if (update_depth != 0) {
		return _queue_pending_command("follow_property",
				{ p_object, p_property, p_initial_val, p_target, p_target_property, p_duration, int(p_trans_type), int(p_ease_type),
						p_delay });
	}
	// These tests stand above the others because the object is read a few lines below, when the
	// initial value is null.
	FAIL_IF_V(p_object == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_object), false);
	InterpolateData data;
	data.kind = FOLLOW_PROPERTY;
	p_property = p_property.get_as_property_path();
	data.key = p_property.get_subnames();
	data.key_name = p_property.get_concatenated_subnames();
	// The target's path needs the same conversion as the object's own, or a plain property name
	// would give an empty key.
	data.target_key = p_target_property.get_as_property_path().get_subnames();
	if (p_initial_val.get_type() == Variant::NIL) {
		p_initial_val = p_object->get_indexed(data.key);
	}
	_make_real(p_initial_val);
	FAIL_IF_V(p_target == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_target), false);
	CHECK_TIMING;
	bool prop_valid = false;
	p_object->get_indexed(data.key, &prop_valid);
	FAIL_IF_V(!prop_valid, false);
	bool target_prop_valid = false;
	// Read now to learn that the property exists and what type it has. The value also serves as
	// the record's first final value, from which _insert_moving works out the difference.
	Variant target_val = p_target->get_indexed(data.target_key, &target_prop_valid);
	FAIL_IF_V(!target_prop_valid, false);
	_make_real(target_val);
	// Compared after both values went through _make_real, so that the types are those the record
	// will really hold.
	FAIL_IF_V(target_val.get_type() != p_initial_val.get_type(), false);

	data.object_id = p_object->get_instance_id();
	// Only the id is kept, not the pointer, so the target may be freed while the record lives.
	data.target_id = p_target->get_instance_id();
	data.initial_val = p_initial_val;
	data.final_val = target_val;
	return _insert_moving(data, p_duration, p_trans_type, p_ease_type, p_delay);
}

bool Tween::follow_method(Object *p_object, StringName p_method, Variant p_initial_val, Object *p_target, StringName p_target_method,
		float p_duration, TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	if (update_depth != 0) {
		return _queue_pending_command("follow_method",
				{ p_object, p_method, p_initial_val, p_target, p_target_method, p_duration, int(p_trans_type), int(p_ease_type), p_delay });
	}
	_make_real(p_initial_val);
	FAIL_IF_V(p_object == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_object), false);
	FAIL_IF_V(p_target == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_target), false);
	CHECK_TIMING;
	// Both methods are looked up before the target's is called, so a wrong name on either side
	// fails without running any code of the target.
	FAIL_IF_V(!p_object->has_method(p_method), false, "Object has no method named: " + p_method + ".");
	FAIL_IF_V(!p_target->has_method(p_target_method), false, "Target has no method named: " + p_target_method + ".");
	Variant::CallError error;
	// The target's method runs once right here, without arguments, before the tween makes any
	// step. Whatever else it does happens at this point too. A method that can't be called that
	// way sets the error, and the command fails.
	Variant target_val = p_target->call(p_target_method, nullptr, 0, error);
	FAIL_IF_V(error.error != Variant::CallError::CALL_OK, false);
	_make_real(target_val);
	FAIL_IF_V(target_val.get_type() != p_initial_val.get_type(), false);

	InterpolateData data;
	data.kind = FOLLOW_METHOD;
	data.object_id = p_object->get_instance_id();
	data.key.push_back(p_method);
	data.key_name = p_method;
	data.target_id = p_target->get_instance_id();
	data.target_key.push_back(p_target_method);
	data.initial_val = p_initial_val;
	data.final_val = target_val;
	return _insert_moving(data, p_duration, p_trans_type, p_ease_type, p_delay);
}

bool Tween::targeting_property(Object *p_object, NodePath p_property, Object *p_initial, NodePath p_initial_property, Variant p_final_val,
		float p_duration, TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	if (update_depth != 0) {
		return _queue_pending_command("targeting_property",
				{ p_object, p_property, p_initial, p_initial_property, p_final_val, p_duration, int(p_trans_type), int(p_ease_type),
						p_delay });
	}
	// Only the final value is given by the caller. The initial one is converted further down, once
	// it has been read from p_initial.
	_make_real(p_final_val);
	FAIL_IF_V(p_object == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_object), false);
	FAIL_IF_V(p_initial == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_initial), false);
	CHECK_TIMING;
	InterpolateData data;
	data.kind = TARGETING_PROPERTY;
	p_property = p_property.get_as_property_path();
	data.key = p_property.get_subnames();
	data.key_name = p_property.get_concatenated_subnames();
	data.target_key = p_initial_property.get_as_property_path().get_subnames();
	bool prop_valid = false;
	p_object->get_indexed(data.key, &prop_valid);
	FAIL_IF_V(!prop_valid, false);
	bool initial_prop_valid = false;
	// The mirror of follow_property: here the other object supplies the start of the movement, so
	// what is read becomes initial_val.
	Variant initial_val = p_initial->get_indexed(data.target_key, &initial_prop_valid);
	FAIL_IF_V(!initial_prop_valid, false);
	_make_real(initial_val);
	FAIL_IF_V(initial_val.get_type() != p_final_val.get_type(), false);

	data.object_id = p_object->get_instance_id();
	// The target fields name the other object of the record whichever end it supplies. Here that
	// is the start, and the kind tells the two cases apart.
	data.target_id = p_initial->get_instance_id();
	data.initial_val = initial_val;
	data.final_val = p_final_val;
	return _insert_moving(data, p_duration, p_trans_type, p_ease_type, p_delay);
}

bool Tween::targeting_method(Object *p_object, StringName p_method, Object *p_initial, StringName p_initial_method, Variant p_final_val,
		float p_duration, TransitionType p_trans_type, EaseType p_ease_type, float p_delay) {
	if (update_depth != 0) {
		return _queue_pending_command("targeting_method",
				{ p_object, p_method, p_initial, p_initial_method, p_final_val, p_duration, int(p_trans_type), int(p_ease_type), p_delay });
	}
	_make_real(p_final_val);
	FAIL_IF_V(p_object == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_object), false);
	FAIL_IF_V(p_initial == 0, false);
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_initial), false);
	CHECK_TIMING;
	FAIL_IF_V(!p_object->has_method(p_method), false, "Object has no method named: " + p_method + ".");
	FAIL_IF_V(!p_initial->has_method(p_initial_method), false, "Initial Object has no method named: " + p_initial_method + ".");
	Variant::CallError error;
	// As in follow_method, the method is called once without arguments while the command is being
	// checked, here to get the initial value and its type.
	Variant initial_val = p_initial->call(p_initial_method, nullptr, 0, error);
	FAIL_IF_V(error.error != Variant::CallError::CALL_OK, false);
	_make_real(initial_val);
	FAIL_IF_V(initial_val.get_type() != p_final_val.get_type(), false);

	InterpolateData data;
	data.kind = TARGETING_METHOD;
	data.object_id = p_object->get_instance_id();
	data.key.push_back(p_method);
	data.key_name = p_method;
	data.target_id = p_initial->get_instance_id();
	data.target_key.push_back(p_initial_method);
	data.initial_val = initial_val;
	data.final_val = p_final_val;
	return _insert_moving(data, p_duration, p_trans_type, p_ease_type, p_delay);
}

// The number of arguments up to the last that isn't null.
static int copy_arguments(const Variant *const *p_from, Variant *r_to) {
	// All five are copied, and the count ends after the last one that isn't null. The arguments
	// null, 3, null, null, null give 2, so the leading null is still passed. Five nulls give 0.
	// The destination must have room for five, as InterpolateData::args has.
	int count = 0;
	for (int i = 0; i < 5; ++i) {
		r_to[i] = *p_from[i];
		if (r_to[i].get_type() != Variant::NIL) {
			count = i + 1;
		}
	}
	return count;
}

// The whole rest of a callback command, including its return, so nothing can follow it. The two
// commands differ only in the flag. The record goes straight to _insert and not through
// _insert_moving, as it has no values to move between: its transition, ease and delay keep their
// defaults, and only the duration is checked.
#define ADD_CALLBACK(m_is_deferred)                                                                                                        \
	FAIL_IF_V(p_object == 0, false);                                                                                                       \
	FAIL_IF_V(!ObjectDB::is_valid_instance(p_object), false);                                                                              \
	FAIL_IF_V(p_duration < 0, false);                                                                                                      \
	FAIL_IF_V(!p_object->has_method(p_callback), false, "Object has no callback named: " + p_callback + ".");                              \
	InterpolateData data;                                                                                                                  \
	data.kind = INTERPOLATE_CALLBACK;                                                                                                      \
	data.deferred = m_is_deferred;                                                                                                         \
	data.object_id = p_object->get_instance_id();                                                                                          \
	data.key.push_back(p_callback);                                                                                                        \
	data.key_name = p_callback;                                                                                                            \
	data.duration = p_duration;                                                                                                            \
	const Variant *arguments[] = { &p_arg1, &p_arg2, &p_arg3, &p_arg4, &p_arg5 };                                                          \
	data.arg_count = copy_arguments(arguments, data.args);                                                                                 \
	_insert(data);                                                                                                                         \
	return true

bool Tween::interpolate_callback(Object *p_object, float p_duration, String p_callback, const Variant &p_arg1, const Variant &p_arg2,
		const Variant &p_arg3, const Variant &p_arg4, const Variant &p_arg5) {
	if (update_depth != 0) {
		// All five arguments are handed over, null or not, and the queue cuts the nulls at the
		// end.
		return _queue_pending_command("interpolate_callback", { p_object, p_duration, p_callback, p_arg1, p_arg2, p_arg3, p_arg4, p_arg5 });
	}
	ADD_CALLBACK(false);
}

bool Tween::interpolate_deferred_callback(Object *p_object, float p_duration, String p_callback, const Variant &p_arg1,
		const Variant &p_arg2, const Variant &p_arg3, const Variant &p_arg4, const Variant &p_arg5) {
	// Queued under its own name and not that of interpolate_callback, or the record would lose its
	// deferred flag when the command is called again.
	if (update_depth != 0) {
		return _queue_pending_command(
				"interpolate_deferred_callback", { p_object, p_duration, p_callback, p_arg1, p_arg2, p_arg3, p_arg4, p_arg5 });
	}
	ADD_CALLBACK(true);
}
