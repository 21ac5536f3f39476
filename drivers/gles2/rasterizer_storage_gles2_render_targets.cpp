// What viewports are drawn into: eight bits for each colour, opaque or not.
#include "core/engine/os.h"
#include "drivers/gles2/rasterizer_storage_gles2.h"

using RenderTarget = RasterizerStorageGLES2::RenderTarget;

// Expects that older buffers are gone, as `render_target_set_flag` sees to with
// `_render_target_clear`. Makes just the picture, its depths and the multisampled buffers; copies
// and mipmaps wait for the `require_` methods.
void RasterizerStorageGLES2::_render_target_allocate(RasterizerStorageGLES::RenderTarget *p_target) {
	RenderTarget *rt = static_cast<RenderTarget *>(p_target);
	if (rt->width <= 0 || rt->height <= 0 || rt->is_direct_to_screen()) {
		return;
	}
	const int *max_size = config.max_viewport_dimensions;
	if (rt->width > max_size[0] || rt->height > max_size[1]) {
		PRINT_WARNING("Cannot create render target larger than maximum hardware supported size of (" + itos(max_size[0]) + ", " +
				itos(max_size[1]) + "). Setting size to maximum.");
		// Written back to the target, so that all buffers made later get the same size. Each side
		// is cut by itself: with a limit of 8192 x 8192, 10000 x 600 becomes 8192 x 600.
		rt->width = MIN(rt->width, max_size[0]);
		rt->height = MIN(rt->height, max_size[1]);
	}

	// Puts the former framebuffer back on each way out, also after a failure and after
	// `_allocate_multisample_buffers`, which binds its own.
	const FramebufferScope scope;
	const GLenum format = _get_color_format(rt);
	const GLenum internal_format = rt->is_transparent() ? GL_RGBA8 : GL_RGB8;
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->fbo.make());
	_make_attachment(rt->color, GL_COLOR_ATTACHMENT0, internal_format, rt->width, rt->height, format, GL_UNSIGNED_BYTE);
	if (config.support_depth_texture) {
		_make_attachment(
				rt->depth, GL_DEPTH_ATTACHMENT, GL_DEPTH24_STENCIL8, rt->width, rt->height, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8);
		// Depth and stencil share one packed texture, but each has its own attachment point, and
		// the call above filled only that of the depth.
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, GL_TEXTURE_2D, rt->depth, 0);
	} else {
		// Shaders can't sample a renderbuffer. `depth` stays empty here, and by that
		// `require_depth_copy` and `require_mip_maps` know that there is no texture to use.
		gl::BindRenderbuffer(GL_RENDERBUFFER, rt->depth_buffer.make());
		gl::RenderbufferStorage(GL_RENDERBUFFER, config.depth_buffer_internalformat, rt->width, rt->height);
		gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, rt->depth_buffer);
		gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
	}
	if (gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) {
		_render_target_clear(rt);
		// A target without a size counts as one without buffers: allocating it again does nothing
		// until it gets a new size.
		rt->width = rt->height = 0;
		PRINT_WARNING("Could not create framebuffer!!");
		return;
	}
	// New storage holds undefined bits, which would show until the first drawing.
	_clear_new_buffers(Color(0, 0, 0, 0), true);
	_show_target(rt, rt->is_transparent() ? Image::FORMAT_RGBA8 : Image::FORMAT_RGB8, internal_format, format, GL_UNSIGNED_BYTE);
	// Comes last, because the target works without it: when it fails, the plain framebuffer is
	// still there to draw into.
	_allocate_multisample_buffers(rt);
}

