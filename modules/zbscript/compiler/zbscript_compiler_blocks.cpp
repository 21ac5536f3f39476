/*
 * Turns blocks and control flow into words at the end of `opcodes`. `_parse_block` goes through
 * the statements and hands branches, loops and matches to their `_compile_…` methods, which call
 * it again for their bodies. Jump targets are indices into `opcodes`; one that is not known yet is
 * emitted as 0 and filled in by `land`. The addresses for `break` and `continue` are passed down
 * as parameters, -1 where there is none. Stack levels are passed down too, so blocks that follow
 * each other use the same slots again.
 */
#include "modules/zbscript/compiler/zbscript_compiler.h"

using Parser = ZBScriptParser;
using ParseNode = Parser::Node;
using ControlFlow = Parser::ControlFlowNode;
using Operator = Parser::OperatorNode;
using Function = ZBScriptFunction;

Error ZBScriptCompiler::_parse_block(
		CodeGenState &codegen, const Parser::BlockNode *p_block, int p_stack_level, int p_break_addr, int p_continue_addr) {
	codegen.push_stack_identifiers();
	codegen.current_line = p_block->line;
	int level = p_stack_level;
	const ParseNode *first_assignment = nullptr;
	for (const ParseNode *statement : p_block->statements) {
		switch (statement->type) {
			case ParseNode::TYPE_NEWLINE:
				codegen.emit({ Function::OPCODE_LINE, statement->line });
				codegen.current_line = statement->line;
				break;
			case ParseNode::TYPE_LOCAL_VAR:
				// Declares the name and takes a slot, without emitting code. The value is stored
				// by `assign_op`, which is expected as a later statement of the same block and is
				// recognized there by its pointer.
				codegen.add_stack_identifier(static_cast<const Parser::LocalVarNode *>(statement)->name, level);
				codegen.alloc_stack(level++);
				first_assignment = static_cast<const Parser::LocalVarNode *>(statement)->assign_op;
				break;
			case ParseNode::TYPE_ASSERT: {
				const Parser::AssertNode *assertion = static_cast<const Parser::AssertNode *>(statement);
				const int condition = _parse_expression(codegen, assertion->condition, level);
				// Compiled one level higher, so that its temporaries cannot overwrite the
				// condition. Without a message the operand is 0.
				const int message = condition >= 0 && assertion->message ? _parse_expression(codegen, assertion->message, level + 1) : 0;
				if (condition < 0 || message < 0) {
					return ERR_PARSE_ERROR;
				}
				codegen.emit({ Function::OPCODE_ASSERT, condition, message });
				break;
			}
			case ParseNode::TYPE_BREAKPOINT: codegen.emit({ Function::OPCODE_BREAKPOINT }); break;
			case ParseNode::TYPE_CONTROL_FLOW: {
				const ControlFlow *flow = static_cast<const ControlFlow *>(statement);
				Error error = OK;
				switch (flow->cf_type) {
					case ControlFlow::CF_IF: error = _compile_if(codegen, flow, level, p_break_addr, p_continue_addr); break;
					case ControlFlow::CF_FOR: error = _compile_for(codegen, flow, level); break;
					case ControlFlow::CF_WHILE: error = _compile_while(codegen, flow, level); break;
					// `level` goes in by reference and comes back one higher, which keeps the
					// matched value's slot from the locals that follow. `p_continue_addr` is not
					// passed, as `continue` in a branch means the next pattern; `break` still
					// leaves the loop around the match.
					case ControlFlow::CF_MATCH: error = _compile_match(codegen, flow->match, level, p_break_addr); break;
					case ControlFlow::CF_BREAK:
						if (p_break_addr < 0) {
							_set_error("'break'' not within loop", flow);
							return ERR_COMPILATION_FAILED;
						}
						codegen.emit({ Function::OPCODE_JUMP, p_break_addr });
						break;
					case ControlFlow::CF_CONTINUE:
						if (p_continue_addr < 0) {
							_set_error("'continue' not within loop", flow);
							return ERR_COMPILATION_FAILED;
						}
						codegen.emit({ Function::OPCODE_JUMP, p_continue_addr });
						break;
					case ControlFlow::CF_RETURN: {
						int value = Function::ADDRESS_NIL << Function::ADDRESS_BITS;
						if (!flow->arguments.empty()) {
							value = _parse_expression(codegen, flow->arguments[0], level);
						}
						if (value < 0) {
							return ERR_PARSE_ERROR;
						}
						codegen.emit({ Function::OPCODE_RETURN, value });
						break;
					}
				}
				if (error != OK) {
					return error;
				}
				break;
			}
			default:
				if (_parse_expression(codegen, statement, level, true) < 0) {
					return ERR_PARSE_ERROR;
				}
				if (statement == first_assignment) {
					codegen.end_declaration();
				}
				break;
		}
	}
	codegen.pop_stack_identifiers();
	return OK;
}

