/*
 * Copies the transform of this node, or chosen parts of it, to another `Node2D` that is given by a
 * path. `_update_cache` turns the path into an instance id, and `_update_remote` looks that id up
 * each time it pushes, so a remote that was freed is found missing instead of being reached
 * through a stale pointer. Changes of the transform and of the settings both end in
 * `_update_remote`.
 */
#include "scene/2d/remote_transform_2d.h"

#include "core/object/class_db.h"
#include "core/object/object_guard.h"

void RemoteTransform2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: _update_cache(); break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			// Only who has asked for the transform hears of the next change, so it is asked for without a remote node, too.
			get_global_transform();
			_update_remote();
			break;
	}
}

void RemoteTransform2D::_update_cache() {
	const Node *node = get_node_or_null(remote_path);
	// An ancestor as remote would carry this node along, and that move would be pushed again; a
	// descendant already moves with this node. Such targets, and the node itself, count as no
	// remote, with the id 0.
	const bool is_remote = node && node != this && !node->is_a_parent_of(this) && !is_a_parent_of(node);
	remote_cache = is_remote ? node->get_instance_id() : 0;
}

void RemoteTransform2D::_update_remote() {
	Node2D *remote = is_inside_tree() ? cast_to<Node2D>(ObjectDB::get_instance(remote_cache)) : nullptr;
	// The id may outlive the remote's stay in the tree, so this is checked at every push.
	if (!remote || !remote->is_inside_tree()) {
		return;
	}
	// Turns a global transform into the remote's local one. With the remote's parent at (100, 0),
	// a global origin of (130, 0) becomes (30, 0). Local transforms pass unchanged.
	const auto to_remote_space = [&](const Transform2D &p_transform) {
		return use_global_coordinates ? remote->get_parent_transform().affine_inverse() * p_transform : p_transform;
	};
	Transform2D transform = use_global_coordinates ? get_global_transform() : get_transform();
	// With all three parts wanted the transform goes over whole, skew included, and needs no
	// taking apart.
	if (update_remote_position && update_remote_rotation && update_remote_scale) {
		remote->set_transform(to_remote_space(transform));
		return;
	}
	const Transform2D old_transform = use_global_coordinates ? remote->get_global_transform() : remote->get_transform();
	// What is set at the end is the remote's local scale, either way.
	const Vector2 own_scale = use_global_coordinates ? get_global_scale() : get_scale();
	const Vector2 scale = update_remote_scale ? own_scale : remote->get_scale();
	// Parts that aren't wanted are filled in from the remote itself. Without position, a remote at
	// (5, 5) stays there and only turns and scales.
	if (!update_remote_position) {
		transform.set_origin(old_transform.get_origin());
	}
	if (!update_remote_rotation) {
		transform.set_rotation(old_transform.get_rotation());
	}
	// Only now, because `old_transform` is in global space too when global coordinates are used;
	// mixing before would combine two spaces.
	transform = to_remote_space(transform);
	// Already now: a platform that is synced to physics adds up what it is told and takes nothing back.
	transform.set_scale(scale.abs());
	// Setting the transform can run other code that frees the remote, so the guard is asked before
	// it is touched again.
	const ObjectGuard guard(remote);
	remote->set_transform(transform);
	if (guard) {
		// Brings back the signs that `abs` took away: for a scale of (-2, 1) the transform was set
		// with (2, 1), and this mirrors it.
		remote->set_scale(scale);
	}
}

void RemoteTransform2D::set_remote_node(const NodePath &p_path) {
	remote_path = p_path;
	// The path can only be resolved inside the tree. Before that it is just stored, and entering
	// the tree resolves it.
	if (is_inside_tree()) {
		_update_cache();
		_update_remote();
	}
}

// Like the setters below, safe to call outside the tree: `_update_remote` then returns early and
// the stored flag counts for the next push.
void RemoteTransform2D::set_use_global_coordinates(bool p_enable) {
	use_global_coordinates = p_enable;
	_update_remote();
}

void RemoteTransform2D::set_update_position(bool p_update) {
	update_remote_position = p_update;
	_update_remote();
}

void RemoteTransform2D::set_update_rotation(bool p_update) {
	update_remote_rotation = p_update;
	_update_remote();
}

void RemoteTransform2D::set_update_scale(bool p_update) {
	update_remote_scale = p_update;
	_update_remote();
}

void RemoteTransform2D::_bind_methods() {
	ClassDB::bind_method({ "set_remote_node", "path" }, &RemoteTransform2D::set_remote_node);
	ClassDB::bind_method({ "get_remote_node" }, &RemoteTransform2D::get_remote_node);
	ClassDB::bind_method({ "force_update_cache" }, &RemoteTransform2D::force_update_cache);
	ClassDB::bind_method({ "set_use_global_coordinates", "use_global_coordinates" }, &RemoteTransform2D::set_use_global_coordinates);
	ClassDB::bind_method({ "get_use_global_coordinates" }, &RemoteTransform2D::get_use_global_coordinates);
	ClassDB::bind_method({ "set_update_position", "update_remote_position" }, &RemoteTransform2D::set_update_position);
	ClassDB::bind_method({ "get_update_position" }, &RemoteTransform2D::get_update_position);
	ClassDB::bind_method({ "set_update_rotation", "update_remote_rotation" }, &RemoteTransform2D::set_update_rotation);
	ClassDB::bind_method({ "get_update_rotation" }, &RemoteTransform2D::get_update_rotation);
	ClassDB::bind_method({ "set_update_scale", "update_remote_scale" }, &RemoteTransform2D::set_update_scale);
	ClassDB::bind_method({ "get_update_scale" }, &RemoteTransform2D::get_update_scale);

	BIND_PROPERTY(PropertyInfo(Variant::NODE_PATH, "remote_path", PROPERTY_HINT_NODE_PATH_VALID_TYPES, "Node2D"), "set_remote_node",
			"get_remote_node");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "use_global_coordinates"), "set_use_global_coordinates", "get_use_global_coordinates");
	// The inspector groups the properties with this prefix and shows them without it, so
	// `update_position` appears as a position under "Update".
	BIND_GROUP("Update", "update_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_position"), "set_update_position", "get_update_position");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_rotation"), "set_update_rotation", "get_update_rotation");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "update_scale"), "set_update_scale", "get_update_scale");
}
