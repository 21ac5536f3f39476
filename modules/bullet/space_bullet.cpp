/*
 * Runs a Bullet world for the bridge: builds it, lets objects in and out, steps it, and works out
 * which areas and bodies overlap or touch. `step` makes Bullet do one tick, which calls back
 * twice. In `_before_step` objects deliver what the last step found, and in `_after_step` overlaps
 * and contacts are gathered for the next delivery. Both walk `stepped_objects`, a list that is
 * made again from the Bullet world once arrivals or departures have marked it stale. Adding,
 * removing and stepping hold `SpaceLock`.
 */
#include "modules/bullet/space_bullet.h"

#include "core/engine/main_loop.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "modules/bullet/area_bullet.h"
#include "modules/bullet/bullet_physics_server.h"
#include "modules/bullet/collision_configuration_bullet.h"
#include "modules/bullet/constraint_bullet.h"
#include "modules/bullet/result_callbacks_bullet.h"
#include "modules/bullet/rigid_body_bullet.h"
#include "modules/bullet/soft_body_bullet.h"
#include "servers/physics_common/floor_seams.h"

#include <BulletCollision/CollisionDispatch/btGhostObject.h>
#include <BulletCollision/CollisionDispatch/btInternalEdgeUtility.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkEpa2.h>
#include <BulletCollision/NarrowPhaseCollision/btGjkPairDetector.h>
#include <BulletSoftBody/btDefaultSoftBodySolver.h>
#include <BulletSoftBody/btSoftRigidDynamicsWorld.h>
#include <btBulletDynamicsCommon.h>

// The world. These three are Bullet's own hooks, the same for all spaces.

static btScalar _combine_friction(const btCollisionObject *p_a, const btCollisionObject *p_b) {
	// The smaller value wins: 0.2 on 0.8 gives 0.2. A negative friction is smaller than a positive
	// one and counts by its size: -1 on 0.5 gives 1.
	return btFabs(btMin(p_a->getFriction(), p_b->getFriction()));
}

static btScalar _combine_restitution(const btCollisionObject *p_a, const btCollisionObject *p_b) {
	// The sum is cut to the range 0 to 1: 0.7 and 0.6 give 1, not 1.3. A negative value takes away
	// from the other: -0.5 and 0.5 give 0.
	return btClamped(p_a->getRestitution() + p_b->getRestitution(), btScalar(0), btScalar(1));
}

// Whether a body may be about to stumble over the side of the next piece of its floor. The normal leads from the point on that to the body.
static bool _is_seam(const btCollisionObjectWrapper *p_body, const btCollisionObjectWrapper *p_piece, const btVector3 &p_point,
		const btVector3 &p_normal, btScalar p_distance) {
	// As far as bodies sink into their floor. What they meet at less than 60 degrees may bear another part of them: it is let in no deeper
	// than nobody sees.
	constexpr btScalar MAX_DEPTH = 0.02f, MAX_SLOPE_DEPTH = 0.005f;
	const btCollisionObject *object = p_body->getCollisionObject();
	// These checks also make the casts below valid: the body must be a `RigidBodyBullet`, and the
	// piece must have a convex shape.
	if (object->getUserIndex() != CollisionObjectBullet::TYPE_RIGID_BODY || object->isStaticOrKinematicObject() ||
			!p_piece->getCollisionObject()->isStaticOrKinematicObject() || !p_piece->getCollisionShape()->isConvex()) {
		return false;
	}
	const RigidBodyBullet *body = static_cast<const RigidBodyBullet *>(get_collision_object(object));
	const btVector3 &up = body->get_support_normal();
	// The dot product is the cosine of the angle between the two normals. One at 45 degrees to the
	// support gives 0.71 and allows 0.005, an upright side gives 0 and allows 0.02.
	const btScalar max_depth = up.dot(p_normal) > btScalar(0.5) ? MAX_SLOPE_DEPTH : MAX_DEPTH;
	// A contact whose normal agrees with the support is the floor itself and must go on bearing
	// the body. The distance is negative in an overlap, so -0.03 at an upright side is below -0.02
	// and stays a real contact.
	if (up.isZero() || is_same_surface(up, p_normal) || p_distance < -max_depth || !body->is_on_floor(p_point)) {
		return false;
	}
	// The piece's furthest point along the support must lie on the floor as well. A step or a wall
	// also has its foot at the floor, but its top rises above it. Multiplying the vector by the
	// basis from the left turns the world's direction into the piece's own.
	const btTransform &transform = p_piece->getWorldTransform();
	const btConvexShape *shape = static_cast<const btConvexShape *>(p_piece->getCollisionShape());
	return body->is_on_floor(transform * shape->localGetSupportingVertex(up * transform.getBasis()));
}

