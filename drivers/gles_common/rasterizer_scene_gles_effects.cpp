// What is behind everything - a panorama, or what a camera films - and what is done to the picture of a view: what is out of focus, what
// glows, and what a screen can show of it.
#include "drivers/gles_common/rasterizer_scene_gles.h"
#include "servers/camera/camera_feed.h"

using Environment = RasterizerSceneGLES::Environment;
using Blur = EffectBlurShaderGLES;
using Tonemap = TonemapShaderGLES;

// Leaves p_unit as the active unit, so calls that follow, such as gl::TexParameteri, act on this
// texture.
static void _bind(int p_unit, GLuint p_texture) {
	gl::ActiveTexture(GL_TEXTURE0 + p_unit);
	gl::BindTexture(GL_TEXTURE_2D, p_texture);
}

static Vector2 _get_pixel_size(int p_width, int p_height) { return Vector2(1.0f / p_width, 1.0f / p_height); }

// Until the guard ends.
class FocusScope {
	Blur &_blur;

	// Without p_dof no quality is chosen, which is how the destructor clears what the constructor
	// has set.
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
	// The conditionals stay with the shader, and _make_glow uses the same one: left on, they would
	// change its passes.
	~FocusScope() { _set(nullptr, false); }
	FocusScope(const FocusScope &) = delete;
	FocusScope &operator=(const FocusScope &) = delete;

	// Comes after the conditionals of a pass have been set, and is needed again for each pass,
	// since they differ between the two. p_end is where the blur is at its full strength, nearer
	// or farther than the distance at which it begins.
	void bind(const Environment::DOFBlur &p_dof, float p_end, const CameraMatrix &p_projection, const Vector2 &p_direction) const {
		constexpr int STEPS[] = { 4, 10, 20 };
		_blur.bind();
		_blur.set_uniform(Blur::DOF_BEGIN, p_dof.distance);
		_blur.set_uniform(Blur::DOF_END, p_end);
		_blur.set_uniform(Blur::DOF_DIR, p_direction);
		// The amount counts squared and is divided by the steps of the quality: 0.2 at medium
		// quality gives 0.04 / 10 = 0.004. The clamp keeps an unknown quality inside the table.
		_blur.set_uniform(Blur::DOF_RADIUS, p_dof.amount * p_dof.amount / STEPS[CLAMP(int(p_dof.quality), 0, 2)]);
		_blur.set_uniform(Blur::CAMERA_Z_NEAR, p_projection.get_z_near());
		_blur.set_uniform(Blur::CAMERA_Z_FAR, p_projection.get_z_far());
	}
};

// Each blur goes through the spare picture and back: across from the picture to the spare one,
// then down from the spare one to the picture. So the result is where it was, and the near blur,
// which comes second, works on what the far blur has left.
void RasterizerSceneGLES::_blur_out_of_focus(const Environment *p_env, const CameraMatrix &p_projection) {
	const RasterizerStorageGLES::RenderTarget *rt = storage->frame.current_rt;
	const Level picture = _get_level(0, 0);
	const Level spare = _get_spare_picture();
	Blur &blur = effect_blur_shader;
	const auto set_filters = [&picture](GLint p_min, GLint p_mag) {
		_bind(0, picture.texture);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, p_min);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, p_mag);
	};
	GLint min_filter = GL_LINEAR;
	_bind(0, picture.texture);
	// The filters belong to the texture, not to the pass, so the one for shrinking is kept here
	// and put back at the end.
	gl::GetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, &min_filter);
	set_filters(GL_NEAREST, GL_NEAREST);
	_bind(1, rt->depth);
	for (const bool is_near : { false, true }) {
		const Environment::DOFBlur &dof = is_near ? p_env->dof_blur_near : p_env->dof_blur_far;
		if (!dof.enabled) {
			continue;
		}
		// Ends with this turn of the loop, so the quality of the far blur is cleared before the
		// near one sets its own.
		const FocusScope focus(blur, dof, p_projection);
		blur.set_conditional(is_near ? Blur::DOF_NEAR_BLUR : Blur::DOF_FAR_BLUR, true);
		for (int i = 0; i < 2; ++i) {
			blur.set_conditional(Blur::DOF_NEAR_FIRST_TAP, is_near && i == 0);
			// A near blur that begins at 2 with a transition of 0.5 ends at 1.5, towards the
			// camera; a far one from 10 with 5 ends at 15. The direction is (1, 0) first, then (0,
			// 1).
			focus.bind(dof, dof.distance + (is_near ? -dof.transition : dof.transition), p_projection, Vector2(1 - i, i));
			// What is read is never what is written: in GL the result of sampling a texture that
			// is being drawn to is undefined.
			_bind(0, i == 0 ? picture.texture : spare.texture);
			gl::BindFramebuffer(GL_FRAMEBUFFER, i == 0 ? spare.fbo : picture.fbo);
			if (is_near && i == 1) {
				// Over what is in focus.
				gl::Enable(GL_BLEND);
				gl::BlendEquation(GL_FUNC_ADD);
				gl::BlendFunc(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
			}
			storage->draw_quad();
		}
		// The far blur replaces the picture without blending. After the near one, blending has to
		// be off for the passes that follow.
		gl::Disable(GL_BLEND);
		blur.set_conditional(is_near ? Blur::DOF_NEAR_BLUR : Blur::DOF_FAR_BLUR, false);
	}
	set_filters(min_filter, GL_LINEAR);
}

