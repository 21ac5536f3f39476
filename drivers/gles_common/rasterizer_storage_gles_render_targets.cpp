// What a render target is for others: its size, its flags, the texture that shows it, and the pictures that others bring.
#include "core/text/print_string.h"
#include "drivers/gles_common/rasterizer_storage_gles.h"

// Judges whichever framebuffer is bound, so callers bind the one they mean first. The status is
// printed before the failure is reported.
bool RasterizerStorageGLES::is_framebuffer_complete() {
	const GLenum status = gl::CheckFramebufferStatus(GL_FRAMEBUFFER);
	if (status != GL_FRAMEBUFFER_COMPLETE) {
		print_line("framebuffer fail, status: " + itos(status));
	}
	FAIL_AS_V("Condition \"status != 0x8CD5\" is true. Returned: false", status != GL_FRAMEBUFFER_COMPLETE, false);
	return true;
}

// Makes a texture without contents and attaches it to the bound framebuffer, which the caller must
// have bound. The filter must be one without mipmaps, as only level 0 exists.
void RasterizerStorageGLES::_make_attachment(TextureName &r_texture, GLenum p_attachment, GLenum p_internal_format, int p_width,
		int p_height, GLenum p_format, GLenum p_type, GLint p_filter) {
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, r_texture.make());
	gl::TexImage2D(GL_TEXTURE_2D, 0, p_internal_format, p_width, p_height, 0, p_format, p_type, nullptr);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, p_filter);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, p_filter);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
	gl::BindTexture(GL_TEXTURE_2D, 0);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, p_attachment, GL_TEXTURE_2D, r_texture, 0);
}

void RasterizerStorageGLES::_clear_new_buffers(const Color &p_color, bool p_has_depth) {
	// Clearing obeys the scissor and the write masks, so left as they were they could spare parts
	// of the new buffers. They are opened for the clear and put back afterwards; the clear values
	// are not.
	const bool has_scissor = gl::IsEnabled(GL_SCISSOR_TEST);
	GLboolean color_mask[4], depth_mask;
	gl::GetBooleanv(GL_COLOR_WRITEMASK, color_mask);
	gl::GetBooleanv(GL_DEPTH_WRITEMASK, &depth_mask);
	gl::Disable(GL_SCISSOR_TEST);
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	gl::DepthMask(GL_TRUE);
	gl::ClearColor(p_color.r, p_color.g, p_color.b, p_color.a);
	gl::ClearDepth(1);
	gl::ClearStencil(0);
	gl::Clear(p_has_depth ? GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT : GL_COLOR_BUFFER_BIT);
	gl::DepthMask(depth_mask);
	gl::ColorMask(color_mask[0], color_mask[1], color_mask[2], color_mask[3]);
	if (has_scissor) {
		gl::Enable(GL_SCISSOR_TEST);
	}
}

void RasterizerStorageGLES::select_target(const RenderTarget *p_rt) const {
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->fbo);
	// The viewport is no part of a framebuffer, so it has to follow each change of target.
	gl::Viewport(0, 0, p_rt->width, p_rt->height);
}

// The texture knows its target but has no pixels yet. The format is a placeholder until
// _show_target or an external texture sets the real one.
RID RasterizerStorageGLES::_make_target_texture(RenderTarget *p_rt) {
	Texture *texture = memnew(Texture);
	texture->render_target = p_rt;
	texture->format = Image::FORMAT_R8;
	return texture_owner.make_rid(texture);
}

RID RasterizerStorageGLES::render_target_create() {
	RenderTarget *rt = _create_render_target();
	rt->texture = _make_target_texture(rt);
	return render_target_owner.make_rid(rt);
}

