// An expression is read as a flat list of operands and operators, which are then joined by priority, strongest first. Faults are
// found in that order too, and it decides which one a shader's author gets to see.
#include "core/translation/translation.h"
#include "servers/visual/shader_language/shader_language_types.h"

#include <bit>

// Turns the tokens of an expression into a typed tree. _parse_expression() lets _parse_operands()
// append to expression_list and then has _build_tree() join that stretch into a single node.
// Parentheses, indices and arguments call back into _parse_expression(), so the list works as a
// stack that nested expressions share, each leaving it as long as it found it. Postfix operators
// are wrapped around their operand before it enters the list and therefore bind tightest. A
// failure is recorded where it is found and travels up as null or false.
static constexpr int PREFIX_PRIORITY = 3;
// Shared by ? and :, so that one walk meets both parts of a choice.
static constexpr int SELECT_PRIORITY = 15;
static constexpr int ASSIGN_PRIORITY = 16;

// The lower, the tighter. 0 for what never stands in the list.
static constexpr uint8_t PRIORITIES[] = {
	8,				 // ==
	8,				 // !=
	7,				 // <
	7,				 // <=
	7,				 // >
	7,				 // >=
	12,				 // &&
	14,				 // ||
	PREFIX_PRIORITY, // !
	PREFIX_PRIORITY, // -
	5,				 // +
	5,				 // -
	4,				 // *
	4,				 // /
	4,				 // %
	6,				 // <<
	6,				 // >>
	ASSIGN_PRIORITY, // =
	ASSIGN_PRIORITY, // +=
	ASSIGN_PRIORITY, // -=
	ASSIGN_PRIORITY, // *=
	ASSIGN_PRIORITY, // /=
	ASSIGN_PRIORITY, // %=
	ASSIGN_PRIORITY, // <<=
	ASSIGN_PRIORITY, // >>=
	ASSIGN_PRIORITY, // &=
	ASSIGN_PRIORITY, // |=
	ASSIGN_PRIORITY, // ^=
	9,				 // &
	11,				 // |
	10,				 // ^
	PREFIX_PRIORITY, // ~
	PREFIX_PRIORITY, // ++
	PREFIX_PRIORITY, // --
	SELECT_PRIORITY, // ?
	SELECT_PRIORITY, // :
	0,				 // ++ behind its operand
	0,				 // -- behind its operand
	0,				 // call
	0,				 // constructor
	0,				 // index
};
// Checks the number of entries only. The table is indexed by Operator, so a new operator needs its
// entry at the very place it has in the enum. Priorities must also stay below 32, as _build_tree()
// uses them as bit numbers.
static_assert(std::size(PRIORITIES) == ShaderLanguage::OP_MAX);

// OP_MAX for what is none.
static ShaderLanguage::Operator get_prefix_operator(ShaderLanguage::TokenType p_token) {
	switch (p_token) {
		case ShaderLanguage::TK_OP_NOT: return ShaderLanguage::OP_NOT;
		// The same token is a subtraction for get_infix_operator(). Whether an operand or an
		// operator is due decides which of the two gets asked.
		case ShaderLanguage::TK_OP_SUB: return ShaderLanguage::OP_NEGATE;
		case ShaderLanguage::TK_OP_BIT_INVERT: return ShaderLanguage::OP_BIT_INVERT;
		case ShaderLanguage::TK_OP_INCREMENT: return ShaderLanguage::OP_INCREMENT;
		case ShaderLanguage::TK_OP_DECREMENT: return ShaderLanguage::OP_DECREMENT;
		default: return ShaderLanguage::OP_MAX;
	}
}

