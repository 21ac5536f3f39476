// Screens, the main window and the extra ones.
#include "core/containers/pool_vector.h"
#include "core/engine/main_loop.h"
#include "core/input/input_default.h"
#include "platform/windows/context_gl_windows.h"
#include "platform/windows/os_windows.h"
#include "scene/viewport/window_interface.h"
#include "servers/visual/visual_server.h"

#include <algorithm>
#include <utility>

static Vector2 get_size(const RECT &p_rect) { return Vector2(p_rect.right - p_rect.left, p_rect.bottom - p_rect.top); }

// Whole pixels that a window system can count. Scripts may give anything, even no number.
static Vector2 to_pixels(const Vector2 &p_vector) {
	const auto convert = [](real_t p_length) {
		return std::isnan(p_length) ? 0 : std::trunc(CLAMP(p_length, real_t(INT16_MIN), real_t(INT16_MAX)));
	};
	return Vector2(convert(p_vector.x), convert(p_vector.y));
}

// Screens, by their place in the system's list.

namespace {

struct Monitor {
	HMONITOR handle;
	Rect2 rect;
};

Vector<Monitor> get_monitors() {
	Vector<Monitor> monitors;
	const MONITORENUMPROC add = [](HMONITOR p_monitor, HDC p_dc, RECT *p_rect, LPARAM p_monitors) -> BOOL {
		reinterpret_cast<Vector<Monitor> *>(p_monitors)
				->push_back({ p_monitor, Rect2(Vector2(p_rect->left, p_rect->top), get_size(*p_rect)) });
		return TRUE;
	};
	EnumDisplayMonitors(nullptr, nullptr, add, LPARAM(&monitors));
	return monitors;
}

// Empty where there is no such screen.
Rect2 get_monitor_rect(int p_screen) {
	const Vector<Monitor> monitors = get_monitors();
	return p_screen >= 0 && p_screen < monitors.size() ? monitors[p_screen].rect : Rect2();
}

} // namespace

int OS_Windows::get_screen_count() const { return get_monitors().size(); }

int OS_Windows::get_screen_of_window(HWND p_hwnd) const {
	const HMONITOR monitor = MonitorFromWindow(p_hwnd, MONITOR_DEFAULTTONEAREST);
	const Vector<Monitor> monitors = get_monitors();
	for (int i = 0; i < monitors.size(); ++i) {
		if (monitors[i].handle == monitor) {
			return i;
		}
	}
	return 0;
}

int OS_Windows::get_current_screen() const { return get_screen_of_window(main_window.hwnd); }

void OS_Windows::set_current_screen(int p_screen) {
	set_window_position(get_window_position() - get_screen_position() + get_screen_position(p_screen));
}

Vector2 OS_Windows::get_screen_position(int p_screen) const {
	return get_monitor_rect(p_screen == -1 ? get_current_screen() : p_screen).position;
}

Vector2 OS_Windows::get_screen_size(int p_screen) const { return get_monitor_rect(p_screen == -1 ? get_current_screen() : p_screen).size; }

int OS_Windows::get_screen_dpi(int p_screen) const {
	static constexpr int UNKNOWN_SCREEN_DPI = 72;
	static constexpr int USUAL_DPI = 96;
	const int screen = p_screen == -1 ? get_current_screen() : p_screen;
	const Vector<Monitor> monitors = get_monitors();
	if (screen < 0 || screen >= monitors.size()) {
		return UNKNOWN_SCREEN_DPI;
	}
	UINT horizontal = 0;
	UINT vertical = 0;
	const bool is_known = GetDpiForMonitor(monitors[screen].handle, MDT_EFFECTIVE_DPI, &horizontal, &vertical) == 0;
	return is_known && horizontal > 0 && vertical > 0 ? int(horizontal + vertical) / 2 : USUAL_DPI;
}

// What main and extra windows have in common.

OS_Windows::HVKWindowInfo::~HVKWindowInfo() { memdelete(context); }

OS_Windows::HVKWindowInfo *OS_Windows::_find_window(HWND p_hwnd) const {
	const Map<HWND, RID>::Element *E = hwnd_to_window.find(p_hwnd);
	return E ? windows.getornull(E->get()) : nullptr;
}

const OS_Windows::HVKWindowInfo &OS_Windows::_get_active_window() const {
	return windows.owns(current_window) ? *windows.getornull(current_window) : main_window;
}