// Points the target's texture at the colour buffer just made. The RID stays the same when buffers
// are rebuilt, so those who hold it see the new picture.
void RasterizerStorageGLES::_show_target(
		RenderTarget *p_rt, Image::Format p_image_format, GLenum p_internal_format, GLenum p_format, GLenum p_type) {
	Texture *texture = get_texture(p_rt->texture);
	texture->format = p_image_format;
	texture->gl_format = p_format;
	texture->gl_type = p_type;
	texture->gl_internal_format = p_internal_format;
	texture->tex_id = p_rt->color;
	texture->width = texture->alloc_width = p_rt->width;
	texture->height = texture->alloc_height = p_rt->height;
	texture->active = true;
	// Filtering and wrapping are kept in the GL texture, and a new one starts without them, so the
	// remembered flags are applied again once tex_id is set.
	texture_set_flags(p_rt->texture, texture->flags);
}

void RasterizerStorageGLES::_clear_external(RenderTarget *p_rt) {
	if (p_rt->external.texture.is_valid()) {
		// The pointer is fetched before the RID is freed, since afterwards the RID leads nowhere.
		Texture *texture = get_texture(p_rt->external.texture);
		texture_owner.free(p_rt->external.texture);
		memdelete(texture);
	}
	p_rt->external = RenderTarget::External();
}

void RasterizerStorageGLES::_release_target(RenderTarget *p_rt) {
	p_rt->fbo.release();
	p_rt->color.release();
	p_rt->depth.release();
	if (!p_rt->hvk_3dvision_state && p_rt->external.fbo) {
		_clear_external(p_rt);
	}
	// The record outlives its buffers: it is emptied, not freed, so its RID stays valid until new
	// buffers are shown.
	Texture *texture = get_texture(p_rt->texture);
	texture->tex_id = 0;
	texture->width = texture->height = texture->alloc_width = texture->alloc_height = 0;
	texture->active = false;
}

void RasterizerStorageGLES::render_target_set_size(const RID &p_render_target, int p_width, int p_height) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	FAIL_IF(p_width > config.max_texture_size || p_height > config.max_texture_size);
	// Negative sizes become 0, so -5 by 100 is stored as 0 by 100. A size over the limit changes
	// nothing at all.
	const int width = MAX(p_width, 0);
	const int height = MAX(p_height, 0);
	if (rt->width != width || rt->height != height) {
		// The old buffers go while the target still has its old size, and the new ones are made
		// from the new size.
		_render_target_clear(rt);
		rt->width = width;
		rt->height = height;
		_render_target_allocate(rt);
	}
}

void RasterizerStorageGLES::render_target_set_flag(const RID &p_render_target, RenderTargetFlags p_flag, bool p_value) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	FAIL_INDEX(p_flag, RENDER_TARGET_FLAG_MAX);
	// The flag is stored in any case. Only a real change to one from TRANSPARENT to HDR rebuilds
	// the buffers, and with them the picture is lost.
	if (std::exchange(rt->flags[p_flag], p_value) != p_value && p_flag >= RENDER_TARGET_TRANSPARENT && p_flag <= RENDER_TARGET_HDR) {
		_render_target_clear(rt);
		_render_target_allocate(rt);
	}
}

void RasterizerStorageGLES::render_target_set_msaa(const RID &p_render_target, VisualServer::ViewportMSAA p_msaa) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	// The last mode is allowed, hence one more for a check that excludes its limit.
	FAIL_INDEX(p_msaa, VisualServer::VIEWPORT_MSAA_EXT_4X + 1);
	if (rt->msaa != p_msaa) {
		_render_target_clear(rt);
		rt->msaa = p_msaa;
		_render_target_allocate(rt);
	}
}

// For settings that need no new buffers: the value is stored and nothing else happens.
#define TARGET_SETTER(m_call, m_type, m_field)                                                                                             \
	void RasterizerStorageGLES::m_call(const RID &p_render_target, m_type p_value) {                                                       \
		RenderTarget *rt = get_render_target(p_render_target);                                                                             \
		FAIL_IF(!rt);                                                                                                                      \
		rt->m_field = p_value;                                                                                                             \
	}
TARGET_SETTER(render_target_set_use_fxaa, bool, use_fxaa)
TARGET_SETTER(render_target_set_use_debanding, bool, use_debanding)
TARGET_SETTER(hvk_render_target_set_win_rid, const RID &, hvk_win_rid)

