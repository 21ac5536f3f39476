/*
 * Gives the vertices of a mesh a place on a lightmap, through a callback that lays the triangles
 * out. The surfaces are gathered into one list of scaled triangles, and a digest of it looks for
 * an earlier answer in the caller's cache; the callback is asked only without a hit. The answer,
 * from either source, is checked as a whole before the old surfaces are removed. Then the surfaces
 * are built again from the vertices kept in `UnwrapInput`, with the new coordinates as their
 * second UV set.
 */
#include "core/crypto/crypto_core.h"
#include "core/text/print_string.h"
#include "scene/meshes/surface_tool.h"

#include <cfloat>
#include <cstring>

ArrayMesh::LightmapUnwrapCallback ArrayMesh::array_mesh_lightmap_unwrap_callback = nullptr;

// How an entry of the cache begins. Then come the old vertex of each new one, u and v of each, the number of indices, and these.
struct CacheEntry {
	// MD5 of the texel size and the gathered triangles. Colors, UVs and materials aren't in it, so
	// a mesh that differs only there finds the same entry.
	uint8_t digest[16];
	int size_x;
	int size_y;
	int vertex_count;
};

// What the unwrapper answers. Its arrays are its own, or lie in a cache.
struct Unwrapped {
	float *uvs = nullptr;
	int *vertices = nullptr;
	int vertex_count = 0;
	int *indices = nullptr;
	int index_count = 0;
	int size_x = 0;
	int size_y = 0;
	// True only when the callback has succeeded. After a hit the pointers lie inside the caller's
	// block and mustn't be freed. A copy of an owner would free the arrays twice, so pass it by
	// reference.
	bool is_owner = false;

	~Unwrapped() {
		if (is_owner) {
			free(uvs);
			free(vertices);
			free(indices);
		}
	}
};

// The header has 28 bytes, and each vertex takes three words of 4 bytes: its old number, u and v.
// So 4 vertices and 6 indices need 28 + (12 + 1 + 6) * 4 = 104 bytes. In 64 bits even the largest
// int counts don't overflow.
static constexpr int64_t get_entry_size(int64_t p_vertex_count, int64_t p_index_count) {
	return int64_t(sizeof(CacheEntry)) + (p_vertex_count * 3 + 1 + p_index_count) * 4;
}

// Looks for the digest among the cache's entries.
static bool find_in_cache(int *&r_cache_data, unsigned int &r_cache_size, const uint8_t *p_digest, Unwrapped &r_unwrapped) {
	if (r_cache_size < sizeof(int)) {
		return false;
	}
	uint8_t *at = reinterpret_cast<uint8_t *>(r_cache_data + 1), *const end = reinterpret_cast<uint8_t *>(r_cache_data) + r_cache_size;
	// An entry whose counts don't fit into the rest of the block ends the search as a miss, since
	// the start of the next one can't be known.
	for (int i = 0; i < r_cache_data[0]; ++i) {
		CacheEntry entry;
		FAIL_IF_V(end - at < get_entry_size(0, 0), false);
		memcpy(&entry, at, sizeof(entry));
		FAIL_IF_V(entry.vertex_count < 0 || end - at < get_entry_size(entry.vertex_count, 0), false);
		int *vertices = reinterpret_cast<int *>(at + sizeof(entry));
		int *index_count = vertices + size_t(entry.vertex_count) * 3;
		const int64_t size = get_entry_size(entry.vertex_count, *index_count);
		FAIL_IF_V(*index_count < 0 || end - at < size, false);
		if (memcmp(entry.digest, p_digest, sizeof(entry.digest)) == 0) {
			r_unwrapped.vertices = vertices;
			r_unwrapped.uvs = reinterpret_cast<float *>(vertices + entry.vertex_count);
			r_unwrapped.vertex_count = entry.vertex_count;
			r_unwrapped.indices = index_count + 1;
			r_unwrapped.index_count = *index_count;
			r_unwrapped.size_x = entry.size_x;
			r_unwrapped.size_y = entry.size_y;
			// Now the caller's pointer is at the entry, inside the block. Whoever frees the block
			// needs its start from elsewhere.
			r_cache_data = reinterpret_cast<int *>(at);
			r_cache_size = size;
			return true;
		}
		at += size;
	}
	return false;
}

