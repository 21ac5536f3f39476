// The static type of every expression, from its leaves up. What can never work is an error; what only running can tell makes the line
// unsafe, and what is suspicious gives a warning.
#include "core/engine/engine.h"
#include "core/object/class_db.h"
#include "core/resources/resource_loader.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"
#include "modules/zbscript/zbscript_language.h"

using Operator = ZBScriptTree::OperatorNode::Operator;

// False for an untyped value, so a caller that has to treat "unknown" differently must test
// has_type first.
static bool is_builtin(const ZBScriptTree::DataType &p_type, Variant::Type p_builtin) {
	return p_type.has_type && p_type.kind == ZBScriptTree::DataType::BUILTIN && p_type.builtin_type == p_builtin;
}

// Functions whose result may still be an integer although their signature says otherwise.
// _reduce_function_call_type makes their result loose unless some argument is surely real.
static bool keeps_integers(ZBScriptFunctions::Function p_function) {
	switch (p_function) {
		case ZBScriptFunctions::FUNC_ABS:
		case ZBScriptFunctions::FUNC_SIGN:
		case ZBScriptFunctions::FUNC_MAXIMUM:
		case ZBScriptFunctions::FUNC_MINIMUM:
		case ZBScriptFunctions::FUNC_CLAMP: return true;
		default: return false;
	}
}

// A loose real is one that may turn out to be something else when running, such as the result of
// FUNC_ABS on an integer.
static bool is_surely_real(const ZBScriptTree::DataType &p_type) { return is_builtin(p_type, Variant::REAL) && !p_type.is_loose; }

// Each node that keeps its type is walked once: calls look at their arguments twice, and nested ones would double the work again.
ZBScriptTree::DataType ZBScriptAnalyzer::_reduce_node_type(Node *p_node) {
	// A type that is already there is taken as it is, except for array and dictionary literals:
	// theirs says nothing about whether the elements were walked, and these may still hold errors.
	const DataType known = p_node->get_datatype();
	const bool is_literal = p_node->type == Node::TYPE_ARRAY || p_node->type == Node::TYPE_DICTIONARY;
	if (p_node->is_type_reduced || (known.has_type && !is_literal)) {
		return known;
	}

	DataType result;
	// Becomes false when a helper met an error. The node then stays unmarked and counts as
	// untyped.
	bool is_known = true;
	switch (p_node->type) {
		case Node::TYPE_IDENTIFIER: is_known = _reduce_identifier(static_cast<IdentifierNode *>(p_node), result); break;
		case Node::TYPE_TYPE:
			result = DataType::make_builtin(static_cast<TypeNode *>(p_node)->vtype);
			result.is_meta_type = true;
			// Returned without being stored, as for self below: there is nothing under the node to
			// walk, so working it out again on the next visit costs little.
			return result;
		case Node::TYPE_CONSTANT: result = tree._type_from_variant(static_cast<ConstantNode *>(p_node)->value); break;
		case Node::TYPE_ARRAY:
			result = DataType::make_builtin(Variant::ARRAY);
			// The elements are walked for their own types, errors and warnings; the type of the
			// array doesn't depend on them.
			for (Node *element : static_cast<ArrayNode *>(p_node)->elements) {
				_reduce_node_type(element);
			}
			break;
		case Node::TYPE_DICTIONARY:
			result = DataType::make_builtin(Variant::DICTIONARY);
			for (const DictionaryNode::Pair &pair : static_cast<DictionaryNode *>(p_node)->elements) {
				_reduce_node_type(pair.key);
				_reduce_node_type(pair.value);
			}
			break;
		case Node::TYPE_SELF:
			result = _make_class_type(current_class);
			// The node stands for an instance, not for the class.
			result.is_meta_type = false;
			return result;
		case Node::TYPE_OPERATOR: {
			OperatorNode *operation = static_cast<OperatorNode *>(p_node);
			// Walks a row of operators from its last piece to its first, so that each finds the
			// type of its operand already stored and the calls don't nest once per operator.
			// Pieces that are done are left out, and the first error ends the loop.
			const Vector<OperatorNode *> pieces = operation->get_row_pieces([](const Node *p_next) { return p_next->is_type_reduced; });
			for (int i = pieces.size() - 1; i >= 0 && !tree.error_set; --i) {
				_reduce_node_type(pieces[i]);
			}
			is_known = !tree.error_set && _reduce_operator_type(operation, result);
			break;
		}
		case Node::TYPE_CAST: is_known = _reduce_cast_type(static_cast<CastNode *>(p_node), result); break;
		default: return result;
	}
	if (!is_known) {
		return DataType();
	}
	result = _resolve_type(result, p_node->line);
	p_node->set_datatype(result);
	// A mark of its own is needed because an untyped result is a valid outcome: has_type alone
	// can't tell it from a node that wasn't walked, which would then be walked again on each
	// visit.
	p_node->is_type_reduced = true;
	return result;
}

// These functions return false on an error.
bool ZBScriptAnalyzer::_reduce_identifier(IdentifierNode *p_identifier, DataType &r_type) {
	// Locals come first, then the function's arguments, then members and globals, so a nearer name
	// hides a farther one.
	if (p_identifier->declared_block) {
		LocalVarNode *local = p_identifier->declared_block->variables[p_identifier->name];
		r_type = local->datatype;
		// Counted here because the walk gets to an identifier at most once; with repeated walks
		// the number would be too high.
		++local->usages;
		return true;
	}
	// Stays untyped and isn't looked up, as a failed lookup would report it as undeclared.
	if (p_identifier->name == "#match_value") {
		return true;
	}
	// argument_types runs parallel to arguments, so the index found in one is used in the other.
	// Outside a function there are no arguments, and -1 leads on to members and globals.
	const int argument = current_function ? current_function->arguments.find(p_identifier->name) : -1;
	r_type = argument >= 0 ? current_function->argument_types[argument]
						   : _type_of_identifier(nullptr, p_identifier->name, p_identifier->line, false);
	return true;
}

