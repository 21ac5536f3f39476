/*
 * Builds a Bullet hinge between two bodies, or between one body and the world, and passes its
 * limits and motor on. Both constructors end in setup(), with the frames or pivots already brought
 * to the scale of the bodies. Bullet holds the limits, and setLimit() takes them all together, so
 * set_param() reads them, changes one and writes them back. Reading and writing both go through
 * _swap_ends_of_whole_turn(), which translates between the ends as callers know them and as Bullet
 * needs them.
 */
#include "modules/bullet/joints/hinge_joint_bullet.h"

#include "modules/bullet/rigid_body_bullet.h"

HingeJointBullet::HingeJointBullet(
		RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b) {
	const btTransform frame_a = prepare_frame(p_frame_a, p_body_a);
	if (p_body_b) {
		hinge_constraint = new btHingeConstraint(
				*p_body_a->get_bt_rigid_body(), *p_body_b->get_bt_rigid_body(), frame_a, prepare_frame(p_frame_b, p_body_b));
	} else {
		// Without a second body the hinge hangs on Bullet's fixed body, and its frame there comes
		// from frame A and the first body.
		hinge_constraint = new btHingeConstraint(
				*p_body_a->get_bt_rigid_body(), btTypedConstraint::getFixedBody(), frame_a, place_frame(frame_a, p_body_a));
	}
	setup(hinge_constraint, p_body_a, p_body_b);
}

HingeJointBullet::HingeJointBullet(RigidBodyBullet *p_body_a, const Vector3 &p_pivot_a, const Vector3 &p_axis_a, RigidBodyBullet *p_body_b,
		const Vector3 &p_pivot_b, const Vector3 &p_axis_b) {
	// The axis is scaled like the pivot: on a body scaled (2, 1, 1) the axis (1, 1, 0) becomes (2,
	// 1, 0).
	const Vector3 scale_a = p_body_a->get_body_scale();
	const btVector3 pivot_a = to_bullet(p_pivot_a * scale_a), axis_a = to_bullet(p_axis_a * scale_a);
	if (p_body_b) {
		const Vector3 scale_b = p_body_b->get_body_scale();
		hinge_constraint = new btHingeConstraint(*p_body_a->get_bt_rigid_body(), *p_body_b->get_bt_rigid_body(), pivot_a,
				to_bullet(p_pivot_b * scale_b), axis_a, to_bullet(p_axis_b * scale_b));
	} else {
		hinge_constraint = new btHingeConstraint(*p_body_a->get_bt_rigid_body(), pivot_a, axis_a);
		// Bullet's constructor for one body fills in frame B by itself. It is replaced, so that
		// both constructors get it from place_frame().
		hinge_constraint->getBFrame() = place_frame(hinge_constraint->getAFrame(), p_body_a);
	}
	setup(hinge_constraint, p_body_a, p_body_b);
}

// A whole turn is no limit, but Bullet's motor would stop at its ends. Bullet takes a limit for none when the ends are the other way round.
static void _swap_ends_of_whole_turn(real_t &r_low, real_t &r_high) {
	// Bullet gives an upper end of 180 degrees back as -180, and would hold the hinge there.
	constexpr real_t HALF_TURN = real_t(Math_PI - 0.001);
	// An upper end set to 180 degrees reads back as -3.1416. When the lower end is then set to
	// -3.1416 too, the upper one becomes 3.1416 again, the span is 6.2832, and the swap below
	// makes it no limit.
	if (r_low < -HALF_TURN && r_high < -HALF_TURN) {
		r_high = -r_high;
	}
	// The distance is taken without its sign, so the same call turns a whole turn into Bullet's
	// form and back. Ends of -1 and 2 are only 3 apart and stay.
	if (Math::abs(r_high - r_low) > real_t(2 * Math_PI - 0.001)) {
		SWAP(r_low, r_high);
	}
}

