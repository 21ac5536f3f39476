/*
 * Parses the statements of function bodies by recursive descent into a tree of blocks,
 * declarations and control flow. _parse_statement_block calls _parse_statement, which picks a
 * parser by the first token, and those parsers create inner blocks and call _parse_statement_block
 * again. A Scope hands down the current block, the built-ins and whether break and continue are
 * allowed. Where a parser must look ahead, it puts a token that isn't its own back with
 * _restore_position. A failure is recorded where it is found and travels up as an error code,
 * false or null.
 */
#include "servers/visual/shader_language/shader_language_types.h"

static String quote_conversion(const String &p_from, const String &p_to) { return "'" + p_from + "' to '" + p_to + "'"; }

// Takes a precision, if the token is one, and reads on behind it.
ShaderLanguage::DataPrecision ShaderLanguage::_take_precision(Token &r_token) {
	// The precision tokens must stay next to each other. Without one, r_token is left as it was.
	if (r_token.type < TK_PRECISION_LOW || r_token.type > TK_PRECISION_HIGH) {
		return PRECISION_DEFAULT;
	}
	// lowp, mediump and highp become 0, 1 and 2, so DataPrecision has to list them in that order.
	const DataPrecision precision = DataPrecision(r_token.type - TK_PRECISION_LOW);
	r_token = _read_token();
	return precision;
}

// The parent link is what _find_identifier and _get_function climb. The block isn't part of the
// tree yet: the caller adds it to a statement list or to the blocks of a flow node.
ShaderLanguage::BlockNode *ShaderLanguage::_new_block(BlockNode *p_parent, BlockKind p_kind) {
	BlockNode *block = _new_node<BlockNode>();
	block->parent_block = p_parent;
	block->kind = p_kind;
	return block;
}

ShaderLanguage::ControlFlowNode *ShaderLanguage::_new_flow(FlowOperation p_operation) {
	ControlFlowNode *flow = _new_node<ControlFlowNode>();
	flow->operation = p_operation;
	return flow;
}

// Reads statements up to the brace that closes the block, or a single one.
Error ShaderLanguage::_parse_statement_block(
		BlockNode *p_block, const BuiltIns &p_builtin_types, bool p_just_one, bool p_can_break, bool p_can_continue) {
	// Counts the blocks that are open at once, which bounds the recursion. Bodies without braces
	// count too: `if (a) if (b) c = 1;` is two levels deep at the assignment.
	if (nesting == MAX_NESTING) {
		return _record_error("Too many nested blocks");
	}
	++nesting;
	const Scope scope = { p_block, p_builtin_types, p_just_one, p_can_break, p_can_continue };
	Error err;
	bool has_ended = false;
	do {
		err = _parse_statement(scope, has_ended);
	} while (err == OK && !p_just_one && !has_ended);
	// Reached after a failed statement as well, so the count stays balanced.
	--nesting;
	return err;
}

