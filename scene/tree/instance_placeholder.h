// Stands in the tree for a scene that is loaded only when the project asks for it. What the scene around it sets on the node is
// kept, and given to the real one.
#pragma once

#include "scene/scenes/packed_scene.h"
#include "scene/tree/node.h"

class InstancePlaceholder : public Node {
	OBJECT_CLASS(InstancePlaceholder, Node);

public:
	struct StoredValue {
		StringName name;
		Variant value;
	};

private:
	String path;
	// In the order they were set, one name as often as it was set.
	List<StoredValue> stored_values;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_ret) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	void set_instance_path(const String &p_path) { path = p_path; }
	String get_instance_path() const { return path; }
	// Keeps values for properties that this node has itself, too, such as its script.
	void store_value(const StringName &p_name, const Variant &p_value) { stored_values.push_back({ p_name, p_value }); }
	const List<StoredValue> &list_stored_values() const { return stored_values; }
	// By name; with `p_with_order` also the list of names, under ".order".
	Dictionary get_stored_values(bool p_with_order = false) const;

	// Puts the scene in front of this node, or in its place. Null when there is none, or outside the tree.
	Node *create_instance(bool p_replace = false, const Ref<PackedScene> &p_custom_scene = Ref<PackedScene>());
	void replace_by_instance(const Ref<PackedScene> &p_custom_scene = Ref<PackedScene>()) { create_instance(true, p_custom_scene); }
};
