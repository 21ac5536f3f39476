// A world of its own: bodies and areas that can meet, the broad phase that finds out which do, and the pairs made of them.
//
// The server makes a space together with its default area and the static body on which joints with one body hang. It steps the space
// through `StepperSW`, then the callbacks run in `run_queries`.
#pragma once

#include "core/containers/set.h"
#include "core/containers/vector.h"
#include "servers/physics_3d/area_sw.h"
#include "servers/physics_3d/body_sw.h"
#include "servers/physics_3d/broad_phase_sw.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/physics_common/deletion_watch.h"
#include "servers/physics_common/step_clock.h"

// The queries of one space, which owns it.
class PhysicsDirectSpaceStateSW : public PhysicsDirectSpaceState {
	OBJECT_CLASS(PhysicsDirectSpaceStateSW, PhysicsDirectSpaceState);

public:
	SpaceSW *space = nullptr;

	int intersect_point(const Vector3 &p_point, ShapeResult *r_results, int p_result_max, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false) override;
	bool intersect_ray(const Vector3 &p_from, const Vector3 &p_to, RayResult &r_result, const Set<RID> &p_exclude = Set<RID>(),
			uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true, bool p_collide_with_areas = false,
			bool p_pick_ray = false) override;
	int intersect_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeResult *r_results, int p_result_max,
			const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true,
			bool p_collide_with_areas = false) override;
	bool cast_motion(const RID &p_shape, const Transform &p_transform, const Vector3 &p_motion, real_t p_margin, real_t &r_closest_safe,
			real_t &r_closest_unsafe, const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF,
			bool p_collide_with_bodies = true, bool p_collide_with_areas = false, ShapeRestInfo *r_rest_info = nullptr) override;
	bool collide_shape(const RID &p_shape, const Transform &p_transform, real_t p_margin, Vector3 *r_results, int p_result_max,
			int &r_result_count, const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF,
			bool p_collide_with_bodies = true, bool p_collide_with_areas = false) override;
	bool rest_info(const RID &p_shape, const Transform &p_transform, real_t p_margin, ShapeRestInfo *r_rest_info,
			const Set<RID> &p_exclude = Set<RID>(), uint32_t p_collision_mask = 0xFFFFFFFF, bool p_collide_with_bodies = true,
			bool p_collide_with_areas = false) override;
	Vector3 get_closest_point_to_object_volume(const RID &p_object, const Vector3 &p_point) const override;
};

class SpaceSW : public RID_Data, public CreationOrdered {
	friend class PhysicsDirectSpaceStateSW;
	friend struct SpaceQuerySW;

public:
	using ObjectSet = Set<CollisionObjectSW *, CreationOrder>;

private:
	static constexpr int INTERSECTION_QUERY_MAX = 2048;

	// Memory of the pairs.
	struct PairPools;

	PhysicsDirectSpaceStateSW *direct_access;
	RID self;
	BroadPhaseSW *broadphase;
	PairPools *pair_pools;

	SelfList<BodySW>::List active_list;
	SelfList<BodySW>::List state_query_bodies;
	SelfList<AreaSW>::List monitor_query_list;
	SelfList<AreaSW>::List moved_areas;
	ObjectSet objects;
	AreaSW *default_area = nullptr;
	RID static_global_body;

	real_t contact_recycle_radius = 0.01;
	real_t contact_max_separation = 0.05;
	real_t contact_max_allowed_penetration = 0.01;
	real_t body_linear_velocity_sleep_threshold;
	real_t body_angular_velocity_sleep_threshold;
	real_t body_time_to_sleep;
	real_t body_angular_velocity_damp_ratio = 10;
	real_t constraint_default_bias = 0.01;
	real_t test_motion_min_contact_depth = 0.00001;

	bool locked = false;
	int island_count = 0;
	int active_objects = 0;
	int collision_pairs = 0;

	// Empty while nobody draws them.
	Vector<Vector3> debug_contacts;
	int debug_contact_count = 0;

	// What the last cull for a query found; good until the next one.
	CollisionObjectSW *query_results[INTERSECTION_QUERY_MAX];
	int query_subindices[INTERSECTION_QUERY_MAX];

	DeletionWatch deletion_watch;

	static void *on_broad_phase_pair(
			CollisionObjectSW *p_object_a, int p_subindex_a, CollisionObjectSW *p_object_b, int p_subindex_b, void *p_userdata);
	static void on_broad_phase_unpair(CollisionObjectSW *p_object_a, int p_subindex_a, CollisionObjectSW *p_object_b, int p_subindex_b,
			void *p_data, void *p_userdata);

	// Leaves the shapes of other bodies that the body can touch in the buffers above and returns how many there are.
	int collect_candidates_for_body(const BodySW *p_body, const AABB &p_aabb);

