// Triangles in any arrangement, three corners each. They live in the physics server alone.
#pragma once

#include "scene/shapes/shape.h"

class ConcavePolygonShape : public Shape {
	OBJECT_CLASS(ConcavePolygonShape, Shape);

	// The server has nothing to tell before.
	bool has_faces = false;

protected:
	static void _bind_methods();

public:
	ConcavePolygonShape() : Shape(PhysicsServer::SHAPE_CONCAVE_POLYGON) {}

	// Tells the owners only: "changed" isn't emitted.
	void set_faces(const PoolVector<Vector3> &p_faces);
	PoolVector<Vector3> get_faces() const { return has_faces ? _get_sent_data() : Variant(); }
	// Each edge once.
	Vector<Vector3> get_debug_mesh_lines() const override;
};
