// The platform with real windows. Where there is no display they are off screen; what a user would do is posted to the layer's own
// queue.
#include "core/bind/os_bind.h"
#include "core/engine/display_server.h"
#include "core/engine/main_loop.h"
#include "core/engine/project_settings.h"
#include "core/image/image.h"
#include "core/input/input_default.h"
#include "core/input/input_map.h"
#include "core/input/keyboard.h"
#include "core/object/class_db.h"
#include "main/performance.h"
#include "platform/windows/key_mapping_windows.h"
#include "platform/windows/os_windows.h"
#include "scene/textures/texture.h"
#include "scene/viewport/window_interface.h"
#include "servers/audio/audio_driver.h"
#include "servers/visual/companion_memory.h"
#include "servers/visual/visual_server.h"
#include "tests/companion_block.h"
#include "tests/headless_os.h"
#include "tests/reports.h"
#include "tests/scene/scene_types.h"
#include "tests/temporary_dir.h"

#include <SDL2/SDL.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// Notes what arrives, each on a line.
class Recorder : public MainLoop {
	OBJECT_CLASS(Recorder, MainLoop);

	// The lines since the last take().
	std::string text;

	void add(const String &p_line) { text += p_line.utf8().get_data() + std::string("\n"); }

protected:
	void _notification(int p_what) {
		// The names are found by the distance from the first constant, so the five notifications
		// must follow one another in the order of NAMES.
		if (p_what >= NOTIFICATION_WM_MOUSE_ENTER && p_what <= NOTIFICATION_WM_QUIT_REQUEST) {
			static constexpr const char *NAMES[] = { "enter", "exit", "focus in", "focus out", "quit" };
			add(NAMES[p_what - NOTIFICATION_WM_MOUSE_ENTER]);
		}
	}

public:
	// The window that the last event named, or a null RID if it had none.
	RID window;
	// Kept whole for what the lines don't show: pressure, tilt and modifiers.
	Ref<InputEventMouseMotion> last_motion;

	// Hands out the lines and empties the text in one go, so two calls never give the same event.
	std::string take() { return std::exchange(text, std::string()); }

	void drop_files(const Vector<String> &p_files, int) override { add("files " + String(" ").join(p_files)); }

	// Tries the event classes in turn, as a reference is null when the class doesn't fit. A
	// leading "-" marks a release, and marks such as " echo", " double" or " x2" come last. For
	// instance, a released Shift+A is "-Shift+A", and a wheel turned by two notches ends in "x2".
	void input_event(const Ref<InputEvent> &p_event) override {
		window = p_event->hvk_get_win_rid();
		if (const Ref<InputEventKey> key = p_event; key.is_valid()) {
			const String character = key->get_unicode() ? vformat(" '%s'", String::chr(key->get_unicode())) : String();
			const String name = key->get_scancode() == KEY_UNKNOWN ? "unknown" : scancode_get_string(key->get_scancode_with_modifiers());
			add((key->is_pressed() ? "" : "-") + name + character + (key->is_echo() ? " echo" : ""));
		} else if (const Ref<InputEventMouseButton> button = p_event; button.is_valid()) {
			add((button->is_pressed() ? "" : "-") +
					vformat("button %d at %s mask %d", button->get_button_index(), button->get_position(), button->get_button_mask()) +
					(button->is_doubleclick() ? " double" : "") + (button->get_factor() != 1 ? " x" + rtos(button->get_factor()) : ""));
		} else if (const Ref<InputEventMouseMotion> motion = p_event; motion.is_valid()) {
			last_motion = motion;
			add(vformat("move %s by %s", motion->get_position(), motion->get_relative()));
		} else if (const Ref<InputEventScreenTouch> touch = p_event; touch.is_valid()) {
			add(vformat("%stouch %d at %s", touch->is_pressed() ? "" : "-", touch->get_index(), touch->get_position()));
		} else if (const Ref<InputEventScreenDrag> drag = p_event; drag.is_valid()) {
			add(vformat("drag %d by %s", drag->get_index(), drag->get_relative()));
		}
	}
};

// Tablet drivers with one pen, held as the tests say.
namespace pen {

// What the next query for a packet returns. Its address also serves as the context handle, which
// therefore isn't null.
PACKET packet = {};
// The top of the pressure axis. A change counts once the ranges are asked for again.
LONG pressure_max = 1000;
bool is_open = false;

// Puts lambdas in the place of the functions that tablet drivers would bring. They capture
// nothing, as they have to become plain function pointers, so their state lives in the variables
// above. Must run before the OS is made, which then finds both drivers.
void install() {
	PenTablet::Drivers &drivers = PenTablet::drivers;
	drivers.wintab_loaded = true;
	drivers.wt_open = [](HWND, LOGCONTEXTW *p_description, BOOL) {
		EXPECT_EQ(p_description->lcOutExtY, -p_description->lcInExtY);
		is_open = true;
		return HCTX(&packet);
	};
	drivers.wt_close = [](HCTX) {
		is_open = false;
		return TRUE;
	};
	drivers.wt_enable = [](HCTX, BOOL) { return TRUE; };
	drivers.wt_info = [](UINT, UINT p_index, void *r_data) -> UINT {
		if (p_index == DVC_NPRESSURE) {
			*static_cast<AXIS *>(r_data) = { 0, pressure_max, 0, 0 };
		} else if (p_index == DVC_ORIENTATION) {
			std::fill_n(static_cast<AXIS *>(r_data), 3, AXIS{ 0, 3600, 0, 10 });
		} else {
			// Not 0, as the check in wt_open for a flipped vertical axis would then hold without a
			// flip.
			static_cast<LOGCONTEXTW *>(r_data)->lcInExtY = 100;
		}
		return 1;
	};
	drivers.wt_packet = [](HCTX, UINT, void *r_packet) {
		*static_cast<PACKET *>(r_packet) = packet;
		return TRUE;
	};
	drivers.winink_loaded = true;
	// Pointer 7 is the pen; other numbers give 2, which is a finger in Windows.
	drivers.get_pointer_type = [](DWORD p_pointer, POINTER_INPUT_TYPE *r_type) {
		*r_type = p_pointer == 7 ? PT_PEN : 2;
		return TRUE;
	};
	drivers.get_pointer_pen_info = [](DWORD, POINTER_PEN_INFO *r_info) {
		*r_info = { PEN_MASK_PRESSURE | PEN_MASK_TILT_X | PEN_MASK_TILT_Y, 512, 45, -90 };
		return TRUE;
	};
}

} // namespace pen

// One that can be installed anywhere.
class InstalledOS : public OS_Windows {
public:
	// Empty for the real path of this program.
	String executable_path;

	String get_executable_path() const override { return executable_path.empty() ? OS_Windows::get_executable_path() : executable_path; }
};

// One OS with a main window of 400x300 serves all tests of the suite. A test posts messages, lets
// run() handle them and compares the recorder's lines. Window, mouse mode, limits and held keys
// outlast a test, so each has to put back what it changes.
class OSWindows : public testing::Test {
protected:
	static inline InstalledOS *os = nullptr;
	static inline Recorder *loop = nullptr;
	static inline HWND main_hwnd = nullptr;

