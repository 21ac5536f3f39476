/*
 * Holds B on a line fixed to A and limits how far it slides and turns. `_setup` measures the
 * errors once per step and leaves arms, rows, depths and limit flags for `solve`, which runs after
 * it and reads the velocities anew. `solve` corrects the places first, then the tilt between the
 * two axes, and last the turn about the axis.
 */
#include "servers/physics_3d/joints/slider_joint_sw.h"

// Metres or radians.
static constexpr real_t LIMIT_SLOP = 0.001;

// How far a value is outside of its limits. `p_return` is how fast it falls.
static bool find_excess(real_t p_value, real_t p_return, real_t p_lower, real_t p_upper, real_t &r_excess) {
	// `p_value` is a copy, so a caller may pass the same variable as `r_excess`. Limits of 0 and 2
	// turn 2.5 into 0.5, and -0.5 stays -0.5.
	r_excess = 0;
	if (p_lower <= p_upper) {
		if (p_value > p_upper) {
			r_excess = p_value - p_upper;
		} else if (p_value < p_lower) {
			r_excess = p_value - p_lower;
		}
	}
	// Corrections bring it ever closer to the limit, but never quite back: what leaves a limit would be held there.
	if (p_lower < p_upper && Math::abs(r_excess) < LIMIT_SLOP && r_excess * p_return > 0) {
		// Equal limits never come here, since a locked joint must mend even the smallest error.
		r_excess = 0;
	}
	return r_excess != 0;
}

bool SliderJointSW::_setup(real_t p_step) {
	const Basis axes_a = _get_basis(0) * frame_a.basis;
	const Vector3 axis = axes_a.get_axis(0);
	const Vector3 pivot_a = _get_basis(0).xform(frame_a.origin);
	rel_pos_b = _get_basis(1).xform(frame_b.origin);
	// From A's pivot to B's. If it is 3 along the axis and 0.1 beside it, A's arm is moved along
	// by 3, and the 0.1 is left for the sideways rows to mend.
	const Vector3 delta = -_get_separation(pivot_a, rel_pos_b);
	// A is held where B's pivot is along the axis.
	rel_pos_a = pivot_a + axis * axis.dot(delta);
	for (int i = 0; i < 3; ++i) {
		rows[i] = _make_linear_row(rel_pos_a, rel_pos_b, axes_a.get_axis(i));
		depth[i] = delta.dot(axes_a.get_axis(i));
	}
	// `depth.x` goes in as the distance slid and comes out as the excess over the limits, 0 within
	// them.
	solve_linear_limit = find_excess(depth.x, _get_relative_velocity(rel_pos_a, rel_pos_b).dot(axis),
			params[PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_LOWER], params[PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_UPPER], depth.x);

	const Vector3 side_b = _get_basis(1).xform(frame_b.basis.get_axis(1));
	const real_t lower = params[PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_LOWER];
	const real_t upper = params[PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_UPPER];
	const real_t angle = _atan2_fast(side_b.dot(axes_a.get_axis(2)), side_b.dot(axes_a.get_axis(1)));
	solve_angular_limit = find_excess(_count_from_limits(angle, lower, upper),
			(bodies[0]->get_angular_velocity() - bodies[1]->get_angular_velocity()).dot(axis), lower, upper, angular_depth);
	k_angle = _get_angular_mass(axis);
	return true;
}

void SliderJointSW::solve(real_t p_step) {
	const Vector3 velocity = _get_relative_velocity(rel_pos_a, rel_pos_b);
	for (int i = 0; i < 3; ++i) {
		const PhysicsServer::SliderJointParam kind = i > 0 ? PhysicsServer::SLIDER_JOINT_LINEAR_ORTHOGONAL_SOFTNESS
				: solve_linear_limit					   ? PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS
														   : PhysicsServer::SLIDER_JOINT_LINEAR_MOTION_SOFTNESS;
		const Vector3 &axis = rows[i].m_linearAxis;
		// Sideways there is no play. Along the axis B is held just where both limits are equal.
		const bool is_held = i > 0 || _is_locked(PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_UPPER);
		const real_t correction = _get_correction(kind, depth[i] / p_step, axis.dot(velocity), is_held);
		_apply_impulse(rel_pos_a, rel_pos_b, axis * (correction * rows[i].get_effective_mass()));
	}

	const Vector3 axis_a = _get_basis(0).xform(frame_a.basis.get_axis(0));
	const Vector3 axis_b = _get_basis(1).xform(frame_b.basis.get_axis(0));
	const Vector3 velocity_a = bodies[0]->get_angular_velocity();
	const Vector3 velocity_b = bodies[1]->get_angular_velocity();

	// Turn them only about the axis, and the axes to each other.
	const Vector3 unwanted = (velocity_a - axis_a * axis_a.dot(velocity_a)) - (velocity_b - axis_b * axis_b.dot(velocity_b));
	// The cross product is the axis about which A has to turn to meet B's axis, and as long as the
	// sine of the angle between them.
	const Vector3 error = axis_a.cross(axis_b) / p_step;
	const real_t *orthogonal = &params[PhysicsServer::SLIDER_JOINT_ANGULAR_ORTHOGONAL_SOFTNESS];
	// Error and unwanted velocity can point in different directions, each with an angular mass of
	// its own, hence two calls. The indices 0, 1 and 2 are softness, restitution and damping, and
	// rely on the order of the enum.
	_apply_torque_impulse(
			_get_torque_impulse(error, orthogonal[1] * orthogonal[0]) - _get_torque_impulse(unwanted, orthogonal[2] * orthogonal[0]));

	const PhysicsServer::SliderJointParam kind =
			solve_angular_limit ? PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS : PhysicsServer::SLIDER_JOINT_ANGULAR_MOTION_SOFTNESS;
	const bool is_held = _is_locked(PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_UPPER);
	const real_t correction = _get_correction(kind, angular_depth / p_step, (velocity_a - velocity_b).dot(axis_a), is_held);
	_apply_torque_impulse(axis_a * (correction * k_angle));
}

void SliderJointSW::set_param(PhysicsServer::SliderJointParam p_param, real_t p_value) {
	// As an unsigned number a negative parameter is huge, so one comparison refuses both ends.
	if (uint32_t(p_param) < PhysicsServer::SLIDER_JOINT_MAX) {
		params[p_param] = p_value;
	}
}

real_t SliderJointSW::get_param(PhysicsServer::SliderJointParam p_param) const {
	return uint32_t(p_param) < PhysicsServer::SLIDER_JOINT_MAX ? params[p_param] : 0;
}
