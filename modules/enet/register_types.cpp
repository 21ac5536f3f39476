/*
 * Starts ENet and makes its multiplayer class known even if that fails; ENet is shut down only if
 * its start succeeded.
 */
#include "modules/enet/register_types.h"

#include "core/object/class_db.h"
#include "modules/enet/networked_multiplayer_enet.h"

static bool is_enet_initialized = false;

void register_enet_types() {
	is_enet_initialized = enet_initialize() == 0;
	if (!is_enet_initialized) {
		PRINT_ERROR("ENet initialization failure");
	}
	ClassDB::register_class<NetworkedMultiplayerENet>();
}

void unregister_enet_types() {
	if (is_enet_initialized) {
		enet_deinitialize();
	}
}