	// The order counts: the variables must be set before the OS asks SDL for drivers, the tablet
	// functions must be in place before the OS is made, and the main loop must be set before the
	// first pass. That pass throws away the events of the start.
	static void SetUpTestSuite() {
		Silence silence;
		// Tests must not take anybody's screen and speakers.
		setenv("SDL_VIDEODRIVER", "offscreen", 1);
		setenv("SDL_AUDIODRIVER", "dummy", 1);
		memnew(InputMap);
		pen::install();
		os = memnew(InstalledOS);
		OS::VideoMode mode;
		mode.width = 400;
		mode.height = 300;
		mode.resizable = true;
		ASSERT_EQ(os->initialize(mode, 0, 0), OK);
		loop = memnew(Recorder);
		os->set_main_loop(loop);
		main_hwnd = HWND(os->get_native_handle(OS::WINDOW_HANDLE));
		// Otherwise a touch would come a second time as a mouse event.
		static_cast<InputDefault *>(Input::get_singleton())->set_mouse_from_touch_emulation(false);
		run();
	}
	// Takes things down in the reverse order: the OS goes before the input map that was made ahead
	// of it.
	static void TearDownTestSuite() {
		// As the sound server would.
		AudioDriver::get_singleton()->finish();
		os->finalize();
		memdelete(os);
		memdelete(InputMap::get_singleton());
		// The other tests have theirs again.
		static HeadlessOS headless;
	}
	// Drops what the test before has left in the queue.
	void SetUp() override { run(); }

	// One pass of the run loop.
	static std::string run() {
		os->process_events();
		return loop->take();
	}
	// Only queues the message; nothing arrives before the next run().
	static void post(UINT p_message, WPARAM p_wparam, LPARAM p_lparam = 0, HWND p_hwnd = main_hwnd) {
		PostMessageA(p_hwnd, p_message, p_wparam, p_lparam);
	}
	// Sends one finger's message and returns the events. Touch messages count in hundredths of a
	// pixel on the screen, hence the step from window to screen and the factor of 100.
	static std::string touch(int p_id, DWORD p_flags, int p_x, int p_y) {
		POINT point = { p_x, p_y };
		ClientToScreen(main_hwnd, &point);
		TOUCHINPUT *input = new TOUCHINPUT{};
		input->x = point.x * 100;
		input->y = point.y * 100;
		input->dwID = p_id;
		input->dwFlags = p_flags;
		post(WM_TOUCH, 1, LPARAM(input));
		return run();
	}
};

// Each case is one batch for one pass, so that a character can join the key before it: WM_KEYDOWN
// and WM_CHAR give a single "A 'a'". Keys that a case leaves held stay so for the next: Control,
// Alt and Q are pressed in one and released in the following one.
TEST_F(OSWindows, turns_key_messages_into_key_events) {
	// Bits of a key message: bit 24 marks the right one of two keys or the keypad's Enter, bit 30
	// a key that was down already.
	static constexpr LPARAM EXTENDED = 1 << 24;
	static constexpr LPARAM REPEATED = 1 << 30;
	struct Message {
		UINT message;
		WPARAM wparam;
		LPARAM lparam = 0;
	};
	const struct {
		std::vector<Message> messages;
		const char *events;
	} CASES[] = {
		{ { { WM_KEYDOWN, 'A' }, { WM_CHAR, 'a' }, { WM_KEYUP, 'A' } }, "A 'a'\n-A\n" },
		{ { { WM_KEYDOWN, 'A', REPEATED }, { WM_CHAR, 'a' } }, "A 'a' echo\n" },
		{ { { WM_KEYDOWN, VK_SHIFT }, { WM_KEYDOWN, 'A' }, { WM_CHAR, 'A' }, { WM_KEYUP, 'A' }, { WM_KEYUP, VK_SHIFT } },
				"Shift\nShift+A 'A'\n-Shift+A\n-Shift\n" },
		// Text without a key comes from an input method, also after the release of the key that ended it.
		{ { { WM_CHAR, 0x4F60 }, { WM_CHAR, 0x597D } }, "你 '你'\n好 '好'\n" },
		{ { { WM_KEYUP, VK_SHIFT }, { WM_CHAR, 'x' } }, "-Shift 'x'\nx 'x'\n" },
		{ { { WM_KEYUP, VK_SPACE }, { WM_CHAR, 0x4F60 }, { WM_CHAR, 0x597D } }, "-Space '你'\n你 '你'\n好 '好'\n" },
		{ { { WM_KEYDOWN, VK_RETURN }, { WM_CHAR, '\r' }, { WM_KEYDOWN, VK_RETURN, EXTENDED }, { WM_CHAR, '\r' } }, "Enter\nKp Enter\n" },
		{ { { WM_SYSKEYDOWN, VK_MENU }, { WM_SYSKEYDOWN, 'F' }, { WM_SYSKEYUP, 'F' }, { WM_KEYUP, VK_MENU } },
				"Alt\nAlt+F\n-Alt+F\n-Alt\n" },
		// The right Alt key makes characters, not shortcuts.
		{ { { WM_KEYDOWN, VK_CONTROL }, { WM_SYSKEYDOWN, VK_MENU, EXTENDED }, { WM_KEYDOWN, 'Q' }, { WM_CHAR, '@' } },
				"Control\nControl+Alt\nQ '@'\n" },
		{ { { WM_KEYUP, 'Q' }, { WM_KEYUP, VK_MENU, EXTENDED }, { WM_KEYUP, VK_CONTROL } }, "-Alt+Control+Q\n-Control+Alt\n-Control\n" },
		// Also when it is let go within the same frame.
		{ { { WM_SYSKEYDOWN, VK_MENU, EXTENDED }, { WM_KEYDOWN, 'E' }, { WM_CHAR, 0x20AC }, { WM_KEYUP, VK_MENU, EXTENDED } },
				"Alt\nE '€'\n-Alt\n" },
		{ { { WM_KEYDOWN, 0xFF } }, "unknown\n" },
	};
	for (const auto &test : CASES) {
		for (const Message &message : test.messages) {
			post(message.message, message.wparam, message.lparam);
		}
		EXPECT_EQ(run(), test.events);
	}
	EXPECT_TRUE(loop->window.is_valid());

	// Some lie at the edges of ranges: VK_F1 + 15 is F16, the last function key with a code here,
	// and the next one is unknown.
	const struct {
		int virtual_key;
		unsigned key;
	} KEYS[] = { { '0', KEY_0 }, { VK_NUMPAD0 + 9, KEY_KP_9 }, { VK_F1 + 15, KEY_F16 }, { VK_F1 + 16, KEY_UNKNOWN },
		{ VK_NEXT, KEY_PAGEDOWN }, { VK_DOWN, KEY_DOWN }, { VK_RWIN, KEY_MASK_META }, { 0xA4, KEY_MENU }, { VK_LAUNCH_APP2, KEY_LAUNCH1 },
		{ VK_OEM_2, KEY_SLASH }, { VK_OEM_4, KEY_BRACELEFT }, { 0x6C, KEY_UNKNOWN }, { VK_MEDIA_PLAY_PAUSE, KEY_UNKNOWN } };
	for (const auto &key : KEYS) {
		EXPECT_EQ(KeyMappingWindows::get_keysym(key.virtual_key), key.key) << key.virtual_key;
	}
}

