/*
 * Ties the tracked space to this node: while the node is in the tree, each internal frame passes
 * its global transform to the `ARVRServer` as the world origin and then moves the tracked camera
 * to the pose of the primary interface. Notifications are also handed on to the interfaces that
 * are initialized. The world scale isn't stored here but read from and written to the server.
 */
#include "scene/3d/arvr/arvr_origin.h"

#include "core/object/class_db.h"
#include "scene/3d/arvr/arvr_camera.h"
#include "servers/arvr/arvr_server.h"

void ARVROrigin::_notification(int p_what) {
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	// Only a node outside the tree may lack a server without an error; inside the tree that is
	// reported below.
	if (!arvr_server && !is_inside_tree()) {
		// The class registry makes one when there are no servers.
		return;
	}
	FAIL_NULL(arvr_server);
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: set_process_internal(true); break;
		case NOTIFICATION_EXIT_TREE: set_process_internal(false); break;
		case NOTIFICATION_INTERNAL_PROCESS: {
			arvr_server->set_world_origin_transform(get_global_transform());
			const Ref<ARVRInterface> interface = arvr_server->get_primary_interface();
			if (interface.is_valid() && tracked_camera) {
				tracked_camera->set_transform(interface->get_transform_for_eye(ARVRInterface::EYE_MONO, Transform()));
			}
		} break;
	}
	// This runs after the switch, so the interfaces get the frame's notification when the origin
	// is already up to date.
	for (int i = 0; i < arvr_server->get_interface_count(); ++i) {
		const Ref<ARVRInterface> interface = arvr_server->get_interface(i);
		if (interface->is_initialized()) {
			interface->notification(p_what);
		}
	}
}

void ARVROrigin::clear_tracked_camera_if(const ARVRCamera *p_camera) {
	// A camera that leaves after another has taken its place must not clear the newer one.
	if (tracked_camera == p_camera) {
		tracked_camera = nullptr;
	}
}

void ARVROrigin::set_world_scale(float p_world_scale) {
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	arvr_server->set_world_scale(p_world_scale);
}

float ARVROrigin::get_world_scale() const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, 1);
	return arvr_server->get_world_scale();
}

void ARVROrigin::_bind_methods() {
	ClassDB::bind_method({ "set_world_scale", "world_scale" }, &ARVROrigin::set_world_scale);
	ClassDB::bind_method({ "get_world_scale" }, &ARVROrigin::get_world_scale);

	BIND_PROPERTY(PropertyInfo(Variant::REAL, "world_scale"), "set_world_scale", "get_world_scale");
}
