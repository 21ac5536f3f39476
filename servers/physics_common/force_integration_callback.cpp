/*
 * Looks the receiver up by its id and calls it, leaving out user data that is NIL.
 */
#include "servers/physics_common/force_integration_callback.h"

#include "core/object/object_freeing.h"

bool ForceIntegrationCallback::call(Object *p_state, const MainFirstMutex &p_lock) const {
	const CallTarget receiver(id);
	if (!receiver) {
		return false;
	}
	// Name and arguments are held on the stack, as the call may destroy this record.
	const StringName called = method;
	const Variant arguments[] = { p_state, udata };
	const Variant *argument_pointers[] = { &arguments[0], &arguments[1] };
	Variant::CallError error;
	const MainFirstMutex::Pause pause(p_lock);
	receiver->call(called, argument_pointers, arguments[1].get_type() == Variant::NIL ? 1 : 2, error);
	return true;
}