Vector2 OS_Windows::_get_window_client_size(const HVKWindowInfo &p_window) const {
	if (!p_window.hwnd) {
		return Vector2(p_window.mode.width, p_window.mode.height);
	}
	RECT rect;
	return !p_window.minimized && GetClientRect(p_window.hwnd, &rect) ? get_size(rect) : p_window.client_size;
}

static void change_style(HWND p_hwnd, DWORD p_flag, bool p_enabled) {
	const DWORD style = GetWindowLongA(p_hwnd, GWL_STYLE);
	SetWindowLongA(p_hwnd, GWL_STYLE, LONG(p_enabled ? style | p_flag : style & ~p_flag));
}

static void keep_on_top(HWND p_hwnd, bool p_enabled, UINT p_flags = 0) {
	SetWindowPos(p_hwnd, p_enabled ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | p_flags);
}

void OS_Windows::_update_window_style(const HVKWindowInfo &p_window, bool p_repaint, bool p_maximized) {
	static constexpr DWORD FRAMELESS = WS_SYSMENU | WS_POPUP | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN;
	const VideoMode &mode = p_window.mode;
	DWORD style = WS_CAPTION | WS_POPUPWINDOW | WS_VISIBLE | (mode.minimize_box ? WS_MINIMIZEBOX : 0);
	if (mode.fullscreen || mode.borderless_window) {
		style = FRAMELESS;
	} else if (mode.resizable) {
		style = WS_OVERLAPPEDWINDOW | WS_VISIBLE | (p_maximized ? WS_MAXIMIZE : 0);
	}
	SetWindowLongPtrA(p_window.hwnd, GWL_STYLE, style);
	keep_on_top(p_window.hwnd, mode.always_on_top, SWP_FRAMECHANGED);
	RECT rect;
	if (p_repaint && GetWindowRect(p_window.hwnd, &rect)) {
		MoveWindow(p_window.hwnd, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, TRUE);
	}
}

void OS_Windows::_set_window_fullscreen(HVKWindowInfo &r_window, bool p_enabled) {
	if (r_window.mode.fullscreen == p_enabled) {
		return;
	}
	r_window.mode.fullscreen = p_enabled;
	if (p_enabled) {
		r_window.was_maximized = r_window.maximized;
		r_window.pre_fs_valid = GetWindowRect(r_window.hwnd, &r_window.pre_fs_rect);
		const Rect2 screen = get_monitor_rect(get_screen_of_window(r_window.hwnd));
		_update_window_style(r_window, false, false);
		MoveWindow(r_window.hwnd, screen.position.x, screen.position.y, screen.size.x, screen.size.y, TRUE);
		return;
	}
	const RECT rect = r_window.pre_fs_valid ? r_window.pre_fs_rect : RECT{ 0, 0, r_window.mode.width, r_window.mode.height };
	_update_window_style(r_window, false, r_window.was_maximized);
	MoveWindow(r_window.hwnd, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, TRUE);
	if (r_window.was_maximized) {
		ShowWindow(r_window.hwnd, SW_MAXIMIZE);
	}
}

void OS_Windows::_move_window(const HVKWindowInfo &p_window, const Vector2 &p_position) {
	RECT rect = {};
	GetWindowRect(p_window.hwnd, &rect);
	const Vector2 position = to_pixels(p_position);
	MoveWindow(p_window.hwnd, position.x, position.y, rect.right - rect.left, rect.bottom - rect.top, TRUE);
	keep_on_top(p_window.hwnd, p_window.mode.always_on_top);
	if (mouse_mode == MOUSE_MODE_CONFINED) {
		_clip_cursor();
	}
}

void OS_Windows::_resize_window(const HVKWindowInfo &p_window, const Vector2 &p_size) {
	RECT outer = {};
	RECT client = {};
	GetWindowRect(p_window.hwnd, &outer);
	GetClientRect(p_window.hwnd, &client);
	const Vector2 decoration = p_window.mode.borderless_window ? Vector2() : get_size(outer) - get_size(client);
	const Vector2 size = to_pixels(p_size) + decoration;
	MoveWindow(p_window.hwnd, outer.left, outer.top, size.x, size.y, TRUE);
	if (mouse_mode == MOUSE_MODE_CONFINED) {
		_clip_cursor();
	}
}

// The main window.

Vector2 OS_Windows::get_window_position() const {
	RECT rect;
	return main_window.minimized || !GetWindowRect(main_window.hwnd, &rect) ? main_window.last_pos : Vector2(rect.left, rect.top);
}

