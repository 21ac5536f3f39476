#include "scene/tree/resource_preloader.h"

#include "core/containers/set.h"
#include "core/object/class_db.h"

void ResourcePreloader::add_resource(const StringName &p_name, const Ref<Resource> &p_resource) {
	FAIL_IF(p_resource.is_null());
	StringName name = p_name;
	for (int number = 2; resources.has(name); ++number) {
		name = String(p_name) + " " + itos(number);
	}
	resources.insert(name, p_resource);
}

void ResourcePreloader::remove_resource(const StringName &p_name) {
	FAIL_IF(!resources.has(p_name));
	resources.erase(p_name);
}

void ResourcePreloader::rename_resource(const StringName &p_from_name, const StringName &p_to_name) {
	FAIL_IF(!resources.has(p_from_name));
	const Ref<Resource> resource = resources[p_from_name];
	resources.erase(p_from_name);
	add_resource(p_to_name, resource);
}

Ref<Resource> ResourcePreloader::get_resource(const StringName &p_name) const {
	FAIL_IF_V(!resources.has(p_name), Ref<Resource>());
	return resources[p_name];
}

PoolStringArray ResourcePreloader::get_resource_list() const {
	PoolStringArray names;
	for (const auto &[name, resource] : resources) {
		names.push_back(name);
	}
	return names;
}

void ResourcePreloader::_set_resources(const Array &p_data) {
	resources.clear();
	FAIL_IF(p_data.size() != 2);
	const PoolStringArray names = p_data[0];
	const Array resdata = p_data[1];
	FAIL_IF(names.size() != resdata.size());
	for (int i = 0; i < names.size(); ++i) {
		const Ref<Resource> resource = resdata[i];
		CONTINUE_IF(!resource.is_valid());
		resources.insert(names[i], resource);
	}
}

Array ResourcePreloader::_get_resources() const {
	Set<String> sorted;
	for (const auto &[name, resource] : resources) {
		sorted.insert(name);
	}
	PoolStringArray names;
	Array resdata;
	for (const String &name : sorted) {
		names.push_back(name);
		resdata.push_back(resources[name]);
	}
	Array data;
	data.push_back(names);
	data.push_back(resdata);
	return data;
}

void ResourcePreloader::_bind_methods() {
	ClassDB::bind_method({ "_set_resources" }, &ResourcePreloader::_set_resources);
	ClassDB::bind_method({ "_get_resources" }, &ResourcePreloader::_get_resources);
	ClassDB::bind_method({ "add_resource", "name", "resource" }, &ResourcePreloader::add_resource);
	ClassDB::bind_method({ "remove_resource", "name" }, &ResourcePreloader::remove_resource);
	ClassDB::bind_method({ "rename_resource", "name", "newname" }, &ResourcePreloader::rename_resource);
	ClassDB::bind_method({ "has_resource", "name" }, &ResourcePreloader::has_resource);
	ClassDB::bind_method({ "get_resource", "name" }, &ResourcePreloader::get_resource);
	ClassDB::bind_method({ "get_resource_list" }, &ResourcePreloader::get_resource_list);

	BIND_PROPERTY(
			PropertyInfo(Variant::ARRAY, "resources", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"_set_resources", "_get_resources");
}
