#include "scene/2d/physics/collision_object_2d.h"

#include "scene/worlds/world_2d.h"
#include "servers/physics_2d/physics_2d_server.h"

CollisionObject2D::CollisionObject2D(const RID &p_rid, bool p_is_area) : rid(p_rid), is_area(p_is_area) {
	set_notify_transform(true);
	if (Physics2DServer *server = Physics2DServer::get_singleton()) {
		if (is_area) {
			server->area_attach_object_instance_id(rid, get_instance_id());
		} else {
			server->body_attach_object_instance_id(rid, uint32_t(get_instance_id()));
		}
	}
}

CollisionObject2D::~CollisionObject2D() {
	if (Physics2DServer *server = Physics2DServer::get_singleton()) {
		server->free(rid);
	}
}

void CollisionObject2D::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE:
			_update_transform();
			_set_space(get_world_2d()->get_space());
			break;
		case NOTIFICATION_EXIT_TREE: _set_space(RID()); break;
		case NOTIFICATION_TRANSFORM_CHANGED: _update_transform(); break;
	}
}

void CollisionObject2D::_set_space(const RID &p_space) {
	if (is_area) {
		Physics2DServer::get_singleton()->area_set_space(rid, p_space);
	} else {
		Physics2DServer::get_singleton()->body_set_space(rid, p_space);
	}
}

void CollisionObject2D::_update_transform() {
	if (is_area) {
		Physics2DServer::get_singleton()->area_set_transform(rid, get_global_transform());
	} else {
		Physics2DServer::get_singleton()->body_set_state(rid, Physics2DServer::BODY_STATE_TRANSFORM, get_global_transform());
	}
}

void CollisionObject2D::_bind_methods() { ClassDB::bind_method({ "get_rid" }, &CollisionObject2D::get_rid); }
