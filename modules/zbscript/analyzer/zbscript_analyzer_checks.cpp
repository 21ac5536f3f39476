// The two passes over a parsed file: first everything that classes declare, so that bodies can rely on it, then the bodies.
#include "core/object/class_db.h"
#include "core/object/core_string_names.h"
#include "modules/zbscript/analyzer/zbscript_analyzer.h"

using Operator = ZBScriptTree::OperatorNode::Operator;

// "void" and "null" are the same type here: a known type that is the built-in NIL. An unknown type
// has `has_type` unset and is not void.
static bool is_void(const ZBScriptTree::DataType &p_type) {
	return p_type.has_type && p_type.kind == ZBScriptTree::DataType::BUILTIN && p_type.builtin_type == Variant::NIL;
}

// False for unknown types too, so a function without a declared type is never held to return
// something.
static bool returns_value(const ZBScriptTree::DataType &p_type) { return p_type.has_type && !is_void(p_type); }

static bool is_call(const ZBScriptTree::Node *p_node) {
	if (p_node->type != ZBScriptTree::Node::TYPE_OPERATOR) {
		return false;
	}
	const Operator op = static_cast<const ZBScriptTree::OperatorNode *>(p_node)->op;
	return op == Operator::OP_CALL || op == Operator::OP_PARENT_CALL;
}

// A call that turns the value into a built-in type when running.
ZBScriptTree::OperatorNode *ZBScriptAnalyzer::_make_conversion(Node *p_value, Variant::Type p_type, int p_line) {
	// Builds the tree of a call with two arguments, the value and the number of the wanted type.
	// The result type is written down at once, so that later checks see the converted type.
	BuiltInFunctionNode *function = tree.alloc_node<BuiltInFunctionNode>();
	function->line = p_line;
	function->function = ZBScriptFunctions::FUNC_CONVERT;
	OperatorNode *conversion =
			tree._make_operator(Operator::OP_CALL, { function, p_value, tree._make_constant(int(p_type), p_line) }, p_line);
	conversion->datatype = DataType::make_builtin(p_type);
	return conversion;
}

// Whether a value fits where `p_type` is declared; `r_value` is replaced where it must be converted. On an error `p_error` is put
// around the two types.
bool ZBScriptAnalyzer::_fit_value(const DataType &p_type, const DataType &p_value_type, int p_line, const char *p_error, Node *&r_value) {
	// The order decides the outcome. A value that fits as it is stays untouched, a wider one is
	// left to running, and only then is a conversion considered. With `var a: int = 2.5` the first
	// two tests fail, the third allows the conversion, and the value is wrapped in a call.
	if (_is_type_compatible(p_type, p_value_type)) {
		return true;
	}
	if (_is_type_compatible(p_value_type, p_type)) {
		// The value's type is the wider one: only running can tell.
		tree._mark_unsafe(p_line);
		return true;
	}
	if (p_type.kind != DataType::BUILTIN || !_is_type_compatible(p_type, p_value_type, true)) {
		tree._set_error(vformat(p_error, p_value_type.to_string(), p_type.to_string()), p_line);
		return false;
	}
	// Callers that need to know whether this happened compare the node before and after.
	r_value = _make_conversion(r_value, p_type.builtin_type, p_line);
	return true;
}

// The type of a declaration with ":=".
bool ZBScriptAnalyzer::_infer_type(const DataType &p_value_type, int p_line, DataType &r_type) {
	if (!p_value_type.has_type) {
		tree._set_error("The assigned value doesn't have a set type; the variable type can't be inferred.", p_line);
		return false;
	}
	if (is_void(p_value_type)) {
		tree._set_error("The variable type cannot be inferred because its value is \"null\".", p_line);
		return false;
	}
	// The type is taken over from the value, but not its constness: a variable that starts with a
	// constant's value must still accept assignments, which _check_assignment() refuses for
	// constant types.
	r_type = p_value_type;
	r_type.is_constant = false;
	r_type.infer_type = true;
	return true;
}

