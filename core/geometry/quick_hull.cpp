#include "core/geometry/quick_hull.h"

#include "core/containers/list.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/math/aabb.h"

#include <array>
#include <cfloat>

// The order of lists and edges below decides which of several equal hulls comes out, and the order of its parts.
namespace {

// Points nearer than this are one.
constexpr real_t SNAP = 0.0001;

struct HullFace {
	Plane plane;
	int vertices[3];
	// Points over this face that are not part of the body yet.
	Vector<int> outside_points;

	bool operator<(const HullFace &p_face) const { return outside_points.size() < p_face.outside_points.size(); }
};

struct HullEdge {
	int low;
	int high;

	HullEdge(int p_a, int p_b) : low(MIN(p_a, p_b)), high(MAX(p_a, p_b)) {}
	bool operator<(const HullEdge &p_edge) const { return high == p_edge.high ? low < p_edge.low : high < p_edge.high; }
};

// The two faces at an edge, each an element of a list. The forward one runs from the smaller index to the larger.
template <typename F>
struct EdgeFaces {
	F *forward = nullptr;
	F *backward = nullptr;

	void replace(const F *p_face, F *p_by) {
		forward = forward == p_face ? p_by : forward;
		backward = backward == p_face ? p_by : backward;
	}
};

template <typename F>
using EdgeMap = Map<HullEdge, EdgeFaces<F>>;

using WorkFace = List<HullFace>::Element;
using ResultFace = List<ConvexMesh::Face>::Element;

} // namespace

template <typename F>
static void add_edges(EdgeMap<F> &r_edges, F *p_face, const int *p_indices, int p_count) {
	for (int i = 0; i < p_count; ++i) {
		const int from = p_indices[i], to = p_indices[(i + 1) % p_count];
		EdgeFaces<F> &faces = r_edges[HullEdge(from, to)];
		(from < to ? faces.forward : faces.backward) = p_face;
	}
}

// Faces away from the center.
static HullFace make_face(const Vector<Vector3> &p_points, int p_a, int p_b, int p_c, const Vector3 &p_center) {
	HullFace face = { Plane(p_points[p_a], p_points[p_b], p_points[p_c]), { p_a, p_b, p_c } };
	if (face.plane.is_point_over(p_center)) {
		SWAP(face.vertices[0], face.vertices[1]);
		face.plane = -face.plane;
	}
	return face;
}

// In double precision: a thin body must differ from a flat one.
static double get_height(const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c, const Vector3 &p_top) {
	const double bx = double(p_b.x) - p_a.x, by = double(p_b.y) - p_a.y, bz = double(p_b.z) - p_a.z;
	const double cx = double(p_c.x) - p_a.x, cy = double(p_c.y) - p_a.y, cz = double(p_c.z) - p_a.z;
	const double nx = by * cz - bz * cy, ny = bz * cx - bx * cz, nz = bx * cy - by * cx;
	const double volume = nx * (double(p_top.x) - p_a.x) + ny * (double(p_top.y) - p_a.y) + nz * (double(p_top.z) - p_a.z);
	return std::abs(volume) / std::sqrt(nx * nx + ny * ny + nz * nz);
}

// Four points that span a large tetrahedron; false when all points lie on one plane.
static bool find_simplex(const Vector<Vector3> &p_points, const LocalVector<int> &p_valid, const AABB &p_bounds, int (&r_simplex)[4]) {
	const int axis = p_bounds.get_longest_axis_index();
	int &s0 = r_simplex[0] = 0, &s1 = r_simplex[1] = 0, &s2 = r_simplex[2] = 0, &s3 = r_simplex[3] = 0;
	for (const int i : p_valid) {
		s0 = p_points[i][axis] < p_points[s0][axis] ? i : s0;
		s1 = p_points[i][axis] > p_points[s1][axis] ? i : s1;
	}

	const Vector3 line = p_points[s0] - p_points[s1];
	real_t farthest = -1;
	for (const int i : p_valid) {
		const Vector3 n = line.cross(p_points[s0] - p_points[i]).cross(line).normalized();
		const real_t distance = std::abs(n.dot(p_points[s0]) - n.dot(p_points[i]));
		if (distance > farthest) {
			farthest = distance;
			s2 = i;
		}
	}

	const Plane plane(p_points[s0], p_points[s1], p_points[s2]);
	farthest = -1;
	for (const int i : p_valid) {
		const real_t distance = std::abs(plane.distance_to(p_points[i]));
		if (distance > farthest) {
			farthest = distance;
			s3 = i;
		}
	}

	// What rounding alone can lift points on a tilted plane by.
	const Vector3 begin = p_bounds.position.abs(), end = p_bounds.get_end().abs();
	const real_t largest = MAX(MAX(MAX(begin.x, begin.y), begin.z), MAX(MAX(end.x, end.y), end.z));
	return get_height(p_points[s0], p_points[s1], p_points[s2], p_points[s3]) > 8.0 * FLT_EPSILON * largest;
}

// Into the first face, from the given one on, that the point is over. A point over none is inside the body.
static void assign_point(const Vector<Vector3> &p_points, int p_point, WorkFace *p_first, real_t p_tolerance) {
	for (WorkFace *face = p_first; face; face = face->next()) {
		if (face->get().plane.distance_to(p_points[p_point]) > p_tolerance) {
			face->get().outside_points.push_back(p_point);
			return;
		}
	}
}

