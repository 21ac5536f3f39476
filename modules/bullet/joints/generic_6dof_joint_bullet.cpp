/*
 * Joins two bodies, or one and the world, with limits, motors and springs on three linear and
 * three angular axes. Limits and flags are kept in this class, because Bullet marks a free axis by
 * a reversed range and would lose the numbers; `_apply_limit` translates them after a change. The
 * motor and spring values live in Bullet's constraint, where `_find_value` locates them for
 * reading and writing alike.
 */
#include "modules/bullet/joints/generic_6dof_joint_bullet.h"

#include "modules/bullet/rigid_body_bullet.h"

// Springs have numbers, but no names that others know.
enum SpringParam : int {
	G6DOF_JOINT_LINEAR_SPRING_STIFFNESS = 7,
	G6DOF_JOINT_LINEAR_SPRING_DAMPING = 8,
	G6DOF_JOINT_LINEAR_SPRING_EQUILIBRIUM_POINT = 9,
	G6DOF_JOINT_ANGULAR_SPRING_STIFFNESS = 19,
	G6DOF_JOINT_ANGULAR_SPRING_DAMPING = 20,
	G6DOF_JOINT_ANGULAR_SPRING_EQUILIBRIUM_POINT = 21,
};
enum SpringFlag : int {
	G6DOF_JOINT_FLAG_ENABLE_ANGULAR_SPRING = 2,
	G6DOF_JOINT_FLAG_ENABLE_LINEAR_SPRING = 3,
};

Generic6DOFJointBullet::Generic6DOFJointBullet(
		RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b) {
	const btTransform frame_a = prepare_frame(p_frame_a, p_body_a);
	if (p_body_b) {
		six_dof_constraint = new btGeneric6DofSpring2Constraint(
				*p_body_a->get_bt_rigid_body(), *p_body_b->get_bt_rigid_body(), frame_a, prepare_frame(p_frame_b, p_body_b));
	} else {
		// Bullet works out the world's side from where the body stands now, so `p_frame_b` isn't
		// used.
		six_dof_constraint = new btGeneric6DofSpring2Constraint(*p_body_a->get_bt_rigid_body(), frame_a);
	}
	setup(six_dof_constraint, p_body_a, p_body_b);
	// A new constraint has Bullet's own limits, so those of this class are applied before anyone
	// sets one.
	for (int axis = 0; axis < 3; ++axis) {
		_apply_limit(0, axis);
		_apply_limit(1, axis);
	}
}

void Generic6DOFJointBullet::_apply_limit(int p_kind, int p_axis) {
	// The kind is 0 for linear and 1 for angular, and serves as the number of the limit flag too,
	// so those two flags must keep these values. Bullet counts the axes through: angular y is 1 *
	// 3 + 1 = 4.
	const bool is_limited = flags[p_axis][p_kind];
	// An axis is free when the lower limit is above the upper one.
	six_dof_constraint->setLimit(
			p_kind * 3 + p_axis, is_limited ? limits_lower[p_kind][p_axis] : 0, is_limited ? limits_upper[p_kind][p_axis] : -1);
	// Locked means limited with both ends at exactly 0. If only x is locked, RO_YXZ puts it
	// second; if only z is, RO_XZY does. With y locked, or none, RO_XYZ stays.
	const auto is_locked = [this](int p_other) {
		return flags[p_other][1] && limits_lower[1][p_other] == 0 && limits_upper[1][p_other] == 0;
	};
	// The second angle in the order ends at 90 degrees. An axis that is locked takes that place, which changes no angle.
	six_dof_constraint->setRotationOrder(is_locked(1) ? RO_XYZ : is_locked(0) ? RO_YXZ : is_locked(2) ? RO_XZY : RO_XYZ);
}

// Points straight into Bullet's motors, so one table serves both directions. Null stands for what
// Bullet has no place for, and for the limits, which callers must handle first. The axis has to be
// checked before the call.
btScalar *Generic6DOFJointBullet::_find_value(int p_axis, int p_param) const {
	btTranslationalLimitMotor2 &linear = *six_dof_constraint->getTranslationalLimitMotor();
	btRotationalLimitMotor2 &angular = *six_dof_constraint->getRotationalLimitMotor(p_axis);
	switch (p_param) {
		case PhysicsServer::G6DOF_JOINT_LINEAR_MOTOR_TARGET_VELOCITY: return &linear.m_targetVelocity[p_axis];
		case PhysicsServer::G6DOF_JOINT_LINEAR_MOTOR_FORCE_LIMIT: return &linear.m_maxMotorForce[p_axis];
		case G6DOF_JOINT_LINEAR_SPRING_STIFFNESS: return &linear.m_springStiffness[p_axis];
		case G6DOF_JOINT_LINEAR_SPRING_DAMPING: return &linear.m_springDamping[p_axis];
		case G6DOF_JOINT_LINEAR_SPRING_EQUILIBRIUM_POINT: return &linear.m_equilibriumPoint[p_axis];
		case PhysicsServer::G6DOF_JOINT_ANGULAR_RESTITUTION: return &angular.m_bounce;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_ERP: return &angular.m_stopERP;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_MOTOR_TARGET_VELOCITY: return &angular.m_targetVelocity;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_MOTOR_FORCE_LIMIT: return &angular.m_maxMotorForce;
		case G6DOF_JOINT_ANGULAR_SPRING_STIFFNESS: return &angular.m_springStiffness;
		case G6DOF_JOINT_ANGULAR_SPRING_DAMPING: return &angular.m_springDamping;
		case G6DOF_JOINT_ANGULAR_SPRING_EQUILIBRIUM_POINT: return &angular.m_equilibriumPoint;
		default: return nullptr;
	}
}

