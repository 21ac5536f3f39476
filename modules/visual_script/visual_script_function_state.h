// What a call gives back when it yields (a coroutine): the values of the call, and where it goes on.
//
// The node that yields makes a new state and puts it into its working memory 0; the interpreter fills it. A state that is never
// resumed frees the values when its last holder lets go of it, or when its object has the script no more.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/self_list.h"
#include "core/object/reference.h"

class VisualScriptInstance;

class VisualScriptFunctionState : public Reference {
	OBJECT_CLASS(VisualScriptFunctionState, Reference);

	friend class VisualScriptInstance;

	// Of the object and the script; they tell what is missing when the call can't go on.
	ObjectID instance_id = 0;
	ObjectID script_id = 0;
	// Empty in a state that nobody has filled, and once it was resumed.
	StringName function;
	// In the instance's list while the instance is there, under the language's lock. Outside it that may be gone.
	VisualScriptInstance *script_instance = nullptr;
	SelfList<VisualScriptFunctionState> instance_link{ this };
	// The step that yielded.
	int resume_step = -1;
	int resume_working_memory_index = -1;
	LocalVector<Variant> values;
	// From the bottom to the node that yielded.
	LocalVector<int> flow;

	Variant _signal_callback(const Variant **p_args, int p_argcount, Variant::CallError &r_error);
	Variant _resume(const Array &p_args, Variant::CallError &r_error);

protected:
	static void _bind_methods();

public:
	// Resumes the call when the object next emits the signal. The connection keeps this state until then.
	void connect_to_signal(Object *p_obj, const String &p_signal, const Array &p_binds);
	bool is_valid() const { return function != StringName(); }
	// The node that yielded finds the array in its working memory 0. Gives what the call returns, or a new state.
	Variant resume(const Array &p_args = Array());

	~VisualScriptFunctionState() override;
};
