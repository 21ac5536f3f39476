// The classes that native libraries offer to scripts, as a language of the engine. Each module has one; it belongs to its
// `NativeModule`.
//
// A library is opened for the first `NativeScript` that names it, always on the main thread, and registers its classes while its
// entry point "nativescript_init" runs. Another thread that loads such a script from a file waits for that. When the last of its scripts
// goes, a reloadable library is closed; if its code runs just then, or this is another thread, that waits for the next frame. No lock is
// held while a library's code runs.
#pragma once

#include "core/base/mutex.h"
#include "core/base/semaphore.h"
#include "core/containers/hash_map.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "core/script/script_language.h"
#include "core/variant/property_info.h"
#include "modules/native/native_module.h"
#include "modules/native/scripts/native_bindings.h"

class NativeScriptResource;

// One class of a library. Stays at its address as long as the library is open.
struct NativeScriptDesc {
	struct Method {
		quenra_instance_method method = {};
		MethodInfo info;
		// As the library gave it.
		int rpc_mode = 0;
		String documentation;
	};
	struct Property {
		quenra_property_set_func setter = {};
		quenra_property_get_func getter = {};
		PropertyInfo info;
		Variant default_value;
		int rset_mode = 0;
		String documentation;
	};
	struct Signal {
		MethodInfo signal;
		String documentation;
	};

	// Each in the order of registration.
	HashMap<StringName, Method> methods;
	HashMap<StringName, Property> properties;
	HashMap<StringName, Signal> signals;
	// Methods that are asked for with every property, notification or change of hands. Null for those that aren't there.
	const Method *set_fallback = nullptr;
	const Method *get_fallback = nullptr;
	const Method *notification = nullptr;
	const Method *refcount_incremented = nullptr;
	const Method *refcount_decremented = nullptr;

	StringName base;
	// The engine class that an owner is made as.
	StringName instance_base_type;
	// Null when the same library hadn't registered the base yet.
	NativeScriptDesc *base_desc = nullptr;
	quenra_instance_create_func create_callback = {};
	quenra_instance_destroy_func destroy_callback = {};
	String documentation;
	const void *type_tag = nullptr;
	bool is_tool = false;

	void add_method(const StringName &p_name, const Method &p_method);
};

class NativeScriptLanguage : public ScriptLanguage {
public:
	// Times in the unit in which libraries report them.
	struct ProfileData {
		StringName signature;
		uint64_t call_count = 0;
		uint64_t total_time = 0;
		uint64_t frame_call_count = 0;
		uint64_t frame_total_time = 0;
		uint64_t last_frame_call_count = 0;
		uint64_t last_frame_total_time = 0;
	};

private:
	using Callback = void (*)();

	// What is known of one file.
	struct Library {
		HashMap<StringName, NativeScriptDesc> classes;
		// Null until it is opened.
		Ref<Reference> native;
		Set<NativeScriptResource *> scripts;
		// Null where the library has none.
		Callback frame = nullptr;
		Callback thread_enter = nullptr;
		Callback thread_exit = nullptr;
		// Entry points that run just now.
		int running = 0;
		// The library's classes are known to the main thread alone.
		bool is_registering = false;
		// The library's last script went.
		bool is_released = false;
	};

	const NativeTwin twin;
	const Ref<ResourceFormatLoader> loader;
	const Ref<ResourceFormatSaver> saver;

	// Guards all that follows.
	Mutex mutex;
	Map<String, Library *> _libraries;
	// Named on other threads, and not opened yet.
	Set<NativeScriptResource *> pending_scripts;
	// Of the threads that wait for that.
	LocalVector<const Semaphore *> waiting_threads;
	Map<StringName, ProfileData> profile_data;
	// For a look without the lock.
	std::atomic<bool> has_pending_registrations = false;
	std::atomic<bool> has_released_libraries = false;
	std::atomic<uint32_t> generation = 1;

	String _get_function(const char *p_name) const { return String(get_native_names(twin).script_class) + "Language::" + p_name; }
	Library *_find(const String &p_path);
	// Entry points have returned, under the lock.
	void _end_run(Library &p_library);
	static void _free_callbacks(HashMap<StringName, NativeScriptDesc> &p_classes);
	// On the main thread.
	void _open_pending_libraries();
	static void _answer_others(void *p_self) { static_cast<NativeScriptLanguage *>(p_self)->_open_pending_libraries(); }
	void _close_released_libraries();
	void _call_libraries(Callback Library::*p_callback);
	int _get_profile(ProfilingInfo *p_info_arr, int p_info_max, bool p_is_last_frame);

public:
	// What libraries attach to objects of any kind.
	NativeBindings bindings;

