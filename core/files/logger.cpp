#include "core/files/logger.h"

#include "core/containers/set.h"
#include "core/engine/os.h"
#include "core/files/dir_access.h"
#include "core/text/characters.h"
#include "core/text/print_string.h"

#include <atomic>
#include <cstdio>

static std::atomic<bool> flush_stdout_on_print = true;

bool Logger::should_log(bool p_err) { return p_err ? print_error_enabled : print_line_enabled; }

void Logger::set_flush_stdout_on_print(bool p_enable) { flush_stdout_on_print = p_enable; }

void Logger::log_error(
		const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) {
	if (!should_log(true)) {
		return;
	}
	const char *kind = "**ERROR**";
	switch (p_type) {
		case ERROR_TYPE_LOG: kind = "**LOG**"; break;
		case ERROR_TYPE_WARNING: kind = "**WARNING**"; break;
		case ERROR_TYPE_ERROR: break;
		case ERROR_TYPE_FATAL: kind = "**FATAL**"; break;
		default: PRINT_ERROR("Unknown error type"); break;
	}
	logf_error("%s: %s\n", kind, p_rationale && p_rationale[0] ? p_rationale : p_code);
	logf_error("   At: %s:%i:%s() - %s\n", p_file, p_line, p_function, p_code);
}

void Logger::logf(const char *p_format, ...) {
	if (should_log(false)) {
		va_list args;
		va_start(args, p_format);
		logv(p_format, args, false);
		va_end(args);
	}
}

void Logger::logf_error(const char *p_format, ...) {
	if (should_log(true)) {
		va_list args;
		va_start(args, p_format);
		logv(p_format, args, true);
		va_end(args);
	}
}

void StdLogger::logv(const char *p_format, va_list p_args, bool p_err) {
	if (!should_log(p_err)) {
		return;
	}
	if (p_err) {
		vfprintf(stderr, p_format, p_args);
	} else {
		vprintf(p_format, p_args);
		if (flush_stdout_on_print) {
			fflush(stdout);
		}
	}
}

bool RotatedFileLogger::file_too_big = false;

RotatedFileLogger::RotatedFileLogger(const String &p_base_path, int p_max_files) :
		base_path(p_base_path.simplify_path()), max_files(MAX(p_max_files, 1)) {
	_rotate_file();
}

RotatedFileLogger::~RotatedFileLogger() { memdelete(file); }

// The time, and a number behind it when there are several of that second.
static bool _is_backup_stamp(const String &p_text) {
	static constexpr char TIME[] = "_0000-00-00_00.00.00";
	constexpr int TIME_LENGTH = sizeof(TIME) - 1;
	for (int i = 0; i < p_text.length(); ++i) {
		const CharType expected = i < TIME_LENGTH ? TIME[i] : i == TIME_LENGTH ? '_' : '0';
		if (expected == '0' ? !is_digit(p_text[i]) : p_text[i] != expected) {
			return false;
		}
	}
	return p_text.length() == TIME_LENGTH || p_text.length() > TIME_LENGTH + 1;
}

void RotatedFileLogger::_clear_old_backups() {
	const String basename = base_path.get_file().get_basename();
	const String ending = base_path.get_file().right(basename.length());

	DirAccessRef dir = DirAccess::open(base_path.get_base_dir());
	if (!dir) {
		return;
	}
	// The times in their names sort the oldest first.
	Set<String> backups;
	dir->list_dir_begin();
	for (String name = dir->get_next(); !name.empty(); name = dir->get_next()) {
		if (!dir->current_is_dir() && name.begins_with(basename) && name.ends_with(ending) &&
				_is_backup_stamp(name.substr(basename.length(), name.length() - basename.length() - ending.length()))) {
			backups.insert(name);
		}
	}
	int surplus = backups.size() - (max_files - 1);
	for (const String &name : backups) {
		if (surplus-- <= 0) {
			break;
		}
		dir->remove(name);
	}
}

void RotatedFileLogger::_rotate_file() {
	if (!FileAccess::exists(base_path)) {
		DirAccessRef dir = DirAccess::create_for_path(base_path);
		if (dir) {
			dir->make_dir_recursive(base_path.get_base_dir());
		}
	} else if (max_files > 1) {
		const OS::Date date = OS::get_singleton()->get_date();
		const OS::Time time = OS::get_singleton()->get_time();
		char stamp[64];
		snprintf(stamp, sizeof(stamp), "_%04d-%02d-%02d_%02d.%02d.%02d", date.year, date.month, date.day, time.hour, time.min, time.sec);
		const String extension = base_path.get_extension().empty() ? String() : "." + base_path.get_extension();
		String backup_name = base_path.get_basename() + stamp + extension;
		for (int i = 2; FileAccess::exists(backup_name); ++i) {
			backup_name = base_path.get_basename() + stamp + "_" + itos(i) + extension;
		}
		// Whoever still writes to the file goes on in the one that was moved. Not every system moves open files, and another player that
		// starts now may have moved it already.
		DirAccessRef dir = DirAccess::open(base_path.get_base_dir());
		if (dir && dir->rename(base_path, backup_name) != OK && FileAccess::exists(base_path)) {
			dir->copy(base_path, backup_name);
		}
		_clear_old_backups();
	}
	file = FileAccess::open(base_path, FileAccess::WRITE);
}

void RotatedFileLogger::logv(const char *p_format, va_list p_args, bool p_err) {
	if (!should_log(p_err)) {
		return;
	}
	MutexLock lock(mutex);
	if (!file || file_too_big) {
		return;
	}
	if (file->get_len() > MAX_FILE_SIZE) {
		file->store_line("The file is too big!");
		file_too_big = true;
		return;
	}

	char text[512];
	va_list args;
	va_copy(args, p_args);
	const int length = vsnprintf(text, sizeof(text), p_format, args);
	va_end(args);
	if (length < int(sizeof(text))) {
		file->store_buffer(reinterpret_cast<const uint8_t *>(text), MAX(length, 0));
	} else {
		Vector<char> long_text;
		if (long_text.resize(length + 1) == OK) {
			vsnprintf(long_text.ptrw(), length + 1, p_format, p_args);
			file->store_buffer(reinterpret_cast<const uint8_t *>(long_text.ptr()), length);
		}
	}
	if (p_err || flush_stdout_on_print) {
		file->flush();
	}
}

CompositeLogger::~CompositeLogger() {
	for (int i = 0; i < loggers.size(); ++i) {
		memdelete(loggers[i]);
	}
}

void CompositeLogger::add_logger(Logger *p_logger) { loggers.push_back(p_logger); }

void CompositeLogger::logv(const char *p_format, va_list p_args, bool p_err) {
	if (!should_log(p_err)) {
		return;
	}
	for (int i = 0; i < loggers.size(); ++i) {
		// Each logger reads the arguments from the start.
		va_list args;
		va_copy(args, p_args);
		loggers[i]->logv(p_format, args, p_err);
		va_end(args);
	}
}

void CompositeLogger::log_error(
		const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) {
	if (!should_log(true)) {
		return;
	}
	for (int i = 0; i < loggers.size(); ++i) {
		loggers[i]->log_error(p_function, p_file, p_line, p_code, p_rationale, p_type);
	}
}
