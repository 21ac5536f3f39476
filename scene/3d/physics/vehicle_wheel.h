// A wheel of a `VehicleBody`, whose direct child it is. It hangs where its node was when it entered the tree: y up, x along the axle.
// From then on the body moves the node as the suspension travels and the wheel steers and spins.
#pragma once

#include "scene/3d/spatial.h"

class PhysicsBody;

class VehicleWheel : public Spatial {
	OBJECT_CLASS(VehicleWheel, Spatial);

	friend class VehicleBody;

	bool use_as_traction = false;
	bool use_as_steering = false;
	float radius = 0.5f;
	float suspension_rest_length = 0.15f;
	float suspension_travel_cm = 500;
	float suspension_stiffness = 5.88f;
	float suspension_max_force = 6000;
	float damping_compression = 0.83f;
	float damping_relaxation = 0.88f;
	float friction_slip = 10.5f;
	float roll_influence = 0.1f;
	float engine_force = 0;
	float brake = 0;
	float steering = 0;

	// Where the wheel hangs, in the body's space. The node gets its first place back when it leaves the tree, unless a script has moved it.
	Vector3 connection_point;
	Vector3 local_direction;
	Vector3 local_axle;
	Transform mounted_transform;
	Transform posed_transform;

	// What the body works out in each step, in the space of the world.
	struct WheelContact {
		Vector3 contact_normal;
		Vector3 contact_point;
		float suspension_length = 0;
		Vector3 hard_point;
		Vector3 direction;
		Vector3 axle;
		bool in_contact = false;
		// Null for ground that is no body. Only for the step that found it.
		const PhysicsBody *ground_body = nullptr;
	};
	WheelContact contact;
	Transform world_transform;
	// The spring pushes harder the more the ground leans.
	float contact_factor = 1;
	float suspension_relative_velocity = 0;
	float suspension_force = 0;
	float skidinfo = 1;
	// Radians: since the beginning, and in each step.
	float rotation = 0;
	float delta_rotation = 0;
	float rpm = 0;

	bool _is_posed() const;
	// Wakes the body for another value: wheels only work while it is awake.
	void _drive(float &r_member, float p_value);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	// Saved scenes and copies of a car on its way get `mounted_transform`, too, or they would hang the wheel where its spring is just now.
	bool _set(const StringName &p_name, const Variant &p_value);
	bool _get(const StringName &p_name, Variant &r_value) const;
	void _get_property_list(List<PropertyInfo> *p_list) const;

public:
	// The body's setters copy their values to the wheels that these are on for.
	void set_use_as_traction(bool p_enable) { use_as_traction = p_enable; }
	bool is_used_as_traction() const { return use_as_traction; }
	void set_use_as_steering(bool p_enabled) { use_as_steering = p_enabled; }
	bool is_used_as_steering() const { return use_as_steering; }
	void set_engine_force(float p_engine_force) { _drive(engine_force, p_engine_force); }
	float get_engine_force() const { return engine_force; }
	void set_brake(float p_brake) { _drive(brake, p_brake); }
	float get_brake() const { return brake; }
	// Radians.
	void set_steering(float p_steering) { steering = p_steering; }
	float get_steering() const { return steering; }

	void set_radius(float p_radius) { radius = p_radius; }
	float get_radius() const { return radius; }
	void set_suspension_rest_length(float p_length) { suspension_rest_length = p_length; }
	float get_suspension_rest_length() const { return suspension_rest_length; }
	// How far the wheel moves from rest, either way, in metres.
	void set_suspension_travel(float p_length) { suspension_travel_cm = p_length / 0.01; }
	float get_suspension_travel() const { return suspension_travel_cm * 0.01; }
	void set_suspension_stiffness(float p_value) { suspension_stiffness = p_value; }
	float get_suspension_stiffness() const { return suspension_stiffness; }
	void set_suspension_max_force(float p_value) { suspension_max_force = p_value; }
	float get_suspension_max_force() const { return suspension_max_force; }
	void set_damping_compression(float p_value) { damping_compression = p_value; }
	float get_damping_compression() const { return damping_compression; }
	void set_damping_relaxation(float p_value) { damping_relaxation = p_value; }
	float get_damping_relaxation() const { return damping_relaxation; }
	void set_friction_slip(float p_value) { friction_slip = p_value; }
	float get_friction_slip() const { return friction_slip; }
	// 1 lets the car lean as it would, 0 keeps it upright.
	void set_roll_influence(float p_value) { roll_influence = p_value; }
	float get_roll_influence() const { return roll_influence; }

	// Of the last step. 1 while the wheel grips.
	bool is_in_contact() const { return contact.in_contact; }
	float get_skidinfo() const { return skidinfo; }
	float get_rpm() const { return rpm; }

	String get_configuration_warning() const override;
};
