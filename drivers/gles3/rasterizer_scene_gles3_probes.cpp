// What reflection probes see, in an atlas with a cell for each, and what is kept of GI probes.
#include "drivers/gles3/rasterizer_scene_gles3.h"

// Puts an instance back to having no cell: with index -1, needs_redraw reports true and
// begin_render looks for a cell again. The cell's owner entry in the atlas is not touched here, so
// whoever calls this has to clear it as well.
void RasterizerSceneGLES3::_detach_probe(ReflectionProbeInstance *r_probe) {
	r_probe->reflection_atlas_index = -1;
	r_probe->render_step = -1;
	r_probe->has_reflection = false;
	r_probe->atlas = RID();
}

// Takes the cells from all probes and lays out a new grid. Owners are detached first, because
// their index means something only in the old grid; an owner that no longer resolves is skipped.
// Passing the current subdivision empties the atlas without changing its layout.
void RasterizerSceneGLES3::_clear_reflections(ReflectionAtlas *r_atlas, int p_subdivision) {
	for (const ReflectionAtlas::Reflection &reflection : r_atlas->reflections) {
		if (reflection.owner.is_valid()) {
			ReflectionProbeInstance *reflection_probe_instance = reflection_probe_instance_owner.getornull(reflection.owner);
			CONTINUE_IF(!reflection_probe_instance);
			_detach_probe(reflection_probe_instance);
		}
	}
	r_atlas->subdiv = p_subdivision;
	// Clearing before the resize matters: a resize alone would keep old owners in the cells that
	// remain. A subdivision of 4 gives 16 free cells, and 0 gives none.
	r_atlas->reflections.clear();
	r_atlas->reflections.resize(p_subdivision * p_subdivision);
}

// An unchanged size returns early, since a change costs every probe its cell and its picture.
// Nothing is allocated here; the next begin_render that needs a cell does that through
// _require_reflections.
void RasterizerSceneGLES3::reflection_atlas_set_size(const RID &p_atlas, int p_size) {
	ReflectionAtlas *reflection_atlas = reflection_atlas_owner.getornull(p_atlas);
	FAIL_IF(!reflection_atlas);
	const int size = _get_map_size(p_size, GL_RGBA16F);
	if (size == reflection_atlas->size) {
		return;
	}
	for (FramebufferName &fbo : reflection_atlas->fbo) {
		fbo.release();
	}
	// The empty handle is what tells _require_reflections to allocate again at the new size.
	reflection_atlas->color.release();
	reflection_atlas->size = size;
	_clear_reflections(reflection_atlas, reflection_atlas->subdiv);
}

// Most projects have no probe.
void RasterizerSceneGLES3::_require_reflections(ReflectionAtlas *r_atlas) const {
	if (r_atlas->color) {
		return;
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, r_atlas->color.make());
	// Each level holds the reflections at one roughness, written by postprocess_step through the
	// framebuffer of the same number, so a cell halves its width from one level to the next.
	RasterizerStorageGLES3::allocate_2d_mip_levels(
			GL_TEXTURE_2D, ReflectionAtlas::LEVEL_COUNT, GL_RGBA16F, r_atlas->size, r_atlas->size, GL_RGBA, GL_HALF_FLOAT);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 0);
	// The chain may end before 1x1, and with a mipmap filter the texture would then count as
	// incomplete unless the last level is named.
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, ReflectionAtlas::LEVEL_COUNT - 1);
	// Clears obey the scissor and the colour mask, so both have to be opened before the loop.
	gl::Disable(GL_SCISSOR_TEST);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	// Cells that no probe has filled yet must read as zero and not as undefined memory, so each
	// level is cleared as soon as its framebuffer is complete.
	for (int i = 0; i < ReflectionAtlas::LEVEL_COUNT; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, r_atlas->fbo[i].make());
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, r_atlas->color, i);
		LEAVE_IF("Condition \"status != 0x8CD5\" is true. Continuing.",
				gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE, continue);
		constexpr float NOTHING[4] = {};
		gl::ClearBufferfv(GL_COLOR, 0, NOTHING);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
}

