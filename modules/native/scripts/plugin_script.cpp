/*
 * Runs scripts whose language lives in a library, by calling the library's tables of entry points.
 * `load_source_code` reads the text; `reload` passes it to the library and keeps what the returned
 * manifest declares, along with an opaque data pointer. Questions about methods, signals and
 * properties are answered from those kept tables, while an instance forwards property access,
 * calls and notifications to the library with a data pointer of its own. `_release_data` and `end`
 * hand the two kinds of data back. `valid` turns true at the end of a successful `reload`, and
 * both `instance_create` and `_new` refuse without it.
 */
#include "modules/native/scripts/plugin_script.h"

#include "core/files/file_access.h"
#include "core/object/object_guard.h"
#include "modules/native/adapters.h"

// Life.

PluginScriptResource *PluginScriptResource::of(Object *p_object, NativeTwin p_twin) {
	// The class name check is what permits the `static_cast`; null and objects of another class
	// both give null.
	return p_object && p_object->is_class(get_native_names(p_twin).plugin_script_class) ? static_cast<PluginScriptResource *>(p_object)
																						: nullptr;
}

// The list item enters the language's list here and leaves it in the destructor, unless
// `forget_language` came in between.
void PluginScriptResource::init(PluginScriptLanguage *p_language) {
	_language = p_language;
	_language->add_script(&script_list_item);
}

// Drops the data without calling `finish`. With `_language` null, the destructor leaves the list
// alone and `reload` answers ERR_UNCONFIGURED.
void PluginScriptResource::forget_language() {
	_language = nullptr;
	_data = nullptr;
	valid = false;
}

// The data goes back first, while the script is still in the language's list.
PluginScriptResource::~PluginScriptResource() {
	_release_data();
	if (_language) {
		_language->remove_script(&script_list_item);
	}
}

void PluginScriptResource::_release_data() {
	const quenra_pluginscript_script_desc *desc = _get_desc();
	// `_data` is null before the library is entered, so a nested or second call finds nothing to
	// finish and the same pointer isn't given back twice.
	void *const data = std::exchange(_data, nullptr);
	if (desc && data) {
		desc->finish(data);
	}
}

// Source.

Error PluginScriptResource::load_source_code(const String &p_path) {
	Error err;
	const FileAccessRef file = FileAccess::open(p_path, FileAccess::READ, &err);
	if (err) {
		_report("load_source_code", "Condition \"err\" is true. Returned: err", "Cannot open file '" + p_path + "'.");
		return err;
	}
	const uint64_t len = file->get_len();
	Vector<uint8_t> bytes;
	// One byte more than the file is needed for the terminator, and the sum must still fit an int:
	// a length of 2147483646 gives 2147483647, one byte longer is refused. A file of 5 bytes gets
	// a buffer of 6.
	FAIL_IF_V(len >= INT32_MAX || bytes.resize(int(len) + 1) != OK, ERR_CANT_OPEN);
	if (uint64_t(file->get_buffer(bytes.ptrw(), int(len))) != len) {
		_report("load_source_code", "Condition \"r != len\" is true. Returned: ERR_CANT_OPEN");
		return ERR_CANT_OPEN;
	}
	// `parse_utf8` gets no length here, so this zero is what ends the text.
	bytes.write[int(len)] = 0;
	String source;
	if (source.parse_utf8(reinterpret_cast<const char *>(bytes.ptr()))) {
		_report("load_source_code", "Method failed. Returning: ERR_INVALID_DATA",
				"Script '" + p_path +
						"' contains invalid unicode (UTF-8), so it was not loaded. Please ensure that scripts are saved in valid UTF-8 "
						"unicode.");
		return ERR_INVALID_DATA;
	}
	_source = source;
	path = p_path;
	return OK;
}

// A null block is what a library leaves that has nothing to say.
template <typename T>
static T take_block(const typename Form<T>::type &p_block) {
	// The block is a plain C type, so its first pointer is copied out bytewise instead of being
	// read through a cast.
	void *content;
	memcpy(&content, &p_block, sizeof(content));
	return content ? from_block<T>(p_block) : T();
}

