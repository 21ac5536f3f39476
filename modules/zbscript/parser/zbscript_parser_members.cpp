// Functions, signals and variables of a class.
#include "core/object/class_db.h"
#include "core/object/resource.h"
#include "core/variant/value_depth.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/parser/zbscript_parser.h"

using Token = ZBScriptTokenizer::Token;
using Operator = ZBScriptParser::OperatorNode::Operator;

// Enters on the `func` token and builds the node in source order: name, arguments, the base
// constructor's arguments for `_init`, return type, body. A failure before the body leaves the
// class's function lists as they were; one inside the body comes after the function has been
// listed.
bool ZBScriptParser::_parse_function(ClassNode *p_class) {
	pending_newline = -1;
	// Has to be read before advancing, while `func` is the current token and a `static` would be
	// the one just behind it.
	const bool is_static = tokenizer->get_token(-1) == Token::TK_PR_STATIC;
	tokenizer->advance();
	StringName name;
	_read_completable_identifier(COMPLETION_VIRTUAL_FUNC, name);
	if (!name) {
		_set_error("Expected an identifier after \"func\" (syntax: \"func <identifier>([arguments]):\").");
		return false;
	}
	// Static and plain functions share one set of names, so `static func f` after `func f` is
	// refused. The new function is in neither list yet and cannot match itself.
	for (const Vector<FunctionNode *> &functions : { p_class->functions, p_class->static_functions }) {
		for (const FunctionNode *function : functions) {
			if (function->name == name) {
				_set_error("The function \"" + name + "\" already exists in this class (at line " + itos(function->line) + ").");
				return false;
			}
		}
	}
	// A clash with a constant, a variable or an inner class, unlike one with a function, gives a
	// warning and parsing goes on. An inner class's name counts as a constant here, hence the same
	// warning for both.
	if (p_class->constant_expressions.has(name)) {
		_add_warning(ZBScriptWarning::FUNCTION_CONFLICTS_CONSTANT, -1, { name });
	}
	for (const ClassNode::Member &member : p_class->variables) {
		if (member.identifier == name) {
			_add_warning(ZBScriptWarning::FUNCTION_CONFLICTS_VARIABLE, -1, { name });
		}
	}
	for (const ClassNode *subclass : p_class->subclasses) {
		if (subclass->name == name) {
			_add_warning(ZBScriptWarning::FUNCTION_CONFLICTS_CONSTANT, -1, { name });
		}
	}
	if (!_expect(Token::TK_PARENTHESIS_OPEN, "Expected \"(\" after the identifier (syntax: \"func <identifier>([arguments]):\" ).")) {
		return false;
	}

	FunctionNode *function = alloc_node<FunctionNode>();
	function->name = name;
	// Must be set before the arguments are read: their default values are parsed with it, and
	// _parse_constructor_call refuses a static `_init` by it.
	function->is_static = is_static;
	// Takes the mode left by _parse_network_keyword and resets it in one step, so that the next
	// declaration does not inherit it.
	function->rpc_mode = std::exchange(rpc_mode, RPC_MODE_DISABLED);
	BlockNode *body = alloc_node<BlockNode>();
	body->parent_class = p_class;
	if (!_parse_function_arguments(p_class, function)) {
		return false;
	}
	function->column = tokenizer->get_token_column();
	// The `.(...)` part stands between the argument list and the return type, so it can be read
	// just at this point. Its call goes into the body before _parse_block runs and so precedes the
	// statements of the source.
	if (name == "_init" && !_parse_constructor_call(p_class, function, body)) {
		return false;
	}
	if (tokenizer->get_token() == Token::TK_FORWARD_ARROW && !_parse_type_hint(function->return_type, true)) {
		_set_error("Expected a return type for the function.");
		return false;
	}
	if (!_open_indented_block(body)) {
		_set_next_line_error(vformat("Indented block expected after declaration of \"%s\" function.", name));
		return false;
	}

	(is_static ? p_class->static_functions : p_class->functions).push_back(function);
	// Both pointers are set just for the body. _parse_yield and the argument counting in
	// _parse_name depend on current_function, and the lookup of locals starts from current_block;
	// left set, they would make later class-level expressions see this function's names.
	current_function = function;
	function->body = body;
	current_block = body;
	_parse_block(body, is_static);
	current_block = nullptr;
	current_function = nullptr;
	// _parse_block's outcome is read from the error flag.
	return !error_set;
}

