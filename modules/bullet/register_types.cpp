/*
 * Offers the Bullet server to the engine's physics server manager, makes it the default and
 * declares a boolean project setting that is on by default.
 */
#include "modules/bullet/register_types.h"

#include "core/engine/project_settings.h"
#include "modules/bullet/bullet_physics_server.h"

// The manager gets this function and not an object, so each call makes a new server.
static PhysicsServer *_create_bullet_server() { return memnew(BulletPhysicsServer); }

void register_bullet_types() {
	PhysicsServerManager::register_server("Bullet", _create_bullet_server);
	PhysicsServerManager::set_default_server("Bullet", 1);
	global_def("physics/3d/active_soft_world", true);
	ProjectSettings::get_singleton()->set_custom_property_info(
			"physics/3d/active_soft_world", PropertyInfo(Variant::BOOL, "physics/3d/active_soft_world"));
}

void unregister_bullet_types() {}
