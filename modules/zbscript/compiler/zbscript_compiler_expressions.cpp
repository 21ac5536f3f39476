/*
 * Turns expression nodes of the parse tree into bytecode words appended to the codegen state. Each
 * expression yields the address of its value, and a negative result means failure, which callers
 * pass upward. `_parse_expression` dispatches on the node type; operators first go through
 * `_compile_row_pieces` and then `_compile_operator`, which picks a specialised method or the
 * `Variant` table. Temporaries are numbered by stack level: a caller passes the first level that
 * may be overwritten, and raises it while an earlier value is still needed. Instructions are
 * written in running order, so operands have to be compiled before the opcode that reads them.
 */
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "modules/zbscript/compiler/zbscript_compiler.h"
#include "modules/zbscript/zbscript_language.h"

using Parser = ZBScriptParser;
using ParseNode = Parser::Node;
using Operator = Parser::OperatorNode;
using Function = ZBScriptFunction;

// The cast is unchecked, so a caller must have established the node's type first, by its `type`
// field or by the operator that holds it.
template <typename T>
static const T *as(const ParseNode *p_node) {
	return static_cast<const T *>(p_node);
}

// The type sits above the lowest `ADDRESS_BITS` bits and the index fills those bits, so an index
// has to fit there or it would alter the type. With type 5 and index 2 the result is `5 <<
// ADDRESS_BITS | 2`.
static constexpr int address(int p_type, int p_index = 0) { return p_type << Function::ADDRESS_BITS | p_index; }

// Whether the value at an address lies in a temporary, so that what is compiled next needs another level. `takes_level` also holds
// for some addresses that no expression can overwrite; `is_on_level` is exact, for places that count the levels of a row.
static constexpr bool takes_level(int p_address) { return p_address & (address(1) | address(4)); }
// Both bits of 5 must be set in the address type, whereas `takes_level` is content with either
// one. Type 1 therefore passes `takes_level` but fails here.
static constexpr bool is_on_level(int p_address) { return (p_address & address(5)) == address(5); }

// Returns the address of the value, or a negative number after a failure. `p_stack_level` is the
// lowest temporary the code may overwrite. `p_root` matters only to method calls, and
// `p_initializer` makes identifiers skip the local variables. Cases that leave the switch by
// `break` have emitted an instruction that still lacks its result address, which the last line
// supplies.
int ZBScriptCompiler::_parse_expression(
		CodeGenState &codegen, const ParseNode *p_expression, int p_stack_level, bool p_root, bool p_initializer) {
	switch (p_expression->type) {
		case ParseNode::TYPE_IDENTIFIER:
			return _compile_identifier(codegen, as<Parser::IdentifierNode>(p_expression), p_stack_level, p_initializer);
		case ParseNode::TYPE_CONSTANT: return codegen.constant(as<Parser::ConstantNode>(p_expression)->value);
		case ParseNode::TYPE_ARRAY: {
			const Vector<ParseNode *> &elements = as<Parser::ArrayNode>(p_expression)->elements;
			Vector<int> values;
			if (!_compile_operands(codegen, elements, 0, p_stack_level, values)) {
				return -1;
			}
			// The count precedes the element addresses, so the length of this instruction varies:
			// `[a, b]` gives the opcode, 2, two addresses and then the result.
			codegen.emit({ Function::OPCODE_CONSTRUCT_ARRAY, values.size() });
			codegen.opcodes.append_array(values);
			break;
		}
		case ParseNode::TYPE_DICTIONARY: {
			Vector<ParseNode *> parts;
			// Keys and values are flattened into one row, so a key held in a temporary survives
			// while its value and the later pairs are compiled.
			for (const Parser::DictionaryNode::Pair &pair : as<Parser::DictionaryNode>(p_expression)->elements) {
				parts.push_back(pair.key);
				parts.push_back(pair.value);
			}
			Vector<int> values;
			if (!_compile_operands(codegen, parts, 0, p_stack_level, values)) {
				return -1;
			}
			// The count is in pairs, not addresses: `{a: b, c: d}` flattens to four values and is
			// written as 2.
			codegen.emit({ Function::OPCODE_CONSTRUCT_DICTIONARY, values.size() / 2 });
			codegen.opcodes.append_array(values);
			break;
		}
		case ParseNode::TYPE_SELF:
			return codegen.function_node && codegen.function_node->is_static ? _fail("'self' not present in static function!", p_expression)
																			 : address(Function::ADDRESS_SELF);
		case ParseNode::TYPE_OPERATOR: {
			// This operator was already compiled by `_compile_row_pieces`, so its address is
			// handed over and no code is emitted again. Clearing the pointer first means the
			// stored address is used once.
			if (p_expression == codegen.compiled_piece) {
				codegen.compiled_piece = nullptr;
				return codegen.compiled_piece_address;
			}
			const Operator *operation = as<Operator>(p_expression);
			// The pieces have to come first, because compiling the operator itself then meets the
			// outermost piece as an operand that is already done.
			return _compile_row_pieces(codegen, operation, p_stack_level, p_initializer)
					? _compile_operator(codegen, operation, p_stack_level, p_root, p_initializer)
					: -1;
		}
		case ParseNode::TYPE_CAST: return _compile_cast(codegen, as<Parser::CastNode>(p_expression), p_stack_level);
		default: FAIL_NOW_V(-1, "Bug in bytecode compiler, unexpected node in parse tree while parsing expression.");
	}
	return codegen.emit_result(p_stack_level);
}

