/*
 * Finds a format loader for a path and gets the resource from it, or from the cache.
 * `ResourceLoader::load` asks the registered loaders in order; a format may implement loading in
 * one go or in steps, in C++ or in a script, and the base class derives either form from the
 * other. A map of paths being loaded, keyed by thread and guarded by a mutex, exposes resources
 * that refer to themselves in a circle.
 */
#include "core/io/resource_loader.h"

#include "core/class_db.h"
#include "core/os/file_access.h"
#include "core/print_string.h"
#include "core/project_settings.h"
#include "core/script_language.h"

ResourceInteractiveLoader::~ResourceInteractiveLoader() {
	// The thread is the recorded one, since the last reference may be dropped on another thread
	// than the one the entry was made for.
	if (!path_loading.empty()) {
		ResourceLoader::_remove_from_loading_map(path_loading, path_loading_thread);
	}
}

// Polls as long as the answer is `OK`, so it can't return `OK` itself: a finished load ends with
// `ERR_FILE_EOF`.
Error ResourceInteractiveLoader::wait() {
	Error err = OK;
	while (err == OK) {
		err = poll();
	}
	return err;
}

void ResourceInteractiveLoader::_bind_methods() {
	ClassDB::bind_method({ "get_resource" }, &ResourceInteractiveLoader::get_resource);
	ClassDB::bind_method({ "poll" }, &ResourceInteractiveLoader::poll);
	ClassDB::bind_method({ "wait" }, &ResourceInteractiveLoader::wait);
	ClassDB::bind_method({ "get_stage" }, &ResourceInteractiveLoader::get_stage);
	ClassDB::bind_method({ "get_stage_count" }, &ResourceInteractiveLoader::get_stage_count);
}

// Null when the object has no script with that method.
static ScriptInstance *script_with(const Object *p_object, const StringName &p_method) {
	ScriptInstance *instance = p_object->get_script_instance();
	return instance && instance->has_method(p_method) ? instance : nullptr;
}

static void append_all(const PoolStringArray &p_from, List<String> *r_to) {
	for (const String &text : p_from.read()) {
		r_to->push_back(text);
	}
}

// Loads everything at once and wraps the finished resource, for formats that don't work in steps.
Ref<ResourceInteractiveLoader> ResourceFormatLoader::load_interactive(const String &p_path, const String &p_original_path, Error *r_error) {
	const Ref<Resource> resource = load(p_path, p_original_path, r_error);
	if (resource.is_null()) {
		return nullptr;
	}
	Ref<ResourceInteractiveLoaderDefault> loaded;
	loaded.instance();
	loaded->resource = resource;
	return loaded;
}

// Tries the script first, then loading in steps. A script answers with a resource, or with an
// integer that is taken as an error code.
Ref<Resource> ResourceFormatLoader::load(const String &p_path, const String &p_original_path, Error *r_error) {
	if (ScriptInstance *script = script_with(this, "load")) {
		const Variant result = script->call("load", p_path, p_original_path);
		// An error code; the script may still load in steps.
		const bool failed = result.get_type() == Variant::INT;
		if (r_error) {
			*r_error = failed ? Error(int(result)) : OK;
		}
		if (!failed) {
			return result;
		}
	}

	// The default of that one calls this one: a format that has neither must not go round in circles.
	static thread_local String path_asked_for;
	// Reached again with the same path when `load_interactive` is the default: it calls back here,
	// gets null, returns null, and the outer call gives up as well. `r_error` is not written at
	// this point, so a code from the script survives.
	if (path_asked_for == p_path) {
		return nullptr;
	}
	// Kept and put back so that a nested load of another path doesn't lose the guard of the outer
	// one.
	const String outer_path = std::exchange(path_asked_for, p_path);
	const Ref<ResourceInteractiveLoader> steps = load_interactive(p_path, p_original_path, r_error);
	path_asked_for = outer_path;
	if (steps.is_null()) {
		return nullptr;
	}
	steps->set_local_path(p_original_path);
	const Error err = steps->wait();
	// The end of the file is how success is reported, so callers get `OK` for it.
	if (r_error) {
		*r_error = err == ERR_FILE_EOF ? OK : err;
	}
	FAIL_IF_V(err != ERR_FILE_EOF, nullptr, "Failed to load resource '" + p_path + "'.");
	return steps->get_resource();
}

bool ResourceFormatLoader::exists(const String &p_path) const { return FileAccess::exists(p_path); }