bool ZBScriptAnalyzer::_reduce_operator_type(OperatorNode *p_operator, DataType &r_type) {
	const Vector<Node *> &arguments = p_operator->arguments;
	switch (p_operator->op) {
		case Operator::OP_CALL:
		case Operator::OP_PARENT_CALL: r_type = _reduce_function_call_type(p_operator); return true;
		case Operator::OP_YIELD: return _reduce_yield(p_operator);
		case Operator::OP_IS:
		case Operator::OP_IS_BUILTIN: return _reduce_type_test(p_operator, r_type);
		case Operator::OP_INDEX: return _reduce_subscript(p_operator, r_type);
		case Operator::OP_INDEX_NAMED: return _reduce_member_access(p_operator, r_type);
		// The result has the type that can take the other one, so with a class and its subclass it
		// is the class, whichever branch that is in. When neither can take the other, the result
		// stays untyped and there is a warning.
		case Operator::OP_TERNARY_IF: {
			const DataType true_type = _reduce_node_type(arguments[1]);
			const DataType false_type = _reduce_node_type(arguments[2]);
			// The condition adds nothing to the type, but it may hold errors or use locals, so
			// it's walked as well.
			_reduce_node_type(arguments[0]);
			if (true_type == false_type || _is_type_compatible(true_type, false_type)) {
				r_type = true_type;
			} else if (_is_type_compatible(false_type, true_type)) {
				r_type = false_type;
			} else {
				tree._add_warning(ZBScriptWarning::INCOMPATIBLE_TERNARY, p_operator->line);
			}
			// One uncertain branch is enough to make the whole uncertain, as the condition decides
			// only when running.
			r_type.is_loose = true_type.is_loose || false_type.is_loose || !false_type.has_type;
			return true;
		}
		default: break;
	}

	const Variant::Operator op = _to_variant_operator(p_operator->op);
	// Must come before the operands are evaluated by type: _to_variant_operator turns "+=" into
	// "+", so an assignment would otherwise pass for a plain sum.
	if (p_operator->op >= Operator::OP_INIT_ASSIGN && p_operator->op <= Operator::OP_ASSIGN_BIT_XOR) {
		tree._set_error("Assignment inside an expression isn't allowed (parser bug?).", p_operator->line);
		return false;
	}
	const DataType a = _reduce_node_type(arguments[0]);
	bool valid = true;
	if (arguments.size() == 1) {
		// With an untyped operand, valid stays true and the result untyped: nothing is known, so
		// nothing can be wrong. The operand's type is passed twice because _operation_result_type
		// wants two sides.
		if (a.has_type) {
			r_type = _operation_result_type(op, a, a, valid);
		}
		if (check_types && !valid) {
			tree._set_error(
					"Invalid operand type (\"" + a.to_string() + "\") to unary operator \"" + Variant::get_operator_name(op) + "\".",
					p_operator->line, p_operator->column);
			return false;
		}
		return true;
	}

	const DataType b = _reduce_node_type(arguments[1]);
	// Whether the operands fit shows only when running, so the line is unsafe and the result
	// untyped, but it's no error.
	if (!a.has_type || !b.has_type) {
		tree._mark_unsafe(p_operator->line);
		return true;
	}
	r_type = _operation_result_type(op, a, b, valid);
	if (check_types && !valid) {
		tree._set_error("Invalid operand types (\"" + a.to_string() + "\" and \"" + b.to_string() + "\") to operator \"" +
						Variant::get_operator_name(op) + "\".",
				p_operator->line, p_operator->column);
		return false;
	}
	// The fraction is lost: with integers, 7 / 2 gives 3. It's enough for one side to be real to
	// keep it, so only two integers are warned of.
	if (op == Variant::OP_DIVIDE && is_builtin(a, Variant::INT) && is_builtin(b, Variant::INT)) {
		tree._add_warning(ZBScriptWarning::INTEGER_DIVISION, p_operator->line);
	}
	return true;
}

bool ZBScriptAnalyzer::_reduce_yield(OperatorNode *p_yield) {
	// Without an object and a signal there is nothing to check. The result of a yield is untyped
	// in either form, since this method has no r_type to fill.
	if (p_yield->arguments.size() != 2) {
		return true;
	}
	const DataType object = _reduce_node_type(p_yield->arguments[0]);
	const DataType signal = _reduce_node_type(p_yield->arguments[1]);
	// Only what is surely no object is refused. Nil, plain objects and untyped values pass, since
	// what they hold shows when running.
	if (object.has_type && object.kind == DataType::BUILTIN && object.builtin_type != Variant::NIL &&
			object.builtin_type != Variant::OBJECT) {
		tree._set_error("The first argument of \"yield()\" must be an object.", p_yield->line);
		return false;
	}
	if (signal.has_type && !is_builtin(signal, Variant::STRING)) {
		tree._set_error("The second argument of \"yield()\" must be a string.", p_yield->line);
		return false;
	}
	return true;
}