bool RasterizerStorageGLES::render_target_was_used(const RID &p_render_target) {
	const RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF_V(!rt, false);
	return rt->used_in_frame;
}

void RasterizerStorageGLES::render_target_clear_used(const RID &p_render_target) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	rt->used_in_frame = false;
}

bool RasterizerStorageGLES::render_target_take_use(const RID &p_render_target) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF_V(!rt, false);
	// Asking also resets the mark, so a use is reported once. It is separate from used_in_frame,
	// which stays until it is cleared.
	return std::exchange(rt->used_since_taken, false);
}

RID RasterizerStorageGLES::render_target_get_texture(const RID &p_render_target) const {
	const RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF_V(!rt, RID());
	// The framebuffer decides, not the texture: an external texture recorded without one is not
	// shown.
	return rt->external.fbo ? rt->external.texture : rt->texture;
}

uint32_t RasterizerStorageGLES::render_target_get_depth_texture_id(const RID &p_render_target) const {
	const RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF_V(!rt, 0);
	return rt->external.depth ? rt->external.depth : GLuint(rt->depth);
}

// Lets the target draw into a texture that someone else made, or with id 0 goes back to its own.
// Only the names are kept here; the textures themselves stay with the caller.
void RasterizerStorageGLES::render_target_set_external_texture(const RID &p_render_target, uint32_t p_texture_id, uint32_t p_depth_id) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	RenderTarget::External &external = rt->external;
	if (p_texture_id == 0 && external.fbo == 0) {
		return;
	}
	const FramebufferScope scope;
	const bool has_own_depth = rt->fbo && !rt->hvk_3dvision_state;
	if (p_texture_id == 0) {
		// The target's own depth returns before the external record is cleared, because that
		// record tells whether it was ever replaced. Attaching it as depth and stencil fills both
		// places again.
		if (external.depth && has_own_depth) {
			gl::BindFramebuffer(GL_FRAMEBUFFER, rt->fbo);
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, rt->depth, 0);
		}
		_clear_external(rt);
		return;
	}

	// The record is made once and reused, so a caller who swaps textures each frame keeps the same
	// RID.
	if (external.texture.is_null()) {
		external.texture = _make_target_texture(rt);
	}
	external.color = p_texture_id;
	external.depth = p_depth_id;
	Texture *texture = get_texture(external.texture);
	texture->format = Image::FORMAT_RGBA8;
	texture->tex_id = p_texture_id;
	texture->width = texture->alloc_width = rt->width;
	texture->height = texture->alloc_height = rt->height;
	texture->active = true;
	// In this state the texture is only noted, and no framebuffer is made for it here.
	if (rt->hvk_3dvision_state) {
		return;
	}
	// A framebuffer may already be here, from an earlier call or given through
	// hvk_render_target_set_external_fbo; then it is used as it is.
	if (external.fbo == 0) {
		external.fbo = external.own_fbo.make();
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, external.fbo);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, p_texture_id, 0);
	// Depth goes to the target's own framebuffer, not to the external one, so what is drawn there
	// leaves its depth in the caller's texture. It is skipped when the colour attachment has
	// failed.
	if (is_framebuffer_complete() && p_depth_id && has_own_depth) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->fbo);
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, p_depth_id, 0);
		is_framebuffer_complete();
	}
}

void RasterizerStorageGLES::hvk_render_target_set_external_fbo(const RID &p_render_target, uint32_t p_fbo) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	// The framebuffer is the caller's, so own_fbo is left alone. Passing 0 makes
	// render_target_get_texture return the target's own texture again.
	rt->external.fbo = p_fbo;
	if (rt->external.texture.is_null()) {
		// The new record has no pixels until render_target_set_external_texture names a texture
		// for it.
		rt->external.texture = _make_target_texture(rt);
		get_texture(rt->external.texture)->format = Image::FORMAT_RGBA8;
	}
}
