/*
 * Registers the SeeWo interface's class, then gives the ARVR server one instance for scripts to
 * find. Without a server, only the class is registered.
 */
#include "modules/hvk_seewo_stereo/register_types.h"

#include "core/object/class_db.h"
#include "modules/hvk_seewo_stereo/seewo_quad_buffered_stereo.h"
#include "servers/arvr/arvr_server.h"

void register_hvk_seewo_stereo_types() {
	ClassDB::register_class<HVKSeeWoQuadBufferedStereo>();
	if (ARVRServer *server = ARVRServer::get_singleton()) {
		server->add_interface(Ref<ARVRInterface>(memnew(HVKSeeWoQuadBufferedStereo)));
	}
}

void unregister_hvk_seewo_stereo_types() {}
