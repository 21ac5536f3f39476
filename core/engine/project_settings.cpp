#include "core/engine/project_settings.h"

#include "core/engine/os.h"
#include "core/files/dir_access.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"

ProjectSettings *ProjectSettings::singleton = nullptr;

ProjectSettings::ProjectSettings() {
	if (!singleton) { // Scripts can make others, which are nobody's settings.
		singleton = this;
	}
	_define_core_settings();
}

ProjectSettings::~ProjectSettings() {
	if (singleton == this) {
		singleton = nullptr;
	}
}

void ProjectSettings::_change(const String &p_name, const std::function<void(VariantContainer &)> &p_change) {
	Map<StringName, VariantContainer>::Element *E;
	{
		MutexLock lock(mutex);
		E = settings.find(p_name);
		if (E) {
			p_change(E->get());
		}
	}
	FAIL_AS("Condition \"!props.has(p_name)\" is true.", !E, "Request for nonexistent project setting: " + p_name + ".");
}

bool ProjectSettings::_set(const StringName &p_name, const Variant &p_value) {
	MutexLock lock(mutex);

	if (p_value.get_type() == Variant::NIL) {
		settings.erase(p_name);
		return true;
	}
	if (p_name == CoreNames::get_singleton()->_custom_features) {
		for (const String &feature : String(p_value).split(",")) {
			custom_features.insert(feature);
		}
		return true;
	}

	const Vector<String> parts = String(p_name).split(".");
	for (int i = 1; i < parts.size(); ++i) {
		const String feature = parts[i].strip_edges();
		if (OS::get_singleton()->has_feature(feature) || custom_features.has(feature)) {
			override_keys[parts[0]] = p_name;
			break;
		}
	}

	Map<StringName, VariantContainer>::Element *E = settings.find(p_name);
	if (!E) {
		E = settings.insert(p_name, VariantContainer());
		E->get().order = next_order++;
	}
	E->get().value = p_value;
	is_name_delivered &= p_name != "application/config/name";
	return true;
}

bool ProjectSettings::_get(const StringName &p_name, Variant &r_ret) const {
	StringName name = p_name;
	{
		MutexLock lock(mutex);
		if (const Map<StringName, StringName>::Element *override_key = override_keys.find(p_name)) {
			name = override_key->get();
		}
		if (const Map<StringName, VariantContainer>::Element *E = settings.find(name)) {
			r_ret = E->get().value;
			return true;
		}
	}
	PRINT_WARNING("Property not found: " + String(name));
	return false;
}

Variant ProjectSettings::get_setting(const String &p_setting) const {
	Variant value;
	_get(p_setting, value);
	return value;
}

void ProjectSettings::_get_property_list(List<PropertyInfo> *p_list) const {
	static constexpr const char *STORED_ONLY[] = { "input/", "import/", "export/", "/remap", "/locale", "/autoload" };
	MutexLock lock(mutex);

	Set<_VCSort> sorted;
	for (const auto &[name, container] : settings) {
		if (container.hidden) {
			continue;
		}
		_VCSort entry{ name, container.value.get_type(), container.order, PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_STORAGE };
		for (const char *prefix : STORED_ONLY) {
			if (entry.name.begins_with(prefix)) {
				entry.usage = PROPERTY_USAGE_STORAGE;
			}
		}
		if (container.restart_if_changed) {
			entry.usage |= PROPERTY_USAGE_RESTART_IF_CHANGED;
		}
		sorted.insert(entry);
	}

	for (const _VCSort &entry : sorted) {
		const int tags = entry.name.find(".");
		const Map<StringName, PropertyInfo>::Element *custom = custom_infos.find(tags < 0 ? entry.name : entry.name.left(tags));
		PropertyInfo info = custom ? custom->get() : PropertyInfo(entry.type, entry.name);
		info.name = entry.name;
		info.usage = entry.usage;
		p_list->push_back(info);
	}
}

bool ProjectSettings::has_setting(const String &p_name) const {
	MutexLock lock(mutex);
	return settings.has(p_name);
}

void ProjectSettings::clear(const String &p_name) {
	_change(p_name, [&](VariantContainer &) { settings.erase(p_name); });
}

void ProjectSettings::set_initial_value(const String &p_name, const Variant &p_value) {
	_change(p_name, [&](VariantContainer &r_container) { r_container.initial_value = p_value; });
}

void ProjectSettings::set_restart_if_changed(const String &p_name, bool p_restart) {
	_change(p_name, [&](VariantContainer &r_container) { r_container.restart_if_changed = p_restart; });
}

bool ProjectSettings::property_can_revert(const String &p_name) {
	MutexLock lock(mutex);
	const Map<StringName, VariantContainer>::Element *E = settings.find(p_name);
	return E && E->get().initial_value != E->get().value;
}

Variant ProjectSettings::property_get_revert(const String &p_name) {
	MutexLock lock(mutex);
	const Map<StringName, VariantContainer>::Element *E = settings.find(p_name);
	return E ? E->get().initial_value : Variant();
}

void ProjectSettings::set_builtin_order(const String &p_name) {
	_change(p_name, [&](VariantContainer &r_container) {
		if (r_container.order >= NO_BUILTIN_ORDER_BASE) {
			r_container.order = next_builtin_order++;
		}
	});
}