// Refuses a name that a base already uses.
bool ZBScriptAnalyzer::_check_parent_member(const ClassNode *p_class, const StringName &p_name, int p_line) {
	DataType member;
	// "script" is refused without a lookup. For other names only the answer counts; the type that
	// is found is thrown away.
	if (p_name == CoreNames::get_singleton()->script || _get_member_type(p_class->base_type, p_name, member)) {
		tree._set_error("The member \"" + p_name + "\" already exists in a parent class.", p_line);
		return false;
	}
	return true;
}

void ZBScriptAnalyzer::check(ClassNode *p_main_class) {
	// Bases come first, because looking up inherited members needs them. An error in one stage
	// ends the check before the next.
	_determine_inheritance(p_main_class);
	if (tree.error_set) {
		return;
	}
	current_class = p_main_class;
	// For completion, wrong constant types, assignments to constants and unfit operands are let
	// through, so that a script being typed still gets its types.
	check_types = !tree.for_completion;
	_check_class_declarations(p_main_class);
	if (!tree.error_set) {
		_check_class_bodies(p_main_class);
	}
}

// The order matters: functions come before variables, because _check_accessors() compares a
// variable with the argument and return types that _check_function_signature() has resolved. Inner
// classes come last.
void ZBScriptAnalyzer::_check_class_declarations(ClassNode *p_class) {
	const ZBScriptTreeBuilder::Nesting nesting(&tree);
	tree._mark_safe(p_class->line);
	for (auto &[name, constant] : p_class->constant_expressions) {
		Node *value = constant.expression;
		tree._mark_safe(value->line);
		const DataType declared = _resolve_type(constant.type, value->line);
		DataType type = _resolve_type(value->get_datatype(), value->line);
		if (check_types && !_is_type_compatible(declared, type)) {
			tree._set_error("The constant value type (" + type.to_string() + ") isn't compatible with declared type (" +
							declared.to_string() + ").",
					value->line);
			return;
		}
		// The constant gets the type of its value, not the declared one, which has only served for
		// the comparison. The mark is what later makes an assignment to it an error.
		type.is_constant = true;
		constant.type = type;
		value->set_datatype(type);
		if (tree.error_set || !_check_parent_member(p_class, name, value->line)) {
			return;
		}
	}
	for (const Vector<FunctionNode *> &functions : { p_class->static_functions, p_class->functions }) {
		for (FunctionNode *function : functions) {
			_check_function_signature(function);
			if (tree.error_set) {
				return;
			}
		}
	}
	for (int i = 0; i < p_class->variables.size(); ++i) {
		// Works on a copy that is written back only when the checks pass. The use count must come
		// from the list and not from the copy, or uses counted in between would be lost.
		ClassNode::Member member = p_class->variables[i];
		if (!_check_member_variable(p_class, member)) {
			return;
		}
		// Typing may have counted uses meanwhile.
		member.usages = p_class->variables[i].usages;
		p_class->variables.write[i] = member;
	}
	if (!_check_signals(p_class)) {
		return;
	}
	for (ClassNode *subclass : p_class->subclasses) {
		current_class = subclass;
		_check_class_declarations(subclass);
		if (tree.error_set) {
			return;
		}
		// The checks below read `current_class`, so it has to point to the outer class again
		// before the next inner one is entered.
		current_class = p_class;
	}
}

// A constant list or dictionary, for each object anew.
ZBScriptTree::Node *ZBScriptAnalyzer::_copy_container(Node *p_value) {
	// Other values are returned as they are. A constant `[1, [2]]` becomes `[1,
	// [2]].duplicate(true)`; the deep copy gives the inner list to each object anew, too.
	const bool is_constant = p_value->type == Node::TYPE_CONSTANT;
	const Variant::Type type = is_constant ? static_cast<const ConstantNode *>(p_value)->value.get_type() : Variant::NIL;
	if (type != Variant::ARRAY && type != Variant::DICTIONARY) {
		return p_value;
	}
	const int line = p_value->line;
	Node *method = tree._make_identifier("duplicate", line), *is_deep = tree._make_constant(true, line);
	return tree._make_operator(Operator::OP_CALL, { p_value, method, is_deep }, line);
}

