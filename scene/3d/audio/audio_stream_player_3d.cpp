#include "scene/3d/audio/audio_stream_player_3d.h"

#include "core/object/object_guard.h"

AudioStreamPlayer3D::AudioStreamPlayer3D() {
	if (AudioServer *server = AudioServer::get_singleton()) {
		server->connect("bus_layout_changed", this, "_bus_layout_changed");
	}
	set_disable_scale(true);
}

void AudioStreamPlayer3D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			position_tracker->reset(get_global_transform().origin);
			AudioServer::get_singleton()->add_callback(_mix_callback, this);
			if (autoplay) {
				play();
			}
			break;
		case NOTIFICATION_EXIT_TREE: AudioServer::get_singleton()->remove_callback(_mix_callback, this); break;
		case NOTIFICATION_PAUSED:
			if (!can_process()) {
				set_stream_paused(true);
			}
			break;
		case NOTIFICATION_UNPAUSED: set_stream_paused(false); break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			if (doppler_tracking != DOPPLER_TRACKING_DISABLED) {
				position_tracker->update_position(get_global_transform().origin);
			}
			break;
		case NOTIFICATION_INTERNAL_PHYSICS_PROCESS: _physics_step(); break;
	}
}

void AudioStreamPlayer3D::_physics_step() {
	if (playback.wants_outputs() && !_update_listener_outputs()) {
		return;
	}
	if (!playback.advance()) {
		set_physics_process_internal(false);
		const ObjectGuard guard(this);
		emit_signal(SceneStringNames::get_singleton()->finished);
		if (guard && loop) {
			play();
		}
	}
}

void AudioStreamPlayer3D::play(float p_from_position) {
	if (hvk_get_function_property_enable() && playback.play(p_from_position)) {
		set_physics_process_internal(true);
	}
}

void AudioStreamPlayer3D::stop() {
	if (playback.stop()) {
		set_physics_process_internal(false);
	}
}

void AudioStreamPlayer3D::_set_playing(bool p_enable) {
	if (!hvk_get_function_property_enable()) {
		return;
	}
	if (p_enable) {
		play();
	} else {
		stop();
	}
}

void AudioStreamPlayer3D::set_pitch_scale(float p_pitch_scale) {
	FAIL_IF(p_pitch_scale <= 0.0);
	playback.set_pitch_scale(p_pitch_scale);
}

void AudioStreamPlayer3D::set_max_distance(float p_metres) {
	FAIL_IF(p_metres < 0.0);
	max_distance = p_metres;
}

void AudioStreamPlayer3D::set_emission_angle(float p_angle) {
	FAIL_IF(p_angle < 0 || p_angle > 90);
	emission_angle_degrees = p_angle;
}

void AudioStreamPlayer3D::set_attenuation_model(AttenuationModel p_model) {
	FAIL_INDEX((int)p_model, 4);
	attenuation_model = p_model;
}

void AudioStreamPlayer3D::set_doppler_tracking(DopplerTracking p_mode) {
	if (p_mode == doppler_tracking) {
		return;
	}
	doppler_tracking = p_mode;
	set_notify_transform(p_mode != DOPPLER_TRACKING_DISABLED);
	if (p_mode != DOPPLER_TRACKING_DISABLED) {
		position_tracker->set_track_physics_step(p_mode == DOPPLER_TRACKING_PHYSICS_STEP);
		if (is_inside_tree()) {
			position_tracker->reset(get_global_transform().origin);
		}
	}
}

