/*
 * Creates a world's scenario and physics space on the servers, sets them up from the project
 * settings, and frees them at the end. In between it hands environments on to the scenario and
 * offers all of it to scripts. Each server may be missing when a world is made, in which case its
 * RID stays empty; the environment setters and the access to the space state do need theirs.
 */
#include "scene/worlds/world.h"

#include "core/engine/project_settings.h"
#include "core/object/class_db.h"
#include "scene/worlds/environment.h"
#include "servers/physics_3d/physics_server.h"
#include "servers/visual/visual_server.h"

// Registers the setting with 0.1 as its default, describes its range for the editor, and returns
// what the project has set, so reading and declaring happen in one step.
static Variant define_damping(const char *p_name) {
	const Variant damping = global_def(p_name, 0.1);
	ProjectSettings::get_singleton()->set_custom_property_info(
			p_name, PropertyInfo(Variant::REAL, p_name, PROPERTY_HINT_RANGE, "-1,100,0.001,or_greater"));
	return damping;
}

// How much room reflection probes have for what they see.
static int define_reflections(const char *p_name, int p_default, const char *p_range) {
	const int value = global_def(p_name, p_default, true);
	ProjectSettings::get_singleton()->set_custom_property_info(p_name, PropertyInfo(Variant::INT, p_name, PROPERTY_HINT_RANGE, p_range));
	return value;
}

// The class registry makes worlds, too, to look at their defaults, and may do so without servers.
World::World() {
	if (VisualServer *visual_server = VisualServer::get_singleton()) {
		scenario = visual_server->scenario_create();
		const int atlas_size = define_reflections("rendering/quality/reflections/atlas_size", 2048, "0,8192,or_greater");
		const int atlas_subdiv = define_reflections("rendering/quality/reflections/atlas_subdiv", 8, "0,32,or_greater");
		// The scenario has to exist by now, as the atlas belongs to it: each world has its own,
		// though all read the same two settings.
		visual_server->scenario_set_reflection_atlas_size(scenario, atlas_size, atlas_subdiv);
	}
	PhysicsServer *server = PhysicsServer::get_singleton();
	// Leaves `space` empty, which the destructor recognizes; the scenario made above remains
	// usable.
	if (!server) {
		return;
	}
	space = server->space_create();
	server->space_set_active(space, true);
	// The space itself is passed where an area is expected, so these values hold for the space as
	// a whole. Gravity is split into strength and direction: 9.8 and (0, -1, 0) pull downwards.
	server->area_set_param(space, PhysicsServer::AREA_PARAM_GRAVITY, global_def("physics/3d/default_gravity", 9.8));
	server->area_set_param(
			space, PhysicsServer::AREA_PARAM_GRAVITY_VECTOR, global_def("physics/3d/default_gravity_vector", Vector3(0, -1, 0)));
	server->area_set_param(space, PhysicsServer::AREA_PARAM_LINEAR_DAMP, define_damping("physics/3d/default_linear_damp"));
	server->area_set_param(space, PhysicsServer::AREA_PARAM_ANGULAR_DAMP, define_damping("physics/3d/default_angular_damp"));
}

World::~World() {
	// A server may have gone before the world does, or may have come only after it was made; so
	// both the server and the RID are checked.
	if (PhysicsServer *server = PhysicsServer::get_singleton(); server && space.is_valid()) {
		server->free(space);
	}
	if (VisualServer *server = VisualServer::get_singleton(); server && scenario.is_valid()) {
		server->free(scenario);
	}
}

PhysicsDirectSpaceState *World::get_direct_space_state() const { return PhysicsServer::get_singleton()->space_get_direct_state(space); }

void World::set_environment(const Ref<Environment> &p_environment) {
	// Setting the same environment again neither bothers the server nor emits a change. Null is
	// allowed and takes the environment from the scenario by an empty RID.
	if (environment != p_environment) {
		environment = p_environment;
		VisualServer::get_singleton()->scenario_set_environment(scenario, environment.is_valid() ? environment->get_rid() : RID());
		emit_changed();
	}
}

Ref<Environment> World::get_environment() const { return environment; }

void World::set_fallback_environment(const Ref<Environment> &p_environment) {
	// Kept apart from the main environment, so changing one leaves the other in place on the
	// server.
	if (fallback_environment != p_environment) {
		fallback_environment = p_environment;
		VisualServer::get_singleton()->scenario_set_fallback_environment(
				scenario, fallback_environment.is_valid() ? fallback_environment->get_rid() : RID());
		emit_changed();
	}
}

Ref<Environment> World::get_fallback_environment() const { return fallback_environment; }

void World::_bind_methods() {
	ClassDB::bind_method({ "get_space" }, &World::get_space);
	ClassDB::bind_method({ "get_scenario" }, &World::get_scenario);
	ClassDB::bind_method({ "set_environment", "env" }, &World::set_environment);
	ClassDB::bind_method({ "get_environment" }, &World::get_environment);
	ClassDB::bind_method({ "set_fallback_environment", "env" }, &World::set_fallback_environment);
	ClassDB::bind_method({ "get_fallback_environment" }, &World::get_fallback_environment);
	ClassDB::bind_method({ "get_direct_space_state" }, &World::get_direct_space_state);

	BIND_PROPERTY(
			PropertyInfo(Variant::OBJECT, "environment", PROPERTY_HINT_RESOURCE_TYPE, "Environment"), "set_environment", "get_environment");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "fallback_environment", PROPERTY_HINT_RESOURCE_TYPE, "Environment"),
			"set_fallback_environment", "get_fallback_environment");
	// These three have no setter and can only be read. Their usage of 0 keeps them out of saved
	// files and the editor, as they are valid only while the program runs.
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "space", PROPERTY_HINT_NONE, "", 0), "", "get_space");
	BIND_PROPERTY(PropertyInfo(Variant::_RID, "scenario", PROPERTY_HINT_NONE, "", 0), "", "get_scenario");
	BIND_PROPERTY(PropertyInfo(Variant::OBJECT, "direct_space_state", PROPERTY_HINT_RESOURCE_TYPE, "PhysicsDirectSpaceState", 0), "",
			"get_direct_space_state");
}
