/*
 * Holds a table of nodes whose code is a fixed text with places for variables, and the one class
 * that works from it. A node finds its row by class name when it is constructed and keeps a
 * reference to it; ports, caption and default values are then read from the row. Where a row
 * offers choices, the chosen number picks the text from a list. generate_code() fills in the
 * variables, and bind_choice() offers the same list to scripts and the editor, so one order serves
 * both.
 */
#include "scene/shader_graph/visual_shader_node_formulas.h"

#include "core/object/class_db.h"

// In all texts "$0" stands for the first input, "@0" for the first output, and so on. One that begins with a tab is whole statements;
// any other is the value of the only output.

struct FormulaChoice {
	// The name under which scripts know the choice; its value is the position in the list.
	const char *constant;
	// Must not contain a comma, as the labels are joined by commas into the property's hint.
	const char *label;
	const char *text;
};

// An entry's position is its number, here and in the bound constants: OP_MOD is 4. New entries
// belong at the end, or numbers already kept would mean another operator.
static constexpr FormulaChoice SCALAR_OPERATORS[] = {
	{ "OP_ADD", "Add", "$0 + $1" },
	{ "OP_SUB", "Sub", "$0 - $1" },
	{ "OP_MUL", "Multiply", "$0 * $1" },
	{ "OP_DIV", "Divide", "$0 / $1" },
	{ "OP_MOD", "Remainder", "mod($0, $1)" },
	{ "OP_POW", "Power", "pow($0, $1)" },
	{ "OP_MAX", "Max", "max($0, $1)" },
	{ "OP_MIN", "Min", "min($0, $1)" },
	{ "OP_ATAN2", "Atan2", "atan($0, $1)" },
	{ "OP_STEP", "Step", "step($0, $1)" },
};
// Numbered apart from the scalar list: OP_CROSS comes in at 8, so OP_ATAN2 is 9 here and 8 there.
static constexpr FormulaChoice VECTOR_OPERATORS[] = {
	{ "OP_ADD", "Add", "$0 + $1" },
	{ "OP_SUB", "Sub", "$0 - $1" },
	{ "OP_MUL", "Multiply", "$0 * $1" },
	{ "OP_DIV", "Divide", "$0 / $1" },
	{ "OP_MOD", "Remainder", "mod($0, $1)" },
	{ "OP_POW", "Power", "pow($0, $1)" },
	{ "OP_MAX", "Max", "max($0, $1)" },
	{ "OP_MIN", "Min", "min($0, $1)" },
	{ "OP_CROSS", "Cross", "cross($0, $1)" },
	{ "OP_ATAN2", "Atan2", "atan($0, $1)" },
	{ "OP_REFLECT", "Reflect", "reflect($0, $1)" },
	{ "OP_STEP", "Step", "step($0, $1)" },
};

// One of two formulas for each component of a color, by the first color's.
#define BLEND_CHANNEL(m_channel, m_dark, m_bright)                                                                                         \
	"\t{\n"                                                                                                                                \
	"\t\tfloat base = $0." m_channel ";\n"                                                                                                 \
	"\t\tfloat blend = $1." m_channel ";\n"                                                                                                \
	"\t\tif (base < 0.5) {\n"                                                                                                              \
	"\t\t\t@0." m_channel " = " m_dark ";\n"                                                                                               \
	"\t\t} else {\n"                                                                                                                       \
	"\t\t\t@0." m_channel " = " m_bright ";\n"                                                                                             \
	"\t\t}\n"                                                                                                                              \
	"\t}\n"
// Three blocks joined into one text. Each component is decided by itself, and base and blend can
// be declared three times because each block has its own braces.
#define BLEND_CHANNELS(m_dark, m_bright)                                                                                                   \
	BLEND_CHANNEL("x", m_dark, m_bright) BLEND_CHANNEL("y", m_dark, m_bright) BLEND_CHANNEL("z", m_dark, m_bright)

