/*
 * Keeps the records behind the RIDs of the 2D physics engine, tests shapes against each other, and
 * drives the steps and the queries that follow them. Changes to objects queue up in `newcomers`
 * and `pending_shape_updates`, and `step`, `free` and `_update_body` empty both lists before they
 * rely on shapes. `init` must run before `step`, which needs the stepper and the direct state made
 * there. Bodies, areas and spaces freed during `flush_queries` lose their RID at once, but their
 * memory stays until the receivers are done.
 */
#include "servers/physics_2d/physics_2d_server_sw.h"

#include "core/engine/os.h"
#include "core/engine/project_settings.h"
#include "servers/physics_2d/broad_phase_2d_hash_grid.h"
#include "servers/physics_2d/collision/collision_solver_2d_sw.h"

// Only the value 2 turns `using_threads` on. The field is const, so a later change of the setting
// has no effect on this server.
Physics2DServerSW::Physics2DServerSW() : using_threads(int(global_def_hidden("physics/2d/thread_model", 2, 1)) == 2) {
	current = this;
	BroadPhase2DSW::factory = BroadPhase2DHashGrid::new_instance;
}

// Newcomers enter the broad phase before the shape changes are worked through. Both loops read the
// head of the list anew each round, so entries added meanwhile are handled too.
void Physics2DServerSW::flush_pending_shape_updates() {
	while (SelfList<CollisionObject2DSW> *first = newcomers.first()) {
		newcomers.remove(first);
		first->self()->enter_broadphase();
	}
	while (SelfList<CollisionObject2DSW> *first = pending_shape_updates.first()) {
		// The entry is unlinked after this call, so the object must outlive it.
		first->self()->_shape_changed();
		pending_shape_updates.remove(first);
	}
}

// Flushes the shapes of all objects, but renews the mass of this body only. The flush comes first
// so that the mass properties are worked out from current shapes.
void Physics2DServerSW::_update_body(Body2DSW *p_body) {
	flush_pending_shape_updates();
	if (p_body->inertia_pending_link.in_list()) {
		p_body->inertia_pending_link.remove_from_list();
		p_body->update_mass_properties();
	}
}

// Shapes.

template <typename T>
RID Physics2DServerSW::_create_shape() {
	// The template argument is spelled out because deduction would find two types: `Shape2DSW`
	// from the owner and the derived shape from the pointer.
	return _register<Shape2DSW>(shapes, memnew(T));
}

RID Physics2DServerSW::line_shape_create() { return _create_shape<LineShape2DSW>(); }

RID Physics2DServerSW::ray_shape_create() { return _create_shape<RayShape2DSW>(); }

RID Physics2DServerSW::segment_shape_create() { return _create_shape<SegmentShape2DSW>(); }

RID Physics2DServerSW::circle_shape_create() { return _create_shape<CircleShape2DSW>(); }

RID Physics2DServerSW::rectangle_shape_create() { return _create_shape<RectangleShape2DSW>(); }

RID Physics2DServerSW::capsule_shape_create() { return _create_shape<CapsuleShape2DSW>(); }

RID Physics2DServerSW::convex_polygon_shape_create() { return _create_shape<ConvexPolygonShape2DSW>(); }

RID Physics2DServerSW::concave_polygon_shape_create() { return _create_shape<ConcavePolygonShape2DSW>(); }

void Physics2DServerSW::shape_set_custom_solver_bias(RID p_shape, real_t p_bias) {
	Shape2DSW *shape = shapes.get(p_shape);
	FAIL_IF(!shape);
	shape->set_custom_bias(p_bias);
}

// An unknown shape and one that has no data yet both give an empty Variant, with a report.
Variant Physics2DServerSW::shape_get_data(RID p_shape) const {
	const Shape2DSW *shape = shapes.get(p_shape);
	FAIL_IF_V(!shape, Variant());
	FAIL_IF_V(!shape->is_configured(), Variant());
	return shape->get_data();
}

