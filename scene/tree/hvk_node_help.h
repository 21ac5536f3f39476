// Small searches for scripts, which make one of these where they need it.
#pragma once

#include "core/object/reference.h"

class Node;

class HvkNodeHelp : public Reference {
	OBJECT_CLASS(HvkNodeHelp, Reference);

protected:
	static void _bind_methods();

public:
	// The last ancestor that is reached through 2D and 3D nodes alone; the node itself when its parent is none.
	Node *get_root_node(Node *p_start) const;
	// The node of that name below the root node, itself included, that is nearest to it. Null when there is none.
	Node *find_node(Node *p_start, const String &p_mask) const;
	// For a path in the project's folder; others stay as they are.
	String to_res_path(const String &p_path) const;
};
