#include "platform/windows/windows_terminal_logger.h"

#include <iterator>
#include <unistd.h>

void WindowsTerminalLogger::log_error(
		const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) {
	static constexpr struct {
		const char *name;
		// In the terminal's own numbers: grey, yellow, red.
		int color;
		// Of what stands before the place.
		int label_width;
	} KINDS[] = { { "DEFAULT", 90, 14 }, { "LOG", 90, 14 }, { "WARNING", 33, 9 }, { "ERROR", 31, 7 }, { "FATAL", 31, 14 } };
	if (!isatty(STDERR_FILENO) || size_t(p_type) >= std::size(KINDS)) {
		StdLogger::log_error(p_function, p_file, p_line, p_code, p_rationale, p_type);
		return;
	}
	const auto &kind = KINDS[p_type];
	const bool has_message = p_rationale && p_rationale[0];
	// In one piece: other threads print, too.
	logf_error("\x1b[1;%dm%s: %s%s\x1b[0;1m%s\n\x1b[0;%dm%*s \x1b[0m%s:%i\n", kind.color, kind.name, has_message ? "" : p_function,
			has_message ? "" : ": ", has_message ? p_rationale : p_code, kind.color, kind.label_width - 1, "At:", p_file, p_line);
}