bool ZBScriptAnalyzer::_check_member_variable(const ClassNode *p_class, ClassNode::Member &r_member) {
	const int line = r_member.line;
	if (!_check_parent_member(p_class, r_member.identifier, line)) {
		return false;
	}
	tree._mark_safe(line);
	r_member.data_type = _resolve_type(r_member.data_type, line);
	// The left side of the hidden assignment that initializes the variable gets the resolved type
	// as well.
	r_member.initial_assignment->arguments[0]->set_datatype(r_member.data_type);
	if (r_member.expression) {
		const DataType value_type = _reduce_node_type(r_member.expression);
		if (tree.error_set ||
				!_fit_value(r_member.data_type, value_type, line,
						"The assigned expression's type (%s) doesn't match the variable's type (%s).", r_member.expression)) {
			return false;
		}
		// The assignment has its own pointer to the value, which must follow when _fit_value() has
		// put in a conversion. For exported variables only the assignment gets the copy;
		// `expression` keeps the constant itself.
		r_member.initial_assignment->arguments.write[1] =
				r_member.export_info.type == Variant::NIL ? r_member.expression : _copy_container(r_member.expression);
		// Comes after the value was typed, as ":=" has no type before that.
		if (r_member.data_type.infer_type && !_infer_type(value_type, line, r_member.data_type)) {
			return false;
		}
	}
	if (r_member.data_type.has_type && r_member.export_info.type != Variant::NIL) {
		const DataType exported = _type_from_property(r_member.export_info);
		// Implicit conversion is allowed here, so the exported type needs only to be convertible
		// to the declared one.
		if (!_is_type_compatible(r_member.data_type, exported, true)) {
			tree._set_error("The export hint's type (" + exported.to_string() + ") doesn't match the variable's type (" +
							r_member.data_type.to_string() + ").",
					line);
			return false;
		}
	}
	return !tree.error_set && _check_accessors(p_class, r_member);
}

// Looks for the setter and the getter among the ordinary functions and crosses off what it finds.
// Static functions are searched only for what is left, to give a clearer error than that nothing
// is defined.
bool ZBScriptAnalyzer::_check_accessors(const ClassNode *p_class, const ClassNode::Member &p_member) {
	const auto fail = [&](const String &p_error, const FunctionNode *p_function = nullptr) {
		const String place =
				p_function ? " See \"" + p_function->name + "()\" definition at line " + itos(p_function->line) + "." : String();
		tree._set_error(p_error + place, p_member.line);
		return false;
	};
	const auto mismatch = [&](const char *p_what, const DataType &p_type, const FunctionNode *p_function) {
		return fail(p_what + String(" type (") + p_type.to_string() + ") doesn't match the variable's type (" +
						p_member.data_type.to_string() + ").",
				p_function);
	};

	// An empty name means that the variable has no such accessor.
	bool needs_setter = p_member.setter ? true : false;
	bool needs_getter = p_member.getter ? true : false;
	for (const FunctionNode *function : p_class->functions) {
		if (needs_setter && function->name == p_member.setter) {
			needs_setter = false;
			// Counts the arguments without a default. Two arguments with one default give 1, which
			// passes, and a single one with a default gives 0, which passes as well. No arguments
			// at all are refused, so `argument_types[0]` below exists.
			const int required = function->arguments.size() - function->default_values.size();
			if (required != 1 && (required != 0 || function->default_values.empty())) {
				return fail("The setter function needs to receive exactly 1 argument.", function);
			}
			if (!_is_type_compatible(p_member.data_type, function->argument_types[0])) {
				return mismatch("The setter argument's", function->argument_types[0], function);
			}
		} else if (needs_getter && function->name == p_member.getter) {
			needs_getter = false;
			// Arguments are fine as long as they all have defaults, since a getter is called with
			// none.
			if (function->arguments.size() != function->default_values.size()) {
				return fail("The getter function can't receive arguments.", function);
			}
			if (!_is_type_compatible(p_member.data_type, function->return_type)) {
				return mismatch("The getter return", function->return_type, function);
			}
		}
	}
	if (!needs_setter && !needs_getter) {
		return true;
	}
	for (const FunctionNode *function : p_class->static_functions) {
		if (function->name == p_member.setter) {
			return fail("The setter can't be a static function.", function);
		}
		if (function->name == p_member.getter) {
			return fail("The getter can't be a static function.", function);
		}
	}
	// When both are missing, the setter is the one reported.
	return fail(needs_setter ? "The setter function isn't defined." : "The getter function isn't defined.");
}

