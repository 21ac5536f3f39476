// What SDL tells of windows, mouse, keys and touches, as messages.
#include "platform/winapi/winapi_path.h"
#include "platform/winapi/winapi_sdl.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

// The paths of one drop. post_system_messages gathers them, DragQueryFileW reads them and
// DragFinish frees them.
struct HDROP__ {
	std::vector<std::u16string> files;
};

namespace {

// What Windows marks the mouse messages with that it makes from touches.
constexpr LPARAM MADE_FROM_TOUCH = 0xFF515780;

// What the program last asked for of capture, clipping and hiding. The three are only noted when
// they are set; update_pointer makes SDL follow them.
HWND capture_window = nullptr;
bool is_clipped = false;
bool is_pointer_hidden = false;
// Where the pointer is on the screen as long as SDL tells its motions only.
POINT resting_place = {};
// Buttons that were let go while SDL heard nothing of the mouse. It takes their next press for the old one and tells its release only.
uint32_t unheard_releases = 0;
// Files of the drop that is under way.
HDROP drop = nullptr;
// The fingers on the screen, each in the place whose number it has until it is lifted. SDL counts them on and on.
struct Finger {
	SDL_TouchID screen;
	SDL_FingerID id;
	// False marks a free place, which post_touch gives to the next finger. Places aren't erased,
	// because that would change the numbers of the fingers behind them.
	bool is_down;
};
std::vector<Finger> fingers;
// Those that were held at the event that is being posted. SDL itself tells those of the last one that it has fetched.
uint32_t held_modifiers = KMOD_NONE;
// Whether what is typed goes to the input method first.
bool has_input_method = true;
// A text that came without one.
constexpr uint32_t PLAIN_TEXT = SDL_USEREVENT;

// get_virtual_key looks here after letters, digits, signs, function keys and the number pad's
// digits. The rows for signs therefore count on layouts where the key makes something else: the
// key right of L gives 0xF6 on a German keyboard, which is no sign of the list, and becomes
// VK_OEM_1 by its place.
constexpr struct {
	SDL_Scancode scancode;
	int key;
	// A key that stands in for one of the number pad, or is the right one of two.
	bool is_extended = false;
} KEYS[] = {
	{ SDL_SCANCODE_RETURN, VK_RETURN },
	{ SDL_SCANCODE_ESCAPE, VK_ESCAPE },
	{ SDL_SCANCODE_BACKSPACE, VK_BACK },
	{ SDL_SCANCODE_TAB, VK_TAB },
	{ SDL_SCANCODE_SPACE, VK_SPACE },
	{ SDL_SCANCODE_MINUS, VK_OEM_MINUS },
	{ SDL_SCANCODE_EQUALS, VK_OEM_PLUS },
	{ SDL_SCANCODE_LEFTBRACKET, VK_OEM_4 },
	{ SDL_SCANCODE_RIGHTBRACKET, VK_OEM_6 },
	{ SDL_SCANCODE_BACKSLASH, VK_OEM_5 },
	{ SDL_SCANCODE_SEMICOLON, VK_OEM_1 },
	{ SDL_SCANCODE_APOSTROPHE, VK_OEM_7 },
	{ SDL_SCANCODE_GRAVE, VK_OEM_3 },
	{ SDL_SCANCODE_COMMA, VK_OEM_COMMA },
	{ SDL_SCANCODE_PERIOD, VK_OEM_PERIOD },
	{ SDL_SCANCODE_SLASH, VK_OEM_2 },
	{ SDL_SCANCODE_NONUSBACKSLASH, VK_OEM_102 },
	{ SDL_SCANCODE_CAPSLOCK, VK_CAPITAL },
	{ SDL_SCANCODE_PRINTSCREEN, VK_SNAPSHOT, true },
	{ SDL_SCANCODE_SCROLLLOCK, VK_SCROLL },
	{ SDL_SCANCODE_PAUSE, VK_PAUSE },
	{ SDL_SCANCODE_INSERT, VK_INSERT, true },
	{ SDL_SCANCODE_HOME, VK_HOME, true },
	{ SDL_SCANCODE_PAGEUP, VK_PRIOR, true },
	{ SDL_SCANCODE_DELETE, VK_DELETE, true },
	{ SDL_SCANCODE_END, VK_END, true },
	{ SDL_SCANCODE_PAGEDOWN, VK_NEXT, true },
	{ SDL_SCANCODE_RIGHT, VK_RIGHT, true },
	{ SDL_SCANCODE_LEFT, VK_LEFT, true },
	{ SDL_SCANCODE_DOWN, VK_DOWN, true },
	{ SDL_SCANCODE_UP, VK_UP, true },
	{ SDL_SCANCODE_NUMLOCKCLEAR, VK_NUMLOCK, true },
	{ SDL_SCANCODE_KP_DIVIDE, VK_DIVIDE, true },
	{ SDL_SCANCODE_KP_MULTIPLY, VK_MULTIPLY },
	{ SDL_SCANCODE_KP_MINUS, VK_SUBTRACT },
	{ SDL_SCANCODE_KP_PLUS, VK_ADD },
	{ SDL_SCANCODE_KP_ENTER, VK_RETURN, true },
	{ SDL_SCANCODE_APPLICATION, VK_APPS, true },
	{ SDL_SCANCODE_MENU, VK_APPS, true },
	{ SDL_SCANCODE_HELP, VK_HELP },
	{ SDL_SCANCODE_SLEEP, VK_SLEEP },
	{ SDL_SCANCODE_LCTRL, VK_CONTROL },
	{ SDL_SCANCODE_RCTRL, VK_CONTROL, true },
	{ SDL_SCANCODE_LSHIFT, VK_SHIFT },
	{ SDL_SCANCODE_RSHIFT, VK_SHIFT },
	{ SDL_SCANCODE_LALT, VK_MENU },
	{ SDL_SCANCODE_RALT, VK_MENU, true },
	{ SDL_SCANCODE_MODE, VK_MENU, true },
	{ SDL_SCANCODE_LGUI, VK_LWIN, true },
	{ SDL_SCANCODE_RGUI, VK_RWIN, true },
	{ SDL_SCANCODE_MUTE, VK_VOLUME_MUTE, true },
	{ SDL_SCANCODE_AUDIOMUTE, VK_VOLUME_MUTE, true },
	{ SDL_SCANCODE_VOLUMEUP, VK_VOLUME_UP, true },
	{ SDL_SCANCODE_VOLUMEDOWN, VK_VOLUME_DOWN, true },
	{ SDL_SCANCODE_AUDIONEXT, VK_MEDIA_NEXT_TRACK, true },
	{ SDL_SCANCODE_AUDIOPREV, VK_MEDIA_PREV_TRACK, true },
	{ SDL_SCANCODE_AUDIOSTOP, VK_MEDIA_STOP, true },
	{ SDL_SCANCODE_AUDIOPLAY, VK_MEDIA_PLAY_PAUSE, true },
	{ SDL_SCANCODE_MEDIASELECT, VK_LAUNCH_MEDIA_SELECT, true },
	{ SDL_SCANCODE_MAIL, VK_LAUNCH_MAIL, true },
	{ SDL_SCANCODE_APP1, VK_LAUNCH_APP1, true },
	{ SDL_SCANCODE_APP2, VK_LAUNCH_APP2, true },
	{ SDL_SCANCODE_AC_SEARCH, VK_BROWSER_SEARCH, true },
	{ SDL_SCANCODE_AC_HOME, VK_BROWSER_HOME, true },
	{ SDL_SCANCODE_AC_BACK, VK_BROWSER_BACK, true },
	{ SDL_SCANCODE_AC_FORWARD, VK_BROWSER_FORWARD, true },
	{ SDL_SCANCODE_AC_STOP, VK_BROWSER_STOP, true },
	{ SDL_SCANCODE_AC_REFRESH, VK_BROWSER_REFRESH, true },
	{ SDL_SCANCODE_AC_BOOKMARKS, VK_BROWSER_FAVORITES, true },
};

// Keys that make characters are known by what stands on them, the others by their place. 0 for a key that Windows has no number for.
int get_virtual_key(const SDL_Keysym &p_key, bool *r_is_extended) {
	// Sign and key belong together by position, so both lists must be changed alike: the slash is
	// at index 5 and gives VK_OEM_2.
	static constexpr std::string_view SIGNS = ";=,-./`[\\]'";
	static constexpr int SIGN_KEYS[] = { VK_OEM_1, VK_OEM_PLUS, VK_OEM_COMMA, VK_OEM_MINUS, VK_OEM_PERIOD, VK_OEM_2, VK_OEM_3, VK_OEM_4,
		VK_OEM_5, VK_OEM_6, VK_OEM_7 };

	*r_is_extended = false;
	const SDL_Scancode scancode = p_key.scancode;
	// Goes by the character, so that the key at the place of Q counts as A on a French keyboard.
	// The numbers of the letter keys are those of the capitals.
	if (p_key.sym >= 'a' && p_key.sym <= 'z') {
		return p_key.sym - 'a' + 'A';
	}
	// Also where digits need the shift key.
	if (scancode >= SDL_SCANCODE_1 && scancode <= SDL_SCANCODE_0) {
		// SDL puts 0 behind 9, so it can't be reckoned from the 1 like the others.
		return scancode == SDL_SCANCODE_0 ? '0' : '1' + scancode - SDL_SCANCODE_1;
	}
	// The limit has to come before the cast to char, which would cut F2, 0x4000003B to SDL, down
	// to 0x3B, the semicolon.
	if (p_key.sym > 0 && p_key.sym < 0x80) {
		if (const size_t sign = SIGNS.find(char(p_key.sym)); sign != SIGNS.npos) {
			return SIGN_KEYS[sign];
		}
	}
	if (scancode >= SDL_SCANCODE_F1 && scancode <= SDL_SCANCODE_F12) {
		return VK_F1 + int(scancode) - SDL_SCANCODE_F1;
	}
	// A range of its own, because SDL's numbers for F13 and up don't follow on F12.
	if (scancode >= SDL_SCANCODE_F13 && scancode <= SDL_SCANCODE_F24) {
		return VK_F1 + 12 + int(scancode) - SDL_SCANCODE_F13;
	}
	if (scancode >= SDL_SCANCODE_KP_1 && scancode <= SDL_SCANCODE_KP_PERIOD) {
		// Without Num Lock they are the keys that are printed below the digits.
		static constexpr int BELOW[] = { VK_END, VK_DOWN, VK_NEXT, VK_LEFT, 0, VK_RIGHT, VK_HOME, VK_UP, VK_PRIOR, VK_INSERT, VK_DELETE };
		const int index = scancode - SDL_SCANCODE_KP_1;
		// The pad runs from 1 to 9, then 0, then the period. Key 1 has index 0 and gives (0 + 1) %
		// 10 = 1, key 0 has index 9 and gives 10 % 10 = 0.
		const int with_lock = scancode == SDL_SCANCODE_KP_PERIOD ? int(VK_DECIMAL) : VK_NUMPAD0 + (index + 1) % 10;
		// Key 5 has nothing printed below it and stays VK_NUMPAD5 in either state. r_is_extended
		// remains false here, which tells these arrows from the separate ones in the table.
		return p_key.mod & KMOD_NUM || !BELOW[index] ? with_lock : BELOW[index];
	}
	for (const auto &key : KEYS) {
		if (key.scancode == scancode) {
			*r_is_extended = key.is_extended;
			return key.key;
		}
	}
	// Other letters than Latin ones stand on keys that shortcuts call by the Latin letter beside them.
	return scancode >= SDL_SCANCODE_A && scancode <= SDL_SCANCODE_Z ? 'A' + int(scancode) - SDL_SCANCODE_A : 0;
}

// Packs what Windows tells of a key into one number: the repeat count in the low word, the
// scancode from bit 16, then the flags. SDL's own scancode is used. The A key, scancode 4, gives
// 0x00040001 when pressed, 0x40040001 when repeated and 0xC0040001 when released.
void post_key(HWND p_hwnd, const SDL_KeyboardEvent &p_event) {
	bool is_extended;
	const int key = get_virtual_key(p_event.keysym, &is_extended);
	const bool is_down = p_event.type == SDL_KEYDOWN;
	// Alt together with Ctrl is how Windows sees AltGr, which makes characters and is no menu key.
	const bool is_alt_held = p_event.keysym.mod & KMOD_ALT && !(p_event.keysym.mod & KMOD_CTRL);
	// F10 opens menus without Alt, and Alt itself is a system key on its way down, even with Ctrl
	// held.
	const bool is_system_key = is_alt_held || key == VK_F10 || (key == VK_MENU && is_down);
	LPARAM details = 1 | LPARAM(p_event.keysym.scancode & 0xFF) << 16 | LPARAM(is_extended) << 24 | LPARAM(is_alt_held) << 29;
	// Bit 30 says that the key was down before, which holds for a release as well as for a repeat.
	if (!is_down || p_event.repeat) {
		details |= LPARAM(1) << 30;
	}
	if (!is_down) {
		details |= LPARAM(1) << 31;
	}
	post_message(p_hwnd, is_down ? (is_system_key ? WM_SYSKEYDOWN : WM_KEYDOWN) : (is_system_key ? WM_SYSKEYUP : WM_KEYUP), key, details);
}

void post_text(HWND p_hwnd, const char *p_text) {
	// The right Alt key makes characters, the left one chooses from menus.
	const bool is_menu_choice = held_modifiers & KMOD_LALT && !(held_modifiers & (KMOD_RALT | KMOD_MODE | KMOD_CTRL));
	// One message for each UTF-16 unit: a character above 0xFFFF, like most emoji, arrives as two
	// messages, and the receiver has to join them.
	for (const char16_t unit : wide_text(p_text)) {
		post_message(p_hwnd, is_menu_choice ? WM_SYSCHAR : WM_CHAR, unit, 1);
	}
}

// The buttons come from the caller, but Shift and Ctrl from held_modifiers, so that they fit the
// event being posted and not a later one that SDL has fetched already.
WPARAM get_mouse_keys(uint32_t p_buttons) {
	return (p_buttons & SDL_BUTTON_LMASK ? MK_LBUTTON : 0) | (p_buttons & SDL_BUTTON_RMASK ? MK_RBUTTON : 0) |
			(p_buttons & SDL_BUTTON_MMASK ? MK_MBUTTON : 0) | (p_buttons & SDL_BUTTON_X1MASK ? MK_XBUTTON1 : 0) |
			(p_buttons & SDL_BUTTON_X2MASK ? MK_XBUTTON2 : 0) | (held_modifiers & KMOD_SHIFT ? MK_SHIFT : 0) |
			(held_modifiers & KMOD_CTRL ? MK_CONTROL : 0);
}

void post_motion(const NativeWindow *p_window, const SDL_MouseMotionEvent &p_event) {
	// In relative mode the pointer stands still, so no position is told, only how far the mouse
	// went. GetRawInputData takes the two halves apart again.
	if (SDL_GetRelativeMouseMode()) {
		// The handle is the motion itself, so that there is nothing to free.
		post_message(p_window->handle, WM_INPUT, 0, MAKELPARAM(p_event.xrel, p_event.yrel));
		return;
	}
	post_message(p_window->handle, WM_MOUSEMOVE, get_mouse_keys(p_event.state), MAKELPARAM(p_event.x, p_event.y),
			p_event.which == SDL_TOUCH_MOUSEID ? MADE_FROM_TOUCH : 0);
}

void post_button(const NativeWindow *p_window, const SDL_MouseButtonEvent &p_event) {
	// Indexed by SDL's button numbers, which start at 1 and have the middle button before the
	// right one. Both side buttons share a message.
	static constexpr UINT PRESSES[] = { 0, WM_LBUTTONDOWN, WM_MBUTTONDOWN, WM_RBUTTONDOWN, WM_XBUTTONDOWN, WM_XBUTTONDOWN };
	if (p_event.button >= std::size(PRESSES)) {
		return;
	}
	// For presses, clicks of 1, 2, 3 and 4 become press, double click, press and double click, as
	// Windows starts anew after each double click.
	const bool is_press = p_event.type == SDL_MOUSEBUTTONDOWN;
	// The press that SDL swallowed is posted first, so that the receiver doesn't get a release
	// without one. The bit is cleared before, and the inner call is a press, so this goes no
	// deeper than once.
	if (const uint32_t bit = SDL_BUTTON(p_event.button); !is_press && unheard_releases & bit) {
		unheard_releases &= ~bit;
		SDL_MouseButtonEvent press = p_event;
		press.type = SDL_MOUSEBUTTONDOWN;
		press.clicks = 1;
		post_button(p_window, press);
	}
	// Release and double click follow the press in the list of messages.
	const UINT message = PRESSES[p_event.button] + (!is_press ? 1 : p_event.clicks % 2 == 0 ? 2 : 0);
	POINT position = { p_event.x, p_event.y };
	// The event's position means nothing while the pointer is held in place. The resting place is
	// kept in screen coordinates and has to be converted to the window's.
	if (SDL_GetRelativeMouseMode()) {
		position = resting_place;
		ScreenToClient(p_window->handle, &position);
	}
	// Goes into the high word, the only place that tells the two side buttons apart.
	const WPARAM side_button = p_event.button == SDL_BUTTON_X1 ? XBUTTON1 : p_event.button == SDL_BUTTON_X2 ? XBUTTON2 : 0;
	post_message(p_window->handle, message, get_mouse_keys(SDL_GetMouseState(nullptr, nullptr)) | side_button << 16,
			MAKELPARAM(position.x, position.y), p_event.which == SDL_TOUCH_MOUSEID ? MADE_FROM_TOUCH : 0);
}

void post_wheel(const NativeWindow *p_window, const SDL_MouseWheelEvent &p_event) {
	const float direction = p_event.direction == SDL_MOUSEWHEEL_FLIPPED ? -1 : 1;
	const RECT rect = get_client_rect_on_screen(p_window);
	// Wheel messages carry screen coordinates, unlike those of motions and buttons, while SDL
	// gives the position within the window.
	const LPARAM position = MAKELPARAM(rect.left + p_event.mouseX, rect.top + p_event.mouseY);
	const WPARAM keys = get_mouse_keys(SDL_GetMouseState(nullptr, nullptr));
	const auto post = [&](UINT p_message, float p_notches) {
		// Half a notch gives 0.5 * 120 = 60, and a notch back gives -120, which is 0xFF88 in the
		// high word. An axis whose delta comes out as 0 posts nothing.
		if (const int delta = int(p_notches * direction * WHEEL_DELTA)) {
			post_message(p_window->handle, p_message, keys | WPARAM(WORD(delta)) << 16, position);
		}
	};
	post(WM_MOUSEWHEEL, p_event.preciseY);
	post(WM_MOUSEHWHEEL, p_event.preciseX);
}

void post_touch(const SDL_TouchFingerEvent &p_event) {
	// Only fingers that are down are compared, since a free place still holds the numbers of its
	// last finger. The screen counts too, as two screens may use the same finger numbers.
	auto finger = std::find_if(fingers.begin(), fingers.end(), [&](const Finger &p_finger) {
		return p_finger.is_down && p_finger.screen == p_event.touchId && p_finger.id == p_event.fingerId;
	});
	// A motion or release of a finger whose press wasn't seen has no place and is dropped.
	if (finger == fingers.end()) {
		if (p_event.type != SDL_FINGERDOWN) {
			return;
		}
		// The lowest free place comes first, a new one is added only when all are taken. With
		// fingers 0 and 1 down and 0 lifted, the next finger is 0 again, while the other remains
		// 1.
		finger = std::find_if(fingers.begin(), fingers.end(), [](const Finger &p_finger) { return !p_finger.is_down; });
		if (finger == fingers.end()) {
			finger = fingers.insert(finger, Finger());
		}
	}
	*finger = { p_event.touchId, p_event.fingerId, p_event.type != SDL_FINGERUP };
	// Looked up only after the place was updated, so that a finger lifted when its window is gone
	// still frees its place.
	const NativeWindow *window = find_window(SDL_GetWindowFromID(p_event.windowID));
	if (!window) {
		return;
	}
	const RECT rect = get_client_rect_on_screen(window);
	// Belongs to the receiver of the message from here on, who has to free it with
	// CloseTouchInputHandle.
	TOUCHINPUT *touch = new TOUCHINPUT{};
	// SDL gives the position as a fraction of the window, Windows wants hundredths of a pixel on
	// the screen. In a window from 100 to 900, 0.25 is (100 + 200) * 100 = 30000.
	touch->x = LONG((rect.left + p_event.x * (rect.right - rect.left)) * 100);
	touch->y = LONG((rect.top + p_event.y * (rect.bottom - rect.top)) * 100);
	touch->dwID = DWORD(finger - fingers.begin());
	touch->dwFlags = p_event.type == SDL_FINGERMOTION ? TOUCHEVENTF_MOVE
			: p_event.type == SDL_FINGERDOWN		  ? TOUCHEVENTF_DOWN
													  : TOUCHEVENTF_UP;
	post_message(window->handle, WM_TOUCH, 1, LPARAM(touch));
}

void post_window_event(NativeWindow *p_window, const SDL_WindowEvent &p_event) {
	const HWND hwnd = p_window->handle;
	const auto post_size = [&](WPARAM p_kind) {
		// Asked of the window, because the events for maximizing and restoring don't carry a size.
		int width;
		int height;
		SDL_GetWindowSize(p_window->sdl, &width, &height);
		post_message(hwnd, WM_SIZE, p_kind, MAKELPARAM(width, height));
	};
	switch (p_event.event) {
		case SDL_WINDOWEVENT_EXPOSED: post_message(hwnd, WM_PAINT, 0, 0); break;
		case SDL_WINDOWEVENT_MOVED: post_message(hwnd, WM_MOVE, 0, MAKELPARAM(p_event.data1, p_event.data2)); break;
		case SDL_WINDOWEVENT_SIZE_CHANGED:
			post_size(SDL_GetWindowFlags(p_window->sdl) & SDL_WINDOW_MAXIMIZED ? SIZE_MAXIMIZED : SIZE_RESTORED);
			break;
		case SDL_WINDOWEVENT_MINIMIZED: post_message(hwnd, WM_SIZE, SIZE_MINIMIZED, 0); break;
		case SDL_WINDOWEVENT_MAXIMIZED: post_size(SIZE_MAXIMIZED); break;
		case SDL_WINDOWEVENT_RESTORED: post_size(SIZE_RESTORED); break;
		case SDL_WINDOWEVENT_LEAVE:
			// Leaving is told once for each request: TrackMouseEvent sets the flag, and this
			// clears it until the next one.
			if (std::exchange(p_window->tells_leaving, false)) {
				post_message(hwnd, WM_MOUSELEAVE, 0, 0);
			}
			break;
		case SDL_WINDOWEVENT_FOCUS_GAINED:
			// Buttons that SDL still believes to be held, without those that really are. If SDL
			// has left and right as held and only the right one is, the left one remains.
			unheard_releases = SDL_GetMouseState(nullptr, nullptr) & ~SDL_GetGlobalMouseState(nullptr, nullptr);
			post_activation(hwnd, true);
			break;
		case SDL_WINDOWEVENT_FOCUS_LOST: post_activation(hwnd, false); break;
		case SDL_WINDOWEVENT_CLOSE: post_message(hwnd, WM_CLOSE, 0, 0); break;
		default: break;
	}
}

} // namespace

