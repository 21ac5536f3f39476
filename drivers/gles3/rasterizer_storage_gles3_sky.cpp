// What surfaces reflect of their surroundings: pictures of a sky, the rougher the more blurred.
//
// A sky is kept as two halves of the space, each squeezed into a square, one above the other.
#include "core/engine/project_settings.h"
#include "drivers/gles3/rasterizer_storage_gles3.h"

using Texture = RasterizerStorageGLES3::Texture;
using Filter = CubemapFilterShaderGLES3;

// Half floats keep light that is brighter than 1, which eight bits a channel would cut off.
static constexpr GLenum COLOR_FORMAT = GL_RGBA16F;
// Used as the number of layers in an array or of mip levels otherwise, and as the divisor for
// roughness.
static constexpr int ROUGHNESS_LEVELS = 6;

// Level 0 gives 0, level 3 gives 0.6, and the last level exactly 1.
static float _get_roughness(int p_level) { return float(p_level) / (ROUGHNESS_LEVELS - 1); }

// Rounds down: 1024 gives 10 and 1000 gives 9. Zero would give -1, so sizes have to be positive.
static int _get_log2(int p_size) { return std::bit_width(uint32_t(p_size)) - 1; }

static void _set_filters(GLenum p_target, GLenum p_minify) {
	gl::TexParameteri(p_target, GL_TEXTURE_MIN_FILTER, p_minify);
	gl::TexParameteri(p_target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

static bool _is_complete() {
	FAIL_AS_V("Condition \"status != 0x8CD5\" is true. Returned: false",
			gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE, false);
	return true;
}

// A picture of two squares that can be drawn into.
struct Canvas {
	FramebufferName fbo;
	TextureName color;

	// Leaves its texture bound on the active unit and its framebuffer bound for drawing, and
	// callers build on both. They choose the unit beforehand, so that the source they read from is
	// not pushed out.
	bool resize(int p_size) {
		gl::BindTexture(GL_TEXTURE_2D, color.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, COLOR_FORMAT, p_size, p_size * 2, 0, GL_RGBA, GL_HALF_FLOAT, nullptr);
		_set_filters(GL_TEXTURE_2D, GL_LINEAR);
		gl::BindFramebuffer(GL_FRAMEBUFFER, fbo.make());
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, color, 0);
		return _is_complete();
	}
};

// Draws both halves of the sky with the program that is bound.
static void _draw_halves(const RasterizerStorageGLES3 &p_storage, Filter &r_filter, int p_size) {
	for (int i = 0; i < 2; ++i) {
		gl::Viewport(0, i * p_size, p_size, p_size);
		r_filter.set_uniform(Filter::Z_FLIP, i != 0);
		p_storage.draw_quad();
	}
}

// This state is global to the context: a scissor or blending left over from drawing a scene would
// cut or mix the pictures made here. It is not put back afterwards, so later drawing has to set
// what it needs.
static void _prepare_state() {
	gl::BindVertexArray(0);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_SCISSOR_TEST);
	gl::Disable(GL_BLEND);
}

// Light is added up as what it is.
void RasterizerStorageGLES3::_read_as_linear(Texture *p_texture) const {
	// The texture must be bound, because the parameter goes to whatever is bound to its target.
	// The flag using_srgb saves setting it twice.
	if (config.srgb_decode_supported && p_texture->srgb && !p_texture->using_srgb) {
		gl::TexParameteri(p_texture->target, GL_TEXTURE_SRGB_DECODE_EXT, GL_DECODE_EXT);
		p_texture->using_srgb = true;
	}
}

