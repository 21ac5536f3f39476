#include "servers/physics_3d/joints/slider_joint_sw.h"

// How far a value is outside of its limits.
static bool find_excess(real_t p_value, real_t p_lower, real_t p_upper, real_t &r_excess) {
	r_excess = 0;
	if (p_lower <= p_upper) {
		if (p_value > p_upper) {
			r_excess = p_value - p_upper;
		} else if (p_value < p_lower) {
			r_excess = p_value - p_lower;
		}
	}
	return r_excess != 0;
}

real_t SliderJointSW::_accumulate_towards(real_t p_side, real_t &r_sum, real_t p_impulse) {
	return p_side > 0 ? _accumulate(r_sum, p_impulse) : -_accumulate(r_sum, -p_impulse);
}

bool SliderJointSW::setup(real_t p_step) {
	const Basis axes_a = _get_basis(0) * frame_a.basis;
	const Vector3 axis = axes_a.get_axis(0);
	const Vector3 pivot_a = _get_basis(0).xform(frame_a.origin);
	rel_pos_b = _get_basis(1).xform(frame_b.origin);
	const Vector3 delta = -_get_separation(pivot_a, rel_pos_b);
	// A is held where B's pivot is along the axis.
	rel_pos_a = pivot_a + axis * axis.dot(delta);
	for (int i = 0; i < 3; ++i) {
		rows[i] = _make_linear_row(rel_pos_a, rel_pos_b, axes_a.get_axis(i));
		depth[i] = delta.dot(axes_a.get_axis(i));
	}
	solve_linear_limit = find_excess(depth.x, params[PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_LOWER],
			params[PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_UPPER], depth.x);

	const Vector3 side_b = _get_basis(1).xform(frame_b.basis.get_axis(1));
	solve_angular_limit = find_excess(_atan2_fast(side_b.dot(axes_a.get_axis(2)), side_b.dot(axes_a.get_axis(1))),
			params[PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_LOWER], params[PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_UPPER],
			angular_depth);
	k_angle = _get_angular_mass(axis);
	accumulated_linear_impulse = 0;
	accumulated_angular_impulse = 0;
	return true;
}

void SliderJointSW::solve(real_t p_step) {
	const Vector3 velocity = _get_relative_velocity(rel_pos_a, rel_pos_b);
	for (int i = 0; i < 3; ++i) {
		const bool is_limit = i == 0 && solve_linear_limit;
		const PhysicsServer::SliderJointParam kind = i > 0 ? PhysicsServer::SLIDER_JOINT_LINEAR_ORTHOGONAL_SOFTNESS
				: is_limit								   ? PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS
														   : PhysicsServer::SLIDER_JOINT_LINEAR_MOTION_SOFTNESS;
		const Vector3 &axis = rows[i].m_linearAxis;
		real_t impulse = _get_correction(kind, depth[i] / p_step, axis.dot(velocity)) * rows[i].get_effective_mass();
		if (is_limit && params[PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_LOWER] < params[PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_UPPER]) {
			impulse = _accumulate_towards(depth[i], accumulated_linear_impulse, impulse);
		}
		_apply_impulse(rel_pos_a, rel_pos_b, axis * impulse);
	}

	const Vector3 axis_a = _get_basis(0).xform(frame_a.basis.get_axis(0));
	const Vector3 axis_b = _get_basis(1).xform(frame_b.basis.get_axis(0));
	const Vector3 velocity_a = bodies[0]->get_angular_velocity();
	const Vector3 velocity_b = bodies[1]->get_angular_velocity();

	// Turn them only about the axis, and the axes to each other.
	const Vector3 unwanted = (velocity_a - axis_a * axis_a.dot(velocity_a)) - (velocity_b - axis_b * axis_b.dot(velocity_b));
	const Vector3 error = axis_a.cross(axis_b) / p_step;
	const real_t *orthogonal = &params[PhysicsServer::SLIDER_JOINT_ANGULAR_ORTHOGONAL_SOFTNESS];
	_apply_torque_impulse(
			_get_torque_impulse(error, orthogonal[1] * orthogonal[0]) - _get_torque_impulse(unwanted, orthogonal[2] * orthogonal[0]));

	const PhysicsServer::SliderJointParam kind =
			solve_angular_limit ? PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS : PhysicsServer::SLIDER_JOINT_ANGULAR_MOTION_SOFTNESS;
	real_t impulse = _get_correction(kind, angular_depth / p_step, (velocity_a - velocity_b).dot(axis_a)) * k_angle;
	if (solve_angular_limit &&
			params[PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_LOWER] < params[PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_UPPER]) {
		impulse = _accumulate_towards(angular_depth, accumulated_angular_impulse, impulse);
	}
	_apply_torque_impulse(axis_a * impulse);
}

void SliderJointSW::set_param(PhysicsServer::SliderJointParam p_param, real_t p_value) {
	if (uint32_t(p_param) < PhysicsServer::SLIDER_JOINT_MAX) {
		params[p_param] = p_value;
	}
}

real_t SliderJointSW::get_param(PhysicsServer::SliderJointParam p_param) const {
	return uint32_t(p_param) < PhysicsServer::SLIDER_JOINT_MAX ? params[p_param] : 0;
}