// Knows the prefix operators that have a token of their own, too.
static ShaderLanguage::Operator get_infix_operator(ShaderLanguage::TokenType p_token) {
	// Relies on tokens and operators having the same order. Up to ! the distance from == is the
	// operator itself; behind it one is added, so +, at distance 9, becomes 10, its place in
	// PRIORITIES.
	if (p_token >= ShaderLanguage::TK_OP_EQUAL && p_token <= ShaderLanguage::TK_OP_DECREMENT) {
		// The operators have the negation in between, which shares its token.
		return ShaderLanguage::Operator(p_token - ShaderLanguage::TK_OP_EQUAL + (p_token > ShaderLanguage::TK_OP_NOT));
	}
	// These two lie outside the range above. Any other token gives OP_MAX, which ends the
	// expression.
	return p_token == ShaderLanguage::TK_QUESTION ? ShaderLanguage::OP_SELECT_IF
			: p_token == ShaderLanguage::TK_COLON ? ShaderLanguage::OP_SELECT_ELSE
												  : ShaderLanguage::OP_MAX;
}

// For error messages: a vec2 and an int give "vec2 and int".
static String describe_types(const ShaderLanguage::OperatorNode *p_op) {
	Vector<String> names;
	for (const ShaderLanguage::Node *argument : p_op->arguments) {
		names.push_back(ShaderLanguage::get_datatype_name(argument->get_datatype()));
	}
	return String(" and ").join(names);
}

// Scalars only; an ivec2 doesn't count.
static bool is_integer(const ShaderLanguage::Node *p_node) {
	return p_node->get_datatype() == ShaderLanguage::TYPE_INT || p_node->get_datatype() == ShaderLanguage::TYPE_UINT;
}

// The depth is one more than that of the deepest argument, so the arguments have to be complete by
// now. Whoever adds arguments later must raise the depth too, as _parse_call_arguments() does. The
// return type is not set here.
ShaderLanguage::OperatorNode *ShaderLanguage::_new_operator(Operator p_op, std::initializer_list<Node *> p_arguments) {
	OperatorNode *node = _new_node<OperatorNode>();
	node->op = p_op;
	node->arguments = p_arguments;
	for (const Node *argument : p_arguments) {
		node->depth = MAX(node->depth, argument->depth + 1);
	}
	return node;
}

ShaderLanguage::Node *ShaderLanguage::_parse_expression(BlockNode *p_block, const BuiltIns &p_builtin_types) {
	// Bounds the recursion through parentheses, indices and arguments while it happens; the depth
	// of the finished tree is checked further down.
	if (nesting == MAX_NESTING) {
		return _record_error("Too many nested expressions");
	}
	++nesting;
	// Entries below this belong to the expressions around this one. In a + f(b * c), the argument
	// starts at 2, behind a and +, and joins only its own three entries.
	const uint32_t first = expression_list.size();
	Node *node = _parse_operands(p_block, p_builtin_types) ? _build_tree(first) : nullptr;
	// Done after failures as well, so the caller finds its own entries at the end again.
	expression_list.resize(first);
	--nesting;
	// A chain needs no nesting to grow deep: a + b + c + d is read on one level, but joins into
	// three operators inside each other.
	if (node && node->depth > MAX_DEPTH) {
		return _record_error("Too many operators in one expression");
	}
	return node;
}

// The index checks ask whether the node is a constant, so they need the expression in this reduced
// form.
ShaderLanguage::Node *ShaderLanguage::_parse_reduced_expression(BlockNode *p_block, const BuiltIns &p_builtin_types) {
	Node *node = _parse_expression(p_block, p_builtin_types);
	return node ? _reduce_expression(node) : nullptr;
}

