// Statements and the indentation that groups them.
//
// The levels of the blocks that are open form a stack. A block that begins on its header's own line has that line's level again
// and holds one statement. A shallower line pops levels; every block whose level is gone then ends by itself.
#include "core/containers/local_vector.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/parser/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;
using Operator = ZBScriptParser::OperatorNode::Operator;

// `indent` counts the blanks in front of a line, tabs included, and `tabs` how many of them are
// tabs. Two levels agree when the one with more blanks has at least as many tabs; with equal
// blanks the tabs must be equal too. One tab and four spaces, {1, 1} and {4, 0}, mix: the second
// is deeper but has fewer tabs. One tab against a tab and two spaces, {1, 1} and {3, 1}, is fine.
// Swapping the two levels doesn't change the answer.
bool ZBScriptParser::IndentLevel::mixes_with(const IndentLevel &p_other) const {
	return (indent == p_other.indent && tabs != p_other.tabs) || (indent > p_other.indent && tabs < p_other.tabs) ||
			(indent < p_other.indent && tabs > p_other.tabs);
}

// The current token must be a line break, which carries the blanks of the line that it begins. For
// another token the tokenizer reports a failure and gives 0.
ZBScriptParser::IndentLevel ZBScriptParser::_get_next_level() const {
	return { tokenizer->get_token_line_indent(), tokenizer->get_token_line_tab_indent() };
}

void ZBScriptParser::_add_line_marker(BlockNode *p_block, int p_line) {
	NewLineNode *marker = alloc_node<NewLineNode>();
	marker->line = p_line;
	p_block->statements.push_back(marker);
}

// For what is wrong with the line behind a line break.
void ZBScriptParser::_set_next_line_error(const String &p_error) {
	_set_error(p_error, tokenizer->get_token_line(), tokenizer->get_token_column());
}

// Begins at the ":" of a header. False without an error when no block follows: the caller knows what to call it.
bool ZBScriptParser::_open_indented_block(BlockNode *p_block) {
	if (tokenizer->get_token() != Token::TK_COLON) {
		// Reported at the token before, where the header ends: a line break here would already
		// count as the next line.
		_set_error("':' expected at end of line.", tokenizer->get_token_line(-1), tokenizer->get_token_column(-1));
		return false;
	}
	tokenizer->advance();
	if (tokenizer->get_token() == Token::TK_EOF) {
		return false;
	}
	const IndentLevel level = indent_level.back()->get();
	if (tokenizer->get_token() != Token::TK_NEWLINE) {
		indent_level.push_back(level);
		return true;
	}

	// Empty lines say nothing about the block's level, so the last line break of the run counts.
	// Comment lines arrive as line breaks too.
	while (tokenizer->get_token(1) == Token::TK_NEWLINE) {
		if (p_block) {
			_add_line_marker(p_block, tokenizer->get_token_line());
		}
		tokenizer->advance();
	}
	if (tokenizer->get_token(1) == Token::TK_EOF) {
		return false;
	}
	const IndentLevel next = _get_next_level();
	if (next.mixes_with(level)) {
		_set_next_line_error("Mixed tabs and spaces in indentation.");
		return false;
	}
	// The line is no deeper than the header, so it isn't part of a new block. Its line break
	// stays, and the caller's error points at that line.
	if (next.indent <= level.indent) {
		return false;
	}
	indent_level.push_back(next);
	tokenizer->advance();
	return true;
}

