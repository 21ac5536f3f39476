/*
 * Cuts one triangle by others, working in 2D in the plane of the first. A cutting face is reduced
 * to the points where it meets that plane. Each point becomes a corner of the triangles around it,
 * and what the segment between two points crosses is split along it. The inner vertices that this
 * leaves on a segment are then moved to its ends where possible, and the triangles go back to 3D
 * at last. The steps share `vertices` and `triangles`: an index into the first stays valid, while
 * places in the second shift with each split.
 */
#include "modules/csg/build_2d_faces.h"

#include "core/geometry/geometry.h"
#include "modules/csg/mesh_merge.h"

using Build2DFaces = CSGBrushOperation::Build2DFaces;

// Goes by distance: with ends 4 apart, a point 1 away from the first gets a quarter of the
// second's. Ends that nearly meet would divide by zero, so the first one counts.
static Vector2 uv_on_segment(const Vector2 &p_point, const Vector2 p_ends[2], const Vector2 p_uvs[2]) {
	const real_t length = p_ends[0].distance_to(p_ends[1]);
	return length < real_t(CMP_EPSILON) ? p_uvs[0] : p_uvs[0].linear_interpolate(p_uvs[1], p_ends[0].distance_to(p_point) / length);
}

// Weighs the three corners by solving p = v * e1 + w * e2 with dot products. For corners (0, 0),
// (4, 0), (0, 4) and the point (1, 2), den is 256, v 0.25 and w 0.5, which leaves 0.25 for the
// first corner. Without an area den is 0, and the first corner's value is taken.
static Vector2 uv_in_triangle(const Vector2 &p_point, const Vector2 p_corners[3], const Vector2 p_uvs[3]) {
	for (int i = 0; i < 3; ++i) {
		if (p_point.distance_squared_to(p_corners[i]) < CMP_EPSILON2) {
			return p_uvs[i];
		}
	}
	const Vector2 e1 = p_corners[1] - p_corners[0], e2 = p_corners[2] - p_corners[0], e3 = p_point - p_corners[0];
	const real_t g11 = e1.dot(e1), g12 = e1.dot(e2), g22 = e2.dot(e2), g31 = e3.dot(e1), g32 = e3.dot(e2);
	const real_t den = g22 * g11 - g12 * g12;
	if (den == 0) {
		return p_uvs[0];
	}
	const real_t v = (g31 * g22 - g32 * g12) / den, w = (g32 * g11 - g31 * g12) / den;
	return p_uvs[0] * (1 - v - w) + p_uvs[1] * v + p_uvs[2] * w;
}

Build2DFaces::Build2DFaces(const CSGBrush::Face &p_face, float p_snap_distance) :
		face_plane(p_face.vertices[0], p_face.vertices[1], p_face.vertices[2]), snap_distance_squared(p_snap_distance * p_snap_distance),
		plane_tolerance(get_plane_tolerance(p_snap_distance)) {
	const Vector3 x = (p_face.vertices[1] - p_face.vertices[2]).normalized(), z = face_plane.normal;
	from_plane.origin = p_face.vertices[0];
	// The second axis is x cross z, which mirrors the frame: corners that run clockwise seen from
	// outside run counter-clockwise in 2D. The signs in `_is_thin_triangle` and `_move_vertex`
	// depend on it.
	from_plane.basis = Basis::from_columns(x, x.cross(z).normalized(), z);
	to_plane = from_plane.affine_inverse();
	for (int i = 0; i < 3; ++i) {
		vertices.push_back({ _to_2d(p_face.vertices[i]), p_face.uvs[i] });
	}
	triangles.push_back({ { 0, 1, 2 } });
}

Vector2 Build2DFaces::_to_2d(const Vector3 &p_point) const {
	const Vector3 point = to_plane.xform(p_point);
	return Vector2(point.x, point.y);
}

bool Build2DFaces::_is_near_segment(const Vector2 &p_point, const Vector2 &p_from, const Vector2 &p_to) const {
	return _is_near(p_point, Geometry::get_closest_point_to_segment_2d(p_point, p_from, p_to));
}

// One that runs clockwise is, too.
bool Build2DFaces::_is_thin_triangle(const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c) const {
	return (p_b - p_a).cross(p_c - p_a) < snap_distance_squared;
}

// Whether the end of the shorter one is near the line along the longer one.
bool Build2DFaces::_are_segments_nearly_parallel(const Vector2 &p_first, const Vector2 &p_second) const {
	const real_t first = p_first.length_squared(), second = p_second.length_squared(), product = p_first.dot(p_second);
	// What is shorter than the snap distance has no direction to speak of and passes as parallel.
	if (first < snap_distance_squared || second < snap_distance_squared) {
		return true;
	}
	// Pythagoras, all squared: (4, 0) and (1, 0.5) give 1.25 - 16 / 16 = 0.25, for the end lies
	// 0.5 off the line. Opposite directions are parallel too, since the product is squared.
	return MIN(first, second) - product * product / MAX(first, second) < snap_distance_squared;
}

