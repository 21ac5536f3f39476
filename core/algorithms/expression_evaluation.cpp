/*
 * Works out a parsed tree by walking it from the root, with each node leaving its value in a place
 * that its parent provides. `execute` and `evaluate` set up an Evaluation on their own stack
 * frame; `evaluate_tree` checks that the stack has room for the depth, `evaluate_node` picks the
 * method for the type of node, and these methods come back for their children. A failure travels
 * up as false, while its text and call error wait in the Evaluation until the starting method
 * fetches what it needs.
 */
#include "core/algorithms/expression.h"
#include "core/base/native_stack.h"
#include "core/translation/translation.h"

// One execution. Whoever starts it keeps the tree.
struct Expression::Evaluation {
	const Dialect &dialect;
	const ENode *nodes;
	// One of the two is null.
	const Array *inputs;
	// One pointer for each input, by its index. No count comes along, so a missing input can't be
	// noticed here as it is with `inputs`.
	const Variant *const *input_places;
	// Kept as a value, which notices when the object dies.
	const Variant base;
	// Also handed to the functions of the dialect, so it may already hold their message when
	// `_fail_call` runs.
	String error_text;
	// Of a call that has failed.
	Variant::CallError call_error;

	// The result is what the failing operation left when that is the node itself, and nil when it lies below.
	bool evaluate_tree(int p_root, Variant &r_ret);
	bool evaluate_node(int p_node, Variant &r_ret);

private:
	// Apart from each other and from what they say when they fail: a deep tree needs a frame for each level.
	// Null after a failure. Looks at values where they are if nothing can change them meanwhile.
	const Variant *_evaluate_operand(int p_node, Variant &r_place);
	bool _evaluate_operator(const ENode &p_node, Variant &r_ret);
	bool _evaluate_index(const ENode &p_node, Variant &r_ret);
	bool _evaluate_named_index(const ENode &p_node, Variant &r_ret);
	bool _evaluate_array(const ENode &p_node, Variant &r_ret);
	bool _evaluate_dictionary(const ENode &p_node, Variant &r_ret);
	bool _evaluate_call(const ENode &p_node, Variant &r_ret);

	static String get_type_name(const Variant &p_value) { return Variant::get_type_name(p_value.get_type()); }
	// Returns false so that a failing step can record its text and give up in one expression.
	NEVER_INLINE bool fail(const String &p_text) {
		error_text = p_text;
		return false;
	}
	// With a single operand `p_b` is a nil that was never filled, so the text names the nil type
	// second.
	NEVER_INLINE bool _fail_operator(int p_operator, const Variant &p_a, const Variant &p_b) {
		return fail(vformat(::tr(dialect.operator_error), Variant::get_operator_name(Variant::Operator(p_operator)), get_type_name(p_a),
				get_type_name(p_b)));
	}
	NEVER_INLINE bool _fail_index(const Variant &p_key, const Variant &p_base) {
		return fail(vformat(::tr(dialect.index_error), get_type_name(p_key), get_type_name(p_base)));
	}
	NEVER_INLINE bool _fail_named_index(const StringName &p_name, const Variant &p_base) {
		return fail(vformat(::tr(dialect.named_index_error), p_name, get_type_name(p_base)));
	}
	NEVER_INLINE bool _fail_call(const ENode &p_node) {
		switch (p_node.type) {
			case NODE_CONSTRUCTOR: return fail(vformat(::tr(dialect.construct_error), Variant::get_type_name(Variant::Type(p_node.index))));
			// The new text is put together before `fail` assigns it, so the message of the
			// function survives behind the prefix. When the function gave none, the prefix stands
			// alone.
			case NODE_BUILTIN_FUNC: return fail("Builtin Call Failed. " + error_text);
			default: return fail(vformat(::tr("On call to '%s':"), p_node.name));
		}
	}
};

// The calls of a script may have left little of the stack.
bool Expression::Evaluation::evaluate_tree(int p_root, Variant &r_ret) {
	// Stacks belong to threads, so each thread measures its own, and only once a deep tree asks
	// for it. A null limit means that it hasn't been measured yet.
	static constinit thread_local NativeStack stack;
	// What fits into the stack's reserve, and what a level takes at most.
	constexpr int SAFE_DEPTH = 64;
	constexpr int64_t LEVEL_SIZE = 2048;
	const int depth = nodes[p_root].depth;
	if (unlikely(depth > SAFE_DEPTH)) {
		if (!stack.limit) {
			stack.measure();
		}
		// The stack grows downwards, so the distance from this frame to the limit is what is left.
		// A tree of 100 levels asks for 100 * 2048 = 204800 bytes; with less than that it fails
		// here rather than crashing halfway down.
		if (static_cast<char *>(__builtin_frame_address(0)) - stack.limit < depth * LEVEL_SIZE) {
			return fail("Stack Overflow (Stack Size: " + uitos(stack.size) + ")");
		}
	}
	return evaluate_node(p_root, r_ret);
}

