// Draws what lights see into maps of shadows: depths, or moments of them that are blurred afterwards.
#include "drivers/gles3/rasterizer_scene_gles3.h"

using Program = SceneShaderGLES3;

const float *RasterizerSceneGLES3::_get_far_moments() const {
	static constexpr float FAR[] = { 1, 1, 1, 1 };
	static constexpr float FAR_QUANTIZED[] = { 1, 0.99755993, 0.89343751, 0 };
	return shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL ? FAR_QUANTIZED : FAR;
}

bool RasterizerSceneGLES3::_require_moment_maps(MomentMaps &r_maps, int p_size, const char *p_error) const {
	const GLenum format = shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL ? GL_RGBA16F : GL_RGBA32F;
	if (r_maps.size == p_size && r_maps.format == format) {
		return false;
	}
	r_maps = MomentMaps();
	r_maps.size = p_size;
	r_maps.format = format;
	gl::BindRenderbuffer(GL_RENDERBUFFER, r_maps.msm_depth.make());
	gl::RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, p_size, p_size);
	gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::Disable(GL_SCISSOR_TEST);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	const auto make = [&](FramebufferName &r_fbo, TextureName &r_texture) {
		gl::BindTexture(GL_TEXTURE_2D, r_texture.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, format, p_size, p_size, 0, GL_RGBA, GL_FLOAT, nullptr);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
		gl::BindFramebuffer(GL_FRAMEBUFFER, r_fbo.make());
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, r_texture, 0);
		if (&r_fbo == &r_maps.msm_fbo) {
			gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, r_maps.msm_depth);
		}
		if (gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) {
			PRINT_ERROR(p_error);
			return;
		}
		gl::ClearBufferfv(GL_COLOR, 0, _get_far_moments());
	};
	make(r_maps.msm_fbo, r_maps.msm_color);
	make(r_maps.msm_blur_fbo[0], r_maps.msm_blur_color[0]);
	make(r_maps.msm_blur_fbo[1], r_maps.msm_blur_color[1]);
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
	return true;
}

void RasterizerSceneGLES3::_choose_shadow_maps(ShadowAtlas *r_atlas) {
	const bool is_msm = _msm_in_use();
	const bool is_new = is_msm && _require_moment_maps(r_atlas->moments, r_atlas->size, "atlas msm shadow framebuffer status invalid");
	if (shadow_filter_mode < SHADOW_FILTER_MSM_NORMAL) {
		r_atlas->moments = MomentMaps();
	}
	if (std::exchange(r_atlas->uses_moments, is_msm) == is_msm && !is_new) {
		return;
	}
	for (ShadowAtlas::Quadrant &quadrant : r_atlas->quadrants) {
		for (ShadowAtlas::Quadrant::Shadow &shadow : quadrant.shadows) {
			shadow.version = ShadowAtlas::NO_VERSION;
		}
	}
}

void RasterizerSceneGLES3::update_shadow_filter_mode() {
	shadow_filter_mode = shadow_filter_mode_setting;
	if (shadow_filter_mode < SHADOW_FILTER_MSM_NORMAL) {
		directional_shadow.moments = MomentMaps();
	}
}

int RasterizerSceneGLES3::get_directional_light_shadow_size(const RID &p_light_instance) {
	FAIL_IF_V(directional_shadow.light_count == 0, 0);
	const LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF_V(!light_instance, 0);
	const int size = directional_shadow.light_count == 1 ? directional_shadow.size : directional_shadow.size / 2;
	return light_instance->light_ptr->directional_shadow_mode == VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL ? size : size / 2;
}