// Fills the list with operands and the operators between and before them.
bool ShaderLanguage::_parse_operands(BlockNode *p_block, const BuiltIns &p_builtin_types) {
	while (true) {
		TokenPosition begin = _save_position();
		const TokenType type = _read_token().type;
		const Operator prefix = get_prefix_operator(type);
		if (prefix != OP_MAX) {
			// Prefix operators pile up in the order read; _build_prefix_operators() applies them
			// from the operand outwards.
			expression_list.push_back({ true, { prefix } });
			continue;
		}
		// A plus sign before an operand leaves no trace in the list.
		if (type == TK_OP_ADD) {
			continue;
		}
		// The token belongs to the operand, which reads it again itself.
		_restore_position(begin);
		Node *operand = _parse_operand(p_block, p_builtin_types);
		operand = operand ? _parse_postfix(p_block, p_builtin_types, operand) : nullptr;
		if (!operand) {
			return false;
		}
		// Nested expressions have taken their entries off again, so the operand lands right behind
		// its operators.
		expression_list.push_back({ false, { .node = operand } });

		begin = _save_position();
		const Token &token = _read_token();
		const Operator infix = get_infix_operator(token.type);
		// The token, such as a closing parenthesis or a comma, is left for the caller. The list
		// can end only here, behind an operand, and the joining steps count on that.
		if (infix == OP_MAX) {
			_restore_position(begin);
			return true;
		}
		// Catches a ! b and a ~ b. An increment or decrement doesn't get this far, because
		// _parse_postfix() has already taken it.
		if (PRIORITIES[infix] == PREFIX_PRIORITY) {
			return _record_error("Invalid token for operator: " + describe_token(token));
		}
		expression_list.push_back({ true, { infix } });
	}
}

ShaderLanguage::Node *ShaderLanguage::_parse_operand(BlockNode *p_block, const BuiltIns &p_builtin_types) {
	const TokenPosition begin = _save_position();
	const Token &token = _read_token();
	ConstantNode::Value value;
	switch (token.type) {
		case TK_IDENTIFIER: {
			// Steps back so that the reader that knows about completion gets the name itself.
			_restore_position(begin);
			StringName name;
			_read_completable_identifier(p_block, COMPLETE_IDENTIFIER, name);
			const TokenPosition end = _save_position();
			if (_read_token().type == TK_PARENTHESIS_OPEN) {
				return _parse_call(p_block, p_builtin_types, name);
			}
			_restore_position(end);
			return _parse_name(p_block, p_builtin_types, name);
		}
		case TK_TRUE:
		case TK_FALSE: value.boolean = token.type == TK_TRUE; return _new_constant(TYPE_BOOL, value);
		case TK_REAL_CONSTANT: value.real = float(token.constant); return _new_constant(TYPE_FLOAT, value);
		case TK_INT_CONSTANT:
			// The low 32 bits: 0xFFFFFFFF is all of them, whatever it becomes.
			value.uint = uint32_t(int64_t(MIN(token.constant, double(1LL << 62))));
			// The literal 0xFFFFFFFF arrives as 4294967295 and reads as -1 through sint. The cap
			// of 2^62 keeps larger numbers within int64_t, as converting a double beyond its range
			// is undefined.
			return _new_constant(TYPE_INT, value);
		case TK_PARENTHESIS_OPEN: {
			// Reduced by itself, so the list around it receives a single operand whatever the
			// parentheses hold.
			Node *node = _parse_reduced_expression(p_block, p_builtin_types);
			return node && _expect(TK_PARENTHESIS_CLOSE, "Expected ')' in expression") ? node : nullptr;
		}
		case TK_TYPE_VOID: return _record_error("Void value not allowed in Expression");
		default:
			return _is_type(token) ? _parse_constructor(p_block, p_builtin_types, _get_type(token))
								   : _record_error("Expected expression, found: " + describe_token(token));
	}
}

ShaderLanguage::Node *ShaderLanguage::_parse_name(BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_name) {
	Identifier identifier;
	// Behind an array's period only calls make sense.
	const bool is_call_expected = p_block && p_block->call_scope != CALL_SCOPE_GLOBAL;
	// The scope is tested first, so a name behind the period is refused even when a variable of
	// that name exists.
	if (is_call_expected || !_find_identifier(p_block, p_builtin_types, p_name, &identifier)) {
		return _record_error("Unknown identifier in expression: " + p_name);
	}
	if (identifier.kind == IDENTIFIER_KIND_FUNCTION) {
		return _record_error("Can't use function as identifier: " + p_name);
	}
	// An array's name alone is no value; _parse_array() insists on an index or a period behind it.
	if (identifier.array_size > 0) {
		return _parse_array(p_block, p_builtin_types, p_name, identifier);
	}
	VariableNode *variable = _new_node<VariableNode>();
	variable->name = p_name;
	variable->datatype = identifier.type;
	// _check_assignable() and _is_out_argument() refuse writes by this later on.
	variable->is_const = identifier.is_const;
	return variable;
}