// value is Type
bool ZBScriptAnalyzer::_reduce_type_test(OperatorNode *p_test, DataType &r_type) {
	const DataType value = _reduce_node_type(p_test->arguments[0]);
	DataType type = _reduce_node_type(p_test->arguments[1]);
	if (check_types && type.has_type) {
		// The right operand may also be a value instead of a type, provided that it holds a
		// script: a variable typed as Script can be tested against. That is why native classes
		// derived from Script get through without being a meta type.
		const StringName native = type.kind == DataType::NATIVE ? get_registered_name(type.native_type) : StringName();
		if (!type.is_meta_type && !(native && ClassDB::is_parent_class(native, "Script"))) {
			tree._set_error("Invalid \"is\" test: the right operand isn't a type (neither a native type nor a script).", p_test->line);
			return false;
		}
		// What is compared from here on is instances with instances, so the mark of the type
		// itself has to go.
		type.is_meta_type = false;
		// One direction is enough. A value typed as Node may well be a Sprite, and a Sprite is
		// surely a Node, so both tests make sense; an integer can't ever be a Node, and that is an
		// error.
		if (!_is_type_compatible(type, value) && !_is_type_compatible(value, type)) {
			const char *relation = p_test->op == Operator::OP_IS ? "\" will never be an instance of \"" : "\" will never be of type \"";
			tree._set_error("A value of type \"" + value.to_string() + relation + type.to_string() + "\".", p_test->line);
			return false;
		}
	}
	r_type = DataType::make_builtin(Variant::BOOL);
	r_type.is_constant = true;
	return true;
}

// Which index types a built-in value takes; those that are not listed take any.
static bool is_index_accepted(Variant::Type p_base, Variant::Type p_index) {
	// Integers and reals are both good for sequences, vectors and matrices, but a color takes no
	// real. Types without an entry, such as bool, pass here and are refused later through
	// get_element_type.
	const bool is_number = p_index == Variant::INT || p_index == Variant::REAL;
	switch (p_base) {
		case Variant::STRING:
		case Variant::ARRAY:
		case Variant::POOL_BYTE_ARRAY:
		case Variant::POOL_INT_ARRAY:
		case Variant::POOL_REAL_ARRAY:
		case Variant::POOL_STRING_ARRAY:
		case Variant::POOL_VECTOR2_ARRAY:
		case Variant::POOL_VECTOR3_ARRAY:
		case Variant::POOL_COLOR_ARRAY: return is_number;
		case Variant::VECTOR2:
		case Variant::VECTOR3:
		case Variant::TRANSFORM2D:
		case Variant::BASIS:
		case Variant::TRANSFORM: return is_number || p_index == Variant::STRING;
		case Variant::RECT2:
		case Variant::PLANE:
		case Variant::QUAT:
		case Variant::AABB:
		case Variant::OBJECT: return p_index == Variant::STRING;
		case Variant::COLOR: return p_index == Variant::INT || p_index == Variant::STRING;
		default: return true;
	}
}

// What a built-in value holds: nil when that depends on the index, VARIANT_MAX when it holds nothing.
static Variant::Type get_element_type(Variant::Type p_base) {
	// The default gives nil for types such as dictionaries, arrays and transforms, whose parts
	// differ in type. _reduce_subscript leaves the result untyped then, and makes an error of
	// VARIANT_MAX.
	switch (p_base) {
		case Variant::NIL:
		case Variant::BOOL:
		case Variant::INT:
		case Variant::REAL:
		case Variant::NODE_PATH:
		case Variant::_RID: return Variant::VARIANT_MAX;
		case Variant::STRING:
		case Variant::POOL_STRING_ARRAY: return Variant::STRING;
		case Variant::VECTOR2:
		case Variant::VECTOR3:
		case Variant::QUAT:
		case Variant::POOL_REAL_ARRAY: return Variant::REAL;
		case Variant::RECT2:
		case Variant::TRANSFORM2D:
		case Variant::POOL_VECTOR2_ARRAY: return Variant::VECTOR2;
		case Variant::AABB:
		case Variant::BASIS:
		case Variant::POOL_VECTOR3_ARRAY: return Variant::VECTOR3;
		case Variant::POOL_BYTE_ARRAY:
		case Variant::POOL_INT_ARRAY: return Variant::INT;
		case Variant::POOL_COLOR_ARRAY: return Variant::COLOR;
		default: return Variant::NIL;
	}
}

static Variant make_default(Variant::Type p_type) {
	// Gives a value that can be asked which members and methods its type has. It's built without
	// arguments, so strings and arrays come out empty and can't be asked for an element.
	Variant::CallError err;
	return Variant::construct(p_type, nullptr, 0, err);
}

bool ZBScriptAnalyzer::_reduce_subscript(OperatorNode *p_subscript, DataType &r_type) {
	Node *index_node = p_subscript->arguments[1];
	const Variant *constant = index_node->type == Node::TYPE_CONSTANT ? &static_cast<ConstantNode *>(index_node)->value : nullptr;
	// The node itself is rewritten, so whatever reads the tree afterwards sees a named access too.
	// The operator and argument 1 must change together, because _reduce_member_access casts that
	// argument to an identifier without a check.
	if (constant && constant->get_type() == Variant::STRING) {
		// a["b"] is a.b.
		IdentifierNode *name = tree._make_identifier(*constant, p_subscript->line);
		name->datatype = index_node->get_datatype();
		p_subscript->op = Operator::OP_INDEX_NAMED;
		p_subscript->arguments.write[1] = name;
		return _reduce_member_access(p_subscript, r_type);
	}
	// Both sides are walked before anything is decided, so errors inside the index are found even
	// when the base is untyped.
	const DataType base = _reduce_node_type(p_subscript->arguments[0]);
	const DataType index = _reduce_node_type(index_node);
	if (!base.has_type) {
		tree._mark_unsafe(p_subscript->line);
		return true;
	}
	if (!check_types) {
		return true;
	}
	// Objects are indexed by property name. Which property a string names is known only when
	// running, so the result stays untyped. While completing code the index may be half written,
	// and the error is left out.
	if (base.kind != DataType::BUILTIN) {
		if (index.has_type && !tree.for_completion && !is_builtin(index, Variant::STRING)) {
			tree._set_error("Only strings can be used as an index in the base type \"" + base.to_string() + "\".", p_subscript->line);
			return false;
		}
		return true;
	}

	const Variant::Type base_type = base.builtin_type;
	if (index.has_type) {
		// An index that is an object can only be a dictionary key.
		const bool is_accepted =
				index.kind == DataType::BUILTIN ? is_index_accepted(base_type, index.builtin_type) : base_type == Variant::DICTIONARY;
		if (!is_accepted) {
			tree._set_error("Invalid index type (" + index.to_string() + ") for base \"" + base.to_string() + "\".", p_subscript->line);
			return false;
		}
		if (!constant) {
			// The type fits, but whether there is such an element depends on the value.
			tree._mark_unsafe(p_subscript->line);
		} else if (base_type != Variant::STRING && base_type != Variant::DICTIONARY && base_type < Variant::ARRAY) {
			// The index is tried on a default value: for a Vector2, [1] gives a real, so the
			// result is real, and [5] fails and is an error. This needs types whose parts are
			// there from the start. Strings, dictionaries, arrays and all types after them in the
			// enum are left out, as an empty value would refuse even [0].
			bool valid = false;
			const Variant element = make_default(base_type).get(*constant, &valid);
			if (!valid) {
				tree._set_error("Can't get index \"" + String(*constant) + "\" on base \"" + base.to_string() + "\".", p_subscript->line);
				return false;
			}
			r_type = tree._type_from_variant(element);
			// The type was taken from a sample value; the element of a variable is no constant.
			r_type.is_constant = false;
		}
	}
	// Reached without a type when the index wasn't constant or untyped, or the base is one that
	// can't be tried. The type of the elements then follows from the base alone: any index into a
	// POOL_INT_ARRAY gives an integer.
	if (!r_type.has_type) {
		const Variant::Type element = get_element_type(base_type);
		if (element == Variant::VARIANT_MAX) {
			tree._set_error("Can't index on a value of type \"" + base.to_string() + "\".", p_subscript->line);
			return false;
		}
		if (element != Variant::NIL) {
			r_type = DataType::make_builtin(element);
		}
	}
	return true;
}

