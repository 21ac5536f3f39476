// Finds the joypads and tells the input state what they report, in their own numbers; plays the vibration that scripts ask for.
//
// Pads come from XInput, up to four, and from DirectInput for all others. They share the ids that `InputDefault` hands out. The
// platform owns the one object and probes again whenever a device comes or goes.
#pragma once

#include "core/containers/vector.h"
#include "core/math/vector2.h"
#include "platform/winapi/winapi_joypads.h"

#include <bitset>

class InputDefault;

class JoypadWindows {
	static constexpr int JOYPAD_COUNT = 16;

	struct XInputPad {
		bool attached = false;
		int id = -1;
		DWORD last_packet = 0;
		bool vibrating = false;
		// The input state's time of the request that was obeyed last, and the end of it; 0 for none.
		uint64_t vibration_timestamp = 0;
		uint64_t vibration_end = 0;
	};

	struct DirectInputPad {
		// Null for none.
		IDirectInputDevice8A *device = nullptr;
		GUID instance_guid = {};
		// Seen by the probe that is under way.
		bool confirmed = false;
		std::bitset<128> buttons;
		// Where the axes are in the device's state, in the order of their numbers.
		Vector<int> axis_offsets;
		int slider_count = 0;
	};

	InputDefault *const input;
	const HWND window_handle;
	IDirectInput8A *dinput = nullptr;
	XInputPad xinput_pads[XUSER_MAX_COUNT];
	// By id.
	DirectInputPad dinput_pads[JOYPAD_COUNT];

	void _probe_xinput_pad(int p_index);
	void _poll_xinput_pad(int p_index);
	void _vibrate(int p_index);
	void _set_vibration(int p_index, const Vector2 &p_strength, uint64_t p_timestamp, float p_duration);

	static bool is_xinput_device(const GUID &p_product);
	static BOOL on_dinput_device(const DIDEVICEINSTANCEA *p_instance, void *p_joypads);
	static BOOL on_dinput_object(const DIDEVICEOBJECTINSTANCEA *p_object, void *p_pad);
	void setup_dinput_joypad(const DIDEVICEINSTANCEA &p_instance);
	void detach_dinput_joypad(int p_id);
	void _poll_dinput_pad(int p_id);

public:
	JoypadWindows(InputDefault *p_input, HWND p_window_handle);
	~JoypadWindows();
	JoypadWindows(const JoypadWindows &) = delete;
	JoypadWindows &operator=(const JoypadWindows &) = delete;

	void probe_joypads();
	void poll_joypads();
};
