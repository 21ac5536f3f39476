// What surfaces reflect of their surroundings: a cube map whose levels are the rougher the smaller they are.
#include "drivers/gles2/rasterizer_storage_gles2.h"

using Filter = CubemapFilterShaderGLES2;

// Works on the texture bound to the active unit. Magnifying has no mipmap modes, so only the
// filter for minifying is a parameter.
static void _set_filters(GLenum p_target, GLenum p_minify) {
	gl::TexParameteri(p_target, GL_TEXTURE_MIN_FILTER, p_minify);
	gl::TexParameteri(p_target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(p_target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

// Draws each side into a plain texture and copies it over, so the cube map itself is no render
// target. A size of 8 from level 0 makes 8, 4, 2 and 1 in levels 0 to 3, all of which must have
// storage already.
void RasterizerStorageGLES2::filter_cube_map(GLuint p_cube_map, int p_first_level, int p_size) {
	// The order is that of the shader's `FACE_ID`: number 0 is negative X, unlike OpenGL's own
	// order.
	constexpr GLenum SIDES[] = { GL_TEXTURE_CUBE_MAP_NEGATIVE_X, GL_TEXTURE_CUBE_MAP_POSITIVE_X, GL_TEXTURE_CUBE_MAP_NEGATIVE_Y,
		GL_TEXTURE_CUBE_MAP_POSITIVE_Y, GL_TEXTURE_CUBE_MAP_NEGATIVE_Z, GL_TEXTURE_CUBE_MAP_POSITIVE_Z };
	// Left on by earlier drawing, these could cut off the quad or mix it with old pixels.
	for (const GLenum capability : { GL_CULL_FACE, GL_DEPTH_TEST, GL_SCISSOR_TEST, GL_BLEND }) {
		gl::Disable(capability);
	}
	gl::ActiveTexture(GL_TEXTURE1);
	gl::BindTexture(GL_TEXTURE_2D, radical_inverse_vdc_cache_tex);
	gl::BindFramebuffer(GL_FRAMEBUFFER, mipmap_blur_fbo.make());
	Filter &filter = shaders.cubemap_filter;
	for (int level = p_first_level, size = p_size; size > 0; ++level, size >>= 1) {
		gl::ActiveTexture(GL_TEXTURE3);
		gl::BindTexture(GL_TEXTURE_2D, mipmap_blur_color.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGB, size, size, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
		_set_filters(GL_TEXTURE_2D, GL_LINEAR);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, mipmap_blur_color, 0);
		gl::BindTexture(GL_TEXTURE_2D, 0);
		gl::ActiveTexture(GL_TEXTURE2);
		gl::BindTexture(GL_TEXTURE_CUBE_MAP, p_cube_map);
		gl::Viewport(0, 0, size, size);
		filter.set_conditional(Filter::USE_DIRECT_WRITE, level == 0);
		filter.bind();
		// Level 2 has a roughness of 0.4; from level 5 on it is 1.
		filter.set_uniform(Filter::ROUGHNESS, MIN(level / 5.0f, 1.0f));
		for (int side = 0; side < 6; ++side) {
			filter.set_uniform(Filter::FACE_ID, side);
			draw_quad();
			// Reads the framebuffer and writes to the cube map on the active unit, which must
			// still be unit 2.
			gl::CopyTexSubImage2D(SIDES[side], level, 0, 0, 0, 0, size, size);
		}
	}
	filter.set_conditional(Filter::USE_DIRECT_WRITE, false);
	gl::ActiveTexture(GL_TEXTURE1);
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::ActiveTexture(GL_TEXTURE0);
}

void RasterizerStorageGLES2::sky_set_texture(const RID &p_sky, const RID &p_cube_map, int p_radiance_size) {
	Sky *sky = get_sky(p_sky);
	FAIL_IF(!sky);
	// The old sky goes before the checks, so a refused texture leaves an empty sky. The new one is
	// only noted here; `require_sky` filters it.
	sky->panorama = RID();
	sky->radiance.release();
	if (p_cube_map.is_null()) {
		return;
	}
	const Texture *texture = get_shown_texture(p_cube_map);
	FAIL_IF(!texture);
	FAIL_IF(texture->target != GL_TEXTURE_2D);
	const int size = p_radiance_size / 2;
	FAIL_IF(size > config.max_cubemap_texture_size);
	sky->panorama = p_cube_map;
	sky->radiance_size = p_radiance_size;
}

const RasterizerStorageGLES2::Sky *RasterizerStorageGLES2::require_sky(const RID &p_sky) {
	Sky *sky = get_sky(p_sky);
	// The sky may come back without a picture, so callers have to look at `radiance`.
	if (!sky || sky->radiance || !texture_owner.owns(sky->panorama)) {
		return sky;
	}
	const int size = sky->radiance_size / 2;
	const Texture *texture = get_shown_texture(sky->panorama);
	// Nothing is made yet, so a later call tries again. A viewport's texture has no data of its
	// own but can be used.
	if (size < 1 || !texture->active || (texture->data_size == 0 && !texture->render_target)) {
		// Or its picture is still to come.
		return sky;
	}

	gl::ActiveTexture(GL_TEXTURE2);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, sky->radiance.make());
	for (int side = 0; side < 6; ++side) {
		gl::TexImage2D(GL_TEXTURE_CUBE_MAP_POSITIVE_X + side, 0, GL_RGB, size, size, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
	}
	// All levels, too.
	gl::GenerateMipmap(GL_TEXTURE_CUBE_MAP);
	_set_filters(GL_TEXTURE_CUBE_MAP, GL_LINEAR_MIPMAP_LINEAR);

	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, texture->tex_id);
	// Only for the filtering: the panorama may have other filters, which come back with its flags
	// below.
	_set_filters(GL_TEXTURE_2D, GL_LINEAR);
	shaders.cubemap_filter.set_conditional(Filter::USE_SOURCE_PANORAMA, true);
	filter_cube_map(sky->radiance, 0, size);
	shaders.cubemap_filter.set_conditional(Filter::USE_SOURCE_PANORAMA, false);
	gl::ActiveTexture(GL_TEXTURE2);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	// Filters and repeats as the texture's flags say.
	texture_set_flags(sky->panorama, get_texture(sky->panorama)->flags);
	gl::BindFramebuffer(GL_FRAMEBUFFER, system_fbo);
	return sky;
}
