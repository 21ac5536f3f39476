// Holds each of the six ways in which two bodies can move against each other by itself: locked, between limits or free, and the turns
// with motors as well.
#pragma once

#include "servers/physics_3d/joints/joint_sw.h"

// The three ways to shift, each with one component of every vector. Locked while both limits are the same, free while the lower one is
// above the upper one.
struct G6DOFLinearLimitMotorSW {
	Vector3 lower_limit;
	Vector3 upper_limit;
	Vector3 limit_softness = Vector3(0.7, 0.7, 0.7);
	Vector3 damping = Vector3(1, 1, 1);
	// Share of the distance that is mended in each step.
	Vector3 restitution = Vector3(0.5, 0.5, 0.5);
	bool enable_limit[3] = { true, true, true };
	// Of the current step.
	Vector3 accumulated_impulse;

	bool is_limited(int p_axis) const { return enable_limit[p_axis] && lower_limit[p_axis] <= upper_limit[p_axis]; }
};

// One way to turn. Angles in radians.
struct G6DOFAngularLimitMotorSW {
	real_t lo_limit = -1e30;
	real_t hi_limit = 1e30;
	real_t target_velocity = 0;
	real_t max_motor_force = 0.1;
	real_t max_limit_force = 300;
	real_t damping = 1;
	real_t limit_softness = 0.5;
	// Share of what is beyond a limit that is mended in each step.
	real_t erp = 0.5;
	real_t bounce = 0;
	// The motor only works while the limit is enabled.
	bool enable_motor = false;
	bool enable_limit = false;

	// Of the current step.
	real_t current_limit_error = 0;
	real_t accumulated_impulse = 0;

	void test_limit_value(real_t p_angle);
	bool needs_torque() const { return enable_limit && (enable_motor || current_limit_error != 0); }
};

// The bodies shift along the axes of A's frame.
class Generic6DOFJointSW final : public JointSW {
	G6DOFLinearLimitMotorSW linear_limits;
	G6DOFAngularLimitMotorSW angular_limits[3];

	// Of the current step.
	JacobianEntrySW linear_rows[3];
	JacobianEntrySW angular_rows[3];
	Vector3 calculated_axis[3];
	// The place between both frames where impulses act, nearer to the lighter body's.
	Vector3 anchor_arm_a;
	Vector3 anchor_arm_b;
	// From A's frame to B's.
	Vector3 offset;

	void _solve_linear_axis(int p_axis, real_t p_step);
	void _solve_angular_limits(int p_axis, real_t p_step);
	real_t *_get_param_member(int p_axis, PhysicsServer::G6DOFJointAxisParam p_param);
	bool *_get_flag_member(int p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag);
	bool _setup(real_t p_step) override;

public:
	Generic6DOFJointSW(BodySW *p_body_a, BodySW *p_body_b, const Transform &p_frame_a, const Transform &p_frame_b) :
			JointSW(p_body_a, p_body_b, p_frame_a, p_frame_b) {}

	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_6DOF; }
	void solve(real_t p_step) override;

	void set_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param, real_t p_value);
	real_t get_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param) const;
	void set_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag, bool p_value);
	bool get_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag) const;
};
