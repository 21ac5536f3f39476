// Turns a parse tree into the functions and tables of its scripts. Lives for one compile.
#pragma once

#include "modules/zbscript/zbscript.h"

// Turns one parse tree into the functions and tables of a script and its inner classes. Work
// enters at `compile` and is split by the private methods into classes, functions, blocks and
// expressions. Those that emit code take the same `CodeGenState` by reference, so that nested
// expressions add to the opcodes, names and constants of one function. A failure leaves its text
// and line in `error` and `err_line`, which the caller reads afterwards.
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
		// The other tables of this state belong to these opcodes, so a state can't be shared
		// between two functions.
		Vector<int> opcodes;
		int current_line = 0;
		int stack_max = 0;
		int call_max = 0;

		// Takes the index of a slot but keeps a count, hence the added one: level 4 raises
		// `stack_max` to 5, and a later level 2 leaves it there.
		void alloc_stack(int p_level) { stack_max = MAX(stack_max, p_level + 1); }
		// Takes a count already, so nothing is added: calls with 3 arguments and then 1 leave 3.
		void alloc_call(int p_params) { call_max = MAX(call_max, p_params); }
		int get_constant_pos(const Variant &p_constant);
		int get_name_map_pos(const StringName &p_identifier);
		void add_stack_identifier(const StringName &p_id, int p_stackpos);
		void push_stack_identifiers();
		void pop_stack_identifiers();
	};

	const ZBScriptParser *parser = nullptr;
	// Plain pointers, here and below, which keep no script alive.
	Set<QNRScript *> parsed_classes;
	Set<QNRScript *> parsing_classes;
	QNRScript *main_script = nullptr;
	// Stays at -1 while no line is known.
	int err_line = -1;
	StringName source;
	String error;

	void _set_error(const String &p_error, const ZBScriptParser::Node *p_node);
	ZBScriptDataType _zbtype_from_datatype(const ZBScriptParser::DataType &p_datatype, QNRScript *p_owner = nullptr) const;
	bool _is_class_member_property(CodeGenState &codegen, const StringName &p_name) const;
	bool _create_unary_operator(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, Variant::Operator p_op, int p_stack_level);
	bool _create_binary_operator(CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_on, Variant::Operator p_op, int p_stack_level,
			bool p_initializer = false, int p_index_addr = 0);
	int _parse_assign_right_expression(
			CodeGenState &codegen, const ZBScriptParser::OperatorNode *p_expression, int p_stack_level, int p_index_addr = 0);
	// The address of the result, or -1.
	int _parse_expression(CodeGenState &codegen, const ZBScriptParser::Node *p_expression, int p_stack_level, bool p_root = false,
			bool p_initializer = false, int p_index_addr = 0);
	Error _parse_block(CodeGenState &codegen, const ZBScriptParser::BlockNode *p_block, int p_stack_level, int p_break_addr = -1,
			int p_continue_addr = -1);
	// Without `p_func` one of the two implicit functions is meant, and `p_for_ready` tells which.
	Error _parse_function(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, const ZBScriptParser::FunctionNode *p_func,
			bool p_for_ready = false);
	void _create_subclass_scripts(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, bool p_keep_state);
	Error _parse_class_level(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, bool p_keep_state);
	Error _parse_class_functions(QNRScript *p_script, const ZBScriptParser::ClassNode *p_class, bool p_keep_state);

public:
	Error compile(const ZBScriptParser *p_parser, QNRScript *p_script, bool p_keep_state = false);
	// A copy, so the text may outlive the compiler.
	String get_error() const { return error; }
	int get_error_line() const { return err_line; }
};
