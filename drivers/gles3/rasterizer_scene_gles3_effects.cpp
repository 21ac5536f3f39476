// What needs the whole picture before light is light: corners that little of it reaches, skin, and reflections of what is in sight.
//
// The scene was drawn into several buffers: the surfaces' own light, what shines on them, and where they are. The picture is put together
// in the first level of the target's first chain of smaller pictures, and then goes back to where the scene is drawn.
#include "drivers/gles3/rasterizer_scene_gles3.h"

using Environment = RasterizerSceneGLES3::Environment;
using RenderTarget = RasterizerStorageGLES3::RenderTarget;

// The unit stays the active one after the call, so a texture call that follows acts on this
// texture.
static void _bind(int p_unit, GLuint p_texture) {
	gl::ActiveTexture(GL_TEXTURE0 + p_unit);
	gl::BindTexture(GL_TEXTURE_2D, p_texture);
}

// From a buffer of the scene. The framebuffer that is drawn into stays.
static void _blit(const RenderTarget *p_rt, int p_source, GLuint p_fbo, int p_target, GLbitfield p_mask = GL_COLOR_BUFFER_BIT) {
	// The scene's framebuffer stays bound for reading and p_fbo for drawing, so whoever draws next
	// has to bind its own target first.
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, p_rt->scene_buffers.fbo);
	gl::ReadBuffer(GL_COLOR_ATTACHMENT0 + p_source);
	gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, p_fbo);
	// The choice is kept by p_fbo and is not put back: after the three copies into effect_fbo,
	// that one draws into its attachment 2.
	gl::DrawBuffer(GL_COLOR_ATTACHMENT0 + p_target);
	gl::BlitFramebuffer(0, 0, p_rt->width, p_rt->height, 0, 0, p_rt->width, p_rt->height, p_mask, GL_NEAREST);
	// The read buffer is kept by the scene's framebuffer, so another choice would carry over to
	// its next reader.
	gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
}

// Expects the scene's first buffer in rt->color and leaves the merged picture in the first level
// of chain 0. In between, the occlusion goes through the two ssao targets. It ends in
// blur_color[0] whether it is blurred or not, because the two blur passes go there and back.
void RasterizerSceneGLES3::_darken_corners(const Environment *p_env, const CameraMatrix &p_projection) {
	using Occlusion = SsaoShaderGLES3;
	using OcclusionBlur = SsaoBlurShaderGLES3;
	using Blur = EffectBlurShaderGLES;
	const RenderTarget *rt = storage->get_current_rt();
	const RenderTarget::Effects::SSAO &ssao = rt->effects.ssao;
	const Vector2 screen_size(rt->width, rt->height);
	// Only where something is in front of the background.
	gl::Enable(GL_DEPTH_TEST);
	// The quad passes where its depth is greater than the stored one. Pixels that fail keep the
	// white of the clear, which no depth test holds back. Depth writes are already off, so the
	// test leaves the stored depth as it is.
	gl::DepthFunc(GL_GREATER);

	Occlusion &shader = state.ssao_shader;
	shader.set_conditional(Occlusion::SSAO_QUALITY_LOW, p_env->ssao_quality == VisualServer::ENV_SSAO_QUALITY_LOW);
	shader.set_conditional(Occlusion::SSAO_QUALITY_HIGH, p_env->ssao_quality == VisualServer::ENV_SSAO_QUALITY_HIGH);
	shader.bind();
	shader.set_uniform(Occlusion::SCREEN_SIZE, screen_size);
	shader.set_uniform(Occlusion::RADIUS, p_env->ssao_radius);
	// Divided once here and not for each pixel. A radius of 2 and an intensity of 64 give 64 / 64
	// = 1. The radius has to be above 0, and a small one makes the number grow fast: 0.1 gives a
	// million times the intensity.
	shader.set_uniform(Occlusion::INTENSITY_DIV_R6, p_env->ssao_intensity / std::pow(double(p_env->ssao_radius), 6));
	shader.set_uniform(Occlusion::BIAS, p_env->ssao_bias);
	shader.set_uniform(Occlusion::PROJECTION, p_projection);
	const Vector<Vector3> &kernel = storage->ssao_kernel;
	// Quality 0, 1 and 2 ask for 32, 64 and 128 samples, but never for more than the kernel holds.
	// They are sent as one run of floats, so the vectors have to lie packed, three floats each.
	gl::Uniform3fv(shader.get_uniform_location(Occlusion::SAMPLES), MIN(32 << CLAMP(int(p_env->ssao_quality), 0, 2), kernel.size()),
			&kernel.ptr()->x);
	_bind(3, rt->scene_buffers.effect_position);
	_bind(4, rt->scene_buffers.effect_normal);
	_bind(5, storage->ssao_noise);
	constexpr float NOTHING_HIDDEN[] = { 1, 1, 1, 1 };
	gl::BindFramebuffer(GL_FRAMEBUFFER, ssao.blur_fbo[0]);
	gl::ClearBufferfv(GL_COLOR, 0, NOTHING_HIDDEN);
	storage->draw_quad();

	if (p_env->ssao_blur != VisualServer::ENV_SSAO_BLUR_DISABLED) {
		OcclusionBlur &blur = state.ssao_blur_shader;
		blur.bind();
		blur.set_uniform(OcclusionBlur::CAMERA_Z_NEAR, p_projection.get_z_near());
		blur.set_uniform(OcclusionBlur::CAMERA_Z_FAR, p_projection.get_z_far());
		blur.set_uniform(OcclusionBlur::IS_ORTHOGONAL, p_projection.is_orthogonal());
		blur.set_uniform(OcclusionBlur::EDGE_SHARPNESS, p_env->ssao_edge_sharpness);
		blur.set_uniform(OcclusionBlur::FILTER_SCALE, int(p_env->ssao_blur));
		blur.set_uniform(OcclusionBlur::SCREEN_SIZE, screen_size);
		_bind(1, rt->depth);
		// The first pass blurs up and down from blur_color[0] into target 1, the second blurs
		// across and back into target 0, so that neither reads the texture it draws into.
		for (int i = 0; i < 2; ++i) {
			blur.set_uniform(OcclusionBlur::AXIS, Vector2(i, 1 - i));
			_bind(0, ssao.blur_color[i]);
			gl::BindFramebuffer(GL_FRAMEBUFFER, ssao.blur_fbo[1 - i]);
			// Target 1 may hold an older picture where the depth test fails, so it starts white.
			// Target 0 is white in those pixels since the occlusion was drawn.
			if (i == 0) {
				gl::ClearBufferfv(GL_COLOR, 0, NOTHING_HIDDEN);
			}
			storage->draw_quad();
		}
	}
	gl::Disable(GL_DEPTH_TEST);
	// The comparison belongs to the context and would stay at GL_GREATER for whatever turns the
	// test on next.
	gl::DepthFunc(GL_LEQUAL);

	Blur &merge = effect_blur_shader;
	merge.set_conditional(Blur::SSAO_MERGE, true);
	merge.bind();
	merge.set_uniform(Blur::SSAO_COLOR, p_env->ssao_color);
	_bind(0, rt->color);
	_bind(1, ssao.blur_color[0]);
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->effects.mip_maps[0].sizes[0].fbo);
	storage->draw_quad();
	// The switch stays as it is set, so it is put back for the next user of effect_blur_shader.
	merge.set_conditional(Blur::SSAO_MERGE, false);
}