// Puts a value of its own into `r_ret`, even for constants and inputs. Elements and arguments need
// that; operands that are only read go through `_evaluate_operand`, which can spare the copy.
bool Expression::Evaluation::evaluate_node(int p_node, Variant &r_ret) {
	const ENode &node = nodes[p_node];
	switch (node.type) {
		case NODE_INPUT:
			if (input_places) {
				r_ret = *input_places[node.index];
				return true;
			}
			// The caller's array may be shorter than the list of names. Only an input that the
			// walk reaches counts, and surplus elements are ignored.
			if (node.index >= inputs->size()) {
				return fail(::tr("Invalid input %i (not passed) in expression").replace("%i", String::num_int64(node.index)));
			}
			r_ret = (*inputs)[node.index];
			return true;
		case NODE_CONSTANT: r_ret = node.value; return true;
		case NODE_SELF:
			// `evaluate` passes a base only if `uses_base` is set. A tree with this node needs
			// that flag, or it fails here even when there is an instance.
			if (base.get_type() == Variant::NIL) {
				return fail(::tr("self can't be used because instance is null (not passed)"));
			}
			r_ret = base;
			return true;
		case NODE_OPERATOR: return _evaluate_operator(node, r_ret);
		case NODE_INDEX: return _evaluate_index(node, r_ret);
		case NODE_NAMED_INDEX: return _evaluate_named_index(node, r_ret);
		case NODE_ARRAY: return _evaluate_array(node, r_ret);
		case NODE_DICTIONARY: return _evaluate_dictionary(node, r_ret);
		case NODE_CONSTRUCTOR:
		case NODE_BUILTIN_FUNC:
		case NODE_CALL: return _evaluate_call(node, r_ret);
	}
	return false;
}

const Variant *Expression::Evaluation::_evaluate_operand(int p_node, Variant &r_place) {
	const ENode &node = nodes[p_node];
	if (node.type == NODE_CONSTANT) {
		return &node.value;
	}
	// Inputs from an array aren't lent out this way but copied into `r_place`, as a call in
	// another operand could change the array while the pointer is in use.
	if (node.type == NODE_INPUT && input_places) {
		return input_places[node.index];
	}
	return evaluate_node(p_node, r_place) ? &r_place : nullptr;
}

bool Expression::Evaluation::_evaluate_operator(const ENode &p_node, Variant &r_ret) {
	// The pointers below may lead into these places, so both have to live until the operator is
	// done and the error text is made.
	Variant places[2];
	const Variant *a = _evaluate_operand(p_node.first_child, places[0]);
	const Variant *b = &places[1];
	// For a unary operator `b` stays on the empty second place, and `Variant::evaluate` gets nil
	// as its right side. After a failure on the left, the right side isn't worked out at all.
	if (a && p_node.child_count > 1) {
		b = _evaluate_operand(p_node.last_child, places[1]);
	}
	if (!a || !b) {
		return false;
	}
	bool is_valid = true;
	Variant::evaluate(Variant::Operator(p_node.index), *a, *b, r_ret, is_valid);
	return is_valid || _fail_operator(p_node.index, *a, *b);
}

bool Expression::Evaluation::_evaluate_index(const ENode &p_node, Variant &r_ret) {
	Variant places[2];
	const Variant *container = _evaluate_operand(p_node.first_child, places[0]);
	// A failed container leaves the key null as well, so the one check below covers both.
	const Variant *key = container ? _evaluate_operand(p_node.last_child, places[1]) : nullptr;
	if (!key) {
		return false;
	}
	bool is_valid = false;
	r_ret = container->get(*key, &is_valid);
	return is_valid || _fail_index(*key, *container);
}

bool Expression::Evaluation::_evaluate_named_index(const ENode &p_node, Variant &r_ret) {
	Variant place;
	const Variant *owner = _evaluate_operand(p_node.first_child, place);
	if (!owner) {
		return false;
	}
	bool is_valid = false;
	r_ret = owner->get_named(p_node.name, &is_valid);
	return is_valid || _fail_named_index(p_node.name, *owner);
}

bool Expression::Evaluation::_evaluate_array(const ENode &p_node, Variant &r_ret) {
	Array array;
	// Sized before the loop, so that each element is worked out directly in its slot and no slot
	// moves while its child is running.
	array.resize(p_node.child_count);
	int i = 0;
	for (int child = p_node.first_child; child >= 0; child = nodes[child].next_sibling) {
		if (!evaluate_node(child, array[i++])) {
			return false;
		}
	}
	// Assigned only when complete: if an element fails, `r_ret` stays as it was.
	r_ret = array;
	return true;
}

