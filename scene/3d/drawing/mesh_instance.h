// Shows a mesh, with materials of its own for the surfaces that have one here, with weights for the mesh's blend shapes, and with an
// outline around it when somebody marks it. A skeleton that it finds by its path bends the mesh.
//
// Sources: mesh_instance.cpp, mesh_instance_children.cpp (what it makes of its mesh).
#pragma once

#include "core/containers/map.h"
#include "scene/3d/drawing/geometry_instance.h"
#include "scene/3d/skeletons/skin_reference.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/mesh.h"

#include <memory>

class SoftwareSkinning;

class MeshInstance : public GeometryInstance {
	OBJECT_CLASS(MeshInstance, GeometryInstance);

	struct BlendShapeTrack {
		int idx = 0;
		float value = 0;
	};

	Ref<Mesh> mesh;
	Ref<Skin> skin;
	// The same, or else what the skeleton made.
	Ref<Skin> skin_internal;
	Ref<SkinReference> skin_ref;
	NodePath skeleton_path{ ".." };
	// While the renderer can't bend the mesh.
	std::unique_ptr<SoftwareSkinning> software_skinning;
	bool transform_normals = true;
	// The skeleton has said where its bones are.
	bool are_bones_ready = false;
	// The skeleton whose updates reach `_update_skinning`; 0 for none.
	ObjectID followed_skeleton = 0;
	// By the name of the property.
	Map<StringName, BlendShapeTrack> blend_shape_tracks;
	// One for each surface. Without a mesh they wait for the next.
	Vector<Ref<Material>> materials;
	// Made for the first outline.
	Ref<SpatialMaterial> additional_material;
	Color additional_material_color{ 1, 1, 0, 1 };
	bool outline_disabled = false;

	void _mesh_changed();
	void _resolve_skeleton_path();
	// Settles what the instance draws, and who bends it.
	void _initialize_skinning(bool p_rebuilds);
	void _follow_skeleton();
	void _update_skinning();
	void _add_collision(const Ref<Shape> &p_shape);
	// Where a property "material/..." lies in `materials`; -1 for other names and beyond the end.
	int _get_material_index(const StringName &p_name) const;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	MeshInstance();
	~MeshInstance() override;

	virtual void set_mesh(const Ref<Mesh> &p_mesh);
	Ref<Mesh> get_mesh() const { return mesh; }

	void set_skin(const Ref<Skin> &p_skin);
	Ref<Skin> get_skin() const { return skin; }
	void set_skeleton_path(const NodePath &p_path);
	NodePath get_skeleton_path() { return skeleton_path; }
	// Without the renderer's help it costs less to leave the normals as they are.
	void set_software_skinning_transform_normals(bool p_enabled);
	bool is_software_skinning_transform_normals_enabled() const { return transform_normals; }

	int get_surface_material_count() const { return materials.size(); }
	void set_surface_material(int p_surface, const Ref<Material> &p_material);
	Ref<Material> get_surface_material(int p_surface) const;
	void set_material_override(const Ref<Material> &p_material) override;
	// What the surface is drawn with.
	Ref<Material> get_active_material(int p_surface) const;

	void set_outline_enabled(bool p_enabled);
	// Whether the outline stays as it is from now on.
	void set_outline_disabled(bool p_disabled) { outline_disabled = p_disabled; }
	void set_additional_material_color(const Color &p_color);
	void enable_outline(bool p_enable) override { set_outline_enabled(p_enable); }
	void set_outline_color(const Color &p_color) override { set_additional_material_color(p_color); }

	// What is created is a child below the node: a static body to collide with, or lines that show normals, tangents and binormals.
	void create_trimesh_collision();
	void create_convex_collision();
	void create_debug_tangents();

	AABB get_aabb() const override { return mesh.is_valid() ? mesh->get_aabb() : AABB(); }
	PoolVector<Face3> get_faces(uint32_t p_usage_flags) const override;
};
