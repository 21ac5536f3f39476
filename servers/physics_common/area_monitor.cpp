/*
 * Takes the summed overlaps one by one, in key order, and calls the receiver for each sum that
 * isn't 0.
 */
#include "servers/physics_common/area_monitor.h"

#include "core/object/object_freeing.h"

#include <tuple>

bool AreaMonitor::BodyKey::operator<(const BodyKey &p_key) const {
	return std::tie(rid, body_shape, area_shape) < std::tie(p_key.rid, p_key.body_shape, p_key.area_shape);
}

bool AreaMonitor::report(const MainFirstMutex &p_lock) {
	// Both servers number `AreaBodyStatus` so.
	enum : int { BODY_ADDED, BODY_REMOVED };

	const DeletionWatch::Guard guard(deletion_watch);
	// Each call may change the callback and the overlaps, so nothing of them is held over a call.
	while (monitor_callback_id != 0 && !overlaps.empty()) {
		const BodyKey key = overlaps.front()->key();
		const int state = overlaps.front()->value().state;
		// Erased before the call: overlaps counted during it start from 0, and the loop comes to
		// them too.
		overlaps.erase(key);

		const CallTarget receiver(monitor_callback_id);
		if (!receiver) {
			overlaps.clear();
			monitor_callback_id = 0;
			return false;
		}
		// One overlap begun and one ended since the last report give 1 - 1 = 0: nothing to tell.
		if (state == 0) {
			continue;
		}
		const Variant arguments[] = { state > 0 ? BODY_ADDED : BODY_REMOVED, key.rid, key.instance_id, key.body_shape, key.area_shape };
		const Variant *argument_pointers[] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3], &arguments[4] };
		const StringName method = monitor_callback_method;
		Variant::CallError error;
		{
			const MainFirstMutex::Pause pause(p_lock);
			receiver->call(method, argument_pointers, 5, error);
		}
		// The guard lies on the stack, so it can be asked even when the monitor's members are
		// gone.
		if (guard.is_deleted()) {
			return false;
		}
	}
	return true;
}
