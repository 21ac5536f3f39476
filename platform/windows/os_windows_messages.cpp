// What the window system tells, as input events and notifications.
#include "core/engine/main_loop.h"
#include "core/input/input_codes.h"
#include "core/input/input_default.h"
#include "core/input/keyboard.h"
#include "main/main.h"
#include "platform/windows/joypad_windows.h"
#include "platform/windows/key_mapping_windows.h"
#include "platform/windows/os_windows.h"
#include "servers/visual/companion_memory.h"

#include <unistd.h>
#include <utility>

// The words of a message's parameter are signed: windows and pointer may be left of the first screen.
static Vector2 get_point(LPARAM p_lparam) { return Vector2(int16_t(LOWORD(p_lparam)), int16_t(HIWORD(p_lparam))); }

// ScreenToClient works on whole pixels, so fractions are cut off before the conversion. A point
// left of or above the client area comes back negative.
static Vector2 to_client(HWND p_hwnd, const Vector2 &p_screen_position) {
	POINT point = { LONG(p_screen_position.x), LONG(p_screen_position.y) };
	ScreenToClient(p_hwnd, &point);
	return Vector2(point.x, point.y);
}

// Mouse messages that the system makes from touches are double when touches play the mouse anyway.
static bool is_double_of_touch(const InputDefault *p_input) {
	// The mask keeps bits 8 to 31 alone, so a value whose sign was extended to 64 bits compares
	// the same as a 32-bit one.
	const LPARAM info = GetMessageExtraInfo();
	return p_input->is_mouse_from_touch_emulated() && (info & 0xFFFFFF00) == 0xFF515700 && info & 0x80;
}

// Windows wants a plain function, so this finds the object and hands the message on. Messages that
// come while there is no singleton get the default treatment.
LRESULT OS_Windows::window_procedure(HWND p_hwnd, UINT p_message, WPARAM p_wparam, LPARAM p_lparam) {
	OS_Windows *os = static_cast<OS_Windows *>(get_singleton());
	return os ? os->WndProc(p_hwnd, p_message, p_wparam, p_lparam) : DefWindowProcW(p_hwnd, p_message, p_wparam, p_lparam);
}

void OS_Windows::_notify_main_loop(int p_notification) {
	if (main_loop) {
		main_loop->notification(p_notification);
	}
}

// Shared by closing the main window, the end of the session and Alt+F4 with a captured mouse. The
// main loop is notified first; in XR mode the closed status is written even when there is no main
// loop.
void OS_Windows::_request_quit() {
	_notify_main_loop(MainLoop::NOTIFICATION_WM_QUIT_REQUEST);
	if (get_xr_mode()) {
		TanoruSharedMemory::get_singleton()->write_closed_status();
	}
}

void OS_Windows::_end_session() {
	// MIN lets the deadline only move closer, so a second message about the end can't prolong it.
	// The factor is 64 bits wide because microseconds would soon overflow an int.
	last_moment = MIN(last_moment, get_ticks_usec() + END_PATIENCE_SECONDS * uint64_t(1000000));
	_request_quit();
}

void OS_Windows::_accumulate(const Ref<InputEvent> &p_event) {
	if (main_loop) {
		input->accumulate_input_event(p_event);
	}
}

// While one window takes the input, events that arrive at another carry an empty RID instead of
// that window's own. Without an input window the receiving window's RID is used.
RID OS_Windows::_get_event_window(const HVKWindowInfo &p_window) const {
	return input_window.is_null() || input_window == p_window.rid ? p_window.rid : RID();
}