// Compiles the nodes from `p_from` on, each so that it leaves the values before it alone.
bool ZBScriptCompiler::_compile_operands(
		CodeGenState &codegen, const Vector<ParseNode *> &p_nodes, int p_from, int p_stack_level, Vector<int> &r_addresses) {
	int level = p_stack_level;
	for (int i = p_from; i < p_nodes.size(); ++i) {
		const int operand = _parse_expression(codegen, p_nodes[i], level);
		if (operand < 0) {
			return false;
		}
		// Only a value that really occupies a temporary moves the level on. At level 2, the row
		// `f(), 1, g()` puts `f()` on 2, leaves the constant without a level and puts `g()` on 3.
		level += is_on_level(operand);
		r_addresses.push_back(operand);
	}
	return true;
}

// Looks the name up from the nearest scope outward, and the first match wins: local, property of
// the owner, script member, constants of the class and its enclosing classes, globals, and finally
// global script classes. Changing the order changes which declaration hides another. Only the
// owner property needs an instruction; the other matches are plain addresses.
int ZBScriptCompiler::_compile_identifier(
		CodeGenState &codegen, const Parser::IdentifierNode *p_identifier, int p_stack_level, bool p_initializer) {
	const StringName &name = p_identifier->name;
	// In an initializer the stack is passed over, so a local of the same name can't capture a name
	// meant for the class.
	if (const auto *local = p_initializer ? nullptr : codegen.stack_identifiers.find(name)) {
		return codegen.variable(local->value());
	}
	if (_is_class_member_property(codegen, name)) {
		codegen.emit({ Function::OPCODE_GET_OWNER_PROPERTY, codegen.get_name_map_pos(name) });
		return codegen.emit_result(p_stack_level);
	}
	// Members are looked up when there is no function at all, as well as in functions that aren't
	// static; in a static function the search goes on with constants.
	if (!codegen.function_node || !codegen.function_node->is_static) {
		if (const auto *member = codegen.script->member_indices.find(name)) {
			return address(Function::ADDRESS_MEMBER, member->value().index);
		}
	}
	// The whole base chain of one class is searched before its enclosing class, so an inherited
	// constant hides one of the same name further out.
	for (const QNRScript *owner = codegen.script; owner; owner = owner->owner_class) {
		const ZBScriptNativeClass *native = nullptr;
		for (const QNRScript *script = owner; script; script = script->base_ptr) {
			if (script->constants.has(name)) {
				// Only the name is recorded, not the script in which the constant was found.
				return address(Function::ADDRESS_CLASS_CONSTANT, codegen.get_name_map_pos(name));
			}
			// The walk keeps the last valid native class it meets, the one nearest the root of the
			// base chain, and asks that for integer constants once no script constant has matched.
			native = script->native.is_valid() ? script->native.ptr() : native;
		}
		bool is_found = false;
		const int value = native ? ClassDB::get_integer_constant(native->get_name(), name, &is_found) : 0;
		if (is_found) {
			return codegen.constant(value);
		}
	}
	const ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	if (const auto *global = language->get_global_map().find(name)) {
		return address(Function::ADDRESS_GLOBAL, global->value());
	}
	if (ScriptServer::is_global_class(name)) {
		// The comparison needs the outermost class, because code in an inner class would refer
		// back to the same file just as well.
		const Parser::ClassNode *root = codegen.class_node;
		while (root->owner) {
			root = root->owner;
		}
		if (root->name == name) {
			return _fail("Using own name in class file is not allowed (creates a cyclic reference)", p_identifier);
		}
		const Ref<Resource> script = ResourceLoader::load(ScriptServer::get_global_class_path(name));
		if (script.is_null()) {
			return _fail("Can't load global class " + name + ", cyclic reference?", p_identifier);
		}
		return codegen.constant(script);
	}
	return _fail("Identifier not found: " + name, p_identifier);
}

// Each piece of a row leaves its result on the same level, where the next piece goes on from it.
bool ZBScriptCompiler::_compile_row_pieces(CodeGenState &codegen, const Operator *p_on, int p_stack_level, bool p_initializer) {
	// The predicate tells `get_row_pieces` which node already has its address waiting in the
	// codegen state.
	const Vector<Operator *> pieces = p_on->get_row_pieces([&](const ParseNode *p_next) { return p_next == codegen.compiled_piece; });
	// Pieces are compiled from the last to the first, each picking up the result of the one before
	// it. None of them is a root expression, since its value is still needed.
	for (int i = pieces.size() - 1; i >= 0; --i) {
		const int result = _compile_operator(codegen, pieces[i], p_stack_level, false, p_initializer);
		if (result < 0) {
			return false;
		}
		// There is room for one finished piece only. Each one must be taken up by the next before
		// this overwrites it, and the last one is left for the operator in `p_on`.
		codegen.compiled_piece = pieces[i];
		codegen.compiled_piece_address = result;
	}
	return true;
}

