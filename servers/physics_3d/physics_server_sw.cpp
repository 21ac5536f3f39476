/*
 * Carries out calls of the 3D physics server: an `RID` is looked up in one of five owners, and the
 * record behind it does the work. One static lock, `CollisionObjectSW::lock`, guards what is in a
 * space, and calls on records outside of spaces mostly go without it. `init` has to come before
 * the first `step`, which simulates the active spaces; `flush_queries` then lets each of them run
 * its callbacks. Calls that need a body's shapes as they are now settle the queue of shape changes
 * first. `free` undoes the links between records before it deletes one, and the destructor relies
 * on that.
 */
#include "servers/physics_3d/physics_server_sw.h"

#include "core/base/thread.h"
#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "servers/physics_3d/broad_phase_bvh.h"
#include "servers/physics_3d/broad_phase_octree.h"

// Follows the life of the server: set by the constructor, null again after the destructor.
PhysicsServerSW *PhysicsServerSW::singleton = nullptr;

PhysicsServerSW::PhysicsServerSW() {
	singleton = this;
	// Read once per server, so a changed setting has no effect on a running one.
	const bool use_bvh = global_def_hidden("physics/3d/tarvo_physics/use_bvh", 2, true);
	BroadPhaseSW::create_func = use_bvh ? BroadPhaseBVH::_create : BroadPhaseOctree::_create;
}

PhysicsServerSW::~PhysicsServerSW() {
	// The order matters. Joints go while their bodies still exist. Spaces go before areas and
	// bodies, because freeing a space also frees its default area and static body, which must not
	// be gone by then. Shapes come last, when no owner is left to take them from.
	const RID_OwnerBase *owners[] = { &joint_owner, &space_owner, &area_owner, &body_owner, &shape_owner };
	for (const RID_OwnerBase *owner : owners) {
		List<RID> left;
		// Asked for only when the owner's turn comes, so the areas and bodies that went with their
		// spaces are no longer listed and aren't freed twice.
		owner->get_owned_list(&left);
		for (const RID &rid : left) {
			free(rid);
		}
	}
	singleton = nullptr;
}

// The server as a whole

void PhysicsServerSW::init() {
	iterations = 8;
	last_step = 0.001;
	stepper = memnew(StepperSW);
	direct_state = memnew(PhysicsDirectBodyStateSW);
}

// No active `step` may follow without another `init`, as it uses both objects unchecked.
void PhysicsServerSW::finish() {
	memdelete(stepper);
	memdelete(direct_state);
	stepper = nullptr;
	direct_state = nullptr;
}

// Halts `step` and `flush_queries` for the whole server. The set of active spaces stays as it is,
// so the same ones go on afterwards.
void PhysicsServerSW::set_active(bool p_active) { active = p_active; }

bool PhysicsServerSW::is_flushing_queries() const { return flushing_queries; }

void PhysicsServerSW::step(real_t p_step) {
	if (!active) {
		return;
	}
	// Held for the whole step: calls from other threads on anything in a space wait until it is
	// over.
	const MutexLock lock(CollisionObjectSW::lock);
	// Before any space is stepped, so that all of them see the shape slots as last set.
	CollisionObjectSW::update_pending_shapes();
	last_step = p_step;
	direct_state->step = p_step;
	// The counts start anew and add up over the active spaces: two spaces with 3 and 5 active
	// objects give 8. When the server is inactive, they keep the values of the last step.
	island_count = 0;
	active_objects = 0;
	collision_pairs = 0;
	for (SpaceSW *space : active_spaces) {
		stepper->step(space, p_step, iterations);
		island_count += space->get_island_count();
		active_objects += space->get_active_objects();
		collision_pairs += space->get_collision_pairs();
	}
}

void PhysicsServerSW::flush_queries() {
	if (!active) {
		return;
	}
	// Callbacks call back into the server, which takes this lock again on the same thread, so it
	// has to be reentrant. `free` depends on that too, as it calls itself.
	const MutexLock lock(CollisionObjectSW::lock);
	// Makes calls such as `body_set_shape_disabled` refuse to change what is in a space until all
	// callbacks are through.
	flushing_queries = true;
	const uint64_t begin = OS::get_singleton()->get_ticks_usec();
	// Callbacks may free or stop any space, so each is looked up again.
	LocalVector<RID> spaces;
	for (const SpaceSW *space : active_spaces) {
		spaces.push_back(space->get_self());
	}
	for (const RID &rid : spaces) {
		// `owns` comes first, since `space_is_active` would report a space that was freed
		// meanwhile as an error. A space stopped by an earlier callback is skipped in this same
		// flush.
		if (space_owner.owns(rid) && space_is_active(rid)) {
			space_owner.get(rid)->run_queries();
		}
	}
	flushing_queries = false;
	StepClock::profile_frame("physics", active_spaces, begin);
}

