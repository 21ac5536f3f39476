/*
 * Turns a path into a resource by asking the registered formats in order, with a cache and a check
 * for cycles around them. `load` lists the path as being loaded by this thread, looks into the
 * cache, remaps the path, lets `_load` try the formats and caches the result. `load_interactive`
 * goes as far as opening the file and hands back an object whose `poll` continues step by step. A
 * format has to supply `load` or `load_interactive`, as the default of each is built on the other;
 * a script can supply `load`.
 */
#include "core/resources/resource_loader.h"

#include "core/base/thread.h"
#include "core/engine/project_settings.h"
#include "core/files/file_access_pack.h"
#include "core/network/file_access_network.h"
#include "core/object/class_db.h"
#include "core/resources/content_rules.h"
#include "core/resources/foreign_load.h"
#include "core/resources/resource_importer.h"
#include "core/script/script.h"
#include "core/text/print_string.h"

namespace {

// Paths that are being loaded, each by one thread: asking for one again there is a cycle.
struct LoadingMapKey {
	String path;
	Thread::ID thread;

	// Two threads that load one path have two entries and don't hinder each other.
	bool operator==(const LoadingMapKey &p_other) const { return thread == p_other.thread && path == p_other.path; }
	uint32_t hash() const { return path.hash() + HashMapHasherDefault::hash(thread); }
};

}

static Mutex loading_map_mutex;
// Used as a set: what counts is whether a key is there, not its value.
static HashMap<LoadingMapKey, int> loading_map;

// False when this thread has listed the path already. The entry then belongs to an outer call, so
// the caller must not remove it.
static bool add_to_loading_map(const String &p_path) {
	const MutexLock lock(loading_map_mutex);
	const LoadingMapKey key{ p_path, Thread::get_caller_id() };
	if (loading_map.has(key)) {
		return false;
	}
	loading_map[key] = 1;
	return true;
}

// Has to run on the thread that added the path, as the key is made from the calling thread.
static void remove_from_loading_map(const String &p_path) {
	const MutexLock lock(loading_map_mutex);
	loading_map.erase({ p_path, Thread::get_caller_id() });
}

namespace {

// Holds for the file that this thread has been asked for, not for those that it refers to.
class CacheUse {
	static inline constinit thread_local bool _is_wanted = true;
	// Taken before the constructor's body changes the value, so nested uses each put back what
	// they found.
	const bool outer = _is_wanted;

public:
	explicit CacheUse(bool p_is_wanted) { _is_wanted = p_is_wanted; }
	~CacheUse() { _is_wanted = outer; }

	static bool is_wanted() { return _is_wanted; }
};

}

// Remembered here because the steps may run after `load_interactive` has returned and its CacheUse
// has put the old value back.
ResourceInteractiveLoader::ResourceInteractiveLoader() : uses_cache(CacheUse::is_wanted()) {}

Error ResourceInteractiveLoader::poll() {
	// Between the steps anybody may load the file.
	const String path = path_loading;
	// ResourceLoader::load_interactive sets path_loading when the cache is wanted. While a step
	// runs, a request of this thread for the same path is refused as a cycle. Where an outer call
	// has listed the path, the step runs all the same and leaves that entry alone.
	const bool is_listed_here = !path.empty() && add_to_loading_map(path);
	const Error err = _poll();
	if (is_listed_here) {
		remove_from_loading_map(path);
	}
	return err;
}

Ref<Resource> ResourceInteractiveLoader::_list(const Ref<Resource> &p_loaded, const String &p_path) const {
	// With path_loading set, the caller polls by itself and ResourceLoader has long returned, so
	// the resource is added to the cache here. Without it, ResourceLoader::load adds the result
	// itself, or no cache is wanted. Go on with the returned reference, not with p_loaded.
	if (!path_loading.empty()) {
		return ResourceCache::add(p_loaded, p_path);
	}
	p_loaded->try_set_path(p_path);
	return p_loaded;
}

Ref<Resource> ResourceInteractiveLoader::_list_inner(const Ref<Resource> &p_loaded, const String &p_inner_path) const {
	if (_is_shared(p_inner_path)) {
		return ResourceCache::add(p_loaded, p_inner_path);
	}
	p_loaded->try_set_path(p_inner_path);
	return p_loaded;
}

