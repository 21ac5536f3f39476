/*
 * Drives a body on wheels by rays instead of wheel shapes. When the server reports a step,
 * _direct_state_changed takes all wheels through one phase before the next: pose, ray, suspension
 * push, friction, spin. The phases hand results on through the wheels' own fields, so their order
 * matters: friction is limited by the suspension's force, and braking is shared among the wheels
 * that the rays found on the ground. The wheel nodes get their new transforms at the end.
 */
#include "scene/3d/physics/vehicle_body.h"

#include "scene/3d/physics/vehicle_wheel.h"

VehicleBody::VehicleBody() : RigidBody() {
	// Without this a wheel's ray could hit the body's own shapes and take them for ground.
	ray_exclude.insert(get_rid());
	if (PhysicsServer::get_singleton()) {
		set_mass(40);
	}
}

// A wheel that enters the tree afterwards keeps its own value until the next call.
void VehicleBody::set_engine_force(float p_engine_force) {
	engine_force = p_engine_force;
	for (VehicleWheel *wheel : wheels) {
		if (wheel->use_as_traction) {
			wheel->set_engine_force(p_engine_force);
		}
	}
}

void VehicleBody::set_brake(float p_brake) {
	brake = p_brake;
	for (VehicleWheel *wheel : wheels) {
		wheel->set_brake(p_brake);
	}
}

void VehicleBody::set_steering(float p_steering) {
	steering = p_steering;
	for (VehicleWheel *wheel : wheels) {
		if (wheel->use_as_steering) {
			wheel->steering = p_steering;
		}
	}
}

// Adds the turn to the body's own speed: turning at 2 around +Y, a point 3 along +X from the
// origin moves at -6 along Z.
static Vector3 get_velocity_at(const Vector3 &p_point, const PhysicsDirectBodyState *p_state) {
	return p_state->get_linear_velocity() + p_state->get_angular_velocity().cross(p_point - p_state->get_transform().origin);
}

static Vector3 get_velocity_at(const Vector3 &p_point, const PhysicsBody *p_ground) {
	return p_ground
			? p_ground->get_linear_velocity() + p_ground->get_angular_velocity().cross(p_point - p_ground->get_global_transform().origin)
			: Vector3();
}

// -1 for a mirrored body, whose axles point the other way.
static float get_handedness(const PhysicsDirectBodyState *p_state) { return p_state->get_transform().basis.determinant() < 0 ? -1 : 1; }

static Vector3 slide_along(const Vector3 &p_vector, const Vector3 &p_normal) { return p_vector - p_normal * p_normal.dot(p_vector); }

void VehicleBody::_direct_state_changed(Object *p_state) {
	// The base class's part may end with this body freed, so the guard is asked before a member is
	// touched again.
	const ObjectGuard guard(this);
	RigidBody::_direct_state_changed(p_state);
	PhysicsDirectBodyState *state = guard ? _find_direct_state() : nullptr;
	if (!state) {
		return;
	}
	for (VehicleWheel *wheel : wheels) {
		_pose_wheel(wheel, state);
	}
	for (VehicleWheel *wheel : wheels) {
		_cast_wheel_ray(wheel, state);
	}
	for (VehicleWheel *wheel : wheels) {
		_push_suspension(wheel, state);
	}
	_solve_friction(state);
	for (VehicleWheel *wheel : wheels) {
		_spin_wheel(wheel, state);
	}

	// Last, as scripts may hear of it and take wheels away.
	const Transform to_body = state->get_transform().inverse();
	// The guard is asked first, since the list is gone with a freed body, and the size is read
	// anew in each round. posed_transform is set before set_transform, so that
	// VehicleWheel::_is_posed finds the two equal when scripts hear of the move.
	for (uint32_t i = 0; guard && i < wheels.size(); ++i) {
		wheels[i]->posed_transform = to_body * wheels[i]->world_transform;
		wheels[i]->set_transform(wheels[i]->posed_transform);
	}
}

