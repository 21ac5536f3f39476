/*
 * Keeps a node and its body in the physics server in step. Setters keep a value where the node
 * needs one and send it to the server, and after a step `_direct_state_changed` brings the
 * server's result back. `_follow` and `_end_following` enclose the node's move, with transform
 * notifications off between them, so that it isn't sent back as a new placement.
 * `synced_transform` is what tells a move by a script from one by the server.
 */
#include "scene/3d/physics/rigid_body.h"

#include "core/engine/project_settings.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

RigidBody::RigidBody() : RigidBodyNode(false) {
	set_disable_scale(true);
	if (server()) {
		server()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_CAN_SLEEP, false);
	}
}

void RigidBody::_notification(int p_what) {
	// `CollisionObject` has just told the server.
	if (p_what == NOTIFICATION_ENTER_WORLD || p_what == NOTIFICATION_TRANSFORM_CHANGED) {
		// Not reached for the moves that `_follow` makes, as notifications are off then;
		// `_end_following` records those.
		synced_transform = get_transform();
	}
}

void RigidBody::_direct_state_changed(Object *p_state) {
	// A handler of this step has put the body elsewhere. Who was only carried along by his parent stays where the server has him.
	if (is_inside_tree() && get_transform() != synced_transform) {
		// The forced update may run scripts, and one of them may free this body. The guard tells,
		// before any member is touched again.
		const ObjectGuard guard(this);
		// Delivers the waiting transform notification now, which sends the new place to the server
		// and renews `synced_transform`.
		force_update_transform();
		// Scripts that hear of it may have looked at another body.
		p_state = guard ? _find_direct_state() : nullptr;
		if (!p_state) {
			return;
		}
	}
	RigidBodyNode::_direct_state_changed(p_state);
}

void RigidBody::_follow(const PhysicsDirectBodyState *p_state) {
	// Stays on until `_end_following`, so the two must be called as a pair; otherwise later moves
	// by scripts would go unnoticed.
	set_ignore_transform_notification(true);
	set_global_transform(p_state->get_transform());
	// Kept from the last step, so that the getter needs no direct state.
	inverse_inertia_tensor = p_state->get_inverse_inertia_tensor();
}

void RigidBody::_end_following() {
	set_ignore_transform_notification(false);
	// The global transform was set, so the local one is read back here. Left out, the next step
	// would take the server's own move for a script's and send it back.
	synced_transform = get_transform();
}

// Needs a contact monitor; without one the call is reported as an error and changes nothing. The
// same holds for `_body_exit_tree`.
void RigidBody::_body_enter_tree(ObjectID p_id) {
	FAIL_IF(!contact_monitor);
	contact_monitor->follow(p_id, true);
}

void RigidBody::_body_exit_tree(ObjectID p_id) {
	FAIL_IF(!contact_monitor);
	contact_monitor->follow(p_id, false);
}

void RigidBody::set_contact_monitor(bool p_enabled) {
	// Only switching off can be refused, and only where a monitor exists. While it is locked it is
	// still telling its handlers of contacts, so it can't be taken away.
	if (!p_enabled && contact_monitor) {
		FAIL_IF(contact_monitor->is_locked(),
				"Can't disable contact monitoring during in/out callback. Use call_deferred(\"set_contact_monitor\", false) instead.");
	}
	_switch_contact_monitor(p_enabled);
}

Array RigidBody::get_colliding_bodies() const {
	// Asking while monitoring is off is an error and gives an empty array, the same value as
	// having no contacts.
	FAIL_IF_V(!contact_monitor, Array());
	return contact_monitor->get_bodies();
}

void RigidBody::set_mode(Mode p_mode) {
	// This is the node's own numbering, so it must not be handed to the server as it is;
	// `_send_mode` gets it instead.
	mode = p_mode;
	_send_mode(p_mode);
}

void RigidBody::set_mass(float p_mass) {
	// NaN passes this test, since its comparisons are false, and is stopped by the next one. A
	// mass that is finite and above zero is also what `get_inverse_mass` divides by.
	FAIL_IF(p_mass <= 0);
	// As from a weight where nothing weighs anything.
	FAIL_IF(!std::isfinite(p_mass));
	mass = p_mass;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_MASS, mass);
}

// Read at each call, so the mass is what stays fixed: under another gravity the same body has
// another weight.
static float get_gravity() { return global_def("physics/3d/default_gravity", 9.8); }