// Bodies would stumble over the edges between triangles, and between the pieces of a floor.
static bool _on_contact_added(btManifoldPoint &r_point, const btCollisionObjectWrapper *p_a, int, int, const btCollisionObjectWrapper *p_b,
		int p_part_id_b, int p_index_b) {
	// Bullet's helper looks for the triangle mesh in the root shape of the object. In a compound
	// the root isn't the mesh, so the helper can't be used there.
	if (!p_b->getCollisionObject()->getCollisionShape()->isCompound()) {
		btAdjustInternalEdgeContacts(r_point, p_b, p_a, p_part_id_b, p_index_b);
	}
	const btVector3 &normal = r_point.m_normalWorldOnB;
	// Either object may be the body. The normal leads from B to A, so it is turned round when B is
	// the body, and the point is taken on the piece in both cases.
	if (_is_seam(p_a, p_b, r_point.getPositionWorldOnB(), normal, r_point.getDistance()) ||
			_is_seam(p_b, p_a, r_point.getPositionWorldOnA(), -normal, r_point.getDistance())) {
		r_point.m_contactPointFlags |= TarvoCollisionDispatcher::CONTACT_FLAG_SEAM;
	}
	return true;
}

SpaceBullet::SpaceBullet() : direct_access(memnew(BulletPhysicsDirectSpaceState(this))) {
	gjk_simplex_solver.setEqualVertexThreshold(0.0001f);
	// The setting is read once for a space. Changing it later affects only spaces made after that.
	create_empty_world(global_def("physics/3d/active_soft_world", true));
}

SpaceBullet::~SpaceBullet() {
	memdelete(direct_access);
	release_world();
}

void SpaceBullet::create_empty_world(bool p_soft_world) {
	// Only a soft world gets `soft_world` and `soft_body_world_info`. Elsewhere they are tested
	// for null to tell the two kinds of space apart.
	if (p_soft_world) {
		collision_configuration = std::make_unique<TarvoSoftCollisionConfiguration>();
	} else {
		collision_configuration = std::make_unique<TarvoCollisionConfiguration>();
	}
	dispatcher = std::make_unique<TarvoCollisionDispatcher>(collision_configuration.get());
	broadphase = std::make_unique<btDbvtBroadphase>();
	solver = std::make_unique<btSequentialImpulseConstraintSolver>();
	if (p_soft_world) {
		soft_body_solver = std::make_unique<btDefaultSoftBodySolver>();
		soft_world = new btSoftRigidDynamicsWorld(
				dispatcher.get(), broadphase.get(), solver.get(), collision_configuration.get(), soft_body_solver.get());
		dynamics_world = soft_world;
		soft_body_world_info = std::make_unique<btSoftBodyWorldInfo>();
		soft_body_world_info->m_broadphase = broadphase.get();
		soft_body_world_info->m_dispatcher = dispatcher.get();
		// Gives the distance cache its table of cells, which has to be there before a soft body
		// looks anything up.
		soft_body_world_info->m_sparsesdf.Initialize();
	} else {
		dynamics_world = new btDiscreteDynamicsWorld(dispatcher.get(), broadphase.get(), solver.get(), collision_configuration.get());
	}

	// Bullet keeps these hooks in globals. The initialiser of a static runs once, even when
	// several threads make spaces.
	[[maybe_unused]] static const bool has_hooks = [] {
		gCalculateCombinedFrictionCallback = _combine_friction;
		gCalculateCombinedRestitutionCallback = _combine_restitution;
		gContactAddedCallback = _on_contact_added;
		return true;
	}();
	dynamics_world->setWorldUserInfo(this);
	dynamics_world->getDispatchInfo().m_enableSatConvex = true;
	// With one alone, what is stacked creeps aside until it falls.
	dynamics_world->getSolverInfo().m_solverMode |= SOLVER_USE_2_FRICTION_DIRECTIONS;
	// `setInternalTickCallback` also overwrites the world's user info, so `this` must be passed
	// again both times, or the callbacks would find null there. The last argument chooses between
	// before the tick and after it.
	dynamics_world->setInternalTickCallback(
			[](btDynamicsWorld *p_world, btScalar) { static_cast<SpaceBullet *>(p_world->getWorldUserInfo())->_before_step(); }, this,
			true);
	dynamics_world->setInternalTickCallback(
			[](btDynamicsWorld *p_world, btScalar) { static_cast<SpaceBullet *>(p_world->getWorldUserInfo())->_after_step(); }, this,
			false);

	// Without this callback Bullet's ghost objects wouldn't learn of their pairs, and
	// `_check_overlaps_of` would find their lists empty.
	ghost_pair_callback = std::make_unique<btGhostPairCallback>();
	filter_callback = std::make_unique<TarvoFilterCallback>();
	btOverlappingPairCache *pairs = broadphase->getOverlappingPairCache();
	pairs->setInternalGhostPairCallback(ghost_pair_callback.get());
	pairs->setOverlapFilterCallback(filter_callback.get());
	apply_gravity_settings();
}

