/*
 * Keeps the settings of a sound in the 3D world, refuses some values that are out of range, and
 * shows them to scripts and the editor. Most settings are only stored here and take effect when
 * the outputs for the listeners are next computed; the pitch scale goes straight to the voice. For
 * the Doppler effect, entering the tree, moving and switching the mode all feed one position
 * tracker, whose velocity later shifts the pitch. Transform notifications are asked for only while
 * that effect is on.
 */
#include "scene/3d/audio/audio_stream_player_3d.h"

AudioStreamPlayer3D::AudioStreamPlayer3D() { set_disable_scale(true); }

void AudioStreamPlayer3D::_notification(int p_what) {
	// The tracker starts anew from the place of entry, so that a move made outside the tree
	// doesn't count as speed. This happens in every mode, even with the Doppler effect off.
	if (p_what == NOTIFICATION_ENTER_TREE) {
		position_tracker->reset(get_global_transform().origin);
	} else if (p_what == NOTIFICATION_TRANSFORM_CHANGED && doppler_tracking != DOPPLER_TRACKING_DISABLED) {
		position_tracker->update_position(get_global_transform().origin);
	}
	// The base class gets every notification, including the two handled above, and gets it after
	// the tracker has the new position.
	PositionalPlayerNode::_notification(p_what);
}

void AudioStreamPlayer3D::set_pitch_scale(float p_pitch_scale) {
	// Zero is refused as well as negative values; the voice then keeps its former scale.
	FAIL_IF(p_pitch_scale <= 0.0);
	voice.set_pitch_scale(p_pitch_scale);
}

void AudioStreamPlayer3D::set_max_distance(float p_metres) {
	// Zero is allowed and turns the limit off: the fade towards this distance applies only when it
	// is greater than 0.
	FAIL_IF(p_metres < 0.0);
	max_distance = p_metres;
}

void AudioStreamPlayer3D::set_emission_angle(float p_angle) {
	// The angle is measured from the axis to the side of the cone, so 90 degrees already covers
	// half of all directions. Both ends are allowed, though the editor's slider starts at 0.1.
	FAIL_IF(p_angle < 0 || p_angle > 90);
	emission_angle_degrees = p_angle;
}

void AudioStreamPlayer3D::set_attenuation_model(AttenuationModel p_model) {
	// Scripts can pass any integer as the enum. Only 0 to 3 are accepted, so 4 is refused and the
	// old model stays.
	FAIL_INDEX((int)p_model, 4);
	attenuation_model = p_model;
}

void AudioStreamPlayer3D::set_doppler_tracking(DopplerTracking p_mode) {
	// Setting the same mode again must not reset the tracker, which would throw away the movement
	// measured so far.
	if (p_mode == doppler_tracking) {
		return;
	}
	doppler_tracking = p_mode;
	set_notify_transform(p_mode != DOPPLER_TRACKING_DISABLED);
	if (p_mode != DOPPLER_TRACKING_DISABLED) {
		// The tracker learns its clock before it is reset, so the new track begins under the right
		// one. When the effect is switched off, the tracker is left as it is, since nobody reads
		// its velocity then.
		position_tracker->set_track_physics_step(p_mode == DOPPLER_TRACKING_PHYSICS_STEP);
		// Outside the tree there is no global transform to start from; entering the tree does the
		// reset instead.
		if (is_inside_tree()) {
			position_tracker->reset(get_global_transform().origin);
		}
	}
}

