// Joypads, tablets, battery and MIDI, as the platform reads them. SDL's virtual joysticks stand in for real ones.
#include "core/engine/main_loop.h"
#include "core/input/input_default.h"
#include "core/input/input_map.h"
#include "drivers/winmidi/midi_driver_winmidi.h"
#include "platform/windows/joypad_windows.h"
#include "platform/windows/power_windows.h"
#include "tests/headless_os.h"
#include "tests/reports.h"

#include <SDL2/SDL.h>
#include <gtest/gtest.h>

namespace {

// A pad whose buttons and axes the test sets and whose rumble it reads back. SDL keeps the address
// of this object for the rumble callback, so it must stay in place while the pad is attached.
class VirtualPad {
	SDL_Joystick *joystick;

public:
	VirtualPad(SDL_JoystickType p_type, uint16_t p_vendor, uint16_t p_product) {
		SDL_VirtualJoystickDesc description = {};
		description.version = SDL_VIRTUAL_JOYSTICK_DESC_VERSION;
		description.type = p_type;
		description.naxes = 6;
		description.nbuttons = 15;
		description.nhats = 1;
		description.vendor_id = p_vendor;
		description.product_id = p_product;
		description.name = "Test Pad";
		description.userdata = this;
		description.Rumble = [](void *p_pad, Uint16 p_low, Uint16 p_high) {
			static_cast<VirtualPad *>(p_pad)->low = p_low;
			static_cast<VirtualPad *>(p_pad)->high = p_high;
			return 0;
		};
		joystick = SDL_JoystickOpen(SDL_JoystickAttachVirtualEx(&description));
	}
	~VirtualPad() { unplug(); }

	// The last strengths that SDL handed to the rumble callback, from 0 to 65535.
	int low = 0;
	int high = 0;

	// Detaching takes a device index, and indices shift when other pads come and go, so the
	// present one is looked up by the instance id. The null pointer afterwards makes the
	// destructor's call harmless after an explicit one.
	void unplug() {
		if (!joystick) {
			return;
		}
		for (int i = 0; i < SDL_NumJoysticks(); ++i) {
			if (SDL_JoystickGetDeviceInstanceID(i) == SDL_JoystickInstanceID(joystick)) {
				SDL_JoystickDetachVirtual(i);
				break;
			}
		}
		SDL_JoystickClose(joystick);
		joystick = nullptr;
	}
	void set_axis(int p_axis, int p_value) { SDL_JoystickSetVirtualAxis(joystick, p_axis, Sint16(p_value)); }
	void set_button(int p_button, bool p_pressed) { SDL_JoystickSetVirtualButton(joystick, p_button, p_pressed); }
	void set_hat(int p_mask) { SDL_JoystickSetVirtualHat(joystick, 0, Uint8(p_mask)); }
};

TEST(JoypadWindows, serves_pads_of_both_kinds) {
	// No window has the focus here, and SDL would hold back the events of a program in the
	// background.
	SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
	ASSERT_EQ(SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER), 0);
	if (SDL_NumJoysticks() != 0) {
		GTEST_SKIP() << "A real pad is in the way.";
	}
	InputMap map;
	InputDefault input;
	VirtualPad gamepad(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 0x1234, 0x0001);
	JoypadWindows joypads(&input, nullptr);
	ASSERT_EQ(input.get_connected_joypads().size(), 1);
	EXPECT_EQ(input.get_joy_guid(0), "__XINPUT_DEVICE__");

	gamepad.set_button(SDL_CONTROLLER_BUTTON_A, true);
	gamepad.set_button(SDL_CONTROLLER_BUTTON_DPAD_LEFT, true);
	// Both ends of the range must be exact: -32768 gives -1 and, for the trigger below, 32767
	// gives 1. The trigger counts as a button as well.
	gamepad.set_axis(SDL_CONTROLLER_AXIS_LEFTX, -32768);
	gamepad.set_axis(SDL_CONTROLLER_AXIS_LEFTY, -32768);
	gamepad.set_axis(SDL_CONTROLLER_AXIS_TRIGGERRIGHT, 32767);
	joypads.poll_joypads();
	EXPECT_TRUE(input.is_joy_button_pressed(0, JOY_XBOX_A));
	EXPECT_TRUE(input.is_joy_button_pressed(0, JOY_DPAD_LEFT));
	EXPECT_TRUE(input.is_joy_button_pressed(0, JOY_R2));
	EXPECT_EQ(input.get_joy_axis(0, JOY_ANALOG_LX), -1);
	EXPECT_EQ(input.get_joy_axis(0, JOY_ANALOG_LY), -1);
	EXPECT_EQ(input.get_joy_axis(0, JOY_ANALOG_R2), 1);

	// With a clock set by hand the end of the vibration is exact: it starts at 1 s, lasts 2 s and
	// is over at 3 s. The strong motor's 1 becomes 65535 in low, the weak one's 0.5 becomes 32767
	// in high, cut from 32767.5.
	HeadlessOS::get()->fake_ticks = 1000000;
	input.start_joy_vibration(0, 0.5f, 1, 2);
	joypads.poll_joypads();
	EXPECT_EQ(gamepad.low, 65535);
	EXPECT_EQ(gamepad.high, 32767);
	HeadlessOS::get()->fake_ticks += 2000000;
	joypads.poll_joypads();
	EXPECT_EQ(gamepad.low, 0);
	HeadlessOS::get()->fake_ticks = 0;

