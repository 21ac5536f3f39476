#include "main/main.h"

#include "core/bind/thread_bind.h"
#include "core/engine/engine.h"
#include "core/engine/main_loop.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/engine/version.h"
#include "core/files/dir_access.h"
#include "core/files/file_access_pack.h"
#include "core/files/file_access_zip.h"
#include "core/files/logger.h"
#include "core/input/input.h"
#include "core/input/input_map.h"
#include "core/network/file_access_network.h"
#include "core/object/class_db.h"
#include "core/object/message_queue.h"
#include "core/object/object_freeing.h"
#include "core/register_core_types.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "core/script/script_debugger_local.h"
#include "core/text/print_string.h"
#include "core/translation/translation.h"
#include "drivers/register_driver_types.h"
#include "main/device_info.h"
#include "main/hvk_tool.h"
#include "main/main_timer_sync.h"
#include "main/modules.h"
#include "main/performance.h"
#include "main/project_loop.h"
#include "main/startup_options.h"
#include "main/window_settings.h"
#include "platform/windows/os_windows.h"
#include "platform/windows/platform_api.h"
#include "scene/debugger/script_debugger_remote.h"
#include "scene/fonts/dynamic_font.h"
#include "scene/register_scene_types.h"
#include "scene/tree/scene_tree.h"
#include "servers/arvr/arvr_server.h"
#include "servers/audio/audio_server.h"
#include "servers/camera/camera_server.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/register_server_types.h"
#include "servers/visual/visual_server.h"

