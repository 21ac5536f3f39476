// Precondition checks and the one place where failures are reported.
//
// A check tests its condition, reports its own source text, and leaves the function. An optional last argument, a
// `const char *` or a `String`, is the detail message; it is only evaluated when the check fails.
//
//	FAIL_IF(p_size < 0);                                  return
//	FAIL_IF_V(p_size < 0, ERR_INVALID_PARAMETER);         return a value
//	FAIL_IF_V(p_size < 0, ERR_INVALID_PARAMETER, "...");  the same with a message
//	FAIL_NULL, FAIL_INDEX, FAIL_NOW and their _V forms    null pointer, index outside 0 .. size - 1, unconditional
//	CONTINUE_IF, BREAK_IF                                 in loops
//	CRASH_IF, CRASH_INDEX, CRASH_NOW                      for what only a fault of the program itself can break
//	PRINT_ERROR, PRINT_WARNING                            a message of one's own
//
// Projects and tools know the reported texts, so the text of a check stays: its condition, the names in it and the value that it
// returns, and with them the function around it. That is why some checks have a local variable or an odd name of their own. Where
// the code says it better now, the check tells the text that it has always had:
//
//	FAIL_AS("Condition \"!p_exists\" is true.", !_find_point(p_id, point));
//	FAIL_AS_V("Condition \"!mem\" is true. Returned: failptr", !mem, nullptr, "...");
#pragma once

#include "core/base/error_list.h"
#include "core/base/typedefs.h"

class String;

enum ErrorType : int {
	ERROR_TYPE_DEFAULT,
	ERROR_TYPE_LOG,
	ERROR_TYPE_WARNING,
	ERROR_TYPE_ERROR,
	ERROR_TYPE_FATAL,
};

using ErrorHandlerFunc = void (*)(void *p_userdata, const char *p_function, const char *p_file, int p_line, const char *p_error,
		const char *p_message, ErrorType p_type, bool p_notify);

// A node of the list of handlers. Its owner keeps it alive while it is registered.
struct ErrorHandlerList {
	ErrorHandlerFunc errfunc = nullptr;
	void *userdata = nullptr;
	ErrorHandlerList *next = nullptr;
};

// The handler added last is called first. Handlers run under the engine-wide global lock.
void add_error_handler(ErrorHandlerList *p_handler);
void remove_error_handler(const ErrorHandlerList *p_handler);

// Every report ends here: the OS's printer first, then the handlers. Texts are UTF-8 and never null.
void err_print_error(const char *p_function, const char *p_file, int p_line, const char *p_error, const char *p_message,
		ErrorType p_type = ERROR_TYPE_ERROR, bool p_notify = true);
void err_print_error_without_message(const char *p_function, const char *p_file, int p_line, const char *p_error,
		ErrorType p_type = ERROR_TYPE_ERROR, bool p_notify = true);
void err_print_error_with_string_message(const char *p_function, const char *p_file, int p_line, const char *p_error,
		const String &p_message, ErrorType p_type = ERROR_TYPE_ERROR, bool p_notify = true);
void err_print_error_with_string_error(const char *p_function, const char *p_file, int p_line, const String &p_error,
		ErrorType p_type = ERROR_TYPE_ERROR, bool p_notify = true);
void err_print_index_error(const char *p_function, const char *p_file, int p_line, int64_t p_index, int64_t p_size,
		const char *p_index_text, const char *p_size_text, const char *p_message = "", bool p_fatal = false);
void err_print_index_error_with_string_message(const char *p_function, const char *p_file, int p_line, int64_t p_index, int64_t p_size,
		const char *p_index_text, const char *p_size_text, const String &p_message, bool p_fatal = false);

// What the checks below expand to: kept out of line so that a check costs its caller a compare and a jump.
// `function` is the compiler's full signature; the report shows only the qualified name.
struct ErrorSite {
	const char *function;
	const char *file;
	int line;
};

NEVER_INLINE void err_check_failed(const ErrorSite &p_site, const char *p_error);
NEVER_INLINE void err_check_failed(const ErrorSite &p_site, const char *p_error, const char *p_message);
NEVER_INLINE void err_check_failed(const ErrorSite &p_site, const char *p_error, const String &p_message);
NEVER_INLINE void err_index_failed(
		const ErrorSite &p_site, int64_t p_index, int64_t p_size, const char *p_index_text, const char *p_size_text, bool p_fatal);
NEVER_INLINE void err_index_failed(const ErrorSite &p_site, int64_t p_index, int64_t p_size, const char *p_index_text,
		const char *p_size_text, bool p_fatal, const char *p_message);
