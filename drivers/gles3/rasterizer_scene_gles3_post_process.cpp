// From the light of a view to the picture that the render target shows: what is out of focus, how bright it is for an eye that got used
// to it, what glows, and what a screen can show of it.
//
// Between the steps the picture lies in the first level of the target's first chain of smaller pictures.
#include "core/engine/os.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "servers/visual/visual_server_globals.h"

using Environment = RasterizerSceneGLES3::Environment;
using Blur = EffectBlurShaderGLES3;
using RenderTarget = RasterizerStorageGLES3::RenderTarget;
using Tonemap = TonemapShaderGLES3;

static void _bind(int p_unit, GLuint p_texture) {
	gl::ActiveTexture(GL_TEXTURE0 + p_unit);
	gl::BindTexture(GL_TEXTURE_2D, p_texture);
}

// Of the picture, on unit 0.
static void _set_filters(GLint p_min, GLint p_mag) {
	gl::ActiveTexture(GL_TEXTURE0);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, p_min);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, p_mag);
}

static Vector2 _get_pixel_size(int p_width, int p_height) { return Vector2(1.0f / p_width, 1.0f / p_height); }

// Until the guard ends.
class FocusScope {
	Blur &_blur;

	void _set(const Environment::DOFBlur *p_dof, bool p_is_orthogonal) {
		_blur.set_conditional(Blur::USE_ORTHOGONAL_PROJECTION, p_is_orthogonal);
		_blur.set_conditional(Blur::DOF_QUALITY_LOW, p_dof && p_dof->quality == VisualServer::ENV_DOF_BLUR_QUALITY_LOW);
		_blur.set_conditional(Blur::DOF_QUALITY_MEDIUM, p_dof && p_dof->quality == VisualServer::ENV_DOF_BLUR_QUALITY_MEDIUM);
		_blur.set_conditional(Blur::DOF_QUALITY_HIGH, p_dof && p_dof->quality == VisualServer::ENV_DOF_BLUR_QUALITY_HIGH);
	}

public:
	FocusScope(Blur &r_blur, const Environment::DOFBlur &p_dof, const CameraMatrix &p_projection) : _blur(r_blur) {
		_set(&p_dof, p_projection.is_orthogonal());
	}
	~FocusScope() { _set(nullptr, false); }
	FocusScope(const FocusScope &) = delete;
	FocusScope &operator=(const FocusScope &) = delete;

	void bind(const Environment::DOFBlur &p_dof, float p_end, const CameraMatrix &p_projection, const Vector2 &p_direction) {
		constexpr int STEPS[] = { 4, 10, 20 };
		_blur.bind();
		_blur.set_uniform(Blur::DOF_BEGIN, p_dof.distance);
		_blur.set_uniform(Blur::DOF_END, p_end);
		_blur.set_uniform(Blur::DOF_DIR, p_direction);
		_blur.set_uniform(Blur::DOF_RADIUS, p_dof.amount * p_dof.amount / STEPS[CLAMP(int(p_dof.quality), 0, 2)]);
		_blur.set_uniform(Blur::CAMERA_Z_NEAR, p_projection.get_z_near());
		_blur.set_uniform(Blur::CAMERA_Z_FAR, p_projection.get_z_far());
	}
};

void RasterizerSceneGLES3::_blur_far(const Environment *p_env, const CameraMatrix &p_projection) {
	const RenderTarget *rt = storage->get_current_rt();
	const RenderTarget::Effects::MipMaps &picture = rt->effects.mip_maps[0];
	const Environment::DOFBlur &dof = p_env->dof_blur_far;
	Blur &blur = storage->shaders.effect_blur;
	FocusScope focus(blur, dof, p_projection);
	blur.set_conditional(Blur::DOF_FAR_BLUR, true);
	_bind(1, rt->depth);
	for (int i = 0; i < 2; ++i) {
		focus.bind(dof, dof.distance + dof.transition, p_projection, i == 0 ? Vector2(1, 0) : Vector2(0, 1));
		_bind(0, i == 0 ? picture.color : rt->color);
		gl::BindFramebuffer(GL_FRAMEBUFFER, i == 0 ? rt->fbo : picture.sizes[0].fbo);
		storage->draw_quad();
	}
	blur.set_conditional(Blur::DOF_FAR_BLUR, false);
}

