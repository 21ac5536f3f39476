// Hold two bodies together. Where on the bodies is taken from the joint's place when it is made, and stays: the joint is made when the
// node is ready and anew when it gets another body, and it goes when the node or one of the bodies leaves the tree. A node that comes back
// ties the same bodies at the same places again.
#pragma once

#include "scene/2d/physics/physics_body_2d.h"

class Joint2D : public Node2D {
	OBJECT_CLASS(Joint2D, Node2D);

	// Valid while there is a joint.
	RID joint_rid;
	ObjectID body_ids[2] = {};
	// The joint's place in the coordinates of each body, from when it was made last.
	Transform2D mounts[2];
	bool was_ready = false;
	NodePath node_a;
	NodePath node_b;
	float bias = 0;
	bool disable_collision = true;

	void _body_exit_tree() { _free_joint(); }
	void _free_joint();
	void _update_joint(bool p_comes_back = false);
	void _set_node(NodePath &r_path, const NodePath &p_node);

protected:
	static void _bind_methods();
	void _notification(int p_what);

	RID get_joint() const { return joint_rid; }
	// Each body has a place of the joint, which is the same until they move. Invalid when the server refused.
	virtual RID _make_server_joint(
			const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b, const Transform2D &p_place_b) = 0;
	// For the nodes that show their joint when the project is debugged.
	bool _is_drawn(int p_what) const;
	void _draw_bar(const Vector2 &p_from, const Vector2 &p_to) { draw_line(p_from, p_to, Color(0.7f, 0.6f, 0, 0.5f), 3); }

public:
	void set_node_a(const NodePath &p_node_a) { _set_node(node_a, p_node_a); }
	NodePath get_node_a() const { return node_a; }
	void set_node_b(const NodePath &p_node_b) { _set_node(node_b, p_node_b); }
	NodePath get_node_b() const { return node_b; }
	void set_bias(float p_bias);
	float get_bias() const { return bias; }
	// Whether the two bodies pass through each other.
	void set_exclude_nodes_from_collision(bool p_enable);
	bool get_exclude_nodes_from_collision() const { return disable_collision; }
};

// At one point, around which both may turn.
class PinJoint2D : public Joint2D {
	OBJECT_CLASS(PinJoint2D, Joint2D);

	float softness = 0;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	RID _make_server_joint(const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b,
			const Transform2D &p_place_b) override;

public:
	void set_softness(float p_softness);
	float get_softness() const { return softness; }
};

// Body B slides along a groove on body A, which runs down the joint's y axis. Both numbers wait for the next joint.
class GrooveJoint2D : public Joint2D {
	OBJECT_CLASS(GrooveJoint2D, Joint2D);

	float length = 50;
	float initial_offset = 25;

protected:
	static void _bind_methods();
	void _notification(int p_what);
	RID _make_server_joint(const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b,
			const Transform2D &p_place_b) override;

public:
	void set_length(float p_length);
	float get_length() const { return length; }
	void set_initial_offset(float p_initial_offset);
	float get_initial_offset() const { return initial_offset; }
};

// A spring down the joint's y axis.
class DampedSpringJoint2D : public Joint2D {
	OBJECT_CLASS(DampedSpringJoint2D, Joint2D);

	float stiffness = 20;
	float damping = 1;
	float rest_length = 0;
	float length = 50;

	void _change(float &r_member, float p_value, Physics2DServer::DampedStringParam p_param, float p_sent);

protected:
	static void _bind_methods();
	void _notification(int p_what);
	RID _make_server_joint(const PhysicsBody2D *p_body_a, const Transform2D &p_place_a, const PhysicsBody2D *p_body_b,
			const Transform2D &p_place_b) override;

public:
	// Waits for the next joint.
	void set_length(float p_length);
	float get_length() const { return length; }
	// 0 for the length.
	void set_rest_length(float p_rest_length);
	float get_rest_length() const { return rest_length; }
	void set_stiffness(float p_stiffness);
	float get_stiffness() const { return stiffness; }
	void set_damping(float p_damping);
	float get_damping() const { return damping; }
};
