// A mesh of one surface that is made from a few numbers. The vertices live in the rendering server alone. They are made when somebody
// first asks for them, and from then on again with each change.
#pragma once

#include "core/base/first_use.h"
#include "scene/materials/material.h"
#include "scene/meshes/mesh.h"

class PrimitiveMesh : public Mesh {
	OBJECT_CLASS(PrimitiveMesh, Mesh);

	// As long as this object lives; empty only without a rendering server.
	RID mesh;
	// That of the vertices, which are made with it.
	mutable FirstUse<AABB> vertex_box;
	// All zero when the vertices decide.
	AABB custom_aabb;
	Ref<Material> material;
	bool flip_faces = false;
	const PrimitiveType primitive_type;

	// Returns the vertices' box; nothing when there is nothing to show.
	std::optional<AABB> _make_surface() const;
	void _update() const;
	void _update_if_pending() const;

protected:
	static void _bind_methods();

	explicit PrimitiveMesh(PrimitiveType p_primitive_type = PRIMITIVE_TRIANGLES);

	// Fills what the surface has, at least its vertices.
	virtual void _generate_mesh_arrays(Array &r_arrays) const = 0;
	virtual int64_t _get_vertex_count() const = 0;
	void _request_update();
	// What setters do.
	template <typename T>
	void _change(T &r_parameter, const T &p_value) {
		r_parameter = p_value;
		_request_update();
	}
	// Refuses numbers that would make too many vertices.
	void _change_divisions(int &r_count, int p_value);

public:
	~PrimitiveMesh() override;

	RID get_rid() const override;
	void set_material(const Ref<Material> &p_material);
	Ref<Material> get_material() const { return material; }
	Array get_mesh_arrays() const { return surface_get_arrays(0); }
	// What counts for the renderer in place of the vertices' box.
	void set_custom_aabb(const AABB &p_aabb);
	AABB get_custom_aabb() const { return custom_aabb; }
	// To be seen from inside. Only surfaces with indices turn.
	void set_flip_faces(bool p_flip_faces) { _change(flip_faces, p_flip_faces); }
	bool get_flip_faces() const { return flip_faces; }

	int get_surface_count() const override;
	int surface_get_array_len(int p_idx) const override;
	int surface_get_array_index_len(int p_idx) const override;
	Array surface_get_arrays(int p_surface) const override;
	Array hvk_surface_get_arrays(int p_surface) const override;
	Array surface_get_blend_shape_arrays(int p_surface) const override;
	uint32_t surface_get_format(int p_idx) const override;
	PrimitiveType surface_get_primitive_type(int p_idx) const override { return primitive_type; }
	void surface_set_material(int p_idx, const Ref<Material> &p_material) override;
	Ref<Material> surface_get_material(int p_idx) const override;
	int get_blend_shape_count() const override { return 0; }
	StringName get_blend_shape_name(int p_index) const override { return StringName(); }
	AABB get_aabb() const override;
};
