// The text script language: its scripts, what they keep for an object, and the language itself.
#pragma once

#include "core/base/mutex.h"
#include "core/base/spin_lock.h"
#include "core/base/thread.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "core/script/script.h"
#include "core/script/script_language.h"
#include "modules/zbscript/parser/zbscript_parser.h"
#include "modules/zbscript/runtime/zbscript_function.h"

class MethodBind;

// Stands for an engine class in scripts: `Node.new()`.
class ZBScriptNativeClass : public Reference {
	OBJECT_CLASS(ZBScriptNativeClass, Reference);

	StringName name;

protected:
	bool _get(const StringName &p_name, Variant &r_ret) const;
	static void _bind_methods();

public:
	explicit ZBScriptNativeClass(const StringName &p_name);
	const StringName &get_name() const { return name; }
	Variant _new();
};

// What a name stands for in the instances of one script class: found once, then remembered wherever code uses the name. Lives as
// long as the language, because nobody knows all places that remember it; `script` becomes null when the class is compiled anew or
// goes. When no script runs any more it may serve another class, but always the same name.
struct ZBScriptBinding {
	std::atomic<const QNRScript *> script = nullptr;
	// The nearest function of that name along the bases; null for none.
	ZBScriptFunction *function = nullptr;
	// The function's code for calls on an instance, once it has been called.
	mutable std::atomic<const ZBScriptCode *> code = nullptr;
	// The constant that the name stands for in code that runs on the class; null for none.
	const Variant *constant = nullptr;
	// The class that this is, if it is one.
	QNRScript *constant_class = nullptr;
	// Slot of a member that is read and written without functions; -1 for none.
	int readable_member = -1;
	int writable_member = -1;
	// For a name in values of a built-in type, which have no script: the type, and its method of that name; null for none.
	Variant::Type builtin_type = Variant::VARIANT_MAX;
	const void *builtin_method = nullptr;
	// For a name in objects that have no script: their class, and its method of that name; null for none.
	const void *engine_class = nullptr;
	const MethodBind *engine_method = nullptr;
	// While it serves nobody.
	ZBScriptBinding *next_free = nullptr;

	// Null without a function.
	const ZBScriptCode *get_code() const {
		const ZBScriptCode *known = code.load(std::memory_order_acquire);
		return likely(known) ? known : _find_code();
	}

private:
	NEVER_INLINE const ZBScriptCode *_find_code() const;
};

// One class of a script file; inner classes are scripts of their own.
class QNRScript : public Script {
	OBJECT_CLASS(QNRScript, Script);

public:
	struct MemberInfo {
		// Slot in an instance; a derived class goes on after its base.
		int index = 0;
		StringName setter;
		StringName getter;
		RPCMode rpc_mode = RPC_MODE_DISABLED;
		ZBScriptDataType data_type;
	};

private:
	friend class ZBScriptCompiler;
	friend class ZBScriptFunctionState;
	friend class ZBScriptInstance;
	friend class ZBScriptInterpreter;
	friend class ZBScriptLanguage;

	bool tool = false;
	bool valid = false;
	// The engine class that the chain of bases ends at. Set on the last script of the chain only.
	Ref<ZBScriptNativeClass> native;
	Ref<QNRScript> base;
	QNRScript *base_ptr = nullptr;
	// The class that declares this inner class; null once it is gone.
	QNRScript *owner_class = nullptr;
	// References to this inner class within its own file.
	int own_holder_count = 0;
	Set<StringName> member_names;
	Map<StringName, Variant> constants;
	Map<StringName, ZBScriptFunction *> functions;
	// The slots of all members, inherited ones included.
	Map<StringName, MemberInfo> member_indices;
	Map<StringName, Ref<QNRScript>> subclasses;
	Map<StringName, Vector<Pair<StringName, ZBScriptParser::DataType>>> signals;
	Map<StringName, PropertyInfo> member_properties;
	ZBScriptFunction *init_function = nullptr;
	// The same as code, once an instance was made, when that takes no more than a plain `Reference`.
	std::atomic<const ZBScriptCode *> constructor = nullptr;
	// Names of the members, by their slots.
	Vector<StringName> member_layout;
	// Objects of exactly this class, not of derived ones.
	SelfList<ZBScriptInstance>::List instances;
	SpinLock instances_lock;
	String source;
	String script_path;
	String name;
	// Identifies the class across reloads of its file.
	String qualified_name;
	SelfList<QNRScript> language_list_entry;
	SelfList<ZBScriptFunctionState>::List suspended_function_states;
	Map<ObjectID, List<Pair<StringName, Variant>>> saved_reload_state;
	Map<int, String> source_line_texts;
	// What names stand for here, as far as code has asked. Guarded by the language's lock.
	HashMap<StringName, ZBScriptBinding *> bindings;
	// That of `_notification`, once an instance was notified.
	std::atomic<const ZBScriptBinding *> notification_binding = nullptr;

