// A view from its environment to the finished picture.
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "drivers/gles_common/linear_color.h"

using Program = SceneShaderGLES3;
using RenderTarget = RasterizerStorageGLES3::RenderTarget;

// False without a render target, so that callers needn't check for one.
static bool _has_flag(const RenderTarget *p_rt, RasterizerStorage::RenderTargetFlags p_flag) { return p_rt && p_rt->flags[p_flag]; }

// Depths and marks; the colour comes later.
static void _clear_depth() {
	// A clear obeys the write masks, and a material drawn earlier may have left depth writes off.
	gl::DepthMask(GL_TRUE);
	gl::StencilMask(0xFFFFFFFF);
	gl::ClearDepth(1);
	gl::ClearStencil(0);
	gl::Clear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
}

// Probes draw into one side of the shared cube map, other views into the scene buffers or, without
// those, into the first mip map of the effects. On false the target may be half filled in, so the
// caller must stop.
bool RasterizerSceneGLES3::_choose_target(
		const Environment *p_env, const ReflectionProbeInstance *p_probe, int p_side, ViewTarget &r_target) {
	if (p_probe) {
		const ReflectionAtlas *ref_atlas = reflection_atlas_owner.getornull(p_probe->atlas);
		FAIL_IF_V(!ref_atlas, false);
		FAIL_INDEX_V(p_side, 6, false);
		const ReflectionCubeMap &map = _require_reflection_cubemap(ref_atlas);
		r_target = { map.fbo[p_side], map.size, map.size };
		return true;
	}
	RenderTarget *rt = storage->get_current_rt();
	FAIL_IF_V(!rt, false);
	const bool has_effects = p_env &&
			(used_sss || p_env->ssao_enabled || p_env->ss_reflections_enabled || p_env->dof_blur_far.enabled ||
					p_env->dof_blur_near.enabled);
	r_target.width = rt->width;
	r_target.height = rt->height;
	// Extra attachments are written only if an effect wants them and the target has them ready.
	// Transparent targets, overdraw and the backgrounds that keep an earlier picture go without.
	r_target.use_mrt = has_effects && rt->scene_buffers.active && rt->scene_buffers.effects_active &&
			!_has_flag(rt, RasterizerStorage::RENDER_TARGET_TRANSPARENT) &&
			!_has_flag(rt, RasterizerStorage::RENDER_TARGET_NO_3D_EFFECTS) && debug_draw != VisualServer::VIEWPORT_DEBUG_DRAW_OVERDRAW &&
			p_env->background_mode != VisualServer::ENV_BG_CANVAS && p_env->background_mode != VisualServer::ENV_BG_KEEP &&
			!rt->hvk_3dvision_state;
	if (rt->scene_buffers.active) {
		r_target.fbo = rt->scene_buffers.fbo;
		return true;
	}
	if (!storage->require_mip_maps(rt)) {
		static bool is_reported = false;
		// The exchange hands back the old value, so the message appears once although every later
		// call fails as well.
		if (!std::exchange(is_reported, true)) {
			PRINT_ERROR("Can't use canvas background mode in a render target configured without sampling");
		}
		return false;
	}
	r_target.fbo = rt->effects.mip_maps[0].sizes[0].fbo;
	return true;
}

// Draws what is already in the render list from a light's point of view. It neither fills nor
// sorts the list, so the caller must have done so. A paraboloid side of 0 means an ordinary
// projection.
void RasterizerSceneGLES3::_draw_casters(const ShadowPass &p_pass) {
	directional_light = nullptr;
	state.used_depth_prepass = false;
	SceneDataUBO &data = state.ubo_data;
	// These values share one block with the normal view, which is why render_scene sets them again
	// for itself. They have to be in place before _setup_environment_data.
	data.z_offset = p_pass.bias;
	data.z_slope_scale = p_pass.normal_bias;
	data.shadow_dual_paraboloid_render_side = p_pass.paraboloid_side;
	data.shadow_dual_paraboloid_render_zfar = p_pass.range;
	data.opaque_prepass_threshold = 0.1;
	_setup_environment_data(nullptr, p_pass.projection, p_pass.view_transform);

	Program &shader = state.scene_shader;
	shader.set_conditional(Program::RENDER_DEPTH, true);
	shader.set_conditional(Program::RENDER_DEPTH_DUAL_PARABOLOID, p_pass.paraboloid_side != 0);
	_set_msm_conditionals(shader, true);
	// Only who reads a shadow map smooths it.
	shader.set_conditional(Program::SHADOW_MODE_PCF_13, false);
	Pass pass;
	pass.view_transform = p_pass.view_transform;
	pass.projection = p_pass.projection;
	pass.reverse_cull = p_pass.reverse_cull;
	pass.shadow = true;
	_draw_render_list(render_list.elements.ptr(), render_list.elements.size(), pass);
	// The scene shader serves every pass, so a switch left on here would turn the next colour pass
	// into a depth pass.
	_set_msm_conditionals(shader, false);
	shader.set_conditional(Program::RENDER_DEPTH, false);
	shader.set_conditional(Program::RENDER_DEPTH_DUAL_PARABOLOID, false);
}

