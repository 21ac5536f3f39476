/*
 * Makes and frees the two server objects behind a 2D world, a canvas and a physics space. The
 * constructor asks each server that exists for its part, switches the space on and fills in its
 * defaults from the project settings. The destructor gives them back to the servers that are still
 * there. Scripts reach both RIDs and the direct state through properties without a setter.
 */
#include "scene/worlds/world_2d.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "servers/physics_2d/physics_2d_server.h"
#include "servers/visual/visual_server.h"

// The range is a hint for the editor, where `or_greater` also lets in values above 100. The value
// goes back to the caller as it was read, without clamping.
static Variant define_damping(const char *p_name, double p_default) {
	const Variant damping = global_def_hidden(p_name, 2, p_default);
	ProjectSettings::get_singleton()->set_custom_property_info(
			p_name, PropertyInfo(Variant::REAL, p_name, PROPERTY_HINT_RANGE, "-1,100,0.001,or_greater"));
	return damping;
}

World2D::World2D() : indexer(global_def_hidden("world/2d/cell_size", 2, 100)) {
	// The class registry makes worlds, too, to look at their defaults, and may do so without servers.
	if (VisualServer *visual_server = VisualServer::get_singleton()) {
		canvas = visual_server->canvas_create();
	}
	Physics2DServer *server = Physics2DServer::get_singleton();
	// `space` then stays an invalid RID, which the destructor tests for.
	if (!server) {
		return;
	}
	space = server->space_create();
	server->space_set_active(space, true);
	// An area call that gets the RID of a space addresses the default area of that space. A
	// strength of 98 along (0, 1) pulls towards larger y, which is down in 2D.
	server->area_set_param(space, Physics2DServer::AREA_PARAM_GRAVITY, global_def_hidden("physics/2d/default_gravity", 2, 98));
	server->area_set_param(
			space, Physics2DServer::AREA_PARAM_GRAVITY_VECTOR, global_def_hidden("physics/2d/default_gravity_vector", 2, Vector2(0, 1)));
	server->area_set_param(space, Physics2DServer::AREA_PARAM_LINEAR_DAMP, define_damping("physics/2d/default_linear_damp", 0.1));
	server->area_set_param(space, Physics2DServer::AREA_PARAM_ANGULAR_DAMP, define_damping("physics/2d/default_angular_damp", 1));
}

World2D::~World2D() {
	if (VisualServer *server = VisualServer::get_singleton()) {
		server->free(canvas);
	}
	if (Physics2DServer *server = Physics2DServer::get_singleton(); server && space.is_valid()) {
		server->free(space);
	}
}

// Asks the server at each call and keeps no pointer, since the answer can be null at one time and
// not at another. The physics server has to exist.
Physics2DDirectSpaceState *World2D::get_direct_space_state() const {
	return Physics2DServer::get_singleton()->space_get_direct_state(space);
}

void World2D::_bind_methods() {
	ClassDB::bind_method({ "get_canvas" }, &World2D::get_canvas);
	ClassDB::bind_method({ "get_space" }, &World2D::get_space);
	ClassDB::bind_method({ "get_direct_space_state" }, &World2D::get_direct_space_state);

	// Usage 0 keeps these out of saved scenes and the inspector. A RID means something only in the
	// running process.
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "canvas", PROPERTY_HINT_NONE, "", 0), "", "get_canvas");
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "space", PROPERTY_HINT_NONE, "", 0), "", "get_space");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "direct_space_state", PROPERTY_HINT_RESOURCE_TYPE, "Physics2DDirectSpaceState", 0), "",
			"get_direct_space_state");
}
