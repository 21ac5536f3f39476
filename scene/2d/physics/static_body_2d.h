// A body that stays where it is put: floors and walls. Its surface may move, as a conveyor belt does.
#pragma once

#include "scene/2d/physics/physics_body_2d.h"
#include "scene/physics/surface_override.h"

class StaticBody2D : public PhysicsBody2D {
	OBJECT_CLASS(StaticBody2D, PhysicsBody2D);

	Vector2 constant_linear_velocity;
	float constant_angular_velocity = 0;
	SurfaceOverride<StaticBody2D, Physics2DServer> surface{ this };

	friend class SurfaceOverride<StaticBody2D, Physics2DServer>;
	void _reload_physics_characteristics() { surface.send(); }

protected:
	static void _bind_methods();

public:
	StaticBody2D() : PhysicsBody2D(Physics2DServer::BODY_MODE_STATIC) {}

	// Of the surface; the body doesn't move.
	void set_constant_linear_velocity(const Vector2 &p_vel);
	Vector2 get_constant_linear_velocity() const { return constant_linear_velocity; }
	void set_constant_angular_velocity(float p_vel);
	float get_constant_angular_velocity() const { return constant_angular_velocity; }

	void set_physics_material_override(const Ref<PhysicsMaterial> &p_material) { surface.set_material(p_material); }
	Ref<PhysicsMaterial> get_physics_material_override() const { return surface.get_material(); }
	// Deprecated: these four work on the material.
	void set_friction(float p_friction) { surface.set_friction(p_friction); }
	float get_friction() const { return surface.get_friction(); }
	void set_bounce(float p_bounce) { surface.set_bounce(p_bounce); }
	float get_bounce() const { return surface.get_bounce(); }
};
