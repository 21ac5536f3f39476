#include "scene/3d/physics/rigid_body.h"

#include "core/engine/project_settings.h"

static PhysicsServer *server() { return PhysicsServer::get_singleton(); }

RigidBody::RigidBody() : PhysicsBody(PhysicsServer::BODY_MODE_RIGID) {
	set_disable_scale(true);
	if (server()) {
		server()->body_set_force_integration_callback(get_rid(), this, "_direct_state_changed");
		server()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_CAN_SLEEP, can_sleep);
	}
}

RigidBody::~RigidBody() { memdelete(contact_monitor); }

PhysicsDirectBodyState *RigidBody::_find_direct_state() const {
	return is_inside_tree() ? server()->body_get_direct_state(get_rid()) : nullptr;
}

void RigidBody::_direct_state_changed(Object *p_state) {
	PhysicsDirectBodyState *state = cast_to<PhysicsDirectBodyState>(p_state);
	if (!state || !is_inside_tree()) {
		return;
	}
	const ObjectGuard guard(this);
	is_state_told = true;
	// The server knows the transform already.
	set_ignore_transform_notification(true);
	set_global_transform(state->get_transform());
	linear_velocity = state->get_linear_velocity();
	angular_velocity = state->get_angular_velocity();
	inverse_inertia_tensor = state->get_inverse_inertia_tensor();

	if (state->is_sleeping() != sleeping) {
		sleeping = !sleeping;
		emit_signal(SceneStringNames::get_singleton()->sleeping_state_changed);
		if (!guard) {
			return;
		}
		state = _find_direct_state();
	}
	ScriptInstance *instance = get_script_instance();
	if (instance && state) {
		static const StringName integrate_forces = StringName::create_static("_integrate_forces");
		instance->call(integrate_forces, state);
		if (!guard) {
			return;
		}
		state = _find_direct_state();
	}
	set_ignore_transform_notification(false);
	if (contact_monitor && state && !contact_monitor->update(state)) {
		return;
	}
	is_state_told = false;
}

void RigidBody::_body_enter_tree(ObjectID p_id) {
	FAIL_IF(!contact_monitor);
	contact_monitor->follow(p_id, true);
}

void RigidBody::_body_exit_tree(ObjectID p_id) {
	FAIL_IF(!contact_monitor);
	contact_monitor->follow(p_id, false);
}

void RigidBody::set_contact_monitor(bool p_enabled) {
	if (p_enabled == is_contact_monitor_enabled()) {
		return;
	}
	if (p_enabled) {
		contact_monitor = memnew(ContactMonitor(this));
		return;
	}
	FAIL_IF(contact_monitor->is_locked(),
			"Can't disable contact monitoring during in/out callback. Use call_deferred(\"set_contact_monitor\", false) instead.");
	contact_monitor->disconnect_all();
	memdelete(contact_monitor);
	contact_monitor = nullptr;
}

Array RigidBody::get_colliding_bodies() const {
	FAIL_IF_V(!contact_monitor, Array());
	return contact_monitor->get_bodies();
}

void RigidBody::set_mode(Mode p_mode) {
	mode = p_mode;
	switch (p_mode) {
		case MODE_RIGID: server()->body_set_mode(get_rid(), PhysicsServer::BODY_MODE_RIGID); break;
		case MODE_STATIC: server()->body_set_mode(get_rid(), PhysicsServer::BODY_MODE_STATIC); break;
		case MODE_CHARACTER: server()->body_set_mode(get_rid(), PhysicsServer::BODY_MODE_CHARACTER); break;
		case MODE_KINEMATIC: server()->body_set_mode(get_rid(), PhysicsServer::BODY_MODE_KINEMATIC); break;
	}
}

void RigidBody::set_mass(float p_mass) {
	FAIL_IF(p_mass <= 0);
	// As from a weight where nothing weighs anything.
	FAIL_IF(!std::isfinite(p_mass));
	mass = p_mass;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_MASS, mass);
}

static float get_gravity() { return global_def("physics/3d/default_gravity", 9.8); }

void RigidBody::set_weight(float p_weight) { set_mass(p_weight / get_gravity()); }
float RigidBody::get_weight() const { return mass * get_gravity(); }

void RigidBody::set_gravity_scale(float p_gravity_scale) {
	gravity_scale = p_gravity_scale;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_GRAVITY_SCALE, gravity_scale);
}

void RigidBody::set_linear_damp(float p_linear_damp) {
	FAIL_IF(p_linear_damp < -1);
	linear_damp = p_linear_damp;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_LINEAR_DAMP, linear_damp);
}

