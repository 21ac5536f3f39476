// Which file holds a native library on each platform, what it needs beside it and how it is loaded: a `ConfigFile` in the form of a
// resource. `NativeObject` opens the file.
//
// Not registered itself: a module's own class derives from this one, names `Resource` as its parent and binds these methods as its
// own. So `Object::cast_to` can't look for it: `of` does.
#pragma once

#include "core/formats/config_file.h"
#include "core/object/class_db.h"
#include "core/object/resource.h"
#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"
#include "modules/native/native_module.h"

class NativeLibraryResource : public Resource {
	const NativeTwin twin;
	// Always holds the general settings that are in force.
	const Ref<ConfigFile> config_file;
	// What `set_config_file` found for this platform.
	String current_library_path;
	Vector<String> current_dependencies;

	bool singleton = false;
	bool load_once = true;
	String symbol_prefix;
	bool reloadable = true;

	void _change(const char *p_key, const Variant &p_value) { config_file->set_value("general", p_key, p_value); }

protected:
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

	template <typename T>
	static void bind_methods_of();

public:
	explicit NativeLibraryResource(NativeTwin p_twin);
	// Null for an object of another class, or of the other module's.
	static NativeLibraryResource *of(Object *p_object, NativeTwin p_twin);

	Ref<ConfigFile> get_config_file() { return config_file; }
	// Takes over the general settings and what another file says of this platform; the file itself stays out.
	void set_config_file(const Ref<ConfigFile> &p_config_file);
	String get_current_library_path() const { return current_library_path; }
	Vector<String> get_current_dependencies() const { return current_dependencies; }

	bool is_singleton() const { return singleton; }
	void set_singleton(bool p_singleton);
	// All objects that open the file share one library.
	bool should_load_once() const { return load_once; }
	void set_load_once(bool p_load_once);
	// Before the name of each entry point.
	String get_symbol_prefix() const { return symbol_prefix; }
	void set_symbol_prefix(const String &p_symbol_prefix);
	// Closed when its last script goes.
	bool is_reloadable() const { return reloadable; }
	void set_reloadable(bool p_reloadable);
};

// The methods are cast to T's, for those of this class would bind into `Resource`.
template <typename T>
void NativeLibraryResource::bind_methods_of() {
	ClassDB::bind_method({ "get_config_file" }, static_cast<Ref<ConfigFile> (T::*)()>(&T::get_config_file));
	ClassDB::bind_method({ "set_config_file", "config_file" }, static_cast<void (T::*)(const Ref<ConfigFile> &)>(&T::set_config_file));
	ClassDB::bind_method({ "get_current_library_path" }, static_cast<String (T::*)() const>(&T::get_current_library_path));
	ClassDB::bind_method({ "get_current_dependencies" }, static_cast<Vector<String> (T::*)() const>(&T::get_current_dependencies));
	ClassDB::bind_method({ "should_load_once" }, static_cast<bool (T::*)() const>(&T::should_load_once));
	ClassDB::bind_method({ "is_singleton" }, static_cast<bool (T::*)() const>(&T::is_singleton));
	ClassDB::bind_method({ "get_symbol_prefix" }, static_cast<String (T::*)() const>(&T::get_symbol_prefix));
	ClassDB::bind_method({ "is_reloadable" }, static_cast<bool (T::*)() const>(&T::is_reloadable));
	ClassDB::bind_method({ "set_load_once", "load_once" }, static_cast<void (T::*)(bool)>(&T::set_load_once));
	ClassDB::bind_method({ "set_singleton", "singleton" }, static_cast<void (T::*)(bool)>(&T::set_singleton));
	ClassDB::bind_method({ "set_symbol_prefix", "symbol_prefix" }, static_cast<void (T::*)(const String &)>(&T::set_symbol_prefix));
	ClassDB::bind_method({ "set_reloadable", "reloadable" }, static_cast<void (T::*)(bool)>(&T::set_reloadable));

	const StringName name = T::get_class_static();
	ClassDB::add_property(name, PropertyInfo(Variant::OBJECT, "config_file", PROPERTY_HINT_RESOURCE_TYPE, "ConfigFile", 0),
			"set_config_file", "get_config_file");
	ClassDB::add_property(name, PropertyInfo(Variant::BOOL, "load_once"), "set_load_once", "should_load_once");
	ClassDB::add_property(name, PropertyInfo(Variant::BOOL, "singleton"), "set_singleton", "is_singleton");
	ClassDB::add_property(name, PropertyInfo(Variant::STRING, "symbol_prefix"), "set_symbol_prefix", "get_symbol_prefix");
	ClassDB::add_property(name, PropertyInfo(Variant::BOOL, "reloadable"), "set_reloadable", "is_reloadable");
}

// The files that hold such descriptions. Derived from like the resource itself.
class NativeLibraryLoader : public ResourceFormatLoader {
	const NativeTwin twin;

public:
	explicit NativeLibraryLoader(NativeTwin p_twin) : twin(p_twin) {}

	// Gives a description also when the file can't be read; only the error tells.
	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
};

class NativeLibrarySaver : public ResourceFormatSaver {
	const NativeTwin twin;

public:
	explicit NativeLibrarySaver(NativeTwin p_twin) : twin(p_twin) {}

	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