// Begins at a line break. True when the next line belongs to the same block; false when that line closes blocks, or on an error.
bool ZBScriptParser::_consume_line_break() {
	const Token next_token = tokenizer->get_token(1);
	// The blanks of an empty line aren't compared. The end of the file pops no levels either; the
	// blocks end at TK_EOF instead.
	if (next_token == Token::TK_EOF || next_token == Token::TK_NEWLINE) {
		tokenizer->advance();
		return true;
	}
	IndentLevel level = indent_level.back()->get();
	const IndentLevel next = _get_next_level();
	if (next.mixes_with(level)) {
		_set_next_line_error("Mixed tabs and spaces in indentation.");
		return false;
	}
	if (next.indent > level.indent) {
		_set_next_line_error("Unexpected indentation.");
		return false;
	}
	if (next.indent == level.indent) {
		tokenizer->advance();
		return true;
	}
	// With levels 0, 4, 8 on the stack, a line at 0 pops 8 and then 4, and the block at 0 goes on.
	// A line at 2 pops 8 and 4 as well, but then finds 0 below itself: no open block has its
	// indentation. A pair of equal levels, from a block on its header's line, goes the same way.
	while (next.indent < level.indent) {
		if (indent_level.size() == 1) {
			_set_next_line_error("Invalid indentation. Bug?");
			return false;
		}
		indent_level.pop_back();
		const IndentLevel outer = indent_level.back()->get();
		if (outer.indent < next.indent) {
			_set_next_line_error("Unindent does not match any outer indentation level.");
			return false;
		}
		if (outer.mixes_with(level)) {
			_set_next_line_error("Mixed tabs and spaces in indentation.");
			return false;
		}
		level = outer;
	}
	// The line break is consumed although the answer is false: the parser now stands on the first
	// token of a line of an outer block. Callers tell this from a failure by `error_set`.
	tokenizer->advance();
	return false;
}

// Passes a ";" but leaves a line break or the end of the file in place for _parse_statement,
// because the line break carries the next line's level.
bool ZBScriptParser::_close_statement() {
	if (tokenizer->get_token() == Token::TK_SEMICOLON) {
		tokenizer->advance();
		return true;
	}
	return tokenizer->get_token() == Token::TK_NEWLINE || tokenizer->get_token() == Token::TK_EOF;
}

void ZBScriptParser::_set_statement_end_error(const char *p_name) {
	const Token token = tokenizer->get_token();
	const String identifier = token == Token::TK_IDENTIFIER ? " (\"" + tokenizer->get_token_identifier() + "\")" : String();
	_set_error(
			vformat("Expected end of statement (\"%s\"), got %s%s instead.", p_name, ZBScriptTokenizer::get_token_name(token), identifier));
}

bool ZBScriptParser::_require_statement_end(const char *p_name) {
	if (_close_statement()) {
		return true;
	}
	_set_statement_end_error(p_name);
	return false;
}

// A broken expression with the completion cursor in it costs only its own line.
bool ZBScriptParser::_resume_after_completion() {
	// Callers come here when an expression gave no node. Without a completion request the error
	// stands and the block ends; with one, parsing goes on at the end of the line.
	if (!completion_found) {
		return false;
	}
	// TK_ERROR must stop this loop as well: after an error the tokenizer repeats it for good and
	// never gets to a line break.
	while (tokenizer->get_token() != Token::TK_NEWLINE && tokenizer->get_token() != Token::TK_EOF &&
			tokenizer->get_token() != Token::TK_ERROR) {
		tokenizer->advance();
	}
	// The request is used up, so a later broken expression is an error again unless completion is
	// found there too. An error of the tokenizer stays set, since it can't be passed.
	completion_found = false;
	error_set = tokenizer->get_token() == Token::TK_ERROR;
	return true;
}

ZBScriptParser::BlockNode *ZBScriptParser::_make_block(BlockNode *p_parent) {
	BlockNode *block = alloc_node<BlockNode>();
	block->parent_block = p_parent;
	block->parent_class = p_parent->parent_class;
	p_parent->nested_blocks.push_back(block);
	return block;
}

// The block behind a header's ":".
bool ZBScriptParser::_parse_nested_block(BlockNode *p_parent, BlockNode *p_block, bool p_static, const char *p_missing) {
	if (!_open_indented_block(p_block)) {
		_set_next_line_error(p_missing);
		p_parent->end_line = tokenizer->get_token_line();
		return false;
	}
	current_block = p_block;
	_parse_block(p_block, p_static);
	current_block = p_parent;
	return !error_set;
}