// Returns the levels that were made, as bits that _map_tones takes. Level i is blurred across into
// picture i of the second chain, and from there down into picture i + 1 of the first, which is
// also the source of level i + 1.
int RasterizerSceneGLES::_make_glow(const Environment *p_env) {
	const RasterizerStorageGLES::RenderTarget *rt = storage->frame.current_rt;
	constexpr int MAX_LEVELS = 7;
	// The first chain holds the picture itself at 0 and the finished levels from 1 on, so it has
	// room for one level fewer than it has pictures. If nothing is left, no level is made and 0 is
	// returned.
	const int level_count = MIN(_get_level_count(1), _get_level_count(0) - 1);
	int levels = 0;
	int max_level = -1;
	for (int i = 0; i < MAX_LEVELS && level_count > 0; ++i) {
		if (p_env->glow_levels & 1 << i) {
			// Small pictures have fewer.
			max_level = MIN(i, level_count - 1);
			// With 4 levels to be had, a wish for levels 1 and 5 becomes 1 and 3. Wishes beyond
			// the end fall together in one bit.
			levels |= 1 << max_level;
		}
	}

	Blur &blur = effect_blur_shader;
	// Makes the levels nobody asked for as well, since each one is the source of the next.
	for (int i = 0; i <= max_level; ++i) {
		const Level target = _get_level(1, i);
		// Serves both passes, so picture i + 1 of the first chain has to be of the same size as
		// this target.
		gl::Viewport(0, 0, target.width, target.height);
		for (int pass = 0; pass < 2; ++pass) {
			// Exposure, threshold and bloom are applied once, when the picture itself is read;
			// later passes just blur what came of it.
			const bool is_first = i == 0 && pass == 0;
			const Level source = _get_level(pass, i);
			const Blur::Conditional direction = pass == 0 ? Blur::GLOW_GAUSSIAN_HORIZONTAL : Blur::GLOW_GAUSSIAN_VERTICAL;
			blur.set_conditional(direction, true);
			// Set anew in every pass. The second pass of a level turns it off, and the automatic
			// exposure with it, so neither is left on after the loop.
			blur.set_conditional(Blur::GLOW_FIRST_PASS, is_first);
			blur.set_conditional(Blur::GLOW_USE_AUTO_EXPOSURE, is_first && _get_eye_exposure(p_env));
			blur.bind();
			blur.set_uniform(Blur::PIXEL_SIZE, _get_pixel_size(target.width, target.height));
			blur.set_uniform(Blur::LOD, float(source.lod));
			blur.set_uniform(Blur::GLOW_STRENGTH, p_env->glow_strength);
			if (is_first) {
				blur.set_uniform(Blur::EXPOSURE, storage->config.use_linear_colors ? p_env->tonemap_exposure : 1.0f);
				blur.set_uniform(Blur::LUMINANCE_CAP, p_env->glow_hdr_luminance_cap);
				blur.set_uniform(Blur::GLOW_BLOOM, p_env->glow_bloom);
				blur.set_uniform(Blur::GLOW_HDR_THRESHOLD, p_env->glow_hdr_threshold);
				blur.set_uniform(Blur::GLOW_HDR_SCALE, p_env->glow_hdr_scale);
				if (const GLuint exposure = _get_eye_exposure(p_env)) {
					_bind(1, exposure);
					blur.set_uniform(Blur::AUTO_EXPOSURE_GREY, p_env->auto_exposure_scale);
				}
			}
			_bind(0, source.texture);
			gl::BindFramebuffer(GL_FRAMEBUFFER, pass == 0 ? target.fbo : _get_level(0, i + 1).fbo);
			storage->draw_quad();
			blur.set_conditional(direction, false);
		}
	}
	// The levels are smaller than the picture, and later passes count on the full size.
	gl::Viewport(0, 0, rt->width, rt->height);
	return levels;
}

