/*
 * Makes the phone's VR interface known to `ClassDB` and, if the ARVR server exists by then, adds
 * one instance to it.
 */
#include "modules/mobile_vr/register_types.h"

#include "core/object/class_db.h"
#include "modules/mobile_vr/mobile_vr_interface.h"
#include "servers/arvr/arvr_server.h"

void register_mobile_vr_types() {
	ClassDB::register_class<MobileVRInterface>();
	if (ARVRServer *server = ARVRServer::get_singleton()) {
		server->add_interface(Ref<ARVRInterface>(memnew(MobileVRInterface)));
	}
}

void unregister_mobile_vr_types() {}
