/*
 * Parses the text of an expression into a tree, kept as one flat array of nodes that refer to each
 * other by index. `parse_dialect` resets all state and reads the first token; `_parse_expression`
 * then collects operands and operators, `_parse_operand` reads each value and calls back for what
 * stands in brackets, and `_reduce` turns the collected list into operator nodes by priority. They
 * all share `token`, the one token of lookahead. A failure travels up as -1 or false with
 * `error_set`, and the nodes are then thrown away.
 */
#include "core/algorithms/expression.h"

#include "core/object/class_db.h"

// Levels of a tree. Long sums and chains of members make deep trees too, though nothing in them is nested.
static constexpr int MAX_TREE_DEPTH = 4 * MAX_VALUE_DEPTH;

// The lowest binds tightest; -1 for what the language lacks.
static constexpr int get_priority(Variant::Operator p_operator) {
	switch (p_operator) {
		case Variant::OP_BIT_NEGATE: return 0;
		case Variant::OP_NEGATE: return 1;
		case Variant::OP_MULTIPLY:
		case Variant::OP_DIVIDE:
		case Variant::OP_MODULE: return 2;
		case Variant::OP_ADD:
		case Variant::OP_SUBTRACT: return 3;
		case Variant::OP_SHIFT_LEFT:
		case Variant::OP_SHIFT_RIGHT: return 4;
		case Variant::OP_BIT_AND: return 5;
		case Variant::OP_BIT_XOR: return 6;
		case Variant::OP_BIT_OR: return 7;
		case Variant::OP_LESS:
		case Variant::OP_LESS_EQUAL:
		case Variant::OP_GREATER:
		case Variant::OP_GREATER_EQUAL:
		case Variant::OP_EQUAL:
		case Variant::OP_NOT_EQUAL: return 8;
		case Variant::OP_IN: return 9;
		// Looser than comparisons, so `not a == b` negates the result of `a == b`.
		case Variant::OP_NOT: return 10;
		case Variant::OP_AND: return 11;
		case Variant::OP_OR: return 12;
		default: return -1;
	}
}
// Must be the highest number above, or `_reduce` stops before it has handled the loosest
// operators.
static constexpr int LOWEST_PRIORITY = 12;

// A minus sign counts only once `_parse_expression` has turned it from OP_SUBTRACT into OP_NEGATE.
static bool is_unary(Variant::Operator p_operator) {
	return p_operator == Variant::OP_BIT_NEGATE || p_operator == Variant::OP_NEGATE || p_operator == Variant::OP_NOT;
}

bool Expression::_accept(TokenType p_type) {
	if (token.type != p_type) {
		return false;
	}
	_advance();
	return true;
}

bool Expression::_expect(TokenType p_type, const char *p_error) {
	if (!_accept(p_type)) {
		record_error(p_error);
		return false;
	}
	return true;
}

// Returns an index and not a pointer, because adding further nodes may move the array.
int Expression::_add_node(NodeType p_type, int p_index) {
	ENode node;
	node.type = p_type;
	node.index = p_index;
	uses_base = uses_base || p_type == NODE_SELF;
	nodes.push_back(node);
	return nodes.size() - 1;
}

// The child must be complete.
void Expression::_add_child(int p_node, int p_child) {
	// Children form a chain through `next_sibling`, in the order in which they are added;
	// `last_child` saves walking it.
	ENode *tree = nodes.ptrw();
	ENode &node = tree[p_node];
	(node.last_child < 0 ? node.first_child : tree[node.last_child].next_sibling) = p_child;
	node.last_child = p_child;
	++node.child_count;
	// The depth of the child is read once, now. Anything added below the child later would not be
	// counted here, so trees must be built from the leaves up.
	node.depth = MAX(node.depth, tree[p_child].depth + 1);
	if (node.depth > MAX_TREE_DEPTH) {
		record_error("The expression is too long.");
	}
}

// A list of operands with operators before and between them.
int Expression::_parse_expression() {
	if (nesting == MAX_VALUE_DEPTH) {
		return record_error("The expression is nested too deeply.");
	}
	++nesting;
	LocalVector<ExpressionNode> parts;
	while (true) {
		while (token.type == TK_OPERATOR) {
			// Where an operand is due, a minus is a sign: `a - -b` gives a, OP_SUBTRACT,
			// OP_NEGATE, b. Any other operator that isn't a prefix leaves the loop, and
			// `_parse_operand` reports it.
			const Variant::Operator op = token.index == Variant::OP_SUBTRACT ? Variant::OP_NEGATE : Variant::Operator(token.index);
			if (!is_unary(op)) {
				break;
			}
			parts.push_back({ op });
			_advance();
		}
		const int operand = _parse_operand();
		// The flag is checked too, since `_add_child` can record an error while the operand still
		// has a valid index.
		if (operand < 0 || error_set) {
			return -1;
		}
		// OP_MAX marks an operand. It has no priority, so `_reduce` carries it through each level.
		parts.push_back({ Variant::OP_MAX, operand });
		if (token.type != TK_OPERATOR) {
			break;
		}
		parts.push_back({ Variant::Operator(token.index) });
		_advance();
	}
	// Ways out with an error skip this, which does no harm: the parse is then given up, and the
	// next one starts from 0.
	--nesting;
	return _reduce(parts);
}

