// Scripts' access to `Geometry`, as the singleton of that name. Keeps no state: any threads at once.
//
// What a test hits comes back as a point, or nil for nothing; 3D bodies give the point and the normal there, or an empty array.
#pragma once

#include "core/geometry/geometry.h"
#include "core/object/object.h"

// The methods use no member, yet are not static: scripts call them on the singleton, and they are
// bound as member functions.
class _Geometry : public Object {
	OBJECT_CLASS(_Geometry, Object);

protected:
	// A method declared below reaches scripts only when it is also bound in here.
	static void _bind_methods();

public:
	// The same as those of `Geometry`, under the names that scripts see.
	enum PolyBooleanOperation : int {
		// Each operation has a method of its own below: union is `merge_polygons_2d`, difference
		// `clip_polygons_2d`, intersection `intersect_polygons_2d` and xor `exclude_polygons_2d`.
		OPERATION_UNION = Geometry::OPERATION_UNION,
		OPERATION_DIFFERENCE = Geometry::OPERATION_DIFFERENCE,
		OPERATION_INTERSECTION = Geometry::OPERATION_INTERSECTION,
		OPERATION_XOR = Geometry::OPERATION_XOR,
	};
	// Values are handed to `Geometry` by a plain cast, so each must equal its namesake there.
	// Taking them from there keeps that true when its numbers change.
	enum PolyJoinType : int {
		JOIN_SQUARE = Geometry::JOIN_SQUARE,
		JOIN_ROUND = Geometry::JOIN_ROUND,
		JOIN_MITER = Geometry::JOIN_MITER,
	};
	// Only `offset_polyline_2d` takes one. It is cast in the same way as the join type.
	enum PolyEndType : int {
		END_POLYGON = Geometry::END_POLYGON,
		END_JOINED = Geometry::END_JOINED,
		END_BUTT = Geometry::END_BUTT,
		END_SQUARE = Geometry::END_SQUARE,
		END_ROUND = Geometry::END_ROUND,
	};

	Array build_box_planes(const Vector3 &p_extents);
	// The default axis is repeated in `_bind_methods`, for this method and the next; change it in
	// both places.
	Array build_cylinder_planes(real_t p_radius, real_t p_height, int p_sides, Vector3::Axis p_axis = Vector3::AXIS_Z);
	Array build_capsule_planes(real_t p_radius, real_t p_height, int p_sides, int p_lats, Vector3::Axis p_axis = Vector3::AXIS_Z);

	bool is_point_in_circle(const Vector2 &p_point, const Vector2 &p_circle_position, real_t p_circle_radius);
	real_t segment_intersects_circle(const Vector2 &p_from, const Vector2 &p_to, const Vector2 &p_circle_position, real_t p_circle_radius);
	// A Variant, because a Vector2 has no value left over to say that nothing was hit.
	Variant segment_intersects_segment_2d(const Vector2 &p_from_a, const Vector2 &p_to_a, const Vector2 &p_from_b, const Vector2 &p_to_b);
	Variant line_intersects_line_2d(const Vector2 &p_from_a, const Vector2 &p_dir_a, const Vector2 &p_from_b, const Vector2 &p_dir_b);
	Vector<Vector2> get_closest_points_between_segments_2d(
			const Vector2 &p_p1, const Vector2 &p_q1, const Vector2 &p_p2, const Vector2 &p_q2);
	Vector<Vector3> get_closest_points_between_segments(const Vector3 &p_p1, const Vector3 &p_p2, const Vector3 &p_q1, const Vector3 &p_q2);
	Vector2 get_closest_point_to_segment_2d(const Vector2 &p_point, const Vector2 &p_s1, const Vector2 &p_s2);
	Vector3 get_closest_point_to_segment(const Vector3 &p_point, const Vector3 &p_s1, const Vector3 &p_s2);
	Vector2 get_closest_point_to_segment_uncapped_2d(const Vector2 &p_point, const Vector2 &p_s1, const Vector2 &p_s2);
	Vector3 get_closest_point_to_segment_uncapped(const Vector3 &p_point, const Vector3 &p_s1, const Vector3 &p_s2);
	int get_uv84_normal_bit(const Vector3 &p_normal);

	Variant ray_intersects_triangle(
			const Vector3 &p_from, const Vector3 &p_dir, const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c);
	Variant segment_intersects_triangle(
			const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_a, const Vector3 &p_b, const Vector3 &p_c);
	Vector<Vector3> segment_intersects_sphere(
			const Vector3 &p_from, const Vector3 &p_to, const Vector3 &p_sphere_position, real_t p_sphere_radius);
	// Height comes before radius here, but after it in `build_cylinder_planes`. Both are real_t,
	// so swapped arguments compile.
	Vector<Vector3> segment_intersects_cylinder(const Vector3 &p_from, const Vector3 &p_to, real_t p_height, real_t p_radius);
	Vector<Vector3> segment_intersects_convex(const Vector3 &p_from, const Vector3 &p_to, const Vector<Plane> &p_planes);

	// The only one of these methods that is const; the others cannot be called through a const
	// pointer.
	bool point_is_inside_triangle(const Vector2 &p_point, const Vector2 &p_a, const Vector2 &p_b, const Vector2 &p_c) const;
	bool is_polygon_clockwise(const Vector<Vector2> &p_polygon);
	bool is_point_in_polygon(const Vector2 &p_point, const Vector<Vector2> &p_polygon);
	Vector<int> triangulate_polygon(const Vector<Vector2> &p_polygon);
	Vector<int> triangulate_delaunay_2d(const Vector<Vector2> &p_points);
	Vector<Vector2> convex_hull_2d(const Vector<Vector2> &p_points);
	Vector<Vector3> clip_polygon(const Vector<Vector3> &p_points, const Plane &p_plane);

	// This and the methods down to `offset_polyline_2d` return an Array with one list of points
	// per resulting path, which may be empty or hold several.
	Array merge_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b);
	Array clip_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b);
	Array intersect_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b);
	Array exclude_polygons_2d(const Vector<Vector2> &p_polygon_a, const Vector<Vector2> &p_polygon_b);
	// The line comes first and the polygon second, here and in the next method. Both have the same
	// type, so the compiler does not catch a swap.
	Array clip_polyline_with_polygon_2d(const Vector<Vector2> &p_polyline, const Vector<Vector2> &p_polygon);
	Array intersect_polyline_with_polygon_2d(const Vector<Vector2> &p_polyline, const Vector<Vector2> &p_polygon);
	Array offset_polygon_2d(const Vector<Vector2> &p_polygon, real_t p_delta, PolyJoinType p_join_type = JOIN_SQUARE);
	// Both defaults stand in `_bind_methods` as well, and have to match.
	Array offset_polyline_2d(
			const Vector<Vector2> &p_polyline, real_t p_delta, PolyJoinType p_join_type = JOIN_SQUARE, PolyEndType p_end_type = END_SQUARE);

	// "points" in the order of the sizes, and the "size" of the whole.
	Dictionary make_atlas(const Vector<Vector2> &p_sizes);
};
