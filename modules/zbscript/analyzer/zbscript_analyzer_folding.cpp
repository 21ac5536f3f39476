// Replaces what is made of constants by its value, and refuses targets that nothing can be assigned to.
#include "modules/zbscript/analyzer/zbscript_analyzer.h"

using Operator = ZBScriptTree::OperatorNode::Operator;

// The cast is unchecked, so a caller has to know that the node is a constant. The reference points
// into the node and is good only as long as the node is.
static const Variant &get_constant_value(const ZBScriptTree::Node *p_node) {
	return static_cast<const ZBScriptTree::ConstantNode *>(p_node)->value;
}

static bool is_constant(const ZBScriptTree::Node *p_node) { return p_node->type == ZBScriptTree::Node::TYPE_CONSTANT; }

// Returns the node that has to stand where p_node stood, either p_node itself or a new constant,
// so a caller must store the result back into its slot. Only arrays, dictionaries and operators
// have anything to fold; the rest come back as they are.
ZBScriptTree::Node *ZBScriptAnalyzer::_reduce_expression(Node *p_node, bool p_to_const) {
	switch (p_node->type) {
		case Node::TYPE_ARRAY: return _reduce_array(static_cast<ArrayNode *>(p_node), p_to_const);
		case Node::TYPE_DICTIONARY: return _reduce_dictionary(static_cast<DictionaryNode *>(p_node), p_to_const);
		case Node::TYPE_OPERATOR: {
			// folded_piece is a slot for one finished result: the operator that was folded, and
			// the node that replaces it. Whoever meets that operator next takes the replacement
			// and empties the slot, so it's handed out once.
			const auto is_done = [this](const Node *p_next) { return p_next == folded_piece.first; };
			if (is_done(p_node)) {
				folded_piece.first = nullptr;
				return folded_piece.second;
			}
			// Folds a row of operators from its last piece to its first, in a loop instead of by
			// ever deeper calls. While a piece is folded, its operand from the round before is
			// found in the slot. The slot is overwritten only after _reduce_operator has returned,
			// so the older result can still be read during that call.
			const Vector<OperatorNode *> pieces = static_cast<OperatorNode *>(p_node)->get_row_pieces(is_done);
			for (int i = pieces.size() - 1; i >= 0; --i) {
				folded_piece = { pieces[i], _reduce_operator(pieces[i], p_to_const) };
			}
			return _reduce_operator(static_cast<OperatorNode *>(p_node), p_to_const);
		}
		default: return p_node;
	}
}

// The elements are folded in place even when the array itself stays a node: without p_to_const,
// [1, 1 + 1] becomes [1, 2] but is still an array node. An operator on it then isn't folded
// either, as its operand isn't a constant.
ZBScriptTree::Node *ZBScriptAnalyzer::_reduce_array(ArrayNode *p_array, bool p_to_const) {
	bool all_constant = true;
	for (int i = 0; i < p_array->elements.size(); ++i) {
		Node *element = _reduce_expression(p_array->elements[i], p_to_const);
		p_array->elements.write[i] = element;
		all_constant &= is_constant(element);
	}
	if (!all_constant || !p_to_const) {
		return p_array;
	}
	Array value;
	for (const Node *element : p_array->elements) {
		value.push_back(get_constant_value(element));
	}
	return tree._make_constant(value, p_array->line);
}

ZBScriptTree::Node *ZBScriptAnalyzer::_reduce_dictionary(DictionaryNode *p_dictionary, bool p_to_const) {
	bool all_constant = true;
	for (int i = 0; i < p_dictionary->elements.size(); ++i) {
		// The pair is a copy, so it has to be written back once both halves are folded.
		DictionaryNode::Pair pair = p_dictionary->elements[i];
		pair.key = _reduce_expression(pair.key, p_to_const);
		pair.value = _reduce_expression(pair.value, p_to_const);
		p_dictionary->elements.write[i] = pair;
		all_constant &= is_constant(pair.key) && is_constant(pair.value);
	}
	if (!all_constant || !p_to_const) {
		return p_dictionary;
	}
	Dictionary value;
	for (const DictionaryNode::Pair &pair : p_dictionary->elements) {
		// Keys are compared after folding, and a later one replaces an equal earlier one: { 1 + 1:
		// "a", 2: "b" } ends up with the single entry 2: "b".
		value[get_constant_value(pair.key)] = get_constant_value(pair.value);
	}
	return tree._make_constant(value, p_dictionary->line);
}

void ZBScriptAnalyzer::_set_folding_error(const String &p_error, const OperatorNode *p_operator) {
	tree._set_error(p_error);
	// Set after the message, so that the operator's line is what remains, whatever line _set_error
	// may have put there.
	tree.error_line = p_operator->line;
}