// Only notes the panorama; the filtering waits for require_sky. The old results go first, so a
// null or refused texture leaves a sky without any picture.
void RasterizerStorageGLES3::sky_set_texture(const RID &p_sky, const RID &p_cube_map, int p_radiance_size) {
	Sky *sky = get_sky(p_sky);
	FAIL_IF(!sky);
	sky->panorama = RID();
	sky->radiance.release();
	sky->irradiance.release();
	if (p_cube_map.is_null()) {
		return;
	}
	Texture *texture = get_shown_texture(p_cube_map);
	FAIL_IF(!texture);
	FAIL_IF(texture->target != GL_TEXTURE_2D);
	// Half the limit, because the two squares lie one above the other: with a limit of 16384 the
	// largest radiance size is 8192, which makes a picture 16384 high.
	FAIL_IF(p_radiance_size < 1 || p_radiance_size > config.max_texture_size / 2);
	sky->panorama = p_cube_map;
	sky->radiance_size = p_radiance_size;
}

// Filters at the first use and returns null as long as there is nothing to show. The radiance
// texture is the mark of a filtered sky, so a panorama that has no picture yet is tried again at
// the next call.
const RasterizerStorageGLES3::Sky *RasterizerStorageGLES3::require_sky(const RID &p_sky) {
	Sky *sky = get_sky(p_sky);
	if (!sky || !texture_owner.owns(sky->panorama)) {
		return nullptr;
	}
	if (!sky->radiance) {
		_filter_sky(sky);
	}
	return sky->radiance ? sky : nullptr;
}

void RasterizerStorageGLES3::_filter_sky(Sky *p_sky) {
	Texture *texture = get_shown_texture(p_sky->panorama);
	if (!texture->active || (texture->data_size == 0 && !texture->render_target)) {
		// The panorama has no picture yet.
		return;
	}
	_prepare_state();
	_bind(texture);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 0);
	// The longer side decides: 4096 by 2048 gives level 12, where the picture has shrunk to one
	// pixel. The filters read from smaller levels, so all of them must exist.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, _get_log2(MAX(texture->alloc_width, texture->alloc_height)));
	gl::GenerateMipmap(GL_TEXTURE_2D);
	// A panorama closes on itself sideways, but not at its upper and lower edge.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_REPEAT);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
	_read_as_linear(texture);

	_make_irradiance(p_sky, texture);
	_make_radiance(p_sky, texture);
	// Filters and repeats as the texture's flags say.
	texture_set_flags(p_sky->panorama, get_texture(p_sky->panorama)->flags);
	gl::BindFramebuffer(GL_FRAMEBUFFER, system_fbo);
}

// What reaches a surface from all around. It is worked out in a larger picture and shrunk.
void RasterizerStorageGLES3::_make_irradiance(Sky *p_sky, const Texture *p_texture) {
	constexpr int SIZE = 32;
	Filter &filter = shaders.cubemap_filter;
	const int max_size = ProjectSettings::get_singleton()->get("rendering/quality/reflections/irradiance_max_size");
	// Rounded down to a power of two, so a setting of 1000 gives 512, and never larger than the
	// radiance. A sky with a radiance size of 16 thus stays below SIZE, which the clamps further
	// down allow for.
	const int size = MIN(int(std::bit_floor(uint32_t(CLAMP(max_size, SIZE, 2048)))), p_sky->radiance_size);

	// The canvas is bound on another unit because the panorama is read through the binding that
	// _filter_sky made.
	gl::ActiveTexture(GL_TEXTURE1);
	Canvas canvas;
	if (!canvas.resize(size)) {
		return;
	}
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, true);
	filter.set_conditional(Filter::USE_SOURCE_PANORAMA, true);
	filter.set_conditional(Filter::COMPUTE_IRRADIANCE, true);
	filter.bind();
	constexpr int MAX_SHARED_STEPS = 4;
	// For 512 the quotient is 16 and is cut to 4, for 64 it is 2, and for 16 it would be 0 and is
	// raised to 1.
	filter.set_uniform(Filter::SHARED_STEPS, CLAMP(size / SIZE, 1, MAX_SHARED_STEPS));
	// From a level that is about a thousand wide.
	filter.set_uniform(Filter::SOURCE_MIP_LEVEL, float(MAX(_get_log2(p_texture->alloc_width) - 10, 0)));
	_draw_halves(*this, filter, size);
	// Switched off again for the sake of _filter_cube_map, which binds the same program without
	// setting any switch.
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, false);
	filter.set_conditional(Filter::USE_SOURCE_PANORAMA, false);
	filter.set_conditional(Filter::COMPUTE_IRRADIANCE, false);
	// The canvas is still bound from its resize. Its mip levels do the shrinking, as each averages
	// the one above.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	gl::GenerateMipmap(GL_TEXTURE_2D);

	Canvas result;
	const bool is_complete = result.resize(SIZE);
	// The result has a single level, and this applies to it because resize left it bound.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
	gl::BindTexture(GL_TEXTURE_2D, 0);
	if (!is_complete) {
		return;
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, canvas.color);
	CopyShaderGLES3 &copy = shaders.copy;
	copy.set_conditional(CopyShaderGLES3::USE_LOD, true);
	copy.bind();
	// From 512 this is level 9 - 5 = 4, which is 32 wide and so matches the result pixel for
	// pixel. The framebuffer of the result is still bound from resize.
	copy.set_uniform(CopyShaderGLES3::MIP_LEVEL, float(MAX(_get_log2(size) - _get_log2(SIZE), 0)));
	gl::Viewport(0, 0, SIZE, SIZE * 2);
	draw_quad();
	copy.set_conditional(CopyShaderGLES3::USE_LOD, false);
	gl::BindTexture(GL_TEXTURE_2D, p_texture->tex_id);
	// Only the texture is handed to the sky; the framebuffers and the larger canvas end with this
	// method.
	p_sky->irradiance = std::move(result.color);
}

