/*
 * Turns the arrays that a derived class generates into the single surface of a mesh in the
 * rendering server. Nothing is generated until a getter needs the surface; `vertex_box` records
 * whether that has happened and holds the box found on the way. Changes before that are just
 * stored, while later ones make the surface again and emit the changed signal. A new material or
 * custom box goes to the server without new vertices.
 */
#include "scene/meshes/primitive_mesh.h"

#include "core/object/class_db.h"

// The class registry makes meshes, too, to look at their defaults, and may do so without servers.
PrimitiveMesh::PrimitiveMesh(PrimitiveType p_primitive_type) : primitive_type(p_primitive_type) {
	if (VisualServer *server = VisualServer::get_singleton()) {
		mesh = server->mesh_create();
	}
}

PrimitiveMesh::~PrimitiveMesh() {
	// The server may be gone before the last mesh is, and a mesh made without one has nothing to
	// free.
	if (VisualServer *server = VisualServer::get_singleton(); server && mesh.is_valid()) {
		server->free(mesh);
	}
}

std::optional<AABB> PrimitiveMesh::_make_surface() const {
	if (!mesh.is_valid()) {
		return std::nullopt;
	}
	Array arrays;
	arrays.resize(ARRAY_MAX);
	_generate_mesh_arrays(arrays);
	const PoolVector<Vector3> vertices = arrays[ARRAY_VERTEX];
	const int pc = vertices.size();
	// Leaves before the server is touched, so the surface that was there stays.
	FAIL_IF_V(pc == 0, std::nullopt);
	const PoolVector<Vector3>::Read r = vertices.read();
	// Starts at the first vertex with no size. A box that started at the origin would include that
	// point even if the mesh lies far from it.
	AABB aabb(r[0], Vector3());
	for (const Vector3 &vertex : r) {
		aabb.expand_to(vertex);
	}

	if (flip_faces) {
		PoolVector<Vector3> normals = arrays[ARRAY_NORMAL];
		PoolVector<int> indices = arrays[ARRAY_INDEX];
		if (!normals.empty() && !indices.empty()) {
			// Lighting has to turn together with the faces, so the normals are reversed, too.
			for (Vector3 &normal : normals.write()) {
				normal = -normal;
			}
			const PoolVector<int>::Write w = indices.write();
			for (int i = 0; i + 2 < indices.size(); i += 3) {
				// Swapping two corners reverses the direction around the triangle: (0, 1, 2)
				// becomes (1, 0, 2), which turns its front to the other side.
				SWAP(w[i], w[i + 1]);
			}
			// The vectors above are values of their own, so the changed ones have to be put back
			// before the server gets the arrays.
			arrays[ARRAY_NORMAL] = normals;
			arrays[ARRAY_INDEX] = indices;
		}
	}

	VisualServer *server = VisualServer::get_singleton();
	// The old surface must go first, so that the new one has index 0 again. Everything here relies
	// on that index. The material went with the old surface and is therefore set once more.
	server->mesh_clear(mesh);
	server->mesh_add_surface_from_arrays(mesh, VisualServer::PrimitiveType(primitive_type), arrays);
	server->mesh_surface_set_material(mesh, 0, material.is_valid() ? material->get_rid() : RID());
	return aabb;
}

void PrimitiveMesh::_update() const {
	if (vertex_box.renew([this] { return _make_surface(); })) {
		// Collision data derived from the old vertices must be dropped before listeners hear of
		// the change, or they could fetch it once more.
		drop_triangle_mesh_cache();
		const_cast<PrimitiveMesh *>(this)->emit_changed();
	}
}

AABB PrimitiveMesh::get_aabb() const {
	bool is_new = false;
	const AABB aabb = vertex_box.get([&] {
		const std::optional<AABB> made = _make_surface();
		is_new = made.has_value();
		return made;
	});
	// Emitted after `vertex_box` has its value, not from within the function that makes it,
	// because a listener may well ask for the box again.
	if (is_new) {
		const_cast<PrimitiveMesh *>(this)->emit_changed();
	}
	return aabb;
}

void PrimitiveMesh::_update_if_pending() const {
	if (!vertex_box.is_made()) {
		get_aabb();
	}
}

void PrimitiveMesh::_request_update() {
	// Before the first use there is nothing to replace: the surface will be made from whatever the
	// parameters are by then.
	if (vertex_box.is_made()) {
		_update();
	}
}

