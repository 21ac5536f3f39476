// A region that notices what is in it, tells a script, and changes gravity and damping there.
//
// The space looks after each step who overlaps an area that somebody listens to. Who came or left is told before the next step, and
// only then a body that came takes the area's gravity.
#pragma once

#include "modules/bullet/collision_object_bullet.h"
#include "servers/physics_common/deletion_watch.h"

class AreaBullet : public RigidCollisionObjectBullet {
	enum OverlapState : int {
		// The running scan hasn't seen it yet.
		OVERLAP_STATE_DIRTY,
		OVERLAP_STATE_INSIDE,
		// Scripts haven't been told of these two yet.
		OVERLAP_STATE_ENTER,
		OVERLAP_STATE_EXIT,
	};
	struct OverlappingObjectData {
		CollisionObjectBullet *object;
		OverlapState state;
	};
	struct InOutEventCallback {
		ObjectID event_callback_id = 0;
		StringName event_callback_method;
	};

	LocalVector<OverlappingObjectData> overlapping_objects;
	// Where each is in the list.
	HashMap<const CollisionObjectBullet *, int> overlap_indices;
	bool monitorable = true;
	PhysicsServer::AreaSpaceOverrideMode override_mode = PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED;
	bool point_gravity = false;
	real_t gravity_point_distance_scale = 0;
	// Kept for scripts.
	real_t gravity_point_attenuation = 1;
	Vector3 gravity_vector = Vector3(0, -1, 0);
	real_t gravity_magnitude = 10;
	real_t linear_damp = 0.1;
	real_t angular_damp = 0.1;
	int priority = 0;
	// Somebody came or left.
	bool callbacks_pending = false;
	// For areas and for bodies.
	InOutEventCallback event_callbacks[2];
	DeletionWatch deletion_watch;

	void _set_monitor(Type p_type, ObjectID p_id, const StringName &p_method);
	void _remove_overlap(int p_index);
	// The bodies inside take over what has changed.
	void _overrides_changed();
	// False when that freed this area.
	bool _call_event(const CollisionObjectBullet *p_object, PhysicsServer::AreaBodyStatus p_status);

protected:
	void main_shape_changed() override;

public:
	AreaBullet();
	~AreaBullet() override;

	void set_param(PhysicsServer::AreaParameter p_param, const Variant &p_value);
	Variant get_param(PhysicsServer::AreaParameter p_param) const;
	void set_space_override_mode(PhysicsServer::AreaSpaceOverrideMode p_mode);
	PhysicsServer::AreaSpaceOverrideMode get_space_override_mode() const { return override_mode; }
	bool is_point_gravity() const { return point_gravity; }
	// For a body at this place.
	Vector3 get_gravity_at(const Vector3 &p_origin) const;
	real_t get_linear_damp() const { return linear_damp; }
	real_t get_angular_damp() const { return angular_damp; }
	int get_priority() const { return priority; }
	// Whether other areas notice this one.
	void set_monitorable(bool p_monitorable);
	bool is_monitorable() const { return monitorable; }
	// An id of 0 ends it.
	void set_monitor_callback(ObjectID p_id, const StringName &p_method) { _set_monitor(TYPE_RIGID_BODY, p_id, p_method); }
	void set_area_monitor_callback(ObjectID p_id, const StringName &p_method) { _set_monitor(TYPE_AREA, p_id, p_method); }
	bool has_monitor_callback() const { return get_object_flags() & OBJECT_FLAG_MONITORING_AREA; }

	// For the space: who is in it. Whoever isn't confirmed or appended in between has left.
	void begin_overlap_scan();
	int index_of_overlap(const CollisionObjectBullet *p_object) const;
	void append_overlap(CollisionObjectBullet *p_object);
	void confirm_overlap(int p_index);
	void end_overlap_scan();

	// Without telling scripts.
	void drop_overlap(CollisionObjectBullet *p_object);
	void drop_all_overlaps();

	void set_space(SpaceBullet *p_space) override;
	void apply_collision_filters() override;
	bool takes_part_in_steps() const override { return true; }
	void deliver_step_events() override;
	void begin_step_checks() override {}
	void end_step_checks() override {}
	void on_enter_area(AreaBullet *) override {}
};
