/*
 * Routes printed text and errors to one logger and gives plain default answers where a platform
 * has nothing of its own to say. The constructor publishes the instance and installs a first
 * logger, through which the print functions then go until set_logger() replaces it. The size and
 * position queries build on each other, and center_window() combines them.
 */
#include "core/os/os.h"

#include "core/io/logger.h"
#include "core/math/rect2.h"
#include "core/os/memory.h"
#include "core/pool_vector.h"

#include <cstdarg>

OS *OS::singleton = nullptr;

OS::OS() {
	singleton = this;
	Vector<Logger *> loggers;
	loggers.push_back(memnew(StdLogger));
	set_logger(memnew(CompositeLogger(loggers)));
}

OS::~OS() {
	memdelete(_logger);
	singleton = nullptr;
}

void OS::print(const char *p_format, ...) {
	va_list args;
	va_start(args, p_format);
	_logger->logv(p_format, args, false);
	va_end(args);
}

void OS::printerr(const char *p_format, ...) {
	va_list args;
	va_start(args, p_format);
	_logger->logv(p_format, args, true);
	va_end(args);
}

void OS::print_error(
		const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) {
	_logger->log_error(p_function, p_file, p_line, p_code, p_rationale, p_type);
}

void OS::add_logger(Logger *p_logger) { _logger->add_logger(p_logger); }

// Takes ownership: the logger in place is deleted here, and the destructor deletes the last one.
// Null is refused before that, so the old one stays.
void OS::set_logger(CompositeLogger *p_logger) {
	FAIL_NULL(p_logger);
	memdelete(_logger);
	_logger = p_logger;
}

void OS::set_cmdline(const char *p_execpath, const List<String> &p_args) {
	_execpath = String::utf8(p_execpath);
	_cmdline = p_args;
}

void OS::set_exit_code(int p_code) {
	exit_code = p_code;
	exit_code_set = true;
}

void OS::set_restart_on_exit(bool p_restart, const List<String> &p_restart_arguments) {
	restart_on_exit = p_restart;
	restart_commandline = p_restart_arguments;
}

void OS::set_use_vsync(bool p_enable) {
	// Stored whichever way is taken below. A hook stands in for _set_use_vsync(), so only one of
	// the two runs.
	use_vsync = p_enable;
	if (use_vsync_hook) {
		use_vsync_hook(p_enable);
	} else {
		_set_use_vsync(p_enable);
	}
}

// `r_handle` stays untouched, so callers have to go by the error.
Error OS::open_dynamic_library(const String &p_path, void *&r_handle, bool p_also_set_library_path) { return ERR_UNAVAILABLE; }

Error OS::close_dynamic_library(void *p_handle) { return ERR_UNAVAILABLE; }

Error OS::get_dynamic_library_symbol_handle(void *p_handle, const String &p_name, void *&r_symbol, bool p_optional) {
	return ERR_UNAVAILABLE;
}

String OS::get_unique_id() const { FAIL_NOW_V(""); }

uint64_t OS::get_static_memory_usage() const { return Memory::get_mem_usage(); }

uint64_t OS::get_static_memory_peak_usage() const { return Memory::get_mem_max_usage(); }

Vector2 OS::get_screen_position(int p_screen) const { return Vector2(); }

Vector2 OS::get_screen_size(int p_screen) const { return get_window_size(); }

Vector2 OS::get_window_position() const { return Vector2(); }

Vector2 OS::get_max_window_size() const { return Vector2(); }

Vector2 OS::get_min_window_size() const { return Vector2(); }

Vector2 OS::get_real_window_size() const { return get_window_size(); }

Rect2 OS::get_window_safe_area() const { return Rect2(Vector2(), get_window_size()); }

Vector2 OS::get_ime_selection() const { return Vector2(); }

void OS::center_window() {
	if (is_window_fullscreen()) {
		return;
	}
	const int screen = get_current_screen();
	// Half of the free space goes before the window, counted from the screen's own origin:
	// 1280x720 on a 1920x1080 screen at (1920, 0) comes to (2240, 180). Fractions are cut off
	// below.
	const Vector2 position = get_screen_position(screen) + (get_screen_size(screen) - get_real_window_size()) * 0.5;
	set_window_position(Vector2(int(position.x), int(position.y)));
}

RID OS::create_window(const VideoMode &p_mode) { return RID(); }

Vector2 OS::window_get_size(const RID &p_window) const { return Vector2(); }

void OS::vibrate_handheld(int p_duration_ms) { PRINT_WARNING("vibrate_handheld() only works with Android and iOS"); }

// True only if there is at least one multibyte sequence and the last one is complete. Plain ASCII
// gives false.
bool OS::is_utf8_text(const char *p_text, int p_length) {
	bool has_multibyte = false;
	int continuation_bytes = 0;
	for (int i = 0; i < p_length; ++i) {
		const uint8_t byte = uint8_t(p_text[i]);
		if (continuation_bytes > 0) {
			if (byte < 0x80 || byte > 0xbf) {
				return false;
			}
			--continuation_bytes;
		} else if (byte >= 0x80) {
			if (byte < 0xc0 || byte > 0xfd) {
				return false;
			}
			// The lead byte tells how many continuation bytes must follow: 0xc3 wants one, so 0xc3
			// 0xa9 passes, while 0xc3 0x41 fails at its second byte.
			continuation_bytes = byte < 0xe0 ? 1 : byte < 0xf0 ? 2 : byte < 0xf8 ? 3 : byte < 0xfc ? 4 : 5;
			has_multibyte = true;
		}
	}
	return has_multibyte && continuation_bytes == 0;
}
