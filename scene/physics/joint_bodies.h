// The bodies that a joint of either dimension holds together.
#pragma once

#include "core/object/object_guard.h"
#include "scene/tree/node.h"

// The server must know where they are now before it ties them. Scripts that hear of it may free them and the joint, or give it others.
// Returns whether the joint is still there.
template <typename Body>
bool place_joint_bodies(Node *p_joint, const NodePath &p_a, const NodePath &p_b) {
	const ObjectGuard guard(p_joint);
	for (const NodePath *path : { &p_a, &p_b }) {
		Body *body = guard && p_joint->is_inside_tree() ? Object::cast_to<Body>(p_joint->get_node_or_null(*path)) : nullptr;
		if (body) {
			body->force_update_transform();
		}
	}
	return bool(guard);
}
