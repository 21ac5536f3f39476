// A view from its lights to the finished picture.
#include "drivers/gles2/rasterizer_scene_gles2.h"

#include "servers/visual/delete_records.h"

using Program = SceneShaderGLES2;
using RenderTarget = RasterizerStorageGLES2::RenderTarget;

// The storage keeps a pointer to a member of this scene and must not follow it once the scene is
// gone.
void RasterizerSceneGLES2::initialize() {
	scene_shader.init();
	storage->programs[VisualServer::SHADER_SPATIAL] = &scene_shader;
	_initialize();
}

void RasterizerSceneGLES2::iteration() { _read_settings(); }

RasterizerSceneGLES2::~RasterizerSceneGLES2() {
	_finish();
	delete_records(reflection_probe_instance_owner);
}

// The base class is asked first. Only an id that it doesn't know is looked for among the probe
// instances.
bool RasterizerSceneGLES2::free(const RID &p_rid) {
	return RasterizerSceneGLES::free(p_rid) || _free(reflection_probe_instance_owner, p_rid);
}

// Goes through the lights twice, first for suns and then for the rest: lamp, sun, lamp becomes
// sun, lamp, lamp with a sun count of 1. A light's place has to fit the 8 bits of the sort key,
// where 255 means none, so places end at 254 and further lights are left out.
void RasterizerSceneGLES2::_setup_lights(const RID *p_lights, int p_count, const Environment *p_env) {
	view_lights.clear();
	for (const bool are_suns : { true, false }) {
		for (int i = 0; i < p_count && view_lights.size() < SortKey::NO_LIGHT; ++i) {
			LightInstance *light = light_instance_owner.getornull(p_lights[i]);
			if (light && (light->light_ptr->type == VisualServer::LIGHT_DIRECTIONAL) == are_suns) {
				view_lights.push_back(light);
			}
		}
		view_sun_count = are_suns ? view_lights.size() : view_sun_count;
	}
	if (p_env && p_env->fog_transmit_enabled) {
		// What shines through fog depends on the first light: it must not change with the view.
		std::sort(view_lights.ptr() + view_sun_count, view_lights.ptr() + view_lights.size(),
				[](const LightInstance *p_a, const LightInstance *p_b) { return p_a->creation_index > p_b->creation_index; });
	}
	// After the sorting, because sort keys refer to lights by these places.
	for (uint32_t i = 0; i < view_lights.size(); ++i) {
		view_lights[i]->last_pass = render_pass;
		view_lights[i]->light_index = i;
	}
}

// Whoever draws first clears the target, and so answers what the server asked for.
Color RasterizerSceneGLES2::_get_background_color(const Environment *p_env, bool p_is_transparent) {
	// The request is used up even if another colour is returned, so that it doesn't clear a later
	// view.
	const bool is_requested = std::exchange(storage->frame.clear_request, false);
	if (p_is_transparent) {
		return Color(0, 0, 0, 0);
	}
	switch (p_env ? p_env->background_mode : int(VisualServer::ENV_BG_CLEAR_COLOR)) {
		case VisualServer::ENV_BG_CLEAR_COLOR:
		case VisualServer::ENV_BG_SKY: return is_requested ? storage->frame.clear_request_color : Color(0, 0, 0, 1);
		case VisualServer::ENV_BG_COLOR:
		case VisualServer::ENV_BG_COLOR_SKY:
		case VisualServer::ENV_BG_CANVAS: return p_env->background_color;
		default: return Color(0, 0, 0, 1);
	}
}

// Fills the current viewport of `p_fbo`, which stays bound. Depth test, culling and blending stay
// off afterwards, so callers switch on what they need. `p_texture` must not be attached to
// `p_fbo`, as a texture can't be read while it is drawn into.
void RasterizerSceneGLES2::_copy_picture(GLuint p_texture, GLuint p_fbo, bool p_is_turned) {
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_fbo);
	gl::DepthMask(GL_FALSE);
	for (const GLenum capability : { GL_DEPTH_TEST, GL_CULL_FACE, GL_BLEND }) {
		gl::Disable(capability);
	}
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, p_texture);
	CopyShaderGLES2 &copy = storage->shaders.copy;
	copy.set_conditional(CopyShaderGLES2::USE_DISPLAY_TRANSFORM, p_is_turned);
	copy.bind();
	if (p_is_turned) {
		// Reads at 1 - y: what was at 0.25 is taken from 0.75.
		copy.set_uniform(CopyShaderGLES2::DISPLAY_TRANSFORM, Transform2D(1, 0, 0, -1, 0, 1));
	}
	storage->draw_quad();
	copy.set_conditional(CopyShaderGLES2::USE_DISPLAY_TRANSFORM, false);
	gl::DepthMask(GL_TRUE);
}