Error ShaderLanguage::_parse_statement(const Scope &p_scope, bool &r_has_ended) {
	BlockNode *block = p_scope.block;
	// The body of a case or default has no braces of its own. It ends at a break, a return or the
	// brace of the switch, and a case body also ends at the next label.
	const bool is_label_body = block->kind == BLOCK_KIND_CASE || block->kind == BLOCK_KIND_DEFAULT;
	const TokenPosition begin = _save_position();
	// The reference is to last_token, which the next scan overwrites. It must not be used once
	// another parser has read on, which is why _parse_declaration takes a copy.
	const Token &token = _read_token();
	// A '}' gets through here, but _parse_switch reads its labels with just_one set, so `switch
	// (i) {}` fails below with "Unexpected '}'".
	if (block->kind == BLOCK_KIND_SWITCH && token.type != TK_CF_CASE && token.type != TK_CF_DEFAULT &&
			token.type != TK_CURLY_BRACKET_CLOSE) {
		return _record_error("Switch may contains only case and default blocks");
	}
	switch (token.type) {
		case TK_CURLY_BRACKET_CLOSE:
			if (p_scope.just_one) {
				return _record_error("Unexpected '}'");
			}
			if (is_label_body) {
				// The brace closes the switch.
				_restore_position(begin);
			}
			r_has_ended = true;
			return OK;
		case TK_CURLY_BRACKET_OPEN: {
			// A braced body of an if or a loop arrives here too. It is the single statement of the
			// block its parser made, so `if (a) { }` yields two nested blocks and uses two levels
			// of nesting.
			BlockNode *inner = _new_block(block);
			block->statements.push_back(inner);
			return _parse_statement_block(inner, p_scope.builtin_types, false, p_scope.can_break, p_scope.can_continue);
		}
		case TK_CF_IF: return _parse_if(p_scope);
		case TK_CF_FOR: return _parse_for(p_scope);
		case TK_CF_WHILE: return _parse_while(p_scope);
		case TK_CF_DO: return _parse_do(p_scope);
		case TK_CF_SWITCH: return _parse_switch(p_scope);
		case TK_CF_CASE:
		case TK_CF_DEFAULT:
			// A case body without a break ends at the next label, which is put back for
			// _parse_switch: in `case 1: case 2: break;` the body of 1 is empty. A default body
			// doesn't end this way; a label inside it is refused by _parse_case or _parse_default,
			// because their block is not a switch.
			if (block->kind == BLOCK_KIND_CASE) {
				_restore_position(begin);
				r_has_ended = true;
				return OK;
			}
			return token.type == TK_CF_CASE ? _parse_case(p_scope) : _parse_default(p_scope);
		case TK_CF_BREAK:
			if (!p_scope.can_break) {
				return _record_error("'break' is not allowed outside of a loop or 'switch' statement");
			}
			// Directly in a label body, break also ends that body, so only another label or the
			// closing brace may follow. In `case 1: if (a) break;` it stands in the block of the
			// if, and the case body goes on.
			r_has_ended = is_label_body;
			return _parse_jump(p_scope, FLOW_BREAK, "Expected ';' after break");
		case TK_CF_CONTINUE:
			if (!p_scope.can_continue) {
				return _record_error("'continue' is not allowed outside of a loop");
			}
			return _parse_jump(p_scope, FLOW_CONTINUE, "Expected ';' after continue");
		case TK_CF_DISCARD:
			// Whether discard is allowed is a property of the enclosing function, however deep the
			// statement is nested.
			if (!_get_function(block)->can_discard) {
				return _record_error("Use of 'discard' is not allowed here.");
			}
			return _parse_jump(p_scope, FLOW_DISCARD, "Expected ';' after discard");
		case TK_CF_RETURN: r_has_ended = is_label_body; return _parse_return(p_scope);
		default: break;
	}
	// A type at the start always means a declaration, so `vec3(1.0);` fails for want of a name. A
	// leading void is left to the expression parser.
	if (token.type == TK_CONST || (token.type >= TK_PRECISION_LOW && token.type <= TK_PRECISION_HIGH) ||
			(_is_type(token) && token.type != TK_TYPE_VOID)) {
		return _parse_declaration(p_scope, token);
	}
	// The expression parser has to see the first token again.
	_restore_position(begin);
	Node *expression = _parse_reduced_expression(block, p_scope.builtin_types);
	if (!expression) {
		return ERR_PARSE_ERROR;
	}
	block->statements.push_back(expression);
	return _expect(TK_SEMICOLON, "Expected ';' after statement") ? OK : ERR_PARSE_ERROR;
}

// Climbs to the function's outermost block, the one with parent_function set. There is no check
// for null on the way, so the block must lie inside a function.
ShaderLanguage::FunctionNode *ShaderLanguage::_get_function(const BlockNode *p_block) {
	while (!p_block->parent_function) {
		p_block = p_block->parent_block;
	}
	return p_block->parent_function;
}