ShaderLanguage::Node *ShaderLanguage::_parse_array(
		BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_name, const Identifier &p_array) {
	ArrayNode *array = _new_node<ArrayNode>();
	array->name = p_name;
	array->datatype = p_array.type;
	array->is_const = p_array.is_const;

	const TokenType type = _read_token().type;
	if (type == TK_PERIOD) {
		// Outside of functions there may be no block, so a fresh one carries the scope down to
		// _parse_name().
		BlockNode *block = p_block ? p_block : _new_node<BlockNode>();
		active_call_scope = block->call_scope = CALL_SCOPE_ARRAY;
		Node *call = _parse_reduced_expression(block, p_builtin_types);
		// Put back before the result is looked at, so that a failed call doesn't leave the array
		// scope behind.
		active_call_scope = block->call_scope = CALL_SCOPE_GLOBAL;
		if (!call) {
			return nullptr;
		}
		array->call_expression = call;
		// The node takes the type of the call, so length() gives int whatever the elements are.
		array->datatype = call->get_datatype();
		array->depth = call->depth + 1;
		return array;
	}
	if (type != TK_BRACKET_OPEN) {
		return _record_error("Expected '[' or '.'");
	}

	Node *index = _parse_reduced_expression(p_block, p_builtin_types);
	if (!index) {
		return nullptr;
	}
	if (!is_integer(index)) {
		return _record_error("Only integer expressions are allowed for indexing");
	}
	// Only a constant can be compared with the size here; other integer indices pass unchecked.
	// For an array of 4, the constants 0 to 3 are accepted, and a negative one fails the first
	// test.
	if (index->type == Node::TYPE_CONSTANT) {
		const int value = static_cast<ConstantNode *>(index)->values[0].sint;
		if (value < 0 || value >= p_array.array_size) {
			return _record_error(vformat("Index [%s] out of range [%s..%s]", value, 0, p_array.array_size - 1));
		}
	}
	array->index_expression = index;
	array->depth = index->depth + 1;
	return _expect(TK_BRACKET_CLOSE, "Expected ']'") ? array : nullptr;
}

// Reads up to the closing parenthesis; the opening one is read already.
ShaderLanguage::OperatorNode *ShaderLanguage::_parse_call_arguments(
		BlockNode *p_block, const BuiltIns &p_builtin_types, Operator p_op, const StringName &p_name) {
	VariableNode *callee = _new_node<VariableNode>();
	callee->name = p_name;
	// The callee is argument 0, so the real arguments count from 1. Whoever walks or counts them
	// has to allow for that.
	OperatorNode *call = _new_operator(p_op, { callee });

	TokenPosition begin = _save_position();
	if (_read_token().type == TK_PARENTHESIS_CLOSE) {
		return call;
	}
	_restore_position(begin);
	while (true) {
		begin = _save_position();
		if (_read_token().type == TK_CURSOR) {
			completion_kind = COMPLETE_CALL_ARGUMENT;
			completion_line = token_line;
			completion_block = p_block;
			completion_function = p_name;
			// The callee makes up for the argument being read: with the cursor behind the comma in
			// f(a, the list holds f and a, which gives 1, the second argument counted from 0.
			completion_argument = call->arguments.size() - 1;
		} else {
			_restore_position(begin);
		}
		Node *argument = _parse_reduced_expression(p_block, p_builtin_types);
		if (!argument) {
			return nullptr;
		}
		call->arguments.push_back(argument);
		// The node was created with the callee alone, so its depth has to grow with each argument.
		call->depth = MAX(call->depth, argument->depth + 1);
		const TokenType type = _read_token().type;
		if (type == TK_PARENTHESIS_CLOSE) {
			return call;
		}
		// After a comma the loop wants another argument, so f(a, ) fails in _parse_operand().
		if (type != TK_COMMA) {
			return _record_error("Expected ',' or ')' after argument");
		}
	}
}

