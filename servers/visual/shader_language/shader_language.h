// The parser of the shading language that projects write their shaders in. It reads a shader's source, checks it and builds a tree
// of typed nodes, from which the renderers' shader compilers generate GLSL.
//
//	ShaderTypes *types = ShaderTypes::get_singleton();
//	if (parser.compile_source(code, types->get_functions(mode), types->get_modes(mode), types->get_types()) == OK) {
//		generate(parser.get_shader());
//	} else {
//		parser.report_error(path);
//	}
//
// A parser owns the nodes of its last compile until the next one, also after a failure. It serves one thread at a time; the static
// operations may run on any. Its sources hold a phase each: _tokenizer, _expressions, _operators, _functions, _statements and
// _top_level, over the tables of _types and the helpers of _services.
#pragma once

#include "core/containers/list.h"
#include "core/containers/local_vector.h"
#include "core/containers/map.h"
#include "core/containers/set.h"
#include "core/text/string_name.h"
#include "core/variant/variant.h"

class ShaderLanguage {
public:
	// A type's token is this plus TK_TYPE_VOID. Within a kind of scalar the vectors follow their scalar by size.
	enum DataType : int {
		TYPE_VOID,
		TYPE_BOOL,
		TYPE_BVEC2,
		TYPE_BVEC3,
		TYPE_BVEC4,
		TYPE_INT,
		TYPE_IVEC2,
		TYPE_IVEC3,
		TYPE_IVEC4,
		TYPE_UINT,
		TYPE_UVEC2,
		TYPE_UVEC3,
		TYPE_UVEC4,
		TYPE_FLOAT,
		TYPE_VEC2,
		TYPE_VEC3,
		TYPE_VEC4,
		TYPE_MAT2,
		TYPE_MAT3,
		TYPE_MAT4,
		TYPE_SAMPLER2D,
		TYPE_ISAMPLER2D,
		TYPE_USAMPLER2D,
		TYPE_SAMPLER2DARRAY,
		TYPE_ISAMPLER2DARRAY,
		TYPE_USAMPLER2DARRAY,
		TYPE_SAMPLER3D,
		TYPE_ISAMPLER3D,
		TYPE_USAMPLER3D,
		TYPE_SAMPLERCUBE,
		TYPE_SAMPLEREXT,
		TYPE_MAX,
	};

	enum DataPrecision : int {
		PRECISION_LOWP,
		PRECISION_MEDIUMP,
		PRECISION_HIGHP,
		// The source names no precision.
		PRECISION_DEFAULT,
	};

	enum DataInterpolation : int {
		INTERPOLATION_FLAT,
		INTERPOLATION_SMOOTH,
	};

	enum ArgumentQualifier : int {
		QUALIFIER_IN,
		QUALIFIER_OUT,
		QUALIFIER_INOUT,
	};

	enum FlowOperation : int {
		FLOW_IF,
		FLOW_RETURN,
		FLOW_FOR,
		FLOW_WHILE,
		FLOW_DO,
		FLOW_BREAK,
		FLOW_SWITCH,
		FLOW_CASE,
		FLOW_DEFAULT,
		FLOW_CONTINUE,
		FLOW_DISCARD,
	};

	enum BlockKind : int {
		BLOCK_KIND_PLAIN,
		// Holds nothing but labels.
		BLOCK_KIND_SWITCH,
		BLOCK_KIND_CASE,
		BLOCK_KIND_DEFAULT,
	};

	// Where a built-in function can be called: anywhere, or behind the name of an array and a period.
	enum CallScope : int {
		CALL_SCOPE_GLOBAL,
		CALL_SCOPE_ARRAY,
	};

	enum CompletionKind : int {
		COMPLETE_NOTHING,
		COMPLETE_RENDER_MODE,
		COMPLETE_STAGE_FUNCTION,
		COMPLETE_IDENTIFIER,
		COMPLETE_CALL_ARGUMENT = 5,
		COMPLETE_MEMBER,
	};