int PhysicsServerSW::get_process_info(ProcessInfo p_process_info) {
	switch (p_process_info) {
		case INFO_ACTIVE_OBJECTS: return active_objects;
		case INFO_COLLISION_PAIRS: return collision_pairs;
		case INFO_ISLAND_COUNT: return island_count;
		default: return 0;
	}
}

void PhysicsServerSW::free(RID p_rid) {
	const MutexLock lock(CollisionObjectSW::lock);
	// Other threads only have objects outside of spaces, for which nothing waits.
	if (Thread::is_main_thread()) {
		// The queue may hold the very object that is about to be deleted, so it is emptied while
		// the object still exists.
		CollisionObjectSW::update_pending_shapes();
	}

	if (shape_owner.owns(p_rid)) {
		ShapeSW *shape = shape_owner.get(p_rid);
		// Ends only because `remove_shape` takes the owner off this list. Every body and area
		// loses the shape before its memory goes.
		while (!shape->get_owners().empty()) {
			shape->get_owners().front()->key()->remove_shape(shape);
		}
		shape_owner.free(p_rid);
		memdelete(shape);
	} else if (body_owner.owns(p_rid)) {
		BodySW *body = body_owner.get(p_rid);
		body->set_space(nullptr);
		// A shape that still listed this body as an owner would call `remove_shape` on freed
		// memory when it is freed itself.
		body->clear_shapes();
		body_owner.free(p_rid);
		memdelete(body);
	} else if (area_owner.owns(p_rid)) {
		AreaSW *area = area_owner.get(p_rid);
		area->set_space(nullptr);
		area->clear_shapes();
		area_owner.free(p_rid);
		memdelete(area);
	} else if (space_owner.owns(p_rid)) {
		SpaceSW *space = space_owner.get(p_rid);
		// Bodies and areas are only taken out; they live on without a space and can be put into
		// another one. The default area and the static body leave here too and are freed below.
		while (!space->get_objects().empty()) {
			space->get_objects().front()->get()->set_space(nullptr);
		}
		// The set holds bare pointers, so the next `step` would run into the deleted space if it
		// stayed.
		active_spaces.erase(space);
		// These two were made by `space_create` and belong to the space, so nobody else frees
		// them.
		free(space->get_default_area()->get_self());
		free(space->get_static_global_body());
		space_owner.free(p_rid);
		memdelete(space);
	} else if (joint_owner.owns(p_rid)) {
		JointSW *joint = joint_owner.get(p_rid);
		for (int i = 0; i < joint->get_body_count(); i++) {
			// Null when the body was freed first.
			if (BodySW *body = joint->get_body_ptr()[i]) {
				body->remove_constraint(joint);
				// What hung on the joint falls.
				body->wakeup();
			}
		}
		// Comes after the loop, when the joint has been taken off both bodies, and needs both of
		// them to exist.
		if (joint->get_body_ptr()[0] && joint->get_body_ptr()[1]) {
			_renew_joint_exceptions(joint->get_body_ptr()[0], joint->get_body_ptr()[1]);
		}
		joint_owner.free(p_rid);
		memdelete(joint);
	} else {
		// An `RID` that was freed before ends up here as well, as its owner no longer knows it.
		FAIL_NOW("Invalid ID.");
	}
}

void PhysicsServerSW::collect_contact_pair(const Vector3 &p_point_A, const Vector3 &p_point_B, const Vector3 &, void *p_userdata) {
	// The caller must have set `ptr` and `max`, which start out as null and 0. For 4 pairs the
	// buffer needs room for 8 points.
	ContactPairCollector *collector = static_cast<ContactPairCollector *>(p_userdata);
	store_contact_pair(collector->ptr, collector->amount, collector->max, p_point_A, p_point_B);
}

// Shapes

