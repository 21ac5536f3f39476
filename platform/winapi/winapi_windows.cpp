// Windows and the queue of their messages.
#include "platform/winapi/winapi_path.h"
#include "platform/winapi/winapi_sdl.h"

#include <algorithm>
#include <cstring>
#include <deque>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <utility>
#include <vector>

namespace {

// The extra information travels with its message, since GetMessageExtraInfo answers for the
// message that was taken last.
struct QueuedMessage {
	MSG message;
	LPARAM extra_info;
};

// Known by window and id together. `due` is in SDL ticks, which wrap around.
struct Timer {
	HWND hwnd;
	UINT_PTR id;
	UINT interval;
	uint32_t due;
};

// Guards the queue alone. The timers have no lock, so they have to stay with the thread that
// fetches the messages.
std::mutex queue_mutex;
std::deque<QueuedMessage> queue;
LPARAM extra_info = 0;
std::vector<Timer> timers;

// Each window that CreateWindowExW makes starts with this procedure, so RegisterClassExW has to
// come first.
WNDPROC class_procedure = nullptr;
// Only the main thread changes the list; the one that draws looks windows up meanwhile.
std::vector<std::unique_ptr<NativeWindow>> windows;
// Covers the search in the list, not the use of what was found: a NativeWindow pointer is good
// until DestroyWindow erases its entry.
std::shared_mutex windows_mutex;
// Follows SetFocus and is separate from the keyboard focus that SDL keeps.
HWND focus_window = nullptr;
// Destroyed while a mouse button was held in them: SDL hears of its release only as long as they are there.
std::vector<SDL_Window *> leaving_windows;

void free_leaving_windows() {
	for (SDL_Window *window : leaving_windows) {
		SDL_DestroyWindow(window);
	}
	leaving_windows.clear();
}

// Drops messages whose window is gone, which is why DestroyWindow leaves the queue alone. IsWindow
// takes `windows_mutex` while `queue_mutex` is held, so nobody may post a message while holding
// `windows_mutex`, or the two could wait for each other.
bool pop_message(MSG *r_message) {
	std::lock_guard lock(queue_mutex);
	while (!queue.empty()) {
		const QueuedMessage queued = queue.front();
		queue.pop_front();
		if (!queued.message.hwnd || IsWindow(queued.message.hwnd)) {
			*r_message = queued.message;
			extra_info = queued.extra_info;
			return true;
		}
	}
	return false;
}

// Timers are the last to be heard.
bool take_timer_message(MSG *r_message) {
	const uint32_t now = SDL_GetTicks();
	for (Timer &timer : timers) {
		// The signed difference survives the wrap of the ticks: with `due` at 0xFFFFFFF0 and `now`
		// at 0x10 it is 32, so the timer is due, though `now` is the smaller number.
		if (int32_t(now - timer.due) >= 0) {
			// Counted from now, so that a late timer doesn't catch up: with an interval of 100,
			// due at 1000 and heard at 1350, it sends one message and is due again at 1450.
			timer.due = now + timer.interval;
			*r_message = { timer.hwnd, WM_TIMER, timer.id, 0, now, {} };
			return true;
		}
	}
	return false;
}

RECT get_screen_rect(SDL_Window *p_window) {
	// Stays empty if SDL can't tell the bounds.
	SDL_Rect rect = {};
	SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(p_window), &rect);
	return { rect.x, rect.y, rect.x + rect.w, rect.y + rect.h };
}

// The list takes ownership of the window.
void add_window(NativeWindow *p_window) {
	std::lock_guard lock(windows_mutex);
	windows.emplace_back(p_window);
}

void set_bit(SDL_Window *p_window, void (*p_set)(SDL_Window *, SDL_bool), bool p_value) { p_set(p_window, p_value ? SDL_TRUE : SDL_FALSE); }

void apply_style(NativeWindow *p_window) {
	// WS_CAPTION is made of two bits, and one of them alone is no caption.
	const bool has_caption = (p_window->style & WS_CAPTION) == WS_CAPTION;
	// SDL doesn't change the border of a full-screen window, so the full screen has to go first.
	if (has_caption) {
		SDL_SetWindowFullscreen(p_window->sdl, 0);
	}
	set_bit(p_window->sdl, SDL_SetWindowBordered, has_caption);
	// A window that can't be resized can't be maximized either, nor go back to its size. Without a frame there is nothing to drag.
	set_bit(p_window->sdl, SDL_SetWindowResizable, !has_caption || p_window->style & WS_THICKFRAME);
}