// There are three ways out: `return 0` or `is_done` when a message is dealt with, `break` for the
// system's default after our own work, and `pass_on()` for messages not listed here, which a
// host's procedure gets if there is one.
LRESULT OS_Windows::WndProc(HWND p_hwnd, UINT p_message, WPARAM p_wparam, LPARAM p_lparam) {
	const auto pass_on = [&]() {
		return host_window_proc ? CallWindowProcW(host_window_proc, p_hwnd, p_message, p_wparam, p_lparam)
								: DefWindowProcW(p_hwnd, p_message, p_wparam, p_lparam);
	};
	// A window tells things before it has a record, and after.
	HVKWindowInfo *found = _find_window(p_hwnd);
	// While `process_and_drop_events` runs, messages still reach the system or the host, but leave
	// no trace in the input state here.
	if (drop_events || !found) {
		return pass_on();
	}
	HVKWindowInfo &window = *found;

	bool is_done = false;
	switch (p_message) {
		case WM_MOVE:
			// The system parks a minimized window far off the screens and reports that as a move.
			// Storing it would lose the position to return to.
			if (!IsIconic(p_hwnd)) {
				window.last_pos = get_point(p_lparam);
			}
			break;
		// Sizes are unsigned, so the words are taken as they are and not through `get_point`,
		// which would make a width above 32767 negative.
		case WM_SIZE: _on_size(window, p_wparam, Vector2(LOWORD(p_lparam), HIWORD(p_lparam))); break;
		case WM_ACTIVATE:
			_on_activate(window, p_wparam);
			pen_tablet.enable_wintab(LOWORD(p_wparam));
			// The default procedure would set the keyboard focus here. `_on_activate` does that
			// itself when there is a main loop.
			return 0;
		// The system may have dropped the cursor's confinement while another window had the focus,
		// so the current mode is applied again.
		case WM_SETFOCUS: _set_mouse_mode_impl(mouse_mode); break;
		case WM_KILLFOCUS: _on_kill_focus(); break;
		case WM_PAINT: Main::force_redraw(); break;
		case WM_CLOSE:
			if (found != &main_window) {
				_close_extra_window(found);
			} else if (main_loop) {
				_request_quit();
				// Returning here keeps the default procedure from destroying the window at once;
				// the main loop has been notified and still needs it.
				return 0;
			}
			break;
		case WM_ENDSESSION:
			if (found == &main_window) {
				// Whoever waits for an answer of the display waits for ever.
				alarm(2 * END_PATIENCE_SECONDS);
				_end_session();
			}
			return 0;
		case WM_SETCURSOR:
			// Over the frame the default procedure picks the cursor, such as the arrows for
			// resizing.
			if (LOWORD(p_lparam) != HTCLIENT) {
				break;
			}
			if (mouse_mode == MOUSE_MODE_HIDDEN || mouse_mode == MOUSE_MODE_CAPTURED) {
				_hide_cursor();
			} else if (hidden_cursor) {
				// A cursor was hidden earlier and the mode shows it again, so the shape is set
				// anew. Clearing `hidden_cursor` makes this happen once and not at every move.
				_reapply_cursor_shape();
				hidden_cursor = nullptr;
			}
			break;
		case WM_GETMINMAXINFO: is_done = _on_size_limits(window, reinterpret_cast<MINMAXINFO *>(p_lparam)); break;
		// The break matters: the default procedure has to see WM_INPUT too, as it cleans up after
		// it.
		case WM_INPUT: _on_raw_input(window, HRAWINPUT(p_lparam)); break;
		case WM_KEYDOWN:
		case WM_KEYUP:
		case WM_SYSKEYDOWN:
		case WM_SYSKEYUP:
		case WM_CHAR: _on_key(window, p_message, p_wparam, p_lparam); break;
		case WM_SYSCOMMAND:
			// No screen saver while the player runs, and no menu that would wait for keys.
			is_done = p_wparam == SC_SCREENSAVE || p_wparam == SC_MONITORPOWER || (p_wparam == SC_KEYMENU && p_lparam <= 0xFFFF);
			break;
		case WM_TIMER:
			// The run loop stands still while a window is moved.
			if (p_wparam == move_timer_id) {
				process_key_events();
				// Messages can be dispatched from within an iteration, and a second one must not
				// start inside it.
				if (!Main::is_iterating()) {
					Main::iteration();
				}
			}
			break;
		case WM_MOUSEMOVE: is_done = _on_mouse_move(window, p_wparam, get_point(p_lparam)); break;
		case WM_LBUTTONDOWN:
		case WM_LBUTTONUP:
		case WM_LBUTTONDBLCLK:
		case WM_RBUTTONDOWN:
		case WM_RBUTTONUP:
		case WM_RBUTTONDBLCLK:
		case WM_MBUTTONDOWN:
		case WM_MBUTTONUP:
		case WM_MBUTTONDBLCLK:
		case WM_MOUSEWHEEL:
		case WM_XBUTTONDOWN:
		case WM_XBUTTONUP:
		case WM_XBUTTONDBLCLK:
		case WM_MOUSEHWHEEL: is_done = _on_mouse_button(window, p_message, p_wparam, get_point(p_lparam)); break;
		case WM_DEVICECHANGE:
			if (joypad) {
				joypad->probe_joypads();
			}
			break;
		case WM_ENTERSIZEMOVE:
			// While the system runs its own loop for moving or sizing, releases may not arrive
			// here, so held inputs are let go beforehand.
			input->release_held_inputs();
			move_timer_id = SetTimer(p_hwnd, 1, 10, nullptr);
			break;
		case WM_EXITSIZEMOVE: KillTimer(p_hwnd, move_timer_id); break;
		case WM_DROPFILES: _on_drop_files(HDROP(p_wparam)); break;
		case WM_TOUCH: is_done = _on_touch(window, LOWORD(p_wparam), HTOUCHINPUT(p_lparam)); break;
		case WM_POINTERUPDATE: is_done = _on_pointer_update(window, p_wparam, get_point(p_lparam)); break;
		case WM_POINTERENTER:
			is_done = !_is_raw_captured() && pen_tablet.is_pen(LOWORD(p_wparam));
			if (is_done) {
				pen_tablet.set_pen_in_range(true);
			}
			break;
		case WM_POINTERLEAVE: pen_tablet.set_pen_in_range(false); return 0;
		case WT_PACKET:
			// Tablet packets count only while Wintab is the active source; otherwise the pen is
			// read from the pointer messages and would be reported twice.
			is_done = pen_tablet.is_wintab_active();
			if (is_done) {
				_on_tablet_packet(window, UINT(p_wparam));
			}
			break;
		case WT_PROXIMITY:
		case WT_CSRCHANGE:
			is_done = pen_tablet.is_wintab_active();
			if (is_done) {
				pen_tablet.read_axes();
			}
			break;
		case WM_MOUSELEAVE: _on_mouse_leave(window); break;
		// The procedure of a host never gets these.
		case WM_INPUTLANGCHANGEREQUEST:
		case WM_COMMAND: break;
		default: return pass_on();
	}
	return is_done ? 0 : DefWindowProcW(p_hwnd, p_message, p_wparam, p_lparam);
}