// By a line from a vertex on the edge to the opposite corner. The second half comes right after the first one.
void Build2DFaces::_split_edge(int p_triangle, int p_edge, int p_vertex) {
	// A copy, for its place is overwritten next. Corners { 0, 1, 2 } split on edge 0 at vertex 3
	// become { 3, 1, 2 } and { 2, 0, 3 }, which both keep the direction.
	const Face2D triangle = triangles[p_triangle];
	const int from = triangle.corners[p_edge], to = triangle.corners[(p_edge + 1) % 3], opposite = triangle.corners[(p_edge + 2) % 3];
	triangles[p_triangle] = { { p_vertex, to, opposite } };
	triangles.insert(p_triangle + 1, { { opposite, from, p_vertex } });
}

// Makes the point a corner of the triangles around it. -1 when there are none.
int Build2DFaces::_split_at_point(const Vector2 &p_point) {
	int vertex = -1;
	for (int i = 0; i < int(triangles.size()); ++i) {
		const Face2D triangle = triangles[i];
		Vector2 corners[3], uvs[3];
		for (int j = 0; j < 3; ++j) {
			corners[j] = _get_corner(triangle, j).position;
			uvs[j] = _get_corner(triangle, j).uv;
		}
		if (_is_thin_triangle(corners[0], corners[1], corners[2])) {
			continue;
		}
		for (int j = 0; j < 3; ++j) {
			if (_is_near(p_point, corners[j])) {
				return triangle.corners[j];
			}
		}
		int edge = 0;
		while (edge < 3 && !_is_near_segment(p_point, corners[edge], corners[(edge + 1) % 3])) {
			++edge;
		}
		if (edge < 3) {
			// The triangle across this edge is split as well, when its turn comes.
			const int to = (edge + 1) % 3, opposite = (edge + 2) % 3;
			const Vector2 ends[2] = { corners[edge], corners[to] }, end_uvs[2] = { uvs[edge], uvs[to] };
			vertex = _add_vertex_or_reuse({ p_point, uv_on_segment(p_point, ends, end_uvs) });
			// Read back, because a reused vertex may lie a little away from the point. Only if
			// both halves would be flat is the triangle left whole.
			const Vector2 position = vertices[vertex].position, to_opposite = corners[opposite] - position;
			if (!_are_segments_nearly_parallel(corners[edge] - position, to_opposite) ||
					!_are_segments_nearly_parallel(corners[to] - position, to_opposite)) {
				_split_edge(i, edge, vertex);
				// Passes the second half; the loop's own step passes the first.
				++i;
			}
			continue;
		}
		int left_of = 0;
		for (int j = 0; j < 3; ++j) {
			// A point inside is to the left of all three edges, as they run counter-clockwise;
			// with one or two it is outside.
			left_of += (corners[j] - p_point).cross(corners[(j + 1) % 3] - p_point) > 0;
		}
		if (left_of != 0 && left_of != 3) {
			continue;
		}
		vertex = _add_vertex_or_reuse({ p_point, uv_in_triangle(p_point, corners, uvs) });
		for (int j = 0; j < 3; ++j) {
			if (!_is_thin_triangle(corners[j], corners[(j + 1) % 3], vertices[vertex].position)) {
				triangles.push_back({ { triangle.corners[j], triangle.corners[(j + 1) % 3], vertex } });
			}
		}
		// The pieces were added at the end, so the place of the old triangle is still `i`. No
		// other triangle needs the point, as it is on no edge.
		triangles.remove(i);
		return vertex;
	}
	return vertex;
}

