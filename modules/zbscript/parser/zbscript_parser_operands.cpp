// What an expression is made of: literals, names, calls by name, and the keywords that give a value.
#include "core/containers/local_vector.h"
#include "core/files/file_access.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/zbscript_language.h"

#include <bit>

using Token = ZBScriptTokenizer::Token;
using Operator = ZBScriptParser::OperatorNode::Operator;

// The forms are tried in this order: many tokens can begin more than one.
ZBScriptParser::Node *ZBScriptParser::_parse_operand(ExpressionState &r_state) {
	// The next token is read up front because a single token does not settle several of the forms:
	// a built-in type may start a member access, a call or the right side of `is`.
	const Token token = tokenizer->get_token();
	const Token next = tokenizer->get_token(1);
	switch (token) {
		case Token::TK_PARENTHESIS_OPEN: return _parse_group(r_state);
		case Token::TK_DOLLAR: return _parse_node_path();
		case Token::TK_CONSTANT: return _parse_literal(tokenizer->get_token_constant());
		case Token::TK_CONST_PI: return _parse_literal(3.141592653589793);
		case Token::TK_CONST_TAU: return _parse_literal(6.283185307179586);
		case Token::TK_CONST_INF: return _parse_literal(std::numeric_limits<double>::infinity());
		// Given as bits so that the sign and payload are fixed: 0xffc00000 has the sign bit, all
		// eight exponent bits and the top fraction bit set, which is a quiet NaN with a negative
		// sign.
		case Token::TK_CONST_NAN: return _parse_literal(double(std::bit_cast<float>(0xffc00000u)));
		case Token::TK_PR_PRELOAD: return _parse_preload(r_state);
		case Token::TK_PR_YIELD: return _parse_yield(r_state);
		case Token::TK_SELF:
			if (r_state.is_static) {
				_set_error("\"self\" isn't allowed in a static function or constant expression.");
				return nullptr;
			} else {
				Node *self = alloc_node<SelfNode>();
				tokenizer->advance();
				return self;
			}
		case Token::TK_BUILT_IN_TYPE:
			// Without the period the type falls through to the later forms: a call as in
			// `Vector2(1, 2)`, or the type after `is`.
			if (next == Token::TK_PERIOD) {
				return _parse_built_in_member(r_state);
			}
			break;
		default: break;
	}

	// The completion cursor may split the name of a call.
	const int after_name = next != Token::TK_CURSOR ? 1 : (tokenizer->get_token(2) != Token::TK_IDENTIFIER ? 2 : 3);
	// The offset of the parenthesis is 1 for `f(`, 2 with the cursor at the end of the name, and 3
	// with the cursor inside it, where the name's second half follows as an identifier. Calls have
	// to be tried before plain names, since both begin with a name.
	if (tokenizer->get_token(after_name) == Token::TK_PARENTHESIS_OPEN && tokenizer->is_token_literal()) {
		return _parse_call(r_state);
	}
	if (tokenizer->is_token_literal(0, true)) {
		return _parse_name(r_state);
	}
	switch (token) {
		case Token::TK_PR_IS:
			// An `is` in the place of an operand has no left side of its own, so the tested value
			// is looked up in the row.
			if (next == Token::TK_BUILT_IN_TYPE) {
				return _parse_detached_type_test(r_state);
			}
			break;
		case Token::TK_BRACKET_OPEN: return _parse_array(r_state);
		case Token::TK_CURLY_BRACKET_OPEN: return _parse_dictionary(r_state);
		case Token::TK_PERIOD:
			if (tokenizer->is_token_literal(1) || next == Token::TK_CURSOR) {
				return _parse_parent_call(r_state);
			}
			break;
		case Token::TK_BUILT_IN_TYPE:
			if (!r_state.row.empty()) {
				Expression &last = r_state.row[r_state.row.size() - 1];
				// For `a is int` the row already ends in OP_IS when the type is reached. That
				// entry is changed in place to the built-in form, and the type becomes its right
				// operand. Anywhere else a bare type is misplaced.
				if (last.is_op && last.op == Operator::OP_IS) {
					last.op = Operator::OP_IS_BUILTIN;
					return _parse_type_name();
				}
			}
			break;
		default: break;
	}
	_set_error(String("Error parsing expression, misplaced: ") + ZBScriptTokenizer::get_token_name(token));
	return nullptr;
}

