// What script languages report to while they run: breakpoints, stepping and profiling. At most one debugger exists, made at
// start-up when the command line asks for it. Languages count lines and calls on the main thread only.
//
// On every source line a language stops when `is_breakpoint` holds, or when its stepping ends:
//
//	lines left >= 1: one less, unless `depth` is 1 or more; 0 then stops. `depth` follows calls while it is 0 or more, so that
//	lines left 1 stops at the next line anywhere with depth -1, and at the next line outside of deeper calls with depth 0.
#pragma once

#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/script/script_language.h"

class ScriptDebugger {
	static ScriptDebugger *singleton;

	int lines_left = -1;
	int depth = -1;
	// By line; a line without sources has no entry.
	Map<int, Set<StringName>> breakpoints;
	ScriptLanguage *break_lang = nullptr;

	bool _has_breakpoint(int p_line, const StringName &p_source) const;

public:
	static ScriptDebugger *get_singleton() { return singleton; }

	ScriptDebugger() { singleton = this; }
	virtual ~ScriptDebugger() { singleton = nullptr; }
	ScriptDebugger(const ScriptDebugger &) = delete;
	ScriptDebugger &operator=(const ScriptDebugger &) = delete;

	void set_lines_left(int p_left) { lines_left = p_left; }
	int get_lines_left() const { return lines_left; }
	void set_depth(int p_depth) { depth = p_depth; }
	int get_depth() const { return depth; }

	void insert_breakpoint(int p_line, const StringName &p_source);
	void remove_breakpoint(int p_line, const StringName &p_source);
	// Asked for each line that runs.
	bool is_breakpoint(int p_line, const StringName &p_source) const { return !breakpoints.empty() && _has_breakpoint(p_line, p_source); }
	void clear_breakpoints() { breakpoints.clear(); }
	const Map<int, Set<StringName>> &get_breakpoints() const { return breakpoints; }
	// The source as the language knows it, for one that a person typed.
	virtual String breakpoint_find_source(const String &p_source) const { return p_source; }

	// The language of the script made last.
	void set_break_language(ScriptLanguage *p_lang) { break_lang = p_lang; }
	ScriptLanguage *get_break_language() const { return break_lang; }

	// Called by the language that stopped; the script goes on when it returns.
	virtual void debug(ScriptLanguage *p_script, bool p_can_continue = true, bool p_is_error_breakpoint = false) = 0;
	virtual void idle_poll() {}
	virtual void line_poll() {}

	virtual void send_message(const String &p_message, const Array &p_args) = 0;
	virtual void send_error(const String &p_func, const String &p_file, int p_line, const String &p_err, const String &p_descr,
			ErrorType p_type, const Vector<ScriptLanguage::StackInfo> &p_stack_info) = 0;
	virtual bool is_remote() const { return false; }
	virtual void request_quit() {}

	virtual bool is_profiling() const = 0;
	virtual void add_profiling_frame_data(const StringName &p_name, const Array &p_data) = 0;
	virtual void profiling_start() = 0;
	virtual void profiling_end() = 0;
	// In seconds.
	virtual void profiling_set_frame_times(float p_frame_time, float p_idle_time, float p_physics_time, float p_physics_frame_time) = 0;
};
