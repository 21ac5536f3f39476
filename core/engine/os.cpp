/*
 * Holds what the platforms share: output through one owned logger, the pacing of frames, questions
 * on the console, names of directories and the decoding of 8-bit text. The constructor sets the
 * singleton and a first logger, so printing works from then on; the destructor takes both away.
 * Many of the other methods are defaults for platforms that lack a feature, and return an empty
 * value, the window's size or an error. Text from outside goes through `string_from_native`, which
 * tries UTF-8 and falls back to `string_from_ansi`.
 */
#include "core/engine/os.h"

#include "core/base/error_category.h"
#include "core/base/main_thread.h"
#include "core/base/memory.h"
#include "core/containers/pool_vector.h"
#include "core/engine/engine.h"
#include "core/engine/project_settings.h"
#include "core/files/dir_access.h"
#include "core/files/logger.h"
#include "core/input/input.h"
#include "core/input/midi_driver.h"
#include "core/math/rect2.h"
#include "core/object/resource.h"
#include "core/script/script_place.h"
#include "core/text/print_string.h"

#include <cstdarg>

OS *OS::singleton = nullptr;

OS::OS() {
	singleton = this;
	Vector<Logger *> loggers;
	loggers.push_back(memnew(StdLogger));
	// Through the setter, so that ownership begins here as it does for any later logger; the
	// destructor frees whichever is current.
	set_logger(memnew(CompositeLogger(loggers)));
}

OS::~OS() {
	memdelete(logger);
	singleton = nullptr;
}

void OS::print(const char *p_format, ...) {
	va_list args;
	va_start(args, p_format);
	logger->logv(p_format, args, false);
	va_end(args);
}

void OS::printerr(const char *p_format, ...) {
	va_list args;
	va_start(args, p_format);
	// The last argument marks the text as an error; `print` passes false.
	logger->logv(p_format, args, true);
	va_end(args);
}

void OS::print_error(
		const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) {
	logger->log_error(p_function, p_file, p_line, p_code, p_rationale, p_type);
	// What a script has called names the engine's source; whoever wrote the script looks for a place of his own.
	ScriptLanguage::StackInfo place;
	// An error of the SCRIPT category gets no extra line. The finder is a pointer that may be
	// unset, so it is tested before it is called, and it fills `place` only as part of this
	// condition.
	if (ErrorCategory::get_current() != ErrorCategory::SCRIPT && find_script_place && find_script_place(place)) {
		printerr("   Script: %s:%i:%s()\n", place.file.utf8().get_data(), place.line, place.func.utf8().get_data());
	}
}

void OS::add_logger(Logger *p_logger) { logger->add_logger(p_logger); }

void OS::set_logger(CompositeLogger *p_logger) {
	// With null the old logger stays, so `print` always has one to write to.
	FAIL_NULL(p_logger);
	memdelete(logger);
	logger = p_logger;
}

void OS::set_cmdline(const char *p_execpath, const List<String> &p_args) {
	execpath = String::utf8(p_execpath);
	cmdline = p_args;
}

void OS::set_exit_code(int p_code) {
	exit_code = p_code;
	// Remembered apart from the code, since 0 is also the default: only this tells a chosen 0 from
	// none.
	exit_code_set = true;
}

void OS::set_restart_on_exit(bool p_restart, const List<String> &p_restart_arguments) {
	restart_on_exit = p_restart;
	restart_commandline = p_restart_arguments;
}

void OS::set_use_vsync(bool p_enable) {
	// Stored before the switch, so `is_vsync_enabled` answers with the new wish even while a hook
	// has yet to carry it out. With a hook set, nothing is switched here.
	use_vsync = p_enable;
	if (use_vsync_hook) {
		use_vsync_hook(p_enable);
	} else {
		_set_use_vsync(p_enable);
	}
}

bool OS::has_feature(const String &p_feature) {
	static constexpr const char *ALWAYS_PRESENT[] = { "debug", "standalone", "64" };
	for (const char *feature : ALWAYS_PRESENT) {
		if (p_feature == feature) {
			return true;
		}
	}
	// Compared exactly, with regard to case. The callback and the project settings are each tested
	// first, so a feature can be asked for before either exists.
	return p_feature == get_name() || has_platform_feature(p_feature) ||
			(has_server_feature_callback && has_server_feature_callback(p_feature)) ||
			(ProjectSettings::get_singleton() && ProjectSettings::get_singleton()->is_custom_feature(p_feature));
}

