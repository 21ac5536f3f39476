// Works out one line of text over named inputs.
#pragma once

#include "core/algorithms/expression.h"
#include "modules/visual_script/visual_script_node.h"

class QNRVisualScriptExpression : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptExpression, QNRVisualScriptNode);

	// The text refers to an input by `name`. The type describes the port and isn't checked when
	// the expression runs.
	struct Input {
		Variant::Type type = Variant::NIL;
		String name;
	};

	Vector<Input> inputs;
	// NIL means that a result of any type will do.
	Variant::Type output_type = Variant::NIL;
	String expression;
	// Both sequence ports come and go with this, so the node either stands in a sequence or only
	// gives a value.
	bool sequenced = false;
	// Of the last build, which objects that were made meanwhile go on using. Null when something has changed since.
	Ref<Expression> tree;

	// Inputs that remain keep their names and types. Those beyond a smaller count are dropped from
	// the end.
	void _set_input_count(int p_count);

protected:
	// Handled by name and not bound one by one, since the number of properties grows with the
	// number of inputs.
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	int get_output_sequence_port_count() const override { return sequenced ? 1 : 0; }
	bool has_input_sequence_port() const override { return sequenced; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override { return inputs.size(); }
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(output_type, "result"); }
	String get_caption() const override { return "Expression"; }
	String get_text() const override { return expression; }
	String get_category() const override { return "operators"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

void register_expression_node();
