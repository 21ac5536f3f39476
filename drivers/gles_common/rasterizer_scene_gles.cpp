// The start of a renderer's 3D half, its settings, and its records: environments in the main, which say what is behind a view and all
// around it, and what is done to the finished picture.
#include "drivers/gles_common/rasterizer_scene_gles.h"

#include "core/engine/project_settings.h"
#include "core/math/truncation.h"
#include "servers/visual/delete_records.h"

using Environment = RasterizerSceneGLES::Environment;

// The shaders get just their dialect here; _initialize calls their init(). They take it from the
// parameter, so the order of the members doesn't matter.
RasterizerSceneGLES::RasterizerSceneGLES(RasterizerStorageGLES *p_storage, GLint p_shadow_map_filter) :
		storage(p_storage), shadow_map_filter(p_shadow_map_filter), cube_to_dp_shader(p_storage->dialect),
		msm_blur_shader(p_storage->dialect), effect_blur_shader(p_storage->dialect), tonemap_shader(p_storage->dialect) {}

// Reads the current value without giving a default.
static Variant _get_setting(const char *p_name) { return ProjectSettings::get_singleton()->get(p_name); }

// Registers a setting with its default, tells the editor how to show it, and returns the value now
// in force. A hidden level above 0 registers it through global_def_hidden instead.
int RasterizerSceneGLES::_define_integer(
		const char *p_name, const Variant &p_default, PropertyHint p_hint, const char *p_values, int p_hidden_level, bool p_restart) {
	const Variant value =
			p_hidden_level > 0 ? global_def_hidden(p_name, p_hidden_level, p_default, p_restart) : global_def(p_name, p_default, p_restart);
	ProjectSettings::get_singleton()->set_custom_property_info(p_name, PropertyInfo(Variant::INT, p_name, p_hint, p_values));
	return value;
}

// Makes room without filling it, so the content is undefined until something is written. Nothing
// stays bound to p_target afterwards, and a caller that sets up attributes has to bind the buffer
// again.
void RasterizerSceneGLES::_make_buffer(BufferName &r_buffer, GLenum p_target, GLsizeiptr p_size) {
	gl::BindBuffer(p_target, r_buffer.make());
	gl::BufferData(p_target, p_size, nullptr, GL_DYNAMIC_DRAW);
	gl::BindBuffer(p_target, 0);
}

// Works on the texture that is bound to p_target. The same filter serves both directions, so it
// can't be one of the mipmap filters, which OpenGL refuses for magnification.
void RasterizerSceneGLES::_set_sampling(GLenum p_target, GLint p_filter) {
	gl::TexParameteri(p_target, GL_TEXTURE_MIN_FILTER, p_filter);
	gl::TexParameteri(p_target, GL_TEXTURE_MAG_FILTER, p_filter);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	// A cube map is read with a direction, so the third coordinate has to be clamped as well.
	if (p_target == GL_TEXTURE_CUBE_MAP) {
		gl::TexParameteri(p_target, GL_TEXTURE_WRAP_R, GL_CLAMP_TO_EDGE);
	}
}

// Finds the largest power of two, not above the rounded request, that the driver accepts for this
// format. 3000 is tried as 4096 first, then as 2048, 1024 and so on. The result is 0 if not even a
// single texel is accepted.
int RasterizerSceneGLES::_get_map_size(int p_size, GLenum p_internal_format) const {
	int size = next_power_of_2(CLAMP(p_size, 0, storage->config.max_texture_size));
	for (GLint width = 0; size > 0; size /= 2) {
		// A proxy allocates nothing. If the driver couldn't make such a texture, the width read
		// back is 0.
		gl::TexImage2D(GL_PROXY_TEXTURE_2D, 0, p_internal_format, size, size, 0, GL_RGBA, GL_FLOAT, nullptr);
		gl::GetTexLevelParameteriv(GL_PROXY_TEXTURE_2D, 0, GL_TEXTURE_WIDTH, &width);
		if (width > 0) {
			break;
		}
	}
	return size;
}