// A minimized window keeps its last client size. The size in `mode` is what the window has when it
// isn't fullscreen, so it is left alone in fullscreen and for an empty area.
void OS_Windows::_on_size(HVKWindowInfo &r_window, WPARAM p_kind, const Vector2 &p_size) {
	r_window.minimized = p_kind == SIZE_MINIMIZED;
	r_window.maximized = p_kind == SIZE_MAXIMIZED;
	if (r_window.minimized) {
		return;
	}
	r_window.client_size = p_size;
	if (!r_window.mode.fullscreen && p_size.x > 0 && p_size.y > 0) {
		r_window.mode.width = p_size.x;
		r_window.mode.height = p_size.y;
	}
}

void OS_Windows::_on_activate(HVKWindowInfo &r_window, WPARAM p_state) {
	const HWND hwnd = r_window.hwnd;
	r_window.minimized = HIWORD(p_state) != 0;
	if (!main_loop) {
		return;
	}
	// After Alt+Tab the release of Alt goes to another window. Both memories are cleared in either
	// direction, or Alt would seem held from then on.
	alt_mem = false;
	gr_mem = false;
	if (LOWORD(p_state) == WA_INACTIVE) {
		input->release_held_inputs();
		main_loop->notification(MainLoop::NOTIFICATION_WM_FOCUS_OUT);
		// Only now, when no control waits for them any more, so that nothing is clicked.
		_release_mouse_buttons(r_window);
		window_focused = false;
		return;
	}
	main_loop->notification(MainLoop::NOTIFICATION_WM_FOCUS_IN);
	// The finger that played the mouse may have been lifted meanwhile.
	input->release_touch_emulated_mouse();
	window_focused = true;
	shift_mem = false;
	control_mem = false;
	// SetFocus does nothing for a window that has the focus already. Taking it away first makes
	// sure WM_SETFOCUS arrives, which applies the mouse mode again.
	SetFocus(nullptr);
	SetFocus(hwnd);
}

void OS_Windows::_on_kill_focus() {
	ReleaseCapture();
	// `_touch_event` erases the finger from `touch_state`, so the loop walks over a copy. Lifts
	// that the system reports later find no entry and are ignored there.
	const Map<int, Vector2> held = touch_state;
	for (const Map<int, Vector2>::Element *E = held.front(); E; E = E->next()) {
		_touch_event(false, E->get().x, E->get().y, E->key());
	}
}

bool OS_Windows::_on_size_limits(const HVKWindowInfo &p_window, MINMAXINFO *r_limits) {
	if (!p_window.mode.resizable || p_window.mode.fullscreen) {
		return false;
	}
	RECT rect = {};
	GetWindowRect(p_window.hwnd, &rect);
	// The system's limits are for the whole window, ours for its client area. With a window of 816
	// x 639 around a client area of 800 x 600 the decoration is 16 x 39, so a minimum of 640 x 480
	// becomes 656 x 519. A zero vector means no limit.
	const Vector2 decoration = Vector2(rect.right - rect.left, rect.bottom - rect.top) - _get_window_client_size(p_window);
	const Vector2 &min_size = p_window.window_min_size;
	if (min_size != Vector2()) {
		r_limits->ptMinTrackSize = { LONG(min_size.x + decoration.x), LONG(min_size.y + decoration.y) };
	}
	if (max_size != Vector2()) {
		r_limits->ptMaxTrackSize = { LONG(max_size.x + decoration.x), LONG(max_size.y + decoration.y) };
	}
	return true;
}

