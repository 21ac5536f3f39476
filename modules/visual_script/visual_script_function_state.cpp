#include "modules/visual_script/visual_script_function_state.h"

#include "core/object/class_db.h"
#include "core/object/object_freeing.h"
#include "modules/visual_script/visual_script_instance.h"
#include "modules/visual_script/visual_script_language.h"

VisualScriptFunctionState::~VisualScriptFunctionState() {
	const MutexLock lock(VisualScriptLanguage::instances_lock);
	instance_link.remove_from_list();
}

void VisualScriptFunctionState::connect_to_signal(Object *p_obj, const String &p_signal, const Array &p_binds) {
	FAIL_NULL(p_obj);
	Vector<Variant> binds;
	for (int i = 0; i < p_binds.size(); ++i) {
		binds.push_back(p_binds[i]);
	}
	binds.push_back(Ref<VisualScriptFunctionState>(this));
	p_obj->connect(p_signal, this, "_signal_callback", binds, Object::CONNECT_ONESHOT);
}

Variant VisualScriptFunctionState::_resume(const Array &p_args, Variant::CallError &r_error) {
	FAIL_IF_V(function == StringName(), Variant(), "This call isn't suspended, or has gone on already.");
	const CallTarget owner(instance_id);
	FAIL_IF_V(instance_id && !ObjectDB::get_instance(instance_id), Variant(), "Resumed after yield, but class instance is gone.");
	FAIL_IF_V(script_id && !ObjectDB::get_instance(script_id), Variant(), "Resumed after yield, but script is gone.");
	// The call that goes on may drop the last reference to this state.
	const Ref<VisualScriptFunctionState> self(this);
	VisualScriptInstance *instance;
	{
		const MutexLock lock(VisualScriptLanguage::instances_lock);
		instance = std::exchange(script_instance, nullptr);
		instance_link.remove_from_list();
	}
	// The object may have another script by now, or the same one anew.
	FAIL_IF_V(!instance, Variant(), "Resumed after yield, but class instance is gone.");
	const VisualScriptWiring::Function *suspended = instance->wiring->find_function(std::exchange(function, StringName()));
	values[resume_working_memory_index] = p_args;
	Variant result = instance->_call(*suspended, nullptr, this, r_error);
	values.reset();
	return result;
}

Variant VisualScriptFunctionState::resume(const Array &p_args) {
	Variant::CallError error;
	return _resume(p_args, error);
}

// The last argument is this state, which `connect_to_signal` has bound; those before it are the signal's and the other bound ones.
Variant VisualScriptFunctionState::_signal_callback(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	r_error.error = Variant::CallError::CALL_OK;
	if (p_argcount == 0) {
		r_error = { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, 1 };
		return Variant();
	}
	if (Ref<VisualScriptFunctionState>(*p_args[p_argcount - 1]).is_null()) {
		r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, p_argcount - 1, Variant::OBJECT };
		return Variant();
	}
	Array args;
	for (int i = 0; i < p_argcount - 1; ++i) {
		args.push_back(*p_args[i]);
	}
	// A call that fails says so itself, and a signal can't do anything about it.
	Variant::CallError error;
	return _resume(args, error);
}

void VisualScriptFunctionState::_bind_methods() {
	ClassDB::bind_method({ "connect_to_signal", "obj", "signals", "args" }, &VisualScriptFunctionState::connect_to_signal);
	ClassDB::bind_method({ "resume", "args" }, &VisualScriptFunctionState::resume, Variant());
	ClassDB::bind_method({ "is_valid" }, &VisualScriptFunctionState::is_valid);
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "_signal_callback", &VisualScriptFunctionState::_signal_callback, MethodInfo("_signal_callback"));
}
