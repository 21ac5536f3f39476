/*
 * Feeds game controllers from XInput and DirectInput into the engine's input object. probe_joypads
 * finds what has come and gone, first in XInput's fixed slots, then by listing DirectInput's
 * devices; those recognised as XInput's are left out there, so that a pad isn't reported twice.
 * poll_joypads reads the known pads, passes on their state and runs the vibration of the XInput
 * ones. Both kinds take their ids from the input object; a DirectInput pad's id is also its index
 * in dinput_pads, while an XInput pad keeps its id in its slot.
 */
#include "platform/windows/joypad_windows.h"

#include "core/engine/os.h"
#include "core/input/input_default.h"

#include <cstring>
#include <iterator>

JoypadWindows::JoypadWindows(InputDefault *p_input, HWND p_window_handle) : input(p_input), window_handle(p_window_handle) {
	void *created = nullptr;
	const HRESULT result = DirectInput8Create(GetModuleHandleA(nullptr), DIRECTINPUT_VERSION, IID_IDirectInput8A, &created, nullptr);
	if (result != DI_OK) {
		PRINT_ERROR("Couldn't initialize DirectInput. Error: " + itos(result));
		if (result == E_OUTOFMEMORY) {
			PRINT_ERROR("The Windows DirectInput subsystem could not allocate sufficient memory.");
			PRINT_ERROR("Rebooting your PC may solve this issue.");
		}
		return;
	}
	dinput = static_cast<IDirectInput8A *>(created);
	probe_joypads();
}

JoypadWindows::~JoypadWindows() {
	// Empty slots are passed over, so this also holds when DirectInput never started.
	for (int i = 0; i < JOYPAD_COUNT; ++i) {
		detach_dinput_joypad(i);
	}
	if (dinput) {
		dinput->Release();
	}
}

void JoypadWindows::probe_joypads() {
	FAIL_NULL(dinput, "DirectInput not initialized. Rebooting your PC may solve this issue.");
	for (int i = 0; i < int(XUSER_MAX_COUNT); ++i) {
		_probe_xinput_pad(i);
	}
	// All count as gone until the enumeration, which calls back before it returns, confirms those
	// still attached. What is left unconfirmed gets detached.
	for (DirectInputPad &pad : dinput_pads) {
		pad.confirmed = false;
	}
	dinput->EnumDevices(DI8DEVCLASS_GAMECTRL, on_dinput_device, this, DIEDFL_ATTACHEDONLY);
	for (int i = 0; i < JOYPAD_COUNT; ++i) {
		if (!dinput_pads[i].confirmed) {
			detach_dinput_joypad(i);
		}
	}
}

void JoypadWindows::poll_joypads() {
	for (int i = 0; i < int(XUSER_MAX_COUNT); ++i) {
		if (xinput_pads[i].attached) {
			_poll_xinput_pad(i);
			_vibrate(i);
		}
	}
	for (int i = 0; i < JOYPAD_COUNT; ++i) {
		if (dinput_pads[i].device) {
			_poll_dinput_pad(i);
		}
	}
}

// XInput.

void JoypadWindows::_probe_xinput_pad(int p_index) {
	XInputPad &pad = xinput_pads[p_index];
	XINPUT_STATE state = {};
	const bool is_connected = XInputGetState(p_index, &state) == ERROR_SUCCESS;
	if (is_connected == pad.attached) {
		return;
	}
	if (!is_connected) {
		pad.attached = false;
		input->joy_connection_changed(pad.id, false, "", "");
		return;
	}
	const int id = input->get_unused_joy_id();
	// With no id free the pad stays unattached, and the next probe tries again.
	if (id != -1) {
		pad = XInputPad();
		pad.attached = true;
		pad.id = id;
		// What was asked of the number's last pad is none of this one's business.
		pad.vibration_timestamp = input->get_joy_vibration_timestamp(id);
		input->joy_connection_changed(id, true, "XInput Gamepad", "__XINPUT_DEVICE__");
	}
}

