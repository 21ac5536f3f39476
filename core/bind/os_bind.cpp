/*
 * Makes the methods, properties and constants of `_OS` known to scripts. `_bind_methods` registers
 * the methods first and then calls `_bind_own_properties` and `_bind_constants`, so that the
 * setters and getters which the properties name are there already. A method either goes straight
 * to a member of `OS` through `forward` or `forward_const`, or is bound to a member of `_OS`,
 * which has its own types and steps. The strings and defaults are what scripts rely on, and the
 * compiler doesn't notice when one of them changes. The assertions in between tie the enums of
 * both classes together at build time.
 */
#include "core/bind/os_bind.h"

#include "core/image/image.h"
#include "core/math/rect2.h"

// The order is that of the lists which scripts get.
void _OS::_bind_methods() {
	// The first string in the braces is the method's name for scripts. The others name its
	// parameters from left to right, so their number has to follow the signature: `set_clipboard`
	// has one, `global_menu_add_item` has four.
	forward<&OS::set_clipboard>({ "set_clipboard", "clipboard" });
	forward_const<&OS::get_clipboard>({ "get_clipboard" });
	forward<&OS::global_menu_add_item>({ "global_menu_add_item", "menu", "label", "id", "meta" });
	forward<&OS::global_menu_add_separator>({ "global_menu_add_separator", "menu" });
	forward<&OS::global_menu_remove_item>({ "global_menu_remove_item", "menu", "idx" });
	forward<&OS::global_menu_clear>({ "global_menu_clear", "menu" });
	forward_const<&OS::get_video_driver_count>({ "get_video_driver_count" });
	// Bound to `_OS`, because the signature has to speak of `_OS::VideoDriver`, the enum that
	// `_bind_constants` registers. The same goes for the other methods here that take or return
	// such an enum, like `get_native_handle`, `get_system_dir` and `get_power_state`.
	ClassDB::bind_method({ "get_video_driver_name", "driver" }, &_OS::get_video_driver_name);
	ClassDB::bind_method({ "get_current_video_driver" }, &_OS::get_current_video_driver);
	forward_const<&OS::get_audio_driver_count>({ "get_audio_driver_count" });
	ClassDB::bind_method({ "get_audio_driver_name", "driver" }, &_OS::get_audio_driver_name);
	forward<&OS::get_connected_midi_inputs>({ "get_connected_midi_inputs" });
	forward<&OS::open_midi_inputs>({ "open_midi_inputs" });
	forward<&OS::close_midi_inputs>({ "close_midi_inputs" });
	forward_const<&OS::get_screen_count>({ "get_screen_count" });
	forward_const<&OS::get_current_screen>({ "get_current_screen" });
	forward<&OS::set_current_screen>({ "set_current_screen", "screen" });
	// Values after the braces are defaults for the last parameters. A script that calls
	// `get_screen_position()` without a screen passes -1, and `OS` decides which screen that
	// stands for.
	forward_const<&OS::get_screen_position>({ "get_screen_position", "screen" }, -1);
	forward_const<&OS::get_screen_size>({ "get_screen_size", "screen" }, -1);
	forward_const<&OS::get_screen_dpi>({ "get_screen_dpi", "screen" }, -1);
	forward_const<&OS::get_screen_scale>({ "get_screen_scale", "screen" }, -1);
	forward_const<&OS::get_screen_max_scale>({ "get_screen_max_scale" });
	forward_const<&OS::get_window_position>({ "get_window_position" });
	forward<&OS::set_window_position>({ "set_window_position", "position" });
	forward_const<&OS::get_window_size>({ "get_window_size" });
	forward_const<&OS::get_max_window_size>({ "get_max_window_size" });
	forward_const<&OS::get_min_window_size>({ "get_min_window_size" });
	forward<&OS::set_max_window_size>({ "set_max_window_size", "size" });
	forward<&OS::set_min_window_size>({ "set_min_window_size", "size" });
	forward<&OS::set_window_size>({ "set_window_size", "size" });
	forward_const<&OS::get_window_safe_area>({ "get_window_safe_area" });
	forward<&OS::set_window_fullscreen>({ "set_window_fullscreen", "enabled" });
	forward_const<&OS::is_window_fullscreen>({ "is_window_fullscreen" });
	forward<&OS::set_window_resizable>({ "set_window_resizable", "enabled" });
	forward_const<&OS::is_window_resizable>({ "is_window_resizable" });
	forward<&OS::set_window_minimized>({ "set_window_minimized", "enabled" });
	forward_const<&OS::is_window_minimized>({ "is_window_minimized" });
	forward<&OS::set_window_maximized>({ "set_window_maximized", "enabled" });
	forward_const<&OS::is_window_maximized>({ "is_window_maximized" });
	forward<&OS::set_window_always_on_top>({ "set_window_always_on_top", "enabled" });
	forward_const<&OS::is_window_always_on_top>({ "is_window_always_on_top" });
	forward_const<&OS::is_window_focused>({ "is_window_focused" });
	forward<&OS::request_attention>({ "request_attention" });
	forward_const<&OS::get_real_window_size>({ "get_real_window_size" });
	forward<&OS::center_window>({ "center_window" });
	forward<&OS::move_window_to_foreground>({ "move_window_to_foreground" });
	ClassDB::bind_method({ "get_native_handle", "handle_type" }, &_OS::get_native_handle);
	forward<&OS::set_borderless_window>({ "set_borderless_window", "borderless" });
	forward_const<&OS::get_borderless_window>({ "get_borderless_window" });
	forward_const<&OS::get_window_per_pixel_transparency_enabled>({ "get_window_per_pixel_transparency_enabled" });
	forward<&OS::set_window_per_pixel_transparency_enabled>({ "set_window_per_pixel_transparency_enabled", "enabled" });
	forward<&OS::set_ime_active>({ "set_ime_active", "active" });
	forward<&OS::set_ime_position>({ "set_ime_position", "position" });
	forward_const<&OS::get_ime_selection>({ "get_ime_selection" });
	forward_const<&OS::get_ime_text>({ "get_ime_text" });
	// `OS` has its own enum type for this, with names such as `SCREEN_SENSOR` for
	// `SCREEN_ORIENTATION_SENSOR`. The two methods of `_OS` cast from one to the other, which
	// works as long as the numbers agree.
	ClassDB::bind_method({ "set_screen_orientation", "orientation" }, &_OS::set_screen_orientation);
	ClassDB::bind_method({ "get_screen_orientation" }, &_OS::get_screen_orientation);
	forward<&OS::set_keep_screen_on>({ "set_keep_screen_on", "enabled" });
	forward_const<&OS::is_keep_screen_on>({ "is_keep_screen_on" });
	forward_const<&OS::has_touchscreen_ui_hint>({ "has_touchscreen_ui_hint" });
	forward<&OS::set_window_title>({ "set_window_title", "title" });
	forward<&OS::set_window_mouse_passthrough>({ "set_window_mouse_passthrough", "region" });
	forward<&OS::set_low_processor_usage_mode>({ "set_low_processor_usage_mode", "enable" });
	forward_const<&OS::is_in_low_processor_usage_mode>({ "is_in_low_processor_usage_mode" });
	forward<&OS::set_low_processor_usage_mode_sleep_usec>({ "set_low_processor_usage_mode_sleep_usec", "usec" });
	forward_const<&OS::get_low_processor_usage_mode_sleep_usec>({ "get_low_processor_usage_mode_sleep_usec" });
	forward_const<&OS::get_processor_count>({ "get_processor_count" });
	forward_const<&OS::get_executable_path>({ "get_executable_path" });
	// The defaults belong to the last three parameters, so `execute(path, arguments)` waits for
	// the program and returns its exit code. This `Array()` is made once, during binding, and
	// calls that leave out `output` all write to it. That is why `_OS::execute` takes a lock
	// before it touches the array.
	ClassDB::bind_method({ "execute", "path", "arguments", "blocking", "output", "read_stderr" }, &_OS::execute, true, Array(), false);
	ClassDB::bind_method({ "kill", "pid" }, &_OS::kill);
	ClassDB::bind_method({ "shell_open", "uri" }, &_OS::shell_open);
	forward_const<&OS::get_process_id>({ "get_process_id" });
	forward_const<&OS::get_environment>({ "get_environment", "variable" });
	// Choose between the two forms by how `OS` declares the member, not by what its name suggests:
	// this setter goes through `forward_const`, while `get_connected_midi_inputs` goes through
	// `forward`.
	forward_const<&OS::set_environment>({ "set_environment", "variable", "value" });
	forward_const<&OS::has_environment>({ "has_environment", "variable" });
	forward_const<&OS::get_name>({ "get_name" });
	ClassDB::bind_method({ "get_cmdline_args" }, &_OS::get_cmdline_args);
	// A script that wants UTC has to ask for it, in this and the next two methods. They return
	// dictionaries in place of the structs `OS::Date` and `OS::Time`.
	ClassDB::bind_method({ "get_datetime", "utc" }, &_OS::get_datetime, false);
	ClassDB::bind_method({ "get_date", "utc" }, &_OS::get_date, false);
	ClassDB::bind_method({ "get_time", "utc" }, &_OS::get_time, false);
	ClassDB::bind_method({ "get_time_zone_info" }, &_OS::get_time_zone_info);
	forward_const<&OS::get_unix_time>({ "get_unix_time" });
	// This and the next method undo each other for ordinary dates from year 0 on: 0 becomes 1
	// January 1970, 00:00:00, and that dictionary becomes 0 again. Both calculate everything
	// themselves and don't ask the platform.
	ClassDB::bind_method({ "get_datetime_from_unix_time", "unix_time_val" }, &_OS::get_datetime_from_unix_time);
	ClassDB::bind_method({ "get_unix_time_from_datetime", "datetime" }, &_OS::get_unix_time_from_datetime);
	forward_const<&OS::get_system_time_secs>({ "get_system_time_secs" });
	forward_const<&OS::get_system_time_msecs>({ "get_system_time_msecs" });
	forward<&OS::set_native_icon>({ "set_native_icon", "filename" });
	forward<&OS::set_icon>({ "set_icon", "icon" });
	forward_const<&OS::get_exit_code>({ "get_exit_code" });
	// The method of `_OS` adds a warning about codes that aren't portable. Reading the code needs
	// no such step, so the getter is forwarded.
	ClassDB::bind_method({ "set_exit_code", "code" }, &_OS::set_exit_code);
	// Both delays refuse negative numbers and let the main thread answer others while it waits.
	// Forwarding to `OS::delay_usec` would leave out these steps.
	ClassDB::bind_method({ "delay_usec", "usec" }, &_OS::delay_usec);
	ClassDB::bind_method({ "delay_msec", "msec" }, &_OS::delay_msec);
	// `_OS` cuts the count to 32 bits, so scripts see it start from 0 again after 4294967296
	// milliseconds, which is about 49.7 days. A program that runs longer can use `get_ticks_usec`,
	// which is forwarded without this cut.
	ClassDB::bind_method({ "get_ticks_msec" }, &_OS::get_ticks_msec);
	forward_const<&OS::get_ticks_usec>({ "get_ticks_usec" });
	ClassDB::bind_method({ "get_splash_tick_msec" }, &_OS::get_splash_tick_msec);
	forward_const<&OS::get_locale>({ "get_locale" });
	ClassDB::bind_method({ "get_latin_keyboard_variant" }, &_OS::get_latin_keyboard_variant);
	forward_const<&OS::get_model_name>({ "get_model_name" });
	forward_const<&OS::keyboard_get_layout_count>({ "keyboard_get_layout_count" });
	forward_const<&OS::keyboard_get_current_layout>({ "keyboard_get_current_layout" });
	forward<&OS::keyboard_set_current_layout>({ "keyboard_set_current_layout", "index" });
	forward_const<&OS::keyboard_get_layout_language>({ "keyboard_get_layout_language", "index" });
	forward_const<&OS::keyboard_get_layout_name>({ "keyboard_get_layout_name", "index" });
	forward_const<&OS::can_draw>({ "can_draw" });
	forward_const<&OS::is_userfs_persistent>({ "is_userfs_persistent" });
	forward_const<&OS::is_stdout_verbose>({ "is_stdout_verbose" });
	forward_const<&OS::can_use_threads>({ "can_use_threads" });
	ClassDB::bind_method({ "is_debug_build" }, &_OS::is_debug_build);
	forward<&OS::dump_memory_to_file>({ "dump_memory_to_file", "file" });
	forward<&OS::dump_resources_to_file>({ "dump_resources_to_file", "file" });
	forward_const<&OS::has_virtual_keyboard>({ "has_virtual_keyboard" });
	// `OS` also takes a rectangle here. The method of `_OS` fills it in, so scripts give just the
	// text and whether it may have several lines.
	ClassDB::bind_method({ "show_virtual_keyboard", "existing_text", "multiline" }, &_OS::show_virtual_keyboard, "", false);
	forward<&OS::hide_virtual_keyboard>({ "hide_virtual_keyboard" });
	forward<&OS::get_virtual_keyboard_height>({ "get_virtual_keyboard_height" });
	forward<&OS::print_resources_in_use>({ "print_resources_in_use", "short" }, false);
	forward<&OS::print_all_resources>({ "print_all_resources", "tofile" }, "");
	forward_const<&OS::get_static_memory_usage>({ "get_static_memory_usage" });
	forward_const<&OS::get_static_memory_peak_usage>({ "get_static_memory_peak_usage" });
	forward_const<&OS::get_dynamic_memory_usage>({ "get_dynamic_memory_usage" });
	forward_const<&OS::get_user_data_dir>({ "get_user_data_dir" });
	ClassDB::bind_method({ "get_system_dir", "dir" }, &_OS::get_system_dir);
	forward_const<&OS::get_unique_id>({ "get_unique_id" });
	forward_const<&OS::get_download_dir>({ "get_download_dir" });
	forward_const<&OS::get_multiplay_dir>({ "get_multiplay_dir" });
	forward_const<&OS::is_ok_left_and_cancel_right>({ "is_ok_left_and_cancel_right" });
	ClassDB::bind_method({ "print_all_textures_by_size" }, &_OS::print_all_textures_by_size);
	ClassDB::bind_method({ "print_resources_by_type", "types" }, &_OS::print_resources_by_type);
	forward<&OS::native_video_play>({ "native_video_play", "path", "volume", "audio_track", "subtitle_track" });
	forward<&OS::native_video_is_playing>({ "native_video_is_playing" });
	forward<&OS::native_video_stop>({ "native_video_stop" });
	forward<&OS::native_video_pause>({ "native_video_pause" });
	forward<&OS::native_video_unpause>({ "native_video_unpause" });
	// This and the next two methods rest on free functions for scancodes, not on members of `OS`,
	// so they can't be forwarded.
	ClassDB::bind_method({ "get_scancode_string", "code" }, &_OS::get_scancode_string);
	ClassDB::bind_method({ "is_scancode_unicode", "code" }, &_OS::is_scancode_unicode);
	ClassDB::bind_method({ "find_scancode_from_string", "string" }, &_OS::find_scancode_from_string);
	ClassDB::bind_method({ "set_use_file_access_save_and_swap", "enabled" }, &_OS::set_use_file_access_save_and_swap);
	// The default is for the title alone; a script has to give the text.
	forward<&OS::alert>({ "alert", "text", "title" }, "Alert!");
	ClassDB::bind_method({ "set_thread_name", "name" }, &_OS::set_thread_name);
	ClassDB::bind_method({ "get_thread_caller_id" }, &_OS::get_thread_caller_id);
	forward<&OS::set_use_vsync>({ "set_use_vsync", "enable" });
	forward_const<&OS::is_vsync_enabled>({ "is_vsync_enabled" });
	forward<&OS::set_vsync_via_compositor>({ "set_vsync_via_compositor", "enable" });
	forward_const<&OS::is_vsync_via_compositor_enabled>({ "is_vsync_via_compositor_enabled" });
	forward_const<&OS::has_feature>({ "has_feature", "tag_name" });
	ClassDB::bind_method({ "get_power_state" }, &_OS::get_power_state);
	forward<&OS::get_power_seconds_left>({ "get_power_seconds_left" });
	forward<&OS::get_power_percent_left>({ "get_power_percent_left" });
	forward<&OS::request_permission>({ "request_permission", "name" });
	forward<&OS::request_permissions>({ "request_permissions" });
	forward_const<&OS::get_granted_permissions>({ "get_granted_permissions" });
	forward_const<&OS::get_tablet_driver_count>({ "get_tablet_driver_count" });
	forward_const<&OS::get_tablet_driver_name>({ "get_tablet_driver_name", "idx" });
	forward_const<&OS::get_current_tablet_driver>({ "get_current_tablet_driver" });
	forward<&OS::set_current_tablet_driver>({ "set_current_tablet_driver", "name" });

	// Comes after the methods, since each property refers to its setter and getter by name. A new
	// property therefore needs both of them in the list above as well.
	_bind_own_properties();
	_bind_constants();
}