// Operators that `Variant` works out.
struct VariantRule {
	Operator::Operator op;
	Variant::Operator variant_op;
	// Decides whether one or two arguments are compiled, and so which argument count is accepted.
	bool is_unary;
};
// `and`, `or` and the conditional are missing here because they must jump over operands, while
// these operators evaluate every operand first.
static constexpr VariantRule VARIANT_RULES[] = {
	{ Operator::OP_NEG, Variant::OP_NEGATE, true },
	{ Operator::OP_POS, Variant::OP_POSITIVE, true },
	{ Operator::OP_NOT, Variant::OP_NOT, true },
	{ Operator::OP_BIT_INVERT, Variant::OP_BIT_NEGATE, true },
	{ Operator::OP_IN, Variant::OP_IN, false },
	{ Operator::OP_EQUAL, Variant::OP_EQUAL, false },
	{ Operator::OP_NOT_EQUAL, Variant::OP_NOT_EQUAL, false },
	{ Operator::OP_LESS, Variant::OP_LESS, false },
	{ Operator::OP_LESS_EQUAL, Variant::OP_LESS_EQUAL, false },
	{ Operator::OP_GREATER, Variant::OP_GREATER, false },
	{ Operator::OP_GREATER_EQUAL, Variant::OP_GREATER_EQUAL, false },
	{ Operator::OP_ADD, Variant::OP_ADD, false },
	{ Operator::OP_SUB, Variant::OP_SUBTRACT, false },
	{ Operator::OP_MUL, Variant::OP_MULTIPLY, false },
	{ Operator::OP_DIV, Variant::OP_DIVIDE, false },
	{ Operator::OP_MOD, Variant::OP_MODULE, false },
	{ Operator::OP_SHIFT_LEFT, Variant::OP_SHIFT_LEFT, false },
	{ Operator::OP_SHIFT_RIGHT, Variant::OP_SHIFT_RIGHT, false },
	{ Operator::OP_BIT_AND, Variant::OP_BIT_AND, false },
	{ Operator::OP_BIT_OR, Variant::OP_BIT_OR, false },
	{ Operator::OP_BIT_XOR, Variant::OP_BIT_XOR, false },
};

// Returns the address of the operator's result, or a negative number. Only calls are told whether
// they are the root expression, and only binary operators from the table receive `p_initializer`.
int ZBScriptCompiler::_compile_operator(CodeGenState &codegen, const Operator *p_on, int p_stack_level, bool p_root, bool p_initializer) {
	switch (p_on->op) {
		case Operator::OP_CALL: return _compile_call(codegen, p_on, p_stack_level, p_root);
		case Operator::OP_PARENT_CALL: return _compile_super_call(codegen, p_on, p_stack_level);
		case Operator::OP_YIELD: return _compile_yield(codegen, p_on, p_stack_level);
		case Operator::OP_IS:
		case Operator::OP_IS_BUILTIN: return _compile_type_test(codegen, p_on, p_stack_level);
		case Operator::OP_INDEX:
		case Operator::OP_INDEX_NAMED: return _compile_index(codegen, p_on, p_stack_level);
		case Operator::OP_AND: return _compile_logical(codegen, p_on, p_stack_level, false);
		case Operator::OP_OR: return _compile_logical(codegen, p_on, p_stack_level, true);
		case Operator::OP_TERNARY_IF: return _compile_conditional(codegen, p_on, p_stack_level);
		default: break;
	}
	// The range test relies on the enum keeping all assignment operators together, from
	// `OP_INIT_ASSIGN` to `OP_ASSIGN_BIT_XOR`. An operator inserted between them would be compiled
	// as an assignment.
	if (p_on->op >= Operator::OP_INIT_ASSIGN && p_on->op <= Operator::OP_ASSIGN_BIT_XOR) {
		FAIL_IF_V(p_on->arguments.size() != 2, -1);
		return _compile_assignment(codegen, p_on, p_stack_level);
	}
	for (const VariantRule &rule : VARIANT_RULES) {
		if (rule.op == p_on->op) {
			const bool succeeded = rule.is_unary ? _create_unary_operator(codegen, p_on, rule.variant_op, p_stack_level)
												 : _create_binary_operator(codegen, p_on, rule.variant_op, p_stack_level, p_initializer);
			return succeeded ? codegen.emit_result(p_stack_level) : -1;
		}
	}
	FAIL_NOW_V(-1, "Bug in bytecode compiler, unexpected operator #" + itos(p_on->op) + " in parse tree while parsing expression.");
}

