// A mesh made of arrays. Its vertices live in the rendering server alone, packed, and are unpacked for whoever asks; here is only what
// the server doesn't keep or can't tell quickly.
//
//	arrays.resize(Mesh::ARRAY_MAX);
//	arrays[Mesh::ARRAY_VERTEX] = PoolVector<Vector3>{ ... };
//	mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
//
// Blend shapes are named first: each surface then brings arrays for all of them. Sources: array_mesh.cpp, array_mesh_properties.cpp
// (how a mesh is stored).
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
