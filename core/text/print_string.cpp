/*
 * Sends lines to the OS and then through a linked list of handlers, whose nodes belong to their
 * callers. Adding, removing and walking hold the global lock, callbacks included, so a handler
 * that prints starts a nested walk on the same thread. Each walk is listed while it runs, so that
 * a removal can correct it.
 */
#include "core/text/print_string.h"

#include "core/base/global_lock.h"
#include "core/engine/os.h"

bool print_line_enabled = true;
bool print_error_enabled = true;

static PrintHandler *print_handler_list = nullptr;

// A walk over the handlers that is under way, innermost first. A handler may print, and may remove itself or others.
struct HandlerWalk {
	PrintHandler *next;
	HandlerWalk *outer;
};
static HandlerWalk *handler_walks = nullptr;

void add_print_handler(PrintHandler *p_handler) {
	GlobalLockGuard guard;
	// Goes in at the head, so walks already under way don't reach it.
	p_handler->next = print_handler_list;
	print_handler_list = p_handler;
}

void remove_print_handler(const PrintHandler *p_handler) {
	GlobalLockGuard guard;
	PrintHandler **link = &print_handler_list;
	while (*link && *link != p_handler) {
		link = &(*link)->next;
	}
	const PrintHandler *l = *link;
	FAIL_IF(l == 0);
	*link = l->next;
	// If a handler removes the one after it, the walk would go on to a node that its owner may
	// have freed.
	for (HandlerWalk *walk = handler_walks; walk; walk = walk->outer) {
		if (walk->next == l) {
			walk->next = l->next;
		}
	}
}

static void _call_handlers(const String &p_text, bool p_error) {
	GlobalLockGuard guard;
	HandlerWalk walk{ print_handler_list, handler_walks };
	handler_walks = &walk;
	while (PrintHandler *handler = walk.next) {
		// Moved on before the call, since the handler may remove itself.
		walk.next = handler->next;
		handler->callback(handler->user_data, p_text, p_error);
	}
	handler_walks = walk.outer;
}

void print_line(String p_text) {
	if (print_line_enabled) {
		if (OS *os = OS::get_singleton()) {
			os->print("%s\n", p_text.utf8().get_data());
		}
		_call_handlers(p_text, false);
	}
}

void print_error(String p_text) {
	if (print_error_enabled) {
		if (OS *os = OS::get_singleton()) {
			os->printerr("%s\n", p_text.utf8().get_data());
		}
		_call_handlers(p_text, true);
	}
}

void print_verbose(String p_text) {
	if (OS::get_singleton() && OS::get_singleton()->is_stdout_verbose()) {
		print_line(p_text);
	}
}
