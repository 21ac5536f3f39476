#include "main/startup_options.h"

#include "core/os/os.h"
#include "core/version.h"

namespace {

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
	if (p_value.find(",") == -1) {
		r_options.error = vformat("Invalid position '%s', it should be e.g. '80,128'.\n", p_value);
		return;
	}
	r_options.position = Vector2(p_value.get_slice(",", 0).to_int(), p_value.get_slice(",", 1).to_int());
	r_options.use_position = true;
}

void set_video_driver(StartupOptions &r_options, const String &p_value) {
	const OS *os = OS::get_singleton();
	String names;
	for (int i = 0; i < os->get_video_driver_count(); ++i) {
		if (p_value == os->get_video_driver_name(i)) {
			r_options.video_driver = p_value;
			return;
		}
		names += vformat(i == 0 ? "'%s'" : i + 1 < os->get_video_driver_count() ? ", '%s'" : " and '%s'", os->get_video_driver_name(i));
	}
	r_options.error = vformat("Unknown video driver '%s', aborting.\nValid options are %s.\n", p_value, names);
}

void set_tablet_driver(StartupOptions &r_options, const String &p_value) {
	const OS *os = OS::get_singleton();
	for (int i = 0; i < os->get_tablet_driver_count(); ++i) {
		if (p_value == os->get_tablet_driver_name(i)) {
			r_options.tablet_driver = p_value;
			return;
		}
	}
	r_options.error = vformat("Unknown tablet driver '%s', aborting.\n", p_value);
}

struct Option {
	const char *name;
	const char *short_name;
	// What to say when its value is missing; null for an option without a value.
	const char *missing;
	void (*apply)(StartupOptions &r_options, const String &p_value);
};

constexpr Option OPTIONS[] = {
	{ "--help", "-h", nullptr, [](StartupOptions &r, const String &) { r.show_help = true; } },
	{ "/?", "", nullptr, [](StartupOptions &r, const String &) { r.show_help = true; } },
	{ "--version", "", nullptr, [](StartupOptions &r, const String &) { r.show_version = true; } },
	{ "--verbose", "-v", nullptr, [](StartupOptions &r, const String &) { r.verbose = true; } },
	{ "--quiet", "", nullptr, [](StartupOptions &r, const String &) { r.quiet = true; } },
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
	{ "--language", "-l", "Missing language argument, aborting.\n", [](StartupOptions &r, const String &p_value) { r.locale = p_value; } },
	{ "--remote-fs", "", "Missing remote filesystem address, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.remote_fs_address = p_value; } },
	{ "--remote-fs-password", "", "Missing remote filesystem password, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.remote_fs_password = p_value; } },
	{ "--path", "", "Missing relative or absolute path, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.project_location = p_value; } },
	{ "--upwards", "-u", nullptr, [](StartupOptions &r, const String &) { r.search_upwards = true; } },
	{ "--quit", "-q", nullptr, [](StartupOptions &r, const String &) { r.quit_after_first_iteration = true; } },
	{ "--frame-delay", "", "Missing frame delay argument, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.frame_delay_msec = p_value.to_int(); } },
	{ "--time-scale", "", "Missing time scale argument, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.time_scale = p_value.to_double(); } },
	{ "--main-pack", "", "Missing path to main pack file, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.main_pack_path = p_value; } },
	{ "--debug-collisions", "", nullptr, [](StartupOptions &r, const String &) { r.show_collision_shapes = true; } },
	{ "--debug-navigation", "", nullptr, [](StartupOptions &r, const String &) { r.show_navigation_polygons = true; } },
	{ "--disable-render-loop", "", nullptr, [](StartupOptions &r, const String &) { r.disable_render_loop = true; } },
	{ "--fixed-fps", "", "Missing fixed-fps argument, aborting.\n",
			[](StartupOptions &r, const String &p_value) { r.fixed_fps = p_value.to_int() > 0 ? p_value.to_int() : -1; } },
	{ "--print-fps", "", nullptr, [](StartupOptions &r, const String &) { r.print_fps = true; } },
};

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
  --remote-fs <address>            Remote filesystem (<host/IP>[:<port>] address).
  --remote-fs-password <password>  Password for remote filesystem.
  --video-driver <driver>          Video driver ('GLES3', 'GLES2').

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
  --debug-collisions               Show collision shapes when running the scene.
  --debug-navigation               Show navigation polygons when running the scene.
  --frame-delay <ms>               Simulate high CPU load (delay each frame by <ms> milliseconds).
  --time-scale <scale>             Force time scale (higher values are faster, 1.0 is normal speed).
  --disable-render-loop            Disable render loop so rendering only occurs when called explicitly from script.
  --fixed-fps <fps>                Force a fixed number of frames per second. This setting disables real-time synchronization.
  --print-fps                      Print the frames per second to the stdout.

Standalone tools:
  -s, --script <script>            Run a script.
  --check-only                     Only parse for errors and quit (use with --script).

)";

const Option *find_option(const String &p_argument) {
	for (const Option &option : OPTIONS) {
		if (p_argument == option.name || (*option.short_name && p_argument == option.short_name)) {
			return &option;
		}
	}
	return nullptr;
}

} // namespace

bool StartupOptions::parse(int p_count, char **p_arguments) {
	for (int i = 0; i < p_count && !show_help && !show_version; ++i) {
		// Spaces come as "%20" from launchers that can't quote.
		const auto read = [p_arguments](int p_index) { return String::utf8(p_arguments[p_index]).strip_edges().replace("%20", " "); };
		const String argument = read(i);
		if (const Option *option = find_option(argument)) {
			if (option->missing && ++i == p_count) {
				OS::get_singleton()->print("%s", option->missing);
				return false;
			}
			option->apply(*this, option->missing ? read(i) : String());
			if (!error.empty()) {
				OS::get_singleton()->print("%s", error.utf8().get_data());
				return false;
			}
		} else if (argument.ends_with("project.quenra")) {
			const String directory = argument.replace("\\", "/").get_base_dir();
			project_location = directory.empty() ? "." : directory;
		} else {
			leftover_arguments.push_back(argument);
		}
	}
	return true;
}

void StartupOptions::print_usage(const String &p_executable) {
	OS::get_singleton()->print("Quenra player " PRODUCT_VERSION "\n\n");
	OS::get_singleton()->print("Usage: %s [options] [path to scene or 'project.quenra' file]\n", p_executable.utf8().get_data());
	String tablet_drivers;
	for (int i = 0; i < OS::get_singleton()->get_tablet_driver_count(); ++i) {
		tablet_drivers += vformat(i == 0 ? "'%s'" : ", '%s'", OS::get_singleton()->get_tablet_driver_name(i));
	}
	OS::get_singleton()->print("%s", String(USAGE).replace("<tablet drivers>", tablet_drivers).utf8().get_data());
}
