/*
 * Keeps meshes in plain memory: each mesh is a list of surfaces, and each surface holds its
 * vertex, index and blend shape bytes with its format, boxes and material. mesh_add_surface checks
 * the arrays, brings older vertex layouts to the current stride and appends a surface, while the
 * surface getters go through _find_surface and fall back to a default. Adding, removing and
 * clearing surfaces end in _mesh_changed, which also reaches the multimeshes that draw the mesh.
 * The blend shape count has to be set before the first surface, and materials are let go before
 * their surfaces are deleted.
 */
#include "core/math/half_float.h"
#include "servers/visual/rasterizer/rasterizer_storage_memory.h"
#include "servers/visual/rasterizer/storage_accessors.h"

#include <cstring>

// Materials are not handled here: mesh_clear calls _release_materials first, as that reads the
// material out of each surface. Clearing the list drops pointers that would otherwise dangle.
void RasterizerStorageMemory::Mesh::delete_surfaces() {
	for (Surface *surface : surfaces) {
		memdelete(surface);
	}
	surfaces.clear();
}

RID RasterizerStorageMemory::mesh_create() { return mesh_owner.make_rid(memnew(Mesh)); }

// Files may hold half positions of three numbers: each gets a fourth.
static PoolVector<uint8_t> _widen_positions(const PoolVector<uint8_t> &p_array, int p_vertex_count, int p_stride) {
	// p_stride is the new vertex size, so a vertex in p_array is two bytes shorter. With a stride
	// of 20, each 18 bytes become 6 of position, 2 for the fourth number and the 12 that followed.
	// The stride must be at least 8, or the length of the last copy would go below zero.
	constexpr int OLD_SIZE = 6;
	// This is 1.0 as a half float: sign 0, exponent bits 15, which is the bias, and an empty
	// mantissa.
	constexpr uint16_t ONE = 0x3C00;
	PoolVector<uint8_t> widened;
	FAIL_IF_V(widened.resize(p_vertex_count * p_stride) != OK, widened);
	const PoolVector<uint8_t>::Read read = p_array.read();
	const PoolVector<uint8_t>::Write write = widened.write();
	const uint8_t *from = read.ptr();
	uint8_t *to = write.ptr();
	for (int i = 0; i < p_vertex_count; ++i) {
		memcpy(to, from, OLD_SIZE);
		memcpy(to + OLD_SIZE, &ONE, sizeof(ONE));
		memcpy(to + OLD_SIZE + sizeof(ONE), from + OLD_SIZE, p_stride - OLD_SIZE - sizeof(ONE));
		from += p_stride - sizeof(ONE);
		to += p_stride;
	}
	return widened;
}

void RasterizerStorageMemory::mesh_add_surface(const RID &p_mesh, uint32_t p_format, VisualServer::PrimitiveType p_primitive,
		const Array &p_arrays, const PoolVector<uint8_t> &p_array, int p_vertex_count, const PoolVector<uint8_t> &p_index_array,
		int p_index_count, const AABB &p_aabb, const Vector<PoolVector<uint8_t>> &p_blend_shapes, const Vector<AABB> &p_bone_aabbs) {
	Mesh *mesh = mesh_owner.getornull(p_mesh);
	FAIL_IF(!mesh);
	// A surface brings one array for each blend shape of the mesh, so a mesh without shapes takes
	// only an empty list.
	FAIL_IF(p_blend_shapes.size() != mesh->blend_shape_count);
	VisualServer *server = VisualServer::get_singleton();
	if (!server->mesh_is_surface_valid(p_format, p_primitive, p_array, p_vertex_count, p_index_array, p_index_count, p_blend_shapes)) {
		return;
	}
	const int stride = server->mesh_surface_get_format_stride(p_format, p_vertex_count, p_index_count);
	// For 100 vertices and a stride of 20, 2000 bytes are kept as they are and any other size is
	// widened, so the check above must have let through only the two layouts. The product is taken
	// in 64 bits because it could overflow an int.
	const PoolVector<uint8_t> array =
			p_array.size() == int64_t(stride) * p_vertex_count ? p_array : _widen_positions(p_array, p_vertex_count, stride);

	Surface *surface = _create_surface();
	surface->mesh = mesh;
	surface->format = p_format;
	surface->primitive = p_primitive;
	surface->array_len = p_vertex_count;
	surface->index_array_len = p_index_count;
	// The size is that of the converted array, not of p_array, since mesh_surface_update_region
	// checks its range against it.
	surface->array_byte_size = array.size();
	surface->index_array_byte_size = p_index_array.size();
	surface->array = array;
	surface->index_array = p_index_array;
	surface->blend_shape_arrays = p_blend_shapes;
	surface->aabb = p_aabb;
	surface->skeleton_bone_aabb = p_bone_aabbs;
	mesh->surfaces.push_back(surface);
	_upload_surface(surface);
	_mesh_changed(mesh, true, true);
}

