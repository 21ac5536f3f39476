// Whether two placed shapes touch, and where.
//
// The entry of the narrow phase: it sends each pair of shapes to the test that serves them. Planes and rays have tests of their own, a
// concave shape is tested triangle by triangle, and convex shapes go to the separating-axis test for contacts and to the distance search
// (GJK) for closest points. Nothing is kept between calls and nothing is allocated; any threads may call while the shapes stay as they are.
#pragma once

#include "core/math/transform.h"

class PlaneShapeSW;
class RayShapeSW;
class ShapeSW;

class CollisionSolverSW {
public:
	CollisionSolverSW() = delete;

	// A contact: a point on the caller's shape A and one on its shape B, in the world, and the direction in which A leaves B. The way
	// between the points tells that direction badly when they nearly meet or don't face each other.
	using ContactResultFunction = void (*)(const Vector3 &p_point_a, const Vector3 &p_point_b, const Vector3 &p_way_out, void *p_userdata);

	// True when the shapes, grown by their margins, overlap or touch; their contacts go to the function, if there is one. The axis may
	// be null. A pair that is tested again and again keeps one, zero at first: it makes apart shapes cheap.
	static bool solve_static(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
			const Transform &p_transform_b, ContactResultFunction p_result_function, void *p_userdata, Vector3 *r_sep_axis = nullptr,
			real_t p_margin_a = 0, real_t p_margin_b = 0);

	// True when the shapes are apart, with their closest points: A's, then B's. Whoever wants only the answer passes null and has it much
	// sooner. When the shapes touch, the points mean nothing. Shape A may not be concave. Of a concave shape B only the triangles in the
	// hint's box count, or those near shape A when the box is empty; with none there, both points are zero.
	static bool solve_distance(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
			const Transform &p_transform_b, Vector3 *r_points, const AABB &p_concave_hint = AABB());

private:
	// With the margins of both.
	static bool solve_static_plane(const PlaneShapeSW *p_plane, const Transform &p_plane_transform, const ShapeSW *p_shape,
			const Transform &p_transform, ContactResultFunction p_result_function, void *p_userdata, bool p_swap, real_t p_margin);
	static bool solve_static_ray(const RayShapeSW *p_ray, const Transform &p_ray_transform, const ShapeSW *p_shape,
			const Transform &p_transform, ContactResultFunction p_result_function, void *p_userdata, bool p_swap);
	static void concave_face_static_callback(void *p_info, ShapeSW *p_face);
	static bool solve_static_concave(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
			const Transform &p_transform_b, ContactResultFunction p_result_function, void *p_userdata, bool p_swap, real_t p_margin_a,
			real_t p_margin_b);
	// True when the shape touches the plane.
	static bool solve_distance_plane(const PlaneShapeSW *p_plane, const Transform &p_plane_transform, const ShapeSW *p_shape,
			const Transform &p_transform, Vector3 &r_on_plane, Vector3 &r_on_shape);
	static void concave_face_distance_callback(void *p_info, ShapeSW *p_face);
};
