/*
 * Keeps a mesh with a texture and a normal map and gives them to `draw_mesh` whenever the node
 * draws. The setters only store and ask for a redraw, so a change shows with the next draw.
 * Without a mesh nothing is drawn, whatever the textures are.
 */
#include "scene/2d/drawing/mesh_instance_2d.h"

#include "core/object/class_db.h"

void MeshInstance2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW && mesh.is_valid()) {
		draw_mesh(mesh, texture, normal_map);
	}
}

void MeshInstance2D::set_mesh(const Ref<Mesh> &p_mesh) {
	mesh = p_mesh;
	update();
}

// Setting the same texture again neither redraws nor sends the signal. The signal comes after the
// texture is stored, so that those who hear it already get the new one.
void MeshInstance2D::set_texture(const Ref<Texture> &p_texture) {
	if (p_texture != texture) {
		texture = p_texture;
		update();
		emit_signal("texture_changed");
	}
}

void MeshInstance2D::set_normal_map(const Ref<Texture> &p_normal_map) {
	normal_map = p_normal_map;
	update();
}

void MeshInstance2D::_bind_methods() {
	ClassDB::bind_method({ "set_mesh", "mesh" }, &MeshInstance2D::set_mesh);
	ClassDB::bind_method({ "get_mesh" }, &MeshInstance2D::get_mesh);
	ClassDB::bind_method({ "set_texture", "texture" }, &MeshInstance2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &MeshInstance2D::get_texture);
	ClassDB::bind_method({ "set_normal_map", "normal_map" }, &MeshInstance2D::set_normal_map);
	ClassDB::bind_method({ "get_normal_map" }, &MeshInstance2D::get_normal_map);

	BIND_SIGNAL(MethodInfo("texture_changed"));

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh"), "set_mesh", "get_mesh");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "normal_map", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_normal_map", "get_normal_map");
}
