// What the command line asks for. Most of it is noted here for the start-up to act on; a few options act at once.
#pragma once

#include "core/containers/list.h"
#include "core/math/vector2.h"
#include "core/text/ustring.h"

struct StartupOptions {
	bool show_help = false;
	bool show_version = false;
	bool quiet = false;
	bool verbose = false;
	bool no_window = false;
	// The main window. Sizes are 0 where the project decides.
	bool fullscreen = false;
	bool maximized = false;
	bool windowed = false;
	bool always_on_top = false;
	int width = 0;
	int height = 0;
	bool use_position = false;
	Vector2 position;
	bool low_dpi = false;
	// -1 where the project decides.
	int vsync_via_compositor = -1;
	bool quad_buffered_stereo = false;
	bool vision_3d = false;
	bool disable_render_loop = false;
	// Empty where the project decides.
	String video_driver;
	String audio_driver;
	String tablet_driver;
	// An `OS::RenderThreadMode`; -1 where the project decides.
	int render_thread_mode = -1;
	bool quit_after_first_iteration = false;
	bool show_collision_shapes = false;
	bool show_navigation_polygons = false;
	bool print_fps = false;
	// -1 to go by the clock.
	int fixed_fps = -1;
	int frame_delay_msec = 0;
	String locale;
	// Scripts are watched from the console.
	bool debug = false;
	// Where an editor listens that watches the scripts instead, as "host:port".
	String remote_debugger_address;
	bool skip_breakpoints = false;
	int64_t focus_steal_pid = 0;
	bool profiling = false;
	// As "source:line".
	Vector<String> breakpoints;
	// Where to look for the project, from the working directory, which an option may have moved there.
	String project_location = ".";
	// Whether an option has named the project's folder, and how.
	bool is_project_named = false;
	String project_directory = ".";
	// Where the program was started.
	String start_directory;
	bool search_upwards = false;
	String main_pack_path;
	String remote_fs_address;
	String remote_fs_password;
	// The scene or script to run and whatever else a project may want to know.
	List<String> leftover_arguments;
	// What to say about a value that makes no sense; empty when all do.
	String error;

	// False after a message about what is missing or wrong. Nothing after "--help" and "--version" is looked at.
	bool parse(int p_count, char **p_arguments);
	// Makes that folder the working directory, if it is there.
	void enter_project(const String &p_directory);
	// The script to run in place of the project's main scene, or nothing.
	String get_script_path() const;
	static void print_usage(const String &p_executable);
	// The product's version, and the revision that it was built from if that is known.
	static String get_version_text();
};
