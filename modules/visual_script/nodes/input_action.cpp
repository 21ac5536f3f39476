/*
 * Reads the state of one input action and hands it to a visual script as a bool. The node keeps an
 * action name and a mode, and create_node_instance copies both into a runtime instance. Each step
 * of that instance asks the Input singleton and writes the answer to output 0. The remaining
 * methods describe the node to an editor: the label of its output, the actions to choose from and
 * the bound properties.
 */
#include "modules/visual_script/nodes/input_action.h"

#include "core/engine/project_settings.h"
#include "core/input/input.h"

class VisualScriptNodeInstanceInputAction : public VisualScriptNodeInstance {
public:
	StringName action_name;
	QNRVisualScriptInputAction::Mode mode;

	int step(const Variant **, Variant **p_outputs, StartMode, Variant *, Variant::CallError &, String &) override {
		const Input *input = Input::get_singleton();
		switch (mode) {
			case QNRVisualScriptInputAction::MODE_PRESSED: *p_outputs[0] = input->is_action_pressed(action_name); break;
			// True for as long as the action is not held, so also before its first press, unlike
			// MODE_JUST_RELEASED.
			case QNRVisualScriptInputAction::MODE_RELEASED: *p_outputs[0] = !input->is_action_pressed(action_name); break;
			case QNRVisualScriptInputAction::MODE_JUST_PRESSED: *p_outputs[0] = input->is_action_just_pressed(action_name); break;
			case QNRVisualScriptInputAction::MODE_JUST_RELEASED: *p_outputs[0] = input->is_action_just_released(action_name); break;
		}
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptInputAction::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceInputAction *instance = memnew(VisualScriptNodeInstanceInputAction);
	// The instance gets its own copies, so a later change of the node's settings does not reach
	// it.
	instance->action_name = action_name;
	instance->mode = mode;
	return instance;
}

PropertyInfo QNRVisualScriptInputAction::get_output_value_port_info(int p_port) const {
	static constexpr const char *NAMES[] = { "pressed", "not pressed", "just pressed", "just released" };
	// The mode is checked first because it indexes NAMES. A value outside the four gives an empty
	// label.
	return PropertyInfo(Variant::BOOL, mode >= MODE_PRESSED && mode <= MODE_JUST_RELEASED ? NAMES[mode] : "");
}

void QNRVisualScriptInputAction::validate_property_info(PropertyInfo &r_property) const {
	if (r_property.name != "action") {
		return;
	}
	List<PropertyInfo> settings;
	ProjectSettings::get_singleton()->get_property_list(&settings);
	Vector<String> actions;
	for (const PropertyInfo &setting : settings) {
		if (setting.name.begins_with("input/")) {
			// Cuts off the six characters of "input/", so the setting "input/jump" is offered as
			// "jump".
			actions.push_back(setting.name.substr(6, setting.name.length()));
		}
	}
	actions.sort();
	r_property.hint = PROPERTY_HINT_ENUM;
	r_property.hint_string = String(",").join(actions);
}

void QNRVisualScriptInputAction::_bind_methods() {
	ClassDB::bind_method({ "set_action_name", "name" }, &QNRVisualScriptInputAction::set_action_name);
	ClassDB::bind_method({ "get_action_name" }, &QNRVisualScriptInputAction::get_action_name);
	ClassDB::bind_method({ "set_action_mode", "mode" }, &QNRVisualScriptInputAction::set_action_mode);
	ClassDB::bind_method({ "get_action_mode" }, &QNRVisualScriptInputAction::get_action_mode);
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "action"), "set_action_name", "get_action_name");
	// The choices follow the order of Mode because the property holds the number: JustPressed is
	// 2, which is MODE_JUST_PRESSED.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Pressed,Released,JustPressed,JustReleased"), "set_action_mode",
			"get_action_mode");
	BIND_ENUM_CONSTANT(MODE_PRESSED);
	BIND_ENUM_CONSTANT(MODE_RELEASED);
	BIND_ENUM_CONSTANT(MODE_JUST_PRESSED);
	BIND_ENUM_CONSTANT(MODE_JUST_RELEASED);
}
