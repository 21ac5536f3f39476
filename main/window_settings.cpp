/*
 * Defines the project's display, splash, input, cursor and icon settings and carries them out on
 * the OS, the visual server and the input singleton. The video mode is worked out first from
 * settings and command line, as plain data for creating the window; the functions that change the
 * window, its splash or its icon need it to exist. Where both have a say, the command line
 * generally goes before the project. Settings are defined with a default before they are read or
 * given an editor hint, and several functions do so even when they then have nothing to apply.
 */
#include "main/window_settings.h"

#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/image/image.h"
#include "core/input/input_default.h"
#include "core/resources/image_loader.h"
#include "core/resources/resource_loader.h"
#include "main/built_in_images.h"
#include "servers/visual/visual_server.h"

// The type in the hint is taken from the setting's present value, so the setting has to be defined
// before this is called.
static void set_hint(const String &p_name, PropertyHint p_hint, const String &p_hint_text) {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	settings->set_custom_property_info(p_name, PropertyInfo(Variant(settings->get(p_name)).get_type(), p_name, p_hint, p_hint_text));
}

// The range is only a hint for editing: the returned size is not clamped to it.
static int define_size(const String &p_name, int p_default, const String &p_range) {
	const int size = global_def(p_name, p_default);
	set_hint(p_name, PROPERTY_HINT_RANGE, p_range);
	return size;
}

OS::VideoMode read_video_mode(const StartupOptions &p_options) {
	// These driver and workaround settings are only defined here; none of them goes into the
	// returned mode.
	global_def("rendering/quality/driver/driver_name", "GLES3");
	set_hint("rendering/quality/driver/driver_name", PROPERTY_HINT_ENUM, "GLES2,GLES3");
	global_def_hidden("rendering/quality/driver/fallback_to_gles2", 2, false);
	global_def_hidden("rendering/2d/options/use_nvidia_rect_flicker_workaround", 2, false);

	const int width = define_size("display/window/size/width", 1080, "0,7680,or_greater");
	const int height = define_size("display/window/size/height", 680, "0,4320,or_greater");
	OS::VideoMode mode;
	mode.resizable = global_def("display/window/size/resizable", true);
	mode.borderless_window = global_def("display/window/size/borderless", false);
	// "--windowed" overrules the project's fullscreen. The opposite wish, "--fullscreen", is left
	// to `apply_window_state`.
	mode.fullscreen = bool(global_def("display/window/size/fullscreen", false)) && !p_options.windowed;
	mode.maximized = global_def("display/window/size/maximized", false);
	mode.always_on_top = global_def("display/window/size/always_on_top", false);
	const int test_width = define_size("display/window/size/test_width", 0, "0,7680,or_greater");
	const int test_height = define_size("display/window/size/test_height", 0, "0,4320,or_greater");
	// The command line goes first, then the test size, then the normal size, with 0 meaning "not
	// given". Each side is chosen by itself: with 1080x680, a test width of 1920 and a test height
	// of 0, the result is 1920x680.
	mode.width = p_options.width ? p_options.width : test_width > 0 ? test_width : width;
	mode.height = p_options.height ? p_options.height : test_height > 0 ? test_height : height;

	mode.use_vsync = global_def("display/window/vsync/use_vsync", true, true);
	// The option has three states: -1 asks the project, 1 turns this on and 0 turns it off
	// whatever the project says.
	mode.vsync_via_compositor = p_options.vsync_via_compositor == -1 ? bool(global_def("display/window/vsync/vsync_via_compositor", false))
																	 : p_options.vsync_via_compositor == 1;
	mode.quad_buffered_stereo = p_options.quad_buffered_stereo || global_def("display/window/stereo/enable_quad_buffered_stereo", false);
	mode.vision_3d = p_options.vision_3d || global_def("display/window/stereo/enable_3dvision_stereo", false);
	mode.layered = global_def_hidden("display/window/per_pixel_transparency/enabled", 2, false);
	return mode;
}

void apply_display_settings() {
	OS *os = OS::get_singleton();
	global_def_hidden("rendering/quality/intended_usage/framebuffer_allocation", 2, 2);
	global_def_hidden("rendering/quality/intended_usage/framebuffer_allocation.mobile", 2, 3);
	os->set_keep_screen_on(global_def("display/window/energy_saving/keep_screen_on", true));
	os->set_hmd_resolution(global_def("display/window/stereo/hmd_resolution", 0));

	// From the second orientation on; whatever else it says is the first.
	static constexpr const char *ORIENTATIONS[] = { "portrait", "reverse_landscape", "reverse_portrait", "sensor_landscape",
		"sensor_portrait", "sensor" };
	const String name = global_def("display/window/handheld/orientation", "landscape");
	// Stays in force when the name is "landscape" or isn't in the list.
	int orientation = OS::SCREEN_LANDSCAPE;
	for (int i = 0; i < int(std::size(ORIENTATIONS)); ++i) {
		if (name == ORIENTATIONS[i]) {
			// The list leaves out the first orientation, so index and enum value differ by one:
			// "reverse_landscape" at index 1 gives 2. The list has to keep the enum's order.
			orientation = i + 1;
		}
	}
	os->set_screen_orientation(OS::ScreenOrientation(orientation));
}

// The command line's choice comes first, then the project's, then the first driver. A name from
// the settings hasn't been checked before; if no driver has it, nothing is set and the current
// driver stays.
void choose_tablet_driver(const StartupOptions &p_options) {
	OS *os = OS::get_singleton();
	const String first = os->get_tablet_driver_name(0);
	String chosen = p_options.tablet_driver;
	if (chosen.empty()) {
		chosen = global_def_hidden("display/window/tablet_driver", 3, first);
	}
	for (int i = 0; i < os->get_tablet_driver_count(); ++i) {
		if (os->get_tablet_driver_name(i) == (chosen.empty() ? first : chosen)) {
			os->set_current_tablet_driver(os->get_tablet_driver_name(i));
		}
	}
}

