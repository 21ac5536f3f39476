// The nodes of visual scripts.
//
// A `QNRVisualScriptNode` is what a project stores: the node's settings, its ports and texts, and the values of its unconnected
// inputs. `create_node_instance` makes what runs: one `VisualScriptNodeInstance` for each object that has the script, which the
// script instance owns. It copies from its node what it needs, since settings may change while it lives.
//
// A class that answers fixed things only derives from `VisualScriptValueNode` (visual_script_node_helpers.h).
#pragma once

#include "core/object/resource.h"

class QNRVisualScript;
class QNRVisualScriptNode;
class Script;
class VisualScriptInstance;

class VisualScriptNodeInstance {
	friend class VisualScriptInstance;

	int input_port_count = 0;
	int output_port_count = 0;

public:
	enum StartMode : int {
		// Reached along a connection, or run because a later node reads what it gives.
		START_MODE_BEGIN_SEQUENCE,
		// What was run with `STEP_PUSH_STACK_BIT` has ended.
		START_MODE_CONTINUE_SEQUENCE,
		// The call was resumed: working memory 0 holds an array with what it was resumed with.
		START_MODE_RESUME_YIELD,
		// The first step of a sweep, for the kinds of nodes that sweeps run.
		START_MODE_SWEEP_LOOPED_ANIMATION,
		START_MODE_SWEEP_ANIMATION,
		START_MODE_SWEEP_TIMER,
	};

	// What `step` answers: the sequence output to follow, and these.
	enum StepResult : int {
		STEP_OUTPUT_MASK = (1 << 24) - 1,
		// Comes back to this node when that sequence has ended.
		STEP_PUSH_STACK_BIT = 1 << 24,
		// Back to the node before; the call ends when there is none.
		STEP_GO_BACK_BIT = 1 << 25,
		// The sequence ends here.
		STEP_NO_ADVANCE_BIT = 1 << 26,
		// The call ends with working memory 0 as its result.
		STEP_EXIT_FUNCTION_BIT = 1 << 27,
		// The call is suspended; working memory 0 holds a new `VisualScriptFunctionState`, which it fills.
		STEP_YIELD_BIT = 1 << 28,
	};

	// Nodes that want more from a call than to be stepped.
	enum TaskKind : int {
		TASK_KIND_NONE,
		// Stepped after each call and in each idle frame, wherever the flow is.
		TASK_KIND_ANIMATION,
		TASK_KIND_TIMER,
		// Told with `restart` that a call has returned.
		TASK_KIND_SPLIT,
		// What they lead to is made known to other players. The mouse's value output 3 holds the node that was clicked.
		TASK_KIND_TRIGGER,
		TASK_KIND_MOUSE,
	};

	// How many inputs and outputs `step` gets, for nodes whose ports aren't theirs to know.
	int get_input_port_count() const { return input_port_count; }
	int get_output_port_count() const { return output_port_count; }

	// How many values the node keeps between its steps in one call. They are nil when the call starts.
	virtual int get_working_memory_size() const { return 0; }
	// Reads and writes only through these pointers, which don't outlive the step; there is one for each port. Without working
	// memory that is null. A node that fails calls `fail_step` or sets another error.
	virtual int step(const Variant **p_inputs, Variant **p_outputs, StartMode p_start_mode, Variant *p_working_memory,
			Variant::CallError &r_error, String &r_error_text) = 0;

	virtual bool is_task_flow_instance() const { return false; }
	// Asked once, when the script instance is made.
	virtual TaskKind get_task_kind() const { return TASK_KIND_NONE; }
	// The animation is about to be entered along a connection, or the call that ran the split task has returned.
	virtual void restart() {}
	// Of an animation: whether it starts with `START_MODE_SWEEP_LOOPED_ANIMATION`.
	virtual bool is_looped() const { return false; }

	// For inputs that are to toggle a property: what that is, and whose. The path starts at the object.
	virtual void get_negation_source(StringName &r_property, Object *&r_object, NodePath &r_path) const {}

