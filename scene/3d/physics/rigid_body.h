// A body that the physics server moves: it falls, collides and turns, and the node follows. Scripts push it with forces and impulses, or
// take over in `_integrate_forces`, which gets the body's direct state after every step.
#pragma once

#include "scene/3d/physics/physics_body.h"
#include "scene/physics/contact_monitor.h"
#include "scene/physics/surface_override.h"

class RigidBody : public PhysicsBody {
	OBJECT_CLASS(RigidBody, PhysicsBody);

public:
	// Numbered differently from the server's modes.
	enum Mode : int {
		MODE_RIGID,
		MODE_STATIC,
		MODE_CHARACTER,
		MODE_KINEMATIC,
	};

private:
	Mode mode = MODE_RIGID;
	float mass = 1;
	float gravity_scale = 1;
	float linear_damp = -1;
	float angular_damp = -1;
	// What was last sent to the server or came from it.
	Vector3 linear_velocity;
	Vector3 angular_velocity;
	Basis inverse_inertia_tensor;
	bool sleeping = false;
	bool can_sleep = false;
	bool continuous_cd = false;
	bool custom_integrator = false;
	// While the server tells the body's state; velocities then go to the direct state.
	bool is_state_told = false;
	int max_contacts_reported = 0;
	SurfaceOverride<RigidBody, PhysicsServer> surface{ this };
	ContactMonitor *contact_monitor = nullptr;

	friend class SurfaceOverride<RigidBody, PhysicsServer>;
	void _reload_physics_characteristics() { surface.send(); }
	void _body_enter_tree(ObjectID p_id);
	void _body_exit_tree(ObjectID p_id);

protected:
	static void _bind_methods();

	// The server's callback after a step.
	virtual void _direct_state_changed(Object *p_state);
	// Null while the body is in no space. Valid until a script runs: the server shows all bodies through one object.
	PhysicsDirectBodyState *_find_direct_state() const;

public:
	RigidBody();
	~RigidBody() override;

	void set_mode(Mode p_mode);
	Mode get_mode() const { return mode; }
	void set_mass(float p_mass);
	float get_mass() const { return mass; }
	float get_inverse_mass() const override { return 1.0 / mass; }
	// The mass under the project's gravity.
	void set_weight(float p_weight);
	float get_weight() const;
	void set_gravity_scale(float p_gravity_scale);
	float get_gravity_scale() const { return gravity_scale; }
	// -1 for what the space and its areas say.
	void set_linear_damp(float p_linear_damp);
	float get_linear_damp() const { return linear_damp; }
	void set_angular_damp(float p_angular_damp);
	float get_angular_damp() const { return angular_damp; }

	void set_physics_material_override(const Ref<PhysicsMaterial> &p_material) { surface.set_material(p_material); }
	Ref<PhysicsMaterial> get_physics_material_override() const { return surface.get_material(); }
	// Deprecated: these four work on the material.
	void set_friction(float p_friction) { surface.set_friction(p_friction); }
	float get_friction() const { return surface.get_friction(); }
	void set_bounce(float p_bounce) { surface.set_bounce(p_bounce); }
	float get_bounce() const { return surface.get_bounce(); }

	void set_linear_velocity(const Vector3 &p_velocity);
	Vector3 get_linear_velocity() const override { return linear_velocity; }
	void set_angular_velocity(const Vector3 &p_velocity);
	Vector3 get_angular_velocity() const override { return angular_velocity; }
	// Replaces what the velocity has along that direction.
	void set_axis_velocity(const Vector3 &p_axis_velocity);
	Basis get_inverse_inertia_tensor() const { return inverse_inertia_tensor; }

	// The server then leaves gravity, damping and forces to the script.
	void set_use_custom_integrator(bool p_enable);
	bool is_using_custom_integrator() { return custom_integrator; }
	void set_sleeping(bool p_sleeping);
	bool is_sleeping() const { return sleeping; }
	void set_can_sleep(bool p_active);
	bool is_able_to_sleep() const { return can_sleep; }
	void set_use_continuous_collision_detection(bool p_enable);
	bool is_using_continuous_collision_detection() const { return continuous_cd; }
	void set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock);
	bool get_axis_lock(PhysicsServer::BodyAxis p_axis) const;

	// The signals about other bodies need both of these.
	void set_contact_monitor(bool p_enabled);
	bool is_contact_monitor_enabled() const { return contact_monitor != nullptr; }
	void set_max_contacts_reported(int p_amount);
	int get_max_contacts_reported() const { return max_contacts_reported; }
	Array get_colliding_bodies() const;

	// Positions are relative to the body, in the axes of the world. Forces last for one step.
	void add_central_force(const Vector3 &p_force);
	void add_force(const Vector3 &p_force, const Vector3 &p_position);
	void add_torque(const Vector3 &p_torque);
	void apply_central_impulse(const Vector3 &p_impulse);
	void apply_impulse(const Vector3 &p_position, const Vector3 &p_impulse);
	void apply_torque_impulse(const Vector3 &p_impulse);

	String get_configuration_warning() const override;
};