// The message after the 512th doesn't fit into the buffer. It must be reported and dropped while
// the others still arrive.
TEST_F(OSWindows, keeps_512_key_messages_a_pass) {
	for (int i = 0; i < 513; ++i) {
		post(WM_KEYDOWN, 'B');
	}
	Reports reports;
	Silence silence;
	const std::string events = run();
	EXPECT_EQ(std::count(events.begin(), events.end(), '\n'), 512);
	EXPECT_TRUE(reports.has("key_event_pos >= KEY_EVENT_BUFFER_SIZE"));
}

TEST_F(OSWindows, turns_mouse_messages_into_events) {
	// With the pointer outside, the next motion has to count as entering and has no distance, as
	// there is no earlier place to measure from.
	post(WM_MOUSELEAVE, 0);
	run();
	post(WM_MOUSEMOVE, 0, MAKELPARAM(10, 20));
	EXPECT_EQ(run(), "enter\nmove (10, 20) by (0, 0)\n");
	// Coordinates are signed 16-bit halves, so a place left of the window must come out as -5 and
	// not as 65531.
	post(WM_MOUSEMOVE, 0, MAKELPARAM(-5, 25));
	EXPECT_EQ(run(), "move (-5, 25) by (-15, 5)\n");

	post(WM_LBUTTONDOWN, MK_LBUTTON, MAKELPARAM(1, 2));
	// The message says that no button is held, yet the mask must be 3, that is 1 for the left and
	// 2 for the right button. So it follows from the presses and releases themselves. The extra
	// button 9 has the bit 1 << 8 = 256.
	post(WM_RBUTTONDOWN, 0, MAKELPARAM(1, 2));
	post(WM_LBUTTONUP, 0, MAKELPARAM(1, 2));
	post(WM_RBUTTONUP, 0, MAKELPARAM(1, 2));
	post(WM_XBUTTONDBLCLK, XBUTTON2 << 16, MAKELPARAM(1, 2));
	post(WM_XBUTTONUP, XBUTTON2 << 16, MAKELPARAM(1, 2));
	EXPECT_EQ(run(),
			"button 1 at (1, 2) mask 1\nbutton 2 at (1, 2) mask 3\n-button 1 at (1, 2) mask 2\n-button 2 at (1, 2) mask 0\n"
			"button 9 at (1, 2) mask 256 double\n-button 9 at (1, 2) mask 0\n");

	// In the order in which the user acts.
	post(WM_KEYDOWN, 'A');
	post(WM_LBUTTONDOWN, MK_LBUTTON, MAKELPARAM(1, 2));
	post(WM_KEYUP, 'A');
	post(WM_LBUTTONUP, 0, MAKELPARAM(1, 2));
	EXPECT_EQ(run(), "A\nbutton 1 at (1, 2) mask 1\n-A\n-button 1 at (1, 2) mask 0\n");

	// Wheels tell where the pointer is on the screen. Every notch is a press and its release.
	POINT point = { 30, 40 };
	ClientToScreen(main_hwnd, &point);
	const LPARAM on_screen = MAKELPARAM(point.x, point.y);
	// The turn stands in the upper half, 120 to a notch, and a turn of 0 gives no event. -240
	// makes one press and release of button 6 with the factor 2; WORD() cuts the number to the 16
	// bits that belong there.
	post(WM_MOUSEWHEEL, WPARAM(120) << 16, on_screen);
	post(WM_MOUSEWHEEL, 0, on_screen);
	post(WM_MOUSEHWHEEL, WPARAM(WORD(-240)) << 16, on_screen);
	EXPECT_EQ(run(),
			"button 4 at (30, 40) mask 8\n-button 4 at (30, 40) mask 0\nbutton 6 at (30, 40) mask 32 x2\n-button 6 at (30, 40) mask 0 "
			"x2\n");
	post(WM_MOUSELEAVE, 0);
	EXPECT_EQ(run(), "exit\n");
}

// While the mouse is captured, WM_MOUSEMOVE counts for nothing and WM_INPUT brings the distances.
// Events then tell the middle of the window, (200, 150) at 400x300, even for a click that names
// another place.
TEST_F(OSWindows, a_captured_mouse_stays_in_the_middle) {
	os->set_mouse_mode(OS::MOUSE_MODE_CAPTURED);
	post(WM_MOUSEMOVE, 0, MAKELPARAM(10, 20));
	post(WM_INPUT, 0, MAKELPARAM(-3, 4));
	// A motion by nothing gives no event: the button's line must follow the first motion directly.
	post(WM_INPUT, 0, 0);
	post(WM_LBUTTONDOWN, MK_LBUTTON, MAKELPARAM(10, 20));
	post(WM_LBUTTONUP, 0, MAKELPARAM(10, 20));
	// Alt+F4 has to ask for the end here too.
	post(WM_SYSKEYDOWN, VK_MENU);
	post(WM_SYSKEYDOWN, VK_F4);
	const std::string events = run();
	EXPECT_NE(events.find("move (200, 150) by (-3, 4)\nbutton 1 at (200, 150) mask 1\n"), events.npos) << events;
	EXPECT_NE(events.find("quit\n"), events.npos);
	EXPECT_EQ(events.find("(10, 20)"), events.npos);
	os->set_mouse_mode(OS::MOUSE_MODE_VISIBLE);
	// Let go again, or later tests would see Alt held.
	post(WM_KEYUP, VK_F4);
	post(WM_KEYUP, VK_MENU);
}

TEST_F(OSWindows, motions_tell_how_a_pen_is_held) {
	ASSERT_EQ(os->get_tablet_driver_count(), 2);
	// There are drivers 0 and 1; an index past them gives an empty name.
	EXPECT_EQ(os->get_tablet_driver_name(2), "");
	// Choosing the driver opens its context, and choosing another one further down closes it.
	os->set_current_tablet_driver("wintab");
	EXPECT_TRUE(pen::is_open);
	// A quarter of the force, leaning half over towards the top.
	pen::packet = { 250, 0, { 0, 450, 0 } };
	// 250 of 1000 is a pressure of 0.25. The altitude of 450 out of 3600 for a full turn is 45
	// degrees, so the pen leans by PI / 4.
	post(WT_PACKET, 1);
	run();
	EXPECT_EQ(loop->last_motion->get_pressure(), 0.25f);
	EXPECT_NEAR(loop->last_motion->get_tilt().y, Math_PI / 4, 1e-5);
	// Mouse motions after a packet share its pressure and tilt, but for ten of them only. The
	// eleventh counts as an ordinary mouse with the left button held: full pressure and no tilt.
	for (int i = 1; i <= 11; ++i) {
		post(WM_MOUSEMOVE, MK_LBUTTON, MAKELPARAM(i, i));
		run();
		EXPECT_EQ(loop->last_motion->get_pressure(), i <= 10 ? 0.25f : 1);
	}
	EXPECT_EQ(loop->last_motion->get_tilt(), Vector2());
	// A tablet that tells no force.
	pen::pressure_max = 0;
	// Makes the driver ask for the ranges again. With a maximum of 0 the pressure has to be 0,
	// without a division by it.
	post(WT_CSRCHANGE, 0);
	post(WT_PACKET, 1);
	run();
	EXPECT_EQ(loop->last_motion->get_pressure(), 0);

	os->set_current_tablet_driver("winink");
	EXPECT_FALSE(pen::is_open);
	post(WM_POINTERENTER, 7);
	// While a pen is near, mouse motions are dropped, as the pen's own updates tell where it is.
	post(WM_MOUSEMOVE, 0, MAKELPARAM(50, 50));
	EXPECT_EQ(run(), "");
	post(WM_POINTERUPDATE, 7);
	run();
	EXPECT_EQ(loop->last_motion->get_pressure(), 0.5f);
	EXPECT_EQ(loop->last_motion->get_tilt(), Vector2(0.5f, -1));
	post(WM_POINTERLEAVE, 7);
	// A finger is no pen.
	post(WM_POINTERENTER, 8);
	post(WM_MOUSEMOVE, 0, MAKELPARAM(50, 50));
	EXPECT_NE(run(), "");

	Reports reports;
	Silence silence;
	os->set_current_tablet_driver("pencil");
	EXPECT_TRUE(reports.has("Unknown tablet driver pencil."));
	// An unknown name is reported and leaves the chosen driver in place.
	EXPECT_EQ(os->get_current_tablet_driver(), "winink");
}