void RigidBody::set_angular_damp(float p_angular_damp) {
	FAIL_IF(p_angular_damp < -1);
	angular_damp = p_angular_damp;
	server()->body_set_param(get_rid(), PhysicsServer::BODY_PARAM_ANGULAR_DAMP, angular_damp);
}

void RigidBody::set_linear_velocity(const Vector3 &p_velocity) {
	linear_velocity = p_velocity;
	if (PhysicsDirectBodyState *state = is_state_told ? _find_direct_state() : nullptr) {
		state->set_linear_velocity(p_velocity);
	} else {
		server()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_LINEAR_VELOCITY, p_velocity);
	}
}

void RigidBody::set_angular_velocity(const Vector3 &p_velocity) {
	angular_velocity = p_velocity;
	if (PhysicsDirectBodyState *state = is_state_told ? _find_direct_state() : nullptr) {
		state->set_angular_velocity(p_velocity);
	} else {
		server()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_ANGULAR_VELOCITY, p_velocity);
	}
}

void RigidBody::set_axis_velocity(const Vector3 &p_axis_velocity) {
	const PhysicsDirectBodyState *state = is_state_told ? _find_direct_state() : nullptr;
	const Vector3 axis = p_axis_velocity.normalized();
	Vector3 velocity = state ? state->get_linear_velocity() : linear_velocity;
	velocity += p_axis_velocity - axis * axis.dot(velocity);
	if (state) {
		set_linear_velocity(velocity);
	} else {
		server()->body_set_axis_velocity(get_rid(), p_axis_velocity);
		linear_velocity = velocity;
	}
}

void RigidBody::set_use_custom_integrator(bool p_enable) {
	if (custom_integrator != p_enable) {
		custom_integrator = p_enable;
		server()->body_set_omit_force_integration(get_rid(), p_enable);
	}
}

void RigidBody::set_sleeping(bool p_sleeping) {
	sleeping = p_sleeping;
	server()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_SLEEPING, sleeping);
}

void RigidBody::set_can_sleep(bool p_active) {
	can_sleep = p_active;
	server()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_CAN_SLEEP, can_sleep);
}

void RigidBody::set_use_continuous_collision_detection(bool p_enable) {
	continuous_cd = p_enable;
	server()->body_set_enable_continuous_collision_detection(get_rid(), p_enable);
}

void RigidBody::set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock) { server()->body_set_axis_lock(get_rid(), p_axis, p_lock); }
// The class registry reads the defaults without servers, too.
bool RigidBody::get_axis_lock(PhysicsServer::BodyAxis p_axis) const { return server() && server()->body_is_axis_locked(get_rid(), p_axis); }

void RigidBody::set_max_contacts_reported(int p_amount) {
	max_contacts_reported = p_amount;
	server()->body_set_max_contacts_reported(get_rid(), p_amount);
}

