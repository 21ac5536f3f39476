/*
 * Drives one btRigidBody on behalf of the physics server: its mode, mass, velocities, forces,
 * areas and contacts. Setters write to Bullet at once, wake the body when the change matters, and
 * take it out of the world and put it back when flags, mass or shape change. For a step,
 * deliver_step_events runs the force handler and puts right the velocities that Bullet has derived
 * by itself. begin_step_checks clears the contact notes, which the note methods and record_contact
 * then fill. Gravity and damping are gathered from the areas that the body is in, and from the
 * space.
 */
#include "modules/bullet/rigid_body_bullet.h"

#include "modules/bullet/area_bullet.h"
#include "modules/bullet/bullet_direct_body_state.h"
#include "modules/bullet/constraint_bullet.h"
#include "modules/bullet/space_bullet.h"

#include <BulletDynamics/Dynamics/btDiscreteDynamicsWorld.h>
#include <atomic>

// Continuous detection is on below this.
static constexpr btScalar CCD_OFF_THRESHOLD = 9998;

// Bullet calls this for a body that it has moved, and set_bullet_transform for one that was placed
// by hand.
void TarvoMotionState::setWorldTransform(const btTransform &worldTrans) {
	bt_current_transform = worldTrans;
	owner->mark_transform_changed();
}

// Kinematic bodies test their motions with these.

void RigidBodyBullet::KinematicUtilities::copyAllOwnerShapes() {
	// Emptied first so that a disabled or unsupported shape leaves a slot without a shape, and not
	// the one from before. The slots keep the indexes of the body's shapes.
	shapes.clear();
	shapes.resize(owner->get_shape_count());
	for (int i = owner->get_shape_count(); i-- > 0;) {
		if (owner->is_shape_disabled(i)) {
			continue;
		}
		const ShapeBullet *shape = owner->get_shape(i);
		// Relies on the order of the enum: what lies between these two can be built as a convex
		// shape.
		if (shape->get_type() < PhysicsServer::SHAPE_RAY || shape->get_type() > PhysicsServer::SHAPE_CONVEX_POLYGON) {
			PRINT_WARNING("This shape is not supported to be kinematic!");
			continue;
		}
		shapes[i].transform = owner->get_bt_shape_transform(i);
		// Built apart from the body's own shapes, as the safe margin goes into it. What isn't
		// convex is freed at the end of the round.
		std::unique_ptr<btCollisionShape> made(shape->build_bullet_shape(to_bullet(owner->get_shape_scale(i)), safe_margin));
		// A shape without data gives an empty one.
		if (made->isConvex()) {
			shapes[i].shape.reset(static_cast<btConvexShape *>(made.release()));
		}
	}
}

// The shapes are made before the mode is set, since set_mode works out the inertia from
// main_shape.
RigidBodyBullet::RigidBodyBullet() : RigidCollisionObjectBullet(TYPE_RIGID_BODY), motion_state(this) {
	bt_body = new btRigidBody(btRigidBody::btRigidBodyConstructionInfo(mass, &motion_state, nullptr));
	setup_bullet_object(bt_body);
	rebuild_shapes();
	set_mode(PhysicsServer::BODY_MODE_RIGID);
	// Bullet may put a body to sleep that stays below 0.2 units and 0.2 radians a second for a
	// while.
	bt_body->setSleepingThresholds(0.2f, 0.2f);
}

RigidBodyBullet::~RigidBodyBullet() {
	BulletPhysicsDirectBodyState *state = BulletPhysicsDirectBodyState::singleton;
	if (state) {
		// The main thread may turn to the next body while another one frees this.
		RigidBodyBullet *self = this;
		// Compares and clears in one step. With a separate test, the other thread's new body could
		// be wiped out between the two.
		std::atomic_ref(state->body).compare_exchange_strong(self, nullptr);
	}
}

// Modes.

static bool _is_dynamic(PhysicsServer::BodyMode p_mode) {
	// These are the modes in which forces move the body. A character differs by a flag, and in
	// that it doesn't turn.
	return p_mode == PhysicsServer::BODY_MODE_RIGID || p_mode == PhysicsServer::BODY_MODE_CHARACTER;
}

void RigidBodyBullet::set_mode(PhysicsServer::BodyMode p_mode) {
	const SpaceLock lock(space);
	FAIL_INDEX(p_mode, PhysicsServer::BODY_MODE_CHARACTER + 1);
	// Bodies that stay in motion keep it.
	const bool goes_on = _is_dynamic(mode) && _is_dynamic(p_mode);
	// The handler has to wait for a new transform once the body has been static or kinematic.
	can_integrate_forces &= goes_on;
	has_motion_velocity = false;
	kinematic_utilities.reset();
	// Must come before the next calls: the axis lock, the mass and the surface velocity depend on
	// the mode.
	mode = p_mode;
	_reload_axis_lock();
	if (_is_dynamic(mode)) {
		// _internal_set_mass refuses 0 for a dynamic mode, so a body whose mass was set to 0 gets
		// 1.
		_internal_set_mass(mass == 0 ? 1 : mass);
		// Static bodies skip the reckoning of gravity and damping, so it is due now.
		area_overrides_dirty = true;
	} else {
		_internal_set_mass(0);
		if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
			kinematic_utilities = std::make_unique<KinematicUtilities>(this);
		}
	}
	if (!goes_on) {
		bt_body->setAngularVelocity(btVector3(0, 0, 0));
		bt_body->setLinearVelocity(btVector3(0, 0, 0));
	}
	// Comes last because it copies the velocities of a static body, which have just been set to 0.
	_update_surface_velocity();
}