// Writes one entry in the order in which `find_in_cache` reads it, without the count that begins a
// whole cache. Null when there is no memory.
static int *make_cache_entry(const uint8_t *p_digest, const Unwrapped &p_unwrapped) {
	CacheEntry entry{ {}, p_unwrapped.size_x, p_unwrapped.size_y, p_unwrapped.vertex_count };
	memcpy(entry.digest, p_digest, sizeof(entry.digest));
	uint8_t *const data = static_cast<uint8_t *>(Memory::alloc_static(get_entry_size(p_unwrapped.vertex_count, p_unwrapped.index_count)));
	FAIL_IF_V(!data, nullptr);
	uint8_t *at = data;
	const auto write = [&at](const void *p_from, size_t p_size) {
		// An empty answer may have null arrays, which `memcpy` doesn't allow even for zero bytes.
		if (p_size > 0) {
			memcpy(at, p_from, p_size);
		}
		at += p_size;
	};
	write(&entry, sizeof(entry));
	write(p_unwrapped.vertices, size_t(p_unwrapped.vertex_count) * 4);
	write(p_unwrapped.uvs, size_t(p_unwrapped.vertex_count) * 8);
	write(&p_unwrapped.index_count, 4);
	write(p_unwrapped.indices, size_t(p_unwrapped.index_count) * 4);
	return reinterpret_cast<int *>(data);
}

namespace {

// A mesh as it is given to the unwrapper: triangles of all surfaces, in lists that go on from surface to surface.
struct UnwrapInput {
	struct Surface {
		Ref<Material> material;
		LocalVector<SurfaceTool::Vertex> vertices;
		Mesh::PrimitiveType primitive;
		uint32_t format;
	};

	LocalVector<Surface> surfaces;
	LocalVector<float> vertices;
	LocalVector<float> normals;
	LocalVector<int> indices;
	// The surface of each triangle.
	LocalVector<int> face_materials;
	// The surface of each vertex, and its number there.
	LocalVector<Pair<int, int>> uv_indices;