// Starts after the opening parenthesis and passes the closing one.
bool ZBScriptParser::_parse_function_arguments(ClassNode *p_class, FunctionNode *p_function) {
	// An empty list is handled apart from the loop, which demands a name on each round. That is
	// also why `(a,)` is refused: after the comma a name has to follow.
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
		tokenizer->advance();
		return true;
	}
	while (true) {
		_skip_newlines();
		// A `var` before the name is accepted and dropped; it changes nothing in the node.
		if (tokenizer->get_token() == Token::TK_PR_VAR) {
			tokenizer->advance();
		}
		if (!tokenizer->is_token_literal(0, true)) {
			_set_error("Expected an identifier for an argument.");
			return false;
		}
		const StringName name = tokenizer->get_token_literal();
		if (p_function->arguments.has(name)) {
			_set_error("The argument name \"" + name + "\" is defined multiple times.");
			return false;
		}
		tokenizer->advance();
		DataType type;
		if (!_parse_declared_type(type, "Expected a type for an argument.")) {
			return false;
		}
		// These three lists run in parallel: one index gives an argument's name, use count and
		// type. _parse_name finds the index by name and raises the count at the same place, so
		// they must grow together.
		p_function->arguments.push_back(name);
		p_function->arguments_usage.push_back(0);
		p_function->argument_types.push_back(type);

		if (tokenizer->get_token() == Token::TK_OP_ASSIGN) {
			tokenizer->advance();
			Node *value = _parse_and_fold_expression(p_class, p_function->is_static);
			if (!value) {
				return false;
			}
			// A default is kept as the assignment `name = value`, and this list covers just the
			// trailing arguments. `f(a, b = 1, c = 2)` has three arguments and two defaults, so
			// default i belongs to argument 3 - 2 + i: default 0 is for b, default 1 for c.
			p_function->default_values.push_back(
					_make_operator(Operator::OP_ASSIGN, { _make_identifier(name, p_function->line), value }, p_function->line));
		} else if (!p_function->default_values.empty()) {
			// `f(a = 1, b)` ends here. Once one argument has a default, each later one needs it
			// too, or the defaults could no longer be matched to arguments by counting from the
			// end.
			_set_error("Default parameter expected.");
			return false;
		}

		_skip_newlines();
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			tokenizer->advance();
			return true;
		}
		if (!_expect(Token::TK_COMMA, "Expected \",\" or \")\".")) {
			return false;
		}
	}
}

// The base's constructor runs first: `func _init(a).(a):` says what it is given, else it is nothing.
bool ZBScriptParser::_parse_constructor_call(ClassNode *p_class, FunctionNode *p_function, BlockNode *p_body) {
	if (p_function->is_static) {
		_set_error("The constructor cannot be static.");
		return false;
	}
	const bool has_arguments = tokenizer->get_token() == Token::TK_PERIOD;
	// With nothing to inherit from, no parent call is added, and a plain `_init` passes. Only an
	// explicit `.(` is an error.
	if (!p_class->extends_used) {
		if (has_arguments) {
			_set_error("Parent constructor call found for a class without inheritance.");
		}
		return !has_arguments;
	}
	// The name takes arguments[0] and the passed values follow, the same layout that
	// _parse_parent_call builds for `.f()`. The call joins the body at once, so the later appends
	// to `call` also apply to the statement already listed there.
	OperatorNode *call = _make_operator(Operator::OP_PARENT_CALL, { _make_identifier("_init") });
	p_body->statements.push_back(call);
	if (!has_arguments) {
		return true;
	}
	tokenizer->advance();
	if (!_expect(Token::TK_PARENTHESIS_OPEN, "Expected \"(\" for parent constructor arguments.")) {
		return false;
	}
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
		tokenizer->advance();
		return true;
	}
	const OpenParenthesis open(this);
	while (true) {
		// Set around the one expression so that _parse_name counts the constructor's own arguments
		// as used: in `func _init(a).(a):` the count of `a` goes from 0 to 1. It is cleared before
		// the result is tested, so the error return does not leave it set.
		current_function = p_function;
		Node *argument = _parse_and_fold_expression(p_class, false);
		current_function = nullptr;
		if (!argument) {
			return false;
		}
		call->arguments.push_back(argument);
		if (tokenizer->get_token() == Token::TK_PARENTHESIS_CLOSE) {
			tokenizer->advance();
			return _check_arguments(call);
		}
		if (!_expect(Token::TK_COMMA, "Expected \",\" or \")\".")) {
			return false;
		}
	}
}