RID PhysicsServerSW::shape_create(ShapeType p_type) {
	switch (p_type) {
		// `ShapeSW` is spelled out because the owner and the new object would otherwise suggest
		// two different types to the template.
		case SHAPE_PLANE: return _register<ShapeSW>(shape_owner, memnew(PlaneShapeSW));
		case SHAPE_RAY: return _register<ShapeSW>(shape_owner, memnew(RayShapeSW));
		case SHAPE_SPHERE: return _register<ShapeSW>(shape_owner, memnew(SphereShapeSW));
		case SHAPE_BOX: return _register<ShapeSW>(shape_owner, memnew(BoxShapeSW));
		case SHAPE_CAPSULE: return _register<ShapeSW>(shape_owner, memnew(CapsuleShapeSW));
		case SHAPE_CYLINDER: return _register<ShapeSW>(shape_owner, memnew(CylinderShapeSW));
		case SHAPE_CONVEX_POLYGON: return _register<ShapeSW>(shape_owner, memnew(ConvexPolygonShapeSW));
		case SHAPE_CONCAVE_POLYGON: return _register<ShapeSW>(shape_owner, memnew(ConcavePolygonShapeSW));
		case SHAPE_HEIGHTMAP: return _register<ShapeSW>(shape_owner, memnew(HeightMapShapeSW));
		default: FAIL_NOW_V(RID());
	}
}

void PhysicsServerSW::shape_set_data(RID p_shape, const Variant &p_data) {
	ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	// A large mesh takes its time, and as long as nobody uses it nobody has to wait.
	const GuardedRecord guarded(shape, shape->get_owners().empty() ? nullptr : &CollisionObjectSW::lock);
	shape->set_data(p_data);
}

void PhysicsServerSW::shape_set_custom_solver_bias(RID p_shape, real_t p_bias) {
	ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	shape->set_custom_bias(p_bias);
}

PhysicsServer::ShapeType PhysicsServerSW::shape_get_type(RID p_shape) const {
	const ShapeSW *shape = shape_owner.get(p_shape);
	// A missing shape gives the same answer as one of the custom type, apart from the reported
	// error.
	FAIL_IF_V(!shape, SHAPE_CUSTOM);
	return shape->get_type();
}

Variant PhysicsServerSW::shape_get_data(RID p_shape) const {
	const ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF_V(!shape, Variant());
	// A new shape has no data until `shape_set_data` is called. Asking before that is reported and
	// gives an empty `Variant`.
	FAIL_IF_V(!shape->is_configured(), Variant());
	return shape->get_data();
}

real_t PhysicsServerSW::shape_get_custom_solver_bias(RID p_shape) const {
	const ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF_V(!shape, 0);
	return shape->get_custom_bias();
}

// Spaces

RID PhysicsServerSW::space_create() {
	// The new space isn't stepped until `space_set_active` adds it to the active ones.
	SpaceSW *space = memnew(SpaceSW);
	const RID rid = _register(space_owner, space);
	AreaSW *area = area_owner.get(area_create());
	space->set_default_area(area);
	area->set_space(space);
	// Ranks it below areas with a priority of 0 or more.
	area->set_param(AREA_PARAM_PRIORITY, -1);
	const RID body = body_create(BODY_MODE_STATIC, false);
	// Works only because the space was registered above: the body finds it by its `RID`.
	body_set_space(body, rid);
	space->set_static_global_body(body);
	return rid;
}

void PhysicsServerSW::space_set_active(RID p_space, bool p_active) {
	const GuardedRecord space = _guard(space_owner.get(p_space));
	FAIL_IF(!space);
	if (p_active) {
		// Activating a space twice does no harm, as a set keeps it once.
		active_spaces.insert(space);
	} else {
		active_spaces.erase(space);
	}
}

bool PhysicsServerSW::space_is_active(RID p_space) const {
	const GuardedRecord space = _guard(space_owner.get(p_space));
	FAIL_IF_V(!space, false);
	// Tells about this space only; `set_active` may still have halted the server.
	return active_spaces.has(space);
}

PhysicsDirectSpaceState *PhysicsServerSW::space_get_direct_state(RID p_space) {
	const GuardedRecord space = _guard(space_owner.get(p_space));
	FAIL_IF_V(!space, 0);
	FAIL_IF_V(space->is_locked(), 0, "Space state is inaccessible right now, wait for iteration or physics process notification.");
	return space->get_direct_state();
}

// Areas

AreaSW *PhysicsServerSW::_get_area_or_default(const RID &p_area) const {
	// Lets the `RID` of a space stand for its default area. One that is neither goes to the area
	// owner, where the caller's null check catches it.
	return space_owner.owns(p_area) ? space_owner.get(p_area)->get_default_area() : area_owner.get(p_area);
}

RID PhysicsServerSW::area_create() { return _register(area_owner, memnew(AreaSW)); }