void OS_Windows::set_window_position(const Vector2 &p_position) {
	if (!main_window.mode.fullscreen) {
		_move_window(main_window, p_position);
		main_window.last_pos = to_pixels(p_position);
		update_real_mouse_position();
	}
}

Vector2 OS_Windows::get_window_size() const { return _get_window_client_size(main_window); }

Vector2 OS_Windows::get_real_window_size() const {
	RECT rect;
	return GetWindowRect(main_window.hwnd, &rect) ? get_size(rect) : Vector2();
}

// Has the window system ask for the limits again.
static void refresh_size_limits(HWND p_hwnd) {
	SetWindowPos(p_hwnd, nullptr, 0, 0, 0, 0, SWP_FRAMECHANGED | SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER);
}

void OS_Windows::set_min_window_size(const Vector2 &p_size) {
	const Vector2 size = to_pixels(p_size);
	if (size != Vector2() && max_size != Vector2() && (size.x > max_size.x || size.y > max_size.y)) {
		PRINT_ERROR("Minimum window size can't be larger than maximum window size!");
		return;
	}
	main_window.window_min_size = size;
	refresh_size_limits(main_window.hwnd);
}

void OS_Windows::set_max_window_size(const Vector2 &p_size) {
	const Vector2 size = to_pixels(p_size);
	const Vector2 &min_size = main_window.window_min_size;
	if (size != Vector2() && (size.x < min_size.x || size.y < min_size.y)) {
		PRINT_ERROR("Maximum window size can't be smaller than minimum window size!");
		return;
	}
	max_size = size;
	for (const Map<HWND, RID>::Element *E = hwnd_to_window.front(); E; E = E->next()) {
		refresh_size_limits(E->key());
	}
}

void OS_Windows::set_window_size(const Vector2 &p_size) {
	const Vector2 size = to_pixels(p_size);
	main_window.mode.width = size.x;
	main_window.mode.height = size.y;
	if (!main_window.mode.fullscreen) {
		_resize_window(main_window, size);
	}
}

void OS_Windows::set_window_fullscreen(bool p_enabled) {
	if (main_window.mode.fullscreen != p_enabled) {
		set_window_per_pixel_transparency_enabled(false);
		_set_window_fullscreen(main_window, p_enabled);
	}
}

void OS_Windows::set_window_resizable(bool p_enabled) {
	if (std::exchange(main_window.mode.resizable, p_enabled) != p_enabled) {
		_update_window_style(main_window, true, false);
	}
}

void OS_Windows::set_window_always_on_top(bool p_enabled) {
	if (std::exchange(main_window.mode.always_on_top, p_enabled) != p_enabled) {
		_update_window_style(main_window, true, false);
	}
}

void OS_Windows::set_borderless_window(bool p_borderless) {
	if (std::exchange(main_window.mode.borderless_window, p_borderless) != p_borderless) {
		_update_window_style(main_window, true, false);
		_update_window_mouse_passthrough();
	}
}

void OS_Windows::set_window_minimized(bool p_enabled) {
	if (!is_no_window()) {
		ShowWindow(main_window.hwnd, p_enabled ? SW_MINIMIZE : SW_RESTORE);
		main_window.minimized = p_enabled;
		main_window.maximized = false;
	}
}

void OS_Windows::set_window_maximized(bool p_enabled) {
	if (!is_no_window()) {
		ShowWindow(main_window.hwnd, p_enabled ? SW_MAXIMIZE : SW_RESTORE);
		main_window.maximized = p_enabled;
		main_window.minimized = false;
	}
}

void OS_Windows::set_window_title(const String &p_title) { SetWindowTextW(main_window.hwnd, p_title.c_str()); }

void OS_Windows::set_window_mouse_passthrough(const PoolVector<Vector2> &p_region) {
	mouse_passthrough_polygon.resize(p_region.size());
	for (int i = 0; i < p_region.size(); ++i) {
		mouse_passthrough_polygon.write[i] = p_region[i];
	}
	_update_window_mouse_passthrough();
}

