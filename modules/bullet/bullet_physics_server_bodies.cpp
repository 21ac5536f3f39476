/*
 * Carries out the calls on areas and rigid bodies. The RIDs are looked up with their owners, a
 * missing record is as a rule reported and answered with a neutral value, and the work is then
 * left to the object. Where a call names two records, both are found before anything is changed.
 * Some calls take more than their name says: area parameters and instance ids accept the RID of a
 * space, and the instance id of a body also reaches soft bodies and areas. Tests of motion are
 * passed on to the space of the body.
 */
#include "modules/bullet/bullet_direct_body_state.h"
#include "modules/bullet/bullet_physics_server.h"

// Areas.

void BulletPhysicsServer::area_set_space(RID p_area, RID p_space) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	SpaceBullet *space = nullptr;
	// An empty RID means no space and takes the area out of the one it is in. A RID that is set
	// but unknown is an error and leaves the area where it is.
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	area->set_space(space);
}

RID BulletPhysicsServer::area_get_space(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	// Quiet on purpose of its form: a missing area and an area in no space both give an empty RID,
	// with no report.
	return area && area->get_space() ? area->get_space()->get_self() : RID();
}

PhysicsServer::AreaSpaceOverrideMode BulletPhysicsServer::area_get_space_override_mode(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED);
	return area->get_space_override_mode();
}

void BulletPhysicsServer::area_add_shape(RID p_area, RID p_shape, const Transform &p_transform, bool p_disabled) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	// A missing shape ends the call before the area is touched.
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	area->add_shape(shape, p_transform, p_disabled);
}

void BulletPhysicsServer::area_set_shape(RID p_area, int p_shape_idx, RID p_shape) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	// The index is passed on as it is, while the getters below compare it with the count
	// themselves.
	area->set_shape(p_shape_idx, shape);
}

int BulletPhysicsServer::area_get_shape_count(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, 0);
	return area->get_shape_count();
}

RID BulletPhysicsServer::area_get_shape(RID p_area, int p_shape_idx) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, RID());
	// Checked before get_shape, whose result is used at once: with 2 shapes, only 0 and 1 pass.
	FAIL_INDEX_V(p_shape_idx, area->get_shape_count(), RID());
	return area->get_shape(p_shape_idx)->get_self();
}

Transform BulletPhysicsServer::area_get_shape_transform(RID p_area, int p_shape_idx) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, Transform());
	FAIL_INDEX_V(p_shape_idx, area->get_shape_count(), Transform());
	return area->get_shape_transform(p_shape_idx);
}

void BulletPhysicsServer::area_remove_shape(RID p_area, int p_shape_idx) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	// Takes an index, where `free` hands over the shape itself to the overload for pointers.
	area->remove_shape_full(p_shape_idx);
}

void BulletPhysicsServer::area_set_shape_disabled(RID p_area, int p_shape_idx, bool p_disabled) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_shape_disabled(p_shape_idx, p_disabled);
}

void BulletPhysicsServer::area_attach_object_instance_id(RID p_area, ObjectID p_id) {
	// The RID of a space is accepted and ignored, with no report. Without this test the lookup
	// among the areas would fail.
	if (space_owner.owns(p_area)) {
		return;
	}
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_instance_id(p_id);
}

ObjectID BulletPhysicsServer::area_get_object_instance_id(RID p_area) const {
	// Matches the setter, which stores nothing for a space.
	if (space_owner.owns(p_area)) {
		return 0;
	}
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, ObjectID());
	return area->get_instance_id();
}

void BulletPhysicsServer::area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) {
	// A space takes the same parameters as an area, so a caller can set them for a whole space
	// with its own RID. This must come before the lookup among the areas, which would report that
	// RID as missing.
	if (space_owner.owns(p_area)) {
		space_owner.get(p_area)->set_param(p_param, p_value);
		return;
	}
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_param(p_param, p_value);
}

Variant BulletPhysicsServer::area_get_param(RID p_area, AreaParameter p_param) const {
	// The same detour as in area_set_param, so that what was set on a space is read back from it.
	if (space_owner.owns(p_area)) {
		return space_owner.get(p_area)->get_param(p_param);
	}
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, Variant());
	return area->get_param(p_param);
}

void BulletPhysicsServer::area_set_monitorable(RID p_area, bool p_monitorable) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_monitorable(p_monitorable);
}

// Bodies.

void BulletPhysicsServer::body_set_space(RID p_body, RID p_space) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	SpaceBullet *space = nullptr;
	// As for areas, an empty RID takes the body out of its space, and an unknown one changes
	// nothing.
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	// Naming the space that the body is already in does nothing, so it isn't taken out and put in
	// again. This also covers an empty RID for a body in no space.
	if (space != body->get_space()) {
		body->set_space(space);
	}
}

void BulletPhysicsServer::body_add_shape(RID p_body, RID p_shape, const Transform &p_transform, bool p_disabled) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	body->add_shape(shape, p_transform, p_disabled);
}

void BulletPhysicsServer::body_set_shape(RID p_body, int p_shape_idx, RID p_shape) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	// Both records must exist, or the old shape stays in place.
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	body->set_shape(p_shape_idx, shape);
}

int BulletPhysicsServer::body_get_shape_count(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_shape_count();
}

RID BulletPhysicsServer::body_get_shape(RID p_body, int p_shape_idx) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, RID());
	// A bad index gives an empty RID, which a caller can tell from a real shape.
	FAIL_INDEX_V(p_shape_idx, body->get_shape_count(), RID());
	return body->get_shape(p_shape_idx)->get_self();
}

