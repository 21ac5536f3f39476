// Match statements: patterns become tests of "#match_value", which stands for the value that is matched.
#include "modules/zbscript/analyzer/zbscript_analyzer.h"

using Operator = ZBScriptTree::OperatorNode::Operator;

// Whether the matched value is of a container type: known now, or a test to make when running. False on an error.
bool ZBScriptAnalyzer::_generate_container_test(const PatternNode *p_pattern, Node *p_node_to_match, Variant::Type p_type,
		const char *p_global, const char *p_error, Node *&r_test) {
	// A type that is known now settles the question: only the builtin type `p_type` itself passes,
	// and a class or another builtin type is an error. An untyped value goes on to the test made
	// below.
	const DataType type = p_node_to_match->get_datatype();
	if (type.has_type) {
		if (type.kind != DataType::BUILTIN || type.builtin_type != p_type) {
			tree._set_error(p_error, p_pattern->line);
			return false;
		}
		// Null means that nothing is left to ask when running. `_and_test` takes it as an empty
		// start, so the size test that the caller adds next becomes the whole test so far.
		r_test = nullptr;
		return true;
	}
	// Builds `typeof(value) == TYPE_ARRAY`, or the same with TYPE_DICTIONARY; `p_global` is the
	// name on the right side.
	BuiltInFunctionNode *type_of = tree.alloc_node<BuiltInFunctionNode>();
	type_of->function = ZBScriptFunctions::FUNC_TYPEOF;
	r_test = tree._make_operator(
			Operator::OP_EQUAL, { tree._make_operator(Operator::OP_CALL, { type_of, p_node_to_match }), tree._make_identifier(p_global) });
	return true;
}

void ZBScriptAnalyzer::_and_test(Node *&r_test, Node *p_test) {
	// The older tests stay on the left, as they guard the newer ones: type before size, size
	// before elements, `has` before the value of a key.
	r_test = r_test ? tree._make_operator(Operator::OP_AND, { r_test, p_test }) : p_test;
}

// `r_test` stays as it was when an error stops it.
void ZBScriptAnalyzer::_generate_pattern_test(
		PatternNode *p_pattern, Node *p_node_to_match, Node *&r_test, Map<StringName, Node *> &r_bindings) {
	// Built apart and handed over only at the end, so that a return halfway leaves the caller's
	// test alone.
	Node *test = nullptr;
	switch (p_pattern->pt_type) {
		case PatternNode::PT_CONSTANT: {
			const DataType match_type = p_node_to_match->get_datatype();
			const DataType pattern_type = _reduce_node_type(p_pattern->constant);
			if (tree.error_set) {
				return;
			}
			if (match_type.has_type && pattern_type.has_type) {
				// Asked both ways, since either type may be the wider one. A pattern of type nil
				// fits a value of an engine class only when the value's type is the container; the
				// other way round it is refused.
				if (!_is_type_compatible(match_type, pattern_type) && !_is_type_compatible(pattern_type, match_type)) {
					tree._set_error("The pattern type (" + pattern_type.to_string() +
									") isn't compatible with the type of the value to match (" + match_type.to_string() + ").",
							p_pattern->line);
					return;
				}
			} else {
				// Comparing values of unrelated types is an error, so their types are compared first.
				BuiltInFunctionNode *type_of = tree.alloc_node<BuiltInFunctionNode>();
				type_of->function = ZBScriptFunctions::FUNC_TYPEOF;
				// For an untyped value v and the pattern 3 the whole test becomes `typeof(v) ==
				// typeof(3) and 3 == v`. Both calls share one `type_of` node.
				test = tree._make_operator(Operator::OP_EQUAL,
						{ tree._make_operator(Operator::OP_CALL, { type_of, p_node_to_match }),
								tree._make_operator(Operator::OP_CALL, { type_of, p_pattern->constant }) });
			}
			_and_test(test, tree._make_operator(Operator::OP_EQUAL, { p_pattern->constant, p_node_to_match }));
			break;
		}
		case PatternNode::PT_BIND:
			// The name stands for a place in the value, such as `#match_value[1]` for the second
			// element of an array. `_transform_match_statment` makes a local variable of it later.
			r_bindings[p_pattern->bind] = p_node_to_match;
			// A constant instead of null, because the caller sets a type on the finished test and
			// so needs a node.
			test = tree._make_constant(true);
			break;
		case PatternNode::PT_ARRAY: {
			if (!_generate_container_test(p_pattern, p_node_to_match, Variant::ARRAY, "TYPE_ARRAY",
						"Cannot match an array pattern with a non-array expression.", test)) {
				return;
			}
			int count = p_pattern->array.size();
			// `[a, b, ..]` has three patterns and the last is open, so `count` falls to 2 and the
			// test is `size() >= 2`. For `[]` the check of `count` comes first and keeps the index
			// -1 from being read; the test is `size() == 0`.
			const bool is_open = count && p_pattern->array[count - 1]->pt_type == PatternNode::PT_IGNORE_REST;
			count -= is_open;
			_and_test(test, _generate_size_test(p_node_to_match, count, is_open));
			for (int i = 0; i < count; ++i) {
				Node *element_test = nullptr;
				// A nested pattern is tested against an index into the outer value, so depth needs
				// nothing more than this recursion. The size test stands in front, and so the
				// element exists when it is read.
				_generate_pattern_test(p_pattern->array[i],
						tree._make_operator(Operator::OP_INDEX, { p_node_to_match, tree._make_constant(i) }), element_test, r_bindings);
				if (tree.error_set) {
					return;
				}
				_and_test(test, element_test);
			}
			break;
		}
		case PatternNode::PT_DICTIONARY: {
			if (!_generate_container_test(p_pattern, p_node_to_match, Variant::DICTIONARY, "TYPE_DICTIONARY",
						"Cannot match an dictionary pattern with a non-dictionary expression.", test)) {
				return;
			}
			// Here the open end is no entry of the dictionary but a pattern in `array`, so the
			// number of entries needs no correction.
			_and_test(test, _generate_size_test(p_node_to_match, p_pattern->dictionary.size(), !p_pattern->array.empty()));
			for (const Pair<ConstantNode *, PatternNode *> &entry : p_pattern->dictionary) {
				Node *entry_test = tree._make_operator(Operator::OP_CALL, { p_node_to_match, tree._make_identifier("has"), entry.first });
				// An entry without a pattern asks for the key alone.
				if (entry.second) {
					Node *value_test = nullptr;
					_generate_pattern_test(entry.second, tree._make_operator(Operator::OP_INDEX, { p_node_to_match, entry.first }),
							value_test, r_bindings);
					if (tree.error_set) {
						return;
					}
					_and_test(entry_test, value_test);
				}
				_and_test(test, entry_test);
			}
			break;
		}
		case PatternNode::PT_IGNORE_REST:
		case PatternNode::PT_WILDCARD: test = tree._make_constant(true); break;
	}
	if (!tree.error_set) {
		r_test = test;
	}
}

