/*
 * Keeps obstacles from coming between a camera and its parent by drawing the view from a nearer
 * place, while the node itself stays put. In the physics or the idle step, _clip() casts the
 * pyramid of the near plane from the parent's depth back to the node and stores in clip_offset how
 * much of the way was blocked. _sync_camera_transform() then sends the result, since it asks the
 * virtual get_camera_transform(), which adds the offset here. The cast uses the unclipped global
 * transform, so the offset doesn't build up from step to step.
 */
#include "scene/3d/clipped_camera.h"

#include "scene/3d/physics/collision_object.h"
#include "scene/worlds/world.h"
#include "servers/physics_3d/physics_server.h"

ClippedCamera::ClippedCamera() {
	// set_process_mode() does nothing for an unchanged mode, so the constructor has to switch the
	// physics step on itself.
	set_physics_process_internal(true);
	if (PhysicsServer *server = PhysicsServer::get_singleton()) {
		clip_shape = server->shape_create(PhysicsServer::SHAPE_CONVEX_POLYGON);
	}
}

ClippedCamera::~ClippedCamera() {
	if (PhysicsServer *server = PhysicsServer::get_singleton(); server && clip_shape.is_valid()) {
		server->free(clip_shape);
	}
}

void ClippedCamera::_notification(int p_what) {
	if (p_what == NOTIFICATION_INTERNAL_PHYSICS_PROCESS || p_what == NOTIFICATION_INTERNAL_PROCESS) {
		_clip();
	}
}

void ClippedCamera::_clip() {
	const Spatial *parent = cast_to<Spatial>(get_parent());
	const Ref<World> world = get_world();
	if (!parent || world.is_null()) {
		return;
	}
	PhysicsDirectSpaceState *space = world->get_direct_space_state();
	FAIL_IF(!space);
	const Transform global = get_global_transform();
	const Vector3 forward = -global.basis.get_axis(2).normalized();
	// Only the depth along the view counts: a parent 10 ahead and 2 to the side gives 10, and the
	// cast runs straight along the camera's axis.
	const float distance = forward.dot(parent->get_global_transform().origin - global.origin);
	if (distance < 0) {
		// The camera is in front of its parent.
		return;
	}
	const Vector3 from = global.origin + forward * distance;

	const Vector<Vector3> points = get_near_plane_points();
	// The points depend on the projection and the viewport's shape, not on where the camera is, so
	// moving alone doesn't send the shape again.
	if (points != shape_points) {
		PoolVector3Array data;
		for (const Vector3 &point : points) {
			data.push_back(point);
		}
		PhysicsServer::get_singleton()->shape_set_data(clip_shape, data);
		shape_points = points;
	}

	// Without a hit the camera returns to its own place.
	clip_offset = 0;
	float safe = 1, unsafe = 1;
	if (space->cast_motion(clip_shape, Transform(global.basis, from).orthonormalized(), global.origin - from, margin, safe, unsafe,
				exceptions, collision_mask, clip_to_bodies, clip_to_areas)) {
		// Here safe is the share of the way that is free. With a distance of 10 and a share of 0.7
		// the shape gets 7 back from the parent's depth, and the eye moves forward by the other 3.
		clip_offset = distance * (1 - safe);
	}
	_sync_camera_transform();
}

Transform ClippedCamera::get_camera_transform() const {
	Transform transform = Camera::get_camera_transform();
	// Axis 2 points backwards, so subtracting it moves the eye forwards.
	transform.origin -= transform.basis.get_axis(2).normalized() * clip_offset;
	return transform;
}

void ClippedCamera::set_process_mode(ProcessMode p_mode) {
	if (process_mode != p_mode) {
		process_mode = p_mode;
		// Turning one step on turns the other off, so _clip() isn't run by both.
		set_process_internal(process_mode == CLIP_PROCESS_IDLE);
		set_physics_process_internal(process_mode == CLIP_PROCESS_PHYSICS);
	}
}