// An entry without the key counts as disabled.
static RPCMode get_mode(const Dictionary &p_dict, const char *p_key) {
	const Variant *mode = p_dict.getptr(p_key);
	return mode ? RPCMode(int(*mode)) : RPC_MODE_DISABLED;
}

// Takes an engine class name first and otherwise loads the name as a script path. An empty base is
// accepted and sets no parent. False means that nothing loaded as a script, or that the base
// descends from this script.
bool PluginScriptResource::_set_base(const StringName &p_base) {
	if (p_base == StringName()) {
		return true;
	}
	if (ClassDB::class_exists(p_base)) {
		native_parent = p_base;
		return true;
	}
	const Ref<Script> base(ResourceLoader::load(p_base));
	// Refuses a circle before the base is stored. If this is A, the new base is B and B already
	// has A as its base, the walk goes B, A and stops. Without it, `get_instance_base_type` could
	// call itself without end.
	for (Ref<Script> ancestor = base; ancestor.is_valid(); ancestor = ancestor->get_base_script()) {
		if (ancestor.ptr() == this) {
			return false;
		}
	}
	if (base.is_valid()) {
		ref_base_parent = base;
	}
	return base.is_valid();
}

Error PluginScriptResource::reload(bool p_keep_state) {
	if (!_language) {
		_report("reload", "Condition \"!_language\" is true. Returned: ERR_UNCONFIGURED");
		return ERR_UNCONFIGURED;
	}
	// Instances hold data made from the present script data, so a reload that doesn't keep state
	// has to wait until `end` has run for each of them.
	if (!p_keep_state && instance_count > 0) {
		_report("reload", "Condition \"!p_keep_state && _instances.size()\" is true. Returned: ERR_ALREADY_IN_USE");
		return ERR_ALREADY_IN_USE;
	}
	const quenra_pluginscript_script_desc *desc = _get_desc();
	FAIL_NULL_V(desc, ERR_UNCONFIGURED);
	// From here to the last lines the script counts as invalid, so an early return leaves one that
	// can't be instanced.
	valid = false;
	_release_data();

	quenra_error err = OK;
	const quenra_pluginscript_script_manifest manifest = desc->init(_language->get_data(), as_block(&path), as_block(&_source), &err);
	// The values move into locals before `err` is looked at, so they are let go on every way out.
	// The member lines are taken only to be dropped at once.
	const StringName name = take_block<StringName>(manifest.name);
	const StringName base = take_block<StringName>(manifest.base);
	take_block<Dictionary>(manifest.member_lines);
	const Array methods = take_block<Array>(manifest.methods);
	const Array signals = take_block<Array>(manifest.signals);
	const Array properties = take_block<Array>(manifest.properties);
	if (err != OK) {
		return Error(err);
	}
	if (!_set_base(base)) {
		// The new data isn't in `_data` yet, so `_release_data` wouldn't find it; it has to be
		// finished here.
		if (manifest.data) {
			desc->finish(manifest.data);
		}
		_report("reload", "Method failed. Returning: ERR_PARSE_ERROR",
				path + ": Script '" + name + "' has an invalid parent '" + base + "'.");
		return ERR_PARSE_ERROR;
	}

	// Entries are keyed by name, so of two with the same name the later one stays.
	for (const Variant &element : methods) {
		const Dictionary method = element;
		const MethodInfo info = MethodInfo::from_dict(method);
		methods_info[info.name] = { info, get_mode(method, "rpc_mode") };
	}
	for (const Variant &signal : signals) {
		const MethodInfo info = MethodInfo::from_dict(signal);
		signals_info[info.name] = info;
	}
	for (const Variant &element : properties) {
		const Dictionary property = element;
		const PropertyInfo info = PropertyInfo::from_dict(property);
		properties_info[info.name] = { info, get_mode(property, "rset_mode") };
	}
	_data = manifest.data;
	tool = manifest.is_tool;
	valid = true;
	return OK;
}

