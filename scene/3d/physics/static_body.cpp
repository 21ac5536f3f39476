/*
 * Gives the surface of a static body a velocity: the setters keep the value for the getters and
 * pass it to the physics server as the body's velocity state.
 */
#include "scene/3d/physics/static_body.h"

// The whole vector is replaced on both sides, so a zero vector stops the surface again.
void StaticBody::set_constant_linear_velocity(const Vector3 &p_vel) {
	constant_linear_velocity = p_vel;
	PhysicsServer::get_singleton()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_LINEAR_VELOCITY, p_vel);
}

void StaticBody::set_constant_angular_velocity(const Vector3 &p_vel) {
	constant_angular_velocity = p_vel;
	PhysicsServer::get_singleton()->body_set_state(get_rid(), PhysicsServer::BODY_STATE_ANGULAR_VELOCITY, p_vel);
}

void StaticBody::_bind_methods() {
	ClassDB::bind_method({ "set_constant_linear_velocity", "vel" }, &StaticBody::set_constant_linear_velocity);
	ClassDB::bind_method({ "set_constant_angular_velocity", "vel" }, &StaticBody::set_constant_angular_velocity);
	ClassDB::bind_method({ "get_constant_linear_velocity" }, &StaticBody::get_constant_linear_velocity);
	ClassDB::bind_method({ "get_constant_angular_velocity" }, &StaticBody::get_constant_angular_velocity);
	_bind_surface_methods();
	_bind_exception_methods();

	// Properties come after the methods, as ClassDB looks up their setters and getters by name.
	_bind_surface_properties();
	BIND_PROPERTY(
			PropertyInfo(Variant::VECTOR3, "constant_linear_velocity"), "set_constant_linear_velocity", "get_constant_linear_velocity");
	BIND_PROPERTY(
			PropertyInfo(Variant::VECTOR3, "constant_angular_velocity"), "set_constant_angular_velocity", "get_constant_angular_velocity");
}