void SpaceBullet::release_world() {
	btOverlappingPairCache *pairs = broadphase->getOverlappingPairCache();
	// Both callbacks are declared after the broadphase and so end before it. The pair cache must
	// not point to them by then.
	pairs->setInternalGhostPairCallback(nullptr);
	pairs->setOverlapFilterCallback(nullptr);
	// The world must go before the parts it was built from, as its destructor still uses the
	// broadphase and the dispatcher for objects left in it. Those parts are members and end only
	// after the destructor's body.
	delete dynamics_world;
	dynamics_world = nullptr;
	soft_world = nullptr;
}

// Bodies have their own gravity, soft bodies take the world's.
void SpaceBullet::apply_gravity_settings() {
	dynamics_world->setGravity(btVector3(0, 0, 0));
	if (soft_body_world_info) {
		soft_body_world_info->m_gravity = to_bullet(get_gravity());
	}
}

// Parameters.

void SpaceBullet::set_param(PhysicsServer::AreaParameter p_param, const Variant &p_value) {
	// Strength and direction are kept apart and multiplied in `get_gravity`: 9.8 with (0, -1, 0)
	// gives (0, -9.8, 0). The direction isn't normalised, so one of length 2 doubles the pull.
	switch (p_param) {
		case PhysicsServer::AREA_PARAM_GRAVITY:
			gravity_magnitude = p_value;
			apply_gravity_settings();
			break;
		case PhysicsServer::AREA_PARAM_GRAVITY_VECTOR:
			gravity_direction = p_value;
			apply_gravity_settings();
			break;
		case PhysicsServer::AREA_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
		case PhysicsServer::AREA_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
		// Taken without a warning but not stored: `get_param` answers false or 0 for these,
		// whatever was set.
		case PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT:
		case PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE:
		case PhysicsServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION:
		case PhysicsServer::AREA_PARAM_PRIORITY: break;
		default: PRINT_WARNING("This set parameter (" + itos(p_param) + ") is ignored, the SpaceBullet doesn't support it.");
	}
	_area_parameters_changed();
}

void SpaceBullet::_area_parameters_changed() {
	const btCollisionObjectArray &objects = dynamics_world->getCollisionObjectArray();
	for (int i = 0; i < objects.size(); ++i) {
		// Soft bodies need no word here, since they read their gravity from
		// `soft_body_world_info`.
		if (objects[i]->getUserIndex() == CollisionObjectBullet::TYPE_RIGID_BODY) {
			static_cast<RigidBodyBullet *>(get_collision_object(objects[i]))->area_overrides_changed();
		}
	}
}

Variant SpaceBullet::get_param(PhysicsServer::AreaParameter p_param) const {
	switch (p_param) {
		case PhysicsServer::AREA_PARAM_GRAVITY: return gravity_magnitude;
		case PhysicsServer::AREA_PARAM_GRAVITY_VECTOR: return gravity_direction;
		case PhysicsServer::AREA_PARAM_LINEAR_DAMP: return linear_damp;
		case PhysicsServer::AREA_PARAM_ANGULAR_DAMP: return angular_damp;
		case PhysicsServer::AREA_PARAM_GRAVITY_IS_POINT: return false;
		case PhysicsServer::AREA_PARAM_GRAVITY_DISTANCE_SCALE:
		case PhysicsServer::AREA_PARAM_GRAVITY_POINT_ATTENUATION:
		case PhysicsServer::AREA_PARAM_PRIORITY: return 0;
		default:
			PRINT_WARNING("This get parameter (" + itos(p_param) + ") is ignored, the SpaceBullet doesn't support it.");
			return Variant();
	}
}

void SpaceBullet::set_param(PhysicsServer::SpaceParameter p_param, real_t) {
	PRINT_WARNING("This set parameter (" + itos(p_param) + ") is ignored, the SpaceBullet doesn't support it.");
}

