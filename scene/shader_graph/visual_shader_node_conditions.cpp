/*
 * Turns comparison and Fresnel nodes into assignments in shading language text. The compare node's
 * type, function and condition decide which ports it shows and which form of expression
 * generate_code writes, and each setter emits a change after storing its value. The Fresnel node
 * has fixed ports and falls back to built-in names for vectors that have no input text.
 */
#include "scene/shader_graph/visual_shader_node_conditions.h"

#include "core/object/class_db.h"

// By `Function`.
struct ComparisonText {
	// Infix operator, used for scalars above the equality pair and for booleans and transforms.
	const char *sign;
	// Compares component by component and yields a bvec, which the condition then reduces to one
	// bool.
	const char *vector_function;
};
// Indexed directly by the function value, so the rows must stay in enum order.
static constexpr ComparisonText COMPARISONS[] = {
	{ "==", "equal" },
	{ "!=", "notEqual" },
	{ ">", "greaterThan" },
	{ ">=", "greaterThanEqual" },
	{ "<", "lessThan" },
	{ "<=", "lessThanEqual" },
};

// VisualShaderNodeCompare

VisualShaderNodeCompare::VisualShaderNodeCompare() {
	set_input_port_default_value(0, 0.0);
	set_input_port_default_value(1, 0.0);
	set_input_port_default_value(2, 0.00001);
}

int VisualShaderNodeCompare::get_input_port_count() const {
	// Only scalar equality and inequality read a tolerance; every other combination hides port 2.
	return comparison_type == CTYPE_SCALAR && (function == FUNC_EQUAL || function == FUNC_NOT_EQUAL) ? 3 : 2;
}

VisualShaderNode::PortType VisualShaderNodeCompare::get_input_port_type(int p_port) const {
	if (p_port == 2 || comparison_type == CTYPE_SCALAR) {
		return PORT_TYPE_SCALAR;
	}
	return comparison_type == CTYPE_BOOLEAN		 ? PORT_TYPE_BOOLEAN
			: comparison_type == CTYPE_TRANSFORM ? PORT_TYPE_TRANSFORM
												 : PORT_TYPE_VECTOR;
}

String VisualShaderNodeCompare::get_input_port_name(int p_port) const {
	return p_port == 0 ? "a" : p_port == 1 ? "b" : p_port == 2 ? "tolerance" : "";
}

Vector<StringName> VisualShaderNodeCompare::get_inline_properties() const {
	return comparison_type == CTYPE_VECTOR ? Vector<StringName>{ "type", "function", "condition" }
										   : Vector<StringName>{ "type", "function" };
}

String VisualShaderNodeCompare::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	// Keeps a stored value outside the enum from indexing past the table; such a node writes no
	// code.
	if (function < FUNC_EQUAL || function > FUNC_LESS_THAN_EQUAL) {
		return String();
	}
	const ComparisonText &comparison = COMPARISONS[function];
	const String a = as_operand(p_input_vars[0]), b = as_operand(p_input_vars[1]);
	const String start = "\t" + p_output_vars[0] + " = ";
	switch (comparison_type) {
		case CTYPE_SCALAR:
			// Scalars count as equal when they differ by strictly less than the tolerance: 2.0 and
			// 2.05 match at 0.1, but at 0.0 even identical values do not.
			if (function <= FUNC_NOT_EQUAL) {
				return start + (function == FUNC_EQUAL ? "" : "!") + "(abs(" + a + " - " + b + ") < " + p_input_vars[2] + ");";
			}
			return start + a + comparison.sign + b + ";\n";
		case CTYPE_VECTOR:
			if (condition != COND_ALL && condition != COND_ANY) {
				return String();
			}
			// The braces keep _bv local, so several compare nodes can share one function. For
			// notEqual on (1,2,3) and (1,5,6), _bv is (false,true,true): "any" gives true, "all"
			// gives false.
			return "\t{\n\t\tbvec3 _bv = " + String(comparison.vector_function) + "(" + a + ", " + b + ");\n\t\t" + p_output_vars[0] +
					" = " + (condition == COND_ALL ? "all" : "any") + "(_bv);\n\t}\n";
		case CTYPE_BOOLEAN:
		// Booleans and transforms have no ordering here, so the four ordering functions yield a
		// constant false.
		case CTYPE_TRANSFORM: return start + (function <= FUNC_NOT_EQUAL ? a + " " + comparison.sign + " " + b : "false") + ";\n";
	}
	return String();
}