// Lays down the depths of the scene before any colour, so that the colour pass shades fewer hidden
// pixels. It relies on a render target with active scene buffers, which render_scene checks before
// the call.
void RasterizerSceneGLES3::_draw_depth_prepass(InstanceBase **p_instances, int p_count, const Pass &p_pass) {
	const RenderTarget *rt = storage->get_current_rt();
	gl::Disable(GL_BLEND);
	gl::Enable(GL_DEPTH_TEST);
	gl::Disable(GL_SCISSOR_TEST);
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->scene_buffers.fbo);
	gl::DrawBuffer(GL_NONE);
	gl::Viewport(0, 0, rt->width, rt->height);
	gl::ColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
	// The only depth clear of such a view: _begin_target sees used_depth_prepass and leaves these
	// depths alone.
	_clear_depth();

	_fill_render_list(p_instances, p_count, true, false);
	render_list.sort_by_key();
	state.scene_shader.set_conditional(Program::RENDER_DEPTH, true);
	// Marked as a shadow pass on a copy; the caller goes on to draw colours with its own.
	Pass pass = p_pass;
	pass.shadow = true;
	_draw_render_list(render_list.elements.ptr(), render_list.elements.size(), pass);
	state.scene_shader.set_conditional(Program::RENDER_DEPTH, false);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);

	// Contact shadows read the depths while the lit surfaces are being drawn, so the texture must
	// be resolved and bound before that.
	if (state.used_contact_shadows) {
		_resolve_depth_texture();
		_bind_depth_texture();
	}
	// The lights, reflections and render list set up next belong to the colour pass and must not
	// share the number of the prepass.
	++render_pass;
	state.used_depth_prepass = true;
}

// Whoever draws first clears the target, and so answers what the server asked for.
Color RasterizerSceneGLES3::_get_background_color(const Environment *p_env, bool p_is_probe) {
	RasterizerStorageGLES3::Frame &frame = storage->frame;
	// Taken back before any return, so the request counts as answered even where its colour is not
	// used.
	const bool is_requested = std::exchange(frame.clear_request, false);
	const Color nothing(0, 0, 0, 0);
	// Overdraw adds up from zero, and a transparent target must start without coverage. The flag
	// belongs to the render target, so a probe drawn meanwhile ignores it.
	if (debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_OVERDRAW ||
			(_has_flag(storage->get_current_rt(), RasterizerStorage::RENDER_TARGET_TRANSPARENT) && !p_is_probe)) {
		return nothing;
	}
	// Without an environment the view behaves as with a plain clear colour, which is zero unless
	// the server has asked for one.
	switch (p_env ? p_env->background_mode : int(VisualServer::ENV_BG_CLEAR_COLOR)) {
		case VisualServer::ENV_BG_CLEAR_COLOR: return is_requested ? srgb_to_linear(frame.clear_request_color) : nothing;
		case VisualServer::ENV_BG_COLOR:
		case VisualServer::ENV_BG_COLOR_SKY:
		case VisualServer::ENV_BG_CANVAS: return srgb_to_linear(p_env->background_color);
		default: return nothing;
	}
}

