// What the desktop offers besides windows: clock, environment, libraries, the user's folders, clipboard, keyboard layout.
#include "core/engine/project_settings.h"
#include "core/files/file_access.h"
#include "core/text/print_string.h"
#include "core/translation/translation.h"
#include "platform/windows/os_windows.h"

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>
#include <unistd.h>

using std::chrono::duration_cast;
using std::chrono::microseconds;
using std::chrono::steady_clock;

// The text is printed when no box can be shown, which includes MessageBoxW failing, as it then
// returns 0.
void OS_Windows::alert(const String &p_text, const String &p_title) {
	if (is_no_window() || !has_display() ||
			!MessageBoxW(nullptr, p_text.c_str(), p_title.c_str(), MB_OK | MB_ICONEXCLAMATION | MB_TASKMODAL)) {
		print_line("ALERT: " + p_title + ": " + p_text);
	}
}

// Asks whether the process's window station is visible. The flags start at zero, so a failed query
// counts as no display.
bool OS_Windows::has_display() {
	USEROBJECTFLAGS flags = {};
	GetUserObjectInformationW(GetProcessWindowStation(), UOI_FLAGS, &flags, sizeof(flags), nullptr);
	return flags.dwFlags & WSF_VISIBLE;
}

// Time.

uint64_t OS_Windows::get_ticks_usec() const {
	// The first call sets the start, so ticks count from there and not from the start of the
	// process. The steady clock doesn't jump when the system's time is changed.
	static const steady_clock::time_point start = steady_clock::now();
	return duration_cast<microseconds>(steady_clock::now() - start).count();
}

void OS_Windows::delay_usec(uint32_t p_usec) const { std::this_thread::sleep_for(microseconds(p_usec)); }

uint64_t OS_Windows::get_system_time_msecs() const {
	return duration_cast<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
}

// The _r functions fill a local struct, where the plain ones share a static buffer between
// threads.
static std::tm get_calendar(bool p_utc) {
	const std::time_t now = std::time(nullptr);
	std::tm calendar;
	return p_utc ? *gmtime_r(&now, &calendar) : *localtime_r(&now, &calendar);
}

OS::Date OS_Windows::get_date(bool p_utc) const {
	const std::tm calendar = get_calendar(p_utc);
	// The C calendar counts years from 1900 and months from 0: March 2024 arrives as 124 and 2. A
	// negative tm_isdst means unknown and is reported as no daylight saving.
	return { calendar.tm_year + 1900, Month(calendar.tm_mon + 1), calendar.tm_mday, Weekday(calendar.tm_wday), calendar.tm_isdst > 0 };
}

OS::Time OS_Windows::get_time(bool p_utc) const {
	const std::tm calendar = get_calendar(p_utc);
	return { calendar.tm_hour, calendar.tm_min, calendar.tm_sec };
}

OS::TimeZoneInfo OS_Windows::get_time_zone_info() const {
	const std::tm calendar = get_calendar(false);
	// Seconds east of UTC become minutes: 19800 gives 330, and zones to the west come out
	// negative.
	return { int(calendar.tm_gmtoff / 60), calendar.tm_zone };
}

// An empty line typed by the user returns "\n", so an empty string means the end of input or a
// call that may not block.
String OS_Windows::read_stdin_line(bool p_blocking) {
	std::string line;
	return p_blocking && std::getline(std::cin, line) ? String::utf8(line.c_str()) + "\n" : String();
}

int OS_Windows::get_processor_count() const { return int(std::thread::hardware_concurrency()); }

// The languages that the engine itself speaks.
String OS_Windows::get_locale() const {
	// The order is that of POSIX, and the first variable that isn't empty decides. "zh_CN.UTF-8"
	// is cut to "zh_CN" and kept; "zh_TW.UTF-8" is cut to "zh_TW" and gives "en".
	for (const char *variable : { "LC_ALL", "LC_MESSAGES", "LANG" }) {
		const String locale = get_environment(variable).get_slice(".", 0).get_slice("@", 0);
		if (!locale.empty()) {
			return locale == "zh" || locale == "zh_CN" || locale == "zh_SG" ? "zh_CN" : "en";
		}
	}
	return "en";
}

