// Expressions: operands with what follows them are read into a flat row, which is then folded into a tree by precedence.
#include "core/containers/local_vector.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/parser/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;
using Operator = ZBScriptParser::OperatorNode::Operator;

// Nothing here checks the order of the row. _parse_expression keeps it valid: any prefix
// operators, one operand, then an infix operator before the next such group. `-a + b` becomes NEG,
// a, ADD, b.
void ZBScriptParser::ExpressionState::add(Node *p_operand) {
	Expression item;
	item.node = p_operand;
	row.push_back(item);
}

void ZBScriptParser::ExpressionState::add(OperatorNode::Operator p_op) {
	Expression item;
	item.is_op = true;
	item.op = p_op;
	row.push_back(item);
}

// Kept apart from the numbers below because _build_expression must recognise this one level:
// conditionals take three operands and are joined by _join_conditionals.
static constexpr int CONDITIONAL_PRECEDENCE = 14;

// Begins at -1; operators of lower precedence bind tighter.
static int get_precedence(Operator p_op) {
	// The numbers decide the shape of the tree: in `not a == b` the comparison (8) is joined
	// before the `not` (11), which gives not (a == b), while `-a * b` negates a (1) before
	// multiplying (2).
	switch (p_op) {
		case ZBScriptParser::OperatorNode::OP_IS:
		case ZBScriptParser::OperatorNode::OP_IS_BUILTIN: return -1;
		case ZBScriptParser::OperatorNode::OP_BIT_INVERT: return 0;
		case ZBScriptParser::OperatorNode::OP_NEG:
		case ZBScriptParser::OperatorNode::OP_POS: return 1;
		case ZBScriptParser::OperatorNode::OP_MUL:
		case ZBScriptParser::OperatorNode::OP_DIV:
		case ZBScriptParser::OperatorNode::OP_MOD: return 2;
		case ZBScriptParser::OperatorNode::OP_ADD:
		case ZBScriptParser::OperatorNode::OP_SUB: return 3;
		case ZBScriptParser::OperatorNode::OP_SHIFT_LEFT:
		case ZBScriptParser::OperatorNode::OP_SHIFT_RIGHT: return 4;
		case ZBScriptParser::OperatorNode::OP_BIT_AND: return 5;
		case ZBScriptParser::OperatorNode::OP_BIT_XOR: return 6;
		case ZBScriptParser::OperatorNode::OP_BIT_OR: return 7;
		case ZBScriptParser::OperatorNode::OP_EQUAL:
		case ZBScriptParser::OperatorNode::OP_NOT_EQUAL:
		case ZBScriptParser::OperatorNode::OP_LESS:
		case ZBScriptParser::OperatorNode::OP_LESS_EQUAL:
		case ZBScriptParser::OperatorNode::OP_GREATER:
		case ZBScriptParser::OperatorNode::OP_GREATER_EQUAL: return 8;
		case ZBScriptParser::OperatorNode::OP_IN: return 10;
		case ZBScriptParser::OperatorNode::OP_NOT: return 11;
		case ZBScriptParser::OperatorNode::OP_AND: return 12;
		case ZBScriptParser::OperatorNode::OP_OR: return 13;
		case ZBScriptParser::OperatorNode::OP_TERNARY_IF:
		case ZBScriptParser::OperatorNode::OP_TERNARY_ELSE: return CONDITIONAL_PRECEDENCE;
		// Of the operators in INFIX_OPERATORS, the assignments are the ones without a case above,
		// so they are joined last, after both sides are complete. A new operator without a case
		// would land here too.
		default: return 15;
	}
}

// A range test, so it depends on the order of the enum: an operator declared between these two is
// folded as a prefix one.
static bool is_prefix(Operator p_op) {
	return p_op >= ZBScriptParser::OperatorNode::OP_NEG && p_op <= ZBScriptParser::OperatorNode::OP_BIT_INVERT;
}

struct InfixOperator {
	Token token;
	Operator op;
};

