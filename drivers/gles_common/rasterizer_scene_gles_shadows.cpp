// Draws what lights see into maps of shadows: depths, or moments of them that are blurred afterwards.
#include "drivers/gles_common/rasterizer_scene_gles.h"
#include "servers/visual/scene/visual_server_scene.h"
#include "servers/visual/visual_server_globals.h"

// Draws the shadows of lights, one pass per call of render_shadow, into the map that directional
// lights share, into a slot of an atlas, or into a cube map that is copied to the slot after its
// sixth side. The two setup methods choose framebuffer, rectangle and biases, and the _require
// methods make maps when they are first needed. While _msm_in_use holds, moments are drawn instead
// of depths, and hvk_render_msm has to blur them after the light's last pass. _get_split_matrix
// and _get_slot then give the matrices for looking up the results.
bool RasterizerSceneGLES::_msm_in_use() const {
	// In the normal mode one visible spot light turns moments off for all lights, so the answer
	// can change while the setting stays the same. Without a scene no spot light is assumed.
	return shadow_filter_mode == SHADOW_FILTER_MSM_HIGH ||
			(shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL &&
					!(VSG::scene && VSG::scene->hvk_has_visible_light_of_type(VisualServer::LIGHT_SPOT)));
}

void RasterizerSceneGLES::_clear_moments() const {
	if (shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL) {
		gl::ClearColor(1, 0.99755993, 0.89343751, 0);
	} else {
		gl::ClearColor(1, 1, 1, 1);
	}
	// Obeys the scissor test and the color mask, so callers set both first: _require_moments for
	// the whole map, render_shadow for one light's part.
	gl::Clear(GL_COLOR_BUFFER_BIT);
}

void RasterizerSceneGLES::_require_shadow_map(ShadowMap &r_map, int p_size, const char *p_error) const {
	// The size of an existing map isn't compared. Whoever changes the size must drop the map, as
	// shadow_atlas_set_size does.
	if (r_map.fbo) {
		return;
	}
	const RasterizerStorageGLES::Config &config = storage->config;
	gl::BindFramebuffer(GL_FRAMEBUFFER, r_map.fbo.make());
	gl::ActiveTexture(GL_TEXTURE0);
	// Here depths end up in a color texture that shaders can read, and the renderbuffer serves
	// only the depth test. In the other case the depth texture itself is read.
	if (config.use_rgba_3d_shadows) {
		gl::BindRenderbuffer(GL_RENDERBUFFER, r_map.depth_buffer.make());
		gl::RenderbufferStorage(GL_RENDERBUFFER, config.depth_buffer_internalformat, p_size, p_size);
		gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, r_map.depth_buffer);
		gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
		gl::BindTexture(GL_TEXTURE_2D, r_map.color.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, p_size, p_size, 0, GL_RGBA, GL_UNSIGNED_BYTE, nullptr);
		_set_sampling(GL_TEXTURE_2D, GL_NEAREST);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, r_map.color, 0);
	} else {
		gl::BindTexture(GL_TEXTURE_2D, r_map.depth.make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, _get_depth_format(), p_size, p_size, 0, GL_DEPTH_COMPONENT, config.depth_type, nullptr);
		_set_sampling(GL_TEXTURE_2D, shadow_map_filter);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, r_map.depth, 0);
		// The framebuffer has no color attachment, so nothing may be written to or read from one.
		gl::DrawBuffer(GL_NONE);
		gl::ReadBuffer(GL_NONE);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
	if (gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) {
		PRINT_ERROR(p_error);
	}
	// A clear is limited by the scissor test and the depth mask, and either could be left over
	// from earlier drawing. Parts that aren't drawn yet hold 0, the nearest depth, whereas
	// render_shadow clears to 1 before it draws.
	gl::Disable(GL_SCISSOR_TEST);
	gl::DepthMask(GL_TRUE);
	gl::ClearDepth(0);
	gl::Clear(GL_DEPTH_BUFFER_BIT);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
}