// Overlay, soft light and hard light are blocks, the others values, so a change of operator can
// change how the output is declared. In overlay a base of 0.25 with a blend of 0.5 takes the dark
// formula: 2.0 * 0.25 * 0.5 = 0.25.
static constexpr FormulaChoice COLOR_OPERATORS[] = {
	{ "OP_SCREEN", "Screen", "vec3(1.0) - (vec3(1.0) - $0) * (vec3(1.0) - $1)" },
	{ "OP_DIFFERENCE", "Difference", "abs($0 - $1)" },
	{ "OP_DARKEN", "Darken", "min($0, $1)" },
	{ "OP_LIGHTEN", "Lighten", "max($0, $1)" },
	{ "OP_OVERLAY", "Overlay", BLEND_CHANNELS("2.0 * base * blend", "1.0 - 2.0 * (1.0 - blend) * (1.0 - base)") },
	{ "OP_DODGE", "Dodge", "($0) / (vec3(1.0) - $1)" },
	{ "OP_BURN", "Burn", "vec3(1.0) - (vec3(1.0) - $0) / ($1)" },
	{ "OP_SOFT_LIGHT", "SoftLight", BLEND_CHANNELS("(base * (blend + 0.5))", "(1.0 - (1.0 - base) * (1.0 - (blend - 0.5)))") },
	{ "OP_HARD_LIGHT", "HardLight", BLEND_CHANNELS("(base * (2.0 * blend))", "(1.0 - (1.0 - base) * (1.0 - 2.0 * (blend - 0.5)))") },
};
// The order matters for the first two: $0 * $1 applied to a column vector lets the second
// transform act first. Per component both orders give the same result.
static constexpr FormulaChoice TRANSFORM_PRODUCTS[] = {
	{ "OP_AxB", "A x B", "$0 * $1" },
	{ "OP_BxA", "B x A", "$1 * $0" },
	{ "OP_AxB_COMP", "A x B(per component)", "matrixCompMult($0, $1)" },
	{ "OP_BxA_COMP", "B x A(per component)", "matrixCompMult($1, $0)" },
};
// The fourth component decides about the origin: with 1.0 a transform on the left adds it, with
// 0.0 only the three axes count. A vector on the left is multiplied by the transposed matrix.
static constexpr FormulaChoice TRANSFORM_VECTOR_PRODUCTS[] = {
	{ "OP_AxB", "A x B", "($0 * vec4($1, 1.0)).xyz" },
	{ "OP_BxA", "B x A", "(vec4($1, 1.0) * $0).xyz" },
	{ "OP_3x3_AxB", "A x B (3x3)", "($0 * vec4($1, 0.0)).xyz" },
	{ "OP_3x3_BxA", "B x A (3x3)", "(vec4($1, 0.0) * $0).xyz" },
};
// The table of nodes refers to this list by number: its initial choice of 13 is FUNC_SIGN, counted
// from 0. An entry put in before it would change what a new node does.
static constexpr FormulaChoice SCALAR_FUNCTIONS[] = {
	{ "FUNC_SIN", "Sin", "sin($0)" },
	{ "FUNC_COS", "Cos", "cos($0)" },
	{ "FUNC_TAN", "Tan", "tan($0)" },
	{ "FUNC_ASIN", "ASin", "asin($0)" },
	{ "FUNC_ACOS", "ACos", "acos($0)" },
	{ "FUNC_ATAN", "ATan", "atan($0)" },
	{ "FUNC_SINH", "SinH", "sinh($0)" },
	{ "FUNC_COSH", "CosH", "cosh($0)" },
	{ "FUNC_TANH", "TanH", "tanh($0)" },
	{ "FUNC_LOG", "Log", "log($0)" },
	{ "FUNC_EXP", "Exp", "exp($0)" },
	{ "FUNC_SQRT", "Sqrt", "sqrt($0)" },
	{ "FUNC_ABS", "Abs", "abs($0)" },
	{ "FUNC_SIGN", "Sign", "sign($0)" },
	{ "FUNC_FLOOR", "Floor", "floor($0)" },
	{ "FUNC_ROUND", "Round", "round($0)" },
	{ "FUNC_CEIL", "Ceil", "ceil($0)" },
	{ "FUNC_FRAC", "Frac", "fract($0)" },
	{ "FUNC_SATURATE", "Saturate", "min(max($0, 0.0), 1.0)" },
	{ "FUNC_NEGATE", "Negate", "-($0)" },
	{ "FUNC_ACOSH", "ACosH", "acosh($0)" },
	{ "FUNC_ASINH", "ASinH", "asinh($0)" },
	{ "FUNC_ATANH", "ATanH", "atanh($0)" },
	{ "FUNC_DEGREES", "Degrees", "degrees($0)" },
	{ "FUNC_EXP2", "Exp2", "exp2($0)" },
	{ "FUNC_INVERSE_SQRT", "InverseSqrt", "inversesqrt($0)" },
	{ "FUNC_LOG2", "Log2", "log2($0)" },
	{ "FUNC_RADIANS", "Radians", "radians($0)" },
	{ "FUNC_RECIPROCAL", "Reciprocal", "1.0 / ($0)" },
	{ "FUNC_ROUNDEVEN", "RoundEven", "roundEven($0)" },
	{ "FUNC_TRUNC", "Trunc", "trunc($0)" },
	{ "FUNC_ONEMINUS", "OneMinus", "1.0 - $0" },
};
// Not the scalar list's order: here 0 is FUNC_NORMALIZE, which is also the initial choice. The two
// color conversions are blocks, the rest values. Hue runs from 0 to 1, so pure green (0, 1, 0)
// becomes (1/3, 1, 1) and comes back from it. The tiny e in RGB2HSV keeps the divisors from being
// zero for greys, where d is 0, and for black, where q.x is 0 too.
static constexpr FormulaChoice VECTOR_FUNCTIONS[] = {
	{ "FUNC_NORMALIZE", "Normalize", "normalize($0)" },
	{ "FUNC_SATURATE", "Saturate", "max(min($0, vec3(1.0)), vec3(0.0))" },
	{ "FUNC_NEGATE", "Negate", "-($0)" },
	{ "FUNC_RECIPROCAL", "Reciprocal", "1.0 / ($0)" },
	{ "FUNC_RGB2HSV", "RGB2HSV",
			"\t{\n"
			"\t\tvec3 c = $0;\n"
			"\t\tvec4 K = vec4(0.0, -1.0 / 3.0, 2.0 / 3.0, -1.0);\n"
			"\t\tvec4 p = mix(vec4(c.bg, K.wz), vec4(c.gb, K.xy), step(c.b, c.g));\n"
			"\t\tvec4 q = mix(vec4(p.xyw, c.r), vec4(c.r, p.yzx), step(p.x, c.r));\n"
			"\t\tfloat d = q.x - min(q.w, q.y);\n"
			"\t\tfloat e = 1.0e-10;\n"
			"\t\t@0 = vec3(abs(q.z + (q.w - q.y) / (6.0 * d + e)), d / (q.x + e), q.x);\n"
			"\t}\n" },
	{ "FUNC_HSV2RGB", "HSV2RGB",
			"\t{\n"
			"\t\tvec3 c = $0;\n"
			"\t\tvec4 K = vec4(1.0, 2.0 / 3.0, 1.0 / 3.0, 3.0);\n"
			"\t\tvec3 p = abs(fract(c.xxx + K.xyz) * 6.0 - K.www);\n"
			"\t\t@0 = c.z * mix(K.xxx, clamp(p - K.xxx, 0.0, 1.0), c.y);\n"
			"\t}\n" },
	{ "FUNC_ABS", "Abs", "abs($0)" },
	{ "FUNC_ACOS", "ACos", "acos($0)" },
	{ "FUNC_ACOSH", "ACosH", "acosh($0)" },
	{ "FUNC_ASIN", "ASin", "asin($0)" },
	{ "FUNC_ASINH", "ASinH", "asinh($0)" },
	{ "FUNC_ATAN", "ATan", "atan($0)" },
	{ "FUNC_ATANH", "ATanH", "atanh($0)" },
	{ "FUNC_CEIL", "Ceil", "ceil($0)" },
	{ "FUNC_COS", "Cos", "cos($0)" },
	{ "FUNC_COSH", "CosH", "cosh($0)" },
	{ "FUNC_DEGREES", "Degrees", "degrees($0)" },
	{ "FUNC_EXP", "Exp", "exp($0)" },
	{ "FUNC_EXP2", "Exp2", "exp2($0)" },
	{ "FUNC_FLOOR", "Floor", "floor($0)" },
	{ "FUNC_FRAC", "Frac", "fract($0)" },
	{ "FUNC_INVERSE_SQRT", "InverseSqrt", "inversesqrt($0)" },
	{ "FUNC_LOG", "Log", "log($0)" },
	{ "FUNC_LOG2", "Log2", "log2($0)" },
	{ "FUNC_RADIANS", "Radians", "radians($0)" },
	{ "FUNC_ROUND", "Round", "round($0)" },
	{ "FUNC_ROUNDEVEN", "RoundEven", "roundEven($0)" },
	{ "FUNC_SIGN", "Sign", "sign($0)" },
	{ "FUNC_SIN", "Sin", "sin($0)" },
	{ "FUNC_SINH", "SinH", "sinh($0)" },
	{ "FUNC_SQRT", "Sqrt", "sqrt($0)" },
	{ "FUNC_TAN", "Tan", "tan($0)" },
	{ "FUNC_TANH", "TanH", "tanh($0)" },
	{ "FUNC_TRUNC", "Trunc", "trunc($0)" },
	{ "FUNC_ONEMINUS", "OneMinus", "vec3(1.0, 1.0, 1.0) - $0" },
};
// Both are blocks. Grayscale takes the largest component, not a weighted mean: (0.2, 0.5, 0.3)
// gives 0.5 three times. Sepia isn't clamped: white gives (1.351, 1.203, 0.937).
static constexpr FormulaChoice COLOR_FUNCTIONS[] = {
	{ "FUNC_GRAYSCALE", "Grayscale",
			"\t{\n"
			"\t\tvec3 c = $0;\n"
			"\t\tfloat max1 = max(c.r, c.g);\n"
			"\t\tfloat max2 = max(max1, c.b);\n"
			"\t\tfloat max3 = max(max1, max2);\n"
			"\t\t@0 = vec3(max3, max3, max3);\n"
			"\t}\n" },
	{ "FUNC_SEPIA", "Sepia",
			"\t{\n"
			"\t\tvec3 c = $0;\n"
			"\t\tfloat r = (c.r * .393) + (c.g *.769) + (c.b * .189);\n"
			"\t\tfloat g = (c.r * .349) + (c.g *.686) + (c.b * .168);\n"
			"\t\tfloat b = (c.r * .272) + (c.g *.534) + (c.b * .131);\n"
			"\t\t@0 = vec3(r, g, b);\n"
			"\t}\n" },
};
static constexpr FormulaChoice TRANSFORM_FUNCTIONS[] = {
	{ "FUNC_INVERSE", "Inverse", "inverse($0)" },
	{ "FUNC_TRANSPOSE", "Transpose", "transpose($0)" },
};
// Serves the scalar and the vector node alike, since these functions work per component. fwidth is
// the sum of the absolute values of the other two.
static constexpr FormulaChoice DERIVATIVES[] = {
	{ "FUNC_SUM", "Sum", "fwidth($0)" },
	{ "FUNC_X", "X", "dFdx($0)" },
	{ "FUNC_Y", "Y", "dFdy($0)" },
};
// Each gives a bool, in line with the boolean output of the node.
static constexpr FormulaChoice TESTS[] = {
	{ "FUNC_IS_INF", "Inf", "isinf($0)" },
	{ "FUNC_IS_NAN", "NaN", "isnan($0)" },
};

