// Two points that stay together.
#pragma once

#include "modules/bullet/constraint_bullet.h"

#include <BulletDynamics/ConstraintSolver/btPoint2PointConstraint.h>

// Bullet's constraint keeps the points, the bias and the clamp. The damping has a field of its own
// because Bullet may be given less than was asked for.
class PinJointBullet : public JointBullet {
	btPoint2PointConstraint *p2p_constraint;
	// As it was set.
	real_t damping = 1;

public:
	// The positions are not scaled yet, unlike those of set_local_a() and set_local_b(). With a
	// null p_body_b, p_pos_b is not used.
	PinJointBullet(RigidBodyBullet *p_body_a, const Vector3 &p_pos_a, RigidBodyBullet *p_body_b, const Vector3 &p_pos_b);
	PhysicsServer::JointType get_type() const override { return PhysicsServer::JOINT_PIN; }
	void body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) override;
	void set_param(PhysicsServer::PinJointParam p_param, real_t p_value);
	real_t get_param(PhysicsServer::PinJointParam p_param) const;
	// In the space of the bodies, scaled.
	void set_local_a(const Vector3 &p_pos);
	void set_local_b(const Vector3 &p_pos);
	Vector3 get_local_a() const;
	Vector3 get_local_b() const;
};
