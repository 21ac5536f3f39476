// The debugger on the console: commands from standard input, and a script profile printed once a second while profiling.
#pragma once

#include "core/script/script_debugger.h"

class ScriptDebuggerLocal : public ScriptDebugger {
	static constexpr int MAX_PROFILE_RECORDS = 32768;

	bool profiling = false;
	float frame_time = 0;
	// In microseconds of the OS's ticks.
	uint64_t last_report = 0;
	// "finish" runs on until this function is reached.
	String target_function;
	Map<String, String> options;
	Vector<ScriptLanguage::ProfilingInfo> profile_buffer;

	void _print_break(ScriptLanguage *p_script, int p_frame) const;
	void _print_variables(const List<String> &p_names, const List<Variant> &p_values) const;
	void _print_breakpoints() const;
	void _set_option(const String &p_argument);
	bool _finish_function(ScriptLanguage *p_script);
	// False when the text names no source.
	bool _parse_breakpoint(const String &p_text, String &r_source, int &r_line) const;
	void _quit();
	// Sorted by total time, the longest first.
	int _collect_profile(int (ScriptLanguage::*p_get_data)(ScriptLanguage::ProfilingInfo *, int));

public:
	ScriptDebuggerLocal();

	void debug(ScriptLanguage *p_script, bool p_can_continue = true, bool p_is_error_breakpoint = false) override;
	void idle_poll() override;
	void send_message(const String &p_message, const Array &p_args) override {}
	void send_error(const String &p_func, const String &p_file, int p_line, const String &p_err, const String &p_descr, ErrorType p_type,
			const Vector<ScriptLanguage::StackInfo> &p_stack_info) override;

	bool is_profiling() const override { return profiling; }
	void add_profiling_frame_data(const StringName &p_name, const Array &p_data) override {}
	void profiling_start() override;
	void profiling_end() override;
	void profiling_set_frame_times(float p_frame_time, float p_idle_time, float p_physics_time, float p_physics_frame_time) override {
		frame_time = p_frame_time;
	}
};