// What was drawn in 2D so far.
void RasterizerSceneGLES3::_draw_canvas_background() {
	const RenderTarget *rt = storage->get_current_rt();
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, rt->color);
	CopyShaderGLES3 &copy = storage->shaders.copy;
	copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, true);
	// The scene is drawn in linear light, so the 2D picture is converted unless the target already
	// holds linear colours.
	copy.set_conditional(CopyShaderGLES3::SRGB_TO_LINEAR, !_has_flag(rt, RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR));
	// The finished picture is flipped once more.
	copy.set_conditional(CopyShaderGLES3::V_FLIP, _has_flag(rt, RasterizerStorage::RENDER_TARGET_VFLIP));
	copy.bind();
	_draw_background_picture();
	copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, false);
	copy.set_conditional(CopyShaderGLES3::SRGB_TO_LINEAR, false);
	copy.set_conditional(CopyShaderGLES3::V_FLIP, false);
}

// Once more for each sun: the program knows one at a time.
void RasterizerSceneGLES3::_draw_lit(const RenderList::Order *p_elements, int p_count, Pass &r_pass, const Transform &p_camera_inverse) {
	// With no sun the elements are drawn once. With three they are drawn three times: the first
	// draw carries the other light, the second and third are blended on top. The pass is used
	// again for transparent elements, so directional_add has to be reset on entry.
	directional_light = nullptr;
	r_pass.directional_add = false;
	if (state.directional_light_count == 0) {
		_draw_render_list(p_elements, p_count, r_pass);
		return;
	}
	for (int i = 0; i < state.directional_light_count && p_count > 0; ++i) {
		if (i > 0) {
			r_pass.directional_add = true;
			// The first sun uses the blending the caller has set; only the further ones need it
			// forced on.
			gl::Enable(GL_BLEND);
		}
		_setup_directional_light_data(i, p_camera_inverse, r_pass.directional_shadows);
		_draw_render_list(p_elements, p_count, r_pass);
	}
}

// Copies the depths out of the scene buffers into the render target's own depth texture, at most
// once per view, since render_scene resets the flag. It leaves framebuffer 0 bound, so whoever
// draws next has to bind a target again.
void RasterizerSceneGLES3::_resolve_depth_texture() {
	const RenderTarget *rt = storage->get_current_rt();
	if (state.prepared_depth_texture || !rt || !rt->scene_buffers.active) {
		return;
	}
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->scene_buffers.fbo);
	gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
	gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, rt->fbo);
	// Depth can only be blitted with nearest filtering, and both rectangles are equal because a
	// multisampled source allows no scaling.
	gl::BlitFramebuffer(0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, GL_DEPTH_BUFFER_BIT, GL_NEAREST);
	gl::BindFramebuffer(GL_FRAMEBUFFER, 0);
	state.prepared_depth_texture = true;
}

void RasterizerSceneGLES3::_bind_depth_texture() {
	if (!state.bound_depth_texture) {
		// Binding without resolving first would hand materials the depths of an earlier picture.
		FAIL_IF(!state.prepared_depth_texture);
		_bind_texture(UNIT_DEPTH_TEXTURE, GL_TEXTURE_2D, storage->frame.current_rt->depth);
		state.bound_depth_texture = true;
	}
}

// Null for an atlas that nothing reads.
void RasterizerSceneGLES3::_bind_atlases(const ShadowAtlas *p_shadow_atlas, const ReflectionAtlas *p_reflection_atlas) {
	if (p_shadow_atlas) {
		// Moments are read as plain colours. The depth map is compared in the sampler instead, so
		// it needs a compare mode, and each lookup returns how far the reference is nearer than
		// the stored depth.
		if (_msm_in_use()) {
			_bind_texture(UNIT_SHADOW_ATLAS_MSM, GL_TEXTURE_2D, p_shadow_atlas->moments.msm_color);
		} else {
			_bind_texture(UNIT_SHADOW_ATLAS, GL_TEXTURE_2D, p_shadow_atlas->map.depth);
			gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_MODE, GL_COMPARE_REF_TO_TEXTURE);
			gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_COMPARE_FUNC, GL_LESS);
		}
		state.ubo_data.shadow_atlas_pixel_size[0] = state.ubo_data.shadow_atlas_pixel_size[1] = 1.0f / p_shadow_atlas->size;
	}
	if (p_reflection_atlas && p_reflection_atlas->size > 0) {
		_bind_texture(UNIT_REFLECTION_ATLAS, GL_TEXTURE_2D, p_reflection_atlas->color);
	}
}