// Makes what lasts as long as the renderer. It calls OpenGL throughout, so a context must be
// current, and the storage must be ready to make shaders and materials.
void RasterizerSceneGLES::_initialize() {
	for (ShaderGLES *shader :
			std::initializer_list<ShaderGLES *>{ &cube_to_dp_shader, &msm_blur_shader, &effect_blur_shader, &tonemap_shader }) {
		shader->init();
	}
	// The pairs hold references, so the loop below writes straight into the members. _finish has
	// to free each material listed here.
	const std::pair<DefaultMaterial &, const char *> MATERIALS[] = {
		{ default_material, "shader_type spatial;\n" },
		{ default_material_twosided, "shader_type spatial; render_mode cull_disabled;\n" },
		{ default_worldcoord_material, "shader_type spatial; render_mode world_vertex_coords;\n" },
		{ default_overdraw_material,
				"shader_type spatial;\nrender_mode blend_add,unshaded;\n void fragment() { ALBEDO=vec3(0.4,0.8,0.8); ALPHA=0.2; }" },
	};
	for (const auto &[material, code] : MATERIALS) {
		material.shader = storage->shader_create();
		storage->shader_set_code(material.shader, code);
		material.material = storage->material_create();
		storage->material_set_shader(material.material, material.shader);
	}

	// Two attributes of three floats each: 24 bytes per vertex, 96 for the four corners.
	constexpr GLsizei SKY_STRIDE = 6 * sizeof(float);
	_make_buffer(sky_verts, GL_ARRAY_BUFFER, 4 * SKY_STRIDE);
	gl::BindVertexArray(sky_array.make());
	// The vertex array remembers the buffer that is bound when a pointer is set, so this must come
	// before the two calls that set them.
	gl::BindBuffer(GL_ARRAY_BUFFER, sky_verts);
	gl::VertexAttribPointer(VisualServer::ARRAY_VERTEX, 3, GL_FLOAT, GL_FALSE, SKY_STRIDE, nullptr);
	gl::EnableVertexAttribArray(VisualServer::ARRAY_VERTEX);
	// Three components, although the slot is that of the UV. They start after the first three
	// floats, at byte 12.
	gl::VertexAttribPointer(
			VisualServer::ARRAY_TEX_UV, 3, GL_FLOAT, GL_FALSE, SKY_STRIDE, reinterpret_cast<const void *>(3 * sizeof(float)));
	gl::EnableVertexAttribArray(VisualServer::ARRAY_TEX_UV);
	// Unbound first, so that later changes to attributes don't end up in this array.
	gl::BindVertexArray(0);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);

	if (storage->config.support_shadow_cubemaps) {
		constexpr int SMALLEST = 32;
		const int max_size = _get_setting("rendering/quality/shadow_atlas/cubemap_size");
		// One entry per size, from the largest down by halves: 512 gives 512, 256, 128, 64 and 32.
		// A limit below 32 gives none. Only the size is set at this point.
		for (int size = MIN(max_size, storage->config.max_cubemap_texture_size); size >= SMALLEST; size /= 2) {
			ShadowCubeMap map;
			map.size = size;
			shadow_cubemaps.push_back(std::move(map));
		}
	}
	// The warning is about the size as it was set, because _get_map_size lowers it without a word.
	const int directional_size = _get_setting("rendering/quality/directional_shadow/size");
	_report_map_size(directional_size, "directional shadow");
	// Moments take more than depths.
	directional_shadow.size = _get_map_size(directional_size, GL_RGBA32F);

	// From kilobytes to bytes: the default of 2048 becomes 2097152. The editor lets larger values
	// than 8192 through, and the upper limit of 2^20 keeps the product at 2^30, within an int.
	immediate_buffer_size = 1024 *
			CLAMP(_define_integer("rendering/limits/buffers/immediate_buffer_size_kb", 2048, PROPERTY_HINT_RANGE, "0,8192,1,or_greater", 2),
					0, 1 << 20);
	_make_buffer(immediate_buffer, GL_ARRAY_BUFFER, immediate_buffer_size);
	// Just the name is made here; no attributes are set up yet.
	immediate_array.make();

	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
	// Fills both elements, the thinnest and the widest line the driver can draw.
	gl::GetFloatv(GL_ALIASED_LINE_WIDTH_RANGE, line_width_range);
	// Lets vertex shaders set the size of points; otherwise OpenGL would use one fixed size for
	// all.
	gl::Enable(GL_PROGRAM_POINT_SIZE);
	// Triangles that run clockwise are the front ones, the opposite of OpenGL's default. Culling
	// depends on it.
	gl::FrontFace(GL_CW);
}