// Leaves suspension_length alone, which _pose_wheel still needs from the last step. Directions are
// normalized, since the body's basis may be scaled.
void VehicleBody::_place_wheel_frame(VehicleWheel *p_wheel, const PhysicsDirectBodyState *p_state) const {
	const Transform transform = p_state->get_transform();
	VehicleWheel::WheelContact &contact = p_wheel->contact;
	contact.in_contact = false;
	contact.hard_point = transform.xform(p_wheel->connection_point);
	contact.direction = transform.basis.xform(p_wheel->local_direction).normalized();
	contact.axle = transform.basis.xform(p_wheel->local_axle).normalized();
}

// With the suspension as the last step left it.
void VehicleBody::_pose_wheel(VehicleWheel *p_wheel, const PhysicsDirectBodyState *p_state) const {
	_place_wheel_frame(p_wheel, p_state);
	const VehicleWheel::WheelContact &contact = p_wheel->contact;
	const Vector3 up = -contact.direction;
	Basis frame;
	frame.set_axis(0, contact.axle);
	frame.set_axis(1, up);
	const float handedness = get_handedness(p_state);
	frame.set_axis(2, contact.axle.cross(up).normalized() * handedness);
	// Read from the right: the wheel first spins around its axle, then steers around up. The other
	// way round it would spin around the unsteered axle and wobble. The handedness turns both
	// angles over in a mirrored body.
	p_wheel->world_transform.basis =
			Basis(up, p_wheel->steering * handedness) * Basis(contact.axle, p_wheel->rotation * handedness) * frame;
	p_wheel->world_transform.origin = contact.hard_point + contact.direction * contact.suspension_length;
}

void VehicleBody::_cast_wheel_ray(VehicleWheel *p_wheel, PhysicsDirectBodyState *p_state) const {
	_place_wheel_frame(p_wheel, p_state);
	VehicleWheel::WheelContact &contact = p_wheel->contact;
	const float rest_length = p_wheel->suspension_rest_length;
	const float ray_length = rest_length + p_wheel->radius;
	const Vector3 source = contact.hard_point - contact.direction * p_wheel->radius;
	const Vector3 target = contact.hard_point + contact.direction * ray_length;
	contact.ground_body = nullptr;

	PhysicsDirectSpaceState::RayResult hit;
	if (!p_state->get_space_state()->intersect_ray(source, target, hit, ray_exclude, get_collision_mask())) {
		contact.contact_point = target;
		contact.contact_normal = -contact.direction;
		contact.suspension_length = rest_length;
		p_wheel->suspension_relative_velocity = 0;
		p_wheel->contact_factor = 1;
		return;
	}
	contact.in_contact = true;
	contact.contact_point = hit.position;
	contact.contact_normal = hit.normal;
	contact.ground_body = cast_to<PhysicsBody>(hit.collider);

	// The fraction is that of a ray which starts one radius higher: springs are tuned for that.
	const float depth = (hit.position - source).length() / (target - source).length() * ray_length;
	const float travel = p_wheel->suspension_travel_cm * 0.01f;
	// With rest_length 0.2 and radius 0.4, ray_length is 0.6 and the ray itself 1 long. A hit 0.9
	// from the source gives depth 0.54 and a suspension length of 0.14; a travel of 5 cm would
	// hold it at 0.15.
	contact.suspension_length = MIN(MAX(depth - p_wheel->radius, rest_length - travel), rest_length + travel);

	const float facing = contact.contact_normal.dot(contact.direction);
	if (facing >= -0.1f) {
		// Hardly any ground: a wall.
		p_wheel->suspension_relative_velocity = 0;
		p_wheel->contact_factor = 10;
	} else {
		// Where the ground faces the suspension squarely, facing is -1 and the factor 1; on a
		// slope with facing -0.5 it is 2. The limit of -0.1 keeps it below 10, the value a wall
		// gets.
		p_wheel->contact_factor = -1 / facing;
		p_wheel->suspension_relative_velocity =
				contact.contact_normal.dot(get_velocity_at(contact.contact_point, p_state)) * p_wheel->contact_factor;
	}
}