bool ZBScriptAnalyzer::_reduce_member_access(OperatorNode *p_access, DataType &r_type) {
	const DataType base = _reduce_node_type(p_access->arguments[0]);
	// Argument 1 must be an identifier, which _reduce_subscript provides for when it comes from
	// there.
	const StringName name = static_cast<const IdentifierNode *>(p_access->arguments[1])->name;
	if (!base.has_type) {
		tree._mark_unsafe(p_access->line);
	} else if (check_types && base.kind == DataType::BUILTIN) {
		// A dictionary may have any name as a key, so there is nothing to check and the result is
		// untyped.
		if (base.builtin_type != Variant::NIL && base.builtin_type != Variant::DICTIONARY) {
			bool valid = false;
			// What a built-in type has is the same for all its values, so a default one can
			// answer: x on a Vector2 gives a real, and an unknown name is an error.
			const Variant member = make_default(base.builtin_type).get_named(name, &valid);
			if (!valid) {
				tree._set_error("Can't get index \"" + name + "\" on base \"" + base.to_string() + "\".", p_access->line);
				return false;
			}
			r_type = tree._type_from_variant(member);
			r_type.is_constant = false;
		}
	} else {
		// The last argument says that this is a member: a name that isn't found comes back untyped
		// and without an error, as the object may be of a derived class that has it. Only a
		// warning is given, and none when the lookup itself has failed.
		r_type = _type_of_identifier(&base, name, p_access->line, true);
		if (!r_type.has_type && !tree.error_set) {
			tree._mark_unsafe(p_access->line);
			tree._add_warning(ZBScriptWarning::UNSAFE_PROPERTY_ACCESS, p_access->line, { name, base.to_string() });
		}
	}
	// Also false when the base has failed, as its error shows only in tree.error_set.
	return !tree.error_set;
}

bool ZBScriptAnalyzer::_reduce_cast_type(CastNode *p_cast, DataType &r_type) {
	const DataType source = _reduce_node_type(p_cast->source_node);
	const DataType target = _resolve_type(p_cast->cast_type, p_cast->line);
	// The resolved type replaces the written one in the node, so later users of the cast needn't
	// resolve it again.
	p_cast->cast_type = target;
	// Only the running value can decide whether the cast works, hence a warning and no error.
	if (!source.has_type) {
		tree._add_warning(ZBScriptWarning::UNSAFE_CAST, p_cast->line, { target.to_string() });
		tree._mark_unsafe(p_cast->line);
	} else if (check_types) {
		bool is_possible;
		// Built-in types are converted into each other, while objects keep their class and are
		// only looked at as another one. So a mix of the two is impossible, and for classes a cast
		// up or down is fine.
		if (target.kind == DataType::BUILTIN) {
			is_possible = source.kind == DataType::BUILTIN && Variant::can_convert(source.builtin_type, target.builtin_type);
		} else {
			is_possible = source.kind != DataType::BUILTIN && (_is_type_compatible(target, source) || _is_type_compatible(source, target));
		}
		if (!is_possible) {
			tree._set_error(
					"Invalid cast. Cannot convert from \"" + source.to_string() + "\" to \"" + target.to_string() + "\".", p_cast->line);
			return false;
		}
	}
	// The result has the target's type whatever the source was, which is how a cast gives a type
	// to an untyped value.
	r_type = target;
	return true;
}

