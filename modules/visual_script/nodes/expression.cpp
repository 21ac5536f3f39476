/*
 * Evaluates a line of text over named inputs, with the graph's built-in functions to call. The
 * text, the types and the inputs are dynamic properties, and each change that `_set` accepts drops
 * the parsed tree. `create_node_instance` parses again when there is none and shares the tree
 * among the runtime objects made until the next change. A parse error doesn't stop an object from
 * being made: it travels along and makes `step` fail.
 */
#include "modules/visual_script/nodes/expression.h"

#include "modules/visual_script/nodes/built_in_functions.h"
#include "modules/visual_script/visual_script_language.h"
#include "modules/visual_script/visual_script_node_helpers.h"

// Filled in by position, so the entries must keep the order of the fields in
// `Expression::Dialect`. The functions are those of the built-in function node, so both know the
// same names.
static constexpr Expression::Dialect DIALECT = {
	false,
	QNRVisualScriptBuiltinFunc::FUNC_MAX,
	QNRVisualScriptBuiltinFunc::find_func_by_name,
	QNRVisualScriptBuiltinFunc::get_func_name,
	QNRVisualScriptBuiltinFunc::get_func_input_count,
	QNRVisualScriptBuiltinFunc::call_builtin_func,
	"Invalid operands to operator %s: %s and %s.",
	"Invalid index of type %s for base of type %s.",
	"Invalid index '%s' for base of type %s.",
	"Invalid arguments to construct '%s'.",
};

