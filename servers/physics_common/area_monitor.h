// Tells a script who came into an area and who left it. An area has one for bodies and one for other areas.
//
// Pairs of shapes count each overlap that begins or ends; `report` turns the sums into calls after the step.
#pragma once

#include "core/base/main_first_mutex.h"
#include "core/containers/map.h"
#include "core/containers/rid.h"
#include "core/object/object.h"
#include "servers/physics_common/deletion_watch.h"

class AreaMonitor {
public:
	// One shape of another object in one shape of the area.
	struct BodyKey {
		RID rid;
		ObjectID instance_id;
		uint32_t body_shape;
		uint32_t area_shape;

		bool operator<(const BodyKey &p_key) const;
	};
	// Overlaps begun since the last report, less those that ended.
	struct BodyState {
		int state = 0;
	};

private:
	// 0 when nobody wants to hear of it.
	ObjectID monitor_callback_id = 0;
	StringName monitor_callback_method;
	Map<BodyKey, BodyState> overlaps;
	DeletionWatch deletion_watch;

public:
	ObjectID get_callback_id() const { return monitor_callback_id; }
	void set_callback(ObjectID p_id, const StringName &p_method) {
		monitor_callback_id = p_id;
		monitor_callback_method = p_method;
	}

	void count_overlap(const BodyKey &p_key, int p_change) { overlaps[p_key].state += p_change; }
	void forget_overlaps() { overlaps.clear(); }

	// The method gets an `AreaBodyStatus`, the other object's RID and instance id, its shape and the area's. It may change or free
	// anything: false when the receiver is gone, or this monitor. The lock, which the caller holds, is open while it runs.
	bool report(const MainFirstMutex &p_lock);
};
