/*
 * Passes what a script asks or orders on to the body that `body` points at. Gravity, damping, mass
 * and inertia are read straight from the Bullet body, while motion, forces, sleep and contacts go
 * through RigidBodyBullet. Without a body a call is reported and does nothing or gives a neutral
 * value. There is one shared object, so `body` must be set before use, which body_get_direct_state
 * does.
 */
#include "modules/bullet/bullet_direct_body_state.h"

#include "modules/bullet/space_bullet.h"

// The constructor stores the object here and the destructor clears it, so whoever makes one
// needn't keep the result.
BulletPhysicsDirectBodyState *BulletPhysicsDirectBodyState::singleton = nullptr;

// An acceleration, not a force: Bullet keeps it apart from the mass.
Vector3 BulletPhysicsDirectBodyState::get_total_gravity() const {
	FAIL_NULL_V(body, Vector3());
	return from_bullet(body->get_bt_rigid_body()->getGravity());
}

// Bullet clamps damping to the range 0 to 1 when it is set, so a body given 1.5 reads back 1.
real_t BulletPhysicsDirectBodyState::get_total_angular_damp() const {
	FAIL_NULL_V(body, 0);
	return body->get_bt_rigid_body()->getAngularDamping();
}

real_t BulletPhysicsDirectBodyState::get_total_linear_damp() const {
	FAIL_NULL_V(body, 0);
	return body->get_bt_rigid_body()->getLinearDamping();
}

// In world coordinates, since the origin of a Bullet body is its centre of mass.
Vector3 BulletPhysicsDirectBodyState::get_center_of_mass() const {
	FAIL_NULL_V(body, Vector3());
	return from_bullet(body->get_bt_rigid_body()->getCenterOfMassPosition());
}

// A mass of 2 gives 0.5. Bullet uses 0 for a body that can't be pushed, the same number that a
// missing body gives.
real_t BulletPhysicsDirectBodyState::get_inverse_mass() const {
	FAIL_NULL_V(body, 0);
	return body->get_bt_rigid_body()->getInvMass();
}

// The diagonal along the body's own axes, which is why get_principal_inertia_axes can answer with
// the identity.
Vector3 BulletPhysicsDirectBodyState::get_inverse_inertia() const {
	FAIL_NULL_V(body, Vector3());
	return from_bullet(body->get_bt_rigid_body()->getInvInertiaDiagLocal());
}

// The same inertia turned into world axes, so it changes as the body turns.
Basis BulletPhysicsDirectBodyState::get_inverse_inertia_tensor() const {
	FAIL_NULL_V(body, Basis());
	return from_bullet(body->get_bt_rigid_body()->getInvInertiaTensorWorld());
}

void BulletPhysicsDirectBodyState::set_linear_velocity(const Vector3 &p_velocity) {
	FAIL_NULL(body);
	body->set_linear_velocity(p_velocity);
}

Vector3 BulletPhysicsDirectBodyState::get_linear_velocity() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_linear_velocity();
}

void BulletPhysicsDirectBodyState::set_angular_velocity(const Vector3 &p_velocity) {
	FAIL_NULL(body);
	body->set_angular_velocity(p_velocity);
}

Vector3 BulletPhysicsDirectBodyState::get_angular_velocity() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_angular_velocity();
}

void BulletPhysicsDirectBodyState::set_transform(const Transform &p_transform) {
	FAIL_NULL(body);
	body->set_transform(p_transform);
}

Transform BulletPhysicsDirectBodyState::get_transform() const {
	FAIL_NULL_V(body, Transform());
	return body->get_transform();
}

void BulletPhysicsDirectBodyState::add_central_force(const Vector3 &p_force) {
	FAIL_NULL(body);
	body->add_central_force(p_force);
}

// The force comes first here, but in apply_impulse the position does. Both are vectors, so the
// compiler won't notice a swap.
void BulletPhysicsDirectBodyState::add_force(const Vector3 &p_force, const Vector3 &p_position) {
	FAIL_NULL(body);
	body->add_force(p_force, p_position);
}

