// The platform as the engine sees it: output, time, processes, windows and the machine's facts. One instance, made by the
// program's entry before anything else.
#pragma once

#include "core/error_macros.h"
#include "core/ustring.h"

class OS {
	static OS *singleton;

public:
	static OS *get_singleton() { return singleton; }

	void print(const char *p_format, ...) __attribute__((format(printf, 2, 3)));
	void printerr(const char *p_format, ...) __attribute__((format(printf, 2, 3)));
	void print_error(const char *p_function, const char *p_file, int p_line, const char *p_code, const char *p_rationale, ErrorType p_type);

	OS();
	virtual ~OS();
};
