/*
 * Ties a script resource to a class that a native library has registered, and makes instances of
 * it. set_native_class and set_library give the key, get_script_desc turns it into a description
 * from the language and caches it, and nearly all other methods start from that description and
 * walk its base_desc chain. The cache holds for one generation of the language, and a null
 * description means that the class isn't known now, though it may be later. The loaders and savers
 * at the end hand the work to the text resource format.
 */
#include "modules/native/scripts/native_script.h"

#include "core/object/object_guard.h"
#include "modules/native/native_library.h"
#include "modules/native/scripts/native_script_instance.h"
#include "scene/scenes/resource_format_text.h"

NativeScriptResource::~NativeScriptResource() {
	NativeScriptLanguage *language = NativeScriptLanguage::get(twin);
	// A script is registered only by set_library once it has a library, so one without has nothing
	// to take back.
	if (language && library.is_valid()) {
		language->unregister_script(this);
	}
}

NativeScriptResource *NativeScriptResource::of(Object *p_object, NativeTwin p_twin) {
	// The check by class name is what permits the static_cast. Null and objects of other classes,
	// the other twin's scripts among them, give null.
	return p_object && p_object->is_class(get_native_names(p_twin).script_class) ? static_cast<NativeScriptResource *>(p_object) : nullptr;
}

NativeScriptDesc *NativeScriptResource::get_script_desc() const {
	NativeScriptLanguage *language = NativeScriptLanguage::get(twin);
	if (unlikely(!language)) {
		return nullptr;
	}
	// The usual way takes no lock. A null description is cached like any other, so a missing class
	// isn't searched for again until the generation changes.
	if (likely(desc_generation.load(std::memory_order_acquire) == language->get_generation())) {
		return _desc.load(std::memory_order_relaxed);
	}
	const MutexLock lock(desc_lock);
	uint32_t generation;
	NativeScriptDesc *desc = language->find_class(lib_path, class_name, generation);
	// Zero marks the cache as stale while the pointer changes. The new generation is stored last,
	// with release order, so a thread that sees it also sees the description that belongs to it.
	desc_generation.store(0, std::memory_order_release);
	_desc.store(desc, std::memory_order_release);
	desc_generation.store(generation, std::memory_order_release);
	return desc;
}

// Properties.

void NativeScriptResource::set_native_class(const String &p_class_name) {
	const MutexLock lock(desc_lock);
	class_name = p_class_name;
	// Makes the next get_script_desc look the class up under its new name. The lock keeps a lookup
	// on another thread from reading the name while it changes.
	desc_generation = 0;
}

// Works once: a second library is refused with a warning, and a resource of another kind is
// ignored without one. The library's path is read here and kept, as it is half of the key for
// find_class.
void NativeScriptResource::set_library(const Ref<Resource> &p_library) {
	if (library.is_valid()) {
		const String warning = vformat("Library in %s already set. Do nothing.", get_native_names(twin).script_class);
		report_native(_get_function("set_library"), warning.utf8().get_data(), "", ERROR_TYPE_WARNING);
		return;
	}
	const NativeLibraryResource *description = NativeLibraryResource::of(RefPtr(p_library).get_reference(), twin);
	if (!description) {
		return;
	}
	{
		const MutexLock lock(desc_lock);
		library = p_library;
		lib_path = description->get_current_library_path();
		desc_generation = 0;
	}
	if (NativeScriptLanguage *language = NativeScriptLanguage::get(twin)) {
		language->register_script(this);
		// It has a path while a file of it is being read: whoever loads it there expects the class to be known.
		if (!get_path().empty() && !Thread::is_main_thread()) {
			// desc_lock is free again by now. Waiting with it held would also stop other threads
			// that need it to look up this class. The main thread never waits here.
			language->wait_for_library(lib_path);
		}
	}
}

// What the class declares. Derived classes come first.

