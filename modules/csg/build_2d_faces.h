// One face while others cut it: triangles in its own plane, which always fill it and run counter-clockwise there.
//
// What cuts it leaves a point or a segment. The triangles are split so that these are corners and edges, and then those around the
// inner points of a segment are joined again, for most of these points aren't needed.
#pragma once

#include "core/containers/local_vector.h"
#include "core/math/plane.h"
#include "modules/csg/csg_brush_operation.h"

class CSGBrushOperation::Build2DFaces {
	struct Vertex2D {
		Vector2 position;
		Vector2 uv;
	};
	struct Face2D {
		int corners[3];
	};

	static constexpr int SPLITS_PER_CUT = 64;

	// Only ever appended to. Some are in no triangle.
	LocalVector<Vertex2D> vertices;
	LocalVector<Face2D> triangles;
	Plane face_plane;
	Transform to_plane;
	Transform from_plane;
	float snap_distance_squared = 0;
	float plane_tolerance = 0;
	// How often segments may yet split a triangle. Honest cuts need one or two each; where digits run out there may be no end.
	int64_t split_budget = 16 * SPLITS_PER_CUT;
	bool is_given_up = false;

	Vector2 _to_2d(const Vector3 &p_point) const;
	bool _is_near(const Vector2 &p_a, const Vector2 &p_b) const { return p_a.distance_squared_to(p_b) < snap_distance_squared; }
	bool _is_near_segment(const Vector2 &p_point, const Vector2 &p_from, const Vector2 &p_to) const;
	bool _is_thin_triangle(const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c) const;
	bool _are_segments_nearly_parallel(const Vector2 &p_first, const Vector2 &p_second) const;
	const Vertex2D &_get_corner(const Face2D &p_triangle, int p_corner) const { return vertices[p_triangle.corners[p_corner % 3]]; }
	void _split_edge(int p_triangle, int p_edge, int p_vertex);
	int _split_at_point(const Vector2 &p_point);
	void _split_along_segment(const Vector2 p_segment[2], int p_axis, LocalVector<int> &r_indices);
	void _add_vertex_idx_sorted(LocalVector<int> &r_indices, int p_new_vertex_index, int p_axis) const;
	bool _move_vertex(int p_vertex, int p_target);
	void _collapse_segment(const LocalVector<int> &p_indices);
	int _add_vertex_or_reuse(const Vertex2D &p_vertex);

public:
	// Without triangles: stands for a face that is left out.
	Build2DFaces() = default;
	Build2DFaces(const CSGBrush::Face &p_face, float p_snap_distance);

	void cut_by_face(const CSGBrush::Face &p_face);
	// Adds the triangles, with what they have from the face that was cut.
	void emit_faces(MeshMerge &r_merge, bool p_smooth, bool p_invert, const Ref<Material> &p_material, bool p_from_b) const;
};

struct CSGBrushOperation::FaceSplitCollection {
	Map<int, Build2DFaces> split_faces_a;
	Map<int, Build2DFaces> split_faces_b;
};
