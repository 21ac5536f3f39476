// Reads one script, from its text or its stored tokens, into a tree. Which values are constant, what classes extend and of which types
// values are is the analyzer's work; `parse` includes all of it.
#pragma once

#include "modules/zbscript/parser/zbscript_tree_builder.h"

class ZBScriptParser : public ZBScriptTreeBuilder {
public:
	// Leading blanks of a line, and how many of them are tabs.
	struct IndentLevel {
		int indent = 0;
		int tabs = 0;
		bool mixes_with(const IndentLevel &p_other) const;
	};

	// An operand or an operator of an expression that is being put together.
	struct Expression {
		bool is_op = false;
		union {
			OperatorNode::Operator op;
			Node *node;
		};
	};

	enum CompletionType : int {
		COMPLETION_NONE,
		COMPLETION_BUILT_IN_TYPE_CONSTANT,
		COMPLETION_GET_NODE,
		COMPLETION_FUNCTION,
		COMPLETION_IDENTIFIER,
		COMPLETION_EXTENDS,
		COMPLETION_PARENT_FUNCTION,
		COMPLETION_METHOD,
		COMPLETION_CALL_ARGUMENTS,
		COMPLETION_RESOURCE_PATH,
		COMPLETION_INDEX,
		COMPLETION_VIRTUAL_FUNC,
		COMPLETION_YIELD,
		COMPLETION_ASSIGN,
		COMPLETION_TYPE_HINT,
		COMPLETION_TYPE_HINT_INDEX,
	};

	// How a clash of names in a class is worded: what goes in front of the name, and of the line.
	struct MemberNameTexts {
		const char *constant;
		const char *variable;
		const char *member_line;
	};

private:
	using Token = ZBScriptTokenizer::Token;

	// Line breaks are free while one lives.
	class OpenParenthesis {
		ZBScriptParser *parser;

	public:
		explicit OpenParenthesis(ZBScriptParser *p_parser) : parser(p_parser) { ++parser->parenthesis; }
		~OpenParenthesis() { --parser->parenthesis; }
	};

	// One expression that is being read.
	struct ExpressionState {
		Node *parent = nullptr;
		// In a static function or a constant, where there is no `self`.
		bool is_static = false;
		bool allow_assign = false;
		// In a constant expression: names are replaced by the constants that they stand for.
		bool parsing_constant = false;
		// The operands and operators so far.
		LocalVector<Expression> row;

		void add(Node *p_operand);
		void add(OperatorNode::Operator p_op);
	};

	bool validating = false;
	int parenthesis = 0;
	bool dependencies_only = false;
	List<String> dependencies;
	// A line that closed a block and still needs its marker in the one around it; -1 for none.
	int pending_newline = -1;
	List<IndentLevel> indent_level;
	ClassNode *current_class = nullptr;
	FunctionNode *current_function = nullptr;
	BlockNode *current_block = nullptr;
	CompletionType completion_type = COMPLETION_NONE;
	StringName completion_cursor;
	Variant::Type completion_built_in_constant = Variant::NIL;
	Node *completion_node = nullptr;
	ClassNode *completion_class = nullptr;
	FunctionNode *completion_function = nullptr;
	BlockNode *completion_block = nullptr;
	int completion_line = 0;
	int completion_argument = 0;
	bool completion_found = false;
	bool completion_ident_is_call = false;
	// What `export` has said of the next variable; of type nil when there was none.
	PropertyInfo current_export;
	// What a network keyword has said of the next variable or function.
	RPCMode rpc_mode = RPC_MODE_DISABLED;

	// Driver.
	Error _parse(const String &p_base_path);
	Error _parse_text(const String &p_code, Map<int, String> *r_line_texts, const String &p_base_path, bool p_just_validate,
			const String &p_self_path, bool p_for_completion, Set<int> *r_safe_lines, bool p_dependencies_only);

