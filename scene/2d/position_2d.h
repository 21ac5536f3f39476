// A place with a name, for scripts and scenes to refer to. It shows nothing.
#pragma once

#include "scene/2d/node_2d.h"

class Position2D : public Node2D {
	OBJECT_CLASS(Position2D, Node2D);

	// How big editors show it; metadata, unless it is the default.
	void _set_gizmo_extents(float p_extents);
	float _get_gizmo_extents() const;

protected:
	static void _bind_methods();
};