// OP_MAX for what is no operation on values. Assignments map to what they compute.
Variant::Operator ZBScriptAnalyzer::_to_variant_operator(OperatorNode::Operator p_op) {
	// The compound assignments share a case with their operator, so that "a += b" can be checked
	// as "a + b".
	switch (p_op) {
		case Operator::OP_NEG: return Variant::OP_NEGATE;
		case Operator::OP_POS: return Variant::OP_POSITIVE;
		case Operator::OP_NOT: return Variant::OP_NOT;
		case Operator::OP_BIT_INVERT: return Variant::OP_BIT_NEGATE;
		case Operator::OP_IN: return Variant::OP_IN;
		case Operator::OP_EQUAL: return Variant::OP_EQUAL;
		case Operator::OP_NOT_EQUAL: return Variant::OP_NOT_EQUAL;
		case Operator::OP_LESS: return Variant::OP_LESS;
		case Operator::OP_LESS_EQUAL: return Variant::OP_LESS_EQUAL;
		case Operator::OP_GREATER: return Variant::OP_GREATER;
		case Operator::OP_GREATER_EQUAL: return Variant::OP_GREATER_EQUAL;
		case Operator::OP_AND: return Variant::OP_AND;
		case Operator::OP_OR: return Variant::OP_OR;
		case Operator::OP_ADD:
		case Operator::OP_ASSIGN_ADD: return Variant::OP_ADD;
		case Operator::OP_SUB:
		case Operator::OP_ASSIGN_SUB: return Variant::OP_SUBTRACT;
		case Operator::OP_MUL:
		case Operator::OP_ASSIGN_MUL: return Variant::OP_MULTIPLY;
		case Operator::OP_DIV:
		case Operator::OP_ASSIGN_DIV: return Variant::OP_DIVIDE;
		case Operator::OP_MOD:
		case Operator::OP_ASSIGN_MOD: return Variant::OP_MODULE;
		case Operator::OP_SHIFT_LEFT:
		case Operator::OP_ASSIGN_SHIFT_LEFT: return Variant::OP_SHIFT_LEFT;
		case Operator::OP_SHIFT_RIGHT:
		case Operator::OP_ASSIGN_SHIFT_RIGHT: return Variant::OP_SHIFT_RIGHT;
		case Operator::OP_BIT_AND:
		case Operator::OP_ASSIGN_BIT_AND: return Variant::OP_BIT_AND;
		case Operator::OP_BIT_OR:
		case Operator::OP_ASSIGN_BIT_OR: return Variant::OP_BIT_OR;
		case Operator::OP_BIT_XOR:
		case Operator::OP_ASSIGN_BIT_XOR: return Variant::OP_BIT_XOR;
		// A plain OP_ASSIGN ends here as well, as do calls, indexing and type tests. They have no
		// operation to evaluate, so callers deal with them before they use the result.
		default: return Variant::OP_MAX;
	}
}

// A value of the type, but never 0: it may end up as a divisor.
static Variant make_sample(const ZBScriptTree::DataType &p_type) {
	// One empty object stands for every class, so results are found without creating an instance
	// of the class in question.
	if (p_type.kind != ZBScriptTree::DataType::BUILTIN || p_type.builtin_type == Variant::OBJECT) {
		return Ref<Reference>(memnew(Reference));
	}
	switch (p_type.builtin_type) {
		// With the default 0, a division of two integers would fail and look as if the types
		// didn't fit.
		case Variant::INT: return 1;
		case Variant::REAL: return 1.0;
		default: return make_default(p_type.builtin_type);
	}
}

// The type of a result is found by trying: there is no table of what the operators give.
ZBScriptTree::DataType ZBScriptAnalyzer::_operation_result_type(
		Variant::Operator p_operator, const DataType &p_left, const DataType &p_right, bool &r_ok) const {
	r_ok = true;
	// Unknown isn't wrong: r_ok stays true, so callers report nothing and carry on with an untyped
	// result.
	if (!p_left.has_type || !p_right.has_type) {
		return DataType();
	}
	Variant left = make_sample(p_left);
	const Variant right = make_sample(p_right);
	// "%s" % 1 works, while an empty string has no place for the 1 and would fail. An array on the
	// right is empty here and brings no values, so the left side has to stay empty too.
	if (left.get_type() == Variant::STRING && right.get_type() != Variant::ARRAY) {
		// So that "%" has a place for the value.
		left = "%s";
	}
	Variant result;
	Variant::evaluate(p_operator, left, right, result, r_ok);
	if (!r_ok) {
		return DataType();
	}
	// The type is read off the result: an integer plus a real is tried as 1 + 1.0, which gives
	// 2.0, so the sum is real; a comparison gives a bool.
	DataType type = tree._type_from_variant(result);
	// Uncertainty is handed on until a sure real settles it. If y may be an integer although it is
	// typed as a loose real, then y + 1 is loose as well, but y + 0.5 is real in any case.
	type.is_loose = result.get_type() == Variant::REAL && (p_left.is_loose || p_right.is_loose) && !is_surely_real(p_left) &&
			!is_surely_real(p_right);
	return type;
}

// The type of a name in an expression, or of a member when there is a base. An untyped result marks the line unsafe or, for members,
// leaves that to the caller.
ZBScriptTree::DataType ZBScriptAnalyzer::_type_of_identifier(
		const DataType *p_base, const StringName &p_name, int p_line, bool p_indexing) {
	if (p_base && !p_base->has_type) {
		return DataType();
	}
	DataType base;
	if (p_base) {
		base = *p_base;
	} else {
		// A bare name is looked up as a member of the current instance.
		base = _make_class_type(current_class);
		base.is_meta_type = false;
	}
	DataType member;
	bool is_constant = false;
	if (_get_member_type(base, p_name, member, &is_constant)) {
		// A static function has no instance, so of the bare names that are members it can use only
		// constants. With a base, the instance is given and this doesn't apply.
		if (!p_base && current_function && current_function->is_static && !is_constant) {
			tree._set_error("Can't access member variable (\"" + p_name + "\") from a static function.", p_line);
			return DataType();
		}
		return member;
	}
	if (p_indexing) {
		return DataType();
	}
	if (!p_base) {
		DataType global;
		// An error during the search, such as a script that can't be loaded, is kept. Going on
		// would report the name as undeclared instead.
		if (_find_global_type(p_name, p_line, global) || tree.error_set) {
			return global;
		}
		tree._set_error("The identifier \"" + p_name + "\" isn't declared in the current scope.", p_line);
	}
	Signature signature;
	// The lookup gets a copy, so that base still holds the type that the warning names.
	DataType visited = base;
	if (_get_function_signature(visited, p_name, signature)) {
		tree._add_warning(ZBScriptWarning::FUNCTION_USED_AS_PROPERTY, p_line, { p_name, base.to_string() });
	}
	tree._mark_unsafe(p_line);
	return DataType();
}