// Multimeshes of it look different too.
void RasterizerStorageMemory::_mesh_changed(Mesh *p_mesh, bool p_aabb, bool p_materials) {
	p_mesh->instance_change_notify(p_aabb, p_materials);
	for (const RID &rid : p_mesh->multimeshes) {
		// The result is used unchecked, so a multimesh has to leave this set before it is freed.
		MultiMesh *multimesh = multimesh_owner.getornull(rid);
		// Or-ing keeps a pending recomputation alive when a later change concerns materials alone.
		multimesh->dirty_aabb |= p_aabb;
		multimesh->instance_change_notify(p_aabb, p_materials);
	}
}

// Null stands for an unknown mesh as well as for an index out of range, so callers need just one
// test.
RasterizerStorageMemory::Surface *RasterizerStorageMemory::_find_surface(const RID &p_mesh, int p_surface) const {
	Mesh *mesh = mesh_owner.getornull(p_mesh);
	FAIL_IF_V(!mesh, nullptr);
	FAIL_INDEX_V(p_surface, mesh->surfaces.size(), nullptr);
	return mesh->surfaces[p_surface];
}

void RasterizerStorageMemory::mesh_set_blend_shape_count(const RID &p_mesh, int p_amount) {
	Mesh *mesh = mesh_owner.getornull(p_mesh);
	FAIL_IF(!mesh);
	// Surfaces already added were checked against the old count, so it can change only before the
	// first one or after mesh_clear.
	FAIL_IF(mesh->surfaces.size() != 0);
	FAIL_IF(p_amount < 0);
	mesh->blend_shape_count = p_amount;
	mesh->instance_change_notify(true, false);
}

// A new blend shape mode is stored without telling anyone, but a custom box goes through
// _mesh_changed, since multimeshes work out their bounds from it.
STORAGE_SETTER(mesh_set_blend_shape_mode, VisualServer::BlendShapeMode, mesh, blend_shape_mode, )
STORAGE_SETTER(mesh_set_custom_aabb, const AABB &, mesh, custom_aabb, _mesh_changed(mesh, true, false))

STORAGE_GETTER(int, mesh_get_blend_shape_count, const, mesh, blend_shape_count, 0)
STORAGE_GETTER(
		VisualServer::BlendShapeMode, mesh_get_blend_shape_mode, const, mesh, blend_shape_mode, VisualServer::BLEND_SHAPE_MODE_NORMALIZED)
STORAGE_GETTER(int, mesh_get_surface_count, const, mesh, surfaces.size(), 0)
STORAGE_GETTER(AABB, mesh_get_custom_aabb, const, mesh, custom_aabb, AABB())

#define SURFACE_GETTER(m_type, m_call, m_expression, m_default)                                                                            \
	m_type RasterizerStorageMemory::m_call(const RID &p_mesh, int p_surface) const {                                                       \
		const Surface *surface = _find_surface(p_mesh, p_surface);                                                                         \
		return surface ? m_expression : m_default;                                                                                         \
	}

SURFACE_GETTER(RID, mesh_surface_get_material, surface->material, RID())
SURFACE_GETTER(int, mesh_surface_get_array_len, surface->array_len, 0)
SURFACE_GETTER(int, mesh_surface_get_array_index_len, surface->index_array_len, 0)
SURFACE_GETTER(PoolVector<uint8_t>, mesh_surface_get_array, surface->array, PoolVector<uint8_t>())
SURFACE_GETTER(PoolVector<uint8_t>, mesh_surface_get_index_array, surface->index_array, PoolVector<uint8_t>())
// What surfaces were made from isn't kept.
SURFACE_GETTER(Array, hvk_mesh_surface_get_array, Array(), Array())
SURFACE_GETTER(uint32_t, mesh_surface_get_format, surface->format, 0)
SURFACE_GETTER(VisualServer::PrimitiveType, mesh_surface_get_primitive_type, surface->primitive, VisualServer::PRIMITIVE_MAX)
SURFACE_GETTER(AABB, mesh_surface_get_aabb, surface->aabb, AABB())
SURFACE_GETTER(Vector<PoolVector<uint8_t>>, mesh_surface_get_blend_shapes, surface->blend_shape_arrays, Vector<PoolVector<uint8_t>>())
SURFACE_GETTER(Vector<AABB>, mesh_surface_get_skeleton_aabb, surface->skeleton_bone_aabb, Vector<AABB>())

void RasterizerStorageMemory::mesh_surface_update_region(
		const RID &p_mesh, int p_surface, int p_offset, const PoolVector<uint8_t> &p_data) {
	Surface *surface = _find_surface(p_mesh, p_surface);
	if (!surface) {
		return;
	}
	// With 64 bits the sum below can't overflow. In an array of 100 bytes, 4 bytes at offset 96
	// still fit and 5 don't.
	const int64_t total_size = p_data.size();
	FAIL_IF(p_offset < 0 || p_offset + total_size > surface->array_byte_size);
	if (total_size > 0) {
		_upload_region(surface, p_offset, p_data);
	}
}