void ResourceFormatLoader::get_recognized_extensions(List<String> *p_extensions) const {
	if (ScriptInstance *script = script_with(this, "get_recognized_extensions")) {
		append_all(script->call("get_recognized_extensions"), p_extensions);
	}
}

// An unhandled type adds nothing, which makes `recognize_path` refuse the path for that type.
void ResourceFormatLoader::get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const {
	if (p_type.empty() || handles_type(p_type)) {
		get_recognized_extensions(p_extensions);
	}
}

bool ResourceFormatLoader::recognize_path(const String &p_path, const String &p_for_type) const {
	List<String> extensions;
	if (p_for_type.empty()) {
		get_recognized_extensions(&extensions);
	} else {
		get_recognized_extensions_for_type(p_for_type, &extensions);
	}
	// Compared without regard to case, so "PNG" matches "png".
	const String extension = p_path.get_extension();
	for (const String &recognized : extensions) {
		if (recognized.nocasecmp_to(extension) == 0) {
			return true;
		}
	}
	return false;
}

bool ResourceFormatLoader::handles_type(const String &p_type) const {
	ScriptInstance *script = script_with(this, "handles_type");
	return script && bool(script->call("handles_type", p_type));
}

String ResourceFormatLoader::get_resource_type(const String &p_path) const {
	ScriptInstance *script = script_with(this, "get_resource_type");
	return script ? String(script->call("get_resource_type", p_path)) : String();
}

void ResourceFormatLoader::get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types) {
	if (ScriptInstance *script = script_with(this, "get_dependencies")) {
		append_all(script->call("get_dependencies", p_path, p_add_types), p_dependencies);
	}
}

Error ResourceFormatLoader::rename_dependencies(const String &p_path, const Map<String, String> &p_map) {
	ScriptInstance *script = script_with(this, "rename_dependencies");
	// Without a script there is nothing to rename, and that counts as success.
	if (!script) {
		return OK;
	}
	Dictionary renames;
	for (const auto &[from, to] : p_map) {
		renames[from] = to;
	}
	return Error(int(script->call("rename_dependencies", p_path, renames)));
}

void ResourceFormatLoader::get_external_resource_paths(const String &p_path, const String &p_original_path, Vector<String> *r_paths) {
	// With the default `load_interactive` this loads the whole resource just to list its paths.
	const Ref<ResourceInteractiveLoader> steps = load_interactive(p_path, p_original_path);
	if (steps.is_valid()) {
		steps->get_external_resource_paths(r_paths);
	}
}

void ResourceFormatLoader::_bind_methods() {
	const PropertyInfo path(Variant::STRING, "path");
	MethodInfo load_info("load", path, PropertyInfo(Variant::STRING, "original_path"));
	// The result may be a resource or an error code, so it is declared as any type.
	load_info.return_value.usage |= PROPERTY_USAGE_ANY_TYPE;
	BIND_VIRTUAL(load_info);
	BIND_VIRTUAL(MethodInfo(Variant::POOL_STRING_ARRAY, "get_recognized_extensions"));
	BIND_VIRTUAL(MethodInfo(Variant::BOOL, "handles_type", PropertyInfo(Variant::STRING, "typename")));
	BIND_VIRTUAL(MethodInfo(Variant::STRING, "get_resource_type", path));
	BIND_VIRTUAL(MethodInfo("get_dependencies", path, PropertyInfo(Variant::STRING, "add_types")));
	BIND_VIRTUAL(MethodInfo(Variant::INT, "rename_dependencies", path, PropertyInfo(Variant::STRING, "renames")));
}

Ref<ResourceFormatLoader> ResourceLoader::loader[MAX_LOADERS];
int ResourceLoader::loader_count = 0;

// The thread is part of the key because two threads may load one path at the same time; the same
// path twice on one thread means a cycle.
struct LoadingMapKey {
	String path;
	Thread::ID thread;

	bool operator==(const LoadingMapKey &p_other) const { return thread == p_other.thread && path == p_other.path; }
};

struct LoadingMapKeyHasher {
	// Built from the same two fields that `==` compares, so equal keys have equal hashes.
	static uint32_t hash(const LoadingMapKey &p_key) { return p_key.path.hash() + HashMapHasherDefault::hash(p_key.thread); }
};

static Mutex loading_map_mutex;
static HashMap<LoadingMapKey, int, LoadingMapKeyHasher> loading_map;

