// A body that stays where it is put: floors and walls. Its surface may move, as a conveyor belt does.
#pragma once

#include "scene/3d/physics/physics_body.h"
#include "scene/physics/surface_override.h"

class StaticBody : public SurfaceOverride<StaticBody, PhysicsBody, PhysicsServer> {
	OBJECT_CLASS(StaticBody, PhysicsBody);

	Vector3 constant_linear_velocity;
	Vector3 constant_angular_velocity;

protected:
	static void _bind_methods();

public:
	StaticBody() : SurfaceOverride(PhysicsServer::BODY_MODE_STATIC) {}

	// Of the surface; the body doesn't move.
	void set_constant_linear_velocity(const Vector3 &p_vel);
	Vector3 get_constant_linear_velocity() const { return constant_linear_velocity; }
	void set_constant_angular_velocity(const Vector3 &p_vel);
	Vector3 get_constant_angular_velocity() const { return constant_angular_velocity; }
};