// Windows does it at once, a window manager takes a moment. False when the size stays, as where there is none.
bool set_maximized(SDL_Window *p_window, bool p_value) {
	static constexpr uint32_t PATIENCE_MSEC = 200;
	if (p_value == bool(SDL_GetWindowFlags(p_window) & SDL_WINDOW_MAXIMIZED)) {
		return false;
	}
	int old_width;
	int old_height;
	SDL_GetWindowSize(p_window, &old_width, &old_height);
	p_value ? SDL_MaximizeWindow(p_window) : SDL_RestoreWindow(p_window);
	// The new size arrives as an event, hence the pumping. What SDL gathers meanwhile waits in its
	// own queue until post_system_messages.
	for (const uint32_t start = SDL_GetTicks(); SDL_GetTicks() - start < PATIENCE_MSEC; SDL_Delay(1)) {
		SDL_PumpEvents();
		int width;
		int height;
		SDL_GetWindowSize(p_window, &width, &height);
		if (width != old_width || height != old_height) {
			return true;
		}
	}
	return false;
}

// Windows asks whenever the user begins to drag the frame, SDL wants to know before.
void apply_size_limits(const NativeWindow *p_window) {
	// These limits stay if the window's procedure doesn't change them. It is called directly, so
	// the structure may live on the stack.
	MINMAXINFO limits = {};
	limits.ptMinTrackSize = { 1, 1 };
	limits.ptMaxTrackSize = { 0x7FFF, 0x7FFF };
	SendMessageW(p_window->handle, WM_GETMINMAXINFO, 0, LPARAM(&limits));
	SDL_SetWindowMinimumSize(p_window->sdl, limits.ptMinTrackSize.x, limits.ptMinTrackSize.y);
	SDL_SetWindowMaximumSize(p_window->sdl, limits.ptMaxTrackSize.x, limits.ptMaxTrackSize.y);
}

} // namespace

NativeWindow *find_window(HWND p_hwnd) {
	std::shared_lock lock(windows_mutex);
	const auto found = std::find_if(windows.begin(), windows.end(), [p_hwnd](const auto &window) { return window->handle == p_hwnd; });
	return found == windows.end() ? nullptr : found->get();
}

// For whoever changes something about the window.
static NativeWindow *find_living_window(HWND p_hwnd) { return is_display_lost() ? nullptr : find_window(p_hwnd); }

NativeWindow *find_window(SDL_Window *p_window) {
	std::shared_lock lock(windows_mutex);
	const auto found = std::find_if(windows.begin(), windows.end(), [p_window](const auto &window) { return window->sdl == p_window; });
	return found == windows.end() ? nullptr : found->get();
}

void post_message(HWND p_hwnd, UINT p_message, WPARAM p_wparam, LPARAM p_lparam, LPARAM p_extra_info) {
	std::lock_guard lock(queue_mutex);
	queue.push_back({ { p_hwnd, p_message, p_wparam, p_lparam, SDL_GetTicks(), {} }, p_extra_info });
}

void post_to_all(UINT p_message) {
	for (const auto &window : windows) {
		post_message(window->handle, p_message, 0, 0);
	}
}

static void tell_end_of_display() {
	static bool is_told = false;
	// PeekMessageW comes here whenever the queue has run empty after the loss. Without the flag it
	// would find new messages each time and never report an empty queue.
	if (std::exchange(is_told, true)) {
		return;
	}
	for (const auto &window : windows) {
		post_message(window->handle, WM_SIZE, SIZE_MINIMIZED, 0);
		post_message(window->handle, WM_ENDSESSION, TRUE, 0);
	}
}

// Takes what is queued first, asks the display only when nothing is left, and turns to the timers
// last. The window, the range and the removal flag are not looked at: the message found is always
// taken out.
BOOL PeekMessageW(MSG *lpMsg, HWND hWnd, UINT wMsgFilterMin, UINT wMsgFilterMax, UINT wRemoveMsg) {
	if (pop_message(lpMsg)) {
		return TRUE;
	}
	if (is_display_lost()) {
		tell_end_of_display();
	} else if (!windows.empty()) {
		update_pointer();
		post_system_messages();
		// No button is held any more, so the windows that waited for the release can go.
		if (!SDL_GetMouseState(nullptr, nullptr)) {
			free_leaving_windows();
		}
	}
	return pop_message(lpMsg) || take_timer_message(lpMsg);
}

BOOL TranslateMessage(const MSG *lpMsg) { return FALSE; }