// One value with the members, elements and calls that follow it.
int Expression::_parse_operand() {
	int operand = -1;
	// Kept now because `_advance` replaces the token before the index is used.
	const int index = token.index;
	switch (token.type) {
		case TK_PARENTHESIS_OPEN:
			_advance();
			operand = _parse_expression();
			if (operand < 0 || !_expect(TK_PARENTHESIS_CLOSE, "Expected ')'")) {
				return -1;
			}
			break;
		case TK_BRACKET_OPEN:
		case TK_CURLY_BRACKET_OPEN: {
			const bool is_array = token.type == TK_BRACKET_OPEN;
			_advance();
			operand = _add_node(is_array ? NODE_ARRAY : NODE_DICTIONARY);
			if (!_parse_list(operand, is_array ? TK_BRACKET_CLOSE : TK_CURLY_BRACKET_CLOSE)) {
				return -1;
			}
			_advance();
		} break;
		case TK_IDENTIFIER: {
			const String name = token.value;
			const int input = input_names.find(name);
			if (input < 0 && !dialect->has_short_forms) {
				return record_error(
						"Invalid input identifier '" + name + "'. For script variables, use self (locals are for inputs)." + name);
			}
			_advance();
			// With short forms, a name before a parenthesis is a method of self even if an input
			// has the same name, and a name that is no input is a member of self.
			const bool is_input = input >= 0 && (token.type != TK_PARENTHESIS_OPEN || !dialect->has_short_forms);
			operand = is_input ? _add_node(NODE_INPUT, input) : _parse_member(_add_node(NODE_SELF), name);
		} break;
		case TK_BUILTIN_FUNC:
		case TK_BASIC_TYPE: {
			const bool is_func = token.type == TK_BUILTIN_FUNC;
			_advance();
			if (!_expect(TK_PARENTHESIS_OPEN, "Expected '('")) {
				return -1;
			}
			operand = _add_node(is_func ? NODE_BUILTIN_FUNC : NODE_CONSTRUCTOR, index);
			if (!_parse_list(operand, TK_PARENTHESIS_CLOSE)) {
				return -1;
			}
			const int argument_count = is_func ? dialect->get_func_argument_count(index) : 0;
			// Can be checked only after the list, when all arguments are children of the node.
			// Constructors aren't checked here.
			if (is_func && nodes[operand].child_count != argument_count) {
				return record_error("Builtin func '" + dialect->get_func_name(index) + "' expects " + String::num_int64(argument_count) +
						" arguments.");
			}
			_advance();
		} break;
		case TK_SELF:
			operand = _add_node(NODE_SELF);
			_advance();
			break;
		case TK_CONSTANT:
			operand = _add_node(NODE_CONSTANT);
			nodes.write[operand].value = token.value;
			_advance();
			break;
		case TK_INPUT:
			operand = _add_node(NODE_INPUT, index);
			_advance();
			break;
		default: return record_error("Expected expression.");
	}

	// Each turn wraps what was read so far, so `a.b[0]` becomes an index node around the member
	// `b` of `a`.
	while (operand >= 0) {
		if (_accept(TK_BRACKET_OPEN)) {
			const int key = _parse_expression();
			if (key < 0 || !_expect(TK_BRACKET_CLOSE, "Expected ']' at end of index.")) {
				return -1;
			}
			const int base = operand;
			operand = _add_node(NODE_INDEX);
			_add_child(operand, base);
			_add_child(operand, key);
		} else if (_accept(TK_PERIOD)) {
			const StringName name = token.value;
			if (!_expect(TK_IDENTIFIER, "Expected identifier after '.'")) {
				return -1;
			}
			operand = _parse_member(operand, name);
		} else {
			break;
		}
	}
	return operand;
}