// What it declares.

void PluginScriptResource::_report(const char *p_function, const String &p_error, const String &p_message, ErrorType p_type) const {
	report_native(String(get_native_names(twin).plugin_script_class) + "::" + p_function, p_error.utf8().get_data(), p_message, p_type);
}

// Lets a query go on only if the script can be instanced. Otherwise it reports, with `p_result`
// appended to the condition, which is why callers start that text with a space; the caller then
// returns its own empty value.
bool PluginScriptResource::_check(const char *p_function, const char *p_result) const {
	if (likely(can_instance())) {
		return true;
	}
	_report(p_function, "Condition \"!can_instance()\" is true." + String(p_result),
			vformat("Cannot retrieve %s class for this script, is your code correct?", get_native_names(twin).plugin_script_class));
	return false;
}

bool PluginScriptResource::has_method(const StringName &p_method) const {
	return _check("has_method", " Returned: false") && methods_info.has(p_method);
}

// An unknown name quietly gives an empty MethodInfo; only a failed `_check` is reported.
MethodInfo PluginScriptResource::get_method_info(const StringName &p_method) const {
	const Method *method = _check("get_method_info", " Returned: MethodInfo()") ? methods_info.getptr(p_method) : nullptr;
	return method ? method->info : MethodInfo();
}

bool PluginScriptResource::has_property(const StringName &p_property) const {
	return _check("has_property", " Returned: false") && properties_info.has(p_property);
}

PropertyInfo PluginScriptResource::get_property_info(const StringName &p_property) const {
	const Property *property = _check("get_property_info", " Returned: PropertyInfo()") ? properties_info.getptr(p_property) : nullptr;
	return property ? property->info : PropertyInfo();
}

// Disabled stands for an unknown method, a failed check and a method declared without a mode
// alike, so the caller can't tell them apart.
RPCMode PluginScriptResource::get_rpc_mode(const StringName &p_method) const {
	const char *result = " Returned: MultiplayerAPI::RPC_MODE_DISABLED";
	const Method *method = _check("get_rpc_mode", result) ? methods_info.getptr(p_method) : nullptr;
	return method ? method->rpc_mode : RPC_MODE_DISABLED;
}

RPCMode PluginScriptResource::get_rset_mode(const StringName &p_property) const {
	const char *result = " Returned: MultiplayerAPI::RPC_MODE_DISABLED";
	const Property *property = _check("get_rset_mode", result) ? properties_info.getptr(p_property) : nullptr;
	return property ? property->rset_mode : RPC_MODE_DISABLED;
}

bool PluginScriptResource::has_script_signal(const StringName &p_signal) const {
	return _check("has_script_signal", " Returned: false") && signals_info.has(p_signal);
}

bool PluginScriptResource::get_property_default_value(const StringName &p_property, Variant &r_value) const {
	_check("get_property_default_value", " Returned: false");
	return false;
}

void PluginScriptResource::get_script_signal_list(List<MethodInfo> *r_signals) const {
	if (_check("get_script_signal_list", "")) {
		for (const auto &[name, signal] : signals_info) {
			r_signals->push_back(signal);
		}
	}
}

void PluginScriptResource::get_script_method_list(List<MethodInfo> *p_list) const {
	if (_check("get_script_method_list", "")) {
		for (const auto &[name, method] : methods_info) {
			p_list->push_back(method.info);
		}
	}
}

void PluginScriptResource::get_script_property_list(List<PropertyInfo> *p_list) const {
	if (_check("get_script_property_list", "")) {
		for (const auto &[name, property] : properties_info) {
			p_list->push_back(property.info);
		}
	}
}

// Scripts of other languages count as a base, but nobody sees them.
Ref<Script> PluginScriptResource::get_base_script() const { return of(ref_base_parent.ptr(), twin) ? ref_base_parent : Ref<Script>(); }