bool ZBScriptAnalyzer::_check_signals(const ClassNode *p_class) {
	// Runs one test over the signals of the class and reports the first that is taken. The walk
	// below calls it anew for each base, with a test that suits the kind of base.
	const auto check = [&](auto p_is_taken) {
		for (const ClassNode::Signal &signal : p_class->signals) {
			if (p_is_taken(signal.name)) {
				tree._set_error("The signal \"" + signal.name + "\" already exists in a parent class.", signal.line);
				return false;
			}
		}
		return true;
	};
	const DataType *base = &p_class->base_type;
	// Goes up through bases that are still trees. It ends at the first that isn't one, and `base`
	// then describes a compiled script, a native class or nothing.
	for (; base->kind == DataType::CLASS; base = &base->class_type->base_type) {
		const bool is_free = check([&](const StringName &p_name) {
			for (const ClassNode::Signal &signal : base->class_type->signals) {
				if (signal.name == p_name) {
					return true;
				}
			}
			return false;
		});
		if (!is_free) {
			return false;
		}
	}

	StringName native = base->kind == DataType::NATIVE ? base->native_type : StringName();
	const Ref<Script> &script = base->script_type;
	if (script.is_valid() && script->is_valid()) {
		// A compiled script answers for its own signals; the native class beneath it is asked
		// separately below.
		native = script->get_instance_base_type();
		if (!check([&](const StringName &p_name) { return script->has_script_signal(p_name); })) {
			return false;
		}
	}
	// Names in scripts may lack the leading underscore, and the class database needs the full one.
	// When no such class is registered the name is empty and there is nothing to compare.
	native = native ? get_registered_name(native) : native;
	return !native || check([&](const StringName &p_name) { return ClassDB::has_signal(native, p_name); });
}

void ZBScriptAnalyzer::_check_function_signature(FunctionNode *p_function) {
	const int line = p_function->line;
	p_function->return_type = _resolve_type(p_function->return_type, line);
	// The defaults belong to the last arguments: with three arguments and one default this is 2,
	// and `default_values[0]` belongs to argument 2.
	const int first_default = p_function->arguments.size() - p_function->default_values.size();
	for (int i = 0; i < p_function->arguments.size(); ++i) {
		const StringName &name = p_function->arguments[i];
		DataType type = _resolve_type(p_function->argument_types[i], line);
		if (i >= first_default) {
			// A default is kept as an assignment to the argument, so the value is its right side.
			OperatorNode *assignment = static_cast<OperatorNode *>(p_function->default_values[i - first_default]);
			Node *value = assignment->arguments[1];
			const DataType value_type = _reduce_node_type(value);
			if (type.infer_type) {
				type = value_type;
				type.is_constant = false;
				type.infer_type = true;
			} else if (!_is_type_compatible(type, value_type, true)) {
				// Doesn't leave the loop. The caller finds the error in `tree.error_set`.
				tree._set_error("Value type (" + value_type.to_string() + ") doesn't match the type of argument '" + name + "' (" +
								type.to_string() + ").",
						line);
			} else if (type.has_type && type.kind == DataType::BUILTIN && !(value_type.has_type && value_type == type)) {
				// A passed argument would be converted, too.
				assignment->arguments.write[1] = _make_conversion(value, type.builtin_type, line);
			}
		}
		p_function->argument_types.write[i] = type;

		// A leading underscore tells that the argument is unused on purpose.
		if (p_function->arguments_usage[i] == 0 && !String(name).begins_with("_")) {
			tree._add_warning(ZBScriptWarning::UNUSED_ARGUMENT, line, { p_function->name, name });
		}
		for (const ClassNode::Member &member : current_class->variables) {
			if (member.identifier == name) {
				tree._add_warning(ZBScriptWarning::SHADOWED_VARIABLE, line, { name, itos(member.line) });
			}
		}
	}

	// Constructors may take other arguments than the base's, so they skip the comparison with the
	// parent.
	if (p_function->name == "_init") {
		if (returns_value(p_function->return_type)) {
			tree._set_error("The constructor can't return a value.", line);
			return;
		}
	} else if (!_check_parent_signature(p_function)) {
		return;
	}
	if (returns_value(p_function->return_type) && !p_function->body->has_return) {
		tree._set_error("A non-void function must return a value in all possible paths.", line);
		return;
	}
	// Has to come after the checks above, which need the declared type. From here on the function
	// counts as untyped, and _check_return() accepts whatever its body returns.
	if (p_function->has_yield) {
		// Callers of a function that yields may get a function state instead.
		p_function->return_type.has_type = false;
		p_function->return_type.may_yield = true;
	}
}

