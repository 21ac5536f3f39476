// The smallest convex body around a set of points, its convex hull.
#pragma once

#include "core/geometry/convex_mesh.h"

class QuickHull {
public:
	// The mesh gets all the points as its vertices, those inside the body too, so that its indices are those of the points. What
	// lies less than 0.3 % of the body's size above a face counts as inside. Points on one plane have no hull: ERR_CANT_CREATE,
	// and the mesh stays as it was. Any threads at once.
	static Error build(const Vector<Vector3> &p_points, ConvexMesh &r_mesh);
};