void ZBScriptParser::_parse_block(BlockNode *p_block, bool p_static) {
	const Nesting nesting(this);
	// A copy, because the level itself may be popped while the block is parsed.
	const IndentLevel entry = indent_level.back()->get();
	// An "elif" or "else" that closed the body before it has left its line here. Without the
	// reset, the first statement would mark that line inside this block.
	pending_newline = -1;
	_add_line_marker(p_block, tokenizer->get_token_line());
	while (!error_set && _parse_statement(p_block, p_static, entry)) {
		// In `if a: b` with the header at 4, the stack ends in 4, 4. After `b` the level below
		// equals this block's own, so the block is over; in `if a: b; c` the `c` goes to the block
		// around it. A block on lines of its own has a smaller level below and goes on.
		const auto *outer = indent_level.back()->prev();
		if (outer && outer->get().indent == entry.indent) {
			// The block began on its header's line, and had its one statement.
			if (outer->get().mixes_with(entry)) {
				_set_next_line_error("Mixed tabs and spaces in indentation.");
				return;
			}
			indent_level.pop_back();
			p_block->end_line = tokenizer->get_token_line();
			return;
		}
	}
}

// The functions for statements tell whether the block goes on.
bool ZBScriptParser::_parse_statement(BlockNode *p_block, bool p_static, const IndentLevel &p_entry) {
	// A nested block may have popped this block's level along with its own. With blocks at 4 and 8
	// and a line at 0, the one at 8 ends in _parse_line_break and the one at 4 here.
	if (indent_level.back()->get().indent < p_entry.indent) {
		p_block->end_line = tokenizer->get_token_line();
		return false;
	}
	// The break of this line was consumed by a block that the line closed. Its marker is added
	// after the check above, so it lands in the block that the line belongs to.
	if (pending_newline != -1) {
		_add_line_marker(p_block, pending_newline);
		pending_newline = -1;
	}

	const Token token = tokenizer->get_token();
	switch (token) {
		case Token::TK_EOF: p_block->end_line = tokenizer->get_token_line(); return false;
		case Token::TK_ERROR: return false;
		case Token::TK_NEWLINE: return _parse_line_break(p_block);
		case Token::TK_CF_PASS: return _parse_pass();
		default: break;
	}
	// Line breaks, "pass" and the end of the file were dealt with above, so they give no warning
	// behind a "return".
	if (p_block->has_return) {
		_warn_unreachable();
	}
	switch (token) {
		case Token::TK_CF_IF: return _parse_if(p_block, p_static, p_entry);
		case Token::TK_CF_FOR: return _parse_for(p_block, p_static);
		case Token::TK_CF_WHILE: return _parse_while(p_block, p_static);
		case Token::TK_CF_BREAK:
		case Token::TK_CF_CONTINUE: return _parse_loop_exit(p_block);
		case Token::TK_CF_RETURN: return _parse_return(p_block, p_static);
		case Token::TK_CF_MATCH: return _parse_match(p_block, p_static);
		case Token::TK_PR_VAR: return _parse_local_variable(p_block, p_static);
		case Token::TK_PR_ASSERT: return _parse_assert(p_block, p_static);
		case Token::TK_PR_BREAKPOINT:
			p_block->statements.push_back(alloc_node<BreakpointNode>());
			tokenizer->advance();
			return _require_statement_end("breakpoint");
		default: return _parse_expression_statement(p_block, p_static);
	}
}

// Warns once in each function.
void ZBScriptParser::_warn_unreachable() {
	if (current_function && !current_function->has_unreachable_code) {
		current_function->has_unreachable_code = true;
		_add_warning(ZBScriptWarning::UNREACHABLE_CODE, -1, { current_function->name });
	}
}

