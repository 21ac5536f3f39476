// Values that stand in the code, and uniforms: values that materials set.
#pragma once

#include "scene/shader_graph/visual_shader_node_uniform.h"

// What the nodes with a constant of type T share. Not a class that scripts know.
template <typename T>
class VisualShaderNodeConstant : public VisualShaderNode {
	// Private, so the node classes below read it through get_constant() when they write their
	// code.
	T constant;

protected:
	// Only derived classes can construct it, and each has to name its starting value.
	explicit VisualShaderNodeConstant(const T &p_constant) : constant(p_constant) {}

public:
	// Without inputs there is nothing to ask about, but the base's questions for type and name
	// still get a neutral answer whatever the number.
	int get_input_port_count() const override { return 0; }
	PortType get_input_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_input_port_name(int) const override { return String(); }
	int get_output_port_count() const override { return 1; }
	String get_output_port_name(int) const override { return String(); }
	// Has to be the name under which the source file binds the property.
	Vector<StringName> get_inline_properties() const override { return { "constant" }; }

	void set_constant(const T &p_constant) {
		// The signal goes out after the value is stored, so that a listener reads the new one. It
		// is sent even when the value is the same as before.
		constant = p_constant;
		emit_changed();
	}
	// Returns a copy: changing it leaves the node as it was, and only set_constant() tells
	// listeners.
	T get_constant() const { return constant; }
};

// Declares a node with one output. OBJECT_CLASS is given VisualShaderNode as the parent, passing
// over the template in between. The macro only declares _bind_methods() and generate_code(), so a
// new line below also needs a BIND_CONSTANT_NODE line and a generate_code() in the source file.
#define CONSTANT_NODE(m_class, m_type, m_value, m_caption, m_port_type)                                                                    \
	class m_class : public VisualShaderNodeConstant<m_type> {                                                                              \
		OBJECT_CLASS(m_class, VisualShaderNode);                                                                                           \
                                                                                                                                           \
	protected:                                                                                                                             \
		static void _bind_methods();                                                                                                       \
                                                                                                                                           \
	public:                                                                                                                                \
		m_class() : VisualShaderNodeConstant(m_value) {}                                                                                   \
		String get_caption() const override { return m_caption; }                                                                          \
		PortType get_output_port_type(int) const override { return m_port_type; }                                                          \
		String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars,                         \
				const String *p_output_vars, bool p_for_preview) const override;                                                           \
	};

// The third argument is the value of a new node: false, 0, a zero vector, the identity transform.
// The port type has to fit the literal that generate_code() writes, as vec3 for PORT_TYPE_VECTOR.
CONSTANT_NODE(VisualShaderNodeBooleanConstant, bool, false, "Boolean", PORT_TYPE_BOOLEAN)
CONSTANT_NODE(VisualShaderNodeScalarConstant, float, 0, "Scalar", PORT_TYPE_SCALAR)
CONSTANT_NODE(VisualShaderNodeVec3Constant, Vector3, Vector3(), "Vector", PORT_TYPE_VECTOR)
CONSTANT_NODE(VisualShaderNodeTransformConstant, Transform, Transform(), "Transform", PORT_TYPE_TRANSFORM)

#undef CONSTANT_NODE

// A colour's alpha is an output of its own.
class VisualShaderNodeColorConstant : public VisualShaderNodeConstant<Color> {
	// As in the macro above, the template is left out of the named parents.
	OBJECT_CLASS(VisualShaderNodeColorConstant, VisualShaderNode);

protected:
	static void _bind_methods();

public:
	// Opaque white.
	VisualShaderNodeColorConstant() : VisualShaderNodeConstant(Color(1, 1, 1, 1)) {}

	String get_caption() const override { return "Color"; }
	// Replaces the template's single output. The count, the types, the names and the two
	// assignments in generate_code() have to change together.
	int get_output_port_count() const override { return 2; }
	// Every number but 0 is answered as the alpha port, also one that has no port.
	PortType get_output_port_type(int p_port) const override { return p_port == 0 ? PORT_TYPE_VECTOR : PORT_TYPE_SCALAR; }
	String get_output_port_name(int p_port) const override { return p_port == 0 ? "" : "alpha"; }
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};