// Everything that a bare name can stand for besides locals and members. False when there is nothing, or on an error.
bool ZBScriptAnalyzer::_find_global_type(const StringName &p_name, int p_line, DataType &r_type) {
	// The order decides who wins when a name is used twice: native classes, then the classes
	// around the code, global script classes, the language's globals and at last autoloads.
	if (get_registered_name(p_name)) {
		const Engine *engine = Engine::get_singleton();
		r_type.kind = DataType::NATIVE;
		r_type.native_type = p_name;
		r_type.has_type = true;
		r_type.is_constant = true;
		// The name of a singleton stands for its one object, and that of any other native class
		// for the class itself: Input is an instance, Node a type. Some singletons are registered
		// with a leading underscore, so both spellings are tried.
		r_type.is_meta_type = !engine->has_singleton(p_name) && !engine->has_singleton("_" + p_name);
		return true;
	}
	// Goes from the current class outwards, so an inner constant or subclass hides one of the same
	// name farther out.
	for (ClassNode *scope = current_class; scope; scope = scope->owner) {
		if (scope->name == p_name) {
			r_type = _make_class_type(scope);
			return true;
		}
		if (const auto *constant = scope->constant_expressions.find(p_name)) {
			r_type = constant->value().type;
			return true;
		}
		if (ClassNode *subclass = _find_subclass(scope, p_name)) {
			r_type = _make_class_type(subclass);
			return true;
		}
	}

	// The result is that of set_script. When it is false without an error, the name counts as not
	// found.
	const auto set_script = [&](const Ref<Script> &p_script, bool p_is_meta) {
		r_type.has_type = true;
		r_type.is_constant = true;
		r_type.is_meta_type = p_is_meta;
		return r_type.set_script(p_script);
	};
	// Only scripts of this class are judged; a script in another language passes even if it isn't
	// valid.
	const auto is_broken = [](const Ref<Script> &p_script) { return Object::cast_to<QNRScript>(p_script.ptr()) && !p_script->is_valid(); };
	if (ScriptServer::is_global_class(p_name)) {
		const Ref<Script> script = ResourceLoader::load(ScriptServer::get_global_class_path(p_name));
		if (script.is_null()) {
			tree._set_error("The class \"" + p_name + "\" was found in global scope, but its script couldn't be loaded.");
			return false;
		}
		if (is_broken(script)) {
			tree._set_error("The class \"" + p_name + "\" couldn't be fully loaded (script error or cyclic dependency).");
			return false;
		}
		// A global class name stands for the class, so that new can be called on it. An autoload,
		// at the end, goes through the same function as an instance.
		return set_script(script, true);
	}

	ZBScriptLanguage *language = ZBScriptLanguage::get_singleton();
	if (const auto *global = language->get_global_map().find(p_name)) {
		// The map holds only positions; the values are in the array.
		r_type = tree._type_from_variant(language->get_global_array()[global->value()]);
		return true;
	}
	if (const auto *global = language->get_named_globals_map().find(p_name)) {
		r_type = tree._type_from_variant(global->value());
		return true;
	}
	const String autoload_path = _get_autoload_path(p_name);
	const Ref<Script> script = autoload_path.empty() ? Ref<Resource>() : ResourceLoader::load(autoload_path);
	if (script.is_null()) {
		// No error is set here: the caller reports the name as undeclared, and does so with the
		// line.
		return false;
	}
	if (is_broken(script)) {
		tree._set_error("Couldn't fully load the singleton script \"" + p_name + "\" (possible cyclic reference or parse error).", p_line);
		return false;
	}
	return set_script(script, false);
}

String ZBScriptAnalyzer::_call_target_name(const OperatorNode *p_call) const {
	const Node *callee = p_call->arguments[0];
	if (callee->type == Node::TYPE_BUILT_IN_FUNCTION) {
		return ZBScriptFunctions::get_func_name(static_cast<const BuiltInFunctionNode *>(callee)->function);
	}
	if (callee->type == Node::TYPE_TYPE) {
		return Variant::get_type_name(static_cast<const TypeNode *>(callee)->vtype);
	}
	// A parent call starts with the name, other calls with the base and then the name. The size is
	// checked because a value may also come from an operator with one operand; the result is then
	// an empty string.
	const int name = p_call->op == Operator::OP_PARENT_CALL ? 0 : 1;
	if (name < p_call->arguments.size() && p_call->arguments[name]->type == Node::TYPE_IDENTIFIER) {
		return static_cast<const IdentifierNode *>(p_call->arguments[name])->name;
	}
	return String();
}

// Warns when a value comes from a function that may yield: the receiver could get a function state.
void ZBScriptAnalyzer::_warn_of_yield(const DataType &p_type, const Node *p_value, int p_line) {
	if (p_type.may_yield && p_value->type == Node::TYPE_OPERATOR) {
		tree._add_warning(ZBScriptWarning::FUNCTION_MAY_YIELD, p_line, { _call_target_name(static_cast<const OperatorNode *>(p_value)) });
	}
}

