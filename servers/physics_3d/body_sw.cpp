/*
 * Carries one body through the physics step and keeps what follows from its shapes, mode and
 * transform up to date. For a dynamic body, `integrate_forces` turns forces into velocities, the
 * constraints change them, and `integrate_velocities` turns them into a new transform. A kinematic
 * body goes the other way: its target is given in `new_transform` and its velocity is derived from
 * the distance. Mass data is worked out in the body's own axes by `update_inertias` and turned to
 * world axes by `_update_transform_dependant`, which must therefore follow when a dynamic body is
 * moved. Whoever changes `active` must also call `_update_active_list`, so that the space's list
 * agrees.
 */
#include "servers/physics_3d/body_sw.h"

#include "servers/physics_3d/direct_body_state_sw.h"
#include "servers/physics_3d/space_sw.h"

#include <atomic>

BodySW::BodySW() : CollisionObjectSW(TYPE_BODY) { _set_static(false); }

BodySW::~BodySW() {
	// The index is this body's place in the constraint's own array of bodies.
	for (const ConstraintMap<ConstraintSW>::Entry &entry : constraint_map) {
		entry.constraint->detach_body(entry.index);
	}
	if (PhysicsDirectBodyStateSW *state = PhysicsDirectBodyStateSW::singleton) {
		// The main thread may turn to the next body while another one frees this.
		BodySW *self = this;
		// Clears the shared state only if it still points to this body; another body that has
		// taken its place stays. A failed exchange writes the value it found into `self`, which is
		// why that is a local copy.
		std::atomic_ref(state->body).compare_exchange_strong(self, nullptr);
	}
}

void BodySW::_shapes_changed() {
	_update_inertia();
	notice_change();
}

// Does nothing outside a space. `set_space` calls it when the body enters one, which catches up on
// shapes, mode and mass that were set before.
void BodySW::_update_inertia() {
	if (get_space()) {
		update_inertias();
	}
}

// Static and kinematic bodies get no inverse mass and no inverse inertia. A character keeps its
// inverse mass but has an inverse inertia of zero, so impulses move it and never turn it. Only
// rigid bodies get past the reset to the sums over their shapes.
void BodySW::update_inertias() {
	inv_inertia = Vector3();
	center_of_mass_local = Vector3();
	principal_inertia_axes_local = Basis();
	inv_mass = is_dynamic() ? 1 / mass : 0;

	if (mode == PhysicsServer::BODY_MODE_RIGID) {
		const int count = get_shape_count();
		real_t total_area = 0;
		for (int i = 0; i < count; ++i) {
			total_area += get_shape_area(i);
		}
		// Rays have no size and planes no end: then all shapes weigh the same.
		const bool has_size = total_area > 0 && std::isfinite(total_area);
		// Shares the mass out by area: with a mass of 8 and areas of 1 and 3 the shapes weigh 2
		// and 6. If one of the two were a plane, each would weigh 4. Without shapes the loops
		// don't run, so nothing is divided by a count of 0.
		const auto get_shape_mass = [&](int p_index) { return has_size ? get_shape_area(p_index) * mass / total_area : mass / count; };

		for (int i = 0; i < count; ++i) {
			center_of_mass_local += get_shape_transform(i).origin * get_shape_mass(i);
		}
		// Makes the sum a weighted mean: 2 kg at x = 0 and 6 kg at x = 4 give 24 / 8 = 3.
		center_of_mass_local /= mass;

		// A default basis is the identity, so this is the zero matrix to add to.
		Basis inertia = Basis() * 0;
		bool has_inertia = false;
		for (int i = 0; i < count; ++i) {
			if (is_shape_disabled(i)) {
				continue;
			}
			has_inertia = true;
			const real_t shape_mass = get_shape_mass(i);
			// Only the rotation is wanted: without scale the transposed matrix is also the
			// inverse, which the change of axes below relies on.
			const Basis axes = get_shape_transform(i).basis.orthonormalized();
			Basis moments;
			moments.set_diagonal(get_shape(i)->get_moment_of_inertia(shape_mass));
			const Vector3 r = get_shape_transform(i).origin - center_of_mass_local;
			const Basis outer = Basis::from_rows(r * r.x, r * r.y, r * r.z);
			// Turns the shape's moments into the body's axes, then moves them from the shape's
			// origin to the common centre of mass (parallel axis theorem). A shape of 2 kg at r =
			// (3, 0, 0) adds nothing about x and 2 * 9 = 18 about y and z.
			inertia += axes * moments * axes.transposed() + (Basis() * r.dot(r) - outer) * shape_mass;
		}
		if (!has_inertia) {
			// With no enabled shape the moments are 1 about each axis, so the body can still be
			// turned.
			inertia = Basis();
		}
		// `diagonalize` also changes `inertia` itself: the loop below reads the principal moments
		// from its diagonal, so it has to come after.
		principal_inertia_axes_local = inertia.diagonalize().transposed();
		for (int i = 0; i < 3; ++i) {
			// A moment of 0 gives an inverse of 0, so no torque turns the body about that axis,
			// where a division would give infinity.
			inv_inertia[i] = inertia[i][i] > 0 ? 1 / inertia[i][i] : 0;
		}
	}
	_update_transform_dependant();
}

