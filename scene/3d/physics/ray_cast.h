// Looks along a line for the first body or area, once in each physics frame while it is enabled. While the project's
// collisions are debugged it shows its line, red when it hits.
#pragma once

#include "scene/3d/physics/collision_object.h"
#include "scene/materials/spatial_material.h"
#include "scene/physics/ray_cast_node.h"

class RayCast : public RayCastNode<RayCast, Spatial, CollisionObject, Vector3> {
	OBJECT_CLASS(RayCast, Spatial);

	// A child, which anybody may free.
	ObjectID debug_mesh_instance = 0;
	Ref<SpatialMaterial> debug_line_material;

	void _update_raycast_state() override;
	bool _is_debugged() const;
	void _create_debug_line();
	void _update_debug_line();
	void _clear_debug_line();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	RayCast() : RayCastNode(Vector3(0, -1, 0)) {}

	void set_enabled(bool p_enabled);
	void set_cast_to(const Vector3 &p_point);
	void add_exception(const Object *p_object);
	void remove_exception(const Object *p_object);
};
