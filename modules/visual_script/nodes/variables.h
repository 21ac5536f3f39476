// Variables. Local ones belong to one call: all nodes of a function with the same name share the value. Those of the script belong to
// the object that has it. Types only label the ports; values stay what they are.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// Not registered: the classes below bind its methods as their own.
class VisualScriptLocalVariableNode : public VisualScriptSequencedNode {
protected:
	// Nodes are matched by this name, so new nodes refer to the same local variable until one is
	// renamed.
	StringName var_name = "new_local";
	// NIL leaves the ports untyped.
	Variant::Type var_type = Variant::NIL;

	// Its body is in the .cpp file, so only code there can call it. T is the registered class that
	// receives the bindings.
	template <typename T>
	static void _bind_settings();

public:
	int get_output_value_port_count() const override { return 1; }
	String get_category() const override { return "data"; }
	// Always succeeds, even for an empty name.
	bool get_local_variable_name(String &r_name) const override;

	void set_var_name(const StringName &p_name) { change_setting(this, var_name, p_name); }
	StringName get_var_name() const { return var_name; }
	// Notifies about the ports on each call, even when the type stays the same.
	void set_var_type(Variant::Type p_type);
	Variant::Type get_var_type() const { return var_type; }
};

// Reads the local variable. Sequence flow does not pass through it, because it switches off both
// the sequence input and the sequence outputs of its base.
class QNRVisualScriptLocalVar : public VisualScriptLocalVariableNode {
	OBJECT_CLASS(QNRVisualScriptLocalVar, QNRVisualScriptNode);

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return 0; }
	bool has_input_sequence_port() const override { return false; }
	// The variable's name is the port label here, since the caption is fixed and would not tell
	// two such nodes apart.
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(to_variant_type(var_type), var_name); }
	String get_caption() const override { return "Get Local Var"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

// Assigns the local variable and stays in the sequence flow, so the moment of the assignment is
// set by the wiring.
class QNRVisualScriptLocalVarSet : public VisualScriptLocalVariableNode {
	OBJECT_CLASS(QNRVisualScriptLocalVarSet, QNRVisualScriptNode);

protected:
	static void _bind_methods();

public:
	int get_input_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_port) const override { return PropertyInfo(to_variant_type(var_type), "set"); }
	// Carries the value that has just been stored, and so has the same type as the input.
	PropertyInfo get_output_value_port_info(int p_port) const override { return PropertyInfo(to_variant_type(var_type), "get"); }
	String get_caption() const override { return "Set Local Var"; }
	// The ports are labelled "set" and "get", so the variable's name has to be shown here.
	String get_text() const override { return var_name; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

// Not registered: the classes below bind its methods as their own.
class VisualScriptVariableNode : public VisualScriptSequencedNode {
protected:
	// Empty until set. A name that the script lacks is accepted here: the ports are then untyped,
	// and the step fails with an error.
	StringName variable;

	// As the script declares the variable.
	PropertyInfo _get_variable_port_info(const char *p_name) const;
	template <typename T>
	static void _bind_settings();

public:
	String get_category() const override { return "data"; }
	void validate_property_info(PropertyInfo &r_property) const override;

	// Port types and captions depend on this name, so changes should go through this setter and
	// not directly to the field.
	void set_variable(const StringName &p_name) { change_setting(this, variable, p_name); }
	StringName get_variable() const { return variable; }
};

// Reads a variable of the script instance. Like the local getter it has no sequence ports.
class QNRVisualScriptVariableGet : public VisualScriptVariableNode {
	OBJECT_CLASS(QNRVisualScriptVariableGet, QNRVisualScriptNode);

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return 0; }
	bool has_input_sequence_port() const override { return false; }
	int get_output_value_port_count() const override { return 1; }
	// Takes its type from the script's declaration and not from the value held at run time.
	PropertyInfo get_output_value_port_info(int p_port) const override { return _get_variable_port_info("value"); }
	String get_caption() const override { return "Get " + String(variable); }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};

// Assigns a variable of the script instance. Unlike the local setter, its runtime step writes no
// output value.
class QNRVisualScriptVariableSet : public VisualScriptVariableNode {
	OBJECT_CLASS(QNRVisualScriptVariableSet, QNRVisualScriptNode);

protected:
	static void _bind_methods();

public:
	int get_input_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_port) const override { return _get_variable_port_info("set"); }
	String get_caption() const override { return "Set " + String(variable); }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
};