void OS_Windows::_on_drop_files(HDROP p_drop) {
	Vector<String> files;
	// With this index the function returns the number of files instead of a name.
	const UINT count = DragQueryFileW(p_drop, 0xFFFFFFFF, nullptr, 0);
	for (UINT i = 0; i < count; ++i) {
		WCHAR name[4096];
		DragQueryFileW(p_drop, i, name, std::size(name));
		files.push_back(name);
	}
	// Frees the memory of the drop, so it has to come after the last query, and also when there is
	// no main loop to tell.
	DragFinish(p_drop);
	if (main_loop && !files.empty()) {
		main_loop->drop_files(files, 0);
	}
}

// The mouse.

void OS_Windows::_hide_cursor() {
	// SetCursor returns the cursor that was shown before, which is null once it is hidden. The
	// first one is kept, and a non-null value tells WM_SETCURSOR that there is something to show
	// again.
	const HCURSOR shown = SetCursor(nullptr);
	if (!hidden_cursor) {
		hidden_cursor = shown;
	}
}

// CURSOR_MAX takes the place of the current shape first, so that the same shape counts as a change
// and is really set.
void OS_Windows::_reapply_cursor_shape() { set_cursor_shape(std::exchange(cursor_shape, CURSOR_MAX)); }

void OS_Windows::_on_mouse_leave(HVKWindowInfo &r_window) {
	// The pointer may come back anywhere. The next motion then starts from its own position, with
	// no jump across the window as its relative part.
	old_invalid = true;
	r_window.outside = true;
	if (mouse_mode != MOUSE_MODE_CAPTURED) {
		_notify_main_loop(MainLoop::NOTIFICATION_WM_MOUSE_EXIT);
	}
}

void OS_Windows::_on_mouse_enter(HVKWindowInfo &r_window) {
	if (!std::exchange(r_window.outside, false)) {
		return;
	}
	// The system reports leaving once per request, so it is asked again at every entry. Without
	// this WM_MOUSELEAVE would come just the first time.
	TRACKMOUSEEVENT tracking = { sizeof(TRACKMOUSEEVENT), TME_LEAVE, r_window.hwnd, HOVER_DEFAULT };
	TrackMouseEvent(&tracking);
	_reapply_cursor_shape();
	if (mouse_mode != MOUSE_MODE_CAPTURED) {
		_notify_main_loop(MainLoop::NOTIFICATION_WM_MOUSE_ENTER);
	}
}

bool OS_Windows::_on_mouse_move(HVKWindowInfo &r_window, WPARAM p_keys, const Vector2 &p_position) {
	// The same movement also arrives as a pointer message from a pen, as raw input when captured,
	// or as a touch. Taking it here too would double it.
	if (pen_tablet.is_pen_in_range() || _is_raw_captured() || is_double_of_touch(input)) {
		return false;
	}
	_on_mouse_enter(r_window);
	// Comes before the pressure and tilt are read below, so that they match this message's left
	// button.
	pen_tablet.follow_mouse(p_keys & MK_LBUTTON);
	Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
	motion->hvk_set_win_rid(_get_event_window(r_window));
	motion->set_control(p_keys & MK_CONTROL);
	motion->set_shift(p_keys & MK_SHIFT);
	motion->set_pressure(pen_tablet.get_pressure());
	motion->set_tilt(pen_tablet.get_tilt());
	motion->set_position(p_position);
	return _send_motion(r_window, motion);
}

// A pen tells nothing of the keyboard.
static Ref<InputEventMouseMotion> make_pen_motion(float p_pressure, const Vector2 &p_tilt, const Vector2 &p_position) {
	Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
	// The high bit of the state means that the key is down, which makes the value negative.
	motion->set_control(GetKeyState(VK_CONTROL) < 0);
	motion->set_shift(GetKeyState(VK_SHIFT) < 0);
	motion->set_pressure(p_pressure);
	motion->set_tilt(p_tilt);
	motion->set_position(p_position);
	return motion;
}

bool OS_Windows::_on_pointer_update(HVKWindowInfo &r_window, WPARAM p_pointer, const Vector2 &p_position) {
	float pressure;
	Vector2 tilt;
	if (_is_raw_captured() || is_double_of_touch(input) ||
			!pen_tablet.read_pen(LOWORD(p_pointer), HIWORD(p_pointer) & POINTER_MESSAGE_FLAG_FIRSTBUTTON, &pressure, &tilt)) {
		return false;
	}
	_on_mouse_enter(r_window);
	const Ref<InputEventMouseMotion> motion = make_pen_motion(pressure, tilt, to_client(r_window.hwnd, p_position));
	motion->hvk_set_win_rid(_get_event_window(r_window));
	_send_motion(r_window, motion);
	// For an unhandled pointer message the default procedure may make mouse messages, so the
	// movement would come a second time.
	return true;
}