Error ResourceInteractiveLoader::wait() {
	Error err = OK;
	// A step that went well gives OK, so the loop runs until some error; ERR_FILE_EOF is the one
	// that means finished.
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

// For a format that loads in one go: the whole work is done here, and what comes back merely holds
// the finished resource.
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

Ref<Resource> ResourceFormatLoader::load(const String &p_path, const String &p_original_path, Error *r_error) {
	// The default of `load_interactive` calls this one: a format that has neither must not go round in circles.
	static thread_local String path_asked_for;
	// Reached when the default `load_interactive` calls back for the same path: null ends the
	// circle. Another path, such as that of a dependency, passes.
	if (path_asked_for == p_path) {
		return nullptr;
	}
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

	// The outer path is put back right after the call, so loading another file within a load
	// doesn't disturb the check for the first one.
	const String outer_path = std::exchange(path_asked_for, p_path);
	const Ref<ResourceInteractiveLoader> steps = load_interactive(p_path, p_original_path, r_error);
	path_asked_for = outer_path;
	if (steps.is_null()) {
		return nullptr;
	}
	// The steps are to work under the path that was asked for, not that of the file it was
	// remapped to.
	steps->set_local_path(p_original_path);
	const Error err = steps->wait();
	// The end of the file is how the steps report success, so the caller sees OK.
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

void ResourceFormatLoader::get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const {
	// An empty type asks for all extensions. The default handles_type is false without a script,
	// so a request with a type then adds nothing.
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
	// Opens the file without a single poll, so the paths come from what the loader knows at that
	// point.
	const Ref<ResourceInteractiveLoader> steps = load_interactive(p_path, p_original_path);
	if (steps.is_valid()) {
		steps->get_external_resource_paths(r_paths);
	}
}

void ResourceFormatLoader::_bind_methods() {
	const PropertyInfo path(Variant::STRING, "path");
	MethodInfo load_info("load", path, PropertyInfo(Variant::STRING, "original_path"));
	// The method may give a resource or an error code, so the return type is left open.
	load_info.return_value.usage |= PROPERTY_USAGE_ANY_TYPE;
	BIND_VIRTUAL(load_info);
	BIND_VIRTUAL(MethodInfo(Variant::POOL_STRING_ARRAY, "get_recognized_extensions"));
	BIND_VIRTUAL(MethodInfo(Variant::BOOL, "handles_type", PropertyInfo(Variant::STRING, "typename")));
	BIND_VIRTUAL(MethodInfo(Variant::STRING, "get_resource_type", path));
	BIND_VIRTUAL(MethodInfo("get_dependencies", path, PropertyInfo(Variant::STRING, "add_types")));
	BIND_VIRTUAL(MethodInfo(Variant::INT, "rename_dependencies", path, PropertyInfo(Variant::STRING, "renames")));
}

// The first loader_count slots are filled without gaps, and their order is the order in which
// formats are asked.
Ref<ResourceFormatLoader> ResourceLoader::loader[MAX_LOADERS];
int ResourceLoader::loader_count = 0;
bool ResourceLoader::abort_on_missing_resources = false;
ResourceLoader::DependencyErrorFunc ResourceLoader::dependency_error_func = nullptr;
void *ResourceLoader::dependency_error_userdata = nullptr;
void (*ResourceLoader::import_hook)(const String &p_path) = nullptr;

static String localize(const String &p_path) {
	return p_path.is_rel_path() ? "res://" + p_path : ProjectSettings::get_singleton()->localize_path(p_path);
}

Ref<Resource> ResourceLoader::_load(const String &p_path, const String &p_original_path, const String &p_type_hint, Error *r_error) {
	const String type_hint = ContentRules::get_type_hint(p_original_path, p_type_hint);
	bool found = false;
	// A format that recognizes the path but returns null doesn't end the search; the next one gets
	// its turn.
	for (int i = 0; i < loader_count; ++i) {
		// Held, for the format may take itself off the list.
		const Ref<ResourceFormatLoader> format = loader[i];
		if (!format->recognize_path(p_path, type_hint) || !ContentRules::may_read(format, p_path, p_original_path)) {
			continue;
		}
		found = true;
		// Before the file is read: what compiles scripts keeps them.
		if (ForeignLoad::is_restricted() && !ForeignLoad::may_make(format->get_resource_type(p_path))) {
			// Unlike a failed load, a refusal ends the search at once, and no further format is
			// tried.
			if (r_error) {
				*r_error = ERR_UNAUTHORIZED;
			}
			FAIL_NOW_V(nullptr,
					"Not loaded, as a text that may come from anybody names this script from outside of the project: " + p_path + ".");
		}
		const Ref<Resource> resource = format->load(p_path, p_original_path.empty() ? p_path : p_original_path, r_error);
		if (resource.is_valid()) {
			return resource;
		}
	}
	FAIL_IF_V(found, nullptr,
			"Failed loading resource: " + p_path +
					". Make sure resources have been imported by opening the project in the editor at least once.");
	FAIL_NOW_V(nullptr, "No loader found for resource: " + p_path + ".");
}

// Whether anybody may have written what lies there. A delivered game has all of its own in packs; beside them "res://" also finds what it
// has saved, perhaps for others.
static bool is_foreign(const String &p_local_path, const String &p_path) {
	if (!p_local_path.begins_with("res://")) {
		return true;
	}
	const ProjectSettings *settings = ProjectSettings::get_singleton();
	if (!settings->is_from_pack() || !settings->get_project_dir().empty() || FileAccessNetworkClient::get_singleton()) {
		return false;
	}
	const String import_path = p_path + ".import";
	// For an imported "hero.png" the pack is asked for "hero.png.import", as that file is read
	// first and names the one to load; the asset itself need not be packed.
	return !PackedData::get_singleton()->has_path(FileAccess::exists(import_path) ? import_path : p_path);
}

Ref<Resource> ResourceLoader::load(const String &p_path, const String &p_type_hint, bool p_no_cache, Error *r_error) {
	// Assumed until something better is known, so that early returns report a failure.
	if (r_error) {
		*r_error = ERR_CANT_OPEN;
	}
	const String local_path = localize(ContentRules::find(p_path));
	// Lives until the method returns, so step loaders made meanwhile see the wish; a nested `load`
	// sets its own.
	const CacheUse cache_use(!p_no_cache);
	if (!p_no_cache) {
		// From here on each way out has to remove the entry. This refusal must not, since the
		// entry is that of the outer load.
		FAIL_IF_V(!add_to_loading_map(local_path), nullptr, "Resource: '" + local_path + "' is already being loaded. Cyclic reference?");
		const Ref<Resource> cached = ResourceCache::get(local_path);
		if (cached.is_valid()) {
			remove_from_loading_map(local_path);
			if (r_error) {
				*r_error = OK;
			}
			return cached;
		}
	}

	bool translation_remapped = false;
	const String path = _path_remap(local_path, &translation_remapped);
	// The condition is false for a file of the project's own, even when a foreign text has named
	// it.
	const ForeignLoad restriction(ForeignLoad::is_restricted() && is_foreign(local_path, path));
	Ref<Resource> resource;
	if (path.empty()) {
		PRINT_ERROR("Remapping '" + local_path + "' failed.");
	} else {
		print_verbose("Loading resource: " + path);
		resource = _load(path, local_path, p_type_hint, r_error);
		// Whoever writes a line of chat could open any number of alert boxes.
		if (resource.is_null() && !ForeignLoad::is_restricted()) {
			ContentRules::tell_player_of_failure(path);
		}
	}
	if (resource.is_valid()) {
		if (!p_no_cache) {
			// Another thread may have loaded the same path meanwhile, as the map refuses only the
			// same thread. What the cache returns is used from here on, and the flag below is set
			// on that.
			resource = ResourceCache::add(resource, local_path);
		}
		if (translation_remapped) {
			resource->set_translation_remapped(true);
		}
	}
	// Nothing was listed with p_no_cache. Removing anyway would take away the entry of an outer
	// load of this path on the same thread.
	if (!p_no_cache) {
		remove_from_loading_map(local_path);
	}
	return resource;
}

Ref<ResourceInteractiveLoader> ResourceLoader::load_interactive(
		const String &p_path, const String &p_type_hint, bool p_no_cache, Error *r_error) {
	if (r_error) {
		*r_error = ERR_CANT_OPEN;
	}
	const String local_path = localize(p_path);
	const CacheUse cache_use(!p_no_cache);
	if (!p_no_cache) {
		FAIL_IF_V(!add_to_loading_map(local_path), nullptr, "Resource: '" + local_path + "' is already being loaded. Cyclic reference?");
		const Ref<Resource> cached = ResourceCache::get(local_path);
		if (cached.is_valid()) {
			print_verbose("Loading resource: " + local_path + " (cached)");
			// A cached resource is wrapped in a loader that already holds it, so the caller gets a
			// loader either way.
			Ref<ResourceInteractiveLoaderDefault> loaded;
			loaded.instance();
			loaded->resource = cached;
			remove_from_loading_map(local_path);
			return loaded;
		}
	}

	bool translation_remapped = false;
	const String path = _path_remap(local_path, &translation_remapped);
	bool found = false;
	Ref<ResourceInteractiveLoader> steps;
	if (!path.empty()) {
		print_verbose("Loading resource: " + path);
	}
	// Stops at the first format that gives a loader, and doesn't start with an empty path.
	for (int i = 0; i < loader_count && !path.empty() && steps.is_null(); ++i) {
		const Ref<ResourceFormatLoader> format = loader[i];
		if (!format->recognize_path(path, p_type_hint)) {
			continue;
		}
		found = true;
		steps = format->load_interactive(path, local_path, r_error);
	}
	// The path is listed just while the file is being opened. Later each poll lists it again for
	// the length of its step.
	if (!p_no_cache) {
		remove_from_loading_map(local_path);
	}
	if (steps.is_valid()) {
		// Without the cache path_loading is not set here, so poll lists nothing and `_list` only
		// tries to set the path.
		if (!p_no_cache) {
			steps->set_local_path(local_path);
			steps->path_loading = local_path;
		}
		if (translation_remapped) {
			steps->set_translation_remapped(true);
		}
		return steps;
	}
	// Comes after the entry has left the map, so a failure leaves none behind. The empty path is
	// checked first, as no format was asked then.
	FAIL_IF_V(path.empty(), nullptr, "Remapping '" + local_path + "' failed.");
	FAIL_IF_V(found, nullptr, "Failed loading resource: " + path + ".");
	FAIL_NOW_V(nullptr, "No loader found for resource: " + path + ".");
}

bool ResourceLoader::exists(const String &p_path, const String &p_type_hint) {
	const String local_path = localize(p_path);
	// What is in the cache exists, even when no file lies there.
	if (ResourceCache::has(local_path)) {
		return true;
	}
	const String path = _path_remap(local_path);
	for (int i = 0; i < loader_count; ++i) {
		if (loader[i]->recognize_path(path, p_type_hint) && loader[i]->exists(path)) {
			return true;
		}
	}
	return false;
}

void ResourceLoader::get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types) {
	const String path = localize(_path_remap(p_path));
	for (int i = 0; i < loader_count; ++i) {
		if (loader[i]->recognize_path(path)) {
			// Every format that recognizes the path adds its part, while rename_dependencies stops
			// at the first.
			loader[i]->get_dependencies(path, p_dependencies, p_add_types);
		}
	}
}

Error ResourceLoader::rename_dependencies(const String &p_path, const Map<String, String> &p_map) {
	const String path = localize(_path_remap(p_path));
	for (int i = 0; i < loader_count; ++i) {
		if (loader[i]->recognize_path(path)) {
			return loader[i]->rename_dependencies(path, p_map);
		}
	}
	return OK;
}

void ResourceLoader::get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) {
	for (int i = 0; i < loader_count; ++i) {
		loader[i]->get_recognized_extensions_for_type(p_type, p_extensions);
	}
}

