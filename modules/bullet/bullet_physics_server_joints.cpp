#include "modules/bullet/bullet_physics_server.h"
#include "modules/bullet/joints/cone_twist_joint_bullet.h"
#include "modules/bullet/joints/generic_6dof_joint_bullet.h"
#include "modules/bullet/joints/hinge_joint_bullet.h"
#include "modules/bullet/joints/pin_joint_bullet.h"
#include "modules/bullet/joints/slider_joint_bullet.h"

#include <BulletDynamics/Dynamics/btDiscreteDynamicsWorld.h>

// Making them.

bool BulletPhysicsServer::_find_joint_bodies(const ErrorSite &p_site, RID p_body_A, RID p_body_B, bool p_may_be_same,
		RigidBodyBullet *&r_body_A, RigidBodyBullet *&r_body_B) const {
	r_body_A = rigid_body_owner.get(p_body_A);
	r_body_B = nullptr;
	if (!r_body_A) {
		err_check_failed(p_site, "Condition \"!body_A\" is true. Returned: RID()");
		return false;
	}
	if (p_body_B.is_valid()) {
		r_body_B = rigid_body_owner.get(p_body_B);
		if (!r_body_B) {
			return false;
		}
	}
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
	if (r_body_A == r_body_B && !p_may_be_same) {
		err_check_failed(p_site, "Condition \"body_A == body_B\" is true. Returned: RID()");
		return false;
	}
	return true;
}

RID BulletPhysicsServer::_add_joint(JointBullet *p_joint, const RigidBodyBullet *p_body_a) {
	p_body_a->get_space()->add_constraint(p_joint, p_joint->is_disabled_collisions_between_bodies());
	return _register(joint_owner, p_joint);
}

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

// All joints.

// Joints: bullet_physics_server_joints.cpp.
PhysicsServer::JointType BulletPhysicsServer::joint_get_type(RID p_joint) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, JOINT_PIN);
	return joint->get_type();
}

void BulletPhysicsServer::joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	joint->disable_collisions_between_bodies(p_disable);
}

bool BulletPhysicsServer::joint_is_disabled_collisions_between_bodies(RID p_joint) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, false);
	return joint->is_disabled_collisions_between_bodies();
}

// Each kind.

void BulletPhysicsServer::pin_joint_set_param(RID p_joint, PinJointParam p_param, real_t p_value) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_PIN);
	static_cast<PinJointBullet *>(joint)->set_param(p_param, p_value);
	joint->settings_changed();
}

real_t BulletPhysicsServer::pin_joint_get_param(RID p_joint, PinJointParam p_param) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0);
	FAIL_IF_V(joint->get_type() != JOINT_PIN, 0);
	return static_cast<const PinJointBullet *>(joint)->get_param(p_param);
}

void BulletPhysicsServer::pin_joint_set_local_a(RID p_joint, const Vector3 &p_local_A) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_PIN);
	static_cast<PinJointBullet *>(joint)->set_pivot_in_a(p_local_A);
	joint->settings_changed();
}

Vector3 BulletPhysicsServer::pin_joint_get_local_a(RID p_joint) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, Vector3());
	FAIL_IF_V(joint->get_type() != JOINT_PIN, Vector3());
	return static_cast<const PinJointBullet *>(joint)->get_pivot_in_a();
}

void BulletPhysicsServer::pin_joint_set_local_b(RID p_joint, const Vector3 &p_local_B) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_PIN);
	static_cast<PinJointBullet *>(joint)->set_pivot_in_b(p_local_B);
	joint->settings_changed();
}

Vector3 BulletPhysicsServer::pin_joint_get_local_b(RID p_joint) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, Vector3());
	FAIL_IF_V(joint->get_type() != JOINT_PIN, Vector3());
	return static_cast<const PinJointBullet *>(joint)->get_pivot_in_b();
}

void BulletPhysicsServer::hinge_joint_set_param(RID p_joint, HingeJointParam p_param, real_t p_value) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_HINGE);
	static_cast<HingeJointBullet *>(joint)->set_param(p_param, p_value);
	joint->settings_changed();
}

real_t BulletPhysicsServer::hinge_joint_get_param(RID p_joint, HingeJointParam p_param) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0);
	FAIL_IF_V(joint->get_type() != JOINT_HINGE, 0);
	return static_cast<const HingeJointBullet *>(joint)->get_param(p_param);
}

void BulletPhysicsServer::hinge_joint_set_flag(RID p_joint, HingeJointFlag p_flag, bool p_enabled) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_HINGE);
	static_cast<HingeJointBullet *>(joint)->set_flag(p_flag, p_enabled);
	joint->settings_changed();
}

bool BulletPhysicsServer::hinge_joint_get_flag(RID p_joint, HingeJointFlag p_flag) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, false);
	FAIL_IF_V(joint->get_type() != JOINT_HINGE, false);
	return static_cast<const HingeJointBullet *>(joint)->get_flag(p_flag);
}

void BulletPhysicsServer::slider_joint_set_param(RID p_joint, SliderJointParam p_param, real_t p_value) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_SLIDER);
	static_cast<SliderJointBullet *>(joint)->set_param(p_param, p_value);
	joint->settings_changed();
}

real_t BulletPhysicsServer::slider_joint_get_param(RID p_joint, SliderJointParam p_param) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0);
	FAIL_IF_V(joint->get_type() != JOINT_SLIDER, 0);
	return static_cast<const SliderJointBullet *>(joint)->get_param(p_param);
}

void BulletPhysicsServer::cone_twist_joint_set_param(RID p_joint, ConeTwistJointParam p_param, real_t p_value) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_CONE_TWIST);
	static_cast<ConeTwistJointBullet *>(joint)->set_param(p_param, p_value);
	joint->settings_changed();
}

real_t BulletPhysicsServer::cone_twist_joint_get_param(RID p_joint, ConeTwistJointParam p_param) const {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0.);
	FAIL_IF_V(joint->get_type() != JOINT_CONE_TWIST, 0.);
	return static_cast<const ConeTwistJointBullet *>(joint)->get_param(p_param);
}

void BulletPhysicsServer::generic_6dof_joint_set_param(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisParam p_param, real_t p_value) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_6DOF);
	static_cast<Generic6DOFJointBullet *>(joint)->set_param(p_axis, p_param, p_value);
	joint->settings_changed();
}

real_t BulletPhysicsServer::generic_6dof_joint_get_param(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisParam p_param) {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0);
	FAIL_IF_V(joint->get_type() != JOINT_6DOF, 0);
	return static_cast<const Generic6DOFJointBullet *>(joint)->get_param(p_axis, p_param);
}

void BulletPhysicsServer::generic_6dof_joint_set_flag(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisFlag p_flag, bool p_enable) {
	JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	FAIL_IF(joint->get_type() != JOINT_6DOF);
	static_cast<Generic6DOFJointBullet *>(joint)->set_flag(p_axis, p_flag, p_enable);
	joint->settings_changed();
}

bool BulletPhysicsServer::generic_6dof_joint_get_flag(RID p_joint, Vector3::Axis p_axis, G6DOFJointAxisFlag p_flag) {
	const JointBullet *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, false);
	FAIL_IF_V(joint->get_type() != JOINT_6DOF, false);
	return static_cast<const Generic6DOFJointBullet *>(joint)->get_flag(p_axis, p_flag);
}