// Builds the world tensor as axes * inverse moments * transposed axes, which needs no matrix
// inversion. With inverse moments (1, 2, 2) and a quarter turn about z, the world tensor has 2
// about x and 1 about y. Must run again after each change of the rotation or of the local values.
void BodySW::_update_transform_dependant() {
	const Basis &basis = get_transform().basis;
	center_of_mass = basis.xform(center_of_mass_local);
	principal_inertia_axes = basis * principal_inertia_axes_local;
	Basis scaled = principal_inertia_axes;
	scaled.scale_local(inv_inertia);
	_inv_inertia_tensor = scaled * principal_inertia_axes.transposed();
}

void BodySW::_update_active_list() {
	// Whether the body should be listed. Comparing that with whether it is makes repeated calls
	// harmless to the list.
	const bool is_listed = active && mode != PhysicsServer::BODY_MODE_STATIC && get_space();
	if (is_listed == active_list.in_list()) {
		return;
	}
	if (is_listed) {
		get_space()->add_to_active_list(&active_list);
	} else {
		active_list.remove_from_list();
	}
}

// Calling this for a body that is already active leaves `still_time` alone, so it doesn't put off
// its sleep. Outside a space only the flag changes, and `set_space` lists the body later.
void BodySW::set_active(bool p_active) {
	if (p_active && !active) {
		still_time = 0;
		// It may be woken in the middle of a step.
		biased_linear_velocity = Vector3();
		biased_angular_velocity = Vector3();
	}
	active = p_active;
	_update_active_list();
}

void BodySW::wakeup() {
	if (get_space() && is_dynamic()) {
		set_active(true);
	}
}

void BodySW::notice_change() {
	// Tells two kinds of sleep apart: a body that came to rest by itself has counted some time and
	// wakes, while one put to sleep through `set_state` has 0 here and sleeps on. An active body
	// merely starts to count anew.
	if (still_time > 0) {
		still_time = 0;
		wakeup();
	}
}

void BodySW::_wake_up_neighbours() {
	for (const ConstraintMap<ConstraintSW>::Entry &entry : constraint_map) {
		entry.constraint->body_changed();
	}
	_wake_up_rigid_neighbours();
}

// Reaches only direct neighbours in rigid mode, not characters and not the neighbours' neighbours.
// It uses `set_active`, so it also wakes those that were told to sleep. Entries in a constraint's
// array may be null.
void BodySW::_wake_up_rigid_neighbours() {
	for (const ConstraintMap<ConstraintSW>::Entry &entry : constraint_map) {
		BodySW **bodies = entry.constraint->get_body_ptr();
		for (int i = 0; i < entry.constraint->get_body_count(); ++i) {
			if (i != entry.index && bodies[i] && bodies[i]->mode == PhysicsServer::BODY_MODE_RIGID) {
				bodies[i]->set_active(true);
			}
		}
	}
}

void BodySW::set_space(SpaceSW *p_space) {
	if (get_space()) {
		// Has to come first, while the constraints still lead to what rested on this body.
		_wake_up_neighbours();
		_set_space(nullptr);
		active_list.remove_from_list();
		direct_state_query_list.remove_from_list();
	}
	if (p_space) {
		_set_space(p_space);
		// Needs the space to be set already, or it would do nothing.
		_update_inertia();
		_update_active_list();
	}
	// Makes the next `integrate_forces` skip the forces, and lets a kinematic body be placed at
	// once until then.
	first_integration = true;
}