void OS_Windows::_on_tablet_packet(const HVKWindowInfo &p_window, UINT p_serial) {
	POINT cursor = {};
	// The packet gives pressure and tilt; the position is where the system has put the cursor, in
	// screen coordinates.
	if (pen_tablet.read_packet(p_serial) && GetCursorPos(&cursor)) {
		_send_motion(p_window,
				make_pen_motion(pen_tablet.get_pressure(), pen_tablet.get_tilt(), to_client(p_window.hwnd, Vector2(cursor.x, cursor.y))));
	}
}

// What a motion is by its position. A captured pointer is put back into the middle; true when it only got there.
bool OS_Windows::_send_motion(const HVKWindowInfo &p_window, const Ref<InputEventMouseMotion> &p_motion) {
	const Vector2 position = p_motion->get_position();
	if (mouse_mode == MOUSE_MODE_CAPTURED) {
		const Vector2 middle = p_window.get_middle();
		// Captured motion is measured from the middle. With the middle at (400, 300) and the
		// pointer at (407, 298), the relative part is (7, -2). Moving the cursor back causes
		// another message at (400, 300), which ends here and sends no event.
		old_x = middle.x;
		old_y = middle.y;
		if (position == middle) {
			return true;
		}
		_move_cursor(p_window, middle);
	}
	input->update_mouse_position(position);
	if (std::exchange(old_invalid, false)) {
		old_x = position.x;
		old_y = position.y;
	}
	p_motion->set_alt(alt_mem);
	p_motion->set_button_mask(last_button_state);
	p_motion->set_global_position(position);
	p_motion->set_speed(input->get_last_mouse_speed());
	p_motion->set_relative(position - Vector2(old_x, old_y));
	old_x = position.x;
	old_y = position.y;
	_accumulate(p_motion);
	return false;
}

void OS_Windows::_on_raw_input(const HVKWindowInfo &p_window, HRAWINPUT p_input) {
	if (!_is_raw_captured()) {
		return;
	}
	RAWINPUT raw;
	UINT size = sizeof(raw);
	// A mouse report fills the whole structure, whereas a keyboard's is shorter. Anything of
	// another size or kind is left alone.
	if (GetRawInputData(p_input, RID_INPUT, &raw, &size, sizeof(RAWINPUTHEADER)) != sizeof(raw) || raw.header.dwType != RIM_TYPEMOUSE) {
		return;
	}
	// The pointer is held at its place, since the movement is taken from the device and not from
	// the cursor. The events therefore report the middle of the window as their position.
	SetCursorPos(captured_cursor_pos.x, captured_cursor_pos.y);
	const Vector2 middle = p_window.get_middle();
	input->update_mouse_position(middle);

	const RAWMOUSE &mouse = raw.data.mouse;
	Vector2 relative(mouse.lLastX, mouse.lLastY);
	if (mouse.usFlags & MOUSE_MOVE_ABSOLUTE) {
		// Of 65536 steps over all screens.
		const double width = GetSystemMetrics(SM_CXVIRTUALSCREEN);
		const double height = GetSystemMetrics(SM_CYVIRTUALSCREEN);
		// Scales the device's steps to pixels, less one, and adds the left or top edge of all
		// screens, which is negative with a screen left of or above the first. With a width of
		// 2048 and an edge of 0, step 32768 becomes (32768 - 32) * 2048 / 65536 = 1023.
		const Vector2 on_screen(int((mouse.lLastX - 65536.0 / width) * width / 65536.0 + GetSystemMetrics(SM_XVIRTUALSCREEN)),
				int((mouse.lLastY - 65536.0 / height) * height / 65536.0 + GetSystemMetrics(SM_YVIRTUALSCREEN)));
		const Vector2 position = to_client(p_window.hwnd, on_screen);
		relative = position - Vector2(old_x, old_y);
		old_x = position.x;
		old_y = position.y;
	}
	// Reports of buttons alone carry no movement, and are no motion.
	if (relative == Vector2()) {
		return;
	}
	Ref<InputEventMouseMotion> motion(memnew(InputEventMouseMotion));
	motion->hvk_set_win_rid(_get_event_window(p_window));
	// Raw input says nothing about modifier keys, so those remembered by `_on_key` are used.
	motion->set_control(control_mem);
	motion->set_shift(shift_mem);
	motion->set_alt(alt_mem);
	motion->set_pressure(mouse.ulButtons & RI_MOUSE_LEFT_BUTTON_DOWN ? 1 : 0);
	motion->set_button_mask(last_button_state);
	motion->set_position(middle);
	motion->set_global_position(middle);
	motion->set_relative(relative);
	_accumulate(motion);
}

