/*
 * Lets a body slide along an axis and turn about it, against a second body or the world. A table
 * leads from a parameter's number to Bullet's setter and getter. Four kinds of softness take
 * another way: they are stored as set, and Bullet gets them cut down to what stays stable. As that
 * bound depends on the damping at the limits, set_param() works all four out again after each
 * change.
 */
#include "modules/bullet/joints/slider_joint_bullet.h"

#include "modules/bullet/rigid_body_bullet.h"

// By the parameter's number.
static constexpr struct {
	// Row n serves parameter n, so the rows must keep the order of the enum. A parameter without a
	// row would have null pointers here.
	void (btSliderConstraint::*set)(btScalar p_value);
	// Not const, as Bullet's getters are not. The const get_param() can still call them, since
	// there only the pointer is const, not the constraint.
	btScalar (btSliderConstraint::*get)();
} PARAMETERS[PhysicsServer::SLIDER_JOINT_MAX] = {
	{ &btSliderConstraint::setUpperLinLimit, &btSliderConstraint::getUpperLinLimit },
	{ &btSliderConstraint::setLowerLinLimit, &btSliderConstraint::getLowerLinLimit },
	{ &btSliderConstraint::setSoftnessLimLin, &btSliderConstraint::getSoftnessLimLin },
	{ &btSliderConstraint::setRestitutionLimLin, &btSliderConstraint::getRestitutionLimLin },
	{ &btSliderConstraint::setDampingLimLin, &btSliderConstraint::getDampingLimLin },
	{ &btSliderConstraint::setSoftnessDirLin, &btSliderConstraint::getSoftnessDirLin },
	{ &btSliderConstraint::setRestitutionDirLin, &btSliderConstraint::getRestitutionDirLin },
	{ &btSliderConstraint::setDampingDirLin, &btSliderConstraint::getDampingDirLin },
	{ &btSliderConstraint::setSoftnessOrthoLin, &btSliderConstraint::getSoftnessOrthoLin },
	{ &btSliderConstraint::setRestitutionOrthoLin, &btSliderConstraint::getRestitutionOrthoLin },
	{ &btSliderConstraint::setDampingOrthoLin, &btSliderConstraint::getDampingOrthoLin },
	{ &btSliderConstraint::setUpperAngLimit, &btSliderConstraint::getUpperAngLimit },
	{ &btSliderConstraint::setLowerAngLimit, &btSliderConstraint::getLowerAngLimit },
	{ &btSliderConstraint::setSoftnessLimAng, &btSliderConstraint::getSoftnessLimAng },
	{ &btSliderConstraint::setRestitutionLimAng, &btSliderConstraint::getRestitutionLimAng },
	{ &btSliderConstraint::setDampingLimAng, &btSliderConstraint::getDampingLimAng },
	{ &btSliderConstraint::setSoftnessDirAng, &btSliderConstraint::getSoftnessDirAng },
	{ &btSliderConstraint::setRestitutionDirAng, &btSliderConstraint::getRestitutionDirAng },
	{ &btSliderConstraint::setDampingDirAng, &btSliderConstraint::getDampingDirAng },
	{ &btSliderConstraint::setSoftnessOrthoAng, &btSliderConstraint::getSoftnessOrthoAng },
	{ &btSliderConstraint::setRestitutionOrthoAng, &btSliderConstraint::getRestitutionOrthoAng },
	{ &btSliderConstraint::setDampingOrthoAng, &btSliderConstraint::getDampingOrthoAng },
};

// In each step Bullet takes away a fifth of what is wrong, times the softness, and at a limit a body comes back with its speed times the
// softness and the bounce. More than there was would grow until the body is gone.
void SliderJointBullet::_apply_softness(PhysicsServer::SliderJointParam p_param, real_t p_bounce) {
	// A softness of s corrects s / 5 of the error in a step, so five times the allowed share is
	// the most that keeps within it.
	constexpr real_t MAX_SOFTNESS = MAX_CORRECTED_SHARE * 5;
	// Softness times bounce may not pass 1. With a bounce of 0.8 the most is 1.25, if MAX_SOFTNESS
	// is not less already. A bounce of 0 never gets to the division.
	const real_t most = p_bounce * MAX_SOFTNESS > 1 ? 1 / p_bounce : MAX_SOFTNESS;
	(slider_constraint->*PARAMETERS[p_param].set)(MIN(softness[p_param], most));
}

// The softness for the motion itself, the two Dir rows of the table, is not among these: it goes
// to Bullet uncut.
static bool _is_softness(PhysicsServer::SliderJointParam p_param) {
	return p_param == PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS ||
			p_param == PhysicsServer::SLIDER_JOINT_LINEAR_ORTHOGONAL_SOFTNESS ||
			p_param == PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS ||
			p_param == PhysicsServer::SLIDER_JOINT_ANGULAR_ORTHOGONAL_SOFTNESS;
}

// Keeps numbers outside of the table from being used as an index.
static bool _is_known(PhysicsServer::SliderJointParam p_param) { return p_param >= 0 && p_param < PhysicsServer::SLIDER_JOINT_MAX; }

SliderJointBullet::SliderJointBullet(
		RigidBodyBullet *p_body_a, const Transform &p_frame_a, RigidBodyBullet *p_body_b, const Transform &p_frame_b) {
	const btTransform frame_a = prepare_frame(p_frame_a, p_body_a);
	if (p_body_b) {
		slider_constraint = new btSliderConstraint(
				*p_body_a->get_bt_rigid_body(), *p_body_b->get_bt_rigid_body(), frame_a, prepare_frame(p_frame_b, p_body_b), true);
	} else {
		// Bullet makes its fixed body the first one here, and this body the second.
		slider_constraint = new btSliderConstraint(*p_body_a->get_bt_rigid_body(), frame_a, true);
	}
	setup(slider_constraint, p_body_a, p_body_b);
	// Bullet starts with a softness of 1 as well, so get_param() is right before anything was set.
	std::fill(std::begin(softness), std::end(softness), real_t(1));
}

void SliderJointBullet::set_param(PhysicsServer::SliderJointParam p_param, real_t p_value) {
	if (!_is_known(p_param)) {
		return;
	}
	// A softness is only noted here; the calls below hand it to Bullet.
	if (_is_softness(p_param)) {
		softness[p_param] = p_value;
	} else {
		(slider_constraint->*PARAMETERS[p_param].set)(p_value);
	}
	// The bounce is how far the damping is from 1: damping 1 gives 0, damping 0.2 gives 0.8. A
	// softness cut down for one damping comes back when the damping allows it, since the stored
	// number stays.
	_apply_softness(PhysicsServer::SLIDER_JOINT_LINEAR_LIMIT_SOFTNESS, Math::abs(1 - slider_constraint->getDampingLimLin()));
	// Across the axis there is no limit to bounce from, so only MAX_SOFTNESS counts.
	_apply_softness(PhysicsServer::SLIDER_JOINT_LINEAR_ORTHOGONAL_SOFTNESS, 0);
	_apply_softness(PhysicsServer::SLIDER_JOINT_ANGULAR_LIMIT_SOFTNESS, Math::abs(1 - slider_constraint->getDampingLimAng()));
	_apply_softness(PhysicsServer::SLIDER_JOINT_ANGULAR_ORTHOGONAL_SOFTNESS, 0);
}

real_t SliderJointBullet::get_param(PhysicsServer::SliderJointParam p_param) const {
	if (_is_softness(p_param)) {
		return softness[p_param];
	}
	return _is_known(p_param) ? (slider_constraint->*PARAMETERS[p_param].get)() : 0;
}
