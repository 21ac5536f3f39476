// The platform as the engine sees it: output, time, processes, windows and the machine's facts. One instance, made by the
// program's entry before anything else and destroyed last.
//
// What every platform has in common is kept here; what it must supply is pure; what it may lack has a harmless default.
// Printing and error reports may come from any thread, everything else from the main thread.
#pragma once

#include "core/base/error_macros.h"
#include "core/containers/list.h"
#include "core/containers/rid.h"
#include "core/text/ustring.h"

class CompositeLogger;
class Image;
class Logger;
class MainLoop;
class Object;
class RefPtr;
class Variant;
struct Rect2;
struct Vector2;
template <typename T>
class PoolVector;
template <typename T>
class Ref;

class OS {
public:
	enum VideoDriver : int {
		VIDEO_DRIVER_GLES3,
		VIDEO_DRIVER_GLES2,
		VIDEO_DRIVER_MAX,
	};

	enum RenderThreadMode : int {
		RENDER_THREAD_UNSAFE,
		RENDER_THREAD_SAFE,
		RENDER_SEPARATE_THREAD,
	};

	enum MouseMode : int {
		MOUSE_MODE_VISIBLE,
		MOUSE_MODE_HIDDEN,
		MOUSE_MODE_CAPTURED,
		MOUSE_MODE_CONFINED,
	};

	enum CursorShape : int {
		CURSOR_ARROW,
		CURSOR_IBEAM,
		CURSOR_POINTING_HAND,
		CURSOR_CROSS,
		CURSOR_WAIT,
		CURSOR_BUSY,
		CURSOR_DRAG,
		CURSOR_CAN_DROP,
		CURSOR_FORBIDDEN,
		CURSOR_VSIZE,
		CURSOR_HSIZE,
		CURSOR_BDIAGSIZE,
		CURSOR_FDIAGSIZE,
		CURSOR_MOVE,
		CURSOR_VSPLIT,
		CURSOR_HSPLIT,
		CURSOR_HELP,
		CURSOR_MAX,
	};

	enum ScreenOrientation : int {
		SCREEN_LANDSCAPE,
		SCREEN_PORTRAIT,
		SCREEN_REVERSE_LANDSCAPE,
		SCREEN_REVERSE_PORTRAIT,
		SCREEN_SENSOR_LANDSCAPE,
		SCREEN_SENSOR_PORTRAIT,
		SCREEN_SENSOR,
	};

	enum HandleType : int {
		APPLICATION_HANDLE,
		DISPLAY_HANDLE,
		WINDOW_HANDLE,
		WINDOW_VIEW,
		OPENGL_CONTEXT,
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

	enum LatinKeyboardVariant : int {
		LATIN_KEYBOARD_QWERTY,
		LATIN_KEYBOARD_QWERTZ,
		LATIN_KEYBOARD_AZERTY,
		LATIN_KEYBOARD_QZERTY,
		LATIN_KEYBOARD_DVORAK,
		LATIN_KEYBOARD_NEO,
		LATIN_KEYBOARD_COLEMAK,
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

	struct Date {
		int year = 0;
		Month month = MONTH_JANUARY;
		int day = 0;
		Weekday weekday = DAY_SUNDAY;
		bool dst = false;
	};

	struct Time {
		int hour = 0;
		int min = 0;
		int sec = 0;
	};

	struct TimeZoneInfo {
		// Minutes to add to UTC for local time.
		int bias = 0;
		String name;
	};

	// How a native window is to be.
	struct VideoMode {
		int width = 0;
		int height = 0;
		bool fullscreen = false;
		bool resizable = false;
		bool borderless_window = false;
		bool maximized = false;
		bool always_on_top = false;
		bool use_vsync = false;
		bool vsync_via_compositor = false;
		// Transparent by pixel.
		bool layered = false;
		bool maximize_box = true;
		bool minimize_box = true;
		// An extra window with a frame of its own instead of a popup.
		bool framed_popup = false;
		// Smallest client size of an extra window.
		int min_width = 0;
		int min_height = 0;
		bool quad_buffered_stereo = false;
		bool vision_3d = false;
	};

private:
	static OS *singleton;

