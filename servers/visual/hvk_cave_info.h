// One wall of a room whose walls are screens, each with a window of its own. The window that shows the wall fills this in, and stereo
// pictures are projected onto it.
#pragma once

#include "core/math/vector2.h"
#include "core/math/vector3.h"

struct Hvk_Cave_Info {
	int cave_id = 1;
	Vector2 win_position;
	// Of the wall itself, as everything below.
	Vector2 display_size{ 2, 1 };
	Vector3 display_center;
	// In degrees around each axis.
	Vector3 head_rotation;
};