bool ZBScriptParser::_parse_signal(ClassNode *p_class) {
	_mark_safe(tokenizer->get_token_line());
	tokenizer->advance();
	if (!tokenizer->is_token_literal()) {
		_set_error("Expected an identifier after \"signal\".");
		return false;
	}
	ClassNode::Signal signal;
	signal.name = _get_literal();
	signal.line = tokenizer->get_token_line();
	// The signal itself is appended at the very end, so a declaration that fails halfway leaves no
	// entry behind.
	for (const ClassNode::Signal &other : p_class->signals) {
		if (other.name == signal.name) {
			_set_error("The signal \"" + signal.name + "\" already exists in this class (at line: " + itos(other.line) + ").");
			return false;
		}
	}
	tokenizer->advance();
	if (tokenizer->get_token() == Token::TK_PARENTHESIS_OPEN) {
		tokenizer->advance();
		_skip_newlines();
		// A comma may be followed directly by the closing parenthesis, so `signal s(a, b,)` is
		// accepted, unlike in a function's argument list. Newlines are skipped after the opening
		// parenthesis, after each parameter and after each comma.
		while (tokenizer->get_token() != Token::TK_PARENTHESIS_CLOSE) {
			if (!tokenizer->is_token_literal(0, true)) {
				_set_error("Expected an identifier in a \"signal\" argument.");
				return false;
			}
			const StringName name = tokenizer->get_token_literal();
			tokenizer->advance();
			DataType type;
			if (tokenizer->get_token() == Token::TK_COLON && !_parse_type_hint(type)) {
				// The message names the token at which the type hint stopped when that is an
				// identifier; otherwise the name in it stays empty.
				const bool has_name = tokenizer->get_token() == Token::TK_IDENTIFIER;
				_set_error("Signal (" + signal.name + ")'s parameter (" + name + ")'s type (" +
						(has_name ? tokenizer->get_token_identifier() : StringName()) +
						") is not a built-in type, currently only support built-in types.");
				return false;
			}
			signal.arguments.push_back({ name, type });
			_skip_newlines();
			if (tokenizer->get_token() == Token::TK_COMMA) {
				tokenizer->advance();
				_skip_newlines();
			} else if (tokenizer->get_token() != Token::TK_PARENTHESIS_CLOSE) {
				_set_error("Expected \",\" or \")\" after a \"signal\" parameter identifier.");
				return false;
			}
		}
		tokenizer->advance();
	}
	p_class->signals.push_back(signal);
	return _require_statement_end("signal");
}

