// What areas of both dimensions have in common: how they change gravity and damping, whom they tell of those who come and go, and their
// pairs. `SpaceObject` is the dimension's collision object, `Server` its interface, `V` its vector.
#pragma once

#include "servers/physics_common/area_monitor.h"
#include "servers/physics_common/constraint_map.h"

template <typename SpaceObject, typename Constraint, typename Server, typename V>
class AreaBase : public SpaceObject {
	typename Server::AreaSpaceOverrideMode space_override_mode = Server::AREA_SPACE_OVERRIDE_DISABLED;
	real_t gravity = 9.80665;
	// A direction, or the point that attracts, in the area's own coordinates.
	V gravity_vector;
	bool gravity_is_point = false;
	// How fast a point's gravity falls off; 0 keeps it equal everywhere.
	real_t gravity_distance_scale = 0;
	// Kept for callers; no part of the simulation.
	real_t gravity_point_attenuation = 1;
	real_t linear_damp = 0.1;
	real_t angular_damp;
	// The highest is applied first.
	int priority = 0;

	AreaMonitor monitored_bodies;
	AreaMonitor monitored_areas;

	void _set_monitor(AreaMonitor &p_monitor, ObjectID p_id, const StringName &p_method) {
		if (p_id == p_monitor.get_callback_id()) {
			p_monitor.set_callback(p_id, p_method);
			return;
		}
		// Pairs made anew count everybody who is inside for the new receiver.
		_end_pairs();
		p_monitor.set_callback(p_id, p_method);
		p_monitor.forget_overlaps();
		this->_shape_changed();
	}

	void _count_overlap(AreaMonitor &p_monitor, const SpaceObject *p_object, uint32_t p_object_shape, uint32_t p_area_shape, int p_change) {
		p_monitor.count_overlap({ p_object->get_self(), p_object->get_instance_id(), p_object_shape, p_area_shape }, p_change);
		_queue_monitor_update();
	}

protected:
	template <typename... Arguments>
	explicit AreaBase(real_t p_angular_damp, Arguments... p_arguments) : SpaceObject(p_arguments...), angular_damp(p_angular_damp) {
		gravity_vector[1] = -1;
	}

	void _forget_overlaps() {
		monitored_bodies.forget_overlaps();
		monitored_areas.forget_overlaps();
	}
	// Receivers may free or change anything, this area included.
	void _report_overlaps(const MainFirstMutex &p_lock) {
		if (monitored_bodies.report(p_lock)) {
			monitored_areas.report(p_lock);
		}
	}

	// Takes the shapes out of the broad phase; `_shape_changed` brings them back.
	virtual void _end_pairs() = 0;
	// Called when there is something to report after the step.
	virtual void _queue_monitor_update() = 0;
	// What the area does to bodies is no longer the same.
	virtual void _on_forces_changed() {}

public:
	using ServerInterface = Server;

	// The area's pairs; a moved area has them tested again.
	ConstraintMap<Constraint> constraints;

	void set_param(typename Server::AreaParameter p_param, const Variant &p_value) {
		const Variant previous = get_param(p_param);
		switch (p_param) {
			case Server::AREA_PARAM_GRAVITY: gravity = p_value; break;
			case Server::AREA_PARAM_GRAVITY_VECTOR: gravity_vector = p_value; break;
			case Server::AREA_PARAM_GRAVITY_IS_POINT: gravity_is_point = p_value; break;
			case Server::AREA_PARAM_GRAVITY_DISTANCE_SCALE: gravity_distance_scale = p_value; break;
			case Server::AREA_PARAM_GRAVITY_POINT_ATTENUATION: gravity_point_attenuation = p_value; break;
			case Server::AREA_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
			case Server::AREA_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
			case Server::AREA_PARAM_PRIORITY: priority = p_value; break;
			default: break;
		}
		if (get_param(p_param) != previous) {
			_on_forces_changed();
		}
	}
	Variant get_param(typename Server::AreaParameter p_param) const {
		switch (p_param) {
			case Server::AREA_PARAM_GRAVITY: return gravity;
			case Server::AREA_PARAM_GRAVITY_VECTOR: return gravity_vector;
			case Server::AREA_PARAM_GRAVITY_IS_POINT: return gravity_is_point;
			case Server::AREA_PARAM_GRAVITY_DISTANCE_SCALE: return gravity_distance_scale;
			case Server::AREA_PARAM_GRAVITY_POINT_ATTENUATION: return gravity_point_attenuation;
			case Server::AREA_PARAM_LINEAR_DAMP: return linear_damp;
			case Server::AREA_PARAM_ANGULAR_DAMP: return angular_damp;
			case Server::AREA_PARAM_PRIORITY: return priority;
			default: return Variant();
		}
	}

	void set_space_override_mode(typename Server::AreaSpaceOverrideMode p_mode) {
		const auto previous = std::exchange(space_override_mode, p_mode);
		if (previous == p_mode) {
			return;
		}
		_on_forces_changed();
		if (previous == Server::AREA_SPACE_OVERRIDE_DISABLED) {
			// Nobody may have looked at the pairs so far.
			this->_shape_changed();
		}
	}
	typename Server::AreaSpaceOverrideMode get_space_override_mode() const { return space_override_mode; }

	real_t get_gravity() const { return gravity; }
	const V &get_gravity_vector() const { return gravity_vector; }
	bool is_gravity_point() const { return gravity_is_point; }
	real_t get_gravity_distance_scale() const { return gravity_distance_scale; }
	real_t get_point_attenuation() const { return gravity_point_attenuation; }
	real_t get_linear_damp() const { return linear_damp; }
	real_t get_angular_damp() const { return angular_damp; }
	int get_priority() const { return priority; }

	// A new receiver hears of everything that is inside.
	void set_monitor_callback(ObjectID p_id, const StringName &p_method) { _set_monitor(monitored_bodies, p_id, p_method); }
	void set_area_monitor_callback(ObjectID p_id, const StringName &p_method) { _set_monitor(monitored_areas, p_id, p_method); }
	bool has_monitor_callback() const { return monitored_bodies.get_callback_id() != 0; }
	bool has_area_monitor_callback() const { return monitored_areas.get_callback_id() != 0; }

	// For the area pairs: an overlap with a shape of a body, or of another area, has begun or ended.
	void add_body_to_query(const SpaceObject *p_body, uint32_t p_body_shape, uint32_t p_area_shape) {
		_count_overlap(monitored_bodies, p_body, p_body_shape, p_area_shape, 1);
	}
	void remove_body_from_query(const SpaceObject *p_body, uint32_t p_body_shape, uint32_t p_area_shape) {
		_count_overlap(monitored_bodies, p_body, p_body_shape, p_area_shape, -1);
	}
	void add_area_to_query(const SpaceObject *p_area, uint32_t p_other_shape, uint32_t p_area_shape) {
		_count_overlap(monitored_areas, p_area, p_other_shape, p_area_shape, 1);
	}
	void remove_area_from_query(const SpaceObject *p_area, uint32_t p_other_shape, uint32_t p_area_shape) {
		_count_overlap(monitored_areas, p_area, p_other_shape, p_area_shape, -1);
	}

	void add_constraint(Constraint *p_constraint) { constraints.insert(p_constraint, 0); }
	void remove_constraint(Constraint *p_constraint) { constraints.erase(p_constraint); }
};
