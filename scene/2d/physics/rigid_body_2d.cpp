/*
 * Ties a node to a body that the physics server moves. Settings go from the setters to the server;
 * some are also stored in the node, while inertia and the applied force and torque are read back
 * from the server. The other way round, `_follow` takes the transform from the body's direct state
 * and `_end_following` closes that update, so the two belong together. Touched bodies are tracked
 * by a contact monitor, which exists only while monitoring is on.
 */
#include "scene/2d/physics/rigid_body_2d.h"

#include "core/engine/project_settings.h"

// Null where no servers run. The getters that ask the server check for that and give zero; the
// setters need a running one.
static Physics2DServer *server() { return Physics2DServer::get_singleton(); }

// Transform notifications are still blocked when this returns, so that a place that came from the
// server isn't taken for a move by a script. `_end_following` has to come after it. A kinematic
// body keeps the node's own transform, but its notifications are blocked as well.
void RigidBody2D::_follow(const Physics2DDirectBodyState *p_state) {
	set_transform_notify_blocked(true);
	if (mode != MODE_KINEMATIC) {
		set_global_transform(p_state->get_transform());
	}
}

void RigidBody2D::_end_following() {
	// Comes before the check for the tree, so that a node that has left it meanwhile doesn't stay
	// blocked.
	set_transform_notify_blocked(false);
	if (is_inside_tree()) {
		// A stale transform would not tell of the next change.
		get_global_transform();
	}
}

// Called by name with the ID of a body that has entered the tree; `_body_exit_tree` is its
// counterpart. Both need the monitor, and end in an error once monitoring is off.
void RigidBody2D::_body_enter_tree(ObjectID p_id) {
	FAIL_IF(!contact_monitor);
	contact_monitor->follow(p_id, true);
}

void RigidBody2D::_body_exit_tree(ObjectID p_id) {
	FAIL_IF(!contact_monitor);
	contact_monitor->follow(p_id, false);
}

void RigidBody2D::set_contact_monitor(bool p_enabled) {
	// Only taking away an existing monitor can be refused. While it is locked, a callback is still
	// at work with it, and removing it would pull it away from under that callback.
	if (!p_enabled && contact_monitor) {
		FAIL_IF(contact_monitor->is_locked(),
				"Can't disable contact monitoring during in/out callback. Use call_deferred(\"set_contact_monitor\", false) instead.");
	}
	_switch_contact_monitor(p_enabled);
}

Array RigidBody2D::get_colliding_bodies() const {
	// Without a monitor this is an error and gives an empty array, so an empty result alone
	// doesn't show that nothing touches the body.
	FAIL_IF_V(!contact_monitor, Array());
	return contact_monitor->get_bodies();
}

void RigidBody2D::set_mode(Mode p_mode) {
	mode = p_mode;
	// Passes on this class's number. It differs from the server's, so it can't simply be cast as
	// the CCD mode is below.
	_send_mode(p_mode);
}

void RigidBody2D::set_mass(float p_mass) {
	// NaN gets past this test, because comparing with it is false, and is caught by the next one:
	// weight 0 at gravity 0 gives 0 / 0. A refused mass leaves the old one in place, both here and
	// on the server.
	FAIL_IF(p_mass <= 0);
	// As from a weight where nothing weighs anything.
	FAIL_IF(!std::isfinite(p_mass));
	mass = p_mass;
	server()->body_set_param(get_rid(), Physics2DServer::BODY_PARAM_MASS, mass);
}

void RigidBody2D::set_inertia(float p_inertia) {
	FAIL_IF(p_inertia < 0);
	// The node keeps no copy; `get_inertia` asks the server for it.
	server()->body_set_param(get_rid(), Physics2DServer::BODY_PARAM_INERTIA, p_inertia);
}

// The class registry reads the defaults without servers, too.
float RigidBody2D::get_inertia() const { return server() ? server()->body_get_param(get_rid(), Physics2DServer::BODY_PARAM_INERTIA) : 0; }