void Generic6DOFJointBullet::set_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param, real_t p_value) {
	FAIL_INDEX(p_axis, 3);
	// Relies on the linear parameters being numbered before the angular ones. Just the limits
	// below use it.
	const int kind = p_param < PhysicsServer::G6DOF_JOINT_ANGULAR_LOWER_LIMIT ? 0 : 1;
	switch (int(p_param)) {
		case PhysicsServer::G6DOF_JOINT_LINEAR_LOWER_LIMIT:
		case PhysicsServer::G6DOF_JOINT_ANGULAR_LOWER_LIMIT:
			// Kept even while the limit is off. Bullet then gets 0 and -1, and the number takes
			// effect once the flag is set.
			limits_lower[kind][p_axis] = p_value;
			_apply_limit(kind, p_axis);
			return;
		case PhysicsServer::G6DOF_JOINT_LINEAR_UPPER_LIMIT:
		case PhysicsServer::G6DOF_JOINT_ANGULAR_UPPER_LIMIT:
			limits_upper[kind][p_axis] = p_value;
			_apply_limit(kind, p_axis);
			return;
	}
	if (btScalar *value = _find_value(p_axis, p_param)) {
		*value = p_value;
	} else {
		WARN_DEPRECATED_ONCE("Generic6DOFJointBullet::set_param", "The parameter ", p_param);
	}
}

real_t Generic6DOFJointBullet::get_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param) const {
	FAIL_INDEX_V(p_axis, 3, 0);
	switch (int(p_param)) {
		// Taken from this class, as Bullet holds 0 and -1 for a free axis, whatever was set.
		case PhysicsServer::G6DOF_JOINT_LINEAR_LOWER_LIMIT: return limits_lower[0][p_axis];
		case PhysicsServer::G6DOF_JOINT_LINEAR_UPPER_LIMIT: return limits_upper[0][p_axis];
		case PhysicsServer::G6DOF_JOINT_ANGULAR_LOWER_LIMIT: return limits_lower[1][p_axis];
		case PhysicsServer::G6DOF_JOINT_ANGULAR_UPPER_LIMIT: return limits_upper[1][p_axis];
	}
	// A value that was never set comes back as Bullet's default.
	if (const btScalar *value = _find_value(p_axis, p_param)) {
		return *value;
	}
	WARN_DEPRECATED_ONCE("Generic6DOFJointBullet::get_param", "The parameter ", p_param);
	return 0;
}

void Generic6DOFJointBullet::set_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag, bool p_value) {
	FAIL_INDEX(p_axis, 3);
	// The flag is an index into `flags`, so a number out of range must not get past this.
	if (p_flag < 0 || p_flag >= FLAG_COUNT) {
		WARN_DEPRECATED_ONCE("Generic6DOFJointBullet::set_flag", "The flag ", p_flag);
		return;
	}
	// Stored first, because `_apply_limit` reads the flag from here.
	flags[p_axis][p_flag] = p_value;
	btTranslationalLimitMotor2 &linear = *six_dof_constraint->getTranslationalLimitMotor();
	btRotationalLimitMotor2 &angular = *six_dof_constraint->getRotationalLimitMotor(p_axis);
	// Switched as int, since the two spring flags don't belong to the server's enum.
	switch (int(p_flag)) {
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_LINEAR_LIMIT: _apply_limit(0, p_axis); break;
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT: _apply_limit(1, p_axis); break;
		case G6DOF_JOINT_FLAG_ENABLE_ANGULAR_SPRING: angular.m_enableSpring = p_value; break;
		case G6DOF_JOINT_FLAG_ENABLE_LINEAR_SPRING: linear.m_enableSpring[p_axis] = p_value; break;
		// The motor flag without a kind in its name is the angular one.
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_MOTOR: angular.m_enableMotor = p_value; break;
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_LINEAR_MOTOR: linear.m_enableMotor[p_axis] = p_value; break;
	}
}

bool Generic6DOFJointBullet::get_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag) const {
	FAIL_INDEX_V(p_axis, 3, false);
	// An unknown flag reads as false, without the warning that setting it gives.
	return p_flag >= 0 && p_flag < FLAG_COUNT && flags[p_axis][p_flag];
}
