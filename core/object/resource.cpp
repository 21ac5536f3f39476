/*
 * Keeps resources findable by path, copies them property by property and tells their owners of
 * changes. The cache stores plain pointers that hold nothing, so a resource takes itself out when
 * its path changes or it is destroyed. One lock guards both the path table and the list of
 * remapped resources. Lookups gather ids under that lock and turn them into handles after it is
 * released, since dropping a handle may run a destructor that needs the lock. Copying walks the
 * properties marked for storage, and has to remember what it has already begun, because resources
 * may hold each other.
 */
#include "core/object/resource.h"

#include "core/engine/os.h"
#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "core/object/shared_lists_lock.h"
#include "core/resources/resource_loader.h"
#include "core/script/script.h"
#include "core/script/script_language.h"
#include "core/text/print_string.h"

void Resource::_add_extension(const char *p_extension, const char *p_class) { ClassDB::add_resource_base_extension(p_extension, p_class); }

// Both the table and the remapped list lead to this object's memory, so it leaves them before its
// members go. The path must still be set then, as the entry is found by it.
Resource::~Resource() {
	_remove_from_cache();
	set_translation_remapped(false);
	FAIL_IF(!owners.empty(), "Resource is still owned.");
}

void Resource::_remove_from_cache() {
	if (path.empty()) {
		return;
	}
	const RWLockWrite write(ResourceCache::lock);
	// Another resource may have taken the path over.
	Resource *const *cached = ResourceCache::resources.getptr(path);
	if (cached && *cached == this) {
		ResourceCache::resources.erase(path);
	}
}

void Resource::set_path(const String &p_path, bool p_take_over) {
	const bool exists = !try_set_path(p_path, p_take_over);
	FAIL_IF(exists, "Another resource is loaded from path '" + p_path + "' (possible cyclic resource inclusion).");
}

// Returns false, without an error, when a living resource has the path and `p_take_over` is false.
// The old path is given up before that is known, so a refused resource ends with no path and no
// entry. Setting the same path again does nothing while the resource is listed; after
// `drop_replaced` has unlisted it, the same call enters it anew.
bool Resource::try_set_path(const String &p_path, bool p_take_over) {
	if (path == p_path && (is_listed || path.empty())) {
		return true;
	}
	// Comes before the path is cleared, which it looks itself up by, and before the block below,
	// as it takes the same lock.
	_remove_from_cache();
	path = "";
	is_listed = false;
	if (!p_path.empty()) {
		const RWLockWrite write(ResourceCache::lock);
		Resource **cached = ResourceCache::resources.getptr(p_path);
		// One that is dying on another thread takes itself out later.
		if (cached && (*cached)->get_reference_count() > 0) {
			if (!p_take_over) {
				return false;
			}
			(*cached)->name = "";
		}
		ResourceCache::resources[p_path] = this;
		path = p_path;
		is_listed = true;
	}
	// The lock is free again here, so whatever answers the change may use the cache.
	on_path_changed();
	emit_signal("path_changed");
	return true;
}

void Resource::emit_changed() { emit_signal(CoreNames::get_singleton()->changed); }

// Owners are kept as ids, so that one deleted without unregistering can be noticed instead of
// followed. Registering twice counts once, and a single `unregister_owner` ends it.
void Resource::register_owner(Object *p_owner) {
	const SharedListsLock lock;
	owners.insert(p_owner->get_instance_id());
}

void Resource::unregister_owner(Object *p_owner) {
	const SharedListsLock lock;
	owners.erase(p_owner->get_instance_id());
}

void Resource::notify_change_to_owners() {
	// An owner may leave while it is told.
	Set<ObjectID> told;
	{
		const SharedListsLock lock;
		// The calls go out with the lock free, so owners may register and unregister in them. One
		// that joins meanwhile isn't told in this round.
		told = owners;
	}
	for (const ObjectID id : told) {
		const ObjectHolder owner(id);
		CONTINUE_IF(!owner, "Object was deleted, while still owning a resource.");
		owner->call("resource_changed", Ref<Resource>(this));
	}
}

Ref<Resource> Resource::_create_same_class() const {
	Object *created = ClassDB::instance(get_class());
	Resource *r = Object::cast_to<Resource>(created);
	if (!r) {
		memdelete(created);
		FAIL_NULL_V(r, Ref<Resource>());
	}
	return Ref<Resource>(r);
}

