/*
 * Turns a cloud of points into a convex hull and answers support, range, closest-point and
 * intersection queries on it; a single triangle offers a similar set of queries at the end.
 * Setting the data runs in a fixed order: build the hull, drop vertices that are no corners, pack
 * the rest in groups of four, then derive edges, inner sphere and box from them. Support and range
 * queries scan the packed groups, the others use the faces, edges and corners of the mesh. Both
 * copies of the vertices share one numbering, so they must change together.
 */
#include "core/geometry/geometry.h"
#include "core/geometry/quick_hull.h"
#include "core/variant/variant.h"
#include "servers/physics_3d/collision/shape_sw.h"

// How near to 1 or 0 the cosine between a direction and a face or edge must come for the whole feature to count.
static constexpr double FACE_MIN_DOT = 0.9998;
// Both limits presume directions of length 1. The face limit allows about 1.15 degrees off the
// normal, the edge limit about 0.011 degrees off the right angle.
static constexpr double EDGE_MAX_DOT = 0.0002;

// Leaves out the points that are no corners: those within the hull, and those within an edge, where only two faces meet.
static void keep_corners(ConvexMesh &r_mesh) {
	// Counts the faces at each vertex first, then holds its new index, or -1 if it is dropped.
	LocalVector<int> new_indices;
	new_indices.resize(r_mesh.vertices.size());
	for (int &index : new_indices) {
		index = 0;
	}
	for (const ConvexMesh::Face &face : r_mesh.faces) {
		for (const int corner : face.indices) {
			++new_indices[corner];
		}
	}
	int count = 0;
	Vector3 *vertices = r_mesh.vertices.ptrw();
	for (uint32_t i = 0; i < new_indices.size(); ++i) {
		// A cube's corner lies in three faces, a point in the middle of its edge in two, a point
		// inside in none.
		if (new_indices[i] > 2) {
			// Moving within the same array is fine, since the count never runs ahead of i.
			vertices[count] = vertices[i];
			new_indices[i] = count++;
		} else {
			new_indices[i] = -1;
		}
	}
	r_mesh.vertices.resize(count);

	// Backwards, because removing a face shifts those after it. The mesh's edges still carry old
	// indices here; they are rebuilt afterwards.
	for (int i = r_mesh.faces.size(); i-- > 0;) {
		Vector<int> corners;
		for (const int corner : r_mesh.faces[i].indices) {
			if (new_indices[corner] >= 0) {
				corners.push_back(new_indices[corner]);
			}
		}
		if (corners.size() > 2) {
			r_mesh.faces.write[i].indices = corners;
		} else {
			r_mesh.faces.remove(i);
		}
	}
}

// The lesser index fills the upper half, so 7 to 3 and 3 to 7 give the same key.
static uint64_t edge_key(int p_a, int p_b) { return uint64_t(MIN(p_a, p_b)) << 32 | uint64_t(MAX(p_a, p_b)); }

void ConvexPolygonShapeSW::_setup_edges() {
	// The faces that run along an edge from its lesser to its greater vertex, and the other way.
	struct Sides {
		const Plane *forward = nullptr;
		const Plane *backward = nullptr;
	};
	Map<uint64_t, Sides> sides;
	for (const ConvexMesh::Face &face : mesh.faces) {
		const int count = face.indices.size();
		for (int i = 0; i < count; ++i) {
			// Two neighbouring faces run along their common edge in opposite directions, so each
			// fills its own side.
			const int from = face.indices[i], to = face.indices[(i + 1) % count];
			Sides &edge = sides[edge_key(from, to)];
			(from < to ? edge.forward : edge.backward) = &face.plane;
		}
	}
	edges.clear();
	mesh.edges.clear();
	int count = 0;
	for (const auto &[key, edge] : sides) {
		mesh.edges.push_back({ int(key >> 32), int(key) });
		// An edge with a face on one side only stays in the mesh's list but gets no place in the
		// groups of four.
		if (!edge.forward || !edge.backward) {
			continue;
		}
		if (count % 4 == 0) {
			edges.push_back(Edges());
		}
		Edges &four = edges[edges.size() - 1];
		four.direction.set(count % 4, (mesh.vertices[int(key)] - mesh.vertices[int(key >> 32)]).normalized());
		four.normals[0].set(count % 4, edge.forward->normal);
		four.normals[1].set(count % 4, edge.backward->normal);
		// The sum of two unit normals is twice the cosine of half their angle, so this is 1 over
		// that cosine. At a cube's edge it is 2 / 1.414 = 1.414; it nears 1 as the faces flatten
		// out and grows as the edge gets sharper.
		four.reach[count % 4] = 2 / (edge.forward->normal + edge.backward->normal).length();
		++count;
	}
}

