/*
 * Gives windows an OpenGL context through WGL and shows what was drawn, in step with the display
 * if wanted. The first window creates the context and owns it; the others are initialized with
 * that window, borrow its context and bring only a device context of their own, so the owner has
 * to outlive them. The wait for the display is done either by the driver's swap interval or by the
 * desktop's compositor, and swap_buffers checks after each frame which of them applies.
 */
#include "platform/windows/context_gl_windows.h"

#include "core/engine/os.h"

static PIXELFORMATDESCRIPTOR make_pixel_format() {
	const OS *os = OS::get_singleton();
	PIXELFORMATDESCRIPTOR descriptor = {};
	descriptor.nSize = sizeof(PIXELFORMATDESCRIPTOR);
	descriptor.nVersion = 1;
	descriptor.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
	if (os->get_video_mode().quad_buffered_stereo) {
		descriptor.dwFlags |= PFD_STEREO;
	}
	descriptor.iPixelType = PFD_TYPE_RGBA;
	descriptor.cColorBits = os->is_layered_allowed() ? 32 : 24;
	descriptor.cAlphaBits = os->is_layered_allowed() ? 8 : 0;
	descriptor.cDepthBits = 24;
	descriptor.iLayerType = PFD_MAIN_PLANE;
	return descriptor;
}

WglContext::~WglContext() {
	if (owns_context) {
		// The context is let go before it is deleted, and the device context is given back last.
		if (wglGetCurrentContext() == hglrc) {
			release_current();
		}
		wglDeleteContext(hglrc);
	}
	if (hdc) {
		ReleaseDC(hwnd, hdc);
	}
}

Error WglContext::initialize(const WglContext *p_main_context) {
	// One format for all windows, or they couldn't share the context.
	static const PIXELFORMATDESCRIPTOR descriptor = make_pixel_format();
	hdc = GetDC(hwnd);
	if (!hdc) {
		return ERR_CANT_CREATE;
	}
	pixel_format = ChoosePixelFormat(hdc, &descriptor);
	// Windows lets the pixel format of a window be set only once.
	if (!pixel_format || !SetPixelFormat(hdc, pixel_format, &descriptor)) {
		return ERR_CANT_CREATE;
	}
	if (p_main_context) {
		hglrc = p_main_context->hglrc;
		return OK;
	}

	hglrc = wglCreateContext(hdc);
	if (!hglrc) {
		return ERR_CANT_CREATE;
	}
	owns_context = true;
	wglMakeCurrent(hdc, hglrc);
	if (opengl_3_context) {
		// Only found while a context is current, which is why there is an old one first.
		using CreateContext = HGLRC (*)(HDC, HGLRC, const int *);
		const CreateContext create_context = CreateContext(wglGetProcAddress("wglCreateContextAttribsARB"));
		static constexpr int MAJOR_VERSION = 0x2091;
		static constexpr int MINOR_VERSION = 0x2092;
		static constexpr int PROFILE_MASK = 0x9126;
		static constexpr int CORE_PROFILE = 1;
		static constexpr int ATTRIBUTES[] = { MAJOR_VERSION, 3, MINOR_VERSION, 3, PROFILE_MASK, CORE_PROFILE, 0 };
		const HGLRC new_context = create_context ? create_context(hdc, nullptr, ATTRIBUTES) : nullptr;
		wglMakeCurrent(hdc, nullptr);
		wglDeleteContext(hglrc);
		hglrc = new_context;
		// After a failure both members are reset, so the destructor doesn't delete the old context
		// again.
		owns_context = new_context != nullptr;
		if (!new_context || !wglMakeCurrent(hdc, hglrc)) {
			return ERR_CANT_CREATE;
		}
	}
	swap_interval_fn = reinterpret_cast<BOOL (*)(int)>(wglGetProcAddress("wglSwapIntervalEXT"));
	get_swap_interval_fn = reinterpret_cast<int (*)()>(wglGetProcAddress("wglGetSwapIntervalEXT"));
	return OK;
}

// Pairs with restore_previous_dc, which goes back to the earlier window with this same context. A
// second call in between overwrites what was remembered.
void WglContext::make_current() {
	previous_hdc = wglGetCurrentDC();
	wglMakeCurrent(hdc, hglrc);
}

void WglContext::restore_previous_dc() { wglMakeCurrent(previous_hdc, hglrc); }

void WglContext::release_current() { wglMakeCurrent(hdc, nullptr); }

bool WglContext::_should_vsync_via_compositor() const {
	const OS *os = OS::get_singleton();
	BOOL is_composited = FALSE;
	return !os->is_window_fullscreen() && os->is_vsync_via_compositor_enabled() && DwmIsCompositionEnabled(&is_composited) == 0 &&
			is_composited;
}

void WglContext::set_use_vsync(bool p_use) {
	vsync_via_compositor = p_use && _should_vsync_via_compositor();
	if (swap_interval_fn) {
		// The interval is 0 while the compositor does the waiting, or a frame could wait twice.
		swap_interval_fn(p_use && !vsync_via_compositor);
	}
	use_vsync = p_use;
}

void WglContext::swap_buffers() {
	SwapBuffers(hdc);
	if (!use_vsync) {
		return;
	}
	const bool via_compositor = _should_vsync_via_compositor();
	// Waits for the compositor only if the driver didn't already wait in SwapBuffers.
	if (via_compositor && get_swap_interval_fn && get_swap_interval_fn() == 0) {
		DwmFlush();
	}
	if (via_compositor != vsync_via_compositor) {
		// The window went full screen or back, or the compositor was switched.
		set_use_vsync(true);
	}
}
