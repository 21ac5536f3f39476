// Emits one of the script's own signals. Its inputs are what the script declares as the signal's arguments.
#pragma once

#include "modules/visual_script/visual_script_node.h"

class QNRVisualScriptEmitSignal : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptEmitSignal, QNRVisualScriptNode);

	StringName signal;

	// The inputs are the signal's arguments, so a change of one is a change of the other.
	void signal_arguments_changed() { ports_changed_notify(); }

protected:
	static void _bind_methods();

public:
	// Emitting is a step in a sequence, with one way in and one way out, and `step` takes that
	// exit in every case.
	int get_output_sequence_port_count() const override { return 1; }
	bool has_input_sequence_port() const override { return true; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override;
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(); }
	String get_caption() const override { return "Emit " + String(signal); }
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void custom_signal_changed(const StringName &p_signal) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	// The name isn't checked against the script. An undeclared one is kept and gives a node
	// without inputs, and setting the present name again sends no notice.
	void set_signal(const StringName &p_name);
	StringName get_signal() const { return signal; }
};

void register_emit_signal_node();
