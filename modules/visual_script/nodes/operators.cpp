/*
 * Computes values from other values at run time: operators, a choice between two inputs, and
 * reading or writing an element. Each node class describes its ports and creates a small instance
 * whose step does the work on pointers to inputs and outputs. For operators, a single table
 * indexed by Variant::Operator supplies names, captions, input counts and port types to the ports,
 * the property choices and the error texts. The type set on a node shapes its ports alone; it is
 * not handed to the instance, which works with the values as they come.
 */
#include "modules/visual_script/nodes/operators.h"

#include "core/formats/variant_parser.h"
#include "core/translation/translation.h"

#include <iterator>

// Operator

namespace {

// What the node shows and how its ports look for one operator. The calculation itself is left to
// Variant::evaluate.
struct OperatorInfo {
	// Used for the choices of the "operator" property and at the start of error texts.
	const char *name;
	// Wide characters, because captions contain signs such as ≤ and × that are not ASCII.
	const CharType *caption;
	// 1 or 2. With 1 the instance treats the operator as unary.
	int input_count;
	// Nil where the node's own type holds.
	Variant::Type input_type;
	// Nil has the same meaning as for the inputs. Comparisons take the node's type but give a
	// bool, so the two types are kept apart.
	Variant::Type output_type;
};

} // namespace

// By `Variant::Operator`.
static constexpr OperatorInfo OPERATORS[] = {
	{ "Are Equal", u"A = B", 2, Variant::NIL, Variant::BOOL },
	{ "Are Not Equal", u"A ≠ B", 2, Variant::NIL, Variant::BOOL },
	{ "Less Than", u"A < B", 2, Variant::NIL, Variant::BOOL },
	{ "Less Than or Equal", u"A ≤ B", 2, Variant::NIL, Variant::BOOL },
	{ "Greater Than", u"A > B", 2, Variant::NIL, Variant::BOOL },
	{ "Greater Than or Equal", u"A ≥ B", 2, Variant::NIL, Variant::BOOL },
	{ "Add", u"A + B", 2, Variant::NIL, Variant::NIL },
	{ "Subtract", u"A - B", 2, Variant::NIL, Variant::NIL },
	{ "Multiply", u"A × B", 2, Variant::NIL, Variant::NIL },
	{ "Divide", u"A ÷ B", 2, Variant::NIL, Variant::NIL },
	{ "Negate", u"¬ A", 1, Variant::NIL, Variant::NIL },
	{ "Positive", u"+ A", 1, Variant::NIL, Variant::NIL },
	{ "Remainder", u"A mod B", 2, Variant::INT, Variant::INT },
	{ "Concatenate", u"A .. B", 2, Variant::STRING, Variant::STRING },
	{ "Bit Shift Left", u"A << B", 2, Variant::INT, Variant::INT },
	{ "Bit Shift Right", u"A >> B", 2, Variant::INT, Variant::INT },
	{ "Bit And", u"A & B", 2, Variant::INT, Variant::INT },
	{ "Bit Or", u"A | B", 2, Variant::INT, Variant::INT },
	{ "Bit Xor", u"A ^ B", 2, Variant::INT, Variant::INT },
	{ "Bit Negate", u"~A", 1, Variant::INT, Variant::INT },
	{ "And", u"A and B", 2, Variant::BOOL, Variant::BOOL },
	{ "Or", u"A or B", 2, Variant::BOOL, Variant::BOOL },
	{ "Xor", u"A xor B", 2, Variant::BOOL, Variant::BOOL },
	{ "Not", u"not A", 1, Variant::BOOL, Variant::BOOL },
	{ "In", u"A in B", 2, Variant::NIL, Variant::BOOL },
};
// Checks the number of entries, not their order, which has to follow the enum.
static_assert(std::size(OPERATORS) == Variant::OP_MAX);