void RasterizerSceneGLES2::_turn_picture() {
	const RenderTarget *rt = storage->get_current_rt();
	gl::Disable(GL_SCISSOR_TEST);
	gl::Viewport(0, 0, rt->width, rt->height);
	// Only the first copy turns; a second turn would undo it. The spare must have been made
	// before, as `render_scene` does when it decides to turn at the end.
	_copy_picture(rt->color, rt->spare.fbo, true);
	_copy_picture(rt->spare.color, rt->fbo);
}

// Leaves different framebuffers bound for reading and drawing, so one must be bound again before
// the view goes on. Depths can only be copied with `GL_NEAREST`.
void RasterizerSceneGLES2::_blit(GLuint p_fbo, GLbitfield p_mask) const {
	const RenderTarget *rt = storage->get_current_rt();
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->multisample_active ? rt->multisample_fbo : rt->fbo);
	gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, p_fbo);
	gl::BlitFramebuffer(0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, p_mask, GL_NEAREST);
}

// Called between the opaque and the transparent elements, so the copies show no transparent ones.
bool RasterizerSceneGLES2::_copy_view(const ViewTarget &p_target) {
	RenderTarget *rt = storage->get_current_rt();
	const bool has_depth_copy = used_depth_texture && !rt->external.fbo && storage->require_depth_copy(rt);
	if (used_depth_texture) {
		if (has_depth_copy) {
			_blit(rt->depth_copy.fbo, GL_DEPTH_BUFFER_BIT);
		}
		_bind_texture(UNIT_DEPTH_TEXTURE, GL_TEXTURE_2D, has_depth_copy ? rt->depth_copy.color : rt->depth);
	}
	if (used_screen_texture) {
		if (rt->multisample_active) {
			// Smooth edges are resolved into the plain framebuffer before the screen is copied
			// from the target.
			_blit(rt->fbo, GL_COLOR_BUFFER_BIT);
		}
		for (const GLenum capability : { GL_DEPTH_TEST, GL_CULL_FACE, GL_BLEND }) {
			gl::Disable(capability);
		}
		storage->copy_screen(rt, Rect2());
		_bind_texture(UNIT_SCREEN_TEXTURE, GL_TEXTURE_2D, rt->copy_screen_effect.color);
	}
	// The copies above have bound other framebuffers, so the view's own has to come back.
	_select(p_target);
	gl::Disable(GL_SCISSOR_TEST);
	return has_depth_copy;
}

void RasterizerSceneGLES2::_select(const ViewTarget &p_target) const {
	const RenderTarget *rt = storage->get_current_rt();
	// There may be no render target while a probe is drawn.
	if (rt && rt->is_direct_to_screen()) {
		storage->select_target(rt);
		return;
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_target.fbo);
	gl::Viewport(0, 0, p_target.width, p_target.height);
	gl::Disable(GL_SCISSOR_TEST);
}

