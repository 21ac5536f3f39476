// Tells what a mouse button does and what is under the pointer. With a target it looks at that alone, marks it, and lets the user drag
// it over the surfaces of the scene.
#pragma once

#include "modules/visual_script/task_flow/custom_node_base.h"

class QNRVisualScriptCustomNodeMouse : public HVKCustomNodeBase {
	OBJECT_CLASS(QNRVisualScriptCustomNodeMouse, QNRVisualScriptNode);

	// From the current scene: a collision object that is picked in place of the target, and moves with it.
	NodePath mouse_pick_area_path;
	// Whether what is dragged lies on what is behind it.
	bool mouse_adsorbent_mode = true;

protected:
	static void _bind_methods();
	bool _set(const StringName &p_name, const Variant &p_value);

public:
	int get_output_sequence_port_count() const override { return 5; }
	int get_input_value_port_count() const override { return 3; }
	int get_output_value_port_count() const override { return 4; }
	PropertyInfo get_input_value_port_info(int p_port) const override;
	PropertyInfo get_output_value_port_info(int p_port) const override;
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_mouse_pick_area_path(const NodePath &p_path) { mouse_pick_area_path = p_path; }
	NodePath get_mouse_pick_area_path() const { return mouse_pick_area_path; }
	void set_mouse_adsorbent_mode(bool p_enabled) { mouse_adsorbent_mode = p_enabled; }
	bool get_mouse_adsorbent_mode() const { return mouse_adsorbent_mode; }
};
