// The life of the platform and its run loop.
#include "platform/windows/os_windows.h"

#include "core/engine/main_loop.h"
#include "core/engine/project_settings.h"
#include "core/files/logger.h"
#include "core/input/input_default.h"
#include "core/script/script_debugger.h"
#include "core/text/print_string.h"
#include "drivers/gles2/rasterizer_gles2.h"
#include "drivers/gles3/rasterizer_gles3.h"
#include "drivers/unix/ip_unix.h"
#include "drivers/unix/net_socket_posix.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"
#include "main/main.h"
#include "platform/windows/context_gl_windows.h"
#include "platform/windows/cursor_source.h"
#include "platform/windows/gl_3dvision_manager.h"
#include "platform/windows/joypad_windows.h"
#include "platform/windows/windows_terminal_logger.h"
#include "scene/tree/scene_tree.h"
#include "servers/visual/rasterizer/rasterizer_headless.h"
#include "servers/visual/visual_server_raster.h"
#include "servers/visual/visual_server_wrap_mt.h"

#include <csignal>
#include <ctime>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

// This size holds only until `initialize` replaces the whole mode with the desired one.
OS_Windows::OS_Windows() {
	main_window.mode.width = 1080;
	main_window.mode.height = 680;
	main_window.mode.resizable = true;
	AudioDriverManager::add_driver(&wasapi_driver);
	Vector<Logger *> loggers;
	loggers.push_back(memnew(WindowsTerminalLogger));
	set_logger(memnew(CompositeLogger(loggers)));
}

OS_Windows::~OS_Windows() = default;

void OS_Windows::initialize_core() {
	crash_handler.install();
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	NetSocketPosix::make_default();
	IP_Unix::make_default();
}

// The order matters: a rasterizer is made current before the visual server is created, and the
// input state exists before the joypads, which keep a pointer to it. A failure to get a window or
// a renderer returns before any server is made.
Error OS_Windows::initialize(const VideoMode &p_desired, int p_video_driver, int p_audio_driver) {
	crash_handler.set_message(ProjectSettings::get_singleton()->get("debug/settings/crash_handler/message"));
	main_window.mode = p_desired;
	if (is_no_window()) {
		RasterizerHeadless::make_current();
	} else if (const Error err = _initialize_window(p_desired, p_video_driver); err != OK) {
		return err;
	}
	VisualServer *visual_server = memnew(VisualServerRaster);
	if (render_thread_mode != RENDER_THREAD_UNSAFE) {
		// The wrapper takes the drawing server in, and from here on the variable means the
		// wrapper, so `init` goes through it.
		visual_server = memnew(VisualServerWrapMT(visual_server, render_thread_mode == RENDER_SEPARATE_THREAD));
	}
	visual_server->init();
	input = memnew(InputDefault);
	// The handle is null with "--no-window", and everything in this block needs a window.
	if (main_window.hwnd) {
		joypad = memnew(JoypadWindows(input, main_window.hwnd));
		pen_tablet.open(main_window.hwnd);
		// Windows sends `WM_MOUSELEAVE` only after such a request, and once for each.
		TRACKMOUSEEVENT tracking = { sizeof(TRACKMOUSEEVENT), TME_LEAVE, main_window.hwnd, HOVER_DEFAULT };
		TrackMouseEvent(&tracking);
		RegisterTouchWindow(main_window.hwnd, 0);
		DragAcceptFiles(main_window.hwnd, TRUE);
		ShowWindow(main_window.hwnd, SW_SHOW);
		SetForegroundWindow(main_window.hwnd);
		SetFocus(main_window.hwnd);
		if (p_desired.layered) {
			set_window_per_pixel_transparency_enabled(true);
		}
		im_himc = ImmGetContext(main_window.hwnd);
		ImmReleaseContext(main_window.hwnd, im_himc);
		set_ime_active(false);
		update_real_mouse_position();
		// Needs the initialised visual server for the adapter's name, and `video_driver_index` for
		// the renderer that really came up: after a fallback to GLES2 there is no stereo, even if
		// the project asked for it.
		stereo_output = memnew(HVKGL3DVisionManager(main_window.hwnd, get_window_size(),
				p_desired.vision_3d && p_desired.fullscreen && video_driver_index == VIDEO_DRIVER_GLES3 &&
						HVKGL3DVisionManager::is_adapter_suitable(visual_server->get_video_adapter_name())));
	}
	AudioDriverManager::initialize(p_audio_driver);
	return OK;
}

int OS_Windows::get_audio_driver_count() const { return AudioDriverManager::get_driver_count(); }

const char *OS_Windows::get_audio_driver_name(int p_driver) const {
	const AudioDriver *driver = AudioDriverManager::get_driver(p_driver);
	// An index without a driver gives an empty name rather than null.
	return driver ? driver->get_name() : "";
}

