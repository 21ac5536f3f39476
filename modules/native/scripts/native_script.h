// A script that stands for one class of a native library: it names the library's description and the class, and the library has
// registered all else. Its files are resources in text form.
//
// Not registered itself: `NativeScript` and `QNRNativeScript` derive from this class and bind its methods as their own. So
// `Object::cast_to` can't look for it: `of` does.
#pragma once

#include "core/object/class_db.h"
#include "core/script/script.h"
#include "modules/native/scripts/native_script_language.h"

class NativeScriptResource : public Script {
	const NativeTwin twin;
	// Set once.
	Ref<Resource> library;
	String lib_path;
	StringName class_name;
	String script_class_name;
	String script_class_icon_path;

	// What the language said last, good as long as its generation is the same. Written under the lock, the generation last.
	mutable Mutex desc_lock;
	mutable std::atomic<NativeScriptDesc *> _desc = nullptr;
	mutable std::atomic<uint32_t> desc_generation = 0;
	mutable std::atomic<bool> is_missing_class_told = false;

	template <typename T>
	const T *_find_member(const StringName &p_name, HashMap<StringName, T> NativeScriptDesc::*p_members) const;
	template <typename T>
	void _list_members(List<MethodInfo> *r_list, HashMap<StringName, T> NativeScriptDesc::*p_members, MethodInfo T::*p_info) const;
	template <typename T>
	String _get_documentation(const char *p_kind, const StringName &p_name, HashMap<StringName, T> NativeScriptDesc::*p_members) const;
	String _get_function(const char *p_name) const { return String(get_native_names(twin).script_class) + "::" + p_name; }

protected:
	template <typename T, typename Library>
	static void bind_methods_of();

public:
	explicit NativeScriptResource(NativeTwin p_twin) : twin(p_twin) {}
	~NativeScriptResource() override;
	// Null for an object of another class, or of the other module's.
	static NativeScriptResource *of(Object *p_object, NativeTwin p_twin);

	NativeTwin get_twin() const { return twin; }
	// Null while the library has no such class.
	NativeScriptDesc *get_script_desc() const;

	// Scripts call it the class name.
	void set_native_class(const String &p_class_name);
	String get_native_class() const { return class_name; }
	void set_library(const Ref<Resource> &p_library);
	Ref<Resource> get_library() const { return library; }
	String get_library_path() const { return lib_path; }
	// The name that the project knows the class by.
	void set_script_class_name(const String &p_class_name) { script_class_name = p_class_name; }
	String get_script_class_name() const { return script_class_name; }
	void set_script_class_icon_path(const String &p_icon_path) { script_class_icon_path = p_icon_path; }
	String get_script_class_icon_path() const { return script_class_icon_path; }

	String get_class_documentation() const;
	String get_method_documentation(const StringName &p_method) const;
	String get_signal_documentation(const StringName &p_signal_name) const;
	String get_property_documentation(const StringName &p_path) const;
	// A new object with an instance. The library makes nothing of the arguments.
	Variant _new(const Variant **p_args, int p_argcount, Variant::CallError &r_error);

	// Says so when a file names a class that its library lacks.
	bool can_instance() const override;
	Ref<Script> get_base_script() const override;
	StringName get_instance_base_type() const override;
	ScriptInstance *instance_create(Object *p_this) override;
	bool instance_has(const Object *p_this) const override;
	bool has_source_code() const override { return false; }
	String get_source_code() const override { return String(); }
	void set_source_code(const String &p_code) override {}
	Error reload(bool p_keep_state = false) override { return FAILED; }
	bool has_method(const StringName &p_method) const override;
	MethodInfo get_method_info(const StringName &p_method) const override;
	bool is_tool() const override;
	bool is_valid() const override { return true; }
	ScriptLanguage *get_language() const override { return NativeScriptLanguage::get(twin); }
	bool has_script_signal(const StringName &p_signal) const override;
	void get_script_signal_list(List<MethodInfo> *r_signals) const override;
	bool get_property_default_value(const StringName &p_property, Variant &r_value) const override;
	void get_script_method_list(List<MethodInfo> *p_list) const override;
	void get_script_property_list(List<PropertyInfo> *p_list) const override;
};