// Asks up the chain of bases until one names an engine class. It uses `ref_base_parent` itself,
// not `get_base_script`, so a base in another language counts too. Empty when no script in the
// chain names a class.
StringName PluginScriptResource::get_instance_base_type() const {
	if (native_parent != StringName()) {
		return native_parent;
	}
	return ref_base_parent.is_valid() ? ref_base_parent->get_instance_base_type() : StringName();
}

// Instances.

bool PluginScriptResource::instance_has(const Object *p_this) const {
	const ScriptInstance *instance = p_this ? p_this->get_script_instance() : nullptr;
	// Only the very same script counts: an object whose script merely derives from this one gives
	// false.
	return instance && instance->get_script().ptr() == this;
}

ScriptInstance *PluginScriptResource::instance_create(Object *p_this) {
	// Passing `_check` isn't enough, as `valid` must hold as well; if only that is missing, null
	// is returned without a report.
	if (!_check("instance_create", " Returned: 0") || !valid) {
		return nullptr;
	}
	const StringName base_type = get_instance_base_type();
	// The owner's class must be the base type or derive from it. With no base type, an owner of
	// any class is accepted.
	if (base_type != StringName() && !ClassDB::is_parent_class(p_this->get_class_name(), base_type)) {
		_report("instance_create", "Method failed. Returning: 0",
				"Script inherits from native type '" + String(base_type) + "', so it can't be instanced in object of type: '" +
						p_this->get_class_name() + "'");
		return nullptr;
	}
	Variant::CallError error;
	return _create_instance(nullptr, 0, p_this, error);
}

// On success `init` has already attached the instance to the owner. Arguments don't reach the
// library: with two of them the instance is still made, and a warning is reported.
ScriptInstance *PluginScriptResource::_create_instance(
		const Variant **p_args, int p_argcount, Object *p_owner, Variant::CallError &r_error) {
	r_error.error = Variant::CallError::CALL_OK;
	PluginScriptInstance *instance = memnew(PluginScriptInstance(p_owner, this));
	if (!instance->init()) {
		r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
		// The owner may have been freed during `init`, so `p_owner` isn't touched on this path.
		instance->release();
		_report("_create_instance", "Method failed. Returning: 0");
		return nullptr;
	}
	if (p_argcount > 0) {
		const String warning = vformat("%s doesn't support arguments in the constructor", get_native_names(twin).plugin_script_class);
		_report("_create_instance", warning, "", ERROR_TYPE_WARNING);
	}
	return instance;
}

Variant PluginScriptResource::_new(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	r_error.error = valid ? Variant::CallError::CALL_OK : Variant::CallError::CALL_ERROR_INVALID_METHOD;
	if (!valid) {
		return Variant();
	}
	const StringName base_type = get_instance_base_type();
	// A script that names no engine class anywhere in its chain gets a plain Reference as its
	// owner.
	Object *owner = base_type == StringName() ? memnew(Reference) : ClassDB::instance(base_type);
	if (!owner) {
		r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
		return Variant();
	}
	Reference *reference = Object::cast_to<Reference>(owner);
	// Holds a reference while library code runs, which might otherwise take and drop the only one
	// and so free the owner. On failure, letting go of `held` frees it; on success the returned
	// Variant takes its own reference first.
	const Ref<Reference> held(reference);
	const ObjectGuard guard(owner);
	if (!_create_instance(p_args, p_argcount, owner, r_error)) {
		// An owner that isn't a Reference has nobody to free it, so it is deleted by hand, unless
		// the guard shows that it is already gone.
		if (!reference && guard) {
			memdelete(owner);
		}
		return Variant();
	}
	return reference ? Variant(held) : Variant(owner);
}

PluginScriptInstance::PluginScriptInstance(Object *p_owner, PluginScriptResource *p_script) :
		LibraryInstance(p_owner, p_script), _script(p_script) {
	// Counted from construction, before `init` is known to succeed, until `end`. `reload` relies
	// on this number.
	++_script->instance_count;
}