// Registers one property for each row of the table, in the order of the rows. Two rows get
// something extra in the loop: `screen_orientation` has a list of choices, and `window_borderless`
// opens a group. The loop finds them by name, so whoever renames such a row has to change the
// comparison too.
void _OS::_bind_own_properties() {
	// Nil where no default is known.
	const struct {
		const char *name;
		// Has to fit what the getter returns, and the type of `default_value` where there is one.
		Variant::Type type;
		// This and the getter repeat names from `_bind_methods` as plain strings, so the compiler
		// can't notice a mistyped one. They needn't resemble the property: `vsync_enabled` goes
		// through `set_use_vsync` and `is_vsync_enabled`.
		const char *setter;
		const char *getter;
		// Nil means that there is no default, as for `tablet_driver`. A false, a 0 or a
		// `Vector2()` is a default like any other.
		Variant default_value;
	} properties[] = {
		{ "tablet_driver", Variant::STRING, "set_current_tablet_driver", "get_current_tablet_driver", Variant() },
		{ "clipboard", Variant::STRING, "set_clipboard", "get_clipboard", "" },
		{ "current_screen", Variant::INT, "set_current_screen", "get_current_screen", 0 },
		{ "exit_code", Variant::INT, "set_exit_code", "get_exit_code", 0 },
		{ "vsync_enabled", Variant::BOOL, "set_use_vsync", "is_vsync_enabled", true },
		{ "vsync_via_compositor", Variant::BOOL, "set_vsync_via_compositor", "is_vsync_via_compositor_enabled", false },
		{ "low_processor_usage_mode", Variant::BOOL, "set_low_processor_usage_mode", "is_in_low_processor_usage_mode", false },
		{ "low_processor_usage_mode_sleep_usec", Variant::INT, "set_low_processor_usage_mode_sleep_usec",
				"get_low_processor_usage_mode_sleep_usec", 6900 },
		{ "keep_screen_on", Variant::BOOL, "set_keep_screen_on", "is_keep_screen_on", true },
		{ "min_window_size", Variant::VECTOR2, "set_min_window_size", "get_min_window_size", Vector2() },
		{ "max_window_size", Variant::VECTOR2, "set_max_window_size", "get_max_window_size", Vector2() },
		{ "screen_orientation", Variant::INT, "set_screen_orientation", "get_screen_orientation", 0 },
		{ "window_borderless", Variant::BOOL, "set_borderless_window", "get_borderless_window", false },
		{ "window_per_pixel_transparency_enabled", Variant::BOOL, "set_window_per_pixel_transparency_enabled",
				"get_window_per_pixel_transparency_enabled", false },
		{ "window_fullscreen", Variant::BOOL, "set_window_fullscreen", "is_window_fullscreen", false },
		{ "window_maximized", Variant::BOOL, "set_window_maximized", "is_window_maximized", false },
		{ "window_minimized", Variant::BOOL, "set_window_minimized", "is_window_minimized", false },
		{ "window_resizable", Variant::BOOL, "set_window_resizable", "is_window_resizable", true },
		{ "window_position", Variant::VECTOR2, "set_window_position", "get_window_position", Vector2() },
		{ "window_size", Variant::VECTOR2, "set_window_size", "get_window_size", Vector2() },
	};
	for (const auto &p : properties) {
		// Made anew for each row, so that the hint of one property doesn't reach the next.
		PropertyInfo info(p.type, p.name);
		if (info.name == "screen_orientation") {
			info.hint = PROPERTY_HINT_ENUM;
			// The place of a choice in the list is its value, so the order has to follow
			// `ScreenOrientation`: "Landscape" is 0, "Reverse Portrait" is 3 and "Sensor" is 6. If
			// only one of the two were reordered, a choice would set a different orientation from
			// the one it shows.
			info.hint_string = "Landscape,Portrait,Reverse Landscape,Reverse Portrait,Sensor Landscape,Sensor Portrait,Sensor";
		} else if (info.name == "window_borderless") {
			// The group has to be opened before its first property is bound. From this row to the
			// end of the table, each name begins with "window_"; properties without the prefix,
			// such as `min_window_size`, stand above it. New rows should keep to that.
			BIND_GROUP("Window", "window_");
		}
		BIND_PROPERTY(info, p.setter, p.getter);
		// Looks at the type and not at the value, so that false and 0 are recorded too.
		if (p.default_value.get_type() != Variant::NIL) {
			// The value comes from the table and not from the running platform, so it doesn't
			// depend on the present state of the machine, such as where the window happens to be.
			ClassDB::set_property_default_value(get_class_static(), p.name, p.default_value);
		}
	}
}