// Makes the node first and then passes exactly one token. _parse_preload relies on that to get
// past its closing parenthesis.
ZBScriptParser::Node *ZBScriptParser::_parse_literal(const Variant &p_value) {
	Node *literal = _make_constant(p_value);
	tokenizer->advance();
	return literal;
}

// The current token must be a built-in type, which the callers have checked. Its type is read
// before advancing.
ZBScriptParser::TypeNode *ZBScriptParser::_parse_type_name() {
	TypeNode *type = alloc_node<TypeNode>();
	type->vtype = tokenizer->get_token_type();
	tokenizer->advance();
	return type;
}

ZBScriptParser::Node *ZBScriptParser::_parse_group(const ExpressionState &p_state) {
	tokenizer->advance();
	const OpenParenthesis open(this);
	Node *inner = _parse_expression(p_state.parent, p_state.is_static, p_state.allow_assign, p_state.parsing_constant);
	// The group gets no node of its own: `(a)` gives the node of `a`. A missing parenthesis drops
	// the result and returns null.
	return inner && _expect(Token::TK_PARENTHESIS_CLOSE, "Expected ')' in expression") ? inner : nullptr;
}

// `$A/B` is a call of get_node.
ZBScriptParser::Node *ZBScriptParser::_parse_node_path() {
	tokenizer->advance();
	const int line = tokenizer->get_token_line();
	String path;
	// needs_name tells whether a name or a `/` is due. For `$A/B` the path grows from "A" to "A/"
	// to "A/B", and the first token that does not fit ends the loop.
	for (bool needs_name = true, ended = false; !ended;) {
		switch (tokenizer->get_token()) {
			case Token::TK_CURSOR:
				// Records the path read so far, then goes on without touching needs_name, so the
				// cursor can stand anywhere in the path without changing how it is read.
				_record_completion(COMPLETION_GET_NODE, path);
				tokenizer->advance();
				continue;
			case Token::TK_CONSTANT:
				// A quoted part such as `$"A/B"` is added whole, slashes included. Where no name
				// is due, a constant belongs to whatever follows and ends the path.
				if (needs_name) {
					if (tokenizer->get_token_constant().get_type() != Variant::STRING) {
						_set_error("Expected string constant or identifier after '$' or '/'.");
						return nullptr;
					}
					path += String(tokenizer->get_token_constant());
				}
				ended = !needs_name;
				needs_name = false;
				break;
			case Token::TK_OP_DIV:
				// A `/` where a name is due ends the path instead of adding to it.
				ended = needs_name;
				if (!needs_name) {
					path += "/";
				}
				needs_name = true;
				break;
			default:
				ended = !needs_name || !tokenizer->is_token_literal();
				if (!ended) {
					path += _get_literal();
				}
				needs_name = false;
		}
		// The token that ended the path is left in place for the expression around it.
		if (!ended) {
			tokenizer->advance();
		}
	}
	if (path.empty()) {
		_set_error("Path expected after $.");
		return nullptr;
	}
	// The tokenizer is past the path by now, so the nodes are given the line saved at its start.
	// Self, name and path are laid out as _is_get_node_call expects them.
	SelfNode *self = alloc_node<SelfNode>();
	self->line = line;
	return _make_operator(Operator::OP_CALL, { self, _make_identifier("get_node", line), _make_constant(NodePath(path), line) }, line);
}

