// What the project prints and reports, on its way to the editor.
#include "core/base/error_category.h"
#include "core/base/thread.h"
#include "core/engine/os.h"
#include "scene/debugger/script_debugger_remote.h"

bool ScriptDebuggerRemote::_is_heard() const { return link.is_connected() && !(Thread::is_main_thread() && sending); }

// Printing and reports share the clock but not the counts: whoever finds the second over clears its own.
bool ScriptDebuggerRemote::_is_window_over() {
	const uint64_t now = OS::get_singleton()->get_ticks_usec() / 1000;
	window_elapsed_msec += now - std::exchange(window_last_msec, now);
	if (window_elapsed_msec <= 1000) {
		return false;
	}
	window_elapsed_msec = 0;
	return true;
}

void ScriptDebuggerRemote::_forward_print(void *p_self, const String &p_text, bool p_is_error) {
	ScriptDebuggerRemote *self = static_cast<ScriptDebuggerRemote *>(p_self);
	const MutexLock lock(self->queue_mutex);
	if (self->_is_window_over()) {
		self->chars_this_window = 0;
	}
	const int allowed = CLAMP(self->max_chars_per_second - self->chars_this_window, 0, p_text.length());
	if (allowed == 0 && !p_text.empty()) {
		return;
	}
	self->chars_this_window += allowed;
	if (!self->_is_heard()) {
		return;
	}
	const String text = p_text.substr(0, allowed);
	if (self->chars_this_window < self->max_chars_per_second) {
		self->pending_output.push_back({ text, p_is_error });
	} else {
		self->pending_output.push_back({ text + "[...]", p_is_error });
		self->pending_output.push_back({ "[output overflow, print less text!]", true });
	}
}

void ScriptDebuggerRemote::_forward_error(void *p_self, const char *p_function, const char *p_file, int p_line, const char *p_error,
		const char *p_message, ErrorType p_type, bool p_notify) {
	Vector<ScriptLanguage::StackInfo> stack;
	for (int i = 0; i < ScriptServer::get_language_count() && stack.empty(); ++i) {
		stack = ScriptServer::get_language(i)->debug_get_current_stack_info();
	}
	OutputError error;
	error.function = String::utf8(p_function);
	error.file = String::utf8(p_file);
	error.line = p_line;
	error.category = ErrorCategory::get_current();
	error.error_text = String::utf8(p_error);
	error.description = String::utf8(p_message);
	error.is_warning = p_type == ERROR_TYPE_WARNING;
	static_cast<ScriptDebuggerRemote *>(p_self)->_queue_error(std::move(error), stack);
}

void ScriptDebuggerRemote::send_error(const String &p_func, const String &p_file, int p_line, const String &p_err, const String &p_descr,
		ErrorType p_type, const Vector<ScriptLanguage::StackInfo> &p_stack_info) {
	OutputError error;
	error.function = p_func;
	error.file = p_file;
	error.line = p_line;
	error.category = ErrorCategory::get_current();
	error.error_text = p_err;
	error.description = p_descr;
	error.is_warning = p_type == ERROR_TYPE_WARNING;
	_queue_error(std::move(error), p_stack_info);
}

void ScriptDebuggerRemote::_queue_error(OutputError p_error, const Vector<ScriptLanguage::StackInfo> &p_stack) {
	for (const ScriptLanguage::StackInfo &level : p_stack) {
		p_error.call_stack.push_back(level.file);
		p_error.call_stack.push_back(level.func);
		p_error.call_stack.push_back(level.line);
	}
	p_error.msec = uint32_t(OS::get_singleton()->get_ticks_msec());
	const MutexLock lock(queue_mutex);
	if (_is_window_over()) {
		error_budget.count = 0;
		warning_budget.count = 0;
	}
	ReportBudget &budget = p_error.is_warning ? warning_budget : error_budget;
	++budget.count;
	if (!_is_heard()) {
		return;
	}
	if (budget.count <= budget.max_per_second) {
		pending_errors.push_back(std::move(p_error));
	} else if (budget.count == budget.max_per_second + 1) {
		budget.is_notice_due = true;
	}
}

void ScriptDebuggerRemote::send_message(const String &p_message, const Array &p_args) {
	const MutexLock lock(queue_mutex);
	if (!_is_heard()) {
		return;
	}
	if (pending_messages.size() < max_messages_per_frame) {
		pending_messages.push_back({ p_message, p_args.duplicate() });
	} else {
		++messages_dropped;
	}
}

void ScriptDebuggerRemote::_flush_output() {
	List<OutputString> output;
	List<Message> messages;
	List<OutputError> errors;
	{
		const MutexLock lock(queue_mutex);
		if (messages_dropped > 0) {
			pending_messages.push_back({ "Too many messages! " + itos(messages_dropped) + " messages were dropped.", Array() });
			messages_dropped = 0;
		}
		const auto add_notice = [this](ReportBudget &r_budget, const char *p_error, const char *p_description, bool p_is_warning) {
			if (std::exchange(r_budget.is_notice_due, false)) {
				OutputError notice;
				notice.msec = uint32_t(OS::get_singleton()->get_ticks_msec());
				notice.error_text = p_error;
				notice.description = p_description;
				notice.is_warning = p_is_warning;
				pending_errors.push_back(std::move(notice));
			}
		};
		add_notice(error_budget, "TOO_MANY_ERRORS", "Too many errors! Ignoring errors for up to 1 second.", false);
		add_notice(warning_budget, "TOO_MANY_WARNINGS", "Too many warnings! Ignoring warnings for up to 1 second.", true);
		SWAP(output, pending_output);
		SWAP(messages, pending_messages);
		SWAP(errors, pending_errors);
	}
	if (link.is_behind()) {
		return;
	}

	sending = true;
	if (!output.empty()) {
		Array lines;
		for (const OutputString &line : output) {
			lines.push_back(Array({ line.text, int(line.is_error) }));
		}
		link.send("output", lines);
	}
	for (const Message &message : messages) {
		link.send("message:" + message.name, message.args);
	}
	for (const OutputError &error : errors) {
		const uint32_t msec = error.msec;
		Array values;
		values.push_back(Array({ msec / 3600000, msec / 60000 % 60, msec / 1000 % 60, msec % 1000, error.function, error.file, error.line,
				error.category, error.error_text, error.description, error.is_warning }));
		values.push_back(error.call_stack.size());
		values.append_array(error.call_stack);
		link.send("error", values);
	}
	sending = false;
}