ZBScriptTree::DataType ZBScriptAnalyzer::_reduce_function_call_type(OperatorNode *p_call) {
	// Where the arguments start depends on the kind of call: after the type or built-in function
	// (1), after the name of a parent call (1), or after base and name (2).
	const Vector<Node *> &operands = p_call->arguments;
	if (operands[0]->type == Node::TYPE_TYPE) {
		return _reduce_constructor_call(p_call);
	}
	Signature signature;
	String name;
	int first_argument;
	if (operands[0]->type == Node::TYPE_BUILT_IN_FUNCTION) {
		const MethodInfo info = ZBScriptFunctions::get_info(static_cast<const BuiltInFunctionNode *>(operands[0])->function);
		_set_signature(info, signature);
		name = info.name;
		first_argument = 1;
	} else {
		const int name_index = p_call->op == Operator::OP_PARENT_CALL ? 0 : 1;
		name = static_cast<const IdentifierNode *>(operands[name_index])->name;
		first_argument = name_index + 1;
	}
	bool has_real = false;
	// All arguments are walked before the function is looked for, so their errors and warnings
	// appear even when it is unknown.
	for (int i = first_argument; i < operands.size(); ++i) {
		has_real |= is_surely_real(_reduce_node_type(operands[i]));
	}
	if (operands[0]->type == Node::TYPE_BUILT_IN_FUNCTION) {
		signature.return_type.is_loose = !has_real && keeps_integers(static_cast<const BuiltInFunctionNode *>(operands[0])->function);
	} else if (!_find_method(p_call, name, signature)) {
		return DataType();
	}
	// Without type checks the arguments aren't compared, not even their number.
	return check_types ? _check_call_arguments(p_call, name, first_argument, signature) : signature.return_type;
}

ZBScriptTree::DataType ZBScriptAnalyzer::_reduce_constructor_call(OperatorNode *p_call) {
	const Variant::Type type = static_cast<const TypeNode *>(p_call->arguments[0])->vtype;
	const String type_name = Variant::get_type_name(type);
	const int count = p_call->arguments.size() - 1;
	Vector<DataType> given;
	for (int i = 0; i < count; ++i) {
		given.push_back(_reduce_node_type(p_call->arguments[i + 1]));
	}
	// After an error an argument looks untyped, and the shortcut below would take that for a value
	// that fits.
	if (tree.error_set) {
		return DataType();
	}
	// One untyped argument is taken as a conversion that is decided when running, but the type of
	// the result is sure already.
	if (count == 1 && (!given[0].has_type || is_builtin(given[0], type))) {
		return DataType::make_builtin(type);
	}

	List<MethodInfo> constructors;
	Variant::get_constructor_list(type, &constructors);
	for (const MethodInfo &constructor : constructors) {
		// A constructor with 3 parameters, 1 of them with a default, takes 2 or 3 arguments.
		// Passing this test also means that the loop below has a parameter for each argument and
		// doesn't run off the list.
		if (constructor.args.size() - constructor.default_args.size() > count || constructor.args.size() < count) {
			continue;
		}
		bool is_match = true;
		const List<PropertyInfo>::Element *expected = constructor.args.front();
		for (int i = 0; i < count && is_match; ++i, expected = expected->next()) {
			const DataType parameter = _type_from_property(expected->get());
			is_match = _is_type_compatible(parameter, given[i], true);
			if (!is_match) {
				break;
			}
			if (is_builtin(parameter, Variant::INT) && is_builtin(given[i], Variant::REAL)) {
				tree._add_warning(ZBScriptWarning::NARROWING_CONVERSION, p_call->line, { type_name });
			}
			_warn_of_yield(given[i], p_call->arguments[i + 1], p_call->line);
		}
		// The first constructor that fits wins, so the order of the list matters when several do.
		if (is_match) {
			return _type_from_property(constructor.return_value, false);
		}
	}
	if (check_types) {
		String types;
		for (int i = 0; i < count; ++i) {
			types += (i ? ", " : "") + given[i].to_string();
		}
		tree._set_error("No constructor of '" + type_name + "' matches the signature '" + type_name + "(" + types + ")'.", p_call->line,
				p_call->column);
	}
	return DataType();
}

