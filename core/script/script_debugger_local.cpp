/*
 * Runs a command prompt on the console when a language stops in `debug`, and prints profiles. A
 * stepping command sets the lines left and the depth inherited from `ScriptDebugger`, then returns
 * so that the script goes on. `finish` also leaves a target function behind, and later calls of
 * `debug` step on without a prompt until it is reached. Profiling is separate: `profiling_start`
 * makes the buffer, `idle_poll` reports through it and `profiling_end` prints the accumulated
 * figures.
 */
#include "core/script/script_debugger_local.h"

#include "core/engine/main_loop.h"
#include "core/engine/os.h"
#include "core/text/print_string.h"

static const char *const HELP[] = {
	"Built-In Debugger command list:\n",
	"\tc,continue\t\t Continue execution.",
	"\tbt,backtrace\t\t Show stack trace (frames).",
	"\tfr,frame <frame>:\t Change current frame.",
	"\tlv,locals\t\t Show local variables for current frame.",
	"\tmv,members\t\t Show member variables for \"this\" in frame.",
	"\tgv,globals\t\t Show global variables.",
	"\tp,print <expr>\t\t Execute and print variable in expression.",
	"\ts,step\t\t\t Step to next line.",
	"\tn,next\t\t\t Next line.",
	"\tfin,finish\t\t Step out of current frame.",
	"\tbr,break [source:line]\t List all breakpoints or place a breakpoint.",
	"\tdelete [source:line]:\t Delete one/all breakpoints.",
	"\tset [key=value]:\t List all options, or set one.",
	"\tq,quit\t\t\t Quit application.",
};

static String _frame_line(ScriptLanguage *p_script, int p_frame, const char *p_marker) {
	return String(p_marker) + "Frame " + itos(p_frame) + " - " + p_script->debug_get_stack_level_source(p_frame) + ":" +
			itos(p_script->debug_get_stack_level_line(p_frame)) + " in function '" + p_script->debug_get_stack_level_function(p_frame) +
			"'";
}

ScriptDebuggerLocal::ScriptDebuggerLocal() {
	last_report = OS::get_singleton()->get_ticks_usec();
	// The option must exist from the start: `_set_option` accepts known keys only, and
	// `_print_variables` reads this one without checking that it was found.
	options["variable_prefix"] = "";
}

void ScriptDebuggerLocal::_print_break(ScriptLanguage *p_script, int p_frame) const {
	print_line("\nDebugger Break, Reason: '" + p_script->debug_get_error() + "'");
	print_line(_frame_line(p_script, p_frame, "*"));
	print_line("Enter \"help\" for assistance.");
}

// Walks both lists in step and stops at the shorter one. With the prefix `>`, a variable `x`
// holding the two lines `a` and `b` prints as `x:`, `>a`, `>b`; without a prefix the text follows
// `x: ` directly.
void ScriptDebuggerLocal::_print_variables(const List<String> &p_names, const List<Variant> &p_values) const {
	const String prefix = options.find("variable_prefix")->get();
	const List<Variant>::Element *value = p_values.front();
	for (const String &name : p_names) {
		if (!value) {
			break;
		}
		const String text = value->get();
		if (prefix.empty()) {
			print_line(name + ": " + text);
		} else {
			print_line(name + ":");
			for (const String &line : text.split("\n")) {
				print_line(prefix + line);
			}
		}
		value = value->next();
	}
}

void ScriptDebuggerLocal::_print_breakpoints() const {
	if (get_breakpoints().empty()) {
		print_line("No Breakpoints.");
		return;
	}
	print_line("Breakpoint(s): " + itos(get_breakpoints().size()));
	for (const auto &[line, sources] : get_breakpoints()) {
		// `front` is never null here, because `remove_breakpoint` drops a line along with its last
		// source.
		print_line("\t" + String(sources.front()->get()) + ":" + itos(line));
	}
}

void ScriptDebuggerLocal::_set_option(const String &p_argument) {
	const int separator = p_argument.find("=");
	if (separator < 0) {
		print_line("Error: Invalid set format. Use: set key=value");
		return;
	}
	// The first `=` splits, so the value may hold more of them: `variable_prefix=a=b` sets `a=b`.
	const String key = p_argument.left(separator);
	if (!options.has(key)) {
		print_line("Error: Unknown option " + key);
		return;
	}
	// A typed "\t" stands for a tab.
	options[key] = p_argument.right(separator + 1).replace("\\t", "\t");
}

bool ScriptDebuggerLocal::_parse_breakpoint(const String &p_text, String &r_source, int &r_line) const {
	// The last colon splits, since a source may hold colons itself: `a:b:12` has the source `a:b`.
	const int colon = p_text.rfind(":");
	if (colon < 0) {
		print_line("Error: Invalid breakpoint format. Expected [source:line]");
		return false;
	}
	r_source = breakpoint_find_source(p_text.left(colon).strip_edges());
	r_line = p_text.right(colon).strip_edges().to_int();
	return !r_source.empty();
}

