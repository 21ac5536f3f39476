// What ties one body to another, or to the world: a Bullet constraint, and where it works.
//
// It works while both bodies are in its space. When one leaves, the constraint is over for good; the object stays until it is freed.
#pragma once

#include "modules/bullet/rid_bullet.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_common/joint_mirror.h"

#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>
#include <memory>

class RigidBodyBullet;
class SpaceBullet;

class ConstraintBullet : public RIDBullet {
	SpaceBullet *space = nullptr;
	std::unique_ptr<btTypedConstraint> constraint;
	// The second is null for the world.
	RigidBodyBullet *bodies[2] = {};
	bool disabled_collisions_between_bodies = true;

protected:
	bool is_first_body(const RigidBodyBullet *p_body) const { return p_body == bodies[0]; }
	// Takes the constraint over.
	void setup(btTypedConstraint *p_constraint, RigidBodyBullet *p_body_a, RigidBodyBullet *p_body_b);

public:
	~ConstraintBullet() override { release_bt_constraint(); }

	btTypedConstraint *get_bt_constraint() const { return constraint.get(); }
	// For the space, which calls it with null when the constraint is taken out.
	void set_space(SpaceBullet *p_space);
	void release_bt_constraint();
	// The joint holds its bodies differently now.
	void settings_changed();
	// One of its bodies was mirrored, or mirrored back. The turn leads from Bullet's old axes of the body to the new ones.
	virtual void body_mirrored(const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) = 0;

	void disable_collisions_between_bodies(bool p_disabled);
	bool is_disabled_collisions_between_bodies() const { return disabled_collisions_between_bodies; }
};

class JointBullet : public ConstraintBullet {
	JointMirror<btMatrix3x3> mirror;

protected:
	// Of an error, in one step. From 2 on more is left than there was.
	static constexpr real_t MAX_CORRECTED_SHARE = 1.9f;

	// A frame in the space of a body, without scale.
	static btTransform prepare_frame(const Transform &p_frame, const RigidBodyBullet *p_body);
	// Where the frame lies in the world. Bullet's constraints of one body take some of it for that.
	static btTransform place_frame(const btTransform &p_frame, const RigidBodyBullet *p_body);
	// For `body_mirrored`, of Bullet's constraints that have frames.
	template <typename T>
	void mirror_frames(T &r_constraint, const RigidBodyBullet *p_body, const btMatrix3x3 &p_turn) {
		btTransform frames[2] = { r_constraint.getFrameOffsetA(), r_constraint.getFrameOffsetB() };
		const int index = is_first_body(p_body) ? 0 : 1;
		frames[index].setOrigin(-frames[index].getOrigin());
		mirror.mirror_body(index, p_turn, frames[0].getBasis(), frames[1].getBasis());
		r_constraint.setFrames(frames[0], frames[1]);
	}
	static void warn_deprecated(bool &r_is_warned, const char *p_function, const char *p_thing, int p_number);

public:
	virtual PhysicsServer::JointType get_type() const = 0;
};

// For what only other engines know. Each place warns once.
#define WARN_DEPRECATED_ONCE(m_function, m_thing, m_number)                                                                                \
	do {                                                                                                                                   \
		static bool is_warned = false;                                                                                                     \
		warn_deprecated(is_warned, m_function, m_thing, m_number);                                                                         \
	} while (false)