// `remote`, `master` and the like say who may call or set what is declared next.
bool ZBScriptParser::_parse_network_keyword() {
	switch (tokenizer->get_token()) {
		// The mode is just stored here; _parse_function or _parse_member_variable picks it up and
		// resets it.
		case Token::TK_PR_REMOTE: rpc_mode = RPC_MODE_REMOTE; break;
		case Token::TK_PR_MASTER: rpc_mode = RPC_MODE_MASTER; break;
		case Token::TK_PR_SLAVE:
			_add_warning(ZBScriptWarning::DEPRECATED_KEYWORD, tokenizer->get_token_line(), { "slave", "puppet" });
			[[fallthrough]];
		case Token::TK_PR_PUPPET: rpc_mode = RPC_MODE_PUPPET; break;
		case Token::TK_PR_MASTERSYNC: rpc_mode = RPC_MODE_MASTERSYNC; break;
		case Token::TK_PR_PUPPETSYNC: rpc_mode = RPC_MODE_PUPPETSYNC; break;
		// Whatever token has no case above ends up as REMOTESYNC, so this method must be entered
		// on a network keyword and on nothing else.
		default: rpc_mode = RPC_MODE_REMOTESYNC;
	}
	tokenizer->advance();
	const Token next = tokenizer->get_token();
	// A pending export type means `export(...)` came before the keyword, and a function cannot be
	// exported. That leaves `var` as the one token allowed next.
	const bool is_exported = current_export.type != Variant::NIL;
	if (next != Token::TK_PR_VAR && (is_exported || next != Token::TK_PR_FUNCTION)) {
		_set_error(is_exported ? "Expected \"var\"." : "Expected \"var\" or \"func\".");
		return false;
	}
	return true;
}

static constexpr ZBScriptParser::MemberNameTexts VARIABLE_TEXTS = { "A constant named", "Variable", "at line: " };
static constexpr const char *INVALID_EXPORT = "Invalid export type. Only built-in and native resource types can be exported.";
static constexpr const char *EXPORT_NEEDS_CONSTANT = "Type-less export needs a constant expression assigned to infer type.";

// Enters on `var`. An export type can come from three places: from current_export when it was
// written out, from the declared type, or from the assigned constant. With or without a value, the
// variable gets an OP_INIT_ASSIGN statement, placed in the class's initializer block or its ready
// block.
bool ZBScriptParser::_parse_member_variable(ClassNode *p_class) {
	// A bare `export` stands directly before `var` and leaves the type to be worked out here. Like
	// the test for `onready`, this must look back before the tokenizer moves on.
	const bool is_auto_exported = tokenizer->get_token(-1) == Token::TK_PR_EXPORT;
	const bool is_onready = tokenizer->get_token(-1) == Token::TK_PR_ONREADY;
	ClassNode::Member member;
	if (current_export.type != Variant::NIL) {
		// Moved out and reset, so that the export settings apply to one variable and not to the
		// next. The name is filled in further down because this assignment replaces the whole
		// PropertyInfo.
		member.export_info = std::exchange(current_export, PropertyInfo());
	}
	tokenizer->advance();
	if (!tokenizer->is_token_literal(0, true)) {
		_set_error("Expected an identifier for the member variable name.");
		return false;
	}
	const StringName name = tokenizer->get_token_literal();
	member.identifier = name;
	member.export_info.name = name;
	member.line = tokenizer->get_token_line();
	member.rpc_mode = std::exchange(rpc_mode, RPC_MODE_DISABLED);
	if (!_check_member_name(p_class, name, VARIABLE_TEXTS)) {
		return false;
	}
	for (const Vector<FunctionNode *> &functions : { p_class->functions, p_class->static_functions }) {
		for (const FunctionNode *function : functions) {
			if (function->name == name) {
				_add_warning(ZBScriptWarning::VARIABLE_CONFLICTS_FUNCTION, member.line, { name });
				// Leaves the inner loop alone, so one list gives at most one warning.
				break;
			}
		}
	}
	tokenizer->advance();
	// The order matters: the declared type has to be known before the export can take it over. A
	// bare export without a declared type passes here and is settled by the value below.
	if (!_parse_declared_type(member.data_type, "Expected a type for the class variable.") ||
			(is_auto_exported && member.data_type.has_type && !_export_declared_type(member))) {
		return false;
	}

	BlockNode *initializer = p_class->initializer;
	Node *value;
	if (tokenizer->get_token() == Token::TK_OP_ASSIGN) {
		// Noted before the value is parsed, since an expression may span several lines and the
		// marker should carry the line of the `=`.
		const int assign_line = tokenizer->get_token_line();
		tokenizer->advance();
		value = _parse_and_fold_expression(p_class, false, is_auto_exported || member.export_info.type != Variant::NIL);
		if (!value) {
			return _resume_after_completion();
		}
		// `var n = $A` is caught as well, because _parse_node_path builds the same call that a
		// written `get_node(...)` gives. The test looks at the outermost node of the value.
		if (!is_onready && _is_get_node_call(value)) {
			_set_error("Use \"onready var " + name + " = get_node(...)\" instead.");
			return false;
		}
		// Stored before the export check, because _export_value_type reads the value from the
		// member.
		member.expression = value;
		if (is_auto_exported && !member.data_type.has_type && !_export_value_type(member)) {
			return false;
		}
		// An `onready` variable moves to the ready block only if it has a value; without one its
		// default is assigned in the initializer like any other.
		if (is_onready) {
			initializer = p_class->ready;
		}
		_add_line_marker(initializer, assign_line);
	} else {
		// A bare `export var a` offers neither a declared type nor a value to infer one from.
		if (is_auto_exported && !member.data_type.has_type) {
			_set_error(EXPORT_NEEDS_CONSTANT);
			return false;
		}
		// A declared type takes precedence over the export's: `export(int) var a` gets the default
		// of int, `var a: String` that of String.
		value = _default_value_node_for_type(
				member.data_type.has_type ? member.data_type : DataType::make_builtin(member.export_info.type), member.line);
	}
	IdentifierNode *identifier = _make_identifier(name, member.line);
	identifier->datatype = member.data_type;
	member.initial_assignment = _make_operator(Operator::OP_INIT_ASSIGN, { identifier, value }, member.line);
	initializer->statements.push_back(member.initial_assignment);

	if (tokenizer->get_token() == Token::TK_PR_SETGET && !_parse_accessors(member)) {
		return false;
	}
	// Added last, when the export info, the initial assignment and the accessors are complete,
	// since changes to the local `member` after this would not reach the list.
	p_class->variables.push_back(member);
	return !error_set && _require_statement_end("var");
}

