// Where printed lines and error reports go. The OS owns one `CompositeLogger`, which passes everything on to the console, the
// log file and whatever else was added.
//
// Texts are UTF-8. Loggers may be called from any thread.
#pragma once

#include "core/base/error_macros.h"
#include "core/base/mutex.h"
#include "core/text/ustring.h"

#include <cstdarg>

class FileAccess;

class Logger {
protected:
	// Whether lines (or errors) were switched off for the whole process.
	static bool should_log(bool p_err);

public:
	static void set_flush_stdout_on_print(bool p_enable);

	virtual void logv(const char *p_format, va_list p_args, bool p_err) __attribute__((format(printf, 2, 0))) = 0;
	// Writes the kind and the detail in one line, the place in a second one.
	virtual void log_error(
			const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type);
	void logf(const char *p_format, ...) __attribute__((format(printf, 2, 3)));
	void logf_error(const char *p_format, ...) __attribute__((format(printf, 2, 3)));

	virtual ~Logger() {}
};

// Standard output for lines, standard error for errors.
class StdLogger : public Logger {
public:
	void logv(const char *p_format, va_list p_args, bool p_err) override __attribute__((format(printf, 2, 0)));
};

// One file a run; the files of earlier runs are kept beside it, named after the time of the run that replaced them.
class RotatedFileLogger : public Logger {
	static constexpr uint64_t MAX_FILE_SIZE = 10 * 1024 * 1024;
	// Once one log has grown beyond that, no file is logged to any more.
	static bool file_too_big;

	const String base_path;
	const int max_files;
	// Null when the file could not be opened.
	FileAccess *file = nullptr;
	Mutex mutex;

	void _rotate_file();
	void _clear_old_backups();

public:
	// `p_max_files` counts the current file too.
	RotatedFileLogger(const String &p_base_path, int p_max_files = 10);
	~RotatedFileLogger();
	void logv(const char *p_format, va_list p_args, bool p_err) override __attribute__((format(printf, 2, 0)));
};

// Passes everything on to the loggers that it owns.
class CompositeLogger : public Logger {
	Vector<Logger *> loggers;

public:
	explicit CompositeLogger(const Vector<Logger *> &p_loggers) : loggers(p_loggers) {}
	~CompositeLogger();
	void add_logger(Logger *p_logger);
	void logv(const char *p_format, va_list p_args, bool p_err) override __attribute__((format(printf, 2, 0)));
	void log_error(
			const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) override;
};
