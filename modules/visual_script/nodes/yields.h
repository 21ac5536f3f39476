// Nodes that suspend a call: until the next frame, for some time, or until an object emits a signal.
#pragma once

#include "modules/visual_script/visual_script_node_helpers.h"

class QNRVisualScriptYield : public VisualScriptSequencedNode {
	OBJECT_CLASS(QNRVisualScriptYield, QNRVisualScriptNode);

public:
	enum YieldMode : int {
		// The call ends and gives a state that can't be resumed.
		YIELD_RETURN,
		YIELD_FRAME,
		YIELD_PHYSICS_FRAME,
		YIELD_WAIT,
	};

private:
	YieldMode mode = YIELD_FRAME;
	// In seconds. It passes while the tree is paused, too.
	float wait_time = 1;

protected:
	static void _bind_methods();

public:
	String get_caption() const override { return mode == YIELD_RETURN ? "Yield" : "Wait"; }
	String get_text() const override;
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_yield_mode(YieldMode p_mode) { change_setting(this, mode, p_mode); }
	YieldMode get_yield_mode() { return mode; }
	void set_wait_time(float p_sec) { change_setting(this, wait_time, p_sec); }
	float get_wait_time() { return wait_time; }
};

// Waits for a signal; the outputs are the signal's arguments.
class QNRVisualScriptYieldSignal : public VisualScriptSequencedNode {
	OBJECT_CLASS(QNRVisualScriptYieldSignal, QNRVisualScriptNode);

public:
	// Who emits the signal.
	enum CallMode : int {
		CALL_MODE_SELF,
		CALL_MODE_NODE_PATH,
		CALL_MODE_INSTANCE,
	};

private:
	CallMode call_mode = CALL_MODE_SELF;
	// The class of objects that aren't known yet.
	StringName base_type = "Object";
	NodePath base_path;
	StringName signal;

	StringName _get_base_type() const;

protected:
	static void _bind_methods();

public:
	int get_input_value_port_count() const override { return call_mode == CALL_MODE_INSTANCE ? 1 : 0; }
	int get_output_value_port_count() const override;
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override;
	String get_text() const override;
	String get_category() const override { return "functions"; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_base_type(const StringName &p_type) { change_setting(this, base_type, p_type); }
	StringName get_base_type() const { return base_type; }
	void set_signal(const StringName &p_signal) { change_setting(this, signal, p_signal); }
	StringName get_signal() const { return signal; }
	void set_call_mode(CallMode p_mode) { change_setting(this, call_mode, p_mode); }
	CallMode get_call_mode() const { return call_mode; }
	void set_base_path(const NodePath &p_path) { change_setting(this, base_path, p_path); }
	NodePath get_base_path() const { return base_path; }
};
