// The built-in 3D physics engine: owns every shape, space, area, body and joint, and hands them out as `RID`s.
//
// The main thread steps it. Others may make objects of their own, ask in any space, and move what they have there. Changes of shape slots
// wait in a queue until the next step, or until something needs the shapes as they are; callbacks run in `flush_queries` only, where they
// may call anything, `free` included.
//
// The functions of the joints are in physics_server_sw_joints.cpp, all others in physics_server_sw.cpp. What a record answers by itself
// stands in physics_calls.inc.
#pragma once

#include "core/containers/local_vector.h"
#include "core/containers/set.h"
#include "servers/physics_3d/direct_body_state_sw.h"
#include "servers/physics_3d/joints/cone_twist_joint_sw.h"
#include "servers/physics_3d/joints/generic_6dof_joint_sw.h"
#include "servers/physics_3d/joints/hinge_joint_sw.h"
#include "servers/physics_3d/joints/pin_joint_sw.h"
#include "servers/physics_3d/joints/slider_joint_sw.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_3d/space_sw.h"
#include "servers/physics_3d/stepper_sw.h"
#include "servers/physics_common/guarded_record.h"
#include "servers/physics_common/physics_shared.h"

class PhysicsServerSW : public PhysicsServer {
	OBJECT_CLASS(PhysicsServerSW, PhysicsServer);

	friend class PhysicsDirectSpaceStateSW;

	bool active = true;
	int iterations = 0;
	real_t last_step = 0;
	// Of the last step, in all active spaces.
	int island_count = 0;
	int active_objects = 0;
	int collision_pairs = 0;
	// While callbacks run.
	bool flushing_queries = false;

	StepperSW *stepper = nullptr;
	PhysicsDirectBodyStateSW *direct_state = nullptr;
	Set<SpaceSW *, CreationOrder> active_spaces;

	RID_Owner<ShapeSW> shape_owner;
	RID_Owner<SpaceSW> space_owner;
	RID_Owner<AreaSW> area_owner;
	RID_Owner<BodySW> body_owner;
	RID_Owner<JointSW> joint_owner;

	template <typename T>
	static RID _register(RID_Owner<T> &r_owner, T *p_object) {
		const RID rid = r_owner.make_rid(p_object);
		p_object->set_self(rid);
		return rid;
	}
	// Threads that load scenes needn't wait for the step.
	template <typename T>
	GuardedRecord<T> _guard(T *p_object) const {
		return { p_object, p_object && p_object->get_space() ? &CollisionObjectSW::lock : nullptr };
	}
	GuardedRecord<SpaceSW> _guard(SpaceSW *p_space) const { return { p_space, &CollisionObjectSW::lock }; }
	// The area, or the default area of a space.
	AreaSW *_get_area_or_default(const RID &p_area) const;
	// When a joint no longer keeps two bodies from colliding, another one may.
	void _renew_joint_exceptions(const BodySW *p_body_a, const BodySW *p_body_b);
	bool _find_joint_bodies(RID p_body_a, RID p_body_b, BodySW *&r_body_a, BodySW *&r_body_b) const;

public:
	static PhysicsServerSW *singleton;

	// Contacts that the narrow phase finds, as pairs of points: the deepest ones when there are too many.
	struct ContactPairCollector {
		int max = 0;
		int amount = 0;
		// Holds twice as many points as there may be pairs.
		Vector3 *ptr = nullptr;
	};
	// Takes a `ContactPairCollector` as user data.
	static void collect_contact_pair(const Vector3 &p_point_A, const Vector3 &p_point_B, const Vector3 &, void *p_userdata);

	PhysicsServerSW();
	// Frees what is left.
	~PhysicsServerSW() override;

