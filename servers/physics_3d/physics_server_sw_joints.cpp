// The joints of the 3D physics server.
#include "servers/physics_3d/physics_server_sw.h"

// A joint without a second body hangs on the static body of the space.
bool PhysicsServerSW::_find_joint_bodies(RID p_body_A, RID p_body_B, BodySW *&r_body_A, BodySW *&r_body_B) const {
	// Both outputs are written only after the last check, so on failure the callers' pointers stay
	// null.
	BodySW *body_A = body_owner.get(p_body_A);
	FAIL_IF_V(!body_A, false);
	if (p_body_B.is_null()) {
		// The static body comes from body A's space, so a body that is in no space can't get a
		// joint with an empty second RID.
		FAIL_IF_V(!body_A->get_space(), false);
		p_body_B = body_A->get_space()->get_static_global_body();
	}
	BodySW *body_B = body_owner.get(p_body_B);
	FAIL_IF_V(!body_B, false);
	// This comes after the static body has been filled in, so it also refuses the static body as
	// body A together with an empty second RID.
	FAIL_IF_V(body_A == body_B, false);
	r_body_A = body_A;
	r_body_B = body_B;
	return true;
}

void PhysicsServerSW::joint_set_solver_priority(RID p_joint, int p_priority) {
	const MutexLock lock(CollisionObjectSW::lock);
	JointSW *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	joint->set_priority(p_priority);
}

int PhysicsServerSW::joint_get_solver_priority(RID p_joint) const {
	const JointSW *joint = joint_owner.get(p_joint);
	// 0 stands for an unknown joint here, so the result alone doesn't tell whether the RID was
	// valid.
	FAIL_IF_V(!joint, 0);
	return joint->get_priority();
}

// Puts the exceptions between two bodies back if some constraint of the first one still asks for
// them. The map gives the place of `p_body_a` in each constraint, 0 or 1, so `1 - index` is the
// place of its partner: for index 1 that is slot 0. The first match is enough, as it restores both
// directions.
void PhysicsServerSW::_renew_joint_exceptions(const BodySW *p_body_a, const BodySW *p_body_b) {
	for (const auto &[constraint, index] : p_body_a->get_constraint_map()) {
		if (constraint->keeps_exceptions() && constraint->get_body_ptr()[1 - index] == p_body_b) {
			body_add_collision_exception(p_body_a->get_self(), p_body_b->get_self());
			body_add_collision_exception(p_body_b->get_self(), p_body_a->get_self());
			return;
		}
	}
}

void PhysicsServerSW::joint_disable_collisions_between_bodies(RID p_joint, bool p_disable) {
	const MutexLock lock(CollisionObjectSW::lock);
	JointSW *joint = joint_owner.get(p_joint);
	FAIL_IF(!joint);
	// The joint has to know its new state before the exceptions are renewed below, since that step
	// asks the constraints of body A, and this joint may be one of them.
	joint->disable_collisions_between_bodies(p_disable);
	const BodySW *body_a = joint->get_body_ptr()[0];
	const BodySW *body_b = joint->get_body_ptr()[1];
	// Without two bodies there is no pair to except, and only the joint's own state changes.
	if (!body_a || !body_b) {
		return;
	}
	if (p_disable) {
		// Each body keeps its own exceptions, so they are set in both directions, and taken away
		// in both below.
		body_add_collision_exception(body_a->get_self(), body_b->get_self());
		body_add_collision_exception(body_b->get_self(), body_a->get_self());
	} else {
		body_remove_collision_exception(body_a->get_self(), body_b->get_self());
		body_remove_collision_exception(body_b->get_self(), body_a->get_self());
		// Two joints may link the same bodies. If both disable collisions and one stops doing so,
		// the removal above also takes away what the other needs, and this brings it back.
		_renew_joint_exceptions(body_a, body_b);
	}
}

bool PhysicsServerSW::joint_is_disabled_collisions_between_bodies(RID p_joint) const {
	const JointSW *joint = joint_owner.get(p_joint);
	// An unknown joint counts as disabled, unlike the 0 that the number getters return.
	FAIL_IF_V(!joint, true);
	return joint->is_disabled_collisions_between_bodies();
}

