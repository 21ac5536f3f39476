// XInput and DirectInput, as far as they are used, on SDL's joysticks. See winapi.h.
//
// The first four pads that SDL knows the layout of speak XInput. DirectInput lists all devices, those four included, like on
// Windows; which they are is told by the names of the raw input devices.
#pragma once

#include "platform/winapi/winapi.h"

#include <compare>

struct GUID {
	DWORD Data1;
	WORD Data2;
	WORD Data3;
	BYTE Data4[8];

	bool operator==(const GUID &) const = default;
};

// XInput.
constexpr DWORD ERROR_DEVICE_NOT_CONNECTED = 1167;
constexpr DWORD XUSER_MAX_COUNT = 4;

// The bits of `wButtons`.
enum XInputButton : WORD {
	XINPUT_GAMEPAD_DPAD_UP = 0x1,
	XINPUT_GAMEPAD_DPAD_DOWN = 0x2,
	XINPUT_GAMEPAD_DPAD_LEFT = 0x4,
	XINPUT_GAMEPAD_DPAD_RIGHT = 0x8,
	XINPUT_GAMEPAD_START = 0x10,
	XINPUT_GAMEPAD_BACK = 0x20,
	XINPUT_GAMEPAD_LEFT_THUMB = 0x40,
	XINPUT_GAMEPAD_RIGHT_THUMB = 0x80,
	XINPUT_GAMEPAD_LEFT_SHOULDER = 0x100,
	XINPUT_GAMEPAD_RIGHT_SHOULDER = 0x200,
	XINPUT_GAMEPAD_A = 0x1000,
	XINPUT_GAMEPAD_B = 0x2000,
	XINPUT_GAMEPAD_X = 0x4000,
	XINPUT_GAMEPAD_Y = 0x8000,
};

struct XINPUT_GAMEPAD {
	WORD wButtons;
	BYTE bLeftTrigger;
	BYTE bRightTrigger;
	// Up and right are positive.
	int16_t sThumbLX;
	int16_t sThumbLY;
	int16_t sThumbRX;
	int16_t sThumbRY;
};

struct XINPUT_STATE {
	// Changes with the state.
	DWORD dwPacketNumber;
	XINPUT_GAMEPAD Gamepad;
};

struct XINPUT_VIBRATION {
	WORD wLeftMotorSpeed;
	WORD wRightMotorSpeed;
};

DWORD XInputGetState(DWORD dwUserIndex, XINPUT_STATE *pState);
DWORD XInputSetState(DWORD dwUserIndex, XINPUT_VIBRATION *pVibration);

// DirectInput.
constexpr HRESULT DI_OK = 0;
constexpr HRESULT E_OUTOFMEMORY = HRESULT(0x8007000E);
constexpr HRESULT DIERR_INPUTLOST = HRESULT(0x8007001E);
constexpr HRESULT DIERR_NOTACQUIRED = HRESULT(0x8007000C);
constexpr HRESULT DIERR_DEVICENOTREG = HRESULT(0x80040154);
constexpr DWORD DIRECTINPUT_VERSION = 0x0800;
constexpr DWORD DI8DEVCLASS_GAMECTRL = 4;
constexpr DWORD DIEDFL_ATTACHEDONLY = 1;
constexpr BOOL DIENUM_CONTINUE = 1;
constexpr DWORD DISCL_FOREGROUND = 4;
constexpr DWORD DIDFT_ALL = 0;
constexpr DWORD DIDFT_ABSAXIS = 2;
constexpr DWORD DIDFT_AXIS = 3;
constexpr DWORD DIPH_BYID = 2;
constexpr BYTE DI8DEVTYPE_JOYSTICK = 0x14;
constexpr BYTE DI8DEVTYPE_GAMEPAD = 0x15;
constexpr BYTE DI8DEVTYPE_DRIVING = 0x16;
constexpr BYTE DI8DEVTYPE_FLIGHT = 0x17;
constexpr BYTE DI8DEVTYPE_1STPERSON = 0x18;

inline constexpr GUID IID_IDirectInput8A = { 1 };
inline constexpr GUID GUID_XAxis = { 2 };
inline constexpr GUID GUID_YAxis = { 3 };
inline constexpr GUID GUID_ZAxis = { 4 };
inline constexpr GUID GUID_RxAxis = { 5 };
inline constexpr GUID GUID_RyAxis = { 6 };
inline constexpr GUID GUID_RzAxis = { 7 };
inline constexpr GUID GUID_Slider = { 8 };
inline constexpr GUID DIPROP_RANGE = { 9 };
inline constexpr GUID DIPROP_DEADZONE = { 10 };