// The first steps of roughness are taken from the panorama, the others from the step before. Nothing may be read from what it is drawn
// into, hence the picture in between, which is the smaller the less there is to see: a layer of an array gets it enlarged.
void RasterizerStorageGLES3::_make_radiance(Sky *p_sky, const Texture *p_texture) {
	constexpr int FROM_PANORAMA = 3;
	constexpr int MIN_LAYER_SIZE = 32;
	Filter &filter = shaders.cubemap_filter;
	const bool is_array = config.use_texture_array_environment;
	const GLenum target = is_array ? GL_TEXTURE_2D_ARRAY : GL_TEXTURE_2D;
	const Filter::Conditional source = is_array ? Filter::USE_SOURCE_DUAL_PARABOLOID_ARRAY : Filter::USE_SOURCE_DUAL_PARABOLOID;
	const int full_size = p_sky->radiance_size;

	gl::ActiveTexture(GL_TEXTURE1);
	gl::BindTexture(target, p_sky->radiance.make());
	if (is_array) {
		gl::TexImage3D(target, 0, COLOR_FORMAT, full_size, full_size * 2, ROUGHNESS_LEVELS, 0, GL_RGBA, GL_HALF_FLOAT, nullptr);
	} else {
		allocate_2d_mip_levels(target, ROUGHNESS_LEVELS, COLOR_FORMAT, full_size, full_size * 2, GL_RGBA, GL_HALF_FLOAT);
		gl::TexParameteri(target, GL_TEXTURE_MAX_LEVEL, ROUGHNESS_LEVELS - 1);
	}
	// Without mip levels for now: an array has just its first level until the end, and a texture
	// whose filter asks for levels it lacks is incomplete and can't be read.
	_set_filters(target, GL_LINEAR);
	gl::BindTexture(target, 0);

	FramebufferName result;
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, true);
	for (int level = 0; level < ROUGHNESS_LEVELS; ++level) {
		// From 512, mip levels go 512, 256, 128, 64, 32, 16. Layers of an array stop at 32, or at
		// the full size if that is smaller, because they are enlarged again.
		const int size = MAX(full_size >> level, is_array ? MIN(full_size, MIN_LAYER_SIZE) : 1);
		Canvas canvas;
		gl::ActiveTexture(GL_TEXTURE1);
		if (!canvas.resize(size)) {
			// Leaves the loop and not the method, so that the switches below are still reset.
			break;
		}
		const bool is_from_panorama = level < FROM_PANORAMA;
		// One of the two sources is on and the other off, set anew for each level, as the program
		// has to change at level 3.
		filter.set_conditional(Filter::USE_SOURCE_PANORAMA, is_from_panorama);
		filter.set_conditional(source, !is_from_panorama);
		filter.bind();
		gl::ActiveTexture(GL_TEXTURE0);
		if (is_from_panorama) {
			gl::BindTexture(GL_TEXTURE_2D, p_texture->tex_id);
			// A quarter of the width spans 90 degrees, as much as one side of a cube map: 4096
			// gives 1024. _filter_cube_map passes the width of a side as it is.
			filter.set_uniform(Filter::SOURCE_RESOLUTION, float(p_texture->alloc_width / 4));
		} else {
			gl::BindTexture(target, p_sky->radiance);
			// Level 3 is the first to get here and reads level 2, which was finished in the round
			// before. The levels must therefore be made in ascending order.
			if (is_array) {
				filter.set_uniform(Filter::SOURCE_ARRAY_INDEX, level - 1);
			} else {
				filter.set_uniform(Filter::SOURCE_MIP_LEVEL, float(level - 1));
			}
		}
		filter.set_uniform(Filter::ROUGHNESS, _get_roughness(level));
		_draw_halves(*this, filter, size);

		gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, result.make());
		if (is_array) {
			gl::FramebufferTextureLayer(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, p_sky->radiance, 0, level);
		} else {
			gl::FramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, target, p_sky->radiance, level);
		}
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, canvas.fbo);
		const int target_size = is_array ? full_size : size;
		// Sizes are equal for mip levels. In an array, a canvas of 32 by 64 is stretched over the
		// layer of full size, smoothed by the linear filter.
		gl::BlitFramebuffer(0, 0, size, size * 2, 0, 0, target_size, target_size * 2, GL_COLOR_BUFFER_BIT, GL_LINEAR);
	}
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, false);
	filter.set_conditional(Filter::USE_SOURCE_PANORAMA, false);
	filter.set_conditional(source, false);

	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(target, p_sky->radiance);
	// Here roughness picks the layer, which leaves the mip levels free for plain shrinking.
	// Without an array the mip levels are the roughness levels, and generating them would
	// overwrite the work above.
	if (is_array) {
		gl::GenerateMipmap(target);
	}
	_set_filters(target, GL_LINEAR_MIPMAP_LINEAR);
	gl::BindTexture(target, 0);
}