// The project draws at the screen's own resolution; otherwise Windows scales the pictures of its windows.
static void take_screen_resolution() {
	const HMODULE library = LoadLibraryW(u"Shcore.dll");
	using SetAwareness = LONG (*)(int);
	// Looked up at run time, as older systems lack it; without the library or the function the
	// awareness stays as it was.
	if (const auto set_awareness = library ? reinterpret_cast<SetAwareness>(GetProcAddress(library, "SetProcessDpiAwareness")) : nullptr) {
		constexpr int SYSTEM_AWARE = 1;
		set_awareness(SYSTEM_AWARE);
	}
}

Error OS_Windows::_initialize_window(const VideoMode &p_desired, int p_video_driver) {
	// Must come before the first window, since Windows fixes the awareness of a process by then.
	if (allow_hidpi) {
		take_screen_resolution();
	}
	WNDCLASSEXW window_class = {};
	window_class.cbSize = sizeof(WNDCLASSEXW);
	// `CS_OWNDC` gives each window a device context that lasts, which its GL context relies on;
	// without `CS_DBLCLKS` no double clicks would be reported.
	window_class.style = CS_HREDRAW | CS_VREDRAW | CS_OWNDC | CS_DBLCLKS;
	window_class.lpfnWndProc = window_procedure;
	window_class.lpszClassName = u"Engine";
	if (!RegisterClassExW(&window_class)) {
		alert("Failed To Register The Window Class.", "ERROR");
		FAIL_NOW_V(ERR_UNAVAILABLE);
	}
	if (!has_display()) {
		print_line("There is no display, so nobody can see the window. \"--no-window\" does without it.");
	}
	if (!_hvk_create_window(main_window, p_desired)) {
		return ERR_UNAVAILABLE;
	}

	// With a null window the raw input goes to whichever window has the keyboard focus.
	const RAWINPUTDEVICE mouse = { 1, 2, 0, nullptr };
	use_raw_input = RegisterRawInputDevices(&mouse, 1, sizeof(mouse));

	bool can_draw = false;
	if (p_video_driver != VIDEO_DRIVER_GLES2) {
		can_draw = _initialize_renderer(VIDEO_DRIVER_GLES3);
	}
	// GLES2 is tried when asked for, or when GLES3 failed and the project allows the fallback.
	// There is no way back: if GLES2 was asked for and fails, GLES3 is not tried.
	if (p_video_driver == VIDEO_DRIVER_GLES2 ||
			(!can_draw && ProjectSettings::get_singleton()->get("rendering/quality/driver/fallback_to_gles2"))) {
		can_draw = _initialize_renderer(VIDEO_DRIVER_GLES2);
	}
	if (!can_draw) {
		alert("Your video card driver does not support any of the supported OpenGL versions.\n"
			  "Please update your drivers or if you have a very old or integrated GPU upgrade it.",
				"Unable to initialize Video driver");
		return ERR_UNAVAILABLE;
	}
	main_window.context->set_use_vsync(p_desired.use_vsync);
	set_vsync_via_compositor(p_desired.vsync_via_compositor);
	return OK;
}

// Each renderer needs a context of its own kind.
bool OS_Windows::_initialize_renderer(int p_video_driver) {
	const auto get_address = [](const char *p_name) { return reinterpret_cast<void *>(wglGetProcAddress(p_name)); };
	const bool is_gles3 = p_video_driver == VIDEO_DRIVER_GLES3;
	main_window.context = memnew(WglContext(main_window.hwnd, is_gles3));
	// Has to precede the checks below, because `wglGetProcAddress` finds functions only while a
	// context is current.
	Error err = main_window.context->initialize();
	if (err == OK) {
		err = is_gles3 ? RasterizerGLES3::is_viable(get_address, main_window.mode.quad_buffered_stereo)
					   : RasterizerGLES2::is_viable(get_address);
	}
	if (err != OK) {
		// The field is null again, so that the next attempt can put its own context there.
		memdelete(std::exchange(main_window.context, nullptr));
		return false;
	}
	if (is_gles3) {
		RasterizerGLES3::make_current();
	} else {
		RasterizerGLES2::make_current();
	}
	video_driver_index = p_video_driver;
	return true;
}

void OS_Windows::set_main_loop(MainLoop *p_main_loop) {
	input->attach_main_loop(p_main_loop, main_window.rid);
	main_loop = p_main_loop;
	// Null for a main loop that is not a tree, which has no root to tie to the main window.
	if (const SceneTree *tree = Object::cast_to<SceneTree>(main_loop)) {
		tree->get_root()->set_win_rid(main_window.rid);
	}
}

void OS_Windows::delete_main_loop() {
	if (main_loop) {
		// The input state lets go first, or it would keep a pointer to a deleted loop. The field
		// is null before the destructor runs, so a second call does nothing.
		input->attach_main_loop(nullptr);
		memdelete(std::exchange(main_loop, nullptr));
	}
}