// Draws the picture, with glow and corrections, to the output of the render target. Conditionals
// are set before the shader is bound and uniforms after. Without an environment p_glow_levels must
// be 0, since the glow settings are read from p_env unchecked.
void RasterizerSceneGLES::_map_tones(const Environment *p_env, int p_glow_levels) {
	const RasterizerStorageGLES::RenderTarget *rt = storage->frame.current_rt;
	const GLuint picture = _get_level(0, 0).texture;
	const GLuint eye_exposure = _get_eye_exposure(p_env);
	// Without linear colours the picture is what the screen shows.
	const bool is_linear = storage->config.use_linear_colors;
	Tonemap &shader = tonemap_shader;
	const auto set_environment_conditionals = [&](const Environment *env, int glow_levels) {
		// The linear mode has no conditional of its own: it is what remains when the three below
		// are off.
		const int mode = env && is_linear ? int(env->tonemap_mode) : int(VisualServer::ENV_TONE_MAPPER_LINEAR);
		shader.set_conditional(Tonemap::USE_REINHARD_TONEMAPPER, mode == VisualServer::ENV_TONE_MAPPER_REINHARD);
		shader.set_conditional(Tonemap::USE_FILMIC_TONEMAPPER, mode == VisualServer::ENV_TONE_MAPPER_FILMIC);
		shader.set_conditional(Tonemap::USE_ACES_TONEMAPPER, mode == VisualServer::ENV_TONE_MAPPER_ACES);
		shader.set_conditional(Tonemap::USE_AUTO_EXPOSURE, env && eye_exposure);
		for (int i = 0; i < 7; ++i) {
			// Counts on the conditionals of the seven levels following each other. The bits 0b1010
			// turn on the second and the fourth.
			shader.set_conditional(Tonemap::Conditional(Tonemap::USE_GLOW_LEVEL1 + i), glow_levels & 1 << i);
		}
		// Additive blending is what remains when none of the three conditionals below is set.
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
	// A level of detail of 0 says that the first glow level has a texture of its own. Otherwise
	// the levels are found in the smaller images of the picture, bound to unit 2.
	const bool has_own_levels = p_glow_levels && _get_level(0, 1).lod == 0;
	shader.set_conditional(Tonemap::USE_COLOR_CORRECTION, has_correction);
	shader.set_conditional(Tonemap::USE_MULTI_TEXTURE_GLOW, has_own_levels);
	shader.set_conditional(Tonemap::KEEP_3D_LINEAR, !is_linear || rt->flags[RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR]);
	shader.set_conditional(Tonemap::USE_FXAA, rt->use_fxaa);
	shader.bind();

	shader.set_uniform(Tonemap::EXPOSURE, p_env && is_linear ? p_env->tonemap_exposure : 1.0f);
	shader.set_uniform(Tonemap::KEEP_ALPHA, rt->flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT]);
	shader.set_uniform(Tonemap::PIXEL_SIZE, _get_pixel_size(rt->width, rt->height));
	if (p_env) {
		shader.set_uniform(Tonemap::WHITE, p_env->tonemap_white);
		shader.set_uniform(Tonemap::BCS, Vector3(p_env->adjustment_brightness, p_env->adjustment_contrast, p_env->adjustment_saturation));
	}
	if (has_correction) {
		const RasterizerStorageGLES::Texture *correction = storage->get_shown_texture(p_env->adjustment_color_correction);
		shader.set_uniform(Tonemap::COLOR_CORRECTION_PIXEL_SIZE, _get_pixel_size(correction->alloc_width, correction->alloc_height));
	}
	if (p_glow_levels) {
		// Levels count from 1, so they take the units from 4 on and leave unit 3 to the colour
		// correction.
		constexpr int FIRST_LEVEL_UNIT = 3;
		_bind(2, picture);
		for (int i = 1; has_own_levels && i <= 7; ++i) {
			// Bit 0 stands for the picture at 1 in the first chain, where _make_glow put its first
			// level.
			if (p_glow_levels & 1 << (i - 1)) {
				_bind(FIRST_LEVEL_UNIT + i, _get_level(0, i).texture);
			}
		}
		shader.set_uniform(Tonemap::GLOW_INTENSITY, p_env->glow_intensity);
		shader.set_uniform(Tonemap::GLOW_TEXTURE_SIZE, Vector2(rt->width, rt->height));
	}
	if (eye_exposure) {
		_bind(1, eye_exposure);
		shader.set_uniform(Tonemap::AUTO_EXPOSURE_GREY, p_env->auto_exposure_scale);
	}
	_bind(0, picture);
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->get_output_fbo());
	storage->draw_quad();

	// The shader keeps its conditionals, so the next use would inherit those of this environment.
	set_environment_conditionals(nullptr, 0);
	shader.set_conditional(Tonemap::USE_COLOR_CORRECTION, false);
	shader.set_conditional(Tonemap::USE_MULTI_TEXTURE_GLOW, false);
	shader.set_conditional(Tonemap::USE_FXAA, false);
}

