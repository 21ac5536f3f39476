/*
 * Pulls two points together with one impulse per world axis: `_setup` builds the rows whose masses
 * `solve` then uses in the same step.
 */
#include "servers/physics_3d/joints/pin_joint_sw.h"

bool PinJointSW::_setup(real_t p_step) {
	const Vector3 arm_a = _get_basis(0).xform(local_a);
	const Vector3 arm_b = _get_basis(1).xform(local_b);
	for (int i = 0; i < 3; ++i) {
		Vector3 axis;
		axis[i] = 1;
		rows[i] = _make_linear_row(arm_a, arm_b, axis);
	}
	return true;
}

void PinJointSW::solve(real_t p_step) {
	const Vector3 arm_a = _get_basis(0).xform(local_a);
	const Vector3 arm_b = _get_basis(1).xform(local_b);
	const Vector3 mending_velocity = _get_separation(arm_a, arm_b) * (-bias / p_step);
	for (int i = 0; i < 3; ++i) {
		// The velocity is read again for each axis, as the impulse before has changed it. Points
		// 0.02 apart, with a bias of 0.3 and a step of 0.02, are to close at 0.3.
		real_t j = (mending_velocity[i] - damping * _get_relative_velocity(arm_a, arm_b)[i]) * rows[i].get_effective_mass();
		if (impulse_clamp > 0) {
			// Limits this one impulse, not the sum over the iterations.
			j = CLAMP(j, -impulse_clamp, impulse_clamp);
		}
		_apply_impulse(arm_a, arm_b, rows[i].m_linearAxis * j);
	}
}

real_t *PinJointSW::_get_param_member(PhysicsServer::PinJointParam p_param) {
	switch (p_param) {
		case PhysicsServer::PIN_JOINT_BIAS: return &bias;
		case PhysicsServer::PIN_JOINT_DAMPING: return &damping;
		case PhysicsServer::PIN_JOINT_IMPULSE_CLAMP: return &impulse_clamp;
		default: return nullptr;
	}
}

void PinJointSW::set_param(PhysicsServer::PinJointParam p_param, real_t p_value) {
	// An unknown parameter has no member and changes nothing.
	if (real_t *member = _get_param_member(p_param)) {
		*member = p_value;
	}
}

real_t PinJointSW::get_param(PhysicsServer::PinJointParam p_param) const {
	const real_t *member = const_cast<PinJointSW *>(this)->_get_param_member(p_param);
	return member ? *member : 0;
}
