/*
 * Mirrors a node into an instance of the rendering server. The constructor creates the instance
 * and the destructor frees it; in between, notifications pass on the world, visibility and
 * transform. `server_visible` ties them together: while it is false, movements aren't sent, and
 * `_sync_visibility` sends the current transform when the node is shown again.
 */
#include "scene/3d/visual_instance.h"

#include "core/object/class_db.h"
#include "scene/worlds/world.h"
#include "servers/visual/visual_server.h"

VisualInstance::VisualInstance() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		instance = server->instance_create();
		server->instance_attach_object_instance_id(instance, get_instance_id());
	}
	set_notify_transform(true);
}

VisualInstance::~VisualInstance() {
	// The server may be gone before the last nodes are, and without one at construction there is
	// no instance to free.
	if (VisualServer *server = VisualServer::get_singleton(); server && instance.is_valid()) {
		server->free(instance);
	}
}

void VisualInstance::_notification(int p_what) {
	VisualServer *server = VisualServer::get_singleton();
	switch (p_what) {
		case NOTIFICATION_ENTER_WORLD: {
			server->instance_set_scenario(instance, get_scenario_rid());
			_sync_visibility();
		} break;
		case NOTIFICATION_EXIT_WORLD:
			server->instance_set_scenario(instance, RID());
			server->instance_attach_skeleton(instance, RID());
			// Makes the next world entry count as a change from hidden to shown, so the transform
			// is sent afresh.
			server_visible = false;
			break;
		case NOTIFICATION_VISIBILITY_CHANGED: _sync_visibility(); break;
		case NOTIFICATION_TRANSFORM_CHANGED:
			if (server_visible) {
				server->instance_set_transform(instance, get_global_transform());
			}
			break;
	}
}

void VisualInstance::_sync_visibility() {
	if (!is_inside_tree()) {
		return;
	}
	const bool is_shown = _is_shown();
	// `exchange` stores the new state and gives back the old one, so the transform is sent only on
	// the way from hidden to shown. It goes out before the instance is made visible, which would
	// otherwise appear at its old place.
	if (!std::exchange(server_visible, is_shown) && is_shown) {
		VisualServer::get_singleton()->instance_set_transform(instance, get_global_transform());
	}
	VisualServer::get_singleton()->instance_set_visible(instance, is_shown);
}

void VisualInstance::set_base(const RID &p_base) {
	VisualServer::get_singleton()->instance_set_base(instance, p_base);
	base = p_base;
}

void VisualInstance::set_layer_mask(uint32_t p_mask) {
	layers = p_mask;
	VisualServer::get_singleton()->instance_set_layer_mask(instance, layers);
}

void VisualInstance::set_layer_mask_bit(int p_layer, bool p_enabled) {
	// Layers run from 0 to 31, since shifting a 32-bit value by 32 or more is undefined.
	FAIL_INDEX(p_layer, 32);
	// The shift binds tighter than `|`. With layers at 1, enabling layer 2 gives 1 | 4 = 5;
	// disabling layer 0 then leaves 4.
	set_layer_mask(p_enabled ? layers | 1u << p_layer : layers & ~(1u << p_layer));
}

bool VisualInstance::get_layer_mask_bit(int p_layer) const {
	FAIL_INDEX_V(p_layer, 32, false);
	return layers & 1u << p_layer;
}

void VisualInstance::_bind_methods() {
	ClassDB::bind_method({ "_get_visual_instance_rid" }, &VisualInstance::get_instance);
	ClassDB::bind_method({ "set_base", "base" }, &VisualInstance::set_base);
	ClassDB::bind_method({ "get_base" }, &VisualInstance::get_base);
	ClassDB::bind_method({ "get_instance" }, &VisualInstance::get_instance);
	ClassDB::bind_method({ "set_layer_mask", "mask" }, &VisualInstance::set_layer_mask);
	ClassDB::bind_method({ "get_layer_mask" }, &VisualInstance::get_layer_mask);
	ClassDB::bind_method({ "set_layer_mask_bit", "layer", "enabled" }, &VisualInstance::set_layer_mask_bit);
	ClassDB::bind_method({ "get_layer_mask_bit", "layer" }, &VisualInstance::get_layer_mask_bit);
	ClassDB::bind_method({ "get_transformed_aabb" }, &VisualInstance::get_transformed_aabb);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "layers", PROPERTY_HINT_LAYERS_3D_RENDER, "", PROPERTY_USAGE_MARKED), "set_layer_mask",
			"get_layer_mask");
}
