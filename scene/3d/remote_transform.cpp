#include "scene/3d/remote_transform.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"

void RemoteTransform::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _update_cache(); break;
		case NOTIFICATION_TRANSFORM_CHANGED: _update_remote(); break;
	}
}

void RemoteTransform::_update_cache() {
	const Node *node = get_node_or_null(remote_node);
	const bool is_remote = node && node != this && !node->is_a_parent_of(this) && !is_a_parent_of(node);
	cache = is_remote ? node->get_instance_id() : 0;
}

void RemoteTransform::_update_remote() {
	Spatial *remote = is_inside_tree() ? cast_to<Spatial>(ObjectDB::get_instance(cache)) : nullptr;
	if (!remote || !remote->is_inside_tree()) {
		return;
	}
	const auto get_remote_transform = [&] { return use_global_coordinates ? remote->get_global_transform() : remote->get_transform(); };
	const auto set_remote_transform = [&](const Transform &p_transform) {
		if (use_global_coordinates) {
			remote->set_global_transform(p_transform);
		} else {
			remote->set_transform(p_transform);
		}
	};
	const Transform transform = use_global_coordinates ? get_global_transform() : get_transform();
	if (update_remote_position && update_remote_rotation && update_remote_scale) {
		set_remote_transform(transform);
		return;
	}
	// Who hears of one change may free both nodes before the next.
	const ObjectGuard guard(this);
	const ObjectGuard remote_guard(remote);
	// Rotation and scale are relative to the remote's parent, either way.
	if (update_remote_rotation) {
		remote->set_rotation(transform.basis.get_rotation_euler());
	}
	if (guard && remote_guard && update_remote_scale) {
		remote->set_scale(transform.basis.get_scale());
	}
	if (guard && remote_guard && update_remote_position) {
		set_remote_transform(Transform(get_remote_transform().basis, transform.origin));
	}
}

void RemoteTransform::set_remote_node(const NodePath &p_path) {
	remote_node = p_path;
	if (is_inside_tree()) {
		_update_cache();
		_update_remote();
	}
}

void RemoteTransform::set_update_position(bool p_update) {
	update_remote_position = p_update;
	_update_remote();
}

void RemoteTransform::set_update_rotation(bool p_update) {
	update_remote_rotation = p_update;
	_update_remote();
}

void RemoteTransform::set_update_scale(bool p_update) {
	update_remote_scale = p_update;
	_update_remote();
}

void RemoteTransform::_bind_methods() {
	ClassDB::bind_method({ "set_remote_node", "path" }, &RemoteTransform::set_remote_node);
	ClassDB::bind_method({ "get_remote_node" }, &RemoteTransform::get_remote_node);
	ClassDB::bind_method({ "force_update_cache" }, &RemoteTransform::force_update_cache);
	ClassDB::bind_method({ "set_use_global_coordinates", "use_global_coordinates" }, &RemoteTransform::set_use_global_coordinates);
	ClassDB::bind_method({ "get_use_global_coordinates" }, &RemoteTransform::get_use_global_coordinates);
	ClassDB::bind_method({ "set_update_position", "update_remote_position" }, &RemoteTransform::set_update_position);
	ClassDB::bind_method({ "get_update_position" }, &RemoteTransform::get_update_position);
	ClassDB::bind_method({ "set_update_rotation", "update_remote_rotation" }, &RemoteTransform::set_update_rotation);
	ClassDB::bind_method({ "get_update_rotation" }, &RemoteTransform::get_update_rotation);
	ClassDB::bind_method({ "set_update_scale", "update_remote_scale" }, &RemoteTransform::set_update_scale);
	ClassDB::bind_method({ "get_update_scale" }, &RemoteTransform::get_update_scale);

	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "remote_path", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Spatial"), "set_remote_node",
			"get_remote_node");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_global_coordinates"), "set_use_global_coordinates", "get_use_global_coordinates");
	BIND_GROUP("Update", "update_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_position"), "set_update_position", "get_update_position");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_rotation"), "set_update_rotation", "get_update_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_scale"), "set_update_scale", "get_update_scale");
}
