/*
 * Describes the ports and settings of the mouse node to the editor and makes the instance that
 * does the work in each step. The instance keeps a pointer to this node and reads the pick area's
 * path and the adsorbent mode through it while running, so a changed setting takes effect at the
 * next step.
 */
#include "modules/visual_script/task_flow/mouse_node.h"

#include "modules/visual_script/task_flow/mouse_steps.h"

using Mouse = QNRVisualScriptCustomNodeMouse;

VisualScriptNodeInstance *Mouse::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(HVKVisualScriptNodeInstanceCustomMouse(this, p_instance));
}

PropertyInfo Mouse::get_input_value_port_info(int p_port) const {
	switch (p_port) {
		// The buttons: left, right, middle.
		case 0: return PropertyInfo(Variant::INT, "", PROPERTY_HINT_ENUM, ",,");
		// The target, which may be left empty unless dragging is on.
		case 1: return PropertyInfo(Variant::OBJECT, "");
		// Whether the target may be dragged.
		case 2: return PropertyInfo(Variant::BOOL, "");
		default: return PropertyInfo();
	}
}

PropertyInfo Mouse::get_output_value_port_info(int p_port) const {
	// In the order in which `mouse_handle_func` fills them: button down, turn of the wheel,
	// pointer position, object under the pointer.
	static constexpr Variant::Type TYPES[] = { Variant::BOOL, Variant::INT, Variant::VECTOR2, Variant::OBJECT };
	return p_port >= 0 && p_port < 4 ? PropertyInfo(TYPES[p_port], "") : PropertyInfo();
}

// As older files have it.
bool Mouse::_set(const StringName &p_name, const Variant &p_value) {
	// The old name leads to the same path; false leaves any other name to be handled elsewhere.
	if (p_name != "Mouse_PickupCollsionArea") {
		return false;
	}
	mouse_pick_area_path = p_value;
	return true;
}

void Mouse::_bind_methods() {
	ClassDB::bind_method({ "set_mouse_pick_area_path", "path" }, &Mouse::set_mouse_pick_area_path);
	ClassDB::bind_method({ "get_mouse_pick_area_path" }, &Mouse::get_mouse_pick_area_path);
	ClassDB::bind_method({ "set_mouse_adsorbent_mode", "enabled" }, &Mouse::set_mouse_adsorbent_mode);
	ClassDB::bind_method({ "get_mouse_adsorbent_mode" }, &Mouse::get_mouse_adsorbent_mode);
	BIND_PROPERTY(
			PropertyInfo(Variant::NODE_PATH, "Mouse Pickup Collsion Area", PropertyHint(VISUAL_SCRIPT_HINT_NODE_PATH), "CollisionObject"),
			"set_mouse_pick_area_path", "get_mouse_pick_area_path");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "Mouse Adsorbent", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_EDITOR), "set_mouse_adsorbent_mode",
			"get_mouse_adsorbent_mode");
}