NEVER_INLINE void err_index_failed(const ErrorSite &p_site, int64_t p_index, int64_t p_size, const char *p_index_text,
		const char *p_size_text, bool p_fatal, const String &p_message);
NEVER_INLINE void err_print_message(const ErrorSite &p_site, const char *p_message, ErrorType p_type);
NEVER_INLINE void err_print_message(const ErrorSite &p_site, const String &p_message, ErrorType p_type);

#define ERROR_SITE (ErrorSite{ __PRETTY_FUNCTION__, __FILE__, __LINE__ })

// The action may also be `continue` or `break`, so there is no loop around it.
#define LEAVE_IF(m_text, m_condition, m_action, ...)                                                                                       \
	if (unlikely(m_condition)) {                                                                                                           \
		err_check_failed(ERROR_SITE, m_text __VA_OPT__(, ) __VA_ARGS__);                                                                   \
		m_action;                                                                                                                          \
	} else                                                                                                                                 \
		((void)0)

#define LEAVE_IF_OUTSIDE(m_index, m_size, m_fatal, m_action, ...)                                                                          \
	do {                                                                                                                                   \
		const int64_t checked_index = (m_index), checked_size = (m_size);                                                                  \
		if (unlikely(checked_index < 0 || checked_index >= checked_size)) {                                                                \
			err_index_failed(ERROR_SITE, checked_index, checked_size, #m_index, #m_size, m_fatal __VA_OPT__(, ) __VA_ARGS__);              \
			m_action;                                                                                                                      \
		}                                                                                                                                  \
	} while (0)

#define FAIL_AS(m_text, m_condition, ...) LEAVE_IF(m_text, m_condition, return, __VA_ARGS__)
#define FAIL_AS_V(m_text, m_condition, m_value, ...) LEAVE_IF(m_text, m_condition, return m_value, __VA_ARGS__)

#define FAIL_IF(m_condition, ...) FAIL_AS("Condition \"" #m_condition "\" is true.", m_condition, __VA_ARGS__)
#define FAIL_IF_V(m_condition, m_value, ...)                                                                                               \
	FAIL_AS_V("Condition \"" #m_condition "\" is true. Returned: " #m_value, m_condition, m_value, __VA_ARGS__)

#define FAIL_NULL(m_pointer, ...) FAIL_AS("Parameter \"" #m_pointer "\" is null.", (m_pointer) == nullptr, __VA_ARGS__)
#define FAIL_NULL_V(m_pointer, m_value, ...)                                                                                               \
	FAIL_AS_V("Parameter \"" #m_pointer "\" is null.", (m_pointer) == nullptr, m_value, __VA_ARGS__)

#define FAIL_INDEX(m_index, m_size, ...) LEAVE_IF_OUTSIDE(m_index, m_size, false, return, __VA_ARGS__)
#define FAIL_INDEX_V(m_index, m_size, m_value, ...) LEAVE_IF_OUTSIDE(m_index, m_size, false, return m_value, __VA_ARGS__)

#define FAIL_NOW(...) FAIL_AS("Method failed.", true, __VA_ARGS__)
#define FAIL_NOW_V(m_value, ...) FAIL_AS_V("Method failed. Returning: " #m_value, true, m_value, __VA_ARGS__)

#define CONTINUE_IF(m_condition, ...) LEAVE_IF("Condition \"" #m_condition "\" is true. Continuing.", m_condition, continue, __VA_ARGS__)
#define BREAK_IF(m_condition, ...) LEAVE_IF("Condition \"" #m_condition "\" is true. Breaking.", m_condition, break, __VA_ARGS__)

#define CRASH_IF(m_condition, ...) LEAVE_IF("FATAL: Condition \"" #m_condition "\" is true.", m_condition, __builtin_trap(), __VA_ARGS__)
#define CRASH_INDEX(m_index, m_size, ...) LEAVE_IF_OUTSIDE(m_index, m_size, true, __builtin_trap(), __VA_ARGS__)
#define CRASH_NOW(...) LEAVE_IF("FATAL: Method failed.", true, __builtin_trap(), __VA_ARGS__)

#define PRINT_ERROR(m_message) err_print_message(ERROR_SITE, m_message, ERROR_TYPE_ERROR)
#define PRINT_WARNING(m_message) err_print_message(ERROR_SITE, m_message, ERROR_TYPE_WARNING)
#define WARN_DEPRECATED PRINT_WARNING("This method has been deprecated and will be removed in the future.")
