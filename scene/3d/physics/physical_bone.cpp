/*
 * Ties a physics body to one bone of the nearest skeleton above it. Entering the tree finds the
 * skeleton, binds the bone by its name, puts the body in the bone's pose and applies what was
 * asked for outside the tree. From then on the body stands still and collides until the skeleton
 * moves away, is simulated and drives the bone through a server callback, or is bound to the bone
 * and carried by it. A change of offset, joint type or bone above makes the joint anew, as its
 * frames are worked out only when it is built.
 */
#include "scene/3d/physics/physical_bone.h"

#include "core/engine/project_settings.h"
#include "scene/3d/skeletons/skeleton.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

// Whether who aims at the one hits what stands at the other.
static bool _is_near(const Transform &p_a, const Transform &p_b) {
	// One limit serves the origins and the tips of the axes. For an axis of length 1 a distance of
	// 0.1 is a turn of about 5.7 degrees; scale counts too, so an axis grown from 1 to 1.2 is no
	// longer near.
	constexpr real_t MAX_DISTANCE = 0.1;
	bool is_near = p_a.origin.distance_to(p_b.origin) < MAX_DISTANCE;
	for (int axis = 0; axis < 3; ++axis) {
		is_near &= p_a.basis.get_axis(axis).distance_to(p_b.basis.get_axis(axis)) < MAX_DISTANCE;
	}
	return is_near;
}

// Static mode agrees with `simulating` being false at first. As a top-level node it isn't carried
// along by its parents; its place is worked out from the skeleton instead.
PhysicalBone::PhysicalBone() : PhysicsBody(PhysicsServer::BODY_MODE_STATIC) { set_as_toplevel(true); }

void PhysicalBone::_notification(int p_what) {
	if (p_what == NOTIFICATION_ENTER_TREE) {
		// The skeleton comes first, because the steps after it do nothing useful without one.
		skeleton = _find_enclosing_skeleton();
		_refresh_bone_index();
		// Needed again for a bone name that isn't found: `_refresh_bone_index` returns early then
		// and places nothing.
		_move_to_rest_pose();
		_apply_simulation_state();
		// Processing on while not standing is what `_is_arriving` tests. The body is shut off from
		// collisions until the next physics step decides.
		if (skeleton && !simulating && !static_body) {
			set_physics_process_internal(true);
			_set_collisions_enabled(false);
		}
		// Binding the bone may have built the joint already by way of `physical_parent_changed`.
		if (!server_joint.is_valid()) {
			_rebuild_joint();
		}
	} else if (p_what == NOTIFICATION_INTERNAL_PHYSICS_PROCESS && skeleton) {
		// The skeleton may have been moved since it entered the tree, so the place is taken
		// afresh. That also renews `skeleton_place`, so the test below holds and the body begins
		// to stand.
		if (_is_arriving()) {
			_move_to_rest_pose();
		}
		// Measured from the remembered place, not from the last step, so slow drift adds up. Once
		// it fails, processing stops, and the body doesn't stand again before it next enters the
		// tree.
		_set_standing(_is_near(skeleton->get_global_transform(), skeleton_place));
	} else if (p_what == NOTIFICATION_EXIT_TREE) {
		_set_standing(false);
		// Must run while `skeleton` is still set, or the skeleton would keep its bindings to this
		// node.
		_release_bone();
		skeleton = nullptr;
		_free_joint();
	}
}

Skeleton *PhysicalBone::_find_enclosing_skeleton() const {
	for (Node *node = get_parent(); node; node = node->get_parent()) {
		if (Skeleton *found = cast_to<Skeleton>(node)) {
			return found;
		}
	}
	return nullptr;
}

// Undoes both bindings and leaves `bone_id` at -1, so that calling it twice does no harm. The node
// binding goes first, as it needs the old index.
void PhysicalBone::_release_bone() {
	if (!skeleton || bone_id == -1) {
		return;
	}
	if (bound_as_static) {
		skeleton->unbind_child_node_from_bone(bone_id, this);
		bound_as_static = false;
	}
	// Another may have the bone.
	if (skeleton->get_physical_bone(bone_id) == this) {
		skeleton->unbind_physical_bone_from_bone(bone_id);
	}
	bone_id = -1;
}