void BodySW::set_mode(PhysicsServer::BodyMode p_mode) {
	const PhysicsServer::BodyMode previous = mode;
	mode = p_mode;
	_set_static(mode == PhysicsServer::BODY_MODE_STATIC);
	if (is_dynamic()) {
		// Set here as well, since `_update_inertia` does nothing while the body is outside a
		// space.
		inv_mass = 1 / mass;
		active = true;
		still_time = 0;
		if (mode == PhysicsServer::BODY_MODE_CHARACTER) {
			angular_velocity = Vector3();
		}
	} else {
		_set_inv_transform(get_transform().affine_inverse());
		inv_mass = 0;
		// A kinematic body rests until it is given a transform, unless it has contacts to report
		// in each step.
		active = mode == PhysicsServer::BODY_MODE_KINEMATIC && can_report_contacts();
		linear_velocity = Vector3();
		angular_velocity = Vector3();
		// No step forgets those of static bodies.
		biased_linear_velocity = Vector3();
		biased_angular_velocity = Vector3();
		if (mode == PhysicsServer::BODY_MODE_KINEMATIC && previous != PhysicsServer::BODY_MODE_KINEMATIC) {
			first_time_kinematic = true;
			// The body stays where it is until it is told to move.
			new_transform = get_transform();
		}
	}
	_update_active_list();
	_update_inertia();
}

void BodySW::set_param(PhysicsServer::BodyParameter p_param, real_t p_value) {
	switch (p_param) {
		case PhysicsServer::BODY_PARAM_BOUNCE: bounce = p_value; break;
		case PhysicsServer::BODY_PARAM_FRICTION:
			if (!is_dynamic() && friction != p_value) {
				// What lies on it may slide now.
				_wake_up_rigid_neighbours();
			}
			friction = p_value;
			break;
		case PhysicsServer::BODY_PARAM_MASS:
			FAIL_IF(p_value <= 0);
			// NaN gets past the check above, because every ordered comparison with it is false.
			// The mass is a divisor in several places, so it must be finite and above 0.
			FAIL_IF(!std::isfinite(p_value));
			mass = p_value;
			_update_inertia();
			break;
		case PhysicsServer::BODY_PARAM_GRAVITY_SCALE: gravity_scale = p_value; break;
		case PhysicsServer::BODY_PARAM_LINEAR_DAMP: linear_damp = p_value; break;
		case PhysicsServer::BODY_PARAM_ANGULAR_DAMP: angular_damp = p_value; break;
		default: break;
	}
}

real_t BodySW::get_param(PhysicsServer::BodyParameter p_param) const {
	switch (p_param) {
		case PhysicsServer::BODY_PARAM_BOUNCE: return bounce;
		case PhysicsServer::BODY_PARAM_FRICTION: return friction;
		case PhysicsServer::BODY_PARAM_MASS: return mass;
		case PhysicsServer::BODY_PARAM_GRAVITY_SCALE: return gravity_scale;
		case PhysicsServer::BODY_PARAM_LINEAR_DAMP: return linear_damp;
		case PhysicsServer::BODY_PARAM_ANGULAR_DAMP: return angular_damp;
		default: return 0;
	}
}

// The sign of the determinant tells whether a basis is mirrored. When it flips, `turn` takes
// directions from the old local axes to the new ones, so that they stay the same in the world:
// from no scale to a scale of (-1, 1, 1) it is that same mirroring. A flat basis has no inverse,
// so the identity stands in for it.
void BodySW::_place(const Transform &p_transform, bool p_update_shapes) {
	const Basis old_basis = get_transform().basis;
	_set_transform(p_transform, p_update_shapes);
	const Basis &basis = get_transform().basis;
	const real_t old_volume = old_basis.determinant(), volume = basis.determinant();
	if ((old_volume < 0) != (volume < 0)) {
		const bool is_flat = old_volume * volume == 0;
		const Basis turn = is_flat ? Basis() : basis.inverse() * old_basis;
		for (const ConstraintMap<ConstraintSW>::Entry &entry : constraint_map) {
			entry.constraint->body_mirrored(entry.index, turn);
		}
	}
}