// Sides are halved but never fall below 1, as OpenGL demands of a complete texture: 5 by 10 is
// followed by 2x5, 1x2 and 1x1. The texture must be bound; for a cube map, the target is one side.
void RasterizerStorageGLES3::allocate_2d_mip_levels(
		GLenum p_target, int p_count, GLenum p_internal_format, int p_width, int p_height, GLenum p_format, GLenum p_type) {
	for (int i = 0; i < p_count; ++i) {
		gl::TexImage2D(p_target, i, p_internal_format, p_width, p_height, 0, p_format, p_type, nullptr);
		p_width = MAX(p_width / 2, 1);
		p_height = MAX(p_height / 2, 1);
	}
}

RID RasterizerStorageGLES3::texture_create_radiance_cubemap(const RID &p_source, int p_resolution) const {
	Texture *texture = get_texture(p_source);
	FAIL_IF_V(!texture, RID());
	FAIL_IF_V(texture->type != VisualServer::TEXTURE_TYPE_CUBEMAP, RID());
	// One bit for each of the six sides. A side without a picture would make the cube map useless
	// as a source.
	constexpr uint16_t ALL_SIDES = 63;
	FAIL_IF_V(texture->stored_cube_sides != ALL_SIDES, RID());
	// A negative resolution asks for the size of the source. Zero is not a default and is refused
	// below.
	const int resolution = p_resolution < 0 ? texture->width : p_resolution;
	FAIL_IF_V(resolution < 1 || resolution > config.max_cubemap_texture_size, RID());
	// The method is const to its callers, but filtering changes the GL state and adds a texture to
	// the owner.
	return const_cast<RasterizerStorageGLES3 *>(this)->_filter_cube_map(texture, resolution);
}