// The default of 98 gives 9.8. It is read anew on each call, so the weight follows the project
// setting while the mass stays.
static float get_gravity() { return float(global_def("physics/2d/default_gravity", 98)) / 10; }

// Only the mass is stored. At gravity 9.8, a weight of 49 sets a mass of 5, and a mass of 2 reads
// as a weight of 19.6. `set_mass` refuses what doesn't give a positive, finite mass.
void RigidBody2D::set_weight(float p_weight) { set_mass(p_weight / get_gravity()); }
float RigidBody2D::get_weight() const { return mass * get_gravity(); }

void RigidBody2D::set_linear_damp(float p_linear_damp) {
	// -1 itself is accepted. Anything lower is refused before it is stored, so the node and the
	// server keep the same value.
	FAIL_IF(p_linear_damp < -1);
	linear_damp = p_linear_damp;
	server()->body_set_param(get_rid(), Physics2DServer::BODY_PARAM_LINEAR_DAMP, linear_damp);
}

void RigidBody2D::set_angular_damp(float p_angular_damp) {
	FAIL_IF(p_angular_damp < -1);
	angular_damp = p_angular_damp;
	server()->body_set_param(get_rid(), Physics2DServer::BODY_PARAM_ANGULAR_DAMP, angular_damp);
}

void RigidBody2D::set_continuous_collision_detection_mode(CCDMode p_mode) {
	ccd_mode = p_mode;
	// The cast below needs both enums to have the same numbers. Comparing the last entry stops the
	// build when one is inserted before it on one side only.
	static_assert(int(CCD_MODE_CAST_SHAPE) == int(Physics2DServer::CCD_MODE_CAST_SHAPE));
	server()->body_set_continuous_collision_detection_mode(get_rid(), Physics2DServer::CCDMode(p_mode));
}

// Replaces the whole force that the server holds for the body, while `add_force` is a separate
// call to the server.
void RigidBody2D::set_applied_force(const Vector2 &p_force) { server()->body_set_applied_force(get_rid(), p_force); }
Vector2 RigidBody2D::get_applied_force() const { return server() ? server()->body_get_applied_force(get_rid()) : Vector2(); }
void RigidBody2D::set_applied_torque(float p_torque) { server()->body_set_applied_torque(get_rid(), p_torque); }
float RigidBody2D::get_applied_torque() const { return server() ? server()->body_get_applied_torque(get_rid()) : 0; }
// The offset comes before the force. Both are vectors, so the compiler won't notice when they are
// swapped.
void RigidBody2D::add_force(const Vector2 &p_offset, const Vector2 &p_force) { server()->body_add_force(get_rid(), p_offset, p_force); }

bool RigidBody2D::test_motion(
		const Vector2 &p_motion, bool p_infinite_inertia, float p_margin, const Ref<Physics2DTestMotionResult> &p_result) {
	// Tests from where the node is now, without setting its transform. The result object is
	// optional: without one, only the answer comes back. The last argument leaves ray shapes out
	// of the test.
	return server()->body_test_motion(get_rid(), get_global_transform(), p_motion, p_infinite_inertia, p_margin,
			p_result.is_valid() ? p_result->get_result() : nullptr, true);
}

String RigidBody2D::get_configuration_warning() const {
	String warning = PhysicsBody2D::get_configuration_warning();
	const Transform2D transform = get_transform();
	const bool is_scaled = Math::abs(transform[0].length() - 1) > 0.05 || Math::abs(transform[1].length() - 1) > 0.05;
	if (is_scaled && (mode == MODE_RIGID || mode == MODE_CHARACTER) && !warning.empty()) {
		warning += "\n\n";
	}
	return warning;
}

