// Questions about points, lines, polygons and convex bodies, and shapes made from others. Everything is static and keeps no state:
// any threads at once.
//
// Planes that bound a body face outwards. Polygons are closed, their last point joins the first, and may run either way unless said
// otherwise; polylines are open.
//
// Sources: geometry_2d.cpp, geometry_3d.cpp, geometry_convex.cpp (bodies given by planes), geometry_clipping.cpp (boolean operations
// and offsets), geometry_atlas.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/pool_vector.h"
#include "core/containers/vector.h"
#include "core/geometry/convex_mesh.h"
#include "core/math/face3.h"
#include "core/math/vector2.h"

class Geometry {
	template <typename V>
	static V _closest_point_to_line(const V &p_point, const V &p_a, const V &p_b, bool p_is_segment) {
		const V n = p_b - p_a;
		const real_t squared = n.dot(n);
		if (squared < 1e-20) {
			return p_a;
		}
		const real_t t = n.dot(p_point - p_a) / squared;
		if (p_is_segment && t <= 0) {
			return p_a;
		}
		return p_is_segment && t >= 1 ? p_b : p_a + n * t;
	}

public:
	Geometry() = delete;

	// Scripts pass them as numbers, which may be others too: those mean the first of the list.
	enum PolyBooleanOperation : int {
		OPERATION_UNION,
		OPERATION_DIFFERENCE,
		OPERATION_INTERSECTION,
		OPERATION_XOR,
	};
	// The corners of offset outlines.
	enum PolyJoinType : int {
		JOIN_SQUARE,
		JOIN_ROUND,
		JOIN_MITER,
	};
	// The ends of offset polylines. `END_POLYGON` offsets a closed polygon, `END_JOINED` draws a closed line.
	enum PolyEndType : int {
		END_POLYGON,
		END_JOINED,
		END_BUTT,
		END_SQUARE,
		END_ROUND,
	};

	// Closest points. The uncapped forms take the whole line through the segment.
	static Vector2 get_closest_point_to_segment_2d(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b) {
		return _closest_point_to_line(p_point, p_a, p_b, true);
	}
	static Vector2 get_closest_point_to_segment_uncapped_2d(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b) {
		return _closest_point_to_line(p_point, p_a, p_b, false);
	}
	static Vector3 get_closest_point_to_segment(const Vector3 &p_point, const Vector3 &p_a, const Vector3 &p_b) {
		return _closest_point_to_line(p_point, p_a, p_b, true);
	}
	static Vector3 get_closest_point_to_segment_uncapped(const Vector3 &p_point, const Vector3 &p_a, const Vector3 &p_b) {
		return _closest_point_to_line(p_point, p_a, p_b, false);
	}
	// The points on p1-q1 and p2-q2 that are nearest to each other, and their distance.
	static real_t get_closest_points_between_segments_2d(
			const Vector2 &p_p1, const Vector2 &p_q1, const Vector2 &p_p2, const Vector2 &p_q2, Vector2 &r_c1, Vector2 &r_c2);
	// Points on p1-p2 and q1-q2. Where the lines come closest beyond an end, they are near each other but not always the nearest.
	static void get_closest_points_between_segments(
			const Vector3 &p_p1, const Vector3 &p_p2, const Vector3 &p_q1, const Vector3 &p_q2, Vector3 &r_on_p, Vector3 &r_on_q);

	// 2D tests.
	static bool is_point_in_circle(const Vector2 &p_point, const Vector2 &p_circle_position, real_t p_circle_radius) {
		return p_point.distance_squared_to(p_circle_position) <= p_circle_radius * p_circle_radius;
	}
	static bool point_is_inside_triangle(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c);
	static bool is_point_in_polygon(const Vector2 &p_point, const Vector<Vector2> &p_polygon);
	// Seen with y pointing up.
	static bool is_polygon_clockwise(const Vector<Vector2> &p_polygon);
	// How far along the segment, from 0 to 1, the circle is hit; -1 when it isn't.
	static real_t segment_intersects_circle(
			const Vector2 &p_from, const Vector2 &p_to, const Vector2 &p_circle_position, real_t p_circle_radius);
	// Parallel segments never meet. Segment A includes its ends.
	static bool segment_intersects_segment_2d(
			const Vector2 &p_from_a, const Vector2 &p_to_a, const Vector2 &p_from_b, const Vector2 &p_to_b, Vector2 *r_result = nullptr);
	static bool line_intersects_line_2d(
			const Vector2 &p_from_a, const Vector2 &p_dir_a, const Vector2 &p_from_b, const Vector2 &p_dir_b, Vector2 *r_result = nullptr);