bool ZBScriptParser::_parse_line_break(BlockNode *p_block) {
	const int line = tokenizer->get_token_line();
	if (_consume_line_break()) {
		_mark_safe(line);
		_add_line_marker(p_block, line);
		return true;
	}
	// The line closes this block, so no marker is added here; `pending_newline` hands the line to
	// the block that takes it up.
	if (!error_set) {
		p_block->end_line = tokenizer->get_token_line();
		pending_newline = tokenizer->get_token_line();
	}
	return false;
}

// Adds no node to the block. The token behind "pass" is checked first, so _close_statement is sure
// to succeed.
bool ZBScriptParser::_parse_pass() {
	const Token next = tokenizer->get_token(1);
	if (next != Token::TK_SEMICOLON && next != Token::TK_NEWLINE && next != Token::TK_EOF) {
		_set_error("Expected \";\" or a line break.");
		return false;
	}
	_mark_safe(tokenizer->get_token_line());
	tokenizer->advance();
	return _close_statement();
}

// `if a`, `elif b`, `else` become a node for `a` whose `body_else` holds a node for `b`, whose own
// `body_else` is the last block. `branch` is the innermost node so far. Every block of the chain
// has `p_block` as its parent, so a search for locals goes from a body straight to the block
// around the chain.
bool ZBScriptParser::_parse_if(BlockNode *p_block, bool p_static, const IndentLevel &p_entry) {
	tokenizer->advance();
	Node *condition = _parse_and_fold_expression(p_block, p_static);
	if (!condition) {
		return _resume_after_completion();
	}
	ControlFlowNode *branch = alloc_node<ControlFlowNode>();
	branch->arguments.push_back(condition);
	branch->body = _make_block(p_block);
	branch->body->if_condition = condition;
	if (!_parse_nested_block(p_block, branch->body, p_static, "Expected an indented block after \"if\".")) {
		return false;
	}
	p_block->statements.push_back(branch);

	bool all_return = branch->body->has_return;
	bool has_else = false;
	// Each "elif" is an "if" inside the "else" before it.
	while (!has_else) {
		// Passes empty lines, and the line break that a body on its header's line has left. When a
		// line closes blocks the loop stops too, on that line's first token.
		while (tokenizer->get_token() == Token::TK_NEWLINE && _consume_line_break()) {
		}
		if (error_set) {
			return false;
		}
		// The line closes `p_block` as well, so an "elif" on it can't belong to this "if".
		const int indent = indent_level.back()->get().indent;
		if (indent < p_entry.indent) {
			p_block->end_line = tokenizer->get_token_line();
			return false;
		}
		const Token token = tokenizer->get_token();
		if (token != Token::TK_CF_ELIF && token != Token::TK_CF_ELSE) {
			break;
		}
		// Tested after the token, because a body that ended with the file leaves its deeper level
		// on the stack. The token is TK_EOF then, and the loop has been left already.
		if (indent > p_entry.indent) {
			_set_error("Invalid indentation.");
			return false;
		}

		tokenizer->advance();
		branch->body_else = _make_block(p_block);
		if (token == Token::TK_CF_ELSE) {
			if (!_parse_nested_block(p_block, branch->body_else, p_static, "Expected an indented block after \"else\".")) {
				return false;
			}
			all_return = all_return && branch->body_else->has_return;
			has_else = true;
			continue;
		}
		ControlFlowNode *next = alloc_node<ControlFlowNode>();
		condition = _parse_and_fold_expression(p_block, p_static);
		if (!condition) {
			if (!_resume_after_completion()) {
				return false;
			}
			// The cursor was in the condition; the chain ends with an empty "else".
			break;
		}
		next->arguments.push_back(condition);
		branch->body_else->statements.push_back(next);
		branch = next;
		branch->body = _make_block(p_block);
		if (!_parse_nested_block(p_block, branch->body, p_static, "Expected an indented block after \"elif\".")) {
			return false;
		}
		all_return = all_return && branch->body->has_return;
	}
	branch->body->has_return = all_return;
	// Without an "else" the conditions may all fail, and the code behind is reached even if all
	// the bodies return.
	p_block->has_return = all_return && has_else;
	return true;
}

