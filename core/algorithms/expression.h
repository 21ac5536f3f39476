// Parses one line of arithmetic and calls, and works it out as often as needed.
//
//	expression->parse("radius * 2 + max(x, 0)", { "x" });      names that are no inputs are members of the base object
//	Variant result = expression->execute({ 5 }, lamp);
//
// The language has the operators, literals, constructors and methods of values, and functions of its own. `and` and `or` always look at
// both sides. One expression belongs to one thread at a time.
//
// Sources: expression.cpp (parser), expression_tokens.cpp, expression_evaluation.cpp, expression_functions.cpp.
#pragma once

#include "core/containers/local_vector.h"
#include "core/object/reference.h"

class Expression : public Reference {
	OBJECT_CLASS(Expression, Reference);

public:
	static constexpr int FUNC_MAX = 69;

	// What a language of the same kind has of its own. Lives as long as the program.
	struct Dialect {
		// `$0`, 'text', `.5`, and `name` for `self.name`. Without them only inputs have plain names.
		bool has_short_forms;
		int func_count;
		// By name; the count of functions when there is none.
		int (*find_func)(const String &p_name);
		String (*get_func_name)(int p_func);
		int (*get_func_argument_count)(int p_func);
		// Gets as many arguments as the function takes.
		void (*call_func)(int p_func, const Variant **p_args, Variant &r_ret, Variant::CallError &r_error, String &r_error_text);
		// An operator and the types of its operands; the types of an index and its base; a name and the type of its base; a type.
		const char *operator_error;
		const char *index_error;
		const char *named_index_error;
		const char *construct_error;
	};

private:
	// Punctuation is its own character.
	enum TokenType : CharType {
		TK_END,
		TK_ERROR,
		TK_IDENTIFIER,
		TK_BUILTIN_FUNC,
		TK_SELF,
		TK_CONSTANT,
		TK_BASIC_TYPE,
		TK_INPUT,
		TK_OPERATOR,
		TK_PARENTHESIS_OPEN = '(',
		TK_PARENTHESIS_CLOSE = ')',
		TK_COMMA = ',',
		TK_PERIOD = '.',
		TK_COLON = ':',
		TK_BRACKET_OPEN = '[',
		TK_BRACKET_CLOSE = ']',
		TK_CURLY_BRACKET_OPEN = '{',
		TK_CURLY_BRACKET_CLOSE = '}',
	};
	struct Token {
		TokenType type = TK_END;
		// The function, type or input, or the `Variant::Operator`.
		int index = 0;
		// Of constants, and the names of identifiers.
		Variant value;
	};

	enum NodeType : uint8_t {
		NODE_INPUT,
		NODE_CONSTANT,
		NODE_SELF,
		NODE_OPERATOR,
		NODE_INDEX,
		NODE_NAMED_INDEX,
		NODE_ARRAY,
		NODE_DICTIONARY,
		NODE_CONSTRUCTOR,
		NODE_BUILTIN_FUNC,
		NODE_CALL,
	};
	// Nodes refer to each other by their index in the tree; -1 is none.
	struct ENode {
		NodeType type = NODE_SELF;
		// The input, the `Variant::Operator`, the type or the function.
		int index = 0;
		// Of a constant.
		Variant value;
		// Of a member or method. Its object is the first child.
		StringName name;

		// Operands, elements, keys and values in turn, or arguments.
		int first_child = -1;
		int last_child = -1;
		int next_sibling = -1;
		int child_count = 0;
		// Levels from here down.
		int depth = 1;
	};

	// One part of an expression whose operators have no operands yet.
	struct ExpressionNode {
		// OP_MAX for an operand.
		Variant::Operator op = Variant::OP_MAX;
		int node = -1;
	};

	struct Evaluation;

	static const Dialect OWN_DIALECT;

	const Dialect *dialect = &OWN_DIALECT;
	String expression;
	int position = 0;
	Token token;
	int nesting = 0;
	Vector<String> input_names;

	Vector<ENode> nodes;
	int root = -1;
	bool uses_base = false;

	String error_text;
	// Whether the last parse failed; so it stands before the first.
	bool error_set = true;
	bool execution_failed = false;

	// The first error is kept. Returns -1, the node that isn't there.
	int record_error(const String &p_message);

	Error _get_token(Token &r_token);
	Error _fail_token(Token &r_token, const char *p_message);
	CharType _peek() const;
	CharType _take();
	bool _take_if(CharType p_char);
	Error _get_string(CharType p_quote, Token &r_token);
	void _get_number(Token &r_token);
	void _get_word(Token &r_token);

	// Look at the current token and go on to the next.
	void _advance() { _get_token(token); }
	bool _accept(TokenType p_type);
	bool _expect(TokenType p_type, const char *p_error);

	int _add_node(NodeType p_type, int p_index = 0);
	void _add_child(int p_node, int p_child);
	int _parse_expression();
	int _parse_operand();
	int _parse_member(int p_base, const StringName &p_name);
	bool _parse_list(int p_node, TokenType p_close);
	int _reduce(LocalVector<ExpressionNode> &r_parts);

	static int _get_func_argument_count(int p_func);

protected:
	static void _bind_methods();

public:
	Error parse(const String &p_expression, const Vector<String> &p_input_names = Vector<String>());
	Error parse_dialect(const Dialect &p_dialect, const String &p_expression, const Vector<String> &p_input_names);
	// Nil after an error, which is reported unless `p_show_error` is off.
	Variant execute(const Array &p_inputs = Array(), Object *p_base_instance = nullptr, bool p_show_error = true);
	// After a successful parse. There is an input for each name. Several threads may do that at once as long as nobody parses.
	bool evaluate(
			const Variant **p_inputs, Object *p_base_instance, Variant &r_ret, Variant::CallError &r_error, String &r_error_text) const;
	bool has_execute_failed() const { return execution_failed; }
	// Of the last parse, or of the last execution that failed after it.
	String get_error_text() const { return error_text; }

	// FUNC_MAX when there is none.
	static int find_func(const String &p_name);
	static String get_func_name(int p_func);
	// Formulas may be anybody's, so `str2var` and `bytes2var` make no objects for them; for the scripts of a project they may.
	static void call_builtin(
			int p_func, const Variant **p_args, Variant &r_ret, Variant::CallError &r_error, String &r_error_text, bool p_is_for_script);
};
