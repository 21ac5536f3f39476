// The base of every asset: textures, meshes, scripts, scenes. Shared by reference, and found again by its path while it has one.
//
// A class with a file extension of its own names it once, next to `OBJECT_CLASS`:
//
//	class Recipe : public Resource {
//		OBJECT_CLASS(Recipe, Resource);
//		RESOURCE_EXTENSION("recipe");
#pragma once

#include "core/base/rw_lock.h"
#include "core/containers/map.h"
#include "core/containers/self_list.h"
#include "core/containers/set.h"
#include "core/object/reference.h"

// The first class to name an extension keeps it; classes derived from it share it.
#define RESOURCE_EXTENSION(m_extension)                                                                                                    \
public:                                                                                                                                    \
	String get_default_extension() const override { return m_extension; }                                                                  \
                                                                                                                                           \
protected:                                                                                                                                 \
	static void on_class_registered() { _add_extension(m_extension, get_class_static()); }                                                 \
                                                                                                                                           \
private:

class Resource : public Reference {
	OBJECT_CLASS(Resource, Reference);

	friend class ResourceCache;

	// Objects that want to hear of changes.
	Set<ObjectID> owners;
	String name;
	// The key in the cache, from when it is listed there; empty for a resource that is not cached.
	String path;
	bool is_listed = false;
	bool local_to_scene = false;
	int sub_id = 0;
	Node *local_scene = nullptr;
	SelfList<Resource> remapped_item{ this };

	Ref<Resource> _create_same_class() const;
	void _remove_from_cache();

	void _set_path(const String &p_path) { set_path(p_path); }
	void _take_over_path(const String &p_path) { set_path(p_path, true); }

protected:
	static void _bind_methods();
	static void on_class_registered() { _add_extension("resource", "Resource"); }
	static void _add_extension(const char *p_extension, const char *p_class);

	// Tells the registered owners.
	void notify_change_to_owners();
	virtual void on_path_changed() {}

public:
	Resource() = default;
	~Resource() override;

	virtual String get_default_extension() const { return "resource"; }
	// The server's handle for what this resource describes; empty when there is none.
	virtual RID get_rid() const { return RID(); }

	// Puts the resource into the cache under this path. When another one is there, it is replaced with `p_take_over`;
	// otherwise this resource ends up without a path, and that is reported.
	void set_path(const String &p_path, bool p_take_over = false);
	// False instead of the report.
	virtual bool try_set_path(const String &p_path, bool p_take_over = false);
	// For formats: the path of what is still being made. Nobody finds it there before it is complete and added to the cache.
	void set_path_while_loading(const String &p_path) { path = p_path; }
	const String &get_path() const { return path; }
	// The number of a resource that has no file of its own within the text file that it is part of; 0 before it was in one.
	void set_sub_id(int p_id) { sub_id = p_id; }
	int get_sub_id() const { return sub_id; }
	void set_name(const String &p_name) { name = p_name; }
	const String &get_name() const { return name; }

	void emit_changed();
	void register_owner(Object *p_owner);
	void unregister_owner(Object *p_owner);

	// A new resource with the same stored properties. Resources among them are shared unless `p_subresources` is set.
	virtual Ref<Resource> duplicate(bool p_subresources = false) const;
	// Reads the stored properties again from the resource's own file.
	virtual void reload_from_path();

	// A resource that is local to its scene is copied for every instance of that scene.
	void set_local_to_scene(bool p_enable) { local_to_scene = p_enable; }
	bool is_local_to_scene() const { return local_to_scene; }
	Node *get_local_scene() const { return local_scene; }
	virtual void setup_local_to_scene();
	// `r_remap` holds the copies made so far for one instance, by their originals.
	Ref<Resource> duplicate_for_local_scene(Node *p_for_scene, Map<Ref<Resource>, Ref<Resource>> &r_remap);
	void prepare_for_local_scene(Node *p_for_scene, Map<Ref<Resource>, Ref<Resource>> &r_remap);

	// Whether the loader is to load this resource again when the language changes.
	void set_translation_remapped(bool p_remapped);
};

// The resources that have a path. It does not keep them alive. Any thread.
class ResourceCache {
	friend class Resource;

	static HashMap<String, Resource *> resources;
	static SelfList<Resource>::List remapped_list;
	static RWLock lock;

	static void _hold_all(const Vector<ObjectID> &p_ids, List<Ref<Resource>> *r_resources);

public:
	static bool has(const String &p_path);
	// Empty when there is none, or when it is dying.
	static Ref<Resource> get(const String &p_path);
	// Lists what was loaded, unless another thread has loaded the same meanwhile: gives the one that is listed.
	static Ref<Resource> add(const Ref<Resource> &p_loaded, const String &p_path);
	// A file was written anew: of what belongs to it, only the resources in it now are found, by the paths that they have there.
	static void drop_replaced(const String &p_file, const HashMap<String, const Resource *> &p_written);
	static int get_cached_resource_count();
	static void get_cached_resources(List<Ref<Resource>> *p_resources);
	static void get_translation_remapped(List<Ref<Resource>> *p_resources);

	// Writes the path of every resource unless `p_short` is set, then a count for each class.
	static void dump(const char *p_file = nullptr, bool p_short = false);
	// Reports what is still in use; at shut-down.
	static void clear();
};