namespace {

// The resources that this thread is copying, from the innermost outwards: one may lead back to itself.
struct UnfinishedCopy {
	static thread_local const UnfinishedCopy *innermost;

	const Resource *source;
	const Ref<Resource> &copy;
	// Initialized before the constructor's body runs, so it still gets the previous entry. Entries
	// live on the stack and must end in the reverse order of their making.
	const UnfinishedCopy *outer = innermost;

	UnfinishedCopy(const Resource *p_source, const Ref<Resource> &p_copy) : source(p_source), copy(p_copy) { innermost = this; }
	~UnfinishedCopy() { innermost = outer; }
};
thread_local const UnfinishedCopy *UnfinishedCopy::innermost = nullptr;

Ref<Resource> copy_subresource(const Ref<Resource> &p_resource, bool p_subresources) {
	// The copy of a script would be a class of its own, and what has it no longer of the class that it was made from.
	if (Object::cast_to<Script>(p_resource.ptr())) {
		return p_resource;
	}
	// If A holds B and B holds A, copying A reaches B, whose copy finds A here and gets A's
	// unfinished copy instead of starting another. Entries last only while their copy is being
	// made: a resource held by two properties side by side is copied twice.
	for (const UnfinishedCopy *unfinished = UnfinishedCopy::innermost; unfinished; unfinished = unfinished->outer) {
		if (unfinished->source == p_resource.ptr()) {
			return unfinished->copy;
		}
	}
	return p_resource->duplicate(p_subresources);
}

} // namespace

Ref<Resource> Resource::duplicate(bool p_subresources) const {
	const Ref<Resource> copy = _create_same_class();
	if (copy.is_null()) {
		return copy;
	}
	const UnfinishedCopy unfinished(this, copy);
	List<PropertyInfo> properties;
	get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		const Variant value = get(property.name);
		const Variant::Type type = value.get_type();
		if (type == Variant::DICTIONARY || type == Variant::ARRAY) {
			copy->set(property.name, value.duplicate(p_subresources));
		} else if (type == Variant::OBJECT && (p_subresources || property.usage & PROPERTY_USAGE_DO_NOT_SHARE_ON_DUPLICATE)) {
			// When `p_subresources` is false, only a property marked as not shared comes here. The
			// false is passed on, so what its resource holds is shared in turn unless it is marked
			// too.
			const Ref<Resource> subresource = value;
			if (subresource.is_valid()) {
				copy->set(property.name, copy_subresource(subresource, p_subresources));
			}
		} else {
			copy->set(property.name, value);
		}
	}
	return copy;
}

void Resource::reload_from_path() {
	if (!path.is_resource_file()) {
		return;
	}
	const Ref<Resource> loaded = ResourceLoader::load(path, get_class(), true);
	if (loaded.is_null()) {
		return;
	}
	List<PropertyInfo> properties;
	loaded->get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		// The values are set on this object, so those who hold it keep their handles. The path is
		// left out, as setting it could cost this resource its place in the cache.
		if (property.usage & PROPERTY_USAGE_STORAGE && property.name != "resource_path") {
			set(property.name, loaded->get(property.name));
		}
	}
}

void Resource::setup_local_to_scene() {
	if (ScriptInstance *instance = get_script_instance()) {
		instance->call("_setup_local_to_scene");
	}
}

// Callers look in `r_remap` first: a second call for the same resource would make another copy and
// replace the entry. Resources not marked local to the scene are shared, and so are arrays and
// dictionaries, whose contents aren't searched.
Ref<Resource> Resource::duplicate_for_local_scene(Node *p_for_scene, Map<Ref<Resource>, Ref<Resource>> &r_remap) {
	const Ref<Resource> copy = _create_same_class();
	if (copy.is_null()) {
		return copy;
	}
	// Entered before the resources that it holds, so that those that hold each other come to an end.
	r_remap[Ref<Resource>(this)] = copy;
	List<PropertyInfo> properties;
	get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		Variant value = get(property.name);
		const Ref<Resource> subresource = value;
		if (subresource.is_valid() && subresource->local_to_scene) {
			const Map<Ref<Resource>, Ref<Resource>>::Element *known = r_remap.find(subresource);
			value = known ? known->value() : subresource->duplicate_for_local_scene(p_for_scene, r_remap);
		}
		copy->set(property.name, value);
	}
	// Last: the scene is still in the making, and what is in it can't be looked up yet.
	copy->local_scene = p_for_scene;
	return copy;
}

