// Holds resources under names, so that they load together with the scene and its scripts find them.
#pragma once

#include "scene/tree/node.h"

class ResourcePreloader : public Node {
	OBJECT_CLASS(ResourcePreloader, Node);

	// Never holds null.
	Map<StringName, Ref<Resource>> resources;

	// As scenes store it: the names in order, then their resources.
	void _set_resources(const Array &p_data);
	Array _get_resources() const;

protected:
	static void _bind_methods();

public:
	// A name that is taken gets a number behind it, from 2 on.
	void add_resource(const StringName &p_name, const Ref<Resource> &p_resource);
	void remove_resource(const StringName &p_name);
	void rename_resource(const StringName &p_from_name, const StringName &p_to_name);
	bool has_resource(const StringName &p_name) const { return resources.has(p_name); }
	Ref<Resource> get_resource(const StringName &p_name) const;
	// In no particular order.
	PoolStringArray get_resource_list() const;
};