ZBScriptParser::Node *ZBScriptParser::_parse_preload(const ExpressionState &p_state) {
	tokenizer->advance();
	if (!_expect(Token::TK_PARENTHESIS_OPEN, "Expected '(' after 'preload'")) {
		return nullptr;
	}
	if (tokenizer->get_token() == Token::TK_CURSOR) {
		_record_completion(COMPLETION_RESOURCE_PATH);
		completion_node = p_state.parent;
		tokenizer->advance();
	}

	const Node *argument = _parse_and_fold_expression(p_state.parent, p_state.is_static);
	// A name that is still an identifier after folding is looked up among the current class's
	// constants. If it is not there, the argument becomes null and takes the same error as a value
	// that is no string.
	if (argument && argument->type == Node::TYPE_IDENTIFIER) {
		const auto *constant = current_class->constant_expressions.find(static_cast<const IdentifierNode *>(argument)->name);
		argument = constant ? constant->value().expression : nullptr;
	}
	const ConstantNode *constant =
			argument && argument->type == Node::TYPE_CONSTANT ? static_cast<const ConstantNode *>(argument) : nullptr;
	if (!constant || constant->value.get_type() != Variant::STRING) {
		_set_error("expected string constant as 'preload' argument.");
		return nullptr;
	}
	String path = constant->value;
	if (!path.is_abs_path() && !base_path.empty()) {
		path = base_path.plus_file(path);
	}
	path = path.replace("///", "//").simplify_path();
	if (path == self_path) {
		_set_error("Can't preload itself (use 'get_script()').");
		return nullptr;
	}
	// Recorded before loading, so the path is listed even if the load fails or, with
	// dependencies_only, is not tried.
	dependencies.push_back(path);

	Ref<Resource> resource;
	if (!dependencies_only) {
		// Validating never loads anything.
		if (!validating && (!for_completion || FileAccess::exists(path))) {
			resource = ResourceLoader::load(path);
		}
		if (resource.is_null()) {
			_set_error("Can't preload resource at path: " + path);
			return nullptr;
		}
	}
	// The parenthesis is only checked here, not passed.
	if (tokenizer->get_token() != Token::TK_PARENTHESIS_CLOSE) {
		_set_error("Expected ')' after 'preload' path");
		return nullptr;
	}
	const QNRScript *script = Object::cast_to<QNRScript>(resource.ptr());
	if (script && !script->is_valid()) {
		_set_error("Couldn't fully preload the script, possible cyclic reference or compilation error. Use \"load()\" instead if a cyclic "
				   "reference is intended.");
		return nullptr;
	}
	// Still on the closing parenthesis, which the advance in _parse_literal passes. With
	// dependencies_only the constant holds a null resource.
	return _parse_literal(resource);
}

ZBScriptParser::Node *ZBScriptParser::_parse_yield(const ExpressionState &p_state) {
	// Needs current_function, which is set while a function's body or a base constructor's
	// arguments are parsed; a class variable's value therefore cannot yield.
	if (!current_function) {
		_set_error("\"yield()\" can only be used inside function blocks.");
		return nullptr;
	}
	current_function->has_yield = true;
	tokenizer->advance();
	if (!_expect(Token::TK_PARENTHESIS_OPEN, "Expected \"(\" after \"yield\".")) {
		return nullptr;
	}
	OperatorNode *yield = alloc_node<OperatorNode>();
	yield->op = Operator::OP_YIELD;
	_skip_newlines();
	// `yield()` gives a node without arguments. The other form takes exactly two, an object and a
	// signal.
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
		tokenizer->advance();
		return yield;
	}

	const OpenParenthesis open(this);
	Node *object = _parse_and_fold_expression(p_state.parent, p_state.is_static);
	if (!object || !_expect(Token::TK_COMMA, "Expected \",\" after the first argument of \"yield\".")) {
		return nullptr;
	}
	// The cursor is tested after the object has been parsed, since completing the signal needs
	// that object's node.
	if (tokenizer->get_token() == Token::TK_CURSOR) {
		_record_completion(COMPLETION_YIELD);
		completion_node = object;
		tokenizer->advance();
	}
	Node *signal = _parse_and_fold_expression(p_state.parent, p_state.is_static);
	if (!signal || !_expect(Token::TK_PARENTHESIS_CLOSE, "Expected \")\" after the second argument of \"yield\".")) {
		return nullptr;
	}
	yield->arguments = { object, signal };
	return _check_arguments(yield) ? yield : nullptr;
}

// `Vector2.ZERO`, or a method that makes a new value from the type's default one.
ZBScriptParser::Node *ZBScriptParser::_parse_built_in_member(const ExpressionState &p_state) {
	TypeNode *type_node = alloc_node<TypeNode>();
	const Variant::Type type = type_node->vtype = tokenizer->get_token_type();
	const int line = tokenizer->get_token_line();
	// Passes the type and the period together; the caller has checked that the period is there.
	tokenizer->advance(2);
	StringName name;
	if (_read_completable_identifier(COMPLETION_BUILT_IN_TYPE_CONSTANT, name)) {
		completion_built_in_constant = type;
	}
	if (!name) {
		_set_error("Built-in type constant or static function expected after \".\".");
		return nullptr;
	}
	// Constants are tried before methods, and the integer constants of Object last, so the first
	// match decides what a name means.
	if (Variant::has_constant(type, name)) {
		return _make_constant(Variant::get_constant_value(type, name), line);
	}
	// Just those methods qualify that are const and return the type itself. They need no existing
	// value, and what they return is again of that type.
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_OPEN && Variant::is_method_const(type, name) &&
			Variant::get_method_return_type(type, name) == type) {
		// The inner call has the type as its sole argument and makes the default value, so
		// `T.m(x)` is built just like `T().m(x)`.
		OperatorNode *call = _make_operator(
				Operator::OP_CALL, { _make_operator(Operator::OP_CALL, { type_node }, line), _make_identifier(name, line) }, line);
		tokenizer->advance();
		return _parse_arguments_of(call, p_state);
	}
	if (type == Variant::OBJECT) {
		bool exists = false;
		const int constant = ClassDB::get_integer_constant("Object", name, &exists);
		if (exists) {
			return _make_constant(constant, line);
		}
	}
	_set_error("Static constant  '" + name + "' not present in built-in type " + Variant::get_type_name(type) + ".");
	return nullptr;
}

