#include "modules/bullet/bullet_direct_body_state.h"
#include "modules/bullet/bullet_physics_server.h"

// Areas.

void BulletPhysicsServer::area_set_space(RID p_area, RID p_space) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	SpaceBullet *space = nullptr;
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	area->set_space(space);
}

RID BulletPhysicsServer::area_get_space(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	return area && area->get_space() ? area->get_space()->get_self() : RID();
}

void BulletPhysicsServer::area_set_space_override_mode(RID p_area, AreaSpaceOverrideMode p_mode) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_override_mode(p_mode);
}

PhysicsServer::AreaSpaceOverrideMode BulletPhysicsServer::area_get_space_override_mode(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED);
	return area->get_override_mode();
}

void BulletPhysicsServer::area_add_shape(RID p_area, RID p_shape, const Transform &p_transform, bool p_disabled) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	area->add_shape(shape, p_transform, p_disabled);
}

void BulletPhysicsServer::area_set_shape(RID p_area, int p_shape_idx, RID p_shape) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	area->set_shape(p_shape_idx, shape);
}

void BulletPhysicsServer::area_set_shape_transform(RID p_area, int p_shape_idx, const Transform &p_transform) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_shape_transform(p_shape_idx, p_transform);
}

int BulletPhysicsServer::area_get_shape_count(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, 0);
	return area->get_shape_count();
}

RID BulletPhysicsServer::area_get_shape(RID p_area, int p_shape_idx) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, RID());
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
	area->remove_shape_full(p_shape_idx);
}

void BulletPhysicsServer::area_clear_shapes(RID p_area) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->remove_all_shapes();
}

void BulletPhysicsServer::area_set_shape_disabled(RID p_area, int p_shape_idx, bool p_disabled) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_shape_disabled(p_shape_idx, p_disabled);
}

void BulletPhysicsServer::area_attach_object_instance_id(RID p_area, ObjectID p_id) {
	if (space_owner.owns(p_area)) {
		return;
	}
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_instance_id(p_id);
}

ObjectID BulletPhysicsServer::area_get_object_instance_id(RID p_area) const {
	if (space_owner.owns(p_area)) {
		return 0;
	}
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, ObjectID());
	return area->get_instance_id();
}

void BulletPhysicsServer::area_set_param(RID p_area, AreaParameter p_param, const Variant &p_value) {
	if (space_owner.owns(p_area)) {
		space_owner.get(p_area)->set_param(p_param, p_value);
		return;
	}
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_param(p_param, p_value);
}

Variant BulletPhysicsServer::area_get_param(RID p_area, AreaParameter p_param) const {
	if (space_owner.owns(p_area)) {
		return space_owner.get(p_area)->get_param(p_param);
	}
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, Variant());
	return area->get_param(p_param);
}

void BulletPhysicsServer::area_set_transform(RID p_area, const Transform &p_transform) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_transform(p_transform);
}

Transform BulletPhysicsServer::area_get_transform(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, Transform());
	return area->get_transform();
}

void BulletPhysicsServer::area_set_collision_layer(RID p_area, uint32_t p_layer) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_collision_layer(p_layer);
}

void BulletPhysicsServer::area_set_collision_mask(RID p_area, uint32_t p_mask) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_collision_mask(p_mask);
}

void BulletPhysicsServer::area_set_monitorable(RID p_area, bool p_monitorable) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_monitorable(p_monitorable);
}

void BulletPhysicsServer::area_set_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_monitor_record(AreaBullet::TYPE_RIGID_BODY, p_receiver ? p_receiver->get_instance_id() : 0, p_method);
}

void BulletPhysicsServer::area_set_area_monitor_callback(RID p_area, Object *p_receiver, const StringName &p_method) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_monitor_record(AreaBullet::TYPE_AREA, p_receiver ? p_receiver->get_instance_id() : 0, p_method);
}

