// How deep bodies that scripts move lie in what they meet.
//
// Bullet's general calculation finds the way out only roughly: the wider the shapes, the more it leans, and who walks is lifted, pushed
// aside or let through. How far it is out of a flat side can be told exactly, and that is where nearly everybody stands.
#pragma once

#include "modules/bullet/space_bullet.h"

// The shortest way out of the other shape.
struct ShapeOverlapBullet {
	btVector3 normal{ 0, 0, 0 };
	// On the other shape's surface.
	btVector3 point{ 0, 0, 0 };
	btScalar depth = 0;
};

// The first shape is a convex one. False when they don't overlap.
bool find_overlap(
		const SpaceBullet &p_space, const PlacedShapeBullet &p_shape, const PlacedShapeBullet &p_other, ShapeOverlapBullet &r_overlap);