// The node's operator may be a number outside the enum, so the table is read only after a range
// check. UNKNOWN then stands in, with two untyped inputs and an empty caption. It is static
// because a reference to it is returned.
static const OperatorInfo &get_info(Variant::Operator p_op) {
	static constexpr OperatorInfo UNKNOWN = { "", u"", 2, Variant::NIL, Variant::NIL };
	return p_op >= 0 && p_op < Variant::OP_MAX ? OPERATORS[p_op] : UNKNOWN;
}

class VisualScriptNodeInstanceOperator : public VisualScriptNodeInstance {
	// A Nil value that takes the place of B for unary operators.
	const Variant nothing;

public:
	Variant::Operator op;
	// Has to agree with the number of inputs, since step reads a second one whenever this is
	// false.
	bool unary;

	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		const Variant &a = *p_inputs[0];
		// A unary node has a single input port, so p_inputs[1] must not be read for it.
		const Variant &b = unary ? nothing : *p_inputs[1];
		Variant result;
		bool is_valid;
		Variant::evaluate(op, a, b, result, is_valid);
		if (unlikely(!is_valid)) {
			// Has to come before the result is moved to the output, because a String in it may be
			// the message.
			_fail(a, b, result, r_error, r_error_text);
		}
		*p_outputs[0] = std::move(result);
		return 0;
	}

private:
	// Picks the most precise text at hand: the message that evaluate left in the result, or else
	// the operator's name with the types it was given. Adding an int and a Dictionary gives "Add:
	// Invalid arguments: A: int  B: Dictionary", before translation.
	void _fail(const Variant &p_a, const Variant &p_b, const Variant &p_result, Variant::CallError &r_error, String &r_error_text) const {
		String text;
		if (p_result.get_type() == Variant::STRING) {
			// What was wrong with the values, while their types are fine.
			text = p_result;
		} else if (unary) {
			text = get_info(op).name + tr(": Invalid argument of type: ") + Variant::get_type_name(p_a.get_type());
		} else {
			text = get_info(op).name + tr(": Invalid arguments: ") + "A: " + Variant::get_type_name(p_a.get_type()) +
					"  B: " + Variant::get_type_name(p_b.get_type());
		}
		fail_step(r_error, r_error_text, text);
	}
};

VisualScriptNodeInstance *QNRVisualScriptOperator::create_node_instance(VisualScriptInstance *p_instance) {
	VisualScriptNodeInstanceOperator *instance = memnew(VisualScriptNodeInstanceOperator);
	instance->op = op;
	// Taken from the same table as the ports, so the instance cannot disagree with them.
	instance->unary = get_input_value_port_count() == 1;
	return instance;
}

PropertyInfo QNRVisualScriptOperator::_get_port_info(Variant::Type p_type, const char *p_name) const {
	// A fixed type from the table wins over the node's own. With typed set to Vector2, Multiply
	// shows Vector2 ports, while Remainder still shows int.
	return PropertyInfo(p_type == Variant::NIL ? to_variant_type(typed) : p_type, p_name);
}

int QNRVisualScriptOperator::get_input_value_port_count() const { return get_info(op).input_count; }

PropertyInfo QNRVisualScriptOperator::get_input_value_port_info(int p_idx) const {
	FAIL_INDEX_V(p_idx, 2, PropertyInfo());
	return _get_port_info(get_info(op).input_type, p_idx == 0 ? "A" : "B");
}

PropertyInfo QNRVisualScriptOperator::get_output_value_port_info(int p_idx) const { return _get_port_info(get_info(op).output_type, ""); }

String QNRVisualScriptOperator::get_caption() const { return get_info(op).caption; }

