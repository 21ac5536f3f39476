#include "scene/animation/tree/animation_node_one_shot.h"

#include "core/object/class_db.h"

AnimationNodeOneShot::AnimationNodeOneShot() {
	add_input("in");
	add_input("shot");
}

void AnimationNodeOneShot::get_parameter_list(List<PropertyInfo> *r_list) const {
	r_list->push_back(PropertyInfo(Variant::BOOL, active));
	r_list->push_back(PropertyInfo(Variant::BOOL, prev_active, PROPERTY_HINT_NONE, "", 0));
	for (const StringName &name : { time, remaining, time_to_restart }) {
		r_list->push_back(PropertyInfo(Variant::REAL, name, PROPERTY_HINT_NONE, "", 0));
	}
}

Variant AnimationNodeOneShot::get_parameter_default_value(const StringName &p_name) const {
	if (p_name == active || p_name == prev_active) {
		return false;
	}
	return p_name == time_to_restart ? Variant(-1) : Variant(0.0);
}

float AnimationNodeOneShot::process(float p_time, bool p_seek) {
	bool is_active = get_parameter(active);
	const bool starting = !bool(get_parameter(prev_active));
	float position = get_parameter(time);
	float left = get_parameter(remaining);
	float countdown = get_parameter(time_to_restart);
	if (!is_active) {
		if (!starting) {
			set_parameter(prev_active, false);
		}
		if (countdown >= 0 && !p_seek) {
			countdown -= p_time;
			is_active = countdown < 0;
			if (is_active) {
				set_parameter(active, true);
			}
			set_parameter(time_to_restart, countdown);
		}
		if (!is_active) {
			return blend_input(0, p_time, p_seek, 1, FILTER_IGNORE, !sync);
		}
	}

	bool seeks_shot = p_seek;
	if (p_seek) {
		position = p_time;
	}
	if (starting) {
		position = 0;
		seeks_shot = true;
		set_parameter(prev_active, true);
	}
	float blend = 1;
	if (position < fadein_time) {
		blend = fadein_time > 0 ? position / fadein_time : 0;
	} else if (!starting && left < fadeout_time) {
		blend = fadeout_time != 0 ? left / fadeout_time : 1;
	}

	const float in_left = mix_mode == MIX_MODE_ADD ? blend_input(0, p_time, p_seek, 1, FILTER_IGNORE, !sync)
												   : blend_input(0, p_time, p_seek, 1 - blend, FILTER_BLEND, !sync);
	const float shot_left = blend_input(1, seeks_shot ? position : p_time, seeks_shot, blend, FILTER_PASS, false);
	if (starting) {
		left = shot_left;
	}
	if (!p_seek) {
		position += p_time;
		left = shot_left;
		if (left <= 0) {
			set_parameter(active, false);
			set_parameter(prev_active, false);
			if (autorestart) {
				const float random = float(uint32_t(Math::rand())) * 2.3283064e-10f;
				set_parameter(time_to_restart, autorestart_delay + random * autorestart_random_delay);
			}
		}
	}
	set_parameter(time, position);
	set_parameter(remaining, left);
	return MAX(in_left, left);
}

void AnimationNodeOneShot::_bind_methods() {
	ClassDB::bind_method({ "set_fadein_time", "time" }, &AnimationNodeOneShot::set_fadein_time);
	ClassDB::bind_method({ "get_fadein_time" }, &AnimationNodeOneShot::get_fadein_time);
	ClassDB::bind_method({ "set_fadeout_time", "time" }, &AnimationNodeOneShot::set_fadeout_time);
	ClassDB::bind_method({ "get_fadeout_time" }, &AnimationNodeOneShot::get_fadeout_time);
	ClassDB::bind_method({ "set_autorestart", "enable" }, &AnimationNodeOneShot::set_autorestart);
	ClassDB::bind_method({ "has_autorestart" }, &AnimationNodeOneShot::has_autorestart);
	ClassDB::bind_method({ "set_autorestart_delay", "delay" }, &AnimationNodeOneShot::set_autorestart_delay);
	ClassDB::bind_method({ "get_autorestart_delay" }, &AnimationNodeOneShot::get_autorestart_delay);
	ClassDB::bind_method({ "set_autorestart_random_delay", "delay" }, &AnimationNodeOneShot::set_autorestart_random_delay);
	ClassDB::bind_method({ "get_autorestart_random_delay" }, &AnimationNodeOneShot::get_autorestart_random_delay);
	ClassDB::bind_method({ "set_mix_mode", "mode" }, &AnimationNodeOneShot::set_mix_mode);
	ClassDB::bind_method({ "get_mix_mode" }, &AnimationNodeOneShot::get_mix_mode);
	ClassDB::bind_method({ "set_use_sync", "enable" }, &AnimationNodeOneShot::set_use_sync);
	ClassDB::bind_method({ "is_using_sync" }, &AnimationNodeOneShot::is_using_sync);

	const char *range = "0,60,0.01,or_greater";
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "fadein_time", PROPERTY_HINT_RANGE, range), "set_fadein_time", "get_fadein_time");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "fadeout_time", PROPERTY_HINT_RANGE, range), "set_fadeout_time", "get_fadeout_time");
	BIND_GROUP("Auto Restart", "autorestart_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autorestart"), "set_autorestart", "has_autorestart");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "autorestart_delay", PROPERTY_HINT_RANGE, range), "set_autorestart_delay", "get_autorestart_delay");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "autorestart_random_delay", PROPERTY_HINT_RANGE, range), "set_autorestart_random_delay",
			"get_autorestart_random_delay");
	BIND_GROUP("", "");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "sync"), "set_use_sync", "is_using_sync");

	BIND_ENUM_CONSTANT(MIX_MODE_BLEND);
	BIND_ENUM_CONSTANT(MIX_MODE_ADD);
}
