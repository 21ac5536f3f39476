/*
 * Mirrors an environment's values in the rendering server. The constructor creates the server's
 * object and sends some groups of defaults; later each setter stores its value and has one
 * `_send_*` method send the whole group. Those methods use the server without a test, so they need
 * one to exist; only the constructor and destructor check. Sky angles and glow levels are turned
 * into their stored form here before they are sent.
 */
#include "scene/worlds/environment.h"

// The class registry makes environments, too, to look at their defaults, and may do so without servers. The server starts with other
// values than these.
Environment::Environment() {
	// The RID must exist before the first send. Groups not sent here, such as the sky,
	// reflections, depth of field and height fog, first reach the server through one of their
	// setters, so a new default in one of them has to be sent here too.
	if (VisualServer *server = VisualServer::get_singleton()) {
		environment_rid = server->environment_create();
		_send_ambient_light();
		_send_camera_feed_id();
		_send_background();
		_send_tonemap();
		_send_adjustment();
		_send_ssao();
		_send_glow();
		_send_fog();
		_send_fog_depth();
	}
}

Environment::~Environment() {
	// The server may be gone by now, or may have been missing when this object was made, which
	// leaves the RID empty.
	if (VisualServer *server = VisualServer::get_singleton(); server && environment_rid.is_valid()) {
		server->free(environment_rid);
	}
}

void Environment::_send_background() {
	// The mode is cast by number. The assertion compares only the ends of the enums, so an entry
	// put into the middle of one must go to the same place in the other.
	static_assert(int(BG_MAX) == int(VisualServer::ENV_BG_MAX));
	VisualServer::get_singleton()->environment_set_background(environment_rid, VisualServer::EnvironmentBG(background_mode));
}

void Environment::_send_sky() {
	// Without a sky an empty RID is sent, which takes an earlier one away.
	VisualServer::get_singleton()->environment_set_sky(environment_rid, background_sky.is_valid() ? background_sky->get_rid() : RID());
}

void Environment::_send_sky_custom_fov() {
	VisualServer::get_singleton()->environment_set_sky_custom_fov(environment_rid, background_sky_custom_fov);
}

void Environment::_send_sky_orientation() {
	VisualServer::get_singleton()->environment_set_sky_orientation(environment_rid, background_sky_orientation);
}

void Environment::_send_bg_color() { VisualServer::get_singleton()->environment_set_bg_color(environment_rid, background_color); }

void Environment::_send_bg_energy() { VisualServer::get_singleton()->environment_set_bg_energy(environment_rid, background_energy); }

void Environment::_send_canvas_max_layer() {
	VisualServer::get_singleton()->environment_set_canvas_max_layer(environment_rid, background_canvas_max_layer);
}

void Environment::_send_camera_feed_id() {
	VisualServer::get_singleton()->environment_set_camera_feed_id(environment_rid, background_camera_feed_id);
}

void Environment::_send_ambient_light() {
	VisualServer::get_singleton()->environment_set_ambient_light(
			environment_rid, ambient_light_color, ambient_light_energy, ambient_light_sky_contribution);
}

void Environment::_send_tonemap() {
	static_assert(int(TONE_MAPPER_ACES) == int(VisualServer::ENV_TONE_MAPPER_ACES));
	// The call takes the lowest luma before the highest, while the fields are declared the other
	// way round.
	VisualServer::get_singleton()->environment_set_tonemap(environment_rid, VisualServer::EnvironmentToneMapper(tonemap_mode),
			tonemap_exposure, tonemap_white, auto_exposure_enabled, auto_exposure_min_luma, auto_exposure_max_luma, auto_exposure_speed,
			auto_exposure_scale);
}

void Environment::_send_adjustment() {
	// Brightness comes first here, though it is the last of the three fields.
	VisualServer::get_singleton()->environment_set_adjustment(environment_rid, adjustment_enabled, adjustment_brightness,
			adjustment_contrast, adjustment_saturation,
			adjustment_color_correction.is_valid() ? adjustment_color_correction->get_rid() : RID());
}

void Environment::_send_ssr() {
	VisualServer::get_singleton()->environment_set_ssr(environment_rid, ss_reflections_enabled, ss_reflections_max_steps,
			ss_reflections_fade_in, ss_reflections_fade_out, ss_reflections_depth_tolerance, ss_reflections_roughness);
}

