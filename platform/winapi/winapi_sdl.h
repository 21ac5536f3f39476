// The windows behind the handles, and what the sources of this folder share about them.
//
// A handle is a number that is looked up, so that a dead or foreign one is refused like on Windows.
#pragma once

#include "platform/winapi/winapi.h"

#include <SDL2/SDL.h>

struct NativeWindow {
	HWND handle;
	SDL_Window *sdl;
	WNDPROC procedure;
	DWORD style;
	// Comes to the front when this one goes.
	HWND owner = nullptr;
	// Asked for one `WM_MOUSELEAVE`.
	bool tells_leaving = false;
	// Before it went full screen. It will be maximized again, and keeps in mind where it was before that.
	bool was_maximized = false;
};

// Null for a handle of no window.
NativeWindow *find_window(HWND p_hwnd);
NativeWindow *find_window(SDL_Window *p_window);
inline NativeWindow *find_window(HDC p_hdc) { return find_window(HWND(p_hdc)); }
RECT get_client_rect_on_screen(const NativeWindow *p_window);

// Has the program survive the end of the display's server, for a few seconds in which it may save what it has.
void watch_display(SDL_Window *p_window);
// From then on nothing is asked of the display: SDL would wait for an answer.
bool is_display_lost();
// Kiosks and walls of screens do without one.
bool has_window_manager(SDL_Window *p_window);

// Appends to the queue.
void post_message(HWND p_hwnd, UINT p_message, WPARAM p_wparam, LPARAM p_lparam, LPARAM p_extra_info = 0);
void post_to_all(UINT p_message);
// Turns what SDL has gathered into messages.
void post_system_messages();
// For SDL to ask about each event.
int keep_from_input_method(void *, SDL_Event *p_event);
// Brings the pointer into the state that the calls since the last pass add up to.
void update_pointer();
void forget_capture(HWND p_hwnd);
void set_pointer_hidden(bool p_is_hidden);
// A window came to the front, or left it.
void post_activation(HWND p_hwnd, bool p_is_active);
void free_cursors();
