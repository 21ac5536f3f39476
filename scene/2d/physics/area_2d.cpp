#include "scene/2d/physics/area_2d.h"

#include "scene/audio/audio_player_members.h"
#include "servers/physics_2d/physics_2d_server.h"

static RID create_area() {
	// The class registry makes areas without servers, too.
	Physics2DServer *server = Physics2DServer::get_singleton();
	return server ? server->area_create() : RID();
}

Area2D::Area2D() : CollisionObject2D(create_area(), true) {
	if (Physics2DServer *server = Physics2DServer::get_singleton()) {
		server->area_set_monitorable(get_rid(), true);
	}
}

void Area2D::set_collision_layer(uint32_t p_layer) {
	collision_layer = p_layer;
	Physics2DServer::get_singleton()->area_set_collision_layer(get_rid(), p_layer);
}

void Area2D::set_collision_mask(uint32_t p_mask) {
	collision_mask = p_mask;
	Physics2DServer::get_singleton()->area_set_collision_mask(get_rid(), p_mask);
}

StringName Area2D::get_audio_bus_name() const { return get_heard_bus(audio_bus); }

void Area2D::validate_property_info(PropertyInfo &r_property) const {
	CollisionObject2D::validate_property_info(r_property);
	list_buses(r_property, "audio_bus_name");
}

void Area2D::_bind_methods() {
	ClassDB::bind_method({ "set_collision_mask", "collision_mask" }, &Area2D::set_collision_mask);
	ClassDB::bind_method({ "get_collision_mask" }, &Area2D::get_collision_mask);
	ClassDB::bind_method({ "set_collision_layer", "collision_layer" }, &Area2D::set_collision_layer);
	ClassDB::bind_method({ "get_collision_layer" }, &Area2D::get_collision_layer);
	ClassDB::bind_method({ "set_audio_bus_override", "enable" }, &Area2D::set_audio_bus_override);
	ClassDB::bind_method({ "is_overriding_audio_bus" }, &Area2D::is_overriding_audio_bus);
	ClassDB::bind_method({ "set_audio_bus_name", "name" }, &Area2D::set_audio_bus_name);
	ClassDB::bind_method({ "get_audio_bus_name" }, &Area2D::get_audio_bus_name);

	BIND_GROUP("Collision", "collision_");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_layer", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_layer", "get_collision_layer");
	BIND_PROPERTY(
			PropertyInfo(Variant::INT, "collision_mask", PROPERTY_HINT_LAYERS_2D_PHYSICS), "set_collision_mask", "get_collision_mask");
	BIND_GROUP("Audio Bus", "audio_bus_");
	BIND_PROPERTY(PropertyInfo(Variant::BOOL, "audio_bus_override"), "set_audio_bus_override", "is_overriding_audio_bus");
	BIND_PROPERTY(PropertyInfo(Variant::STRING, "audio_bus_name", PROPERTY_HINT_ENUM), "set_audio_bus_name", "get_audio_bus_name");
}