void BodySW::set_state(PhysicsServer::BodyState p_state, const Variant &p_variant) {
	switch (p_state) {
		case PhysicsServer::BODY_STATE_TRANSFORM: {
			const Transform target = p_variant;
			if (!_is_in_reach(target)) {
				// Refuses it with a report.
				_set_transform(target);
				return;
			}
			if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
				// Only noted here; the next step derives the velocity from the way to it and then
				// moves the body there.
				new_transform = target;
				set_active(true);
				// Places the body at once, so that the way to the target is zero. Otherwise a body
				// first put at x = 100 would sweep there in one step of 1/60 s, at 6000 m/s, and
				// hit what lies between.
				if (first_time_kinematic || first_integration) {
					_wake_up_rigid_neighbours();
					_place(target);
					_set_inv_transform(get_transform().affine_inverse());
					first_time_kinematic = false;
				}
			} else if (mode == PhysicsServer::BODY_MODE_STATIC) {
				// Wakes the bodies that this one leaves, and below those that it comes to.
				_wake_up_neighbours();
				_place(target);
				_set_inv_transform(get_transform().affine_inverse());
				_wake_up_neighbours();
			} else {
				// Drops any scale, as `integrate_velocities` does too. The plain `inverse` below
				// depends on that; static and kinematic bodies may be scaled and need
				// `affine_inverse`.
				const Transform t = target.orthonormalized();
				new_transform = get_transform();
				// Setting the transform that the body already has doesn't wake it.
				if (t == new_transform) {
					return;
				}
				// The pairs with what lies on it may end before the next step gathers them.
				_wake_up_rigid_neighbours();
				_place(t);
				_set_inv_transform(get_transform().inverse());
				_update_transform_dependant();
			}
			wakeup();
		} break;
		case PhysicsServer::BODY_STATE_LINEAR_VELOCITY:
		case PhysicsServer::BODY_STATE_ANGULAR_VELOCITY:
			(p_state == PhysicsServer::BODY_STATE_LINEAR_VELOCITY ? linear_velocity : angular_velocity) = p_variant;
			if (mode == PhysicsServer::BODY_MODE_STATIC) {
				// It moves what lies on it.
				_wake_up_rigid_neighbours();
			}
			wakeup();
			break;
		case PhysicsServer::BODY_STATE_SLEEPING:
			if (is_dynamic()) {
				const bool is_sleeping = p_variant;
				if (is_sleeping) {
					linear_velocity = Vector3();
					angular_velocity = Vector3();
				}
				set_active(!is_sleeping);
				// Marks this sleep as ordered, so that `notice_change` won't end it.
				still_time = 0;
			}
			break;
		case PhysicsServer::BODY_STATE_CAN_SLEEP:
			can_sleep = p_variant;
			// `sleep_test` keeps an active body awake from now on, but one that sleeps already
			// must be woken here.
			if (mode == PhysicsServer::BODY_MODE_RIGID && !can_sleep) {
				set_active(true);
			}
			break;
		default: break;
	}
}

// A kinematic body gives the transform it has now, not the target it is still to reach. Sleeping
// means not active, so static bodies and idle kinematic ones count as sleeping too.
Variant BodySW::get_state(PhysicsServer::BodyState p_state) const {
	switch (p_state) {
		case PhysicsServer::BODY_STATE_TRANSFORM: return get_transform();
		case PhysicsServer::BODY_STATE_LINEAR_VELOCITY: return linear_velocity;
		case PhysicsServer::BODY_STATE_ANGULAR_VELOCITY: return angular_velocity;
		case PhysicsServer::BODY_STATE_SLEEPING: return !active;
		case PhysicsServer::BODY_STATE_CAN_SLEEP: return can_sleep;
		default: return Variant();
	}
}

void BodySW::set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock) {
	// Each axis is a bit: unlocking 0b0100 in 0b0101 leaves 0b0001.
	locked_axis = uint16_t(p_lock ? locked_axis | p_axis : locked_axis & ~p_axis);
}

void BodySW::set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_udata) {
	fi_callback = p_id ? ForceIntegrationCallback{ p_id, p_method, p_udata } : ForceIntegrationCallback();
}

void BodySW::apply_bias_impulse(const Vector3 &p_position, const Vector3 &p_j, real_t p_max_delta_av) {
	biased_linear_velocity += p_j * inv_mass;
	if (p_max_delta_av == 0) {
		return;
	}
	Vector3 delta_av = _inv_inertia_tensor.xform((p_position - center_of_mass).cross(p_j));
	if (p_max_delta_av > 0) {
		const real_t length = delta_av.length();
		// Shortens the change but keeps its axis: with a limit of 0.5 a change of length 2 is
		// multiplied by 0.25.
		if (length > p_max_delta_av) {
			delta_av *= p_max_delta_av / length;
		}
	}
	biased_angular_velocity += delta_av;
}

