/*
 * Keeps a `MultiMesh` with the texture and normal map for its copies and passes them to
 * `draw_multimesh` whenever the node draws. The setters store their value and ask for a redraw,
 * which is needed because the draw command names the objects that were set at that time. Without a
 * `MultiMesh` nothing is drawn.
 */
#include "scene/2d/drawing/multimesh_instance_2d.h"

#include "core/object/class_db.h"

void MultiMeshInstance2D::_notification(int p_what) {
	if (p_what == NOTIFICATION_DRAW && multimesh.is_valid()) {
		draw_multimesh(multimesh, texture, normal_map);
	}
}

void MultiMeshInstance2D::set_multimesh(const Ref<MultiMesh> &p_multimesh) {
	multimesh = p_multimesh;
	update();
}

// Only another texture counts as a change. It is stored before the signal goes out, so that a
// listener that calls `get_texture` gets the new one.
void MultiMeshInstance2D::set_texture(const Ref<Texture> &p_texture) {
	if (p_texture != texture) {
		texture = p_texture;
		update();
		emit_signal("texture_changed");
	}
}

void MultiMeshInstance2D::set_normal_map(const Ref<Texture> &p_normal_map) {
	normal_map = p_normal_map;
	update();
}

void MultiMeshInstance2D::_bind_methods() {
	ClassDB::bind_method({ "set_multimesh", "multimesh" }, &MultiMeshInstance2D::set_multimesh);
	ClassDB::bind_method({ "get_multimesh" }, &MultiMeshInstance2D::get_multimesh);
	ClassDB::bind_method({ "set_texture", "texture" }, &MultiMeshInstance2D::set_texture);
	ClassDB::bind_method({ "get_texture" }, &MultiMeshInstance2D::get_texture);
	ClassDB::bind_method({ "set_normal_map", "normal_map" }, &MultiMeshInstance2D::set_normal_map);
	ClassDB::bind_method({ "get_normal_map" }, &MultiMeshInstance2D::get_normal_map);

	BIND_SIGNAL(MethodInfo("texture_changed"));

	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "multimesh", PROPERTY_HINT_RESOURCE_TYPE, "MultiMesh"), "set_multimesh", "get_multimesh");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "texture", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_texture", "get_texture");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "normal_map", PROPERTY_HINT_RESOURCE_TYPE, "Texture"), "set_normal_map", "get_normal_map");
}