String ResourceLoader::import_remap(const String &p_path) {
	const ResourceFormatImporter *importer = ResourceFormatImporter::get_singleton();
	return importer && importer->recognize_path(p_path) ? importer->get_internal_resource_path(p_path) : p_path;
}

void ResourceLoader::notify_dependency_error(const String &p_path, const String &p_dependency, const String &p_type) {
	if (dependency_error_func) {
		dependency_error_func(dependency_error_userdata, p_path, p_dependency, p_type);
	}
}

void ResourceLoader::add_resource_format_loader(const Ref<ResourceFormatLoader> &p_format_loader, bool p_at_front) {
	FAIL_IF(p_format_loader.is_null());
	FAIL_IF(loader_count >= MAX_LOADERS);
	loader[loader_count++] = p_format_loader;
	if (p_at_front) {
		// Moves the new last entry to the front and the others back by one: A, B, C becomes C, A,
		// B.
		std::rotate(loader, loader + loader_count - 1, loader + loader_count);
	}
}

void ResourceLoader::remove_resource_format_loader(const Ref<ResourceFormatLoader> &p_format_loader) {
	FAIL_IF(p_format_loader.is_null());
	Ref<ResourceFormatLoader> *end = loader + loader_count;
	Ref<ResourceFormatLoader> *found = std::find(loader, end, p_format_loader);
	FAIL_IF(found == end);
	// Moves the entry to the end and keeps the order of the others: taking B from A, B, C gives A,
	// C, B. The last slot is then emptied, which lets go of the format.
	std::rotate(found, found + 1, end);
	loader[--loader_count].unref();
}

