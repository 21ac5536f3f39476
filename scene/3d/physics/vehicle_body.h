// A rigid body on wheels, its `VehicleWheel` children. They are no shapes: each looks down along its suspension in every step, and pushes
// the body as spring and tyre would. +Z is forward.
#pragma once

#include "scene/3d/physics/rigid_body.h"

class VehicleWheel;

class VehicleBody : public RigidBody {
	OBJECT_CLASS(VehicleBody, RigidBody);

	friend class VehicleWheel;

	// What the setters got last; the wheels have values of their own.
	float engine_force = 0;
	float brake = 0;
	float steering = 0;
	// The wheels that are in the tree.
	LocalVector<VehicleWheel *> wheels;
	Set<RID> ray_exclude;

	// What a tyre does to the body in one step, along the ground.
	struct Friction {
		Vector3 forward;
		Vector3 axle;
		float forward_impulse = 0;
		float side_impulse = 0;
	};
	LocalVector<Friction> frictions;

	void _place_wheel_frame(VehicleWheel *p_wheel, const PhysicsDirectBodyState *p_state) const;
	void _pose_wheel(VehicleWheel *p_wheel, const PhysicsDirectBodyState *p_state) const;
	void _cast_wheel_ray(VehicleWheel *p_wheel, PhysicsDirectBodyState *p_state) const;
	void _push_suspension(VehicleWheel *p_wheel, PhysicsDirectBodyState *p_state) const;
	float _side_impulse(const VehicleWheel *p_wheel, const Vector3 &p_axle, const PhysicsDirectBodyState *p_state) const;
	float _rolling_impulse(
			const VehicleWheel *p_wheel, const Vector3 &p_forward, int p_braking_count, const PhysicsDirectBodyState *p_state) const;
	void _solve_friction(PhysicsDirectBodyState *p_state);
	void _spin_wheel(VehicleWheel *p_wheel, const PhysicsDirectBodyState *p_state) const;

protected:
	static void _bind_methods();
	void _direct_state_changed(Object *p_state) override;

public:
	VehicleBody();

	// These three reach the wheels that are there: those with traction, all, those that steer.
	void set_engine_force(float p_engine_force);
	float get_engine_force() const { return engine_force; }
	void set_brake(float p_brake);
	float get_brake() const { return brake; }
	// Radians.
	void set_steering(float p_steering);
	float get_steering() const { return steering; }
};
