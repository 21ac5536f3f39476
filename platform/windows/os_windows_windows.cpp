// Screens, the main window and the extra ones.
#include "core/containers/pool_vector.h"
#include "core/engine/main_loop.h"
#include "main/input_default.h"
#include "platform/windows/context_gl_windows.h"
#include "platform/windows/os_windows.h"
#include "scene/tree/window_interface.h"

#include <utility>

static Vector2 get_size(const RECT &p_rect) { return Vector2(p_rect.right - p_rect.left, p_rect.bottom - p_rect.top); }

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

int OS_Windows::get_current_screen() const { return get_screen_of_window(main_hwnd); }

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
	if (screen < 0 || screen >= get_screen_count()) {
		return UNKNOWN_SCREEN_DPI;
	}
	const HDC screen_dc = GetDC(nullptr);
	const int horizontal = GetDeviceCaps(screen_dc, LOGPIXELSX);
	const int vertical = GetDeviceCaps(screen_dc, LOGPIXELSY);
	ReleaseDC(nullptr, screen_dc);
	return horizontal > 0 && vertical > 0 ? (horizontal + vertical) / 2 : USUAL_DPI;
}

// What main and extra windows have in common. The mode is that of the window addressed last.

void OS_Windows::_update_window_style(HWND p_hwnd, bool p_repaint, bool p_maximized) {
	static constexpr DWORD FRAMELESS = WS_SYSMENU | WS_POPUP | WS_VISIBLE | WS_CLIPSIBLINGS | WS_CLIPCHILDREN;
	if (current_mode->fullscreen || current_mode->borderless_window) {
		SetWindowLongPtrA(p_hwnd, GWL_STYLE, FRAMELESS);
	} else if (current_mode->resizable) {
		SetWindowLongPtrA(p_hwnd, GWL_STYLE, WS_OVERLAPPEDWINDOW | WS_VISIBLE | (p_maximized ? WS_MAXIMIZE : 0));
	} else if (std::exchange(style_minimize_only, false)) {
		_change_style(p_hwnd, WS_MINIMIZEBOX, current_mode->minimize_box);
	} else {
		SetWindowLongPtrA(p_hwnd, GWL_STYLE, WS_CAPTION | WS_MINIMIZEBOX | WS_POPUPWINDOW | WS_VISIBLE);
	}
	SetWindowPos(
			p_hwnd, current_mode->always_on_top ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0, SWP_FRAMECHANGED | SWP_NOMOVE | SWP_NOSIZE);
	RECT rect;
	if (p_repaint && GetWindowRect(p_hwnd, &rect)) {
		MoveWindow(p_hwnd, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, TRUE);
	}
}

void OS_Windows::_change_style(HWND p_hwnd, DWORD p_flag, bool p_enabled) {
	const DWORD style = GetWindowLongA(p_hwnd, GWL_STYLE);
	SetWindowLongA(p_hwnd, GWL_STYLE, LONG(p_enabled ? style | p_flag : style & ~p_flag));
}

void OS_Windows::_set_window_fullscreen(HWND p_hwnd, bool p_enabled) {
	if (current_mode->fullscreen == p_enabled) {
		return;
	}
	if (layered_window) {
		set_window_per_pixel_transparency_enabled(false);
	}
	current_mode->fullscreen = p_enabled;
	if (p_enabled) {
		was_maximized = maximized;
		if (pre_fs_valid) {
			GetWindowRect(p_hwnd, &pre_fs_rect);
		}
		const Rect2 screen = get_monitor_rect(get_screen_of_window(p_hwnd));
		_update_window_style(p_hwnd, false, false);
		MoveWindow(p_hwnd, screen.position.x, screen.position.y, screen.size.x, screen.size.y, TRUE);
		return;
	}
	const RECT rect = pre_fs_valid ? pre_fs_rect : RECT{ 0, 0, current_mode->width, current_mode->height };
	_update_window_style(p_hwnd, false, was_maximized);
	MoveWindow(p_hwnd, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top, TRUE);
	if (was_maximized) {
		ShowWindow(p_hwnd, SW_MAXIMIZE);
	}
	pre_fs_valid = true;
}