// The range isn't checked here: offset and size must already lie within the surface's array.
void RasterizerStorageMemory::_upload_region(Surface *p_surface, int p_offset, const PoolVector<uint8_t> &p_data) {
	memcpy(p_surface->array.write().ptr() + p_offset, p_data.read().ptr(), p_data.size());
}

void RasterizerStorageMemory::mesh_surface_set_material(const RID &p_mesh, int p_surface, const RID &p_material) {
	Surface *surface = _find_surface(p_mesh, p_surface);
	// Setting the same material again does nothing, which spares the instances a needless
	// notification.
	if (surface && surface->material != p_material) {
		_replace_material(p_mesh, surface->material, p_material);
		_mesh_changed(mesh_owner.getornull(p_mesh), false, true);
	}
}

void RasterizerStorageMemory::mesh_remove_surface(const RID &p_mesh, int p_surface) {
	Mesh *mesh = mesh_owner.getornull(p_mesh);
	FAIL_IF(!mesh);
	FAIL_INDEX(p_surface, mesh->surfaces.size());
	// This must come before the delete, as the material is read from the surface. Surfaces behind
	// the removed one move down: after removing 1 of 0 to 2, the old 2 is 1.
	_replace_material(p_mesh, mesh->surfaces[p_surface]->material, RID());
	memdelete(mesh->surfaces[p_surface]);
	mesh->surfaces.remove(p_surface);
	_mesh_changed(mesh, true, true);
}

void RasterizerStorageMemory::_release_materials(const RID &p_rid, Mesh *p_mesh) {
	for (int i = 0; i < p_mesh->surfaces.size(); ++i) {
		_replace_material(p_rid, p_mesh->surfaces[i]->material, RID());
	}
}

void RasterizerStorageMemory::mesh_clear(const RID &p_mesh) {
	Mesh *mesh = mesh_owner.getornull(p_mesh);
	FAIL_IF(!mesh);
	// Clearing an empty mesh notifies nobody. The blend shape count and custom box outlive the
	// surfaces.
	if (!mesh->surfaces.empty()) {
		_release_materials(p_mesh, mesh);
		mesh->delete_surfaces();
		_mesh_changed(mesh, true, true);
	}
}

// Around the boxes of its bones, each where the bone is.
AABB RasterizerStorageMemory::_get_skinned_aabb(const Surface &p_surface, const Skeleton *p_skeleton) {
	AABB bounds;
	bool is_empty = true;
	for (int bone = 0; bone < p_surface.skeleton_bone_aabb.size(); ++bone) {
		const AABB &box = p_surface.skeleton_bone_aabb[bone];
		// A negative size marks a bone without a box of its own. It still takes its place in the
		// list, as the position is the bone's number.
		if (box.size.x < 0 || box.size.y < 0 || box.size.z < 0) {
			continue;
		}
		const AABB moved = p_skeleton->get_transform(bone).xform(box);
		// The first box replaces the empty bounds instead of merging with them, which would pull
		// in the origin: boxes from 5 to 6 and 8 to 9 give 5 to 9, not 0 to 9.
		bounds = is_empty ? moved : bounds.merge(moved);
		is_empty = false;
	}
	return bounds;
}

AABB RasterizerStorageMemory::mesh_get_aabb(const RID &p_mesh, const RID &p_skeleton) const {
	const Mesh *mesh = mesh_owner.get(p_mesh);
	FAIL_IF_V(!mesh, AABB());
	// A default box means that none was set; any other overrides both surfaces and skeleton.
	if (mesh->custom_aabb != AABB()) {
		return mesh->custom_aabb;
	}
	const Skeleton *skeleton = skeleton_owner.getornull(p_skeleton);
	AABB bounds;
	for (int i = 0; i < mesh->surfaces.size(); ++i) {
		const Surface &surface = *mesh->surfaces[i];
		AABB surface_bounds = surface.aabb;
		// Bone boxes count only if the skeleton has bones, the vertices are bound to bones and
		// there are boxes. Otherwise the surface's own box is used.
		if (skeleton && skeleton->size > 0 && surface.format & VisualServer::ARRAY_FORMAT_BONES && !surface.skeleton_bone_aabb.empty()) {
			const int bs = surface.skeleton_bone_aabb.size();
			const int sbs = skeleton->size;
			// Every box needs a bone: 8 boxes on a skeleton of 4 would ask for the transforms of
			// bones 4 to 7.
			CONTINUE_IF(bs > sbs);
			surface_bounds = _get_skinned_aabb(surface, skeleton);
		}
		bounds = i == 0 ? surface_bounds : bounds.merge(surface_bounds);
	}
	return bounds;
}
