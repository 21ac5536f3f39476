// Keeps a point of two bodies together, and the second one's axis within a cone about the first one's, turned only so far: a shoulder.
#pragma once

#include "servers/physics_3d/joints/joint_sw.h"

// In the frames, column 0 is the axis, columns 1 and 2 are the directions to swing to.
class ConeTwistJointSW final : public JointSW {
	// Share of the twist span within which nothing holds the twist back.
	real_t limit_softness = 0.8;
	// Share of what is beyond a limit that is mended in each step.
	real_t bias = 0.3;
	// The square of this tells how much of the velocity the limits remove.
	real_t relaxation = 1;
	// Half the angle of the cone, and the twist to either side. Radians.
	real_t swing_span = Math_PI / 4;
	real_t twist_span = Math_PI * 2;

	// A limit in the current step.
	struct Limit {
		bool is_active = false;
		Vector3 axis;
		real_t k = 0;
		real_t correction = 0;
		real_t accumulated_impulse = 0;
	};
	Limit swing;
	Limit twist;
	JacobianEntrySW rows[3];

	void _start_limit(Limit &r_limit, const Vector3 &p_axis, real_t p_correction) const {
		r_limit = { true, p_axis, _get_angular_mass(p_axis), p_correction, 0 };
	}
	void _solve_limit(Limit &r_limit, const Vector3 &p_velocity, real_t p_step);
	real_t *_get_param_member(PhysicsServer::ConeTwistJointParam p_param);
	bool _setup(real_t p_step) override;

public:
	ConeTwistJointSW(BodySW *p_body_a, BodySW *p_body_b, const Transform &p_frame_a, const Transform &p_frame_b) :
			JointSW(p_body_a, p_body_b, p_frame_a, p_frame_b) {}

	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_CONE_TWIST; }
	void solve(real_t p_step) override;

	void set_param(PhysicsServer::ConeTwistJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::ConeTwistJointParam p_param) const;
};
