// What viewports are drawn into.
#include "core/text/print_string.h"
#include "drivers/gles3/rasterizer_storage_gles3.h"

#include <random>

using RenderTarget = RasterizerStorageGLES3::RenderTarget;

// A rectangle in the form that programs take.
static Color _to_color(const Rect2 &p_rect) { return Color(p_rect.position.x, p_rect.position.y, p_rect.size.x, p_rect.size.y); }

// Size and attachment are the caller's, format and type the target's, so _choose_color_format must
// have run before this. The framebuffer that receives the picture has to be bound already.
void RasterizerStorageGLES3::_make_color(TextureName &r_texture, GLenum p_attachment, const RenderTarget *p_rt, int p_width, int p_height) {
	_make_attachment(r_texture, p_attachment, p_rt->color_internal_format, p_width, p_height, GL_RGBA, p_rt->color_type);
}

// The cases are tried in order. HDR counts only for targets with 3D: with HDR, NO_3D and
// NO_3D_EFFECTS set and TRANSPARENT not, the second case gives ten bits a channel. That format has
// two bits of alpha, just four steps, hence the test for transparency. Format and type must change
// together, since each upload passes both.
static void _choose_color_format(RenderTarget *p_rt) {
	const bool *flags = p_rt->flags;
	if (flags[RasterizerStorage::RENDER_TARGET_HDR] && !flags[RasterizerStorage::RENDER_TARGET_NO_3D]) {
		p_rt->color_internal_format = GL_RGBA16F;
		p_rt->color_type = GL_HALF_FLOAT;
	} else if (flags[RasterizerStorage::RENDER_TARGET_NO_3D_EFFECTS] && !flags[RasterizerStorage::RENDER_TARGET_TRANSPARENT]) {
		p_rt->color_internal_format = GL_RGB10_A2;
		p_rt->color_type = GL_UNSIGNED_INT_2_10_10_10_REV;
	} else {
		p_rt->color_internal_format = GL_RGBA8;
		p_rt->color_type = GL_UNSIGNED_BYTE;
	}
}

// Builds the main picture, then the one for hvk_3dvision, then the scene buffers. Whatever costs
// memory but may never be used, such as effects, exposure and mip maps, is left to the require_
// methods, which make it at first use.
void RasterizerStorageGLES3::_render_target_allocate(RasterizerStorageGLES::RenderTarget *p_target) {
	RenderTarget *p_rt = static_cast<RenderTarget *>(p_target);
	if (p_rt->width <= 0 || p_rt->height <= 0) {
		return;
	}
	_choose_color_format(p_rt);
	const FramebufferScope scope;
	// This state belongs to one target, while hvk_3dvision_enabled below holds for the whole
	// storage. A target without its own depth is also refused by require_ssao and
	// require_mip_maps.
	if (!p_rt->hvk_3dvision_state) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->fbo.make());
		_make_attachment(p_rt->depth, GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8, p_rt->width, p_rt->height, GL_DEPTH_STENCIL,
				GL_UNSIGNED_INT_24_8);
		// Takes the place of the depth attached just above, as an attachment point holds one image
		// at a time. The target's own depth texture still exists and is what the effects attach.
		if (p_rt->external.depth) {
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, p_rt->external.depth, 0);
		}
		_make_color(p_rt->color, GL_COLOR_ATTACHMENT0, p_rt, p_rt->width, p_rt->height);
		if (!is_framebuffer_complete()) {
			return;
		}
		// Viewports that never clear begin with it, and draw over it without making it more opaque.
		_clear_new_buffers(Color(0, 0, 0, p_rt->flags[RENDER_TARGET_TRANSPARENT] ? 0 : 1), true);
		// Only two image formats are told apart here: a GL_RGB10_A2 picture is announced as
		// FORMAT_RGBA8 too, and the GL formats passed with it name the real storage.
		_show_target(p_rt, p_rt->color_internal_format == GL_RGBA16F ? Image::FORMAT_RGBAH : Image::FORMAT_RGBA8,
				p_rt->color_internal_format, GL_RGBA, p_rt->color_type);
	}
	if (hvk_3dvision_enabled) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->hvk_3dvision_fbo.make());
		_make_color(p_rt->hvk_3dvision_color, GL_COLOR_ATTACHMENT0, p_rt, p_rt->width, p_rt->height);
		is_framebuffer_complete();
	}

	const bool has_effects = !p_rt->flags[RENDER_TARGET_NO_3D_EFFECTS];
	// Multisampling alone is reason enough for scene buffers, since the main picture is a plain
	// texture with one sample per pixel.
	if (!p_rt->flags[RENDER_TARGET_NO_3D] && (has_effects || p_rt->msaa != VisualServer::VIEWPORT_MSAA_DISABLED)) {
		_allocate_scene_buffers(p_rt);
	} else {
		p_rt->scene_buffers.effects_active = true;
	}
}