// Loops over a `range` never make its array: one limit becomes an int to count up to, more stay a call that the compiler knows.
ZBScriptParser::Node *ZBScriptParser::_simplify_range(Node *p_container, bool &r_is_range) {
	// `arguments[0]` of a call is the callee, so a size of 2 means one limit. `range(10)` becomes
	// the constant 10 and `range(n)` becomes `int(n)`; `range(2, 8)` has a size of 3 and stays.
	// `r_is_range` is true for all three, which lets _parse_for type the variable as an int.
	r_is_range = false;
	if (p_container->type != Node::TYPE_OPERATOR) {
		return p_container;
	}
	const OperatorNode *call = static_cast<const OperatorNode *>(p_container);
	if (call->op != Operator::OP_CALL || call->arguments[0]->type != Node::TYPE_BUILT_IN_FUNCTION ||
			static_cast<const BuiltInFunctionNode *>(call->arguments[0])->function != ZBScriptFunctions::FUNC_RANGE) {
		return p_container;
	}
	r_is_range = true;
	if (call->arguments.size() != 2) {
		return p_container;
	}
	Node *limit = call->arguments[1];
	if (limit->type == Node::TYPE_CONSTANT) {
		const Variant &value = static_cast<const ConstantNode *>(limit)->value;
		if (value.is_num()) {
			return _make_constant(int64_t(value), call->line);
		}
	}
	TypeNode *type = alloc_node<TypeNode>();
	type->vtype = Variant::INT;
	return _make_operator(Operator::OP_CALL, { type, limit }, call->line);
}

// The container is parsed before the loop variable is declared and can't refer to it. The variable
// belongs to the loop's own block, not to `p_block`: two loops in a row may both use `i`, but a
// loop inside the first may not.
bool ZBScriptParser::_parse_for(BlockNode *p_block, bool p_static) {
	tokenizer->advance();
	if (!tokenizer->is_token_literal(0, true)) {
		_set_error("Identifier expected after \"for\".");
		return false;
	}
	IdentifierNode *variable = _make_identifier(tokenizer->get_token_literal());
	for (const ClassNode::Member &member : current_class->variables) {
		if (member.identifier == variable->name) {
			_add_warning(ZBScriptWarning::SHADOWED_VARIABLE, variable->line, { variable->name, itos(member.line) });
		}
	}
	if (!_check_local_name(p_block, variable->name)) {
		return false;
	}
	tokenizer->advance();
	if (!_expect(Token::TK_OP_IN, "\"in\" expected after identifier.")) {
		return false;
	}
	Node *container = _parse_and_fold_expression(p_block, p_static);
	if (!container) {
		return _resume_after_completion();
	}
	bool is_range;
	container = _simplify_range(container, is_range);

	ControlFlowNode *loop = alloc_node<ControlFlowNode>();
	loop->cf_type = ControlFlowNode::CF_FOR;
	loop->arguments = { variable, container };
	loop->body = _make_block(p_block);
	loop->body->can_break = true;
	loop->body->can_continue = true;

	LocalVarNode *local = alloc_node<LocalVarNode>();
	local->name = variable->name;
	local->line = variable->line;
	local->assignments = 1;
	if (is_range) {
		local->datatype = DataType::make_builtin(Variant::INT);
	}
	variable->datatype = local->datatype;
	variable->declared_block = loop->body;
	loop->body->variables.insert(local->name, local);
	if (!_parse_nested_block(p_block, loop->body, p_static, "Expected indented block after \"for\".")) {
		return false;
	}
	p_block->statements.push_back(loop);
	return true;
}