// SDL offers each key to the input method as long as text events are enabled, and has no texts without them. So they are enabled only
// between a key and its text, and the text goes on as another event, for SDL throws away those that it disables.
int keep_from_input_method(void *, SDL_Event *p_event) {
	const uint32_t type = p_event->type;
	// With an input method in use SDL's own handling is left as it is. The event pushed below
	// passes here as well, since its type is none of the three.
	if (has_input_method || (type != SDL_KEYDOWN && type != SDL_KEYUP && type != SDL_TEXTINPUT)) {
		return 1;
	}
	if (type == SDL_TEXTINPUT) {
		// A whole copy, so the window's number and the text go along and post_system_messages can
		// treat it like any text.
		SDL_Event text = *p_event;
		text.type = PLAIN_TEXT;
		SDL_PushEvent(&text);
	}
	const SDL_Keysym &key = p_event->key.keysym;
	// The type is checked first because a text event has no key to look at. Keys that make no
	// character carry the mask, and so do those of the number pad, which do make some and are let
	// in by their place.
	const bool is_typed = type == SDL_KEYDOWN &&
			(!(key.sym & SDLK_SCANCODE_MASK) || (key.scancode >= SDL_SCANCODE_KP_DIVIDE && key.scancode <= SDL_SCANCODE_KP_PERIOD));
	SDL_EventState(SDL_TEXTINPUT, is_typed ? SDL_ENABLE : SDL_DISABLE);
	// The text itself is dropped, as its copy is already in the queue. Keys go on.
	return type != SDL_TEXTINPUT;
}

