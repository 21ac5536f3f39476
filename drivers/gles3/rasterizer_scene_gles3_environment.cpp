// What is behind a view and all around it, and what is done to the finished picture.
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "drivers/gles_common/linear_color.h"

using Environment = RasterizerSceneGLES3::Environment;

RID RasterizerSceneGLES3::environment_create() { return environment_owner.make_rid(memnew(Environment)); }

void RasterizerSceneGLES3::environment_set_background(const RID &p_env, VisualServer::EnvironmentBG p_bg) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_mode = p_bg;
}

void RasterizerSceneGLES3::environment_set_sky(const RID &p_env, const RID &p_sky) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_sky = p_sky;
}

void RasterizerSceneGLES3::environment_set_sky_custom_fov(const RID &p_env, float p_scale) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_sky_custom_fov = p_scale;
}

void RasterizerSceneGLES3::environment_set_sky_orientation(const RID &p_env, const Basis &p_orientation) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_sky_orientation = p_orientation;
}

void RasterizerSceneGLES3::environment_set_bg_color(const RID &p_env, const Color &p_color) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_color = p_color;
}

void RasterizerSceneGLES3::environment_set_bg_energy(const RID &p_env, float p_energy) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_energy = p_energy;
}

void RasterizerSceneGLES3::environment_set_canvas_max_layer(const RID &p_env, int p_max_layer) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_canvas_max_layer = p_max_layer;
}

void RasterizerSceneGLES3::environment_set_ambient_light(const RID &p_env, const Color &p_color, float p_energy, float p_sky_contribution) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->ambient_light_color = p_color;
	env->ambient_light_energy = p_energy;
	env->ambient_light_sky_contribution = p_sky_contribution;
}

void RasterizerSceneGLES3::environment_set_camera_feed_id(const RID &p_env, int p_camera_feed_id) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_camera_feed_id = p_camera_feed_id;
}

void RasterizerSceneGLES3::environment_set_dof_blur_near(const RID &p_env, bool p_enable, float p_distance, float p_transition,
		float p_far_amount, VisualServer::EnvironmentDOFBlurQuality p_quality) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->dof_blur_near = { p_enable, p_distance, p_transition, p_far_amount, p_quality };
}

void RasterizerSceneGLES3::environment_set_dof_blur_far(const RID &p_env, bool p_enable, float p_distance, float p_transition,
		float p_far_amount, VisualServer::EnvironmentDOFBlurQuality p_quality) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->dof_blur_far = { p_enable, p_distance, p_transition, p_far_amount, p_quality };
}

void RasterizerSceneGLES3::environment_set_glow(const RID &p_env, bool p_enable, int p_level_flags, float p_intensity, float p_strength,
		float p_bloom_threshold, VisualServer::EnvironmentGlowBlendMode p_blend_mode, float p_hdr_bleed_threshold, float p_hdr_bleed_scale,
		float p_hdr_luminance_cap, bool p_bicubic_upscale) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->glow_enabled = p_enable;
	env->glow_levels = p_level_flags;
	env->glow_intensity = p_intensity;
	env->glow_strength = p_strength;
	env->glow_bloom = p_bloom_threshold;
	env->glow_blend_mode = p_blend_mode;
	env->glow_hdr_threshold = p_hdr_bleed_threshold;
	env->glow_hdr_scale = p_hdr_bleed_scale;
	env->glow_hdr_luminance_cap = p_hdr_luminance_cap;
	env->glow_bicubic_upscale = p_bicubic_upscale;
}

void RasterizerSceneGLES3::environment_set_tonemap(const RID &p_env, VisualServer::EnvironmentToneMapper p_tone_mapper, float p_exposure,
		float p_white, bool p_auto_exposure, float p_min_luminance, float p_max_luminance, float p_auto_exp_speed, float p_auto_exp_grey) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->tonemap_mode = p_tone_mapper;
	env->tonemap_exposure = p_exposure;
	env->tonemap_white = p_white;
	env->auto_exposure_enabled = p_auto_exposure;
	env->auto_exposure_min_luma = p_min_luminance;
	env->auto_exposure_max_luma = p_max_luminance;
	env->auto_exposure_speed = p_auto_exp_speed;
	env->auto_exposure_scale = p_auto_exp_grey;
}