void BulletPhysicsServer::area_set_ray_pickable(RID p_area, bool p_enable) {
	AreaBullet *area = area_owner.get(p_area);
	FAIL_IF(!area);
	area->set_ray_pickable(p_enable);
}

bool BulletPhysicsServer::area_is_ray_pickable(RID p_area) const {
	const AreaBullet *area = area_owner.get(p_area);
	FAIL_IF_V(!area, false);
	return area->is_ray_pickable();
}

// Bodies.

void BulletPhysicsServer::body_set_space(RID p_body, RID p_space) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	SpaceBullet *space = nullptr;
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	if (space != body->get_space()) {
		body->set_space(space);
	}
}

RID BulletPhysicsServer::body_get_space(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, RID());
	return body->get_space() ? body->get_space()->get_self() : RID();
}

void BulletPhysicsServer::body_set_mode(RID p_body, BodyMode p_mode) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_mode(p_mode);
}

PhysicsServer::BodyMode BulletPhysicsServer::body_get_mode(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, BODY_MODE_STATIC);
	return body->get_mode();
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
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	body->set_shape(p_shape_idx, shape);
}

void BulletPhysicsServer::body_set_shape_transform(RID p_body, int p_shape_idx, const Transform &p_transform) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_shape_transform(p_shape_idx, p_transform);
}

int BulletPhysicsServer::body_get_shape_count(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_shape_count();
}

RID BulletPhysicsServer::body_get_shape(RID p_body, int p_shape_idx) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, RID());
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

void BulletPhysicsServer::body_clear_shapes(RID p_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->remove_all_shapes();
}

void BulletPhysicsServer::body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_shape_disabled(p_shape_idx, p_disabled);
}

void BulletPhysicsServer::body_attach_object_instance_id(RID p_body, ObjectID p_id) {
	CollisionObjectBullet *body = get_collision_object(p_body);
	FAIL_IF(!body);
	body->set_instance_id(p_id);
}

ObjectID BulletPhysicsServer::body_get_object_instance_id(RID p_body) const {
	const CollisionObjectBullet *body = get_collision_object(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_instance_id();
}

void BulletPhysicsServer::body_set_enable_continuous_collision_detection(RID p_body, bool p_enable) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_continuous_collision_detection(p_enable);
}

bool BulletPhysicsServer::body_is_continuous_collision_detection_enabled(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, false);
	return body->is_continuous_collision_detection_enabled();
}

void BulletPhysicsServer::body_set_collision_layer(RID p_body, uint32_t p_layer) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_collision_layer(p_layer);
}

uint32_t BulletPhysicsServer::body_get_collision_layer(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_collision_layer();
}

void BulletPhysicsServer::body_set_collision_mask(RID p_body, uint32_t p_mask) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_collision_mask(p_mask);
}

uint32_t BulletPhysicsServer::body_get_collision_mask(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_collision_mask();
}

void BulletPhysicsServer::body_set_param(RID p_body, BodyParameter p_param, real_t p_value) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_param(p_param, p_value);
}

real_t BulletPhysicsServer::body_get_param(RID p_body, BodyParameter p_param) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_param(p_param);
}

void BulletPhysicsServer::body_set_kinematic_safe_margin(RID p_body, real_t p_margin) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_kinematic_safe_margin(p_margin);
}

real_t BulletPhysicsServer::body_get_kinematic_safe_margin(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_kinematic_safe_margin();
}

void BulletPhysicsServer::body_set_state(RID p_body, BodyState p_state, const Variant &p_value) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_state(p_state, p_value);
}

Variant BulletPhysicsServer::body_get_state(RID p_body, BodyState p_state) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, Variant());
	return body->get_state(p_state);
}

void BulletPhysicsServer::body_set_applied_force(RID p_body, const Vector3 &p_force) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_applied_force(p_force);
}

Vector3 BulletPhysicsServer::body_get_applied_force(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, Vector3());
	return body->get_applied_force();
}

void BulletPhysicsServer::body_set_applied_torque(RID p_body, const Vector3 &p_torque) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_applied_torque(p_torque);
}

