// OpenGL's entry points, looked up at run time: the player starts on machines without OpenGL too.
//
// Each function has its own name in the namespace `gl`, without the prefix: gl::Clear(GL_COLOR_BUFFER_BIT).
#pragma once

#include <GL/gl.h>
#include <GL/glext.h>

// clang-format off
#define GL_FUNCTIONS(X)                                   \
	X(PFNGLBINDFRAMEBUFFERPROC, BindFramebuffer)          \
	X(PFNGLBLITFRAMEBUFFERPROC, BlitFramebuffer)          \
	X(PFNGLDELETEFRAMEBUFFERSPROC, DeleteFramebuffers)    \
	X(PFNGLFRAMEBUFFERTEXTURE2DPROC, FramebufferTexture2D) \
	X(PFNGLGENFRAMEBUFFERSPROC, GenFramebuffers)          \
	X(decltype(&glBindTexture), BindTexture)              \
	X(decltype(&glClear), Clear)                          \
	X(decltype(&glClearColor), ClearColor)                \
	X(decltype(&glColorMask), ColorMask)                  \
	X(decltype(&glDeleteTextures), DeleteTextures)        \
	X(decltype(&glDisable), Disable)                      \
	X(decltype(&glEnable), Enable)                        \
	X(decltype(&glFinish), Finish)                        \
	X(decltype(&glGenTextures), GenTextures)              \
	X(decltype(&glGetIntegerv), GetIntegerv)              \
	X(decltype(&glGetString), GetString)                  \
	X(decltype(&glPixelStorei), PixelStorei)              \
	X(decltype(&glScissor), Scissor)                      \
	X(decltype(&glTexImage2D), TexImage2D)                \
	X(decltype(&glTexParameteri), TexParameteri)          \
	X(decltype(&glViewport), Viewport)
// clang-format on

namespace gl {

#define GL_DECLARE(m_type, m_name) extern m_type m_name;
GL_FUNCTIONS(GL_DECLARE)
#undef GL_DECLARE

// With the context current that the functions are for. False when one is missing.
bool load(void *(*p_get_address)(const char *p_name));

} // namespace gl