void OS_Windows::settle_standard_files() {
	int file;
	do {
		// `open` returns the lowest free number. If only 1 is missing, the first pass gets 1 and
		// keeps it, the next gets 3, which ends the loop and is closed. A failed `open` ends it
		// too.
		file = open("/dev/null", O_RDWR);
	} while (file >= 0 && file <= STDERR_FILENO);
	close(file);
	// Writing to a closed pipe then returns an error instead of ending the process.
	signal(SIGPIPE, SIG_IGN);
}

// Set by a signal that asks the program to end, until the main loop is told.
static std::atomic<bool> is_asked_to_end = false;

void OS_Windows::_on_end_signal(int p_signal) {
	// Shells and service managers send the same to the program and to its group.
	constexpr int64_t ONE_REQUEST_MSEC = 300;
	// 0 until the first request and never reset. With the first at 10000, a signal at 10200 is
	// ignored as the same request, while one at 10400 restores the default action and ends the
	// program. The clock is monotonic, so setting the system time does not disturb this.
	static std::atomic<int64_t> first_msec = 0;
	timespec now;
	clock_gettime(CLOCK_MONOTONIC, &now);
	const int64_t msec = now.tv_sec * int64_t(1000) + now.tv_nsec / 1000000;
	int64_t first = 0;
	if (first_msec.compare_exchange_strong(first, msec)) {
		is_asked_to_end = true;
		// Unless the main loop hears of it before, as it hangs.
		alarm(END_PATIENCE_SECONDS);
	} else if (msec - first > ONE_REQUEST_MSEC) {
		signal(p_signal, SIG_DFL);
		raise(p_signal);
	}
}

void OS_Windows::run() {
	if (!main_loop) {
		return;
	}
	for (const int number : { SIGTERM, SIGINT, SIGHUP }) {
		// Not those of a debugger, nor what whoever has started the program wants ignored.
		if (const auto previous = signal(number, _on_end_signal); previous != SIG_DFL) {
			signal(number, previous);
		}
	}
	main_loop->init();
	do {
		// Reading clears the flag, so one request is passed on once. An alarm of 0 calls off the
		// one that the handler has set.
		if (is_asked_to_end.exchange(false)) {
			// With the display gone there is no more time than that.
			alarm(last_moment == UINT64_MAX ? 0 : END_PATIENCE_SECONDS);
			// A tree decides whether it ends; a plain main loop may never have thought of it.
			Object::cast_to<SceneTree>(main_loop) ? _request_quit() : _end_session();
		}
		// Comes before the iteration, so that it works with the input of this pass. The body runs
		// at least once, even if the last moment is over.
		process_events();
	} while (!Main::iteration() && get_ticks_usec() < last_moment);
	main_loop->finish();
}

// Takes down users before what they use: the main loop before the input state and the visual
// server, the joypads before the input state that they point to, the visual server before the
// windows whose contexts it draws with.
void OS_Windows::finalize() {
	icon.unref();
	midi_driver.close();
	delete_main_loop();
	if (joypad) {
		memdelete(std::exchange(joypad, nullptr));
	}
	pen_tablet.close();
	memdelete(std::exchange(input, nullptr));
	// Found through the singleton, as no field holds it; this may be the threaded wrapper.
	if (VisualServer *visual_server = VisualServer::get_singleton()) {
		visual_server->finish();
		memdelete(visual_server);
	}
	if (!main_window.hwnd) {
		return;
	}
	if (stereo_output) {
		// The stereo output is released with its context current.
		main_window.context->make_current();
		memdelete(std::exchange(stereo_output, nullptr));
	}
	for (HCURSOR &cursor : custom_cursors) {
		if (cursor) {
			DestroyIcon(std::exchange(cursor, nullptr));
		}
	}
	custom_cursor_cache.clear();
	if (host_window_proc) {
		// The host's window outlives us and must not go on calling our procedure.
		SetWindowLongPtrA(main_window.hwnd, GWLP_WNDPROC, LONG_PTR(host_window_proc));
	}
	// The main one last: the others draw with its context.
	List<RID> window_list;
	// The ids are copied first, so that forgetting windows does not disturb the walk.
	windows.get_owned_list(&window_list);
	for (const RID &rid : window_list) {
		if (rid != main_window.rid) {
			_forget_window(windows.getornull(rid));
		}
	}
	_forget_window(&main_window);
	// Works only once no window of the class is left.
	UnregisterClassW(u"Engine", nullptr);
}

// Ctrl+C stops the script at its next line when somebody debugs it.
void OS_Windows::install_console_handler() {
	// `run` keeps this handler, since it takes over only signals with the default action. Without
	// a debugger, the default action is restored and the signal raised again, so Ctrl+C ends the
	// program as usual.
	signal(SIGINT, [](int p_signal) {
		if (ScriptDebugger *debugger = ScriptDebugger::get_singleton()) {
			debugger->set_depth(-1);
			debugger->set_lines_left(1);
		} else {
			signal(p_signal, SIG_DFL);
			raise(p_signal);
		}
	});
}
