/*
 * Passes calls on to the body that is shown at the moment and keeps no copies of its values. Every
 * method checks body before using it, and reports and returns an empty value when there is none.
 * Velocities, damping and mass are read from the body's fields directly, while set_transform and
 * set_sleep_state go through its methods with the server's lock held. Contact data comes from the
 * body's records by index, apart from the shape metadata, which is looked up afresh through the
 * server.
 */
#include "servers/physics_2d/physics_2d_direct_body_state_sw.h"

#include "servers/physics_2d/physics_2d_server_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

Vector2 Physics2DDirectBodyStateSW::get_total_gravity() const {
	FAIL_NULL_V(body, Vector2());
	return body->total_gravity;
}

real_t Physics2DDirectBodyStateSW::get_total_linear_damp() const {
	FAIL_NULL_V(body, 0);
	return body->total_linear_damp;
}

real_t Physics2DDirectBodyStateSW::get_total_angular_damp() const {
	FAIL_NULL_V(body, 0);
	return body->total_angular_damp;
}

real_t Physics2DDirectBodyStateSW::get_inverse_mass() const {
	FAIL_NULL_V(body, 0);
	return body->inv_mass;
}

real_t Physics2DDirectBodyStateSW::get_inverse_inertia() const {
	FAIL_NULL_V(body, 0);
	return body->inv_inertia;
}

void Physics2DDirectBodyStateSW::set_linear_velocity(const Vector2 &p_velocity) {
	FAIL_NULL(body);
	// Written straight into the body, without the lock that set_transform takes.
	body->linear_velocity = p_velocity;
}

Vector2 Physics2DDirectBodyStateSW::get_linear_velocity() const {
	FAIL_NULL_V(body, Vector2());
	return body->linear_velocity;
}

void Physics2DDirectBodyStateSW::set_angular_velocity(real_t p_velocity) {
	FAIL_NULL(body);
	body->angular_velocity = p_velocity;
}

real_t Physics2DDirectBodyStateSW::get_angular_velocity() const {
	FAIL_NULL_V(body, 0);
	return body->angular_velocity;
}

void Physics2DDirectBodyStateSW::set_transform(const Transform2D &p_transform) {
	// Taken before body is looked at, so that the check and the change happen under one hold of
	// the lock.
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_NULL(body);
	body->set_state(Physics2DServer::BODY_STATE_TRANSFORM, p_transform);
}

Transform2D Physics2DDirectBodyStateSW::get_transform() const {
	FAIL_NULL_V(body, Transform2D());
	return body->get_transform();
}

void Physics2DDirectBodyStateSW::add_central_force(const Vector2 &p_force) {
	FAIL_NULL(body);
	// Adds to what earlier calls gathered. Without an offset there is nothing to turn the body, so
	// applied_torque stays as it is.
	body->applied_force += p_force;
}

void Physics2DDirectBodyStateSW::add_force(const Vector2 &p_offset, const Vector2 &p_force) {
	FAIL_NULL(body);
	body->add_force(p_offset, p_force);
}

void Physics2DDirectBodyStateSW::add_torque(real_t p_torque) {
	FAIL_NULL(body);
	body->applied_torque += p_torque;
}

void Physics2DDirectBodyStateSW::apply_central_impulse(const Vector2 &p_impulse) {
	FAIL_NULL(body);
	body->apply_central_impulse(p_impulse);
}

void Physics2DDirectBodyStateSW::apply_torque_impulse(real_t p_impulse) {
	FAIL_NULL(body);
	body->apply_torque_impulse(p_impulse);
}

void Physics2DDirectBodyStateSW::apply_impulse(const Vector2 &p_offset, const Vector2 &p_impulse) {
	FAIL_NULL(body);
	body->apply_impulse(p_offset, p_impulse);
}

