/*
 * Keeps the list of what overlaps an area and turns changes in it into script calls. A scan is
 * `begin_overlap_scan`, then `append_overlap` or `confirm_overlap` for what is found, then
 * `end_overlap_scan`; `deliver_step_events` later reports the entries in the ENTER and EXIT
 * states. The list and the index map describe the same entries and must change together. A script
 * call may free the area or empty the list, so nothing looked up before a call can be relied on
 * after it.
 */
#include "modules/bullet/area_bullet.h"

#include "core/object/object_freeing.h"
#include "modules/bullet/bullet_physics_server.h"
#include "modules/bullet/rigid_body_bullet.h"
#include "modules/bullet/space_bullet.h"

#include <BulletCollision/CollisionDispatch/btGhostObject.h>

AreaBullet::AreaBullet() : RigidCollisionObjectBullet(TYPE_AREA) {
	// `main_shape_changed` hands the shape to the Bullet object, so that object is set up before
	// the shapes.
	setup_bullet_object(new btGhostObject);
	rebuild_shapes();
	set_collisions_enabled(false);
}

// The objects were told of this area by `register_overlap`, so they have to hear that it is gone.
AreaBullet::~AreaBullet() { drop_all_overlaps(); }

// Parameters.

void AreaBullet::set_param(PhysicsServer::AreaParameter p_param, const Variant &p_value) {
	switch (p_param) {
		case PhysicsServer::AREA_PARAM_GRAVITY: gravity_magnitude = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_VECTOR: gravity_vector = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT: point_gravity = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE: gravity_point_distance_scale = p_value; break;
		case PhysicsServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION: gravity_point_attenuation = p_value; break;
		case PhysicsServer::AREA_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
		case PhysicsServer::AREA_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
		case PhysicsServer::AREA_PARAM_PRIORITY: priority = p_value; break;
		// Returns at once: nothing changed that bodies would have to take over.
		default: PRINT_WARNING("Area doesn't support this parameter in the Bullet backend: " + itos(p_param)); return;
	}
	_overrides_changed();
}

Variant AreaBullet::get_param(PhysicsServer::AreaParameter p_param) const {
	switch (p_param) {
		case PhysicsServer::AREA_PARAM_GRAVITY: return gravity_magnitude;
		case PhysicsServer::AREA_PARAM_GRAVITY_VECTOR: return gravity_vector;
		case PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT: return point_gravity;
		case PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE: return gravity_point_distance_scale;
		case PhysicsServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION: return gravity_point_attenuation;
		case PhysicsServer::AREA_PARAM_LINEAR_DAMP: return linear_damp;
		case PhysicsServer::AREA_PARAM_ANGULAR_DAMP: return angular_damp;
		case PhysicsServer::AREA_PARAM_PRIORITY: return priority;
		default: PRINT_WARNING("Area doesn't support this parameter in the Bullet backend: " + itos(p_param)); return Variant();
	}
}

void AreaBullet::set_space_override_mode(PhysicsServer::AreaSpaceOverrideMode p_mode) {
	override_mode = p_mode;
	_overrides_changed();
}

void AreaBullet::_overrides_changed() {
	for (const OverlappingObjectData &data : overlapping_objects) {
		// Areas can be in the list too; the cast is valid for rigid bodies only.
		if (data.object->get_type() == TYPE_RIGID_BODY) {
			static_cast<RigidBodyBullet *>(data.object)->area_overrides_changed();
		}
	}
}

Vector3 AreaBullet::get_gravity_at(const Vector3 &p_origin) const {
	if (!point_gravity) {
		return gravity_vector * gravity_magnitude;
	}
	const Vector3 way = get_transform().xform(gravity_vector) - p_origin;
	const real_t distance = way.length();
	// At distance 2 with a scale of 0.5 this is 2, so a magnitude of 10 becomes 10 / 4 = 2.5. A
	// scale of 0 keeps the pull equal at every distance.
	const real_t weakening = gravity_point_distance_scale > 0 ? distance * gravity_point_distance_scale + 1 : 1;
	return way.normalized() * (gravity_magnitude / (weakening * weakening));
}

void AreaBullet::set_monitorable(bool p_monitorable) {
	monitorable = p_monitorable;
	note_change();
}

// The same listener with another method keeps its overlaps and isn't told of them again.
void AreaBullet::_set_monitor(Type p_type, ObjectID p_id, const StringName &p_method) {
	if (event_callbacks[p_type].event_callback_id != p_id) {
		// A new listener hears of them anew. Without any, nobody would notice when they leave.
		for (uint32_t i = overlapping_objects.size(); i-- > 0;) {
			if (overlapping_objects[i].object->get_type() == p_type) {
				drop_overlap(overlapping_objects[i].object);
			}
		}
	}
	event_callbacks[p_type] = { p_id, p_method };
	// The two kinds share one flag, which stays set until both listeners are gone.
	const bool has_listener = event_callbacks[0].event_callback_id || event_callbacks[1].event_callback_id;
	const int other_flags = get_object_flags() & ~OBJECT_FLAG_MONITORING_AREA;
	set_object_flags(has_listener ? other_flags | OBJECT_FLAG_MONITORING_AREA : other_flags);
	// What lies still in it counts, too.
	note_change();
}

// Who is in it.

void AreaBullet::begin_overlap_scan() {
	// ENTER stays, or the arrival would never be reported. If such an object has already left,
	// scripts still hear that it came; a later scan then finds it INSIDE, marks it DIRTY and
	// reports the exit.
	for (OverlappingObjectData &data : overlapping_objects) {
		if (data.state != OVERLAP_STATE_ENTER) {
			data.state = OVERLAP_STATE_DIRTY;
		}
	}
}

