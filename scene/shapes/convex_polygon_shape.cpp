/*
 * Sends a point cloud to the physics server as it is and builds a hull here for the debug lines
 * alone. The hull is worked out anew at each call.
 */
#include "scene/shapes/convex_polygon_shape.h"

#include "core/geometry/quick_hull.h"
#include "core/object/class_db.h"

void ConvexPolygonShape::_update_shape() {
	_send_data(points);
	Shape::_update_shape();
}

Vector<Vector3> ConvexPolygonShape::get_debug_mesh_lines() const {
	Vector<Vector3> cloud;
	// Three points or fewer enclose no volume, so they give no lines, as does a failed allocation.
	if (points.size() <= 3 || cloud.resize(points.size()) != OK) {
		return Vector<Vector3>();
	}
	const PoolVector<Vector3>::Read r = points.read();
	std::copy(r.begin(), r.end(), cloud.ptrw());

	Vector<Vector3> lines;
	ConvexMesh hull;
	if (QuickHull::build(cloud, hull) == OK) {
		for (const ConvexMesh::Edge &edge : hull.edges) {
			// Edges index the hull's own vertices, not the cloud. If the build fails, the list
			// stays empty.
			lines.push_back(hull.vertices[edge.a]);
			lines.push_back(hull.vertices[edge.b]);
		}
	}
	return lines;
}

void ConvexPolygonShape::_bind_methods() {
	ClassDB::bind_method({ "set_points", "points" }, &ConvexPolygonShape::set_points);
	ClassDB::bind_method({ "get_points" }, &ConvexPolygonShape::get_points);

	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "points"), "set_points", "get_points");
}