// SDL numbers windows upwards from 1, so counting finds the first that exists. There must be one,
// or the search has no end.
static uint32_t find_sdl_window() {
	uint32_t window = 1;
	while (!SDL_GetWindowFromID(window)) {
		++window;
	}
	return window;
}

// Pushes events as SDL makes them for two foreign layouts. A key with a Latin letter goes by that
// letter, so 'a' at the place of Q is A. One without goes by its place, so Cyrillic ф on the A key
// is A as well. With the input method off no text event comes, and the character has to follow
// from the key itself.
TEST_F(OSWindows, hears_the_keys_of_any_layout_with_and_without_an_input_method) {
	const uint32_t window = find_sdl_window();
	const auto type = [window](SDL_Scancode p_scancode, SDL_Keycode p_letter, const char *p_text) {
		SDL_Event key = {};
		key.type = SDL_KEYDOWN;
		key.key.windowID = window;
		key.key.keysym = { p_scancode, p_letter, 0, 0 };
		SDL_PushEvent(&key);
		// Only then does SDL send the text.
		if (SDL_GetEventState(SDL_TEXTINPUT) == SDL_ENABLE) {
			SDL_Event text = {};
			text.type = SDL_TEXTINPUT;
			text.text.windowID = window;
			strcpy(text.text.text, p_text);
			SDL_PushEvent(&text);
		}
	};
	for (const bool has_input_method : { false, true }) {
		os->set_ime_active(has_input_method);
		type(SDL_SCANCODE_A, 0x444, "ф");
		type(SDL_SCANCODE_Q, 'a', "a");
		type(SDL_SCANCODE_LEFT, SDLK_LEFT, "");
		// Keys are offered to the input method as long as this is so.
		EXPECT_EQ(SDL_GetEventState(SDL_TEXTINPUT), has_input_method ? SDL_ENABLE : SDL_DISABLE);
		EXPECT_EQ(run(), "A 'ф'\nA 'a'\nLeft\n");
	}
	os->set_ime_active(false);
}

// Control goes down, the mouse moves and Control goes up, all within one pass. The motion must
// still tell Control; a look at the keyboard's state after the pass would miss it.
TEST_F(OSWindows, tells_the_modifiers_that_were_held_at_each_event_of_a_slow_frame) {
	SDL_Event key = {}, motion = {};
	key.type = SDL_KEYDOWN;
	motion.type = SDL_MOUSEMOTION;
	key.key.windowID = motion.motion.windowID = find_sdl_window();
	key.key.keysym = { SDL_SCANCODE_LCTRL, SDLK_LCTRL, KMOD_LCTRL, 0 };
	SDL_PushEvent(&key);
	SDL_PushEvent(&motion);
	key.type = SDL_KEYUP;
	key.key.keysym.mod = KMOD_NONE;
	SDL_PushEvent(&key);
	run();
	EXPECT_TRUE(loop->last_motion->get_control());
}

TEST_F(OSWindows, finds_joypads_that_are_plugged_in) {
	// Real pads may be there already, so only the difference counts.
	const int count = Input::get_singleton()->get_connected_joypads().size();
	const int pad = SDL_JoystickAttachVirtual(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 6, 15, 0);
	ASSERT_NE(pad, -1);
	run();
	EXPECT_EQ(Input::get_singleton()->get_connected_joypads().size(), count + 1);
	SDL_JoystickDetachVirtual(pad);
	run();
	EXPECT_EQ(Input::get_singleton()->get_connected_joypads().size(), count);
}

// SDL's finger ids can be any numbers, while touches need small ones. A new finger takes the
// lowest free number: 366 gets 0, 367 gets 1, and when 366 has gone 368 gets 0 again, while 367
// keeps 1.
TEST_F(OSWindows, numbers_the_fingers_that_are_on_the_screen) {
	const auto touch_with = [](SDL_FingerID p_finger, uint32_t p_type) {
		SDL_Event event = {};
		event.type = p_type;
		event.tfinger.windowID = find_sdl_window();
		event.tfinger.fingerId = p_finger;
		SDL_PushEvent(&event);
		return run();
	};
	EXPECT_EQ(touch_with(366, SDL_FINGERDOWN), "touch 0 at (0, 0)\n");
	EXPECT_EQ(touch_with(367, SDL_FINGERDOWN), "touch 1 at (0, 0)\n");
	EXPECT_EQ(touch_with(366, SDL_FINGERUP), "-touch 0 at (0, 0)\n");
	EXPECT_EQ(touch_with(368, SDL_FINGERDOWN), "touch 0 at (0, 0)\n");
	EXPECT_EQ(touch_with(367, SDL_FINGERUP), "-touch 1 at (0, 0)\n");
	EXPECT_EQ(touch_with(368, SDL_FINGERUP), "-touch 0 at (0, 0)\n");
}

TEST_F(OSWindows, lets_go_of_touches_and_buttons_when_the_focus_is_lost) {
	EXPECT_EQ(touch(3, TOUCHEVENTF_DOWN, 10, 10), "touch 3 at (10, 10)\n");
	// A finger that is down already isn't told again, and its place isn't noted either: the drag
	// to (12, 15) below is counted from (10, 10), which gives (2, 5). A motion of finger 4, which
	// never came down, is dropped.
	EXPECT_EQ(touch(3, TOUCHEVENTF_DOWN, 11, 11), "");
	EXPECT_EQ(touch(3, TOUCHEVENTF_MOVE, 12, 15), "drag 3 by (2, 5)\n");
	EXPECT_EQ(touch(4, TOUCHEVENTF_MOVE, 12, 15), "");
	EXPECT_EQ(touch(1, TOUCHEVENTF_DOWN, 20, 20), "touch 1 at (20, 20)\n");
	post(WM_KILLFOCUS, 0);
	// Fingers are let go in the order of their numbers, each at its last place. The release that
	// comes later must then be silent.
	EXPECT_EQ(run(), "-touch 1 at (20, 20)\n-touch 3 at (12, 15)\n");
	EXPECT_EQ(touch(1, TOUCHEVENTF_UP, 0, 0), "");

	// Buttons are told only once, whether their own release comes late or not at all.
	post(WM_MOUSEMOVE, 0, MAKELPARAM(1, 2));
	post(WM_RBUTTONDOWN, 0, MAKELPARAM(1, 2));
	run();
	// Losing the focus releases the held button; the real release in the same pass finds nothing
	// left to tell.
	post(WM_ACTIVATE, WA_INACTIVE);
	post(WM_RBUTTONUP, 0, MAKELPARAM(1, 2));
	EXPECT_EQ(run(), "focus out\n-button 2 at (1, 2) mask 0\n");
	EXPECT_EQ(Input::get_singleton()->get_mouse_button_mask(), 0);
	EXPECT_FALSE(os->is_window_focused());
	post(WM_ACTIVATE, WA_ACTIVE);
	EXPECT_EQ(run(), "focus in\n");
}