real_t SpaceBullet::get_param(PhysicsServer::SpaceParameter p_param) const {
	PRINT_WARNING("The SpaceBullet  doesn't support this get parameter (" + itos(p_param) + "), 0 is returned.");
	return 0;
}

void SpaceBullet::set_debug_contacts(int p_max_contacts) {
	debug_contacts.clear();
	FAIL_IF(p_max_contacts < 0);
	// The size is the limit, and `debug_contact_count` says how many entries hold something. With
	// 0 nothing is collected, for `_report_contact` writes only while the count is below the size.
	debug_contacts.resize(p_max_contacts);
	debug_contact_count = 0;
}

// Objects.

void SpaceBullet::_add_object(CollisionObjectBullet *p_object) {
	const SpaceLock lock(this);
	btCollisionObject *object = p_object->get_bt_collision_object();
	// Scripts add most things first and place them afterwards, and until then all lie on each other. Where there are many, their pairs wait
	// for the step; few are told to areas in the order in which they came.
	constexpr int MANY = 64;
	// The 65th arrival since the last step puts off the search for pairs. `step` switches that off
	// again and counts from 0.
	if (++arrival_count > MANY) {
		broadphase->m_deferedcollide = true;
	}
	// Only rigid bodies that move are added as such, for Bullet lists them among those that it moves.
	if (p_object->get_type() == CollisionObjectBullet::TYPE_RIGID_BODY && !p_object->is_static_object()) {
		dynamics_world->addRigidBody(
				static_cast<btRigidBody *>(object), int(p_object->get_collision_layer()), int(p_object->get_collision_mask()));
	} else {
		dynamics_world->addCollisionObject(object, int(p_object->get_collision_layer()), int(p_object->get_collision_mask()));
	}
	p_object->note_change();
	stepped_objects_stale = true;
}

void SpaceBullet::_remove_object(CollisionObjectBullet *p_object) {
	const SpaceLock lock(this);
	// Must come before the removal, which takes away the broadphase box by which the neighbours
	// are found.
	wake_neighbours(p_object);
	// Bullet's dynamics world recognises rigid bodies here and takes them off its list of moving
	// ones, too, so one call serves both ways of adding.
	dynamics_world->removeCollisionObject(p_object->get_bt_collision_object());
	stepped_objects_stale = true;
	// Tells a running `_before_step` that its pointers may no longer be good.
	++departure_count;
}

void SpaceBullet::add_area(AreaBullet *p_area) {
	areas.push_back(p_area);
	_add_object(p_area);
}

void SpaceBullet::remove_area(AreaBullet *p_area) {
	areas.erase(p_area);
	_remove_object(p_area);
}

void SpaceBullet::add_rigid_body(RigidBodyBullet *p_body) {
	_add_object(p_body);
	// Must follow `_add_object`: `addRigidBody` may give a body the gravity of the Bullet world,
	// which is kept at zero here, and would undo what was set before.
	p_body->reload_space_override_modificator();
}

void SpaceBullet::remove_rigid_body(RigidBodyBullet *p_body) { _remove_object(p_body); }

void SpaceBullet::remove_rigid_body_constraints(RigidBodyBullet *p_body) {
	if (p_body->get_constraints().empty()) {
		return;
	}
	PRINT_ERROR("A body connected to joints was removed.");
	// Relies on each removal shortening the body's own list of joints; otherwise this would never
	// end.
	while (!p_body->get_constraints().empty()) {
		remove_constraint(p_body->get_constraints()[0]);
	}
}

void SpaceBullet::add_soft_body(SoftBodyBullet *p_body) {
	if (!soft_world) {
		PRINT_ERROR("This soft body can't be added to non soft world");
		return;
	}
	btSoftBody *soft_body = p_body->get_bt_soft_body();
	if (soft_body) {
		const SpaceLock lock(this);
		// The body reads gravity and cached distances from this record, so it is set before the
		// body enters and cleared only once it has left. `stepped_objects` can stay as it is,
		// since soft bodies take no part in steps.
		soft_body->m_worldInfo = soft_body_world_info.get();
		soft_world->addSoftBody(soft_body, int(p_body->get_collision_layer()), int(p_body->get_collision_mask()));
	}
}

