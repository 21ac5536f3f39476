/*
 * Solves each of the six ways to move as a row of its own. `_setup` measures the offset and the
 * angles between both frames, picks the place where impulses act, and builds rows only for what is
 * limited or driven. `solve` may then run with these values, first the shifts and then the turns,
 * reading the velocities anew for each row. The accumulated impulses start at zero in `_setup` and
 * bound what the calls of `solve` add up to.
 */
#include "servers/physics_3d/joints/generic_6dof_joint_sw.h"

// What an accumulated impulse may not exceed.
static constexpr real_t MAX_IMPULSE = 1e30;

// Adds to an impulse that must stay within bounds, starting anew when it doesn't or is no number. Returns by how much it changed.
static real_t accumulate(real_t &r_sum, real_t p_impulse, real_t p_min, real_t p_max) {
	const real_t old = r_sum;
	const real_t sum = old + p_impulse;
	// A sum out of bounds takes back all that was given so far: with an old sum of 3, an impulse
	// of -5 and a minimum of 0, the sum becomes 0 and -3 is returned. Comparisons with NaN are
	// false, so NaN ends up here too and is never stored.
	r_sum = sum >= p_min && sum <= p_max ? sum : 0;
	return r_sum - old;
}

void G6DOFAngularLimitMotorSW::test_limit_value(real_t p_angle) {
	current_limit_error = 0;
	if (lo_limit > hi_limit) {
		return;
	}
	if (p_angle < lo_limit) {
		// The error keeps its sign, which tells the side: with limits of -0.5 and 0.5, an angle of
		// -0.6 gives -0.1 and one of 0.7 gives 0.2.
		current_limit_error = p_angle - lo_limit;
	} else if (p_angle > hi_limit) {
		current_limit_error = p_angle - hi_limit;
	}
}

bool Generic6DOFJointSW::_setup(real_t p_step) {
	const Basis axes_a = _get_basis(0) * frame_a.basis;
	const Basis axes_b = _get_basis(1) * frame_b.basis;
	const Vector3 arm_a = _get_basis(0).xform(frame_a.origin);
	const Vector3 arm_b = _get_basis(1).xform(frame_b.origin);
	offset = -_get_separation(arm_a, arm_b);

	const real_t inv_mass_a = bodies[0]->get_inv_mass();
	const real_t inv_mass_b = bodies[1]->get_inv_mass();
	// A's share of the inverse mass. With 1 kg for A and 3 kg for B it is 0.75, so the anchor lies
	// a quarter of the offset away from A's frame. When B can't be moved it is 1, which puts the
	// anchor at A's frame and also avoids 0 / 0 when neither can.
	const real_t weight = inv_mass_b == 0 ? 1 : inv_mass_a / (inv_mass_a + inv_mass_b);
	anchor_arm_a = arm_a + offset * (1 - weight);
	anchor_arm_b = arm_b - offset * weight;

	linear_limits.accumulated_impulse = Vector3();
	for (int i = 0; i < 3; ++i) {
		if (linear_limits.is_limited(i)) {
			linear_rows[i] = _make_linear_row(anchor_arm_a, anchor_arm_b, axes_a.get_axis(i));
		}
	}

	const Vector3 angles = (axes_b.inverse() * axes_a).get_euler_xyz();
	// The axes about which these angles turn.
	calculated_axis[1] = axes_a.get_axis(2).cross(axes_b.get_axis(0));
	// Axis 1 has to come first, since the other two are built from it. For frames that agree, the
	// three are simply x, y and z of the frame.
	calculated_axis[0] = calculated_axis[1].cross(axes_a.get_axis(2));
	calculated_axis[2] = axes_b.get_axis(0).cross(calculated_axis[1]);
	for (int i = 0; i < 3; ++i) {
		G6DOFAngularLimitMotorSW &limits = angular_limits[i];
		limits.accumulated_impulse = 0;
		// This has to come before `needs_torque`, which goes by the error that is set here.
		limits.test_limit_value(_count_from_limits(angles[i], limits.lo_limit, limits.hi_limit));
		if (limits.needs_torque()) {
			angular_rows[i] = _make_angular_row(calculated_axis[i]);
		}
	}
	return true;
}

void Generic6DOFJointSW::solve(real_t p_step) {
	for (int i = 0; i < 3; ++i) {
		if (linear_limits.is_limited(i)) {
			_solve_linear_axis(i, p_step);
		}
	}
	for (int i = 0; i < 3; ++i) {
		if (angular_limits[i].needs_torque()) {
			_solve_angular_limits(i, p_step);
		}
	}
}

void Generic6DOFJointSW::_solve_linear_axis(int p_axis, real_t p_step) {
	const Vector3 &axis = linear_rows[p_axis].m_linearAxis;
	const real_t lower = linear_limits.lower_limit[p_axis];
	const real_t upper = linear_limits.upper_limit[p_axis];
	// The offset is that of `_setup`, so while the limits stay as they are, each call in a step
	// takes the same branch below.
	real_t depth = offset.dot(axis);
	real_t min = -MAX_IMPULSE, max = MAX_IMPULSE;
	if (lower < upper) {
		// Beyond a limit it only pushes back.
		if (depth > upper) {
			// With limits of -1 and 1, an offset of 1.5 leaves a depth of 0.5, and a minimum of 0
			// keeps the accumulated impulse from ever pulling the other way. Equal limits skip all
			// this and are held in both directions.
			depth -= upper;
			min = 0;
		} else if (depth < lower) {
			depth -= lower;
			max = 0;
		} else {
			return;
		}
	}
	const real_t velocity = axis.dot(_get_relative_velocity(anchor_arm_a, anchor_arm_b));
	// A depth of 0.5 with a restitution of 0.5 and a step of 1/60 s asks for a velocity of 15. At
	// rest, a softness of 0.7 leaves 10.5 of it, which the effective mass turns into an impulse.
	const real_t impulse = linear_limits.limit_softness[p_axis] *
			(linear_limits.restitution[p_axis] * depth / p_step - linear_limits.damping[p_axis] * velocity) *
			linear_rows[p_axis].get_effective_mass();
	_apply_impulse(anchor_arm_a, anchor_arm_b, axis * accumulate(linear_limits.accumulated_impulse[p_axis], impulse, min, max));
}

