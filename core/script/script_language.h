// How script languages plug in.
//
// A `ScriptLanguage` is one language; its module registers it with `ScriptServer` and deletes it at shut-down. A `Script`
// (core/script/script.h) is one file of it. A `ScriptInstance` is what a script keeps for one object; the object owns it and asks it
// before its own class for properties and methods.
#pragma once

#include "core/containers/hash_map.h"
#include "core/containers/list.h"
#include "core/containers/pair.h"
#include "core/containers/set.h"
#include "core/script/rpc_mode.h"
#include "core/variant/variant.h"

#include <atomic>

class Script;
class ScriptLanguage;
struct MethodInfo;
struct PropertyInfo;
template <typename T>
class Ref;

class ScriptInstance {
public:
	// How many were ever attached to objects, for whoever remembers that some had none.
	static inline std::atomic<uint64_t> attached_count = 0;

	// Both answer whether the script knows the property.
	virtual bool set(const StringName &p_name, const Variant &p_value) = 0;
	virtual bool get(const StringName &p_name, Variant &r_ret) const = 0;
	virtual void get_property_list(List<PropertyInfo> *p_properties) const = 0;
	virtual Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid = nullptr) const = 0;
	virtual Object *get_owner() { return nullptr; }
	// The stored properties with their values.
	virtual void get_property_state(List<Pair<StringName, Variant>> &r_state);

	virtual void get_method_list(List<MethodInfo> *p_list) const = 0;
	virtual bool has_method(const StringName &p_method) const = 0;
	virtual Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) = 0;
	// The arguments end at the first nil one.
	virtual Variant call(const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	// Calls the method at every level of the script's inheritance that has it, derived classes first.
	virtual void call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount);
	virtual void call_multilevel(const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(),
			const Variant &p3 = Variant(), const Variant &p4 = Variant(), const Variant &p5 = Variant());
	virtual void call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount);
	virtual void notification(int p_notification) = 0;

	virtual String get_script_kind() const { return "script"; }
	virtual String to_string(bool *r_valid);

	// The owner's reference count went up from 1, or down to 1 or 0. A false answer keeps the owner alive.
	virtual void refcount_incremented() {}
	virtual bool refcount_decremented() { return true; }
	// Whether it wants to know. Always gives the same answer.
	virtual bool hears_reference_count() const { return false; }

	virtual Ref<Script> get_script() const = 0;
	// Stands in for a script that can't run.
	virtual bool is_placeholder() const { return false; }
	virtual void property_set_fallback(const StringName &p_name, const Variant &p_value, bool *r_valid);
	virtual Variant property_get_fallback(const StringName &p_name, bool *r_valid);

	virtual RPCMode get_rpc_mode(const StringName &p_method) const = 0;
	virtual RPCMode get_rset_mode(const StringName &p_variable) const = 0;

	// For nodes whose script has no `_process`: whether `run_frame_sweep` is to be called in every idle frame.
	virtual bool needs_frame_sweep() const { return false; }
	virtual void run_frame_sweep() {}

	virtual ScriptLanguage *get_language() = 0;
	// The owner lets go of it, which deletes it. A language may put that off while the instance still runs.
	virtual void release();
	virtual ~ScriptInstance() {}
};

struct ScriptCodeCompletionOption;

class ScriptLanguage {
public:
	struct StackInfo {
		String file;
		String func;
		int line = 0;
	};

	// Times in microseconds; `self_time` leaves out what the function called.
	struct ProfilingInfo {
		StringName signature;
		uint64_t call_count = 0;
		uint64_t total_time = 0;
		uint64_t self_time = 0;
	};

	struct Warning {
		int line = 0;
		int code = 0;
		String string_code;
		String message;
	};

	// Where the symbol under the cursor is defined.
	struct LookupResult {
		int type = 0;
		Ref<Script> *script = nullptr;
		String class_name;
		String class_member;
		int location = -1;
	};

	virtual String get_name() const = 0;
	virtual void init() = 0;
	// The class of its scripts.
	virtual String get_type() const = 0;
	virtual String get_extension() const = 0;
	virtual Error execute_file(const String &p_path) = 0;
	virtual void finish() = 0;

