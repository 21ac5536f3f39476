// The 3D physics engine that stands on the Bullet library: owns every shape, space, area, body and joint, and hands them out as `RID`s.
//
// The main thread steps it. Scripts are called from inside `step`, where they may do anything, `free` included. Other threads may make
// things, spaces too, use what they have made, and ask and move bodies in any space.
//
// Soft bodies and joints have sources of their own, and so have bodies together with areas. What a record answers by itself stands in
// physics_calls.inc.
#pragma once

#include "modules/bullet/area_bullet.h"
#include "modules/bullet/joints/cone_twist_joint_bullet.h"
#include "modules/bullet/joints/generic_6dof_joint_bullet.h"
#include "modules/bullet/joints/hinge_joint_bullet.h"
#include "modules/bullet/joints/pin_joint_bullet.h"
#include "modules/bullet/joints/slider_joint_bullet.h"
#include "modules/bullet/rigid_body_bullet.h"
#include "modules/bullet/shape_bullet.h"
#include "modules/bullet/soft_body_bullet.h"
#include "modules/bullet/space_bullet.h"
#include "servers/physics_3d/physics_server.h"

class BulletPhysicsServer : public PhysicsServer {
	OBJECT_CLASS(BulletPhysicsServer, PhysicsServer);

	friend class BulletPhysicsDirectSpaceState;

	bool active = true;
	// In the order in which they were activated.
	LocalVector<SpaceBullet *> active_spaces;
	// Threads make and free worlds of their own. What is freed in the middle of its step is left to `step`.
	BinaryMutex active_spaces_lock;

	RID_Owner<SpaceBullet> space_owner;
	RID_Owner<ShapeBullet> shape_owner;
	RID_Owner<AreaBullet> area_owner;
	RID_Owner<RigidBodyBullet> rigid_body_owner;
	RID_Owner<SoftBodyBullet> soft_body_owner;
	RID_Owner<JointBullet> joint_owner;

	template <typename T>
	RID _register(RID_Owner<T> &r_owner, T *p_object) {
		const RID rid = r_owner.make_rid(p_object);
		p_object->set_self(rid);
		p_object->set_server(this);
		return rid;
	}
	template <typename T>
	void _free(RID_Owner<T> &r_owner, T *p_object) {
		r_owner.free(p_object->get_self());
		memdelete(p_object);
	}
	// The bodies that a joint is to link, the second null for the world. False, with a report in the name of the caller, when it can't.
	bool _find_joint_bodies(const ErrorSite &p_site, RID p_body_A, RID p_body_B, bool p_may_be_same, RigidBodyBullet *&r_body_A,
			RigidBodyBullet *&r_body_B) const;
	RID _add_joint(JointBullet *p_joint, const RigidBodyBullet *p_body_a);

public:
	BulletPhysicsServer() = default;
	// Frees what is left.
	~BulletPhysicsServer() override;

	// Null when there is no such thing. Areas, bodies and soft bodies:
	CollisionObjectBullet *get_collision_object(RID p_object) const;
	// Areas and bodies:
	RigidCollisionObjectBullet *get_rigid_collision_object(RID p_object) const;

	// A record is found, reported when it doesn't exist, and answers.
#define ANSWER_change(m_record, m_owner, m_result, m_name, m_parameters, m_answer)                                                         \
	m_result m_name m_parameters override {                                                                                                \
		auto *m_record = m_owner.get(p_##m_record);                                                                                        \
		FAIL_IF(!m_record);                                                                                                                \
		m_answer;                                                                                                                          \
	}
#define ANSWER_peek(m_record, m_owner, m_result, m_name, m_parameters, m_answer, m_missing)                                                \
	m_result m_name m_parameters override {                                                                                                \
		const auto *m_record = m_owner.get(p_##m_record);                                                                                  \
		FAIL_IF_V(!m_record, m_missing);                                                                                                   \
		return m_answer;                                                                                                                   \
	}
#define ANSWER_read ANSWER_peek
#define SPACE_CALL(m_route, ...) ANSWER_##m_route(space, space_owner, __VA_ARGS__)
#define AREA_CALL(m_route, ...) ANSWER_##m_route(area, area_owner, __VA_ARGS__)
#define BODY_CALL(m_route, ...) ANSWER_##m_route(body, rigid_body_owner, __VA_ARGS__)
// Bullet's bodies wake by themselves.
#define WAKING_BODY_CALL BODY_CALL
#define SOFT_BODY_CALL(m_route, ...) ANSWER_##m_route(body, soft_body_owner, __VA_ARGS__)
#define JOINT_CALL(m_route, ...) ANSWER_##m_route(joint, joint_owner, __VA_ARGS__)

	// The joint must be of the right type, too.
#define JOINT_change(m_type, m_class, m_joint, m_result, m_name, m_parameters, m_answer)                                                   \
	m_result m_name m_parameters override {                                                                                                \
		JointBullet *joint = joint_owner.get(p_joint);                                                                                     \
		FAIL_IF(!joint);                                                                                                                   \
		FAIL_IF(joint->get_type() != m_type);                                                                                              \
		auto *m_joint = static_cast<m_class *>(joint);                                                                                     \
		m_answer;                                                                                                                          \
		joint->settings_changed();                                                                                                         \
	}
#define JOINT_peek(m_type, m_class, m_joint, m_result, m_name, m_parameters, m_answer, m_missing)                                          \
	m_result m_name m_parameters override {                                                                                                \
		const JointBullet *joint = joint_owner.get(p_joint);                                                                               \
		FAIL_IF_V(!joint, m_missing);                                                                                                      \
		FAIL_IF_V(joint->get_type() != m_type, m_missing);                                                                                 \
		const auto *m_joint = static_cast<const m_class *>(joint);                                                                         \
		return m_answer;                                                                                                                   \
	}
#define JOINT_read JOINT_peek
#define PIN_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_PIN, PinJointBullet, pin, __VA_ARGS__)
#define HINGE_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_HINGE, HingeJointBullet, hinge, __VA_ARGS__)
#define SLIDER_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_SLIDER, SliderJointBullet, slider, __VA_ARGS__)
#define CONE_TWIST_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_CONE_TWIST, ConeTwistJointBullet, cone_twist, __VA_ARGS__)
#define GENERIC_6DOF_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_6DOF, Generic6DOFJointBullet, generic_6dof, __VA_ARGS__)

#define SERVER_CALL(m_result, m_name, m_parameters) m_result m_name m_parameters override;
#define AREA_OR_SPACE_CALL(m_route, m_result, m_name, m_parameters, ...) SERVER_CALL(m_result, m_name, m_parameters)
#define BUILT_IN_CALL(m_result, m_name, m_parameters)                                                                                      \
	m_result m_name m_parameters override { return m_result(); }
#include "servers/physics_3d/physics_calls.inc"
#undef ANSWER_change
#undef ANSWER_peek
#undef ANSWER_read
#undef JOINT_change
#undef JOINT_peek
#undef JOINT_read
};
