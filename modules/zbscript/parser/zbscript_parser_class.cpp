// What stands in the body of a class, but for its functions, signals and variables.
#include "core/object/class_db.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/parser/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;

// Reads statements until the class ends. That happens when the indentation falls below the level
// found on entry, when a body on the header's line reaches its line break, or when
// `_parse_class_statement` gives false, with or without an error. Inner classes come back here
// through `_parse_inner_class`, so the calls nest as deep as the classes do.
void ZBScriptParser::_parse_class(ClassNode *p_class, bool p_is_on_header_line) {
	const Nesting nesting(this);
	// Taken on entry, while the level of this class is on top. For a body at indent 4, a top level
	// of 0 ends the class because 0 < 4, whereas a deeper level never does.
	const int indent = indent_level.back()->get().indent, depth = indent_level.size();
	while (!error_set) {
		// A function may go on below the header, and take the line break with it.
		const bool has_line_ended =
				p_is_on_header_line && (tokenizer->get_token() == Token::TK_NEWLINE || tokenizer->get_token(-1) == Token::TK_NEWLINE);
		if (has_line_ended || indent_level.back()->get().indent < indent) {
			p_class->end_line = tokenizer->get_token_line();
			// A body on the header's line has no shallower line after it that would remove its
			// level, so that is done here. If the size no longer equals `depth`, the stack was
			// already changed by something in the body and is left alone.
			if (has_line_ended && indent_level.size() == depth) {
				indent_level.pop_back();
			}
			return;
		}
		if (!_parse_class_statement(p_class)) {
			return;
		}
	}
}

// The functions for class-level statements tell whether the class goes on.
bool ZBScriptParser::_parse_class_statement(ClassNode *p_class) {
	const Token token = tokenizer->get_token();
	switch (token) {
		case Token::TK_NEWLINE:
			if (!_consume_line_break()) {
				p_class->end_line = tokenizer->get_token_line();
				return false;
			}
			return true;
		case Token::TK_EOF: p_class->end_line = tokenizer->get_token_line(); return false;
		// No message is set here. `_parse` finds the same token once the class loops have
		// returned, and reports the text of the tokenizer.
		case Token::TK_ERROR: return false;
		case Token::TK_CF_PASS:
		case Token::TK_CURSOR: tokenizer->advance(); return true;
		// A bare string is passed over, so it can serve as a remark between members. A lone number
		// such as `5` is an error.
		case Token::TK_CONSTANT: {
			const Variant::Type type = tokenizer->get_token_constant().get_type();
			if (type != Variant::STRING) {
				_set_error("Unexpected constant of type: " + Variant::get_type_name(type));
				return false;
			}
			tokenizer->advance();
			return true;
		}
		case Token::TK_PR_EXTENDS:
			_mark_safe(tokenizer->get_token_line());
			return _parse_extends(p_class) && _require_statement_end("extends");
		case Token::TK_PR_CLASS_NAME: return _parse_class_name(p_class);
		case Token::TK_PR_TOOL:
			if (p_class->tool) {
				_set_error("The \"tool\" keyword can only be present once per script.");
				return false;
			}
			p_class->tool = true;
			tokenizer->advance();
			return true;
		case Token::TK_PR_CLASS: return _parse_inner_class(p_class);
		case Token::TK_PR_CONST: return _parse_constant(p_class);
		case Token::TK_PR_ENUM: return _parse_enum(p_class);
		case Token::TK_PR_STATIC:
			// Only `func` may follow. `_parse_function` starts at that token with or without
			// `static` in front.
			tokenizer->advance();
			if (tokenizer->get_token() != Token::TK_PR_FUNCTION) {
				_set_error("Expected \"func\".");
				return false;
			}
			[[fallthrough]];
		case Token::TK_PR_FUNCTION: return _parse_function(p_class);
		case Token::TK_PR_SIGNAL: return _parse_signal(p_class);
		case Token::TK_PR_EXPORT: return _parse_export(p_class);
		case Token::TK_PR_ONREADY:
			// Only the keyword is passed. `var` stays the current token, and the next round of
			// `_parse_class` reads the variable.
			tokenizer->advance();
			if (tokenizer->get_token() != Token::TK_PR_VAR) {
				_set_error("Expected \"var\".");
				return false;
			}
			return true;
		case Token::TK_PR_VAR: return _parse_member_variable(p_class);
		case Token::TK_PR_REMOTE:
		case Token::TK_PR_MASTER:
		case Token::TK_PR_SLAVE:
		case Token::TK_PR_PUPPET:
		case Token::TK_PR_SYNC:
		case Token::TK_PR_REMOTESYNC:
		case Token::TK_PR_MASTERSYNC:
		case Token::TK_PR_PUPPETSYNC: return _parse_network_keyword();
		default: break;
	}
	// Stays empty for a token that isn't an identifier, and the message then ends with the colon.
	StringName identifier;
	if (token == Token::TK_IDENTIFIER) {
		_record_completion(COMPLETION_IDENTIFIER);
		identifier = tokenizer->get_token_identifier();
	}
	_set_error(String("Unexpected token: ") + ZBScriptTokenizer::get_token_name(token) + ":" + identifier);
	return false;
}

