// The base of the nodes that take part in 2D physics. Each owns one area or body of the physics server, and keeps it where the node
// is: in the space of its world, at its global transform.
#pragma once

#include "scene/2d/node_2d.h"

class CollisionObject2D : public Node2D {
	OBJECT_CLASS(CollisionObject2D, Node2D);

	const RID rid;
	const bool is_area;

	void _set_space(const RID &p_space);
	void _update_transform();

protected:
	static void _bind_methods();
	void _notification(int p_what);

	// Takes the server's object over.
	CollisionObject2D(const RID &p_rid, bool p_is_area);

public:
	~CollisionObject2D() override;

	RID get_rid() const { return rid; }
};