TEST_F(OSWindows, drops_events_when_asked) {
	post(WM_MOUSEMOVE, 0, MAKELPARAM(10, 20));
	post(WM_KEYDOWN, 'A');
	os->process_and_drop_events();
	EXPECT_EQ(run(), "");
	// Closing only asks the main loop. The window itself has to stay until that decides.
	post(WM_CLOSE, 0);
	EXPECT_EQ(run(), "quit\n");
	EXPECT_TRUE(IsWindow(main_hwnd));
}

TEST_F(OSWindows, changes_the_main_window) {
	const Vector2 position = os->get_window_position();
	os->set_window_size(Vector2(320, 240));
	run();
	EXPECT_EQ(os->get_window_size(), Vector2(320, 240));
	EXPECT_EQ(os->get_video_mode().width, 320);

	os->set_window_fullscreen(true);
	run();
	EXPECT_EQ(os->get_window_size(), os->get_screen_size(0));
	// A place given during full screen must not become the window's place afterwards; it returns
	// to where it was before.
	os->set_window_position(Vector2(1, 1));
	os->set_window_fullscreen(false);
	run();
	EXPECT_EQ(os->get_window_size(), Vector2(320, 240));
	EXPECT_EQ(os->get_window_position(), position);

	Reports reports;
	Silence silence;
	os->set_max_window_size(Vector2(500, 400));
	// Limits that contradict each other are refused and the old ones stay. 600 is above the
	// maximum of 500, so the minimum remains unset; later a maximum of 300 is below the minimum of
	// 350, so 500x400 remains.
	os->set_min_window_size(Vector2(600, 100));
	EXPECT_TRUE(reports.has("Minimum window size can't be larger"));
	EXPECT_EQ(os->get_min_window_size(), Vector2());
	os->set_min_window_size(Vector2(350, 100));
	reports.take();
	os->set_max_window_size(Vector2(300, 300));
	EXPECT_TRUE(reports.has("Maximum window size can't be smaller"));
	MINMAXINFO limits = {};
	// Sent, not posted, so the answer is there without a pass.
	SendMessageW(main_hwnd, WM_GETMINMAXINFO, 0, LPARAM(&limits));
	EXPECT_EQ(limits.ptMinTrackSize.x, 350);
	EXPECT_EQ(limits.ptMaxTrackSize.y, 400);
	os->set_max_window_size(Vector2());
	os->set_min_window_size(Vector2());
	// Such numbers fit no int. They may have any effect on the window but must not break the
	// program, and size and place are set anew afterwards.
	os->set_window_size(Vector2(1e30f, NAN));
	os->set_window_position(Vector2(NAN, -1e30f));
	run();
	os->set_window_position(position);
	os->set_window_size(Vector2(400, 300));
	run();

	// A screen that doesn't exist has no size and the default of 72 dpi.
	EXPECT_EQ(os->get_screen_size(5), Vector2());
	EXPECT_EQ(os->get_screen_dpi(5), 72);
	EXPECT_EQ(os->get_native_handle(OS::DISPLAY_HANDLE), nullptr);
	EXPECT_NE(os->get_native_handle(OS::OPENGL_CONTEXT), nullptr);

	os->set_clipboard("one\r\ntwo\nthree");
	// Line feeds become Windows line ends, but one that already has its carriage return gets no
	// second.
	EXPECT_EQ(os->get_clipboard(), "one\r\ntwo\r\nthree");
}

// A picture of an icon file: its size in the directory, and a bitmap of that size with a mask, or whatever else.
struct IconPicture {
	int width;
	// Number of colours in the directory; 0 stands for more than a byte can tell and shows up as
	// 32768 in the reports.
	int colors;
	std::string data;
};

// Makes a 24-bit bitmap as icons hold it: a header of 40 bytes, the picture and a mask of one bit
// per pixel, with rows filled up to 4 bytes. The header's height is doubled because it counts
// both. For 16 pixels rows take 48 and 4 bytes, so the whole has 40 + 52 * 16 = 872 bytes.
std::string make_bitmap(int p_size) {
	const uint32_t header[10] = { 40, uint32_t(p_size), uint32_t(p_size * 2), 1 | 24 << 16 };
	const int pitch = (p_size * 3 + 3) / 4 * 4;
	const int mask_pitch = (p_size + 31) / 32 * 4;
	return std::string(reinterpret_cast<const char *>(header), sizeof(header)) + std::string((pitch + mask_pitch) * p_size, '\x7f');
}

// Puts together a header of 6 bytes, an entry of 16 bytes for each picture, and then the pictures.
// An entry ends with size and offset: for two pictures the first starts at 6 + 2 * 16 = 38. Type 1
// is an icon, 2 a cursor.
std::string make_icon_file(int p_type, const std::vector<IconPicture> &p_pictures) {
	std::string file = { 0, 0, char(p_type), 0, char(p_pictures.size()), 0 };
	std::string data;
	for (const IconPicture &picture : p_pictures) {
		const uint32_t place[2] = { uint32_t(picture.data.size()), uint32_t(6 + p_pictures.size() * 16 + data.size()) };
		file += std::string{ char(picture.width), char(picture.width), char(picture.colors), 0, 1, 0, 24, 0 };
		file.append(reinterpret_cast<const char *>(place), sizeof(place));
		data += picture.data;
	}
	return file + data;
}

TEST_F(OSWindows, reads_icon_files) {
	const std::string damaged = make_icon_file(1, { { 16, 0, make_bitmap(16) } });
	const struct {
		std::string file;
		const char *report;
	} CASES[] = {
		{ make_icon_file(1, { { 16, 0, make_bitmap(16) }, { 32, 0, make_bitmap(32) } }), "" },
		{ make_icon_file(1, { { 32, 0, make_bitmap(32) }, { 48, 0, make_bitmap(48) } }),
				"No small icon found, reusing 48x48 @32768 icon!" },
		// More colours beat more pixels.
		{ make_icon_file(1, { { 32, 0, make_bitmap(32) }, { 48, 16, make_bitmap(48) } }),
				"No small icon found, reusing 32x32 @32768 icon!" },
		{ make_icon_file(1, { { 8, 0, make_bitmap(8) } }), "No valid icons found!" },
		{ make_icon_file(2, { { 32, 0, make_bitmap(32) } }), "Invalid icon file format!" },
		{ make_icon_file(1, { { 32, 0, "" } }), "Could not create 32x32 @32768 icon" },
		{ make_icon_file(1, { { 32, 0, "\x89PNG no picture" } }), "Could not create 32x32 @32768 icon" },
		{ damaged.substr(0, damaged.size() - 200), "Could not create 16x16 @32768 icon" },
		{ damaged.substr(0, 10), "No valid icons found!" },
		{ "", "Invalid icon file format!" },
	};
	const TemporaryDir dir;
	Silence silence;
	for (const auto &test : CASES) {
		dir.write("icon.ico", test.file);
		Reports reports;
		os->set_native_icon(dir.path("icon.ico"));
		// An empty report means that the file is fine and nothing may be reported.
		EXPECT_TRUE(*test.report ? reports.has(test.report) : reports.empty()) << test.report << " but: " << reports.take();
	}
}

