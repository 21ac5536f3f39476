// Visual scripts as a language of the engine. The module makes the one object and deletes it.
//
// A debugger sees nodes: the line is the id of a node, the source is the script's path. Only the main thread is followed.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/script/script_language.h"
#include "modules/visual_script/visual_script_node.h"

struct VisualScriptFrame;

class VisualScriptLanguage : public ScriptLanguage {
public:
	// Makes a node of the kind with that name.
	using NodeCreationFunction = Ref<QNRVisualScriptNode> (*)(const String &p_name);

private:
	Map<String, NodeCreationFunction> register_funcs;
	// While an error in a graph is shown, that is the only level: the node's id, or -1, and the script's path.
	int pending_error_node = -1;
	String pending_error_path;
	String debugger_error_text;
	// The running calls while there is a debugger, the innermost last; those beyond the limit are only counted.
	LocalVector<const VisualScriptFrame *> call_stack;
	uint32_t call_level_limit = 0;
	int unrecorded_levels = 0;

	const VisualScriptFrame *_get_level(int p_level) const;

public:
	static VisualScriptLanguage *singleton;

	// Names that instances and nodes look for.
	const StringName notification_name = "_notification";
	const StringName step_name = "_step";
	const StringName subcall_name = "_subcall";
	// Guards what scripts and states know of the instances. There for whatever outlives the language.
	static inline Mutex instances_lock;

	VisualScriptLanguage();
	~VisualScriptLanguage() override;

	// Kinds of nodes by name, such as "flow_control/while". A name keeps its first function. One that ends with a slash stands for all
	// that begin with it.
	void add_register_func(const String &p_name, NodeCreationFunction p_func);
	// For kinds that are their class with its first settings.
	template <typename T>
	void add_node_class(const String &p_name) {
		add_register_func(p_name, [](const String &) { return Ref<QNRVisualScriptNode>(memnew(T)); });
	}

	// Empty when there is no such kind.
	Ref<QNRVisualScriptNode> create_node(const String &p_name) const;

	// For the interpreter, while there is a debugger.
	void debug_push_call_level(const VisualScriptFrame *p_frame);
	void debug_pop_call_level();
	// Both answer whether the debugger took the text. If not, it is still to be reported.
	bool debug_break_execution(const String &p_error, bool p_allow_continue);
	bool debug_break_parse_error(const String &p_file, int p_node, const String &p_error);

	String get_name() const override { return "QNRVisualScript"; }
	void init() override {}
	String get_type() const override { return "QNRVisualScript"; }
	String get_extension() const override { return "qvs"; }
	Error execute_file(const String &p_path) override { return OK; }
	void finish() override {}

	void get_reserved_words(List<String> *p_words) const override {}
	void get_comment_delimiters(List<String> *p_delimiters) const override {}
	void get_string_delimiters(List<String> *p_delimiters) const override {}
	Ref<Script> get_template(const String &p_class_name, const String &p_base_class_name) const override;
	void make_template(const String &p_class_name, const String &p_base_class_name, Ref<Script> &p_script) override;
	bool is_using_templates() override { return true; }
	bool validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path = "",
			List<String> *r_functions = nullptr, List<Warning> *r_warnings = nullptr, Set<int> *r_safe_lines = nullptr) const override {
		return false;
	}
	Script *create_script() const override;
	bool has_named_classes() const override { return false; }
	bool supports_builtin_mode() const override { return true; }
	int find_function(const String &p_function, const String &p_code) const override { return -1; }
	String make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const override { return String(); }
	void auto_indent_code(String &p_code, int p_from_line, int p_to_line) const override {}
	void add_global_constant(const StringName &p_variable, const Variant &p_value) override {}

	String debug_get_error() const override { return debugger_error_text; }
	int debug_get_stack_level_count() const override { return pending_error_node >= 0 ? 1 : int(call_stack.size()); }
	int debug_get_stack_level_line(int p_level) const override;
	String debug_get_stack_level_function(int p_level) const override;
	String debug_get_stack_level_source(int p_level) const override;
	void debug_get_stack_level_locals(
			int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	void debug_get_stack_level_members(
			int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	void debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override {}
	String debug_parse_stack_level_expression(
			int p_level, const String &p_expression, int p_max_subitems = -1, int p_max_depth = -1) override {
		return String();
	}

	void reload_all_scripts() override {}
	void reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) override {}

	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back("qvs"); }
	void get_public_functions(List<MethodInfo> *p_functions) const override {}
	void get_public_constants(List<Pair<String, Variant>> *p_constants) const override {}

	void profiling_start() override {}
	void profiling_stop() override {}
	int profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) override { return 0; }
	int profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) override { return 0; }
};
