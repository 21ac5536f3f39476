/*
 * Checks whether a context suffices, starts the parts of the renderer and copies finished pictures
 * to the window. `is_viable` has to come first, as it loads the functions that the rest calls.
 */
#include "drivers/gles3/rasterizer_gles3.h"

Error RasterizerGLES3::is_viable(void *(*p_get_address)(const char *p_name), bool p_quad_buffered_stereo) {
	if (!gl::load(p_get_address)) {
		PRINT_ERROR("Error initializing GLAD");
		return ERR_UNAVAILABLE;
	}
	// Contexts before 3.0 don't know these queries and leave the zeros, so they are refused below.
	GLint major = 0;
	GLint minor = 0;
	gl::GetIntegerv(GL_MAJOR_VERSION, &major);
	gl::GetIntegerv(GL_MINOR_VERSION, &minor);
	if (major < 3 || (major == 3 && minor < 3)) {
		return ERR_UNAVAILABLE;
	}
	GLboolean has_stereo = GL_FALSE;
	gl::GetBooleanv(GL_STEREO, &has_stereo);
	if (p_quad_buffered_stereo && !has_stereo) {
		PRINT_WARNING("Quad-buffered-stereo may not work correctly despite the arg --hvk-quad-buffered-stereo has been provided.");
	}
	return OK;
}

void RasterizerGLES3::initialize() {
	_start("GLES3", "3.0");
	// The canvas and the scene are built on the storage, so it comes first.
	storage.initialize();
	canvas.initialize();
	scene.initialize();
}

void RasterizerGLES3::_copy_to_window(const Picture &p_picture, const Rect2 &p_source, const Rect2 &p_target, bool p_use_filter) {
	gl::BindFramebuffer(GL_READ_FRAMEBUFFER, p_picture.fbo);
	gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
	gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
	// A blit takes corners instead of sizes: position 10 with size 100 ends at 110.
	const Vector2 source_end = p_source.position + p_source.size;
	const Vector2 target_end = p_target.position + p_target.size;
	gl::BlitFramebuffer(p_source.position.x, p_source.position.y, source_end.x, source_end.y, p_target.position.x, p_target.position.y,
			target_end.x, target_end.y, GL_COLOR_BUFFER_BIT, p_use_filter ? GL_LINEAR : GL_NEAREST);
}

void RasterizerGLES3::hvk_quad_buffered_stereo(const RID &p_render_target, bool p_left_eye) {
	const RasterizerStorageGLES3::RenderTarget *rt = storage.get_render_target(p_render_target);
	FAIL_IF(!rt);
	// With this state set, the blit relies on the framebuffers that are already bound.
	if (!rt->hvk_3dvision_state) {
		gl::BindFramebuffer(GL_READ_FRAMEBUFFER, rt->get_output_fbo());
		gl::ReadBuffer(GL_COLOR_ATTACHMENT0);
		gl::BindFramebuffer(GL_DRAW_FRAMEBUFFER, RasterizerStorageGLES3::system_fbo);
	}
	gl::DrawBuffer(p_left_eye ? GL_BACK_LEFT : GL_BACK_RIGHT);
	gl::BlitFramebuffer(0, 0, rt->width, rt->height, 0, 0, rt->width, rt->height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
}