void OS_Windows::_update_window_mouse_passthrough() {
	if (mouse_passthrough_polygon.empty()) {
		SetWindowRgn(main_window.hwnd, nullptr, TRUE);
		return;
	}
	const LONG frame_width = main_window.mode.borderless_window ? 0 : GetSystemMetrics(SM_CXFRAME);
	const LONG frame_height = main_window.mode.borderless_window ? 0 : GetSystemMetrics(SM_CYFRAME) + GetSystemMetrics(SM_CYCAPTION);
	Vector<POINT> points;
	for (const Vector2 &point : mouse_passthrough_polygon) {
		const Vector2 pixel = to_pixels(point);
		points.push_back({ LONG(pixel.x) + frame_width, LONG(pixel.y) + frame_height });
	}
	SetWindowRgn(main_window.hwnd, CreatePolygonRgn(points.ptr(), points.size(), ALTERNATE), TRUE);
}

void OS_Windows::set_window_per_pixel_transparency_enabled(bool p_enabled) {
	if (!is_layered_allowed() || layered_window == p_enabled) {
		return;
	}
	static constexpr DWORD ENABLE_AND_REGION = 3;
	const DWM_BLURBEHIND blur = { ENABLE_AND_REGION, p_enabled, CreateRectRgn(0, 0, -1, -1), FALSE };
	DwmEnableBlurBehindWindow(main_window.hwnd, &blur);
	layered_window = p_enabled;
}

void OS_Windows::request_attention() {
	const FLASHWINFO info = { sizeof(FLASHWINFO), main_window.hwnd, FLASHW_TRAY, 2, 0 };
	FlashWindowEx(&info);
}

void *OS_Windows::get_native_handle(int p_handle_type) {
	const WglContext *context = main_window.context;
	switch (p_handle_type) {
		case WINDOW_HANDLE: return main_window.hwnd;
		case WINDOW_VIEW: return context ? context->get_hdc() : nullptr;
		case OPENGL_CONTEXT: return context ? context->get_hglrc() : nullptr;
		default: return nullptr;
	}
}

void OS_Windows::move_window_to_foreground() { SetForegroundWindow(main_window.hwnd); }

void OS_Windows::show_main_window() {
	SetForegroundWindow(main_window.hwnd);
	ShowWindow(main_window.hwnd, SW_SHOWNORMAL);
}

void OS_Windows::hide_main_window() { ShowWindow(main_window.hwnd, SW_HIDE); }

void OS_Windows::_set_use_vsync(bool p_enable) {
	if (main_window.context) {
		main_window.context->set_use_vsync(p_enable);
	}
}

void OS_Windows::release_gl_context() {
	if (main_window.context) {
		main_window.context->release_current();
	}
}

void OS_Windows::make_gl_context_current() {
	if (main_window.context) {
		main_window.context->make_current();
	}
}

void OS_Windows::swap_buffers() {
	if (main_window.context) {
		main_window.context->swap_buffers();
	}
}

// The pointer.

void OS_Windows::set_mouse_mode(MouseMode p_mode) {
	if (std::exchange(mouse_mode, p_mode) != p_mode) {
		_set_mouse_mode_impl(p_mode);
	}
}

// Keeps the pointer in the window that is in use.
void OS_Windows::_clip_cursor() {
	const HWND hwnd = get_active_hwnd();
	RECT client;
	if (!GetClientRect(hwnd, &client)) {
		return;
	}
	POINT corner = {};
	ClientToScreen(hwnd, &corner);
	const RECT rect = { corner.x, corner.y, corner.x + client.right, corner.y + client.bottom };
	ClipCursor(&rect);
}

void OS_Windows::_move_cursor(const HVKWindowInfo &p_window, const Vector2 &p_position) {
	POINT point = { LONG(p_position.x), LONG(p_position.y) };
	ClientToScreen(p_window.hwnd, &point);
	SetCursorPos(point.x, point.y);
}

void OS_Windows::_set_mouse_mode_impl(MouseMode p_mode) {
	if (p_mode == MOUSE_MODE_CAPTURED || p_mode == MOUSE_MODE_CONFINED) {
		_clip_cursor();
	} else {
		ReleaseCapture();
		ClipCursor(nullptr);
	}
	if (p_mode == MOUSE_MODE_CAPTURED) {
		const HVKWindowInfo &window = _get_active_window();
		GetCursorPos(&captured_cursor_pos);
		_move_cursor(window, window.get_middle());
		SetCapture(window.hwnd);
	}
	if (p_mode == MOUSE_MODE_CAPTURED || p_mode == MOUSE_MODE_HIDDEN) {
		_hide_cursor();
	} else {
		_reapply_cursor_shape();
		hidden_cursor = nullptr;
	}
}