// Picks a size of about twice a cell's width, rounded down to a power of two from 32 to 512, and
// shares one map among all atlases that come to the same size. An atlas of 1024 with subdivision 8
// has cells of 128, wants 256 and gets 256; a subdivision of 0 gets 32. Treat the returned
// reference as short-lived, as a later call may append to the list it points into.
const RasterizerSceneGLES3::ReflectionCubeMap &RasterizerSceneGLES3::_require_reflection_cubemap(const ReflectionAtlas *p_atlas) {
	const int wanted_size = p_atlas->subdiv > 0 ? p_atlas->size / p_atlas->subdiv * 2 : 0;
	int size = 32;
	while (size < 512 && size * 2 <= wanted_size) {
		size *= 2;
	}
	for (const ReflectionCubeMap &map : reflection_cubemaps) {
		if (map.size == size) {
			return map;
		}
	}

	ReflectionCubeMap map;
	map.size = size;
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, map.depth.make());
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT24, size, size, 0, GL_DEPTH_COMPONENT, GL_UNSIGNED_INT, nullptr);
	_set_sampling(GL_TEXTURE_2D, GL_NEAREST);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, map.cubemap.make());
	for (const GLenum side : CUBE_SIDES) {
		// The bit width of a power of two is its number of levels down to 1x1: 256 gives 9.
		RasterizerStorageGLES3::allocate_2d_mip_levels(
				side, std::bit_width(uint32_t(size)), GL_RGBA16F, size, size, GL_RGBA, GL_HALF_FLOAT);
	}
	_set_sampling(GL_TEXTURE_CUBE_MAP, GL_LINEAR);
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	// The six sides share one depth texture. That works because they are drawn one after another
	// and _begin_target clears the depth for each.
	for (int i = 0; i < 6; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, map.fbo[i].make());
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, CUBE_SIDES[i], map.cubemap, 0);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, map.depth, 0);
		LEAVE_IF("Condition \"status != 0x8CD5\" is true. Continuing.",
				gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE, continue);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	reflection_cubemaps.push_back(std::move(map));
	return reflection_cubemaps[reflection_cubemaps.size() - 1];
}

// The request is clamped to 0 to 16384 before it is turned into a row length. Only a different
// result rebuilds the grid, because that detaches all probes in it.
void RasterizerSceneGLES3::reflection_atlas_set_subdivision(const RID &p_atlas, int p_subdivision) {
	ReflectionAtlas *reflection_atlas = reflection_atlas_owner.getornull(p_atlas);
	FAIL_IF(!reflection_atlas);
	constexpr int MAX_CELLS = 1 << 14;
	const int subdivision = _get_row_length(CLAMP(p_subdivision, 0, MAX_CELLS));
	if (subdivision != reflection_atlas->subdiv) {
		_clear_reflections(reflection_atlas, subdivision);
	}
}

RID RasterizerSceneGLES3::reflection_probe_instance_create(const RID &p_probe) {
	Storage::ReflectionProbe *probe = storage->get_reflection_probe(p_probe);
	FAIL_IF_V(!probe, RID());
	ReflectionProbeInstance *rpi = memnew(ReflectionProbeInstance);
	// Kept beside the RID so that update mode and interior flag can be read later without another
	// lookup.
	rpi->probe_ptr = probe;
	rpi->probe = p_probe;
	rpi->self = reflection_probe_instance_owner.make_rid(rpi);
	return rpi->self;
}

void RasterizerSceneGLES3::reflection_probe_instance_set_transform(const RID &p_instance, const Transform &p_transform) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF(!rpi);
	rpi->transform = p_transform;
}

// Cell and instance point at each other, and both ends have to be undone together. The owner is
// compared first, so that a cell held by another instance is never emptied. Without a cell there
// is nothing to do.
void RasterizerSceneGLES3::reflection_probe_release_atlas_index(const RID &p_instance) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF(!rpi);
	if (rpi->reflection_atlas_index == -1) {
		return;
	}
	ReflectionAtlas *reflection_atlas = reflection_atlas_owner.getornull(rpi->atlas);
	FAIL_IF(!reflection_atlas);
	FAIL_INDEX(rpi->reflection_atlas_index, reflection_atlas->reflections.size());
	FAIL_IF(reflection_atlas->reflections[rpi->reflection_atlas_index].owner != rpi->self);
	reflection_atlas->reflections[rpi->reflection_atlas_index].owner = RID();
	_detach_probe(rpi);
}

// A probe that is not updated always is asked for again only once it has lost its cell, for
// example after the atlas changed its size or subdivision.
bool RasterizerSceneGLES3::reflection_probe_instance_needs_redraw(const RID &p_instance) {
	const ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, false);
	return rpi->reflection_atlas_index == -1 || rpi->probe_ptr->update_mode == VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS;
}

bool RasterizerSceneGLES3::reflection_probe_instance_has_reflection(const RID &p_instance) {
	const ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, false);
	return rpi->has_reflection;
}

// Has to come before the postprocess steps, as it sets the step they count from. A probe keeps the
// cell it has; otherwise it takes the first free one. False means that it can't be drawn now: the
// atlas has size 0 or no free cell, or a handle is unknown.
bool RasterizerSceneGLES3::reflection_probe_instance_begin_render(const RID &p_instance, const RID &p_reflection_atlas) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, false);
	rpi->render_step = 0;
	if (rpi->reflection_atlas_index != -1) {
		return true;
	}
	ReflectionAtlas *reflection_atlas = reflection_atlas_owner.getornull(p_reflection_atlas);
	FAIL_IF_V(!reflection_atlas, false);
	if (reflection_atlas->size == 0) {
		return false;
	}
	_require_reflections(reflection_atlas);
	for (uint32_t i = 0; i < reflection_atlas->reflections.size(); ++i) {
		if (reflection_atlas->reflections[i].owner.is_null()) {
			reflection_atlas->reflections[i].owner = rpi->self;
			rpi->reflection_atlas_index = i;
			rpi->atlas = p_reflection_atlas;
			return true;
		}
	}
	return false;
}

