/*
 * Answers the XInput, DirectInput and raw input calls from SDL's joysticks. XInputGetState and
 * DirectInput8Create start SDL's controller subsystem if it isn't running; the raw input functions
 * rely on that having happened. XInputGetState also fills the slots in xinput_pads, and
 * XInputSetState works on a slot that it has filled. On the DirectInput side, EnumDevices hands
 * out GUIDs, CreateDevice finds the device again by its GUID, and the device is then read by Poll
 * followed by GetDeviceState.
 */
#include "platform/winapi/winapi_joypads.h"

#include <SDL2/SDL.h>
#include <cstring>
#include <iterator>

namespace {

// A slot for each user index. The state is what was last reported; it outlives the controller, so
// the packet number goes on counting when another one takes the slot.
struct XInputPad {
	SDL_GameController *controller = nullptr;
	XINPUT_STATE state = {};
} xinput_pads[XUSER_MAX_COUNT];

// Once, and for the rest of the run.
bool start_joysticks() {
	if (SDL_WasInit(SDL_INIT_GAMECONTROLLER)) {
		return true;
	}
	// XInput doesn't ask who has the focus.
	SDL_SetHint(SDL_HINT_JOYSTICK_ALLOW_BACKGROUND_EVENTS, "1");
	// After a failure SDL_WasInit stays zero, so the next call tries again.
	return SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) == 0;
}

SDL_GameController *open_next_controller() {
	for (int i = 0; i < SDL_NumJoysticks(); ++i) {
		// SDL finds a controller by its instance only while it is open, so one that already sits
		// in a slot is passed over and two slots don't share it.
		if (SDL_IsGameController(i) && !SDL_GameControllerFromInstanceID(SDL_JoystickGetDeviceInstanceID(i))) {
			return SDL_GameControllerOpen(i);
		}
	}
	return nullptr;
}

// Reads what SDL knew at its last update, so the caller has to update first.
XINPUT_GAMEPAD read_gamepad(SDL_GameController *p_controller) {
	static constexpr struct {
		SDL_GameControllerButton button;
		WORD bit;
	} BUTTONS[] = {
		{ SDL_CONTROLLER_BUTTON_DPAD_UP, XINPUT_GAMEPAD_DPAD_UP },
		{ SDL_CONTROLLER_BUTTON_DPAD_DOWN, XINPUT_GAMEPAD_DPAD_DOWN },
		{ SDL_CONTROLLER_BUTTON_DPAD_LEFT, XINPUT_GAMEPAD_DPAD_LEFT },
		{ SDL_CONTROLLER_BUTTON_DPAD_RIGHT, XINPUT_GAMEPAD_DPAD_RIGHT },
		{ SDL_CONTROLLER_BUTTON_START, XINPUT_GAMEPAD_START },
		{ SDL_CONTROLLER_BUTTON_BACK, XINPUT_GAMEPAD_BACK },
		{ SDL_CONTROLLER_BUTTON_LEFTSTICK, XINPUT_GAMEPAD_LEFT_THUMB },
		{ SDL_CONTROLLER_BUTTON_RIGHTSTICK, XINPUT_GAMEPAD_RIGHT_THUMB },
		{ SDL_CONTROLLER_BUTTON_LEFTSHOULDER, XINPUT_GAMEPAD_LEFT_SHOULDER },
		{ SDL_CONTROLLER_BUTTON_RIGHTSHOULDER, XINPUT_GAMEPAD_RIGHT_SHOULDER },
		{ SDL_CONTROLLER_BUTTON_A, XINPUT_GAMEPAD_A },
		{ SDL_CONTROLLER_BUTTON_B, XINPUT_GAMEPAD_B },
		{ SDL_CONTROLLER_BUTTON_X, XINPUT_GAMEPAD_X },
		{ SDL_CONTROLLER_BUTTON_Y, XINPUT_GAMEPAD_Y },
	};
	XINPUT_GAMEPAD gamepad = {};
	for (const auto &button : BUTTONS) {
		if (SDL_GameControllerGetButton(p_controller, button.button)) {
			gamepad.wButtons |= button.bit;
		}
	}
	const auto get_axis = [p_controller](SDL_GameControllerAxis p_axis) { return SDL_GameControllerGetAxis(p_controller, p_axis); };
	// SDL's triggers go from 0 to 32767 and these from 0 to 255: 32767 >> 7 is 255, 16384 >> 7 is
	// 128.
	gamepad.bLeftTrigger = BYTE(get_axis(SDL_CONTROLLER_AXIS_TRIGGERLEFT) >> 7);
	gamepad.bRightTrigger = BYTE(get_axis(SDL_CONTROLLER_AXIS_TRIGGERRIGHT) >> 7);
	// SDL's sticks are positive when down.
	gamepad.sThumbLX = get_axis(SDL_CONTROLLER_AXIS_LEFTX);
	// ~y is -y - 1, which turns the axis around without leaving the range: -32768 becomes 32767.
	// Plain negation would give 32768, too much for int16_t.
	gamepad.sThumbLY = int16_t(~get_axis(SDL_CONTROLLER_AXIS_LEFTY));
	gamepad.sThumbRX = get_axis(SDL_CONTROLLER_AXIS_RIGHTX);
	gamepad.sThumbRY = int16_t(~get_axis(SDL_CONTROLLER_AXIS_RIGHTY));
	return gamepad;
}