void OS_Windows::warp_mouse_position(const Vector2 &p_position) {
	const Vector2 position = to_pixels(p_position);
	if (mouse_mode == MOUSE_MODE_CAPTURED) {
		old_x = position.x;
		old_y = position.y;
		return;
	}
	_move_cursor(_get_active_window(), position);
}

Vector2 OS_Windows::get_mouse_position() const { return Vector2(old_x, old_y); }

void OS_Windows::update_real_mouse_position() {
	const Vector2 &size = main_window.client_size;
	POINT point;
	if (GetCursorPos(&point) && ScreenToClient(main_window.hwnd, &point) && point.x > 0 && point.y > 0 && point.x <= size.x &&
			point.y <= size.y) {
		old_x = point.x;
		old_y = point.y;
		old_invalid = false;
		input->update_mouse_position(Vector2(point.x, point.y));
	}
}

void OS_Windows::set_ime_active(bool p_active) {
	ImmAssociateContext(main_window.hwnd, p_active ? im_himc : nullptr);
	if (p_active) {
		set_ime_position(ime_position);
	}
}

void OS_Windows::set_ime_position(const Vector2 &p_position) {
	ime_position = to_pixels(p_position);
	if (const HIMC context = ImmGetContext(main_window.hwnd)) {
		COMPOSITIONFORM form = { CFS_FORCE_POSITION, { LONG(ime_position.x), LONG(ime_position.y) }, {} };
		ImmSetCompositionWindow(context, &form);
		ImmReleaseContext(main_window.hwnd, context);
	}
}

// How windows come and go.

// Takes the place that another program has for us in its window. Null when that window is no more.
HWND OS_Windows::_enter_host_window(HWND p_host) {
	SetLastError(ERROR_SUCCESS);
	host_window_proc = WNDPROC(GetWindowLongPtrA(p_host, GWLP_WNDPROC));
	SetWindowLongPtrA(p_host, GWLP_WNDPROC, LONG_PTR(window_procedure));
	if (!host_window_proc && GetLastError() != ERROR_SUCCESS) {
		print("Error setting WNDPROC: %li\n", long(GetLastError()));
	}
	RECT rect;
	return GetClientRect(p_host, &rect) ? p_host : nullptr;
}

HWND OS_Windows::_open_native_window(const VideoMode &p_mode) {
	Vector2 size(p_mode.width, p_mode.height);
	DWORD style = p_mode.resizable ? WS_OVERLAPPEDWINDOW : WS_OVERLAPPED | WS_CAPTION | WS_SYSMENU | WS_MINIMIZEBOX;
	DWORD ex_style = WS_EX_APPWINDOW | WS_EX_WINDOWEDGE;
	if (p_mode.fullscreen || p_mode.borderless_window) {
		style = WS_POPUP;
		ex_style = WS_EX_APPWINDOW;
	}
	if (p_mode.fullscreen) {
		size = get_screen_size(0);
	}
	size = to_pixels(size);
	RECT rect = { 0, 0, LONG(size.x), LONG(size.y) };
	AdjustWindowRectEx(&rect, style, FALSE, ex_style);
	const bool is_popup = !p_mode.framed_popup && main_window.hwnd;
	const HWND hwnd = CreateWindowExW(is_popup ? WS_EX_APPWINDOW : 0, u"Engine", u"",
			style | (is_popup ? WS_POPUP : 0) | WS_CLIPSIBLINGS | WS_CLIPCHILDREN, (GetSystemMetrics(SM_CXSCREEN) - rect.right) / 2,
			(GetSystemMetrics(SM_CYSCREEN) - rect.bottom) / 2, rect.right - rect.left, rect.bottom - rect.top,
			IsWindow(last_input_hwnd) ? last_input_hwnd : main_window.hwnd, nullptr, nullptr, nullptr);
	if (hwnd) {
		change_style(hwnd, WS_MAXIMIZEBOX, p_mode.maximize_box);
		change_style(hwnd, WS_MINIMIZEBOX, p_mode.minimize_box);
		if (!p_mode.resizable) {
			change_style(hwnd, WS_THICKFRAME, false);
		}
	}
	return hwnd;
}