void RasterizerStorageGLES2::_allocate_multisample_buffers(RenderTarget *p_rt) {
	// Indexed by the MSAA mode: mode 3 asks for 8 samples, and the last two modes for none. A new
	// mode needs an entry here, or the index runs past the end.
	constexpr int SAMPLES[] = { 0, 2, 4, 8, 16, 0, 0 };
	int samples = SAMPLES[p_rt->msaa];
	if (samples == 0 || !config.multisample_supported) {
		return;
	}
	GLint max_samples = 0;
	gl::GetIntegerv(GL_MAX_SAMPLES, &max_samples);
	// Asking for more than the maximum is an OpenGL error. 16 samples on a card that has 8 become
	// 8.
	if (samples > max_samples) {
		PRINT_WARNING("MSAA must be <= GL_MAX_SAMPLES, falling-back to GL_MAX_SAMPLES = " + itos(max_samples));
		samples = max_samples;
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->multisample_fbo.make());
	// Gives a buffer its storage and attaches it to each of the points. Both buffers take the same
	// number of samples, since a framebuffer with mixed numbers is incomplete.
	const auto attach = [p_rt, samples](RenderbufferName &r_buffer, GLenum p_format, std::initializer_list<GLenum> p_attachments) {
		gl::BindRenderbuffer(GL_RENDERBUFFER, r_buffer.make());
		gl::RenderbufferStorageMultisample(GL_RENDERBUFFER, samples, p_format, p_rt->width, p_rt->height);
		for (const GLenum attachment : p_attachments) {
			gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, r_buffer);
		}
	};
	attach(p_rt->multisample_depth, GL_DEPTH24_STENCIL8, { GL_DEPTH_ATTACHMENT, GL_STENCIL_ATTACHMENT });
	// The same format as the target's own picture: resolving samples with a blit needs equal
	// formats on both sides.
	attach(p_rt->multisample_color, p_rt->is_transparent() ? GL_RGBA8 : GL_RGB8, { GL_COLOR_ATTACHMENT0 });
	gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
	p_rt->multisample_active = gl::CheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
	if (!p_rt->multisample_active) {
		PRINT_WARNING("Cannot allocate back framebuffer for MSAA");
		// Holds for all targets from now on: none tries again, and `render_target_set_msaa`
		// refuses changes.
		config.multisample_supported = false;
		p_rt->multisample_fbo.release();
		p_rt->multisample_color.release();
		p_rt->multisample_depth.release();
	}
}

// Also has to cope with a half-made target, since `_render_target_allocate` calls it when the
// framebuffer is incomplete. Flags and MSAA mode stay, so that the target can be allocated again
// from them.
void RasterizerStorageGLES2::_render_target_clear(RasterizerStorageGLES::RenderTarget *p_target) {
	RenderTarget *rt = static_cast<RenderTarget *>(p_target);
	rt->depth_buffer.release();
	rt->multisample_fbo.release();
	rt->multisample_color.release();
	rt->multisample_depth.release();
	rt->multisample_active = false;
	// An empty `fbo` is the sign by which the `require_` methods know that they must build anew,
	// at whatever size the target has by then.
	for (RenderTarget::CopyScreenEffect *copy : { &rt->copy_screen_effect, &rt->depth_copy, &rt->spare }) {
		*copy = RenderTarget::CopyScreenEffect();
	}
	for (RenderTarget::MipMaps &chain : rt->mip_maps) {
		chain = RenderTarget::MipMaps();
	}
	_release_target(rt);
}

bool RasterizerStorageGLES2::require_screen_copy(RenderTarget *p_rt) {
	// The framebuffer alone tells that the copy is ready. That is why a failure below resets the
	// whole struct: otherwise the next call would take a broken copy for a finished one. After a
	// failure each call tries again.
	if (p_rt->copy_screen_effect.fbo) {
		return true;
	}
	if (p_rt->flags[RENDER_TARGET_NO_SAMPLING] || !p_rt->fbo) {
		return false;
	}
	const FramebufferScope scope;
	const GLenum format = _get_color_format(p_rt);
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->copy_screen_effect.fbo.make());
	_make_attachment(
			p_rt->copy_screen_effect.color, GL_COLOR_ATTACHMENT0, format, p_rt->width, p_rt->height, format, GL_UNSIGNED_BYTE, GL_LINEAR);
	if (!is_framebuffer_complete()) {
		p_rt->copy_screen_effect = RenderTarget::CopyScreenEffect();
		return false;
	}
	// `copy_screen` may fill only a section, and shaders can read beyond it.
	_clear_new_buffers(Color(0, 0, 0, 0), false);
	return true;
}

