// A visual script on one object: its variables and its node instances.
//
// The object owns it. A graph may take its own script away or free its object; then the instance lives on until the last of its
// calls has returned, so that no node needs to look after that. Calls of one instance should run on one thread at a time: they share its
// nodes and variables without a lock.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/self_list.h"
#include "core/script/script_language.h"
#include "modules/visual_script/visual_script.h"
#include "modules/visual_script/visual_script_wiring.h"

#include <atomic>

class VisualScriptFunctionState;
struct VisualScriptFrame;

class VisualScriptInstance : public ScriptInstance {
	friend class QNRVisualScript;
	friend class VisualScriptFunctionState;
	friend class VisualScriptLanguage;

	// Calls that run now, and what must survive them.
	class Entry;

	Object *owner_object = nullptr;
	ObjectID owner_id = 0;
	Ref<QNRVisualScript> script_resource;
	VisualScriptWiring *wiring = nullptr;
	// By the steps of the wiring.
	LocalVector<VisualScriptNodeInstance *> node_instances;
	// Of all inputs that nothing is connected to.
	LocalVector<Variant> default_table;
	// What breakpoints name.
	StringName source_path;
	// Under the language's lock.
	SelfList<VisualScriptFunctionState>::List suspended_states;
	// The calls that run now, and the object as long as it has the script. Whoever ends the last use frees the instance.
	std::atomic<int> use_count = 1;
	std::atomic<bool> is_released = false;
	bool is_sweeping = false;

	// The tasks of a sweep begin with a step of their own; a sweep in a frame takes no part in what calls record.
	enum RunKind {
		RUN_CALL,
		RUN_SWEEP_AFTER_CALL,
		RUN_SWEEP_IN_FRAME,
	};

	void _create(const Ref<QNRVisualScript> &p_script, Object *p_owner);
	// False when a node has become another one than the wiring was made for.
	bool _make_nodes(const VisualScriptWiring &p_wiring);
	void _free_nodes();
	void _end_use();

	Variant _execute(const VisualScriptWiring::Function &p_function, RunKind p_kind, const Variant **p_args,
			VisualScriptFunctionState *p_state, Variant::CallError &r_error, bool &r_is_suspended);
	Variant _call(const VisualScriptWiring::Function &p_function, const Variant **p_args, VisualScriptFunctionState *p_state,
			Variant::CallError &r_error);
	void _sweep(RunKind p_kind);
	void _run(VisualScriptFrame &p_frame, int p_step, VisualScriptNodeInstance::StartMode p_mode);
	bool _return_to_pushed(VisualScriptFrame &p_frame, int p_step) const;
	void _run_tasks(VisualScriptFrame &p_frame);
	void _convert_angles(const VisualScriptStep &p_step);
	void _negate_inputs(VisualScriptFrame &p_frame, int p_step);
	void _suspend(VisualScriptFrame &p_frame, int p_step);
	void _follow_debugger(const VisualScriptFrame &p_frame);
	void _record_trigger(const VisualScriptFrame &p_frame, const VisualScriptStep &p_step);
	int _find_remote_trigger_start(const VisualScriptFrame &p_frame);
	void _report_error(const VisualScriptFrame &p_frame);

public:
	// By the names of the script's variables. An entry stays where it is as long as the instance lives.
	Map<StringName, Variant> variable_values;

	~VisualScriptInstance() override;

	// The object that has the script. Null only in a call that goes on after the object has died.
	Object *get_owner() override;

	bool set(const StringName &p_name, const Variant &p_value) override;
	bool get(const StringName &p_name, Variant &r_ret) const override;
	void get_property_list(List<PropertyInfo> *p_properties) const override;
	Variant::Type get_property_type(const StringName &p_name, bool *r_is_valid = nullptr) const override;
	void get_method_list(List<MethodInfo> *p_list) const override;
	bool has_method(const StringName &p_method) const override;
	using ScriptInstance::call;
	Variant call(const StringName &p_method, const Variant **p_args, int p_argcount, Variant::CallError &r_error) override;
	void notification(int p_notification) override;
	String get_script_kind() const override { return "visual_script"; }
	String to_string(bool *r_valid) override;
	Ref<Script> get_script() const override { return script_resource; }
	RPCMode get_rpc_mode(const StringName &p_method) const override;
	RPCMode get_rset_mode(const StringName &p_variable) const override { return RPC_MODE_DISABLED; }
	ScriptLanguage *get_language() override;
	bool needs_frame_sweep() const override { return wiring->needs_frame_sweep; }
	void run_frame_sweep() override { _sweep(RUN_SWEEP_IN_FRAME); }
	void release() override;
};