void OS_Windows::_move_window(HWND p_hwnd, const Vector2 &p_position) {
	RECT rect = {};
	GetWindowRect(p_hwnd, &rect);
	MoveWindow(p_hwnd, p_position.x, p_position.y, rect.right - rect.left, rect.bottom - rect.top, TRUE);
	SetWindowPos(p_hwnd, current_mode->always_on_top ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE);
}

void OS_Windows::_resize_window(HWND p_hwnd, const Vector2 &p_size) {
	RECT outer = {};
	RECT client = {};
	GetWindowRect(p_hwnd, &outer);
	GetClientRect(p_hwnd, &client);
	const Vector2 size = current_mode->borderless_window ? p_size : p_size + get_size(outer) - get_size(client);
	MoveWindow(p_hwnd, outer.left, outer.top, size.x, size.y, TRUE);
	if (mouse_mode == MOUSE_MODE_CONFINED) {
		_clip_cursor(p_hwnd);
	}
}

// The client size of the main window for an empty RID.
Vector2 OS_Windows::_get_window_client_size(const RID &p_window) const {
	const HVKWindowInfo *info = windows.getornull(p_window);
	if (!main_hwnd || minimized) {
		return info ? info->client_size : Vector2(video_mode.width, video_mode.height);
	}
	RECT rect;
	return GetClientRect(info ? info->hwnd : main_hwnd, &rect) ? get_size(rect) : Vector2();
}

HWND OS_Windows::get_active_hwnd() const {
	const HVKWindowInfo *info = windows.owns(current_window) ? windows.getornull(current_window) : nullptr;
	return info ? info->hwnd : main_hwnd;
}

// The main window.

void OS_Windows::_update_main_window_style() {
	current_mode = &video_mode;
	video_mode.maximize_box = false;
	_update_window_style(main_hwnd, true, false);
}

Vector2 OS_Windows::get_window_position() const {
	RECT rect;
	return minimized || !GetWindowRect(main_hwnd, &rect) ? last_pos : Vector2(rect.left, rect.top);
}

void OS_Windows::set_window_position(const Vector2 &p_position) {
	if (video_mode.fullscreen) {
		return;
	}
	current_mode = &video_mode;
	_move_window(main_hwnd, p_position);
	if (mouse_mode == MOUSE_MODE_CONFINED) {
		_clip_cursor(main_hwnd);
	}
	last_pos = p_position;
	update_real_mouse_position();
}

Vector2 OS_Windows::get_window_size() const { return _get_window_client_size(RID()); }

Vector2 OS_Windows::get_real_window_size() const {
	RECT rect;
	return GetWindowRect(main_hwnd, &rect) ? get_size(rect) : Vector2();
}

void OS_Windows::set_min_window_size(const Vector2 &p_size) {
	if (p_size != Vector2() && max_size != Vector2() && (p_size.x > max_size.x || p_size.y > max_size.y)) {
		PRINT_ERROR("Minimum window size can't be larger than maximum window size!");
		return;
	}
	min_size = p_size;
	SetWindowPos(main_hwnd, nullptr, 0, 0, 0, 0, SWP_FRAMECHANGED | SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER);
}

void OS_Windows::set_max_window_size(const Vector2 &p_size) {
	if (p_size != Vector2() && (p_size.x < min_size.x || p_size.y < min_size.y)) {
		PRINT_ERROR("Maximum window size can't be smaller than minimum window size!");
		return;
	}
	max_size = p_size;
	SetWindowPos(main_hwnd, nullptr, 0, 0, 0, 0, SWP_FRAMECHANGED | SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER);
}