namespace {

// More in one frame would only make the next one late too.
constexpr int MAX_PHYSICS_STEPS = 8;

StartupOptions options;
// Runs in place of a project.
bool is_tool = false;
HvkToolOptions tool_options;
MainTimerSync timer;
int iterating = 0;
bool force_redraw_requested = false;
bool are_types_registered = false;
uint64_t last_ticks = 0;
// Since the frames were last counted.
uint64_t counted_usec = 0;
int frames_this_second = 0;
// The longest of them and the longest physics step, in microseconds.
uint64_t idle_process_max = 0;
uint64_t physics_process_max = 0;

void define_setting(const String &p_name, const Variant &p_default, const String &p_range = String(), int p_hidden_level = 0) {
	const Variant value = p_hidden_level ? global_def_hidden(p_name, p_hidden_level, p_default) : global_def(p_name, p_default);
	if (!p_range.empty()) {
		ProjectSettings::get_singleton()->set_custom_property_info(
				p_name, PropertyInfo(value.get_type(), p_name, PROPERTY_HINT_RANGE, p_range));
	}
}

// What the debugger and the log go by.
void define_settings() {
	define_setting("debug/settings/crash_handler/message", "Please include this when reporting the bug.");
	define_setting("memory/limits/multithreaded_server/rid_pool_prealloc", 60, "0,500,1");
	define_setting("network/limits/debugger_stdout/max_chars_per_second", 2048, "0, 4096, 1, or_greater");
	define_setting("network/limits/debugger_stdout/max_messages_per_frame", 10, "0, 20, 1, or_greater");
	define_setting("network/limits/debugger_stdout/max_errors_per_second", 100, "0, 200, 1, or_greater");
	define_setting("network/limits/debugger_stdout/max_warnings_per_second", 100, "0, 200, 1, or_greater");
	define_setting("application/run/flush_stdout_on_print", false, "", 3);
	define_setting("application/run/flush_stdout_on_print.debug", true, "", 3);
	define_setting("logging/file_logging/enable_file_logging", true);
	define_setting("logging/file_logging/enable_file_logging.pc", true);
	define_setting("logging/file_logging/log_path", "res://.logs/quenra.log");
	define_setting("logging/file_logging/max_log_files", 3, "0,20,1,or_greater");
	define_setting("application/run/main_scene", "");
}

// How fast the project runs.
void define_pace_settings() {
	define_setting("physics/common/physics_fps", 60, "1,120,1,or_greater");
	define_setting("physics/common/physics_jitter_fix", 0.5);
	define_setting("debug/settings/fps/force_fps", 0, "0,120,1,or_greater");
	define_setting("physics/common/enable_pause_aware_picking", false, "", 2);
	define_setting("debug/settings/stdout/print_fps", false);
	define_setting("debug/settings/stdout/verbose_stdout", false);
	if (options.frame_delay_msec == 0) {
		define_setting("application/run/frame_delay_msec", 0, "0,100,1,or_greater", 2);
	}
	define_setting("application/run/low_processor_mode", false, "", 2);
	define_setting("application/run/low_processor_mode_sleep_usec", 6900, "0,33200,1,or_greater", 2);
	define_setting("display/window/ios/hide_home_indicator", true);
	define_setting("input_devices/pointing/ios/touch_delay", 0.15);
}

// What the main loop goes by.
void define_start_settings() {
	define_setting("application/run/main_loop_type", "", "", 3);
	define_setting("display/window/stretch/mode", "disabled");
	define_setting("display/window/stretch/aspect", "ignore");
	define_setting("display/window/stretch/shrink", 1.0);
	define_setting("application/config/auto_accept_quit", true);
	define_setting("application/config/quit_on_go_back", true);
	define_setting("gui/common/snap_controls_to_pixels", true);
	define_setting("rendering/quality/dynamic_fonts/use_oversampling", true);
}

Variant get_setting(const String &p_name) { return ProjectSettings::get_singleton()->get(p_name); }

// Whether there may be files beside this one. It tries with a name of its own: players that start at the same time put the log away.
bool can_write_beside(const String &p_path) {
	const DirAccessRef dir = DirAccess::create(DirAccess::ACCESS_FILESYSTEM);
	dir->make_dir(p_path.get_base_dir());
	const String trial = p_path + "." + itos(OS::get_singleton()->get_process_id());
	const bool is_opened = bool(FileAccessRef(FileAccess::open(trial, FileAccess::WRITE)));
	if (is_opened) {
		dir->remove(trial);
	}
	return is_opened;
}

// Keeps what is printed in files, by default beside the executable or, where the user may not write there, in the user's folder.
void log_to_file() {
	if (!get_setting("logging/file_logging/enable_file_logging")) {
		return;
	}
	String path = get_setting("logging/file_logging/log_path");
	if (path.begins_with("res://") || path == "user://logs/log.txt") {
		path = OS::get_singleton()->get_executable_path().get_base_dir().plus_file(".logs/quenra.log");
		path = can_write_beside(path) ? path : "user://logs/quenra.log";
	}
	OS::get_singleton()->add_logger(memnew(RotatedFileLogger(path, get_setting("logging/file_logging/max_log_files"))));
}

// The one that the command line asks for: an editor that waits for the player to call, or the console. Without the editor the project
// runs all the same.
void start_debugger() {
	if (const String &address = options.remote_debugger_address; !address.empty()) {
		const int colon = address.rfind(":");
		ScriptDebuggerRemote *debugger = memnew(ScriptDebuggerRemote);
		debugger->set_breakpoints_skipped(options.skip_breakpoints);
		debugger->set_focus_steal_process(options.focus_steal_pid);
		if (debugger->connect_to_host(address.substr(0, colon), uint16_t(address.substr(colon + 1).to_int())) != OK) {
			memdelete(debugger);
			return;
		}
	} else if (options.debug) {
		memnew(ScriptDebuggerLocal);
		OS::get_singleton()->install_console_handler();
	} else {
		return;
	}
	for (const String &breakpoint : options.breakpoints) {
		const int colon = breakpoint.rfind(":");
		CONTINUE_IF(colon == -1, "Invalid breakpoint: '" + breakpoint + "', expected file:line format.");
		ScriptDebugger::get_singleton()->insert_breakpoint(breakpoint.substr(colon + 1).to_int(), breakpoint.substr(0, colon));
	}
}

// The index of the driver with that name, or else the first.
template <typename GetName>
int find_driver(int p_count, const String &p_name, GetName p_get_name) {
	for (int i = 0; i < p_count; ++i) {
		if (p_name == p_get_name(i)) {
			return i;
		}
	}
	return 0;
}

// The engines that the project names, or else the default ones.
void initialize_physics() {
	global_def_hidden("physics/3d/tarvo_physics/use_bvh", 2, true);
	PhysicsServer *physics_server = PhysicsServerManager::new_named_server(get_setting(PhysicsServerManager::engine_setting_name));
	if (!physics_server) {
		physics_server = PhysicsServerManager::new_default_server();
	}
	FAIL_IF(!physics_server);
	physics_server->init();

	Physics2DServer *physics_2d_server =
			Physics2DServerManager::new_server_by_name(get_setting(Physics2DServerManager::engine_setting_name));
	if (!physics_2d_server) {
		physics_2d_server = Physics2DServerManager::new_default_server();
	}
	FAIL_IF(!physics_2d_server);
	physics_2d_server->init();
}

// What everything else stands on.
void create_core() {
	OS::get_singleton()->initialize_core();
	register_core_types();
	register_core_driver_types();
	memnew(Engine);
	memnew(ProjectSettings);
	memnew(InputMap);
	register_core_settings();
	memnew(TranslationServer);
	ClassDB::register_class<Performance>();
	Engine::get_singleton()->add_singleton({ "Performance", memnew(Performance) });
}

// Tells why the project can't run: on the console and, where somebody can see it, in a box.
Error refuse_to_start(const String &p_message) {
	OS *os = OS::get_singleton();
	os->print("%s", p_message.utf8().get_data());
	if (!options.no_window && OS_Windows::has_display()) {
		os->alert(p_message, "ALERT!");
	}
	return ERR_INVALID_PARAMETER;
}

String get_working_directory() { return DirAccessRef(DirAccess::create(DirAccess::ACCESS_FILESYSTEM))->get_current_dir(); }

// There, or above when that is asked for.
bool has_project(const String &p_directory) {
	const String above = p_directory.get_base_dir();
	return FileAccess::exists(p_directory.plus_file("project.quenra")) || FileAccess::exists(p_directory.plus_file("project.binary")) ||
			(options.search_upwards && above != p_directory && has_project(above));
}

String get_path_from_start(const String &p_path) {
	return p_path.is_abs_path() ? p_path : options.start_directory.plus_file(p_path).simplify_path();
}

// Relative paths on the command line count from the program's own folder. What isn't there is looked for where the program was started.
void settle_paths() {
	const String directory = get_path_from_start(options.project_directory);
	const String own_directory = get_working_directory().plus_file(options.project_location).simplify_path();
	if (options.is_project_named && !has_project(own_directory) && has_project(directory)) {
		options.enter_project(directory);
	}
	if (!options.main_pack_path.empty() && !FileAccess::exists(options.main_pack_path)) {
		options.main_pack_path = get_path_from_start(options.main_pack_path);
	}
}

Error load_project() {
	if (!options.remote_fs_address.empty() && FileAccessNetworkClient::mount(options.remote_fs_address, options.remote_fs_password) != OK) {
		return ERR_INVALID_PARAMETER;
	}
	settle_paths();
	const Error err = ProjectSettings::get_singleton()->setup(options.project_location, options.main_pack_path, options.search_upwards);
	// A script can also run on its own.
	const bool is_needed = options.get_script_path().empty() || options.is_project_named || !options.main_pack_path.empty();
	if (err == OK || !is_needed) {
		return OK;
	}
	String location = options.main_pack_path;
	if (location.empty()) {
		location = options.is_project_named ? get_path_from_start(options.project_directory) : get_working_directory();
	}
	return refuse_to_start("Error: Couldn't load project data at path \"" + location +
			"\". Is the .pck file missing?\nIf you've renamed the executable, the associated .pck file should also be "
			"renamed to match the executable's name (without the extension).\n");
}

} // namespace