void ProjectSettings::set_order(const String &p_name, int p_order) {
	_change(p_name, [&](VariantContainer &r_container) { r_container.order = p_order; });
}

int ProjectSettings::get_order(const String &p_name) const {
	int order = -1;
	const_cast<ProjectSettings *>(this)->_change(p_name, [&](const VariantContainer &p_container) { order = p_container.order; });
	return order;
}

void ProjectSettings::set_hiddeness(const String &p_name, int p_level) {
	_change(p_name, [&](VariantContainer &r_container) { r_container.hidden |= p_level >= hiddeness_level; });
}

void ProjectSettings::set_custom_property_info(const String &p_name, const PropertyInfo &p_info) {
	FAIL_AS("Condition \"!props.has(p_prop)\" is true.", !has_setting(p_name));
	PropertyInfo info = p_info;
	info.name = p_name;
	MutexLock lock(mutex);
	custom_infos[p_name] = info;
}

String ProjectSettings::localize_path(const String &p_path) const {
	if (project_dir.empty()) {
		return p_path.begins_with("res://") ? p_path.simplify_path() : p_path;
	}
	if (p_path.begins_with("res://") || p_path.begins_with("user://") || (p_path.is_abs_path() && !p_path.begins_with(project_dir))) {
		return p_path.simplify_path();
	}

	const String path = p_path.replace("\\", "/").simplify_path();
	DirAccessRef dir = DirAccess::create(DirAccess::ACCESS_FILESYSTEM);
	if (dir->change_dir(path) == OK) {
		const String root = project_dir.plus_file("");
		const String current_dir = dir->get_current_dir().replace("\\", "/").plus_file("");
		return current_dir.begins_with(root) ? "res://" + current_dir.right(root.length()) : p_path;
	}

	// No directory: a file in one, perhaps one that is still to be made.
	const int separator = path.rfind("/");
	if (separator < 0) {
		return "res://" + path;
	}
	const String parent = localize_path(path.left(separator));
	return parent.empty() ? parent : parent.plus_file(path.right(separator + 1));
}

String ProjectSettings::globalize_path(const String &p_path) const { return FileAccess::globalize_path(p_path); }

void ProjectSettings::_add_property_info_bind(const Dictionary &p_info) {
	FAIL_IF(!p_info.has("name"));
	FAIL_IF(!p_info.has("type"));
	const PropertyInfo pinfo = PropertyInfo::from_dict(p_info);
	FAIL_INDEX(pinfo.type, Variant::VARIANT_MAX);
	set_custom_property_info(pinfo.name, pinfo);
}

void ProjectSettings::_bind_methods() {
	ClassDB::bind_method({ "has_setting", "name" }, &ProjectSettings::has_setting);
	ClassDB::bind_method({ "set_setting", "name", "value" }, &ProjectSettings::set_setting);
	ClassDB::bind_method({ "get_setting", "name" }, &ProjectSettings::get_setting);
	ClassDB::bind_method({ "set_order", "name", "position" }, &ProjectSettings::set_order);
	ClassDB::bind_method({ "get_order", "name" }, &ProjectSettings::get_order);
	ClassDB::bind_method({ "set_initial_value", "name", "value" }, &ProjectSettings::set_initial_value);
	ClassDB::bind_method({ "add_property_info", "hint" }, &ProjectSettings::_add_property_info_bind);
	ClassDB::bind_method({ "clear", "name" }, &ProjectSettings::clear);
	ClassDB::bind_method({ "localize_path", "path" }, &ProjectSettings::localize_path);
	ClassDB::bind_method({ "globalize_path", "path" }, &ProjectSettings::globalize_path);
	ClassDB::bind_method({ "save" }, &ProjectSettings::save);
	ClassDB::bind_method({ "load_resource_pack", "pack", "replace_files", "offset" }, &ProjectSettings::load_resource_pack, true, 0);
	ClassDB::bind_method({ "property_can_revert", "name" }, &ProjectSettings::property_can_revert);
	ClassDB::bind_method({ "property_get_revert", "name" }, &ProjectSettings::property_get_revert);
	ClassDB::bind_method({ "save_custom", "file" }, &ProjectSettings::_save_custom_bind);

	BIND_SIGNAL(MethodInfo("_projects_name_updated"));
}

Variant global_def(const String &p_name, const Variant &p_default, bool p_restart_if_changed) {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	if (!settings->has_setting(p_name)) {
		settings->set_setting(p_name, p_default);
	}
	const Variant value = settings->get_setting(p_name);
	settings->set_initial_value(p_name, p_default);
	settings->set_builtin_order(p_name);
	settings->set_restart_if_changed(p_name, p_restart_if_changed);
	return value;
}

Variant global_def_hidden(const String &p_name, int p_level, const Variant &p_default, bool p_restart_if_changed) {
	const Variant value = global_def(p_name, p_default, p_restart_if_changed);
	ProjectSettings::get_singleton()->set_hiddeness(p_name, p_level);
	return value;
}

Variant global_def_migrated(const String &p_name, const String &p_former_name, const Variant &p_default, bool p_restart_if_changed) {
	ProjectSettings *settings = ProjectSettings::get_singleton();
	if (!settings->has_setting(p_name) && settings->has_setting(p_former_name)) {
		settings->set_setting(p_name, settings->get_setting(p_former_name));
	}
	return global_def(p_name, p_default, p_restart_if_changed);
}