// Warns, and changes nothing itself.
void RasterizerSceneGLES::_report_map_size(int p_size, const char *p_name) const {
	const int *max_size = storage->config.max_viewport_dimensions;
	// The maps are square, so the shorter side decides. With a limit of 0, which means that it
	// isn't known, there is no warning.
	if (max_size[0] > 0 && p_size > MIN(max_size[0], max_size[1])) {
		PRINT_WARNING(String("Cannot set ") + p_name + " size larger than maximum hardware supported size of (" + itos(max_size[0]) + ", " +
				itos(max_size[1]) + "). Setting size to maximum.");
	}
}

void RasterizerSceneGLES::_read_settings() {
	// In texels. The shader reads as many on each side of every one.
	constexpr int MAX_BLUR_SIZE = 64;
	// Limited before the cast, so that a wrong number in the settings can't become a mode that
	// doesn't exist.
	shadow_filter_mode_setting =
			ShadowFilterMode(CLAMP(int(_get_setting("rendering/quality/shadows/filter_mode")), 0, int(SHADOW_FILTER_MSM_HIGH)));
	msm_light_bleed = _get_setting("rendering/quality/shadows/msm_light_bleed");
	msm_shadow_depth_bias = _get_setting("rendering/quality/shadows/msm_shadow_depth_bias");
	msm_shadow_bias = _get_setting("rendering/quality/shadows/msm_shadow_bias");
	// Cut to whole texels first and limited then: 2.9 gives 2, 100 gives 64 and -3 gives 0.
	msm_shadow_blur_size = CLAMP(truncate_to_int(double(_get_setting("rendering/quality/shadows/msm_shadow_blur_size"))), 0, MAX_BLUR_SIZE);
	// Kept in the storage's configuration, unlike the shadow settings above.
	storage->config.use_lightmap_filter_bicubic = _get_setting("rendering/quality/lightmapping/use_bicubic_sampling");
}

// Frees a light instance, a shadow atlas or an environment. Ties between lights and atlases are
// cut first, while the records can still be looked up. False means that the RID is none of these,
// and the caller may try elsewhere.
bool RasterizerSceneGLES::free(const RID &p_rid) {
	if (light_instance_owner.owns(p_rid)) {
		// The light names its atlases by RID, so one that has been freed since is found as null
		// and passed over.
		for (const RID &rid : light_instance_owner.getornull(p_rid)->shadow_atlases) {
			ShadowAtlas *atlas = shadow_atlas_owner.getornull(rid);
			if (!atlas) {
				continue;
			}
			CONTINUE_IF(!atlas->shadow_owners.has(p_rid));
			// One number holds both the quadrant, in the bits from QUADRANT_SHIFT up, and the
			// place within it, under SHADOW_INDEX_MASK. It has to be read before the entry is
			// erased.
			const uint32_t key = atlas->shadow_owners[p_rid];
			// The place stays in the atlas but belongs to nobody. Otherwise it would still name a
			// light that is gone.
			atlas->quadrants[key >> ShadowAtlas::QUADRANT_SHIFT].shadows[key & ShadowAtlas::SHADOW_INDEX_MASK].owner = RID();
			atlas->shadow_owners.erase(p_rid);
		}
	} else if (shadow_atlas_owner.owns(p_rid)) {
		// Resized while the RID is still valid; once the record is freed, it couldn't be found any
		// more.
		shadow_atlas_set_size(p_rid, 0);
	}
	// Stops at the first owner that has the RID, so at most one record is freed.
	return _free(light_instance_owner, p_rid) || _free(shadow_atlas_owner, p_rid) || _free(environment_owner, p_rid);
}

