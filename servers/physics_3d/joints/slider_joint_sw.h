// Lets a body slide along an axis of another and turn about it, both within limits if wanted, and keeps it from all else.
#pragma once

#include "servers/physics_3d/joints/joint_sw.h"

// Column 0 of A's frame is the axis to slide along; the angle is 0 where column 1 of both frames agree.
class SliderJointSW final : public JointSW {
	// By `PhysicsServer::SliderJointParam`. Metres and radians; a limit whose lower end is above the upper one doesn't count. What
	// follows the limits comes in threes, the softness, restitution and damping of one kind of correction:
	// impulse = softness * (restitution * error / step - damping * velocity) * mass.
	real_t params[PhysicsServer::SLIDER_JOINT_MAX] = { -1, 1, 1, 0.7, 1, 1, 0.7, 0, 1, 0.7, 1, 0, 0, 1, 0.7, 1, 1, 0.7, 0, 1, 0.7, 1 };

	// Of the current step.
	JacobianEntrySW rows[3];
	Vector3 rel_pos_a;
	Vector3 rel_pos_b;
	// How far B is from where it should be, along the axes of A's frame.
	Vector3 depth;
	real_t angular_depth = 0;
	real_t k_angle = 0;
	bool solve_linear_limit = false;
	bool solve_angular_limit = false;

	// The impulse for a mass of 1. The first parameter is the softness of the three.
	//
	// Each iteration adds the correction of an error again, and only the damping brings that to an end. With too little, bodies would come
	// back ever faster: some lets them bounce off a limit, but where they are held in place, each step would throw them to the other side.
	real_t _get_correction(PhysicsServer::SliderJointParam p_softness, real_t p_error, real_t p_velocity, bool p_is_held) const {
		const real_t *three = &params[p_softness];
		const real_t least_damping = p_is_held ? three[1] : three[1] / 4;
		const real_t damping = p_error != 0 && three[2] < least_damping ? three[1] : three[2];
		return three[0] * (three[1] * p_error - damping * p_velocity);
	}
	bool _is_locked(PhysicsServer::SliderJointParam p_upper_limit) const { return params[p_upper_limit] == params[p_upper_limit + 1]; }
	bool _setup(real_t p_step) override;

public:
	SliderJointSW(BodySW *p_body_a, BodySW *p_body_b, const Transform &p_frame_a, const Transform &p_frame_b) :
			JointSW(p_body_a, p_body_b, p_frame_a, p_frame_b) {}

	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_SLIDER; }
	void solve(real_t p_step) override;

	void set_param(PhysicsServer::SliderJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::SliderJointParam p_param) const;
};