ShaderLanguage::Node *ShaderLanguage::_parse_call(BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_name) {
	// The arguments are read before the name is looked at, so a fault inside them is reported
	// ahead of an unknown function.
	OperatorNode *call = _parse_call_arguments(p_block, p_builtin_types, OP_CALL, p_name);
	if (!call) {
		return nullptr;
	}
	// A variable of an enclosing block hides a function of the same name, even one that would
	// match.
	for (const BlockNode *block = p_block; block; block = block->parent_block) {
		if (block->variables.has(p_name)) {
			return _record_error("Expected function name");
		}
	}
	if (!_validate_function_call(p_block, call)) {
		return _record_error("No matching function found for: '" + p_name + "'");
	}
	// The array scope that _parse_array() may have set lasts no longer than the match above.
	active_call_scope = CALL_SCOPE_GLOBAL;

	const ShaderNode::Function *function = _find_function(p_name);
	// The call has matched, yet the shader has no function of that name, so neither the record of
	// calls nor the check of qualifiers applies.
	if (!function) {
		return call;
	}
	// Null when the call stands outside a function; then there is no caller to note it for.
	if (ShaderNode::Function *caller = _find_function(current_function_name)) {
		caller->called_functions.insert(p_name);
	}
	const Vector<FunctionNode::Argument> &parameters = function->function->arguments;
	for (int i = 0; i < MIN(parameters.size(), call->arguments.size() - 1); ++i) {
		const ArgumentQualifier qualifier = parameters[i].qualifier;
		// Both out and inout write back, so they need a place to write to: a variable will do, 1.0
		// or a + b won't. The + 1 skips the callee.
		if (qualifier != QUALIFIER_IN && !_is_out_argument(call->arguments[i + 1])) {
			return _record_error(
					vformat("Constant value cannot be passed for '%s' parameter!", qualifier == QUALIFIER_OUT ? "out" : "inout"));
		}
	}
	return call;
}

ShaderLanguage::Node *ShaderLanguage::_parse_constructor(BlockNode *p_block, const BuiltIns &p_builtin_types, DataType p_type) {
	if (!_expect(TK_PARENTHESIS_OPEN, "Expected '(' after type name")) {
		return nullptr;
	}
	const char *name = SHADER_DATA_TYPES[p_type].name;
	OperatorNode *constructor = _parse_call_arguments(p_block, p_builtin_types, OP_CONSTRUCT, name);
	if (!constructor) {
		return nullptr;
	}
	if (!_validate_function_call(p_block, constructor)) {
		return _record_error("No matching constructor found for: '" + String(name) + "'");
	}
	// Reduced right away, so that an enclosing expression meets the reduced form as its operand.
	return _reduce_expression(constructor);
}

// Members, indices and operators behind an operand.
ShaderLanguage::Node *ShaderLanguage::_parse_postfix(BlockNode *p_block, const BuiltIns &p_builtin_types, Node *p_operand) {
	Node *operand = p_operand;
	// Each round wraps the operand once more, so v.xy.x becomes a member of a member. A failed
	// step sets the operand to null, which ends the loop and is passed on.
	while (operand) {
		const TokenPosition begin = _save_position();
		const TokenType type = _read_token().type;
		switch (type) {
			// Dropped without stepping back, so what stands behind the cursor is still read.
			case TK_CURSOR: break;
			case TK_PERIOD: operand = _parse_member(p_block, operand); break;
			case TK_BRACKET_OPEN: operand = _parse_index(p_block, p_builtin_types, operand); break;
			case TK_OP_INCREMENT:
			case TK_OP_DECREMENT: {
				OperatorNode *step = _new_operator(type == TK_OP_INCREMENT ? OP_POST_INCREMENT : OP_POST_DECREMENT, { operand });
				if (!_validate_operator(step)) {
					return _record_error("Invalid base type for increment/decrement operator");
				}
				// Refuses a second step such as a++ ++, because the first has made the operand an
				// operator that isn't assignable.
				if (!_check_assignable(operand)) {
					return _record_error("Invalid use of increment/decrement operator in constant expression.");
				}
				operand = step;
				break;
			}
			default: _restore_position(begin); return operand;
		}
	}
	return nullptr;
}

