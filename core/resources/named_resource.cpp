#include "core/resources/named_resource.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "core/resources/content_rules.h"
#include "core/resources/foreign_load.h"

// Where the loader would look. No path leads above its root.
static String find(const String &p_path) {
	const String path = ContentRules::find(p_path.simplify_path()).simplify_path();
	return path.is_rel_path() ? "res://" + path : ProjectSettings::get_singleton()->localize_path(path);
}

static bool is_found_in_project(const String &p_path) {
	const String assets = OS::get_singleton()->get_download_dir().replace("\\", "/").simplify_path() + "/assets/";
	return p_path.begins_with("res://") || p_path.begins_with(assets);
}

bool NamedResource::is_in_project(const String &p_path) { return is_found_in_project(find(p_path)); }

Ref<Resource> NamedResource::load(const String &p_path, const String &p_type_hint) {
	const String path = find(p_path);
	FAIL_IF_V(!is_found_in_project(path), nullptr, "Not loaded, as it lies outside of the project: '" + p_path + "'.");
	// Of what "res://" finds, only the loader knows which files are the project's own. All assets are.
	const ForeignLoad restriction(ForeignLoad::is_restricted() || path.begins_with("res://"));
	FAIL_IF_V(!ResourceLoader::exists(path, ContentRules::get_type_hint(path, p_type_hint)), nullptr,
			"The project has no such resource: '" + p_path + "'.");
	return ResourceLoader::load(path, p_type_hint);
}
