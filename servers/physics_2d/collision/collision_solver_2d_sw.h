// The one way to ask whether two placed shapes touch, and where. It keeps nothing between calls, so several threads may ask at
// once while the shapes stay as they are.
#pragma once

#include "core/math/transform_2d.h"

class Shape2DSW;

class CollisionSolver2DSW {
public:
	// Hears of each contact: the deepest points of A and of B, in world coordinates, always in the order of the call.
	using ResultCallback = void (*)(const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_userdata);

	// A motion is the way that the shape goes during the test, a margin what it grows by on every side. Without a callback only
	// the answer counts. r_separation_axis keeps what held the two apart from one test to the next; begin with (0, 0).
	static bool solve(const Shape2DSW *p_shape_a, const Transform2D &p_transform_a, const Vector2 &p_motion_a, const Shape2DSW *p_shape_b,
			const Transform2D &p_transform_b, const Vector2 &p_motion_b, ResultCallback p_result_callback, void *p_userdata,
			Vector2 *r_separation_axis = nullptr, real_t p_margin_a = 0, real_t p_margin_b = 0);
};
