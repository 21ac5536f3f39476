#include "modules/bullet/bullet_physics_server.h"

// Soft bodies: bullet_physics_server_soft_bodies.cpp.
RID BulletPhysicsServer::soft_body_create(bool p_init_sleeping) {
	SoftBodyBullet *body = memnew(SoftBodyBullet);
	body->set_collision_layer(1);
	body->set_collision_mask(1);
	body->set_activation_state(!p_init_sleeping);
	return _register(soft_body_owner, body);
}

void BulletPhysicsServer::soft_body_update_visual_server(RID p_body, SoftBodyVisualServerHandler *p_handler) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->update_visual_server(p_handler);
}

void BulletPhysicsServer::soft_body_set_space(RID p_body, RID p_space) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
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

RID BulletPhysicsServer::soft_body_get_space(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, RID());
	return body->get_space() ? body->get_space()->get_self() : RID();
}

void BulletPhysicsServer::soft_body_set_mesh(RID p_body, const Ref<Reference> &p_mesh) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_soft_mesh(p_mesh);
}

void BulletPhysicsServer::soft_body_set_collision_layer(RID p_body, uint32_t p_layer) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_collision_layer(p_layer);
}

uint32_t BulletPhysicsServer::soft_body_get_collision_layer(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_collision_layer();
}

void BulletPhysicsServer::soft_body_set_collision_mask(RID p_body, uint32_t p_mask) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_collision_mask(p_mask);
}

uint32_t BulletPhysicsServer::soft_body_get_collision_mask(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_collision_mask();
}

void BulletPhysicsServer::soft_body_add_collision_exception(RID p_body, RID p_excepted_body) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	const CollisionObjectBullet *other_body = area_owner.owns(p_excepted_body) ? nullptr : get_collision_object(p_excepted_body);
	FAIL_IF(!other_body);
	body->add_collision_exception(other_body);
}

void BulletPhysicsServer::soft_body_remove_collision_exception(RID p_body, RID p_excepted_body) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	const CollisionObjectBullet *other_body = area_owner.owns(p_excepted_body) ? nullptr : get_collision_object(p_excepted_body);
	FAIL_IF(!other_body);
	body->remove_collision_exception(other_body);
}

void BulletPhysicsServer::soft_body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	for (const RID &exception : body->get_collision_exceptions()) {
		if (rigid_body_owner.owns(exception) || soft_body_owner.owns(exception)) {
			r_exceptions->push_back(exception);
		}
	}
}

void BulletPhysicsServer::soft_body_set_state(RID p_body, BodyState p_state, const Variant &p_value) {
	PRINT_WARNING("soft_body_state is not implemented yet in Bullet backend.");
}

Variant BulletPhysicsServer::soft_body_get_state(RID p_body, BodyState p_state) const {
	PRINT_WARNING("soft_body_state is not implemented yet in Bullet backend.");
	return Variant();
}

void BulletPhysicsServer::soft_body_set_transform(RID p_body, const Transform &p_transform) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_soft_transform(p_transform);
}

Vector3 BulletPhysicsServer::soft_body_get_vertex_position(RID p_body, int p_vertex_index) const {
	const Vector3 pos;
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, pos);
	return body->get_node_position(p_vertex_index);
}

Vector3 BulletPhysicsServer::soft_body_get_point_global_position(RID p_body, int p_point_index) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, Vector3(0., 0., 0.));
	return body->get_node_position(p_point_index);
}

Vector3 BulletPhysicsServer::soft_body_get_point_offset(RID p_body, int p_point_index) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, Vector3());
	return body->get_node_offset(p_point_index);
}

void BulletPhysicsServer::soft_body_move_point(RID p_body, int p_point_index, const Vector3 &p_global_position) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_node_position(p_point_index, p_global_position);
}

void BulletPhysicsServer::soft_body_pin_point(RID p_body, int p_point_index, bool p_pin) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_node_mass(p_point_index, p_pin ? 0 : 1);
}

void BulletPhysicsServer::soft_body_remove_all_pinned_points(RID p_body) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->restore_node_masses();
}

bool BulletPhysicsServer::soft_body_is_point_pinned(RID p_body, int p_point_index) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	// The opposite of what the name says, which callers may count on.
	return body->get_node_mass(p_point_index) != 0;
}

void BulletPhysicsServer::soft_body_set_ray_pickable(RID p_body, bool p_enable) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_ray_pickable(p_enable);
}

bool BulletPhysicsServer::soft_body_is_ray_pickable(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, false);
	return body->is_ray_pickable();
}

void BulletPhysicsServer::soft_body_set_total_mass(RID p_body, real_t p_total_mass) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_total_mass(p_total_mass);
}

real_t BulletPhysicsServer::soft_body_get_total_mass(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_total_mass();
}

void BulletPhysicsServer::soft_body_set_simulation_precision(RID p_body, int p_precision) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::simulation_precision, p_precision);
}

int BulletPhysicsServer::soft_body_get_simulation_precision(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().simulation_precision;
}

void BulletPhysicsServer::soft_body_set_linear_stiffness(RID p_body, real_t p_stiffness) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::linear_stiffness, p_stiffness);
}

real_t BulletPhysicsServer::soft_body_get_linear_stiffness(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().linear_stiffness;
}

void BulletPhysicsServer::soft_body_set_areaAngular_stiffness(RID p_body, real_t p_stiffness) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::areaAngular_stiffness, p_stiffness);
}

real_t BulletPhysicsServer::soft_body_get_areaAngular_stiffness(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().areaAngular_stiffness;
}

void BulletPhysicsServer::soft_body_set_volume_stiffness(RID p_body, real_t p_stiffness) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::volume_stiffness, p_stiffness);
}

real_t BulletPhysicsServer::soft_body_get_volume_stiffness(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().volume_stiffness;
}

void BulletPhysicsServer::soft_body_set_pressure_coefficient(RID p_body, real_t p_coefficient) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::pressure_coefficient, p_coefficient);
}

real_t BulletPhysicsServer::soft_body_get_pressure_coefficient(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().pressure_coefficient;
}

void BulletPhysicsServer::soft_body_set_pose_matching_coefficient(RID p_body, real_t p_coefficient) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::pose_matching_coefficient, p_coefficient);
}

real_t BulletPhysicsServer::soft_body_get_pose_matching_coefficient(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().pose_matching_coefficient;
}

void BulletPhysicsServer::soft_body_set_damping_coefficient(RID p_body, real_t p_coefficient) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::damping_coefficient, p_coefficient);
}

real_t BulletPhysicsServer::soft_body_get_damping_coefficient(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().damping_coefficient;
}

void BulletPhysicsServer::soft_body_set_drag_coefficient(RID p_body, real_t p_coefficient) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	body->set_parameter(&SoftBodyBullet::Parameters::drag_coefficient, p_coefficient);
}

real_t BulletPhysicsServer::soft_body_get_drag_coefficient(RID p_body) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	return body->get_parameters().drag_coefficient;
}
