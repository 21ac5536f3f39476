/*
 * Walks from the main resource through stored properties, arrays and dictionaries, and sorts what
 * it meets into resources to write into the file and resources to name as external. `_save` and
 * `_search` call each other depth first, so a resource is appended after those it refers to. The
 * two index maps also serve as marks of what was visited, which ends cycles and keeps duplicates
 * out. Numbering needs the finished list, and dropping replaced resources needs the numbers.
 */
#include "core/resources/resource_collector.h"

#include "core/containers/set.h"
#include "core/resources/resource_saver.h"
#include "core/script/script.h"
#include "core/variant/value_depth.h"

bool ResourceCollector::has_own_file(const Ref<Resource> &p_resource) {
	const String &path = p_resource->get_path();
	return !path.empty() && path.find("::") < 0;
}

bool ResourceCollector::is_compiled_script(const Resource *p_resource) {
	const Script *script = Object::cast_to<Script>(p_resource);
	if (!script || script->has_source_code() || !script->get_path().begins_with("res://") || script->get_path().find("::") >= 0) {
		return false;
	}
	// Other languages store something else.
	List<PropertyInfo> properties;
	script->get_property_list(&properties);
	// One stored property that isn't zero is enough: then the script has something to save and is
	// treated like other resources.
	return std::none_of(properties.begin(), properties.end(), [&](const PropertyInfo &p_property) {
		return p_property.usage & PROPERTY_USAGE_STORAGE && !script->get(p_property.name).is_zero();
	});
}

String ResourceCollector::get_written_path(const String &p_path) const {
	return flags & ResourceSaver::FLAG_RELATIVE_PATHS ? local_path.get_base_dir().path_to_file(p_path) : p_path;
}

bool ResourceCollector::is_omitted(const Property &p_property) const {
	return flags & ResourceSaver::FLAG_OMIT_EDITOR_PROPERTIES && String(p_property.name).begins_with("__editor");
}

Error ResourceCollector::collect(const Ref<Resource> &p_main) {
	// Takes the level that `_search` takes for other resources, as the main one goes to `_save`
	// directly.
	const ValueDepth depth;
	_save(p_main, true);
	FAIL_IF_V(is_too_deep, ERR_INVALID_DATA, "Values are nested too deeply to be saved: '" + local_path + "'.");
	return OK;
}

void ResourceCollector::add_external(const Ref<Resource> &p_resource) {
	if (!external_index.has(p_resource.ptr())) {
		// The size before the push is the index of the new element, so the map and the list have
		// to change together.
		external_index[p_resource.ptr()] = external_resources.size();
		external_resources.push_back(p_resource);
	}
}

void ResourceCollector::_search(const Variant &p_value) {
	const Variant::Type type = p_value.get_type();
	if (type == Variant::NODE_PATH) {
		found_node_path(p_value);
		return;
	}
	if (type != Variant::OBJECT && type != Variant::ARRAY && type != Variant::DICTIONARY) {
		return;
	}
	const ValueDepth depth;
	// This also ends the search in an array or dictionary that holds itself, since containers
	// aren't marked as visited.
	if (depth.is_exceeded()) {
		is_too_deep = true;
		return;
	}
	if (type == Variant::ARRAY) {
		// Getters of the resources in it may change it meanwhile.
		const Vector<Variant> elements = Array(p_value).get_elements();
		for (const Variant &element : elements) {
			_search(element);
		}
		return;
	}
	if (type == Variant::DICTIONARY) {
		// Taken before the search, like the elements above, and paired by index.
		const Array keys = Dictionary(p_value).keys(), values = Dictionary(p_value).values();
		for (int i = 0; i < keys.size(); ++i) {
			_search(keys[i]);
			_search(values[i]);
		}
		return;
	}
	const Ref<Resource> resource = p_value;
	// Resources whose properties are still being searched are in `saved_index` too, so a reference
	// back to one stops here.
	if (resource.is_null() || external_index.has(resource.ptr()) || saved_index.has(resource.ptr())) {
		return;
	}
	// When bundling, resources with files of their own go into this one as well, except compiled
	// scripts, which would lose their content.
	if (!(flags & ResourceSaver::FLAG_BUNDLE_RESOURCES) || is_compiled_script(resource.ptr())) {
		found_resource(resource);
		if (has_own_file(resource)) {
			// The main resource was caught above, so this is another object with the same path. It
			// is neither saved nor listed.
			FAIL_IF(resource->get_path() == local_path,
					"Circular reference to resource being saved found: '" + local_path + "' will be null next time it's loaded.");
			add_external(resource);
			return;
		}
	}
	_save(resource, true);
}

