#include "servers/physics_2d/body_2d_sw.h"

#include "servers/physics_2d/area_2d_sw.h"
#include "servers/physics_2d/constraint_2d_sw.h"
#include "servers/physics_2d/physics_2d_direct_body_state_sw.h"
#include "servers/physics_2d/space_2d_sw.h"

// 0 stands for what is too heavy to move or turn.
static real_t _inverse(real_t p_value) { return p_value > 0 ? real_t(1.0 / p_value) : 0; }

Body2DSW::Body2DSW() : CollisionObject2DSW(KIND_BODY, false), active_link(this), inertia_pending_link(this), state_query_link(this) {}

Body2DSW::~Body2DSW() { memdelete(_force_integration_callback); }

void Body2DSW::set_space(Space2DSW *p_space) {
	if (get_space()) {
		wake_up_neighbours();
		inertia_pending_link.remove_from_list();
		active_link.remove_from_list();
		state_query_link.remove_from_list();
	}
	_change_space(p_space);
	if (get_space()) {
		_queue_inertia_update();
		_update_active_link();
	}
}

void Body2DSW::_on_shapes_changed() {
	_queue_inertia_update();
	wake_up_neighbours();
}

// Activity.

void Body2DSW::_update_active_link() {
	const bool is_stepped = _active && _mode != Physics2DServer::BODY_MODE_STATIC && get_space();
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
	if (p_active != _active) {
		_active = p_active;
		// A body that is woken in the air has no speed yet: it must not count as rested.
		_idle_time = 0;
		_motion = Vector2();
	}
	_update_active_link();
}

void Body2DSW::wake_up() {
	if (get_space() && is_dynamic()) {
		set_active(true);
	}
}

void Body2DSW::wake_up_neighbours() {
	for (const ConstraintEntry &entry : constraint_map) {
		for (int i = 0; i < entry.constraint->body_count; ++i) {
			Body2DSW *body = entry.constraint->bodies[i];
			if (i != entry.index && body && body->_mode == Physics2DServer::BODY_MODE_RIGID) {
				body->set_active(true);
			}
		}
	}
}

// Mass.

void Body2DSW::_queue_inertia_update() {
	if (!_custom_inertia && get_space() && !inertia_pending_link.in_list()) {
		get_space()->inertia_pending_bodies.add(&inertia_pending_link);
	}
}

void Body2DSW::_update_inverse_mass() {
	inv_mass = is_dynamic() ? _inverse(_mass) : 0;
	inv_inertia = _mode == Physics2DServer::BODY_MODE_RIGID ? _inverse(_inertia) : 0;
}

void Body2DSW::update_mass_properties() {
	if (_mode == Physics2DServer::BODY_MODE_RIGID && !_custom_inertia) {
		// The mass is shared out by the rectangles that the broad phase has.
		real_t total_area = 0;
		for (const Shape &shape : shapes) {
			total_area += shape.aabb.get_area();
		}
		_inertia = 0;
		for (const Shape &shape : shapes) {
			if (shape.disabled || !(total_area > 0)) {
				continue;
			}
			const real_t mass = shape.aabb.get_area() * _mass / total_area;
			_inertia += shape.shape->get_moment_of_inertia(mass, shape.local_transform.get_scale()) +
					mass * shape.local_transform.get_origin().length_squared();
		}
	}
	_update_inverse_mass();
}

// Settings.

