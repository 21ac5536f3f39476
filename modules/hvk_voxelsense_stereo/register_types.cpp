/*
 * Registers the VoxelSense interface's class and then gives the ARVR server an instance of it.
 * Where there is no server, the class alone is registered.
 */
#include "modules/hvk_voxelsense_stereo/register_types.h"

#include "core/object/class_db.h"
#include "modules/hvk_voxelsense_stereo/voxelsense_quad_buffered_stereo.h"
#include "servers/arvr/arvr_server.h"

void register_hvk_voxelsense_stereo_types() {
	ClassDB::register_class<HVKVoxelSenseQuadBufferedStereo>();
	if (ARVRServer *server = ARVRServer::get_singleton()) {
		server->add_interface(Ref<ARVRInterface>(memnew(HVKVoxelSenseQuadBufferedStereo)));
	}
}

void unregister_hvk_voxelsense_stereo_types() {}
