// A body that stays where it is put: floors and walls. Its surface may move, as a conveyor belt does.
#pragma once

#include "scene/3d/physics/physics_body.h"
#include "scene/physics/surface_override.h"

class StaticBody : public PhysicsBody {
	OBJECT_CLASS(StaticBody, PhysicsBody);

	Vector3 constant_linear_velocity;
	Vector3 constant_angular_velocity;
	SurfaceOverride<StaticBody, PhysicsServer> surface{ this };

	friend class SurfaceOverride<StaticBody, PhysicsServer>;
	void _reload_physics_characteristics() { surface.send(); }

protected:
	static void _bind_methods();

public:
	StaticBody() : PhysicsBody(PhysicsServer::BODY_MODE_STATIC) {}

	// Of the surface; the body doesn't move.
	void set_constant_linear_velocity(const Vector3 &p_vel);
	Vector3 get_constant_linear_velocity() const { return constant_linear_velocity; }
	void set_constant_angular_velocity(const Vector3 &p_vel);
	Vector3 get_constant_angular_velocity() const { return constant_angular_velocity; }

	void set_physics_material_override(const Ref<PhysicsMaterial> &p_material) { surface.set_material(p_material); }
	Ref<PhysicsMaterial> get_physics_material_override() const { return surface.get_material(); }
	// Deprecated: these four work on the material.
	void set_friction(float p_friction) { surface.set_friction(p_friction); }
	float get_friction() const { return surface.get_friction(); }
	void set_bounce(float p_bounce) { surface.set_bounce(p_bounce); }
	float get_bounce() const { return surface.get_bounce(); }
};
