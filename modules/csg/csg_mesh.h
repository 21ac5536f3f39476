// A solid given by the triangles of a mesh, with the materials of its surfaces unless it has one of its own.
#pragma once

#include "modules/csg/csg_primitive.h"

class CSGMesh : public CSGPrimitive {
	OBJECT_CLASS(CSGMesh, CSGPrimitive);

	Ref<Mesh> mesh;

	void _mesh_changed() { _mark_dirty(); }

protected:
	static void _bind_methods();
	std::unique_ptr<CSGBrush> _build_brush() override;

public:
	void set_mesh(const Ref<Mesh> &p_mesh);
	Ref<Mesh> get_mesh() { return mesh; }
	void set_material(const Ref<Material> &p_material) override;
};
