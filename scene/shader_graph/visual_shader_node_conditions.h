// Nodes whose code depends on more than a formula: comparisons of several types, and the rim of a surface.
#pragma once

#include "scene/shader_graph/visual_shader_node.h"

// The output side is fixed here, one boolean port, while the input ports and the code are worked
// out in the source file. The three settings are separate fields, each with its own setter.
class VisualShaderNodeCompare : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeCompare, VisualShaderNode);

public:
	// Values count from 0 in this order, so CTYPE_TRANSFORM is 3. An entry put in the middle
	// renumbers those after it, and with them whatever was kept as a number.
	enum ComparisonType : int {
		CTYPE_SCALAR,
		CTYPE_VECTOR,
		CTYPE_BOOLEAN,
		CTYPE_TRANSFORM,
	};
	// From 0 for FUNC_EQUAL to 5 for FUNC_LESS_THAN_EQUAL. The first two need no order among the
	// values, the other four do.
	enum Function : int {
		FUNC_EQUAL,
		FUNC_NOT_EQUAL,
		FUNC_GREATER_THAN,
		FUNC_GREATER_THAN_EQUAL,
		FUNC_LESS_THAN,
		FUNC_LESS_THAN_EQUAL,
	};
	// For vectors: which of the components have to pass.
	enum Condition : int {
		COND_ALL,
		COND_ANY,
	};

private:
	ComparisonType comparison_type = CTYPE_SCALAR;
	Function function = FUNC_EQUAL;
	// Has a meaning for vectors alone, yet a value is held for the other types too.
	Condition condition = COND_ALL;

protected:
	static void _bind_methods();

public:
	VisualShaderNodeCompare();

	String get_caption() const override { return "Compare"; }
	int get_input_port_count() const override;
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override { return 1; }
	PortType get_output_port_type(int) const override { return PORT_TYPE_BOOLEAN; }
	String get_output_port_name(int p_port) const override { return p_port == 0 ? "result" : ""; }
	Vector<StringName> get_inline_properties() const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;

	void set_comparison_type(ComparisonType p_type);
	ComparisonType get_comparison_type() const { return comparison_type; }
	void set_function(Function p_function);
	Function get_function() const { return function; }
	void set_condition(Condition p_condition);
	Condition get_condition() const { return condition; }
};

// How far a surface turns away from the viewer.
class VisualShaderNodeFresnel : public VisualShaderNode {
	OBJECT_CLASS(VisualShaderNodeFresnel, VisualShaderNode);

public:
	VisualShaderNodeFresnel();

	String get_caption() const override { return "Fresnel"; }
	int get_input_port_count() const override { return 4; }
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override { return 1; }
	PortType get_output_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_output_port_name(int) const override { return "result"; }
	// Ports 0 and 1 give a hint, 2 and 3 an empty string.
	String get_input_port_fallback_hint(int p_port) const override { return p_port == 0 || p_port == 1 ? "default" : ""; }
	// Port 2 is the one exception. If the ports change places, this number and those in the hint
	// above have to follow.
	bool writes_default_input_variable(int p_port) const override { return p_port != 2; }
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};
