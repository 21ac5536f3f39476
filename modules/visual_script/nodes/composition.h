// Builds values of built-in types out of their parts, and takes them apart.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

class QNRVisualScriptConstructor : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptConstructor, QNRVisualScriptNode);

	// Set independently of constructor: the type decides the output port and the caption, the
	// constructor the inputs. Whoever changes one has to set the other to match.
	Variant::Type type = Variant::NIL;
	// The inputs are this constructor's arguments.
	MethodInfo constructor;

protected:
	static void _bind_methods();

public:
	int get_input_value_port_count() const override { return constructor.args.size(); }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(to_variant_type(type), "value"); }
	String get_caption() const override { return "Construct " + Variant::get_type_name(to_variant_type(type)); }
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_constructor_type(Variant::Type p_type) { change_setting(this, type, p_type); }
	Variant::Type get_constructor_type() const { return type; }
	void set_constructor(const Dictionary &p_constructor);
	// MethodInfo converts itself to the Dictionary form that set_constructor reads back with
	// from_dict.
	Dictionary get_constructor() const { return constructor; }
};

class QNRVisualScriptDeconstruct : public VisualScriptValueNode {
	OBJECT_CLASS(QNRVisualScriptDeconstruct, QNRVisualScriptNode);

	// An element's position in the list is the index of its output port.
	struct Element {
		StringName name;
		Variant::Type type = Variant::NIL;
	};

	// The elements that a value of the type has, or those that a file names.
	Vector<Element> elements;
	// Changing it through the setter replaces elements, while _set_elem_cache replaces elements
	// and leaves the type alone. Whichever ran last decides the outputs, so the two can differ.
	Variant::Type type = Variant::NIL;

	// Replaces the list without telling anyone; the caller has to announce the new ports
	// afterwards, as set_deconstruct_type does.
	void rebuild_elements();
	void _set_elem_cache(const Array &p_elements);
	Array _get_elem_cache() const;

protected:
	static void _bind_methods();

public:
	// The value to take apart is the single input, whatever the type; only the number of outputs
	// varies.
	int get_input_value_port_count() const override { return 1; }
	int get_output_value_port_count() const override { return elements.size(); }
	PropertyInfo get_input_value_port_info(int p_idx) const override { return PropertyInfo(to_variant_type(type), "value"); }
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override { return "Deconstruct " + Variant::get_type_name(to_variant_type(type)); }
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_deconstruct_type(Variant::Type p_type);
	Variant::Type get_deconstruct_type() const { return type; }
};