Vector3 BulletPhysicsServer::body_get_applied_torque(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, Vector3());
	return body->get_applied_torque();
}

void BulletPhysicsServer::body_add_central_force(RID p_body, const Vector3 &p_force) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->add_central_force(p_force);
}

void BulletPhysicsServer::body_add_force(RID p_body, const Vector3 &p_force, const Vector3 &p_position) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->add_force(p_force, p_position);
}

void BulletPhysicsServer::body_add_torque(RID p_body, const Vector3 &p_torque) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->add_torque(p_torque);
}

void BulletPhysicsServer::body_apply_central_impulse(RID p_body, const Vector3 &p_impulse) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->apply_central_impulse(p_impulse);
}

void BulletPhysicsServer::body_apply_impulse(RID p_body, const Vector3 &p_position, const Vector3 &p_impulse) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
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
	const Vector3 velocity = body->get_linear_velocity();
	const Vector3 axis = p_axis_velocity.normalized();
	body->set_linear_velocity(velocity - axis * axis.dot(velocity) + p_axis_velocity);
}

void BulletPhysicsServer::body_set_axis_lock(RID p_body, BodyAxis p_axis, bool p_lock) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_axis_lock(p_axis, p_lock);
}

bool BulletPhysicsServer::body_is_axis_locked(RID p_body, BodyAxis p_axis) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->is_axis_locked(p_axis);
}

void BulletPhysicsServer::body_add_collision_exception(RID p_body, RID p_excepted_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	const RigidBodyBullet *other_body = rigid_body_owner.get(p_excepted_body);
	FAIL_IF(!other_body);
	body->add_collision_exception(other_body);
}

void BulletPhysicsServer::body_remove_collision_exception(RID p_body, RID p_excepted_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	const RigidBodyBullet *other_body = rigid_body_owner.get(p_excepted_body);
	FAIL_IF(!other_body);
	body->remove_collision_exception(other_body);
}

void BulletPhysicsServer::body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	for (const RID &exception : body->get_collision_exceptions()) {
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
	if (!p_enable) {
		body->wake_from_rest();
	}
}

bool BulletPhysicsServer::body_is_omitting_force_integration(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, false);
	return body->get_omit_force_integration();
}

void BulletPhysicsServer::body_set_force_integration_callback(
		RID p_body, Object *p_receiver, const StringName &p_method, const Variant &p_userdata) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_force_integration_callback(p_receiver ? p_receiver->get_instance_id() : 0, p_method, p_userdata);
}

void BulletPhysicsServer::body_set_ray_pickable(RID p_body, bool p_enable) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_ray_pickable(p_enable);
}

bool BulletPhysicsServer::body_is_ray_pickable(RID p_body) const {
	const RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, false);
	return body->is_ray_pickable();
}

PhysicsDirectBodyState *BulletPhysicsServer::body_get_direct_state(RID p_body) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	BulletPhysicsDirectBodyState *state = BulletPhysicsDirectBodyState::singleton;
	FAIL_NULL_V(state, nullptr);
	state->body = body;
	return state;
}

bool BulletPhysicsServer::body_test_motion(RID p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia,
		MotionResult *r_result, bool p_exclude_raycast_shapes) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, false);
	FAIL_IF_V(!body->get_space(), false);
	return body->get_space()->test_body_motion(body, p_from, p_motion, p_infinite_inertia, r_result, p_exclude_raycast_shapes);
}

int BulletPhysicsServer::body_test_ray_separation(RID p_body, const Transform &p_transform, bool p_infinite_inertia,
		Vector3 &r_recover_motion, SeparationResult *r_results, int p_result_max, real_t p_margin) {
	RigidBodyBullet *body = rigid_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	FAIL_IF_V(!body->get_space(), 0);
	return body->get_space()->test_ray_separation(body, p_transform, p_infinite_inertia, r_recover_motion, r_results, p_result_max);
}
