// A region that changes the gravity and damping of the bodies inside, reports who comes and goes, or both. Each space has one more, its
// default area, which nothing overlaps and which counts for all its bodies.
//
// Area pairs find out who is inside and leave the news here; `call_queries` tells them once in a flush.
#pragma once

#include "servers/physics_3d/collision_object_sw.h"
#include "servers/physics_3d/constraint_sw.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_common/area_base.h"

class AreaSW : public AreaBase<CollisionObjectSW, ConstraintSW, PhysicsServer, Vector3> {
	bool monitorable = false;

	SelfList<AreaSW> monitor_query_list{ this };
	SelfList<AreaSW> moved_list{ this };

	void _queue_monitor_update() override;
	void _on_forces_changed() override;
	void _end_pairs() override { _unregister_shapes(); }
	void _shapes_changed() override;
	// Whoever is inside may be asleep, and is looked at again.
	void _wake_up_neighbours() override { queue_moved(); }

public:
	AreaSW();

	void set_transform(const Transform &p_transform);
	void set_space(SpaceSW *p_space) override;

	// Whether other areas notice this one.
	void set_monitorable(bool p_monitorable);
	bool is_monitorable() const { return monitorable; }

	const ConstraintMap<ConstraintSW> &get_constraints() const { return constraints; }
	// The next step looks at all pairs of the area, also of bodies that sleep.
	void queue_moved();

	// For the space, when it flushes its queries.
	void call_queries() { _report_overlaps(lock); }
};
