// The platform: the program's windows with their input, its processes, its clock and the user's folders.
//
// The process entry makes the one object, `Main` initialises and finalises it, `run` drives the main loop. It owns the main loop,
// the windows with their GL contexts, the rendering server and the input state.
//
// Every window has a record, the main one too, and each function takes or finds the record that it works on. Without a window
// ("--no-window") nothing of the window system is touched: the main window's record has no handle, and what only a window can do does
// nothing.
#pragma once

#include "core/base/mutex.h"
#include "core/base/rw_lock.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/engine/os.h"
#include "core/input/input_event.h"
#include "core/math/rect2.h"
#include "drivers/wasapi/audio_driver_wasapi.h"
#include "drivers/winmidi/midi_driver_winmidi.h"
#include "platform/windows/crash_handler.h"
#include "platform/windows/pen_tablet.h"
#include "platform/windows/power_windows.h"

class CursorSource;
class WglContext;
class InputDefault;
class JoypadWindows;
class HVKGL3DVisionManager;

class OS_Windows : public OS {
	static constexpr int KEY_EVENT_BUFFER_SIZE = 512;
	// For a main loop that has to end.
	static constexpr int END_PATIENCE_SECONDS = 5;

	struct KeyEvent {
		bool alt = false;
		bool shift = false;
		bool control = false;
		bool right_alt = false;
		// `WM_KEYDOWN`, `WM_KEYUP` or `WM_CHAR`.
		UINT message = 0;
		WPARAM wparam = 0;
		LPARAM lparam = 0;
		RID window;
	};

public:
	struct HVKWindowInfo : public RID_Data {
		// What the rest of the engine calls it.
		RID rid;
		HWND hwnd = nullptr;
		WglContext *context = nullptr;
		// As the window system told last. A minimized window keeps the one that it had.
		Vector2 client_size;
		// The client size that `get_resized_windows` told last.
		Vector2 reported_size;
		// The `WindowInterface` that shows its content here. None for the main window.
		ObjectID node = 0;
		// Its width and height are those without full screen.
		VideoMode mode;
		// The smallest client that the user can make of it; (0, 0) for no limit.
		Vector2 window_min_size;
		// The window that was in use when this one was made.
		HWND parent_hwnd = nullptr;
		// Its place on the screen, which a minimized window keeps.
		Vector2 last_pos;
		bool maximized = false;
		bool minimized = false;
		// What to return to from full screen. A window that began there has no such place yet.
		RECT pre_fs_rect = {};
		bool pre_fs_valid = false;
		bool was_maximized = false;
		// The pointer is elsewhere.
		bool outside = true;

		~HVKWindowInfo() override;
		Vector2 get_middle() const { return (client_size / 2).floor(); }
	};

private:
	// Keys wait here until the messages of a pass are through, since a character belongs to the key in front of it.
	KeyEvent key_message_buffer[KEY_EVENT_BUFFER_SIZE];
	int key_event_pos = 0;
	bool alt_mem = false;
	// The right Alt key, which makes characters.
	bool gr_mem = false;
	bool shift_mem = false;
	bool control_mem = false;

	// The mouse, in client pixels.
	bool old_invalid = true;
	int old_x = 0;
	int old_y = 0;
	POINT captured_cursor_pos = {};
	// Buttons held while the mouse is captured by them.
	int pressrc = 0;
	int last_button_state = 0;
	bool use_raw_input = false;
	MouseMode mouse_mode = MOUSE_MODE_VISIBLE;
	Map<int, Vector2> touch_state;

	CursorShape cursor_shape = CURSOR_ARROW;
	HCURSOR custom_cursors[CURSOR_MAX] = {};
	Map<CursorShape, Ref<CursorSource>> custom_cursor_cache;
	// What was shown before the pointer was hidden.
	HCURSOR hidden_cursor = nullptr;