// Without a shape, or with an empty one, the inertia is 0. Bullet makes an inverse of 0 from that,
// and no torque turns the body.
btVector3 RigidBodyBullet::_get_inertia(btScalar p_mass) const {
	btVector3 inertia(0, 0, 0);
	if (main_shape && main_shape->getShapeType() != EMPTY_SHAPE_PROXYTYPE) {
		main_shape->calculateLocalInertia(p_mass, inertia);
	}
	// A body with an endless shape doesn't turn, which 0 says. Bullet can't work with the numbers that stand for endless.
	constexpr btScalar ENDLESS = 1e30f;
	for (int i = 0; i < 3; ++i) {
		// Negated so that what is not a number counts as endless too.
		if (!(inertia[i] < ENDLESS)) {
			inertia[i] = 0;
		}
	}
	return inertia;
}

// Takes a mass only if it suits the mode: other than 0 for dynamic bodies, 0 for the rest. When
// set_param gives 5 to a static body, `mass` remembers it, this returns early, and set_mode uses
// the 5 once the body becomes dynamic.
void RigidBodyBullet::_internal_set_mass(real_t p_mass) {
	constexpr int MODE_FLAGS =
			btCollisionObject::CF_STATIC_OBJECT | btCollisionObject::CF_KINEMATIC_OBJECT | btCollisionObject::CF_CHARACTER_OBJECT;
	const bool is_dynamic = _is_dynamic(mode);
	if (is_dynamic != (p_mass != 0)) {
		return;
	}
	const int flags = bt_body->getCollisionFlags() & ~MODE_FLAGS;
	btVector3 inertia(0, 0, 0);
	if (is_dynamic) {
		if (is_static) {
			// get_bullet_transform reads the motion state as soon as is_static is false, so it has
			// to hold the present place by then.
			motion_state.set_current_transform(bt_body->getWorldTransform());
		}
		is_static = false;
		inertia = _get_inertia(p_mass);
		// Needs the old mass, so it comes before setMassProps. From mass 10 to 2 under a gravity
		// of -9.8, the step has added -98. This adds -9.8 * (2 - 10) = 78.4, which leaves -19.6,
		// right for a mass of 2.
		if (space && space->has_added_gravity() && bt_body->getInvMass() != 0 && !bt_body->getTotalForce().isZero()) {
			// This step's gravity was added for the old mass, and would hurl down who gets lighter in a handler. Who was asleep has got
			// none.
			bt_body->applyCentralForce(bt_body->getGravity() * (p_mass - bt_body->getMass()));
		}
		bt_body->setCollisionFlags(mode == PhysicsServer::BODY_MODE_RIGID ? flags : flags | btCollisionObject::CF_CHARACTER_OBJECT);
		// Forced, because Bullet's plain setter doesn't leave DISABLE_SIMULATION or
		// DISABLE_DEACTIVATION.
		bt_body->forceActivationState(can_sleep ? ACTIVE_TAG : DISABLE_DEACTIVATION);
	} else {
		is_static = true;
		if (mode == PhysicsServer::BODY_MODE_STATIC) {
			bt_body->setCollisionFlags(flags | btCollisionObject::CF_STATIC_OBJECT);
		} else {
			bt_body->setCollisionFlags(flags | btCollisionObject::CF_KINEMATIC_OBJECT);
			// Bullet makes a velocity of the way between the two.
			bt_body->setInterpolationWorldTransform(bt_body->getWorldTransform());
			// Hands the present place to the motion state, from which Bullet reads where a
			// kinematic body is.
			set_bullet_transform(bt_body->getWorldTransform());
		}
		bt_body->forceActivationState(DISABLE_SIMULATION);
	}
	bt_body->setMassProps(p_mass, inertia);
	// Turns the new local inertia into world space, which setMassProps leaves undone.
	bt_body->updateInertiaTensor();
	// Bullet sorts bodies by their flags as they are added, so flags and mass must be final here.
	reinsert_in_world();
}

void RigidBodyBullet::_reload_axis_lock() {
	const auto factor = [this](int p_x, int p_y, int p_z) {
		// A factor of 0 takes away what acts along an axis: with only x locked this gives (0, 1,
		// 1).
		return btVector3(locked_axis & p_x ? 0 : 1, locked_axis & p_y ? 0 : 1, locked_axis & p_z ? 0 : 1);
	};
	bt_body->setLinearFactor(
			factor(PhysicsServer::BODY_AXIS_LINEAR_X, PhysicsServer::BODY_AXIS_LINEAR_Y, PhysicsServer::BODY_AXIS_LINEAR_Z));
	// A character doesn't turn whatever is locked, which is why set_mode comes here too.
	bt_body->setAngularFactor(mode == PhysicsServer::BODY_MODE_CHARACTER
					? btVector3(0, 0, 0)
					: factor(PhysicsServer::BODY_AXIS_ANGULAR_X, PhysicsServer::BODY_AXIS_ANGULAR_Y, PhysicsServer::BODY_AXIS_ANGULAR_Z));
}