// For a scene that uses the resources themselves, without copies. Each one is mapped to itself,
// which ends cycles and makes `duplicate_for_local_scene` with the same map find the original.
void Resource::prepare_for_local_scene(Node *p_for_scene, Map<Ref<Resource>, Ref<Resource>> &r_remap) {
	local_scene = p_for_scene;
	r_remap[Ref<Resource>(this)] = Ref<Resource>(this);
	List<PropertyInfo> properties;
	get_property_list(&properties);
	for (const PropertyInfo &property : properties) {
		if (!(property.usage & PROPERTY_USAGE_STORAGE)) {
			continue;
		}
		const Ref<Resource> subresource = get(property.name);
		if (subresource.is_valid() && subresource->local_to_scene && !r_remap.has(subresource)) {
			subresource->prepare_for_local_scene(p_for_scene, r_remap);
		}
	}
}

void Resource::set_translation_remapped(bool p_remapped) {
	// The destructor asks for false each time; a resource that isn't in the list returns here
	// without locking.
	if (remapped_item.in_list() == p_remapped) {
		return;
	}
	const RWLockWrite write(ResourceCache::lock);
	if (p_remapped) {
		ResourceCache::remapped_list.add(&remapped_item);
	} else {
		remapped_item.remove_from_list();
	}
}

void Resource::_bind_methods() {
	ClassDB::bind_method({ "set_path", "path" }, &Resource::_set_path);
	ClassDB::bind_method({ "take_over_path", "path" }, &Resource::_take_over_path);
	ClassDB::bind_method({ "get_path" }, &Resource::get_path);
	ClassDB::bind_method({ "set_name", "name" }, &Resource::set_name);
	ClassDB::bind_method({ "get_name" }, &Resource::get_name);
	ClassDB::bind_method({ "get_rid" }, &Resource::get_rid);
	ClassDB::bind_method({ "set_local_to_scene", "enable" }, &Resource::set_local_to_scene);
	ClassDB::bind_method({ "is_local_to_scene" }, &Resource::is_local_to_scene);
	ClassDB::bind_method({ "get_local_scene" }, &Resource::get_local_scene);
	ClassDB::bind_method({ "setup_local_to_scene" }, &Resource::setup_local_to_scene);
	ClassDB::bind_method({ "emit_changed" }, &Resource::emit_changed);
	ClassDB::bind_method({ "duplicate", "subresources" }, &Resource::duplicate, false);

	BIND_SIGNAL(MethodInfo("changed"));
	BIND_SIGNAL(MethodInfo("path_changed"));

	// Has no storage flag, so that copying passes over the path: a copy that set it would be
	// refused while its source is listed.
	constexpr uint32_t SHOWN = PROPERTY_USAGE_EDITOR | PROPERTY_USAGE_BIT_27;
	BIND_GROUP("Resource", "resource_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "resource_local_to_scene", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED),
			"set_local_to_scene", "is_local_to_scene");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "resource_path", PROPERTY_HINT_NONE, "", SHOWN), "set_path", "get_path");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "resource_name", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_name", "get_name");
}

HashMap<String, Resource *> ResourceCache::resources;
SelfList<Resource>::List ResourceCache::remapped_list;
RWLock ResourceCache::lock;

// An entry may belong to a resource that is just dying, so true here doesn't promise that `get`
// returns one.
bool ResourceCache::has(const String &p_path) {
	const RWLockRead read(lock);
	return resources.has(p_path);
}

// References are taken when the lock is free again: scripts are told of them.
Ref<Resource> ResourceCache::get(const String &p_path) {
	ObjectID id = 0;
	{
		const RWLockRead read(lock);
		Resource *const *cached = resources.getptr(p_path);
		// The pointer can be followed under the lock, because a listed resource needs the write
		// lock to leave the table before its memory goes. Once the lock is released, only the id
		// is of use.
		id = cached ? (*cached)->get_instance_id() : 0;
	}
	const ObjectHolder resource(id);
	return Ref<Resource>(static_cast<Resource *>(resource.get()));
}

