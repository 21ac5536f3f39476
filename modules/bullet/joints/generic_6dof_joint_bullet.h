// Each axis free, limited, driven or on a spring, for moving and for turning.
//
// The limits and flags are kept here: a limit that is switched off and on again comes back.
#pragma once

#include "modules/bullet/constraint_bullet.h"

#include <BulletDynamics/ConstraintSolver/btGeneric6DofSpring2Constraint.h>

class Generic6DOFJointBullet : public JointBullet {
	static constexpr int FLAG_COUNT = 6;

	btGeneric6DofSpring2Constraint *six_dof_constraint;
	// For moving, for turning.
	Vector3 limits_lower[2];
	Vector3 limits_upper[2];
	bool flags[3][FLAG_COUNT] = { { true, true }, { true, true }, { true, true } };

	void _apply_limit(int p_kind, int p_axis);
	// What Bullet keeps of an axis. Null for what it doesn't know.
	btScalar *_find_value(int p_axis, int p_param) const;

public:
	Generic6DOFJointBullet(RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b);
	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_6DOF; }
	void body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) override {
		mirror_frames(*six_dof_constraint, p_body, p_turn);
	}
	void set_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param, real_t p_value);
	real_t get_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param) const;
	void set_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag, bool p_value);
	bool get_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag) const;
};