// Fills arguments[0] with what is called: a type, a built-in function, or self followed by the
// name. The values in parentheses come after that.
ZBScriptParser::Node *ZBScriptParser::_parse_call(const ExpressionState &p_state) {
	OperatorNode *call = alloc_node<OperatorNode>();
	call->op = Operator::OP_CALL;
	const Token token = tokenizer->get_token();
	if (token == Token::TK_BUILT_IN_TYPE) {
		const Variant::Type type = tokenizer->get_token_type();
		const bool is_container = type == Variant::ARRAY || type == Variant::DICTIONARY;
		// `Array()` and `Dictionary()` become the nodes that `[]` and `{}` give. The three tokens
		// are the type, `(` and `)`, hence the advance by 3. In a constant expression they stay
		// ordinary calls.
		if (is_container && !p_state.parsing_constant && tokenizer->get_token(2) == Token::TK_PARENTHESIS_CLOSE) {
			Node *empty = type == Variant::ARRAY ? static_cast<Node *>(alloc_node<ArrayNode>()) : alloc_node<DictionaryNode>();
			tokenizer->advance(3);
			return empty;
		}
		call->arguments = { _parse_type_name() };
	} else if (token == Token::TK_BUILT_IN_FUNC) {
		BuiltInFunctionNode *function = alloc_node<BuiltInFunctionNode>();
		function->function = tokenizer->get_token_built_in_func();
		call->arguments = { function };
		tokenizer->advance();
	} else {
		SelfNode *self = alloc_node<SelfNode>();
		StringName name;
		_read_completable_identifier(COMPLETION_FUNCTION, name);
		call->arguments = { self, _make_identifier(name, call->line) };
	}
	// The branches above stop at the opening parenthesis, which _parse_operand saw before choosing
	// this method.
	tokenizer->advance();
	return _parse_arguments_of(call, p_state);
}

ZBScriptParser::Node *ZBScriptParser::_parse_name(const ExpressionState &p_state) {
	const int line = tokenizer->get_token_line();
	StringName name;
	_read_completable_identifier(COMPLETION_IDENTIFIER, name);
	// Read once the name is passed, since the token after it tells an assignment from a read.
	const Token next = tokenizer->get_token();

	// Goes from the innermost block outwards, and the first match wins, so a local hides constants
	// and arguments of the same name. At class level current_block is null and the loop does
	// nothing.
	for (BlockNode *block = current_block; block; block = block->parent_block) {
		if (auto *local = block->variables.find(name)) {
			if (!_count_local_use(local->value(), next)) {
				return nullptr;
			}
			IdentifierNode *identifier = _make_identifier(name, line);
			identifier->declared_block = block;
			return identifier;
		}
	}
	if (p_state.parsing_constant) {
		Node *constant = _find_constant(name, line);
		// A null result has two meanings: with an error set, parsing must stop; without one, the
		// name is simply no constant and stays an identifier.
		if (constant || error_set) {
			return constant;
		}
	}
	// Reading an argument counts as using it, assigning to it does not: `a = 1` leaves the count
	// as it was.
	if (current_function && !_is_assignment(next)) {
		const int argument = current_function->arguments.find(name);
		if (argument >= 0) {
			++current_function->arguments_usage.write[argument];
		}
	}
	return _make_identifier(name, line);
}

// The type pass counts every occurrence as a use, so those that only assign are taken back here.
bool ZBScriptParser::_count_local_use(LocalVarNode *p_local, Token p_next) {
	if (!_is_assignment(p_next)) {
		++p_local->usages;
		return true;
	}
	// `x += 1` reads x first, so an earlier assignment is expected. Without one, an untyped local
	// is an error, while one with a type gets a warning and is still counted as assigned.
	if (p_next != Token::TK_OP_ASSIGN && p_local->assignments == 0) {
		if (!p_local->datatype.has_type) {
			_set_error("Using assignment with operation on a variable that was never assigned.");
			return false;
		}
		_add_warning(ZBScriptWarning::UNASSIGNED_VARIABLE_OP_ASSIGN, -1, { p_local->name });
	}
	++p_local->assignments;
	// May drop below zero until the type pass has run: after a lone `x = 1` a count of 0 becomes
	// -1, and the type pass brings it back to 0.
	--p_local->usages;
	return true;
}