bool RasterizerSceneGLES3::_setup_directional_shadow(LightInstance *r_light, int p_pass, ShadowPass &r_pass) {
	FAIL_INDEX_V(p_pass, 4, false);
	if (directional_shadow.size == 0) {
		return false;
	}
	if (r_light->last_scene_shadow_pass != scene_pass) {
		r_light->last_scene_shadow_pass = scene_pass;
		r_light->light_directional_index = directional_shadow.current_light++;
		const int size = directional_shadow.size;
		const int index = r_light->light_directional_index;
		Rect2 &rect = r_light->directional_rect;
		switch (directional_shadow.light_count) {
			case 1: rect = Rect2(0, 0, size, size); break;
			case 2: rect = Rect2(0, index == 1 ? size / 2 : 0, size, size / 2); break;
			default: rect = Rect2(index & 1 ? size / 2 : 0, index & 2 ? size / 2 : 0, size / 2, size / 2); break;
		}
	}
	const Rect2 rect = _get_split_rect(r_light, p_pass);
	r_pass.x = rect.position.x;
	r_pass.y = rect.position.y;
	r_pass.width = rect.size.x;
	r_pass.height = rect.size.y;
	const float *param = r_light->light_ptr->param;
	const float bias_mult =
			(r_light->shadow_transform[p_pass].bias_scale - 1) * param[VisualServer::LIGHT_PARAM_SHADOW_BIAS_SPLIT_SCALE] + 1;
	r_pass.bias = param[VisualServer::LIGHT_PARAM_SHADOW_BIAS] * bias_mult;
	r_pass.normal_bias = param[VisualServer::LIGHT_PARAM_SHADOW_NORMAL_BIAS] * bias_mult;
	r_pass.fbo = directional_shadow.fbo;
	if (_msm_in_use()) {
		_require_moment_maps(directional_shadow.moments, directional_shadow.size, "Directional msm shadow framebuffer status invalid");
		r_pass.fbo = directional_shadow.moments.msm_fbo;
	}
	return true;
}

static bool _is_cube(const RasterizerStorageGLES3::Light *p_light) {
	return p_light->type == VisualServer::LIGHT_OMNI && p_light->omni_shadow_mode == VisualServer::LIGHT_OMNI_SHADOW_CUBE;
}

// Of what an omni light sees: the second one is behind it.
static Rect2 _get_half(const RasterizerStorageGLES3::Light *p_light, Rect2 p_slot, int p_half) {
	const int axis = p_light->omni_shadow_detail == VisualServer::LIGHT_OMNI_SHADOW_DETAIL_HORIZONTAL;
	const int size = int(p_slot.size[axis]) / 2;
	p_slot.size[axis] = size;
	p_slot.position[axis] += size * p_half;
	return p_slot;
}

bool RasterizerSceneGLES3::_setup_local_shadow(const LightInstance *p_light, const RID &p_shadow_atlas, int p_pass, ShadowPass &r_pass) {
	const ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_shadow_atlas);
	FAIL_IF_V(!shadow_atlas, false);
	if (!shadow_atlas->shadow_owners.has(p_light->self)) {
		return false;
	}
	const bool is_msm = _msm_in_use();
	const Storage::Light *light = p_light->light_ptr;
	const float *param = light->param;
	Rect2 rect = shadow_atlas->get_slot_rect(shadow_atlas->shadow_owners[p_light->self]);
	r_pass.fbo = is_msm ? shadow_atlas->moments.msm_fbo : shadow_atlas->fbo;
	if (_is_cube(light)) {
		FAIL_INDEX_V(p_pass, 6, false);
		FAIL_IF_V(shadow_cubemaps.empty(), false);
		// The largest one that isn't larger than the slot.
		uint32_t index = shadow_cubemaps.size() - 1;
		while (index > 0 && shadow_cubemaps[index - 1].size <= rect.size.x) {
			--index;
		}
		r_pass.cube_map = &shadow_cubemaps[index];
		r_pass.fbo = is_msm ? r_pass.cube_map->msm_fbo[p_pass] : r_pass.cube_map->fbo[p_pass];
		rect = Rect2(0, 0, r_pass.cube_map->size, r_pass.cube_map->size);
	} else {
		r_pass.bias = param[VisualServer::LIGHT_PARAM_SHADOW_BIAS];
		if (light->type == VisualServer::LIGHT_OMNI) {
			FAIL_INDEX_V(p_pass, 2, false);
			rect = _get_half(light, rect, p_pass);
			r_pass.paraboloid_side = p_pass == 0 ? 1 : -1;
		} else {
			r_pass.normal_bias = param[VisualServer::LIGHT_PARAM_SHADOW_NORMAL_BIAS];
		}
	}
	r_pass.x = rect.position.x;
	r_pass.y = rect.position.y;
	r_pass.width = rect.size.x;
	r_pass.height = rect.size.y;
	return true;
}

