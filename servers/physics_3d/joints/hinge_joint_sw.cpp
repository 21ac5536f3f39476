/*
 * Joins two bodies at a pivot and lets them turn against each other only about one axis. `_setup`
 * measures the hinge angle, decides which limit, if any, acts in this step, and computes the
 * angular mass that limit and motor share. `solve` then goes from the pivot to the alignment of
 * the axes, to the limit, and to the motor. Both constructors leave B's column 2 pointing against
 * the axis, and `solve` counts on that.
 */
#include "servers/physics_3d/joints/hinge_joint_sw.h"

#include "core/math/quat.h"

HingeJointSW::HingeJointSW(BodySW *p_body_a, BodySW *p_body_b, const Transform &p_frame_a, const Transform &p_frame_b) :
		JointSW(p_body_a, p_body_b, p_frame_a, p_frame_b) {
	frame_b.basis.set_axis(2, -frame_b.basis.get_axis(2));
}

HingeJointSW::HingeJointSW(BodySW *p_body_a, BodySW *p_body_b, const Vector3 &p_pivot_a, const Vector3 &p_pivot_b, const Vector3 &p_axis_a,
		const Vector3 &p_axis_b) :
		JointSW(p_body_a, p_body_b) {
	const Basis &basis = _get_basis(0);
	const double along_x = p_axis_a.dot(basis.get_axis(0));
	Vector3 x_a, y_a;
	// An axis within about a quarter of a degree of column 0 would make the cross product below
	// all but vanish, so the other two columns serve instead, with signs that keep the frame
	// right-handed.
	if (along_x >= 0.99999) {
		x_a = -basis.get_axis(2);
		y_a = basis.get_axis(1);
	} else if (along_x <= -0.99999) {
		x_a = basis.get_axis(2);
		y_a = basis.get_axis(1);
	} else {
		y_a = p_axis_a.cross(basis.get_axis(0));
		x_a = y_a.cross(p_axis_a);
	}
	frame_a = Transform(Basis::from_columns(x_a, y_a, p_axis_a), p_pivot_a);

	// Carrying A's column over by the shortest arc adds no turn about the axis, so both frames
	// have matching columns to measure the angle from.
	const Vector3 x_b = _get_shortest_arc(p_axis_a, p_axis_b).xform(x_a);
	frame_b = Transform(Basis::from_columns(x_b, p_axis_b.cross(x_b), -p_axis_b), p_pivot_b);
}

real_t HingeJointSW::get_hinge_angle() const {
	const Vector3 reference_x = _get_basis(0).xform(frame_a.basis.get_axis(0));
	const Vector3 reference_y = _get_basis(0).xform(frame_a.basis.get_axis(1));
	const Vector3 swing = _get_basis(1).xform(frame_b.basis.get_axis(1));
	// B's column 1 gives 0 on A's column 1 and a quarter turn on A's column 0. The angle thus
	// grows when A turns faster about the axis than B, not the other way round.
	return _atan2_fast(swing.dot(reference_x), swing.dot(reference_y));
}

bool HingeJointSW::_setup(real_t p_step) {
	_setup_pivot(rows, _get_basis(0).xform(frame_a.origin), _get_basis(1).xform(frame_b.origin));

	limit_sign = 0;
	accumulated_limit_impulse = 0;
	if (use_limit && lower_limit <= upper_limit) {
		const real_t angle = _count_from_limits(get_hinge_angle(), lower_limit, upper_limit);
		// An angle right at a limit counts as reached, with a correction of 0, so that motion
		// beyond it is stopped. With a lower limit of -0.5, an angle of -0.6 gives a correction of
		// 0.1.
		if (angle <= lower_limit) {
			correction = lower_limit - angle;
			limit_sign = 1;
		} else if (angle >= upper_limit) {
			correction = upper_limit - angle;
			limit_sign = -1;
		}
	}
	// Needed even when no limit is reached, because the motor uses it as well.
	k_hinge = _get_angular_mass(_get_basis(0).xform(frame_a.basis.get_axis(2)));
	return true;
}