	enum Operator : int {
		OP_EQUAL,
		OP_NOT_EQUAL,
		OP_LESS,
		OP_LESS_EQUAL,
		OP_GREATER,
		OP_GREATER_EQUAL,
		OP_AND,
		OP_OR,
		OP_NOT,
		OP_NEGATE,
		OP_ADD,
		OP_SUB,
		OP_MUL,
		OP_DIV,
		OP_MOD,
		OP_SHIFT_LEFT,
		OP_SHIFT_RIGHT,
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
		OP_BIT_INVERT,
		OP_INCREMENT,
		OP_DECREMENT,
		OP_SELECT_IF,
		OP_SELECT_ELSE,
		OP_POST_INCREMENT,
		OP_POST_DECREMENT,
		OP_CALL,
		OP_CONSTRUCT,
		OP_INDEX,
		OP_MAX,
	};

	enum TokenType : int {
		TK_EMPTY,
		TK_IDENTIFIER,
		TK_TRUE,
		TK_FALSE,
		TK_REAL_CONSTANT,
		TK_INT_CONSTANT,
		TK_TYPE_VOID,
		TK_TYPE_BOOL,
		TK_TYPE_BVEC2,
		TK_TYPE_BVEC3,
		TK_TYPE_BVEC4,
		TK_TYPE_INT,
		TK_TYPE_IVEC2,
		TK_TYPE_IVEC3,
		TK_TYPE_IVEC4,
		TK_TYPE_UINT,
		TK_TYPE_UVEC2,
		TK_TYPE_UVEC3,
		TK_TYPE_UVEC4,
		TK_TYPE_FLOAT,
		TK_TYPE_VEC2,
		TK_TYPE_VEC3,
		TK_TYPE_VEC4,
		TK_TYPE_MAT2,
		TK_TYPE_MAT3,
		TK_TYPE_MAT4,
		TK_TYPE_SAMPLER2D,
		TK_TYPE_ISAMPLER2D,
		TK_TYPE_USAMPLER2D,
		TK_TYPE_SAMPLER2DARRAY,
		TK_TYPE_ISAMPLER2DARRAY,
		TK_TYPE_USAMPLER2DARRAY,
		TK_TYPE_SAMPLER3D,
		TK_TYPE_ISAMPLER3D,
		TK_TYPE_USAMPLER3D,
		TK_TYPE_SAMPLERCUBE,
		TK_TYPE_SAMPLEREXT,
		TK_INTERPOLATION_FLAT,
		TK_INTERPOLATION_SMOOTH,
		TK_CONST,
		TK_PRECISION_LOW,
		TK_PRECISION_MID,
		TK_PRECISION_HIGH,
		TK_OP_EQUAL,
		TK_OP_NOT_EQUAL,
		TK_OP_LESS,
		TK_OP_LESS_EQUAL,
		TK_OP_GREATER,
		TK_OP_GREATER_EQUAL,
		TK_OP_AND,
		TK_OP_OR,
		TK_OP_NOT,
		TK_OP_ADD,
		TK_OP_SUB,
		TK_OP_MUL,
		TK_OP_DIV,
		TK_OP_MOD,
		TK_OP_SHIFT_LEFT,
		TK_OP_SHIFT_RIGHT,
		TK_OP_ASSIGN,
		TK_OP_ASSIGN_ADD,
		TK_OP_ASSIGN_SUB,
		TK_OP_ASSIGN_MUL,
		TK_OP_ASSIGN_DIV,
		TK_OP_ASSIGN_MOD,
		TK_OP_ASSIGN_SHIFT_LEFT,
		TK_OP_ASSIGN_SHIFT_RIGHT,
		TK_OP_ASSIGN_BIT_AND,
		TK_OP_ASSIGN_BIT_OR,
		TK_OP_ASSIGN_BIT_XOR,
		TK_OP_BIT_AND,
		TK_OP_BIT_OR,
		TK_OP_BIT_XOR,
		TK_OP_BIT_INVERT,
		TK_OP_INCREMENT,
		TK_OP_DECREMENT,
		TK_CF_IF,
		TK_CF_ELSE,
		TK_CF_FOR,
		TK_CF_WHILE,
		TK_CF_DO,
		TK_CF_SWITCH,
		TK_CF_CASE,
		TK_CF_DEFAULT,
		TK_CF_BREAK,
		TK_CF_CONTINUE,
		TK_CF_RETURN,
		TK_CF_DISCARD,
		TK_BRACKET_OPEN,
		TK_BRACKET_CLOSE,
		TK_CURLY_BRACKET_OPEN,
		TK_CURLY_BRACKET_CLOSE,
		TK_PARENTHESIS_OPEN,
		TK_PARENTHESIS_CLOSE,
		TK_QUESTION,
		TK_COMMA,
		TK_COLON,
		TK_SEMICOLON,
		TK_PERIOD,
		TK_UNIFORM,
		TK_VARYING,
		TK_IN,
		TK_OUT,
		TK_INOUT,
		TK_RENDER_MODE,
		TK_HINT_WHITE_TEXTURE,
		TK_HINT_BLACK_TEXTURE,
		TK_HINT_NORMAL_TEXTURE,
		TK_HINT_ANISO_TEXTURE,
		TK_HINT_ALBEDO_TEXTURE,
		TK_HINT_BLACK_ALBEDO_TEXTURE,
		TK_HINT_COLOR,
		TK_HINT_RANGE,
		TK_SHADER_TYPE,
		TK_CURSOR,
		TK_ERROR,
		TK_EOF,
		TK_MAX,
	};