void JoypadWindows::_poll_xinput_pad(int p_index) {
	XInputPad &pad = xinput_pads[p_index];
	// One that is gone reports nothing pressed until the next probe.
	XINPUT_STATE state = {};
	XInputGetState(p_index, &state);
	// XInput changes the packet number along with the state, so an equal one means nothing new to
	// send.
	if (state.dwPacketNumber == pad.last_packet) {
		return;
	}
	pad.last_packet = state.dwPacketNumber;
	const XINPUT_GAMEPAD &gamepad = state.Gamepad;
	// Button i is bit i of the mask: 0x1000 is button 12.
	for (int i = 0; i < 16; ++i) {
		input->joy_button(pad.id, i, gamepad.wButtons & 1 << i);
	}
	// Sticks and triggers at rest still tell small numbers.
	const auto send_stick = [&](int p_axis, int p_value, float p_direction) {
		// The range is lopsided, -32768 to 32767, so each sign has its own divisor and both ends
		// reach exactly 1 in size. 16384 gives about 0.5, and -9 gives 0.
		const float value = ABS(p_value) < 10 ? 0 : p_value / (p_value < 0 ? 32768.0f : 32767.0f);
		input->joy_axis(pad.id, p_axis, { -1, value * p_direction });
	};
	send_stick(0, gamepad.sThumbLX, 1);
	send_stick(1, gamepad.sThumbLY, -1);
	send_stick(2, gamepad.sThumbRX, 1);
	send_stick(3, gamepad.sThumbRY, -1);
	const auto send_trigger = [&](int p_axis, int p_value) { input->joy_axis(pad.id, p_axis, { 0, p_value < 10 ? 0 : p_value / 255.0f }); };
	send_trigger(4, gamepad.bLeftTrigger);
	send_trigger(5, gamepad.bRightTrigger);
}

void JoypadWindows::_vibrate(int p_index) {
	const XInputPad &pad = xinput_pads[p_index];
	const uint64_t requested = input->get_joy_vibration_timestamp(pad.id);
	// A newer timestamp is a request not yet carried out. Otherwise a running vibration stops once
	// its end has passed; an end of 0 lets it run until the next request.
	if (requested > pad.vibration_timestamp) {
		_set_vibration(p_index, input->get_joy_vibration_strength(pad.id), requested, input->get_joy_vibration_duration(pad.id));
	} else if (pad.vibrating && pad.vibration_end != 0) {
		if (const uint64_t now = OS::get_singleton()->get_ticks_usec(); now >= pad.vibration_end) {
			// The present time is later than the request that has run out, so that one doesn't
			// start again.
			_set_vibration(p_index, Vector2(), now, 0);
		}
	}
}

void JoypadWindows::_set_vibration(int p_index, const Vector2 &p_strength, uint64_t p_timestamp, float p_duration) {
	// The strong motor is the left one.
	XINPUT_VIBRATION vibration = { WORD(p_strength.y * 65535), WORD(p_strength.x * 65535) };
	// What fails is tried again.
	if (XInputSetState(p_index, &vibration) == ERROR_SUCCESS) {
		XInputPad &pad = xinput_pads[p_index];
		pad.vibrating = p_strength != Vector2();
		pad.vibration_timestamp = p_timestamp;
		// Seconds become microseconds: 0.5 from 2000000 ends at 2500000. The clamp keeps the
		// product within 64 bits and lets a negative duration end at the next poll.
		pad.vibration_end = p_duration == 0 ? 0 : p_timestamp + uint64_t(CLAMP(p_duration, 0.0f, 1e9f) * 1000000.0);
	}
}

// DirectInput.