// Emits everything except the result address, which the caller has to add with `emit_result`.
bool ZBScriptCompiler::_create_unary_operator(CodeGenState &codegen, const Operator *on, Variant::Operator p_op, int p_stack_level) {
	FAIL_IF_V(on->arguments.size() != 1, false);
	const int value = _parse_expression(codegen, on->arguments[0], p_stack_level);
	if (value < 0) {
		return false;
	}
	// `OPCODE_EVALUATE` has places for two operands, so the single value fills both and the
	// instruction keeps the same length as for a binary operator.
	codegen.emit({ Function::OPCODE_EVALUATE, p_op, value, value });
	return true;
}

// Emits the evaluation without its result address, which the caller adds. A `p_left` of zero or
// more is a left value that was already computed, as in a compound assignment; the first argument
// is then not compiled, so its side effects don't happen twice.
bool ZBScriptCompiler::_create_binary_operator(
		CodeGenState &codegen, const Operator *on, Variant::Operator p_op, int p_stack_level, bool p_initializer, int p_left) {
	FAIL_IF_V(on->arguments.size() != 2, false);
	const int left = p_left >= 0 ? p_left : _parse_expression(codegen, on->arguments[0], p_stack_level, false, p_initializer);
	if (left < 0) {
		return false;
	}
	// For `f() + g()` at level 2, `f()` leaves its value on 2, so `g()` has to work from 3. The
	// sum can then go back to 2.
	const int right = _parse_expression(codegen, on->arguments[1], p_stack_level + takes_level(left), false, p_initializer);
	if (right < 0) {
		return false;
	}
	codegen.emit({ Function::OPCODE_EVALUATE, p_op, left, right });
	return true;
}

// The first argument is the method's name rather than a value, so operands start at index 1. No
// base is emitted, and the name comes before the count, the reverse of the order in
// `_compile_call`.
int ZBScriptCompiler::_compile_super_call(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	FAIL_IF_V(p_on->arguments.size() < 1, -1);
	Vector<int> arguments;
	if (!_compile_operands(codegen, p_on->arguments, 1, p_stack_level, arguments)) {
		return -1;
	}
	codegen.alloc_call(arguments.size());
	const StringName &name = as<Parser::IdentifierNode>(p_on->arguments[0])->name;
	codegen.emit({ Function::OPCODE_CALL_SUPER, codegen.get_name_map_pos(name), arguments.size() });
	codegen.opcodes.append_array(arguments);
	return codegen.emit_result(p_stack_level);
}

// Accepts either no arguments or exactly two, and the number selects the opcode.
int ZBScriptCompiler::_compile_yield(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	FAIL_IF_V(p_on->arguments.size() && p_on->arguments.size() != 2, -1);
	Vector<int> arguments;
	if (!_compile_operands(codegen, p_on->arguments, 0, p_stack_level, arguments)) {
		return -1;
	}
	codegen.emit({ arguments.empty() ? Function::OPCODE_YIELD : Function::OPCODE_YIELD_SIGNAL });
	codegen.opcodes.append_array(arguments);
	// The result address follows the resume opcode and not the yield, so the value of the
	// expression is written when the function continues.
	codegen.emit({ Function::OPCODE_YIELD_RESUME });
	return codegen.emit_result(p_stack_level);
}

// `value is Type`.
int ZBScriptCompiler::_compile_type_test(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	FAIL_IF_V(p_on->arguments.size() != 2, -1);
	const int value = _parse_expression(codegen, p_on->arguments[0], p_stack_level);
	if (value < 0) {
		return -1;
	}
	// A built-in type is no expression with an address, so its type number goes straight into the
	// instruction.
	if (p_on->op == Operator::OP_IS_BUILTIN) {
		FAIL_IF_V(p_on->arguments[1]->type != ParseNode::TYPE_TYPE, -1);
		codegen.emit({ Function::OPCODE_IS_BUILTIN_TYPE, value, as<Parser::TypeNode>(p_on->arguments[1])->vtype });
		return codegen.emit_result(p_stack_level);
	}
	const int type = _parse_expression(codegen, p_on->arguments[1], p_stack_level + takes_level(value));
	if (type < 0) {
		return -1;
	}
	codegen.emit({ Function::OPCODE_IS_INSTANCE, value, type });
	return codegen.emit_result(p_stack_level);
}