// Callers go on with what is returned: of two threads that load one path, the second gets the
// first's resource. If the other one dies between the refusal and `get`, the path is tried again.
Ref<Resource> ResourceCache::add(const Ref<Resource> &p_loaded, const String &p_path) {
	while (!p_loaded->try_set_path(p_path)) {
		const Ref<Resource> other = get(p_path);
		if (other.is_valid()) {
			return other;
		}
	}
	return p_loaded;
}

void ResourceCache::drop_replaced(const String &p_file, const HashMap<String, const Resource *> &p_written) {
	const String prefix = p_file + "::";
	const RWLockWrite write(lock);
	Vector<String> replaced;
	for (const auto &[path, resource] : resources) {
		// With "a.scn" as the file, "b.scn" lacks the prefix "a.scn::" and is compared with
		// itself, so it stays. "a.scn::1" stays only if `p_written` has the same resource under
		// that path; a missing entry or another resource drops it. The dropped one keeps its path
		// but counts as unlisted.
		const Resource *const *written = path.begins_with(prefix) ? p_written.getptr(path) : &resource;
		if (!written || *written != resource) {
			replaced.push_back(path);
			resource->is_listed = false;
		}
	}
	// Erased in a second pass, as the table can't lose entries while it is being walked.
	for (const String &path : replaced) {
		resources.erase(path);
	}
}

// Called with the lock free. Resources that have died since their ids were gathered are left out,
// so the list may be shorter than `p_ids`.
void ResourceCache::_hold_all(const Vector<ObjectID> &p_ids, List<Ref<Resource>> *r_resources) {
	for (const ObjectID id : p_ids) {
		if (const ObjectHolder resource{ id }) {
			r_resources->push_back(static_cast<Resource *>(resource.get()));
		}
	}
}

int ResourceCache::get_cached_resource_count() {
	const RWLockRead read(lock);
	return resources.size();
}

void ResourceCache::get_cached_resources(List<Ref<Resource>> *p_resources) {
	Vector<ObjectID> ids;
	{
		const RWLockRead read(lock);
		for (const auto &[path, resource] : resources) {
			ids.push_back(resource->get_instance_id());
		}
	}
	_hold_all(ids, p_resources);
}

void ResourceCache::get_translation_remapped(List<Ref<Resource>> *p_resources) {
	Vector<ObjectID> ids;
	{
		const RWLockRead read(lock);
		for (const SelfList<Resource> *item = remapped_list.first(); item; item = item->next()) {
			ids.push_back(item->self()->get_instance_id());
		}
	}
	_hold_all(ids, p_resources);
}

void ResourceCache::dump(const char *p_file, bool p_short) {
	FileAccessRef f;
	if (p_file) {
		f = FileAccess::open(String::utf8(p_file), FileAccess::WRITE);
		FAIL_IF(!f, "Cannot create file at path '" + String::utf8(p_file) + "'.");
	}
	// These handles keep the resources alive until the dump is done.
	List<Ref<Resource>> cached;
	get_cached_resources(&cached);
	Map<String, int> type_count;
	for (const Ref<Resource> &resource : cached) {
		++type_count[resource->get_class()];
		if (f && !p_short) {
			f->store_line(resource->get_class() + ": " + resource->get_path());
		}
	}
	for (const auto &[type, count] : type_count) {
		if (f) {
			f->store_line(type + " count: " + itos(count));
		}
	}
}

void ResourceCache::clear() {
	if (get_cached_resource_count() > 0) {
		PRINT_ERROR("Resources still in use at exit (run with --verbose for details).");
		if (OS::get_singleton() && OS::get_singleton()->is_stdout_verbose()) {
			List<Ref<Resource>> cached;
			get_cached_resources(&cached);
			for (const Ref<Resource> &resource : cached) {
				print_line("Resource still in use: " + resource->get_path() + " (" + resource->get_class() + ")");
			}
		}
	}
	// Locked only after the handles above are gone: if one was the last, the destructor takes this
	// lock itself. Resources that outlive the table find no entry when they die, which
	// `_remove_from_cache` allows for.
	const RWLockWrite write(lock);
	resources.clear();
}
