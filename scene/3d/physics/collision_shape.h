// Gives its parent, a body or an area, one shape.
#pragma once

#include "scene/3d/physics/collision_object.h"

class CollisionShape : public Spatial {
	OBJECT_CLASS(CollisionShape, Spatial);

	Ref<Shape> shape;
	// Null while the node's parent is no collision object.
	CollisionObject *parent_object = nullptr;
	uint32_t owner_id = 0;
	bool disabled = false;

	void _push_to_owner(bool p_transform_only);
	void _shape_changed();

protected:
	static void _bind_methods();
	void _notification(int p_what);
	uint32_t get_switched_functions() const override { return SWITCHES_VISIBLE | SWITCHES_COLLISION; }

public:
	CollisionShape() { set_notify_local_transform(true); }
	~CollisionShape() override;

	void set_shape(const Ref<Shape> &p_shape);
	Ref<Shape> get_shape() const { return shape; }
	void set_disabled(bool p_disabled);
	bool is_disabled() const { return disabled; }
	// Around the mesh of a sibling; the last one counts.
	void make_convex_from_brothers();
	void resource_changed(const Ref<Resource> &p_resource) {}

	String get_configuration_warning() const override;
};
