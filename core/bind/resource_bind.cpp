/*
 * Passes script calls on to the static functions of `ResourceLoader`, `ResourceSaver` and
 * `ResourceCache` and hands back types that scripts can hold. The engine fills a `List<String>`
 * through a pointer, and `to_array` turns it into the array that is returned. The wrappers keep no
 * state of their own, so a setting made through them lands in the engine's loader. Each
 * `_bind_methods` ties script names, argument names and defaults to the methods.
 */
#include "core/bind/resource_bind.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "core/resources/foreign_load.h"

static PoolStringArray to_array(const List<String> &p_list) {
	PoolStringArray array;
	// Sized before write access is taken, because the loop assigns to elements that must exist:
	// three strings fill places 0, 1 and 2. An empty list gives an empty array.
	array.resize(p_list.size());
	PoolStringArray::Write w = array.write();
	int count = 0;
	for (const String &text : p_list) {
		w[count++] = text;
	}
	return array;
}

Ref<ResourceInteractiveLoader> _ResourceLoader::load_interactive(const String &p_path, const String &p_type_hint) {
	// Needs a name: an unnamed temporary would be destroyed at the end of this statement, before
	// the load begins.
	const ForeignLoad unrestricted(false);
	return ResourceLoader::load_interactive(p_path, p_type_hint);
}

Ref<Resource> _ResourceLoader::load(const String &p_path, const String &p_type_hint, bool p_no_cache) {
	Error err = OK;
	const ForeignLoad unrestricted(false);
	const Ref<Resource> ret = ResourceLoader::load(p_path, p_type_hint, p_no_cache, &err);
	// The caller gets `ret` on failure too, so an error is reported but whatever the loader handed
	// back isn't dropped.
	FAIL_IF_V(err != OK, ret, "Error loading resource: '" + p_path + "'.");
	return ret;
}

PoolStringArray _ResourceLoader::get_recognized_extensions_for_type(const String &p_type) {
	List<String> extensions;
	ResourceLoader::get_recognized_extensions_for_type(p_type, &extensions);
	return to_array(extensions);
}

void _ResourceLoader::set_abort_on_missing_resources(bool p_abort) { ResourceLoader::set_abort_on_missing_resources(p_abort); }

PoolStringArray _ResourceLoader::get_dependencies(const String &p_path) {
	List<String> dependencies;
	ResourceLoader::get_dependencies(p_path, &dependencies);
	return to_array(dependencies);
}

bool _ResourceLoader::has_cached(const String &p_path) {
	return ResourceCache::has(ProjectSettings::get_singleton()->localize_path(p_path));
}

bool _ResourceLoader::exists(const String &p_path, const String &p_type_hint) { return ResourceLoader::exists(p_path, p_type_hint); }

bool _ResourceLoader::has(const String &p_path) {
	PRINT_WARNING("ResourceLoader.has() is deprecated, please replace it with the equivalent has_cached() or the new exists().");
	// Answers whether the resource is cached, not whether the file exists.
	return has_cached(p_path);
}

void _ResourceLoader::_bind_methods() {
	// Values after the method pointer are the defaults of the last arguments, so `path` stays
	// required. Scripts get these and C++ callers get those in the header: change both together.
	ClassDB::bind_method({ "load_interactive", "path", "type_hint" }, &_ResourceLoader::load_interactive, "");
	ClassDB::bind_method({ "load", "path", "type_hint", "no_cache" }, &_ResourceLoader::load, "", false);
	ClassDB::bind_method({ "get_recognized_extensions_for_type", "type" }, &_ResourceLoader::get_recognized_extensions_for_type);
	ClassDB::bind_method({ "set_abort_on_missing_resources", "abort" }, &_ResourceLoader::set_abort_on_missing_resources);
	ClassDB::bind_method({ "get_dependencies", "path" }, &_ResourceLoader::get_dependencies);
	ClassDB::bind_method({ "has_cached", "path" }, &_ResourceLoader::has_cached);
	ClassDB::bind_method({ "exists", "path", "type_hint" }, &_ResourceLoader::exists, "");
	ClassDB::bind_method({ "has", "path" }, &_ResourceLoader::has);
}

Error _ResourceSaver::save(const String &p_path, const Ref<Resource> &p_resource, SaverFlags p_flags) {
	FAIL_IF_V(p_resource.is_null(), ERR_INVALID_PARAMETER, "Can't save empty resource to path '" + p_path + "'.");
	return ResourceSaver::save(p_path, p_resource, p_flags);
}

PoolStringArray _ResourceSaver::get_recognized_extensions(const Ref<Resource> &p_resource) {
	// A null resource gives an empty array along with the error, so callers can still loop over
	// the result.
	FAIL_IF_V(p_resource.is_null(), PoolVector<String>(), "It's not a reference to a valid Resource object.");
	List<String> extensions;
	ResourceSaver::get_recognized_extensions(p_resource, &extensions);
	return to_array(extensions);
}

void _ResourceSaver::_bind_methods() {
	// Scripts that leave out `flags` save with 0, no flag set.
	ClassDB::bind_method({ "save", "path", "resource", "flags" }, &_ResourceSaver::save, 0);
	ClassDB::bind_method({ "get_recognized_extensions", "type" }, &_ResourceSaver::get_recognized_extensions);

	BIND_ENUM_CONSTANT(FLAG_RELATIVE_PATHS);
	BIND_ENUM_CONSTANT(FLAG_BUNDLE_RESOURCES);
	BIND_ENUM_CONSTANT(FLAG_CHANGE_PATH);
	BIND_ENUM_CONSTANT(FLAG_OMIT_EDITOR_PROPERTIES);
	BIND_ENUM_CONSTANT(FLAG_SAVE_BIG_ENDIAN);
	BIND_ENUM_CONSTANT(FLAG_COMPRESS);
	BIND_ENUM_CONSTANT(FLAG_REPLACE_SUBRESOURCE_PATHS);
}
