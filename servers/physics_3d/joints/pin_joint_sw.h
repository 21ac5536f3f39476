// Keeps a point of one body at a point of the other, and lets both turn as they like.
#pragma once

#include "servers/physics_3d/joints/joint_sw.h"

class PinJointSW final : public JointSW {
	// Share of the distance that is mended in each step.
	real_t bias = 0.3;
	// Share of the relative velocity that is removed.
	real_t damping = 1;
	// The largest impulse along one axis; without limit when it isn't above 0.
	real_t impulse_clamp = 0;

	// Along the axes of the world.
	JacobianEntrySW rows[3];
	Vector3 local_a;
	Vector3 local_b;

	real_t *_get_param_member(PhysicsServer::PinJointParam p_param);
	bool _setup(real_t p_step) override;

public:
	PinJointSW(BodySW *p_body_a, const Vector3 &p_local_a, BodySW *p_body_b, const Vector3 &p_local_b) :
			JointSW(p_body_a, p_body_b), local_a(p_local_a), local_b(p_local_b) {}

	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_PIN; }
	void solve(real_t p_step) override;

	void set_param(PhysicsServer::PinJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::PinJointParam p_param) const;
	void set_local_a(const Vector3 &p_position) { local_a = p_position; }
	const Vector3 &get_local_a() const { return local_a; }
	void set_local_b(const Vector3 &p_position) { local_b = p_position; }
	const Vector3 &get_local_b() const { return local_b; }
};