// Only the mass is stored. With a gravity of 9.8 a weight of 19.6 becomes a mass of 2, and
// `get_weight` gives 19.6 again. With a gravity of 0 the quotient isn't finite and `set_mass`
// refuses it, keeping the old mass.
void RigidBody::set_weight(float p_weight) { set_mass(p_weight / get_gravity()); }
float RigidBody::get_weight() const { return mass * get_gravity(); }

void RigidBody::set_linear_damp(float p_linear_damp) {
	// Negative values down to -1 itself are accepted and reach the server unchanged; a refused
	// value leaves both the member and the server as they were. Angular damping follows the same
	// rule.
	FAIL_IF(p_linear_damp < -1);
	linear_damp = p_linear_damp;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_LINEAR_DAMP, linear_damp);
}

void RigidBody::set_angular_damp(float p_angular_damp) {
	FAIL_IF(p_angular_damp < -1);
	angular_damp = p_angular_damp;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_ANGULAR_DAMP, angular_damp);
}

void RigidBody::set_use_continuous_collision_detection(bool p_enable) {
	continuous_cd = p_enable;
	server()->body_set_enable_continuous_collision_detection(get_rid(), p_enable);
}

// The locks live in the server alone; the node has no copy, so the getter has to ask there.
void RigidBody::set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock) { server()->body_set_axis_lock(get_rid(), p_axis, p_lock); }
// The class registry reads the defaults without servers, too.
bool RigidBody::get_axis_lock(PhysicsServer::BodyAxis p_axis) const { return server() && server()->body_is_axis_locked(get_rid(), p_axis); }

// The force comes before the position here, while `apply_impulse` is bound with the position
// first.
void RigidBody::add_force(const Vector3 &p_force, const Vector3 &p_position) { server()->body_add_force(get_rid(), p_force, p_position); }

String RigidBody::get_configuration_warning() const {
	String warning = PhysicsBody::get_configuration_warning();
	const Basis basis = get_transform().basis;
	bool is_scaled = false;
	for (int axis = 0; axis < 3; ++axis) {
		is_scaled |= Math::abs(basis.get_axis(axis).length() - 1) > 0.05;
	}
	if (is_scaled && (mode == MODE_RIGID || mode == MODE_CHARACTER) && !warning.empty()) {
		warning += "\n\n";
	}
	return warning;
}

