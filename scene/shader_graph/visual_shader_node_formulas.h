// The nodes that are nothing but ports and one text: operators, functions, vectors and matrices taken apart and put together, switches.
// Each is a row in the table of `visual_shader_node_formulas.cpp`. Some choose their text from a list, by a property whose constants
// are in that table, too.
#pragma once

#include "scene/shader_graph/visual_shader_node.h"

// Declares a family of shader graph nodes that share one implementation of the node interface and
// differ mainly in the class name they hand to their constructor. That name leads to a
// ShaderFormula, which the node holds by reference, so the overrides for caption, ports and code
// are declared once in the base and not again in any leaf class. Two macros stamp out most leaf
// classes, one plain and one with a typed setter and getter over the integer choice kept in the
// base. The two switch classes are written out by hand because one derives from the other.
struct ShaderFormula;

// What these classes share. Not a class that scripts know.
class VisualShaderNodeFormula : public VisualShaderNode {
	// Bound in the constructor and, being a reference, never rebound: a node keeps one formula for
	// life and can't be copy-assigned. The ShaderFormula has to outlive the nodes that refer to
	// it.
	const ShaderFormula &formula;
	// One plain int serves every enumeration: in VisualShaderNodeScalarOp it stands for an
	// Operator, in VisualShaderNodeScalarFunc for a Function. Classes made with FORMULA_NODE add
	// no accessor for it.
	int choice;

	const char *_get_text() const;

protected:
	// The name is the only thing that tells one leaf class from another here, so it must be
	// spelled exactly like the class it belongs to.
	explicit VisualShaderNodeFormula(const char *p_class);

	// Static because it serves the static `_bind_methods` of the leaf classes, where no node
	// exists yet; class, enumeration and property therefore come in as names.
	static void bind_choice(const char *p_class, const StringName &p_enum, const char *p_property);
	void set_choice(int p_choice);
	int get_choice() const { return choice; }

public:
	String get_caption() const override;
	int get_input_port_count() const override;
	PortType get_input_port_type(int p_port) const override;
	String get_input_port_name(int p_port) const override;
	int get_output_port_count() const override;
	PortType get_output_port_type(int p_port) const override;
	String get_output_port_name(int p_port) const override;
	Vector<StringName> get_inline_properties() const override;
	String generate_code(Shader::Mode p_mode, VisualShader::Type p_type, int p_id, const String *p_input_vars, const String *p_output_vars,
			bool p_for_preview) const override;
};