void OS::add_frame_delay(bool p_can_draw) {
	// A fixed pause in milliseconds on top of the work. It comes before the clock is read, so its
	// time counts towards the period below.
	const int frame_delay = Engine::get_singleton()->get_frame_delay();
	if (frame_delay) {
		delay_usec(frame_delay * 1000);
	}

	// The longer of the two periods wins. A target of 60 frames gives 1000000 / 60 = 16666
	// microseconds, which beats the default low-usage sleep of 10000; at 144 frames the 6944 would
	// lose to it.
	uint64_t period = low_processor_usage_mode || !p_can_draw ? low_processor_usage_mode_sleep_usec : 0;
	const int target_fps = Engine::get_singleton()->get_target_fps();
	if (target_fps > 0) {
		period = MAX<uint64_t>(period, 1000000 / target_fps);
	}
	if (period == 0) {
		return;
	}

	// The next frame's time follows from the last one's, so that sleeping too long evens out instead of adding up.
	target_ticks += period;
	uint64_t now = get_ticks_usec();
	if (now < target_ticks) {
		// May return before the time is up, so the clock is read again and the rest is slept.
		MainThread::answer_others_for(target_ticks - now);
		now = get_ticks_usec();
	}
	if (now < target_ticks) {
		delay_usec(uint32_t(target_ticks - now));
	}
	now = get_ticks_usec();
	// Keeps the due time within one period of now. After a stall up to 1000000 with a period of
	// 16666 it becomes 983334, so the next frame is due at once, but no burst of frames follows to
	// catch up. The test against `period` keeps the unsigned subtraction from wrapping soon after
	// the start.
	target_ticks = CLAMP(target_ticks, now > period ? now - period : 0, now + period);
}

String OS::get_iso_date_time(bool p_utc) const {
	// Pads to at least two digits; a year of four digits is left as it is.
	const auto pad = [](int p_number) { return itos(p_number).pad_zeros(2); };
	const Date date = get_date(p_utc);
	const Time time = get_time(p_utc);
	const String text =
			pad(date.year) + "-" + pad(date.month) + "-" + pad(date.day) + "T" + pad(time.hour) + ":" + pad(time.min) + ":" + pad(time.sec);
	if (p_utc) {
		return text + "Z";
	}
	const int bias = get_time_zone_info().bias;
	// The sign is written once and both parts use the absolute value: a bias of -210 gives
	// "-0330", not a minus in front of the minutes as well.
	return text + (bias < 0 ? "-" : "+") + pad(ABS(bias) / 60) + pad(ABS(bias) % 60);
}

// Needs the project settings to exist already.
String OS::get_resource_dir() const { return ProjectSettings::get_singleton()->get_project_dir(); }

// With the defaults of this class it is "./quenra/data"; platforms change it through the two
// virtual methods.
String OS::get_download_dir() const { return get_data_path().plus_file(get_product_dir_name()) + "/data"; }

String OS::get_models_dir() const { return get_download_dir() + "/models"; }

String OS::get_multiplay_dir() const { return get_download_dir() + "/players"; }

void OS::ensure_user_data_dir() {
	const String dir = get_user_data_dir();
	if (DirAccess::exists(dir)) {
		return;
	}
	DirAccessRef access = DirAccess::create(DirAccess::ACCESS_FILESYSTEM);
	const Error err = access->make_dir_recursive(dir);
	FAIL_IF(err != OK, "Error attempting to create data dir: " + dir + ".");
}

String OS::get_safe_dir_name(const String &p_dir_name, bool p_allow_dir_separator) const {
	static constexpr const char *INVALID[] = { ":", "*", "?", "\"", "<", ">", "|" };
	// Backslashes become slashes first, so that the last step treats both kinds of separator
	// alike.
	String name = p_dir_name.replace("\\", "/").strip_edges();
	for (const char *text : INVALID) {
		name = name.replace(text, "-");
	}
	// " a\b:1 " becomes "a-b-1" without separators and "a/b-1" with them; in the second case
	// "../x" becomes "-/x".
	return name.replace(p_allow_dir_separator ? ".." : "/", "-");
}