void RigidBody::_bind_methods() {
	constexpr InheritedMethodBinder<RigidBody> bind;
	// Properties below refer to these methods by name, so a method renamed here must be renamed
	// there too.
	bind({ "set_mode", "mode" }, &RigidBody::set_mode);
	bind({ "get_mode" }, &RigidBody::get_mode);
	bind({ "set_mass", "mass" }, &RigidBody::set_mass);
	bind({ "get_mass" }, &RigidBody::get_mass);
	bind({ "set_weight", "weight" }, &RigidBody::set_weight);
	bind({ "get_weight" }, &RigidBody::get_weight);
	_bind_surface_methods();
	bind({ "set_linear_velocity", "linear_velocity" }, &RigidBody::set_linear_velocity);
	bind({ "get_linear_velocity" }, &RigidBody::get_linear_velocity);
	bind({ "set_angular_velocity", "angular_velocity" }, &RigidBody::set_angular_velocity);
	bind({ "get_angular_velocity" }, &RigidBody::get_angular_velocity);
	bind({ "get_inverse_inertia_tensor" }, &RigidBody::get_inverse_inertia_tensor);
	bind({ "set_gravity_scale", "gravity_scale" }, &RigidBody::set_gravity_scale);
	bind({ "get_gravity_scale" }, &RigidBody::get_gravity_scale);
	bind({ "set_linear_damp", "linear_damp" }, &RigidBody::set_linear_damp);
	bind({ "get_linear_damp" }, &RigidBody::get_linear_damp);
	bind({ "set_angular_damp", "angular_damp" }, &RigidBody::set_angular_damp);
	bind({ "get_angular_damp" }, &RigidBody::get_angular_damp);
	bind({ "set_max_contacts_reported", "amount" }, &RigidBody::set_max_contacts_reported);
	bind({ "get_max_contacts_reported" }, &RigidBody::get_max_contacts_reported);
	bind({ "set_use_custom_integrator", "enable" }, &RigidBody::set_use_custom_integrator);
	bind({ "is_using_custom_integrator" }, &RigidBody::is_using_custom_integrator);
	bind({ "set_contact_monitor", "enabled" }, &RigidBody::set_contact_monitor);
	bind({ "is_contact_monitor_enabled" }, &RigidBody::is_contact_monitor_enabled);
	bind({ "set_use_continuous_collision_detection", "enable" }, &RigidBody::set_use_continuous_collision_detection);
	bind({ "is_using_continuous_collision_detection" }, &RigidBody::is_using_continuous_collision_detection);
	bind({ "set_axis_velocity", "axis_velocity" }, &RigidBody::set_axis_velocity);
	bind({ "add_central_force", "force" }, &RigidBody::add_central_force);
	bind({ "add_force", "force", "position" }, &RigidBody::add_force);
	bind({ "add_torque", "torque" }, &RigidBody::add_torque);
	bind({ "apply_central_impulse", "impulse" }, &RigidBody::apply_central_impulse);
	bind({ "apply_impulse", "position", "impulse" }, &RigidBody::apply_impulse);
	bind({ "apply_torque_impulse", "impulse" }, &RigidBody::apply_torque_impulse);
	bind({ "set_sleeping", "sleeping" }, &RigidBody::set_sleeping);
	bind({ "is_sleeping" }, &RigidBody::is_sleeping);
	bind({ "set_can_sleep", "able_to_sleep" }, &RigidBody::set_can_sleep);
	bind({ "is_able_to_sleep" }, &RigidBody::is_able_to_sleep);
	// These three are outside the public part of the class; binding makes them callable by name.
	bind({ "_direct_state_changed" }, &RigidBody::_direct_state_changed);
	bind({ "_body_enter_tree" }, &RigidBody::_body_enter_tree);
	bind({ "_body_exit_tree" }, &RigidBody::_body_exit_tree);
	bind({ "set_axis_lock", "axis", "lock" }, &RigidBody::set_axis_lock);
	bind({ "get_axis_lock", "axis" }, &RigidBody::get_axis_lock);
	bind({ "get_colliding_bodies" }, &RigidBody::get_colliding_bodies);

	// The names in the hint follow the order of `Mode`, from 0 to 3. A new mode must be added to
	// both in the same place.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Rigid,Static,Character,Kinematic"), "set_mode", "get_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mass", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01"), "set_mass", "get_mass");
	// For the editor only and not saved: the weight is derived from the mass, and a saved copy
	// could contradict it under another gravity.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "weight", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01", PROPERTY_USAGE_EDITOR), "set_weight",
			"get_weight");
	_bind_surface_properties();
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "gravity_scale", PROPERTY_HINT_RANGE, "-128,128,0.01"), "set_gravity_scale", "get_gravity_scale");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "custom_integrator"), "set_use_custom_integrator", "is_using_custom_integrator");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "continuous_cd"), "set_use_continuous_collision_detection",
			"is_using_continuous_collision_detection");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "contacts_reported", PROPERTY_HINT_RANGE, "0,64,1,or_greater"), "set_max_contacts_reported",
			"get_max_contacts_reported");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "contact_monitor"), "set_contact_monitor", "is_contact_monitor_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "sleeping"), "set_sleeping", "is_sleeping");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "can_sleep"), "set_can_sleep", "is_able_to_sleep");
	BIND_GROUP("Axis Lock", "axis_lock_");
	const char *const locks[] = { "linear_x", "linear_y", "linear_z", "angular_x", "angular_y", "angular_z" };
	for (int i = 0; i < 6; ++i) {
		// The last argument is the axis that both accessors receive, one bit for each name:
		// `linear_x` gets 1, `angular_x` gets 8 and `angular_z` gets 32. The order of the names
		// must therefore match the server's axis bits.
		BIND_PROPERTY(PropertyInfo(Variant::BOOL, String("axis_lock_") + locks[i]), "set_axis_lock", "get_axis_lock", 1 << i);
	}
	BIND_GROUP("Linear", "linear_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "linear_velocity"), "set_linear_velocity", "get_linear_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_damp", PROPERTY_HINT_RANGE, "-1,100,0.001,or_greater"), "set_linear_damp",
			"get_linear_damp");
	BIND_GROUP("Angular", "angular_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR3, "angular_velocity"), "set_angular_velocity", "get_angular_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_damp", PROPERTY_HINT_RANGE, "-1,100,0.001,or_greater"), "set_angular_damp",
			"get_angular_damp");

	TouchRecords::bind_signals(get_class_static(), "body", "Node");
	BIND_SIGNAL(MethodInfo("sleeping_state_changed"));

	BIND_ENUM_CONSTANT(MODE_RIGID);
	BIND_ENUM_CONSTANT(MODE_STATIC);
	BIND_ENUM_CONSTANT(MODE_CHARACTER);
	BIND_ENUM_CONSTANT(MODE_KINEMATIC);
}