// What the uniforms that are plain values share. Not a class that scripts know.
class VisualShaderNodeValueUniform : public VisualShaderNodeUniform {
	// Only the pointers are kept, not the characters, so the arguments must outlive the node. The
	// string literals passed below do.
	const char *const caption;
	// In the shading language.
	const char *const type_name;
	// Constant like the two texts: what kind of uniform a node is stays settled from its
	// construction on.
	const PortType port_type;

protected:
	// Protected, as this class only serves as a base; a derived class settles all three values.
	VisualShaderNodeValueUniform(const char *p_caption, const char *p_type_name, PortType p_port_type) :
			caption(p_caption), type_name(p_type_name), port_type(p_port_type) {}

public:
	String get_caption() const override { return caption; }
	// A uniform gets its value from outside the graph, so nothing can be connected to it.
	int get_input_port_count() const override { return 0; }
	PortType get_input_port_type(int) const override { return PORT_TYPE_SCALAR; }
	String get_input_port_name(int) const override { return String(); }
	int get_output_port_count() const override { return 1; }
	// Answers for whatever number is asked, since there is one port; the color uniform overrides
	// this.
	PortType get_output_port_type(int) const override { return port_type; }
	String get_output_port_name(int) const override { return String(); }
	// Declares the uniform that generate_code() then reads by name. Overriding one of the two
	// usually means overriding the other, as the color uniform does.
	String generate_global_per_instance(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};

// Declares a whole node class: unlike the constants' macro it leaves nothing to define in the
// source file. The parent named to OBJECT_CLASS is VisualShaderNodeUniform, passing over the
// shared base.
#define UNIFORM_NODE(m_class, m_caption, m_type_name, m_port_type)                                                                         \
	class m_class : public VisualShaderNodeValueUniform {                                                                                  \
		OBJECT_CLASS(m_class, VisualShaderNodeUniform);                                                                                    \
                                                                                                                                           \
	public:                                                                                                                                \
		m_class() : VisualShaderNodeValueUniform(m_caption, m_type_name, m_port_type) {}                                                   \
	};

// The type name and the port type have to describe the same thing, because the uniform is assigned
// to the output variable as it is: a vec3 for PORT_TYPE_VECTOR, a mat4 for PORT_TYPE_TRANSFORM.
UNIFORM_NODE(VisualShaderNodeScalarUniform, "ScalarUniform", "float", PORT_TYPE_SCALAR)
UNIFORM_NODE(VisualShaderNodeBooleanUniform, "BooleanUniform", "bool", PORT_TYPE_BOOLEAN)
UNIFORM_NODE(VisualShaderNodeVec3Uniform, "VectorUniform", "vec3", PORT_TYPE_VECTOR)
UNIFORM_NODE(VisualShaderNodeTransformUniform, "TransformUniform", "mat4", PORT_TYPE_TRANSFORM)

#undef UNIFORM_NODE

class VisualShaderNodeColorUniform : public VisualShaderNodeValueUniform {
	OBJECT_CLASS(VisualShaderNodeColorUniform, VisualShaderNodeUniform);

public:
	// The overrides below answer for the port types and write the declaration themselves, so a
	// change to the last two arguments has to be made there as well.
	VisualShaderNodeColorUniform() : VisualShaderNodeValueUniform("ColorUniform", "vec4", PORT_TYPE_VECTOR) {}

	int get_output_port_count() const override { return 2; }
	// Port 0 carries the three color components, any other number is answered as alpha.
	PortType get_output_port_type(int p_port) const override { return p_port == 0 ? PORT_TYPE_VECTOR : PORT_TYPE_SCALAR; }
	String get_output_port_name(int p_port) const override { return p_port == 0 ? "color" : "alpha"; }
	// Both are overridden since the declaration carries a hint and the one uniform is split over
	// two outputs.
	String generate_global_per_instance(Shader::Mode p_mode, VisualShader::Type p_type, int p_id) const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};