void post_system_messages() {
	for (SDL_Event event; SDL_PollEvent(&event);) {
		if (event.type == SDL_FINGERDOWN || event.type == SDL_FINGERUP || event.type == SDL_FINGERMOTION) {
			// Comes before the search for a window, because post_touch has to follow fingers even
			// when there is none.
			post_touch(event.tfinger);
			continue;
		}
		if (event.type == SDL_JOYDEVICEADDED || event.type == SDL_JOYDEVICEREMOVED) {
			post_to_all(WM_DEVICECHANGE);
			continue;
		}
		if (event.type == SDL_KEYDOWN || event.type == SDL_KEYUP) {
			// Set before anything is posted for the key, and kept for the text and mouse events
			// after it, which don't tell the modifiers themselves.
			held_modifiers = event.key.keysym.mod;
		}
		// The events of windows, keys and mouse begin alike.
		NativeWindow *window = event.type == SDL_DROPFILE || event.type == SDL_DROPCOMPLETE || event.type == SDL_DROPBEGIN
				? find_window(SDL_GetWindowFromID(event.drop.windowID))
				: find_window(SDL_GetWindowFromID(event.window.windowID));
		// Handled before the check for a window, since the path has to be freed in any case. A
		// drop comes as one event for each file, and they are gathered until SDL tells that it is
		// complete.
		if (event.type == SDL_DROPFILE) {
			if (!drop) {
				drop = new HDROP__;
			}
			drop->files.push_back(wide_text(event.drop.file));
			SDL_free(event.drop.file);
			continue;
		}
		if (!window) {
			continue;
		}
		if (event.type == PLAIN_TEXT) {
			post_text(window->handle, event.text.text);
			continue;
		}
		switch (event.type) {
			case SDL_WINDOWEVENT: post_window_event(window, event.window); break;
			case SDL_KEYDOWN:
			case SDL_KEYUP: post_key(window->handle, event.key); break;
			case SDL_TEXTINPUT: post_text(window->handle, event.text.text); break;
			case SDL_MOUSEMOTION: post_motion(window, event.motion); break;
			case SDL_MOUSEBUTTONDOWN:
			case SDL_MOUSEBUTTONUP: post_button(window, event.button); break;
			case SDL_MOUSEWHEEL: post_wheel(window, event.wheel); break;
			case SDL_DROPCOMPLETE:
				if (drop) {
					// The list passes to the receiver, who ends it with DragFinish. Clearing drop
					// makes the next file start a new list.
					post_message(window->handle, WM_DROPFILES, WPARAM(std::exchange(drop, nullptr)), 0);
				}
				break;
			default: break;
		}
	}
	// Also those that it tells without an event, like some that were held before the window got the keyboard.
	held_modifiers = SDL_GetModState();
}