// Makes the renderbuffers that 3D is drawn into, at the size of the target. It leaves its
// framebuffer bound and counts on the caller's FramebufferScope.
void RasterizerStorageGLES3::_allocate_scene_buffers(RenderTarget *p_rt) {
	// Indexed by the msaa setting, so the order must follow that enum. Index 4 asks for 16
	// samples; where GL_MAX_SAMPLES is 8, the target gets 8 and a warning. Zero means storage
	// without multisampling.
	constexpr int SAMPLES[] = { 0, 2, 4, 8, 16, 4, 16 };
	int samples = SAMPLES[p_rt->msaa];
	GLint max_samples = 0;
	gl::GetIntegerv(GL_MAX_SAMPLES, &max_samples);
	if (samples > max_samples) {
		PRINT_WARNING("MSAA must be <= GL_MAX_SAMPLES, falling-back to GL_MAX_SAMPLES = " + itos(max_samples));
		samples = max_samples;
	}

	RenderTarget::SceneBuffers &buffers = p_rt->scene_buffers;
	buffers.active = true;
	buffers.effects_active = !p_rt->flags[RENDER_TARGET_NO_3D_EFFECTS];
	gl::BindFramebuffer(GL_FRAMEBUFFER, buffers.fbo.make());
	// Each buffer goes through here with the same sample count and size: OpenGL calls a
	// framebuffer incomplete when the sample counts of its attachments differ.
	const auto attach = [p_rt, samples](RenderbufferName &r_buffer, GLenum p_attachment, GLenum p_format) {
		gl::BindRenderbuffer(GL_RENDERBUFFER, r_buffer.make());
		if (samples > 0) {
			gl::RenderbufferStorageMultisample(GL_RENDERBUFFER, samples, p_format, p_rt->width, p_rt->height);
		} else {
			gl::RenderbufferStorage(GL_RENDERBUFFER, p_format, p_rt->width, p_rt->height);
		}
		gl::FramebufferRenderbuffer(GL_FRAMEBUFFER, p_attachment, GL_RENDERBUFFER, r_buffer);
	};
	const GLenum color_format = p_rt->color_internal_format;
	attach(buffers.depth, GL_DEPTH_STENCIL_ATTACHMENT, GL_DEPTH24_STENCIL8);
	attach(buffers.diffuse, GL_COLOR_ATTACHMENT0, color_format);
	// These formats are never GL_RGB10_A2, because that one is chosen only with NO_3D_EFFECTS,
	// which switches this branch off. Positions and normals therefore get half floats or eight
	// bits a channel.
	if (buffers.effects_active) {
		attach(buffers.specular, GL_COLOR_ATTACHMENT1, color_format);
		attach(buffers.normal_roughness, GL_COLOR_ATTACHMENT2, GL_RGBA8);
		attach(buffers.position, GL_COLOR_ATTACHMENT3, color_format);
		attach(buffers.normal, GL_COLOR_ATTACHMENT4, color_format);
		attach(buffers.subsurface, GL_COLOR_ATTACHMENT5, GL_R8);
	}
	gl::BindRenderbuffer(GL_RENDERBUFFER, 0);
	// A target whose scene buffers fail is released as a whole, its main picture included, rather
	// than kept with a part that can't be drawn into.
	if (!is_framebuffer_complete()) {
		_render_target_clear(p_rt);
	}
}