void HingeJointBullet::set_param(PhysicsServer::HingeJointParam p_param, real_t p_value) {
	btHingeConstraint &hinge = *hinge_constraint;
	real_t low = hinge.getLowerLimit(), high = hinge.getUpperLimit(), softness = hinge.getLimitSoftness(),
		   bias = hinge.getLimitBiasFactor(), relaxation = hinge.getLimitRelaxationFactor();
	// Back to the callers' order before one end is replaced. From no limit, kept as 3.1416 and
	// -3.1416, an upper end of 1 must give -3.1416 to 1; unswapped it would give 3.1416 to 1,
	// which is no limit again.
	_swap_ends_of_whole_turn(low, high);
	switch (p_param) {
		case PhysicsServer::HINGE_JOINT_LIMIT_UPPER: high = p_value; break;
		case PhysicsServer::HINGE_JOINT_LIMIT_LOWER: low = p_value; break;
		case PhysicsServer::HINGE_JOINT_LIMIT_BIAS: bias = p_value; break;
		case PhysicsServer::HINGE_JOINT_LIMIT_SOFTNESS: softness = p_value; break;
		case PhysicsServer::HINGE_JOINT_LIMIT_RELAXATION: relaxation = p_value; break;
		// The motor has no part in setLimit(), so these two return before the limits are written.
		case PhysicsServer::HINGE_JOINT_MOTOR_TARGET_VELOCITY: hinge.setMotorTargetVelocity(p_value); return;
		case PhysicsServer::HINGE_JOINT_MOTOR_MAX_IMPULSE: hinge.setMaxMotorImpulse(p_value); return;
		default: WARN_DEPRECATED_ONCE("HingeJointBullet::set_param", "The HingeJoint parameter ", p_param); return;
	}
	_swap_ends_of_whole_turn(low, high);
	hinge.setLimit(low, high, softness, bias, relaxation);
}

real_t HingeJointBullet::get_param(PhysicsServer::HingeJointParam p_param) const {
	// Bullet forgot the qualifier of some of these.
	btHingeConstraint &hinge = *hinge_constraint;
	real_t low = hinge.getLowerLimit(), high = hinge.getUpperLimit();
	_swap_ends_of_whole_turn(low, high);
	switch (p_param) {
		case PhysicsServer::HINGE_JOINT_BIAS: return 0;
		case PhysicsServer::HINGE_JOINT_LIMIT_UPPER: return high;
		case PhysicsServer::HINGE_JOINT_LIMIT_LOWER: return low;
		case PhysicsServer::HINGE_JOINT_LIMIT_BIAS: return hinge.getLimitBiasFactor();
		case PhysicsServer::HINGE_JOINT_LIMIT_SOFTNESS: return hinge.getLimitSoftness();
		case PhysicsServer::HINGE_JOINT_LIMIT_RELAXATION: return hinge.getLimitRelaxationFactor();
		case PhysicsServer::HINGE_JOINT_MOTOR_TARGET_VELOCITY: return hinge.getMotorTargetVelocity();
		case PhysicsServer::HINGE_JOINT_MOTOR_MAX_IMPULSE: return hinge.getMaxMotorImpulse();
		default: WARN_DEPRECATED_ONCE("HingeJointBullet::get_param", "The HingeJoint parameter ", p_param); return 0;
	}
}

// Switching the limit off puts the lower end above the upper one; get_param() turns the two round
// again and gives -180 and 180 degrees.
void HingeJointBullet::set_flag(PhysicsServer::HingeJointFlag p_flag, bool p_enabled) {
	if (p_flag == PhysicsServer::HINGE_JOINT_FLAG_ENABLE_MOTOR) {
		hinge_constraint->enableMotor(p_enabled);
	} else if (p_flag == PhysicsServer::HINGE_JOINT_FLAG_USE_LIMIT && !p_enabled) {
		// Whoever wants limits again sets them again.
		hinge_constraint->setLimit(Math_PI, -Math_PI);
	}
}

bool HingeJointBullet::get_flag(PhysicsServer::HingeJointFlag p_flag) const {
	switch (p_flag) {
		case PhysicsServer::HINGE_JOINT_FLAG_USE_LIMIT: return true;
		case PhysicsServer::HINGE_JOINT_FLAG_ENABLE_MOTOR: return hinge_constraint->getEnableAngularMotor();
		default: return false;
	}
}
