// The project's settings by name ("physics/common/physics_fps"), and the directory that "res://" stands for.
//
// One instance, made early in start-up. Whoever needs a setting defines it with its default:
//
//	const int fps = global_def("physics/common/physics_fps", 60);
//
// and gets the project's value when its file has one. A name may end in feature tags: "run/speed.debug" answers for
// "run/speed" where the feature "debug" is present. Reads take a lock and copy the value: read once, not every frame.
#pragma once

#include "core/base/mutex.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/object/object.h"

#include <functional>

class FileAccess;

class ProjectSettings : public Object {
	OBJECT_CLASS(ProjectSettings, Object);

public:
	using CustomMap = Map<String, Variant>;

	// The version of the settings file; older ones are upgraded, newer ones refused.
	static constexpr int CONFIG_VERSION = 4;
	// Settings that only the project knows are ordered from here on, after those that the engine defines.
	static constexpr int NO_BUILTIN_ORDER_BASE = 1 << 16;

private:
	static ProjectSettings *singleton;

	struct VariantContainer {
		int order = 0;
		Variant value;
		// The default.
		Variant initial_value;
		// The value in the project's own file, as it is written there; empty when that doesn't have the setting.
		String project_text;
		// A hidden setting isn't listed.
		bool hidden = false;
		bool restart_if_changed = false;
	};

	// A setting in the order in which lists and files show it.
	struct _VCSort {
		String name;
		Variant::Type type = Variant::NIL;
		int order = 0;
		uint32_t usage = 0;
		bool operator<(const _VCSort &p_vcs) const { return order == p_vcs.order ? name < p_vcs.name : order < p_vcs.order; }
	};

	// Names in a file's sections: a section is what stands before a name's first "/".
	using SectionMap = Map<String, List<String>>;

	Mutex mutex;
	int hiddeness_level = 2;
	int next_order = NO_BUILTIN_ORDER_BASE;
	int next_builtin_order = 0;
	// When the settings file was last read or written.
	uint64_t project_file_time = 0;
	Map<StringName, VariantContainer> settings;
	String project_dir;
	Map<StringName, PropertyInfo> custom_infos;
	bool from_pack = false;
	bool is_name_delivered = false;
	Set<String> custom_features;
	// For a name without tags, the tagged name that answers.
	Map<StringName, StringName> override_keys;
	// While `add_content` reads a settings file: what the project has set already, which stays.
	const Map<StringName, VariantContainer> *kept_settings = nullptr;

	// Reports a name that no setting has, when the lock is free again: the thread that registers a class asks for settings, and holds up
	// all reports.
	void _change(const String &p_name, const std::function<void(VariantContainer &)> &p_change);
	void _define_core_settings();
	void _define_input_actions();

	void _take_setting(const String &p_name, const Variant &p_value, bool p_is_override);
	Error _load_settings_text(const String &p_path, bool p_is_override = true);
	Error _load_settings_binary(const String &p_path);
	Error _load_settings_text_or_binary(const String &p_text_path, const String &p_bin_path);
	Error _save_settings_text(const String &p_file, const SectionMap &p_props, const CustomMap &p_custom, const String &p_custom_features);
	Error _save_settings_binary(
			const String &p_file, const SectionMap &p_props, const CustomMap &p_custom, const String &p_custom_features);
	Variant _get_saved_value(const String &p_name, const CustomMap &p_custom) const;
	void upgrade_settings(int p_from_version);

	Error _load_from_resources(const String &p_override_file);
	Error _search_directory(const String &p_path, bool p_upwards);
	Error _setup(const String &p_path, const String &p_main_pack, bool p_upwards);

	void _add_property_info_bind(const Dictionary &p_info);
	Error _save_custom_bind(const String &p_file) { return save_custom(p_file); }

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_ret) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	static ProjectSettings *get_singleton() { return singleton; }

	ProjectSettings();
	~ProjectSettings() override;

	// Nil removes the setting.
	void set_setting(const String &p_setting, const Variant &p_value) { _set(p_setting, p_value); }
	Variant get_setting(const String &p_setting) const;
	bool has_setting(const String &p_name) const;
	void clear(const String &p_name);

	void set_initial_value(const String &p_name, const Variant &p_value);
	void set_restart_if_changed(const String &p_name, bool p_restart);
	bool property_can_revert(const String &p_name);
	Variant property_get_revert(const String &p_name);
	void set_builtin_order(const String &p_name);
	void set_order(const String &p_name, int p_order);
	int get_order(const String &p_name) const;
	// Levels from 2 on hide the setting.
	void set_hiddeness(const String &p_name, int p_level);
	void set_custom_property_info(const String &p_name, const PropertyInfo &p_info);

	String localize_path(const String &p_path) const;
	String globalize_path(const String &p_path) const;
	// Empty for a project that runs from a pack.
	String get_project_dir() const { return project_dir; }
	bool is_from_pack() const { return from_pack; }
	// Whether nothing but "project.binary" tells the program's name.
	bool has_delivered_name() const { return is_name_delivered; }
	bool is_custom_feature(const String &p_tag) const { return custom_features.has(p_tag); }

	// Finds the project and reads its settings: in the main pack, a pack in or beside the executable, or the directory, and
	// with `p_upwards` in the directories above it.
	Error setup(const String &p_path, const String &p_main_pack, bool p_upwards = false);
	// Mounts the pack of another project, whose scenes are to be used in this one: that project's settings only count where this one
	// has none.
	Error add_content(const String &p_pack);
	bool load_resource_pack(const String &p_pack, bool p_replace_files = true, int p_offset = 0);

	// Saving puts the new file in the place of the old one only when all of it was written.
	//
	// A path that ends in "override.cfg" gets what differs from the project's own file, so that what a later version of the project
	// changes counts; all others get what differs from the defaults.
	Error save();
	Error save_custom(const String &p_path, const CustomMap &p_custom = CustomMap(),
			const Vector<String> &p_custom_features = Vector<String>(), bool p_merge_with_current = true);
};

// Defines a setting and returns its value: the project's, or the default.
Variant global_def(const String &p_name, const Variant &p_default, bool p_restart_if_changed = false);
Variant global_def_hidden(const String &p_name, int p_level, const Variant &p_default, bool p_restart_if_changed = false);
// Takes the value of the name that the setting used to have, when the project still has that.
Variant global_def_migrated(const String &p_name, const String &p_former_name, const Variant &p_default, bool p_restart_if_changed = false);