BOOL GetCursorPos(POINT *lpPoint) {
	if (SDL_GetRelativeMouseMode()) {
		*lpPoint = resting_place;
		return TRUE;
	}
	int x = 0;
	int y = 0;
	// Over one of our windows the position is the one SDL has from its events, moved by the
	// window's corner. The desktop is asked only when the pointer is elsewhere.
	if (const NativeWindow *window = find_window(SDL_GetMouseFocus())) {
		SDL_GetMouseState(&x, &y);
		const RECT rect = get_client_rect_on_screen(window);
		*lpPoint = { rect.left + x, rect.top + y };
		return TRUE;
	}
	if (!SDL_WasInit(SDL_INIT_VIDEO)) {
		return FALSE;
	}
	SDL_GetGlobalMouseState(&x, &y);
	*lpPoint = { x, y };
	return TRUE;
}

BOOL SetCursorPos(int X, int Y) {
	// Moving the pointer needs the display's server, so nothing is tried once it is gone.
	if (is_display_lost()) {
		return FALSE;
	}
	if (SDL_GetRelativeMouseMode()) {
		// Only noted while the mouse is relative. update_pointer puts the pointer there when that
		// mode ends.
		resting_place = { X, Y };
		return TRUE;
	}
	if (const NativeWindow *window = find_window(SDL_GetMouseFocus())) {
		const RECT rect = get_client_rect_on_screen(window);
		SDL_WarpMouseInWindow(window->sdl, X - rect.left, Y - rect.top);
		return TRUE;
	}
	return SDL_WasInit(SDL_INIT_VIDEO) && SDL_WarpMouseGlobal(X, Y) == 0;
}