String OS_Windows::get_unique_id() const {
	std::ifstream file("/etc/machine-id");
	std::string id;
	FAIL_IF_V(!std::getline(file, id), "");
	return id.c_str();
}

String OS_Windows::get_tablet_driver_name(int p_driver) const {
	const Vector<String> &drivers = pen_tablet.get_drivers();
	return p_driver >= 0 && p_driver < drivers.size() ? drivers[p_driver] : String();
}

// Environment and libraries.

Error OS_Windows::set_cwd(const String &p_cwd) { return chdir(p_cwd.utf8().get_data()) == 0 ? OK : ERR_CANT_OPEN; }

// True for a variable that is set but empty too, unlike is_set below.
bool OS_Windows::has_environment(const String &p_var) const {
	const RWLockRead read(environment_lock);
	return getenv(p_var.utf8().get_data()) != nullptr;
}

String OS_Windows::get_environment(const String &p_var) const {
	// getenv points into storage that a setenv may change, so the lock is held until the String
	// has been made.
	const RWLockRead read(environment_lock);
	return string_from_native(getenv(p_var.utf8().get_data()));
}

bool OS_Windows::set_environment(const String &p_var, const String &p_value) const {
	const RWLockWrite write(environment_lock);
	return setenv(p_var.utf8().get_data(), p_value.utf8().get_data(), 1) == 0;
}

String OS_Windows::get_executable_path() const {
	// The process entry asks first. Later on an update may have put a new program in the place of this one.
	static const std::string path = [] {
		// With an error code read_symlink doesn't throw; it returns an empty path, and the base
		// class's answer is used.
		std::error_code error;
		return std::filesystem::read_symlink("/proc/self/exe", error).string();
	}();
	return path.empty() ? OS::get_executable_path() : string_from_native(path.c_str());
}

// A library that isn't where it should be may lie beside the executable. What it needs itself is found by its own paths.
Error OS_Windows::open_dynamic_library(const String &p_path, void *&r_handle, bool p_also_set_library_path) {
	String path = FileAccess::exists(p_path) ? p_path : get_executable_path().get_base_dir().plus_file(p_path.get_file());
	// Bare names are looked for in the system's folders only.
	if (path.find("/") < 0) {
		path = "./" + path;
	}
	// A name with a slash is taken as a path, hence the "./" above. RTLD_NOW resolves the
	// library's functions at once, so a missing one fails here and not at its first call.
	r_handle = dlopen(path.utf8().get_data(), RTLD_NOW);
	FAIL_IF_V(!r_handle, ERR_CANT_OPEN, "Can't open dynamic library: " + p_path + ", error: " + String::utf8(dlerror()) + ".");
	return OK;
}

Error OS_Windows::close_dynamic_library(void *p_handle) { return p_handle && dlclose(p_handle) == 0 ? OK : FAILED; }

// p_optional only silences the message. A missing symbol returns ERR_CANT_RESOLVE either way, with
// r_symbol null.
Error OS_Windows::get_dynamic_library_symbol_handle(void *p_handle, const String &p_name, void *&r_symbol, bool p_optional) {
	r_symbol = nullptr;
	// A null handle would find whatever the player itself is made of.
	FAIL_NULL_V(p_handle, ERR_CANT_RESOLVE);
	r_symbol = dlsym(p_handle, p_name.utf8().get_data());
	if (!r_symbol) {
		FAIL_IF_V(!p_optional, ERR_CANT_RESOLVE, "Can't resolve symbol " + p_name + ", error: " + String::utf8(dlerror()) + ".");
		return ERR_CANT_RESOLVE;
	}
	return OK;
}

// Folders.

// An empty variable names no folder.
static bool is_set(const char *p_variable) { return !OS::get_singleton()->get_environment(p_variable).empty(); }