void RigidBodyBullet::set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock) {
	// Each axis is a bit of its own, so locking one leaves the others as they are. The operators
	// yield an int, hence the cast.
	locked_axis = uint16_t(p_lock ? locked_axis | p_axis : locked_axis & ~p_axis);
	_reload_axis_lock();
}

// Parameters and states.

void RigidBodyBullet::set_param(PhysicsServer::BodyParameter p_param, real_t p_value) {
	const SpaceLock lock(space);
	FAIL_IF(!std::isfinite(p_value));
	// Kept so that only a real change wakes the body further down.
	const real_t previous = p_param < PhysicsServer::BODY_PARAM_MAX ? get_param(p_param) : 0;
	switch (p_param) {
		case PhysicsServer::BODY_PARAM_BOUNCE: bt_body->setRestitution(p_value); break;
		case PhysicsServer::BODY_PARAM_FRICTION: bt_body->setFriction(p_value); break;
		case PhysicsServer::BODY_PARAM_MASS:
			FAIL_IF(p_value < 0);
			mass = p_value;
			_internal_set_mass(p_value);
			break;
		case PhysicsServer::BODY_PARAM_GRAVITY_SCALE:
			gravity_scale = p_value;
			area_overrides_changed();
			break;
		case PhysicsServer::BODY_PARAM_LINEAR_DAMP:
			linear_damp = p_value;
			area_overrides_changed();
			break;
		case PhysicsServer::BODY_PARAM_ANGULAR_DAMP:
			angular_damp = p_value;
			area_overrides_changed();
			break;
		default:
			// Clamped because turning a float beyond the range of int64_t into an integer is
			// undefined.
			PRINT_WARNING(
					"Parameter " + itos(p_param) + " not supported by bullet. Value: " + itos(int64_t(CLAMP(p_value, -1e18f, 1e18f))));
			return;
	}
	// For the mass this compares what Bullet holds, so one that the mode refuses wakes nobody.
	if (get_param(p_param) != previous) {
		wake_from_rest();
		if (p_param == PhysicsServer::BODY_PARAM_FRICTION && space && bt_body->isStaticOrKinematicObject()) {
			// What lies on it may slide now.
			space->wake_neighbours(this);
		}
	}
}

real_t RigidBodyBullet::get_param(PhysicsServer::BodyParameter p_param) const {
	switch (p_param) {
		case PhysicsServer::BODY_PARAM_BOUNCE: return bt_body->getRestitution();
		case PhysicsServer::BODY_PARAM_FRICTION: return bt_body->getFriction();
		// Bullet keeps the inverse. A static or kinematic body gives 0 here even while `mass`
		// remembers another value.
		case PhysicsServer::BODY_PARAM_MASS: return bt_body->getInvMass() == 0 ? 0 : 1 / bt_body->getInvMass();
		case PhysicsServer::BODY_PARAM_GRAVITY_SCALE: return gravity_scale;
		case PhysicsServer::BODY_PARAM_LINEAR_DAMP: return linear_damp;
		case PhysicsServer::BODY_PARAM_ANGULAR_DAMP: return angular_damp;
		default: PRINT_WARNING("Parameter " + itos(p_param) + " not supported by bullet"); return 0;
	}
}

void RigidBodyBullet::set_state(PhysicsServer::BodyState p_state, const Variant &p_variant) {
	switch (p_state) {
		case PhysicsServer::BODY_STATE_TRANSFORM: set_transform(p_variant); break;
		case PhysicsServer::BODY_STATE_LINEAR_VELOCITY: set_linear_velocity(p_variant); break;
		case PhysicsServer::BODY_STATE_ANGULAR_VELOCITY: set_angular_velocity(p_variant); break;
		case PhysicsServer::BODY_STATE_SLEEPING: set_active(!bool(p_variant)); break;
		case PhysicsServer::BODY_STATE_CAN_SLEEP:
			can_sleep = p_variant;
			bt_body->forceActivationState(can_sleep ? ACTIVE_TAG : DISABLE_DEACTIVATION);
			break;
		default: break;
	}
}

Variant RigidBodyBullet::get_state(PhysicsServer::BodyState p_state) const {
	switch (p_state) {
		case PhysicsServer::BODY_STATE_TRANSFORM: return get_transform();
		case PhysicsServer::BODY_STATE_LINEAR_VELOCITY: return get_linear_velocity();
		case PhysicsServer::BODY_STATE_ANGULAR_VELOCITY: return get_angular_velocity();
		case PhysicsServer::BODY_STATE_SLEEPING: return is_sleeping();
		case PhysicsServer::BODY_STATE_CAN_SLEEP: return can_sleep;
		default: PRINT_WARNING("This state " + itos(p_state) + " is not supported by Bullet"); return Variant();
	}
}

// Waking doesn't clear is_told_to_sleep at once. deliver_step_events does so when it finds the
// body awake.
void RigidBodyBullet::set_active(bool p_active) {
	if (p_active) {
		bt_body->activate();
	} else {
		if (!is_static) {
			// At once, and also when the body may not fall asleep by itself.
			bt_body->forceActivationState(ISLAND_SLEEPING);
		}
		is_told_to_sleep = true;
	}
}

// For changes such as a new parameter or other gravity, which must not undo an order to sleep.
// Forces, impulses and velocities call activate() themselves and do wake the body. Bullet's
// activate() passes over static and kinematic bodies, so the mode isn't asked.
void RigidBodyBullet::wake_from_rest() {
	if (!is_told_to_sleep) {
		bt_body->activate();
	}
}