void Physics2DDirectBodyStateSW::set_sleep_state(bool p_enabled) {
	const MutexLock lock(Physics2DServerSW::current->get_lock());
	FAIL_NULL(body);
	// True means asleep, the reverse of the body's own active flag, which is_sleeping turns around
	// in the same way.
	if (p_enabled) {
		body->put_to_sleep();
	} else {
		body->set_active(true);
	}
}

bool Physics2DDirectBodyStateSW::is_sleeping() const {
	FAIL_NULL_V(body, false);
	return !body->is_active();
}

int Physics2DDirectBodyStateSW::get_contact_count() const {
	FAIL_NULL_V(body, 0);
	return body->contact_count;
}

Vector2 Physics2DDirectBodyStateSW::get_contact_local_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector2());
	// The limit is contact_count, not the size of contacts. With a count of 2 the indices 0 and 1
	// are accepted.
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector2());
	return body->contacts[p_contact_idx].local_pos;
}

Vector2 Physics2DDirectBodyStateSW::get_contact_local_normal(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector2());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector2());
	return body->contacts[p_contact_idx].local_normal;
}

int Physics2DDirectBodyStateSW::get_contact_local_shape(int p_contact_idx) const {
	FAIL_NULL_V(body, -1);
	// A wrong index gives -1, which can't be a shape's index. get_contact_collider_shape gives 0
	// instead, the same as for a first shape, so there get_contact_count has to tell the two
	// apart.
	FAIL_INDEX_V(p_contact_idx, body->contact_count, -1);
	return body->contacts[p_contact_idx].local_shape;
}

RID Physics2DDirectBodyStateSW::get_contact_collider(int p_contact_idx) const {
	FAIL_NULL_V(body, RID());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, RID());
	return body->contacts[p_contact_idx].collider;
}

Vector2 Physics2DDirectBodyStateSW::get_contact_collider_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector2());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector2());
	return body->contacts[p_contact_idx].collider_pos;
}

ObjectID Physics2DDirectBodyStateSW::get_contact_collider_id(int p_contact_idx) const {
	FAIL_NULL_V(body, 0);
	FAIL_INDEX_V(p_contact_idx, body->contact_count, 0);
	return body->contacts[p_contact_idx].collider_instance_id;
}

int Physics2DDirectBodyStateSW::get_contact_collider_shape(int p_contact_idx) const {
	FAIL_NULL_V(body, 0);
	FAIL_INDEX_V(p_contact_idx, body->contact_count, 0);
	return body->contacts[p_contact_idx].collider_shape;
}

Variant Physics2DDirectBodyStateSW::get_contact_collider_shape_metadata(int p_contact_idx) const {
	FAIL_NULL_V(body, Variant());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Variant());
	const Body2DSW::Contact &contact = body->contacts[p_contact_idx];
	// The other body may be gone since, or have other shapes.
	const Body2DSW *collider = Physics2DServerSW::current->find_body(contact.collider);
	// A recorded index of 2 no longer fits a body that has 2 shapes left. That is an ordinary
	// outcome and not a wrong call, so it gives an empty value without a report.
	if (!collider || contact.collider_shape < 0 || contact.collider_shape >= collider->get_shape_count()) {
		return Variant();
	}
	// This is what the shape at that index has now, not what it had when the contact was recorded.
	return collider->get_shape_metadata(contact.collider_shape);
}

Vector2 Physics2DDirectBodyStateSW::get_contact_collider_velocity_at_position(int p_contact_idx) const {
	FAIL_NULL_V(body, Vector2());
	FAIL_INDEX_V(p_contact_idx, body->contact_count, Vector2());
	// Comes from the contact's record, not from the other body's present velocity.
	return body->contacts[p_contact_idx].collider_velocity_at_pos;
}

Physics2DDirectSpaceState *Physics2DDirectBodyStateSW::get_space_state() {
	FAIL_NULL_V(body, nullptr);
	// A body needn't be in a space, and then there is nothing to query: the caller has to expect
	// null.
	FAIL_IF_V(!body->get_space(), nullptr);
	return body->get_space()->get_direct_state();
}