// Gives the default materials back through the storage that made them, so it has to run while the
// storage still exists.
void RasterizerSceneGLES::_finish() {
	for (const DefaultMaterial *material :
			{ &default_material, &default_material_twosided, &default_worldcoord_material, &default_overdraw_material }) {
		// Not valid if _initialize was never reached, and then there is nothing to free.
		if (material->material.is_valid()) {
			storage->free(material->material);
			storage->free(material->shader);
		}
	}
	// The storage lives on, and its shaders have their code there.
	storage->programs[VisualServer::SHADER_SPATIAL] = nullptr;
}

// Deletes the records that were not freed through free().
RasterizerSceneGLES::~RasterizerSceneGLES() {
	delete_records(environment_owner);
	delete_records(light_instance_owner);
	delete_records(shadow_atlas_owner);
}

// The owner keeps the record under the RID until free() or the destructor deletes it.
RID RasterizerSceneGLES::environment_create() { return environment_owner.make_rid(memnew(Environment)); }

// Like the setters that follow, it looks the record up and stores what it is given, without
// checking the values or drawing anything. A RID that isn't an environment changes nothing.
void RasterizerSceneGLES::environment_set_background(const RID &p_env, VisualServer::EnvironmentBG p_bg) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_mode = p_bg;
}

// Keeps the RID and doesn't look it up, so whoever draws the sky must be ready for one that is no
// longer valid.
void RasterizerSceneGLES::environment_set_sky(const RID &p_env, const RID &p_sky) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_sky = p_sky;
}

void RasterizerSceneGLES::environment_set_sky_custom_fov(const RID &p_env, float p_scale) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_sky_custom_fov = p_scale;
}

void RasterizerSceneGLES::environment_set_sky_orientation(const RID &p_env, const Basis &p_orientation) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_sky_orientation = p_orientation;
}

void RasterizerSceneGLES::environment_set_bg_color(const RID &p_env, const Color &p_color) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_color = p_color;
}

void RasterizerSceneGLES::environment_set_bg_energy(const RID &p_env, float p_energy) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_energy = p_energy;
}

// Any number is accepted, including the -1 that environment_get_canvas_max_layer returns on
// failure.
void RasterizerSceneGLES::environment_set_canvas_max_layer(const RID &p_env, int p_max_layer) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_canvas_max_layer = p_max_layer;
}

// The three values are replaced together; a caller that wants to change one has to pass the other
// two again.
void RasterizerSceneGLES::environment_set_ambient_light(const RID &p_env, const Color &p_color, float p_energy, float p_sky_contribution) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->ambient_light_color = p_color;
	env->ambient_light_energy = p_energy;
	env->ambient_light_sky_contribution = p_sky_contribution;
}

void RasterizerSceneGLES::environment_set_camera_feed_id(const RID &p_env, int p_camera_feed_id) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->background_camera_feed_id = p_camera_feed_id;
}

void RasterizerSceneGLES::environment_set_dof_blur_near(const RID &p_env, bool p_enable, float p_distance, float p_transition,
		float p_far_amount, VisualServer::EnvironmentDOFBlurQuality p_quality) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	// Filled by position. Three of the values are floats in a row, so changing the order of the
	// fields would mix them up without an error. p_far_amount goes to the near blur here, in spite
	// of its name.
	env->dof_blur_near = { p_enable, p_distance, p_transition, p_far_amount, p_quality };
}

