#include "servers/physics_3d/area_sw.h"

#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/space_sw.h"

AreaSW::AreaSW() : CollisionObjectSW(TYPE_AREA) { set_ray_pickable(false); }

void AreaSW::_shapes_changed() { queue_moved(); }

void AreaSW::queue_moved() {
	if (get_space() && !moved_list.in_list()) {
		get_space()->add_to_moved_area_list(&moved_list);
	}
}

void AreaSW::set_transform(const Transform &p_transform) {
	queue_moved();
	_set_transform(p_transform);
	_set_inv_transform(get_transform().affine_inverse());
}

void AreaSW::set_space(SpaceSW *p_space) {
	if (get_space()) {
		_set_space(nullptr);
		// The pairs that ended have left their news.
		monitor_query_list.remove_from_list();
		moved_list.remove_from_list();
		monitored_bodies.clear();
		monitored_areas.clear();
	}
	if (p_space) {
		_set_space(p_space);
	}
}

void AreaSW::set_param(PhysicsServer::AreaParameter p_param, const Variant &p_value) {
	switch (p_param) {
		case PhysicsServer::AREA_PARAM_GRAVITY: gravity = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_VECTOR: gravity_vector = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT: gravity_is_point = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE: gravity_distance_scale = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION: point_attenuation = p_value; break;
		case PhysicsServer::AREA_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
		case PhysicsServer::AREA_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
		case PhysicsServer::AREA_PARAM_PRIORITY: priority = p_value; break;
		default: break;
	}
}

Variant AreaSW::get_param(PhysicsServer::AreaParameter p_param) const {
	switch (p_param) {
		case PhysicsServer::AREA_PARAM_GRAVITY: return gravity;
		case PhysicsServer::AREA_PARAM_GRAVITY_VECTOR: return gravity_vector;
		case PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT: return gravity_is_point;
		case PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE: return gravity_distance_scale;
		case PhysicsServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION: return point_attenuation;
		case PhysicsServer::AREA_PARAM_LINEAR_DAMP: return linear_damp;
		case PhysicsServer::AREA_PARAM_ANGULAR_DAMP: return angular_damp;
		case PhysicsServer::AREA_PARAM_PRIORITY: return priority;
		default: return Variant();
	}
}

void AreaSW::set_space_override_mode(PhysicsServer::AreaSpaceOverrideMode p_mode) {
	const bool was_overriding = space_override_mode != PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED;
	const bool is_overriding = p_mode != PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED;
	if (was_overriding == is_overriding) {
		space_override_mode = p_mode;
		return;
	}
	// The pairs end while the old mode holds and begin anew, which takes the area off the bodies' lists or puts it there.
	_unregister_shapes();
	space_override_mode = p_mode;
	_shape_changed();
}

void AreaSW::_set_callback(ObjectID &r_id, StringName &r_method, ObjectID p_id, const StringName &p_method) {
	if (r_id == p_id) {
		r_method = p_method;
		return;
	}
	_unregister_shapes();
	r_id = p_id;
	r_method = p_method;
	monitored_bodies.clear();
	monitored_areas.clear();
	_shape_changed();
}

void AreaSW::set_monitor_callback(ObjectID p_id, const StringName &p_method) {
	_set_callback(monitor_callback_id, monitor_callback_method, p_id, p_method);
}

void AreaSW::set_area_monitor_callback(ObjectID p_id, const StringName &p_method) {
	_set_callback(area_monitor_callback_id, area_monitor_callback_method, p_id, p_method);
}

void AreaSW::set_monitorable(bool p_monitorable) {
	if (monitorable == p_monitorable) {
		return;
	}
	monitorable = p_monitorable;
	_set_static(!monitorable);
	queue_moved();
}

void AreaSW::_queue_monitor_update() {
	FAIL_IF(!get_space());
	if (!monitor_query_list.in_list()) {
		get_space()->add_to_monitor_query_list(&monitor_query_list);
	}
}

void AreaSW::_count_event(EventMap &r_events, const BodyKey &p_key, bool p_entered) {
	BodyState &state = r_events[p_key];
	if (p_entered) {
		state.inc();
	} else {
		state.dec();
	}
	_queue_monitor_update();
}

void AreaSW::add_body_to_query(const BodySW *p_body, uint32_t p_body_shape, uint32_t p_area_shape) {
	_count_event(monitored_bodies, BodyKey(p_body, p_body_shape, p_area_shape), true);
}

void AreaSW::remove_body_from_query(const BodySW *p_body, uint32_t p_body_shape, uint32_t p_area_shape) {
	_count_event(monitored_bodies, BodyKey(p_body, p_body_shape, p_area_shape), false);
}

void AreaSW::add_area_to_query(const AreaSW *p_area, uint32_t p_area_shape, uint32_t p_self_shape) {
	_count_event(monitored_areas, BodyKey(p_area, p_area_shape, p_self_shape), true);
}

void AreaSW::remove_area_from_query(const AreaSW *p_area, uint32_t p_area_shape, uint32_t p_self_shape) {
	_count_event(monitored_areas, BodyKey(p_area, p_area_shape, p_self_shape), false);
}

bool AreaSW::_tell_events(EventMap &r_events, ObjectID &r_callback_id, const StringName &p_method) {
	const DeletionWatch::Guard guard(deletion_watch);
	// Everything may change with each call, so each event is taken out before it is told.
	while (r_callback_id && !r_events.empty()) {
		Object *receiver = ObjectDB::get_instance(r_callback_id);
		if (!receiver) {
			r_events.clear();
			r_callback_id = 0;
			return false;
		}
		const BodyKey key = r_events.front()->key();
		const int state = r_events.front()->value().state;
		r_events.erase(key);
		if (state == 0) {
			continue;
		}
		const Variant arguments[5] = { state > 0 ? PhysicsServer::AREA_BODY_ADDED : PhysicsServer::AREA_BODY_REMOVED, key.rid,
			key.instance_id, key.body_shape, key.area_shape };
		const Variant *argument_pointers[5] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3], &arguments[4] };
		const StringName method = p_method;
		Variant::CallError error;
		receiver->call(method, argument_pointers, 5, error);
		if (guard.is_deleted()) {
			return false;
		}
	}
	return true;
}

void AreaSW::call_queries() {
	if (_tell_events(monitored_bodies, monitor_callback_id, monitor_callback_method)) {
		_tell_events(monitored_areas, area_monitor_callback_id, area_monitor_callback_method);
	}
}