// What an "elif" is in the tree: the only statement of the "else" before it.
static const ControlFlow *get_only_if(const Parser::BlockNode *p_block) {
	// A newline node counts as a statement, so an "else" block that holds a newline and an "if"
	// has size 2 and is compiled as a plain block.
	const ParseNode *only = p_block->statements.size() == 1 ? p_block->statements.front()->get() : nullptr;
	const ControlFlow *flow = only && only->type == ParseNode::TYPE_CONTROL_FLOW ? static_cast<const ControlFlow *>(only) : nullptr;
	return flow && flow->cf_type == ControlFlow::CF_IF ? flow : nullptr;
}

Error ZBScriptCompiler::_compile_if(
		CodeGenState &codegen, const ControlFlow *p_if, int p_stack_level, int p_break_addr, int p_continue_addr) {
	// There may be any number of "elif"s.
	Vector<int> to_end;
	Error error = OK;
	for (const ControlFlow *branch = p_if; branch;) {
		const int condition = _parse_expression(codegen, branch->arguments[0], p_stack_level);
		if (condition < 0) {
			return ERR_PARSE_ERROR;
		}
		// The target is the last of three words: if the instruction starts at 10, `to_else` is 12.
		// It lands behind the jump that ends the body, so a false condition skips both.
		codegen.emit({ Function::OPCODE_JUMP_IF_NOT, condition, 0 });
		const int to_else = codegen.opcodes.size() - 1;
		error = _parse_block(codegen, branch->body, p_stack_level, p_break_addr, p_continue_addr);
		const Parser::BlockNode *other = branch->body_else;
		if (error != OK || !other) {
			codegen.land(to_else);
			break;
		}
		codegen.emit({ Function::OPCODE_JUMP, 0 });
		to_end.push_back(codegen.opcodes.size() - 1);
		codegen.land(to_else);
		// The "if" of an "elif" is taken out of its block without going through `_parse_block`, so
		// the line has to be set here.
		codegen.emit({ Function::OPCODE_LINE, other->line });
		codegen.current_line = other->line;
		branch = get_only_if(other);
		if (!branch) {
			error = _parse_block(codegen, other, p_stack_level, p_break_addr, p_continue_addr);
		}
	}
	// Branches that have an "else" behind them end in such a jump: if, elif, else leave two, and
	// both land behind the chain.
	for (const int jump : to_end) {
		codegen.land(jump);
	}
	return error;
}

// Loops begin with a jump around the one that `break` takes, whose target is known last.

Error ZBScriptCompiler::_compile_while(CodeGenState &codegen, const ControlFlow *p_while, int p_stack_level) {
	// If this starts at word 20, it takes 20 and 21 and leads to 24. The jump for `break` takes 22
	// and 23, and the condition starts at 24, where `continue` goes. Since `break_address` is
	// fixed before the body is compiled, just word 23 needs filling in at the end, however many
	// `break`s there are.
	codegen.emit({ Function::OPCODE_JUMP, codegen.opcodes.size() + 4 });
	const int break_address = codegen.opcodes.size();
	codegen.emit({ Function::OPCODE_JUMP, 0 });
	const int continue_address = codegen.opcodes.size();
	const int condition = _parse_expression(codegen, p_while->arguments[0], p_stack_level);
	if (condition < 0) {
		return ERR_PARSE_ERROR;
	}
	codegen.emit({ Function::OPCODE_JUMP_IF_NOT, condition, break_address });
	const Error error = _parse_block(codegen, p_while->body, p_stack_level, break_address, continue_address);
	codegen.emit({ Function::OPCODE_JUMP, continue_address });
	codegen.land(break_address + 1);
	return error;
}

