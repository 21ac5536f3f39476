// Calls a method: of the script's own object, another node, an object or value that comes in, or one of the engine's singletons.
#pragma once

#include "modules/visual_script/nodes/call_target.h"

class QNRVisualScriptFunctionCall : public VisualScriptTargetNode {
	OBJECT_CLASS(QNRVisualScriptFunctionCall, QNRVisualScriptNode);

public:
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
		// An input names the player who gets it.
		RPC_RELIABLE_TO_ID,
		RPC_UNRELIABLE_TO_ID,
	};

private:
	StringName function;
	StringName singleton;
	// The last arguments, which have no input.
	int use_default_args = 0;
	RPCCallMode rpc_call_mode = RPC_DISABLED;
	// Whether calls that fail end the function.
	bool validate = true;
	// Of methods that only scripts know; their script may not be there when the ports are asked for.
	MethodInfo argument_cache;

	const MethodBind *_get_method() const { return ClassDB::get_method(resolve_base_type(), function); }
	bool _has_peer_input() const { return rpc_call_mode > RPC_UNRELIABLE; }
	bool _is_pure() const;
	void _base_script_changed() override { update_argument_cache(); }
	void update_argument_cache();
	void _set_argument_cache(const Dictionary &p_cache);
	Dictionary _get_argument_cache() const { return argument_cache; }

protected:
	static void _bind_methods();

public:
	int get_output_sequence_port_count() const override { return _is_pure() ? 0 : 1; }
	bool has_input_sequence_port() const override { return !_is_pure(); }
	int get_input_value_port_count() const override;
	int get_output_value_port_count() const override;
	PropertyInfo get_input_value_port_info(int p_idx) const override;
	PropertyInfo get_output_value_port_info(int p_idx) const override;
	String get_caption() const override;
	String get_text() const override { return rpc_call_mode != RPC_DISABLED ? "RPC" : ""; }
	VisualScriptNodeInstance *create_node_instance(VisualScriptInstance *p_instance) override;
	void validate_property_info(PropertyInfo &r_property) const override;

	void set_call_mode(CallMode p_mode) { _set_call_mode(p_mode); }
	CallMode get_call_mode() const { return CallMode(call_mode); }
	void set_singleton(const StringName &p_singleton);
	StringName get_singleton() const { return singleton; }
	void set_function(const StringName &p_function);
	StringName get_function() const { return function; }
	void set_use_default_args(int p_amount) { _change(use_default_args, p_amount); }
	int get_use_default_args() const { return use_default_args; }
	void set_rpc_call_mode(RPCCallMode p_mode) { _change(rpc_call_mode, p_mode); }
	RPCCallMode get_rpc_call_mode() const { return rpc_call_mode; }
	void set_validate(bool p_enable) { validate = p_enable; }
	bool get_validate() const { return validate; }
};

void register_function_call_nodes();
