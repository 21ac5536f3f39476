// Nodes whose ports are lists that a project edits, and the one that puts its inputs into an array.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

// Base for nodes whose ports are data rather than code. A subclass sets flags to say which parts
// may be edited, or overrides the is_..._editable methods.
class VisualScriptLists : public QNRVisualScriptNode {
	OBJECT_CLASS(VisualScriptLists, QNRVisualScriptNode);

protected:
	// A new port has type Nil, which stands for any type.
	struct Port {
		String name;
		Variant::Type type = Variant::NIL;
	};

	// What may be changed. Names need all of the first four.
	enum Flags : int {
		// Each of these two is a single bit, so testing for a nonzero result is enough.
		OUTPUT_EDITABLE = 1,
		INPUT_EDITABLE = 8,
		// Covers four bits, the two above among them, so it has to be compared as a whole.
		NAMES_EDITABLE = 15,
		TYPES_EDITABLE = 16,
	};

	Vector<Port> inputports;
	Vector<Port> outputports;
	// With 0 the ports cannot be edited at all.
	int flags = 0;
	// Gives the node one sequence input and one sequence output, or neither.
	bool sequenced = false;

	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;
	static void _bind_methods();

private:
	void _set_count(Vector<Port> &r_ports, int p_count);
	bool _set_field(Port &r_port, const String &p_field, const Variant &p_value);
	void _add_port(Vector<Port> &r_ports, Variant::Type p_type, const String &p_name, int p_index);

public:
	int get_output_sequence_port_count() const override { return sequenced ? 1 : 0; }
	bool has_input_sequence_port() const override { return sequenced; }
	String get_output_sequence_port_text(int p_port) const override { return String(); }
	int get_input_value_port_count() const override { return inputports.size(); }
	int get_output_value_port_count() const override { return outputports.size(); }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;

	virtual bool is_output_port_editable() const { return flags & OUTPUT_EDITABLE; }
	// A plain nonzero test would be wrong here: with flags at 8, 8 & 15 is 8, which is nonzero but
	// not 15, so names stay fixed although inputs can be added.
	virtual bool is_output_port_name_editable() const { return (flags & NAMES_EDITABLE) == NAMES_EDITABLE; }
	virtual bool is_output_port_type_editable() const { return flags & TYPES_EDITABLE; }
	virtual bool is_input_port_editable() const { return flags & INPUT_EDITABLE; }
	virtual bool is_input_port_name_editable() const { return (flags & NAMES_EDITABLE) == NAMES_EDITABLE; }
	virtual bool is_input_port_type_editable() const { return flags & TYPES_EDITABLE; }

	// At the end for an index below 0. All do nothing when that may not be changed.
	void add_input_data_port(Variant::Type p_type, const String &p_name, int p_index);
	void set_input_data_port_name(int p_idx, const String &p_name);
	void set_input_data_port_type(int p_idx, Variant::Type p_type);
	void remove_input_data_port(int p_argidx);
	void add_output_data_port(Variant::Type p_type, const String &p_name, int p_index);
	void set_output_data_port_name(int p_idx, const String &p_name);
	void set_output_data_port_type(int p_idx, Variant::Type p_type);
	void remove_output_data_port(int p_argidx);
};

// Any number of inputs up to the port limit, and one fixed output.
class VisualScriptComposeArray : public VisualScriptLists {
	OBJECT_CLASS(VisualScriptComposeArray, VisualScriptLists);

public:
	// The output is described here and not in outputports, which INPUT_EDITABLE alone leaves
	// closed to editing.
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_output_value_port_info(int p_idx) const override { return PropertyInfo(Variant::ARRAY, "out"); }
	String get_caption() const override { return "Compose Array"; }
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	// Only inputs can be added and removed. The setters for port names and types do nothing, as
	// their bits are missing.
	VisualScriptComposeArray() { flags = INPUT_EDITABLE; }
};
