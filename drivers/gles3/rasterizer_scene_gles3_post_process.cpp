// From the light of a view to the picture that the render target shows: what is out of focus, how bright it is for an eye that got used
// to it, what glows, and what a screen can show of it.
//
// Between the steps the picture lies in the first level of the target's first chain of smaller pictures.
#include "core/engine/os.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "servers/visual/visual_server_globals.h"

using RenderTarget = RasterizerStorageGLES3::RenderTarget;

static void _bind(int p_unit, GLuint p_texture) {
	gl::ActiveTexture(GL_TEXTURE0 + p_unit);
	gl::BindTexture(GL_TEXTURE_2D, p_texture);
}

int RasterizerSceneGLES3::_get_level_count(int p_chain) const { return storage->get_current_rt()->effects.mip_maps[p_chain].sizes.size(); }

RasterizerSceneGLES3::Level RasterizerSceneGLES3::_get_level(int p_chain, int p_level) const {
	const RenderTarget::Effects::MipMaps &chain = storage->get_current_rt()->effects.mip_maps[p_chain];
	const RenderTarget::Effects::MipMaps::Size &size = chain.sizes[p_level];
	return { size.fbo, chain.color, p_level, size.width, size.height };
}

// Somewhere to draw for a step that reads the picture, since a texture must not be read while it
// is drawn into. It has a single level, 0.
RasterizerSceneGLES3::Level RasterizerSceneGLES3::_get_spare_picture() {
	const RenderTarget *rt = storage->get_current_rt();
	return { rt->fbo, rt->color, 0, rt->width, rt->height };
}

// 0 stands for no automatic exposure, so the result has to be checked before it is used as a
// texture.
GLuint RasterizerSceneGLES3::_get_eye_exposure(const Environment *p_env) const {
	return p_env && p_env->auto_exposure_enabled ? GLuint(storage->get_current_rt()->exposure.color) : 0;
}

// Shrinks the picture step by step to a single pixel and blends that with the exposure of the
// frame before. Expects at least two entries in exposure_shrink, the last of them one pixel in
// size.
void RasterizerSceneGLES3::_measure_exposure(const Environment *p_env) {
	using Exposure = ExposureShaderGLES3;
	RenderTarget *rt = storage->get_current_rt();
	Exposure &shader = state.exposure_shader;
	const int last = exposure_shrink.size() - 1;
	_bind(0, rt->effects.mip_maps[0].color);
	int size = exposure_shrink_size;
	for (int i = 0; i < last; ++i) {
		shader.set_conditional(Exposure::EXPOSURE_BEGIN, i == 0);
		shader.bind();
		if (i == 0) {
			shader.set_uniform(Exposure::SOURCE_RENDER_SIZE, Vector2(rt->width, rt->height));
			shader.set_uniform(Exposure::TARGET_SIZE, Vector2(size, size));
		} else {
			_bind(0, exposure_shrink[i - 1].color);
		}
		gl::BindFramebuffer(GL_FRAMEBUFFER, exposure_shrink[i].fbo);
		gl::Viewport(0, 0, size, size);
		storage->draw_quad();
		// Each level is a third as wide as the one before: from 243 it would go on with 81, 27, 9
		// and 3, and the last pass below draws the single pixel.
		size /= 3;
	}
	shader.set_conditional(Exposure::EXPOSURE_BEGIN, false);

	// After a pause the eye is used to what it sees.
	constexpr uint64_t MAX_DELTA = 1000000;
	const uint64_t tick = OS::get_singleton()->get_ticks_usec();
	// Both the first measurement, with no earlier tick, and a gap of more than a second set the
	// exposure at once and do not adapt it.
	const uint64_t delta = rt->exposure_last_tick == 0 ? 0 : tick - rt->exposure_last_tick;
	rt->exposure_last_tick = tick;
	shader.set_conditional(Exposure::EXPOSURE_END, true);
	shader.set_conditional(Exposure::EXPOSURE_FORCE_SET, delta == 0 || delta > MAX_DELTA);
	shader.bind();
	// Microseconds become seconds, so the speed does not depend on the frame rate: a speed of 0.5
	// and a frame of 16000 give 0.008.
	shader.set_uniform(Exposure::EXPOSURE_ADJUST, p_env->auto_exposure_speed * delta / 1000000);
	shader.set_uniform(Exposure::MIN_LUMINANCE, p_env->auto_exposure_min_luma);
	shader.set_uniform(Exposure::MAX_LUMINANCE, p_env->auto_exposure_max_luma);
	_bind(1, rt->exposure.color);
	_bind(0, exposure_shrink[last - 1].color);
	gl::BindFramebuffer(GL_FRAMEBUFFER, exposure_shrink[last].fbo);
	gl::Viewport(0, 0, 1, 1);
	storage->draw_quad();
	shader.set_conditional(Exposure::EXPOSURE_FORCE_SET, false);
	shader.set_conditional(Exposure::EXPOSURE_END, false);

	// The old exposure is read while the new one is drawn, so they need two textures. The swap
	// hands the new one to the target and keeps the old one to draw into next time, which is why
	// both have to be alike.
	std::swap(exposure_shrink[last], rt->exposure);
	gl::Viewport(0, 0, rt->width, rt->height);
	// The exposure goes on adapting in the next frame.
	VSG::request_redraw();
}

