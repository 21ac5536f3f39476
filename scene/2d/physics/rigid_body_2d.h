// A body that the physics server moves: it falls, collides and turns, and the node follows. Scripts push it with forces and impulses, or
// take over in `_integrate_forces`, which gets the body's direct state after every step. Forces stay until they are taken back.
#pragma once

#include "scene/2d/physics/physics_body_2d.h"
#include "scene/physics/rigid_body_node.h"

class RigidBody2D : public RigidBodyNode<RigidBody2D, PhysicsBody2D, Physics2DServer, Physics2DDirectBodyState, Vector2, float> {
	OBJECT_CLASS(RigidBody2D, PhysicsBody2D);

public:
	// Numbered differently from the server's modes.
	enum Mode : int {
		MODE_RIGID,
		MODE_STATIC,
		MODE_CHARACTER,
		MODE_KINEMATIC,
	};
	enum CCDMode : int {
		CCD_MODE_DISABLED,
		CCD_MODE_CAST_RAY,
		CCD_MODE_CAST_SHAPE,
	};

private:
	Mode mode = MODE_RIGID;
	CCDMode ccd_mode = CCD_MODE_DISABLED;

	void _body_enter_tree(ObjectID p_id);
	void _body_exit_tree(ObjectID p_id);
	void _follow(const Physics2DDirectBodyState *p_state) override;
	void _end_following() override;

protected:
	static void _bind_methods();

public:
	RigidBody2D() : RigidBodyNode(true) {}

	void set_mode(Mode p_mode);
	Mode get_mode() const { return mode; }
	void set_mass(float p_mass);
	// 0 lets the server work it out from the shapes.
	void set_inertia(float p_inertia);
	float get_inertia() const;
	// The mass under a tenth of the project's gravity.
	void set_weight(float p_weight);
	float get_weight() const;
	void set_linear_damp(float p_linear_damp);
	void set_angular_damp(float p_angular_damp);
	Vector2 get_linear_velocity() const { return linear_velocity; }
	float get_angular_velocity() const { return angular_velocity; }

	void set_continuous_collision_detection_mode(CCDMode p_mode);
	CCDMode get_continuous_collision_detection_mode() const { return ccd_mode; }

	void set_contact_monitor(bool p_enabled);
	Array get_colliding_bodies() const;

	void set_applied_force(const Vector2 &p_force);
	Vector2 get_applied_force() const;
	void set_applied_torque(float p_torque);
	float get_applied_torque() const;
	void add_force(const Vector2 &p_offset, const Vector2 &p_force);

	bool test_motion(const Vector2 &p_motion, bool p_infinite_inertia = true, float p_margin = 0.08f,
			const Ref<Physics2DTestMotionResult> &p_result = Ref<Physics2DTestMotionResult>());

	String get_configuration_warning() const override;
};