// Draws the picture into a second texture, since reading a texture while drawing into it is
// undefined. Leaves the copy's framebuffer, the viewport and texture unit 0 changed, so whoever
// goes on drawing must select the target again.
bool RasterizerStorageGLES2::copy_screen(RasterizerStorageGLES::RenderTarget *p_rt, const Rect2 &p_section) {
	RenderTarget *rt = static_cast<RenderTarget *>(p_rt);
	if (rt->is_direct_to_screen()) {
		static bool is_reported = false;
		if (!std::exchange(is_reported, true)) {
			PRINT_ERROR("Cannot use screen texture copying in render target set to render direct to screen.");
		}
		return false;
	}
	if (!require_screen_copy(rt)) {
		return false;
	}
	// A section without an area stands for the whole picture.
	const bool has_section = !p_section.has_no_area();
	CopyShaderGLES2 &copy = shaders.copy;
	// Conditionals choose the variant of the program, so they come before `bind`; uniforms belong
	// to the bound program and come after it.
	copy.set_conditional(CopyShaderGLES2::USE_COPY_SECTION, has_section);
	copy.set_conditional(CopyShaderGLES2::USE_NO_ALPHA, !rt->is_transparent());
	copy.bind();
	if (has_section) {
		copy.set_uniform(
				CopyShaderGLES2::COPY_SECTION, Color(p_section.position.x, p_section.position.y, p_section.size.x, p_section.size.y));
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, rt->color);
	gl::BindFramebuffer(GL_FRAMEBUFFER, rt->copy_screen_effect.fbo);
	gl::Viewport(0, 0, rt->width, rt->height);
	draw_quad();
	// The copy shader is shared, and others expect it without these conditionals.
	copy.set_conditional(CopyShaderGLES2::USE_COPY_SECTION, false);
	copy.set_conditional(CopyShaderGLES2::USE_NO_ALPHA, false);
	return true;
}

bool RasterizerStorageGLES2::require_depth_copy(RenderTarget *p_rt) {
	if (p_rt->depth_copy.fbo) {
		return true;
	}
	// Depths get from one framebuffer to another by a blit, so both the texture and that function
	// are needed.
	if (!p_rt->depth || !gl::BlitFramebuffer) {
		return false;
	}
	const FramebufferScope scope;
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->depth_copy.fbo.make());
	// Despite its name, `color` holds depths here. The format repeats that of the target's depth
	// texture, as blitting depths requires equal formats.
	_make_attachment(p_rt->depth_copy.color, GL_DEPTH_ATTACHMENT, GL_DEPTH24_STENCIL8, p_rt->width, p_rt->height, GL_DEPTH_STENCIL,
			GL_UNSIGNED_INT_24_8);
	gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, GL_TEXTURE_2D, p_rt->depth_copy.color, 0);
	// There is no colour attachment. OpenGL 2.1 calls a framebuffer incomplete when its draw or
	// read buffer names a missing one, so this must precede the check.
	gl::DrawBuffer(GL_NONE);
	gl::ReadBuffer(GL_NONE);
	if (!is_framebuffer_complete()) {
		p_rt->depth_copy = RenderTarget::CopyScreenEffect();
		return false;
	}
	return true;
}

bool RasterizerStorageGLES2::require_spare(RenderTarget *p_rt) {
	if (!p_rt->spare.fbo) {
		const FramebufferScope scope;
		gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->spare.fbo.make());
		// Has an alpha even if the target is opaque. Its content is undefined until something is
		// drawn into it.
		_make_attachment(p_rt->spare.color, GL_COLOR_ATTACHMENT0, GL_RGBA8, p_rt->width, p_rt->height, GL_RGBA, GL_UNSIGNED_BYTE);
		if (!is_framebuffer_complete()) {
			p_rt->spare = RenderTarget::CopyScreenEffect();
			return false;
		}
	}
	return true;
}

