/*
 * Formats messages and errors and writes them to the standard streams or hands them to several
 * loggers. The variadic functions and the basic `log_error` all end in the virtual `logv`, so a
 * new target has to supply little more than that. Output is gated by two global switches, one for
 * errors and one for ordinary lines, which are tested again at each level because a logger can be
 * called directly.
 */
#include "core/io/logger.h"

#include "core/print_string.h"

#include <atomic>
#include <cstdio>

static std::atomic<bool> flush_stdout_on_print = true;

bool Logger::should_log(bool p_err) { return p_err ? print_error_enabled : print_line_enabled; }

void Logger::set_flush_stdout_on_print(bool p_enable) { flush_stdout_on_print = p_enable; }

bool Logger::is_flush_stdout_on_print() { return flush_stdout_on_print; }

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
		// The message is still written, under the "**ERROR**" set above.
		default: PRINT_ERROR("Unknown error type"); break;
	}
	// The explanation is the headline when there is one; otherwise the failed code is. Both go in
	// as arguments, so a percent sign in them is not read as a format.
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
		// Flushing keeps lines from being lost in the buffer if the process crashes, at a cost for
		// each print.
		if (flush_stdout_on_print) {
			fflush(stdout);
		}
	}
}

CompositeLogger::~CompositeLogger() {
	for (int i = 0; i < loggers.size(); ++i) {
		// The loggers are owned from `add_logger` on, so the same one must not be added twice or
		// deleted elsewhere.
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

// Forwards the separate parts, not finished text, so that a logger with its own `log_error` can
// lay them out its own way.
void CompositeLogger::log_error(
		const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) {
	if (!should_log(true)) {
		return;
	}
	for (int i = 0; i < loggers.size(); ++i) {
		loggers[i]->log_error(p_function, p_file, p_line, p_code, p_rationale, p_type);
	}
}
