// Parameters that materials set: the base of the nodes that declare one, and the node that reads one by its name, also from the graph
// of another function.
#pragma once

#include "scene/shader_graph/visual_shader_node.h"

class VisualShaderNodeUniform : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeUniform, VisualShaderNode);

	friend class VisualShader;
	friend struct VisualShaderCode;

	String uniform_name;
	// Whether the shader has written the declaration for somebody who refers to it. Holds while code is generated.
	mutable bool declaration_emitted = false;

protected:
	static void _bind_methods();

public:
	void set_uniform_name(const String &p_name);
	String get_uniform_name() const { return uniform_name; }
};

// Takes every uniform for a number.
class VisualShaderNodeUniformRef : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeUniformRef, VisualShaderNode);

	String uniform_name = "[None]";

protected:
	static void _bind_methods();

public:
	String get_caption() const override { return "UniformRef"; }
	int get_input_port_count() const override { return 0; }
	PortType get_input_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_input_port_name(int) const override { return String(); }
	int get_output_port_count() const override { return 1; }
	PortType get_output_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_output_port_name(int) const override { return String(); }
	Vector<StringName> get_inline_properties() const override { return { "uniform_name" }; }
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	void set_uniform_name(const String &p_name);
	String get_uniform_name() const { return uniform_name; }
};
