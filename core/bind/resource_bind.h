// What scripts know as `ResourceLoader` and `ResourceSaver`. There is one of each, which the core makes.
#pragma once

#include "core/resources/resource_loader.h"
#include "core/resources/resource_saver.h"

class _ResourceLoader : public Object {
	OBJECT_CLASS(_ResourceLoader, Object);

protected:
	static void _bind_methods();

public:
	Ref<ResourceInteractiveLoader> load_interactive(const String &p_path, const String &p_type_hint = "");
	Ref<Resource> load(const String &p_path, const String &p_type_hint = "", bool p_no_cache = false);
	PoolStringArray get_recognized_extensions_for_type(const String &p_type);
	// Holds for the engine's loader as a whole, not just for loads made through this object.
	void set_abort_on_missing_resources(bool p_abort);
	PoolStringArray get_dependencies(const String &p_path);
	bool has_cached(const String &p_path);
	bool exists(const String &p_path, const String &p_type_hint = "");
	// An old name of `has_cached`.
	bool has(const String &p_path);
};

class _ResourceSaver : public Object {
	OBJECT_CLASS(_ResourceSaver, Object);

public:
	// The fixed underlying type makes any combination of flags a valid value of the enum, also one
	// without a name here.
	enum SaverFlags : int32_t {
		// Values are taken from `ResourceSaver`, so that `save` can pass the flags on without
		// translating them. A new flag needs a line here and a `BIND_ENUM_CONSTANT` in
		// `_bind_methods` before scripts can see it.
		FLAG_RELATIVE_PATHS = ResourceSaver::FLAG_RELATIVE_PATHS,
		FLAG_BUNDLE_RESOURCES = ResourceSaver::FLAG_BUNDLE_RESOURCES,
		FLAG_CHANGE_PATH = ResourceSaver::FLAG_CHANGE_PATH,
		FLAG_OMIT_EDITOR_PROPERTIES = ResourceSaver::FLAG_OMIT_EDITOR_PROPERTIES,
		FLAG_SAVE_BIG_ENDIAN = ResourceSaver::FLAG_SAVE_BIG_ENDIAN,
		FLAG_COMPRESS = ResourceSaver::FLAG_COMPRESS,
		FLAG_REPLACE_SUBRESOURCE_PATHS = ResourceSaver::FLAG_REPLACE_SUBRESOURCE_PATHS,
	};

protected:
	static void _bind_methods();

public:
	// A null resource gives `ERR_INVALID_PARAMETER` before the saver is called. C++ callers must
	// name the flags, as only the script binding has a default.
	Error save(const String &p_path, const Ref<Resource> &p_resource, SaverFlags p_flags);
	PoolStringArray get_recognized_extensions(const Ref<Resource> &p_resource);
};