void VisualShaderNodeCompare::set_comparison_type(ComparisonType p_type) {
	comparison_type = p_type;
	if (comparison_type >= CTYPE_SCALAR && comparison_type <= CTYPE_TRANSFORM) {
		// Indexed by comparison type, so the order must follow the enum.
		const Variant zeros[] = { 0.0, Vector3(), false, Transform() };
		const Variant &zero = zeros[comparison_type];
		for (int i = 0; i < 2; ++i) {
			// A stored node gets its values before its type.
			const Variant value = get_input_port_default_value(i);
			// A value that already fits the new type is kept, and so is any number when the type
			// is scalar; anything else becomes zero.
			if (value.get_type() != zero.get_type() && !(value.is_num() && zero.is_num())) {
				set_input_port_default_value(i, zero);
			}
		}
		// The vector form assigns inside its own braces, where an inline declaration would go out
		// of scope before later code could read it.
		inline_output_declaration = comparison_type != CTYPE_VECTOR;
	}
	emit_changed();
}

void VisualShaderNodeCompare::set_function(Function p_function) {
	function = p_function;
	emit_changed();
}

void VisualShaderNodeCompare::set_condition(Condition p_condition) {
	condition = p_condition;
	emit_changed();
}

void VisualShaderNodeCompare::_bind_methods() {
	ClassDB::bind_method({ "set_comparison_type", "type" }, &VisualShaderNodeCompare::set_comparison_type);
	ClassDB::bind_method({ "get_comparison_type" }, &VisualShaderNodeCompare::get_comparison_type);
	ClassDB::bind_method({ "set_function", "func" }, &VisualShaderNodeCompare::set_function);
	ClassDB::bind_method({ "get_function" }, &VisualShaderNodeCompare::get_function);
	ClassDB::bind_method({ "set_condition", "condition" }, &VisualShaderNodeCompare::set_condition);
	ClassDB::bind_method({ "get_condition" }, &VisualShaderNodeCompare::get_condition);

	// The names in each enum hint must follow the order of the enum's values, since the property
	// stores the integer.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "type", PROPERTY_HINT_ENUM, "Scalar,Vector,Boolean,Transform"), "set_comparison_type",
			"get_comparison_type");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "function", PROPERTY_HINT_ENUM, "a == b,a != b,a > b,a >= b,a < b,a <= b"), "set_function",
			"get_function");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "condition", PROPERTY_HINT_ENUM, "All,Any"), "set_condition", "get_condition");

	BIND_ENUM_CONSTANT(CTYPE_SCALAR);
	BIND_ENUM_CONSTANT(CTYPE_VECTOR);
	BIND_ENUM_CONSTANT(CTYPE_BOOLEAN);
	BIND_ENUM_CONSTANT(CTYPE_TRANSFORM);
	BIND_ENUM_CONSTANT(FUNC_EQUAL);
	BIND_ENUM_CONSTANT(FUNC_NOT_EQUAL);
	BIND_ENUM_CONSTANT(FUNC_GREATER_THAN);
	BIND_ENUM_CONSTANT(FUNC_GREATER_THAN_EQUAL);
	BIND_ENUM_CONSTANT(FUNC_LESS_THAN);
	BIND_ENUM_CONSTANT(FUNC_LESS_THAN_EQUAL);
	BIND_ENUM_CONSTANT(COND_ALL);
	BIND_ENUM_CONSTANT(COND_ANY);
}

// VisualShaderNodeFresnel

VisualShaderNodeFresnel::VisualShaderNodeFresnel() {
	// Only invert and power get defaults; normal and view are left to generate_code.
	set_input_port_default_value(2, false);
	set_input_port_default_value(3, 1.0);
}

VisualShaderNode::PortType VisualShaderNodeFresnel::get_input_port_type(int p_port) const {
	return p_port == 2 ? PORT_TYPE_BOOLEAN : p_port == 3 ? PORT_TYPE_SCALAR : PORT_TYPE_VECTOR;
}

String VisualShaderNodeFresnel::get_input_port_name(int p_port) const {
	static constexpr const char *NAMES[] = { "normal", "view", "invert", "power" };
	return p_port >= 0 && p_port < 4 ? NAMES[p_port] : "";
}

String VisualShaderNodeFresnel::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	const String normal = p_input_vars[0].empty() ? "NORMAL" : p_input_vars[0], view = p_input_vars[1].empty() ? "VIEW" : p_input_vars[1];
	const String invert = as_operand(p_input_vars[2]);
	// Closes a pow( that each use below opens, which lets "1.0 - " be put in front of the clamp.
	const String facing = "clamp(dot(" + normal + ", " + view + "), 0.0, 1.0), " + p_input_vars[3] + ")";
	const String start = "\t" + p_output_vars[0] + " = ";
	// A connected invert is known only when the shader runs, so both forms are written; otherwise
	// the port's default picks one now. With a dot product of 0.25 and power 2, the plain form
	// gives 0.75 squared, 0.5625, and the inverted one 0.0625.
	if (is_input_connected(2)) {
		return start + invert + " ? (pow(" + facing + ") : (pow(1.0 - " + facing + ");\n";
	}
	return start + (get_input_port_default_value(2) ? "pow(" : "pow(1.0 - ") + facing + ";\n";
}