// A cube map can hold a depth cube and a moment cube side by side. Each is made once, on first
// use, with one framebuffer per side.
void RasterizerSceneGLES::_require_cube_map(ShadowCubeMap &r_map, bool p_has_moments) const {
	if (p_has_moments ? r_map.msm_cubemap : r_map.cubemap) {
		return;
	}
	TextureName &cubemap = p_has_moments ? r_map.msm_cubemap : r_map.cubemap;
	const int size = r_map.size;
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, cubemap.make());
	for (const GLenum side : CUBE_SIDES) {
		if (p_has_moments) {
			gl::TexImage2D(side, 0, GL_RGBA32F, size, size, 0, GL_RGBA, GL_FLOAT, nullptr);
		} else {
			gl::TexImage2D(side, 0, _get_depth_format(), size, size, 0, GL_DEPTH_COMPONENT, storage->config.depth_type, nullptr);
		}
	}
	_set_sampling(GL_TEXTURE_CUBE_MAP, GL_NEAREST);
	if (p_has_moments) {
		// All six sides share this depth buffer, so it has to be cleared before each side, which
		// render_shadow does.
		gl::BindRenderbuffer(GL_RENDERBUFFER, r_map.msm_depth.make());
		gl::RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, size, size);
		gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
	}
	for (int i = 0; i < 6; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, p_has_moments ? r_map.msm_fbo[i].make() : r_map.fbo[i].make());
		if (p_has_moments) {
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, CUBE_SIDES[i], cubemap, 0);
			gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, r_map.msm_depth);
		} else {
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, CUBE_SIDES[i], cubemap, 0);
			gl::DrawBuffer(GL_NONE);
			gl::ReadBuffer(GL_NONE);
		}
		// A side that fails is reported, and the others are still set up.
		LEAVE_IF("Condition \"status != 0x8CD5\" is true. Continuing.",
				gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE, continue);
	}
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
}

// Returns true if the map was made anew, which means that its former content is lost. A switch
// between the two moment modes changes the format and so has this effect even at the same size.
bool RasterizerSceneGLES::_require_moments(MomentMap &r_map, int p_size, bool p_has_depth, const char *p_error) const {
	const GLenum format = shadow_filter_mode == SHADOW_FILTER_MSM_NORMAL ? GL_RGBA16 : GL_RGBA32F;
	if (r_map.size == p_size && r_map.format == format) {
		return false;
	}
	r_map = MomentMap();
	r_map.size = p_size;
	r_map.format = format;
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, r_map.msm_color.make());
	gl::TexImage2D(GL_TEXTURE_2D, 0, format, p_size, p_size, 0, GL_RGBA, GL_FLOAT, nullptr);
	// What has no depth is read texel by texel.
	_set_sampling(GL_TEXTURE_2D, p_has_depth ? GL_LINEAR : GL_NEAREST);
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::BindFramebuffer(GL_FRAMEBUFFER, r_map.msm_fbo.make());
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, r_map.msm_color, 0);
	if (p_has_depth) {
		gl::BindRenderbuffer(GL_RENDERBUFFER, r_map.msm_depth.make());
		gl::RenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH_COMPONENT24, p_size, p_size);
		gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
		gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, r_map.msm_depth);
	}
	if (gl::CheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE) {
		// The whole map gets the values of an empty scene, so slots that aren't drawn yet cast no
		// stray shadows. Color writes may be off after a depth pass, and then the clear would do
		// nothing.
		gl::Disable(GL_SCISSOR_TEST);
		gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
		_clear_moments();
	} else {
		PRINT_ERROR(p_error);
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
	return true;
}