void HingeJointSW::solve(real_t p_step) {
	_solve_pivot(rows, _get_basis(0).xform(frame_a.origin), _get_basis(1).xform(frame_b.origin), bias, p_step);

	const Vector3 axis_a = _get_basis(0).xform(frame_a.basis.get_axis(2));
	const Vector3 axis_b = _get_basis(1).xform(frame_b.basis.get_axis(2));
	const Vector3 velocity_a = bodies[0]->get_angular_velocity();
	const Vector3 velocity_b = bodies[1]->get_angular_velocity();
	const Vector3 about_axis_a = axis_a * axis_a.dot(velocity_a);
	const Vector3 about_axis_b = axis_b * axis_b.dot(velocity_b);

	// Turn them only about the axis, and the axes to each other.
	const Vector3 unwanted = (velocity_a - about_axis_a) - (velocity_b - about_axis_b);
	// As B's axis is reversed, the minus sign makes this the turn that brings A's axis onto B's
	// within one step: 0.01 radians apart at 1/60 s gives 0.6 radians per second.
	const Vector3 error = axis_a.cross(axis_b) * (-1 / p_step);
	_apply_torque_impulse(_get_torque_impulse(error, 1) - _get_torque_impulse(unwanted, limit_relaxation));

	if (limit_sign != 0) {
		// At the upper limit the correction is negative, and so is the velocity of B against A
		// that leads farther out. The sign makes both positive, so one accumulated impulse serves
		// either limit.
		const real_t amplitude = ((velocity_b - velocity_a).dot(axis_a) * limit_relaxation + correction / p_step * limit_bias) * limit_sign;
		_apply_torque_impulse(axis_a * (_accumulate(accumulated_limit_impulse, amplitude * k_hinge) * limit_sign));
	}
	if (enable_motor) {
		// A's velocity less B's, the rate at which the hinge angle grows. The velocities are those
		// from before the alignment and the limit, and the clamp below holds for each call by
		// itself.
		const real_t missing = motor_target_velocity - (about_axis_a - about_axis_b).dot(axis_a);
		_apply_torque_impulse(axis_a * MAX(MIN(k_hinge * missing, max_motor_impulse), -max_motor_impulse));
	}
}

real_t *HingeJointSW::_get_param_member(PhysicsServer::HingeJointParam p_param) {
	switch (p_param) {
		case PhysicsServer::HINGE_JOINT_BIAS: return &bias;
		case PhysicsServer::HINGE_JOINT_LIMIT_UPPER: return &upper_limit;
		case PhysicsServer::HINGE_JOINT_LIMIT_LOWER: return &lower_limit;
		case PhysicsServer::HINGE_JOINT_LIMIT_BIAS: return &limit_bias;
		case PhysicsServer::HINGE_JOINT_LIMIT_SOFTNESS: return &limit_softness;
		case PhysicsServer::HINGE_JOINT_LIMIT_RELAXATION: return &limit_relaxation;
		case PhysicsServer::HINGE_JOINT_MOTOR_TARGET_VELOCITY: return &motor_target_velocity;
		case PhysicsServer::HINGE_JOINT_MOTOR_MAX_IMPULSE: return &max_motor_impulse;
		default: return nullptr;
	}
}

void HingeJointSW::set_param(PhysicsServer::HingeJointParam p_param, real_t p_value) {
	if (real_t *member = _get_param_member(p_param)) {
		*member = p_value;
	}
}

real_t HingeJointSW::get_param(PhysicsServer::HingeJointParam p_param) const {
	const real_t *member = const_cast<HingeJointSW *>(this)->_get_param_member(p_param);
	return member ? *member : 0;
}

void HingeJointSW::set_flag(PhysicsServer::HingeJointFlag p_flag, bool p_value) {
	switch (p_flag) {
		case PhysicsServer::HINGE_JOINT_FLAG_USE_LIMIT: use_limit = p_value; break;
		case PhysicsServer::HINGE_JOINT_FLAG_ENABLE_MOTOR: enable_motor = p_value; break;
	}
}

bool HingeJointSW::get_flag(PhysicsServer::HingeJointFlag p_flag) const {
	switch (p_flag) {
		case PhysicsServer::HINGE_JOINT_FLAG_USE_LIMIT: return use_limit;
		case PhysicsServer::HINGE_JOINT_FLAG_ENABLE_MOTOR: return enable_motor;
	}
	return false;
}
