// Bends a mesh by a skeleton where the renderer can't: a copy of the mesh, whose vertices are written anew whenever the bones have moved.
//
// A surface that no bones bend stays as it is. Main thread only.
#pragma once

#include "core/containers/local_vector.h"
#include "scene/meshes/array_mesh.h"

class SoftwareSkinning {
	struct Vertex {
		Vector3 position;
		Vector3 normal;
		Vector3 tangent;
		uint16_t bones[4] = {};
		float weights[4] = {};
	};

	struct Surface {
		// At rest; none when no bones bend the surface.
		LocalVector<Vertex> vertices;
		// As the renderer has them, with their stride and where each array begins.
		PoolVector<uint8_t> buffer;
		uint32_t stride = 0;
		uint32_t offsets[Mesh::ARRAY_MAX] = {};
		bool transform_normals = false;
		bool transform_tangents = false;
		// Bones that stretch would turn them otherwise.
		bool ensure_correct_normals = false;
	};

	const Ref<ArrayMesh> mesh{ memnew(ArrayMesh) };
	LocalVector<Surface> surfaces;

	void _read_vertices(const Mesh *p_source, const Array &p_arrays, int p_surface);
	static void _bend(Surface &r_surface, const LocalVector<Transform> &p_bones);

public:
	// Whether the renderer needs it, or the project asks for it. The first answer counts for good.
	static bool is_enabled();

	// The materials are those that the surfaces are drawn with: they say what they need of the normals.
	SoftwareSkinning(const Ref<Mesh> &p_source, const Vector<Ref<Material>> &p_materials, bool p_transform_normals);

	Ref<Mesh> get_mesh() const { return mesh; }
	// Of the rendering server.
	void update(const RID &p_skeleton);
};
