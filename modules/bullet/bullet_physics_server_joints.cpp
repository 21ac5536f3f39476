/*
 * Makes joints between rigid bodies and answers for them by id. The create methods share one path:
 * _find_joint_bodies turns the ids into bodies and checks them, the method builds a joint of its
 * kind, and _add_joint puts it into the space of body A and registers it. Body A is required,
 * while an empty id for body B hands the joint a null second body. A failed check gives back an
 * empty id before a joint is made. The other calls find their joint by its id in joint_owner.
 */
#include "modules/bullet/bullet_physics_server.h"

#include <BulletDynamics/Dynamics/btDiscreteDynamicsWorld.h>

// Making them.

bool BulletPhysicsServer::_find_joint_bodies(const ErrorSite &p_site, RID p_body_A, RID p_body_B, bool p_may_be_same,
		RigidBodyBullet *&r_body_A, RigidBodyBullet *&r_body_B) const {
	// Both pointers are set before the first return, so callers can leave theirs uninitialised.
	r_body_A = rigid_body_owner.get(p_body_A);
	r_body_B = nullptr;
	if (!r_body_A) {
		err_check_failed(p_site, "Condition \"!body_A\" is true. Returned: RID()");
		return false;
	}
	if (p_body_B.is_valid()) {
		r_body_B = rigid_body_owner.get(p_body_B);
		// An id that isn't empty but names no rigid body ends here, so it isn't taken for a joint
		// without a second body.
		if (!r_body_B) {
			return false;
		}
	}
	// The first fault found wins. The spaces are compared last, when both are known to exist, and
	// the tests of B are passed over when there is no B. _add_joint relies on this, as it uses the
	// space of A without asking.
	const char *fault = nullptr;
	if (!r_body_A->get_space()) {
		fault = "Before create a joint the BodyA must be added to a space!";
	} else if (r_body_B && !r_body_B->get_space()) {
		fault = "Before create a joint the BodyB must be added to a space!";
	} else if (r_body_B && r_body_B->get_space() != r_body_A->get_space()) {
		fault = "In order to create a joint the Body_A and Body_B must be in the same space!";
	}
	if (fault) {
		err_print_message(p_site, fault, ERROR_TYPE_ERROR);
		return false;
	}
	// Without a B this can't hold, since A isn't null here.
	if (r_body_A == r_body_B && !p_may_be_same) {
		err_check_failed(p_site, "Condition \"body_A == body_B\" is true. Returned: RID()");
		return false;
	}
	return true;
}

// The joint's collision setting is read here and handed to the space along with it. The body must
// be in a space already.
RID BulletPhysicsServer::_add_joint(JointBullet *p_joint, const RigidBodyBullet *p_body_a) {
	p_body_a->get_space()->add_constraint(p_joint, p_joint->is_disabled_collisions_between_bodies());
	return _register(joint_owner, p_joint);
}

// ERROR_SITE is taken here and handed down, so the shared check reports with the site of its
// caller. The other create methods do the same.
RID BulletPhysicsServer::joint_create_pin(RID p_body_A, const Vector3 &p_local_A, RID p_body_B, const Vector3 &p_local_B) {
	RigidBodyBullet *body_a, *body_b;
	if (!_find_joint_bodies(ERROR_SITE, p_body_A, p_body_B, false, body_a, body_b)) {
		return RID();
	}
	return _add_joint(memnew(PinJointBullet(body_a, p_local_A, body_b, p_local_B)), body_a);
}

RID BulletPhysicsServer::joint_create_hinge(RID p_body_A, const Transform &p_hinge_A, RID p_body_B, const Transform &p_hinge_B) {
	RigidBodyBullet *body_a, *body_b;
	if (!_find_joint_bodies(ERROR_SITE, p_body_A, p_body_B, false, body_a, body_b)) {
		return RID();
	}
	return _add_joint(memnew(HingeJointBullet(body_a, p_hinge_A, body_b, p_hinge_B)), body_a);
}

RID BulletPhysicsServer::joint_create_hinge_simple(
		RID p_body_A, const Vector3 &p_pivot_A, const Vector3 &p_axis_A, RID p_body_B, const Vector3 &p_pivot_B, const Vector3 &p_axis_B) {
	RigidBodyBullet *body_a, *body_b;
	if (!_find_joint_bodies(ERROR_SITE, p_body_A, p_body_B, false, body_a, body_b)) {
		return RID();
	}
	return _add_joint(memnew(HingeJointBullet(body_a, p_pivot_A, p_axis_A, body_b, p_pivot_B, p_axis_B)), body_a);
}

RID BulletPhysicsServer::joint_create_slider(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) {
	RigidBodyBullet *body_a, *body_b;
	if (!_find_joint_bodies(ERROR_SITE, p_body_A, p_body_B, false, body_a, body_b)) {
		return RID();
	}
	return _add_joint(memnew(SliderJointBullet(body_a, p_local_ref_A, body_b, p_local_ref_B)), body_a);
}

RID BulletPhysicsServer::joint_create_cone_twist(
		RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) {
	RigidBodyBullet *body_a, *body_b;
	// Unlike the other kinds, this one accepts the same body as A and B.
	if (!_find_joint_bodies(ERROR_SITE, p_body_A, p_body_B, true, body_a, body_b)) {
		return RID();
	}
	return _add_joint(memnew(ConeTwistJointBullet(body_a, p_local_ref_A, body_b, p_local_ref_B)), body_a);
}

RID BulletPhysicsServer::joint_create_generic_6dof(
		RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) {
	RigidBodyBullet *body_a, *body_b;
	if (!_find_joint_bodies(ERROR_SITE, p_body_A, p_body_B, false, body_a, body_b)) {
		return RID();
	}
	return _add_joint(memnew(Generic6DOFJointBullet(body_a, p_local_ref_A, body_b, p_local_ref_B)), body_a);
}

// Asking and changing them.

void BulletPhysicsServer::joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	joint->disable_collisions_between_bodies(p_disable);
}

bool BulletPhysicsServer::joint_is_disabled_collisions_between_bodies(RID p_joint) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	// An unknown joint gives the same answer as one whose bodies may collide.
	FAIL_IF_V(!joint, false);
	return joint->is_disabled_collisions_between_bodies();
}

real_t BulletPhysicsServer::cone_twist_joint_get_param(RID p_joint, ConeTwistJointParam p_param) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0.);
	// The type has to be known before the cast below, which doesn't check it: joint_owner holds
	// joints of other kinds too.
	FAIL_IF_V(joint->get_type() != JOINT_CONE_TWIST, 0.);
	return static_cast<const ConeTwistJointBullet *>(joint)->get_param(p_param);
}