// Works for arrays and dictionaries alike, as both have a `size` method.
ZBScriptTree::Node *ZBScriptAnalyzer::_generate_size_test(Node *p_node_to_match, int p_size, bool p_or_more) {
	return tree._make_operator(p_or_more ? Operator::OP_GREATER_EQUAL : Operator::OP_EQUAL,
			{ tree._make_operator(Operator::OP_CALL, { p_node_to_match, tree._make_identifier("size") }), tree._make_constant(p_size) });
}

// Gives each branch one test, its patterns joined by OR, and puts it with the body into
// `compiled_pattern_branches` in the order of the source. The first error ends the whole
// statement.
void ZBScriptAnalyzer::_transform_match_statment(MatchNode *p_match) {
	// One node is shared by the tests of all branches, so its type has to be set before any
	// pattern is looked at.
	IdentifierNode *value = tree._make_identifier("#match_value", p_match->line);
	value->datatype = _reduce_node_type(p_match->val_to_match);
	if (value->datatype.has_type) {
		tree._mark_safe(p_match->line);
	} else {
		tree._mark_unsafe(p_match->line);
	}
	for (PatternBranchNode *branch : p_match->branches) {
		Node *test = nullptr;
		Map<StringName, Node *> bindings;
		for (PatternNode *pattern : branch->patterns) {
			tree._mark_safe(pattern->line);
			Node *pattern_test = nullptr;
			_generate_pattern_test(pattern, value, pattern_test, bindings);
			if (tree.error_set) {
				return;
			}
			if (!bindings.empty() && branch->patterns.size() > 1) {
				// Nobody could tell which pattern has matched, and so what the name stands for.
				tree._set_error("Multipatterns can't contain bindings", pattern->line);
				return;
			}
			DataType result = DataType::make_builtin(Variant::BOOL);
			result.is_constant = true;
			pattern_test->set_datatype(result);
			test = test ? tree._make_operator(Operator::OP_OR, { test, pattern_test }) : pattern_test;
		}

		BlockNode *body = branch->body;
		// The body must already have a variable for each bound name; it only gets its value and
		// type here.
		for (const auto &[name, bound] : bindings) {
			LocalVarNode *local = body->variables[name];
			local->assign = bound;
			const DataType type = bound->get_datatype();
			// A place of type nil makes an untyped variable, not one of type nil.
			local->datatype = type == DataType::make_builtin(Variant::NIL) ? DataType() : type;
			local->datatype.is_constant = false;
			IdentifierNode *identifier = tree._make_identifier(name, local->line);
			identifier->datatype = local->datatype;
			identifier->declared_block = body;
			local->assign_op = tree._make_operator(Operator::OP_ASSIGN, { identifier, bound }, local->line);
			// Pushed to the front in reverse: the assignment first, then the declaration, which
			// thus ends up ahead of it. With a and b bound in this order the body starts with b,
			// its assignment, a, its assignment.
			body->statements.push_front(local->assign_op);
			body->statements.push_front(local);
		}
		p_match->compiled_pattern_branches.push_back({ test, body });
	}
}