void OS_Windows::set_window_size(const Vector2 &p_size) {
	video_mode.width = p_size.x;
	video_mode.height = p_size.y;
	if (!video_mode.fullscreen) {
		current_mode = &video_mode;
		_resize_window(main_hwnd, p_size);
	}
}

void OS_Windows::set_window_fullscreen(bool p_enabled) {
	current_mode = &video_mode;
	_set_window_fullscreen(main_hwnd, p_enabled);
}

void OS_Windows::set_window_resizable(bool p_enabled) {
	if (std::exchange(video_mode.resizable, p_enabled) != p_enabled) {
		_update_main_window_style();
	}
}

void OS_Windows::set_window_always_on_top(bool p_enabled) {
	if (std::exchange(video_mode.always_on_top, p_enabled) != p_enabled) {
		_update_main_window_style();
	}
}

void OS_Windows::set_borderless_window(bool p_borderless) {
	if (std::exchange(video_mode.borderless_window, p_borderless) != p_borderless) {
		_update_main_window_style();
		_update_window_mouse_passthrough();
	}
}

void OS_Windows::set_window_minimized(bool p_enabled) {
	if (!is_no_window()) {
		ShowWindow(main_hwnd, p_enabled ? SW_MINIMIZE : SW_RESTORE);
		minimized = p_enabled;
		maximized = false;
	}
}

void OS_Windows::set_window_maximized(bool p_enabled) {
	if (!is_no_window()) {
		ShowWindow(main_hwnd, p_enabled ? SW_MAXIMIZE : SW_RESTORE);
		maximized = p_enabled;
		minimized = false;
	}
}

void OS_Windows::set_window_title(const String &p_title) { SetWindowTextW(main_hwnd, p_title.c_str()); }

void OS_Windows::set_window_mouse_passthrough(const PoolVector<Vector2> &p_region) {
	mouse_passthrough_polygon.resize(p_region.size());
	for (int i = 0; i < p_region.size(); ++i) {
		mouse_passthrough_polygon.write[i] = p_region[i];
	}
	_update_window_mouse_passthrough();
}

void OS_Windows::_update_window_mouse_passthrough() {
	if (mouse_passthrough_polygon.empty()) {
		SetWindowRgn(main_hwnd, nullptr, TRUE);
		return;
	}
	const LONG frame_width = video_mode.borderless_window ? 0 : GetSystemMetrics(SM_CXFRAME);
	const LONG frame_height = video_mode.borderless_window ? 0 : GetSystemMetrics(SM_CYFRAME) + GetSystemMetrics(SM_CYCAPTION);
	Vector<POINT> points;
	for (const Vector2 &point : mouse_passthrough_polygon) {
		points.push_back({ LONG(point.x) + frame_width, LONG(point.y) + frame_height });
	}
	SetWindowRgn(main_hwnd, CreatePolygonRgn(points.ptr(), points.size(), ALTERNATE), TRUE);
}

void OS_Windows::set_window_per_pixel_transparency_enabled(bool p_enabled) {
	if (!is_layered_allowed() || layered_window == p_enabled) {
		return;
	}
	static constexpr DWORD ENABLE_AND_REGION = 3;
	const DWM_BLURBEHIND blur = { ENABLE_AND_REGION, p_enabled, CreateRectRgn(0, 0, -1, -1), FALSE };
	DwmEnableBlurBehindWindow(main_hwnd, &blur);
	layered_window = p_enabled;
}

void OS_Windows::request_attention() {
	const FLASHWINFO info = { sizeof(FLASHWINFO), main_hwnd, FLASHW_TRAY, 2, 0 };
	FlashWindowEx(&info);
}

void *OS_Windows::get_native_handle(int p_handle_type) {
	const HVKWindowInfo *info = _get_main_window();
	switch (p_handle_type) {
		case WINDOW_HANDLE: return main_hwnd;
		case WINDOW_VIEW: return info && info->context ? info->context->get_hdc() : nullptr;
		case OPENGL_CONTEXT: return info && info->context ? info->context->get_hglrc() : nullptr;
		default: return nullptr;
	}
}

