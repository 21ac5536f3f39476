// A mesh made of arrays. Its vertices live in the rendering server alone, packed, and are unpacked for whoever asks; here is only what
// the server doesn't keep or can't tell quickly.
//
//	arrays.resize(Mesh::ARRAY_MAX);
//	arrays[Mesh::ARRAY_VERTEX] = PoolVector<Vector3>{ ... };
//	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
//
// Blend shapes are named first: each surface then brings arrays for all of them. Sources: array_mesh.cpp, array_mesh_properties.cpp
// (how a mesh is stored), array_mesh_lightmap.cpp.
#pragma once

#include "scene/meshes/mesh.h"

class ArrayMesh : public Mesh {
	OBJECT_CLASS(ArrayMesh, Mesh);
	RESOURCE_EXTENSION("mesh");

	struct Surface {
		String name;
		AABB aabb;
		Ref<Material> material;
		bool is_2d = false;
	};

	// One for each of the server's.
	Vector<Surface> surfaces;
	// As long as this object lives; empty only without a rendering server.
	RID mesh;
	// Around all surfaces.
	AABB aabb;
	// The server hears of it when it is set.
	BlendShapeMode blend_shape_mode = BLEND_SHAPE_MODE_RELATIVE;
	Vector<StringName> blend_shapes;
	// All zero when the surfaces decide.
	AABB custom_aabb;

	void rebuild_aabb();
	void _record_surface(const AABB &p_aabb, bool p_is_2d);
	Dictionary _get_stored_surface(int p_idx) const;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

	// For meshes that can make their surfaces again.
	virtual bool hides_stored_form() const { return false; }

public:
	// Lays the triangles out side by side on a texture for baked light. It gets the size of a texel; x, y, z of each position and normal,
	// and the number of vertices; three corners for each triangle, its surface, and the number of corners. It answers u and v for each new
	// vertex, the old vertex that it comes from, and their number; three new corners for each triangle, and their number; the size of the
	// texture. The three arrays come from `malloc`.
	using LightmapUnwrapCallback = bool (*)(float p_texel_size, const float *p_vertices, const float *p_normals, int p_vertex_count,
			const int *p_indices, const int *p_face_materials, int p_index_count, float **r_uv, int **r_vertex, int *r_vertex_count,
			int **r_index, int *r_index_count, int *r_size_hint_x, int *r_size_hint_y);
	// Null unless somebody brings one.
	static LightmapUnwrapCallback array_mesh_lightmap_unwrap_callback;

	static constexpr int NO_INDEX_ARRAY = VisualServer::NO_INDEX_ARRAY;
	static constexpr int ARRAY_WEIGHTS_SIZE = VisualServer::ARRAY_WEIGHTS_SIZE;

	ArrayMesh();
	~ArrayMesh() override;

	RID get_rid() const override { return mesh; }
	void reload_from_path() override;

	// Each blend shape brings arrays like those of the surface, without indices. Nothing is added when the arrays are no good.
	void add_surface_from_arrays(PrimitiveType p_primitive, const Array &p_arrays, const Array &p_blend_shapes = Array(),
			uint32_t p_compress_flags = ARRAY_COMPRESS_DEFAULT);
	void surface_remove(int p_surf_idx);
	// Writes over the packed vertices, from a byte on.
	void surface_update_region(int p_surf_idx, int p_offset, const PoolVector<uint8_t> &p_data);
	// -1 when there is none.
	int surface_find_by_name(const String &p_name) const;
	void surface_set_name(int p_surf_idx, const String &p_name);
	String surface_get_name(int p_surf_idx) const;

	// Before the first surface. A name that is taken gets a number.
	void add_blend_shape(const StringName &p_name);
	void clear_blend_shapes();
	void set_blend_shape_mode(BlendShapeMode p_mode);
	BlendShapeMode get_blend_shape_mode() const { return blend_shape_mode; }

	// What counts for the renderer in place of the surfaces' own boxes.
	void set_custom_aabb(const AABB &p_aabb);
	AABB get_custom_aabb() const { return custom_aabb; }

	// Makes all surfaces anew, with tangents. They lose their names.
	void regen_normalmaps();
	// Gives all vertices a place on a texture for baked light. After an error the mesh is as before.
	Error lightmap_unwrap(const Transform &p_transform, float p_texel_size);
	// The cache has a count and then the entries, each as this call makes it. With `r_use_cache` an entry for the same triangles spares the
	// work, and `r_cache_data` points to it afterwards; otherwise `r_use_cache` becomes false, and there is a new entry, which belongs to
	// the caller (`Memory::free_static`). Sizes are in bytes.
	Error lightmap_unwrap_cached(
			int *&r_cache_data, unsigned int &r_cache_size, bool &r_use_cache, const Transform &p_base_transform, float p_texel_size);

	int get_surface_count() const override { return surfaces.size(); }
	int surface_get_array_len(int p_surf_idx) const override;
	int surface_get_array_index_len(int p_surf_idx) const override;
	Array surface_get_arrays(int p_surf_idx) const override;
	Array hvk_surface_get_arrays(int p_surf_idx) const override;
	Array surface_get_blend_shape_arrays(int p_surf_idx) const override;
	uint32_t surface_get_format(int p_surf_idx) const override;
	PrimitiveType surface_get_primitive_type(int p_surf_idx) const override;
	void surface_set_material(int p_surf_idx, const Ref<Material> &p_material) override;
	Ref<Material> surface_get_material(int p_surf_idx) const override;
	int get_blend_shape_count() const override { return blend_shapes.size(); }
	StringName get_blend_shape_name(int p_index) const override;
	AABB get_aabb() const override { return aabb; }
};