// Shared by the vector and the scalar switch: the text names no type, so the declared output and
// the inputs settle it.
static constexpr const char SWITCH[] = "\tif($0)\n"
									   "\t{\n"
									   "\t\t@0 = $1;\n"
									   "\t}\n"
									   "\telse\n"
									   "\t{\n"
									   "\t\t@0 = $2;\n"
									   "\t}\n";

struct FormulaPort {
	// Null marks the end of a row's ports. An empty string is a port all the same, one that shows
	// no name.
	const char *name = nullptr;
	VisualShaderNode::PortType type = VisualShaderNode::PORT_TYPE_SCALAR;
	// Of an unconnected input; a vector has it three times, a transform is the identity.
	double value = 0;
};

struct FormulaChoices {
	// "operator" or "function"; null for a node that has no choice.
	const char *property = nullptr;
	// Null means that the row's own text is used; _get_text() goes by this field.
	const FormulaChoice *list = nullptr;
	int count = 0;
	// Has to lie within the list, because the constructor looks at the text of this choice without
	// a check for null.
	int initial = 0;
	// What a number beyond the list does.
	enum Beyond : int {
		// Generates nothing, and the way the output is declared stays as the previous choice left
		// it.
		NO_CODE,
		// Generates nothing either, but the output goes back to being declared inline.
		NO_CODE_INLINE,
		// Uses the text of the list's last entry, for negative numbers too.
		AS_LAST,
	} beyond = NO_CODE;

