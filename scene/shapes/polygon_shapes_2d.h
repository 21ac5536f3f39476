// The 2D shapes of any number of points.
#pragma once

#include "scene/shapes/shape_2d.h"

class ConvexPolygonShape2D : public Shape2D {
	OBJECT_CLASS(ConvexPolygonShape2D, Shape2D);

	Vector<Vector2> points;

	void _update_shape();

protected:
	static void _bind_methods();

public:
	ConvexPolygonShape2D() : Shape2D(&Physics2DServer::convex_polygon_shape_create) {}

	// Takes the outline around any points; its first point is also the last.
	void set_point_cloud(const Vector<Vector2> &p_point_cloud);
	// In order around the shape, either way.
	void set_points(const Vector<Vector2> &p_points);
	Vector<Vector2> get_points() const { return points; }
	bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const override;
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override;
};

// Segments in any arrangement, two points each. They live in the physics server alone.
class ConcavePolygonShape2D : public Shape2D {
	OBJECT_CLASS(ConcavePolygonShape2D, Shape2D);

protected:
	static void _bind_methods();

public:
	ConcavePolygonShape2D();

	void set_segments(const PoolVector<Vector2> &p_segments) { _send_data(p_segments); }
	PoolVector<Vector2> get_segments() const { return _get_sent_data(); }
	bool _edit_hit_test(const Point2 &p_point, double p_tolerance) const override;
	void draw(const RID &p_canvas_item, const Color &p_color) override;
	Rect2 get_rect() const override;
};