bool Expression::Evaluation::_evaluate_dictionary(const ENode &p_node, Variant &r_ret) {
	Dictionary dictionary;
	// Each round uses up two children, one here and one in the body. `{"a": 1, "b": 2}` has the
	// four children "a", 1, "b", 2 and takes two rounds. An odd number of children would lead to
	// index -1 at the value.
	for (int child = p_node.first_child; child >= 0; child = nodes[child].next_sibling) {
		Variant key, value;
		if (!evaluate_node(child, key)) {
			return false;
		}
		child = nodes[child].next_sibling;
		if (!evaluate_node(child, value)) {
			return false;
		}
		// A repeated key keeps its last value: `{1: 2, 1: 3}` becomes `{1: 3}`, although both
		// values are worked out.
		dictionary[key] = value;
	}
	r_ret = dictionary;
	return true;
}

bool Expression::Evaluation::_evaluate_call(const ENode &p_node, Variant &r_ret) {
	LocalVector<Variant> values;
	LocalVector<const Variant *> args;
	// Has its full size before any pointer is taken. Growing it later could move the values and
	// leave `args` pointing at nothing.
	values.resize(p_node.child_count);
	args.reserve(p_node.child_count);
	for (int child = p_node.first_child; child >= 0; child = nodes[child].next_sibling) {
		// The size of `args` serves as the index of the next argument, so this must come before
		// the push.
		Variant &value = values[args.size()];
		args.push_back(&value);
		if (!evaluate_node(child, value)) {
			return false;
		}
	}
	Variant::CallError error;
	if (p_node.type == NODE_CONSTRUCTOR) {
		r_ret = Variant::construct(Variant::Type(p_node.index), args.ptr(), p_node.child_count, error);
	} else if (p_node.type == NODE_BUILTIN_FUNC) {
		// No count is passed, so the node must have as many children as the dialect's
		// `get_func_argument_count` says.
		dialect.call_func(p_node.index, args.ptr(), r_ret, error, error_text);
	} else {
		// The first one is the object.
		r_ret = values[0].call(p_node.name, args.ptr() + 1, p_node.child_count - 1, error);
	}
	if (error.error == Variant::CallError::CALL_OK) {
		return true;
	}
	call_error = error;
	return _fail_call(p_node);
}

const Expression::Dialect Expression::OWN_DIALECT = {
	true,
	FUNC_MAX,
	find_func,
	get_func_name,
	_get_func_argument_count,
	[](int p_func, const Variant **p_args, Variant &r_ret, Variant::CallError &r_error, String &r_error_text) {
		call_builtin(p_func, p_args, r_ret, r_error, r_error_text, false);
	},
	"Invalid operands to operator %s, %s and %s.",
	"Invalid index of type %s for base type %s",
	"Invalid named index '%s' for base type %s",
	"Invalid arguments to construct '%s'",
};

Variant Expression::execute(const Array &p_inputs, Object *p_base_instance, bool p_show_error) {
	FAIL_IF_V(error_set, Variant(), "There was previously a parse error: " + error_text + ".");
	execution_failed = false;
	// What the expression calls may parse anew, or give the caller's variable another array.
	const Vector<ENode> tree = nodes;
	const Array inputs = p_inputs;
	Evaluation evaluation{ *dialect, tree.ptr(), &inputs, nullptr, p_base_instance ? Variant(p_base_instance) : Variant() };
	Variant result;
	// `root` is read before the walk begins. If a called method parses this expression anew, the
	// walk goes on with the old root and the copied tree, which still fit together.
	if (!evaluation.evaluate_tree(root, result)) {
		execution_failed = true;
		error_text = evaluation.error_text;
		FAIL_IF_V(p_show_error, Variant(), error_text);
	}
	return result;
}

bool Expression::evaluate(
		const Variant **p_inputs, Object *p_base_instance, Variant &r_ret, Variant::CallError &r_error, String &r_error_text) const {
	// Uses the nodes in place and spares making a value of the instance when the tree has no use
	// for it.
	Evaluation evaluation{ *dialect, nodes.ptr(), nullptr, p_inputs, uses_base && p_base_instance ? Variant(p_base_instance) : Variant() };
	if (evaluation.evaluate_tree(root, r_ret)) {
		return true;
	}
	// Filled only by failed calls and constructors. After other failures it has its initial value,
	// and the text alone tells what happened.
	r_error = evaluation.call_error;
	r_error_text = evaluation.error_text;
	return false;
}