RID RasterizerStorageGLES3::_filter_cube_map(Texture *p_source, int p_resolution) {
	// The position in this list is also the FACE_ID given to the program, so both must agree.
	// OpenGL's own constants begin with the positive side of each axis, so adding the index to the
	// first of them would swap the sides.
	constexpr GLenum SIDES[] = { GL_TEXTURE_CUBE_MAP_NEGATIVE_X, GL_TEXTURE_CUBE_MAP_POSITIVE_X, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Y, GL_TEXTURE_CUBE_MAP_NEGATIVE_Z, GL_TEXTURE_CUBE_MAP_POSITIVE_Z };
	_prepare_state();
	_bind(p_source);
	_read_as_linear(p_source);

	// Belongs to this method until make_rid takes it at the end. An early return in between would
	// lose it.
	Texture *cube = memnew(Texture);
	cube->flags = VisualServer::TEXTURE_FLAG_MIPMAPS | VisualServer::TEXTURE_FLAG_FILTER;
	cube->width = cube->height = cube->alloc_width = cube->alloc_height = p_resolution;
	cube->format = Image::FORMAT_RGBAH;
	cube->type = VisualServer::TEXTURE_TYPE_CUBEMAP;
	cube->target = GL_TEXTURE_CUBE_MAP;
	cube->gl_format = GL_RGBA;
	cube->gl_internal_format = COLOR_FORMAT;
	cube->gl_type = GL_HALF_FLOAT;
	cube->mipmaps = ROUGHNESS_LEVELS;
	cube->images.resize(6);
	// Marks all six sides as present, so the result passes the test in
	// texture_create_radiance_cubemap and can serve as a source itself.
	cube->stored_cube_sides = 63;
	cube->active = true;
	// The source stays bound on the unit that _bind used.
	gl::ActiveTexture(GL_TEXTURE1);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, _make_texture_name(cube));
	for (const GLenum side : SIDES) {
		allocate_2d_mip_levels(side, ROUGHNESS_LEVELS, COLOR_FORMAT, p_resolution, p_resolution, GL_RGBA, GL_HALF_FLOAT);
	}
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_BASE_LEVEL, 0);
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MAX_LEVEL, ROUGHNESS_LEVELS - 1);
	_set_filters(GL_TEXTURE_CUBE_MAP, GL_LINEAR_MIPMAP_LINEAR);
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_WRAP_R, GL_CLAMP_TO_EDGE);

	Filter &filter = shaders.cubemap_filter;
	filter.bind();
	filter.set_uniform(Filter::SOURCE_RESOLUTION, float(p_source->width));
	FramebufferName fbo;
	gl::BindFramebuffer(GL_FRAMEBUFFER, fbo.make());
	// The size is halved by the same rule as in allocate_2d_mip_levels, so the viewport fits each
	// level: 128 gives 128, 64, 32, 16, 8 and 4.
	for (int level = 0, size = p_resolution; level < ROUGHNESS_LEVELS; ++level, size = MAX(size / 2, 1)) {
		gl::Viewport(0, 0, size, size);
		filter.set_uniform(Filter::ROUGHNESS, _get_roughness(level));
		for (int side = 0; side < 6; ++side) {
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, SIDES[side], cube->tex_id, level);
			// A side that can't be drawn into is reported and left out, and the others still get
			// their picture.
			if (_is_complete()) {
				filter.set_uniform(Filter::FACE_ID, side);
				draw_quad();
			}
		}
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, system_fbo);
	return texture_owner.make_rid(cube);
}