// Looks outward from frame 0 for the nearest function with another name, so repeated frames of a
// recursion are passed over: with `leaf`, `leaf`, `main` the target is `main`. The target is known
// by its name alone; `debug` then steps on until frame 0 bears it.
bool ScriptDebuggerLocal::_finish_function(ScriptLanguage *p_script) {
	const String current = p_script->debug_get_stack_level_function(0);
	const int frames = p_script->debug_get_stack_level_count();
	for (int i = 0; i < frames; ++i) {
		target_function = p_script->debug_get_stack_level_function(i);
		if (target_function != current) {
			set_depth(0);
			set_lines_left(1);
			return true;
		}
	}
	print_line("Error: Reached last frame.");
	// Otherwise `debug` would take the leftover name for a `finish` still under way.
	target_function = "";
	return false;
}

void ScriptDebuggerLocal::_quit() {
	// The script runs on after the prompt returns, so breakpoints and stepping go first, or it
	// could stop again before the main loop quits.
	clear_breakpoints();
	set_depth(-1);
	set_lines_left(-1);
	MainLoop *main_loop = OS::get_singleton()->get_main_loop();
	if (main_loop && main_loop->has_method("quit")) {
		main_loop->call("quit", -1);
	}
}

void ScriptDebuggerLocal::debug(ScriptLanguage *p_script, bool p_can_continue, bool p_is_error_breakpoint) {
	// A `finish` is under way: a stop outside its target, whatever caused it, asks for one more
	// line and returns without a prompt.
	if (!target_function.empty()) {
		if (p_script->debug_get_stack_level_function(0) != target_function) {
			set_depth(0);
			set_lines_left(1);
			return;
		}
		target_function = "";
	}

	_print_break(p_script, 0);
	int current_frame = 0;
	const int total_frames = p_script->debug_get_stack_level_count();

	while (true) {
		OS::get_singleton()->print("debug> ");
		const String input = OS::get_singleton()->read_stdin_line();
		if (input.empty()) {
			// Standard input has ended, so nobody can ever continue from here.
			return;
		}
		const String line = input.strip_edges();
		const bool has_argument = line.find(" ") >= 0;
		// The argument is the text between the first space and the next, so it can't hold spaces
		// itself: of `set a=b c` only `a=b` counts.
		const String argument = line.get_slicec(' ', 1);

		// A bare Enter lands here and not in the case above, as its line break makes the input
		// non-empty.
		if (line.empty()) {
			_print_break(p_script, current_frame);
		} else if (line == "c" || line == "continue") {
			return;
		} else if (line == "bt" || line == "breakpoint") {
			for (int i = 0; i < total_frames; ++i) {
				print_line(_frame_line(p_script, i, i == current_frame ? "*" : " "));
			}
		} else if (line.begins_with("fr")) {
			if (has_argument) {
				const int frame = argument.to_int();
				if (frame < 0 || frame >= total_frames) {
					print_line("Error: Invalid frame.");
					continue;
				}
				current_frame = frame;
			}
			print_line(_frame_line(p_script, current_frame, "*"));
		} else if (line.begins_with("set")) {
			if (has_argument) {
				_set_option(argument);
			} else {
				for (const auto &[key, value] : options) {
					print_line("\t" + key + "=" + value);
				}
			}
		} else if (line == "lv" || line == "locals" || line == "gv" || line == "globals" || line == "mv" || line == "members") {
			List<String> names;
			List<Variant> values;
			// The condition above admits only names starting with `l`, `g` or `m`, so the first
			// letter is enough to choose.
			if (line[0] == 'l') {
				p_script->debug_get_stack_level_locals(current_frame, &names, &values);
			} else if (line[0] == 'g') {
				p_script->debug_get_globals(&names, &values);
			} else {
				p_script->debug_get_stack_level_members(current_frame, &names, &values);
			}
			_print_variables(names, values);
		} else if (line.begins_with("p")) {
			print_line(has_argument ? p_script->debug_parse_stack_level_expression(current_frame, argument) : "Usage: print <expre>");
		} else if (line == "s" || line == "step") {
			set_depth(-1);
			set_lines_left(1);
			return;
		} else if (line == "n" || line == "next") {
			// Unlike the -1 of `step`, depth 0 lets calls raise it, so the lines of a called
			// function run without a stop.
			set_depth(0);
			set_lines_left(1);
			return;
		} else if (line == "fin" || line == "finish") {
			if (_finish_function(p_script)) {
				return;
			}
		} else if (line.begins_with("br")) {
			String source;
			int source_line;
			if (!has_argument) {
				_print_breakpoints();
			} else if (_parse_breakpoint(argument, source, source_line)) {
				insert_breakpoint(source_line, source);
				print_line("Added breakpoint at " + source + ":" + itos(source_line));
			}
		} else if (line == "q" || line == "quit") {
			_quit();
			return;
		} else if (line.begins_with("delete")) {
			String source;
			int source_line;
			if (!has_argument) {
				clear_breakpoints();
			} else if (_parse_breakpoint(argument, source, source_line)) {
				remove_breakpoint(source_line, source);
				print_line("Removed breakpoint at " + source + ":" + itos(source_line));
			}
		} else if (line == "h" || line == "help") {
			for (const char *text : HELP) {
				print_line(text);
			}
		} else {
			print_line("Error: Invalid command, enter \"help\" for assistance.");
		}
	}
}

