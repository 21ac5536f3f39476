// Turns one script into a parse tree: tokens to syntax (zbscript_parser*.cpp), the base class, then static types.
//
// The parser owns every node and frees them all together; nodes point at each other freely until then. The first error of a
// parse stays, everything after it is ignored. Nesting is bounded, so that no text can overflow the stack.
#pragma once

#include "core/containers/local_vector.h"
#include "core/object/object.h"
#include "core/script/script.h"
#include "modules/zbscript/zbscript_tokenizer.h"
#include "modules/zbscript/zbscript_warning.h"

struct ZBScriptDataType;

class ZBScriptParser {
public:
	struct ClassNode;

	// Static type of a value. Two types are equal when either is unknown.
	struct DataType {
		enum Kind : int {
			BUILTIN,
			NATIVE,
			SCRIPT,
			ZBSCRIPT,
			CLASS,
			UNRESOLVED,
		};

		Kind kind = UNRESOLVED;
		// Without a type the value may hold anything.
		bool has_type = false;
		bool is_constant = false;
		// The value is the type itself.
		bool is_meta_type = false;
		// Declared with ":=".
		bool infer_type = false;
		// A call of a function that may yield can give a function state instead.
		bool may_yield = false;
		Variant::Type builtin_type = Variant::NIL;
		StringName native_type;
		Ref<Script> script_type;
		ClassNode *class_type = nullptr;

		String to_string() const;
		bool operator==(const DataType &p_other) const;
		static DataType make_builtin(Variant::Type p_type);
	};

	struct Node {
		enum Type : int {
			TYPE_CLASS,
			TYPE_FUNCTION,
			TYPE_BUILT_IN_FUNCTION,
			TYPE_BLOCK,
			TYPE_IDENTIFIER,
			TYPE_TYPE,
			TYPE_CONSTANT,
			TYPE_ARRAY,
			TYPE_DICTIONARY,
			TYPE_SELF,
			TYPE_OPERATOR,
			TYPE_CONTROL_FLOW,
			TYPE_LOCAL_VAR,
			TYPE_CAST,
			TYPE_ASSERT,
			TYPE_BREAKPOINT,
			TYPE_NEWLINE,
			// Match nodes are reached by their own class only.
			TYPE_MATCH_PART,
		};

		// The node allocated before this one.
		Node *next = nullptr;
		int line = 0;
		int column = 0;
		Type type;
		// Levels of the expression under it, itself included; in a long row only down to the next piece. See `OperatorNode`.
		int height = 1;
		// The most levels that any of the pieces below has; 0 when there is none.
		int piece_height = 0;
		// Its type was worked out, whether it has one or not.
		bool is_type_reduced = false;

		explicit Node(Type p_type) : type(p_type) {}
		virtual ~Node() = default;
		virtual DataType get_datatype() const { return DataType(); }
		virtual void set_datatype(const DataType &p_datatype) {}

		// Levels of calls that a walk from here takes. Never above MAX_DEPTH.
		int get_depth() const { return MAX(height, piece_height + 1); }
	};

	struct BlockNode;
	struct FunctionNode;
	struct LocalVarNode;
	struct MatchNode;
	struct OperatorNode;
	struct ConstantNode;

	struct ClassNode : Node {
		struct Member {
			PropertyInfo export_info;
			StringName identifier;
			DataType data_type;
			StringName setter;
			StringName getter;
			int line = 0;
			Node *expression = nullptr;
			OperatorNode *initial_assignment = nullptr;
			RPCMode rpc_mode = RPC_MODE_DISABLED;
			int usages = 0;
		};
		struct Constant {
			Node *expression = nullptr;
			DataType type;
		};
		struct Signal {
			StringName name;
			Vector<Pair<StringName, DataType>> arguments;
			int emissions = 0;
			int line = 0;
		};

		bool tool = false;
		StringName name;
		bool extends_used = false;
		bool classname_used = false;
		StringName extends_file;
		Vector<StringName> extends_class;
		DataType base_type;
		String icon_path;
		Vector<ClassNode *> subclasses;
		Vector<Member> variables;
		Map<StringName, Constant> constant_expressions;
		Vector<FunctionNode *> functions;
		Vector<FunctionNode *> static_functions;
		Vector<Signal> signals;
		// Initial assignments of the members, and of those declared `onready`.
		BlockNode *initializer = nullptr;
		BlockNode *ready = nullptr;
		ClassNode *owner = nullptr;
		int end_line = -1;