	// What a kind of shader offers to its functions; see ShaderTypes.
	struct BuiltInInfo {
		DataType type = TYPE_VOID;
		// Can be read but not written.
		bool constant = false;
	};
	struct FunctionInfo {
		Map<StringName, BuiltInInfo> built_ins;
		bool can_discard = false;
	};

	struct Node {
		enum Type : int {
			TYPE_SHADER,
			TYPE_FUNCTION,
			TYPE_BLOCK,
			TYPE_VARIABLE,
			TYPE_VARIABLE_DECLARATION,
			TYPE_CONSTANT,
			TYPE_OPERATOR,
			TYPE_CONTROL_FLOW,
			TYPE_MEMBER,
			TYPE_ARRAY,
			TYPE_ARRAY_DECLARATION,
		};

		// The node that the parser made before this one.
		Node *next = nullptr;
		const Type type;
		// Levels of the expression under this node, itself included. Bounded, so that whoever walks a tree may recurse.
		int depth = 1;

		explicit Node(Type p_type) : type(p_type) {}
		virtual ~Node() = default;
		virtual DataType get_datatype() const { return TYPE_VOID; }
	};

	struct VariableNode : Node {
		DataType datatype = TYPE_VOID;
		StringName name;
		bool is_const = false;

		VariableNode() : Node(TYPE_VARIABLE) {}
		DataType get_datatype() const override { return datatype; }
	};

	struct ConstantNode : Node {
		// `uint` comes first: a new value is 0 in all its bits, whatever member is set then.
		union Value {
			uint32_t uint = 0;
			int32_t sint;
			float real;
			bool boolean;
		};

		DataType datatype = TYPE_VOID;
		// One for each component of a vector or matrix.
		Vector<Value> values;

		ConstantNode() : Node(TYPE_CONSTANT) {}
		DataType get_datatype() const override { return datatype; }
	};

	struct OperatorNode : Node {
		DataType return_type = TYPE_VOID;
		DataPrecision return_precision = PRECISION_DEFAULT;
		Operator op = OP_EQUAL;
		// In source order. Calls and constructors start with a VariableNode that names the function or the type.
		Vector<Node *> arguments;

		OperatorNode() : Node(TYPE_OPERATOR) {}
		DataType get_datatype() const override { return return_type; }
	};

	// A member or a choice of components: `owner.name`.
	struct MemberNode : Node {
		DataType base_type = TYPE_VOID;
		DataType datatype = TYPE_VOID;
		StringName name;
		Node *owner = nullptr;

		MemberNode() : Node(TYPE_MEMBER) {}
		DataType get_datatype() const override { return datatype; }
	};

	// `name[index_expression]` or `name.call_expression`; the other one is null.
	struct ArrayNode : Node {
		DataType datatype = TYPE_VOID;
		StringName name;
		Node *index_expression = nullptr;
		Node *call_expression = nullptr;
		bool is_const = false;

		ArrayNode() : Node(TYPE_ARRAY) {}
		DataType get_datatype() const override { return datatype; }
	};

	struct VariableDeclarationNode : Node {
		struct Declaration {
			StringName name;
			// Null when there is none.
			Node *initializer = nullptr;
		};

		DataPrecision precision = PRECISION_DEFAULT;
		DataType datatype = TYPE_VOID;
		bool is_const = false;
		Vector<Declaration> declarations;