// A token that is not listed ends the expression, which is how `)`, `,` and `:` stop it without
// special handling. `not` is absent because it is read as a prefix only.
static constexpr InfixOperator INFIX_OPERATORS[] = {
	{ Token::TK_OP_IN, Operator::OP_IN },
	{ Token::TK_OP_EQUAL, Operator::OP_EQUAL },
	{ Token::TK_OP_NOT_EQUAL, Operator::OP_NOT_EQUAL },
	{ Token::TK_OP_LESS, Operator::OP_LESS },
	{ Token::TK_OP_LESS_EQUAL, Operator::OP_LESS_EQUAL },
	{ Token::TK_OP_GREATER, Operator::OP_GREATER },
	{ Token::TK_OP_GREATER_EQUAL, Operator::OP_GREATER_EQUAL },
	{ Token::TK_OP_AND, Operator::OP_AND },
	{ Token::TK_OP_OR, Operator::OP_OR },
	{ Token::TK_OP_ADD, Operator::OP_ADD },
	{ Token::TK_OP_SUB, Operator::OP_SUB },
	{ Token::TK_OP_MUL, Operator::OP_MUL },
	{ Token::TK_OP_DIV, Operator::OP_DIV },
	{ Token::TK_OP_MOD, Operator::OP_MOD },
	{ Token::TK_OP_SHIFT_LEFT, Operator::OP_SHIFT_LEFT },
	{ Token::TK_OP_SHIFT_RIGHT, Operator::OP_SHIFT_RIGHT },
	{ Token::TK_OP_ASSIGN, Operator::OP_ASSIGN },
	{ Token::TK_OP_ASSIGN_ADD, Operator::OP_ASSIGN_ADD },
	{ Token::TK_OP_ASSIGN_SUB, Operator::OP_ASSIGN_SUB },
	{ Token::TK_OP_ASSIGN_MUL, Operator::OP_ASSIGN_MUL },
	{ Token::TK_OP_ASSIGN_DIV, Operator::OP_ASSIGN_DIV },
	{ Token::TK_OP_ASSIGN_MOD, Operator::OP_ASSIGN_MOD },
	{ Token::TK_OP_ASSIGN_SHIFT_LEFT, Operator::OP_ASSIGN_SHIFT_LEFT },
	{ Token::TK_OP_ASSIGN_SHIFT_RIGHT, Operator::OP_ASSIGN_SHIFT_RIGHT },
	{ Token::TK_OP_ASSIGN_BIT_AND, Operator::OP_ASSIGN_BIT_AND },
	{ Token::TK_OP_ASSIGN_BIT_OR, Operator::OP_ASSIGN_BIT_OR },
	{ Token::TK_OP_ASSIGN_BIT_XOR, Operator::OP_ASSIGN_BIT_XOR },
	{ Token::TK_OP_BIT_AND, Operator::OP_BIT_AND },
	{ Token::TK_OP_BIT_OR, Operator::OP_BIT_OR },
	{ Token::TK_OP_BIT_XOR, Operator::OP_BIT_XOR },
	{ Token::TK_PR_IS, Operator::OP_IS },
	{ Token::TK_CF_IF, Operator::OP_TERNARY_IF },
	{ Token::TK_CF_ELSE, Operator::OP_TERNARY_ELSE },
};

// Depends on the token enum keeping the assignment tokens together, with TK_OP_ASSIGN first and
// TK_OP_ASSIGN_BIT_XOR last.
bool ZBScriptParser::_is_assignment(Token p_token) { return p_token >= Token::TK_OP_ASSIGN && p_token <= Token::TK_OP_ASSIGN_BIT_XOR; }

// Passes the token only when it matches; after a mismatch the tokenizer still stands at the
// unexpected token.
bool ZBScriptParser::_expect(Token p_token, const char *p_error) {
	if (tokenizer->get_token() != p_token) {
		_set_error(p_error);
		return false;
	}
	tokenizer->advance();
	return true;
}

void ZBScriptParser::_skip_newlines() {
	while (tokenizer->get_token() == Token::TK_NEWLINE) {
		tokenizer->advance();
	}
}

// Line breaks end an expression, except inside parentheses.
void ZBScriptParser::_skip_free_newlines() {
	if (parenthesis > 0) {
		_skip_newlines();
	}
}