void PhysicalBone::_refresh_bone_index() {
	const int new_id = skeleton ? skeleton->find_bone(bone_name) : -1;
	// An unknown name on a body without a bone ends here too, since both are -1.
	if (new_id == bone_id) {
		return;
	}
	_release_bone();
	bone_id = new_id;
	if (bone_id != -1) {
		// In its place first: the skeleton has the joints made anew.
		_align_joint_origin();
		_move_to_rest_pose();
		skeleton->bind_physical_bone_to_bone(bone_id, this);
		// The release cleared `bound_as_static`, so a static bone is bound again, now to the new
		// index.
		_update_static_binding();
	}
}

void PhysicalBone::_set_bone_name(const String &p_name) {
	// With the index back at -1, the refresh binds anew even if the name leads to the same bone.
	// Outside the tree only the name is kept, for the next entry.
	_release_bone();
	bone_name = p_name;
	_refresh_bone_index();
	_move_to_rest_pose();
}

void PhysicalBone::_align_joint_origin() {
	if (skeleton) {
		// The body lies at pose * body_offset, so the inverse offset leads from it back to the
		// bone's origin. A body offset of (0, 0.5, 0) without rotation gives a joint origin of (0,
		// -0.5, 0). The joint's rotation is left alone.
		joint_offset.origin = body_offset.affine_inverse().origin;
	}
}

// Without a bone the body offset counts from the skeleton itself. With the skeleton at (10, 0, 0),
// the pose at (0, 1, 0), the offset at (0, 0.5, 0) and no rotation, the body comes to (10, 1.5,
// 0).
void PhysicalBone::_move_to_rest_pose() {
	if (skeleton) {
		const Transform pose = bone_id == -1 ? Transform() : skeleton->get_bone_global_pose(bone_id);
		// What `_is_near` compares with later; it has to be renewed whenever the body is placed.
		skeleton_place = skeleton->get_global_transform();
		set_global_transform(skeleton_place * pose * body_offset);
	}
}

void PhysicalBone::_move_silently() {
	_align_joint_origin();
	set_ignore_transform_notification(true);
	_move_to_rest_pose();
	set_ignore_transform_notification(false);
	// Its own joint and those of the bones that hang on it lie elsewhere in its body now.
	for (int i = 0; bone_id != -1 && i < skeleton->get_bone_count(); ++i) {
		PhysicalBone *other = skeleton->get_physical_bone(i);
		if (other && (other == this || skeleton->get_physical_bone_parent(i) == this)) {
			other->_rebuild_joint();
		}
	}
}

// Inside a skeleton the origin given here is replaced at once: with an identity body offset, (1,
// 2, 3) becomes (0, 0, 0).
void PhysicalBone::set_joint_offset(const Transform &p_offset) {
	joint_offset = p_offset;
	_move_silently();
}

void PhysicalBone::set_body_offset(const Transform &p_offset) {
	body_offset = p_offset;
	// Kept for `_direct_state_changed`, which needs it at each call. The two must change together,
	// or the bone would be drawn away from its body.
	inverse_body_offset = p_offset.affine_inverse();
	_move_silently();
}

// Simulation.

void PhysicalBone::set_simulate_physics(bool p_simulate) {
	if (simulate_physics != p_simulate) {
		simulate_physics = p_simulate;
		_apply_simulation_state();
	}
}

// The wish to simulate is kept meanwhile, so clearing this makes the body rigid again if
// `simulate_physics` still holds.
void PhysicalBone::set_static_body(bool p_static) {
	static_body = p_static;
	set_as_toplevel(!p_static);
	_apply_simulation_state();
}

void PhysicalBone::_send_collision_layer(uint32_t p_layer) {
	// The server has 0 during arrival. A value set then is sent by `_set_collisions_enabled` when
	// the body begins to stand.
	if (!_is_arriving()) {
		server()->body_set_collision_layer(get_rid(), p_layer);
	}
}

void PhysicalBone::_send_collision_mask(uint32_t p_mask) {
	if (!_is_arriving()) {
		server()->body_set_collision_mask(get_rid(), p_mask);
	}
}

// Only the server sees the 0. The node's own layer and mask stay as they were set, which is how
// they can be sent again afterwards.
void PhysicalBone::_set_collisions_enabled(bool p_enabled) {
	server()->body_set_collision_layer(get_rid(), p_enabled ? get_collision_layer() : 0);
	server()->body_set_collision_mask(get_rid(), p_enabled ? get_collision_mask() : 0);
}