// Makes the three pictures that effects work on, once per allocation. The framebuffer's name marks
// them as made, so it must be released on failure; otherwise the next call would report success.
bool RasterizerStorageGLES3::require_effect_buffers(RenderTarget *p_rt) {
	RenderTarget::SceneBuffers &buffers = p_rt->scene_buffers;
	if (buffers.effect_fbo) {
		return true;
	}
	// Both flags are needed: _render_target_allocate sets effects_active on targets that get no
	// scene buffers as well.
	if (!buffers.active || !buffers.effects_active) {
		return false;
	}
	const FramebufferScope scope;
	gl::BindFramebuffer(GL_FRAMEBUFFER, buffers.effect_fbo.make());
	_make_color(buffers.effect, GL_COLOR_ATTACHMENT0, p_rt, p_rt->width, p_rt->height);
	_make_color(buffers.effect_position, GL_COLOR_ATTACHMENT1, p_rt, p_rt->width, p_rt->height);
	_make_color(buffers.effect_normal, GL_COLOR_ATTACHMENT2, p_rt, p_rt->width, p_rt->height);
	if (!is_framebuffer_complete()) {
		buffers.effect_fbo.release();
		return false;
	}
	return true;
}

// The same at each start: pictures don't change from run to run.
static void _make_ssao_samples(RasterizerStorageGLES3 &r_storage) {
	constexpr int KERNEL_SIZE = 128;
	// The default seed is fixed by the C++ standard, and so is the sequence that follows from it.
	std::mt19937 generator;
	// From -1 to 1.
	const auto draw = [&generator] { return float(generator() * (2.0 / 4294967296.0) - 1); };
	for (int i = 0; i < KERNEL_SIZE; ++i) {
		// One statement for each number, because C++ leaves the order open in which the arguments
		// of a call are evaluated, and the kernel could differ between compilers. Here z goes from
		// 0 to 1, so the points fill half a ball and not a whole one.
		const float z = (draw() + 1) / 2;
		const float y = draw();
		const float x = draw();
		// More of them are near.
		const float place = float(i) / KERNEL_SIZE;
		// The direction is brought to length 1 and then scaled by a square: sample 0 gets 0.1,
		// sample 64 gets 0.1 + 0.9 * 0.25 = 0.325, and sample 127 nearly 1.
		r_storage.ssao_kernel.push_back(Vector3(x, y, z).normalized() * (0.1f + 0.9f * place * place));
	}
	Vector3 noise[16];
	for (Vector3 &direction : noise) {
		direction.y = draw();
		direction.x = draw();
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, r_storage.ssao_noise.make());
	// Sixteen directions make a tile of 4 by 4, repeated by the wrap modes below. They are read
	// straight from memory, so a Vector3 has to be three floats without gaps.
	gl::TexImage2D(GL_TEXTURE_2D, 0, GL_RGB32F, 4, 4, 0, GL_RGB, GL_FLOAT, noise);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_REPEAT);
	gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_REPEAT);
	gl::BindTexture(GL_TEXTURE_2D, 0);
}

