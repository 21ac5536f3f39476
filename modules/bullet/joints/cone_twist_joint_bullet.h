// A shoulder: swings within a cone and twists.
#pragma once

#include "modules/bullet/constraint_bullet.h"

#include <BulletDynamics/ConstraintSolver/btConeTwistConstraint.h>

class ConeTwistJointBullet : public JointBullet {
	// The base class owns it after `setup`; this is the same object under its full type, so it
	// must not be deleted here.
	btConeTwistConstraint *cone_constraint;

public:
	// A null `p_body_b` ties the first body to the world, and `p_frame_b` is then ignored.
	ConeTwistJointBullet(RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b);
	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_CONE_TWIST; }
	void body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) override {
		mirror_frames(*cone_constraint, p_body, p_turn);
	}
	void set_param(PhysicsServer::ConeTwistJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::ConeTwistJointParam p_param) const;
};
