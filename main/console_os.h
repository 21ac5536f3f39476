// The platform without a window: the real clock, console, processes and environment.
#pragma once

#include "core/math/vector2.h"
#include "core/os/mutex.h"
#include "core/os/os.h"
#include "core/set.h"

class ConsoleOS : public OS {
	MainLoop *main_loop = nullptr;
	// Started without waiting for them, and neither killed nor known to have ended.
	Set<int64_t> children;
	BinaryMutex children_mutex;

public:
	uint64_t get_ticks_usec() const override;
	void delay_usec(uint32_t p_usec) const override;
	uint64_t get_unix_time() const override { return get_system_time_secs(); }
	uint64_t get_system_time_secs() const override { return get_system_time_msecs() / 1000; }
	uint64_t get_system_time_msecs() const override;
	Date get_date(bool p_utc) const override;
	Time get_time(bool p_utc) const override;
	TimeZoneInfo get_time_zone_info() const override;
	String read_stdin_line(bool p_blocking) override;
	int get_processor_count() const override;
	String get_locale() const override;
	String get_unique_id() const override;

	void initialize_core() override;
	Error initialize(const VideoMode &p_desired, int p_video_driver, int p_audio_driver) override { return OK; }
	void set_main_loop(MainLoop *p_main_loop) override { main_loop = p_main_loop; }
	void delete_main_loop() override;
	MainLoop *get_main_loop() const override { return main_loop; }
	void finalize() override { delete_main_loop(); }
	void finalize_core() override {}
	void alert(const String &p_text, const String &p_title) override { printerr("%s\n", p_text.utf8().get_data()); }
	bool has_platform_feature(const String &p_feature) const override { return p_feature == "pc"; }
	// Projects ask for the system that they are made for.
	String get_name() const override { return "Windows"; }

	Error execute(const String &p_path, const List<String> &p_arguments, bool p_blocking, int64_t *r_child_id, String *r_pipe,
			int *r_exitcode, bool p_read_stderr) override;
	Error kill(int64_t p_pid) override;
	int get_process_id() const override;
	Error shell_open(const String &p_uri) override;
	bool has_environment(const String &p_var) const override;
	String get_environment(const String &p_var) const override;
	bool set_environment(const String &p_var, const String &p_value) const override;
	String get_executable_path() const override;
	String get_product_dir_name() const override { return "Quenra"; }
	String get_system_dir(SystemDir p_dir) const override;
	String get_data_path() const override;
	String get_user_data_dir() const override;

	int get_current_video_driver() const override { return VIDEO_DRIVER_GLES3; }
	VideoMode get_video_mode(int p_screen) const override { return VideoMode(); }
	bool can_draw() const override { return false; }
	void set_window_title(const String &p_title) override {}
	Vector2 get_window_size() const override { return Vector2(); }
	Vector2 get_mouse_position() const override { return Vector2(); }
	int get_mouse_button_state() const override { return 0; }
};
