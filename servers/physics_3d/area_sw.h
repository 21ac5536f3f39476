// A region that changes the gravity and damping of the bodies inside, reports who comes and goes, or both. Each space has one more, its
// default area, which nothing overlaps and which counts for all its bodies.
//
// Area pairs find out who is inside and leave the news here; `call_queries` tells them once in a flush.
#pragma once

#include "core/containers/map.h"
#include "servers/physics_3d/collision_object_sw.h"
#include "servers/physics_3d/constraint_sw.h"
#include "servers/physics_3d/deletion_watch.h"
#include "servers/physics_3d/physics_server.h"

class BodySW;

class AreaSW : public CollisionObjectSW {
public:
	// One shape of another object in one shape of this area.
	struct BodyKey {
		RID rid;
		ObjectID instance_id = 0;
		uint32_t body_shape = 0;
		uint32_t area_shape = 0;

		BodyKey() = default;
		BodyKey(const CollisionObjectSW *p_object, uint32_t p_body_shape, uint32_t p_area_shape) :
				rid(p_object->get_self()), instance_id(p_object->get_instance_id()), body_shape(p_body_shape), area_shape(p_area_shape) {}

		bool operator<(const BodyKey &p_key) const {
			return rid != p_key.rid ? rid < p_key.rid
									: (body_shape != p_key.body_shape ? body_shape < p_key.body_shape : area_shape < p_key.area_shape);
		}
	};

	// What happened since the last report: above 0 it came, below 0 it left, at 0 there is nothing to tell.
	struct BodyState {
		int state = 0;
		void inc() { ++state; }
		void dec() { --state; }
	};

private:
	using EventMap = Map<BodyKey, BodyState>;

	PhysicsServer::AreaSpaceOverrideMode space_override_mode = PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED;
	real_t gravity = 9.80665;
	Vector3 gravity_vector = Vector3(0, -1, 0);
	bool gravity_is_point = false;
	real_t gravity_distance_scale = 0;
	real_t point_attenuation = 1;
	real_t linear_damp = 0.1;
	real_t angular_damp = 0.1;
	int priority = 0;
	bool monitorable = false;

	ObjectID monitor_callback_id = 0;
	StringName monitor_callback_method;
	ObjectID area_monitor_callback_id = 0;
	StringName area_monitor_callback_method;
	EventMap monitored_bodies;
	EventMap monitored_areas;

	SelfList<AreaSW> monitor_query_list{ this };
	SelfList<AreaSW> moved_list{ this };

	// Every area pair with this area.
	ConstraintMap constraints;

	DeletionWatch deletion_watch;

	void _count_event(EventMap &r_events, const BodyKey &p_key, bool p_entered);
	void _set_callback(ObjectID &r_id, StringName &r_method, ObjectID p_id, const StringName &p_method);
	void _queue_monitor_update();
	// False when there is nobody left to tell: the receiver was freed, or the area itself.
	bool _tell_events(EventMap &r_events, ObjectID &r_callback_id, const StringName &p_method);
	void _shapes_changed() override;
	// Whoever is inside may be asleep, and is looked at again.
	void _wake_partners() override { queue_moved(); }

public:
	AreaSW();

	void set_param(PhysicsServer::AreaParameter p_param, const Variant &p_value);
	Variant get_param(PhysicsServer::AreaParameter p_param) const;
	void set_space_override_mode(PhysicsServer::AreaSpaceOverrideMode p_mode);
	PhysicsServer::AreaSpaceOverrideMode get_space_override_mode() const { return space_override_mode; }

	void set_transform(const Transform &p_transform);
	void set_space(SpaceSW *p_space) override;

	// The method gets five arguments: an `AreaBodyStatus`, the other object's RID and instance id, its shape and the area's. A new receiver
	// hears of everything that is inside.
	void set_monitor_callback(ObjectID p_id, const StringName &p_method);
	bool has_monitor_callback() const { return monitor_callback_id != 0; }
	void set_area_monitor_callback(ObjectID p_id, const StringName &p_method);
	bool has_area_monitor_callback() const { return area_monitor_callback_id != 0; }
	// Whether other areas notice this one.
	void set_monitorable(bool p_monitorable);
	bool is_monitorable() const { return monitorable; }

	real_t get_gravity() const { return gravity; }
	const Vector3 &get_gravity_vector() const { return gravity_vector; }
	bool is_gravity_point() const { return gravity_is_point; }
	real_t get_gravity_distance_scale() const { return gravity_distance_scale; }
	real_t get_point_attenuation() const { return point_attenuation; }
	real_t get_linear_damp() const { return linear_damp; }
	real_t get_angular_damp() const { return angular_damp; }
	int get_priority() const { return priority; }

	// For area pairs. The shape of the other object comes first.
	void add_body_to_query(const BodySW *p_body, uint32_t p_body_shape, uint32_t p_area_shape);
	void remove_body_from_query(const BodySW *p_body, uint32_t p_body_shape, uint32_t p_area_shape);
	void add_area_to_query(const AreaSW *p_area, uint32_t p_area_shape, uint32_t p_self_shape);
	void remove_area_from_query(const AreaSW *p_area, uint32_t p_area_shape, uint32_t p_self_shape);
	void add_constraint(ConstraintSW *p_constraint) { constraints.insert(p_constraint, 0); }
	void remove_constraint(ConstraintSW *p_constraint) { constraints.erase(p_constraint); }
	const ConstraintMap &get_constraints() const { return constraints; }
	// The next step looks at all pairs of the area, also of bodies that sleep.
	void queue_moved();

	// For the space, when it flushes its queries. The callbacks may do anything, and free the area too.
	void call_queries();
};
