/*
 * Registers the stereo interface's class, then gives the ARVR server one instance. Without a
 * server, scripts still get the class.
 */
#include "modules/hvk_stereo/register_types.h"

#include "core/object/class_db.h"
#include "modules/hvk_stereo/quad_buffered_stereo.h"
#include "servers/arvr/arvr_server.h"

void register_hvk_stereo_types() {
	ClassDB::register_class<HVKQuadBufferedStereo>();
	if (ARVRServer *server = ARVRServer::get_singleton()) {
		server->add_interface(Ref<ARVRInterface>(memnew(HVKQuadBufferedStereo)));
	}
}

void unregister_hvk_stereo_types() {}