// Gives the line of the value node, or -1 if there is no such constant. This is the line of the
// declaration only because `_parse_constant` and `_parse_enum` store that line in the node.
static int find_constant_line(const ZBScriptParser::ClassNode *p_class, const StringName &p_name) {
	const auto *constant = p_class->constant_expressions.find(p_name);
	return constant ? constant->value().expression->line : -1;
}

static int find_variable_line(const ZBScriptParser::ClassNode *p_class, const StringName &p_name) {
	for (const ZBScriptParser::ClassNode::Member &member : p_class->variables) {
		if (member.identifier == p_name) {
			return member.line;
		}
	}
	return -1;
}

static int find_subclass_line(const ZBScriptParser::ClassNode *p_class, const StringName &p_name) {
	for (const ZBScriptParser::ClassNode *subclass : p_class->subclasses) {
		if (subclass->name == p_name) {
			return subclass->line;
		}
	}
	return -1;
}

// Names of constants, variables and inner classes exclude each other. The texts go in front of the name and of the line.
bool ZBScriptParser::_check_member_name(const ClassNode *p_class, const StringName &p_name, const MemberNameTexts &p_texts) {
	// Sets the error and gives true if there is a clash; a negative line stands for no such
	// member.
	const auto report = [&](const char *p_kind, const char *p_line_text, int p_line) {
		if (p_line >= 0) {
			_set_error(p_kind + String(" \"") + p_name + "\" already exists in this class (" + p_line_text + itos(p_line) + ").");
		}
		return p_line >= 0;
	};
	return !report(p_texts.constant, p_texts.member_line, find_constant_line(p_class, p_name)) &&
			!report(p_texts.variable, p_texts.member_line, find_variable_line(p_class, p_name)) &&
			!report("A class named", "at line ", find_subclass_line(p_class, p_name));
}

static constexpr ZBScriptParser::MemberNameTexts CONSTANT_TEXTS = { "Constant", "A variable named", "at line " };
// Serves the name of an enum and the values of an unnamed one, since both end up among the
// constants of the class.
static constexpr ZBScriptParser::MemberNameTexts ENUM_TEXTS = { "A constant named", "A variable named", "at line " };