void BodySW::set_max_contacts_reported(int p_size) {
	// Happens before the check, so even a refused size drops the contacts of this step.
	contact_count = 0;
	FAIL_IF(p_size < 0);
	max_contacts_reported = p_size;
	contacts.reset();
	if (mode == PhysicsServer::BODY_MODE_KINEMATIC && can_report_contacts()) {
		set_active(true);
	}
}

void BodySW::add_contact(const Contact &p_contact) {
	const int place =
			can_report_contacts() ? find_contact_place(contacts.ptr(), contact_count, max_contacts_reported, p_contact.depth) : -1;
	if (place < 0) {
		return;
	}
	// `integrate_forces` resets the count but keeps the array, so places below its size are used
	// again and it grows only when a step has more contacts than those before.
	if (uint32_t(place) == contacts.size()) {
		contacts.push_back(p_contact);
	} else {
		contacts[place] = p_contact;
	}
}

// Along the axis, and as long as the angle is in radians. `Basis::get_axis_angle` leaves out turns as small as a step of a slow turntable.
static Vector3 get_turn(const Basis &p_rotation) {
	Quat turn = p_rotation.get_quat();
	// A quaternion and its negative are the same rotation; a positive w picks the shorter way.
	// With w = -0.5 the angle would be 240 degrees, and after the change it is 120 the other way
	// round.
	if (turn.w < 0) {
		turn = -turn;
	}
	const Vector3 axis(turn.x, turn.y, turn.z);
	// The vector part is as long as the sine of half the angle and w is its cosine. A quarter turn
	// has 0.707 for both, so this gives 2 * pi / 4. The arctangent stays exact for tiny angles,
	// where w is rounded to 1.
	return axis.normalized() * (2 * std::atan2(axis.length(), turn.w));
}

void BodySW::integrate_forces(real_t p_step) {
	if (mode == PhysicsServer::BODY_MODE_STATIC) {
		return;
	}
	const AreaSW *def_area = get_space()->get_default_area();
	FAIL_IF(!def_area);
	const AreaEffects<Vector3> effects = areas.combine(def_area, get_transform().origin);
	gravity = effects.gravity * gravity_scale;
	// A body's own damping, from 0 upwards, replaces that of the areas and is not added to it.
	area_linear_damp = linear_damp >= 0 ? linear_damp : effects.linear_damp;
	area_angular_damp = angular_damp >= 0 ? angular_damp : effects.angular_damp;

	if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
		// The speed that covers the way in one step: 0.1 m in 1/60 s is 6 m/s.
		linear_velocity = (new_transform.origin - get_transform().origin) / p_step;

		// The rotation from the old axes to the new ones, in the world. Scale is removed from
		// both, so that the transposed matrix is the inverse.
		const Basis rotation = new_transform.basis.orthonormalized() * get_transform().basis.orthonormalized().transposed();
		// Who is mirrored faces the other way without a turn.
		angular_velocity = rotation.determinant() > 0 ? get_turn(rotation) / p_step : Vector3();
	} else if (!omit_force_integration && !first_integration) {
		const Vector3 force = gravity * mass + applied_force;
		// Stops at 0, so strong damping halts the body and doesn't turn it back: with a step of
		// 1/60 s, damping of 6 leaves 0.9 of the velocity, and 120 would give -1 but leaves
		// nothing.
		const real_t linear_factor = MAX(real_t(1.0 - double(p_step * area_linear_damp)), real_t(0));
		const real_t angular_factor = MAX(real_t(1.0 - double(p_step * area_angular_damp)), real_t(0));
		linear_velocity = linear_velocity * linear_factor + force * inv_mass * p_step;
		angular_velocity = angular_velocity * angular_factor + _inv_inertia_tensor.xform(applied_torque) * p_step;
	}

	// One velocity that is not a number would spread to all that the body touches.
	if (unlikely(!std::isfinite(linear_velocity.length_squared() + angular_velocity.length_squared()))) {
		PRINT_ERROR("A body's velocity is not finite, so it was set to zero.");
		linear_velocity = Vector3();
		angular_velocity = Vector3();
	}

	// Cleared as well when the forces were skipped above, so they don't pile up for a later step.
	applied_force = Vector3();
	applied_torque = Vector3();
	first_integration = false;
	biased_linear_velocity = Vector3();
	biased_angular_velocity = Vector3();
	contact_count = 0;
	ways_out.begin_step();
	if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
		_update_shapes_with_motion(new_transform.origin - get_transform().origin);
	} else if (continuous_cd) {
		// Only an estimate, as the constraints may still change the velocity in this step.
		_update_shapes_with_motion(linear_velocity * p_step);
	}
}

