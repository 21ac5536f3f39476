// Rays start from the viewport's own size and its final transform, everything else from the rectangle that its content sees. The offset
// of a frustum counts for neither.
#include "scene/3d/camera.h"
#include "scene/tree/viewport.h"

#define FAIL_IF_OUTSIDE_V(m_value) FAIL_IF_V(!is_inside_tree(), m_value, "Camera is not inside scene.")

CameraMatrix Camera::_get_projection_matrix(const Vector2 &p_size, float p_z_near, bool p_is_orthogonal) const {
	CameraMatrix matrix;
	if (p_is_orthogonal) {
		matrix.set_orthogonal(size, p_size.aspect(), p_z_near, z_far, keep_aspect == KEEP_WIDTH);
	} else {
		matrix.set_perspective(fov, p_size.aspect(), p_z_near, z_far, keep_aspect == KEEP_WIDTH);
	}
	return matrix;
}

Vector2 Camera::get_place_on_screen(const Vector2 &p_point, const Vector2 &p_size) {
	const Vector2 place = p_point / p_size;
	return Vector2(place.x * 2 - 1, 1 - place.y * 2);
}

Vector3 Camera::project_ray_normal(const Vector2 &p_screen_point) const {
	return get_camera_transform().basis.xform(project_local_ray_normal(p_screen_point)).normalized();
}

Vector3 Camera::project_local_ray_normal(const Vector2 &p_screen_point) const {
	FAIL_IF_OUTSIDE_V(Vector3());
	if (projection == PROJECTION_ORTHOGONAL) {
		return Vector3(0, 0, -1);
	}
	const Vector2 viewport_size = get_viewport()->get_size();
	const Vector2 extents = _get_projection_matrix(viewport_size, z_near, false).get_viewport_half_extents();
	const Vector2 place = get_place_on_screen(get_viewport()->get_camera_coords(p_screen_point), viewport_size) * extents;
	return Vector3(place.x, place.y, -z_near).normalized();
}

Vector3 Camera::project_ray_origin(const Vector2 &p_screen_point) const {
	FAIL_IF_OUTSIDE_V(Vector3());
	const Vector2 viewport_size = get_viewport()->get_size();
	FAIL_IF_V(viewport_size.y == 0, Vector3());
	if (projection == PROJECTION_PERSPECTIVE) {
		return get_camera_transform().origin;
	}
	const float aspect = viewport_size.aspect();
	const Vector2 extents = (keep_aspect == KEEP_WIDTH ? Vector2(size, size / aspect) : Vector2(size * aspect, size)) * 0.5;
	const Vector2 place = get_place_on_screen(get_viewport()->get_camera_coords(p_screen_point), viewport_size) * extents;
	return get_camera_transform().xform(Vector3(place.x, place.y, -z_near));
}

Vector3 Camera::project_position(const Vector2 &p_screen_point, float p_z_depth) const {
	FAIL_IF_OUTSIDE_V(Vector3());
	const bool is_orthogonal = projection == PROJECTION_ORTHOGONAL;
	if (p_z_depth == 0 && !is_orthogonal) {
		return get_global_transform().origin;
	}
	const Vector2 seen = get_viewport()->get_visible_rect().size;
	const Vector2 extents = _get_projection_matrix(seen, p_z_depth, is_orthogonal).get_viewport_half_extents();
	const Vector2 place = get_place_on_screen(p_screen_point, seen) * extents;
	return get_camera_transform().xform(Vector3(place.x, place.y, -p_z_depth));
}

Vector2 Camera::unproject_position(const Vector3 &p_world_point) const {
	FAIL_IF_OUTSIDE_V(Vector2());
	const Vector2 seen = get_viewport()->get_visible_rect().size;
	const Plane local(get_camera_transform().xform_inv(p_world_point), 1);
	const Plane clip = _get_projection_matrix(seen, z_near, projection == PROJECTION_ORTHOGONAL).xform4(local);
	const Vector3 place = clip.normal / clip.d;
	return Vector2(place.x * 0.5 + 0.5, 0.5 - place.y * 0.5) * seen;
}

bool Camera::is_position_behind(const Vector3 &p_world_point) const {
	const Transform global = get_global_transform();
	return -global.basis.get_axis(2).normalized().dot(p_world_point - global.origin) < z_near;
}

Vector<Plane> Camera::get_frustum() const {
	FAIL_IF_V(!is_inside_world(), Vector<Plane>());
	const Vector2 seen = get_viewport()->get_visible_rect().size;
	return _get_projection_matrix(seen, z_near, projection != PROJECTION_PERSPECTIVE).get_projection_planes(get_camera_transform());
}

Vector<Vector3> Camera::get_near_plane_points() const {
	FAIL_IF_OUTSIDE_V(Vector<Vector3>());
	Vector3 corners[8];
	_get_projection_matrix(get_viewport()->get_visible_rect().size, z_near, projection == PROJECTION_ORTHOGONAL)
			.get_endpoints(Transform(), corners);
	Vector<Vector3> points;
	points.push_back(Vector3());
	for (int i = 4; i < 8; ++i) {
		points.push_back(corners[i]);
	}
	return points;
}