		VariableDeclarationNode() : Node(TYPE_VARIABLE_DECLARATION) {}
		DataType get_datatype() const override { return datatype; }
	};

	struct ArrayDeclarationNode : Node {
		struct Declaration {
			StringName name;
			int size = 0;
			// One for each element, or empty.
			Vector<Node *> initializer;
		};

		DataPrecision precision = PRECISION_DEFAULT;
		DataType datatype = TYPE_VOID;
		bool is_const = false;
		Vector<Declaration> declarations;

		ArrayDeclarationNode() : Node(TYPE_ARRAY_DECLARATION) {}
		DataType get_datatype() const override { return datatype; }
	};

	struct FunctionNode;

	struct BlockNode : Node {
		struct Variable {
			DataType type = TYPE_VOID;
			DataPrecision precision = PRECISION_DEFAULT;
			int line = 0;
			// 0 when it is no array.
			int array_size = 0;
			bool is_const = false;
		};

		// Set on the outermost block of a function only; `parent_block` on all others.
		FunctionNode *parent_function = nullptr;
		BlockNode *parent_block = nullptr;
		BlockKind kind = BLOCK_KIND_PLAIN;
		// Of the names that an expression in this block may use at the moment.
		CallScope call_scope = CALL_SCOPE_GLOBAL;
		Map<StringName, Variable> variables;
		List<Node *> statements;
		// The first clause of a `for`, which is written without braces.
		bool is_loop_initializer = false;

		BlockNode() : Node(TYPE_BLOCK) {}
	};

	// What `expressions` and `blocks` hold:
	//	if: condition; the block, and the one behind `else` if there is one
	//	for: condition and increment; the initialiser and the body
	//	while, do: condition; body
	//	switch: value; a block of labels      case: the label's constant; body      default: nothing; body
	//	return: the value, or nothing; nothing
	struct ControlFlowNode : Node {
		FlowOperation operation = FLOW_IF;
		Vector<Node *> expressions;
		Vector<BlockNode *> blocks;

		ControlFlowNode() : Node(TYPE_CONTROL_FLOW) {}
	};

	struct FunctionNode : Node {
		struct Argument {
			ArgumentQualifier qualifier = QUALIFIER_IN;
			StringName name;
			DataType type = TYPE_VOID;
			DataPrecision precision = PRECISION_DEFAULT;
		};

		StringName name;
		DataType return_type = TYPE_VOID;
		DataPrecision return_precision = PRECISION_DEFAULT;
		Vector<Argument> arguments;
		BlockNode *body = nullptr;
		bool can_discard = false;

		FunctionNode() : Node(TYPE_FUNCTION) {}
	};

	struct ShaderNode : Node {
		struct Constant {
			StringName name;
			DataType type = TYPE_VOID;
			DataPrecision precision = PRECISION_DEFAULT;
			// Any expression that isn't a call at its top.
			Node *initializer = nullptr;
		};

		struct Varying {
			DataType type = TYPE_VOID;
			DataInterpolation interpolation = INTERPOLATION_FLAT;
			DataPrecision precision = PRECISION_DEFAULT;
			// 0 when it is no array.
			int array_size = 0;
		};

		struct Uniform {
			enum Hint : int {
				HINT_NONE,
				HINT_COLOR,
				HINT_RANGE,
				HINT_ALBEDO,
				HINT_BLACK_ALBEDO,
				HINT_NORMAL,
				HINT_BLACK,
				HINT_WHITE,
				HINT_ANISO,
			};

			// Places among the shader's plain uniforms and among its samplers, counted from 0; -1 in the list that it isn't in.
			int value_index = -1;
			int texture_index = -1;
			DataType type = TYPE_VOID;
			DataPrecision precision = PRECISION_DEFAULT;
			// Converted to `type`; empty when the source gives none.
			Vector<ConstantNode::Value> default_value;
			Hint hint = HINT_NONE;
			// Minimum, maximum and step.
			float hint_range[3] = { 0, 1, 0.001f };
		};

		struct Function {
			StringName name;
			FunctionNode *function = nullptr;
			// The shader's own functions among those that this one calls.
			Set<StringName> called_functions;
			// False for those that the renderer calls.
			bool source_callable = true;
		};

		Map<StringName, Constant> constants;
		Map<StringName, Varying> varyings;
		Map<StringName, Uniform> uniforms;
		Vector<StringName> render_modes;
		Vector<Function> functions;
		// The constants once more, as they were declared.
		Vector<Constant> ordered_constants;