	HVKWindowInfo main_window;
	// The renderer that draws, which may not be the one that the project asked for.
	int video_driver_index = VIDEO_DRIVER_GLES3;
	// The window of the last key or click.
	HWND last_input_hwnd = nullptr;
	// Of the window of another program that we draw into.
	WNDPROC host_window_proc = nullptr;
	// The largest client of any window; (0, 0) for no limit.
	Vector2 max_size;
	// Of the main window; others get it, too.
	Ref<Image> icon;
	UINT_PTR move_timer_id = 1;
	// Any of the windows.
	bool window_focused = true;
	// The main window is transparent by pixel.
	bool layered_window = false;
	Vector<Vector2> mouse_passthrough_polygon;
	HIMC im_himc = nullptr;
	Vector2 ime_position;

	RID_Owner<HVKWindowInfo> windows;
	Map<HWND, RID> hwnd_to_window;
	// When set, the only window whose events name it.
	RID input_window;
	// The one that was clicked last, unless a script has chosen another.
	RID current_window;

	MainLoop *main_loop = nullptr;
	// When the run ends though the main loop goes on, in microseconds.
	uint64_t last_moment = UINT64_MAX;
	InputDefault *input = nullptr;
	// Null without a window.
	JoypadWindows *joypad = nullptr;
	HVKGL3DVisionManager *stereo_output = nullptr;
	PenTablet pen_tablet;
	AudioDriverWASAPI wasapi_driver;
	MIDIDriverWinMidi midi_driver;
	CrashGuard crash_handler;
	// While set, messages are taken but none becomes input.
	bool drop_events = false;

	// Started without waiting for them, and neither killed nor known to have ended.
	Set<int64_t> children;
	BinaryMutex children_mutex;

	// The system's environment may not be read while it changes.
	mutable RWLock environment_lock;
	BinaryMutex clipboard_mutex;

	int _start_process(const String &p_path, const List<String> &p_arguments, int p_output = -1, bool p_with_errors = false) const;

	// What the messages do. Those that answer are done when true: the window system need not see the message.
	void _notify_main_loop(int p_notification);
	void _request_quit();
	// The same for good: the main loop has a few seconds left.
	void _end_session();
	// Asks the run loop, once. A second one ends the program.
	static void _on_end_signal(int p_signal);
	void _accumulate(const Ref<InputEvent> &p_event);
	void _on_size(HVKWindowInfo &r_window, WPARAM p_kind, const Vector2 &p_size);
	void _on_activate(HVKWindowInfo &r_window, WPARAM p_state);
	void _on_kill_focus();
	bool _on_size_limits(const HVKWindowInfo &p_window, MINMAXINFO *r_limits);
	void _on_raw_input(const HVKWindowInfo &p_window, HRAWINPUT p_input);
	void _on_key(const HVKWindowInfo &p_window, UINT p_message, WPARAM p_wparam, LPARAM p_lparam);
	void _on_mouse_enter(HVKWindowInfo &r_window);
	bool _on_mouse_move(HVKWindowInfo &r_window, WPARAM p_keys, const Vector2 &p_position);
	bool _on_mouse_button(const HVKWindowInfo &p_window, UINT p_message, WPARAM p_keys, Vector2 p_position);
	void _on_mouse_leave(HVKWindowInfo &r_window);
	bool _on_pointer_update(HVKWindowInfo &r_window, WPARAM p_pointer, const Vector2 &p_position);
	void _on_tablet_packet(const HVKWindowInfo &p_window, UINT p_serial);
	bool _send_motion(const HVKWindowInfo &p_window, const Ref<InputEventMouseMotion> &p_motion);
	void _on_drop_files(HDROP p_drop);
	bool _on_touch(const HVKWindowInfo &p_window, WPARAM p_count, HTOUCHINPUT p_input);
	void _touch_event(bool p_pressed, float p_x, float p_y, int p_index);
	void _drag_event(float p_x, float p_y, int p_index);
	void _hide_cursor();
	void _reapply_cursor_shape();
	void _release_mouse_buttons(const HVKWindowInfo &p_window);
	void _capture_while_pressed(const HVKWindowInfo &p_window, bool p_is_release);
	void _choose_input_window(const HVKWindowInfo &p_window);
	// Which window the events of this one name.
	RID _get_event_window(const HVKWindowInfo &p_window) const;
	// Whether the mouse tells its motions as raw input.
	bool _is_raw_captured() const { return mouse_mode == MOUSE_MODE_CAPTURED && use_raw_input; }