ZBScriptTree::Node *ZBScriptAnalyzer::_reduce_operator(OperatorNode *p_operator, bool p_to_const) {
	// The index of the last argument that didn't fold, or -1 when all did. One number serves two
	// questions: -1 means that everything is constant, and 0 that only the first argument isn't,
	// which is what a foldable call looks like.
	int last_not_constant = -1;
	for (int i = 0; i < p_operator->arguments.size(); ++i) {
		Node *argument = _reduce_expression(p_operator->arguments[i], p_to_const);
		p_operator->arguments.write[i] = argument;
		if (!is_constant(argument)) {
			last_not_constant = i;
		}
	}
	const Vector<Node *> &arguments = p_operator->arguments;
	const Operator op = p_operator->op;
	const bool all_constant = last_not_constant == -1;

	switch (op) {
		case Operator::OP_IS:
		case Operator::OP_IS_BUILTIN:
		case Operator::OP_PARENT_CALL:
		case Operator::OP_YIELD: return p_operator;
		// The callee is argument 0 and is no constant. Vector2(1, 2) gives 0 here and is tried;
		// Vector2(1, x) gives 2 and is left alone. A method call has its name as argument 1, an
		// identifier, so it stays a call too.
		case Operator::OP_CALL: return last_not_constant == 0 ? _reduce_call(p_operator) : p_operator;
		case Operator::OP_INDEX: {
			if (!all_constant) {
				return p_operator;
			}
			bool valid = false;
			const Variant value = get_constant_value(arguments[0]).get(get_constant_value(arguments[1]), &valid);
			if (valid) {
				return tree._make_constant(value, p_operator->line);
			}
			_set_folding_error("invalid index in constant expression", p_operator);
			return p_operator;
		}
		case Operator::OP_INDEX_NAMED: {
			// Argument 1 is an identifier and thus not a constant, so all_constant can't be used
			// here; only the base counts.
			if (!is_constant(arguments[0])) {
				return p_operator;
			}
			const StringName &name = static_cast<const IdentifierNode *>(arguments[1])->name;
			bool valid = false;
			const Variant value = get_constant_value(arguments[0]).get_named(name, &valid);
			if (valid) {
				return tree._make_constant(value, p_operator->line);
			}
			_set_folding_error("invalid index '" + name + "' in constant expression", p_operator);
			return p_operator;
		}
		// The arguments are condition, value if true, value if false. The chosen node itself is
		// returned: for "3 if true else 4" that is arguments[1], the 3. All three must be
		// constant, also the one that is dropped.
		case Operator::OP_TERNARY_IF: return all_constant ? arguments[get_constant_value(arguments[0]) ? 1 : 2] : p_operator;
		default: break;
	}

	// Relies on the assignment operators standing together in the enum, from OP_ASSIGN to
	// OP_ASSIGN_BIT_XOR. They are only checked, not evaluated.
	if (op >= Operator::OP_ASSIGN && op <= Operator::OP_ASSIGN_BIT_XOR) {
		const Node *target = arguments[0];
		// A target that is no operator counts as OP_INDEX to get past the last test below, so a
		// plain name is accepted, while "a + b = 1" has OP_ADD and is refused. The target is
		// already folded: "1 + 2 = x" is reported as a constant, not as an expression.
		const Operator target_op = target->type == Node::TYPE_OPERATOR ? static_cast<const OperatorNode *>(target)->op : Operator::OP_INDEX;
		if (is_constant(target)) {
			_set_folding_error("Can't assign to constant", p_operator);
		} else if (target->type == Node::TYPE_SELF) {
			_set_folding_error("Can't assign to self.", p_operator);
		} else if (target_op != Operator::OP_INDEX && target_op != Operator::OP_INDEX_NAMED) {
			_set_folding_error("Can't assign to an expression", p_operator);
		}
		return p_operator;
	}
	if (!all_constant) {
		return p_operator;
	}

	const bool is_unary = arguments.size() == 1;
	bool valid = false;
	Variant value;
	// evaluate wants two operands, so a unary operator gets nil as its second. A failure becomes
	// an error at once, since constant operands can't turn out differently when running.
	Variant::evaluate(_to_variant_operator(op), get_constant_value(arguments[0]), is_unary ? Variant() : get_constant_value(arguments[1]),
			value, valid);
	if (valid) {
		return tree._make_constant(value, p_operator->line);
	}
	_set_folding_error(is_unary ? "Invalid operand for unary operator" : "Invalid operands for operator", p_operator);
	return p_operator;
}

// A constructor, or a built-in function that always gives the same for the same arguments.
ZBScriptTree::Node *ZBScriptAnalyzer::_reduce_call(OperatorNode *p_call) {
	// Every argument after the callee must already be a constant, which _reduce_operator makes
	// sure of. The pointers collected here lead into those nodes, so the values aren't copied.
	const Node *callee = p_call->arguments[0];
	Vector<const Variant *> arguments;
	for (int i = 1; i < p_call->arguments.size(); ++i) {
		arguments.push_back(&get_constant_value(p_call->arguments[i]));
	}

	Variant value;
	Variant::CallError err;
	String place;
	if (callee->type == Node::TYPE_TYPE) {
		const Variant::Type type = static_cast<const TypeNode *>(callee)->vtype;
		value = Variant::construct(type, arguments.ptrw(), arguments.size(), err);
		place = "'" + Variant::get_type_name(type) + "' constructor";
	} else if (callee->type == Node::TYPE_BUILT_IN_FUNCTION) {
		const ZBScriptFunctions::Function function = static_cast<const BuiltInFunctionNode *>(callee)->function;
		// Other functions stay calls, to be made when running.
		if (!ZBScriptFunctions::is_constant_foldable(function)) {
			return p_call;
		}
		ZBScriptFunctions::call(function, arguments.ptrw(), arguments.size(), value, err);
		place = "'" + String(ZBScriptFunctions::get_func_name(function)) + "' intrinsic function";
	} else {
		return p_call;
	}

	switch (err.error) {
		case Variant::CallError::CALL_OK: return tree._make_constant(value, p_call->line);
		case Variant::CallError::CALL_ERROR_INVALID_ARGUMENT:
			// err.argument counts from 0 and the message from 1, so a bad first argument is
			// reported as #1.
			_set_folding_error("Invalid argument (#" + itos(err.argument + 1) + ") for " + place + ".", p_call);
			break;
		case Variant::CallError::CALL_ERROR_TOO_MANY_ARGUMENTS: _set_folding_error("Too many arguments for " + place + ".", p_call); break;
		case Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS: _set_folding_error("Too few arguments for " + place + ".", p_call); break;
		default: _set_folding_error("Invalid arguments for " + place + ".", p_call);
	}
	return p_call;
}