// What a name stands for in a constant expression; null when it names no constant.
ZBScriptParser::Node *ZBScriptParser::_find_constant(const StringName &p_name, int p_line) {
	if (const auto *constant = current_class->constant_expressions.find(p_name)) {
		// A node of its own: each constant has its own line.
		return _make_constant(static_cast<const ConstantNode *>(constant->value().expression)->value, p_line);
	}
	ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	// This map holds an index into the global array, whereas the named globals below hold the
	// value itself.
	if (const auto *global = language->get_global_map().find(p_name)) {
		return _make_constant(language->get_global_array()[global->value()], p_line);
	}
	if (const auto *global = language->get_named_globals_map().find(p_name)) {
		return _make_constant(global->value(), p_line);
	}
	// The steps after this one may load other scripts, which collecting dependencies must not do.
	if (dependencies_only) {
		return nullptr;
	}
	if (ScriptServer::is_global_class(p_name)) {
		const Ref<Script> script = ResourceLoader::load(ScriptServer::get_global_class_path(p_name));
		// A global class whose script is not valid gives no error here; the search goes on with
		// the base classes.
		if (script.is_valid() && script->is_valid()) {
			return _make_constant(script, p_line);
		}
	}
	// Has to run before base_type is read, as that may not be resolved yet. It can set an error,
	// which is tested together with the kind of base.
	ZBScriptAnalyzer(*this).find_base(current_class);
	const DataType &base = current_class->base_type;
	if (error_set || !base.has_type || base.kind != DataType::ZBSCRIPT) {
		return nullptr;
	}
	// Climbs from the nearest base script upwards, so a constant redefined in a nearer base wins.
	// The map is new on each round and holds one script's constants at a time.
	for (Ref<Script> script = base.script_type; script.is_valid() && script->is_valid(); script = script->get_base_script()) {
		HashMap<StringName, Variant> constants;
		script->get_constants(&constants);
		if (const auto *constant = constants.find(p_name)) {
			return _make_constant(constant->value(), p_line);
		}
	}
	return nullptr;
}

// `a and is int` tests the operand read last.
ZBScriptParser::Node *ZBScriptParser::_parse_detached_type_test(const ExpressionState &p_state) {
	Node *tested = nullptr;
	// Operators leave `tested` as it was, so the last operand in the row remains. For `a and is
	// int` that is `a`, and the whole reads as `a and a is int`, with the one node used in both
	// places.
	for (const Expression &item : p_state.row) {
		tested = item.is_op ? tested : item.node;
	}
	if (!tested) {
		_set_error("Expected identifier before 'is' operator");
		return nullptr;
	}
	const int line = tokenizer->get_token_line();
	tokenizer->advance();
	return _make_operator(Operator::OP_IS_BUILTIN, { tested, _parse_type_name() }, line);
}

ZBScriptParser::Node *ZBScriptParser::_parse_array(const ExpressionState &p_state) {
	ArrayNode *array = alloc_node<ArrayNode>();
	tokenizer->advance();
	// expects_comma is true right after an element. `[1, 2,]` is therefore accepted, while `[, 1]`
	// and `[1 2]` are errors. Newlines change nothing and may stand anywhere between the brackets.
	for (bool expects_comma = false;;) {
		switch (tokenizer->get_token()) {
			case Token::TK_EOF: _set_error("Unterminated array"); return nullptr;
			case Token::TK_BRACKET_CLOSE: tokenizer->advance(); return array;
			case Token::TK_NEWLINE: tokenizer->advance(); continue;
			case Token::TK_COMMA:
				if (!expects_comma) {
					_set_error("expression or ']' expected");
					return nullptr;
				}
				tokenizer->advance();
				expects_comma = false;
				continue;
			default: break;
		}
		if (expects_comma) {
			_set_error("',' or ']' expected");
			return nullptr;
		}
		Node *element = _parse_expression(array, p_state.is_static, p_state.allow_assign, p_state.parsing_constant);
		// The depth is checked before the element is added, so an array nested too deeply is
		// refused here.
		if (!element || !_check_depth(array, element)) {
			return nullptr;
		}
		array->elements.push_back(element);
		expects_comma = true;
	}
}