// Each round of the loop reads one operand with its prefixes and postfixes, and goes on as long as
// an infix operator follows. The row therefore always ends with an operand, which the folding
// relies on when it looks to the right of an operator.
ZBScriptParser::Node *ZBScriptParser::_parse_expression(Node *p_parent, bool p_static, bool p_allow_assign, bool p_parsing_constant) {
	// It needs a name: an unnamed temporary would be destroyed at the end of this statement
	// instead of when the function returns.
	const Nesting nesting(this);
	ExpressionState state{ p_parent, p_static, p_allow_assign, p_parsing_constant, {} };
	// Taken before any line break is skipped. Every operator joined from this row gets this line,
	// even when the expression spans several.
	const int line = tokenizer->get_token_line();
	do {
		_skip_free_newlines();
		while (!error_set && _parse_prefix_operator(state)) {
			_skip_free_newlines();
		}
		Node *operand = error_set ? nullptr : _parse_operand(state);
		if (operand) {
			operand = _parse_postfixes(operand, state);
		}
		if (!operand || error_set) {
			return nullptr;
		}
		// Has to come before the infix check, so that inside parentheses an operator may begin the
		// next line.
		_skip_free_newlines();
		state.add(operand);
	} while (_parse_infix_operator(state));
	// _parse_infix_operator returns false both at the end of the expression and after an error, so
	// the two are told apart here.
	return error_set ? nullptr : _build_expression(state.row, line);
}

// The completion cursor may stand where an operand is expected, and is passed like an operator.
bool ZBScriptParser::_parse_prefix_operator(ExpressionState &r_state) {
	Operator op;
	switch (tokenizer->get_token()) {
		case Token::TK_CURSOR: tokenizer->advance(); return true;
		case Token::TK_OP_ADD: op = Operator::OP_POS; break;
		case Token::TK_OP_SUB: op = Operator::OP_NEG; break;
		case Token::TK_OP_NOT: op = Operator::OP_NOT; break;
		case Token::TK_OP_BIT_INVERT: op = Operator::OP_BIT_INVERT; break;
		default: return false;
	}
	tokenizer->advance();
	// A run of prefix operators is folded in one go at the level of its tightest one. In `- not a
	// == b` the `not` would be pulled in with the sign and apply to a alone, not to the
	// comparison.
	if (op != Operator::OP_NOT && tokenizer->get_token() == Token::TK_OP_NOT) {
		_set_error("Misplaced 'not'.");
	}
	r_state.add(op);
	return true;
}

bool ZBScriptParser::_parse_infix_operator(ExpressionState &r_state) {
	const Token token = tokenizer->get_token();
	const InfixOperator *infix = std::begin(INFIX_OPERATORS);
	while (infix != std::end(INFIX_OPERATORS) && infix->token != token) {
		++infix;
	}
	if (infix == std::end(INFIX_OPERATORS)) {
		return false;
	}

	if (_is_assignment(token)) {
		// The last item is the operand that _parse_expression has just added, so its node is set.
		Node *target = r_state.row[r_state.row.size() - 1].node;
		if (!r_state.allow_assign || target->type == Node::TYPE_CAST) {
			_set_error("Unexpected assign.");
			return false;
		}
		// Allows one assignment per expression: in `a = b = c` the second `=` finds this false and
		// is an error. Subscripts read after this point inherit the false as well.
		r_state.allow_assign = false;
		if (token == Token::TK_OP_ASSIGN && tokenizer->get_token(1) == Token::TK_CURSOR) {
			_record_completion(COMPLETION_ASSIGN);
			completion_node = target;
			// Passes the `=`, so that the advance shared by all operators below passes the cursor
			// instead.
			tokenizer->advance();
		}
	}
	r_state.add(infix->op);
	tokenizer->advance();
	return true;
}

// Members, subscripts and calls, then one cast of all that.
ZBScriptParser::Node *ZBScriptParser::_parse_postfixes(Node *p_operand, const ExpressionState &p_state) {
	Node *operand = p_operand;
	while (!error_set) {
		const Token token = tokenizer->get_token();
		if (token == Token::TK_BRACKET_OPEN) {
			operand = _parse_subscript(operand, p_state);
		} else if (token == Token::TK_PERIOD) {
			operand = _parse_member(operand, p_state);
		} else {
			break;
		}
	}
	// A loop rather than a single test, so that the second `as` of `a as B as C` reaches
	// _parse_cast and is reported there.
	while (!error_set && tokenizer->get_token() == Token::TK_PR_AS) {
		operand = _parse_cast(operand);
	}
	return error_set ? nullptr : operand;
}