// Buttons that are held keep the mouse in their window.
void OS_Windows::_capture_while_pressed(const HVKWindowInfo &p_window, bool p_is_release) {
	const bool is_captured = mouse_mode == MOUSE_MODE_CAPTURED;
	// Counts held buttons: left down, right down and left up give 1, 2, 1, so the capture stays
	// until the right one is up too. A double click comes in place of the second press and counts
	// as one. In captured mode the count goes on, but the capture is not touched.
	pressrc += p_is_release ? -1 : 1;
	if (!p_is_release && pressrc > 0 && !is_captured) {
		SetCapture(p_window.hwnd);
	} else if (p_is_release && pressrc <= 0) {
		if (!is_captured) {
			ReleaseCapture();
		}
		pressrc = 0;
	}
}

// For a window that won't hear of their release, or too late.
void OS_Windows::_release_mouse_buttons(const HVKWindowInfo &p_window) {
	for (int button = BUTTON_LEFT; button <= BUTTON_XBUTTON2; ++button) {
		const int bit = 1 << (button - 1);
		if (!(last_button_state & bit)) {
			continue;
		}
		// The bit goes before the event is made, so its mask names just the buttons that are still
		// held. The event is never set to pressed, which makes it a release. The system's own
		// release, if it comes later, is ignored by `_on_mouse_button`.
		last_button_state &= ~bit;
		Ref<InputEventMouseButton> event(memnew(InputEventMouseButton));
		event->hvk_set_win_rid(_get_event_window(p_window));
		event->set_button_index(button);
		event->set_button_mask(last_button_state);
		event->set_position(get_mouse_position());
		event->set_global_position(get_mouse_position());
		_accumulate(event);
	}
	if (std::exchange(pressrc, 0) > 0 && mouse_mode != MOUSE_MODE_CAPTURED) {
		ReleaseCapture();
	}
}

// Relies on the order of the message numbers: left, right, middle, wheel, extra buttons,
// horizontal wheel. Both wheels are sorted out first because the comparisons below would take them
// for buttons. WM_RBUTTONUP, for instance, is below WM_MBUTTONDOWN but not below WM_RBUTTONDOWN,
// so it is the right button. A high word of 0xFF88 is -120, a turn down.
static int get_button(UINT p_message, WPARAM p_keys) {
	const int delta = int16_t(HIWORD(p_keys));
	if (p_message == WM_MOUSEWHEEL) {
		return delta > 0 ? BUTTON_WHEEL_UP : BUTTON_WHEEL_DOWN;
	}
	if (p_message == WM_MOUSEHWHEEL) {
		return delta > 0 ? BUTTON_WHEEL_RIGHT : BUTTON_WHEEL_LEFT;
	}
	if (p_message >= WM_XBUTTONDOWN) {
		return HIWORD(p_keys) == XBUTTON1 ? BUTTON_XBUTTON1 : BUTTON_XBUTTON2;
	}
	return p_message >= WM_MBUTTONDOWN ? BUTTON_MIDDLE : p_message >= WM_RBUTTONDOWN ? BUTTON_RIGHT : BUTTON_LEFT;
}

bool OS_Windows::_on_mouse_button(const HVKWindowInfo &p_window, UINT p_message, WPARAM p_keys, Vector2 p_position) {
	if ((p_message == WM_LBUTTONDOWN || p_message == WM_LBUTTONUP) && is_double_of_touch(input)) {
		return false;
	}
	const int button = get_button(p_message, p_keys);
	const int bit = 1 << (button - 1);
	const bool is_release =
			p_message == WM_LBUTTONUP || p_message == WM_RBUTTONUP || p_message == WM_MBUTTONUP || p_message == WM_XBUTTONUP;
	if (is_release && !(last_button_state & bit)) {
		// It was let go together with the focus.
		return false;
	}
	// Has to come before `_get_event_window` below, which goes by the window chosen here.
	_choose_input_window(p_window);

	const bool is_wheel = p_message == WM_MOUSEWHEEL || p_message == WM_MOUSEHWHEEL;
	const int delta = int16_t(HIWORD(p_keys));
	// A wheel message without a turn has no direction, and `get_button` would have called it down
	// or left.
	if (is_wheel && delta == 0) {
		return true;
	}
	if (p_message == WM_LBUTTONUP) {
		// Focus messages are handled within these calls, so `_on_kill_focus` has let go of the
		// capture before this release is counted below.
		SetFocus(nullptr);
		SetFocus(p_window.hwnd);
	}
	last_button_state = is_release ? last_button_state & ~bit : last_button_state | bit;

	if (is_wheel) {
		// Wheel messages carry screen coordinates, the other button messages those of the client
		// area.
		p_position = to_client(p_window.hwnd, p_position);
	} else if (button == BUTTON_MIDDLE || InputEvent::is_gui_mouse_capture_enabled()) {
		_capture_while_pressed(p_window, is_release);
	}
	if (mouse_mode == MOUSE_MODE_CAPTURED) {
		p_position = p_window.get_middle();
	}

	// What was typed before goes to whoever had the focus then.
	process_key_events();
	Ref<InputEventMouseButton> event(memnew(InputEventMouseButton));
	event->hvk_set_win_rid(_get_event_window(p_window));
	event->set_button_index(button);
	event->set_pressed(!is_release);
	event->set_doubleclick(p_message == WM_LBUTTONDBLCLK || p_message == WM_RBUTTONDBLCLK || p_message == WM_MBUTTONDBLCLK ||
			p_message == WM_XBUTTONDBLCLK);
	if (p_message == WM_MOUSEHWHEEL) {
		// The share of a full notch: a delta of 60 with a WHEEL_DELTA of 120 gives 0.5. The sign
		// is already in the button.
		event->set_factor(ABS(delta) / float(WHEEL_DELTA));
	}
	event->set_control(p_keys & MK_CONTROL);
	event->set_shift(p_keys & MK_SHIFT);
	event->set_alt(alt_mem);
	event->set_button_mask(last_button_state);
	event->set_position(p_position);
	event->set_global_position(p_position);
	_accumulate(event);
	if (is_wheel) {
		// A notch is a press and its release.
		last_button_state &= ~bit;
		// A copy, because the press that was handed on is shared by reference and would turn into
		// a release itself.
		Ref<InputEventMouseButton> release = event->duplicate();
		release->set_button_mask(last_button_state);
		release->set_pressed(false);
		_accumulate(release);
	}
	return false;
}