// Matches a call on self laid out as self, name, then the arguments. The size is tested first so
// that reading arguments[1] stays in range.
bool ZBScriptParser::_is_get_node_call(const Node *p_value) {
	if (p_value->type != Node::TYPE_OPERATOR) {
		return false;
	}
	const OperatorNode *call = static_cast<const OperatorNode *>(p_value);
	return call->op == Operator::OP_CALL && call->arguments.size() > 1 && call->arguments[0]->type == Node::TYPE_SELF &&
			call->arguments[1]->type == Node::TYPE_IDENTIFIER &&
			static_cast<const IdentifierNode *>(call->arguments[1])->name == "get_node";
}

// The name is first turned into the one it is registered under; if there is none, the answer is
// false and ClassDB is not asked.
bool ZBScriptParser::_is_resource_class(const StringName &p_class) {
	const StringName registered = ZBScriptAnalyzer::get_registered_name(p_class);
	return registered && ClassDB::is_parent_class(registered, "Resource");
}

// `export var a: int`: the property has the variable's type.
bool ZBScriptParser::_export_declared_type(ClassNode::Member &r_member) {
	const DataType &type = r_member.data_type;
	PropertyInfo &info = r_member.export_info;
	if (type.kind == DataType::BUILTIN) {
		info.type = type.builtin_type;
		return true;
	}
	// Of the classes, only native ones derived from Resource are accepted; script classes and
	// other kinds of type end in the error.
	if (type.kind != DataType::NATIVE || !_is_resource_class(type.native_type)) {
		_set_error(INVALID_EXPORT, r_member.line);
		return false;
	}
	info.type = Variant::OBJECT;
	info.hint = PROPERTY_HINT_RESOURCE_TYPE;
	info.hint_string = type.native_type;
	info.class_name = type.native_type;
	info.usage |= PROPERTY_USAGE_SCRIPT_VARIABLE;
	return true;
}