template <typename T>
const T *NativeScriptResource::_find_member(const StringName &p_name, HashMap<StringName, T> NativeScriptDesc::*p_members) const {
	// The first hit wins, so a member of a derived class hides one of the same name in its bases.
	// Without a description the loop doesn't run and the result is null. The pointer leads into
	// the description, so it must not be kept.
	for (const NativeScriptDesc *desc = get_script_desc(); desc; desc = desc->base_desc) {
		if (const T *member = (desc->*p_members).getptr(p_name)) {
			return member;
		}
	}
	return nullptr;
}

template <typename T>
void NativeScriptResource::_list_members(
		List<MethodInfo> *r_list, HashMap<StringName, T> NativeScriptDesc::*p_members, MethodInfo T::*p_info) const {
	Set<MethodInfo> infos;
	for (const NativeScriptDesc *desc = get_script_desc(); desc; desc = desc->base_desc) {
		for (const auto &[name, member] : desc->*p_members) {
			// What a derived class declared is already in the set when its bases are reached, so
			// an equal entry of a base is left out. The list is then filled in the set's order,
			// not in that of the classes, behind whatever it held before.
			if (!infos.has(member.*p_info)) {
				infos.insert(member.*p_info);
			}
		}
	}
	for (const MethodInfo &info : infos) {
		r_list->push_back(info);
	}
}

bool NativeScriptResource::has_method(const StringName &p_method) const { return _find_member(p_method, &NativeScriptDesc::methods); }

MethodInfo NativeScriptResource::get_method_info(const StringName &p_method) const {
	const NativeScriptDesc::Method *method = _find_member(p_method, &NativeScriptDesc::methods);
	return method ? method->info : MethodInfo();
}

bool NativeScriptResource::has_script_signal(const StringName &p_signal) const {
	return _find_member(p_signal, &NativeScriptDesc::signals);
}

bool NativeScriptResource::get_property_default_value(const StringName &p_property, Variant &r_value) const {
	const NativeScriptDesc::Property *property = _find_member(p_property, &NativeScriptDesc::properties);
	if (property) {
		// r_value stays as it was when no class in the chain has the property; the result tells
		// the two apart.
		r_value = property->default_value;
	}
	return property;
}

void NativeScriptResource::get_script_signal_list(List<MethodInfo> *r_signals) const {
	_list_members(r_signals, &NativeScriptDesc::signals, &NativeScriptDesc::Signal::signal);
}

void NativeScriptResource::get_script_method_list(List<MethodInfo> *p_list) const {
	_list_members(p_list, &NativeScriptDesc::methods, &NativeScriptDesc::Method::info);
}

// Derived classes come first in an empty list. In one that isn't, each class goes right behind what was there, so base classes do.
void NativeScriptResource::get_script_property_list(List<PropertyInfo> *p_list) const {
	// Taken before anything is added, and null for an empty list. Say the list holds x, the
	// derived class has a and b, and its base has b and c: the first round gives x, a, b, and the
	// second starts behind x again and gives x, c, a, b. The base's b is dropped, as the name is
	// taken.
	List<PropertyInfo>::Element *const entry_back = p_list->back();
	Set<StringName> names;
	for (const NativeScriptDesc *desc = get_script_desc(); desc; desc = desc->base_desc) {
		List<PropertyInfo>::Element *position = entry_back;
		for (const auto &[name, property] : desc->properties) {
			if (!names.has(name)) {
				names.insert(name);
				position = p_list->insert_after(position, property.info);
			}
		}
	}
}

StringName NativeScriptResource::get_instance_base_type() const {
	const NativeScriptDesc *desc = get_script_desc();
	// Empty both for an unknown class and for one that names no base type; _new makes a Reference
	// in the second case.
	return desc ? desc->instance_base_type : StringName();
}

bool NativeScriptResource::is_tool() const {
	const NativeScriptDesc *desc = get_script_desc();
	return desc && desc->is_tool;
}

