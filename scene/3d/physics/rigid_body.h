// A body that the physics server moves: it falls, collides and turns, and the node follows. Scripts push it with forces and impulses, or
// take over in `_integrate_forces`, which gets the body's direct state after every step. Forces last for one step.
#pragma once

#include "scene/3d/physics/physics_body.h"
#include "scene/physics/rigid_body_node.h"

class RigidBody : public RigidBodyNode<RigidBody, PhysicsBody, PhysicsServer, PhysicsDirectBodyState, Vector3, Vector3> {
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
	Basis inverse_inertia_tensor;
	bool continuous_cd = false;
	// Relative to the parent, when the server and the node last agreed on where the body is.
	Transform synced_transform;

	void _body_enter_tree(ObjectID p_id);
	void _body_exit_tree(ObjectID p_id);
	void _follow(const PhysicsDirectBodyState *p_state) override;
	void _end_following() override;

protected:
	void _notification(int p_what);
	void _direct_state_changed(Object *p_state) override;
	static void _bind_methods();

public:
	RigidBody();

	void set_mode(Mode p_mode);
	Mode get_mode() const { return mode; }
	void set_mass(float p_mass);
	float get_inverse_mass() const override { return 1.0 / mass; }
	// The mass under the project's gravity.
	void set_weight(float p_weight);
	float get_weight() const;
	void set_linear_damp(float p_linear_damp);
	void set_angular_damp(float p_angular_damp);
	Vector3 get_linear_velocity() const override { return linear_velocity; }
	Vector3 get_angular_velocity() const override { return angular_velocity; }
	Basis get_inverse_inertia_tensor() const { return inverse_inertia_tensor; }

	void set_use_continuous_collision_detection(bool p_enable);
	bool is_using_continuous_collision_detection() const { return continuous_cd; }
	void set_axis_lock(PhysicsServer::BodyAxis p_axis, bool p_lock);
	bool get_axis_lock(PhysicsServer::BodyAxis p_axis) const;

	void set_contact_monitor(bool p_enabled);
	Array get_colliding_bodies() const;

	void add_force(const Vector3 &p_force, const Vector3 &p_position);

	String get_configuration_warning() const override;
};
