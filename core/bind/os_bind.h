// The platform, as scripts reach it under the name "OS". Most methods go straight to `OS`; here are those that check, convert or
// calculate something themselves. Keeps no state.
#pragma once

#include "core/bind/forwarder.h"
#include "core/engine/os.h"

class _OS : public Forwarder<_OS, OS> {
	OBJECT_CLASS(_OS, Object);

public:
	// The same as in `OS`; scripts know them by this class.
	enum VideoDriver : int {
		VIDEO_DRIVER_GLES3,
		VIDEO_DRIVER_GLES2,
	};

	enum Weekday : int {
		DAY_SUNDAY,
		DAY_MONDAY,
		DAY_TUESDAY,
		DAY_WEDNESDAY,
		DAY_THURSDAY,
		DAY_FRIDAY,
		DAY_SATURDAY,
	};

	enum Month : int {
		MONTH_JANUARY = 1,
		MONTH_FEBRUARY,
		MONTH_MARCH,
		MONTH_APRIL,
		MONTH_MAY,
		MONTH_JUNE,
		MONTH_JULY,
		MONTH_AUGUST,
		MONTH_SEPTEMBER,
		MONTH_OCTOBER,
		MONTH_NOVEMBER,
		MONTH_DECEMBER,
	};

	enum HandleType : int {
		APPLICATION_HANDLE,
		DISPLAY_HANDLE,
		WINDOW_HANDLE,
		WINDOW_VIEW,
		OPENGL_CONTEXT,
	};

	enum ScreenOrientation : int {
		SCREEN_ORIENTATION_LANDSCAPE,
		SCREEN_ORIENTATION_PORTRAIT,
		SCREEN_ORIENTATION_REVERSE_LANDSCAPE,
		SCREEN_ORIENTATION_REVERSE_PORTRAIT,
		SCREEN_ORIENTATION_SENSOR_LANDSCAPE,
		SCREEN_ORIENTATION_SENSOR_PORTRAIT,
		SCREEN_ORIENTATION_SENSOR,
	};

	enum SystemDir : int {
		SYSTEM_DIR_DESKTOP,
		SYSTEM_DIR_DCIM,
		SYSTEM_DIR_DOCUMENTS,
		SYSTEM_DIR_DOWNLOADS,
		SYSTEM_DIR_MOVIES,
		SYSTEM_DIR_MUSIC,
		SYSTEM_DIR_PICTURES,
		SYSTEM_DIR_RINGTONES,
	};

	enum PowerState : int {
		POWERSTATE_UNKNOWN,
		POWERSTATE_ON_BATTERY,
		POWERSTATE_NO_BATTERY,
		POWERSTATE_CHARGING,
		POWERSTATE_CHARGED,
	};

private:
	static void _bind_own_properties();
	static void _bind_constants();

protected:
	static void _bind_methods();

public:
	// Window, screen and input.
	String get_video_driver_name(VideoDriver p_driver) const;
	VideoDriver get_current_video_driver() const;
	String get_audio_driver_name(int p_driver) const;
	int64_t get_native_handle(HandleType p_handle_type);
	void set_screen_orientation(ScreenOrientation p_orientation);
	ScreenOrientation get_screen_orientation() const;
	void show_virtual_keyboard(const String &p_existing_text, bool p_multiline);
	String get_latin_keyboard_variant() const;

	// Date and time. Dates are dictionaries; the conversions know no time zone.
	Dictionary get_datetime(bool p_utc) const;
	Dictionary get_date(bool p_utc) const;
	Dictionary get_time(bool p_utc) const;
	Dictionary get_time_zone_info() const;
	Dictionary get_datetime_from_unix_time(int64_t p_unix_time) const;
	// Fields that are missing have their lowest value. 0 for what is no date, after a report.
	int64_t get_unix_time_from_datetime(const Dictionary &p_datetime) const;
	// Scripts see 32 bits.
	uint32_t get_ticks_msec() const { return uint32_t(OS::get_singleton()->get_ticks_msec()); }
	uint32_t get_splash_tick_msec() const { return uint32_t(OS::get_singleton()->get_splash_tick_msec()); }
	void delay_usec(int p_usec) const;
	void delay_msec(int p_msec) const;

	// Processes, machine and files.
	// The exit code of a program that it waits for, the process id of another one; -1 when it can't start. What the program
	// printed becomes the only element of `p_output`.
	int execute(const String &p_path, const Vector<String> &p_arguments, bool p_blocking, Array p_output, bool p_read_stderr);
	Error kill(int p_pid) { return OS::get_singleton()->kill(p_pid); }
	Error shell_open(const String &p_uri);
	Vector<String> get_cmdline_args();
	void set_exit_code(int p_code);
	bool is_debug_build() const { return true; }
	String get_system_dir(SystemDir p_dir) const;
	PowerState get_power_state() { return PowerState(OS::get_singleton()->get_power_state()); }
	String get_scancode_string(uint32_t p_code) const;
	bool is_scancode_unicode(uint32_t p_code) const;
	int find_scancode_from_string(const String &p_string) const;
	void set_use_file_access_save_and_swap(bool p_enabled);
	Error set_thread_name(const String &p_name);
	uint64_t get_thread_caller_id() const;

	// To the log: what the resources in the cache take.
	void print_all_textures_by_size();
	void print_resources_by_type(const Vector<String> &p_types);
};
