// One simulated world: its objects, its broad phase, its settings, and the lists through which bodies and areas ask the step and
// the flush of queries for attention. Made and freed by `Physics2DServerSW`; used by the thread that runs the server.
//
// All queries and motion tests of a space collect candidates in the same two arrays, so they must not nest.
#pragma once

#include "core/containers/set.h"
#include "servers/physics_2d/area_2d_sw.h"
#include "servers/physics_2d/body_2d_sw.h"
#include "servers/physics_2d/broad_phase_2d_sw.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/physics_common/step_clock.h"

// Answers questions about a space between its steps.
class Physics2DDirectSpaceStateSW : public Physics2DDirectSpaceState {
	OBJECT_CLASS(Physics2DDirectSpaceStateSW, Physics2DDirectSpaceState)

	struct Filter;

	int _point_query(const Vector2 &p_point, ShapeResult *r_results, int p_result_max, const Filter &p_filter);

public:
	Space2DSW *space = nullptr;

	bool intersect_ray(const Vector2 &p_from, const Vector2 &p_to, RayResult &r_result, const Set<RID> &p_exclude,
			uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas) override;
	int intersect_point(const Vector2 &p_point, ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude,
			uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas, bool p_pick_point) override;
	int intersect_point_on_canvas(const Vector2 &p_point, ObjectID p_canvas_instance_id, ShapeResult *r_results, int p_result_max,
			const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas,
			bool p_pick_point) override;
	int intersect_shape(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin, ShapeResult *r_results,
			int p_result_max, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies,
			bool p_collide_with_areas) override;
	bool cast_motion(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin, real_t &r_closest_safe,
			real_t &r_closest_unsafe, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies,
			bool p_collide_with_areas) override;
	bool collide_shape(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin, Vector2 *r_results,
			int p_result_max, int &r_result_count, const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies,
			bool p_collide_with_areas) override;
	bool rest_info(const RID &p_shape, const Transform2D &p_xform, const Vector2 &p_motion, real_t p_margin, ShapeRestInfo *r_info,
			const Set<RID> &p_exclude, uint32_t p_collision_layer, bool p_collide_with_bodies, bool p_collide_with_areas) override;
};

// Keeps the deepest contact of several collision tests. The caller says what is tested before each.
struct RestContactData {
	const CollisionObject2DSW *tested_object = nullptr;
	int tested_shape = 0;
	// Of the caller's own shapes.
	int tested_local_shape = 0;
	// Of a one-way shape; (0, 0) lets all through.
	Vector2 one_way_dir;
	real_t one_way_depth = 0;
	real_t min_depth = 0;

	const CollisionObject2DSW *best_object = nullptr;
	int best_shape = 0;
	int best_local_shape = 0;
	// On the tested object, with the direction from the caller's point to it.
	Vector2 best_point;
	Vector2 best_normal;
	real_t best_depth = 0;
};

// A callback of the collision solver; the user data is a `RestContactData`.
void _rest_contact_callback(const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_userdata);

class Space2DSW : public RID_Data {
public:
	static constexpr int QUERY_RESULT_MAX = 2048;

private:
	struct CreationOrder {
		bool operator()(const CollisionObject2DSW *p_a, const CollisionObject2DSW *p_b) const { return p_a->get_self() < p_b->get_self(); }
	};

	RID self;
	BroadPhase2DSW *broadphase;
	Physics2DDirectSpaceStateSW *direct_state;
	Area2DSW *default_area = nullptr;
	Vector<Vector2> debug_contacts;
	int debug_contact_count = 0;

	static void *_pair_callback(CollisionObject2DSW *p_a, int p_subindex_a, CollisionObject2DSW *p_b, int p_subindex_b, void *p_self);
	static void _unpair_callback(
			CollisionObject2DSW *p_a, int p_subindex_a, CollisionObject2DSW *p_b, int p_subindex_b, void *p_data, void *p_self);

public:
	StepClock clock;

	// Awake bodies; the others are not stepped.
	SelfList<Body2DSW>::List active_bodies;
	SelfList<Body2DSW>::List inertia_pending_bodies;
	// To be reported by the next flush.
	SelfList<Body2DSW>::List state_query_bodies;
	SelfList<Area2DSW>::List monitor_query_areas;
	// Areas whose pairs the next step tests, whoever sleeps.
	SelfList<Area2DSW>::List moved_areas;

	Set<CollisionObject2DSW *, CreationOrder> objects;

	// What the broad phase found for the query that runs.
	CollisionObject2DSW *query_results[QUERY_RESULT_MAX];
	int query_subindices[QUERY_RESULT_MAX];

	real_t contact_recycle_radius = 1;
	real_t contact_max_separation = 1.5;
	real_t body_max_allowed_penetration = 0.3;
	// For the joints that have none of their own.
	real_t constraint_default_bias = 0.2;
	real_t test_motion_min_contact_depth = 0.005;
	real_t body_linear_velocity_sleep_threshold;
	real_t body_angular_velocity_sleep_threshold;
	real_t body_time_to_sleep;

	bool locked = false;

	// Of the last step.
	int island_count = 0;
	int active_objects = 0;
	// Pairs of shapes close enough to be tested.
	int collision_pairs = 0;

	Space2DSW();
	~Space2DSW() override;

	const RID &get_self() const { return self; }
	void set_self(const RID &p_self) { self = p_self; }
	BroadPhase2DSW *get_broadphase() const { return broadphase; }
	Physics2DDirectSpaceStateSW *get_direct_state() const { return direct_state; }
	Area2DSW *get_default_area() const { return default_area; }
	void set_default_area(Area2DSW *p_area) { default_area = p_area; }

	void add_object(CollisionObject2DSW *p_object);
	void remove_object(CollisionObject2DSW *p_object);

	void set_param(Physics2DServer::SpaceParameter p_param, real_t p_value);
	real_t get_param(Physics2DServer::SpaceParameter p_param) const;

	// Locked while it is stepped: queries and motion tests refuse then.
	void lock() { locked = true; }
	void unlock() { locked = false; }
	bool is_locked() const { return locked; }
	void begin_step();
	// Calls the receivers of bodies, then of areas. They may free this space; the server keeps its record until all have been called.
	void run_queries(const MainFirstMutex &p_lock);

	// Room for so many points; 0 ends the recording.
	void set_debug_contacts(int p_max) {
		debug_contacts.resize(p_max);
		debug_contact_count = MIN(debug_contact_count, debug_contacts.size());
	}
	bool is_debugging_contacts() const { return !debug_contacts.empty(); }
	void add_debug_contact(const Vector2 &p_point) {
		if (debug_contact_count < debug_contacts.size()) {
			debug_contacts.write[debug_contact_count++] = p_point;
		}
	}
	Vector<Vector2> get_debug_contacts() const { return debug_contacts; }
	int get_debug_contact_count() const { return debug_contact_count; }

	// Fills the front of the query arrays with the shapes in the rectangle that may stop the body.
	int cull_body_candidates(Body2DSW *p_body, const Rect2 &p_rect);

	// How far the body gets, and what it then touches. It moves nothing.
	bool test_body_motion(Body2DSW *p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia, real_t p_margin,
			Physics2DServer::MotionResult *r_result, bool p_exclude_raycast_shapes = true);
	// How the body's rays come out of what they reach into; returns the number of results.
	int test_body_ray_separation(Body2DSW *p_body, const Transform2D &p_transform, bool p_infinite_inertia, Vector2 &r_recover_motion,
			Physics2DServer::SeparationResult *r_results, int p_result_max, real_t p_margin);
};
