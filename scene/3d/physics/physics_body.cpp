/*
 * Gives a node its body on the physics server and passes collision layer, mask and exceptions on
 * to it. The body is made in the constructor, in the mode a derived class asks for, and is
 * addressed by its RID from then on. Exceptions aren't stored here: they are asked of the server
 * and turned back into nodes. A derived class can step in by overriding how layer and mask are
 * sent, and by hearing when another body asks for an exception with it.
 */
#include "scene/3d/physics/physics_body.h"

// The class registry makes bodies without servers, too.
static RID create_body(PhysicsServer::BodyMode p_mode) {
	// Without a server the node gets an empty RID, which is enough for the registry to look at it.
	return PhysicsServer::get_singleton() ? PhysicsServer::get_singleton()->body_create(p_mode) : RID();
}

PhysicsBody::PhysicsBody(PhysicsServer::BodyMode p_mode) : LayeredNode(create_body(p_mode), false) {}

// `PhysicalBone` overrides this and the next one to hold values back while it arrives.
void PhysicsBody::_send_collision_layer(uint32_t p_layer) { PhysicsServer::get_singleton()->body_set_collision_layer(get_rid(), p_layer); }
void PhysicsBody::_send_collision_mask(uint32_t p_mask) { PhysicsServer::get_singleton()->body_set_collision_mask(get_rid(), p_mask); }

// Gives layer and mask the same bits, replacing what either had.
void PhysicsBody::_set_layers(uint32_t p_mask) {
	set_collision_layer(p_mask);
	set_collision_mask(p_mask);
}

Array PhysicsBody::get_collision_exceptions() {
	const PhysicsServer *server = PhysicsServer::get_singleton();
	List<RID> exceptions;
	server->body_get_collision_exceptions(get_rid(), &exceptions);
	Array bodies;
	for (const RID &body : exceptions) {
		// From RID to instance id to node. An excepted object that is no `PhysicsBody` appears as
		// null, so the array is as long as the server's list.
		bodies.push_back(cast_to<PhysicsBody>(ObjectDB::get_instance(server->body_get_object_instance_id(body))));
	}
	return bodies;
}

void PhysicsBody::add_collision_exception_with(Node *p_node) {
	FAIL_NULL(p_node);
	const CollisionObject *collision_object = cast_to<CollisionObject>(p_node);
	// Any collision object will do, not only a body.
	FAIL_IF(!collision_object, "Collision exception only works between two CollisionObject.");
	PhysicsServer::get_singleton()->body_add_collision_exception(get_rid(), collision_object->get_rid());
	if (PhysicsBody *body = cast_to<PhysicsBody>(p_node)) {
		// Tells the other body that the exception is wanted. A `PhysicalBone` then stops counting
		// it as its own and doesn't remove it later.
		body->_exception_was_asked_for(this);
	}
}

// Accepts the same nodes as adding does, but the other body isn't told.
void PhysicsBody::remove_collision_exception_with(Node *p_node) {
	FAIL_NULL(p_node);
	const CollisionObject *collision_object = cast_to<CollisionObject>(p_node);
	FAIL_IF(!collision_object, "Collision exception only works between two CollisionObject.");
	PhysicsServer::get_singleton()->body_remove_collision_exception(get_rid(), collision_object->get_rid());
}

void PhysicsBody::_bind_methods() {
	constexpr InheritedMethodBinder<PhysicsBody> bind;
	bind({ "set_collision_layer", "layer" }, &PhysicsBody::set_collision_layer);
	bind({ "get_collision_layer" }, &PhysicsBody::get_collision_layer);
	bind({ "set_collision_mask", "mask" }, &PhysicsBody::set_collision_mask);
	bind({ "get_collision_mask" }, &PhysicsBody::get_collision_mask);
	bind({ "set_collision_mask_bit", "bit", "value" }, &PhysicsBody::set_collision_mask_bit);
	bind({ "get_collision_mask_bit", "bit" }, &PhysicsBody::get_collision_mask_bit);
	bind({ "set_collision_layer_bit", "bit", "value" }, &PhysicsBody::set_collision_layer_bit);
	bind({ "get_collision_layer_bit", "bit" }, &PhysicsBody::get_collision_layer_bit);
	bind({ "_set_layers", "mask" }, &PhysicsBody::_set_layers);
	bind({ "_get_layers" }, &PhysicsBody::_get_layers);

	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_3D_PHYSICS), "set_collision_mask", "get_collision_mask");
}

// Kept apart from `_bind_methods`, which doesn't call it: binding the layers alone leaves these
// out.
void PhysicsBody::_bind_exception_methods() {
	ClassDB::bind_method({ "get_collision_exceptions" }, &PhysicsBody::get_collision_exceptions);
	ClassDB::bind_method({ "add_collision_exception_with", "body" }, &PhysicsBody::add_collision_exception_with);
	ClassDB::bind_method({ "remove_collision_exception_with", "body" }, &PhysicsBody::remove_collision_exception_with);
}