void ConvexPolygonShapeSW::_setup(const Vector<Vector3> &p_points) {
	mesh = ConvexMesh();
	// A failure is reported, yet the steps below still run on what the mesh holds. With no
	// vertices they mark the shape as empty.
	if (QuickHull::build(p_points, mesh) != OK) {
		PRINT_ERROR("Failed to build QuickHull");
	}
	keep_corners(mesh);

	vertices.clear();
	for (int i = 0; i < mesh.vertices.size(); i += 4) {
		Vector3x4 four = {};
		for (int j = 0; j < 4; ++j) {
			// The last group is filled up with the last vertex: six vertices make 0 1 2 3 and 4 5
			// 5 5. Repeats change neither a minimum nor a maximum.
			four.set(j, mesh.vertices[MIN(i + j, mesh.vertices.size() - 1)]);
		}
		vertices.push_back(four);
	}
	_setup_edges();

	inner_center = Vector3();
	for (const Vector3 &vertex : mesh.vertices) {
		inner_center += vertex / real_t(mesh.vertices.size());
	}
	inner_radius = 1e20;
	for (const ConvexMesh::Face &face : mesh.faces) {
		// The distance to the nearest face plane, which is negative on the inner side; for a cube
		// of side 2 it is 1. Should rounding put the center outside a face, the radius is 0.
		inner_radius = MAX(MIN(-face.plane.distance_to(inner_center), inner_radius), real_t(0));
	}

	AABB bounds;
	for (int i = 0; i < mesh.vertices.size(); ++i) {
		// Begun at the first vertex, so that the box doesn't take in the origin.
		if (i == 0) {
			bounds.position = mesh.vertices[0];
		} else {
			bounds.expand_to(mesh.vertices[i]);
		}
	}
	empty = mesh.vertices.empty();
	configure(bounds);
}

// The first of the farthest ones.
int ConvexPolygonShapeSW::_get_support_index(const Vector3 &p_direction) const {
	// Needs at least one group; callers deal with an empty shape beforehand.
	Real4 farthest = vertices[0].dot(p_direction);
	Mask4 places = {};
	for (uint32_t i = 1; i < vertices.size(); ++i) {
		const Real4 d = vertices[i].dot(p_direction);
		const Mask4 is_farther = d > farthest;
		farthest = select(is_farther, d, farthest);
		// A true lane has all bits set, so the mask yields the group number there, and other lanes
		// keep theirs. Each lane thus remembers the group of its own farthest vertex.
		places = (is_farther & int32_t(i)) | (places & ~is_farther);
	}
	int best = places[0] * 4;
	real_t most = farthest[0];
	for (int i = 1; i < 4; ++i) {
		// Group 3 in lane 2 is vertex 14. Lanes may tie across groups, so the lower index is
		// chosen explicitly; this also passes over the repeats in the last group.
		const int index = places[i] * 4 + i;
		if (farthest[i] > most || (farthest[i] == most && index < best)) {
			most = farthest[i];
			best = index;
		}
	}
	return MIN(best, mesh.vertices.size() - 1);
}