	// The windows.
	HVKWindowInfo *_find_window(HWND p_hwnd) const;
	const HVKWindowInfo &_get_active_window() const;
	HWND get_active_hwnd() const { return _get_active_window().hwnd; }
	Vector2 _get_window_client_size(const HVKWindowInfo &p_window) const;
	Error _initialize_window(const VideoMode &p_desired, int p_video_driver);
	bool _initialize_renderer(int p_video_driver);
	HWND _enter_host_window(HWND p_host);
	HWND _open_native_window(const VideoMode &p_mode);
	bool _hvk_create_window(HVKWindowInfo &r_window, const VideoMode &p_mode);
	void _close_extra_window(HVKWindowInfo *p_window);
	void _forget_window(HVKWindowInfo *p_window);
	void _update_window_style(const HVKWindowInfo &p_window, bool p_repaint, bool p_maximized);
	void _set_window_fullscreen(HVKWindowInfo &r_window, bool p_enabled);
	void _move_window(const HVKWindowInfo &p_window, const Vector2 &p_position);
	void _resize_window(const HVKWindowInfo &p_window, const Vector2 &p_size);
	void _update_window_mouse_passthrough();
	void _set_mouse_mode_impl(MouseMode p_mode);
	void _clip_cursor();
	static void _move_cursor(const HVKWindowInfo &p_window, const Vector2 &p_position);
	void update_real_mouse_position();

protected:
	void _set_use_vsync(bool p_enable) override;

public:
	OS_Windows();
	~OS_Windows() override;

	// The procedure of every window.
	static LRESULT window_procedure(HWND p_hwnd, UINT p_message, WPARAM p_wparam, LPARAM p_lparam);
	LRESULT WndProc(HWND p_hwnd, UINT p_message, WPARAM p_wparam, LPARAM p_lparam);
	// Takes all messages that wait and passes the input on.
	void process_events();
	void process_key_events();
	void process_and_drop_events() override;

	// Life.
	void initialize_core() override;
	Error initialize(const VideoMode &p_desired, int p_video_driver, int p_audio_driver) override;
	void set_main_loop(MainLoop *p_main_loop) override;
	void delete_main_loop() override;
	MainLoop *get_main_loop() const override { return main_loop; }
	// Called first of all: what the program prints must not land in a file that the project has opened, which would get the number of a
	// missing standard file, nor end the program when nobody reads it any more.
	static void settle_standard_files();
	// Drives the main loop to its end.
	void run();
	void finalize() override;
	void finalize_core() override {}
	void disable_crash_handler() override { crash_handler.disable(); }
	bool is_crash_handler_disabled() const override { return crash_handler.is_disabled(); }
	void install_console_handler() override;

	bool has_platform_feature(const String &p_feature) const override { return p_feature == "pc"; }
	// Projects ask for the system that they are made for.
	String get_name() const override { return "Windows"; }
	String read_stdin_line(bool p_blocking = true) override;
	// In a box, or else on the console.
	void alert(const String &p_text, const String &p_title = "ALERT!") override;
	// Whether anybody can see windows. A remote shell has none to show them on, but they work all the same.
	static bool has_display();
	bool is_ok_left_and_cancel_right() const override { return true; }

