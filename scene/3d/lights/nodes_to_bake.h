// The nodes below one, each before its children, by their ids: scripts that are asked for their meshes may free any of them.
#pragma once

#include "core/containers/vector.h"
#include "scene/tree/node.h"

// `p_only_owned` leaves out nodes that no scene owns, with all below them; but never the first.
inline void list_nodes_to_bake(const Node *p_node, bool p_only_owned, Vector<ObjectID> &r_nodes) {
	r_nodes.push_back(p_node->get_instance_id());
	for (int i = 0; i < p_node->get_child_count(); ++i) {
		if (const Node *child = p_node->get_child(i); !p_only_owned || child->get_owner()) {
			list_nodes_to_bake(child, p_only_owned, r_nodes);
		}
	}
}