LRESULT DispatchMessageW(const MSG *lpMsg) { return SendMessageW(lpMsg->hwnd, lpMsg->message, lpMsg->wParam, lpMsg->lParam); }

BOOL PostMessageA(HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam) {
	post_message(hWnd, Msg, wParam, lParam);
	return TRUE;
}

// Calls the procedure at once, on the caller's thread and past the queue. A null or dead handle
// gives 0, which SetFocus relies on when there is no old or new window.
LRESULT SendMessageW(HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam) {
	const NativeWindow *window = find_window(hWnd);
	return window ? window->procedure(hWnd, Msg, wParam, lParam) : 0;
}

// Has no window, so pop_message lets it through even after the last window was destroyed.
void PostQuitMessage(int nExitCode) { post_message(nullptr, WM_QUIT, nExitCode, 0); }

LPARAM GetMessageExtraInfo() { return extra_info; }

LRESULT CallWindowProcW(WNDPROC lpPrevWndFunc, HWND hWnd, UINT Msg, WPARAM wParam, LPARAM lParam) {
	return lpPrevWndFunc(hWnd, Msg, wParam, lParam);
}

UINT_PTR SetTimer(HWND hWnd, UINT_PTR nIDEvent, UINT uElapse, void *lpTimerFunc) {
	// Setting a timer again replaces it and starts its interval anew; otherwise it would run
	// twice.
	KillTimer(hWnd, nIDEvent);
	timers.push_back({ hWnd, nIDEvent, uElapse, SDL_GetTicks() + uElapse });
	return nIDEvent;
}

BOOL KillTimer(HWND hWnd, UINT_PTR uIDEvent) {
	return std::erase_if(timers, [hWnd, uIDEvent](const Timer &timer) { return timer.hwnd == hWnd && timer.id == uIDEvent; }) > 0;
}

// Connects to the display, for the rest of the run.
static bool connect() {
	// The hints below are set before the video system starts, as some are read only then. Both
	// RegisterClassExW and GetUserObjectInformationW may be the first to get here.
	if (SDL_WasInit(SDL_INIT_VIDEO)) {
		return true;
	}
	// The platform answers signals itself, as without a window.
	SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
	// A desktop's compositor stays on: we are no full-screen game before we are asked to be one.
	SDL_SetHint(SDL_HINT_VIDEO_X11_NET_WM_BYPASS_COMPOSITOR, "0");
	// Lets the windows that SetWindowLongPtrA takes over from elsewhere be drawn to with OpenGL.
	SDL_SetHint(SDL_HINT_VIDEO_FOREIGN_WINDOW_OPENGL, "1");
	// The click that brings a window to the front also counts as a click in it.
	SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
	// In pixels, as on Windows: neighbouring rows of a list are clicked one by one.
	SDL_SetHint(SDL_HINT_MOUSE_DOUBLE_CLICK_RADIUS, "4");
	if (SDL_InitSubSystem(SDL_INIT_VIDEO) != 0) {
		return false;
	}
	// Some drivers leave things behind when they are unloaded.
	SDL_GL_LoadLibrary(nullptr);
	return true;
}

ATOM RegisterClassExW(const WNDCLASSEXW *lpwcx) {
	if (!connect()) {
		SetLastError(ERROR_GEN_FAILURE);
		return 0;
	}
	SDL_SetEventFilter(keep_from_input_method, nullptr);
	// There is one class, whatever its name. Registering again changes the procedure for later
	// windows, while those already made keep theirs.
	class_procedure = lpwcx->lpfnWndProc;
	return 1;
}

BOOL UnregisterClassW(LPCWSTR lpClassName, HINSTANCE hInstance) {
	// DestroyWindow takes the entry off the list, which is what ends the loop. Going from the
	// back, the window added last goes first.
	while (!windows.empty()) {
		DestroyWindow(windows.back()->handle);
	}
	// Done whether or not a button is still held, as no later pass may come to do it.
	free_leaving_windows();
	timers.clear();
	free_cursors();
	return TRUE;
}

