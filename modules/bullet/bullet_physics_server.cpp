/*
 * Makes, steps and frees the records of the physics server. What is created is registered with its
 * owner and from then on known by its RID, and `free` finds the kind of a RID by asking the owners
 * in turn. `step` runs the active spaces one by one without holding the lock, because scripts
 * called from there may come back into this class. A space freed during its own step loses its RID
 * at once, but its memory only when that step is over.
 */
#include "modules/bullet/bullet_physics_server.h"

#include "modules/bullet/bullet_direct_body_state.h"

// The order matters: joints go before the bodies they link, shapes after the objects that use
// them, and spaces last. The RIDs are copied to a list first because `free` changes the owner that
// is being walked.
BulletPhysicsServer::~BulletPhysicsServer() {
	const RID_OwnerBase *owners[] = { &joint_owner, &soft_body_owner, &rigid_body_owner, &area_owner, &shape_owner, &space_owner };
	for (const RID_OwnerBase *owner : owners) {
		List<RID> left;
		owner->get_owned_list(&left);
		for (const RID &rid : left) {
			free(rid);
		}
	}
}

// The server as a whole.

void BulletPhysicsServer::init() {
	// A second call keeps the state that exists. The result of memnew isn't stored, as the
	// constructor sets the singleton.
	if (!BulletPhysicsDirectBodyState::singleton) {
		memnew(BulletPhysicsDirectBodyState);
	}
}

// The destructor sets the singleton to null, so `init` can make a new one later.
void BulletPhysicsServer::finish() { memdelete(BulletPhysicsDirectBodyState::singleton); }

// Stops `step` as a whole. The list of active spaces stays as it is and goes on when this is set
// again.
void BulletPhysicsServer::set_active(bool p_active) { active = p_active; }

// Everything is told in the step.
void BulletPhysicsServer::flush_queries() {}

bool BulletPhysicsServer::is_flushing_queries() const { return false; }

int BulletPhysicsServer::get_process_info(ProcessInfo) { return 0; }

void BulletPhysicsServer::step(real_t p_step) {
	if (!active) {
		return;
	}
	// Set before any space is stepped, since scripts called from there read it through get_step.
	if (BulletPhysicsDirectBodyState::singleton) {
		BulletPhysicsDirectBodyState::singleton->step = p_step;
	}
	// Scripts may stop or free any of them.
	LocalVector<RID> spaces;
	{
		// RIDs are copied, not pointers, because a RID can still be checked after its space is
		// gone. A space activated during this step waits for the next one.
		const MutexLock lock(active_spaces_lock);
		for (const SpaceBullet *space : active_spaces) {
			spaces.push_back(space->get_self());
		}
	}
	for (const RID &rid : spaces) {
		SpaceBullet *space = nullptr;
		{
			const MutexLock lock(active_spaces_lock);
			// Asked again for each space: if a script in the first space stops or frees the
			// second, that one is still in the copy but must be skipped. `owns` comes first so
			// that `get` only sees a living RID.
			if (!space_owner.owns(rid) || !active_spaces.has(space_owner.get(rid))) {
				continue;
			}
			space = space_owner.get(rid);
			// A script may call `step` from inside a step, and the space that is already running
			// must not be entered twice.
			CONTINUE_IF(space->is_stepping());
			space->set_stepping(true);
		}
		// The lock is not held here. Scripts may call `free` or space_set_active, which take it
		// themselves and would wait forever.
		space->step(p_step);
		bool is_freed = false;
		{
			// Clearing the mark and looking for the RID happen under one lock, so that either
			// `free` or this method deletes the space, not both.
			const MutexLock lock(active_spaces_lock);
			space->set_stepping(false);
			is_freed = !space_owner.owns(rid);
		}
		if (is_freed) {
			memdelete(space);
		}
	}
}

// Soft bodies are asked first because get_rigid_collision_object doesn't know them. An unknown RID
// gives null without a report, which is left to the caller.
CollisionObjectBullet *BulletPhysicsServer::get_collision_object(RID p_object) const {
	if (soft_body_owner.owns(p_object)) {
		return soft_body_owner.get(p_object);
	}
	return get_rigid_collision_object(p_object);
}

RigidCollisionObjectBullet *BulletPhysicsServer::get_rigid_collision_object(RID p_object) const {
	if (rigid_body_owner.owns(p_object)) {
		return rigid_body_owner.get(p_object);
	}
	return area_owner.owns(p_object) ? area_owner.get(p_object) : nullptr;
}