		ShaderNode() : Node(TYPE_SHADER) {}
	};

	struct Token {
		TokenType type = TK_EMPTY;
		// Wraps above 65535.
		uint16_t line = 0;
		// The identifier, or what is wrong.
		StringName text;
		// The value of a number of either kind.
		double constant = 0;
	};

	ShaderLanguage() = default;
	ShaderLanguage(const ShaderLanguage &) = delete;
	ShaderLanguage &operator=(const ShaderLanguage &) = delete;
	~ShaderLanguage() { reset(); }

	// The last three say what the kind of shader offers. They are only read, and only until this returns.
	Error compile_source(const String &p_code, const Map<StringName, FunctionInfo> &p_functions, const Vector<StringName> &p_render_modes,
			const Set<String> &p_shader_types);
	// Frees the tree.
	void reset();

	// The first fault of the last compile; empty and 0 when there was none.
	String get_error_text() const { return error_str; }
	int get_error_line() const { return error_line; }
	// Prints the source with numbered lines, and reports its fault as one of that file.
	void report_error(const String &p_path) const;
	// Null when nothing was compiled since the last reset. After a failure it holds what was read until then.
	ShaderNode *get_shader() const { return shader; }

	// Empty for what is no type.
	static String get_datatype_name(DataType p_type);
	static String get_operator_text(Operator p_op);
	// Empty for the default.
	static String get_precision_name(DataPrecision p_precision);
	static bool is_sampler_type(DataType p_type) { return p_type >= TYPE_SAMPLER2D && p_type <= TYPE_SAMPLEREXT; }
	static String describe_token(const Token &p_token);
	// Appends the names of the built-in functions and constructors, each once and sorted.
	static void get_builtin_funcs(List<String> *r_names);

	// The word behind `shader_type` at the head of a source, whatever it is; empty when there is none.
	static String get_shader_type(const String &p_code);
	// A uniform's default as scripts see it; nil for an empty one and for samplers.
	static Variant constant_value_to_variant(
			const Vector<ConstantNode::Value> &p_value, DataType p_type, ShaderNode::Uniform::Hint p_hint = ShaderNode::Uniform::HINT_NONE);

private:
	using BuiltIns = Map<StringName, BuiltInInfo>;

	enum IdentifierKind : int {
		IDENTIFIER_KIND_FUNCTION,
		IDENTIFIER_KIND_UNIFORM,
		IDENTIFIER_KIND_VARYING,
		IDENTIFIER_KIND_ARGUMENT,
		IDENTIFIER_KIND_LOCAL,
		IDENTIFIER_KIND_BUILTIN,
		IDENTIFIER_KIND_CONSTANT,
	};

	struct Identifier {
		IdentifierKind kind = IDENTIFIER_KIND_FUNCTION;
		DataType type = TYPE_VOID;
		bool is_const = false;
		int array_size = 0;
	};

	struct TokenPosition {
		int position = 0;
		int line = 1;
	};

	// An operand or an operator of an expression that isn't a tree yet.
	struct Expression {
		bool is_operator;
		union {
			Operator op;
			Node *node;
		};
	};

	// What a declaration says before its names.
	struct DeclaredType {
		DataType type = TYPE_VOID;
		DataPrecision precision = PRECISION_DEFAULT;
		bool is_const = false;
	};

	// What a step returns that found a fault, whatever it returns else.
	struct Failure {
		operator Error() const { return ERR_PARSE_ERROR; }
		operator bool() const { return false; }
		template <typename T>
		operator T *() const {
			return nullptr;
		}
	};

	// Brackets and blocks that may be open at once, and levels of one expression.
	static constexpr int MAX_NESTING = 512;
	static constexpr int MAX_DEPTH = 1024;

	// All nodes since the last reset, linked through `next`.
	Node *owned_nodes = nullptr;
	ShaderNode *shader = nullptr;

	// The first fault; later ones only follow from it.
	bool error_set = false;
	int error_line = 0;
	String error_str;

	String source;
	int token_position = 0;
	int token_line = 1;
	// The token read last and where reading it began and ended: most are read again after a look ahead.
	Token last_token;
	int last_token_begin = -1;
	TokenPosition last_token_end;

