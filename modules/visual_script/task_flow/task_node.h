// One step of a task flow. Its task has a name, which decides over the ports and over what a step does:
//
//	Initialize, MainTask   begin a flow
//	SplitTask              runs its branches one after the other
//	CombineTask            goes on when all its conditions are true
//	FlowControl            a gate
//	Keyboard, AreaTrigger  tell what a key does, and whether something is in an area
//	Timer                  waits while the flow has long ended
//	ResetScene, ChangeScene, InitPartial, PrintString
//
// The node is shared by all objects that have the script; they keep here what is inside of their areas, and how the scene was when branches
// began.
#pragma once

#include "core/containers/local_vector.h"
#include "modules/visual_script/task_flow/custom_node_base.h"
#include "scene/3d/spatial.h"

class QNRHVKVisualScriptCustomNode : public HVKCustomNodeBase {
	OBJECT_CLASS(QNRHVKVisualScriptCustomNode, QNRVisualScriptNode);

public:
	// Stored beside the task's name; nothing depends on it.
	enum CustomMode : int {
		ACTIVE,
		LOOP,
		TASK_SPLIT,
		COMBINATION,
		TASK_CONTROL,
		KEYBOARD,
		MOUSE,
		AREA_TIGGER,
		TIMER,
		INIT,
		MULTI_PLAYER,
		ANIM_PLAYER,
		CHANGE_SCENE = 13,
		INIT_PARTIAL,
		PRINT_STRING,
	};

	enum CallMode : int {
		CALL_MODE_SELF,
		CALL_MODE_NODE_PATH,
		CALL_MODE_INSTANCE,
		CALL_MODE_BASIC_TYPE,
		CALL_MODE_SINGLETON,
	};

	enum RPCCallMode : int {
		RPC_DISABLED,
		RPC_RELIABLE,
		RPC_UNRELIABLE,
		RPC_RELIABLE_TO_ID,
		RPC_UNRELIABLE_TO_ID,
	};

	enum Task : int {
		TASK_NONE,
		TASK_INITIALIZE,
		TASK_MAIN,
		TASK_SPLIT_FLOW,
		TASK_COMBINE,
		TASK_FLOW_CONTROL,
		TASK_KEYBOARD,
		TASK_AREA_TRIGGER,
		TASK_TIMER,
		TASK_RESET_SCENE,
		TASK_INIT_PARTIAL,
		TASK_CHANGE_SCENE,
		TASK_PRINT_STRING,
		TASK_ANIM_PLAYER,
	};

private:
	struct Presence {
		// Unset when a script has told of the body.
		NodeLink<Node> area;
		NodeLink<Node> body;

		bool operator==(const Presence &p_other) const = default;
		bool is_of(const NodeLink<Node> &p_area) const { return !area.is_set() || !p_area.is_set() || area == p_area; }
	};
	struct RestoreInfo {
		NodeLink<Spatial> node;
		Transform global_transform;
	};
	struct Snapshot {
		NodeLink<Node> scene;
		LocalVector<RestoreInfo> nodes;
	};

	String logic_type;
	Task task = TASK_NONE;
	CustomMode custom_mode = ACTIVE;
	// The branches of "SplitTask" and the conditions of "CombineTask".
	uint32_t task_split_num = 2;
	int use_default_args = 2;
	// From the current scene; empty when an input names the area.
	NodePath triggered_area_path;

	// In the order in which they came.
	LocalVector<Presence> bodies_in_areas;
	LocalVector<Snapshot> split_snapshots;

	// Only tools and `validate` ask for what follows.
	CallMode call_mode = CALL_MODE_SELF;
	RPCCallMode rpc_call_mode = RPC_DISABLED;
	StringName base_type = "Object";
	String base_script;
	Variant::Type basic_type = Variant::NIL;
	NodePath base_path;
	StringName function;
	StringName singleton;
	MethodInfo argument_cache;
	bool validate = true;

	static void _collect_restore_info(Node *p_node, LocalVector<RestoreInfo> &r_nodes);
	void _set_argument_cache(const Dictionary &p_cache) { argument_cache = MethodInfo::from_dict(p_cache); }
	Dictionary _get_argument_cache() const { return argument_cache; }

protected:
	static void _bind_methods();
	// The task's own setting, under whatever name a file has for it.
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	int get_output_sequence_port_count() const override;
	bool has_input_sequence_port() const override { return task > TASK_MAIN; }
	void grow_sequence_outputs(int p_count) override;
	String get_output_sequence_port_text(int p_port) const override;
	int get_input_value_port_count() const override;
	int get_output_value_port_count() const override;
	PropertyInfo get_input_value_port_info(int p_port) const override;
	PropertyInfo get_output_value_port_info(int p_port) const override;
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;

	void set_logic_type(const String &p_type);
	String get_logic_type() const { return logic_type; }
	Task get_task() const { return task; }
	// Gives a node without a task the one that old files mean by the number.
	void set_custom_mode(CustomMode p_mode);
	CustomMode get_custom_mode() const { return custom_mode; }
	void set_task_split_num(uint32_t p_num);
	uint32_t get_task_split_num() const { return task_split_num; }
	void set_use_default_args(int p_amount);
	int get_use_default_args() const { return use_default_args; }
	void set_triggered_area_path(const NodePath &p_path) { triggered_area_path = p_path; }
	NodePath get_triggered_area_path() const { return triggered_area_path; }

	// Without an area, what follows is about all of them.
	void area_trigger_entered_signal_callback(Node *p_node, Node *p_area = nullptr);
	void area_trigger_exited_signal_callback(Node *p_node, Node *p_area = nullptr);
	// Whether the target, something below it or the body whose shape it is has entered the area.
	bool is_in_area(const Node *p_target, const Node *p_area = nullptr) const;

	// Remembers where everything in the scene is.
	void take_snapshot(Node *p_scene);
	// Puts everything back to where it was in a snapshot.
	void init_partial(int p_snapshot);

	void set_call_mode(CallMode p_mode) { change_setting(this, call_mode, p_mode); }
	CallMode get_call_mode() const { return call_mode; }
	void set_rpc_call_mode(RPCCallMode p_mode) { change_setting(this, rpc_call_mode, p_mode); }
	RPCCallMode get_rpc_call_mode() const { return rpc_call_mode; }
	void set_base_type(const StringName &p_type) { change_setting(this, base_type, p_type); }
	StringName get_base_type() const { return base_type; }
	void set_base_script(const String &p_path) { change_setting(this, base_script, p_path); }
	String get_base_script() const { return base_script; }
	void set_basic_type(Variant::Type p_type) { change_setting(this, basic_type, p_type); }
	Variant::Type get_basic_type() const { return basic_type; }
	void set_base_path(const NodePath &p_path) { change_setting(this, base_path, p_path); }
	NodePath get_base_path() const { return base_path; }
	void set_function(const StringName &p_function) { function = p_function; }
	StringName get_function() const { return function; }
	void set_singleton(const StringName &p_singleton);
	StringName get_singleton() const { return singleton; }
	void set_validate(bool p_enable) { validate = p_enable; }
	bool get_validate() const { return validate; }
};