	// 3D tests. Both sides of a triangle are hit; what a ray or segment starts on is not. Normals point out of the body.
	static bool ray_intersects_triangle(const Vector3 &p_from, const Vector3 &p_dir, const Vector3 &p_v0, const Vector3 &p_v1,
			const Vector3 &p_v2, Vector3 *r_result = nullptr) {
		return Face3(p_v0, p_v1, p_v2).intersects_ray(p_from, p_dir, r_result);
	}
	static bool segment_intersects_triangle(const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_v0, const Vector3 &p_v1,
			const Vector3 &p_v2, Vector3 *r_result = nullptr) {
		return Face3(p_v0, p_v1, p_v2).intersects_segment(p_from, p_to, r_result);
	}
	// A segment that starts inside hits nothing.
	static bool segment_intersects_sphere(const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_sphere_position,
			real_t p_sphere_radius, Vector3 *r_result = nullptr, Vector3 *r_normal = nullptr);
	// The cylinder stands at the origin along an axis, its caps at half the height. A segment that starts inside hits there.
	static bool segment_intersects_cylinder(const Vector3 &p_from, const Vector3 &p_to, real_t p_height, real_t p_radius,
			Vector3 *r_result = nullptr, Vector3 *r_normal = nullptr, int p_cylinder_axis = Vector3::AXIS_Z);
	// A segment that starts inside hits nothing.
	static bool segment_intersects_convex(const Vector3 &p_from, const Vector3 &p_to, const Plane *p_planes, int p_plane_count,
			Vector3 *r_result = nullptr, Vector3 *r_normal = nullptr);

	// Which of 26 directions is nearest to the normal: 24 is up, 25 down, and 8 around in each of three bands between them.
	static int get_uv84_normal_bit(const Vector3 &p_normal);
	// The part of a convex polygon that isn't over the plane.
	static Vector<Vector3> clip_polygon(const Vector<Vector3> &p_polygon, const Plane &p_plane);

	// Bodies as planes. They stand at the origin; a capsule's height leaves out its round ends.
	static PoolVector<Plane> build_box_planes(const Vector3 &p_extents);
	static PoolVector<Plane> build_cylinder_planes(real_t p_radius, real_t p_height, int p_sides, int p_axis = Vector3::AXIS_Z);
	static PoolVector<Plane> build_capsule_planes(real_t p_radius, real_t p_height, int p_sides, int p_lats, int p_axis = Vector3::AXIS_Z);
	static ConvexMesh convex_mesh_from_planes(const PoolVector<Plane> &p_planes);
	// The corners of the body. Where more than three planes meet, a corner comes several times. The first form replaces what the
	// vector held and allocates nothing once that has room enough.
	static void convex_points_from_planes(const Plane *p_planes, int p_plane_count, LocalVector<Vector3> &r_points);
	static Vector<Vector3> convex_points_from_planes(const Plane *p_planes, int p_plane_count);

	// Polygons cut up. Triangles are three indices into the polygon each; empty when it crosses itself.
	static Vector<int> triangulate_polygon(const Vector<Vector2> &p_polygon);
	// Counter-clockwise pieces, seen with y pointing up; empty, after a report, when the polygon crosses itself.
	static Vector<Vector<Vector2>> decompose_polygon_in_convex(const Vector<Vector2> &p_polygon);
	// Counter-clockwise from the leftmost point, which is also the last one.
	static Vector<Vector2> convex_hull_2d(Vector<Vector2> p_points);

	// Boolean operations and offsets. What is covered twice by one polygon is outside of it; holes come back as polygons that run
	// the other way. Coordinates are rounded to 0.00001 and may reach 4e13.
	static Vector<Vector<Vector2>> merge_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
		return _paths_boolean(OPERATION_UNION, p_polygon_a, p_polygon_b);
	}
	static Vector<Vector<Vector2>> clip_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
		return _paths_boolean(OPERATION_DIFFERENCE, p_polygon_a, p_polygon_b);
	}
	static Vector<Vector<Vector2>> intersect_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
		return _paths_boolean(OPERATION_INTERSECTION, p_polygon_a, p_polygon_b);
	}
	static Vector<Vector<Vector2>> exclude_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b) {
		return _paths_boolean(OPERATION_XOR, p_polygon_a, p_polygon_b);
	}
	// The same of any number: what lies in an odd number of them.
	static Vector<Vector<Vector2>> exclude_polygons_2d(const Vector<Vector<Vector2>> &p_polygons);
	static Vector<Vector<Vector2>> clip_polyline_with_polygon_2d(const Vector<Vector2> &p_polyline, const Vector<Vector2> &p_polygon) {
		return _paths_boolean(OPERATION_DIFFERENCE, p_polyline, p_polygon, true);
	}
	static Vector<Vector<Vector2>> intersect_polyline_with_polygon_2d(const Vector<Vector2> &p_polyline, const Vector<Vector2> &p_polygon) {
		return _paths_boolean(OPERATION_INTERSECTION, p_polyline, p_polygon, true);
	}
	// A negative delta shrinks the polygon.
	static Vector<Vector<Vector2>> offset_polygon_2d(const Vector<Vector2> &p_polygon, real_t p_delta, PolyJoinType p_join_type) {
		return _path_offset(p_polygon, p_delta, p_join_type, END_POLYGON);
	}
	// The outline of a line that is two deltas wide.
	static Vector<Vector<Vector2>> offset_polyline_2d(
			const Vector<Vector2> &p_polyline, real_t p_delta, PolyJoinType p_join_type, PolyEndType p_end_type);
	static Vector<Vector<Vector2>> _paths_boolean(
			PolyBooleanOperation p_operation, const Vector<Vector2> &p_path_a, const Vector<Vector2> &p_path_b, bool p_is_a_open = false);
	static Vector<Vector<Vector2>> _path_offset(
			const Vector<Vector2> &p_path, real_t p_delta, PolyJoinType p_join_type, PolyEndType p_end_type);

	// Packs rectangles into one of about square shape, at most 4096 wide. On an error the results stay as they are.
	static void make_atlas(const Vector<Vector2i> &p_rects, Vector<Vector2i> &r_positions, Vector2i &r_size);
};
