// A script language that a native library brings: passes what the engine asks on to the functions in the library's description.
// It belongs to its `NativeModule`.
//
// The library's file stays open as long as the language is there. Once the language has finished, nobody calls into it any more, also
// not for scripts and instances that are left.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/self_list.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "core/script/script_language.h"
#include "modules/native/native_object.h"

class PluginScriptResource;

class PluginScriptLanguage : public ScriptLanguage {
	const NativeTwin twin;
	const std::shared_ptr<OpenNativeLibrary> library;
	// A copy, but its texts and lists are the library's.
	const quenra_pluginscript_language_desc _desc;
	const Ref<ResourceFormatLoader> resource_loader;
	const Ref<ResourceFormatSaver> resource_saver;
	void *data = nullptr;
	bool is_finished = false;
	Mutex _lock;
	// Under the lock.
	SelfList<PluginScriptResource>::List script_list;

	static void _append(List<String> *r_list, const char *const *p_texts);
	int _get_profile(decltype(_desc.profiling_get_frame_data) p_function, ProfilingInfo *p_info_arr, int p_info_max);

public:
	PluginScriptLanguage(NativeTwin p_twin, const quenra_pluginscript_language_desc &p_desc);
	// Scripts that are left lose it.
	~PluginScriptLanguage() override;
	// To and from the engine's languages and formats.
	void add();
	void remove();

	// What libraries call. Refuses a description that lacks something.
	static void register_language(NativeTwin p_twin, const quenra_pluginscript_language_desc *p_desc);

	NativeTwin get_twin() const { return twin; }
	void *get_data() const { return data; }
	// Null once the language has finished.
	const quenra_pluginscript_script_desc *get_script_desc() const { return is_finished ? nullptr : &_desc.script_desc; }
	void add_script(SelfList<PluginScriptResource> *p_item);
	void remove_script(SelfList<PluginScriptResource> *p_item);

	String get_name() const override { return _desc.name; }
	void init() override { data = _desc.init(); }
	String get_type() const override { return get_native_names(twin).plugin_script_class; }
	String get_extension() const override { return _desc.extension; }
	Error execute_file(const String &p_path) override { return OK; }
	void finish() override;

	void get_reserved_words(List<String> *p_words) const override { _append(p_words, _desc.reserved_words); }
	void get_comment_delimiters(List<String> *p_delimiters) const override { _append(p_delimiters, _desc.comment_delimiters); }
	void get_string_delimiters(List<String> *p_delimiters) const override { _append(p_delimiters, _desc.string_delimiters); }
	Ref<Script> get_template(const String &p_class_name, const String &p_base_class_name) const override;
	bool validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path = "",
			List<String> *r_functions = nullptr, List<Warning> *r_warnings = nullptr, Set<int> *r_safe_lines = nullptr) const override;
	Script *create_script() const override;
	bool has_named_classes() const override { return _desc.has_named_classes; }
	bool supports_builtin_mode() const override { return _desc.supports_builtin_mode; }
	int find_function(const String &p_function, const String &p_code) const override;
	String make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const override;
	Error complete_code(const String &p_code, const String &p_path, Object *p_owner, List<ScriptCodeCompletionOption> *r_options,
			bool &r_force, String &r_call_hint) override;
	void auto_indent_code(String &p_code, int p_from_line, int p_to_line) const override;
	void add_global_constant(const StringName &p_variable, const Variant &p_value) override;

	String debug_get_error() const override;
	int debug_get_stack_level_count() const override;
	int debug_get_stack_level_line(int p_level) const override;
	String debug_get_stack_level_function(int p_level) const override;
	String debug_get_stack_level_source(int p_level) const override;
	void debug_get_stack_level_locals(
			int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	void debug_get_stack_level_members(
			int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	void debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems = -1, int p_max_depth = -1) override;
	String debug_parse_stack_level_expression(
			int p_level, const String &p_expression, int p_max_subitems = -1, int p_max_depth = -1) override;

	void reload_all_scripts() override {}
	void reload_tool_script(const Ref<Script> &p_script, bool p_soft_reload) override {}
	void get_recognized_extensions(List<String> *p_extensions) const override { _append(p_extensions, _desc.recognized_extensions); }
	void get_public_functions(List<MethodInfo> *p_functions) const override;
	void get_public_constants(List<Pair<String, Variant>> *p_constants) const override;

	void profiling_start() override;
	void profiling_stop() override;
	int profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) override;
	int profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) override;
	void frame() override;
};

// The files that hold the scripts' source. They belong to the language.
class ResourceFormatLoaderPluginScript : public ResourceFormatLoader {
	PluginScriptLanguage *const language;

public:
	explicit ResourceFormatLoaderPluginScript(PluginScriptLanguage *p_language) : language(p_language) {}

	// Gives a script also when it doesn't compile.
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override { p_extensions->push_back(language->get_extension()); }
	bool handles_type(const String &p_type) const override { return p_type == "Script" || p_type == language->get_type(); }
	String get_resource_type(const String &p_path) const override;
};

class ResourceFormatSaverPluginScript : public ResourceFormatSaver {
	PluginScriptLanguage *const language;

public:
	explicit ResourceFormatSaverPluginScript(PluginScriptLanguage *p_language) : language(p_language) {}

	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