	// A record is found, reported when it doesn't exist, and answers.
#define ANSWER_change(m_record, m_find, m_result, m_name, m_parameters, m_answer)                                                          \
	m_result m_name m_parameters override {                                                                                                \
		const GuardedRecord m_record = _guard(m_find(p_##m_record));                                                                       \
		FAIL_IF(!m_record);                                                                                                                \
		m_answer;                                                                                                                          \
	}
#define ANSWER_peek(m_record, m_find, m_result, m_name, m_parameters, m_answer, m_missing)                                                 \
	m_result m_name m_parameters override {                                                                                                \
		const auto *m_record = m_find(p_##m_record);                                                                                       \
		FAIL_IF_V(!m_record, m_missing);                                                                                                   \
		return m_answer;                                                                                                                   \
	}
#define ANSWER_read(m_record, m_find, m_result, m_name, m_parameters, m_answer, m_missing)                                                 \
	m_result m_name m_parameters override {                                                                                                \
		const GuardedRecord m_record = _guard(m_find(p_##m_record));                                                                       \
		FAIL_IF_V(!m_record, m_missing);                                                                                                   \
		return m_answer;                                                                                                                   \
	}
#define SPACE_CALL(m_route, ...) ANSWER_##m_route(space, space_owner.get, __VA_ARGS__)
#define AREA_CALL(m_route, ...) ANSWER_##m_route(area, area_owner.get, __VA_ARGS__)
#define AREA_OR_SPACE_CALL(m_route, ...) ANSWER_##m_route(area, _get_area_or_default, __VA_ARGS__)
#define BODY_CALL(m_route, ...) ANSWER_##m_route(body, body_owner.get, __VA_ARGS__)
#define WAKING_BODY_CALL(...) BODY_CALL(__VA_ARGS__; body->wakeup())
#define JOINT_CALL(m_route, ...) ANSWER_##m_route(joint, joint_owner.get, __VA_ARGS__)

	// The joint must be of the right type, too.
#define JOINT_change(m_type, m_class, m_joint, m_result, m_name, m_parameters, m_answer)                                                   \
	m_result m_name m_parameters override {                                                                                                \
		const MutexLock lock(CollisionObjectSW::lock);                                                                                     \
		JointSW *joint = joint_owner.get(p_joint);                                                                                         \
		FAIL_IF(!joint);                                                                                                                   \
		FAIL_IF(joint->get_type() != m_type);                                                                                              \
		auto *m_joint = static_cast<m_class *>(joint);                                                                                     \
		m_answer;                                                                                                                          \
		joint->settings_changed();                                                                                                         \
	}
#define JOINT_peek(m_type, m_class, m_joint, m_result, m_name, m_parameters, m_answer, m_missing)                                          \
	m_result m_name m_parameters override {                                                                                                \
		const JointSW *joint = joint_owner.get(p_joint);                                                                                   \
		FAIL_IF_V(!joint, m_missing);                                                                                                      \
		FAIL_IF_V(joint->get_type() != m_type, m_missing);                                                                                 \
		const auto *m_joint = static_cast<const m_class *>(joint);                                                                         \
		return m_answer;                                                                                                                   \
	}
#define JOINT_read(m_type, m_class, m_joint, m_result, m_name, m_parameters, m_answer, m_missing)                                          \
	m_result m_name m_parameters override {                                                                                                \
		const MutexLock lock(CollisionObjectSW::lock);                                                                                     \
		const JointSW *joint = joint_owner.get(p_joint);                                                                                   \
		FAIL_IF_V(!joint, m_missing);                                                                                                      \
		FAIL_IF_V(joint->get_type() != m_type, m_missing);                                                                                 \
		const auto *m_joint = static_cast<const m_class *>(joint);                                                                         \
		return m_answer;                                                                                                                   \
	}
#define PIN_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_PIN, PinJointSW, pin, __VA_ARGS__)
#define HINGE_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_HINGE, HingeJointSW, hinge, __VA_ARGS__)
#define SLIDER_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_SLIDER, SliderJointSW, slider, __VA_ARGS__)
#define CONE_TWIST_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_CONE_TWIST, ConeTwistJointSW, cone_twist, __VA_ARGS__)
#define GENERIC_6DOF_JOINT_CALL(m_route, ...) JOINT_##m_route(JOINT_6DOF, Generic6DOFJointSW, generic_6dof, __VA_ARGS__)

#define SERVER_CALL(m_result, m_name, m_parameters) m_result m_name m_parameters override;
#define BULLET_CALL(m_result, m_name, m_parameters, ...)                                                                                   \
	m_result m_name m_parameters override { return m_result(); }
#define SOFT_BODY_CALL(m_route, ...) BULLET_CALL(__VA_ARGS__)
#include "servers/physics_3d/physics_calls.inc"
#undef ANSWER_change
#undef ANSWER_peek
#undef ANSWER_read
#undef JOINT_change
#undef JOINT_peek
#undef JOINT_read
};