// The values are those of `OS`, under the names that scripts know.
static_assert(int(_OS::VIDEO_DRIVER_GLES2) == int(OS::VIDEO_DRIVER_GLES2));
// The checks look at the last enumerator. The values of `_OS` count up by one, so an entry added
// or removed earlier in just one of the classes shifts the last number and stops the build:
// Saturday is 6, and one more day before it would make it 7. Two earlier entries that swap places
// don't change the last number, so their order has to be compared by hand.
static_assert(int(_OS::DAY_SATURDAY) == int(OS::DAY_SATURDAY));
// Months count from 1, unlike the other enums here, so this is 12. The calendar code in `_OS`
// relies on it when it uses the month less 1 as an index.
static_assert(int(_OS::MONTH_DECEMBER) == int(OS::MONTH_DECEMBER));
static_assert(int(_OS::OPENGL_CONTEXT) == int(OS::OPENGL_CONTEXT));
// Only the names differ. Both stand for 6, which the casts in `set_screen_orientation` and
// `get_screen_orientation` need.
static_assert(int(_OS::SCREEN_ORIENTATION_SENSOR) == int(OS::SCREEN_SENSOR));
static_assert(int(_OS::SYSTEM_DIR_RINGTONES) == int(OS::SYSTEM_DIR_RINGTONES));
static_assert(int(_OS::POWERSTATE_CHARGED) == int(OS::POWERSTATE_CHARGED));