// The body's `has_return` isn't passed on, neither here nor in "for": a loop may run zero times,
// and then the code behind it is reached.
bool ZBScriptParser::_parse_while(BlockNode *p_block, bool p_static) {
	tokenizer->advance();
	Node *condition = _parse_and_fold_expression(p_block, p_static);
	if (!condition) {
		return _resume_after_completion();
	}
	ControlFlowNode *loop = alloc_node<ControlFlowNode>();
	loop->cf_type = ControlFlowNode::CF_WHILE;
	loop->arguments.push_back(condition);
	loop->body = _make_block(p_block);
	loop->body->can_break = true;
	loop->body->can_continue = true;
	if (!_parse_nested_block(p_block, loop->body, p_static, "Expected an indented block after \"while\".")) {
		return false;
	}
	p_block->statements.push_back(loop);
	return true;
}

// "break" and "continue".
bool ZBScriptParser::_parse_loop_exit(BlockNode *p_block) {
	// Walks out through the parents to a block that allows the jump. The block of a "match" is
	// marked for "continue" alone, so "continue" is legal there without a loop, while "break"
	// looks further out. The search just decides whether the jump is legal; the node doesn't
	// record the loop.
	const bool is_break = tokenizer->get_token() == Token::TK_CF_BREAK;
	const BlockNode *loop = p_block;
	while (loop && !(is_break ? loop->can_break : loop->can_continue)) {
		loop = loop->parent_block;
	}
	const char *keyword = is_break ? "break" : "continue";
	if (!loop) {
		_set_error(vformat("Unexpected keyword \"%s\" outside a loop.", keyword));
		return false;
	}
	_mark_safe(tokenizer->get_token_line());
	ControlFlowNode *jump = alloc_node<ControlFlowNode>();
	jump->cf_type = is_break ? ControlFlowNode::CF_BREAK : ControlFlowNode::CF_CONTINUE;
	tokenizer->advance();
	p_block->statements.push_back(jump);
	return _require_statement_end(keyword);
}

bool ZBScriptParser::_parse_return(BlockNode *p_block, bool p_static) {
	tokenizer->advance();
	ControlFlowNode *statement = alloc_node<ControlFlowNode>();
	statement->cf_type = ControlFlowNode::CF_RETURN;
	// The keyword has been passed, and a line break behind it has the next line's number, so the
	// line comes from the token before.
	statement->line = tokenizer->get_token_line(-1);
	const Token token = tokenizer->get_token();
	if (token != Token::TK_SEMICOLON && token != Token::TK_NEWLINE && token != Token::TK_EOF) {
		Node *value = _parse_and_fold_expression(p_block, p_static);
		if (!value) {
			return _resume_after_completion();
		}
		statement->arguments.push_back(value);
	}
	p_block->statements.push_back(statement);
	p_block->has_return = true;
	return _require_statement_end("return");
}

bool ZBScriptParser::_parse_match(BlockNode *p_block, bool p_static) {
	tokenizer->advance();
	MatchNode *match = alloc_node<MatchNode>();
	match->val_to_match = _parse_and_fold_expression(p_block, p_static);
	if (!match->val_to_match) {
		return _resume_after_completion();
	}
	if (!_open_indented_block()) {
		_set_next_line_error("Expected indented pattern matching block after \"match\".");
		return false;
	}
	BlockNode *branches = _make_block(p_block);
	branches->can_continue = true;
	current_block = branches;
	_parse_pattern_block(branches, match->branches, p_static);
	current_block = p_block;
	if (error_set) {
		return false;
	}

	ControlFlowNode *statement = alloc_node<ControlFlowNode>();
	statement->cf_type = ControlFlowNode::CF_MATCH;
	statement->match = match;
	statement->body = branches;
	statement->line = match->line;
	p_block->has_return |= branches->has_return;
	p_block->statements.push_back(statement);
	// The answer is dropped: a block closed by its indentation has left the parser on the next
	// statement, not at an end of this one.
	_close_statement();
	return true;
}

// A name may stand for one local only, along the blocks around it.
bool ZBScriptParser::_check_local_name(const BlockNode *p_block, const StringName &p_name) {
	for (const BlockNode *block = p_block; block; block = block->parent_block) {
		if (const auto *local = block->variables.find(p_name)) {
			_set_error("Variable \"" + p_name + "\" already defined in the scope (at line " + itos(local->value()->line) + ").");
			return false;
		}
	}
	return true;
}

