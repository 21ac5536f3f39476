// Match statements: patterns are read while parsing, and become tests of "#match_value" once types are known.
#include "modules/zbscript/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;
using Operator = ZBScriptParser::OperatorNode::Operator;

// Reads branches until a line is indented less than the first one was. Each branch goes into
// `r_branches` only after its body has been read, so a branch that an error cuts short is left
// out.
void ZBScriptParser::_parse_pattern_block(BlockNode *p_block, Vector<PatternBranchNode *> &r_branches, bool p_static) {
	const int indent = indent_level.back()->get().indent;
	// Starts out true and is narrowed by every branch, since one branch that can run off its end
	// is enough to make it false.
	p_block->has_return = true;
	bool is_caught = false;
	while (true) {
		while (tokenizer->get_token() == Token::TK_NEWLINE && _consume_line_break()) {
		}
		if (error_set) {
			return;
		}
		if (indent_level.back()->get().indent < indent) {
			break;
		}
		// The line that closed the last branch's block holds the next pattern, not a statement, so
		// it must not leave a line marker behind for a later block.
		pending_newline = -1;
		PatternBranchNode *branch = alloc_node<PatternBranchNode>();
		branch->body = _make_block(p_block);
		// Set before the pattern is read, because `_parse_binding` declares its variable in the
		// current block. So each branch has its own names, and two branches may both bind `x`.
		current_block = branch->body;
		PatternNode *pattern = _parse_pattern(p_static);
		if (!pattern) {
			break;
		}
		branch->patterns.push_back(pattern);
		// Only a pattern that is itself a binding or wildcard counts. `[var x]` does not: it still
		// asks for an array of one element.
		bool catches_all = pattern->pt_type == PatternNode::PT_BIND || pattern->pt_type == PatternNode::PT_WILDCARD;
		// `is_caught` speaks of the branches before this one, as it is updated only after the
		// body. The branch that catches everything gets no warning, those after it do.
		if (is_caught) {
			_warn_unreachable();
		}
		while (tokenizer->get_token() == Token::TK_COMMA) {
			tokenizer->advance();
			pattern = _parse_pattern(p_static);
			if (!pattern) {
				return;
			}
			// Sees only a later pattern that is itself a binding. `var x, 1` and `1, [var x]` get
			// past here and are refused in `_transform_match_statment`.
			if (pattern->pt_type == PatternNode::PT_BIND) {
				_set_error("Cannot use bindings with multipattern.");
				return;
			}
			branch->patterns.push_back(pattern);
			catches_all |= pattern->pt_type == PatternNode::PT_WILDCARD;
		}
		if (!_open_indented_block()) {
			_set_error("Expected block in pattern branch");
			return;
		}
		_parse_block(branch->body, p_static);
		current_block = p_block;
		p_block->has_return &= branch->body->has_return;
		is_caught |= catches_all;
		r_branches.push_back(branch);
	}
	// Without a branch that catches everything, a value may match none and run on past the match.
	// Two branches `1` and `2` that both return leave true here, and this makes it false.
	p_block->has_return &= is_caught;
}

// At "..".
bool ZBScriptParser::_parse_ignore_rest(PatternNode *p_pattern, Token p_close, const char *p_error) {
	tokenizer->advance(2);
	PatternNode *rest = alloc_node<PatternNode>();
	rest->pt_type = PatternNode::PT_IGNORE_REST;
	// The marker goes into `array` for dictionary patterns too. There it is the only entry, so a
	// dictionary pattern is open exactly when its `array` isn't empty.
	p_pattern->array.push_back(rest);
	// One comma may follow when the closing token comes right after it, as in `[1, ..,]`. In `[..,
	// 1]` the comma stays where it is, and the check below reports the error.
	if (tokenizer->get_token() == Token::TK_COMMA && tokenizer->get_token(1) == p_close) {
		tokenizer->advance();
	}
	return _expect(p_close, p_error);
}