bool RasterizerSceneGLES3::_have_contact_shadows(const RID *p_lights, int p_count) const {
	bool have_any = false;
	for (int i = 0; i < p_count; ++i) {
		// Lights beyond the limit are not looked at, so contact shadows on them alone don't cause
		// a prepass.
		BREAK_IF(i >= state.max_lights);
		const LightInstance *li = light_instance_owner.getornull(p_lights[i]);
		have_any |= li && li->light_ptr->param[VisualServer::LIGHT_PARAM_CONTACT_SHADOW_SIZE] > 0.00001f;
	}
	return have_any;
}

// Everything in it is cleared but the colours.
void RasterizerSceneGLES3::_begin_target(const ViewTarget &p_target) {
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_target.fbo);
	gl::Viewport(0, 0, p_target.width, p_target.height);
	state.scene_shader.set_conditional(Program::USE_MULTIPLE_RENDER_TARGETS, p_target.use_mrt);
	if (p_target.use_mrt) {
		constexpr GLenum BUFFERS[] = { GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1, GL_COLOR_ATTACHMENT2, GL_COLOR_ATTACHMENT3,
			GL_COLOR_ATTACHMENT4, GL_COLOR_ATTACHMENT5 };
		constexpr float NOTHING[4] = {};
		// The sixth attachment is used only with subsurface scattering. The loop starts at 1
		// because attachment 0 gets its colour from _draw_background.
		const int count = used_sss ? 6 : 5;
		gl::DrawBuffers(count, BUFFERS);
		for (int i = 1; i < count; ++i) {
			gl::ClearBufferfv(GL_COLOR, i, NOTHING);
		}
	} else {
		gl::DrawBuffer(GL_COLOR_ATTACHMENT0);
	}
	// After a prepass the depths are already there, and clearing them would undo it.
	if (!state.used_depth_prepass) {
		_clear_depth();
	}
}

// All of it that lies behind the scene; the sky comes after what hides it.
void RasterizerSceneGLES3::_draw_background(const Environment *p_env, const ReflectionProbeInstance *p_probe) {
	const int background = p_env ? p_env->background_mode : int(VisualServer::ENV_BG_CLEAR_COLOR);
	// Asked for even when the old picture is kept, since this also takes back the server's clear
	// request.
	const Color background_color = _get_background_color(p_env, p_probe);
	if (background != VisualServer::ENV_BG_KEEP) {
		// Reads four floats from here on, so the colour's r, g, b and a must lie next to each
		// other in this order.
		gl::ClearBufferfv(GL_COLOR, 0, &background_color.r);
	}
	if (background == VisualServer::ENV_BG_CANVAS && !p_probe && storage->get_current_rt()) {
		_draw_canvas_background();
	} else if (background == ENV_BG_CAMERA_FEED) {
		CopyShaderGLES3 &copy = storage->shaders.copy;
		copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, true);
		copy.set_conditional(CopyShaderGLES3::SRGB_TO_LINEAR, true);
		_draw_camera_background(copy, CopyShaderGLES3::YCBCR_TO_SRGB, p_env->background_camera_feed_id);
		copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, false);
		copy.set_conditional(CopyShaderGLES3::SRGB_TO_LINEAR, false);
	}
}