// False when that is all there is to do, or after a message.
bool Main::_read_command_line(const char *p_execpath, int p_argc, char **p_argv) {
	const bool is_understood = options.parse(p_argc, p_argv);
	if (options.show_help) {
		StartupOptions::print_usage(p_execpath);
	}
	if (options.show_version) {
		print_line(StartupOptions::get_version_text());
	}
	if (!is_understood || options.show_help || options.show_version) {
		return false;
	}
	OS *os = OS::get_singleton();
	os->verbose_stdout = options.verbose;
	os->debug_stdout = options.debug;
	os->set_cmdline(p_execpath, options.leftover_arguments);
	os->set_no_window(options.no_window);
	return true;
}

// What the settings and the command line say of the engine itself.
void Main::_configure_engine() {
	define_pace_settings();
	define_start_settings();
	OS *os = OS::get_singleton();
	os->verbose_stdout |= bool(get_setting("debug/settings/stdout/verbose_stdout"));
	os->set_low_processor_usage_mode(get_setting("application/run/low_processor_mode"));
	os->set_low_processor_usage_mode_sleep_usec(get_setting("application/run/low_processor_mode_sleep_usec"));
	Engine *engine = Engine::get_singleton();
	engine->gpu_pixel_snap = global_def_migrated("rendering/2d/snapping/use_gpu_pixel_snap", "rendering/quality/2d/use_pixel_snap", false);
	engine->set_iterations_per_second(get_setting("physics/common/physics_fps"));
	engine->set_physics_jitter_fix(get_setting("physics/common/physics_jitter_fix"));
	engine->set_target_fps(get_setting("debug/settings/fps/force_fps"));
	engine->_frame_delay = options.frame_delay_msec ? options.frame_delay_msec : int(get_setting("application/run/frame_delay_msec"));
}