	VirtualPad stick(SDL_JOYSTICK_TYPE_ARCADE_STICK, 0x046D, 0xC216);
	joypads.probe_joypads();
	// Probing again must not add the same stick twice.
	joypads.probe_joypads();
	ASSERT_EQ(input.get_connected_joypads().size(), 2);
	// Vendor and product stand in it with the low byte first: 0x046D as 6d04 and 0xC216 as 16c2.
	EXPECT_EQ(input.get_joy_guid(1), "030000006d04000016c2000000000000");
	EXPECT_EQ(input.get_joy_name(1), "Test Pad");
	stick.set_button(9, true);
	// 16384 / 32768 is exactly 0.5. The hat's diagonal below has to press two direction buttons at
	// once.
	stick.set_axis(3, 16384);
	stick.set_hat(SDL_HAT_RIGHTDOWN);
	joypads.poll_joypads();
	EXPECT_TRUE(input.is_joy_button_pressed(1, 9));
	EXPECT_TRUE(input.is_joy_button_pressed(1, JOY_DPAD_DOWN));
	EXPECT_TRUE(input.is_joy_button_pressed(1, JOY_DPAD_RIGHT));
	EXPECT_EQ(input.get_joy_axis(1, 3), 0.5f);

	gamepad.unplug();
	joypads.probe_joypads();
	ASSERT_EQ(input.get_connected_joypads().size(), 1);
	// The stick keeps number 1 although number 0 is free again.
	EXPECT_EQ(input.get_connected_joypads()[0], Variant(1));
	stick.unplug();
	joypads.probe_joypads();
	EXPECT_TRUE(input.get_connected_joypads().empty());

	// The next pad of the same number.
	VirtualPad other(SDL_JOYSTICK_TYPE_GAMECONTROLLER, 0x1234, 0x0001);
	joypads.probe_joypads();
	joypads.poll_joypads();
	EXPECT_EQ(input.get_connected_joypads().size(), 1);
	EXPECT_EQ(other.low, 0);
}

TEST(PowerWindows, reads_the_state_of_the_battery) {
	// What Windows gives for a time that it doesn't know; it has to come out as -1.
	static constexpr DWORD UNKNOWN = 0xFFFFFFFF;
	// A percentage above 100 is cut to 100, and 255, which stands for unknown, becomes -1. With no
	// battery (0x80) or an unknown state (0xFF), the 50 percent and 600 seconds that are given too
	// must be ignored.
	const struct {
		SYSTEM_POWER_STATUS status;
		OS::PowerState state;
		int seconds;
		int percent;
	} CASES[] = {
		{ { 0, 0, 50, 0, 600, UNKNOWN }, OS::POWERSTATE_ON_BATTERY, 600, 50 },
		{ { 1, 0, 101, 0, UNKNOWN, UNKNOWN }, OS::POWERSTATE_CHARGED, -1, 100 },
		{ { 1, 0x8, 255, 0, UNKNOWN, UNKNOWN }, OS::POWERSTATE_CHARGING, -1, -1 },
		{ { 1, 0x80, 50, 0, 600, UNKNOWN }, OS::POWERSTATE_NO_BATTERY, -1, -1 },
		{ { 1, 0xFF, 50, 0, 600, UNKNOWN }, OS::POWERSTATE_UNKNOWN, -1, -1 },
	};
	for (const auto &test : CASES) {
		const PowerWindows power(test.status);
		EXPECT_EQ(power.power_state, test.state);
		EXPECT_EQ(power.seconds_left, test.seconds);
		EXPECT_EQ(power.percent_left, test.percent);
	}
}

TEST(MIDIDriverWinMidi, hands_on_short_messages) {
	class Receiver : public MainLoop {
	public:
		Ref<InputEventMIDI> midi;
		// The reference becomes null for an event of another class, so a valid one proves that a
		// MIDI event came.
		void input_event(const Ref<InputEvent> &p_event) override { midi = p_event; }
	} loop;
	InputMap map;
	InputDefault input;
	input.attach_main_loop(&loop);
	// Another kind of message with the same data must give no event. In 0x403C91 the lowest byte
	// 0x91 is note on for channel 1, then come pitch 0x3C = 60 and velocity 0x40 = 64.
	MIDIDriverWinMidi::midi_in_callback(nullptr, MIM_DATA + 1, 0, 0x403C91, 0);
	EXPECT_TRUE(loop.midi.is_null());
	MIDIDriverWinMidi::midi_in_callback(nullptr, MIM_DATA, 0, 0x403C91, 0);
	ASSERT_TRUE(loop.midi.is_valid());
	EXPECT_EQ(loop.midi->get_channel(), 1);
	EXPECT_EQ(loop.midi->get_message(), MIDI_MESSAGE_NOTE_ON);
	EXPECT_EQ(loop.midi->get_pitch(), 60);
	EXPECT_EQ(loop.midi->get_velocity(), 64);
}

} // namespace
