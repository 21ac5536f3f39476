// Whether an action of the project's input map is pressed.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// The editable half of the node. It holds the settings, while the instance it creates does the
// reading.
class QNRVisualScriptInputAction : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptInputAction, QNRVisualScriptNode);

public:
	// The numbers index the output labels and match the choices of the "mode" property, so a new
	// mode needs an entry in both and a case in the instance's step.
	enum Mode : int {
		MODE_PRESSED,
		MODE_RELEASED,
		MODE_JUST_PRESSED,
		MODE_JUST_RELEASED,
	};

private:
	StringName action_name;
	Mode mode = MODE_PRESSED;

protected:
	static void _bind_methods();

public:
	PropertyInfo get_output_value_port_info(int p_port) const override;
	// Includes the action name, so that several such nodes can be told apart.
	String get_caption() const override { return "Action " + String(action_name); }
	String get_category() const override { return "data"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_action_name(const StringName &p_name) { change_setting(this, action_name, p_name); }
	StringName get_action_name() const { return action_name; }
	void set_action_mode(Mode p_mode) { change_setting(this, mode, p_mode); }
	Mode get_action_mode() const { return mode; }
};
