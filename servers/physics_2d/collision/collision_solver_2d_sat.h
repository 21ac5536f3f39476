// The separating-axis test of two convex shapes.
//
// Each pair of shapes has a list of axes. On each axis the test compares the stretches that the two shapes cover. The first on which
// they lie apart settles that they don't touch; when there is none, the axis with the shallowest overlap gives the contacts.
#pragma once

#include "servers/physics_2d/collision/collision_solver_2d_sw.h"

// As `CollisionSolver2DSW::solve`, for segments, circles, rectangles, capsules and convex polygons with points. With p_swap every contact
// is handed on with its two points exchanged.
bool sat_2d_calculate_penetration(const Shape2DSW *p_shape_A, const Transform2D &p_transform_A, const Vector2 &p_motion_A,
		const Shape2DSW *p_shape_B, const Transform2D &p_transform_B, const Vector2 &p_motion_B,
		CollisionSolver2DSW::ResultCallback p_result_callback, void *p_userdata, bool p_swap = false, Vector2 *r_sep_axis_cache = nullptr,
		real_t p_margin_A = 0, real_t p_margin_B = 0);
