#include "scene/tree/hvk_node_help.h"

#include "core/containers/local_vector.h"
#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/tree/node.h"

Node *HvkNodeHelp::get_root_node(Node *p_start) const {
	Node *root = p_start;
	for (Node *parent = root ? root->get_parent() : nullptr; parent; parent = parent->get_parent()) {
		// Ends the climb for good, even when more 2D or 3D nodes follow further up.
		if (!parent->is_class("Spatial") && !parent->is_class("CanvasItem")) {
			break;
		}
		root = parent;
	}
	return root;
}

Node *HvkNodeHelp::find_node(Node *p_start, const String &p_mask) const {
	if (!p_start) {
		return nullptr;
	}
	LocalVector<Node *> nodes;
	nodes.push_back(get_root_node(p_start));
	// The list serves as a queue: children join at its end while it is read from the front, so a
	// whole level is tried before the next one. Its size is read anew each round because it grows.
	for (uint32_t i = 0; i < nodes.size(); ++i) {
		Node *node = nodes[i];
		if (node->is_named(p_mask)) {
			return node;
		}
		for (int j = 0; j < node->get_child_count(); ++j) {
			nodes.push_back(node->get_child(j));
		}
	}
	return nullptr;
}

String HvkNodeHelp::to_res_path(const String &p_path) const {
	// The folder's name has no slash at its end, so one too many stays.
	return p_path.replace_first(ProjectSettings::get_singleton()->get_project_dir(), "res://").replace_first("///", "//");
}

void HvkNodeHelp::_bind_methods() {
	ClassDB::bind_method({ "get_root_node", "start" }, &HvkNodeHelp::get_root_node);
	ClassDB::bind_method({ "find_node", "start", "mask" }, &HvkNodeHelp::find_node);
	ClassDB::bind_method({ "to_res_path", "path" }, &HvkNodeHelp::to_res_path);
}