void SpaceBullet::remove_soft_body(SoftBodyBullet *p_body) {
	btSoftBody *soft_body = p_body->get_bt_soft_body();
	if (soft_world && soft_body) {
		const SpaceLock lock(this);
		wake_neighbours(p_body);
		soft_world->removeSoftBody(soft_body);
		soft_body->m_worldInfo = nullptr;
		++departure_count;
	}
}

void SpaceBullet::add_constraint(ConstraintBullet *p_constraint, bool p_disable_collisions_between_linked_bodies) {
	const SpaceLock lock(this);
	p_constraint->set_space(this);
	dynamics_world->addConstraint(p_constraint->get_bt_constraint(), p_disable_collisions_between_linked_bodies);
}

void SpaceBullet::remove_constraint(ConstraintBullet *p_constraint) {
	const SpaceLock lock(this);
	dynamics_world->removeConstraint(p_constraint->get_bt_constraint());
	p_constraint->set_space(nullptr);
}

void SpaceBullet::evict_all_objects() {
	const SpaceLock lock(this);
	const btCollisionObjectArray &objects = dynamics_world->getCollisionObjectArray();
	// `objects` is the live array, so the loop ends only if `set_space(nullptr)` takes the object
	// out of the Bullet world.
	while (objects.size() > 0) {
		get_collision_object(objects[objects.size() - 1])->set_space(nullptr);
	}
}

void SpaceBullet::refresh_collision_filters(CollisionObjectBullet *p_object) {
	// What rested on the object may now have to fall through it, and would go on sleeping in the
	// air.
	wake_neighbours(p_object);
	btBroadphaseProxy *proxy = p_object->get_bt_collision_object()->getBroadphaseHandle();
	if (proxy) {
		proxy->m_collisionFilterGroup = int(p_object->get_collision_layer());
		proxy->m_collisionFilterMask = int(p_object->get_collision_mask());
		// Pairs are filtered when they are made, so new bits alone would leave the old pairs
		// standing. Bullet destroys the proxy here and makes another with the group and mask read
		// from the old one, hence the two writes before.
		dynamics_world->refreshBroadphaseProxy(p_object->get_bt_collision_object());
	}
	p_object->note_change();
}

void SpaceBullet::forget_contacts(CollisionObjectBullet *p_object) {
	btBroadphaseProxy *proxy = p_object->get_bt_collision_object()->getBroadphaseHandle();
	if (proxy) {
		// Drops the collision algorithms of the object's pairs, and the contact points with them,
		// but keeps the pairs. The next step makes new ones.
		broadphase->getOverlappingPairCache()->cleanProxyFromPairs(proxy, dispatcher.get());
	}
}

void SpaceBullet::forget_shape(btCollisionShape *p_shape) {
	// Another shape made later at the same address would be answered with the old distances.
	// Removing goes through the whole table, which is spared while nothing is cached.
	if (soft_body_world_info && soft_body_world_info->m_sparsesdf.ncells > 0) {
		soft_body_world_info->m_sparsesdf.RemoveReferences(p_shape);
	}
}

void SpaceBullet::wake_neighbours(CollisionObjectBullet *p_object) {
	struct Waker : public btBroadphaseAabbCallback {
		const btBroadphaseProxy *origin;

		bool process(const btBroadphaseProxy *p_proxy) override {
			if (p_proxy != origin) {
				// Without being forced, `activate` leaves static and kinematic objects alone, so
				// they needn't be sorted out here.
				static_cast<const btCollisionObject *>(p_proxy->m_clientObject)->activate();
			}
			return true;
		}
	};
	Waker waker;
	waker.origin = p_object->get_bt_collision_object()->getBroadphaseHandle();
	// An object outside the world has no proxy and thus no neighbours to find. Areas bear nothing,
	// so nothing rests on them. The test goes by boxes and may also wake what is merely close.
	if (waker.origin && p_object->get_type() != CollisionObjectBullet::TYPE_AREA) {
		broadphase->aabbTest(waker.origin->m_aabbMin, waker.origin->m_aabbMax, waker);
	}
}

// The step.

void SpaceBullet::step(real_t p_delta) {
	delta_time = p_delta;
	// Nothing happens in a step without length.
	if (!(p_delta > 0) || !std::isfinite(p_delta)) {
		// The negated comparison catches NaN as well, for which `p_delta <= 0` would be false.
		return;
	}
	const SpaceLock lock(this);
	// With 0 substeps Bullet takes the whole time as a single tick: 0.1 seconds are one tick of
	// 0.1, not six of 1/60. Thus the two callbacks run once in a step.
	dynamics_world->stepSimulation(p_delta, 0, 0);
	broadphase->m_deferedcollide = false;
	arrival_count = 0;
}

