/*
 * Holds a point of one body to a point of another, or to a place in the world, through Bullet's
 * point-to-point constraint. The constructor scales the points by their bodies; after that they
 * are read and written in Bullet's form. Bias and impulse clamp live in the constraint's settings,
 * while the damping is also kept here as it was asked for.
 */
#include "modules/bullet/joints/pin_joint_bullet.h"

#include "modules/bullet/rigid_body_bullet.h"

PinJointBullet::PinJointBullet(RigidBodyBullet *p_body_a, const Vector3 &p_pos_a, RigidBodyBullet *p_body_b, const Vector3 &p_pos_b) {
	if (p_body_b) {
		p2p_constraint = new btPoint2PointConstraint(*p_body_a->get_bt_rigid_body(), *p_body_b->get_bt_rigid_body(),
				to_bullet(p_pos_a * p_body_a->get_body_scale()), to_bullet(p_pos_b * p_body_b->get_body_scale()));
	} else {
		// Bullet takes the place where the point is at this moment as the fixed one, so the body
		// has to be in position already.
		p2p_constraint = new btPoint2PointConstraint(*p_body_a->get_bt_rigid_body(), to_bullet(p_pos_a * p_body_a->get_body_scale()));
	}
	setup(p2p_constraint, p_body_a, p_body_b);
}

// A point has no direction, so the turn is not used: the pivot (1, -2, 0) just becomes (-1, 2, 0).
// A body that is not the first is taken for the second.
void PinJointBullet::body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &) {
	if (is_first_body(p_body)) {
		p2p_constraint->setPivotA(-p2p_constraint->getPivotInA());
	} else {
		p2p_constraint->setPivotB(-p2p_constraint->getPivotInB());
	}
}

void PinJointBullet::set_param(PhysicsServer::PinJointParam p_param, real_t p_value) {
	switch (p_param) {
		case PhysicsServer::PIN_JOINT_BIAS: p2p_constraint->m_setting.m_tau = p_value; break;
		case PhysicsServer::PIN_JOINT_DAMPING:
			damping = p_value;
			// Bullet gets no more than MAX_CORRECTED_SHARE, but get_param() returns the number
			// that was set.
			p2p_constraint->m_setting.m_damping = MIN(damping, MAX_CORRECTED_SHARE);
			break;
		case PhysicsServer::PIN_JOINT_IMPULSE_CLAMP: p2p_constraint->m_setting.m_impulseClamp = p_value; break;
		default: break;
	}
}

real_t PinJointBullet::get_param(PhysicsServer::PinJointParam p_param) const {
	switch (p_param) {
		case PhysicsServer::PIN_JOINT_BIAS: return p2p_constraint->m_setting.m_tau;
		case PhysicsServer::PIN_JOINT_DAMPING: return damping;
		case PhysicsServer::PIN_JOINT_IMPULSE_CLAMP: return p2p_constraint->m_setting.m_impulseClamp;
		default: WARN_DEPRECATED_ONCE("PinJointBullet::get_param", "The parameter ", p_param); return 0;
	}
}

void PinJointBullet::set_local_a(const Vector3 &p_pos) { p2p_constraint->setPivotA(to_bullet(p_pos)); }
void PinJointBullet::set_local_b(const Vector3 &p_pos) { p2p_constraint->setPivotB(to_bullet(p_pos)); }
Vector3 PinJointBullet::get_local_a() const { return from_bullet(p2p_constraint->getPivotInA()); }
Vector3 PinJointBullet::get_local_b() const { return from_bullet(p2p_constraint->getPivotInB()); }