// Lets each language write behind the records of the one before it: after 100 records the next one
// starts at index 100 with 32668 slots left. A language must not return more than the room it was
// given. Before the first `profiling_start` the buffer is empty, so no language is asked and the
// count is 0.
int ScriptDebuggerLocal::_collect_profile(int (ScriptLanguage::*p_get_data)(ScriptLanguage::ProfilingInfo *, int)) {
	int count = 0;
	for (int i = 0; i < ScriptServer::get_language_count() && count < profile_buffer.size(); ++i) {
		count += (ScriptServer::get_language(i)->*p_get_data)(profile_buffer.ptrw() + count, profile_buffer.size() - count);
	}
	struct LongestFirst {
		bool operator()(const ScriptLanguage::ProfilingInfo &p_a, const ScriptLanguage::ProfilingInfo &p_b) const {
			return p_a.total_time > p_b.total_time;
		}
	};
	// Records past `count` may be left from earlier calls, so they stay out of the sort.
	SortArray<ScriptLanguage::ProfilingInfo, LongestFirst>().sort(profile_buffer.ptrw(), count);
	return count;
}

// Whole percents; 0 of nothing.
static String _percent(double p_part, double p_whole) { return itos(p_whole > 0 ? int64_t(p_part * 100 / p_whole) : 0); }

void ScriptDebuggerLocal::idle_poll() {
	if (!profiling) {
		return;
	}
	const uint64_t now = OS::get_singleton()->get_ticks_usec();
	if (now - last_report < 1000000) {
		return;
	}
	last_report = now;

	const int count = _collect_profile(&ScriptLanguage::profiling_get_frame_data);
	uint64_t script_usec = 0;
	for (int i = 0; i < count; ++i) {
		// Adds self times, as totals would count nested calls twice: if A takes 3 ms, 1 of them in
		// B, the self times give 2 + 1 = 3 but the totals 3 + 1 = 4.
		script_usec += profile_buffer[i].self_time;
	}
	const double script_time = script_usec / 1000000.0;
	print_line("FRAME: total: " + rtos(frame_time) + " script: " + rtos(script_time) + "/" + _percent(script_time, frame_time) + " %");
	for (int i = 0; i < count; ++i) {
		const ScriptLanguage::ProfilingInfo &info = profile_buffer[i];
		const double total = info.total_time / 1000000.0;
		const double self = info.self_time / 1000000.0;
		print_line(itos(i) + ":" + info.signature);
		print_line("\ttotal: " + rtos(total) + "/" + _percent(total, frame_time) + " % \tself: " + rtos(self) + "/" +
				_percent(self, frame_time) + " % tcalls: " + uitos(info.call_count));
	}
}

void ScriptDebuggerLocal::profiling_start() {
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->profiling_start();
	}
	print_line("BEGIN PROFILING");
	profiling = true;
	profile_buffer.resize(MAX_PROFILE_RECORDS);
	// Shares of the frame read 0 until `profiling_set_frame_times` brings a time, as `_percent`
	// gives 0 for a whole of 0.
	frame_time = 0;
}

void ScriptDebuggerLocal::profiling_end() {
	const int count = _collect_profile(&ScriptLanguage::profiling_get_accumulated_data);
	uint64_t all_usec = 0;
	for (int i = 0; i < count; ++i) {
		// The sum of self times is the whole for both percentages below: with self times of 2 and
		// 1 ms, a total of 3 ms reads 100 and a self time of 2 ms reads 66.
		all_usec += profile_buffer[i].self_time;
	}
	for (int i = 0; i < count; ++i) {
		const ScriptLanguage::ProfilingInfo &info = profile_buffer[i];
		print_line(itos(i) + ":" + info.signature);
		print_line("\ttotal_ms: " + rtos(info.total_time / 1000.0) + "\tself_ms: " + rtos(info.self_time / 1000.0) +
				"total%: " + _percent(info.total_time, all_usec) + "\tself%: " + _percent(info.self_time, all_usec) +
				"\tcalls: " + uitos(info.call_count));
	}
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		ScriptServer::get_language(i)->profiling_stop();
	}
	profiling = false;
}

void ScriptDebuggerLocal::send_error(const String &p_func, const String &p_file, int p_line, const String &p_err, const String &p_descr,
		ErrorType p_type, const Vector<ScriptLanguage::StackInfo> &p_stack_info) {
	// The description wins over the error text; function, file, line and stack aren't printed.
	print_line("ERROR: '" + (p_descr.empty() ? p_err : p_descr) + "'");
}