void RasterizerSceneGLES3::_blur_near(const Environment *p_env, const CameraMatrix &p_projection) {
	const RenderTarget *rt = storage->get_current_rt();
	const RenderTarget::Effects::MipMaps &picture = rt->effects.mip_maps[0];
	const Environment::DOFBlur &dof = p_env->dof_blur_near;
	Blur &blur = storage->shaders.effect_blur;
	FocusScope focus(blur, dof, p_projection);
	blur.set_conditional(Blur::DOF_NEAR_BLUR, true);
	_bind(1, rt->depth);
	for (int i = 0; i < 2; ++i) {
		blur.set_conditional(Blur::DOF_NEAR_FIRST_TAP, i == 0);
		focus.bind(dof, dof.distance - dof.transition, p_projection, i == 0 ? Vector2(1, 0) : Vector2(0, 1));
		_bind(0, i == 0 ? picture.color : rt->color);
		gl::BindFramebuffer(GL_FRAMEBUFFER, i == 0 ? rt->fbo : picture.sizes[0].fbo);
		if (i == 1) {
			// Over what is in focus.
			gl::Enable(GL_BLEND);
			gl::BlendEquation(GL_FUNC_ADD);
			gl::BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
		}
		storage->draw_quad();
	}
	gl::Disable(GL_BLEND);
	blur.set_conditional(Blur::DOF_NEAR_BLUR, false);
}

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
		size /= 3;
	}
	shader.set_conditional(Exposure::EXPOSURE_BEGIN, false);

	// After a pause the eye is used to what it sees.
	constexpr uint64_t MAX_DELTA = 1000000;
	const uint64_t tick = OS::get_singleton()->get_ticks_usec();
	const uint64_t delta = rt->exposure_last_tick == 0 ? 0 : tick - rt->exposure_last_tick;
	rt->exposure_last_tick = tick;
	shader.set_conditional(Exposure::EXPOSURE_END, true);
	shader.set_conditional(Exposure::EXPOSURE_FORCE_SET, delta == 0 || delta > MAX_DELTA);
	shader.bind();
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

	std::swap(exposure_shrink[last], rt->exposure);
	gl::Viewport(0, 0, rt->width, rt->height);
	// It goes on in the next frame.
	VSG::request_redraw();
}

int RasterizerSceneGLES3::_make_glow(const Environment *p_env) {
	const RenderTarget *rt = storage->get_current_rt();
	const RenderTarget::Effects::MipMaps(&chains)[2] = rt->effects.mip_maps;
	constexpr int MAX_LEVELS = 7;
	const int level_count = MIN(int(chains[1].sizes.size()), int(chains[0].sizes.size()) - 1);
	int levels = 0;
	int max_level = -1;
	for (int i = 0; i < MAX_LEVELS && level_count > 0; ++i) {
		if (p_env->glow_levels & 1 << i) {
			// Small pictures have fewer.
			max_level = MIN(i, level_count - 1);
			levels |= 1 << max_level;
		}
	}

	Blur &blur = storage->shaders.effect_blur;
	for (int i = 0; i <= max_level; ++i) {
		const RenderTarget::Effects::MipMaps::Size &size = chains[1].sizes[i];
		gl::Viewport(0, 0, size.width, size.height);
		for (int pass = 0; pass < 2; ++pass) {
			const bool is_first = i == 0 && pass == 0;
			const Blur::Conditional direction = pass == 0 ? Blur::GLOW_GAUSSIAN_HORIZONTAL : Blur::GLOW_GAUSSIAN_VERTICAL;
			blur.set_conditional(direction, true);
			blur.set_conditional(Blur::GLOW_FIRST_PASS, is_first);
			blur.set_conditional(Blur::GLOW_USE_AUTO_EXPOSURE, is_first && p_env->auto_exposure_enabled);
			blur.bind();
			blur.set_uniform(Blur::PIXEL_SIZE, _get_pixel_size(size.width, size.height));
			blur.set_uniform(Blur::LOD, float(i));
			blur.set_uniform(Blur::GLOW_STRENGTH, p_env->glow_strength);
			if (is_first) {
				blur.set_uniform(Blur::EXPOSURE, p_env->tonemap_exposure);
				blur.set_uniform(Blur::LUMINANCE_CAP, p_env->glow_hdr_luminance_cap);
				blur.set_uniform(Blur::GLOW_BLOOM, p_env->glow_bloom);
				blur.set_uniform(Blur::GLOW_HDR_THRESHOLD, p_env->glow_hdr_threshold);
				blur.set_uniform(Blur::GLOW_HDR_SCALE, p_env->glow_hdr_scale);
				if (p_env->auto_exposure_enabled) {
					_bind(1, rt->exposure.color);
					blur.set_uniform(Blur::AUTO_EXPOSURE_GREY, p_env->auto_exposure_scale);
				}
			}
			_bind(0, chains[pass].color);
			gl::BindFramebuffer(GL_FRAMEBUFFER, pass == 0 ? chains[1].sizes[i].fbo : chains[0].sizes[i + 1].fbo);
			storage->draw_quad();
			blur.set_conditional(direction, false);
		}
	}
	gl::Viewport(0, 0, rt->width, rt->height);
	return levels;
}

