// Drawing tablets: how hard the pen is pressed and how it is held, which motions of the mouse then tell.
//
// Either of two drivers can know it: "wintab", the library of the tablet's maker, which sends packets beside the mouse messages, and
// "winink", the system's own pointer messages, which take the place of the mouse's while a pen is over the window. The platform owns
// the one object and gives it the messages. Pressure goes from 0 to 1, tilt from the upright pen to either side.
#pragma once

#include "core/math/vector2.h"
#include "core/text/ustring.h"
#include "platform/winapi/wintab.h"

class PenTablet {
public:
	// The calls of the drivers that there are; they stay for the life of the process.
	struct Drivers {
		bool wintab_loaded = false;
		HCTX (*wt_open)(HWND, LOGCONTEXTW *, BOOL) = nullptr;
		BOOL (*wt_close)(HCTX) = nullptr;
		UINT (*wt_info)(UINT, UINT, void *) = nullptr;
		BOOL (*wt_packet)(HCTX, UINT, void *) = nullptr;
		BOOL (*wt_enable)(HCTX, BOOL) = nullptr;

		bool winink_loaded = false;
		BOOL (*get_pointer_type)(DWORD, POINTER_INPUT_TYPE *) = nullptr;
		BOOL (*get_pointer_pen_info)(DWORD, POINTER_PEN_INFO *) = nullptr;
	};
	static Drivers drivers;

private:
	Vector<String> tablet_driver_list;
	String current_tablet_driver;
	HCTX wintab_ctx = nullptr;
	UINT wintab_device = 0;
	int pen_pressure_min = 0;
	int pen_pressure_max = 0;
	bool pen_tilt_supported = false;
	// Motions since the last packet.
	int moves_since_packet = 0;
	// Of the next motion.
	float pen_pressure = 0;
	Vector2 pen_tilt;
	bool pen_in_range = false;

public:
	PenTablet();
	~PenTablet() { close(); }
	PenTablet(const PenTablet &) = delete;
	PenTablet &operator=(const PenTablet &) = delete;

	const Vector<String> &get_drivers() const { return tablet_driver_list; }
	const String &get_current_driver() const { return current_tablet_driver; }
	// The window may be null as long as there is none; then `open` follows.
	void select_driver(const String &p_name, HWND p_hwnd);
	void open(HWND p_hwnd);
	void close();

	// "wintab".
	bool is_wintab_active() const { return wintab_ctx != nullptr; }
	void enable_wintab(bool p_enable);
	void read_axes();
	bool read_packet(UINT p_serial);
	// For every motion of the mouse.
	void follow_mouse(bool p_is_pressed);
	float get_pressure() const { return pen_pressure; }
	const Vector2 &get_tilt() const { return pen_tilt; }

	// "winink".
	bool is_pen(DWORD p_pointer) const;
	void set_pen_in_range(bool p_in_range) { pen_in_range = p_in_range; }
	bool is_pen_in_range() const { return pen_in_range; }
	bool read_pen(DWORD p_pointer, bool p_is_pressed, float *r_pressure, Vector2 *r_tilt) const;
};