void OS_Windows::move_window_to_foreground() { SetForegroundWindow(main_hwnd); }

void OS_Windows::show_main_window() {
	SetForegroundWindow(main_hwnd);
	ShowWindow(main_hwnd, SW_SHOWNORMAL);
}

void OS_Windows::hide_main_window() { ShowWindow(main_hwnd, SW_HIDE); }

void OS_Windows::_set_use_vsync(bool p_enable) {
	if (const HVKWindowInfo *info = _get_main_window(); info && info->context) {
		info->context->set_use_vsync(p_enable);
	}
}

void OS_Windows::release_gl_context() {
	if (const HVKWindowInfo *info = _get_main_window(); info && info->context) {
		info->context->release_current();
	}
}

void OS_Windows::make_gl_context_current() {
	if (const HVKWindowInfo *info = _get_main_window(); info && info->context) {
		info->context->make_current();
	}
}

void OS_Windows::swap_buffers() {
	if (const HVKWindowInfo *info = _get_main_window(); info && info->context) {
		info->context->swap_buffers();
	}
}

// The pointer.

void OS_Windows::set_mouse_mode(MouseMode p_mode) {
	if (std::exchange(mouse_mode, p_mode) != p_mode) {
		_set_mouse_mode_impl(p_mode);
	}
}

void OS_Windows::_clip_cursor(HWND p_hwnd) {
	RECT client;
	if (!GetClientRect(p_hwnd, &client)) {
		return;
	}
	POINT corner = {};
	ClientToScreen(p_hwnd, &corner);
	const RECT rect = { corner.x, corner.y, corner.x + client.right, corner.y + client.bottom };
	ClipCursor(&rect);
}

void OS_Windows::_set_mouse_mode_impl(MouseMode p_mode) {
	if (p_mode == MOUSE_MODE_CAPTURED || p_mode == MOUSE_MODE_CONFINED) {
		const HWND hwnd = get_active_hwnd();
		_clip_cursor(hwnd);
		if (p_mode == MOUSE_MODE_CAPTURED) {
			GetCursorPos(&captured_cursor_pos);
			POINT point = { video_mode.width / 2, video_mode.height / 2 };
			ClientToScreen(hwnd, &point);
			SetCursorPos(point.x, point.y);
			SetCapture(hwnd);
		}
	} else {
		ReleaseCapture();
		ClipCursor(nullptr);
	}

	if (p_mode == MOUSE_MODE_CAPTURED || p_mode == MOUSE_MODE_HIDDEN) {
		_hide_cursor();
	} else {
		_reapply_cursor_shape();
		hidden_cursor = nullptr;
	}
}

void OS_Windows::warp_mouse_position(const Vector2 &p_position) {
	if (mouse_mode == MOUSE_MODE_CAPTURED) {
		old_x = p_position.x;
		old_y = p_position.y;
		return;
	}
	constexpr real_t FAR_AWAY = 1 << 24;
	if (!(ABS(p_position.x) < FAR_AWAY && ABS(p_position.y) < FAR_AWAY)) {
		return; // No screen reaches there, and it may be no number.
	}
	POINT point = { LONG(p_position.x), LONG(p_position.y) };
	ClientToScreen(get_active_hwnd(), &point);
	SetCursorPos(point.x, point.y);
}

Vector2 OS_Windows::get_mouse_position() const { return Vector2(old_x, old_y); }

void OS_Windows::update_real_mouse_position() {
	POINT point;
	if (GetCursorPos(&point) && ScreenToClient(main_hwnd, &point) && point.x > 0 && point.y > 0 && point.x <= video_mode.width &&
			point.y <= video_mode.height) {
		old_x = point.x;
		old_y = point.y;
		old_invalid = false;
		input->update_mouse_position(Vector2(point.x, point.y));
	}
}