// Draws one view in a fixed order: atlases and scene data, an optional depth prepass, lights and
// render list, target and background, opaque elements, sky, screen copies or effects, transparent
// elements, and post-processing. Each stage uses what the one before has left in the state, the
// bound framebuffer or the depth buffer, so stages can't be swapped freely. A view for a probe
// skips the prepass, the screen copies and the post-processing.
void RasterizerSceneGLES3::render_scene(const Transform &p_cam_transform, const CameraMatrix &p_cam_projection, bool,
		InstanceBase **p_cull_result, int p_cull_count, RID *p_light_cull_result, int p_light_cull_count,
		RID *p_reflection_probe_cull_result, int p_reflection_probe_cull_count, const RID &p_environment, const RID &p_shadow_atlas,
		const RID &p_reflection_atlas, const RID &p_reflection_probe, int p_reflection_probe_pass) {
	++render_pass;
	storage->info.render.object_count += p_cull_count;
	const Environment *env = environment_owner.getornull(p_environment);
	const ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_shadow_atlas);
	const ReflectionAtlas *reflection_atlas = reflection_atlas_owner.getornull(p_reflection_atlas);
	const ReflectionProbeInstance *probe = reflection_probe_instance_owner.getornull(p_reflection_probe);
	const bool is_probe = p_reflection_probe.is_valid();
	RenderTarget *rt = storage->get_current_rt();
	SceneDataUBO &data = state.ubo_data;

	Pass pass;
	const int background = env ? env->background_mode : int(VisualServer::ENV_BG_CLEAR_COLOR);
	const bool shows_sky = background == VisualServer::ENV_BG_SKY || background == VisualServer::ENV_BG_COLOR_SKY;
	// An interior probe must not pick up light from outside.
	if (shows_sky && !(probe && probe->probe_ptr->interior)) {
		pass.sky = storage->require_sky(env->background_sky);
	}
	pass.view_transform = p_cam_transform;
	pass.projection = p_cam_projection;
	// Mirrored probes see everything the other way round.
	pass.reverse_cull = p_cam_transform.basis.determinant() < 0;
	pass.directional_shadows = shadow_atlas && shadow_atlas->size > 0;
	_bind_atlases(pass.directional_shadows ? shadow_atlas : nullptr, reflection_atlas);

	// A view that fills a probe takes no reflections from others.
	data.reflection_multiplier = is_probe ? 0 : 1;
	data.subsurface_scatter_width = subsurface_scatter_size;
	// Undoes what _draw_casters has left in the same block.
	data.z_offset = data.z_slope_scale = 0;
	data.shadow_dual_paraboloid_render_zfar = data.shadow_dual_paraboloid_render_side = 0;
	data.opaque_prepass_threshold = 0.99;
	if (rt) {
		data.viewport_size[0] = rt->width;
		data.viewport_size[1] = rt->height;
		data.screen_pixel_size[0] = 1.0f / rt->width;
		data.screen_pixel_size[1] = 1.0f / rt->height;
	}
	_setup_environment_data(env, p_cam_projection, p_cam_transform, is_probe);

	// With a prepass the visible surface meets its own depth again, so an equal depth has to pass.
	gl::DepthFunc(GL_LEQUAL);
	// These flags hold for a single view; the depth texture of the previous one must not pass for
	// this one.
	state.prepared_depth_texture = false;
	state.bound_depth_texture = false;
	state.used_depth_prepass = false;
	const bool can_use_effects = rt && rt->scene_buffers.active && !_has_flag(rt, RasterizerStorage::RENDER_TARGET_NO_3D_EFFECTS) &&
			debug_draw != VisualServer::VIEWPORT_DEBUG_DRAW_OVERDRAW && !is_probe;
	// Has to be known before the prepass, which reads it to decide whether to resolve the depths.
	// Contact shadows force a prepass even where the configuration does without.
	state.used_contact_shadows = _have_contact_shadows(p_light_cull_result, p_light_cull_count) && can_use_effects;
	if (can_use_effects && (storage->config.use_depth_prepass || state.used_contact_shadows)) {
		_draw_depth_prepass(p_cull_result, p_cull_count, pass);
	}

	// With the number that the pass has now.
	const Transform camera_inverse = p_cam_transform.affine_inverse();
	_setup_lights(p_light_cull_result, p_light_cull_count, camera_inverse, shadow_atlas);
	_setup_reflections(p_reflection_probe_cull_result, p_reflection_probe_cull_count, camera_inverse, reflection_atlas, env);
	// The prepass used the same list for its depth elements, so it can only be filled for colours
	// afterwards.
	_fill_render_list(p_cull_result, p_cull_count, false, false);

	gl::Disable(GL_SCISSOR_TEST);
	ViewTarget target;
	if (!_choose_target(env, probe, p_reflection_probe_pass, target)) {
		return;
	}
	_begin_target(target);
	_draw_background(env, probe);

	const bool is_transparent = _has_flag(rt, RasterizerStorage::RENDER_TARGET_TRANSPARENT);
	gl::BlendEquation(GL_FUNC_ADD);
	if (is_transparent) {
		// Alpha has a factor of its own so that coverage adds up properly: 0.5 drawn over nothing
		// leaves 0.5, where the colour factor would leave 0.25.
		gl::BlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
	} else {
		gl::BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
	}
	_set_enabled(GL_BLEND, is_transparent);
	render_list.sort_by_key();
	_draw_lit(render_list.elements.ptr(), render_list.elements.size(), pass, camera_inverse);

	// From here on only the colour is written; sky and transparent surfaces leave the effects'
	// attachments as the opaque ones made them.
	state.scene_shader.set_conditional(Program::USE_MULTIPLE_RENDER_TARGETS, false);
	if (target.use_mrt) {
		gl::DrawBuffer(GL_COLOR_ATTACHMENT0);
	}
	const bool is_overdraw = debug_draw == VisualServer::VIEWPORT_DEBUG_DRAW_OVERDRAW;
	// With a plain colour as background, the sky in the pass only lights the scene and is not
	// drawn.
	if (background == VisualServer::ENV_BG_SKY && pass.sky && (!rt || (!is_transparent && !is_overdraw))) {
		CopyShaderGLES3 &copy = storage->shaders.copy;
		copy.set_conditional(CopyShaderGLES3::DRAW_XR_CAMERA, xr_camera.is_drawn);
		if (xr_camera.is_drawn) {
			_bind_xr_window(state.xr_sky_ubo, BLOCK_XR_SKY);
		}
		_draw_sky(copy, pass.sky->panorama, p_cam_projection, p_cam_transform, env);
		copy.set_conditional(CopyShaderGLES3::DRAW_XR_CAMERA, false);
	}

	// Stands between opaque and transparent elements, so that transparent materials can read a
	// picture and depths that already hold everything opaque.
	if (!probe && rt) {
		if (target.use_mrt) {
			_render_screen_effects(env, p_cam_projection);
		} else if (rt->scene_buffers.active) {
			_copy_screen(target);
		}
		if (rt->scene_buffers.active && used_depth_texture) {
			_bind_depth_texture();
		}
		if (rt->scene_buffers.active && used_screen_texture) {
			_bind_texture(UNIT_SCREEN_TEXTURE, GL_TEXTURE_2D, rt->effects.mip_maps[0].color);
		}
	}

	gl::Enable(GL_BLEND);
	// The sky and the effects may have changed this state, and a material that draws next counts
	// on it.
	gl::DepthMask(GL_TRUE);
	gl::Enable(GL_DEPTH_TEST);
	gl::Disable(GL_SCISSOR_TEST);
	// Blending depends on the order, so what lies behind has to be drawn first.
	render_list.sort_alpha_by_reverse_depth_and_priority();
	pass.alpha_pass = true;
	_draw_lit(render_list.alpha_elements.ptr(), render_list.alpha_elements.size(), pass, camera_inverse);

	if (!is_probe) {
		// Depth of field reads the depth texture. If nothing has resolved it yet, this is the last
		// chance; otherwise the call does nothing.
		if (env && (env->dof_blur_far.enabled || env->dof_blur_near.enabled)) {
			_resolve_depth_texture();
		}
		_apply_post_process(env, p_cam_projection);
		render_scene_finish();
	}
}

// What materials read of the picture so far.
void RasterizerSceneGLES3::_copy_screen(const ViewTarget &p_target) {
	RenderTarget *rt = storage->get_current_rt();
	if (!used_screen_texture && !used_depth_texture) {
		return;
	}
	// Where the mip maps can't be had, the colour copy is skipped but the depths are still
	// resolved below.
	if (used_screen_texture && storage->require_mip_maps(rt)) {
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->scene_buffers.fbo);
		gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
		gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, rt->effects.mip_maps[0].sizes[0].fbo);
		gl::BlitFramebuffer(
				0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT, GL_NEAREST);
		// The blit has filled only the largest level; the blurred smaller ones are made from it
		// and so must come after.
		storage->blur_mip_maps(rt, Rect2());
	}
	if (used_depth_texture) {
		_resolve_depth_texture();
	}
	// The blit and _resolve_depth_texture have both bound other framebuffers, and the transparent
	// elements still have to land in the view's target.
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_target.fbo);
	gl::Viewport(0, 0, p_target.width, p_target.height);
}