// Reads an optional const, an optional precision, a type and then names separated by commas. Each
// name gets a declaration node of its own: `float a, b;` adds two statements with the same type.
// The token comes by value because it is replaced while reading on.
Error ShaderLanguage::_parse_declaration(const Scope &p_scope, Token p_token) {
	DeclaredType declared;
	if (p_token.type == TK_CONST) {
		declared.is_const = true;
		p_token = _read_token();
	}
	declared.precision = _take_precision(p_token);
	if (declared.precision != PRECISION_DEFAULT && (!_is_type(p_token) || p_token.type == TK_TYPE_VOID)) {
		return _record_error("Expected datatype after precision");
	}
	if (!_is_type(p_token) || is_sampler_type(_get_type(p_token))) {
		return _record_error("Invalid data type for variable (samplers not allowed)");
	}
	declared.type = _get_type(p_token);
	// The check has recorded its own message; its ERR_UNAVAILABLE is passed on as a plain parse
	// error.
	if (_check_backend_datatype(declared.type) != OK) {
		return ERR_PARSE_ERROR;
	}

	while (true) {
		const Token name = _read_token();
		if (name.type != TK_IDENTIFIER) {
			return _record_error("Expected identifier after type");
		}
		Identifier found;
		// A visible variable, argument, built-in or global can't be hidden by a new local, even in
		// an inner block. Only the name of a function may be reused.
		if (_find_identifier(p_scope.block, p_scope.builtin_types, name.text, &found) && found.kind != IDENTIFIER_KIND_FUNCTION) {
			return _record_error("Redefinition of '" + name.text + "'");
		}
		// The array size starts at 0, which means no array. _parse_array_declarator fills it in
		// through its reference parameter.
		BlockNode::Variable variable = { declared.type, declared.precision, token_line, 0, declared.is_const };
		Token token = _read_token();
		// Both declarator parsers leave in token the one behind the declarator, which then decides
		// between the next name and the end.
		Node *declaration = token.type == TK_BRACKET_OPEN
				? _parse_array_declarator(p_scope, declared, name.text, variable.array_size, token)
				: _parse_variable_declarator(p_scope, declared, name.text, token);
		if (!declaration) {
			return ERR_PARSE_ERROR;
		}
		p_scope.block->statements.push_back(declaration);
		// Not before: its own initialiser doesn't know the name.
		p_scope.block->variables[name.text] = variable;
		if (token.type == TK_SEMICOLON) {
			return OK;
		}
		if (token.type != TK_COMMA) {
			return _record_error("Expected ',' or ';' after variable");
		}
	}
}

// From the token behind the name to the one behind the initialiser.
ShaderLanguage::Node *ShaderLanguage::_parse_variable_declarator(
		const Scope &p_scope, const DeclaredType &p_declared, const StringName &p_name, Token &r_token) {
	VariableDeclarationNode *declaration = _new_node<VariableDeclarationNode>();
	declaration->datatype = p_declared.type;
	declaration->precision = p_declared.precision;
	declaration->is_const = p_declared.is_const;
	Node *value = nullptr;
	// Without an initialiser, r_token already is the token behind the declarator and stays
	// unchanged.
	if (r_token.type == TK_OP_ASSIGN) {
		value = _parse_reduced_expression(p_scope.block, p_scope.builtin_types);
		if (!value || !_check_initializer(value, p_declared, "Expected constant expression after '='")) {
			return nullptr;
		}
		r_token = _read_token();
	} else if (p_declared.is_const) {
		return _record_error("Expected initialization of constant");
	}
	declaration->declarations.push_back({ p_name, value });
	return declaration;
}

