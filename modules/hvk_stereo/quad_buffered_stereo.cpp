/*
 * Draws a scene as seen through a wall by each eye of a tracked head. Scripts set the head's
 * position here, under the `interface_mutex`, and the walls' data in the rendering server. For
 * each eye, `get_transform_for_eye` places the camera at the eye and turns it with the wall, and
 * `get_projection_for_eye` fits the view to the wall's edges; both must use the same eye offset
 * and rotation, or the picture shifts against the wall. `commit_for_eye` then hands the finished
 * picture to the rasterizer.
 */
#include "modules/hvk_stereo/quad_buffered_stereo.h"

#include "core/engine/os.h"
#include "core/object/class_db.h"
#include "servers/arvr/arvr_server.h"
#include "servers/visual/hvk_cave_info.h"
#include "servers/visual/rasterizer/rasterizer.h"
#include "servers/visual/visual_server.h"
#include "servers/visual/visual_server_globals.h"

// Never asked for with the `interface_mutex`: the answer may have to wait for a frame that needs it.
Hvk_Cave_Info *HVKQuadBufferedStereo::_get_wall(int p_id) { return VisualServer::get_singleton()->hvk_get_cave_info(p_id); }

static Basis get_rotation(const Hvk_Cave_Info &p_wall) {
	const Vector3 &degrees = p_wall.head_rotation;
	return Basis(Vector3(Math::deg2rad(double(degrees.x)), Math::deg2rad(double(degrees.y)), Math::deg2rad(double(degrees.z))));
}

// Returns a copy made under the lock, so that drawing can't see a position that a script has half
// written.
Vector3 HVKQuadBufferedStereo::_get_head_position() const {
	const MutexLock lock(interface_mutex);
	return head_position;
}

void HVKQuadBufferedStereo::set_head_position(const Vector3 &p_position) {
	const MutexLock lock(interface_mutex);
	head_position = p_position;
}

// Kept by the wall alone: unlike size and centre, it isn't carried over when scripts choose
// another wall.
void HVKQuadBufferedStereo::set_head_rotation(const Vector3 &p_rotation) { _get_wall(viewport_id)->head_rotation = p_rotation; }

void HVKQuadBufferedStereo::set_display_size(const Size2 &p_size) {
	display_size = p_size;
	_get_wall(viewport_id)->display_size = p_size;
}

void HVKQuadBufferedStereo::set_display_center(const Vector3 &p_center) {
	display_center = p_center;
	_get_wall(viewport_id)->display_center = p_center;
}

// The new wall at once gets the size and centre set last. To give walls different sizes, choose a
// wall first and then set its size; the other order changes the former wall too.
void HVKQuadBufferedStereo::set_viewport_id(int p_viewport_id) {
	viewport_id = p_viewport_id;
	Hvk_Cave_Info *wall = _get_wall(p_viewport_id);
	wall->display_size = display_size;
	wall->display_center = display_center;
}

void HVKQuadBufferedStereo::set_origin_world_scale(const Vector3 &p_scale) {
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL(arvr_server);
	arvr_server->hvk_set_origin_world_scale(p_scale);
}

void HVKQuadBufferedStereo::hvk_set_xr_mode(bool p_enabled) { OS::get_singleton()->set_xr_mode(p_enabled); }

bool HVKQuadBufferedStereo::initialize() {
	if (initialized) {
		return true;
	}
	ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, false);
	// The head starts in the origin at each real start; a repeated call returns above and leaves
	// it where it is.
	set_head_position(Vector3());
	initialized = true;
	arvr_server->set_primary_interface(this);
	return true;
}

void HVKQuadBufferedStereo::uninitialize() {
	if (!initialized) {
		return;
	}
	if (ARVRServer *arvr_server = ARVRServer::get_singleton()) {
		arvr_server->clear_primary_interface_if(this);
	}
	initialized = false;
}

// Each eye's picture has the size of the whole window, not of half of it.
Size2 HVKQuadBufferedStereo::get_render_targetsize() { return OS::get_singleton()->get_window_size(); }

