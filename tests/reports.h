// Collects what the error macros report while it lives.
//
//	Reports reports;
//	EXPECT_EQ(value.broken_call(), 0);
//	EXPECT_EQ(reports.take(), "Type::broken_call: Condition \"...\" is true. Returned: 0: the message");
#pragma once

#include "core/base/error_macros.h"
#include "core/text/print_string.h"

#include <string>

class Reports {
	ErrorHandlerList _handler;
	std::string _text;

	static void _add(
			void *p_userdata, const char *p_function, const char *, int, const char *p_error, const char *p_message, ErrorType, bool) {
		std::string &text = static_cast<Reports *>(p_userdata)->_text;
		text += (text.empty() ? "" : "\n") + std::string(p_function) + ": " + p_error + (*p_message ? ": " : "") + p_message;
	}

public:
	Reports() {
		_handler.errfunc = _add;
		_handler.userdata = this;
		add_error_handler(&_handler);
	}
	~Reports() { remove_error_handler(&_handler); }
	Reports(const Reports &) = delete;
	Reports &operator=(const Reports &) = delete;

	// Everything since the last call, a line each; empty when nothing was reported.
	std::string take() { return std::exchange(_text, std::string()); }
	bool empty() const { return _text.empty(); }
	bool has(const char *p_part) const { return _text.find(p_part) != std::string::npos; }
};

// Keeps expected reports and lines off the console while it lives.
class Silence {
	const bool _print_line = std::exchange(print_line_enabled, false);
	const bool _print_error = std::exchange(print_error_enabled, false);

public:
	Silence() = default;
	~Silence() {
		print_line_enabled = _print_line;
		print_error_enabled = _print_error;
	}
	Silence(const Silence &) = delete;
	Silence &operator=(const Silence &) = delete;
};