void Generic6DOFJointSW::_solve_angular_limits(int p_axis, real_t p_step) {
	G6DOFAngularLimitMotorSW &motor = angular_limits[p_axis];
	const Vector3 &axis = calculated_axis[p_axis];
	const bool is_beyond = motor.current_limit_error != 0;
	// Beyond a limit the motor is ignored and the limit's own force applies. An error of 0.2 with
	// an `erp` of 0.5 and a step of 1/60 s gives a target of -6 radians per second.
	const real_t target = is_beyond ? -motor.erp * motor.current_limit_error / p_step : motor.target_velocity;
	const real_t max_impulse = (is_beyond ? motor.max_limit_force : motor.max_motor_force) * p_step;

	// A's velocity against B's, as the angles are those of A's frame seen from B's. Swapping the
	// two would drive the error up.
	const real_t velocity = axis.dot(bodies[0]->get_angular_velocity() - bodies[1]->get_angular_velocity());
	const real_t missing = motor.limit_softness * (target - motor.damping * velocity);
	if (std::abs(double(missing)) < 1e-10) {
		return;
	}
	const real_t impulse = (1 + motor.bounce) * missing * angular_rows[p_axis].get_effective_mass();
	// The force limit bounds each call by itself: 300 in a step of 1/60 s allows an impulse of 5
	// per call. The accumulated sum is only held to MAX_IMPULSE.
	const real_t clamped = impulse > 0 ? MIN(impulse, max_impulse) : MAX(impulse, -max_impulse);
	_apply_torque_impulse(axis * accumulate(motor.accumulated_impulse, clamped, -MAX_IMPULSE, MAX_IMPULSE));
}

real_t *Generic6DOFJointSW::_get_param_member(int p_axis, PhysicsServer::G6DOFJointAxisParam p_param) {
	// The axis is used as an index before the parameter is looked at, so callers must have checked
	// it to be 0 to 2.
	G6DOFAngularLimitMotorSW &angular = angular_limits[p_axis];
	switch (p_param) {
		case PhysicsServer::G6DOF_JOINT_LINEAR_LOWER_LIMIT: return &linear_limits.lower_limit[p_axis];
		case PhysicsServer::G6DOF_JOINT_LINEAR_UPPER_LIMIT: return &linear_limits.upper_limit[p_axis];
		case PhysicsServer::G6DOF_JOINT_LINEAR_LIMIT_SOFTNESS: return &linear_limits.limit_softness[p_axis];
		case PhysicsServer::G6DOF_JOINT_LINEAR_RESTITUTION: return &linear_limits.restitution[p_axis];
		case PhysicsServer::G6DOF_JOINT_LINEAR_DAMPING: return &linear_limits.damping[p_axis];
		case PhysicsServer::G6DOF_JOINT_ANGULAR_LOWER_LIMIT: return &angular.lo_limit;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_UPPER_LIMIT: return &angular.hi_limit;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_LIMIT_SOFTNESS: return &angular.limit_softness;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_DAMPING: return &angular.damping;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_RESTITUTION: return &angular.bounce;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_FORCE_LIMIT: return &angular.max_limit_force;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_ERP: return &angular.erp;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_MOTOR_TARGET_VELOCITY: return &angular.target_velocity;
		case PhysicsServer::G6DOF_JOINT_ANGULAR_MOTOR_FORCE_LIMIT: return &angular.max_motor_force;
		// Linear motors don't exist.
		default: return nullptr;
	}
}

bool *Generic6DOFJointSW::_get_flag_member(int p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag) {
	switch (p_flag) {
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_LINEAR_LIMIT: return &linear_limits.enable_limit[p_axis];
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_ANGULAR_LIMIT: return &angular_limits[p_axis].enable_limit;
		case PhysicsServer::G6DOF_JOINT_FLAG_ENABLE_MOTOR: return &angular_limits[p_axis].enable_motor;
		default: return nullptr;
	}
}

void Generic6DOFJointSW::set_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param, real_t p_value) {
	FAIL_INDEX(p_axis, 3);
	if (real_t *member = _get_param_member(p_axis, p_param)) {
		*member = p_value;
	}
}

real_t Generic6DOFJointSW::get_param(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisParam p_param) const {
	FAIL_INDEX_V(p_axis, 3, 0);
	const real_t *member = const_cast<Generic6DOFJointSW *>(this)->_get_param_member(p_axis, p_param);
	return member ? *member : 0;
}

void Generic6DOFJointSW::set_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag, bool p_value) {
	FAIL_INDEX(p_axis, 3);
	if (bool *member = _get_flag_member(p_axis, p_flag)) {
		*member = p_value;
	}
}

bool Generic6DOFJointSW::get_flag(Vector3::Axis p_axis, PhysicsServer::G6DOFJointAxisFlag p_flag) const {
	FAIL_INDEX_V(p_axis, 3, false);
	const bool *member = const_cast<Generic6DOFJointSW *>(this)->_get_flag_member(p_axis, p_flag);
	return member && *member;
}