ZBScriptParser::Node *ZBScriptParser::_parse_subscript(Node *p_base, const ExpressionState &p_state) {
	OperatorNode *subscript = alloc_node<OperatorNode>();
	subscript->op = Operator::OP_INDEX;
	tokenizer->advance();
	Node *index = _parse_expression(subscript, p_state.is_static, p_state.allow_assign, p_state.parsing_constant);
	if (!index || !_expect(Token::TK_BRACKET_CLOSE, "Expected ']'")) {
		return nullptr;
	}
	// The base comes first and the index second, also for chains: `a[1][2]` is an index node whose
	// first argument is the node of `a[1]`.
	subscript->arguments = { p_base, index };
	return _check_arguments(subscript) ? subscript : nullptr;
}

ZBScriptParser::Node *ZBScriptParser::_parse_member(Node *p_base, const ExpressionState &p_state) {
	if (!tokenizer->is_token_literal(1) && tokenizer->get_token(1) != Token::TK_CURSOR) {
		_set_error("Expected identifier as member");
		return nullptr;
	}
	OperatorNode *member = alloc_node<OperatorNode>();
	// Looks ahead from the period: token 1 is the name and token 2 would be the opening
	// parenthesis. It is decided before the name is read because the kind of completion depends on
	// it.
	const bool is_call = tokenizer->get_token(2) == Token::TK_PARENTHESIS_OPEN;
	member->op = is_call ? Operator::OP_CALL : Operator::OP_INDEX_NAMED;
	tokenizer->advance();
	StringName name;
	if (_read_completable_identifier(is_call ? COMPLETION_METHOD : COMPLETION_INDEX, name)) {
		completion_node = member;
		if (!name) {
			// With the cursor directly behind the period there may be no name yet. The placeholder
			// gives the node a named second argument all the same.
			name = "@temp";
		}
	}
	// For a call, the real arguments are appended to this same list, so they start at index 2,
	// behind the base and the name.
	member->arguments = { p_base, _make_identifier(name, member->line) };
	if (is_call) {
		tokenizer->advance();
		return _parse_arguments_of(member, p_state);
	}
	return _check_arguments(member) ? member : nullptr;
}

ZBScriptParser::Node *ZBScriptParser::_parse_cast(Node *p_source) {
	if (p_source->type == Node::TYPE_CAST) {
		_set_error("Unexpected 'as'.");
		return nullptr;
	}
	CastNode *cast = alloc_node<CastNode>();
	// The `as` has not been passed yet: it is still the current token when the type hint is read.
	if (!_parse_type_hint(cast->cast_type)) {
		_set_error("Expected type after 'as'.");
		return nullptr;
	}
	cast->source_node = p_source;
	return _check_depth(cast, p_source) ? cast : nullptr;
}

// Joins operators with their operands, the tightest first, until one node is left. Of equal ones the leftmost comes first, but the
// rightmost of conditional values: those nest to the right.
ZBScriptParser::Node *ZBScriptParser::_build_expression(LocalVector<Expression> &r_row, int p_line) {
	// A set of the levels that occur in the row, one bit each, so that levels without operators
	// cost no pass. The shift by one makes room for -1: `is` uses bit 0 and the assignments bit
	// 16.
	uint32_t precedences = 0;
	for (const Expression &item : r_row) {
		precedences |= item.is_op ? 1u << (get_precedence(item.op) + 1) : 0;
	}
	// The step clears the lowest set bit, so the levels are visited from tightest to loosest. It
	// also runs after the `continue` below. A row with a single operand has no bits and is
	// returned as it is.
	for (; precedences && !error_set; precedences &= precedences - 1) {
		const int precedence = __builtin_ctz(precedences) - 1;
		if (precedence == CONDITIONAL_PRECEDENCE) {
			_join_conditionals(r_row, p_line);
			continue;
		}
		// The row is compacted in place: finished items are written at kept, which never passes i,
		// so unread items are not overwritten. For `2 + 3 * 4` the multiplication pass leaves 2,
		// +, (3 * 4) and kept is 3.
		uint32_t kept = 0;
		for (uint32_t i = 0; i < r_row.size(); ++i) {
			Expression item = r_row[i];
			if (item.is_op && get_precedence(item.op) == precedence) {
				if (is_prefix(item.op)) {
					const uint32_t first = i;
					// Takes the whole run up to the operand, including prefix operators of looser
					// levels. A later pass for those levels then simply finds nothing to join.
					while (r_row[i].is_op) {
						++i;
					}
					item.node = r_row[i].node;
					// Goes backwards from the operand, so the nearest operator is innermost: `~-x`
					// becomes ~(-x).
					for (uint32_t op = i; op > first; --op) {
						item.node = _make_operator(r_row[op - 1].op, { item.node }, p_line);
					}
				} else {
					++i;
					// Happens when a looser prefix operator follows: in `a == not b` the `not`
					// (11) is still unfolded when `==` (8) is joined.
					if (r_row[i].is_op) {
						_set_error("Unexpected two consecutive operators.");
						return nullptr;
					}
					// The left operand is the item written last. Taking it back makes equal
					// operators nest to the left: in `a - b - c` the second minus finds (a - b)
					// there.
					--kept;
					item.node = _make_operator(item.op, { r_row[kept].node, r_row[i].node }, p_line);
				}
				item.is_op = false;
			}
			r_row[kept++] = item;
		}
		r_row.resize(kept);
	}
	return error_set ? nullptr : r_row[0].node;
}