	// For rows with a fixed text: no list, no property.
	constexpr FormulaChoices() = default;
	// Takes the count from the array itself, so a longer list needs no number changed.
	template <int COUNT>
	constexpr FormulaChoices(const char *p_property, const FormulaChoice (&p_list)[COUNT], Beyond p_beyond = NO_CODE, int p_initial = 0) :
			property(p_property), list(p_list), count(COUNT), initial(p_initial), beyond(p_beyond) {}
};

struct ShaderFormula {
	// The key of the row: compared as text with the name that a class passes to the constructor
	// and to bind_choice().
	const char *class_name;
	const char *caption;
	// Room for the largest rows, six inputs for "If" and four outputs for "TransformDecompose".
	// Slots not filled keep a null name, which ends the ports.
	FormulaPort inputs[6];
	FormulaPort outputs[4];
	// Null where there are choices.
	const char *text;
	FormulaChoices choices = {};
	// Whether a port beyond the last has no name, instead of the last one's.
	bool names_end = false;
};

// Short names for the table's columns.
static constexpr VisualShaderNode::PortType SCALAR = VisualShaderNode::PORT_TYPE_SCALAR;
static constexpr VisualShaderNode::PortType VECTOR = VisualShaderNode::PORT_TYPE_VECTOR;
static constexpr VisualShaderNode::PortType BOOLEAN = VisualShaderNode::PORT_TYPE_BOOLEAN;
static constexpr VisualShaderNode::PortType TRANSFORM = VisualShaderNode::PORT_TYPE_TRANSFORM;