void SpaceBullet::_update_stepped_objects() {
	if (!stepped_objects_stale) {
		return;
	}
	stepped_objects_stale = false;
	stepped_objects.clear();
	const btCollisionObjectArray &objects = dynamics_world->getCollisionObjectArray();
	for (int i = 0; i < objects.size(); ++i) {
		CollisionObjectBullet *object = get_collision_object(objects[i]);
		if (object->takes_part_in_steps()) {
			// The RID is kept beside the pointer because it can still be looked up when the object
			// is gone.
			stepped_objects.push_back({ object, object->get_self() });
		}
	}
	std::stable_partition(stepped_objects.begin(), stepped_objects.end(),
			[](const SteppedObject &p_stepped) { return p_stepped.object->get_type() == CollisionObjectBullet::TYPE_AREA; });
}

void SpaceBullet::_before_step() {
	// Bullet adds gravity to the forces just before it calls this, so handlers find it in there.
	is_gravity_added = true;
	_update_stepped_objects();
	const uint64_t departures_before = departure_count;
	const BulletPhysicsServer *server = get_server();
	// From the back, so that areas come last. Their handlers may move a piece of the world, and a body on it that then heard where it was
	// would go back there.
	for (uint32_t i = stepped_objects.size(); i-- > 0;) {
		CollisionObjectBullet *object = stepped_objects[i].object;
		// As long as nothing has left, the pointers are good and no lookup is needed. After a
		// departure, even of an unrelated object, each one left is looked up by its RID: it may be
		// freed, which gives null, or be in another space. Arrivals only mark the list stale, so
		// it doesn't change under this loop.
		if (departure_count != departures_before) {
			object = server->get_collision_object(stepped_objects[i].rid);
			if (!object || object->get_space() != this) {
				continue;
			}
		}
		object->deliver_step_events();
	}
	if (MainLoop *main_loop = OS::get_singleton()->get_main_loop()) {
		// Other threads can get at the space during this call. Bullet looks for collisions only
		// after this callback, so what is placed here already counts in this step.
		const MainFirstMutex::Pause pause(mutex);
		main_loop->place_newcomers();
	}
	if (soft_world) {
		// The solver took its list of soft bodies before the step, and they may be gone.
		soft_body_solver->optimize(soft_world->getSoftBodyArray());
	}
}

void SpaceBullet::_after_step() {
	is_gravity_added = false;
	// Handlers may have added or freed objects since the list was last made. The loops below use
	// its pointers without a lookup.
	_update_stepped_objects();
	for (uint32_t i = stepped_objects.size(); i-- > 0;) {
		stepped_objects[i].object->begin_step_checks();
	}
	// Overlaps and contacts have to be gathered between the two loops, so that objects have begun
	// their checks before and end them with everything at hand.
	_check_area_overlaps();
	_report_contacts();
	++step_number;
	for (uint32_t i = stepped_objects.size(); i-- > 0;) {
		stepped_objects[i].object->end_step_checks();
	}
}

// Areas.

btScalar SpaceBullet::measure_distance(
		const PlacedShapeBullet &p_convex, const PlacedShapeBullet &p_other, btPointCollector &r_result) const {
	// Both solvers keep state while they work and are shared by all measurements in this space, so
	// two must not run at the same time.
	btGjkPairDetector detector(static_cast<const btConvexShape *>(p_convex.shape), static_cast<const btConvexShape *>(p_other.shape),
			&gjk_simplex_solver, &gjk_epa_solver);
	btGjkPairDetector::ClosestPointInput input;
	input.m_transformA = p_convex.transform;
	input.m_transformB = p_other.transform;
	detector.getClosestPoints(input, r_result, nullptr);
	// A fresh collector starts with a huge distance. If the detector reports no point, the shapes
	// count as far apart.
	return r_result.m_distance;
}

void SpaceBullet::find_deepest_contact(TarvoDeepPenetrationContactResultCallback &r_result) const {
	// The flag belongs to the dispatcher that steps use as well, so nothing between here and its
	// reset may return early.
	dispatcher->m_isQuery = true;
	btCollisionAlgorithm *algorithm =
			dispatcher->findAlgorithm(r_result.getBody0Wrap(), r_result.getBody1Wrap(), nullptr, BT_CONTACT_POINT_ALGORITHMS);
	if (algorithm) {
		algorithm->processCollision(r_result.getBody0Wrap(), r_result.getBody1Wrap(), dynamics_world->getDispatchInfo(), &r_result);
		// The algorithm was built in memory of the dispatcher, so it is destroyed by hand and its
		// memory given back there. `delete` would be wrong.
		algorithm->~btCollisionAlgorithm();
		dispatcher->freeCollisionAlgorithm(algorithm);
	}
	dispatcher->m_isQuery = false;
}