// Needs the target's depth and the effect buffers, then makes two pictures of one channel, so that
// a blur can read one while it draws into the other. The kernel and the noise are shared by all
// targets and made for the first one that asks.
bool RasterizerStorageGLES3::require_ssao(RenderTarget *p_rt) {
	RenderTarget::Effects::SSAO &ssao = p_rt->effects.ssao;
	// Looking at the first framebuffer is enough: a failure with either of them resets the whole
	// structure.
	if (ssao.blur_fbo[0]) {
		return true;
	}
	if (!p_rt->depth || !require_effect_buffers(p_rt)) {
		return false;
	}
	if (!ssao_noise) {
		_make_ssao_samples(*this);
	}
	const FramebufferScope scope;
	for (int i = 0; i < 2; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, ssao.blur_fbo[i].make());
		gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, p_rt->depth, 0);
		_make_attachment(ssao.blur_color[i], GL_COLOR_ATTACHMENT0, GL_R8, p_rt->width, p_rt->height, GL_RED, GL_UNSIGNED_BYTE);
		if (!is_framebuffer_complete()) {
			ssao = RenderTarget::Effects::SSAO();
			return false;
		}
	}
	return true;
}

// The exposure is a single float in a texture of one pixel. It is cleared when made, since new
// texture memory has undefined content and a reader would otherwise start from a random value.
bool RasterizerStorageGLES3::require_exposure(RenderTarget *p_rt) {
	if (p_rt->exposure.fbo) {
		return true;
	}
	const FramebufferScope scope;
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->exposure.fbo.make());
	_make_attachment(p_rt->exposure.color, GL_COLOR_ATTACHMENT0, GL_R32F, 1, 1, GL_RED, GL_FLOAT);
	if (!is_framebuffer_complete()) {
		p_rt->exposure = RenderTarget::Exposure();
		return false;
	}
	_clear_new_buffers(Color(0, 0, 0, 0), false);
	return true;
}

// Makes two chains of shrinking pictures, the second starting at half size, with a framebuffer for
// each level. For a target of 16 by 8 the first holds 16x8, 8x4 and 4x2, the second 8x4 and 4x2.
bool RasterizerStorageGLES3::require_mip_maps(RenderTarget *p_rt) {
	// The second chain is filled last and a failure empties both, so sizes in it mean that both
	// are complete.
	if (!p_rt->effects.mip_maps[1].sizes.empty()) {
		return true;
	}
	// Below two pixels, the second chain would start with a side of zero.
	if (p_rt->flags[RENDER_TARGET_NO_SAMPLING] || p_rt->width < 2 || p_rt->height < 2 || !p_rt->depth) {
		return false;
	}
	const FramebufferScope scope;
	gl::ActiveTexture(GL_TEXTURE0);
	for (int i = 0; i < 2; ++i) {
		RenderTarget::Effects::MipMaps &chain = p_rt->effects.mip_maps[i];
		int width = p_rt->width >> i;
		int height = p_rt->height >> i;
		// The body runs once before the test, so even a chain that starts at 1x1 gets one level.
		// Shifting rounds down, just as OpenGL does for the sizes of mip levels.
		do {
			RenderTarget::Effects::MipMaps::Size size;
			size.width = width;
			size.height = height;
			chain.sizes.push_back(std::move(size));
			width >>= 1;
			height >>= 1;
		} while (width >= 2 && height >= 2);
		chain.levels = chain.sizes.size() - 1;

		gl::BindTexture(GL_TEXTURE_2D, chain.color.make());
		for (uint32_t level = 0; level < chain.sizes.size(); ++level) {
			gl::TexImage2D(GL_TEXTURE_2D, level, p_rt->color_internal_format, chain.sizes[level].width, chain.sizes[level].height, 0,
					GL_RGBA, p_rt->color_type, nullptr);
		}
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_BASE_LEVEL, 0);
		// The chain stops before 1x1 in most cases. Without this limit OpenGL would expect the
		// smaller levels too and treat the texture as incomplete.
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, chain.levels);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
		gl::TexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
		gl::BindTexture(GL_TEXTURE_2D, 0);
		for (uint32_t level = 0; level < chain.sizes.size(); ++level) {
			gl::BindFramebuffer(GL_FRAMEBUFFER, chain.sizes[level].fbo.make());
			gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, chain.color, level);
			// The one level that is as large as the target's depth.
			if (i == 0 && level == 0) {
				gl::FramebufferTexture2D(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_TEXTURE_2D, p_rt->depth, 0);
			}
			if (!is_framebuffer_complete()) {
				// The reference to the chain stays valid, but its list is empty from here on, so
				// the loop must not go on.
				p_rt->effects.mip_maps[0] = RenderTarget::Effects::MipMaps();
				p_rt->effects.mip_maps[1] = RenderTarget::Effects::MipMaps();
				return false;
			}
			_clear_new_buffers(Color(1, 0, 1, 0), false);
		}
	}
	return true;
}