// The rows are found by name, so their order is free, but the order of ports within a row is the
// numbering that $ and @ refer to. A port without a third value starts from 0. Every row needs at
// least one input and one output, since get_port() falls back on the last one.
static constexpr ShaderFormula FORMULAS[] = {
	{ "VisualShaderNodeScalarOp", "ScalarOp", { { "a", SCALAR }, { "b", SCALAR } }, { { "op", SCALAR } }, nullptr,
			{ "operator", SCALAR_OPERATORS } },
	{ "VisualShaderNodeVectorOp", "VectorOp", { { "a", VECTOR }, { "b", VECTOR } }, { { "op", VECTOR } }, nullptr,
			{ "operator", VECTOR_OPERATORS } },
	{ "VisualShaderNodeColorOp", "ColorOp", { { "a", VECTOR }, { "b", VECTOR } }, { { "op", VECTOR } }, nullptr,
			{ "operator", COLOR_OPERATORS } },
	{ "VisualShaderNodeTransformMult", "TransformMult", { { "a", TRANSFORM }, { "b", TRANSFORM } }, { { "mult", TRANSFORM } }, nullptr,
			{ "operator", TRANSFORM_PRODUCTS, FormulaChoices::AS_LAST } },
	{ "VisualShaderNodeTransformVecMult", "TransformVectorMult", { { "a", TRANSFORM }, { "b", VECTOR } }, { { "", VECTOR } }, nullptr,
			{ "operator", TRANSFORM_VECTOR_PRODUCTS, FormulaChoices::AS_LAST } },

	{ "VisualShaderNodeScalarFunc", "ScalarFunc", { { "", SCALAR } }, { { "", SCALAR } }, nullptr,
			{ "function", SCALAR_FUNCTIONS, FormulaChoices::NO_CODE, 13 } },
	{ "VisualShaderNodeVectorFunc", "VectorFunc", { { "", VECTOR } }, { { "", VECTOR } }, nullptr,
			{ "function", VECTOR_FUNCTIONS, FormulaChoices::NO_CODE_INLINE } },
	{ "VisualShaderNodeColorFunc", "ColorFunc", { { "", VECTOR } }, { { "", VECTOR } }, nullptr, { "function", COLOR_FUNCTIONS } },
	{ "VisualShaderNodeTransformFunc", "TransformFunc", { { "", TRANSFORM } }, { { "", TRANSFORM } }, nullptr,
			{ "function", TRANSFORM_FUNCTIONS } },
	{ "VisualShaderNodeScalarDerivativeFunc", "ScalarDerivativeFunc", { { "", SCALAR } }, { { "", SCALAR } }, nullptr,
			{ "function", DERIVATIVES } },
	{ "VisualShaderNodeVectorDerivativeFunc", "VectorDerivativeFunc", { { "", VECTOR } }, { { "", VECTOR } }, nullptr,
			{ "function", DERIVATIVES } },
	{ "VisualShaderNodeIs", "Is", { { "", SCALAR } }, { { "", BOOLEAN } }, nullptr, { "function", TESTS } },

	{ "VisualShaderNodeDotProduct", "DotProduct", { { "a", VECTOR }, { "b", VECTOR } }, { { "dot", SCALAR } }, "dot($0, $1)" },
	{ "VisualShaderNodeVectorLen", "VectorLen", { { "", VECTOR } }, { { "length", SCALAR } }, "length($0)" },
	{ "VisualShaderNodeDeterminant", "Determinant", { { "", TRANSFORM } }, { { "", SCALAR } }, "determinant($0)" },
	{ "VisualShaderNodeScalarClamp", "ScalarClamp", { { "", SCALAR }, { "min", SCALAR }, { "max", SCALAR, 1 } }, { { "", SCALAR } },
			"clamp($0, $1, $2)" },
	{ "VisualShaderNodeVectorClamp", "VectorClamp", { { "", VECTOR }, { "min", VECTOR }, { "max", VECTOR, 1 } }, { { "", VECTOR } },
			"clamp($0, $1, $2)" },
	{ "VisualShaderNodeFaceForward", "FaceForward", { { "N", VECTOR }, { "I", VECTOR }, { "Nref", VECTOR } }, { { "", VECTOR } },
			"faceforward($0, $1, $2)" },
	{ "VisualShaderNodeOuterProduct", "OuterProduct", { { "c", VECTOR }, { "r", VECTOR } }, { { "", TRANSFORM } },
			"outerProduct(vec4($0, 0.0), vec4($1, 0.0))" },
	{ "VisualShaderNodeVectorScalarStep", "VectorScalarStep", { { "edge", SCALAR }, { "x", VECTOR } }, { { "", VECTOR } }, "step($0, $1)" },
	{ "VisualShaderNodeScalarSmoothStep", "ScalarSmoothStep", { { "edge0", SCALAR }, { "edge1", SCALAR }, { "x", SCALAR } },
			{ { "", SCALAR } }, "smoothstep($0, $1, $2)" },
	{ "VisualShaderNodeVectorSmoothStep", "VectorSmoothStep", { { "edge0", VECTOR }, { "edge1", VECTOR }, { "x", VECTOR } },
			{ { "", VECTOR } }, "smoothstep($0, $1, $2)" },
	{ "VisualShaderNodeVectorScalarSmoothStep", "VectorScalarSmoothStep", { { "edge0", SCALAR }, { "edge1", SCALAR }, { "x", VECTOR } },
			{ { "", VECTOR } }, "smoothstep($0, $1, $2)" },
	{ "VisualShaderNodeVectorDistance", "Distance", { { "p0", VECTOR }, { "p1", VECTOR } }, { { "", SCALAR } }, "distance($0, $1)" },
	{ "VisualShaderNodeVectorRefract", "Refract", { { "I", VECTOR }, { "N", VECTOR }, { "eta", SCALAR } }, { { "", VECTOR } },
			"refract($0, $1, $2)" },
	{ "VisualShaderNodeScalarInterp", "ScalarMix", { { "a", SCALAR }, { "b", SCALAR, 1 }, { "weight", SCALAR, 0.5 } },
			{ { "mix", SCALAR } }, "mix($0, $1, $2)" },
	{ "VisualShaderNodeVectorInterp", "VectorMix", { { "a", VECTOR }, { "b", VECTOR, 1 }, { "weight", VECTOR, 0.5 } },
			{ { "mix", VECTOR } }, "mix($0, $1, $2)" },
	{ "VisualShaderNodeVectorScalarMix", "VectorScalarMix", { { "a", VECTOR }, { "b", VECTOR, 1 }, { "weight", SCALAR, 0.5 } },
			{ { "mix", VECTOR } }, "mix($0, $1, $2)" },

	{ "VisualShaderNodeVectorCompose", "VectorCompose", { { "x", SCALAR }, { "y", SCALAR }, { "z", SCALAR } }, { { "vec", VECTOR } },
			"vec3($0, $1, $2)" },
	{ "VisualShaderNodeTransformCompose", "TransformCompose", { { "x", VECTOR }, { "y", VECTOR }, { "z", VECTOR }, { "origin", VECTOR } },
			{ { "xform", TRANSFORM } }, "mat4(vec4($0, 0.0), vec4($1, 0.0), vec4($2, 0.0), vec4($3, 1.0))" },
	{ "VisualShaderNodeVectorDecompose", "VectorDecompose", { { "vec", VECTOR } }, { { "x", SCALAR }, { "y", SCALAR }, { "z", SCALAR } },
			"\t@0 = $0.x;\n\t@1 = $0.y;\n\t@2 = $0.z;\n" },
	{ "VisualShaderNodeTransformDecompose", "TransformDecompose", { { "xform", TRANSFORM } },
			{ { "x", VECTOR }, { "y", VECTOR }, { "z", VECTOR }, { "origin", VECTOR } },
			"\t@0 = $0[0].xyz;\n\t@1 = $0[1].xyz;\n\t@2 = $0[2].xyz;\n\t@3 = $0[3].xyz;\n" },

	{ "VisualShaderNodeIf", "If",
			{ { "a", SCALAR }, { "b", SCALAR }, { "tolerance", SCALAR, 0.00001 }, { "a == b", VECTOR }, { "a > b", VECTOR },
					{ "a < b", VECTOR } },
			{ { "result", VECTOR } },
			"\tif(abs($0 - $1) < $2)\n"
			"\t{\n"
			"\t\t@0 = $3;\n"
			"\t}\n"
			"\telse if($0 < $1)\n"
			"\t{\n"
			"\t\t@0 = $5;\n"
			"\t}\n"
			"\telse\n"
			"\t{\n"
			"\t\t@0 = $4;\n"
			"\t}\n",
			{}, true },
	{ "VisualShaderNodeSwitch", "VectorSwitch", { { "value", BOOLEAN }, { "true", VECTOR, 1 }, { "false", VECTOR } },
			{ { "result", VECTOR } }, SWITCH, {}, true },
	{ "VisualShaderNodeScalarSwitch", "ScalarSwitch", { { "value", BOOLEAN }, { "true", SCALAR, 1 }, { "false", SCALAR } },
			{ { "result", SCALAR } }, SWITCH, {}, true },
};