	// Editing.
	virtual void get_reserved_words(List<String> *p_words) const = 0;
	virtual void get_comment_delimiters(List<String> *p_delimiters) const = 0;
	virtual void get_string_delimiters(List<String> *p_delimiters) const = 0;
	virtual Ref<Script> get_template(const String &p_class_name, const String &p_base_class_name) const = 0;
	virtual void make_template(const String &p_class_name, const String &p_base_class_name, Ref<Script> &p_script) {}
	virtual bool is_using_templates() { return false; }
	virtual bool validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path = "",
			List<String> *r_functions = nullptr, List<Warning> *r_warnings = nullptr, Set<int> *r_safe_lines = nullptr) const = 0;
	virtual String validate_path(const String &p_path) const { return ""; }
	virtual Script *create_script() const = 0;
	virtual bool has_named_classes() const = 0;
	virtual bool supports_builtin_mode() const = 0;
	virtual bool can_inherit_from_file() { return false; }
	// The function's line, or -1.
	virtual int find_function(const String &p_function, const String &p_code) const = 0;
	virtual String make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const = 0;
	virtual Error open_in_external_editor(const Ref<Script> &p_script, int p_line, int p_col) { return ERR_UNAVAILABLE; }
	virtual bool overrides_external_editor() { return false; }
	virtual Error complete_code(const String &p_code, const String &p_path, Object *p_owner, List<ScriptCodeCompletionOption> *r_options,
			bool &r_force, String &r_call_hint) {
		return ERR_UNAVAILABLE;
	}
	virtual Error lookup_code(const String &p_code, const String &p_symbol, const String &p_path, Object *p_owner, LookupResult &r_result) {
		return ERR_UNAVAILABLE;
	}
	virtual void auto_indent_code(String &p_code, int p_from_line, int p_to_line) const = 0;
	virtual void add_global_constant(const StringName &p_variable, const Variant &p_value) = 0;
	virtual void add_named_global_constant(const StringName &p_name, const Variant &p_value) {}
	virtual void remove_named_global_constant(const StringName &p_name) {}

	// Run on each thread of the engine as it begins and ends.
	virtual void thread_enter() {}
	virtual void thread_exit() {}

	// Debugging, while a script is stopped. Level 0 is the innermost function. Limits of -1 are none.
	virtual String debug_get_error() const = 0;
	virtual int debug_get_stack_level_count() const = 0;
	virtual int debug_get_stack_level_line(int p_level) const = 0;
	virtual String debug_get_stack_level_function(int p_level) const = 0;
	virtual String debug_get_stack_level_source(int p_level) const = 0;
	virtual void debug_get_stack_level_locals(
			int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) = 0;
	virtual void debug_get_stack_level_members(
			int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) = 0;
	virtual ScriptInstance *debug_get_stack_level_instance(int p_level) { return nullptr; }
	virtual void debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) = 0;
	virtual String debug_parse_stack_level_expression(
			int p_level, const String &p_expression, int p_max_subitems = -1, int p_max_depth = -1) = 0;
	// The stack of the calls that run; it needn't be stopped for this.
	virtual Vector<StackInfo> debug_get_current_stack_info() { return Vector<StackInfo>(); }

	virtual void reload_all_scripts() = 0;
	virtual void reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) = 0;

	virtual void get_recognized_extensions(List<String> *p_extensions) const = 0;
	virtual void get_public_functions(List<MethodInfo> *p_functions) const = 0;
	virtual void get_public_constants(List<Pair<String, Variant>> *p_constants) const = 0;

	// Both fill at most `p_info_max` records and return how many they filled.
	virtual void profiling_start() = 0;
	virtual void profiling_stop() = 0;
	virtual int profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) = 0;
	virtual int profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) = 0;

	// What the language keeps for an object that has none of its scripts.
	virtual void *alloc_instance_binding_data(Object *p_object) { return nullptr; }
	virtual void free_instance_binding_data(void *p_data) {}
	virtual void refcount_incremented_instance_binding(Object *p_object) {}
	virtual bool refcount_decremented_instance_binding(Object *p_object) { return true; }

	// Once per frame.
	virtual void frame() {}

	// Classes that a script declares by name for the whole project.
	virtual bool handles_global_class_type(const String &p_type) const { return false; }
	virtual String get_global_class_name(const String &p_path, String *r_base_type = nullptr, String *r_icon_path = nullptr) const {
		return String();
	}

	virtual ~ScriptLanguage() {}
};

// The registered languages and the project's named script classes. Both change on the main thread only, at start-up and
// shut-down; other threads read them in between.
class ScriptServer {
	static constexpr int MAX_LANGUAGES = 16;

	struct GlobalScriptClass {
		StringName language;
		String path;
		StringName base;
	};

	static ScriptLanguage *_languages[MAX_LANGUAGES];
	// Threads may begin while languages come.
	static std::atomic<int> _language_count;
	static bool languages_finished;
	static HashMap<StringName, GlobalScriptClass> global_classes;

public:
	static void register_language(ScriptLanguage *p_language);
	// The last language takes the place of the one that leaves.
	static void unregister_language(const ScriptLanguage *p_language);
	static int get_language_count() { return _language_count; }
	static ScriptLanguage *get_language(int p_idx);

	// After all languages have registered: reads the project's named classes and starts the languages.
	static void init_languages();
	// From here on nobody calls into script instances and bindings any more.
	static void finish_languages();
	static bool are_languages_finished() { return languages_finished; }

	static void thread_enter();
	static void thread_exit();

	static bool is_scripting_enabled() { return true; }
	static bool is_reload_scripts_on_save_enabled() { return false; }

	static void add_global_class(const StringName &p_class, const StringName &p_base, const StringName &p_language, const String &p_path);
	static bool is_global_class(const StringName &p_class);
	static String get_global_class_path(const String &p_class);
	// The first base that no script declares.
	static StringName get_global_class_native_base(const String &p_class);
	// Sorted by text.
	static void get_global_class_list(List<StringName> *r_global_classes);
};
