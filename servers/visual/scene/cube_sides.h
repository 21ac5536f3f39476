// The six views that make a cube around a point, in the order in which the graphics library counts its sides.
#pragma once

#include "core/math/transform.h"

struct CubeSide {
	Vector3 direction;
	Vector3 up;

	Transform looking_from(const Vector3 &p_point) const {
		Transform transform;
		transform.set_look_at(p_point, p_point + direction, up);
		return transform;
	}
};

inline constexpr CubeSide CUBE_SIDES[6] = {
	{ { -1, 0, 0 }, { 0, -1, 0 } },
	{ { 1, 0, 0 }, { 0, -1, 0 } },
	{ { 0, -1, 0 }, { 0, 0, -1 } },
	{ { 0, 1, 0 }, { 0, 0, 1 } },
	{ { 0, 0, -1 }, { 0, -1, 0 } },
	{ { 0, 0, 1 }, { 0, -1, 0 } },
};