// Opens the window, with the drivers that are asked for.
Error Main::_initialize_platform() {
	OS *os = OS::get_singleton();
	const OS::VideoMode video_mode = read_video_mode(options);
	os->allow_hidpi = !options.low_dpi && global_def("display/window/dpi/allow_hidpi", false);
	os->allow_layered = global_def_hidden("display/window/per_pixel_transparency/allowed", 2, false);
	os->set_use_vsync(video_mode.use_vsync);
	os->set_vsync_via_compositor(video_mode.vsync_via_compositor);
	choose_tablet_driver(options);
	apply_display_settings();
	const int thread_mode =
			options.render_thread_mode == -1 ? int(global_def_hidden("rendering/threads/thread_model", 2, 1)) : options.render_thread_mode;
	if (thread_mode >= OS::RENDER_THREAD_UNSAFE && thread_mode <= OS::RENDER_SEPARATE_THREAD) {
		os->render_thread_mode = OS::RenderThreadMode(thread_mode);
	}
	const String video_driver =
			options.video_driver.empty() ? String(get_setting("rendering/quality/driver/driver_name")) : options.video_driver;
	const String audio_driver =
			options.audio_driver.empty() ? String(global_def("audio/driver", os->get_audio_driver_name(0), true)) : options.audio_driver;
	_configure_engine();
	memnew(MessageQueue);

	print_line("QUENRA 2023 v" + StartupOptions::get_version_text());
	const int video_index = find_driver(os->get_video_driver_count(), video_driver, [os](int i) { return os->get_video_driver_name(i); });
	const int audio_index = find_driver(os->get_audio_driver_count(), audio_driver, [os](int i) { return os->get_audio_driver_name(i); });
	const Error err = os->initialize(video_mode, video_index, audio_index);
	if (err == OK) {
		print_line(" ");
	}
	return err;
}

