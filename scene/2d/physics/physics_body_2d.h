// The base of the 2D bodies: what they collide with.
#pragma once

#include "scene/2d/physics/collision_object_2d.h"
#include "scene/physics/layered_node.h"

class PhysicsBody2D : public LayeredNode<CollisionObject2D> {
	OBJECT_CLASS(PhysicsBody2D, CollisionObject2D);

	void _set_layers(uint32_t p_mask);
	uint32_t _get_layers() const { return get_collision_layer(); }
	void _send_collision_layer(uint32_t p_layer) override;
	void _send_collision_mask(uint32_t p_mask) override;

protected:
	static void _bind_methods();

	explicit PhysicsBody2D(Physics2DServer::BodyMode p_mode);

public:
	// Bodies that this one doesn't collide with, whatever their layers. Null stands for a body without a node.
	Array get_collision_exceptions();
	void add_collision_exception_with(Node *p_node);
	void remove_collision_exception_with(Node *p_node);
};
