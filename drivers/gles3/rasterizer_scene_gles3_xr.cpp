// Pictures for others than the screen: the companion viewer, which looks through a door within the view of a headset, and headsets and
// screens that want pictures in another form.
#include "core/engine/os.h"
#include "drivers/gles3/rasterizer_scene_gles3.h"
#include "servers/visual/companion_memory.h"

static void _copy(GLuint p_from, GLuint p_to, int p_width, int p_height, bool p_flip = false) {
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, p_from);
	gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
	gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, p_to);
	gl::BlitFramebuffer(0, 0, p_width, p_height, 0, p_flip ? p_height : 0, p_width, p_flip ? 0 : p_height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}

void RasterizerSceneGLES3::set_camera_state(
		const CameraMatrix &p_projection, const Transform &p_camera, const Transform &p_door, const Vector3 &p_door_position) {
	xr_camera.projection = p_projection;
	xr_camera.transform = p_camera;
	xr_camera.door_transform = p_door;
	xr_camera.door_position = p_door_position;
}

void RasterizerSceneGLES3::_bind_xr_window(GLuint p_buffer, GLuint p_block) {
	const XRDrawPostProcessDataUBO data = _get_xr_window();
	gl::BindBuffer(GL_UNIFORM_BUFFER, p_buffer);
	gl::BufferData(GL_UNIFORM_BUFFER, sizeof(data), &data, GL_DYNAMIC_DRAW);
	gl::BindBufferBase(GL_UNIFORM_BUFFER, p_block, p_buffer);
}

void RasterizerSceneGLES3::before_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) {
	RenderTarget *rt = storage->get_render_target(p_render_target);
	FAIL_IF(!rt);
	gl::Disable(GL_SCISSOR_TEST);
	if (rt->fbo && rt->xr_fbo[0]) {
		_copy(rt->fbo, rt->xr_fbo[0], rt->xr_saved_width, rt->xr_saved_height);
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
	xr_camera.is_drawn = true;
	// A headset's own pictures are for the headset.
	xr_camera.external = std::exchange(rt->external, RenderTarget::External());
	storage->hvk_before_draw_xr_camera(p_render_target, p_size);
}

void RasterizerSceneGLES3::after_draw_xr_camera(const RID &p_render_target, const Vector2 &p_size) {
	xr_camera.is_drawn = false;
	RenderTarget *rt = storage->get_render_target(p_render_target);
	FAIL_IF(!rt);
	gl::Disable(GL_SCISSOR_TEST);
	if (rt->fbo && rt->xr_fbo[1]) {
		_show_to_companion(rt);
		_copy(rt->fbo, rt->xr_fbo[1], rt->width, rt->height);
	}
	storage->after_draw_xr_camera(p_render_target, p_size);
	rt->external = std::exchange(xr_camera.external, RenderTarget::External());
	if (rt->fbo && rt->xr_fbo[0]) {
		_copy(rt->xr_fbo[0], rt->fbo, rt->width, rt->height);
	}
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
}

void RasterizerSceneGLES3::_show_to_companion(const RenderTarget *p_rt) {
	constexpr int STATE_WANTS_FRAME = 3;
	TanoruSharedMemory *memory = TanoruSharedMemory::get_singleton();
	if (!memory->update_header() || memory->get_header().state != STATE_WANTS_FRAME) {
		return;
	}
	const int width = MIN(p_rt->width, TanoruSharedBlock::MAX_CAPTURE_WIDTH);
	const int height = MIN(p_rt->height, TanoruSharedBlock::MAX_CAPTURE_HEIGHT);
	LocalVector<uint8_t> pixels;
	pixels.resize(width * height * 4);
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, p_rt->fbo);
	gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
	gl::PixelStorei(GL_PACK_ALIGNMENT, 4);
	gl::ReadPixels(0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE, pixels.ptr());
	memory->write_capture(OS::get_singleton()->get_executable_path().get_file().get_basename(), pixels.ptr(), pixels.size());
}

void RasterizerSceneGLES3::render_scene_finish() {
	const RenderTarget *rt = storage->get_current_rt();
	if (!std::exchange(flip_screen, false) || !rt || !rt->hvk_3dvision_fbo || rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]) {
		return;
	}
	const GLuint fbo = rt->get_output_fbo();
	_copy(fbo, rt->hvk_3dvision_fbo, rt->width, rt->height, true);
	_copy(rt->hvk_3dvision_fbo, fbo, rt->width, rt->height);
	gl::BindFramebuffer(GL_FRAMEBUFFER, fbo);
}

void RasterizerSceneGLES3::draw_linear_to_srgb() {
	RenderTarget *rt = storage->get_current_rt();
	if (!rt || !rt->flags[RasterizerStorage::RENDER_TARGET_KEEP_3D_LINEAR] || !storage->require_mip_maps(rt)) {
		return;
	}
	// What is drawn into can't be read.
	const RenderTarget::Effects::MipMaps &picture = rt->effects.mip_maps[0];
	const GLuint fbo = rt->get_output_fbo();
	gl::Disable(GL_SCISSOR_TEST);
	_copy(fbo, picture.sizes[0].fbo, rt->width, rt->height);
	gl::BindFramebuffer(GL_FRAMEBUFFER, fbo);
	gl::Viewport(0, 0, rt->width, rt->height);
	gl::Disable(GL_BLEND);
	gl::Disable(GL_DEPTH_TEST);
	gl::Disable(GL_CULL_FACE);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, picture.color);
	CopyShaderGLES3 &copy = storage->shaders.copy;
	copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, true);
	copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, true);
	copy.set_conditional(CopyShaderGLES3::V_FLIP, rt->flags[RasterizerStorage::RENDER_TARGET_VFLIP]);
	copy.bind();
	storage->draw_quad();
	copy.set_conditional(CopyShaderGLES3::LINEAR_TO_SRGB, false);
	copy.set_conditional(CopyShaderGLES3::DISABLE_ALPHA, false);
	copy.set_conditional(CopyShaderGLES3::V_FLIP, false);
}
