/*
 * Holds a body's state, decides whether steps visit it, and moves it. In a step `integrate_forces`
 * sets the velocities, constraints may then change them through impulses, `integrate_velocities`
 * turns them into a new transform, and `test_sleep` measures rest. Kinematic bodies go the other
 * way: their velocity is derived from the transform they were given. Work for later is queued
 * through links in the space's lists, so it needs a space. Most setters also wake the body or its
 * neighbours, since a sleeping body would not notice the change.
 */
#include "servers/physics_2d/body_2d_sw.h"

#include "servers/physics_2d/physics_2d_direct_body_state_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

// 0 stands for what is too heavy to move or turn.
static real_t _inverse(real_t p_value) { return p_value > 0 ? real_t(1.0 / p_value) : 0; }

Body2DSW::Body2DSW() : CollisionObject2DSW(KIND_BODY, false), active_link(this), inertia_pending_link(this), state_query_link(this) {}

Body2DSW::~Body2DSW() { memdelete(force_integration_callback); }

void Body2DSW::set_space(Space2DSW *p_space) {
	// Neighbours are woken first, while the constraints that lead to them still exist.
	if (get_space()) {
		wake_up_neighbours();
		_change_space(nullptr);
		// Pairs that ended may have woken the body.
		inertia_pending_link.remove_from_list();
		active_link.remove_from_list();
		state_query_link.remove_from_list();
	}
	if (p_space) {
		_change_space(p_space);
		// Without a space nothing could be queued, so a change of shape or mass made outside is
		// caught up with here.
		_queue_inertia_update();
		_update_active_link();
		first_time_kinematic = true;
	}
}

void Body2DSW::_on_shapes_changed() {
	_queue_inertia_update();
	notice_change();
	wake_up_neighbours();
}

// Activity.

void Body2DSW::_update_active_link() {
	// Keeps one rule: the body is in the active list exactly while it is active, not static and in
	// a space. Whoever changes one of the three must call this afterwards.
	const bool is_stepped = active && mode != Physics2DServer::BODY_MODE_STATIC && get_space();
	if (is_stepped == active_link.in_list()) {
		return;
	}
	if (is_stepped) {
		get_space()->active_bodies.add(&active_link);
	} else {
		active_link.remove_from_list();
	}
}

void Body2DSW::set_active(bool p_active) {
	if (p_active != active) {
		active = p_active;
		if (active) {
			// A body that is woken in the air has no speed yet: it must not count as rested.
			still_time = 0;
			// It may be woken in the middle of a step.
			bias_linear_velocity = Vector2();
			bias_angular_velocity = 0;
		}
		// The way of an earlier step must not pass for that of the current one.
		motion = Vector2();
	}
	// Runs even when the flag stays the same, because `set_mode` changes the mode before it comes
	// here.
	_update_active_link();
}

void Body2DSW::put_to_sleep() {
	set_active(false);
	// This 0 tells a body that was sent to sleep from one that came to rest by itself, whose time
	// stays above 0. `notice_change` wakes only the second kind.
	still_time = 0;
}

void Body2DSW::wake_up() {
	if (get_space() && is_dynamic()) {
		set_active(true);
	}
}

// A body that is awake but nearly at rest merely starts counting anew.
void Body2DSW::notice_change() {
	if (still_time > 0) {
		still_time = 0;
		wake_up();
	}
}

void Body2DSW::wake_up_neighbours() {
	for (const ConstraintMap<Constraint2DSW>::Entry &entry : constraint_map) {
		// While this body is in the active list the step reaches its constraints through it.
		// Otherwise they have to see to it themselves that they are visited.
		if (!active_link.in_list()) {
			entry.constraint->body_changed();
		}
		for (int i = 0; i < entry.constraint->body_count; ++i) {
			Body2DSW *body = entry.constraint->bodies[i];
			// Joints may have lost a body, so an entry can be null. Characters are passed over;
			// only rigid bodies are woken.
			if (i != entry.index && body && body->mode == Physics2DServer::BODY_MODE_RIGID) {
				body->set_active(true);
			}
		}
	}
}

// Mass.

void Body2DSW::_queue_inertia_update() {
	// An inertia that was set by hand is never replaced by a computed one. The link keeps the body
	// from being queued twice.
	if (!custom_inertia && get_space() && !inertia_pending_link.in_list()) {
		get_space()->inertia_pending_bodies.add(&inertia_pending_link);
	}
}

