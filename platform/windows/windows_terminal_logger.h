// The console: lines as they are, error reports in the colour of their kind. Where nobody looks at a terminal, they take the plain
// form.
#pragma once

#include "core/files/logger.h"

class WindowsTerminalLogger : public StdLogger {
public:
	void log_error(
			const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type) override;
};