void RigidBodyBullet::set_continuous_collision_detection(bool p_enable) {
	// Stands in while there is no shape. Otherwise getBoundingSphere overwrites it.
	btScalar radius = 1;
	if (bt_body->getCollisionShape()) {
		btVector3 center;
		bt_body->getCollisionShape()->getBoundingSphere(center, radius);
	}
	// Bullet sweeps a body that moves farther than the threshold in a step. 10000 is as good as
	// off, and lies above CCD_OFF_THRESHOLD, by which is_continuous_collision_detection_enabled
	// tells the two apart. A radius of 0.5 gives a swept sphere of 0.1.
	bt_body->setCcdMotionThreshold(p_enable ? 1e-7f : 10000);
	bt_body->setCcdSweptSphereRadius(p_enable ? radius * 0.2f : 0);
}

bool RigidBodyBullet::is_continuous_collision_detection_enabled() const { return bt_body->getCcdMotionThreshold() < CCD_OFF_THRESHOLD; }

void RigidBodyBullet::set_kinematic_safe_margin(real_t p_margin) {
	const SpaceLock lock(space);
	// Has an effect only while the body is kinematic. The margin is built into the shapes, so they
	// are made anew.
	if (kinematic_utilities) {
		kinematic_utilities->safe_margin = p_margin;
		kinematic_utilities->copyAllOwnerShapes();
	}
}

// Forces and velocities.

bool RigidBodyBullet::_wake_for(const Vector3 &p_change) {
	// What isn't finite would spread to the body's velocity and place and stay there. False tells
	// the caller to leave the body alone.
	FAIL_IF_V(!is_finite(p_change), false);
	// A change of zero is carried out but wakes nobody, so a caller that sets zero again and again
	// lets the body sleep.
	if (p_change != Vector3()) {
		bt_body->activate();
	}
	return true;
}

void RigidBodyBullet::add_central_force(const Vector3 &p_force) {
	if (_wake_for(p_force)) {
		bt_body->applyCentralForce(to_bullet(p_force));
	}
}

void RigidBodyBullet::add_force(const Vector3 &p_force, const Vector3 &p_position) {
	// Tested before _wake_for, so that a refused call doesn't wake the body. Bullet takes the
	// position as an offset from the centre of mass: a force of (0, 10, 0) at (1, 0, 0) gives a
	// torque of (0, 0, 10).
	FAIL_IF(!is_finite(p_position));
	if (_wake_for(p_force)) {
		bt_body->applyForce(to_bullet(p_force), to_bullet(p_position));
	}
}

void RigidBodyBullet::add_torque(const Vector3 &p_torque) {
	if (_wake_for(p_torque)) {
		bt_body->applyTorque(to_bullet(p_torque));
	}
}

// An impulse changes the velocity at once, while forces gather until a step uses them.
void RigidBodyBullet::apply_central_impulse(const Vector3 &p_impulse) {
	if (_wake_for(p_impulse)) {
		bt_body->applyCentralImpulse(to_bullet(p_impulse));
	}
}

void RigidBodyBullet::apply_impulse(const Vector3 &p_position, const Vector3 &p_impulse) {
	FAIL_IF(!is_finite(p_position));
	if (_wake_for(p_impulse)) {
		// Bullet wants the impulse first and the position second, the other way round than this
		// method.
		bt_body->applyImpulse(to_bullet(p_impulse), to_bullet(p_position));
	}
}

void RigidBodyBullet::apply_torque_impulse(const Vector3 &p_impulse) {
	if (_wake_for(p_impulse)) {
		bt_body->applyTorqueImpulse(to_bullet(p_impulse));
	}
}

void RigidBodyBullet::set_applied_force(const Vector3 &p_force) {
	if (_wake_for(p_force)) {
		// Bullet can clear force and torque only together, so the torque is saved and put back.
		// The axis factors act on it a second time then, which changes nothing as they are 0 or 1.
		const btVector3 torque = bt_body->getTotalTorque();
		bt_body->clearForces();
		bt_body->applyTorque(torque);
		bt_body->applyCentralForce(to_bullet(p_force));
	}
}

void RigidBodyBullet::set_applied_torque(const Vector3 &p_torque) {
	if (_wake_for(p_torque)) {
		const btVector3 force = bt_body->getTotalForce();
		bt_body->clearForces();
		bt_body->applyCentralForce(force);
		bt_body->applyTorque(to_bullet(p_torque));
	}
}

void RigidBodyBullet::set_linear_velocity(const Vector3 &p_velocity) {
	const SpaceLock lock(space);
	if (_wake_for(p_velocity)) {
		bt_body->setLinearVelocity(to_bullet(p_velocity));
		// The velocity is now one that was asked for, not one derived from a change of place, so
		// deliver_step_events must not clear it.
		has_motion_velocity = false;
		// A static body stays where it is and carries along what lies on it, like a conveyor belt.
		_update_surface_velocity();
	}
}

void RigidBodyBullet::set_angular_velocity(const Vector3 &p_velocity) {
	const SpaceLock lock(space);
	if (_wake_for(p_velocity)) {
		bt_body->setAngularVelocity(to_bullet(p_velocity));
		_update_surface_velocity();
	}
}