void PhysicsServerSW::area_set_space(RID p_area, RID p_space) {
	// Locked outright, as `_guard` looks at the space the area is in now and would take no lock
	// for one that is just about to enter a space.
	const MutexLock lock(CollisionObjectSW::lock);
	AreaSW *area = area_owner.get(p_area);
	FAIL_IF(!area);
	SpaceSW *space = nullptr;
	// An empty `RID` takes the area out of its space. One that is set but unknown is an error, and
	// the area stays where it was.
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	// Setting the same space again must not make the area leave and re-enter it.
	if (area->get_space() != space) {
		area->set_space(space);
	}
}

RID PhysicsServerSW::area_get_space(RID p_area) const {
	const AreaSW *area = area_owner.get(p_area);
	FAIL_IF_V(!area, RID());
	return area->get_space() ? area->get_space()->get_self() : RID();
}

PhysicsServer::AreaSpaceOverrideMode PhysicsServerSW::area_get_space_override_mode(RID p_area) const {
	const AreaSW *area = area_owner.get(p_area);
	FAIL_IF_V(!area, AREA_SPACE_OVERRIDE_DISABLED);
	return area->get_space_override_mode();
}

void PhysicsServerSW::area_add_shape(RID p_area, RID p_shape, const Transform &p_transform, bool p_disabled) {
	const GuardedRecord area = _guard(area_owner.get(p_area));
	FAIL_IF(!area);
	ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	area->add_shape(shape, p_transform, p_disabled);
}

void PhysicsServerSW::area_set_shape(RID p_area, int p_shape_idx, RID p_shape) {
	const GuardedRecord area = _guard(area_owner.get(p_area));
	FAIL_IF(!area);
	ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	// Stricter than `area_add_shape`: a shape that replaces another must have its data already.
	FAIL_IF(!shape->is_configured());
	area->set_shape(p_shape_idx, shape);
}

int PhysicsServerSW::area_get_shape_count(RID p_area) const {
	const AreaSW *area = area_owner.get(p_area);
	// -1 tells a missing area from one without shapes, which gives 0.
	FAIL_IF_V(!area, -1);
	return area->get_shape_count();
}

RID PhysicsServerSW::area_get_shape(RID p_area, int p_shape_idx) const {
	const AreaSW *area = area_owner.get(p_area);
	FAIL_IF_V(!area, RID());
	// With 2 shapes, 0 and 1 pass, while 2 and -1 are reported and give an empty `RID`.
	FAIL_INDEX_V(p_shape_idx, area->get_shape_count(), RID());
	return area->get_shape(p_shape_idx)->get_self();
}

Transform PhysicsServerSW::area_get_shape_transform(RID p_area, int p_shape_idx) const {
	const AreaSW *area = area_owner.get(p_area);
	FAIL_IF_V(!area, Transform());
	FAIL_INDEX_V(p_shape_idx, area->get_shape_count(), Transform());
	return area->get_shape_transform(p_shape_idx);
}

void PhysicsServerSW::area_remove_shape(RID p_area, int p_shape_idx) {
	const GuardedRecord area = _guard(area_owner.get(p_area));
	FAIL_IF(!area);
	area->remove_shape(p_shape_idx);
}

void PhysicsServerSW::area_set_shape_disabled(RID p_area, int p_shape_idx, bool p_disabled) {
	const GuardedRecord area = _guard(area_owner.get(p_area));
	FAIL_IF(!area);
	FAIL_INDEX(p_shape_idx, area->get_shape_count());
	// Comes before the check for flushing, so that a call which changes nothing is no error inside
	// a callback.
	if (area->is_shape_set_as_disabled(p_shape_idx) == p_disabled) {
		return;
	}
	// An area outside of any space may be changed even while callbacks run.
	FAIL_IF(area->get_space() && flushing_queries, FLUSHING_MESSAGE);
	area->set_shape_as_disabled(p_shape_idx, p_disabled);
}

void PhysicsServerSW::area_set_monitorable(RID p_area, bool p_monitorable) {
	const GuardedRecord area = _guard(area_owner.get(p_area));
	FAIL_IF(!area);
	FAIL_IF(area->get_space() && flushing_queries, FLUSHING_MESSAGE);
	area->set_monitorable(p_monitorable);
}

// Bodies

