// The 2D shapes that a few numbers describe.
#pragma once

#include "scene/shapes/shape_2d.h"

class RectangleShape2D : public Shape2D {
	OBJECT_CLASS(RectangleShape2D, Shape2D);

	// Half of the size.
	Vector2 extents{ 10, 10 };

protected:
	static void _bind_methods();

public:
	RectangleShape2D();

	void set_extents(const Vector2 &p_extents);
	Vector2 get_extents() const { return extents; }
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override { return Rect2(-extents, extents * 2); }
};

class CircleShape2D : public Shape2D {
	OBJECT_CLASS(CircleShape2D, Shape2D);

	float radius = 10;

protected:
	static void _bind_methods();

public:
	CircleShape2D();

	void set_radius(float p_radius);
	float get_radius() const { return radius; }
	bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const override { return p_point.length() < radius + p_tolerance; }
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override { return Rect2(-radius, -radius, radius * 2, radius * 2); }
};

// Upright. The height is that of its middle part, without the round ends.
class CapsuleShape2D : public Shape2D {
	OBJECT_CLASS(CapsuleShape2D, Shape2D);

	float height = 20;
	float radius = 10;

	void _update_shape() { _send_data(Vector2(radius, height)); }
	Vector<Vector2> _get_outline_points() const;

protected:
	static void _bind_methods();

public:
	CapsuleShape2D();

	void set_radius(float p_radius);
	float get_radius() const { return radius; }
	void set_height(float p_height);
	float get_height() const { return height; }
	bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const override;
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override;
};

// All that lies under an endless line.
class LineShape2D : public Shape2D {
	OBJECT_CLASS(LineShape2D, Shape2D);

	Vector2 normal{ 0, -1 };
	float d = 0;

	void _update_shape();
	// What is shown of it: a piece of the line and a stroke along the normal.
	void _get_strokes(Vector2 r_points[4]) const;

protected:
	static void _bind_methods();

public:
	LineShape2D();

	void set_normal(const Vector2 &p_normal);
	Vector2 get_normal() const { return normal; }
	// Of the line from the origin, along the normal.
	void set_d(float p_d);
	float get_d() const { return d; }
	bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const override;
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override;
};

// From the origin downwards. It keeps its body off what its tip touches.
class RayShape2D : public Shape2D {
	OBJECT_CLASS(RayShape2D, Shape2D);

	float length = 20;
	bool slips_on_slope = false;

	void _update_shape();

protected:
	static void _bind_methods();

public:
	RayShape2D();

	void set_length(float p_length);
	float get_length() const { return length; }
	void set_slips_on_slope(bool p_active);
	bool get_slips_on_slope() const { return slips_on_slope; }
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override;
};

class SegmentShape2D : public Shape2D {
	OBJECT_CLASS(SegmentShape2D, Shape2D);

	Vector2 a;
	Vector2 b{ 0, 10 };

	void _update_shape() { _send_data(Rect2(a, b)); }

protected:
	static void _bind_methods();

public:
	SegmentShape2D();

	void set_a(const Vector2 &p_a);
	Vector2 get_a() const { return a; }
	void set_b(const Vector2 &p_b);
	Vector2 get_b() const { return b; }
	bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const override;
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override { return Rect2(a, Vector2()).expand(b); }
};
