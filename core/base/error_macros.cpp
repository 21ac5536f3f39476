/*
 * Turns failed checks and messages into reports and hands them out. The functions that take an
 * ErrorSite shorten the compiler's signature with FunctionName, the others take a name as it is,
 * and all of them end in err_print_error. There PeerReports decides whether the report is told at
 * all; if so, tell gives it to the OS's printer, or to stderr while there is no OS object, and
 * then to the handlers. Names and converted strings are temporaries that live only until the call
 * returns, so a handler must copy what it wants to keep.
 */
#include "core/base/error_macros.h"

#include "core/base/global_lock.h"
#include "core/base/peer_reports.h"
#include "core/engine/os.h"
#include "core/text/ustring.h"

#include <cstdio>
#include <string_view>

static ErrorHandlerList *error_handler_list = nullptr;

void add_error_handler(ErrorHandlerList *p_handler) {
	GlobalLockGuard guard;
	p_handler->next = error_handler_list;
	error_handler_list = p_handler;
}

// Walks the links rather than the nodes, so that the head of the list and a node in the middle are
// unhooked in the same way. A handler that isn't in the list changes nothing.
void remove_error_handler(const ErrorHandlerList *p_handler) {
	GlobalLockGuard guard;
	for (ErrorHandlerList **link = &error_handler_list; *link; link = &(*link)->next) {
		if (*link == p_handler) {
			*link = p_handler->next;
			return;
		}
	}
}

static void tell(const char *p_function, const char *p_file, int p_line, const char *p_error, const char *p_message, ErrorType p_type,
		bool p_notify) {
	// Compilers that are called from a build folder name the source by its way out of there.
	while (p_file[0] == '.' && p_file[1] == '.' && p_file[2] == '/') {
		// "../../core/a.cpp" becomes "core/a.cpp"; only leading steps are cut.
		p_file += 3;
	}
	if (OS::get_singleton()) {
		OS::get_singleton()->print_error(p_function, p_file, p_line, p_error, p_message, p_type);
	} else {
		fprintf(stderr, "%s: %s\n   At: %s:%i:%s()\n", p_error, p_message, p_file, p_line, p_function);
	}

	// Taken after printing, so the lock doesn't order the printed texts of several threads. It is
	// recursive: a handler may add or remove handlers on this thread. One added meanwhile goes to
	// the front and first hears the next report.
	GlobalLockGuard guard;
	for (ErrorHandlerList *handler = error_handler_list; handler;) {
		// A handler may remove itself.
		ErrorHandlerList *next = handler->next;
		handler->errfunc(handler->userdata, p_function, p_file, p_line, p_error, p_message, p_type, p_notify);
		handler = next;
	}
}

void err_print_error(const char *p_function, const char *p_file, int p_line, const char *p_error, const char *p_message, ErrorType p_type,
		bool p_notify) {
	// Has no value yet: may_tell must set it whenever it returns true, because it is read right
	// after that.
	int64_t left_out;
	if (!PeerReports::may_tell(p_file, p_line, left_out)) {
		return;
	}
	if (left_out > 0) {
		char text[100];
		snprintf(text, sizeof(text), "%lld reports like the next one were left out.", (long long)left_out);
		// Goes straight to tell, so that the notice isn't itself put before may_tell. It names the
		// same place as the report that follows it.
		tell(p_function, p_file, p_line, text, "", ERROR_TYPE_WARNING, p_notify);
	}
	tell(p_function, p_file, p_line, p_error, p_message, p_type, p_notify);
}

void err_print_error_without_message(
		const char *p_function, const char *p_file, int p_line, const char *p_error, ErrorType p_type, bool p_notify) {
	err_print_error(p_function, p_file, p_line, p_error, "", p_type, p_notify);
}

void err_print_error_with_string_message(const char *p_function, const char *p_file, int p_line, const char *p_error,
		const String &p_message, ErrorType p_type, bool p_notify) {
	err_print_error(p_function, p_file, p_line, p_error, p_message.utf8().get_data(), p_type, p_notify);
}

void err_print_error_with_string_error(
		const char *p_function, const char *p_file, int p_line, const String &p_error, ErrorType p_type, bool p_notify) {
	err_print_error(p_function, p_file, p_line, p_error.utf8().get_data(), "", p_type, p_notify);
}

void err_print_index_error(const char *p_function, const char *p_file, int p_line, int64_t p_index, int64_t p_size,
		const char *p_index_text, const char *p_size_text, const char *p_message, bool p_fatal) {
	char error[512];
	// Index 5 with size 3 gives "Index i = 5 is out of bounds (size = 3)." for the texts "i" and
	// "size". Longer texts are cut at 511 characters. p_fatal changes only the beginning of the
	// text; the type stays ERROR_TYPE_ERROR.
	snprintf(error, sizeof(error), "%sIndex %s = %lld is out of bounds (%s = %lld).", p_fatal ? "FATAL: " : "", p_index_text,
			(long long)p_index, p_size_text, (long long)p_size);
	err_print_error(p_function, p_file, p_line, error, p_message);
}

