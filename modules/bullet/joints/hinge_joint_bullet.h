// A door: turns about one axis.
#pragma once

#include "modules/bullet/constraint_bullet.h"

#include <BulletDynamics/ConstraintSolver/btHingeConstraint.h>

// Limits and motor are kept by the Bullet constraint alone, so get_param() gives what Bullet made
// of a value, with the ends of a whole turn put in order.
class HingeJointBullet : public JointBullet {
	btHingeConstraint *hinge_constraint;

public:
	HingeJointBullet(RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b);
	// Pivots and axes are in the space of their own body, before its scale. When p_body_b is null,
	// p_pivot_b and p_axis_b are not used.
	HingeJointBullet(RigidBodyBullet *p_body_a, const Vector3 &p_pivot_a, const Vector3 &p_axis_a, RigidBodyBullet *p_body_b,
			const Vector3 &p_pivot_b, const Vector3 &p_axis_b);
	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_HINGE; }
	void body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) override {
		mirror_frames(*hinge_constraint, p_body, p_turn);
	}
	void set_param(PhysicsServer::HingeJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::HingeJointParam p_param) const;
	void set_flag(PhysicsServer::HingeJointFlag p_flag, bool p_enabled);
	bool get_flag(PhysicsServer::HingeJointFlag p_flag) const;
};
