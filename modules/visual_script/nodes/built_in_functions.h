// Calls one of the functions that every visual script knows. Expressions know the same.
#pragma once

#include "modules/visual_script/visual_script_node.h"

class QNRVisualScriptBuiltinFunc : public QNRVisualScriptNode {
	OBJECT_CLASS(QNRVisualScriptBuiltinFunc, QNRVisualScriptNode);

public:
	// The constants that scripts know are in the table of functions.
	enum BuiltinFunc : int { FUNC_MAX = 69 };

private:
	BuiltinFunc func = BuiltinFunc(0);

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return has_input_sequence_port() ? 1 : 0; }
	bool has_input_sequence_port() const override;
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override { return get_func_input_count(func); }
	int get_output_value_port_count() const override;
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override { return get_func_name(func); }
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_func(BuiltinFunc p_which);
	BuiltinFunc get_func() const { return func; }

	static String get_func_name(int p_func);
	// FUNC_MAX when there is none.
	static int find_func_by_name(const String &p_name);
	static int get_func_input_count(int p_func);
	// Writes the result only when there is one.
	static void call_builtin_func(
			int p_func, const Variant **p_inputs, Variant &r_return, Variant::CallError &r_error, String &r_error_str);
};

void register_builtin_func_nodes();