// Works from right to left and collects the finished items at the end of the row, from kept
// onwards. For `a if b else c`, reaching the `if` finds b, else, c at kept, kept + 1 and kept + 2,
// and a just before the `if`.
void ZBScriptParser::_join_conditionals(LocalVector<Expression> &r_row, int p_line) {
	const auto starts_with_else = [&] {
		for (const Expression &item : r_row) {
			if (item.is_op && get_precedence(item.op) == CONDITIONAL_PRECEDENCE) {
				return item.op == Operator::OP_TERNARY_ELSE;
			}
		}
		return false;
	};
	if (starts_with_else()) {
		_set_error("Unexpected operator");
		return;
	}
	const uint32_t count = r_row.size();
	uint32_t kept = count;
	for (uint32_t i = count; i > 0; --i) {
		Expression item = r_row[i - 1];
		if (item.is_op && item.op == Operator::OP_TERNARY_IF) {
			// The bounds test has to come first, since the items behind kept may be fewer than the
			// three that are needed.
			if (kept + 2 >= count || !r_row[kept + 1].is_op || r_row[kept + 1].op != Operator::OP_TERNARY_ELSE) {
				_set_error("Expected else after ternary if.");
				return;
			}
			--i;
			item.is_op = false;
			// The condition is the first argument, though it stands in the middle of the text: `a
			// if b else c` is stored as b, a, c.
			item.node = _make_operator(Operator::OP_TERNARY_IF, { r_row[kept].node, r_row[i - 1].node, r_row[kept + 2].node }, p_line);
			kept += 3;
		}
		r_row[--kept] = item;
	}
	// At least one conditional has been joined by now, so kept is above zero and the copy moves
	// items towards the front, which std::copy allows for overlapping ranges.
	std::copy(r_row.begin() + kept, r_row.end(), r_row.begin());
	r_row.resize(count - kept);
	// Every `if` has taken its `else` by now, so any conditional operator left is a surplus one,
	// as in `a if b else c else d`.
	if (starts_with_else()) {
		_set_error("Unexpected operator");
	}
}

ZBScriptParser::Node *ZBScriptParser::_parse_and_fold_expression(
		Node *p_parent, bool p_static, bool p_reduce_constant, bool p_allow_assign) {
	Node *expression = _parse_expression(p_parent, p_static, p_allow_assign, p_reduce_constant);
	if (!expression || error_set) {
		return nullptr;
	}
	// Folding can fail as well, so the error flag is checked again afterwards.
	expression = ZBScriptAnalyzer(*this).fold(expression, p_reduce_constant);
	return error_set ? nullptr : expression;
}