struct DIDEVICEINSTANCEA {
	DWORD dwSize;
	GUID guidInstance;
	// Product and vendor in its first number, "PIDVID" at its end.
	GUID guidProduct;
	DWORD dwDevType;
	char tszInstanceName[MAX_PATH];
	char tszProductName[MAX_PATH];
};

struct DIDEVICEOBJECTINSTANCEA {
	DWORD dwSize;
	GUID guidType;
	DWORD dwOfs;
	DWORD dwType;
};

struct DIPROPHEADER {
	DWORD dwSize;
	DWORD dwHeaderSize;
	DWORD dwObj;
	DWORD dwHow;
};

struct DIPROPRANGE {
	DIPROPHEADER diph;
	LONG lMin;
	LONG lMax;
};

struct DIPROPDWORD {
	DIPROPHEADER diph;
	DWORD dwData;
};

struct DIJOYSTATE2 {
	LONG lX;
	LONG lY;
	LONG lZ;
	LONG lRx;
	LONG lRy;
	LONG lRz;
	LONG rglSlider[2];
	// In hundredths of a degree from the top, clockwise.
	DWORD rgdwPOV[4];
	BYTE rgbButtons[128];
	// Speeds, accelerations and forces.
	LONG unused[24];
};

struct DIDATAFORMAT {};
inline constexpr DIDATAFORMAT c_dfDIJoystick2;

using LPDIENUMDEVICESCALLBACKA = BOOL (*)(const DIDEVICEINSTANCEA *, void *);
using LPDIENUMDEVICEOBJECTSCALLBACKA = BOOL (*)(const DIDEVICEOBJECTINSTANCEA *, void *);

struct IDirectInputDevice8A {
	// Ends the device.
	virtual DWORD Release() = 0;
	virtual HRESULT SetDataFormat(const DIDATAFORMAT *lpdf) = 0;
	virtual HRESULT SetCooperativeLevel(HWND hwnd, DWORD dwFlags) = 0;
	// Only the axes.
	virtual HRESULT EnumObjects(LPDIENUMDEVICEOBJECTSCALLBACKA lpCallback, void *pvRef, DWORD dwFlags) = 0;
	// Axes always go from -32768 to 32767, without a dead zone.
	virtual HRESULT SetProperty(const GUID &rguidProp, const DIPROPHEADER *pdiph) = 0;
	virtual HRESULT Acquire() = 0;
	virtual HRESULT Unacquire() = 0;
	virtual HRESULT Poll() = 0;
	virtual HRESULT GetDeviceState(DWORD cbData, void *lpvData) = 0;

protected:
	~IDirectInputDevice8A() = default;
};

struct IDirectInput8A {
	virtual DWORD Release() = 0;
	virtual HRESULT EnumDevices(DWORD dwDevType, LPDIENUMDEVICESCALLBACKA lpCallback, void *pvRef, DWORD dwFlags) = 0;
	virtual HRESULT CreateDevice(const GUID &rguid, IDirectInputDevice8A **lplpDirectInputDevice, void *pUnkOuter) = 0;

protected:
	~IDirectInput8A() = default;
};

inline HMODULE GetModuleHandleA(const char *lpModuleName) { return nullptr; }
HRESULT DirectInput8Create(HINSTANCE hinst, DWORD dwVersion, const GUID &riidltf, void **ppvOut, void *punkOuter);

// Raw input devices.
constexpr DWORD RIM_TYPEHID = 2;
constexpr UINT RIDI_DEVICENAME = 0x20000007;
constexpr UINT RIDI_DEVICEINFO = 0x2000000B;

struct RAWINPUTDEVICELIST {
	HANDLE hDevice;
	DWORD dwType;
};

struct RID_DEVICE_INFO {
	DWORD cbSize;
	DWORD dwType;
	struct {
		DWORD dwVendorId;
		DWORD dwProductId;
		DWORD dwVersionNumber;
		WORD usUsagePage;
		WORD usUsage;
		DWORD unused[2];
	} hid;
};

// Only joysticks.
UINT GetRawInputDeviceList(RAWINPUTDEVICELIST *pRawInputDeviceList, UINT *puiNumDevices, UINT cbSize);
// The names of those that speak XInput contain "IG_".
UINT GetRawInputDeviceInfoA(HANDLE hDevice, UINT uiCommand, void *pData, UINT *pcbSize);