ZBScriptParser::Node *ZBScriptParser::_parse_dictionary(const ExpressionState &p_state) {
	enum Expected {
		KEY,
		COLON,
		VALUE,
		COMMA,
	};
	// Indexed by Expected, so the texts must stay in the order of the enum.
	static constexpr const char *EXPECTED[] = { "key or '}' expected", "':' expected", "value expected", "',' or '}' expected" };

	DictionaryNode *dictionary = alloc_node<DictionaryNode>();
	tokenizer->advance();
	// Holds only keys that are constants. Others have no value to compare while parsing and are
	// not checked for duplicates.
	HashMap<Variant, bool, VariantHasher, VariantComparator> constant_keys;
	Node *key = nullptr;
	for (Expected expected = KEY;;) {
		const Token token = tokenizer->get_token();
		if (token == Token::TK_EOF) {
			_set_error("Unterminated dictionary");
			return nullptr;
		}
		if (token == Token::TK_NEWLINE) {
			tokenizer->advance();
			continue;
		}
		// Closing is allowed where a key is due, which covers `{}` and a trailing comma, and after
		// a complete pair. `{1}` and `{1:}` fall through to the error.
		if (token == Token::TK_CURLY_BRACKET_CLOSE && (expected == KEY || expected == COMMA)) {
			tokenizer->advance();
			return dictionary;
		}
		if (token == Token::TK_COMMA && expected == COMMA) {
			tokenizer->advance();
			expected = KEY;
			continue;
		}
		if (token == Token::TK_COLON && expected == COLON) {
			tokenizer->advance();
			expected = VALUE;
			continue;
		}
		// The separators that fit have been handled above. What fails here is one in the wrong
		// place, or an expression where a separator is due: in `{1 2}` the 2 comes while a colon
		// is expected.
		const bool is_separator = token == Token::TK_CURLY_BRACKET_CLOSE || token == Token::TK_COMMA || token == Token::TK_COLON;
		if (is_separator || expected == COLON || expected == COMMA) {
			_set_error(EXPECTED[expected]);
			return nullptr;
		}

		if (expected == KEY && tokenizer->is_token_literal() && tokenizer->get_token(1) == Token::TK_OP_ASSIGN) {
			// {a = 1}: the name itself is the key.
			key = _make_constant(String(_get_literal()));
			// Passes the name and the `=`, which also stands in for the colon, so the value comes
			// next.
			tokenizer->advance(2);
			expected = VALUE;
			continue;
		}
		Node *parsed = _parse_expression(dictionary, p_state.is_static, p_state.allow_assign, p_state.parsing_constant);
		if (!parsed || !_check_depth(dictionary, parsed)) {
			return nullptr;
		}
		if (expected == KEY) {
			key = parsed;
			expected = COLON;
			continue;
		}
		// VALUE is reached only after a key has been stored, so `key` is not null. Keys written
		// either way are compared together, and `{a = 1, "a": 2}` is a duplicate.
		if (key->type == Node::TYPE_CONSTANT) {
			const Variant &value = static_cast<const ConstantNode *>(key)->value;
			if (constant_keys.has(value)) {
				_set_error("Duplicate key found in Dictionary literal");
				return nullptr;
			}
			constant_keys.insert(value, true);
		}
		dictionary->elements.push_back({ key, parsed });
		expected = COMMA;
	}
}

// `.f()` calls the base class's f.
ZBScriptParser::Node *ZBScriptParser::_parse_parent_call(const ExpressionState &p_state) {
	tokenizer->advance();
	OperatorNode *call = alloc_node<OperatorNode>();
	call->op = Operator::OP_PARENT_CALL;
	StringName name;
	const bool is_completed = _read_completable_identifier(COMPLETION_PARENT_FUNCTION, name);
	// Unlike an ordinary call there is no self node: the name comes first and the arguments
	// follow.
	call->arguments = { _make_identifier(name, call->line) };
	if (tokenizer->get_token() != Token::TK_PARENTHESIS_OPEN) {
		// While completing, a name that holds the cursor may still lack its parentheses, and the
		// unfinished call is returned as it is. Otherwise the parenthesis is required.
		if (!is_completed || !for_completion) {
			_set_error("Expected '(' for parent function call.");
			return nullptr;
		}
		return call;
	}
	tokenizer->advance();
	return _parse_arguments_of(call, p_state);
}