bool RasterizerStorageGLES2::require_mip_maps(RenderTarget *p_rt) {
	// The second chain is filled last, so when it has sizes, the first is finished as well.
	if (!p_rt->mip_maps[1].sizes.empty()) {
		return true;
	}
	// Below 2 pixels the second chain would start with a side of 0.
	if (p_rt->flags[RENDER_TARGET_NO_3D] || p_rt->width < 2 || p_rt->height < 2 || !p_rt->fbo) {
		return false;
	}
	const FramebufferScope scope;
	const GLenum format = _get_color_format(p_rt);
	const GLenum internal_format = p_rt->is_transparent() ? GL_RGBA8 : GL_RGB8;
	for (int i = 0; i < 2; ++i) {
		RenderTarget::MipMaps &chain = p_rt->mip_maps[i];
		int width = p_rt->width >> i;
		int height = p_rt->height >> i;
		// A target of 16 x 8 gets 16 x 8, 8 x 4 and 4 x 2 in the first chain, with `levels` 2, and
		// 8 x 4 and 4 x 2 in the second, with `levels` 1. The first size is made without a test,
		// so that even a 2 x 2 target has a second chain, of 1 x 1.
		do {
			RenderTarget::MipMaps::Size size;
			size.width = width;
			size.height = height;
			gl::BindFramebuffer(GL_FRAMEBUFFER, size.fbo.make());
			_make_attachment(size.color, GL_COLOR_ATTACHMENT0, internal_format, width, height, format, GL_UNSIGNED_BYTE, GL_LINEAR);
			// Only this one is as large as the target, so it can share the target's depths, and
			// what is drawn there can be tested against them.
			if (i == 0 && chain.sizes.empty() && p_rt->depth) {
				gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_TEXTURE_2D, p_rt->depth, 0);
				gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, GL_TEXTURE_2D, p_rt->depth, 0);
			}
			if (gl::CheckFramebufferStatus(GL_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) {
				static bool is_reported = false;
				if (!std::exchange(is_reported, true)) {
					PRINT_WARNING("Cannot allocate mipmaps for 3D post processing effects");
				}
				// Both go, even if the first was complete, so that half a set isn't taken for a
				// whole one.
				p_rt->mip_maps[0] = RenderTarget::MipMaps();
				p_rt->mip_maps[1] = RenderTarget::MipMaps();
				return false;
			}
			_clear_new_buffers(Color(1, 0, 1, 0), false);
			chain.sizes.push_back(std::move(size));
			width >>= 1;
			height >>= 1;
		} while (width >= 2 && height >= 2);
		chain.levels = chain.sizes.size() - 1;
	}
	return true;
}

void RasterizerStorageGLES2::render_target_set_position(const RID &p_render_target, int p_x, int p_y) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	rt->x = p_x;
	rt->y = p_y;
}

void RasterizerStorageGLES2::render_target_set_flag(const RID &p_render_target, RenderTargetFlags p_flag, bool p_value) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	if (p_flag == RENDER_TARGET_DIRECT_TO_SCREEN && rt->flags[p_flag] != p_value) {
		// The order counts: the old buffers go first, then the flag changes, and allocating reads
		// the new flag. It makes nothing when the flag is on and all buffers when it is off.
		_render_target_clear(rt);
		rt->flags[p_flag] = p_value;
		_render_target_allocate(rt);
		return;
	}
	RasterizerStorageGLES::render_target_set_flag(p_render_target, p_flag, p_value);
}

void RasterizerStorageGLES2::render_target_set_msaa(const RID &p_render_target, VisualServer::ViewportMSAA p_msaa) {
	const RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	// Setting the mode that the target already has is no error, even where there is no
	// multisampling.
	FAIL_IF(rt->msaa != p_msaa && !config.multisample_supported, "MSAA not supported on this hardware.");
	RasterizerStorageGLES::render_target_set_msaa(p_render_target, p_msaa);
}

void RasterizerStorageGLES2::render_target_set_use_debanding(const RID &p_render_target, bool p_debanding) {
	static bool is_reported = false;
	// Only switching it on is worth a warning. The value is passed on either way.
	if (p_debanding && !std::exchange(is_reported, true)) {
		PRINT_WARNING("Debanding is not supported in the GLES2 backend. Switch to the GLES3 backend and make sure HDR is enabled.");
	}
	RasterizerStorageGLES::render_target_set_use_debanding(p_render_target, p_debanding);
}

void RasterizerStorageGLES2::select_target(const RasterizerStorageGLES::RenderTarget *p_rt) const {
	const RenderTarget *rt = static_cast<const RenderTarget *>(p_rt);
	RasterizerStorageGLES::select_target(rt);
	if (rt->is_direct_to_screen()) {
		// The window counts its rows from the top, OpenGL from the bottom.
		OS *os = OS::get_singleton();
		const int window_height = rt->hvk_win_rid.is_valid() ? os->window_get_size(rt->hvk_win_rid).height : os->get_window_size().height;
		// In a window 600 high, a target at 10 from the top and 100 high starts at 600 - 10 - 100
		// = 490 from the bottom.
		const int y = window_height - rt->y - rt->height;
		gl::Viewport(rt->x, y, rt->width, rt->height);
		gl::Scissor(rt->x, y, rt->width, rt->height);
		// Clearing ignores the viewport, so without the scissor it would wipe the whole window.
		gl::Enable(GL_SCISSOR_TEST);
	}
}
