// The text script language itself: its scripts, the names that all of them know, and what debuggers, profilers and tools ask. The module
// makes the one object at start-up.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/script/script_language.h"
#include "modules/zbscript/zbscript.h"

struct ZBScriptBinding;

class ZBScriptLanguage : public ScriptLanguage {
public:
	// One running call, as the debugger sees it. Everything pointed to belongs to the interpreter's frame.
	struct CallLevel {
		Variant *stack = nullptr;
		ZBScriptFunction *function = nullptr;
		// Null in it once the instance has gone.
		ZBScriptInstance *const *instance = nullptr;
		int *ip = nullptr;
		int *line = nullptr;
	};

	// Names that the interpreter and the instances compare with.
	struct Strings {
		StringName _init;
		StringName _notification;
		StringName _set;
		StringName _get;
		StringName _get_property_list;
		StringName _script_source;
		StringName _new;
		StringName reference;
		StringName append;
		StringName push_back;
		StringName has;
		StringName size;
		// Functions that are not called on a node whose `hvk_get_function_property_enable` says no.
		StringName node_functions[5];
	};

private:
	friend class QNRScript;
	friend class ZBScriptCode;
	friend class ZBScriptCompiler;
	friend class ZBScriptFunction;
	friend class ZBScriptFunctionState;
	friend class ZBScriptInstance;
	friend class ZBScriptInterpreter;

	static ZBScriptLanguage *singleton;

	static constexpr int MAX_GLOBALS = 1 << 14;

	// Allocated at its full size, so that running code may keep pointers into it.
	Variant *global_array = nullptr;
	int global_count = 0;
	// A name keeps its index for the life of the language.
	Map<StringName, int> globals;
	Map<StringName, Variant> named_globals;
	int _debug_parse_error_line = -1;
	String _debug_parse_error_file;
	String _debug_error;
	int _debug_call_stack_pos = 0;
	int _debug_max_call_stack = 0;
	// Calls that run though the stack has no room for them.
	int _debug_unfollowed_calls = 0;
	CallLevel *call_stack = nullptr;
	// Guards the lists and the profiling switch, never running code. Static, because scripts may outlive the language.
	static inline Mutex lock;
	SelfList<QNRScript>::List script_list;
	SelfList<ZBScriptFunction>::List function_list;
	// Files with inner classes. These need the constants around them, so the file stays for as long as one of them is used. Guarded by
	// `lock`.
	LocalVector<Ref<QNRScript>> held_files;
	// Each frame looks at one of them.
	uint32_t next_held_file = 0;
	// Inner classes that are still used though their file's script is gone, by qualified name. Guarded by `lock`.
	Map<String, ObjectID> orphaned_subclasses;
	// What a reload has replaced while code may still have been running in it; freed when no script runs any more.
	LocalVector<ZBScriptFunction *> retired_functions;
	LocalVector<ZBScriptRemains> remains;
	LocalVector<ZBScriptInstance *> released_instances;
	LocalVector<Pair<StringName, ZBScriptBinding *>> retired_bindings;
	HashMap<StringName, ZBScriptBinding *> free_bindings;
	HashMap<StringName, ZBScriptBinding *> builtin_bindings[Variant::VARIANT_MAX];
	// By class, then by method.
	HashMap<StringName, HashMap<StringName, ZBScriptBinding *>> engine_bindings;

	void _add_global(const StringName &p_name, const Variant &p_value);
	List<Ref<QNRScript>> _get_file_scripts(bool p_verbose);
	void _free_retired();
	// Expects the lock.
	ZBScriptBinding *_take_binding(const StringName &p_name);
	// Null when the file is still used. Expects the lock, outside which the caller lets go of the file.
	Ref<QNRScript> _take_unused_file(uint32_t p_index);
	bool _is_debugged_here() const;

public:
	// Whether calls are timed; every call reads this.
	static inline bool profiling = false;
	Strings strings;

	ZBScriptLanguage();
	~ZBScriptLanguage();
	static ZBScriptLanguage *get_singleton() { return singleton; }
	// The key that encrypted files of compiled scripts are read with: 32 bytes.
	static Vector<uint8_t> get_encryption_key();

