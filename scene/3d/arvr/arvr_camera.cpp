/*
 * Makes the camera known to its origin and to the server while it is in the tree, and replaces the
 * projections of `Camera` by those of the primary interface. Each of the four methods first asks
 * the server for that interface and falls back to the base class without one. They return zero or
 * an empty list if there is no server or the camera has no place in a scene.
 */
#include "scene/3d/arvr/arvr_camera.h"

#include "scene/3d/arvr/arvr_origin.h"
#include "scene/viewport/viewport.h"
#include "servers/arvr/arvr_server.h"

void ARVRCamera::_notification(int p_what) {
	if (p_what != NOTIFICATION_ENTER_TREE && p_what != NOTIFICATION_EXIT_TREE) {
		return;
	}
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	// The parent is asked for both on entering and on leaving, so the same origin that was given
	// the camera is told to clear it.
	ARVROrigin *origin = Object::cast_to<ARVROrigin>(get_parent());
	if (p_what == NOTIFICATION_ENTER_TREE) {
		if (origin) {
			origin->set_tracked_camera(this);
		}
		if (arvr_server) {
			arvr_server->hvk_add_an_arvr_camera();
		}
	} else {
		if (origin) {
			origin->clear_tracked_camera_if(this);
		}
		if (arvr_server) {
			arvr_server->hvk_remove_an_arvr_camera();
		}
	}
}

// The interface gets the aspect rather than the size, 2 for 1000 by 500, along with the camera's
// own near and far distances.
static CameraMatrix get_eye_projection(const Ref<ARVRInterface> &p_interface, const Camera *p_camera, const Vector2 &p_size) {
	return p_interface->get_projection_for_eye(ARVRInterface::EYE_MONO, p_size.aspect(), p_camera->get_znear(), p_camera->get_zfar());
}

Vector3 ARVRCamera::project_local_ray_normal(const Vector2 &p_screen_point) const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, Vector3());
	const Ref<ARVRInterface> interface = arvr_server->get_primary_interface();
	if (interface.is_null()) {
		return Camera::project_local_ray_normal(p_screen_point);
	}
	FAIL_IF_V(!is_inside_tree(), Vector3(), "Camera is not inside scene.");
	const Vector2 size = get_viewport()->get_size();
	const Vector2 place = get_place_on_screen(get_viewport()->get_camera_coords(p_screen_point), size);
	// The distance from the axis is that of the near plane, so the depth must be `get_znear()`
	// too, or the direction would be wrong. The result stays in the camera's space.
	return get_point_in_view(get_eye_projection(interface, this, size), place, get_znear()).normalized();
}

Vector3 ARVRCamera::project_position(const Vector2 &p_screen_point, float p_z_depth) const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, Vector3());
	const Ref<ARVRInterface> interface = arvr_server->get_primary_interface();
	if (interface.is_null()) {
		return Camera::project_position(p_screen_point, p_z_depth);
	}
	FAIL_IF_V(!is_inside_tree(), Vector3(), "Camera is not inside scene.");
	const Vector2 size = get_viewport()->get_visible_rect().size;
	const Vector2 place = get_place_on_screen(p_screen_point, size);
	return get_camera_transform().xform(get_point_in_view(get_eye_projection(interface, this, size), place, p_z_depth));
}

Vector2 ARVRCamera::unproject_position(const Vector3 &p_world_point) const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, Vector2());
	const Ref<ARVRInterface> interface = arvr_server->get_primary_interface();
	if (interface.is_null()) {
		return Camera::unproject_position(p_world_point);
	}
	FAIL_IF_V(!is_inside_tree(), Vector2(), "Camera is not inside scene.");
	const Vector2 size = get_viewport()->get_visible_rect().size;
	// The point goes from the world into the camera's space and then through the projection, with
	// 1 as its fourth coordinate. What comes out as `d` is the divisor for perspective.
	const Plane clip = get_eye_projection(interface, this, size).xform4(Plane(get_camera_transform().xform_inv(p_world_point), 1));
	const Vector3 place = clip.normal / clip.d;
	// From -1 to 1 becomes 0 to the size, with y turned over because it counts downwards on the
	// screen. In 800 by 600, (0.5, 0.5) lands at (600, 150).
	return Vector2(place.x * 0.5 + 0.5, 0.5 - place.y * 0.5) * size;
}

Vector<Plane> ARVRCamera::get_frustum() const {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, Vector<Plane>());
	const Ref<ARVRInterface> interface = arvr_server->get_primary_interface();
	if (interface.is_null()) {
		return Camera::get_frustum();
	}
	FAIL_IF_V(!is_inside_world(), Vector<Plane>());
	// The camera's transform puts the planes into the world's space.
	return get_eye_projection(interface, this, get_viewport()->get_visible_rect().size).get_projection_planes(get_camera_transform());
}
