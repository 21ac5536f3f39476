/*
 * Answers the questions of the graph by calling methods of the node's script. update_ports()
 * copies the script's ports into two lists, and the port getters and generate_code() work from
 * these, so it has to run once the script is set and again when its ports change. Caption and code
 * are asked for at each call. Default values set before the script arrives are put back after it
 * starts.
 */
#include "scene/shader_graph/visual_shader_node_custom.h"

#include "core/object/core_string_names.h"
#include "core/script/script_language.h"

// Each time anew: a method of the script may take the script off the node.
Variant VisualShaderNodeCustom::_ask(
		const StringName &p_method, const Variant &p1, const Variant &p2, const Variant &p3, const Variant &p4) const {
	ScriptInstance *script = get_script_instance();
	return script && script->has_method(p_method) ? script->call(p_method, p1, p2, p3, p4) : Variant();
}

// The method names of one side, so that inputs and outputs share _ask_for_ports().
struct VisualShaderNodeCustom::PortMethods {
	const char *count;
	const char *name;
	const char *type;
	// Before the number of a port without a name.
	const char *prefix;
};

Vector<VisualShaderNodeCustom::Port> VisualShaderNodeCustom::_ask_for_ports(const PortMethods &p_methods) const {
	Vector<Port> ports;
	const int count = _ask(p_methods.count);
	const bool has_names = get_script_instance() && get_script_instance()->has_method(p_methods.name);
	for (int i = 0; i < count; ++i) {
		// Without a name method the third input is called "in2" and the first output "out0".
		const String name = has_names ? String(_ask(p_methods.name, i)) : p_methods.prefix + itos(i);
		ports.push_back({ name, PortType(int(_ask(p_methods.type, i))) });
	}
	return ports;
}

void VisualShaderNodeCustom::update_ports() {
	// Leaves the lists as they were when there is no script.
	FAIL_IF(!get_script_instance());
	input_ports = _ask_for_ports({ "_get_input_port_count", "_get_input_port_name", "_get_input_port_type", "in" });
	output_ports = _ask_for_ports({ "_get_output_port_count", "_get_output_port_name", "_get_output_port_type", "out" });
}

// A stored node has its values before its script, whose `_init` gives the ports their defaults: then the values are set once more.
void VisualShaderNodeCustom::_outlast_script_start() {
	// Once the script is there its start is over, and values can be set without being repeated.
	if (!get_script().is_null()) {
		return;
	}
	constexpr const char *SETTER = "set_default_input_values";
	const StringName &script_changed = CoreNames::get_singleton()->script_changed;
	// An earlier connection carries an older array; it is replaced so that the latest values win.
	if (is_connected(script_changed, this, SETTER)) {
		disconnect(script_changed, this, SETTER);
	}
	// Binds the values as they are now. One shot only, or a later change of script would bring
	// them back again.
	connect(script_changed, this, SETTER, { get_default_input_values() }, CONNECT_ONESHOT);
}

void VisualShaderNodeCustom::set_input_port_default_value(int p_port, const Variant &p_value) {
	// The base goes first, since the values bound afterwards have to include this one.
	VisualShaderNode::set_input_port_default_value(p_port, p_value);
	_outlast_script_start();
}

void VisualShaderNodeCustom::set_default_input_values(const Array &p_values) {
	VisualShaderNode::set_default_input_values(p_values);
	_outlast_script_start();
}

String VisualShaderNodeCustom::get_caption() const {
	FAIL_IF_V(!get_script_instance(), "");
	return get_script_instance()->has_method("_get_name") ? String(_ask("_get_name")) : "Unnamed";
}

VisualShaderNode::PortType VisualShaderNodeCustom::get_input_port_type(int p_port) const {
	FAIL_INDEX_V(p_port, input_ports.size(), PORT_TYPE_SCALAR);
	return input_ports[p_port].type;
}

String VisualShaderNodeCustom::get_input_port_name(int p_port) const {
	FAIL_INDEX_V(p_port, input_ports.size(), "");
	return input_ports[p_port].name;
}

VisualShaderNode::PortType VisualShaderNodeCustom::get_output_port_type(int p_port) const {
	FAIL_INDEX_V(p_port, output_ports.size(), PORT_TYPE_SCALAR);
	return output_ports[p_port].type;
}

String VisualShaderNodeCustom::get_output_port_name(int p_port) const {
	FAIL_INDEX_V(p_port, output_ports.size(), "");
	return output_ports[p_port].name;
}

String VisualShaderNodeCustom::generate_global_per_node(Shader::Mode p_mode, VisualShader::Type, int) const {
	FAIL_IF_V(!get_script_instance(), "");
	// Global code is optional, so a missing method is no error here, while generate_code() insists
	// on its own.
	if (!get_script_instance()->has_method("_get_global_code")) {
		return String();
	}
	const String code = _ask("_get_global_code", int(p_mode));
	return "// " + get_caption() + "\n" + code + "\n";
}

String VisualShaderNodeCustom::generate_code(
		Shader::Mode p_mode, VisualShader::Type p_type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	FAIL_IF_V(!get_script_instance(), "");
	FAIL_IF_V(!get_script_instance()->has_method("_get_code"), "");
	// The script gets the variables' names as text, indexed by port number.
	Array inputs, outputs;
	for (int i = 0; i < get_input_port_count(); ++i) {
		inputs.push_back(p_input_vars[i]);
	}
	for (int i = 0; i < get_output_port_count(); ++i) {
		outputs.push_back(p_output_vars[i]);
	}
	const String code = _ask("_get_code", inputs, outputs, int(p_mode), int(p_type));
	// Braces of its own keep the script's local variables apart from other nodes'. The last line
	// break goes first, or an indented empty line would remain: "x;\ny;\n" becomes two lines, each
	// behind two tabs.
	return "\t{\n\t\t" + code.trim_suffix("\n").replace("\n", "\n\t\t") + "\n\t}\n";
}