// What follows the name tells whether it is called.
int Expression::_parse_member(int p_base, const StringName &p_name) {
	const bool is_call = _accept(TK_PARENTHESIS_OPEN);
	const int node = _add_node(is_call ? NODE_CALL : NODE_NAMED_INDEX);
	nodes.write[node].name = p_name;
	// The object comes first, so the arguments of a call start at its second child.
	_add_child(node, p_base);
	if (is_call) {
		if (!_parse_list(node, TK_PARENTHESIS_CLOSE)) {
			return -1;
		}
		_advance();
	}
	return node;
}

// Stops at the closing token, which may follow a comma.
bool Expression::_parse_list(int p_node, TokenType p_close) {
	const auto parse_child = [&] {
		const int child = _parse_expression();
		if (child >= 0) {
			_add_child(p_node, child);
		}
		return child >= 0;
	};
	while (token.type != p_close) {
		if (!parse_child()) {
			return false;
		}
		// Keys and values become children in turn: `{a: b, c: d}` has four.
		if (p_close == TK_CURLY_BRACKET_CLOSE && (!_expect(TK_COLON, "Expected ':'") || !parse_child())) {
			return false;
		}
		if (!_accept(TK_COMMA) && token.type != p_close) {
			record_error("Expected ',' or '" + String::chr(p_close) + "'");
			return false;
		}
	}
	return true;
}

// Gives the operators their operands, one level of priority after the other and each from left to right.
int Expression::_reduce(LocalVector<ExpressionNode> &r_parts) {
	for (int priority = 0; priority <= LOWEST_PRIORITY && r_parts.size() > 1; ++priority) {
		// The list is compacted in place. `kept` never passes `i`, so no part is overwritten
		// before it is read. In `1 + 2 * 3 - 4` the product is folded first, then the sum, then
		// the difference.
		uint32_t kept = 0;
		for (uint32_t i = 0; i < r_parts.size(); ++i) {
			const ExpressionNode part = r_parts[i];
			if (get_priority(part.op) != priority) {
				r_parts[kept++] = part;
			} else if (is_unary(part.op)) {
				// Prefix operators in a row apply from right to left.
				uint32_t last = i;
				// Takes in the whole row of prefixes up to the operand, even looser ones: `- not a
				// == b` negates `not a` before the comparison. The list ends with an operand, so
				// the loop does too.
				while (r_parts[last].op != Variant::OP_MAX) {
					++last;
				}
				int operand = r_parts[last].node;
				for (uint32_t j = last; j-- > i;) {
					const int node = _add_node(NODE_OPERATOR, r_parts[j].op);
					_add_child(node, operand);
					operand = node;
				}
				r_parts[kept++] = { Variant::OP_MAX, operand };
				i = last;
			} else {
				const ExpressionNode next = r_parts[++i];
				// What follows may be a prefix that is looser than this operator and thus not
				// folded yet: `a * not b` fails here, while `a * -b` and `a and not b` work.
				if (next.op != Variant::OP_MAX) {
					return record_error("Unexpected two consecutive operators.");
				}
				const int node = _add_node(NODE_OPERATOR, part.op);
				_add_child(node, r_parts[kept - 1].node);
				_add_child(node, next.node);
				r_parts[kept - 1].node = node;
			}
		}
		r_parts.resize(kept);
	}
	if (r_parts.size() > 1) {
		// A prefix operator stands between two operands.
		record_error("Yet another parser bug....");
		FAIL_NOW_V(-1);
	}
	return r_parts[0].node;
}

Error Expression::parse(const String &p_expression, const Vector<String> &p_input_names) {
	return parse_dialect(OWN_DIALECT, p_expression, p_input_names);
}

// Starts from a clean state, so one object can parse again and again. Only a pointer to the
// dialect is kept, so the dialect must live at least as long as it is used.
Error Expression::parse_dialect(const Dialect &p_dialect, const String &p_expression, const Vector<String> &p_input_names) {
	dialect = &p_dialect;
	uses_base = false;
	nodes = Vector<ENode>();
	error_text = String();
	error_set = false;
	expression = p_expression;
	input_names = p_input_names;
	position = 0;
	nesting = 0;

	_advance();
	root = _parse_expression();
	token = Token();
	// Decides by the flag and not by `root`, which can be a valid index although an error was
	// recorded.
	if (error_set) {
		nodes = Vector<ENode>();
		return ERR_INVALID_PARAMETER;
	}
	return OK;
}

void Expression::_bind_methods() {
	ClassDB::bind_method({ "parse", "expression", "input_names" }, &Expression::parse, PoolStringArray());
	ClassDB::bind_method({ "execute", "inputs", "base_instance", "show_error" }, &Expression::execute, Array(), Variant(), true);
	ClassDB::bind_method({ "has_execute_failed" }, &Expression::has_execute_failed);
	ClassDB::bind_method({ "get_error_text" }, &Expression::get_error_text);
}