// Characters keep an inverse mass but get no inverse inertia, so impulses push them without
// turning them.
void Body2DSW::_update_inverse_mass() {
	inv_mass = is_dynamic() ? _inverse(mass) : 0;
	inv_inertia = mode == Physics2DServer::BODY_MODE_RIGID ? _inverse(inertia) : 0;
}

void Body2DSW::update_mass_properties() {
	if (mode == Physics2DServer::BODY_MODE_RIGID && !custom_inertia) {
		// The mass is shared out by the rectangles that the broad phase has.
		real_t total_area = 0;
		for (const Shape &shape : shapes) {
			total_area += shape.aabb.get_area();
		}
		inertia = 0;
		for (const Shape &shape : shapes) {
			if (shape.disabled || !(total_area > 0)) {
				continue;
			}
			// With mass 6 and rectangles of area 1 and 2, the shapes get 2 and 4. The second term
			// is for the distance from the body's origin: a share of 4 at distance 3 adds 4 * 9 =
			// 36.
			const real_t shape_mass = shape.aabb.get_area() * mass / total_area;
			inertia += shape.shape->get_moment_of_inertia(shape_mass, shape.local_transform.get_scale()) +
					shape_mass * shape.local_transform.get_origin().length_squared();
		}
	}
	_update_inverse_mass();
}

// Settings.

void Body2DSW::set_mode(Physics2DServer::BodyMode p_mode) {
	// The new mode must be in place before the calls below, since `set_active` and the inertia
	// queue go by it.
	const Physics2DServer::BodyMode previous = std::exchange(mode, p_mode);
	switch (p_mode) {
		case Physics2DServer::BODY_MODE_STATIC:
		case Physics2DServer::BODY_MODE_KINEMATIC: {
			const bool is_kinematic = p_mode == Physics2DServer::BODY_MODE_KINEMATIC;
			_set_inv_transform(get_transform().affine_inverse());
			// Pairs with areas begin anew with that, and must know whether a step still visits the body.
			set_active(is_kinematic && can_report_contacts());
			_set_broadphase_static(!is_kinematic);
			linear_velocity = Vector2();
			angular_velocity = 0;
			// No step forgets those of static bodies.
			bias_linear_velocity = Vector2();
			bias_angular_velocity = 0;
			// Aiming at the present place keeps the first step from moving the body to a target
			// left over from an earlier time as kinematic.
			if (is_kinematic && previous != p_mode) {
				first_time_kinematic = true;
				new_transform = get_transform();
			}
		} break;
		case Physics2DServer::BODY_MODE_RIGID:
		case Physics2DServer::BODY_MODE_CHARACTER:
			_set_broadphase_static(false);
			set_active(true);
			if (p_mode == Physics2DServer::BODY_MODE_CHARACTER) {
				angular_velocity = 0;
			} else {
				// Inertia is computed for rigid bodies only, so the value may be outdated after
				// another mode.
				_queue_inertia_update();
			}
			break;
		default: return;
	}
	_update_inverse_mass();
}

void Body2DSW::set_param(Physics2DServer::BodyParameter p_param, real_t p_value) {
	switch (p_param) {
		case Physics2DServer::BODY_PARAM_BOUNCE: bounce = p_value; break;
		case Physics2DServer::BODY_PARAM_FRICTION:
			// A dynamic body isn't treated this way: only under a resting one that stays put can
			// others sleep unaware of the change.
			if (!is_dynamic() && friction != p_value) {
				// What lies on it may slide now.
				wake_up_neighbours();
			}
			friction = p_value;
			break;
		case Physics2DServer::BODY_PARAM_MASS:
			FAIL_IF(p_value <= 0);
			FAIL_IF(!std::isfinite(p_value));
			mass = p_value;
			// The inverse mass holds at once, while the inertia that follows from the mass waits
			// for `update_mass_properties`.
			_update_inverse_mass();
			_queue_inertia_update();
			break;
		case Physics2DServer::BODY_PARAM_INERTIA:
			// A value of 0 or less gives the inertia back to the shapes.
			custom_inertia = p_value > 0;
			if (custom_inertia) {
				inertia = p_value;
				_update_inverse_mass();
			} else {
				_queue_inertia_update();
			}
			break;
		case Physics2DServer::BODY_PARAM_GRAVITY_SCALE: gravity_scale = p_value; break;
		case Physics2DServer::BODY_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
		case Physics2DServer::BODY_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
		default: break;
	}
}

