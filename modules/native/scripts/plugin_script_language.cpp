#include "modules/native/scripts/plugin_script_language.h"

#include "core/containers/local_vector.h"
#include "core/files/file_access.h"
#include "core/script/code_completion_option.h"
#include "core/variant/property_info.h"
#include "modules/native/adapters.h"
#include "modules/native/scripts/plugin_script.h"

// Life.

PluginScriptLanguage::PluginScriptLanguage(NativeTwin p_twin, const quenra_pluginscript_language_desc &p_desc) :
		twin(p_twin), library(NativeLibraryCall::get_library()), _desc(p_desc),
		resource_loader(memnew(ResourceFormatLoaderPluginScript(this))), resource_saver(memnew(ResourceFormatSaverPluginScript(this))) {}

PluginScriptLanguage::~PluginScriptLanguage() {
	const MutexLock lock(_lock);
	LEAVE_IF("Condition \"_first != 0\" is true.", script_list.first(), (void)0,
			"Scripts of the language \"" + get_name() + "\" are still in use.");
	while (SelfList<PluginScriptResource> *item = script_list.first()) {
		script_list.remove(item);
		item->self()->forget_language();
	}
}

void PluginScriptLanguage::add() {
	ScriptServer::register_language(this);
	ResourceLoader::add_resource_format_loader(resource_loader);
	ResourceSaver::add_resource_format_saver(resource_saver);
}

void PluginScriptLanguage::remove() {
	ScriptServer::unregister_language(this);
	ResourceLoader::remove_resource_format_loader(resource_loader);
	ResourceSaver::remove_resource_format_saver(resource_saver);
}

static Error _check_language_desc(const quenra_pluginscript_language_desc *desc) {
	FAIL_IF_V(!desc->name || desc->name == String(), ERR_BUG);
	FAIL_IF_V(!desc->type || desc->type == String(), ERR_BUG);
	FAIL_IF_V(!desc->extension || desc->extension == String(), ERR_BUG);
	FAIL_IF_V(!desc->recognized_extensions || !desc->recognized_extensions[0], ERR_BUG);
	FAIL_IF_V(!desc->init, ERR_BUG);
	FAIL_IF_V(!desc->finish, ERR_BUG);
	FAIL_IF_V(!desc->add_global_constant, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.init, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.finish, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.instance_desc.init, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.instance_desc.finish, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.instance_desc.set_prop, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.instance_desc.get_prop, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.instance_desc.call_method, ERR_BUG);
	FAIL_IF_V(!desc->script_desc.instance_desc.notification, ERR_BUG);
	return OK;
}

void PluginScriptLanguage::register_language(NativeTwin p_twin, const quenra_pluginscript_language_desc *p_desc) {
	NativeModule *module = NativeModule::get(p_twin);
	if (!module) {
		return;
	}
	if (_check_language_desc(p_desc) != OK) {
		report_native(String(get_native_names(p_twin).symbol_prefix) + "pluginscript_register_language", "Method failed.", "");
		return;
	}
	module->add_plugin_language(*p_desc);
}

void PluginScriptLanguage::finish() {
	_desc.finish(data);
	data = nullptr;
	is_finished = true;
}

// Scripts.

void PluginScriptLanguage::add_script(SelfList<PluginScriptResource> *p_item) {
	const MutexLock lock(_lock);
	script_list.add(p_item);
}

void PluginScriptLanguage::remove_script(SelfList<PluginScriptResource> *p_item) {
	const MutexLock lock(_lock);
	script_list.remove(p_item);
}

Script *PluginScriptLanguage::create_script() const {
	PluginScriptResource *script = PluginScriptResource::of(ClassDB::instance(get_type()), twin);
	FAIL_NULL_V(script, nullptr);
	script->init(const_cast<PluginScriptLanguage *>(this));
	return script;
}

Ref<Script> PluginScriptLanguage::get_template(const String &p_class_name, const String &p_base_class_name) const {
	const Ref<Script> script(create_script());
	if (_desc.get_template_source_code && script.is_valid()) {
		script->set_source_code(
				from_block<String>(_desc.get_template_source_code(data, as_block(&p_class_name), as_block(&p_base_class_name))));
	}
	return script;
}

// Editing.

void PluginScriptLanguage::_append(List<String> *r_list, const char *const *p_texts) {
	for (; p_texts && *p_texts; ++p_texts) {
		r_list->push_back(*p_texts);
	}
}

template <typename T>
static void append(List<T> *r_list, const PoolVector<T> &p_values) {
	const typename PoolVector<T>::Read values = p_values.read();
	for (int i = 0; i < p_values.size(); ++i) {
		r_list->push_back(values[i]);
	}
}