Error Main::setup(const char *p_execpath, int p_argc, char **p_argv) {
	create_core();
	if (p_argc > 0 && String::utf8(p_argv[0]) == "hvk-tool") {
		is_tool = true;
		tool_options = parse_hvk_tool_options(p_argc - 1, p_argv + 1);
		register_scene_types();
		return OK;
	}
	memnew(PackedData);
	PackedData::get_singleton()->add_pack_source(memnew(ZipArchive));

	// A project beside the program is found wherever it is started from.
	OS *os = OS::get_singleton();
	options.start_directory = get_working_directory();
	os->set_cwd(os->get_executable_path().get_base_dir());
	if (!_read_command_line(p_execpath, p_argc, p_argv)) {
		return ERR_INVALID_PARAMETER;
	}
	if (const Error err = load_project(); err != OK) {
		return err;
	}
	os->ensure_user_data_dir();
	define_settings();
	start_debugger();
	log_to_file();
	if (options.leftover_arguments.empty() && String(get_setting("application/run/main_scene")).empty()) {
		return refuse_to_start("Error: Can't run project: no main scene defined.\n");
	}
	InputMap::get_singleton()->load_from_globals();
	print_error_enabled = !get_setting("application/run/disable_stderr");
	print_line_enabled = !get_setting("application/run/disable_stdout") && !options.quiet;
	Logger::set_flush_stdout_on_print(get_setting("application/run/flush_stdout_on_print"));
	const Error err = _initialize_platform();
	return err == OK ? _setup2() : err;
}

// With the window open: servers, classes, languages.
Error Main::_setup2() {
	OS *os = OS::get_singleton();
	memnew(AudioServer);
	AudioServer::get_singleton()->init();
	memnew(ARVRServer);
	VisualServer::get_singleton()->set_render_loop_enabled(!options.disable_render_loop);
	register_core_singletons();
	apply_window_state(options);
	register_server_types();
	if (show_boot_splash()) {
		os->msec_splash = os->get_ticks_msec();
	}
	define_icon_settings();
	apply_input_settings();
	register_scene_types();
	TranslationServer::get_singleton()->apply_locale_settings();
	if (!options.locale.empty()) {
		TranslationServer::get_singleton()->set_locale(options.locale);
		TranslationServer::get_singleton()->hvk_set_tool_locale(options.locale);
	}
	TranslationServer::get_singleton()->load_project_translations();
	ResourceLoader::load_translation_remaps();
	ResourceLoader::load_path_remaps();
	register_platform_api_singletons();
	register_module_types();
	CameraServer::create();
	set_project_cursor();
	initialize_physics();
	register_server_singletons();
	ScriptServer::init_languages();
	AudioServer::get_singleton()->load_default_bus_layout();
	if (options.profiling && ScriptDebugger::get_singleton()) {
		ScriptDebugger::get_singleton()->profiling_start();
	}
	are_types_registered = true;
	hvk_cache_device_info();
	// What scripts and native libraries add is no part of the engine's own interface.
	ClassDB::set_current_api(ClassDB::API_KIND_NONE);
	if (os->is_stdout_verbose()) {
		print_line("CORE API HASH: " + uitos(ClassDB::get_api_hash(ClassDB::API_KIND_CORE)));
		print_line("EDITOR API HASH: " + uitos(ClassDB::get_api_hash(ClassDB::API_KIND_EDITOR)));
	}
	return OK;
}

bool Main::start() {
	if (is_tool) {
		OS::get_singleton()->set_exit_code(run_hvk_tool(tool_options) ? 0 : 1);
		return false;
	}
	timer.init(OS::get_singleton()->get_ticks_usec());
	MainLoop *main_loop = create_project_loop(options);
	if (!main_loop) {
		return false;
	}
	set_project_icon();
	main_loop->set_engine_owned();
	OS::get_singleton()->set_main_loop(main_loop);
	return true;
}

void Main::hvk_cache_device_info() {
	const OS *os = OS::get_singleton();
	const String directory = os->get_config_path().plus_file(os->get_product_dir_name());
	const DirAccessRef dir(DirAccess::create(DirAccess::ACCESS_FILESYSTEM));
	if (!dir->dir_exists(directory) && dir->make_dir_recursive(directory) != OK) {
		return;
	}
	const DeviceInfo info;
	Dictionary texts;
	texts["os"] = info.get_os_text();
	texts["memory"] = info.get_memory_text();
	texts["cpu"] = info.get_cpu_text();
	texts["gpu"] = info.get_gpu_text();
	store_device_info(directory.plus_file("user_data_statistics.cfg"),
			global_def_hidden("application/config/device_statistics_pass_phrase", 2, ""), texts);
}