// Has to stay four packed floats: _scatter_below_surfaces sends the taps as an array of vec4, with
// the colour weights in the first three numbers and the place, from -1 to 1, in the fourth.
struct ScatteringTap {
	float color[3];
	float place;
};

// How far each colour gets below skin: a sum of bell curves, the red ones being the widest. Taps lie closer where more changes.
static LocalVector<ScatteringTap> _make_scattering_kernel(int p_count) {
	struct Curve {
		float variance;
		float weight[3];
	};
	// The weights of each colour add up to 1, as 0.649 + 0.344 + 0.007 do for the third, so a
	// change to one of them has to be made up for in another curve. Variances are in square
	// millimetres.
	constexpr Curve PROFILE[] = {
		{ 0.0064, { 0.233, 0.455, 0.649 } },
		{ 0.0484, { 0.1, 0.336, 0.344 } },
		{ 0.187, { 0.118, 0.198, 0 } },
		{ 0.567, { 0.113, 0.007, 0.007 } },
		{ 1.99, { 0.358, 0.004, 0 } },
		{ 7.41, { 0.078, 0, 0 } },
	};
	// In millimetres.
	constexpr float RANGE = 3;
	// The count should be odd, since there is one tap in the middle and side_count on each side:
	// 11 gives 5 + 1 + 5, but 12 would give 13.
	const int side_count = p_count / 2;
	// Squares the index but keeps its sign, so that the steps grow outwards. With 5 taps to a
	// side, index 1 lies at 1 / 25 = 0.04, index 3 at 0.36 and index -5 at -1.
	const auto get_place = [side_count](float p_index) { return p_index * std::abs(p_index) / (side_count * side_count); };
	LocalVector<ScatteringTap> taps;
	for (int i = 0; i <= side_count * 2; ++i) {
		// The middle first.
		const int index = i == 0 ? 0 : i <= side_count ? -i : i - side_count;
		const float place = get_place(index);
		// A tap stands for the stretch from half an index before it to half an index after it.
		// With 5 to a side the middle one covers 0.02 * 3 = 0.06 mm, and index 1 covers (0.09 -
		// 0.01) * 3 = 0.24 mm. Without this factor the crowded taps near the middle would count
		// too much.
		const float width = (get_place(index + 0.5f) - get_place(index - 0.5f)) * RANGE;
		ScatteringTap tap = { {}, place };
		for (const Curve &curve : PROFILE) {
			const float distance = place * RANGE;
			// A bell curve whose area is 1, so that the weight alone says how much of a colour the
			// curve carries.
			const float density = std::exp(-distance * distance / (2 * curve.variance)) / std::sqrt(2 * float(Math_PI) * curve.variance);
			for (int channel = 0; channel < 3; ++channel) {
				tap.color[channel] += curve.weight[channel] * density * width;
			}
		}
		taps.push_back(tap);
	}
	return taps;
}