HWND CreateWindowExW(DWORD dwExStyle, LPCWSTR lpClassName, LPCWSTR lpWindowName, DWORD dwStyle, int X, int Y, int nWidth, int nHeight,
		HWND hWndParent, void *hMenu, HINSTANCE hInstance, void *lpParam) {
	// A window's pixels are settled when it is made.
	SDL_GL_SetAttribute(SDL_GL_RED_SIZE, 8);
	SDL_GL_SetAttribute(SDL_GL_GREEN_SIZE, 8);
	SDL_GL_SetAttribute(SDL_GL_BLUE_SIZE, 8);
	SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
	SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
	const std::string title = native_text(lpWindowName);
	// Hidden until ShowWindow, so that style, place and size limits are settled before it is seen.
	SDL_Window *sdl = SDL_CreateWindow(title.c_str(), X, Y, nWidth, nHeight, SDL_WINDOW_HIDDEN | SDL_WINDOW_OPENGL);
	if (!sdl) {
		// Whoever wants to draw learns it from the missing context.
		sdl = SDL_CreateWindow(title.c_str(), X, Y, nWidth, nHeight, SDL_WINDOW_HIDDEN);
	}
	if (!sdl) {
		SetLastError(ERROR_GEN_FAILURE);
		return nullptr;
	}
	watch_display(sdl);
	NativeWindow *window = new NativeWindow{ HWND(sdl), sdl, class_procedure, dwStyle, hWndParent };
	// Has to be on the list before MoveWindow, which looks the handle up.
	add_window(window);
	apply_style(window);
	// Not a mere repetition: a window without a caption that covers the screen becomes a
	// full-screen one here.
	MoveWindow(HWND(sdl), X, Y, nWidth, nHeight, FALSE);
	return HWND(sdl);
}

BOOL DestroyWindow(HWND hWnd) {
	NativeWindow *window = find_window(hWnd);
	if (!window) {
		return FALSE;
	}
	forget_capture(hWnd);
	if (focus_window == hWnd) {
		focus_window = nullptr;
	}
	std::erase_if(timers, [hWnd](const Timer &timer) { return timer.hwnd == hWnd; });
	// Kept aside because erasing the entry below frees `window`, while the SDL window is still
	// needed.
	SDL_Window *sdl = window->sdl;
	// The owner is raised while this window still exists. Without an owner the handle is null and
	// the call does nothing.
	if (SDL_GetKeyboardFocus() == sdl) {
		SetForegroundWindow(window->owner);
	}
	{
		std::lock_guard lock(windows_mutex);
		std::erase_if(windows, [window](const auto &other) { return other.get() == window; });
	}
	if (is_display_lost()) {
		return TRUE;
	}
	if (SDL_GetMouseFocus() == sdl && SDL_GetMouseState(nullptr, nullptr)) {
		// It stays in place but can't be seen, and as it is off the list, find_window no longer
		// knows it. PeekMessageW has it destroyed once no button is down.
		SDL_SetWindowOpacity(sdl, 0);
		leaving_windows.push_back(sdl);
	} else {
		SDL_DestroyWindow(sdl);
	}
	return TRUE;
}

BOOL IsWindow(HWND hWnd) { return find_window(hWnd) != nullptr; }

BOOL IsIconic(HWND hWnd) {
	const NativeWindow *window = find_window(hWnd);
	return window && SDL_GetWindowFlags(window->sdl) & SDL_WINDOW_MINIMIZED;
}

// SDL counts positions and sizes without the frame, and so do the calls here, so there is nothing
// to add for it.
BOOL AdjustWindowRectEx(RECT *lpRect, DWORD dwStyle, BOOL bMenu, DWORD dwExStyle) { return TRUE; }

RECT get_client_rect_on_screen(const NativeWindow *p_window) {
	int x = 0;
	int y = 0;
	int width = 0;
	int height = 0;
	SDL_GetWindowPosition(p_window->sdl, &x, &y);
	SDL_GetWindowSize(p_window->sdl, &width, &height);
	return { x, y, x + width, y + height };
}

// The same as the client area on the screen: the frame is not part of it.
BOOL GetWindowRect(HWND hWnd, RECT *lpRect) {
	const NativeWindow *window = find_window(hWnd);
	if (window) {
		*lpRect = get_client_rect_on_screen(window);
	}
	return window != nullptr;
}

BOOL GetClientRect(HWND hWnd, RECT *lpRect) {
	const bool is_there = GetWindowRect(hWnd, lpRect);
	if (is_there) {
		*lpRect = { 0, 0, lpRect->right - lpRect->left, lpRect->bottom - lpRect->top };
	}
	return is_there;
}