void PhysicalBone::_set_standing(bool p_standing) {
	// Before the early return on purpose: a body that is simulated while still arriving isn't
	// standing yet, but its processing must stop, or the next step would make it stand.
	set_physics_process_internal(p_standing);
	if (is_standing == p_standing) {
		return;
	}
	is_standing = p_standing;
	_set_collisions_enabled(is_standing);
	if (!is_standing) {
		// Kept as ids, since a wearer may have been freed in the meantime; it is then skipped.
		for (const ObjectID id : wearers) {
			if (PhysicsBody *wearer = cast_to<PhysicsBody>(ObjectDB::get_instance(id))) {
				wearer->remove_collision_exception_with(this);
			}
		}
		wearers.clear();
		return;
	}
	// Needs a skeleton; the only call with true comes from the physics step, which has checked for
	// one.
	for (Node *node = skeleton->get_parent(); node; node = node->get_parent()) {
		PhysicsBody *wearer = cast_to<PhysicsBody>(node);
		// An exception that exists already belongs to somebody else. It isn't noted, and so it
		// survives the end of standing.
		if (wearer && !wearer->get_collision_exceptions().has(this)) {
			wearer->add_collision_exception_with(this);
			// Only after the call above, which reaches `_exception_was_asked_for` and erases the
			// id from this list. By the same way a later request from a script takes the exception
			// out of our hands.
			wearers.push_back(wearer->get_instance_id());
		}
	}
}

// Turns the two wishes into a state: simulate alone makes the body rigid, simulate with static
// binds it to the bone, and without simulate it is neither.
void PhysicalBone::_apply_simulation_state() {
	if (simulate_physics || static_body) {
		// Has to come before the switch below, because it sets layer and mask to 0 and a simulated
		// body needs them back.
		_set_standing(false);
	}
	const bool is_wanted = simulate_physics && !static_body;
	// Outside the tree there is no skeleton and the wishes just wait; entering the tree calls this
	// again.
	if (skeleton && simulating != is_wanted) {
		if (is_wanted) {
			// The animation may have moved the bone since the body was placed, so the simulation
			// starts from the present pose.
			_move_to_rest_pose();
		}
		server()->body_set_mode(get_rid(), is_wanted ? PhysicsServer::BODY_MODE_RIGID : PhysicsServer::BODY_MODE_STATIC);
		_set_collisions_enabled(is_wanted);
		server()->body_set_force_integration_callback(
				get_rid(), is_wanted ? this : nullptr, is_wanted ? StringName("_direct_state_changed") : StringName());
		if (!is_wanted && bone_id != -1) {
			// Back to its animated pose.
			skeleton->set_bone_global_pose_override(bone_id, Transform(), 0, false);
		}
		simulating = is_wanted;
	}
	// Runs even if `simulating` didn't change: for a static bone it stays false while simulation
	// is switched on, yet the binding is due.
	_update_static_binding();
}

void PhysicalBone::_update_static_binding() {
	const bool is_wanted = static_body && simulate_physics;
	if (!skeleton || bone_id == -1 || bound_as_static == is_wanted) {
		return;
	}
	bound_as_static = is_wanted;
	if (is_wanted) {
		skeleton->bind_child_node_to_bone(bone_id, this);
		// At once, as others hang on it.
		_move_to_rest_pose();
	} else {
		skeleton->unbind_child_node_from_bone(bone_id, this);
	}
}

// The server calls this with the body's new state. A call that comes after the simulation ended or
// the node left the tree is dropped.
void PhysicalBone::_direct_state_changed(Object *p_state) {
	const PhysicsDirectBodyState *state = cast_to<PhysicsDirectBodyState>(p_state);
	if (!state || !simulate_physics || !simulating || !is_inside_tree()) {
		return;
	}
	const Transform transform = state->get_transform();
	set_ignore_transform_notification(true);
	set_global_transform(transform);
	set_ignore_transform_notification(false);
	if (skeleton && bone_id != -1) {
		// The rest pose formula solved for the pose. A body at (10, 1.5, 0), a skeleton at (10, 0,
		// 0) and an offset of (0, 0.5, 0) without rotation give (0, 1, 0).
		const Transform pose = skeleton->get_global_transform().affine_inverse() * (transform * inverse_body_offset);
		skeleton->set_bone_global_pose_override(bone_id, pose, 1, true);
	}
}

// Joint.