bool PluginScriptInstance::init() {
	// A script may outlive its language.
	const quenra_pluginscript_instance_desc *desc = _get_desc();
	const ObjectGuard guard(owner);
	// The library may free the owner in this call, hence the guard. `_data` is stored even then,
	// so that `end` can pass it to `finish`.
	_data = desc ? desc->init(_script->_data, as_block(owner)) : nullptr;
	if (!guard) {
		owner = nullptr;
		return false;
	}
	if (!_data) {
		report_native(String(get_native_names(_script->twin).plugin_script_class) + "Instance::init",
				"Condition \"_data == 0\" is true. Returned: false", String());
		return false;
	}
	// Attached only once there is data, so the engine doesn't reach an instance that the library
	// hasn't set up.
	owner->set_script_instance(this);
	return true;
}

// The count falls after `finish`, so the script still counts as in use while the library cleans
// up. Without a language, only the count changes.
void PluginScriptInstance::end(Object *p_last_owner) {
	if (const quenra_pluginscript_instance_desc *desc = _get_desc()) {
		desc->finish(_data);
	}
	--_script->instance_count;
}

bool PluginScriptInstance::set(const StringName &p_name, const Variant &p_value) {
	const quenra_pluginscript_instance_desc *desc = _get_desc();
	const Run run(this);
	// The entry point takes a String, not a StringName. The local keeps it alive for the whole
	// call, just as `run` lasts until the result has been worked out.
	const String name = p_name;
	return desc && desc->set_prop(_data, as_block(&name), as_block(&p_value));
}

bool PluginScriptInstance::get(const StringName &p_name, Variant &r_ret) const {
	const quenra_pluginscript_instance_desc *desc = _get_desc();
	const Run run(this);
	const String name = p_name;
	// The library writes straight into `r_ret`. False also covers a language that is gone.
	return desc && desc->get_prop(_data, as_block(&name), as_block(&r_ret));
}

// Answered from what the script declared, without entering the library. An undeclared name gives
// NIL, and `r_is_valid` may be null.
Variant::Type PluginScriptInstance::get_property_type(const StringName &p_name, bool *r_is_valid) const {
	const bool is_valid = _script->has_property(p_name);
	if (r_is_valid) {
		*r_is_valid = is_valid;
	}
	return is_valid ? _script->get_property_info(p_name).type : Variant::NIL;
}

Variant PluginScriptInstance::call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	const quenra_pluginscript_instance_desc *desc = _get_desc();
	if (!desc) {
		r_error.error = Variant::CallError::CALL_ERROR_INSTANCE_IS_NULL;
		return Variant();
	}
	const Run run(this);
	// The error travels through a C struct and back. It starts with the caller's values, so fields
	// that the library doesn't touch come back as they were.
	quenra_variant_call_error error = { r_error.error, r_error.argument, r_error.expected };
	Variant result = from_block<Variant>(
			desc->call_method(_data, as_block(&p_method), reinterpret_cast<const quenra_variant **>(p_args), p_argcount, &error));
	// Read only after the call, since `call_method` fills it in.
	r_error = { Variant::CallError::Error(error.error), error.argument, Variant::Type(error.expected) };
	return result;
}

void PluginScriptInstance::notification(int p_notification) {
	if (const quenra_pluginscript_instance_desc *desc = _get_desc()) {
		const Run run(this);
		desc->notification(_data, p_notification);
	}
}

void PluginScriptInstance::refcount_incremented() {
	const quenra_pluginscript_instance_desc *desc = _get_desc();
	// This entry point is optional, as is its counterpart below, so each is tested before use.
	if (desc && desc->refcount_incremented) {
		const Run run(this);
		desc->refcount_incremented(_data);
	}
}

bool PluginScriptInstance::refcount_decremented() {
	const quenra_pluginscript_instance_desc *desc = _get_desc();
	if (!desc || !desc->refcount_decremented) {
		// A missing language or entry point answers true, unlike the false of `set` and `get`;
		// otherwise the library decides.
		return true;
	}
	const Run run(this);
	return desc->refcount_decremented(_data);
}
