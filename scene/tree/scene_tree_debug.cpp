/*
 * Supplies what debug shapes are drawn with: four colours, three materials and a mesh for contact
 * points. The colours are read from the project settings with every call. Materials and mesh are
 * built from them at the first request and then kept in the tree's fields, so a setting that
 * changes later doesn't reach what exists already.
 */
#include "core/base/patient_lock.h"
#include "core/engine/project_settings.h"
#include "scene/materials/spatial_material.h"
#include "scene/meshes/array_mesh.h"
#include "scene/tree/scene_tree.h"

Color SceneTree::get_collision_debug_color() const { return ProjectSettings::get_singleton()->get("debug/shapes/collision/shape_color"); }

Color SceneTree::get_contact_debug_color() const { return ProjectSettings::get_singleton()->get("debug/shapes/collision/contact_color"); }

Color SceneTree::get_navigation_debug_color() const {
	return ProjectSettings::get_singleton()->get("debug/shapes/navigation/geometry_color");
}

Color SceneTree::get_navigation_disabled_debug_color() const {
	return ProjectSettings::get_singleton()->get("debug/shapes/navigation/disabled_geometry_color");
}

static Ref<Material> make_debug_material(const Color &p_color) {
	const Ref<SpatialMaterial> material(memnew(SpatialMaterial));
	material->set_flag(SpatialMaterial::FLAG_UNSHADED, true);
	// Lets the alpha of the project's colour count.
	material->set_feature(SpatialMaterial::FEATURE_TRANSPARENT, true);
	material->set_flag(SpatialMaterial::FLAG_SRGB_VERTEX_COLOR, true);
	material->set_flag(SpatialMaterial::FLAG_ALBEDO_FROM_VERTEX_COLOR, true);
	material->set_albedo(p_color);
	return material;
}

// Threads ask, too, when they put together what is shown.
static Ref<Material> get_or_make(Ref<Material> &r_material, const Color &p_color) {
	// One lock serves all three materials. Without it, two threads that ask first could each build
	// one and end up with different materials.
	static const Mutex first_use;
	const PatientLock lock(first_use);
	if (r_material.is_null()) {
		r_material = make_debug_material(p_color);
	}
	return r_material;
}

Ref<Material> SceneTree::get_collision_debug_material() { return get_or_make(collision_debug_material, get_collision_debug_color()); }

Ref<Material> SceneTree::get_navigation_debug_material() { return get_or_make(navigation_debug_material, get_navigation_debug_color()); }

Ref<Material> SceneTree::get_navigation_disabled_debug_material() {
	return get_or_make(navigation_disabled_debug_material, get_navigation_disabled_debug_color());
}

Ref<ArrayMesh> SceneTree::get_contact_debug_mesh() {
	if (contact_debug_mesh.is_null()) {
		contact_debug_mesh = Ref<ArrayMesh>(memnew(ArrayMesh));
		constexpr float SIZE = 0.1f;
		Array arrays;
		arrays.resize(Mesh::ARRAY_MAX);
		arrays[Mesh::ARRAY_VERTEX] = PoolVector<Vector3>{ Vector3(-SIZE, 0, 0), Vector3(SIZE, 0, 0), Vector3(0, -SIZE, 0),
			Vector3(0, SIZE, 0), Vector3(0, 0, -SIZE), Vector3(0, 0, SIZE) };
		// Each triangle takes one end of each axis, which gives 2 * 2 * 2 = 8 faces: 0, 2, 4 joins
		// -x, -y and -z.
		arrays[Mesh::ARRAY_INDEX] = PoolVector<int>{ 0, 2, 4, 0, 3, 4, 1, 2, 4, 1, 3, 4, 0, 2, 5, 0, 3, 5, 1, 2, 5, 1, 3, 5 };
		contact_debug_mesh->add_surface_from_arrays(Mesh::PRIMITIVE_TRIANGLES, arrays);
		// Surface 0 exists only once the arrays have been added.
		contact_debug_mesh->surface_set_material(0, make_debug_material(get_contact_debug_color()));
	}
	return contact_debug_mesh;
}