Transform BulletPhysicsServer::body_get_shape_transform(RID p_body, int p_shape_idx) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, Transform());
	FAIL_INDEX_V(p_shape_idx, body->get_shape_count(), Transform());
	return body->get_shape_transform(p_shape_idx);
}

void BulletPhysicsServer::body_remove_shape(RID p_body, int p_shape_idx) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->remove_shape_full(p_shape_idx);
}

void BulletPhysicsServer::body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_shape_disabled(p_shape_idx, p_disabled);
}

void BulletPhysicsServer::body_attach_object_instance_id(RID p_body, ObjectID p_id) {
	// Looks among soft bodies, rigid bodies and areas, unlike the calls around it, which know
	// rigid bodies only.
	CollisionObjectBullet *body = get_collision_object(p_body);
	FAIL_IF(!body);
	body->set_instance_id(p_id);
}

ObjectID BulletPhysicsServer::body_get_object_instance_id(RID p_body) const {
	// The same wide lookup as in the setter, so an id set on a soft body can be read back.
	const CollisionObjectBullet *body = get_collision_object(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_instance_id();
}

void BulletPhysicsServer::body_set_param(RID p_body, BodyParameter p_param, real_t p_value) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_param(p_param, p_value);
}

void BulletPhysicsServer::body_apply_central_impulse(RID p_body, const Vector3 &p_impulse) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->apply_central_impulse(p_impulse);
}

void BulletPhysicsServer::body_apply_impulse(RID p_body, const Vector3 &p_position, const Vector3 &p_impulse) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	// The position goes first here, and the force in add_force of the direct state. Keep the order
	// when forwarding.
	body->apply_impulse(p_position, p_impulse);
}

void BulletPhysicsServer::body_apply_torque_impulse(RID p_body, const Vector3 &p_impulse) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->apply_torque_impulse(p_impulse);
}

void BulletPhysicsServer::body_set_axis_velocity(RID p_body, const Vector3 &p_axis_velocity) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	// Replaces the part of the velocity along the given axis and keeps the rest. With a velocity
	// of (3, 4, 0) and (0, 10, 0) asked for, the axis is (0, 1, 0), the part along it (0, 4, 0),
	// and the result (3, 10, 0). Asking for (0, -10, 0) removes the same part and gives (3, -10,
	// 0).
	const Vector3 velocity = body->get_linear_velocity();
	const Vector3 axis = p_axis_velocity.normalized();
	body->set_linear_velocity(velocity - axis * axis.dot(velocity) + p_axis_velocity);
}

void BulletPhysicsServer::body_add_collision_exception(RID p_body, RID p_excepted_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	// Only rigid bodies can be excepted: the RID of an area or a soft body fails here. The
	// exception is handed to p_body alone, and the other body is only read.
	const RigidBodyBullet *other_body = rigid_body_owner.get(p_excepted_body);
	FAIL_IF(!other_body);
	body->add_collision_exception(other_body);
}

void BulletPhysicsServer::body_remove_collision_exception(RID p_body, RID p_excepted_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	// The other body must still exist, so an exception for a freed body can't be taken back
	// through this call.
	const RigidBodyBullet *other_body = rigid_body_owner.get(p_excepted_body);
	FAIL_IF(!other_body);
	body->remove_collision_exception(other_body);
}

void BulletPhysicsServer::body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	for (const RID &exception : body->get_collision_exceptions()) {
		// Exceptions are kept as RIDs and may outlast the bodies they name, so dead ones are left
		// out. The list of the caller is added to, not cleared.
		if (rigid_body_owner.owns(exception)) {
			r_exceptions->push_back(exception);
		}
	}
}

void BulletPhysicsServer::body_set_max_contacts_reported(RID p_body, int p_amount) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_max_collisions_detection(p_amount);
}

int BulletPhysicsServer::body_get_max_contacts_reported(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_max_collisions_detection();
}

void BulletPhysicsServer::body_set_omit_force_integration(RID p_body, bool p_enable) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_omit_force_integration(p_enable);
	// A body at rest is not moved by Bullet, so without waking it would hang where it is although
	// gravity is to act on it again. Switching the option on needs no waking.
	if (!p_enable) {
		body->wake_from_rest();
	}
}

PhysicsDirectBodyState *BulletPhysicsServer::body_get_direct_state(RID p_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	// There is one state for all bodies. After asking for body A and then for body B, both results
	// are the same pointer and show B, so a caller must finish with one before it asks for the
	// next. It is null before `init` and after `finish`.
	BulletPhysicsDirectBodyState *state = BulletPhysicsDirectBodyState::singleton;
	FAIL_NULL_V(state, nullptr);
	state->body = body;
	return state;
}

bool BulletPhysicsServer::body_test_motion(RID p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia,
		MotionResult *r_result, bool p_exclude_raycast_shapes) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, false);
	// A body in no space has nothing to be tested against. In that case r_result is not written,
	// so false must be looked at before it is read.
	FAIL_IF_V(!body->get_space(), false);
	// The start is p_from as the caller gives it, which need not be where the body is now.
	return body->get_space()->test_body_motion(body, p_from, p_motion, p_infinite_inertia, r_result, p_exclude_raycast_shapes);
}

int BulletPhysicsServer::body_test_ray_separation(RID p_body, const Transform &p_transform, bool p_infinite_inertia,
		Vector3 &r_recover_motion, SeparationResult *r_results, int p_result_max, real_t p_margin) {
	// When the body is missing or in no space, 0 is returned and r_recover_motion keeps the value
	// it came with. The array r_results must have room for p_result_max entries.
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	FAIL_IF_V(!body->get_space(), 0);
	return body->get_space()->test_ray_separation(body, p_transform, p_infinite_inertia, r_recover_motion, r_results, p_result_max);
}
