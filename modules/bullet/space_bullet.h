// A world of its own: the Bullet world, the objects in it, and what the bridge does around each step.
//
// Any thread may ask, and move what it has, while others come and go: `SpaceLock` keeps them apart.
//
// Bullet calls back twice in a step. Before it moves anything, objects tell scripts what happened in the last step. After it, areas
// find out who is in them, and bodies get their contacts. Scripts may free anything then, the space too: it ends after the step.
#pragma once

#include "core/base/main_first_mutex.h"
#include "core/containers/local_vector.h"
#include "modules/bullet/bullet_direct_space_state.h"
#include "modules/bullet/collision_object_bullet.h"

#include <BulletCollision/BroadphaseCollision/btDbvtBroadphase.h>
#include <BulletCollision/CollisionDispatch/btCollisionWorld.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpaPenetrationDepthSolver.h>
#include <BulletCollision/NarrowPhaseCollision/btPointCollector.h>
#include <BulletCollision/NarrowPhaseCollision/btVoronoiSimplexSolver.h>
#include <memory>

class AreaBullet;
class ConstraintBullet;
class RigidBodyBullet;
class SoftBodyBullet;
class TarvoCollisionDispatcher;
class btCollisionConfiguration;
class btConstraintSolver;
class btDefaultSoftBodySolver;
class btDiscreteDynamicsWorld;
class btGhostPairCallback;
class btPersistentManifold;
class btSoftRigidDynamicsWorld;
struct TarvoDeepPenetrationContactResultCallback;
struct btOverlapFilterCallback;
struct btSoftBodyWorldInfo;

class SpaceBullet : public RIDBullet {
public:
	// How deep swept shapes go into what stops them, in metres. With Bullet's own 0.04 small ones pass through thin walls; it finds the
	// place to a millimetre.
	static constexpr btScalar SWEEP_DEPTH = 0.002f;

	// The deepest penetration that a recovery found.
	struct RecoverResult {
		bool has_penetration = false;
		// Of the other object, towards the body.
		btVector3 normal{ 0, 0, 0 };
		btVector3 point{ 0, 0, 0 };
		// How far apart the shapes are: negative, since they overlap.
		btScalar penetration_distance = 1e20f;
		int other_shape_index = 0;
		const btCollisionObject *other_object = nullptr;
		int local_shape_index = 0;
	};

private:
	struct SteppedObject {
		CollisionObjectBullet *object;
		RID rid;
	};

	const MainFirstMutex mutex{};

	// In the order in which they are made; those that follow use those before them.
	mutable btGjkEpaPenetrationDepthSolver gjk_epa_solver;
	mutable btVoronoiSimplexSolver gjk_simplex_solver;
	std::unique_ptr<btCollisionConfiguration> collision_configuration;
	std::unique_ptr<TarvoCollisionDispatcher> dispatcher;
	std::unique_ptr<btDbvtBroadphase> broadphase;
	std::unique_ptr<btConstraintSolver> solver;
	std::unique_ptr<btDefaultSoftBodySolver> soft_body_solver;
	std::unique_ptr<btSoftBodyWorldInfo> soft_body_world_info;
	std::unique_ptr<btGhostPairCallback> ghost_pair_callback;
	std::unique_ptr<btOverlapFilterCallback> filter_callback;
	btDiscreteDynamicsWorld *dynamics_world = nullptr;
	// The same when it has soft bodies, else null.
	btSoftRigidDynamicsWorld *soft_world = nullptr;

	BulletPhysicsDirectSpaceState *direct_access;
	Vector3 gravity_direction = Vector3(0, -1, 0);
	real_t gravity_magnitude = 10;
	real_t linear_damp = 0;
	real_t angular_damp = 0;
	real_t delta_time = 0;

	LocalVector<AreaBullet *> areas;
	// Objects whose `takes_part_in_steps` says so: areas first, otherwise in the order of the Bullet world. Most static bodies have nothing
	// to say.
	LocalVector<SteppedObject> stepped_objects;
	bool stepped_objects_stale = false;
	// How many objects have left so far.
	uint64_t departure_count = 0;
	// And how many have come since the last step.
	int arrival_count = 0;
	uint64_t step_number = 1;
	bool stepping = false;
	bool is_gravity_added = false;

	// As many as may be collected, whether they are there or not.
	Vector<Vector3> debug_contacts;
	int debug_contact_count = 0;

	void create_empty_world(bool p_soft_world);
	void release_world();
	void apply_gravity_settings();
	// All bodies take over the gravity and damping that have changed.
	void _area_parameters_changed();

	void _update_stepped_objects();
	void _before_step();
	void _after_step();
	void _check_area_overlaps();
	void _check_overlaps_of(AreaBullet *p_area);
	bool _do_convex_overlap(const PlacedShapeBullet &p_a, const PlacedShapeBullet &p_b) const;
	bool _do_overlap(const AreaBullet *p_area, const RigidCollisionObjectBullet *p_other) const;
	void _report_contacts();
	void _report_contact(btPersistentManifold *p_manifold);

	void _add_object(CollisionObjectBullet *p_object);
	void _remove_object(CollisionObjectBullet *p_object);