// `#m_class` turns the class name into the text for the constructor, so renaming a class here also
// changes the name its formula goes by. OBJECT_CLASS is given VisualShaderNode as the parent,
// which leaves VisualShaderNodeFormula out although it is the real C++ base.
#define FORMULA_NODE(m_class)                                                                                                              \
	class m_class : public VisualShaderNodeFormula {                                                                                       \
		OBJECT_CLASS(m_class, VisualShaderNode);                                                                                           \
                                                                                                                                           \
	public:                                                                                                                                \
		m_class() : VisualShaderNodeFormula(#m_class) {}                                                                                   \
	};

// With `set_function`, `get_function` and constants of the enumeration `Function`, or the same for `operator`.
#define FORMULA_NODE_WITH(m_class, m_enum, m_property)                                                                                     \
	class m_class : public VisualShaderNodeFormula {                                                                                       \
		OBJECT_CLASS(m_class, VisualShaderNode);                                                                                           \
                                                                                                                                           \
	protected:                                                                                                                             \
		static void _bind_methods();                                                                                                       \
                                                                                                                                           \
	public:                                                                                                                                \
		enum m_enum : int {};                                                                                                              \
                                                                                                                                           \
		m_class() : VisualShaderNodeFormula(#m_class) {}                                                                                   \
		void set_##m_property(m_enum p_choice) { set_choice(p_choice); }                                                                   \
		m_enum get_##m_property() const { return m_enum(get_choice()); }                                                                   \
	};

// This line yields `set_operator(Operator)` and `get_operator()`. The keyword `operator` works as
// an argument because it is only ever pasted onto `set_` and `get_`. The enumeration has no
// enumerators but a fixed underlying type, so the cast from the stored int is well defined for any
// value. Each class has its own nested enumeration, and each needs a definition of `_bind_methods`
// elsewhere.
FORMULA_NODE_WITH(VisualShaderNodeScalarOp, Operator, operator)
FORMULA_NODE_WITH(VisualShaderNodeVectorOp, Operator, operator)
FORMULA_NODE_WITH(VisualShaderNodeColorOp, Operator, operator)
FORMULA_NODE_WITH(VisualShaderNodeTransformMult, Operator, operator)
FORMULA_NODE_WITH(VisualShaderNodeTransformVecMult, Operator, operator)
FORMULA_NODE_WITH(VisualShaderNodeScalarFunc, Function, function)
FORMULA_NODE_WITH(VisualShaderNodeVectorFunc, Function, function)
FORMULA_NODE_WITH(VisualShaderNodeColorFunc, Function, function)
FORMULA_NODE_WITH(VisualShaderNodeTransformFunc, Function, function)
FORMULA_NODE_WITH(VisualShaderNodeScalarDerivativeFunc, Function, function)
FORMULA_NODE_WITH(VisualShaderNodeVectorDerivativeFunc, Function, function)
FORMULA_NODE_WITH(VisualShaderNodeIs, Function, function)
FORMULA_NODE(VisualShaderNodeDotProduct)
FORMULA_NODE(VisualShaderNodeVectorLen)
FORMULA_NODE(VisualShaderNodeDeterminant)
FORMULA_NODE(VisualShaderNodeScalarClamp)
FORMULA_NODE(VisualShaderNodeVectorClamp)
FORMULA_NODE(VisualShaderNodeFaceForward)
FORMULA_NODE(VisualShaderNodeOuterProduct)
FORMULA_NODE(VisualShaderNodeVectorScalarStep)
FORMULA_NODE(VisualShaderNodeScalarSmoothStep)
FORMULA_NODE(VisualShaderNodeVectorSmoothStep)
FORMULA_NODE(VisualShaderNodeVectorScalarSmoothStep)
FORMULA_NODE(VisualShaderNodeVectorDistance)
FORMULA_NODE(VisualShaderNodeVectorRefract)
FORMULA_NODE(VisualShaderNodeScalarInterp)
FORMULA_NODE(VisualShaderNodeVectorInterp)
FORMULA_NODE(VisualShaderNodeVectorScalarMix)
FORMULA_NODE(VisualShaderNodeVectorCompose)
FORMULA_NODE(VisualShaderNodeTransformCompose)
FORMULA_NODE(VisualShaderNodeVectorDecompose)
FORMULA_NODE(VisualShaderNodeTransformDecompose)
FORMULA_NODE(VisualShaderNodeIf)

#undef FORMULA_NODE
#undef FORMULA_NODE_WITH

class VisualShaderNodeSwitch : public VisualShaderNodeFormula {
	OBJECT_CLASS(VisualShaderNodeSwitch, VisualShaderNode);

protected:
	// For derived switches: they pass their own name through to VisualShaderNodeFormula. With the
	// public constructor alone, a derived class would get the formula of VisualShaderNodeSwitch.
	explicit VisualShaderNodeSwitch(const char *p_class) : VisualShaderNodeFormula(p_class) {}

public:
	VisualShaderNodeSwitch() : VisualShaderNodeFormula("VisualShaderNodeSwitch") {}
};

class VisualShaderNodeScalarSwitch : public VisualShaderNodeSwitch {
	// Unlike the other nodes here, the parent named is another formula node, so this one is also
	// known as a VisualShaderNodeSwitch.
	OBJECT_CLASS(VisualShaderNodeScalarSwitch, VisualShaderNodeSwitch);

public:
	VisualShaderNodeScalarSwitch() : VisualShaderNodeSwitch("VisualShaderNodeScalarSwitch") {}
};
