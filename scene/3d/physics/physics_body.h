// The base of the 3D bodies: what they collide with.
#pragma once

#include "scene/3d/physics/collision_object.h"
#include "scene/physics/layered_node.h"

class PhysicsBody : public LayeredNode<CollisionObject> {
	OBJECT_CLASS(PhysicsBody, CollisionObject);

	void _set_layers(uint32_t p_mask);
	uint32_t _get_layers() const { return get_collision_layer(); }
	void _send_collision_layer(uint32_t p_layer) override;
	void _send_collision_mask(uint32_t p_mask) override;

protected:
	static void _bind_methods();
	// The last of the class's methods; another class binds them after its own.
	static void _bind_exception_methods();

	explicit PhysicsBody(PhysicsServer::BodyMode p_mode);

	// Somebody asked the other body not to collide with this one: if this one has asked for that itself, to take it back later, it may not.
	virtual void _exception_was_asked_for(const PhysicsBody *p_by) {}

public:
	// What moves by itself knows better.
	virtual Vector3 get_linear_velocity() const { return Vector3(); }
	virtual Vector3 get_angular_velocity() const { return Vector3(); }
	virtual float get_inverse_mass() const { return 0; }

	// Objects that this one doesn't collide with, whatever their layers. Null stands for an area, and for a body without a node.
	Array get_collision_exceptions();
	void add_collision_exception_with(Node *p_node);
	void remove_collision_exception_with(Node *p_node);
};