// Shared by plain variables and array elements, which differ in the message for a constant. Types
// must be equal, as nothing is converted here: an int value for a float variable is refused.
bool ShaderLanguage::_check_initializer(const Node *p_value, const DeclaredType &p_declared, const char *p_not_constant) {
	const bool is_call = p_value->type == Node::TYPE_OPERATOR && static_cast<const OperatorNode *>(p_value)->op == OP_CALL;
	if (p_declared.is_const && is_call) {
		return _record_error(p_not_constant);
	}
	if (p_value->get_datatype() != p_declared.type) {
		return _record_error("Invalid assignment of " +
				quote_conversion(get_datatype_name(p_value->get_datatype()), get_datatype_name(p_declared.type)));
	}
	return true;
}

// The size comes from the brackets or, if they are empty, from the number of elements; r_size is 0
// until it is known. `float a[3];` gives 3 and no elements, `float a[] = { 1.0, 2.0 };` gives 2,
// and `float a[];` is refused.
ShaderLanguage::Node *ShaderLanguage::_parse_array_declarator(
		const Scope &p_scope, const DeclaredType &p_declared, const StringName &p_name, int &r_size, Token &r_token) {
	if (p_declared.is_const && _is_using_gles2()) {
		return _record_error("Local const arrays are only supported on the GLES3 backend, but your project is using GLES2.");
	}
	ArrayDeclarationNode *declaration = _new_node<ArrayDeclarationNode>();
	declaration->datatype = p_declared.type;
	declaration->precision = p_declared.precision;
	declaration->is_const = p_declared.is_const;

	r_token = _read_token();
	if (r_token.type != TK_BRACKET_CLOSE) {
		// Only a single literal is taken as size here. After `float a[2 + 1]` reads the 2, the
		// check for ']' fails at the plus sign.
		r_size = _get_array_size(r_token);
		if (r_size == 0) {
			return _record_error("Expected integer constant > 0 or ']'");
		}
		if (!_expect(TK_BRACKET_CLOSE, "Expected ']'")) {
			return nullptr;
		}
	}

	Vector<Node *> elements;
	r_token = _read_token();
	if (r_token.type == TK_OP_ASSIGN) {
		if (_is_using_gles2()) {
			return _record_error("Array initialization is only supported on the GLES3 backend, but your project is using GLES2.");
		}
		if (!_parse_array_initializer(p_scope, p_declared, r_size, elements, r_token)) {
			return nullptr;
		}
	} else if (r_size == 0) {
		return _record_error("Expected array initialization");
	} else if (p_declared.is_const) {
		return _record_error("Expected initialization of constant");
	}
	declaration->declarations.push_back({ p_name, r_size, elements });
	return declaration;
}

// 0 when the token is no size.
int ShaderLanguage::_get_array_size(const Token &p_token) {
	// The range is checked before the conversion, since converting a number too large for int is
	// undefined. A literal 0 returns 0 as well, so `[0]` is refused like something that is no
	// size.
	return p_token.type == TK_INT_CONSTANT && p_token.constant <= INT32_MAX ? int(p_token.constant) : 0;
}