Ref<ResourceFormatLoader> ResourceLoader::_find_custom_resource_format_loader(const String &p_script_path) {
	for (int i = 0; i < loader_count; ++i) {
		const ScriptInstance *instance = loader[i]->get_script_instance();
		if (instance && instance->get_script()->get_path() == p_script_path) {
			return loader[i];
		}
	}
	return nullptr;
}

Ref<Reference> ResourceLoader::instance_custom_format(const String &p_script_path, const String &p_base, const String &p_role) {
	const Ref<Resource> res = load(p_script_path);
	FAIL_IF_V(res.is_null(), nullptr);
	const Ref<Script> script = res;
	FAIL_IF_V(script.is_null(), nullptr, "Not a script: " + p_script_path + ".");
	const StringName base_type = script->get_instance_base_type();
	FAIL_IF_V(!ClassDB::is_parent_class(base_type, p_base), nullptr,
			"Script does not inherit a CustomResource" + p_role.capitalize() + ": " + p_script_path + ".");
	// Made from the native base class first; the script is attached below. The cast relies on the
	// check of base_type against p_base, which has to name a class derived from Reference.
	const Ref<Reference> format(static_cast<Reference *>(ClassDB::instance(base_type)));
	FAIL_IF_V(format.is_null(), nullptr,
			"Cannot instance script as custom resource " + p_role + ", expected '" + p_base + "' inheritance, got: " + String(base_type) +
					".");
	format->set_script(script);
	return format;
}

