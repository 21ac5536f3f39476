/*
 * Answers questions about one body and passes changes on to it, through whatever `body` points to
 * at the moment. Each of these methods checks that there is a body, and otherwise does nothing or
 * returns a default value. Contacts are read directly from the array in the body, up to its
 * `contact_count`; the rest goes through the body's own methods. The two calls that place the body
 * or set its sleep also take the lock of `CollisionObjectSW`.
 */
#include "servers/physics_3d/direct_body_state_sw.h"

#include "servers/physics_3d/space_sw.h"

PhysicsDirectBodyStateSW *PhysicsDirectBodyStateSW::singleton = nullptr;

// The object made last is the singleton, and deleting any one clears it, so this counts on one
// existing at a time.
PhysicsDirectBodyStateSW::PhysicsDirectBodyStateSW() { singleton = this; }

PhysicsDirectBodyStateSW::~PhysicsDirectBodyStateSW() { singleton = nullptr; }

Vector3 PhysicsDirectBodyStateSW::get_total_gravity() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_gravity();
}

real_t PhysicsDirectBodyStateSW::get_total_angular_damp() const {
	FAIL_NULL_V(body, 0);
	return body->get_area_angular_damp();
}

real_t PhysicsDirectBodyStateSW::get_total_linear_damp() const {
	FAIL_NULL_V(body, 0);
	return body->get_area_linear_damp();
}

Vector3 PhysicsDirectBodyStateSW::get_center_of_mass() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_center_of_mass();
}

Basis PhysicsDirectBodyStateSW::get_principal_inertia_axes() const {
	FAIL_NULL_V(body, Basis());
	return body->get_principal_inertia_axes();
}

real_t PhysicsDirectBodyStateSW::get_inverse_mass() const {
	FAIL_NULL_V(body, 0);
	return body->get_inv_mass();
}

Vector3 PhysicsDirectBodyStateSW::get_inverse_inertia() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_inv_inertia();
}

Basis PhysicsDirectBodyStateSW::get_inverse_inertia_tensor() const {
	FAIL_NULL_V(body, Basis());
	return body->get_inv_inertia_tensor();
}

void PhysicsDirectBodyStateSW::set_linear_velocity(const Vector3 &p_velocity) {
	FAIL_NULL(body);
	body->set_linear_velocity(p_velocity);
}

Vector3 PhysicsDirectBodyStateSW::get_linear_velocity() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_linear_velocity();
}

void PhysicsDirectBodyStateSW::set_angular_velocity(const Vector3 &p_velocity) {
	FAIL_NULL(body);
	body->set_angular_velocity(p_velocity);
}

Vector3 PhysicsDirectBodyStateSW::get_angular_velocity() const {
	FAIL_NULL_V(body, Vector3());
	return body->get_angular_velocity();
}

void PhysicsDirectBodyStateSW::set_transform(const Transform &p_transform) {
	// Held until the method returns, since moving the body changes what a space holds and another
	// thread may be querying it.
	const MutexLock lock(CollisionObjectSW::lock);
	FAIL_NULL(body);
	body->set_state(PhysicsServer::BODY_STATE_TRANSFORM, p_transform);
}

Transform PhysicsDirectBodyStateSW::get_transform() const {
	FAIL_NULL_V(body, Transform());
	return body->get_transform();
}

void PhysicsDirectBodyStateSW::add_central_force(const Vector3 &p_force) {
	FAIL_NULL(body);
	body->add_central_force(p_force);
}

// Force first, then position. `apply_impulse` takes the position first, and as both are `Vector3`
// the compiler does not notice a swap.
void PhysicsDirectBodyStateSW::add_force(const Vector3 &p_force, const Vector3 &p_position) {
	FAIL_NULL(body);
	body->add_force(p_force, p_position);
}

void PhysicsDirectBodyStateSW::add_torque(const Vector3 &p_torque) {
	FAIL_NULL(body);
	body->add_torque(p_torque);
}

void PhysicsDirectBodyStateSW::apply_central_impulse(const Vector3 &p_j) {
	FAIL_NULL(body);
	body->apply_central_impulse(p_j);
}

void PhysicsDirectBodyStateSW::apply_impulse(const Vector3 &p_position, const Vector3 &p_j) {
	FAIL_NULL(body);
	body->apply_impulse(p_position, p_j);
}

void PhysicsDirectBodyStateSW::apply_torque_impulse(const Vector3 &p_j) {
	FAIL_NULL(body);
	body->apply_torque_impulse(p_j);
}

void PhysicsDirectBodyStateSW::set_sleep_state(bool p_sleep) {
	const MutexLock lock(CollisionObjectSW::lock);
	FAIL_NULL(body);
	body->set_active(!p_sleep);
}

// Without a body the answer is false, the same as for one that is awake.
bool PhysicsDirectBodyStateSW::is_sleeping() const {
	FAIL_NULL_V(body, false);
	return !body->is_active();
}

int PhysicsDirectBodyStateSW::get_contact_count() const {
	FAIL_NULL_V(body, 0);
	return body->get_contact_count();
}

Vector3 PhysicsDirectBodyStateSW::get_contact_local_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	// The bound is the number of contacts, not the size of the array: with a count of 2, only 0
	// and 1 are answered. The other contact getters check likewise.
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector3());
	return body->contacts[p_contact_idx].local_pos;
}

Vector3 PhysicsDirectBodyStateSW::get_contact_local_normal(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector3());
	return body->contacts[p_contact_idx].local_normal;
}

int PhysicsDirectBodyStateSW::get_contact_local_shape(int p_contact_idx) const {
	// -1 is no slot index, so a failure can be told from a contact on the first slot.
	FAIL_NULL_V(body, -1);
	FAIL_INDEX_V(p_contact_idx, body->contact_count, -1);
	return body->contacts[p_contact_idx].local_shape;
}

RID PhysicsDirectBodyStateSW::get_contact_collider(int p_contact_idx) const {
	FAIL_NULL_V(body, RID());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, RID());
	return body->contacts[p_contact_idx].collider;
}

Vector3 PhysicsDirectBodyStateSW::get_contact_collider_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector3());
	return body->contacts[p_contact_idx].collider_pos;
}

ObjectID PhysicsDirectBodyStateSW::get_contact_collider_id(int p_contact_idx) const {
	FAIL_NULL_V(body, 0);
	// 0 is also the instance id of an object that stands for nothing outside the server.
	FAIL_INDEX_V(p_contact_idx, body->contact_count, 0);
	return body->contacts[p_contact_idx].collider_instance_id;
}

int PhysicsDirectBodyStateSW::get_contact_collider_shape(int p_contact_idx) const {
	// 0 here, where `get_contact_local_shape` gives -1. As 0 is also the index of the first slot,
	// the value alone does not tell the two cases apart.
	FAIL_NULL_V(body, 0);
	FAIL_INDEX_V(p_contact_idx, body->contact_count, 0);
	return body->contacts[p_contact_idx].collider_shape;
}

Vector3 PhysicsDirectBodyStateSW::get_contact_collider_velocity_at_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector3());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector3());
	// The velocity as stored with the contact, not worked out from how the collider moves now.
	return body->contacts[p_contact_idx].collider_velocity_at_pos;
}

PhysicsDirectSpaceState *PhysicsDirectBodyStateSW::get_space_state() {
	FAIL_NULL_V(body, nullptr);
	// Null has two meanings: there is no body, or the body is in no space. The second is not
	// treated as an error.
	return body->get_space() ? body->get_space()->get_direct_state() : nullptr;
}