	NEVER_INLINE const ZBScriptCode *_find_constructor();
	// Lets go of the functions and of everything that was found in them.
	void _set_base(const Ref<QNRScript> &p_base);
	void _retire_functions();
	// Compiles this file again, but none that extends it. `p_alone` only tells this function from the other.
	Error reload(bool p_keep_state, bool p_alone);
	void _reload_derived();
	void _report_error(const char *p_function, const String &p_text, int p_line) const;
	// Without running anything.
	ZBScriptInstance *_attach_instance(Object *p_owner, bool p_isref);
	ZBScriptInstance *_create_instance(const Variant **p_args, int p_argcount, Object *p_owner, bool p_isref, Variant::CallError &r_error);
	void _save_orphaned_subclasses();
	// How often this file holds each of its inner classes. Once it is compiled.
	void _count_own_holders();
	// Whether anything outside this file holds one of its inner classes.
	bool _has_used_subclass() const;
	// Lets go of all other scripts but the base; nothing of this one can run any more.
	void _release_classes();
	static void _apply_path_to_subclasses(const Ref<QNRScript> &p_script, const String &p_path);

protected:
	bool _get(const StringName &p_name, Variant &r_ret) const;
	bool _set(const StringName &p_name, const Variant &p_value);
	void _get_property_list(List<PropertyInfo> *p_properties) const;
	static void _bind_methods();

public:
	QNRScript();
	~QNRScript();

	const Map<StringName, Ref<QNRScript>> &get_subclasses() const { return subclasses; }
	const Map<StringName, Variant> &get_constant_map() const { return constants; }
	const Set<StringName> &get_member_names() const { return member_names; }
	const ZBScriptDataType &get_member_type(const StringName &p_member) const;
	const Map<StringName, ZBScriptFunction *> &get_member_functions() const { return functions; }
	const Map<StringName, MemberInfo> &get_member_indices() const { return member_indices; }
	const Ref<ZBScriptNativeClass> &get_native() const { return native; }
	const QNRScript *get_owner_class() const { return owner_class; }
	// The engine class at the end of the chain of bases; null before a compile.
	const ZBScriptNativeClass *get_native_base() const;
	// Null when instances are no plain references, or can't be made.
	const ZBScriptCode *get_constructor() {
		const ZBScriptCode *known = constructor.load(std::memory_order_acquire);
		return likely(known && valid) ? known : _find_constructor();
	}
	const ZBScriptBinding *get_binding(const StringName &p_name);
	// Whether it or a base has a function for them.
	bool has_notifications();
	const String &get_script_class_name() const { return name; }
	const String &get_script_path() const { return script_path; }
	void set_script_path(const String &p_path) { script_path = p_path; }

	bool can_instance() const override { return valid; }
	Ref<Script> get_base_script() const override;
	StringName get_instance_base_type() const override;
	ScriptInstance *instance_create(Object *p_this) override;
	bool instance_has(const Object *p_this) const override;
	bool has_source_code() const override { return !source.empty(); }
	String get_source_code() const override { return source; }
	void set_source_code(const String &p_code) override;
	Error reload(bool p_keep_state = false) override;
	bool has_method(const StringName &p_method) const override { return functions.has(p_method); }
	MethodInfo get_method_info(const StringName &p_method) const override;
	bool is_tool() const override { return tool; }
	bool is_valid() const override { return valid; }
	ScriptLanguage *get_language() const override;
	bool has_script_signal(const StringName &p_signal) const override;
	void get_script_signal_list(List<MethodInfo> *r_signals) const override;
	bool get_property_default_value(const StringName &p_property, Variant &r_value) const override { return false; }
	void get_script_method_list(List<MethodInfo> *p_list) const override;
	void get_script_property_list(List<PropertyInfo> *p_list) const override;
	void get_constants(Map<StringName, Variant> *p_constants) override;
	void get_members(Set<StringName> *p_members) override;
	bool is_line_breakable(int p_line) const override;

	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	using Object::call;
	Variant _new(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

	Error load_source_code(const String &p_path);
	Error load_byte_code(const String &p_path);
	Vector<uint8_t> get_as_byte_code() const;
};

// The members of one object's script.
class ZBScriptInstance : public ScriptInstance {
	friend class QNRScript;
	friend class ZBScriptFunctionState;
	friend class ZBScriptInterpreter;
	friend struct ZBScriptFrame;