void ClippedCamera::set_collision_mask_bit(int p_bit, bool p_value) {
	// Bits wrap around instead of failing: 33 acts on bit 1, and the shift stays within the 32
	// bits of the mask.
	const uint32_t bit = 1u << (p_bit & 31);
	collision_mask = p_value ? collision_mask | bit : collision_mask & ~bit;
}

// Empty for other objects.
RID ClippedCamera::_get_collision_rid(Object *p_object) {
	const CollisionObject *object = cast_to<CollisionObject>(p_object);
	return object ? object->get_rid() : RID();
}

void ClippedCamera::add_exception(Object *p_object) {
	FAIL_NULL(p_object);
	// Objects that aren't collision objects give an empty RID and are left out without an error.
	if (const RID rid = _get_collision_rid(p_object); rid.is_valid()) {
		add_exception_rid(rid);
	}
}

void ClippedCamera::remove_exception(Object *p_object) {
	FAIL_NULL(p_object);
	remove_exception_rid(_get_collision_rid(p_object));
}

void ClippedCamera::_bind_methods() {
	ClassDB::bind_method({ "set_margin", "margin" }, &ClippedCamera::set_margin);
	ClassDB::bind_method({ "get_margin" }, &ClippedCamera::get_margin);
	ClassDB::bind_method({ "set_process_mode", "process_mode" }, &ClippedCamera::set_process_mode);
	ClassDB::bind_method({ "get_process_mode" }, &ClippedCamera::get_process_mode);
	ClassDB::bind_method({ "set_collision_mask", "mask" }, &ClippedCamera::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &ClippedCamera::get_collision_mask);
	ClassDB::bind_method({ "set_collision_mask_bit", "bit", "value" }, &ClippedCamera::set_collision_mask_bit);
	ClassDB::bind_method({ "get_collision_mask_bit", "bit" }, &ClippedCamera::get_collision_mask_bit);
	ClassDB::bind_method({ "add_exception_rid", "rid" }, &ClippedCamera::add_exception_rid);
	ClassDB::bind_method({ "add_exception", "node" }, &ClippedCamera::add_exception);
	ClassDB::bind_method({ "remove_exception_rid", "rid" }, &ClippedCamera::remove_exception_rid);
	ClassDB::bind_method({ "remove_exception", "node" }, &ClippedCamera::remove_exception);
	ClassDB::bind_method({ "set_clip_to_areas", "enable" }, &ClippedCamera::set_clip_to_areas);
	ClassDB::bind_method({ "is_clip_to_areas_enabled" }, &ClippedCamera::is_clip_to_areas_enabled);
	ClassDB::bind_method({ "get_clip_offset" }, &ClippedCamera::get_clip_offset);
	ClassDB::bind_method({ "set_clip_to_bodies", "enable" }, &ClippedCamera::set_clip_to_bodies);
	ClassDB::bind_method({ "is_clip_to_bodies_enabled" }, &ClippedCamera::is_clip_to_bodies_enabled);
	ClassDB::bind_method({ "clear_exceptions" }, &ClippedCamera::clear_exceptions);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "margin", PROPERTY_HINT_RANGE, "0,32,0.01"), "set_margin", "get_margin");
	// The words stand for 0 and 1 and must follow the order of the mode constants.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "process_mode", PROPERTY_HINT_ENUM, "Physics,Idle"), "set_process_mode", "get_process_mode");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
	// Gathers the properties bound after it whose names begin with clip_to, so both must stay
	// below this line.
	BIND_GROUP("Clip To", "clip_to");
	BIND_PROPERTY(
			PropertyInfo(Variant::BOOL, "clip_to_areas", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_clip_to_areas", "is_clip_to_areas_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "clip_to_bodies", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_clip_to_bodies",
			"is_clip_to_bodies_enabled");

	BIND_ENUM_CONSTANT(CLIP_PROCESS_PHYSICS);
	BIND_ENUM_CONSTANT(CLIP_PROCESS_IDLE);
}