void Environment::_send_ssao() {
	static_assert(int(SSAO_QUALITY_HIGH) == int(VisualServer::ENV_SSAO_QUALITY_HIGH));
	static_assert(int(SSAO_BLUR_3x3) == int(VisualServer::ENV_SSAO_BLUR_3x3));
	// Quality goes before blur in this call, the reverse of the field order; the casts keep the
	// two from being swapped unnoticed.
	VisualServer::get_singleton()->environment_set_ssao(environment_rid, ssao_enabled, ssao_radius, ssao_intensity, ssao_radius2,
			ssao_intensity2, ssao_bias, ssao_light_affect, ssao_ao_channel_affect, ssao_color,
			VisualServer::EnvironmentSSAOQuality(ssao_quality), VisualServer::EnvironmentSSAOBlur(ssao_blur), ssao_edge_sharpness);
}

void Environment::_send_glow() {
	static_assert(int(GLOW_BLEND_MODE_REPLACE) == int(VisualServer::GLOW_BLEND_MODE_REPLACE));
	VisualServer::get_singleton()->environment_set_glow(environment_rid, glow_enabled, glow_levels, glow_intensity, glow_strength,
			glow_bloom, VisualServer::EnvironmentGlowBlendMode(glow_blend_mode), glow_hdr_threshold, glow_hdr_scale, glow_hdr_luminance_cap,
			glow_bicubic_upscale);
}

void Environment::_send_dof_blur_far() {
	static_assert(int(DOF_BLUR_QUALITY_HIGH) == int(VisualServer::ENV_DOF_BLUR_QUALITY_HIGH));
	VisualServer::get_singleton()->environment_set_dof_blur_far(environment_rid, dof_blur_far_enabled, dof_blur_far_distance,
			dof_blur_far_transition, dof_blur_far_amount, VisualServer::EnvironmentDOFBlurQuality(dof_blur_far_quality));
}

void Environment::_send_dof_blur_near() {
	// The quality cast relies on the assertion in `_send_dof_blur_far`, as both blurs share one
	// enum.
	VisualServer::get_singleton()->environment_set_dof_blur_near(environment_rid, dof_blur_near_enabled, dof_blur_near_distance,
			dof_blur_near_transition, dof_blur_near_amount, VisualServer::EnvironmentDOFBlurQuality(dof_blur_near_quality));
}

void Environment::_send_fog() {
	VisualServer::get_singleton()->environment_set_fog(environment_rid, fog_enabled, fog_color, fog_sun_color, fog_sun_amount);
}

void Environment::_send_fog_depth() {
	// The transmit values travel with the depth group, not with the colours in `_send_fog`.
	VisualServer::get_singleton()->environment_set_fog_depth(
			environment_rid, fog_depth_enabled, fog_depth_begin, fog_depth_end, fog_depth_curve, fog_transmit_enabled, fog_transmit_curve);
}

void Environment::_send_fog_height() {
	VisualServer::get_singleton()->environment_set_fog_height(
			environment_rid, fog_height_enabled, fog_height_min, fog_height_max, fog_height_curve);
}

void Environment::set_sky_rotation(const Vector3 &p_euler_radians) {
	// The angles are turned into a basis in YXZ order, the same order `get_sky_rotation` reads
	// back; with different orders the angles wouldn't match.
	background_sky_orientation.set_euler_yxz(p_euler_radians);
	_send_sky_orientation();
}

void Environment::set_sky_rotation_degrees(const Vector3 &p_euler_degrees) {
	// 90 degrees become about 1.5708 radians. The casts keep the sum in `real_t`, whatever the
	// type of the constant.
	set_sky_rotation(p_euler_degrees * real_t(Math_PI) / real_t(180));
}

Vector3 Environment::get_sky_rotation_degrees() const { return get_sky_rotation() * real_t(180) / real_t(Math_PI); }

void Environment::set_glow_level(int p_level, bool p_enabled) {
	// A level out of range leaves both the bits and the server untouched.
	FAIL_INDEX(p_level, VisualServer::MAX_GLOW_LEVELS);
	// Shifts bind tighter than `|` and `&`. From the default 20 (levels 2 and 4), turning level 3
	// on gives 20 | 8 = 28, and turning level 2 off gives 20 & ~4 = 16.
	glow_levels = p_enabled ? glow_levels | 1 << p_level : glow_levels & ~(1 << p_level);
	_send_glow();
}

bool Environment::is_glow_level_enabled(int p_level) const {
	FAIL_INDEX_V(p_level, VisualServer::MAX_GLOW_LEVELS, false);
	// The shift comes before the mask: 20 >> 4 & 1 is 1, so level 4 is on, and 20 >> 3 & 1 is 0,
	// so level 3 is off.
	return glow_levels >> p_level & 1;
}
