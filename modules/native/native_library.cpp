/*
 * Turns a configuration file into the description of a native library and back. `set_config_file`
 * copies the general settings into the fields and the resource's own `ConfigFile`, then picks the
 * path and dependencies that fit the running platform. The `entry/` and `dependency/` properties
 * are written to that same configuration and sent through `set_config_file` again. The loader
 * reads a file straight into the resource's configuration and applies it; the saver writes the
 * fields back before it stores it. The twin decides class name, extension and default prefix.
 */
#include "modules/native/native_library.h"

#include "core/engine/os.h"

static constexpr const char ENTRY_PROPERTY[] = "entry/";
static constexpr const char DEPENDENCY_PROPERTY[] = "dependency/";

// The value of the first key whose tags, joined by dots, are all features of this platform.
static Variant find_for_platform(const Ref<ConfigFile> &p_config_file, const String &p_section) {
	if (!p_config_file->has_section(p_section)) {
		return Variant();
	}
	List<String> keys;
	p_config_file->get_section_keys(p_section, &keys);
	// The order in the section decides, not how exact a key is: if `Windows` stands before
	// `Windows.64` and both fit, `Windows` is taken.
	for (const String &key : keys) {
		bool is_wanted = true;
		for (const String &tag : key.split(".")) {
			is_wanted = is_wanted && OS::get_singleton()->has_feature(tag);
		}
		if (is_wanted) {
			return p_config_file->get_value(p_section, key);
		}
	}
	return Variant();
}

// `config_file` is made here and stays the same object for life. It starts empty: the defaults in
// the fields get into it when a setter runs.
NativeLibraryResource::NativeLibraryResource(NativeTwin p_twin) :
		twin(p_twin), config_file(memnew(ConfigFile)), symbol_prefix(get_native_names(p_twin).symbol_prefix) {}

// `is_class` compares by registered name, so the cast relies on the class of that name deriving
// from this one.
NativeLibraryResource *NativeLibraryResource::of(Object *p_object, NativeTwin p_twin) {
	return p_object && p_object->is_class(get_native_names(p_twin).library_class) ? static_cast<NativeLibraryResource *>(p_object)
																				  : nullptr;
}

void NativeLibraryResource::set_config_file(const Ref<ConfigFile> &p_config_file) {
	FAIL_IF(p_config_file.is_null());
	// A key that is missing gives the default, not the field's present value: a file without
	// `load_once` sets it back to true.
	set_singleton(p_config_file->get_value("general", "singleton", false));
	set_load_once(p_config_file->get_value("general", "load_once", true));
	set_symbol_prefix(p_config_file->get_value("general", "symbol_prefix", get_native_names(twin).symbol_prefix));
	set_reloadable(p_config_file->get_value("general", "reloadable", true));

	const Variant library_path = find_for_platform(p_config_file, "entry");
	// No fitting key gives an empty path, which `NativeObject::initialize` refuses with an error.
	current_library_path = library_path.get_type() == Variant::NIL ? String() : String(library_path);
	current_dependencies = Vector<String>(find_for_platform(p_config_file, "dependencies"));
}

void NativeLibraryResource::set_singleton(bool p_singleton) {
	// The configuration and the field change together, so that what is saved matches what is in
	// force.
	_change("singleton", p_singleton);
	singleton = p_singleton;
}

void NativeLibraryResource::set_load_once(bool p_load_once) {
	_change("load_once", p_load_once);
	load_once = p_load_once;
}

void NativeLibraryResource::set_symbol_prefix(const String &p_symbol_prefix) {
	_change("symbol_prefix", p_symbol_prefix);
	symbol_prefix = p_symbol_prefix;
}

void NativeLibraryResource::set_reloadable(bool p_reloadable) {
	_change("reloadable", p_reloadable);
	reloadable = p_reloadable;
}

// The section that a property's name stands for, and the key in it; false for other properties.
static bool find_value(const String &p_name, String &r_section, String &r_key) {
	const bool is_entry = p_name.begins_with(ENTRY_PROPERTY);
	if (!is_entry && !p_name.begins_with(DEPENDENCY_PROPERTY)) {
		return false;
	}
	// The names differ here: the property prefix is `dependency/`, the section `dependencies`.
	r_section = is_entry ? "entry" : "dependencies";
	// Cuts at the first slash: `entry/Windows.64` gives the section `entry` and the key
	// `Windows.64`.
	r_key = p_name.right(p_name.find("/") + 1);
	return true;
}

bool NativeLibraryResource::_set(const StringName &p_name, const Variant &p_value) {
	String section, key;
	if (!find_value(p_name, section, key)) {
		return false;
	}
	config_file->set_value(section, key, p_value);
	// Handing in its own configuration repeats the search for this platform, so that the current
	// path and dependencies follow the change at once.
	set_config_file(config_file);
	return true;
}

bool NativeLibraryResource::_get(const StringName &p_name, Variant &r_value) const {
	String section, key;
	if (!find_value(p_name, section, key)) {
		return false;
	}
	r_value = config_file->get_value(section, key);
	return true;
}

void NativeLibraryResource::_get_property_list(List<PropertyInfo> *p_list) const {
	for (const auto &[section, prefix] : { std::pair("entry", ENTRY_PROPERTY), std::pair("dependencies", DEPENDENCY_PROPERTY) }) {
		if (config_file->has_section(section)) {
			List<String> keys;
			config_file->get_section_keys(section, &keys);
			for (const String &key : keys) {
				// Joins what `find_value` takes apart, so `_get` and `_set` understand the listed
				// names.
				p_list->push_back(PropertyInfo(Variant::STRING, prefix + key));
			}
		}
	}
}

Ref<Resource> NativeLibraryLoader::load(const String &p_path, const String &p_original_path, Error *r_error) {
	// Made by its registered name, since the class to create is the twin's own and not the base
	// class here. The reference frees it if the check below fails.
	const Ref<Resource> resource(Object::cast_to<Resource>(ClassDB::instance(get_native_names(twin).library_class)));
	NativeLibraryResource *library = NativeLibraryResource::of(resource.ptr(), twin);
	FAIL_NULL_V(library, nullptr);
	const Error error = library->get_config_file()->load(p_path);
	if (r_error) {
		*r_error = error;
	}
	// Done after a failed load too: whatever the configuration lacks then falls back to its
	// default.
	library->set_config_file(library->get_config_file());
	return resource;
}

void NativeLibraryLoader::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back(get_native_names(twin).extension);
}

bool NativeLibraryLoader::handles_type(const String &p_type) const { return p_type == get_native_names(twin).library_class; }

String NativeLibraryLoader::get_resource_type(const String &p_path) const {
	const NativeNames &names = get_native_names(twin);
	// The path's extension is lowered first, so `a.ZBNLIB` counts as well.
	return p_path.get_extension().to_lower() == names.extension ? names.library_class : "";
}

Error NativeLibrarySaver::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	NativeLibraryResource *library = NativeLibraryResource::of(p_resource.ptr(), twin);
	if (!library) {
		return ERR_INVALID_DATA;
	}
	// For one that has never had a configuration.
	library->set_singleton(library->is_singleton());
	library->set_load_once(library->should_load_once());
	library->set_symbol_prefix(library->get_symbol_prefix());
	library->set_reloadable(library->is_reloadable());
	return library->get_config_file()->save(p_path);
}

bool NativeLibrarySaver::recognize(const Ref<Resource> &p_resource) const {
	return NativeLibraryResource::of(p_resource.ptr(), twin) != nullptr;
}

void NativeLibrarySaver::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	if (recognize(p_resource)) {
		p_extensions->push_back(get_native_names(twin).extension);
	}
}
