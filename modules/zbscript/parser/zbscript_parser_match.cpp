// Match statements: the branches with their patterns, which the analyzer turns into tests.
#include "modules/zbscript/parser/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;
using Operator = ZBScriptParser::OperatorNode::Operator;

void ZBScriptParser::_parse_pattern_block(BlockNode *p_block, Vector<PatternBranchNode *> &r_branches, bool p_static) {
	const int indent = indent_level.back()->get().indent;
	// Starts as true and is narrowed by every branch. The last line of the function then clears it
	// unless some branch catches everything.
	p_block->has_return = true;
	bool is_caught = false;
	while (true) {
		while (tokenizer->get_token() == Token::TK_NEWLINE && _consume_line_break()) {
		}
		if (error_set) {
			return;
		}
		// A smaller indent than at the start means that the match body has ended.
		if (indent_level.back()->get().indent < indent) {
			break;
		}
		pending_newline = -1;
		// `1: a(); b()` looks like two statements, but the second one would be the next pattern.
		const char *hint = tokenizer->get_token(-1) == Token::TK_SEMICOLON ? " (One statement only can follow a pattern on its line.)" : "";
		PatternBranchNode *branch = alloc_node<PatternBranchNode>();
		branch->body = _make_block(p_block);
		// Set before the pattern is read, because _parse_binding declares its variable in
		// current_block. The binding thus belongs to the body of its own branch and is unknown to
		// the others.
		current_block = branch->body;
		PatternNode *pattern = _parse_pattern(p_static);
		// Also reached at the end of the text, where the pattern is null without an error; leaving
		// the loop still settles has_return below.
		if (!pattern) {
			error += hint;
			break;
		}
		branch->patterns.push_back(pattern);
		bool catches_all = pattern->pt_type == PatternNode::PT_BIND || pattern->pt_type == PatternNode::PT_WILDCARD;
		// is_caught covers the earlier branches only, as this branch is added to it after its
		// body. A branch that catches everything therefore does not warn about itself.
		if (is_caught) {
			_warn_unreachable();
		}
		while (tokenizer->get_token() == Token::TK_COMMA) {
			tokenizer->advance();
			pattern = _parse_pattern(p_static);
			if (!pattern) {
				return;
			}
			if (pattern->pt_type == PatternNode::PT_BIND) {
				_set_error("Cannot use bindings with multipattern.");
				return;
			}
			branch->patterns.push_back(pattern);
			// One wildcard is enough for the whole branch: `1, _:` matches any value.
			catches_all |= pattern->pt_type == PatternNode::PT_WILDCARD;
		}
		if (!_open_indented_block()) {
			_set_next_line_error("Expected block in pattern branch");
			error += hint;
			return;
		}
		_parse_block(branch->body, p_static);
		current_block = p_block;
		p_block->has_return &= branch->body->has_return;
		is_caught |= catches_all;
		r_branches.push_back(branch);
	}
	// Without a branch that catches everything, a value may match none and run on behind the
	// match. `1: return` and `2: return` alone give false; a further `_: return` makes it true. No
	// branches at all give false too.
	p_block->has_return &= is_caught;
}

// Begins at the "..", which stands for all further elements.
bool ZBScriptParser::_parse_ignore_rest(PatternNode *p_pattern, Token p_close, const char *p_error) {
	// Passes both periods, which are separate tokens.
	tokenizer->advance(2);
	PatternNode *rest = alloc_node<PatternNode>();
	rest->pt_type = PatternNode::PT_IGNORE_REST;
	p_pattern->array.push_back(rest);
	// Allows one trailing comma, as in `[1, ..,]`. In `[.., 1]` the comma is not followed by the
	// closing token, so it stays and _expect reports it.
	if (tokenizer->get_token() == Token::TK_COMMA && tokenizer->get_token(1) == p_close) {
		tokenizer->advance();
	}
	return _expect(p_close, p_error);
}

// Null after an error, and without one at the end of the text.
ZBScriptParser::PatternNode *ZBScriptParser::_parse_pattern(bool p_static) {
	const Nesting nesting(this);
	if (error_set || tokenizer->get_token() == Token::TK_EOF) {
		return nullptr;
	}
	PatternNode *pattern = alloc_node<PatternNode>();
	switch (tokenizer->get_token()) {
		case Token::TK_BRACKET_OPEN: return _parse_array_pattern(pattern, p_static) ? pattern : nullptr;
		case Token::TK_CURLY_BRACKET_OPEN: return _parse_dictionary_pattern(pattern, p_static) ? pattern : nullptr;
		case Token::TK_PR_VAR: return _parse_binding(pattern) ? pattern : nullptr;
		case Token::TK_WILDCARD:
			pattern->pt_type = PatternNode::PT_WILDCARD;
			tokenizer->advance();
			return pattern;
		default: return _parse_value_pattern(pattern, p_static) ? pattern : nullptr;
	}
}

