// A drawer: slides along one axis, and turns about it.
#pragma once

#include "modules/bullet/constraint_bullet.h"

#include <BulletDynamics/ConstraintSolver/btSliderConstraint.h>

class SliderJointBullet : public JointBullet {
	btSliderConstraint *slider_constraint;
	// As it was set: Bullet may have less.
	real_t softness[PhysicsServer::SLIDER_JOINT_MAX];

	void _apply_softness(PhysicsServer::SliderJointParam p_param, real_t p_bounce);

public:
	SliderJointBullet(RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b);
	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_SLIDER; }
	void body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) override {
		mirror_frames(*slider_constraint, p_body, p_turn);
	}
	void set_param(PhysicsServer::SliderJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::SliderJointParam p_param) const;
};