// Null at the end of the text too, without an error.
ZBScriptParser::PatternNode *ZBScriptParser::_parse_pattern(bool p_static) {
	// Must come before the test of `error_set`: one level too many sets the error here, and that
	// test then ends the recursion.
	const Nesting nesting(this);
	if (error_set || tokenizer->get_token() == Token::TK_EOF) {
		return nullptr;
	}
	// Allocated before any token is consumed, so its line is the one where the pattern starts.
	// Errors found later, when types are checked, are reported there.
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
		// The closing bracket is left for the loop's condition to see. A comma may stand before
		// it, so `[1, 2,]` has two elements.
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
		// The cast to `ConstantNode` further down relies on this check.
		if (key->type != Node::TYPE_CONSTANT) {
			_set_error("Not a constant expression as key");
			return false;
		}
		// Stays null for a key without a colon: `{"a"}` asks only that the key exists, whatever
		// its value.
		PatternNode *value = nullptr;
		if (tokenizer->get_token() == Token::TK_COLON) {
			tokenizer->advance();
			value = _parse_pattern(p_static);
			if (!value) {
				// The first error stays, so this text shows only when the inner pattern gave null
				// without one, as at the end of the script.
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
	// Looks through the branch's own block and all around it. As a binding is entered at once,
	// this also refuses the same name twice in one pattern, as in `[var x, var x]`.
	for (const BlockNode *block = current_block; block; block = block->parent_block) {
		if (block->variables.has(name)) {
			_set_error("Binding name of '" + name + "' is already declared in this scope.");
			return false;
		}
	}
	// Only declared here. Its type, its value and the statements that assign it are filled in by
	// `_transform_match_statment`, once the type of the matched value is known.
	LocalVarNode *local = alloc_node<LocalVarNode>();
	local->name = name;
	// The match itself assigns it, before the branch runs.
	local->assignments = 1;
	current_block->variables.insert(name, local);
	tokenizer->advance();
	return true;
}

// A constant, a variable, or a constant of a class (A.B).
bool ZBScriptParser::_parse_value_pattern(PatternNode *p_pattern, bool p_static) {
	p_pattern->pt_type = PatternNode::PT_CONSTANT;
	p_pattern->constant = _parse_and_fold_expression(p_pattern, p_static);
	if (!p_pattern->constant) {
		_set_error("Expect constant expression or variables in a pattern");
		return false;
	}
	const Node *value = p_pattern->constant;
	if (value->type == Node::TYPE_OPERATOR) {
		// Goes down the left side: `A.B.C` is `(A.B).C`, so it visits `(A.B).C`, then `A.B`, and
		// ends at `A`, which must be a name. A call anywhere on the way is refused.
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

// Whether the matched value is of a container type: known now, or a test to make when running. False on an error.
bool ZBScriptParser::_generate_container_test(const PatternNode *p_pattern, Node *p_node_to_match, Variant::Type p_type,
		const char *p_global, const char *p_error, Node *&r_test) {
	const DataType type = p_node_to_match->get_datatype();
	if (type.has_type) {
		if (type.kind != DataType::BUILTIN || type.builtin_type != p_type) {
			_set_error(p_error, p_pattern->line);
			return false;
		}
		// Null stands for "nothing to test", which `_and_test` understands; the type is already
		// certain.
		r_test = nullptr;
		return true;
	}
	BuiltInFunctionNode *type_of = alloc_node<BuiltInFunctionNode>();
	type_of->function = ZBScriptFunctions::FUNC_TYPEOF;
	// Builds `typeof(value) == TYPE_ARRAY`, or the same with the dictionary's name.
	r_test = _make_operator(
			Operator::OP_EQUAL, { _make_operator(Operator::OP_CALL, { type_of, p_node_to_match }), _make_identifier(p_global) });
	return true;
}

void ZBScriptParser::_and_test(Node *&r_test, Node *p_test) {
	// Keeps the order in which tests are added: a, b and c become `(a and b) and c`. Callers rely
	// on it to put type and size tests ahead of those that index the value.
	r_test = r_test ? _make_operator(Operator::OP_AND, { r_test, p_test }) : p_test;
}

// `r_test` stays as it was when an error stops it.
void ZBScriptParser::_generate_pattern_test(
		PatternNode *p_pattern, Node *p_node_to_match, Node *&r_test, Map<StringName, Node *> &r_bindings) {
	// Built apart from `r_test` and handed over at the end. `p_node_to_match` isn't copied: the
	// same node sits in many tests, so a change to it shows in all of them.
	Node *test = nullptr;
	switch (p_pattern->pt_type) {
		case PatternNode::PT_CONSTANT: {
			const DataType match_type = p_node_to_match->get_datatype();
			const DataType pattern_type = _reduce_node_type(p_pattern->constant);
			if (error_set) {
				return;
			}
			if (match_type.has_type && pattern_type.has_type) {
				// It is enough that one type fits into the other, in either direction; only when
				// neither does can the pattern never match.
				if (!_is_type_compatible(match_type, pattern_type) && !_is_type_compatible(pattern_type, match_type)) {
					_set_error("The pattern type (" + pattern_type.to_string() +
									") isn't compatible with the type of the value to match (" + match_type.to_string() + ").",
							p_pattern->line);
					return;
				}
			} else {
				// Comparing values of unrelated types is an error, so their types are compared first.
				BuiltInFunctionNode *type_of = alloc_node<BuiltInFunctionNode>();
				type_of->function = ZBScriptFunctions::FUNC_TYPEOF;
				test = _make_operator(Operator::OP_EQUAL,
						{ _make_operator(Operator::OP_CALL, { type_of, p_node_to_match }),
								_make_operator(Operator::OP_CALL, { type_of, p_pattern->constant }) });
			}
			_and_test(test, _make_operator(Operator::OP_EQUAL, { p_pattern->constant, p_node_to_match }));
			break;
		}
		case PatternNode::PT_BIND:
			// Notes the expression that leads to the value, not a value. In `[_, var x]`, `x`
			// stands for `#match_value[1]`. The binding itself matches anything.
			r_bindings[p_pattern->bind] = p_node_to_match;
			test = _make_constant(true);
			break;
		case PatternNode::PT_ARRAY: {
			if (!_generate_container_test(p_pattern, p_node_to_match, Variant::ARRAY, "TYPE_ARRAY",
						"Cannot match an array pattern with a non-array expression.", test)) {
				return;
			}
			int count = p_pattern->array.size();
			const bool is_open = count && p_pattern->array[count - 1]->pt_type == PatternNode::PT_IGNORE_REST;
			// Takes the `..` marker out of the count. `[1, 2, ..]` has three entries, so `count`
			// is 2 and the test is `size() >= 2`; `[]` gives `size() == 0`.
			count -= is_open;
			// Goes before the element tests, so that no index past the end of the array is read.
			_and_test(test, _generate_size_test(p_node_to_match, count, is_open));
			for (int i = 0; i < count; ++i) {
				Node *element_test = nullptr;
				_generate_pattern_test(p_pattern->array[i], _make_operator(Operator::OP_INDEX, { p_node_to_match, _make_constant(i) }),
						element_test, r_bindings);
				if (error_set) {
					return;
				}
				_and_test(test, element_test);
			}
			break;
		}
		case PatternNode::PT_DICTIONARY: {
			if (!_generate_container_test(p_pattern, p_node_to_match, Variant::DICTIONARY, "TYPE_DICTIONARY",
						"Cannot match an dictionary pattern with a non-dictionary expression.", test)) {
				return;
			}
			// The marker isn't in `dictionary`, so nothing is subtracted: `{"a": 1, ..}` gives
			// `size() >= 1`, and without the `..` it would be `size() == 1`.
			_and_test(test, _generate_size_test(p_node_to_match, p_pattern->dictionary.size(), !p_pattern->array.empty()));
			for (const Pair<ConstantNode *, PatternNode *> &entry : p_pattern->dictionary) {
				// `has` comes first, and the value is looked up only behind it, so a missing key
				// is a mismatch and not a failed lookup.
				Node *entry_test = _make_operator(Operator::OP_CALL, { p_node_to_match, _make_identifier("has"), entry.first });
				if (entry.second) {
					Node *value_test = nullptr;
					_generate_pattern_test(
							entry.second, _make_operator(Operator::OP_INDEX, { p_node_to_match, entry.first }), value_test, r_bindings);
					if (error_set) {
						return;
					}
					_and_test(entry_test, value_test);
				}
				_and_test(test, entry_test);
			}
			break;
		}
		case PatternNode::PT_IGNORE_REST:
		case PatternNode::PT_WILDCARD: test = _make_constant(true); break;
	}
	if (!error_set) {
		r_test = test;
	}
}

ZBScriptParser::Node *ZBScriptParser::_generate_size_test(Node *p_node_to_match, int p_size, bool p_or_more) {
	return _make_operator(p_or_more ? Operator::OP_GREATER_EQUAL : Operator::OP_EQUAL,
			{ _make_operator(Operator::OP_CALL, { p_node_to_match, _make_identifier("size") }), _make_constant(p_size) });
}

void ZBScriptParser::_transform_match_statment(MatchNode *p_match) {
	// One identifier serves the tests of all branches. Its type is set before any test is built,
	// as the tests leave out what that type already settles.
	IdentifierNode *value = _make_identifier("#match_value", p_match->line);
	value->datatype = _reduce_node_type(p_match->val_to_match);
	if (value->datatype.has_type) {
		_mark_safe(p_match->line);
	} else {
		_mark_unsafe(p_match->line);
	}
	for (PatternBranchNode *branch : p_match->branches) {
		Node *test = nullptr;
		// Shared by the patterns of one branch and new for the next, so no branch sees another's
		// names.
		Map<StringName, Node *> bindings;
		for (PatternNode *pattern : branch->patterns) {
			_mark_safe(pattern->line);
			Node *pattern_test = nullptr;
			_generate_pattern_test(pattern, value, pattern_test, bindings);
			if (error_set) {
				return;
			}
			if (!bindings.empty() && branch->patterns.size() > 1) {
				// Nobody could tell which pattern has matched, and so what the name stands for.
				_set_error("Multipatterns can't contain bindings", pattern->line);
				return;
			}
			DataType result = DataType::make_builtin(Variant::BOOL);
			result.is_constant = true;
			pattern_test->set_datatype(result);
			// Patterns of a branch are alternatives, joined from left to right. A branch has at
			// least one, so `test` isn't null after the loop.
			test = test ? _make_operator(Operator::OP_OR, { test, pattern_test }) : pattern_test;
		}

		BlockNode *body = branch->body;
		for (const auto &[name, bound] : bindings) {
			// The entry exists already: `_parse_binding` put it into this same block under this
			// name.
			LocalVarNode *local = body->variables[name];
			local->assign = bound;
			local->datatype = bound->get_datatype();
			IdentifierNode *identifier = _make_identifier(name, local->line);
			identifier->datatype = local->datatype;
			identifier->declared_block = body;
			local->assign_op = _make_operator(Operator::OP_ASSIGN, { identifier, bound }, local->line);
			// Both go to the front, so the last one pushed comes first: the declaration, then its
			// assignment, then what the script wrote. Swapping the two pushes would assign the
			// variable before it is declared.
			body->statements.push_front(local->assign_op);
			body->statements.push_front(local);
		}
		p_match->compiled_pattern_branches.push_back({ test, body });
	}
}
