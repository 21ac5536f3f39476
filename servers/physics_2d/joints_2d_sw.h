// Joints between bodies. The server makes and deletes them. A joint whose body is deleted lives on with its parameters, but does
// nothing any more.
#pragma once

#include "core/math/transform_2d.h"
#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_2d/physics_2d_server.h"

class Space2DSW;

class Joint2DSW : public Constraint2DSW {
	Body2DSW *_bodies[2];

protected:
	Body2DSW *&A = _bodies[0];
	// Null when A is joined to the world.
	Body2DSW *&B = _bodies[1];

	Joint2DSW(Body2DSW *p_A, Body2DSW *p_B);

	// False when a body is gone, or neither can be moved.
	bool _can_work() const;
	// The velocity that mends an error of position.
	Vector2 _get_bias_velocity(const Vector2 &p_error, const Space2DSW *p_space, real_t p_step) const;

public:
	real_t max_force = 3.40282e+38;
	// Share of the error that one step mends; 0 takes the space's.
	real_t bias = 0;
	real_t max_bias = 3.40282e+38;

	~Joint2DSW() override;
	virtual Physics2DServer::JointType get_type() const = 0;
	// Sets one of the joint's numbers, and has the bodies notice.
	void change(real_t &r_number, real_t p_value);
};

// Keeps a point of A on a point of B, or of the world when there is no B.
class PinJoint2DSW : public Joint2DSW {
	// In each body's own frame; that of the world's point is the world's.
	Vector2 anchor_A;
	Vector2 anchor_B;
	real_t softness = 0;

	Transform2D M;
	Vector2 rA;
	Vector2 rB;
	Vector2 bias_velocity;
	// The impulse so far, from which each step starts.
	Vector2 P;

public:
	PinJoint2DSW(const Vector2 &p_pos, Body2DSW *p_body_a, Body2DSW *p_body_b = nullptr);

	Physics2DServer::JointType get_type() const override { return Physics2DServer::JOINT_PIN; }
	bool setup(real_t p_step) override;
	void solve(real_t p_step) override;

	// The only parameter is 0, the softness.
	void set_param(int p_param, real_t p_value);
	real_t get_param(int p_param) const;
};

// Keeps a point of B on a segment that is fixed in A.
class GrooveJoint2DSW : public Joint2DSW {
	// The first two in A's frame, the last in B's.
	Vector2 A_groove_1;
	Vector2 A_groove_2;
	Vector2 B_anchor;

	Vector2 jn_acc;
	Vector2 gbias;
	real_t jn_max = 0;
	// 1 before the groove's first point, -1 behind its second, 0 between them.
	real_t clamp = 0;
	Vector2 xf_normal;
	Vector2 rA;
	Vector2 rB;
	Vector2 k1;
	Vector2 k2;

public:
	GrooveJoint2DSW(
			const Vector2 &p_a_groove1, const Vector2 &p_a_groove2, const Vector2 &p_b_anchor, Body2DSW *p_body_a, Body2DSW *p_body_b);

	Physics2DServer::JointType get_type() const override { return Physics2DServer::JOINT_GROOVE; }
	bool setup(real_t p_step) override;
	void solve(real_t p_step) override;
};

// Pulls a point of A and a point of B to a distance from each other.
class DampedSpringJoint2DSW : public Joint2DSW {
	// In each body's own frame.
	Vector2 anchor_A;
	Vector2 anchor_B;
	real_t rest_length;
	real_t damping = 1.5;
	real_t stiffness = 20;

	Vector2 rA;
	Vector2 rB;
	// From A's point to B's.
	Vector2 n;
	real_t n_mass = 0;
	real_t target_vrn = 0;
	// Share of the speed along n that each iteration takes away.
	real_t v_coef = 0;

public:
	DampedSpringJoint2DSW(const Vector2 &p_anchor_a, const Vector2 &p_anchor_b, Body2DSW *p_body_a, Body2DSW *p_body_b);

	Physics2DServer::JointType get_type() const override { return Physics2DServer::JOINT_DAMPED_SPRING; }
	bool setup(real_t p_step) override;
	void solve(real_t p_step) override;

	void set_param(Physics2DServer::DampedStringParam p_param, real_t p_value);
	real_t get_param(Physics2DServer::DampedStringParam p_param) const;
};