RID PhysicsServerSW::joint_create_pin(RID p_body_A, const Vector3 &p_local_A, RID p_body_B, const Vector3 &p_local_B) {
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body_A = nullptr;
	BodySW *body_B = nullptr;
	// The bodies are looked up before anything is allocated, so a failure leaves nothing to free
	// and gives an empty RID. The other creators work the same way.
	if (!_find_joint_bodies(p_body_A, p_body_B, body_A, body_B)) {
		return RID();
	}
	// Named as `JointSW` so that each kind of joint goes into the one `joint_owner`, where an RID
	// finds it whatever its kind.
	return _register<JointSW>(joint_owner, memnew(PinJointSW(body_A, p_local_A, body_B, p_local_B)));
}

RID PhysicsServerSW::joint_create_hinge(RID p_body_A, const Transform &p_hinge_A, RID p_body_B, const Transform &p_hinge_B) {
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body_A = nullptr;
	BodySW *body_B = nullptr;
	if (!_find_joint_bodies(p_body_A, p_body_B, body_A, body_B)) {
		return RID();
	}
	return _register<JointSW>(joint_owner, memnew(HingeJointSW(body_A, body_B, p_hinge_A, p_hinge_B)));
}

RID PhysicsServerSW::joint_create_hinge_simple(
		RID p_body_A, const Vector3 &p_pivot_A, const Vector3 &p_axis_A, RID p_body_B, const Vector3 &p_pivot_B, const Vector3 &p_axis_B) {
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body_A = nullptr;
	BodySW *body_B = nullptr;
	if (!_find_joint_bodies(p_body_A, p_body_B, body_A, body_B)) {
		return RID();
	}
	// The constructor wants both pivots and then both axes, while the parameters here are grouped
	// by body. Vectors swapped by mistake would still compile.
	return _register<JointSW>(joint_owner, memnew(HingeJointSW(body_A, body_B, p_pivot_A, p_pivot_B, p_axis_A, p_axis_B)));
}

RID PhysicsServerSW::joint_create_slider(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) {
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body_A = nullptr;
	BodySW *body_B = nullptr;
	if (!_find_joint_bodies(p_body_A, p_body_B, body_A, body_B)) {
		return RID();
	}
	return _register<JointSW>(joint_owner, memnew(SliderJointSW(body_A, body_B, p_local_ref_A, p_local_ref_B)));
}

RID PhysicsServerSW::joint_create_cone_twist(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) {
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body_A = nullptr;
	BodySW *body_B = nullptr;
	if (!_find_joint_bodies(p_body_A, p_body_B, body_A, body_B)) {
		return RID();
	}
	return _register<JointSW>(joint_owner, memnew(ConeTwistJointSW(body_A, body_B, p_local_ref_A, p_local_ref_B)));
}

real_t PhysicsServerSW::cone_twist_joint_get_param(RID p_joint, ConeTwistJointParam p_param) const {
	const JointSW *joint = joint_owner.get(p_joint);
	FAIL_IF_V(!joint, 0);
	// The owner holds joints of several kinds and `static_cast` checks nothing, so the type has to
	// be compared before the cast.
	FAIL_IF_V(joint->get_type() != JOINT_CONE_TWIST, 0);
	return static_cast<const ConeTwistJointSW *>(joint)->get_param(p_param);
}

RID PhysicsServerSW::joint_create_generic_6dof(RID p_body_A, const Transform &p_local_ref_A, RID p_body_B, const Transform &p_local_ref_B) {
	const MutexLock lock(CollisionObjectSW::lock);
	BodySW *body_A = nullptr;
	BodySW *body_B = nullptr;
	if (!_find_joint_bodies(p_body_A, p_body_B, body_A, body_B)) {
		return RID();
	}
	return _register<JointSW>(joint_owner, memnew(Generic6DOFJointSW(body_A, body_B, p_local_ref_A, p_local_ref_B)));
}
