// Joins points in the plane to triangles whose circumcircles hold no other point.
#pragma once

#include "core/containers/vector.h"
#include "core/math/vector2.h"

class Delaunay2D {
public:
	struct Triangle {
		int points[3];
	};

	// The order follows from that of the points, and nothing else. Each point is compared with all triangles so far: meant for
	// hundreds of them. Any threads at once.
	static Vector<Triangle> triangulate(const Vector<Vector2> &p_points);
};
