// What 2D bodies and areas are made of. Each shape owns one of the physics server's and hands its numbers on whenever they change.
// Main thread only.
#pragma once

#include "core/object/resource.h"
#include "servers/physics_2d/physics_2d_server.h"

class Shape2D : public Resource {
	OBJECT_CLASS(Shape2D, Resource);

	// As long as this object lives; empty only without a physics server.
	const RID shape;
	// 0 for the server's own.
	float custom_solver_bias = 0;

	bool _collide(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
			const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const;
	Array _get_contacts(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
			const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const;

protected:
	static void _bind_methods();

	// With the call that makes the kind of shape.
	explicit Shape2D(RID (Physics2DServer::*p_create)());
	// Tells the users too.
	void _send_data(const Variant &p_data);
	Variant _get_sent_data() const;
	static void _draw_polygon(const RID &p_canvas_item, const Vector<Vector2> &p_points, const Color &p_color);

public:
	~Shape2D() override;

	// A property that takes any shape is saved as such, whatever is found in the file later.
	String get_class_for_save() const override { return "Shape2D"; }
	RID get_rid() const override { return shape; }

	// For editing: whether a click there, in the shape's own space, picks it.
	virtual bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const { return get_rect().has_point(p_point); }
	virtual void draw(const RID &p_canvas_item, const Color &p_color) {}
	virtual Rect2 get_rect() const { return Rect2(); }

	void set_custom_solver_bias(float p_bias);
	float get_custom_solver_bias() const { return custom_solver_bias; }

	// Whether the two touch, each where its transform puts it, and on the way along its motion.
	bool collide(const Transform2D &p_local_xform, const Ref<Shape2D> &p_shape, const Transform2D &p_shape_xform) const;
	bool collide_with_motion(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
			const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const;
	// Where: a point on this shape and one on the other, up to 16 times.
	Array collide_and_get_contacts(const Transform2D &p_local_xform, const Ref<Shape2D> &p_shape, const Transform2D &p_shape_xform) const;
	Array collide_with_motion_and_get_contacts(const Transform2D &p_local_xform, const Vector2 &p_local_motion, const Ref<Shape2D> &p_shape,
			const Transform2D &p_shape_xform, const Vector2 &p_shape_motion) const;

	// As the project's settings tell.
	static bool is_outline_drawing_enabled();
};