	String execpath;
	List<String> cmdline;
	bool keep_screen_on = true;
	bool low_processor_usage_mode = false;
	int low_processor_usage_mode_sleep_usec = 10000;
	String local_clipboard;
	bool no_window = false;
	int exit_code = 0;
	bool exit_code_set = false;
	ScreenOrientation screen_orientation = SCREEN_LANDSCAPE;
	bool use_vsync = false;
	bool vsync_via_compositor = false;
	void (*use_vsync_hook)(bool p_enable) = nullptr;
	CompositeLogger *logger = nullptr;
	bool file_dialog_stay_open = false;
	bool restart_on_exit = false;
	List<String> restart_commandline;
	int hmd_resolution = 0;
	int xr_mode = 0;
	bool (*has_server_feature_callback)(const String &p_feature) = nullptr;
	// When the next frame is due, in microseconds of `get_ticks_usec`.
	uint64_t target_ticks = 0;

protected:
	// Start-up writes these before the platform is initialised.
	friend class Main;
	bool verbose_stdout = false;
	bool debug_stdout = false;
	bool allow_hidpi = false;
	bool allow_layered = false;
	RenderThreadMode render_thread_mode = RENDER_THREAD_SAFE;
	uint64_t msec_splash = 0;

	virtual void _set_use_vsync(bool p_enable) {}

public:
	static OS *get_singleton() { return singleton; }

	OS();
	virtual ~OS();
	OS(const OS &) = delete;
	OS &operator=(const OS &) = delete;

	// Output.
	void print(const char *p_format, ...) __attribute__((format(printf, 2, 3)));
	void printerr(const char *p_format, ...) __attribute__((format(printf, 2, 3)));
	void print_error(const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type);
	// Both take the logger over.
	void add_logger(Logger *p_logger);
	void set_logger(CompositeLogger *p_logger);
	bool is_stdout_verbose() const { return verbose_stdout; }
	virtual void alert(const String &p_text, const String &p_title = "Alert!") = 0;
	// One line of standard input with its line break; empty at the end of input, or when not blocking.
	virtual String read_stdin_line(bool p_blocking = true) = 0;
	// Questions on the console. The answer is a deferred call: the chosen button's index, or true and the text.
	virtual Error dialog_show(
			const String &p_title, const String &p_description, const Vector<String> &p_buttons, Object *p_obj, const String &p_callback);
	virtual Error dialog_input_text(
			const String &p_title, const String &p_description, const String &p_partial, Object *p_obj, const String &p_callback);

	// Life. `initialize_core` runs before the project is known, `initialize` makes the window and the servers.
	virtual void initialize_core() = 0;
	virtual Error initialize(const VideoMode &p_desired, int p_video_driver, int p_audio_driver) = 0;
	virtual void set_main_loop(MainLoop *p_main_loop) = 0;
	virtual void delete_main_loop() = 0;
	virtual MainLoop *get_main_loop() const = 0;
	virtual void finalize() = 0;
	virtual void finalize_core() = 0;
	virtual void set_cmdline(const char *p_execpath, const List<String> &p_args);
	virtual List<String> get_cmdline_args() const { return cmdline; }
	virtual int get_exit_code() const { return exit_code; }
	virtual void set_exit_code(int p_code);
	virtual bool is_exit_code_set() const { return exit_code_set; }
	void set_restart_on_exit(bool p_restart, const List<String> &p_restart_arguments);
	bool is_restart_on_exit_set() const { return restart_on_exit; }
	List<String> get_restart_on_exit_arguments() const { return restart_commandline; }
	virtual void disable_crash_handler() {}
	virtual bool is_crash_handler_disabled() const { return false; }
	virtual void install_console_handler() {}