class VisualScriptNodeInstanceExpression : public VisualScriptNodeInstance {
public:
	VisualScriptInstance *script_instance;
	Ref<Expression> tree;
	// Empty when the text could be read.
	String parse_error;
	// NIL stands for any type and turns off the check of the result.
	Variant::Type output_type;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		// A tree that couldn't be parsed is never evaluated.
		if (!parse_error.empty()) {
			return fail_step(r_error, r_error_text, parse_error);
		}
		// In a ring of nodes the output is an input, too.
		Variant result;
		if (!tree->evaluate(p_inputs, script_instance->get_owner(), result, r_error, r_error_text)) {
			// A failed evaluation may leave the code at CALL_OK. Without another code the step
			// would pass for a success, although no output was written.
			if (r_error.error == Variant::CallError::CALL_OK) {
				r_error.error = Variant::CallError::CALL_ERROR_INVALID_METHOD;
			}
			return 0;
		}
		// Read before the move below, after which `result` no longer has a type to rely on.
		const Variant::Type type = result.get_type();
		*p_outputs[0] = std::move(result);
		// This only checks and converts nothing: an int for a float output passes and stays an
		// int. When the check fails, the output already holds the result.
		if (output_type != Variant::NIL && !Variant::can_convert_strict(type, output_type)) {
			return fail_step(r_error, r_error_text,
					"Can't convert expression result from " + Variant::get_type_name(type) + " to " + Variant::get_type_name(output_type) +
							".");
		}
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptExpression::create_node_instance(VisualScriptInstance *p_instance) {
	// Several threads may make objects with one script.
	const MutexLock lock(VisualScriptLanguage::instances_lock);
	if (tree.is_null()) {
		Vector<String> names;
		for (const Input &input : inputs) {
			// The names go in port order, because `evaluate` gets the inputs as a bare array and
			// can tell them apart by position only.
			names.push_back(input.name);
		}
		tree.instance();
		tree->parse_dialect(DIALECT, expression, names);
	}
	VisualScriptNodeInstanceExpression *instance = memnew(VisualScriptNodeInstanceExpression);
	instance->script_instance = p_instance;
	instance->tree = tree;
	instance->parse_error = tree->get_error_text();
	instance->output_type = output_type;
	return instance;
}

PropertyInfo QNRVisualScriptExpression::get_input_value_port_info(int p_idx) const {
	FAIL_INDEX_V(p_idx, inputs.size(), PropertyInfo());
	return PropertyInfo(inputs[p_idx].type, inputs[p_idx].name);
}

void QNRVisualScriptExpression::_set_input_count(int p_count) {
	FAIL_IF(p_count > MAX_PORTS, "An expression takes at most " + itos(MAX_PORTS) + " inputs.");
	const int old_count = inputs.size();
	// New inputs take the type of the last one, or the output's type when there is none. It must
	// be read before the resize. With an int "a" and a float "b", going to 4 adds "c" and "d",
	// both float.
	const Variant::Type type = old_count == 0 ? output_type : inputs[old_count - 1].type;
	inputs.resize(p_count);
	for (int i = old_count; i < inputs.size(); ++i) {
		inputs.write[i] = { type, String::chr('a' + i) };
	}
}

// "input_0/type" is the field "type" of the first one.
static bool parse_input_property(const String &p_name, int &r_idx, String &r_field) {
	const String prefix = "input_";
	// For "input_3/name" the rest is "3/name", which gives 3 and "name". The prefix is tested
	// last, so both results are filled in for other names too and count only when this returns
	// true.
	const String rest = p_name.substr(prefix.length(), p_name.length());
	r_idx = rest.get_slice("/", 0).to_int();
	r_field = rest.get_slice("/", 1);
	return p_name.begins_with(prefix);
}

bool QNRVisualScriptExpression::_set(const StringName &p_name, const Variant &p_value) {
	int idx;
	String field;
	if (p_name == "expression") {
		expression = p_value;
	} else if (p_name == "out_type") {
		output_type = to_variant_type(p_value);
	} else if (p_name == "sequenced") {
		sequenced = p_value;
	} else if (p_name == "input_count") {
		// This name begins with "input_" as well, so it has to be tested before the names of
		// single inputs.
		_set_input_count(p_value);
	} else if (parse_input_property(p_name, idx, field)) {
		FAIL_INDEX_V(idx, inputs.size(), false);
		if (field == "type") {
			inputs.write[idx].type = to_variant_type(p_value);
		} else if (field == "name") {
			inputs.write[idx].name = p_value;
		} else {
			return false;
		}
	} else {
		return false;
	}
	// Runtime objects that already exist hold their own reference and keep the old tree.
	tree.unref();
	ports_changed_notify();
	return true;
}

bool QNRVisualScriptExpression::_get(const StringName &p_name, Variant &r_value) const {
	int idx;
	String field;
	if (p_name == "expression") {
		r_value = expression;
	} else if (p_name == "out_type") {
		r_value = output_type;
	} else if (p_name == "sequenced") {
		r_value = sequenced;
	} else if (p_name == "input_count") {
		r_value = inputs.size();
	} else if (parse_input_property(p_name, idx, field)) {
		FAIL_INDEX_V(idx, inputs.size(), false);
		if (field == "type") {
			r_value = inputs[idx].type;
		} else if (field == "name") {
			r_value = inputs[idx].name;
		} else {
			return false;
		}
	} else {
		return false;
	}
	return true;
}

void QNRVisualScriptExpression::_get_property_list(List<PropertyInfo> *p_list) const {
	const String types = get_type_choices("Any");
	// Stored with the node but not shown among the editor's properties.
	p_list->push_back(PropertyInfo(Variant::STRING, "expression", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_NOEDITOR));
	p_list->push_back(PropertyInfo(Variant::INT, "out_type", PROPERTY_HINT_ENUM, types));
	// Listed before the inputs, because `_set` refuses an input that isn't there yet: the count
	// must be restored first.
	p_list->push_back(PropertyInfo(Variant::INT, "input_count", PROPERTY_HINT_RANGE, "0,64,1"));
	p_list->push_back(PropertyInfo(Variant::BOOL, "sequenced"));
	for (int i = 0; i < inputs.size(); ++i) {
		p_list->push_back(PropertyInfo(Variant::INT, "input_" + itos(i) + "/type", PROPERTY_HINT_ENUM, types));
		p_list->push_back(PropertyInfo(Variant::STRING, "input_" + itos(i) + "/name"));
	}
}

void register_expression_node() { VisualScriptLanguage::singleton->add_node_class<QNRVisualScriptExpression>("operators/expression"); }
