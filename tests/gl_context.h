// A real OpenGL context without a screen, current while this lives. It records everything that OpenGL has to say against a call,
// which no test should let pass.
//
//	const GLContext context;
//	draw();
//	EXPECT_EQ(context.take_messages(), "");
#pragma once

#include "drivers/gles_common/gl.h"

#include <SDL2/SDL.h>
#include <cstdlib>
#include <string>
#include <string_view>
#include <utility>

class GLContext {
	SDL_Window *_window = nullptr;
	SDL_GLContext _context = nullptr;
	std::string _messages;

	static void APIENTRY _add(
			GLenum, GLenum p_type, GLuint, GLenum p_severity, GLsizei p_length, const GLchar *p_message, const void *p_this) {
		const std::string message(p_message, p_length);
		// The driver takes what a shader's function reads for unset, though `main` sets it before it calls the function.
		if (p_severity != GL_DEBUG_SEVERITY_NOTIFICATION && p_type != GL_DEBUG_TYPE_PERFORMANCE &&
				message.find("used uninitialized") == std::string::npos) {
			static_cast<GLContext *>(const_cast<void *>(p_this))->_messages += message + "\n";
		}
	}

	// Drivers here are newer than what they are asked for. Real old ones have but these, as extensions.
	static void _forget_later_functions() {
		constexpr std::string_view KEPT[] = { "BlitFramebuffer", "RenderbufferStorageMultisample", "GenVertexArrays", "BindVertexArray",
			"DeleteVertexArrays", "VertexAttribDivisor", "DrawArraysInstanced", "DrawElementsInstanced" };
#define GL_FORGET(m_name)                                                                                                                  \
	if (std::find(std::begin(KEPT), std::end(KEPT), #m_name) == std::end(KEPT)) {                                                          \
		gl::m_name = nullptr;                                                                                                              \
	}
		GL_MODERN_FUNCTIONS(GL_FORGET)
#undef GL_FORGET
	}

public:
	explicit GLContext(int p_width = 64, int p_height = 64, gl::Version p_version = gl::Version::OPENGL_3_3) {
		setenv("SDL_VIDEODRIVER", "offscreen", 1);
		SDL_InitSubSystem(SDL_INIT_VIDEO);
		// Once more than windows do, so that it stays: what the driver keeps for good would look like a leak without it.
		SDL_GL_LoadLibrary(nullptr);
		const bool is_old = p_version == gl::Version::OPENGL_2_1;
		SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, is_old ? 2 : 3);
		SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, is_old ? 1 : 3);
		SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, is_old ? 0 : SDL_GL_CONTEXT_PROFILE_CORE);
		SDL_GL_SetAttribute(SDL_GL_CONTEXT_FLAGS, SDL_GL_CONTEXT_DEBUG_FLAG);
		_window = SDL_CreateWindow("", 0, 0, p_width, p_height, SDL_WINDOW_OPENGL);
		_context = SDL_GL_CreateContext(_window);
		if (!gl::load(SDL_GL_GetProcAddress, p_version) || !gl::DebugMessageCallbackARB) {
			printf("No OpenGL with debug output: %s\n", SDL_GetError());
			abort();
		}
		if (is_old) {
			_forget_later_functions();
		}
		gl::Enable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
		gl::DebugMessageCallbackARB(_add, this);
		gl::DebugMessageControlARB(GL_DONT_CARE, GL_DONT_CARE, GL_DONT_CARE, 0, nullptr, GL_TRUE);
	}
	~GLContext() {
		SDL_GL_DeleteContext(_context);
		SDL_DestroyWindow(_window);
	}
	GLContext(const GLContext &) = delete;
	GLContext &operator=(const GLContext &) = delete;

	// Everything since the last call, a line each.
	std::string take_messages() { return std::exchange(_messages, std::string()); }
};