void Physics2DServerSW::shape_contact_callback(const Vector2 &p_point_a, const Vector2 &p_point_b, void *p_userdata) {
	ShapeContactBuffer &buffer = *static_cast<ShapeContactBuffer *>(p_userdata);
	// Without room, `pairs` may be null, so it must not be reached.
	if (buffer.capacity <= 0) {
		return;
	}
	if (buffer.one_way_dir != Vector2()) {
		const Vector2 way = p_point_a - p_point_b;
		const real_t depth_squared = way.length_squared();
		const bool is_limited = buffer.one_way_depth < 1e21;
		// Squares are compared to save a root: with a limit of 2, a contact 3 deep gives 9 > 4 and
		// is refused.
		if (is_limited && depth_squared > buffer.one_way_depth * buffer.one_way_depth) {
			++buffer.rejected_by_direction;
			return;
		}
		// A contact without depth has no direction to test, so it passes. With a limit, that goes
		// for depths up to about 0.003, the root of 1e-5. For `one_way_dir` (0, 1), a way of (0,
		// 2) gives 1 and passes, while (3, 0) gives 0 and is refused.
		if (depth_squared > (is_limited ? 1e-5 : 0) && buffer.one_way_dir.dot(way.normalized()) < 1e-5) {
			// The bool adds 1 or 0: refusals are counted only when there is a depth limit.
			buffer.rejected_by_direction += is_limited;
			return;
		}
	}

	buffer.accepted += store_contact_pair(buffer.pairs, buffer.count, buffer.capacity, p_point_a, p_point_b);
}

// Contacts are counted in pairs, so `r_results` needs room for twice `p_result_max` points: 8 for
// a maximum of 4. With a maximum of 0 or less this is a plain yes or no test, and `r_result_count`
// is left as it was.
bool Physics2DServerSW::shape_collide(RID p_shape_a, const Transform2D &p_xform_a, const Vector2 &p_motion_a, RID p_shape_b,
		const Transform2D &p_xform_b, const Vector2 &p_motion_b, Vector2 *r_results, int p_result_max, int &r_result_count) {
	const Shape2DSW *shape_A = shapes.get(p_shape_a);
	FAIL_IF_V(!shape_A, false);
	const Shape2DSW *shape_B = shapes.get(p_shape_b);
	FAIL_IF_V(!shape_B, false);
	if (p_result_max <= 0) {
		return CollisionSolver2DSW::solve(shape_A, p_xform_a, p_motion_a, shape_B, p_xform_b, p_motion_b, nullptr, nullptr);
	}
	ShapeContactBuffer buffer;
	buffer.capacity = p_result_max;
	buffer.pairs = r_results;
	const bool is_collided =
			CollisionSolver2DSW::solve(shape_A, p_xform_a, p_motion_a, shape_B, p_xform_b, p_motion_b, shape_contact_callback, &buffer);
	r_result_count = buffer.count;
	return is_collided;
}

// Spaces.

RID Physics2DServerSW::space_create() {
	const MutexLock lock(mutex);
	Space2DSW *space = memnew(Space2DSW);
	const RID rid = _register(spaces, space);
	// The default area is an ordinary record with its own RID, which is how `free` gets rid of it
	// along with the space.
	Area2DSW *area = areas.get(area_create());
	FAIL_IF_V(!area, RID());
	space->set_default_area(area);
	area->set_space(space);
	area->set_param(AREA_PARAM_PRIORITY, -1);
	return rid;
}

void Physics2DServerSW::space_set_active(RID p_space, bool p_active) {
	const GuardedRecord space = _guard(spaces.get(p_space));
	FAIL_IF(!space);
	if (p_active) {
		active_spaces.insert(space);
	} else {
		active_spaces.erase(space);
	}
}

bool Physics2DServerSW::space_is_active(RID p_space) const {
	const GuardedRecord space = _guard(spaces.get(p_space));
	FAIL_IF_V(!space, false);
	return active_spaces.has(space);
}

Physics2DDirectSpaceState *Physics2DServerSW::space_get_direct_state(RID p_space) {
	const Space2DSW *space = spaces.get(p_space);
	FAIL_IF_V(!space, 0);
	// With threads, the state is open only between `sync` and `end_sync`; without them, only a
	// locked space refuses.
	FAIL_IF_V((using_threads && !doing_sync) || space->is_locked(), 0,
			"Space state is inaccessible right now, wait for iteration or physics process notification.");
	return space->get_direct_state();
}

// The server.

void Physics2DServerSW::_delete_after_flush(RID_Data *p_record) {
	if (flushing_queries) {
		freed_records.push_back(p_record);
	} else {
		memdelete(p_record);
	}
}