void QNRVisualScriptOperator::_bind_methods() {
	ClassDB::bind_method({ "set_operator", "op" }, &QNRVisualScriptOperator::set_operator);
	ClassDB::bind_method({ "get_operator" }, &QNRVisualScriptOperator::get_operator);
	ClassDB::bind_method({ "set_typed", "type" }, &QNRVisualScriptOperator::set_typed);
	ClassDB::bind_method({ "get_typed" }, &QNRVisualScriptOperator::get_typed);
	List<String> names;
	// Names are added in table order, so the position of a choice equals the operator's number
	// that the property stores.
	for (const OperatorInfo &info : OPERATORS) {
		names.push_back(info.name);
	}
	BIND_PROPERTY(PropertyInfo(Variant::INT, "operator", PROPERTY_HINT_ENUM, join_names(names)), "set_operator", "get_operator");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "type", PROPERTY_HINT_ENUM, get_type_choices("Any")), "set_typed", "get_typed");
}

// Select

class VisualScriptNodeInstanceSelect : public VisualScriptNodeInstance {
public:
	// The condition is converted to bool, so values of other types work as well. True picks input
	// 1, which is "a", and false picks input 2, which is "b".
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &, String &) override {
		*p_outputs[0] = *p_inputs[bool(*p_inputs[0]) ? 1 : 2];
		return 0;
	}
};

VisualScriptNodeInstance *QNRVisualScriptSelect::create_node_instance(VisualScriptInstance *p_instance) {
	// Nothing is copied over: the node's type matters for the ports alone.
	return memnew(VisualScriptNodeInstanceSelect);
}

PropertyInfo QNRVisualScriptSelect::get_input_value_port_info(int p_idx) const {
	return p_idx == 0 ? PropertyInfo(Variant::BOOL, "cond") : PropertyInfo(to_variant_type(typed), p_idx == 1 ? "a" : "b");
}

void QNRVisualScriptSelect::_bind_methods() {
	ClassDB::bind_method({ "set_typed", "type" }, &QNRVisualScriptSelect::set_typed);
	ClassDB::bind_method({ "get_typed" }, &QNRVisualScriptSelect::get_typed);
	BIND_PROPERTY(PropertyInfo(Variant::INT, "type", PROPERTY_HINT_ENUM, get_type_choices("Any")), "set_typed", "get_typed");
}

// Index

static int fail_with_value(const char *p_text, const Variant &p_value, Variant::CallError &r_error, String &r_error_text) {
	String value;
	// Writes the value out as text, so the message shows its content and not just its type.
	VariantWriter::write_to_string(p_value, value);
	return fail_step(r_error, r_error_text, p_text + value);
}

// Needs no settings, as both the base and the index arrive as inputs.
class VisualScriptNodeInstanceIndexGet : public VisualScriptNodeInstance {
public:
	int step(const Variant **p_inputs, Variant **p_outputs, StartMode, Variant *, Variant::CallError &r_error,
			String &r_error_text) override {
		bool is_valid;
		Variant element = p_inputs[0]->get(*p_inputs[1], &is_valid);
		// The text is built from the base before the output is written.
		const int result = likely(is_valid) ? 0 : fail_with_value("Invalid get: ", *p_inputs[0], r_error, r_error_text);
		*p_outputs[0] = std::move(element);
		return result;
	}
};

VisualScriptNodeInstance *QNRVisualScriptIndexGet::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceIndexGet);
}

class VisualScriptNodeInstanceIndexSet : public VisualScriptNodeInstance {
public:
	int step(const Variant **p_inputs, Variant **, StartMode, Variant *, Variant::CallError &r_error, String &r_error_text) override {
		// Inputs are const, so set is called on a local Variant. For an Array it refers to the
		// same elements as the input, which is how the change gets out.
		Variant base = *p_inputs[0];
		bool is_valid;
		base.set(*p_inputs[1], *p_inputs[2], &is_valid);
		return likely(is_valid) ? 0 : fail_with_value("Invalid set: ", *p_inputs[1], r_error, r_error_text);
	}
};

VisualScriptNodeInstance *QNRVisualScriptIndexSet::create_node_instance(VisualScriptInstance *p_instance) {
	return memnew(VisualScriptNodeInstanceIndexSet);
}
