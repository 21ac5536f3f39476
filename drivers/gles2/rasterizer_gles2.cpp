/*
 * Decides whether the current context can carry the OpenGL 2.1 renderer, starts the renderer's
 * parts and draws finished pictures into the window. `is_viable` loads the GL functions, so it
 * must succeed before the other methods call them. The copy to the window borrows the copy shader
 * and the quad of the storage, which `initialize` starts first.
 */
#include "drivers/gles2/rasterizer_gles2.h"

#include <cstdio>

Error RasterizerGLES2::is_viable(void *(*p_get_address)(const char *p_name)) {
	if (!gl::load(p_get_address, gl::Version::OPENGL_2_1)) {
		PRINT_ERROR("Error initializing GLAD");
		return ERR_UNAVAILABLE;
	}
	// "2.1 and the driver's own version".
	const char *text = reinterpret_cast<const char *>(gl::GetString(GL_VERSION));
	int major = 0;
	int minor = 0;
	// Both numbers must be read: "2.1 Mesa" passes and "1.4" is too old. A text that begins with a
	// word, as those of OpenGL ES do, gives no numbers and fails.
	if (!text || sscanf(text, "%d.%d", &major, &minor) != 2 || major < 2 || (major == 2 && minor < 1)) {
		return ERR_UNAVAILABLE;
	}
	const GLubyte *extensions = gl::GetString(GL_EXTENSIONS);
	if (!extensions) {
		// A context of the newer kind, which lacks what this renderer draws with.
		return ERR_UNAVAILABLE;
	}
	// Split into whole names, so that a longer name that contains the wanted one doesn't count.
	const Vector<String> names = String(reinterpret_cast<const char *>(extensions)).split(" ");
	if (!names.has("GL_ARB_framebuffer_object") && !names.has("GL_EXT_framebuffer_object")) {
		return ERR_UNAVAILABLE;
	}
	if (!names.has("GL_ARB_vertex_array_object")) {
		gl::emulate_vertex_arrays();
	}
	// Trying the other renderer first may have left some.
	while (gl::GetError() != GL_NO_ERROR) {
	}
	return OK;
}

void RasterizerGLES2::initialize() {
	_start("GLES2", "2.0");
	// First, because the canvas and the scene work through it.
	storage.initialize();
	canvas.initialize();
	scene.initialize();
}

// Drawn, since old drivers can't copy from one framebuffer to another.
void RasterizerGLES2::_copy_to_window(const Picture &p_picture, const Rect2 &p_source, const Rect2 &p_target, bool p_use_filter) {
	for (const GLenum capability : { GL_BLEND, GL_CULL_FACE, GL_DEPTH_TEST, GL_SCISSOR_TEST }) {
		gl::Disable(capability);
	}
	gl::ColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
	gl::BindFramebuffer(GL_FRAMEBUFFER, RasterizerStorageGLES2::system_fbo);
	gl::Viewport(p_target.position.x, p_target.position.y, p_target.size.x, p_target.size.y);
	gl::ActiveTexture(GL_TEXTURE0);
	gl::BindTexture(GL_TEXTURE_2D, p_picture.texture);
	GLint filters[2];
	constexpr GLenum FILTERS[] = { GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER };
	for (int i = 0; i < 2; ++i) {
		// Filters belong to the texture and outlast this draw, so the old ones are kept and put
		// back below.
		gl::GetTexParameteriv(GL_TEXTURE_2D, FILTERS[i], &filters[i]);
		gl::TexParameteri(GL_TEXTURE_2D, FILTERS[i], p_use_filter ? GL_LINEAR : GL_NEAREST);
	}

	CopyShaderGLES2 &copy = storage.shaders.copy;
	copy.set_conditional(CopyShaderGLES2::USE_DISPLAY_TRANSFORM, true);
	copy.bind();
	// The third and fourth numbers that it is applied to are 1.
	const Vector2 scale = p_source.size / p_picture.size;
	// Maps the quad's 0 to 1 onto the source. For 960x540 at (480, 270) in a picture of 1920x1080
	// the scale is 0.5 and the offset 0.25, so 0.25 to 0.75 is read.
	copy.set_uniform(
			CopyShaderGLES2::DISPLAY_TRANSFORM, Transform2D(Vector2(scale.x, 0), Vector2(0, scale.y), p_source.position / p_picture.size));
	storage.draw_quad();
	copy.set_conditional(CopyShaderGLES2::USE_DISPLAY_TRANSFORM, false);
	for (int i = 0; i < 2; ++i) {
		gl::TexParameteri(GL_TEXTURE_2D, FILTERS[i], filters[i]);
	}
	gl::BindTexture(GL_TEXTURE_2D, 0);
}
