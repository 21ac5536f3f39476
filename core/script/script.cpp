/*
 * Lets callers inspect a `Script` through bound methods: the virtual methods that fill a list, a
 * map or a reference are wrapped so that each wrapper returns one value, and `_bind_methods`
 * registers the wrappers with `ClassDB` beside the plain methods. The wrappers hold no state and
 * ask the concrete script class on every call. A new script also tells an existing debugger its
 * language.
 */
#include "core/script/script.h"

#include "core/object/class_db.h"
#include "core/script/script_debugger.h"

void Script::_notification(int p_what) {
	// `get_language` is pure virtual in this class, so its constructor can't call it; this
	// notification comes once the object is complete. The debugger may not exist.
	if (p_what == NOTIFICATION_POSTINITIALIZE && ScriptDebugger::get_singleton()) {
		ScriptDebugger::get_singleton()->set_break_language(get_language());
	}
}

template <typename Info>
static Array _to_dictionaries(const List<Info> &p_list) {
	Array result;
	for (const Info &info : p_list) {
		result.push_back(Dictionary(info));
	}
	return result;
}

Array Script::_get_script_property_list_bind() {
	List<PropertyInfo> list;
	get_script_property_list(&list);
	return _to_dictionaries(list);
}

Array Script::_get_script_method_list_bind() {
	List<MethodInfo> list;
	get_script_method_list(&list);
	return _to_dictionaries(list);
}

Array Script::_get_script_signal_list_bind() {
	List<MethodInfo> list;
	get_script_signal_list(&list);
	return _to_dictionaries(list);
}

Dictionary Script::_get_script_constant_map_bind() {
	HashMap<StringName, Variant> constants;
	get_constants(&constants);
	Dictionary result;
	for (const auto &[name, value] : constants) {
		result[name] = value;
	}
	return result;
}

Variant Script::_get_property_default_value_bind(const StringName &p_property) {
	// Stays null unless the script fills it; the bool result is dropped, so callers see no
	// difference between no default and a default of null.
	Variant value;
	get_property_default_value(p_property, value);
	return value;
}

void Script::_bind_methods() {
	ClassDB::bind_method({ "can_instance" }, &Script::can_instance);
	ClassDB::bind_method({ "instance_has", "base_object" }, &Script::instance_has);
	ClassDB::bind_method({ "has_source_code" }, &Script::has_source_code);
	ClassDB::bind_method({ "get_source_code" }, &Script::get_source_code);
	ClassDB::bind_method({ "set_source_code", "source" }, &Script::set_source_code);
	// The trailing `false` is the default for `keep_state`.
	ClassDB::bind_method({ "reload", "keep_state" }, &Script::reload, false);
	ClassDB::bind_method({ "get_base_script" }, &Script::get_base_script);
	ClassDB::bind_method({ "get_instance_base_type" }, &Script::get_instance_base_type);
	ClassDB::bind_method({ "has_script_signal", "signal_name" }, &Script::has_script_signal);
	ClassDB::bind_method({ "get_script_property_list" }, &Script::_get_script_property_list_bind);
	ClassDB::bind_method({ "get_script_method_list" }, &Script::_get_script_method_list_bind);
	ClassDB::bind_method({ "get_script_signal_list" }, &Script::_get_script_signal_list_bind);
	ClassDB::bind_method({ "get_script_constant_map" }, &Script::_get_script_constant_map_bind);
	ClassDB::bind_method({ "get_property_default_value", "property" }, &Script::_get_property_default_value_bind);
	ClassDB::bind_method({ "is_tool" }, &Script::is_tool);
	// Usage 0 sets no flags, `PROPERTY_USAGE_STORAGE` among them, so the source is reachable by
	// name but not marked for storage.
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "source_code", PROPERTY_HINT_NONE, "", 0), "set_source_code", "get_source_code");
}