BOOL ClientToScreen(HWND hWnd, POINT *lpPoint) {
	const NativeWindow *window = find_window(hWnd);
	if (window) {
		const RECT rect = get_client_rect_on_screen(window);
		*lpPoint = { lpPoint->x + rect.left, lpPoint->y + rect.top };
	}
	return window != nullptr;
}

BOOL ScreenToClient(HWND hWnd, POINT *lpPoint) {
	const NativeWindow *window = find_window(hWnd);
	if (window) {
		const RECT rect = get_client_rect_on_screen(window);
		*lpPoint = { lpPoint->x - rect.left, lpPoint->y - rect.top };
	}
	return window != nullptr;
}

// Of all rectangles only a window's own is ever asked for, and SDL keeps the pointer in the window that has the capture.
BOOL ClipCursor(const RECT *lpRect) {
	// Only whether there is a rectangle matters, and update_pointer passes it on to SDL.
	is_clipped = lpRect != nullptr;
	return TRUE;
}

HWND SetCapture(HWND hWnd) { return std::exchange(capture_window, hWnd); }

BOOL ReleaseCapture() {
	capture_window = nullptr;
	return TRUE;
}

void forget_capture(HWND p_hwnd) {
	// Another window may have taken the capture meanwhile, and that one must keep it.
	if (capture_window == p_hwnd) {
		capture_window = nullptr;
	}
}

