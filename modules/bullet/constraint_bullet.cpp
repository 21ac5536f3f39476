#include "modules/bullet/constraint_bullet.h"

#include "modules/bullet/rigid_body_bullet.h"
#include "modules/bullet/space_bullet.h"

void ConstraintBullet::setup(btTypedConstraint *p_constraint, RigidBodyBullet *p_body_a, RigidBodyBullet *p_body_b) {
	constraint.reset(p_constraint);
	constraint->setUserConstraintPtr(this);
	bodies[0] = p_body_a;
	// A body tied to itself is there once.
	bodies[1] = p_body_b != p_body_a ? p_body_b : nullptr;
}

void ConstraintBullet::set_space(SpaceBullet *p_space) {
	for (RigidBodyBullet *body : bodies) {
		if (!body) {
			continue;
		}
		if (p_space) {
			body->add_constraint(this);
		} else {
			body->remove_constraint(this);
		}
		// A lamp may not sleep on in the air when its chain goes, and contacts that no longer count must end.
		body->set_active(true);
		(p_space ? p_space : space)->forget_contacts(body);
	}
	space = p_space;
}

void ConstraintBullet::settings_changed() {
	for (RigidBodyBullet *body : bodies) {
		if (body && space) {
			body->wake_from_rest();
		}
	}
}

void ConstraintBullet::release_bt_constraint() {
	if (space) {
		space->remove_constraint(this);
	}
}

// Bullet reads it only when a constraint comes in.
void ConstraintBullet::disable_collisions_between_bodies(bool p_disabled) {
	disabled_collisions_between_bodies = p_disabled;
	if (SpaceBullet *current_space = space) {
		current_space->remove_constraint(this);
		current_space->add_constraint(this, p_disabled);
	}
}

btTransform JointBullet::prepare_frame(const Transform &p_frame, const RigidBodyBullet *p_body) {
	Transform frame = p_frame.scaled(p_body->get_body_scale());
	Basis rotation = frame.basis * frame.basis.get_scale().inverse().to_diagonal_matrix();
	if (!rotation.is_orthogonal()) {
		// There is none. The decomposition tells why; it would also refuse rotations for their last digits.
		rotation = frame.basis;
		frame.basis.rotref_posscale_decomposition(rotation);
	}
	frame.basis = rotation;
	// Without a direction there is nothing to hold on to.
	return rotation.determinant() == 0 ? to_bullet_unscaled(frame) : to_bullet(frame);
}

btTransform JointBullet::place_frame(const btTransform &p_frame, const RigidBodyBullet *p_body) {
	return p_body->get_bt_rigid_body()->getCenterOfMassTransform() * p_frame;
}

void JointBullet::warn_deprecated(bool &r_is_warned, const char *p_function, const char *p_thing, int p_number) {
	if (!std::exchange(r_is_warned, true)) {
		err_print_error_with_string_message(p_function, __FILE__, __LINE__,
				"This method has been deprecated and will be removed in the future.", String(p_thing) + itos(p_number) + " is deprecated.",
				ERROR_TYPE_WARNING);
	}
}