void RasterizerSceneGLES3::environment_set_adjustment(
		const RID &p_env, bool p_enable, float p_brightness, float p_contrast, float p_saturation, const RID &p_ramp) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->adjustment_enabled = p_enable;
	env->adjustment_brightness = p_brightness;
	env->adjustment_contrast = p_contrast;
	env->adjustment_saturation = p_saturation;
	env->adjustment_color_correction = p_ramp;
}

void RasterizerSceneGLES3::environment_set_ssr(
		const RID &p_env, bool p_enable, int p_max_steps, float p_fade_in, float p_fade_out, float p_depth_tolerance, bool p_roughness) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->ss_reflections_enabled = p_enable;
	env->ss_reflections_max_steps = p_max_steps;
	env->ss_reflections_fade_in = p_fade_in;
	env->ss_reflections_fade_out = p_fade_out;
	env->ss_reflections_depth_tolerance = p_depth_tolerance;
	env->ss_reflections_roughness = p_roughness;
}

void RasterizerSceneGLES3::environment_set_ssao(const RID &p_env, bool p_enable, float p_radius, float p_intensity, float p_radius2,
		float p_intensity2, float p_bias, float p_light_affect, float p_ao_channel_affect, const Color &p_color,
		VisualServer::EnvironmentSSAOQuality p_quality, VisualServer::EnvironmentSSAOBlur p_blur, float p_bilateral_sharpness) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->ssao_enabled = p_enable;
	env->ssao_radius = p_radius;
	env->ssao_intensity = p_intensity;
	env->ssao_radius2 = p_radius2;
	env->ssao_intensity2 = p_intensity2;
	env->ssao_bias = p_bias;
	env->ssao_light_affect = p_light_affect;
	env->ssao_ao_channel_affect = p_ao_channel_affect;
	env->ssao_color = p_color;
	env->ssao_quality = p_quality;
	env->ssao_blur = p_blur;
	env->ssao_edge_sharpness = p_bilateral_sharpness;
}

void RasterizerSceneGLES3::environment_set_fog(
		const RID &p_env, bool p_enable, const Color &p_color, const Color &p_sun_color, float p_sun_amount) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->fog_enabled = p_enable;
	env->fog_color = p_color;
	env->fog_sun_color = p_sun_color;
	env->fog_sun_amount = p_sun_amount;
}

void RasterizerSceneGLES3::environment_set_fog_depth(const RID &p_env, bool p_enable, float p_depth_begin, float p_depth_end,
		float p_depth_curve, bool p_transmit, float p_transmit_curve) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->fog_depth_enabled = p_enable;
	env->fog_depth_begin = p_depth_begin;
	env->fog_depth_end = p_depth_end;
	env->fog_depth_curve = p_depth_curve;
	env->fog_transmit_enabled = p_transmit;
	env->fog_transmit_curve = p_transmit_curve;
}

void RasterizerSceneGLES3::environment_set_fog_height(
		const RID &p_env, bool p_enable, float p_min_height, float p_max_height, float p_height_curve) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->fog_height_enabled = p_enable;
	env->fog_height_min = p_min_height;
	env->fog_height_max = p_max_height;
	env->fog_height_curve = p_height_curve;
}

VisualServer::EnvironmentBG RasterizerSceneGLES3::environment_get_background(const RID &p_env) {
	const Environment *env = environment_owner.getornull(p_env);
	FAIL_IF_V(!env, VisualServer::ENV_BG_MAX);
	return VisualServer::EnvironmentBG(env->background_mode);
}

int RasterizerSceneGLES3::environment_get_canvas_max_layer(const RID &p_env) {
	const Environment *env = environment_owner.getornull(p_env);
	FAIL_IF_V(!env, -1);
	return env->background_canvas_max_layer;
}

static void _write(const Color &p_color, float p_alpha, float r_numbers[4]) {
	r_numbers[0] = p_color.r;
	r_numbers[1] = p_color.g;
	r_numbers[2] = p_color.b;
	r_numbers[3] = p_alpha;
}