// Goes full screen when a window without a caption is given exactly its screen, such as 0, 0,
// 1920, 1080 on a display of that size; other places are set as they are. `was_maximized` is only
// added to on the way in, because a second call finds the window no longer maximized and would
// forget that it was.
BOOL MoveWindow(HWND hWnd, int X, int Y, int nWidth, int nHeight, BOOL bRepaint) {
	NativeWindow *window = find_living_window(hWnd);
	if (!window) {
		return FALSE;
	}
	const RECT screen = get_screen_rect(window->sdl);
	const bool covers_screen = X == screen.left && Y == screen.top && X + nWidth == screen.right && Y + nHeight == screen.bottom;
	// SDL asks the window manager for a full screen; where there is none, a place without a frame is all it takes.
	if ((window->style & WS_CAPTION) != WS_CAPTION && covers_screen && has_window_manager(window->sdl)) {
		// SDL would take the size of a maximized window for the one that it goes back to.
		window->was_maximized |= set_maximized(window->sdl, false);
		SDL_SetWindowFullscreen(window->sdl, SDL_WINDOW_FULLSCREEN_DESKTOP);
		return TRUE;
	}
	// A window without a frame keeps its style when it leaves the full screen.
	if (SDL_GetWindowFlags(window->sdl) & SDL_WINDOW_FULLSCREEN) {
		SDL_SetWindowFullscreen(window->sdl, 0);
	}
	// For this one call the given place is dropped, so that the window keeps the normal size and
	// position it had before it was maximized.
	if (std::exchange(window->was_maximized, false)) {
		return TRUE;
	}
	const RECT current = get_client_rect_on_screen(window);
	if (current.left != X || current.top != Y) {
		SDL_SetWindowPosition(window->sdl, X, Y);
	}
	if (current.right - current.left != nWidth || current.bottom - current.top != nHeight) {
		SDL_SetWindowSize(window->sdl, nWidth, nHeight);
	}
	return TRUE;
}

// Only the order and the frame are handled here. Place and size are ignored, whatever the flags
// say; MoveWindow sets those.
BOOL SetWindowPos(HWND hWnd, HWND hWndInsertAfter, int X, int Y, int cx, int cy, UINT uFlags) {
	const NativeWindow *window = find_living_window(hWnd);
	if (!window) {
		return FALSE;
	}
	if (!(uFlags & SWP_NOZORDER)) {
		set_bit(window->sdl, SDL_SetWindowAlwaysOnTop, hWndInsertAfter == HWND_TOPMOST);
	}
	// Asks the procedure for its limits again, since they may depend on the frame.
	if (uFlags & SWP_FRAMECHANGED) {
		apply_size_limits(window);
	}
	return TRUE;
}

BOOL ShowWindow(HWND hWnd, int nCmdShow) {
	const NativeWindow *window = find_living_window(hWnd);
	if (!window) {
		return FALSE;
	}
	// Read before anything changes, since the result tells whether the window was visible before
	// the call.
	const bool was_visible = SDL_GetWindowFlags(window->sdl) & SDL_WINDOW_SHOWN;
	if (nCmdShow == SW_HIDE) {
		SDL_HideWindow(window->sdl);
		return was_visible;
	}
	apply_size_limits(window);
	SDL_ShowWindow(window->sdl);
	if (nCmdShow == SW_MINIMIZE) {
		SDL_MinimizeWindow(window->sdl);
	} else if (nCmdShow == SW_MAXIMIZE) {
		set_maximized(window->sdl, true);
	} else if ((nCmdShow == SW_RESTORE || nCmdShow == SW_SHOWNORMAL) && !set_maximized(window->sdl, false)) {
		SDL_RestoreWindow(window->sdl);
	}
	return was_visible;
}

LONG GetWindowLongA(HWND hWnd, int nIndex) { return LONG(GetWindowLongPtrA(hWnd, nIndex)); }

LONG SetWindowLongA(HWND hWnd, int nIndex, LONG dwNewLong) { return LONG(SetWindowLongPtrA(hWnd, nIndex, dwNewLong)); }

LONG_PTR GetWindowLongPtrA(HWND hWnd, int nIndex) {
	const NativeWindow *window = find_window(hWnd);
	if (!window) {
		return 0;
	}
	// Any index but GWLP_WNDPROC is answered with the style.
	return nIndex == GWLP_WNDPROC ? LONG_PTR(window->procedure) : LONG_PTR(window->style);
}