// Sets the state for the sky and fills sky_verts with the four corners of the screen, each with
// the direction it looks in. Returns the camera that was used, which differs from p_projection
// when there is a field of view for the sky alone.
CameraMatrix RasterizerSceneGLES::_begin_sky(
		const RID &p_panorama, const CameraMatrix &p_projection, const Transform &p_transform, float p_custom_fov) {
	gl::ActiveTexture(GL_TEXTURE0);
	storage->bind_texture(p_panorama, true);
	// The zenith has nothing of the ground.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::DepthMask(GL_TRUE);
	gl::Enable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	// GL_LESS would turn away a fragment whose depth equals what is stored, such as one at the far
	// end over a cleared buffer.
	gl::DepthFunc(GL_LEQUAL);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);

	CameraMatrix camera = p_projection;
	if (p_custom_fov != 0) {
		camera.set_perspective(p_custom_fov, p_projection.get_aspect(), p_projection.get_z_near(), p_projection.get_z_far());
	}
	struct Vertex {
		Vector3 position;
		Vector3 direction;
	};
	Vertex vertices[] = {
		{ Vector3(-1, -1, 1), Vector3(0, 1, 0) },
		{ Vector3(1, -1, 1), Vector3(1, 1, 0) },
		{ Vector3(1, 1, 1), Vector3(1, 0, 0) },
		{ Vector3(-1, 1, 1), Vector3(0, 0, 0) },
	};
	// Half extents describe a view with its axis in the middle. If the projection is off centre,
	// the corners keep their plain coordinates from 0 to 1.
	if (camera.matrix[2][0] == 0 && camera.matrix[2][1] == 0) {
		const Vector2 extents = camera.get_viewport_half_extents();
		const real_t z_near = p_projection.get_z_near();
		for (Vertex &vertex : vertices) {
			Vector3 &direction = vertex.direction;
			// Turns a coordinate from 0 to 1 into a point on the near plane: (0, 1), the lower
			// left corner, becomes (-extents.x, -extents.y, -z_near).
			direction = Vector3((direction.x * 2 - 1) * extents.x, (direction.y * 2 - 1) * -extents.y, -z_near);
			// The basis alone is used, since moving the camera must not shift the sky.
			direction = p_transform.basis.xform(direction).normalized();
			direction.z = -direction.z;
		}
	}
	gl::BindBuffer(GL_ARRAY_BUFFER, sky_verts);
	gl::BufferData(GL_ARRAY_BUFFER, sizeof(vertices), vertices, GL_DYNAMIC_DRAW);
	gl::BindBuffer(GL_ARRAY_BUFFER, 0);
	return camera;
}

// Leaves the depth buffer untouched, so whatever is drawn later covers the picture. Blending,
// depth and culling are simply switched on at the end, whatever they were before.
void RasterizerSceneGLES::_draw_background_picture() const {
	gl::Disable(GL_BLEND);
	gl::DepthMask(GL_FALSE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	storage->draw_quad();
	gl::Enable(GL_BLEND);
	gl::DepthMask(GL_TRUE);
	gl::Enable(GL_DEPTH_TEST);
	gl::Enable(GL_CULL_FACE);
}

// When there is no server, no such feed or no image yet, returns false before anything is bound,
// and r_picture keeps what it had.
bool RasterizerSceneGLES::_bind_camera_picture(int p_feed_id, CameraPicture &r_picture) const {
	const CameraServer *server = CameraServer::get_singleton();
	const Ref<CameraFeed> feed = server ? server->get_feed_by_id(p_feed_id) : Ref<CameraFeed>();
	if (feed.is_null() || feed->get_image_width() < 1 || feed->get_image_height() < 1) {
		return false;
	}
	const CameraFeed::FeedDataType type = feed->get_data_type();
	const bool is_separate = type == CameraFeed::FEED_YCBCR_SEP;
	if (is_separate) {
		// Unit 1 comes first, so that unit 0 is the active one in the end, whatever the kind of
		// feed.
		gl::ActiveTexture(GL_TEXTURE1);
		storage->bind_texture(feed->get_texture(CameraServer::FEED_CBCR_IMAGE), false);
	}
	gl::ActiveTexture(GL_TEXTURE0);
	storage->bind_texture(feed->get_texture(CameraServer::FEED_RGBA_IMAGE), false);
	r_picture = { is_separate || type == CameraFeed::FEED_YCBCR, is_separate, feed->get_transform() };
	return true;
}
