// Nodes that decide what runs next. Loops, branches and sequences run one of their outputs and are stepped again when it has ended.
#pragma once

#include "modules/visual_script/visual_script_node.h"

// Describes the ports, captions and settings of the nodes that steer control flow; running them is
// the job of the instance each class makes in create_node_instance. Every node here has a sequence
// input, and its sequence outputs are told apart by index alone, so the order in the port texts is
// also the meaning of the index. Some port counts are fixed, while others are worked out from a
// setting such as return_enabled, steps or case_values. Changing one of those settings therefore
// changes which port indices are valid.
class QNRVisualScriptReturn : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptReturn, QNRVisualScriptNode);

	// Type of the "result" input. It keeps its value while return_enabled is false, but has no
	// effect on the ports then, because the input does not exist.
	Variant::Type return_type = Variant::NIL;
	bool return_enabled = false;

protected:
	static void _bind_methods();

public:
	// With no sequence output, nothing can be connected to run after this node.
	int get_output_sequence_port_count() const override { return 0; }
	bool has_input_sequence_port() const override { return true; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	// Only return_enabled decides whether the input exists; setting a return type alone does not
	// add one.
	int get_input_value_port_count() const override { return return_enabled ? 1 : 0; }
	int get_output_value_port_count() const override { return 0; }
	// The index is ignored because there is at most one input.
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(return_type, "result"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(); }
	String get_caption() const override { return "Return"; }
	String get_text() const override { return get_name(); }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_return_type(Variant::Type p_type);
	Variant::Type get_return_type() const { return return_type; }
	// Without a value the node ends its branch only.
	void set_enable_return_value(bool p_enable);
	bool is_return_value_enabled() const { return return_enabled; }
};

class QNRVisualScriptCondition : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptCondition, QNRVisualScriptNode);

public:
	int get_output_sequence_port_count() const override { return 3; }
	bool has_input_sequence_port() const override { return true; }
	// Index 0 is the true branch and 1 the false branch; any other index reads "done". With three
	// outputs that is just index 2, the way on after either branch.
	String get_output_sequence_port_text(int p_port) const override { return p_port == 0 ? "true" : p_port == 1 ? "false" : "done"; }
	int get_input_value_port_count() const override { return 1; }
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(Variant::BOOL, "cond"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(); }
	String get_caption() const override { return "Condition"; }
	String get_text() const override { return "if (cond) is:  "; }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

class QNRVisualScriptWhile : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptWhile, QNRVisualScriptNode);

public:
	// Output 0 is the loop body and output 1 the way out. Unlike the condition node there is no
	// separate "done", since "exit" already plays that part.
	int get_output_sequence_port_count() const override { return 2; }
	bool has_input_sequence_port() const override { return true; }
	String get_output_sequence_port_text(int p_port) const override { return p_port == 0 ? "repeat" : "exit"; }
	int get_input_value_port_count() const override { return 1; }
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(Variant::BOOL, "cond"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(); }
	String get_caption() const override { return "While"; }
	String get_text() const override { return "while (cond): "; }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

class QNRVisualScriptIterator : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptIterator, QNRVisualScriptNode);

public:
	int get_output_sequence_port_count() const override { return 2; }
	bool has_input_sequence_port() const override { return true; }
	String get_output_sequence_port_text(int p_port) const override { return p_port == 0 ? "each" : "exit"; }
	int get_input_value_port_count() const override { return 1; }
	int get_output_value_port_count() const override { return 1; }
	// Both the input and the element are declared as NIL, so the ports name no particular type for
	// the container or for what it holds.
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(Variant::NIL, "input"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(Variant::NIL, "elem"); }
	String get_caption() const override { return "Iterator"; }
	String get_text() const override { return "for (elem) in (input): "; }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

class QNRVisualScriptSequence : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptSequence, QNRVisualScriptNode);

	// Handed out unchanged as the number of sequence outputs, so the range of this value is the
	// range of the port count. A new node starts with one output.
	int steps = 1;

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return steps; }
	bool has_input_sequence_port() const override { return true; }
	// Labels count from one while ports count from zero: with steps at 3, ports 0, 1 and 2 read
	// "1", "2" and "3".
	String get_output_sequence_port_text(int p_port) const override { return itos(p_port + 1); }
	int get_input_value_port_count() const override { return 0; }
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(); }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(Variant::INT, "current"); }
	String get_caption() const override { return "Sequence"; }
	String get_text() const override { return "in order: "; }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_steps(int p_steps);
	int get_steps() const { return steps; }
};

// Each case has an input with its value and a sequence output; the last of both are the value that is looked for and "done".
class QNRVisualScriptSwitch : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptSwitch, QNRVisualScriptNode);

	// Holds just the type of the case's value. The value itself is not a setting; it arrives at
	// the case's input when the node runs.
	struct Case {
		Variant::Type type = Variant::NIL;
	};

	// The position in this list is the port index on both sides. With three cases, inputs 0 to 2
	// take the case values and input 3 the value to look for, while outputs 0 to 2 belong to the
	// cases and output 3 is "done".
	Vector<Case> case_values;
	// Another than the present one only while the ports change.
	int previous_case_count = 0;

protected:
	// The properties go through these three hooks instead of a _bind_methods, which suits a list
	// of cases whose length differs from node to node.
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// The extra port is there even without cases, so an empty switch still has one input and its
	// "done" output.
	int get_output_sequence_port_count() const override { return case_values.size() + 1; }
	bool has_input_sequence_port() const override { return true; }
	// Outputs of cases have no text of their own; only the index just past the last case is
	// labelled.
	String get_output_sequence_port_text(int p_port) const override { return p_port == case_values.size() ? "done" : ""; }
	bool mixes_value_and_sequence_inputs() const override { return true; }
	int get_input_value_port_count() const override { return case_values.size() + 1; }
	int get_output_value_port_count() const override { return 0; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(); }
	String get_caption() const override { return "Switch"; }
	String get_text() const override { return "'input' is:"; }
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	// The last input and output sit at the index that equals the number of cases. Growing from 2
	// to 3 cases thus moves both from index 2 to 3, and what was connected there has to move
	// along; previous_case_count holds the old index.
	MovedPort get_moved_port() const override;
};

// Whether an object is of a class, or has a script or one that extends it.
class QNRVisualScriptTypeCast : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptTypeCast, QNRVisualScriptNode);

	// Object is the root of the class tree, so the default asks for nothing more specific than
	// being an object.
	StringName base_type = "Object";
	// A path and not a reference to the script, so the setting by itself does not keep the script
	// loaded.
	String base_script;

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return 2; }
	bool has_input_sequence_port() const override { return true; }
	// Index 0 is taken for a match and any other index reads "no". There is no "done" output, so
	// what follows both results has to be connected to both.
	String get_output_sequence_port_text(int p_port) const override { return p_port == 0 ? "yes" : "no"; }
	int get_input_value_port_count() const override { return 1; }
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(Variant::OBJECT, "instance"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override { return "Type Cast"; }
	String get_text() const override;
	String get_category() const override { return "flow_control"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	// Gets the estimates of the inputs along with the output's index, so the answer can draw on
	// what is already known about the object that comes in.
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;

	void set_base_type(const StringName &p_type);
	StringName get_base_type() const { return base_type; }
	void set_base_script(const String &p_path);
	String get_base_script() const { return base_script; }
};

void register_visual_script_flow_control_nodes();