static void _write(const Color &p_color, float r_numbers[4]) { _write(p_color, p_color.a, r_numbers); }

void RasterizerSceneGLES3::_setup_environment_data(
		const Environment *p_env, const CameraMatrix &p_projection, const Transform &p_transform, bool p_no_fog) {
	SceneDataUBO &data = state.ubo_data;
	data.projection_matrix = p_projection;
	data.inv_projection_matrix = p_projection.inverse();
	data.camera_inverse_matrix = CameraMatrix(p_transform.affine_inverse());
	data.camera_matrix = CameraMatrix(p_transform);
	data.time = storage->frame.time[0];
	data.z_far = p_projection.get_z_far();

	const Color clear_color = srgb_to_linear(storage->frame.clear_request_color);
	EnvironmentRadianceUBO &radiance = state.env_radiance_data;
	if (p_env) {
		data.bg_energy = p_env->background_energy;
		data.ambient_energy = p_env->ambient_light_energy;
		_write(srgb_to_linear(p_env->ambient_light_color), data.ambient_light_color);
		switch (p_env->background_mode) {
			case VisualServer::ENV_BG_CLEAR_COLOR: _write(clear_color, data.bg_color); break;
			case VisualServer::ENV_BG_COLOR: _write(srgb_to_linear(p_env->background_color), data.bg_color); break;
			default: _write(Color(0, 0, 0, 1), data.bg_color); break;
		}
		radiance.radiance_inverse_xform = CameraMatrix(Transform(p_env->background_sky_orientation).affine_inverse() * p_transform);
		radiance.radiance_ambient_contribution = p_env->ambient_light_sky_contribution;
		data.ambient_occlusion_affect_light = p_env->ssao_light_affect;
		data.ambient_occlusion_affect_ao_channel = p_env->ssao_ao_channel_affect;

		_write(srgb_to_linear(p_env->fog_color), p_env->fog_enabled && !p_no_fog, data.fog_color_enabled);
		data.fog_density = p_env->fog_color.a;
		_write(srgb_to_linear(p_env->fog_sun_color), p_env->fog_sun_amount, data.fog_sun_color_amount);
		data.fog_depth_enabled = p_env->fog_depth_enabled;
		data.fog_depth_begin = p_env->fog_depth_begin;
		data.fog_depth_end = p_env->fog_depth_end;
		data.fog_depth_curve = p_env->fog_depth_curve;
		data.fog_transmit_enabled = p_env->fog_transmit_enabled;
		data.fog_transmit_curve = p_env->fog_transmit_curve;
		data.fog_height_enabled = p_env->fog_height_enabled;
		data.fog_height_min = p_env->fog_height_min;
		data.fog_height_max = p_env->fog_height_max;
		data.fog_height_curve = p_env->fog_height_curve;
	} else {
		data.bg_energy = 1;
		data.ambient_energy = 1;
		_write(clear_color, data.ambient_light_color);
		_write(clear_color, data.bg_color);
		radiance.radiance_inverse_xform = CameraMatrix(p_transform);
		radiance.radiance_ambient_contribution = 0;
		data.ambient_occlusion_affect_light = 0;
		data.fog_color_enabled[3] = 0;
	}

	const float shadow_pixel_size = directional_shadow.size > 0 ? 1.0f / directional_shadow.size : 0;
	data.directional_shadow_pixel_size[0] = data.directional_shadow_pixel_size[1] = shadow_pixel_size;
	if (_msm_in_use()) {
		_bind_texture(UNIT_DIRECTIONAL_SHADOW_MSM, GL_TEXTURE_2D, directional_shadow.moments.msm_blur_color[1]);
	} else {
		_bind_texture(UNIT_DIRECTIONAL_SHADOW, GL_TEXTURE_2D, directional_shadow.depth);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GL_LESS);
	}

	gl::BindBuffer(GL_UNIFORM_BUFFER, state.scene_ubo);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(data), &data, GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_UNIFORM_BUFFER, state.env_radiance_ubo);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(radiance), &radiance, GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_UNIFORM_BUFFER, 0);
}