bool RasterizerStorageGLES3::copy_screen(RasterizerStorageGLES::RenderTarget *p_rt, const Rect2 &p_section) {
	RenderTarget *rt = static_cast<RenderTarget *>(p_rt);
	if (!require_mip_maps(rt)) {
		return false;
	}
	copy_to_mip_maps(rt, p_section);
	return true;
}

// Copies the picture into the first level of the first chain and has the rest blurred from it.
// require_mip_maps must have succeeded before, or there is no first level to index. A section
// without area stands for the whole picture.
void RasterizerStorageGLES3::copy_to_mip_maps(const RenderTarget *p_rt, const Rect2 &p_section) {
	const bool has_section = !p_section.has_no_area();
	CopyShaderGLES3 &copy = shaders.copy;
	copy.set_conditional(CopyShaderGLES3::USE_COPY_SECTION, has_section);
	copy.bind();
	if (has_section) {
		copy.set_uniform(CopyShaderGLES3::COPY_SECTION, _to_color(p_section));
	}
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, p_rt->color);
	gl::BindFramebuffer(GL_FRAMEBUFFER, p_rt->effects.mip_maps[0].sizes[0].fbo);
	gl::Viewport(0, 0, p_rt->width, p_rt->height);
	draw_quad();
	// The program is shared, and its other users would inherit the switch.
	copy.set_conditional(CopyShaderGLES3::USE_COPY_SECTION, false);
	blur_mip_maps(p_rt, p_section);
}

// Fills the levels from the top down, each from the one above. The first level of the first chain
// must already hold the picture, as copy_to_mip_maps sees to.
void RasterizerStorageGLES3::blur_mip_maps(const RenderTarget *p_rt, const Rect2 &p_section) {
	using Program = EffectBlurShaderGLES;
	const RenderTarget::Effects::MipMaps(&chains)[2] = p_rt->effects.mip_maps;
	Program &blur = shaders.effect_blur;
	const bool has_section = !p_section.has_no_area();
	blur.set_conditional(Program::USE_BLUR_SECTION, has_section);
	gl::ActiveTexture(GL_TEXTURE0);
	// Back and forth between the chains: the second one is a step smaller, and for tiny pictures there is no step.
	for (uint32_t i = 0; i < chains[1].sizes.size() && i + 1 < chains[0].sizes.size(); ++i) {
		const int width = chains[1].sizes[i].width;
		const int height = chains[1].sizes[i].height;
		gl::Viewport(0, 0, width, height);
		// With 16x8, the horizontal pass reads level 0 of the first chain and draws 8x4 into the
		// second; the vertical pass reads that and draws 8x4 into level 1 of the first. Both
		// passes draw at one size, so viewport and pixel size serve for both, and no texture is
		// read while it is drawn into.
		for (int pass = 0; pass < 2; ++pass) {
			const Program::Conditional direction = pass == 0 ? Program::GAUSSIAN_HORIZONTAL : Program::GAUSSIAN_VERTICAL;
			blur.set_conditional(direction, true);
			blur.bind();
			blur.set_uniform(Program::PIXEL_SIZE, Vector2(1.0f / width, 1.0f / height));
			blur.set_uniform(Program::LOD, float(i));
			if (has_section) {
				blur.set_uniform(Program::BLUR_SECTION, _to_color(p_section));
			}
			gl::BindTexture(GL_TEXTURE_2D, chains[pass].color);
			gl::BindFramebuffer(GL_FRAMEBUFFER, pass == 0 ? chains[1].sizes[i].fbo : chains[0].sizes[i + 1].fbo);
			draw_quad();
			// Otherwise the next pass would run with both directions switched on.
			blur.set_conditional(direction, false);
		}
	}
}