// Puts start, end and step into the slots behind that of the loop's variable, when the loop counts integers.
bool ZBScriptCompiler::_compile_range(CodeGenState &codegen, const ParseNode *p_container, int p_stack_level) {
	// The parts are start, end and step. A constant 5 or a call int(x) fills just the end, giving
	// 0, 5, 1 for the constant. Whatever is not a range returns false before code is emitted, so
	// the caller can go on with the container form.
	const ParseNode *parts[3] = {};
	if (p_container->type == ParseNode::TYPE_CONSTANT) {
		if (static_cast<const Parser::ConstantNode *>(p_container)->value.get_type() != Variant::INT) {
			return false;
		}
		parts[1] = p_container;
	} else if (p_container->type == ParseNode::TYPE_OPERATOR) {
		const Operator *call = static_cast<const Operator *>(p_container);
		if (call->op != Operator::OP_CALL) {
			return false;
		}
		const Vector<ParseNode *> &arguments = call->arguments;
		if (arguments[0]->type == ParseNode::TYPE_TYPE) {
			if (static_cast<const Parser::TypeNode *>(arguments[0])->vtype != Variant::INT || arguments.size() != 2) {
				return false;
			}
			parts[1] = p_container;
		} else {
			// The function itself is `arguments[0]`, so sizes 3 and 4 mean two or three written
			// arguments. With a single one, the loop goes over the call's result as a container.
			if (arguments[0]->type != ParseNode::TYPE_BUILT_IN_FUNCTION ||
					static_cast<const Parser::BuiltInFunctionNode *>(arguments[0])->function != ZBScriptFunctions::FUNC_RANGE ||
					arguments.size() < 3 || arguments.size() > 4) {
				return false;
			}
			for (int i = 1; i < arguments.size(); ++i) {
				parts[i - 1] = arguments[i];
			}
		}
	} else {
		return false;
	}
	for (int i = 0; i < 3; ++i) {
		// From 0 in steps of 1, unless something else is written.
		const int value = parts[i] ? _parse_expression(codegen, parts[i], p_stack_level + 4) : codegen.constant(i == 0 ? 0 : 1);
		// False also means a failure here; `_compile_for` tells the two apart by whether `error`
		// has been set.
		if (value < 0) {
			return false;
		}
		codegen.emit({ Function::OPCODE_ASSIGN, codegen.temporary(p_stack_level + 1 + i), value });
	}
	return true;
}