// Makes the kind of map that is in use now and sees to it that shadows from the other kind aren't
// taken for current ones.
void RasterizerSceneGLES::_choose_shadow_maps(ShadowAtlas *r_atlas) {
	const bool is_msm = _msm_in_use();
	const bool is_new = is_msm && _require_moments(r_atlas->moments, r_atlas->size, true, "atlas msm shadow framebuffer status invalid");
	// Asks for the mode and not for is_msm: when only a visible spot light turns moments off, the
	// map is kept for later.
	if (shadow_filter_mode < SHADOW_FILTER_MSM_NORMAL) {
		r_atlas->moments = MomentMap();
	}
	if (!is_msm) {
		_require_shadow_map(r_atlas->map, r_atlas->size, "Shadow atlas framebuffer status invalid");
	}
	// The exchange stands first so that the new kind is stored in any case. A new depth map needs
	// no test of its own, since a change of size has already emptied the slots.
	if (std::exchange(r_atlas->uses_moments, is_msm) == is_msm && !is_new) {
		return;
	}
	for (ShadowAtlas::Quadrant &quadrant : r_atlas->quadrants) {
		for (ShadowAtlas::Quadrant::Shadow &shadow : quadrant.shadows) {
			// No longer matches the light's version, so shadow_atlas_update_light returns true for
			// each owner at its next update.
			shadow.version = ShadowAtlas::NO_VERSION;
		}
	}
}

void RasterizerSceneGLES::update_shadow_filter_mode() {
	shadow_filter_mode = shadow_filter_mode_setting;
	// Moments of atlases aren't dropped here but in _choose_shadow_maps, when a light of the atlas
	// is next updated.
	if (shadow_filter_mode < SHADOW_FILTER_MSM_NORMAL) {
		directional_shadow.moments = MomentMap();
		msm_blurs.clear();
	}
}

int RasterizerSceneGLES::get_directional_light_shadow_size(const RID &p_light_instance) {
	FAIL_IF_V(directional_shadow.light_count == 0, 0);
	const LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF_V(!light_instance, 0);
	// The result is the height of one split, which can be less than its width. With a map of 4096
	// and three lights each light has 2048, and with two or four splits each split is 1024 high.
	const int size = directional_shadow.light_count == 1 ? directional_shadow.size : directional_shadow.size / 2;
	return light_instance->light_ptr->directional_shadow_mode == VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL ? size : size / 2;
}

// Of what an omni light sees: the second one is behind it.
static Rect2 _get_half(const RasterizerStorageGLES::Light *p_light, Rect2 p_slot, int p_half) {
	// The comparison gives an index into the vector: 1, for y, if the detail is horizontal, else
	// 0, for x. A slot 512 wide at x = 1024 then has halves 256 wide at 1024 and 1280.
	const int axis = p_light->omni_shadow_detail == VisualServer::LIGHT_OMNI_SHADOW_DETAIL_HORIZONTAL;
	const int size = int(p_slot.size[axis]) / 2;
	p_slot.size[axis] = size;
	p_slot.position[axis] += size * p_half;
	return p_slot;
}

// From clip space into a part of a shadow map.
static CameraMatrix _get_map_matrix(const Rect2 &p_rect) {
	CameraMatrix rect;
	rect.set_light_atlas_rect(p_rect);
	CameraMatrix bias;
	bias.set_light_bias();
	// The right matrix acts first: it takes -1 to 1 into 0 to 1, and the left one then scales and
	// moves this into the part. With a part at 0.5 of size 0.5, an x of -0.5 becomes 0.25 and then
	// 0.625.
	return rect * bias;
}

int RasterizerSceneGLES::_get_split_count(const Light *p_light) {
	switch (p_light->directional_shadow_mode) {
		case VisualServer::LIGHT_DIRECTIONAL_SHADOW_ORTHOGONAL: return 1;
		case VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_2_SPLITS: return 2;
		case VisualServer::LIGHT_DIRECTIONAL_SHADOW_PARALLEL_4_SPLITS: return 4;
	}
	return 0;
}

Rect2 RasterizerSceneGLES::_get_split_rect(const LightInstance *p_light, int p_split) {
	const int count = _get_split_count(p_light->light_ptr);
	// In whole pixels.
	int x = p_light->directional_rect.position.x;
	int y = p_light->directional_rect.position.y;
	int width = p_light->directional_rect.size.x;
	int height = p_light->directional_rect.size.y;
	// Four splits form a grid, with the low bit of p_split as column and the high bit as row. Two
	// splits lie one above the other in full width. In a square of 4096, split 3 of 4 begins at
	// (2048, 2048).
	if (count == 4) {
		width /= 2;
		x += p_split & 1 ? width : 0;
	}
	if (count > 1) {
		height /= 2;
		y += (count == 4 ? p_split >> 1 : p_split) ? height : 0;
	}
	return Rect2(x, y, width, height);
}