RID PhysicsServerSW::body_create(BodyMode p_mode, bool p_init_sleeping) {
	BodySW *body = memnew(BodySW);
	// A new body counts as rigid already, so only the other modes have to be set.
	if (p_mode != BODY_MODE_RIGID) {
		body->set_mode(p_mode);
	}
	if (p_init_sleeping) {
		body->set_state(BODY_STATE_SLEEPING, true);
	}
	// No lock is needed up to here, since no other thread can know the body before its `RID` is
	// returned.
	return _register(body_owner, body);
}

void PhysicsServerSW::body_set_space(RID p_body, RID p_space) {
	// Locked even for a body without a space, for the same reason as in `area_set_space`.
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body = body_owner.get(p_body);
	FAIL_IF(!body);
	SpaceSW *space = nullptr;
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	if (body->get_space() != space) {
		body->set_space(space);
	}
}

void PhysicsServerSW::body_add_shape(RID p_body, RID p_shape, const Transform &p_transform, bool p_disabled) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	body->add_shape(shape, p_transform, p_disabled);
}

void PhysicsServerSW::body_set_shape(RID p_body, int p_shape_idx, RID p_shape) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	ShapeSW *shape = shape_owner.get(p_shape);
	FAIL_IF(!shape);
	FAIL_IF(!shape->is_configured());
	body->set_shape(p_shape_idx, shape);
}

int PhysicsServerSW::body_get_shape_count(RID p_body) const {
	const BodySW *body = body_owner.get(p_body);
	FAIL_IF_V(!body, -1);
	return body->get_shape_count();
}

RID PhysicsServerSW::body_get_shape(RID p_body, int p_shape_idx) const {
	const BodySW *body = body_owner.get(p_body);
	FAIL_IF_V(!body, RID());
	FAIL_INDEX_V(p_shape_idx, body->get_shape_count(), RID());
	return body->get_shape(p_shape_idx)->get_self();
}

Transform PhysicsServerSW::body_get_shape_transform(RID p_body, int p_shape_idx) const {
	const BodySW *body = body_owner.get(p_body);
	FAIL_IF_V(!body, Transform());
	FAIL_INDEX_V(p_shape_idx, body->get_shape_count(), Transform());
	return body->get_shape_transform(p_shape_idx);
}

void PhysicsServerSW::body_remove_shape(RID p_body, int p_shape_idx) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	body->remove_shape(p_shape_idx);
}

void PhysicsServerSW::body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	FAIL_INDEX(p_shape_idx, body->get_shape_count());
	// Nodes that a handler adds tell what is so already.
	if (body->is_shape_set_as_disabled(p_shape_idx) == p_disabled) {
		return;
	}
	FAIL_IF(body->get_space() && flushing_queries, FLUSHING_MESSAGE);
	body->set_shape_as_disabled(p_shape_idx, p_disabled);
}

void PhysicsServerSW::body_attach_object_instance_id(RID p_body, ObjectID p_id) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	body->set_instance_id(p_id);
}

ObjectID PhysicsServerSW::body_get_object_instance_id(RID p_body) const {
	const BodySW *body = body_owner.get(p_body);
	FAIL_IF_V(!body, 0);
	return body->get_instance_id();
}

void PhysicsServerSW::body_set_param(RID p_body, BodyParameter p_param, real_t p_value) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	const real_t previous = body->get_param(p_param);
	body->set_param(p_param, p_value);
	// Compares what the body answers before and after, not `p_value`. Setting 1 where it was 1
	// leaves the body alone, while going from 1 to 2 calls `notice_change`.
	if (body->get_param(p_param) != previous) {
		body->notice_change();
	}
}

void PhysicsServerSW::body_apply_central_impulse(RID p_body, const Vector3 &p_impulse) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	// Changes of shape slots may still be waiting. They are applied first, so that the impulse
	// meets the body with its present shapes.
	CollisionObjectSW::update_pending_shapes();
	body->apply_central_impulse(p_impulse);
	// A sleeping body would not act on its new velocity.
	body->wakeup();
}

// Position comes before impulse. Both are vectors, so the compiler won't notice when they are
// swapped.
void PhysicsServerSW::body_apply_impulse(RID p_body, const Vector3 &p_position, const Vector3 &p_impulse) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	CollisionObjectSW::update_pending_shapes();
	body->apply_impulse(p_position, p_impulse);
	body->wakeup();
}

void PhysicsServerSW::body_apply_torque_impulse(RID p_body, const Vector3 &p_impulse) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	CollisionObjectSW::update_pending_shapes();
	body->apply_torque_impulse(p_impulse);
	body->wakeup();
}