LONG_PTR SetWindowLongPtrA(HWND hWnd, int nIndex, LONG_PTR dwNewLong) {
	NativeWindow *window = find_window(hWnd);
	if (nIndex == GWLP_WNDPROC) {
		if (window) {
			// The caller gets the old procedure, to pass on to it with CallWindowProcW what it
			// doesn't handle itself.
			return LONG_PTR(std::exchange(window->procedure, WNDPROC(dwNewLong)));
		}
		// A handle that is not on the list is taken for a window made elsewhere and wrapped. It
		// had no procedure known here, so the result is 0 on success too, and only the last error
		// tells a failure.
		SDL_Window *sdl = hWnd ? SDL_CreateWindowFrom(hWnd) : nullptr;
		if (sdl) {
			add_window(new NativeWindow{ hWnd, sdl, WNDPROC(dwNewLong), WS_POPUP });
		} else {
			SetLastError(ERROR_INVALID_WINDOW_HANDLE);
		}
		return 0;
	}
	if (!window) {
		return 0;
	}
	const DWORD old_style = std::exchange(window->style, DWORD(dwNewLong));
	// An unchanged style doesn't reach SDL, so setting it again can't disturb a full screen.
	if (old_style != window->style && !is_display_lost()) {
		apply_style(window);
	}
	return old_style;
}

BOOL SetWindowTextW(HWND hWnd, LPCWSTR lpString) {
	const NativeWindow *window = find_living_window(hWnd);
	if (window) {
		SDL_SetWindowTitle(window->sdl, native_text(lpString).c_str());
	}
	return window != nullptr;
}

HWND GetForegroundWindow() {
	// Null when the keyboard belongs to another program, as no window on the list has a null SDL
	// window.
	const NativeWindow *window = find_window(SDL_GetKeyboardFocus());
	return window ? window->handle : nullptr;
}

BOOL SetForegroundWindow(HWND hWnd) {
	const NativeWindow *window = find_living_window(hWnd);
	if (window) {
		SDL_RaiseWindow(window->sdl);
		// Without a window manager nobody else sees to it.
		SDL_SetWindowInputFocus(window->sdl);
	}
	return window != nullptr;
}

HWND SetFocus(HWND hWnd) {
	if (hWnd == focus_window) {
		return focus_window;
	}
	// Changed before the messages go out, so a procedure that calls SetFocus while handling them
	// finds the new state.
	const HWND old_window = std::exchange(focus_window, hWnd);
	SendMessageW(old_window, WM_KILLFOCUS, WPARAM(hWnd), 0);
	SendMessageW(hWnd, WM_SETFOCUS, WPARAM(old_window), 0);
	return old_window;
}

void post_activation(HWND p_hwnd, bool p_is_active) {
	// The upper word tells whether the window is minimized.
	post_message(p_hwnd, WM_ACTIVATE, MAKELPARAM(p_is_active ? WA_ACTIVE : WA_INACTIVE, IsIconic(p_hwnd)), 0);
	// With the focus forgotten, SetFocus on the same window sends WM_SETFOCUS again when it is
	// back in front, instead of returning early.
	if (!p_is_active && focus_window == p_hwnd) {
		focus_window = nullptr;
		post_message(p_hwnd, WM_KILLFOCUS, 0, 0);
	}
}

BOOL FlashWindowEx(const FLASHWINFO *pfwi) {
	const NativeWindow *window = find_living_window(pfwi->hwnd);
	return window && SDL_FlashWindow(window->sdl, SDL_FLASH_UNTIL_FOCUSED) == 0;
}

HANDLE GetProcessWindowStation() { return nullptr; }

BOOL GetUserObjectInformationW(HANDLE hObj, int nIndex, void *pvInfo, DWORD nLength, DWORD *lpnLengthNeeded) {
	// SDL has drivers for those who have no display.
	const char *driver = connect() ? SDL_GetCurrentVideoDriver() : "dummy";
	const bool is_visible = strcmp(driver, "offscreen") != 0 && strcmp(driver, "dummy") != 0;
	*static_cast<USEROBJECTFLAGS *>(pvInfo) = { FALSE, FALSE, is_visible ? WSF_VISIBLE : 0 };
	return TRUE;
}

// Blocks until the box is closed. The result is 1, the value of IDOK, if it could be shown, and 0
// if not; `uType` has no influence.
int MessageBoxW(HWND hWnd, LPCWSTR lpText, LPCWSTR lpCaption, UINT uType) {
	const NativeWindow *window = find_window(hWnd);
	const std::string text = native_text(lpText);
	const std::string caption = native_text(lpCaption);
	return SDL_ShowSimpleMessageBox(SDL_MESSAGEBOX_WARNING, caption.c_str(), text.c_str(), window ? window->sdl : nullptr) == 0;
}