	// Features by name: the platform's, the servers' and the project's.
	virtual bool has_platform_feature(const String &p_feature) const = 0;
	bool has_feature(const String &p_feature);
	void set_has_server_feature_callback(bool (*p_callback)(const String &p_feature)) { has_server_feature_callback = p_callback; }

	// Time. Ticks count from the start of the program.
	virtual uint64_t get_ticks_usec() const = 0;
	uint64_t get_ticks_msec() const { return get_ticks_usec() / 1000; }
	uint64_t get_splash_tick_msec() const { return msec_splash; }
	virtual void delay_usec(uint32_t p_usec) const = 0;
	// Sleeps for what is left of the frame's share of time; once a frame.
	virtual void add_frame_delay(bool p_can_draw);
	virtual Date get_date(bool p_utc = false) const = 0;
	virtual Time get_time(bool p_utc = false) const = 0;
	virtual TimeZoneInfo get_time_zone_info() const = 0;
	// "2024-01-02T03:04:05" with "Z" or the offset from UTC as "+0130".
	virtual String get_iso_date_time(bool p_utc = false) const;
	virtual uint64_t get_unix_time() const { return 0; }
	virtual uint64_t get_system_time_secs() const { return 0; }
	virtual uint64_t get_system_time_msecs() const { return 0; }

	// Pacing and power.
	virtual void set_low_processor_usage_mode(bool p_enabled) { low_processor_usage_mode = p_enabled; }
	virtual bool is_in_low_processor_usage_mode() const { return low_processor_usage_mode; }
	virtual void set_low_processor_usage_mode_sleep_usec(int p_usec) { low_processor_usage_mode_sleep_usec = p_usec; }
	virtual int get_low_processor_usage_mode_sleep_usec() const { return low_processor_usage_mode_sleep_usec; }
	virtual void set_keep_screen_on(bool p_enabled) { keep_screen_on = p_enabled; }
	virtual bool is_keep_screen_on() const { return keep_screen_on; }
	virtual PowerState get_power_state() { return POWERSTATE_UNKNOWN; }
	virtual int get_power_seconds_left() { return -1; }
	virtual int get_power_percent_left() { return -1; }

	// Processes, environment and libraries.
	virtual String get_executable_path() const { return execpath; }
	// Blocking calls return the exit code and, if asked, the output; others the process id.
	virtual Error execute(const String &p_path, const List<String> &p_arguments, bool p_blocking = true, int64_t *r_child_id = nullptr,
			String *r_pipe = nullptr, int *r_exitcode = nullptr, bool p_read_stderr = false) = 0;
	virtual Error kill(int64_t p_pid) = 0;
	virtual int get_process_id() const { return -1; }
	virtual Error shell_open(const String &p_uri) { return ERR_UNAVAILABLE; }
	virtual Error set_cwd(const String &p_cwd) { return ERR_CANT_OPEN; }
	virtual bool has_environment(const String &p_var) const = 0;
	virtual String get_environment(const String &p_var) const = 0;
	virtual bool set_environment(const String &p_var, const String &p_value) const = 0;
	virtual Error open_dynamic_library(const String &p_path, void *&r_handle, bool p_also_set_library_path = false);
	virtual Error close_dynamic_library(void *p_handle);
	virtual Error get_dynamic_library_symbol_handle(void *p_handle, const String &p_name, void *&r_symbol, bool p_optional = false);
	virtual void hvk_check_for_update() {}

	// The machine.
	virtual String get_name() const = 0;
	virtual String get_model_name() const { return "GenericDevice"; }
	virtual String get_unique_id() const;
	virtual int get_processor_count() const { return 1; }
	virtual String get_locale() const { return "en"; }
	virtual bool can_use_threads() const { return true; }
	virtual uint64_t get_static_memory_usage() const;
	virtual uint64_t get_static_memory_peak_usage() const;
	virtual uint64_t get_dynamic_memory_usage() const;

