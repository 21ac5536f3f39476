// All answers come from the view that is drawn, which has the shape of the viewport's own size. Points of the screen lie in the rectangle
// that the viewport's content sees, which is stretched over it.
#include "scene/3d/camera.h"
#include "scene/viewport/viewport.h"

#define FAIL_IF_OUTSIDE_V(m_value) FAIL_IF_V(!is_inside_tree(), m_value, "Camera is not inside scene.")

CameraMatrix Camera::_get_projection_matrix() const {
	const Viewport *viewport = get_viewport();
	const Size2 drawn = viewport->get_size();
	// A viewport whose own size is 0 by 0 has no usable aspect, so the visible rectangle takes its
	// place. 1920 by 1080 gives about 1.78.
	const float aspect = (drawn == Size2() ? viewport->get_visible_rect().size : drawn).aspect();
	const bool is_width_kept = keep_aspect == KEEP_WIDTH;
	CameraMatrix matrix;
	switch (projection) {
		case PROJECTION_PERSPECTIVE: matrix.set_perspective(fov, aspect, z_near, z_far, is_width_kept); break;
		case PROJECTION_ORTHOGONAL: matrix.set_orthogonal(size, aspect, z_near, z_far, is_width_kept); break;
		case PROJECTION_FRUSTUM: matrix.set_frustum(size, aspect, frustum_offset, z_near, z_far, is_width_kept); break;
	}
	return matrix;
}

// With a size of 1920 by 1080, the point (480, 270) is a quarter of the way along both axes and
// gives (-0.5, 0.5). Y changes its sign because the screen counts downwards.
Vector2 Camera::get_place_on_screen(const Vector2 &p_point, const Vector2 &p_size) {
	const Vector2 place = p_point / p_size;
	return Vector2(place.x * 2 - 1, 1 - place.y * 2);
}

// Solves the projection for x and y at a known depth, where z is -p_z_depth: place.x * w = m[0][0]
// * x - m[2][0] * p_z_depth + m[3][0]. In perspective w is the depth, in an orthogonal view it is
// 1. With m[0][0] = 1 and no shift, the place 0.5 at depth 10 gives x = 5.
Vector3 Camera::get_point_in_view(const CameraMatrix &p_projection, const Vector2 &p_place, float p_z_depth) {
	const auto &m = p_projection.matrix;
	const float w = p_projection.is_orthogonal() ? 1 : p_z_depth;
	const float x = (p_place.x * w + m[2][0] * p_z_depth - m[3][0]) / m[0][0];
	const float y = (p_place.y * w + m[2][1] * p_z_depth - m[3][1]) / m[1][1];
	return Vector3(x, y, -p_z_depth);
}

Vector3 Camera::project_ray_normal(const Vector2 &p_screen_point) const {
	return get_camera_transform().basis.xform(project_local_ray_normal(p_screen_point)).normalized();
}

Vector3 Camera::project_local_ray_normal(const Vector2 &p_screen_point) const {
	FAIL_IF_OUTSIDE_V(Vector3());
	if (projection == PROJECTION_ORTHOGONAL) {
		return Vector3(0, 0, -1);
	}
	const Vector2 place = get_place_on_screen(get_viewport()->get_camera_coords(p_screen_point), get_viewport()->get_size());
	return get_point_in_view(_get_projection_matrix(), place, z_near).normalized();
}

Vector3 Camera::project_ray_origin(const Vector2 &p_screen_point) const {
	FAIL_IF_OUTSIDE_V(Vector3());
	const Vector2 viewport_size = get_viewport()->get_size();
	FAIL_IF_V(viewport_size.y == 0, Vector3());
	if (projection != PROJECTION_ORTHOGONAL) {
		return get_camera_transform().origin;
	}
	const Vector2 place = get_place_on_screen(get_viewport()->get_camera_coords(p_screen_point), viewport_size);
	return get_camera_transform().xform(get_point_in_view(_get_projection_matrix(), place, z_near));
}

Vector3 Camera::project_position(const Vector2 &p_screen_point, float p_z_depth) const {
	FAIL_IF_OUTSIDE_V(Vector3());
	if (p_z_depth == 0 && projection != PROJECTION_ORTHOGONAL) {
		return get_global_transform().origin;
	}
	// The point stays as given and is measured against the visible rectangle, while the ray
	// methods convert it with get_camera_coords() and measure against the drawn size. Mixing the
	// two pairs would shift the result.
	const Vector2 place = get_place_on_screen(p_screen_point, get_viewport()->get_visible_rect().size);
	return get_camera_transform().xform(get_point_in_view(_get_projection_matrix(), place, p_z_depth));
}

Vector2 Camera::unproject_position(const Vector3 &p_world_point) const {
	FAIL_IF_OUTSIDE_V(Vector2());
	// The plane serves as a vector of four numbers with w = 1. After the division by the resulting
	// w, the place (-0.5, 0.5) leads back to a quarter of the rectangle on both axes.
	const Plane clip = _get_projection_matrix().xform4(Plane(get_camera_transform().xform_inv(p_world_point), 1));
	const Vector3 place = clip.normal / clip.d;
	return Vector2(place.x * 0.5 + 0.5, 0.5 - place.y * 0.5) * get_viewport()->get_visible_rect().size;
}

bool Camera::is_position_behind(const Vector3 &p_world_point) const {
	const Transform global = get_global_transform();
	// Points between the eye and the near plane count as behind, too: with z_near at 0.05, one
	// that is 0.03 ahead does.
	return -global.basis.get_axis(2).normalized().dot(p_world_point - global.origin) < z_near;
}

Vector<Plane> Camera::get_frustum() const {
	FAIL_IF_V(!is_inside_world(), Vector<Plane>());
	return _get_projection_matrix().get_projection_planes(get_camera_transform());
}

Vector<Vector3> Camera::get_near_plane_points() const {
	FAIL_IF_OUTSIDE_V(Vector<Vector3>());
	Vector3 corners[8];
	// The identity transform leaves the corners in the camera's own space. The last four belong to
	// the near plane, and with the eye they form the pyramid that ClippedCamera casts.
	_get_projection_matrix().get_endpoints(Transform(), corners);
	Vector<Vector3> points;
	points.push_back(Vector3());
	for (int i = 4; i < 8; ++i) {
		points.push_back(corners[i]);
	}
	return points;
}
