/*
 * Holds two bodies, or one and the world, together with Bullet's cone twist constraint. The
 * constraint itself stores the parameters: `set_param` writes them there and `get_param` reads
 * them back, so no second copy can differ.
 */
#include "modules/bullet/joints/cone_twist_joint_bullet.h"

#include "modules/bullet/rigid_body_bullet.h"

ConeTwistJointBullet::ConeTwistJointBullet(
		RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b) {
	const btTransform frame_a = prepare_frame(p_frame_a, p_body_a);
	if (p_body_b) {
		cone_constraint = new btConeTwistConstraint(
				*p_body_a->get_bt_rigid_body(), *p_body_b->get_bt_rigid_body(), frame_a, prepare_frame(p_frame_b, p_body_b));
	} else {
		// The fixed body stands for the world, so its frame is the place where frame A lies right
		// now, and the joint starts without an error.
		cone_constraint = new btConeTwistConstraint(
				*p_body_a->get_bt_rigid_body(), btTypedConstraint::getFixedBody(), frame_a, place_frame(frame_a, p_body_a));
	}
	setup(cone_constraint, p_body_a, p_body_b);
}

void ConeTwistJointBullet::set_param(PhysicsServer::ConeTwistJointParam p_param, real_t p_value) {
	btConeTwistConstraint &cone = *cone_constraint;
	// The long `setLimit` below takes these three together. They are read first, so that the two
	// not asked for go back unchanged.
	real_t softness = cone.getLimitSoftness(), bias = cone.getBiasFactor(), relaxation = cone.getRelaxationFactor();
	switch (p_param) {
		case PhysicsServer::CONE_TWIST_JOINT_SWING_SPAN:
			// Bullet numbers the spans 3 for the twist, 4 and 5 for the swings. Both swings get
			// the same value, which makes the cone round, so `get_param` can read just one.
			cone.setLimit(5, p_value);
			cone.setLimit(4, p_value);
			return;
		case PhysicsServer::CONE_TWIST_JOINT_TWIST_SPAN: cone.setLimit(3, p_value); return;
		case PhysicsServer::CONE_TWIST_JOINT_BIAS: bias = p_value; break;
		case PhysicsServer::CONE_TWIST_JOINT_SOFTNESS: softness = p_value; break;
		case PhysicsServer::CONE_TWIST_JOINT_RELAXATION: relaxation = p_value; break;
		// Returns without touching the constraint.
		default: WARN_DEPRECATED_ONCE("ConeTwistJointBullet::set_param", "The parameter ", p_param); return;
	}
	cone.setLimit(cone.getSwingSpan1(), cone.getSwingSpan2(), cone.getTwistSpan(), softness, bias, relaxation);
}

real_t ConeTwistJointBullet::get_param(PhysicsServer::ConeTwistJointParam p_param) const {
	switch (p_param) {
		case PhysicsServer::CONE_TWIST_JOINT_SWING_SPAN: return cone_constraint->getSwingSpan1();
		case PhysicsServer::CONE_TWIST_JOINT_TWIST_SPAN: return cone_constraint->getTwistSpan();
		case PhysicsServer::CONE_TWIST_JOINT_BIAS: return cone_constraint->getBiasFactor();
		case PhysicsServer::CONE_TWIST_JOINT_SOFTNESS: return cone_constraint->getLimitSoftness();
		case PhysicsServer::CONE_TWIST_JOINT_RELAXATION: return cone_constraint->getRelaxationFactor();
		default: WARN_DEPRECATED_ONCE("ConeTwistJointBullet::get_param", "The parameter ", p_param); return 0;
	}
}