PoolVector<String> OS::get_connected_midi_inputs() {
	if (MIDIDriver::get_singleton()) {
		return MIDIDriver::get_singleton()->get_connected_inputs();
	}
	PoolVector<String> list;
	FAIL_NOW_V(list, "MIDI input isn't supported on " + get_name() + ".");
}

void OS::open_midi_inputs() {
	if (MIDIDriver::get_singleton()) {
		MIDIDriver::get_singleton()->open();
	} else {
		PRINT_ERROR("MIDI input isn't supported on " + get_name() + ".");
	}
}

void OS::close_midi_inputs() {
	if (MIDIDriver::get_singleton()) {
		MIDIDriver::get_singleton()->close();
	} else {
		PRINT_ERROR("MIDI input isn't supported on " + get_name() + ".");
	}
}

// Asks again until the answer is a button's number. Buttons are shown from 1 but reported from 0:
// with "1=Yes, 2=No" the answer "2" calls back with 1. Without an object or a callback the answer
// still counts as OK, and the choice goes nowhere.
Error OS::dialog_show(
		const String &p_title, const String &p_description, const Vector<String> &p_buttons, Object *p_obj, const String &p_callback) {
	while (!p_buttons.empty()) {
		String question = p_title + "\n--------\n" + p_description + "\n";
		for (int i = 0; i < p_buttons.size(); ++i) {
			question += (i ? ", " : "") + itos(i + 1) + "=" + p_buttons[i];
		}
		print("%s\n", question.utf8().get_data());

		const String line = read_stdin_line();
		// A line keeps its line break, so just pressing Enter isn't empty and repeats the
		// question. Empty means that input has ended, and asking again would never stop.
		if (line.empty()) {
			break;
		}
		const String answer = line.strip_edges();
		const int button = answer.to_int();
		// The check for a number comes first, so text after a digit, as in "2x", isn't taken for
		// button 2.
		if (answer.is_numeric() && button >= 1 && button <= p_buttons.size()) {
			if (p_obj && !p_callback.empty()) {
				p_obj->call_deferred(p_callback, button - 1);
			}
			return OK;
		}
	}
	// No button, or nobody to press one.
	return FAILED;
}

Error OS::dialog_input_text(
		const String &p_title, const String &p_description, const String &p_partial, Object *p_obj, const String &p_callback) {
	FAIL_IF_V(!p_obj, FAILED);
	FAIL_IF_V(p_callback == "", FAILED);
	const String question = p_title + "\n---------\n" + p_description + "\n[" + p_partial + "]:\n";
	print("%s", question.utf8().get_data());

	const String line = read_stdin_line();
	if (line.empty()) {
		return FAILED;
	}
	const String answer = line.strip_edges();
	// Just pressing Enter accepts the suggested text in brackets. At the end of input the method
	// has already returned, and no call is made.
	p_obj->call_deferred(p_callback, true, answer.empty() ? p_partial : answer);
	return OK;
}

void OS::dump_resources_to_file(const String &p_file) { ResourceCache::dump(p_file.utf8().get_data()); }

void OS::print_resources_in_use(bool p_short) { ResourceCache::dump(nullptr, p_short); }

// Where `print_all_resources` writes to, null for the console.
static FileAccess *resource_report = nullptr;

static void _report_resource(Object *p_object) {
	const Resource *resource = Object::cast_to<Resource>(p_object);
	if (!resource) {
		return;
	}
	const String line =
			uitos(resource->get_instance_id()) + resource->get_class() + ":" + resource->get_name() + " - " + resource->get_path();
	if (resource_report) {
		resource_report->store_line(line);
	} else {
		print_line(line);
	}
}

void OS::print_all_resources(const String &p_to_file) {
	FileAccessRef file;
	if (!p_to_file.empty()) {
		file.reset(FileAccess::open(p_to_file, FileAccess::WRITE));
		FAIL_IF(!file, "Can't print all resources to file: " + p_to_file + ".");
	}
	// The callback takes nothing but the object, so the target travels in this static pointer. It
	// is cleared before `file` goes out of scope and must not outlive it.
	resource_report = file.ptr();
	ObjectDB::debug_objects(_report_resource);
	resource_report = nullptr;
}

