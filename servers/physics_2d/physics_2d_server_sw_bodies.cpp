/*
 * Implements the calls on bodies: placing them in spaces, changing their shapes and parameters,
 * pushing them and testing their motion. Setters wake the body or give notice where a change could
 * alter how it moves. Impulses and motion tests first flush pending shape changes, because those
 * are otherwise applied only later. Several changes to a body in a space are refused while queries
 * are flushed.
 */
#include "servers/physics_2d/physics_2d_server_sw.h"

RID Physics2DServerSW::body_create() { return _register(bodies, memnew(Body2DSW)); }

// An empty RID takes the body out of its space. An unknown one fails before anything is changed.
void Physics2DServerSW::body_set_space(RID p_body, RID p_space) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	Space2DSW *space = nullptr;
	if (p_space.is_valid()) {
		space = spaces.get(p_space);
		FAIL_IF(!space);
	}
	if (body->get_space() != space) {
		body->set_space(space);
	}
}

// An unknown body counts as outside any space and isn't reported, unlike in most calls here.
bool Physics2DServerSW::body_is_in_space(RID p_body) const {
	const Body2DSW *body = find_body(p_body);
	return body && body->get_space();
}

void Physics2DServerSW::body_set_mode(RID p_body, BodyMode p_mode) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	FAIL_IF(body->get_space() && flushing_queries, FLUSHING_MESSAGE);
	body->set_mode(p_mode);
}

void Physics2DServerSW::body_add_shape(RID p_body, RID p_shape, const Transform2D &p_transform, bool p_disabled) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	Shape2DSW *shape = shapes.get(p_shape);
	FAIL_IF(!shape);
	body->add_shape(shape, p_transform, p_disabled);
}

void Physics2DServerSW::body_set_shape(RID p_body, int p_shape_idx, RID p_shape) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	Shape2DSW *shape = shapes.get(p_shape);
	FAIL_IF(!shape);
	// A shape without data is refused here, though `body_add_shape` accepts it.
	FAIL_IF(!shape->is_configured());
	body->set_shape(p_shape_idx, shape);
}

RID Physics2DServerSW::body_get_shape(RID p_body, int p_shape_idx) const {
	const Body2DSW *body = bodies.get(p_body);
	FAIL_IF_V(!body, RID());
	const Shape2DSW *shape = body->get_shape(p_shape_idx);
	FAIL_IF_V(!shape, RID());
	return shape->get_self();
}

void Physics2DServerSW::body_set_shape_disabled(RID p_body, int p_shape_idx, bool p_disabled) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	FAIL_INDEX(p_shape_idx, body->get_shape_count());
	// Nodes that a handler adds tell what is so already.
	if (body->is_shape_set_as_disabled(p_shape_idx) == p_disabled) {
		return;
	}
	FAIL_IF(body->get_space() && flushing_queries, FLUSHING_MESSAGE);
	body->set_shape_as_disabled(p_shape_idx, p_disabled);
}

void Physics2DServerSW::body_set_shape_as_one_way_collision(RID p_body, int p_shape_idx, bool p_enable, real_t p_margin) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	FAIL_INDEX(p_shape_idx, body->get_shape_count());
	// Turning off what is off already passes quietly, even in a receiver. Turning on always goes
	// further, since the margin may be a new one.
	if (!p_enable && !body->is_shape_set_as_one_way_collision(p_shape_idx)) {
		return;
	}
	FAIL_IF(body->get_space() && flushing_queries, FLUSHING_MESSAGE);
	body->set_shape_as_one_way_collision(p_shape_idx, p_enable, p_margin);
}

void Physics2DServerSW::body_set_collision_layer(RID p_body, uint32_t p_layer) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	// Compared before the setter overwrites the layer. Setting the same layer again lets a
	// sleeping body sleep.
	const bool is_new = body->collision_layer != p_layer;
	body->set_collision_layer(p_layer);
	if (is_new) {
		// What it lies on may let it through now.
		body->wake_up();
	}
}

void Physics2DServerSW::body_set_collision_mask(RID p_body, uint32_t p_mask) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	const bool is_new = body->collision_mask != p_mask;
	body->set_collision_mask(p_mask);
	// A new mask may take away what holds the body up, or put something in its way.
	if (is_new) {
		body->wake_up();
	}
}

void Physics2DServerSW::body_set_param(RID p_body, BodyParameter p_param, real_t p_value) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	const real_t previous = body->get_param(p_param);
	body->set_param(p_param, p_value);
	// Compares what the body answers before and after, not `p_value`, so a value that leaves the
	// parameter as it was gives no notice.
	if (body->get_param(p_param) != previous) {
		body->notice_change();
	}
}

void Physics2DServerSW::body_apply_torque_impulse(RID p_body, real_t p_impulse) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	// An impulse acts through mass and inertia. Without this, a body whose shapes have just
	// changed would be turned by its former inertia.
	_update_body(body);
	body->apply_torque_impulse(p_impulse);
	body->wake_up();
}

