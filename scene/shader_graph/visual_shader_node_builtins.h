// The nodes at both ends of a graph: what the function that it stands for is given, and what it gives back. Which names there are
// depends on the function and on the kind of shader; the shader tells its nodes both.
#pragma once

#include "scene/shader_graph/visual_shader_node.h"

class VisualShaderNodeInput : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeInput, VisualShaderNode);

	friend class VisualShader;

	VisualShader::Type shader_type = VisualShader::TYPE_MAX;
	Shader::Mode shader_mode = Shader::MODE_MAX;
	String input_name = "[None]";

protected:
	static void _bind_methods();
	void validate_property_info(PropertyInfo &r_property) const override;

public:
	String get_caption() const override { return "Input"; }
	int get_input_port_count() const override { return 0; }
	PortType get_input_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_input_port_name(int) const override { return String(); }
	int get_output_port_count() const override { return 1; }
	PortType get_output_port_type(int) const override { return get_input_type_by_name(input_name); }
	String get_output_port_name(int) const override { return String(); }
	Vector<StringName> get_inline_properties() const override { return { "input_name" }; }
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	void set_input_name(const String &p_name);
	String get_input_name() const { return input_name; }
	// What the shading language calls it.
	String get_input_real_name() const;
	PortType get_input_type_by_name(const String &p_name) const;
};

// Only graphs make them.
class VisualShaderNodeOutput : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeOutput, VisualShaderNode);

	friend class VisualShader;

	VisualShader::Type shader_type = VisualShader::TYPE_MAX;
	Shader::Mode shader_mode = Shader::MODE_MAX;

public:
	String get_caption() const override { return "Output"; }
	int get_input_port_count() const override;
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override { return 0; }
	PortType get_output_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_output_port_name(int) const override { return String(); }
	bool starts_port_group(int p_port) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};