void RasterizerSceneGLES3::_map_tones(const Environment *p_env, int p_glow_levels) {
	const RenderTarget *rt = storage->get_current_rt();
	const GLuint picture = rt->effects.mip_maps[0].color;
	Tonemap &shader = state.tonemap_shader;
	const auto set_environment_conditionals = [&](const Environment *env, int glow_levels) {
		const int mode = env ? int(env->tonemap_mode) : int(VisualServer::ENV_TONE_MAPPER_LINEAR);
		shader.set_conditional(Tonemap::USE_REINHARD_TONEMAPPER, mode == VisualServer::ENV_TONE_MAPPER_REINHARD);
		shader.set_conditional(Tonemap::USE_FILMIC_TONEMAPPER, mode == VisualServer::ENV_TONE_MAPPER_FILMIC);
		shader.set_conditional(Tonemap::USE_ACES_TONEMAPPER, mode == VisualServer::ENV_TONE_MAPPER_ACES);
		shader.set_conditional(Tonemap::USE_AUTO_EXPOSURE, env && env->auto_exposure_enabled);
		for (int i = 0; i < 7; ++i) {
			shader.set_conditional(Tonemap::Conditional(Tonemap::USE_GLOW_LEVEL1 + i), glow_levels & 1 << i);
		}
		const int blend_mode = glow_levels ? int(env->glow_blend_mode) : int(VisualServer::GLOW_BLEND_MODE_ADDITIVE);
		shader.set_conditional(Tonemap::USE_GLOW_SCREEN, blend_mode == VisualServer::GLOW_BLEND_MODE_SCREEN);
		shader.set_conditional(Tonemap::USE_GLOW_SOFTLIGHT, blend_mode == VisualServer::GLOW_BLEND_MODE_SOFTLIGHT);
		shader.set_conditional(Tonemap::USE_GLOW_REPLACE, blend_mode == VisualServer::GLOW_BLEND_MODE_REPLACE);
		shader.set_conditional(Tonemap::USE_GLOW_FILTER_BICUBIC, glow_levels && env->glow_bicubic_upscale);
		shader.set_conditional(Tonemap::USE_BCS, env && env->adjustment_enabled);
	};
	set_environment_conditionals(p_env, p_glow_levels);
	bool has_correction = false;
	if (p_env && p_env->adjustment_enabled && p_env->adjustment_color_correction.is_valid()) {
		gl::ActiveTexture(GL_TEXTURE3);
		has_correction = storage->bind_texture(p_env->adjustment_color_correction, false);
	}
	shader.set_conditional(Tonemap::USE_COLOR_CORRECTION, has_correction);
	shader.set_conditional(Tonemap::KEEP_3D_LINEAR, rt->flags[RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR]);
	shader.set_conditional(Tonemap::USE_FXAA, rt->use_fxaa);
	shader.set_conditional(Tonemap::USE_DEBANDING, rt->use_debanding);
	shader.set_conditional(Tonemap::V_FLIP, rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]);
	shader.set_conditional(Tonemap::DRAW_XR_CAMERA, xr_camera.is_drawn);
	shader.bind();

	if (xr_camera.is_drawn) {
		_bind_xr_window(state.xr_post_process_ubo, BLOCK_XR_POST_PROCESS);
	}
	shader.set_uniform(Tonemap::EXPOSURE, p_env ? p_env->tonemap_exposure : 1.0f);
	shader.set_uniform(Tonemap::KEEP_ALPHA, rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT]);
	shader.set_uniform(Tonemap::PIXEL_SIZE, _get_pixel_size(rt->width, rt->height));
	if (p_env) {
		shader.set_uniform(Tonemap::WHITE, p_env->tonemap_white);
		shader.set_uniform(Tonemap::BCS, Vector3(p_env->adjustment_brightness, p_env->adjustment_contrast, p_env->adjustment_saturation));
	}
	if (p_glow_levels) {
		_bind(2, picture);
		shader.set_uniform(Tonemap::GLOW_INTENSITY, p_env->glow_intensity);
		shader.set_uniform(Tonemap::GLOW_TEXTURE_SIZE, Vector2(rt->width, rt->height));
	}
	if (p_env && p_env->auto_exposure_enabled) {
		_bind(1, rt->exposure.color);
		shader.set_uniform(Tonemap::AUTO_EXPOSURE_GREY, p_env->auto_exposure_scale);
	}
	_bind(0, picture);
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->get_output_fbo());
	storage->draw_quad();

	set_environment_conditionals(nullptr, 0);
	for (const Tonemap::Conditional conditional :
			{ Tonemap::USE_COLOR_CORRECTION, Tonemap::USE_FXAA, Tonemap::USE_DEBANDING, Tonemap::V_FLIP, Tonemap::DRAW_XR_CAMERA }) {
		shader.set_conditional(conditional, false);
	}
}