bool PluginScriptLanguage::validate(const String &p_script, int &r_line_error, int &r_col_error, String &r_test_error, const String &p_path,
		List<String> *r_functions, List<Warning> *r_warnings, Set<int> *r_safe_lines) const {
	if (!_desc.validate) {
		return true;
	}
	PoolStringArray functions;
	const bool is_valid = _desc.validate(
			data, as_block(&p_script), &r_line_error, &r_col_error, as_block(&r_test_error), as_block(&p_path), as_block(&functions));
	if (r_functions) {
		append(r_functions, functions);
	}
	return is_valid;
}

int PluginScriptLanguage::find_function(const String &p_function, const String &p_code) const {
	return _desc.find_function ? _desc.find_function(data, as_block(&p_function), as_block(&p_code)) : -1;
}

String PluginScriptLanguage::make_function(const String &p_class, const String &p_name, const Vector<String> &p_args) const {
	if (!_desc.make_function) {
		return String();
	}
	PoolStringArray args;
	for (const String &arg : p_args) {
		args.push_back(arg);
	}
	return from_block<String>(_desc.make_function(data, as_block(&p_class), as_block(&p_name), as_block(&args)));
}

Error PluginScriptLanguage::complete_code(const String &p_code, const String &p_path, Object *p_owner,
		List<ScriptCodeCompletionOption> *r_options, bool &r_force, String &r_call_hint) {
	if (!_desc.complete_code) {
		return ERR_UNAVAILABLE;
	}
	Array options;
	const quenra_error error = _desc.complete_code(
			data, as_block(&p_code), as_block(&p_path), as_block(p_owner), as_block(&options), &r_force, as_block(&r_call_hint));
	for (const String option : options) {
		r_options->push_back({ ScriptCodeCompletionOption::KIND_PLAIN_TEXT, option, option });
	}
	return Error(error);
}

void PluginScriptLanguage::auto_indent_code(String &p_code, int p_from_line, int p_to_line) const {
	if (_desc.auto_indent_code) {
		_desc.auto_indent_code(data, as_block(&p_code), p_from_line, p_to_line);
	}
}

void PluginScriptLanguage::add_global_constant(const StringName &p_variable, const Variant &p_value) {
	const String name = p_variable;
	_desc.add_global_constant(data, as_block(&name), as_block(&p_value));
}

void PluginScriptLanguage::get_public_functions(List<MethodInfo> *p_functions) const {
	if (_desc.get_public_functions) {
		Array functions;
		_desc.get_public_functions(data, as_block(&functions));
		for (const Variant &function : functions) {
			p_functions->push_back(MethodInfo::from_dict(function));
		}
	}
}

void PluginScriptLanguage::get_public_constants(List<Pair<String, Variant>> *p_constants) const {
	if (_desc.get_public_constants) {
		Dictionary constants;
		_desc.get_public_constants(data, as_block(&constants));
		for (Dictionary::Entry entry; constants.next_entry(entry);) {
			p_constants->push_back({ *entry.key, *entry.value });
		}
	}
}

// Debugging.

String PluginScriptLanguage::debug_get_error() const {
	return _desc.debug_get_error ? from_block<String>(_desc.debug_get_error(data)) : "Nothing";
}

int PluginScriptLanguage::debug_get_stack_level_count() const {
	return _desc.debug_get_stack_level_count ? _desc.debug_get_stack_level_count(data) : 1;
}

int PluginScriptLanguage::debug_get_stack_level_line(int p_level) const {
	return _desc.debug_get_stack_level_line ? _desc.debug_get_stack_level_line(data, p_level) : 1;
}

String PluginScriptLanguage::debug_get_stack_level_function(int p_level) const {
	return _desc.debug_get_stack_level_function ? from_block<String>(_desc.debug_get_stack_level_function(data, p_level)) : "Nothing";
}

String PluginScriptLanguage::debug_get_stack_level_source(int p_level) const {
	return _desc.debug_get_stack_level_source ? from_block<String>(_desc.debug_get_stack_level_source(data, p_level)) : "Nothing";
}

// Calls a function that fills a list of names and one of values.
template <typename F, typename... P>
static void list_values(F p_function, List<String> *p_names, List<Variant> *p_values, int p_max_subitems, int p_max_depth, P... p_args) {
	if (p_function) {
		PoolStringArray names;
		Array values;
		p_function(p_args..., as_block(&names), as_block(&values), p_max_subitems, p_max_depth);
		append(p_names, names);
		for (const Variant &value : values) {
			p_values->push_back(value);
		}
	}
}

void PluginScriptLanguage::debug_get_stack_level_locals(
		int p_level, List<String> *p_locals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	list_values(_desc.debug_get_stack_level_locals, p_locals, p_values, p_max_subitems, p_max_depth, data, p_level);
}