void PhysicalBone::set_joint_type(JointType p_joint_type) {
	// Setting the same type again keeps the settings, which would otherwise return to their
	// defaults.
	if (p_joint_type == get_joint_type()) {
		return;
	}
	const bool is_known = p_joint_type > JOINT_TYPE_NONE && p_joint_type <= JOINT_TYPE_6DOF;
	// The cast relies on both enums having the same order, such as 3 for the hinge in each. A
	// number outside them leaves no joint.
	joint_settings = is_known ? std::make_unique<PhysicalBoneJoint>(PhysicalBoneJoint::Type(p_joint_type)) : nullptr;
	_rebuild_joint();
}

void PhysicalBone::_free_joint() {
	if (server_joint.is_valid()) {
		server()->free(server_joint);
		// An empty RID marks the joint as gone, so a second call frees nothing.
		server_joint = RID();
	}
}

// The old joint goes in any case; a new one needs a bone, settings and a physical bone above that
// is in the tree.
void PhysicalBone::_rebuild_joint() {
	_free_joint();
	const PhysicalBone *above = skeleton && bone_id != -1 ? skeleton->get_physical_bone_parent(bone_id) : nullptr;
	if (above && joint_settings && above->is_inside_tree()) {
		const Transform place = get_global_transform() * joint_offset;
		// The same place seen from the body above: with that one at x = 2 and the joint at x = 5,
		// unrotated, the origin is x = 3. Scale is taken out of the axes.
		Transform frame_above = (above->get_global_transform().affine_inverse() * place).orthonormalized();
		Transform frame = joint_offset;
		// A negative determinant means a mirrored place, as under a skeleton scaled by -1 along
		// one axis.
		if (place.basis.determinant() < 0) {
			// The server's joints are never mirrored; angles stay the same by this.
			frame_above.basis *= -1;
			frame.basis *= -1;
		}
		server_joint = joint_settings->make(above->get_rid(), frame_above, get_rid(), frame);
	}
}

// What the body is like.

void PhysicalBone::apply_central_impulse(const Vector3 &p_impulse) { server()->body_apply_central_impulse(get_rid(), p_impulse); }
void PhysicalBone::apply_impulse(const Vector3 &p_pos, const Vector3 &p_impulse) {
	server()->body_apply_impulse(get_rid(), p_pos, p_impulse);
}

void PhysicalBone::set_mass(float p_mass) {
	// NaN passes this test, as it compares false with everything, and is caught by the next.
	FAIL_IF(p_mass <= 0);
	// As from a weight where nothing weighs anything.
	FAIL_IF(!std::isfinite(p_mass));
	mass = p_mass;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_MASS, mass);
}

static float get_gravity() { return global_def("physics/3d/default_gravity", 9.8); }

// Weight isn't stored. At a gravity of 9.8 a weight of 98 becomes a mass of 10; if the project's
// gravity changes, the mass stays and the weight differs.
void PhysicalBone::set_weight(float p_weight) { set_mass(p_weight / get_gravity()); }
float PhysicalBone::get_weight() const { return mass * get_gravity(); }

void PhysicalBone::set_friction(float p_friction) {
	FAIL_IF(p_friction < 0 || p_friction > 1);
	friction = p_friction;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_FRICTION, friction);
}

void PhysicalBone::set_bounce(float p_bounce) {
	FAIL_IF(p_bounce < 0 || p_bounce > 1);
	bounce = p_bounce;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_BOUNCE, bounce);
}

// Takes negative values too; the range from -10 to 10 below is a hint for editing.
void PhysicalBone::set_gravity_scale(float p_gravity_scale) {
	gravity_scale = p_gravity_scale;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_GRAVITY_SCALE, gravity_scale);
}

// Properties.

bool PhysicalBone::_set(const StringName &p_name, const Variant &p_value) {
	if (p_name == "bone_name") {
		_set_bone_name(p_value);
		return true;
	}
	// Joint settings exist only once a type is chosen, so `joint_type` has to be set before them.
	return joint_settings && joint_settings->set(p_name, p_value);
}

bool PhysicalBone::_get(const StringName &p_name, Variant &r_value) const {
	if (p_name == "bone_name") {
		r_value = bone_name;
		return true;
	}
	return joint_settings && joint_settings->get(p_name, r_value);
}

