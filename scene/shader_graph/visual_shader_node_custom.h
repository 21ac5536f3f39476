// A kind of node that a project defines in a script: caption, ports and code come from the script's methods, such as `_get_code`.
#pragma once

#include "scene/shader_graph/visual_shader_node.h"

class VisualShaderNodeCustom : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeCustom, VisualShaderNode);

	struct Port {
		String name;
		PortType type = PORT_TYPE_SCALAR;
	};

	// What a script answers about one side.
	struct PortMethods;

	// As the script told when the node was last added to a shader.
	Vector<Port> input_ports;
	Vector<Port> output_ports;

	// The script's answer; nothing when it has no such method.
	Variant _ask(const StringName &p_method, const Variant &p1 = Variant(), const Variant &p2 = Variant(), const Variant &p3 = Variant(),
			const Variant &p4 = Variant()) const;
	Vector<Port> _ask_for_ports(const PortMethods &p_methods) const;
	void _outlast_script_start();

protected:
	static void _bind_methods() {}

public:
	VisualShaderNodeCustom() { inline_output_declaration = false; }

	void update_ports();

	void set_input_port_default_value(int p_port, const Variant &p_value) override;
	void set_default_input_values(const Array &p_values) override;
	String get_caption() const override;
	int get_input_port_count() const override { return input_ports.size(); }
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override { return output_ports.size(); }
	PortType get_output_port_type(int p_port) const override;
	String get_output_port_name(int p_port) const override;
	String generate_global_per_node(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};