// The callee is either a type or built-in function, whose arguments start at index 1, or a base
// object followed by a method name, whose arguments start at index 2. Both forms end with the
// argument addresses and the result address.
int ZBScriptCompiler::_compile_call(CodeGenState &codegen, const Operator *p_on, int p_stack_level, bool p_root) {
	FAIL_IF_V(p_on->arguments.size() < 1, -1);
	const ParseNode *called = p_on->arguments[0];
	Vector<int> arguments;
	if (called->type == ParseNode::TYPE_TYPE || called->type == ParseNode::TYPE_BUILT_IN_FUNCTION) {
		if (!_compile_operands(codegen, p_on->arguments, 1, p_stack_level, arguments)) {
			return -1;
		}
		if (called->type == ParseNode::TYPE_TYPE) {
			codegen.emit({ Function::OPCODE_CONSTRUCT, as<Parser::TypeNode>(called)->vtype });
		} else {
			codegen.emit({ Function::OPCODE_CALL_BUILTIN, as<Parser::BuiltInFunctionNode>(called)->function });
		}
		codegen.opcodes.push_back(arguments.size());
	} else {
		FAIL_IF_V(p_on->arguments.size() < 2, -1);
		int level = p_stack_level;
		int base = address(Function::ADDRESS_CLASS);
		// `self.method()` in a static function is called on the class. Compiling the `self` node
		// there would fail instead, so it is bypassed in just this case.
		if (called->type != ParseNode::TYPE_SELF || !codegen.function_node || !codegen.function_node->is_static) {
			base = _parse_expression(codegen, called, level);
			if (base < 0) {
				return -1;
			}
			// The base must outlive the arguments. If it is a temporary on level 2, the first
			// argument starts on 3.
			level += is_on_level(base);
		}
		if (p_on->arguments[1]->type != ParseNode::TYPE_IDENTIFIER) {
			return _fail("Attempt to call a non-identifier.", p_on);
		}
		const int name = codegen.get_name_map_pos(as<Parser::IdentifierNode>(p_on->arguments[1])->name);
		if (!_compile_operands(codegen, p_on->arguments, 2, level, arguments)) {
			return -1;
		}
		// A root call doesn't need its value and uses the opcode without a return. A result
		// address is still appended below for both opcodes, which keeps their layouts equal.
		codegen.emit({ p_root ? Function::OPCODE_CALL : Function::OPCODE_CALL_RETURN, arguments.size(), base, name });
	}
	codegen.alloc_call(arguments.size());
	codegen.opcodes.append_array(arguments);
	return codegen.emit_result(p_stack_level);
}

// Gives the direct address of `self.name` when a non-static function can read the member without a
// getter. A result of -1 has two meanings, which is why `r_failed` exists: false means the caller
// should emit an ordinary lookup, true means an error was reported.
int ZBScriptCompiler::_get_own_member_address(CodeGenState &codegen, const Operator *p_index, bool &r_failed) {
	r_failed = false;
	if (p_index->op != Operator::OP_INDEX_NAMED || p_index->arguments[0]->type != ParseNode::TYPE_SELF || !codegen.script ||
			!codegen.function_node || codegen.function_node->is_static) {
		return -1;
	}
	const StringName &name = as<Parser::IdentifierNode>(p_index->arguments[1])->name;
	const auto *member = codegen.script->member_indices.find(name);
	if (!member) {
		return -1;
	}
	const StringName &getter = member->value().getter;
	if (getter.empty()) {
		return address(Function::ADDRESS_MEMBER, member->value().index);
	}
	// Reading `self.name` inside its own getter would call the getter again without end.
	if (getter == codegen.function_node->name) {
		r_failed = true;
		return _fail("Must use '" + name + "' instead of 'self." + name + "' in getter.", p_index);
	}
	return -1;
}

// Named lookups carry the index of a name and keyed ones the address of a value, so `key` has to
// be read together with `is_named`.
int ZBScriptCompiler::_compile_index(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	FAIL_IF_V(p_on->arguments.size() != 2, -1);
	const int from = _parse_expression(codegen, p_on->arguments[0], p_stack_level);
	if (from < 0) {
		return from;
	}
	const ParseNode *index = p_on->arguments[1];
	int key;
	bool is_named = true;
	if (p_on->op == Operator::OP_INDEX_NAMED) {
		bool failed;
		// Nothing is wasted by having compiled the base already: a direct member is found only on
		// `self`, which emits no instructions.
		const int member = _get_own_member_address(codegen, p_on, failed);
		if (member >= 0 || failed) {
			return member;
		}
		key = codegen.get_name_map_pos(as<Parser::IdentifierNode>(index)->name);
	} else if (index->type == ParseNode::TYPE_CONSTANT && as<Parser::ConstantNode>(index)->value.get_type() == Variant::STRING) {
		// A constant string key becomes a named lookup, so `a["b"]` compiles like `a.b`.
		key = codegen.get_name_map_pos(as<Parser::ConstantNode>(index)->value);
	} else {
		is_named = false;
		// The base is still needed when the lookup runs, so the key must not be computed in the
		// same temporary.
		key = _parse_expression(codegen, index, p_stack_level + takes_level(from));
		if (key < 0) {
			return key;
		}
	}
	const int result = codegen.temporary(p_stack_level);
	codegen.emit({ is_named ? Function::OPCODE_GET_NAMED : Function::OPCODE_GET_KEYED, from, key, result });
	return result;
}