// Splits every triangle that the segment crosses, and adds the vertices that this makes or meets.
void Build2DFaces::_split_along_segment(const Vector2 p_segment[2], int p_axis, LocalVector<int> &r_indices) {
	const Vector2 direction = p_segment[1] - p_segment[0];
	int i = 0;
	while (i < int(triangles.size())) {
		const Face2D triangle = triangles[i];
		int edge = 0;
		Vector2 hit;
		for (; edge < 3; ++edge) {
			const Vector2 from = _get_corner(triangle, edge).position, to = _get_corner(triangle, edge + 1).position;
			bool is_hit = false;
			for (int j = 0; j < 2 && !is_hit; ++j) {
				// An end of the segment that only touches the edge counts as a hit, even where
				// rounding keeps the two from crossing.
				hit = Geometry::get_closest_point_to_segment_2d(p_segment[j], from, to);
				is_hit = _is_near(p_segment[j], hit);
			}
			// Hits at a corner need no new vertex, and an edge nearly parallel to the segment
			// isn't cut by it.
			if ((is_hit || Geometry::segment_intersects_segment_2d(p_segment[0], p_segment[1], from, to, &hit)) && !_is_near(hit, from) &&
					!_is_near(hit, to) && !_are_segments_nearly_parallel(direction, to - from)) {
				break;
			}
		}
		if (edge == 3) {
			// Only here does the loop move on. After a split the same place is looked at again, as
			// it holds the first half.
			++i;
			continue;
		}
		const Vertex2D &from = _get_corner(triangle, edge), &to = _get_corner(triangle, edge + 1);
		// Copied before the vertex is added, for that may move the array that `from` and `to`
		// refer into.
		const Vector2 ends[2] = { from.position, to.position }, uvs[2] = { from.uv, to.uv };
		const int vertex = _add_vertex_or_reuse({ hit, uv_on_segment(hit, ends, uvs) });
		const int opposite = triangle.corners[(edge + 2) % 3];
		_add_vertex_idx_sorted(r_indices, vertex, p_axis);
		// The opposite corner lies on the edge itself, so the triangle is flat. Another one takes
		// its place, hence no step.
		if (vertex == opposite) {
			triangles.remove(i);
			continue;
		}
		// A segment that leaves through the opposite corner hits no edge there, so the corner has
		// to be added here.
		if (_is_near_segment(vertices[opposite].position, p_segment[0], p_segment[1])) {
			_add_vertex_idx_sorted(r_indices, opposite, p_axis);
		}
		// What earlier cuts didn't use is carried over: the first cut may make 1024 + 64 = 1088
		// splits. After giving up, later cuts do nothing, and the pieces made so far are still
		// emitted.
		if (--split_budget < 0) {
			is_given_up = true;
			FAIL_NOW("A face would be cut into too many pieces.");
		}
		// Both halves of the cut edge are looked at in their turn, for another edge may be crossed.
		_split_edge(i, edge, vertex);
	}
}

// Keeps the list in the order in which the vertices lie along one axis.
void Build2DFaces::_add_vertex_idx_sorted(LocalVector<int> &r_indices, int p_new_vertex_index, int p_axis) const {
	// `_split_at_point` gives -1 for a point outside the face; such an end isn't listed.
	if (p_new_vertex_index < 0 || r_indices.has(p_new_vertex_index)) {
		return;
	}
	const real_t position = vertices[p_new_vertex_index].position[p_axis];
	uint32_t place = 0;
	while (place < r_indices.size() && !(vertices[r_indices[place]].position[p_axis] > position)) {
		++place;
	}
	r_indices.insert(place, p_new_vertex_index);
}

// Takes a vertex out of all triangles: those around it meet at the target instead. False when they wouldn't fill the same place then, but
// for what is thinner than the snap distance.
bool Build2DFaces::_move_vertex(int p_vertex, int p_target) {
	// Works on copies until all checks have passed, so that false leaves the triangles as they
	// were.
	const Vector2 target = vertices[p_target].position;
	LocalVector<Face2D> kept, moved;
	LocalVector<int> split_points;
	// Twice the difference, and the longest side.
	real_t lost_area = 0, reach = 0;
	for (const Face2D &triangle : triangles) {
		int corner = 0;
		while (corner < 3 && triangle.corners[corner] != p_vertex) {
			++corner;
		}
		if (corner == 3) {
			kept.push_back(triangle);
			continue;
		}
		const int others[2] = { triangle.corners[(corner + 1) % 3], triangle.corners[(corner + 2) % 3] };
		const Vector2 position = vertices[p_vertex].position;
		lost_area += (vertices[others[0]].position - position).cross(vertices[others[1]].position - position);
		// A triangle that has both vertices shrinks to a line and goes; its neighbours must make
		// up for its area.
		if (others[0] == p_target || others[1] == p_target) {
			continue;
		}
		const Vector2 sides[2] = { vertices[others[0]].position - target, vertices[others[1]].position - target };
		reach = MAX(reach, MAX(sides[0].length(), sides[1].length()));
		if (!_are_segments_nearly_parallel(sides[0], sides[1])) {
			const real_t area = sides[0].cross(sides[1]);
			// It would be turned over and cover what others already do.
			if (area < 0) {
				return false;
			}
			lost_area -= area;
			moved.push_back({ { p_target, others[0], others[1] } });
			continue;
		}
		for (const int other : others) {
			if (!split_points.has(other)) {
				split_points.push_back(other);
			}
		}
	}
	// Compares squares, which takes care of the sign: with a snap distance of 0.001 and a reach of
	// 10, twice the area may differ by 4 * 0.001 * 10 = 0.04.
	if (lost_area * lost_area > 16 * snap_distance_squared * reach * reach) {
		return false;
	}
	for (const Face2D &triangle : moved) {
		kept.push_back(triangle);
	}
	triangles = std::move(kept);

	// What was flat leaves its corners on edges that know nothing of them.
	for (int i = 0; !split_points.empty() && i < int(triangles.size()); ++i) {
		const Face2D triangle = triangles[i];
		const Vector2 corners[3] = { _get_corner(triangle, 0).position, _get_corner(triangle, 1).position,
			_get_corner(triangle, 2).position };
		for (const int vertex : split_points) {
			const Vector2 position = vertices[vertex].position;
			if (_is_near(position, corners[0]) || _is_near(position, corners[1]) || _is_near(position, corners[2])) {
				continue;
			}
			int edge = 0;
			while (edge < 3 && !_is_near_segment(position, corners[edge], corners[(edge + 1) % 3])) {
				++edge;
			}
			if (edge < 3) {
				_split_edge(i, edge, vertex);
				++i;
				// `corners` describes the triangle before the split, so no further vertex may be
				// tested against it.
				break;
			}
		}
	}
	return true;
}

