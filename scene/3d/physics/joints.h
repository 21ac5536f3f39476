// Hold two bodies together, or one body at its place in the world. Where on the bodies is taken from the joint's place when it is made,
// and stays: the joint is made when the node is ready and anew when it gets another body, and it goes when the node or one of the bodies
// leaves the tree. A node that comes back ties the same bodies at the same places again. What hangs on the world is hung up anew
// when it is placed together with its joint before the next step. What the parameters do stands with the server's joints; angles are in
// radians there and in degrees in the properties.
#pragma once

#include "scene/3d/physics/physics_body.h"

class Joint : public Spatial {
	OBJECT_CLASS(Joint, Spatial);

	// Valid while there is a joint, and each while the joint has that body.
	RID joint;
	RID body_a_rid;
	RID body_b_rid;
	ObjectID body_ids[2] = {};
	// Where the joint was on each body when it was made last.
	struct Mount {
		ObjectID body = 0;
		Transform place;
	};
	Mount mounts[2];
	bool mirrored = false;
	bool was_ready = false;
	// In which physics frame it was made last, and where the joint was then on its first body.
	uint64_t frame_made = 0;
	Transform place_on_body;
	NodePath node_a;
	NodePath node_b;
	int solver_priority = 1;
	bool exclude_nodes_from_collision = true;

	void _body_exit_tree() { _free_joint(); }
	bool _was_placed_with_body() const;
	void _disconnect_body_signals();
	void _free_joint();
	Mount _make_mount(const PhysicsBody *p_body) const;
	Transform _get_place(const PhysicsBody *p_body) const;
	void _update_joint(bool p_comes_back = false);
	void _set_node(NodePath &r_path, const NodePath &p_node);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	RID get_joint() const { return joint; }
	// Where the joint is on a body, or in the world without one. The server's frames have no scale in the world and are never mirrored:
	// those of a mirrored joint have all its axes turned round. Angles stay the same by that; what is measured along an axis is negated.
	Transform _get_frame(const PhysicsBody *p_body) const;
	bool is_mirrored() const { return mirrored; }
	// With all settings. Without body B the world takes its place. Invalid when the server refused.
	virtual RID _build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) = 0;

public:
	Joint() { set_notify_transform(true); }

	void set_node_a(const NodePath &p_node_a) { _set_node(node_a, p_node_a); }
	NodePath get_node_a() const { return node_a; }
	void set_node_b(const NodePath &p_node_b) { _set_node(node_b, p_node_b); }
	NodePath get_node_b() const { return node_b; }
	void set_solver_priority(int p_priority);
	int get_solver_priority() const { return solver_priority; }
	// Whether the two bodies pass through each other.
	void set_exclude_nodes_from_collision(bool p_enable);
	bool get_exclude_nodes_from_collision() const { return exclude_nodes_from_collision; }
};

// At one point, around which both may turn.
class PinJoint : public Joint {
	OBJECT_CLASS(PinJoint, Joint);

public:
	enum Param : int {
		PARAM_BIAS,
		PARAM_DAMPING,
		PARAM_IMPULSE_CLAMP,
	};

private:
	float param_values[3] = { 0.3f, 1, 0 };

protected:
	static void _bind_methods();
	RID _build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) override;

public:
	void set_param(Param p_param, float p_value);
	float get_param(Param p_param) const;
};

// Around the joint's z axis.
class HingeJoint : public Joint {
	OBJECT_CLASS(HingeJoint, Joint);

public:
	enum Param : int {
		PARAM_BIAS,
		PARAM_LIMIT_UPPER,
		PARAM_LIMIT_LOWER,
		PARAM_LIMIT_BIAS,
		PARAM_LIMIT_SOFTNESS,
		PARAM_LIMIT_RELAXATION,
		PARAM_MOTOR_TARGET_VELOCITY,
		PARAM_MOTOR_MAX_IMPULSE,
		PARAM_MAX,
	};
	enum Flag : int {
		FLAG_USE_LIMIT,
		FLAG_ENABLE_MOTOR,
		FLAG_MAX,
	};

private:
	float param_values[PARAM_MAX] = { 0.3f, Math_PI / 2, -Math_PI / 2, 0.3f, 0.9f, 1, 1, 1 };
	bool flag_values[FLAG_MAX] = {};

	void _send_settings(const RID &p_joint) const;

protected:
	static void _bind_methods();
	RID _build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) override;

