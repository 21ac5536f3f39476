// Distance and depth of two convex shapes that are known by their support points alone.
//
// Distances come from the closest point of the shapes' difference to the origin (GJK), depths from growing a polytope inside that
// difference (EPA). Everything lives on the caller's stack; any threads may ask while the shapes stay as they are.
#pragma once

#include "servers/physics_3d/collision/collision_solver_sw.h"

// True when the shapes are apart, with their closest points; false leaves the points as they are. A margin grows its shape along every
// direction; a negative one that takes the radius off a sphere or capsule leaves its center or axis.
bool gjk_epa_calculate_distance(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, Vector3 &r_point_a, Vector3 &r_point_b, real_t p_margin_a = 0, real_t p_margin_b = 0);

// The same without the points, and much sooner when A ends before B along the direction given.
bool gjk_epa_is_apart(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b, const Transform &p_transform_b,
		const Vector3 &p_way_to_b);

// True when the shapes overlap. The function then gets a point on A and the one on B that it must reach for the shapes to part; the
// other way round when they are swapped. The accuracy is how far, at most, the overlap may lie beyond what was found.
bool gjk_epa_calculate_penetration(const ShapeSW *p_shape_a, const Transform &p_transform_a, const ShapeSW *p_shape_b,
		const Transform &p_transform_b, CollisionSolverSW::ContactResultFunction p_result_function, void *p_userdata, bool p_swap,
		real_t p_margin_a, real_t p_margin_b, real_t p_accuracy = 1e-5);