real_t Body2DSW::get_param(Physics2DServer::BodyParameter p_param) const {
	switch (p_param) {
		case Physics2DServer::BODY_PARAM_BOUNCE: return bounce;
		case Physics2DServer::BODY_PARAM_FRICTION: return friction;
		case Physics2DServer::BODY_PARAM_MASS: return mass;
		case Physics2DServer::BODY_PARAM_INERTIA: return inertia;
		case Physics2DServer::BODY_PARAM_GRAVITY_SCALE: return gravity_scale;
		case Physics2DServer::BODY_PARAM_LINEAR_DAMP: return linear_damp;
		case Physics2DServer::BODY_PARAM_ANGULAR_DAMP: return angular_damp;
		default: return 0;
	}
}

void Body2DSW::_place(const Transform2D &p_transform) {
	// Bodies that lay on this one lose their pairs with it when it is gone at once.
	wake_up_neighbours();
	_set_transform(p_transform);
	_set_inv_transform(p_transform.affine_inverse());
}

void Body2DSW::finish_way() {
	if (mode == Physics2DServer::BODY_MODE_KINEMATIC && !force_integration_callback) {
		_place(new_transform);
	}
}

void Body2DSW::set_state(Physics2DServer::BodyState p_state, const Variant &p_value) {
	switch (p_state) {
		case Physics2DServer::BODY_STATE_TRANSFORM: {
			Transform2D transform = p_value;
			FAIL_IF(!_is_finite(transform));
			// Normally only a target for the next step, so that the body pushes what is in its
			// way. It is activated because a kinematic body at rest has left the active list.
			if (mode == Physics2DServer::BODY_MODE_KINEMATIC) {
				new_transform = transform;
				set_active(true);
				if (first_time_kinematic || !get_space()) {
					// There is no way to go from where it was in another world, or before it was taken out.
					is_placed_anew = get_space() && transform != get_transform();
					_place(transform);
				}
			} else if (mode == Physics2DServer::BODY_MODE_STATIC) {
				_place(transform);
				wake_up_neighbours();
			} else {
				// Scale is dropped before the comparison. Setting the same place again then
				// returns early and doesn't wake a sleeping body.
				transform.orthonormalize();
				if (transform == get_transform()) {
					return;
				}
				_place(transform);
				wake_up();
			}
		} break;
		case Physics2DServer::BODY_STATE_LINEAR_VELOCITY:
		case Physics2DServer::BODY_STATE_ANGULAR_VELOCITY: {
			// Kept for comparison, so that setting the same velocity at every frame doesn't keep
			// the neighbours of a static body awake.
			const Vector2 old_linear_velocity = linear_velocity;
			const real_t old_angular_velocity = angular_velocity;
			if (p_state == Physics2DServer::BODY_STATE_LINEAR_VELOCITY) {
				linear_velocity = p_value;
			} else {
				angular_velocity = p_value;
			}
			if (mode == Physics2DServer::BODY_MODE_STATIC &&
					(linear_velocity != old_linear_velocity || angular_velocity != old_angular_velocity)) {
				// It moves what lies on it.
				wake_up_neighbours();
			}
			wake_up();
		} break;
		case Physics2DServer::BODY_STATE_SLEEPING:
			if (!is_dynamic()) {
				break;
			}
			if (bool(p_value)) {
				// Otherwise the body would go on with its old speed when it wakes.
				linear_velocity = Vector2();
				angular_velocity = 0;
				put_to_sleep();
			} else {
				set_active(true);
			}
			break;
		case Physics2DServer::BODY_STATE_CAN_SLEEP:
			can_sleep = p_value;
			if (mode == Physics2DServer::BODY_MODE_RIGID && !can_sleep) {
				set_active(true);
			}
			break;
	}
}