		ClassNode() : Node(TYPE_CLASS) {}
	};

	struct FunctionNode : Node {
		bool is_static = false;
		RPCMode rpc_mode = RPC_MODE_DISABLED;
		bool has_yield = false;
		bool has_unreachable_code = false;
		StringName name;
		DataType return_type;
		Vector<StringName> arguments;
		Vector<DataType> argument_types;
		// One assignment for each of the last arguments that has a default.
		Vector<Node *> default_values;
		BlockNode *body = nullptr;
		Vector<int> arguments_usage;

		FunctionNode() : Node(TYPE_FUNCTION) {}
		DataType get_datatype() const override { return return_type; }
		void set_datatype(const DataType &p_datatype) override { return_type = p_datatype; }
	};

	struct BuiltInFunctionNode : Node {
		ZBScriptFunctions::Function function = ZBScriptFunctions::FUNC_MAX;

		BuiltInFunctionNode() : Node(TYPE_BUILT_IN_FUNCTION) {}
	};

	struct BlockNode : Node {
		ClassNode *parent_class = nullptr;
		BlockNode *parent_block = nullptr;
		List<Node *> statements;
		Map<StringName, LocalVarNode *> variables;
		// Every way through the block returns.
		bool has_return = false;
		bool can_break = false;
		bool can_continue = false;
		// Of the `if` whose then-block this is.
		Node *if_condition = nullptr;
		List<BlockNode *> nested_blocks;
		int end_line = -1;

		BlockNode() : Node(TYPE_BLOCK) {}
	};

	struct TypedNode : Node {
		DataType datatype;

		using Node::Node;
		DataType get_datatype() const override { return datatype; }
		void set_datatype(const DataType &p_datatype) override { datatype = p_datatype; }
	};

	struct IdentifierNode : TypedNode {
		StringName name;
		// The block whose local variable this is, where the parser knows it.
		BlockNode *declared_block = nullptr;

		IdentifierNode() : TypedNode(TYPE_IDENTIFIER) {}
	};

	struct TypeNode : Node {
		Variant::Type vtype = Variant::NIL;

		TypeNode() : Node(TYPE_TYPE) {}
	};

	struct ConstantNode : TypedNode {
		Variant value;

		ConstantNode() : TypedNode(TYPE_CONSTANT) {}
	};

	struct ArrayNode : TypedNode {
		Vector<Node *> elements;

		ArrayNode();
	};

	struct DictionaryNode : TypedNode {
		struct Pair {
			Node *key = nullptr;
			Node *value = nullptr;
		};
		Vector<Pair> elements;

		DictionaryNode();
	};

	struct SelfNode : Node {
		SelfNode() : Node(TYPE_SELF) {}
	};

	// A flat row, as of a sum or of calls on what calls return, is a tree that is deep on its left. It may have any length: whoever
	// walks it starts with `get_row_pieces`, from the last one on, and remembers the result of each. That is as far down as the walk
	// of the next one goes, and the first thing that it asks for.
	struct OperatorNode : TypedNode {
		static constexpr int MAX_PIECE_HEIGHT = 100;

		enum Operator : int {
			OP_CALL,
			OP_PARENT_CALL,
			OP_YIELD,
			OP_IS,
			OP_IS_BUILTIN,
			OP_INDEX,
			OP_INDEX_NAMED,
			OP_NEG,
			OP_POS,
			OP_NOT,
			OP_BIT_INVERT,
			OP_IN,
			OP_EQUAL,
			OP_NOT_EQUAL,
			OP_LESS,
			OP_LESS_EQUAL,
			OP_GREATER,
			OP_GREATER_EQUAL,
			OP_AND,
			OP_OR,
			OP_ADD,
			OP_SUB,
			OP_MUL,
			OP_DIV,
			OP_MOD,
			OP_SHIFT_LEFT,
			OP_SHIFT_RIGHT,
			OP_INIT_ASSIGN,
			OP_ASSIGN,
			OP_ASSIGN_ADD,
			OP_ASSIGN_SUB,
			OP_ASSIGN_MUL,
			OP_ASSIGN_DIV,
			OP_ASSIGN_MOD,
			OP_ASSIGN_SHIFT_LEFT,
			OP_ASSIGN_SHIFT_RIGHT,
			OP_ASSIGN_BIT_AND,
			OP_ASSIGN_BIT_OR,
			OP_ASSIGN_BIT_XOR,
			OP_BIT_AND,
			OP_BIT_OR,
			OP_BIT_XOR,
			OP_TERNARY_IF,
			OP_TERNARY_ELSE,
		};