	// Time.
	uint64_t get_ticks_usec() const override;
	void delay_usec(uint32_t p_usec) const override;
	uint64_t get_unix_time() const override { return get_system_time_secs(); }
	uint64_t get_system_time_secs() const override { return get_system_time_msecs() / 1000; }
	uint64_t get_system_time_msecs() const override;
	Date get_date(bool p_utc = false) const override;
	Time get_time(bool p_utc = false) const override;
	TimeZoneInfo get_time_zone_info() const override;

	// Processes, environment and libraries.
	Error execute(const String &p_path, const List<String> &p_arguments, bool p_blocking = true, int64_t *r_child_id = nullptr,
			String *r_pipe = nullptr, int *r_exitcode = nullptr, bool p_read_stderr = false) override;
	Error kill(int64_t p_pid) override;
	int get_process_id() const override;
	void hvk_check_for_update() override { hvk_check_for_update(false); }
	// Starts the updater, which the installation keeps two folders above the player's.
	void hvk_check_for_update(bool p_back_update);
	Error shell_open(const String &p_uri) override;
	Error set_cwd(const String &p_cwd) override;
	bool has_environment(const String &p_var) const override;
	String get_environment(const String &p_var) const override;
	bool set_environment(const String &p_var, const String &p_value) const override;
	Error open_dynamic_library(const String &p_path, void *&r_handle, bool p_also_set_library_path = false) override;
	Error close_dynamic_library(void *p_handle) override;
	Error get_dynamic_library_symbol_handle(void *p_handle, const String &p_name, void *&r_symbol, bool p_optional = false) override;

	// The machine and its user.
	PowerState get_power_state() override { return PowerWindows().power_state; }
	int get_power_seconds_left() override { return PowerWindows().seconds_left; }
	int get_power_percent_left() override { return PowerWindows().percent_left; }
	int get_processor_count() const override;
	String get_unique_id() const override;
	String get_locale() const override;
	String get_executable_path() const override;
	String get_product_dir_name() const override { return "Quenra"; }
	String get_system_dir(SystemDir p_dir) const override;
	String get_data_path() const override;
	String get_config_path() const override;
	String get_cache_path() const override;
	String get_user_data_dir() const override;
	Error move_to_trash(const String &p_path) override;

	// Screens.
	int get_screen_count() const override;
	int get_current_screen() const override;
	virtual int get_screen_of_window(HWND p_hwnd) const;
	void set_current_screen(int p_screen) override;
	Vector2 get_screen_position(int p_screen = -1) const override;
	Vector2 get_screen_size(int p_screen = -1) const override;
	int get_screen_dpi(int p_screen = -1) const override;

	// The main window.
	VideoMode get_video_mode(int p_screen = 0) const override { return main_window.mode; }
	int get_current_video_driver() const override { return video_driver_index; }
	int get_audio_driver_count() const override;
	const char *get_audio_driver_name(int p_driver) const override;
	bool can_draw() const override { return !main_window.minimized; }
	void set_window_title(const String &p_title) override;
	void set_window_mouse_passthrough(const PoolVector<Vector2> &p_region) override;
	Vector2 get_window_position() const override;
	void set_window_position(const Vector2 &p_position) override;
	Vector2 get_max_window_size() const override { return max_size; }
	Vector2 get_min_window_size() const override { return main_window.window_min_size; }
	Vector2 get_window_size() const override;
	Vector2 get_real_window_size() const override;
	void set_min_window_size(const Vector2 &p_size) override;
	void set_max_window_size(const Vector2 &p_size) override;
	void set_window_size(const Vector2 &p_size) override;
	void set_window_fullscreen(bool p_enabled) override;
	bool is_window_fullscreen() const override { return main_window.mode.fullscreen; }
	void set_window_resizable(bool p_enabled) override;
	bool is_window_resizable() const override { return main_window.mode.resizable; }
	void set_window_minimized(bool p_enabled) override;
	bool is_window_minimized() const override { return main_window.minimized; }
	void set_window_maximized(bool p_enabled) override;
	bool is_window_maximized() const override { return main_window.maximized; }
	void set_window_always_on_top(bool p_enabled) override;
	bool is_window_always_on_top() const override { return main_window.mode.always_on_top; }
	bool is_window_focused() const override { return window_focused; }
	void request_attention() override;
	void *get_native_handle(int p_handle_type) override;
	void set_borderless_window(bool p_borderless) override;
	bool get_borderless_window() override { return main_window.mode.borderless_window; }
	bool get_window_per_pixel_transparency_enabled() const override { return is_layered_allowed() && layered_window; }
	void set_window_per_pixel_transparency_enabled(bool p_enabled) override;
	void move_window_to_foreground() override;
	void show_main_window() override;
	void hide_main_window() override;
	void set_native_icon(const String &p_filename) override;
	void set_icon(const Ref<Image> &p_icon) override { set_icon(p_icon, RID()); }
	// Of the main window for an empty RID.
	void set_icon(const Ref<Image> &p_icon, const RID &p_window);
	void release_gl_context() override;
	void make_gl_context_current() override;
	void swap_buffers() override;

