/*
 * Puts a user's statements into the shader, with the names of the node's ports exchanged for the
 * variables generated for them. generate_code() collects the names, gives the outputs a first
 * value, and has replace_names() go through the text once.
 */
#include "scene/shader_graph/visual_shader_node_expression.h"

#include "core/object/class_db.h"

// By the type of the port; samplers have none.
static constexpr const char *INITIAL_VALUES[] = { "0.0", "vec3(0.0, 0.0, 0.0)", "false", "mat4(1.0)" };

// Whole names only. Behind a point they are parts of something else, and before a parenthesis functions.
static String replace_names(const String &p_text, const HashMap<String, String> &p_variables) {
	const auto is_in_name = [](CharType p_char) {
		return p_char == '_' || (p_char >= '0' && p_char <= '9') || (p_char >= 'A' && p_char <= 'Z') || (p_char >= 'a' && p_char <= 'z') ||
				(p_char >= 0x2E80 && p_char <= 0xFAD9);
	};
	String text;
	// Each pass copies one run of name characters or one other character. With ports a and b, "a.b
	// = b" has its first a and its last b replaced, while the b behind the point stays.
	for (int from = 0, to = 0; from < p_text.length(); from = to) {
		while (to < p_text.length() && is_in_name(p_text[to])) {
			++to;
		}
		const bool is_port = (from == 0 || p_text[from - 1] != '.') && (to == p_text.length() || p_text[to] != '(');
		// At any other character the run is empty; without this step the loop would stand still.
		to = MAX(to, from + 1);
		const String name = p_text.substr(from, to - from);
		const String *variable = is_port ? p_variables.getptr(name) : nullptr;
		text += variable ? *variable : name;
	}
	return text;
}

String VisualShaderNodeExpression::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	HashMap<String, String> variables;
	for (int i = 0; i < get_input_port_count(); ++i) {
		variables.set(get_input_port_name(i), as_operand(p_input_vars[i]));
	}
	String declarations;
	for (int i = 0; i < get_output_port_count(); ++i) {
		// Set after the inputs, so an output of the same name takes precedence.
		variables.set(get_output_port_name(i), p_output_vars[i]);
		const PortType type = get_output_port_type(i);
		// Keeps the index within the table. The first values cover outputs that the statements
		// don't assign.
		if (type >= 0 && type < PORT_TYPE_SAMPLER) {
			declarations += "\t" + p_output_vars[i] + " = " + INITIAL_VALUES[type] + ";\n";
		}
	}
	// The break put in front gives the first line the same indentation as the rest.
	const String text = ("\n" + expression).replace("\n", "\n\t\t");
	return declarations + "\t{" + replace_names(text, variables) + "\n\t}\n";
}

void VisualShaderNodeExpression::set_expression(const String &p_expression) {
	expression = p_expression;
	emit_changed();
}

void VisualShaderNodeExpression::_bind_methods() {
	ClassDB::bind_method({ "set_expression", "expression" }, &VisualShaderNodeExpression::set_expression);
	ClassDB::bind_method({ "get_expression" }, &VisualShaderNodeExpression::get_expression);

	BIND_PROPERTY(PropertyInfo(Variant::STRING, "expression"), "set_expression", "get_expression");
}
