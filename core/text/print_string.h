// Lines for people: to the OS's output, then to every registered handler (a remote debugger, a console in the scene).
#pragma once

#include "core/text/ustring.h"

// Cleared at start-up by the project's settings or the command line. The loggers read them too.
extern bool print_line_enabled;
extern bool print_error_enabled;

using PrintHandlerFunc = void (*)(void *p_user_data, const String &p_text, bool p_error);

// A node of the list of handlers. Its owner keeps it alive while it is registered.
struct PrintHandler {
	PrintHandlerFunc callback = nullptr;
	void *user_data = nullptr;
	PrintHandler *next = nullptr;
};

// The handler added last is called first. Handlers run under the engine-wide global lock.
void add_print_handler(PrintHandler *p_handler);
void remove_print_handler(const PrintHandler *p_handler);

void print_line(String p_text);
void print_error(String p_text);
// Printed only when verbose output was asked for.
void print_verbose(String p_text);
