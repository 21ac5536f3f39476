// A convex body with all its parts.
#pragma once

#include "core/containers/vector.h"
#include "core/math/plane.h"
#include "core/math/vector3.h"

struct ConvexMesh {
	struct Face {
		Plane plane;
		// Into `vertices`, in order around the face.
		Vector<int> indices;
	};
	struct Edge {
		int a = 0;
		int b = 0;
	};

	Vector<Face> faces;
	Vector<Edge> edges;
	Vector<Vector3> vertices;
};