// Draws one view or one side of a probe. It chooses the target, collects lights and elements,
// clears, then draws opaque elements, sky and transparent elements in that order. Views that
// aren't probes get their effects after that. Pictures that have to be upside down are either
// drawn so from the start or turned at the very end.
void RasterizerSceneGLES2::render_scene(const Transform &p_cam_transform, const CameraMatrix &p_cam_projection, bool,
		InstanceBase **p_cull_result, int p_cull_count, RID *p_light_cull_result, int p_light_cull_count,
		RID *p_reflection_probe_cull_result, int p_reflection_probe_cull_count, const RID &p_environment, const RID &p_shadow_atlas,
		const RID &, const RID &p_reflection_probe, int p_reflection_probe_pass) {
	// Marks in `last_pass` count only if they equal this number, so those of earlier views lapse
	// without being reset.
	++render_pass;
	storage->info.render.object_count += p_cull_count;
	Pass pass;
	pass.view_transform = p_cam_transform;
	pass.projection = p_cam_projection;
	Transform sky_view = p_cam_transform;
	pass.environment = environment_owner.getornull(p_environment);
	pass.shadow_atlas = shadow_atlas_owner.getornull(p_shadow_atlas);
	RenderTarget *rt = storage->get_current_rt();
	ViewTarget target;
	const ReflectionProbeInstance *probe = nullptr;
	bool is_turned_at_end = false;
	if (p_reflection_probe.is_valid()) {
		probe = reflection_probe_instance_owner.getornull(p_reflection_probe);
		FAIL_IF(!probe);
		FAIL_INDEX(p_reflection_probe_pass, 6);
		target = { probe->fbo[p_reflection_probe_pass], probe->current_resolution, probe->current_resolution };
		if (!probe->probe_ptr->enable_shadows) {
			pass.shadow_atlas = nullptr;
		}
		if (probe->probe_ptr->interior) {
			pass.environment = nullptr;
		}
	} else {
		FAIL_IF(!rt);
		target = { rt->multisample_active ? rt->multisample_fbo : rt->get_output_fbo(), rt->width, rt->height };
		const bool is_turned = rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP];
		// `require_spare` stands last, so the spare picture is asked for only when it would be
		// used.
		is_turned_at_end = is_turned && !rt->is_direct_to_screen() && !rt->external.fbo && storage->require_spare(rt);
		if (is_turned && !is_turned_at_end) {
			// The window's picture, or that of others, may not be readable: it is drawn turned. Billboards ask where the camera's own axes
			// are: those stay.
			for (real_t(&column)[4] : pass.projection.matrix) {
				// Negates y after projection: a point at 0.5 lands at -0.5.
				column[1] = -column[1];
			}
			// The sky is drawn with the projection as it was passed in, so its view has to be
			// turned instead.
			sky_view.basis.set_axis(1, -sky_view.basis.get_axis(1));
			// Turning swaps front and back faces. A mirrored camera swaps them again, so the two
			// cancel out in the comparison below.
			pass.reverse_cull = true;
		}
	}
	// Mirrored probes see everything the other way round.
	pass.reverse_cull = pass.reverse_cull != (pass.view_transform.basis.determinant() < 0);
	const Environment *env = pass.environment;
	// `rt` may be null for a probe, so the probe is asked about first.
	const bool is_transparent = !probe && rt->is_transparent();
	const int background = env ? env->background_mode : int(VisualServer::ENV_BG_CLEAR_COLOR);
	pass.camera_inverse = pass.view_transform.affine_inverse();
	pass.size = Vector2(target.width, target.height);

	_setup_lights(p_light_cull_result, p_light_cull_count, env);
	for (int i = 0; i < p_reflection_probe_cull_count; ++i) {
		ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_reflection_probe_cull_result[i]);
		CONTINUE_IF(!rpi);
		// `render_pass` is at least 1 here, so 0 never matches and an unfiltered probe is left out
		// of this view.
		rpi->last_pass = rpi->is_filtered ? render_pass : 0;
	}
	_fill_render_list(p_cull_result, p_cull_count, false, false);

	const Storage::Sky *sky = nullptr;
	if (background == VisualServer::ENV_BG_SKY || background == VisualServer::ENV_BG_COLOR_SKY) {
		// With a plain colour and a sky, the sky gives only its light; the colour is what shows.
		sky = storage->require_sky(env->background_sky);
		pass.radiance_map = sky ? GLuint(sky->radiance) : 0;
	}
	gl::Disable(GL_SCISSOR_TEST);
	const bool shows_canvas =
			background == VisualServer::ENV_BG_CANVAS && !probe && !rt->is_direct_to_screen() && storage->require_screen_copy(rt);
	if (shows_canvas) {
		gl::Viewport(0, 0, rt->width, rt->height);
		// Saves the canvas before the clear below wipes it. If the picture is turned at the end,
		// the copy is turned now, so that it comes out upright.
		_copy_picture(rt->external.fbo ? rt->external.color : GLuint(rt->color), rt->copy_screen_effect.fbo, is_turned_at_end);
	} else if (background == VisualServer::ENV_BG_KEEP && is_turned_at_end && !rt->multisample_active) {
		// The picture that is kept gets turned twice, here and at the end, and so stays as it was.
		_turn_picture();
	}
	_select(target);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	// Equal depths must pass, since a surface is drawn again in the same place for each further
	// light.
	gl::DepthFunc(GL_LEQUAL);
	gl::DepthMask(GL_TRUE);
	gl::StencilMask(0xFFFFFFFF);
	gl::ClearDepth(1);
	gl::ClearStencil(0);
	// Called even when the colours are kept, because it also answers the server's request.
	const Color clear_color = _get_background_color(env, is_transparent);
	gl::ClearColor(clear_color.r, clear_color.g, clear_color.b, clear_color.a);
	// Clearing obeys the masks set above and the scissor that `_select` may have left on for a
	// target in the window. The scissor goes off only afterwards.
	gl::Clear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | (background == VisualServer::ENV_BG_KEEP ? 0 : GL_COLOR_BUFFER_BIT));
	gl::Disable(GL_SCISSOR_TEST);
	pass.background = Color(clear_color.r, clear_color.g, clear_color.b, 1);
	if (probe && probe->probe_ptr->interior) {
		pass.background = Color(0, 0, 0, 1);
	}
	if (shows_canvas) {
		_copy_picture(rt->copy_screen_effect.color, target.fbo);
	} else if (background == ENV_BG_CAMERA_FEED) {
		CopyShaderGLES2 &copy = storage->shaders.copy;
		copy.set_conditional(CopyShaderGLES2::USE_NO_ALPHA, true);
		_draw_camera_background(copy, CopyShaderGLES2::YCBCR_TO_RGB, env->background_camera_feed_id);
		copy.set_conditional(CopyShaderGLES2::USE_NO_ALPHA, false);
	}
	render_list.sort_by_key();
	_draw_render_list(render_list.elements, pass);
	if (background == VisualServer::ENV_BG_SKY && sky && sky->panorama.is_valid() && !is_transparent) {
		_draw_sky(storage->shaders.copy, sky->panorama, p_cam_projection, sky_view, env);
	}
	if (!probe && (used_screen_texture || used_depth_texture)) {
		// Without a copy, materials read the very depths that are drawn into, and `shares_depth`
		// tells the transparent elements so.
		pass.shares_depth = !_copy_view(target);
	}
	// Blending needs what is behind to be there already, so the farthest come first.
	render_list.sort_alpha_by_reverse_depth_and_priority();
	pass.is_transparent = true;
	_draw_render_list(render_list.alpha_elements, pass);
	gl::Disable(GL_BLEND);
	if (!probe) {
		_apply_post_process(env, p_cam_projection);
	}
	if (is_turned_at_end) {
		_turn_picture();
	}
}