	Error add_surface(Surface &&p_surface, const PoolVector<int> &p_indices, const Basis &p_scale);
	void get_digest(float p_texel_size, uint8_t *r_digest) const;
	// The vertices of the answer, with all that they had before, and their new place in the lightmap.
	LocalVector<Ref<SurfaceTool>> rebuild(const Unwrapped &p_unwrapped) const;
};

// Appends a surface, with its corners renumbered for the common list. After a surface of 100
// vertices, corner 5 of the next becomes 105, and `uv_indices[105]` is { 1, 5 }, the way back.
// Without indices, each three vertices in a row are a triangle.
Error UnwrapInput::add_surface(Surface &&p_surface, const PoolVector<int> &p_indices, const Basis &p_scale) {
	const int surface = int(surfaces.size());
	const int offset = int(uv_indices.size()), vc = int(p_surface.vertices.size());
	// Under an uneven scale normals need the inverse transpose. Scaled by 2 along x, a slope along
	// (1, -1) runs along (2, -1); its normal (1, 1) becomes (0.5, 1), still at a right angle.
	const Basis normal_basis = p_scale.inverse().transposed();
	for (int i = 0; i < vc; ++i) {
		const Vector3 vertex = p_scale.xform(p_surface.vertices[i].vertex);
		const Vector3 normal = normal_basis.xform(p_surface.vertices[i].normal).normalized();
		for (int axis = 0; axis < 3; ++axis) {
			vertices.push_back(vertex[axis]);
			normals.push_back(normal[axis]);
		}
		uv_indices.push_back({ surface, i });
	}
	const PoolVector<int>::Read r = p_indices.read();
	const int ic = p_indices.empty() ? vc : p_indices.size();
	for (int i = 0; i + 2 < ic; i += 3) {
		int corners[3];
		Vector3 p[3];
		for (int k = 0; k < 3; ++k) {
			corners[k] = p_indices.empty() ? i + k : r[i + k];
			FAIL_INDEX_V(corners[k], vc, ERR_INVALID_DATA);
			p[k] = p_scale.xform(p_surface.vertices[corners[k]].vertex);
		}
		// Corners nearer than about 0.00035 after scaling. Such a triangle isn't given to the
		// callback, and so it is missing from the rebuilt surface too.
		if (p[0].distance_squared_to(p[1]) < FLT_EPSILON || p[1].distance_squared_to(p[2]) < FLT_EPSILON ||
				p[2].distance_squared_to(p[0]) < FLT_EPSILON) {
			continue;
		}
		for (const int corner : corners) {
			indices.push_back(corner + offset);
		}
		face_materials.push_back(surface);
	}
	surfaces.push_back(std::move(p_surface));
	return OK;
}

// The scale needs no update of its own, as it is already in the vertices. With another order of
// updates, stored entries would no longer be found.
void UnwrapInput::get_digest(float p_texel_size, uint8_t *r_digest) const {
	CryptoCore::MD5Context context;
	context.start();
	context.update(reinterpret_cast<const uint8_t *>(&p_texel_size), sizeof(float));
	context.update(reinterpret_cast<const uint8_t *>(indices.ptr()), indices.size() * sizeof(int));
	context.update(reinterpret_cast<const uint8_t *>(face_materials.ptr()), face_materials.size() * sizeof(int));
	context.update(reinterpret_cast<const uint8_t *>(vertices.ptr()), vertices.size() * sizeof(float));
	context.update(reinterpret_cast<const uint8_t *>(normals.ptr()), normals.size() * sizeof(float));
	context.finish(r_digest);
}

// Each surface gets a tool, even when none of its triangles are left, so that the numbers of both
// lists agree. Each index adds a vertex of its own; the caller then runs `index` on the tools.
LocalVector<Ref<SurfaceTool>> UnwrapInput::rebuild(const Unwrapped &p_unwrapped) const {
	LocalVector<Ref<SurfaceTool>> surface_tools;
	for (const Surface &surface : surfaces) {
		const Ref<SurfaceTool> st(memnew(SurfaceTool));
		st->begin(Mesh::PRIMITIVE_TRIANGLES);
		st->set_material(surface.material);
		surface_tools.push_back(st);
	}
	for (int i = 0; i < p_unwrapped.index_count; ++i) {
		const int gen_vertex = p_unwrapped.indices[i];
		// From new vertex to old, then to its surface: if new vertex 7 comes from old vertex 105,
		// `uv_indices[105]` may lead to vertex 5 of surface 1, and the new place is in `uvs[14]`
		// and `uvs[15]`.
		const Pair<int, int> &source = uv_indices[p_unwrapped.vertices[gen_vertex]];
		const Surface &surface = surfaces[source.first];
		const SurfaceTool::Vertex &v = surface.vertices[source.second];
		SurfaceTool *st = surface_tools[source.first].ptr();
		if (surface.format & Mesh::ARRAY_FORMAT_COLOR) {
			st->add_color(v.color);
		}
		if (surface.format & Mesh::ARRAY_FORMAT_TEX_UV) {
			st->add_uv(v.uv);
		}
		st->add_normal(v.normal);
		if (surface.format & Mesh::ARRAY_FORMAT_TANGENT) {
			st->add_tangent(Plane(v.tangent, v.get_binormal_sign()));
		}
		if (surface.format & Mesh::ARRAY_FORMAT_BONES) {
			st->add_bones({ v.bones[0], v.bones[1], v.bones[2], v.bones[3] });
		}
		if (surface.format & Mesh::ARRAY_FORMAT_WEIGHTS) {
			st->add_weights({ v.weights[0], v.weights[1], v.weights[2], v.weights[3] });
		}
		st->add_uv2(Vector2(p_unwrapped.uvs[gen_vertex * 2], p_unwrapped.uvs[gen_vertex * 2 + 1]));
		// This closes the vertex with the attributes set above, so it comes last. The position is
		// the unscaled one; the scale served only the layout.
		st->add_vertex(v.vertex);
	}
	return surface_tools;
}

}

Error ArrayMesh::lightmap_unwrap(const Transform &p_transform, float p_texel_size) {
	int *cache_data = nullptr;
	unsigned int cache_size = 0;
	bool use_cache = false;
	return lightmap_unwrap_cached(cache_data, cache_size, use_cache, p_transform, p_texel_size);
}