// Takes the inner vertices of a segment away, each to the nearer end.
void Build2DFaces::_collapse_segment(const LocalVector<int> &p_indices) {
	// Works inwards from each end, so that a vertex has its target next to it. With six indices, 1
	// and 2 go to the first end, then 4 and 3 to the last. With fewer than three nothing happens.
	const int segment_count = int(p_indices.size()) - 1, half = segment_count / 2;
	for (int i = 1; i < segment_count; ++i) {
		const bool is_first_half = i <= half;
		const int inner = p_indices[is_first_half ? i : segment_count + half - i];
		if (!_move_vertex(inner, p_indices[is_first_half ? 0 : segment_count])) {
			// If neither end will do, the vertex stays where it is.
			_move_vertex(inner, p_indices[is_first_half ? segment_count : 0]);
		}
	}
}

// The first vertex near enough wins and keeps its own texture place; the given one is dropped.
int Build2DFaces::_add_vertex_or_reuse(const Vertex2D &p_vertex) {
	for (uint32_t i = 0; i < vertices.size(); ++i) {
		if (_is_near(vertices[i].position, p_vertex.position)) {
			return int(i);
		}
	}
	vertices.push_back(p_vertex);
	return int(vertices.size()) - 1;
}

void Build2DFaces::cut_by_face(const CSGBrush::Face &p_face) {
	if (is_given_up) {
		return;
	}
	split_budget += SPLITS_PER_CUT;
	Vector2 points[3];
	int point_count = 0;
	for (int i = 0; i < 3; ++i) {
		const Vector3 from = p_face.vertices[i], to = p_face.vertices[(i + 1) % 3];
		Vector3 hit;
		// A corner in the plane is counted where its edge starts, and a crossing only if neither
		// end is in the plane, so no point comes twice. Heights 0, 1 and -1 give two points: the
		// first corner and the crossing between the others.
		if (face_plane.has_point(from, plane_tolerance)) {
			points[point_count++] = _to_2d(face_plane.project(from));
		} else if (!face_plane.has_point(to, plane_tolerance) && face_plane.is_point_over(from) != face_plane.is_point_over(to) &&
				face_plane.intersects_segment(from, to, &hit)) {
			points[point_count++] = _to_2d(hit);
		}
	}
	// Before the segments are followed, so that their ends are corners already and
	// `_collapse_segment` has something to move the inner vertices to.
	int inserted[3];
	for (int i = 0; i < point_count; ++i) {
		inserted[i] = _split_at_point(points[i]);
	}
	// Three when the other face lies in the plane.
	for (int i = 0; i < (point_count == 3 ? 3 : point_count - 1); ++i) {
		const int next = (i + 1) % point_count;
		const Vector2 segment[2] = { points[i], points[next] };
		// The one along which it is longer. It must be the same for all its vertices, or a slanting segment gets them in any order.
		const Vector2 extent = (segment[1] - segment[0]).abs();
		const int axis = extent.x < extent.y ? 1 : 0;
		LocalVector<int> indices;
		_split_along_segment(segment, axis, indices);
		_add_vertex_idx_sorted(indices, inserted[i], axis);
		_add_vertex_idx_sorted(indices, inserted[next], axis);
		_collapse_segment(indices);
	}
}

// Without triangles nothing is added, which is how a face that is left out disappears.
void Build2DFaces::emit_faces(MeshMerge &r_merge, bool p_smooth, bool p_invert, const Ref<Material> &p_material, bool p_from_b) const {
	for (const Face2D &triangle : triangles) {
		Vector3 points[3];
		Vector2 uvs[3];
		for (int i = 0; i < 3; ++i) {
			const Vertex2D &corner = _get_corner(triangle, i);
			points[i] = from_plane.xform(Vector3(corner.position.x, corner.position.y, 0));
			uvs[i] = corner.uv;
		}
		r_merge.insert_face(points, uvs, p_smooth, p_invert, p_material, p_from_b);
	}
}
