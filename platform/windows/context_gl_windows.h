// The OpenGL context of one window. All windows draw with the main one's rendering context, each on its own surface.
//
// Contexts belong to the thread that made them current; callers see to it that only one at a time uses this object.
#pragma once

#include "core/base/error_list.h"
#include "platform/winapi/winapi.h"

class WglContext {
	HDC hdc = nullptr;
	HGLRC hglrc = nullptr;
	int32_t pixel_format = 0;
	HWND hwnd;
	bool opengl_3_context;
	bool use_vsync = false;
	// The desktop's compositor paces the frames at the moment, not the driver.
	bool vsync_via_compositor = false;
	bool owns_context = false;
	HDC previous_hdc = nullptr;
	BOOL (*swap_interval_fn)(int p_interval) = nullptr;
	int (*get_swap_interval_fn)() = nullptr;

	bool _should_vsync_via_compositor() const;

public:
	// With `p_opengl_3_context` a core context of version 3.3, else whatever the driver has for old programs.
	WglContext(HWND p_hwnd, bool p_opengl_3_context) : hwnd(p_hwnd), opengl_3_context(p_opengl_3_context) {}
	~WglContext();
	WglContext(const WglContext &) = delete;
	WglContext &operator=(const WglContext &) = delete;

	// Makes a rendering context and leaves it current, or shares that of the main window, which another thread may be drawing with. When it
	// fails, nothing but the destructor may follow.
	Error initialize(const WglContext *p_main_context = nullptr);
	void make_current();
	// Back to the surface that was drawn on before `make_current`.
	void restore_previous_dc();
	void release_current();
	void swap_buffers();
	void set_use_vsync(bool p_use);

	HDC get_hdc() const { return hdc; }
	HGLRC get_hglrc() const { return hglrc; }
};