TEST_F(OSWindows, refuses_icons_that_it_cannot_read) {
	const Silence silence;
	Reports reports;
	os->set_icon(Ref<Image>(memnew(Image(64, 64, false, Image::FORMAT_ETC2_RGB8))));
	EXPECT_TRUE(reports.has("The icon's image can't be decompressed."));
}

TEST_F(OSWindows, makes_cursors_of_textures) {
	const auto make_texture = [](int p_width, int p_height) {
		const Ref<ImageTexture> texture(memnew(ImageTexture));
		texture->create_from_image(Ref<Image>(memnew(Image(p_width, p_height, false, Image::FORMAT_RGBA8))));
		return Ref<Resource>(texture);
	};
	// SetCursor() returns the cursor shown before, which is the OS's own arrow, to be compared
	// with at the end.
	const HCURSOR arrow = SetCursor(LoadCursorA(nullptr, reinterpret_cast<const char *>(IDC_ARROW)));
	// The shown cursor can be learnt only by replacing it, so it is put back at once.
	const auto get_shown = []() {
		const HCURSOR shown = SetCursor(nullptr);
		SetCursor(shown);
		return shown;
	};
	// 256 is the largest side allowed, and a hotspot on the far edge still counts as inside; 257
	// is refused below.
	const Ref<Resource> large = make_texture(256, 256);
	os->set_custom_mouse_cursor(large.get_ref_ptr(), OS::CURSOR_ARROW, Vector2(256, 256));
	const HCURSOR custom = get_shown();
	EXPECT_NE(custom, arrow);
	os->set_cursor_shape(OS::CURSOR_IBEAM);
	EXPECT_NE(get_shown(), custom);
	// The same again makes its shape the current one.
	os->set_custom_mouse_cursor(large.get_ref_ptr(), OS::CURSOR_ARROW, Vector2(256, 256));
	EXPECT_EQ(get_shown(), custom);

	// Hidden, only the shape is noted.
	os->set_mouse_mode(OS::MOUSE_MODE_HIDDEN);
	EXPECT_EQ(get_shown(), nullptr);
	// Changing the shape must not bring a hidden cursor back. The shape chosen last is the one
	// that appears when the mouse is visible again.
	os->set_cursor_shape(OS::CURSOR_WAIT);
	EXPECT_EQ(get_shown(), nullptr);
	os->set_cursor_shape(OS::CURSOR_ARROW);
	os->set_mouse_mode(OS::MOUSE_MODE_VISIBLE);
	EXPECT_EQ(get_shown(), custom);

	{
		Reports reports;
		Silence silence;
		const Ref<Resource> too_large = make_texture(257, 1);
		os->set_custom_mouse_cursor(too_large.get_ref_ptr(), OS::CURSOR_ARROW, Vector2());
		EXPECT_TRUE(reports.has("size.width > 256"));
		os->set_custom_mouse_cursor(large.get_ref_ptr(), OS::CURSOR_ARROW, Vector2(-1, 0));
		EXPECT_TRUE(reports.has("p_hotspot.x < 0"));
		os->set_cursor_shape(OS::CURSOR_MAX);
		EXPECT_TRUE(reports.has("p_shape"));
	}
	// A texture may get a new picture.
	const Ref<ImageTexture> brush(make_texture(8, 8));
	os->set_custom_mouse_cursor(brush.get_ref_ptr(), OS::CURSOR_ARROW, Vector2(4, 4));
	const HCURSOR small_brush = get_shown();
	brush->create_from_image(Ref<Image>(memnew(Image(16, 16, false, Image::FORMAT_RGBA8))));
	// Same texture, shape and hotspot as before, but another picture: the cursor must be made anew
	// and not taken for the old one.
	os->set_custom_mouse_cursor(brush.get_ref_ptr(), OS::CURSOR_ARROW, Vector2(4, 4));
	EXPECT_NE(get_shown(), small_brush);
	// No texture gives the shape its system cursor back.
	os->set_custom_mouse_cursor(RefPtr(), OS::CURSOR_ARROW, Vector2());
	EXPECT_EQ(get_shown(), arrow);
}

TEST_F(OSWindows, serves_the_desktop) {
	const TemporaryDir dir;
	// Tests leave nobody's variables changed.
	struct Variable {
		const char *name;
		// Read when the object is made, before the test sets anything. The destructor puts it
		// back, and takes an empty value for one that wasn't set.
		const String old = OS::get_singleton()->get_environment(name);
		~Variable() { old.empty() ? unsetenv(name) : setenv(name, old.utf8().get_data(), 1); }
	} data_home{ "XDG_DATA_HOME" }, config_home{ "XDG_CONFIG_HOME" }, all_locales{ "LC_ALL" };
	os->set_environment("XDG_DATA_HOME", dir.path("data"));
	os->set_environment("XDG_CONFIG_HOME", dir.path("config"));
	EXPECT_EQ(os->get_data_path(), dir.path("data"));
	unsetenv("XDG_DATA_HOME");
	// Without a data directory the configuration directory takes its place.
	EXPECT_EQ(os->get_data_path(), dir.path("config"));
	os->set_environment("XDG_DATA_HOME", dir.path("data"));
	for (const auto &[locale, language] :
			{ std::pair("zh_CN.UTF-8", "zh_CN"), { "zh_TW", "en" }, { "fr_FR.UTF-8", "en" }, { "C", "en" } }) {
		os->set_environment("LC_ALL", locale);
		EXPECT_EQ(os->get_locale(), language);
	}

	// Two of one name go into the trash and can come back.
	for (const char *text : { "first", "second" }) {
		dir.write("a note.txt", text);
		EXPECT_EQ(os->move_to_trash(dir.path("a note.txt")), OK);
	}
	// The second file of the name gets ".2" and must not replace the first. The note about it
	// holds the old path with the space written as %20.
	EXPECT_EQ(dir.read("data/Trash/files/a note.txt"), "first");
	EXPECT_EQ(dir.read("data/Trash/files/a note.txt.2"), "second");
	EXPECT_NE(dir.read("data/Trash/info/a note.txt.2.trashinfo").find("/a%20note.txt\nDeletionDate="), std::string::npos);

	Reports reports;
	Silence silence;
	// The file lies in the trash already, so there is nothing left to move.
	EXPECT_EQ(os->move_to_trash(dir.path("a note.txt")), FAILED);
	void *library = nullptr;
	EXPECT_EQ(os->open_dynamic_library(dir.path("none.so"), library), ERR_CANT_OPEN);
	EXPECT_TRUE(reports.has(("Can't open dynamic library: " + dir.native("none.so")).c_str()));
	void *symbol = nullptr;
	EXPECT_EQ(os->get_dynamic_library_symbol_handle(nullptr, "no_such_symbol", symbol, true), ERR_CANT_RESOLVE);
	EXPECT_EQ(os->get_system_dir(OS::SystemDir(8)), "");
	EXPECT_EQ(os->set_cwd(dir.path("none")), ERR_CANT_OPEN);
}