bool ZBScriptParser::_parse_local_variable(BlockNode *p_block, bool p_static) {
	tokenizer->advance();
	const int line = tokenizer->get_token_line();
	if (!tokenizer->is_token_literal(0, true)) {
		_set_error("Expected an identifier for the local variable name.");
		return false;
	}
	const StringName name = tokenizer->get_token_literal();
	// Arguments are looked up in the function, since _check_local_name searches just the variables
	// of blocks. The message gives the function's line.
	if (current_function && current_function->arguments.has(name)) {
		_set_error("Variable \"" + name + "\" already defined in the scope (at line " + itos(current_function->line) + ").");
		return false;
	}
	if (!_check_local_name(p_block, name)) {
		return false;
	}
	LocalVarNode *local = alloc_node<LocalVarNode>();
	tokenizer->advance();
	local->name = name;
	local->line = line;
	p_block->statements.push_back(local);

	if (!_parse_declared_type(local->datatype, "Expected a type for the variable.")) {
		return false;
	}
	// For `:=` the type parser has passed the ":" alone, so both forms arrive with "=" as the
	// current token.
	if (tokenizer->get_token() == Token::TK_OP_ASSIGN) {
		tokenizer->advance();
		local->assign = _parse_and_fold_expression(p_block, p_static);
		if (!local->assign) {
			return _resume_after_completion();
		}
		++local->assignments;
	} else {
		// A variable without a value is still assigned its type's default, but this doesn't count
		// in `assignments`.
		local->assign = _default_value_node_for_type(local->datatype, line);
	}
	// Declared behind its value, which can't refer to the variable.
	p_block->variables.insert(name, local);

	IdentifierNode *identifier = _make_identifier(name, line);
	identifier->declared_block = p_block;
	local->assign_op = _make_operator(Operator::OP_ASSIGN, { identifier, local->assign }, line);
	p_block->statements.push_back(local->assign_op);
	return !error_set && _require_statement_end("var");
}

bool ZBScriptParser::_parse_assert(BlockNode *p_block, bool p_static) {
	tokenizer->advance();
	const int line = tokenizer->get_token_line();
	if (!_expect(Token::TK_PARENTHESIS_OPEN, "Expected '(' after assert")) {
		return false;
	}
	AssertNode *assertion = alloc_node<AssertNode>();
	assertion->line = line;
	Vector<Node *> arguments;
	if (!_parse_call_arguments(p_block, arguments, p_static)) {
		return false;
	}
	if (arguments.empty() || arguments.size() > 2) {
		_set_error("Wrong number of arguments, expected 1 or 2", line);
		return false;
	}
	assertion->condition = ZBScriptAnalyzer(*this).fold(arguments[0]);
	assertion->message = arguments.size() == 2 ? ZBScriptAnalyzer(*this).fold(arguments[1]) : _make_constant("", line);
	p_block->statements.push_back(assertion);
	return !error_set && _require_statement_end("assert");
}

bool ZBScriptParser::_parse_expression_statement(BlockNode *p_block, bool p_static) {
	Node *expression = _parse_and_fold_expression(p_block, p_static, false, true);
	if (!expression) {
		return _resume_after_completion();
	}
	p_block->statements.push_back(expression);
	if (_close_statement()) {
		return true;
	}
	// `x := 1` without "var" arrives as an expression, a ":" and a "=", and gets a message of its
	// own.
	if (tokenizer->get_token() == Token::TK_COLON && tokenizer->get_token(1) == Token::TK_OP_ASSIGN) {
		_set_error("Unexpected ':=', use '=' instead. Expected end of statement after expression.");
	} else {
		_set_error(vformat(
				"Expected end of statement after expression, got %s instead.", ZBScriptTokenizer::get_token_name(tokenizer->get_token())));
	}
	return false;
}
