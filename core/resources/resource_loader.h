// How resources come from files. `ResourceLoader` knows the formats and asks them in turn; a format is a class (or a script that
// extends `ResourceFormatLoader`) that recognises paths by their extension and makes resources of them.
//
// A format implements `load`, or `load_interactive` for files that are worth loading in steps; each is by default made from the
// other. Formats are shared by all threads that load and keep nothing of a single load.
#pragma once

#include "core/object/resource.h"

// One load in steps: `poll` until it no longer says OK. ERR_FILE_EOF is success.
class ResourceInteractiveLoader : public Reference {
	OBJECT_CLASS(ResourceInteractiveLoader, Reference);

	friend class ResourceLoader;

	// Where the cache is to list the resource at the end; empty when that is left to `ResourceLoader::load`, or not wanted.
	String path_loading;
	// False for who reads the file past the cache.
	const bool uses_cache;

	bool _is_shared(const String &p_inner_path) const { return uses_cache && p_inner_path.begins_with("res://"); }
	virtual Error _poll() = 0;

protected:
	ResourceInteractiveLoader();
	static void _bind_methods();
	// Resources within the file, under its path and their numbers. All who load a file of the project share them. What comes from
	// elsewhere, like a saved game, is as the file has it, whatever has become of what was loaded before.
	Ref<Resource> _find_inner(const String &p_inner_path) const {
		return _is_shared(p_inner_path) ? ResourceCache::get(p_inner_path) : Ref<Resource>();
	}
	Ref<Resource> _list_inner(const Ref<Resource> &p_loaded, const String &p_inner_path) const;
	// For the main resource at the end of the load. Gives what the path stands for now, which another thread may have loaded
	// meanwhile; but who reads the file past the cache gets a resource of its own.
	Ref<Resource> _list(const Ref<Resource> &p_loaded, const String &p_path) const;

public:
	virtual void set_local_path(const String &p_local_path) = 0;
	virtual Ref<Resource> get_resource() = 0;
	Error poll();
	virtual int get_stage() const = 0;
	virtual int get_stage_count() const = 0;
	virtual void set_translation_remapped(bool p_remapped) = 0;
	// Polls to the end.
	virtual Error wait();
	virtual void get_external_resource_paths(Vector<String> *r_paths) {}
};

// For what was loaded at once.
class ResourceInteractiveLoaderDefault : public ResourceInteractiveLoader {
	OBJECT_CLASS(ResourceInteractiveLoaderDefault, ResourceInteractiveLoader);

	Error _poll() override { return ERR_FILE_EOF; }

public:
	Ref<Resource> resource;

	void set_local_path(const String &p_local_path) override {}
	Ref<Resource> get_resource() override { return resource; }
	int get_stage() const override { return 1; }
	int get_stage_count() const override { return 1; }
	void set_translation_remapped(bool p_remapped) override { resource->set_translation_remapped(p_remapped); }
};

class ResourceFormatLoader : public Reference {
	OBJECT_CLASS(ResourceFormatLoader, Reference);

protected:
	static void _bind_methods();

public:
	// `p_path` is the file to read, `p_original_path` the one that was asked for. `r_error` may be null.
	virtual Ref<ResourceInteractiveLoader> load_interactive(
			const String &p_path, const String &p_original_path = "", Error *r_error = nullptr);
	virtual Ref<Resource> load(const String &p_path, const String &p_original_path = "", Error *r_error = nullptr);
	virtual bool exists(const String &p_path) const;

	virtual void get_recognized_extensions(List<String> *p_extensions) const;
	virtual void get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions) const;
	virtual bool recognize_path(const String &p_path, const String &p_for_type = "") const;
	virtual bool handles_type(const String &p_type) const;
	// Empty when the format does not know the file.
	virtual String get_resource_type(const String &p_path) const;

	virtual void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false);
	virtual Error rename_dependencies(const String &p_path, const Map<String, String> &p_map);
	virtual void get_external_resource_paths(const String &p_path, const String &p_original_path, Vector<String> *r_paths);

	virtual bool is_import_valid(const String &p_path) const { return true; }
	virtual bool is_imported(const String &p_path) const { return false; }
	virtual int get_import_order(const String &p_path) const { return 0; }
	virtual String get_import_group_file(const String &p_path) const { return ""; }
};

