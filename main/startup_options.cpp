#include "main/startup_options.h"

#include "core/os/os.h"
#include "core/version.h"

namespace {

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
	{ "--no-window", "", nullptr, [](StartupOptions &r, const String &) { r.no_window = true; } },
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

Display options:
  --no-window                      Run with invisible window. Useful together with --script.

Debug options:
  --debug-collisions               Show collision shapes when running the scene.
  --debug-navigation               Show navigation polygons when running the scene.
  --frame-delay <ms>               Simulate high CPU load (delay each frame by <ms> milliseconds).
  --time-scale <scale>             Force time scale (higher values are faster, 1.0 is normal speed).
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
	OS::get_singleton()->print("%s", USAGE);
}
