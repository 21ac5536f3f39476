/*
 * Keeps the velocities of a body's surface in two places: the members, which the getters read, and
 * the state of the body in the physics server, which the setters write at once. Nothing is read
 * back from the server.
 */
#include "scene/2d/physics/static_body_2d.h"

void StaticBody2D::set_constant_linear_velocity(const Vector2 &p_vel) {
	constant_linear_velocity = p_vel;
	Physics2DServer::get_singleton()->body_set_state(get_rid(), Physics2DServer::BODY_STATE_LINEAR_VELOCITY, p_vel);
}

void StaticBody2D::set_constant_angular_velocity(float p_vel) {
	constant_angular_velocity = p_vel;
	Physics2DServer::get_singleton()->body_set_state(get_rid(), Physics2DServer::BODY_STATE_ANGULAR_VELOCITY, p_vel);
}

// Properties name their accessors by string, so the methods are bound first. The surface bindings
// of the base keep the same order, methods before properties.
void StaticBody2D::_bind_methods() {
	ClassDB::bind_method({ "set_constant_linear_velocity", "vel" }, &StaticBody2D::set_constant_linear_velocity);
	ClassDB::bind_method({ "set_constant_angular_velocity", "vel" }, &StaticBody2D::set_constant_angular_velocity);
	ClassDB::bind_method({ "get_constant_linear_velocity" }, &StaticBody2D::get_constant_linear_velocity);
	ClassDB::bind_method({ "get_constant_angular_velocity" }, &StaticBody2D::get_constant_angular_velocity);
	_bind_surface_methods();

	BIND_PROPERTY(
			PropertyInfo(Variant::VECTOR2, "constant_linear_velocity"), "set_constant_linear_velocity", "get_constant_linear_velocity");
	BIND_PROPERTY(
			PropertyInfo(Variant::REAL, "constant_angular_velocity"), "set_constant_angular_velocity", "get_constant_angular_velocity");
	_bind_surface_properties();
}
