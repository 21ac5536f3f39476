/*
 * Checks the operand types of operators, finds the type of their result and folds constant
 * expressions. Each operator has a rule made of bit sets of data types, which _validate_operator()
 * tests against the types of its operands. Folding turns negations and constructors of constants
 * into single constant nodes and reads the type of a constructor from its return_type, so
 * validation has to come first. Both folding and the matching of function arguments use
 * _cast_constant() to decide which constants may change their type.
 */
#include "servers/visual/shader_language/shader_language_types.h"

#include <array>

using DataType = ShaderLanguage::DataType;

// Sets of data types, a bit each.
static constexpr uint32_t get_range(DataType p_first, DataType p_last) { return (2u << p_last) - (1u << p_first); }

static constexpr uint32_t ANY = ~0u;
static constexpr uint32_t BOOL = 1u << ShaderLanguage::TYPE_BOOL;
static constexpr uint32_t NUMBERS = 1u << ShaderLanguage::TYPE_INT | 1u << ShaderLanguage::TYPE_UINT | 1u << ShaderLanguage::TYPE_FLOAT;
static constexpr uint32_t INTEGERS = get_range(ShaderLanguage::TYPE_INT, ShaderLanguage::TYPE_UVEC4);
static constexpr uint32_t INTEGER_VECTORS = INTEGERS & ~NUMBERS;
static constexpr uint32_t MATRICES = get_range(ShaderLanguage::TYPE_MAT2, ShaderLanguage::TYPE_MAT4);
// Vectors of truth values count in, single ones don't.
static constexpr uint32_t VECTORS_AND_NUMBERS = get_range(ShaderLanguage::TYPE_BVEC2, ShaderLanguage::TYPE_VEC4);
static constexpr uint32_t SCALABLE = INTEGER_VECTORS | get_range(ShaderLanguage::TYPE_VEC2, ShaderLanguage::TYPE_MAT4);

enum OperatorTrait {
	GIVES_BOOL = 1,
	// The operands may change places.
	COMMUTES = 2,
	// Vectors go with matrices of their size.
	TRANSFORMS = 4,
};

// Operands are of one type, or a whole and a part: a vector or matrix and a scalar of its kind.
struct OperatorRule {
	// Types allowed when both operands are the same. Empty means that the operator has no rule.
	uint32_t types = 0;
	// Types that may be combined with a single scalar of their kind.
	uint32_t wholes = 0;
	int traits = 0;
};

static constexpr OperatorRule get_rule(ShaderLanguage::Operator p_op) {
	switch (p_op) {
		case ShaderLanguage::OP_EQUAL:
		case ShaderLanguage::OP_NOT_EQUAL: return { ANY, 0, GIVES_BOOL };
		case ShaderLanguage::OP_LESS:
		case ShaderLanguage::OP_LESS_EQUAL:
		case ShaderLanguage::OP_GREATER:
		case ShaderLanguage::OP_GREATER_EQUAL: return { NUMBERS, 0, GIVES_BOOL };
		case ShaderLanguage::OP_AND:
		case ShaderLanguage::OP_OR:
		case ShaderLanguage::OP_NOT: return { BOOL, 0, GIVES_BOOL };
		case ShaderLanguage::OP_NEGATE:
		case ShaderLanguage::OP_INCREMENT:
		case ShaderLanguage::OP_DECREMENT:
		case ShaderLanguage::OP_POST_INCREMENT:
		case ShaderLanguage::OP_POST_DECREMENT: return { VECTORS_AND_NUMBERS };
		case ShaderLanguage::OP_ADD:
		case ShaderLanguage::OP_SUB:
		// COMMUTES concerns types, not values: 1.0 / vec3 is accepted just as vec3 / 1.0 is, and
		// both give a vec3.
		case ShaderLanguage::OP_DIV: return { VECTORS_AND_NUMBERS | MATRICES, SCALABLE, COMMUTES };
		case ShaderLanguage::OP_MUL: return { VECTORS_AND_NUMBERS | MATRICES, SCALABLE, COMMUTES | TRANSFORMS };
		// Without COMMUTES the left operand has to be the whole, as it receives the result: vec3
		// += float passes, float += vec3 doesn't.
		case ShaderLanguage::OP_ASSIGN_ADD:
		case ShaderLanguage::OP_ASSIGN_SUB:
		case ShaderLanguage::OP_ASSIGN_DIV: return { VECTORS_AND_NUMBERS, SCALABLE };
		case ShaderLanguage::OP_ASSIGN_MUL: return { VECTORS_AND_NUMBERS | MATRICES, SCALABLE, TRANSFORMS };
		case ShaderLanguage::OP_MOD:
		case ShaderLanguage::OP_SHIFT_LEFT:
		case ShaderLanguage::OP_SHIFT_RIGHT:
		case ShaderLanguage::OP_ASSIGN_MOD:
		case ShaderLanguage::OP_ASSIGN_SHIFT_LEFT:
		case ShaderLanguage::OP_ASSIGN_SHIFT_RIGHT:
		case ShaderLanguage::OP_ASSIGN_BIT_AND:
		case ShaderLanguage::OP_ASSIGN_BIT_OR:
		case ShaderLanguage::OP_ASSIGN_BIT_XOR: return { INTEGERS, INTEGER_VECTORS };
		case ShaderLanguage::OP_BIT_AND:
		case ShaderLanguage::OP_BIT_OR:
		case ShaderLanguage::OP_BIT_XOR:
		case ShaderLanguage::OP_BIT_INVERT: return { INTEGERS };
		case ShaderLanguage::OP_ASSIGN:
		case ShaderLanguage::OP_SELECT_IF: return { ANY };
		default: return {};
	}
}