// A function that a base has too must take at least what that one takes, and give the same.
bool ZBScriptAnalyzer::_check_parent_signature(const FunctionNode *p_function) {
	// A copy, because the lookup takes the base type by reference and may change it.
	DataType base = current_class->base_type;
	Signature parent;
	if (!_get_function_signature(base, p_function->name, parent)) {
		return true;
	}
	const int line = p_function->line;
	const int parent_count = parent.arguments.size();
	parent.return_type = _resolve_type(parent.return_type, line);
	// Arguments beyond the parent's must have defaults, and so must those that have one there. For
	// a parent `f(a, b = 1)`, `f(a, b = 2, c = 3)` has 2 defaults and needs 1 + 1, so it passes;
	// `f(a, b, c = 3)` has only 1 and is refused.
	const int extra_count = p_function->arguments.size() - parent_count;
	bool is_valid = parent.is_static == p_function->is_static && parent.return_type == p_function->return_type && extra_count >= 0 &&
			p_function->default_values.size() >= parent.default_count + extra_count;
	// Goes on after a mismatch, as the error text needs the resolved types. The test of `is_valid`
	// comes first and keeps the index in range: with fewer arguments than the parent it is already
	// false.
	for (int i = 0; i < parent_count; ++i) {
		const DataType type = _resolve_type(parent.arguments[i], line);
		parent.arguments.write[i] = type;
		is_valid = is_valid && type == p_function->argument_types[i];
	}
	if (is_valid) {
		return true;
	}

	String text = parent.return_type.has_type ? parent.return_type.to_string() : "Variant";
	// The type that prints as "null" reads as "void" for a result, but as "Variant" for an
	// argument.
	text = (text == "null" ? "void" : text) + " " + p_function->name + "(";
	for (int i = 0; i < parent_count; ++i) {
		const String type = parent.arguments[i].to_string();
		text += (i ? ", " : "") + (type == "null" || type == "var" ? "Variant" : type);
		if (i == parent_count - parent.default_count) {
			text += "=default";
		}
	}
	tree._set_error("The function signature doesn't match the parent. Parent signature is: \"" + text + ")\".", line);
	return false;
}

void ZBScriptAnalyzer::_check_class_bodies(ClassNode *p_class) {
	const ZBScriptTreeBuilder::Nesting nesting(&tree);
	for (const Vector<FunctionNode *> &functions : { p_class->static_functions, p_class->functions }) {
		for (FunctionNode *function : functions) {
			// _check_return() reads the return type from here, so it must be set before the body
			// is entered.
			current_function = function;
			tree._mark_safe(function->line);
			_check_block_statements(function->body);
			current_function = nullptr;
			if (tree.error_set) {
				return;
			}
		}
	}
	// The warnings come after the functions, because typing the bodies may still count uses and
	// emissions.
	for (const ClassNode::Member &member : p_class->variables) {
		if (member.usages == 0) {
			tree._add_warning(ZBScriptWarning::UNUSED_CLASS_VARIABLE, member.line, { member.identifier });
		}
	}
	for (const ClassNode::Signal &signal : p_class->signals) {
		if (signal.emissions == 0) {
			tree._add_warning(ZBScriptWarning::UNUSED_SIGNAL, signal.line, { signal.name });
		}
	}
	for (ClassNode *subclass : p_class->subclasses) {
		current_class = subclass;
		_check_class_bodies(subclass);
		if (tree.error_set) {
			return;
		}
		current_class = p_class;
	}
}

