// Gives its parent, a body or an area, one shape.
#pragma once

#include "scene/2d/physics/shape_owner_link.h"

class CollisionShape2D : public Node2D {
	OBJECT_CLASS(CollisionShape2D, Node2D);

	ShapeOwnerLink link{ this };
	Ref<Shape2D> shape;

	void _shape_changed() { update(); }
	void _draw_debug();

protected:
	static void _bind_methods();
	void _notification(int p_what);

public:
	void set_shape(const Ref<Shape2D> &p_shape);
	Ref<Shape2D> get_shape() const { return shape; }
	void set_disabled(bool p_disabled) { link.set_disabled(p_disabled); }
	bool is_disabled() const { return link.is_disabled(); }
	// Bodies pass along the node's +Y and collide on the way back.
	void set_one_way_collision(bool p_enable) { link.set_one_way_collision(p_enable); }
	bool is_one_way_collision_enabled() const { return link.is_one_way_collision_enabled(); }
	void set_one_way_collision_margin(float p_margin) { link.set_one_way_collision_margin(p_margin); }
	float get_one_way_collision_margin() const { return link.get_one_way_collision_margin(); }

	virtual bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const;
	String get_configuration_warning() const override;
};