		Operator op = OP_CALL;
		// Calls: what is called, then its arguments. OP_TERNARY_IF: the condition, then both values.
		Vector<Node *> arguments;

		OperatorNode() : TypedNode(TYPE_OPERATOR) {}

		// What this one goes on from; null at the start of the row.
		OperatorNode *get_row_next() const {
			const bool is_in_row =
					op != OP_PARENT_CALL && op != OP_YIELD && (op < OP_INIT_ASSIGN || op > OP_ASSIGN_BIT_XOR) && op < OP_TERNARY_IF;
			return is_in_row && arguments[0]->type == TYPE_OPERATOR ? static_cast<OperatorNode *>(arguments[0]) : nullptr;
		}
		bool ends_piece() const { return height >= MAX_PIECE_HEIGHT; }
		// Down to the first one that is done.
		template <typename F>
		Vector<OperatorNode *> get_row_pieces(F p_is_done) const {
			Vector<OperatorNode *> pieces;
			for (const OperatorNode *link = this; link->piece_height > 0;) {
				OperatorNode *next = link->get_row_next();
				if (!next || p_is_done(next)) {
					break;
				}
				if (next->ends_piece()) {
					pieces.push_back(next);
				}
				link = next;
			}
			return pieces;
		}
	};

	struct ControlFlowNode : Node {
		enum CFType : int {
			CF_IF,
			CF_FOR,
			CF_WHILE,
			CF_BREAK,
			CF_CONTINUE,
			CF_RETURN,
			CF_MATCH,
		};

		CFType cf_type = CF_IF;
		// CF_FOR: the variable's identifier, then what is run over: an int to count up to, any container, or a call of `range`
		// with 2 or 3 arguments, which stands as written. The compiler counts from the first to the second by the third, in
		// 64-bit integers, and never makes that call's array. A step of 0 gives no turn.
		Vector<Node *> arguments;
		BlockNode *body = nullptr;
		BlockNode *body_else = nullptr;
		MatchNode *match = nullptr;

		ControlFlowNode() : Node(TYPE_CONTROL_FLOW) {}
	};

	struct LocalVarNode : TypedNode {
		StringName name;
		Node *assign = nullptr;
		OperatorNode *assign_op = nullptr;
		int assignments = 0;
		int usages = 0;

		LocalVarNode() : TypedNode(TYPE_LOCAL_VAR) {}
	};

	struct CastNode : Node {
		Node *source_node = nullptr;
		DataType cast_type;
		DataType return_type;

		CastNode() : Node(TYPE_CAST) {}
		DataType get_datatype() const override { return return_type; }
		void set_datatype(const DataType &p_datatype) override { return_type = p_datatype; }
	};

	struct AssertNode : Node {
		Node *condition = nullptr;
		Node *message = nullptr;

		AssertNode() : Node(TYPE_ASSERT) {}
	};

	struct BreakpointNode : Node {
		BreakpointNode() : Node(TYPE_BREAKPOINT) {}
	};

	// Marks the line on which the following statements start.
	struct NewLineNode : Node {
		NewLineNode() : Node(TYPE_NEWLINE) {}
	};

	struct PatternNode : Node {
		enum PatternType : int {
			PT_CONSTANT,
			PT_BIND,
			PT_DICTIONARY,
			PT_ARRAY,
			PT_IGNORE_REST,
			PT_WILDCARD,
		};

		PatternType pt_type = PT_CONSTANT;
		Node *constant = nullptr;
		StringName bind;
		// In source order, with a null pattern for a key that stands alone.
		Vector<Pair<ConstantNode *, PatternNode *>> dictionary;
		Vector<PatternNode *> array;

		PatternNode() : Node(TYPE_MATCH_PART) {}
	};

	struct PatternBranchNode : Node {
		Vector<PatternNode *> patterns;
		BlockNode *body = nullptr;