void ZBScriptAnalyzer::_check_block_statements(BlockNode *p_block) {
	const ZBScriptTreeBuilder::Nesting nesting(&tree);
	// A declaration's own assignment follows it, and was checked with it.
	const Node *checked_value = nullptr;
	for (Node *statement : p_block->statements) {
		if (!_check_statement(statement, checked_value)) {
			return;
		}
	}
	// Inner blocks follow the statements of their own block, so the locals that they use have
	// their types by then.
	for (BlockNode *nested : p_block->nested_blocks) {
		_check_block_statements(nested);
		if (tree.error_set) {
			return;
		}
	}
	// An unused variable gets just one warning, even if nothing was assigned to it either.
	for (const auto &[name, local] : p_block->variables) {
		if (String(name).begins_with("_")) {
			continue;
		}
		if (local->usages == 0) {
			tree._add_warning(ZBScriptWarning::UNUSED_VARIABLE, local->line, { name });
		} else if (local->assignments == 0) {
			tree._add_warning(ZBScriptWarning::UNASSIGNED_VARIABLE, local->line, { name });
		}
	}
}

// The functions for statements return false on an error.
bool ZBScriptAnalyzer::_check_statement(Node *p_statement, const Node *&r_checked_value) {
	const int line = p_statement->line;
	// Cases that return early are statements in their own right. What leaves the switch is an
	// expression whose value goes nowhere, and gets a warning for it.
	switch (p_statement->type) {
		case Node::TYPE_NEWLINE:
		case Node::TYPE_BREAKPOINT: return true;
		case Node::TYPE_CONSTANT:
			// A lone string passes silently, as scripts use it like a comment.
			if (static_cast<const ConstantNode *>(p_statement)->value.get_type() == Variant::STRING) {
				return true;
			}
			break;
		case Node::TYPE_ASSERT:
			tree._mark_safe(line);
			_reduce_node_type(static_cast<AssertNode *>(p_statement)->condition);
			_reduce_node_type(static_cast<AssertNode *>(p_statement)->message);
			return !tree.error_set;
		case Node::TYPE_LOCAL_VAR: return _check_local_variable(static_cast<LocalVarNode *>(p_statement), r_checked_value);
		case Node::TYPE_CONTROL_FLOW: return _check_control_flow(static_cast<ControlFlowNode *>(p_statement));
		case Node::TYPE_OPERATOR: {
			OperatorNode *expression = static_cast<OperatorNode *>(p_statement);
			if (is_call(expression)) {
				tree._mark_safe(line);
				// Only a known result that isn't void gives a warning; a call of an untyped
				// function stays silent.
				if (returns_value(_reduce_function_call_type(expression))) {
					const String name = _call_target_name(expression);
					tree._add_warning(ZBScriptWarning::RETURN_VALUE_DISCARDED, line, { name.empty() ? "<undetected name>" : name });
				}
				return !tree.error_set;
			}
			if (expression->op == Operator::OP_YIELD) {
				tree._mark_safe(line);
				_reduce_node_type(expression);
				return !tree.error_set;
			}
			// Relies on the assignment operators standing together in the enumeration, from
			// OP_ASSIGN to OP_ASSIGN_BIT_XOR.
			if (expression->op >= Operator::OP_ASSIGN && expression->op <= Operator::OP_ASSIGN_BIT_XOR) {
				// The same node as in the declaration just before means that it was checked there.
				// Doing it again could repeat warnings.
				return expression->arguments[1] == r_checked_value || _check_assignment(expression);
			}
			break;
		}
		default: break;
	}
	tree._mark_safe(line);
	_reduce_node_type(p_statement);
	const bool is_ternary =
			p_statement->type == Node::TYPE_OPERATOR && static_cast<const OperatorNode *>(p_statement)->op == Operator::OP_TERNARY_IF;
	tree._add_warning(is_ternary ? ZBScriptWarning::STANDALONE_TERNARY : ZBScriptWarning::STANDALONE_EXPRESSION, line);
	return !tree.error_set;
}