	int get_global_array_size() const { return global_count; }
	Variant *get_global_array() { return global_array; }
	const Map<StringName, int> &get_global_map() const { return globals; }
	const Map<StringName, Variant> &get_named_globals_map() const { return named_globals; }
	Ref<QNRScript> get_orphan_subclass(const String &p_qualified_name);
	// Whenever it has been compiled.
	void hold_file(const Ref<QNRScript> &p_script);
	// Before it is loaded: a file that nobody uses any more is to be read again.
	void let_go_of_file(const String &p_path);

	const ZBScriptBinding *get_builtin_binding(Variant::Type p_type, const StringName &p_method);
	const ZBScriptBinding *get_engine_binding(const StringName &p_class, const StringName &p_method);

	// The stack of running calls, kept while a debugger is attached.
	void enter_function(ZBScriptInstance *const *p_instance, ZBScriptFunction *p_function, Variant *p_stack, int *p_ip, int *p_line);
	void exit_function();
	bool debug_break(const String &p_error, bool p_allow_continue = true);
	bool debug_break_parse(const String &p_file, int p_line, const String &p_error);

	String get_name() const override { return "QNRScript"; }
	void init() override;
	String get_type() const override { return "QNRScript"; }
	String get_extension() const override { return "qs"; }
	Error execute_file(const String &p_path) override { return OK; }
	void finish() override {}

	void get_reserved_words(List<String> *p_words) const override;
	void get_comment_delimiters(List<String> *p_delimiters) const override;
	void get_string_delimiters(List<String> *p_delimiters) const override;
	Ref<Script> get_template(const String &p_class_name, const String &p_base_class_name) const override;
	void make_template(const String &p_class_name, const String &p_base_class_name, Ref<Script> &p_script) override;
	bool is_using_templates() override { return true; }
	bool validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path = "",
			List<String> *r_functions = nullptr, List<Warning> *r_warnings = nullptr, Set<int> *r_safe_lines = nullptr) const override;
	Script *create_script() const override;
	bool has_named_classes() const override { return false; }
	bool supports_builtin_mode() const override { return true; }
	bool can_inherit_from_file() override { return true; }
	int find_function(const String &p_function, const String &p_code) const override;
	String make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const override;
	void auto_indent_code(String &p_code, int p_from_line, int p_to_line) const override;
	void add_global_constant(const StringName &p_variable, const Variant &p_value) override { _add_global(p_variable, p_value); }
	void add_named_global_constant(const StringName &p_name, const Variant &p_value) override;
	void remove_named_global_constant(const StringName &p_name) override;

	String debug_get_error() const override;
	int debug_get_stack_level_count() const override;
	int debug_get_stack_level_line(int p_level) const override;
	String debug_get_stack_level_function(int p_level) const override;
	String debug_get_stack_level_source(int p_level) const override;
	void debug_get_stack_level_locals(
			int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	void debug_get_stack_level_members(
			int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	ScriptInstance *debug_get_stack_level_instance(int p_level) override;
	void debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	String debug_parse_stack_level_expression(
			int p_level, const String &p_expression, int p_max_subitems = -1, int p_max_depth = -1) override {
		return String();
	}
	Vector<StackInfo> debug_get_current_stack_info() override;

	void reload_all_scripts() override;
	void reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) override;

	void get_recognized_extensions(List<String> *p_extensions) const override;
	void get_public_functions(List<MethodInfo> *p_functions) const override;
	void get_public_constants(List<Pair<String, Variant>> *p_constants) const override;

	void profiling_start() override;
	void profiling_stop() override;
	int profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) override;
	int profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) override;
	void frame() override;

	bool handles_global_class_type(const String &p_type) const override { return p_type == "QNRScript"; }
	String get_global_class_name(const String &p_path, String *r_base_type = nullptr, String *r_icon_path = nullptr) const override;

	virtual String _get_processed_template(const String &p_template, const String &p_base_class_name) const;
	virtual String _get_indentation() const { return "\t"; }
};