// Adds to the linear velocity what the turning gives at the point. With (1, 0, 0), an angular
// velocity of (0, 2, 0) and a point (0, 0, 3) away from the origin, the turning gives (6, 0, 0)
// and the sum is (7, 0, 0).
Vector3 RigidBodyBullet::get_velocity_at(const btCollisionObject *p_object, const btVector3 &p_point) {
	// The user index holds the object's type, and the cast below is right only for rigid bodies.
	if (p_object->getUserIndex() != TYPE_RIGID_BODY) {
		return Vector3();
	}
	const RigidBodyBullet *body = static_cast<const RigidBodyBullet *>(get_collision_object(p_object));
	// A velocity that set_bullet_transform has derived from a new place is passed over in favour
	// of the one noted in deliver_step_events.
	const btVector3 &linear_velocity = body->has_motion_velocity ? body->last_step_velocity : body->bt_body->getLinearVelocity();
	const btVector3 way = p_point - p_object->getWorldTransform().getOrigin();
	return from_bullet(linear_velocity + body->bt_body->getAngularVelocity().cross(way));
}

// For Bullet only kinematic bodies move others without moving themselves.
void RigidBodyBullet::_update_surface_velocity() {
	if (mode != PhysicsServer::BODY_MODE_STATIC) {
		return;
	}
	// Bullet overwrites the velocity of a kinematic body with the way that it went, which is none
	// here. deliver_step_events restores it from these copies.
	surface_linear_velocity = bt_body->getLinearVelocity();
	surface_angular_velocity = bt_body->getAngularVelocity();
	const int flags = bt_body->getCollisionFlags() & ~(btCollisionObject::CF_STATIC_OBJECT | btCollisionObject::CF_KINEMATIC_OBJECT);
	bt_body->setCollisionFlags(
			flags | (has_surface_velocity() ? btCollisionObject::CF_KINEMATIC_OBJECT : btCollisionObject::CF_STATIC_OBJECT));
	// Once flagged as kinematic, the body is put where the motion state says, so an old place
	// there would make it jump.
	motion_state.set_kinematic_transform(bt_body->getWorldTransform());
	if (space) {
		// What sleeps on the body wouldn't notice that the surface has started or stopped.
		space->wake_neighbours(this);
	}
	reinsert_in_world();
}

// The body's place.

void RigidBodyBullet::set_space(SpaceBullet *p_space) {
	if (space) {
		can_integrate_forces = false;
		area_overrides_dirty = false;
		// Constraints go before the body, or the world would keep some that refer to a body it no
		// longer has.
		space->remove_rigid_body_constraints(this);
		space->remove_rigid_body(this);
	}
	if (p_space) {
		renew_shapes();
	}
	space = p_space;
	last_step_velocity.setZero();
	// Bullet then sees no way between the old place and the new one, from which it could make a
	// velocity.
	bt_body->setInterpolationWorldTransform(bt_body->getWorldTransform());
	if (space) {
		// Until the step number moves on, set_bullet_transform treats the body as new in the
		// space.
		entered_in_step = space->get_step_number();
		space->add_rigid_body(this);
	}
}

void RigidBodyBullet::mark_transform_changed() {
	RigidCollisionObjectBullet::mark_transform_changed();
	// Opens the way for the force handler, which set_space and a change between moving and other
	// modes close.
	can_integrate_forces = true;
}

// Puts the body somewhere at once. A kinematic body also gets the velocity that the move amounts
// to, so that it pushes others, while the rest get just the new place.
void RigidBodyBullet::set_bullet_transform(const btTransform &p_transform) {
	// A copy, as the body's transform changes further down.
	const btTransform old_transform = bt_body->getWorldTransform();
	const bool is_moved = space && !(p_transform == old_transform);
	const bool is_new_in_space = !space || entered_in_step == space->get_step_number();
	if (is_new_in_space) {
		// Nobody rests on it yet, and what lies on the way from the old place is none of its concern.
		bt_body->setInterpolationWorldTransform(p_transform);
	} else if (is_moved) {
		// Comes before the move, since those who rest on the body may lose their support.
		space->wake_neighbours(this);
	}
	if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
		if (!is_new_in_space && space->get_delta_time() > 0) {
			// From x = 0 to x = 0.1 with a step of 0.02 this gives 5 units a second. Without a
			// step length there is nothing to divide by.
			bt_body->setLinearVelocity((p_transform.getOrigin() - old_transform.getOrigin()) / space->get_delta_time());
			// Lets deliver_step_events end this velocity when no further move follows.
			has_motion_velocity = true;
		}
	} else {
		motion_state.setWorldTransform(p_transform);
	}
	motion_state.set_kinematic_transform(p_transform);
	RigidCollisionObjectBullet::set_bullet_transform(p_transform);
	if (is_moved) {
		// Wakes the bodies that this one comes to, and itself.
		space->get_dynamics_world()->updateSingleAabb(bt_body);
		space->wake_neighbours(this);
		bt_body->activate();
	}
}

void RigidBodyBullet::mirrored_anew(const btMatrix3x3 &p_old_basis) {
	const btMatrix3x3 &basis = bt_body->getWorldTransform().getBasis();
	// Bullet would take it for half a turn within a step, and throw off what lies on the body.
	btTransform last = bt_body->getInterpolationWorldTransform();
	last.setBasis(basis);
	bt_body->setInterpolationWorldTransform(last);
	// The transpose of a rotation is its inverse, so this takes directions from the old local axes
	// to the new ones. If the basis is unchanged, it turns nothing.
	const btMatrix3x3 turn = basis.transpose() * p_old_basis;
	for (ConstraintBullet *constraint : constraints) {
		constraint->body_mirrored(this, turn);
	}
}

