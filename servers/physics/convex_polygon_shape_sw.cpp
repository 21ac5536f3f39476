#include "core/math/quick_hull.h"
#include "core/variant.h"
#include "servers/physics/shape_sw.h"

// How near to 1 or 0 the cosine between a direction and a face or edge must come for the whole feature to count.
static constexpr double FACE_MIN_DOT = 0.9998;
static constexpr double EDGE_MAX_DOT = 0.0002;

// Leaves out the points inside the hull.
static void keep_corners(Geometry::MeshData &r_mesh) {
	LocalVector<int> new_indices;
	new_indices.resize(r_mesh.vertices.size());
	for (int &index : new_indices) {
		index = -1;
	}
	for (const Geometry::MeshData::Face &face : r_mesh.faces) {
		for (const int corner : face.indices) {
			new_indices[corner] = 0;
		}
	}
	int count = 0;
	Vector3 *vertices = r_mesh.vertices.ptrw();
	for (uint32_t i = 0; i < new_indices.size(); ++i) {
		if (new_indices[i] == 0) {
			vertices[count] = vertices[i];
			new_indices[i] = count++;
		}
	}
	r_mesh.vertices.resize(count);

	Geometry::MeshData::Face *faces = r_mesh.faces.ptrw();
	for (int i = 0; i < r_mesh.faces.size(); ++i) {
		int *corners = faces[i].indices.ptrw();
		for (int j = 0; j < faces[i].indices.size(); ++j) {
			corners[j] = new_indices[corners[j]];
		}
	}
	// Edges that merged faces left behind may end at points that are no corners any more.
	Vector<Geometry::MeshData::Edge> edges;
	for (const Geometry::MeshData::Edge &edge : r_mesh.edges) {
		if (new_indices[edge.a] >= 0 && new_indices[edge.b] >= 0) {
			edges.push_back({ new_indices[edge.a], new_indices[edge.b] });
		}
	}
	r_mesh.edges = edges;
}

static uint64_t edge_key(int p_a, int p_b) { return uint64_t(MIN(p_a, p_b)) << 32 | uint64_t(MAX(p_a, p_b)); }

void ConvexPolygonShapeSW::_setup(const Vector<Vector3> &p_points) {
	mesh = Geometry::MeshData();
	if (QuickHull::build(p_points, mesh) != OK) {
		PRINT_ERROR("Failed to build QuickHull");
	}
	keep_corners(mesh);

	edges.clear();
	Map<uint64_t, int> edge_indices;
	for (const Geometry::MeshData::Edge &edge : mesh.edges) {
		edge_indices[edge_key(edge.a, edge.b)] = int(edges.size());
		edges.push_back({ mesh.vertices[edge.b] - mesh.vertices[edge.a], {} });
	}
	LocalVector<int> face_counts;
	face_counts.resize(edges.size());
	for (int &count : face_counts) {
		count = 0;
	}
	for (const Geometry::MeshData::Face &face : mesh.faces) {
		const int corner_count = face.indices.size();
		for (int i = 0; i < corner_count; ++i) {
			const auto *E = edge_indices.find(edge_key(face.indices[i], face.indices[(i + 1) % corner_count]));
			if (E && face_counts[E->value()]++ < 2) {
				edges[E->value()].normals[face_counts[E->value()] - 1] = face.plane.normal;
			}
		}
	}
	for (uint32_t i = 0; i < edges.size(); ++i) {
		if (face_counts[i] != 2) {
			edges[i].normals[0] = edges[i].normals[1] = Vector3();
		}
	}

	AABB bounds;
	for (int i = 0; i < mesh.vertices.size(); ++i) {
		if (i == 0) {
			bounds.position = mesh.vertices[0];
		} else {
			bounds.expand_to(mesh.vertices[i]);
		}
	}
	empty = mesh.vertices.empty();
	configure(bounds);
}

int ConvexPolygonShapeSW::_get_support_index(const Vector3 &p_direction) const {
	const Vector3 *vertices = mesh.vertices.ptr();
	int best = 0;
	real_t farthest = vertices[0].dot(p_direction);
	for (int i = 1; i < mesh.vertices.size(); ++i) {
		const real_t d = vertices[i].dot(p_direction);
		if (d > farthest) {
			farthest = d;
			best = i;
		}
	}
	return best;
}

Vector3 ConvexPolygonShapeSW::get_support(const Vector3 &p_direction) const {
	return mesh.vertices.empty() ? Vector3() : mesh.vertices.ptr()[_get_support_index(p_direction)];
}

