#include "scene/debugger/script_debugger_remote.h"

#include "core/base/error_category.h"
#include "core/engine/engine.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/formats/marshalls.h"
#include "core/input/input.h"
#include "core/variant/value_depth.h"
#include "scene/tree/scene_tree.h"
#include "servers/visual/visual_server.h"

ScriptDebuggerRemote::ScriptDebuggerRemote() {
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	max_chars_per_second = settings->get("network/limits/debugger_stdout/max_chars_per_second");
	max_messages_per_frame = settings->get("network/limits/debugger_stdout/max_messages_per_frame");
	error_budget.max_per_second = settings->get("network/limits/debugger_stdout/max_errors_per_second");
	warning_budget.max_per_second = settings->get("network/limits/debugger_stdout/max_warnings_per_second");
	print_hook = { _forward_print, this };
	add_print_handler(&print_hook);
	error_hook = { _forward_error, this };
	add_error_handler(&error_hook);
}

ScriptDebuggerRemote::~ScriptDebuggerRemote() {
	remove_print_handler(&print_hook);
	remove_error_handler(&error_hook);
}

// What a command looks like, when it is for us, and what it does.
struct ScriptDebuggerRemote::Command {
	enum When : int {
		RUNNING = 1,
		STOPPED = 2,
		ALWAYS = RUNNING | STOPPED,
	};

	const char *name;
	// At least.
	int argument_count;
	When when;
	void (*run)(ScriptDebuggerRemote &p_debugger, const Array &p_arguments) = nullptr;
	// Carries out commands that concern the scene, while there is one.
	void (*edit)(SceneTree &p_tree, const Array &p_arguments) = nullptr;
};

