// Nodes that work a value out of others, and those that read and write elements.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// One class for all operators. Changing op can change the number of ports, their types and the
// caption, as these are looked up anew on each call.
class QNRVisualScriptOperator : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptOperator, QNRVisualScriptNode);

	// Files may hold any number for both.
	Variant::Operator op = Variant::OP_ADD;
	// Of the ports that may be of any type.
	Variant::Type typed = Variant::NIL;

	// Nil as p_type means that the operator leaves the type open and the node's own is used.
	PropertyInfo _get_port_info(Variant::Type p_type, const char *p_name) const;

protected:
	static void _bind_methods();

public:
	int get_input_value_port_count() const override;
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override;
	String get_category() const override { return "operators"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	// Stores the number unchecked. Lookups by it go through a range check in the .cpp file.
	void set_operator(Variant::Operator p_op) { change_setting(this, op, p_op); }
	Variant::Operator get_operator() const { return op; }
	// Also stored as given. to_variant_type is applied when port information is built, so
	// get_typed returns exactly what was set.
	void set_typed(Variant::Type p_type) { change_setting(this, typed, p_type); }
	Variant::Type get_typed() const { return typed; }
};

// Passes on one of two values, depending on a condition.
class QNRVisualScriptSelect : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptSelect, QNRVisualScriptNode);

	// Describes "a", "b" and the output. The condition is a bool whatever is set here.
	Variant::Type typed = Variant::NIL;

protected:
	static void _bind_methods();

public:
	// In the order cond, a, b, which the instance relies on when it picks input 1 or 2.
	int get_input_value_port_count() const override { return 3; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(to_variant_type(typed), "out"); }
	String get_caption() const override { return "Select"; }
	String get_text() const override { return "a if cond, else b"; }
	String get_category() const override { return "operators"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_typed(Variant::Type p_type) { change_setting(this, typed, p_type); }
	Variant::Type get_typed() const { return typed; }
};

// Reads one element of a base value, such as an array entry or a member.
class QNRVisualScriptIndexGet : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptIndexGet, QNRVisualScriptNode);

public:
	int get_input_value_port_count() const override { return 2; }
	// Both ports are Nil, as base and index may be of any type. A combination that does not fit
	// shows up only when the step runs.
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(Variant::NIL, p_idx == 0 ? "base" : "index"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(); }
	String get_caption() const override { return "Get Index"; }
	String get_category() const override { return "operators"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

// Changes what is shared, such as arrays and objects. Of any other base it only changes a copy.
class QNRVisualScriptIndexSet : public VisualScriptSequencedNode {
	// Has no value output, so a changed copy of the base cannot be passed on from here.
	OBJECT_CLASS(QNRVisualScriptIndexSet, QNRVisualScriptNode);

public:
	// The order base, index, value is the one in which the instance reads its inputs.
	int get_input_value_port_count() const override { return 3; }
	PropertyInfo get_input_value_port_info(int p_idx) const override {
		return PropertyInfo(Variant::NIL, p_idx == 0 ? "base" : p_idx == 1 ? "index" : "value");
	}
	String get_caption() const override { return "Set Index"; }
	String get_category() const override { return "operators"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};