	// Extra windows.
	RID create_window(const VideoMode &p_mode) override;
	void window_make_current(const RID &p_window) override;
	void window_swap_buffers(const RID &p_window) override;
	Vector<RID> get_resized_windows() override;
	Vector2 window_get_size(const RID &p_window) const override;
	void window_attach_node(const RID &p_window, Object *p_node) override;
	void window_close(const RID &p_window) override;
	void window_set_title(const RID &p_window, const String &p_title) override;
	void window_set_resizable(const RID &p_window, bool p_resizable) override;
	bool has_open_exclusive_window() const override;
	RID get_input_window() const override { return input_window; }
	void window_set_size(const RID &p_window, const Vector2 &p_size) override;
	void window_set_position(const RID &p_window, const Vector2 &p_position) override;
	void window_show_and_focus(const RID &p_window) override;
	void window_set_fullscreen(const RID &p_window, bool p_enabled) override;
	void window_set_minimize_button(const RID &p_window, bool p_enabled) override;
	void set_current_window(const RID &p_window) override { current_window = p_window; }
	RID get_current_window() const override { return current_window; }
	bool window_is_foreground(const RID &p_window) const override;
	void window_move_to_foreground(const RID &p_window) override;
	bool window_is_minimized(const RID &p_window) const override;
	void window_restore(const RID &p_window) override;
	void window_set_always_on_top(const RID &p_window, bool p_enabled) override;

	// Mouse, cursor, clipboard and keyboard.
	void set_mouse_mode(MouseMode p_mode) override;
	MouseMode get_mouse_mode() const override { return mouse_mode; }
	void warp_mouse_position(const Vector2 &p_position) override;
	Vector2 get_mouse_position() const override;
	int get_mouse_button_state() const override { return last_button_state; }
	void set_cursor_shape(CursorShape p_shape) override;
	CursorShape get_cursor_shape() const override { return cursor_shape; }
	void set_custom_mouse_cursor(const RefPtr &p_cursor, CursorShape p_shape, const Vector2 &p_hotspot) override;
	int get_tablet_driver_count() const override { return pen_tablet.get_drivers().size(); }
	String get_tablet_driver_name(int p_driver) const override;
	String get_current_tablet_driver() const override { return pen_tablet.get_current_driver(); }
	void set_current_tablet_driver(const String &p_driver) override { pen_tablet.select_driver(p_driver, main_window.hwnd); }
	void set_clipboard(const String &p_text) override;
	String get_clipboard() const override;
	void set_ime_active(bool p_active) override;
	void set_ime_position(const Vector2 &p_position) override;
	LatinKeyboardVariant get_latin_keyboard_variant() const override;
	int keyboard_get_layout_count() const override;
	int keyboard_get_current_layout() const override;
	void keyboard_set_current_layout(int p_index) override;
	String keyboard_get_layout_language(int p_index) const override;
	String keyboard_get_layout_name(int p_index) const override;
};