// Touches.

bool OS_Windows::_on_touch(const HVKWindowInfo &p_window, WPARAM p_count, HTOUCHINPUT p_input) {
	Vector<TOUCHINPUT> touches;
	touches.resize(int(p_count));
	if (p_count == 0 || !GetTouchInputInfo(p_input, UINT(p_count), touches.ptrw(), sizeof(TOUCHINPUT))) {
		// The handle isn't closed here, as the message then goes to the default procedure, which
		// does that.
		return false;
	}
	for (const TOUCHINPUT &touch : touches) {
		// Touches come in hundredths of a pixel of the screen: 12345 is pixel 123.
		const Vector2 position = to_client(p_window.hwnd, Vector2(touch.x / 100, touch.y / 100));
		if (touch.dwFlags & TOUCHEVENTF_MOVE) {
			_drag_event(position.x, position.y, touch.dwID);
		} else if (touch.dwFlags & (TOUCHEVENTF_DOWN | TOUCHEVENTF_UP)) {
			_touch_event(touch.dwFlags & TOUCHEVENTF_DOWN, position.x, position.y, touch.dwID);
		}
	}
	CloseTouchInputHandle(p_input);
	return true;
}

void OS_Windows::_touch_event(bool p_pressed, float p_x, float p_y, int p_index) {
	// A finger goes down once and up once. A press of one already held and a lift of one not held,
	// as after `_on_kill_focus`, change nothing.
	if (touch_state.has(p_index) == p_pressed) {
		return;
	}
	const Vector2 position(p_x, p_y);
	if (p_pressed) {
		touch_state[p_index] = position;
	} else {
		touch_state.erase(p_index);
	}
	// Keys typed before the touch are sent first, so that they don't reach whatever the touch
	// gives the focus to.
	process_key_events();
	Ref<InputEventScreenTouch> event(memnew(InputEventScreenTouch));
	event->set_index(p_index);
	event->set_pressed(p_pressed);
	event->set_position(position);
	_accumulate(event);
}

void OS_Windows::_drag_event(float p_x, float p_y, int p_index) {
	Map<int, Vector2>::Element *held = touch_state.find(p_index);
	const Vector2 position(p_x, p_y);
	// Fingers that aren't held, for example since the focus was lost, can't drag, and repeated
	// reports of the same place are no movement.
	if (!held || held->get() == position) {
		return;
	}
	Ref<InputEventScreenDrag> event(memnew(InputEventScreenDrag));
	event->set_index(p_index);
	event->set_position(position);
	event->set_relative(position - held->get());
	_accumulate(event);
	// Set last, because the relative part above needs the previous position.
	held->get() = position;
}

// Keys.

