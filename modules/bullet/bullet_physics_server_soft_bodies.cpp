/*
 * Makes soft bodies, moves them between spaces and keeps the list of what they don't collide with.
 * Apart from creation and the two state calls, the methods look the body up in soft_body_owner
 * first and give up if the id is unknown. The state calls just warn, so a value that is set is
 * dropped and reading gives an empty Variant.
 */
#include "modules/bullet/bullet_physics_server.h"

// The body starts on layer 1 with mask 1, so two new ones meet each other. It belongs to no space
// until soft_body_set_space is called.
RID BulletPhysicsServer::soft_body_create(bool p_init_sleeping) {
	SoftBodyBullet *body = memnew(SoftBodyBullet);
	body->set_collision_layer(1);
	body->set_collision_mask(1);
	body->set_activation_state(!p_init_sleeping);
	return _register(soft_body_owner, body);
}

void BulletPhysicsServer::soft_body_set_space(RID p_body, RID p_space) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	SpaceBullet *space = nullptr;
	// An empty id leaves the space null, which takes the body out of its space. An id that isn't
	// empty but unknown fails instead, and the body stays where it is.
	if (p_space.is_valid()) {
		space = space_owner.get(p_space);
		FAIL_IF(!space);
	}
	if (space != body->get_space()) {
		body->set_space(space);
	}
}

void BulletPhysicsServer::soft_body_add_collision_exception(RID p_body, RID p_excepted_body) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	// Areas are turned into null before the general lookup, so the next check refuses them just as
	// it does an unknown id.
	const CollisionObjectBullet *other_body = area_owner.owns(p_excepted_body) ? nullptr : get_collision_object(p_excepted_body);
	FAIL_IF(!other_body);
	body->add_collision_exception(other_body);
}

void BulletPhysicsServer::soft_body_remove_collision_exception(RID p_body, RID p_excepted_body) {
	SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	const CollisionObjectBullet *other_body = area_owner.owns(p_excepted_body) ? nullptr : get_collision_object(p_excepted_body);
	FAIL_IF(!other_body);
	body->remove_collision_exception(other_body);
}

void BulletPhysicsServer::soft_body_get_collision_exceptions(RID p_body, List<RID> *r_exceptions) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF(!body);
	// The list may hold ids that no longer belong to a rigid or soft body, and these are left out.
	// What is found is added to the end of the caller's list, which isn't emptied first.
	for (const RID &exception : body->get_collision_exceptions()) {
		if (rigid_body_owner.owns(exception) || soft_body_owner.owns(exception)) {
			r_exceptions->push_back(exception);
		}
	}
}

void BulletPhysicsServer::soft_body_set_state(RID p_body, BodyState p_state, const Variant &p_value) {
	PRINT_WARNING("soft_body_state is not implemented yet in Bullet backend.");
}

Variant BulletPhysicsServer::soft_body_get_state(RID p_body, BodyState p_state) const {
	PRINT_WARNING("soft_body_state is not implemented yet in Bullet backend.");
	return Variant();
}

Vector3 BulletPhysicsServer::soft_body_get_vertex_position(RID p_body, int p_vertex_index) const {
	const Vector3 pos;
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	// The default vector stands for an unknown body, so the caller can't tell it from a vertex at
	// that place.
	FAIL_IF_V(!body, pos);
	return body->get_node_position(p_vertex_index);
}

bool BulletPhysicsServer::soft_body_is_point_pinned(RID p_body, int p_point_index) const {
	const SoftBodyBullet *body = soft_body_owner.get(p_body);
	FAIL_IF_V(!body, 0.f);
	// The opposite of what the name says, which callers may count on.
	return body->get_node_mass(p_point_index) != 0;
}