void RasterizerSceneGLES::environment_set_dof_blur_far(const RID &p_env, bool p_enable, float p_distance, float p_transition,
		float p_far_amount, VisualServer::EnvironmentDOFBlurQuality p_quality) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	// In the same order as the near blur; the two are switched on independently of each other.
	env->dof_blur_far = { p_enable, p_distance, p_transition, p_far_amount, p_quality };
}

// The levels are kept as the one integer they come in. Note that p_bloom_threshold goes to
// glow_bloom, while glow_hdr_threshold comes from p_hdr_bleed_threshold.
void RasterizerSceneGLES::environment_set_glow(const RID &p_env, bool p_enable, int p_level_flags, float p_intensity, float p_strength,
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

// Sets the tone curve and the automatic exposure in one go. p_auto_exp_grey is kept as
// auto_exposure_scale, and nothing makes sure that the least luminance is below the greatest.
void RasterizerSceneGLES::environment_set_tonemap(const RID &p_env, VisualServer::EnvironmentToneMapper p_tone_mapper, float p_exposure,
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

// The ramp is kept as a RID and not looked up; an invalid one is stored just the same.
void RasterizerSceneGLES::environment_set_adjustment(
		const RID &p_env, bool p_enable, float p_brightness, float p_contrast, float p_saturation, const RID &p_ramp) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->adjustment_enabled = p_enable;
	env->adjustment_brightness = p_brightness;
	env->adjustment_contrast = p_contrast;
	env->adjustment_saturation = p_saturation;
	env->adjustment_color_correction = p_ramp;
}

// The number of steps isn't limited here, so the code that marches along them has to cope with any
// value.
void RasterizerSceneGLES::environment_set_ssr(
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

// There are two pairs of radius and intensity, which are easily swapped in a call as all four are
// floats. p_bilateral_sharpness is kept as ssao_edge_sharpness.
void RasterizerSceneGLES::environment_set_ssao(const RID &p_env, bool p_enable, float p_radius, float p_intensity, float p_radius2,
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

// Sets the switch and colors of the fog. Depth and height have switches of their own, which this
// leaves as they are.
void RasterizerSceneGLES::environment_set_fog(
		const RID &p_env, bool p_enable, const Color &p_color, const Color &p_sun_color, float p_sun_amount) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->fog_enabled = p_enable;
	env->fog_color = p_color;
	env->fog_sun_color = p_sun_color;
	env->fog_sun_amount = p_sun_amount;
}

// Changes neither fog_enabled nor the height fog. The curve for transmission is stored even while
// p_transmit is false.
void RasterizerSceneGLES::environment_set_fog_depth(const RID &p_env, bool p_enable, float p_depth_begin, float p_depth_end,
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

// The two heights are stored as given, so the minimum may be above the maximum.
void RasterizerSceneGLES::environment_set_fog_height(
		const RID &p_env, bool p_enable, float p_min_height, float p_max_height, float p_height_curve) {
	Environment *env = environment_owner.getornull(p_env);
	FAIL_IF(!env);
	env->fog_height_enabled = p_enable;
	env->fog_height_min = p_min_height;
	env->fog_height_max = p_max_height;
	env->fog_height_curve = p_height_curve;
}

VisualServer::EnvironmentBG RasterizerSceneGLES::environment_get_background(const RID &p_env) {
	const Environment *env = environment_owner.getornull(p_env);
	// ENV_BG_MAX is no real mode, so callers can tell an unknown environment from one with any
	// background.
	FAIL_IF_V(!env, VisualServer::ENV_BG_MAX);
	return VisualServer::EnvironmentBG(env->background_mode);
}

int RasterizerSceneGLES::environment_get_canvas_max_layer(const RID &p_env) {
	const Environment *env = environment_owner.getornull(p_env);
	// For an unknown environment. A caller can't tell it from a stored -1.
	FAIL_IF_V(!env, -1);
	return env->background_canvas_max_layer;
}