btTransform RigidBodyBullet::get_bullet_transform() const {
	// is_static also covers kinematic bodies. For the others the motion state holds the place that
	// Bullet reported last.
	return is_static ? RigidCollisionObjectBullet::get_bullet_transform() : motion_state.get_current_transform();
}

void RigidBodyBullet::apply_collision_filters() {
	if (space) {
		space->refresh_collision_filters(this);
		// A sleeping body wouldn't take notice of what it may collide with now.
		bt_body->activate();
	}
}

// Bullet looks at flags while a body is being added, so changing them in place isn't enough.
void RigidBodyBullet::reinsert_in_world() {
	if (space) {
		space->remove_rigid_body(this);
		space->add_rigid_body(this);
	}
}

void RigidBodyBullet::main_shape_changed() {
	bt_body->setCollisionShape(main_shape);
	// The mass is read back from Bullet, 0 for a body that isn't dynamic, and goes in again
	// unchanged. Only the inertia depends on the shape.
	const btScalar bt_mass = bt_body->getInvMass() == 0 ? 0 : 1 / bt_body->getInvMass();
	bt_body->setMassProps(bt_mass, _get_inertia(bt_mass));
	bt_body->updateInertiaTensor();
	if (kinematic_utilities) {
		kinematic_utilities->copyAllOwnerShapes();
	}
	// The setting stays the same, but the swept sphere is worked out from the new shape: a radius
	// that grows from 0.5 to 2 takes it from 0.1 to 0.4.
	set_continuous_collision_detection(is_continuous_collision_detection_enabled());
	reinsert_in_world();
}

// Steps.

void RigidBodyBullet::set_force_integration_callback(ObjectID p_id, const StringName &p_method, const Variant &p_udata) {
	// An id of 0 removes the handler.
	force_integration_callback = p_id ? ForceIntegrationCallback{ p_id, p_method, p_udata } : ForceIntegrationCallback();
	if (space) {
		space->steps_changed();
	}
}

// A static body is left out unless something asks for it: a handler, contact reports or a moving
// surface. Whoever changes one of these has to tell the space.
bool RigidBodyBullet::takes_part_in_steps() const {
	return mode != PhysicsServer::BODY_MODE_STATIC || force_integration_callback.id || max_collisions > 0 || has_surface_velocity();
}

void RigidBodyBullet::_call_force_integration() {
	BulletPhysicsDirectBodyState *state = BulletPhysicsDirectBodyState::singleton;
	// The handler then answers for the forces alone, so gravity and whatever else has gathered are
	// dropped before it runs.
	if (omit_force_integration) {
		bt_body->clearForces();
	}
	if (state) {
		// The state object is shared by the bodies, so it is pointed at this one just before the
		// call.
		state->body = this;
	}
	// A handler that can't be called is removed, so that it isn't tried again in the next step.
	if (!state || !force_integration_callback.call(state, space->get_lock())) {
		set_force_integration_callback(0, StringName());
	}
}

// The order counts: the handler runs first, then area effects are renewed, and the velocities are
// put right last, so that locked axes also hold against what the handler has set.
void RigidBodyBullet::deliver_step_events() {
	if (mode == PhysicsServer::BODY_MODE_KINEMATIC) {
		// Bullet has just made it of the way since the last step.
		last_step_velocity = bt_body->getLinearVelocity();
	}
	// Such a body sleeps only by order. Once something wakes it, its state is ACTIVE_TAG, and it
	// could fall asleep by itself.
	if (!can_sleep && !is_static && bt_body->isActive()) {
		// What was told to sleep has lost it.
		bt_body->forceActivationState(DISABLE_DEACTIVATION);
		is_told_to_sleep = false;
	}
	// For the bodies that may sleep, being awake ends the order.
	is_told_to_sleep &= bt_body->getActivationState() != ACTIVE_TAG;
	// Kinematic bodies have DISABLE_SIMULATION, which isActive() counts as asleep, so they are
	// asked for separately. previous_active_state grants one more call after a body has fallen
	// asleep, by which the handler can learn of it.
	if (force_integration_callback.id && can_integrate_forces &&
			(bt_body->isKinematicObject() || bt_body->isActive() || previous_active_state)) {
		const DeletionWatch::Guard guard(deletion_watch);
		_call_force_integration();
		// The handler may free the body or take it out of its space. The guard is asked first,
		// because after deletion no member may be read.
		if (guard.is_deleted() || !space) {
			return;
		}
	}
	// Point gravity depends on where the body is, so it is reckoned anew even if no area has
	// changed.
	if (area_overrides_dirty || is_in_point_gravity) {
		reload_space_override_modificator();
	}
	if (mode == PhysicsServer::BODY_MODE_STATIC) {
		// Bullet has made it of the way that the body went.
		bt_body->setLinearVelocity(surface_linear_velocity);
		bt_body->setAngularVelocity(surface_angular_velocity);
	}
	// The body was placed before but not again, so it stands still. Otherwise it would go on
	// pushing what touches it.
	if (has_motion_velocity && !is_transform_changed()) {
		has_motion_velocity = false;
		bt_body->setLinearVelocity(btVector3(0, 0, 0));
	}
	// Bullet applies the factors to forces and impulses, not to a velocity that is set directly.
	// With y locked (3, 4, 5) becomes (3, 0, 5).
	bt_body->setLinearVelocity(bt_body->getLinearVelocity() * bt_body->getLinearFactor());
	bt_body->setAngularVelocity(bt_body->getAngularVelocity() * bt_body->getAngularFactor());
	previous_active_state = bt_body->isActive();
}