bool Main::is_iterating() { return iterating > 0; }

void Main::force_redraw() { force_redraw_requested = true; }

// True when the loop wants to end. Tells how long the longest step took, in microseconds.
bool Main::_step_physics(MainLoop *p_main_loop, int p_steps, float p_delta, uint64_t &r_longest) {
	Engine *engine = Engine::get_singleton();
	bool is_over = false;
	engine->_in_physics = true;
	for (int i = 0; i < p_steps; ++i) {
		const uint64_t begin = OS::get_singleton()->get_ticks_usec();
		PhysicsServer::get_singleton()->flush_queries();
		Physics2DServer::get_singleton()->sync();
		Physics2DServer::get_singleton()->flush_queries();
		is_over = p_main_loop->iteration(p_delta);
		if (is_over) {
			break;
		}
		MessageQueue::get_singleton()->flush();
		p_main_loop->place_newcomers();
		PhysicsServer::get_singleton()->step(p_delta);
		Physics2DServer::get_singleton()->end_sync();
		Physics2DServer::get_singleton()->step(p_delta);
		MessageQueue::get_singleton()->flush();
		// Joints that hang on the world follow what is placed within the physics frame in which they were made.
		p_main_loop->place_newcomers();
		r_longest = MAX(r_longest, OS::get_singleton()->get_ticks_usec() - begin);
		++engine->_physics_frames;
	}
	physics_process_max = MAX(physics_process_max, r_longest);
	engine->_in_physics = false;
	return is_over;
}

// Once a second, what the frames since then were like is there to be read.
void Main::_count_frame() {
	++frames_this_second;
	if (counted_usec <= 1000000) {
		return;
	}
	if (options.print_fps || get_setting("debug/settings/stdout/print_fps")) {
		print_line(vformat("Project FPS: %d (%s mspf)", frames_this_second, rtos(1000.0 / frames_this_second).pad_decimals(1)));
	}
	Engine::get_singleton()->fps = frames_this_second;
	Performance::get_singleton()->set_process_time(std::exchange(idle_process_max, 0) / 1000000.0);
	Performance::get_singleton()->set_physics_process_time(std::exchange(physics_process_max, 0) / 1000000.0);
	counted_usec %= 1000000;
	frames_this_second = 0;
}

bool Main::iteration() {
	++iterating;
	OS *os = OS::get_singleton();
	Engine *engine = Engine::get_singleton();
	MainLoop *main_loop = os->get_main_loop();
	MessageQueue *messages = MessageQueue::get_singleton();

	const uint64_t ticks = os->get_ticks_usec();
	engine->frame_ticks = ticks;
	timer.set_cpu_ticks_usec(ticks);
	timer.set_fixed_fps(options.fixed_fps);
	counted_usec += ticks - std::exchange(last_ticks, ticks);
	const float frame_slice = 1.0 / engine->get_iterations_per_second();
	const float time_scale = engine->get_time_scale();
	const MainFrameTime time = timer.advance(frame_slice, engine->get_iterations_per_second());
	double step = time.idle_step;
	int physics_steps = time.physics_steps;
	if (options.fixed_fps == -1 && physics_steps > MAX_PHYSICS_STEPS) {
		step -= (physics_steps - MAX_PHYSICS_STEPS) * frame_slice;
		physics_steps = MAX_PHYSICS_STEPS;
	}

	// Time that is given up after a stall has passed all the same.
	engine->frame_step = time.idle_step;
	engine->physics_interpolation_fraction = time.interpolation_fraction;

	uint64_t physics_ticks = 0;
	bool is_over = _step_physics(main_loop, physics_steps, frame_slice * time_scale, physics_ticks);
	const uint64_t idle_begin = os->get_ticks_usec();
	is_over |= main_loop->idle(step * time_scale);
	messages->flush();
	if (Input::get_singleton()) {
		Input::get_singleton()->clear_frame_mouse_button_mask();
	}
	VisualServer *visual_server = VisualServer::get_singleton();
	visual_server->sync();
	if (os->can_draw() && visual_server->is_render_loop_enabled() &&
			(force_redraw_requested || !os->is_in_low_processor_usage_mode() || visual_server->has_changed())) {
		force_redraw_requested = false;
		visual_server->draw(true, double(time.idle_step) * time_scale);
		++engine->frames_drawn;
	}
	const uint64_t now = os->get_ticks_usec();
	idle_process_max = MAX(idle_process_max, now - idle_begin);
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->frame();
	}
	AudioServer::get_singleton()->update();
	if (ScriptDebugger *debugger = ScriptDebugger::get_singleton()) {
		if (debugger->is_profiling()) {
			debugger->profiling_set_frame_times(
					(now - ticks) / 1000000.0, (now - idle_begin) / 1000000.0, physics_ticks / 1000000.0, frame_slice);
		}
		debugger->idle_poll();
	}

	++engine->_idle_frames;
	_count_frame();
	--iterating;

	if (options.fixed_fps != -1) {
		return is_over;
	}
	os->add_frame_delay(os->can_draw() && !os->is_no_window());
	return is_over || options.quit_after_first_iteration;
}

