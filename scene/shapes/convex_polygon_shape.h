// The smallest convex body around some points.
#pragma once

#include "scene/shapes/shape.h"

class ConvexPolygonShape : public Shape {
	OBJECT_CLASS(ConvexPolygonShape, Shape);

	// As they were given, inner ones included. Neither the server's data nor the hull of the debug
	// lines is written back here, so get_points() returns what was set.
	PoolVector<Vector3> points;

protected:
	static void _bind_methods();
	void _update_shape() override;

public:
	ConvexPolygonShape() : Shape(PhysicsServer::SHAPE_CONVEX_POLYGON) {}

	void set_points(const PoolVector<Vector3> &p_points) { _change(points, p_points); }
	PoolVector<Vector3> get_points() const { return points; }
	Vector<Vector3> get_debug_mesh_lines() const override;
};