void BodySW::integrate_velocities(real_t p_step) {
	if (mode == PhysicsServer::BODY_MODE_STATIC) {
		return;
	}
	if (fi_callback.id && !direct_state_query_list.in_list()) {
		get_space()->add_to_state_query_list(&direct_state_query_list);
	}

	if (locked_axis) {
		for (int i = 0; i < 3; ++i) {
			if (locked_axis & (PhysicsServer::BODY_AXIS_LINEAR_X << i)) {
				linear_velocity[i] = 0;
				biased_linear_velocity[i] = 0;
				// A kinematic body is moved by its target and not by its velocity, so the target
				// has to be held back too.
				new_transform.origin[i] = get_transform().origin[i];
			}
			if (locked_axis & (PhysicsServer::BODY_AXIS_ANGULAR_X << i)) {
				angular_velocity[i] = 0;
				biased_angular_velocity[i] = 0;
			}
		}
	}

	if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
		// The broad phase knows the way already, for shapes that stay as they are.
		const bool is_reshaped = new_transform.basis != get_transform().basis;
		if (is_reshaped) {
			// What sleeps on the body must notice, while they are still neighbours.
			_wake_up_rigid_neighbours();
		}
		_place(new_transform, is_reshaped);
		_set_inv_transform(new_transform.affine_inverse());
		// In the step after it has arrived, the body finds no way left to go, has no velocity and
		// falls asleep here.
		if (!can_report_contacts() && linear_velocity == Vector3() && angular_velocity == Vector3()) {
			set_active(false);
		}
		return;
	}

	Transform transform = get_transform();
	// The biased part moves the body but is not added to its velocity, so pushing bodies apart
	// leaves them no extra speed.
	const Vector3 total_angular_velocity = angular_velocity + biased_angular_velocity;
	const real_t speed = total_angular_velocity.length();
	// Slower than that the axis has no exact length: a body that falls long enough gets there.
	if (speed > real_t(1e-18)) {
		// About the centre of mass.
		const Basis rotation(total_angular_velocity / speed, speed * p_step);
		// Shifts the origin so that the centre of mass stays in place. With the centre at (1, 0,
		// 0) and half a turn about z, the origin moves by (2, 0, 0) and the centre is still at 1.
		// It needs the old basis, so it comes before the next line.
		transform.origin += ((Basis() - rotation) * transform.basis).xform(center_of_mass_local);
		transform.basis = rotation * transform.basis;
		// Rounding errors would otherwise add up over the steps to scale and skew.
		transform.orthonormalize();
	}
	transform.origin += (linear_velocity + biased_linear_velocity) * p_step;

	_set_transform(transform);
	_set_inv_transform(get_transform().inverse());
	_update_transform_dependant();
}

// Only answers and counts; putting the body to sleep is left to the caller. A rigid body must stay
// below both thresholds for longer than the space's time, and one faster step starts the count
// again.
bool BodySW::sleep_test(real_t p_step) {
	if (!is_dynamic()) {
		// What sleeps on a body that moves must notice when it goes.
		return linear_velocity == Vector3() && angular_velocity == Vector3();
	}
	if (mode == PhysicsServer::BODY_MODE_CHARACTER) {
		return !active;
	}
	if (!can_sleep) {
		return false;
	}
	const SpaceSW *space = get_space();
	const real_t linear_threshold = space->get_body_linear_velocity_sleep_threshold();
	if (angular_velocity.length() < space->get_body_angular_velocity_sleep_threshold() &&
			linear_velocity.length_squared() < linear_threshold * linear_threshold) {
		still_time += p_step;
		return still_time > space->get_body_time_to_sleep();
	}
	still_time = 0;
	return false;
}

void BodySW::call_queries() {
	if (!fi_callback.id) {
		return;
	}
	PhysicsDirectBodyStateSW *state = PhysicsDirectBodyStateSW::singleton;
	FAIL_NULL(state);
	state->body = this;
	// The callback may free this body, so after a call that returns true nothing here touches it
	// again. When it returns false the callback is removed, and later calls end at the first
	// check.
	if (!fi_callback.call(state, lock)) {
		set_force_integration_callback(0, StringName());
	}
}
