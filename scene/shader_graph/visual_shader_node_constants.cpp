/*
 * Writes the shading-language text of nodes that hold a value, and binds the constants as
 * properties. A constant goes as a literal into the assignment to its output variable. A uniform
 * takes two steps: one method writes the declaration for the whole shader, another reads it in the
 * node's own code, and both must ask for the same uniform name. Colors fill two output variables,
 * the second with alpha.
 */
#include "scene/shader_graph/visual_shader_node_constants.h"

#include "core/object/class_db.h"

// Six decimals for whole numbers too, so each literal reads as a float: (1, 0.5, 0) gives
// vec3(1.000000, 0.500000, 0.000000). Smaller differences are rounded away.
static String format_vector(const Vector3 &p_vector) { return vformat("vec3(%.6f, %.6f, %.6f)", p_vector.x, p_vector.y, p_vector.z); }

String VisualShaderNodeBooleanConstant::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	// The parentheses are needed because + binds more tightly than the conditional operator.
	return "\t" + p_output_vars[0] + " = " + (get_constant() ? "true" : "false") + ";\n";
}

String VisualShaderNodeScalarConstant::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	return "\t" + p_output_vars[0] + " = " + vformat("%.6f", get_constant()) + ";\n";
}

String VisualShaderNodeVec3Constant::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	return "\t" + p_output_vars[0] + " = " + format_vector(get_constant()) + ";\n";
}

String VisualShaderNodeColorConstant::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	const Color color = get_constant();
	// Writes to two variables, so the array must hold as many as the class gives output ports.
	return "\t" + p_output_vars[0] + " = " + format_vector(Vector3(color.r, color.g, color.b)) + ";\n\t" + p_output_vars[1] + " = " +
			vformat("%.6f", color.a) + ";\n";
}

String VisualShaderNodeTransformConstant::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	// A mat4 is built column by column: the three axes with a fourth component of 0, then the
	// origin with 1.
	const Transform transform = get_constant();
	String code = "\t" + p_output_vars[0] + " = mat4(";
	// Each axis ends with a comma, since the origin still follows and closes the matrix.
	for (int i = 0; i < 3; ++i) {
		const Vector3 axis = transform.basis.get_axis(i);
		code += vformat("vec4(%.6f, %.6f, %.6f, 0.0), ", axis.x, axis.y, axis.z);
	}
	return code + vformat("vec4(%.6f, %.6f, %.6f, 1.0));\n", transform.origin.x, transform.origin.y, transform.origin.z);
}

// The accessors are members of a class that scripts don't know: as the node's own they are bound to it.
#define BIND_CONSTANT_NODE(m_class, m_type, m_variant_type)                                                                                \
	void m_class::_bind_methods() {                                                                                                        \
		void (m_class::*const setter)(const m_type &) = &m_class::set_constant;                                                            \
		m_type (m_class::*const getter)() const = &m_class::get_constant;                                                                  \
		ClassDB::bind_method({ "set_constant", "value" }, setter);                                                                         \
		ClassDB::bind_method({ "get_constant" }, getter);                                                                                  \
		BIND_PROPERTY(PropertyInfo(Variant::m_variant_type, "constant"), "set_constant", "get_constant");                                  \
	}

// The second argument must be the T that the class was declared with, because the macro takes
// typed pointers to the inherited accessors. The third names the matching Variant type, as REAL
// for float.
BIND_CONSTANT_NODE(VisualShaderNodeBooleanConstant, bool, BOOL)
BIND_CONSTANT_NODE(VisualShaderNodeScalarConstant, float, REAL)
BIND_CONSTANT_NODE(VisualShaderNodeColorConstant, Color, COLOR)
BIND_CONSTANT_NODE(VisualShaderNodeVec3Constant, Vector3, VECTOR3)
BIND_CONSTANT_NODE(VisualShaderNodeTransformConstant, Transform, TRANSFORM)

// Uniforms

String VisualShaderNodeValueUniform::generate_global_per_instance(Shader::Mode, VisualShader::Type, int) const {
	// String() makes this a joining of strings; two plain character pointers can't be added.
	return "uniform " + String(type_name) + " " + get_uniform_name() + ";\n";
}

String VisualShaderNodeValueUniform::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	return "\t" + p_output_vars[0] + " = " + get_uniform_name() + ";\n";
}

String VisualShaderNodeColorUniform::generate_global_per_instance(Shader::Mode, VisualShader::Type, int) const {
	// A vec4 although the first port is a vector of three: the fourth component serves the alpha
	// port.
	return "uniform vec4 " + get_uniform_name() + " : hint_color;\n";
}

String VisualShaderNodeColorUniform::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *, const String *p_output_vars, bool) const {
	return "\t" + p_output_vars[0] + " = " + get_uniform_name() + ".rgb;\n\t" + p_output_vars[1] + " = " + get_uniform_name() + ".a;\n";
}