	// Tokens.
	bool _expect(Token p_token, const char *p_error);
	void _skip_newlines();
	void _skip_free_newlines();
	StringName _get_literal() const;
	static bool _is_assignment(Token p_token);
	void _record_completion(CompletionType p_type, const StringName &p_cursor = StringName(), int p_argument = 0);
	bool _read_completable_identifier(CompletionType p_kind, StringName &r_identifier);

	// Nodes.
	ClassNode *_make_class(ClassNode *p_owner);
	BlockNode *_make_block(BlockNode *p_parent);
	Node *_default_value_node_for_type(const DataType &p_type, int p_line = -1);

	// Expressions. All give null after an error.
	Node *_parse_expression(Node *p_parent, bool p_static, bool p_allow_assign = false, bool p_parsing_constant = false);
	Node *_parse_and_fold_expression(Node *p_parent, bool p_static, bool p_reduce_constant = false, bool p_allow_assign = false);
	bool _parse_prefix_operator(ExpressionState &r_state);
	bool _parse_infix_operator(ExpressionState &r_state);
	Node *_build_expression(LocalVector<Expression> &r_row, int p_line);
	void _join_conditionals(LocalVector<Expression> &r_row, int p_line);
	Node *_parse_postfixes(Node *p_operand, const ExpressionState &p_state);
	Node *_parse_subscript(Node *p_base, const ExpressionState &p_state);
	Node *_parse_member(Node *p_base, const ExpressionState &p_state);
	Node *_parse_cast(Node *p_source);
	bool _parse_call_arguments(Node *p_parent, Vector<Node *> &r_args, bool p_static, bool p_parsing_constant = false);
	Node *_parse_arguments_of(OperatorNode *p_call, const ExpressionState &p_state);

	// Operands.
	Node *_parse_operand(ExpressionState &r_state);
	Node *_parse_literal(const Variant &p_value);
	TypeNode *_parse_type_name();
	Node *_parse_group(const ExpressionState &p_state);
	Node *_parse_node_path();
	Node *_parse_preload(const ExpressionState &p_state);
	Node *_parse_yield(const ExpressionState &p_state);
	Node *_parse_built_in_member(const ExpressionState &p_state);
	Node *_parse_call(const ExpressionState &p_state);
	Node *_parse_name(const ExpressionState &p_state);
	bool _count_local_use(LocalVarNode *p_local, Token p_next);
	Node *_find_constant(const StringName &p_name, int p_line);
	Node *_parse_detached_type_test(const ExpressionState &p_state);
	Node *_parse_array(const ExpressionState &p_state);
	Node *_parse_dictionary(const ExpressionState &p_state);
	Node *_parse_parent_call(const ExpressionState &p_state);

	// Statements and blocks.
	void _parse_block(BlockNode *p_block, bool p_static);
	bool _parse_nested_block(BlockNode *p_parent, BlockNode *p_block, bool p_static, const char *p_missing);
	bool _parse_statement(BlockNode *p_block, bool p_static, const IndentLevel &p_entry);
	bool _parse_line_break(BlockNode *p_block);
	bool _parse_pass();
	bool _parse_if(BlockNode *p_block, bool p_static, const IndentLevel &p_entry);
	bool _parse_for(BlockNode *p_block, bool p_static);
	Node *_simplify_range(Node *p_container, bool &r_is_range);
	bool _parse_while(BlockNode *p_block, bool p_static);
	bool _parse_loop_exit(BlockNode *p_block);
	bool _parse_return(BlockNode *p_block, bool p_static);
	bool _parse_match(BlockNode *p_block, bool p_static);
	bool _parse_local_variable(BlockNode *p_block, bool p_static);
	bool _parse_assert(BlockNode *p_block, bool p_static);
	bool _parse_expression_statement(BlockNode *p_block, bool p_static);
	bool _check_local_name(const BlockNode *p_block, const StringName &p_name);
	void _warn_unreachable();
	void _add_line_marker(BlockNode *p_block, int p_line);
	IndentLevel _get_next_level() const;
	void _set_next_line_error(const String &p_error);
	bool _open_indented_block(BlockNode *p_block = nullptr);
	bool _consume_line_break();
	bool _close_statement();
	bool _require_statement_end(const char *p_name);
	void _set_statement_end_error(const char *p_name);
	bool _resume_after_completion();