void RasterizerSceneGLES3::_apply_post_process(const Environment *p_env, const CameraMatrix &p_projection) {
	RenderTarget *rt = storage->get_current_rt();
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
	if (rt->scene_buffers.active) {
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->scene_buffers.fbo);
		gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
		gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, picture.sizes[0].fbo);
		gl::BlitFramebuffer(0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
	}
	gl::Viewport(0, 0, rt->width, rt->height);

	constexpr int MIN_SIZE = 4;
	const bool is_transparent = rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT];
	if ((!p_env || is_transparent || rt->width < MIN_SIZE || rt->height < MIN_SIZE) && !rt->use_fxaa && !rt->use_debanding) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->get_output_fbo());
		_bind(0, picture.color);
		CopyShaderGLES3 &copy = storage->shaders.copy;
		copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, !rt->flags[RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR]);
		copy.set_conditional(CopyShaderGLES3::V_FLIP, rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]);
		copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, !is_transparent);
		copy.bind();
		storage->draw_quad();
		copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, false);
		copy.set_conditional(CopyShaderGLES3::V_FLIP, false);
		copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, false);
		return;
	}

	int glow_levels = 0;
	if (p_env) {
		if (p_env->dof_blur_far.enabled || p_env->dof_blur_near.enabled) {
			_bind(0, picture.color);
			_set_filters(GL_NEAREST, GL_NEAREST);
			if (p_env->dof_blur_far.enabled) {
				_blur_far(p_env, p_projection);
			}
			if (p_env->dof_blur_near.enabled) {
				_blur_near(p_env, p_projection);
			}
			_bind(0, picture.color);
			_set_filters(GL_LINEAR_MIPMAP_LINEAR, GL_LINEAR);
		}
		if (p_env->auto_exposure_enabled && storage->require_exposure(rt)) {
			_measure_exposure(p_env);
		}
		if (p_env->glow_enabled) {
			glow_levels = _make_glow(p_env);
		}
	}
	_map_tones(p_env, glow_levels);
}