// What a choice of components gives; void when the type hasn't got them.
static ShaderLanguage::DataType get_member_type(ShaderLanguage::DataType p_type, const String &p_name) {
	const ShaderDataType &type = SHADER_DATA_TYPES[p_type];
	// Scalars have no components to name, and more than four letters would exceed the largest
	// vector. An empty name is caught by _parse_member() before it gets here.
	if (type.component_count < 2 || is_matrix_type(p_type) || p_name.length() > 4) {
		return ShaderLanguage::TYPE_VOID;
	}
	for (int i = 0; i < p_name.length(); ++i) {
		const std::u16string_view letters = u"xyzwrgba";
		const size_t index = letters.find(p_name[i]);
		// Both sets of letters map to 0 to 3 by the remainder: b is found at 6 and means component
		// 2, which a vec3 has and a vec2 hasn't.
		if (index == letters.npos || int(index % 4) >= type.component_count) {
			return ShaderLanguage::TYPE_VOID;
		}
	}
	// The number of letters sets the size, not the owner: xxyy of a vec2 is a vec4, and one letter
	// gives the scalar. Repeats are fine for reading; _check_assignable() refuses them for
	// writing.
	return get_vector_type(type.scalar, p_name.length());
}

ShaderLanguage::Node *ShaderLanguage::_parse_member(BlockNode *p_block, Node *p_owner) {
	MemberNode *member = _new_node<MemberNode>();
	member->base_type = p_owner->get_datatype();
	member->owner = p_owner;
	member->depth = p_owner->depth + 1;
	// The base type is noted before the name is checked, so completion gets it even while the
	// member is still missing or invalid.
	if (_read_completable_identifier(p_block, COMPLETE_MEMBER, member->name)) {
		completion_base_type = member->base_type;
	}
	if (!member->name) {
		return _record_error("Expected identifier as member");
	}
	member->datatype = get_member_type(member->base_type, member->name);
	if (member->datatype == TYPE_VOID) {
		return _record_error("Invalid member for " + get_datatype_name(member->base_type) + " expression: ." + member->name);
	}
	return member;
}

ShaderLanguage::Node *ShaderLanguage::_parse_index(BlockNode *p_block, const BuiltIns &p_builtin_types, Node *p_base) {
	Node *index = _parse_reduced_expression(p_block, p_builtin_types);
	if (!index) {
		return nullptr;
	}
	if (!is_integer(index)) {
		return _record_error("Only integer datatypes are allowed for indexing");
	}
	const DataType type = p_base->get_datatype();
	const int count = get_index_count(type);
	if (count < 2) {
		return _record_error("Object of type '" + get_datatype_name(type) + "' can't be indexed");
	}
	if (index->type != Node::TYPE_CONSTANT) {
		return _record_error("Only integer constants are allowed as index at the moment");
	}
	// Compared as unsigned, so that one test also catches negative values: -1 turns into
	// 4294967295.
	if (static_cast<ConstantNode *>(index)->values[0].uint >= uint32_t(count)) {
		return _record_error("Index out of range (0-" + itos(count - 1) + ")");
	}
	OperatorNode *node = _new_operator(OP_INDEX, { p_base, index });
	// Indexing a matrix gives a column, indexing a vector a scalar: mat3 gives vec3, vec3 gives
	// float. The type is set here because this node doesn't pass through _validate_operator().
	node->return_type = get_vector_type(SHADER_DATA_TYPES[type].scalar, is_matrix_type(type) ? count : 1);
	return _expect(TK_BRACKET_CLOSE, "Expected ']' after indexing expression") ? node : nullptr;
}

