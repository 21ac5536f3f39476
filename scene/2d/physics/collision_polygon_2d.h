// Gives its parent, a body or an area, the shapes of a polygon: filled with convex pieces, or its outline alone.
#pragma once

#include "scene/2d/physics/shape_owner_link.h"

class CollisionPolygon2D : public Node2D {
	OBJECT_CLASS(CollisionPolygon2D, Node2D);

public:
	enum BuildMode : int {
		BUILD_SOLIDS,
		BUILD_SEGMENTS,
	};

private:
	ShapeOwnerLink link{ this };
	BuildMode build_mode = BUILD_SOLIDS;
	Vector<Vector2> polygon;

	void _add_shapes();
	void _rebuild();
	void _draw_debug();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	// The last point joins the first.
	void set_polygon(const Vector<Vector2> &p_polygon);
	Vector<Vector2> get_polygon() const { return polygon; }
	void set_build_mode(BuildMode p_mode);
	BuildMode get_build_mode() const { return build_mode; }
	void set_disabled(bool p_disabled) { link.set_disabled(p_disabled); }
	bool is_disabled() const { return link.is_disabled(); }
	// Bodies pass along the node's +Y and collide on the way back.
	void set_one_way_collision(bool p_enable) { link.set_one_way_collision(p_enable); }
	bool is_one_way_collision_enabled() const { return link.is_one_way_collision_enabled(); }
	void set_one_way_collision_margin(float p_margin) { link.set_one_way_collision_margin(p_margin); }
	float get_one_way_collision_margin() const { return link.get_one_way_collision_margin(); }

	String get_configuration_warning() const override;
};