Ref<Script> NativeScriptResource::get_base_script() const {
	const NativeScriptDesc *desc = get_script_desc();
	if (!desc) {
		return nullptr;
	}
	// Each call makes a new script, so two results for the same class are different objects.
	// Whether the library knows the base class isn't checked here; the new script finds out when
	// it looks for its description.
	const Ref<Script> base(get_language()->create_script());
	NativeScriptResource *ns = of(base.ptr(), twin);
	FAIL_IF_V(!ns, nullptr);
	// The name goes first, so that the script already has it when set_library registers it.
	ns->set_native_class(desc->base);
	ns->set_library(library);
	return base;
}

// Documentation.

template <typename T>
String NativeScriptResource::_get_documentation(
		const char *p_kind, const StringName &p_name, HashMap<StringName, T> NativeScriptDesc::*p_members) const {
	const String function = _get_function("get_") + p_kind + "_documentation";
	// Tells an unknown class from an unknown member, with an error for each. Both return an empty
	// string, as does a member without documentation.
	if (!get_script_desc()) {
		const char *name = get_native_names(twin).script_class;
		report_native(function, "Condition \"!script_data\" is true. Returned: \"\"",
				vformat("Attempt to get %s documentation on invalid %s.", p_kind, name));
		return String();
	}
	const T *member = _find_member(p_name, p_members);
	if (!member) {
		report_native(function, "Method failed. Returning: \"\"",
				vformat("Attempt to get %s documentation for non-existent %s.", p_kind, p_kind));
		return String();
	}
	return member->documentation;
}

String NativeScriptResource::get_class_documentation() const {
	if (const NativeScriptDesc *desc = get_script_desc()) {
		return desc->documentation;
	}
	// Only reached without a description, for the error that _get_documentation reports then. The
	// methods are passed because the template needs some map.
	return _get_documentation("class", StringName(), &NativeScriptDesc::methods);
}

String NativeScriptResource::get_method_documentation(const StringName &p_method) const {
	return _get_documentation("method", p_method, &NativeScriptDesc::methods);
}

String NativeScriptResource::get_signal_documentation(const StringName &p_signal_name) const {
	return _get_documentation("signal", p_signal_name, &NativeScriptDesc::signals);
}

String NativeScriptResource::get_property_documentation(const StringName &p_path) const {
	return _get_documentation("property", p_path, &NativeScriptDesc::properties);
}

// Instances.

bool NativeScriptResource::can_instance() const {
	if (get_script_desc()) {
		return true;
	}
	NativeScriptLanguage *language = NativeScriptLanguage::get(twin);
	// The exchange stands last, so the one message isn't used up while the library has no classes
	// registered yet, when a missing class is no surprise. Scripts without a path stay silent.
	if (!get_path().empty() && language && language->has_registered_classes(lib_path) && !is_missing_class_told.exchange(true)) {
		report_native(_get_function("can_instance"), "Condition \"!script_data\" is true. Returned: false",
				get_path() + ": The library has no class '" + String(class_name) + "', so objects with this script get no instance.");
	}
	return false;
}

Variant NativeScriptResource::_new(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	const NativeScriptDesc *desc = get_script_desc();
	// Stands for both early returns below: no description, and a base type that can't be made.
	r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
	if (!desc) {
		return Variant();
	}
	Object *owner = desc->instance_base_type == StringName() ? memnew(Reference) : ClassDB::instance(desc->instance_base_type);
	if (!owner) {
		return Variant();
	}
	r_error.error = Variant::CallError::CALL_OK;
	Reference *reference = Object::cast_to<Reference>(owner);
	// Keeps a Reference alive while the library's code runs in instance_create, and until the
	// returned Variant has its own hold. For other objects it is null, and the caller gets a bare
	// pointer to manage.
	const Ref<Reference> held(reference);
	const ObjectGuard guard(owner);
	ScriptInstance *instance = instance_create(owner);
	// The library's code may have freed the object, and then neither owner nor instance may be
	// touched. The caller gets an empty Variant, though r_error says CALL_OK.
	if (!guard) {
		return Variant();
	}
	// May be null when instance_create failed; the object is still returned, without an instance.
	owner->set_script_instance(instance);
	return reference ? Variant(held) : Variant(owner);
}

