#include "platform/windows/pen_tablet.h"

#include "core/math/math_funcs.h"
#include "core/text/print_string.h"

#include <cmath>

PenTablet::Drivers PenTablet::drivers;

template <class Function>
static bool find_call(HMODULE p_library, const char *p_name, Function *r_call) {
	*r_call = reinterpret_cast<Function>(GetProcAddress(p_library, p_name));
	return *r_call;
}

PenTablet::PenTablet() {
	if (const HMODULE library = LoadLibraryW(u"wintab32.dll")) {
		drivers.wintab_loaded = find_call(library, "WTOpenW", &drivers.wt_open) && find_call(library, "WTClose", &drivers.wt_close) &&
				find_call(library, "WTInfoW", &drivers.wt_info) && find_call(library, "WTPacket", &drivers.wt_packet) &&
				find_call(library, "WTEnable", &drivers.wt_enable);
	}
	if (const HMODULE library = LoadLibraryW(u"user32.dll")) {
		drivers.winink_loaded = find_call(library, "GetPointerType", &drivers.get_pointer_type) &&
				find_call(library, "GetPointerPenInfo", &drivers.get_pointer_pen_info);
	}
	if (drivers.wintab_loaded) {
		tablet_driver_list.push_back("wintab");
	}
	if (drivers.winink_loaded) {
		tablet_driver_list.push_back("winink");
	}
}

void PenTablet::select_driver(const String &p_name, HWND p_hwnd) {
	if (tablet_driver_list.empty()) {
		return;
	}
	FAIL_IF(tablet_driver_list.find(p_name) == -1, "Unknown tablet driver " + p_name + ".");
	close();
	pen_in_range = false;
	current_tablet_driver = p_name;
	if (p_hwnd) {
		open(p_hwnd);
	}
}

void PenTablet::open(HWND p_hwnd) {
	if (current_tablet_driver != "wintab") {
		return;
	}
	LOGCONTEXTW description = {};
	drivers.wt_info(WTI_DEFSYSCTX, 0, &description);
	description.lcOptions |= CXO_MESSAGES;
	description.lcPktData = PK_NORMAL_PRESSURE | PK_TANGENT_PRESSURE | PK_ORIENTATION;
	description.lcPktMode = 0;
	description.lcMoveMask = PK_NORMAL_PRESSURE | PK_TANGENT_PRESSURE;
	description.lcOutOrgX = 0;
	description.lcOutOrgY = 0;
	description.lcOutExtX = description.lcInExtX;
	// Down is positive on screens.
	description.lcOutExtY = -description.lcInExtY;
	wintab_ctx = drivers.wt_open(p_hwnd, &description, FALSE);
	if (!wintab_ctx) {
		print_verbose("WinTab context creation failed.");
		return;
	}
	wintab_device = description.lcDevice;
	drivers.wt_enable(wintab_ctx, TRUE);
	read_axes();
}

void PenTablet::close() {
	if (wintab_ctx) {
		drivers.wt_enable(wintab_ctx, FALSE);
		drivers.wt_close(wintab_ctx);
		wintab_ctx = nullptr;
	}
}

void PenTablet::enable_wintab(bool p_enable) {
	if (wintab_ctx) {
		drivers.wt_enable(wintab_ctx, p_enable);
	}
}

void PenTablet::read_axes() {
	AXIS pressure;
	if (drivers.wt_info(WTI_DEVICES + wintab_device, DVC_NPRESSURE, &pressure)) {
		pen_pressure_min = pressure.axMin;
		pen_pressure_max = pressure.axMax;
	}
	AXIS orientation[3];
	if (drivers.wt_info(WTI_DEVICES + wintab_device, DVC_ORIENTATION, orientation)) {
		pen_tilt_supported = orientation[0].axResolution && orientation[1].axResolution;
	}
}

bool PenTablet::read_packet(UINT p_serial) {
	PACKET packet;
	if (!drivers.wt_packet(wintab_ctx, p_serial, &packet)) {
		return false;
	}
	const int range = pen_pressure_max - pen_pressure_min;
	pen_pressure = range == 0 ? 0 : (int(packet.pkNormalPressure) - pen_pressure_min) / float(range);
	moves_since_packet = 0;
	pen_tilt = Vector2();
	if (pen_tilt_supported) {
		const double azimuth = Math::deg2rad(packet.pkOrientation.orAzimuth / 10.0);
		const double slope = std::tan(Math::deg2rad(std::abs(packet.pkOrientation.orAltitude / 10.0)));
		pen_tilt = Vector2(std::atan2(std::sin(azimuth), slope), std::atan2(std::cos(azimuth), slope));
	}
	return true;
}

void PenTablet::follow_mouse(bool p_is_pressed) {
	// The mouse's own messages come between the packets. Without packets it is a mouse.
	if (wintab_ctx && moves_since_packet < 10) {
		++moves_since_packet;
		return;
	}
	pen_tilt = Vector2();
	pen_pressure = p_is_pressed ? 1 : 0;
}

bool PenTablet::is_pen(DWORD p_pointer) const {
	POINTER_INPUT_TYPE type = 0;
	return current_tablet_driver == "winink" && drivers.get_pointer_type(p_pointer, &type) && type == PT_PEN;
}

bool PenTablet::read_pen(DWORD p_pointer, bool p_is_pressed, float *r_pressure, Vector2 *r_tilt) const {
	POINTER_PEN_INFO pen = {};
	if (!is_pen(p_pointer) || !drivers.get_pointer_pen_info(p_pointer, &pen)) {
		return false;
	}
	*r_pressure = pen.penMask & PEN_MASK_PRESSURE ? pen.pressure / 1024.0f : p_is_pressed ? 1 : 0;
	if (pen.penMask & PEN_MASK_TILT_X && pen.penMask & PEN_MASK_TILT_Y) {
		*r_tilt = Vector2(pen.tiltX / 90.0f, pen.tiltY / 90.0f);
	}
	return true;
}