void OS_Windows::set_ime_active(bool p_active) {
	ImmAssociateContext(main_hwnd, p_active ? im_himc : nullptr);
	if (p_active) {
		set_ime_position(ime_position);
	}
}

void OS_Windows::set_ime_position(const Vector2 &p_position) {
	ime_position = p_position;
	if (const HIMC context = ImmGetContext(main_hwnd)) {
		COMPOSITIONFORM form = { CFS_FORCE_POSITION, { LONG(p_position.x), LONG(p_position.y) }, {} };
		ImmSetCompositionWindow(context, &form);
		ImmReleaseContext(main_hwnd, context);
	}
}

// All windows, each with a record.

OS_Windows::HVKWindowInfo::~HVKWindowInfo() { memdelete(context); }

RID OS_Windows::_hvk_create_window(const VideoMode &p_mode) {
	HVKWindowInfo *info = memnew(HVKWindowInfo);
	info->mode = p_mode;
	info->parent_hwnd = last_input_hwnd;
	current_mode = &info->mode;
	pre_fs_valid = !p_mode.fullscreen;
	RECT rect = { 0, 0, p_mode.width, p_mode.height };
	if (p_mode.fullscreen) {
		const Vector2 screen = get_screen_size(0);
		rect.right = screen.x;
		rect.bottom = screen.y;
	}

	// Another program may have a place for us in its window.
	const int64_t host_handle = main_hwnd ? 0 : get_environment("TARVO_WINDOWID").to_int64();
	if (host_handle) {
		info->hwnd = HWND(intptr_t(host_handle));
		SetLastError(ERROR_SUCCESS);
		host_window_proc = WNDPROC(GetWindowLongPtrA(info->hwnd, GWLP_WNDPROC));
		SetWindowLongPtrA(info->hwnd, GWLP_WNDPROC, LONG_PTR(window_procedure));
		if (!host_window_proc && GetLastError() != ERROR_SUCCESS) {
			print("Error setting WNDPROC: %li\n", long(GetLastError()));
		}
		if (!GetClientRect(info->hwnd, &rect)) {
			info->hwnd = nullptr;
		}
		info->mode.width = rect.right;
		info->mode.height = rect.bottom;
		info->mode.fullscreen = false;
	} else {
		DWORD style = p_mode.resizable ? WS_OVERLAPPEDWINDOW : WS_OVERLAPPED | WS_CAPTION | WS_SYSMENU | WS_MINIMIZEBOX;
		DWORD ex_style = WS_EX_APPWINDOW | WS_EX_WINDOWEDGE;
		if (p_mode.fullscreen || p_mode.borderless_window) {
			style = WS_POPUP;
			ex_style = WS_EX_APPWINDOW;
		}
		AdjustWindowRectEx(&rect, style, FALSE, ex_style);
		const bool is_popup = !p_mode.framed_popup && main_hwnd;
		info->hwnd = CreateWindowExW(is_popup ? WS_EX_APPWINDOW : 0, u"Engine", u"",
				style | (is_popup ? WS_POPUP : 0) | WS_CLIPSIBLINGS | WS_CLIPCHILDREN, (GetSystemMetrics(SM_CXSCREEN) - rect.right) / 2,
				(GetSystemMetrics(SM_CYSCREEN) - rect.bottom) / 2, rect.right - rect.left, rect.bottom - rect.top,
				IsWindow(last_input_hwnd) ? last_input_hwnd : main_hwnd, nullptr, nullptr, nullptr);
	}
	if (!info->hwnd) {
		current_mode = &video_mode;
		memdelete(info);
		alert("Window Creation Error.", "ERROR");
		FAIL_NOW_V(RID());
	}
	if (!host_handle) {
		_change_style(info->hwnd, WS_MAXIMIZEBOX, p_mode.maximize_box);
		_change_style(info->hwnd, WS_MINIMIZEBOX, p_mode.minimize_box);
		if (!p_mode.resizable) {
			_change_style(info->hwnd, WS_THICKFRAME, false);
		}
	}

	info->client_size = get_size(rect);
	const RID window = windows.make_rid(info);
	hwnd_to_window[info->hwnd] = window;
	window_list.insert(window);
	return window;
}