// Starts at `class`. The name is tested against native classes, global classes and all enclosing
// scopes, then the new class is attached to its owner, and only then is its body read.
bool ZBScriptParser::_parse_inner_class(ClassNode *p_class) {
	if (tokenizer->get_token(1) != Token::TK_IDENTIFIER) {
		_set_error("\"class\" syntax: \"class <Name>:\" or \"class <Name> extends <BaseClass>:\"");
		return false;
	}
	const StringName name = tokenizer->get_token_identifier(1);
	tokenizer->advance(2);
	// The second test finds native classes that are registered with an underscore in front:
	// `Thing` is refused if `_Thing` exists.
	if (ClassDB::class_exists(name) || ClassDB::class_exists("_" + name)) {
		_set_error("The class \"" + name + "\" shadows a native class.");
		return false;
	}
	if (ScriptServer::is_global_class(name)) {
		_set_error("Can't override name of the unique global class \"" + name +
				"\". It already exists at: " + ScriptServer::get_global_class_path(name));
		return false;
	}
	// Goes from the surrounding class out to the main class, whose owner is null. As a class is
	// attached before its body is read, a `class A` directly inside another `class A` is caught as
	// well: the walk meets the outer one among the subclasses of its owner.
	for (const ClassNode *scope = p_class; scope; scope = scope->owner) {
		int line = find_subclass_line(scope, name);
		if (line >= 0) {
			_set_error("Another class named \"" + name + "\" already exists in this scope (at line " + itos(line) + ").");
			return false;
		}
		line = find_constant_line(scope, name);
		if (line >= 0) {
			_set_error("A constant named \"" + name + "\" already exists in the outer class scope (at line" + itos(line) + ").");
			return false;
		}
		line = find_variable_line(scope, name);
		if (line >= 0) {
			_set_error("A variable named \"" + name + "\" already exists in the outer class scope (at line " + itos(line) + ").");
			return false;
		}
	}

	ClassNode *inner = _make_class(p_class);
	inner->name = name;
	p_class->subclasses.push_back(inner);
	// The base may be given in the header or as a statement in the body. Both ways go through
	// `_parse_extends`, whose `extends_used` flag lets only one of them pass.
	if (tokenizer->get_token() == Token::TK_PR_EXTENDS && !_parse_extends(inner)) {
		return false;
	}
	// In a correct header the colon is the current token, so the next one tells whether the body
	// starts on the same line. This has to be read before `_open_indented_block` moves the
	// tokenizer on.
	const bool is_on_header_line = tokenizer->get_token(1) != Token::TK_NEWLINE;
	if (!_open_indented_block()) {
		_set_next_line_error("Indented block expected.");
		return false;
	}
	// Holds for the body only. The owner is put back in any case, also after an error.
	current_class = inner;
	_parse_class(inner, is_on_header_line);
	current_class = p_class;
	return !error_set;
}

bool ZBScriptParser::_parse_class_name(ClassNode *p_class) {
	_mark_safe(tokenizer->get_token_line());
	if (p_class->owner) {
		_set_error("\"class_name\" is only valid for the main class namespace.");
		return false;
	}
	if (self_path.begins_with("res://") && self_path.find("::") != -1) {
		_set_error("\"class_name\" isn't allowed in built-in scripts.");
		return false;
	}
	if (tokenizer->get_token(1) != Token::TK_IDENTIFIER) {
		_set_error("\"class_name\" syntax: \"class_name <UniqueName>\"");
		return false;
	}
	if (p_class->classname_used) {
		_set_error("\"class_name\" can only be present once per script.");
		return false;
	}
	const StringName name = tokenizer->get_token_identifier(1);
	p_class->classname_used = true;
	p_class->name = name;
	// When a script is parsed again, its own name is already registered. The same path is
	// therefore no clash, and without a path of its own the script can't be told from others, so
	// the test is left out.
	if (!self_path.empty() && ScriptServer::is_global_class(name) && ScriptServer::get_global_class_path(name) != self_path) {
		_set_error("Unique global class \"" + name + "\" already exists at path: " + ScriptServer::get_global_class_path(name));
		return false;
	}
	if (ClassDB::class_exists(name)) {
		_set_error("The class \"" + name + "\" shadows a native class.");
		return false;
	}
	// The star in front marks an autoload that is a singleton and can be reached by its name.
	// Other autoloads don't clash.
	if (ZBScriptAnalyzer::get_autoload(name).begins_with("*")) {
		_set_error("The class \"" + name +
				"\" conflicts with the AutoLoad singleton of the same name, and is therefore redundant. Remove the class_name declaration "
				"to "
				"fix this error.");
		return false;
	}

	tokenizer->advance(2);
	// The icon path is only checked for its form and then passed over; nothing of it is stored in
	// the class here.
	if (tokenizer->get_token() == Token::TK_COMMA) {
		tokenizer->advance();
		if (tokenizer->get_token() != Token::TK_CONSTANT || tokenizer->get_token_constant().get_type() != Variant::STRING) {
			_set_error("The optional parameter after \"class_name\" must be a string constant file path to an icon.");
			return false;
		}
		tokenizer->advance();
	} else if (tokenizer->get_token() == Token::TK_CONSTANT) {
		_set_error("The class icon must be separated by a comma.");
		return false;
	}
	return true;
}