// Swapping keeps the traces of the last step for comparison and reuses the older buffer.
void RigidBodyBullet::begin_step_checks() {
	SWAP(collision_traces, previous_collision_traces);
	collision_traces.clear();
	// The entries stay in `collisions`, and record_contact writes over them.
	collision_count = 0;
	support_normal.setZero();
	support_impulse = 0;
	// Larger than the distance of a real contact, so the first one is taken.
	arrival_distance = BT_LARGE_FLOAT;
	is_borne = false;
}

// Takes the nearest contact for the floor as long as note_support has noted no impulse, which
// tells more. The body counts as borne if a contact within 0.002 has a normal less than about 26
// degrees off the support's, as the cosine of that is 0.9.
void RigidBodyBullet::note_contact_before_step(const btVector3 &p_point, const btVector3 &p_normal, btScalar p_distance) {
	constexpr btScalar MAX_DISTANCE = 0.002f, MIN_DOT = 0.9f;
	if (support_impulse == 0 && p_distance < arrival_distance) {
		arrival_distance = p_distance;
		support_normal = p_normal;
		support_point = p_point;
	}
	is_borne |= p_distance < MAX_DISTANCE && p_normal.dot(support_normal) > MIN_DOT;
}

// The overlap is compared with the body's size along the support normal. A box 2 high on a level
// floor is deep once more than 0.5 of it is inside. Without a contact arrival_distance is huge,
// and the answer is false.
bool RigidBodyBullet::is_deep_in_floor() const {
	constexpr btScalar MIN_SHARE = 0.25f;
	btVector3 min, max;
	bt_body->getAabb(min, max);
	return -arrival_distance > support_normal.absolute().dot(max - min) * MIN_SHARE;
}

bool RigidBodyBullet::is_on_floor(const btVector3 &p_point) const {
	constexpr btScalar MAX_HEIGHT = 0.002f, MAX_SLOPE = 0.02f;
	const btVector3 way = p_point - support_point;
	return way.dot(support_normal) < MAX_HEIGHT + MAX_SLOPE * way.length();
}

// The strongest impulse makes the support, and of equal ones the first stays.
void RigidBodyBullet::note_support(const btVector3 &p_point, const btVector3 &p_normal, btScalar p_impulse) {
	if (p_impulse > support_impulse) {
		support_impulse = p_impulse;
		support_normal = p_normal;
		support_point = p_point;
	}
}

void RigidBodyBullet::end_step_checks() {
	// Of the bodies that Bullet moves, one that sleeps has nothing new to tell.
	if (bt_body->isActive() && !bt_body->isStaticOrKinematicObject()) {
		note_change();
	}
}

void RigidBodyBullet::set_max_collisions_detection(int p_maxCollisionsDetection) {
	FAIL_IF(0 > p_maxCollisionsDetection);
	max_collisions = p_maxCollisionsDetection;
	collisions.reset();
	collision_traces.clear();
	// Cut down but not lengthened: of 8 traces a limit of 3 leaves 3, while a limit of 20 leaves
	// the 8.
	previous_collision_traces.resize(MIN(previous_collision_traces.size(), uint32_t(p_maxCollisionsDetection)));
	collision_count = 0;
	if (space) {
		space->steps_changed();
	}
}

bool RigidBodyBullet::record_contact(const RigidBodyBullet *p_other, const Vector3 &p_hit_world_location, const Vector3 &p_hit_normal,
		real_t p_applied_impulse, int p_other_shape_index, int p_local_shape_index) {
	if (!has_contact_room()) {
		return false;
	}
	// The list grows only when a step has more contacts than those before it. collision_count
	// tells how many entries are valid, so a reader must not go by size().
	if (uint32_t(collision_count) == collisions.size()) {
		collisions.push_back(CollisionData());
	}
	CollisionData &data = collisions[collision_count++];
	data.other_object = p_other->get_self();
	data.other_id = p_other->get_instance_id();
	data.other_object_shape = p_other_shape_index;
	data.local_shape = p_local_shape_index;
	// Only moved to the other body's origin and not turned into its axes. The cross product for
	// other_velocity needs it that way.
	data.hit_local_location = p_hit_world_location - from_bullet(p_other->bt_body->getWorldTransform().getOrigin());
	data.hit_world_location = p_hit_world_location;
	data.hit_normal = p_hit_normal;
	data.applied_impulse = p_applied_impulse;
	data.other_velocity = p_other->get_linear_velocity() + p_other->get_angular_velocity().cross(data.hit_local_location);
	collision_traces.push_back(data.other_object);
	return true;
}

// Areas.

void RigidBodyBullet::_update_point_gravity() {
	// Asked of the areas anew, since another one may still have point gravity when one has left.
	is_in_point_gravity = false;
	for (const AreaBullet *area : areas_where_im) {
		is_in_point_gravity |= area->is_point_gravity();
	}
}