// Makes one polygon of neighbours on the same plane.
static void merge_faces(List<ConvexMesh::Face> &r_faces, EdgeMap<ResultFace> &r_edges) {
	for (ResultFace *face = r_faces.front(); face; face = face->next()) {
		Vector<int> &indices = face->get().indices;
		for (int i = 0; i < indices.size(); ++i) {
			const int a = indices[i], b = indices[(i + 1) % indices.size()];
			const EdgeMap<ResultFace>::Element *edge = r_edges.find(HullEdge(a, b));
			if (!edge) {
				continue;
			}
			ResultFace *other = edge->value().forward == face ? edge->value().backward : edge->value().forward;
			if (!other || other == face || !other->get().plane.is_equal_approx(face->get().plane)) {
				continue;
			}

			// The other face's corners from a round to b go in between.
			const Vector<int> added = other->get().indices;
			const int count = added.size(), begin = added.find(a);
			int place = i;
			for (int k = 0; begin >= 0 && k < count; ++k) {
				const int from = added[(begin + k) % count], to = added[(begin + k + 1) % count];
				if (from == b && to == a) {
					break;
				}
				if (from != a) {
					indices.insert(++place, from);
				}
				if (EdgeMap<ResultFace>::Element *moved = r_edges.find(HullEdge(from, to))) {
					moved->value().replace(other, face);
				}
			}
			for (auto &[key, faces] : r_edges) {
				faces.replace(other, nullptr);
			}
			r_edges.erase(HullEdge(a, b));
			r_faces.erase(other);
			// What lies beyond the new edges may belong here, too.
			--i;
		}
	}
}

Error QuickHull::build(const Vector<Vector3> &p_points, ConvexMesh &r_mesh) {
	if (p_points.empty()) {
		return ERR_CANT_CREATE;
	}
	AABB bounds(p_points[0], Vector3());
	LocalVector<int> valid;
	Set<Vector3> places;
	for (int i = 0; i < p_points.size(); ++i) {
		const Vector3 &point = p_points[i];
		if (!std::isfinite(point.x) || !std::isfinite(point.y) || !std::isfinite(point.z)) {
			return ERR_CANT_CREATE;
		}
		bounds.expand_to(point);
		const Vector3 place = point.snapped(Vector3(SNAP, SNAP, SNAP));
		if (!places.has(place)) {
			places.insert(place);
			valid.push_back(i);
		}
	}
	int simplex[4];
	if (!find_simplex(p_points, valid, bounds, simplex)) {
		return ERR_CANT_CREATE;
	}

	const Vector3 center = (p_points[simplex[0]] + p_points[simplex[1]] + p_points[simplex[2]] + p_points[simplex[3]]) * 0.25;
	// A wide floor must keep its thickness.
	const real_t thickness = get_height(p_points[simplex[0]], p_points[simplex[1]], p_points[simplex[2]], p_points[simplex[3]]);
	const real_t tolerance = MIN(real_t(3 * UNIT_EPSILON * (bounds.size.x + bounds.size.y + bounds.size.z)), thickness * real_t(0.05));
	List<HullFace> faces;
	for (const auto &[a, b, c] : { std::array{ 0, 1, 2 }, std::array{ 0, 1, 3 }, std::array{ 0, 2, 3 }, std::array{ 1, 2, 3 } }) {
		faces.push_back(make_face(p_points, simplex[a], simplex[b], simplex[c], center));
	}
	for (const int i : valid) {
		if (std::find(simplex, simplex + 4, i) == simplex + 4) {
			assign_point(p_points, i, faces.front(), tolerance);
		}
	}
	// Faces with outside points stay at the back from here on.
	faces.sort();

	while (!faces.back()->get().outside_points.empty()) {
		const HullFace &highest = faces.back()->get();
		int next = -1;
		real_t farthest = 0;
		for (const int i : highest.outside_points) {
			const real_t distance = highest.plane.distance_to(p_points[i]);
			if (distance > farthest) {
				farthest = distance;
				next = i;
			}
		}
		FAIL_IF_V(next == -1, ERR_BUG);

		// The faces that the new corner sees go. Their outer edges, those with one such face only, get new ones.
		LocalVector<WorkFace *> lit_faces;
		EdgeMap<WorkFace> lit_edges;
		for (WorkFace *face = faces.front(); face; face = face->next()) {
			if (face->get().plane.distance_to(p_points[next]) > 0) {
				lit_faces.push_back(face);
				add_edges(lit_edges, face, face->get().vertices, 3);
			}
		}
		LocalVector<WorkFace *> new_faces;
		for (const auto &[edge, sides] : lit_edges) {
			if (!sides.forward != !sides.backward) {
				new_faces.push_back(faces.push_back(make_face(p_points, next, edge.low, edge.high, center)));
			}
		}
		FAIL_IF_V(new_faces.empty(), ERR_BUG);
		for (WorkFace *face : lit_faces) {
			for (const int i : face->get().outside_points) {
				if (i != next) {
					assign_point(p_points, i, new_faces[0], tolerance);
				}
			}
			faces.erase(face);
		}
		for (WorkFace *face : new_faces) {
			if (face->get().outside_points.empty()) {
				faces.move_to_front(face);
			}
		}
	}

	List<ConvexMesh::Face> result;
	EdgeMap<ResultFace> edges;
	for (const HullFace &face : faces) {
		const int *v = face.vertices;
		add_edges(edges, result.push_back({ face.plane, { v[0], v[1], v[2] } }), v, 3);
	}
	merge_faces(result, edges);

	r_mesh.vertices = p_points;
	r_mesh.faces.clear();
	for (const ConvexMesh::Face &face : result) {
		r_mesh.faces.push_back(face);
	}
	r_mesh.edges.clear();
	for (const auto &[edge, sides] : edges) {
		r_mesh.edges.push_back({ edge.low, edge.high });
	}
	return OK;
}