	// Places on disk.
	virtual String get_product_dir_name() const { return "quenra"; }
	virtual String get_data_path() const { return "."; }
	virtual String get_config_path() const { return "."; }
	virtual String get_cache_path() const { return "."; }
	virtual String get_user_data_dir() const { return "."; }
	virtual String get_resource_dir() const;
	virtual String get_system_dir(SystemDir p_dir) const { return "."; }
	String get_download_dir() const;
	String get_models_dir() const;
	String get_multiplay_dir() const;
	void ensure_user_data_dir();
	// A directory's name made from any text; with separators it may be a path, but never leads upwards.
	String get_safe_dir_name(const String &p_dir_name, bool p_allow_dir_separator = false) const;
	virtual Error move_to_trash(const String &p_path) { return FAILED; }
	virtual bool is_userfs_persistent() const { return true; }
	void set_file_dialog_stay_open(bool p_enable) { file_dialog_stay_open = p_enable; }
	bool get_file_dialog_stay_open() const { return file_dialog_stay_open; }

	// 8-bit text from outside: names of files, the output of programs.
	static bool is_utf8_text(const char *p_text, int p_length);
	// From UTF-8 or, where it isn't that, from the system's 8-bit characters. No text is ever refused.
	virtual String string_from_native(const char *p_text) const;
	// From the system's 8-bit characters; Latin-1 where it has none.
	virtual String string_from_ansi(const char *p_text) const;

	// Drivers.
	virtual int get_video_driver_count() const { return VIDEO_DRIVER_MAX; }
	virtual const char *get_video_driver_name(int p_driver) const { return p_driver == VIDEO_DRIVER_GLES2 ? "GLES2" : "GLES3"; }
	virtual int get_current_video_driver() const = 0;
	virtual int get_audio_driver_count() const { return 0; }
	virtual const char *get_audio_driver_name(int p_driver) const { return ""; }
	virtual int get_tablet_driver_count() const { return 0; }
	virtual String get_tablet_driver_name(int p_driver) const { return ""; }
	virtual String get_current_tablet_driver() const { return ""; }
	virtual void set_current_tablet_driver(const String &p_driver) {}
	virtual PoolVector<String> get_connected_midi_inputs();
	virtual void open_midi_inputs();
	virtual void close_midi_inputs();

	// Screens. -1 is the one that shows the window.
	virtual int get_screen_count() const { return 1; }
	virtual int get_current_screen() const { return 0; }
	virtual void set_current_screen(int p_screen) {}
	virtual Vector2 get_screen_position(int p_screen = -1) const;
	virtual Vector2 get_screen_size(int p_screen = -1) const;
	virtual int get_screen_dpi(int p_screen = -1) const { return 72; }
	virtual float get_screen_scale(int p_screen = -1) const { return 1; }
	virtual float get_screen_max_scale() const { return 1; }
	virtual void set_screen_orientation(ScreenOrientation p_orientation) { screen_orientation = p_orientation; }
	virtual ScreenOrientation get_screen_orientation() const { return screen_orientation; }

