// Region that changes the gravity and damping of the bodies inside it and tells who enters and leaves. Every space has a default
// area, whose values hold where no other area replaces them.
//
// The area pairs count each start and end of an overlap here; `run_monitor_queries` turns the sums into calls after the step.
#pragma once

#include "core/containers/map.h"
#include "servers/physics_2d/collision_object_2d_sw.h"
#include "servers/physics_2d/physics_2d_server.h"

class Constraint2DSW;

class Area2DSW : public CollisionObject2DSW {
	// One shape of the other object against one shape of this area.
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
	using MonitoredMap = Map<BodyKey, BodyState>;

	struct Monitor {
		// 0 when nobody wants to hear of it.
		ObjectID callback_id = 0;
		StringName callback_method;
		MonitoredMap overlaps;
	};

	Physics2DServer::AreaSpaceOverrideMode _space_override_mode = Physics2DServer::AREA_SPACE_OVERRIDE_DISABLED;
	bool _monitorable = false;
	Monitor _body_monitor;
	Monitor _area_monitor;

	void _queue_moved();
	void _queue_monitor_update();
	void _count_overlap(
			Monitor &p_monitor, const CollisionObject2DSW *p_object, uint32_t p_object_shape, uint32_t p_area_shape, int p_change);
	void _set_monitor(Monitor &p_monitor, ObjectID p_id, const StringName &p_method);
	// False when the receiver is gone.
	bool _report_overlaps(Monitor &p_monitor);

protected:
	void _on_shapes_changed() override;

public:
	real_t gravity = 9.80665;
	// A direction, or the point that attracts, in the area's own coordinates.
	Vector2 gravity_vector = Vector2(0, -1);
	bool gravity_is_point = false;
	// How fast a point's gravity falls off; 0 keeps it equal everywhere.
	real_t gravity_distance_scale = 0;
	// Kept for callers; no part of the simulation.
	real_t gravity_point_attenuation = 1;
	real_t linear_damp = 0.1;
	real_t angular_damp = 1;
	// The highest is applied first.
	int priority = 0;

	// The area's pairs, in order of creation; a moved area has them tested again.
	LocalVector<Constraint2DSW *> constraints;

	SelfList<Area2DSW> monitor_query_link;
	SelfList<Area2DSW> moved_link;

	Area2DSW() : CollisionObject2DSW(KIND_AREA, true), monitor_query_link(this), moved_link(this) {}

	void set_space(Space2DSW *p_space) override;
	void set_transform(const Transform2D &p_transform);

	void set_param(Physics2DServer::AreaParameter p_param, const Variant &p_value);
	Variant get_param(Physics2DServer::AreaParameter p_param) const;
	void set_space_override_mode(Physics2DServer::AreaSpaceOverrideMode p_mode);
	Physics2DServer::AreaSpaceOverrideMode get_space_override_mode() const { return _space_override_mode; }

	// Whether other areas notice this one.
	void set_monitorable(bool p_monitorable);
	bool is_monitorable() const { return _monitorable; }

	void set_monitor_callback(ObjectID p_id, const StringName &p_method) { _set_monitor(_body_monitor, p_id, p_method); }
	void set_area_monitor_callback(ObjectID p_id, const StringName &p_method) { _set_monitor(_area_monitor, p_id, p_method); }
	bool has_monitor_callback() const { return _body_monitor.callback_id != 0; }
	bool has_area_monitor_callback() const { return _area_monitor.callback_id != 0; }

	// For the area pairs: an overlap with a shape of a body, or of another area, has begun or ended.
	void add_body_to_query(const CollisionObject2DSW *p_body, uint32_t p_body_shape, uint32_t p_area_shape) {
		_count_overlap(_body_monitor, p_body, p_body_shape, p_area_shape, 1);
	}
	void remove_body_from_query(const CollisionObject2DSW *p_body, uint32_t p_body_shape, uint32_t p_area_shape) {
		_count_overlap(_body_monitor, p_body, p_body_shape, p_area_shape, -1);
	}
	void add_area_to_query(const CollisionObject2DSW *p_area, uint32_t p_other_shape, uint32_t p_area_shape) {
		_count_overlap(_area_monitor, p_area, p_other_shape, p_area_shape, 1);
	}
	void remove_area_from_query(const CollisionObject2DSW *p_area, uint32_t p_other_shape, uint32_t p_area_shape) {
		_count_overlap(_area_monitor, p_area, p_other_shape, p_area_shape, -1);
	}

	void add_constraint(Constraint2DSW *p_constraint) { constraints.push_back(p_constraint); }
	void remove_constraint(Constraint2DSW *p_constraint);

	// Receivers may free or change anything, this area included: the server keeps freed records until all have been called.
	void run_monitor_queries();
};