void PrimitiveMesh::_change_divisions(int &r_count, int p_value) {
	constexpr int64_t MAX_VERTICES = 1 << 22;
	// The new number is stored first because _get_vertex_count() takes no argument and works from
	// the members. If the result is over 4194304, the old number is put back and the surface stays
	// as it was.
	const int old_count = std::exchange(r_count, p_value);
	if (_get_vertex_count() > MAX_VERTICES) {
		r_count = old_count;
		FAIL_NOW("The mesh would have too many vertices.");
	}
	_request_update();
}

void PrimitiveMesh::set_material(const Ref<Material> &p_material) {
	if (material == p_material) {
		return;
	}
	material = p_material;
	// Without a surface there is nothing to set it on yet; _make_surface() passes the stored
	// material on later.
	if (vertex_box.is_made()) {
		VisualServer::get_singleton()->mesh_surface_set_material(mesh, 0, material.is_valid() ? material->get_rid() : RID());
		emit_changed();
	}
}

void PrimitiveMesh::set_custom_aabb(const AABB &p_aabb) {
	custom_aabb = p_aabb;
	VisualServer::get_singleton()->mesh_set_custom_aabb(mesh, custom_aabb);
	emit_changed();
}

RID PrimitiveMesh::get_rid() const {
	// Makes the surface first, so whoever draws with the returned handle doesn't get an empty
	// mesh.
	_update_if_pending();
	return mesh;
}

int PrimitiveMesh::get_surface_count() const {
	_update_if_pending();
	return 1;
}

int PrimitiveMesh::surface_get_array_len(int p_idx) const {
	FAIL_INDEX_V(p_idx, 1, -1);
	_update_if_pending();
	return VisualServer::get_singleton()->mesh_surface_get_array_len(mesh, 0);
}

int PrimitiveMesh::surface_get_array_index_len(int p_idx) const {
	FAIL_INDEX_V(p_idx, 1, -1);
	_update_if_pending();
	return VisualServer::get_singleton()->mesh_surface_get_array_index_len(mesh, 0);
}

Array PrimitiveMesh::surface_get_arrays(int p_surface) const {
	FAIL_INDEX_V(p_surface, 1, Array());
	_update_if_pending();
	return VisualServer::get_singleton()->mesh_surface_get_arrays(mesh, 0);
}

Array PrimitiveMesh::hvk_surface_get_arrays(int p_surface) const {
	FAIL_INDEX_V(p_surface, 1, Array());
	_update_if_pending();
	return VisualServer::get_singleton()->hvk_mesh_surface_get_arrays(mesh, 0);
}

Array PrimitiveMesh::surface_get_blend_shape_arrays(int p_surface) const {
	FAIL_INDEX_V(p_surface, 1, Array());
	// There are no blend shapes, so the list is empty for the valid index as well.
	_update_if_pending();
	return Array();
}

uint32_t PrimitiveMesh::surface_get_format(int p_idx) const {
	FAIL_INDEX_V(p_idx, 1, 0);
	_update_if_pending();
	return VisualServer::get_singleton()->mesh_surface_get_format(mesh, 0);
}

void PrimitiveMesh::surface_set_material(int p_idx, const Ref<Material> &p_material) {
	FAIL_INDEX(p_idx, 1);
	set_material(p_material);
}

Ref<Material> PrimitiveMesh::surface_get_material(int p_idx) const {
	FAIL_INDEX_V(p_idx, 1, Ref<Material>());
	return material;
}

void PrimitiveMesh::_bind_methods() {
	ClassDB::bind_method({ "_update" }, &PrimitiveMesh::_update);
	ClassDB::bind_method({ "set_material", "material" }, &PrimitiveMesh::set_material);
	ClassDB::bind_method({ "get_material" }, &PrimitiveMesh::get_material);
	ClassDB::bind_method({ "get_mesh_arrays" }, &PrimitiveMesh::get_mesh_arrays);
	ClassDB::bind_method({ "set_custom_aabb", "aabb" }, &PrimitiveMesh::set_custom_aabb);
	ClassDB::bind_method({ "get_custom_aabb" }, &PrimitiveMesh::get_custom_aabb);
	ClassDB::bind_method({ "set_flip_faces", "flip_faces" }, &PrimitiveMesh::set_flip_faces);
	ClassDB::bind_method({ "get_flip_faces" }, &PrimitiveMesh::get_flip_faces);

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "material", PROPERTY_HINT_RESOURCE_TYPE, "SpatialMaterial,ShaderMaterial", PROPERTY_USAGE_MARKED),
			"set_material", "get_material");
	BIND_PROPERTY(PropertyInfo(Variant::AABB, "custom_aabb", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_custom_aabb",
			"get_custom_aabb");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "flip_faces", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_MARKED), "set_flip_faces", "get_flip_faces");
}