void BulletPhysicsServer::free(RID p_rid) {
	if (shape_owner.owns(p_rid)) {
		ShapeBullet *shape = shape_owner.get(p_rid);
		// Starts again from the front each time, since remove_shape_full changes the map and an
		// iterator kept across it could be stale.
		while (!shape->get_owners().empty()) {
			shape->get_owners().front()->key()->remove_shape_full(shape);
		}
		_free(shape_owner, shape);
	} else if (rigid_body_owner.owns(p_rid)) {
		RigidBodyBullet *body = rigid_body_owner.get(p_rid);
		// Out of the space first, so that the space isn't left with a pointer to a deleted body.
		body->set_space(nullptr);
		_free(rigid_body_owner, body);
	} else if (soft_body_owner.owns(p_rid)) {
		SoftBodyBullet *body = soft_body_owner.get(p_rid);
		body->set_space(nullptr);
		_free(soft_body_owner, body);
	} else if (area_owner.owns(p_rid)) {
		AreaBullet *area = area_owner.get(p_rid);
		area->set_space(nullptr);
		_free(area_owner, area);
	} else if (joint_owner.owns(p_rid)) {
		_free(joint_owner, joint_owner.get(p_rid));
	} else if (space_owner.owns(p_rid)) {
		SpaceBullet *space = space_owner.get(p_rid);
		space->evict_all_objects();
		// Soft bodies without a mesh are in no Bullet world.
		List<RID> soft_bodies;
		soft_body_owner.get_owned_list(&soft_bodies);
		for (const RID &rid : soft_bodies) {
			SoftBodyBullet *body = soft_body_owner.get(rid);
			// Otherwise such a body would keep a pointer to the deleted space.
			if (body->get_space() == space) {
				body->set_space(nullptr);
			}
		}
		bool is_stepping = false;
		{
			// Taking the RID away and reading the mark belong together: `step` sets and clears the
			// mark under the same lock.
			const MutexLock lock(active_spaces_lock);
			active_spaces.erase(space);
			space_owner.free(p_rid);
			is_stepping = space->is_stepping();
		}
		// In the middle of its step the space is still in use further up the stack, so `step`
		// deletes it afterwards.
		if (!is_stepping) {
			memdelete(space);
		}
	} else {
		FAIL_NOW("Invalid ID.");
	}
}

// Shapes.

RID BulletPhysicsServer::shape_create(ShapeType p_type) {
	ShapeBullet *shape;
	switch (p_type) {
		case SHAPE_PLANE: shape = memnew(PlaneShapeBullet); break;
		case SHAPE_RAY: shape = memnew(RayShapeBullet); break;
		case SHAPE_SPHERE: shape = memnew(SphereShapeBullet); break;
		case SHAPE_BOX: shape = memnew(BoxShapeBullet); break;
		case SHAPE_CAPSULE: shape = memnew(CapsuleShapeBullet); break;
		case SHAPE_CYLINDER: shape = memnew(CylinderShapeBullet); break;
		case SHAPE_CONVEX_POLYGON: shape = memnew(ConvexPolygonShapeBullet); break;
		case SHAPE_CONCAVE_POLYGON: shape = memnew(ConcavePolygonShapeBullet); break;
		case SHAPE_HEIGHTMAP: shape = memnew(HeightMapShapeBullet); break;
		// Returns before anything is registered, so a type without a class here gets an empty RID.
		default: FAIL_NOW_V(RID());
	}
	return _register(shape_owner, shape);
}

void BulletPhysicsServer::shape_set_data(RID p_shape, const Variant &p_data) {
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	shape->set_data(p_data);
}

PhysicsServer::ShapeType BulletPhysicsServer::shape_get_type(RID p_shape) const {
	const ShapeBullet *shape = shape_owner.get(p_shape);
	// SHAPE_CUSTOM serves as the answer for a missing shape, as shape_create makes none of that
	// type.
	FAIL_IF_V(!shape, PhysicsServer::SHAPE_CUSTOM);
	return shape->get_type();
}

Variant BulletPhysicsServer::shape_get_data(RID p_shape) const {
	const ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF_V(!shape, Variant());
	return shape->get_data();
}

void BulletPhysicsServer::shape_set_margin(RID p_shape, real_t p_margin) {
	ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	shape->set_margin(p_margin);
}

real_t BulletPhysicsServer::shape_get_margin(RID p_shape) const {
	const ShapeBullet *shape = shape_owner.get(p_shape);
	FAIL_IF_V(!shape, 0.0);
	return shape->get_margin();
}

// Spaces.

RID BulletPhysicsServer::space_create() { return _register(space_owner, memnew(SpaceBullet)); }

void BulletPhysicsServer::space_set_active(RID p_space, bool p_active) {
	SpaceBullet *space = space_owner.get(p_space);
	FAIL_IF(!space);
	const MutexLock lock(active_spaces_lock);
	if (!p_active) {
		active_spaces.erase(space);
	} else if (!active_spaces.has(space)) {
		active_spaces.push_back(space);
	}
}

bool BulletPhysicsServer::space_is_active(RID p_space) const {
	SpaceBullet *space = space_owner.get(p_space);
	FAIL_IF_V(!space, false);
	const MutexLock lock(active_spaces_lock);
	return active_spaces.has(space);
}

PhysicsDirectSpaceState *BulletPhysicsServer::space_get_direct_state(RID p_space) {
	const SpaceBullet *space = space_owner.get(p_space);
	FAIL_IF_V(!space, 0);
	return space->get_direct_state();
}

// Areas and bodies.

RID BulletPhysicsServer::area_create() {
	AreaBullet *area = memnew(AreaBullet);
	// Layer and mask both start with the lowest bit, as for bodies, so new objects match each
	// other until told otherwise.
	area->set_collision_layer(1);
	area->set_collision_mask(1);
	return _register(area_owner, area);
}

RID BulletPhysicsServer::body_create(BodyMode p_mode, bool p_init_sleeping) {
	RigidBodyBullet *body = memnew(RigidBodyBullet);
	body->set_mode(p_mode);
	body->set_collision_layer(1);
	body->set_collision_mask(1);
	if (p_init_sleeping) {
		body->set_state(BODY_STATE_SLEEPING, true);
	}
	return _register(rigid_body_owner, body);
}
