/*
 * Gives a 2D physics node its body on the physics server and tells the server what that body
 * collides with. The constructor makes the body first and hands its RID to the base class; later
 * calls name the body by that RID. Layers and masks go out through the two senders. Exceptions
 * aren't kept in the node: they are written to the server and read back from it as RIDs, which are
 * then turned into nodes again.
 */
#include "scene/2d/physics/physics_body_2d.h"

static RID create_body(Physics2DServer::BodyMode p_mode) {
	// The class registry makes bodies without servers, too.
	Physics2DServer *server = Physics2DServer::get_singleton();
	// The node then holds an empty RID. The senders and the exception methods below don't check
	// for a server, so they need one that runs.
	if (!server) {
		return RID();
	}
	const RID body = server->body_create();
	server->body_set_mode(body, p_mode);
	return body;
}

PhysicsBody2D::PhysicsBody2D(Physics2DServer::BodyMode p_mode) : LayeredNode(create_body(p_mode), false) { set_pickable(false); }

void PhysicsBody2D::_send_collision_layer(uint32_t p_layer) {
	Physics2DServer::get_singleton()->body_set_collision_layer(get_rid(), p_layer);
}
void PhysicsBody2D::_send_collision_mask(uint32_t p_mask) { Physics2DServer::get_singleton()->body_set_collision_mask(get_rid(), p_mask); }

// Writes one mask to both, while `_get_layers` reads only the layer back. After 5, both hold bits
// 0 and 2; if the mask alone is then set to 1, `layers` still reads as 5.
void PhysicsBody2D::_set_layers(uint32_t p_mask) {
	set_collision_layer(p_mask);
	set_collision_mask(p_mask);
}

Array PhysicsBody2D::get_collision_exceptions() {
	const Physics2DServer *server = Physics2DServer::get_singleton();
	List<RID> exceptions;
	server->body_get_collision_exceptions(get_rid(), &exceptions);
	Array bodies;
	for (const RID &body : exceptions) {
		// Pushed even when null, so the array has one entry for each exception on the server. With
		// three, one of them a body without a node, scripts get three entries and must check for
		// null.
		bodies.push_back(cast_to<PhysicsBody2D>(ObjectDB::get_instance(server->body_get_object_instance_id(body))));
	}
	return bodies;
}

void PhysicsBody2D::add_collision_exception_with(Node *p_node) {
	FAIL_NULL(p_node);
	// Scripts can pass any node. One that isn't a 2D physics body ends in an error before the
	// server is told.
	const PhysicsBody2D *physics_body = cast_to<PhysicsBody2D>(p_node);
	FAIL_IF(!physics_body, "Collision exception only works between two objects of PhysicsBody type.");
	Physics2DServer::get_singleton()->body_add_collision_exception(get_rid(), physics_body->get_rid());
}

void PhysicsBody2D::remove_collision_exception_with(Node *p_node) {
	FAIL_NULL(p_node);
	const PhysicsBody2D *physics_body = cast_to<PhysicsBody2D>(p_node);
	FAIL_IF(!physics_body, "Collision exception only works between two objects of PhysicsBody type.");
	Physics2DServer::get_singleton()->body_remove_collision_exception(get_rid(), physics_body->get_rid());
}

void PhysicsBody2D::_bind_methods() {
	// The binder is told the class because a pointer to an inherited method, such as
	// `&PhysicsBody2D::set_collision_layer`, has the type of the base that declares it.
	constexpr InheritedMethodBinder<PhysicsBody2D> bind;
	bind({ "set_collision_layer", "layer" }, &PhysicsBody2D::set_collision_layer);
	bind({ "get_collision_layer" }, &PhysicsBody2D::get_collision_layer);
	bind({ "set_collision_mask", "mask" }, &PhysicsBody2D::set_collision_mask);
	bind({ "get_collision_mask" }, &PhysicsBody2D::get_collision_mask);
	bind({ "set_collision_mask_bit", "bit", "value" }, &PhysicsBody2D::set_collision_mask_bit);
	bind({ "get_collision_mask_bit", "bit" }, &PhysicsBody2D::get_collision_mask_bit);
	bind({ "set_collision_layer_bit", "bit", "value" }, &PhysicsBody2D::set_collision_layer_bit);
	bind({ "get_collision_layer_bit", "bit" }, &PhysicsBody2D::get_collision_layer_bit);
	// These serve the property `layers` below. Its usage of 0 keeps it out of the inspector and
	// out of saved scenes, but it can still be set.
	bind({ "_set_layers", "mask" }, &PhysicsBody2D::_set_layers);
	bind({ "_get_layers" }, &PhysicsBody2D::_get_layers);
	bind({ "get_collision_exceptions" }, &PhysicsBody2D::get_collision_exceptions);
	bind({ "add_collision_exception_with", "body" }, &PhysicsBody2D::add_collision_exception_with);
	bind({ "remove_collision_exception_with", "body" }, &PhysicsBody2D::remove_collision_exception_with);

	// For scenes from before layers and masks were apart.
	BIND_PROPERTY(PropertyInfo(Variant::INT, "layers", PROPERTY_HINT_LAYERS_2D_PHYSICS, "", 0), "_set_layers", "_get_layers");
	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_mask", "get_collision_mask");
}