	// The function whose body is read.
	StringName current_function_name;
	CallScope active_call_scope = CALL_SCOPE_GLOBAL;
	int nesting = 0;
	// Plain uniforms and samplers so far.
	int value_count = 0;
	int texture_count = 0;
	// Shared by the expressions that are read inside each other: each works behind the entries of the outer ones.
	LocalVector<Expression> expression_list;

	// What is missing at the cursor character, if the source has one.
	CompletionKind completion_kind = COMPLETE_NOTHING;
	int completion_line = 0;
	BlockNode *completion_block = nullptr;
	DataType completion_base_type = TYPE_VOID;
	StringName completion_function;
	int completion_argument = 0;

	template <typename T>
	T *_new_node() {
		T *node = memnew(T);
		node->next = owned_nodes;
		owned_nodes = node;
		return node;
	}

	// Tokens.
	TokenPosition _save_position() const { return { token_position, token_line }; }
	void _restore_position(const TokenPosition &p_position) {
		token_position = p_position.position;
		token_line = p_position.line;
	}
	Token _build_token(TokenType p_type, StringName p_text = StringName());
	Token _scan_token();
	Token _scan_number();
	Token _scan_identifier();
	// Good until the next token is read.
	const Token &_read_token();
	// Reads the next token, and records the message when it is another one.
	bool _expect(TokenType p_type, const char *p_message);
	// Reads an identifier, which stays empty when there is none. True when the cursor stands in or behind it.
	bool _read_completable_identifier(BlockNode *p_block, CompletionKind p_kind, StringName &r_identifier);
	static bool _is_type(const Token &p_token) { return p_token.type >= TK_TYPE_VOID && p_token.type <= TK_TYPE_SAMPLEREXT; }
	static DataType _get_type(const Token &p_token) { return DataType(p_token.type - TK_TYPE_VOID); }
	// Takes a precision, if the token is one, and reads on behind it.
	DataPrecision _take_precision(Token &r_token);

	// Services.
	Failure _record_error(const String &p_text);
	bool _find_identifier(const BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_identifier,
			Identifier *r_identifier = nullptr) const;
	// The first one of the name; null when there is none.
	ShaderNode::Function *_find_function(const StringName &p_name) const;
	static bool _is_using_gles2();
	Error _check_backend_datatype(DataType p_type);

	// Expressions. A null block stands for the top level of the source.
	Node *_parse_expression(BlockNode *p_block, const BuiltIns &p_builtin_types);
	Node *_parse_reduced_expression(BlockNode *p_block, const BuiltIns &p_builtin_types);
	bool _parse_operands(BlockNode *p_block, const BuiltIns &p_builtin_types);
	Node *_parse_operand(BlockNode *p_block, const BuiltIns &p_builtin_types);
	Node *_parse_name(BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_name);
	Node *_parse_array(BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_name, const Identifier &p_array);
	OperatorNode *_parse_call_arguments(BlockNode *p_block, const BuiltIns &p_builtin_types, Operator p_op, const StringName &p_name);
	Node *_parse_call(BlockNode *p_block, const BuiltIns &p_builtin_types, const StringName &p_name);
	Node *_parse_constructor(BlockNode *p_block, const BuiltIns &p_builtin_types, DataType p_type);
	Node *_parse_postfix(BlockNode *p_block, const BuiltIns &p_builtin_types, Node *p_operand);
	Node *_parse_member(BlockNode *p_block, Node *p_owner);
	Node *_parse_index(BlockNode *p_block, const BuiltIns &p_builtin_types, Node *p_base);
	bool _is_out_argument(const Node *p_node) const;
	bool _check_assignable(const Node *p_node, String *r_message = nullptr) const;
	OperatorNode *_new_operator(Operator p_op, std::initializer_list<Node *> p_arguments);
	Node *_build_tree(uint32_t p_first);
	bool _build_prefix_operators(uint32_t p_first);
	bool _build_infix_operators(uint32_t p_first, int p_priority);

	// Operators and constants.
	static bool _validate_operator(OperatorNode *p_op);
	static bool _cast_constant(const ConstantNode *p_constant, DataType p_to_type, ConstantNode::Value *r_value = nullptr);
	ConstantNode *_new_constant(DataType p_type, ConstantNode::Value p_value);
	Node *_reduce_expression(Node *p_node);