int AreaBullet::index_of_overlap(const CollisionObjectBullet *p_object) const {
	const int *index = overlap_indices.getptr(p_object);
	return index ? *index : -1;
}

// Doesn't look for duplicates: the caller must have got -1 from `index_of_overlap`.
void AreaBullet::append_overlap(CollisionObjectBullet *p_object) {
	callbacks_pending = true;
	overlap_indices[p_object] = int(overlapping_objects.size());
	overlapping_objects.push_back({ p_object, OVERLAP_STATE_ENTER });
	p_object->register_overlap(this);
}

// An object that left and came back before its exit was told went from EXIT to DIRTY, and is
// simply INSIDE again; scripts hear of neither.
void AreaBullet::confirm_overlap(int p_index) {
	if (overlapping_objects[p_index].state == OVERLAP_STATE_DIRTY) {
		overlapping_objects[p_index].state = OVERLAP_STATE_INSIDE;
	}
}

void AreaBullet::end_overlap_scan() {
	for (OverlappingObjectData &data : overlapping_objects) {
		if (data.state == OVERLAP_STATE_DIRTY) {
			data.state = OVERLAP_STATE_EXIT;
			callbacks_pending = true;
		}
	}
}

void AreaBullet::_remove_overlap(int p_index) {
	overlap_indices.erase(overlapping_objects[p_index].object);
	overlapping_objects.remove(p_index);
	// Entries behind the removed one have moved, so their indices are written anew.
	for (uint32_t i = p_index; i < overlapping_objects.size(); ++i) {
		overlap_indices[overlapping_objects[i].object] = int(i);
	}
}

void AreaBullet::drop_overlap(CollisionObjectBullet *p_object) {
	const int index = index_of_overlap(p_object);
	if (index >= 0) {
		// The index is used up before the object is called, which might change the list.
		_remove_overlap(index);
		p_object->on_exit_area(this);
	}
}

void AreaBullet::drop_all_overlaps() {
	for (uint32_t i = overlapping_objects.size(); i-- > 0;) {
		overlapping_objects[i].object->on_exit_area(this);
	}
	overlapping_objects.clear();
	overlap_indices.clear();
}

// Scripts.

bool AreaBullet::_call_event(const CollisionObjectBullet *p_object, PhysicsServer::AreaBodyStatus p_status) {
	// The object's type picks the listener, so it must be an area or a rigid body. The area must
	// be in a space, whose lock is paused during the call.
	InOutEventCallback &callback = event_callbacks[p_object->get_type()];
	const CallTarget receiver(callback.event_callback_id);
	if (!receiver) {
		// The listener no longer exists; forgetting its id spares later lookups.
		callback.event_callback_id = 0;
		return true;
	}
	const Variant arguments[5] = { p_status, p_object->get_self(), p_object->get_instance_id(), 0, 0 };
	const Variant *argument_pointers[5] = { &arguments[0], &arguments[1], &arguments[2], &arguments[3], &arguments[4] };
	// A copy, as the call may replace the callback or free the area that holds it.
	const StringName method = callback.event_callback_method;
	const DeletionWatch::Guard guard(deletion_watch);
	Variant::CallError error;
	{
		const MainFirstMutex::Pause pause(space->get_lock());
		receiver->call(method, argument_pointers, 5, error);
	}
	// Asks the local guard, since the area itself may be gone.
	return !guard.is_deleted();
}

void AreaBullet::deliver_step_events() {
	if (!callbacks_pending) {
		return;
	}
	// Cleared before the calls, so that changes noted during them are kept for the next delivery.
	callbacks_pending = false;
	// Scripts may free any of them, or move the area away.
	LocalVector<RID> news;
	for (uint32_t i = overlapping_objects.size(); i-- > 0;) {
		// Relies on the order of the enum: ENTER and EXIT come last.
		if (overlapping_objects[i].state >= OVERLAP_STATE_ENTER) {
			news.push_back(overlapping_objects[i].object->get_self());
		}
	}
	const BulletPhysicsServer *server = get_server();
	// Goes from the RID to the object anew each time, as a pointer might outlive its object.
	const auto find = [&](const RID &p_rid) { return index_of_overlap(server->get_collision_object(p_rid)); };
	for (const RID &rid : news) {
		const int index = find(rid);
		if (index < 0) {
			continue;
		}
		CollisionObjectBullet *object = overlapping_objects[index].object;
		const bool is_enter = overlapping_objects[index].state == OVERLAP_STATE_ENTER;
		if (is_enter) {
			// Set before the call, after which `index` may no longer fit.
			overlapping_objects[index].state = OVERLAP_STATE_INSIDE;
		}
		if (!_call_event(object, is_enter ? PhysicsServer::AREA_BODY_ADDED : PhysicsServer::AREA_BODY_REMOVED)) {
			// The area is gone, and its members with it.
			return;
		}
		// The script may have freed the object or moved the area, which empties the list.
		if (find(rid) < 0) {
			continue;
		}
		if (is_enter) {
			object->on_enter_area(this);
		} else {
			drop_overlap(object);
		}
	}
}

// The area's place.

void AreaBullet::set_space(SpaceBullet *p_space) {
	// Null only takes the area out. The old space's overlaps and untold news mean nothing in the
	// next one.
	if (space) {
		drop_all_overlaps();
		callbacks_pending = false;
		space->remove_area(this);
	}
	if (p_space) {
		renew_shapes();
	}
	space = p_space;
	if (space) {
		space->add_area(this);
	}
}

void AreaBullet::apply_collision_filters() {
	if (space) {
		space->refresh_collision_filters(this);
	}
}

void AreaBullet::main_shape_changed() {
	bt_collision_object->setCollisionShape(main_shape);
	note_change();
}