static bool is_part(const OperatorRule &p_rule, DataType p_whole, DataType p_part) {
	if (p_rule.wholes >> p_whole & 1 && p_part == SHADER_DATA_TYPES[p_whole].scalar) {
		return true;
	}
	// Here the vector counts as the whole and the matrix as the part, because the result is a
	// vector. A mat3 goes with a vec3 on either side for OP_MUL, but OP_ASSIGN_MUL takes the
	// vector only on the left.
	return p_rule.traits & TRANSFORMS && is_matrix_type(p_part) &&
			p_whole == get_vector_type(ShaderLanguage::TYPE_FLOAT, get_index_count(p_part));
}

// Sets the type of what it accepts.
bool ShaderLanguage::_validate_operator(OperatorNode *p_op) {
	const OperatorRule rule = get_rule(p_op->op);
	if (rule.types == 0) {
		FAIL_NOW_V(false);
	}
	const Vector<Node *> &arguments = p_op->arguments;
	const bool is_selection = p_op->op == OP_SELECT_IF;
	if (is_selection && arguments[0]->get_datatype() != TYPE_BOOL) {
		return false;
	}
	// For a selection, index 0 is the condition and the two choices follow. With a unary operator,
	// left and right are the same operand, so only the test for equal types applies.
	const DataType left = arguments[is_selection]->get_datatype();
	const DataType right = arguments[arguments.size() - 1]->get_datatype();
	DataType result = left;
	if (left == right) {
		if (!(rule.types >> left & 1)) {
			return false;
		}
	} else if (!is_part(rule, left, right)) {
		if (!(rule.traits & COMMUTES) || !is_part(rule, right, left)) {
			return false;
		}
		// The whole is on the right, as in float * vec3, and gives its type to the result.
		result = right;
	}
	// Comparing two vectors gives one bool, not a vector of them.
	p_op->return_type = rule.traits & GIVES_BOOL ? TYPE_BOOL : result;
	return true;
}

// Stores one value, so it suits scalar types only.
ShaderLanguage::ConstantNode *ShaderLanguage::_new_constant(DataType p_type, ConstantNode::Value p_value) {
	ConstantNode *constant = _new_node<ConstantNode>();
	constant->datatype = p_type;
	constant->values.push_back(p_value);
	return constant;
}

