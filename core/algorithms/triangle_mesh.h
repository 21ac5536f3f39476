// Triangles arranged in a tree of boxes (a bounding volume hierarchy), so that a ray finds the one it hits without asking them all. Meshes
// and sprites make one to be picked by the mouse.
#pragma once

#include "core/containers/pool_vector.h"
#include "core/math/aabb.h"
#include "core/math/face3.h"
#include "core/object/reference.h"

class TriangleMesh : public Reference {
	OBJECT_CLASS(TriangleMesh, Reference);

	struct Triangle {
		int indices[3];
	};

	// Leaves hold one triangle and come first, in its order; the root is the last node.
	struct BVH {
		AABB aabb;
		int left = -1;
		int right = -1;
		// -1 for inner nodes.
		int face_index = -1;
	};

	struct SplitAxis;

	PoolVector<Triangle> triangles;
	PoolVector<Vector3> vertices;
	PoolVector<BVH> bvh;
	bool valid = false;

	static int _create_bvh(BVH *p_bvh, BVH **p_nodes, int p_count, int &r_next);

public:
	// Three corners for each triangle. Those nearer than 0.0001 become one vertex.
	void create(const PoolVector<Vector3> &p_faces);
	bool is_valid() const { return valid; }
	PoolVector<Face3> get_faces() const;
	// The nearest hit. Both sides are hit; the normal points against the ray.
	bool intersect_ray(const Vector3 &p_begin, const Vector3 &p_dir, Vector3 &r_point, Vector3 &r_normal) const;
};
