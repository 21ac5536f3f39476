// The area of the program that a report is about, for tools that sort reports. What is reported on this thread while one of these
// exists belongs to its area:
//
//	const ErrorCategory category(ErrorCategory::SCRIPT);
//	err_print_error(...);
#pragma once

class ErrorCategory {
	static inline constinit thread_local int _current = 1;
	const int outer;

public:
	// Tools know these numbers.
	enum Area : int {
		GENERAL = 1,
		SCRIPT = 9,
	};

	explicit ErrorCategory(Area p_area) : outer(_current) { _current = p_area; }
	~ErrorCategory() { _current = outer; }
	ErrorCategory(const ErrorCategory &) = delete;
	ErrorCategory &operator=(const ErrorCategory &) = delete;

	static int get_current() { return _current; }
};