void OS_Windows::_on_key(const HVKWindowInfo &p_window, UINT p_message, WPARAM p_wparam, LPARAM p_lparam) {
	static constexpr LPARAM IS_EXTENDED = 1 << 24;
	const bool is_down = p_message == WM_KEYDOWN || p_message == WM_SYSKEYDOWN;
	// The number of a character may be that of a modifier key.
	const int key = p_message == WM_CHAR ? 0 : int(p_wparam);
	switch (key) {
		case VK_SHIFT: shift_mem = is_down; break;
		case VK_CONTROL: control_mem = is_down; break;
		case VK_MENU:
			alt_mem = is_down;
			// The extended flag tells the right Alt key from the left one; both come as VK_MENU.
			if (p_lparam & IS_EXTENDED) {
				gr_mem = is_down;
			}
			break;
		case VK_F4:
			// The frame can't be reached with a captured mouse.
			if (mouse_mode == MOUSE_MODE_CAPTURED && alt_mem && is_down) {
				_request_quit();
			}
			break;
		default: break;
	}

	last_input_hwnd = p_window.hwnd;
	// The buffer is filled here and emptied by `process_key_events`, which sets the index back to
	// 0. The modifier memories are updated above this check, so they don't depend on room in the
	// buffer.
	FAIL_AS("Condition \"key_event_pos >= KEY_EVENT_BUFFER_SIZE\" is true. Breaking.", key_event_pos >= KEY_EVENT_BUFFER_SIZE);
	KeyEvent &event = key_message_buffer[key_event_pos++];
	// A modifier isn't its own modifier: pressing Shift alone is reported without shift set.
	event.shift = key != VK_SHIFT && shift_mem;
	event.alt = !(key == VK_MENU && is_down) && alt_mem;
	event.control = key != VK_CONTROL && control_mem;
	event.right_alt = gr_mem;
	// System keys are those pressed together with Alt. Stored as ordinary ones, they leave
	// `process_key_events` with three kinds to tell apart.
	event.message = p_message == WM_SYSKEYDOWN ? UINT(WM_KEYDOWN) : p_message == WM_SYSKEYUP ? UINT(WM_KEYUP) : p_message;
	event.wparam = p_wparam;
	event.lparam = p_lparam;
	event.window = _get_event_window(p_window);
	if (p_message == WM_KEYUP && key == VK_SHIFT) {
		// Of two shift keys held, the system reports only the last one's release.
		input->forget_pressed_key(KeyMappingWindows::get_keysym(VK_SHIFT));
	}
}

// Joins a key with the character it made. Typing "a" stores WM_KEYDOWN and WM_CHAR 97; the key
// takes 97 as its unicode and the character is then skipped, so one event results. A second
// character after the same key follows a WM_CHAR, and gets an event of its own.
void OS_Windows::process_key_events() {
	static constexpr LPARAM IS_EXTENDED = 1 << 24;
	static constexpr LPARAM WAS_DOWN = 1 << 30;
	const auto is_character = [this](int p_index) { return key_message_buffer[p_index].message == WM_CHAR; };
	for (int i = 0; i < key_event_pos; ++i) {
		const KeyEvent &message = key_message_buffer[i];
		uint32_t unicode = 0;
		uint32_t scancode;
		if (is_character(i)) {
			// One that follows its key has been given to that already. What follows a release comes from an input method.
			if (i > 0 && key_message_buffer[i - 1].message == WM_KEYDOWN) {
				continue;
			}
			unicode = uint32_t(message.wparam);
			scancode = unicode;
		} else {
			if (i + 1 < key_event_pos && is_character(i + 1)) {
				unicode = uint32_t(key_message_buffer[i + 1].wparam);
			}
			// Both Enter keys have the same virtual key; the one on the number pad is marked as
			// extended.
			const bool is_pad_enter = message.wparam == VK_RETURN && message.lparam & IS_EXTENDED;
			scancode = is_pad_enter ? unsigned(KEY_KP_ENTER) : KeyMappingWindows::get_keysym(int(message.wparam));
		}
		// Keys that made a character with the right Alt key are no shortcut.
		const bool is_made_with_alt = unicode != 0 && message.right_alt;

		Ref<InputEventKey> event(memnew(InputEventKey));
		event->hvk_set_win_rid(message.window);
		event->set_shift(message.shift);
		event->set_alt(message.alt && !is_made_with_alt);
		event->set_control(message.control && !is_made_with_alt);
		event->set_pressed(message.message != WM_KEYUP);
		event->set_scancode(scancode);
		// Control characters are no text: Enter makes 13 and Ctrl+A makes 1, and both are reported
		// as 0.
		event->set_unicode(unicode < 32 ? 0 : unicode);
		// Bit 30 says that the key was down before this message, so it is a repetition by the
		// keyboard.
		event->set_echo(message.message == WM_KEYDOWN && message.lparam & WAS_DOWN);
		_accumulate(event);
	}
	key_event_pos = 0;
}

void OS_Windows::process_events() {
	if (!drop_events && joypad) {
		joypad->poll_joypads();
	}
	for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) {
		// Puts the WM_CHAR of a key press into the queue, where this loop finds it next. The keys
		// are therefore processed after the loop, when a key and its character are both in the
		// buffer.
		TranslateMessage(&message);
		DispatchMessageW(&message);
	}
	if (!drop_events) {
		process_key_events();
		input->flush_buffered_events();
	}
}

void OS_Windows::process_and_drop_events() {
	// Empties the queue without making input of it: `WndProc` passes everything on, and the
	// joypads, the key buffer and the buffered events are left as they are.
	drop_events = true;
	process_events();
	drop_events = false;
}