void ConvexPolygonShapeSW::get_supports(
		const Vector3 &p_direction, int p_max, Vector3 *r_points, int &r_amount, FeatureType &r_type) const {
	r_amount = 0;
	const int vc = mesh.vertices.size();
	FAIL_IF(vc == 0, "Convex polygon shape has no vertices.");

	const Vector3 *vertices = mesh.vertices.ptr();
	const int support = _get_support_index(p_direction);
	for (const Geometry::MeshData::Face &face : mesh.faces) {
		if (face.plane.normal.dot(p_direction) > FACE_MIN_DOT && face.indices.find(support) >= 0) {
			r_amount = MIN(p_max, face.indices.size());
			r_type = FEATURE_FACE;
			for (int i = 0; i < r_amount; ++i) {
				r_points[i] = vertices[face.indices[i]];
			}
			return;
		}
	}
	for (const Geometry::MeshData::Edge &edge : mesh.edges) {
		if ((edge.a == support || edge.b == support) &&
				std::abs((vertices[edge.a] - vertices[edge.b]).normalized().dot(p_direction)) < EDGE_MAX_DOT) {
			r_amount = 2;
			r_type = FEATURE_EDGE;
			r_points[0] = vertices[edge.a];
			r_points[1] = vertices[edge.b];
			return;
		}
	}
	r_amount = 1;
	r_type = FEATURE_POINT;
	r_points[0] = vertices[support];
}

Vector3 ConvexPolygonShapeSW::get_closest_point_to(const Vector3 &p_point) const {
	const Vector3 *vertices = mesh.vertices.ptr();
	bool is_inside = !mesh.faces.empty();
	for (const Geometry::MeshData::Face &face : mesh.faces) {
		if (!face.plane.is_point_over(p_point)) {
			continue;
		}
		is_inside = false;
		const int count = face.indices.size();
		bool is_over_face = true;
		for (int i = 0; i < count && is_over_face; ++i) {
			const Vector3 &a = vertices[face.indices[i]], &b = vertices[face.indices[(i + 1) % count]];
			is_over_face = (a - b).cross(face.plane.normal).dot(p_point - a) <= 0;
		}
		if (is_over_face) {
			return face.plane.project(p_point);
		}
	}
	if (is_inside) {
		return p_point;
	}

	Vector3 closest;
	real_t shortest = 1e20;
	for (const Geometry::MeshData::Edge &edge : mesh.edges) {
		const Vector3 point = Geometry::get_closest_point_to_segment(p_point, vertices[edge.a], vertices[edge.b]);
		const real_t distance = point.distance_to(p_point);
		if (distance < shortest) {
			shortest = distance;
			closest = point;
		}
	}
	return closest;
}

bool ConvexPolygonShapeSW::intersect_segment(const Vector3 &p_begin, const Vector3 &p_end, Vector3 &r_point, Vector3 &r_normal) const {
	const Vector3 line = p_end - p_begin;
	const Vector3 *vertices = mesh.vertices.ptr();
	real_t best = 1e20;
	bool is_hit = false;
	for (const Geometry::MeshData::Face &face : mesh.faces) {
		// Through a face that looks along the line it could only leave.
		if (face.plane.normal.dot(line) > 0) {
			continue;
		}
		const int *corners = face.indices.ptr();
		for (int i = 1; i < face.indices.size() - 1; ++i) {
			const Face3 triangle(vertices[corners[0]], vertices[corners[i]], vertices[corners[i + 1]]);
			Vector3 point;
			if (triangle.intersects_segment(p_begin, p_end, &point)) {
				if (line.dot(point) < best) {
					best = line.dot(point);
					r_point = point;
					r_normal = face.plane.normal;
					is_hit = true;
				}
				break;
			}
		}
	}
	return is_hit;
}

bool ConvexPolygonShapeSW::intersect_point(const Vector3 &p_point) const {
	for (const Geometry::MeshData::Face &face : mesh.faces) {
		if (face.plane.distance_to(p_point) >= 0) {
			return false;
		}
	}
	return !mesh.faces.empty();
}

void ConvexPolygonShapeSW::set_data(const Variant &p_data) { _setup(p_data); }

Variant ConvexPolygonShapeSW::get_data() const { return mesh.vertices; }

// Face

int FaceShapeSW::_get_support_index(const Vector3 &p_direction) const {
	const real_t d[3] = { vertex[0].dot(p_direction), vertex[1].dot(p_direction), vertex[2].dot(p_direction) };
	return d[2] > MAX(d[0], d[1]) ? 2 : (d[1] > d[0] ? 1 : 0);
}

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
	if (r_normal.dot(p_end - p_begin) > 0) {
		r_normal = -r_normal;
	}
	return true;
}

Variant FaceShapeSW::get_data() const { return Variant(); }
