// Draws its children from top to bottom of the screen, so that what is lower hides what is higher, as people see things that stand on
// the ground. The children of a `YSort` below join in.
#pragma once

#include "scene/2d/node_2d.h"

class YSort : public Node2D {
	OBJECT_CLASS(YSort, Node2D);

	bool sort_enabled = true;

protected:
	static void _bind_methods();

public:
	YSort();

	void set_sort_enabled(bool p_enabled);
	bool is_sort_enabled() const { return sort_enabled; }
};