Transform HVKQuadBufferedStereo::get_transform_for_eye(Eyes p_eye, const Transform &p_cam_transform) {
	const ARVRServer *arvr_server = ARVRServer::get_singleton();
	FAIL_NULL_V(arvr_server, Transform());
	if (!initialized) {
		return Transform();
	}
	const Transform eye(Basis(), Vector3(_get_eye_offset(p_eye), 0, 0));
	// Read from right to left: turn with the wall, move to the head, step sideways to the eye,
	// then apply the camera. With the head at (0, 0, 1.5) and an offset of 0.005, the eye is at
	// (0.005, 0, 1.5) before the camera's transform.
	return p_cam_transform * eye * Transform(get_rotation(*_get_wall(current_cave_id)), _get_head_position());
}

CameraMatrix HVKQuadBufferedStereo::get_projection_for_eye(Eyes p_eye, real_t p_aspect, real_t p_z_near, real_t p_z_far) {
	const Hvk_Cave_Info &wall = *_get_wall(current_cave_id);
	// The eyes stand apart along the viewer's own x, whichever way the wall faces.
	const Vector3 eye_in_room = _get_head_position() + Vector3(_get_eye_offset(p_eye), 0, 0);
	// In the wall's own axes, from its centre: x and y run along the wall, and z is the distance
	// from it.
	const Vector3 eye = get_rotation(wall).xform_inv(eye_in_room - wall.display_center);
	// Nothing can be seen of a wall by who stands in it.
	const real_t near_to_wall = p_z_near / (eye.z == 0 ? 1 : Math::abs(eye.z));
	const Size2 half = wall.display_size / 2;
	CameraMatrix projection;
	// The wall's edges as seen from the eye, scaled down to the near plane. For a wall of 2 by 1,
	// an eye at (0.005, 0, 1.5) and a near plane at 0.15, the scale is 0.1, left is (-1 - 0.005) *
	// 0.1 = -0.1005 and right 0.0995. The frustum is lopsided whenever the eye isn't in front of
	// the centre.
	projection.set_frustum((-half.x - eye.x) * near_to_wall, (half.x - eye.x) * near_to_wall, (-half.y - eye.y) * near_to_wall,
			(half.y - eye.y) * near_to_wall, p_z_near, p_z_far);
	return projection;
}

void HVKQuadBufferedStereo::commit_for_eye(Eyes p_eye, const RID &p_render_target, const Rect2 &p_screen_rect) {
	const MutexLock lock(interface_mutex);
	FAIL_IF(!p_render_target.is_valid());
	// No render target may stay current here, as the picture goes to the window; the flag picks
	// the left or the right one.
	VSG::rasterizer->set_current_render_target(RID());
	VSG::rasterizer->hvk_quad_buffered_stereo(p_render_target, p_eye == EYE_LEFT);
}

void HVKQuadBufferedStereo::_bind_methods() {
	ClassDB::bind_method({ "set_fov", "new_fov" }, &HVKQuadBufferedStereo::set_fov);
	ClassDB::bind_method({ "set_interocular", "new_interocular" }, &HVKQuadBufferedStereo::set_interocular);
	ClassDB::bind_method({ "set_head_position", "new_pos" }, &HVKQuadBufferedStereo::set_head_position);
	ClassDB::bind_method({ "set_head_rotation", "new_rotation" }, &HVKQuadBufferedStereo::set_head_rotation);
	ClassDB::bind_method({ "set_display_size", "new_size" }, &HVKQuadBufferedStereo::set_display_size);
	ClassDB::bind_method({ "set_display_center", "new_dc" }, &HVKQuadBufferedStereo::set_display_center);
	ClassDB::bind_method({ "set_viewport_id", "viewport_id" }, &HVKQuadBufferedStereo::set_viewport_id);
	ClassDB::bind_method({ "set_origin_world_scale", "origin_world_scale" }, &HVKQuadBufferedStereo::set_origin_world_scale);
	// The second string is the argument's name, not another method.
	ClassDB::bind_method({ "hvk_set_xr_mode", "set_xr_mode" }, &HVKQuadBufferedStereo::hvk_set_xr_mode);
}
