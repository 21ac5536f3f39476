#include "servers/register_server_types.h"

#include "core/class_db.h"
#include "core/engine.h"
#include "servers/visual_server.h"

void register_server_types() {
	ClassDB::register_virtual_class<VisualServer>();
}

void unregister_server_types() {}

void register_server_singletons() {
	Engine::get_singleton()->add_singleton({ "VisualServer", VisualServer::get_singleton() });
}
