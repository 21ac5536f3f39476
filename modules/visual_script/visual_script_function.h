// The node that a function starts with: its arguments are its outputs.
#pragma once

#include "modules/visual_script/visual_script_node.h"

// Holds the signature and the settings of a graph function and shows them as a node that has no
// inputs of either kind and a single sequence output. The list of arguments decides the value
// outputs, so changing it changes the shape of the node. VisualScriptInstance asks the entry node
// of a function for its RPC mode.
class QNRVisualScriptFunction : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptFunction, QNRVisualScriptNode);

	struct Argument {
		String name;
		Variant::Type type = Variant::NIL;
		PropertyHint hint = PROPERTY_HINT_NONE;
		String hint_string;
	};

	static constexpr int MAX_STACK_SIZE = 100000;

	Vector<Argument> arguments;
	// Without a flow stack nothing comes back to a node that has pushed.
	bool stackless = false;
	int stack_size = 256;
	// Kept as a plain int that VisualScriptInstance::get_rpc_mode casts to RPCMode, so only values
	// of that enum belong here.
	int rpc_mode = 0;
	bool sequenced = true;
	String caption = "Function:";

	void _set_argument_count(int p_count);

protected:
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	int get_output_sequence_port_count() const override { return 1; }
	bool has_input_sequence_port() const override { return false; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override { return 0; }
	// One port per argument: VisualScriptInstance::_make_nodes compares this count with the
	// wiring's and gives up a wiring that differs.
	int get_output_value_port_count() const override { return arguments.size(); }
	PropertyInfo get_input_value_port_info(int p_port) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override { return caption; }
	String get_text() const override { return get_name(); }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	int get_argument_count() const { return arguments.size(); }
	String get_argument_name(int p_argidx) const;
	Variant::Type get_argument_type(int p_argidx) const;
	bool is_stackless() const { return stackless; }
	int get_stack_size() const { return stack_size; }
	int get_rpc_mode() const { return rpc_mode; }
	// Whether the function does more than give a value.
	bool is_sequenced() const { return sequenced; }
	virtual void set_caption(const String &p_caption) { caption = p_caption; }
};