void Body2DSW::set_mode(Physics2DServer::BodyMode p_mode) {
	const Physics2DServer::BodyMode previous = std::exchange(_mode, p_mode);
	switch (p_mode) {
		case Physics2DServer::BODY_MODE_STATIC:
		case Physics2DServer::BODY_MODE_KINEMATIC: {
			const bool is_kinematic = p_mode == Physics2DServer::BODY_MODE_KINEMATIC;
			_set_inv_transform(get_transform().affine_inverse());
			_set_broadphase_static(!is_kinematic);
			set_active(is_kinematic && can_report_contacts());
			linear_velocity = Vector2();
			angular_velocity = 0;
			if (is_kinematic && previous != p_mode) {
				_kinematic_transform_pending = true;
				_next_transform = get_transform();
			}
		} break;
		case Physics2DServer::BODY_MODE_RIGID:
		case Physics2DServer::BODY_MODE_CHARACTER:
			_set_broadphase_static(false);
			set_active(true);
			if (p_mode == Physics2DServer::BODY_MODE_CHARACTER) {
				angular_velocity = 0;
			} else {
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
		case Physics2DServer::BODY_PARAM_FRICTION: friction = p_value; break;
		case Physics2DServer::BODY_PARAM_MASS:
			FAIL_IF(p_value <= 0);
			FAIL_IF(!std::isfinite(p_value));
			_mass = p_value;
			_update_inverse_mass();
			_queue_inertia_update();
			break;
		case Physics2DServer::BODY_PARAM_INERTIA:
			_custom_inertia = p_value > 0;
			if (_custom_inertia) {
				_inertia = p_value;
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
		case Physics2DServer::BODY_PARAM_MASS: return _mass;
		case Physics2DServer::BODY_PARAM_INERTIA: return _inertia;
		case Physics2DServer::BODY_PARAM_GRAVITY_SCALE: return gravity_scale;
		case Physics2DServer::BODY_PARAM_LINEAR_DAMP: return linear_damp;
		case Physics2DServer::BODY_PARAM_ANGULAR_DAMP: return angular_damp;
		default: return 0;
	}
}

void Body2DSW::_place(const Transform2D &p_transform) {
	// Those that lay on the body lose their pairs with it when it is gone at once.
	wake_up_neighbours();
	_set_transform(p_transform);
	_set_inv_transform(p_transform.affine_inverse());
}

void Body2DSW::set_state(Physics2DServer::BodyState p_state, const Variant &p_value) {
	switch (p_state) {
		case Physics2DServer::BODY_STATE_TRANSFORM: {
			Transform2D transform = p_value;
			FAIL_IF(!_is_finite(transform));
			if (_mode == Physics2DServer::BODY_MODE_KINEMATIC) {
				_next_transform = transform;
				set_active(true);
				if (_kinematic_transform_pending) {
					_place(transform);
					_kinematic_transform_pending = false;
				}
			} else if (_mode == Physics2DServer::BODY_MODE_STATIC) {
				_place(transform);
				wake_up_neighbours();
			} else {
				transform.orthonormalize();
				if (transform == get_transform()) {
					return;
				}
				_place(transform);
				wake_up();
			}
		} break;
		case Physics2DServer::BODY_STATE_LINEAR_VELOCITY:
			linear_velocity = p_value;
			wake_up();
			break;
		case Physics2DServer::BODY_STATE_ANGULAR_VELOCITY:
			angular_velocity = p_value;
			wake_up();
			break;
		case Physics2DServer::BODY_STATE_SLEEPING:
			if (!is_dynamic()) {
				break;
			}
			if (bool(p_value)) {
				linear_velocity = Vector2();
				angular_velocity = 0;
				set_active(false);
			} else {
				set_active(true);
			}
			break;
		case Physics2DServer::BODY_STATE_CAN_SLEEP:
			can_sleep = p_value;
			if (_mode == Physics2DServer::BODY_MODE_RIGID && !can_sleep) {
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
		case Physics2DServer::BODY_STATE_SLEEPING: return !_active;
		case Physics2DServer::BODY_STATE_CAN_SLEEP: return can_sleep;
	}
	return Variant();
}

void Body2DSW::set_axis_velocity(const Vector2 &p_axis_velocity) {
	const Vector2 axis = p_axis_velocity.normalized();
	linear_velocity = linear_velocity - axis * axis.dot(linear_velocity) + p_axis_velocity;
}

// Neighbours.

void Body2DSW::remove_constraint(Constraint2DSW *p_constraint) {
	ConstraintEntry *entry = std::lower_bound(constraint_map.begin(), constraint_map.end(), p_constraint,
			[](const ConstraintEntry &p_a, const Constraint2DSW *p_b) { return p_a.constraint->creation_number < p_b->creation_number; });
	if (entry != constraint_map.end() && entry->constraint == p_constraint) {
		constraint_map.remove(uint32_t(entry - constraint_map.begin()));
	}
}

void Body2DSW::detach_constraints() {
	for (const ConstraintEntry &entry : constraint_map) {
		entry.constraint->detach_body(this);
	}
	constraint_map.clear();
}

void Body2DSW::add_area(Area2DSW *p_area) {
	for (AreaCMP &entry : _areas) {
		if (entry.area == p_area) {
			++entry.ref_count;
			return;
		}
	}
	uint32_t position = 0;
	while (position < _areas.size() && _areas[position].area->priority <= p_area->priority) {
		++position;
	}
	_areas.insert(position, { p_area, 1 });
}

void Body2DSW::remove_area(Area2DSW *p_area) {
	for (uint32_t i = 0; i < _areas.size(); ++i) {
		if (_areas[i].area == p_area) {
			if (--_areas[i].ref_count < 1) {
				_areas.remove(i);
			}
			return;
		}
	}
}

void Body2DSW::set_max_contacts_reported(int p_size) {
	contacts.resize(p_size);
	contact_count = 0;
	if (_mode == Physics2DServer::BODY_MODE_KINEMATIC && can_report_contacts()) {
		set_active(true);
	}
}

void Body2DSW::add_contact(const Vector2 &p_local_pos, const Vector2 &p_local_normal, real_t p_depth, int p_local_shape,
		const Vector2 &p_collider_pos, int p_collider_shape, ObjectID p_collider_instance_id, const RID &p_collider,
		const Vector2 &p_collider_velocity_at_pos) {
	if (contacts.empty()) {
		return;
	}
	Contact *reported = contacts.ptrw();
	int index = contact_count;
	if (contact_count < contacts.size()) {
		++contact_count;
	} else {
		index = 0;
		for (int i = 1; i < contact_count; ++i) {
			if (reported[i].depth < reported[index].depth) {
				index = i;
			}
		}
		if (p_depth <= reported[index].depth) {
			return;
		}
	}
	reported[index] = { p_local_pos, p_local_normal, p_depth, p_local_shape, p_collider_pos, p_collider_shape, p_collider_instance_id,
		p_collider, p_collider_velocity_at_pos };
}

// Queries.

void Body2DSW::set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_user_data) {
	memdelete(_force_integration_callback);
	_force_integration_callback = p_id ? memnew(ForceIntegrationCallback) : nullptr;
	if (p_id) {
		*_force_integration_callback = { p_id, p_method, p_user_data };
	}
}

void Body2DSW::run_state_query() {
	Physics2DDirectBodyStateSW *state = Physics2DDirectBodyStateSW::singleton;
	if (!_force_integration_callback || !state) {
		return;
	}
	const ObjectHolder receiver(_force_integration_callback->object_id);
	if (!receiver) {
		set_force_integration_callback(0, StringName());
		return;
	}
	state->body = this;
	// The receiver may replace the record.
	const StringName method = _force_integration_callback->method;
	const Variant arguments[] = { state, _force_integration_callback->user_data };
	const Variant *argument_pointers[] = { &arguments[0], &arguments[1] };
	Variant::CallError error;
	receiver->call(method, argument_pointers, arguments[1].get_type() == Variant::NIL ? 1 : 2, error);
}

// Step.

void Body2DSW::_add_area_effects(const Area2DSW *p_area) {
	if (p_area->gravity_is_point) {
		const Vector2 way = p_area->get_transform().xform(p_area->gravity_vector) - get_transform().get_origin();
		const real_t falloff = p_area->gravity_distance_scale > 0 ? way.length() * p_area->gravity_distance_scale + 1 : 1;
		total_gravity += way.normalized() * (p_area->gravity / (falloff * falloff));
	} else {
		total_gravity += p_area->gravity_vector * p_area->gravity;
	}
	total_linear_damp += p_area->linear_damp;
	total_angular_damp += p_area->angular_damp;
}

void Body2DSW::_combine_area_effects(const Area2DSW *p_default_area) {
	total_gravity = Vector2();
	total_linear_damp = 0;
	total_angular_damp = 0;

	// Priorities may have changed since the areas were entered; as a rule nothing moves.
	for (uint32_t i = 1; i < _areas.size(); ++i) {
		for (uint32_t j = i; j > 0 && _areas[j].area->priority < _areas[j - 1].area->priority; --j) {
			SWAP(_areas[j], _areas[j - 1]);
		}
	}
	for (uint32_t i = _areas.size(); i-- > 0;) {
		const Area2DSW *area = _areas[i].area;
		const Physics2DServer::AreaSpaceOverrideMode mode = area->get_space_override_mode();
		switch (mode) {
			case Physics2DServer::AREA_SPACE_OVERRIDE_REPLACE:
			case Physics2DServer::AREA_SPACE_OVERRIDE_REPLACE_COMBINE:
				total_gravity = Vector2();
				total_linear_damp = 0;
				total_angular_damp = 0;
				[[fallthrough]];
			case Physics2DServer::AREA_SPACE_OVERRIDE_COMBINE:
			case Physics2DServer::AREA_SPACE_OVERRIDE_COMBINE_REPLACE: _add_area_effects(area); break;
			default: break;
		}
		if (mode == Physics2DServer::AREA_SPACE_OVERRIDE_REPLACE || mode == Physics2DServer::AREA_SPACE_OVERRIDE_COMBINE_REPLACE) {
			return;
		}
	}
	_add_area_effects(p_default_area);
}

void Body2DSW::integrate_forces(real_t p_step) {
	if (_mode == Physics2DServer::BODY_MODE_STATIC) {
		return;
	}
	const Area2DSW *def_area = get_space()->get_default_area();
	FAIL_IF(!def_area);

	_combine_area_effects(def_area);
	total_gravity *= gravity_scale;
	if (angular_damp >= 0) {
		total_angular_damp = angular_damp;
	}
	if (linear_damp >= 0) {
		total_linear_damp = linear_damp;
	}

	if (_mode == Physics2DServer::BODY_MODE_KINEMATIC) {
		_motion = _next_transform.get_origin() - get_transform().get_origin();
		linear_velocity = _motion / p_step;
		const real_t turn = _next_transform.get_rotation() - get_transform().get_rotation();
		angular_velocity = real_t(std::remainder(double(turn), 2 * Math_PI) / p_step);
		_update_broadphase_rects_swept(_motion);
	} else {
		if (!omit_force_integration) {
			linear_velocity = linear_velocity * MAX(real_t(0), 1 - p_step * total_linear_damp) +
					(total_gravity * _mass + applied_force) * inv_mass * p_step;
			angular_velocity = angular_velocity * MAX(real_t(0), 1 - p_step * total_angular_damp) + applied_torque * inv_inertia * p_step;
		}
		if (ccd_mode != Physics2DServer::CCD_MODE_DISABLED) {
			_motion = linear_velocity * p_step;
			_update_broadphase_rects_swept(_motion);
		}
	}
	bias_linear_velocity = Vector2();
	bias_angular_velocity = 0;
	contact_count = 0;
}

void Body2DSW::integrate_velocities(real_t p_step) {
	if (_mode == Physics2DServer::BODY_MODE_STATIC) {
		return;
	}
	if (_force_integration_callback && !state_query_link.in_list()) {
		get_space()->state_query_bodies.add(&state_query_link);
	}
	if (_mode == Physics2DServer::BODY_MODE_KINEMATIC) {
		_set_transform(_next_transform, false);
		_set_inv_transform(_next_transform.affine_inverse());
		if (linear_velocity != Vector2() || angular_velocity != 0) {
			// What sleeps on the body must notice when it goes.
			wake_up_neighbours();
		} else if (!can_report_contacts()) {
			set_active(false);
		}
		return;
	}
	const real_t angle = get_transform().get_rotation() + (angular_velocity + bias_angular_velocity) * p_step;
	const Vector2 origin = get_transform().get_origin() + (linear_velocity + bias_linear_velocity) * p_step;
	const Transform2D transform(angle, origin);
	if (unlikely(!_is_finite(transform))) {
		linear_velocity = Vector2();
		angular_velocity = 0;
		FAIL_NOW("A body moved beyond all numbers; it stays where it was, without speed.");
	}
	_set_transform(transform, ccd_mode == Physics2DServer::CCD_MODE_DISABLED);
	_set_inv_transform(transform.inverse());
}

bool Body2DSW::test_sleep(real_t p_step) {
	if (!is_dynamic()) {
		return true;
	}
	if (_mode == Physics2DServer::BODY_MODE_CHARACTER) {
		return !_active;
	}
	if (!can_sleep) {
		return false;
	}
	const Space2DSW *space = get_space();
	const real_t linear_threshold = space->body_linear_velocity_sleep_threshold;
	if (std::abs(angular_velocity) < space->body_angular_velocity_sleep_threshold &&
			linear_velocity.length_squared() < linear_threshold * linear_threshold) {
		_idle_time += p_step;
		return _idle_time > space->body_time_to_sleep;
	}
	_idle_time = 0;
	return false;
}