Variant Body2DSW::get_state(Physics2DServer::BodyState p_state) const {
	switch (p_state) {
		case Physics2DServer::BODY_STATE_TRANSFORM: return get_transform();
		case Physics2DServer::BODY_STATE_LINEAR_VELOCITY: return linear_velocity;
		case Physics2DServer::BODY_STATE_ANGULAR_VELOCITY: return angular_velocity;
		case Physics2DServer::BODY_STATE_SLEEPING: return !active;
		case Physics2DServer::BODY_STATE_CAN_SLEEP: return can_sleep;
	}
	return Variant();
}

// For a velocity of (3, 4) and an argument of (10, 0), the part along the axis, (3, 0), is taken
// out and (10, 0) put in: the result is (10, 4).
void Body2DSW::set_axis_velocity(const Vector2 &p_axis_velocity) {
	const Vector2 axis = p_axis_velocity.normalized();
	linear_velocity = linear_velocity - axis * axis.dot(linear_velocity) + p_axis_velocity;
}

// Neighbours.

void Body2DSW::detach_constraints() {
	for (const ConstraintMap<Constraint2DSW>::Entry &entry : constraint_map) {
		entry.constraint->detach_body(this);
	}
	constraint_map.clear();
}

void Body2DSW::set_max_contacts_reported(int p_size) {
	FAIL_IF(p_size < 0);
	max_contacts_reported = p_size;
	contacts.reset();
	contact_count = 0;
	// A kinematic body at rest isn't stepped, and without steps it would report nothing.
	if (mode == Physics2DServer::BODY_MODE_KINEMATIC && can_report_contacts()) {
		set_active(true);
	}
}

void Body2DSW::add_contact(const Contact &p_contact) {
	const int place =
			can_report_contacts() ? find_contact_place(contacts.ptr(), contact_count, max_contacts_reported, p_contact.depth) : -1;
	if (place < 0) {
		return;
	}
	// `contacts` keeps its size between steps while the count starts at 0, so a place below the
	// size holds an outdated contact or a shallower one that gives way.
	if (uint32_t(place) == contacts.size()) {
		contacts.push_back(p_contact);
	} else {
		contacts[place] = p_contact;
	}
}

// Queries.

void Body2DSW::set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_user_data) {
	memdelete(force_integration_callback);
	force_integration_callback = p_id ? memnew(ForceIntegrationCallback) : nullptr;
	if (p_id) {
		*force_integration_callback = { p_id, p_method, p_user_data };
	}
}

void Body2DSW::run_state_query(const MainFirstMutex &p_lock) {
	Physics2DDirectBodyStateSW *state = Physics2DDirectBodyStateSW::singleton;
	if (!force_integration_callback || !state) {
		return;
	}
	// One state object serves all bodies, so it is pointed at this one right before the call.
	state->body = this;
	// A call that fails ends the callback, so it isn't tried again after every step.
	if (!force_integration_callback->call(state, p_lock)) {
		set_force_integration_callback(0, StringName());
	}
}

// Step.

void Body2DSW::integrate_forces(real_t p_step) {
	if (mode == Physics2DServer::BODY_MODE_STATIC) {
		return;
	}
	const Area2DSW *def_area = get_space()->get_default_area();
	FAIL_IF(!def_area);

	const AreaEffects<Vector2> effects = areas.combine(def_area, get_transform().get_origin());
	total_gravity = effects.gravity * gravity_scale;
	// A damping of 0 is the body's own choice and counts; only a negative one leaves it to the
	// areas.
	total_linear_damp = linear_damp >= 0 ? linear_damp : effects.linear_damp;
	total_angular_damp = angular_damp >= 0 ? angular_damp : effects.angular_damp;

	if (mode == Physics2DServer::BODY_MODE_KINEMATIC) {
		// From here on a new transform is a target to move to, no longer a place to appear at.
		first_time_kinematic = false;
		motion = new_transform.get_origin() - get_transform().get_origin();
		// Contacts then see how fast the body pushes: 2 units in a step of 0.5 s make 4 units per
		// second.
		linear_velocity = motion / p_step;
		// Who is mirrored faces the other way without a turn.
		const bool is_flipped = new_transform.basis_determinant() * get_transform().basis_determinant() < 0;
		const real_t turn = is_flipped ? 0 : new_transform.get_rotation() - get_transform().get_rotation();
		// Takes the shorter way round. From 170 to -170 degrees the difference is -340, which
		// becomes a turn of 20.
		angular_velocity = real_t(std::remainder(double(turn), 2 * Math_PI) / p_step);
		_update_broadphase_rects_swept(motion);
	} else {
		if (!omit_force_integration) {
			// The factor stops at 0, since strong damping would otherwise reverse the motion: 1 -
			// 0.5 * 4 is -1. Mass cancels out for gravity but not for forces: mass 2, gravity 10
			// and force 4 give (20 + 4) * 0.5 = 12 per second.
			linear_velocity = linear_velocity * MAX(real_t(0), 1 - p_step * total_linear_damp) +
					(total_gravity * mass + applied_force) * inv_mass * p_step;
			angular_velocity = angular_velocity * MAX(real_t(0), 1 - p_step * total_angular_damp) + applied_torque * inv_inertia * p_step;
		}
		if (ccd_mode != Physics2DServer::CCD_MODE_DISABLED) {
			// The rectangles are stretched along the way, so that pairs exist with what the body
			// would otherwise jump over.
			motion = linear_velocity * p_step;
			_update_broadphase_rects_swept(motion);
		}
	}
	// Cleared before the constraints are solved; what they add then serves this step's
	// `integrate_velocities` only.
	bias_linear_velocity = Vector2();
	bias_angular_velocity = 0;
	ways_out.begin_step();
	contact_count = 0;
}