// Turning 2.7 into an integer loses the fraction. The other direction isn't counted as narrowing.
static bool is_narrowed(const ZBScriptTree::DataType &p_type, const ZBScriptTree::DataType &p_value_type) {
	return p_type.has_type && p_value_type.has_type && p_type.builtin_type == Variant::INT && p_value_type.builtin_type == Variant::REAL;
}

bool ZBScriptAnalyzer::_check_local_variable(LocalVarNode *p_local, const Node *&r_checked_value) {
	const int line = p_local->line;
	p_local->datatype = _resolve_type(p_local->datatype, line);
	tree._mark_safe(line);
	if (!p_local->assign) {
		return !tree.error_set;
	}
	// A reference, so that a conversion made by _fit_value() lands in the declaration itself.
	Node *&value = p_local->assign;
	p_local->assign_op->arguments[0]->set_datatype(p_local->datatype);
	const DataType value_type = _reduce_node_type(value);
	// A plain `null` has the same type as a void result, so only calls are warned of.
	if (is_void(value_type) && is_call(value)) {
		tree._add_warning(ZBScriptWarning::VOID_ASSIGNMENT, line, { _call_target_name(static_cast<const OperatorNode *>(value)) });
	}
	if (p_local->datatype.has_type) {
		_warn_of_yield(value_type, value, line);
	}
	for (const ClassNode::Member &member : current_class->variables) {
		if (member.identifier == p_local->name) {
			tree._add_warning(ZBScriptWarning::SHADOWED_VARIABLE, line, { p_local->name, itos(member.line) });
		}
	}
	const Node *given = value;
	if (tree.error_set ||
			!_fit_value(
					p_local->datatype, value_type, line, "The assigned value type (%s) doesn't match the variable's type (%s).", value)) {
		return false;
	}
	// A different node means that a conversion was put in. The assignment that follows must get it
	// too: it is what sets the variable, and _check_statement() recognizes it by this very node.
	if (value != given) {
		if (is_narrowed(p_local->datatype, value_type)) {
			tree._add_warning(ZBScriptWarning::NARROWING_CONVERSION, line);
		}
		p_local->assign_op->arguments.write[1] = value;
	}
	if (p_local->datatype.infer_type && !_infer_type(value_type, line, p_local->datatype)) {
		return false;
	}
	// The declared type may be missed at run time, as nothing is known of the value.
	if (p_local->datatype.has_type && !value_type.has_type) {
		tree._mark_unsafe(line);
	}
	r_checked_value = value;
	return true;
}

