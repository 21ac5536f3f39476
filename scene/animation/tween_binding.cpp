/*
 * Gives scripts and the editor access to a tween by name. Its settings can be reached by two
 * routes: names under playback/ go through _set, _get and _get_property_list, while _bind_methods
 * registers repeat, playback_process_mode and playback_speed with a setter and a getter each. Both
 * routes end in the same setters and fields, so a change made through one is seen through the
 * other. A call by name takes its defaults from the bindings here, so these have to be kept in
 * step with the defaults in the class declaration.
 */
#include "core/object/class_db.h"
#include "scene/animation/tween.h"

bool Tween::_set(const StringName &p_name, const Variant &p_value) {
	// The short name is accepted for writing only: _get and the property list know just the long
	// one.
	if (p_name == "playback/speed" || p_name == "speed") {
		set_speed_scale(p_value);
	} else if (p_name == "playback/active") {
		set_active(p_value);
	} else if (p_name == "playback/repeat") {
		set_repeat(p_value);
	} else {
		// False says that the name is none of these, so that it isn't taken for a property that
		// was set.
		return false;
	}
	return true;
}

bool Tween::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "playback/speed") {
		r_value = speed_scale;
	} else if (p_name == "playback/active") {
		// There is no field for this: the answer comes from whether the node is being processed,
		// in idle or physics frames.
		r_value = is_active();
	} else if (p_name == "playback/repeat") {
		r_value = repeat;
	} else {
		return false;
	}
	return true;
}

void Tween::_get_property_list(List<PropertyInfo> *p_list) const {
	// Each name listed here has a branch in both _set and _get. A new one needs all three places.
	p_list->push_back(PropertyInfo(Variant::BOOL, "playback/active"));
	p_list->push_back(PropertyInfo(Variant::BOOL, "playback/repeat"));
	// The range is a hint for the editor. The setter stores what it gets, so a script that sets
	// 100 reads back 100.
	p_list->push_back(PropertyInfo(Variant::REAL, "playback/speed", PROPERTY_HINT_RANGE, "-64,64,0.01"));
}