void RigidBodyBullet::on_enter_area(AreaBullet *p_area) {
	// The list holds at most AREA_SLOTS - 1 areas. One that comes later has no effect on gravity
	// and damping.
	if (areas_where_im.size() + 1 >= AREA_SLOTS) {
		return;
	}
	uint32_t position = 0;
	// Goes behind those of equal priority: among 0, 1, 1, 3 a new 1 gets position 3. As the list
	// is read from its end, the latest of equals counts first.
	while (position < areas_where_im.size() && areas_where_im[position]->get_priority() <= p_area->get_priority()) {
		++position;
	}
	areas_where_im.insert(position, p_area);
	_update_point_gravity();
	area_overrides_dirty |= p_area->get_space_override_mode() != PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED;
}

void RigidBodyBullet::on_exit_area(AreaBullet *p_area) {
	RigidCollisionObjectBullet::on_exit_area(p_area);
	// An area that found no room on entering isn't in the list, and its leaving changes nothing.
	if (areas_where_im.erase(p_area)) {
		_update_point_gravity();
		area_overrides_dirty |= p_area->get_space_override_mode() != PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED;
	}
}

// Bullet takes damping as the share of speed that is lost in a second, and 1 would hold a body where it is. Strong damping comes ever
// nearer to that.
static btScalar _get_bullet_damping(real_t p_damp) {
	constexpr real_t MAX_SHARE = 0.9f, RATE = 2;
	// Goes on from 0.9 without a jump and nears 1: a damping of 1.9 gives 1 - 0.1 * exp(-2), about
	// 0.986.
	return p_damp <= MAX_SHARE ? p_damp : 1 - (1 - MAX_SHARE) * std::exp(-RATE * (p_damp - MAX_SHARE));
}

// At once: Bullet adds the gravity before it calls anybody back, and a body without gravity would keep what one more step gives it.
void RigidBodyBullet::area_overrides_changed() {
	if (space) {
		// Has to be a copy, because the next call sets the body's gravity anew.
		const btVector3 previous_gravity = bt_body->getGravity();
		reload_space_override_modificator();
		// Who was asleep as the step began has got no gravity.
		if (space->has_added_gravity() && (previous_gravity.isZero() || !bt_body->getTotalForce().isZero())) {
			// Makes up for the gravity that this step has already added. With mass 2 and gravity
			// going from -9.8 to 0, the step has added -19.6, and this adds 19.6.
			bt_body->applyCentralForce((bt_body->getGravity() - previous_gravity) * bt_body->getMass());
		}
	}
}

void RigidBodyBullet::reload_space_override_modificator() {
	area_overrides_dirty = false;
	_update_point_gravity();
	if (mode == PhysicsServer::BODY_MODE_STATIC) {
		return;
	}
	// Priorities may have changed since the areas were entered.
	std::stable_sort(areas_where_im.begin(), areas_where_im.end(),
			[](const AreaBullet *p_a, const AreaBullet *p_b) { return p_a->get_priority() < p_b->get_priority(); });
	Vector3 gravity;
	// A negative damping of the body's own counts as 0.
	real_t total_linear_damp = MAX(real_t(0), linear_damp);
	real_t total_angular_damp = MAX(real_t(0), angular_damp);
	bool is_stopped = false;
	// Runs from the highest priority down and ends at an area that lets nothing below it count.
	for (uint32_t i = areas_where_im.size(); i-- > 0 && !is_stopped;) {
		const AreaBullet *area = areas_where_im[i];
		const PhysicsServer::AreaSpaceOverrideMode override_mode = area->get_space_override_mode();
		if (override_mode == PhysicsServer::AREA_SPACE_OVERRIDE_DISABLED) {
			continue;
		}
		// Drops what has been gathered so far, the body's own damping and the share of higher
		// areas included.
		if (override_mode == PhysicsServer::AREA_SPACE_OVERRIDE_REPLACE ||
				override_mode == PhysicsServer::AREA_SPACE_OVERRIDE_REPLACE_COMBINE) {
			gravity = Vector3();
			total_linear_damp = 0;
			total_angular_damp = 0;
		}
		gravity += area->get_gravity_at(from_bullet(bt_body->getWorldTransform().getOrigin()));
		total_linear_damp += area->get_linear_damp();
		total_angular_damp += area->get_angular_damp();
		is_stopped = override_mode == PhysicsServer::AREA_SPACE_OVERRIDE_REPLACE ||
				override_mode == PhysicsServer::AREA_SPACE_OVERRIDE_COMBINE_REPLACE;
	}
	// The space's own values come last, as if from an area below the others.
	if (!is_stopped && space) {
		gravity += space->get_gravity();
		total_linear_damp += space->get_linear_damp();
		total_angular_damp += space->get_angular_damp();
	}
	const btVector3 previous_gravity = bt_body->getGravity();
	bt_body->setGravity(to_bullet(gravity * gravity_scale));
	// Waking without a change would keep a body awake for good where this runs in every step. One
	// that was told to sleep sleeps on.
	if (!(bt_body->getGravity() == previous_gravity)) {
		wake_from_rest();
	}
	// Who sets an angular damping of 1 wants a body that doesn't turn.
	bt_body->setDamping(_get_bullet_damping(total_linear_damp), total_angular_damp);
}