// Elements in braces, or in parentheses behind the array's type, which may also stand alone.
bool ShaderLanguage::_parse_array_initializer(
		const Scope &p_scope, const DeclaredType &p_declared, int &r_size, Vector<Node *> &r_elements, Token &r_token) {
	// Accepts `{ 1.0, 2.0 }`, `float[2](1.0, 2.0)` and `float[](1.0, 2.0)`. The forms that begin
	// with a type need a size in the declaration, because _parse_array_type compares against it.
	// On success r_token is the token behind the initialiser.
	r_token = _read_token();
	const bool has_braces = r_token.type == TK_CURLY_BRACKET_OPEN;
	if (!has_braces) {
		if (r_size == 0) {
			return _record_error("Expected '{'");
		}
		if (!_parse_array_type(p_scope, p_declared, r_size, r_token)) {
			return false;
		}
		r_token = _read_token();
		if (r_token.type == TK_CURLY_BRACKET_OPEN) {
			return _record_error("Expected '('");
		}
		// The type stands alone, as in `float a[2] = float[2];`. The elements stay empty and
		// r_token already is the token behind the type.
		if (r_token.type != TK_PARENTHESIS_OPEN) {
			return true;
		}
	}
	// An element is read before the closing sign is looked for, so an empty list has no case of
	// its own.
	do {
		Node *element = _parse_reduced_expression(p_scope.block, p_scope.builtin_types);
		if (!element || !_check_initializer(element, p_declared, "Expected constant expression")) {
			return false;
		}
		r_elements.push_back(element);
		r_token = _read_token();
	} while (r_token.type == TK_COMMA);
	if (r_token.type != (has_braces ? TK_CURLY_BRACKET_CLOSE : TK_PARENTHESIS_CLOSE)) {
		return _record_error(has_braces ? "Expected '}' or ','" : "Expected ')' or ','");
	}
	// Empty brackets take the count of the elements; otherwise both must agree, so `float a[3] = {
	// 1.0, 2.0 }` is a mismatch.
	if (r_size == 0) {
		r_size = r_elements.size();
	} else if (r_size != r_elements.size()) {
		return _record_error("Array size mismatch");
	}
	r_token = _read_token();
	return true;
}

// The type of an array before its elements, which must say what the declaration says.
bool ShaderLanguage::_parse_array_type(const Scope &p_scope, const DeclaredType &p_declared, int p_size, Token p_token) {
	const DataPrecision precision = _take_precision(p_token);
	if (precision != PRECISION_DEFAULT && !_is_type(p_token)) {
		return _record_error("Expected datatype after precision");
	}
	if (!_is_type(p_token) || is_sampler_type(_get_type(p_token))) {
		return _record_error("Invalid data type for array");
	}
	const DataType type = _get_type(p_token);
	if (!_expect(TK_BRACKET_OPEN, "Expected '['")) {
		return false;
	}
	// Empty brackets stand for the declared size and therefore can't disagree with it.
	int size = p_size;
	const TokenPosition begin = _save_position();
	if (_read_token().type != TK_BRACKET_CLOSE) {
		// What was read may be the start of the size expression, so it goes back before the
		// expression parser runs.
		_restore_position(begin);
		const Node *node = _parse_reduced_expression(p_scope.block, p_scope.builtin_types);
		if (!node) {
			return false;
		}
		// The cast and the read of sint below hold only for a constant node of type int. Anything
		// else becomes 0 and fails the test for at least 1.
		const bool is_constant = node->type == Node::TYPE_CONSTANT && node->get_datatype() == TYPE_INT;
		size = is_constant ? static_cast<const ConstantNode *>(node)->values[0].sint : 0;
		if (size < 1) {
			return _record_error("Expected single integer constant > 0");
		}
		if (!_expect(TK_BRACKET_CLOSE, "Expected ']'")) {
			return false;
		}
	}
	// Precision counts as part of the type here: a declaration `lowp float a[2]` refuses
	// `float[2](...)`.
	if (type == p_declared.type && precision == p_declared.precision && size == p_size) {
		return true;
	}
	const auto describe = [](DataPrecision p_precision, DataType p_type, int p_count) {
		return get_precision_name(p_precision) + (p_precision == PRECISION_DEFAULT ? "" : " ") + get_datatype_name(p_type) + "[" +
				itos(p_count) + "]";
	};
	return _record_error("Cannot convert from " +
			quote_conversion(describe(precision, type, size), describe(p_declared.precision, p_declared.type, p_size)));
}

