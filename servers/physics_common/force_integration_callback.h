// Who looks at a body after each step, and may change it there.
#pragma once

#include "core/base/main_first_mutex.h"
#include "core/object/object.h"

struct ForceIntegrationCallback {
	// 0 when there is none.
	ObjectID id = 0;
	StringName method;
	Variant udata;

	// With the server's direct state, which shows the body. False when the receiver is gone. The method may free anything, the body and
	// this record too; the lock, which the caller holds, is open while it runs.
	bool call(Object *p_state, const MainFirstMutex &p_lock) const;
};
