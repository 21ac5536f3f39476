/*
 * Turns the command line into a filled `StartupOptions`. Arguments are looked up in a table whose
 * handlers store a value or, for a few options, act on the OS or the engine at once, so both
 * singletons must exist before parsing. A handler stops everything by filling `error`, which the
 * parser prints before giving up; milder handlers print a note and keep the old value. Unknown
 * arguments, save a path to a project file, are kept in order, and the script path is later read
 * from them. The help text is a separate string, completed with driver names when printed.
 */
#include "main/startup_options.h"

#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/version.h"
#include "core/text/print_string.h"

#include <algorithm>
#include <iterator>

namespace {

// "1280x720" gives 1280 and 720. A side without a number, as in "1280x", comes out as 0 and is
// refused along with negative ones. This matters because 0 in these fields means that no size was
// asked for, and the project's size would be used without a word.
void set_resolution(StartupOptions &r_options, const String &p_value) {
	if (p_value.find("x") == -1) {
		r_options.error = vformat("Invalid resolution '%s', it should be e.g. '1280x720'.\n", p_value);
		return;
	}
	r_options.width = p_value.get_slice("x", 0).to_int();
	r_options.height = p_value.get_slice("x", 1).to_int();
	if (r_options.width <= 0 || r_options.height <= 0) {
		r_options.error = vformat("Invalid resolution '%s', width and height must be above 0.\n", p_value);
	}
}

void set_position(StartupOptions &r_options, const String &p_value) {
	const Vector<String> parts = p_value.split(",");
	// The count is checked first: "80" gives a single part, and reading `parts[1]` would then be
	// out of range. Parts after the second are not looked at.
	if (parts.size() < 2 || !parts[0].is_valid_integer() || !parts[1].is_valid_integer()) {
		r_options.error = vformat("Invalid position '%s', it should be e.g. '80,128'.\n", p_value);
		return;
	}
	r_options.position = Vector2(parts[0].to_int(), parts[1].to_int());
	// A flag is needed because no vector can stand for "not given": (0, 0) is a position like any
	// other.
	r_options.use_position = true;
}

// The drivers of one kind, by index.
using GetName = String (*)(int p_driver);
String get_video_driver(int p_driver) { return OS::get_singleton()->get_video_driver_name(p_driver); }
String get_audio_driver(int p_driver) { return OS::get_singleton()->get_audio_driver_name(p_driver); }
String get_tablet_driver(int p_driver) { return OS::get_singleton()->get_tablet_driver_name(p_driver); }

// Names must match exactly. Without any drivers the answer is false, so every name is refused.
bool has_driver(int p_count, GetName p_get_name, const String &p_name) {
	for (int i = 0; i < p_count; ++i) {
		if (p_get_name(i) == p_name) {
			return true;
		}
	}
	return false;
}

String list_drivers(int p_count, GetName p_get_name, const char *p_last_separator = ", ") {
	String names;
	for (int i = 0; i < p_count; ++i) {
		// Nothing goes before the first name, and `p_last_separator` goes before the last one.
		// With " and ", three names read 'A', 'B' and 'C', and two read 'A' and 'B'. No drivers
		// give an empty string.
		names += i == 0 ? "" : i + 1 < p_count ? ", " : p_last_separator;
		names += "'" + p_get_name(i) + "'";
	}
	return names;
}

void set_video_driver(StartupOptions &r_options, const String &p_value) {
	const int count = OS::get_singleton()->get_video_driver_count();
	// Stored even if the name turns out to be unknown; the filled `error` then makes `parse`
	// return false.
	r_options.video_driver = p_value;
	if (!has_driver(count, get_video_driver, p_value)) {
		r_options.error = vformat(
				"Unknown video driver '%s', aborting.\nValid options are %s.\n", p_value, list_drivers(count, get_video_driver, " and "));
	}
}

void set_audio_driver(StartupOptions &r_options, const String &p_value) {
	const int count = OS::get_singleton()->get_audio_driver_count();
	r_options.audio_driver = p_value;
	if (!has_driver(count, get_audio_driver, p_value)) {
		r_options.error = vformat(
				"Unknown audio driver '%s', aborting.\nValid options are %s.\n", p_value, list_drivers(count, get_audio_driver, " and "));
	}
}

// An unknown name ends the parsing here as well, though this message doesn't list the valid ones.
void set_tablet_driver(StartupOptions &r_options, const String &p_value) {
	r_options.tablet_driver = p_value;
	if (!has_driver(OS::get_singleton()->get_tablet_driver_count(), get_tablet_driver, p_value)) {
		r_options.error = vformat("Unknown tablet driver '%s', aborting.\n", p_value);
	}
}

// For a value without which the project runs as well.
void tell_ignored(const char *p_option, const String &p_value, const char *p_expected) {
	// `error` stays empty, so `parse` goes on with the next argument. The temporary made by
	// `utf8()` lives until the call returns, which is long enough for its data pointer.
	OS::get_singleton()->print("Invalid %s '%s', it should be %s. It is ignored.\n", p_option, p_value.utf8().get_data(), p_expected);
}

void set_render_thread_mode(StartupOptions &r_options, const String &p_value) {
	// The index in this list is the number that is stored, so the order has to stay that of
	// `OS::RenderThreadMode`. "safe" is found at index 1 and gives 1.
	static constexpr const char *MODES[] = { "unsafe", "safe", "separate" };
	const auto mode = std::find_if(std::begin(MODES), std::end(MODES), [&p_value](const char *p_mode) { return p_value == p_mode; });
	if (mode == std::end(MODES)) {
		tell_ignored("render thread mode", p_value, "'unsafe', 'safe' or 'separate'");
	} else {
		r_options.render_thread_mode = int(mode - MODES);
	}
}

void set_fixed_fps(StartupOptions &r_options, const String &p_value) {
	const int fps = p_value.to_int();
	// A refused value leaves the field as it was: "--fixed-fps 60 --fixed-fps 0" prints a note and
	// stays at 60. The field's own -1, for going by the clock, can't be asked for this way.
	if (fps > 0) {
		r_options.fixed_fps = fps;
	} else {
		tell_ignored("fixed-fps", p_value, "above 0");
	}
}

void set_frame_delay(StartupOptions &r_options, const String &p_value) {
	// The text is checked first because the number from `to_int` alone wouldn't tell a real 0 from
	// text that is no number. Here 0 is a valid answer.
	if (p_value.is_valid_integer()) {
		r_options.frame_delay_msec = p_value.to_int();
	} else {
		tell_ignored("frame delay", p_value, "a number of milliseconds");
	}
}

// Goes straight to the engine and leaves no trace in the options, hence the unnamed parameter. The
// scale stays set even if a later argument makes `parse` fail.
void set_time_scale(StartupOptions &, const String &p_value) {
	if (p_value.is_valid_float()) {
		Engine::get_singleton()->set_time_scale(p_value.to_double());
	} else {
		tell_ignored("time scale", p_value, "a number");
	}
}

void set_remote_debugger(StartupOptions &r_options, const String &p_value) {
	r_options.remote_debugger_address = p_value;
	// Only the colon is looked for: "localhost" is refused and "localhost:8000" passes. Host and
	// port are not taken apart here.
	if (p_value.find(":") == -1) {
		r_options.error = "Invalid debug host address, it should be of the form <host/IP>:<port>.\n";
	}
}

// One row of the option table. `missing` has two jobs: it is the message to print, and it tells
// `parse` whether the next argument belongs to this option. A row without a short name holds an
// empty string and not null, because `find_option` reads its first character.
struct Option {
	const char *name;
	const char *short_name;
	// What to say when its value is missing; null for an option without a value.
	const char *missing;
	// A plain function pointer, so the lambdas in the table can't capture anything. Options
	// without a value are handed an empty string. A handler that can't go on with its value fills
	// `r_options.error`.
	void (*apply)(StartupOptions &r_options, const String &p_value);
};

// "-s", "--script" and "--check-only" have no row, so they land in `leftover_arguments`, where
// `tell_idle_options` and `get_script_path` look for them. Giving them a row would hide them from
// both. The help in `USAGE` is not built from this table, so a new option needs a line there too.
constexpr Option OPTIONS[] = {
	{ "--help", "-h", nullptr, [](StartupOptions &r, const String &) { r.show_help = true; } },
	{ "/?", "", nullptr, [](StartupOptions &r, const String &) { r.show_help = true; } },
	{ "--version", "", nullptr, [](StartupOptions &r, const String &) { r.show_version = true; } },
	{ "--verbose", "-v", nullptr, [](StartupOptions &r, const String &) { r.verbose = true; } },
	{ "--quiet", "", nullptr, [](StartupOptions &r, const String &) { r.quiet = true; } },
	{ "--audio-driver", "", "Missing audio driver argument, aborting.\n", set_audio_driver },
	{ "--video-driver", "", "Missing video driver argument, aborting.\n", set_video_driver },
	{ "--tablet-driver", "", "Missing tablet driver argument, aborting.\n", set_tablet_driver },
	{ "--fullscreen", "-f", nullptr, [](StartupOptions &r, const String &) { r.fullscreen = true; } },
	{ "--maximized", "-m", nullptr, [](StartupOptions &r, const String &) { r.maximized = true; } },
	{ "--windowed", "-w", nullptr, [](StartupOptions &r, const String &) { r.windowed = true; } },
	{ "--always-on-top", "-t", nullptr, [](StartupOptions &r, const String &) { r.always_on_top = true; } },
	{ "--resolution", "", "Missing resolution argument, aborting.\n", set_resolution },
	{ "--position", "", "Missing position argument, aborting.\n", set_position },
	{ "--low-dpi", "", nullptr, [](StartupOptions &r, const String &) { r.low_dpi = true; } },
	{ "--no-window", "", nullptr, [](StartupOptions &r, const String &) { r.no_window = true; } },
	{ "--hvk-quad-buffered-stereo", "", nullptr, [](StartupOptions &r, const String &) { r.quad_buffered_stereo = true; } },
	{ "--hvk-3dvision", "", nullptr, [](StartupOptions &r, const String &) { r.vision_3d = true; } },
	{ "--enable-vsync-via-compositor", "", nullptr, [](StartupOptions &r, const String &) { r.vsync_via_compositor = 1; } },
	{ "--disable-vsync-via-compositor", "", nullptr, [](StartupOptions &r, const String &) { r.vsync_via_compositor = 0; } },
	{ "--profiling", "", nullptr, [](StartupOptions &r, const String &) { r.profiling = true; } },
	{ "--language", "-l", "Missing language argument, aborting.\n", [](StartupOptions &r, const String &p_value) { r.locale = p_value; } },
	{ "--remote-fs", "", "Missing remote filesystem address, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.remote_fs_address = p_value; } },
	{ "--remote-fs-password", "", "Missing remote filesystem password, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.remote_fs_password = p_value; } },
	{ "--render-thread", "", "Missing render thread mode argument, aborting.\n", set_render_thread_mode },
	{ "--path", "", "Missing relative or absolute path, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.enter_project(p_value); } },
	{ "--upwards", "-u", nullptr, [](StartupOptions &r, const String &) { r.search_upwards = true; } },
	{ "--quit", "-q", nullptr, [](StartupOptions &r, const String &) { r.quit_after_first_iteration = true; } },
	{ "--breakpoints", "-b", "Missing list of breakpoints, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.breakpoints = p_value.split(","); } },
	{ "--frame-delay", "", "Missing frame delay argument, aborting.\n", set_frame_delay },
	{ "--time-scale", "", "Missing time scale argument, aborting.\n", set_time_scale },
	{ "--main-pack", "", "Missing path to main pack file, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.main_pack_path = p_value; } },
	{ "--debug", "-d", nullptr,
			[](StartupOptions &r, const String &) {
				r.debug = true;
				// Drops an address given earlier, so "--remote-debug host:1 --debug" ends with the
				// console alone. In the other order the address is set after this, and both fields
				// stay filled.
				r.remote_debugger_address = "";
			} },
	{ "--remote-debug", "", "Missing remote debug host address, aborting.\n", set_remote_debugger },
	{ "--allow_focus_steal_pid", "", "Missing editor PID argument, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.focus_steal_pid = p_value.to_int64(); } },
	{ "--skip-breakpoints", "", nullptr, [](StartupOptions &r, const String &) { r.skip_breakpoints = true; } },
	{ "--debug-collisions", "", nullptr, [](StartupOptions &r, const String &) { r.show_collision_shapes = true; } },
	{ "--debug-navigation", "", nullptr, [](StartupOptions &r, const String &) { r.show_navigation_polygons = true; } },
	{ "--disable-render-loop", "", nullptr, [](StartupOptions &r, const String &) { r.disable_render_loop = true; } },
	{ "--fixed-fps", "", "Missing fixed-fps argument, aborting.\n", set_fixed_fps },
	{ "--print-fps", "", nullptr, [](StartupOptions &r, const String &) { r.print_fps = true; } },
	{ "--disable-crash-handler", "", nullptr, [](StartupOptions &, const String &) { OS::get_singleton()->disable_crash_handler(); } },
};

// `print_usage` replaces the placeholders for the three driver lists and the executable by their
// exact text, so renaming one here needs the same change there. Other words in angle brackets are
// shown as they stand. Line breaks and spaces in a raw string count as typed, which keeps the
// columns aligned.
constexpr const char *USAGE = R"(
General options:
  -h, --help                       Display this help message.
  --version                        Display the version string.
  -v, --verbose                    Use verbose stdout mode.
  --quiet                          Quiet mode, silences stdout messages. Errors are still displayed.

Run options:
  -q, --quit                       Quit after the first iteration.
  -l, --language <locale>          Use a specific locale (<locale> being a two-letter code).
  --path <directory>               Path to a project (<directory> must contain a 'project.quenra' file).
  -u, --upwards                    Scan folders upwards for project.quenra file.
  --main-pack <file>               Path to a pack (.pck) file to load.
  --render-thread <mode>           Render thread mode ('unsafe', 'safe', 'separate').
  --remote-fs <address>            Remote filesystem (<host/IP>[:<port>] address).
  --remote-fs-password <password>  Password for remote filesystem.
  --audio-driver <driver>          Audio driver (<audio drivers>).
  --video-driver <driver>          Video driver (<video drivers>).

Display options:
  -f, --fullscreen                 Request fullscreen mode.
  -m, --maximized                  Request a maximized window.
  -w, --windowed                   Request windowed mode.
  -t, --always-on-top              Request an always-on-top window.
  --resolution <W>x<H>             Request window resolution.
  --position <X>,<Y>               Request window position.
  --low-dpi                        Force low-DPI mode (macOS and Windows only).
  --no-window                      Run with invisible window. Useful together with --script.
  --hvk-quad-buffered-stereo       Request a quad-buffered-stereo window.
  --enable-vsync-via-compositor    When vsync is enabled, vsync via the OS' window compositor (Windows only).
  --disable-vsync-via-compositor   Disable vsync via the OS' window compositor (Windows only).
  --tablet-driver                  Tablet input driver (<tablet drivers>) (Windows only).

Debug options:
  -d, --debug                      Debug (local stdout debugger).
  -b, --breakpoints                Breakpoint list as source::line comma-separated pairs, no spaces (use %20 instead).
  --profiling                      Enable profiling in the script debugger.
  --remote-debug <address>         Remote debug (<host/IP>:<port> address).
  --debug-collisions               Show collision shapes when running the scene.
  --debug-navigation               Show navigation polygons when running the scene.
  --frame-delay <ms>               Simulate high CPU load (delay each frame by <ms> milliseconds).
  --time-scale <scale>             Force time scale (higher values are faster, 1.0 is normal speed).
  --disable-render-loop            Disable render loop so rendering only occurs when called explicitly from script.
  --disable-crash-handler          Disable crash handler when supported by the platform code.
  --fixed-fps <fps>                Force a fixed number of frames per second. This setting disables real-time synchronization.
  --print-fps                      Print the frames per second to the stdout.

Standalone tools:
  -s, --script <script>            Run a script.
  --check-only                     Only parse for errors and quit (use with --script).

-- HVK Sub-Program --
  When a specific sub-program is selected, all the args will be handled by that sub-program.

Usage: <executable> <sub-program> [options], use '-h' to see the sub-program usage.

Sub-Programs:
  hvk-tool                         CLI tools.

)";

// The pointer leads into the constant table, so it stays valid and nobody has to free it. Null
// means that the argument is no option known here.
const Option *find_option(const String &p_argument) {
	for (const Option &option : OPTIONS) {
		// The first character is tested so that an empty argument matches nothing. Without that
		// test, "" would equal the empty short name of "/?" and bring up the help.
		if (p_argument == option.name || (*option.short_name && p_argument == option.short_name)) {
			return &option;
		}
	}
	return nullptr;
}

// Some options do nothing without another, which is easily forgotten.
void tell_idle_options(const StartupOptions &p_options) {
	const List<String> &left = p_options.leftover_arguments;
	// The list must be known to hold something before `back()` is followed. A script option in
	// last place has no path after it.
	const bool is_script_missing = !left.empty() && (left.back()->get() == "-s" || left.back()->get() == "--script");
	// `find` gives an element or null, which is read as yes or no. For "--check-only -s" this is
	// false, so both of the first two hints are printed.
	const bool has_script = !is_script_missing && (left.find("-s") || left.find("--script"));
	const bool has_debugger = p_options.debug || !p_options.remote_debugger_address.empty();
	const struct {
		bool is_idle;
		const char *text;
	} HINTS[] = {
		{ is_script_missing, "'--script' does nothing without the path of a script.\n" },
		{ !has_script && left.find("--check-only"), "'--check-only' does nothing without '--script'.\n" },
		{ !has_debugger && p_options.profiling, "'--profiling' does nothing without '--debug' or '--remote-debug'.\n" },
		{ !has_debugger && !p_options.breakpoints.empty(), "'--breakpoints' does nothing without '--debug' or '--remote-debug'.\n" },
	};
	// Hints only inform: `parse` still succeeds after them.
	for (const auto &hint : HINTS) {
		if (hint.is_idle) {
			OS::get_singleton()->print("%s", hint.text);
		}
	}
}

} // namespace

// Reading starts at index 0, so the program's own name must not be among the arguments; it would
// end up with the leftovers.
bool StartupOptions::parse(int p_count, char **p_arguments) {
	for (int i = 0; i < p_count && !show_help && !show_version; ++i) {
		// Spaces come as "%20" from launchers that can't quote.
		const auto read = [p_arguments](int p_index) { return String::utf8(p_arguments[p_index]).strip_edges().replace("%20", " "); };
		// Edges are stripped before "%20" is replaced, so a space written that way survives at
		// either end. Values go through the same steps as option names.
		const String argument = read(i);
		if (const Option *option = find_option(argument)) {
			// The index moves on only for options that take a value. With "--path" as the sole
			// argument it goes from 0 to 1, equals the count, and the option's own message is
			// printed. The value itself may begin with a dash; it isn't looked up as an option.
			if (option->missing && ++i == p_count) {
				OS::get_singleton()->print("%s", option->missing);
				return false;
			}
			option->apply(*this, option->missing ? read(i) : String());
			if (!error.empty()) {
				// Printed through "%s" because the message repeats what the user typed, and a
				// percent sign in it must not be read as a format.
				OS::get_singleton()->print("%s", error.utf8().get_data());
				return false;
			}
		} else if (argument.ends_with("project.quenra")) {
			// Backslashes are turned first so that the folder can be cut off at a slash:
			// "games\demo\project.quenra" gives "games/demo". The bare file name has no folder
			// part and stands for the current one.
			const String directory = argument.replace("\\", "/").get_base_dir();
			enter_project(directory.empty() ? "." : directory);
		} else {
			// Unknown options are no error. They are kept with the scene path and the rest, in the
			// order given, which `get_script_path` relies on.
			leftover_arguments.push_back(argument);
		}
	}
	// Has to wait for the whole line, as "--debug" may come after "--profiling".
	tell_idle_options(*this);
	return true;
}

void StartupOptions::enter_project(const String &p_directory) {
	is_project_named = true;
	project_directory = p_directory;
	// Once the working directory has moved, the project is at "."; repeating a relative path would
	// look for it one level too deep. If the move fails, the path is kept as named, still relative
	// to the old directory. A second call with a relative path starts from wherever the first one
	// led.
	project_location = OS::get_singleton()->set_cwd(p_directory) == OK ? "." : p_directory;
}

String StartupOptions::get_script_path() const {
	String path;
	const List<String>::Element *last = leftover_arguments.back();
	// Stops before the last element, so a trailing "--script" is never followed to a path that
	// isn't there. An empty list has no front, and the result is an empty string.
	for (const List<String>::Element *E = leftover_arguments.front(); E && E != last; E = E->next()) {
		if (E->get() == "-s" || E->get() == "--script") {
			// There is always a next element here, since this one isn't the last. For "-s a.gd"
			// this steps onto "a.gd", and the loop's own step then gives null and ends it. With
			// several complete pairs, the last path wins.
			E = E->next();
			path = E->get();
		}
	}
	return path;
}

String StartupOptions::get_version_text() {
	// The first six characters are enough to tell revisions apart at a glance: "1a2b3c4d5e"
	// becomes "1a2b3c".
	const String revision = String(VERSION_HASH).substr(0, 6);
	// The space is joined to `PRODUCT_VERSION` as adjacent literals, so that macro must stay a
	// string literal.
	return revision.empty() ? String(PRODUCT_VERSION) : PRODUCT_VERSION " " + revision;
}

void StartupOptions::print_usage(const String &p_executable) {
	OS *os = OS::get_singleton();
	print_line("QUENRA 2023 v" + get_version_text());
	os->print("\nUsage: %s [options] [path to scene or 'project.quenra' file]\n", p_executable.utf8().get_data());
	// The driver names are asked for at print time, so the list shows what the running OS object
	// offers. The default separator puts commas throughout.
	const String usage = String(USAGE)
								 .replace("<audio drivers>", list_drivers(os->get_audio_driver_count(), get_audio_driver))
								 .replace("<video drivers>", list_drivers(os->get_video_driver_count(), get_video_driver))
								 .replace("<tablet drivers>", list_drivers(os->get_tablet_driver_count(), get_tablet_driver))
								 .replace("<executable>", p_executable);
	// The text contains "%20", so it must be passed as a value and not as the format.
	os->print("%s", usage.utf8().get_data());
}