// Commands and removals that have to wait are called by these names, with these defaults.
void Tween::_bind_methods() {
	ClassDB::bind_method({ "is_active" }, &Tween::is_active);
	ClassDB::bind_method({ "set_active", "active" }, &Tween::set_active);
	ClassDB::bind_method({ "is_repeat" }, &Tween::is_repeat);
	ClassDB::bind_method({ "set_repeat", "repeat" }, &Tween::set_repeat);
	ClassDB::bind_method({ "set_speed_scale", "speed" }, &Tween::set_speed_scale);
	ClassDB::bind_method({ "get_speed_scale" }, &Tween::get_speed_scale);
	ClassDB::bind_method({ "set_tween_process_mode", "mode" }, &Tween::set_tween_process_mode);
	ClassDB::bind_method({ "get_tween_process_mode" }, &Tween::get_tween_process_mode);
	ClassDB::bind_method({ "start" }, &Tween::start);
	// The default key is empty, which means all records of the object.
	ClassDB::bind_method({ "reset", "object", "key" }, &Tween::reset, "");
	ClassDB::bind_method({ "reset_all" }, &Tween::reset_all);
	ClassDB::bind_method({ "stop", "object", "key" }, &Tween::stop, "");
	ClassDB::bind_method({ "stop_all" }, &Tween::stop_all);
	ClassDB::bind_method({ "resume", "object", "key" }, &Tween::resume, "");
	ClassDB::bind_method({ "resume_all" }, &Tween::resume_all);
	ClassDB::bind_method({ "remove", "object", "key" }, &Tween::remove, "");
	// Bound although it is private, because a removal that waits is called by name. A uid fits one
	// record, whereas an object and key may fit several, since _insert accepts duplicates.
	ClassDB::bind_method({ "_remove_by_uid", "uid" }, &Tween::_remove_by_uid);
	ClassDB::bind_method({ "remove_all" }, &Tween::remove_all);
	ClassDB::bind_method({ "seek", "time" }, &Tween::seek);
	ClassDB::bind_method({ "tell" }, &Tween::tell);
	ClassDB::bind_method({ "get_runtime" }, &Tween::get_runtime);
	// The enum defaults are given as plain ints, the same form in which waiting commands keep
	// them.
	ClassDB::bind_method(
			{ "interpolate_property", "object", "property", "initial_val", "final_val", "duration", "trans_type", "ease_type", "delay" },
			&Tween::interpolate_property, int(TRANS_LINEAR), int(EASE_IN_OUT), 0);
	ClassDB::bind_method(
			{ "interpolate_method", "object", "method", "initial_val", "final_val", "duration", "trans_type", "ease_type", "delay" },
			&Tween::interpolate_method, int(TRANS_LINEAR), int(EASE_IN_OUT), 0);
	// These null defaults also stand in for the null arguments that _queue_pending_command cuts
	// from the end of a waiting callback.
	ClassDB::bind_method({ "interpolate_callback", "object", "duration", "callback", "arg1", "arg2", "arg3", "arg4", "arg5" },
			&Tween::interpolate_callback, Variant(), Variant(), Variant(), Variant(), Variant());
	ClassDB::bind_method({ "interpolate_deferred_callback", "object", "duration", "callback", "arg1", "arg2", "arg3", "arg4", "arg5" },
			&Tween::interpolate_deferred_callback, Variant(), Variant(), Variant(), Variant(), Variant());
	ClassDB::bind_method({ "follow_property", "object", "property", "initial_val", "target", "target_property", "duration", "trans_type",
								 "ease_type", "delay" },
			&Tween::follow_property, int(TRANS_LINEAR), int(EASE_IN_OUT), 0);
	ClassDB::bind_method({ "follow_method", "object", "method", "initial_val", "target", "target_method", "duration", "trans_type",
								 "ease_type", "delay" },
			&Tween::follow_method, int(TRANS_LINEAR), int(EASE_IN_OUT), 0);
	ClassDB::bind_method({ "targeting_property", "object", "property", "initial", "initial_val", "final_val", "duration", "trans_type",
								 "ease_type", "delay" },
			&Tween::targeting_property, int(TRANS_LINEAR), int(EASE_IN_OUT), 0);
	ClassDB::bind_method({ "targeting_method", "object", "method", "initial", "initial_method", "final_val", "duration", "trans_type",
								 "ease_type", "delay" },
			&Tween::targeting_method, int(TRANS_LINEAR), int(EASE_IN_OUT), 0);

	const PropertyInfo object(Variant::OBJECT, "object");
	// A path and not a plain name, since signals pass the path that _insert builds from the
	// record's key.
	const PropertyInfo key(Variant::NODE_PATH, "key");
	BIND_SIGNAL(MethodInfo("tween_started", object, key));
	BIND_SIGNAL(MethodInfo("tween_step", object, key, PropertyInfo(Variant::REAL, "elapsed"), PropertyInfo(Variant::OBJECT, "value")));
	BIND_SIGNAL(MethodInfo("tween_completed", object, key));
	BIND_SIGNAL(MethodInfo("tween_all_completed"));

	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "repeat"), "set_repeat", "is_repeat");
	// The names in the hint stand for 0, 1 and so on, so their order has to be that of
	// TweenProcessMode.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "playback_process_mode", PROPERTY_HINT_ENUM, "Physics,Idle"), "set_tween_process_mode",
			"get_tween_process_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "playback_speed", PROPERTY_HINT_RANGE, "-64,64,0.01"), "set_speed_scale", "get_speed_scale");

	BIND_ENUM_CONSTANT(TWEEN_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(TWEEN_PROCESS_IDLE);
	// TRANS_COUNT and EASE_COUNT are left out on purpose of the lists below: they are limits for
	// the range checks, not values to choose.
	BIND_ENUM_CONSTANT(TRANS_LINEAR);
	BIND_ENUM_CONSTANT(TRANS_SINE);
	BIND_ENUM_CONSTANT(TRANS_QUINT);
	BIND_ENUM_CONSTANT(TRANS_QUART);
	BIND_ENUM_CONSTANT(TRANS_QUAD);
	BIND_ENUM_CONSTANT(TRANS_EXPO);
	BIND_ENUM_CONSTANT(TRANS_ELASTIC);
	BIND_ENUM_CONSTANT(TRANS_CUBIC);
	BIND_ENUM_CONSTANT(TRANS_CIRC);
	BIND_ENUM_CONSTANT(TRANS_BOUNCE);
	BIND_ENUM_CONSTANT(TRANS_BACK);
	BIND_ENUM_CONSTANT(EASE_IN);
	BIND_ENUM_CONSTANT(EASE_OUT);
	BIND_ENUM_CONSTANT(EASE_IN_OUT);
	BIND_ENUM_CONSTANT(EASE_OUT_IN);
}
