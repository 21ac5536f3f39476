// The debugger of an editor that runs elsewhere and waits for the player to call (`--remote-debug`). It gets what the project prints
// and reports, stops scripts and looks at their variables, profiles, and inspects and changes the running scene.
//
// The start-up makes it, and deletes it before the scene goes. Once the editor is gone everything goes on without it. Commands are
// carried out on the main thread: once a frame, now and then between the lines of a script, and while a script is stopped. What they
// look at may run scripts, which may free anything and fail; answers are complete before anything of them is sent.
#pragma once

#include "core/base/mutex.h"
#include "core/script/script_debugger.h"
#include "core/text/print_string.h"
#include "scene/debugger/debugger_link.h"
#include "scene/network/multiplayer_api.h"

#include <atomic>

class ScriptDebuggerRemote : public ScriptDebugger {
	struct Command;

	struct OutputString {
		String text;
		bool is_error = false;
	};

	struct Message {
		String name;
		Array args;
	};

	struct OutputError {
		uint32_t msec = 0;
		String function;
		String file;
		int line = 0;
		int category = 0;
		String error_text;
		String description;
		bool is_warning = false;
		// File, function and line of each level.
		Array call_stack;
	};

	// How many errors, or warnings, may go out within a second.
	struct ReportBudget {
		int max_per_second = 0;
		int count = 0;
		// Something was dropped, and nobody has said so yet.
		bool is_notice_due = false;
	};

	struct FrameData {
		StringName name;
		Array data;
	};

	DebuggerLink link;

	// While a script is stopped, its language.
	ScriptLanguage *stopped_language = nullptr;
	bool is_resumed = false;
	bool is_in_command = false;
	bool skip_breakpoints = false;
	int64_t focus_steal_process = 0;
	uint32_t line_poll_counter = 0;
	bool reload_scripts_pending = false;
	bool quit_requested = false;

	// What any thread has to say waits in the queues for the next flush. The lock guards them, the budgets and the window of a second
	// that these go by.
	Mutex queue_mutex;
	List<OutputString> pending_output;
	List<Message> pending_messages;
	List<OutputError> pending_errors;
	int max_chars_per_second = 0;
	int max_messages_per_frame = 0;
	int chars_this_window = 0;
	int messages_dropped = 0;
	ReportBudget error_budget;
	ReportBudget warning_budget;
	uint64_t window_last_msec = 0;
	uint64_t window_elapsed_msec = 0;
	// Only the main thread looks: what writing to the editor gives rise to is not for the editor.
	bool sending = false;
	PrintHandler print_hook;
	ErrorHandlerList error_hook;

	bool profiling = false;
	bool network_profiling = false;
	// The first frame after a stop says nothing.
	bool skip_next_profile_frame = false;
	int frame_function_limit = 16;
	Vector<ScriptLanguage::ProfilingInfo> profile_info;
	Vector<MultiplayerAPI::ProfilingInfo> network_profile_info;
	// The numbers that stand for functions in this run of the profiler.
	Map<StringName, int> profiler_signatures;
	Vector<FrameData> frame_data;
	// In seconds.
	float frame_time = 0;
	float idle_time = 0;
	float physics_time = 0;
	float physics_frame_time = 0;
	uint64_t last_perf_msec = 0;
	uint64_t last_net_profile_msec = 0;
	uint64_t last_net_bandwidth_msec = 0;
	// The one that is being profiled.
	Ref<MultiplayerAPI> multiplayer;

	// False when there is none just now.
	bool _take_command(String &r_name, Array &r_arguments);
	void _run_command(const String &p_name, const Array &p_arguments);
	ScriptLanguage *_find_running_language() const;
	void _poll_events();
	void _forget_editor();
	// Until the editor lets the script go on, or is gone.
	void _stop(ScriptLanguage *p_language, bool p_can_continue, const String &p_reason);
	void _redraw(uint64_t p_begin_usec);
	void _resume(int p_lines_left, int p_depth);

	void _send_stack_dump();
	void _send_stack_frame_vars(const Array &cmd);
	static void _put_variable(Array &r_values, const String &p_name, const Variant &p_value);

	static void _forward_print(void *p_self, const String &p_text, bool p_is_error);
	static void _forward_error(void *p_self, const char *p_function, const char *p_file, int p_line, const char *p_error,
			const char *p_message, ErrorType p_type, bool p_notify);
	bool _is_heard() const;
	bool _is_window_over();
	void _queue_error(OutputError p_error, const Vector<ScriptLanguage::StackInfo> &p_stack);
	void _flush_output();

	void _start_profiling(int p_function_limit);
	void _stop_profiling();
	void _start_network_profiling();
	void _stop_network_profiling();
	void _send_performance();
	void _send_script_profile(bool p_for_frame);
	void _send_network_bandwidth_usage();
	void _send_network_profiling_data();

	void _send_inspected_object(ObjectID p_id);
	static void _apply_object_property(ObjectID p_id, const String &p_name, const Variant &p_value);
	void _send_video_mem_report();
	static void _save_node(ObjectID p_id, const String &p_path);

public:
	ScriptDebuggerRemote();
	~ScriptDebuggerRemote() override;

	// Waits for up to three seconds.
	Error connect_to_host(const String &p_host, uint16_t p_port) { return link.connect_to_host(p_host, p_port); }
	// Breakpoints and steps; errors stop all the same.
	void set_breakpoints_skipped(bool p_skip) { skip_breakpoints = p_skip; }
	// The editor's process, which may bring its window to the front when a script stops.
	void set_focus_steal_process(int64_t p_process) { focus_steal_process = p_process; }

	void debug(ScriptLanguage *p_script, bool p_can_continue = true, bool p_is_error_breakpoint = false) override;
	void idle_poll() override;
	void line_poll() override;

	void send_message(const String &p_message, const Array &p_args) override;
	void send_error(const String &p_func, const String &p_file, int p_line, const String &p_err, const String &p_descr, ErrorType p_type,
			const Vector<ScriptLanguage::StackInfo> &p_stack_info) override;
	bool is_remote() const override { return true; }
	// Asks the editor to end the program.
	void request_quit() override { quit_requested = true; }

	bool is_profiling() const override { return profiling; }
	// The last data of each name counts.
	void add_profiling_frame_data(const StringName &p_name, const Array &p_data) override;
	// The editor says when.
	void profiling_start() override {}
	void profiling_end() override {}
	void profiling_set_frame_times(float p_frame_time, float p_idle_time, float p_physics_time, float p_physics_frame_time) override;
};
