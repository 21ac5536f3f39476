/*
 * Turns a wanted change in the relative motion of two bodies into opposite impulses on them. Rows
 * come first and hold directions and effective masses; a solve then multiplies the missing
 * velocity by such a mass and passes the result to `_apply_impulse` or `_apply_torque_impulse`.
 * The bodies' velocities carry the outcome from one iteration to the next.
 */
#include "servers/physics_3d/joints/joint_sw.h"

#include "core/math/quat.h"

void JointSW::body_mirrored(int p_index, const Basis &p_turn) {
	mirror.mirror_body(p_index, p_turn, frame_a.basis, frame_b.basis);
	// Frames are never mirrored in the world: angles would be measured one way and mended the other way.
	if ((_get_basis(0) * frame_a.basis).determinant() < 0) {
		// Negating a 3x3 basis flips the sign of its determinant. Both frames change together, so
		// that their axes still match.
		frame_a.basis *= -1;
		frame_b.basis *= -1;
	}
}

// Static and kinematic bodies belong to several islands, and nothing changes them.

void JointSW::_apply_impulse(const Vector3 &p_arm_a, const Vector3 &p_arm_b, const Vector3 &p_impulse) {
	if (bodies[0]->get_inv_mass() > 0) {
		bodies[0]->apply_impulse(p_arm_a, p_impulse);
	}
	if (bodies[1]->get_inv_mass() > 0) {
		bodies[1]->apply_impulse(p_arm_b, -p_impulse);
	}
}

void JointSW::_apply_torque_impulse(const Vector3 &p_impulse) {
	if (bodies[0]->get_inv_mass() > 0) {
		bodies[0]->apply_torque_impulse(p_impulse);
	}
	if (bodies[1]->get_inv_mass() > 0) {
		bodies[1]->apply_torque_impulse(-p_impulse);
	}
}

JacobianEntrySW JointSW::_make_linear_row(const Vector3 &p_arm_a, const Vector3 &p_arm_b, const Vector3 &p_axis) const {
	const BodySW *A = bodies[0], *B = bodies[1];
	// A body turns about its centre of mass, so that offset comes off the arms. The transposed
	// axes take world directions into those of the principal inertia.
	return JacobianEntrySW(A->get_principal_inertia_axes().transposed(), B->get_principal_inertia_axes().transposed(),
			p_arm_a - A->get_center_of_mass(), p_arm_b - B->get_center_of_mass(), p_axis, A->get_inv_inertia(), A->get_inv_mass(),
			B->get_inv_inertia(), B->get_inv_mass());
}

JacobianEntrySW JointSW::_make_angular_row(const Vector3 &p_axis) const {
	const BodySW *A = bodies[0], *B = bodies[1];
	return JacobianEntrySW(p_axis, A->get_principal_inertia_axes().transposed(), B->get_principal_inertia_axes().transposed(),
			A->get_inv_inertia(), B->get_inv_inertia());
}

real_t JointSW::_get_angular_mass(const Vector3 &p_axis) const {
	const real_t inverse =
			p_axis.dot(bodies[0]->get_inv_inertia_tensor().xform_inv(p_axis) + bodies[1]->get_inv_inertia_tensor().xform_inv(p_axis));
	return inverse > 0 ? 1 / inverse : 0;
}

Vector3 JointSW::_get_torque_impulse(const Vector3 &p_velocity, real_t p_factor) const {
	const real_t length = p_velocity.length();
	return length > real_t(0.00001) ? p_velocity * (p_factor * _get_angular_mass(p_velocity / length)) : p_velocity;
}

void JointSW::_setup_pivot(JacobianEntrySW *r_rows, const Vector3 &p_arm_a, const Vector3 &p_arm_b) const {
	// The first row points from A's place to B's, so it takes the whole error in position. Closer
	// than 0.00001 there is no usable direction.
	Vector3 directions[3] = { -_get_separation(p_arm_a, p_arm_b) };
	if (directions[0].length_squared() < 1e-10) {
		directions[0] = Vector3(1, 0, 0);
	} else {
		directions[0].normalize();
	}
	plane_space(directions[0], directions[1], directions[2]);
	for (int i = 0; i < 3; ++i) {
		r_rows[i] = _make_linear_row(p_arm_a, p_arm_b, directions[i]);
	}
}

