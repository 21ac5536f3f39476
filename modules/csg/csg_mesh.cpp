/*
 * Copies the triangle surfaces of a mesh into four flat arrays, with positions and texture
 * coordinates for each corner, smoothness and material for each triangle, and has the brush built
 * from them. `set_mesh` moves the connection to the "changed" signal from the old mesh to the new
 * one, so that a change there marks the node dirty. Without a mesh or usable triangles the result
 * is an empty solid, not null.
 */
#include "modules/csg/csg_mesh.h"

#include "core/object/object_guard.h"
#include "scene/tree/scene_string_names.h"

void CSGMesh::set_mesh(const Ref<Mesh> &p_mesh) {
	// A mesh that is made on demand emits "changed" then, which must not happen while solids are built.
	const ObjectGuard guard(this);
	if (p_mesh.is_valid()) {
		p_mesh->get_surface_count();
	}
	// A listener to that signal may have freed this node, which the guard tells. The same mesh set
	// again needs no new build.
	if (!guard || mesh == p_mesh) {
		return;
	}
	const SceneStringNames *names = SceneStringNames::get_singleton();
	if (mesh.is_valid()) {
		mesh->disconnect(names->changed, this, names->_mesh_changed);
	}
	mesh = p_mesh;
	if (mesh.is_valid()) {
		mesh->connect(names->changed, this, names->_mesh_changed);
	}
	_mark_dirty();
}

void CSGMesh::set_material(const Ref<Material> &p_material) {
	if (get_material() != p_material) {
		CSGPrimitive::set_material(p_material);
	}
}

std::unique_ptr<CSGBrush> CSGMesh::_build_brush() {
	auto empty = std::make_unique<CSGBrush>();
	if (mesh.is_null()) {
		return empty;
	}
	PoolVector<Vector3> vertices;
	PoolVector<Vector2> uvs;
	PoolVector<bool> smooth;
	PoolVector<Ref<Material>> materials;
	const Ref<Material> own_material = get_material();
	for (int i = 0; i < mesh->get_surface_count(); ++i) {
		if (mesh->surface_get_primitive_type(i) != Mesh::PRIMITIVE_TRIANGLES) {
			continue;
		}
		const Array arrays = mesh->surface_get_arrays(i);
		if (arrays.size() == 0) {
			// One surface without arrays gives up the whole solid, with all that was read from
			// earlier surfaces, and the node is marked dirty again.
			_mark_dirty();
			FAIL_IF_V(arrays.size() == 0, empty);
		}
		const PoolVector<Vector3> surface_vertices = arrays[Mesh::ARRAY_VERTEX], surface_normals = arrays[Mesh::ARRAY_NORMAL];
		const PoolVector<Vector2> surface_uvs = arrays[Mesh::ARRAY_TEX_UV];
		const PoolVector<int> surface_indices = arrays[Mesh::ARRAY_INDEX];
		const int vertex_count = surface_vertices.size();
		// A rest that makes no triangle counts for nothing.
		const int from = vertices.size(), count = (surface_indices.empty() ? vertex_count : surface_indices.size()) / 3 * 3;
		if (vertex_count == 0 || count == 0) {
			continue;
		}
		// The arrays grow before the Write handles are taken, and those end with each pass, since
		// a PoolVector can't be resized while it is held. After a surface of 36 corners, one of 8
		// has `from` 36 and `count` 6, which makes 14 triangles.
		vertices.resize(from + count);
		uvs.resize(from + count);
		smooth.resize((from + count) / 3);
		materials.resize((from + count) / 3);
		const PoolVector<Vector3>::Read old_vertices = surface_vertices.read(), old_normals = surface_normals.read();
		const PoolVector<Vector2>::Read old_uvs = surface_uvs.read();
		const PoolVector<int>::Read indices = surface_indices.read();
		const PoolVector<Vector3>::Write new_vertices = vertices.write();
		const PoolVector<Vector2>::Write new_uvs = uvs.write();
		const PoolVector<bool>::Write new_smooth = smooth.write();
		const PoolVector<Ref<Material>>::Write new_materials = materials.write();
		const Ref<Material> material = own_material.is_valid() ? own_material : mesh->surface_get_material(i);
		for (int j = 0; j < count; j += 3) {
			Vector3 normals[3];
			for (int k = 0; k < 3; ++k) {
				const int index = surface_indices.empty() ? j + k : indices[j + k];
				// A bad index doesn't drop the triangle, as its places are already counted: the
				// corner falls on the origin. UV or normal arrays that are too short give zeros.
				const bool is_valid = index >= 0 && index < vertex_count;
				new_vertices[from + j + k] = is_valid ? old_vertices[index] : Vector3();
				new_uvs[from + j + k] = is_valid && index < old_uvs.size() ? old_uvs[index] : Vector2();
				normals[k] = is_valid && index < old_normals.size() ? old_normals[index] : Vector3();
			}
			// Flat only if all three normals agree. Missing normals are all zero, so they agree
			// and the triangle is flat.
			new_smooth[(from + j) / 3] =
					!(normals[1].distance_to(normals[0]) < CMP_EPSILON && normals[2].distance_to(normals[0]) < CMP_EPSILON);
			new_materials[(from + j) / 3] = material;
		}
	}
	// The move is needed: from a plain `empty` the conditional would make a copy, which a
	// unique_ptr forbids.
	return vertices.empty() ? std::move(empty) : _build_brush_from_arrays(vertices, uvs, smooth, materials);
}

void CSGMesh::_bind_methods() {
	ClassDB::bind_method({ "set_mesh", "mesh" }, &CSGMesh::set_mesh);
	ClassDB::bind_method({ "get_mesh" }, &CSGMesh::get_mesh);
	ClassDB::bind_method({ "_mesh_changed" }, &CSGMesh::_mesh_changed);
	_bind_material_methods<CSGMesh>();

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh"), "set_mesh", "get_mesh");
	BIND_PROPERTY(_get_material_info(), "set_material", "get_material");
}