// Limits drawing to what is needed of a split. seen is in fractions of the split, and the border
// leaves drawn texels around it for the blur to read. For a split at x = 2048 that is 1024 wide,
// seen from 0.25 to 0.75 and a blur size of 2, the border is 6 and x runs from 2298 to 2822.
Rect2 RasterizerSceneGLES::_get_seen_rect(const LightInstance *p_light, int p_split) const {
	const Rect2 rect = _get_split_rect(p_light, p_split);
	const Rect2 &seen = p_light->shadow_transform[p_split].seen;
	const real_t border = msm_shadow_blur_size + 4;
	const Vector2 begin = (rect.position + seen.position * rect.size).floor() - Vector2(border, border);
	const Vector2 end = (rect.position + (seen.position + seen.size) * rect.size).ceil() + Vector2(border, border);
	// One infinite or NaN value makes the whole sum so, and then the full split is drawn.
	const bool is_finite = std::isfinite(begin.x + begin.y + end.x + end.y);
	return is_finite ? rect.clip(Rect2(begin, end - begin)) : rect;
}

// Leads from the camera's view space to texture coordinates in the map. Read from the right: into
// the light's space, through the split's projection, then into its part. r_part is that part in
// fractions of the map.
CameraMatrix RasterizerSceneGLES::_get_split_matrix(
		const LightInstance *p_light, int p_split, const Transform &p_camera_inverse, Rect2 &r_part) const {
	r_part = _get_split_rect(p_light, p_split);
	r_part.position /= directional_shadow.size;
	r_part.size /= directional_shadow.size;
	const LightInstance::ShadowTransform &split = p_light->shadow_transform[p_split];
	return _get_map_matrix(r_part) * split.camera * CameraMatrix((p_camera_inverse * split.transform).affine_inverse());
}

// Returns false if the light has no shadow to look up, and may leave r_matrix and r_part as they
// were.
bool RasterizerSceneGLES::_get_slot(const LightInstance *p_light, const ShadowAtlas *p_atlas, const Transform &p_camera_inverse,
		CameraMatrix &r_matrix, Rect2 &r_part) {
	const Light *light = p_light->light_ptr;
	if (!light->shadow || !p_atlas || !p_atlas->shadow_owners.has(p_light->self)) {
		return false;
	}
	r_part = p_atlas->get_slot_rect(p_atlas->shadow_owners[p_light->self]);
	if (light->type == VisualServer::LIGHT_OMNI) {
		// Only the first half is returned. The second follows it directly along the axis that
		// _get_half picks.
		r_part = _get_half(light, r_part, 0);
	}
	r_part.position /= p_atlas->size;
	r_part.size /= p_atlas->size;
	// inverse() is right only for a basis without scale, hence the orthonormalization. For omni
	// lights the matrix ends here, in the light's space, because no single projection covers all
	// directions.
	r_matrix = CameraMatrix((p_camera_inverse * p_light->transform).orthonormalized().inverse());
	if (light->type != VisualServer::LIGHT_OMNI) {
		r_matrix = _get_map_matrix(r_part) * p_light->shadow_transform[0].camera * r_matrix;
	}
	return true;
}

