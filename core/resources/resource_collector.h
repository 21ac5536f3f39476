// Decides what a file of resources holds, whatever its form: the main resource, those that belong to it, and the names of those that
// live in files of their own. A format's writer derives from it, collects, and writes down what it finds here. One object for each save.
#pragma once

#include "core/object/resource.h"

class ResourceCollector {
public:
	// Scripts of delivered games are compiled and have no source to store: only their files in the project bring them back.
	static bool is_compiled_script(const Resource *p_resource);

protected:
	enum class SearchOrder { AS_DECLARED, BY_NAME };

	struct Property {
		StringName name;
		Variant value;
		// As declared.
		Variant::Type type;
		uint32_t usage;
	};

	struct SavedResource {
		Ref<Resource> resource;
		// All that are to be stored, defaults too.
		Vector<Property> properties;
		// What the file calls it; 0 for those that it names otherwise.
		int number = 0;
	};

	// For `get_old_number`.
	static constexpr int NOT_NUMBERED = -1;

	// The file, as resources name it.
	const String local_path;
	// Of `ResourceSaver::SaverFlags`.
	const uint32_t flags;

	// What a resource refers to comes before it, unless they refer to each other; the main resource is the last.
	Vector<SavedResource> saved_resources;
	HashMap<const Resource *, int> saved_index;
	Vector<Ref<Resource>> external_resources;
	HashMap<const Resource *, int> external_index;

	ResourceCollector(const String &p_local_path, uint32_t p_flags, SearchOrder p_order) :
			local_path(p_local_path), flags(p_flags), order(p_order) {}
	~ResourceCollector() = default;

	// Others belong to the file that refers to them.
	static bool has_own_file(const Ref<Resource> &p_resource);

	// Fails, after a report, when values are nested too deeply or hold themselves.
	Error collect(const Ref<Resource> &p_main);
	void add_external(const Ref<Resource> &p_resource);
	// Resources keep the numbers that they had, as far as these are not taken; the others get new ones.
	void number_resources();
	// When the file is written: under its path and a number one finds what that stands for now, not what the old file had there.
	void drop_replaced_resources() const;

	// Properties that the flags leave out. What they refer to goes into the file nevertheless.
	bool is_omitted(const Property &p_property) const;

	// 0 when it had none.
	virtual int get_old_number(const Ref<Resource> &p_resource, bool p_is_main) const = 0;
	// What a format may have to list besides, in the order in which it is found. Resources are told before it is decided where they
	// belong; not when everything goes into the file.
	virtual void found_node_path(const NodePath &p_path) {}
	virtual void found_resource(const Ref<Resource> &p_resource) {}

	String get_written_path(const String &p_path) const;

private:
	// In `saved_index` while the properties are searched.
	static constexpr int UNFINISHED = INT32_MAX;

	const SearchOrder order;
	bool is_too_deep = false;

	void _search(const Variant &p_value);
	void _search_property(const Property &p_property);
	void _save(const Ref<Resource> &p_resource, bool p_search);
};