void AudioStreamPlayer3D::_bind_methods() {
	constexpr InheritedMethodBinder<AudioStreamPlayer3D> bind;
	// The lambda adds the methods for level and size to those that the helper binds for sound
	// players in general. The methods come before the properties, which refer to them by name.
	bind_sound_player_methods<AudioStreamPlayer3D>([&] {
		bind({ "set_unit_db", "unit_db" }, &AudioStreamPlayer3D::set_unit_db);
		bind({ "get_unit_db" }, &AudioStreamPlayer3D::get_unit_db);
		bind({ "set_unit_size", "unit_size" }, &AudioStreamPlayer3D::set_unit_size);
		bind({ "get_unit_size" }, &AudioStreamPlayer3D::get_unit_size);
		bind({ "set_max_db", "max_db" }, &AudioStreamPlayer3D::set_max_db);
		bind({ "get_max_db" }, &AudioStreamPlayer3D::get_max_db);
	});
	bind({ "_set_playing", "enable" }, &AudioStreamPlayer3D::_set_playing);
	bind({ "_is_active" }, &AudioStreamPlayer3D::_is_active);
	bind({ "set_max_distance", "metres" }, &AudioStreamPlayer3D::set_max_distance);
	bind({ "get_max_distance" }, &AudioStreamPlayer3D::get_max_distance);
	bind({ "set_area_mask", "mask" }, &AudioStreamPlayer3D::set_area_mask);
	bind({ "get_area_mask" }, &AudioStreamPlayer3D::get_area_mask);
	bind({ "set_emission_angle", "degrees" }, &AudioStreamPlayer3D::set_emission_angle);
	bind({ "get_emission_angle" }, &AudioStreamPlayer3D::get_emission_angle);
	bind({ "set_emission_angle_enabled", "enabled" }, &AudioStreamPlayer3D::set_emission_angle_enabled);
	bind({ "is_emission_angle_enabled" }, &AudioStreamPlayer3D::is_emission_angle_enabled);
	bind({ "set_emission_angle_filter_attenuation_db", "db" }, &AudioStreamPlayer3D::set_emission_angle_filter_attenuation_db);
	bind({ "get_emission_angle_filter_attenuation_db" }, &AudioStreamPlayer3D::get_emission_angle_filter_attenuation_db);
	bind({ "set_attenuation_filter_cutoff_hz", "degrees" }, &AudioStreamPlayer3D::set_attenuation_filter_cutoff_hz);
	bind({ "get_attenuation_filter_cutoff_hz" }, &AudioStreamPlayer3D::get_attenuation_filter_cutoff_hz);
	bind({ "set_attenuation_filter_db", "db" }, &AudioStreamPlayer3D::set_attenuation_filter_db);
	bind({ "get_attenuation_filter_db" }, &AudioStreamPlayer3D::get_attenuation_filter_db);
	bind({ "set_attenuation_model", "model" }, &AudioStreamPlayer3D::set_attenuation_model);
	bind({ "get_attenuation_model" }, &AudioStreamPlayer3D::get_attenuation_model);
	bind({ "set_doppler_tracking", "mode" }, &AudioStreamPlayer3D::set_doppler_tracking);
	bind({ "get_doppler_tracking" }, &AudioStreamPlayer3D::get_doppler_tracking);
	bind_sound_player_pause<AudioStreamPlayer3D>();
	bind({ "_bus_layout_changed" }, &AudioStreamPlayer3D::_bus_layout_changed);

	bind_sound_player_properties<AudioStreamPlayer3D>([] {
		// The names stand in the order of `AttenuationModel`, because the editor stores the
		// position of the chosen one: "Log" is third and gives 2, which is
		// `ATTENUATION_LOGARITHMIC`. A new model needs its place in both lists, and a higher limit
		// in `set_attenuation_model`.
		BIND_PROPERTY(PropertyInfo(Variant::INT, "attenuation_model", PROPERTY_HINT_ENUM, "Inverse,InverseSquare,Log,Disabled",
							  PROPERTY_USAGE_MARKED),
				"set_attenuation_model", "get_attenuation_model");
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "unit_db", PROPERTY_HINT_RANGE, "-80,80"), "set_unit_db", "get_unit_db");
		// The range starts above 0 because the distance is divided by this size. It guides the
		// editor only; the setter takes what a script gives.
		BIND_PROPERTY(PropertyInfo(Variant::REAL, "unit_size", PROPERTY_HINT_RANGE, "0.1,100,0.1"), "set_unit_size", "get_unit_size");
		BIND_PROPERTY(
				PropertyInfo(Variant::REAL, "max_db", PROPERTY_HINT_RANGE, "-24,6", PROPERTY_USAGE_MARKED), "set_max_db", "get_max_db");
	});
	// "or_greater" lets the editor go beyond 4096, as the setter has no upper limit.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "max_distance", PROPERTY_HINT_EXP_RANGE, "0,4096,1,or_greater", PROPERTY_USAGE_MARKED),
			"set_max_distance", "get_max_distance");
	bind_bus_property<AudioStreamPlayer3D>();
	BIND_PROPERTY(PropertyInfo(Variant::INT, "area_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS, "", PROPERTY_USAGE_MARKED), "set_area_mask",
			"get_area_mask");
	BIND_GROUP("Emission Angle", "emission_angle");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "emission_angle_enabled", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED),
			"set_emission_angle_enabled", "is_emission_angle_enabled");
	// The property's name ends in "degrees" but its setter's and getter's don't, so the three
	// can't be derived from each other.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "emission_angle_degrees", PROPERTY_HINT_RANGE, "0.1,90,0.1", PROPERTY_USAGE_MARKED),
			"set_emission_angle", "get_emission_angle");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "emission_angle_filter_attenuation_db", PROPERTY_HINT_RANGE, "-80,0,0.1", PROPERTY_USAGE_MARKED),
			"set_emission_angle_filter_attenuation_db", "get_emission_angle_filter_attenuation_db");
	BIND_GROUP("Attenuation Filter", "attenuation_filter_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attenuation_filter_cutoff_hz", PROPERTY_HINT_RANGE, "1,20500,1", PROPERTY_USAGE_MARKED),
			"set_attenuation_filter_cutoff_hz", "get_attenuation_filter_cutoff_hz");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "attenuation_filter_db", PROPERTY_HINT_RANGE, "-80,0,0.1", PROPERTY_USAGE_MARKED),
			"set_attenuation_filter_db", "get_attenuation_filter_db");
	BIND_GROUP("Doppler", "doppler_");
	// Here too the order is that of the enum: "Physics" is 2, `DOPPLER_TRACKING_PHYSICS_STEP`.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "doppler_tracking", PROPERTY_HINT_ENUM, "Disabled,Idle,Physics", PROPERTY_USAGE_MARKED),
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
}