// Without r_value it only tells whether the cast is possible. With equal types every value is
// copied, so r_value then needs room for all of them, three for a vec3.
bool ShaderLanguage::_cast_constant(const ConstantNode *p_constant, DataType p_to_type, ConstantNode::Value *r_value) {
	const DataType type = p_constant->datatype;
	if (type == p_to_type) {
		if (r_value) {
			std::copy(p_constant->values.begin(), p_constant->values.end(), r_value);
		}
		return true;
	}
	if (type != TYPE_INT && type != TYPE_UINT) {
		return false;
	}
	ConstantNode::Value value = p_constant->values[0];
	// Every int or uint is accepted, though large ones are rounded: 16777217 becomes 16777216.0.
	if (p_to_type == TYPE_FLOAT) {
		value.real = type == TYPE_INT ? float(value.sint) : float(value.uint);
	} else if ((p_to_type != TYPE_INT && p_to_type != TYPE_UINT) || value.sint < 0) {
		return false;
	}
	if (r_value) {
		*r_value = value;
	}
	return true;
}

static void negate(DataType p_scalar, ShaderLanguage::ConstantNode::Value &r_value) {
	switch (p_scalar) {
		case ShaderLanguage::TYPE_BOOL: r_value.boolean = !r_value.boolean; break;
		case ShaderLanguage::TYPE_FLOAT: r_value.real = -r_value.real; break;
		// Serves int and uint alike. Unsigned arithmetic wraps, so 5 becomes the bits of -5, and
		// the lowest int stays itself without signed overflow.
		default: r_value.uint = 0 - r_value.uint; break;
	}
}

// Makes one constant of a constructor or a negation whose arguments are constants; gives back everything else as it is.
ShaderLanguage::Node *ShaderLanguage::_reduce_expression(Node *p_node) {
	if (p_node->type != Node::TYPE_OPERATOR) {
		return p_node;
	}
	OperatorNode *op = static_cast<OperatorNode *>(p_node);
	if (op->op == OP_NEGATE) {
		// The constant is negated in place and stays the argument of op. Use the returned node
		// instead of op from then on; reducing op again would undo the sign.
		Node *argument = op->arguments.write[0] = _reduce_expression(op->arguments[0]);
		if (argument->type != Node::TYPE_CONSTANT) {
			return op;
		}
		ConstantNode *constant = static_cast<ConstantNode *>(argument);
		for (int i = 0; i < constant->values.size(); ++i) {
			negate(SHADER_DATA_TYPES[constant->datatype].scalar, constant->values.write[i]);
		}
		return constant;
	}
	if (op->op != OP_CONSTRUCT) {
		return op;
	}

	const DataType scalar = SHADER_DATA_TYPES[op->return_type].scalar;
	const int count = SHADER_DATA_TYPES[op->return_type].component_count;
	Vector<ConstantNode::Value> values;
	for (int i = 1; i < op->arguments.size(); ++i) {
		// Reduced arguments are stored at once, so they remain even when a later one makes the
		// constructor stay as it is.
		const Node *argument = op->arguments.write[i] = _reduce_expression(op->arguments[i]);
		if (argument->type != Node::TYPE_CONSTANT) {
			return op;
		}
		const ConstantNode *constant = static_cast<const ConstantNode *>(argument);
		ConstantNode::Value value;
		// Vectors and matrices add all their values: vec4(vec2(1.0, 2.0), 3.0, 4.0) collects four.
		if (SHADER_DATA_TYPES[constant->datatype].scalar == scalar) {
			// Only single integers change their kind, as in vec2(1, 2.0). For ivec2 inside vec2,
			// or a float inside int, the constructor is kept.
			values.append_array(constant->values);
		} else if (constant->values.size() == 1 && _cast_constant(constant, scalar, &value)) {
			values.push_back(value);
		} else {
			return op;
		}
	}
	if (values.size() == 1) {
		// Copied out first, because the fill below overwrites it.
		const ConstantNode::Value value = values[0];
		// A vector repeats the value, a matrix gets it on the diagonal: mat3 has 9 components and
		// a step of 4, so indices 0, 4 and 8 are set and the others keep the default.
		const int step = is_matrix_type(op->return_type) ? get_index_count(op->return_type) + 1 : 1;
		values.resize(count);
		values.fill(ConstantNode::Value());
		for (int i = 0; i < count; i += step) {
			values.write[i] = value;
		}
	}
	// Also catches a constructor without arguments; the unfolded node is then returned.
	FAIL_IF_V(values.size() != count, op, "Failed to reduce expression, values and cardinality mismatch.");
	ConstantNode *constant = _new_node<ConstantNode>();
	constant->datatype = op->return_type;
	constant->values = values;
	return constant;
}
