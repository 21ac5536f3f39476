// Looks along a line for the first body or area, once in each physics frame while it is enabled.
#pragma once

#include "scene/2d/physics/collision_object_2d.h"
#include "scene/physics/ray_cast_node.h"

class RayCast2D : public RayCastNode<RayCast2D, Node2D, CollisionObject2D, Vector2> {
	OBJECT_CLASS(RayCast2D, Node2D);

	void _update_raycast_state() override;
	void _draw_debug();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	RayCast2D() : RayCastNode(Vector2(0, 50)) {}

	void set_enabled(bool p_enabled);
	void set_cast_to(const Vector2 &p_point);
	void add_exception(const Object *p_object);
	void remove_exception(const Object *p_object);
};