// What stands in the parentheses of a statement, with them.
ShaderLanguage::Node *ShaderLanguage::_parse_condition(
		const Scope &p_scope, const char *p_no_parenthesis, DataType p_type, const char *p_wrong_type) {
	if (!_expect(TK_PARENTHESIS_OPEN, p_no_parenthesis)) {
		return nullptr;
	}
	Node *condition = _parse_reduced_expression(p_scope.block, p_scope.builtin_types);
	// The type is compared only if there is a message for a wrong one. A null condition skips the
	// check and ends in the null returned below.
	if (condition && p_wrong_type && condition->get_datatype() != p_type) {
		return _record_error(p_wrong_type);
	}
	return condition && _expect(TK_PARENTHESIS_CLOSE, "Expected ')' after expression") ? condition : nullptr;
}

Error ShaderLanguage::_parse_if(const Scope &p_scope) {
	Node *condition = _parse_condition(p_scope, "Expected '(' after if", TYPE_BOOL, "Expected boolean expression");
	if (!condition) {
		return ERR_PARSE_ERROR;
	}
	ControlFlowNode *flow = _new_flow(FLOW_IF);
	flow->expressions.push_back(condition);
	p_scope.block->statements.push_back(flow);
	// The first pass reads the body, the second the else body, and two blocks end the loop. An
	// `else if` needs no special case, because the second if is the single statement of the else
	// block. In `if (a) if (b) x = 1; else x = 2;` the inner if looks for the else first and takes
	// it.
	while (true) {
		BlockNode *block = _new_block(p_scope.block);
		flow->blocks.push_back(block);
		const Error err = _parse_statement_block(block, p_scope.builtin_types, true, p_scope.can_break, p_scope.can_continue);
		if (err != OK || flow->blocks.size() == 2) {
			return err;
		}
		const TokenPosition end = _save_position();
		if (_read_token().type != TK_CF_ELSE) {
			_restore_position(end);
			return OK;
		}
	}
}

// The initialiser gets a block of its own between the surrounding block and the body. Condition,
// increment and body are all parsed beneath it, so in `for (int i = 0; i < 4; i++)` they can see
// i, while code after the loop can't.
Error ShaderLanguage::_parse_for(const Scope &p_scope) {
	if (!_expect(TK_PARENTHESIS_OPEN, "Expected '(' after for")) {
		return ERR_PARSE_ERROR;
	}
	ControlFlowNode *flow = _new_flow(FLOW_FOR);
	BlockNode *initializer = _new_block(p_scope.block);
	initializer->is_loop_initializer = true;
	// Read as one ordinary statement, which also consumes the first semicolon. Break and continue
	// are off, since the loop hasn't begun yet.
	if (_parse_statement_block(initializer, p_scope.builtin_types, true, false, false) != OK) {
		return ERR_PARSE_ERROR;
	}
	Node *condition = _parse_reduced_expression(initializer, p_scope.builtin_types);
	if (!condition) {
		return ERR_PARSE_ERROR;
	}
	if (condition->get_datatype() != TYPE_BOOL) {
		return _record_error("Middle expression is expected to be boolean.");
	}
	if (!_expect(TK_SEMICOLON, "Expected ';' after middle expression")) {
		return ERR_PARSE_ERROR;
	}
	Node *increment = _parse_reduced_expression(initializer, p_scope.builtin_types);
	if (!increment || !_expect(TK_PARENTHESIS_CLOSE, "Expected ')' after third expression")) {
		return ERR_PARSE_ERROR;
	}
	// Its parent is the initialiser's block and not the surrounding one, or the body would lose
	// the loop variable.
	BlockNode *body = _new_block(initializer);
	// Readers of the tree tell these apart by position: condition before increment, and
	// initialiser before body.
	flow->expressions = { condition, increment };
	flow->blocks = { initializer, body };
	p_scope.block->statements.push_back(flow);
	return _parse_statement_block(body, p_scope.builtin_types, true, true, true);
}

