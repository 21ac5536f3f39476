/*
 * Turns call_mode into what a node works on and how the editor shows it. The port helpers describe
 * the target input and the object passed on, resolve_base_type gives the class, and _offer_members
 * tells a property where to look for member names. validate_property_info then takes away the
 * settings of the modes that aren't chosen.
 */
#include "modules/visual_script/nodes/call_target.h"

PropertyInfo VisualScriptTargetNode::_get_target_port_info() const {
	return call_mode == TARGET_INSTANCE ? PropertyInfo(Variant::OBJECT, "instance")
										: PropertyInfo(basic_type, Variant::get_type_name(basic_type).to_lower());
}

PropertyInfo VisualScriptTargetNode::_get_pass_port_info() const {
	return PropertyInfo(Variant::OBJECT, "pass", PropertyHint(VISUAL_SCRIPT_HINT_CLASS), base_type);
}

Ref<Script> VisualScriptTargetNode::_get_loaded_base_script() const {
	return base_script.empty() ? Ref<Script>() : Ref<Script>(ResourceCache::get(base_script));
}

StringName VisualScriptTargetNode::resolve_base_type() const {
	const Ref<QNRVisualScript> script = call_mode == TARGET_SELF ? get_visual_script() : Ref<QNRVisualScript>();
	return script.is_valid() ? script->get_instance_base_type() : base_type;
}

// The distances are measured on the method hints but added to p_of_type, so a kind of member
// passed in needs its type, class and script hints spaced in the same way.
void VisualScriptTargetNode::_offer_members(PropertyInfo &r_property, VisualScriptHint p_of_type) const {
	constexpr int OF_CLASS = VISUAL_SCRIPT_HINT_METHOD_OF_CLASS - VISUAL_SCRIPT_HINT_METHOD_OF_TYPE;
	constexpr int OF_SCRIPT = VISUAL_SCRIPT_HINT_METHOD_OF_SCRIPT - VISUAL_SCRIPT_HINT_METHOD_OF_TYPE;
	if (call_mode == TARGET_BASIC_TYPE) {
		r_property.hint = PropertyHint(p_of_type);
		r_property.hint_string = Variant::get_type_name(basic_type);
		return;
	}
	// TARGET_INSTANCE gets the class as a fallback, which a loaded base script replaces below.
	// TARGET_SINGLETON matches no branch and leaves the property as it came.
	if (call_mode == TARGET_INSTANCE || call_mode == TARGET_NODE_PATH) {
		r_property.hint = PropertyHint(p_of_type + OF_CLASS);
		r_property.hint_string = base_type;
	}
	Ref<Script> script;
	if (call_mode == TARGET_SELF) {
		script = get_visual_script();
	} else if (call_mode == TARGET_INSTANCE) {
		script = _get_loaded_base_script();
	}
	if (script.is_valid()) {
		r_property.hint = PropertyHint(p_of_type + OF_SCRIPT);
		r_property.hint_string = itos(script->get_instance_id());
	}
}

QNRVisualScriptNode::OutputTypeEstimate VisualScriptTargetNode::estimate_output_type(
		const OutputTypeEstimate *p_inputs, int p_output) const {
	// What comes in is passed on.
	return p_output == 0 && call_mode == TARGET_INSTANCE ? p_inputs[0] : QNRVisualScriptNode::estimate_output_type(p_inputs, p_output);
}

void VisualScriptTargetNode::validate_property_info(PropertyInfo &r_property) const {
	static constexpr struct {
		const char *name;
		Target mode;
		uint32_t usage;
	} OF_ONE_MODE[] = {
		{ "base_type", TARGET_INSTANCE, PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL },
		{ "base_script", TARGET_INSTANCE, 0 },
		{ "basic_type", TARGET_BASIC_TYPE, 0 },
		{ "node_path", TARGET_NODE_PATH, 0 },
	};
	// With TARGET_SELF all four entries differ from the mode: base_type stays stored but leaves
	// the editor, and the other three get usage 0.
	for (const auto &entry : OF_ONE_MODE) {
		if (r_property.name == entry.name && call_mode != entry.mode) {
			r_property.usage = entry.usage;
		}
	}
}