// Valid only after `require_mip_maps` has succeeded for the target.
RasterizerSceneGLES2::Level RasterizerSceneGLES2::_get_level(int p_chain, int p_level) const {
	const RenderTarget::MipMaps::Size &size = storage->get_current_rt()->mip_maps[p_chain].sizes[p_level];
	return { size.fbo, size.color, 0, size.width, size.height };
}

RasterizerSceneGLES2::Level RasterizerSceneGLES2::_get_spare_picture() {
	const RenderTarget *rt = storage->get_current_rt();
	return { rt->spare.fbo, rt->spare.color, 0, rt->width, rt->height };
}

void RasterizerSceneGLES2::_apply_post_process(const Environment *p_env, const CameraMatrix &p_projection) {
	RenderTarget *rt = storage->get_current_rt();
	constexpr int MIN_SIZE = 4;
	const bool is_blurred = p_env && (p_env->dof_blur_far.enabled || p_env->dof_blur_near.enabled);
	// `require_mip_maps` is asked last, so a target without effects, or one under 4 pixels on a
	// side, never asks for the levels.
	const bool has_effects = (rt->use_fxaa || is_blurred || (p_env && (p_env->adjustment_enabled || p_env->glow_enabled))) &&
			!rt->is_transparent() && !rt->is_direct_to_screen() && rt->width >= MIN_SIZE && rt->height >= MIN_SIZE &&
			storage->require_mip_maps(rt);
	// With effects the picture first goes to the largest level of the first chain, to be read from
	// there. Without them, only a multisample buffer needs copying, as other pictures are already
	// in the output.
	const GLuint next = has_effects ? rt->mip_maps[0].sizes[0].fbo : rt->get_output_fbo();
	if (rt->multisample_active) {
		_blit(next, GL_COLOR_BUFFER_BIT | (has_effects || !rt->external.fbo ? GL_DEPTH_BUFFER_BIT : 0));
	} else if (has_effects) {
		_copy_picture(rt->external.fbo ? rt->external.color : GLuint(rt->color), next);
	}
	gl::DepthMask(GL_FALSE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	if (has_effects) {
		gl::Viewport(0, 0, rt->width, rt->height);
		// How far a pixel is out of focus depends on its depth, so a target without a depth
		// texture isn't blurred.
		if (is_blurred && rt->depth && storage->require_spare(rt)) {
			_blur_out_of_focus(p_env, p_projection);
		}
		// The environment may be null here, when only FXAA asked for effects. A glow of 0 means
		// there is none.
		_map_tones(p_env, p_env && p_env->glow_enabled ? _make_glow(p_env) : 0);
	}
	// Whatever is drawn next into this target has to land in its output, not in a level of the
	// effects.
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->get_output_fbo());
}
