/*
 * Holds two bodies at a common pivot and limits how far B's axis swings and twists against A's.
 * Once a step, `_setup` measures both angles and stores each limit that is reached, with its axis,
 * mass and correction; `solve` then works from what was stored and measures no angles itself. A
 * changed span therefore counts from the next `_setup`, a changed relaxation from the next
 * `solve`.
 */
#include "servers/physics_3d/joints/cone_twist_joint_sw.h"

#include "core/math/quat.h"

bool ConeTwistJointSW::_setup(real_t p_step) {
	_setup_pivot(rows, _get_basis(0).xform(frame_a.origin), _get_basis(1).xform(frame_b.origin));
	swing.is_active = false;
	twist.is_active = false;

	const Vector3 axis_a = _get_basis(0).xform(frame_a.basis.get_axis(0));
	const Vector3 axis_b = _get_basis(1).xform(frame_b.basis.get_axis(0));

	// How far B's axis leans towards each side: less where it is near the axis about which that is measured. A narrow cone has no sides.
	Vector3 sides[2];
	real_t measure = 0;
	for (int i = 0; i < 2; ++i) {
		real_t angle = 0;
		if (swing_span >= real_t(0.05)) {
			sides[i] = _get_basis(0).xform(frame_a.basis.get_axis(i + 1));
			const real_t x = axis_b.dot(axis_a);
			const real_t y = axis_b.dot(sides[i]);
			const real_t weight = (x * x + y * y) * 10 * 10;
			// The weight is 100 while B's axis lies in the plane of A's axis and this side, so
			// 100/101 of the angle counts. Where x * x + y * y is only 0.01, the weight is 1 and
			// half of it counts.
			angle = _atan2_fast(y, x) * (weight / (weight + 1));
		}
		measure += angle * angle / (swing_span * swing_span);
	}
	if (measure > 1) {
		Vector3 axis = axis_b.cross(sides[0] * axis_b.dot(sides[0]) + sides[1] * axis_b.dot(sides[1])).normalized();
		// Past a right angle the cross product points the other way. Turning it round keeps this
		// the axis about which B leans farther out.
		if (axis_b.dot(axis_a) < 0) {
			axis = -axis;
		}
		// In a narrow cone the measure grows faster than the angle, and would throw the body out on the other side, ever farther.
		const real_t excess_angle = (std::sqrt(measure) - 1) * swing_span;
		// `_solve_limit` multiplies by `bias`, so the division caps the mending at the excess
		// itself. With a span of 0.785 and a measure of 1.29, the excess is 0.107, and 0.29 is
		// taken rather than 0.355.
		_start_limit(swing, axis, MIN(excess_angle / bias, measure - 1));
	}

	if (twist_span >= 0) {
		const Vector3 side_b = _get_basis(1).xform(frame_b.basis.get_axis(1));
		// Takes the swing out first, so that only twist is left to measure against A's sides.
		const Vector3 reference = _get_shortest_arc(axis_b, axis_a).xform(side_b);
		const real_t angle = _atan2_fast(reference.dot(sides[1]), reference.dot(sides[0]));
		const real_t free_span = twist_span > real_t(0.05) ? twist_span * limit_softness : 0;
		const Vector3 axis = ((axis_b + axis_a) * real_t(0.5)).normalized();
		if (angle <= -free_span) {
			_start_limit(twist, -axis, -(angle + twist_span));
		} else if (angle > free_span) {
			// Between the free span and the limit the correction is negative: with a span of 1 and
			// a softness of 0.8, an angle of 0.9 gives -0.1, which tolerates some velocity towards
			// the limit.
			_start_limit(twist, axis, angle - twist_span);
		}
	}
	return true;
}

void ConeTwistJointSW::_solve_limit(Limit &r_limit, const Vector3 &p_velocity, real_t p_step) {
	if (r_limit.is_active) {
		const real_t amplitude = p_velocity.dot(r_limit.axis) * relaxation * relaxation + r_limit.correction / p_step * bias;
		_apply_torque_impulse(r_limit.axis * _accumulate(r_limit.accumulated_impulse, amplitude * r_limit.k));
	}
}

void ConeTwistJointSW::solve(real_t p_step) {
	_solve_pivot(rows, _get_basis(0).xform(frame_a.origin), _get_basis(1).xform(frame_b.origin), 0.3, p_step);
	// Read after the pivot is solved, and once for both limits: the twist doesn't see what the
	// swing's impulse changed.
	const Vector3 velocity = bodies[1]->get_angular_velocity() - bodies[0]->get_angular_velocity();
	_solve_limit(swing, velocity, p_step);
	_solve_limit(twist, velocity, p_step);
}

real_t *ConeTwistJointSW::_get_param_member(PhysicsServer::ConeTwistJointParam p_param) {
	switch (p_param) {
		case PhysicsServer::CONE_TWIST_JOINT_SWING_SPAN: return &swing_span;
		case PhysicsServer::CONE_TWIST_JOINT_TWIST_SPAN: return &twist_span;
		case PhysicsServer::CONE_TWIST_JOINT_BIAS: return &bias;
		case PhysicsServer::CONE_TWIST_JOINT_SOFTNESS: return &limit_softness;
		case PhysicsServer::CONE_TWIST_JOINT_RELAXATION: return &relaxation;
		default: return nullptr;
	}
}

void ConeTwistJointSW::set_param(PhysicsServer::ConeTwistJointParam p_param, real_t p_value) {
	if (real_t *member = _get_param_member(p_param)) {
		*member = p_value;
	}
}

real_t ConeTwistJointSW::get_param(PhysicsServer::ConeTwistJointParam p_param) const {
	const real_t *member = const_cast<ConeTwistJointSW *>(this)->_get_param_member(p_param);
	return member ? *member : 0;
}
