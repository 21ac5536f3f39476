/*
 * Answers what the engine asks of the operating system with the standard library, environment
 * variables and a few files of a Linux system. initialize_core chooses the classes used for files,
 * folders and sockets. The folder methods build on each other: get_user_data_dir extends
 * get_data_path, which reads the environment through get_environment.
 */
#include "main/console_os.h"

#include "core/os/main_loop.h"
#include "core/project_settings.h"
#include "drivers/unix/ip_unix.h"
#include "drivers/unix/net_socket_posix.h"
#include "drivers/windows/dir_access_windows.h"
#include "drivers/windows/file_access_windows.h"

#include <chrono>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>
#include <thread>

using std::chrono::duration_cast;
using std::chrono::microseconds;
using std::chrono::steady_clock;

void ConsoleOS::initialize_core() {
	FileAccess::make_default<FileAccessWindows>();
	DirAccess::make_default<DirAccessWindows>();
	NetSocketPosix::make_default();
	IP_Unix::make_default();
}

uint64_t ConsoleOS::get_ticks_usec() const {
	// The first call sets the zero point. A steady clock does not jump when the system's time is
	// changed.
	static const steady_clock::time_point start = steady_clock::now();
	return duration_cast<microseconds>(steady_clock::now() - start).count();
}

void ConsoleOS::delay_usec(uint32_t p_usec) const { std::this_thread::sleep_for(microseconds(p_usec)); }

uint64_t ConsoleOS::get_system_time_msecs() const {
	return duration_cast<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
}

static std::tm get_calendar(bool p_utc) {
	const std::time_t now = std::time(nullptr);
	std::tm calendar;
	// The variants with `_r` write into our own `calendar`, so threads do not share a result.
	return p_utc ? *gmtime_r(&now, &calendar) : *localtime_r(&now, &calendar);
}

OS::Date ConsoleOS::get_date(bool p_utc) const {
	const std::tm calendar = get_calendar(p_utc);
	// The C library counts years from 1900 and months from 0: 124 and 1 mean February 2024. A
	// negative `tm_isdst` means unknown and counts as no summer time.
	return { calendar.tm_year + 1900, Month(calendar.tm_mon + 1), calendar.tm_mday, Weekday(calendar.tm_wday), calendar.tm_isdst > 0 };
}

OS::Time ConsoleOS::get_time(bool p_utc) const {
	const std::tm calendar = get_calendar(p_utc);
	return { calendar.tm_hour, calendar.tm_min, calendar.tm_sec };
}

OS::TimeZoneInfo ConsoleOS::get_time_zone_info() const {
	const std::tm calendar = get_calendar(false);
	// Seconds east of UTC become minutes: 19800 gives 330.
	return { int(calendar.tm_gmtoff / 60), calendar.tm_zone };
}

String ConsoleOS::read_stdin_line(bool p_blocking) {
	std::string line;
	// The line break that getline removes is put back, so an empty line differs from the end of
	// the input, which gives an empty string. Without blocking nothing is read.
	return p_blocking && std::getline(std::cin, line) ? String::utf8(line.c_str()) + "\n" : String();
}

// 0 where the number cannot be found out.
int ConsoleOS::get_processor_count() const { return int(std::thread::hardware_concurrency()); }

String ConsoleOS::get_locale() const {
	for (const char *variable : { "LC_ALL", "LC_MESSAGES", "LANG" }) {
		// The first variable that is not empty wins. "de_DE.UTF-8@euro" becomes "de_DE", and
		// "C.UTF-8" becomes "C", which names no language and so counts as English.
		const String locale = get_environment(variable).get_slice(".", 0).get_slice("@", 0);
		if (!locale.empty()) {
			return locale == "C" || locale == "POSIX" ? "en" : locale;
		}
	}
	return "en";
}

String ConsoleOS::get_unique_id() const {
	std::ifstream file("/etc/machine-id");
	std::string id;
	FAIL_IF_V(!std::getline(file, id), "");
	return id.c_str();
}

// `main_loop` is already null while the old loop is being destroyed.
void ConsoleOS::delete_main_loop() { memdelete(std::exchange(main_loop, nullptr)); }

bool ConsoleOS::has_environment(const String &p_var) const { return getenv(p_var.utf8().get_data()) != nullptr; }

String ConsoleOS::get_environment(const String &p_var) const {
	const char *value = getenv(p_var.utf8().get_data());
	return value ? String::utf8(value) : String();
}

bool ConsoleOS::set_environment(const String &p_var, const String &p_value) const {
	// The 1 replaces a value that is already there.
	return setenv(p_var.utf8().get_data(), p_value.utf8().get_data(), 1) == 0;
}

String ConsoleOS::get_executable_path() const {
	std::error_code error;
	// Passing `error` keeps a failure from throwing; the base class then gives the path.
	const std::string path = std::filesystem::read_symlink("/proc/self/exe", error);
	return error ? OS::get_executable_path() : string_from_native(path.c_str());
}

// The desktop lists its folders as lines like XDG_MUSIC_DIR="$HOME/Music".
String ConsoleOS::get_system_dir(SystemDir p_dir) const {
	// `p_dir` is the index, so the order must stay that of SystemDir. Pictures and Music stand
	// twice because two values share each folder.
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
	const String config = has_environment("XDG_CONFIG_HOME") ? get_environment("XDG_CONFIG_HOME") : home.plus_file(".config");
	std::ifstream file(config.plus_file("user-dirs.dirs").utf8().get_data());
	for (std::string line; std::getline(file, line);) {
		const String text = String::utf8(line.c_str()).strip_edges();
		if (text.begins_with(vformat("XDG_%s_DIR=", DIRS[p_dir].key))) {
			// With HOME at /home/user the line above gives /home/user/Music.
			return text.get_slice("=", 1).replace("\"", "").replace("$HOME", home);
		}
	}
	// Also reached when the file cannot be opened, as the first getline then fails.
	return home.plus_file(DIRS[p_dir].usual_name);
}

String ConsoleOS::get_data_path() const {
	if (has_environment("XDG_DATA_HOME")) {
		return get_environment("XDG_DATA_HOME");
	}
	return has_environment("HOME") ? get_environment("HOME").plus_file(".local/share") : ".";
}

String ConsoleOS::get_user_data_dir() const {
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	const String name = get_safe_dir_name(settings->get_setting("application/config/name"));
	if (name.empty()) {
		// Without a usable name there is nothing to tell projects apart by, so the project's own
		// folder serves.
		return settings->get_project_dir();
	}
	if (settings->get_setting("application/config/use_custom_user_dir")) {
		const String custom = get_safe_dir_name(settings->get_setting("application/config/custom_user_dir_name"), true);
		// A custom folder lies directly in the data path, without the product's folder and
		// "app_userdata" between. If its name is empty, the project's name takes its place.
		return get_data_path().plus_file(custom.empty() ? name : custom);
	}
	return get_data_path().plus_file(get_product_dir_name()).plus_file("app_userdata").plus_file(name);
}
