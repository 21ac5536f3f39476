/*
 * Moves the node each frame to the pose of its tracker, as long as it is in the tree. The scale of
 * the pose is split off into `size`, and a changed mesh is announced by a signal.
 */
#include "scene/3d/arvr/arvr_anchor.h"

#include "core/object/class_db.h"
#include "scene/meshes/mesh.h"
#include "servers/arvr/arvr_positional_tracker.h"

void ARVRAnchor::_notification(int p_what) {
	switch (p_what) {
		case NOTIFICATION_ENTER_TREE: set_process_internal(true); break;
		case NOTIFICATION_EXIT_TREE: set_process_internal(false); break;
		case NOTIFICATION_INTERNAL_PROCESS: _follow(); break;
	}
}

void ARVRAnchor::_follow() {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	const ARVRPositionalTracker *tracker = arvr_server->find_by_type_and_id(ARVRServer::TRACKER_ANCHOR, anchor_id);
	if (!tracker) {
		tracker = arvr_server->find_by_type_and_id(ARVRServer::TRACKER_GENERIC, anchor_id);
	}
	active = tracker;
	// Only `active` tells of the loss; the last transform, size and mesh stay.
	if (!tracker) {
		return;
	}
	Transform transform = tracker->get_transform(false);
	const Ref<Mesh> tracker_mesh = tracker->get_mesh();
	// The scale has to be read before `orthonormalize`, which makes the axes one unit long. Axes
	// of 2, 1 and 0.5 with a world scale of 2 give a size of (4, 2, 1).
	size = transform.basis.get_scale() * arvr_server->get_world_scale();
	transform.basis.orthonormalize();
	set_transform(arvr_server->get_reference_frame() * transform);
	if (!(mesh == tracker_mesh)) {
		mesh = tracker_mesh;
		// Last, as a receiver may free the node. The new mesh is stored already, and may be null.
		emit_signal("mesh_updated", mesh);
	}
}

String ARVRAnchor::get_anchor_name() const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, String());
	const ARVRPositionalTracker *tracker = arvr_server->find_by_type_and_id(ARVRServer::TRACKER_ANCHOR, anchor_id);
	return tracker ? String(tracker->get_name()) : String("Not connected");
}

// The node's y axis is the normal: unturned at (0, 2, 0), it gives the normal (0, 1, 0) at
// distance 2.
Plane ARVRAnchor::get_plane() const {
	const Transform transform = get_transform();
	return Plane(transform.origin, transform.basis.get_axis(1).normalized());
}

// Defined here because the header only declares `Mesh`, and copying the reference needs the whole
// class.
Ref<Mesh> ARVRAnchor::get_mesh() const { return mesh; }

void ARVRAnchor::_bind_methods() {
	ClassDB::bind_method({ "set_anchor_id", "anchor_id" }, &ARVRAnchor::set_anchor_id);
	ClassDB::bind_method({ "get_anchor_id" }, &ARVRAnchor::get_anchor_id);
	ClassDB::bind_method({ "get_anchor_name" }, &ARVRAnchor::get_anchor_name);
	ClassDB::bind_method({ "get_is_active" }, &ARVRAnchor::get_is_active);
	ClassDB::bind_method({ "get_size" }, &ARVRAnchor::get_size);
	ClassDB::bind_method({ "get_plane" }, &ARVRAnchor::get_plane);
	ClassDB::bind_method({ "get_mesh" }, &ARVRAnchor::get_mesh);

	BIND_PROPERTY(PropertyInfo(Variant::INT, "anchor_id", PROPERTY_HINT_RANGE, "0,32,1"), "set_anchor_id", "get_anchor_id");

	BIND_SIGNAL(MethodInfo("mesh_updated", PropertyInfo(Variant::OBJECT, "mesh", PROPERTY_HINT_RESOURCE_TYPE, "Mesh")));
}
