// Places the many copies of a mesh that a `MultiMesh` describes into the world. What changes in there shows by itself.
#pragma once

#include "scene/3d/drawing/geometry_instance.h"
#include "scene/meshes/multimesh.h"

class MultiMeshInstance : public GeometryInstance {
	OBJECT_CLASS(MultiMeshInstance, GeometryInstance);

	Ref<MultiMesh> multimesh;

protected:
	static void _bind_methods();

public:
	void set_multimesh(const Ref<MultiMesh> &p_multimesh);
	Ref<MultiMesh> get_multimesh() const { return multimesh; }

	AABB get_aabb() const override { return multimesh.is_valid() ? multimesh->get_aabb() : AABB(); }
	// None: they are too many to bake or to build from.
	PoolVector<Face3> get_faces(uint32_t) const override { return PoolVector<Face3>(); }
};
