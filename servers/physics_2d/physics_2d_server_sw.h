// The built-in 2D physics engine behind the interface: it owns every shape, space, area, body and joint, and steps the active spaces.
//
// One thread runs it: the main thread, or that of the wrapper around it. Others may use the direct states of spaces meanwhile. During
// `flush_queries` the receivers of bodies and areas may free anything; the records of bodies, areas and spaces are then deleted when all
// receivers have been called.
//
// The functions of areas, bodies and joints have sources of their own. What a record answers by itself stands in physics_2d_calls.inc.
#pragma once

#include "core/containers/set.h"
#include "servers/physics_2d/joints_2d_sw.h"
#include "servers/physics_2d/physics_2d_direct_body_state_sw.h"
#include "servers/physics_2d/space_2d_sw.h"
#include "servers/physics_2d/step_2d_sw.h"
#include "servers/physics_common/guarded_record.h"
#include "servers/physics_common/physics_shared.h"

// Collects the contacts of one or more collision tests. When it is full, the deepest stay.
struct ShapeContactBuffer {
	// Lets through only contacts that push this way; (0, 0) lets all through.
	Vector2 one_way_dir;
	// Deeper contacts are refused too; from 1e21 on there is no limit.
	real_t one_way_depth = 0;
	int capacity = 0;
	int count = 0;
	// Contacts that were stored, those in the place of others included.
	int accepted = 0;
	int rejected_by_direction = 0;
	// Point on A, then point on B, of each contact: twice the capacity.
	Vector2 *pairs = nullptr;
};

class Physics2DServerSW : public Physics2DServer {
	OBJECT_CLASS(Physics2DServerSW, Physics2DServer)

	struct CreationOrder {
		bool operator()(const Space2DSW *p_a, const Space2DSW *p_b) const { return p_a->get_self() < p_b->get_self(); }
	};

	// Held by whatever changes a space or asks. Queries bring the shapes of all spaces up to date.
	const MainFirstMutex mutex{};
	bool active = true;
	int iterations = 8;
	// Between `sync` and `end_sync`, when the scene may look into the spaces.
	bool doing_sync = false;
	const bool using_threads;
	bool flushing_queries = false;
	// Of the last step; any thread may ask for them.
	std::atomic<int> island_count = 0;
	std::atomic<int> active_object_count = 0;
	std::atomic<int> collision_pair_count = 0;

	StepSolver2DSW *stepper = nullptr;
	Physics2DDirectBodyStateSW *direct_state = nullptr;
	Set<Space2DSW *, CreationOrder> active_spaces;
	LocalVector<Space2DSW *> flushed_spaces;
	// Freed while queries are flushed.
	LocalVector<RID_Data *> freed_records;

	mutable RID_Owner<Shape2DSW> shapes;
	mutable RID_Owner<Space2DSW> spaces;
	mutable RID_Owner<Area2DSW> areas;
	mutable RID_Owner<Body2DSW> bodies;
	mutable RID_Owner<Joint2DSW> joints;

	template <typename T>
	RID _create_shape();
	template <typename T>
	static RID _register(RID_Owner<T> &p_owner, T *p_record) {
		const RID rid = p_owner.make_rid(p_record);
		p_record->set_self(rid);
		return rid;
	}
	RID _register_joint(Joint2DSW *p_joint);
	void _delete_after_flush(RID_Data *p_record);
	template <typename T>
	GuardedRecord<T> _guard(T *p_record) const {
		return { p_record, &mutex };
	}
	// The area, or the default area of a space.
	Area2DSW *_get_area_or_default(const RID &p_area) const;
	// Brings a body's shapes and inertia up to what was last set.
	void _update_body(Body2DSW *p_body);

public:
	static inline Physics2DServerSW *current = nullptr;

	const MainFirstMutex &get_lock() const { return mutex; }

	// Objects whose shapes changed since the last step.
	SelfList<CollisionObject2DSW>::List pending_shape_updates;
	// What has entered a space since the last update, in that order: pairs are solved in the order in which they are made.
	SelfList<CollisionObject2DSW>::List newcomers;
	// Before whatever needs the shapes as they are now.
	void flush_pending_shape_updates();

	// For the space queries; null with a report when there is no such shape.
	Shape2DSW *get_shape(RID p_shape) const { return shapes.get(p_shape); }
	// Null when there is none.
	Body2DSW *find_body(RID p_body) const { return bodies.owns(p_body) ? bodies.getornull(p_body) : nullptr; }
	real_t get_last_step() const { return direct_state ? direct_state->step : 0; }

	// A callback of the collision solver; the user data is a `ShapeContactBuffer`.
	static void shape_contact_callback(const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_userdata);

	Physics2DServerSW();

	// A record is found, reported when it doesn't exist, and answers.
#define ANSWER_send(m_record, m_find, m_result, m_name, m_parameters, m_arguments, m_answer)                                               \
	m_result m_name m_parameters override {                                                                                                \
		const GuardedRecord m_record = _guard(m_find(p_##m_record));                                                                       \
		FAIL_IF(!m_record);                                                                                                                \
		m_answer;                                                                                                                          \
	}
#define ANSWER_ask(m_record, m_find, m_result, m_name, m_parameters, m_arguments, m_answer, m_missing)                                     \
	m_result m_name m_parameters override {                                                                                                \
		const auto *m_record = m_find(p_##m_record);                                                                                       \
		FAIL_IF_V(!m_record, m_missing);                                                                                                   \
		return m_answer;                                                                                                                   \
	}
#define ANSWER_listen ANSWER_send
#define ANSWER_hold ANSWER_ask
#define SHAPE_CALL(m_route, ...) ANSWER_##m_route(shape, shapes.get, __VA_ARGS__)
#define SPACE_CALL(m_route, ...) ANSWER_##m_route(space, spaces.get, __VA_ARGS__)
#define AREA_CALL(m_route, ...) ANSWER_##m_route(area, areas.get, __VA_ARGS__)
#define AREA_OR_SPACE_CALL(m_route, ...) ANSWER_##m_route(area, _get_area_or_default, __VA_ARGS__)
#define BODY_CALL(m_route, ...) ANSWER_##m_route(body, bodies.get, __VA_ARGS__)
#define JOINT_CALL(m_route, ...) ANSWER_##m_route(joint, joints.get, __VA_ARGS__)
#define WAKING_BODY_CALL(...) BODY_CALL(__VA_ARGS__; body->wake_up())
#define SERVER_CALL(m_route, m_result, m_name, m_parameters, ...) m_result m_name m_parameters override;
#include "servers/physics_2d/physics_2d_calls.inc"
#undef ANSWER_send
#undef ANSWER_ask
#undef ANSWER_listen
#undef ANSWER_hold
};
