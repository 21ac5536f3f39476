// Turns a parse tree into the functions and tables of its scripts. Lives for one compile.
//
// No text is read here. `_parse_…` compiles a part of the tree whatever it holds: a class, a function, a block, an expression;
// `_compile_…` is for one form of statement or expression.
#pragma once

#include "modules/zbscript/zbscript.h"

class ZBScriptCompiler {
	// State of the function that is being compiled.
	struct CodeGenState {
		QNRScript *script = nullptr;
		const ZBScriptParser::ClassNode *class_node = nullptr;
		// Null for the implicit initializer and ready function.
		const ZBScriptParser::FunctionNode *function_node = nullptr;
		// Whether scopes are recorded for a debugger.
		bool debug_stack = false;
		List<Map<StringName, int>> scope_stack;
		Map<StringName, int> stack_identifiers;
		List<ZBScriptFunction::StackDebug> stack_debug;
		List<Map<StringName, int>> block_scope_stack;
		Map<StringName, int> block_identifiers;
		HashMap<Variant, int, VariantHasher, VariantComparator> constant_map;
		Map<StringName, int> name_map;
		Vector<int> opcodes;
		int current_line = 0;
		int stack_max = 0;
		int call_max = 0;
		// The last piece of a row, and where its result is.
		const ZBScriptParser::Node *compiled_piece = nullptr;
		int compiled_piece_address = -1;

		void emit(std::initializer_list<int> p_words) {
			for (const int word : p_words) {
				opcodes.push_back(word);
			}
		}
		// The temporary at this level, ready to take a value.
		int temporary(int p_level) {
			alloc_stack(p_level);
			return p_level | ZBScriptFunction::ADDRESS_STACK << ZBScriptFunction::ADDRESS_BITS;
		}
		// Ends an instruction with the place of its result.
		int emit_result(int p_level) {
			const int result = temporary(p_level);
			opcodes.push_back(result);
			return result;
		}
		int variable(int p_level) const { return p_level | ZBScriptFunction::ADDRESS_STACK_VARIABLE << ZBScriptFunction::ADDRESS_BITS; }
		int constant(const Variant &p_value) {
			return get_constant_pos(p_value) | ZBScriptFunction::ADDRESS_LOCAL_CONSTANT << ZBScriptFunction::ADDRESS_BITS;
		}
		// Lets the jump whose target is this word lead to what is emitted next.
		void land(int p_word) { opcodes.write[p_word] = opcodes.size(); }

		void alloc_stack(int p_level) { stack_max = MAX(stack_max, p_level + 1); }
		void alloc_call(int p_params) { call_max = MAX(call_max, p_params); }
		int get_constant_pos(const Variant &p_constant);
		int get_name_map_pos(const StringName &p_identifier);
		void add_stack_identifier(const StringName &p_id, int p_stackpos);
		// What was declared last has its value from here on.
		void end_declaration();
		void push_stack_identifiers();
		void pop_stack_identifiers();
	};

	const ZBScriptParser *parser = nullptr;
	Set<QNRScript *> parsed_classes;
	Set<QNRScript *> parsing_classes;
	QNRScript *main_script = nullptr;
	int err_line = -1;
	StringName source;
	String error;

	void _set_error(const String &p_error, const ZBScriptParser::Node *p_node);
	// Sets the error and gives the result of an expression that failed.
	int _fail(const String &p_error, const ZBScriptParser::Node *p_node) {
		_set_error(p_error, p_node);
		return -1;
	}
	ZBScriptDataType _zbtype_from_datatype(const ZBScriptParser::DataType &p_datatype, QNRScript *p_owner = nullptr) const;
	bool _is_class_member_property(CodeGenState &codegen, const StringName &p_name) const;

	// Expressions give the address of their result, or -1. `p_stack_level` is the first slot that they may use.
	int _parse_expression(CodeGenState &codegen, const ZBScriptParser::Node *p_expression, int p_stack_level, bool p_root = false,
			bool p_initializer = false);
	int _compile_identifier(
			CodeGenState &codegen, const ZBScriptParser::IdentifierNode *p_identifier, int p_stack_level, bool p_initializer);
	bool _compile_row_pieces(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level, bool p_initializer);
	int _compile_operator(
			CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level, bool p_root, bool p_initializer);
	int _compile_super_call(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	int _compile_yield(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	int _compile_type_test(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	int _compile_call(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level, bool p_root);
	int _compile_index(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	int _compile_logical(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level, bool p_stops_at);
	int _compile_conditional(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	int _compile_cast(CodeGenState &codegen, const ZBScriptParser::CastNode *p_cast, int p_stack_level);
	int _compile_assignment(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	int _compile_element_assignment(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, int p_stack_level);
	bool _compile_operands(
			CodeGenState &codegen, const Vector<ZBScriptParser::Node *> &p_nodes, int p_from, int p_stack_level, Vector<int> &r_addresses);
	bool _create_unary_operator(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, Variant::Operator p_op, int p_stack_level);
	bool _create_binary_operator(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, Variant::Operator p_op, int p_stack_level,
			bool p_initializer = false, int p_left = -1);
	// The value that an assignment stores. `p_current` is the address of the target's present value, which "+=" and the like start from;
	// -1 when that must be read first.
	int _parse_assign_right_expression(
			CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_expression, int p_stack_level, int p_current = -1);
	// The slot of `self.name` when it is read without a getter, -1 when it is not; sets the error inside of its getter.
	int _get_own_member_address(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_index, bool &r_failed);
	int _get_type_address(CodeGenState &codegen, const ZBScriptDataType &p_type, const ZBScriptParser::Node *p_node);

	Error _parse_block(CodeGenState &codegen, const ZBScriptParser::BlockNode *p_block, int p_stack_level, int p_break_addr = -1,
			int p_continue_addr = -1);
	Error _compile_if(
			CodeGenState &codegen, const ZBScriptParser::ControlFlowNode *p_if, int p_stack_level, int p_break_addr, int p_continue_addr);
	Error _compile_while(CodeGenState &codegen, const ZBScriptParser::ControlFlowNode *p_while, int p_stack_level);
	Error _compile_for(CodeGenState &codegen, const ZBScriptParser::ControlFlowNode *p_for, int p_stack_level);
	bool _compile_range(CodeGenState &codegen, const ZBScriptParser::Node *p_container, int p_stack_level);
	Error _compile_match(CodeGenState &codegen, const ZBScriptParser::MatchNode *p_match, int &r_stack_level, int p_break_addr);
	Error _parse_function(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, const ZBScriptParser::FunctionNode *p_func,
			bool p_for_ready = false);
	bool _compile_default_arguments(CodeGenState &codegen, const ZBScriptParser::FunctionNode *p_func, Vector<int> &r_places);
	ZBScriptFunction *_make_function(const CodeGenState &codegen, const StringName &p_name, const Vector<int> &p_default_arguments) const;

	void _create_subclass_scripts(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, bool p_keep_state);
	void _add_members(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class) const;
	bool _add_signals(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class);
	Error _parse_class_level(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, bool p_keep_state);
	Error _parse_class_functions(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, bool p_keep_state);

public:
	Error compile(const ZBScriptParser *p_parser, QNRScript *p_script, bool p_keep_state = false);
	String get_error() const { return error; }
	int get_error_line() const { return err_line; }
};