void Body2DSW::integrate_velocities(real_t p_step) {
	if (mode == Physics2DServer::BODY_MODE_STATIC) {
		return;
	}
	if (force_integration_callback && !state_query_link.in_list()) {
		get_space()->state_query_bodies.add(&state_query_link);
	}
	if (mode == Physics2DServer::BODY_MODE_KINEMATIC) {
		// The broad phase knows the way already, for shapes that stay as they are.
		const bool is_reshaped = new_transform.untranslated() != get_transform().untranslated();
		if (is_reshaped || linear_velocity != Vector2() || angular_velocity != 0) {
			// What sleeps on the body must notice when it goes, while they are still neighbours.
			wake_up_neighbours();
		} else if (!can_report_contacts() && !is_placed_anew) {
			set_active(false);
		}
		is_placed_anew = false;
		_set_transform(new_transform, is_reshaped);
		_set_inv_transform(new_transform.affine_inverse());
		return;
	}
	// The bias goes into the position but not into the velocity, so bodies pushed apart don't fly
	// on.
	const real_t angle = get_transform().get_rotation() + (angular_velocity + bias_angular_velocity) * p_step;
	const Vector2 origin = get_transform().get_origin() + (linear_velocity + bias_linear_velocity) * p_step;
	Transform2D transform(angle, origin);
	// An angle can't express a mirrored body, so its second axis is turned round again.
	if (get_transform().basis_determinant() < 0) {
		transform[1] = -transform[1];
	}
	if (unlikely(!_is_finite(transform))) {
		linear_velocity = Vector2();
		angular_velocity = 0;
		FAIL_NOW("A body moved beyond all numbers; it stays where it was, without speed.");
	}
	// With continuous detection the rectangles already cover the whole way and are left alone.
	_set_transform(transform, ccd_mode == Physics2DServer::CCD_MODE_DISABLED);
	// The transform has no scale here, so the plain inverse is enough. Kinematic ones may be
	// scaled and need the affine one.
	_set_inv_transform(transform.inverse());
}

bool Body2DSW::test_sleep(real_t p_step) {
	// What isn't dynamic must not keep others awake.
	if (!is_dynamic()) {
		return true;
	}
	// Characters don't fall asleep by resting. An awake one answers no, and only one that was put
	// to sleep answers yes.
	if (mode == Physics2DServer::BODY_MODE_CHARACTER) {
		return !active;
	}
	if (!can_sleep) {
		return false;
	}
	const Space2DSW *space = get_space();
	const real_t linear_threshold = space->body_linear_velocity_sleep_threshold;
	if (std::abs(angular_velocity) < space->body_angular_velocity_sleep_threshold &&
			linear_velocity.length_squared() < linear_threshold * linear_threshold) {
		still_time += p_step;
		// The time must be exceeded, not just reached: with a limit of 0.5 s and steps of 0.25 s
		// the third quiet step is the first to say yes.
		return still_time > space->body_time_to_sleep;
	}
	// A single step above either threshold starts the count from the beginning.
	still_time = 0;
	return false;
}