void RigidBody::add_central_force(const Vector3 &p_force) { server()->body_add_central_force(get_rid(), p_force); }
void RigidBody::add_force(const Vector3 &p_force, const Vector3 &p_position) { server()->body_add_force(get_rid(), p_force, p_position); }
void RigidBody::add_torque(const Vector3 &p_torque) { server()->body_add_torque(get_rid(), p_torque); }
void RigidBody::apply_central_impulse(const Vector3 &p_impulse) { server()->body_apply_central_impulse(get_rid(), p_impulse); }
void RigidBody::apply_impulse(const Vector3 &p_position, const Vector3 &p_impulse) {
	server()->body_apply_impulse(get_rid(), p_position, p_impulse);
}
void RigidBody::apply_torque_impulse(const Vector3 &p_impulse) { server()->body_apply_torque_impulse(get_rid(), p_impulse); }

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
	ClassDB::bind_method({ "set_mode", "mode" }, &RigidBody::set_mode);
	ClassDB::bind_method({ "get_mode" }, &RigidBody::get_mode);
	ClassDB::bind_method({ "set_mass", "mass" }, &RigidBody::set_mass);
	ClassDB::bind_method({ "get_mass" }, &RigidBody::get_mass);
	ClassDB::bind_method({ "set_weight", "weight" }, &RigidBody::set_weight);
	ClassDB::bind_method({ "get_weight" }, &RigidBody::get_weight);
	SurfaceOverride<RigidBody, PhysicsServer>::bind_methods();
	ClassDB::bind_method({ "set_linear_velocity", "linear_velocity" }, &RigidBody::set_linear_velocity);
	ClassDB::bind_method({ "get_linear_velocity" }, &RigidBody::get_linear_velocity);
	ClassDB::bind_method({ "set_angular_velocity", "angular_velocity" }, &RigidBody::set_angular_velocity);
	ClassDB::bind_method({ "get_angular_velocity" }, &RigidBody::get_angular_velocity);
	ClassDB::bind_method({ "get_inverse_inertia_tensor" }, &RigidBody::get_inverse_inertia_tensor);
	ClassDB::bind_method({ "set_gravity_scale", "gravity_scale" }, &RigidBody::set_gravity_scale);
	ClassDB::bind_method({ "get_gravity_scale" }, &RigidBody::get_gravity_scale);
	ClassDB::bind_method({ "set_linear_damp", "linear_damp" }, &RigidBody::set_linear_damp);
	ClassDB::bind_method({ "get_linear_damp" }, &RigidBody::get_linear_damp);
	ClassDB::bind_method({ "set_angular_damp", "angular_damp" }, &RigidBody::set_angular_damp);
	ClassDB::bind_method({ "get_angular_damp" }, &RigidBody::get_angular_damp);
	ClassDB::bind_method({ "set_max_contacts_reported", "amount" }, &RigidBody::set_max_contacts_reported);
	ClassDB::bind_method({ "get_max_contacts_reported" }, &RigidBody::get_max_contacts_reported);
	ClassDB::bind_method({ "set_use_custom_integrator", "enable" }, &RigidBody::set_use_custom_integrator);
	ClassDB::bind_method({ "is_using_custom_integrator" }, &RigidBody::is_using_custom_integrator);
	ClassDB::bind_method({ "set_contact_monitor", "enabled" }, &RigidBody::set_contact_monitor);
	ClassDB::bind_method({ "is_contact_monitor_enabled" }, &RigidBody::is_contact_monitor_enabled);
	ClassDB::bind_method({ "set_use_continuous_collision_detection", "enable" }, &RigidBody::set_use_continuous_collision_detection);
	ClassDB::bind_method({ "is_using_continuous_collision_detection" }, &RigidBody::is_using_continuous_collision_detection);
	ClassDB::bind_method({ "set_axis_velocity", "axis_velocity" }, &RigidBody::set_axis_velocity);
	ClassDB::bind_method({ "add_central_force", "force" }, &RigidBody::add_central_force);
	ClassDB::bind_method({ "add_force", "force", "position" }, &RigidBody::add_force);
	ClassDB::bind_method({ "add_torque", "torque" }, &RigidBody::add_torque);
	ClassDB::bind_method({ "apply_central_impulse", "impulse" }, &RigidBody::apply_central_impulse);
	ClassDB::bind_method({ "apply_impulse", "position", "impulse" }, &RigidBody::apply_impulse);
	ClassDB::bind_method({ "apply_torque_impulse", "impulse" }, &RigidBody::apply_torque_impulse);
	ClassDB::bind_method({ "set_sleeping", "sleeping" }, &RigidBody::set_sleeping);
	ClassDB::bind_method({ "is_sleeping" }, &RigidBody::is_sleeping);
	ClassDB::bind_method({ "set_can_sleep", "able_to_sleep" }, &RigidBody::set_can_sleep);
	ClassDB::bind_method({ "is_able_to_sleep" }, &RigidBody::is_able_to_sleep);
	ClassDB::bind_method({ "_direct_state_changed" }, &RigidBody::_direct_state_changed);
	ClassDB::bind_method({ "_body_enter_tree" }, &RigidBody::_body_enter_tree);
	ClassDB::bind_method({ "_body_exit_tree" }, &RigidBody::_body_exit_tree);
	ClassDB::bind_method({ "set_axis_lock", "axis", "lock" }, &RigidBody::set_axis_lock);
	ClassDB::bind_method({ "get_axis_lock", "axis" }, &RigidBody::get_axis_lock);
	ClassDB::bind_method({ "get_colliding_bodies" }, &RigidBody::get_colliding_bodies);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "mode", PROPERTY_HINT_ENUM, "Rigid,Static,Character,Kinematic"), "set_mode", "get_mode");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "mass", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01"), "set_mass", "get_mass");
	BIND_PROPERTY(PropertyInfo(Variant::REAL, "weight", PROPERTY_HINT_EXP_RANGE, "0.01,65535,0.01", PROPERTY_USAGE_EDITOR), "set_weight",
			"get_weight");
	SurfaceOverride<RigidBody, PhysicsServer>::bind_properties();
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