bool JoypadWindows::is_xinput_device(const GUID &p_product) {
	// The first field holds the product number in its upper half and the vendor's in the lower.
	// Pads known by these numbers need no search through the device list.
	for (const DWORD known : { 0x11FF28DEu, 0x02A1045Eu, 0x028E045Eu }) {
		if (p_product == GUID{ known, 0, 0, { 0, 0, 'P', 'I', 'D', 'V', 'I', 'D' } }) {
			return true;
		}
	}
	UINT count = 0;
	// A null buffer asks for the number of devices. If the second call fails, the loop doesn't run
	// and the device counts as not XInput's.
	if (GetRawInputDeviceList(nullptr, &count, sizeof(RAWINPUTDEVICELIST)) == UINT(-1)) {
		return false;
	}
	Vector<RAWINPUTDEVICELIST> devices;
	devices.resize(int(count));
	const UINT listed = GetRawInputDeviceList(devices.ptrw(), &count, sizeof(RAWINPUTDEVICELIST));
	for (UINT i = 0; listed != UINT(-1) && i < listed; ++i) {
		RID_DEVICE_INFO info = {};
		info.cbSize = sizeof(info);
		UINT size = sizeof(info);
		if (devices[int(i)].dwType != RIM_TYPEHID ||
				GetRawInputDeviceInfoA(devices[int(i)].hDevice, RIDI_DEVICEINFO, &info, &size) == UINT(-1) ||
				(info.hid.dwProductId << 16 | info.hid.dwVendorId) != p_product.Data1) {
			continue;
		}
		char name[128] = {};
		// The call also writes to size, so it is set anew. Windows puts IG_ into the device names
		// of XInput pads.
		size = sizeof(name);
		if (GetRawInputDeviceInfoA(devices[int(i)].hDevice, RIDI_DEVICENAME, name, &size) != UINT(-1) && strstr(name, "IG_")) {
			return true;
		}
	}
	return false;
}

BOOL JoypadWindows::on_dinput_device(const DIDEVICEINSTANCEA *p_instance, void *p_joypads) {
	if (!is_xinput_device(p_instance->guidProduct)) {
		static_cast<JoypadWindows *>(p_joypads)->setup_dinput_joypad(*p_instance);
	}
	return DIENUM_CONTINUE;
}

void JoypadWindows::setup_dinput_joypad(const DIDEVICEINSTANCEA &p_instance) {
	// A device that is already open is just confirmed; otherwise it would get a second id.
	for (DirectInputPad &pad : dinput_pads) {
		if (pad.device && pad.instance_guid == p_instance.guidInstance) {
			pad.confirmed = true;
			return;
		}
	}
	const int id = input->get_unused_joy_id();
	// The low byte is the main type; the subtype above it doesn't matter here.
	const BYTE type = BYTE(p_instance.dwDevType);
	if (id == -1 ||
			(type != DI8DEVTYPE_JOYSTICK && type != DI8DEVTYPE_GAMEPAD && type != DI8DEVTYPE_DRIVING && type != DI8DEVTYPE_1STPERSON)) {
		return;
	}
	const GUID &guid = p_instance.guidProduct;
	// Without this mark Data1 need not hold the vendor and product numbers that the identifier
	// below is made of.
	FAIL_IF(memcmp(&guid.Data4[2], "PIDVID", 6), "DirectInput device not recognised.");
	DirectInputPad &pad = dinput_pads[id];
	pad = DirectInputPad();
	if (dinput->CreateDevice(p_instance.guidInstance, &pad.device, nullptr) != DI_OK) {
		pad.device = nullptr;
		return;
	}
	pad.instance_guid = p_instance.guidInstance;
	pad.confirmed = true;
	// Makes GetDeviceState fill a DIJOYSTATE2, on whose layout the axis offsets rely.
	pad.device->SetDataFormat(&c_dfDIJoystick2);
	pad.device->SetCooperativeLevel(window_handle, DISCL_FOREGROUND);
	pad.device->EnumObjects(on_dinput_object, &pad, DIDFT_ALL);
	// Objects come in the device's order; sorting numbers the axes by their place in the state.
	// Offsets 20, 0 and 4 become axes 2, 0 and 1.
	pad.axis_offsets.sort();

	// Each number is written with its low byte first: vendor 1234 and product 5678 in hexadecimal
	// give 03000000341200007856000000000000.
	const auto swap_bytes = [](DWORD p_word) { return int((p_word & 0xFF) << 8 | (p_word >> 8 & 0xFF)); };
	input->joy_connection_changed(id, true, p_instance.tszProductName,
			vformat("03000000%04x0000%04x000000000000", swap_bytes(guid.Data1), swap_bytes(guid.Data1 >> 16)));
}