Error ShaderLanguage::_parse_while(const Scope &p_scope) {
	Node *condition = _parse_condition(p_scope, "Expected '(' after while");
	if (!condition) {
		return ERR_PARSE_ERROR;
	}
	ControlFlowNode *flow = _new_flow(FLOW_WHILE);
	BlockNode *body = _new_block(p_scope.block);
	flow->expressions.push_back(condition);
	flow->blocks.push_back(body);
	p_scope.block->statements.push_back(flow);
	return _parse_statement_block(body, p_scope.builtin_types, true, true, true);
}

// The body comes first in the source, so the flow node is built only after it. The condition is
// parsed in the surrounding block and can't see variables declared in the body.
Error ShaderLanguage::_parse_do(const Scope &p_scope) {
	BlockNode *body = _new_block(p_scope.block);
	const Error err = _parse_statement_block(body, p_scope.builtin_types, true, true, true);
	if (err != OK) {
		return err;
	}
	if (!_expect(TK_CF_WHILE, "Expected while after do")) {
		return ERR_PARSE_ERROR;
	}
	Node *condition = _parse_condition(p_scope, "Expected '(' after while");
	if (!condition) {
		return ERR_PARSE_ERROR;
	}
	ControlFlowNode *flow = _new_flow(FLOW_DO);
	flow->expressions.push_back(condition);
	flow->blocks.push_back(body);
	p_scope.block->statements.push_back(flow);
	return _expect(TK_SEMICOLON, "Expected ';'") ? OK : ERR_PARSE_ERROR;
}

// Reads one label with its body at a time into a block that holds nothing but case and default
// nodes. Duplicate values are looked for once the closing brace has been read.
Error ShaderLanguage::_parse_switch(const Scope &p_scope) {
	if (_is_using_gles2()) {
		return _record_error("\"switch\" operator is only supported on the GLES3 backend, but your project is using GLES2.");
	}
	Node *value = _parse_condition(p_scope, "Expected '(' after switch", TYPE_INT, "Expected integer expression");
	if (!value || !_expect(TK_CURLY_BRACKET_OPEN, "Expected '{' after switch statement")) {
		return ERR_PARSE_ERROR;
	}
	ControlFlowNode *flow = _new_flow(FLOW_SWITCH);
	BlockNode *labels = _new_block(p_scope.block, BLOCK_KIND_SWITCH);
	flow->expressions.push_back(value);
	flow->blocks.push_back(labels);
	p_scope.block->statements.push_back(flow);

	while (true) {
		// One label with its body. Whatever else stands here is refused there.
		if (_parse_statement_block(labels, p_scope.builtin_types, true, true, false) != OK) {
			return ERR_PARSE_ERROR;
		}
		// The label just read is the last statement. The cast holds because a switch block accepts
		// only labels, and both kinds are flow nodes.
		const bool has_default = static_cast<const ControlFlowNode *>(labels->statements.back()->get())->operation == FLOW_DEFAULT;
		const TokenPosition end = _save_position();
		const TokenType type = _read_token().type;
		if (type == TK_CURLY_BRACKET_CLOSE) {
			break;
		}
		// Seen when the default body ended with a break or return, as in `default: break; case
		// 1:`.
		if (has_default && type == TK_CF_CASE) {
			return _record_error("Cases must be defined before default case.");
		}
		if (has_default && type == TK_CF_DEFAULT) {
			return _record_error("Default case must be defined only once.");
		}
		_restore_position(end);
	}

	// Values are compared as numbers, so `case 16:` and `case 0x10:` collide. A default has no
	// expression and is passed over.
	Set<int> values;
	for (const Node *label : labels->statements) {
		const Vector<Node *> &constants = static_cast<const ControlFlowNode *>(label)->expressions;
		if (constants.empty()) {
			continue;
		}
		const int constant = static_cast<const ConstantNode *>(constants[0])->values[0].sint;
		if (values.has(constant)) {
			return _record_error("Duplicated case label: '" + itos(constant) + "'");
		}
		values.insert(constant);
	}
	return OK;
}