	bool recover_from_penetration(RigidBodyBullet *p_body, const btTransform &p_body_position, btScalar p_scale, bool p_infinite_inertia,
			btVector3 &r_delta, RecoverResult *r_result = nullptr) const;
	int recover_from_penetration_ray(RigidBodyBullet *p_body, const btTransform &p_body_position, btScalar p_scale, bool p_infinite_inertia,
			int p_max_results, btVector3 &r_delta, PhysicsServer::SeparationResult *r_results) const;
	bool _do_rays_stop(
			RigidBodyBullet *p_body, const btTransform &p_body_position, const btVector3 &p_motion, bool p_infinite_inertia) const;

public:
	SpaceBullet();
	~SpaceBullet() override;

	// Open while scripts run in the middle of a step: they may wait for a thread that asks.
	const MainFirstMutex &get_lock() const { return mutex; }
	btDiscreteDynamicsWorld *get_dynamics_world() const { return dynamics_world; }
	btBroadphaseInterface *get_broadphase() const { return broadphase.get(); }
	BulletPhysicsDirectSpaceState *get_direct_state() const { return direct_access; }
	Vector3 get_gravity() const { return gravity_direction * gravity_magnitude; }
	real_t get_linear_damp() const { return linear_damp; }
	real_t get_angular_damp() const { return angular_damp; }
	// Seconds, of the last step.
	real_t get_delta_time() const { return delta_time; }
	uint64_t get_step_number() const { return step_number; }
	// By the server, from before a step until after it.
	void set_stepping(bool p_stepping) { stepping = p_stepping; }
	bool is_stepping() const { return stepping; }
	// While handlers run in a step, the forces on bodies hold its gravity.
	bool has_added_gravity() const { return is_gravity_added; }

	void step(real_t p_delta);

	void set_param(PhysicsServer::AreaParameter p_param, const Variant &p_value);
	Variant get_param(PhysicsServer::AreaParameter p_param) const;
	void set_param(PhysicsServer::SpaceParameter p_param, real_t p_value);
	real_t get_param(PhysicsServer::SpaceParameter p_param) const;

	// For the objects, when they come and go.
	void add_area(AreaBullet *p_area);
	void remove_area(AreaBullet *p_area);
	void add_rigid_body(RigidBodyBullet *p_body);
	void remove_rigid_body(RigidBodyBullet *p_body);
	void remove_rigid_body_constraints(RigidBodyBullet *p_body);
	void add_soft_body(SoftBodyBullet *p_body);
	void remove_soft_body(SoftBodyBullet *p_body);
	void add_constraint(ConstraintBullet *p_constraint, bool p_disable_collisions_between_linked_bodies);
	void remove_constraint(ConstraintBullet *p_constraint);
	void evict_all_objects();

	// For the objects, when something about them changes.
	void refresh_collision_filters(CollisionObjectBullet *p_object);
	void forget_contacts(CollisionObjectBullet *p_object);
	// Soft bodies remember how far it is to a shape, by its address.
	void forget_shape(btCollisionShape *p_shape);
	// What lies on an object sleeps until something wakes it.
	void wake_neighbours(CollisionObjectBullet *p_object);
	void steps_changed() { stepped_objects_stale = true; }

	// The distance between two convex shapes, below 0 when they overlap.
	btScalar measure_distance(const PlacedShapeBullet &p_convex, const PlacedShapeBullet &p_other, btPointCollector &r_result) const;
	// Where the first shape, a convex one, is deepest in the second.
	void find_deepest_contact(TarvoDeepPenetrationContactResultCallback &r_result) const;

	// Everything that a temporary object touches.
	void test_contacts(btCollisionObject *p_object, btCollisionWorld::ContactResultCallback &r_result) const;

	void set_debug_contacts(int p_max_contacts);
	const Vector<Vector3> &get_debug_contacts() const { return debug_contacts; }
	int get_debug_contact_count() const { return debug_contact_count; }

	bool test_body_motion(RigidBodyBullet *p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia,
			PhysicsServer::MotionResult *r_result, bool p_exclude_raycast_shapes);
	int test_ray_separation(RigidBodyBullet *p_body, const Transform &p_transform, bool p_infinite_inertia, Vector3 &r_recover_motion,
			PhysicsServer::SeparationResult *r_results, int p_max_results);
};

// Held while something in the space changes or is asked for. What is in none needs nothing.
class SpaceLock {
	const SpaceBullet *const space;

public:
	explicit SpaceLock(const SpaceBullet *p_space) : space(p_space) {
		if (space) {
			space->get_lock().lock();
		}
	}
	~SpaceLock() {
		if (space) {
			space->get_lock().unlock();
		}
	}
	SpaceLock(const SpaceLock &) = delete;
	SpaceLock &operator=(const SpaceLock &) = delete;
};

// The bridge's object behind a Bullet object; null for the temporary ones of queries.
inline CollisionObjectBullet *get_collision_object(const btCollisionObject *p_object) {
	return static_cast<CollisionObjectBullet *>(p_object->getUserPointer());
}
