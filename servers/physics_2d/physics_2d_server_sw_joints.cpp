/*
 * Creates joints and reads or changes them by RID. The creators look up their bodies, build the
 * joint and pass it to `_register_joint`, which makes the RID that the other calls look up. A call
 * that doesn't find the joint or a body it needs returns early. What changes something holds
 * `mutex` for the whole call, and calls for one kind of joint check the kind before they cast.
 */
#include "servers/physics_2d/physics_2d_server_sw.h"

void Physics2DServerSW::joint_set_param(RID p_joint, JointParam p_param, real_t p_value) {
	const MutexLock lock(mutex);
	Joint2DSW *joint = joints.get(p_joint);
	FAIL_IF(!joint);
	switch (p_param) {
		case JOINT_PARAM_BIAS: joint->change(joint->bias, p_value); break;
		case JOINT_PARAM_MAX_BIAS: joint->change(joint->max_bias, p_value); break;
		case JOINT_PARAM_MAX_FORCE: joint->change(joint->max_force, p_value); break;
	}
}

// An unknown joint gives -1, a parameter without a case gives 0.
real_t Physics2DServerSW::joint_get_param(RID p_joint, JointParam p_param) const {
	const Joint2DSW *joint = joints.get(p_joint);
	FAIL_IF_V(!joint, -1);
	switch (p_param) {
		case JOINT_PARAM_BIAS: return joint->bias;
		case JOINT_PARAM_MAX_BIAS: return joint->max_bias;
		case JOINT_PARAM_MAX_FORCE: return joint->max_force;
	}
	return 0;
}

void Physics2DServerSW::joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) {
	const MutexLock lock(mutex);
	Joint2DSW *joint = joints.get(p_joint);
	FAIL_IF(!joint);
	// Both flags are set before the bodies are checked, so the choice is kept even when a body is
	// missing. `keeps_exceptions` must also be cleared before the loop below: this joint can be in
	// the map itself and would put the exceptions straight back.
	joint->collisions_disabled = joint->keeps_exceptions = p_disable;
	// Either body may be gone.
	if (joint->body_count != 2 || !joint->bodies[0] || !joint->bodies[1]) {
		return;
	}
	const RID a = joint->bodies[0]->get_self(), b = joint->bodies[1]->get_self();
	if (p_disable) {
		body_add_collision_exception(a, b);
		body_add_collision_exception(b, a);
	} else {
		body_remove_collision_exception(a, b);
		body_remove_collision_exception(b, a);
		// Another joint may keep them from colliding, too.
		for (const auto &[other, index] : joint->bodies[0]->get_constraint_map()) {
			// `index` is the place of this joint's first body in the other constraint, so `1 -
			// index` is its partner there. In a joint made as (B, A), A has index 1 and
			// `bodies[0]`, B, is compared: the order of creation doesn't matter.
			if (other->keeps_exceptions && other->body_count == 2 && other->bodies[1 - index] == joint->bodies[1]) {
				body_add_collision_exception(a, b);
				body_add_collision_exception(b, a);
				break;
			}
		}
	}
}

RID Physics2DServerSW::_register_joint(Joint2DSW *p_joint) { return p_joint->self = joints.make_rid(p_joint); }

RID Physics2DServerSW::pin_joint_create(const Vector2 &p_anchor, RID p_body_a, RID p_body_b) {
	const MutexLock lock(mutex);
	Body2DSW *A = bodies.get(p_body_a);
	// Checked before anything is allocated, so a failure leaves nothing to free.
	FAIL_IF_V(!A, RID());
	// Without a second body the first is pinned to the world.
	return _register_joint(memnew(PinJoint2DSW(p_anchor, A, find_body(p_body_b))));
}

RID Physics2DServerSW::groove_joint_create(
		const Vector2 &p_groove1_a, const Vector2 &p_groove2_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b) {
	const MutexLock lock(mutex);
	Body2DSW *A = bodies.get(p_body_a);
	FAIL_IF_V(!A, RID());
	Body2DSW *B = bodies.get(p_body_b);
	// Unlike a pin joint, a groove needs a second body.
	FAIL_IF_V(!B, RID());
	return _register_joint(memnew(GrooveJoint2DSW(p_groove1_a, p_groove2_a, p_anchor_b, A, B)));
}

RID Physics2DServerSW::damped_spring_joint_create(const Vector2 &p_anchor_a, const Vector2 &p_anchor_b, RID p_body_a, RID p_body_b) {
	const MutexLock lock(mutex);
	Body2DSW *A = bodies.get(p_body_a);
	FAIL_IF_V(!A, RID());
	Body2DSW *B = bodies.get(p_body_b);
	FAIL_IF_V(!B, RID());
	return _register_joint(memnew(DampedSpringJoint2DSW(p_anchor_a, p_anchor_b, A, B)));
}

void Physics2DServerSW::pin_joint_set_param(RID p_joint, int p_param, real_t p_value) {
	const MutexLock lock(mutex);
	Joint2DSW *j = joints.get(p_joint);
	FAIL_IF(!j);
	// `static_cast` checks nothing at run time, so the kind must be known first.
	FAIL_IF(j->get_type() != JOINT_PIN);
	static_cast<PinJoint2DSW *>(j)->set_param(p_param, p_value);
}

real_t Physics2DServerSW::pin_joint_get_param(RID p_joint, int p_param) const {
	const Joint2DSW *j = joints.get(p_joint);
	FAIL_IF_V(!j, 0);
	FAIL_IF_V(j->get_type() != JOINT_PIN, 0);
	return static_cast<const PinJoint2DSW *>(j)->get_param(p_param);
}

void Physics2DServerSW::damped_string_joint_set_param(RID p_joint, DampedStringParam p_param, real_t p_value) {
	const MutexLock lock(mutex);
	Joint2DSW *j = joints.get(p_joint);
	FAIL_IF(!j);
	FAIL_IF(j->get_type() != JOINT_DAMPED_SPRING);
	static_cast<DampedSpringJoint2DSW *>(j)->set_param(p_param, p_value);
}

real_t Physics2DServerSW::damped_string_joint_get_param(RID p_joint, DampedStringParam p_param) const {
	const Joint2DSW *j = joints.get(p_joint);
	FAIL_IF_V(!j, 0);
	// The 0 for a wrong kind looks the same to the caller as a stored 0.
	FAIL_IF_V(j->get_type() != JOINT_DAMPED_SPRING, 0);
	return static_cast<const DampedSpringJoint2DSW *>(j)->get_param(p_param);
}