void set_pointer_hidden(bool p_is_hidden) { is_pointer_hidden = p_is_hidden; }

void update_pointer() {
	// A program that holds the pointer in its window, hides it and has the capture wants motions
	// without an end at the screen's edge. If one of the three is missing, the mouse is an
	// ordinary pointer.
	const bool is_relative = is_clipped && is_pointer_hidden && capture_window;
	if (is_relative && !SDL_GetRelativeMouseMode()) {
		// Must come before the mode is switched on, for in relative mode GetCursorPos returns the
		// resting place itself.
		GetCursorPos(&resting_place);
		SDL_SetRelativeMouseMode(SDL_TRUE);
	} else if (!is_relative && SDL_GetRelativeMouseMode()) {
		// Must come before SetCursorPos, which would otherwise only note the place and not move
		// the pointer.
		SDL_SetRelativeMouseMode(SDL_FALSE);
		SetCursorPos(resting_place.x, resting_place.y);
	}
	if (!is_relative) {
		SDL_ShowCursor(is_pointer_hidden ? SDL_DISABLE : SDL_ENABLE);
		// Clipping without the relative mode is a grab by the window that has the keyboard. It is
		// set only when it differs, so this can be called again and again.
		if (SDL_Window *window = SDL_GetKeyboardFocus(); window && is_clipped != bool(SDL_GetWindowMouseGrab(window))) {
			SDL_SetWindowMouseGrab(window, is_clipped ? SDL_TRUE : SDL_FALSE);
		}
	}
}