// `and` stops at the first false operand, `or` at the first true one. The result is always a truth value.
int ZBScriptCompiler::_compile_logical(CodeGenState &codegen, const Operator *p_on, int p_stack_level, bool p_stops_at) {
	FAIL_IF_V(p_on->arguments.size() != 2, -1);
	int stops[2];
	for (int i = 0; i < 2; ++i) {
		// Both operands may use the same level, because the jump has tested the first before the
		// second is computed.
		const int operand = _parse_expression(codegen, p_on->arguments[i], p_stack_level);
		if (operand < 0) {
			return operand;
		}
		codegen.emit({ p_stops_at ? Function::OPCODE_JUMP_IF : Function::OPCODE_JUMP_IF_NOT, operand, 0 });
		// Remembers where the placeholder target lies, to be filled in once the position of the
		// stopping branch is known.
		stops[i] = codegen.opcodes.size() - 1;
	}
	const int result = codegen.temporary(p_stack_level);
	codegen.emit({ p_stops_at ? Function::OPCODE_ASSIGN_FALSE : Function::OPCODE_ASSIGN_TRUE, result });
	// Skips the assignment of the other outcome. The size is read before the jump is added: if
	// that is 20, the jump takes words 20 and 21, the assignment 22 and 23, and the target is 24.
	codegen.emit({ Function::OPCODE_JUMP, codegen.opcodes.size() + 4 });
	codegen.land(stops[0]);
	codegen.land(stops[1]);
	codegen.emit({ p_stops_at ? Function::OPCODE_ASSIGN_TRUE : Function::OPCODE_ASSIGN_FALSE, result });
	return result;
}

// The arguments are the condition, the value if it holds and the other value. All three can share
// one level, since the condition is used up by its jump and only one of the two values is computed
// in a run.
int ZBScriptCompiler::_compile_conditional(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	FAIL_IF_V(p_on->arguments.size() != 3, -1);
	const int condition = _parse_expression(codegen, p_on->arguments[0], p_stack_level);
	if (condition < 0) {
		return condition;
	}
	codegen.emit({ Function::OPCODE_JUMP_IF_NOT, condition, 0 });
	const int to_other = codegen.opcodes.size() - 1;
	const int value = _parse_expression(codegen, p_on->arguments[1], p_stack_level);
	if (value < 0) {
		return value;
	}
	const int result = codegen.temporary(p_stack_level);
	// Both branches must leave their value in the same slot, because the code that follows knows a
	// single address. The jump's target is the last word, which is what `to_end` relies on.
	codegen.emit({ Function::OPCODE_ASSIGN, result, value, Function::OPCODE_JUMP, 0 });
	const int to_end = codegen.opcodes.size() - 1;
	// Has to come after the jump above is written, so that a false condition lands on the first
	// word of the other branch.
	codegen.land(to_other);
	const int other = _parse_expression(codegen, p_on->arguments[2], p_stack_level);
	if (other < 0) {
		return other;
	}
	codegen.emit({ Function::OPCODE_ASSIGN, result, other });
	codegen.land(to_end);
	return result;
}

// Where code finds the class of a type that is no built-in one.
int ZBScriptCompiler::_get_type_address(CodeGenState &codegen, const ZBScriptDataType &p_type, const ParseNode *p_node) {
	if (p_type.kind != ZBScriptDataType::NATIVE) {
		return codegen.constant(p_type.script_type);
	}
	const auto *global = ZBScriptLanguage::get_singleton()->get_global_map().find(p_type.native_type);
	return global ? address(Function::ADDRESS_GLOBAL, global->value())
				  : _fail("Invalid native class type '" + p_type.native_type + "'.", p_node);
}

// The instruction is written in two parts, first the opcode with the type and then source and
// result. Nothing may be emitted in between.
int ZBScriptCompiler::_compile_cast(CodeGenState &codegen, const Parser::CastNode *p_cast, int p_stack_level) {
	const int source = _parse_expression(codegen, p_cast->source_node, p_stack_level);
	if (source < 0) {
		return source;
	}
	const ZBScriptDataType type = _zbtype_from_datatype(p_cast->cast_type);
	switch (type.kind) {
		case ZBScriptDataType::BUILTIN: codegen.emit({ Function::OPCODE_CAST_BUILTIN, type.builtin_type }); break;
		case ZBScriptDataType::NATIVE:
		case ZBScriptDataType::SCRIPT:
		case ZBScriptDataType::QNRSCRIPT: {
			const int type_address = _get_type_address(codegen, type, p_cast);
			if (type_address < 0) {
				return -1;
			}
			codegen.emit(
					{ type.kind == ZBScriptDataType::NATIVE ? Function::OPCODE_CAST_NATIVE : Function::OPCODE_CAST_SCRIPT, type_address });
			break;
		}
		default: return _fail("Parser bug: unresolved data type.", p_cast);
	}
	const int result = codegen.temporary(p_stack_level);
	codegen.emit({ source, result });
	return result;
}

// Assignments.