RID OS_Windows::create_window(const VideoMode &p_mode) {
	if (!main_hwnd) {
		return RID();
	}
	const RID window = _hvk_create_window(p_mode);
	HVKWindowInfo *info = windows.getornull(window);
	if (!info) {
		return RID();
	}
	info->window_min_size = Vector2(p_mode.min_width, p_mode.min_height);
	info->context = memnew(WglContext(info->hwnd, video_driver_index == VIDEO_DRIVER_GLES3));
	if (info->context->initialize(true) != OK) {
		const HWND hwnd = info->hwnd;
		_forget_window(window);
		DestroyWindow(hwnd);
		FAIL_NOW_V(RID(), "Can't draw into the new window.");
	}
	if (icon.is_valid()) {
		set_icon(icon, window);
	}
	return window;
}

// Deletes the record; the native window stays.
void OS_Windows::_forget_window(RID p_window) {
	HVKWindowInfo *info = windows.getornull(p_window);
	if (!info) {
		return;
	}
	if (current_mode == &info->mode) {
		current_mode = &video_mode;
	}
	hwnd_to_window.erase(info->hwnd);
	window_list.erase(p_window);
	windows.free(p_window);
	memdelete(info);
}

void OS_Windows::_close_extra_window(HWND p_hwnd) {
	const RID window = hwnd_to_window.has(p_hwnd) ? hwnd_to_window[p_hwnd] : RID();
	const HVKWindowInfo *info = windows.getornull(window);
	if (!info) {
		return;
	}
	if (window == current_window) {
		current_window = hwnd_to_window.has(info->parent_hwnd) ? hwnd_to_window[info->parent_hwnd] : RID();
		const HVKWindowInfo *parent = windows.getornull(current_window);
		const WindowInterface *parent_node = parent ? Object::cast_to<WindowInterface>(ObjectDB::get_instance(parent->node)) : nullptr;
		input_window = parent_node && parent_node->is_input_exclusive() ? current_window : RID();
	}
	if (WindowInterface *node = Object::cast_to<WindowInterface>(ObjectDB::get_instance(info->node))) {
		// It asks for the window to be closed once more, but by then there is none.
		node->close(false);
	}
	_forget_window(window);
	if (input_window == window) {
		input_window = RID();
	}
	PostQuitMessage(0);
}

void OS_Windows::window_make_current(const RID &p_window) {
	if (const HVKWindowInfo *info = windows.getornull(p_window); info && info->hwnd != main_hwnd) {
		info->context->make_current();
	}
}

void OS_Windows::window_swap_buffers(const RID &p_window) {
	if (const HVKWindowInfo *info = windows.getornull(p_window); info && info->hwnd != main_hwnd) {
		info->context->restore_previous_dc();
		info->context->swap_buffers();
	}
}

Vector<RID> OS_Windows::get_resized_windows() {
	Vector<RID> resized;
	List<RID> all;
	windows.get_owned_list(&all);
	for (const RID &window : all) {
		HVKWindowInfo *info = windows.getornull(window);
		if (std::exchange(info->reported_size, info->client_size) != info->client_size) {
			resized.push_back(window);
		}
	}
	return resized;
}

Vector2 OS_Windows::window_get_size(const RID &p_window) const { return _get_window_client_size(p_window).floor(); }

void OS_Windows::window_attach_node(const RID &p_window, Object *p_node) {
	if (HVKWindowInfo *info = windows.getornull(p_window)) {
		info->node = p_node ? p_node->get_instance_id() : 0;
	}
}