void ScriptDebuggerRemote::_run_command(const String &p_name, const Array &p_arguments) {
	using Self = ScriptDebuggerRemote;
	using Tree = SceneTree;
	using C = Command;
	static constexpr Command COMMANDS[] = {
		{ "get_stack_dump", 0, C::STOPPED, [](Self &self, const Array &) { self._send_stack_dump(); } },
		{ "get_stack_frame_vars", 0, C::STOPPED, [](Self &self, const Array &a) { self._send_stack_frame_vars(a); } },
		{ "step", 0, C::STOPPED, [](Self &self, const Array &) { self._resume(1, -1); } },
		{ "next", 0, C::STOPPED, [](Self &self, const Array &) { self._resume(1, 0); } },
		{ "continue", 0, C::STOPPED,
				[](Self &self, const Array &) {
					self._resume(-1, -1);
					OS::get_singleton()->move_window_to_foreground();
				} },
		{ "break", 0, C::ALWAYS,
				[](Self &self, const Array &) {
					if (self.stopped_language) {
						PRINT_ERROR("Got break when already broke!");
						self.is_resumed = true;
					} else if (ScriptLanguage *language = self._find_running_language(); language && !self.skip_breakpoints) {
						self._stop(language, true, "");
					}
				} },
		{ "breakpoint", 3, C::ALWAYS,
				[](Self &self, const Array &a) {
					if (a[2]) {
						self.insert_breakpoint(a[1], a[0]);
					} else {
						self.remove_breakpoint(a[1], a[0]);
					}
				} },
		{ "set_skip_breakpoints", 1, C::ALWAYS, [](Self &self, const Array &a) { self.skip_breakpoints = a[0]; } },
		{ "reload_scripts", 0, C::ALWAYS, [](Self &self, const Array &) { self.reload_scripts_pending = true; } },

		{ "start_profiling", 1, C::RUNNING, [](Self &self, const Array &a) { self._start_profiling(a[0]); } },
		{ "stop_profiling", 0, C::RUNNING, [](Self &self, const Array &) { self._stop_profiling(); } },
		{ "start_network_profiling", 0, C::RUNNING, [](Self &self, const Array &) { self._start_network_profiling(); } },
		{ "stop_network_profiling", 0, C::RUNNING, [](Self &self, const Array &) { self._stop_network_profiling(); } },

		{ "request_video_mem", 0, C::ALWAYS, [](Self &self, const Array &) { self._send_video_mem_report(); } },
		{ "inspect_object", 1, C::ALWAYS, [](Self &self, const Array &a) { self._send_inspected_object(a[0]); } },
		{ "set_object_property", 3, C::ALWAYS, [](Self &, const Array &a) { _apply_object_property(a[0], a[1], a[2]); } },
		{ "save_node", 2, C::STOPPED, [](Self &, const Array &a) { _save_node(a[0], a[1]); } },

		{ "request_scene_tree", 0, C::ALWAYS, nullptr, [](Tree &tree, const Array &) { tree.debugger_request_tree(); } },
		{ "override_camera_2D:set", 1, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.get_root()->enable_canvas_transform_override(a[0]); } },
		{ "override_camera_2D:transform", 1, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.get_root()->set_canvas_transform_override(a[0]); } },
		{ "override_camera_3D:set", 1, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.get_root()->enable_camera_override(a[0]); } },
		{ "override_camera_3D:transform", 5, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) {
					if (a[1]) {
						tree.get_root()->set_camera_override_perspective(a[2], a[3], a[4]);
					} else {
						tree.get_root()->set_camera_override_orthogonal(a[2], a[3], a[4]);
					}
					tree.get_root()->set_camera_override_transform(a[0]);
				} },

		{ "live_set_root", 2, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_set_root(a[0], a[1]); } },
		{ "live_node_path", 2, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_node_path(a[0], a[1]); } },
		{ "live_res_path", 2, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_res_path(a[0], a[1]); } },
		{ "live_node_prop_res", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_node_set_res(a[0], a[1], a[2]); } },
		{ "live_node_prop", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_node_set(a[0], a[1], a[2]); } },
		{ "live_res_prop_res", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_res_set_res(a[0], a[1], a[2]); } },
		{ "live_res_prop", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_res_set(a[0], a[1], a[2]); } },
		{ "live_node_call", 7, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.live_edit_node_call(a[0], a[1], a[2], a[3], a[4], a[5], a[6]); } },
		{ "live_res_call", 7, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.live_edit_res_call(a[0], a[1], a[2], a[3], a[4], a[5], a[6]); } },
		{ "live_create_node", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_create_node(a[0], a[1], a[2]); } },
		{ "live_instance_node", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_instance_node(a[0], a[1], a[2]); } },
		{ "live_remove_node", 1, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_remove_node(a[0]); } },
		{ "live_remove_and_keep_node", 2, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.live_edit_remove_and_keep_node(a[0], a[1]); } },
		{ "live_restore_node", 3, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_restore_node(a[0], a[1], a[2]); } },
		{ "live_duplicate_node", 2, C::ALWAYS, nullptr, [](Tree &tree, const Array &a) { tree.live_edit_duplicate_node(a[0], a[1]); } },
		{ "live_reparent_node", 4, C::ALWAYS, nullptr,
				[](Tree &tree, const Array &a) { tree.live_edit_reparent_node(a[0], a[1], a[2], a[3]); } },
	};

	const int state = stopped_language ? Command::STOPPED : Command::RUNNING;
	for (const Command &command : COMMANDS) {
		if (p_name != command.name || !(command.when & state)) {
			continue;
		}
		FAIL_IF(p_arguments.size() < command.argument_count,
				"The command '" + p_name + "' needs " + itos(command.argument_count) + " arguments.");
		const bool was_in_command = std::exchange(is_in_command, true);
		if (command.run) {
			command.run(*this, p_arguments);
		} else if (SceneTree *tree = SceneTree::get_singleton()) {
			command.edit(*tree, p_arguments);
		}
		is_in_command = was_in_command;
		return;
	}
}

// However much comes, the game gets its turn.
static constexpr uint64_t MAX_POLL_USEC = 10000;

