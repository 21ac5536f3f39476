// Gives its parent, a body or an area, the shape of a polygon in the node's x-y plane that is `depth` thick along z.
#pragma once

#include "scene/3d/physics/collision_object.h"

class CollisionPolygon : public Spatial {
	OBJECT_CLASS(CollisionPolygon, Spatial);

	float margin = 0.04f;
	float depth = 1;
	Vector<Vector2> polygon;
	// Null while the node's parent is no collision object.
	CollisionObject *parent = nullptr;
	uint32_t owner_id = 0;
	bool disabled = false;

	void _build_polygon();
	void _update_in_shape_owner();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	CollisionPolygon() { set_notify_local_transform(true); }

	void set_depth(float p_depth);
	float get_depth() const { return depth; }
	// The last point joins the first.
	void set_polygon(const Vector<Vector2> &p_polygon);
	Vector<Vector2> get_polygon() const { return polygon; }
	void set_disabled(bool p_disabled);
	bool is_disabled() const { return disabled; }
	void set_margin(float p_margin);
	float get_margin() const { return margin; }

	// For picking it in an editor, whatever the polygon.
	virtual AABB get_aabb() const { return AABB(Vector3(-1, -1, -1), Vector3(2, 2, 2)); }
	bool _is_editable_3d_polygon() const { return true; }
	String get_configuration_warning() const override;
};