void PluginScriptLanguage::debug_get_stack_level_members(
		int p_level, List<String> *p_members, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	list_values(_desc.debug_get_stack_level_members, p_members, p_values, p_max_subitems, p_max_depth, data, p_level);
}

void PluginScriptLanguage::debug_get_globals(List<String> *p_globals, List<Variant> *p_values, int p_max_subitems, int p_max_depth) {
	list_values(_desc.debug_get_globals, p_globals, p_values, p_max_subitems, p_max_depth, data);
}

String PluginScriptLanguage::debug_parse_stack_level_expression(
		int p_level, const String &p_expression, int p_max_subitems, int p_max_depth) {
	return _desc.debug_parse_stack_level_expression ? from_block<String>(_desc.debug_parse_stack_level_expression(
															  data, p_level, as_block(&p_expression), p_max_subitems, p_max_depth))
													: "Nothing";
}

// Profiling.

void PluginScriptLanguage::profiling_start() {
	if (_desc.profiling_start) {
		const MutexLock lock(_lock);
		_desc.profiling_start(data);
	}
}

void PluginScriptLanguage::profiling_stop() {
	if (_desc.profiling_stop) {
		const MutexLock lock(_lock);
		_desc.profiling_stop(data);
	}
}

int PluginScriptLanguage::_get_profile(decltype(_desc.profiling_get_frame_data) p_function, ProfilingInfo *p_info_arr, int p_info_max) {
	if (!p_function || p_info_max <= 0) {
		return 0;
	}
	LocalVector<quenra_pluginscript_profiling_data> records;
	records.resize(p_info_max);
	const int written = p_function(data, records.ptr(), p_info_max);
	FAIL_IF_V(written > p_info_max, 0, "The library wrote more records than it had room for.");
	for (int i = 0; i < written; ++i) {
		const quenra_pluginscript_profiling_data &record = records[i];
		p_info_arr[i] = { from_block<StringName>(record.signature), uint64_t(record.call_count), uint64_t(record.total_time),
			uint64_t(record.self_time) };
	}
	return written;
}

int PluginScriptLanguage::profiling_get_accumulated_data(ProfilingInfo *p_info_arr, int p_info_max) {
	return _get_profile(_desc.profiling_get_accumulated_data, p_info_arr, p_info_max);
}

int PluginScriptLanguage::profiling_get_frame_data(ProfilingInfo *p_info_arr, int p_info_max) {
	return _get_profile(_desc.profiling_get_frame_data, p_info_arr, p_info_max);
}

void PluginScriptLanguage::frame() {
	if (_desc.profiling_frame) {
		_desc.profiling_frame(data);
	}
}

// Files.

Ref<Resource> ResourceFormatLoaderPluginScript::load(const String &p_path, const String &p_original_path, Error *r_error) {
	if (r_error) {
		*r_error = ERR_FILE_CANT_OPEN;
	}
	const Ref<Script> script(language->create_script());
	PluginScriptResource *plugin_script = PluginScriptResource::of(script.ptr(), language->get_twin());
	const Error err = plugin_script->load_source_code(p_path);
	if (err != OK) {
		report_native(
				vformat("ResourceFormatLoader%s::load", language->get_type()), "Condition \"err != OK\" is true. Returned: RES()", "");
		return nullptr;
	}
	script->set_path(p_original_path);
	script->reload();
	if (r_error) {
		*r_error = OK;
	}
	return script;
}

String ResourceFormatLoaderPluginScript::get_resource_type(const String &p_path) const {
	return p_path.get_extension().to_lower() == language->get_extension() ? language->get_type() : String();
}

Error ResourceFormatSaverPluginScript::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	const auto report = [this](const char *p_error) {
		report_native(vformat("ResourceFormatSaver%s::save", language->get_type()), p_error, "");
	};
	const PluginScriptResource *script = PluginScriptResource::of(p_resource.ptr(), language->get_twin());
	if (!script) {
		report("Condition \"sqscr.is_null()\" is true. Returned: ERR_INVALID_PARAMETER");
		return ERR_INVALID_PARAMETER;
	}
	Error err;
	const FileAccessRef file = FileAccess::open_to_replace(p_path, &err);
	if (err) {
		report("Condition \"err\" is true. Returned: err");
		return err;
	}
	file->store_string(script->get_source_code());
	file->close();
	const Error write_error = file->get_error();
	return write_error == OK || write_error == ERR_FILE_EOF ? OK : ERR_CANT_CREATE;
}

bool ResourceFormatSaverPluginScript::recognize(const Ref<Resource> &p_resource) const {
	return PluginScriptResource::of(p_resource.ptr(), language->get_twin());
}

void ResourceFormatSaverPluginScript::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (recognize(p_resource)) {
		p_extensions->push_back(language->get_extension());
	}
}