// The desktop lists its folders as lines like XDG_MUSIC_DIR="$HOME/Music".
String OS_Windows::get_system_dir(SystemDir p_dir) const {
	static constexpr struct {
		const char *key;
		const char *usual_name;
	} DIRS[] = {
		{ "DESKTOP", "Desktop" },
		{ "PICTURES", "Pictures" },
		{ "DOCUMENTS", "Documents" },
		{ "DOWNLOAD", "Downloads" },
		{ "VIDEOS", "Videos" },
		{ "MUSIC", "Music" },
		{ "PICTURES", "Pictures" },
		{ "MUSIC", "Music" },
	};
	FAIL_INDEX_V(int(p_dir), int(std::size(DIRS)), "");
	const String home = get_environment("HOME");
	const String config = is_set("XDG_CONFIG_HOME") ? get_environment("XDG_CONFIG_HOME") : home.plus_file(".config");
	std::ifstream file(config.plus_file("user-dirs.dirs").utf8().get_data());
	for (std::string line; std::getline(file, line);) {
		const String text = String::utf8(line.c_str()).strip_edges();
		if (text.begins_with(vformat("XDG_%s_DIR=", DIRS[p_dir].key))) {
			// With HOME as /home/me, XDG_MUSIC_DIR="$HOME/Music" loses its key and quotes and
			// becomes /home/me/Music. The first matching line wins.
			return text.get_slice("=", 1).replace("\"", "").replace("$HOME", home);
		}
	}
	return home.plus_file(DIRS[p_dir].usual_name);
}

String OS_Windows::get_config_path() const {
	for (const char *variable : { "XDG_CONFIG_HOME", "APPDATA" }) {
		if (is_set(variable)) {
			return get_environment(variable);
		}
	}
	return is_set("HOME") ? get_environment("HOME").plus_file(".config") : ".";
}

String OS_Windows::get_data_path() const {
	if (is_set("XDG_DATA_HOME")) {
		return get_environment("XDG_DATA_HOME");
	}
	// A config folder chosen through the environment holds the data too, unless XDG_DATA_HOME says
	// otherwise. With only APPDATA set, both paths are the same.
	if (is_set("XDG_CONFIG_HOME") || is_set("APPDATA") || !is_set("HOME")) {
		return get_config_path();
	}
	return get_environment("HOME").plus_file(".local/share");
}

String OS_Windows::get_cache_path() const {
	for (const char *variable : { "XDG_CACHE_HOME", "TEMP" }) {
		if (is_set(variable)) {
			return get_environment(variable);
		}
	}
	return is_set("HOME") ? get_environment("HOME").plus_file(".cache") : get_config_path();
}

// Tried in order: the project's folder if there is no usable name, the program's own folder under
// a delivered name, the custom folder, and last a folder named after the project under
// app_userdata.
String OS_Windows::get_user_data_dir() const {
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	const String name = get_safe_dir_name(settings->get_setting("application/config/name"));
	if (name.empty()) {
		return settings->get_project_dir();
	}
	if (settings->has_delivered_name()) {
		// Earlier players didn't read this name, and saved games in the program's own folder.
		const String project = settings->get_project_dir();
		std::error_code error;
		const String folder = project.empty() ? string_from_native(std::filesystem::current_path(error).c_str()) : project;
		// A folder that can't be written to, such as one installed for all users, falls through to
		// the user's data path.
		if (access(folder.utf8().get_data(), W_OK) == 0) {
			return folder;
		}
	}
	if (settings->get_setting("application/config/use_custom_user_dir")) {
		const String custom = get_safe_dir_name(settings->get_setting("application/config/custom_user_dir_name"), true);
		return get_data_path().plus_file(custom.empty() ? name : custom);
	}
	return get_data_path().plus_file(get_product_dir_name()).plus_file("app_userdata").plus_file(name);
}