// Fills `extends_file`, `extends_class` or both: `extends "base.zb".Inner.Deep` gives the file
// `base.zb` and the names `Inner` and `Deep`. What they refer to is found out by the analyzer. The
// same function reads the statement and the header of an inner class.
bool ZBScriptParser::_parse_extends(ClassNode *p_class) {
	if (p_class->extends_used) {
		_set_error("\"extends\" can only be present once per script.");
		return false;
	}
	// `tool` and `class_name` aren't part of this test, so they may stand above `extends`.
	if (!p_class->constant_expressions.empty() || !p_class->subclasses.empty() || !p_class->functions.empty() ||
			!p_class->variables.empty()) {
		_set_error("\"extends\" must be used before anything else.");
		return false;
	}
	p_class->extends_used = true;
	tokenizer->advance();
	// `Object` arrives as a built-in type and not as an identifier, so the loop for names below
	// would refuse it.
	if (tokenizer->get_token() == Token::TK_BUILT_IN_TYPE && tokenizer->get_token_type() == Variant::OBJECT) {
		p_class->extends_class.push_back("Object");
		tokenizer->advance();
		return true;
	}
	if (tokenizer->get_token() == Token::TK_CONSTANT) {
		if (tokenizer->get_token_constant().get_type() != Variant::STRING) {
			_set_error("\"extends\" constant must be a string.");
			return false;
		}
		String path = tokenizer->get_token_constant();
		p_class->extends_file = path;
		tokenizer->advance();
		if (path.is_rel_path()) {
			path = base_path.plus_file(path).simplify_path();
		}
		dependencies.push_back(path);
		if (tokenizer->get_token() != Token::TK_PERIOD) {
			return true;
		}
		tokenizer->advance();
	}

	Token token = tokenizer->get_token();
	// Names are appended in the order of the source, and periods are dropped. The loop stops at
	// the first other token, and the caller decides whether that token may follow.
	do {
		if (token == Token::TK_IDENTIFIER) {
			p_class->extends_class.push_back(tokenizer->get_token_identifier());
		} else if (token != Token::TK_PERIOD) {
			_set_error("Invalid \"extends\" syntax, expected string constant (path) and/or identifier (parent class).");
			return false;
		}
		tokenizer->advance();
		token = tokenizer->get_token();
	} while (token == Token::TK_IDENTIFIER || token == Token::TK_PERIOD);
	if (token == Token::TK_CURSOR) {
		_record_completion(COMPLETION_EXTENDS);
	}
	return true;
}

// The name is checked before the value is read but entered only afterwards, so the constant isn't
// among those of the class while its own expression is parsed.
bool ZBScriptParser::_parse_constant(ClassNode *p_class) {
	tokenizer->advance();
	if (!tokenizer->is_token_literal(0, true)) {
		_set_error("Expected an identifier for the constant.");
		return false;
	}
	const StringName name = tokenizer->get_token_literal();
	const int line = tokenizer->get_token_line();
	if (!_check_member_name(p_class, name, CONSTANT_TEXTS)) {
		return false;
	}
	tokenizer->advance();
	ClassNode::Constant constant;
	if (!_parse_declared_type(constant.type, "Expected a type for the class constant.") ||
			!_expect(Token::TK_OP_ASSIGN, "Constants must be assigned immediately.")) {
		return false;
	}
	constant.expression = _parse_and_fold_expression(p_class, true, true);
	// Null comes from an error or from a completion request within the expression.
	// `_resume_after_completion` decides whether the class can go on.
	if (!constant.expression) {
		return _resume_after_completion();
	}
	// The expression may end some lines below the name, so the error gets the line that was saved
	// before.
	if (constant.expression->type != Node::TYPE_CONSTANT) {
		_set_error("Expected a constant expression.", line);
		return false;
	}
	// Later clash messages take their line from this node, see `find_constant_line`.
	constant.expression->line = line;
	p_class->constant_expressions.insert(name, constant);
	return _require_statement_end("const");
}