BOOL JoypadWindows::on_dinput_object(const DIDEVICEOBJECTINSTANCEA *p_object, void *p_pad) {
	// In the order of the state.
	static constexpr GUID AXES[] = { GUID_XAxis, GUID_YAxis, GUID_ZAxis, GUID_RxAxis, GUID_RyAxis, GUID_RzAxis, GUID_Slider };
	DirectInputPad &pad = *static_cast<DirectInputPad *>(p_pad);
	int index = 0;
	while (index < int(std::size(AXES)) && !(AXES[index] == p_object->guidType)) {
		++index;
	}
	if (!(p_object->dwType & DIDFT_AXIS) || index == int(std::size(AXES))) {
		return DIENUM_CONTINUE;
	}
	// The state has room for two sliders, behind the six other axes: they get index 6 and 7, thus
	// offsets 24 and 28.
	if (p_object->guidType == GUID_Slider) {
		if (pad.slider_count == 2) {
			return DIENUM_CONTINUE;
		}
		index += pad.slider_count++;
	}
	const DIPROPRANGE range = { { sizeof(range), sizeof(DIPROPHEADER), p_object->dwType, DIPH_BYID }, -32768, 32768 };
	const DIPROPDWORD dead_zone = { { sizeof(dead_zone), sizeof(DIPROPHEADER), p_object->dwType, DIPH_BYID }, 0 };
	// An axis that refuses the range or the dead zone is left out, as its values might not fit the
	// scale used in polling.
	if (pad.device->SetProperty(DIPROP_RANGE, &range.diph) >= 0 && pad.device->SetProperty(DIPROP_DEADZONE, &dead_zone.diph) >= 0) {
		pad.axis_offsets.push_back(index * int(sizeof(LONG)));
	}
	return DIENUM_CONTINUE;
}

void JoypadWindows::detach_dinput_joypad(int p_id) {
	DirectInputPad &pad = dinput_pads[p_id];
	if (pad.device) {
		pad.device->Unacquire();
		pad.device->Release();
		pad.device = nullptr;
		input->joy_connection_changed(p_id, false, "", "");
	}
}

void JoypadWindows::_poll_dinput_pad(int p_id) {
	DirectInputPad &pad = dinput_pads[p_id];
	// Setup doesn't acquire the device, so this also serves a new pad's first poll.
	if (const HRESULT result = pad.device->Poll(); result == DIERR_INPUTLOST || result == DIERR_NOTACQUIRED) {
		pad.device->Acquire();
		pad.device->Poll();
	}
	DIJOYSTATE2 state;
	// When reading fails, what was last reported stands.
	if (pad.device->GetDeviceState(sizeof(state), &state) != DI_OK) {
		return;
	}
	// By the angle in steps of 45 degrees: up 1, right 2, down 4, left 8.
	static constexpr int HAT_MASKS[] = { 1, 3, 2, 6, 4, 12, 8, 9 };
	// In hundredths of a degree: 13500 is entry 3, right and down, so 6. A centred hat reports a
	// number far above 36000 and gives 0, as does an angle between the steps.
	const DWORD angle = state.rgdwPOV[0];
	input->joy_hat(p_id, angle < 36000 && angle % 4500 == 0 ? HAT_MASKS[angle / 4500] : 0);
	for (int i = 0; i < int(pad.buttons.size()); ++i) {
		const bool is_pressed = state.rgbButtons[i] & 0x80;
		// Buttons are sent when they change, hat and axes at each successful poll.
		if (pad.buttons[i] != is_pressed) {
			pad.buttons[i] = is_pressed;
			input->joy_button(p_id, i, is_pressed);
		}
	}
	for (int i = 0; i < pad.axis_offsets.size(); ++i) {
		LONG value;
		memcpy(&value, reinterpret_cast<const char *>(&state) + pad.axis_offsets[i], sizeof(value));
		input->joy_axis(p_id, i, { -1, ABS(value) < 10 ? 0 : value / 32768.0f });
	}
}