Error ArrayMesh::lightmap_unwrap_cached(
		int *&r_cache_data, unsigned int &r_cache_size, bool &r_use_cache, const Transform &p_base_transform, float p_texel_size) {
	FAIL_IF_V(!array_mesh_lightmap_unwrap_callback, ERR_UNCONFIGURED);
	// The rebuilt surfaces get new vertices from the base arrays alone, so blend shapes would no
	// longer match them.
	FAIL_IF_V(blend_shapes.size() != 0, ERR_UNAVAILABLE, "Can't unwrap mesh with blend shapes.");

	// Only the size counts.
	const Basis &base = p_base_transform.basis;
	const Basis scale = Basis().scaled(Vector3(base.get_axis(0).length(), base.get_axis(1).length(), base.get_axis(2).length()));
	UnwrapInput input;
	for (int i = 0; i < get_surface_count(); ++i) {
		UnwrapInput::Surface s;
		s.primitive = surface_get_primitive_type(i);
		FAIL_IF_V(s.primitive != Mesh::PRIMITIVE_TRIANGLES, ERR_UNAVAILABLE, "Only triangles are supported for lightmap unwrap.");
		s.format = surface_get_format(i);
		FAIL_IF_V(!(s.format & ARRAY_FORMAT_NORMAL), ERR_UNAVAILABLE, "Normals are required for lightmap unwrap.");
		const Array arrays = surface_get_arrays(i);
		s.material = surface_get_material(i);
		s.vertices = SurfaceTool::vertices_from_arrays(arrays);
		if (const Error err = input.add_surface(std::move(s), arrays[ARRAY_INDEX], scale); err != OK) {
			return err;
		}
	}

	uint8_t digest[16];
	input.get_digest(p_texel_size, digest);
	Unwrapped unwrapped;
	if (!r_use_cache || !r_cache_data || !find_in_cache(r_cache_data, r_cache_size, digest, unwrapped)) {
		unwrapped.is_owner =
				array_mesh_lightmap_unwrap_callback(p_texel_size, input.vertices.ptr(), input.normals.ptr(), int(input.uv_indices.size()),
						input.indices.ptr(), input.face_materials.ptr(), int(input.indices.size()), &unwrapped.uvs, &unwrapped.vertices,
						&unwrapped.vertex_count, &unwrapped.indices, &unwrapped.index_count, &unwrapped.size_x, &unwrapped.size_y);
		if (!unwrapped.is_owner) {
			return ERR_CANT_CREATE;
		}
		FAIL_IF_V(unwrapped.vertex_count < 0 || unwrapped.index_count < 0, ERR_BUG);
		// Still true here means that no entry was found. The new entry replaces the caller's
		// pointer, so the caller must have kept its own to the old cache. Without memory for the
		// entry the size is 0, and the unwrapping goes on.
		if (r_use_cache) {
			r_cache_data = make_cache_entry(digest, unwrapped);
			r_cache_size = r_cache_data ? get_entry_size(unwrapped.vertex_count, unwrapped.index_count) : 0;
			r_use_cache = false;
		}
	}

	// All of the answer, before anything is lost.
	const LocalVector<Pair<int, int>> &uv_indices = input.uv_indices;
	const int *gen_vertices = unwrapped.vertices, *gen_indices = unwrapped.indices;
	FAIL_IF_V(unwrapped.index_count % 3 != 0, ERR_BUG);
	for (int i = 0; i < unwrapped.index_count; i += 3) {
		for (int j = i; j < i + 3; ++j) {
			FAIL_INDEX_V(gen_indices[j], unwrapped.vertex_count, ERR_BUG);
			FAIL_INDEX_V(gen_vertices[gen_indices[j]], (int)uv_indices.size(), ERR_BUG);
		}
		// `rebuild` picks the tool by each corner alone, so a triangle across two surfaces would
		// leave incomplete triangles in both.
		FAIL_IF_V(uv_indices[gen_vertices[gen_indices[i + 0]]].first != uv_indices[gen_vertices[gen_indices[i + 1]]].first ||
						uv_indices[gen_vertices[gen_indices[i + 0]]].first != uv_indices[gen_vertices[gen_indices[i + 2]]].first,
				ERR_BUG);
	}

	// The vertices, formats and materials are in `input` by now, and from here on no step returns
	// an error.
	while (!surfaces.empty()) {
		surface_remove(0);
	}
	print_verbose("Mesh: Gen indices: " + itos(unwrapped.index_count));
	const LocalVector<Ref<SurfaceTool>> surface_tools = input.rebuild(unwrapped);
	for (uint32_t i = 0; i < surface_tools.size(); ++i) {
		surface_tools[i]->index();
		surface_tools[i]->commit(Ref<ArrayMesh>(this), input.surfaces[i].format);
	}
	set_lightmap_size_hint(Size2(unwrapped.size_x, unwrapped.size_y));
	return OK;
}