ScriptInstance *NativeScriptResource::instance_create(Object *p_this) {
	const NativeScriptDesc *desc = get_script_desc();
	if (!desc) {
		return nullptr;
	}
	// The library calls methods of the class that it knows, unchecked.
	const StringName &base_type = desc->instance_base_type;
	// With Reference as base type a plain Object is refused, while a Resource passes, since it
	// derives from Reference. A base type that ClassDB doesn't know is not checked.
	if (ClassDB::class_exists(base_type) && !ClassDB::is_parent_class(p_this->get_class_name(), base_type)) {
		report_native(_get_function("instance_create"), "Method failed. Returning: 0",
				"Script inherits from native type '" + String(base_type) + "', so it can't be instanced in object of type: '" +
						p_this->get_class_name() + "'");
		return nullptr;
	}
	NativeScriptInstance *instance = memnew(NativeScriptInstance(p_this, this));
	// With scripting disabled create() is skipped, and the instance is returned without it.
	if (ScriptServer::is_scripting_enabled() && !instance->create(*desc)) {
		// Not memdelete: release() first ends the library's data and gives up the owner's share,
		// and the instance goes when no function runs on it any more.
		instance->release();
		return nullptr;
	}
	return instance;
}

bool NativeScriptResource::instance_has(const Object *p_this) const {
	const ScriptInstance *instance = p_this ? p_this->get_script_instance() : nullptr;
	// Compares the resource, not the class: another script for the same class, or for one derived
	// from it, gives false.
	return instance && instance->get_script().ptr() == this;
}

// Files.

Ref<Resource> ResourceFormatLoaderNativeScript::load(const String &p_path, const String &p_original_path, Error *r_error) {
	// The file is an ordinary text resource under another extension, so a fresh text loader reads
	// it and reports through r_error.
	const Ref<ResourceFormatLoader> text_loader(memnew(ResourceFormatLoaderText));
	return text_loader->load(p_path, p_original_path, r_error);
}

void ResourceFormatLoaderNativeScript::get_recognized_extensions(List<String> *p_extensions) const {
	p_extensions->push_back(get_native_names(twin).script_extension);
}

bool ResourceFormatLoaderNativeScript::handles_type(const String &p_type) const {
	return p_type == "Script" || p_type == get_native_names(twin).script_class;
}

String ResourceFormatLoaderNativeScript::get_resource_type(const String &p_path) const {
	const NativeNames &names = get_native_names(twin);
	// Upper case in the file's extension doesn't matter. An empty result means that the file isn't
	// one of this twin's scripts.
	return p_path.get_extension().to_lower() == names.script_extension ? names.script_class : "";
}

Error ResourceFormatSaverNativeScript::save(const String &p_path, const Ref<Resource> &p_resource, uint32_t p_flags) {
	const Ref<ResourceFormatSaver> text_saver(memnew(ResourceFormatSaverText));
	return text_saver->save(p_path, p_resource, p_flags);
}

bool ResourceFormatSaverNativeScript::recognize(const Ref<Resource> &p_resource) const {
	// Only scripts of the saver's own twin; a null resource gives false.
	return NativeScriptResource::of(p_resource.ptr(), twin);
}

void ResourceFormatSaverNativeScript::get_recognized_extensions(const Ref<Resource> &p_resource, List<String> *p_extensions) const {
	// Without this check the extension would be offered for resources that this saver doesn't
	// recognize.
	if (recognize(p_resource)) {
		p_extensions->push_back(get_native_names(twin).script_extension);
	}
}