void RasterizerSceneGLES3::_scatter_below_surfaces(const CameraMatrix &p_projection) {
	using Scattering = SubsurfScatteringShaderGLES3;
	const RenderTarget *rt = storage->get_current_rt();
	const RenderTarget::Effects::MipMaps &picture = rt->effects.mip_maps[0];
	constexpr int COUNTS[] = { 11, 17, 25 };
	// Made on the first call and then kept. Qualities 0, 1 and 2 take 11, 17 and 25 taps.
	static const LocalVector<ScatteringTap> KERNELS[] = { _make_scattering_kernel(COUNTS[0]), _make_scattering_kernel(COUNTS[1]),
		_make_scattering_kernel(COUNTS[2]) };
	const LocalVector<ScatteringTap> &kernel = KERNELS[CLAMP(subsurface_scatter_quality, 0, 2)];

	// Borrows an ssao target for the scene's buffer 5. The occlusion in it has been merged into
	// the picture by now and may be overwritten.
	_blit(rt, 5, rt->effects.ssao.blur_fbo[0], 0);
	Scattering &shader = state.sss_shader;
	shader.set_conditional(Scattering::USE_ORTHOGONAL_PROJECTION, p_projection.is_orthogonal());
	shader.set_conditional(Scattering::ENABLE_FOLLOW_SURFACE, subsurface_scatter_follow_surface);
	shader.set_conditional(Scattering::ENABLE_STRENGTH_WEIGHTING, subsurface_scatter_weight_samples);
	shader.bind();
	shader.set_uniform(Scattering::MAX_RADIUS, subsurface_scatter_size);
	// How far one unit, seen from a distance of one, reaches across clip space. A perspective view
	// 90 degrees wide gives 1, a narrower one gives more.
	shader.set_uniform(Scattering::UNIT_SIZE, p_projection.matrix[0][0]);
	shader.set_uniform(Scattering::CAMERA_Z_NEAR, p_projection.get_z_near());
	shader.set_uniform(Scattering::CAMERA_Z_FAR, p_projection.get_z_far());
	gl::Uniform4fv(shader.get_uniform_location(Scattering::KERNEL), kernel.size(), kernel[0].color);
	shader.set_uniform(Scattering::KERNEL_SIZE, int(kernel.size()));
	_bind(1, rt->effects.ssao.blur_color[0]);
	_bind(2, rt->depth);
	// Across first, from the picture into rt->color, then up and down from there back into the
	// picture. Two passes take twice the tap count for each pixel and not its square, and the
	// result ends where the next step looks for it.
	for (int i = 0; i < 2; ++i) {
		shader.set_uniform(Scattering::DIR, Vector2(1 - i, i));
		_bind(0, i == 0 ? picture.color : rt->color);
		gl::BindFramebuffer(GL_FRAMEBUFFER, i == 0 ? rt->fbo : picture.sizes[0].fbo);
		storage->draw_quad();
	}
}