	real_t *_get_param_member(PhysicsServer::SpaceParameter p_param);

public:
	StepClock clock;

	SpaceSW();
	~SpaceSW() override;

	void set_self(const RID &p_self) { self = p_self; }
	RID get_self() const { return self; }
	void set_default_area(AreaSW *p_area) { default_area = p_area; }
	AreaSW *get_default_area() const { return default_area; }
	void set_static_global_body(const RID &p_body) { static_global_body = p_body; }
	RID get_static_global_body() const { return static_global_body; }
	BroadPhaseSW *get_broadphase() const { return broadphase; }
	PhysicsDirectSpaceStateSW *get_direct_state() const { return direct_access; }

	// For the objects themselves, when they come and go.
	void add_object(CollisionObjectSW *p_object);
	void remove_object(CollisionObjectSW *p_object);
	const ObjectSet &get_objects() const { return objects; }

	// Lists are walked newest first. Awake bodies:
	void add_to_active_list(SelfList<BodySW> *p_body) { active_list.add(p_body); }
	void remove_from_active_list(SelfList<BodySW> *p_body) { active_list.remove(p_body); }
	const SelfList<BodySW>::List &get_active_body_list() const { return active_list; }
	// Bodies whose callback is due:
	void add_to_state_query_list(SelfList<BodySW> *p_body) { state_query_bodies.add(p_body); }
	void remove_from_state_query_list(SelfList<BodySW> *p_body) { state_query_bodies.remove(p_body); }
	// Areas with news:
	void add_to_monitor_query_list(SelfList<AreaSW> *p_area) { monitor_query_list.add(p_area); }
	void remove_from_monitor_query_list(SelfList<AreaSW> *p_area) { monitor_query_list.remove(p_area); }
	// Areas whose pairs the next step looks at:
	void add_to_moved_area_list(SelfList<AreaSW> *p_area) { moved_areas.add(p_area); }
	void remove_from_moved_area_list(SelfList<AreaSW> *p_area) { moved_areas.remove(p_area); }
	SelfList<AreaSW>::List &get_moved_area_list() { return moved_areas; }

	void set_param(PhysicsServer::SpaceParameter p_param, real_t p_value);
	real_t get_param(PhysicsServer::SpaceParameter p_param) const;
	real_t get_contact_recycle_radius() const { return contact_recycle_radius; }
	real_t get_contact_max_separation() const { return contact_max_separation; }
	real_t get_contact_max_allowed_penetration() const { return contact_max_allowed_penetration; }
	real_t get_body_linear_velocity_sleep_threshold() const { return body_linear_velocity_sleep_threshold; }
	real_t get_body_angular_velocity_sleep_threshold() const { return body_angular_velocity_sleep_threshold; }
	real_t get_body_time_to_sleep() const { return body_time_to_sleep; }
	real_t get_test_motion_min_contact_depth() const { return test_motion_min_contact_depth; }

	// For the step. Rays, points and motions can't be tested while the space is locked.
	void lock() { locked = true; }
	void unlock() { locked = false; }
	bool is_locked() const { return locked; }
	void prepare_step() { debug_contact_count = 0; }
	void update_broad_phase() { broadphase->update(); }
	void set_island_count(int p_count) { island_count = p_count; }
	int get_island_count() const { return island_count; }
	void set_active_objects(int p_count) { active_objects = p_count; }
	int get_active_objects() const { return active_objects; }
	int get_collision_pairs() const { return collision_pairs; }

	// Runs the callbacks of the last step: the bodies', then the areas'. They may free anything, this space too.
	void run_queries();

	// Points of contact of the last step, at most so many. 0 collects none.
	void set_debug_contacts(int p_max_contacts);
	bool is_debugging_contacts() const { return !debug_contacts.empty(); }
	void add_debug_contact(const Vector3 &p_point);
	const Vector<Vector3> &get_debug_contacts() const { return debug_contacts; }
	int get_debug_contact_count() const { return debug_contact_count; }

	// How far the body can go from a transform before it touches another, after it was freed from what it overlaps there. The result may
	// be null. Bodies that could be pushed are in the way, too, whatever the inertia.
	bool body_test_motion(BodySW *p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia, real_t p_margin,
			PhysicsServer::MotionResult *r_result, bool p_exclude_raycast_shapes);
	// How far the body's rays push it out of what they touch. Returns how many results were written.
	int body_test_ray_separation(BodySW *p_body, const Transform &p_transform, bool p_infinite_inertia, Vector3 &r_recover_motion,
			PhysicsServer::SeparationResult *r_results, int p_result_max, real_t p_margin);
};