	// Calls.
	static bool _fits(const Node *p_argument, DataType p_type);
	void _convert_argument(OperatorNode *p_func, int p_index, DataType p_type);
	bool _check_builtin_out_arguments(const BlockNode *p_block, const OperatorNode *p_func, const StringName &p_name);
	bool _validate_function_call(const BlockNode *p_block, OperatorNode *p_func);

	// Statements.
	struct Scope {
		BlockNode *block;
		const BuiltIns &builtin_types;
		bool just_one;
		bool can_break;
		bool can_continue;
	};
	BlockNode *_new_block(BlockNode *p_parent, BlockKind p_kind = BLOCK_KIND_PLAIN);
	ControlFlowNode *_new_flow(FlowOperation p_operation);
	static FunctionNode *_get_function(const BlockNode *p_block);
	Error _parse_statement_block(
			BlockNode *p_block, const BuiltIns &p_builtin_types, bool p_just_one, bool p_can_break, bool p_can_continue);
	Error _parse_statement(const Scope &p_scope, bool &r_has_ended);
	Error _parse_declaration(const Scope &p_scope, Token p_token);
	Node *_parse_variable_declarator(const Scope &p_scope, const DeclaredType &p_declared, const StringName &p_name, Token &r_token);
	Node *_parse_array_declarator(
			const Scope &p_scope, const DeclaredType &p_declared, const StringName &p_name, int &r_size, Token &r_token);
	bool _parse_array_initializer(
			const Scope &p_scope, const DeclaredType &p_declared, int &r_size, Vector<Node *> &r_elements, Token &r_token);
	bool _parse_array_type(const Scope &p_scope, const DeclaredType &p_declared, int p_size, Token p_token);
	bool _check_initializer(const Node *p_value, const DeclaredType &p_declared, const char *p_not_constant);
	static int _get_array_size(const Token &p_token);
	// Without a message for it, any type will do.
	Node *_parse_condition(
			const Scope &p_scope, const char *p_no_parenthesis, DataType p_type = TYPE_VOID, const char *p_wrong_type = nullptr);
	Error _parse_if(const Scope &p_scope);
	Error _parse_for(const Scope &p_scope);
	Error _parse_while(const Scope &p_scope);
	Error _parse_do(const Scope &p_scope);
	Error _parse_switch(const Scope &p_scope);
	Error _parse_case(const Scope &p_scope);
	Error _parse_default(const Scope &p_scope);
	Error _parse_label_body(const Scope &p_scope, FlowOperation p_operation, ConstantNode *p_constant);
	Error _parse_jump(const Scope &p_scope, FlowOperation p_operation, const char *p_no_semicolon);
	Error _parse_return(const Scope &p_scope);

	// The top level.
	using FunctionInfos = Map<StringName, FunctionInfo>;
	static String _format_shader_type_list(const Set<String> &p_shader_types);
	static bool _is_stage_builtin(const FunctionInfos &p_functions, const StringName &p_name);
	static Error _block_has_flow_op(const BlockNode *p_block, FlowOperation p_operation);
	static Error _flow_has_flow_op(const ControlFlowNode *p_flow, FlowOperation p_operation);
	Error _parse_top_level(const FunctionInfos &p_functions, const Vector<StringName> &p_render_modes, const Set<String> &p_shader_types);
	Error _parse_render_modes(const Vector<StringName> &p_render_modes);
	bool _check_new_name(const FunctionInfos &p_functions, const StringName &p_name);
	Error _parse_interface(const FunctionInfos &p_functions, bool p_is_uniform);
	Error _parse_varying(const StringName &p_name, ShaderNode::Varying p_varying);
	Error _parse_uniform(const StringName &p_name, DataType p_type, DataPrecision p_precision);
	Error _parse_hint(ShaderNode::Uniform &r_uniform);
	Error _parse_range(ShaderNode::Uniform &r_uniform);
	Error _parse_constant_or_function(const FunctionInfos &p_functions, Token p_token);
	Error _parse_constants(const FunctionInfos &p_functions, const DeclaredType &p_declared, StringName p_name, Token p_token);
	Error _parse_function(const FunctionInfos &p_functions, const DeclaredType &p_declared, const StringName &p_name);
	Error _parse_parameters(const FunctionInfos &p_functions, const BuiltIns &p_builtin_types, FunctionNode *p_function);
};