	VisualScriptNodeInstance() = default;
	virtual ~VisualScriptNodeInstance() {}
	VisualScriptNodeInstance(const VisualScriptNodeInstance &) = delete;
	VisualScriptNodeInstance &operator=(const VisualScriptNodeInstance &) = delete;
};

class QNRVisualScriptNode : public Resource {
	OBJECT_CLASS(QNRVisualScriptNode, Resource);

	friend class QNRVisualScript;
	friend class VisualScriptInstance;
	friend struct VisualScriptWiring;

public:
	// What is known of a value before it exists.
	struct OutputTypeEstimate {
		Variant::Type type = Variant::NIL;
		StringName class_name;
		Ref<Script> script;
	};

	// A port that changes its number together with the number of ports; its connections follow.
	struct MovedPort {
		int from = -1;
		int to = -1;
	};

	// Ports are numbered with 8 bits.
	static constexpr int MAX_PORTS = 256;

private:
	// The scripts that hold the node in one of their functions.
	Set<QNRVisualScript *> owner_scripts;
	// By port; may be longer than there are ports.
	Array default_input_values;
	// A bool input with a set flag gets the opposite of what `get_negation_source` names.
	Array port_bool_negation_flags;
	NodePath from_node_path;
	int from_node_property_type = 0;
	bool is_unknown = false;

	void _set_default_input_values(Array p_values);
	Array _get_default_input_values();
	void _hvk_set_default_port_bool_negation_values(Array p_values);
	Array _hvk_get_default_port_bool_negation_values();

protected:
	static void _bind_methods();
	// For settings that running calls depend on and that change no port: objects that get the script from now on see them.
	void forget_wiring();

public:
	virtual int get_output_sequence_port_count() const = 0;
	virtual bool has_input_sequence_port() const = 0;
	virtual String get_output_sequence_port_text(int p_port) const = 0;
	virtual bool mixes_value_and_sequence_inputs() const { return false; }
	virtual int get_input_value_port_count() const = 0;
	virtual int get_output_value_port_count() const = 0;
	virtual PropertyInfo get_input_value_port_info(int p_port) const = 0;
	virtual PropertyInfo get_output_value_port_info(int p_port) const = 0;
	virtual String get_caption() const = 0;
	virtual String get_text() const { return String(); }
	virtual String get_category() const = 0;
	// Never null. The script instance owns it; it has its owner, variables and script by then.
	virtual VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) = 0;
	virtual OutputTypeEstimate estimate_output_type(const OutputTypeEstimate *p_inputs, int p_output) const;

	// What the graph asks of special nodes.
	// All nodes of a function that answer the same name share the first value of their working memory.
	virtual bool get_local_variable_name(String &r_name) const { return false; }
	// The graph connects that many. A node that can have any number takes it over: files may lack it.
	virtual void grow_sequence_outputs(int p_count) {}
	// Asked within `ports_changed_notify`, for the sequence output and the value input alike.
	virtual MovedPort get_moved_port() const { return MovedPort(); }
	// The arguments of a signal of the script have changed.
	virtual void custom_signal_changed(const StringName &p_signal) {}

	// To be called whenever a setting changes the ports.
	void ports_changed_notify();
	void notify_caption_changed(const String &p_caption);
	// Brings the default values in line with the ports.
	void conform_input_defaults();

	void set_default_input_value(int p_port, const Variant &p_value);
	Variant get_default_input_value(int p_port) const;
	void hvk_set_port_bool_negation_flag(int p_port, bool p_value);
	bool hvk_get_port_bool_negation_flag(int p_port) const;
	void hvk_set_from_node_path(const NodePath &p_path) { from_node_path = p_path; }
	NodePath hvk_get_from_node_path() const { return from_node_path; }
	void hvk_set_from_node_property_type(int p_type) { from_node_property_type = p_type; }
	int hvk_get_from_node_property_type() const { return from_node_property_type; }
	// A stored flag for tools, bound by the classes that have it (`bind_unknown_flag`).
	void hvk_set_unknown(bool p_unknown) { is_unknown = p_unknown; }
	bool hvk_get_unknown() const { return is_unknown; }
	// The first script that holds the node; empty when none does.
	Ref<QNRVisualScript> get_visual_script() const;
};