// Fills the record and registers it. False after a message.
bool OS_Windows::_hvk_create_window(HVKWindowInfo &r_window, const VideoMode &p_mode) {
	const int64_t host_handle = &r_window == &main_window ? get_environment("TARVO_WINDOWID").to_int64() : 0;
	const HWND hwnd = host_handle ? _enter_host_window(HWND(intptr_t(host_handle))) : _open_native_window(p_mode);
	if (!hwnd) {
		alert("Window Creation Error.", "ERROR");
		FAIL_NOW_V(false);
	}
	r_window.hwnd = hwnd;
	r_window.parent_hwnd = last_input_hwnd;
	r_window.mode = p_mode;
	RECT rect = {};
	GetClientRect(hwnd, &rect);
	r_window.client_size = get_size(rect);
	if (host_handle) {
		// The other program decides on its size.
		r_window.mode.width = rect.right;
		r_window.mode.height = rect.bottom;
		r_window.mode.fullscreen = false;
	}
	r_window.rid = windows.make_rid(&r_window);
	hwnd_to_window[hwnd] = r_window.rid;
	return true;
}

RID OS_Windows::create_window(const VideoMode &p_mode) {
	if (!main_window.hwnd) {
		return RID();
	}
	HVKWindowInfo *window = memnew(HVKWindowInfo);
	if (!_hvk_create_window(*window, p_mode)) {
		memdelete(window);
		return RID();
	}
	window->window_min_size = Vector2(p_mode.min_width, p_mode.min_height);
	window->context = memnew(WglContext(window->hwnd, video_driver_index == VIDEO_DRIVER_GLES3));
	if (window->context->initialize(main_window.context) != OK) {
		const HWND hwnd = window->hwnd;
		_forget_window(window);
		DestroyWindow(hwnd);
		FAIL_NOW_V(RID(), "Can't draw into the new window.");
	}
	if (icon.is_valid()) {
		set_icon(icon, window->rid);
	}
	return window->rid;
}

// The native window stays.
void OS_Windows::_forget_window(HVKWindowInfo *p_window) {
	hwnd_to_window.erase(p_window->hwnd);
	windows.free(p_window->rid);
	if (p_window == &main_window) {
		main_window.hwnd = nullptr;
		memdelete(std::exchange(main_window.context, nullptr));
	} else {
		memdelete(p_window);
	}
}

static WindowInterface *get_node(const OS_Windows::HVKWindowInfo *p_window) {
	return p_window ? Object::cast_to<WindowInterface>(ObjectDB::get_instance(p_window->node)) : nullptr;
}

void OS_Windows::_close_extra_window(HVKWindowInfo *p_window) {
	const RID window = p_window->rid;
	if (p_window->hwnd == last_input_hwnd) {
		// Nothing would tell when the buttons and keys are let go that are held in it.
		_release_mouse_buttons(*p_window);
		input->release_held_inputs();
	}
	if (window == current_window) {
		const HVKWindowInfo *parent = _find_window(p_window->parent_hwnd);
		const WindowInterface *parent_node = get_node(parent);
		current_window = parent ? parent->rid : RID();
		input_window = parent_node && parent_node->is_input_exclusive() ? current_window : RID();
	}
	if (WindowInterface *node = get_node(p_window)) {
		// It asks for the window to be closed once more, but by then there is none.
		node->close(false);
	}
	if (!p_window->outside) {
		_on_mouse_leave(*p_window);
	}
	// A thread that draws may be at it.
	VisualServer::get_singleton()->sync();
	_forget_window(p_window);
	if (input_window == window) {
		input_window = RID();
	}
	PostQuitMessage(0);
}

// After a click. While an exclusive window is in use, the events of the others name no window.
void OS_Windows::_choose_input_window(const HVKWindowInfo &p_window) {
	last_input_hwnd = p_window.hwnd;
	if (_get_event_window(p_window).is_null()) {
		return;
	}
	current_window = p_window.rid;
	const WindowInterface *node = get_node(&p_window);
	if (!node) {
		input_window = RID();
	} else if (node->is_input_exclusive()) {
		input_window = p_window.rid;
	}
}

// Extra windows, by their names.

void OS_Windows::window_make_current(const RID &p_window) {
	if (const HVKWindowInfo *window = windows.getornull(p_window); window && window != &main_window) {
		window->context->make_current();
	}
}

void OS_Windows::window_swap_buffers(const RID &p_window) {
	if (const HVKWindowInfo *window = windows.getornull(p_window); window && window != &main_window) {
		// In this order: some drivers keep a picture only while its window is current.
		window->context->swap_buffers();
		window->context->restore_previous_dc();
	}
}