// Only turns things on. With "--windowed", neither the project's settings nor the other options
// maximize the window or make it fullscreen here. If both "--maximized" and "--fullscreen" are
// given, maximizing wins.
void apply_window_state(const StartupOptions &p_options) {
	OS *os = OS::get_singleton();
	if (p_options.use_position) {
		os->set_window_position(p_options.position);
	}
	if (!p_options.windowed) {
		const bool is_maximized = ProjectSettings::get_singleton()->get("display/window/size/maximized");
		if (p_options.maximized || is_maximized || os->is_window_fullscreen()) {
			os->set_window_maximized(true);
		} else if (p_options.fullscreen) {
			os->set_window_fullscreen(true);
		}
	}
	if (p_options.always_on_top) {
		os->set_window_always_on_top(true);
	}
}

// The result tells whether the project's own image was shown. It is false without a window,
// without a path and after a failed load.
bool show_boot_splash() {
	VisualServer *visual_server = VisualServer::get_singleton();
	const Color clear_color = global_def("rendering/environment/default_clear_color", Color(0.3, 0.3, 0.3));
	const String path = String(global_def_hidden("application/boot_splash/image", 2, "")).strip_edges();
	set_hint("application/boot_splash/image", PROPERTY_HINT_FILE, "*.png");
	const bool fills_window = global_def_hidden("application/boot_splash/fullsize", 2, true);
	const bool use_filter = global_def_hidden("application/boot_splash/use_filter", 2, true);
	const Color background = global_def("application/boot_splash/bg_color", Color(0.14, 0.14, 0.14));

	bool is_own = false;
	if (!OS::get_singleton()->is_no_window()) {
		Ref<Image> image(memnew(Image));
		if (!path.empty()) {
			is_own = ImageLoader::load_image(path, image) == OK;
			if (!is_own) {
				PRINT_ERROR("Non-existing or invalid boot splash at '" + path + "'. Loading default splash.");
			}
		}
		if (is_own) {
			visual_server->set_boot_image(image, background, fills_window, use_filter);
		} else {
			visual_server->set_default_clear_color(background);
			// The built-in image fills the window and is filtered whatever the project has set for
			// its own image.
			visual_server->set_boot_image(memnew(Image(BOOT_SPLASH.data, int(BOOT_SPLASH.size))), background, true, true);
		}
	}
	// Must come after the splash, since the branch for the built-in image sets the splash
	// background as the clear color. Without this line that color would remain.
	visual_server->set_default_clear_color(clear_color);
	return is_own;
}

void apply_input_settings() {
	InputDefault *input = static_cast<InputDefault *>(Input::get_singleton());
	const bool touch_from_mouse = global_def("input_devices/pointing/emulate_touch_from_mouse", false);
	// A device that reports a touchscreen needs no touches made from the mouse. The reverse
	// emulation below follows the setting alone.
	if (touch_from_mouse && !OS::get_singleton()->has_touchscreen_ui_hint()) {
		input->set_touch_from_mouse_emulation(true);
	}
	input->set_mouse_from_touch_emulation(global_def("input_devices/pointing/emulate_mouse_from_touch", true));
}

void set_project_cursor() {
	const String path = global_def("display/mouse_cursor/custom_image", "");
	set_hint("display/mouse_cursor/custom_image", PROPERTY_HINT_FILE, "*.png,*.webp");
	const Vector2 hotspot = global_def("display/mouse_cursor/custom_image_hotspot", Vector2());
	global_def("display/mouse_cursor/tooltip_position_offset", Vector2(10, 10));
	// The return comes after the definitions, so the settings exist even in a project without a
	// cursor of its own.
	if (path.empty()) {
		return;
	}
	const Ref<Resource> cursor = ResourceLoader::load(path);
	// A file that fails to load or isn't a texture leaves the cursor unchanged. Validity is tested
	// first, as `is_class` needs an object.
	if (cursor.is_valid() && cursor->is_class("Texture")) {
		Input::get_singleton()->set_custom_mouse_cursor(cursor, Input::CURSOR_ARROW, hotspot);
	}
}

void define_icon_settings() {
	global_def("application/config/icon", "");
	set_hint("application/config/icon", PROPERTY_HINT_FILE, "*.png,*.webp,*.svg,*.svgz");
	global_def_hidden("application/config/macos_native_icon", 2, "");
	set_hint("application/config/macos_native_icon", PROPERTY_HINT_FILE, "*.icns");
	global_def_hidden("application/config/windows_native_icon", 2, "");
	set_hint("application/config/windows_native_icon", PROPERTY_HINT_FILE, "*.ico");
}

// Reads two settings without giving defaults, so `define_icon_settings` has to run before it. A
// native icon goes first and ends the matter; otherwise the general image is used.
void set_project_icon() {
	OS *os = OS::get_singleton();
	const String path = ProjectSettings::get_singleton()->get("application/config/icon");
	const String native_path = ProjectSettings::get_singleton()->get("application/config/windows_native_icon");
	if (os->is_no_window()) {
		return;
	}
	if (!native_path.empty()) {
		os->set_native_icon(native_path);
		return;
	}
	Ref<Image> icon(memnew(Image));
	if (path.empty() || ImageLoader::load_image(path, icon) != OK) {
		// An empty path and a failed load both end here, so the window gets the built-in icon in
		// either case.
		icon = Ref<Image>(memnew(Image(APPLICATION_ICON.data, int(APPLICATION_ICON.size))));
	}
	os->set_icon(icon);
}