// Takes a direction in the shape's own space and, like the support search, reads the first group
// without asking whether there is one.
void ConvexPolygonShapeSW::get_range(const Vector3 &p_direction, real_t &r_min, real_t &r_max) const {
	Real4 min = vertices[0].dot(p_direction), max = min;
	for (uint32_t i = 1; i < vertices.size(); ++i) {
		const Real4 d = vertices[i].dot(p_direction);
		min = lesser(min, d);
		max = greater(max, d);
	}
	r_min = lesser(lesser(min[0], min[1]), lesser(min[2], min[3]));
	r_max = greater(greater(max[0], max[1]), greater(max[2], max[3]));
}

void ConvexPolygonShapeSW::project_range(const Vector3 &p_normal, const Transform &p_transform, real_t &r_min, real_t &r_max) const {
	if (is_empty()) {
		r_min = r_max = 0;
		return;
	}
	_project_range(*this, p_normal, p_transform, r_min, r_max);
}

Vector3 ConvexPolygonShapeSW::get_support(const Vector3 &p_direction) const {
	return mesh.vertices.empty() ? Vector3() : mesh.vertices.ptr()[_get_support_index(p_direction)];
}

// Tries the face, then the edge, then the single vertex, each time around the support vertex. The
// direction is in the shape's space and of length 1. The buffer needs room for two points even
// when p_max is smaller.
void ConvexPolygonShapeSW::get_supports(
		const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	r_amount = 0;
	const int vc = mesh.vertices.size();
	FAIL_IF(vc == 0, "Convex polygon shape has no vertices.");

	const Vector3 *corners = mesh.vertices.ptr();
	const int support = _get_support_index(p_direction);
	for (const ConvexMesh::Face &face : mesh.faces) {
		// The face must hold the support vertex, or another one that looks nearly the same way
		// could be taken.
		if (face.plane.normal.dot(p_direction) > FACE_MIN_DOT && face.indices.find(support) >= 0) {
			r_amount = MIN(p_max, face.indices.size());
			r_type = FEATURE_FACE;
			// Eight corners with a p_max of 4 give corners 0, 2, 4 and 6, still in their order
			// around the face.
			for (int i = 0; i < r_amount; ++i) {
				// Spread all around, if there are more.
				r_points[i] = corners[face.indices[i * face.indices.size() / r_amount]];
			}
			return;
		}
	}
	for (const ConvexMesh::Edge &edge : mesh.edges) {
		if ((edge.a == support || edge.b == support) &&
				std::abs((corners[edge.a] - corners[edge.b]).normalized().dot(p_direction)) < EDGE_MAX_DOT) {
			r_amount = 2;
			r_type = FEATURE_EDGE;
			r_points[0] = corners[edge.a];
			r_points[1] = corners[edge.b];
			return;
		}
	}
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = corners[support];
}

Vector3 ConvexPolygonShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	const Vector3 *corners = mesh.vertices.ptr();
	// Without faces nothing is inside, and the edges alone decide.
	bool is_inside = !mesh.faces.empty();
	for (const ConvexMesh::Face &face : mesh.faces) {
		if (!face.plane.is_point_over(p_point)) {
			continue;
		}
		is_inside = false;
		const int count = face.indices.size();
		bool is_over_face = true;
		for (int i = 0; i < count && is_over_face; ++i) {
			const Vector3 &a = corners[face.indices[i]], &b = corners[face.indices[(i + 1) % count]];
			// The cross product points out of the face through this edge, so a positive result
			// means that the point lies beyond it.
			is_over_face = (a - b).cross(face.plane.normal).dot(p_point - a) <= 0;
		}
		if (is_over_face) {
			// No need to look further: the whole hull is behind this plane, so nothing in it can
			// be nearer than the foot of the perpendicular.
			return face.plane.project(p_point);
		}
	}
	if (is_inside) {
		return p_point;
	}

	// Outside, but over no face, the closest point lies on an edge or at one of its ends.
	Vector3 closest;
	real_t shortest = 1e20;
	for (const ConvexMesh::Edge &edge : mesh.edges) {
		const Vector3 point = Geometry::get_closest_point_to_segment(p_point, corners[edge.a], corners[edge.b]);
		const real_t distance = point.distance_to(p_point);
		if (distance < shortest) {
			shortest = distance;
			closest = point;
		}
	}
	return closest;
}