void Physics2DServerSW::free(RID p_rid) {
	const MutexLock lock(mutex);
	flush_pending_shape_updates();
	if (shapes.owns(p_rid)) {
		Shape2DSW *shape = shapes.getornull(p_rid);
		while (!shape->get_owners().empty()) {
			// The loop takes the front owner each round, so `remove_shape` must drop that owner,
			// or the loop would never end.
			shape->get_owners().front()->key()->remove_shape(shape);
		}
		shapes.free(p_rid);
		memdelete(shape);
	} else if (bodies.owns(p_rid)) {
		Body2DSW *body = bodies.getornull(p_rid);
		body->set_space(nullptr);
		body->detach_constraints();
		body->clear_shapes();
		// Comes after the calls that change the body's shapes, so that the list of updates keeps
		// no pointer to a deleted record.
		body->shape_update_link.remove_from_list();
		// The direct state is shared by all bodies and must not go on pointing to this one. It is
		// null before `init` and after `finish`.
		if (direct_state && direct_state->body == body) {
			direct_state->body = nullptr;
		}
		bodies.free(p_rid);
		_delete_after_flush(body);
	} else if (areas.owns(p_rid)) {
		Area2DSW *area = areas.getornull(p_rid);
		area->set_space(nullptr);
		area->clear_shapes();
		area->shape_update_link.remove_from_list();
		areas.free(p_rid);
		_delete_after_flush(area);
	} else if (spaces.owns(p_rid)) {
		Space2DSW *space = spaces.getornull(p_rid);
		while (!space->objects.empty()) {
			space->objects.front()->get()->set_space(nullptr);
		}
		// The set compares spaces by their RID, so this must happen while the record is still
		// alive.
		active_spaces.erase(space);
		// Takes the mutex a second time on the same thread, so the mutex must allow that.
		free(space->get_default_area()->get_self());
		spaces.free(p_rid);
		_delete_after_flush(space);
	} else if (joints.owns(p_rid)) {
		Joint2DSW *joint = joints.getornull(p_rid);
		for (int i = 0; i < joint->body_count; ++i) {
			if (joint->bodies[i]) {
				// What hung on the joint falls.
				joint->bodies[i]->wake_up();
			}
		}
		joints.free(p_rid);
		memdelete(joint);
	} else {
		FAIL_NOW("Invalid ID.");
	}
}

void Physics2DServerSW::set_active(bool p_active) { active = p_active; }

void Physics2DServerSW::init() {
	doing_sync = false;
	iterations = 8;
	stepper = memnew(StepSolver2DSW);
	direct_state = memnew(Physics2DDirectBodyStateSW);
	// Until the first step with a positive time, `get_last_step` answers this value.
	direct_state->step = 0.001;
}

void Physics2DServerSW::step(real_t p_step) {
	if (!active) {
		return;
	}
	const MutexLock lock(mutex);
	flush_pending_shape_updates();
	// No time passes while the engine's time scale is 0.
	if (!(p_step > 0)) {
		return;
	}
	direct_state->step = p_step;
	// Sums are gathered here and published once. With 3 and 5 islands in two spaces, another
	// thread sees the former count or 8, but not 3.
	int islands = 0, active_objects = 0, collision_pairs = 0;
	for (Space2DSW *space : active_spaces) {
		stepper->step(space, p_step, iterations);
		islands += space->island_count;
		active_objects += space->active_objects;
		collision_pairs += space->collision_pairs;
	}
	island_count = islands;
	active_object_count = active_objects;
	collision_pair_count = collision_pairs;
}

void Physics2DServerSW::sync() { doing_sync = true; }

void Physics2DServerSW::flush_queries() {
	if (!active) {
		return;
	}
	const MutexLock lock(mutex);
	const uint64_t start = OS::get_singleton()->get_ticks_usec();
	flushing_queries = true;
	// Receivers may change `active_spaces`, so the loop that calls them runs over a copy.
	flushed_spaces.clear();
	for (Space2DSW *space : active_spaces) {
		flushed_spaces.push_back(space);
	}
	for (Space2DSW *space : flushed_spaces) {
		// A receiver may have freed or stopped it.
		if (active_spaces.has(space)) {
			space->run_queries(mutex);
		}
	}
	// Cleared before the records are deleted, so that a record freed from here on is deleted at
	// once instead of growing the list under the loop.
	flushing_queries = false;
	for (RID_Data *record : freed_records) {
		memdelete(record);
	}
	freed_records.clear();
	StepClock::profile_frame("physics_2d", active_spaces, start);
}

void Physics2DServerSW::end_sync() { doing_sync = false; }

void Physics2DServerSW::finish() {
	memdelete(stepper);
	stepper = nullptr;
	memdelete(direct_state);
	direct_state = nullptr;
}

bool Physics2DServerSW::is_flushing_queries() const { return flushing_queries; }

int Physics2DServerSW::get_process_info(ProcessInfo p_process_info) {
	switch (p_process_info) {
		case INFO_ACTIVE_OBJECTS: return active_object_count;
		case INFO_COLLISION_PAIRS: return collision_pair_count;
		case INFO_ISLAND_COUNT: return island_count;
	}
	return 0;
}
