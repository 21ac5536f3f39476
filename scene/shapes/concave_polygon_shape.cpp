/*
 * Sends loose triangles to the physics server and reads them back to list their edges for drawing.
 * The shape holds no copy, only a flag that says whether there is anything to read, so setting
 * faces has to update both together.
 */
#include "scene/shapes/concave_polygon_shape.h"

#include "core/containers/set.h"
#include "core/object/class_db.h"

// From the greater end to the lesser one, so that it is the same from both sides.
struct DrawEdge {
	Vector3 a;
	Vector3 b;

	// Swaps the ends where needed: an edge from (0,0,0) to (1,0,0) and its reverse both get a =
	// (1,0,0), so the set in get_debug_mesh_lines() sees them as equal.
	DrawEdge(const Vector3 &p_a, const Vector3 &p_b) : a(p_a < p_b ? p_b : p_a), b(p_a < p_b ? p_a : p_b) {}
	bool operator<(const DrawEdge &p_edge) const { return a == p_edge.a ? b < p_edge.b : a < p_edge.a; }
};

void ConcavePolygonShape::set_faces(const PoolVector<Vector3> &p_faces) {
	_send_data(p_faces);
	// An empty array turns the flag off again, and get_faces() then answers without asking the
	// server.
	has_faces = !p_faces.empty();
	_drop_debug_mesh();
	notify_change_to_owners();
}

Vector<Vector3> ConcavePolygonShape::get_debug_mesh_lines() const {
	const PoolVector<Vector3> data = get_faces();
	const int datalen = data.size();
	// With leftover corners, the last round below would read past the end.
	FAIL_IF_V((datalen % 3) != 0, Vector<Vector3>());

	Set<DrawEdge> edges;
	const PoolVector<Vector3>::Read r = data.read();
	for (int i = 0; i < datalen; i += 3) {
		for (int j = 0; j < 3; ++j) {
			// The remainder closes the triangle: 0-1, 1-2, 2-0. Two triangles that share a side
			// insert six edges and keep five.
			edges.insert(DrawEdge(r[i + j], r[i + (j + 1) % 3]));
		}
	}
	Vector<Vector3> lines;
	for (const DrawEdge &edge : edges) {
		lines.push_back(edge.a);
		lines.push_back(edge.b);
	}
	return lines;
}

void ConcavePolygonShape::_bind_methods() {
	ClassDB::bind_method({ "set_faces", "faces" }, &ConcavePolygonShape::set_faces);
	ClassDB::bind_method({ "get_faces" }, &ConcavePolygonShape::get_faces);

	BIND_PROPERTY(PropertyInfo(Variant::POOL_VECTOR3_ARRAY, "data", PROPERTY_HINT_NONE, "",
						  PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"set_faces", "get_faces");
}