// A segment that begins inside finds nothing, as it could only leave through faces that are
// skipped.
bool ConvexPolygonShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	const Vector3 line = p_end - p_begin;
	const Vector3 *corners = mesh.vertices.ptr();
	real_t best = 1e20;
	bool is_hit = false;
	for (const ConvexMesh::Face &face : mesh.faces) {
		// Through a face that looks along the line it could only leave.
		if (face.plane.normal.dot(line) > 0) {
			continue;
		}
		const int *indices = face.indices.ptr();
		// A fan around the first corner: five corners make 0 1 2, 0 2 3 and 0 3 4.
		for (int i = 1; i < face.indices.size() - 1; ++i) {
			const Face3 triangle(corners[indices[0]], corners[indices[i]], corners[indices[i + 1]]);
			Vector3 point;
			if (triangle.intersects_segment(p_begin, p_end, &point)) {
				// The product grows along the line, so it orders the hits without a division.
				if (line.dot(point) < best) {
					best = line.dot(point);
					r_point = point;
					r_normal = face.plane.normal;
					is_hit = true;
				}
				// A flat face is crossed once, so its other triangles need no test.
				break;
			}
		}
	}
	return is_hit;
}

bool ConvexPolygonShapeSW::intersect_point(const Vector3 &p_point) const {
	for (const ConvexMesh::Face &face : mesh.faces) {
		// A point on the surface counts as outside.
		if (face.plane.distance_to(p_point) >= 0) {
			return false;
		}
	}
	return !mesh.faces.empty();
}

void ConvexPolygonShapeSW::set_data(const Variant &p_data) { _setup(p_data); }

// The corners that were kept, not the points that were set; those within the hull are gone.
Variant ConvexPolygonShapeSW::get_data() const { return mesh.vertices; }

// Face

int FaceShapeSW::_get_support_index(const Vector3 &p_direction) const {
	const real_t d[3] = { vertex[0].dot(p_direction), vertex[1].dot(p_direction), vertex[2].dot(p_direction) };
	// Ties go to the lower index, as a later vertex must be strictly farther.
	return d[2] > MAX(d[0], d[1]) ? 2 : (d[1] > d[0] ? 1 : 0);
}

// Gives a face only along the normal; seen from behind, the triangle offers an edge or a point.
// p_max isn't read, so the buffer must hold three points.
void FaceShapeSW::get_supports(const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	if (normal.dot(p_direction) > FACE_MIN_DOT) {
		r_amount = 3;
		r_type = FEATURE_FACE;
		std::copy_n(vertex, 3, r_points);
		return;
	}
	const int support = _get_support_index(p_direction);
	for (int i = 0; i < 3; ++i) {
		const int next = (i + 1) % 3;
		if ((i == support || next == support) && std::abs((vertex[i] - vertex[next]).normalized().dot(p_direction)) < EDGE_MAX_DOT) {
			r_amount = 2;
			r_type = FEATURE_EDGE;
			r_points[0] = vertex[i];
			r_points[1] = vertex[next];
			return;
		}
	}
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = vertex[support];
}

Vector3 FaceShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	return Face3(vertex[0], vertex[1], vertex[2]).get_closest_point_to(p_point);
}

bool FaceShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	if (!Geometry::segment_intersects_triangle(p_begin, p_end, vertex[0], vertex[1], vertex[2], &r_point)) {
		return false;
	}
	r_normal = Plane(vertex[0], vertex[1], vertex[2]).normal;
	// The triangle can be hit from both sides, so the normal is turned against the segment.
	if (r_normal.dot(p_end - p_begin) > 0) {
		r_normal = -r_normal;
	}
	return true;
}

Variant FaceShapeSW::get_data() const { return Variant(); }