void VehicleBody::_push_suspension(VehicleWheel *p_wheel, PhysicsDirectBodyState *p_state) const {
	const VehicleWheel::WheelContact &contact = p_wheel->contact;
	p_wheel->suspension_force = 0;
	if (!contact.in_contact) {
		return;
	}
	const float velocity = p_wheel->suspension_relative_velocity;
	const float damping = velocity < 0 ? p_wheel->damping_compression : p_wheel->damping_relaxation;
	const float spring =
			(p_wheel->suspension_rest_length - contact.suspension_length) * p_wheel->suspension_stiffness * p_wheel->contact_factor;
	// Spring and damping are per unit of mass. With factor 1, a compression of 0.06 at stiffness
	// 50 gives 3, an approach of 0.5 at damping 2 adds 1, and a mass of 40 makes it 160. MAX keeps
	// the spring from pulling the body down. suspension_max_force caps the impulse alone;
	// _solve_friction reads the uncapped force.
	p_wheel->suspension_force = MAX(0.0f, (spring - damping * velocity) * get_mass());
	p_state->apply_impulse(contact.contact_point - p_state->get_transform().origin,
			contact.contact_normal * MIN(p_wheel->suspension_max_force, p_wheel->suspension_force) * p_state->get_step());
}

// What keeps the tyre from slipping along its axle.
float VehicleBody::_side_impulse(const VehicleWheel *p_wheel, const Vector3 &p_axle, const PhysicsDirectBodyState *p_state) const {
	if (p_axle.length_squared() > 1.1f) {
		return 0;
	}
	const Vector3 point = p_wheel->contact.contact_point;
	const PhysicsBody *ground = p_wheel->contact.ground_body;
	const float velocity = p_axle.dot(get_velocity_at(point, p_state) - get_velocity_at(point, ground));
	float damping = 0.2f;
	if (p_wheel->roll_influence > 0) {
		damping = MIN(damping, p_state->get_step() / p_wheel->roll_influence);
	}
	const float mass_term = 1.0 / (1.0 / get_mass() + (ground ? ground->get_inverse_mass() : 0));
	return mass_term * -damping * velocity;
}

// What the brake does. All braking wheels together stop the body, none of them alone.
float VehicleBody::_rolling_impulse(
		const VehicleWheel *p_wheel, const Vector3 &p_forward, int p_braking_count, const PhysicsDirectBodyState *p_state) const {
	const Vector3 point = p_wheel->contact.contact_point;
	const Vector3 arm = point - p_state->get_transform().origin;
	const Vector3 turn = p_state->get_inverse_inertia_tensor().transposed().xform(arm.cross(p_forward));
	const float mass = 1 / (p_state->get_inverse_mass() + p_forward.dot(turn.cross(arm)));
	const float velocity = p_forward.dot(get_velocity_at(point, p_state) - get_velocity_at(point, p_wheel->contact.ground_body));
	// The caller has counted this wheel among the braking ones, so the divisor is at least 1. At
	// speed 3, mass 40 and four wheels the result is -30, which a brake of 1 cuts to -1: the brake
	// is the greatest impulse in one step, not a force.
	const float impulse = -velocity * mass / p_braking_count;
	return impulse < -p_wheel->brake ? -p_wheel->brake : MIN(impulse, p_wheel->brake);
}