// Filters one roughness level per call, so a probe takes six calls after begin_render, and the
// sixth returns true. An unknown instance or a step outside 0 to 5 also gives true, so that a
// caller waiting for the end doesn't wait forever.
bool RasterizerSceneGLES3::reflection_probe_instance_postprocess_step(const RID &p_instance) {
	using Filter = CubemapFilterShaderGLES3;
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, true);
	const ReflectionAtlas *reflection_atlas = reflection_atlas_owner.getornull(rpi->atlas);
	FAIL_IF_V(!reflection_atlas, false);
	FAIL_IF_V(rpi->render_step >= 6, true);
	FAIL_IF_V(rpi->render_step < 0, true);
	const int step = rpi->render_step;

	const ReflectionCubeMap &source = _require_reflection_cubemap(reflection_atlas);
	gl::BindFramebuffer(GL_FRAMEBUFFER, reflection_atlas->fbo[step]);
	gl::Disable(GL_BLEND);
	gl::Disable(GL_CULL_FACE);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_SCISSOR_TEST);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, source.cubemap);
	// All six sides must be drawn by now. The smaller levels are made once, and the five steps
	// that follow use the same chain.
	if (step == 0) {
		gl::GenerateMipmap(GL_TEXTURE_CUBE_MAP);
	}

	Filter &filter = storage->shaders.cubemap_filter;
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, true);
	filter.set_conditional(Filter::USE_DIRECT_WRITE, step == 0);
	const bool is_quick = rpi->probe_ptr->update_mode == VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS;
	filter.set_conditional(Filter::LOW_QUALITY, is_quick || !storage->config.use_high_quality_reflections);
	filter.bind();
	// Steps 0 to 5 give roughness 0, 0.2, 0.4, 0.6, 0.8 and 1.
	filter.set_uniform(Filter::ROUGHNESS, step / 5.0f);
	filter.set_uniform(Filter::SOURCE_RESOLUTION, float(source.size));
	const int subdiv = reflection_atlas->subdiv;
	// The cell shrinks with the level. With size 2048, subdivision 8 and step 2 it is 256 >> 2 =
	// 64, so index 10 lies at x = 2 * 64 = 128 and y = 1 * 64 = 64.
	const int cell = reflection_atlas->size / subdiv >> step;
	const int x = rpi->reflection_atlas_index % subdiv * cell;
	const int y = rpi->reflection_atlas_index / subdiv * cell;
	// The two paraboloids lie one above the other, each half a cell high; in the example above,
	// 64x32 at y = 64 and at y = 96.
	for (int i = 0; i < 2; ++i) {
		filter.set_uniform(Filter::Z_FLIP, i == 0);
		gl::Viewport(x, y + i * (cell / 2), cell, cell / 2);
		storage->draw_quad();
	}
	// The filter shader is shared, so its switches are put back. Quality returns to what the
	// configuration says, not simply to off.
	filter.set_conditional(Filter::USE_DUAL_PARABOLOID, false);
	filter.set_conditional(Filter::USE_DIRECT_WRITE, false);
	filter.set_conditional(Filter::LOW_QUALITY, !storage->config.use_high_quality_reflections);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	const bool is_finished = ++rpi->render_step == 6;
	// Once set, this stays set while the probe is redrawn; only losing the cell resets it.
	rpi->has_reflection |= is_finished;
	return is_finished;
}

void RasterizerSceneGLES3::gi_probe_instance_set_light_data(const RID &p_instance, const RID &p_probe, const RID &p_data) {
	GIProbeInstance *gipi = gi_probe_instance_owner.getornull(p_instance);
	FAIL_IF(!gipi);
	gipi->data = p_data;
	gipi->probe = storage->get_gi_probe(p_probe);
	if (p_data.is_null()) {
		return;
	}
	const Storage::GIProbeData *gipd = storage->get_gi_probe_data(p_data);
	FAIL_IF(!gipd);
	gipi->tex_cache = gipd->texture;
	// The size of one cell in texture coordinates from 0 to 1: a width of 128 gives 1/128. No
	// dimension may be 0.
	gipi->cell_size_cache = Vector3(1.0f / gipd->width, 1.0f / gipd->height, 1.0f / gipd->depth);
}

void RasterizerSceneGLES3::gi_probe_instance_set_transform_to_data(const RID &p_instance, const Transform &p_transform) {
	GIProbeInstance *gipi = gi_probe_instance_owner.getornull(p_instance);
	FAIL_IF(!gipi);
	gipi->transform_to_data = p_transform;
}

void RasterizerSceneGLES3::gi_probe_instance_set_bounds(const RID &p_instance, const Vector3 &p_bounds) {
	GIProbeInstance *gipi = gi_probe_instance_owner.getornull(p_instance);
	FAIL_IF(!gipi);
	gipi->bounds = p_bounds;
}