BOOL TrackMouseEvent(TRACKMOUSEEVENT *lpEventTrack) {
	NativeWindow *window = find_window(lpEventTrack->hwndTrack);
	if (window) {
		window->tells_leaving = true;
	}
	return window != nullptr;
}

// Nothing to register, since post_motion sends raw motions whenever the mouse is relative.
BOOL RegisterRawInputDevices(const RAWINPUTDEVICE *pRawInputDevices, UINT uiNumDevices, UINT cbSize) { return TRUE; }

UINT GetRawInputData(HRAWINPUT hRawInput, UINT uiCommand, void *pData, UINT *pcbSize, UINT cbSizeHeader) {
	// Called without a buffer first, it tells the size to provide; then with one, it returns the
	// bytes written. UINT(-1) stands for a buffer that is too small.
	if (!pData) {
		*pcbSize = sizeof(RAWINPUT);
		return 0;
	}
	if (*pcbSize < sizeof(RAWINPUT)) {
		return UINT(-1);
	}
	const LPARAM motion = LPARAM(hRawInput);
	RAWINPUT *input = static_cast<RAWINPUT *>(pData);
	*input = {};
	input->header = { RIM_TYPEMOUSE, sizeof(RAWINPUT), nullptr, 0 };
	input->data.mouse.usFlags = MOUSE_MOVE_RELATIVE;
	// The halves have to be read as signed: a motion of -3 and 2 was packed as 0x0002FFFD, and
	// 0xFFFD becomes -3 again.
	input->data.mouse.lLastX = int16_t(LOWORD(motion));
	input->data.mouse.lLastY = int16_t(HIWORD(motion));
	return sizeof(RAWINPUT);
}

BOOL RegisterTouchWindow(HWND hwnd, DWORD ulFlags) { return TRUE; }