public:
	void set_param(Param p_param, float p_value);
	float get_param(Param p_param) const;
	void set_flag(Flag p_flag, bool p_enabled);
	bool get_flag(Flag p_flag) const;

	void _set_upper_limit(float p_degrees) { set_param(PARAM_LIMIT_UPPER, Math::deg2rad(p_degrees)); }
	float _get_upper_limit() const { return Math::rad2deg(param_values[PARAM_LIMIT_UPPER]); }
	void _set_lower_limit(float p_degrees) { set_param(PARAM_LIMIT_LOWER, Math::deg2rad(p_degrees)); }
	float _get_lower_limit() const { return Math::rad2deg(param_values[PARAM_LIMIT_LOWER]); }
};

// Along the joint's x axis, and around it.
class SliderJoint : public Joint {
	OBJECT_CLASS(SliderJoint, Joint);

public:
	enum Param : int {
		PARAM_LINEAR_LIMIT_UPPER,
		PARAM_LINEAR_LIMIT_LOWER,
		PARAM_LINEAR_LIMIT_SOFTNESS,
		PARAM_LINEAR_LIMIT_RESTITUTION,
		PARAM_LINEAR_LIMIT_DAMPING,
		PARAM_LINEAR_MOTION_SOFTNESS,
		PARAM_LINEAR_MOTION_RESTITUTION,
		PARAM_LINEAR_MOTION_DAMPING,
		PARAM_LINEAR_ORTHOGONAL_SOFTNESS,
		PARAM_LINEAR_ORTHOGONAL_RESTITUTION,
		PARAM_LINEAR_ORTHOGONAL_DAMPING,
		PARAM_ANGULAR_LIMIT_UPPER,
		PARAM_ANGULAR_LIMIT_LOWER,
		PARAM_ANGULAR_LIMIT_SOFTNESS,
		PARAM_ANGULAR_LIMIT_RESTITUTION,
		PARAM_ANGULAR_LIMIT_DAMPING,
		PARAM_ANGULAR_MOTION_SOFTNESS,
		PARAM_ANGULAR_MOTION_RESTITUTION,
		PARAM_ANGULAR_MOTION_DAMPING,
		PARAM_ANGULAR_ORTHOGONAL_SOFTNESS,
		PARAM_ANGULAR_ORTHOGONAL_RESTITUTION,
		PARAM_ANGULAR_ORTHOGONAL_DAMPING,
		PARAM_MAX,
	};

private:
	float param_values[PARAM_MAX] = { 1, -1, 1, 0.7f, 1, 1, 0.7f, 0, 1, 0.7f, 1, 0, 0, 1, 0.7f, 0, 1, 0.7f, 1, 1, 0.7f, 1 };

	void _send_param(const RID &p_joint, Param p_param) const;

protected:
	static void _bind_methods();
	RID _build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) override;

public:
	void set_param(Param p_param, float p_value);
	float get_param(Param p_param) const;

	void _set_upper_limit_angular(float p_degrees) { set_param(PARAM_ANGULAR_LIMIT_UPPER, Math::deg2rad(p_degrees)); }
	float _get_upper_limit_angular() const { return Math::rad2deg(param_values[PARAM_ANGULAR_LIMIT_UPPER]); }
	void _set_lower_limit_angular(float p_degrees) { set_param(PARAM_ANGULAR_LIMIT_LOWER, Math::deg2rad(p_degrees)); }
	float _get_lower_limit_angular() const { return Math::rad2deg(param_values[PARAM_ANGULAR_LIMIT_LOWER]); }
};

// Like a shoulder: swings within a cone around the joint's x axis and twists around it.
class ConeTwistJoint : public Joint {
	OBJECT_CLASS(ConeTwistJoint, Joint);

public:
	enum Param : int {
		PARAM_SWING_SPAN,
		PARAM_TWIST_SPAN,
		PARAM_BIAS,
		PARAM_SOFTNESS,
		PARAM_RELAXATION,
		PARAM_MAX,
	};

private:
	float param_values[PARAM_MAX] = { Math_PI / 4, Math_PI, 0.3f, 0.8f, 1 };

protected:
	static void _bind_methods();
	RID _build_joint(const PhysicsBody *p_body_a, const PhysicsBody *p_body_b) override;

public:
	void set_param(Param p_param, float p_value);
	float get_param(Param p_param) const;

	void _set_swing_span(float p_degrees) { set_param(PARAM_SWING_SPAN, Math::deg2rad(p_degrees)); }
	float _get_swing_span() const { return Math::rad2deg(param_values[PARAM_SWING_SPAN]); }
	void _set_twist_span(float p_degrees) { set_param(PARAM_TWIST_SPAN, Math::deg2rad(p_degrees)); }
	float _get_twist_span() const { return Math::rad2deg(param_values[PARAM_TWIST_SPAN]); }
};