// Starts after the opening parenthesis and passes the closing one.
bool ZBScriptParser::_parse_call_arguments(Node *p_parent, Vector<Node *> &r_args, bool p_static, bool p_parsing_constant) {
	if (tokenizer->get_token() == Token::TK_CURSOR) {
		_record_completion(COMPLETION_CALL_ARGUMENTS);
		completion_node = p_parent;
		tokenizer->advance();
	}
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
		tokenizer->advance();
		return true;
	}
	const OpenParenthesis open(this);
	for (int index = 0;; ++index) {
		// The cursor inside a string argument shows up as a string constant followed by the
		// cursor. The text is recorded along with the index, which counts from 0 for the first
		// argument in the parentheses.
		const bool is_in_text = tokenizer->get_token() == Token::TK_CONSTANT && tokenizer->get_token(1) == Token::TK_CURSOR &&
				tokenizer->get_token_constant().get_type() == Variant::STRING;
		if (is_in_text || tokenizer->get_token() == Token::TK_CURSOR) {
			_record_completion(COMPLETION_CALL_ARGUMENTS, is_in_text ? StringName(tokenizer->get_token_constant()) : StringName(), index);
			completion_node = p_parent;
			tokenizer->advance();
			if (is_in_text) {
				tokenizer->advance();
				// No error is set on this path, so callers have to go by the result and not by
				// error_set alone.
				return false;
			}
		}

		Node *argument = _parse_expression(p_parent, p_static, false, p_parsing_constant);
		if (!argument) {
			return false;
		}
		r_args.push_back(argument);
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			tokenizer->advance();
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected ',' or ')'")) {
			return false;
		}
		// Rejects a trailing comma, as in `f(a,)`.
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			_set_error("Expression expected");
			return false;
		}
	}
}

ZBScriptParser::Node *ZBScriptParser::_parse_arguments_of(OperatorNode *p_call, const ExpressionState &p_state) {
	const bool parsed = _parse_call_arguments(p_call, p_call->arguments, p_state.is_static, p_state.parsing_constant);
	return parsed && _check_arguments(p_call) ? p_call : nullptr;
}

// What a variable of this type holds before something is assigned.
ZBScriptParser::Node *ZBScriptParser::_default_value_node_for_type(const DataType &p_type, int p_line) {
	Node *value;
	// Untyped variables, objects and classes fail this test and get a constant node whose value is
	// not set here.
	const bool is_builtin = p_type.has_type && p_type.kind == DataType::BUILTIN && p_type.builtin_type != Variant::NIL &&
			p_type.builtin_type != Variant::OBJECT;
	if (is_builtin && p_type.builtin_type == Variant::ARRAY) {
		value = alloc_node<ArrayNode>();
	} else if (is_builtin && p_type.builtin_type == Variant::DICTIONARY) {
		value = alloc_node<DictionaryNode>();
	} else {
		ConstantNode *constant = alloc_node<ConstantNode>();
		if (is_builtin) {
			Variant::CallError err;
			constant->value = Variant::construct(p_type.builtin_type, nullptr, 0, err);
		}
		value = constant;
	}
	value->line = p_line;
	return value;
}

// Must be called while the tokenizer is still at the spot, since the line is read from the current
// token. A later call replaces the earlier one. completion_node is not touched; callers that need
// it set it themselves.
void ZBScriptParser::_record_completion(CompletionType p_type, const StringName &p_cursor, int p_argument) {
	completion_type = p_type;
	completion_cursor = p_cursor;
	completion_class = current_class;
	completion_function = current_function;
	completion_block = current_block;
	completion_line = tokenizer->get_token_line();
	completion_argument = p_argument;
	completion_found = true;
	completion_ident_is_call = false;
}

// The text of a token that may serve as a name. A broken token counts as one, and has none.
StringName ZBScriptParser::_get_literal() const {
	return tokenizer->get_token() == Token::TK_ERROR ? StringName() : tokenizer->get_token_literal();
}

// A name that the completion cursor may stand in, in front of or behind. True when it does.
bool ZBScriptParser::_read_completable_identifier(CompletionType p_kind, StringName &r_identifier) {
	r_identifier = StringName();
	if (tokenizer->is_token_literal()) {
		r_identifier = _get_literal();
		tokenizer->advance();
	}
	if (tokenizer->get_token() != Token::TK_CURSOR) {
		return false;
	}
	// Only the text in front of the cursor is recorded, while the caller gets the whole name: with
	// the cursor after `fo` in `foo(`, the record holds "fo" and r_identifier becomes "foo".
	_record_completion(p_kind, r_identifier);
	tokenizer->advance();
	if (tokenizer->is_token_literal()) {
		r_identifier = r_identifier + _get_literal();
		tokenizer->advance();
	}
	// Has to follow _record_completion, which resets this flag, and the second half of the name,
	// so that the current token is the one behind it.
	completion_ident_is_call = tokenizer->get_token() == Token::TK_PARENTHESIS_OPEN;
	return true;
}