// Finds the function that a call by name calls; `new` leads to `_init`. False when that is unknown, or on an error.
bool ZBScriptAnalyzer::_find_method(OperatorNode *p_call, String &r_name, Signature &r_signature) {
	// Fills in the signature that _check_call_arguments compares with. When the result is false
	// without an error, the call is left untyped and its arguments unchecked.
	const Vector<Node *> &operands = p_call->arguments;
	const bool is_self = operands[0]->type == Node::TYPE_SELF;
	// A parent call has no base among its operands; operand 0 is the name there.
	const DataType base = p_call->op == Operator::OP_PARENT_CALL ? current_class->base_type : _reduce_node_type(operands[0]);
	if (!base.has_type || is_builtin(base, Variant::NIL)) {
		tree._mark_unsafe(p_call->line);
		return false;
	}

	if (base.kind == DataType::BUILTIN) {
		if (check_types) {
			// Built-in types can't be extended, so a method that a default value lacks is an
			// error, not just unsafe.
			if (!make_default(base.builtin_type).has_method(r_name)) {
				tree._set_error("The method \"" + r_name + "\" isn't declared on base \"" + base.to_string() + "\".", p_call->line);
				return false;
			}
			r_signature.default_count = Variant::get_method_default_arguments(base.builtin_type, r_name).size();
			for (const Variant::Type type : Variant::get_method_argument_types(base.builtin_type, r_name)) {
				r_signature.arguments.push_back(type == Variant::NIL ? DataType() : DataType::make_builtin(type));
			}
		}
		// A method without a result and one that may return anything both report nil; returns
		// tells them apart. The first has the known type nil, the second is untyped.
		bool returns = false;
		r_signature.return_type = DataType::make_builtin(Variant::get_method_return_type(base.builtin_type, r_name, &returns));
		// A result of type nil can be anything.
		r_signature.return_type.has_type = !returns || r_signature.return_type.builtin_type != Variant::NIL;
		return true;
	}

	const StringName name = r_name;
	// Only on a class does new construct; on an instance it is a name like any other.
	const bool is_construction = name == "new" && base.is_meta_type;
	DataType visited = base;
	if (is_construction) {
		visited.is_meta_type = false;
		r_name = "_init";
		// The result is ignored on purpose: without an _init the signature stays empty, which
		// allows new() and makes any argument one too many. What _init returns doesn't matter
		// either, the call gives an instance of the class.
		_get_function_signature(visited, r_name, r_signature);
		r_signature.return_type = base;
		r_signature.return_type.is_meta_type = false;
	} else if (is_self && name == "get_script") {
		r_signature.return_type.kind = DataType::CLASS;
		r_signature.return_type.class_type = static_cast<ClassNode *>(tree.head);
		r_signature.return_type.is_meta_type = true;
	} else if (!_get_function_signature(visited, name, r_signature)) {
		// The current class is known, so a missing method is an error there. On another base the
		// value may be of a derived class that has it, which leaves a warning and an unsafe line.
		if (is_self) {
			tree._set_error("The method \"" + r_name + "\" isn't declared in the current class.", p_call->line);
			return false;
		}
		DataType member;
		// A member of that name may hold something callable or be a mix-up, so a second warning
		// says what the name really is.
		if (_get_member_type(base, name, member)) {
			tree._add_warning(member.is_constant ? ZBScriptWarning::CONSTANT_USED_AS_FUNCTION : ZBScriptWarning::PROPERTY_USED_AS_FUNCTION,
					p_call->line, { r_name, base.to_string() });
		}
		tree._add_warning(ZBScriptWarning::UNSAFE_METHOD_ACCESS, p_call->line, { r_name, base.to_string() });
		tree._mark_unsafe(p_call->line);
		return false;
	}

	if (!r_signature.is_static) {
		// A static function has no instance to call on. The check is skipped during completion, so
		// that such code still gets its types.
		if (is_self && current_function && current_function->is_static && !tree.for_completion) {
			tree._set_error("Can't call non-static function from a static function.", p_call->line);
			return false;
		}
		if (check_types && base.is_meta_type && !is_construction) {
			tree._set_error("Non-static function \"" + r_name + "\" can only be called from an instance.", p_call->line);
			return false;
		}
	}
	// Operand 2 is the first argument of the call, the signal's name. It can be matched only when
	// it's a constant.
	if (is_self && name == "emit_signal" && operands.size() > 2 && operands[2]->type == Node::TYPE_CONSTANT) {
		_count_emission(static_cast<const ConstantNode *>(operands[2])->value, r_signature);
	}
	return true;
}

// What follows a signal's name in a call of emit_signal goes to the signal's own arguments.
void ZBScriptAnalyzer::_count_emission(const Variant &p_signal, Signature &r_signature) {
	// A name that isn't a string becomes empty and matches no declared signal.
	const String name = p_signal.get_type() == Variant::STRING ? String(p_signal) : String();
	for (int i = 0; i < current_class->signals.size(); ++i) {
		ClassNode::Signal &signal = current_class->signals.write[i];
		if (signal.name == name) {
			++signal.emissions;
			// With a signal hit(damage), emit_signal("hit", 5) is checked against the signal's
			// name and damage. Leaving out the 5 then gives too few arguments, and a wrong type is
			// found as in any other call.
			for (const Pair<StringName, DataType> &argument : signal.arguments) {
				r_signature.arguments.push_back(argument.second);
			}
			return;
		}
	}
}

ZBScriptTree::DataType ZBScriptAnalyzer::_check_call_arguments(
		OperatorNode *p_call, const String &p_name, int p_first_argument, const Signature &p_signature) {
	const int given_count = p_call->arguments.size() - p_first_argument;
	const int expected_count = p_signature.arguments.size();
	// With 3 parameters, 1 of them with a default, a call needs at least 2 arguments and takes at
	// most 3; a vararg function has no upper limit.
	const int required_count = expected_count - p_signature.default_count;
	if (given_count < required_count) {
		tree._set_error("Too few arguments for \"" + p_name + "()\" call. Expected at least " + itos(required_count) + ".", p_call->line);
		return p_signature.return_type;
	}
	if (given_count > expected_count && !p_signature.is_vararg) {
		tree._set_error("Too many arguments for \"" + p_name + "()\" call. Expected at most " + itos(expected_count) + ".", p_call->line);
		return p_signature.return_type;
	}
	for (int i = 0; i < given_count; ++i) {
		Node *argument = p_call->arguments[p_first_argument + i];
		// The second look at each argument; the type stored by the first one is returned, so
		// nothing is counted or warned of twice.
		const DataType given = _reduce_node_type(argument);
		if (!given.has_type) {
			tree._mark_unsafe(p_call->line);
			_warn_of_yield(given, argument, p_call->line);
			continue;
		}
		// What goes beyond the declared parameters of a vararg function can have any type.
		if (i >= expected_count) {
			continue;
		}
		const DataType expected = _resolve_type(p_signature.arguments[i], p_call->line);
		// Three outcomes: the value fits, if need be by conversion, and a real given for an
		// integer brings a warning; or it is of a wider type, like a Node for a Sprite, and may
		// fit when running, so the line is unsafe; or it can't fit, which is an error.
		if (_is_type_compatible(expected, given, true)) {
			if (is_builtin(expected, Variant::INT) && is_builtin(given, Variant::REAL)) {
				tree._add_warning(ZBScriptWarning::NARROWING_CONVERSION, p_call->line, { p_name });
			}
		} else if (_is_type_compatible(given, expected)) {
			tree._mark_unsafe(p_call->line);
		} else {
			tree._set_error("At \"" + p_name + "()\" call, argument " + itos(i + 1) + ". The passed argument's type (" + given.to_string() +
							") doesn't match the function's expected argument type (" + expected.to_string() + ").",
					p_call->line);
			return DataType();
		}
	}
	return p_signature.return_type;
}