// An axis of a device, by its number there.
constexpr GUID AXIS_TYPES[] = { GUID_XAxis, GUID_YAxis, GUID_ZAxis, GUID_RxAxis, GUID_RyAxis, GUID_RzAxis, GUID_Slider, GUID_Slider };

// Owns one reference to an open joystick. Release deletes the object, so it has to come from new
// and mustn't be used afterwards.
class DirectInputDevice final : public IDirectInputDevice8A {
	SDL_Joystick *joystick;

public:
	explicit DirectInputDevice(SDL_Joystick *p_joystick) : joystick(p_joystick) {}

	DWORD Release() override {
		// SDL counts how often a joystick was opened, so a slot of XInput that holds the same
		// device keeps it.
		SDL_JoystickClose(joystick);
		delete this;
		return 0;
	}
	// The layout is always that of DIJOYSTATE2, so there is nothing to choose.
	HRESULT SetDataFormat(const DIDATAFORMAT *lpdf) override { return DI_OK; }
	HRESULT SetCooperativeLevel(HWND hwnd, DWORD dwFlags) override { return DI_OK; }
	HRESULT EnumObjects(LPDIENUMDEVICEOBJECTSCALLBACKA lpCallback, void *pvRef, DWORD dwFlags) override {
		for (int i = 0; i < SDL_JoystickNumAxes(joystick) && i < int(std::size(AXIS_TYPES)); ++i) {
			// The offsets are those of DIJOYSTATE2, whose first eight members are the axes in this
			// order. The number of the axis goes above the type's low byte: axis 3 gets 0x302.
			const DIDEVICEOBJECTINSTANCEA axis = { sizeof(axis), AXIS_TYPES[i], DWORD(i * sizeof(LONG)), DIDFT_ABSAXIS | DWORD(i) << 8 };
			if (lpCallback(&axis, pvRef) != DIENUM_CONTINUE) {
				break;
			}
		}
		return DI_OK;
	}
	HRESULT SetProperty(const GUID &rguidProp, const DIPROPHEADER *pdiph) override { return DI_OK; }
	HRESULT Acquire() override { return DI_OK; }
	HRESULT Unacquire() override { return DI_OK; }
	HRESULT Poll() override {
		// GetDeviceState doesn't update SDL itself, so without this it may return old values.
		SDL_JoystickUpdate();
		return SDL_JoystickGetAttached(joystick) ? DI_OK : DIERR_INPUTLOST;
	}
	HRESULT GetDeviceState(DWORD cbData, void *lpvData) override {
		// The copy at the end writes a whole DIJOYSTATE2, so a buffer of another size is turned
		// down, with the same error as a lost device.
		if (!SDL_JoystickGetAttached(joystick) || cbData != sizeof(DIJOYSTATE2)) {
			return DIERR_INPUTLOST;
		}
		// By SDL's mask: up 1, right 2, down 4, left 8.
		static constexpr DWORD NOWHERE = 0xFFFFFFFF;
		// The index is the mask itself: up and right are 1 + 2 = 3, which gives 4500, and down and
		// left are 4 + 8 = 12, which gives 22500. Opposite directions together, such as 5, point
		// nowhere.
		static constexpr DWORD ANGLES[] = { NOWHERE, 0, 9000, 4500, 18000, NOWHERE, 13500, NOWHERE, 27000, 31500, NOWHERE, NOWHERE, 22500 };
		DIJOYSTATE2 state = {};
		LONG *const axes[] = { &state.lX, &state.lY, &state.lZ, &state.lRx, &state.lRy, &state.lRz, &state.rglSlider[0],
			&state.rglSlider[1] };
		// Axes that the device lacks read as 0, the middle, so their number needn't be checked.
		for (int i = 0; i < int(std::size(axes)); ++i) {
			*axes[i] = SDL_JoystickGetAxis(joystick, i);
		}
		for (int i = 0; i < int(std::size(state.rgdwPOV)); ++i) {
			// A missing hat counts as centered. It can't be left at 0 in the state, since 0 there
			// means up.
			const unsigned hat = i < SDL_JoystickNumHats(joystick) ? SDL_JoystickGetHat(joystick, i) : 0;
			state.rgdwPOV[i] = hat < std::size(ANGLES) ? ANGLES[hat] : NOWHERE;
		}
		for (int i = 0; i < SDL_JoystickNumButtons(joystick) && i < int(std::size(state.rgbButtons)); ++i) {
			// DirectInput marks a pressed button by the high bit of its byte.
			state.rgbButtons[i] = SDL_JoystickGetButton(joystick, i) ? 0x80 : 0;
		}
		memcpy(lpvData, &state, sizeof(state));
		return DI_OK;
	}
};