	// Null while the module isn't registered.
	static NativeScriptLanguage *get(NativeTwin p_twin);

	explicit NativeScriptLanguage(NativeTwin p_twin);
	~NativeScriptLanguage() override;
	// To and from the engine's languages and formats.
	void add();
	void remove();

	// For scripts. The first opens the library at once on the main thread, and for others when that one next looks.
	void register_script(NativeScriptResource *p_script);
	// For other threads than the main one, with a library that a registered script has named: returns when it is open.
	void wait_for_library(const String &p_path);
	void unregister_script(NativeScriptResource *p_script);
	// Opens it unless it is open.
	void init_library(const Ref<Resource> &p_library);
	// Closes nothing, but takes its classes from every library.
	void unload_libraries();
	// Changes whenever `find_class` may have another answer.
	uint32_t get_generation() const { return generation.load(std::memory_order_acquire); }
	// Null when there is none. What it says may be kept as long as the generation, which is then not 0, stays the same.
	NativeScriptDesc *find_class(const String &p_path, const StringName &p_name, uint32_t &r_generation);

	// Whether the library is open and its entry point has returned.
	bool has_registered_classes(const String &p_path);

	// For libraries, which name themselves by their path.
	NativeScriptDesc *get_library_class(const String &p_path, const StringName &p_name);
	void register_class(const String &p_path, const StringName &p_name, const StringName &p_base,
			const quenra_instance_create_func &p_create, const quenra_instance_destroy_func &p_destroy, bool p_is_tool);
	void profiling_add_data(const StringName &p_signature, uint64_t p_time);

	String get_name() const override { return get_type(); }
	void init() override {}
	String get_type() const override { return get_native_names(twin).script_class; }
	String get_extension() const override { return get_native_names(twin).script_extension; }
	Error execute_file(const String &p_path) override { return OK; }
	void finish() override { unload_libraries(); }

	void get_reserved_words(List<String> *p_words) const override {}
	void get_comment_delimiters(List<String> *p_delimiters) const override {}
	void get_string_delimiters(List<String> *p_delimiters) const override {}
	Ref<Script> get_template(const String &p_class_name, const String &p_base_class_name) const override;
	bool validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path = "",
			List<String> *r_functions = nullptr, List<Warning> *r_warnings = nullptr, Set<int> *r_safe_lines = nullptr) const override {
		return true;
	}
	Script *create_script() const override;
	bool has_named_classes() const override { return true; }
	bool supports_builtin_mode() const override { return true; }
	int find_function(const String &p_function, const String &p_code) const override { return -1; }
	String make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const override { return String(); }
	void auto_indent_code(String &p_code, int p_from_line, int p_to_line) const override {}
	void add_global_constant(const StringName &p_variable, const Variant &p_value) override {}

	void thread_enter() override { _call_libraries(&Library::thread_enter); }
	void thread_exit() override { _call_libraries(&Library::thread_exit); }

	String debug_get_error() const override { return String(); }
	int debug_get_stack_level_count() const override { return -1; }
	int debug_get_stack_level_line(int p_level) const override { return -1; }
	String debug_get_stack_level_function(int p_level) const override { return String(); }
	String debug_get_stack_level_source(int p_level) const override { return String(); }
	void debug_get_stack_level_locals(
			int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override {}
	void debug_get_stack_level_members(
			int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override {}
	void debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override {}
	String debug_parse_stack_level_expression(
			int p_level, const String &p_expression, int p_max_subitems = -1, int p_max_depth = -1) override {
		return String();
	}

	void reload_all_scripts() override {}
	void reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) override {}
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back(get_extension()); }
	void get_public_functions(List<MethodInfo> *p_functions) const override {}
	void get_public_constants(List<Pair<String, Variant>> *p_constants) const override {}

	void profiling_start() override;
	// Libraries report all the time.
	void profiling_stop() override {}
	int profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) override {
		return _get_profile(p_info_arr, p_info_max, false);
	}
	int profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) override { return _get_profile(p_info_arr, p_info_max, true); }

	void *alloc_instance_binding_data(Object *p_object) override { return bindings.alloc_object_data(); }
	void free_instance_binding_data(void *p_data) override { bindings.free_object_data(p_data); }
	void refcount_incremented_instance_binding(Object *p_object) override { bindings.refcount_incremented(p_object); }
	bool refcount_decremented_instance_binding(Object *p_object) override { return bindings.refcount_decremented(p_object); }

	void frame() override;
	bool handles_global_class_type(const String &p_type) const override { return p_type == get_type(); }
	String get_global_class_name(const String &p_path, String *r_base_type = nullptr, String *r_icon_path = nullptr) const override;
};
