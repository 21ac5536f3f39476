// OpenGL contexts.
#include "platform/winapi/winapi_sdl.h"

#include <cstring>

namespace {

constexpr int CONTEXT_MAJOR_VERSION = 0x2091;
constexpr int CONTEXT_MINOR_VERSION = 0x2092;
constexpr int CONTEXT_PROFILE_MASK = 0x9126;
constexpr int CONTEXT_CORE_PROFILE = 1;

HGLRC create_context(HDC p_hdc, int p_major, int p_minor, SDL_GLprofile p_profile) {
	const NativeWindow *window = find_window(p_hdc);
	if (!window) {
		return nullptr;
	}
	// SDL keeps these attributes for whatever context is created next, so all three are set each
	// time and none is left over from the call before.
	SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, p_major);
	SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, p_minor);
	SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, p_profile);
	// SDL makes a new context current, Windows doesn't.
	SDL_Window *current_window = SDL_GL_GetCurrentWindow();
	const SDL_GLContext current_context = SDL_GL_GetCurrentContext();
	const SDL_GLContext context = SDL_GL_CreateContext(window->sdl);
	// If nothing was current before, both are null and the new context is merely let go. This also
	// runs after a failed creation, whose null is then returned.
	SDL_GL_MakeCurrent(current_window, current_context);
	return HGLRC(context);
}

HGLRC create_context_with_attributes(HDC p_hdc, HGLRC p_shared, const int *p_attributes) {
	int major = 1;
	int minor = 0;
	int profile = 0;
	// The list is made of pairs of name and value and ends with a zero in place of a name. 0x2091,
	// 3, 0x2092, 3, 0x9126, 1, 0 gives a core context of version 3.3; without a version it is 1.0.
	for (; *p_attributes; p_attributes += 2) {
		switch (p_attributes[0]) {
			case CONTEXT_MAJOR_VERSION: major = p_attributes[1]; break;
			case CONTEXT_MINOR_VERSION: minor = p_attributes[1]; break;
			case CONTEXT_PROFILE_MASK: profile = p_attributes[1]; break;
			default: break;
		}
	}
	return create_context(p_hdc, major, minor, profile == CONTEXT_CORE_PROFILE ? SDL_GL_CONTEXT_PROFILE_CORE : SDL_GLprofile(0));
}

BOOL set_swap_interval(int p_interval) { return SDL_GL_SetSwapInterval(p_interval) == 0; }

const char *get_extensions(HDC p_hdc) {
	return find_window(p_hdc) ? "WGL_ARB_create_context WGL_ARB_create_context_profile WGL_EXT_swap_control" : nullptr;
}

int get_swap_interval() { return SDL_GL_GetSwapInterval(); }

} // namespace

// The window's handle serves as its device context too, so there is nothing to create here or to
// release below.
HDC GetDC(HWND hWnd) { return HDC(hWnd); }

int ReleaseDC(HWND hWnd, HDC hDC) { return 1; }

// There is one format, number 1, and 0 means failure. The window must have been created for OpenGL
// already.
int ChoosePixelFormat(HDC hdc, const PIXELFORMATDESCRIPTOR *ppfd) {
	const NativeWindow *window = find_window(hdc);
	return window && SDL_GetWindowFlags(window->sdl) & SDL_WINDOW_OPENGL ? 1 : 0;
}

BOOL SetPixelFormat(HDC hdc, int format, const PIXELFORMATDESCRIPTOR *ppfd) { return find_window(hdc) != nullptr; }

BOOL SwapBuffers(HDC hdc) {
	const NativeWindow *window = find_window(hdc);
	if (window) {
		SDL_GL_SwapWindow(window->sdl);
	}
	return window != nullptr;
}

HGLRC wglCreateContext(HDC hdc) { return create_context(hdc, 2, 1, SDL_GLprofile(0)); }

BOOL wglDeleteContext(HGLRC hglrc) {
	SDL_GL_DeleteContext(hglrc);
	return TRUE;
}

BOOL wglMakeCurrent(HDC hdc, HGLRC hglrc) {
	const NativeWindow *window = find_window(hdc);
	// Without a known window both arguments are null, which lets go of the current context
	// whatever hglrc is.
	return SDL_GL_MakeCurrent(window ? window->sdl : nullptr, window ? hglrc : nullptr) == 0;
}

HGLRC wglGetCurrentContext() { return HGLRC(SDL_GL_GetCurrentContext()); }

HDC wglGetCurrentDC() {
	const NativeWindow *window = find_window(SDL_GL_GetCurrentWindow());
	return window ? HDC(window->handle) : nullptr;
}

// The wgl functions are answered from here, and other names go on to SDL. A function that
// get_extensions promises has to be found here.
PROC wglGetProcAddress(const char *lpszProc) {
	if (strcmp(lpszProc, "wglCreateContextAttribsARB") == 0) {
		return PROC(create_context_with_attributes);
	}
	if (strcmp(lpszProc, "wglSwapIntervalEXT") == 0) {
		return PROC(set_swap_interval);
	}
	if (strcmp(lpszProc, "wglGetSwapIntervalEXT") == 0) {
		return PROC(get_swap_interval);
	}
	if (strcmp(lpszProc, "wglGetExtensionsStringARB") == 0) {
		return PROC(get_extensions);
	}
	return PROC(SDL_GL_GetProcAddress(lpszProc));
}