void RasterizerSceneGLES3::render_shadow(
		const RID &p_light_instance, const RID &p_shadow_atlas, int p_pass, InstanceBase **p_cull_result, int p_cull_count) {
	++render_pass;
	directional_light = nullptr;
	LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	const Storage::Light *light = light_instance->light_ptr;
	const bool is_directional = light->type == VisualServer::LIGHT_DIRECTIONAL;
	ShadowPass shadow;
	if (is_directional ? !_setup_directional_shadow(light_instance, p_pass, shadow)
					   : !_setup_local_shadow(light_instance, p_shadow_atlas, p_pass, shadow)) {
		return;
	}
	const LightInstance::ShadowTransform &camera = light_instance->shadow_transform[is_directional ? p_pass : 0];
	// Maps outlive the view that they are drawn for.
	const VisualServer::ViewportDebugDraw debug_draw = std::exchange(state.debug_draw, VisualServer::VIEWPORT_DEBUG_DRAW_DISABLED);
	const bool is_msm = _msm_in_use();

	state.used_depth_prepass = false;
	render_list.clear();
	_fill_render_list(p_cull_result, p_cull_count, true, true);
	render_list.sort_by_depth();

	gl::BindFramebuffer(GL_FRAMEBUFFER, shadow.fbo);
	gl::Viewport(shadow.x, shadow.y, shadow.width, shadow.height);
	gl::Scissor(shadow.x, shadow.y, shadow.width, shadow.height);
	gl::Disable(GL_BLEND);
	gl::Enable(GL_DEPTH_TEST);
	gl::DepthFunc(GL_LEQUAL);
	gl::DepthMask(GL_TRUE);
	gl::ColorMask(is_msm, is_msm, is_msm, is_msm);
	gl::Enable(GL_SCISSOR_TEST);
	gl::ClearDepth(1);
	gl::Clear(GL_DEPTH_BUFFER_BIT);
	if (is_msm) {
		gl::ClearBufferfv(GL_COLOR, 0, _get_far_moments());
	}
	gl::Disable(GL_SCISSOR_TEST);

	SceneDataUBO &data = state.ubo_data;
	data.z_offset = shadow.bias;
	data.z_slope_scale = shadow.normal_bias;
	data.shadow_dual_paraboloid_render_side = shadow.paraboloid_side;
	data.shadow_dual_paraboloid_render_zfar = light->param[VisualServer::LIGHT_PARAM_RANGE];
	data.opaque_prepass_threshold = 0.1;
	_setup_environment_data(nullptr, camera.camera, camera.transform);

	Program &shader = state.scene_shader;
	shader.set_conditional(Program::RENDER_DEPTH, true);
	shader.set_conditional(Program::RENDER_DEPTH_DUAL_PARABOLOID, shadow.paraboloid_side != 0);
	_set_msm_conditionals(true);
	// It is for those who read the map.
	shader.set_conditional(Program::SHADOW_MODE_PCF_13, false);
	Pass pass;
	pass.view_transform = camera.transform;
	pass.projection = camera.camera;
	pass.reverse_cull = (shadow.paraboloid_side < 0) != light->reverse_cull_face;
	pass.shadow = true;
	_draw_render_list(render_list.elements.ptr(), render_list.element_count, pass);
	_set_msm_conditionals(false);
	shader.set_conditional(Program::RENDER_DEPTH, false);
	shader.set_conditional(Program::RENDER_DEPTH_DUAL_PARABOLOID, false);
	state.debug_draw = debug_draw;

	if (shadow.cube_map && p_pass == 5) {
		_copy_cube_to_atlas(light_instance, shadow_atlas_owner.getornull(p_shadow_atlas), *shadow.cube_map);
	}
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
}

