// The parse tree of one script: a class with its members, functions, inner classes and their statements, and the static types.
//
// The parser and the analyzer make the nodes, and derive from this struct for its names alone. The compiler reads them.
#pragma once

#include "core/object/object.h"
#include "core/script/script.h"
#include "modules/zbscript/runtime/zbscript_functions.h"

struct ZBScriptTree {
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
		// The value may be of another type all the same: `max` is said to give a real number, but of integers it gives one of them.
		bool is_loose = false;
		Variant::Type builtin_type = Variant::NIL;
		StringName native_type;
		Ref<Script> script_type;
		ClassNode *class_type = nullptr;

		String to_string() const;
		bool operator==(const DataType &p_other) const;
		// A script that stands for a type, by itself or as the value of a constant. False when there is none.
		bool set_script(const Ref<Script> &p_script);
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
		// Levels of the expression from this node down, itself included; in a long row only down to the next piece. See `OperatorNode`.
		int height = 1;
		// The most levels that any of the pieces below has; 0 when there is none.
		int piece_height = 0;
		// The type was worked out, even if the node turned out to have none.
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
		HashMap<StringName, Constant> constant_expressions;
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
		// The condition of the `if` whose then-block this is.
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

		// The operation in the row whose result this one goes on from; null at the start of the row.
		OperatorNode *get_row_next() const {
			const bool is_in_row =
					op != OP_PARENT_CALL && op != OP_YIELD && (op < OP_INIT_ASSIGN || op > OP_ASSIGN_BIT_XOR) && op < OP_TERNARY_IF;
			return is_in_row && arguments[0]->type == TYPE_OPERATOR ? static_cast<OperatorNode *>(arguments[0]) : nullptr;
		}
		bool ends_piece() const { return height >= MAX_PIECE_HEIGHT; }
		// The operations that end a piece, from this one down to the first that is done.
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

	// Levels that blocks, brackets, operators and classes may nest; a text that goes deeper is refused.
	static constexpr int MAX_DEPTH = 400;
};