	Object *owner = nullptr;
	Ref<QNRScript> script;
	SelfList<ZBScriptInstance> script_entry{ this };
	// The script's layout when `members` was filled; after a reload the values are moved by it.
	Vector<StringName> member_layout;
	Vector<Variant> members;
	bool owner_is_reference = false;
	// How often calls from outside have entered that have not returned yet: on the main thread, which counts without a lock, and on others.
	std::atomic<int> main_thread_entries = 0;
	std::atomic<int> other_thread_entries = 0;
	// Whether one of its calls has ever been suspended.
	bool has_suspended = false;
	SelfList<ZBScriptFunctionState>::List suspended_function_states;

	ZBScriptFunction *_find_function(const StringName &p_name) const;

	// The table of virtual functions that all instances of this class share, and no others.
	static inline std::atomic<const void *> own_functions = nullptr;
	static const void *_get_functions(const ScriptInstance &p_instance) { return *reinterpret_cast<const void *const *>(&p_instance); }

public:
	ZBScriptInstance() { own_functions.store(_get_functions(*this), std::memory_order_relaxed); }
	~ZBScriptInstance();
	// Whether an instance belongs to this language. Asked at each call, where `get_language` would cost another one.
	static bool is_own(const ScriptInstance &p_instance) {
		return _get_functions(p_instance) == own_functions.load(std::memory_order_relaxed);
	}

	// One value for each entry of the script's `member_indices`.
	Variant *get_members() { return members.ptrw(); }

	void count_entry(int p_change) {
		if (Thread::is_main_thread()) {
			main_thread_entries.store(main_thread_entries.load(std::memory_order_relaxed) + p_change, std::memory_order_relaxed);
		} else {
			other_thread_entries += p_change;
		}
	}

	bool set(const StringName &p_name, const Variant &p_value) override;
	bool get(const StringName &p_name, Variant &r_ret) const override;
	void get_property_list(List<PropertyInfo> *p_properties) const override;
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid = nullptr) const override;
	Object *get_owner() override { return owner; }
	void get_method_list(List<MethodInfo> *p_list) const override;
	bool has_method(const StringName &p_method) const override;
	using ScriptInstance::call;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	using ScriptInstance::call_multilevel;
	void call_multilevel(const StringName &p_method, const Variant **p_args, int p_argcount) override;
	void call_multilevel_reversed(const StringName &p_method, const Variant **p_args, int p_argcount) override;
	void notification(int p_notification) override;
	String to_string(bool *r_valid) override;
	Ref<Script> get_script() const override;
	RPCMode get_rpc_mode(const StringName &p_method) const override;
	RPCMode get_rset_mode(const StringName &p_variable) const override;
	ScriptLanguage *get_language() override;

	void reload_members();
};

class ZBScriptLanguage : public ScriptLanguage {
public:
	// One running call, as the debugger sees it. Everything pointed to belongs to the interpreter's frame.
	struct CallLevel {
		Variant *stack = nullptr;
		ZBScriptFunction *function = nullptr;
		ZBScriptInstance *instance = nullptr;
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
	LocalVector<Vector<Variant>> retired_members;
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
	void enter_function(ZBScriptInstance *p_instance, ZBScriptFunction *p_function, Variant *p_stack, int *p_ip, int *p_line);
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

class ResourceFormatLoaderZBScript : public ResourceFormatLoader {
	OBJECT_CLASS(ResourceFormatLoaderZBScript, ResourceFormatLoader);

public:
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
	void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false) override;
};

class ResourceFormatSaverZBScript : public ResourceFormatSaver {
	OBJECT_CLASS(ResourceFormatSaverZBScript, ResourceFormatSaver);

public:
	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
	bool recognize(const Ref<Resource> &p_resource) const override;
};