DWORD get_device_type(int p_joystick) {
	switch (SDL_JoystickGetDeviceType(p_joystick)) {
		case SDL_JOYSTICK_TYPE_GAMECONTROLLER: return DI8DEVTYPE_GAMEPAD;
		case SDL_JOYSTICK_TYPE_WHEEL: return DI8DEVTYPE_DRIVING;
		case SDL_JOYSTICK_TYPE_FLIGHT_STICK: return DI8DEVTYPE_FLIGHT;
		default: return DI8DEVTYPE_JOYSTICK;
	}
}

// SDL gives every device that is plugged in a new number.
GUID get_instance_guid(int p_joystick) { return { DWORD(SDL_JoystickGetDeviceInstanceID(p_joystick)) + 1, 0, 0, "SDL" }; }

// Keeps no list of its own: both methods ask SDL anew, and devices that were created live on after
// Release.
class DirectInput final : public IDirectInput8A {
public:
	DWORD Release() override {
		delete this;
		return 0;
	}
	// The type and the flags filter nothing; the callback gets the joysticks in SDL's order until
	// it asks to stop.
	HRESULT EnumDevices(DWORD dwDevType, LPDIENUMDEVICESCALLBACKA lpCallback, void *pvRef, DWORD dwFlags) override {
		// Lets SDL notice what was plugged in or pulled out before the devices are counted.
		SDL_JoystickUpdate();
		for (int i = 0; i < SDL_NumJoysticks(); ++i) {
			DIDEVICEINSTANCEA device = { sizeof(device), get_instance_guid(i) };
			// Product 0x1234 of vendor 0xABCD becomes 0x1234ABCD.
			device.guidProduct.Data1 = DWORD(SDL_JoystickGetDeviceProduct(i)) << 16 | SDL_JoystickGetDeviceVendor(i);
			// Fills the last six of the eight bytes, without a terminating zero.
			memcpy(&device.guidProduct.Data4[2], "PIDVID", 6);
			device.dwDevType = get_device_type(i);
			const char *name = SDL_JoystickNameForIndex(i);
			// Cuts a long name between characters, not within one, and always terminates it.
			SDL_utf8strlcpy(device.tszProductName, name ? name : "", sizeof(device.tszProductName));
			if (lpCallback(&device, pvRef) != DIENUM_CONTINUE) {
				break;
			}
		}
		return DI_OK;
	}
	HRESULT CreateDevice(const GUID &rguid, IDirectInputDevice8A **lplpDirectInputDevice, void *pUnkOuter) override {
		for (int i = 0; i < SDL_NumJoysticks(); ++i) {
			// Indices can shift when devices come and go, so the instance decides. A device that
			// was plugged in again since it was listed isn't found by its old GUID.
			if (get_instance_guid(i) == rguid) {
				if (SDL_Joystick *joystick = SDL_JoystickOpen(i)) {
					*lplpDirectInputDevice = new DirectInputDevice(joystick);
					return DI_OK;
				}
			}
		}
		return DIERR_DEVICENOTREG;
	}
};

} // namespace