// `export var a = 1`: the property has the type of the constant.
bool ZBScriptParser::_export_value_type(ClassNode::Member &r_member) {
	// The value has already been folded, so `1 + 2` arrives as the constant 3 and gives int, while
	// a call that could not be folded is refused.
	if (r_member.expression->type != Node::TYPE_CONSTANT) {
		_set_error(EXPORT_NEEDS_CONSTANT);
		return false;
	}
	const Variant &value = static_cast<const ConstantNode *>(r_member.expression)->value;
	// A null constant would leave the property with type NIL, which the parser reads as "not
	// exported".
	if (value.get_type() == Variant::NIL) {
		_set_error("Can't accept a null constant expression for inferring export type.");
		return false;
	}
	if (!_check_export_value_type(value, r_member.line)) {
		return false;
	}
	PropertyInfo &info = r_member.export_info;
	info.type = value.get_type();
	info.usage |= PROPERTY_USAGE_SCRIPT_VARIABLE;
	if (value.get_type() == Variant::OBJECT) {
		// An object needs more than its Variant type: the resource's own class goes into the hint.
		// The cast gives null for an object that is no Resource.
		const Resource *resource = Object::cast_to<Resource>(static_cast<Object *>(value));
		if (!resource) {
			_set_error("The exported constant isn't a type or resource.");
			return false;
		}
		info.hint = PROPERTY_HINT_RESOURCE_TYPE;
		info.hint_string = resource->get_class();
	}
	return true;
}

// Walks into arrays and dictionaries, so a container is accepted when each value inside it is. An
// empty one passes.
bool ZBScriptParser::_check_export_value_type(const Variant &p_value, int p_line) {
	// Built anew at each level of the recursion and alive until that level returns, so it measures
	// how deeply the containers are nested.
	const ValueDepth depth;
	if (depth.is_exceeded()) {
		return false;
	}
	if (p_value.get_type() == Variant::ARRAY) {
		const Array array = p_value;
		for (int i = 0; i < array.size(); ++i) {
			if (!_check_export_value_type(array[i], p_line)) {
				return false;
			}
		}
		return true;
	}
	if (p_value.get_type() == Variant::DICTIONARY) {
		const Dictionary dictionary = p_value;
		// next() without an argument gives the first key, and null ends the walk. The values are
		// checked, not the keys.
		for (const Variant *key = dictionary.next(); key; key = dictionary.next(key)) {
			if (!_check_export_value_type(*dictionary.getptr(*key), p_line)) {
				return false;
			}
		}
		return true;
	}
	const DataType type = _type_from_variant(p_value);
	if (type.has_type && (type.kind == DataType::BUILTIN || (type.kind == DataType::NATIVE && _is_resource_class(type.native_type)))) {
		return true;
	}
	_set_error(INVALID_EXPORT, p_line);
	return false;
}

// setget [setter][, getter]
bool ZBScriptParser::_parse_accessors(ClassNode::Member &r_member) {
	tokenizer->advance();
	// A leading comma means there is no setter: `setget , get_a` fills in just the getter, and
	// `setget set_a` just the setter. The names are stored without looking the functions up, so
	// these may be declared further down.
	if (tokenizer->get_token() != Token::TK_COMMA) {
		if (!tokenizer->is_token_literal()) {
			_set_error("Expected an identifier for the setter function after \"setget\".");
			return false;
		}
		r_member.setter = _get_literal();
		tokenizer->advance();
	}
	if (tokenizer->get_token() == Token::TK_COMMA) {
		tokenizer->advance();
		if (!tokenizer->is_token_literal()) {
			_set_error("Expected an identifier for the getter function after \",\".");
			return false;
		}
		r_member.getter = _get_literal();
		tokenizer->advance();
	}
	return true;
}