// Any thread may load. The tables change only at start-up and shut-down, on the main thread.
class ResourceLoader {
	friend class ResourceFormatImporter;

public:
	// Told of a dependency that could not be loaded: the file that was being loaded, then the dependency's path and type.
	using DependencyErrorFunc = void (*)(void *p_userdata, const String &p_path, const String &p_dependency, const String &p_type);

	// Imports the file at a path. Null unless the host of the project can do that.
	static void (*import_hook)(const String &p_path);

private:
	static constexpr int MAX_LOADERS = 64;

	// Asked in this order.
	static Ref<ResourceFormatLoader> loader[MAX_LOADERS];
	static int loader_count;
	static bool abort_on_missing_resources;
	static DependencyErrorFunc dependency_error_func;
	static void *dependency_error_userdata;

	// `p_original_path` is the one that was asked for.
	static Ref<Resource> _load(const String &p_path, const String &p_original_path, const String &p_type_hint, Error *r_error);
	static String _path_remap(const String &p_path, bool *r_translation_remapped = nullptr);
	static Ref<ResourceFormatLoader> _find_custom_resource_format_loader(const String &p_script_path);

public:
	// Null on failure, after a report. The same path gives the same resource for as long as somebody holds it; `p_no_cache`
	// always reads the file and leaves the cache alone.
	static Ref<Resource> load(const String &p_path, const String &p_type_hint = "", bool p_no_cache = false, Error *r_error = nullptr);
	static Ref<ResourceInteractiveLoader> load_interactive(
			const String &p_path, const String &p_type_hint = "", bool p_no_cache = false, Error *r_error = nullptr);
	static bool exists(const String &p_path, const String &p_type_hint = "");

	// What a file refers to; with `p_add_types` each path is followed by "::" and the type, where that is known.
	static void get_dependencies(const String &p_path, List<String> *p_dependencies, bool p_add_types = false);
	// From old paths to new ones.
	static Error rename_dependencies(const String &p_path, const Map<String, String> &p_map);
	static void get_recognized_extensions_for_type(const String &p_type, List<String> *p_extensions);
	// The converted file behind an imported one; other paths stay as they are.
	static String import_remap(const String &p_path);

	// Whether a resource fails to load when one that it refers to does.
	static void set_abort_on_missing_resources(bool p_abort) { abort_on_missing_resources = p_abort; }
	static bool get_abort_on_missing_resources() { return abort_on_missing_resources; }
	static void set_dependency_error_func(DependencyErrorFunc p_func, void *p_userdata) {
		dependency_error_func = p_func;
		dependency_error_userdata = p_userdata;
	}
	// For formats: a dependency is missing, and the load goes on without it.
	static void notify_dependency_error(const String &p_path, const String &p_dependency, const String &p_type);

	static void add_resource_format_loader(const Ref<ResourceFormatLoader> &p_format_loader, bool p_at_front = false);
	static void remove_resource_format_loader(const Ref<ResourceFormatLoader> &p_format_loader);
	// Formats that the project wrote as scripts.
	static bool add_custom_resource_format_loader(const String &p_script_path);
	static void add_custom_loaders();
	static void remove_custom_loaders();
	// A new object that carries the script, whose native class must be `p_base` or extend it. Null after a report; `p_role` names
	// in it what the script was to be.
	static Ref<Reference> instance_custom_format(const String &p_script_path, const String &p_base, const String &p_role);

	// The file to read for a path: its variant for the current language, or what the project or a ".remap" file beside it names.
	static String path_remap(const String &p_path) { return _path_remap(p_path); }
	static void load_path_remaps();
	static void clear_path_remaps();
	static void load_translation_remaps();
	static void clear_translation_remaps();
	// Loads again what depends on the language; after the locale has changed.
	static void reload_translation_remaps();

	// At shut-down: reports loads that never ended.
	static void finalize();
};