		PatternBranchNode() : Node(TYPE_MATCH_PART) {}
	};

	struct MatchNode : Node {
		struct CompiledPatternBranch {
			Node *compiled_pattern = nullptr;
			BlockNode *body = nullptr;
		};

		Node *val_to_match = nullptr;
		Vector<PatternBranchNode *> branches;
		Vector<CompiledPatternBranch> compiled_pattern_branches;

		MatchNode() : Node(TYPE_MATCH_PART) {}
	};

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

	// Levels that blocks, brackets, operators and classes may nest; a text that goes deeper is refused.
	static constexpr int MAX_DEPTH = 400;

	// How a clash of names in a class is worded: what goes in front of the name, and of the line.
	struct MemberNameTexts {
		const char *constant;
		const char *variable;
		const char *member_line;
	};

private:
	static constexpr const char *TOO_DEEP = "The code is nested too deeply.";

	using Token = ZBScriptTokenizer::Token;

	// Counts one level of nesting while it lives; sets the error when that is one too many.
	class Nesting {
		ZBScriptParser *_parser;

	public:
		explicit Nesting(ZBScriptParser *p_parser);
		~Nesting() { --_parser->depth; }
	};

	// Line breaks are free while one lives.
	class OpenParenthesis {
		ZBScriptParser *_parser;

	public:
		explicit OpenParenthesis(ZBScriptParser *p_parser) : _parser(p_parser) { ++_parser->parenthesis; }
		~OpenParenthesis() { --_parser->parenthesis; }
	};

	// One expression that is being read.
	struct ExpressionState {
		Node *parent = nullptr;
		// Without `self`.
		bool is_static = false;
		bool allow_assign = false;
		// Names stand for constants.
		bool parsing_constant = false;
		// The operands and operators so far.
		LocalVector<Expression> row;

		void add(Node *p_operand);
		void add(OperatorNode::Operator p_op);
	};

	// What is known of a function that is called.
	struct Signature {
		DataType return_type;
		Vector<DataType> arguments;
		int default_count = 0;
		bool is_static = false;
		bool is_vararg = false;
	};

	ZBScriptTokenizer *tokenizer = nullptr;
	Node *head = nullptr;
	Node *node_list = nullptr;
	bool validating = false;
	bool for_completion = false;
	int parenthesis = 0;
	int depth = 0;
	// The last piece of a row, and what has become of it.
	Pair<Node *, Node *> folded_piece;
	bool error_set = false;
	String error;
	int error_line = 0;
	int error_column = 0;
	bool check_types = true;
	bool dependencies_only = false;
	List<String> dependencies;
	Set<int> *safe_lines = nullptr;
	// By line. They outlive `clear`.
	List<ZBScriptWarning> warnings;
	// A line that closed a block and still needs its marker in the one around it; -1 for none.
	int pending_newline = -1;
	List<IndentLevel> indent_level;
	String base_path;
	String self_path;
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
	// For the next variable; of type nil when there is none.
	PropertyInfo current_export;
	// For the next variable or function.
	RPCMode rpc_mode = RPC_MODE_DISABLED;

	// Nodes lie one behind the other in blocks: there are many, and all die together.
	static constexpr size_t NODE_BLOCK_SIZE = 1 << 16;
	LocalVector<uint8_t *> node_blocks;
	size_t node_block_used = NODE_BLOCK_SIZE;

	void *_take_node_memory(size_t p_size);

	template <typename T>
	T *alloc_node() {
		T *node = new (_take_node_memory(sizeof(T))) T;
		node->next = node_list;
		node_list = node;
		if (!head) {
			head = node;
		}
		node->line = tokenizer->get_token_line();
		node->column = tokenizer->get_token_column();
		return node;
	}

	// Driver and diagnostics.
	Error _parse(const String &p_base_path);
	Error _parse_text(const String &p_code, Map<int, String> *r_line_texts, const String &p_base_path, bool p_just_validate,
			const String &p_self_path, bool p_for_completion, Set<int> *r_safe_lines, bool p_dependencies_only);
	// The first error stays. Negative positions are the current token's.
	void _set_error(const String &p_error, int p_line = -1, int p_column = -1);
	void _add_warning(ZBScriptWarning::Code p_code, int p_line = -1, const Vector<String> &p_symbols = Vector<String>());
	Error _apply_warning_markers();
	void _mark_safe(int p_line);
	void _mark_unsafe(int p_line);
	bool _check_depth(Node *p_parent, const Node *p_child);