TEST_F(OSWindows, starts_programs) {
	List<String> arguments;
	// With an empty path the first argument is the program. The shell takes the first word after
	// its script as $0 and counts the rest, "two words" and "", so it exits with 2. A dropped
	// empty argument or a split at the space would change that number.
	for (const char *argument : { "sh", "-c", "exit $#", "", "two words", "" }) {
		arguments.push_back(argument);
	}
	int exit_code = 0;
	EXPECT_EQ(os->execute("", arguments, true, nullptr, nullptr, &exit_code), OK);
	EXPECT_EQ(exit_code, 2);
	Silence silence;
	// Programs in an emulator aren't told.
	if (!getenv("EMULATOR")) {
		EXPECT_EQ(os->execute("no-such-program", List<String>(), true), ERR_CANT_FORK);
		Array output{ "old" };
		EXPECT_EQ(_OS().execute("no-such-program", Vector<String>(), true, output, false), -1);
		// What the array held before must be gone even when the program can't start.
		EXPECT_EQ(output, Array{ "" });
	}
	// Runs in a child process, as it ends the process that calls it.
	EXPECT_EXIT(os->kill(getpid()), testing::ExitedWithCode(0), "");
}

// The program lies in app/bin and the updater two directories above. A newer Update.exe beside the
// program has to be moved over the old one before it is started.
TEST_F(OSWindows, brings_the_updater_up_to_date_and_starts_it) {
	const TemporaryDir dir;
	os->executable_path = dir.path("app/bin/player");
	ProjectSettings::get_singleton()->set("application/config/update_server", "http://update.example");
	{
		Reports reports;
		Silence silence;
		os->hvk_check_for_update();
		EXPECT_TRUE(reports.has(("update file is missing!" + dir.native("Update.exe")).c_str()));
	}
	// A script in the updater's place: it writes its arguments into the pipe beside it, by which
	// the test learns that it ran and with what.
	const std::string script = "#!/bin/sh\necho $@ >${0%/*}/arguments\n";
	dir.write("Update.exe", "old");
	dir.write("app/bin/Update.exe", script);
	mkfifo(dir.native("arguments").c_str(), 0600);
	// Open for both, so that it stays open between two writers.
	const int pipe = open(dir.native("arguments").c_str(), O_RDWR | O_NONBLOCK);
	// In the second round no new updater lies beside the program; the one that was moved in the
	// first round must start again.
	for (const bool is_back_update : { false, true }) {
		os->hvk_check_for_update(is_back_update);
		pollfd event = { pipe, POLLIN, 0 };
		// The updater is a process of its own, so wait for its text, but for ten seconds at most.
		ASSERT_EQ(poll(&event, 1, 10000), 1);
		char text[200] = {};
		EXPECT_GT(read(pipe, text, sizeof(text) - 1), 0);
		EXPECT_EQ(text,
				(is_back_update ? "--backUpdate" : "--updateHVK") + std::string(" http://update.example/orvane/update/ QNR2023/express/ ") +
						std::to_string(getpid()) + "\n");
		EXPECT_EQ(dir.read("Update.exe"), script);
		EXPECT_EQ(dir.list("app/bin"), "");
	}
	close(pipe);
	os->executable_path = "";
}

// A node that asks for its window to be closed, as render windows do.
class Pane : public WindowInterface {
	OBJECT_CLASS(Pane, WindowInterface);

public:
	int closed = 0;

	explicit Pane(bool p_exclusive) {
		input_exclusive = p_exclusive;
		opened = true;
	}
	// Asks the OS to close the window even when the OS is just closing it and has told this node.
	// The test wants closed to be 1, so the inner call must not tell the node again.
	void close(bool) override {
		++closed;
		opened = false;
		OS::get_singleton()->window_close(get_win_rid());
	}
};

TEST_F(OSWindows, makes_and_closes_extra_windows) {
	HVKDisplayServer *server = HVKDisplayServer::get_singleton();
	OS::VideoMode mode;
	mode.width = 200;
	mode.height = 100;
	mode.resizable = true;
	const RID window = server->create_window(mode);
	ASSERT_TRUE(window.is_valid());
	EXPECT_EQ(server->get_window_size(window), Vector2(200, 100));
	// Asking empties the list, so afterwards only the resize that follows can be in it.
	os->get_resized_windows();
	os->window_set_size(window, Vector2(220, 110));
	run();
	EXPECT_EQ(os->get_resized_windows(), Vector<RID>({ window }));
	EXPECT_TRUE(os->get_resized_windows().empty());

	// A window has a surface of its own, and the main window's context.
	const HGLRC context = wglGetCurrentContext();
	const HDC surface = wglGetCurrentDC();
	server->make_current(window);
	// The device context is the window's handle in this platform layer, which gives the tests a
	// way to post messages to extra windows.
	const HWND extra = HWND(wglGetCurrentDC());
	EXPECT_NE(extra, main_hwnd);
	EXPECT_EQ(wglGetCurrentContext(), context);
	server->swap_buffers(window);
	// Swapping also makes the main window's surface the current one again.
	EXPECT_EQ(wglGetCurrentDC(), surface);

	Pane *pane = memnew(Pane(true));
	pane->set_win_rid(window);
	os->window_attach_node(window, pane);
	EXPECT_TRUE(os->has_open_exclusive_window());
	post(WM_LBUTTONDOWN, 0, 0, extra);
	post(WM_LBUTTONUP, 0, 0, extra);
	run();
	EXPECT_EQ(loop->window, window);
	EXPECT_EQ(os->get_input_window(), window);
	// The others' events have no window meanwhile, and a small extra window stops nothing.
	post(WM_KEYDOWN, 'A');
	post(WM_SIZE, SIZE_MINIMIZED, 0, extra);
	run();
	EXPECT_TRUE(loop->window.is_null());
	EXPECT_TRUE(os->can_draw());

	os->window_close(window);
	run();
	EXPECT_EQ(pane->closed, 1);
	EXPECT_FALSE(IsWindow(extra));
	EXPECT_TRUE(os->get_input_window().is_null());
	EXPECT_FALSE(os->has_open_exclusive_window());
	Reports reports;
	Silence silence;
	// The RID is no longer known once the window is closed; using it is reported and does nothing
	// more.
	os->window_set_title(window, "gone");
	EXPECT_TRUE(reports.has("!id_map.has(p_rid.get_data())"));
	memdelete(pane);
}

