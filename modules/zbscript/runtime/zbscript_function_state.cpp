/*
 * Carries a yielded call from its suspension to its end. `_signal_callback` packs a signal's
 * arguments into one value for `resume`, which claims the state under the language's lock and runs
 * the function on outside it. When the call yields again, the new state remembers the first one,
 * so that `completed` comes from the object the first caller holds. `EndedCalls` gathers calls
 * that cannot go on and destroys their saved frames at its own end.
 */
#include "core/base/mutex.h"
#include "core/object/class_db.h"
#include "core/object/object_freeing.h"
#include "modules/zbscript/zbscript_language.h"

ZBScriptFunctionState::ZBScriptFunctionState() : script_link(this), instance_link(this) {}

ZBScriptFunctionState::~ZBScriptFunctionState() {
	// Done before the lock is taken, since destroying the values can set off further destructors.
	_release_saved_stack();
	const MutexLock lock(ZBScriptLanguage::lock);
	script_link.remove_from_list();
	instance_link.remove_from_list();
}

void ZBScriptFunctionState::_release_saved_stack() {
	// The count is zeroed first, so a second release, even one set off by a value's destructor,
	// finds nothing to destroy.
	const int count = std::exchange(suspended_call.stack_size, 0);
	if (count > 0) {
		// To the vector the frame is plain bytes, so the values in it need their destructors
		// called by hand.
		Variant *values = reinterpret_cast<Variant *>(suspended_call.stack.ptrw());
		for (int i = 0; i < count; ++i) {
			values[i].~Variant();
		}
	}
}

void ZBScriptFunctionState::EndedCalls::take(SelfList<ZBScriptFunctionState>::List &r_suspended) {
	while (SelfList<ZBScriptFunctionState> *first = r_suspended.first()) {
		// Unlinking comes before the attempt to get a reference, so the loop advances even when
		// there is none to be had.
		r_suspended.remove(first);
		// Null for one that is about to go by itself.
		if (const Ref<ZBScriptFunctionState> state(first->self()); state.is_valid()) {
			states.push_back(state);
		}
	}
}

void ZBScriptFunctionState::EndedCalls::take(ZBScriptFunctionState *p_state) {
	p_state->script_link.remove_from_list();
	p_state->instance_link.remove_from_list();
	if (const Ref<ZBScriptFunctionState> state(p_state); state.is_valid()) {
		states.push_back(state);
	}
}

ZBScriptFunctionState::EndedCalls::~EndedCalls() {
	for (const Ref<ZBScriptFunctionState> &state : states) {
		state->_release_saved_stack();
	}
}

bool ZBScriptFunctionState::is_valid(bool p_extended_check) const {
	// `resume` clears the pointer once the continued call has returned.
	if (!function) {
		return false;
	}
	if (p_extended_check) {
		const MutexLock lock(ZBScriptLanguage::lock);
		return script_link.in_list() && (!suspended_call.is_on_instance || instance_link.in_list());
	}
	return true;
}

Variant ZBScriptFunctionState::resume(const Variant &p_arg) {
	FAIL_IF_V(!function, Variant());
	// The script that runs on may drop the last reference to this state.
	const Ref<ZBScriptFunctionState> self(this);
	const CallTarget owner(suspended_call.self.get_object_instance_id());
	// Like the object, the script may be let go of by the call.
	Ref<QNRScript> script;
	const char *missing = nullptr;
	{
		const MutexLock lock(ZBScriptLanguage::lock);
		// Only membership in the list shows that the script pointer still leads to something, so
		// it is not touched without it.
		if (script_link.in_list()) {
			script = Ref<QNRScript>(suspended_call.script);
		}
		if (script.is_null()) {
			missing = "script";
		} else if (suspended_call.is_on_instance && !(owner && instance_link.in_list())) {
			missing = "class instance";
		} else {
			// Unlinking under the same lock as the checks claims the call. A second `resume`, even
			// one made while the first is running, finds no link and fails.
			script_link.remove_from_list();
			instance_link.remove_from_list();
		}
	}
	if (missing) {
		FAIL_NOW_V(Variant(),
				"Resumed function '" + suspended_call.function_name + "()' after yield, but " + missing +
						" is gone. At script: " + suspended_call.script_path + ":" + itos(suspended_call.line));
	}

	suspended_call.result = p_arg;
	Variant::CallError error;
	Variant result = function->call(nullptr, nullptr, 0, error, &suspended_call);

	// A call that yields again goes on in the state that it gave back.
	bool is_completed = true;
	if (result.is_ref()) {
		ZBScriptFunctionState *next = Object::cast_to<ZBScriptFunctionState>(result.operator Object *());
		// Comparing functions tells a new yield of this call from another function's state
		// returned as a plain value. If the call yields as S1, S2 and S3, both later states get S1
		// as their origin.
		if (next && next->function == function) {
			is_completed = false;
			next->origin_state = origin_state.is_valid() ? origin_state : self;
		}
	}
	function = nullptr;
	suspended_call.result = Variant();
	if (is_completed) {
		const Ref<ZBScriptFunctionState> first = origin_state.is_valid() ? origin_state : self;
		first->emit_signal("completed", result);
	}
	return result;
}

// The last argument is the state that was bound when the call yielded, those before it are the signal's own.
Variant ZBScriptFunctionState::_signal_callback(const Variant **p_args, int p_argcount, Variant::CallError &r_error) {
	r_error.error = Variant::CallError::CALL_OK;
	if (p_argcount == 0) {
		r_error = { Variant::CallError::CALL_ERROR_TOO_FEW_ARGUMENTS, 1 };
		return Variant();
	}
	// A signal without arguments resumes with nil, one argument is passed as it is, and several
	// become an array: 3, 4 and the state resume with [3, 4].
	const int count = p_argcount - 1;
	Variant value;
	if (count == 1) {
		value = *p_args[0];
	} else if (count > 1) {
		Array values;
		for (int i = 0; i < count; ++i) {
			values.push_back(*p_args[i]);
		}
		value = values;
	}
	const Ref<ZBScriptFunctionState> bound = *p_args[count];
	if (bound.is_null()) {
		r_error = { Variant::CallError::CALL_ERROR_INVALID_ARGUMENT, count, Variant::OBJECT };
		return Variant();
	}
	return resume(value);
}

void ZBScriptFunctionState::_bind_methods() {
	ClassDB::bind_method({ "resume", "arg" }, &ZBScriptFunctionState::resume, Variant());
	ClassDB::bind_method({ "is_valid", "extended_check" }, &ZBScriptFunctionState::is_valid, false);
	ClassDB::bind_vararg_method(
			METHOD_FLAGS_DEFAULT, "_signal_callback", &ZBScriptFunctionState::_signal_callback, MethodInfo("_signal_callback"));
	BIND_SIGNAL(MethodInfo(
			"completed", PropertyInfo(Variant::NIL, "result", PROPERTY_HINT_NONE, "", PROPERTY_USAGE_DEFAULT | PROPERTY_USAGE_ANY_TYPE)));
}