// Hands out a reference into static data, which a node can keep for its whole life.
static const ShaderFormula &get_formula(const char *p_class) {
	const ShaderFormula *formula = std::begin(FORMULAS);
	while (strcmp(formula->class_name, p_class) != 0) {
		++formula;
		// Checked right after the step, before the loop would read a name beyond the table. A
		// class without a row stops the program here.
		CRASH_IF(formula == std::end(FORMULAS));
	}
	return *formula;
}

template <int SIZE>
static int count_ports(const FormulaPort (&p_ports)[SIZE]) {
	int count = 0;
	// The size is tested first, because a full array, such as the six inputs of "If", has no null
	// name to stop at.
	while (count < SIZE && p_ports[count].name) {
		++count;
	}
	return count;
}

// Beyond them the last one.
template <int SIZE>
static const FormulaPort &get_port(const FormulaPort (&p_ports)[SIZE], int p_port) {
	const int last = count_ports(p_ports) - 1;
	// A negative number gets the last port as well. With two ports, 0 gives the first, while 1, 7
	// and -1 all give the second.
	return p_ports[p_port >= 0 && p_port < last ? p_port : last];
}

// Turns the one number of a row into the type of its port: 0.5 becomes (0.5, 0.5, 0.5) for a
// vector, and 1 becomes true for a boolean. A transform ignores the number.
static Variant get_default_value(const FormulaPort &p_port) {
	switch (p_port.type) {
		case VisualShaderNode::PORT_TYPE_VECTOR: return Vector3(p_port.value, p_port.value, p_port.value);
		case VisualShaderNode::PORT_TYPE_BOOLEAN: return p_port.value != 0;
		case VisualShaderNode::PORT_TYPE_TRANSFORM: return Transform();
		default: return p_port.value;
	}
}

