/*
 * Keeps what graph nodes have in common: default values of unconnected inputs and the marks of
 * connected ports, in maps by port number. A port without an entry reads as unset or unconnected.
 * Changing a default value emits the change signal, by which holders of the node learn of it.
 */
#include "scene/shader_graph/visual_shader_node.h"

#include "core/object/class_db.h"

// The generator turns a scalar into a boolean as `n_out2p0 > 0.0 ? true : false`. The conditional
// binds more weakly than other operators, so a following `&& b` would apply to `false` alone
// without the parentheses.
String VisualShaderNode::as_operand(const String &p_input) { return p_input.ends_with(" ? true : false") ? "(" + p_input + ")" : p_input; }

void VisualShaderNode::set_input_port_default_value(int p_port, const Variant &p_value) {
	default_input_values[p_port] = p_value;
	emit_changed();
}

// A port without a default gives a null Variant, for which the generator declares no variable.
Variant VisualShaderNode::get_input_port_default_value(int p_port) const {
	const auto *value = default_input_values.find(p_port);
	return value ? value->value() : Variant();
}

void VisualShaderNode::set_default_input_values(const Array &p_values) {
	// An array of odd length is ignored as a whole. The signal comes once after the loop, not for
	// each value.
	if (p_values.size() % 2 == 0) {
		for (int i = 0; i < p_values.size(); i += 2) {
			default_input_values[p_values[i]] = p_values[i + 1];
		}
	}
	emit_changed();
}

Array VisualShaderNode::get_default_input_values() const {
	Array values;
	for (const auto &[port, value] : default_input_values) {
		values.push_back(port);
		values.push_back(value);
	}
	return values;
}

bool VisualShaderNode::is_input_connected(int p_port) const {
	const auto *is_connected = connected_inputs.find(p_port);
	return is_connected && is_connected->value();
}

bool VisualShaderNode::is_output_connected(int p_port) const {
	// A count and not a flag, since one output may feed several inputs.
	const auto *count = output_connection_counts.find(p_port);
	return count && count->value() > 0;
}

void VisualShaderNode::_bind_methods() {
	ClassDB::bind_method({ "set_output_port_for_preview", "port" }, &VisualShaderNode::set_output_port_for_preview);
	ClassDB::bind_method({ "get_output_port_for_preview" }, &VisualShaderNode::get_output_port_for_preview);
	ClassDB::bind_method({ "set_input_port_default_value", "port", "value" }, &VisualShaderNode::set_input_port_default_value);
	ClassDB::bind_method({ "get_input_port_default_value", "port" }, &VisualShaderNode::get_input_port_default_value);
	ClassDB::bind_method({ "set_default_input_values", "values" }, &VisualShaderNode::set_default_input_values);
	ClassDB::bind_method({ "get_default_input_values" }, &VisualShaderNode::get_default_input_values);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "output_port_for_preview"), "set_output_port_for_preview", "get_output_port_for_preview");
	BIND_PROPERTY(PropertyInfo(Variant::ARRAY, "default_input_values", PROPERTY_HINT_NONE, "",
						  PROPERTY_USAGE_NOEDITOR | PROPERTY_USAGE_ENGINE_INTERNAL),
			"set_default_input_values", "get_default_input_values");
	BIND_SIGNAL(MethodInfo("editor_refresh_request"));

	BIND_ENUM_CONSTANT(PORT_TYPE_SCALAR);
	BIND_ENUM_CONSTANT(PORT_TYPE_VECTOR);
	BIND_ENUM_CONSTANT(PORT_TYPE_BOOLEAN);
	BIND_ENUM_CONSTANT(PORT_TYPE_TRANSFORM);
	BIND_ENUM_CONSTANT(PORT_TYPE_SAMPLER);
	BIND_ENUM_CONSTANT(PORT_TYPE_MAX);
}