void OS_Windows::window_close(const RID &p_window) {
	if (const HVKWindowInfo *info = windows.getornull(p_window)) {
		PostMessageA(info->hwnd, WM_CLOSE, 0, 0);
	}
}

void OS_Windows::window_set_title(const RID &p_window, const String &p_title) {
	if (const HVKWindowInfo *info = windows.getornull(p_window)) {
		SetWindowTextW(info->hwnd, p_title.c_str());
	}
}

void OS_Windows::window_set_resizable(const RID &p_window, bool p_resizable) {
	if (HVKWindowInfo *info = windows.getornull(p_window)) {
		current_mode = &info->mode;
		info->mode.resizable = p_resizable;
		style_minimize_only = true;
		_update_window_style(info->hwnd, true, info->mode.maximize_box);
	}
}

bool OS_Windows::has_open_exclusive_window() const {
	for (const Set<RID>::Element *E = window_list.front(); E; E = E->next()) {
		const HVKWindowInfo *info = windows.getornull(E->get());
		const WindowInterface *node = info ? Object::cast_to<WindowInterface>(ObjectDB::get_instance(info->node)) : nullptr;
		if (node && node->is_open() && node->is_input_exclusive()) {
			return true;
		}
	}
	return false;
}

void OS_Windows::window_set_size(const RID &p_window, const Vector2 &p_size) {
	if (const HVKWindowInfo *info = windows.getornull(p_window); info && !info->mode.fullscreen) {
		_resize_window(info->hwnd, p_size);
	}
}

void OS_Windows::window_set_position(const RID &p_window, const Vector2 &p_position) {
	if (HVKWindowInfo *info = windows.getornull(p_window)) {
		current_mode = &info->mode;
		if (!info->mode.fullscreen) {
			_move_window(info->hwnd, p_position);
		}
	}
}

void OS_Windows::window_show_and_focus(const RID &p_window) {
	if (const HVKWindowInfo *info = windows.getornull(p_window)) {
		ShowWindow(info->hwnd, SW_SHOW);
		SetForegroundWindow(info->hwnd);
		SetFocus(info->hwnd);
	}
}

void OS_Windows::window_set_fullscreen(const RID &p_window, bool p_enabled) {
	if (HVKWindowInfo *info = windows.getornull(p_window)) {
		current_mode = &info->mode;
		_set_window_fullscreen(info->hwnd, p_enabled);
	}
}

void OS_Windows::window_set_minimize_button(const RID &p_window, bool p_enabled) {
	if (HVKWindowInfo *info = windows.getornull(p_window)) {
		info->mode.minimize_box = p_enabled;
		_change_style(info->hwnd, WS_MINIMIZEBOX, p_enabled);
	}
}

bool OS_Windows::window_is_foreground(const RID &p_window) const {
	const HVKWindowInfo *info = windows.getornull(p_window);
	return info && GetForegroundWindow() == info->hwnd;
}

void OS_Windows::window_move_to_foreground(const RID &p_window) {
	if (const HVKWindowInfo *info = windows.getornull(p_window)) {
		SetForegroundWindow(info->hwnd);
	}
}

bool OS_Windows::window_is_minimized(const RID &p_window) const {
	const HVKWindowInfo *info = windows.getornull(p_window);
	return info && IsIconic(info->hwnd);
}

void OS_Windows::window_restore(const RID &p_window) {
	if (const HVKWindowInfo *info = windows.getornull(p_window)) {
		ShowWindow(info->hwnd, SW_SHOWNORMAL);
	}
}

void OS_Windows::window_set_always_on_top(const RID &p_window, bool p_enabled) {
	if (const HVKWindowInfo *info = windows.getornull(p_window)) {
		SetWindowPos(info->hwnd, p_enabled ? HWND_TOPMOST : HWND_NOTOPMOST, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE);
	}
}