// Whether a function may write its result there.
bool ShaderLanguage::_is_out_argument(const Node *p_node) const {
	switch (p_node->type) {
		case Node::TYPE_CONSTANT:
		// Covers operators as a whole, an index into a vector among them.
		case Node::TYPE_OPERATOR: return false;
		case Node::TYPE_ARRAY: {
			const ArrayNode *array = static_cast<const ArrayNode *>(p_node);
			// An element can be written, the result of a call on the array can't.
			return !array->call_expression && !array->is_const;
		}
		case Node::TYPE_VARIABLE: {
			const VariableNode *variable = static_cast<const VariableNode *>(p_node);
			return !variable->is_const && !shader->constants.has(variable->name) && !shader->uniforms.has(variable->name);
		}
		default: return true;
	}
}

bool ShaderLanguage::_check_assignable(const Node *p_node, String *r_message) const {
	// The message is optional; callers that pass no string report a text of their own.
	const auto refuse = [r_message](const char *p_message) {
		if (r_message) {
			*r_message = tr(p_message);
		}
		return false;
	};
	// A varying may be written in the function named vertex and nowhere else.
	const auto is_foreign_varying = [this](const StringName &p_name) {
		return shader->varyings.has(p_name) && current_function_name != "vertex";
	};
	const Node *node = p_node;
	// Follows the expression down to the variable or array that would really be written: v.xy[0]
	// leads over the index and the member to v.
	while (true) {
		switch (node->type) {
			case Node::TYPE_OPERATOR: {
				const OperatorNode *op = static_cast<const OperatorNode *>(node);
				if (op->op == OP_CALL) {
					return refuse("Assignment to function.");
				}
				if (op->op != OP_INDEX && PRIORITIES[op->op] != ASSIGN_PRIORITY) {
					return refuse("Assignment to constant expression.");
				}
				// An index leads to its base, an assignment to its right side. The list joins a =
				// b = c as (a = b) = c, and what the second = writes to is b.
				node = op->arguments[op->op == OP_INDEX ? 0 : 1];
				break;
			}
			case Node::TYPE_MEMBER: {
				const MemberNode *member = static_cast<const MemberNode *>(node);
				const String name = member->name;
				for (int i = 1; i < name.length(); ++i) {
					// Looks for an earlier place of the same letter: in xx the second x is found
					// at 0, before its own place 1. For xy each letter is found where it stands.
					if (name.find_char(name[i]) < i) {
						return refuse("A component can't be assigned twice.");
					}
				}
				node = member->owner;
				break;
			}
			case Node::TYPE_VARIABLE: {
				const VariableNode *variable = static_cast<const VariableNode *>(node);
				if (shader->uniforms.has(variable->name)) {
					return refuse("Assignment to uniform.");
				}
				if (is_foreign_varying(variable->name)) {
					return refuse("Varyings can only be assigned in vertex function.");
				}
				return !variable->is_const && !shader->constants.has(variable->name) ? true : refuse("Constants cannot be modified.");
			}
			case Node::TYPE_ARRAY: {
				const ArrayNode *array = static_cast<const ArrayNode *>(node);
				if (array->is_const) {
					return refuse("Constants cannot be modified.");
				}
				return !is_foreign_varying(array->name) ? true : refuse("Varyings can only be assigned in vertex function.");
			}
			default: return refuse("Assignment to constant expression.");
		}
	}
}

// Joins what lies in the list from p_first on. Every priority takes one walk from left to right.
ShaderLanguage::Node *ShaderLanguage::_build_tree(uint32_t p_first) {
	// One bit for each priority that occurs, so that only those get a walk.
	uint32_t priorities = 0;
	for (uint32_t i = p_first; i < expression_list.size(); ++i) {
		priorities |= expression_list[i].is_operator ? 1u << PRIORITIES[expression_list[i].op] : 0;
	}
	// The lowest bit is the strongest priority, and each round clears it. For a + b * c the bits 4
	// and 5 are set, so * is joined before +. A lone operand sets no bit and is returned as it is.
	for (; priorities != 0; priorities &= priorities - 1) {
		const int priority = std::countr_zero(priorities);
		if (!(priority == PREFIX_PRIORITY ? _build_prefix_operators(p_first) : _build_infix_operators(p_first, priority))) {
			return nullptr;
		}
	}
	return expression_list[p_first].node;
}