bool ScriptDebuggerRemote::_take_command(String &r_name, Array &r_arguments) {
	const OS *os = OS::get_singleton();
	const uint64_t begin = os->get_ticks_usec();
	link.poll();
	while (link.has_packet() && !link.is_behind() && os->get_ticks_usec() - begin < MAX_POLL_USEC) {
		_flush_output();
		Variant var;
		const Error err = link.take_packet(var);
		CONTINUE_IF(err != OK);
		CONTINUE_IF(var.get_type() != Variant::ARRAY);
		Array cmd = var;
		CONTINUE_IF(cmd.size() == 0);
		CONTINUE_IF(cmd[0].get_type() != Variant::STRING);
		r_name = cmd.pop_front();
		r_arguments = cmd;
		return true;
	}
	return false;
}

// The one whose script is just between two lines, or else the one of the last script that was made.
ScriptLanguage *ScriptDebuggerRemote::_find_running_language() const {
	for (int i = 0; i < ScriptServer::get_language_count(); ++i) {
		if (!ScriptServer::get_language(i)->debug_get_current_stack_info().empty()) {
			return ScriptServer::get_language(i);
		}
	}
	return get_break_language();
}

void ScriptDebuggerRemote::_poll_events() {
	const OS *os = OS::get_singleton();
	const uint64_t begin = os->get_ticks_usec();
	String name;
	Array arguments;
	while (os->get_ticks_usec() - begin < MAX_POLL_USEC && _take_command(name, arguments)) {
		_run_command(name, arguments);
	}
	if (!link.is_connected()) {
		_forget_editor();
	}
}

// Nobody is left who could tell the scripts to go on.
void ScriptDebuggerRemote::_forget_editor() {
	clear_breakpoints();
	set_lines_left(-1);
	set_depth(-1);
	if (profiling) {
		_stop_profiling();
	}
	_stop_network_profiling();
}

void ScriptDebuggerRemote::line_poll() {
	constexpr uint32_t LINES_PER_POLL = 2048;
	if (line_poll_counter++ % LINES_PER_POLL == 0 && !stopped_language && !is_in_command) {
		_poll_events();
	}
}

// The language leaves an error to the debugger. Without an editor to show it, it is reported like any other.
static void report_script_error(ScriptLanguage *p_language) {
	String function, file;
	int line = 0;
	if (p_language->debug_get_stack_level_count() > 0) {
		function = p_language->debug_get_stack_level_function(0);
		file = p_language->debug_get_stack_level_source(0);
		line = p_language->debug_get_stack_level_line(0);
	}
	const ErrorCategory category(ErrorCategory::SCRIPT);
	err_print_error_with_string_error(function.utf8().get_data(), file.utf8().get_data(), line, p_language->debug_get_error());
}

void ScriptDebuggerRemote::debug(ScriptLanguage *p_script, bool p_can_continue, bool p_is_error_breakpoint) {
	if (skip_breakpoints && !p_is_error_breakpoint) {
		return;
	}
	const Ref<StreamPeerTCP> &tcp_client = link.get_peer();
	if (p_is_error_breakpoint && (stopped_language || !tcp_client->is_connected_to_host())) {
		report_script_error(p_script);
	}
	// What a command runs while another script is stopped can't stop, too.
	if (stopped_language) {
		return;
	}
	FAIL_IF(!tcp_client->is_connected_to_host(), "Script Debugger failed to connect, but being used anyway.");
	_stop(p_script, p_can_continue, p_script->debug_get_error());
}