// The methods are cast to T's, for those of this class would bind into `Script`.
template <typename T, typename Library>
void NativeScriptResource::bind_methods_of() {
	ClassDB::bind_method({ "set_class_name", "class_name" }, static_cast<void (T::*)(const String &)>(&T::set_native_class));
	ClassDB::bind_method({ "get_class_name" }, static_cast<String (T::*)() const>(&T::get_native_class));
	ClassDB::bind_method({ "set_library", "library" }, static_cast<void (T::*)(const Ref<Library> &)>(&T::set_library));
	ClassDB::bind_method({ "get_library" }, static_cast<Ref<Library> (T::*)() const>(&T::get_library));
	ClassDB::bind_method({ "set_script_class_name", "class_name" }, static_cast<void (T::*)(const String &)>(&T::set_script_class_name));
	ClassDB::bind_method({ "get_script_class_name" }, static_cast<String (T::*)() const>(&T::get_script_class_name));
	ClassDB::bind_method(
			{ "set_script_class_icon_path", "icon_path" }, static_cast<void (T::*)(const String &)>(&T::set_script_class_icon_path));
	ClassDB::bind_method({ "get_script_class_icon_path" }, static_cast<String (T::*)() const>(&T::get_script_class_icon_path));
	ClassDB::bind_method({ "get_class_documentation" }, static_cast<String (T::*)() const>(&T::get_class_documentation));
	using GetDocumentation = String (T::*)(const StringName &) const;
	ClassDB::bind_method({ "get_method_documentation", "method" }, static_cast<GetDocumentation>(&T::get_method_documentation));
	ClassDB::bind_method({ "get_signal_documentation", "signal_name" }, static_cast<GetDocumentation>(&T::get_signal_documentation));
	ClassDB::bind_method({ "get_property_documentation", "path" }, static_cast<GetDocumentation>(&T::get_property_documentation));
	ClassDB::bind_vararg_method<T>(METHOD_FLAGS_DEFAULT, "new", &T::_new, MethodInfo("new"));

	const StringName name = T::get_class_static();
	ClassDB::add_property(name, PropertyInfo(Variant::STRING, "class_name"), "set_class_name", "get_class_name");
	ClassDB::add_property(name, PropertyInfo(Variant::OBJECT, "library", PROPERTY_HINT_RESOURCE_TYPE, Library::get_class_static()),
			"set_library", "get_library");
	ClassDB::add_property_group(name, "Script Class", "script_class_");
	ClassDB::add_property(name, PropertyInfo(Variant::STRING, "script_class_name"), "set_script_class_name", "get_script_class_name");
	ClassDB::add_property(name, PropertyInfo(Variant::STRING, "script_class_icon_path", PROPERTY_HINT_FILE), "set_script_class_icon_path",
			"get_script_class_icon_path");
}

// The files that hold such scripts.
class ResourceFormatLoaderNativeScript : public ResourceFormatLoader {
	const NativeTwin twin;

public:
	explicit ResourceFormatLoaderNativeScript(NativeTwin p_twin) : twin(p_twin) {}

	Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr) override;
	void get_recognized_extensions(List<String> *p_extensions) const override;
	bool handles_type(const String &p_type) const override;
	String get_resource_type(const String &p_path) const override;
};

class ResourceFormatSaverNativeScript : public ResourceFormatSaver {
	const NativeTwin twin;

public:
	explicit ResourceFormatSaverNativeScript(NativeTwin p_twin) : twin(p_twin) {}

	Error save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags = 0) override;
	bool recognize(const Ref<Resource> &p_resource) const override;
	void get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const override;
};