void RasterizerSceneGLES3::_copy_cube_to_atlas(const LightInstance *p_light, const ShadowAtlas *p_atlas, const ShadowCubeMap &p_cube_map) {
	using CubeProgram = CubeToDpShaderGLES3;
	const bool is_msm = _msm_in_use();
	const Storage::Light *light = p_light->light_ptr;
	gl::BindFramebuffer(GL_FRAMEBUFFER, is_msm ? p_atlas->moments.msm_fbo : p_atlas->fbo);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, is_msm ? p_cube_map.msm_cubemap : p_cube_map.cubemap);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	// Without the test no depths would be written.
	gl::Enable(GL_DEPTH_TEST);
	gl::DepthMask(GL_TRUE);

	CubeProgram &shader = state.cube_to_dp_shader;
	shader.set_conditional(CubeProgram::SHADOW_MODE_MSM, is_msm);
	shader.set_conditional(CubeProgram::SHADOW_MODE_MSM_NORMAL, is_msm && shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL);
	shader.bind();
	const CameraMatrix &camera = p_light->shadow_transform[0].camera;
	shader.set_uniform(CubeProgram::Z_NEAR, camera.get_z_near());
	shader.set_uniform(CubeProgram::Z_FAR, camera.get_z_far());
	shader.set_uniform(CubeProgram::BIAS, light->param[VisualServer::LIGHT_PARAM_SHADOW_BIAS]);
	const Rect2 slot = p_atlas->get_slot_rect(p_atlas->shadow_owners[p_light->self]);
	for (int i = 0; i < 2; ++i) {
		const Rect2 half = _get_half(light, slot, i);
		gl::Viewport(half.position.x, half.position.y, half.size.x, half.size.y);
		gl::Scissor(half.position.x, half.position.y, half.size.x, half.size.y);
		gl::Enable(GL_SCISSOR_TEST);
		gl::Clear(GL_DEPTH_BUFFER_BIT);
		gl::Disable(GL_SCISSOR_TEST);
		shader.set_uniform(CubeProgram::Z_FLIP, i == 1);
		storage->draw_quad();
	}
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
}

void RasterizerSceneGLES3::hvk_render_msm(const RID &p_light_instance, const RID &p_shadow_atlas) {
	if (!_msm_in_use()) {
		return;
	}
	const LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	const MomentMaps *maps = &directional_shadow.moments;
	Rect2 rect = light_instance->directional_rect;
	if (light_instance->light_ptr->type != VisualServer::LIGHT_DIRECTIONAL) {
		const ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_shadow_atlas);
		FAIL_IF(!shadow_atlas);
		if (!shadow_atlas->shadow_owners.has(p_light_instance)) {
			return;
		}
		maps = &shadow_atlas->moments;
		rect = shadow_atlas->get_slot_rect(shadow_atlas->shadow_owners[p_light_instance]);
	}
	if (maps->size == 0) {
		// Nothing was drawn.
		return;
	}

	using BlurProgram = MsmBlurShaderGLES3;
	BlurProgram &shader = state.msm_blur_shader;
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	gl::Disable(GL_DEPTH_TEST);
	gl::ActiveTexture(GL_TEXTURE0);
	// The light has but a part of the map.
	gl::Viewport(0, 0, maps->size, maps->size);
	gl::Scissor(rect.position.x, rect.position.y, rect.size.x, rect.size.y);
	gl::Enable(GL_SCISSOR_TEST);
	for (int i = 0; i < 2; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, maps->msm_blur_fbo[i]);
		gl::BindTexture(GL_TEXTURE_2D, i == 0 ? maps->msm_color : maps->msm_blur_color[0]);
		shader.set_conditional(BlurProgram::MSM_BLUR_HORIZONTAL, i == 0);
		shader.bind();
		shader.set_uniform(BlurProgram::BLUR_SIZE, msm_shadow_blur_size + 1);
		storage->draw_quad();
	}
	gl::Disable(GL_SCISSOR_TEST);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
}