void BulletPhysicsDirectBodyState::add_torque(const Vector3 &p_torque) {
	FAIL_NULL(body);
	body->add_torque(p_torque);
}

void BulletPhysicsDirectBodyState::apply_central_impulse(const Vector3 &p_impulse) {
	FAIL_NULL(body);
	body->apply_central_impulse(p_impulse);
}

void BulletPhysicsDirectBodyState::apply_impulse(const Vector3 &p_position, const Vector3 &p_impulse) {
	FAIL_NULL(body);
	body->apply_impulse(p_position, p_impulse);
}

void BulletPhysicsDirectBodyState::apply_torque_impulse(const Vector3 &p_impulse) {
	FAIL_NULL(body);
	body->apply_torque_impulse(p_impulse);
}

// The body keeps the opposite flag: to sleep is to be not active.
void BulletPhysicsDirectBodyState::set_sleep_state(bool p_sleep) {
	FAIL_NULL(body);
	body->set_active(!p_sleep);
}

bool BulletPhysicsDirectBodyState::is_sleeping() const {
	FAIL_NULL_V(body, false);
	return body->is_sleeping();
}

// With no body this is 0, so a loop over the contacts doesn't run.
int BulletPhysicsDirectBodyState::get_contact_count() const {
	FAIL_NULL_V(body, 0);
	return body->get_contact_count();
}

// The index is checked against the present count before the contact is fetched: with 3 contacts, 0
// to 2 pass. The other contact getters do the same.
Vector3 BulletPhysicsDirectBodyState::get_contact_local_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), Vector3());
	return body->get_contact(p_contact_idx).hit_local_location;
}

Vector3 BulletPhysicsDirectBodyState::get_contact_local_normal(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), Vector3());
	return body->get_contact(p_contact_idx).hit_normal;
}

real_t BulletPhysicsDirectBodyState::get_contact_impulse(int p_contact_idx) const {
	FAIL_NULL_V(body, 0);
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), 0);
	return body->get_contact(p_contact_idx).applied_impulse;
}

// -1 can't be mistaken for a shape, as 0 is a valid index.
int BulletPhysicsDirectBodyState::get_contact_local_shape(int p_contact_idx) const {
	FAIL_NULL_V(body, -1);
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), -1);
	return body->get_contact(p_contact_idx).local_shape;
}

RID BulletPhysicsDirectBodyState::get_contact_collider(int p_contact_idx) const {
	FAIL_NULL_V(body, RID());
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), RID());
	return body->get_contact(p_contact_idx).other_object;
}

// The point of the hit in the world, not the origin of the other object.
Vector3 BulletPhysicsDirectBodyState::get_contact_collider_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), Vector3());
	return body->get_contact(p_contact_idx).hit_world_location;
}

ObjectID BulletPhysicsDirectBodyState::get_contact_collider_id(int p_contact_idx) const {
	FAIL_NULL_V(body, 0);
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), 0);
	return body->get_contact(p_contact_idx).other_id;
}

int BulletPhysicsDirectBodyState::get_contact_collider_shape(int p_contact_idx) const {
	FAIL_NULL_V(body, -1);
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), -1);
	return body->get_contact(p_contact_idx).other_object_shape;
}

// Read from the stored contact, not worked out anew from how the other object moves now.
Vector3 BulletPhysicsDirectBodyState::get_contact_collider_velocity_at_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->get_contact_count(), Vector3());
	return body->get_contact(p_contact_idx).other_velocity;
}

// Only a missing body is reported. Being in no space is a normal state and gives null quietly.
PhysicsDirectSpaceState *BulletPhysicsDirectBodyState::get_space_state() {
	FAIL_NULL_V(body, nullptr);
	return body->get_space() ? body->get_space()->get_direct_state() : nullptr;
}