void SpaceBullet::test_contacts(btCollisionObject *p_object, btCollisionWorld::ContactResultCallback &r_result) const {
	dispatcher->m_isQuery = true;
	dynamics_world->contactTest(p_object, r_result);
	dispatcher->m_isQuery = false;
}

// How deep shapes lie in each other takes most of the time, and nobody needs it here. The quick test counts only when it finds an overlap:
// now and then it misses one.
bool SpaceBullet::_do_convex_overlap(const PlacedShapeBullet &p_a, const PlacedShapeBullet &p_b) const {
	btGjkEpaSolver2::sResults quick_result;
	btPointCollector result;
	// `Distance` returns false for an overlap but also when it fails, so the status has to confirm
	// it. In the exact measurement a distance of 0 counts, so shapes that just touch overlap.
	return (!btGjkEpaSolver2::Distance(static_cast<const btConvexShape *>(p_a.shape), p_a.transform,
					static_cast<const btConvexShape *>(p_b.shape), p_b.transform, p_b.transform.getOrigin() - p_a.transform.getOrigin(),
					quick_result) &&
				   quick_result.status == btGjkEpaSolver2::sResults::Penetrating) ||
			measure_distance(p_a, p_b, result) <= 0;
}

bool SpaceBullet::_do_overlap(const AreaBullet *p_area, const RigidCollisionObjectBullet *p_other) const {
	for (int i = p_area->get_shape_count(); i-- > 0;) {
		const PlacedShapeBullet shape = p_area->place_shape(i);
		if (!shape.shape->isConvex()) {
			// Both tests below need a convex first shape, so concave shapes of an area are passed
			// over.
			continue;
		}
		btVector3 min, max;
		shape.shape->getAabb(shape.transform, min, max);
		for (int j = p_other->get_shape_count(); j-- > 0;) {
			const PlacedShapeBullet other = p_other->place_shape(j);
			btVector3 other_min, other_max;
			other.shape->getAabb(other.transform, other_min, other_max);
			// The broadphase compared whole objects. The boxes of single shapes may still be
			// apart, which is much cheaper to find out than the tests below.
			if (p_other->is_shape_disabled(j) || !TestAabbAgainstAabb2(min, max, other_min, other_max)) {
				continue;
			}
			if (other.shape->isConvex()) {
				if (_do_convex_overlap(shape, other)) {
					return true;
				}
				continue;
			}
			// A concave shape has no distance in the sense of `measure_distance`. Bullet's own
			// algorithm for the pair is run instead, and one hit is enough.
			const btCollisionObjectWrapper wrapper(nullptr, shape.shape, shape.object, shape.transform, -1, i);
			const btCollisionObjectWrapper other_wrapper(nullptr, other.shape, other.object, other.transform, -1, j);
			TarvoDeepPenetrationContactResultCallback result(&wrapper, &other_wrapper);
			find_deepest_contact(result);
			if (result.hasHit()) {
				return true;
			}
		}
	}
	return false;
}

void SpaceBullet::_check_overlaps_of(AreaBullet *p_area) {
	p_area->begin_overlap_scan();
	const btGhostObject *ghost = static_cast<const btGhostObject *>(p_area->get_bt_collision_object());
	for (int i = ghost->getNumOverlappingObjects(); i-- > 0;) {
		CollisionObjectBullet *object = get_collision_object(ghost->getOverlappingObject(i));
		const int index = p_area->index_of_overlap(object);
		// If neither has changed, the last answer still holds, and a body at rest in an area costs
		// no shape test. Whatever may alter an overlap must therefore show in
		// `is_transform_changed`.
		if (!p_area->is_transform_changed() && !object->is_transform_changed()) {
			if (index >= 0) {
				p_area->confirm_overlap(index);
			}
			continue;
		}
		const bool is_area = object->get_type() == CollisionObjectBullet::TYPE_AREA;
		// Soft bodies must be ruled out before the cast, as they aren't rigid collision objects.
		// What is skipped here stays unconfirmed when the scan ends.
		if (object->get_type() == CollisionObjectBullet::TYPE_SOFT_BODY ||
				(is_area && !static_cast<const AreaBullet *>(object)->is_monitorable()) ||
				!_do_overlap(p_area, static_cast<const RigidCollisionObjectBullet *>(object))) {
			continue;
		}
		if (index >= 0) {
			p_area->confirm_overlap(index);
		} else {
			p_area->append_overlap(object);
		}
	}
	p_area->end_overlap_scan();
}

