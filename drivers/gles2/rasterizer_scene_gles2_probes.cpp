// What reflection probes see, in a cube map for each.
#include "drivers/gles2/rasterizer_scene_gles2.h"

// Keeps a pointer to the probe beside its RID, so later calls read resolution and update mode
// straight from it. An unknown probe yields an empty RID and nothing is allocated.
RID RasterizerSceneGLES2::reflection_probe_instance_create(const RID &p_probe) {
	Storage::ReflectionProbe *probe = storage->get_reflection_probe(p_probe);
	FAIL_IF_V(!probe, RID());
	ReflectionProbeInstance *rpi = memnew(ReflectionProbeInstance);
	rpi->probe_ptr = probe;
	rpi->probe = p_probe;
	rpi->self = reflection_probe_instance_owner.make_rid(rpi);
	return rpi->self;
}

void RasterizerSceneGLES2::reflection_probe_instance_set_transform(const RID &p_instance, const Transform &p_transform) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF(!rpi);
	rpi->transform = p_transform;
}

// Asking clears the dirty mark, so a second call may answer false. The exchange stands first so
// that it happens whatever the other conditions say. A changed resolution keeps answering true
// until reflection_probe_instance_begin_render takes it over.
bool RasterizerSceneGLES2::reflection_probe_instance_needs_redraw(const RID &p_instance) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, false);
	return std::exchange(rpi->dirty, false) || rpi->requested_resolution != rpi->probe_ptr->resolution ||
			rpi->probe_ptr->update_mode == VisualServer::REFLECTION_PROBE_UPDATE_ALWAYS;
}

bool RasterizerSceneGLES2::reflection_probe_instance_begin_render(const RID &p_instance, const RID &) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, false);
	rpi->render_step = 0;
	// The exchange stores the new request and gives back the old one. If they agree, the textures
	// are kept. The request is stored before it is limited, so one that is too large doesn't
	// rebuild them each time.
	if (std::exchange(rpi->requested_resolution, rpi->probe_ptr->resolution) == rpi->probe_ptr->resolution) {
		return rpi->current_resolution > 0;
	}
	const int *max_size = storage->config.max_viewport_dimensions;
	int size = rpi->probe_ptr->resolution;
	if (size > max_size[0] || size > max_size[1]) {
		static bool is_reported = false;
		if (!std::exchange(is_reported, true)) {
			PRINT_WARNING("Cannot set reflection probe resolution larger than maximum hardware supported size of (" + itos(max_size[0]) +
					", " + itos(max_size[1]) + "). Setting size to maximum.");
		}
		// The sides are square, so the smaller limit counts: with limits of 8192 and 4096, a
		// request for 10000 becomes 4096.
		size = MIN(max_size[0], max_size[1]);
	}
	size = CLAMP(size, 0, storage->config.max_cubemap_texture_size);
	rpi->current_resolution = size;
	rpi->is_filtered = false;
	// A probe of size 0 has nothing to draw into, and later calls with the same resolution also
	// return false.
	if (size == 0) {
		return false;
	}

	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindRenderbuffer(GL_RENDERBUFFER, rpi->depth.make());
	gl::RenderbufferStorage(GL_RENDERBUFFER, storage->config.depth_buffer_internalformat, size, size);
	gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
	// The former texture is dropped first, so no level of the old size stays behind.
	rpi->cubemap.release();
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, rpi->cubemap.make());
	for (const GLenum side : CUBE_SIDES) {
		gl::TexImage2D(side, 0, GL_RGB, size, size, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
	}
	// All levels, too.
	gl::GenerateMipmap(GL_TEXTURE_CUBE_MAP);
	_set_sampling(GL_TEXTURE_CUBE_MAP, GL_LINEAR);
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	// Each side is drawn into a 2D texture of its own and copied to the cube map afterwards. All
	// six share one depth buffer.
	for (int i = 0; i < 6; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rpi->fbo[i].make());
		gl::BindTexture(GL_TEXTURE_2D, rpi->color[i].make());
		gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGB, size, size, 0, GL_RGB, GL_UNSIGNED_BYTE, nullptr);
		_set_sampling(GL_TEXTURE_2D, GL_NEAREST);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, rpi->color[i], 0);
		gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, rpi->depth);
		// An incomplete framebuffer is reported, and the remaining sides are still set up.
		LEAVE_IF("Condition \"status != 0x8CD5\" is true. Continuing.",
				gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE, continue);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::BindFramebuffer(GL_FRAMEBUFFER, Storage::system_fbo);
	return true;
}

// Expects the six sides to be drawn already. It does the whole work in one call and then returns
// true.
bool RasterizerSceneGLES2::reflection_probe_instance_postprocess_step(const RID &p_instance) {
	ReflectionProbeInstance *rpi = reflection_probe_instance_owner.getornull(p_instance);
	FAIL_IF_V(!rpi, false);
	FAIL_IF_V(rpi->current_resolution == 0, false);
	const int size = rpi->current_resolution;
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, rpi->cubemap);
	// Only the first level is read while the others are written.
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
	for (int i = 0; i < 6; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rpi->fbo[i]);
		gl::CopyTexSubImage2D(CUBE_SIDES[i], 0, 0, 0, 0, 0, size, size);
	}
	// Level 1 is half as wide as the sides: 256 gives 128.
	storage->filter_cube_map(rpi->cubemap, 1, size / 2);
	gl::TexParameteri(GL_TEXTURE_CUBE_MAP, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	gl::ActiveTexture(GL_TEXTURE2);
	gl::BindTexture(GL_TEXTURE_CUBE_MAP, 0);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindFramebuffer(GL_FRAMEBUFFER, Storage::system_fbo);
	// Cleared when the size changes, so it is true only once the levels of the present cube map
	// have been written.
	rpi->is_filtered = true;
	return true;
}