void JointSW::_solve_pivot(const JacobianEntrySW *p_rows, const Vector3 &p_arm_a, const Vector3 &p_arm_b, real_t p_bias, real_t p_step) {
	const Vector3 missing = _get_separation(p_arm_a, p_arm_b) * (-p_bias / p_step) - _get_relative_velocity(p_arm_a, p_arm_b);
	for (int i = 0; i < 3; ++i) {
		const Vector3 &direction = p_rows[i].m_linearAxis;
		_apply_impulse(p_arm_a, p_arm_b, direction * (missing.dot(direction) * p_rows[i].get_effective_mass()));
	}
}

real_t JointSW::_accumulate(real_t &r_sum, real_t p_impulse) {
	const real_t old = r_sum;
	// What is not a number counts as 0.
	r_sum = old + p_impulse > 0 ? old + p_impulse : 0;
	// With a sum of 3, an impulse of -5 leaves 0 and returns -3.
	return r_sum - old;
}

void JointSW::plane_space(const Vector3 &p_n, Vector3 &r_p, Vector3 &r_q) {
	// For a unit vector, the chosen branch has `a` of about 0.5 or more, so it never divides by
	// nearly 0. (0, 0, 1) gives (0, -1, 0) and (1, 0, 0).
	if (std::abs(double(p_n.z)) > Math_SQRT12) {
		const real_t a = p_n.y * p_n.y + p_n.z * p_n.z;
		const real_t k = 1 / std::sqrt(a);
		r_p = Vector3(0, -p_n.z * k, p_n.y * k);
		r_q = Vector3(a * k, -p_n.x * r_p.z, p_n.x * r_p.y);
	} else {
		const real_t a = p_n.x * p_n.x + p_n.y * p_n.y;
		const real_t k = 1 / std::sqrt(a);
		r_p = Vector3(-p_n.y * k, p_n.x * k, 0);
		r_q = Vector3(-p_n.z * r_p.y, p_n.z * r_p.x, a * k);
	}
}

real_t JointSW::_atan2_fast(real_t p_y, real_t p_x) {
	const real_t quarter = real_t(Math_PI / 4);
	const real_t y = std::abs(p_y);
	// The ratio replaces the angle by a straight line within each quadrant: y = 0 gives 0, x = y
	// gives 45 degrees, and x = 0 gives 90.
	const real_t angle = p_x < 0 ? 3 * quarter - quarter * ((p_x + y) / (y - p_x)) : quarter - quarter * ((p_x - y) / (p_x + y));
	return p_y < 0 ? -angle : angle;
}

real_t JointSW::_count_from_limits(real_t p_angle, real_t p_lower, real_t p_upper) {
	constexpr real_t WHOLE_TURN = real_t(2 * Math_PI);
	const real_t middle = (p_lower + p_upper) / 2;
	// In degrees, with limits of 170 and 190, -175 is 355 below the middle; that rounds to one
	// turn and gives 185.
	return p_upper - p_lower < WHOLE_TURN ? p_angle + WHOLE_TURN * std::round((middle - p_angle) / WHOLE_TURN) : p_angle;
}

Quat JointSW::_get_shortest_arc(const Vector3 &p_from, const Vector3 &p_to) {
	const double cosine = p_from.dot(p_to);
	if (cosine < -0.99999) {
		return Quat(0, 1, 0, 0);
	}
	// This is twice the cosine of half the angle. Dividing the cross product, as long as the sine
	// of the whole angle, by it leaves the sine of the half.
	const real_t s = real_t(std::sqrt((1 + cosine) * 2));
	const Vector3 axis = p_from.cross(p_to) / s;
	return Quat(axis.x, axis.y, axis.z, s / 2);
}