DWORD XInputGetState(DWORD dwUserIndex, XINPUT_STATE *pState) {
	if (dwUserIndex >= XUSER_MAX_COUNT || !start_joysticks()) {
		return ERROR_DEVICE_NOT_CONNECTED;
	}
	SDL_JoystickUpdate();
	XInputPad &pad = xinput_pads[dwUserIndex];
	// An empty slot looks for a controller at each call. One that lost its controller is only
	// emptied, so the caller sees at least one failure before another controller can take over.
	if (!pad.controller) {
		pad.controller = open_next_controller();
	} else if (!SDL_GameControllerGetAttached(pad.controller)) {
		SDL_GameControllerClose(pad.controller);
		pad.controller = nullptr;
	}
	if (!pad.controller) {
		return ERROR_DEVICE_NOT_CONNECTED;
	}
	const XINPUT_GAMEPAD gamepad = read_gamepad(pad.controller);
	// The packet number rises only if something differs, so callers can tell from it alone whether
	// there is news.
	if (memcmp(&gamepad, &pad.state.Gamepad, sizeof(gamepad)) != 0) {
		pad.state.Gamepad = gamepad;
		++pad.state.dwPacketNumber;
	}
	*pState = pad.state;
	return ERROR_SUCCESS;
}

DWORD XInputSetState(DWORD dwUserIndex, XINPUT_VIBRATION *pVibration) {
	// A controller in the slot also means that SDL was started.
	if (dwUserIndex >= XUSER_MAX_COUNT || !xinput_pads[dwUserIndex].controller) {
		return ERROR_DEVICE_NOT_CONNECTED;
	}
	// Pads without motors don't mind.
	SDL_GameControllerRumble(xinput_pads[dwUserIndex].controller, pVibration->wLeftMotorSpeed, pVibration->wRightMotorSpeed, 0);
	return ERROR_SUCCESS;
}

// The caller owns the object and ends it with Release.
HRESULT DirectInput8Create(HINSTANCE hinst, DWORD dwVersion, const GUID &riidltf, void **ppvOut, void *punkOuter) {
	// Without joysticks there are none to list.
	start_joysticks();
	*ppvOut = static_cast<IDirectInput8A *>(new DirectInput);
	return DI_OK;
}

// The handle of a device is its number, from 1.

UINT GetRawInputDeviceList(RAWINPUTDEVICELIST *pRawInputDeviceList, UINT *puiNumDevices, UINT cbSize) {
	// SDL returns a negative number on errors, which counts as no devices.
	const UINT count = UINT(SDL_NumJoysticks() > 0 ? SDL_NumJoysticks() : 0);
	// Without a list the caller only wants to know how much room it needs.
	if (!pRawInputDeviceList) {
		*puiNumDevices = count;
		return 0;
	}
	if (*puiNumDevices < count) {
		*puiNumDevices = count;
		return UINT(-1);
	}
	for (UINT i = 0; i < count; ++i) {
		// Counting from 1 keeps the first device from having a null handle.
		pRawInputDeviceList[i] = { HANDLE(uintptr_t(i) + 1), RIM_TYPEHID };
	}
	return count;
}

UINT GetRawInputDeviceInfoA(HANDLE hDevice, UINT uiCommand, void *pData, UINT *pcbSize) {
	const int joystick = int(uintptr_t(hDevice)) - 1;
	if (uiCommand == RIDI_DEVICENAME) {
		// Finds open controllers only, which are those that XInputGetState has put in a slot. The
		// names therefore depend on it having been called before.
		const bool speaks_xinput = SDL_GameControllerFromInstanceID(SDL_JoystickGetDeviceInstanceID(joystick));
		return UINT(snprintf(static_cast<char *>(pData), *pcbSize, speaks_xinput ? "HID#IG_%02d" : "HID#%02d", joystick));
	}
	// Any other command is answered like RIDI_DEVICEINFO.
	RID_DEVICE_INFO info = { sizeof(info), RIM_TYPEHID, {} };
	info.hid.dwVendorId = SDL_JoystickGetDeviceVendor(joystick);
	info.hid.dwProductId = SDL_JoystickGetDeviceProduct(joystick);
	memcpy(pData, &info, sizeof(info));
	return sizeof(info);
}