Error ShaderLanguage::_parse_case(const Scope &p_scope) {
	if (p_scope.block->kind != BLOCK_KIND_SWITCH) {
		return _record_error("case must be placed within switch block");
	}
	Token token = _read_token();
	const bool is_negative = token.type == TK_OP_SUB;
	if (is_negative) {
		token = _read_token();
	}
	// The minus sign is a token of its own, so the range is checked after applying it: 2147483648
	// alone is too large, but -2147483648 fits. The check also makes the conversion to int32_t
	// below well defined.
	const double value = is_negative ? -token.constant : token.constant;
	if (token.type != TK_INT_CONSTANT || value < INT32_MIN || value > INT32_MAX) {
		return _record_error("Expected integer constant");
	}
	ConstantNode::Value constant;
	constant.sint = int32_t(value);
	return _parse_label_body(p_scope, FLOW_CASE, _new_constant(TYPE_INT, constant));
}

Error ShaderLanguage::_parse_default(const Scope &p_scope) {
	if (p_scope.block->kind != BLOCK_KIND_SWITCH) {
		return _record_error("default must be placed within switch block");
	}
	return _parse_label_body(p_scope, FLOW_DEFAULT, nullptr);
}

// Serves both labels: a null constant means default, whose node keeps its expressions empty.
// _parse_switch relies on that when it compares values.
Error ShaderLanguage::_parse_label_body(const Scope &p_scope, FlowOperation p_operation, ConstantNode *p_constant) {
	if (!_expect(TK_COLON, "Expected ':'")) {
		return ERR_PARSE_ERROR;
	}
	ControlFlowNode *flow = _new_flow(p_operation);
	BlockNode *body = _new_block(p_scope.block, p_constant ? BLOCK_KIND_CASE : BLOCK_KIND_DEFAULT);
	if (p_constant) {
		flow->expressions.push_back(p_constant);
	}
	flow->blocks.push_back(body);
	p_scope.block->statements.push_back(flow);
	// Reads on until something ends the body. Break is allowed, continue is not, even if the
	// switch itself stands in a loop.
	return _parse_statement_block(body, p_scope.builtin_types, false, true, false);
}

// The jump is a flow node without expressions or blocks; its operation says it all.
Error ShaderLanguage::_parse_jump(const Scope &p_scope, FlowOperation p_operation, const char *p_no_semicolon) {
	p_scope.block->statements.push_back(_new_flow(p_operation));
	return _expect(TK_SEMICOLON, p_no_semicolon) ? OK : ERR_PARSE_ERROR;
}

Error ShaderLanguage::_parse_return(const Scope &p_scope) {
	const FunctionNode *function = _get_function(p_scope.block);
	// The renderer puts more code behind the body of a function that it calls.
	if (p_scope.block->parent_function && !_find_function(function->name)->source_callable) {
		return _record_error(vformat("Using 'return' in '%s' processor function results in undefined behavior!", function->name));
	}
	ControlFlowNode *flow = _new_flow(FLOW_RETURN);
	p_scope.block->statements.push_back(flow);
	const String type_name = "'" + get_datatype_name(function->return_type) + "'";
	const TokenPosition begin = _save_position();
	if (_read_token().type == TK_SEMICOLON) {
		// The cast to Error gives both branches of the conditional the same type.
		return function->return_type == TYPE_VOID ? OK : Error(_record_error("Expected return with expression of type " + type_name));
	}
	_restore_position(begin);
	Node *value = _parse_reduced_expression(p_scope.block, p_scope.builtin_types);
	if (!value) {
		return ERR_PARSE_ERROR;
	}
	// As with initialisers, the type has to match exactly.
	if (value->get_datatype() != function->return_type) {
		return _record_error("Expected return expression of type " + type_name);
	}
	flow->expressions.push_back(value);
	return _expect(TK_SEMICOLON, "Expected ';' after return expression") ? OK : ERR_PARSE_ERROR;
}