void RasterizerSceneGLES3::_apply_post_process(const Environment *p_env, const CameraMatrix &p_projection) {
	RenderTarget *rt = storage->get_current_rt();
	// The state is set before the early returns, so it holds for the caller on every way out.
	gl::DepthMask(GL_FALSE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	gl::DepthFunc(GL_LEQUAL);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	if (!rt || !storage->require_mip_maps(rt)) {
		return;
	}
	const RenderTarget::Effects::MipMaps &picture = rt->effects.mip_maps[0];
	// Without scene buffers nothing is copied, so the picture has to lie in that level already.
	if (rt->scene_buffers.active) {
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->scene_buffers.fbo);
		gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
		gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, picture.sizes[0].fbo);
		gl::BlitFramebuffer(0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
	}
	gl::Viewport(0, 0, rt->width, rt->height);

	constexpr int MIN_SIZE = 4;
	const bool is_transparent = rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT];
	// The short way, a plain copy, is taken when there is no environment to apply, or the target
	// is transparent or under 4 pixels in a direction. FXAA and debanding are not part of the
	// copy, so either of them leads to the long way even without an environment.
	if ((!p_env || is_transparent || rt->width < MIN_SIZE || rt->height < MIN_SIZE) && !rt->use_fxaa && !rt->use_debanding) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->get_output_fbo());
		_bind(0, picture.color);
		CopyShaderGLES3 &copy = storage->shaders.copy;
		copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, !rt->flags[RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR]);
		copy.set_conditional(CopyShaderGLES3::V_FLIP, rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]);
		copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, !is_transparent);
		copy.bind();
		storage->draw_quad();
		// The copy shader is shared: _render_screen_effects binds it without setting any switch
		// and counts on these being off.
		copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, false);
		copy.set_conditional(CopyShaderGLES3::V_FLIP, false);
		copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, false);
		return;
	}

	int glow_levels = 0;
	if (p_env) {
		// The order matters: the blur changes the picture, so exposure and glow come after it and
		// work on what will be seen.
		if (p_env->dof_blur_far.enabled || p_env->dof_blur_near.enabled) {
			_blur_out_of_focus(p_env, p_projection);
		}
		if (p_env->auto_exposure_enabled && storage->require_exposure(rt)) {
			_measure_exposure(p_env);
		}
		if (p_env->glow_enabled) {
			glow_levels = _make_glow(p_env);
		}
	}
	const std::pair<TonemapShaderGLES::Conditional, bool> CONDITIONALS[] = {
		{ TonemapShaderGLES::USE_DEBANDING, rt->use_debanding },
		{ TonemapShaderGLES::V_FLIP, rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP] },
		{ TonemapShaderGLES::DRAW_XR_CAMERA, xr_camera.is_drawn },
	};
	for (const auto &[conditional, value] : CONDITIONALS) {
		tonemap_shader.set_conditional(conditional, value);
	}
	if (xr_camera.is_drawn) {
		_bind_xr_window(state.xr_post_process_ubo, BLOCK_XR_POST_PROCESS);
	}
	_map_tones(p_env, glow_levels);
	// All switches go back to off, so that the next user of tonemap_shader does not inherit those
	// of this target.
	for (const auto &[conditional, value] : CONDITIONALS) {
		tonemap_shader.set_conditional(conditional, false);
	}
}