// As desktops agree on it: the file beside a note of where it was, under a name that was free.
Error OS_Windows::move_to_trash(const String &p_path) {
	namespace fs = std::filesystem;
	std::error_code error;
	const fs::path source = fs::absolute(p_path.utf8().get_data(), error).lexically_normal();
	// symlink_status doesn't follow links, so a link whose target is gone still counts as there,
	// and it is the link itself that gets moved.
	FAIL_IF_V(!fs::exists(fs::symlink_status(source, error)), FAILED, "There is no " + p_path + " to move to the trash.");
	const String data = is_set("XDG_DATA_HOME") ? get_environment("XDG_DATA_HOME") : get_environment("HOME").plus_file(".local/share");
	const fs::path trash = data.plus_file("Trash").utf8().get_data();
	fs::create_directories(trash / "files", error);
	fs::create_directories(trash / "info", error);

	// A path with a slash at its end has no file name: for /tmp/old/ the parent is /tmp/old, which
	// gives "old".
	const std::string name = (source.has_filename() ? source : source.parent_path()).filename();
	std::string free_name = name;
	FILE *note = nullptr;
	// The "x" mode fails if the note exists, so making it also claims the name, even against
	// another program. A second a.txt becomes a.txt.2, the next a.txt.3. Any error but EEXIST ends
	// the loop, which would otherwise go on forever.
	for (int i = 2; !note; ++i) {
		note = fopen((trash / "info" / (free_name + ".trashinfo")).c_str(), "wxe");
		FAIL_IF_V(!note && errno != EEXIST, FAILED, "Can't write to the trash.");
		if (!note) {
			free_name = name + "." + std::to_string(i);
		}
	}
	const Date date = get_date(false);
	const Time time = get_time(false);
	// The path is percent-encoded but keeps its slashes: /home/me/my file is written as
	// /home/me/my%20file. The date is in local time.
	fprintf(note, "[Trash Info]\nPath=%s\nDeletionDate=%04d-%02d-%02dT%02d:%02d:%02d\n",
			String::utf8(source.c_str()).http_escape().replace("%2F", "/").utf8().get_data(), date.year, date.month, date.day, time.hour,
			time.min, time.sec);
	fclose(note);

	// A rename doesn't cross file systems. When it fails, the note is removed again so that the
	// trash doesn't list a file it hasn't got.
	fs::rename(source, trash / "files" / free_name, error);
	if (error) {
		unlink((trash / "info" / (free_name + ".trashinfo")).c_str());
		FAIL_NOW_V(FAILED, "Can't move " + p_path + " to the trash: " + String::utf8(error.message().c_str()) + ".");
	}
	return OK;
}

// Clipboard.

void OS_Windows::set_clipboard(const String &p_text) {
	const MutexLock lock(clipboard_mutex);
	if (!main_window.hwnd) {
		OS::set_clipboard(p_text);
		return;
	}
	// Existing pairs are reduced first, so that they don't grow a second \r: "a\r\nb\nc" becomes
	// "a\r\nb\r\nc".
	const String text = p_text.replace("\r\n", "\n").replace("\n", "\r\n");
	FAIL_IF(!OpenClipboard(main_window.hwnd), "Unable to open clipboard.");
	EmptyClipboard();
	const CharString narrow_text = text.utf8();
	// Both sizes include the terminating zero, by which readers find the end of the text.
	const struct {
		UINT format;
		const void *text;
		size_t size;
	} FORMATS[] = {
		{ CF_UNICODETEXT, text.c_str(), (text.length() + 1) * sizeof(CharType) },
		{ CF_TEXT, narrow_text.get_data(), strlen(narrow_text.get_data()) + 1 },
	};
	for (const auto &format : FORMATS) {
		const HGLOBAL memory = GlobalAlloc(GMEM_MOVEABLE, format.size);
		if (!memory) {
			PRINT_ERROR("Unable to allocate memory for clipboard contents.");
			break;
		}
		memcpy(GlobalLock(memory), format.text, format.size);
		GlobalUnlock(memory);
		// The clipboard owns the memory from here on, so it isn't freed.
		SetClipboardData(format.format, memory);
	}
	// Reached after a failed allocation too, since other programs can't open the clipboard until
	// it is closed.
	CloseClipboard();
}