void Physics2DServerSW::body_apply_impulse(RID p_body, const Vector2 &p_position, const Vector2 &p_impulse) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	// The effect of an impulse away from the centre depends on the mass properties, so pending
	// changes must count first.
	_update_body(body);
	body->apply_impulse(p_position, p_impulse);
	body->wake_up();
}

void Physics2DServerSW::body_set_axis_velocity(RID p_body, const Vector2 &p_axis_velocity) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	_update_body(body);
	body->set_axis_velocity(p_axis_velocity);
	body->wake_up();
}

// Only the first body stores the exception. The RID is stored even when no such body exists, and
// then there is just no second body to wake.
void Physics2DServerSW::body_add_collision_exception(RID p_body, RID p_excepted_body) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	body->add_exception(p_excepted_body);
	body->wake_up();
	// The other body may lie on this one.
	if (Body2DSW *excepted_body = find_body(p_excepted_body)) {
		excepted_body->wake_up();
	}
}

void Physics2DServerSW::body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const {
	const Body2DSW *body = bodies.get(p_body);
	FAIL_IF(!body);
	for (const RID &exception : body->collision_exceptions) {
		// Freeing a body doesn't clear its RID from the exceptions of others, so those of bodies
		// that are gone are left out. The list is added to, not emptied first.
		if (bodies.owns(exception)) {
			r_exceptions->push_back(exception);
		}
	}
}

void Physics2DServerSW::body_set_omit_force_integration(RID p_body, bool p_enable) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF(!body);
	body->omit_force_integration = p_enable;
	// Once forces are integrated again they may set the body moving, so only turning the omission
	// off gives notice.
	if (!p_enable) {
		body->notice_change();
	}
}

// The body is shape A and stands still, so the first point of each result pair belongs to it and
// only the other shape moves by `p_motion`.
bool Physics2DServerSW::body_collide_shape(RID p_body, int p_body_shape, RID p_shape, const Transform2D &p_shape_xform,
		const Vector2 &p_motion, Vector2 *r_results, int p_result_max, int &r_result_count) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF_V(!body, false);
	FAIL_INDEX_V(p_body_shape, body->get_shape_count(), false);
	// The shape's place in the body is carried into the space by the body's transform: without
	// rotation or scale, a body at (100, 0) with a shape at (10, 0) tests at (110, 0).
	// `shape_collide` checks `p_shape`.
	return shape_collide(body->get_shape(p_body_shape)->get_self(), body->get_transform() * body->get_shape_transform(p_body_shape),
			Vector2(), p_shape, p_shape_xform, p_motion, r_results, p_result_max, r_result_count);
}

// There is one state object for all bodies. After asking for body A and then for body B, the
// pointer got for A tells about B, so it must be used before the next call. An unknown body gives
// null without a report, but one outside any space is reported.
Physics2DDirectBodyState *Physics2DServerSW::body_get_direct_state(RID p_body) {
	static constexpr const char *message = "Body state is inaccessible right now, wait for iteration or physics process notification.";
	FAIL_IF_V((using_threads && !doing_sync), 0, message);
	Body2DSW *body = find_body(p_body);
	if (!body) {
		return nullptr;
	}
	FAIL_IF_V(!body->get_space(), 0);
	FAIL_IF_V(body->get_space()->is_locked(), 0, message);
	direct_state->body = body;
	return direct_state;
}

bool Physics2DServerSW::body_test_motion(RID p_body, const Transform2D &p_from, const Vector2 &p_motion, bool p_infinite_inertia,
		real_t p_margin, MotionResult *r_result, bool p_exclude_ray_shapes) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF_V(!body, false);
	FAIL_IF_V(!body->get_space(), false);
	// A locked space can't be tested, so the call answers false, which here doesn't mean that the
	// way is free.
	FAIL_IF_V(body->get_space()->is_locked(), false);
	// The test must meet the shapes of all objects as they are now, not as they were at the last
	// step.
	flush_pending_shape_updates();
	return body->get_space()->test_body_motion(body, p_from, p_motion, p_infinite_inertia, p_margin, r_result, p_exclude_ray_shapes);
}

// Returns 0 when the body is unknown, outside any space or in a locked one; `r_recover_motion` and
// `r_results` are then left untouched.
int Physics2DServerSW::body_test_ray_separation(RID p_body, const Transform2D &p_transform, bool p_infinite_inertia,
		Vector2 &r_recover_motion, SeparationResult *r_results, int p_result_max, real_t p_margin) {
	const GuardedRecord body = _guard(bodies.get(p_body));
	FAIL_IF_V(!body, false);
	FAIL_IF_V(!body->get_space(), false);
	FAIL_IF_V(body->get_space()->is_locked(), false);
	// As in `body_test_motion`, this follows the checks, so a refused call leaves the pending
	// updates waiting.
	flush_pending_shape_updates();
	return body->get_space()->test_body_ray_separation(
			body, p_transform, p_infinite_inertia, r_recover_motion, r_results, p_result_max, p_margin);
}