// All but the buffers for headsets, which outlive a change of size.
void RasterizerStorageGLES3::_render_target_clear(RasterizerStorageGLES::RenderTarget *p_target) {
	RenderTarget *p_rt = static_cast<RenderTarget *>(p_target);
	p_rt->hvk_3dvision_fbo.release();
	p_rt->hvk_3dvision_color.release();
	// Replaced as a whole, so that flags, lists and names go together. The require_ methods then
	// find their marks empty and build everything anew at the new size.
	p_rt->scene_buffers = RenderTarget::SceneBuffers();
	p_rt->effects = RenderTarget::Effects();
	p_rt->exposure = RenderTarget::Exposure();
	_release_target(p_rt);
}

// Only remembers the state. Buffers follow at the next _render_target_allocate.
void RasterizerStorageGLES3::hvk_set_3dvision_state(const RID &p_render_target, bool p_state) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	rt->hvk_3dvision_state = p_state;
}

// First of three steps: this one swaps in the headset's size, hvk_before_draw_xr_camera rebuilds
// the target with it, and after_draw_xr_camera returns to the saved size. Fractions are cut off
// and negative sizes become zero.
void RasterizerStorageGLES3::hvk_create_xr_fbo(const RID &p_render_target, const Vector2 &p_size) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	const int width = MAX(int(p_size.x), 0);
	const int height = MAX(int(p_size.y), 0);
	// Tested before anything is changed, so a size that is refused leaves the target as it was.
	FAIL_IF(width > config.max_texture_size || height > config.max_texture_size);
	rt->xr_saved_width = std::exchange(rt->width, width);
	rt->xr_saved_height = std::exchange(rt->height, height);
	for (int i = 0; i < 2; ++i) {
		rt->xr_fbo[i].release();
		rt->xr_color[i].release();
	}
	// The sizes are swapped by now even if no buffers are made, and after_draw_xr_camera still has
	// to restore them.
	if (width <= 0 || height <= 0 || rt->xr_saved_width <= 0 || rt->xr_saved_height <= 0) {
		return;
	}
	const FramebufferScope scope;
	// The first framebuffer has the target's former size, the second the headset's. Their format
	// is the one chosen at the last allocation.
	const int sizes[2][2] = { { rt->xr_saved_width, rt->xr_saved_height }, { width, height } };
	for (int i = 0; i < 2; ++i) {
		gl::BindFramebuffer(GL_FRAMEBUFFER, rt->xr_fbo[i].make());
		_make_color(rt->xr_color[i], GL_COLOR_ATTACHMENT0, rt, sizes[i][0], sizes[i][1]);
		is_framebuffer_complete();
	}
}

// Rebuilds at the width and height that hvk_create_xr_fbo stored in the target; the size passed
// here is not used. The main picture's old content is lost.
void RasterizerStorageGLES3::hvk_before_draw_xr_camera(const RID &p_render_target, const Vector2 &) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	_render_target_clear(rt);
	_render_target_allocate(rt);
}

// The saved size is valid only after hvk_create_xr_fbo. The xr_fbo pair is not released here, so
// it can still be read after the target has been rebuilt.
void RasterizerStorageGLES3::after_draw_xr_camera(const RID &p_render_target, const Vector2 &) {
	RenderTarget *rt = get_render_target(p_render_target);
	FAIL_IF(!rt);
	rt->width = rt->xr_saved_width;
	rt->height = rt->xr_saved_height;
	_render_target_clear(rt);
	_render_target_allocate(rt);
}