	// Match statements.
	void _parse_pattern_block(BlockNode *p_block, Vector<PatternBranchNode *> &r_branches, bool p_static);
	PatternNode *_parse_pattern(bool p_static);
	bool _parse_array_pattern(PatternNode *p_pattern, bool p_static);
	bool _parse_dictionary_pattern(PatternNode *p_pattern, bool p_static);
	bool _parse_ignore_rest(PatternNode *p_pattern, Token p_close, const char *p_error);
	bool _parse_binding(PatternNode *p_pattern);
	bool _parse_value_pattern(PatternNode *p_pattern, bool p_static);

	// Classes.
	// One that begins on its header's line ends with that line.
	void _parse_class(ClassNode *p_class, bool p_is_on_header_line = false);
	bool _parse_class_statement(ClassNode *p_class);
	bool _parse_inner_class(ClassNode *p_class);
	bool _parse_class_name(ClassNode *p_class);
	bool _parse_extends(ClassNode *p_class);
	bool _parse_constant(ClassNode *p_class);
	bool _parse_enum(ClassNode *p_class);
	bool _check_member_name(const ClassNode *p_class, const StringName &p_name, const MemberNameTexts &p_texts);
	bool _parse_function(ClassNode *p_class);
	bool _parse_function_arguments(ClassNode *p_class, FunctionNode *p_function);
	bool _parse_constructor_call(ClassNode *p_class, FunctionNode *p_function, BlockNode *p_body);
	bool _parse_signal(ClassNode *p_class);
	bool _parse_network_keyword();
	bool _parse_member_variable(ClassNode *p_class);
	bool _parse_accessors(ClassNode::Member &r_member);
	static bool _is_get_node_call(const Node *p_value);

	// Exports.
	bool _parse_export(ClassNode *p_class);
	bool _parse_export_hint(ClassNode *p_class);
	bool _parse_type_export(ClassNode *p_class);
	bool _parse_constant_export(ClassNode *p_class);
	bool _parse_int_hint();
	bool _parse_number_hint();
	bool _parse_hint_number(String &r_number, const char *p_error);
	bool _parse_string_hint(const ClassNode *p_class);
	bool _parse_global_hint(const ClassNode *p_class, PropertyHint p_hint);
	bool _parse_enumeration_hint();
	bool _parse_hint_texts(PropertyHint p_hint, const char *p_text_error, const char *p_end_error);
	bool _require_hint_end(const char *p_error);
	bool _is_at_hint_word(const char *p_word) const;
	bool _is_at_text() const;
	void _advance_in_hint();
	bool _export_declared_type(ClassNode::Member &r_member);
	bool _export_value_type(ClassNode::Member &r_member);
	bool _check_export_value_type(const Variant &p_value, int p_line = -1);
	static bool _is_resource_class(const StringName &p_class);

	// Type annotations.
	bool _parse_type_hint(DataType &r_type, bool p_can_be_void = false);
	bool _parse_type_path(DataType &r_type, bool p_can_be_void);
	bool _parse_declared_type(DataType &r_type, const char *p_missing);

public:
	ZBScriptParser();

	void clear();
	Error parse(const String &p_code, const String &p_base_path = "", bool p_just_validate = false, const String &p_self_path = "",
			bool p_for_completion = false, Set<int> *r_safe_lines = nullptr, bool p_dependencies_only = false);
	// As `parse`, and gives the text of every source line by its number.
	Error parse_with_line_texts(const String &p_code, Map<int, String> &r_line_texts, const String &p_base_path = "",
			bool p_just_validate = false, const String &p_self_path = "", bool p_for_completion = false, Set<int> *r_safe_lines = nullptr,
			bool p_dependencies_only = false);
	Error parse_tokens(const Vector<uint8_t> &p_tokens, const String &p_base_path = "", const String &p_self_path = "");

	const List<String> &get_dependencies() const { return dependencies; }
	bool is_tool_script() const;
};