void ResourceCollector::_search_property(const Property &p_property) {
	if (!(p_property.usage & PROPERTY_USAGE_RESOURCE_NOT_PERSISTENT)) {
		_search(p_property.value);
	} else if (const Ref<Resource> made = p_property.value; made.is_valid() && !saved_index.has(made.ptr())) {
		// Made anew by every call of the getter: this one is kept, and not searched.
		_save(made, false);
	}
}

void ResourceCollector::_save(const Ref<Resource> &p_resource, bool p_search) {
	// Noted before the properties are searched, so that resources that hold each other come to an end.
	saved_index[p_resource.ptr()] = UNFINISHED;
	SavedResource saved;
	saved.resource = p_resource;
	List<PropertyInfo> properties;
	p_resource->get_property_list(&properties);
	for (const PropertyInfo &info : properties) {
		if (info.usage & PROPERTY_USAGE_STORAGE) {
			// The getter is called once and its value kept. A second call could make another
			// resource, which `saved_index` wouldn't know.
			saved.properties.push_back({ info.name, p_resource->get(info.name), info.type, info.usage });
		}
	}
	const bool is_script = Object::cast_to<Script>(p_resource.ptr()) != nullptr;
	const auto is_empty = [](const Property &p_property) { return p_property.value.is_zero(); };
	if (is_script && !has_own_file(p_resource) && std::all_of(saved.properties.begin(), saved.properties.end(), is_empty)) {
		PRINT_WARNING("What is saved to '" + local_path +
				"' loses a script that has no source. A class within another script needs a file of its own to be saved with.");
	}
	if (p_search) {
		Vector<const Property *> searched;
		// Pointers are sorted instead of the properties, which stay in declared order for the
		// writer.
		for (const Property &property : saved.properties) {
			searched.push_back(&property);
		}
		if (order == SearchOrder::BY_NAME) {
			std::stable_sort(searched.ptrw(), searched.ptrw() + searched.size(),
					[](const Property *p_a, const Property *p_b) { return StringName::AlphCompare()(p_a->name, p_b->name); });
		}
		for (const Property *property : searched) {
			_search_property(*property);
		}
	}
	// Replaces the mark with the real index, known only after the search: when A holds B and B
	// holds C, the list is C, B, A.
	saved_index[p_resource.ptr()] = saved_resources.size();
	saved_resources.push_back(saved);
}

void ResourceCollector::number_resources() {
	static constexpr int MAX_NUMBER = 1 << 30;
	Set<int> used;
	Vector<SavedResource *> unnumbered;
	int largest = 0;
	SavedResource *resources = saved_resources.ptrw();
	for (int i = 0; i < saved_resources.size(); ++i) {
		const int old_number = get_old_number(resources[i].resource, i == saved_resources.size() - 1);
		if (old_number == NOT_NUMBERED) {
			continue;
		}
		// The upper bound leaves room for counting on from the largest without overflow.
		if (old_number > 0 && old_number < MAX_NUMBER && !used.has(old_number)) {
			resources[i].number = old_number;
			used.insert(old_number);
			largest = MAX(largest, old_number);
		} else {
			unnumbered.push_back(&resources[i]);
		}
	}
	// New numbers are given after the old ones are known, so they can't take one that a later
	// resource keeps: old numbers 3, 3 and 0 become 3, 4 and 5.
	for (SavedResource *saved : unnumbered) {
		saved->number = ++largest;
	}
}

void ResourceCollector::drop_replaced_resources() const {
	HashMap<String, const Resource *> written;
	for (const SavedResource &saved : saved_resources) {
		written[local_path + "::" + itos(saved.number)] = saved.resource.ptr();
	}
	ResourceCache::drop_replaced(local_path, written);
}