	// Tokens.
	bool _expect(Token p_token, const char *p_error);
	void _skip_newlines();
	void _skip_free_newlines();
	StringName _get_literal() const;
	static bool _is_assignment(Token p_token);
	void _record_completion(CompletionType p_type, const StringName &p_cursor = StringName(), int p_argument = 0);
	bool _read_completable_identifier(CompletionType p_kind, StringName &r_identifier);

	// Nodes. Without a line they get the current token's.
	ClassNode *_make_class(ClassNode *p_owner);
	BlockNode *_make_block(BlockNode *p_parent);
	IdentifierNode *_make_identifier(const StringName &p_name, int p_line = -1);
	ConstantNode *_make_constant(const Variant &p_value, int p_line = -1);
	OperatorNode *_make_operator(OperatorNode::Operator p_op, std::initializer_list<Node *> p_arguments, int p_line = -1);
	OperatorNode *_make_conversion(Node *p_value, Variant::Type p_type, int p_line);
	Node *_default_value_node_for_type(const DataType &p_type, int p_line = -1);
	bool _check_arguments(OperatorNode *p_operator);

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

	// Constant folding.
	Node *_reduce_expression(Node *p_node, bool p_to_const = false);
	Node *_reduce_array(ArrayNode *p_array, bool p_to_const);
	Node *_reduce_dictionary(DictionaryNode *p_dictionary, bool p_to_const);
	Node *_reduce_operator(OperatorNode *p_operator, bool p_to_const);
	Node *_reduce_call(OperatorNode *p_call);
	void _set_folding_error(const String &p_error, const OperatorNode *p_operator);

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
	void _generate_pattern_test(PatternNode *p_pattern, Node *p_node_to_match, Node *&r_test, Map<StringName, Node *> &r_bindings);
	bool _generate_container_test(const PatternNode *p_pattern, Node *p_node_to_match, Variant::Type p_type, const char *p_global,
			const char *p_error, Node *&r_test);
	Node *_generate_size_test(Node *p_node_to_match, int p_size, bool p_or_more);
	void _and_test(Node *&r_test, Node *p_test);
	void _transform_match_statment(MatchNode *p_match);

	// Classes.
	void _parse_class(ClassNode *p_class);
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

	// Base classes.
	void _determine_inheritance(ClassNode *p_class, bool p_recursive = true);
	bool _resolve_base(ClassNode *p_class);
	bool _resolve_base_file(ClassNode *p_class);
	bool _resolve_base_name(ClassNode *p_class);
	static StringName _get_registered_name(const StringName &p_class);
	static String _get_autoload(const StringName &p_name);
	static String _get_autoload_path(const StringName &p_name);
	static ClassNode *_find_subclass(const ClassNode *p_class, const StringName &p_name);

	// Types.
	bool _parse_type_hint(DataType &r_type, bool p_can_be_void = false);
	bool _parse_type_path(DataType &r_type, bool p_can_be_void);
	bool _parse_declared_type(DataType &r_type, const char *p_missing);
	DataType _resolve_type(const DataType &p_source, int p_line);
	bool _find_type(const ClassNode *p_scope, const DataType &p_base, const StringName &p_name, DataType &r_type) const;
	static DataType _make_class_type(ClassNode *p_class);
	DataType _type_from_zbtype(const ZBScriptDataType &p_type) const;
	DataType _type_from_property(const PropertyInfo &p_property, bool p_nil_is_variant = true) const;
	DataType _type_from_variant(const Variant &p_value) const;
	bool _is_type_compatible(const DataType &p_container, const DataType &p_expression, bool p_allow_implicit_conversion = false) const;
	bool _get_function_signature(DataType &r_base_type, const StringName &p_function, Signature &r_signature) const;
	bool _get_native_signature(const StringName &p_class, const StringName &p_function, Signature &r_signature) const;
	void _set_signature(const MethodInfo &p_method, Signature &r_signature) const;
	bool _get_member_type(
			const DataType &p_base_type, const StringName &p_member, DataType &r_member_type, bool *r_is_const = nullptr) const;
	bool _get_native_member_type(
			const StringName &p_class, const StringName &p_member, bool p_only_constants, DataType &r_member_type) const;

