#include "scene/tree/instance_placeholder.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"
#include "core/resources/resource_loader.h"

bool InstancePlaceholder::_set(const StringName &p_name, const Variant &p_value) {
	// No name is refused, and setting a name again adds another entry.
	store_value(p_name, p_value);
	return true;
}

bool InstancePlaceholder::_get(const StringName &p_name, Variant &r_ret) const {
	for (const StoredValue &stored : stored_values) {
		if (stored.name == p_name) {
			r_ret = stored.value;
			return true;
		}
	}
	return false;
}

void InstancePlaceholder::_get_property_list(List<PropertyInfo> *p_list) const {
	for (const StoredValue &stored : stored_values) {
		p_list->push_back(PropertyInfo(stored.value.get_type(), stored.name, PROPERTY_HINT_NONE, "", PROPERTY_USAGE_STORAGE));
	}
}

Dictionary InstancePlaceholder::get_stored_values(bool p_with_order) const {
	Dictionary values;
	PoolStringArray order;
	for (const StoredValue &stored : stored_values) {
		values[String(stored.name)] = stored.value;
		order.push_back(stored.name);
	}
	if (p_with_order) {
		// Setting a=1, b=2, a=3 gives {a: 3, b: 2} and the order [a, b, a].
		values[".order"] = order;
	}
	return values;
}

Node *InstancePlaceholder::create_instance(bool p_replace, const Ref<PackedScene> &p_custom_scene) {
	FAIL_IF_V(!is_inside_tree(), nullptr);
	Node *parent = get_parent();
	if (!parent) {
		return nullptr;
	}
	const Ref<PackedScene> scene = p_custom_scene.is_valid() ? p_custom_scene : Ref<PackedScene>(ResourceLoader::load(path, "PackedScene"));
	Node *instance = scene.is_valid() ? scene->instance() : nullptr;
	if (!instance) {
		return nullptr;
	}
	instance->set_name(get_name());
	// Read before the removal below, after which this node has no place.
	const int position = get_index();
	// Done before `add_child`, so that the instance's `_enter_tree` and `_ready` already find the
	// values.
	for (const StoredValue &stored : stored_values) {
		instance->set(stored.name, stored.value);
	}
	if (p_replace) {
		// Queued while still inside, so that it goes to this node's own tree.
		queue_free();
		parent->remove_child(this);
	}
	// Its scripts run as it enters the tree, and may take it away again.
	const ObjectGuard guard(instance);
	parent->add_child(instance);
	if (!guard) {
		return nullptr;
	}
	if (instance->get_parent() == parent) {
		// Without `p_replace`, a placeholder at 2 moves to 3.
		parent->move_child(instance, position);
	}
	return instance;
}

void InstancePlaceholder::_bind_methods() {
	ClassDB::bind_method({ "get_stored_values", "with_order" }, &InstancePlaceholder::get_stored_values, false);
	ClassDB::bind_method({ "create_instance", "replace", "custom_scene" }, &InstancePlaceholder::create_instance, false, Variant());
	ClassDB::bind_method({ "replace_by_instance", "custom_scene" }, &InstancePlaceholder::replace_by_instance, Variant());
	ClassDB::bind_method({ "get_instance_path" }, &InstancePlaceholder::get_instance_path);
}
