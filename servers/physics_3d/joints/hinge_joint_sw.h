// Keeps a point and an axis of two bodies together, so that they only turn about that axis: freely, between limits, or by a motor.
#pragma once

#include "servers/physics_3d/joints/joint_sw.h"

// In the frames, column 2 is the axis of the hinge, in B's against it; the angle is 0 where column 1 of both agree.
class HingeJointSW final : public JointSW {
	JacobianEntrySW rows[3];

	real_t motor_target_velocity = 1;
	real_t max_motor_impulse = 1;
	// Kept for scripts; nothing goes by it.
	real_t limit_softness = 0.9;
	// Share of what is beyond the limit that is mended in each step.
	real_t limit_bias = 0.3;
	// Of the velocities that the joint removes by turning.
	real_t limit_relaxation = 1;
	// Radians. There is no limit while the lower one is above the upper one.
	real_t lower_limit = Math_PI;
	real_t upper_limit = -Math_PI;
	// Share of the distance that is mended in each step.
	real_t bias = 0.3;
	bool use_limit = false;
	bool enable_motor = false;

	// Of the current step.
	real_t k_hinge = 0;
	// 1 at the lower limit, -1 at the upper one, 0 between them.
	real_t limit_sign = 0;
	real_t correction = 0;
	real_t accumulated_limit_impulse = 0;

	real_t *_get_param_member(PhysicsServer::HingeJointParam p_param);
	bool _setup(real_t p_step) override;

public:
	HingeJointSW(BodySW *p_body_a, BodySW *p_body_b, const Transform &p_frame_a, const Transform &p_frame_b);
	// The axes are unit vectors in each body's own axes.
	HingeJointSW(BodySW *p_body_a, BodySW *p_body_b, const Vector3 &p_pivot_a, const Vector3 &p_pivot_b, const Vector3 &p_axis_a,
			const Vector3 &p_axis_b);

	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_HINGE; }
	void solve(real_t p_step) override;

	real_t get_hinge_angle() const;

	void set_param(PhysicsServer::HingeJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::HingeJointParam p_param) const;
	void set_flag(PhysicsServer::HingeJointFlag p_flag, bool p_value);
	bool get_flag(PhysicsServer::HingeJointFlag p_flag) const;
};