bool OS::has_touchscreen_ui_hint() const { return Input::get_singleton() && Input::get_singleton()->is_touch_from_mouse_emulated(); }

// A platform that can load libraries overrides all three of these; here the handle and the symbol
// are left untouched.
Error OS::open_dynamic_library(const String &p_path, void *&r_handle, bool p_also_set_library_path) { return ERR_UNAVAILABLE; }

Error OS::close_dynamic_library(void *p_handle) { return ERR_UNAVAILABLE; }

Error OS::get_dynamic_library_symbol_handle(void *p_handle, const String &p_name, void *&r_symbol, bool p_optional) {
	return ERR_UNAVAILABLE;
}

// Reports an error and returns an empty text, so a platform with an id must override it.
String OS::get_unique_id() const { FAIL_NOW_V(""); }

uint64_t OS::get_static_memory_usage() const { return Memory::get_mem_usage(); }

uint64_t OS::get_static_memory_peak_usage() const { return Memory::get_mem_max_usage(); }

uint64_t OS::get_dynamic_memory_usage() const { return MemoryPool::total_memory; }

Vector2 OS::get_screen_position(int p_screen) const { return Vector2(); }

Vector2 OS::get_screen_size(int p_screen) const { return get_window_size(); }

Vector2 OS::get_window_position() const { return Vector2(); }

Vector2 OS::get_max_window_size() const { return Vector2(); }

Vector2 OS::get_min_window_size() const { return Vector2(); }

Vector2 OS::get_real_window_size() const { return get_window_size(); }

Rect2 OS::get_window_safe_area() const { return Rect2(Vector2(), get_window_size()); }

Vector2 OS::get_ime_selection() const { return Vector2(); }

// Does nothing where a platform keeps the default `is_window_fullscreen`, which is true.
void OS::center_window() {
	if (is_window_fullscreen()) {
		return;
	}
	const int screen = get_current_screen();
	// The screen's position is added so that the window lands on its own screen. For one at (1920,
	// 0) of 1920x1080 and a window of 1024x601 this gives (2368, 239.5), cut to whole pixels as
	// (2368, 239).
	const Vector2 position = get_screen_position(screen) + (get_screen_size(screen) - get_real_window_size()) * 0.5;
	set_window_position(Vector2(int(position.x), int(position.y)));
}

RID OS::create_window(const VideoMode &p_mode) { return RID(); }

Vector2 OS::window_get_size(const RID &p_window) const { return Vector2(); }

void OS::vibrate_handheld(int p_duration_ms) { PRINT_WARNING("vibrate_handheld() only works with Android and iOS"); }

// True only if there is at least one multi-byte sequence and all are complete. Plain ASCII gives
// false, as nothing in it speaks for UTF-8. It checks the pattern of lead and continuation bytes,
// not the characters they encode.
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
			// The lead byte tells how many bytes must follow: 0xc3 asks for 1, 0xe2 for 2.
			continuation_bytes = byte < 0xe0 ? 1 : byte < 0xf0 ? 2 : byte < 0xf8 ? 3 : byte < 0xfc ? 4 : 5;
			has_multibyte = true;
		}
	}
	return has_multibyte && continuation_bytes == 0;
}

String OS::string_from_native(const char *p_text) const {
	String text;
	// The null test guards `strlen`, and `parse_utf8` returns true on failure while filling `text`
	// on success. The bytes "caf" and 0xe9 fail the first check, since 0xe9 asks for two more, and
	// are read as 8-bit characters instead.
	return p_text && is_utf8_text(p_text, int(strlen(p_text))) && !text.parse_utf8(p_text) ? text : string_from_ansi(p_text);
}

String OS::string_from_ansi(const char *p_text) const {
	String text;
	const int length = p_text ? int(strlen(p_text)) : 0;
	if (length && text.resize(length + 1) == OK) {
		// One more than the length, so the closing zero is copied too. The cast to unsigned comes
		// first because `char` may be signed: 0xe9 has to become character 233, not a negative
		// number.
		std::transform(p_text, p_text + length + 1, text.ptrw(), [](char p_byte) { return CharType(uint8_t(p_byte)); });
	}
	return text;
}