int ZBScriptCompiler::_parse_assign_right_expression(
		CodeGenState &codegen, const Operator *p_expression, int p_stack_level, int p_current) {
	static constexpr Variant::Operator OPERATORS[] = { Variant::OP_ADD, Variant::OP_SUBTRACT, Variant::OP_MULTIPLY, Variant::OP_DIVIDE,
		Variant::OP_MODULE, Variant::OP_SHIFT_LEFT, Variant::OP_SHIFT_RIGHT, Variant::OP_BIT_AND, Variant::OP_BIT_OR, Variant::OP_BIT_XOR };
	if (p_expression->op == Operator::OP_INIT_ASSIGN || p_expression->op == Operator::OP_ASSIGN) {
		const bool is_initializer = p_expression->op == Operator::OP_INIT_ASSIGN;
		return _parse_expression(codegen, p_expression->arguments[1], p_stack_level, false, is_initializer);
	}
	// The index assumes that the compound operators follow `OP_ASSIGN_ADD` in the order of the
	// table: that one gives 0 and `OP_ADD`, the next gives 1 and `OP_SUBTRACT`. An operator below
	// it wraps to a huge unsigned number, which the bounds check rejects.
	const uint32_t index = uint32_t(p_expression->op - Operator::OP_ASSIGN_ADD);
	FAIL_IF_V(index >= std::size(OPERATORS), -1);
	if (!_create_binary_operator(codegen, p_expression, OPERATORS[index], p_stack_level, false, p_current)) {
		return -1;
	}
	return codegen.emit_result(p_stack_level);
}

// Separates three kinds of target: elements of a container, properties of the owner, and values
// with an address of their own. The first two need set instructions, while the last is assigned
// directly and returns its own address.
int ZBScriptCompiler::_compile_assignment(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	const ParseNode *target = p_on->arguments[0];
	if (target->type == ParseNode::TYPE_OPERATOR &&
			(as<Operator>(target)->op == Operator::OP_INDEX || as<Operator>(target)->op == Operator::OP_INDEX_NAMED)) {
		return _compile_element_assignment(codegen, p_on, p_stack_level);
	}
	// A property has no address to assign to, so it must be caught before the target is compiled
	// as an expression, which would only fetch a copy.
	if (target->type == ParseNode::TYPE_IDENTIFIER && _is_class_member_property(codegen, as<Parser::IdentifierNode>(target)->name)) {
		const int value = _parse_assign_right_expression(codegen, p_on, p_stack_level);
		if (value < 0) {
			return -1;
		}
		const int name = codegen.get_name_map_pos(as<Parser::IdentifierNode>(target)->name);
		codegen.emit({ Function::OPCODE_SET_OWNER_PROPERTY, name, value });
		return address(Function::ADDRESS_NIL);
	}

	const int to = _parse_expression(codegen, target, p_stack_level, false, p_on->op == Operator::OP_INIT_ASSIGN);
	if (to < 0) {
		return -1;
	}
	// A compound operator passes the target's address on as the left value, relying on every
	// compound operator coming after `OP_ASSIGN` in the enum.
	const int value =
			_parse_assign_right_expression(codegen, p_on, p_stack_level + takes_level(to), p_on->op > Operator::OP_ASSIGN ? to : -1);
	if (value < 0) {
		return -1;
	}
	const ZBScriptDataType type = _zbtype_from_datatype(target->get_datatype());
	// An assignment has a type when its value was found to fit; any other value is checked when running.
	if (!type.has_type || p_on->get_datatype().has_type) {
		codegen.emit({ Function::OPCODE_ASSIGN, to, value });
		return to;
	}
	switch (type.kind) {
		case ZBScriptDataType::BUILTIN: codegen.emit({ Function::OPCODE_TYPED_ASSIGN_BUILTIN, type.builtin_type, to, value }); break;
		case ZBScriptDataType::NATIVE:
		case ZBScriptDataType::SCRIPT:
		case ZBScriptDataType::QNRSCRIPT: {
			const int type_address = _get_type_address(codegen, type, target);
			if (type_address < 0) {
				return -1;
			}
			const bool is_native = type.kind == ZBScriptDataType::NATIVE;
			codegen.emit(
					{ is_native ? Function::OPCODE_TYPED_ASSIGN_NATIVE : Function::OPCODE_TYPED_ASSIGN_SCRIPT, type_address, to, value });
			break;
		}
		default:
			// Compilation goes on with an untyped assignment here, unlike in `_compile_cast`,
			// where an unresolved type is a failure.
			PRINT_ERROR("Compiler bug: unresolved assign.");
			codegen.emit({ Function::OPCODE_ASSIGN, to, value });
			break;
	}
	return to;
}

