/*
 * Keeps one module object for each twin and gathers what libraries bring to it: call handlers,
 * script languages, video decoders and libraries that run as singletons. Handlers are kept with
 * the handle of the library they came from, so that `forget_library` can drop them before the file
 * closes. Singletons are started from the project settings by path, and each goes through a
 * `NativeObject` like a library opened by other code. `stop_singletons` has to run before the
 * destructor, which doesn't terminate them itself.
 */
#include "modules/native/native_module.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "modules/native/bridges/video_stream_native.h"
#include "modules/native/native_object.h"
#include "modules/native/scripts/native_script_language.h"
#include "modules/native/scripts/plugin_script_language.h"

// Indexed by the twin's value, so the rows have to keep the order of `NativeTwin`, and the strings
// in a row the order of the fields in `NativeNames`.
static constexpr NativeNames NAMES[] = {
	{ "zbnative", "ZBNative", "ZBNativeLibrary", "zbnlib", "zbnative_", "quenra_", "NativeScript", "zbns", "PluginScript" },
	{ "qnrnative", "QNRNative", "QNRNativeLibrary", "qrnlib", "native_", "qnr_", "QNRNativeScript", "qnns", "QNRPluginScript" },
};

const NativeNames &get_native_names(NativeTwin p_twin) { return NAMES[int(p_twin)]; }

void report_native(
		const String &p_function, const char *p_error, const String &p_message, ErrorType p_type, const char *p_file, int p_line) {
	err_print_error(p_function.utf8().get_data(), p_file, p_line, p_error, p_message.utf8().get_data(), p_type);
}

NativeModule *NativeModule::_modules[2];

// Calls the function with the array of arguments alone.
static quenra_variant call_with_array(void *p_procedure, quenra_array *p_args) {
	// Nothing here can check the signature: a procedure that doesn't take one array pointer and
	// return a `quenra_variant` makes the call undefined.
	return reinterpret_cast<quenra_variant (*)(quenra_array *)>(p_procedure)(p_args);
}

NativeModule::NativeModule(
		NativeTwin p_twin, const Ref<ResourceFormatLoader> &p_library_loader, const Ref<ResourceFormatSaver> &p_library_saver) :
		twin(p_twin),
		library_loader(p_library_loader), library_saver(p_library_saver), script_language(memnew(NativeScriptLanguage(p_twin))),
		video_decoders(memnew(VideoDecoderRegistry)) {
	// Set before the registrations below, so that what they call already finds the module through
	// `get`.
	_modules[int(p_twin)] = this;
	ResourceLoader::add_resource_format_loader(library_loader);
	ResourceSaver::add_resource_format_saver(library_saver);
	script_language->add();
}

NativeModule::~NativeModule() {
	memdelete(video_decoders);
	free_native_trackers();
	for (PluginScriptLanguage *language : plugin_languages) {
		language->remove();
		memdelete(language);
	}
	script_language->remove();
	memdelete(script_language);
	// Scripts that are still there ask for it.
	_modules[int(twin)] = nullptr;
	ResourceLoader::remove_resource_format_loader(library_loader);
	ResourceSaver::remove_resource_format_saver(library_saver);
}

void NativeModule::register_call_type(const StringName &p_name, quenra_native_call_handler p_handler) {
	const void *const function = reinterpret_cast<const void *>(p_handler);
	// The handler's address tells which library it lies in. Without an owner the handle is null,
	// and closing a library leaves the handler in place.
	const std::shared_ptr<OpenNativeLibrary> library = OpenNativeLibrary::find_owner(&function, 1);
	call_types[p_name] = { p_handler, library ? library->handle : nullptr };
}

void NativeModule::forget_library(const void *p_library_handle) {
	script_language->bindings.forget_functions(p_library_handle);
	// The names are collected first, because erasing from the map while walking it could upset the
	// iteration.
	Vector<StringName> names;
	for (const auto &[name, type] : call_types) {
		if (type.library_handle == p_library_handle) {
			names.push_back(name);
		}
	}
	for (const StringName &name : names) {
		call_types.erase(name);
	}
}

quenra_native_call_handler NativeModule::get_call_type(const StringName &p_name, std::shared_ptr<OpenNativeLibrary> &r_library) const {
	if (const CallType *type = call_types.getptr(p_name)) {
		// The map keeps just the handle, since a stored `shared_ptr` would keep the file from
		// closing. The caller gets a fresh one to hold during the call.
		r_library = OpenNativeLibrary::find(type->library_handle);
		return type->handler;
	}
	// Built in, but looked at last: a handler registered under this name comes first.
	return p_name == "standard_varcall" ? call_with_array : nullptr;
}

void NativeModule::_start_singleton(const String &p_path) {
	const NativeNames &names = get_native_names(twin);
	const Ref<Resource> resource = ResourceLoader::load(p_path);
	const NativeLibraryResource *library = NativeLibraryResource::of(resource.ptr(), twin);
	const Ref<Reference> reference(Object::cast_to<Reference>(ClassDB::instance(names.native_class)));
	NativeObject *native = NativeObject::of(reference.ptr(), twin);
	FAIL_NULL(native);
	// With an empty resource `initialize` reports the missing library and fails. So `library`
	// can't be null after the check below.
	native->set_library(library ? resource : Ref<Resource>());
	if (!native->initialize()) {
		return;
	}
	// With the first twin's default prefix this gives `quenra_zbnative_singleton`.
	const String entry_name = vformat("%s%s_singleton", library->get_symbol_prefix(), names.module);
	void *entry = nullptr;
	if (native->get_symbol(entry_name, entry) != OK || !entry) {
		// A library without an entry point stays open to the end: nobody may know what its initialisation has begun.
		err_print_error_with_string_error(vformat("register_%s_types", names.module).utf8().get_data(), __FILE__, __LINE__,
				"No " + entry_name + " in \"" + library->get_current_library_path() + "\" found");
		// The object goes with `reference`, but its destructor doesn't terminate the library and
		// so doesn't set `is_over`, without which the file isn't closed.
		return;
	}
	// From here on `stop_singletons` finds it and will terminate it.
	singletons.push_back(reference);
	// Holds the library open during the entry point, and lets `find_owner` put down to it what the
	// entry point registers.
	const NativeLibraryCall call(native->hold());
	reinterpret_cast<void (*)()>(entry)();
}

void NativeModule::add_plugin_language(const quenra_pluginscript_language_desc &p_desc) {
	PluginScriptLanguage *language = memnew(PluginScriptLanguage(twin, p_desc));
	language->add();
	plugin_languages.push_back(language);
}

// An empty array for a setting that the project doesn't have.
static Array get_paths(const String &p_setting) {
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	return settings->has_setting(p_setting) ? Array(settings->get_setting(p_setting)) : Array();
}

void NativeModule::start_singletons() {
	const String setting = vformat("%s/singletons", get_native_names(twin).module);
	const Array disabled = get_paths(setting + "_disabled");
	// Walks a copy, as an entry point may change the setting while the loop runs. A path that is
	// also in the `_disabled` setting is skipped.
	for (const Variant &path : get_paths(setting).duplicate()) {
		if (!disabled.has(String(path))) {
			_start_singleton(path);
		}
	}
}

void NativeModule::stop_singletons() {
	for (const Ref<Reference> &reference : singletons) {
		NativeObject *native = NativeObject::of(reference.ptr(), twin);
		// Other code may have terminated it already, and a second `terminate` would report an
		// error.
		if (native->is_initialized()) {
			native->terminate();
		}
	}
	singletons.clear();
}