// Registers each enumerator by its name, with the value it has in the class. An enumerator that is
// added to the class stays unknown to scripts until it gets a line here. If it becomes the last of
// its enum, the assertion above has to name it instead.
void _OS::_bind_constants() {
	// Comes first although its value is 1 and that of `VIDEO_DRIVER_GLES3` is 0. The order of
	// these lines decides the order of the lists, not the numbers.
	BIND_ENUM_CONSTANT(VIDEO_DRIVER_GLES2);
	BIND_ENUM_CONSTANT(VIDEO_DRIVER_GLES3);

	// These are the numbers under "weekday" in the dictionaries, from 0 for Sunday. 1 January 1970
	// was a Thursday and gives 4.
	BIND_ENUM_CONSTANT(DAY_SUNDAY);
	BIND_ENUM_CONSTANT(DAY_MONDAY);
	BIND_ENUM_CONSTANT(DAY_TUESDAY);
	BIND_ENUM_CONSTANT(DAY_WEDNESDAY);
	BIND_ENUM_CONSTANT(DAY_THURSDAY);
	BIND_ENUM_CONSTANT(DAY_FRIDAY);
	BIND_ENUM_CONSTANT(DAY_SATURDAY);

	// These are the numbers under "month" in the dictionaries, from 1 to 12.
	BIND_ENUM_CONSTANT(MONTH_JANUARY);
	BIND_ENUM_CONSTANT(MONTH_FEBRUARY);
	BIND_ENUM_CONSTANT(MONTH_MARCH);
	BIND_ENUM_CONSTANT(MONTH_APRIL);
	BIND_ENUM_CONSTANT(MONTH_MAY);
	BIND_ENUM_CONSTANT(MONTH_JUNE);
	BIND_ENUM_CONSTANT(MONTH_JULY);
	BIND_ENUM_CONSTANT(MONTH_AUGUST);
	BIND_ENUM_CONSTANT(MONTH_SEPTEMBER);
	BIND_ENUM_CONSTANT(MONTH_OCTOBER);
	BIND_ENUM_CONSTANT(MONTH_NOVEMBER);
	BIND_ENUM_CONSTANT(MONTH_DECEMBER);

	BIND_ENUM_CONSTANT(APPLICATION_HANDLE);
	BIND_ENUM_CONSTANT(DISPLAY_HANDLE);
	BIND_ENUM_CONSTANT(WINDOW_HANDLE);
	BIND_ENUM_CONSTANT(WINDOW_VIEW);
	BIND_ENUM_CONSTANT(OPENGL_CONTEXT);

	// The property `screen_orientation` holds these numbers, so a new orientation also needs a
	// place in its list of choices.
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_LANDSCAPE);
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_PORTRAIT);
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_REVERSE_LANDSCAPE);
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_REVERSE_PORTRAIT);
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_SENSOR_LANDSCAPE);
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_SENSOR_PORTRAIT);
	BIND_ENUM_CONSTANT(SCREEN_ORIENTATION_SENSOR);

	BIND_ENUM_CONSTANT(SYSTEM_DIR_DESKTOP);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_DCIM);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_DOCUMENTS);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_DOWNLOADS);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_MOVIES);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_MUSIC);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_PICTURES);
	BIND_ENUM_CONSTANT(SYSTEM_DIR_RINGTONES);

	// `get_power_state` casts the number it gets from `OS` to this enum, so a value that differed
	// there would reach scripts as another state.
	BIND_ENUM_CONSTANT(POWERSTATE_UNKNOWN);
	BIND_ENUM_CONSTANT(POWERSTATE_ON_BATTERY);
	BIND_ENUM_CONSTANT(POWERSTATE_NO_BATTERY);
	BIND_ENUM_CONSTANT(POWERSTATE_CHARGING);
	BIND_ENUM_CONSTANT(POWERSTATE_CHARGED);
}