void VehicleBody::_solve_friction(PhysicsDirectBodyState *p_state) {
	frictions.resize(wheels.size());
	int braking_count = 0;
	for (uint32_t i = 0; i < wheels.size(); ++i) {
		const VehicleWheel *wheel = wheels[i];
		// A wheel in the air keeps these zeros, so the last loop gives it no push.
		frictions[i] = Friction();
		if (wheel->contact.in_contact) {
			const Vector3 normal = wheel->contact.contact_normal;
			frictions[i].axle = slide_along(wheel->world_transform.basis.get_axis(0), normal).normalized();
			// Over flat ground, the normal +Y cross the axle +X gives -Z, the reverse of the
			// body's forward +Z. That is why the engine force goes in with a minus sign below.
			frictions[i].forward = normal.cross(frictions[i].axle).normalized() * get_handedness(p_state);
			frictions[i].side_impulse = _side_impulse(wheel, frictions[i].axle, p_state);
			braking_count += wheel->engine_force == 0 && wheel->brake != 0;
		}
	}

	bool is_sliding = false;
	const float step = p_state->get_step();
	for (uint32_t i = 0; i < wheels.size(); ++i) {
		VehicleWheel *wheel = wheels[i];
		wheel->skidinfo = 1;
		if (!wheel->contact.in_contact) {
			continue;
		}
		if (wheel->engine_force != 0) {
			frictions[i].forward_impulse = -wheel->engine_force * step;
		} else if (wheel->brake != 0) {
			frictions[i].forward_impulse = _rolling_impulse(wheel, frictions[i].forward, braking_count, p_state);
		}
		const float limit = wheel->suspension_force * step * wheel->friction_slip;
		// Forward pull counts half. Impulses of 6 forward and 4 sideways make 5; with a limit of 4
		// skidinfo is 0.8, and the last loop cuts them to 4.8 and 3.2.
		const float pull = Vector2(frictions[i].forward_impulse * 0.5f, frictions[i].side_impulse).length_squared();
		if (pull > limit * limit) {
			is_sliding = true;
			wheel->skidinfo = limit / Math::sqrt(pull);
		}
	}

	const Transform transform = p_state->get_transform();
	const Vector3 up = transform.basis.get_axis(1);
	for (uint32_t i = 0; i < wheels.size(); ++i) {
		const VehicleWheel *wheel = wheels[i];
		Friction &friction = frictions[i];
		if (is_sliding && friction.side_impulse != 0 && wheel->skidinfo < 1) {
			friction.forward_impulse *= wheel->skidinfo;
			friction.side_impulse *= wheel->skidinfo;
		}
		const Vector3 arm = wheel->contact.contact_point - transform.origin;
		if (friction.forward_impulse != 0) {
			p_state->apply_impulse(arm, friction.forward * friction.forward_impulse);
		}
		if (friction.side_impulse != 0) {
			// A roll_influence of 1 pushes at the contact point, 0 at the height of the body's
			// origin, where the push has no lever to tip the body. For a contact 0.5 below the
			// origin, 0.1 puts the push 0.05 below it.
			p_state->apply_impulse(arm - up * (up.dot(arm) * (1 - wheel->roll_influence)), friction.axle * friction.side_impulse);
		}
	}
}

void VehicleBody::_spin_wheel(VehicleWheel *p_wheel, const PhysicsDirectBodyState *p_state) const {
	const float step = p_state->get_step();
	if (p_wheel->contact.in_contact) {
		const Vector3 forward = slide_along(p_state->get_transform().basis.get_axis(2), p_wheel->contact.contact_normal);
		const float way = forward.dot(get_velocity_at(p_wheel->contact.hard_point, p_state)) * step;
		// At speed 10, step 1/60 and radius 0.5 the wheel turns by 1/3 radian, which makes about
		// 191 rpm.
		p_wheel->delta_rotation = p_wheel->radius != 0 ? way / p_wheel->radius : 0;
	}
	// After an hour's way a greater angle would have no room for small steps.
	p_wheel->rotation = std::fmod(p_wheel->rotation + p_wheel->delta_rotation, float(Math_TAU));
	p_wheel->rpm = p_wheel->delta_rotation / step * 60 / (2 * Math_PI);
	// Shows in the air, where the turn isn't measured anew: after 60 steps about 55 % of it is
	// left.
	p_wheel->delta_rotation *= 0.99f;
}

void VehicleBody::_bind_methods() {
	ClassDB::bind_method({ "set_engine_force", "engine_force" }, &VehicleBody::set_engine_force);
	ClassDB::bind_method({ "get_engine_force" }, &VehicleBody::get_engine_force);
	ClassDB::bind_method({ "set_brake", "brake" }, &VehicleBody::set_brake);
	ClassDB::bind_method({ "get_brake" }, &VehicleBody::get_brake);
	ClassDB::bind_method({ "set_steering", "steering" }, &VehicleBody::set_steering);
	ClassDB::bind_method({ "get_steering" }, &VehicleBody::get_steering);

	BIND_GROUP("Motion", "");
	// The ranges guide the inspector; the setters don't clamp.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "engine_force", PROPERTY_HINT_RANGE, "0.00,1024.0,0.01,or_greater"), "set_engine_force",
			"get_engine_force");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "brake", PROPERTY_HINT_RANGE, "0.0,1.0,0.01"), "set_brake", "get_brake");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "steering", PROPERTY_HINT_RANGE, "-180,180.0,0.01"), "set_steering", "get_steering");
}
