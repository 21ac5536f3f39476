#include "servers/physics_2d/area_2d_sw.h"

#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

#include <tuple>

bool Area2DSW::BodyKey::operator<(const BodyKey &p_key) const {
	return std::tie(rid, body_shape, area_shape) < std::tie(p_key.rid, p_key.body_shape, p_key.area_shape);
}

void Area2DSW::_queue_moved() {
	if (get_space() && !moved_link.in_list()) {
		get_space()->moved_areas.add(&moved_link);
	}
}

void Area2DSW::_on_shapes_changed() { _queue_moved(); }

void Area2DSW::set_space(Space2DSW *p_space) {
	_change_space(p_space);
	// Pairs that ended just now have counted their overlaps and queued the area with the space that it left.
	monitor_query_link.remove_from_list();
	moved_link.remove_from_list();
	_body_monitor.overlaps.clear();
	_area_monitor.overlaps.clear();
	_queue_moved();
}

void Area2DSW::set_transform(const Transform2D &p_transform) {
	FAIL_IF(!_is_finite(p_transform));
	_queue_moved();
	_set_transform(p_transform);
	_set_inv_transform(p_transform.affine_inverse());
}

void Area2DSW::set_param(Physics2DServer::AreaParameter p_param, const Variant &p_value) {
	switch (p_param) {
		case Physics2DServer::AREA_PARAM_GRAVITY: gravity = p_value; break;
		case Physics2DServer::AREA_PARAM_GRAVITY_VECTOR: gravity_vector = p_value; break;
		case Physics2DServer::AREA_PARAM_GRAVITY_IS_POINT: gravity_is_point = p_value; break;
		case Physics2DServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE: gravity_distance_scale = p_value; break;
		case Physics2DServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION: gravity_point_attenuation = p_value; break;
		case Physics2DServer::AREA_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
		case Physics2DServer::AREA_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
		case Physics2DServer::AREA_PARAM_PRIORITY: priority = p_value; break;
	}
}

Variant Area2DSW::get_param(Physics2DServer::AreaParameter p_param) const {
	switch (p_param) {
		case Physics2DServer::AREA_PARAM_GRAVITY: return gravity;
		case Physics2DServer::AREA_PARAM_GRAVITY_VECTOR: return gravity_vector;
		case Physics2DServer::AREA_PARAM_GRAVITY_IS_POINT: return gravity_is_point;
		case Physics2DServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE: return gravity_distance_scale;
		case Physics2DServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION: return gravity_point_attenuation;
		case Physics2DServer::AREA_PARAM_LINEAR_DAMP: return linear_damp;
		case Physics2DServer::AREA_PARAM_ANGULAR_DAMP: return angular_damp;
		case Physics2DServer::AREA_PARAM_PRIORITY: return priority;
	}
	return Variant();
}

void Area2DSW::set_space_override_mode(Physics2DServer::AreaSpaceOverrideMode p_mode) {
	const bool is_switched = (p_mode == Physics2DServer::AREA_SPACE_OVERRIDE_DISABLED) !=
			(_space_override_mode == Physics2DServer::AREA_SPACE_OVERRIDE_DISABLED);
	if (!is_switched) {
		_space_override_mode = p_mode;
		return;
	}
	// Pairs made anew enter the area in the lists of the bodies inside, or leave it out.
	_remove_from_broadphase();
	_space_override_mode = p_mode;
	_shape_changed();
}

void Area2DSW::set_monitorable(bool p_monitorable) {
	if (_monitorable == p_monitorable) {
		return;
	}
	_monitorable = p_monitorable;
	_set_broadphase_static(!p_monitorable);
	_queue_moved();
}

void Area2DSW::_set_monitor(Monitor &p_monitor, ObjectID p_id, const StringName &p_method) {
	if (p_id == p_monitor.callback_id) {
		p_monitor.callback_method = p_method;
		return;
	}
	// Pairs made anew count everybody who is inside for the new receiver.
	_remove_from_broadphase();
	p_monitor.callback_id = p_id;
	p_monitor.callback_method = p_method;
	_body_monitor.overlaps.clear();
	_area_monitor.overlaps.clear();
	_shape_changed();
}

void Area2DSW::_queue_monitor_update() {
	FAIL_IF(!get_space());
	if (!monitor_query_link.in_list()) {
		get_space()->monitor_query_areas.add(&monitor_query_link);
	}
}

void Area2DSW::_count_overlap(
		Monitor &p_monitor, const CollisionObject2DSW *p_object, uint32_t p_object_shape, uint32_t p_area_shape, int p_change) {
	p_monitor.overlaps[BodyKey{ p_object->get_self(), p_object->get_instance_id(), p_object_shape, p_area_shape }].state += p_change;
	_queue_monitor_update();
}

void Area2DSW::remove_constraint(Constraint2DSW *p_constraint) {
	Constraint2DSW **entry = std::lower_bound(constraints.begin(), constraints.end(), p_constraint,
			[](const Constraint2DSW *p_a, const Constraint2DSW *p_b) { return p_a->creation_number < p_b->creation_number; });
	if (entry != constraints.end() && *entry == p_constraint) {
		constraints.remove(uint32_t(entry - constraints.begin()));
	}
}

bool Area2DSW::_report_overlaps(Monitor &p_monitor) {
	// Each call may change the monitor and its map, so nothing of them is held over a call.
	while (p_monitor.callback_id != 0 && !p_monitor.overlaps.empty()) {
		const MonitoredMap::Element *entry = p_monitor.overlaps.front();
		const BodyKey key = entry->key();
		const int state = entry->value().state;
		p_monitor.overlaps.erase(key);

		const ObjectHolder receiver(p_monitor.callback_id);
		if (!receiver) {
			p_monitor.overlaps.clear();
			p_monitor.callback_id = 0;
			return false;
		}
		if (state == 0) {
			continue;
		}
		const Variant arguments[] = { state > 0 ? Physics2DServer::AREA_BODY_ADDED : Physics2DServer::AREA_BODY_REMOVED, key.rid,
			key.instance_id, key.body_shape, key.area_shape };
		const Variant *argument_pointers[] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3], &arguments[4] };
		const StringName method = p_monitor.callback_method;
		Variant::CallError error;
		receiver->call(method, argument_pointers, 5, error);
	}
	return true;
}

void Area2DSW::run_monitor_queries() {
	if (_report_overlaps(_body_monitor)) {
		_report_overlaps(_area_monitor);
	}
}
