// Region that changes the gravity and damping of the bodies inside it and tells who enters and leaves. Every space has a default
// area, whose values hold where no other area replaces them.
//
// The area pairs count each start and end of an overlap here; `run_monitor_queries` turns the sums into calls after the step.
#pragma once

#include "servers/physics_2d/collision_object_2d_sw.h"
#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_common/area_base.h"

class Area2DSW : public AreaBase<CollisionObject2DSW, Constraint2DSW, Physics2DServer, Vector2> {
	bool monitorable = false;

	void _queue_monitor_update() override;
	void _end_pairs() override { _remove_from_broadphase(); }
	void _on_forces_changed() override;

protected:
	void _on_shapes_changed() override;

public:
	SelfList<Area2DSW> monitor_query_link;
	SelfList<Area2DSW> moved_link;

	Area2DSW() : AreaBase(1, KIND_AREA, true), monitor_query_link(this), moved_link(this) {}

	void set_space(Space2DSW *p_space) override;
	// The next step looks at all pairs of the area, also of bodies that sleep.
	void queue_moved();
	void set_transform(const Transform2D &p_transform);

	// Whether other areas notice this one.
	void set_monitorable(bool p_monitorable);
	bool is_monitorable() const { return monitorable; }

	// The server keeps freed records until all have been called.
	void run_monitor_queries(const MainFirstMutex &p_lock) { _report_overlaps(p_lock); }
};