void SpaceBullet::_check_area_overlaps() {
	for (uint32_t i = areas.size(); i-- > 0;) {
		if (areas[i]->has_monitor_callback()) {
			_check_overlaps_of(areas[i]);
		}
	}
}

// Contacts.

void SpaceBullet::_report_contacts() {
	debug_contact_count = 0;
	for (int i = 0; i < dispatcher->getNumManifolds(); ++i) {
		btPersistentManifold *manifold = dispatcher->getManifoldByIndexInternal(i);
		// Bullet keeps manifolds for pairs whose boxes meet though the shapes don't touch. Ruling
		// out empty ones also lets `_report_contact` read point 0.
		if (manifold->getNumContacts() > 0 && manifold->getBody0()->getUserIndex() == CollisionObjectBullet::TYPE_RIGID_BODY &&
				manifold->getBody1()->getUserIndex() == CollisionObjectBullet::TYPE_RIGID_BODY) {
			_report_contact(manifold);
		}
	}
}

void SpaceBullet::_report_contact(btPersistentManifold *p_manifold) {
	RigidBodyBullet *body_a = static_cast<RigidBodyBullet *>(get_collision_object(p_manifold->getBody0()));
	RigidBodyBullet *body_b = static_cast<RigidBodyBullet *>(get_collision_object(p_manifold->getBody1()));
	// Comes before the early return, because support is noted for bodies without room for
	// contacts, too. The normal leads from B to A, so it is turned round when B is the one that is
	// borne.
	for (int i = 0; i < p_manifold->getNumContacts(); ++i) {
		const btManifoldPoint &contact = p_manifold->getContactPoint(i);
		if (p_manifold->getBody1()->isStaticOrKinematicObject()) {
			body_a->note_support(contact.getPositionWorldOnB(), contact.m_normalWorldOnB, contact.getAppliedImpulse());
		} else if (p_manifold->getBody0()->isStaticOrKinematicObject()) {
			body_b->note_support(contact.getPositionWorldOnA(), -contact.m_normalWorldOnB, contact.getAppliedImpulse());
		}
	}
	if (!body_a->has_contact_room() && !body_b->has_contact_room()) {
		return;
	}
	// The first point stands for the whole manifold: a box lying on four corners gives one report,
	// not four.
	const btManifoldPoint &point = p_manifold->getContactPoint(0);
	// What bounces off just before it touches has hit, too.
	if (point.getDistance() > 0 && point.getAppliedImpulse() == 0 && !body_a->collided_last_step(body_b) &&
			!body_b->collided_last_step(body_a)) {
		// Bullet keeps points for shapes that are still slightly apart. A gap of 0.01 without an
		// impulse is left out, unless one of the bodies already had the other as a contact in the
		// last step.
		return;
	}
	const auto get_shape_index = [](const RigidBodyBullet *p_body, int p_part_id, int p_index) {
		// Bullet gives the index of a compound's child with part -1, but for a mesh the part and
		// the triangle. With three shapes, part -1 and index 2 give shape 2, while triangle 517 of
		// part 0 gives 0.
		return p_body->get_shape_count() > 1 && p_part_id == -1 ? p_index : 0;
	};
	const int shape_a = get_shape_index(body_a, point.m_partId0, point.m_index0);
	const int shape_b = get_shape_index(body_b, point.m_partId1, point.m_index1);
	const Vector3 normal = from_bullet(point.m_normalWorldOnB);
	Vector3 position;
	// Each body is given the point on the other one's surface and the normal that leads towards
	// itself.
	if (body_a->has_contact_room()) {
		position = from_bullet(point.getPositionWorldOnB());
		body_a->record_contact(body_b, position, normal, point.getAppliedImpulse(), shape_b, shape_a);
	}
	if (body_b->has_contact_room()) {
		position = from_bullet(point.getPositionWorldOnA());
		body_b->record_contact(body_a, position, -normal, -point.getAppliedImpulse(), shape_a, shape_b);
	}
	// At least one body had room, so `position` is set; if both had, it is the point on A.
	// Contacts beyond the limit are dropped.
	if (debug_contact_count < debug_contacts.size()) {
		debug_contacts.write[debug_contact_count++] = position;
	}
}