	// Types of expressions.
	DataType _reduce_node_type(Node *p_node);
	bool _reduce_identifier(IdentifierNode *p_identifier, DataType &r_type);
	bool _reduce_operator_type(OperatorNode *p_operator, DataType &r_type);
	bool _reduce_yield(OperatorNode *p_yield);
	bool _reduce_type_test(OperatorNode *p_test, DataType &r_type);
	bool _reduce_subscript(OperatorNode *p_subscript, DataType &r_type);
	bool _reduce_member_access(OperatorNode *p_access, DataType &r_type);
	bool _reduce_cast_type(CastNode *p_cast, DataType &r_type);
	static Variant::Operator _to_variant_operator(OperatorNode::Operator p_op);
	DataType _operation_result_type(Variant::Operator p_operator, const DataType &p_left, const DataType &p_right, bool &r_ok) const;
	DataType _type_of_identifier(const DataType *p_base, const StringName &p_name, int p_line, bool p_indexing);
	bool _find_global_type(const StringName &p_name, int p_line, DataType &r_type);
	DataType _reduce_function_call_type(OperatorNode *p_call);
	DataType _reduce_constructor_call(OperatorNode *p_call);
	bool _find_method(OperatorNode *p_call, String &r_name, Signature &r_signature);
	void _count_emission(const Variant &p_signal, Signature &r_signature);
	DataType _check_call_arguments(OperatorNode *p_call, const String &p_name, int p_first_argument, const Signature &p_signature);
	String _call_target_name(const OperatorNode *p_call) const;
	void _warn_of_yield(const DataType &p_type, const Node *p_value, int p_line);

	// Declarations, then bodies.
	void _check_class_declarations(ClassNode *p_class);
	bool _check_member_variable(const ClassNode *p_class, ClassNode::Member &r_member);
	bool _check_accessors(const ClassNode *p_class, const ClassNode::Member &p_member);
	bool _check_signals(const ClassNode *p_class);
	bool _check_parent_member(const ClassNode *p_class, const StringName &p_name, int p_line);
	void _check_function_signature(FunctionNode *p_function);
	bool _check_parent_signature(const FunctionNode *p_function);
	bool _fit_value(const DataType &p_type, const DataType &p_value_type, int p_line, const char *p_error, Node *&r_value);
	bool _infer_type(const DataType &p_value_type, int p_line, DataType &r_type);
	void _check_class_bodies(ClassNode *p_class);
	void _check_block_statements(BlockNode *p_block);
	bool _check_statement(Node *p_statement, const Node *&r_checked_value);
	bool _check_local_variable(LocalVarNode *p_local, const Node *&r_checked_value);
	bool _check_assignment(OperatorNode *p_assignment);
	bool _check_control_flow(ControlFlowNode *p_statement);
	bool _check_return(ControlFlowNode *p_return);

public:
	ZBScriptParser();
	~ZBScriptParser();
	ZBScriptParser(const ZBScriptParser &) = delete;
	ZBScriptParser &operator=(const ZBScriptParser &) = delete;

	void clear();
	Error parse(const String &p_code, const String &p_base_path = "", bool p_just_validate = false, const String &p_self_path = "",
			bool p_for_completion = false, Set<int> *r_safe_lines = nullptr, bool p_dependencies_only = false);
	// Also gives the text of every source line, by its number.
	Error parse_with_line_texts(const String &p_code, Map<int, String> &r_line_texts, const String &p_base_path = "",
			bool p_just_validate = false, const String &p_self_path = "", bool p_for_completion = false, Set<int> *r_safe_lines = nullptr,
			bool p_dependencies_only = false);
	Error parse_tokens(const Vector<uint8_t> &p_tokens, const String &p_base_path = "", const String &p_self_path = "");

	bool has_error() const { return error_set; }
	String get_error() const { return error; }
	int get_error_line() const { return error_line; }
	int get_error_column() const { return error_column; }
	const List<ZBScriptWarning> &get_warnings() const { return warnings; }
	const List<String> &get_dependencies() const { return dependencies; }
	// The root is a `ClassNode`; null before a parse.
	const Node *get_parse_tree() const { return head; }
	bool is_tool_script() const;
};