BOOL GetTouchInputInfo(HTOUCHINPUT hTouchInput, UINT cInputs, TOUCHINPUT *pInputs, int cbSize) {
	// Each message brings a single touch, so one is all that can be asked for. It is copied, and
	// the handle remains to be closed.
	if (!hTouchInput || cInputs != 1) {
		return FALSE;
	}
	*pInputs = *reinterpret_cast<const TOUCHINPUT *>(hTouchInput);
	return TRUE;
}

BOOL CloseTouchInputHandle(HTOUCHINPUT hTouchInput) {
	// Frees what post_touch allocated, so a handle may be closed only once.
	delete reinterpret_cast<TOUCHINPUT *>(hTouchInput);
	return TRUE;
}

void DragAcceptFiles(HWND hWnd, BOOL fAccept) {
	// Dropped texts have nobody to go to.
	SDL_EventState(SDL_DROPTEXT, SDL_IGNORE);
	// SDL has one switch for the whole program, so the last call counts for all windows.
	SDL_EventState(SDL_DROPFILE, fAccept ? SDL_ENABLE : SDL_IGNORE);
}

UINT DragQueryFileW(HDROP hDrop, UINT iFile, LPWSTR lpszFile, UINT cch) {
	// An index of 0xFFFFFFFF asks for the number of files; others past the end give 0.
	if (iFile >= hDrop->files.size()) {
		return iFile == 0xFFFFFFFF ? UINT(hDrop->files.size()) : 0;
	}
	const std::u16string &file = hDrop->files[iFile];
	if (!lpszFile) {
		return UINT(file.size());
	}
	// cch includes the closing zero, so a size of 10 holds 9 units and a longer path is cut. The
	// lengths returned don't count the zero.
	const size_t length = file.copy(lpszFile, cch - 1);
	lpszFile[length] = 0;
	return UINT(length);
}

void DragFinish(HDROP hDrop) { delete hDrop; }

short GetKeyState(int nVirtKey) {
	const SDL_Keymod modifiers = SDL_GetModState();
	const bool is_held = (nVirtKey == VK_SHIFT && modifiers & KMOD_SHIFT) || (nVirtKey == VK_CONTROL && modifiers & KMOD_CTRL) ||
			(nVirtKey == VK_MENU && modifiers & KMOD_ALT);
	// The high bit makes the result negative, which is how callers test for a held key. Keys other
	// than these three count as not held.
	return is_held ? short(0x8000) : 0;
}

BOOL GetKeyboardLayoutNameA(char *pwszKLID) {
	if (!SDL_WasInit(SDL_INIT_VIDEO)) {
		return FALSE;
	}
	// SDL has no name for the layout, so it is told by what two places make: A at the place of Q
	// is French, an apostrophe there is Dvorak, Z at the place of Y is German, and anything else
	// counts as US. The buffer needs 9 bytes.
	const SDL_Keycode q = SDL_GetKeyFromScancode(SDL_SCANCODE_Q);
	const SDL_Keycode y = SDL_GetKeyFromScancode(SDL_SCANCODE_Y);
	strcpy(pwszKLID, q == 'a' ? "0000040C" : q == '\'' ? "00010409" : y == 'z' ? "00000407" : "00000409");
	return TRUE;
}

int LCIDToLocaleName(DWORD Locale, LPWSTR lpName, int cchName, DWORD dwFlags) {
	// Knows the languages that GetKeyboardLayoutNameA can give, whose numbers end in 040C, 0407 or
	// 0409. The length returned includes the zero, so it is 6 for each.
	const std::u16string_view name = Locale == 0x40C ? u"fr-FR" : Locale == 0x407 ? u"de-DE" : u"en-US";
	lpName[name.copy(lpName, cchName - 1)] = 0;
	return int(name.size()) + 1;
}

// The window's handle stands for its input context as well, so there is nothing to release.
HIMC ImmGetContext(HWND hWnd) { return find_window(hWnd) ? HIMC(hWnd) : nullptr; }

BOOL ImmReleaseContext(HWND hWnd, HIMC hIMC) { return TRUE; }

HIMC ImmAssociateContext(HWND hWnd, HIMC hIMC) {
	// Fields ask for it again and again.
	if (has_input_method != (hIMC != nullptr)) {
		has_input_method = hIMC;
		// Stopping also disables SDL's text events; from then on keep_from_input_method enables
		// them for single keys. Starting hands all keys to the input method again.
		has_input_method ? SDL_StartTextInput() : SDL_StopTextInput();
	}
	return HIMC(hWnd);
}

BOOL ImmSetCompositionWindow(HIMC hIMC, COMPOSITIONFORM *lpCompForm) {
	// The place of the caret, where the input method shows its suggestions. One pixel is enough to
	// mark it.
	const SDL_Rect rect = { lpCompForm->ptCurrentPos.x, lpCompForm->ptCurrentPos.y, 1, 1 };
	SDL_SetTextInputRect(&rect);
	return TRUE;
}