// Assigns within a block: the output has to be declared before that.
static bool is_block(const char *p_text) { return strstr(p_text, "\t{\n") != nullptr; }

// The choice is initialized from the formula, so the class has to declare the formula before it.
VisualShaderNodeFormula::VisualShaderNodeFormula(const char *p_class) : formula(get_formula(p_class)), choice(formula.choices.initial) {
	// Gives each input the value it has while nothing is connected.
	for (int i = 0; i < get_input_port_count(); ++i) {
		set_input_port_default_value(i, get_default_value(formula.inputs[i]));
	}
	// A value can be declared and assigned in one statement. A block can't do so, as a variable
	// declared within the braces would be gone after them.
	inline_output_declaration = !is_block(_get_text());
}

// Null for a choice without code.
const char *VisualShaderNodeFormula::_get_text() const {
	const FormulaChoices &choices = formula.choices;
	// Decides by the list, not by the text, so a row with choices may leave its text null.
	if (!choices.list) {
		return formula.text;
	}
	// Any number can be stored by set_choice(), so the range is tested here, at each use.
	if (choice >= 0 && choice < choices.count) {
		return choices.list[choice].text;
	}
	return choices.beyond == FormulaChoices::AS_LAST ? choices.list[choices.count - 1].text : nullptr;
}

void VisualShaderNodeFormula::set_choice(int p_choice) {
	choice = p_choice;
	// Keeps the declaration in step with the text: in a color operator, going from screen to
	// overlay turns it from inline to separate. A number without a text leaves it alone, unless
	// the list says otherwise.
	if (const char *text = _get_text()) {
		inline_output_declaration = !is_block(text);
	} else if (formula.choices.beyond == FormulaChoices::NO_CODE_INLINE) {
		inline_output_declaration = true;
	}
	// Sent last, so that whoever generates the code anew finds both fields up to date.
	emit_changed();
}

String VisualShaderNodeFormula::get_caption() const { return formula.caption; }

// Counted from the row at each call; the constructor relies on it as well.
int VisualShaderNodeFormula::get_input_port_count() const { return count_ports(formula.inputs); }

VisualShaderNode::PortType VisualShaderNodeFormula::get_input_port_type(int p_port) const { return get_port(formula.inputs, p_port).type; }

String VisualShaderNodeFormula::get_input_port_name(int p_port) const {
	// A number beyond the ports gets an empty name only where the row asks for it: port 6 of "If"
	// has none, while port 5 of "ScalarOp" is called "b" like its last input.
	const bool is_beyond = p_port < 0 || p_port >= get_input_port_count();
	return formula.names_end && is_beyond ? "" : get_port(formula.inputs, p_port).name;
}

int VisualShaderNodeFormula::get_output_port_count() const { return count_ports(formula.outputs); }

VisualShaderNode::PortType VisualShaderNodeFormula::get_output_port_type(int p_port) const {
	return get_port(formula.outputs, p_port).type;
}