String OS_Windows::get_clipboard() const {
	const MutexLock lock(clipboard_mutex);
	if (!main_window.hwnd) {
		return OS::get_clipboard();
	}
	FAIL_IF_V(!OpenClipboard(main_window.hwnd), "", "Unable to open clipboard.");
	String text;
	// Wide text is preferred, and the first format that can be locked ends the search. The memory
	// stays the clipboard's, so it is unlocked but not freed. Line ends are returned as they are
	// found, \r\n included.
	for (const UINT format : { CF_UNICODETEXT, CF_TEXT }) {
		const HGLOBAL memory = IsClipboardFormatAvailable(format) ? GetClipboardData(format) : nullptr;
		if (const void *data = memory ? GlobalLock(memory) : nullptr) {
			text = format == CF_TEXT ? String::utf8(static_cast<const char *>(data)) : String(static_cast<const CharType *>(data));
			GlobalUnlock(memory);
			break;
		}
	}
	CloseClipboard();
	return text;
}

// The keyboard's layout: there is one, which only the desktop can change.

static uint32_t get_layout_id() {
	char name[KL_NAMELENGTH];
	return GetKeyboardLayoutNameA(name) ? uint32_t(String(name).hex_to_int(false)) : 0;
}

// Looks the layout's number up in three lists: 0x40C is AZERTY and 0x407 QWERTZ. A number in none
// of them, the 0 of a failed query included, counts as QWERTY.
OS::LatinKeyboardVariant OS_Windows::get_latin_keyboard_variant() const {
	static constexpr uint32_t AZERTY[] = { 0x20401, 0x1080C, 0x80C, 0x40C };
	static constexpr uint32_t QWERTZ[] = { 0x41A, 0x405, 0x407, 0x10407, 0x40E, 0x46E, 0x10415, 0x418, 0x81A, 0x41B, 0x424, 0x1042E,
		0x2042E, 0x42E, 0x100C, 0x807 };
	static constexpr uint32_t DVORAK[] = { 0x10409, 0x30409, 0x40409 };
	const uint32_t id = get_layout_id();
	const auto has = [id](const auto &p_ids) { return std::find(std::begin(p_ids), std::end(p_ids), id) != std::end(p_ids); };
	return has(AZERTY)	  ? LATIN_KEYBOARD_AZERTY
			: has(QWERTZ) ? LATIN_KEYBOARD_QWERTZ
			: has(DVORAK) ? LATIN_KEYBOARD_DVORAK
						  : LATIN_KEYBOARD_QWERTY;
}

// The other layout methods check their index against this, so without a window they refuse every
// index, and the current layout is -1.
int OS_Windows::keyboard_get_layout_count() const { return main_window.hwnd ? 1 : 0; }

int OS_Windows::keyboard_get_current_layout() const { return main_window.hwnd ? 0 : -1; }

// Only checks the index; 0, the one that is valid, is already the current layout.
void OS_Windows::keyboard_set_current_layout(int p_index) {
	const int layout_count = keyboard_get_layout_count();
	FAIL_INDEX(p_index, layout_count);
}

static String get_layout_locale() {
	WCHAR name[LOCALE_NAME_MAX_LENGTH] = {};
	// The low 16 bits are the language and the rest tells its layouts apart: 0x10407 and 0x407
	// both give "de-DE". The buffer starts zeroed, so a failed lookup returns an empty string.
	LCIDToLocaleName(get_layout_id() & 0xFFFF, name, LOCALE_NAME_MAX_LENGTH, 0);
	return name;
}

String OS_Windows::keyboard_get_layout_language(int p_index) const {
	const int layout_count = keyboard_get_layout_count();
	FAIL_INDEX_V(p_index, layout_count, "");
	// Keeps the language without the region: "de-DE" becomes "de".
	return get_layout_locale().substr(0, 2);
}

// The name is that of the layout's language, so two layouts of one language are called the same.
String OS_Windows::keyboard_get_layout_name(int p_index) const {
	const int layout_count = keyboard_get_layout_count();
	FAIL_INDEX_V(p_index, layout_count, "");
	return TranslationServer::get_singleton()->get_locale_name(keyboard_get_layout_language(p_index));
}