static void restart_if_wanted() {
	if (OS *os = OS::get_singleton(); os->is_restart_on_exit_set()) {
		int64_t process = 0;
		os->execute(os->get_executable_path(), os->get_restart_on_exit_arguments(), false, &process);
		os->set_restart_on_exit(false, List<String>());
	}
}

// Threads of the project that go on need all that the rest of the way takes down.
static void end_under_running_threads() {
	PRINT_WARNING("The project has ended while threads of it still run. Wait for them with wait_to_finish().");
	restart_if_wanted();
	fflush(nullptr);
	std::_Exit(OS::get_singleton()->get_exit_code());
}

void Main::cleanup() {
	DynamicFont::hvk_clear_shared_font_data();
	if (are_types_registered) {
		if (ScriptDebugger *debugger = ScriptDebugger::get_singleton()) {
			debugger->idle_poll();
		}
		ResourceLoader::remove_custom_loaders();
		ResourceSaver::remove_custom_savers();
		MessageQueue::get_singleton()->flush();
		if (ScriptDebugger *debugger = ScriptDebugger::get_singleton(); debugger && options.profiling) {
			debugger->profiling_end();
		}
		memdelete(ScriptDebugger::get_singleton());
		OS::get_singleton()->delete_main_loop();
		constexpr uint64_t MAX_WAIT_MSEC = 1000;
		if (!_Thread::wait_for_all(MAX_WAIT_MSEC)) {
			end_under_running_threads();
		}
		ObjectFreeing::free_postponed();
		ResourceLoader::clear_translation_remaps();
		ResourceLoader::clear_path_remaps();
		ScriptServer::finish_languages();
		VisualServer::get_singleton()->sync();
		memdelete(ARVRServer::get_singleton());
		unregister_module_types();
		unregister_platform_api_singletons();
		unregister_scene_types();
		unregister_server_types();
		AudioServer::get_singleton()->finish();
		memdelete(AudioServer::get_singleton());
		memdelete(CameraServer::get_singleton());
		PhysicsServer::get_singleton()->finish();
		memdelete(PhysicsServer::get_singleton());
		Physics2DServer::get_singleton()->finish();
		memdelete(Physics2DServer::get_singleton());
	}
	if (is_tool) {
		unregister_scene_types();
	}
	// One that was made for a start that failed.
	memdelete(ScriptDebugger::get_singleton());
	OS::get_singleton()->finalize();
	memdelete(PackedData::get_singleton());
	memdelete(FileAccessNetworkClient::get_singleton());
	memdelete(MessageQueue::get_singleton());
	memdelete(Performance::get_singleton());
	memdelete(InputMap::get_singleton());
	memdelete(TranslationServer::get_singleton());
	memdelete(ProjectSettings::get_singleton());
	memdelete(Engine::get_singleton());
	restart_if_wanted();
	unregister_core_driver_types();
	unregister_core_types();
	OS::get_singleton()->finalize_core();
}