TEST_F(OSWindows, keeps_windows_apart) {
	OS::VideoMode mode;
	mode.width = 200;
	mode.height = 100;
	mode.resizable = true;
	mode.min_width = 50;
	const RID window = os->create_window(mode);
	// Made current just to learn its handle; the swap brings the main surface back.
	os->window_make_current(window);
	const HWND extra = HWND(wglGetCurrentDC());
	os->window_swap_buffers(window);
	const auto get_limits = [](HWND p_hwnd) {
		MINMAXINFO limits = {};
		SendMessageW(p_hwnd, WM_GETMINMAXINFO, 0, LPARAM(&limits));
		return Vector2(limits.ptMinTrackSize.x, limits.ptMaxTrackSize.x);
	};
	const auto get_rect = [](HWND p_hwnd) {
		RECT rect = {};
		GetWindowRect(p_hwnd, &rect);
		return Rect2(rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top);
	};
	// The minimum belongs to one window, the maximum to both: the extra window has its own 50 from
	// the mode but also gets 900, and the main window has 70 and 900.
	os->set_min_window_size(Vector2(70, 0));
	os->set_max_window_size(Vector2(900, 900));

	// Both go full screen and return in turn, each to its own place.
	os->window_show_and_focus(window);
	os->window_set_position(window, Vector2(30, 40));
	run();
	const Rect2 main_rect = get_rect(main_hwnd);
	const Rect2 extra_rect = get_rect(extra);
	post(WM_SIZE, SIZE_MAXIMIZED, MAKELPARAM(400, 300));
	run();
	os->window_set_fullscreen(window, true);
	os->set_window_fullscreen(true);
	run();
	EXPECT_EQ(os->window_get_size(window), os->get_screen_size(0));
	// In full screen the limits are lifted, or the window might not fill the screen.
	EXPECT_EQ(get_limits(extra), Vector2());
	os->window_set_fullscreen(window, false);
	run();
	EXPECT_EQ(get_rect(extra), extra_rect);
	EXPECT_TRUE(os->is_window_fullscreen());
	os->set_window_fullscreen(false);
	run();
	EXPECT_EQ(get_rect(main_hwnd), main_rect);
	EXPECT_EQ(get_limits(extra), Vector2(50, 900));
	EXPECT_EQ(get_limits(main_hwnd), Vector2(70, 900));

	// The pointer is in the main window when the other one goes.
	post(WM_MOUSEMOVE, 0, MAKELPARAM(10, 20));
	run();
	os->window_close(window);
	// No "exit" may come, since the pointer wasn't in the window that closed.
	EXPECT_EQ(run(), "");

	// What is held in a window is let go when that is closed.
	const RID second = os->create_window(mode);
	os->window_make_current(second);
	const HWND second_hwnd = HWND(wglGetCurrentDC());
	os->window_swap_buffers(second);
	post(WM_RBUTTONDOWN, MK_RBUTTON, MAKELPARAM(1, 2), second_hwnd);
	run();
	os->window_close(second);
	// The release is told where the pointer last moved, in the main window, and not at the place
	// of the press.
	EXPECT_EQ(run(), "-button 2 at (10, 20) mask 0\n");
	EXPECT_EQ(os->get_mouse_button_state(), 0);
	os->set_min_window_size(Vector2());
	os->set_max_window_size(Vector2());
}

// The block as the companion viewer makes it.
TEST_F(OSWindows, monitors_tell_what_the_renderer_holds) {
	VisualServer *server = VisualServer::get_singleton();
	Performance *performance = memnew(Performance);
	// Other things are loaded too, so the test compares the growth: 64 * 64 pixels of 4 bytes are
	// 16384.
	const float textures = performance->get_monitor(Performance::RENDER_TEXTURE_MEM_USED);
	const float all = performance->get_monitor(Performance::RENDER_VIDEO_MEM_USED);
	const RID texture = server->texture_create();
	server->texture_allocate(texture, 64, 64, 0, Image::FORMAT_RGBA8, VisualServer::TEXTURE_TYPE_2D, 0);
	server->texture_set_data(texture, Ref<Image>(memnew(Image(64, 64, false, Image::FORMAT_RGBA8))));
	// Lets the renderer finish its commands before the monitors are read.
	server->sync();
	EXPECT_EQ(performance->get_monitor(Performance::RENDER_TEXTURE_MEM_USED) - textures, 64 * 64 * 4);
	EXPECT_EQ(performance->get_monitor(Performance::RENDER_VIDEO_MEM_USED) - all, 64 * 64 * 4);
	server->free(texture);
	memdelete(performance);
}

// The block starts with two numbers, a state and a flag for being active. Closing the window in XR
// mode 1 must clear the flag and leave the state at 3; in mode 0 both stay.
TEST_F(OSWindows, tells_the_companion_viewer_when_it_closes) {
	CompanionBlock companion(8);
	EXPECT_FALSE(TanoruSharedMemory::get_singleton()->open_view()) << "Too small for what is written later.";
	ASSERT_TRUE(companion.resize(sizeof(TanoruSharedBlock)));
	const auto close_window = [file = companion.get_file()](int p_xr_mode) {
		const int32_t state_and_active[] = { 3, 1 };
		EXPECT_EQ(pwrite(file, state_and_active, 8, 0), 8);
		os->set_xr_mode(p_xr_mode);
		post(WM_CLOSE, 0);
		EXPECT_EQ(run(), "quit\n");
		os->set_xr_mode(0);
		int32_t now[2] = {};
		EXPECT_EQ(pread(file, now, 8, 0), 8);
		EXPECT_EQ(now[0], 3);
		return now[1];
	};
	EXPECT_EQ(close_window(0), 1);
	EXPECT_EQ(close_window(1), 0);
}

} // namespace

// Each in a process of its own: drivers look at the variable once.
TEST(OSWindowsRenderer, falls_back_to_an_older_opengl_when_the_project_allows_it) {
	if (getenv("EMULATOR")) {
		GTEST_SKIP() << "Programs in an emulator can't start themselves anew.";
	}
	// Starts the program anew for each check, where a plain fork would inherit drivers that have
	// read their variables already.
	GTEST_FLAG_SET(death_test_style, "threadsafe");
	// An exit code for a failed start, which must differ from the numbers of the video drivers. It
	// hides the Error of the same name in here.
	constexpr int FAILED = 9;
	const auto start = [](int p_driver, bool p_can_fall_back, const char *p_opengl) {
		const Silence silence;
		setenv("SDL_VIDEODRIVER", "offscreen", 1);
		setenv("SDL_AUDIODRIVER", "dummy", 1);
		setenv("MESA_GL_VERSION_OVERRIDE", p_opengl, 1);
		ProjectSettings::get_singleton()->set("rendering/quality/driver/fallback_to_gles2", p_can_fall_back);
		memnew(InputMap);
		OS_Windows *os = memnew(OS_Windows);
		const Error err = os->initialize(OS::VideoMode(), p_driver, 0);
		// Hands the result to the parent as the exit code and skips the destructors, as the OS is
		// still running.
		_exit(err == OK ? os->get_current_video_driver() : FAILED);
	};
	// OpenGL 2.1 is too old for GLES3: with leave to fall back GLES2 starts, without it the start
	// fails. When GLES2 is asked for, a newer OpenGL must not change the choice.
	EXPECT_EXIT(start(OS::VIDEO_DRIVER_GLES3, true, "2.1"), testing::ExitedWithCode(OS::VIDEO_DRIVER_GLES2), "");
	EXPECT_EXIT(start(OS::VIDEO_DRIVER_GLES3, false, "2.1"), testing::ExitedWithCode(FAILED), "");
	EXPECT_EXIT(start(OS::VIDEO_DRIVER_GLES2, false, "4.5"), testing::ExitedWithCode(OS::VIDEO_DRIVER_GLES2), "");
}