// Counts from 0, each value being one more than the last unless a number is given: `enum { A, B =
// 5, C }` gives 0, 5 and 6. A named enum becomes a single constant that holds a dictionary, while
// the values of an unnamed one become constants of the class.
bool ZBScriptParser::_parse_enum(ClassNode *p_class) {
	const int line = tokenizer->get_token_line();
	tokenizer->advance();
	StringName enum_name;
	if (tokenizer->is_token_literal(0, true)) {
		enum_name = tokenizer->get_token_literal();
		if (!_check_member_name(p_class, enum_name, ENUM_TEXTS)) {
			return false;
		}
		tokenizer->advance();
	}
	if (!_expect(Token::TK_CURLY_BRACKET_OPEN, "Expected \"{\" in the enum declaration.")) {
		return false;
	}

	Dictionary values;
	int64_t next_value = 0;
	// Between entries only line breaks are skipped. Any other token that can't be a name ends in
	// an error, also the end of the file, so a missing bracket can't keep the loop running.
	while (tokenizer->get_token() != Token::TK_CURLY_BRACKET_CLOSE) {
		if (tokenizer->get_token() == Token::TK_NEWLINE) {
			tokenizer->advance();
			continue;
		}
		if (!tokenizer->is_token_literal(0, true)) {
			const Token token = tokenizer->get_token();
			_set_error(token == Token::TK_EOF
							? String("Unexpected end of file.")
							: vformat("Unexpected %s, expected an identifier.", ZBScriptTokenizer::get_token_name(token)));
			return false;
		}
		const StringName name = tokenizer->get_token_literal();
		const int value_line = tokenizer->get_token_line();
		tokenizer->advance();
		if (tokenizer->get_token() == Token::TK_OP_ASSIGN) {
			tokenizer->advance();
			// Has to be folded to a constant right now, because the count goes on from its number.
			const Node *value = _parse_and_fold_expression(p_class, true, true);
			if (!value) {
				return _resume_after_completion();
			}
			if (value->type != Node::TYPE_CONSTANT) {
				_set_error("Expected a constant expression.");
				return false;
			}
			const Variant &number = static_cast<const ConstantNode *>(value)->value;
			if (number.get_type() != Variant::INT) {
				_set_error("Expected an integer value for \"enum\".");
				return false;
			}
			next_value = number;
		}
		// The comma may be missing after the last value, but `{ A B }` is refused.
		if (tokenizer->get_token() == Token::TK_COMMA) {
			tokenizer->advance();
		} else if (tokenizer->is_token_literal(0, true)) {
			_set_error("Unexpected identifier.");
			return false;
		}

		if (enum_name) {
			values[String(name)] = next_value;
		} else {
			// Values in a dictionary can't clash with members, so only those of an unnamed enum
			// are checked. Each is entered before the next is read, so a name that occurs twice in
			// the same enum is caught too.
			if (!_check_member_name(p_class, name, ENUM_TEXTS)) {
				return false;
			}
			ClassNode::Constant constant;
			constant.expression = _make_constant(next_value, value_line);
			constant.type = DataType::make_builtin(Variant::INT);
			p_class->constant_expressions.insert(name, constant);
		}
		// Wraps around behind the largest number.
		next_value = int64_t(uint64_t(next_value) + 1);
	}
	tokenizer->advance();

	// Entered after the closing bracket, with the line of the `enum` keyword.
	// `_parse_constant_export` later reads this dictionary when a variable is exported with the
	// name of the enum. An unnamed enum has nothing left to do here.
	if (enum_name) {
		ConstantNode *dictionary = _make_constant(values, line);
		p_class->constant_expressions.insert(enum_name, { dictionary, dictionary->datatype });
	}
	return _require_statement_end("enum");
}