void RasterizerSceneGLES3::_reflect_screen(const Environment *p_env, const CameraMatrix &p_projection) {
	using Reflection = ScreenSpaceReflectionShaderGLES3;
	const RenderTarget *rt = storage->get_current_rt();
	const RenderTarget::Effects::MipMaps(&chains)[2] = rt->effects.mip_maps;
	// The shader gets the whole chain and its number of levels, so the smaller ones have to be
	// made from the picture as it is now. The scene's buffer 1 is not yet added, so reflections do
	// not show it.
	storage->blur_mip_maps(rt, Rect2());
	Reflection &shader = state.ssr_shader;
	shader.set_conditional(Reflection::REFLECT_ROUGHNESS, p_env->ss_reflections_roughness);
	shader.set_conditional(Reflection::USE_ORTHOGONAL_PROJECTION, p_projection.is_orthogonal());
	shader.bind();
	const RenderTarget::Effects::MipMaps::Size &size = chains[1].sizes[0];
	shader.set_uniform(Reflection::CAMERA_Z_NEAR, p_projection.get_z_near());
	shader.set_uniform(Reflection::CAMERA_Z_FAR, p_projection.get_z_far());
	shader.set_uniform(Reflection::PROJECTION, p_projection);
	shader.set_uniform(Reflection::INVERSE_PROJECTION, p_projection.inverse());
	shader.set_uniform(Reflection::VIEWPORT_SIZE, Vector2(size.width, size.height));
	shader.set_uniform(Reflection::FILTER_MIPMAP_LEVELS, float(chains[0].sizes.size()));
	shader.set_uniform(Reflection::NUM_STEPS, p_env->ss_reflections_max_steps);
	shader.set_uniform(Reflection::DEPTH_TOLERANCE, p_env->ss_reflections_depth_tolerance);
	shader.set_uniform(Reflection::DISTANCE_FADE, p_env->ss_reflections_fade_out);
	shader.set_uniform(Reflection::CURVE_FADE_IN, p_env->ss_reflections_fade_in);
	_bind(0, chains[0].color);
	_bind(1, rt->scene_buffers.effect);
	_bind(2, rt->depth);
	gl::BindFramebuffer(GL_FRAMEBUFFER, size.fbo);
	// The second chain has its own size, so the viewport follows its first level and is put back
	// after the quad.
	gl::Viewport(0, 0, size.width, size.height);
	storage->draw_quad();
	gl::Viewport(0, 0, rt->width, rt->height);
}

void RasterizerSceneGLES3::_render_screen_effects(const Environment *p_env, const CameraMatrix &p_projection) {
	RenderTarget *rt = storage->get_current_rt();
	// The ssao targets are needed even with ssao off, because _scatter_below_surfaces borrows one.
	// If either request fails, nothing has been touched and the scene's first buffer stays as it
	// was drawn.
	if (!storage->require_mip_maps(rt) || !storage->require_ssao(rt)) {
		return;
	}
	gl::DepthMask(GL_FALSE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	gl::Viewport(0, 0, rt->width, rt->height);
	_resolve_depth_texture();

	const GLuint picture_fbo = rt->effects.mip_maps[0].sizes[0].fbo;
	const GLuint picture = rt->effects.mip_maps[0].color;
	// Buffers 2, 3 and 4 go to attachments 0, 1 and 2. Of the steps here, only occlusion and
	// reflections read them, so the copies are saved when both are off.
	if (p_env->ssao_enabled || p_env->ss_reflections_enabled) {
		for (int i = 0; i < 3; ++i) {
			_blit(rt, 2 + i, rt->scene_buffers.effect_fbo, i);
		}
	}
	// With ssao the first buffer takes the way over rt->color, since _darken_corners reads it
	// there and draws into the picture. Without it the copy goes straight into the picture, and
	// the later steps find it in the same place either way.
	_blit(rt, 0, p_env->ssao_enabled ? rt->fbo : picture_fbo, 0);
	if (p_env->ssao_enabled) {
		_darken_corners(p_env, p_projection);
	}
	if (used_sss) {
		_scatter_below_surfaces(p_projection);
	}
	if (p_env->ss_reflections_enabled) {
		_reflect_screen(p_env, p_projection);
	}

	// Not sooner, because occlusion and skin both use rt->color on their way.
	_blit(rt, 1, rt->fbo, 0);
	ResolveShaderGLES3 &resolve = state.resolve_shader;
	resolve.set_conditional(ResolveShaderGLES3::USE_SSR, p_env->ss_reflections_enabled);
	resolve.bind();
	if (p_env->ss_reflections_enabled) {
		_bind(1, rt->effects.mip_maps[1].color);
	}
	_bind(0, rt->color);
	gl::BindFramebuffer(GL_FRAMEBUFFER, picture_fbo);
	gl::Enable(GL_BLEND);
	gl::BlendEquation(GL_FUNC_ADD);
	// Adds to what the picture holds: 0.3 there and 0.5 from the shader make 0.8.
	gl::BlendFunc(GL_ONE, GL_ONE);
	storage->draw_quad();
	gl::Disable(GL_BLEND);

	// Levels made for the reflections would lack the light that was just added, so the chain is
	// made again. The viewport is set again since blurring draws into smaller levels.
	if (used_screen_texture) {
		storage->blur_mip_maps(rt, Rect2());
		gl::Viewport(0, 0, rt->width, rt->height);
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->scene_buffers.fbo);
	gl::DrawBuffer(GL_COLOR_ATTACHMENT0);
	_bind(0, picture);
	storage->shaders.copy.bind();
	storage->draw_quad();
}