void RigidBody2D::_bind_methods() {
	constexpr InheritedMethodBinder<RigidBody2D> bind;
	bind({ "set_mode", "mode" }, &RigidBody2D::set_mode);
	bind({ "get_mode" }, &RigidBody2D::get_mode);
	bind({ "set_mass", "mass" }, &RigidBody2D::set_mass);
	bind({ "get_mass" }, &RigidBody2D::get_mass);
	bind({ "get_inertia" }, &RigidBody2D::get_inertia);
	bind({ "set_inertia", "inertia" }, &RigidBody2D::set_inertia);
	bind({ "set_weight", "weight" }, &RigidBody2D::set_weight);
	bind({ "get_weight" }, &RigidBody2D::get_weight);
	_bind_surface_methods();
	bind({ "set_gravity_scale", "gravity_scale" }, &RigidBody2D::set_gravity_scale);
	bind({ "get_gravity_scale" }, &RigidBody2D::get_gravity_scale);
	bind({ "set_linear_damp", "linear_damp" }, &RigidBody2D::set_linear_damp);
	bind({ "get_linear_damp" }, &RigidBody2D::get_linear_damp);
	bind({ "set_angular_damp", "angular_damp" }, &RigidBody2D::set_angular_damp);
	bind({ "get_angular_damp" }, &RigidBody2D::get_angular_damp);
	bind({ "set_linear_velocity", "linear_velocity" }, &RigidBody2D::set_linear_velocity);
	bind({ "get_linear_velocity" }, &RigidBody2D::get_linear_velocity);
	bind({ "set_angular_velocity", "angular_velocity" }, &RigidBody2D::set_angular_velocity);
	bind({ "get_angular_velocity" }, &RigidBody2D::get_angular_velocity);
	bind({ "set_max_contacts_reported", "amount" }, &RigidBody2D::set_max_contacts_reported);
	bind({ "get_max_contacts_reported" }, &RigidBody2D::get_max_contacts_reported);
	bind({ "set_use_custom_integrator", "enable" }, &RigidBody2D::set_use_custom_integrator);
	bind({ "is_using_custom_integrator" }, &RigidBody2D::is_using_custom_integrator);
	bind({ "set_contact_monitor", "enabled" }, &RigidBody2D::set_contact_monitor);
	bind({ "is_contact_monitor_enabled" }, &RigidBody2D::is_contact_monitor_enabled);
	bind({ "set_continuous_collision_detection_mode", "mode" }, &RigidBody2D::set_continuous_collision_detection_mode);
	bind({ "get_continuous_collision_detection_mode" }, &RigidBody2D::get_continuous_collision_detection_mode);
	bind({ "set_axis_velocity", "axis_velocity" }, &RigidBody2D::set_axis_velocity);
	bind({ "apply_central_impulse", "impulse" }, &RigidBody2D::apply_central_impulse);
	bind({ "apply_impulse", "offset", "impulse" }, &RigidBody2D::apply_impulse);
	bind({ "apply_torque_impulse", "torque" }, &RigidBody2D::apply_torque_impulse);
	bind({ "set_applied_force", "force" }, &RigidBody2D::set_applied_force);
	bind({ "get_applied_force" }, &RigidBody2D::get_applied_force);
	bind({ "set_applied_torque", "torque" }, &RigidBody2D::set_applied_torque);
	bind({ "get_applied_torque" }, &RigidBody2D::get_applied_torque);
	bind({ "add_central_force", "force" }, &RigidBody2D::add_central_force);
	bind({ "add_force", "offset", "force" }, &RigidBody2D::add_force);
	bind({ "add_torque", "torque" }, &RigidBody2D::add_torque);
	bind({ "set_sleeping", "sleeping" }, &RigidBody2D::set_sleeping);
	bind({ "is_sleeping" }, &RigidBody2D::is_sleeping);
	bind({ "set_can_sleep", "able_to_sleep" }, &RigidBody2D::set_can_sleep);
	bind({ "is_able_to_sleep" }, &RigidBody2D::is_able_to_sleep);
	// Bound directly to give defaults for the last three arguments. They repeat those in the
	// header, so change both together; the empty Variant stands for no result object.
	ClassDB::bind_method(
			{ "test_motion", "motion", "infinite_inertia", "margin", "result" }, &RigidBody2D::test_motion, true, 0.08f, Variant());
	// This and the next two aren't meant for scripts. They are bound so that they can be called by
	// name.
	bind({ "_direct_state_changed" }, &RigidBody2D::_direct_state_changed);
	bind({ "_body_enter_tree" }, &RigidBody2D::_body_enter_tree);
	bind({ "_body_exit_tree" }, &RigidBody2D::_body_exit_tree);
	bind({ "get_colliding_bodies" }, &RigidBody2D::get_colliding_bodies);

	// The names stand for 0 to 3 by their place in the list, so they must keep the order of
	// `Mode`.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Rigid,Static,Character,Kinematic"), "set_mode", "get_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mass", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01"), "set_mass", "get_mass");
	// The usage of 0 keeps the inertia out of the inspector and out of saved scenes.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "inertia", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01", 0), "set_inertia", "get_inertia");
	// Shown in the inspector but not saved: it is worked out from the mass, which is saved, and
	// storing both would let them contradict each other.
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "weight", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01", PROPERTY_USAGE_EDITOR), "set_weight",
			"get_weight");
	_bind_surface_properties();
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "gravity_scale", PROPERTY_HINT_RANGE, "-128,128,0.01"), "set_gravity_scale", "get_gravity_scale");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "custom_integrator"), "set_use_custom_integrator", "is_using_custom_integrator");
	// The names follow the order of `CCDMode`, from 0 to 2.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "continuous_cd", PROPERTY_HINT_ENUM, "Disabled,Cast Ray,Cast Shape"),
			"set_continuous_collision_detection_mode", "get_continuous_collision_detection_mode");
	BIND_PROPERTY(PropertyInfo(Variant::INT, "contacts_reported", PROPERTY_HINT_RANGE, "0,64,1,or_greater"), "set_max_contacts_reported",
			"get_max_contacts_reported");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "contact_monitor"), "set_contact_monitor", "is_contact_monitor_enabled");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "sleeping"), "set_sleeping", "is_sleeping");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "can_sleep"), "set_can_sleep", "is_able_to_sleep");
	// A group takes in the properties bound after it whose names start with its prefix, so the
	// order of these calls shapes the inspector.
	BIND_GROUP("Linear", "linear_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "linear_velocity"), "set_linear_velocity", "get_linear_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "linear_damp", PROPERTY_HINT_RANGE, "-1,100,0.001,or_greater"), "set_linear_damp",
			"get_linear_damp");
	BIND_GROUP("Angular", "angular_");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_velocity"), "set_angular_velocity", "get_angular_velocity");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "angular_damp", PROPERTY_HINT_RANGE, "-1,100,0.001,or_greater"), "set_angular_damp",
			"get_angular_damp");
	BIND_GROUP("Applied Forces", "applied_");
	BIND_PROPERTY(PropertyInfo(Variant::VECTOR2, "applied_force"), "set_applied_force", "get_applied_force");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "applied_torque"), "set_applied_torque", "get_applied_torque");

	TouchRecords::bind_signals(get_class_static(), "body", "Node");
	BIND_SIGNAL(MethodInfo("sleeping_state_changed"));

	// Scenes store the modes as numbers, so renumbering an enum would change what saved scenes
	// mean.
	BIND_ENUM_CONSTANT(MODE_RIGID);
	BIND_ENUM_CONSTANT(MODE_STATIC);
	BIND_ENUM_CONSTANT(MODE_CHARACTER);
	BIND_ENUM_CONSTANT(MODE_KINEMATIC);
	BIND_ENUM_CONSTANT(CCD_MODE_DISABLED);
	BIND_ENUM_CONSTANT(CCD_MODE_CAST_RAY);
	BIND_ENUM_CONSTANT(CCD_MODE_CAST_SHAPE);
}