Vector<RID> OS_Windows::get_resized_windows() {
	Vector<RID> resized;
	List<RID> window_list;
	windows.get_owned_list(&window_list);
	for (const RID &rid : window_list) {
		HVKWindowInfo *window = windows.getornull(rid);
		if (std::exchange(window->reported_size, window->client_size) != window->client_size) {
			resized.push_back(rid);
		}
	}
	return resized;
}

// Of the main window for an empty or unknown RID.
Vector2 OS_Windows::window_get_size(const RID &p_window) const {
	const HVKWindowInfo *window = windows.getornull(p_window);
	return _get_window_client_size(window ? *window : main_window).floor();
}

void OS_Windows::window_attach_node(const RID &p_window, Object *p_node) {
	if (HVKWindowInfo *window = windows.getornull(p_window)) {
		window->node = p_node ? p_node->get_instance_id() : 0;
	}
}

void OS_Windows::window_close(const RID &p_window) {
	if (const HVKWindowInfo *window = windows.getornull(p_window)) {
		PostMessageA(window->hwnd, WM_CLOSE, 0, 0);
	}
}

void OS_Windows::window_set_title(const RID &p_window, const String &p_title) {
	if (const HVKWindowInfo *window = windows.getornull(p_window)) {
		SetWindowTextW(window->hwnd, p_title.c_str());
	}
}

void OS_Windows::window_set_resizable(const RID &p_window, bool p_resizable) {
	if (HVKWindowInfo *window = windows.getornull(p_window)) {
		window->mode.resizable = p_resizable;
		_update_window_style(*window, true, window->maximized);
	}
}

bool OS_Windows::has_open_exclusive_window() const {
	List<RID> window_list;
	windows.get_owned_list(&window_list);
	return std::any_of(window_list.begin(), window_list.end(), [this](const RID &p_window) {
		const WindowInterface *node = get_node(windows.getornull(p_window));
		return node && node->is_open() && node->is_input_exclusive();
	});
}

void OS_Windows::window_set_size(const RID &p_window, const Vector2 &p_size) {
	if (const HVKWindowInfo *window = windows.getornull(p_window); window && !window->mode.fullscreen) {
		_resize_window(*window, p_size);
	}
}

void OS_Windows::window_set_position(const RID &p_window, const Vector2 &p_position) {
	if (const HVKWindowInfo *window = windows.getornull(p_window); window && !window->mode.fullscreen) {
		_move_window(*window, p_position);
	}
}

void OS_Windows::window_show_and_focus(const RID &p_window) {
	if (const HVKWindowInfo *window = windows.getornull(p_window)) {
		ShowWindow(window->hwnd, SW_SHOW);
		SetForegroundWindow(window->hwnd);
		SetFocus(window->hwnd);
	}
}

void OS_Windows::window_set_fullscreen(const RID &p_window, bool p_enabled) {
	if (HVKWindowInfo *window = windows.getornull(p_window)) {
		_set_window_fullscreen(*window, p_enabled);
	}
}

void OS_Windows::window_set_minimize_button(const RID &p_window, bool p_enabled) {
	if (HVKWindowInfo *window = windows.getornull(p_window)) {
		window->mode.minimize_box = p_enabled;
		change_style(window->hwnd, WS_MINIMIZEBOX, p_enabled);
	}
}

bool OS_Windows::window_is_foreground(const RID &p_window) const {
	const HVKWindowInfo *window = windows.getornull(p_window);
	return window && GetForegroundWindow() == window->hwnd;
}

void OS_Windows::window_move_to_foreground(const RID &p_window) {
	if (const HVKWindowInfo *window = windows.getornull(p_window)) {
		SetForegroundWindow(window->hwnd);
	}
}

bool OS_Windows::window_is_minimized(const RID &p_window) const {
	const HVKWindowInfo *window = windows.getornull(p_window);
	return window && IsIconic(window->hwnd);
}

void OS_Windows::window_restore(const RID &p_window) {
	if (const HVKWindowInfo *window = windows.getornull(p_window)) {
		ShowWindow(window->hwnd, SW_SHOWNORMAL);
	}
}

void OS_Windows::window_set_always_on_top(const RID &p_window, bool p_enabled) {
	if (HVKWindowInfo *window = windows.getornull(p_window)) {
		window->mode.always_on_top = p_enabled;
		keep_on_top(window->hwnd, p_enabled);
	}
}