void ScriptDebuggerRemote::_stop(ScriptLanguage *p_language, bool p_can_continue, const String &p_reason) {
	OS *os = OS::get_singleton();
	if (focus_steal_process) {
		os->allow_focus_stealing(focus_steal_process);
	}
	stopped_language = p_language;
	is_resumed = false;
	skip_next_profile_frame = true;
	link.send("debug_enter", { p_can_continue, p_reason });
	Input *input = Input::get_singleton();
	const Input::MouseMode mouse_mode = input ? input->get_mouse_mode() : Input::MOUSE_MODE_VISIBLE;
	if (mouse_mode != Input::MOUSE_MODE_VISIBLE) {
		input->set_mouse_mode(Input::MOUSE_MODE_VISIBLE);
	}

	String name;
	Array arguments;
	while (!is_resumed) {
		const uint64_t begin = os->get_ticks_usec();
		_flush_output();
		if (_take_command(name, arguments)) {
			_run_command(name, arguments);
		} else if (!link.is_connected()) {
			_forget_editor();
			break;
		} else {
			os->delay_usec(10000);
			os->process_and_drop_events();
		}
		_redraw(begin);
	}

	stopped_language = nullptr;
	link.send("debug_exit");
	if (mouse_mode != Input::MOUSE_MODE_VISIBLE) {
		input->set_mouse_mode(mouse_mode);
	}
}

void ScriptDebuggerRemote::_resume(int p_lines_left, int p_depth) {
	set_lines_left(p_lines_left);
	set_depth(p_depth);
	is_resumed = true;
}

// Shows what commands have changed while the game stands still.
void ScriptDebuggerRemote::_redraw(uint64_t p_begin_usec) {
	VisualServer *visual_server = VisualServer::get_singleton();
	if (!visual_server) {
		return;
	}
	visual_server->sync();
	if (visual_server->has_changed()) {
		const uint64_t seconds = (OS::get_singleton()->get_ticks_usec() - p_begin_usec) / 1000000;
		visual_server->draw(true, Engine::get_singleton()->get_time_scale() * seconds);
	}
}

// What is stopped.

void ScriptDebuggerRemote::_send_stack_dump() {
	ScriptLanguage *language = stopped_language;
	Array levels;
	for (int i = 0; i < language->debug_get_stack_level_count(); ++i) {
		Dictionary level;
		level["file"] = language->debug_get_stack_level_source(i);
		level["line"] = language->debug_get_stack_level_line(i);
		level["function"] = language->debug_get_stack_level_function(i);
		level["id"] = 0;
		levels.push_back(level);
	}
	link.send("stack_dump", levels);
}

void ScriptDebuggerRemote::_put_variable(Array &r_values, const String &p_name, const Variant &p_value) {
	const ValueDepth::Silence silence;
	const bool fits = measure_variant(p_value, DebuggerLink::MAX_VALUE_SIZE, true) <= DebuggerLink::MAX_VALUE_SIZE;
	r_values.push_back(p_name);
	r_values.push_back(fits ? p_value : Variant());
}

void ScriptDebuggerRemote::_send_stack_frame_vars(const Array &cmd) {
	FAIL_IF(cmd.size() != 1);
	const int level = cmd[0];
	ScriptLanguage *language = stopped_language;
	List<String> members, locals, globals;
	List<Variant> member_vals, local_vals, globals_vals;
	if (ScriptInstance *instance = language->debug_get_stack_level_instance(level)) {
		members.push_back("self");
		member_vals.push_back(instance->get_owner());
	}
	language->debug_get_stack_level_members(level, &members, &member_vals);
	FAIL_IF(members.size() != member_vals.size());
	language->debug_get_stack_level_locals(level, &locals, &local_vals);
	FAIL_IF(locals.size() != local_vals.size());
	language->debug_get_globals(&globals, &globals_vals);
	FAIL_IF(globals.size() != globals_vals.size());

	Array variables;
	const auto put = [&](const List<String> &p_names, const List<Variant> &p_values) {
		variables.push_back(p_names.size());
		const List<Variant>::Element *value = p_values.front();
		for (const String &name : p_names) {
			_put_variable(variables, name, value->get());
			value = value->next();
		}
	};
	put(locals, local_vals);
	put(members, member_vals);
	put(globals, globals_vals);
	link.send("stack_frame_vars", variables);
}