void PhysicalBone::_get_property_list(List<PropertyInfo> *p_list) const {
	// Looked up anew, because `skeleton` is null outside the tree.
	const Skeleton *above = _find_enclosing_skeleton();
	p_list->push_back(PropertyInfo(Variant::STRING, "bone_name", above ? PROPERTY_HINT_ENUM : PROPERTY_HINT_NONE,
			above ? above->get_joined_bone_names() : String()));
	if (joint_settings) {
		joint_settings->get_property_list(p_list);
	}
}

void PhysicalBone::_bind_methods() {
	ClassDB::bind_method({ "apply_central_impulse", "impulse" }, &PhysicalBone::apply_central_impulse);
	ClassDB::bind_method({ "apply_impulse", "position", "impulse" }, &PhysicalBone::apply_impulse);
	// The server finds the callback by this name, so it must match the one in
	// `_apply_simulation_state`.
	ClassDB::bind_method({ "_direct_state_changed" }, &PhysicalBone::_direct_state_changed);
	ClassDB::bind_method({ "set_joint_type", "joint_type" }, &PhysicalBone::set_joint_type);
	ClassDB::bind_method({ "get_joint_type" }, &PhysicalBone::get_joint_type);
	ClassDB::bind_method({ "set_joint_offset", "offset" }, &PhysicalBone::set_joint_offset);
	ClassDB::bind_method({ "get_joint_offset" }, &PhysicalBone::get_joint_offset);
	ClassDB::bind_method({ "set_body_offset", "offset" }, &PhysicalBone::set_body_offset);
	ClassDB::bind_method({ "get_body_offset" }, &PhysicalBone::get_body_offset);
	ClassDB::bind_method({ "is_static_body" }, &PhysicalBone::is_static_body);
	ClassDB::bind_method({ "get_simulate_physics" }, &PhysicalBone::get_simulate_physics);
	ClassDB::bind_method({ "is_simulating_physics" }, &PhysicalBone::is_simulating_physics);
	ClassDB::bind_method({ "get_bone_id" }, &PhysicalBone::get_bone_id);
	ClassDB::bind_method({ "set_mass", "mass" }, &PhysicalBone::set_mass);
	ClassDB::bind_method({ "get_mass" }, &PhysicalBone::get_mass);
	ClassDB::bind_method({ "set_weight", "weight" }, &PhysicalBone::set_weight);
	ClassDB::bind_method({ "get_weight" }, &PhysicalBone::get_weight);
	ClassDB::bind_method({ "set_friction", "friction" }, &PhysicalBone::set_friction);
	ClassDB::bind_method({ "get_friction" }, &PhysicalBone::get_friction);
	ClassDB::bind_method({ "set_bounce", "bounce" }, &PhysicalBone::set_bounce);
	ClassDB::bind_method({ "get_bounce" }, &PhysicalBone::get_bounce);
	ClassDB::bind_method({ "set_gravity_scale", "gravity_scale" }, &PhysicalBone::set_gravity_scale);
	ClassDB::bind_method({ "get_gravity_scale" }, &PhysicalBone::get_gravity_scale);

	BIND_GROUP("Joint", "joint_");
	// The names follow the order of `JointType`, since the position in the list is the value.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "joint_type", PROPERTY_HINT_ENUM, "None,PinJoint,ConeJoint,HingeJoint,SliderJoint,6DOFJoint"),
			"set_joint_type", "get_joint_type");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "joint_offset"), "set_joint_offset", "get_joint_offset");
	BIND_PROPERTY(PropertyInfo(Variant::TRANSFORM, "body_offset"), "set_body_offset", "get_body_offset");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mass", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01"), "set_mass", "get_mass");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "weight", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01"), "set_weight", "get_weight");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "friction", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_friction", "get_friction");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "bounce", PROPERTY_HINT_RANGE, "0,1,0.01"), "set_bounce", "get_bounce");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "gravity_scale", PROPERTY_HINT_RANGE, "-10,10,0.01"), "set_gravity_scale", "get_gravity_scale");

	BIND_ENUM_CONSTANT(JOINT_TYPE_NONE);
	BIND_ENUM_CONSTANT(JOINT_TYPE_PIN);
	BIND_ENUM_CONSTANT(JOINT_TYPE_CONE);
	BIND_ENUM_CONSTANT(JOINT_TYPE_HINGE);
	BIND_ENUM_CONSTANT(JOINT_TYPE_SLIDER);
	BIND_ENUM_CONSTANT(JOINT_TYPE_6DOF);
}
