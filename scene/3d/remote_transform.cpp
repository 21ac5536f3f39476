/*
 * Copies this node's transform, or chosen parts of it, to another node. Entering the tree resolves
 * the path to an object ID in cache, and later moves look the node up by that ID and push to it. A
 * remote that has been freed is thus simply not found, and nothing is pushed. Changes to the path
 * or to the update switches push at once, without waiting for a move.
 */
#include "scene/3d/remote_transform.h"

#include "core/object/class_db.h"

void RemoteTransform::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _update_cache(); break;
		case NOTIFICATION_TRANSFORM_CHANGED: _update_remote(); break;
	}
}

void RemoteTransform::_update_cache() {
	const Node *node = get_node_or_null(remote_node);
	// A push to a parent would move this node as well and so call for the next push, without end.
	// A child already moves along with this node.
	const bool is_remote = node && node != this && !node->is_a_parent_of(this) && !is_a_parent_of(node);
	cache = is_remote ? node->get_instance_id() : 0;
}

void RemoteTransform::_update_remote() {
	// The setters come here outside the tree as well, for instance while a scene is being loaded;
	// nothing is pushed then. The cast drops a remote that is no Spatial.
	Spatial *remote = is_inside_tree() ? cast_to<Spatial>(ObjectDB::get_instance(cache)) : nullptr;
	if (!remote || !remote->is_inside_tree()) {
		return;
	}
	const Transform own = use_global_coordinates ? get_global_transform() : get_transform();
	// The remote's transform is relative to its parent. With that parent at (10, 0, 0) and this
	// node at (12, 0, 0) in the world, unrotated and unscaled, the remote gets (2, 0, 0).
	const Transform pushed = use_global_coordinates ? remote->to_parent_space(own) : own;
	if (update_remote_position && update_remote_rotation && update_remote_scale) {
		remote->set_transform(pushed);
		return;
	}
	// The position alone is set directly, so the remote's basis isn't taken apart and put together
	// again.
	if (!update_remote_rotation && !update_remote_scale) {
		if (update_remote_position) {
			remote->set_translation(pushed.origin);
		}
		return;
	}
	// Starts from the remote's own parts, so that those switched off keep their values.
	Parts parts = remote->get_parts();
	if (update_remote_position) {
		parts.translation = pushed.origin;
	}
	if (update_remote_rotation) {
		parts.rotation = remote->get_rotation_along(pushed.basis);
	}
	if (update_remote_scale) {
		// Relative to the remote's parent, either way.
		parts.scale = own.basis.get_turned_scale();
	}
	remote->set_parts(parts);
}

void RemoteTransform::set_remote_node(const NodePath &p_path) {
	remote_node = p_path;
	// Outside the tree the path is just stored; entering the tree resolves it.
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
	// Gathers the properties below whose names start with the prefix.
	BIND_GROUP("Update", "update_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_position"), "set_update_position", "get_update_position");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_rotation"), "set_update_rotation", "get_update_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_scale"), "set_update_scale", "get_update_scale");
}