// `a.b[i].x = v` reads each container on the way once, sets the last one, and stores each changed container back into the one that
// it came from, up to a property of the object.
int ZBScriptCompiler::_compile_element_assignment(CodeGenState &codegen, const Operator *p_on, int p_stack_level) {
	const Operator *target = as<Operator>(p_on->arguments[0]);
	const bool is_on_self = target->op == Operator::OP_INDEX_NAMED && target->arguments[0]->type == ParseNode::TYPE_SELF;
	if (is_on_self && codegen.script && codegen.function_node && !codegen.function_node->is_static) {
		const StringName &name = as<Parser::IdentifierNode>(target->arguments[1])->name;
		const auto *member = codegen.script->member_indices.find(name);
		// Assigning through `self` in the member's own setter would call that setter again without
		// end.
		if (member && member->value().setter == codegen.function_node->name) {
			return _fail("Must use '" + name + "' instead of 'self." + name + "' in setter.", p_on);
		}
	}

	// Runs from the target inward: for `a.b[i].x` it holds `.x`, `[i]`, `.b`, and `a` is the base.
	// The loops below go through it backwards, in the order in which the containers are read.
	Vector<const Operator *> chain;
	StringName property;
	for (const Operator *link = target;;) {
		chain.push_back(link);
		const ParseNode *container = link->arguments[0];
		if (container->type == ParseNode::TYPE_OPERATOR &&
				(as<Operator>(container)->op == Operator::OP_INDEX || as<Operator>(container)->op == Operator::OP_INDEX_NAMED)) {
			link = as<Operator>(container);
			continue;
		}
		if (container->type == ParseNode::TYPE_IDENTIFIER &&
				_is_class_member_property(codegen, as<Parser::IdentifierNode>(container)->name)) {
			property = as<Parser::IdentifierNode>(container)->name;
		}
		break;
	}

	// The first slot that holds nothing which is still needed.
	int free = p_stack_level;
	// The name's index, or the address, of what an index node looks up.
	const auto parse_key = [&](const Operator *p_index) {
		if (p_index->op == Operator::OP_INDEX_NAMED) {
			return codegen.get_name_map_pos(as<Parser::IdentifierNode>(p_index->arguments[1])->name);
		}
		const int key = _parse_expression(codegen, p_index->arguments[1], free);
		// A failed key is excluded first, because a negative number has all its high bits set and
		// would look like a temporary.
		free += key >= 0 && takes_level(key);
		return key;
	};

	int container = _parse_expression(codegen, chain[chain.size() - 1]->arguments[0], free);
	if (container < 0) {
		return -1;
	}
	// `container` moves on with each element read, so the address of the base is kept for the
	// return value.
	const int result = container;
	free += takes_level(container);
	// The instructions that store the containers back into one another, outermost last.
	struct Store {
		int words[4];
		int count;
	};
	Vector<Store> stores;
	// Added first, so that it runs last: the fetched value of the property must hold all changes
	// before it is handed back to the object.
	if (!property.empty()) {
		stores.push_back({ { Function::OPCODE_SET_OWNER_PROPERTY, codegen.get_name_map_pos(property), container }, 3 });
	}
	for (int i = chain.size() - 1; i > 0; --i) {
		const bool is_named = chain[i]->op == Operator::OP_INDEX_NAMED;
		const int key = parse_key(chain[i]);
		if (key < 0) {
			return -1;
		}
		// Each element keeps a slot of its own until the end, since its store instruction reads it
		// after the assignment.
		const int element = codegen.temporary(free++);
		codegen.emit({ is_named ? Function::OPCODE_GET_NAMED : Function::OPCODE_GET_KEYED, container, key, element });
		stores.push_back({ { is_named ? Function::OPCODE_SET_NAMED : Function::OPCODE_SET_KEYED, container, key, element }, 4 });
		container = element;
	}

	const bool is_named = target->op == Operator::OP_INDEX_NAMED;
	const int key = parse_key(target);
	if (key < 0) {
		return -1;
	}
	int current = -1;
	// A compound operator needs the old element. For `position.x += f()` at level 3, with
	// `position` a property, the container is on 3, the old `x` on 4, `f()` runs on 6 and the sum
	// lands on 5.
	if (p_on->op > Operator::OP_ASSIGN) {
		bool failed;
		current = _get_own_member_address(codegen, target, failed);
		if (failed) {
			return -1;
		}
		if (current < 0) {
			current = codegen.temporary(free++);
			codegen.emit({ is_named ? Function::OPCODE_GET_NAMED : Function::OPCODE_GET_KEYED, container, key, current });
		}
	}
	const int value = _parse_assign_right_expression(codegen, p_on, free, current);
	if (value < 0) {
		return -1;
	}
	codegen.emit({ is_named ? Function::OPCODE_SET_NAMED : Function::OPCODE_SET_KEYED, container, key, value });
	// Values such as vectors are copied when read, so a change stays in the temporary until it is
	// stored back. For `a.b[i].x = v` the changed element goes into `a.b` first, and only then
	// does `b` go into `a`.
	for (int i = stores.size() - 1; i >= 0; --i) {
		for (int word = 0; word < stores[i].count; ++word) {
			codegen.opcodes.push_back(stores[i].words[word]);
		}
	}
	return result;
}