// The rule about names beyond the ports is for inputs only; here the last output's name is
// repeated in any case.
String VisualShaderNodeFormula::get_output_port_name(int p_port) const { return get_port(formula.outputs, p_port).name; }

Vector<StringName> VisualShaderNodeFormula::get_inline_properties() const {
	// Nodes with a fixed text have nothing to edit inline.
	return formula.choices.property ? Vector<StringName>{ formula.choices.property } : Vector<StringName>();
}

String VisualShaderNodeFormula::generate_code(
		Shader::Mode, VisualShader::Type, int, const String *p_input_vars, const String *p_output_vars, bool) const {
	const char *text = _get_text();
	// A choice beyond the list generates no code at all, so nothing is assigned to the output.
	if (!text) {
		return String();
	}
	// A leading tab marks whole statements, which bring their own assignments, semicolons and line
	// breaks. Any other text gets them here.
	const bool is_value = *text != '\t';
	String code = is_value ? "\t" + p_output_vars[0] + " = " : String();
	// With inputs x and y and output z, "$0 + $1" becomes "\tz = x + y;\n". Only the formula is
	// searched, so a $ or @ in a variable's text would not be replaced in turn.
	while (const char *place = strpbrk(text, "$@")) {
		// Copies what stands before the mark, then the variable. The number is a single digit,
		// which allows ports 0 to 9.
		code += String::utf8(text, int(place - text)) + (*place == '$' ? p_input_vars : p_output_vars)[place[1] - '0'];
		// Steps over the mark and its digit.
		text = place + 2;
	}
	// Whatever follows the last mark is still to be added, such as a closing parenthesis or brace.
	return code + text + (is_value ? ";\n" : "");
}

// Binds what a choice needs beyond its two accessors: the property and one constant for each
// entry. Reads the same row as the nodes do, so labels, constants and texts can't drift apart.
void VisualShaderNodeFormula::bind_choice(const char *p_class, const StringName &p_enum, const char *p_property) {
	const FormulaChoices &choices = get_formula(p_class).choices;
	Vector<String> labels;
	for (int i = 0; i < choices.count; ++i) {
		labels.push_back(choices.list[i].label);
	}
	// The editor's hint is the labels in list order, as "Sum,X,Y" for the derivatives, so the
	// place of a label is the number that the setter gets. The accessors are found by name, made
	// from the property's.
	ClassDB::add_property(p_class, PropertyInfo(Variant::INT, p_property, PROPERTY_HINT_ENUM, String(",").join(labels)),
			"set_" + String(p_property), "get_" + String(p_property));
	for (int i = 0; i < choices.count; ++i) {
		// The value is the position, the same number that _get_text() uses as an index.
		ClassDB::bind_integer_constant(p_class, p_enum, choices.list[i].constant, i);
	}
}

// The property's name is only ever turned into a string or joined to set_ and get_, which is why
// even the keyword operator can be passed. The accessors are bound before the property that names
// them.
#define BIND_CHOICE(m_class, m_enum, m_property, m_argument)                                                                               \
	void m_class::_bind_methods() {                                                                                                        \
		ClassDB::bind_method({ "set_" #m_property, m_argument }, &m_class::set_##m_property);                                              \
		ClassDB::bind_method({ "get_" #m_property }, &m_class::get_##m_property);                                                          \
		bind_choice(#m_class, enum_class_name<m_enum>(), #m_property);                                                                     \
	}

// Each class here needs a row of the same name with choices, and its property there has to be the
// word given as the third argument. The last argument is what scripts see as the setter's
// parameter.
BIND_CHOICE(VisualShaderNodeScalarOp, Operator, operator, "op")
BIND_CHOICE(VisualShaderNodeVectorOp, Operator, operator, "op")
BIND_CHOICE(VisualShaderNodeColorOp, Operator, operator, "op")
BIND_CHOICE(VisualShaderNodeTransformMult, Operator, operator, "op")
BIND_CHOICE(VisualShaderNodeTransformVecMult, Operator, operator, "op")
BIND_CHOICE(VisualShaderNodeScalarFunc, Function, function, "func")
BIND_CHOICE(VisualShaderNodeVectorFunc, Function, function, "func")
BIND_CHOICE(VisualShaderNodeColorFunc, Function, function, "func")
BIND_CHOICE(VisualShaderNodeTransformFunc, Function, function, "func")
BIND_CHOICE(VisualShaderNodeScalarDerivativeFunc, Function, function, "func")
BIND_CHOICE(VisualShaderNodeVectorDerivativeFunc, Function, function, "func")
BIND_CHOICE(VisualShaderNodeIs, Function, function, "func")
