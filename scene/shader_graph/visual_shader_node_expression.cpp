#include "scene/shader_graph/visual_shader_node_expression.h"

#include "core/object/class_db.h"

// What a port's name stands between. The order shows in the result: one replacement can use up what the next one looks for.
static constexpr char BEFORE_NAME[] = "\t,;{[]( -*/+=&|!";
static constexpr char AFTER_NAME[] = "\t\n,;}[]) .-*/+=&|!";

// By the type of the port; samplers have none.
static constexpr const char *INITIAL_VALUES[] = { "0.0", "vec3(0.0, 0.0, 0.0)", "false", "mat4(1.0)" };

static String replace_name(String p_text, const String &p_name, const String &p_variable) {
	if (p_name.empty() || p_text.find(p_name) < 0) {
		return p_text;
	}
	for (const char *before = BEFORE_NAME; *before; ++before) {
		const String start = CharType(*before) + p_name;
		if (p_text.find(start) < 0) {
			continue;
		}
		for (const char *after = AFTER_NAME; *after; ++after) {
			const String end = String::chr(*after);
			p_text = p_text.replace(start + end, CharType(*before) + p_variable + end);
		}
	}
	return p_text;
}

String VisualShaderNodeExpression::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	String text = ("\n" + expression).replace("\n", "\n\t\t");
	for (int i = 0; i < get_input_port_count(); ++i) {
		text = replace_name(text, get_input_port_name(i), as_operand(p_input_vars[i]));
	}
	String declarations;
	for (int i = 0; i < get_output_port_count(); ++i) {
		text = replace_name(text, get_output_port_name(i), p_output_vars[i]);
		const PortType type = get_output_port_type(i);
		if (type >= 0 && type < PORT_TYPE_SAMPLER) {
			declarations += "\t" + p_output_vars[i] + " = " + INITIAL_VALUES[type] + ";\n";
		}
	}
	return declarations + "\t{" + text + "\n\t}\n";
}

void VisualShaderNodeExpression::_bind_methods() {
	ClassDB::bind_method({ "set_expression", "expression" }, &VisualShaderNodeExpression::set_expression);
	ClassDB::bind_method({ "get_expression" }, &VisualShaderNodeExpression::get_expression);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "expression"), "set_expression", "get_expression");
}