	// The main window; sizes and positions in pixels.
	virtual void set_no_window(bool p_enable) { no_window = p_enable; }
	virtual bool is_no_window() const { return no_window; }
	virtual VideoMode get_video_mode(int p_screen = 0) const = 0;
	virtual bool can_draw() const = 0;
	bool is_layered_allowed() const { return allow_layered; }
	virtual void set_window_title(const String &p_title) = 0;
	virtual void set_window_mouse_passthrough(const PoolVector<Vector2> &p_region) {}
	virtual Vector2 get_window_position() const;
	virtual void set_window_position(const Vector2 &p_position) {}
	virtual Vector2 get_max_window_size() const;
	virtual Vector2 get_min_window_size() const;
	virtual Vector2 get_window_size() const = 0;
	virtual Vector2 get_real_window_size() const;
	virtual void set_min_window_size(const Vector2 &p_size) {}
	virtual void set_max_window_size(const Vector2 &p_size) {}
	virtual void set_window_size(const Vector2 &p_size) {}
	virtual void set_window_fullscreen(bool p_enabled) {}
	virtual bool is_window_fullscreen() const { return true; }
	virtual void set_window_resizable(bool p_enabled) {}
	virtual bool is_window_resizable() const { return false; }
	virtual void set_window_minimized(bool p_enabled) {}
	virtual bool is_window_minimized() const { return false; }
	virtual void set_window_maximized(bool p_enabled) {}
	virtual bool is_window_maximized() const { return true; }
	virtual void set_window_always_on_top(bool p_enabled) {}
	virtual bool is_window_always_on_top() const { return false; }
	virtual bool is_window_focused() const { return true; }
	virtual void set_console_visible(bool p_enabled) {}
	virtual bool is_console_visible() const { return false; }
	virtual void request_attention() {}
	virtual void center_window();
	virtual void *get_native_handle(int p_handle_type) { return nullptr; }
	virtual Rect2 get_window_safe_area() const;
	virtual void set_borderless_window(bool p_borderless) {}
	virtual bool get_borderless_window() { return false; }
	virtual bool get_window_per_pixel_transparency_enabled() const { return false; }
	virtual void set_window_per_pixel_transparency_enabled(bool p_enabled) {}
	virtual void move_window_to_foreground() {}
	// Lets that process bring its window to the front.
	virtual void allow_focus_stealing(int64_t p_pid) {}
	virtual void set_native_icon(const String &p_filename) {}
	virtual void set_icon(const Ref<Image> &p_icon) {}
	virtual void show_main_window() {}
	virtual void hide_main_window() {}

	// The main window's GL context. With a hook, vsync is switched on the thread that renders.
	virtual void release_gl_context() {}
	virtual void make_gl_context_current() {}
	virtual void swap_buffers() {}
	void set_use_vsync(bool p_enable);
	// On the thread that renders.
	void set_context_vsync(bool p_enable) { _set_use_vsync(p_enable); }
	bool is_vsync_enabled() const { return use_vsync; }
	void set_use_vsync_hook(void (*p_hook)(bool p_enable)) { use_vsync_hook = p_hook; }
	void set_vsync_via_compositor(bool p_enable) { vsync_via_compositor = p_enable; }
	bool is_vsync_via_compositor_enabled() const { return vsync_via_compositor; }

	// Extra windows, each addressed by its RID.
	virtual RID create_window(const VideoMode &p_mode);
	virtual void window_make_current(const RID &p_window) {}
	virtual void window_swap_buffers(const RID &p_window) {}
	virtual Vector<RID> get_resized_windows() { return Vector<RID>(); }
	virtual Vector2 window_get_size(const RID &p_window) const;
	virtual void window_attach_node(const RID &p_window, Object *p_node) {}
	virtual void window_close(const RID &p_window) {}
	virtual void window_set_title(const RID &p_window, const String &p_title) {}
	virtual void window_set_resizable(const RID &p_window, bool p_resizable) {}
	virtual bool has_open_exclusive_window() const { return false; }
	virtual RID get_input_window() const { return RID(); }
	virtual void window_set_size(const RID &p_window, const Vector2 &p_size) {}
	virtual void window_set_position(const RID &p_window, const Vector2 &p_position) {}
	virtual void window_show_and_focus(const RID &p_window) {}
	virtual void window_set_fullscreen(const RID &p_window, bool p_enabled) {}
	virtual void window_set_minimize_button(const RID &p_window, bool p_enabled) {}
	virtual void set_current_window(const RID &p_window) {}
	virtual RID get_current_window() const { return RID(); }
	virtual bool window_is_foreground(const RID &p_window) const { return false; }
	virtual void window_move_to_foreground(const RID &p_window) {}
	virtual bool window_is_minimized(const RID &p_window) const { return false; }
	virtual void window_restore(const RID &p_window) {}
	virtual void window_set_always_on_top(const RID &p_window, bool p_enabled) {}

