// The platform that tests run on: the real clock and disk, no window. A test may take over the clock and what is typed.
#pragma once

#include "core/containers/list.h"
#include "core/engine/os.h"
#include "core/math/vector2.h"

#include <chrono>
#include <cstdlib>
#include <thread>

class HeadlessOS : public OS {
	const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();

public:
	// The cast is unchecked: the current OS has to be a HeadlessOS.
	static HeadlessOS *get() { return static_cast<HeadlessOS *>(OS::get_singleton()); }

	// Stands still but for `delay_usec` while it is set.
	mutable uint64_t fake_ticks = 0;
	// Lines of standard input, which ends after them.
	List<String> typed;
	// Both stand still until a test changes them, and are the same for UTC and local time, as the
	// getters ignore what they are asked for.
	Date date = { 2024, MONTH_JANUARY, 2, DAY_TUESDAY, false };
	Time time = { 3, 4, 5 };
	int time_zone_bias = 0;
	MainLoop *main_loop = nullptr;
	String user_data_dir = ".";
	Vector2 window_size;
	Vector2 ime_position;
	Vector2 pointer;

	// Zero in `fake_ticks` means the real clock, so a test that takes over the clock has to start
	// at 1 or later. The added 1 keeps real time above zero even within the first microsecond.
	uint64_t get_ticks_usec() const override {
		return fake_ticks ? fake_ticks
						  : std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start).count() + 1;
	}
	// Under a fake clock this returns at once: with `fake_ticks` at 1000, a delay of 500 makes the
	// next reading 1500. The field is mutable because this method is const.
	void delay_usec(uint32_t p_usec) const override {
		if (fake_ticks) {
			fake_ticks += p_usec;
		} else {
			std::this_thread::sleep_for(std::chrono::microseconds(p_usec));
		}
	}
	// Never waits, even when asked to block. Each line gets its line break back, so an empty typed
	// line arrives as a lone break and differs from the empty string that marks the end.
	String read_stdin_line(bool p_blocking) override {
		if (typed.empty()) {
			return "";
		}
		const String line = typed.front()->get() + "\n";
		typed.pop_front();
		return line;
	}
	Date get_date(bool p_utc) const override { return date; }
	Time get_time(bool p_utc) const override { return time; }
	TimeZoneInfo get_time_zone_info() const override { return { time_zone_bias, "" }; }
	String get_user_data_dir() const override { return user_data_dir; }
	void set_ime_position(const Vector2 &p_position) override { ime_position = p_position; }
	// Only written down for a test to look at: get_mouse_position stays at zero.
	void warp_mouse_position(const Vector2 &p_position) override { pointer = p_position; }

	void initialize_core() override {}
	Error initialize(const VideoMode &p_desired, int p_video_driver, int p_audio_driver) override { return OK; }
	// The loop is not owned here. delete_main_loop merely forgets the pointer, so whoever made the
	// loop has to free it.
	void set_main_loop(MainLoop *p_main_loop) override { main_loop = p_main_loop; }
	void delete_main_loop() override { main_loop = nullptr; }
	MainLoop *get_main_loop() const override { return main_loop; }
	void finalize() override {}
	void finalize_core() override {}
	void alert(const String &p_text, const String &p_title) override { print("ALERT: %s\n", p_text.utf8().get_data()); }
	bool has_platform_feature(const String &p_feature) const override { return p_feature == "pc"; }
	String get_name() const override { return "Headless"; }

	// No process is started, and the results behind the pointers are left as they were.
	Error execute(const String &p_path, const List<String> &p_arguments, bool p_blocking, int64_t *r_child_id, String *r_pipe,
			int *r_exitcode, bool p_read_stderr) override {
		return ERR_UNAVAILABLE;
	}
	Error kill(int64_t p_pid) override { return ERR_UNAVAILABLE; }
	bool has_environment(const String &p_var) const override { return getenv(p_var.utf8().get_data()); }
	String get_environment(const String &p_var) const override { return getenv(p_var.utf8().get_data()); }
	// This changes the environment of the test process itself, so the value outlasts the test that
	// set it.
	bool set_environment(const String &p_var, const String &p_value) const override {
		return setenv(p_var.utf8().get_data(), p_value.utf8().get_data(), 1) == 0;
	}

	int get_current_video_driver() const override { return VIDEO_DRIVER_GLES3; }
	VideoMode get_video_mode(int p_screen) const override { return VideoMode(); }
	bool can_draw() const override { return true; }
	void set_window_title(const String &p_title) override {}
	Vector2 get_window_size() const override { return window_size; }
	Vector2 get_mouse_position() const override { return Vector2(); }
	int get_mouse_button_state() const override { return 0; }
};