bool RasterizerSceneGLES::_setup_directional_shadow(LightInstance *r_light, int p_pass, ShadowPass &r_pass) {
	FAIL_INDEX_V(p_pass, 4, false);
	if (directional_shadow.size == 0) {
		return false;
	}
	// The first pass of a light in a scene pass takes the next free index and a rectangle. Its
	// other splits come here again and must keep both.
	if (r_light->last_scene_shadow_pass != scene_pass) {
		r_light->last_scene_shadow_pass = scene_pass;
		r_light->light_directional_index = directional_shadow.current_light++;
		const int size = directional_shadow.size;
		const int index = r_light->light_directional_index;
		Rect2 &rect = r_light->directional_rect;
		switch (directional_shadow.light_count) {
			case 1: rect = Rect2(0, 0, size, size); break;
			case 2: rect = Rect2(0, index == 1 ? size / 2 : 0, size, size / 2); break;
			// Quarters of the map, chosen by the two low bits of the index: with a size of 4096,
			// index 3 gets the one at (2048, 2048).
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
	if (_msm_in_use()) {
		_require_moments(directional_shadow.moments, directional_shadow.size, true, "Directional msm shadow framebuffer status invalid");
		r_pass.fbo = directional_shadow.moments.msm_fbo;
	} else {
		_require_shadow_map(directional_shadow.map, directional_shadow.size, "Directional shadow framebuffer status invalid");
		r_pass.fbo = directional_shadow.map.fbo;
	}
	return true;
}

// An omni light that wants a cube but can't have one is drawn like the others, in two halves.
bool RasterizerSceneGLES::_is_cube(const Light *p_light) const {
	return p_light->type == VisualServer::LIGHT_OMNI && p_light->omni_shadow_mode == VisualServer::LIGHT_OMNI_SHADOW_CUBE &&
			can_render_omni_shadow_cube();
}

bool RasterizerSceneGLES::_setup_local_shadow(const LightInstance *p_light, const RID &p_shadow_atlas, int p_pass, ShadowPass &r_pass) {
	const ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_shadow_atlas);
	FAIL_IF_V(!shadow_atlas, false);
	// Slots are given out by shadow_atlas_update_light, which also makes the atlas's maps, so it
	// has to run before this.
	if (!shadow_atlas->shadow_owners.has(p_light->self)) {
		return false;
	}
	const bool is_msm = _msm_in_use();
	const Light *light = p_light->light_ptr;
	const float *param = light->param;
	Rect2 rect = shadow_atlas->get_slot_rect(shadow_atlas->shadow_owners[p_light->self]);
	r_pass.fbo = is_msm ? shadow_atlas->moments.msm_fbo : shadow_atlas->map.fbo;
	if (_is_cube(light)) {
		FAIL_INDEX_V(p_pass, 6, false);
		// The largest one that isn't larger than the slot.
		uint32_t index = shadow_cubemaps.size() - 1;
		while (index > 0 && shadow_cubemaps[index - 1].size <= rect.size.x) {
			--index;
		}
		_require_cube_map(shadow_cubemaps[index], is_msm);
		r_pass.cube_map = &shadow_cubemaps[index];
		// The biases aren't set for a cube. _copy_cube_to_atlas applies the shadow bias when it
		// writes the slot.
		r_pass.fbo = is_msm ? r_pass.cube_map->msm_fbo[p_pass] : r_pass.cube_map->fbo[p_pass];
		rect = Rect2(0, 0, r_pass.cube_map->size, r_pass.cube_map->size);
	} else {
		r_pass.bias = param[VisualServer::LIGHT_PARAM_SHADOW_BIAS];
		if (light->type == VisualServer::LIGHT_OMNI) {
			FAIL_INDEX_V(p_pass, 2, false);
			rect = _get_half(light, rect, p_pass);
			// The two passes look in opposite directions from the same transform, and the sign
			// tells them apart.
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

void RasterizerSceneGLES::render_shadow(
		const RID &p_light_instance, const RID &p_shadow_atlas, int p_pass, InstanceBase **p_cull_result, int p_cull_count) {
	++render_pass;
	LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	const Light *light = light_instance->light_ptr;
	const bool is_directional = light->type == VisualServer::LIGHT_DIRECTIONAL;
	ShadowPass shadow;
	if (is_directional ? !_setup_directional_shadow(light_instance, p_pass, shadow)
					   : !_setup_local_shadow(light_instance, p_shadow_atlas, p_pass, shadow)) {
		return;
	}
	// Lights that aren't directional have only entry 0, so it must hold the transform of this very
	// pass when a side of a cube is drawn.
	const LightInstance::ShadowTransform &camera = light_instance->shadow_transform[is_directional ? p_pass : 0];
	shadow.view_transform = camera.transform;
	shadow.projection = camera.camera;
	shadow.range = light->param[VisualServer::LIGHT_PARAM_RANGE];
	const bool is_mirrored = shadow.view_transform.basis.determinant() < 0;
	// Looking backwards, the light's own setting and a mirroring transform each swap front and
	// back faces. Two of them together cancel out.
	shadow.reverse_cull = ((shadow.paraboloid_side < 0) != light->reverse_cull_face) != is_mirrored;
	// Maps outlive the view that they are drawn for.
	const VisualServer::ViewportDebugDraw last_debug_draw = std::exchange(debug_draw, VisualServer::VIEWPORT_DEBUG_DRAW_DISABLED);

	_fill_render_list(p_cull_result, p_cull_count, true, true);
	render_list.sort_by_depth();

	const bool is_msm = _msm_in_use();
	// Depth-only maps have no color attachment, so color writes are turned off for them below.
	const bool has_color = is_msm || storage->config.use_rgba_3d_shadows;
	gl::BindFramebuffer(GL_FRAMEBUFFER, shadow.fbo);
	gl::Viewport(shadow.x, shadow.y, shadow.width, shadow.height);
	Rect2 drawn_rect(shadow.x, shadow.y, shadow.width, shadow.height);
	if (light->type == VisualServer::LIGHT_DIRECTIONAL) {
		// The viewport still spans the whole split, so the projection is unchanged and only the
		// scissor is narrower. The rectangle is stored because hvk_render_msm blurs just this
		// part.
		drawn_rect = light_instance->drawn_rects[p_pass] = _get_seen_rect(light_instance, p_pass);
	}
	gl::Scissor(drawn_rect.position.x, drawn_rect.position.y, drawn_rect.size.x, drawn_rect.size.y);
	gl::Disable(GL_BLEND);
	gl::Enable(GL_DEPTH_TEST);
	gl::DepthFunc(GL_LEQUAL);
	gl::DepthMask(GL_TRUE);
	gl::ColorMask(has_color, has_color, has_color, has_color);
	// Must be on before the clears, which ignore the viewport. Otherwise they would erase the
	// shadows of other lights in the same map.
	gl::Enable(GL_SCISSOR_TEST);
	gl::ClearDepth(1);
	gl::Clear(GL_DEPTH_BUFFER_BIT);
	if (is_msm) {
		_clear_moments();
	} else if (has_color) {
		gl::ClearColor(1, 1, 1, 1);
		gl::Clear(GL_COLOR_BUFFER_BIT);
	}

	_draw_casters(shadow);
	gl::Disable(GL_SCISSOR_TEST);
	debug_draw = last_debug_draw;
	// The copy needs all six sides, so side 5 has to be drawn last.
	if (shadow.cube_map && p_pass == 5) {
		_copy_cube_to_atlas(light_instance, shadow_atlas_owner.getornull(p_shadow_atlas), *shadow.cube_map);
	}
	// Depth passes leave color writes off, and drawing that comes after would stay invisible.
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
}

// Turns the six sides into the two halves that other omni lights draw directly, so both kinds are
// looked up in the same way. It relies on render_shadow for a clear depth of 1, the depth function
// and the color mask.
void RasterizerSceneGLES::_copy_cube_to_atlas(const LightInstance *p_light, const ShadowAtlas *p_atlas, const ShadowCubeMap &p_cube_map) {
	using CubeProgram = CubeToDpShaderGLES;
	const bool is_msm = _msm_in_use();
	const Light *light = p_light->light_ptr;
	gl::BindFramebuffer(GL_FRAMEBUFFER, is_msm ? p_atlas->moments.msm_fbo : p_atlas->map.fbo);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, is_msm ? p_cube_map.msm_cubemap : p_cube_map.cubemap);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	// Without the test no depths would be written.
	gl::Enable(GL_DEPTH_TEST);
	gl::DepthMask(GL_TRUE);

	CubeProgram &shader = cube_to_dp_shader;
	// The conditionals choose the variant of the shader that bind() makes current, so they come
	// before it and the uniforms after it.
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
		// Keeps the clear inside this half, as the rest of the atlas belongs to other lights.
		gl::Enable(GL_SCISSOR_TEST);
		gl::Clear(GL_DEPTH_BUFFER_BIT);
		gl::Disable(GL_SCISSOR_TEST);
		shader.set_uniform(CubeProgram::Z_FLIP, i == 1);
		storage->draw_quad();
	}
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
}

// Blurs along rows into a second map and then along columns back into the first, which takes far
// fewer reads than one pass over a square. It has to run once after all passes of a light, as each
// run blurs what it finds.
void RasterizerSceneGLES::hvk_render_msm(const RID &p_light_instance, const RID &p_shadow_atlas) {
	if (!_msm_in_use()) {
		return;
	}
	const LightInstance *light_instance = light_instance_owner.getornull(p_light_instance);
	FAIL_IF(!light_instance);
	const MomentMap *map = &directional_shadow.moments;
	// The light has but a part of the map.
	Rect2 slot;
	// A directional light has one rectangle per split, as stored by render_shadow. Other lights
	// replace this with their single slot, which includes both halves of an omni light.
	const Rect2 *rects = light_instance->drawn_rects;
	int rect_count = _get_split_count(light_instance->light_ptr);
	if (light_instance->light_ptr->type != VisualServer::LIGHT_DIRECTIONAL) {
		const ShadowAtlas *shadow_atlas = shadow_atlas_owner.getornull(p_shadow_atlas);
		FAIL_IF(!shadow_atlas);
		if (!shadow_atlas->shadow_owners.has(p_light_instance)) {
			return;
		}
		map = &shadow_atlas->moments;
		slot = shadow_atlas->get_slot_rect(shadow_atlas->shadow_owners[p_light_instance]);
		rects = &slot;
		rect_count = 1;
	}
	if (map->size == 0) {
		// Nothing was drawn.
		return;
	}
	// Maps of equal size share one blur map. It holds nothing between calls, since each one fills
	// the parts that it reads.
	MomentMap &blur = msm_blurs[map->size];
	_require_moments(blur, map->size, false, "Msm blur framebuffer status invalid");

	using BlurProgram = MsmBlurShaderGLES;
	BlurProgram &shader = msm_blur_shader;
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_BLEND);
	// The map still has the depths of the casters attached, and a test against them could reject
	// texels of the blur.
	gl::Disable(GL_DEPTH_TEST);
	gl::ActiveTexture(GL_TEXTURE0);
	// Source and target have the same size, so with the full viewport texels match one to one, and
	// the scissor alone picks the part.
	gl::Viewport(0, 0, map->size, map->size);
	gl::Enable(GL_SCISSOR_TEST);
	for (const bool is_horizontal : { true, false }) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, is_horizontal ? blur.msm_fbo : map->msm_fbo);
		gl::BindTexture(GL_TEXTURE_2D, is_horizontal ? map->msm_color : blur.msm_color);
		shader.set_conditional(BlurProgram::MSM_BLUR_HORIZONTAL, is_horizontal);
		shader.bind();
		shader.set_uniform(BlurProgram::BLUR_SIZE, msm_shadow_blur_size + 1);
		shader.set_uniform(BlurProgram::TEX_OFFSET_X, 1.0f / map->size);
		shader.set_uniform(BlurProgram::TEX_OFFSET_Y, 1.0f / map->size);
		// The second pass reads beyond what it writes.
		const int border = is_horizontal ? msm_shadow_blur_size : 0;
		for (int i = 0; i < rect_count; ++i) {
			const Rect2 &rect = rects[i];
			// With a blur size of 3, a rectangle at y = 512 that is 256 high is widened to y = 509
			// and a height of 262 in the first pass. y may become negative, which glScissor
			// accepts.
			gl::Scissor(rect.position.x, rect.position.y - border, rect.size.x, rect.size.y + 2 * border);
			storage->draw_quad();
		}
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::Disable(GL_SCISSOR_TEST);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES::system_fbo);
}