Error ZBScriptCompiler::_compile_for(CodeGenState &codegen, const ControlFlow *p_for, int p_stack_level) {
	// The variable, then the counter and the container, or the counter, the turns left and the step.
	codegen.push_stack_identifiers();
	codegen.add_stack_identifier(static_cast<const Parser::IdentifierNode *>(p_for->arguments[0])->name, p_stack_level);

	const int item = codegen.temporary(p_stack_level), counter = codegen.temporary(p_stack_level + 1),
			  container = codegen.temporary(p_stack_level + 2);
	const bool is_range = _compile_range(codegen, p_for->arguments[1], p_stack_level);
	if (!error.empty()) {
		return ERR_COMPILATION_FAILED;
	}
	int break_address, continue_address;
	if (is_range) {
		// If this starts at word 30, its target is 35, the jump for `break`, which sits at 35 and
		// 36. The next jump is at 33 and leads to 40, the body, past the ITERATE_RANGE at 37 to
		// 39. Just `item` is an operand, so the other three slots must stay right behind it.
		codegen.emit({ Function::OPCODE_ITERATE_RANGE_BEGIN, item, codegen.opcodes.size() + 5 });
		codegen.emit({ Function::OPCODE_JUMP, codegen.opcodes.size() + 7 });
		break_address = codegen.opcodes.size();
		codegen.emit({ Function::OPCODE_JUMP, 0 });
		continue_address = codegen.opcodes.size();
		codegen.emit({ Function::OPCODE_ITERATE_RANGE, item, break_address });
	} else {
		const int value = _parse_expression(codegen, p_for->arguments[1], p_stack_level + 3);
		if (value < 0) {
			return ERR_COMPILATION_FAILED;
		}
		codegen.emit({ Function::OPCODE_ASSIGN, container, value });
		// The same layout with five-word instructions: from word 30, the targets are 37 for
		// `break` and 44 for the body.
		codegen.emit({ Function::OPCODE_ITERATE_BEGIN, counter, container, codegen.opcodes.size() + 7, item });
		codegen.emit({ Function::OPCODE_JUMP, codegen.opcodes.size() + 9 });
		break_address = codegen.opcodes.size();
		codegen.emit({ Function::OPCODE_JUMP, 0 });
		continue_address = codegen.opcodes.size();
		codegen.emit({ Function::OPCODE_ITERATE, counter, container, break_address, item });
	}
	// Has to come before the body, whose own declarations would add newer debug records. The word
	// noted is the body's first.
	codegen.end_declaration();
	const Error error = _parse_block(codegen, p_for->body, p_stack_level + (is_range ? 4 : 3), break_address, continue_address);
	codegen.emit({ Function::OPCODE_JUMP, continue_address });
	codegen.land(break_address + 1);
	codegen.pop_stack_identifiers();
	return error;
}

Error ZBScriptCompiler::_compile_match(CodeGenState &codegen, const Parser::MatchNode *p_match, int &r_stack_level, int p_break_addr) {
	// The patterns know the value by this name.
	Parser::IdentifierNode matched;
	matched.name = "#match_value";
	matched.line = p_match->line;
	// The name belongs to the block around the match. A match nested in a branch declares it again
	// inside that branch's block, and the pop at its end brings back this slot for the patterns
	// that follow.
	codegen.add_stack_identifier(matched.name, r_stack_level);
	codegen.alloc_stack(r_stack_level++);
	Operator assignment;
	assignment.op = Operator::OP_ASSIGN;
	assignment.line = p_match->line;
	assignment.arguments.push_back(&matched);
	assignment.arguments.push_back(p_match->val_to_match);
	if (_parse_expression(codegen, &assignment, r_stack_level) < 0) {
		return ERR_PARSE_ERROR;
	}

	codegen.emit({ Function::OPCODE_JUMP, codegen.opcodes.size() + 4 });
	const int end_address = codegen.opcodes.size();
	codegen.emit({ Function::OPCODE_JUMP, 0 });
	for (const Parser::MatchNode::CompiledPatternBranch &branch : p_match->compiled_pattern_branches) {
		const int fits = _parse_expression(codegen, branch.compiled_pattern, r_stack_level);
		if (fits < 0) {
			return ERR_PARSE_ERROR;
		}
		// If this starts at word 60, a fit leads to 65, the body, past the jump at 63 and 64.
		// Without a fit that jump is taken, and it lands behind the body at the next pattern.
		codegen.emit({ Function::OPCODE_JUMP_IF, fits, codegen.opcodes.size() + 5 });
		// Where `continue` goes: on to the next pattern.
		const int next_address = codegen.opcodes.size();
		codegen.emit({ Function::OPCODE_JUMP, 0 });
		if (_parse_block(codegen, branch.body, r_stack_level, p_break_addr, next_address) != OK) {
			return ERR_PARSE_ERROR;
		}
		codegen.emit({ Function::OPCODE_JUMP, end_address });
		codegen.land(next_address + 1);
	}
	// With no fitting pattern the code arrives here by itself, while finished branches come
	// through the jump at `end_address`.
	codegen.land(end_address + 1);
	return OK;
}