// Replaces each run of prefix operators and its operand by one node and moves the rest up: a - -b
// shrinks from four entries to three. Infix operators are copied unchanged. Afterwards operands
// and operators alternate, which _build_infix_operators() needs.
bool ShaderLanguage::_build_prefix_operators(uint32_t p_first) {
	uint32_t end = p_first;
	for (uint32_t i = p_first; i < expression_list.size(); ++i) {
		uint32_t operand = i;
		// Needs no bound, because _parse_operands() never leaves a prefix operator without an
		// operand behind it.
		while (expression_list[operand].is_operator && PRIORITIES[expression_list[operand].op] == PREFIX_PRIORITY) {
			++operand;
		}
		Expression joined = expression_list[operand];
		// Runs backwards from the operand, so that in !-a the negation is applied first.
		for (uint32_t j = operand; j-- > i;) {
			const Operator op = expression_list[j].op;
			if ((op == OP_INCREMENT || op == OP_DECREMENT) && !_check_assignable(joined.node)) {
				return _record_error("Can't use increment/decrement operator in constant expression.");
			}
			OperatorNode *node = _new_operator(op, { joined.node });
			if (!_validate_operator(node)) {
				return _record_error("Invalid arguments to unary operator '" + get_operator_text(op) + "' :" + describe_types(node));
			}
			joined.node = node;
		}
		expression_list[end++] = joined;
		i = operand;
	}
	expression_list.resize(end);
	return true;
}

// Compacts the list in place: i reads, end writes and never overtakes it. For a - b * c at the
// priority of *, the minus and b are kept, then b and c are joined, which leaves a, - and the
// product.
bool ShaderLanguage::_build_infix_operators(uint32_t p_first, int p_priority) {
	// The list starts with an operand, and from here on every second entry is one.
	uint32_t end = p_first + 1;
	for (uint32_t i = end; i < expression_list.size(); i += 2) {
		const Operator op = expression_list[i].op;
		Node *right = expression_list[i + 1].node;
		if (PRIORITIES[op] != p_priority) {
			expression_list[end++] = expression_list[i];
			expression_list[end++] = expression_list[i + 1];
			continue;
		}
		// A reference to the last operand kept. The joined node replaces it and becomes the left
		// side of the next operator, so a - b - c is read as (a - b) - c.
		Node *&left = expression_list[end - 1].node;
		OperatorNode *node = nullptr;
		if (p_priority == SELECT_PRIORITY) {
			// Stronger operators are joined by now, so the matching colon has to be the very next
			// operator. Where it exists, the operand at i + 3 does too.
			if (i + 2 >= expression_list.size() || expression_list[i + 2].op != OP_SELECT_ELSE) {
				return _record_error("Missing matching ':' for select operator");
			}
			node = _new_operator(op, { left, right, expression_list[i + 3].node });
			if (!_validate_operator(node)) {
				return _record_error("Invalid argument to ternary ?: operator: " + describe_types(node));
			}
			// Skips the colon and its operand on top of the step of the loop.
			i += 2;
		} else {
			String message;
			// Checked before the types, so writing to a constant is reported as such even when the
			// types don't fit either.
			if (p_priority == ASSIGN_PRIORITY && !_check_assignable(left, &message)) {
				return _record_error(message);
			}
			node = _new_operator(op, { left, right });
			if (!_validate_operator(node)) {
				return _record_error("Invalid arguments to operator '" + get_operator_text(op) + "' :" + describe_types(node));
			}
		}
		left = node;
	}
	expression_list.resize(end);
	return true;
}