// False when the calling thread is already loading the path; nothing is added then, so the caller
// has nothing to remove.
bool ResourceLoader::_add_to_loading_map(const String &p_path) {
	const MutexLock lock(loading_map_mutex);
	const LoadingMapKey key{ p_path, Thread::get_caller_id() };
	if (loading_map.has(key)) {
		return false;
	}
	loading_map[key] = 1;
	return true;
}

void ResourceLoader::_remove_from_loading_map(const String &p_path, Thread::ID p_thread) {
	const MutexLock lock(loading_map_mutex);
	loading_map.erase({ p_path, p_thread });
}

// The path is made local first, as the loading map, the cache and the loaders all go by that form.
// With `p_no_cache` the loading map, the cache lookup and the setting of the path are all skipped.
Ref<Resource> ResourceLoader::load(const String &p_path, const String &p_type_hint, bool p_no_cache, Error *r_error) {
	// Stands as the answer when the load stops before a loader has reported anything.
	if (r_error) {
		*r_error = ERR_CANT_OPEN;
	}
	const String path = p_path.is_rel_path() ? "res://" + p_path : ProjectSettings::get_singleton()->localize_path(p_path);

	if (!p_no_cache) {
		FAIL_IF_V(!_add_to_loading_map(path), nullptr, "Resource: '" + path + "' is already being loaded. Cyclic reference?");
	}
	Ref<Resource> resource = p_no_cache ? Ref<Resource>() : ResourceCache::get(path);
	const bool cached = resource.is_valid();
	bool recognized = false;
	if (!cached) {
		print_verbose("Loading resource: " + path);
	}
	// A loader that recognizes the path but returns null doesn't end the search; the next one gets
	// its turn.
	for (int i = 0; i < loader_count && resource.is_null(); ++i) {
		if (loader[i]->recognize_path(path, p_type_hint)) {
			recognized = true;
			resource = loader[i]->load(path, path, r_error);
		}
	}
	if (!p_no_cache) {
		if (resource.is_valid() && !cached) {
			resource->set_path(path);
		}
		// Has to come before the failure returns below: an entry left behind would make later
		// loads of this path on this thread look cyclic.
		_remove_from_loading_map(path);
	}
	FAIL_IF_V(resource.is_null() && recognized, nullptr, "Failed loading resource: " + path + ".");
	FAIL_IF_V(resource.is_null(), nullptr, "No loader found for resource: " + path + ".");
	// No loader ran for a cached resource, so the initial error is still in place and must be
	// replaced.
	if (cached && r_error) {
		*r_error = OK;
	}
	return resource;
}

void ResourceLoader::add_resource_format_loader(const Ref<ResourceFormatLoader> &p_format_loader, bool p_at_front) {
	FAIL_IF(p_format_loader.is_null());
	FAIL_IF(loader_count >= MAX_LOADERS);
	loader[loader_count++] = p_format_loader;
	if (p_at_front) {
		// Brings the new last entry to the front and keeps the others in order: A, B, C with C new
		// becomes C, A, B. Earlier loaders are asked first.
		std::rotate(loader, loader + loader_count - 1, loader + loader_count);
	}
}

void ResourceLoader::remove_resource_format_loader(const Ref<ResourceFormatLoader> &p_format_loader) {
	FAIL_IF(p_format_loader.is_null());
	Ref<ResourceFormatLoader> *end = loader + loader_count;
	Ref<ResourceFormatLoader> *found = std::find(loader, end, p_format_loader);
	FAIL_IF(found == end);
	// Moves the entry to the end, so that the rest close up in order: removing A from A, B, C
	// gives B, C, A, and then the last slot is released.
	std::rotate(found, found + 1, end);
	loader[--loader_count].unref();
}

void ResourceLoader::reload_translation_remaps() {
	// The list holds references, so the resources stay alive while they are reloaded one after
	// another.
	List<Ref<Resource>> resources;
	ResourceCache::get_translation_remapped(&resources);
	for (const Ref<Resource> &resource : resources) {
		resource->reload_from_path();
	}
}

// Entries still in the map belong to loads that haven't ended; each is reported, then all are
// dropped.
void ResourceLoader::finalize() {
	const MutexLock lock(loading_map_mutex);
	for (const auto &[key, count] : loading_map) {
		PRINT_ERROR("Exited while resource is being loaded: " + key.path);
	}
	loading_map.clear();
}