void PhysicsServerSW::body_set_axis_velocity(RID p_body, const Vector3 &p_axis_velocity) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	CollisionObjectSW::update_pending_shapes();
	const Vector3 axis = p_axis_velocity.normalized();
	const Vector3 velocity = body->get_linear_velocity();
	// Replaces the part of the velocity along the axis and keeps the rest. With a velocity of (3,
	// 4, 0) and an axis velocity of (0, 10, 0), the axis is (0, 1, 0) and the dot product 4;
	// taking away (0, 4, 0) and adding (0, 10, 0) gives (3, 10, 0).
	body->set_linear_velocity(velocity - axis * axis.dot(velocity) + p_axis_velocity);
	body->wakeup();
}

void PhysicsServerSW::body_add_collision_exception(RID p_body, RID p_excepted_body) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	// Only this body's own list gets the entry, and the other `RID` isn't checked: it may belong
	// to no body at all.
	body->add_exception(p_excepted_body);
	body->wakeup();
	// The other body may lie on this one.
	if (body_owner.owns(p_excepted_body)) {
		body_owner.get(p_excepted_body)->wakeup();
	}
}

void PhysicsServerSW::body_remove_collision_exception(RID p_body, RID p_excepted_body) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	body->remove_exception(p_excepted_body);
	body->wakeup();
}

void PhysicsServerSW::body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const {
	const BodySW *body = body_owner.get(p_body);
	FAIL_IF(!body);
	for (const RID &exception : body->get_exceptions()) {
		// An excepted body may have been freed since, so only those that still exist are passed
		// on. They are added to what the list already holds.
		if (body_owner.owns(exception)) {
			r_exceptions->push_back(exception);
		}
	}
}

void PhysicsServerSW::body_set_max_contacts_reported(RID p_body, int p_amount) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	body->set_max_contacts_reported(p_amount);
}

int PhysicsServerSW::body_get_max_contacts_reported(RID p_body) const {
	const BodySW *body = body_owner.get(p_body);
	FAIL_IF_V(!body, -1);
	return body->get_max_contacts_reported();
}

void PhysicsServerSW::body_set_omit_force_integration(RID p_body, bool p_enable) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF(!body);
	body->set_omit_force_integration(p_enable);
	// Once forces count again, a body at rest may have to move. Switching them off gives no such
	// reason.
	if (!p_enable) {
		body->notice_change();
	}
}

PhysicsDirectBodyState *PhysicsServerSW::body_get_direct_state(RID p_body) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF_V(!body, 0);
	// A body outside of any space has no state to show. That is no error, so null comes back
	// without a report.
	if (!body->get_space()) {
		return nullptr;
	}
	FAIL_IF_V(
			body->get_space()->is_locked(), 0, "Body state is inaccessible right now, wait for iteration or physics process notification.");
	// One state object serves all bodies. Whoever keeps the pointer from a call for one body reads
	// another body after the next call, so it should be used at once and not stored.
	direct_state->body = body;
	return direct_state;
}

bool PhysicsServerSW::body_test_motion(RID p_body, const Transform &p_from, const Vector3 &p_motion, bool p_infinite_inertia,
		MotionResult *r_result, bool p_exclude_raycast_shapes) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	FAIL_IF_V(!body, false);
	FAIL_IF_V(!body->get_space(), false);
	// A failed check gives false, just like a motion that hits nothing; only the reported error
	// tells them apart.
	FAIL_IF_V(body->get_space()->is_locked(), false);
	// The test must not run against shape slots that are out of date.
	CollisionObjectSW::update_pending_shapes();
	return body->get_space()->body_test_motion(
			body, p_from, p_motion, p_infinite_inertia, body->get_kinematic_safe_margin(), r_result, p_exclude_raycast_shapes);
}

int PhysicsServerSW::body_test_ray_separation(RID p_body, const Transform &p_transform, bool p_infinite_inertia, Vector3 &r_recover_motion,
		SeparationResult *r_results, int p_result_max, real_t p_margin) {
	const GuardedRecord body = _guard(body_owner.get(p_body));
	// False becomes 0 here, so a failure looks like a test without results.
	FAIL_IF_V(!body, false);
	FAIL_IF_V(!body->get_space(), false);
	FAIL_IF_V(body->get_space()->is_locked(), false);
	CollisionObjectSW::update_pending_shapes();
	// `r_results` must have room for `p_result_max` entries. The margin comes from the caller,
	// while `body_test_motion` takes the body's own.
	return body->get_space()->body_test_ray_separation(
			body, p_transform, p_infinite_inertia, r_recover_motion, r_results, p_result_max, p_margin);
}
