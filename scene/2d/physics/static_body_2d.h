// A body that stays where it is put: floors and walls. Its surface may move, as a conveyor belt does.
#pragma once

#include "scene/2d/physics/physics_body_2d.h"
#include "scene/physics/surface_override.h"

class StaticBody2D : public SurfaceOverride<StaticBody2D, PhysicsBody2D, Physics2DServer> {
	OBJECT_CLASS(StaticBody2D, PhysicsBody2D);

	Vector2 constant_linear_velocity;
	float constant_angular_velocity = 0;

protected:
	static void _bind_methods();

public:
	StaticBody2D() : SurfaceOverride(Physics2DServer::BODY_MODE_STATIC) {}

	// Of the surface; the body doesn't move.
	void set_constant_linear_velocity(const Vector2 &p_vel);
	Vector2 get_constant_linear_velocity() const { return constant_linear_velocity; }
	void set_constant_angular_velocity(float p_vel);
	float get_constant_angular_velocity() const { return constant_angular_velocity; }
};