bool ResourceLoader::add_custom_resource_format_loader(const String &p_script_path) {
	// A script is registered once; a second call changes nothing and gives false.
	if (_find_custom_resource_format_loader(p_script_path).is_valid()) {
		return false;
	}
	const Ref<ResourceFormatLoader> format = instance_custom_format(p_script_path, "ResourceFormatLoader", "loader");
	if (format.is_null()) {
		return false;
	}
	add_resource_format_loader(format);
	return true;
}

void ResourceLoader::add_custom_loaders() {
	List<StringName> classes;
	ScriptServer::get_global_class_list(&classes);
	for (const StringName &name : classes) {
		if (ScriptServer::get_global_class_native_base(name) == "ResourceFormatLoader") {
			add_custom_resource_format_loader(ScriptServer::get_global_class_path(name));
		}
	}
}

void ResourceLoader::remove_custom_loaders() {
	// Backwards, as each removal moves the later entries down by one; going up, the entry after a
	// removed one would be skipped.
	for (int i = loader_count - 1; i >= 0; --i) {
		if (loader[i]->get_script_instance()) {
			// A copy, as the removal moves and empties the slots, and loader[i] is one of them.
			remove_resource_format_loader(Ref<ResourceFormatLoader>(loader[i]));
		}
	}
}

void ResourceLoader::finalize() {
	const MutexLock lock(loading_map_mutex);
	// What is still listed here belongs to loads that never came to their end.
	for (const auto &[key, count] : loading_map) {
		PRINT_ERROR("Exited while resource is being loaded: " + key.path);
	}
	loading_map.clear();
}
