// Written code within a graph.
#pragma once

#include "scene/shader_graph/visual_shader_node_group_base.h"

// Statements that name the node's ports.
class VisualShaderNodeExpression : public VisualShaderNodeGroupBase {
	OBJECT_CLASS(VisualShaderNodeExpression, VisualShaderNodeGroupBase);

	String expression;

protected:
	static void _bind_methods();

public:
	String get_caption() const override { return "Expression"; }
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	void set_expression(const String &p_expression);
	String get_expression() const { return expression; }
};

// Functions and the like for the whole shader, whether or not the node is connected.
class VisualShaderNodeGlobalExpression : public VisualShaderNodeExpression {
	OBJECT_CLASS(VisualShaderNodeGlobalExpression, VisualShaderNodeExpression);

public:
	String get_caption() const override { return "GlobalExpression"; }
	String generate_global_per_instance(Shader::Mode, VisualShader::Type, int) const override { return get_expression(); }
};