void err_print_index_error_with_string_message(const char *p_function, const char *p_file, int p_line, int64_t p_index, int64_t p_size,
		const char *p_index_text, const char *p_size_text, const String &p_message, bool p_fatal) {
	err_print_index_error(p_function, p_file, p_line, p_index, p_size, p_index_text, p_size_text, p_message.utf8().get_data(), p_fatal);
}

namespace {

// "static Error CowData<T>::resize(int) [with T = Variant]" becomes "CowData::resize".
class FunctionName {
	char text[128];

public:
	explicit FunctionName(const char *p_signature) {
		std::string_view signature = p_signature;
		// A lambda reports as the function around it; compilers spell lambdas and unnamed namespaces differently.
		for (const char *lambda : { "::<lambda", "::(anonymous class)", "::(lambda at" }) {
			// When a spelling isn't found, find returns npos and the whole signature stays.
			signature = signature.substr(0, signature.find(lambda));
		}
		constexpr std::string_view unnamed = "(anonymous namespace)";

		// The arguments begin at the first parenthesis outside template arguments.
		size_t out = 0;
		const auto add = [&](char p_char) {
			// Keeps the last byte for the terminating zero; a longer name is cut at 127
			// characters.
			if (out < sizeof(text) - 1) {
				text[out++] = p_char;
			}
		};
		// In the example above, "static" and "Error" are each dropped at the space after them,
		// "<T>" is skipped at depth 1, and the parenthesis after "resize" ends the name.
		int depth = 0;
		for (size_t i = 0; i < signature.size(); ++i) {
			const char c = signature[i];
			if (signature.substr(i).starts_with("operator")) {
				// The rest of an operator's name is copied unread, since "operator<" would upset
				// the depth and the space in "operator bool" would drop what came before. For
				// "operator()(int)" the search starts one further on, so it finds the second
				// opening parenthesis and keeps "operator()".
				const size_t end = signature.find('(', i + 8 + (signature.substr(i + 8).starts_with("()") ? 1 : 0));
				for (; i < signature.size() && i < end; ++i) {
					add(signature[i]);
				}
				break;
			}
			if (c == '<') {
				++depth;
			} else if (c == '>') {
				--depth;
			} else if (depth == 0) {
				if (signature.substr(i).starts_with(unnamed)) {
					for (const char letter : std::string_view("{anonymous}")) {
						add(letter);
					}
					// The loop's own step adds the last one. Without this case the parenthesis of
					// the unnamed namespace would be taken for the start of the arguments.
					i += unnamed.size() - 1;
					continue;
				}
				if (c == '(') {
					break;
				}
				if (c == ' ' || c == '*' || c == '&') {
					// What was collected so far belonged to the return type or a specifier, so the
					// name starts again.
					out = 0;
				} else {
					add(c);
				}
			}
		}
		text[out] = 0;
	}
	const char *get() const { return text; }
};

}

void err_check_failed(const ErrorSite &p_site, const char *p_error) {
	err_print_error(FunctionName(p_site.function).get(), p_site.file, p_site.line, p_error, "");
}

void err_check_failed(const ErrorSite &p_site, const char *p_error, const char *p_message) {
	err_print_error(FunctionName(p_site.function).get(), p_site.file, p_site.line, p_error, p_message);
}

void err_check_failed(const ErrorSite &p_site, const char *p_error, const String &p_message) {
	err_print_error_with_string_message(FunctionName(p_site.function).get(), p_site.file, p_site.line, p_error, p_message);
}

void err_index_failed(
		const ErrorSite &p_site, int64_t p_index, int64_t p_size, const char *p_index_text, const char *p_size_text, bool p_fatal) {
	err_index_failed(p_site, p_index, p_size, p_index_text, p_size_text, p_fatal, "");
}

void err_index_failed(const ErrorSite &p_site, int64_t p_index, int64_t p_size, const char *p_index_text, const char *p_size_text,
		bool p_fatal, const char *p_message) {
	err_print_index_error(
			FunctionName(p_site.function).get(), p_site.file, p_site.line, p_index, p_size, p_index_text, p_size_text, p_message, p_fatal);
}

void err_index_failed(const ErrorSite &p_site, int64_t p_index, int64_t p_size, const char *p_index_text, const char *p_size_text,
		bool p_fatal, const String &p_message) {
	err_index_failed(p_site, p_index, p_size, p_index_text, p_size_text, p_fatal, p_message.utf8().get_data());
}

void err_print_message(const ErrorSite &p_site, const char *p_message, ErrorType p_type) {
	err_print_error(FunctionName(p_site.function).get(), p_site.file, p_site.line, p_message, "", p_type);
}

void err_print_message(const ErrorSite &p_site, const String &p_message, ErrorType p_type) {
	err_print_error_with_string_error(FunctionName(p_site.function).get(), p_site.file, p_site.line, p_message, p_type);
}