	// Mouse, cursor, keyboard and other input.
	virtual void set_mouse_mode(MouseMode p_mode) {}
	virtual MouseMode get_mouse_mode() const { return MOUSE_MODE_VISIBLE; }
	virtual void warp_mouse_position(const Vector2 &p_position) {}
	virtual Vector2 get_mouse_position() const = 0;
	virtual int get_mouse_button_state() const = 0;
	virtual void set_cursor_shape(CursorShape p_shape) {}
	virtual CursorShape get_cursor_shape() const { return CURSOR_ARROW; }
	virtual void set_custom_mouse_cursor(const RefPtr &p_cursor, CursorShape p_shape, const Vector2 &p_hotspot) {}
	virtual void set_clipboard(const String &p_text) { local_clipboard = p_text; }
	virtual String get_clipboard() const { return local_clipboard; }
	virtual void set_ime_active(bool p_active) {}
	virtual void set_ime_position(const Vector2 &p_position) {}
	virtual Vector2 get_ime_selection() const;
	virtual String get_ime_text() const { return ""; }
	virtual bool has_touchscreen_ui_hint() const;
	virtual bool has_virtual_keyboard() const { return false; }
	virtual void show_virtual_keyboard(const String &p_existing_text, const Rect2 &p_screen_rect, bool p_multiline = false) {}
	virtual void hide_virtual_keyboard() {}
	virtual int get_virtual_keyboard_height() const { return 0; }
	virtual LatinKeyboardVariant get_latin_keyboard_variant() const { return LATIN_KEYBOARD_QWERTY; }
	virtual int keyboard_get_layout_count() const { return 0; }
	virtual int keyboard_get_current_layout() const { return -1; }
	virtual void keyboard_set_current_layout(int p_index) {}
	virtual String keyboard_get_layout_language(int p_index) const { return ""; }
	virtual String keyboard_get_layout_name(int p_index) const { return ""; }
	virtual bool is_joy_known(int p_device) { return true; }
	virtual String get_joy_guid(int p_device) const { return "Default Joypad"; }
	virtual void vibrate_handheld(int p_duration_ms = 500);
	virtual bool is_ok_left_and_cancel_right() const { return false; }
	// Handles what the window system has sent, without passing input on.
	virtual void process_and_drop_events() {}

	// What only some platforms have.
	virtual void global_menu_add_item(const String &p_menu, const String &p_label, const Variant &p_signal, const Variant &p_meta) {}
	virtual void global_menu_add_separator(const String &p_menu) {}
	virtual void global_menu_remove_item(const String &p_menu, int p_idx) {}
	virtual void global_menu_clear(const String &p_menu) {}
	virtual Error native_video_play(const String &p_path, float p_volume, const String &p_audio_track, const String &p_subtitle_track) {
		return FAILED;
	}
	virtual bool native_video_is_playing() const { return false; }
	virtual void native_video_pause() {}
	virtual void native_video_unpause() {}
	virtual void native_video_stop() {}
	virtual bool request_permission(const String &p_name) { return true; }
	virtual bool request_permissions() { return true; }
	virtual Vector<String> get_granted_permissions() const { return Vector<String>(); }

	// Stereo displays: lines of the head-mounted display, and the mode that the stereo output has chosen.
	void set_hmd_resolution(int p_resolution) { hmd_resolution = p_resolution; }
	int get_hmd_resolution() const { return hmd_resolution; }
	void set_xr_mode(int p_mode) { xr_mode = p_mode; }
	int get_xr_mode() const { return xr_mode; }

	// Diagnostics.
	virtual void dump_memory_to_file(const String &p_file) {}
	virtual void dump_resources_to_file(const String &p_file);
	virtual void print_resources_in_use(bool p_short = false);
	// To the console when no file is given.
	virtual void print_all_resources(const String &p_to_file = "");
};