bool ZBScriptAnalyzer::_check_assignment(OperatorNode *p_assignment) {
	const int line = p_assignment->line;
	Node *target = p_assignment->arguments[0];
	Node *value = p_assignment->arguments[1];
	tree._mark_safe(line);
	// The target is typed before the value, and an error in it ends the check there.
	const DataType type = _reduce_node_type(target);
	if (tree.error_set) {
		return false;
	}
	// An operator as target is an access to an element or a member, not a plain name.
	const bool is_element = target->type == Node::TYPE_OPERATOR;
	if (check_types) {
		if (!type.has_type && is_element) {
			tree._mark_unsafe(line);
		}
		if (type.is_constant) {
			tree._set_error("Can't assign a new value to a constant.", line);
			return false;
		}
	}

	DataType value_type = _reduce_node_type(value);
	if (tree.error_set) {
		return false;
	}
	// For `a += b` the type to compare is that of `a + b`, not of `b`. If `b` is untyped the
	// result can't be known, so the line is marked and the rest skipped.
	if (p_assignment->op != Operator::OP_ASSIGN) {
		if (!value_type.has_type) {
			tree._mark_unsafe(line);
			return true;
		}
		const Variant::Operator op = _to_variant_operator(p_assignment->op);
		const DataType operand_type = value_type;
		bool valid = false;
		value_type = _operation_result_type(op, type, operand_type, valid);
		if (check_types && !valid) {
			tree._set_error("Invalid operand types (\"" + type.to_string() + "\" and \"" + operand_type.to_string() +
							"\") to assignment operator \"" + Variant::get_operator_name(op) + "\".",
					line);
			return false;
		}
	}
	if (is_void(value_type) && is_call(value)) {
		tree._add_warning(ZBScriptWarning::VOID_ASSIGNMENT, line, { _call_target_name(static_cast<const OperatorNode *>(value)) });
	}
	if (type.has_type) {
		_warn_of_yield(value_type, value, line);
	}
	// What is inferred goes on holding what it is given.
	bool is_type_match = type.has_type && value_type.has_type && (type.infer_type || !value_type.is_loose);
	if (!_is_type_compatible(type, value_type)) {
		is_type_match = false;
		Node *fitted = value;
		if (!_fit_value(type, value_type, line, "The assigned value's type (%s) doesn't match the variable's type (%s).", fitted)) {
			return false;
		}
		// A conversion is used only with a plain "=". In `a += 1.5` with an integer `a`, the right
		// side is just the operand, and converting it would change the sum; the tree stays as it
		// is, and only the warning about narrowing is given.
		if (fitted != value) {
			if (p_assignment->op == Operator::OP_ASSIGN) {
				p_assignment->arguments.write[1] = fitted;
				is_type_match = true;
			}
			if (is_narrowed(type, value_type)) {
				tree._add_warning(ZBScriptWarning::NARROWING_CONVERSION, line);
			}
		}
	}
	// The one untyped case that isn't marked is a plain "=" to a variable that has no type either:
	// nothing can go wrong there.
	if (!value_type.has_type && (p_assignment->op != Operator::OP_ASSIGN || type.has_type || is_element)) {
		tree._mark_unsafe(line);
	}
	// Notes in the tree whether both sides are known to match.
	p_assignment->datatype.has_type = is_type_match;
	return true;
}

bool ZBScriptAnalyzer::_check_control_flow(ControlFlowNode *p_statement) {
	tree._mark_safe(p_statement->line);
	if (p_statement->cf_type == ControlFlowNode::CF_RETURN) {
		return _check_return(p_statement);
	}
	// The match statement is turned into ordinary tests here, so its patterns don't go through the
	// loop below.
	if (p_statement->cf_type == ControlFlowNode::CF_MATCH) {
		_transform_match_statment(p_statement->match);
		return !tree.error_set;
	}
	if (p_statement->body_else) {
		tree._mark_safe(p_statement->body_else->line);
	}
	for (Node *argument : p_statement->arguments) {
		_reduce_node_type(argument);
	}
	return !tree.error_set;
}

bool ZBScriptAnalyzer::_check_return(ControlFlowNode *p_return) {
	const auto fail = [&](const String &p_error) {
		tree._set_error(p_error, p_return->line, p_return->column);
		return false;
	};
	const bool has_value = !p_return->arguments.empty();
	// The value is typed even if the function has no declared type, so that errors within it are
	// still found.
	const DataType value_type = has_value ? _reduce_node_type(p_return->arguments[0]) : DataType();
	const DataType &type = current_function->return_type;
	if (tree.error_set || !type.has_type) {
		return !tree.error_set;
	}
	// Even `return null` is refused in a void function; only a bare `return` passes.
	if (is_void(type)) {
		return !has_value || fail("A void function cannot return a value.");
	}
	if (!has_value) {
		return fail("A non-void function must return a value.");
	}
	// Stricter than a variable: no conversion is put in. A function declared to return an integer
	// can't return 2.5, while `var a: int = 2.5` is converted.
	if (!_is_type_compatible(type, value_type)) {
		return fail("The returned value type (" + value_type.to_string() + ") doesn't match the function return type (" + type.to_string() +
				").");
	}
	return true;
}