void AudioStreamPlayer3D::_bind_methods() {
	ClassDB::bind_method({ "set_stream", "stream" }, &AudioStreamPlayer3D::set_stream);
	ClassDB::bind_method({ "get_stream" }, &AudioStreamPlayer3D::get_stream);
	ClassDB::bind_method({ "set_unit_db", "unit_db" }, &AudioStreamPlayer3D::set_unit_db);
	ClassDB::bind_method({ "get_unit_db" }, &AudioStreamPlayer3D::get_unit_db);
	ClassDB::bind_method({ "set_unit_size", "unit_size" }, &AudioStreamPlayer3D::set_unit_size);
	ClassDB::bind_method({ "get_unit_size" }, &AudioStreamPlayer3D::get_unit_size);
	ClassDB::bind_method({ "set_max_db", "max_db" }, &AudioStreamPlayer3D::set_max_db);
	ClassDB::bind_method({ "get_max_db" }, &AudioStreamPlayer3D::get_max_db);
	ClassDB::bind_method({ "set_pitch_scale", "pitch_scale" }, &AudioStreamPlayer3D::set_pitch_scale);
	ClassDB::bind_method({ "get_pitch_scale" }, &AudioStreamPlayer3D::get_pitch_scale);
	ClassDB::bind_method({ "play", "from_position" }, &AudioStreamPlayer3D::play, 0.0);
	ClassDB::bind_method({ "seek", "to_position" }, &AudioStreamPlayer3D::seek);
	ClassDB::bind_method({ "stop" }, &AudioStreamPlayer3D::stop);
	ClassDB::bind_method({ "is_playing" }, &AudioStreamPlayer3D::is_playing);
	ClassDB::bind_method({ "get_playback_position" }, &AudioStreamPlayer3D::get_playback_position);
	ClassDB::bind_method({ "set_bus", "bus" }, &AudioStreamPlayer3D::set_bus);
	ClassDB::bind_method({ "get_bus" }, &AudioStreamPlayer3D::get_bus);
	ClassDB::bind_method({ "set_autoplay", "enable" }, &AudioStreamPlayer3D::set_autoplay);
	ClassDB::bind_method({ "is_autoplay_enabled" }, &AudioStreamPlayer3D::is_autoplay_enabled);
	ClassDB::bind_method({ "set_loop", "enable" }, &AudioStreamPlayer3D::set_loop);
	ClassDB::bind_method({ "get_loop" }, &AudioStreamPlayer3D::get_loop);
	ClassDB::bind_method({ "_set_playing", "enable" }, &AudioStreamPlayer3D::_set_playing);
	ClassDB::bind_method({ "_is_active" }, &AudioStreamPlayer3D::_is_active);
	ClassDB::bind_method({ "set_max_distance", "metres" }, &AudioStreamPlayer3D::set_max_distance);
	ClassDB::bind_method({ "get_max_distance" }, &AudioStreamPlayer3D::get_max_distance);
	ClassDB::bind_method({ "set_area_mask", "mask" }, &AudioStreamPlayer3D::set_area_mask);
	ClassDB::bind_method({ "get_area_mask" }, &AudioStreamPlayer3D::get_area_mask);
	ClassDB::bind_method({ "set_emission_angle", "degrees" }, &AudioStreamPlayer3D::set_emission_angle);
	ClassDB::bind_method({ "get_emission_angle" }, &AudioStreamPlayer3D::get_emission_angle);
	ClassDB::bind_method({ "set_emission_angle_enabled", "enabled" }, &AudioStreamPlayer3D::set_emission_angle_enabled);
	ClassDB::bind_method({ "is_emission_angle_enabled" }, &AudioStreamPlayer3D::is_emission_angle_enabled);
	ClassDB::bind_method(
			{ "set_emission_angle_filter_attenuation_db", "db" }, &AudioStreamPlayer3D::set_emission_angle_filter_attenuation_db);
	ClassDB::bind_method({ "get_emission_angle_filter_attenuation_db" }, &AudioStreamPlayer3D::get_emission_angle_filter_attenuation_db);
	ClassDB::bind_method({ "set_attenuation_filter_cutoff_hz", "degrees" }, &AudioStreamPlayer3D::set_attenuation_filter_cutoff_hz);
	ClassDB::bind_method({ "get_attenuation_filter_cutoff_hz" }, &AudioStreamPlayer3D::get_attenuation_filter_cutoff_hz);
	ClassDB::bind_method({ "set_attenuation_filter_db", "db" }, &AudioStreamPlayer3D::set_attenuation_filter_db);
	ClassDB::bind_method({ "get_attenuation_filter_db" }, &AudioStreamPlayer3D::get_attenuation_filter_db);
	ClassDB::bind_method({ "set_attenuation_model", "model" }, &AudioStreamPlayer3D::set_attenuation_model);
	ClassDB::bind_method({ "get_attenuation_model" }, &AudioStreamPlayer3D::get_attenuation_model);
	ClassDB::bind_method({ "set_doppler_tracking", "mode" }, &AudioStreamPlayer3D::set_doppler_tracking);
	ClassDB::bind_method({ "get_doppler_tracking" }, &AudioStreamPlayer3D::get_doppler_tracking);
	ClassDB::bind_method({ "set_stream_paused", "pause" }, &AudioStreamPlayer3D::set_stream_paused);
	ClassDB::bind_method({ "get_stream_paused" }, &AudioStreamPlayer3D::get_stream_paused);
	ClassDB::bind_method({ "get_stream_playback" }, &AudioStreamPlayer3D::get_stream_playback);
	ClassDB::bind_method({ "_bus_layout_changed" }, &AudioStreamPlayer3D::_bus_layout_changed);

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "audio_stream", PROPERTY_HINT_RESOURCE_TYPE, "AudioStream"), "set_stream", "get_stream");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "attenuation_model", PROPERTY_HINT_ENUM, "Inverse,InverseSquare,Log,Disabled",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_attenuation_model", "get_attenuation_model");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "unit_db", PROPERTY_HINT_RANGE, "-80,80"), "set_unit_db", "get_unit_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "unit_size", PROPERTY_HINT_RANGE, "0.1,100,0.1"), "set_unit_size", "get_unit_size");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_db", PROPERTY_HINT_RANGE, "-24,6", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_max_db", "get_max_db");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "pitch_scale", PROPERTY_HINT_RANGE, "0.01,4,0.01,or_greater",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_pitch_scale", "get_pitch_scale");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "autoplay"), "set_autoplay", "is_autoplay_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "loop"), "set_loop", "get_loop");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "playing", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "_set_playing", "is_playing");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "paused"), "set_stream_paused", "get_stream_paused");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_distance", PROPERTY_HINT_EXP_RANGE, "0,4096,1,or_greater",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_max_distance", "get_max_distance");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "bus", PROPERTY_HINT_ENUM, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27), "set_bus",
			"get_bus");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "area_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_area_mask", "get_area_mask");
	BIND_GROUP("Emission Angle", "emission_angle");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "emission_angle_enabled", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_emission_angle_enabled", "is_emission_angle_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "emission_angle_degrees", PROPERTY_HINT_RANGE, "0.1,90,0.1",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_emission_angle", "get_emission_angle");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "emission_angle_filter_attenuation_db", PROPERTY_HINT_RANGE, "-80,0,0.1",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_emission_angle_filter_attenuation_db", "get_emission_angle_filter_attenuation_db");
	BIND_GROUP("Attenuation Filter", "attenuation_filter_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attenuation_filter_cutoff_hz", PROPERTY_HINT_RANGE, "1,20500,1",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_attenuation_filter_cutoff_hz", "get_attenuation_filter_cutoff_hz");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attenuation_filter_db", PROPERTY_HINT_RANGE, "-80,0,0.1",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_attenuation_filter_db", "get_attenuation_filter_db");
	BIND_GROUP("Doppler", "doppler_");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "doppler_tracking", PROPERTY_HINT_ENUM, "Disabled,Idle,Physics",
						  PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_BIT_27),
			"set_doppler_tracking", "get_doppler_tracking");

	BIND_ENUM_CONSTANT(ATTENUATION_INVERSE_DISTANCE);
	BIND_ENUM_CONSTANT(ATTENUATION_INVERSE_SQUARE_DISTANCE);
	BIND_ENUM_CONSTANT(ATTENUATION_LOGARITHMIC);
	BIND_ENUM_CONSTANT(ATTENUATION_DISABLED);
	BIND_ENUM_CONSTANT(OUT_OF_RANGE_MIX);
	BIND_ENUM_CONSTANT(OUT_OF_RANGE_PAUSE);
	BIND_ENUM_CONSTANT(DOPPLER_TRACKING_DISABLED);
	BIND_ENUM_CONSTANT(DOPPLER_TRACKING_IDLE_STEP);
	BIND_ENUM_CONSTANT(DOPPLER_TRACKING_PHYSICS_STEP);
	BIND_SIGNAL(MethodInfo("finished"));
}