// `[1, var x, ..]` yields a constant, a binding and an ignore-rest element, in that order. `[]`
// yields an empty list, and a trailing comma is accepted because the loop tests for the bracket
// after each comma.
bool ZBScriptParser::_parse_array_pattern(PatternNode *p_pattern, bool p_static) {
	p_pattern->pt_type = PatternNode::PT_ARRAY;
	tokenizer->advance();
	while (tokenizer->get_token() != Token::TK_BRACKET_CLOSE) {
		if (tokenizer->get_token() == Token::TK_PERIOD && tokenizer->get_token(1) == Token::TK_PERIOD) {
			return _parse_ignore_rest(p_pattern, Token::TK_BRACKET_CLOSE, "'..' pattern only allowed at the end of an array pattern");
		}
		PatternNode *element = _parse_pattern(p_static);
		if (!element) {
			return false;
		}
		p_pattern->array.push_back(element);
		if (tokenizer->get_token() != Token::TK_BRACKET_CLOSE && !_expect(Token::TK_COMMA, "Not a valid pattern")) {
			return false;
		}
	}
	tokenizer->advance();
	return true;
}

bool ZBScriptParser::_parse_dictionary_pattern(PatternNode *p_pattern, bool p_static) {
	p_pattern->pt_type = PatternNode::PT_DICTIONARY;
	tokenizer->advance();
	while (tokenizer->get_token() != Token::TK_CURLY_BRACKET_CLOSE) {
		if (tokenizer->get_token() == Token::TK_PERIOD && tokenizer->get_token(1) == Token::TK_PERIOD) {
			return _parse_ignore_rest(
					p_pattern, Token::TK_CURLY_BRACKET_CLOSE, "'..' pattern only allowed at the end of a dictionary pattern");
		}
		Node *key = _parse_and_fold_expression(p_pattern, p_static);
		if (!key) {
			_set_error("Not a valid key in pattern");
			return false;
		}
		// Tested after folding, so what counts is the folded node, not how the key was written.
		if (key->type != Node::TYPE_CONSTANT) {
			_set_error("Not a constant expression as key");
			return false;
		}
		// Stays null for a key without a colon. In `{ "a", "b": 1 }` the entry for "a" has no
		// value pattern, so users of the list must expect null.
		PatternNode *value = nullptr;
		if (tokenizer->get_token() == Token::TK_COLON) {
			tokenizer->advance();
			value = _parse_pattern(p_static);
			if (!value) {
				_set_error("Expected pattern in dictionary value");
				return false;
			}
		}
		p_pattern->dictionary.push_back({ static_cast<ConstantNode *>(key), value });
		if (tokenizer->get_token() != Token::TK_CURLY_BRACKET_CLOSE && !_expect(Token::TK_COMMA, "Not a valid pattern")) {
			return false;
		}
	}
	tokenizer->advance();
	return true;
}

bool ZBScriptParser::_parse_binding(PatternNode *p_pattern) {
	p_pattern->pt_type = PatternNode::PT_BIND;
	tokenizer->advance();
	if (!tokenizer->is_token_literal()) {
		_set_error("Expected identifier for binding variable name.");
		return false;
	}
	const StringName name = _get_literal();
	p_pattern->bind = name;
	// current_block is the body of the branch, so this covers earlier bindings of the same pattern
	// as well as the variables of all enclosing blocks. `[var a, var a]` fails at the second one.
	for (const BlockNode *block = current_block; block; block = block->parent_block) {
		if (block->variables.has(name)) {
			_set_error("Binding name of '" + name + "' is already declared in this scope.");
			return false;
		}
	}
	LocalVarNode *local = alloc_node<LocalVarNode>();
	local->name = name;
	// The match itself assigns it, before the branch runs.
	local->assignments = 1;
	// Inserted at once rather than after the whole pattern, which is what lets the check above see
	// a repeated name.
	current_block->variables.insert(name, local);
	tokenizer->advance();
	return true;
}

// A constant, a variable, or a constant of a class (A.B).
bool ZBScriptParser::_parse_value_pattern(PatternNode *p_pattern, bool p_static) {
	p_pattern->pt_type = PatternNode::PT_CONSTANT;
	// Reads a full expression and checks its shape afterwards. It ends by itself at the `,` or `:`
	// behind the pattern, as neither is an infix operator.
	p_pattern->constant = _parse_and_fold_expression(p_pattern, p_static);
	if (!p_pattern->constant) {
		_set_error("Expect constant expression or variables in a pattern");
		return false;
	}
	const Node *value = p_pattern->constant;
	if (value->type == Node::TYPE_OPERATOR) {
		// Walks down the first arguments to the root: `A.B.C` is (A.B).C, so it passes C's node,
		// then B's, and arrives at A. Calls, subscripts and arithmetic left after folding are
		// rejected on the way. Only the local pointer moves; the pattern keeps the whole
		// expression.
		while (value->type == Node::TYPE_OPERATOR) {
			const OperatorNode *index = static_cast<const OperatorNode *>(value);
			if (index->op != Operator::OP_INDEX_NAMED) {
				_set_error("Invalid operator in pattern. Only index (`A.B`) is allowed");
				return false;
			}
			value = index->arguments[0];
		}
		if (value->type != Node::TYPE_IDENTIFIER) {
			_set_error("Only constant expression or variables allowed in a pattern");
			return false;
		}
	} else if (value->type != Node::TYPE_IDENTIFIER && value->type != Node::TYPE_CONSTANT) {
		_set_error("Only constant expressions or variables allowed in a pattern");
		return false;
	}
	return true;
}
