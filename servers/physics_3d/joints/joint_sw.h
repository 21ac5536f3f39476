// Base of the five joints. The server makes them, keeps them by RID, and takes them out of their bodies before it deletes them.
//
// Joints work with velocities: in each iteration a joint gives both bodies the impulse that removes the unwanted part of their relative
// velocity, plus as much as it takes to mend part of an error in position within the step. The helpers below take places relative to
// each body's origin, along the axes of the world ("arms"), so that they are as exact far from the origin as near it.
#pragma once

#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/constraint_sw.h"
#include "servers/physics_3d/joints/jacobian_entry_sw.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_common/joint_mirror.h"

class JointSW : public ConstraintSW {
	JointMirror<Basis> mirror;

protected:
	// In each body's own axes. Pins have none.
	Transform frame_a;
	Transform frame_b;

	// Registers the joint with both bodies, which are never null and never the same. `bodies[0]` is A and `bodies[1]` is B.
	JointSW(BodySW *p_body_a, BodySW *p_body_b, const Transform &p_frame_a = Transform(), const Transform &p_frame_b = Transform()) :
			ConstraintSW(p_body_a, p_body_b), frame_a(p_frame_a), frame_b(p_frame_b) {
		p_body_a->add_constraint(this, 0);
		p_body_b->add_constraint(this, 1);
	}

	const Basis &_get_basis(int p_body) const { return bodies[p_body]->get_transform().basis; }
	// From the place on B to that on A.
	Vector3 _get_separation(const Vector3 &p_arm_a, const Vector3 &p_arm_b) const {
		return bodies[0]->get_transform().origin - bodies[1]->get_transform().origin + (p_arm_a - p_arm_b);
	}
	// A's less B's.
	Vector3 _get_relative_velocity(const Vector3 &p_arm_a, const Vector3 &p_arm_b) const {
		return bodies[0]->get_velocity_in_local_point(p_arm_a) - bodies[1]->get_velocity_in_local_point(p_arm_b);
	}
	// A gets the impulse and B the opposite one.
	void _apply_impulse(const Vector3 &p_arm_a, const Vector3 &p_arm_b, const Vector3 &p_impulse);
	void _apply_torque_impulse(const Vector3 &p_impulse);

	JacobianEntrySW _make_linear_row(const Vector3 &p_arm_a, const Vector3 &p_arm_b, const Vector3 &p_axis) const;
	JacobianEntrySW _make_angular_row(const Vector3 &p_axis) const;
	// The torque impulse about the unit vector that changes the relative angular velocity by 1; 0 when neither body turns.
	real_t _get_angular_mass(const Vector3 &p_axis) const;
	// The impulse that changes the relative angular velocity by so much. A tiny one is left as it is.
	Vector3 _get_torque_impulse(const Vector3 &p_velocity, real_t p_factor) const;

	// Three rows that hold two places together.
	void _setup_pivot(JacobianEntrySW *r_rows, const Vector3 &p_arm_a, const Vector3 &p_arm_b) const;
	void _solve_pivot(const JacobianEntrySW *p_rows, const Vector3 &p_arm_a, const Vector3 &p_arm_b, real_t p_bias, real_t p_step);

	// Adds to an impulse that only pushes one way, and returns by how much it changed.
	static real_t _accumulate(real_t &r_sum, real_t p_impulse);
	// Two directions that are at right angles to a unit vector and to each other.
	static void plane_space(const Vector3 &p_n, Vector3 &r_p, Vector3 &r_q);
	// Good to 0.07, in a few operations.
	static real_t _atan2_fast(real_t p_y, real_t p_x);
	// Angles are measured from -180 to 180 degrees, so who is a little past a limit there seems to be on the other side, far past the other
	// limit. Gives the same angle on the side of the nearer one.
	static real_t _count_from_limits(real_t p_angle, real_t p_lower, real_t p_upper);
	// The shortest rotation of one unit vector to another.
	static Quat _get_shortest_arc(const Vector3 &p_from, const Vector3 &p_to);

	// As `setup`, while at least one of the bodies can be moved.
	virtual bool _setup(real_t p_step) = 0;

public:
	bool setup(real_t p_step) final { return (bodies[0]->is_dynamic() || bodies[1]->is_dynamic()) && _setup(p_step); }
	void body_mirrored(int p_index, const Basis &p_turn) override;

	virtual PhysicsServer::JointType get_type() const = 0;
	// The joint holds its bodies differently now.
	void settings_changed() {
		for (BodySW *body : bodies) {
			if (body) {
				body->notice_change();
			}
		}
	}
};
