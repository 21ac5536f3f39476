// Nodes that write and read a property: of the script's own object, another node, or an object or value that comes in. What the
// target lacks may be a property of the material of the node at `hvk_from_node`.
#pragma once

#include "modules/visual_script/nodes/call_target.h"

// Not registered, as its base.
class VisualScriptPropertyNode : public VisualScriptTargetNode {
protected:
	StringName property;
	// A member of the property's value; empty for all of it.
	StringName index;

	void update_base_type();
	void _call_mode_changed() override { update_base_type(); }
	void _base_path_changed() override;
	// Members of values of that type.
	void _offer_indices(PropertyInfo &r_property, Variant::Type p_type) const;
	static void _bind_properties(const StringName &p_class, const char *p_script_prefix, PropertyHint p_index_hint);

public:
	StringName get_property() const { return property; }
	StringName get_index() const { return index; }

	String get_text() const override;
	void validate_property_info(PropertyInfo &r_property) const override;
};

class QNRVisualScriptPropertySet : public VisualScriptPropertyNode {
	OBJECT_CLASS(QNRVisualScriptPropertySet, QNRVisualScriptNode);

public:
	enum CallMode : int {
		CALL_MODE_SELF,
		CALL_MODE_NODE_PATH,
		CALL_MODE_INSTANCE,
		CALL_MODE_BASIC_TYPE,
	};

	// What is done to the old value with the new one.
	enum AssignOp : int {
		ASSIGN_OP_NONE,
		ASSIGN_OP_ADD,
		ASSIGN_OP_SUB,
		ASSIGN_OP_MUL,
		ASSIGN_OP_DIV,
		ASSIGN_OP_MOD,
		ASSIGN_OP_SHIFT_LEFT,
		ASSIGN_OP_SHIFT_RIGHT,
		ASSIGN_OP_BIT_AND,
		ASSIGN_OP_BIT_OR,
		ASSIGN_OP_BIT_XOR,
		ASSIGN_OP_MAX,
	};

private:
	// Describes properties that no class has.
	PropertyInfo type_cache;
	AssignOp assign_op = ASSIGN_OP_NONE;

	void _basic_type_changed() override { update_base_type(); }
	void adjust_input_index(PropertyInfo &r_info) const;
	void _set_type_cache(const Dictionary &p_cache) { type_cache = PropertyInfo::from_dict(p_cache); }
	Dictionary _get_type_cache() const { return type_cache; }

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return call_mode == TARGET_BASIC_TYPE ? 0 : 1; }
	bool has_input_sequence_port() const override { return call_mode != TARGET_BASIC_TYPE; }
	int get_input_value_port_count() const override { return _has_target_input() ? 2 : 1; }
	int get_output_value_port_count() const override { return _has_target_input() ? 1 : 0; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override;
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_call_mode(CallMode p_mode) { _set_call_mode(p_mode); }
	CallMode get_call_mode() const { return CallMode(call_mode); }
	void set_property(const StringName &p_property);
	void set_index(const StringName &p_index) { _change(index, p_index); }
	void set_assign_op(AssignOp p_op);
	AssignOp get_assign_op() const { return assign_op; }
};

class QNRVisualScriptPropertyGet : public VisualScriptPropertyNode {
	OBJECT_CLASS(QNRVisualScriptPropertyGet, QNRVisualScriptNode);

public:
	enum CallMode : int {
		CALL_MODE_SELF,
		CALL_MODE_NODE_PATH,
		CALL_MODE_INSTANCE,
		CALL_MODE_BASIC_TYPE,
	};

private:
	// The type of properties that no class has.
	Variant::Type type_cache = Variant::NIL;

	void update_cache();
	void _set_type_cache(Variant::Type p_type) { type_cache = to_variant_type(p_type); }
	Variant::Type _get_type_cache() const { return type_cache; }

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return 0; }
	bool has_input_sequence_port() const override { return false; }
	int get_input_value_port_count() const override { return _has_target_input() ? 1 : 0; }
	int get_output_value_port_count() const override { return 1; }
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override { return "Get " + String(property); }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_call_mode(CallMode p_mode) { _set_call_mode(p_mode); }
	CallMode get_call_mode() const { return CallMode(call_mode); }
	void set_property(const StringName &p_property);
	void set_index(const StringName &p_index);
};

// Warns and answers true for properties that objects had once: using them is no error.
bool hvk_is_legacy_properties(const StringName &p_property);

void register_property_nodes();
